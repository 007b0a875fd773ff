"""What is known of locations: the factory is asked once, until import resolution changes."""
import types

from pysource import manager, placestash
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
