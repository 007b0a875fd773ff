"""Whatever happened to the files, the caches and the process: once all is settled, answers are those of the present text."""
import os
import random

import pytest

import fuzz
from fuzz import histories
from pysource import sweepplanner
from pysource.workspace import CWorkspace

TYPES = {"1": "int", '"s"': "str", "1.5": "float", 'b"x"': "bytes"}
TEXTS = {
    "lib.py": "def f(a):\n    a\n    return {0}\nclass K:\n    def __init__(self):\n        self.v = {1}\n"
              "    def m(self, q):\n        q\n",
    "a.py": "import lib\ndef g():\n    pass\n    {call}\nx = {1}\n",
    "b.py": "import lib, a\nlib.f({0})\nk = lib.K()\nk.m(a.x)\n",
}


def text_of(name, literals, first_line="pass"):
    call = "pass" if literals[0] == 'b"x"' else f"lib.f({literals[0]})"
    return first_line + "\n" + TEXTS[name].format(*literals, call=call)


def expected(literals):
    lib, a, b = ([TYPES[literal] for literal in literals[name]] for name in TEXTS)
    return {("lib.py", 3, "a"): {b[0]} | ({a[0]} - {"bytes"}), ("lib.py", 9, "q"): {a[1]},
            ("b.py", 3, "lib.f()"): {lib[0]}, ("b.py", 3, "k.v"): {lib[1]}}


def test_what_callers_taught_survives_edits_that_were_never_saved(open_workspace):
    w = open_workspace({name: text_of(name, ["1", "1"]) for name in TEXTS})
    w.Edit("lib.py", text_of("lib.py", ["1.5", "1"]))
    w.Settle()
    assert open_workspace().Resolve("lib.py", 3, "a") == [("instance", "builtins", "int")]


CALLEE = "def f(a):\n    a\n"
INT = [("instance", "builtins", "int")]


def noticed(w, open_workspace, is_open):
    """The workspace that knows of changed files: this one, or the next where they changed while the project was closed."""
    if not is_open:
        return open_workspace()
    w.Refresh()
    w.Settle()
    return w


@pytest.mark.parametrize("before", [{}, {"lib.py": "pass\n"}], ids=["made", "written"])
def test_callers_teach_what_was_defined_while_the_project_was_closed(open_workspace, before):
    open_workspace({"main.py": "import lib\nlib.f(1)\n", **before})
    assert open_workspace({"lib.py": CALLEE}).Resolve("lib.py", 2, "a") == INT


def save(w, tmp_path):
    w.Edit("lib.py", CALLEE)
    w.Save("lib.py")


def edit(w, tmp_path):
    for last_line in "", "#":  # the line being edited defines nothing, so leave it
        w.Edit("lib.py", CALLEE + last_line)


def write(w, tmp_path):
    (tmp_path / "lib.py").write_text(CALLEE)
    w.Refresh()


@pytest.mark.parametrize("before", ["pass\n", CALLEE], ids=["defined", "defined again"])
@pytest.mark.parametrize("define", [save, edit, write])
@pytest.mark.parametrize("restart", ["", "before", "behind"])
def test_calls_teach_what_is_defined_after_their_scan(open_workspace, tmp_path, before, define, restart):
    """Such a scan has learned nothing, and is to run again all the same."""
    w = open_workspace({"lib.py": before, "pkg/__init__.py": "from lib import f\n", "main.py": "import pkg\npkg.f(1)\n"})
    if before == CALLEE:
        w.Edit("lib.py", "pass\n")
        w.Save("lib.py")
        w.Settle()
    if restart == "before":
        w = open_workspace()
    define(w, tmp_path)
    if restart == "behind":  # at once: nothing is scanned yet
        if define is edit:
            w.Save("lib.py")
        w = open_workspace()
    w.Settle()
    assert w.Resolve("lib.py", 2, "a") == INT


def test_what_a_chain_of_calls_teaches_comes_back_when_two_of_its_files_change(open_workspace):
    files = {
        "app.py": "import lib, make\ndef view():\n    return lib.Reply()\nmake.wrap(view)\n",
        "lib.py": "class Reply:\n    def then(self, callback):\n        callback(self)\n",
        "make.py": "def wrap(view):\n    def finish(reply):\n        def callback(r):\n            r\n        reply.then(callback)\n"
                   "    def wrapper():\n        reply = view()\n        finish(reply)\n"}
    open_workspace(files)
    w = open_workspace({name: files[name] + "pass\n" for name in ("lib.py", "make.py")})
    assert w.Resolve("make.py", 4, "r") == [("instance", "lib", "Reply")]


def test_calls_teach_defs_that_are_typed_below_them_before_the_file_is_saved(open_workspace):
    text, known = "class K:\n    def m(self):\n        one(1)\n        two(2)\n        self.three(3)\n", []
    w = open_workspace({"main.py": text})
    for typed in "    def three(self, a):\n        a\n", "def one(a):\n    a\n", "def two(a):\n    a\n":
        for row in typed.splitlines(keepends=True):
            w.Edit("main.py", text := text + row)
        w.Edit("main.py", text + "\n")  # the line being edited defines nothing, so leave it
        w.Settle()
        known.append(w.Resolve("main.py", text.count("\n"), "a"))
    assert known == [INT] * 3


