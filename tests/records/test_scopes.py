import copy
import pickle
import subprocess
import sys
import weakref

import pytest
from references import keeps_no_references
from pysource import manager, namefacts, placestash
from pysource.namefacts import GlobalScope, NormalizedScope, Scope, scopenameops
from vexabase import location

LOC = location.CreateFromUrl("file:/x/a.py")
OTHER = location.CreateFromUrl("file:/x/b.py")


def rows(*table):
    return pytest.mark.parametrize("given, expected", table)


# ---- names

@rows(("a.B.f", "a|0|.B|0|.f|0|"), ("a|0|.B", "a|0|.B|0|"), ("List[int]:", "List|0|[int]:"), ("Foo:", "Foo|0|:"),
      ("Box[int|str]", "Box|0|[int|str]"), ("Lit['a.b'].c", "Lit|0|['a.b'].c|0|"), ("a.<def-line-f>", "a|0|.<def-line-f>|0|"),
      ("é.ü", "é|0|.ü|0|"))
def test_normalized_names(given, expected):
    assert namefacts.EnsureScopeNameIndicies(given) == expected == namefacts.EnsureScopeNameIndicies(given.encode())
    for normalized in (expected, ""):
        assert namefacts.EnsureScopeNameIndicies(normalized) is normalized


@rows(("", (None, "")), ("f|0|", ("", "f|0|")), ("a|0|.B|0|[m.T].f|0|", ("a|0|.B|0|[m.T]", "f|0|")), ("*", ("", "*")),
      ("é|0|.D['.'].x", ("é|0|.D['.']", "x")))
def test_parent_and_leaf(given, expected):
    assert namefacts.ParentAndLeafScopeNames(given) == expected
    assert (namefacts.ParentScopeName(given), namefacts.LeafScopeName(given)) == expected
    if given:
        assert namefacts.JoinTwoScopeNames(*expected) == given


@rows(("f|12|", ("f", 12, None)), ("a|0|.List|3|[x.y]:", ("a|0|.List:", 3, "[x.y]")), ("Box[a.b]", ("Box", 0, "[a.b]")),
      ("a|0|.b|", ("a|0|.b|", 0, None)), ("", ("", 0, None)))
def test_suffixes_come_off_and_go_back(given, expected, capsys):
    assert namefacts.SplitScopeNameFromSuffixes(given) == expected
    if "|" in given and not given.endswith("b|"):
        assert namefacts.AppendScopeSuffixes(*expected) == given
    assert capsys.readouterr().out == ""


def test_an_index_that_is_no_number_is_reported(capsys):
    assert namefacts.SplitScopeNameFromSuffixes("f|x|") == ("f", 0, None)
    assert capsys.readouterr().out == "Invalid name passed to SplitScopeNameFromSuffixes: f|x|\n"


def test_suffixes_are_put_in_their_place():
    assert namefacts.AppendScopeIndex("C.f[int]", 3) == "C|0|.f|3|[int]"
    assert namefacts.AppendScopeIndex("C:", 3) == "C|3|:"
    assert namefacts.AppendScopeSubscripts("List|0|:", "[int]") == "List|0|[int]:"
    assert namefacts.StripSubscriptsFromLeafScopeName("A[int].List|2|[int]:") == "A|0|[int].List|2|:"


@rows(("a|0|.List|2|[str, D|0|[a.b]]:", ("a.List:", "a.List[str, D|0|[a.b]]:", "a|0|.List|2|:")),
      ("f(x).y|0|", ("f(x).y", "f(x).y", "f(x).y|0|")), ("a", ("a", "a", "a")))
def test_suffixes_removed_everywhere(given, expected):
    assert (namefacts.RemoveAllScopeSuffixes(given), namefacts.RemoveAllScopeIndicies(given),
            namefacts.RemoveAllScopeNameSubscripts(given)) == expected
    if given.startswith("f("):
        assert namefacts.RemoveAllScopeSuffixes(given, True) == namefacts.RemoveAllScopeIndicies(given, True) == given


