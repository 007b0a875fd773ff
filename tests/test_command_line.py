"""./vexa: each command shows its stage, and bad input is one line; and what ./test says before it runs any."""
import fcntl
import os
import pathlib
import shlex
import shutil
import signal
import subprocess
import sys
import venv

import pytest

import config
from interpreters import DEBUGGER, interpreters, run, version

TOP = pathlib.Path(__file__).parent.parent
TOOLCHAIN = shlex.quote(str(TOP / "tools/toolchain"))
SHOP = "examples/shop.py"
PYTHON = f"python3.{sys.version_info.minor}"
UNHURRIED = """import runpy
from pysource import deduceframe
deduceframe._DbgDisableTimeChecks()
runpy.run_module("show", run_name="__main__", alter_sys=True)"""


@pytest.fixture(scope="module")
def vexa(tmp_path_factory):
    """Runs a command as ./vexa would, but in this interpreter and with a database of its own."""
    environment = {**os.environ, "VEXA_TYPESHED": config.GetTypeshedDir(), "VEXA_CACHE": str(tmp_path_factory.mktemp("cache")),
                   "PYTHONPATH": os.pathsep.join([str(TOP / "tools"), config.kPackagesDir])}
    return lambda *command, first="": subprocess.run([sys.executable, "-P", "-c", first + UNHURRIED, *map(str, command)], cwd=TOP,
                                                     env=environment, capture_output=True, encoding="utf-8", timeout=600)


@pytest.mark.parametrize("command, row", [
    (f"tokens {SHOP}", "8:6 NUMBER '0.19'"),
    (f"lines {SHOP}", "2 import import decimal"),
    (f"tree {SHOP}", "2 CImportNamesStmt(import decimal)"),
    (f"records {SHOP}", "decimal 2 set, import decimal; 6 read"),
    (f"facts {SHOP}", "an instance of Shop"),
    ("scan examples", "files in"),
    (f"infer {SHOP} 54 items[0]", "instance Item in"),
    (f"infer {SHOP} 47 shop --why", "Begin sub step"),
    (f"complete {SHOP} 47 shop.sold[0].de", "describe"),
    ("search examples sell", "sell Shop shop.py"),
    (f"trace {SHOP} 37", "count = 2"),
])
def test_a_command_shows_its_stage(vexa, command, row):
    done = vexa(*command.split())
    assert (done.returncode, done.stderr) == (0, "") and row in " ".join(done.stdout.split())


def test_a_question_opens_the_repository_and_scans_what_lies_around_the_file(vexa, tmp_path):
    for name, text in {
        "pyproject.toml": "", "backend/app/__init__.py": "", "backend/app/items.py": "import kit\ndef take(a):\n    a, kit.Part\n",
        "backend/tests/test_items.py": "from app.items import take\ntake(1)\n",
        "elsewhere/run.py": "from backend.app.items import take\ntake('s')\n",
        "plugins/own/.git/HEAD": "", "plugins/own/__init__.py": "", "plugins/own/items.py": "def take(a):\n    a\n",
        "plugins/own/use.py": "from .items import take\ntake(1)\n",
        "plugins/others.py": "from own.items import take\ntake('s')\n",
        ".venv/pyvenv.cfg": "", ".venv/lib/python3/site-packages/kit.py": "class Part: pass\n",
    }.items():
        (tmp_path / name).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / name).write_text(text)
    said = [vexa("infer", tmp_path / name, line, expression).stdout.split() for name, line, expression in (
        ("backend/app/items.py", 3, "a"), ("plugins/own/items.py", 2, "a"), ("backend/app/items.py", 3, "kit.Part"))]
    assert said == [["instance", "int", "in", "builtins"]] * 2 + [["class", "Part", "in", "kit"]]


def test_an_installed_package_may_have_the_name_of_one_of_our_modules(vexa, tmp_path):
    for name in "app", "cache", "external", "show":
        (tmp_path / f"{name}.py").write_text("print('ran')\nnumber = 1\n")
    done = vexa("complete", tmp_path / "app.py", 2, "number.bit", first=f"import sys\nsys.path.append({str(tmp_path)!r})\n")
    assert done.stdout.startswith("bit_") and done.stderr == ""


