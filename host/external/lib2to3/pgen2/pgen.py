"""The parser generator."""
from pysource.grammarforge import ParserGenerator