def test_index_suffix_found_behind_a_name_only():
    text = "f|12|.3|1|[]|1|<def-line-g>|4|"
    found = [(i, namefacts.FindEndOfPossibleIndexSuffix(text, i, len(text))) for i, c in enumerate(text) if c == "|"]
    assert [pair for pair in found if pair[1] != -1] == [(1, 5)]
    assert namefacts.FindEndOfPossibleIndexSuffix("a.<def-line-g>|4|", 14, 17) == 17


@rows(("x|0|", True), ("x|3|[Dict[str, int]]", True), ("", True), ("x|0", False), ("x [int]", False), ("x|a|", False),
      ("x[a][b]", False), ("x.y", False), ("C:", False))
def test_single_parts(given, expected):
    assert namefacts.IsSingleScopeName(given) is expected


@rows(("abc|1|[int, str]:", True), ("abc||", False), ("abc|1", False), ("abc[int", False), ("abc:x", False), ("a.b", False))
def test_single_names_with_suffixes(given, expected):
    assert namefacts.IsSingleNameWithSuffixes(given, 0) is expected
    assert namefacts.IsSingleNameWithSuffixes(b"x = " + given.encode(), 4) is expected


def test_python_cannot_reach_outside_a_text():
    for position in (-1 << 40, -1, 4, 1 << 40):
        assert not namefacts.IsSingleNameWithSuffixes("abc", position)
        assert not namefacts._IsSingleName(b"abc", 0, position)
        assert namefacts._CreateSinglePart(b"abc", position, position, False, False) == b""


def test_pseudo_names():
    assert scopenameops.DefLineName("C|0|.f|1|[int]") == "C|0|.<def-line-f>|1|[int]" == namefacts.DefLineScope("C|0|.f|1|[int]")
    assert scopenameops.ExtractPlainNameFromDefLineName("C|0|.<def-line-f>|1|") == "C|0|.f|1|"
    assert scopenameops.LeafTypeAliasPseudoName("T") == "<type-T>|0|"
    assert scopenameops.ExtractLeafTypeAliasName("M|0|.<type-T>|2|") == "T|2|"
    assert scopenameops.ExtractLeafTypeAliasName("M|0|.<def-line-T>|2|") is None
    assert not scopenameops.IsDefLinePseudoName("<def-line-f>|0|.x|0|")


@pytest.mark.parametrize("name1, name2, plain, no_index, no_subscripts", [
    ("a|0|.b|0|", "a|3|.b|0|", False, True, False), ("a|0|", "a", False, True, False), ("a|0|.b", "a.b", False, False, False),
    ("a|0|[int]", "a|0|", False, False, True), ("a|0|[x[y]].b", "a|0|[z].b", False, False, True), ("", "", True, True, True),
])
def test_matching(name1, name2, plain, no_index, no_subscripts):
    for names in ((name1, name2), (name2, name1)):
        assert scopenameops.NamesMatch(*names) is plain
        assert scopenameops.NamesMatch(*names, ignore_index=True) is no_index
        assert scopenameops.NamesMatch(*names, ignore_subscripts=True) is no_subscripts


@pytest.mark.parametrize("name, specialized, expected", [
    ("List|0|.pop|0|", "List|0|[int]", "List|0|[int].pop|0|"), ("List|0|:", "List|0|[int]:", "List|0|[int]:"),
    ("A|0|.B|0|.f|0|", "A|0|[str].B|0|[D[']']]", "A|0|[str].B|0|[D[']']].f|0|"), ("Ä|0|.f|0|", "Ä|0|[int]", "Ä|0|[int].f|0|"),
])
def test_members_of_specialized_classes(name, specialized, expected):
    assert namefacts.SpecializeScopeName(name, specialized) == expected
    unrelated = "Dict|0|.get|0|:" if name.endswith(":") else "Dict|0|.get|0|"
    assert namefacts.SpecializeScopeName(unrelated, specialized) is unrelated