GAME = "class Player: pass\ndef score(q):\n    q.points = 0\ndef play(p):\n    score(p)\n"
CALLS = "me = Player()\nplay(me)\nme.points\n"
MAIN = f"from game import *\n{CALLS}"


@pytest.mark.parametrize("saves", [False, True], ids=["unsaved", "saved"])
@pytest.mark.parametrize("files, path, old, new, times", [
    ({"game.py": GAME + CALLS}, "game.py", "= 0", "= 1", 2),
    ({"game.py": GAME + CALLS}, "game.py", "\nplay(me)", "\n", 2),
    ({"game.py": GAME, "main.py": MAIN.replace("play", "score")}, "game.py", "= 0", "= 1", 2),
    ({"game.py": GAME, "main.py": MAIN}, "main.py", "\nplay(me)", "\n", 2),
    ({"game.py": GAME, "main.py": MAIN.replace("play", "score")}, "main.py", "\nscore(me)", "\n", 12),
], ids=["the def", "the call", "the def, called elsewhere", "the call of one elsewhere", "the call, over and over"])
def test_who_edits_a_def_or_its_call_keeps_what_that_sets_on_its_parameters(open_workspace, files, path, old, new, times, saves):
    w, asked = open_workspace(files), "main.py" if "main.py" in files else "game.py"
    for i in range(times):
        w.Edit(path, files[path] if i % 2 else files[path].replace(old, new))
        if saves:
            w.Save(path)
            w.Settle()
        w.Resolve(asked, 1, "me")  # who asks elsewhere has left the line being edited
        w.Settle()
    assert w.Resolve(asked, files[asked].count("\n"), "me.points") == INT


def test_what_a_def_sets_on_its_parameters_outlasts_that_its_callers_are_stale_meanwhile(open_workspace):
    files = {"utils.py": GAME + "def begin():\n    global level\n    level = 1\n",  # whereby who imports it is scanned again
             "main.py": MAIN.replace("game", "utils").replace("play", "score")}
    w = open_workspace(files)
    known = [w.Resolve("main.py", 4, "me.points")]
    for path in files:
        w.Edit(path, files[path] + "def more(): pass\n")
    for path in files:
        w.Save(path)
        w.Settle()
        known.append(w.Resolve("main.py", 4, "me.points"))
    assert known == [INT] * 3


def test_what_a_def_sets_on_its_parameters_goes_once_the_call_leads_elsewhere(open_workspace, tmp_path):
    w = open_workspace({"app/game.py": "def score(q):\n    q.points = 0\n",
                        "app/main.py": "import game\nclass Player: pass\nme = Player()\ngame.score(me)\nme.points\n"})
    assert w.Resolve("app/main.py", 5, "me.points") == INT
    (tmp_path / "game.py").touch()
    w.Refresh()
    w.Settle()
    assert w.Resolve("app/main.py", 5, "me.points") == []


def test_what_a_caller_taught_goes_with_it_though_scans_ran_before_anybody_looked(open_workspace, tmp_path):
    w = open_workspace({"lib.py": CALLEE, "main.py": "import lib\nlib.f(1)\n"})
    (tmp_path / "main.py").unlink()
    (tmp_path / "lib.py").write_text(CALLEE + "# another version, for which the call is scanned again\n")
    save(w, tmp_path)
    w.fManager.fInfoCache._fCrossFileData.Trim(0)
    w.fManager.fInfoCache._fSerializedStore.Trim(0)
    w.Settle()
    w.Refresh()
    w.Settle()
    assert w.Resolve("lib.py", 2, "a") == []


def test_callers_teach_a_module_that_was_away_for_a_while(open_workspace, tmp_path):
    w = open_workspace({"lib.py": CALLEE, "main.py": "import lib\nlib.f(1)\n"})
    (tmp_path / "lib.py").unlink()
    w.Refresh()
    w.Settle()
    assert open_workspace({"lib.py": CALLEE}).Resolve("lib.py", 2, "a") == INT


def test_a_new_module_is_taught_though_it_was_first_scanned_as_what_stood_in_for_it(open_workspace, tmp_path):
    text = f"{CALLEE}f(1)\n"
    w = open_workspace({"lib/lib/__init__.py": text}, scan=False)
    w.Scan()
    (tmp_path / "lib/__init__.py").write_text(text)
    w.Settle()
    assert open_workspace().Resolve("lib/__init__.py", 2, "a") == INT


def test_callers_teach_a_new_module_that_is_edited_before_it_is_scanned(open_workspace):
    open_workspace({"pkg/__init__.py": "from . import lib\nlib.f(1)\n"})
    w = open_workspace({"pkg/lib.py": "pass\n"}, scan=False)
    w.Scan()
    w.Edit("pkg/lib.py", CALLEE)
    w.Settle()
    assert w.Resolve("pkg/lib.py", 2, "a") == INT


def test_calls_go_back_to_a_def_once_the_module_that_hid_it_has_gone_while_the_project_was_closed(open_workspace, tmp_path):
    open_workspace({"lib.py": CALLEE, "new.py": CALLEE, "main.py": "from lib import *\nfrom new import *\nf(1)\n"}).destroy()
    (tmp_path / "new.py").unlink()
    assert open_workspace().Resolve("lib.py", 2, "a") == INT


