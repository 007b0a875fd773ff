"""The engine as Python calls it: its cache and limits, the lookup of names, conditions, and the bare interface."""
import time

import pytest
from patience import questions_may_take
from pysource import deducecore, deducecursors, deduceframe, namefacts

SOURCE = """\
from shapes import Shape
import shapes
count = 1
shape = Shape()
class Square(Shape):
    def __init__(self, side): pass
class Odd(Missing): pass
def area():
    return count
"""
SHAPES = "__all__ = ['Shape']\nclass Shape:\n    sides = 3\n"
NOT_FOUND = (None, None, b"")


@pytest.fixture
def workspace(open_workspace):
    return open_workspace({"main.py": SOURCE, "shapes.py": SHAPES})


@pytest.fixture
def engine(workspace):
    return workspace.fManager.fDeduceCore._fNativeEngine


@pytest.fixture
def main(workspace):
    return namefacts.GlobalScope(workspace.Location("main.py"))


@pytest.fixture
def ctx(engine):
    return engine.NewContext(end_time=float("inf"))


def test_a_cached_answer_is_shared_until_what_it_rests_on_changes(workspace, engine, main, ctx):
    term = main.ExprIn("shape.sides")
    first = engine.ResolveToResult(term, ctx)
    asked, computed = engine._fResolveCount, engine._fResolveImplCount
    assert engine.ResolveToResult(main.ExprIn("shape.sides")) is first
    assert (engine._fResolveCount, engine._fResolveImplCount) == (asked + 1, computed)
    engine.Resolve(term).clear()
    assert engine._EnsureTypingReplaced(term, first, ctx) is first.resolved != frozenset()

    workspace.Edit("shapes.py", SHAPES.replace("3", "'three'"))
    workspace.Save("shapes.py")
    workspace.Settle()
    assert workspace.Resolve("main.py", 4, "shape.sides") == [("instance", "builtins", "str")]


@pytest.mark.parametrize("questions", [["x + 1"], ["-x"], ["(x)", "(x).v"]])
def test_what_an_alias_stood_for_is_not_kept_with_the_answer_of_another_term(open_workspace, questions):
    kinds = "".join(f"class {name}:\n    v: {cls}\n    def __add__(self, other) -> {cls}: ...\n    def __neg__(self) -> {cls}: ...\n"
                    for name, cls in [("A", "int"), ("B", "str")])
    workspace = open_workspace({"kinds.py": kinds, "pick.py": "from kinds import A as K\n",
                                "main.py": "from pick import K\ntype T = K\nx: T\n"})
    assert [workspace.Resolve("main.py", 3, text) for text in questions][-1] == [("instance", "builtins", "int")]
    workspace.Edit("pick.py", "from kinds import B as K\n")
    workspace.Save("pick.py")
    workspace.Settle()
    for text in (questions[-1], "x.v"):
        assert workspace.Resolve("main.py", 3, text) == [("instance", "builtins", "str")]


def test_a_name_that_only_equals_another_shares_its_answers(open_workspace):
    workspace = open_workspace({"main.py": "a = 1\nb = a\nc = b\nd = a\nd = None\n"})
    engine, main = workspace.fManager.fDeduceCore, namefacts.GlobalScope(workspace.Location("main.py"))
    a, c, in_parentheses, d = (engine.ResolveToResult(main.ExprIn(text)).resolved for text in ("a", "c", "((a))", "d"))
    assert a is c is in_parentheses and a < d


def test_a_stubs_own_import_is_the_last_place_where_a_name_is_sought(open_workspace):
    stub = "class Box:\n    from nowhere import size\nclass Crate(Box):\n    size = None\n"
    workspace = open_workspace({"shapes.py": "class Box: pass\n", "shapes.pyi": stub})
    engine, shapes = workspace.fManager.fDeduceCore._fNativeEngine, namefacts.GlobalScope(workspace.Location("shapes.pyi"))
    with questions_may_take(5):
        ctx = engine.NewContext()
    (answer,) = engine.Resolve(shapes.ExprIn("Crate().size"), ctx)
    assert answer.ClassNameMatches("None") and not ctx.abandoned


