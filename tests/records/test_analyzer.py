"""Logical lines from their tokens to their records."""
import gc
import glob
import os
import re
import sys
import tokenize

import pytest

from pysource import stmtspan, syntaxlens
from references import keeps_no_references
from vexautils import reflect

ANALYZER = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))


def analyse(source):
    (line,) = stmtspan.LogicalsForText(source)
    return line, ANALYZER.AnalyzeSingleLogical(line, False)


def records(source):
    line, error = analyse(source)
    assert error is None
    return " ".join(f"{name.decode()}{info.decode()}" for name, info in line.fTypeEquivs or ())


def test_records_of_a_line_come_before_those_of_the_expressions_in_it():
    assert records("x: 'A' = f'{b} {c:{d}}', 1") == "x:n x:ttuple|0|: (f'',1) x:yA A:g b:g c:g d:g"


@pytest.mark.parametrize("source, expected", [
    ("def f(q: str = Query('two words')):", "f:n Query:C('two words') Query:g str:g"),
    ("def f(a: int, b=['git status']):", "f:n int:g"),
    ("matmul: F[L['(n),(n)->()'], 'A']", "F:g L:g matmul:yF[L[(n),(n)->()],A] A:g"),
    ("f = lambda x: 'a b'", "f:n x:h3"),
    ("f = lambda x: 'import a'", "f:n x:h3"),
    ("f = lambda x: 'g(1, a for a in b)'", "f:n x:h3"),
])
def test_strings_that_only_look_like_hints_cost_no_record(source, expected):
    assert records(source) == expected


@pytest.mark.parametrize("items", ["a, b", "a,", "*rest, last", "C(x) | 1 as y, {'k': z}, _"])
def test_a_sequence_pattern_needs_no_brackets(items):
    assert records(f"case {items} if g: pass") == records(f"case [{items}] if g: pass")
    assert records("case () | [()]: pass") == ""


@pytest.mark.parametrize("source, message, place", [
    ("x = = y", "invalid syntax", (1, 5)),
    ("x = (1,\n     é", "invalid syntax", (2, 8)),
    ("f(1, x for x in y)", "Generator expression must be parenthesized if not sole argument", (1, 6)),
    ("x = (1,\n     f'{a b}')", "invalid syntax", (2, 11)),
    ("x: 'a b'", "invalid syntax in stringified type hint", (1, 7)),
    ("def f(a: int) -> 'a b': pass", "invalid syntax in stringified type hint", (1, 21)),
    ("def f(a: ('b', 'c d')=1): pass", "invalid syntax in stringified type hint", (1, 19)),
    ("class A[T: 'a b']: pass", "invalid syntax in stringified type hint", (1, 15)),
    ("type A = 'a b'", "invalid syntax in stringified type hint", (1, 13)),
])
def test_a_refused_line_has_an_error_and_no_records(source, message, place):
    line, error = analyse(source)
    assert (error.msg, (error.lineno, error.offset)) == (message, place)
    assert (line.fTypeEquivs, line.fArgTypeEquivs) == (None, None)
    assert ANALYZER.AnalyzeSingleLogical(line, False) is None, "a line is analysed once"


@pytest.mark.parametrize("source, expected", [
    ("x = []", "x:n x:tlist|0|: []"),
    ("x: T = []", "x:n x:tlist|0|: [] x:yT"),
    ("return []", "return:tlist|0|: []"),
    ("f([])", "f:C([]) f:Xf([])"),
    ("for x in f([]): pass", "f:C([]) x:n xf([])[]"),
    ("def f(a=[], b=1): pass", "f:n a:n a:tlist|0|: [] b:n b:tint|0|: 1"),
    ("x = f'{[]}'", "x:n x:tstr|0|: f'{[]}'"),
    ("x = " + "(" * 40 + "1" + ")" * 40, "x:n x:tint|0|: 1"),
    ("f([], x for x in y)", ""),
])
def test_a_line_too_large_to_be_walked_keeps_what_is_around_its_table(source, expected):
    line, error = analyse(source.replace("[]", "[" + "0," * 10_000 + "]"))
    assert isinstance(error, SyntaxError)
    found = b" ".join(name + info for name, info in [*(line.fTypeEquivs or ()), *(line.fArgTypeEquivs or ())])
    assert re.sub(r"\[(0,)+\]", "[]", found.decode()) == expected


def test_other_failures_are_reported(monkeypatch):
    def fail(*_):
        raise KeyError("x")

    reported = []
    monkeypatch.setattr(reflect, "ReportCurrentException", lambda suppress_gui: reported.append(repr(sys.exception())))
    monkeypatch.setattr(syntaxlens, "CreateSyntaxError", fail)
    line, error = analyse("f(1, x for x in y)")
    assert (error, line.fTypeEquivs) == (None, None)
    assert reported == [repr(ValueError("Could not analyze logical -- inner exception is KeyError('x')\n"
                                        "  logical tokens: f ( 1 , x for x in y )"))]


def library():
    for path in glob.glob(os.path.dirname(os.__file__) + "/**/*.py", recursive=True):
        if "/test/" not in path and "/tests/" not in path and os.path.isfile(path):
            with tokenize.open(path) as file:
                yield path, file.read()


def test_the_standard_library_is_analysed():
    refused, count = [], 0
    for path, text in library():
        for line in stmtspan.LogicalsForText(text, 1):
            count += 1
            if error := ANALYZER.AnalyzeSingleLogical(line, False):
                refused.append(f"{path}:{line.fFirstLine}: {error}")
    assert refused == []
    assert count > 50_000


ACCEPTED = """x: 'A' = f'{b}'  # type: c
def f(a: int,  # type: int
      b=(1, 2),  # type: B
      *c) -> d:  # type: (e, f) -> g
case [a, b.c]: d = 1  # type: e
"""
REFUSED = """x = (1,
x: 'a b'
for x in y:  # type: a b
f(1, x for x in y)
"""


def test_nodes_serve_again_and_no_reference_is_forgotten():
    analyzer = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))

    def analyse_all(text):
        for line in stmtspan.LogicalsForText(text):
            analyzer.AnalyzeSingleLogical(line, False)

    def count_nodes():
        return sum(isinstance(item, syntaxlens.CNode) for item in gc.get_objects())

    analyse_all(ACCEPTED)
    before = count_nodes()
    analyse_all(ACCEPTED)
    assert count_nodes() == before
    keeps_no_references(lambda: analyse_all(ACCEPTED + REFUSED))


@pytest.mark.parametrize("source", [
    "x = " + "[" * 10_000 + "]" * 10_000,
    "(" * 10_000 + "a" + ")" * 10_000 + " = 1  # type: int",
    "x = 1  # type: " + "(" * 10_000 + "a" + ")" * 10_000,
    "def f(a): return " + "-" * 10_000 + "1  # type: (a) -> b",
    "x = '" + "a" * 10_000_000 + "'",
    "x = [" + "a, " * 300_000 + "]",
    "x = a" + ".b(1, c=2)" * 60,
], ids=lambda source: source[:20])
def test_hostile_lines_end(source):
    _, error = analyse(source)
    assert error is None or isinstance(error, SyntaxError)
