"""What the completions builder says about the names that it offers, and the finder of a scope's names."""
import time

import pytest
from patience import SLOWNESS
from pysource import namefacts
from pysource.suggestionmaker import CSingleScopeNameFinder, CSuggestionMaker
from vexabase import location

SHOP = """\
import kit
from kit import *
class Base:
    def save(self): pass
class Shop[T](Base):
    rate = 1
    def __init__(self):
        self.sold = []
    @property
    def name(self) -> str: ...
shop: Shop[int] = Shop()
shop.name
"""
KIT = "def saw(): pass\n"


@pytest.fixture
def w(open_workspace):
    return open_workspace({"main.py": SHOP, "kit/__init__.py": KIT})


def engine_of(w):
    return w.fManager.fDeduceCore._fNativeEngine


def build(w, expression, ctx=None, maker=CSuggestionMaker, **options):
    term = namefacts.GlobalScope(w.Location("main.py")).ExprIn(expression)
    builder = maker(engine_of(w), **options)
    builder.Build(engine_of(w).Resolve(term, None), ctx)
    return builder.GetCompletionsDict()


def words(offered, *names):
    return {name: " ".join(sorted(offered[name])) for name in names}


def test_words_tell_what_a_name_is_and_where_it_comes_from(w):
    for _ in range(2):  # worked out, then remembered
        assert words(w.Complete("main.py", 12, 5), "save", "rate", "sold", "name") == {
            "save": "attrib class inherited method",
            "rate": "attrib class int literal",
            "sold": "attrib instance-attribute list literal",
            "name": "attrib instance string"}
        assert words(w.Complete("main.py", 12, 0), "kit", "saw", "KeyError") == {
            "kit": "imported module package", "saw": "function imported", "KeyError": "class exception"}


def test_a_module_in_a_package_is_not_sought_among_all_that_the_package_has(open_workspace):
    w = open_workspace({"main.py": "from kit import *\n", "kit/__init__.py": "__all__ = []\nsaw = 1\n", "kit/saw.py": "",
                        **{f"kit/nail{i}.py": "" for i in range(200)}})
    worked_out = engine_of(w)._fResolveImplCount
    assert words(build(w, ""), "saw", "nail7") == {"saw": "imported int literal", "nail7": "imported module"}
    assert engine_of(w)._fResolveImplCount - worked_out < 200


def test_globals_seen_from_a_class_body_are_no_attributes(w):
    assert not {"attrib", "inherited"} & {*w.Complete("main.py", 6, 11)["shop"]}


def test_remembered_words_follow_a_change_in_another_file(open_workspace):
    w = open_workspace({"main.py": "from tool import thing\npass\n", "tool.py": "def thing(): pass\n"})
    assert "function" in w.Complete("main.py", 2, 0)["thing"]
    w.Edit("tool.py", "class thing: pass\n")
    w.Save("tool.py")
    w.Settle()
    assert words(w.Complete("main.py", 2, 0), "thing") == {"thing": "class imported"}


def test_remembered_words_follow_a_module_that_appears(open_workspace, tmp_path):
    w = open_workspace({"main.py": "import later\npass\n"})
    assert "module" not in w.Complete("main.py", 2, 0)["later"]
    (tmp_path / "later.py").write_text("pass\n")
    w.Refresh()
    w.Settle()
    assert "module" in w.Complete("main.py", 2, 0)["later"]


def test_a_caller_cannot_spoil_what_is_remembered(w):
    build(w, "shop").clear()
    assert "rate" in build(w, "shop")


def test_the_callers_dictionaries_get_definitions_and_answers(w):
    definitions, answers, reasons = {}, {}, {}
    offered = build(w, "shop", fully_scoped_dict=definitions, resolved_dict=answers, incomplete_dict=reasons)
    assert offered == build(w, "shop")
    assert definitions.keys() == offered.keys()
    assert definitions["save"].scope.name.startswith("Base|0|")
    assert [answer.IsDef() for answer in answers["save"]] == [True]


def test_lack_of_time_costs_words_and_no_names(w):
    whole = build(w, "shop", resolved_dict={})
    ctx, reasons = engine_of(w).NewContext(), {}
    ctx.end_time = 1e-9
    late = build(w, "shop", ctx, incomplete_dict=reasons)
    assert late.keys() == whole.keys()


def run_out_of_time(monkeypatch, ctx, at):
    """The time of ctx ends with the words of that module. Gives the list of those whose words are sought."""
    sought = []

    def name_of(loc):
        sought.append(loc.fFilename.rpartition("/")[2])
        if sought[-1] == at:
            time.sleep(max(ctx.end_time - time.time(), 0) + 0.01)
        return sought[-1]

    monkeypatch.setattr(location, "GetLocalName", name_of)
    return sought


def test_the_next_request_goes_on_where_time_ran_out(open_workspace, monkeypatch):
    w = open_workspace({"main.py": "import kit\n", "kit.py": "import a, b, c\n", "a.py": "", "b.py": "", "c.py": ""})
    whole = build(w, "kit", resolved_dict={})
    ctx = engine_of(w).NewContext(time.time() + SLOWNESS)
    run_out_of_time(monkeypatch, ctx, at="b.py")
    late = build(w, "kit", ctx)
    assert late.keys() == whole.keys() and "module" not in late["c"]

    ctx = engine_of(w).NewContext()
    sought = run_out_of_time(monkeypatch, ctx, at=None)
    assert build(w, "kit", ctx) == whole and not ctx.fIncomplete
    assert sought == ["c.py"]