def test_what_lies_on_PYTHONPATH_is_for_the_traced_program_alone(tmp_path):
    for name in "ours/token.py", "ours/types.py", "ours/config.py", "ours/sitecustomize.py", "theirs/kit.py":
        (tmp_path / name).parent.mkdir(exist_ok=True)
        (tmp_path / name).write_text("print('ran')\n")
    program = tmp_path / "program.py"
    program.write_text("import kit\nn = 1\n")

    def run(path, *command):
        return subprocess.run([TOP / "vexa", *command], env={**os.environ, "LD_PRELOAD": "", "PYTHONPATH": f"{tmp_path}/{path}"},
                              capture_output=True, text=True).stdout

    assert run("ours", "infer", program, "2", "n").split() == ["instance", "int", "in", "builtins"]
    assert run("theirs", "trace", program, "2") == "ran\nprogram.py:2 <module>  n = 1\n"


def test_names_may_begin_with_any_letter(vexa, tmp_path):
    (tmp_path / "program.py").write_text("x = für\ny = 名前\n", "utf-8")
    for command in "records", "facts":
        said = vexa(command, tmp_path / "program.py").stdout
        assert "= für" in said and "= 名前" in said


def test_an_interrupt_ends_a_scan_without_a_word(vexa, tmp_path):
    """Also within a callback. What is in the database by then is whole."""
    (tmp_path / "program.py").write_text("x = 1\n")
    done = vexa("scan", tmp_path, first="""import os, signal, sys
signal.signal(signal.SIGINT, signal.default_int_handler)  # a process in the background may begin with it ignored
sys.addaudithook(lambda event, said: event == "open" and "program.py" in str(said[0]) and os.kill(os.getpid(), signal.SIGINT))
""")
    assert (done.returncode, done.stdout, done.stderr) == (-signal.SIGINT, "", "")
    assert "1 set, = 1" in vexa("records", tmp_path / "program.py").stdout and vexa("scan", tmp_path).returncode == 0


def test_what_the_analysis_tells_its_developers_is_not_shown(vexa, tmp_path):
    (tmp_path / "program.py").write_text("n = 1\nitem = (1, 's')[0 if n else 1]\n")
    done = vexa("infer", tmp_path / "program.py", 2, "item")
    assert (done.stdout.split()[:2], done.stderr) == (["instance", "int"], "")


def test_a_stop_shows_its_line_and_variables(vexa, tmp_path):
    program = tmp_path / "program.py"
    program.write_text("def f(n):\n    half = n / 2\n    return half\nprint(f(3))\n")
    done = vexa("trace", program, 3)
    assert (done.stdout, done.returncode) == ("program.py:3 f  return half\n    half = 1.5\n    n = 3\n1.5\n", 0)


def test_every_line_is_shown_where_none_is_named(vexa, tmp_path):
    program = tmp_path / "program.py"
    program.write_text("""#!/usr/bin/env python3

def f(n):
    {}[n]
try:
    f(3)
except KeyError:
    print("caught")
""")
    done = vexa("trace", program)
    assert (done.stdout.splitlines(), done.returncode) == ([
        "program.py:3 <module>  def f(n):", "program.py:5 <module>  try:", "program.py:6 <module>  f(3)",
        "program.py:4 f  {}[n]", "    n = 3", "KeyError: 3", "program.py:4 f  {}[n]", "    n = 3",
        "program.py:7 <module>  except KeyError:", 'program.py:8 <module>  print("caught")', "caught"], 0)
    program.write_text("# nothing yet\n")
    assert vexa("trace", program).stdout == ""


def test_lines_that_only_the_library_calls_are_shown_and_what_it_raises(vexa, tmp_path):
    program = tmp_path / "program.py"
    program.write_text("""import json, threading
def run():
    try:
        json.loads("")
    except ValueError: pass
threading.Thread(target=run).start()
""")
    rows = [row for row in vexa("trace", program).stdout.splitlines() if " run  " in row or "Error: " in row]
    assert rows == ["program.py:3 run  try:", 'program.py:4 run  json.loads("")',
                    "JSONDecodeError: Expecting value: line 1 column 1 (char 0)", "program.py:5 run  except ValueError: pass"]


