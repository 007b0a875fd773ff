"""What the engine knows of typing, asked directly."""
import pytest
from probe import Probe, names

from pysource import deducehints, namefacts as nf, pyprobe

FILES = {
    "main.py": """\
import enum, typing
import shadow
from typing import Any, Literal, Optional, TypeVar
class Cat: pass
class Dog: pass
class Final: pass
class Color(enum.Enum):
    RED = 1
K = TypeVar("K")
V = TypeVar("V", Cat, Dog, default=Dog)
def generic[A: Cat, B: (Cat, Dog), *Rest](): pass
def work(): pass
Mode = Literal["r", -1, None, True, Color.RED]
""",
    "shadow.py": "class int: pass\ndef both(): pass\nclass Both: pass\n",
    "shadow.pyi": "def both() -> int: ...\nclass Both: ...\nclass StubOnly: ...\n",
}


@pytest.fixture
def probe(open_workspace):
    return Probe(open_workspace(FILES))


def test_hints_are_split_at_bars_and_subscripts(probe):
    unions = {
        ("List|0|[int] | None",): ["List|0|[int]", "None"],
        ("a||b|",): ["a", "b"],
        ("1|2|3",): ["1", "2", "3"],
        ("a | b", 0, 9, False): ["a ", " b"],
        ("Größe[ä|ö]", 6, -1): ["ä", "ö"],
        **dict.fromkeys([("",), ("|",), ("|int",), ("List|0|",), ("Dict[a, b | c]",), ("'a|b'",), ("a]|b",), ("x|y", -1)]),
    }
    assert {arguments: probe.typing.SplitPossibleVbarUnion(*arguments) for arguments in unions} == unions
    assert [probe.typing._FindNextUnionVbar("Größe|0| | ä|b", start, 14) for start in (0, 10, 13)] == [9, 12, -1]
    subscripted = {
        "int": ("int", None),
        "Callable[[int, str], None]": ("Callable", ["[int, str]", "None"]),
        "A[int][str]": ("A", ["int"]),
        "A[int, str": ("A", ["int", "str"]),
        "[int]": ("", ["int"]),
        "A[]": ("A", []),
    }
    assert {hint: probe.typing.SplitHintNameFromPossibleSubscripts(hint) for hint in subscripted} == subscripted


def test_a_special_form_is_a_name_at_the_top_of_typing(probe):
    typing, module = probe.typing, nf.GlobalScope(probe.places.GetTypingLoc())
    optional = probe.one("Optional")
    table = [
        ((optional,), "Optional|0|"),
        ((frozenset([probe.one("Cat"), optional]),), "Optional|0|"),
        ((module.ExprIn("Union"),), "Union"),
        ((module.ChildScope("Type|0|[int]"),), "Type|0|[int]"),
        ((module.loc, "TypeVar|0|:"), "TypeVar|0|:"),
        ((module.ChildScope("IO").ExprIn("Union"),), None),
        ((module.loc, "Optionally"), None),
        ((probe.one("Final"),), None),
        (([optional],), None),
        ((None,), None),
    ]
    for arguments, name in table:
        assert (typing.IsSpecialFormReturnsName(*arguments), typing.IsSpecialForm(*arguments)) == (name, bool(name))
    with probe.context() as ctx:
        assert typing.GetSpecialFormName(optional, False, ctx) == "Optional"
        assert [typing.GetSpecialFormCanonicalName(probe.term(text), ctx) for text in ("typing.Self", "Cat")] == ["Self", None]
        anything = {text: (typing.IsAny(probe.term(text), ctx), typing.IsAnything(probe.term(text), ctx)) for text in ("Any", "K", "object")}
    assert anything == {"Any": (True, True), "K": (False, True), "object": (False, False)}


