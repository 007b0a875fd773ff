"""Answers of the inference engine: what they are, which scopes and names they lead to, and how they are shown."""
import itertools
import pickle
import types

import pytest
from references import keeps_no_references

from pysource import manager, namefacts as nf, placestash
from vexabase import location

LOC, OTHER = (location.CreateFromUrl(f"file:/x/{name}.py") for name in "ab")


def answer(ibytes, scope_name="", loc=LOC, conditional=None, logical_i=-10):
    return nf.SingleResolvedInfo(ibytes, loc, scope_name, conditional, logical_i)


def test_an_answer_is_its_record_scope_and_condition():
    variants = list(itertools.product((b"a", b"b:"), ("f|0|", "g|0|"), (LOC, OTHER), (None, b"x")))
    answers = [answer(record, scope, loc, condition) for record, scope, loc, condition in variants]
    assert len(set(answers)) == len(variants)
    for one, (record, scope, loc, condition) in zip(answers, variants):
        again = answer(record, scope, loc, condition, 1 << 40)
        assert (one == again, one != again, hash(one) == hash(again), one in {again}) == (True, False, True, True)
        assert hash(one) == hash((record, one.scope, condition))
        assert (again.logical_i, again.Replace(None).logical_i, again.Replace(None) == one) == (1 << 40, -10, True)
        assert pickle.loads(pickle.dumps(again)) == one
    assert sorted([answer(b"b"), answer(b"a\xff"), answer(b"a")]) == [answer(b"a"), answer(b"a\xff"), answer(b"b")]
    assert (answer(b"a") == b"a", answer(b"a") < 3) == (False, False)
    with pytest.raises(TypeError):
        answer(b"a") <= answer(b"b")
    with pytest.raises(TypeError):
        type("Sub", (nf.CSingleResolvedInfo,), {})


def test_odd_objects_are_refused_and_not_read():
    blank = nf.CSingleResolvedInfo.__new__(nf.CSingleResolvedInfo)
    assert repr(blank) == "CSingleResolvedInfo(None, None, None, None)" and hash(blank) == hash((None, None, None))
    for operation in (blank.IsClass, blank.Prefix, blank._replace, lambda: blank == answer(b"a"), lambda: blank.kind):
        with pytest.raises((AttributeError, AssertionError)):
            operation()
    names = ("A",)
    for _ in range(200_000):
        names = (names,)
    with pytest.raises(RecursionError):
        answer(b":cA|0|").DefinedNameMatches(names)


TESTS = """IsDef IsClass IsMethod IsBoundMethod IsUnboundMethod IsFunction IsDefLineScope IsInstance IsInstanceEquiv IsModule IsLiteral
IsTypeHint IsPlainEquiv IsDecorator IsImportInfo""".split()


@pytest.mark.parametrize("record, scope_name, what", [
    (b":mC|0|.f|0|()", "C|0|", "IsDef IsMethod IsBoundMethod"),
    (b":UC|0|.f|0|()", "C|0|", "IsDef IsMethod IsUnboundMethod"),
    (b":df|0|()", "", "IsDef IsFunction"),
    (b":cA|0|", "", "IsClass"),
    (b":Df|0|", "", "IsDefLineScope"),
    (b":i", "A|0|", "IsInstance"),
    (b":tint|0|: 1", "f|0|", "IsInstance IsLiteral"),
    (b":M", "", "IsModule"),
    (b"", "", "IsModule IsPlainEquiv"),
    (b"", "f|0|", "IsPlainEquiv"),
    (b"A|0|:", "f|0|", "IsInstanceEquiv IsPlainEquiv"),
    (b":!x", "", "IsPlainEquiv"),
    (b":yint", "", "IsTypeHint"),
    (b":Yint", "", "IsTypeHint"),
    (b":@0 a", "", "IsDecorator"),
    (b":fa b", "", "IsImportInfo"),
    (b":Ab", "", ""),
])
def test_what_an_answer_is(record, scope_name, what):
    one = answer(record, scope_name)
    assert [name for name in TESTS if getattr(one, name)()] == what.split()


@pytest.mark.parametrize("record, scope_name, defined, cls, instance", [
    (b":df|0|(a)", "", "f|0|", None, None),
    (b":cA|0|[(x)](B) @c", "", "A|0|[(x)]", "A|0|[(x)]", None),
    (b":DC|0|.f|0|", "", "C|0|.f|0|", None, None),
    (b":M", "", "", None, None),
    (b":i", "A|0|.B|0|", None, "A|0|.B|0|", "A|0|.B|0|:"),
    (b":tA|0|.B|0|: 1", "f|0|", None, "A|0|.B|0|", "A|0|.B|0|:"),
    (b":pos", "", None, None, None),
])
def test_scopes_that_an_answer_leads_to(record, scope_name, defined, cls, instance):
    one = answer(record, scope_name)
    for _ in range(2):  # nothing that was asked before changes an answer
        scopes = one.GetDefinedScope(), one.GetClassScope(), one.GetInstanceScope()
        assert [scope and scope.name for scope in scopes] == [defined, cls, instance]
        assert scopes[0] is None or scopes[0] is nf.NormalizedScope(LOC, defined)


