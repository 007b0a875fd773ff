"""The details of classes, defs and aliases, as the store makes them from real files."""
import pickle
import textwrap
import time

import pytest

from pysource import deducedtraits as traits, namefacts

HEAD = "from typing import *\nT = TypeVar('T')\nU = TypeVar('U')\n"


class Asker:
    """Asks the store about the scopes of main.py, each time in a question of its own with ample time."""

    def __init__(self, workspace):
        self.workspace, self.loc = workspace, workspace.Location("main.py")
        self.engine = workspace.fManager.fDeduceCore._fNativeEngine
        self.store = self.engine._fDetailsStore

    def scope(self, name):
        return namefacts.Scope(self.loc, name)

    def call(self, operation, *args, ignore_cache=False):
        ctx = self.engine.NewContext(time.time() + 600)
        ctx.fIgnoreCache = ignore_cache
        try:
            return operation(*args, ctx)
        finally:
            ctx.Done()

    def __call__(self, name, **options):
        return self.call(self.store.GetDetails, self.scope(name), **options)

    def resolve(self, text):
        return self.call(self.engine.Resolve, self.scope("").ExprIn(text))

    def of(self, text):
        return self.call(self.store.GetDetails, self.resolve(text))


@pytest.fixture
def ask(open_workspace):
    return lambda text, **files: Asker(open_workspace({"main.py": HEAD + textwrap.dedent(text), **files}))


def name(details):
    return details and namefacts.RemoveAllScopeIndicies(details.fDefinedScope.UnspecializedName())


def bases(details):
    return " ".join(map(name, details.fAllBaseDetailsList))


# ---- bases


def test_bases_come_behind_all_that_derive_from_them(ask):
    details = ask("""
        class A: ...
        class B(A): ...
        class C(A): ...
        class Diamond(B, C, key=lambda a, b: a): ...
        class ObjectFirst(object, B): ...
        class Twice(A, A): ...
        class Missing(nowhere, B, metaclass=type): ...
        class BelowMissing(Missing): ...
        class GenericFirst(Generic[T], A): ...
        class TwoGenerics(GenericFirst[T], Protocol[T]): ...
        def make(flag=0):
            return B
        class Made(make(flag=1)): ...
        class OfDef(make): ...
    """)
    expected = {"A": "object", "Diamond": "B C A object", "ObjectFirst": "B A object", "Twice": "A object",
                "Missing": "B A object", "GenericFirst": "A Generic object", "Made": "B A object", "OfDef": "make object"}
    assert {cls: bases(details(cls)) for cls in expected} == expected
    assert sum(base.fIsTypingGenericName for base in details("TwoGenerics").fAllBaseDetailsList) == 1
    assert [(text, name(base)) for text, base in details("Missing").fImmediateBaseList] == [("nowhere", None), ("B", "B")]
    assert [details(cls).fAllBasesResolved for cls in ("Diamond", "OfDef", "Missing", "BelowMissing")] == [True, True, False, False]
    assert details.of("object").fImmediateBaseList == details.of("object").fAllBaseDetailsList == []


def test_a_stub_and_its_source_make_one_record(ask):
    details = ask("import lib", **{
        "lib.py": "class A: ...\nclass B: ...\nclass C(B, A):\n    def f(self, x, y: int): ...\n",
        "lib.pyi": "class A: ...\nclass B: ...\nclass OnlyHere: ...\n"
                   "class C[V](A):\n    @classmethod\n    def f(cls, x: int, y): ...\n"})
    source, stub = details.workspace.Location("lib.py"), details.workspace.Location("lib.pyi")

    def both(scope):
        return [details.call(details.store.GetDetails, namefacts.Scope(loc, scope)) for loc in (source, stub, source)]

    for scope in "C", "OnlyHere":
        assert len(set(both(scope))) == 1
    cls, method = both("C")[0], both("C.f")[0]
    assert [text for text, _ in cls.fImmediateBaseList] == ["A", "B"]
    assert cls.fIsSubscriptable and (cls.GetOrderedTypeVars(source), cls.GetOrderedTypeVars(stub)) == ([], ["V"])
    assert (method.fMethodFlags, method.GetHintedArgIndexes()) == (3, {1, 2})
    assert cls.FindMatchingClassDetails(namefacts.Scope(stub, "A"), False) is both("A")[0]


def test_flags_that_are_inherited_and_those_that_are_not(ask):
    details = ask("""
        class Plain: ...
        class Proto(Protocol): ...
        class BelowProto(Proto): ...
        class Movie(TypedDict): ...
        class BelowMovie(Movie): ...
        class Names(list): ...
    """)
    flags = {cls: (details(cls).fIsProtocol, details(cls).fIsTypedDict) for cls in ("Plain", "Proto", "BelowProto", "BelowMovie")}
    assert flags == {"Plain": (0, 0), "Proto": (1, 0), "BelowProto": (0, 0), "BelowMovie": (0, 1)}
    assert details("Names").fIsSubscriptable and details.call(details("Plain").Specialize, "[int]") is None