@pytest.mark.parametrize("ending", ["close", "quit"])
def test_what_unsaved_text_took_from_others_comes_back_with_the_saved_one(open_workspace, ending):
    w = open_workspace({"lib.py": CALLEE, "pkg.py": "from lib import f\n", "main.py": "import pkg\npkg.f(1)\n"})
    w.Edit("pkg.py", "pass\n")
    w.Settle()
    assert w.Resolve("lib.py", 2, "a") == []
    if ending == "close":
        w.Close("pkg.py")
        w.Settle()
    else:
        w = open_workspace()
    assert w.Resolve("lib.py", 2, "a") == INT


def test_a_file_that_nobody_holds_facts_of_answers_anew_when_it_changes(open_workspace, tmp_path):
    w = open_workspace({"lib.py": "x = 's'\n", "main.py": "import lib\n"})
    assert w.Resolve("main.py", 1, "lib.x") != INT
    cache = w.fManager.fInfoCache
    cache._fCrossFileData.Trim(0)
    cache._fSerializedStore.Trim(0)
    w.Settle()
    assert w.Location("lib.py") not in cache._fPerFileDict
    (tmp_path / "lib.py").write_text("x = 1\n")
    w.Refresh()
    assert w.Resolve("main.py", 1, "lib.x") == INT


def test_a_changed_file_that_is_edited_before_its_scan_is_taught_again(open_workspace):
    open_workspace({"lib.py": CALLEE, "middle.py": "from lib import f\n", "main.py": "from middle import f\nf(1)\n"})
    w = open_workspace({"lib.py": CALLEE + "pass\n"}, scan=False)
    w.Edit("lib.py", CALLEE + "pass\npass\n")
    w.Scan()
    w.Settle()
    assert w.Resolve("lib.py", 2, "a") == INT


@pytest.mark.parametrize("folder, imported", [("project", "pkg"), ("more", "lib")])
def test_calls_go_over_to_a_package_that_hides_a_module(tmp_path, folder, imported):
    def write(path, text):
        (tmp_path / path).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / path).write_text(text)

    write("project/main.py", f"from {imported} import f\nf(1)\n")
    write("project/pkg/__init__.py", "from lib import f\n")
    write("more/other.py", "")
    write(f"{folder}/lib.py", CALLEE)
    with CWorkspace(tmp_path / "project", ":memory:", python_path=[tmp_path / "more"]) as w:
        for expected in ({"lib.py": INT}, {"lib.py": [], "lib/__init__.py": INT}):
            w.Scan()
            w.Settle()
            assert {name: w.Resolve(tmp_path / folder / name, 2, "a") for name in expected} == expected
            write(f"{folder}/lib/__init__.py", CALLEE)


def test_callers_teach_a_module_that_another_project_was_the_first_to_see(tmp_path):
    project, shared = tmp_path / "project", tmp_path / "shared"
    for folder in (project, shared):
        folder.mkdir()
    (project / "main.py").write_text("import lib\nlib.f(1)\n")

    def scan(folder, **more):
        w = CWorkspace(folder, tmp_path / "database", **more)
        w.Scan()
        w.Settle()
        return w

    scan(project, python_path=[shared]).destroy()
    (shared / "lib.py").write_text(CALLEE)
    scan(shared).destroy()
    with scan(project, python_path=[shared]) as w:
        assert w.Resolve(shared / "lib.py", 2, "a") == INT


@pytest.mark.parametrize("path_before", [[], ["other"]], ids=["longer", "other"])
def test_callers_teach_what_another_import_path_leads_them_to(open_workspace, tmp_path, path_before):
    open_workspace({"main.py": "import lib\nlib.f(1)\n", "other/lib.py": "pass\n", "src/lib.py": CALLEE},
                   python_path=[tmp_path / folder for folder in path_before])
    assert open_workspace(python_path=[tmp_path / "src"]).Resolve("src/lib.py", 2, "a") == INT


def test_callers_teach_their_neighbour_once_their_folder_is_a_project_of_its_own(open_workspace, tmp_path, database):
    open_workspace({"src/main.py": "import lib\nlib.f(1)\n", "src/lib.py": CALLEE}).destroy()
    with CWorkspace(tmp_path / "src", database) as w:
        w.Scan()
        w.Settle()
        assert w.Resolve("lib.py", 2, "a") == INT


@pytest.mark.parametrize("is_open", [False, True], ids=["closed", "open"])
def test_an_import_and_its_calls_go_over_to_each_better_place_that_comes_and_back(
        open_workspace, tmp_path, tmp_path_factory, is_open):
    places = "app/lib.py", "app/jobs/lib.py", ".venv", "src", "lib.py"
    files = *places[:2], ".venv/lib/python3/site-packages/lib.py", "src/lib.py", "lib.py"
    types = "int", "str", "float", "bytes", "int"
    w = open_workspace({"app/jobs/run.py": "import lib\nlib.f(1)\nlib.v\n", ".venv/pyvenv.cfg": "",
                        **{file: f"{CALLEE}v: {kind}\n" for file, kind in zip(files, types)}})
    best, away = 4, tmp_path_factory.mktemp("away")
    for next_best in 4, 3, 2, 1, 0, 1, 2, 3, 4:
        if next_best < best:
            (tmp_path / places[best]).rename(away / str(best))
        elif next_best > best:
            (away / str(next_best)).rename(tmp_path / places[next_best])
        best = next_best
        w = noticed(w, open_workspace, is_open)
        taught = [file for file in files[:best + 1] if w.Resolve(file, 2, "a")]
        assert (w.Resolve("app/jobs/run.py", 3, "lib.v"), taught) == (
            [("instance", "builtins", types[best])], [] if best == 2 else [files[best]])


