import pickle

import pytest
from pysource import compiledkit
from pysource.compiledkit import CArgTextInfo as Arg


def stops(text, to_find, *region):
    """Where a scan stops, its end included."""
    scanner = compiledkit.AcquireNonNestedScanner(text, to_find, *region)
    found = []
    while scanner.Next():
        found.append((scanner.fCurrIndex, scanner.fCurrChar))
    assert scanner.Done()
    scanner.Release()
    return found


@pytest.mark.parametrize("text, to_find, region, expected", [
    ("f(a, b), c", ",", (), [7]),
    ("'a,b', c", ",", (), [5]),
    ("'''a',''', '\\',', x", ",", (), [9, 16]),
    ("é = 'ü,', ℵ, 🎉", (",", "ℵ"), (), [8, 10, 11]),
    ("(a, (b), c)", ")", (1,), [10]),  # the bracket that closes the one in front of the range
    ("a)b,c", ",", (), []),
    ("a(b,c", ",", (), []),
    ("a, 'bc", ",", (), [1]),
    ("a:b=c*d/e;f.g|h", tuple(":=*/;.|h"), (), [1, 3, 5, 7, 9, 11, 13, 14]),
    ("a\0b", ",", (), [1]),  # a free slot
    ("ab", None, (), []),
])
def test_scan_stops_outside_brackets_and_strings(text, to_find, region, expected):
    assert [at for at, _ in stops(text, to_find, *region)] == [*expected, len(text)]


def test_scan_of_unusual_ranges():
    assert stops("a,b,c", ",", 2, 2) == [(2, "\0")]
    assert stops("a,b,c", ",", 3, 1) == []
    assert stops("a,b,c", ",", -3, -1) == [(3, ","), (4, "\0")]
    assert stops("a 'b,c' d", ",", 0, 4) == [(7, "\0")]  # a literal is never cut
    for stops_given, error in [((",",) * 9, "There can only be 8 stop chars: i=8"),
                               ("ab", "Length of stop char str instance is not 1: s='ab'")]:
        with pytest.raises(ValueError, match=error):
            compiledkit.AcquireNonNestedScanner("a", stops_given)


@pytest.mark.parametrize("text, stripped, unstripped", [
    ("x: int = 3", [["x", ":", "int", "=", "3"]], [["x", ":", " int ", "=", " 3"]]),
    ("*a, **k, n := 1", [["*", "a"], ["**", "k"], ["n", ":=", "1"]], [["*", "a"], [" ", "**", "k"], [" n ", ":=", " 1"]]),
    ("a==b, ***, ::=", [["a", "=", "=", "b"], ["**", "*"], [":", ":="]],
     [["a", "=", "=", "b"], [" ", "**", "*"], [" ", ":", ":="]]),
    ("a: = b", [["a", ":", "=", "b"]], [["a", ":", " ", "=", " b"]]),
    ("x[1:2], ':,'", ["x[1:2]", "':,'"], ["x[1:2]", " ':,'"]),
    (",a,,b,", ["", "a", "", "b"], ["", "a", "", "b", ""]),
    ("a, (b", ["a", "(b"], ["a", " (b"]),
    (" ", [], [" "]),
    ("", [], [""]),
])
def test_items_between_commas(text, stripped, unstripped):
    assert compiledkit.GetItemListFromCommaSep(text) == stripped
    assert compiledkit.GetItemListFromCommaSep(text, strip=False) == unstripped


def test_items_in_brackets():
    assert compiledkit.SplitArguments2("f(a, b=1)", 1) == ["a", ["b", "=", "1"]]
    assert compiledkit.SplitArguments2("(a, b=1)", single_str_only=True) == ["a"]
    assert compiledkit.SplitSubscripts2("[int, str]") == ["int", "str"]
    for text in ("", "a, b", "(a, b", "()"):
        assert compiledkit.SplitArguments2(text) == compiledkit.SplitSubscripts2(text) == []


@pytest.mark.parametrize("text, prefix, char", [
    ("Rb'x'", "Rb", "R"), ("rb'''doc", "rb", "b"), ("f'x'", "f", "f"), ("r'x'", "r", "\0"), ("'x'", "", "\0"),
])
def test_string_prefix(text, prefix, char):
    for padded, start in ((text, 0), ("é" + text, 1)):
        assert compiledkit.IsStringStart(padded, start)
        assert compiledkit.GetStringPrefix(padded, start) == prefix
        assert compiledkit.GetStringNonRawPrefixChar(padded, start) == char


def test_no_string_start():
    for text in ("", " 'a'", "name", "rbu'a'"):
        assert not compiledkit.IsStringStart(text)
        assert compiledkit.GetStringPrefix(text) == ""
        assert compiledkit.GetStringNonRawPrefixChar(text) == "\0"