def test_values_are_shown_as_far_as_there_is_room(vexa, tmp_path):
    program = tmp_path / "program.py"
    program.write_text("""import collections, types
def f(failing, far, itself, nested, queue, table, text, views, words):
    return far
itself = [1]
itself.append(itself)
one = {1: frozenset([2])}
f(10**5000, {"rows": [[0] * 99, 1]}, itself, [(), (1,), (1, "2"), {3}, set(), {}, {4: [5], 6: 7}], collections.deque([1, 2]),
  types.MappingProxyType(one), "a" * 10**8, [one.items(), {}.keys()], collections.Counter("aab"))
""")
    assert vexa("trace", program, 3).stdout.splitlines()[1:] == [
        "    failing = <ValueError in repr()>", "    far = {'rows': [[" + "0, " * 15 + "0...", "    itself = [1, [...]]",
        "    nested = [(), (1,), (1, '2'), {3}, set(), {}, {4: [5], 6: 7}]", "    queue = deque([1, 2])",
        "    table = mappingproxy({1: frozenset({2})})", "    text = '" + "a" * 56 + "...",
        "    views = [dict_items([(1, frozenset({2}))]), dict_keys([])]", "    words = Counter {'a': 2, 'b': 1}"]


def test_a_stop_needs_no_lock_that_a_thread_holds(vexa, tmp_path):
    program = tmp_path / "program.py"
    program.write_text("""import threading
class Box:
    lock = threading.Lock()
    def __repr__(self):
        with self.lock: return "box"
def fill(box):
    with box.lock:
        box.n = 1
box = Box()
threading.Thread(target=fill, args=(box,)).start()
""")
    done = vexa("trace", program)
    assert done.returncode == 0 and "program.py:8 fill  box.n = 1\n    box = Box {}" in done.stdout


def test_a_stop_runs_none_of_the_programs_code(vexa, tmp_path):
    """It may want a lock that is held there. What an object has stored is shown instead."""
    program = tmp_path / "program.py"
    program.write_text("""import collections, dataclasses, threading, types
lock = threading.Lock()
class Thing: pass
class Item(Thing):
    def __init__(self): self.name = "tea"
    def __repr__(self):
        with lock: return self.name
    def sell(self, basket, by_name, order, orders, prices, queue, slots, method):
        with lock:
            return method
class Slots:
    __slots__ = "n", "unset"
    def __init__(self): self.n = 1
    __repr__ = __getattr__ = Item.__repr__
@dataclasses.dataclass
class Order:
    _state: int
    item: Item
class Basket(list):
    __repr__ = __len__ = __iter__ = Item.__repr__
class Prices(dict):
    __repr__ = __len__ = items = Item.__repr__
item = Item()
order = Order(0, item)
item.sell(Basket([item]), collections.defaultdict(list, tea=[item]), order, {1: item}.values(),
          types.MappingProxyType(Prices(tea=1)), collections.deque([item]), Slots(), item.sell)
""")
    shown = dict(row.strip().split(" = ") for row in vexa("trace", program, 10).stdout.splitlines()[1:])
    assert shown.pop("method").startswith("<function Item.sell")
    assert shown == {
        "basket": "Basket [Item {'name': 'tea'}]", "by_name": "defaultdict {'tea': [Item {'name': 'tea'}]}",
        "order": "Order {'item': Item {'name': 'tea'}, '_state': 0}", "orders": "dict_values([Item {'name': 'tea'}])",
        "prices": "mappingproxy(Prices {'tea': 1})", "queue": "deque([Item {'name': 'tea'}])", "self": "Item {'name': 'tea'}",
        "slots": "Slots {'n': 1}"}


def test_an_exception_without_a_text_does_not_end_the_trace(vexa, tmp_path):
    program = tmp_path / "program.py"
    program.write_text("""class Full(Exception):
    def __str__(self): return self.gone
try:
    raise Full
except Full: pass
n = 1
""")
    rows = vexa("trace", program).stdout.splitlines()
    assert "Full: <AttributeError in str()>" in rows and rows[-1] == "program.py:6 <module>  n = 1"


def test_a_traced_program_ends_when_nobody_reads_on(vexa, tmp_path):
    """And with it the processes that work for it."""
    program = tmp_path / "program.py"
    program.write_text("""import multiprocessing, os, sys, time
def work():
    time.sleep(9)
    print("left behind", file=sys.stderr)
multiprocessing.get_context("fork").Process(target=work).start()
os._exit(3)
""")
    done = vexa("trace", program, 6, first="import os\nends = os.pipe()\nos.dup2(ends[1], 1)\nos.close(ends[0])\n")
    assert (done.returncode, done.stderr) == (128 + signal.SIGPIPE, "")


