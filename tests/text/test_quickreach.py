import ctypes

import pytest
from pysource import _quickreach
from references import keeps_no_references

ctypes.pythonapi.PyCapsule_GetPointer.restype = ctypes.c_void_p
ctypes.pythonapi.PyCapsule_GetPointer.argtypes = [ctypes.py_object, ctypes.c_char_p]


def exported(name, signature, result=ctypes.py_object, *args):
    """A function as compiled code outside the library calls it."""
    address = ctypes.pythonapi.PyCapsule_GetPointer(_quickreach.__exports__[name], signature)
    return ctypes.PYFUNCTYPE(result, *args)(address)


join = exported("JoinSortedInfoBytes", b"PyObject *(PyObject *, PyObject *)", ctypes.py_object, *[ctypes.py_object] * 2)


def found(text, to_find, start=0, end=None):
    search = _quickreach.CNonNestedSearch()
    search.InitWith(text, to_find, start, len(text.encode() if isinstance(text, str) else text) if end is None else end)
    return list(iter(search.FindNext, -1))


@pytest.mark.parametrize("text, to_find, expected", [
    ("a(b;c);d;", ";", [6, 8]),
    ("x = 'a;b'; y", ";", [9]),
    ("f'{d[';']}';z", ";", [11]),
    ("'''a;''';'\\';';x", ";", [8, 14]),
    ("'abc;", ";", []),
    ("a)b", ")", [1]),
    (");x;", ";", []),
    ("é;(;)ü->x", "->", [8]),
    ("a-", "->", []),
    ("a;b", "", []),
])
def test_search_outside_brackets_and_strings(text, to_find, expected):
    assert found(text, to_find.encode()) == found(text.encode(), to_find.encode()) == expected
    for shift in range(17):  # many bytes are looked at together
        assert found(" " * shift + text + " " * 16, to_find.encode()) == [shift + at for at in expected]


def test_search_keeps_what_it_reads():
    search = _quickreach.CNonNestedSearch()
    search.InitWith("".join(["a;", "b;"]), bytes([59]) * 1, 0, 4)  # nobody else holds them
    assert [search.FindNext() for _ in range(4)] == [1, 3, -1, -1]
    for text, start, end in ((b"a;b", 0, 4), (b"a;b", -1, 3), (b"a;b", 4, 3), (b"a\0;b", 2, 4)):
        with pytest.raises(AssertionError):
            search.InitWith(text, b";", start, end)


@pytest.mark.parametrize("a, b, joined", [
    ("a;c", "b;c;d", "a;b;c;d"),
    ("ab", "a", "a;ab"),
    ("B", "a", "B;a"),
    ("k(1;2)", "k", "k;k(1;2)"),
    ("n='a;b'", "n='a", "n='a;n='a;b'"),
    ("x;x", "y", "x;x;y"),
    ("a", "b;", "a;b;"),
    ("c", "b;", "b;c"),
    (";x", "y", "x;y"),
    ("a" * 3000, "b" * 998, "a" * 3000 + ";" + "b" * 998),
    ("a" * 3000, "b" * 999, "a" * 3000 + ";" + "b" * 999),
    ("a" * 3000, "b" * 9999, "a" * 3000 + ";" + "b" * 9999),
])
def test_joining_lists(a, b, joined):
    assert join(a.encode(), b.encode()) == joined.encode()


def test_joining_with_nothing_copies_nothing():
    some = bytes(bytearray(b"a;b"))
    assert join(some, b"") is join(b"", some) is some
    with pytest.raises(TypeError):
        join(some, None)


class Output(list):
    write = list.append


def test_logger():
    log, lines = _quickreach.CLogger("x", max_level=2), Output()
    log("%s", 1)
    log.SetOutputFile(lines)
    log("100%")
    log("%d of %d\n", 1, 2)
    log("%d", "z")
    log.Log2("a %d", (5,))
    log.Log3("no")
    assert lines == ["x: 100%\n", "x: 1 of 2\n", "x: Exception occurred while logging: text = '%d'\n", "x: a 5\n"]
    log = _quickreach.CLogger(use_format=True)
    log.SetOutputFile(lines)
    log("{} and {}", 1, 2)
    assert lines[4:] == ["1 and 2\n"]


class Line:
    def __init__(self, first, count):
        self.fFirstLine, self.fLineCount = first, count


def test_finding_logical_lines():
    lines = [Line(1, 2), Line(5, 1), Line(6, 0), Line(6, 3)]
    assert [_quickreach.IndexForLineno(lines, n) for n in range(10)] == [0, 0, 0, 1, 1, 1, 2, 3, 3, 4]
    assert [_quickreach.FindIndexOfLogical(lines, line) for line in (lines[3], Line(6, 3), Line(9, 1))] == [3, -1, -1]


def test_small_helpers():
    assert _quickreach.OutOfTime(_quickreach.GetNowTime()) and not _quickreach.OutOfTime(_quickreach.GetNowTime() + 60)
    assert _quickreach.StrInStr(b"b", b"abc") and not _quickreach.StrInStr(b"c", b"ab\0c")
    assert _quickreach.ULongLongValueForDoubleBits(1.0) == 4607182418800017408
    assert _quickreach.DoubleValueForULongLongBits(4607182418800017408) == 1.0
    assert _quickreach.DoubleValueForPyIntBits(4607182418800017408 - 2**64) == 1.0
    with pytest.raises(OverflowError, match="can't convert negative value to unsigned PY_LONG_LONG"):
        _quickreach.DoubleValueForULongLongBits(-1)
    target = {1}
    _quickreach.SetUpdate(target, [2])
    assert target == {1, 2}


def test_no_reference_is_kept():
    lines = Output()

    def work():
        found("a;'b;'", b";"), join(b"a;b", b"b;c")
        log = _quickreach.CLogger("x")
        log.SetOutputFile(lines)
        log("%s %s", 1, log), log("%d", None), lines.clear()
        _quickreach.CNonNestedSearch().InitWith("a", b"a", 0, 1)
    keeps_no_references(work)