@pytest.mark.parametrize("ignore_cache", [False, True])
def test_bases_that_lead_back_or_never_end(ask, ignore_cache):
    chain = "".join(f"class C{i + 1}(C{i}): ...\n" for i in range(1500))
    details = ask("class A(B): ...\nclass B(A): ...\nclass Own(Own): ...\n"
                  "class Up[V](Down[list[V]]): ...\nclass Down[V](Up[list[V]]): ...\n", **{"chain.py": "class C0: ...\n" + chain})
    assert bases(details("A", ignore_cache=ignore_cache)) in ("B object", "B A object")
    assert bases(details("Own", ignore_cache=ignore_cache)) == "object"
    assert details("A")._SpecializeScopeName(details.loc, "Other|0|.f|0|") is None
    assert bases(details("Up")) == "Down Up object"
    deep = details.call(details.store.GetDetails, namefacts.Scope(details.workspace.Location("chain.py"), "C1500"))
    assert bases(deep).startswith("C1499 C1498")


def test_a_record_is_shared_until_a_base_is_edited(ask):
    details = ask("from lib import Base\nclass C(Base): ...", **{"lib.py": "class Root: ...\nclass Base: ...\n"})
    first = details("C")
    assert details("C") is first is details.of("C") and bases(first) == "Base object"
    details.workspace.Edit("lib.py", "class Root: ...\nclass Base(Root): ...\n")
    details.workspace.Save("lib.py")
    details.workspace.Settle()
    assert bases(details("C")) == "Base Root object"


def test_what_was_missing_is_found_once_it_is_written(ask):
    details = ask("import lib\nclass C(lib.Later): ...", **{"lib.py": "x = 1\n"})
    later = namefacts.Scope(details.workspace.Location("lib.py"), "Later")
    assert details.call(details.store.GetDetails, later) is None and not details("C").fAllBasesResolved
    details.workspace.Edit("lib.py", "x = 1\nclass Later: ...\n")
    details.workspace.Save("lib.py")
    details.workspace.Settle()
    assert details("C").fAllBaseDetailsList[0] is details.call(details.store.GetDetails, later) is not None


# ---- type variables


def test_the_order_of_type_variables(ask):
    details = ask("""
        class Base(Generic[T]):
            def get(self, a: T, b: U): ...
            @staticmethod
            def static(a: T): ...
            @classmethod
            def make[V](cls, a: U, b: V): ...
        class Stated(Base[U], Generic[T, U]): ...
        class Written(Mapping[U, T], Base[T]): ...
        class Nested(Base[List[T]]): ...
        class Declared[K, V = int](Base[T]): ...
        def mixed[S](a: list[T], b: S, c: T) -> U: ...
    """)
    expected = {"Base": "T", "Stated": "T U", "Written": "U T", "Nested": "", "Declared": "K V T", "mixed": "S T",
                "Base.get": ":l U", "Base.static": "", "Base.make": ":l V U"}
    assert {scope: " ".join(details(scope).GetOrderedTypeVars(details.loc)) for scope in expected} == expected
    assert [details(scope).fMethodFlags for scope in ("mixed", "Base.get", "Base.make", "Base.static")] == [0, 1, 3, 5]
    get = details("Base.get")
    assert get.UsesTypeVar("T", details.loc) and not get.UsesTypeVar("T", details.loc, leaf_only=True)
    assert get.GetSelfTypeVarValue(nondefault_only=True) is details("Base.static").GetSelfTypeVarValue() is None
    assert details("Base.get|0|[Stated]").GetSelfTypeVarValue(True).name == "Stated"
    assert "Type" in details("Base.make").GetSelfTypeVarValue().name and "Type" not in get.GetSelfTypeVarValue().name


