"""The scan queue alone. A scan is written "a:f|0|/P2": the scan P of the scope f|0| of the file a, at priority 2."""
import collections
import random

import pytest

from pysource import sweepplanner
from pysource.namefacts import NormalizedScope
from pysource.sweepplanner import CScanItem
from vexabase import location, timeout
from vexabase.destroyable import CDestroyable


class Inspector(CDestroyable):
    """Files whose names begin with "far" are remote, and can be scanned only while they are in `ready`."""

    def __init__(self):
        super().__init__(("now-tree-branch-ready", "inspect-failed", "cleared"))
        self.ready = set()

    def TreeBranchReady(self, loc, inspect):
        return loc in self.ready

    def Finish(self, *names):
        self.ready.update(map(file, names))
        self.emit("now-tree-branch-ready", self, set(map(file, names)))


@pytest.fixture
def queue(monkeypatch):
    monkeypatch.setattr(location, "IsAsyncInspectLocation", lambda loc: loc.fUrl.startswith("test:far"))
    queue = sweepplanner._CScanQueue(Inspector())
    queue.SetScansToOrder({"P": 0, "D": 1})
    yield queue
    queue.destroy()
    assert not timeout.HasIdleCallbacks()


def file(name):
    return location.CreateFromUrl("test:" + name)


def item(text):
    name, _, scope = text[:-3].partition(":")
    return CScanItem(NormalizedScope(file(name), scope), text[-2], int(text[-1]))


def add(queue, text, check=False):
    return sum(queue.AddScanScopes([scope], scan_name, priority, check) for scope, scan_name, priority in map(item, text.split()))


def drain(queue):
    taken = []
    while (first := queue.First()).scope is not None:
        taken.append(f"{first.scope.loc.fUrl[5:]}:{first.scope.name}/{first.scan_name}{first.priority}")
        queue.ScanCompleted(first)
    return " ".join(taken)


@pytest.mark.parametrize("asked, taken", [
    ("a:/D2 b:/P2 c:/D1 d:/P1", "d:/P1 c:/D1 b:/P2 a:/D2"),
    ("b:C|0|:/P2 a:/P2 b:C|0|.m|0|/P2 b:C|0|/P2", "b:C|0|/P2 b:C|0|.m|0|/P2 b:C|0|:/P2 a:/P2"),
    ("a:/P2 b:/P1 a:/P1 a:/P2", "b:/P1 a:/P1"),
    ("a:f|0|/P2 a:g|0|/P1 a:*/P2 a:h|0|/P2 a:h|0|/D2", "a:g|0|/P1 a:*/P2 a:h|0|/D2"),
    ("a:*/P1 a:f|0|/P2 a:g|0|/P0", "a:g|0|/P0 a:*/P1"),
])
def test_order_of_scans(queue, asked, taken):
    add(queue, asked)
    assert drain(queue) == taken


@pytest.mark.parametrize("asked, taken", [
    ("x:/P1 shown:/P1 active:/P2 active:/D2", "active:/P1 shown:/P1 x:/P1 active:/D1"),
    ("x:/P0 active:/P0", "active:/P0 x:/P0"),
    ("active:f|0|/P1 active:*/P2", "active:*/P1"),
    ("active:f|0|/P2 active:*/P1", "active:*/P1"),
])
def test_what_the_user_sees_goes_first(queue, asked, taken):
    add(queue, asked)
    queue.UpdateForVisibleDocuments(file("active"), [file("shown"), file("idle")])
    assert drain(queue) == taken
    add(queue, "x:/P2 shown:/P2")
    assert drain(queue) == "shown:/P2 x:/P2"


def test_a_move_within_a_queue_brings_a_file_to_its_front(queue):
    add(queue, "a:/P1 a:f|0|/P1 b:/P1 c:/P1")
    own = queue._GetSingleQueue("P", 1)
    for name, scopes in ("b", None), ("a", ["f|0|"]), ("c", ["g|0|"]):
        queue._MoveScansBetweenQueues(file(name), scopes, own, own)
    assert drain(queue) == "a:/P1 a:f|0|/P1 b:/P1 c:/P1"


def test_the_books_agree_with_the_queues_whatever_happens(queue):
    pick = random.Random(1).choice
    for _ in range(3000):
        text = f"{pick('abc')}:{pick(['*', '', 'f|0|', 'g|0|', 'g|0|'])}/{pick('PD')}{pick('012')}"
        scan = item(text)
        pick([lambda: add(queue, text)] * 6 + [
            lambda: queue.RemoveScan(*scan),
            lambda: queue.RemoveScan(*scan[:2]),
            lambda: queue.RemoveAllForLocations([scan.scope.loc], {scan.scan_name}),
            lambda: queue.UpdateForVisibleDocuments(scan.scope.loc, [file(pick("abc"))]),
            lambda: queue.Empty() or queue.ScanCompleted(queue.First())])()

        queued = [(scope, single.fScanName, single.fPriority) for single in queue._fOrderedQueues
                  for _, scopes in single.fOrderedDict.items() for scope in scopes]
        booked = [(*pair, priority) for loc in queue.GetAllLocations() for pair, priority in queue.GetPendingDictForLoc(loc).items()]
        assert collections.Counter(queued) == collections.Counter(booked)
        assert queue._fPerScanNameCounts == {
            name: (len(locs), len(set(locs))) for name in "PD" if (locs := [scope.loc for scope, its, _ in queued if its == name])}