# ---- scopes

def test_one_scope_for_each_name():
    scope = Scope(LOC, "A.f")
    assert scope is Scope(LOC, "A|0|.f") is NormalizedScope(LOC, "A|0|.f|0|") is pickle.loads(pickle.dumps(scope)) is copy.copy(scope)
    assert scope != Scope(OTHER, "A.f")
    assert hash(scope) == hash((LOC, scope.name))
    assert GlobalScope(LOC) is Scope(LOC, "") and namefacts.WildcardScope(LOC) is Scope(LOC, "*")
    with pytest.raises(AssertionError, match="scope name missing indices: 'f'"):
        NormalizedScope(LOC, "f")
    with pytest.raises(AssertionError):
        namefacts.CScope(LOC, "f|0|")


def test_ways_between_scopes():
    module, cls = GlobalScope(LOC), Scope(LOC, "A.C")
    assert (module.Parent(), module.ModuleScope(), module.GetDefLineScope(), module.LeafName()) == (None, module, None, "")
    assert cls.Parent().name == "A|0|" and cls.Parent().Parent() is module
    assert cls.InstanceForClass().name == "A|0|.C|0|:" and cls.InstanceForClass().ClassForInstance() is cls
    assert cls.InstanceForClass().Parent() is cls.Parent()
    method = cls.ChildScope("f")
    assert method._fParent is cls
    assert cls.ChildScope("D.f").Parent() is Scope(LOC, "A.C.D")
    assert method.GetDefLineScope().name == "A|0|.C|0|.<def-line-f>|0|"
    assert cls.ReplaceLoc(OTHER) is Scope(OTHER, "A.C") and cls.ReplaceName("g") is Scope(LOC, "g")
    expr = cls.AsExpr()
    assert (expr.scope, expr.name, expr.GetAsScope()) == (cls.Parent(), "C|0|", cls)


def test_specialized_scopes():
    plain = Scope(LOC, "List")
    special = plain.SpecializedScope("[int, D[a.b]]")
    method = special.ChildScope("pop")
    assert not plain.IsSpecialized() and plain.Unspecialized() is plain
    assert special.IsLeafSpecialized() and special.Unspecialized() is plain is special.UnspecializedLeaf()
    assert (method.IsSpecialized(), method.IsLeafSpecialized()) == (True, False)
    assert method.Unspecialized().name == "List|0|.pop|0|" and method.Parent() is special
    assert [term.name for term in special.LeafSubTermList()] == ["int", "D[a.b]"]
    names = [Scope(LOC, "C.f|1|[int]").LeafName(*flags) for flags in [(), (True,), (False, True), (True, True)]]
    assert names == ["f", "f|1|", "f[int]", "f|1|[int]"]


def test_scopes_that_nobody_holds_are_gone():
    cache = namefacts._CScopeCache()
    scopes = [cache.Get(LOC, f"f{i}") for i in range(300)]  # more than are kept for reuse
    namefacts.MarkPrimaryScanned(scopes[0])
    assert len(cache._fScopeDict) == len(cache._fWeakRefDict) == 300
    scopes[0].Parent(), scopes[0].UnspecializedName()
    del scopes[:]
    assert cache._fScopeDict == cache._fWeakRefDict == {}
    again = cache.Get(LOC, "f0")
    assert (again.fPrimaryScanned, again._fParent, again._unspecialized_name, hash(again)) == (False, None, None, hash((LOC, "f0|0|")))


def test_a_cache_believes_no_foreign_reference():
    cache = namefacts._CScopeCache()
    cache._fScopeDict[LOC, "f|0|"] = weakref.ref(type(cache))
    for use in (lambda: cache.Get(LOC, "f"), cache.ReclassifyStableLocs):
        with pytest.raises(TypeError, match="CScope"):
            use()