def test_words_found_before_time_ran_out_follow_a_change(open_workspace, monkeypatch):
    w = open_workspace({"main.py": "import kit\n", "kit.py": "from a import a\nimport b, c\n", "a.py": "def a(): pass\n",
                        "b.py": "", "c.py": ""})
    ctx = engine_of(w).NewContext(time.time() + SLOWNESS)
    run_out_of_time(monkeypatch, ctx, at="b.py")
    build(w, "kit", ctx)
    assert "function" in build(w, "kit")["a"]
    w.Edit("a.py", "class a: pass\n")
    w.Save("a.py")
    w.Settle()
    assert words(build(w, "kit"), "a") == {"a": "class imported"}


def test_the_names_of_a_union_come_before_the_words_of_an_enum(open_workspace, monkeypatch):
    source = "import enum\nclass Special(enum.Enum):\n    import a\nclass Plain:\n    plain = 1\n"
    w = open_workspace({"main.py": source, "a.py": ""})
    engine, module = engine_of(w), namefacts.GlobalScope(w.Location("main.py"))
    builder, names_then = CSuggestionMaker(engine), []
    monkeypatch.setattr(location, "GetLocalName", lambda loc: names_then.append({*builder.GetCompletionsDict()}) or "")
    builder.Build(engine.Resolve(module.ExprIn("Special"), None) | engine.Resolve(module.ExprIn("Plain"), None), None)
    assert "plain" in names_then[-1]  # when the words of the module were sought


def test_a_subclass_is_asked_for_each_step_and_offers_the_same(open_workspace):
    w = open_workspace({"main.py": SHOP + "import enum, collections\nclass Color(enum.Enum):\n    RED = 1\n"
                                          "point = collections.namedtuple('P', 'x count')(1, 2)\n", "kit/__init__.py": KIT})
    steps = {"_AddAllNamesFromResolved", "_FindInvocationKeywordArgs", "_GetScopeIter", "_AddToCompletionNames",
             "_AddNamesFromInfoBytesDict", "_MaybeAddSingleName", "_AddToResolved", "_AddFullyScopedToDicts",
             "_AddToDomainsFromSingleNameResolved"}
    taken = set()

    def watched(step):
        return lambda *args: taken.add(step) or getattr(CSuggestionMaker, step)(*args)

    def all_of(maker, expression, **options):
        dicts = {"fully_scoped_dict": {}, "resolved_dict": {}, "incomplete_dict": {}}
        return build(w, expression, maker=maker, **dicts, **options), dicts

    subclass = type("CWatched", (CSuggestionMaker,), {step: watched(step) for step in steps})
    for expression, options in [("shop", {}), ("Shop", {}), ("Color", {}), ("point", {}), ("", {"for_attrib": False}),
                                ("print", {"invocation_keyword_args_only": True})]:
        assert all_of(subclass, expression, **options) == all_of(CSuggestionMaker, expression, **options)
    assert taken == steps


def test_a_second_callee_narrows_the_keywords(open_workspace):
    w = open_workspace({"main.py": "def f(a, b): pass\ndef g(b, c): pass\n"})
    builder = CSuggestionMaker(engine_of(w), invocation_keyword_args_only=True)
    for name in "fg":
        builder.Build(engine_of(w).Resolve(namefacts.GlobalScope(w.Location("main.py")).ExprIn(name), None), None)
    assert builder._fOnlyTheseNames == {"b"}
    assert builder.GetCompletionsDict().keys() == {"a", "b"}


def test_the_finder_tells_defined_names_from_used_ones(open_workspace):
    source = "from __future__ import annotations\nfrom __future__x import y\ndef f(a):\n    global g\n    b = a + c\n"
    w = open_workspace({"main.py": source})

    def find(scope_name):
        finder, scope = CSingleScopeNameFinder(engine_of(w)), namefacts.NormalizedScope(w.Location("main.py"), scope_name)
        finder.Find(engine_of(w).GetBlockFacts(scope, engine_of(w).NewContext()), False, None)
        return finder

    module, function = find(""), find("f|0|")
    assert module.fFromFutureNames == {"annotations"} <= module.fNamesUsed
    assert module.GetNamesForKinds(namefacts.kFromImportKind, namefacts.kFunctionKind) == {"annotations", "y", "f"}
    assert module.GetNamesForKind(namefacts.kFromImportKind) == {"annotations", "y"}
    assert (function.fDefinedNames, function.fNamesUsed) == ({"a", "b"}, {"a", "c"})


def test_a_subclass_of_the_finder_is_asked_for_each_name(w):
    class CPicky(CSingleScopeNameFinder):
        def _MaybeAddSingleName(self, info, name, *more):
            if name != "Base":
                super()._MaybeAddSingleName(info, name, *more)

    finder = CPicky(engine_of(w))
    finder.Find(engine_of(w).GetBlockFacts(namefacts.GlobalScope(w.Location("main.py")), None), False, None)
    assert finder.fDefinedNames & {"Base", "Shop"} == {"Shop"}
