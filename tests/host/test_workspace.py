"""The front door: bad input, saving, and answers that follow the text."""
import contextlib
import errno
import functools
import os
import shutil
import signal
import stat
import struct
import sys
import threading
import time
from concurrent.futures import ThreadPoolExecutor

import pytest

from patience import questions_may_take
from pysource import analysis, folders, managerimpl, namefacts, rescans, sourcefiles, sweepplanner, workspace
from pysource.workspace import CWorkspace

LIB = "def make():\n    return Thing()\nclass Thing:\n    old = 1\ndef take(a):\n    a\n"
MAIN = "import lib\nlib.take('s')\nthing = lib.make()\nthing.x\n"


def what(w, path, line, expression):
    return " ".join(name or module for _, module, name in w.Resolve(path, line, expression))


def forget_facts(w):
    """As the cache does with those that nobody has asked of late."""
    w.fManager.fInfoCache._fCrossFileData.Trim(0)
    w.fManager.fInfoCache._fSerializedStore.Trim(0)


def thing_has(w):
    return {name for name in w.Complete("main.py", 4, 6) if name in ("old", "new")}


# ---- bad input

@pytest.mark.parametrize("option", ["folder", "python", "python_path", "typeshed"])
def test_what_isnt_there_is_named_and_the_next_workspace_opens(tmp_path, monkeypatch, option):
    missing = str(tmp_path / "missing")
    with monkeypatch.context() as patch, pytest.raises(FileNotFoundError, match=missing):
        if option == "typeshed":
            patch.setenv("VEXA_TYPESHED", missing)
        options = {"folder": {"folder": missing}, "python": {"python": missing}, "python_path": {"python_path": [missing]}}
        CWorkspace(**{"folder": tmp_path, "database": ":memory:", **options.get(option, {})})
    with CWorkspace(tmp_path, ":memory:") as w, pytest.raises(RuntimeError, match="Another workspace"):
        CWorkspace(tmp_path, ":memory:")
    with pytest.raises(ValueError, match="closed"):
        w.Scan()


def test_who_is_interrupted_while_it_waits_for_others_doesnt_keep_them_out(open_workspace, monkeypatch):
    class CLock(threading._PyRLock):
        def __enter__(self):
            self.acquire()
            raise KeyboardInterrupt  # the signal came while others had it, and is noticed now

    w = open_workspace(scan=False)
    with monkeypatch.context() as patch, pytest.raises(KeyboardInterrupt):
        patch.setattr(CWorkspace, "fLock", lock := CLock())
        w.Step()
    assert not lock._is_owned()


@pytest.mark.filterwarnings("ignore:This process")  # which has threads
def test_a_forked_child_doesnt_wait_for_a_thread_that_it_lacks_and_leaves_the_parent_what_is_open(open_workspace, tmp_path):
    w = open_workspace(scan=False, helper=True)
    with ThreadPoolExecutor(1) as other:
        other.submit(CWorkspace.fLock.acquire).result()
        if not (child := os.fork()):
            signal.alarm(10)
            w.destroy()
            CWorkspace(tmp_path, ":memory:")
            os._exit(0)
        status = os.waitpid(child, 0)[1]
        other.submit(CWorkspace.fLock.release).result()
    assert (status, w._fHelper.fProcess.poll()) == (0, None)


@pytest.mark.filterwarnings("ignore:This process")  # which has threads
def test_the_end_of_a_parent_leaves_its_forked_child_the_database_that_both_have_open(open_workspace, database):
    w = open_workspace({"main.py": "x = 1\n"})
    if not (child := os.fork()):
        signal.alarm(60)
        w.destroy()
        CWorkspace(w._fFolder, database).Scan()
        os.kill(os.getpid(), signal.SIGSTOP)
    assert os.WIFSTOPPED(os.waitpid(child, os.WUNTRACED)[1])
    w.destroy()
    log_is_there = os.path.exists(f"{database}-wal")  # into which the child writes
    os.kill(child, signal.SIGKILL)
    os.waitpid(child, 0)
    assert log_is_there


def test_a_bad_question_is_one_error_and_the_next_is_answered(open_workspace, tmp_path):
    os.mkfifo(tmp_path / "pipe.py")
    (tmp_path / "circle").symlink_to(tmp_path)
    (tmp_path / "knot.py").symlink_to("knot.py")
    (tmp_path / "folder.py").mkdir()
    (tmp_path / "log.py").symlink_to("/proc/kmsg")
    with open(tmp_path / "huge.py", "w") as file:
        file.truncate(1 << 42)
    w = open_workspace({"main.py": "import pipe, binary, knot, folder, odd\nx = odd.s\ntype Box[T] = list[T]",
                        "odd.py": b"# coding: nonsense\ns = '\xff'\n", "binary.py": bytes(range(256)), "notes.txt": "",
                        os.fsdecode(b"\xff.py"): "y = 1\n", os.fsdecode(b"\xfe%FF/__init__.py"): "class y2: pass\n"})
    for ask, error, named in [
            (lambda: w.Resolve("gone.py", 1, "x"), FileNotFoundError, "gone.py"),
            (lambda: w.Save("gone.py"), FileNotFoundError, "gone.py"),
            (lambda: w.Edit("notes.txt", ""), ValueError, "notes.txt"),
            (lambda: w.Edit("main.py", b""), TypeError, "main.py"),
            (lambda: w.Complete("binary.py", 1, 0), ValueError, "binary.py"),
            (lambda: w.Complete("pipe.py", 1, 0), ValueError, "pipe.py"),
            (lambda: w.Complete("folder.py", 1, 0), IsADirectoryError, "folder.py"),
            (lambda: w.Complete("log.py", 1, 0), (ValueError, OSError), "log.py"),
            (lambda: w.Complete("huge.py", 1, 0), ValueError, "huge.py"),
            (lambda: w.Complete("knot.py", 1, 0), OSError, "knot.py"),
            (lambda: w.Complete("main.py", 0, 0), ValueError, "line 0"),
            (lambda: w.Resolve("main.py", 4, "x"), ValueError, "line 4"),
            (lambda: w.Complete("main.py", 2, 10), ValueError, "column 10"),
            (lambda: w.Complete("main.py", 2, -1), ValueError, "column -1")]:
        with pytest.raises(error, match=named):
            ask()
        assert what(w, "main.py", 2, "x") == "str"
    for text in ("", ".x", ":tint|0|:", "x[]", "x +", ")", "# c", "\0", "\ud800", "Box[x]'[:1]"):
        assert w.Resolve("main.py", 2, text) == []
    assert [(name, what(w, path, 1, name)) for name, _, path in w.Search("y")] == [("y", "int"), ("y2", "y2")]


