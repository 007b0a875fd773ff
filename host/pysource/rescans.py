"""The scans that the analysis can't know it needs.

It renews the facts that it holds. But a file that has changed may now answer calls that taught nothing before, and
records that went from the database with an old version of their file were learned in files that count as scanned.
And what another process has taken out of the database, or what went with a damaged one, isn't missed by anybody.
"""
import itertools

from pysource import namefacts


class CRescans:
    def __init__(self, mgr):
        self._fMgr = mgr
        self._fReclaimed = set()  # the owed records whose scans were queued since the last change
        self._fReleased = set()  # the files whose bound on rescans was lifted since then
        self._fRestored = set()  # the files queued since then for what the database has lost
        self._fEditedMembers = {}  # as an ordered set: the edited scopes that have a part in an instance's record
        self._fTaught = {}  # location -> its scopes that had learned from a text which has changed since
        self._fWrittenByOthers = set()
        self._fReplacementsSeen = 0
        mgr.fFactVault.connect("external-db-contents-changed", lambda vault, locations: self._fWrittenByOthers.update(locations))

    def NoteChange(self):
        self._fRestored.clear()
        self._fReclaimed.clear()
        self._fReleased.clear()

    def QueueWhole(self, locations):
        self.NoteChange()
        self._QueuePrimary(locations)

    def NoticeReplacedDatabase(self):
        mgr = self._fMgr
        if self._fReplacementsSeen != mgr.fFactVault.fReplacements:
            self._fReplacementsSeen = mgr.fFactVault.fReplacements
            mgr.fSweepPlanner.DropUnfinishedScans(None)  # they would end as done, without what they had saved so far
            self.NoteChange()

    def QueueLost(self):
        """The files that no longer count as scanned. Each only once, or two processes could keep each other busy."""
        mgr = self._fMgr
        written, self._fWrittenByOthers = self._fWrittenByOthers, set()
        if lost := [loc for loc in sorted(written - self._fRestored) if not mgr.IsPrimaryScanDone(loc)]:
            self._fRestored.update(lost)
            self._QueuePrimary(lost)

    def _QueuePrimary(self, locations):
        self._fMgr.fSweepPlanner.ClearLastScanInfo(locations)
        self._fMgr.fSweepPlanner.AddScopesToPrimaryQueue([namefacts.WildcardScope(loc) for loc in locations])

    def NoteEdited(self, scopes):
        for scope in scopes:
            facts = None if scope.IsTopLevelModule() else self._fMgr.fInfoCache.GetPrimaryBlockFacts(scope)
            if facts and (facts.scope_ibytes.startswith(namefacts.kClassPrefix) or facts.inst_type_equivs):
                self._fEditedMembers[scope] = None

    def RenewInstances(self):
        """The record of an instance repeats what its class and methods say, and counts as sound until they are scanned.

        A question that came first would read the old one, and might itself cause those scans: too late for its answer,
        which would then be remembered for good.
        """
        edited, self._fEditedMembers = self._fEditedMembers, {}
        if edited and not self._fMgr.fSweepPlanner.QueuesEmpty():
            engine = self._fMgr.fDeduceCore
            ctx = engine.NewContext()
            try:
                for scope in itertools.takewhile(lambda _: not ctx.OutOfTime(), edited):
                    engine.GetBlockFacts(scope, ctx)
            finally:
                ctx.Done()

    def NoteTaught(self, loc, scope_names=None):
        """Answers outlive the records that they were made of, and the cache can't tell of those that it has trimmed."""
        for scanned_name, taught_loc, name in self._fMgr.fFactVault.FindTaught(loc):
            if scope_names is None or scanned_name in scope_names:
                self._fTaught.setdefault(taught_loc, set()).add(namefacts.NormalizedScope(taught_loc, name))

    def OutdateTaught(self):
        """For when the queues are dry. Sooner, whoever types would miss what the very scope still teaches."""
        taught, self._fTaught = self._fTaught, {}
        if taught:
            self._fMgr.fInfoCache._EmitScopesModified(taught)

    def QueueImporters(self, changed, project_files):
        """The derived scans of those among the files that import a changed one. Gives those files."""
        mgr, factory = self._fMgr, self._fMgr.fAnalysisFactory
        modules = {factory.GetPrimaryLocation(loc) for loc in changed}
        leaves = {factory.GetImportNameForLocation(loc).rpartition(".")[2].encode(errors="replace") for loc in modules}
        edited = [loc for loc in project_files if loc in mgr.fCacheMgr.fBuffers]
        imports = mgr.fFactVault.GetAllImports(project_files, mgr.fPrimaryScanName) + mgr.fInfoCache.GetAllImports(edited)
        importers = {loc for loc, records in imports
                     if (b":f." in records or any(leaf in records for leaf in leaves))
                     and not modules.isdisjoint(self._FindImported(loc, records))}
        self._QueueDerived([namefacts.WildcardScope(loc) for loc in sorted(importers)])
        return importers

    def QueueImportersThroughPackages(self, changed, project_files):
        """For when imports lead elsewhere: a package hands the names that it imports on to its own importers."""
        followed = set()
        while changed:
            followed.update(changed)
            changed = [loc for loc in self.QueueImporters(changed, project_files) - followed if loc.fName == "__init__.py"]

    def QueueForChangesWhileClosed(self, project_files):
        if stored := self._fMgr.fFactVault.FindUpToDate(project_files):
            if changed := set(project_files).difference(stored):
                self.QueueImporters(changed, stored)

    def _FindImported(self, loc, records):
        """The modules that import records name, and the packages around them."""
        names = set()
        for record in namefacts.NonNestedSplit(records, b";"):
            name = namefacts.packedops.UnpackFullImportName(record) or ""
            parts = name.lstrip(".").split(".")
            dots = name[:len(name) - len(name.lstrip("."))]
            names.update(dots + ".".join(parts[:count]) for count in range(len(parts) + 1))
        return self._fMgr.fAnalysisFactory._FindPrimaryLocsForNames(names, loc.GetParentDir())

    def QueueOwed(self):
        """For when the queues are dry and all is written. What stays owed after its scan was no longer learned."""
        mgr = self._fMgr
        owed = [record for record in mgr.fFactVault.GetOwedRecords() if mgr.fAnalysisFactory.IsOwnFile(record.scanned_loc)]
        if fresh := [record for record in owed if record not in self._fReclaimed]:
            self._fReclaimed.update(fresh)
            places = sorted({(record.scanned_loc, record.scanned_scope) for record in fresh})
            self._QueueDerived([namefacts.NormalizedScope(*place) for place in places if place[0].DoesResourceExist()])
        elif owed and not mgr.fCacheMgr.fBuffers:  # with a buffer, what was learned again may be held in memory only
            mgr.fFactVault.ForgiveOwedRecords(owed)

    def _QueueDerived(self, scopes):
        """A scan that ran a moment ago would be skipped. Forgetting that also lifts the only bound on rescans."""
        locations = {scope.loc for scope in scopes} - self._fReleased
        self._fReleased |= locations
        self._fMgr.fSweepPlanner.ClearLastScanInfo(locations)
        self._fMgr.fSweepPlanner.AddScopesToSecondaryQueue(scopes, False)
