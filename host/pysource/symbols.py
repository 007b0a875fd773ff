"""The index of a project's symbols. It is made file by file when it is searched, and a file's part goes with its facts."""
import os

from pysource import namefacts, namesearch, suggestionmaker
from vexabase.destroyable import CDestroyable

kStandardNames = frozenset({"__name__", "__file__", "__doc__", "__package__", "__builtins__", "__class__"})


class CSymbolIndex(CDestroyable):
    def __init__(self, mgr):
        super().__init__()
        self._fMgr = mgr
        self._fEntries = {}  # location -> list of (folded name, the name in its scope, what a search gives for it)
        mgr.fInfoCache.connect_while_alive("scopes-modified", self._CB_ScopesModified, self)

    def _destroy_impl(self):
        self._fEntries.clear()

    def _CB_ScopesModified(self, cache, changed, completed):
        if self._fEntries:
            for loc in changed or ():
                self._fEntries.pop(loc, None)

    def Search(self, files, fragments):
        matches = namesearch.CFragmentMatcher(map(namesearch.GetIgnoreCaseKey, fragments), 0, 1).Matches
        found = []
        for loc in files:
            if loc not in self._fEntries:
                self._fEntries[loc] = self._MakeEntries(loc)
            found += filter(matches, self._fEntries[loc])
        return sorted([entry[2] for entry in found])

    def _MakeEntries(self, loc):
        cache, path = self._fMgr.fInfoCache, os.path.relpath(loc.fFilename, self._fMgr.fPyConfig.fProjectDir)
        scopes = [namefacts.NormalizedScope(loc, name) for name in sorted(cache.GetAllScopeNames(loc))]
        entries = {}
        for scope, facts in zip(scopes, cache.GetMultipleBlockFacts(loc, scopes, False)):
            if facts is not None and not facts.does_not_exist:
                for owner, names in self._FindSymbols(scope, facts):
                    shown = namefacts.RemoveAllScopeIndicies(owner.name)
                    for name in filter(str.isidentifier, names):
                        entries[name, shown] = (namesearch.GetIgnoreCaseKey(name), owner.ExprIn(name), (name, shown, path))
        return list(entries.values())

    def _FindSymbols(self, scope, facts):
        """Pairs of a scope and names. Of a def only classes and defs count, and what it sets on self: under its class."""
        finder = self._FindNames(facts, False)
        names = finder.fDefinedNames - kStandardNames
        names -= finder.GetNamesForKinds(namefacts.kImportKind, namefacts.kFromImportKind, namefacts.kArgKind) or set()
        if scope.IsTopLevelModule() or facts.scope_ibytes.startswith(namefacts.kClassPrefix):
            yield scope, names
        else:
            yield scope, names & (finder.GetNamesForKinds(
                namefacts.kClassKind, namefacts.kFunctionKind, namefacts.kMethodKind, namefacts.kUnboundMethodKind) or set())
            if facts.inst_type_equivs:
                yield scope.Parent(), self._FindNames(facts, True).fDefinedNames

    def _FindNames(self, facts, of_instance):
        engine = self._fMgr.fDeduceCore._fNativeEngine
        finder, ctx = suggestionmaker.CSingleScopeNameFinder(engine), engine.NewContext()
        try:
            finder.Find(facts, of_instance, ctx)
        finally:
            ctx.Done()
            finder.destroy()
        return finder
