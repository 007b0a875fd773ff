"""The scan coordinator in a workspace: what is scanned, when, and what must not get lost on the way."""
import gc
import io
import math
import os
import subprocess
import sys
import time
import types

import pytest

import config
from pysource import blockfacts, blockreader, sweepplanner
from pysource.namefacts import NormalizedScope
from pysource.sweepplanner import CScanItem
from vexabase import location, timeout
from vexabase.destroyable import CDestroyable

PRIMARY, DERIVED = ":primary", ":derived"
STR = ("instance", "builtins", "str")


class Project:
    """An open workspace. A scope is written "main:f|0|", a whole file "main:*"."""

    def __init__(self, workspace):
        self.w, self.mgr, self.planner = workspace, workspace.fManager, workspace.fManager.fSweepPlanner
        self.scans = []  # an item for each slice: a scan may need several
        self.finished_before = dict(self.planner._fScanTripleCompletedCount)
        sweepplanner._DbgSetScanHook(self.scans.append)

    def scope(self, text):
        module, _, name = text.partition(":")
        return NormalizedScope(self.w.Location(module + ".py"), name)

    def names(self, text):
        facts = self.mgr.fInfoCache.GetBlockFacts(self.scope(text))
        return {*facts.type_equivs, *(facts.inst_type_equivs or ())} if facts else set()

    def ran(self, text, scan_name=PRIMARY):
        scan = self.scope(text), scan_name
        return self.planner._fScanTripleCompletedCount.get(scan, 0) - self.finished_before.get(scan, 0)

    def begin(self, text, scan_name=PRIMARY):
        """Queues a scan and gives it one slice without any time."""
        self.planner._fScanQueue.AddScanScopes([self.scope(text)], scan_name, 1)
        self.planner._DoSingleScan(CScanItem(self.scope(text), scan_name, 1), 0.0)
        self.planner._ScheduleIdle()


@pytest.fixture
def project(open_workspace):
    def open_project(scan=True, **modules):
        return Project(open_workspace({name + ".py": text for name, text in modules.items()}, scan))

    yield open_project
    sweepplanner._DbgSetScanHook(None)


class Scanners(list):
    """Stands in for a class of scanners. Its scanners answer with their `state`."""

    class Scanner(CDestroyable):
        def __init__(self, state):
            super().__init__(("scan-state-changed",))
            self.state, self.needs, self.told = state, set(), []

        def Scan(self, end_time):
            return self.state

        def GetNeedsScanLocs(self):
            return self.needs

        def DependsOnLocs(self, locs, own_loc):
            return not self.needs.isdisjoint(locs)

        def FilterNeedsScan(self, scans):
            self.told.append(scans)
            return set()

    def __init__(self, monkeypatch, name, state):
        self.state = state
        monkeypatch.setattr(blockreader, name, self)

    def __call__(self, *args, **keywords):
        self.append(self.Scanner(self.state))
        return self[-1]


# ---- what is scanned

@pytest.mark.parametrize("records, names", [
    (b":pos.path;:Ap;:n3", {"os.path"}),
    (b":fa.b c", {"a.b.c", "a.b", "a"}),
    (b":fa.b *", {"a.b"}),
    (b":f.. x;:f.pkg y", {"..x", ".pkg.y", ".pkg"}),
])
def test_modules_that_imports_ask_for(records, names):
    assert sweepplanner.ImportNamesToQueue([records]) == names


def test_imports_are_followed_round_a_circle_once(project):
    p = project(scan=False, a="import b\n", b="def f():\n    import c\n", c="import a\n", unused="")
    p.planner.AddScopesToPrimaryQueue([p.scope("a:*")])
    p.w.Settle()
    assert [p.ran(name + ":*") for name in ("a", "b", "c", "unused")] == [1, 1, 1, 0]