def test_subscripted_forms_expand_to_their_members(probe):
    table = {
        ("Optional", "Cat"): ["Cat", "None"],
        ("Optional", "Cat", "Dog"): ["None"],
        ("Union", "Cat", "int"): ["Cat", "int"],
        ("Type", "Dog"): ["Dog"],
        ("Callable", "Dog"): [],
        ("Optional",): None,
        ("Tuple", "Cat"): None,
    }
    with probe.context() as ctx:
        for (form, *terms), members in table.items():
            single = probe.typing.GetSingleForSpecialFormName(form, False, ctx, [probe.term(text) for text in terms])
            expanded = probe.typing.ExpandSpecialForm(single, ctx)
            assert (None if expanded is None else names(expanded)) == members, (form, terms)
        assert single.loc is probe.places.GetBuiltinLoc() and names([single]) == ["tuple"]


def test_no_answer_to_a_subscript_is_not_the_same_as_leaving_it_to_the_engine(probe):
    table = {("list", "[Cat]"): ["list"], ("Cat", "[int]"): [], ("list[int]", "[Cat]"): [], ("list[K]", "[Cat]"): ["list"],
             ("type", "[Cat]"): ["Type"], ("list", "[1:2]"): None, ("enum", "[0]"): None, ("None", "[0]"): None}
    for (base, part), wanted in table.items():
        with probe.context() as ctx:
            answers = probe.typing.ResolveTypingGetItem(probe.resolve(base), part, probe.scope(), ctx)
        assert (None if answers is None else names(answers)) == wanted, (base, part)


def test_text_that_moves_to_another_scope_takes_its_place_along(probe):
    top, work, shadow = probe.scope(), probe.scope("work"), probe.scope("", "shadow.py")
    main = nf.PrefixWithLocationAndScope(b"", top.loc, None).decode()
    table = [
        (top, "a.b[c]", top, "a.b[c]"),
        (top, "None", shadow, "None"),
        (top, "().Optional", shadow, "().Optional"),
        (top, "Cat", work, "(:s Cat)"),
        (top, "dict[str, int]", work, "dict[str,int]"),
        (top, "dict[str, int]", shadow, f"dict[str,({main}:s int)]"),
        (top, "(:swork|0| Local)", work, "Local"),
        (top, "(:swork|0| Local)", shadow, f"({main}:swork|0| Local)"),
        (shadow, f"({main}:swork|0| Local)", top, "(:swork|0| Local)"),
        (shadow, f"({main}:swork|0| Local)", work, "Local"),
        (work, f"({main}:s Cat)", shadow, f"({main}:s Cat)"),
        (top, "(:s Cat)|(:s Dog)", shadow, f"({main}:s (:s Cat)|(:s Dog))"),
    ]
    with probe.context() as ctx:
        for written_in, text, read_in, moved in table:
            assert probe.typing._PrefixSingleExpr(written_in.ExprIn(text), read_in, ctx) == moved
        assert probe.typing._PrefixSubscripts("['a', 1, Color.RED]", work, ctx, in_literal=True) == "['a',1,(:sColor|0| RED)]"


def test_a_type_stays_short_however_many_methods_it_has_gone_through(open_workspace):
    probe = Probe(open_workspace({"main.py": """\
class Kind[D]: pass
class Array[S, D]:
    def twin(self) -> "Array[S, D]": ...
    def flat(self) -> "Flat[int]": ...
type Flat[D] = Array[str, Kind[D]]
flat: Flat[float]
"""}))
    assert all(len(probe.one("flat" + method * 9).scope_name) < 100 for method in (".twin()", ".flat()"))


def test_type_variables_are_found_in_hints_and_replaced_there(probe):
    found = {"dict[V, K] | K": ["V", "K"], "Callable[[K], V]": ["K", "V"], "Cat[K][V]": ["K"], "Cat[K, a:V]": ["K"], "Cat": []}
    replaced = {"list[K]": "list[int]", "x.K": None, "Ä[K, (:sÖ|0| K), m.V]": "Ä[int,(:sÖ|0|K),str]", "m.Vs": None, "V": None}
    bindings = {"K": probe.term("int"), "m.V": probe.term("str"), "V": None}
    with probe.context() as ctx:
        for hint, variables in found.items():
            ordered, seen = [], set()
            for _ in range(2):
                probe.typing._AddTypeVarNamesFromTypeExpr(hint, probe.scope(), ordered, seen, ctx)
            assert ordered == variables, hint
        for hint, text in replaced.items():
            term = probe.term(hint)
            result = probe.typing.SubstituteBoundTypeVars(term, bindings, ctx)
            assert result.name.replace(" ", "") == text if text else result is term


