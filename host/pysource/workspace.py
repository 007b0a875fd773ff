"""The front door: plays the editor that drives the analysis. It scans, edits, runs the main loop and asks.

    with CWorkspace("my/project") as w:
        w.Scan(); w.Settle()
        w.Complete("shop.py", 48, 9)

Paths are absolute or relative to the project's folder. Lines count from 1, columns from 0, in characters.
"""
import collections
import contextlib
import errno
import functools
import math
import os
import threading
import time

from cache import bufferstore
from pysource import factfile, folders, manager, namefacts, pyconfig, questions, rescans, sourcefiles, sweepplanner, symbols, utils
from vexabase import location, timeout

kSecondsForScans = 0.05  # that a question spends on what edits have left to be scanned
kMaxTeachers = 40  # for whose scans a question waits; there is no time for more of them
kSecondsForSave = 0.2  # in which it becomes known whether other files will see a difference
kMaxStalls = 100  # how often the scan loop may stop with work left, before Settle gives up
kSecondsForLock = 0.1  # that a pass waits for the database, while other processes write
kSecondsForHelper = 0.01  # that a pass with nothing else to do waits for it
kSecondsForFork = 1.0  # that a fork waits for other threads


def _Alone(operation):
    """Has other threads wait until it is done."""
    @functools.wraps(operation)
    def Call(*args, **keywords):
        lock, was_held = CWorkspace.fLock, CWorkspace.fLock._is_owned()
        try:
            with lock:
                return operation(*args, **keywords)
        finally:
            if lock._is_owned() and not was_held:  # an interrupt ended the wait for it, and `with` didn't get to know it
                lock.release()
    return Call


