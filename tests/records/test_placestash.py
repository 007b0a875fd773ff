"""What is known of locations: the factory is asked once, until import resolution changes."""
import types

import pytest

from pysource import manager, namefacts, placestash
from vexabase import destroyable, location

BUILTINS, STUB, STDLIB, OWN = (location.CreateFromUrl(f"file:/py/{name}") for name in ("builtins.py", "a.pyi", "os.py", "own.py"))


class Factory(destroyable.CDestroyable):
    fBuiltinModName = "builtins"

    def __init__(self):
        super().__init__(("import-resolution-changed",))
        self.asked = []

    def _answer(self, question, answer):
        self.asked.append(question)
        return answer

    def FindBuiltinsLoc(self):
        return self._answer("builtins", BUILTINS)

    def GetAllLocsForName(self, name, package, is_stub):
        return self._answer(name, [STDLIB] if name == "os" else [])

    def IsTypeshedLoc(self, loc):
        return self._answer("typeshed", loc is STUB)

    def IsStdlibModule(self, loc):
        return self._answer("stdlib", loc is STDLIB)


def test_answers_are_remembered_until_import_resolution_changes():
    factory = Factory()
    stash = placestash.CPlaceStash(types.SimpleNamespace(fAnalysisFactory=factory))
    for _ in range(2):
        factory.asked.clear()
        for _ in range(2):
            assert [loc for loc in (BUILTINS, STUB, STDLIB, OWN) if stash.IsBuiltinLoc(loc)] == [BUILTINS]
            assert [loc for loc in (STUB, OWN) if stash.IsTypeshedPyi(loc)] == [STUB]
            assert [loc for loc in (STDLIB, OWN) if stash.IsStdlibModule(loc)] == [STDLIB]
            assert stash.GetPrimaryLocForImportName("os") is STDLIB
        assert factory.asked == ["builtins", "builtins", "typeshed", "stdlib", "stdlib", "os"]
        factory.emit("import-resolution-changed", "why")
    stash.destroy()
    assert (stash.GetBuiltinLoc(), stash.IsStdlibModule(STDLIB), stash.GetPrimaryLocation(OWN)) == (None, False, OWN)


def test_the_manager_s_cache_is_the_process_s_until_it_is_destroyed(monkeypatch):
    first, second = (placestash.CPlaceStash(types.SimpleNamespace(fAnalysisFactory=Factory())) for _ in range(2))
    assert placestash.GetLocCache() is not placestash.GetLocCache()
    mgr = types.SimpleNamespace(fLocCache=first)
    monkeypatch.setattr(manager, "_gAnalysisMgr", mgr)
    assert placestash.GetLocCache() is first
    mgr.fLocCache = second
    assert placestash.GetLocCache() is first
    first.destroy()
    assert placestash.GetLocCache() is second
    second.destroy()


# ---- with a factory that answers from a table

def file(name):
    return location.CreateFromFilename(f"/py/{name}")


class TableFactory(destroyable.CDestroyable):
    """Each keyword is an operation; `asked` lists the calls."""
    fBuiltinModName = "builtins"

    def __init__(self, **operations):
        super().__init__(("import-resolution-changed",))
        self.asked = []
        defaults = {"FindBuiltinsLoc": lambda: BUILTINS, "GetAllLocsForName": lambda *_: [], "GetSecondaryLocations": lambda _: ()}
        for name in ("IsTypeshedLoc", "IsStdlibModule", "IsSitePackagesModule", "UnderInterfaceOrStubsDir"):
            defaults[name] = lambda _: False
        for name, operation in {**defaults, **operations}.items():
            setattr(self, name, lambda *args, name=name, operation=operation: self.asked.append((name, *args)) or operation(*args))


def make_stash(engine=None, **operations):
    factory = TableFactory(**operations)
    return placestash.CPlaceStash(types.SimpleNamespace(fAnalysisFactory=factory, fDeduceCore=engine)), factory.asked


def test_imports_are_asked_from_the_importer_s_folder_and_misses_are_remembered():
    stash, asked = make_stash(GetAllLocsForName=lambda name, *_: [OWN, STUB] if name == "own" else [])
    folder = STUB.GetParentDir()
    for _ in range(2):
        assert [stash.ResolveImportInfoBytesToLoc(STUB, record) for record in (b":pown", b":pown :L7", b":pgone", b":n0")] == [
            OWN, OWN, None, None]
        assert stash.ResolveImportNameToLoc(STUB, "own") is stash.ResolveImportNameToLoc(None, "own") is OWN
        assert stash.ResolveImportNameToLoc(STUB, None) is stash.GetPrimaryLocForImportName("gone") is None
    assert [call[1:] for call in asked] == [
        ("own", folder, False, True), ("gone", folder, False, True), ("own", None, False, False), *2 * [("gone", None, False)]]
    stash.destroy()
    with pytest.raises(AssertionError, match="ResolveImportNameToLoc called before fAnalysisFactory was set"):
        stash.ResolveImportNameToLoc(STUB, "own")


