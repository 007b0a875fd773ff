"""Whatever the source, a question ends in time with an answer, and the same one in every process."""
import subprocess
import sys

import fuzz
from fuzz import programs, questions
import pytest
from patience import in_a_hurry


def chain(first, link, count):
    return "\n".join([first, *(link.format(i=i, before=i - 1) for i in range(1, count + 1))])


def all_with_all(row, count):
    return "\n".join(row.format(i=i, j=j) for i in range(count) for j in range(count) if i != j)


# The source, and what is asked behind it.
HOSTILE = {
    "names in a circle": ("a = b\nb = c.x\nc = a()[0]", "a", "b.y", "c()"),
    "names all assigned from each other": (all_with_all("v{i} = v{j}", 14), "v0", "v3.x"),
    "a long chain of names": (chain("v0 = 1", "v{i} = v{before}", 3000), "v3000"),
    "a long chain of trailers": ("class Q:\n def m(self):\n  return self\nq = Q()" + ".m()" * 3000, "q", "q" + ".m()" * 3000),
    "a name that is a thousand things": (chain("", "class C{i}:\n def m(self) -> x: ...\nx = C{i}", 1000), "x().m().m()"),
    "a thousand overloads": (chain("", "def f(a: C{i}) -> C{i}: ...\nclass C{i}: pass\ny = C{i}()", 1000), "f(y)"),
    "signs": ("x = " + "-" * 5000 + "1", "x", "-" * 5000 + "1", "not " * 3000 + "x"),
    "parentheses": ("x = " + "(" * 3000 + "1" + ")" * 3000, "x", "(" * 3000 + "x" + ")" * 3000 + ".real"),
    "a long sum": ("x = 1" + " + 1" * 20000, "x"),
    "deep trees under each other": (chain("v0 = 1", "v{i} = " + "-" * 150 + "v{before}.real.real", 40), "v40", "v12"),
    "nested arguments": ("def f[T](a: T) -> T: ...\nx = " + "f(" * 400 + "1" + ")" * 400, "x"),
    "nested displays": ("x = " + "[" * 400 + "]" * 400 + "\ny = " + "(" * 400 + "1" + ",)" * 400, "x[0]", "y[0][0]"),
    "nested hints": ("x: " + "list[" * 400 + "int" + "]" * 400, "x", "x[0][0][0]"),
    "quotes in quotes": ("""x: "'\\"x\\"'"\ny: 'y'\nz: '((z))'""", "x", "y", "z"),
    "strings that are no hints": (
        "\n".join(f"v{i}: {text}\ndef f{i}() -> list[{text}]: ..." for i, text in enumerate((
            r"'\ud800'", r"'\0'", "''", "':'", "':a'", "':i x'", "':u'", "':unowhere :s( x'", "':I x'", "'.'", "'[]'",
            "'|'", "'x|0|['", "'<def-line-x>'", "'()'", "'a;b'", "':sf0|0|: x'", "'x:'", "':B int'", "' '"))),
        *(f"{name}.x" for i in range(20) for name in (f"v{i}", f"f{i}()[0]"))),
    "slices that look like records": (
        "import typing\nv0: list[:Ix, :u]\nv1: typing.Optional[:Ix if a else b]\nv2 = dict[:sa or b, :a0]()\nv3: type[:s+1]",
        *(f"v{i}{trailer}.x" for i in range(4) for trailer in ("", "[0]"))),
    "defs that return each other": ("def f():\n  return g()\ndef g():\n  return f()()\ndef h():\n  yield h()", "f()", "next(h())"),
    "brackets that stay open": ("type A[T] = list[T]", "A[A[int]", "A(A[int]", "A[A[int].x"),
    "a new type of nothing": ("from typing import NewType\na: NewType[t'a']", "a"),
    "a tuple that grows": ("def f(a):\n  return f((a, a))\nx = (x, f(x))", "f(1)", "x[0][0]"),
    "bases in a circle": ("class A(B): pass\nclass B(A): pass\nclass C(C.C): pass", "A().x", "B.x", "C().x"),
    "bases that grow": ("class Up[T](Down[list[T]]): pass\nclass Down[T](Up[list[T]]): pass", "Up[int]().x"),
    "a long chain of bases": (chain("class C0:\n x = 1", "class C{i}(C{before}): pass", 2000), "C2000().x"),
    "a lattice of bases": (
        chain("class A0: pass\nclass B0: pass", "class A{i}(A{before}, B{before}): pass\n"
              "class B{i}(A{before}, B{before}): pass", 40), "A40().x"),
    "unions that hold themselves": ("N = int | float\nN = N | complex\nx: N", "x", "x.real", "N.x"),
    "unions that double": (chain("U0 = int | str", "U{i} = U{before} | list[U{before}]", 60) + "\nx: U60", "x", "x.y"),
    "aliases in a circle": ("type A = B | list[A]\ntype B = A\ntype G[T] = G[list[T]]\nx: A\ny: G[int]", "x.y", "y.z"),
    "aliases that branch": (chain("type A0 = int", "type A{i} = A{before} | A{before}[int]", 200) + "\nx: A200", "x.real"),
    "aliases that multiply": (
        "from typing import List, Set, TypeVar, Union\nT = TypeVar('T')\n"
        + chain("A0 = Union[T, List[T]]", "A{i} = Union[A{before}[T], A{before}[List[T]], A{before}[Set[T]]]", 7)
        + "\nv: A7[int]\ndef f(x: A7[T]) -> T: ...", "f(v)"),
    "variables bound by themselves": (
        "from typing import TypeVar\nU = TypeVar('U', bound='U')\ndef f[T: T](x: T, y: U) -> T | U: ...", "f().x", "f(f).x"),
    "properties in a circle": (
        "class A:\n @property\n def p(self):\n  return self.q\n q = property(q)\n @p\n def r(self): ...\n @s\n def s(self): ...",
        "A().p", "A().q", "A().r", "A().s"),
    "conditions that ask for themselves": ("if hasattr(x, 'a'):\n x = 1\nif not hasattr(x, 'b'):\n x = ''", "x"),
    "a module that imports itself": ("from main import *\nfrom main import x\nimport main\n__all__ = main.__all__ + [b'y']",
                                     "x", "main.main.x", "y", "__all__"),
    "literals as classes": ("a = type(None)\nb = type(1)\nc = object.__new__(1)\nd = super(1, 2)\ne = type(...)",
                            "a().x", "b().real", "c.x", "d.x", "e()", "type(t'')()", "super().x", "type(*a)", "super(**a)"),
}