def test_a_traced_program_is_among_its_own(vexa, tmp_path):
    """It finds none of our modules, and what it catches of its output holds no stop."""
    program = tmp_path / "program.py"
    program.write_text("""import contextlib, importlib.util, io
print([name for name in ("config", "show", "pysource") if importlib.util.find_spec(name)])
with contextlib.redirect_stdout(io.StringIO()) as caught:
    print("mine")
print([caught.getvalue()])
""")
    done = vexa("trace", program, 4)
    assert (done.stdout.splitlines(), done.returncode) == (["[]", 'program.py:4 <module>  print("mine")', "['mine\\n']"], 0)


def test_a_traced_program_has_the_packages_of_its_environment(vexa, tmp_path):
    """Unless its interpreter is gone, or one that the debugger can't serve."""
    venv.create(tmp_path / ".venv", symlinks=True)
    installed, = tmp_path.glob(".venv/lib/python*/site-packages")
    (installed / "kit.py").write_text("")
    (tmp_path / ".git").mkdir()
    program = tmp_path / "part/program.py"
    program.parent.mkdir()
    (tmp_path / "part/pyproject.toml").touch()
    program.write_text("import importlib.util\nkit = importlib.util.find_spec('kit')\nprint(kit is not None)\n")
    assert vexa("trace", program, 3).stdout.endswith("\nTrue\n")
    (tmp_path / ".venv/bin/python").unlink()
    done = vexa("trace", program, 3)
    assert done.stdout.endswith("\nFalse\n") and done.stderr.count("\n") == 1 and str(tmp_path) in done.stderr
    (installed / "kit.py").rename(tmp_path / "kit.py")
    shutil.rmtree(tmp_path / ".venv")  # without an environment it runs as it does by python3
    (tmp_path / "python3").write_text(f"#!/bin/sh\nPYTHONPATH={tmp_path} exec {sys.executable} \"$@\"\n")
    (tmp_path / "python3").chmod(0o755)
    assert vexa("trace", program, 3, first=f"import os\nos.environ['PATH'] = {str(tmp_path)!r}\n").stdout.endswith("\nTrue\n")


def test_any_python_3_can_trace_a_program(tmp_path):
    program = tmp_path / "program.py"
    program.write_text("def f(n):\n    return n\nf({1: frozenset([2])}.items())\n")
    said = {name: run(name, TOP / "tools/show/trace.py", TOP / "host/debug", DEBUGGER, program, 2, PYTHON_LAZY_IMPORTS="all")
            for name in interpreters() if version(name) >= (3, 6)}
    assert said == dict.fromkeys(said, ("program.py:2 f  return n\n    n = dict_items([(1, frozenset({2}))])\n", 0))


@pytest.mark.parametrize("remade", [
    "io.TextIOWrapper(sys.stdout.detach())", "io.TextIOWrapper(sys.stdout.buffer)", "os.fdopen(1, 'w'); print(1); sys.stdout.close()",
])
def test_a_traced_program_may_remake_its_output(vexa, remade, tmp_path):
    program = tmp_path / "program.py"
    program.write_text(f"import io, os, sys\nsys.stdout = {remade}\nsys.stdout.closed or print(1)\na = 2\n")
    done = vexa("trace", program, 4)
    assert (done.stdout.splitlines(), done.returncode) == (["1", "program.py:4 <module>  a = 2"], 0)


def test_public_names_are_offered_first(vexa):
    names = [row.split()[0] for row in vexa("complete", SHOP, 47, "shop.").stdout.splitlines()]
    assert names[:4] == ["discount", "items", "sell", "sold"] and "__init__" in names


@pytest.mark.parametrize("command, named", [
    ("tokens gone.py", "gone.py"), ("facts examples", "examples"), ("lines /bin/sh", "Not a source file"),
    ("facts README.md", "Not a Python file"), ("scan gone", "gone"), (f"infer {SHOP} 999 x", "No line 999"),
    (f"complete {SHOP} first x", "No line first"), (f"trace {SHOP} 0", "No line 0"), ("trace README.md", "README.md"),
    ("search examples", "FOLDER FRAGMENT"), (f"tree {SHOP} --why", "tree FILE"),
])
def test_bad_input_is_one_line(vexa, command, named):
    done = vexa(*command.split())
    assert done.returncode and not done.stdout and done.stderr.count("\n") == 1 and named in done.stderr