def test_subscripts_bind_by_position_and_the_enclosing_scope_wins(ask):
    details = ask("""
        class Outer(Generic[T]):
            class Inner[D = int]: ...
    """)

    def bound(info, *args):
        return {variable: term.name for variable, term in info.GetTypeVarSubstitionDict(*args).items()}

    info = traits._CSingleFileTypeVarInfo(details.loc, ("T", "U"), False, None)
    for subscripts, expected in [("[int, dict[a, b]]", {"T": "int", "U": "dict[a, b]"}), ("[int]", {"T": "int"}), ("[]", {}),
                                 ("[a,b,c]", {"T": "a", "U": "b"}), ("[T,int]", {"U": "int"}), ("[,int]", {"U": "int"})]:
        assert bound(info, subscripts) == expected
    inner = traits._CSingleFileTypeVarInfo(details.loc, ["T"], False, details("Outer|0|[str]")).Specialize("[int]")
    assert (bound(inner, None), bound(inner, None, True)) == ({"T": "str"}, {"T": "int"})
    assert inner.GetTypeVarSubstitionDict(None) is inner.GetTypeVarSubstitionDict("[int]")
    with pytest.raises(ValueError, match="Cannot specialize single file details"):
        inner.Specialize("[str]")
    assert details("Outer|0|[int].Inner")._fSingleFileDetailsDict[details.loc].fSubscripts is None


def test_each_specialization_has_its_own_bases_and_names(ask):
    details = ask("""
        class Box(Generic[T]):
            def get(self): ...
        class Pair(Box[U], Generic[T, U]):
            def first(self): ...
        class Other:
            def get(self): ...
    """)
    generic, pair = details("Pair"), details("Pair|0|[int,str]")
    assert [text for text, _ in generic.fImmediateBaseList] == ["Box", "Generic"]
    assert repr(pair) == f"CClassDetails({pair.fDefinedScope!r}, subscripts=[int,str])"

    def specialized(method):
        return pair.SpecializeSingle(details(method).fPrimarySingle).GetDefinedScopeName()

    box = pair.fAllBaseDetailsList[0]
    assert "str" in box.fSubscripts and "int" not in box.fSubscripts
    assert specialized("Pair.first") == "Pair|0|[int,str].first|0|"
    assert specialized("Box.get") == f"Box|0|{box.fSubscripts}.get|0|"
    assert specialized("Other.get") == "Other|0|.get|0|"
    assert details.call(pair.Specialize, "[a,b]").GetDefinedScopeName() == "Pair|0|[a,b]"
    assert pair._SpecializeScopeName(details.loc, "Box|0|", "[other]", "default") == "default"
    assert pair.FindMatchingClassDetails({details.scope("Box")}, True) is box
    assert pair.FindMatchingClassDetails(details.scope("Box"), False) is None


def test_declared_type_parameters_are_the_names_of_a_pseudo_scope(ask):
    details = ask("""
        def f[A: int = bool, *Ts, **P](): ...
        type Pair[K, V = str] = dict[K, V]
        type Plain = int
    """)
    line = details.call(details.store.GetDefLineDetails, details.scope("f").GetDefLineScope())
    facts = details.call(line.GetDefLineBlockFacts)
    assert facts.type_equivs == {"A": b":Pint=bool", "Ts": b":P*", "P": b":P**"}
    assert line.GetDefLineBlockFacts(None) is facts and details.call(details.store.GetCallableDetails, line.fDefinedScope) is None

    def alias(text):
        return details.call(details.store.GetTypeAliasDetailsForName, details.scope("").ExprIn(text))

    assert alias("f") is None and details.call(alias("Plain").GetTypeAliasBlockFacts).type_equivs == {}
    assert details.call(alias("Plain").Specialize, "[int]") == alias("Plain").fPrimarySingle
    pair = alias("Pair[int]")
    facts = details.call(pair.GetTypeAliasBlockFacts)
    assert (pair.GetOrderedTypeVars(details.loc), pair.fSubscripts) == (["K", "V"], "[int]")
    assert facts.key.for_scope is alias("Pair").fDefinedScope and facts.specialized_scope_name == pair.fDefinedScope.name


# ---- special forms and member names


def test_the_values_of_a_literal_and_their_common_base(ask):
    details = ask("Inner = Literal['x', True]")
    for subscripts, values, base in [("'a', 'b', 'a'", ["a", "b"], "str"), ("1, True", [True, 1], "int"), ("'a', 1", ["a", 1], "object"),
                                     ("Inner, 'y'", [True, "x", "y"], "object"), ("-1", [-1], "int"), ("1.5", [1.5], "object")]:
        literal = details.of(f"Literal[{subscripts}]")
        assert (repr(literal.GetAllConstantData()), literal.fImmediateBaseList[0][0]) == (repr(values), base)
    one, true = details.of("Literal[1, None]"), details.of("Literal[True]")
    assert [one.ContainsLiteralValue(value) for value in (1, None, True)] == [True, True, False]
    assert not true.ContainsLiteralValue(1) and not one.ContainsLiteralValueFromTypeOfValue(true)
    assert true.ContainsLiteralValueFromTypeOfValue(details.of("Inner"))