def test_class_names_match_without_their_suffixes():
    for one in (answer(b":i", "List|0|[int]"), answer(b":cList|0|[int]()"), answer(b":tList|0|[int]: []")):
        assert all(map(one.ClassNameMatches, ["List", "List|0|", "List|0|[int]", ("x", "List")]))
        assert not any(map(one.ClassNameMatches, ["Lis", "Lists", "List|1|", "", ()]))
        assert [one.ClassNameMatches(name, True) for name in ("List", "List|0|[int]")] == [False, True]
    with pytest.raises(TypeError, match="The cls_name arg must be a str or tuple"):
        one.ClassNameMatches(("x", 3))
    cls = answer(b":cA|0|.B|1|()")
    assert cls.DefinedNameMatches("A.B", ignore_indicies=True) and not cls.DefinedNameMatches("A.B")
    assert not answer(b":n").DefinedNameMatches("A", True, True)


def test_pieces_of_the_record():
    assert [answer(b":y" + hint).GetInstanceHintFromClassHint() for hint in (b"Type[D[a, ']']]", b"().Type[A][0]", b"Type[A", b"List[A]")] == \
           [b"D[a, ']']", b"A", None, None]
    assert [answer(record).UnpackSetInfo() for record in (b":n12", b":n-1", b":n", b":nx", b":g1")] == [12, -1, None, None, None]
    assert [answer(record).UnpackDecoratorInfo() for record in (b":@3 f(a, b)", b":@x f", b":@3", b":@3 a b", b":c3 a")] == \
           [(3, b"f(a, b)"), (None, b"f"), (None, None), (None, None), (None, None)]
    terms = answer(b":cD|0|[(int), x.y]()").GetFullyScopedSubscripts()
    assert [(term.name, term.scope_name) for term in terms] == [("(int)", ""), ("x.y", "")]
    assert not answer(b":cD|0|()").HasSubscripts()


def test_kind_filters():
    by_prefix, by_code = nf.CKindFilter(b":c", b":!"), nf.CKindFilter(ord("c"), ord("!"))
    for one in (by_prefix, by_code, pickle.loads(pickle.dumps(by_code))):
        assert one.fValidKinds == (b":c", b":!") and one.fIncludesPlainEquiv
        assert [kind for kind in map(chr, range(128)) if one.KindMatches(ord(kind))] == ["!", "c"]


class Engine:
    """Knows one alias that holds itself, and counts the questions that stay open."""

    def __init__(self):
        self._fTypingGenericSupport = types.SimpleNamespace(IsAnything=lambda term, ctx: term.name == "Any")
        self.open = 0

    def NewContext(self):
        self.open += 1
        return types.SimpleNamespace(Done=self.Done)

    def Done(self):
        self.open -= 1

    def ResolveToResult(self, term, ctx):
        if term.name == "broken":
            raise LookupError
        return types.SimpleNamespace(resolved=frozenset([answer(b":i", "Tree|0|[Tree]")] if term.name == "Tree" else []))


@pytest.fixture
def engine(monkeypatch):
    made, locations = Engine(), placestash.CPlaceStash(None)
    monkeypatch.setattr(manager, "_gAnalysisMgr", types.SimpleNamespace(fDeduceCore=made, fLocCache=locations))
    yield made
    locations.destroy()
    assert made.open == 0


def test_subscripts_as_they_are_shown(engine):
    def shown(subscripts):
        return nf._GetDisplaySubscripts(subscripts, LOC, "")
    assert shown("[(:sf|0| x), Any]") == "[x, Any]"
    assert shown("[Any, Any]") == shown("[]") == ""
    assert shown("[Tree]").startswith("[Tree[Tree[")
    with pytest.raises(LookupError):
        shown("[broken]")


def test_definitions_behind_answers():
    def defined(record, scope_name="", loc=LOC):
        found = answer(record, scope_name, loc).GetDefinitionFullyScoped(locations)
        return found and (found.scope_name, found.name, found.loc)

    factory = types.SimpleNamespace(connect_while_alive=lambda *signal: None, GetTypingLocations=lambda: [OTHER])
    locations = placestash.CPlaceStash(types.SimpleNamespace(fAnalysisFactory=factory))
    assert defined(b":mA|0|.B|1|[int].f|2|(x)") == ("A|0|.B|0|", "f", LOC)
    assert defined(b":yType[A[int]]", "f|0|") == ("f|0|", "A", LOC)
    assert defined(b":i", "A|0|") == ("", "A", LOC)
    assert defined(b":M") == ("", "", LOC)
    assert defined(b":n") is None
    # A class made by typing.NamedTuple is known by the name in its call, where that was written.
    point = nf.PrefixExprWithLocationAndScope("'Point'", LOC, "f|0|")
    assert defined(b":i", f"NamedTuple|0|[{point}, int]", OTHER) == ("f|0|", "Point", LOC)
    assert defined(b":i", "NamedTuple|0|[Point]", OTHER) == ("", "NamedTuple", OTHER)
    locations.destroy()


def test_no_references_are_forgotten(engine):
    def operation():
        for record in (b":cA|0|[int]()", b":i", b":tint|0|: 1", b":yType[A]", b":@0 f", b"x"):
            one = answer(record, "B|0|", OTHER, b"c")
            one.GetDefinedScope(), one.GetClassScope(), one.GetInstanceScope(), one.GetFullyScopedSubscripts(), one.GetDisplayName()
            {one: pickle.loads(pickle.dumps(one))}, one < answer(b"y"), one._replace(conditional=None), one.UnpackDecoratorInfo()
            with pytest.raises(TypeError):
                nf.SingleResolvedInfoWithScope(record, OTHER)

    keeps_no_references(operation, many=220)