@pytest.mark.parametrize("text, expected", [
    ("(a, b: T, c=1, d: 'x, y' = (1, 2),)",
     [Arg("a", 0), Arg("b", 1, type_hint="T"), Arg("c", 2, value="1"), Arg("d", 3, type_hint="'x, y'", value="(1, 2)")]),
    ("(a, b, /, c, *args: T, d, **kw)",
     [Arg("a", 0, pos_only=True), Arg("b", 1, pos_only=True), Arg(prefix="/"), Arg("c", 2),
      Arg("args", prefix="*", type_hint="T"), Arg("d", kw_only=True), Arg("kw", prefix="**")]),
    ("(*, a)", [Arg(prefix="*"), Arg("a", kw_only=True)]),
    ("(a=lambda b=lambda c, *d: c, e=1: b, f: T = x if y else lambda: 0, lambda_=' lambda ', g=2)",
     [Arg("a", 0, value="lambda b=lambda c, *d: c, e=1: b"), Arg("f", 1, type_hint="T", value="x if y else lambda: 0"),
      Arg("lambda_", 2, value="' lambda '"), Arg("g", 3, value="2")]),
    ("(a,, b)", [Arg("a", 0), Arg(None, 1), Arg("b", 2)]),
    ("( )", []), ("()", []), ("a, b", []), ("(a", []),
])
def test_parameters(text, expected):
    assert compiledkit.ParseDefArgs(text) == expected


def test_parameters_of_stubs_and_builtins():
    assert compiledkit.ParseDefArgs("(__a: int, __b__, c)", from_pyi_file=True) == [
        Arg("a", 0, type_hint="int", pos_only=True), Arg("b__", 1, pos_only=True), Arg("c", 2)]
    assert compiledkit.ParseDefArgs("(a, *, b)", all_pos_only_args=True) == [
        Arg("a", 0, pos_only=True), Arg(prefix="*"), Arg("b", kw_only=True)]


def test_type_parameters():
    assert compiledkit.ParseDefSubscripts("[T: (str, bytes), *Ts, **P, U=int]") == [
        Arg("T", 0, type_hint="(str, bytes)"), Arg("Ts", 1, "*"), Arg("P", 2, "**"), Arg("U", 3, value="int")]
    assert [item.value for item in compiledkit.ParseDefSubscripts("[T, *Ts = *tuple[int]]")] == [None, "*tuple[int]"]


@pytest.mark.parametrize("text, expected", [
    ("(f(a, b), 'x,y', k=a == b)",
     [Arg(None, 0, value="f(a, b)"), Arg(None, 1, value="'x,y'"), Arg("k", 2, value="a == b")]),
    ("(a * b, *c, **d, e / 2)",
     [Arg(None, 0, value="a * b"), Arg(None, 1, "*", value="c"), Arg(None, 2, "**", value="d"), Arg(None, 3, value="e / 2")]),
    ("(y := 5, a:b:c)", [Arg(None, 0, value="5", pre_walrus="y"), Arg(None, 1, slice_value="a:b:c")]),
    ("(a,,b)", [Arg(None, 0, value="a"), Arg(None, 1, value=""), Arg(None, 2, value="b")]),
])
def test_call_arguments(text, expected):
    assert compiledkit.ParseInvokeArgs(text) == expected


def test_one_call_argument():
    find = compiledkit.ParseSingleInvokeArg
    text = "(1, x=2, *rest, lambda: 0)"
    assert find(text, 0) == Arg(None, 0, value="1")
    assert find(text, -1, "x") == Arg("x", 1, value="2")
    assert find(text, 1) is find(text, 2) is find(text, 3) is None
    assert find(text, 2, allow_prefix=True).value == "rest"
    assert find(text, 3, allow_slice_value=True).slice_value == "lambda: 0"


def test_argument_records_are_values():
    values = ("n", 3, "*", "T", "v", True, False, "w", "s")
    record = Arg(*values)
    assert hash(record) == hash(values) == hash(pickle.loads(pickle.dumps(record)))
    assert record == Arg(*values) == pickle.loads(pickle.dumps(record))
    assert record._replace_pos_index(3) is record is record._replace_pos_only(True)
    assert record._replace(value=None) == Arg(*values[:4], None, *values[5:]) != record
    assert repr(record) == ("CArgTextInfo('n', pos_index=3, prefix='*', type_hint='T', value='v', pre_walrus='w', "
                            "slice_value='s', pos_only=True)")
    assert record.ToDeclString() == "*n: T=v"
    assert record != None  # noqa: E711
    with pytest.raises(TypeError):
        record == "n"
    with pytest.raises(AssertionError, match="value='\\*a'"):
        Arg(value="*a")
