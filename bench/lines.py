"""Tokens and logical lines of the standard library, beside tokenize; and statements of many lines, half and whole."""
import collections
import io
import tokenize

from against import compare, library
from pysource import codelexer, stmtspan


def over_library(work):
    return lambda: collections.deque(map(work, texts), 0)


@over_library
def python_tokenize(text):
    collections.deque(tokenize.generate_tokens(io.StringIO(text).readline), 0)


texts = list(library())
compare("LogicalsForText over the standard library / tokenize", over_library(stmtspan.LogicalsForText), python_tokenize)
compare("CountTokens over the standard library / tokenize", over_library(codelexer.CountTokens), python_tokenize)

for title, line in (("lines of strings", "'a b',\n"), ("lines of f-strings", "f'{a}',\n"),
                    ("lines of triple-quoted strings", "'''a\nb''',\n"), ("f-strings in one line", "f'{a}',")):
    half, whole = ("x = [" + line * count + "]\n" for count in (20_000, 40_000))
    compare(f"one statement of 40000 {title} / of 20000",
            lambda: stmtspan.LogicalsForText(whole), lambda: stmtspan.LogicalsForText(half))