@pytest.mark.parametrize("name", HOSTILE)
def test_a_question_ends_in_time(open_workspace, name):
    source, *asked = HOSTILE[name]
    text = f"{source}\nsound = 1.5\n"
    last = text.count("\n")
    with in_a_hurry():
        workspace = open_workspace({"main.py": text})
        for expression in asked:
            questions.ask(workspace, "main.py", last, expression)
    assert workspace.Resolve("main.py", last, "sound") == [("instance", "builtins", "float")]


def test_senseless_programs_are_survived():
    with in_a_hurry():
        fuzz.run(programs, 2, seed=1)


@pytest.mark.slow
def test_real_files_have_the_same_answers_in_every_process():
    script = """if True:
        import argparse, pathlib, textwrap
        from fuzz import questions
        from pysource import deducecore
        deducecore._DbgDisableTimeChecks()
        for answer in questions.ask_all([pathlib.Path(module.__file__) for module in (argparse, textwrap)]):
            print("answer", ascii(answer))"""

    def answers(seed):
        said = subprocess.run([sys.executable, "-c", script], check=True, stdout=subprocess.PIPE, text=True,
                              env=fuzz.environment(PYTHONHASHSEED=seed))
        return [row for row in said.stdout.splitlines() if row.startswith("answer")]

    first = answers("1")
    assert sum("'instance'" in row for row in first) > 1000
    assert answers("2") == first