def test_the_help_lists_every_command_also_through_a_link(tmp_path):
    (tmp_path / "vexa").symlink_to(TOP / "vexa")
    done = subprocess.run([tmp_path / "vexa", "--help"], capture_output=True, text=True)
    listed = {row.split()[0] for row in done.stdout.splitlines()[1:]}
    assert (listed, done.stderr) == ({path.stem for path in TOP.glob("tools/show/[!_]*.py")} - {"common"}, "")


def test_without_HOME_the_tools_and_the_host_use_the_same_cache(monkeypatch):
    for name in ("HOME", "VEXA_CACHE", "XDG_CACHE_HOME"):
        monkeypatch.delenv(name, raising=False)
    said = subprocess.run(["bash", "-c", "source tools/toolchain; echo $VEXA_CACHE"], cwd=TOP, capture_output=True, text=True)
    assert said.stdout.strip() == config.GetUserCacheDir()


def test_what_was_built_before_an_edit_that_does_not_compile_is_not_run(tmp_path):
    shutil.copytree(TOP / "tools", tmp_path / "tools")
    (tmp_path / "tools/build").write_text("#!/bin/sh\necho $1: error\nexit 1\n")
    (tmp_path / "build/python").mkdir(parents=True)
    (tmp_path / "build/python/libvexa.so").touch()
    done = subprocess.run([tmp_path / "tools/python", "-c", "print('ran')"], env={**os.environ, "MODE": "release"},
                          capture_output=True, text=True)
    assert (done.returncode, done.stdout) == (1, "release: error\n")


RIGHTS = "-dac_override,-dac_read_search"  # which root has; some containers hand them on in the second way
BOUND_BY_RIGHTS = ["setpriv", f"--bounding-set={RIGHTS}", f"--inh-caps={RIGHTS}"] if os.geteuid() == 0 else []


def test_another_users_build_is_run_only_where_the_checkout_is_theirs_too(tmp_path):
    shutil.copytree(TOP / "tools", tmp_path / "tools")
    (tmp_path / "build/python").mkdir(parents=True)
    (tmp_path / "build/python/libvexa.so").touch()

    def run():
        return subprocess.run([*BOUND_BY_RIGHTS, tmp_path / "tools/python", "-c", "print('ran')"],
                              env={**os.environ, "MODE": "release"}, capture_output=True, text=True)

    (tmp_path / "build").chmod(0o555)
    done = run()
    assert (done.returncode, done.stdout, done.stderr.count("\n")) == (1, "", 1) and f"rm -r '{tmp_path}/build'" in done.stderr
    tmp_path.chmod(0o555)
    done = run()
    tmp_path.chmod(0o755)
    assert (done.stdout, done.stderr) == ("ran\n", "")


@pytest.mark.parametrize("rights, said", [(0o444, "Waiting"), (0, "")])
def test_another_users_lock_is_waited_for_with_a_word_and_locks_nobody_out(tmp_path, rights, said):
    lock = tmp_path / "lock"
    with lock.open("w") as held:
        fcntl.flock(held, fcntl.LOCK_EX)
        lock.chmod(rights)
        waits = subprocess.Popen([*BOUND_BY_RIGHTS, "bash", "-c", f"set -e; source tools/toolchain; lock_folder '{tmp_path}'"],
                                 cwd=TOP, stderr=subprocess.PIPE, text=True)
        line = waits.stderr.readline()
    assert (line.split(" ")[0], waits.communicate()[1], waits.returncode) == (said, "", 0)


def run_with_commands(folder, commands, *command):
    """Runs a command that finds no others than these: each prints its text, or is the machine's own where there is None."""
    for name, text in commands.items():
        program = sys.executable if name == PYTHON else shutil.which(name)
        does = f'exec "{program}" "$@"' if text is None else f"echo '{text}'"
        (folder / name).write_text(f"#!{shutil.which('bash')}\n{does}\n")
        (folder / name).chmod(0o755)
    return subprocess.run(command, cwd=TOP, env={"PATH": str(folder), "VEXA_CACHE": str(folder / "cache")},
                          capture_output=True, text=True)


