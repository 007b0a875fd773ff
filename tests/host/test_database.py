"""Whatever happens to the database or to the helper process, it costs speed and never an answer."""
import contextlib
import itertools
import os
import resource
import shutil
import signal
import sqlite3
import stat
import subprocess
import sys
import threading
import time
from concurrent.futures import ThreadPoolExecutor

import pytest

import config
from pysource import factfile, factvault, manager, pyconfig, sweepplanner

FILES = {"lib.py": "def take(a):\n    a\n", "main.py": "import lib\nlib.take('s'.upper())\n"}


def is_right(w):
    return w.Resolve("lib.py", 2, "a") == [("instance", "builtins", "str")]


def execute(path, statement):
    with contextlib.closing(sqlite3.connect(path, isolation_level=None)) as connection:
        return connection.execute(statement).fetchall()


def lock(path):
    """Nobody else can even read until the connection is closed, which any thread may do."""
    connection = sqlite3.connect(path, isolation_level=None, check_same_thread=False)
    connection.execute("PRAGMA locking_mode = EXCLUSIVE")
    connection.execute("BEGIN EXCLUSIVE")
    return connection


def run_other_window(folder, database, happening="pass"):
    subprocess.run([sys.executable, "-P", "-c", f"""import os, sqlite3, sys
from pysource.workspace import CWorkspace
with CWorkspace(*sys.argv[1:]) as w:
    w.Scan(); w.Settle()
    {happening}; w.Refresh(); w.Settle()""", folder, database], check=True)


@pytest.fixture
def own_database(open_workspace, database, tmp_path_factory):
    """A filled one, which the test may spoil."""
    open_workspace(FILES).destroy()
    return shutil.copy(database, tmp_path_factory.mktemp("own"))


@pytest.fixture
def scans():
    sweepplanner._DbgSetScanHook((scans := []).append)
    yield scans
    sweepplanner._DbgSetScanHook(None)