def test_only_the_user_s_own_source_wants_derived_facts():
    installed, interface = file("installed.py"), file("interface.py")
    stash, _ = make_stash(IsStdlibModule=lambda loc: loc is STDLIB, IsSitePackagesModule=lambda loc: loc is installed,
                          UnderInterfaceOrStubsDir=lambda loc: loc is interface)
    assert [loc for loc in (BUILTINS, STUB, STDLIB, OWN, installed, interface) if stash.WantDerivedInfo(loc)] == [OWN]


def test_a_package_offers_the_modules_of_each_of_its_folders():
    source, stub = file("pkg/__init__.py"), file("pkg-stubs/__init__.pyi")
    listings = {"pkg": ({"__init__", "b"}, {"a"}), "pkg-stubs": ({"a"}, set())}
    stash, _ = make_stash(GetSecondaryLocations=lambda loc: iter([stub] * (loc is not STDLIB)),
                          ListAllModuleNamesInDir=lambda folder: listings[folder.fName])
    assert stash.GetImplicitImportPairs(source) == [(source, "a"), (source, "b"), (stub, "a")]
    assert stash.GetImplicitImportPairs(OWN) == [(stub, "a")]  # no package itself, but its stub is
    assert (stash.GetImplicitImportPairs(STDLIB), stash.GetImplicitPackageInfo(STDLIB)) == ([], None)
    names = ["__init__.py", "__init__.so", "x__init__.py", "__INIT__.py", "__init__.abi3.so", "a.b/__init__", "__init__.d/a"]
    assert [name for name in names if stash.IsInitFile(file(name))] == names[:2]


def test_ready_made_answers_wait_for_typing_whose_first_stub_is_its_own():
    typing_files = []
    stash, _ = make_stash(GetTypingLocations=lambda: typing_files)
    assert (stash.FetchSingleResolveds(), stash.fStrSingleResolved, stash.GetTypingPyiLoc()) == (False, None, None)
    typing_files += [file("typing.py"), *(file(f"{name}.pyi") for name in "zyxabc")]
    assert stash.FetchSingleResolveds() and stash.GetTypingPyiLoc() is file("z.pyi")
    assert stash.fAllStringSingleResolveds == {stash.fBytesSingleResolved, stash.fStrSingleResolved, stash.fUnicodeSingleResolved}
    assert stash.fNoneInstanceSingle.IsInstance() and stash.fNoneClassSingle.IsClass()
    assert stash.GetBuiltinTypeInstanceSingleResolved(b"int") is stash.GetBuiltinTypeInstanceSingleResolved("int|0|")
    second_int = namefacts.Scope(BUILTINS, "int|1|")
    assert [stash.IsBuiltinScope(second_int, name) for name in (None, "int", "int|0|", "str")] == [True, True, False, False]


def test_a_class_of_types_is_asked_again_after_an_interrupted_or_incomplete_answer():
    types_file, outcomes, done = file("types.py"), [KeyboardInterrupt, "incomplete", "complete"], []
    child = types.SimpleNamespace(Done=lambda: done.append(child))
    ctx = types.SimpleNamespace(SubContext=lambda isolated: child)

    def resolve(term, context):
        assert stash.GetTypesClassScope("ModuleType", ctx) is None  # asked from within, it doesn't go round in circles
        if (outcome := outcomes.pop(0)) is KeyboardInterrupt:
            raise outcome
        child.fIncomplete = outcome == "incomplete"
        return types.SimpleNamespace(resolved={namefacts.CreateSingleResolvedForClass(types_file, "ModuleType|0|")})

    stash, _ = make_stash(types.SimpleNamespace(ResolveToResult=resolve), GetAllLocsForName=lambda *_: [types_file])
    with pytest.raises(KeyboardInterrupt):
        stash.GetTypesClassScope("ModuleType", ctx)
    for _ in range(3):
        assert stash.GetTypesClassScope("ModuleType", ctx) is namefacts.Scope(types_file, "ModuleType")
    assert (outcomes, len(done)) == ([], 3)