@pytest.mark.skipif(os.geteuid() != 0, reason="only root builds for others")
def test_what_root_builds_belongs_to_the_owner_of_the_checkout(tmp_path):
    shutil.copytree(TOP / "tools", tmp_path / "tools")
    os.chown(tmp_path, 1234, -1)
    commands = dict.fromkeys(["awk", "bash", "dirname", "mkdir", "cat", "rm", "flock", "chown", "nproc", PYTHON])
    commands |= dict.fromkeys(["cmake", "ninja", "g++", "patchelf"], "")
    done = run_with_commands(tmp_path, commands, tmp_path / "tools/build")
    assert (done.returncode, (tmp_path / "build/settings").stat().st_uid) == (0, 1234)


@pytest.mark.parametrize("available, limit, jobs", [
    (20, "", 8), (20, "max", 8), (20, 1 << 63, 8), (2.1, "", 4), (20, 2 << 30, 4), (1, 2 << 30, 2), (20, 300 << 20, 1)])
def test_no_more_compilers_start_at_once_than_fit_into_memory(tmp_path, available, limit, jobs):
    commands = {"cat": f"MemAvailable: {int(available * 2**20)} kB\n{limit}", "nproc": "8", "awk": None}
    done = run_with_commands(tmp_path, commands, shutil.which("bash"), "-c", 'source tools/toolchain; find_jobs; echo "$JOBS"')
    assert done.stdout == f"{jobs}\n"


@pytest.mark.parametrize("terminal", [False, True], ids=["a pipe", "a terminal"])
def test_a_build_that_lasts_tells_how_far_it_is(tmp_path, terminal):
    """On a terminal in one line, which is gone in the end. What a compiler says is shown, and the status kept."""
    steps = [*(f"building {n} of 9: shop.cpp" for n in range(5)), "shop.cpp:1:2: error: no", "building 5 of 9: item.cpp"]
    for name, does in {"cmake": ":", "ninja": "cat <<'END'\n" + "\n".join(steps) + "\nEND\nexit 3"}.items():
        (tmp_path / name).write_text(f"#!/bin/sh\n{does}\n")
        (tmp_path / name).chmod(0o755)
    (tmp_path / "build").mkdir()
    script = f"source {TOOLCHAIN}; unset SECONDS; SECONDS='now += 2'; build_in build"  # 2 s pass between any two looks
    shown, end = os.openpty() if terminal else os.pipe()
    done = subprocess.run(["bash", "-c", script], cwd=tmp_path, stdout=subprocess.PIPE, stderr=end,
                          env={**os.environ, "PATH": f"{tmp_path}:{os.environ['PATH']}", "TERM": "xterm"})
    said = os.read(shown, 9999).decode().replace("\r\n", "\n")
    os.close(shown)
    os.close(end)
    assert (done.returncode, done.stdout) == (3, b"")
    assert said == "building 2 of 9\nshop.cpp:1:2: error: no\n" if not terminal else "\x1b[K".join([
        "", "building 2 of 9\r", "building 3 of 9\r", "building 4 of 9\r", "shop.cpp:1:2: error: no\n", "building 5 of 9\r", ""])


@pytest.fixture
def build_small(tmp_path):
    """Builds a library of two lines in a folder, as tools/build does ours."""
    (tmp_path / "ccache").write_text('#!/bin/sh\nexec "$@"\n')  # it would hide what is compiled again
    (tmp_path / "ccache").chmod(0o755)
    environment = {**os.environ, "PATH": f"{tmp_path}:{os.environ['PATH']}", "VEXA_PYTHON": sys.executable, "LD_PRELOAD": ""}

    def build(folder, *before):
        if not folder.exists():
            shutil.copytree(TOP / "tools", folder / "tools")
            (folder / "price.hpp").write_text("inline int price() { return 3; }\n")
            (folder / "shop.cpp").write_text("#include <price.hpp>\nint sell() { return price(); }\n")
            (folder / "CMakeLists.txt").write_text("""cmake_minimum_required(VERSION 3.20)
project(small CXX)
add_library(vexa SHARED shop.cpp)
target_include_directories(vexa PRIVATE ${CMAKE_SOURCE_DIR})
set_target_properties(vexa PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/python)
""")
        done = subprocess.run([*before, folder / "tools/build"], env=environment, capture_output=True, text=True)
        assert done.returncode == 0, done.stderr
        return (folder / "build/python/libvexa.so").stat().st_mtime_ns

    return build