def test_checking_an_unchanged_file_spares_its_derived_scans(project):
    p = project(main="def f(): pass\n")
    p.planner.AddScopesToSecondaryQueue([p.scope("main:f|0|")])
    p.planner.AddScopesToPrimaryQueue([p.scope("main:*"), p.scope("gone:*")])
    p.w.Settle()
    assert {scan[:2] for scan in p.scans} == {(p.scope("main:f|0|"), DERIVED)}


def test_a_recent_scan_is_repeated_only_when_it_is_known_to_be_stale(project):
    p = project(main="def f(): pass\n")
    f = p.scope("main:f|0|")
    for _ in range(2):
        p.planner.AddScopesToSecondaryQueue([f])
        p.w.Settle()
    assert p.ran("main:f|0|", DERIVED) == 1
    p.mgr.fInfoCache.emit("needs-scan-added", p.mgr.fInfoCache, {(f, DERIVED)}, None)
    p.w.Settle()
    assert p.ran("main:f|0|", DERIVED) == 2
    p.planner.AddScopesToSecondaryQueue([p.scope("main:*")])  # it will stand for the stale one
    p.mgr.fInfoCache.emit("needs-scan-added", p.mgr.fInfoCache, {(f, DERIVED)}, None)
    p.w.Settle()
    assert p.ran("main:*", DERIVED) == 1


def test_a_large_request_is_resolved_in_idle_time_and_can_be_flushed(project):
    p = project(scan=False, last="x = 1\n")
    files = [p.w.Location(f"{i}.txt") for i in range(2000)] + [p.w.Location("last.py")]
    p.planner.AddParseablesToQueue(files)
    assert not p.planner.QueuesEmpty() and not p.planner.LocationInScanQueues(files[-1])
    p.planner.FlushQueue()
    assert p.planner.QueuesEmpty()
    p.planner.AddParseablesToQueue(files)
    p.w.Settle()
    assert "x" in p.names("last:")


def test_refinement_is_counted_by_the_scanned_scope_and_limited_by_the_described_one(project):
    p = project(scan=False)
    policy, stats = sweepplanner._CDerivedRefinementPolicy(), {}
    instance, function = (blockfacts.CBlockFactsKey(p.scope(text), DERIVED, p.scope("user:")) for text in ("lib:C|0|:", "lib:f|0|"))
    sweepplanner._DbgSetRefineStats(stats)
    answers = [policy.AllowMark(key) for key in (instance, function, instance, instance)]
    sweepplanner._DbgSetRefineStats(None)
    assert answers == [True, False, True, False]
    denied = {(p.scope("user:"), DERIVED)}
    assert stats == {"allow-instance": 2, "deny-other": 1, "deny-instance": 1, "deny-pairs-other": denied,
                     "deny-pairs-instance": denied, "deny-inst-scopes": {"C|0|:": 1}}


def test_argument_refreshes_are_bounded_until_the_described_file_changes(project):
    p = project(scan=False)
    policy = sweepplanner._CDerivedRefinementPolicy()
    key = types.SimpleNamespace(for_scope=p.scope("lib:f|0|"), scan_name="any", scanned_scope=p.scope("user:"))
    assert [policy.AllowArgRefresh(key) for _ in range(5)] == [True] * 4 + [False]
    for changed, allowed in (("user.py", False), ("lib.py", True)):
        policy.ClearForLoc(p.w.Location(changed))
        assert policy.AllowArgRefresh(key) is allowed


# ---- the main loop

def test_a_burst_is_announced_and_keeps_the_collector_off(project):
    p = project(scan=False, main="x = 1\n")
    said = []
    for signal in ("scheduled", "end"):
        p.planner.connect(signal, said.append, signal)
    sweepplanner._DbgSetScanHook(lambda scan: said.append(gc.isenabled()))
    p.planner.SuspendIdleScans()
    p.planner.AddScopesToPrimaryQueue([p.scope("main:*")], first=False)
    p.w.Step()
    assert (said, p.planner.GetStatus()) == ([], ([(PRIMARY, 2, 1)], 0))
    p.planner.ResumeIdleScans()
    p.w.Settle()
    assert (said[0], said[-1], True in said, gc.isenabled()) == ("scheduled", "end", False, True)


