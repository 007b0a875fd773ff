"""Overloads, their parameters and the arguments of a call, asked directly."""
import sys

import pytest
from probe import Probe

from pysource import deduceinvoke as di

SOURCE = """\
from typing import overload
import kinds
class Cat: pass
def every[T](a: T, /, b: int = 0, *rest, c: slice, d=1, **more) -> list[T]: pass
def plain(a, /, b, *, c=0): pass
def pair[A, B](a: A, b: B = ...) -> B: pass
class Shape:
    def move(self, x, y=0): pass
    @classmethod
    def make(cls): pass
    @staticmethod
    def check(): pass
class Circle(Shape): pass
@overload
def sort(x: kinds.Wanted) -> int: ...
@overload
def sort(x: str) -> str: ...
"""


@pytest.fixture
def probe(open_workspace):
    return Probe(open_workspace({"main.py": SOURCE, "kinds.py": "Wanted = bytes\n"}))


def group_of(probe, text):
    with probe.context() as ctx:
        (group,) = probe.calls.FindOverloadGroups(probe.resolve(text), ctx)
    return group


def parameter_names(parameters):
    return "".join(parameter.arg_info.name for parameter in parameters)


def test_a_def_is_prepared_once_with_its_parameters_counted(probe):
    (every,) = group_of(probe, "every").overload_list
    assert [parameter_names(some) for some in (every.pos_arg_list, every.kw_arg_dict.values(), every.all_arg_list)] == ["ab", "bcd", "abcd"]
    assert (every.min_arg_count, every.max_arg_count, every.type_hint_count, every.any_slice_hint) == (2, sys.maxsize, 4, True)
    assert every.all_arg_typevar_names == every.typevar_names_in_return_hint == {"T"}

    (bound,), (unbound,) = (group_of(probe, text).overload_list for text in ("Shape().move", "Shape.move"))
    assert (bound.bound_self_arg.arg_info.name, bound.min_arg_count, bound.pos_arg_list[0].arg_info.pos_index) == ("self", 1, 0)
    assert (unbound.bound_self_arg, unbound.min_arg_count, unbound.all_arg_typevar_names) == (None, 2, None)

    group = group_of(probe, "sort")
    assert [probe.calls._GetIndexFromDefSingle(overload.def_single) for overload in group.overload_list] == [0, 1]
    assert group_of(probe, "sort") is group
    probe.calls.Clear()
    assert group_of(probe, "sort") is not group


def test_a_bound_method_names_its_receiver_unless_that_is_its_own_class(probe):
    table = {
        "Shape.move": b":UShape|0|.move|0|(",
        "Shape().move": b":mShape|0|.move|0|(",
        "Circle().move": b":mShape|0|.move|0|[(:s Circle)](",
        "Shape().make": b":mShape|0|.make|0|(",
        "Circle().make": b":mShape|0|.make|0|[(:s ().Type[Circle])](",
        "Circle().check": b":UShape|0|.check|0|(",
    }
    assert {text: probe.one(text).ibytes[:len(start)] for text, start in table.items()} == table
    moved = probe.calls.SpecializeDefSingle(probe.one("Circle().move"), "[,int]")
    assert moved.ibytes.startswith(b":mShape|0|.move|0|[,int](") and probe.calls.SpecializeDefSingle(moved, "[,int]") is moved


def test_arguments_are_paired_with_parameters(probe):
    table = {
        "()": ("a:- b:- c:-", di.kDoesNotMatch),
        "(1, 2)": ("a:1 b:2 c:-", di.kCouldMatches),
        "(1, c=3, b=2)": ("a:1 b:2 c:3", di.kCouldMatches),
        "(a=1, b=2)": ("a:- b:2 c:- -:1", di.kDoesNotMatch),
        "(1, 2, 3, b=4)": ("a:1 b:2 c:- -:3 -:4", di.kDoesNotMatch),
        "(1, b=2, b=3)": ("a:1 b:3 c:-", di.kCouldMatches),
        "(lambda x, y=1: x, b=lambda: 2)": ("a:lambda x, y=1: x b:lambda: 2 c:-", di.kCouldMatches),
        "(x == 1, y >= 2, )": ("a:x == 1 b:y >= 2 c:-", di.kCouldMatches),
    }
    (plain,) = group_of(probe, "plain").overload_list
    for text, wanted in table.items():
        with probe.context() as ctx:
            call = probe.calls._ParseInvokeArgs(text, None, ctx)
            match = probe.calls.GetMatchForInvocation(plain, call, ctx)
        pairs = [f"{parameter.arg_info.name if parameter else '-'}:{argument.value if argument else '-'}"
                 for parameter, argument in match.GetArgPairs(call)]
        assert (" ".join(pairs), match.match_code) == wanted