def test_nothing_is_forgotten():
    def use():
        scope = Scope(LOC, "C[int].f")
        scope.Parent(), scope.Unspecialized(), scope.GetDefLineScope(), scope.AsExpr().GetAsScope()
        expr("(:u/x/b.py :sA|0| x[int])").UnwrapAndPopPrefixes()
        namefacts._CScopeCache().Get(LOC, "f")  # goes with the cycle that its callback makes

    keeps_no_references(use)


def test_scopes_of_equal_locations_are_shared():
    class Place:
        fUrl = "file:/p.py"

        def __eq__(self, other):
            return isinstance(other, Place)

        def __hash__(self):
            return 7

    first = Place()
    scope = Scope(first, "f")
    assert Scope(Place(), "f") is scope and scope.loc is first


@pytest.fixture
def known_locations(monkeypatch):
    """An analysis manager that takes OTHER for the builtins module."""
    class Factory:
        fBuiltinModName = "builtins"

        def connect_while_alive(self, *args):
            pass

        def FindBuiltinsLoc(self):
            self.scope = GlobalScope(OTHER)
            return OTHER

        def GetAllLocsForName(self, *args):
            return []

        def IsTypeshedLoc(self, loc):  # scopes of stubs may live on from other tests
            return False

        def IsStdlibModule(self, loc):
            return False

        def GetPrimaryLocation(self, loc):
            return OTHER

    class Manager:
        fAnalysisFactory = Factory()

    Manager.fLocCache = placestash.CPlaceStash(Manager)
    monkeypatch.setattr(manager, "GetAnalysisMgr", lambda check=True: Manager)
    yield Manager.fAnalysisFactory
    Manager.fLocCache.destroy()


def test_stable_locations(known_locations):
    scope = GlobalScope(OTHER)
    assert scope is known_locations.scope  # made while the location was looked at for it
    assert scope.fStableLoc and not Scope(LOC, "f").fStableLoc
    namefacts.MarkPrimaryScanned(scope)
    namefacts.ReclassifyStableLocs()
    assert (scope.fStableLoc, scope.fPrimaryScanned) == (True, False)
    assert Scope(LOC, "f").GetScopeInPrimaryLoc() is Scope(OTHER, "f") and scope.GetScopeInPrimaryLoc() is None


def test_a_scope_whose_location_is_something_else_keeps_no_workspace_from_opening(open_workspace):
    kept = namefacts.GlobalScope("a.py")  # nobody looks at it before there is a workspace
    assert open_workspace({"main.py": "x = 1\n"}).Resolve("main.py", 1, "x") and not kept.fStableLoc


def test_order_is_a_conjunction():
    a, b = Scope(LOC, "a"), Scope(OTHER, "b")
    assert a < b and not Scope(LOC, "b") < Scope(OTHER, "a") and not a < Scope(LOC, "b")
    assert (a == "a", a != "a", a < "a") == (False, True, False)
    with pytest.raises(TypeError):
        a <= b


# ---- expressions in scopes

def expr(text, scope="C", **flags):
    return namefacts.FullyScopedName(LOC, scope, text, **flags)


def test_expressions_are_values():
    one = expr("x", type_hint=True)
    assert one == expr(b"x", type_hint=True) == pickle.loads(pickle.dumps(one)) != expr("x")
    assert hash(one) == hash((LOC, "C|0|", "x", True)) == hash(pickle.loads(pickle.dumps(one)))
    assert one.ReplaceName("y").type_hint and not one.ReplaceTypeHint(False).type_hint
    assert repr(expr("x")) == "CFullyScopedName(CScope(file:/x/a.py, 'C|0|'), 'x', type_hint=False)"


@rows(("x", (True, True, True)), ("x[int]", (True, True, True)), ("x.y[0].z", (True, False, True)), ("x()", (True, False, False)),
      ("'s'", (True, False, False)), ("x[a][b]", (True, False, True)), ("x..y", (False, False, False)))