def test_a_slice_without_work_asks_for_no_other(project):
    p, scheduled = project(main="x = 1\n"), []
    p.planner.connect("scheduled", lambda *args: scheduled.append(args))
    assert not p.planner._CB_DoIdleAnalysis() and not scheduled


def test_what_is_known_of_a_scope_is_no_work_for_the_collector(project):
    p = project(main="x = 1\n")
    p.w.Edit("main.py", "".join(f"def f{n}(a):\n    b = len(a)\n" for n in range(2000)))
    p.w.Save("main.py")
    gc.collect()
    before = len(gc.get_objects())
    p.w.Settle()
    gc.collect()
    assert p.mgr.fInfoCache.GetBlockFacts(p.scope("main:f1999|0|")).GetInfoBytes("b")
    assert len(gc.get_objects()) - before < 2000


def test_a_long_burst_collects_between_slices_and_leaves_a_disabled_collector_alone(project):
    p = project(scan=False)
    stats, interval = {}, sweepplanner.SetGcCollectIntervalDuringScans(1e-9)
    sweepplanner._DbgSetRefineStats(stats)
    try:
        for enabled in (False, True):
            (gc.enable if enabled else gc.disable)()
            p.planner._SuppressGc()
            time.sleep(0.001)
            p.planner._MaybePeriodicGcCollect()
            p.planner.FlushQueue()
            assert (gc.isenabled(), stats.get("gc-collects", 0)) == (enabled, enabled)
    finally:
        gc.enable()
        sweepplanner.SetGcCollectIntervalDuringScans(interval)
        sweepplanner._DbgSetRefineStats(None)


def test_the_status_is_reported_until_it_has_shown_empty_queues(project):
    p = project(main="")
    said = []
    p.planner.connect("scan-status-update", lambda planner, status: said.append(status))
    p.planner.AddScopesToSecondaryQueue([p.scope("main:")])
    assert p.planner._CB_UpdateStatus()
    p.planner.RemoveLocationsFromQueue([p.w.Location("main.py")])
    assert not p.planner._CB_UpdateStatus()
    assert said == [([(DERIVED, 1, 1)], 0), ([], 0)]


def test_the_log_tells_what_became_of_each_item(project, tmp_path):
    (tmp_path / "notes.txt").write_text("x = 1\n")
    p = project(main="#\n")
    p.planner.fLog.SetOutputFile(log := io.StringIO())
    notes = NormalizedScope(p.w.Location("notes.txt"), "*")
    p.w.Edit("main.py", "# edited\nx = 1\n")
    for _ in range(2):
        p.planner.AddScopesToPrimaryQueue([p.scope("main:"), notes])
        p.w.Settle()
    for line in (f"Removing scan because not python: {(notes.loc, '*', PRIMARY)!r}", "Skipping scan because last scan is too recent",
                 f"finished primary scope scan: scope='', file={p.w.Location('main.py')!r}, saved=2", "_CScanQueue contents:"):
        assert line in log.getvalue()


def test_a_failing_scan_is_given_up_until_its_file_changes(project, capsys):
    p = project(bad="# 1\n", good="# 1\n")

    def hook(scan):
        if scan.scope.loc is p.w.Location("bad.py"):
            p.scans.append(scan)
            raise OSError("on purpose")

    sweepplanner._DbgSetScanHook(hook)
    for attempt in (1, 2):
        for name in ("bad.py", "good.py"):
            p.w.Edit(name, f"#\nx{attempt} = 1\n" + "#" * attempt)
            p.w.Save(name)
        while p.w.Step() and timeout.HasIdleCallbacks():  # Settle would start the loop again by itself
            pass
        assert ([scan[:2] for scan in p.scans].count((p.scope("bad:*"), PRIMARY)), f"x{attempt}" in p.names("good:")) == (3 * attempt, True)
    assert "after 3 failures" in capsys.readouterr().out