def test_an_argument_that_a_step_does_not_use_may_be_anything(engine, main, ctx):
    cls, = engine.Resolve(main.ExprIn("Square"))
    assert engine._AddResolvedsForProperty(None, cls, ctx) is engine.IsSingleResolvedProperty(cls, "no context") is False
    assert not engine._ResolveGetAttr(None, None, "no dot", ctx).resolved
    assert engine._TypeHintForResolved(frozenset([cls]), None, None) == b"().Any"
    assert engine._fSimpleConditionEvaluator.EvaluateSimpleCondition(None, b"sys.version_info > (3,)", ctx)
    assert list(engine.BlockFactsIter(None, False)) == []
    with pytest.raises(AttributeError):
        engine._AddResolvedsForInstanceName(None, main.ExprIn("Square|0|:"), ctx)
    with pytest.raises(TypeError, match="ctx must be"):
        engine.IsNameBuiltin(main.ExprIn("int"), "no context")
    with pytest.raises(AttributeError, match="typing_replaced"):
        engine._ResolveCall(None, None, "()", ctx)


def test_the_callers_set_keeps_what_was_added_before_an_error(engine, main, ctx):
    whole, cut_short, node = set(), set(), deducecore.ParseTextToNode("count + 1")
    engine._AddResolvedsForOperatorExpressionNode(whole, node, main, ctx)
    with pytest.raises(TypeError, match="ctx must be"):
        engine._AddResolvedsForOperatorExpressionNode(cut_short, node, main, "no context")
    assert whole and cut_short == whole


def test_recursion_is_tested_before_the_cache_and_the_limits_after_it(engine, main, ctx):
    known, unknown = main.ExprIn("count"), main.ExprIn("(count)")
    assert engine.Resolve(known, ctx)

    sub = engine.NewContext(terms_looked_for=[known]).SubContext()
    assert not engine.Resolve(known, sub)

    late = engine.NewContext(end_time=1.0)
    assert engine.Resolve(known, late) and not late.fIncomplete
    assert not engine.Resolve(unknown, late) and late.fReasonIncomplete == "out-of-time"
    assert not engine.Resolve(known, late)

    looked_for = [main.ExprIn(f"v{i}") for i in range(16)]
    full = engine.NewContext(terms_looked_for=looked_for)
    assert engine.Resolve(known, full) and not engine.Resolve(unknown, full)
    assert engine.Resolve(main.ExprIn("Square(1)"), engine.NewContext(terms_looked_for=looked_for[:14]))  # and what it returns
    assert engine.Resolve(unknown, ctx)


def test_a_question_that_must_not_scan_queues_what_it_lacks_and_is_not_remembered(open_workspace):
    workspace = open_workspace({"main.py": "x = 1\n"}, scan=False, database=":memory:")
    engine = workspace.fManager.fDeduceCore
    term = namefacts.GlobalScope(workspace.Location("main.py")).ExprIn("x")
    ctx = engine.NewContext(dont_scan=True)
    assert not engine.Resolve(term, ctx)
    assert ctx.fReasonIncomplete == "cannot-scan" and term.scope in {scope for scope, _ in ctx.fNeedsScan}
    workspace.Settle()
    assert engine.Resolve(term, engine.NewContext(dont_scan=True))


def test_lookup_tells_the_scope_that_defines_a_name(engine, main, ctx):
    def scopes(scope, text):
        return [name and name.scope_name for name, _, _ in engine.LookupName(scope.ExprIn(text), ctx)]

    area = main.ChildScope("area")
    assert scopes(area, "count") == [""]
    assert scopes(area, "return") == ["area|0|"]
    assert scopes(main, "Square(1).__init__") == ["Square|0|:"]
    assert scopes(main, "len") == [""] and scopes(main, ".len") == [None]
    assert engine.LookupName(main.ExprIn(""))[0][2] == b":M"
    for text in ("missing", "missing.x", "f(a.b)", "a b"):
        assert engine.LookupName(main.ExprIn(text), ctx) == [NOT_FOUND]
        assert engine.LookupName(main.ExprIn(text), ctx, non_none_only=True) == []