def test_a_checkout_may_have_almost_any_name(tmp_path, build_small):
    """And what is built there is built again only after an edit."""
    folder = tmp_path / "Tom's C# & R, $5 (für 50% *)"
    built = build_small(folder)
    assert build_small(folder) == built
    (folder / "price.hpp").write_text("inline int price() { return 4; }\n")
    assert build_small(folder) > built


def test_a_copied_checkout_is_built_though_the_first_ones_place_cannot_be_read(tmp_path, build_small):
    build_small(tmp_path / "closed/first")
    shutil.copytree(tmp_path / "closed/first", tmp_path / "second")
    (tmp_path / "closed").chmod(0)
    try:
        build_small(tmp_path / "second", *BOUND_BY_RIGHTS)
    finally:
        (tmp_path / "closed").chmod(0o755)


def test_a_build_leads_to_no_place_by_its_name():
    """So a copy of the checkout runs its own code, also where nothing can be written."""
    links = [path.readlink() for path in pathlib.Path(config.kPackagesDir).rglob("*.py")]
    assert links and not [link for link in links if link.is_absolute()]


@pytest.mark.parametrize("name", ["/proc/cache", "a;b", "a:b", "a|b", "[1]", 'a"b', "a\\b", "${x}"])
def test_where_no_cache_can_be_one_line_says_that_another_folder_will_do(tmp_path, name):
    done = subprocess.run(["bash", "-c", "source tools/toolchain; lock_cache"], cwd=TOP, capture_output=True, text=True,
                          env={**os.environ, "VEXA_CACHE": str(tmp_path / name)})
    assert done.returncode and done.stderr.count("\n") == 1 and f"{tmp_path / name}" in done.stderr and "VEXA_CACHE" in done.stderr


def test_a_cache_that_lies_elsewhere_serves_on(tmp_path):
    """Its programs name the place of their loader, and are told another, though that may be interrupted at first. Where the
    cache was copied by hard links, the first one keeps its own.
    """
    shutil.copytree(TOP / "tools", tmp_path / "tools")
    done = subprocess.run(["bash", "-c", """source tools/toolchain
open_archive() { return 1; }  # fetches nothing
list=$(cksum <<<"$LAID_PACKAGES")
top=first/python-${list% *} program=/bin/true
loader=$(patchelf --print-interpreter $program)
mkdir -p "$top/root/usr/bin" "$top/root${loader%/*}"
cp -L "$loader" "$(dirname "$(readlink -f "$loader")")/libc.so.6" "$top/root${loader%/*}"
cp $program "$top/root/usr/bin/python3.14"
cp $program "$top/root/usr/bin/python3.15"
ln -s python3.14 "$top/root/usr/bin/python3"
echo "$LAID_PACKAGES" >"$top/complete"
VEXA_CACHE=$PWD/first; lay_packages "$PWD/$top" forky amd64 $LAID_PACKAGES 2>/dev/null
cp -al first second; mv first gone; laid=$(cksum <"gone/${top#*/}/root/usr/bin/python3")
VEXA_CACHE=$PWD/second
(mv() { command mv "$@"; kill -9 $BASHPID; }; find_python release) 2>/dev/null
find_python release; "$PYTHON" && "${PYTHON%4}5" && find_python release && echo "$PYTHON"
[ "$laid" = "$(cksum <"gone/${top#*/}/root/usr/bin/python3")" ]"""], cwd=tmp_path, capture_output=True, text=True,
                          env={**os.environ, "VEXA_PYTHON": "", "LD_PRELOAD": ""})
    assert (done.returncode, done.stderr.count("\n")) == (0, 1) and done.stdout.startswith(f"{tmp_path}/second/"), done


@pytest.mark.parametrize("commands", [{"id": "1000", "apt-get": ""}, {}], ids=["not root", "no apt"])
def test_who_cannot_install_packages_is_told_all_that_are_missing_at_once(tmp_path, commands):
    done = run_with_commands(tmp_path, {"bash": None, "dirname": None, **commands}, TOP / "test")
    assert done.returncode and not done.stdout and done.stderr.count("\n") == 1
    assert {"cmake", "ninja-build", "g++", "patchelf"} <= set(done.stderr.split())


