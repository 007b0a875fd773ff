"""Logical lines parsed to trees that are given back at once, beside ast.parse of the same files."""
import ast
import warnings

from against import compare, library
from pysource import stmtspan, syntaxlens

warnings.simplefilter("ignore")
analyzer = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))


def parse(lines):
    for line in lines:
        syntaxlens.FinishedWithNode(analyzer.ParseToNode(line, False))


def parse_and_drop(lines):
    for line in lines:
        analyzer.ParseToNode(line, False)


texts = list(library())
lines = [line for text in texts for line in stmtspan.LogicalsForText(text) if line.fType != stmtspan.kComment]
compare("the standard library parsed / by ast.parse", lambda: parse(lines), lambda: [ast.parse(text) and None for text in texts])

for title, make in (("list entries", lambda n: "[" + "a, " * n + "]"), ("nested brackets", lambda n: "[" * n + "]" * n),
                    ("parameters", lambda n: "def f(" + "a: int = 3, " * n + "): pass")):
    half, whole = ([stmtspan.SingleLogicalForText(make(count))] * 100 for count in (1500, 3000))
    compare(f"a line with 3000 {title} / with 1500", lambda: parse_and_drop(whole), lambda: parse_and_drop(half))