def test_the_declaration_of_a_type_variable_is_read(probe):
    def declared(scope, name):
        with probe.context() as ctx:
            term = scope.ExprIn(name)
            info = probe.typing.GetTypeVarInfo(term, probe.engine.ResolveToResult(term, ctx).resolved, ctx)
        bare = lambda text: text and text.rstrip(")").rpartition(" ")[2]
        return info and (info.upper_bound, info.constraint_list and [*map(bare, info.constraint_list)], bare(info.default))

    top, generic = probe.scope(), probe.scope().ChildDefLineScope("generic")
    assert [declared(top, name) for name in ("K", "V", "Cat")] == [(None, None, None), (None, ["Cat", "Dog"], "Dog"), None]
    assert [declared(generic, name) for name in ("A", "B", "Rest")] == [("Cat", None, None), (None, ["Cat", "Dog"], None), None]


def test_values_have_types_and_literal_types_have_values(probe, capsys):
    table = {"1": "Literal|0|[1]", "b'a'": "Literal|0|[b'a']", "None": "Literal|0|[None]", "1.5": "float|0|", "f'a'": "str|0|",
             "Cat()": "Cat|0|", "int": "Type|0|[int|0|]", "work": None, "enum": None}
    with probe.context() as ctx:
        for text, name in table.items():
            types = probe.typing.GetTypeOfResolved(probe.resolve(text), ctx)
            assert {answer.GetDefinedScopeName() for answer in types} == {name} - {None}, text
        assert names(probe.typing.GetTypeOfResolved(probe.resolve("int") | probe.resolve("1"), ctx, False)) == ["int", "type"]
        assert probe.typing.GetMatchingLiterals(probe.term("Mode"), ctx) == {"r", -1, None, True}
        assert probe.typing.GetMatchingLiterals(probe.term("Literal"), ctx) is None
    assert capsys.readouterr().out == ""


def test_the_definition_in_the_source_stands_before_its_stub(probe):
    source = probe.workspace.Location("shadow.py")

    def definitions(name, kind, **options):
        with probe.context() as ctx:
            return probe.typing._FindAllClsOrDefSingles(probe.scope(name, "shadow.py"), ord(kind), ctx, **options)

    both = definitions("both", "d") + definitions("Both", "c")
    assert [answer.loc is source for answer in both] == [True, False, True, False]
    assert definitions("both", "c") == definitions("Both", "c", abort_on_class=True) == []
    answers = {*both, *definitions("StubOnly", "c")}
    probe.typing.RemoveRedundantSingles(answers)
    assert sorted((*names([answer]), answer.loc is source) for answer in answers) == [("Both", True), ("StubOnly", False), ("both", True)]


def test_hints_nested_without_end_harm_nothing(probe):
    hint = "list[" * 5000 + "K" + "]" * 5000
    with probe.context() as ctx:
        probe.typing._AddTypeVarNamesFromTypeExpr(hint, probe.scope(), [], set(), ctx)
        assert probe.typing._PrefixSingleExpr(probe.term(hint), probe.scope("work"), ctx).count("list[") == 5000