@pytest.mark.parametrize("is_open", [False, True], ids=["closed", "open"])
def test_calls_teach_their_neighbour_in_a_package_once_it_no_longer_adapts_another_module_of_its_name(
        open_workspace, tmp_path, is_open):
    w = open_workspace({"app/__init__.py": "", "app/run.py": "import lib\nlib.f(1)\n", "app/lib.py": f"import lib\n{CALLEE}",
                        "jobs/kit/__init__.py": "from kit import part\n", "jobs/kit/part.py": "", "jobs/run.py": "import kit\n"})
    assert w.Resolve("jobs/run.py", 1, "kit.part") == [("module", "jobs.kit.part", "")]
    assert (w.Resolve("app/run.py", 2, "lib"), w.Resolve("app/lib.py", 3, "a")) == ([], [])
    (tmp_path / "app/lib.py").write_text(f"import os\n{CALLEE}")
    w = noticed(w, open_workspace, is_open)
    assert w.Resolve("app/lib.py", 3, "a") == INT


def test_calls_teach_a_module_above_only_while_its_folder_is_not_within_a_package(open_workspace, tmp_path):
    w = open_workspace({"app/__init__.py": "", "app/jobs/lib.py": CALLEE, "app/jobs/daily/run.py": "import lib\nlib.f(1)\n"})
    init = tmp_path / "app/jobs/__init__.py"
    for change, taught in (init.touch, []), (init.unlink, INT):
        change()
        w.Refresh()
        w.Settle()
        assert w.Resolve("app/jobs/lib.py", 2, "a") == taught


@pytest.mark.parametrize("is_open", [False, True], ids=["closed", "open"])
def test_callers_teach_their_own_project_as_soon_as_it_is_installed_in_place(open_workspace, tmp_path, is_open):
    installed = ".venv/lib/python3/site-packages/kit.pth"
    w = open_workspace({"lib.py": CALLEE, "kit/lib.py": CALLEE, "kit/tests/run.py": "import lib\nlib.f(1)\n", "kit/src/kit.py": "",
                        ".venv/pyvenv.cfg": "", installed: ""})
    for folder, taught in ("kit", "kit/lib.py"), ("", "lib.py"), ("kit/src", "kit/lib.py"):
        (tmp_path / installed).write_text(str(tmp_path / folder))
        w = noticed(w, open_workspace, is_open)
        assert [file for file in ("lib.py", "kit/lib.py") if w.Resolve(file, 2, "a")] == [taught]


@pytest.mark.parametrize("is_open", [False, True], ids=["closed", "open"])
@pytest.mark.parametrize("caller, imports, taught, before", [
    ("kit/tests/run.py", "tests.helpers", "kit/tests/helpers.py", ["tests/helpers.py"]),
    ("src/parts/run.py", ".base", "kit/src/parts/base.py", [])])
def test_callers_teach_what_only_a_project_that_is_installed_in_place_leads_them_to(
        open_workspace, tmp_path, caller, imports, taught, before, is_open):
    installed = ".venv/lib/python3/site-packages/kit.pth"
    callees = "tests/helpers.py", "kit/tests/helpers.py", "kit/src/parts/base.py"
    w = open_workspace({**dict.fromkeys(callees, CALLEE), caller: f"from {imports} import f\nf(1)\n", ".venv/pyvenv.cfg": "", installed: ""})
    for folder, wanted in ("kit/src", [taught]), ("", before):
        (tmp_path / installed).write_text(folder and str(tmp_path / folder))
        w = noticed(w, open_workspace, is_open)
        assert [file for file in callees if w.Resolve(file, 2, "a")] == wanted


@pytest.mark.parametrize("is_open", [False, True], ids=["closed", "open"])
def test_calls_teach_the_other_folder_of_a_package_as_long_as_it_says_that_it_has_one(open_workspace, tmp_path, install_at, is_open):
    install_at(tmp_path / "kit")
    w = open_workspace({"parts/__init__.py": "", "kit/parts/__init__.py": "", "kit/parts/lib.py": CALLEE,
                        "main.py": "from parts import lib\nlib.f(1)\n"})
    for text, taught in ("import pkgutil\n__path__ = pkgutil.extend_path(__path__, __name__)\n", INT), ("", []):
        (tmp_path / "parts/__init__.py").write_text(text)
        w = noticed(w, open_workspace, is_open)
        assert w.Resolve("kit/parts/lib.py", 2, "a") == taught