def test_forms_of_expressions(given, expected):
    one = expr(given)
    assert (one.IsOneTerm(), one.IsSubscriptedName(), one.IsSubscriptedDottedName()) == expected
    assert (one.GetAsScope() is not None) is expected[1]


def test_overrides_written_in_python():
    class Name(namefacts.CFullyScopedName):
        def GetOneTermParts(self):
            return ["x", "[1]"]

    assert Name(LOC, "", "f()").IsSubscriptedName()
    with pytest.raises(AttributeError, match="ChildScope"):
        Name.__new__(Name).GetAsScope()  # nobody gave it a scope
    Name.GetOneTermParts = lambda self: 5
    with pytest.raises(TypeError):
        Name(LOC, "", "x").IsOneTerm()


@rows(("((x))", ("x", "C|0|", LOC)), ("(a, b)", ("(a, b)", "C|0|", LOC)), (":yint", (":yint", "C|0|", LOC)),
      (":u/x/b.py :sA|0| :sB y", ("y", "B|0|", OTHER)), ("( :s x)", ("x", "", LOC)), (":ax", (":ax", "C|0|", LOC)))
def test_prefixes_resolved(given, expected):
    found = expr(given).UnwrapAndPopPrefixes()
    assert (found.name, found.scope_name, found.loc) == expected


# ---- places written in front of records

@rows(("file:/home/u/a b.py", b"/home/u/a+b.py"), ("file:C:/x.py", b"file!C!/x.py"), ("https://é/%+;!", b"https!//%c3%a9/%25%2b%3b%21"))
def test_urls(given, expected):
    assert namefacts.EncodeUrl(given) == expected
    assert namefacts.DecodeUrl(expected).decode() == given


def test_records_carry_their_place():
    put = namefacts.PrefixWithLocationAndScope
    assert put(b"x", OTHER, "C|0|") == b":u/x/b.py :sC|0| x" == put(put(b"x", OTHER, "C|0|"), LOC, "C|0|")
    assert put(b"x[1:upper] :s", OTHER, "") == b":u/x/b.py :s x[1:upper] :s"  # no places, just text
    assert put(b":ttuple|0|: (x,1)", None, "C|0|") == b":sC|0| :ttuple|0|: (x,1)"  # x is C's
    for record in (b":t3", b":Bint", b"x"):
        assert put(record, None if record == b"x" else OTHER, None) is record
    assert namefacts.PopLeadingPrefixes(b":I(a and b) :u/x.py :s :T:posixpath.join") == (
        [b":I(a and b)", b":u/x.py", b":s", b":T"], b":posixpath.join")
    text = namefacts.PrefixExprWithLocationAndScope("é", OTHER, "C|0|")
    assert text == "(:u/x/b.py :sC|0| é)"
    assert namefacts.FindExplicitLocationAndScope(text, 1, -1) == (OTHER, "C|0|", "é")
    assert namefacts.FindExplicitLocationAndScope(text) == (None, None, text)


# ----

def test_without_assertions():
    program = """
from pysource import namefacts as n
scope = n.CScope(None, "f|0|")
print(scope, n.NormalizedScope(None, "f") is n.Scope(None, "f"), n.JoinScopeNames() == "", n.ScopeNameMatches("a|0|", "a|0|"))
"""
    done = subprocess.run([sys.executable, "-O", "-c", program], capture_output=True, text=True, timeout=60)
    assert (done.stdout, done.stderr) == ("CScope(None, 'f|0|') False True True\n", "")


def test_the_table_for_compiled_code_is_complete():
    exports = namefacts.__exports__
    names = list(exports)
    assert len(names) == 93 + 67 and names[92:95] == ["scopenameops", "AppendScopeSuffixes", "PrefixWithLocationAndScope"]
    assert all(hasattr(namefacts, name) for name in names)
