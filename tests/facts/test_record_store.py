"""Records on their way to the database and back. They are made by hand: no scanner runs while the main loop doesn't."""
import os
import sys

import pytest

from pysource import blockfacts, factspacking, namefacts
from vexabase import timeout


class Session:
    """A workspace on the files a.py, b.py and c.py, with short ways to its records. A scope is written "a:f"."""

    def __init__(self, open_workspace, database):
        self._open = lambda files=(): open_workspace(files, scan=False, database=database)
        self.restart(dict.fromkeys(("a.py", "b.py", "c.py"), ""))

    def restart(self, files=()):
        self.workspace = self._open(files)
        self.cache, self.vault = self.workspace.fManager.fInfoCache, self.workspace.fManager.fFactVault
        self.store, self.index = self.cache._fSerializedStore, self.cache._fCrossFileData
        self.requests = set()
        self.cache.connect("needs-scan-added", lambda _, requests, priority: self.requests.update(requests))

    def loc(self, file):
        return self.workspace.Location(file + ".py")

    def entry(self, file):
        return self.cache._GetPerFile(self.loc(file), True)

    def scope(self, text):
        file, _, name = text.partition(":")
        return namefacts.NormalizedScope(self.loc(file), name + "|0|" if name not in ("", "*") else name)

    def key(self, about, scanned=None):
        return blockfacts.CBlockFactsKey(self.scope(about), ":derived" if scanned else ":primary", self.scope(scanned or about))

    def add(self, about, names, scanned=None, transient=False, seen=()):
        key = self.key(about, scanned)
        info = blockfacts.CBlockFacts(key, b"", self.cache.GetDiskMTime(key.for_scope.loc), False)
        info.type_equivs = dict.fromkeys(names.split(), b":n1")
        if scanned:
            info.MergeScopesSeen({key.scanned_scope, *map(self.scope, seen)}, transient)
        return self.cache.AddBlockFacts(info)

    def names(self, about):
        info = self.cache.GetBlockFacts(self.scope(about), False)
        return info and " ".join(sorted(info.type_equivs))

    def trim(self):
        self.cache._fMergedInfoCache.Clear()
        self.index.Trim(0)
        self.store.Trim(0)

    def watch(self, *operations):
        """A list that gets the name and the arguments of each call of these operations of the database."""
        calls = []
        for name in operations:
            def noted(*args, name=name, real=getattr(self.vault, name), **keywords):
                calls.append((name, *args))
                return real(*args, **keywords)
            setattr(self.vault, name, noted)
        return calls

    def change_on_disk(self, file):
        loc = self.loc(file)
        os.utime(loc.fFilename, (0, loc.GetLastModificationTime() + 10))
        self.workspace.Refresh()

    def edit(self, file):
        self.workspace._OpenBuffer(self.loc(file))


@pytest.fixture
def s(open_workspace, tmp_path):
    return Session(open_workspace, tmp_path / "own.db")


# ---- in memory

def test_groups_go_least_used_first_and_files_are_announced(s):
    values, heard = blockfacts._CKeyedUsageDictByLocScope(), []
    for signal in values.kSignals:
        values.connect(signal, lambda _, loc, signal=signal: heard.append((signal, loc)))
    for key in (s.key("a:f"), s.key("a:f", "b"), s.key("a:g"), s.key("b")):
        assert values.SetValue(key, "first") is None
    assert values.SetValue(s.key("b"), "second") == "first"
    assert (values.Length(), values.GetValueCount(s.scope("a:*"))) == (3, 3)
    values.GetValueForKey(s.key("a:g"))
    values.GetValueForKey(s.key("b"), move_to_first=False)
    assert [values.PopLastItem()[0] for _ in range(2)] == [s.scope("b"), s.scope("a:f")]
    assert (values.DiscardValueForKey(s.key("a:g", "b")), values.DiscardValueForKey(s.key("a:g"))) == (None, "first")
    a, b = s.loc("a"), s.loc("b")
    assert heard == [("loc-added", a), ("loc-added", b), ("loc-removed", b), ("loc-removed", a)]
    assert (values.Length(), values._fScopesForLoc) == (0, {})