def test_what_is_a_single_name(engine):
    assert all(map(engine._IsSingleNameToLookup, ["", ":a", ":a7", "x", ".x", "x|3|", "größe", "return"]))
    assert not any(map(engine._IsSingleNameToLookup, [":a7x", "x|a|", "x|", "x||", "1x", "x y", "x.y", "x[0]", "."]))


def test_nothing_is_known_without_builtins(workspace, engine, main, ctx):
    square = main.ChildScope("Square")
    workspace.fManager.fLocCache.destroy()
    for term in main.ExprIn("Square"), main.ExprIn(".shape"), square.ExprIn(".sides"):
        assert engine.LookupName(term, ctx, non_none_only=True) == [NOT_FOUND]
        assert engine._ResolveUsingLookupName(term, ctx).resolved == frozenset()


def test_lookups_are_counted_while_somebody_collects(engine, main, ctx):
    stats = {}
    deducecore._DbgSetLookupStats(stats)
    try:
        engine.LookupName(main.ExprIn("count"), ctx)
    finally:
        deducecore._DbgSetLookupStats(None)
    engine.LookupName(main.ExprIn("count"), ctx)
    assert stats == {"calls": 1, "steps": 1, "hit_steps": {1: 1}}

    for steps, found in ((9, True), (32, False), (100, False)):
        deducecore._DbgRecordLookup(stats, "x", steps, found, True)
    assert stats == {"calls": 4, "steps": 142, "attrib_calls": 3, "hit_steps": {1: 1, 16: 1},
                     "miss_steps": {32: 1, 33: 1}, "miss_names": {"x": 2}, "deep_hit_names": {"x": 1}}


def test_hundreds_of_star_imports_that_lead_nowhere_are_gone_through_once(open_workspace):
    count, stats = 60, {}
    files = {f"models/m{i}.py": f"from missing_module import db\nfrom {('.', 'models', 'main')[i % 3]} import Gone\n" for i in range(count)}
    workspace = open_workspace(files | {"models/__init__.py": "".join(f"from .m{i} import *\n" for i in range(count)),
                                        "main.py": "from missing_module import *\nfrom models import *\n"})
    engine = workspace.fManager.fDeduceCore
    deducecore._DbgSetLookupStats(stats)
    try:
        assert not workspace.Resolve("main.py", 1, "db")
    finally:
        deducecore._DbgSetLookupStats(None)
    assert count < stats["steps"] < 4 * count and workspace.fIncomplete == "missing-import-star"

    computed = engine._fResolveImplCount  # each module leads back to the others
    assert not workspace.Resolve("main.py", 1, "Gone")
    assert engine._fResolveImplCount - computed < count


def test_names_that_are_set_from_each_other_are_followed_once(open_workspace):
    names = range(9)
    rows = [f"if {i}:\n    n{i} = n{j}" for i in names for j in names if i != j]
    workspace = open_workspace({"main.py": "\n".join([*rows, "n0 = 1\n"])})
    engine = workspace.fManager.fDeduceCore
    engine.ClearAllCaches()
    computed = engine._fResolveImplCount
    assert workspace.Resolve("main.py", 1, "n8") == [("instance", "builtins", "int")]
    assert engine._fResolveImplCount - computed < 1000  # along each way through them it would be 100,000
    names = range(24)
    rows = [f"n{i} = 1 + {' + '.join(f'n{j}' for j in names if i != j)}" for i in names]
    workspace.Edit("main.py", "\n".join([*rows, "n0 = 1\n"]))
    computed = engine._fResolveImplCount
    assert workspace.Resolve("main.py", 1, "n8") == [("instance", "builtins", "int")]
    assert engine._fResolveImplCount - computed < 1000


def test_what_takes_many_steps_is_known_after_a_restart_too(open_workspace):
    calls = "".join(f"def f{i}():\n    return f{i - 1}()\n" for i in range(1, 13))
    workspace = open_workspace({"main.py": f"def f0():\n    return 1\n{calls}value = f12()\nother = value\n"})
    workspace.fManager.fDeduceCore.ClearAllCaches()  # the scans have gone through them one by one
    assert workspace.Resolve("main.py", 1, "f12()") == [("instance", "builtins", "int")]
    workspace.fManager.fDeduceCore.ClearAllCaches()
    assert "value" in workspace.Complete("main.py", 1, 0)  # which asks with less room what each name is
    for name in "other", "value":
        assert workspace.Resolve("main.py", 1, name) == [("instance", "builtins", "int")]


