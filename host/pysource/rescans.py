"""The scans that the analysis can't know it needs.

It renews the facts that it holds. But where a scan had learned nothing, or the cache has forgotten what, only the
database knows that it read a file which has changed since. And what another process has taken out of the database, or
what went with a damaged one, isn't missed by anybody.
"""
from pysource import namefacts, readings
from vexabase import location

kMaxRounds = 20  # of owed scans without a change; some might undo each other


class CRescans:
    def __init__(self, mgr):
        self._fMgr = mgr
        # For what owed scans were queued that has neither been settled nor changed since: lost records, and pairs of a file
        # and its reader.
        self._fTried = set()
        self._fRounds = 0
        self._fVersionSeen = None  # of the database, when all that were owed had been queued
        self._fWrittenByOthers = set()
        self._fScannedForOthers = set()  # since the last change
        self._fLossesSeen = 0
        mgr.fFactVault.connect("external-db-contents-changed", lambda vault, locations: self._fWrittenByOthers.update(locations))

    def _NoteChange(self, locations):
        """Who reads these files again may learn something else now."""
        self._fTried = {what for what in self._fTried if what[0] not in locations}
        self._fScannedForOthers.clear()
        self._fRounds, self._fVersionSeen = 0, None

    def NoteModules(self, came_or_went):
        """With them, their package has changed to whoever imports from it."""
        self._NoteChange({location.CreateFromUrl(url) for loc in came_or_went for url in readings.GetTraces(loc)})
        self._fMgr.fFactVault.NoteModules(came_or_went)

    def QueueMisled(self):
        """For when imports may lead elsewhere. The database doesn't owe these: for another window nothing may have changed."""
        self._QueueDerived(map(namefacts.WildcardScope, self._fMgr.fFactVault.FindMisled()))

    def _QueueDerived(self, scopes):
        planner, scopes = self._fMgr.fSweepPlanner, sorted(scopes, key=lambda scope: (scope.loc, scope.name))
        planner.ClearLastScanInfo({scope.loc for scope in scopes})  # one that ran a moment ago would be skipped
        planner.AddScopesToSecondaryQueue(scopes, False)

    def QueueWhole(self, locations):
        self._NoteChange(locations)
        self._QueuePrimary(locations)

    def HasToStartOver(self):
        """Whether the database has given up what it held since the last call."""
        seen, self._fLossesSeen = self._fLossesSeen, self._fMgr.fFactVault.fLosses
        if self._fLossesSeen != seen:
            self._fMgr.fSweepPlanner.DropUnfinishedScans(None)  # they would end as done, without what they had saved so far
            self._fScannedForOthers.clear()  # what those scans stored is gone, too
        return self._fLossesSeen != seen

    def QueueUnscanned(self):
        """Files that another process took out of the database. Each only once, or two could keep each other busy."""
        written, self._fWrittenByOthers = self._fWrittenByOthers - self._fScannedForOthers, set()
        if unscanned := [loc for loc in sorted(written) if not self._fMgr.IsPrimaryScanDone(loc)]:
            self._fScannedForOthers.update(unscanned)
            self._QueuePrimary(unscanned)

    def _QueuePrimary(self, locations):
        self._fMgr.fSweepPlanner.ClearLastScanInfo(locations)
        self._fMgr.fSweepPlanner.AddScopesToPrimaryQueue([namefacts.WildcardScope(loc) for loc in locations])

    def OweReaders(self):
        """Of the files whose unsaved text has come to look different to others. Their own calls are scanned again, too."""
        mgr = self._fMgr
        for loc, buffer in mgr.fCacheMgr.fBuffers.items():
            if not buffer.fLooksDifferent and not mgr.fInfoCache._GetPerFile(loc, True).LooksTheSame():
                buffer.fLooksDifferent = True
                mgr.fFactVault.NoteEdited(loc)
                self._NoteChange([loc])
                # These may teach defs that are yet to be typed. Only scans of unsaved text note where they have looked in vain.
                mgr.fSweepPlanner.AddScopesToSecondaryQueue([namefacts.WildcardScope(loc)], False)

    def FindTeachers(self, scopes):
        """Whoever has taught these scopes and must be scanned again. What it had taught may be hidden until then."""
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
        lost_records, readers = vault.GetOwed()
        owed = lost_records | {(file, reader): namefacts.WildcardScope(reader) for file, reader in readers
                               if not (file is reader and reader in buffers)}
        owed = {what: scope for what, scope in owed.items() if mgr.fAnalysisFactory.IsOwnFile(scope.loc)}
        tried, self._fTried = self._fTried, set(owed)
        gone = {loc for loc in {scope.loc for scope in owed.values()} if loc not in buffers and not loc.DoesResourceExist()}
        if fresh := {owed[what] for what in owed.keys() - tried if owed[what].loc not in gone}:
            self._fRounds += 1
            self._QueueDerived(fresh)
        else:
            self._fVersionSeen = version
        if gone:
            vault.ClearInfoForFiles(gone)
        if not_learned_again := [key for key in lost_records.keys() & tried if self._IsPresent(lost_records[key].loc)]:
            vault.ForgetLostRecords(not_learned_again)

    def _IsPresent(self, loc):
        """Whether what we have scanned is the file as it is now. Another process may have noticed a change before us."""
        return self._fMgr.fInfoCache.GetDiskModTimeUsed(loc) == loc.GetLastModificationTime()