def test_what_was_queued_when_memory_ran_out_still_leaves(queue):
    _testcapi = pytest.importorskip("_testcapi")
    scans, failures = [item(text) for text in ("a:/P2", "a:f|0|/D2", "b:*/P2", "a:*/P2", "b:*/P1")], 0
    for step in range(15):
        for happens in queue.AddScanScopes, queue.RemoveScan:
            for scope, *how in scans:
                what = [scope] if happens == queue.AddScanScopes else scope
                _testcapi.set_nomemory(step, step + 1)  # so many allocations succeed before one fails
                try:
                    happens(what, *how)
                except MemoryError:
                    failures += 1
                finally:
                    _testcapi.remove_mem_hooks()
        for _ in scans:
            queue.First().scope and queue.ScanCompleted(queue.First())
        assert queue.First().scope is None and queue.Empty()
    assert failures


def test_a_scan_of_the_file_counts_for_each_of_its_scopes(queue):
    for text in ("a:*/P1", "a:*/P2", "a:f|0|/P1", "a:f|0|/D1"):
        queue.ScanCompleted(item(text))
    assert [queue.GetScanCount(item(text)) for text in ("a:f|0|/P0", "a:*/P0", "b:/P0")] == [3, 2, 0]


def test_files_to_check_come_in_batches_newest_first(queue):
    add(queue, " ".join(f"{i}:*/P2" for i in range(30)), check=True)
    assert queue.PopWholeFilesToCheck() == [(file(str(i)), 2) for i in range(29, 3, -1)]
    assert [len(queue.PopWholeFilesToCheck()), queue.PopWholeFilesToCheck()] == [4, None]


def test_a_remote_file_waits_for_its_inspection(queue):
    assert add(queue, "far:*/P0 near:/P2", check=True) + add(queue, "far:f|0|/D2 farther:/P1") == 1
    assert (queue.GetWaitingCount(), queue.LocationInQueue(file("far")), len(queue.GetAllLocations())) == (2, False, 3)
    assert (drain(queue), queue.Empty(), queue.Empty(False)) == ("near:/P2", False, True)
    queue.PopWholeFilesToCheck()

    assert queue.RemoveScan(item("farther:/P1").scope, "P")
    queue._fLocationDataCache.Finish("far", "farther")
    assert [loc for loc, _ in queue.PopWholeFilesToCheck()] == [file("far")]
    assert (drain(queue), queue.Empty()) == ("far:*/P0 far:f|0|/D2", True)


def test_a_remote_file_that_is_no_longer_ready_goes_back_with_its_check(queue):
    inspector = queue._fLocationDataCache
    inspector.Finish("far")
    add(queue, "far:*/P1", check=True)
    add(queue, "far:/D2 near:/D2")
    inspector.ready.clear()
    assert (drain(queue), queue.PopWholeFilesToCheck()) == ("near:/D2", [])
    inspector.Finish("far")
    assert (len(queue.PopWholeFilesToCheck()), drain(queue)) == (1, "far:*/P1 far:/D2")


def test_held_scans_return_in_an_order_that_owes_nothing_to_hashes(queue):
    for name in "dbeac":
        queue.AddItemWaitingForPrimaryScan(item(name + ":*/D2"), {file("x"), file("y" if name == "e" else "x")}, 10)
    queue.DiscardItemsWaitingForPrimaryScan([file("c"), file("y")])
    assert queue.ReleaseItemsWaitingForPrimaryScan([file("x")])
    assert drain(queue) == "a:*/D2 b:*/D2 d:*/D2"
    assert [queue.ReleaseExpiredItemsWaitingForPrimaryScan(now) for now in (9.9, 10)] == [False, True]
    assert (drain(queue), queue._fWaitingKeysByNeededLoc) == ("e:*/D2", {})


def test_comings_and_goings_are_announced_together(queue):
    said = []
    for signal in ("locations-added", "locations-removed"):
        queue.connect(signal, lambda _, locs, signal: said.append((signal, locs)), signal)
    add(queue, "stays:/P1 back:/P1 brief:/P1")
    queue.RemoveAllForLocations([file("brief")])
    timeout.RunOnce()
    queue.RemoveAllForLocations([file("back")])
    add(queue, "back:/D1")
    timeout.RunOnce()
    assert said == [("locations-added", {file("stays"), file("back"), file("brief")}), ("locations-removed", {file("brief")})]


def test_report(queue):
    add(queue, "a:/P1 a:f|0|/P1 b:/P1 c:/D1 far:/P1")
    queue.StartWaitingForData(item("c:/D1"))
    lines = []
    queue.PrintScanQueues(lines.append, limit=2)
    assert "".join(lines).splitlines() == [
        "_CScanQueue contents:",
        " Scan queue for P; priority=1 count=2", f"  {file('a')!r}", f"    {item('a:/P1').scope}", "    ...", "  ...",
        " Scan queue for D; priority=1 count=0", "  ...",
        "Waiting for 1 remote files to be inspected", f"  File: {file('far')!r}",
        "Waiting for remote on 1 scans", f"  Scan: {item('c:/D1')!r}"]