def test_a_record_shows_the_same_container_until_it_has_more_to_say(probe):
    resolved = probe.resolve("Cat")
    hint = di._CHintInfo(probe.term("Cat"), resolved, False, None)
    assert hint.resolved is resolved and hint.details_set is None
    assert hint.GetDetailsSet(probe.calls._fDetailsStore, None) is hint.GetDetailsSet(None, None) is hint.details_set
    with probe.context() as ctx:
        call = probe.calls._ParseInvokeArgs("(Cat)", None, ctx)
        assert call.resolved_for_invoke_arg == {}
        (argument,) = call.invoke_arg_list
        assert call._ResolveInvokeArg(argument, ctx) is call.resolved_for_invoke_arg[argument] == resolved


def test_a_match_code_only_rises():
    match = di._CPerOverloadMatchData(None)
    codes = [match.AddArgMatchCode(code, None, None) or match.match_code for code in (0, 1, 2, 1, 3, 2)]
    assert codes == [0, 1, 2, 2, 3, 3]
    with pytest.raises(ValueError, match="match_code=-1"):
        match.AddArgMatchCode(-1, None, None)


def test_the_strict_mode_has_no_fallback(probe):
    table = {("sort", "('a')"): (1, 1), ("sort", "(1)"): (2, 0), ("sort", "(unknown)"): (2, 0), ("plain", "()"): (1, 0),
             ("pair", "(1, 2)"): (1, 1), ("pair", "(1)"): (1, 0), ("Cat", "(1)"): (1, 1), ("kinds", "()"): (0, 0)}
    for (callee, arguments), counts in table.items():
        with probe.context() as ctx:
            found = [probe.calls.FindMatchingCallables(probe.resolve(callee), arguments, loose, ctx) for loose in (True, False)]
        assert tuple(map(len, found)) == counts, (callee, arguments)


def test_subscripts_bind_only_when_all_of_them_fit(probe):
    def_line = probe.scope().ChildDefLineScope("pair")
    table = {"dict[A, bytes]": (True, ["A"]), "dict[A, str]": (False, []), "dict[A, A]": (False, []), "dict": (True, [])}
    for hint, wanted in table.items():
        with probe.context() as ctx:
            bindings, hint_info = {}, probe.calls._CreateHintInfo(def_line.ExprIn(hint), True, ctx)
            fits = probe.calls.IsTypesOfCompatible(probe.resolve("dict[int, bytes]"), hint_info, bindings, ctx)
        assert (fits, list(bindings)) == wanted, hint


def test_a_hint_that_was_worked_out_late_still_follows_its_file(probe):
    workspace = probe.workspace
    ask = lambda text: [name for _, _, name in workspace.Resolve("main.py", 1, text)]
    assert ask("sort()") == ["int", "str"]  # makes the group, and needs no hint
    assert ask("sort(b'a')") == ["int"] and ask("sort(b'b')") == ["int"] and ask("sort(1.5)") == ["int", "str"]
    workspace.Edit("kinds.py", "Wanted = float\n")
    workspace.Save("kinds.py")
    workspace.Settle()
    assert ask("sort(b'b')") == ["int", "str"] and ask("sort(1.5)") == ["int"]


def test_a_question_without_time_leaves_nothing_short_behind(probe):
    overloads = probe.resolve("sort")
    probe.workspace.Resolve("main.py", 1, "sort()")
    with probe.context() as ctx:
        ctx._Abandon()
        probe.calls.FindMatchingCallables(overloads, "(b'a')", True, ctx)
    assert probe.workspace.Resolve("main.py", 1, "sort(b'a')") == [("instance", "builtins", "int")]


@pytest.mark.parametrize("copies, rounds", [(2, 40), (500, 4)])
def test_a_type_that_grows_with_each_call_is_cut_short(open_workspace, copies, rounds):
    calls = "".join(f"t{i + 1} = grow(t{i})\n" for i in range(rounds))
    probe = Probe(open_workspace({"main.py": f"def grow[T](x: T) -> tuple[{'T, ' * copies}]: ...\nt0 = 1\n{calls}"}))
    for i in range(rounds):
        grown = probe.one(f"t{i + 1}").GetClassScope()
        assert grown.LeafName() == "tuple" and len(grown.name) < 2_000_000
