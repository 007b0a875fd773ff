"""The value finder: what it computes, and what no file can make it do."""
import sys
import tracemalloc

import pytest

from pysource import constantdata, namefacts


@pytest.fixture
def values_of(open_workspace):
    """values_of({source: ...}, name): for each source the values of the name, as text so that True is not 1."""
    def find(sources, name="x", files=()):
        w = open_workspace({f"m{i}.py": source + "\n" for i, source in enumerate(sources)} | dict(files))
        engine = w.fManager.fDeduceCore._fNativeEngine
        found = {}
        tracemalloc.start()
        try:
            for i, source in enumerate(sources):
                term = namefacts.GlobalScope(w.Location(f"m{i}.py")).ExprIn(name)
                finder, ctx = constantdata.CreateValueFinder(engine), engine.NewContext(float("inf"))
                found[source] = repr(finder.FindValues(term, ctx))
                ctx.Done()
                finder.destroy()
            assert tracemalloc.get_traced_memory()[1] < 100e6
        finally:
            tracemalloc.stop()
        return found
    return find


def expect(values_of, table, **options):
    assert values_of(table, **options) == {source: repr(values) for source, values in table.items()}


def test_expressions(values_of):
    expect(values_of, {
        "x = [+1, ~5, -2.5, 1_000]": ([1, -6, -2.5, 1000],),
        "x = [[1, 2]]": ([[1, 2]],),
        "x = ([1, 2])": ([1, 2],),
        "x = ((), [], {}, (1,))": (((), [], {}, (1,)),),
        "x = {1: 'a', 1: b'b'}": ({1: b"b"},),
        "x = True + True": (2,),
        "x = 3 | 4 | 8": (15,),
        "y = 'a'\nx = [not y, not 0]": ([False, True],),
        "x = ','.join(['a', 'b']).split(',')[1:]": (["b"],),
        "y = {1: 'a'}\nz = y.values()\nx = list(z)": (["a"],),
        "class C:\n    n = 2\nx = C.n + 1": (3,),
        "x = 3 - 1": (),
        "x = 1 + True": (),
        "x = ~1.5": (),
        "x = [i for i in (1,)]": (),
        "y = {}\nx = {**y}": (),
        "x = {[1]}": (),
        "x = x + 1": (),
        "x = 'a'.nothing": (),
        "x = ('a-b').split()": (),  # its record has lost the text
        "y = 'a-b c'\nx = y.split()": (["a-b", "c"],),
    })


def test_later_statements_are_replayed_on_copies(values_of):
    expect(values_of, {
        "x = [1]\nx += [2]\nx.append(3)\nx.remove(1)": ([2, 3],),
        "x = []\nx.append('d')\nx.append('d')": (["d", "d"],),
        "x = [3, 1, 2]\nx.sort()\nx[0] = 5": ([5, 2, 3],),
        "x = [1, 2, 3]\nx[0:2] = [9]": ([9, 3],),
        "x = 1\nx = str(x + 1)": ("2",),
        "x = [1]\nx[5] = 2\nx.frob()": ([1],),
        "y = [1]\nz = y\nz.append(2)\nx = [y, z]": ([[1], [1, 2]],),
        "y = [1, 2]\nz = y.pop()\nx = [z, y]": ([2, [1, 2]],),
        "x = [1]\nx.extend(unknown)": (),
        "x = [1]\nx[0] = unknown": (),
        "x = [1]\nx += (2,)": (),
        "x = [1]\nx.a = 2": (),
        "x = [1]\nx.a = 2\nx = 7": (7,),
    })


def test_all_is_asked_for_as_an_attribute_and_its_stub_wins(values_of):
    expect(values_of, {
        "__all__ = ['source']": (["stub"],),
        "__all__ = ['a']\n__all__.append('b')\n__all__ += ['c']": (["a", "b", "c"],),
    }, name=".__all__", files={"m0.pyi": "__all__ = ['stub']\n"})


def test_nothing_grows_without_bound(values_of):
    huge = 9999999999
    expect(values_of, dict.fromkeys([
        f"x = 'a' * {huge}",
        f"x = 1 << {huge}",
        f"x = 'a'.ljust({huge})",
        f"x = str.zfill('1', {huge})",
        f"x = bytes({huge})",
        f"n = 1\nx = n.to_bytes({huge})",
        f"f = '{{:>{huge}}}'\nx = f.format(1)",
        f"x = [1]\nx.__imul__({huge})",
        "x = 'aaaaaaaaaa'\n" + "x = x.replace('a', x)\n" * 6,
        "x = 'aaaaaaaaaa'\n" + "x = x.replace('', x)\n" * 6,
        "x = 'aaaaaaaaaa'\n" + "x = x.join(x)\n" * 6,
        "x = 'a'\n" + "x += x\n" * 40,
        "x = [1]\n" + "x.extend(x)\n" * 40,
        "x = [1]\n" + "x[0:0] = x\n" * 40,
        "x = [1]\n" + "x.append(x)\n" * 40,
        "x = 1\n" + "x = (x, x)\n" * 40 + "x = {x}",
        "x = 1\n" + "x = [x]\n" * 120,
        "y = (1, 2, 3, 4, 5, 6, 7, 8)\nx = {}\n" + "x = x.fromkeys(y, x)\n" * 20,
        "x = [1]\n" + "x = [x.copy, x.pop]\n" * 40,
        "x = {1: 2}\n" + "x = {1: x.values(), 2: x.items()}\n" * 40,
        f"y = int('{'f' * 9000}', 16)\nx = [{'y + 1, ' * 500}]",
        "y = [1]\n" + "y += y\n" * 13 + "x = set().union(y, y, y)",
        "x0 = 0\n" + "".join(f"x{i + 1} = [[[x{i}]]][0][0][0]\n" for i in range(3000)) + "x = x3000",
    ], ()))