def test_trimming_drops_only_what_the_database_has(s):
    store = blockfacts._CSerializedRecordStore(None, 4, 50)
    for name, to_write, mtime in [("kept", False, 5.0), ("written", False, 5.0), ("pending", True, 5.0), ("typed", False, -1.0)]:
        store.StoreSerializedRecord(blockfacts._SerializedRecord(s.key("a:" + name), b"", b"", b"", None, None, False, to_write, mtime))
    store.Trim()
    assert len(store.GetScopesForLoc(s.loc("a"))) == 3
    store.Trim(2)
    assert store.GetScopesForLoc(s.loc("a")) == {s.scope("a:kept")}
    assert {record.key for record in store.GetRecordsForLoc(s.loc("a"))} == {s.key("a:" + name) for name in ("kept", "pending", "typed")}
    assert store.GetToWriteCount() == 1
    store.RemoveRecordsForLoc(s.loc("a"))
    assert (store.GetToWriteCount(), store.GetRecordsForLoc(s.loc("a"))) == (0, [])
    store.destroy()


def test_the_store_keeps_its_limit_while_more_is_written_and_read(s):
    limit = s.store.fMaxRecordCount
    scopes = [f"{file}:f{i}" for file in "abc" for i in range(limit // 2)]

    for scope in scopes:
        s.add(scope, "x")
    s.workspace.Settle()
    assert s.store._fRecordsByForScope.Length() < limit
    assert s.store._fTrimmedToWriteRecordsForScope.Length() == s.store.GetToWriteCount() == 0
    for scope in scopes:
        assert s.names(scope) == "x", scope
        assert s.store._fRecordsByForScope.Length() <= limit + 1  # a scope is read together with its module


def test_a_transient_record_that_was_set_aside_yields_to_a_newer_one(s):
    s.add("a", "own")
    s.add("a", "typed", "b", transient=True)
    s.trim()
    s.add("a", "saved", "b")
    assert s.names("a") == "own saved"


# ---- reading

@pytest.mark.parametrize("scopes, reads", [(49, [["*"]]), (50, [["f1|0|", ""], ["f2|0|"]])])
def test_a_small_file_is_read_whole(s, scopes, reads):
    for name in ["", *(f"f{i}" for i in range(1, scopes))]:
        s.add("a:" + name, "x" + name)
    s.restart()
    calls = s.watch("ReadScopeDataRecords")
    assert [s.names(scope) for scope in ("a:f1", "a", "a:f2", "a:unknown")] == ["xf1", "x", "xf2", None]
    assert [call[3] for call in calls] == reads


def test_a_row_neither_replaces_a_newer_record_nor_outlives_its_deletion(s):
    s.add("a", "old")
    s.add("a", "taught", "b")
    s.cache.WriteToDatabase()
    s.add("a", "new")
    s.store.RemoveRecordForKey(s.key("a", "b"), remove_from_db=True)
    s.trim()
    assert s.names("a") == "new"
    s.restart()
    assert s.names("a") == "new"


def test_a_record_that_is_written_while_set_aside_is_found_again(s):
    s.add("a", "own")
    s.trim()
    s.add("a", "taught", "b")
    s.cache.WriteToDatabase()
    assert s.names("a") == "own taught"


def test_a_primary_record_is_found_also_when_only_what_was_merged_of_it_is_left(s):
    s.add("a", "own")
    s.cache.WriteToDatabase()
    assert s.names("a") == "own"
    s.index.Trim(0)
    s.store.Trim(0)
    assert s.names("a") == "own" and list(s.cache.GetPrimaryBlockFacts(s.scope("a")).type_equivs) == ["own"]


def test_a_record_whose_source_has_changed_is_scanned_again(s):
    s.add("a", "own")
    s.add("a", "taught", "b")
    s.restart({"b.py": "changed = 1\n"})
    missing = set()
    assert list(s.cache.GetBlockFacts(s.scope("a"), False, missing).type_equivs) == ["own"]
    assert missing == {(s.scope("b"), ":derived")}


def test_a_damaged_token_table_condemns_the_records_of_its_file(s, capsys):
    s.add("a", "one")
    s.add("a:f", "two")
    s.cache.ChangeScansDone(s.loc("a"), ":primary", True)
    s.restart()
    s.vault.ReadFileTokenData = lambda loc, mtime: b"\x82\x81x"
    s.add("a:g", "other names")
    s.trim()
    assert "Corrupt token table" in capsys.readouterr().out
    assert (s.names("a:f"), s.entry("a").fScansDone) == (None, "")
    assert (s.scope("a:*"), ":primary") in s.requests
    s.restart()
    assert [s.names(scope) for scope in ("a", "a:f", "a:g")] == [None, None, "names other"]


# ---- writing

@pytest.mark.parametrize("count, waits", [(50, True), (51, False)])
def test_a_few_records_wait_for_others(s, count, waits):
    for i in range(count):
        s.add(f"a:f{i}", "x")
    s.cache._DoIdle()
    assert (s.cache._fTimeoutForWriteToDatabase is not None, s.cache._fWriteToDatabaseIdleTag is None) == (waits, waits)


def test_a_write_that_is_out_of_time_ends_after_a_file(s):
    s.add("a", "x")
    s.add("b", "y")
    assert s.cache.WriteToDatabase(max_time=0) is True
    assert [s.store.GetToWriteCount(s.loc(file)) for file in "ab"] == [0, 1]


@pytest.mark.parametrize("operation", ["ClearInfoForFiles", "SaveDataForFile"])
@pytest.mark.parametrize("failure", [lambda *args, **keywords: False, lambda *args, **keywords: 1 / 0], ids=["declines", "raises"])
def test_what_the_database_does_not_take_is_offered_again(s, operation, failure):
    s.add("a:gone", "old")
    s.cache.WriteToDatabase()
    s.change_on_disk("a")
    s.add("a", "new old")
    setattr(s.vault, operation, failure)
    s.cache.ScheduleWriteToDatabase()
    timeout.idle_remove(s.cache._fWriteToDatabaseIdleTag)
    try:
        while s.cache._CB_WriteToDatabaseSlice():
            pass
    except ZeroDivisionError:
        pass
    assert (s.store.GetToWriteCount(), s.cache._fWriteToDatabaseIdleTag) == (1, None)
    delattr(s.vault, operation)
    s.restart()
    assert (s.names("a"), s.names("a:gone")) == ("new old", None)


def test_a_scan_is_done_only_when_all_that_it_taught_is_stored(s):
    def done(file):
        s.cache.ChangeScansDone(s.loc(file), ":derived", True)
        return s.entry(file).fScansDone

    s.add("a", "taught", "b")
    s.vault.SaveDataForFile = lambda *args, **keywords: False
    assert done("b") == ""
    del s.vault.SaveDataForFile
    assert (done("b"), s.store.GetToWriteCount()) == (":derived", 0)
    s.add("a", "typed", "c", transient=True)
    assert done("c") == ""


def test_scans_done_belong_to_one_version(s):
    a, mtime = s.loc("a"), s.entry("a").disk_mtime
    s.add("a", "x")
    for scan, done, at in [(":primary", True, None), (":z", True, mtime), (":derived", True, None), (":z", False, None),
                           (":other", True, mtime + 1)]:
        s.cache.ChangeScansDone(a, scan, done, at)
    s.cache.SetEOLBlindChecksum(a, "sum", mtime)
    s.cache.SetEOLBlindChecksum(a, "of another version", mtime + 1)
    for _ in ("from memory", "from the database"):
        assert s.cache.GetScansDoneForMultipleFiles({a: mtime, s.loc("b"): 5.0}) == {a: (":derived,:primary", "sum")}
        assert s.cache.GetScansDoneForMultipleFiles({a: mtime + 1}) == {}
        s.restart()


def test_data_of_projects_that_are_gone_is_deleted_once_all_is_written(s):
    gone, there = s.loc("gone"), s.loc("c")
    s.vault.ReadScopeNames = lambda *args: ((), (gone, there))
    calls = s.watch("DeleteProjectDataForFiles")
    s.add("a", "x")
    s.cache.WriteToDatabase()
    assert calls == [("DeleteProjectDataForFiles", [s.loc("a")], [gone])]


def test_the_cross_check_reports_names_that_are_not_stored(s, monkeypatch):
    reports = []
    monkeypatch.setattr(blockfacts, "kVerifyScopesWritten", True)
    monkeypatch.setattr(blockfacts.reflect, "ReportCurrentException", lambda suppress_gui: reports.append(str(sys.exception())))
    s.add("a", "x")
    s.cache.ChangeScansDone(s.loc("a"), ":primary", True)
    assert (reports, s.store.GetToWriteCount()) == ([], 0)
    s.entry("a").all_db_scope_names.add("ghost")
    s.store._DbgCheckAllScopeNames(s.loc("a"), s.entry("a").disk_mtime)
    assert "Not in db: {'ghost'}" in reports[0]


# ---- changes

def test_the_first_edit_keeps_the_facts_and_leaves_the_database_alone(s):
    s.add("a", "own")
    s.add("a", "taught", "b")
    s.add("a", "stale", "c")
    s.restart({"c.py": "changed = 1\n"})
    s.entry("a")
    s.edit("a")
    assert (s.names("a"), s.store.GetRecordsForLoc(s.loc("a"))) == ("own taught", [])
    s.add("a", "typed")
    calls = s.watch("SaveDataForFile", "ClearInfoForFiles")
    s.store._IdleToMaybeDiscardLocs()
    s.restart()
    assert (calls, s.names("a")) == ([], "own taught")


def test_what_the_database_has_outlasts_the_edits_of_the_texts_that_it_rests_on(s):
    keys = {s.key("a"), s.key("b", "a"), s.key("c", "b")}
    for file in "abc":
        s.add(file, "own")
    s.add("b", "taught", "a")
    s.add("c", "taught", "b", seen=["a"])
    s.cache.WriteToDatabase()
    assert [s.names(file) for file in "abc"] == ["own", "own taught", "own taught"]
    s.edit("a")
    s.index.AddNeedsScanInfoKeySet(keys)
    for key in keys:
        s.cache.FinishedWithScans(key.scanned_scope, key.scan_name)
    s.store._IdleToMaybeDiscardLocs()
    assert s.names("c") == "own"
    s.restart()
    assert [s.names(file) for file in "abc"] == ["own", "own taught", "own taught"]


@pytest.mark.parametrize("read_before", ["", "bc"])
@pytest.mark.parametrize("edited", ["a", "ab"])
def test_rows_that_are_first_read_or_trimmed_during_an_edit_outlast_it(s, read_before, edited):
    for file in "abc":
        s.add(file, "own")
    s.add("b", "taught", "c", seen=["a"])
    s.add("c", "taught", "c", seen=["a"])
    s.restart()
    assert [s.names(file) for file in read_before] == ["own taught"] * len(read_before)
    for file in edited:
        s.edit(file)
    s.index.AddNeedsScanInfoKeySet({s.key(file, "c") for file in read_before})
    assert [s.names(file) for file in "bc"] == ["own"] * 2
    s.trim()
    s.cache.FinishedWithScans(s.scope("c"), ":derived")
    s.restart()
    assert [s.names(file) for file in "bc"] == ["own taught"] * 2


@pytest.mark.parametrize("clear_db, left", [(False, "own taught"), (True, "own")])
def test_a_file_that_is_closed_with_its_edits_is_scanned_again(s, clear_db, left):
    a, mtime = s.loc("a"), s.entry("a").disk_mtime
    s.add("a", "own")
    s.add("a", "taught", "b")
    s.cache.ChangeScansDone(a, ":primary", True)
    s.cache.WriteToDatabase()
    s.edit("a")
    s.cache.ChangeScansDone(a, ":primary", False)
    del s.workspace.fManager.fCacheMgr.fBuffers[a]
    s.cache.ClearFiles([a], clear_db)
    assert s.cache.GetScansDoneForMultipleFiles({a: mtime}) == {}
    s.add("a", "own")
    s.cache.WriteToDatabase()
    assert s.names("a") == left
    s.restart()
    assert s.names("a") == left


def test_another_process_s_write_loses_nothing_that_is_only_here(s):
    s.add("a", "own")
    s.cache.WriteToDatabase()
    s.add("a", "pending", "b")
    s.add("a", "typed", "c", transient=True)
    s.store.RetireRecordDbState(s.key("a"))

    # The other has the same scope, by a table of its own.
    serializer, tokens, mtime = s.cache.fInfoSerializer, factspacking.CPerFileTokens(), s.entry("a").disk_mtime
    theirs = blockfacts.CBlockFacts(s.key("a"), b"", mtime, False)
    theirs.type_equivs = dict.fromkeys(("from", "afar"), b":n1")
    other = type(s.vault)(s.vault.fPath, s.workspace.fManager)
    row = serializer.DatabaseRecordForInfo(theirs, tokens)
    assert other.SaveDataForFile(s.loc("a"), [row], "", mtime, [(s.loc("a"), serializer.EncodeTokenTable(tokens))])
    other.destroy()

    assert s.vault.NoticeOthers()
    assert s.names("a") == "afar from pending typed"
    s.restart()
    assert s.names("a") == "afar from pending"


def test_an_entry_goes_when_nothing_needs_it(s):
    def entries():
        s.store._IdleToMaybeDiscardLocs()
        return "".join(file for file in "ab" if s.cache._GetPerFile(s.loc(file), False))

    s.add("b", "own")
    s.add("a", "own")
    s.add("a", "taught", "b")
    s.names("a")
    s.store.Trim(0)
    assert entries() == "ab"  # what is held of a.py rests on b.py
    s.index.Trim(0)
    s.store._MaybeDiscardLocInIdle(s.loc("b"))
    assert (entries(), s.store._fPerFileTokensByLoc) == ("", {})
    assert s.names("a") == "own taught"


@pytest.mark.parametrize("ends", [lambda s: s.change_on_disk("a"), lambda s: s.store._IdleToMaybeDiscardLocs(),
                                  lambda s: s.cache.ClearFiles([s.loc("a")], False)], ids=["changes", "is let go", "is cleared"])
def test_answers_go_with_the_file_that_had_taught_them_also_when_that_is_forgotten(s, ends):
    for file in "abc":
        s.add(file, "own")
    s.add("b", "taught", "c", seen=["a"])
    s.add("c", "taught", "b")
    s.cache.WriteToDatabase()
    s.names("b"), s.names("c")
    s.index.Trim(0)
    s.store.RemoveRecordsForLoc(s.loc("a"))
    heard = set()
    s.cache.connect("scopes-modified", lambda _, changed, incomplete: heard.update(*changed.values()))
    ends(s)
    assert heard & {s.scope("b"), s.scope("c")} == {s.scope("b")}


def test_an_entry_goes_also_behind_a_write_that_the_database_had_declined(s):
    s.add("a", "own")
    s.vault.SaveDataForFile = lambda *args, **keywords: False
    s.trim()
    s.store._IdleToMaybeDiscardLocs()
    assert s.cache._GetPerFile(s.loc("a"), False)
    del s.vault.SaveDataForFile
    s.cache.WriteToDatabase()
    s.store._IdleToMaybeDiscardLocs()
    assert s.cache._GetPerFile(s.loc("a"), False) is None


@pytest.mark.parametrize("clear_db, left", [(False, "x"), (True, None)])
def test_clearing_a_file(s, clear_db, left):
    s.add("a", "x")
    s.add("b", "y")
    s.cache.WriteToDatabase()
    assert s.names("a") == "x"
    s.cache.ClearFiles([s.loc("a")] * 2, clear_db)
    assert s.store.GetRecordsForLoc(s.loc("a")) == []
    assert (s.names("a"), s.names("b")) == (left, "y")


def test_deletions_do_not_pile_up_for_a_file_that_is_never_saved(s):
    s.edit("a")
    for i in range(3000):
        s.store.RetireRecordDbState(s.key(f"a:f{i}"))
    s.workspace.Settle()
    assert s.store._fPendingDbDeletesByLoc == {}
