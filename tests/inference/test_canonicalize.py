"""The reducer: answers of every kind become modules, classes, instances and defs."""
import pytest
from pysource import namefacts
from pysource.canonicalize import ResolvedReducer

SOURCE = """\
from typing import Any, Optional, Type
class Outer:
    class Inner: pass
Number = float
Number = int | Number
"""


@pytest.fixture
def reduce(open_workspace):
    w = open_workspace({"main.py": SOURCE})
    engine, scope = w.fManager.fDeduceCore._fNativeEngine, namefacts.GlobalScope(w.Location("main.py"))

    def reduced(*texts, keep_hints=False, keep_any=False):
        """A text with a colon before it is a hint, any other an expression."""
        answers = set()
        for text in texts:
            if text.startswith(":"):
                answers.add(namefacts.SingleResolvedInfoWithScope(namefacts.kTypeHintPrefix + text[1:].encode(), scope))
            else:
                answers |= engine.Resolve(scope.ExprIn(text), None)
        return sorted(map(describe, ResolvedReducer(engine, keep_hints, keep_any).ReduceResolved(frozenset(answers))))

    return reduced


def describe(answer):
    if answer.IsTypeHint():
        return "hint"
    return namefacts.RemoveAllScopeIndicies(answer.GetClassScope().name) + ("" if answer.IsClass() else "()")


@pytest.mark.parametrize("texts, expected", [
    (["1", "int()", ":int"], ["int()"]),
    (["'a'", "str()", ":str"], ["str()"]),
    ([":Type[Outer]"], ["Outer"]),
    ([":Any"], []),
    ([":Any", "None"], []),
    ([":Any", "None", "1"], ["None()", "int()"]),
    ([":list[Any]"], ["list()"]),
    (["Number"], ["float", "int"]),
])
def test_what_means_the_same_comes_out_once(reduce, texts, expected):
    assert reduce(*texts) == expected


def test_a_plain_generic_gives_way_to_a_specialized_one_of_its_kind(reduce):
    cls, instance = reduce(":list", ":list[Outer.Inner]", "list")
    assert cls == "list"
    assert instance.startswith("list[") and "Outer.Outer" not in instance


def test_hints_and_any_are_kept_on_request(reduce):
    assert reduce(":Outer", "Outer()", keep_hints=True) == ["hint"]
    assert len(reduce(":Any", keep_any=True)) == 1