def test_statistics_of_requests_and_runs(tmp_path, database):
    (tmp_path / "main.py").write_text("x = 1\n")
    program = f"""if 1:
        from pysource import sweepplanner, workspace
        with workspace.CWorkspace({str(tmp_path)!r}, {str(database)!r}) as w:
            w.Scan(); w.Settle()
            sweepplanner._DbgReportDerived("t", w.fManager.fSweepPlanner)"""
    said = subprocess.run([sys.executable, "-c", program], env={**os.environ, "VEXA_TEST_DERIVED_SCAN_STATS": "0"},
                          capture_output=True, text=True, check=True).stdout
    assert "RUNS[t] :derived      1 scans      1 runs   1x:1\n" in said
    assert "QUEUED[t] after-file-primary              1 queued of " in said


# ---- unfinished scans

@pytest.mark.parametrize("text, scan_name, scanner_class", [
    ("main:*", PRIMARY, "CWholeFilePrimaryScanner"), ("main:", PRIMARY, "CSingleScopePrimaryScanner"),
    ("main:*", DERIVED, "CWholeFileSecondaryScanner"), ("main:", DERIVED, "CSingleScopeSecondaryScanner")])
def test_a_scanner_lives_no_longer_than_its_text(project, monkeypatch, tmp_path, text, scan_name, scanner_class):
    p = project(main="x = 1\n", other="", unused="")
    scanners, unused = Scanners(monkeypatch, scanner_class, blockreader.kTimedOut), p.w.Location("unused.py")
    changes = [lambda: ((tmp_path / "main.py").write_text("x = 2\n"), p.w.Refresh()), p.planner.FlushQueue,
               lambda: p.w.Edit("main.py", "x = 3\n")]
    if scan_name == PRIMARY:            # it may have read the lines of any, unless it is told whose have gone
        changes.insert(0, lambda: p.mgr.fCacheMgr.GetAnalysis(unused, True).emit("etherealized"))
    for change in changes:
        p.mgr.fSweepPlanner.TryToScanNow(p.scope("main:"), [PRIMARY] * (scan_name == DERIVED), math.inf)
        p.begin(text, scan_name)
        p.w.Edit("other.py", f"y = {len(scanners)}\n")
        p.mgr.fCacheMgr.GetAnalysis(unused, True)
        p.mgr.fCacheMgr.DropAnalysis(unused)
        assert not scanners[-1].destroyed()
        change()
        assert scanners[-1].destroyed()
    assert len(scanners) == len(changes)


@pytest.mark.parametrize("end", ["Save", "Close"])
def test_a_file_may_be_saved_or_closed_in_the_middle_of_a_scan(project, end):
    put = "def put(x):\n    x.mark = 1\n"
    p = project(kit=put, main="import kit\nclass Part: pass\npart = Part()\nkit.put(part)\npart.\n")
    p.w.Edit("kit.py", "pass\n")
    p.w.Settle()
    p.w.Edit("kit.py", put)
    p.begin("kit:put|0|")
    getattr(p.w, end)("kit.py")
    p.w.Settle()
    assert not p.planner._fScanFailureCounts and "mark" in p.w.Complete("main.py", 5, 5)


def test_a_file_that_is_scanned_whole_leaves_no_scan_of_a_scope_to_go_on_with_what_it_knew(project, tmp_path):
    p = project(main="import hub\nhub.box.extra = 1\nhub.box.other = 1\n", hub="", setter="import hub\n")
    p.begin("main:", DERIVED)
    p.planner.AddScopesToSecondaryQueue([p.scope("main:*")])
    p.w.Settle()
    (tmp_path / "setter.py").write_text("import hub\nclass Box: pass\nhub.box = Box()\nhub.box.\n")
    p.w.Refresh()
    p.w.Settle()
    assert {"extra", "other"} <= p.w.Complete("setter.py", 4, 8).keys()