def test_the_depth_is_bounded_through_the_exports_of_other_modules(values_of):
    chain = "x0 = unknown\n" + "".join(f"x{i + 1} = [[x{i}]][0][0]\n" for i in range(70)) + "__all__ = x70\n"
    expect(values_of, {"from link0 import *\nx = unknown": ()},
           files={f"link{i}.py": f"from link{i + 1} import *\n{chain}" for i in range(300)})


def test_nothing_is_run_or_imported(values_of):
    codec = "encodings.mac_iceland"
    sys.modules.pop(codec, None)
    expect(values_of, dict.fromkeys([
        "x = 'a'.encode('mac_iceland')",
        "x = b'a'.decode('mac_iceland')",
        "x = str(b'a', 'mac_iceland')",
        "x = bytes('a', 'mac_iceland')",
        "f = '{0.__class__}'\nx = f.format(1)",
        "x = (1,).__class__",
        "x = list.mro()",
        "x = {}.keys().mapping",
        "x = str([1])",
        "x = eval('1')",
        r"x = '\N{BULLET}'",
    ], ()))
    assert codec not in sys.modules


def test_a_result_holds_four_different_values(open_workspace):
    finder = constantdata.CreateValueFinder(open_workspace().fManager.fDeduceCore._fNativeEngine)
    values = ()
    for value in (1, True, 1.0, [2], [2], 3, 4, 5):
        values = finder._AddToResultTuple(value, values)
    assert repr(values) == "(1, [2], 3, 4)"
    assert finder._EvaluateCall((str, int, eval), [("7",)], None, None) == ("7", 7)
    assert finder._EvaluateCall((str,), [(1, 2)], None, None) == ()


@pytest.mark.parametrize("text, strings", [
    ("['a', b'b']", ["a", b"b"]), ("('a')", ("a",)), ("()", ()),
    ("['a', 1]", None), ("['a' 'b']", None), ("{'a'}", None), ("x[]", None), ("(", None),
])
def test_strings_of_a_display(open_workspace, text, strings):
    open_workspace(scan=False)
    assert constantdata.GetLiteralStringSeqFromParseNode(constantdata.ParseTextToNode(text)) == strings


def test_an_item_of_a_tuple_keeps_its_class_where_its_subscripts_are_too_long_for_a_hint(open_workspace):
    hint = "Box[" + "int | " * 1000 + "str]"
    workspace = open_workspace({"main.py": f"class Box[T]: pass\ndef f(box: {hint}):\n    pair = box, 1\n    pair\n"})
    assert workspace.Resolve("main.py", 4, "pair[0]") == [("instance", "main", "Box")]


def test_a_loop_over_a_long_tuple_knows_its_items(open_workspace):
    workspace = open_workspace({"main.py": f"names = {('a',) * 5000}\nfor name in names:\n    name\n"})
    assert workspace.Resolve("main.py", 3, "name") == [("instance", "builtins", "str")]


def test_a_subclass_is_asked_for_each_step(open_workspace):
    w = open_workspace({"main.py": "n = 5 - 3\nx = [not n, 'a b'.split()[1]]\nx += [str(n)]\nx[0] = n\nx.append(None)\n"})
    engine, base = w.fManager.fDeduceCore._fNativeEngine, constantdata.CValueFinderImpl
    only_for_python = {"_ProcessTypedLiteralSingle", "_DoGetItem", "_AfterListMethodCallSingleValues",
                       "_GetSeqOfSingleValueArgLists", "FindValuesFromNode"}
    steps = {name for name, value in vars(base).items() if callable(value) and "__" not in name} - only_for_python
    taken = set()

    def watched(step):
        return lambda *args: taken.add(step) or getattr(base, step)(*args)

    class CSubtracting(type("CWatched", (base,), {step: watched(step) for step in steps})):
        def _ApplyBinaryOperator(self, first, op, second):
            return first - second if op == "-" else super()._ApplyBinaryOperator(first, op, second)

    term = namefacts.GlobalScope(w.Location("main.py")).ExprIn("x")
    assert CSubtracting(engine).FindSingleValue(term, None) == [2, "b", "2", None]
    assert taken == steps
