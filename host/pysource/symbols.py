"""The index of a project's symbols. It is made file by file when it is searched, and a file's part goes with its facts.

To ask the facts takes milliseconds for each file. So the database has, beside them, the names that come from a file's own
text. Others may say more about some scopes, as who sets an attribute from outside: these scopes are always asked.
"""
import collections
import itertools
import os

from pysource import namefacts, namesearch, suggestionmaker
from vexabase.destroyable import CDestroyable

kStandardNames = frozenset({"__name__", "__file__", "__doc__", "__package__", "__builtins__", "__class__"})
kStoredAtOnce = 50  # files in an idle moment, which takes milliseconds


class CStoredSymbols:
    """Of a text with three lines: the scopes to be asked; modules and classes, each with the number of its names; the names."""

    def __init__(self, text, taught_since):
        taught, owners, self.fNames = text.split("\n")
        self.fOwners = owners.split(" ")
        self.fTaughtSince = set(taught_since).intersection(self.fOwners[::2])  # nobody else defines names in a def
        self.fTaught = self.fTaughtSince.union(taught.split(" ")[:-1])  # there is a blank behind each
        self.fFolded = namesearch.GetIgnoreCaseKey(self.fNames)
        self.fHasScopes = False  # whether the entries made of it do


class CSymbolIndex(CDestroyable):
    def __init__(self, mgr):
        super().__init__()
        self._fMgr = mgr
        self._fEntries = {}  # location -> list of (folded name, an expression in its scope, what a search gives for it)
        self._fStored = {}  # location -> CStoredSymbols
        self._fChanged = set()  # the locations for which more may have to be stored
        self._fScanned = set()  # those of them whose primary scan was completed a moment ago
        mgr.fInfoCache.connect_while_alive("scopes-modified", self._CB_ScopesModified, self)
        mgr.fSweepPlanner.connect_while_alive("primary-scans-completed", self._CB_PrimaryScansCompleted, self)

    def _destroy_impl(self):
        self._fEntries.clear()

    def _CB_ScopesModified(self, cache, changed, completed):
        for loc in changed or ():
            self._fEntries.pop(loc, None)
            self._fStored.pop(loc, None)
            self._fChanged.add(loc)

    def _CB_PrimaryScansCompleted(self, planner, locations):
        self._fScanned |= self._fChanged.intersection(locations)

    def Search(self, files, fragments):
        fragments = [namesearch.GetIgnoreCaseKey(fragment) for fragment in fragments]
        matches, found = namesearch.CFragmentMatcher(fragments, 0, 1).Matches, []
        needs_scopes = len(fragments) > 1  # a single one is sought in the names alone
        if unknown := [loc for loc in files if loc not in self._fEntries and loc not in self._fStored]:
            with self._fMgr.fFactVault.CommittingTogether():  # what has changed is written first
                self._ReadDatabase(unknown)
        for loc in files:
            stored = self._fStored.get(loc)
            if loc not in self._fEntries or stored and needs_scopes and not stored.fHasScopes:
                if stored and not stored.fTaught and not any(fragment in stored.fFolded for fragment in fragments):
                    continue
                self._fEntries[loc] = self._MakeEntries(loc, stored, needs_scopes)
            found += filter(matches, self._fEntries[loc])
        return sorted([entry[2] for entry in found])

    def _MakeEntries(self, loc, stored, with_scopes):
        cache, path = self._fMgr.fInfoCache, os.path.relpath(loc.fFilename, self._fMgr.fPyConfig.fProjectDir)
        entries = self._UnpackEntries(loc, stored, path, with_scopes) if stored else []
        scope_names = stored.fTaught if stored else cache.GetAllScopeNames(loc)
        if not scope_names:
            return entries
        scopes = [namefacts.NormalizedScope(loc, name) for name in sorted(scope_names)]
        for owner, names in self._CollectNames(zip(scopes, cache.GetMultipleBlockFacts(loc, scopes, False))).items():
            shown = namefacts.RemoveAllScopeIndicies(owner.name)
            entries += [(namesearch.GetIgnoreCaseKey(name), owner.ExprIn(name), (name, shown, path)) for name in names]
        return list({entry[2]: entry for entry in entries}.values())

    def _UnpackEntries(self, loc, stored, path, with_scopes):
        expressions, shown = [], []
        for owner, count in zip(stored.fOwners[::2], map(int, stored.fOwners[1::2])):
            expressions += count * [namefacts.NormalizedScope(loc, owner).ExprIn("_") if with_scopes else None]
            shown += count * [namefacts.RemoveAllScopeIndicies(owner)]
        stored.fHasScopes = with_scopes  # to make them takes longer than all else
        return list(zip(stored.fFolded.split(), expressions, zip(stored.fNames.split(), shown, itertools.repeat(path))))

    # ---- the database

    def _ReadDatabase(self, files):
        files, savables, vault = self._SelectWritten(files), self._fMgr.fSavableMgr, self._fMgr.fFactVault
        found = vault.ReadSymbols(files)
        # Of what another window has just saved the cache knows nothing until we notice the change, but the database does.
        if unnoticed := [loc for loc in files if loc not in found and not savables.IsNoticed(loc, savables.GetLastModTime(loc))]:
            self.Store(unnoticed)
            found |= vault.ReadSymbols(unnoticed)
        for loc, (text, newer) in found.items():
            self._fStored[loc] = CStoredSymbols(text, self._FindTaught(loc).union(newer or ()))

    def _SelectWritten(self, files):
        """Those of which now all is written but what unsaved text teaches them."""
        vault, buffers = self._fMgr.fFactVault, self._fMgr.fCacheMgr.fBuffers
        files, vault.fDeclined = [loc for loc in files if loc not in buffers], False
        self._fMgr.fInfoCache.WriteToDatabase(files)
        return [loc for loc in files if loc not in self._fChanged] if vault.fDeclined else files

    def _FindTaught(self, loc):
        """The scopes of which the cache holds what others say."""
        keys = self._fMgr.fInfoCache._fCrossFileData.GetInfoKeysByForLoc(loc)
        return {key.for_scope.name for key in keys if key.scan_name == self._fMgr.fDerivedScanName}

    def StoreScanned(self):
        """For each pass of the main loop, so that neither a search nor the end has to wait for it."""
        if self._fScanned:
            self.Store(self._fScanned)
            self._fScanned.clear()

    def StoreSome(self):
        """For idle moments: more may have been written of these files since. True while there are others."""
        if not self._fChanged or not self._fMgr.WriteEverything(patience=0):
            return False
        self.Store([self._fChanged.pop() for _ in range(min(kStoredAtOnce, len(self._fChanged)))])
        return True

    def Store(self, locations):
        """Those of the user's files of which all is written."""
        mgr, packed = self._fMgr, {}
        with mgr.fSavableMgr.HoldingTimes():
            files = self._SelectWritten(filter(mgr.fAnalysisFactory.IsOwnFile, locations))
            stored = mgr.fFactVault.ReadSymbols(files)
            for loc in files:
                text, newer = stored.get(loc, (None, ()))
                if newer is None or not mgr.IsPrimaryScanDone(loc):
                    continue
                if text is None or CStoredSymbols(text, newer).fTaughtSince:
                    text = self._Pack(loc)
                if text is not None:  # even the same as before: then nobody looks at the newer facts again
                    packed[loc] = text
        if packed:
            mgr.fFactVault.SaveSymbols(packed)

    def _Pack(self, loc):
        """What CStoredSymbols takes; None if facts can't be read, or are damaged: the cache has those scanned again."""
        mgr, vault, mtime = self._fMgr, self._fMgr.fFactVault, self._fMgr.fInfoCache.GetDiskMTime(loc)
        names, names_told = (set(vault.ReadScopeNames(loc, scan, mtime)[0]) for scan in (mgr.fPrimaryScanName, mgr.fDerivedScanName))
        classes = {name[:-1] for name in names if name.endswith(":")}
        parents = {"", *(name.rpartition(".")[0] for name in names)}
        # An instance has the names of its class and what the methods set. So of the defs only those with others in them matter.
        own = self._ReadFacts(loc, mtime, mgr.fPrimaryScanName, [
            name for name in names - classes if name.endswith(":") or name in parents])
        others = self._ReadFacts(loc, mtime, mgr.fDerivedScanName, names_told & (classes | {""}))
        if not own or None in (facts for _, facts in own + others):
            return None
        names_of = self._CollectNames(own)
        taught = {scope.name + " " for scope, facts in others
                  if self._FindNames(facts, False).fDefinedNames - names_of.get(scope, set())}
        owners = " ".join(f"{owner.name} {len(names)}" for owner, names in names_of.items())
        return "\n".join(["".join(taught), owners, " ".join(name for names in names_of.values() for name in names)])

    def _ReadFacts(self, loc, mtime, scan, scope_names):
        """Pairs of a scope and its facts. The cache would keep these, and let go of others."""
        if not scope_names:
            return []
        vault, serializer = self._fMgr.fFactVault, self._fMgr.fInfoCache.fInfoSerializer
        tokens = serializer.DecodeTokenTable(vault.ReadFileTokenData(loc, mtime))
        rows = vault.ReadScopeDataRecords(loc, [scan], scope_names, mtime)
        records = [serializer.SerializedRecordForDatabaseTuple(row, mtime) for row in rows]
        return [(record.key.for_scope, serializer.ReadBlockFacts(
            record.key, mtime, record.incomplete, record.serialized_data, tokens)) for record in records]

    # ---- what facts say

    def _CollectNames(self, facts_of_scopes):
        """A dict from scopes to sets of names. Of scopes that are shown alike only one has a name that both have."""
        names_of, names_shown = collections.defaultdict(set), collections.defaultdict(set)
        for scope, facts in facts_of_scopes:
            if facts is not None and not facts.does_not_exist:
                for owner, names in self._FindSymbols(scope, facts):
                    known = names_shown[namefacts.RemoveAllScopeIndicies(owner.name)]
                    names_of[owner] |= (new := set(filter(str.isidentifier, names)) - known)
                    known |= new
        return names_of

    def _FindSymbols(self, scope, facts):
        """Pairs of a scope and names. Of a def only classes and defs count, and what it sets on self: under its class."""
        finder = self._FindNames(facts, False)
        names = finder.fDefinedNames - kStandardNames
        defs = names & (finder.GetNamesForKinds(
            namefacts.kClassKind, namefacts.kFunctionKind, namefacts.kMethodKind, namefacts.kUnboundMethodKind) or set())
        if is_def := not _HoldsNames(scope, facts):
            names = defs
        else:  # a def stands in for what can't be imported, or its own file imports it as well
            names -= (finder.GetNamesForKinds(namefacts.kImportKind, namefacts.kFromImportKind) or set()) - defs
        owner = scope.ClassForInstance() if scope.IsInstance() else scope
        if names or not is_def:
            yield owner, names
        if facts.inst_type_equivs:
            yield owner.Parent() if is_def else owner, self._FindNames(facts, True).fDefinedNames - kStandardNames

    def _FindNames(self, facts, of_instance):
        engine = self._fMgr.fDeduceCore._fNativeEngine
        finder, ctx = suggestionmaker.CSingleScopeNameFinder(engine), engine.NewContext()
        try:
            finder.Find(facts, of_instance, ctx)
        finally:
            ctx.Done()
            finder.destroy()
        return finder


def _HoldsNames(scope, facts):
    """Whether others can define something in the scope: a def's names are its own."""
    return scope.IsTopLevelModule() or scope.IsInstance() or facts.scope_ibytes.startswith(namefacts.kClassPrefix)