def test_a_scan_waits_outside_the_queue_until_its_text_comes(project, monkeypatch):
    p = project(main="")
    scanners = Scanners(monkeypatch, "CWholeFilePrimaryScanner", blockreader.kWaitingForData)
    for _ in range(3):
        p.begin("main:*")
    (scanner,) = scanners
    assert (p.planner.GetStatus(), scanner.num_catchers("scan-state-changed")) == (([], 1), 1)

    scanner.state = blockreader.kFinishedScanning
    p.planner.ClearAllScanRecency()
    scanner.emit("scan-state-changed", scanner)
    p.w.Settle()
    assert scanner.destroyed() and not p.planner._fScannerWaiters


def test_a_derived_scan_is_held_for_the_files_it_needs_and_dropped_when_they_change(project, monkeypatch):
    p = project(main="", lib="")
    scanners = Scanners(monkeypatch, "CWholeFileSecondaryScanner", blockreader.kWaitingForScans)
    p.begin("main:*", DERIVED)
    assert p.planner.GetStatus().waiting_count == 0  # nothing that it needs is to come
    scanners[0].needs = {p.w.Location("lib.py")}
    p.planner.AddScopesToPrimaryQueue([p.scope("lib:*")])
    p.begin("main:*", DERIVED)
    assert not p.planner.LocationInScanQueues(p.w.Location("main.py"))
    p.planner._CSweepPlanner__CheckWholeFiles(math.inf)
    assert p.planner.LocationInSecondaryScanQueue(p.w.Location("main.py"))
    p.w.Edit("lib.py", "x = 1\n")
    assert scanners[0].destroyed()


def test_a_paused_derived_scan_hears_of_its_scopes_that_went_stale(project, monkeypatch):
    p = project(main="def f(): pass\n", other="")
    scanners = Scanners(monkeypatch, "CWholeFileSecondaryScanner", blockreader.kTimedOut)
    p.begin("main:*", DERIVED)
    own, foreign = (p.scope("main:f|0|"), DERIVED), (p.scope("other:"), DERIVED)
    p.mgr.fInfoCache.emit("needs-scan-added", p.mgr.fInfoCache, {own, foreign}, None)
    assert scanners[0].told == [{own}]
    assert p.planner.LocationInSecondaryScanQueue(p.w.Location("other.py"))


# ---- on demand

SHAPE = """\
class Shape:
    @property
    def size(self):
        return self._size
    @size.setter
    def size(self, size):
        self._size = size
    def move(self):
        self.place = 1
"""


def test_an_instance_is_built_from_every_method_without_queueing_any(project):
    p = project(scan=False, main=SHAPE)
    assert p.planner.TryToScanDictNow(None, None, {(p.scope("main:Shape|0|:"), PRIMARY)}, math.inf)
    assert {"_size", "place", "move"} <= p.names("main:Shape|0|:")
    assert p.planner.QueuesEmpty()


def test_an_instance_follows_the_edits_of_its_class(project):
    p = project(main="#\n" + SHAPE)
    for name in ("one", "two"):
        p.w.Edit("main.py", f"# {name}\n{SHAPE}    def {name}(self):\n        self.by_{name} = 1\n")
        p.w.Settle()
        assert {"_size", name, "by_" + name} <= p.names("main:Shape|0|:")


@pytest.mark.parametrize("source", ["", "def Only(size):\n    local = 1\n"])
def test_a_class_that_only_the_stub_has_gets_no_instance_in_the_source(project, tmp_path, source):
    (tmp_path / "main.pyi").write_text("class Only:\n    size: int\n")
    p = project(scan=False, main=source)
    for name in ("main.py", "main.pyi"):
        p.planner.TryToScanNow(NormalizedScope(p.w.Location(name), "Only|0|"), [PRIMARY], math.inf)
    instance = p.scope("main:Only|0|:")
    assert p.planner.BuildInstanceScopeNoScanning(instance, math.inf).does_not_exist
    p.planner.TryToScanNow(instance, None, math.inf)
    assert p.mgr.fInfoCache.GetPrimaryBlockFacts(instance).does_not_exist