def test_an_alias_that_the_source_of_typing_makes_is_the_class_it_names(probe):
    typing = nf.GlobalScope(probe.places.GetTypingLoc())
    alias = nf.CreateSingleResolvedForClass(typing.ChildScope("_SpecialGenericAlias"))
    constructor = nf.SingleResolvedInfoWithScope(b":U_SpecialGenericAlias|0|.__init__|0|(self)", alias.GetClassScope())
    table = [
        (alias, "(collections.abc.Mapping, 2)", ["Mapping"]),
        (constructor, "(Cat, 1)", ["Cat"]),
        (alias, "(dict[str, int], 0)", ["dict"]),
        (alias, "()", None),
        (probe.one("TypeVar"), "(Cat)", None),
        (probe.one("Cat"), "(Dog)", None),
    ]
    with probe.context() as ctx:
        for callee, arguments, wanted in table:
            answers = probe.typing.GetResolvedForTypingPrimitiveCall(callee, arguments, probe.scope(), ctx)
            assert (None if answers is None else names(answers)) == wanted, arguments


def test_before_python_3_9_a_def_makes_the_aliases_of_typing(open_workspace, tmp_path_factory):
    folder = tmp_path_factory.mktemp("python3.8")
    said = pyprobe.Describe() | {"version": (3, 8, 0), "library": [str(folder)]}
    (folder / "said").write_text(ascii(said))
    (folder / "typing.py").write_text("""\
class _GenericAlias: ...
def _alias(origin, params, inst=True):
    return _GenericAlias(origin, params, special=True, inst=inst)
T = TypeVar("T")
List = _alias(list, T, inst=False)
""")
    (folder / "python").write_text(f"#!/bin/sh\ncat '{folder}/said'\n")
    (folder / "python").chmod(0o755)
    files = {"main.py": "from typing import List\nages: List[int]\n"}
    workspace = open_workspace(files, python=folder / "python", database=":memory:")
    assert workspace.Resolve("main.py", 2, "ages") == [("instance", "builtins", "list")]
    assert workspace.Resolve("main.py", 2, "ages[0]") == [("instance", "builtins", "int")]


def test_a_placeholder_counts_only_at_the_top_of_the_stub_of_typing(probe):
    source, stub = (nf.GlobalScope(loc) for loc in (probe.places.GetTypingLoc(), probe.places.GetTypingPyiLoc()))
    table = [(stub, b":n;object()", True), (stub, b":n;:yint", False), (source, b"object()", False),
             (stub.ChildScope("IO"), b"object()", False), (probe.scope(), b"object()", False)]
    with probe.context() as ctx:
        for scope, records, is_placeholder in table:
            assert probe.typing.IsTypingPyiDummyVariable(scope.ExprIn("X"), records, ctx) == is_placeholder, (scope, records)


def test_the_builtin_names_follow_the_configuration_until_the_end(probe):
    mgr = probe.workspace.fManager
    for wanted in (frozenset({"len"}), None):
        mgr.fPyConfig.builtins_set = wanted
        mgr.fAnalysisFactory.AnnounceImportResolution()
        assert probe.typing._fBuiltinNames is wanted
    probe.typing.destroy()
    mgr.fPyConfig.builtins_set = frozenset()
    mgr.fAnalysisFactory.AnnounceImportResolution()
    assert probe.typing._fBuiltinNames is None


