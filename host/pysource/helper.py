"""The helper process, which takes whole-file scans off the editor's: both ends of it.

It opens the same workspace on the same database. Over pipes of their own it is sent URLs, one a line, and sends each back
once that file is stored. The records themselves arrive through the database.
"""
import collections
import contextlib
import json
import math
import os
import select
import subprocess
import sys

import config
from pysource import namefacts
from vexabase import location, sundries
from vexabase.destroyable import CDestroyable

kRequestsInFlight = 8  # few enough to fit into a pipe, so that sending never blocks
kBackgroundPriority = 2


class CHelperProcess(CDestroyable):
    """The editor's end. To the scan planner it is both the proxy that takes requests and the source of reports."""

    def __init__(self, mgr, python):
        super().__init__(("scan-queue-locs-added", "scan-queue-locs-removed", "primary-scans-completed"))
        self.fHelperCallbackObj = self
        self._fMgr = mgr
        self._fWaiting = collections.OrderedDict()  # as a set of locations
        self._fInFlight = collections.deque()
        self._fAnswered = set()  # and not yet handed to the planner
        self._fUnread = b""
        self._Start([mgr.fPyConfig.fProjectDir, mgr.fFactVault.fPath, mgr.fPyConfig.fPythonPathDirs, python])
        mgr.fHelperProcessProxy = mgr._fHelperProcessSupport = self
        mgr.fSweepPlanner._UpdateForHelperProcess()

    def _Start(self, workspace_args):
        (requests, self._fRequests), (self._fReplies, replies) = os.pipe(), os.pipe()
        try:
            self.fProcess = subprocess.Popen(
                [sys.executable, "-P", "-m", __name__, json.dumps([requests, replies, workspace_args])],
                env={"PROGRAMS_PATH": os.environ.get("PYTHONPATH", ""), **os.environ, "PYTHONPATH": config.kPackagesDir,
                     "VEXA_TYPESHED": self._fMgr.fPyConfig.fTypeshedDir},
                cwd=os.sep, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, pass_fds=(requests, replies),
                start_new_session=True)  # an interrupt at the terminal is for the editor, with which this ends
        finally:
            os.close(requests)
            os.close(replies)

    def _destroy_impl(self):
        if self._fMgr.fHelperProcessProxy is self:
            self._End()

    def _End(self):
        os.close(self._fRequests)
        self.fProcess.kill()  # whatever it was writing is rolled back
        self.fProcess.wait()
        os.close(self._fReplies)
        self._fMgr.fHelperProcessProxy = self._fMgr._fHelperProcessSupport = None
        self._fWaiting.clear()
        self._fInFlight.clear()

    def AddPairsToPrimaryQueue(self, pairs, first, callback=None):
        for loc, _ in reversed(pairs) if first else pairs:
            if loc not in self._fInFlight:
                self._fWaiting[loc] = None
                if first:
                    self._fWaiting.move_to_end(loc, last=False)
        self._Send()

    def FlushQueue(self, callback=None):
        self._fWaiting.clear()

    def OwesReplies(self):
        return bool(self._fInFlight)

    def TakeReplies(self, patience):
        if not self._fInFlight or not select.select([self._fReplies], [], [], patience)[0]:
            return
        received = os.read(self._fReplies, 65536)
        *replies, self._fUnread = (self._fUnread + received).split(b"\n")
        answered = [self._fInFlight.popleft() for _ in replies]
        self._Send()
        self._fMgr.fFactVault.NoticeOthers()
        self._Report(answered)
        if not received or not self._fMgr.fFactVault.IsShared():  # it has died, as would another, or scans in vain
            self._End()
            self._fMgr.fSweepPlanner._UpdateForHelperProcess()
        if not self._fInFlight:
            self._HandOver()

    def _Send(self):
        while self._fWaiting and len(self._fInFlight) < kRequestsInFlight:
            loc = self._fWaiting.popitem(last=False)[0]
            self._fInFlight.append(loc)
            with contextlib.suppress(BrokenPipeError):  # shows when its replies end
                os.write(self._fRequests, json.dumps(loc.fUrl).encode() + b"\n")

    def _Report(self, answered):
        self._fAnswered.update(answered)
        stubs = [stub for loc in answered for stub in self._fMgr.fAnalysisFactory.GetSecondaryLocations(loc)]
        if stubs:
            self._fMgr.fSweepPlanner.AddScopesToPrimaryQueue([namefacts.WildcardScope(stub) for stub in stubs])
        self.emit("primary-scans-completed", self, answered)
        self.emit("scan-queue-locs-removed", self, answered)

    def _HandOver(self):
        """The planner's check finds each file done, and queues its imports and its derived scan; or it scans the file."""
        planner, scopes = self._fMgr.fSweepPlanner, [namefacts.WildcardScope(loc) for loc in sorted(self._fAnswered)]
        self._fAnswered.clear()
        planner._fScanQueue.AddScanScopes(scopes, self._fMgr.fPrimaryScanName, kBackgroundPriority, True)
        planner._ScheduleIdle()


# ---- the helper's end

def Serve(requests, replies, workspace_args):
    """Ends with its input. It never runs the main loop."""
    from pysource.workspace import CWorkspace
    with CWorkspace(*workspace_args) as workspace, open(requests, "rb") as requests, contextlib.suppress(BrokenPipeError):
        for request in requests:
            try:
                _ScanAndStore(workspace, location.CreateFromUrl(json.loads(request)))
                if not workspace.fManager.fFactVault.IsShared():
                    return  # the editor would wait for each file, and then scan it all the same
            except Exception:
                sundries.LogException()
            workspace.fManager.fInfoCache.Clear()
            os.write(replies, request)


def _ScanAndStore(workspace, loc):
    from pysource import blockreader
    mgr = workspace.fManager
    mgr.fFactVault.NoticeOthers()
    if loc.DoesResourceExist() and not mgr.fAnalysisFactory.IsListed(loc):  # else what it gives wouldn't be stored
        workspace._NoticeChangedFolders()
    if mgr.IsPrimaryScanDone(loc):
        return
    scanner = blockreader.CWholeFilePrimaryScanner(loc, mgr.fPrimaryScanName)
    try:
        scanner.Scan(math.inf)
    finally:
        scanner.destroy()
    mgr.WriteEverything()


if __name__ == "__main__":
    Serve(*json.loads(sys.argv[1]))