@pytest.mark.parametrize("python", [[PYTHON], []], ids=["a Python on the PATH", "none"])
def test_a_folder_that_is_only_looked_at_runs_nothing(tmp_path, python):
    """An empty element of PATH or PYTHONPATH stands for it, and Python looks there first for what a script imports."""
    here = tmp_path / "here"
    here.mkdir()
    for name in "sitecustomize", "sysconfig", "xdist":
        (here / f"{name}.py").write_text(f"open('{here}/ran', 'w')")
    (here / PYTHON).write_text(f"#!{shutil.which('bash')}\n: >'{here}/ran'")
    (here / PYTHON).chmod(0o755)
    done = run_with_commands(tmp_path, dict.fromkeys(["bash", *python]), shutil.which("bash"), "-c", f"""
cd '{here}'
export PATH=$PATH: PYTHONPATH=:/with\\ space:::.lib:
source {TOOLCHAIN}
find_python release; find_xdist
echo "$PYTHONPATH $PYTHON" """)
    found = f"{tmp_path}/{PYTHON}" if python else ""
    assert (done.stdout, (here / "ran").exists()) == (f"/with space:.lib {found}\n", False)


def test_packages_are_installed_though_one_of_the_machines_archives_is_gone():
    done = subprocess.run(["bash", "-c", """source tools/toolchain
id() { echo 0; }
apt-get() { echo "$1"; [ "$1" = install ]; }
needs no-such-command=hello >&2"""], cwd=TOP, capture_output=True, text=True)
    assert (done.returncode, done.stderr.split()) == (0, ["installing", "hello", "update"])


@pytest.mark.parametrize("made_in, active, kept", [("", "", True), ("", "two", True), ("one", "two", True), ("one", "", False)])
def test_what_was_built_keeps_its_python_whatever_environment_is_active(tmp_path, made_in, active, kept):
    shutil.copytree(TOP / "tools", tmp_path / "tools")
    built = tmp_path / "made" / made_in / "bin" / PYTHON
    built.parent.mkdir(parents=True)
    built.write_text(f'#!{shutil.which("bash")}\nexec "{sys.executable}" "$@"\n')
    built.chmod(0o755)
    if made_in:
        (built.parent.parent / "pyvenv.cfg").touch()
    (tmp_path / "build").mkdir()
    (tmp_path / "build/CMakeCache.txt").write_text(f"PYTHON:UNINITIALIZED={built}\n")
    done = run_with_commands(tmp_path, dict.fromkeys(["bash", "dirname", "sed", PYTHON]), shutil.which("bash"), "-c",
                             f'VIRTUAL_ENV={active}; source "{tmp_path}/tools/toolchain"; find_python release; echo "$PYTHON"')
    assert done.stdout == f"{built if kept else tmp_path / PYTHON}\n"


@pytest.mark.parametrize("known, taken", [
    ("http://a/debian-security/ Debian/Debian-Security\nhttp://b/remote/ Debian/Debian", "http://b/remote"),
    ("http://a/debian-security/ $(ORIGIN)/$(LABEL)\nhttp://b/debian/ $(ORIGIN)/$(LABEL)", "http://b/debian"),  # not read yet
    ("file:/srv/mirror/ Debian/Debian", "copy:/srv/mirror"),
    ("http://a/ubuntu/ Ubuntu/Ubuntu\nhttp://a/ubuntu/ $(ORIGIN)/$(LABEL)", None),
    (None, None),
])
def test_where_no_archive_of_debian_is_known_one_line_names_what_else_will_do(tmp_path, known, taken):
    commands = dict.fromkeys(["bash", "sed", "head", "mkdir", "flock"]) | ({"apt-get": known} if known else {})
    script = "source tools/toolchain; " + ("find_mirror" if taken else "find_typeshed")
    done = run_with_commands(tmp_path, commands, shutil.which("bash"), "-c", script)
    if taken:
        assert (done.stdout, done.stderr) == (f"{taken}\n", "")
    else:
        assert done.returncode and done.stderr.count("\n") == 1 and "VEXA_MIRROR" in done.stderr


@pytest.mark.parametrize("named", ["tests/gone.py", "tests/test_command_line.py::gone"])
def test_what_several_processes_do_not_find_is_named(named):
    pytest.importorskip("xdist")
    command = [sys.executable, "-P", "-m", "pytest", "-q", "-p", "no:cacheprovider", "-p", "xdist", "-n", "1", named]
    done = subprocess.run(command, cwd=TOP, capture_output=True, text=True)
    assert done.returncode == pytest.ExitCode.USAGE_ERROR and named in done.stderr
