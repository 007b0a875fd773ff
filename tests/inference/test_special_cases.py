"""The handlers of the special cases, as Python sees them. What they answer is in special_cases.cases."""
import types

import pytest

from pysource import deducequirks, namefacts

SOURCE = """\
import enum
class Color(enum.Enum):
    RED = 1
    def mix(self): pass
def f():
    pass
pair: tuple[int, str]
Color.RED
"""


@pytest.fixture
def it(open_workspace):
    w = open_workspace({"main.py": SOURCE})
    engine = w.fManager.fDeduceCore._fNativeEngine
    module = namefacts.GlobalScope(w.Location("main.py"))
    ctx = engine.NewContext(float("inf"))
    ctx.SetWholeExpr(module.ExprIn("anything"), False)
    yield types.SimpleNamespace(w=w, engine=engine, module=module, ctx=ctx,
                                handler=lambda cls: cls(engine, engine._fTypingGenericSupport))
    ctx.Done()


def test_members_of_an_enum_are_offered_as_instances(it):
    offered = it.w.Complete("main.py", 8, len("Color."))
    assert offered["RED"] == ("instance",)
    assert "method" in offered["mix"]


def test_a_definition_survives_the_way_through_a_class_name(it):
    tuples = it.handler(deducequirks._CNamedTupleSupport)
    made = deducequirks.CNamedTupleDefn(it.module.ChildScope("f.P"), ["x", "y"], ["int"])
    name = tuples._GetSpecializedClassName(made, it.ctx)
    cls = namefacts.CreateSingleResolvedForClass(it.engine._fLocCache.GetTypingPyiLoc(), name)
    read = tuples._GetDefnFromSpecializedClsSingle(cls)
    assert (read.scope, read.field_name_list, read.field_hint_list) == (made.scope, ["x", "y"], ["int", None])
    assert [bool(tuples._ResolveField(read, trailer, None)) for trailer in (".x", "[ 0 ]", ".y", "[-1]", "[2]", "[0", "")] \
        == [True, True, False, False, False, False, False]


def test_a_tuple_is_consumed_even_where_it_gives_nothing(it):
    tuples = it.handler(deducequirks._CSpecializedTupleSupport)
    pair = frozenset(it.engine.ResolveHint(it.module.ExprIn("tuple[int, str]"), it.ctx))
    for trailer, answer in ("[0, 1]", None), ("[2]", set()), ("[:]", pair):
        consumed = []
        assert tuples.ResolveGetItem(pair, trailer, it.ctx, consumed) == answer
        assert set(consumed) == pair
    with pytest.raises(TypeError, match="Expected set, got frozenset"):
        tuples.AddCompletions(pair, None, it.ctx)


def test_only_a_plainly_written_string_is_a_key(it):
    keys = {"['a']": "a", '[ "a b" ]': "a b", "['']": "", "[\"it's\"]": "it's",
            "[a]": None, "[f'a']": None, "['a' 'b']": None, r"['\n']": None, "[']": None, "[]": None, "": None}
    dicts = it.handler(deducequirks._CTypedDictSupport)
    assert {trailer: dicts._KeyFromTrailer(trailer) for trailer in keys} == keys


def test_a_python_handler_is_asked_and_ends_with_the_engine(it):
    class Everything(deducequirks._CSingleSpecialCasedSupport):
        def ResolveGetAttr(self, left_resolved, trailer, ctx, consumed):
            assert super().ResolveGetAttr(left_resolved, trailer, ctx, consumed) is None
            if trailer in (".itself", ".mix"):
                consumed.extend(left_resolved)
            return set(left_resolved) if trailer == ".itself" else None

    handlers = it.engine._fSpecialCasedTypesSupport._fSingleSpecialCasedList
    handlers.append(it.handler(Everything))
    assert it.w.Resolve("main.py", 8, "Color.itself") == [("class", "main", "Color")]
    assert it.w.Resolve("main.py", 8, "Color.mix") == []
    it.w.destroy()
    assert all(handler.destroyed() for handler in handlers)


def test_arguments_as_nodes(it, capsys):
    def parse(text, defining=False):
        args = deducequirks._ParseArgsToNodes(text, defining)
        return args and [(arg.prefix, arg.name and arg.name.fText, arg.value and arg.value.fText) for arg in args]

    assert parse(b" P|0|, b=1") == [(None, None, "P|0|"), (None, "b", "1")]
    assert parse("x: int=0, *y", True) == [(None, "x", "0"), ("*", "y", None)]
    assert (parse(" "), parse("a)(b")) == ([], None)
    assert not capsys.readouterr().out
    assert parse("a b") is None
    assert capsys.readouterr().out.startswith("Failed to parse arguments: 'a b'\n  exc = ")


def test_a_subclass_reads_the_fields_of_a_list(it):
    class CLoud(deducequirks._CNamedTupleSupport):
        def _AddFieldFromHintArg(self, field_arg, names, hints):
            super()._AddFieldFromHintArg(field_arg.upper(), names, hints)

    made = it.handler(CLoud)._GetDefnFromTypingNamedTupleTrailer("('P', [('x', t), (), 'y'])", it.module)
    assert (made.field_name_list, made.field_hint_list) == (["X", "Y"], ["T", None])