def test_what_a_question_has_no_time_for_is_queued(project):
    p = project(scan=False, a="x = 1\n" * 500, b="y = 1\n")
    needed = {(p.scope(text), PRIMARY) for text in ("a:", "b:")}
    assert not p.planner.TryToScanDictNow(None, None, needed, time.time() - 1)
    assert not p.planner._fActiveScanNowPairs and not p.planner._fPendingScanNowPairs
    p.w.Settle()
    assert "x" in p.names("a:") and "y" in p.names("b:")


def test_a_scope_that_is_gone_has_nothing_to_scan(project):
    p = project(main="")
    assert p.planner.TryToScanNow(p.scope("main:gone|0|"), None, math.inf) is None


def test_a_scan_on_demand_is_followed_by_what_would_have_followed_the_queued_one(project, tmp_path):
    p = project(main="# 1\n", lib="def f(x):\n    x\n")
    p.w.Edit("main.py", "# 2\nimport lib\nlib.f('')\n")
    p.planner.TryToScanNow(p.scope("main:"), [PRIMARY], math.inf)
    p.w.Settle()
    assert (p.ran("main:"), p.w.Resolve("lib.py", 2, "x")) == (0, [STR])


# ---- remote locations

@pytest.fixture
def remote(project, monkeypatch):
    """The files "far" and "farther" count as remote. Only those in `ready` have been inspected."""

    class RemoteLocation(location.CLocalFileLocation):
        __slots__ = ()
        fInspectTime = property(lambda loc: float(loc in p.ready))

        def IsReady(self):
            return self in p.ready

    def inspected(name):
        p.ready.add(p.w.Location(name + ".py"))
        inspector.emit("now-tree-branch-ready", inspector, frozenset(p.ready))

    p = project(scan=False, far="import farther, near\nx = 1\n", farther="", near="")
    p.ready, p.inspected, inspector = set(), inspected, p.mgr.fLocationDataCache
    p.far, p.farther = p.w.Location("far.py"), p.w.Location("farther.py")
    p.far.__class__ = p.farther.__class__ = RemoteLocation
    monkeypatch.setattr(location, "IsAsyncInspectLocation", lambda loc: isinstance(loc, RemoteLocation))
    monkeypatch.setattr(type(inspector), "TreeBranchReady", lambda _, loc, inspect: loc.IsReady())
    return p


def run_idle_callbacks():  # Settle would start the scan loop again by itself
    while timeout.HasIdleCallbacks():
        timeout.RunOnce()


def test_a_remote_file_is_scanned_after_its_inspection_with_the_imports_that_are_ready(remote):
    p, ends = remote, set()
    p.planner.connect("end", ends.add, "end")
    p.planner.AddScopesToPrimaryQueue([p.scope("far:*")])
    run_idle_callbacks()
    assert (p.ran("far:*"), p.planner.GetStatus(), ends, gc.isenabled()) == (0, ([], 1), set(), True)
    p.inspected("far")
    run_idle_callbacks()
    assert ([p.ran(name + ":*") for name in ("far", "near", "farther")], ends) == ([1, 1, 0], {"end"})
    assert "x" in p.names("far:")


def test_scanning_resumes_however_soon_a_second_inspection_ends(remote):
    p = remote
    p.planner.AddScopesToPrimaryQueue([p.scope("near:*")])
    run_idle_callbacks()
    p.inspected("far")
    p.planner.SuspendIdleScans()
    p.planner.AddScopesToPrimaryQueue([p.scope("far:*")])
    run_idle_callbacks()
    p.ready.clear()
    assert p.planner._fScanQueue.First().scope is None
    p.planner.ResumeIdleScans()
    p.inspected("far")  # before the queue has said that the file left it
    run_idle_callbacks()
    assert p.ran("far:*") == 1