class CWorkspace:
    """One is open in a process at a time. Any thread may use it; who needs several steps undisturbed, or fManager, holds fLock.

    folder       the project; first on the import path
    database     path of the analysis database, which serves one version of Python; None: one in the user's cache; ":memory:":
                 nothing is kept
    python_path  more folders to import from, after the project and before the interpreter's own
    python       the interpreter whose version, standard library and installed packages count; None: the running one, but for
                 the version and packages of the environment that is active or lies in the project, or else those of python3
    helper       whether whole-file scans go to a second process
    """

    fLock = threading.RLock()  # of the process, as the analysis is, which does one thing at a time

    @_Alone
    def __init__(self, folder, database=None, python_path=(), python=None, helper=False):
        if manager.GetAnalysisMgr() is not None:
            raise RuntimeError("Another workspace is open in this process")
        py_config = pyconfig.CPyConfig(folder, python_path, python)
        self.fManager = manager.CAnalysisMgr(py_config, database and os.fspath(database))
        self._fProcess = os.getpid()
        self.fIncomplete = None  # why the last answer may lack something, whichever thread got it
        self._fFolder = py_config.fProjectDir
        self._fAliases = {os.path.abspath(given): real for given, real in zip(
            [folder, *python_path], [py_config.fProjectDir, *py_config.fPythonPathDirs]) if os.path.abspath(given) != real}
        self._fScannedDir = self._fFolder
        self._fProjectFiles = None  # those in there, listed when they are first needed
        self._fWasScanned = False
        self._fEdited = None  # the analysis object that holds the line being edited
        self._fRescans = rescans.CRescans(self.fManager)
        self._fSymbols = symbols.CSymbolIndex(self.fManager)
        self._fHelper = None
        if helper and self.fManager.fFactVault.fPath != factfile.kInMemory:
            self._StartHelper(python and os.fspath(python))

    def _StartHelper(self, python):
        from pysource import helper
        try:
            self._fHelper = helper.CHelperProcess(self.fManager, os.path.abspath(python) if python and os.sep in python else python)
        except BaseException:
            self.destroy()
            raise

    def __enter__(self):
        return self

    def __exit__(self, *exception):
        self.destroy()

    @_Alone
    def destroy(self):
        """Writes what is pending and ends everything. Unsaved edits are dropped."""
        if manager.GetAnalysisMgr() is not self.fManager:
            return
        if os.getpid() != self._fProcess:  # in a forked child, whose parent still has the helper and the database
            self.fManager.fHelperProcessProxy = None
            self.fManager.fFactVault.LeaveUnfinished()
            return self.fManager.destroy()
        try:
            if self._fHelper:
                self._fHelper.destroy()
            if self.fManager.WriteEverything() and self._fWasScanned and self.fManager.fFactVault.fPath != factfile.kInMemory:
                self._fSymbols.Store(self._GetProjectFiles())
            self._fSymbols.destroy()
        finally:
            self.fManager.destroy()

    @_Alone
    def Location(self, path):
        """The file's location, whether or not it exists."""
        self._CheckOpen()
        path = os.path.normpath(os.path.join(self._fFolder, path))
        for given, real in self._fAliases.items():
            if folders.IsWithin(path, given):
                return location.CreateFromFilename(real + path[len(given):])
        return location.CreateFromFilename(path)

    def _CheckOpen(self):
        if manager.GetAnalysisMgr() is not self.fManager:
            raise ValueError("The workspace is closed")

    def _GetProjectFiles(self):
        if self._fProjectFiles is None:
            self._fProjectFiles = self.fManager.fAnalysisFactory.GetProjectFiles(self._fScannedDir)
        return self._fProjectFiles

    # ---- the main loop

    @_Alone
    def Scan(self, folder=""):
        """Queues every Python file of the project, or of only a folder in it, and the builtins and typing."""
        self._fScannedDir = self.Location(folder).fFilename
        self.Refresh()
        if self._GetProjectFiles():  # or it may yet have to be mounted
            if gone := self.fManager.fFactVault.FindGone():  # while the project was closed
                self._fRescans.NoteModules(gone)
            self._fRescans.QueueMisled()
        self._fWasScanned = True
        self.fManager.fSweepPlanner._QueueBasicModules()
        self.fManager.fSweepPlanner.AddParseablesToQueue(self._GetProjectFiles())

    @_Alone
    def Step(self):
        """One pass of the main loop, which waits for nothing but the helper, and that for a moment; true while work remains."""
        self._RunOnce()
        if not self._IsBusy():
            self._Conclude(patience=0)
        return self._IsBusy() or self._fSymbols.StoreSome()

    def Settle(self):
        """Runs the main loop until no scan is queued, here or in the helper, and everything is written."""
        passes, run_next = self._SettleInPasses(), _Alone(next)
        while not run_next(passes, True):  # between them other threads have their turn
            pass

    def _SettleInPasses(self):
        planner, stalls, give_up = self.fManager.fSweepPlanner, 0, None
        while True:
            self._RunOnce()
            if timeout.HasIdleCallbacks() or (self._fHelper and self._fHelper.OwesReplies()):
                pass
            elif planner.QueuesEmpty():
                give_up = give_up or time.monotonic() + manager.kPatience
                if self._Conclude(kSecondsForLock) or max(time.monotonic(), self.fManager.fFactVault.fNextTry) > give_up:
                    give_up = None
                    if not self._IsBusy():
                        return
            else:  # scans are held for others that will never run, and needn't wait out their time
                stalls += not planner._fScanQueue.ReleaseExpiredItemsWaitingForPrimaryScan(math.inf)
                planner._ScheduleIdle()
                if stalls > kMaxStalls:
                    report = []
                    planner._fScanQueue.PrintScanQueues(report.append)
                    raise RuntimeError("\n".join(["Scanning makes no progress", *report]))
            yield

    def _IsBusy(self):
        return timeout.HasIdleCallbacks() or not self.fManager.fSweepPlanner.QueuesEmpty()

    def _RunOnce(self):
        self._CatchUp()
        if self.fManager.fFactVault.fMissesModules:  # scans that don't know them would have to run again
            self._NoticeChangedFolders()
        if self._fHelper:
            self._fHelper.TakeReplies(0 if timeout.HasIdleCallbacks() else kSecondsForHelper)
        with self.fManager.fFactVault.CommittingTogether(), self.fManager.fSavableMgr.HoldingTimes():
            timeout.RunOnce()
            self._fSymbols.StoreScanned()

    def _Conclude(self, patience):
        """When the queues are dry. True if all is written."""
        self._fRescans.OweReaders()
        if is_written := self.fManager.WriteEverything(patience):
            self._fRescans.QueueOwed()
        self._CatchUp()
        return is_written

    def _CatchUp(self):
        """What must not happen while the analysis is at work is done before it begins."""
        self._CheckOpen()
        mgr = self.fManager
        mgr.fCacheMgr.Trim(mgr.fScannerBodyStash)
        mgr.fInfoCache.Trim()
        mgr.fFactVault.NoticeOthers()
        has_to_start_over = self._fRescans.HasToStartOver()
        if self._fWasScanned:
            self._fRescans.QueueUnscanned()
            if has_to_start_over:
                mgr.fSweepPlanner.AddParseablesToQueue(self._GetProjectFiles())

    # ---- changes

    @_Alone
    def Edit(self, path, text):
        """The file's buffer now holds this text, unsaved. If a single line has changed in its place, it is the line being edited."""
        loc, mgr = self._GetSourceLocation(path), self.fManager
        if not isinstance(text, str):
            raise TypeError(f"The text of {loc.fFilename!r} must be a str, not {type(text).__name__}")
        mgr.fSweepPlanner._fScanQueue.UpdateForVisibleDocuments(loc, list(mgr.fCacheMgr.fBuffers))
        buffer = mgr.fCacheMgr.DoesCacheBufferExist(loc) or self._OpenBuffer(loc)
        buffer.fText = sourcefiles.NormalizeLineEnds(text.removeprefix("\ufeff"))
        analysis = mgr.fCacheMgr.GetAnalysis(loc, False)
        changed = analysis.Follow(buffer)
        self._MoveEditedLine(analysis)
        self._QueueEdited(loc, changed)  # the cache asks only for the scopes of which it had facts

    def _QueueEdited(self, loc, scope_names):
        """Ahead of a scan of the whole file, for which no question waits."""
        self.fManager.fSweepPlanner.AddScopesToPrimaryQueue(
            [namefacts.NormalizedScope(loc, name) for name in sorted(scope_names)], priority=sweepplanner.kTypingModulePriority)

    def _OpenBuffer(self, loc):
        mgr = self.fManager
        if self._fWasScanned and loc not in self._GetProjectFiles() and loc.DoesResourceExist():  # it may have come since
            self._NoticeChangedFolders(loc.fFilename)
        self._NoticeChangedFiles([loc])
        mgr.fCacheMgr.GetAnalysisForEditing(loc)
        mgr.fInfoCache.WriteToDatabase([loc])  # what a save has queued, or its readers would be scanned after a restart
        per_file = mgr.fInfoCache._GetPerFile(loc, True)  # while there is no buffer: with one, nothing stored would be read
        if per_file.LooksTheSame():  # as before the last save: all is known, and its queued scan would take in those of the edits
            mgr.fSweepPlanner._fScanQueue.RemoveScan(namefacts.WildcardScope(loc), mgr.fPrimaryScanName)
        elif mgr.IsPrimaryScanDone(loc):
            per_file.NoteSame(per_file.disk_mtime, per_file.disk_mtime)
        buffer = mgr.fCacheMgr.fBuffers[loc] = bufferstore.CBufferStore(loc)
        buffer.LeaveSavePoint()
        self._OutdateAnswers([loc])
        return buffer

    def _OutdateAnswers(self, locations):
        """For files of another text. Answers outlive the facts behind them, and the cache tells only of facts that it holds."""
        scopes = collections.defaultdict(set)
        for loc in locations:
            for scope in [namefacts.WildcardScope(loc), *self.fManager.fFactVault.FindTaught(loc)]:
                scopes[scope.loc].add(scope)
        self.fManager.fInfoCache._EmitScopesModified(dict(scopes))

    def _MoveEditedLine(self, analysis):
        if self._fEdited not in (None, analysis):
            left = self._fEdited.FindEditedScopes()
            self._fEdited.SetActiveEditLineno(-1)
            self._QueueEdited(self._fEdited.fLocation, left)
        self._fEdited = analysis

    @_Alone
    def Save(self, path):
        """Writes the file's buffer, if it has one, and drops it."""
        loc = self._GetSourceLocation(path)
        if buffer := self._GetBufferToEnd(loc):
            is_new = not os.path.exists(loc.fFilename)
            if is_new and folders.IsWithin(loc.fFilename, self._fFolder) and self.fManager.fAnalysisFactory.IsProjectAway():
                raise OSError(errno.ENODEV, "The project's file system isn't there", loc.fFilename)
            sourcefiles.WriteSource(loc.fFilename, buffer.fText)
            if is_new:
                self._NoticeChangedFolders(loc.fFilename)
            self._CloseBuffer(buffer)

    @_Alone
    def Close(self, path):
        """Drops the file's buffer, so that the file counts again."""
        loc = self._GetSourceLocation(path)
        if buffer := self._GetBufferToEnd(loc):
            # What is known of the buffer will count as known of the file, so it has to have the file's text first.
            with contextlib.suppress(OSError, ValueError):  # there may be none, or none any more
                self.Edit(path, self.fManager.fAnalysisFactory.ReadText(loc))
            self._CloseBuffer(buffer)

    def _GetBufferToEnd(self, loc):
        """None when there is only the file. If that was written behind the buffer, its readers have to read it again."""
        buffer = self.fManager.fCacheMgr.DoesCacheBufferExist(loc)
        if buffer is None and not loc.DoesResourceExist():
            raise _NoSuchFile(loc)
        if buffer and self.fManager.fSavableMgr.FindChanges([loc]):  # another process may have scanned it since
            self.fManager.fInfoCache._GetPerFile(loc, True).NoteDifference()
        return buffer

    def _CloseBuffer(self, buffer):
        """Its text is that of the file."""
        loc, mgr = buffer.fLocation, self.fManager
        if self._fEdited is mgr.fCacheMgr.GetAnalysis(loc, False):
            self._MoveEditedLine(None)
        per_file = mgr.fInfoCache._GetPerFile(loc, True)
        if per_file.LooksTheSame():
            mgr.fSweepPlanner.DoUrgentScans(time.time() + kSecondsForSave, [])
            if mgr.fSweepPlanner.LocationInPrimaryScanQueue(loc):
                per_file.NoteDifference()
        del mgr.fCacheMgr.fBuffers[loc]
        mgr.fCacheMgr.DropAnalysis(loc, may_have_changed=not per_file.LooksTheSame())
        buffer.ReachSavePoint(mgr.fSavableMgr.RenewModTime(loc))
        self._fRescans.QueueWhole([loc])  # single scopes never make a file count as scanned

    @_Alone
    def Refresh(self):
        """Notices what others changed: files written, made or deleted, and records in the database."""
        self._CatchUp()
        self._NoticeChangedFolders()
        if not self.fManager.fAnalysisFactory.IsProjectAway():  # or each file would be asked for in vain, which can take long
            self._NoticeChangedFiles(self.fManager.fSavableMgr.GetWatchedLocs())

    def _NoticeChangedFolders(self, new_file=None):
        """All of them, or at least those around a new file."""
        factory, vault = self.fManager.fAnalysisFactory, self.fManager.fFactVault
        if factory.IsProjectAway():
            return
        vault.NoticeOthers()
        vault.fMissesModules &= new_file is not None
        came_or_went, has_new_path = factory.RelistFolders(new_file), factory.fPyConfig.FindImportPath()
        if came_or_went or has_new_path:
            factory.ForgetAnswers()
            self.fManager.fDeduceCore.ClearAllCaches()  # it remembers imports that led nowhere, and doesn't listen
            factory.AnnounceImportResolution()
        before, self._fProjectFiles = self._fProjectFiles, None
        if not self._fWasScanned:
            return
        new = sorted(set(self._GetProjectFiles()).difference(before))
        if new or came_or_went or has_new_path:
            self._fRescans.QueueWhole(new)
            self._fRescans.NoteModules(came_or_went)  # which tells all who looked for the project's own
            # Whether a folder is a package decides where the files below it find others.
            packages = [loc for loc in came_or_went if loc.fName == "__init__.py" and factory.IsOwnFile(loc)]
            if has_new_path or packages or any(map(factory.IsSitePackagesModule, came_or_went)):
                self._fRescans.QueueMisled()

    def _NoticeChangedFiles(self, locations):
        mgr = self.fManager
        changes = mgr.fSavableMgr.FindChanges([loc for loc in locations if loc not in mgr.fCacheMgr.fBuffers])
        if not changes:
            return
        changed = sorted(changes)
        for loc in changed:
            mgr.fCacheMgr.DropAnalysis(loc)
        mgr.fSavableMgr.AnnounceChanges(changes)
        self._OutdateAnswers(changed)
        self._fRescans.QueueWhole(changed)  # the cache asks only for the files of which it holds something

    # ---- questions. They are answered at once, from what is known and what can be scanned in a question's time.

    def Resolve(self, path, line, expression):
        """What the expression, standing in that line, is: a sorted list of (kind, module, name)."""
        return self._Ask(path, line, lambda question: question.Resolve(expression))

    def Complete(self, path, line, column):
        """What can be typed there: a dict from name to domain words, not filtered by what is typed already."""
        return self._Ask(path, line, lambda question: question.Complete(column))

    @_Alone
    def Search(self, *fragments):
        """The project's symbols that match: a sorted list of (name, scope, path)."""
        self._CatchUp()
        self._MoveEditedLine(None)  # who searches has left it
        self.fManager.fSweepPlanner.DoUrgentScans(time.time() + kSecondsForScans, [], primary_only=True)
        self.fIncomplete = None if self.fManager.fSweepPlanner.QueuesEmpty() else "still-scanning"
        unwritten = [loc for loc in self.fManager.fCacheMgr.fBuffers
                     if folders.IsWithin(loc.fFilename, self._fFolder) and not os.path.exists(loc.fFilename)]
        return self._fSymbols.Search({*self._GetProjectFiles(), *unwritten}, fragments)  # both, while the project is away

    @_Alone
    def _Ask(self, path, line, answer):
        self._CatchUp()
        loc = self._GetSourceLocation(path)
        analysis = self.fManager.fCacheMgr.GetAnalysis(loc, True)
        if analysis is None:
            raise _NoSuchFile(loc)
        if analysis.fLogicalCache.fReadError:
            raise analysis.fLogicalCache.fReadError.with_traceback(None)
        self.fManager.fInfoCache._GetPerFile(loc, True)  # may open the database and have to wait, so before the time counts
        question = questions.CQuestion(self.fManager, analysis, line)
        if not analysis.IsBeingEditedAt(line - 1):
            self._MoveEditedLine(None)  # who asks elsewhere has left it
        give_up, missing = time.time() + kSecondsForScans, []
        # The name in a header changes at each key, and with it what all readers of the module may teach: that can wait.
        in_header = question.IsInHeader()
        while True:
            self.fManager.fSweepPlanner.DoUrgentScans(give_up, missing, primary_only=in_header)
            start = time.time()
            with question:
                found = answer(question)
            missed_before, missing = missing, self._fRescans.FindTeachers(question.fScopesSeen)
            takes_too_long = len(missing) > kMaxTeachers or 2 * time.time() - start > give_up  # to answer again
            if in_header or takes_too_long or missing in ([], missed_before):
                self.fIncomplete = question.fIncomplete
                return found

    def _GetSourceLocation(self, path):
        loc = self.Location(path)
        if not utils.IsPythonSource(loc):
            raise ValueError(f"Not a Python file: {loc.fFilename!r}")
        return loc


def _BeforeFork():
    """A child has only the thread that forks: what others do with the analysis and the database would never end there."""
    CWorkspace.fLock.acquire(timeout=kSecondsForFork)


def _AfterFork():
    if CWorkspace.fLock._is_owned():  # it came in time
        CWorkspace.fLock.release()


def _AfterForkInChild():
    _AfterFork() if CWorkspace.fLock._is_owned() else CWorkspace.fLock._at_fork_reinit()


os.register_at_fork(before=_BeforeFork, after_in_parent=_AfterFork, after_in_child=_AfterForkInChild)


def _NoSuchFile(loc):
    number = errno.EIO if loc.DoesResourceExist() else errno.ENOENT  # it may only be out of reach
    return OSError(number, os.strerror(number), loc.fFilename)
