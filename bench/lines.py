"""Tokens and logical lines of the standard library, beside tokenize; and statements of many lines, half and whole."""
import collections
import io
import tokenize

from against import compare, for_each, library
from pysource import codelexer, stmtspan


def python_tokenize(text):
    collections.deque(tokenize.generate_tokens(io.StringIO(text).readline), 0)


texts = list(library())
compare("LogicalsForText over the standard library / tokenize", for_each(stmtspan.LogicalsForText, texts), for_each(python_tokenize, texts))
compare("CountTokens over the standard library / tokenize", for_each(codelexer.CountTokens, texts), for_each(python_tokenize, texts))

for title, line in (("lines of strings", "'a b',\n"), ("lines of f-strings", "f'{a}',\n"),
                    ("lines of triple-quoted strings", "'''a\nb''',\n"), ("f-strings in one line", "f'{a}',")):
    half, whole = ("x = [" + line * count + "]\n" for count in (20_000, 40_000))
    compare(f"one statement of 40000 {title} / of 20000",
            lambda: stmtspan.LogicalsForText(whole), lambda: stmtspan.LogicalsForText(half))