def test_opening_a_project_runs_none_of_its_code(open_workspace, tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    monkeypatch.setenv("PYTHONPATH", str(tmp_path))
    trap = f"open({str(tmp_path / 'ran')!r}, 'w')\n"
    names = ("sitecustomize", "usercustomize", "os", "json", "sqlite3", "config", "pysource/__init__", "main")
    open_workspace({f"{name}.py": trap for name in names}, python=sys.executable, helper=True)
    assert not (tmp_path / "ran").exists()


# ---- saving

@pytest.mark.parametrize("start, encoding, line_end", [
    ("", "utf-8", "\n"), ("", "utf-8-sig", "\r\n"), ("# coding: latin-1\n", "latin-1", "\r"),
    ("# punycode- coding: punycode\n", "utf-8", "\n")])
def test_saving_keeps_encoding_line_ends_owner_mode_and_links(open_workspace, tmp_path, start, encoding, line_end):
    def as_bytes(text):
        return (start + text).replace("\n", line_end).encode(encoding)
    (tmp_path / "main.py").symlink_to("real")
    w = open_workspace({"real": as_bytes("é = 1\n")})
    (tmp_path / "real").chmod(0o751)
    os.chown(tmp_path / "real", owner := os.geteuid() or 1, -1)
    assert what(w, "main.py", 1, "é") == "int"
    w.Edit("main.py", start + "é = 'é'\n")
    w.Save("main.py")
    status = (tmp_path / "real").stat()
    assert ((tmp_path / "real").read_bytes(), status.st_uid, stat.S_IMODE(status.st_mode)) == (as_bytes("é = 'é'\n"), owner, 0o751)
    assert what(w, "main.py", 1, "é") == "str"


@pytest.mark.parametrize("coding, text", [
    ("ascii", "é = 1"), ("mac_arabic", "x = 1"), ("unicode_escape", "x = 1"), ("raw_unicode_escape", r"x = '\u0041'"), ("utf-8", "\0")])
def test_what_wouldnt_be_read_as_it_was_typed_isnt_written(open_workspace, tmp_path, coding, text):
    w = open_workspace({"main.py": (old := f"# coding: {coding}\n")}, scan=False, database=":memory:")
    w.Edit("main.py", f"{old}{text}\n")
    with pytest.raises(ValueError, match=f"can't be written as {coding}"):
        w.Save("main.py")
    assert (tmp_path / "main.py").read_text() == old


def refuse(patch, step, error):
    """An operation of the system fails; opening does only where it would make a file."""
    def fail(*args, do=getattr(os, step)):
        if step == "open" and not args[1] & os.O_CREAT:
            return do(*args)
        raise OSError(error, os.strerror(error))
    patch.setattr(os, step, fail)


@pytest.mark.parametrize("refused", [{"fsync": errno.ENOSPC}, {"fchown": errno.EPERM, "fsync": errno.ENOSPC}],
                         ids=["replaced", "in place"])
def test_a_save_that_fails_keeps_the_file_and_the_buffer(open_workspace, tmp_path, monkeypatch, refused):
    old = "x = 1\n"
    w = open_workspace({"main.py": old})
    w.Edit("main.py", old + "y = 1\n")
    with monkeypatch.context() as patch, pytest.raises(OSError, match="No space left"):
        for step, error in refused.items():
            refuse(patch, step, error)
        w.Save("main.py")
    assert [(path.name, path.read_text()) for path in tmp_path.iterdir()] == [("main.py", old)]
    w.Save("main.py")
    assert (tmp_path / "main.py").read_text() == old + "y = 1\n"


@pytest.mark.parametrize("step, error", [
    ("open", errno.EACCES), ("fchown", errno.EPERM), ("fchown", errno.ENOTTY), ("fchown", errno.ENOSYS), ("replace", errno.EBUSY)],
    ids=["in another's folder", "another's", "in KDE's network folders", "in GNOME's", "mounted"])
def test_a_file_that_cant_be_replaced_is_written_in_place(open_workspace, tmp_path, monkeypatch, step, error):
    def open_as_gnome_does(path, mode, **options):
        if mode == "r+b":
            raise OSError(errno.EOPNOTSUPP, os.strerror(errno.EOPNOTSUPP))
        return open(path, mode, **options)
    w = open_workspace({"main.py": "x = 'long'\n"})
    inode = (tmp_path / "main.py").stat().st_ino  # a new file would be the user's, whoever had the old one
    w.Edit("main.py", "x = 1\n")
    with monkeypatch.context() as patch:
        refuse(patch, step, error)
        if error == errno.ENOSYS:
            patch.setattr(sourcefiles, "open", open_as_gnome_does, raising=False)
        w.Save("main.py")
    assert [(path.name, path.read_text(), path.stat().st_ino) for path in tmp_path.iterdir()] == [("main.py", "x = 1\n", inode)]


def test_files_are_saved_where_nothing_can_be_synced(open_workspace, tmp_path, monkeypatch):
    w = open_workspace({"old.py": ""})
    refuse(monkeypatch, "fsync", errno.EINVAL)
    for name in "old.py", "new.py":
        w.Edit(name, "x = 1\n")
        w.Save(name)
    assert {path.name: path.read_text() for path in tmp_path.iterdir()} == {"old.py": "x = 1\n", "new.py": "x = 1\n"}


@pytest.mark.parametrize("holder, kind, refused", [
    ("main.py", "access", None), ("main.py", "access", "setxattr"), (".", "default", None)],
    ids=["its own", "one that can't be set", "its folder's"])
def test_a_saved_file_has_the_access_control_list_that_it_had(open_workspace, tmp_path, monkeypatch, holder, kind, refused):
    w = open_workspace({"main.py": "x = 1\n"})
    entries = 1, 6, -1, 2, 6, 1234, 4, 4, -1, 16, 6, -1, 32, 0, -1  # the user 1234 may write, and the group only read
    try:
        os.setxattr(tmp_path / holder, f"system.posix_acl_{kind}", struct.pack("<i" + "hhi" * 5, 2, *entries))
    except OSError:
        pytest.skip("no access control lists here")

    def rights():
        path = tmp_path / "main.py"
        return path.stat().st_mode, {name: os.getxattr(path, name) for name in os.listxattr(path)}

    before = rights()
    w.Edit("main.py", "x = 's'\n")
    with monkeypatch.context() as patch:
        if refused:
            refuse(patch, refused, errno.ENOSPC)
        w.Save("main.py")
    assert ((tmp_path / "main.py").read_text(), rights()) == ("x = 's'\n", before)


def test_the_buffer_of_a_file_without_text_can_be_closed(open_workspace):
    w = open_workspace({"main.py": b"\0"})
    w.Edit("main.py", "x = 1\n")
    w.Settle()
    w.Close("main.py")
    with pytest.raises(ValueError, match="main.py"):
        w.Complete("main.py", 1, 0)


# ---- answers follow the text

@pytest.mark.parametrize("way", ["edit", "save", "refresh", "restart", "restart and refresh"])
def test_a_changed_file_answers_anew_and_keeps_what_its_callers_taught(open_workspace, tmp_path, way):
    w, changed = open_workspace({"lib.py": LIB, "main.py": MAIN}), LIB.replace("old", "new")
    assert (thing_has(w), what(w, "lib.py", 6, "a")) == ({"old"}, "str")
    if way in ("edit", "save"):
        w.Edit("lib.py", changed)
        w.Edit("lib.py", changed + "#") if way == "edit" else w.Save("lib.py")
    else:
        if way != "refresh":
            w = open_workspace({"lib.py": changed} if way == "restart" else {})
        if way != "restart":
            (tmp_path / "lib.py").write_text(changed)
            w.Refresh()
    w.Settle()
    assert (thing_has(w), what(w, "lib.py", 6, "a")) == ({"new"}, "str")
    w.Close("lib.py")
    for w in (w, None):
        w = w or open_workspace()
        w.Settle()
        assert (thing_has(w), what(w, "lib.py", 6, "a")) == ({"old" if way == "edit" else "new"}, "str")


def test_a_file_that_is_let_go_keeps_its_answers_until_it_changes(open_workspace, tmp_path, monkeypatch):
    monkeypatch.setattr(analysis, "kMaxFilesWithoutBuffer", 1)
    w = open_workspace({"main.py": "import kit\n", "kit.py": "def make():\n    return 1\n"})
    engine, stash = w.fManager.fDeduceCore._fNativeEngine, w.fManager.fScannerBodyStash
    make = namefacts.NormalizedScope(w.Location("kit.py"), "make|0|")
    assert stash.GetBody(make)
    assert w.Resolve("main.py", 1, "kit.make()") == [("instance", "builtins", "int")]
    worked_out = engine._fResolveImplCount
    assert w.Resolve("main.py", 1, "kit.make()") and engine._fResolveImplCount == worked_out
    assert w.fManager.fCacheMgr.GetAnalysis(w.Location("kit.py"), False) is stash.GetBody(make, create=False) is None

    (tmp_path / "kit.py").write_text("def make():\n    return 'one'\n")
    w.Refresh()
    w.Settle()
    assert w.Resolve("main.py", 1, "kit.make()") == [("instance", "builtins", "str")]


def test_what_a_call_taught_goes_with_the_call(open_workspace, tmp_path):
    w = open_workspace({"lib.py": LIB, "main.py": MAIN})
    assert what(open_workspace({"main.py": MAIN.replace("'s'", "1")}), "lib.py", 6, "a") == "int"
    w = open_workspace()
    (tmp_path / "main.py").unlink()
    w.Refresh()
    w.Settle()
    assert what(w, "lib.py", 6, "a") == ""


@pytest.mark.parametrize("way", ["save", "refresh", "refresh after Ctrl-C"])
def test_modules_come_and_go(open_workspace, tmp_path, monkeypatch, way):
    def interrupt(*_):
        raise KeyboardInterrupt
    w = open_workspace({"main.py": MAIN})
    assert thing_has(w) == set()
    if way == "save":
        w.Edit("lib.py", LIB)
        w.Save("lib.py")
    else:
        (tmp_path / "lib.py").write_text(LIB)
        if way != "refresh":
            with monkeypatch.context() as patch, pytest.raises(KeyboardInterrupt):
                patch.setattr(folders.CListings, "Renew", interrupt)
                w.Refresh()
        w.Refresh()
    w.Settle()
    assert (thing_has(w), what(w, "lib.py", 6, "a"), w.Search("old")) == ({"old"}, "str", [("old", "Thing", "lib.py")])
    (tmp_path / "lib.py").unlink()
    w.Refresh()
    w.Settle()
    assert (thing_has(w), w.Search("old")) == (set(), [])


def test_what_becomes_a_repository_teaches_its_own_modules(open_workspace, tmp_path):
    w = open_workspace({"lib.py": LIB, "net/lib.py": LIB, "net/main.py": MAIN})
    assert [what(w, file, 6, "a") for file in ("lib.py", "net/lib.py")] == ["str", ""]
    (tmp_path / "net/.git").touch()
    w.Refresh()
    w.Settle()
    assert [what(w, file, 6, "a") for file in ("lib.py", "net/lib.py")] == ["", "str"]


@pytest.fixture
def lose(tmp_path, tmp_path_factory, monkeypatch):
    """lose(w, way): a context in which the project's folder is away."""
    def fail(do, error, path, *args, **options):
        if str(path).startswith(str(tmp_path)):
            raise OSError(error, os.strerror(error), path)
        return do(path, *args, **options)

    @contextlib.contextmanager
    def away(w, way):
        if way == "connection":
            with monkeypatch.context() as patch:
                for module, name in (os, "stat"), (os, "scandir"), (os, "listdir"), (os, "open"):
                    patch.setattr(module, name, functools.partial(fail, getattr(module, name), errno.ENOTCONN))
                yield
            return
        elsewhere = tmp_path_factory.mktemp("elsewhere") / "project"
        tmp_path.rename(elsewhere)
        if way == "mount":
            tmp_path.mkdir()
        w.fManager.fAnalysisFactory._fDevice += 1  # as if it had been another
        yield
        assert not tmp_path.exists() or not list(tmp_path.iterdir())
        shutil.rmtree(tmp_path, ignore_errors=True)
        elsewhere.rename(tmp_path)
    return away


@pytest.mark.parametrize("way", ["connection", "mount", "mount with the folder"])
def test_a_project_that_is_away_is_neither_forgotten_nor_written_to(open_workspace, tmp_path, lose, way):
    w = open_workspace({"lib.py": LIB, "main.py": MAIN, "other.py": "import lib\n"}, database=":memory:")
    w.Edit("main.py", MAIN)
    known = thing_has(w), w.Search("thing")
    sweepplanner._DbgSetScanHook((scans := []).append)
    try:
        with lose(w, way):
            for notice in w.Refresh, w.Scan:
                notice()
                w.Settle()
                w.Edit("main.py", MAIN + "#")
                assert (thing_has(w), w.Search("thing")) == known
            with pytest.raises(OSError):
                w.Save("main.py")
        scans.clear()
        w.Refresh()
        w.Settle()
        assert not [scan for scan in scans if "main.py" not in str(scan)]
    finally:
        sweepplanner._DbgSetScanHook(None)
    w.Save("main.py")
    (tmp_path / "lib.py").unlink()
    w.Refresh()
    w.Settle()
    assert ((tmp_path / "main.py").read_text(), thing_has(w)) == (MAIN + "#", set())


def test_a_folder_that_doesnt_answer_isnt_empty(open_workspace, monkeypatch):
    w = open_workspace({"kit/lib.py": LIB})
    with monkeypatch.context() as patch:
        refuse(patch, "scandir", errno.EIO)
        w.Refresh()
    assert w.Search("old")


@pytest.mark.parametrize("how", ["somebody deleted it", "an empty file system was mounted there"])
def test_a_project_that_is_empty_now_takes_new_files(open_workspace, tmp_path, monkeypatch, how):
    w = open_workspace({"lib.py": LIB})
    shutil.rmtree(tmp_path)
    if how.endswith("there"):
        tmp_path.mkdir()
        monkeypatch.setattr(managerimpl, "_GetDevice", lambda folder: int(folder == str(tmp_path)))
    w.Refresh()
    assert not w.Search("old")
    w.Edit("new.py", "x = 1\n")
    w.Save("new.py")
    assert [path.name for path in tmp_path.iterdir()] == ["new.py"]


@pytest.mark.parametrize("again", ["refresh", "restart"])
def test_what_couldnt_be_read_is_read_again(open_workspace, monkeypatch, again):
    def fail(path):
        if path.endswith(("lib.py", "alone.py")):
            raise OSError(errno.EIO, os.strerror(errno.EIO))
        return read(path)
    read = sourcefiles.ReadSource
    with monkeypatch.context() as patch:
        patch.setattr(sourcefiles, "ReadSource", fail)
        w = open_workspace({"lib.py": LIB, "main.py": MAIN, "alone.py": "lonely = 1\n"})  # which nobody asks about
        with pytest.raises(OSError, match="Input/output error"):
            w.Complete("lib.py", 1, 0)
    if again == "refresh":
        w.Refresh()
        w.Settle()
    else:
        w = open_workspace()
    assert (w.Search("lonely"), thing_has(w)) == ([("lonely", "", "alone.py")], {"old"})


def test_a_file_that_another_program_wrote_is_known_once_it_is_opened(open_workspace, tmp_path):
    w = open_workspace({"lib.py": LIB, "main.py": MAIN + "import new\nnew.x\n"})
    for path, text in ("lib.py", LIB.replace("old", "new")), ("new.py", "x = 1\n"):
        (tmp_path / path).write_text(text)
        w.Edit(path, text + "# typed\n")
        w.Settle()
    assert (thing_has(w), what(w, "main.py", 6, "new.x")) == ({"new"}, "int")


def test_a_file_can_be_typed_whose_folder_is_gone(open_workspace, tmp_path):
    w = open_workspace({"main.py": "import lib.kit\nlib.x\n", "lib/kit.py": ""})
    shutil.rmtree(tmp_path / "lib")
    w.Edit("lib/__init__.py", "x = 1\n")
    w.Save("lib/__init__.py")
    w.Settle()
    assert what(w, "main.py", 2, "lib.x") == "int"


def test_right_behind_a_close_the_text_of_the_file_counts(open_workspace):
    text = "def f():\n    x = 1\n    x\n"
    w = open_workspace({"main.py": text})
    w.Edit("main.py", text.replace("1", "'s'"))
    w.Settle()
    w.Close("main.py")
    assert what(w, "main.py", 3, "x") == "int"


def test_a_save_that_has_no_time_to_compare_has_its_readers_scanned_again(open_workspace, monkeypatch):
    w = open_workspace({"lib.py": LIB, "main.py": "import lib\nlib.late(1)\n"})
    monkeypatch.setattr(workspace, "kSecondsForSave", 0)
    w.Edit("lib.py", LIB + "def late(a):\n    a\n")
    w.Save("lib.py")
    w.Settle()
    assert what(w, "lib.py", 8, "a") == "int"


def test_a_comment_saved_in_a_file_that_was_ahead_of_the_clock_costs_nothing_learned(open_workspace, tmp_path):
    (tmp_path / "lib.py").write_text(LIB)
    os.utime(tmp_path / "lib.py", (time.time() + 60,) * 2)
    w = open_workspace({"main.py": MAIN})
    w.Edit("lib.py", LIB + "# typed\n")
    w.Save("lib.py")
    for _ in range(2):
        w.Settle()
        w = open_workspace()
        assert what(w, "lib.py", 6, "a") == "str"


def test_an_edit_right_behind_a_save_costs_no_reader_a_scan_after_a_restart(open_workspace):
    w, scanned = open_workspace({"lib.py": LIB, "main.py": MAIN}), set()
    w.Edit("lib.py", LIB + "# typed\n")
    w.Save("lib.py")
    w.Edit("lib.py", LIB + "# typed on\n")
    w.Settle()
    w.destroy()
    sweepplanner._DbgSetScanHook(lambda item: scanned.add(item.scope.loc.fName))
    try:
        open_workspace()
    finally:
        sweepplanner._DbgSetScanHook(None)
    assert "main.py" not in scanned


def test_while_nothing_changes_the_database_isnt_asked_what_is_owed(open_workspace, monkeypatch):
    w = open_workspace({"lib.py": LIB, "main.py": MAIN})
    while w.Step():
        pass
    monkeypatch.setattr(w.fManager.fFactVault, "GetOwed", None)
    w.Step()


def test_owed_scans_end_and_begin_again_with_the_next_change(open_workspace, tmp_path, monkeypatch):
    monkeypatch.setattr(rescans, "kMaxRounds", 3)
    w, rounds = open_workspace({"main.py": "import lib\nlib.take(1)\n"}), iter(range(50))
    for _ in range(4):
        (tmp_path / "lib.py").write_text("def take(a):\n    a\n")
        w.Refresh()
        w.Settle()
        assert what(w, "lib.py", 2, "a") == "int"
        (tmp_path / "lib.py").unlink()
        w.Refresh()
        w.Settle()
    main = namefacts.WildcardScope(w.Location("main.py"))
    monkeypatch.setattr(w.fManager.fFactVault, "GetOwed", lambda: ({(next(rounds),): main}, []))  # they undo each other
    w.Edit("main.py", "import lib\n")
    w.Save("main.py")
    w.Settle()
    assert next(rounds) == 3


def test_however_many_files_are_edited_before_a_save_callers_teach_each(open_workspace, monkeypatch):
    monkeypatch.setattr(rescans, "kMaxRounds", 2)
    names = [f"lib{i}" for i in range(5)]
    w = open_workspace({"main.py": "".join(f"import {name}\n{name}.take(1)\n" for name in names)} | {f"{name}.py": "" for name in names})
    for name in names:
        w.Edit(f"{name}.py", "def take(a):\n    a\n")
        w.Edit(f"{name}.py", "def take(a):\n    a\n#")
        w.Settle()
    assert [what(w, f"{name}.py", 2, "a") for name in names] == ["int"] * 5


def test_a_new_module_is_taught_by_its_callers_also_while_its_package_has_unsaved_text(open_workspace, tmp_path):
    w = open_workspace({"p/__init__.py": "x = 1\n", "main.py": "from p import sub\nsub.sell(1)\n"})
    w.Edit("p/__init__.py", "x = 1\ny = 2\n# typed\n")
    w.Settle()
    for _ in range(2):  # as by changing branches
        (tmp_path / "p/sub.py").write_text("def sell(count):\n    count\n")
        w.Refresh()
        w.Settle()
        assert what(w, "p/sub.py", 2, "count") == "int"
        (tmp_path / "p/sub.py").unlink()
        w.Refresh()
        w.Settle()


def test_the_line_being_edited_defines_nothing_until_it_is_left(open_workspace):
    w = open_workspace({"main.py": "pass\npass\n", "other.py": ""})
    for leave in (lambda: w.Edit("other.py", "\n"), lambda: w.Edit("main.py", "x = 1\n0\n"), lambda: w.Search("x"),
                  lambda: w.Complete("main.py", 2, 0), lambda: w.Complete("other.py", 1, 0), lambda: w.Save("main.py")):
        w.Close("main.py")
        w.Edit("other.py", "pass\n")
        w.Edit("main.py", "x = 1\npass\n")
        w.Save("other.py")
        w.Settle()
        assert what(w, "main.py", 1, "x") == ""
        leave()
        w.Settle()
        assert what(w, "main.py", 1, "x") == "int"


@pytest.mark.parametrize("pasted, line", [("import os\n", 1), ("import os\nos.", 2)])
def test_whole_lines_that_come_at_once_define_their_names(open_workspace, pasted, line):
    w = open_workspace()
    w.Edit("new.py", pasted)
    assert what(w, "new.py", line, "os") == "os"


def test_on_the_blank_row_below_all_that_stands_above_is_offered(open_workspace):
    w, text = open_workspace({"main.py": ""}), ""
    for row, wanted in [("import os", "os"), ("class A:", "A"), ("    def f(self, size):", "self size"),
                        ("        for item in size:", "item"), ("            total = item", "item total")]:
        indent = " " * (len(row) - len(row.lstrip()) + 4 * row.endswith(":"))
        offered = []
        for typed in (row, f"{row}\n{indent}", f"{row}\n{indent}x"):
            w.Edit("main.py", text + typed)
            offered.append(w.Complete("main.py", (text + typed).count("\n") + 1, len(typed.rpartition("\n")[2])))
        assert [set(wanted.split()) - set(names) for names in offered[1:]] == [set(), set()]
        text += row + "\n"


def test_a_call_written_before_its_callee_teaches_it(open_workspace):
    w = open_workspace({"main.py": "f(1.5)\n"})
    w.Edit("main.py", "f(1.5)\n# edited\ndef f(a):\n    a\n")
    w.Settle()
    assert what(w, "main.py", 4, "a") == "float"


def test_a_scan_learns_the_same_when_one_before_it_asked_for_a_longer_chain_of_calls(open_workspace):
    calls = "".join(f"def f{i}(a):\n    if a:\n        return f{i + 1}(a)\n    return f{i + 1}(1)\n" for i in range(7))
    w = open_workspace({"chain.py": f"{calls}def f7(a):\n    return Cat()\nclass Cat:\n    pass\n",
                        "a.py": "import chain\ndeep = chain.f0(1)\ndeep.x = 1\n",
                        "b.py": "import chain\nnear = chain.f3(1)\nnear.seen = 1\n",
                        "main.py": "import chain\nchain.Cat().x\n"})
    assert "seen" in w.Complete("main.py", 2, 12)


def test_a_new_parameter_is_offered_in_a_call_that_begins_in_the_blank_row_below(open_workspace):
    w, text = open_workspace({"main.py": "def f(a):\n    a\n"}), "def f(a, new=1):\n    a\n"
    for typed in (text, text + "\n\n", text + "\nf(\n"):
        w.Edit("main.py", typed)
        w.Settle()
    assert "new=" in w.Complete("main.py", 4, 2)


def test_the_edited_file_is_scanned_before_the_rest_of_the_project(open_workspace):
    w, scanned = open_workspace({f"{name}.py": LIB for name in "abcd"}, scan=False), []
    w.Scan()
    w.Edit("c.py", LIB + "pass\n")
    sweepplanner._DbgSetScanHook(lambda item: item.scope.name == "*" and scanned.append((item.scan_name, item.scope.loc.fName)))
    try:
        w.Settle()
    finally:
        sweepplanner._DbgSetScanHook(None)
    assert next(name for scan, name in scanned if scan == ":derived") == "c.py"


def test_a_question_waits_only_for_those_who_teach_what_it_asks(open_workspace):
    defs = "def take(a):\n    a\ndef give(b):\n    b\ndef call():\n    give(1)\n"
    w = open_workspace({"lib.py": defs, "taker.py": "import lib\nlib.take(1)\n", "giver.py": "import lib\nlib.give(1)\n"})
    scanned = set()
    sweepplanner._DbgSetScanHook(lambda item: scanned.add(item.scope.loc.fName))
    try:
        w.Edit("lib.py", defs + "def new")
        assert (what(w, "lib.py", 7, "1"), scanned) == ("int", set())  # nor for any while a name is typed that all can see
        assert (what(w, "lib.py", 2, "a"), "taker.py" in scanned, "giver.py" in scanned) == ("int", True, False)
        w.Settle()
        assert "giver.py" in scanned
    finally:
        sweepplanner._DbgSetScanHook(None)


def test_what_was_offered_stays_at_each_key_behind_a_save_of_a_module_between(open_workspace):
    w = open_workspace({"hub.py": "from kit import K\nimport os\n", "kit.py": "class K: pass\nK().x\n",
                        "main.py": "from hub import K\nK().taught = 1\n"})
    offered = ["taught" in w.Complete("kit.py", 2, 4)]
    w.Edit("hub.py", "from kit import K\n")
    w.Save("hub.py")
    offered += ["taught" in w.Complete("kit.py", 2, 4) for _ in range(3)]
    assert all(offered)


def test_star_imports_that_change_places_bind_the_names_of_the_other(open_workspace):
    one, two = "from one import *\n", "from two import *\n"
    w = open_workspace({"one.py": "x = 1\n", "two.py": "x = 's'\n", "hub.py": one + two, "main.py": "import hub\nhub.x\n"})
    assert what(w, "main.py", 2, "hub.x") == "str"
    w.Edit("hub.py", two + one)
    assert what(w, "main.py", 2, "hub.x") == "int"
    w.Save("hub.py")
    assert what(open_workspace(), "main.py", 2, "hub.x") == "int"
    assert what(open_workspace({"hub.py": one + two}), "main.py", 2, "hub.x") == "str"


HUB = """\
def f(a):
    b = a
    return b
X = 1
Y = X
class K:
    def m(self):
        self.x = 1
"""


@pytest.mark.parametrize("old, new, is_seen", [
    ("def f", "# a comment\n\ndef f", False),
    ("    def m", "    # a comment\n    def m", False),
    ("    return", "    c = 1\n    return", False),
    ("    return", "    len(a)\n    return", False),
    ("b = a", "b = 1", True),
    ("    return", "    a.new = 1\n    return", True),
    ("X = 1\nY = X\n", "Y = X\nX = 1\n", True),
    ("self.x = 1", "self.x = 's'", True),
    ("Y = X", "def g(): pass", True),
])
def test_readers_are_scanned_again_for_what_they_can_see_of_a_change_and_nothing_learned_is_lost(open_workspace, old, new, is_seen):
    w, text = open_workspace({"hub.py": HUB, "main.py": "import hub\nhub.f(1)\nhub.K().m()\n"}), HUB.replace(old, new)
    scanned = set()
    sweepplanner._DbgSetScanHook(lambda item: scanned.add(item.scope.loc.fName))
    try:
        w.Edit("hub.py", text)
        w.Close("hub.py")
        w.Edit("hub.py", text)
        w.Save("hub.py")
        w.Settle()
        assert scanned == ({"hub.py", "main.py"} if is_seen else {"hub.py"})
        scanned.clear()
        w = open_workspace()
        assert (what(w, "hub.py", text[:text.index("return")].count("\n") + 1, "a"), scanned) == ("int", set())
    finally:
        sweepplanner._DbgSetScanHook(None)


def test_in_a_long_def_whose_names_rest_on_one_another_no_key_has_to_wait(open_workspace):
    lines = ["def f(a0):\n", *(f"    a{i} = a{i - 1}.x\n" for i in range(1, 4000)), "    return a3999\n"]
    w = open_workspace({"main.py": "".join(lines)})
    begin = time.process_time()
    for new in ("    b = 1\n", "    b = 1\n    c = 1\n"):
        w.Edit("main.py", lines[0] + new + "".join(lines[1:]))
        found = w.Complete("main.py", 4, 4)
    assert "b" in found
    assert time.process_time() - begin < 5


def test_questions_need_no_scan_and_stepping_ends(open_workspace):
    w = open_workspace({"lib.py": LIB, "main.py": MAIN}, scan=False)
    for _ in range(100):  # a question has little time, but what it has scanned stays
        if thing_has(w):
            break
    assert (thing_has(w), what(w, "lib.py", 6, "a")) == ({"old"}, "")
    w.Scan()
    while w.Step():
        pass
    assert what(w, "lib.py", 6, "a") == "str"


def test_a_def_that_is_cut_out_and_put_back_teaches_all_its_callers(open_workspace):
    callers = {f"m{i}.py": "import kit\nclass Part: pass\npart = Part()\nkit.put(part)\npart.\n" for i in range(9)}
    w = open_workspace({"kit.py": (kit := "def put(x):\n    x.mark = 1\n"), **callers})
    w.Edit("kit.py", "pass\n")
    w.Settle()
    w.Edit("kit.py", kit)
    w.Settle()
    assert all("mark" in w.Complete(path, 5, 5) for path in callers)


def test_what_passes_through_two_defs_is_known_when_both_are_saved_at_once(open_workspace):
    callers = {f"{name}.py": "import mid\nclass Part: pass\npart = Part()\nmid.hand_on(part)\npart.\n" for name in "az"}
    w = open_workspace(texts := {"kit.py": "def put(x):\n    x.mark = 1\n",
                                 "mid.py": "import kit\ndef hand_on(x):\n    kit.put(x)\n", **callers})
    for path in ("kit.py", "mid.py"):
        w.Edit(path, texts[path] + "def more(): pass\n")
        w.Settle()
    for path in ("kit.py", "mid.py"):
        w.Save(path)
    w.Settle()
    assert all("mark" in w.Complete(path, 5, 5) for path in callers)


def test_what_a_def_hands_on_is_learned_from_all_its_callers_and_stays_when_its_module_moves(open_workspace, tmp_path):
    callers = {f"{name}.py": "import kit\nclass Part: pass\npart = Part()\nkit.hand_on(part)\npart.\n" for name in "az"}
    module, package = tmp_path / "kit.py", tmp_path / "kit/__init__.py"
    package.parent.mkdir()
    w = open_workspace({"kit.py": "def hand_on(x):\n    put(x)\ndef put(x):\n    x.mark = 1\n", **callers})
    for before, now in (module, package), (package, module):
        assert all("mark" in w.Complete(path, 5, 5) for path in callers)
        before.rename(now)
        w.Refresh()
        w.Settle()
        w = open_workspace()  # what was stored of the former file is read only when the next has taught the same
    assert all("mark" in w.Complete(path, 5, 5) for path in callers)


def test_defs_that_call_each_other_are_at_rest_again_soon_behind_a_save(open_workspace):
    """Two of them also await another caller when one that they had is gone."""
    w = open_workspace({"tools.py": """\
def logged(func):
    def wrapper(n):
        return func(n)
    return wrapper
def walk(n):
    return step(n)
step = logged(walk)
""", "app.py": (text := """\
from tools import logged, step, walk
def first(n):
    step(n)
    old(n)
@logged
def old(n):
    pass
def third(n):
    oldest(n)
oldest = logged(old)
f = logged(first)
def last(n):
    walk(n)
""")})
    w.Edit("app.py", text.replace("@logged\ndef old(n):\n    pass\n", ""))
    w.Save("app.py")
    assert not all(w.Step() for _ in range(100))


# ---- the place of the cursor

PLACES = '''\
class Shop:
    def sell(self, item: str, *, count=1):
        __hidden = total = 1
        {}
outer = "a"
'''


@pytest.mark.parametrize("typed, wanted", [
    ("item.up$per()", "upper -item"),
    ("é = 'é'; item .  $", "upper"),
    ("print(1, item.split()[0].$", "upper"),
    ("(item  # a comment\n .strip()\n .$)", "upper"),
    ("f'{item.$}'", "upper"),
    ("'a'.$", "upper"),
    ("().$", "index -upper"),
    ("$", "self item total __hidden outer Shop len -sell"),
    ("self.sell($", "item= count= total -self="),
    ("self.sell((1, $", "total -count="),
    ("self.sell('a', count=$", "total -count="),
    ("def inner(a): a + $1", "a total"),
    ("x = 1.$", ""),
    ("x = 1_$", ""),
    ("x = (1).$", "real"),
    ("x = 1 if $", "total"),
    ("'item.$'", ""),
    ("# item.$", ""),
])
def test_what_is_offered_at_the_cursor(open_workspace, typed, wanted):
    before, _, after = PLACES.format(typed).partition("$")
    w = open_workspace({"main.py": before + after})
    offered = w.Complete("main.py", before.count("\n") + 1, len(before.rpartition("\n")[2]))
    assert [word for word in wanted.split() if (word.lstrip("-") in offered) == word.startswith("-")] == []
    assert wanted or not offered


def test_a_blank_row_lies_in_the_scope_of_its_column(open_workspace):
    w = open_workspace({"main.py": "class A:\n    member = 1\n    def f(self, local):\n        pass\n        \nlast = 1\n"})
    assert [{"member", "local"} & set(w.Complete("main.py", 5, column)) for column in (0, 4, 8)] == [set(), {"member"}, {"local"}]


def test_symbols_are_what_a_file_defines_for_others(open_workspace):
    w = open_workspace({"pkg/a.py": "import os as x_os\nx_top = 1\nclass X_A:\n    def x_m(self, x_arg):\n"
                                    "        x_local = self.x_attr = 1\n        def x_inner(): pass\n"
                                    "        if not x_arg:\n            def x_arg(): pass\n"
                                    "try: from os import x_old\nexcept ImportError:\n    def x_old(): pass\n"})
    assert w.Search("x_") == [(name, scope, "pkg/a.py") for name, scope in [
        ("X_A", ""), ("x_arg", "X_A.x_m"), ("x_attr", "X_A"), ("x_inner", "X_A.x_m"), ("x_m", "X_A"), ("x_old", ""), ("x_top", "")]]
    w.Edit("pkg/a.py", "def x_new(): pass\n")
    w.Edit("unwritten.py", "\ufeffclass X_B: pass\n")
    w.Settle()
    assert w.Search("x_") == [("X_B", "", "unwritten.py"), ("x_new", "", "pkg/a.py")]
    w.Edit("pkg/a.py", "x_typed = 1\n")
    assert w.Search("x_") == [("X_B", "", "unwritten.py"), ("x_typed", "", "pkg/a.py")]


def test_a_reopened_project_is_searched_without_asking_the_facts_of_each_file(open_workspace, tmp_path, monkeypatch):
    def search(w):
        return [w.Search(*fragments) for fragments in (["x_"], ["x_m", "cat"], ["x_", "own"], ["qq"], [])]

    cat = "class X_Cat:\n    def x_m(self): self.x_set = 1\n"
    files = {"own.py": f"{cat}{cat}    x_last = 1\nx_top = 1\n", "taught.py": cat, "main.py": "import taught\ntaught.X_Cat.x_given = 1\n"}
    found = search(open_workspace(files))
    assert ("x_given", "X_Cat", "taught.py") in found[0]
    read, w = [], open_workspace(scan=False)
    ask = w.fManager.fFactVault.ReadScopeDataRecords
    monkeypatch.setattr(w.fManager.fFactVault, "ReadScopeDataRecords", lambda loc, *rest: read.append(loc.fName) or ask(loc, *rest))
    assert (search(w), set(read)) == (found, {"taught.py"})
    w.Edit("own.py", "def x_new(): pass\n")
    w.Settle()
    assert w.Search("x_", "own") == [("x_new", "", "own.py")]
    w.destroy()
    (tmp_path / "main.py").write_text("x_main = 1\n")
    w = open_workspace()
    assert w.Search("x_") == sorted({*found[0], ("x_main", "", "main.py")} - {("x_given", "X_Cat", "taught.py")})
    assert search(w) == search(open_workspace(database=":memory:"))


def test_a_derived_scan_reads_the_facts_of_its_file_at_once(open_workspace, tmp_path, monkeypatch):
    calls = "".join(f"def f{i}():\n    lib.take({i})\n" for i in range(60))
    open_workspace({"lib.py": "def take(a):\n    a\n", "main.py": f"import lib\n{calls}"}).destroy()
    (tmp_path / "lib.py").write_text("def take(new):\n    new\n")
    read, w = [], open_workspace(scan=False)
    ask = w.fManager.fFactVault.ReadScopeDataRecords
    monkeypatch.setattr(w.fManager.fFactVault, "ReadScopeDataRecords", lambda loc, *rest: read.append(loc.fName) or ask(loc, *rest))
    w.Scan()
    w.Settle()
    assert (w.Resolve("lib.py", 2, "new"), read.count("main.py")) == ([("instance", "builtins", "int")], 1)


def test_a_file_whose_facts_cant_be_read_isnt_stored_without_symbols(open_workspace, monkeypatch):
    w = open_workspace({"main.py": "x_1 = 1\n"}, scan=False)
    with monkeypatch.context() as unreadable:
        unreadable.setattr(w.fManager.fFactVault, "ReadScopeDataRecords", lambda *args: [])
        w.Scan()
        w.Settle()
        assert len(w.Search("x_")) == 1
    assert len(open_workspace().Search("x_")) == 1


def test_symbols_are_stored_with_the_scans_and_in_idle_moments(open_workspace, tmp_path, monkeypatch):
    w = open_workspace({f"m{i}.py": f"def x{i}(a):\n    a\n" for i in range(60)})
    forget_facts(w)
    with monkeypatch.context() as unreadable:
        unreadable.setattr(w.fManager.fFactVault, "ReadScopeDataRecords", None)
        assert len(w.Search("x")) == 60
    (tmp_path / "main.py").write_text("".join(f"import m{i}\nm{i}.x{i}(1)\n" for i in range(60)))
    w.Refresh()
    while w.Step():
        pass
    monkeypatch.setattr(w.fManager.fFactVault, "SaveSymbols", None)
    w.destroy()


def test_a_search_asks_the_facts_only_of_what_others_teach(open_workspace, tmp_path, monkeypatch):
    names = "own", "saved", "unsaved"
    files = {f"{name}.py": "class X_Cat:\n    def x_m(self):\n        self.x_set = 1\n" for name in names}
    w = open_workspace(files)
    w.Edit("main.py", "import unsaved\nunsaved.X_Cat.x_a = 1\n")
    (tmp_path / "other.py").write_text("import saved\nsaved.X_Cat.x_b = 1\n")
    w.Refresh()
    w.Settle()
    forget_facts(w)
    read, vault = [], w.fManager.fFactVault
    ask = vault.ReadScopeDataRecords
    monkeypatch.setattr(vault, "ReadScopeDataRecords", lambda loc, *rest: read.append(loc.fName) or ask(loc, *rest))
    found = [(name, "" if name == "X_Cat" else "X_Cat", path) for path in files for name in ("X_Cat", "x_m", "x_set")]
    found += [("x_a", "X_Cat", "unsaved.py"), ("x_b", "X_Cat", "saved.py")]
    assert (w.Search("x_"), set(read)) == (sorted(found), {"saved.py", "unsaved.py"})
    w.Edit("main.py", "")

    def decline(*args, **keywords):  # as while another window writes
        vault.fDeclined = True
        return False

    monkeypatch.setattr(vault, "SaveDataForFile", decline)
    (tmp_path / "late.py").write_text("import own\nown.X_Cat.x_c = 1\n")
    w.Refresh()
    w.Settle()
    forget_facts(w)
    assert w.Search("x_") == sorted([*found[:-2], found[-1], ("x_c", "X_Cat", "own.py")])


def test_what_a_slow_disk_left_unfinished_behind_a_restart_is_answered_when_asked_again(open_workspace, monkeypatch):
    open_workspace({"lib.py": "def make():\n    return 'a'\n", "main.py": "import lib\nlib.make()\n"})
    w = open_workspace(scan=False)
    read = w.fManager.fFactVault.ReadScopeDataRecords
    with monkeypatch.context() as disk, questions_may_take(0.1):
        disk.setattr(w.fManager.fFactVault, "ReadScopeDataRecords", lambda *args: time.sleep(0.2) or read(*args))
        assert (what(w, "main.py", 2, "lib.make()"), w.fIncomplete) == ("", "out-of-time")
    assert what(w, "main.py", 2, "lib.make()") == "str"


def test_what_a_def_sets_is_known_at_once_when_its_module_has_moved_while_the_project_was_closed(open_workspace, tmp_path):
    user = "import kit\nclass Part: pass\npart = Part()\nkit.put(part)\npart.\n"
    open_workspace({"kit.py": "def put(x):\n    x.mark = 1\n", "user.py": user})
    (tmp_path / "kit").mkdir()
    (tmp_path / "kit.py").rename(tmp_path / "kit/__init__.py")
    open_workspace()
    assert "mark" in open_workspace(scan=False).Complete("user.py", 5, 5)
