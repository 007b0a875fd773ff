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
kStoredAtOnce = 10  # files in an idle moment, which takes milliseconds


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
        self._fChanged = set()  # the locations for which what is stored doesn't hold any more
        mgr.fInfoCache.connect_while_alive("scopes-modified", self._CB_ScopesModified, self)

    def _destroy_impl(self):
        self._fEntries.clear()

    def _CB_ScopesModified(self, cache, changed, completed):
        for loc in changed or ():
            self._fEntries.pop(loc, None)
            self._fStored.pop(loc, None)
            self._fChanged.add(loc)

    def Search(self, files, fragments):
        fragments = [namesearch.GetIgnoreCaseKey(fragment) for fragment in fragments]
        matches, found = namesearch.CFragmentMatcher(fragments, 0, 1).Matches, []
        needs_scopes = len(fragments) > 1  # a single one is sought in the names alone
        if unknown := [loc for loc in files if loc not in self._fEntries and loc not in self._fStored]:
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

    def _AreFactsWritten(self):
        mgr = self._fMgr
        return not mgr.fCacheMgr.fBuffers and mgr.fSweepPlanner.QueuesEmpty() and mgr.WriteEverything(patience=0)

    def _ReadDatabase(self, files):
        if self._AreFactsWritten():
            self._fChanged.clear()
            self._fStored.update(self.Store(files))
        else:
            self._fStored.update(self._ReadStored([loc for loc in files if loc not in self._fChanged]))

    def _ReadStored(self, files):
        return {loc: CStoredSymbols(*found) for loc, found in self._fMgr.fFactVault.ReadSymbols(files).items()}

    def StoreSome(self, files):
        """For idle moments, so that neither a search nor the end has to wait for it. True while there may be more."""
        some = list(itertools.islice(self._fChanged.intersection(files), kStoredAtOnce)) if self._fChanged else ()
        if not some:
            self._fChanged.clear()  # nothing is stored of the others
        if not some or not self._AreFactsWritten():
            return False
        self._fChanged.difference_update(some)
        self.Store(some)
        return True

    def Store(self, files):
        """When all facts are written. Gives what is stored of these files then."""
        stored, texts = self._ReadStored(files), {}
        for loc in files:
            is_outdated = loc not in stored or stored[loc].fTaughtSince
            if is_outdated and loc not in self._fMgr.fCacheMgr.fBuffers and self._fMgr.IsPrimaryScanDone(loc):
                if facts_of_scopes := self._ReadFacts(loc):
                    texts[loc] = self._Pack(facts_of_scopes)
        if texts:
            self._fMgr.fFactVault.SaveSymbols(texts)
        return stored | {loc: CStoredSymbols(text, ()) for loc, text in texts.items()}

    def _ReadFacts(self, loc):
        """A dict from scopes to their records, the primary one first. The cache would keep them, and let go of others."""
        cache, vault, primary = self._fMgr.fInfoCache, self._fMgr.fFactVault, self._fMgr.fPrimaryScanName
        serializer, mtime, records = cache.fInfoSerializer, cache.GetDiskMTime(loc), {}
        tokens = serializer.DecodeTokenTable(vault.ReadFileTokenData(loc, mtime))
        for row in sorted(vault.ReadScopeDataRecords(loc, cache.fScanNames, ["*"], mtime), key=lambda row: row[2] != primary):
            record = serializer.SerializedRecordForDatabaseTuple(row, mtime)
            scope = record.key.for_scope
            if not scope.IsInstance() and (row[2] == primary or scope in records and _HoldsNames(scope, records[scope][0])):
                facts = serializer.ReadBlockFacts(record.key, mtime, record.incomplete, record.serialized_data, tokens)
                if facts is None:  # damaged: the cache, when it is asked, has that scanned again
                    return {}
                records.setdefault(scope, []).append(facts)
        return records

    def _Pack(self, facts_of_scopes):
        own, taught = [], ""
        for scope, (facts, *others) in facts_of_scopes.items():
            merged = facts.Copy() if others else facts
            for other in others:
                merged.Merge(other, False)
            if others and self._CollectNames([(scope, merged)]) != self._CollectNames([(scope, facts)]):
                taught += scope.name + " "
            else:
                own.append((scope, facts))
        names_of = self._CollectNames(own)
        owners = " ".join(f"{owner.name} {len(names)}" for owner, names in names_of.items())
        return "\n".join([taught, owners, " ".join(name for names in names_of.values() for name in names)])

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
        names -= finder.GetNamesForKinds(namefacts.kImportKind, namefacts.kFromImportKind, namefacts.kArgKind) or set()
        if _HoldsNames(scope, facts):
            yield scope, names
        else:
            if names := names & (finder.GetNamesForKinds(
                    namefacts.kClassKind, namefacts.kFunctionKind, namefacts.kMethodKind, namefacts.kUnboundMethodKind) or set()):
                yield scope, names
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


def _HoldsNames(scope, facts):
    """Whether others can define something in the scope: a def's names are its own."""
    return scope.IsTopLevelModule() or facts.scope_ibytes.startswith(namefacts.kClassPrefix)
