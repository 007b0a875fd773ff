"""The scans that the analysis can't know it needs.

It renews the facts that it holds. But where a scan had learned nothing, or the cache has forgotten what, only the
database knows that it read a file which has changed since. And what another process has taken out of the database, or
what went with a damaged one, isn't missed by anybody.
"""
from pysource import namefacts

kMaxRounds = 20  # of owed scans without a change; some might undo each other


class CRescans:
    def __init__(self, mgr):
        self._fMgr = mgr
        self._fTried = set()  # why owed scans were queued that still are owed: see CFactVault.GetOwed
        self._fRounds = 0
        self._fVersionSeen = None  # of the database, when all that were owed had been queued
        self._fRestored = set()  # the files queued since then for what the database has lost
        self._fWrittenByOthers = set()
        self._fLossesSeen = 0
        mgr.fFactVault.connect("external-db-contents-changed", lambda vault, locations: self._fWrittenByOthers.update(locations))

    def NoteChange(self, locations):
        self._fRestored.clear()
        self._fTried = {why for why in self._fTried if why[0] not in locations}
        self._fRounds, self._fVersionSeen = 0, None

    def QueueWhole(self, locations):
        self.NoteChange(locations)
        self._QueuePrimary(locations)

    def NoticeLoss(self):
        """Whether the database has lost something since the last call."""
        mgr, seen = self._fMgr, self._fLossesSeen
        self._fLossesSeen = mgr.fFactVault.fLosses
        if self._fLossesSeen == seen:
            return False
        mgr.fSweepPlanner.DropUnfinishedScans(None)  # they would end as done, without what they had saved so far
        self._fTried.clear()
        self.NoteChange(())
        return True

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

    def OweReaders(self):
        """Of the files whose unsaved text has come to look different to others."""
        mgr = self._fMgr
        for loc, buffer in mgr.fCacheMgr.fBuffers.items():
            if not buffer.fLooksDifferent and not mgr.fInfoCache._GetPerFile(loc, True).LooksTheSame():
                buffer.fLooksDifferent = True
                mgr.fFactVault.NoteEdited(loc)
                self.NoteChange([loc])
                # From now on its scans know what they rest on.
                mgr.fSweepPlanner.AddScopesToSecondaryQueue([namefacts.WildcardScope(loc)], False)

    def FindTeachers(self, scopes):
        """Whoever has taught these scopes and must be scanned again. What it had taught is hidden until then."""
        mgr = self._fMgr
        marked = mgr.fInfoCache._fCrossFileData._fNeedsScanInfoKeyByForLoc
        keys = [key for scope in (scopes if marked else ()) for key in marked.get(scope.loc, {}).get(scope, ())]
        teachers = {key.scanned_scope for key in keys if key.scan_name == mgr.fDerivedScanName}
        return sorted(teachers, key=lambda scope: (scope.loc, scope.name))

    def QueueOwed(self):
        """For when the queues are dry and all is written. Scans that read unsaved text stay owed until it is saved."""
        mgr, vault, buffers = self._fMgr, self._fMgr.fFactVault, self._fMgr.fCacheMgr.fBuffers
        if self._fVersionSeen == (version := vault.GetVersion()) or self._fRounds == kMaxRounds:
            return
        owed = {why: scope for why, scope in vault.GetOwed().items()
                if mgr.fAnalysisFactory.IsOwnFile(scope.loc) and not (why[0] is scope.loc and scope.loc in buffers)}
        tried, self._fTried = self._fTried, set(owed)
        gone = {loc for loc in {scope.loc for scope in owed.values()} if loc not in buffers and not loc.DoesResourceExist()}
        if fresh := {owed[why] for why in owed.keys() - tried if owed[why].loc not in gone}:
            self._fRounds += 1
            mgr.fSweepPlanner.ClearLastScanInfo({scope.loc for scope in fresh})  # one that ran a moment ago would be skipped
            mgr.fSweepPlanner.AddScopesToSecondaryQueue(sorted(fresh, key=lambda scope: (scope.loc, scope.name)), False)
        else:
            self._fVersionSeen = version
        if gone:
            vault.ClearInfoForFiles(gone)
        if learned_no_more := [why for why in owed.keys() & tried if len(why) > 2 and self._IsPresent(owed[why].loc)]:
            vault.ForgetLostRecords(learned_no_more)

    def _IsPresent(self, loc):
        """Whether what we have scanned is the file as it is now. Another process may have noticed a change before us."""
        return self._fMgr.fInfoCache.GetDiskModTimeUsed(loc) == loc.GetLastModificationTime()