@pytest.mark.parametrize("is_open", [False, True], ids=["closed", "open"])
@pytest.mark.parametrize("imports", ["from core.lib import f", "import core.lib as lib\nf = lib.f"])
def test_calls_teach_a_module_that_comes_to_a_program_started_within_a_package(open_workspace, tmp_path, is_open, imports):
    packages = "api", "api/server", "api/server/core", "api/server/jobs"
    w = open_workspace({**{f"{package}/__init__.py": "" for package in packages}, "api/server/jobs/run.py": f"{imports}\nf(1)\n"})
    (tmp_path / "api/server/core/lib.py").write_text(CALLEE)
    w = noticed(w, open_workspace, is_open)
    assert w.Resolve("api/server/core/lib.py", 2, "a") == INT


@pytest.mark.parametrize("folder, taught", [("src", INT), ("env/src/other", [])])
def test_callers_teach_a_project_that_is_installed_in_place_but_not_its_environment(
        open_workspace, tmp_path, install_at, folder, taught):
    install_at(tmp_path / folder)
    w = open_workspace({"main.py": "import lib\nlib.f(1)\n", f"{folder}/lib.py": CALLEE, "env/pyvenv.cfg": ""})
    assert w.Resolve(f"{folder}/lib.py", 2, "a") == taught


@pytest.mark.parametrize("is_open", [False, True], ids=["closed", "open"])
@pytest.mark.parametrize("imports, before", [
    ("from kit.core import same", {"kit/other.py": ""}),
    ("from kit import core\nsame = core.same", {"kit/other.py": ""}),
    ("from kit.core import same", {"kit/core.py": "def same(x): ...\n"}),
    ("import kit.core\nsame = kit.core.same", {"kit/__init__.py": "", "kit/core.py": "def same(x): ...\n"}),
    ("from tool import same", {"tool.py": "from kit.core import same\n"}),
], ids=["installed", "joined", "upgraded", "edited", "needed by another"])
def test_callers_teach_what_an_installed_package_leads_them_to(
        open_workspace, tmp_path_factory, install_at, imports, before, is_open):
    install_at(site := tmp_path_factory.mktemp("site"))
    (site / "kit").mkdir()
    for name, text in before.items():
        (site / name).write_text(text)
    w = open_workspace({"lib.py": "class K:\n    def m(self, a):\n        a\n",
                        "main.py": f"import lib\n{imports}\nk = same(lib.K())\nk.m(1)\n"})
    if not is_open:
        w.destroy()
    (site / "kit/core.py").write_text("def same[T](x: T) -> T: ...\n")
    w = noticed(w, open_workspace, is_open)
    assert w.Resolve("lib.py", 3, "a") == INT


def test_callers_teach_what_is_installed_of_a_package_that_is_partly_the_project_s(open_workspace, tmp_path_factory, install_at):
    install_at(site := tmp_path_factory.mktemp("site"))
    (site / "org/kit").mkdir(parents=True)
    (site / "org/kit/other.py").touch()
    w = open_workspace({"org/own.py": "", "lib.py": "class K:\n    def m(self, a):\n        a\n",
                        "main.py": "import lib\nfrom org.kit.core import same\nk = same(lib.K())\nk.m(1)\n"})
    (site / "org/kit/core.py").write_text("def same[T](x: T) -> T: ...\n")
    w.Refresh()
    w.Settle()
    assert w.Resolve("lib.py", 3, "a") == INT


def test_what_class_methods_of_an_installed_class_set_is_known_beside_what_its_body_says(
        open_workspace, tmp_path_factory, install_at):
    install_at(site := tmp_path_factory.mktemp("site"))
    text = ("import absent\nclass Base:\n    kept = 1\n"
            "    @classmethod\n    def set_up(own):\n        own.made = 1\n        own.kept = absent.wrap(own.kept)\n"
            "    def __new__(cls):\n        cls.known = 1\n    def __init_subclass__(cls):\n        cls.kept = ''\n")
    (site / "lib.py").write_text(text)
    w = open_workspace({"main.py": "import lib\nclass Own(lib.Base): ...\nOwn.\n"})
    ask = lambda name: [w.Resolve("main.py", 2, f"{owner}.{name}") for owner in ("Own", "Own()")]
    assert ask("made") == ask("kept") == ask("known") == [INT, INT]
    assert {"made", "kept", "known"} <= w.Complete("main.py", 3, 4).keys()
    w.Edit(site / "lib.py", text.replace("made", "gone"))
    assert (ask("made"), ask("gone")) == ([[], []], [INT, INT])


def test_the_only_instance_of_an_installed_class_is_known(open_workspace, tmp_path_factory, install_at):
    install_at(site := tmp_path_factory.mktemp("site"))
    (site / "lib.py").write_text("class Pool:\n    one = None\n    @classmethod\n    def instance(cls):\n"
                                 "        if cls.one is None:\n            cls.one = cls()\n        return cls.one\n")
    w = open_workspace({"main.py": "import lib\nclass Own(lib.Pool):\n    one = None\n"})
    assert ("instance", "lib", "Pool") in w.Resolve("main.py", 1, "lib.Pool.instance()")
    assert w.Resolve("main.py", 3, "Own.one") == [("instance", "builtins", "None")]