def test_unions_and_aliases_are_opened_for_hints_alone(ask):
    details = ask("""
        class A: ...
        type Key = int | str
        type Tree = A | Tree
    """)

    def names(operation, text):
        return sorted(map(name, details.call(operation, details.resolve(text))))

    assert names(details.store.GetDetailsSet, "Key") == ["<type-Key>"]
    assert names(details.store.GetHintDetailsSet, "Union[A, Optional[bytes]]") == ["A", "None", "bytes"]
    assert names(details.store.GetHintDetailsSet, "Key") == ["int", "str"]
    assert "A" in names(details.store.GetHintDetailsSet, "Tree")
    assert [names(details.store.GetDetailsSetForInstances, value) for value in ("A()", "1", "A", "len")] == [["A"], ["int"], ["Type"], []]
    assert name(details.call(details.store.GetDetails, details.resolve("None") | details.resolve("A"))) == "A"


def test_many_defs_of_one_name_take_no_longer_than_the_question_may(ask):
    details = ask("def f(a): ...\n" * 300)
    defs = details.resolve("f")
    ctx = details.engine.NewContext(0.0)
    assert (len(defs), len(details.store.GetDetailsSet(defs, ctx)), ctx.abandoned) == (300, 1, True)
    assert len(details.call(details.store.GetDetailsSet, defs)) == 300


def test_what_a_protocol_asks_for_and_who_provides_it(ask):
    details = ask("""
        class Plain:
            def unasked(self): ...
        class Reader(Protocol):
            def __init__(self): ...
            def read(self): ...
        class Sized(Reader, Plain, Protocol):
            def __len__(self): ...
        class File:
            def read(self): ...
        class Whole(File):
            def __len__(self): ...
    """)
    required = details.call(details("Sized").GetProtocolDeclaredNames)
    assert required == {"read", "__len__"}
    assert [details.call(details(cls).ProvidesMemberNames, required) for cls in ("File", "Whole")] == [False, True]


def test_only_classes_below_the_real_enum_are_enums(ask):
    details = ask("""
        import enum
        class Enum: ...
        class Fake(Enum): ...
        class Mode(enum.IntFlag): ...
    """)
    found = [details.call(details.store.GetClassDetailsIfEnumSubClass, details.resolve(cls)) for cls in ("Fake", "enum.Enum", "Mode")]
    assert found == [None, None, details("Mode")]


# ---- from Python


def test_what_has_no_details_and_what_is_refused(ask):
    details = ask("class A: ...")
    assert [details(scope) for scope in ("", "A|0|:", "Nowhere")] == [None] * 3
    assert details.call(details.store.GetDetails, set()) is details.call(details.store.GetDetailsForInstance, [1]) is None
    with pytest.raises(TypeError, match=r"GetDetails\(\) arg cannot be \[\]"):
        details.call(details.store.GetDetails, [])
    interface = traits.CDetailsStore()
    with pytest.raises(NotImplementedError):
        interface.GetClassDetails(details.scope("A"), None)
    interface.destroy()


def test_native_code_calls_the_overrides_of_a_subclass(ask):
    class Bound(traits.CCallableDetails):
        def GetTypeVarSubstitionDict(self, loc, subscripts, leaf_only=False):
            return {":l": self.fDefinedScope.ExprIn("Mine")}

    details = ask("")
    record = Bound(details.scope("f"), None, None, None)
    record._AddSingleFileDetails(traits._CSingleFileTypeVarInfo(details.loc, [":l"], False, None))
    assert record.GetSelfTypeVarValue().name == "Mine"

    class Base(traits.CClassDetails):
        def _SpecializeScopeName(self, loc, scope_name, subscripts=None, default=None):
            return scope_name + "[Mine]"

    derived = traits.CClassDetails(details.scope("B"), None, None, details.store)
    derived._SetAllBaseDetailsList([None, Base(details.scope("A"), None, None, details.store)])
    assert derived._SpecializeScopeName(details.loc, "A|0|") == "A|0|[Mine]"


def test_a_pickled_store_comes_back_alive_or_destroyed_as_it_was():
    store, ended = traits.CDetailsStore(), []
    twin = pickle.loads(pickle.dumps(store))
    twin.connect("destroy", ended.append)
    twin.destroy()
    assert ended == [twin] and not store.destroyed() and pickle.loads(pickle.dumps(twin)).destroyed()


def test_creations_of_defs_are_counted_on_request(ask):
    details, stats = ask("def f(): ..."), {}
    details.engine._fDetailsStore._fClassDetailsCache.Clear()
    traits._DbgSetDetailsStats(stats)
    try:
        assert details.of("f") is details.of("f")
    finally:
        traits._DbgSetDetailsStats(None)
    assert stats == {("details-create", "hint-fast"): 1}
