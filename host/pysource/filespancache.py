"""The logical lines of a file as it lies on disk. Rows count from 0."""
from pysource import _quickreach, blockcontentstash, manager, stmtspan
from vexabase import location
from vexabase.destroyable import CDestroyable


class CFileStmtSpanCache(CDestroyable):
    """"modified" (cache, delta) is for those that follow a buffer: a file's lines are read once."""

    def __init__(self, loc):
        super().__init__(("modified",))
        self.fLocation = loc
        self.fText = ""
        self.fReadError = None  # why a file that exists has no text
        self.fMatchedDiskMTime = 0.0
        self._fLogicalList = None

    def Update(self):
        """Reads the file, unless that is done. False when there is none, or it can't be read now."""
        if self._fLogicalList is None:
            mgr = manager.GetAnalysisMgr()
            self.fMatchedDiskMTime = mgr.fSavableMgr.GetLastModTime(self.fLocation)  # first: the text may be newer
            if not self.fMatchedDiskMTime:
                return False
            try:
                self.SetText(mgr.fAnalysisFactory.ReadText(self.fLocation))
            except (OSError, ValueError) as error:
                if location.IsOutOfReach(error):
                    mgr.fSavableMgr.NoteUnread(self.fLocation)
                    return False
                self.fReadError = error.with_traceback(None)
                self.SetText("")
        return True

    def SetText(self, text):
        self.fText = text
        self._fLogicalList = lines = stmtspan.LogicalsForText(text + "\n")
        finder = blockcontentstash.CChangeFinder(lines)
        finder.FindChanges(list(lines), [])  # gives them their scope names
        finder.destroy()

    def _IndexForLineno(self, lineno):
        return _quickreach.IndexForLineno(self._fLogicalList, lineno)

    def GetEOLBlindChecksum(self):
        """This host goes by the times of files alone."""

    def SaveWordsToDb(self):
        """This host keeps no index of words."""