class PauseInSecondAttempts:
    """A log that holds up the engine when it asks a term again, as a collection of garbage does in a large process."""

    def __init__(self, term):
        self.fCall, self.fAttempts = f"_ResolveImpl({term!r}) called", 0

    def write(self, text):
        if self.fCall in text:
            self.fAttempts += 1
            if self.fAttempts % 2 == 0:
                time.sleep(0.15)

    def flush(self):
        pass


def test_a_pause_loses_no_answer_but_what_runs_out_of_time_twice_is_given_up(open_workspace):
    calls = "".join(f"def f{i}():\n    return f{i - 1}()\n" for i in range(1, 13))
    workspace = open_workspace({"main.py": f"def f0():\n    return 1\n{calls}"})
    engine = workspace.fManager.fDeduceCore
    term = namefacts.GlobalScope(workspace.Location("main.py")).ExprIn("f12()")
    for pauses, known_next in (1, [("instance", "builtins", "int")]), (2, []):
        engine.ClearAllCaches()
        engine.fLog.SetOutputFile(log := PauseInSecondAttempts(term))
        for _ in range(pauses):
            workspace.Resolve("main.py", 1, "f12()")
        engine.fLog.SetOutputFile(None)
        assert log.fAttempts == 2 * pauses
        assert workspace.Resolve("main.py", 1, "f12()") == known_next


def test_a_question_that_needs_many_steps_may_meet_what_there_was_no_time_for(open_workspace):
    calls = "".join(f"def f{i}():\n    return f{i - 1}()\n" for i in range(1, 13))
    workspace = open_workspace({"main.py": f"def f0():\n    return 1\n{calls}slow = x\nif x:\n    y = slow\nelse:\n    y = f12()\n"})
    engine = workspace.fManager.fDeduceCore._fNativeEngine
    engine.ClearAllCaches()
    late = engine.NewContext()
    late._fStartTime = 0  # it has had its time
    late._Abandon()
    slow = namefacts.GlobalScope(workspace.Location("main.py")).ExprIn("slow")
    engine._fResolvedCache.StoreCachedResult(slow, deduceframe.ResolveResult(frozenset(), None), late)
    assert workspace.Resolve("main.py", 1, "y") == [("instance", "builtins", "int")]
    assert workspace.fIncomplete == "out-of-time"


def test_prefixes_and_the_logical_line_go_into_the_answer(workspace, engine, main):
    places = workspace.fManager.fLocCache
    answer = engine._SingleResolvedInfo(b":B:sint|0| x :L12", main)
    assert (answer.loc, answer.scope_name, answer.ibytes, answer.logical_i) == (places.GetBuiltinLoc(), "int|0|", b"x", 12)
    answer = engine._SingleResolvedInfo(b":Bx :L12", main, pop_leading=False, keep_logical_index=False)
    assert (answer.scope, answer.ibytes, answer.logical_i) == (main, b":Bx", -10)
    answer = engine._SingleResolvedInfo(b":y().List[int]", namefacts.Scope(None, ""))
    assert (answer.loc, answer.ibytes) == (places.GetTypingLoc(), b":yList[int]")

    hint = engine._PopPrefixesFromWithinTypeHint(engine._SingleResolvedInfo(b":Y((:sSquare|0| T))", main), None)
    assert (hint.scope_name, hint.ibytes) == ("Square|0|", b":yT")