def test_native_callers_reach_the_methods_of_a_subclass(probe):
    def overriding(name, result):
        subclass = type("Mine", (type(probe.typing),), {name: lambda self, *arguments: result})
        return subclass(probe.engine, probe.workspace.fManager)

    def variables(typing, ctx, hint):
        typing._AddTypeVarNamesFromTypeExpr(hint, probe.scope(), found := [], set(), ctx)
        return found

    cat, dog, free = probe.one("Cat"), probe.one("Dog"), probe.one("K")
    with probe.context() as ctx:
        union = probe.typing.GetSingleForSpecialFormName("Union", False, ctx, [probe.term("Cat")])
        alias = nf.CreateSingleResolvedForClass(nf.Scope(probe.places.GetTypingLoc(), "_SpecialGenericAlias"))
        declared = deducehints.CTypeVarInfo(None, free, "int", None, None, None)
        table = [
            ("IsSpecialForm", False, lambda t: t.ExpandSpecialForm(union, ctx), None),
            ("IsSpecialFormReturnsName", None, lambda t: t.GetSpecialFormName(union, False, ctx), None),
            ("GetSpecialFormName", "Any", lambda t: t.IsSingleResolvedAny(union, False, ctx), True),
            ("_ResolveEachSubscript", [frozenset([dog])], lambda t: t.ExpandSpecialForm(union, ctx), {dog}),
            ("GetSingleForSpecialFormName", dog, lambda t: t._FindAllClsOrDefSingles(union.GetClassScope(), ord("c"), ctx), [dog]),
            ("SpecialFormScope", dog.GetClassScope(), lambda t: names(t.GetTypeOfResolved([cat], ctx)), ["Dog"]),
            ("_GetLiteralHintForSingle", None, lambda t: names(t.GetTypeOfResolved(probe.resolve("1"), ctx)), ["int"]),
            ("_AreAllSubscriptsUnboundTypeVars", False, lambda t: t.ResolveTypingGetItem(probe.resolve("list[K]"), "[Cat]", None, ctx), set()),
            ("GetTypeVarInfo", declared, lambda t: names(t.ResolveUnboundTypeVar(None, free, ctx)), ["int"]),
            ("SplitHintNameFromPossibleSubscripts", ("V", None), lambda t: variables(t, ctx, "Cat"), ["V"]),
            ("SplitPossibleVbarUnion", None, lambda t: variables(t, ctx, "list[K] | V"), ["K"]),
            ("_FindNextUnionVbar", 1, lambda t: t.SplitPossibleVbarUnion("ä+ö"), ["ä", "ö"]),
        ]
        for name, result, ask, wanted in table:
            assert ask(overriding(name, result)) == wanted != ask(overriding("Nothing", None)), name
        with pytest.raises(TypeError, match="Expected frozenset, got list"):
            overriding("_TypedAliasClassFromPyi", [cat]).GetResolvedForTypingPrimitiveCall(alias, "(list)", probe.scope(), ctx)


def test_types_are_shown_as_a_programmer_would_write_them(open_workspace):
    hints = {  # as they are written: as they are shown, if that differs
        "list[Point]": None, "List['Cat']": "list[Cat]", "Literal['r', 1, None]": None, "list[Literal['r']]": None,
        "dict[str, Cat | int | None]": None, "list[type[Cat]]": None, "Callable[[int], Cat]": None, "list[Id]": None,
        "tuple[int, ...]": None, "dict[str, Any]": None, "Row": None, "list[Rows[int]]": None, "list[T]": "list",
        "Literal['utf-8', 'r', b'a/b', 'latin-1']": "Literal[str, 'r', bytes]", "Ahead": "dict[str, Any]",
        "list[JSON]": "list[bool | dict | float | int | list | str | None]",
        "Callable[[dict[str, int], dict[str, int]], dict[str, list[Cat | str | None]]]": "Callable[..., dict]",
    }
    probe = Probe(open_workspace({"main.py": (
        "from collections import namedtuple\nfrom typing import *\nPoint = namedtuple('Point', 'x y')\nclass Cat: pass\n"
        "Id = NewType('Id', int)\nT = TypeVar('T')\ntype Row = list[Cat]\ntype Rows[K] = dict[str, K]\n"
        "Ahead = dict[str, 'list[Cat]']\nJSON = Union[dict[str, 'JSON'], list['JSON'], str, int, float, bool, None]\n"
        + "".join(f"x{i}: {hint}\n" for i, hint in enumerate(hints)))}))
    shown = {hint: probe.one(f"x{i}").GetDisplayName()[0].name for i, hint in enumerate(hints)}
    assert shown == {hint: other or hint for hint, other in hints.items()}
    others = {"Point": "Point", "Id": "Id", "T": "T", "Row": "Row", "x4.copy()": "dict[str, Cat | int | None]"}
    assert {text: probe.one(text).GetDisplayName()[0].name for text in others} == others
