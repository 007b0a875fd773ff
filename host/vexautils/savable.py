"""Documents that can be saved, and the times of their files."""
import contextlib

from vexabase.destroyable import CDestroyable


class CSavable(CDestroyable):
    """A document. "save-point" (document, not_modified) says that it now equals its file, or no longer does."""

    def __init__(self, loc, signals=()):
        super().__init__(("save-point", *signals))
        self.fLocation = loc
        self._fModTime = 0.0

    def _GetInitialReadCompleted(self):
        return True

    def _GetLastKnownModTime(self):
        return self._fModTime

    def LeaveSavePoint(self):
        self.emit("save-point", self, False)

    def ReachSavePoint(self, mtime):
        self._fModTime = mtime
        self.emit("save-point", self, True)


class CSavableMgr(CDestroyable):
    """Tells everybody the times of files, and remembers the first that it told of each: those are the watched files.

    "external-files-changed" (manager, {location: (old time, new time)})
    """

    def __init__(self):
        super().__init__(("external-files-changed",))
        self._fTimesTold = {}
        self._fToldOtherwise = set()  # a missing file may come, be read and go again before anybody compares
        self._fTimesHeld = None

    @contextlib.contextmanager
    def HoldingTimes(self):
        """For a moment in which the same files are asked for again and again: each is looked at once."""
        self._fTimesHeld = {}
        try:
            yield
        finally:
            self._fTimesHeld = None

    def GetLastModTime(self, loc):
        held = {} if self._fTimesHeld is None else self._fTimesHeld
        if loc not in held:
            held[loc] = loc.GetLastModificationTime()
            if self._fTimesTold.setdefault(loc, held[loc]) != held[loc]:
                self._fToldOtherwise.add(loc)
        return held[loc]

    def IsNoticed(self, loc, time):
        """Whether the file still is of this time, and any change that led to it was announced."""
        return time == self.GetLastModTime(loc) and loc not in self._fToldOtherwise

    def NoteUnread(self, loc):
        """It has to be read again, though its time may stay the same."""
        self._fToldOtherwise.add(loc)

    def GetLastModTimes(self, locations, wait=True):
        return [self.GetLastModTime(loc) for loc in locations]

    def GetWatchedLocs(self):
        return list(self._fTimesTold)

    def RenewModTime(self, loc):
        """The present time, for one who goes on to announce the change."""
        self._fToldOtherwise.discard(loc)
        mtime = self._fTimesTold[loc] = loc.GetLastModificationTime()
        return mtime

    def FindChanges(self, locations):
        """{location: (old time, new time)} for those of them that changed. The caller announces it."""
        told_otherwise = set(self._fToldOtherwise)
        times = {loc: (self._fTimesTold[loc], self.RenewModTime(loc)) for loc in locations if loc in self._fTimesTold}
        return {loc: (old, new) for loc, (old, new) in times.items() if old != new or loc in told_otherwise}

    def AnnounceChanges(self, changes):
        self.emit("external-files-changed", self, changes)

    def AddFileLocToWatch(self, loc):
        pass

    def RemoveLocToWatch(self, loc):
        pass

    def RemoveFileLocsToWatch(self, locations):
        pass