def test_questions_about_classes_and_modules(workspace, engine, main, ctx):
    square, = engine.Resolve(main.ExprIn("Square"), ctx)
    instance = square.GetDefinedScope().InstanceForClass()
    facts = engine._GetInstanceScopeList(instance, None, ctx)
    assert [each.key.for_scope.name for each in facts] == ["Square|0|:", "Shape|0|:", "object|0|:"]
    assert engine.AllBasesResolved(square) and not engine.AllBasesResolved(main.ChildScope("Odd"))
    invoked = engine.GetDefsInvokedWhenCalled([square])
    assert {found.GetDefinedScope().UnspecializedName(): cls for found, cls in invoked.items()} == {
        "Square|0|.__init__|0|": square}
    assert [engine.GetIsDef(scope, ctx) for scope in (main, main.ChildScope("area"), square.GetDefinedScope())] == [
        False, True, False]
    assert [engine.IsNameBuiltin(main.ExprIn(name), ctx) for name in ("int", "None", "count")] == [True, True, False]

    shapes = workspace.Location("shapes.py")
    assert engine._GetAllValueForLoc(shapes, engine.GetBlockFacts(namefacts.GlobalScope(shapes)), None) == {"Shape"}
    assert engine._GetAllValueForLoc(main.loc, engine.GetBlockFacts(main), None) is None


def test_the_hint_for_answers_gives_their_types_back(engine, main, ctx):
    values = frozenset().union(*(engine.Resolve(main.ExprIn(text), ctx) for text in ("shape", "Square(1)", "len('')")))
    area = main.ChildScope("area")
    hint = engine._TypeHintForResolved(values, area, ctx)
    assert len(values) == 3 and engine.ResolveHint(area.ExprIn(hint.decode()), ctx) == values
    assert engine._TypeHintForResolved(frozenset(), main, ctx) == b"().Any"


def test_the_call_that_made_an_instance_is_found_among_recorded_steps(engine, main, ctx):
    call = main.ExprIn("Square(1)")
    made, = engine.Resolve(call, ctx)
    returned = (main.ChildScope("Square").ExprIn("return"), {made}, [])
    assert engine._FindConstructorOfInstance(made, [(call, {made}, [returned])], None) is call
    assert engine._FindConstructorOfInstance(made, [(call, set(), [returned])], None) is None


def test_conditions(engine, main, ctx, capsys):
    bad, odd = "Bad conditional", "Unsupported hasattr condition"
    for condition, holds, complaint in [
        ("sys.version_info >= (3,\n 8)", True, ""),
        ("sys.version_info < (3,)", False, ""),
        ("(2, 7) < sys.version_info[:2] < (4,) and not sys.version_info[-3] == 2", True, ""),
        ("sys.version_info[0] == 3 or sys.version_info[9]", True, ""),
        ("sys.version_info[9] == 3", False, bad),
        ("sys.version_info > 3", False, bad),
        ("sys.version_info.major >= 3", False, bad),
        ("sys.version_info and print('ran')", False, bad),
        ("(" * 5000 + "sys.version_info" + ")" * 5000, False, bad),
        ("(hasattr(shape, 'sides'))", True, ""),
        ("not hasattr(shape, b'corners')", True, ""),
        ("not hasattr(shapes.Shape, 'sides')", False, odd),
        ("count > 1", False, "Unsupported condition"),
    ]:
        capsys.readouterr()
        for _ in range(2):
            assert engine._fSimpleConditionEvaluator.EvaluateSimpleCondition(main, condition.encode(), ctx) is holds
        assert [row.split(":")[0] for row in capsys.readouterr().out.splitlines()] == [complaint] * bool(complaint), condition


def test_native_callers_reach_a_python_subclass_of_the_interface(main):
    class Engine(deducecore.CDeduceCore):
        def ResolveToResult(self, *arguments):
            asked.append(arguments)
            return deduceframe.ResolveResult(frozenset(), None)

    asked, ctx = [], deduceframe.CInferContext()
    assert deducecore.CSimpleConditionEvaluator(Engine())._EvalHasattr(["hasattr", "(", "a", ",", "'b'", ")"], main, ctx) is False
    assert asked == [(main.ExprIn("a.b"), ctx)]
    with pytest.raises(NotImplementedError):
        list(deducecursors.BlockFactsIter(main, Engine(), ctx, True, False))
    with pytest.raises(NotImplementedError):
        Engine().LookupName(None)
    with pytest.raises(TypeError):
        Engine().LookupName("x")
