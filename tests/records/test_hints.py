"""Type hints of annotations and of comments: their records, and errors in them."""
import pytest

from pysource import stmtspan, syntaxlens

ANALYZER = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))


def analyse(source, first_in_def=False):
    (line,) = stmtspan.LogicalsForText(source)
    return line, ANALYZER.AnalyzeSingleLogical(line, False, first_in_def)


def hints(source, first_in_def=False):
    """Those of the line's names, then, behind a "|", of the parameters that it defines."""
    line, error = analyse(source, first_in_def)
    assert error is None
    lists = [[f"{name.decode()} {info[2:].decode()}" for name, info in records or () if info.startswith(b":y")]
             for records in (line.fTypeEquivs, line.fArgTypeEquivs)]
    return " | ".join("; ".join(found) for found in lists).strip(" |")


@pytest.mark.parametrize("source, expected", [
    ("x: int", "x int"),
    ("a.b: 'List[\"C\"]' = []  # type: int", 'a.b List["C"]'),
    ("a[0]: int = 1", ""),
    ("if a: b: int = 1", "b int"),
    ("class A(TypedDict): b: int", ""),
    ("x = y = []  # type: List[int]  # why", "x List[int]"),
    ("a, (b, c) = d  # type: int, (str, 'E')", "a int; b str; c E"),
    ("a, b, c = d  # type: int, str", "a int; b str"),
    ("a, b = c  # type: Tuple[int, str]", ""),
    ("a = b  # type: int, str", "a int,str"),
    ("a += b  # type: int", ""),
    ("a = b  # type: ignore[misc]", ""),
    ("a = b  # a type: int", ""),
    ("for a, b in c:  # type: int, str", "a int; b str"),
    ("with a as b, c, d as e:  # type: F", "b F; e F"),
    ("x = [  # type: int\n  1]  # type: str", "x str"),
    ("x = '''a\n\fb'''  # type: str", "x str"),
    ("x = 1  # type: return y", ""),
    ("x: Annotated[int, \"it's\", 3]", ""),  # would open a string in a list of records
    ("x: 'a;b'", ""),
])
def test_hints_of_statements(source, expected):
    assert hints(source) == expected


@pytest.mark.parametrize("source, expected", [
    ("def f(a: int, b, *c: 'D', e: str = 1, **f) -> 'G':", "a int; c D; e str; return G"),
    ("def f(a, b=1, *c):  # type: (int, Dict[str, int], *D) -> E", "a int; b Dict[str,int]; c *D; return E"),
    ("def f(a, **b):  # type: (int, **C) -> D", "a int; b C; return D"),
    ("def f(a: int) -> str:  # type: (A, B) -> C", "a int; return str; a A; :a1 B; return C"),
    ("def f(a, b):  # type: (...) -> (int, str)", "return (int,str)"),
    ("def f(a,  # type: int\n      b=(1, 2),  # type: B\n      c: C = 3,  # type: no\n      d  # type: D\n      ):",
     "a int; b B; c C; d D"),
])
def test_hints_of_definitions(source, expected):
    assert hints(source) == f"| {expected}".strip(" |")


def test_a_comment_can_hold_the_hints_of_the_function_it_begins():
    comment = "    # type: (int, str) -> bool"
    assert hints(comment, first_in_def=True) == ":a0 int; :a1 str; return bool"
    assert hints(comment) == ""


def test_what_a_comment_reads_is_read_by_the_line():
    line, _ = analyse("x = y  # type: List[A]")
    assert line.fTypeEquivs[2:] == [(b"y", b":g"), (b"List", b":g"), (b"A", b":g"), (b"x", b":yList[A]")]


@pytest.mark.parametrize("source", [
    "x = 1  # type: a ^b",
    "x = (1,\n     2)  # é type: int",
    "x = (1,\n     2)  #  type: a ^b",
    "x = 1  # type: List[int^",
    "for x in y:  # type: a.^",
    "def f(a):  # type: (int) ^str",
    "def f(a):  # type: (int^",
    "def f(a,  # type: é ^b\n      b): pass",
])
def test_errors_in_comments_are_shown_there(source):
    marked = [(i, row.encode().index(b"^")) for i, row in enumerate(source.split("\n")) if "^" in row]
    line, error = analyse(source.replace("^", ""))
    if not marked:
        assert error is None
        return
    assert [(error.lineno - 1, error.offset - 1)] == marked
    assert (error.msg, line.fTypeEquivs, line.fArgTypeEquivs) == ("invalid syntax", None, None)
