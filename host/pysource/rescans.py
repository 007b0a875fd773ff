"""The scans that the analysis can't know it needs.

It renews the facts that it holds. But where a scan had learned nothing, or the cache has forgotten what, only the
database knows that it read a file which has changed since. And what another process has taken out of the database, or
what went with a damaged one, isn't missed by anybody.
"""
from pysource import namefacts


class CRescans:
    def __init__(self, mgr):
        self._fMgr = mgr
        self._fReclaimed = set()  # the owed records whose scans were queued since the last change
        self._fRestored = set()  # the files queued since then for what the database has lost
        self._fWrittenByOthers = set()
        self._fReplacementsSeen = 0
        self._fVersionSeen = None  # of the database, when it was last searched for owed records
        mgr.fFactVault.connect("external-db-contents-changed", lambda vault, locations: self._fWrittenByOthers.update(locations))

    def NoteChange(self):
        self._fRestored.clear()
        # Scans that read unsaved text stay owed until it is saved. They know of every edit, and needn't all run again.
        self._fReclaimed = {record for record in self._fReclaimed if record.loc in self._fMgr.fCacheMgr.fBuffers}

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

    def QueueOwed(self):
        """For when the queues are dry and all is written. What stays owed after its scan was no longer read or learned."""
        mgr = self._fMgr
        version_seen, self._fVersionSeen = self._fVersionSeen, mgr.fFactVault.GetVersion()
        if self._fVersionSeen == version_seen:
            return
        owed = [record for record in mgr.fFactVault.GetOwedRecords() if mgr.fAnalysisFactory.IsOwnFile(record.scanned_loc)]
        if fresh := set(owed) - self._fReclaimed:
            self._fReclaimed |= fresh
            places = sorted({(record.scanned_loc, record.scanned_scope) for record in fresh})
            scopes = [namefacts.NormalizedScope(*place) for place in places if place[0].DoesResourceExist()]
            mgr.fSweepPlanner.ClearLastScanInfo({scope.loc for scope in scopes})  # one that ran a moment ago would be skipped
            mgr.fSweepPlanner.AddScopesToSecondaryQueue(scopes, False)
        elif owed and not mgr.fCacheMgr.fBuffers:  # with a buffer, what was learned again may be held in memory only
            mgr.fFactVault.ForgiveOwedRecords(owed)