@pytest.mark.parametrize("damage", [
    lambda path: os.truncate(path, os.path.getsize(path) // 2),
    lambda path: os.truncate(path, 20),
    lambda path: execute(path, "UPDATE record SET data = x'00' || data"),
    lambda path: execute(path, "UPDATE file SET tokens = NULL"),
    lambda path: execute(path, "UPDATE file SET url = CAST(url || x'ff' AS BLOB)"),
    lambda path: execute(path, "DROP TABLE record"),
    lambda path: execute(path, "PRAGMA user_version = 5"),
], ids=["halved", "no header", "records", "tokens", "urls", "table", "other build"])
def test_a_damaged_database_is_begun_anew(open_workspace, own_database, scans, damage):
    damage(own_database)
    w = open_workspace(database=own_database)
    is_right(w)  # the damage may show only now
    w.Settle()
    assert is_right(w)
    scans.clear()
    assert is_right(open_workspace(database=own_database)) and not scans


def test_a_project_opened_before_it_is_mounted_isnt_forgotten(open_workspace, own_database, scans, tmp_path, tmp_path_factory):
    elsewhere = tmp_path.rename(tmp_path_factory.mktemp("elsewhere") / "project")
    tmp_path.mkdir()
    open_workspace(database=own_database).destroy()
    tmp_path.rmdir()
    elsewhere.rename(tmp_path)
    scans.clear()
    assert is_right(open_workspace(database=own_database)) and not scans


def test_a_build_is_known_by_its_contents(tmp_path, monkeypatch):
    def describe(library=b"one", stubs="", time=1):
        (tmp_path / "libvexa.so").write_bytes(library)
        (tmp_path / "pysource/stubs.py").write_text(stubs)
        os.utime(tmp_path / "libvexa.so", (time, time))
        return factfile.GetFormat(settings)
    settings = pyconfig.CPyConfig(tmp_path)
    (tmp_path / "pysource").mkdir()
    (tmp_path / "pysource/former.py").symlink_to("missing")  # a module that an earlier version had
    monkeypatch.setattr(config, "kPackagesDir", str(tmp_path))
    assert describe(time=2) == describe() != describe(b"two")
    assert describe() != describe(stubs="x = 1")


def test_a_file_named_as_the_database_by_mistake_is_not_lost(open_workspace, tmp_path):
    assert is_right(open_workspace({**FILES, "notes.txt": "precious\n" * 100}, database=tmp_path / "notes.txt"))
    assert (tmp_path / "notes.txt.replaced1").read_text() == "precious\n" * 100


def test_what_cant_be_a_database_is_left_as_it_is(open_workspace, tmp_path):
    execute(tmp_path / "other.db", "CREATE TABLE precious(a)")
    (tmp_path / "notes.txt").write_text("a file")
    for path in (tmp_path / "other.db", tmp_path / "notes.txt" / "below", tmp_path):
        assert is_right(open_workspace(FILES, database=path))
    assert execute(tmp_path / "other.db", "SELECT * FROM precious") == []


def test_a_database_of_another_user_isnt_taken(open_workspace, own_database, scans, monkeypatch):
    monkeypatch.setattr(os, "geteuid", lambda: os.stat(own_database).st_uid + 1)
    scans.clear()
    assert is_right(open_workspace(database=own_database)) and scans


@pytest.mark.parametrize("room", [60_000, 300_000])  # for the first writes of the second scan, or for some that share a commit
def test_a_full_disk_takes_nothing_away_and_is_written_to_once_there_is_room(open_workspace, own_database, scans, room):
    limits = resource.getrlimit(resource.RLIMIT_FSIZE)
    w = open_workspace({f"m{i}.py": "import lib\nlib.take(1)\n" + "def f(a):\n    return a\n" * 200 for i in range(9)},
                       scan=False, database=own_database)
    w.Resolve("lib.py", 1, "a")
    resource.setrlimit(resource.RLIMIT_FSIZE, (room, limits[1]))
    try:
        w.Scan()
        w.Settle()
        assert w.fManager.fFactVault.fDeclined and len(w.Resolve("lib.py", 2, "a")) == 2
    finally:
        resource.setrlimit(resource.RLIMIT_FSIZE, limits)
    w.Settle()
    scans.clear()
    w = open_workspace(database=own_database)
    assert len(w.Resolve("lib.py", 2, "a")) == 2 and ":primary" not in {scan.scan_name for scan in scans}


def test_a_database_that_another_still_closes_is_waited_for(open_workspace, own_database, scans):
    threading.Timer(1, lock(own_database).close).start()
    assert is_right(open_workspace(scan=False, database=own_database)) and not scans


def test_a_question_doesnt_wait_long_for_a_locked_database(open_workspace, own_database):
    with contextlib.closing(lock(own_database)):
        w, start = open_workspace(scan=False, database=own_database), time.monotonic()
        assert w.Resolve("main.py", 2, "lib.take") and time.monotonic() - start < 4
    assert execute(own_database, "SELECT * FROM record")


def test_what_a_locked_database_declined_is_written_later(open_workspace, own_database, scans, monkeypatch):
    monkeypatch.setattr(manager, "kPatience", 0.2)
    with contextlib.closing(sqlite3.connect(own_database, isolation_level=None)) as other:
        other.execute("BEGIN IMMEDIATE")
        w = open_workspace(FILES, database=own_database)
        assert is_right(w)
    monkeypatch.undo()
    w.Settle()
    scans.clear()
    assert is_right(open_workspace(database=own_database)) and ":primary" not in {scan.scan_name for scan in scans}


def test_any_thread_may_ask_while_others_scan(open_workspace, own_database):
    w = open_workspace({f"m{i}.py": "import lib\nlib.take('s')\n" for i in range(50)}, scan=False, database=own_database)
    w.Scan()
    with ThreadPoolExecutor(4) as pool:
        settling = pool.submit(w.Settle)
        assert all(pool.map(lambda _: w.Step() is not None and is_right(w), range(200)))
        settling.result()
        assert w.fManager.fFactVault.fLosses == 0
        asking = [pool.submit(lambda: all(is_right(w) for _ in itertools.count())) for _ in range(4)]
        w.destroy()
        for question in asking:
            with pytest.raises(ValueError, match="closed"):
                question.result()


def test_a_question_doesnt_wait_while_another_thread_waits_for_a_locked_database(open_workspace, own_database):
    with contextlib.closing(sqlite3.connect(own_database, isolation_level=None)) as other, ThreadPoolExecutor() as pool:
        w = open_workspace({"new.py": ""}, scan=False, database=own_database)
        w.Scan()
        other.execute("BEGIN IMMEDIATE")
        settling, start = pool.submit(w.Settle), time.monotonic()
        assert all(is_right(w) and not time.sleep(0.01) for _ in range(5)) and time.monotonic() - start < 4
        assert not settling.done()
        other.rollback()


def test_a_mistake_of_ours_doesnt_cost_the_database(open_workspace, own_database):
    w = open_workspace(database=own_database)
    execute(own_database, "CREATE TABLE of_another(x)")
    w.fManager.fFactVault._fFile.fConnection.close()  # as an interrupt leaves it while a damaged file is replaced
    w.Edit("lib.py", FILES["lib.py"] + "x = 1\n")
    w.Save("lib.py")
    w.Settle()
    assert is_right(w) and not w.fManager.fFactVault.fDeclined
    execute(own_database, "SELECT * FROM of_another")  # it is still the same


def test_writes_share_a_commit_only_while_nobody_else_writes(open_workspace, own_database):
    w = open_workspace(scan=False, database=own_database)
    vault, lib, main = w.fManager.fFactVault, w.Location("lib.py"), w.Location("main.py")

    def cleared():
        urls = {url.decode() for url, in execute(own_database, "SELECT url FROM file WHERE mtime IS NULL")}
        return urls & {lib.fUrl, main.fUrl}

    with vault.CommittingTogether():
        assert vault.ClearInfoForFiles([lib])
        with pytest.raises(TypeError):  # when the file's row is written already; that costs this write alone
            vault.SaveDataForFile(lib, [("no record",)], "", lib.GetLastModificationTime(), [])
        assert cleared() == set()
    assert cleared() == {lib.fUrl}

    vault.NoticeOthers()
    execute(own_database, "CREATE TABLE of_another(x)")
    vault.NoticeOthers()
    with vault.CommittingTogether():
        assert vault.ClearInfoForFiles([main]) and cleared() == {lib.fUrl, main.fUrl}


@pytest.mark.parametrize("do", [lambda w: w.Search("x"), lambda w: w.destroy()], ids=["searched", "closed"])
def test_files_that_changed_together_share_a_commit(open_workspace, own_database, tmp_path, do):
    w = open_workspace(files := {f"m{i}.py": "x = 1\n" for i in range(9)}, database=own_database)
    for name in files:
        (tmp_path / name).write_text("x = 1.5\n")
    w.Refresh()
    w.fManager.fFactVault._fFile.fConnection.set_trace_callback((statements := []).append)
    do(w)
    assert 0 < statements.count("COMMIT") < 4


def test_closing_from_within_the_main_loop_loses_no_write(open_workspace, own_database):
    w = open_workspace(scan=False, database=own_database)
    vault, lib = w.fManager.fFactVault, w.Location("lib.py")
    with vault.CommittingTogether():
        assert vault.ClearInfoForFiles([lib])
        w.destroy()
    assert (lib.fUrl.encode(),) in execute(own_database, "SELECT url FROM file WHERE mtime IS NULL")


def test_the_default_database_is_its_owner_s_and_made_when_needed(open_workspace, tmp_path_factory, monkeypatch):
    import config
    monkeypatch.setenv("VEXA_TYPESHED", config.GetTypeshedDir())
    monkeypatch.setenv("VEXA_CACHE", str(cache := tmp_path_factory.mktemp("cache")))
    w = open_workspace({"it's; DROP TABLE file.py": "x = 1\n"}, scan=False, database=None)
    assert not list(cache.iterdir())
    w.Resolve("it's; DROP TABLE file.py", 1, "x")
    assert {stat.S_IMODE(path.stat().st_mode) for path in cache.rglob("*")} == {0o700, 0o600}


def test_without_a_home_the_database_is_held_in_memory(open_workspace, tmp_path, monkeypatch):
    import config
    monkeypatch.setenv("VEXA_TYPESHED", config.GetTypeshedDir())
    monkeypatch.delenv("VEXA_CACHE", raising=False)
    monkeypatch.delenv("XDG_CACHE_HOME", raising=False)
    monkeypatch.setattr(os.path, "expanduser", lambda path: path)
    monkeypatch.chdir(tmp_path)
    assert is_right(open_workspace(FILES, database=None, helper=True))
    assert {path.name for path in tmp_path.iterdir()} == set(FILES)


def test_a_writer_whose_view_another_has_left_behind_is_declined_until_it_is_told(open_workspace, own_database):
    w = open_workspace(database=own_database)
    ours, theirs = w.fManager.fFactVault, factvault.CFactVault(own_database, w.fManager)
    loc, told = w.Location("lib.py"), []
    mtime = loc.GetLastModificationTime()
    tokens = ours.ReadFileTokenData(loc, mtime)
    ours.connect("external-db-contents-changed", lambda vault, locations: told.append(locations))
    assert theirs.ClearInfoForFiles([loc])
    theirs.destroy()
    assert not ours.SaveDataForFile(loc, [], "", mtime, []) and not ours.ClearInfoForFiles([loc])
    assert (ours.ReadFileTokenData(loc, mtime), told) == (tokens, [])
    w.Settle()
    assert told == [{loc}] and is_right(w)


def test_who_reads_unsaved_text_stays_known_when_another_process_has_scanned_the_saved_one(open_workspace, own_database):
    w = open_workspace({"lib.py": "pass\n"}, database=own_database)
    w.Edit("lib.py", "x = 1\n")
    w.Settle()
    execute(own_database, "UPDATE reading SET time = mtime FROM file WHERE id = reading.file AND time IS NULL")
    w.Edit("lib.py", FILES["lib.py"])
    w.Save("lib.py")
    w.Settle()
    assert is_right(w)


def test_two_windows_that_forget_the_same_file_dont_keep_each_other_busy(open_workspace, own_database, monkeypatch):
    w, queued, counts = open_workspace(FILES, database=own_database), [], []
    vault, lib = w.fManager.fFactVault, w.Location("lib.py")
    monkeypatch.setattr(w._fRescans, "_QueuePrimary", queued.append)
    for _ in range(2):
        w.Edit("main.py", FILES["main.py"])
        w.Save("main.py")
        for forgotten in [], [lib], [lib], [lib]:
            vault.ClearInfoForFiles(forgotten)
            vault.emit("external-db-contents-changed", vault, {lib})
            w.Settle()
            counts.append(len(queued))
    assert counts == [1, 2, 2, 2, 3, 4, 4, 4]


def test_what_another_window_takes_out_once_more_is_brought_back_once_more(open_workspace, own_database):
    execute(own_database, "CREATE TABLE taken(record)")
    execute(own_database, f"""CREATE TRIGGER other AFTER UPDATE OF data ON record
        WHEN new.data NOTNULL AND (SELECT count(*) FROM taken) < 2
        BEGIN INSERT INTO taken VALUES (new.rowid); {factvault.kLose} WHERE rowid = new.rowid; END""")
    execute(own_database, f"{factvault.kLose} WHERE scan = ':derived'")
    open_workspace(database=own_database).destroy()
    assert is_right(open_workspace(scan=False, database=own_database))


def test_callers_of_what_is_gone_are_scanned_once_and_those_that_went_themselves_never(
        open_workspace, own_database, scans, tmp_path):
    open_workspace({"gone.py": FILES["main.py"]}, database=own_database).destroy()
    (tmp_path / "gone.py").unlink()
    derived = []
    for _ in range(3):
        scans.clear()
        w = open_workspace({"lib.py": "pass\n"} if not derived else {}, database=own_database)
        derived.append({scan.scope.loc.fName for scan in scans if scan.scan_name == ":derived"})
    assert derived == [{"lib.py", "main.py"}, set(), set()]
    assert w.Location("gone.py") not in {reader for _, reader in w.fManager.fFactVault.GetOwed()[1]}


def test_nothing_is_written_for_ever_about_a_file_that_went_unnoticed(open_workspace, own_database, tmp_path):
    w = open_workspace(FILES, database=own_database)
    w.Edit("lib.py", "pass\n")
    (tmp_path / "main.py").unlink()
    w.Save("lib.py")
    w.Settle()
    version = w.fManager.fFactVault.GetVersion()
    w.Settle()
    assert w.fManager.fFactVault.GetVersion() == version


def test_another_import_path_has_only_those_scanned_again_whom_it_leads_elsewhere(
        open_workspace, own_database, scans, tmp_path_factory):
    (path := tmp_path_factory.mktemp("path")).joinpath("kit.py").write_text("")
    open_workspace({"user.py": "import kit\nkit.f(1)\n"}, database=own_database)
    derived = []
    for python_path in [path], [path], []:
        scans.clear()
        w = open_workspace(scan=False, database=own_database, python_path=python_path)
        w.Scan()
        owed = {reader for _, reader in w.fManager.fFactVault.GetOwed()[1]}
        assert w.Location("user.py") not in owed  # or a window that has the old path would scan it, too
        w.Settle()
        derived.append({scan.scope.loc.fName for scan in scans if scan.scan_name == ":derived"})
    assert derived == [{"user.py", "kit.py"}, set(), {"user.py"}]


def test_who_imports_a_module_isnt_scanned_again_for_an_installed_one_of_its_name(open_workspace, own_database, scans):
    w = open_workspace({"site-packages/lib.py": "x = 1\n"}, database=own_database)
    scans.clear()
    w.Edit("site-packages/lib.py", "x = 2\n")
    w.Save("site-packages/lib.py")
    w.Settle()
    assert {scan.scope.loc for scan in scans} == {w.Location("site-packages/lib.py")}


@pytest.mark.parametrize("site", [".", ".."], ids=["the project", "around it"])
def test_a_remark_has_nobody_scanned_later_also_if_the_project_is_installed_in_place(
        open_workspace, own_database, scans, tmp_path, install_at, site):
    install_at(tmp_path / site)
    w = open_workspace(database=own_database)
    w.Edit("lib.py", FILES["lib.py"] + "# a remark\n")
    w.Save("lib.py")
    w.Settle()
    scans.clear()
    w.Scan()
    w.Settle()
    assert not scans


def test_only_an_installed_module_that_comes_has_all_imports_looked_at(
        open_workspace, tmp_path, tmp_path_factory, install_at, monkeypatch):
    install_at(site := tmp_path_factory.mktemp("site"))
    scratch = tmp_path_factory.mktemp("scratch")  # on no import path
    w, looks = open_workspace({"main.py": "import new\n"}), []
    w.Edit(scratch / "a.py", "")
    monkeypatch.setattr(factvault.CFactVault, "FindMisled", lambda vault: looks.append(came) or [])
    for came in tmp_path / "other.py", scratch / "b.py", site / "new.py":
        came.touch()
        w.Refresh()
    assert looks == [site / "new.py"]


def test_a_scan_under_way_when_the_database_is_lost_stores_all_of_its_file(open_workspace, own_database):
    count = 8000
    w = open_workspace({"main.py": "".join(f"def f{i}(): pass\n" for i in range(count))}, scan=False, database=own_database)
    stored = "SELECT count(*) FROM record JOIN file ON file = id WHERE CAST(url AS TEXT) LIKE '%/main.py' AND scan = ':primary'"
    w.Scan()
    while not execute(own_database, stored)[0][0] > 1000:
        w.Step()
        w.fManager.WriteEverything()
    w.fManager.fFactVault._Recover(factfile.CDamaged())
    w.Settle()
    assert execute(own_database, stored) == [(count + 1,)]


def test_what_was_scanned_for_another_window_is_scanned_again_when_the_database_is_lost(open_workspace, own_database, tmp_path):
    w = open_workspace(FILES, database=own_database)
    w.Edit("lib.py", FILES["lib.py"] + "pass\n")
    w.Save("lib.py")
    run_other_window(tmp_path, own_database)
    w.Edit("lib.py", FILES["lib.py"])
    w.Save("lib.py")
    w.Settle()  # notices that the other has written about the file, and scans it
    w.fManager.fFactVault._Recover(factfile.CDamaged())
    w.Settle()
    assert w.Search("take") and is_right(w)


@pytest.mark.parametrize("end", ["Save", "Close"])
def test_what_another_window_read_in_an_edited_file_meanwhile_no_longer_counts(open_workspace, own_database, tmp_path, end):
    text = "from lib import take\n"
    w = open_workspace({"middle.py": text, "other.py": FILES["lib.py"], "main.py": "import middle\nmiddle.take('s')\n"},
                       database=own_database)
    w.Edit("middle.py", text + "# typed\n")
    w.Settle()
    (tmp_path / "middle.py").write_text(text.replace("lib", "other"))
    run_other_window(tmp_path, own_database)
    (tmp_path / "middle.py").write_text(text)
    getattr(w, end)("middle.py")
    w.Settle()
    assert (w.Resolve("other.py", 2, "a"), is_right(w)) == ([], True)


def test_a_changed_file_that_another_process_scans_first_is_not_scanned_again(open_workspace, own_database, scans, tmp_path):
    w = open_workspace(FILES, database=own_database)
    (tmp_path / "lib.py").write_text(FILES["lib.py"] + "pass\n")
    run_other_window(tmp_path, own_database)
    scans.clear()
    w.Refresh()
    w.Settle()
    assert is_right(w) and ":primary" not in {scan.scan_name for scan in scans}


def test_a_search_finds_what_another_window_has_just_saved(open_workspace, own_database, tmp_path):
    w = open_workspace(FILES, database=own_database)
    assert w.Search("take")
    run_other_window(tmp_path, own_database, "w.Edit('lib.py', 'class New: pass'); w.Save('lib.py');"
                     "w.fManager.fFactVault.SaveSymbols = print; w.Settle(); os._exit(0)")  # these come in idle moments
    assert w.Search("") == [("New", "", "lib.py")]


@pytest.mark.parametrize("meanwhile", [
    "pass", "lock = sqlite3.connect(sys.argv[2]); lock.execute('BEGIN IMMEDIATE'); w.Refresh(); lock.close()", None],
    ids=["free", "locked", "at its start"])
def test_a_module_that_another_window_noticed_first_learns_from_its_callers_for_good(
        open_workspace, own_database, scans, tmp_path, meanwhile):
    w = open_workspace(FILES, database=own_database)
    (tmp_path / "lib").mkdir()
    if meanwhile:
        run_other_window(tmp_path, own_database, f"os.rename('{tmp_path}/lib.py', '{tmp_path}/lib/__init__.py'); {meanwhile}")
    else:
        (tmp_path / "lib.py").rename(tmp_path / "lib/__init__.py")
        run_other_window(tmp_path, own_database)
    w.Edit("main.py", FILES["main.py"] + "pass\n")
    w.Save("main.py")
    scans.clear()
    w.Settle()
    derived = [scan.scope.loc.fName for scan in scans if scan.scan_name == ":derived"]
    assert [name for name, _ in itertools.groupby(derived)].count("main.py") == 1  # on a slow machine in several goes
    w = open_workspace({"lib/__init__.py": "pass\n" + FILES["lib.py"]}, database=own_database)
    assert w.Resolve("lib/__init__.py", 3, "a") == [("instance", "builtins", "str")]


def test_callers_teach_a_file_that_was_back_before_its_loss_was_written(open_workspace, own_database, tmp_path):
    w = open_workspace(FILES, database=own_database)
    (tmp_path / "lib.py").unlink()
    w.Refresh()
    (tmp_path / "lib.py").write_text(FILES["lib.py"])
    w.Settle()
    assert is_right(open_workspace(database=own_database))


def test_callers_teach_a_file_that_was_gone_for_another_window_only(open_workspace, own_database, tmp_path):
    w = open_workspace({"main.py": FILES["main.py"] + "pass\n"}, database=own_database)
    run_other_window(tmp_path, own_database, f"os.rename('{tmp_path}/lib.py', '{tmp_path}/away')")
    (tmp_path / "away").rename(tmp_path / "lib.py")
    w.Refresh()
    w.Settle()
    assert is_right(w)


@pytest.mark.parametrize("killed", [False, True])
def test_the_helper_scans_whole_files_until_it_dies(open_workspace, own_database, scans, tmp_path, killed):
    w = open_workspace(FILES, scan=False, database=own_database, helper=True)
    helper = w.fManager.fHelperProcessProxy.fProcess
    scans.clear()
    w.Scan()
    if killed:
        helper.kill()
    w.Settle()
    (tmp_path / "new.py").write_text("import lib\n")
    w.Refresh()
    w.Settle()
    scanned_here = {scan.scope.loc for scan in scans if scan.scan_name == w.fManager.fPrimaryScanName}
    assert is_right(w) and [w.Location(name) in scanned_here for name in ("main.py", "new.py")] == [killed, killed]
    w.destroy()
    assert helper.returncode is not None


def test_while_only_the_helper_has_work_the_main_loop_hardly_runs(open_workspace, own_database):
    w = open_workspace({"new.py": "pass\n"}, database=own_database, scan=False, helper=True)
    helper = w.fManager.fHelperProcessProxy.fProcess
    helper.send_signal(signal.SIGSTOP)
    w.Scan()
    end, passes = time.monotonic() + 0.5, 0
    while time.monotonic() < end:
        passes += w.Step()
    helper.send_signal(signal.SIGCONT)
    w.Settle()
    assert 0 < passes < 100 and is_right(w)


@pytest.mark.parametrize("way", ["in memory", "replaced", "full"])
def test_the_helper_ends_when_what_it_scans_reaches_nobody(open_workspace, own_database, way):
    w = open_workspace(FILES, database="/dev/null/none" if way == "in memory" else own_database, scan=False, helper=True)
    if way == "replaced":
        w.Scan()
        w.Settle()
        w.fManager.fFactVault._Recover(factfile.CDamaged())
    if way == "full":
        resource.prlimit(w.fManager.fHelperProcessProxy.fProcess.pid, resource.RLIMIT_FSIZE, (0, 0))
    w.Edit("lib.py", FILES["lib.py"] + "pass\n")
    w.Save("lib.py")
    w.Scan()
    w.Settle()
    assert is_right(w) and w.fManager.fHelperProcessProxy is None