def test_times_of_remote_files_come_after_the_inspection_or_not_at_all(remote, monkeypatch, capsys):
    p, waits, answers = remote, [], []
    monkeypatch.setattr(location, "_WaitForInspectMultiple", lambda locs, callback, force: waits.append(callback))
    for _ in range(2):
        p.planner._CSweepPlanner__GetModtimes([p.far], answers.append)
    waits[0](abort=True)
    assert (answers, capsys.readouterr().out) == ([], f"Skipping modtime processing due to remote agent abort: {[p.far]}\n")
    p.inspected("far")
    waits[1](False)
    assert answers == [{p.far: p.far.GetLastModificationTime()}]


def test_nothing_is_scanned_while_remote_folders_are_being_listed(project):
    p = project(scan=False, main="")
    folders = p.mgr.fAnalysisFactory._fModFileCache
    folders.emit("suspend", folders)
    p.planner.AddScopesToPrimaryQueue([p.scope("main:*")])
    p.w.Step()
    assert not p.scans
    folders.emit("unsuspend", folders)
    run_idle_callbacks()
    assert p.ran("main:*") == 1


def test_a_stopped_server_is_heard_of(project, monkeypatch):
    servers = []
    for module, name in (("farlink", "CRemoteServerManager"), ("containers", "CContainerInspectorManager")):
        cls = type(name, (CDestroyable,), {})
        monkeypatch.setitem(sys.modules, "vexabase." + module, types.SimpleNamespace(**{name: cls}))
        servers.append(cls(("server-stopped",)))
    monkeypatch.setattr(config, "kAvailRemoteSupport", True)
    p = project(scan=False)
    for server in servers:
        p.planner._fRemoteLocationsReady.add(p.w.Location("far.py"))
        server.emit("server-stopped", server, "why")
        assert not p.planner._fRemoteLocationsReady


# ---- the helper process

class Helper(CDestroyable):
    def __init__(self):
        super().__init__(("scan-queue-locs-added", "scan-queue-locs-removed", "primary-scans-completed"))
        self.requests = []

    def AddPairsToPrimaryQueue(self, pairs, first, callback):
        self.requests.append((first, " ".join(os.path.basename(loc.fUrl) for loc, _ in pairs)))


def test_the_helper_gets_saved_whole_files_and_leaves_them_when_it_goes(project):
    p = project(scan=False, early="", a="", b="", c="", edited="")
    p.planner.SuspendIdleScans()
    p.w.Edit("edited.py", "x = 1\n")
    p.planner.AddScopesToPrimaryQueue([p.scope("early:*")])
    p.mgr.fHelperProcessProxy = helper = Helper()
    p.mgr._fHelperProcessSupport = types.SimpleNamespace(fHelperCallbackObj=helper)
    p.planner._UpdateForHelperProcess()
    for text, first in (("a:*", False), ("b:*", False), ("b:*", True), ("early:*", False), ("c:", True), ("edited:*", True)):
        p.planner.AddScopesToPrimaryQueue([p.scope(text)], first)
    timeout.RunOnce()
    assert helper.requests == [(True, "early.py b.py"), (False, "a.py")]

    helper.emit("scan-queue-locs-removed", helper, [p.w.Location("early.py")])
    p.mgr.fHelperProcessProxy = None
    p.planner._UpdateForHelperProcess()
    assert p.planner._fScanQueue.GetAllLocations() == {p.w.Location(name + ".py") for name in ("a", "b", "c", "edited")}


@pytest.mark.parametrize("scanned", ["main:f|0|", "main:*"])
def test_a_line_skipped_by_an_unfinished_scan_is_read_when_the_editing_moves_on(project, scanned):
    body = "".join(f"    v{i} = 1\n" for i in range(5))
    p = project(main="def f():\n" + body, other="")
    for slices in range(1, 25):
        p.w.Edit("main.py", f"def f():\n    typed{slices} = 1\n{body}")
        for _ in range(slices):
            p.begin(scanned)
        p.w.Edit("other.py", f"x = {slices}\n")
        p.w.Settle()
        assert f"typed{slices}" in p.names("main:f|0|")