@pytest.mark.parametrize("body", ["    pass{}\n    v: {}\n", "    def m(self):\n        pass{}\n        self.v = {}()\n"])
def test_a_question_right_behind_an_edit_of_a_class_sees_the_new_text(open_workspace, body):
    w = open_workspace({"lib.py": "class K:\n" + body.format("", "str"), "main.py": "from lib import K\nk: K\n"})
    w.Edit("lib.py", "class K:\n" + body.format("  # edited", "int"))
    at_once = w.Resolve("main.py", 2, "k.v")
    w.Settle()
    assert at_once == w.Resolve("main.py", 2, "k.v") == INT


@pytest.mark.parametrize("asks_first_at_the_line", [False, True])
def test_questions_see_the_present_text_while_a_scan_of_the_whole_file_is_due(open_workspace, asks_first_at_the_line):
    text = "class K:\n    def m(self):\n        self.v = {}\n    def n(self):\n        self.w = {}\n"
    w = open_workspace({"lib.py": "", "main.py": "from lib import K\nk: K\n"})
    w.Edit("lib.py", text.format(None, before := None))
    w.Save("lib.py")
    for value, name in TYPES.items():
        for line, values in (3, (value, before)), (5, (value, value)):
            w.Edit("lib.py", text.format(*values))
            if asks_first_at_the_line:
                w.Complete("lib.py", line, 13)
        assert w.Resolve("main.py", 2, "k.v") == w.Resolve("main.py", 2, "k.w") == [("instance", "builtins", name)]
        before = value


TYPED = """\
pass
class K:
    pass
    def __init__(self):
        self.own = 1
    def m(self):
        pass
def f(a):
    return a
def g():
    pass
    pass
"""


@pytest.mark.parametrize("row, typed, dot_row, before_dot, offered", [
    (1, "import os", 12, "os", "path"), (1, "v = 's'", 12, "v", "upper"), (3, "    v = 1", 7, "self", "v"),
    (4, "    def __init__(self, more):", 7, "self", "own"), (5, "        self.v = 1", 7, "self", "v"),
    (6, "    def new(self):", 12, "K()", "new"), (11, "    k = f(K())", 12, "k", "own"), (11, "    K.v = 1", 12, "K", "v")])
def test_a_dot_right_behind_an_edit_offers_what_it_offers_later(open_workspace, row, typed, dot_row, before_dot, offered):
    w, rows = open_workspace({"main.py": TYPED}), TYPED.split("\n")
    rows[row - 1] = typed
    edited, indent = "\n".join(rows), " " * (len(rows[dot_row - 1]) - 4)
    rows[dot_row - 1] = f"{indent}{before_dot}."
    for pause in (lambda: None, w.Step, w.Settle):
        w.Edit("main.py", edited)
        pause()
        w.Edit("main.py", "\n".join(rows))
        at_once = w.Complete("main.py", dot_row, len(rows[dot_row - 1]))
        w.Settle()
        assert offered in at_once and at_once == w.Complete("main.py", dot_row, len(rows[dot_row - 1]))
        w.Close("main.py")
        w.Settle()


def test_an_attribute_set_from_outside_goes_with_a_file_that_was_never_saved(open_workspace):
    w = open_workspace({"lib.py": "class K:\n    def m(self):\n        self.v\n"})
    for last_line in "", "#":
        w.Edit("main.py", "import lib\nk = lib.K()\nk.extra = 1\n" + last_line)
    w.Settle()
    assert "extra" in w.Complete("lib.py", 3, 13)
    w.Close("main.py")
    assert "extra" not in w.Complete("lib.py", 3, 13)


def test_an_edited_package_that_imports_itself_is_scanned_scope_by_scope(open_workspace):
    text = "from pkg import other\ndef f(a):\n    pass\ndef g():\n    f('s')\n"
    w = open_workspace({"pkg/__init__.py": text, "pkg/other.py": ""})
    w.Edit("pkg/__init__.py", "import os\n" + text)
    w.Complete("pkg/__init__.py", 1, 0)
    w.Edit("pkg/__init__.py", "import os\n" + text.replace("def g", "def h"))
    w.Edit("pkg/__init__.py", "import os\n" + text.replace("def g", "def h").replace("pass", "a."))
    assert "upper" in w.Complete("pkg/__init__.py", 4, 6)


def test_a_scan_that_fails_right_behind_an_edit_fails_no_question(open_workspace):
    def fail(item):
        raise ValueError("a fault in a scan")
    w = open_workspace({"main.py": "import os\n"})
    w.Edit("main.py", "import os\nos.")
    sweepplanner._DbgSetScanHook(fail)
    try:
        assert "path" in w.Complete("main.py", 2, 3)
    finally:
        sweepplanner._DbgSetScanHook(None)


@pytest.mark.parametrize("in_editor", [True, False])
def test_an_attribute_set_from_outside_goes_although_its_facts_were_trimmed(open_workspace, tmp_path, in_editor):
    w = open_workspace({"lib.py": "class K:\n    def m(self):\n        self.v\n", "main.py": "import lib\nk = lib.K()\nk.extra = 1\n"})
    assert "extra" in w.Complete("lib.py", 3, 13)
    w.fManager.fInfoCache._fCrossFileData.Trim(0)
    if in_editor:
        w.Edit("main.py", "")
    else:
        (tmp_path / "main.py").write_text("")
        w.Refresh()
    w.Settle()
    assert "extra" not in w.Complete("lib.py", 3, 13)


