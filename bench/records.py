"""From source text to records: the standard library beside ast.parse, and lines whose time must grow with their length."""
import ast
import contextlib
import warnings

from against import compare, for_each, library
from pysource import stmtspan, syntaxlens

warnings.simplefilter("ignore")
analyzer = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))


def analyse(text):
    with contextlib.redirect_stdout(None):  # the analysis says so when it gives up on deep brackets
        for line in stmtspan.LogicalsForText(text):
            analyzer.AnalyzeSingleLogical(line, False)


texts = list(library())
compare("records of the standard library / ast.parse", for_each(analyse, texts), for_each(ast.parse, texts))

for title, make in (("list entries", lambda count: "x = [" + "a, " * count + "]"),
                    ("nested brackets", lambda count: "x = " + "[" * count + "]" * count),
                    ("parameters with type comments", lambda count: "def f(\n" + "    a,  # type: int\n" * count + "    b): pass")):
    half, whole = ([make(count)] * 100 for count in (1500, 3000))
    compare(f"a line with 3000 {title} / with 1500", for_each(analyse, whole), for_each(analyse, half))