def test_what_calls_taught_goes_with_their_import_although_it_was_trimmed_before_they_are_scanned(open_workspace, tmp_path):
    w = open_workspace({"app/lib.py": "def f(a):\n    a\n", "app/main.py": "import lib\nlib.f(1)\n"})
    (tmp_path / "lib.py").write_text("")
    w.Refresh()
    w.Resolve("app/lib.py", 2, "a")  # an answer that is remembered
    w.fManager.fInfoCache._fCrossFileData.Trim(0)
    w.Settle()
    assert w.Resolve("app/lib.py", 2, "a") == []


def test_calls_follow_each_edit_of_an_open_stub(open_workspace):
    stub, classes = "from shop import Box, Bag\ndef make() -> {}: ...\n", ("Box", "Bag")
    w = open_workspace({"shop.py": "".join(f"class {name}:\n    def open(self, key):\n        key\n" for name in classes),
                        "kit.py": "", "kit.pyi": stub.format("Box"), "main.py": "import kit\nmade = kit.make()\nmade.open(1)\n"})
    for made in "Bag", "Box", "None", "Box":
        w.Edit("kit.pyi", stub.format(made))
        w.Settle()
        assert [name for name, line in zip(classes, (3, 6)) if w.Resolve("shop.py", line, "key")] == [made] * (made in classes)


def test_an_attribute_set_from_outside_is_offered_while_its_scope_is_being_edited(open_workspace):
    main = "import lib\nk = lib.K()\nk.extra = 1\n"
    w = open_workspace({"lib.py": "class K: pass\n", "main.py": main})
    assert w.Resolve("main.py", 3, "k.extra") == INT
    w.Edit("main.py", main + "k.")
    assert "extra" in w.Complete("main.py", 4, 2)


def test_a_file_that_came_and_went_between_two_refreshes_is_forgotten(open_workspace, tmp_path):
    w = open_workspace({"lib.py": "x = 1\n"})
    (tmp_path / "lib.py").unlink()
    w.Refresh()
    (tmp_path / "lib.py").write_text("x = 1\n")
    assert w.Resolve("lib.py", 1, "x") == INT
    (tmp_path / "lib.py").unlink()
    w.Refresh()
    with pytest.raises(FileNotFoundError):
        w.Resolve("lib.py", 1, "x")


@pytest.mark.parametrize("ending", [None, "Save", "Close"])
def test_names_that_were_typed_and_are_gone_leave_nothing_behind(open_workspace, ending):
    def text(i, first_line="pass"):
        return f"{first_line}\nclass K{i}:\n    def m(self, q):\n        self.v{i} = q\ndef f{i}():\n    k = K{i}()\n    k.m(1)\n"

    w = open_workspace({"a.py": text(0)})
    cache, loc, sizes = w.fManager.fInfoCache, w.Location("a.py"), []
    index, store = cache._fCrossFileData, cache._fSerializedStore
    for i in range(1, 9):
        for first_line in ("pass", f"pass  # {i}"):
            w.Edit("a.py", text(i, first_line))
        w.Settle()
        index.Trim(0)
        assert w.Resolve("a.py", 4, "q") == [("instance", "builtins", "int")]
        assert w.Resolve("a.py", 6, f"K{i - 1}") == []
        if ending:
            getattr(w, ending)("a.py")
        w.Settle()
        index.Trim(0)
        tokens = store._fPerFileTokensByLoc.get(loc)
        sizes.append((index._fTrimmedTransientInfoDict.Length(), len(index.GetInfoKeysByForLoc(loc)), tokens and len(tokens.fTokens),
                      len(index.GetDependentScanKeys(loc, None))))
    assert sizes[-1] == sizes[2]


@pytest.mark.parametrize("seed", range(8))
def test_random_histories(open_workspace, tmp_path, seed):
    chance, history = random.Random(seed), []
    on_disk, in_editor = {name: chance.choices(list(TYPES), k=2) for name in TEXTS}, {}
    w = open_workspace({name: text_of(name, literals) for name, literals in on_disk.items()})
    for step in range(20):
        name, literals = chance.choice(list(TEXTS)), chance.choices(list(TYPES), k=2)
        action = chance.choice(["edit", "trim", "restart", *(["save", "close"] if name in in_editor else ["write", "edit"])])
        history.append((action, name, literals))
        if action == "edit":
            in_editor[name] = literals
            for first_line in ("pass", f"pass  # {step}"):  # the line being edited defines nothing, so leave it
                w.Edit(name, text_of(name, literals, first_line))
        elif action == "save":
            on_disk[name] = in_editor.pop(name)
            w.Save(name)
        elif action == "close":
            del in_editor[name]
            w.Close(name)
        elif action == "write":
            on_disk[name] = literals
            (tmp_path / name).write_text(text_of(name, literals))
            os.utime(tmp_path / name, (4e9 + step, 4e9 + step))  # differs, however coarse the clock is
            w.Refresh()
        elif action == "trim":
            cache = w.fManager.fInfoCache
            for part, count in ((cache._fCrossFileData, 0), (cache._fMergedInfoCache, 1), (cache._fSerializedStore, 0)):
                if chance.random() < 0.7:
                    part.Trim(count)
        else:
            in_editor.clear()
            w = open_workspace()
        w.Settle()
        if chance.random() < 0.7:
            questions = expected(on_disk | in_editor)
            for question in questions:  # one that finds a stored fact stale has it renewed
                w.Resolve(*question)
            w.Settle()
            assert {question: {name for *_, name in w.Resolve(*question)} for question in questions} == questions, history


def test_what_is_known_behind_a_random_history_is_what_a_fresh_workspace_finds():
    assert fuzz.run(histories, 15, seed=1)


UTILS = "class Player: pass\ndef start(p):\n    p.score = 0\ndef init():\n    global conf\n    conf = 1\n"
CALLER = "import utils\nme = utils.Player()\nutils.start(me)\nme.score\n"
WINDOW = "class Part: pass\nclass Window:\n    def add(self, part):\n        part\n"
SHOP = "class Gun: pass\nclass Player:\n    def __init__(self):\n        self.gun = None\nplayer = Player()\n"
SET_GLOBAL = "def {0}():\n    global {1}\n    {1} = Window()\n"


@pytest.mark.parametrize("files, path, line, asked, expected", [
    ({"utils.py": UTILS} | {f"main{i}.py": CALLER for i in range(12)}, "main11.py", 4, "me.score", "int"),
    ({"utils.py": UTILS.split("def init")[0], "app.py": "import utils\ndef join(q):\n    utils.start(q)\n",
      "zoo.py": "import app\nclass Hero: pass\nme = Hero()\napp.join(me)\nme.score\n"}, "zoo.py", 5, "me.score", "int"),
    ({"main.py": WINDOW + SET_GLOBAL.format("init", "window") + "def fill():\n    window.add(Part())\n"}, "main.py", 4, "part", "Part"),
    ({"state.py": WINDOW + SET_GLOBAL.format("init", "window"),  # what else is new to `fill` meanwhile must not use up its turns
      "main.py": "import state\nfrom state import *\ndef fill():\n    state.window.add(Part())\n" + SET_GLOBAL.format("other", "door")},
     "state.py", 4, "part", "Part"),
    ({"shared.py": "", "main.py": WINDOW + "import shared\nshared.window = Window()\nshared.window.title = 'x'\n"},
     "main.py", 7, "shared.window.title", "str"),
    ({"a.py": "def fill(app):\n    app.store.items = ''\n", "b.py": "class Store: pass\ndef setup(app):\n    app.store = Store()\n",
      "main.py": "import a, b\nclass App: pass\napp = App()\nb.setup(app)\na.fill(app)\napp.store.items\n"},
     "main.py", 6, "app.store.items", "str"),
    ({"game.py": SHOP + "".join(f"def act{i}():\n    player.x = 0\n" for i in range(250)) + "def arm():\n    player.gun = Gun()\n"},
     "game.py", 6, "player.gun", "Gun"),
    ({"lib.py": "class Gun: pass\ndef show(thing):\n    thing\n", "app.py": "import lib\nlib.show(lib.Gun())\n"}
     | {f"z{i}.py": "import lib\nlib.show('0')\n" for i in range(19)}, "lib.py", 3, "thing", "Gun"),
], ids=["a dozen files call a def", "through two defs", "a global that a later def sets", "a global of another module",
        "an attribute of a module's attribute", "what another file hangs on it", "250 defs set another attribute", "19 others call it"])
def test_what_is_learned_hangs_neither_on_how_many_teach_nor_on_their_names(open_workspace, files, path, line, asked, expected):
    w, known = open_workspace(files), []
    for step in ("Edit", "Save", ""):
        known.append(expected in {name for *_, name in w.Resolve(path, line, asked)})
        for name in list(files)[:2] if step else ():
            getattr(w, step)(name, *[files[name] + "#\n"][:step == "Edit"])
            w.Settle()
    assert known == [True] * 3


def test_what_another_module_sets_in_a_module_survives_its_save(open_workspace):
    w = open_workspace({"p/conn.py": "A()\n", "patch.py": "from p import conn\nclass B: pass\nconn.A = B\n"})
    w.Edit("p/conn.py", "A()\nx = 1\n")
    w.Save("p/conn.py")
    w.Settle()
    assert w.Resolve("p/conn.py", 1, "A()") == [("instance", "patch", "B")]


def test_what_calls_teach_survives_each_save_where_a_later_def_sets_what_they_call(open_workspace):
    game = "import lib\nplayer = lib.Player()\ndef arm():\n    player.gun = lib.Gun()\nplayer.gun.aim(1)\n"
    w = open_workspace({"lib.py": "class Gun:\n    def aim(self, at):\n        at\nclass Player: pass\n", "game.py": game})
    for step, *text in ("Edit", game + "x = 1\n"), ("Save",), ("Edit", game + "y = 1\n"), ("Save",):
        getattr(w, step)("game.py", *text)
        w.Settle()
        assert w.Resolve("lib.py", 3, "at") == INT
