"""What the tracer does for a debugged program. Run by test_tracer.py under each interpreter; each case has a process of
its own. Says "all held", or which case failed and how."""
from __future__ import print_function
import bdb
import ctypes
import dis
import functools
import gc
import inspect
import logging
import os
import shutil
import signal
import struct
import subprocess
import sys
import tempfile
import textwrap
import threading
import time
import timeit
import traceback
import types
import weakref

from checks import same

try:
    from collections.abc import Mapping
except ImportError:
    from collections import Mapping
try:
    from _thread import _count as count_threads, get_ident, start_new_thread
except ImportError:
    from thread import _count as count_threads, get_ident, start_new_thread

sys.path.insert(0, os.path.abspath(os.path.join(os.path.dirname(__file__), "..", "..", "host", "debug")))

VERSION = sys.version_info[:2]
LIMIT = 200
EMULATED = os.environ.get("EMULATED_PYTHON")    # the command that runs this interpreter in an emulator
cases = []


def case(function):
    cases.append(function)
    return function


def write(text, name="program.py"):
    with open(name, "w") as stream:
        stream.write(text)
    return os.path.abspath(name)


class Debugged(object):
    """A program under the debug server; its stops are noted as "line function:3" and answered with `steps` in turn."""

    def __init__(self, text="", *lines, **options):
        import debugserver
        import runwatch
        self.seen, self.steps = [], list(options.pop("steps", ()))
        self.then = options.pop("then", "continue_run")
        self.server = debugserver.DebugServer(self.stopped, options.pop("exceptions", debugserver.PRINTED), **options)
        self.tracer = runwatch
        self.path = write(text)
        for line in lines:
            self.server.set_break(self.path, line)

    def stopped(self, kind, frame, value):
        what = value[0].__name__ + " " if kind == "exception" else ""
        self.seen.append("%s %s%s:%d" % (kind, what, frame.f_code.co_name, frame.f_lineno))
        step = self.steps.pop(0) if self.steps else self.then
        return step(frame) if callable(step) else step

    def run(self):
        same(self.server.run(self.path), 0)
        return self.seen

    def load(self, **names):
        """The program's names, for calling its functions while tracing is on."""
        names.update(__name__="program", __file__=self.path)
        with open(self.path) as stream:
            exec(compile(stream.read(), self.path, "exec"), names)
        return names


def until(condition, seconds=LIMIT / 2):
    end = time.time() + seconds
    while time.time() < end:
        if condition():
            return True
        time.sleep(0.005)
    return False


# --- stepping

CALLS = """def inner(a):
    b = a + 1
    return b
def outer():
    t = inner(0)
    u = inner(t)
    return u
outer()
"""
GENERATOR = """def count():
    yield 1
    a = 2
    yield a
def use():
    total = 0
    for i in count():
        total += i
    return total
use()
"""
COROUTINES = """import types
@types.coroutine
def pause():
    yield
async def fetch():
    await pause()
    await pause()
    return 7
async def numbers():
    await pause()
    yield 1
    a = 2
    yield a
async def doubled():
    async for n in numbers():
        yield 2 * n
async def main():
    total = await fetch()
    async for n in doubled():
        total += n
    return total
def loop(task):
    try:
        while 1:
            task.send(None)
    except StopIteration:
        pass
loop(main())
"""
READY = """class Ready:
    def __iter__(self):
        return self
    __await__ = __iter__
    def __next__(self):
        raise StopIteration(7)
async def main():
    a = await Ready()
    for b in Ready(): pass
    return await Ready()
def use():
    a = yield from main().__await__()
    b = yield from []
    yield a
list(use())
"""
OVER, OUT = "step_over", "step_out"


@case
def steps():
    for text, line, steps, expected in [
        (CALLS, 5, [OVER, OVER, OVER], ["line outer:5", "line outer:6", "line outer:7", "return outer:7"]),
        (CALLS, 5, ["step_into", "step_out"], ["line outer:5", "line inner:2", "return inner:3"]),
        (CALLS, 5, [("step_over_line_range", 5, 6)], ["line outer:5", "line outer:7"]),
        (CALLS, 3, [OVER, OVER], ["line inner:3", "return inner:3", "line inner:3"]),  # it stays in the frame that has ended
        (CALLS, 2, [lambda frame: ("step_out_to_frame", frame.f_back)],
         ["line inner:2", "line outer:6", "line inner:2"]),
        # A yield is no return, and stepping goes on when the generator does.
        (GENERATOR, 2, [OVER, OVER, OVER], ["line count:2", "line count:3", "line count:4", "return count:4"]),
        # Who leaves a module is back at its import.
        ("if __name__ == '__main__':\n    import program\n    a = 1\n", 1, ["continue_run", OVER, OUT],
         ["line <module>:1", "line <module>:1", "return <module>:1", "line <module>:3"]),
    ] + [
        # A coroutine that waits is not left, whoever runs meanwhile.
        (COROUTINES, 6, [OUT, "step_into"], ["line fetch:6", "return fetch:8", "line main:19"]),
        (COROUTINES, 18, [OUT], ["line main:18", "return main:21"]),
        (COROUTINES, 10, [OUT], ["line numbers:10", "line doubled:16"]),
        (COROUTINES, 11, [OVER, OVER], ["line numbers:11", "line numbers:12", "line numbers:13"]),
        # What needn't wait is stepped over at once. The line of a loop stops once more at its end.
        (READY, 8, [OVER] * 4, ["line main:8", "line main:9", "line main:9", "line main:10", "return main:10"]),
        (READY, 12, [OVER] * 2, ["line use:12", "line use:13", "line use:14"]),
    ] * (VERSION >= (3, 6)) + [
        # There is no room for the tracer's calls above this limit.
        ("import sys\nsys.setrecursionlimit(2 ** 31 - 1)\na = 1\n", 3, [], ["line <module>:3"]),
    ]:
        same(Debugged(text, line, steps=steps).run(), expected, "%s %s" % (line, steps))


LATE = """ended = []
class Late(object):
    def __del__(self): ended.append(1)
def use():
    late = Late()
    meanwhile()
def meanwhile(): pass
"""


@case
def variables_end_with_their_function():
    """Not at the next stop, where a destructor that waits for a thread would wait for ever."""
    def fail(frame):
        raise KeyError(1)

    def leave_alone(frame):
        sys.modules["runwatch"].set_debug_thread_cb(lambda thread: 0)
        return OVER
    for steps in [OUT, OUT], [OVER] * 3, [("step_over_line_range", 5, 6), "step_into"], [OVER, fail], [leave_alone]:
        Debugged(LATE + "use()\nended.append(2)\n", 5, steps=steps).run()
        same(sys.modules["__main__"].ended, [1, 2], steps)


@case
def variables_end_in_forked_children():
    """Also in one that nobody debugs, when its parent was stepped through."""
    Debugged(LATE + """import ctypes, os
def meanwhile(): children.append(ctypes.PyDLL(None).fork())
children = []
use()
if not children[0]: os._exit(ended == [1])
assert os.waitpid(children[0], 0)[1]
""", 6, steps=[OVER]).run()


@case
def variables_end_in_threads_that_nobody_debugs():
    """Also those of the outermost function, which runs when the tracing begins."""
    debugged = Debugged(LATE)
    tracer, names = debugged.tracer, debugged.load()
    for leave_alone in tracer.stop_trace, lambda: tracer.set_debug_thread_cb(lambda thread: 0), int:
        begun, left = [], []
        names["meanwhile"] = lambda: (begun.append(1), until(lambda: left))
        start_new_thread(names["use"], ())
        assert until(lambda: begun)
        tracer.start_trace()
        leave_alone()
        left.append(1)
        assert until(lambda: names["ended"], 5), leave_alone
        del names["ended"][:]
        tracer.reset()


# --- breakpoints

@case
def breakpoints():
    debugged = Debugged("def f(n):\n    a = n\n    return a\nfor i in range(5):\n    f(i)\n")
    tracer, path = debugged.tracer, debugged.path

    def hits(**options):
        """How often it stops, and what the changed lists say then."""
        debugged.seen[:] = []
        tracer.clear_all_breaks()
        tracer.get_changed_bps_lists()
        number = debugged.server.set_break(path, 2, **options)
        debugged.run()
        deleted, changed = tracer.get_changed_bps_lists()
        return len(debugged.seen), deleted == [number], [item[6:] for item in changed]

    for options, expected in [
        ({}, (5, False, [(0, 5)])),
        ({"condition": "n % 2"}, (2, False, [(0, 5)])),
        ({"condition": "no_such_name"}, (5, False, [(0, 5)])),
        ({"ignore_count": 3}, (2, False, [(0, 5)])),
        ({"temporary": 1}, (1, True, [])),
        ({"temporary": 1, "condition": "n == 3", "ignore_count": 1}, (0, False, [(0, 5)])),
    ]:
        same(hits(**options), expected, options)


@case
def files_under_any_name():
    """Breakpoints are set first, under other names than the module will be loaded by."""
    text = "def f():\n    a = 1\n    return a\n"
    loaded = write(text, "loaded.py")
    os.symlink(loaded, "link.py")
    os.mkdir("elsewhere")
    write("# the same contents\n" + text, "elsewhere/copy.py")
    os.rename("elsewhere/copy.py", "copy.py")
    shutil.copy("copy.py", "elsewhere/other.py")
    debugged = Debugged("import loaded, copy_of\nloaded.f()\ncopy_of.f()\n")
    os.rename("copy.py", "copy_of.py")
    debugged.server.set_break("link.py", 2)
    debugged.server.set_break("elsewhere/other.py", 4)
    same(debugged.run(), ["line f:2", "line f:4"])


@case
def files_with_equal_contents():
    """A breakpoint is in the file that it was set in, also when others were loaded before."""
    for canonical in 1, 0:
        stops = []
        debugged = Debugged("import first, second, third\nfor module in first, second, third:\n    module.f()\n",
                            then=lambda frame: stops.append(frame.f_globals["__name__"]))
        debugged.tracer.set_use_canonical_pathnames(canonical)
        for name in "first", "second", "third":
            sys.modules.pop(name, None)
            write("def f():\n    a = 1\n", name + ".py")
        debugged.server.set_break("second.py", 2)
        debugged.run()
        same(stops, ["second"], canonical)


@case
def files_that_are_saved():
    """Editors put another file in their place, which can have the number on the disk that another one had before. What was
    loaded through a link is found all the same, and so is what wasn't loaded yet."""
    def save(name):
        write("def f():\n    a = 1\n", "new")
        os.rename("new", name)

    def load(path):
        names = {"__name__": os.path.basename(path)}
        with open(path) as stream:
            exec(compile(stream.read(), os.path.abspath(path), "exec"), names)
        return names["f"]
    stops = []
    debugged = Debugged(then=lambda frame: stops.append(frame.f_globals["__name__"]))
    os.mkdir("real")
    os.symlink("real", "link")
    debugged.tracer.start_trace()
    for canonical in 1, 0:
        debugged.tracer.set_use_canonical_pathnames(canonical)
        del stops[:]
        for i in range(3):
            kit, later, other = ["%s%d%d.py" % (name, canonical, i) for name in ("kit", "later", "other")]
            save("real/" + kit)
            f = load("link/" + kit)
            save(later)
            debugged.server.set_break(later, 2)
            for name in later, other, "real/" + kit, other:
                save(name)
            debugged.server.set_break("real/" + kit, 2)
            for function in load(other), f, load(later):
                function()
            same(stops[-2:], [kit, later])
        same(len(stops), 6)
    debugged.tracer.stop_trace()


@case
def files_of_one_name():
    """A relative name is that of a file in the folder where the program was when it ran that, or set the breakpoint."""
    text, stops, functions = "def f():\n    a = 1\nf()\n", [], []
    debugged = Debugged(then=lambda frame: stops.append(frame.f_globals["folder"]))
    for folder in "abc":
        os.mkdir(folder)
        write(text, folder + "/build.py")
    os.chdir("b")
    debugged.tracer.set_break("build.py", "", 2, 1, 0, None, 0)
    debugged.tracer.start_trace()
    for folder in "abc":
        os.chdir(os.path.join("..", folder))
        names = {"folder": folder}
        exec(compile(text, "build.py", "exec"), names)
        functions.append(names["f"])
    for function in functions:
        function()
    debugged.tracer.stop_trace()
    same(stops, ["b", "b"])


@case
def cells_of_a_notebook():
    """A breakpoint reaches also one that has run. None that begins has other functions looked through anew."""
    class Log(object):
        def write(self, text):
            if text.startswith("tracer_any_bps() called for name = other"):
                asked.append(text)
        def flush(self): pass

    def run(name):
        names = {}
        exec(compile("def f():\n    a = 1\nf()\n", name, "exec"), names)
        return names["f"]
    asked, debugged = [], Debugged("def other():\n    pass\n")
    tracer, other = debugged.tracer, debugged.load()["other"]
    debugged.server.set_break("/elsewhere.py", 1)
    tracer.start_trace()
    tracer.set_dprintf_mask(-1)
    tracer.set_dprintf_file(Log(), -1, 0)
    for i in range(5):
        f = run("<cell %d>" % i)
        other()
    tracer.set_dprintf_file(None, -1, 0)
    tracer.set_break("<cell 4>", "", 2, 1, 0, None, 0)
    f()
    tracer.stop_trace()
    same((debugged.seen, len(asked)), (["line f:2"], 1))


@case
def code_made_by_exec():
    """It runs in a module's names, as a notebook's cells do, but its lines aren't the module's."""
    debugged = Debugged("a = 1\nb = 2\nfor name in 'cell', '/gone/cell.py', '<string>':\n"
                        "    exec(compile('def f():\\n    c = 3', name, 'exec'))\n    globals()[name] = f\n    f()\n", 2)
    same(debugged.run(), ["line <module>:2"])
    import program                          # before the tracing begins
    debugged.tracer.start_trace()
    for name in "cell", "/gone/cell.py", "<string>":
        getattr(program, name)()
    debugged.tracer.stop_trace()
    same(debugged.seen, ["line <module>:2"])


@case
def running_code():
    """A breakpoint takes effect in functions that already run, also in another thread's."""
    debugged = Debugged("def work():\n    while not over:\n        a = 1\n        b = 2\n")
    over = []
    debugged.tracer.start_trace()
    names = debugged.load()
    names["over"] = over
    threads = [threading.Thread(target=names["work"]) for i in range(3)]
    for thread in threads:
        thread.start()
    time.sleep(0.05)
    debugged.server.set_break(debugged.path, 4)
    assert until(lambda: len(debugged.seen) > 20), debugged.seen
    debugged.tracer.clear_all_breaks()
    over.append(1)
    for thread in threads:
        thread.join()
    debugged.tracer.stop_trace()
    same(set(debugged.seen), {"line work:4"})


# --- exceptions

# Ways for an exception to leave a thread's outermost frame, with what is raised on the way; the last one leaves.
LEAVES = [
    ("raise ValueError", ["ValueError"]),
    ("with manager:\n    raise ValueError", ["ValueError"]),
    ("try:\n    raise ValueError\nexcept KeyError:\n    pass", ["ValueError"]),
    ("for i in 1, 2:\n    fails()", ["ValueError"]),
    ("try:\n    {}[1]\nexcept KeyError:\n    pass\nraise ValueError", ["KeyError", "ValueError"]),
    ("try:\n    raise ValueError\nfinally:\n    try:\n        {}[1]\n    except KeyError:\n        pass",
     ["KeyError", "ValueError"]),
    ("kept = []\ntry:\n    raise ValueError\nfinally:\n    for keep in kept.append, str:\n        try:\n            {}[1]\n"
     "        except KeyError as error:\n            keep(error)", ["KeyError", "KeyError", "ValueError"]),
    ("try:\n    {}[1]\nexcept KeyError:\n    raise ValueError", ["KeyError", "ValueError"]),
    ("for i in manager:\n    pass\nlist(manager)\nraise ValueError", ["ValueError"]),
    ("for i in manager:\n    pass\nnext(manager)", ["StopIteration"]),
]


@case
def unhandled_exceptions():
    """Each is reported once, by its type, when it can't be caught any more; in mode 1 at once, and not again."""
    sys.stderr = open(os.devnull, "w")      # the interpreter tells of them too
    reported, begun = [], []

    class Manager(object):
        def __enter__(self): pass
        def __exit__(self, *info): pass
        def __iter__(self): return self
        def __next__(self): raise StopIteration
        next = __next__

    def fails():
        raise ValueError

    debugged = Debugged()
    tracer = debugged.tracer
    debugged.server.stopped = lambda kind, frame, value: reported.append((frame.f_code.co_name, value[0].__name__))
    tracer.set_autoquit(0)
    for body, raised in LEAVES:
        text = "def outermost():\n    trace()\n    nothing()\n    " + body.replace("\n", "\n    ")
        names = {"manager": Manager(), "fails": fails, "nothing": lambda: None,
                 "trace": lambda: (sys.settrace(tracer.bootstrap_new_thread), begun.append(1))}
        exec(text, names)
        for mode in 2, 4, 1:
            reported[:] = []
            tracer.set_exception_mode(mode)
            tracer.start_trace()
            del begun[:]
            start_new_thread(names["outermost"], ())
            # It has no frame any more while it prints what ended it, which calls functions.
            assert until(lambda: begun) and until(lambda: not count_threads()), (mode, body)
            tracer.stop_trace()
            expected = raised if mode == 1 else raised[-1:]
            got = sorted(name for where, name in reported if where == "outermost")
            same(got, expected, "mode %d\n%s" % (mode, body))


@case
def caught_exceptions_in_cycles():
    """The collector gets them, also where the program's own function is the outermost of its thread."""
    tracer, jobs, left = Debugged().tracer, [], []

    class Job(object):
        def __init__(self):
            jobs.append(weakref.ref(self))

    def work():
        sys.settrace(tracer.bootstrap_new_thread)
        for i in range(20):
            job = Job()
            try:
                {}[1]
            except KeyError as error:
                job.error, error.job = error, job
        gc.collect()
        left.append(sum(job() is not None for job in jobs))
    tracer.start_trace()
    start_new_thread(work, ())
    assert until(lambda: left)
    tracer.stop_trace()
    assert left[0] <= 2, left


@case
def which_exceptions_stop():
    text = "def f():\n    try:\n        raise KeyError(1)\n    except KeyError:\n        return 1\nf()\n"
    for mode, always, never, ignored, expected in [
        (2, (), (), 0, []),
        (1, (), (KeyError,), 0, ["exception KeyError f:3"]),
        (2, (LookupError,), (), 0, ["exception KeyError f:3"]),
        (2, (LookupError,), (KeyError,), 0, []),
        (1, (), (), 3, []),
        (1, (), (), 4, ["exception KeyError f:3"]),
    ]:
        debugged = Debugged(text, exceptions=mode)
        debugged.tracer.set_always_stop_excepts(always)
        debugged.tracer.set_never_stop_excepts(never)
        debugged.tracer.ignore_exception_loc(debugged.path, ignored, 1)
        same(debugged.run(), expected, (mode, always, never, ignored))


@case
def functions_that_print_exceptions():
    """The server may name them at any time, also when they have run."""
    debugged = Debugged("def f():\n    try:\n        {}[1]\n    except KeyError:\n        pass\n")
    from debugserver import CatchInfo
    f = debugged.load()["f"]
    for infos, expected in [([], []), ([CatchInfo("f", "*")], ["exception KeyError f:3"]), ([CatchInfo("g", "*")], []),
                            ([CatchInfo("f", "elsewhere")], [])]:
        debugged.tracer.set_exc_catch_info_list(infos)
        debugged.seen[:] = []
        debugged.tracer.start_trace()
        f()
        debugged.tracer.stop_trace()
        same(debugged.seen, expected, infos and infos[0].co_name)


@case
def ends_of_loops():
    """They are no exceptions to stop at, not even in a function that prints what it catches."""
    if VERSION < (3, 6):
        return
    debugged = Debugged(COROUTINES)
    from debugserver import CatchInfo
    debugged.tracer.set_exc_catch_info_list([CatchInfo("main", "*")])
    same(debugged.run(), [])


# --- programs that trace themselves

WATCHED = """import bdb
class Watch(bdb.Bdb):
    def user_line(self, frame):
        if frame.f_code.co_filename == __file__:
            lines.append(frame.f_lineno)
def numbers():
    yield 1
    a = 2
    yield a
def work():
    generator, watch = numbers(), Watch()
    for i in 1, 2:
        next(generator)
        watch.set_trace()
        meanwhile()
        a = 1
    next(generator, 0)
    watch.set_continue()
def stop():
    a = 1
lines = []
"""


@case
def lines_of_the_programs_own_tracer():
    """All come, whatever ran before it began, and whatever happens in the debugger meanwhile."""
    debugged = Debugged(WATCHED, 20)
    plain = debugged.load(meanwhile=int)
    plain["work"]()
    for idle in 0, 1:
        debugged.tracer.set_use_idle_thread(idle)
        debugged.tracer.start_trace()
        names = debugged.load()

        def others():
            debugged.server.set_break("/elsewhere.py", 1)
            names["stop"]()

        def meanwhile():
            thread = threading.Thread(target=others)
            thread.start()
            thread.join()
        names["meanwhile"] = meanwhile
        names["work"]()
        debugged.tracer.stop_trace()
        same(names["lines"], plain["lines"], idle)
    same(debugged.seen, ["line stop:20"] * 4)


@case
def stops_in_a_program_that_traces_itself():
    """It goes on with that, unless the user steps from there: then the tracer takes over, as bdb would. What limits a
    test's time asks at a stop whether that is bdb's."""
    debugged, lines, modules = Debugged("def work(stop):\n    stop()\n    a = 1\n    return a\n"), [], []
    tracer = debugged.tracer

    def own(frame, event, argument):
        if event == "line" and frame.f_code.co_name == "work":
            lines.append(frame.f_lineno)
        return own
    for idle in 0, 1:
        tracer.set_use_idle_thread(idle)
        for steps, stops, traced in [
            ([lambda frame: modules.append(inspect.getmodule(sys.gettrace()))], [2], [2, 3, 4]),
            ([lambda frame: tracer.stop_trace()], [2], [2, 3, 4]),
            ([OVER, OVER], [2, 3, 4], [2]),
        ]:
            debugged.seen[:], debugged.steps, lines[:] = [], steps, []
            tracer.start_trace()
            work = debugged.load()["work"]
            sys.settrace(own)
            work(tracer.breakpointhook)
            sys.settrace(own)
            tracer.stop_trace()
            left = sys.gettrace()
            sys.settrace(None)
            same((debugged.seen, lines, left), (["line work:%d" % line for line in stops], traced, own))
    same(modules, [bdb, bdb])

    debugged.steps = [lambda frame: tracer.raise_exception(None, KeyError())]
    tracer.start_trace()
    sys.settrace(own)
    try:
        work(tracer.breakpointhook)
    except KeyError:
        return
    finally:
        sys.settrace(None)
    raise AssertionError("what the user has raised there is lost")


@case
def the_end_of_tracing():
    """It leaves the program's own tracer, and no other thread: the next event there ends it where nothing else can."""
    debugged, tracers, over = Debugged("def leaf():\n    pass\n"), [], threading.Event()
    debugged.tracer.start_trace()
    leaf = debugged.load()["leaf"]

    def work():
        while not over.is_set():
            leaf()
        tracers.append(sys.gettrace())
    thread, own = threading.Thread(target=work), lambda *told: None
    thread.start()
    sys.settrace(own)
    debugged.tracer.reset()
    tracers.append(sys.gettrace())
    sys.settrace(None)
    time.sleep(0.1)
    over.set()
    thread.join()
    same(tracers, [own, None])


@case
def breakpoints_when_the_tracing_has_ended():
    """They leave running functions alone: up to 3.9 their lines would be told wrong."""
    debugged = Debugged("def work():\n    detach()\n    a = 1\n    return line()\n")

    def detach():
        debugged.tracer.start_trace()
        debugged.tracer.stop_trace()
        debugged.server.set_break(debugged.path, 3)
    same(debugged.load(detach=detach, line=lambda: sys._getframe(1).f_lineno)["work"](), 4)


@case
def returns_of_compiled_code():
    """What Cython compiled tells that it is left by an exception, but not by which."""
    debugged = Debugged("def work():\n    a = 1\n", 2)
    debugged.tracer.start_trace()
    work, dispatch = debugged.load()["work"], sys.gettrace()
    get_fields = ctypes.pythonapi.PyThreadState_Get
    get_fields.restype = ctypes.POINTER(ctypes.c_void_p)
    fields = get_fields()
    function = fields[next(i for i in range(200) if fields[i] == id(dispatch)) - 2]
    call = ctypes.PYFUNCTYPE(ctypes.c_int, ctypes.py_object, ctypes.py_object, ctypes.c_int, ctypes.c_void_p)(function)
    first = sys._getframe()
    while first.f_back:
        first = first.f_back
    call(dispatch, first, 3, None)
    work()
    debugged.tracer.stop_trace()
    same(debugged.seen, ["line work:2"])


# --- the program sees no difference

@case
def the_program_sees_no_difference():
    """Dictionaries from locals(), objects that die, recursion and exceptions are as without the tracer."""
    program = """import sys, weakref
class Thing(object): pass
def with_locals():
    before = locals()
    x = 1
    len("")
    return "x" in before
def fails():
    thing = Thing()
    alive.append(weakref.ref(thing))
    raise ValueError(1)
def deep(n):
    try:
        return deep(n + 1)
    except RuntimeError:
        return n
alive = []
try:
    fails()
except ValueError:
    pass
if sys.version_info[0] == 2:
    sys.exc_clear()
died = alive[0]() is None
results = [with_locals(), died, deep(0) > 0.9 * sys.getrecursionlimit(), sys.getrecursionlimit(), sys.exc_info()]
"""
    debugged = Debugged(program)
    plain = debugged.load()["results"]
    debugged.server.set_break("/elsewhere.py", 3)
    for mode in 2, 1:                       # exceptions that nobody catches, and all
        debugged.tracer.set_exception_mode(mode)
        debugged.tracer.start_trace()
        traced = debugged.load()["results"]
        debugged.tracer.stop_trace()
        same(traced, plain, mode)
    same(plain[1:3], [True, True])


@case
def deep_recursion():
    """3.11 needs no C stack for it. A thread that began meanwhile, and that nobody told of, is traced afterwards."""
    if VERSION != (3, 11):
        return
    debugged = Debugged("def deep(n):\n    return deep(n - 1) if n else begin()\n"
                        "def wait():\n    begun.append(1)\n    while not over:\n        pass\n    stop()\n"
                        "def stop():\n    a = 1\n", 9)
    debugged.tracer.start_trace()
    names = debugged.load()

    def begin():
        start_new_thread(names["wait"], ())
        assert until(lambda: names["begun"])
    sys.setrecursionlimit(10 ** 5)
    threading.stack_size(1 << 17)
    for i in range(9):                      # the later ones have the addresses of those that ended
        debugged.seen[:] = []
        names.update(begin=begin, begun=[], over=[])
        thread = threading.Thread(target=names["deep"], args=(10 ** 4,))
        thread.start()
        thread.join()
        names["over"].append(1)
        assert until(lambda: debugged.seen)
    debugged.tracer.stop_trace()


@case
def beside_another_evaluation_of_frames():
    """A library that compiles functions has its own while such a one runs, and then puts back what it found."""
    if not (3, 9) <= VERSION <= (3, 11):
        return
    api, pointer = ctypes.pythonapi, ctypes.c_void_p
    function = ctypes.PYFUNCTYPE(pointer, pointer, pointer, ctypes.c_int)
    api.PyInterpreterState_Get.restype = api._PyInterpreterState_GetEvalFrameFunc.restype = pointer
    interpreter = pointer(api.PyInterpreterState_Get())
    own = api._PyInterpreterState_GetEvalFrameFunc(interpreter)
    before = functools.partial(int)         # needs no frame to be called
    theirs = function(before)

    def enter():
        found = api._PyInterpreterState_GetEvalFrameFunc(interpreter)
        if found != ctypes.cast(theirs, pointer).value:
            before.__setstate__((function(found), (), {}, {"found": found}))
            api._PyInterpreterState_SetEvalFrameFunc(interpreter, theirs)

    def leave():
        api._PyInterpreterState_SetEvalFrameFunc(interpreter, pointer(before.found))
        before.__setstate__((function(own), (), {}, {}))

    def deep(n=2000):                       # in 3.11 ours is away then
        return deep(n - 1) if n else enter()

    def run(steps):
        for step in steps:
            step()
    sys.setrecursionlimit(3000)
    threading.stack_size(1 << 22)
    debugged = Debugged("def work():\n    a = 1\n")
    tracer, work = debugged.tracer, debugged.load()["work"]
    detach = [tracer.stop_trace, tracer.reset]
    for steps in [deep, enter, leave], [enter] + detach + [leave], detach + [enter, tracer.start_trace, enter, leave]:
        tracer.start_trace()
        thread = threading.Thread(target=run, args=(steps,))
        thread.start()
        thread.join()
        tracer.start_trace()
        debugged.server.set_break(debugged.path, 2)
        start_new_thread(work, ())          # nobody but our function tells of it
        assert until(lambda: debugged.seen), steps
        del debugged.seen[:]
    tracer.stop_trace()


DEEP = "def deep(n):\n    try:\n        return deep(n + 1)\n    except RuntimeError:\n        return n\ndeep(0)\n"


@case
def the_log_at_the_limit():
    """Its lines are written by Python code, which needs room on the stack where the program has none left."""
    debugged = Debugged(DEEP)
    debugged.tracer.set_dprintf_file(open(os.devnull, "w"), -1, 0)
    same(debugged.run(), [])


@case
def an_interrupt_while_the_log_is_written():
    """It comes in the code of the log's file then, and is meant for the program all the same."""
    class Log(object):
        def write(self, text):
            if signals and "name = f," in text:
                os.kill(os.getpid(), signals.pop())
        def flush(self): pass

    signal.signal(signal.SIGINT, signal.default_int_handler)
    signals = [] if EMULATED else [signal.SIGINT]
    debugged = Debugged("def f(wanted):\n    return wanted\ntry:\n    assert not f(%d), 'it is lost'\n"
                        "except KeyboardInterrupt:\n    pass\n" % len(signals))
    debugged.tracer.set_dprintf_file(Log(), -1, 0)
    same(debugged.run(), [])


@case
def a_handler_that_raises_while_the_log_is_written():
    """It interrupts the program's own function where the log's file has no Python code."""
    class Log(object):
        def write(self, text):
            self.flush = int
            if "name = f," in text:
                self.flush = functools.partial(time.sleep, 0.1)
                signal.setitimer(signal.ITIMER_REAL, 0.01)

    if EMULATED:
        return
    signal.signal(signal.SIGALRM, lambda number, frame: {}[1])
    debugged = Debugged("def f(): pass\ntry:\n    f()\n    assert False, 'it is lost'\nexcept KeyError:\n    pass\n")
    debugged.tracer.set_dprintf_file(Log(), -1, 0)
    same(debugged.run(), [])


@case
def stepping_at_the_limit():
    """Each stop tells the other threads to wait, which needs room, too."""
    debugged = Debugged(DEEP, 6, then="step_into")
    debugged.tracer.set_use_idle_thread(1)
    same(debugged.run()[:3], ["line <module>:6", "line deep:2", "line deep:3"])


@case
def a_log_that_ends_itself():
    """As one does that has become too long: the exception that it is being told of has nowhere to go then."""
    class Log(object):
        def write(self, text):
            if "EXCEPTION" in text:
                debugged.tracer.set_dprintf_file(None, -1, 0)
        def flush(self): pass

    def fail(frame):
        raise KeyError(1)
    debugged = Debugged("a = 1\n", 1, steps=[fail])
    debugged.tracer.set_dprintf_file(Log(), -1, 0)
    same(debugged.run(), ["line <module>:1"])


@case
def breakpoints_that_go_while_the_log_is_written():
    """Its code may let another thread run, which clears them just when they are looked through for a loaded file."""
    class Log(object):
        def write(self, text):
            if text.startswith("lineno = "):
                debugged.tracer.clear_all_breaks()
                debugged.server.set_break(debugged.path, 3)
        def flush(self): pass

    debugged = Debugged("a = 1\nb = 2\nc = 3\n", *[1, 2] * 50)
    debugged.tracer.set_dprintf_mask(-1)
    debugged.tracer.set_dprintf_file(Log(), -1, 0)
    same(debugged.run(), ["line <module>:3"])


@case
def failing_callbacks():
    """What the server raises never reaches the program, and a limit that the program sets meanwhile is kept."""
    def fail(*arguments):
        sys.setrecursionlimit(1234)
        raise RuntimeError("server")
    debugged = Debugged("def f(n):\n    a = n\n    return a\ngot = [f(1), f(2)]\nassert got == [1, 2]\n", 2,
                        steps=["step_out", fail])
    debugged.run()
    same((debugged.seen, sys.getrecursionlimit()), (["line f:2", "return f:3"], 1234))


@case
def calls_before_init():
    import runwatch
    for name, arguments in [("start_trace", ()), ("set_break", ("x.py", "", 1, 1, 0, None, 0)), ("get_threads", ()),
                            ("trace_dispatch", (sys._getframe(), "line", None)), ("__import__", ("os",))]:
        try:
            getattr(runwatch, name)(*arguments)
        except RuntimeError:
            continue
        raise AssertionError(name)


@case
def streams_that_are_no_files():
    """The program may have replaced its own."""
    import runwatch
    try:
        runwatch.PyFile_SetEncoding(runwatch, "utf-8")
    except (TypeError, RuntimeError):       # Python 3 has no such function
        return
    raise AssertionError("it was taken for a file")


# --- threads

@case
def many_threads():
    """Threads start, stop and end while others run, and the tracing ends and begins anew in the middle of stops."""
    debugged = Debugged("def leaf(n):\n    a = n\n    return a\n"
                        "def work():\n    done.append(sum(leaf(i) for i in range(4)))\n")
    tracer, done = debugged.tracer, []

    def begin_anew(frame):
        if len(debugged.seen) % 40 == 0:
            tracer.destroy()
            debugged.server.set_break(debugged.path, 2)
            tracer.start_trace()
        return ["continue_run", "step_into", "step_over", "step_out"][len(debugged.seen) % 4]
    debugged.then = begin_anew
    debugged.server.set_break(debugged.path, 2)
    tracer.start_trace()
    names = debugged.load()
    names["done"] = done
    limit = sys.getrecursionlimit()
    for i in range(150):
        if i % 3:
            threading.Thread(target=names["work"]).start()
        else:
            start_new_thread(names["work"], ())
    assert until(lambda: len(done) == 150), len(done)
    tracer.stop_trace()
    same((set(done), sys.getrecursionlimit()), ({6}, limit))
    assert len(debugged.seen) > 40, len(debugged.seen)      # so the tracing did begin anew


@case
def subinterpreters():
    """Breakpoints are set while some run with a lock of their own, and they can be handed code that was traced."""
    if VERSION < (3, 12):
        return
    debugged = Debugged("traced = lambda: 7\ntraced()\n", 2)
    interpreters = __import__("_interpreters" if VERSION > (3, 12) else "_xxsubinterpreters")
    busy = ("import time\nend = time.time() + 0.7\ndef f(n): return n and f(n - 1)\n"
            "while time.time() < end:\n    for n in range(99): f(n % 20)\n")
    ids = [interpreters.create() for i in range(3)]
    threads = [threading.Thread(target=getattr(interpreters, "exec", None) or interpreters.run_string, args=(id, busy))
               for id in ids]
    debugged.tracer.start_trace()
    traced = debugged.load()["traced"]
    for thread in threads:
        thread.start()
    while any(thread.is_alive() for thread in threads):
        debugged.server.set_break("/elsewhere.py", 1)
        debugged.tracer.clear_all_breaks()
    for id in ids:
        interpreters.destroy(id)
    if VERSION >= (3, 14):
        from concurrent.interpreters import create
        other = create()
        same(other.call(traced), 7)
        other.close()
    debugged.tracer.stop_trace()


@case
def subinterpreters_import_during_stops():
    """For each extension module they borrow a thread state of the main interpreter, which ends without that one's GIL."""
    if VERSION < (3, 13):
        return
    import _interpreters
    debugged = Debugged("def work():\n    while importing:\n        a = 1\n", 3)

    def start():
        other = _interpreters.create()
        _interpreters.run_string(other, "import sys\nfor i in range(6000):\n    import resource\n    del sys.modules['resource']\n")
        _interpreters.destroy(other)
        importing.pop()
    importing = [1, 2, 3]
    threads = [threading.Thread(target=start) for i in importing]
    debugged.tracer.set_use_idle_thread(1)
    debugged.tracer.start_trace()
    work = debugged.load(importing=importing)["work"]
    sys.setswitchinterval(1e-5)
    for thread in threads:
        thread.start()
    work()
    for thread in threads:
        thread.join()
    debugged.tracer.stop_trace()


@case
def others_wait_during_a_stop():
    """At once, but for what they do within the standard library, until that calls the program."""
    debugged = Debugged("""def work():
    while not over:
        wrap(text)
        table.get(1)
        for i in range(9):
            done.append(1)
class Table(Mapping):
    __iter__ = __len__ = None
    def __getitem__(self, key):
        done.append(1)
def stop():
    a = 1
""", 12)
    counts, done = [], []

    def count(frame):
        for i in range(2):
            time.sleep(0.1)
            counts.append(len(done))
    debugged.then = count
    debugged.tracer.set_use_idle_thread(1)
    debugged.tracer.start_trace()
    names = debugged.load(Mapping=Mapping, wrap=textwrap.wrap, text="word " * 200, done=done, over=[])
    names["table"] = names["Table"]()
    thread = threading.Thread(target=names["work"])
    thread.start()
    for i in range(9):
        names["stop"]()
        assert until(lambda: len(done) > counts[-1])
    names["over"].append(1)
    thread.join()
    debugged.tracer.stop_trace()
    same(counts[::2], counts[1::2])


@case
def functions_that_begin_beside_a_stop():
    """Where one thread is debugged at a time, the others run untraced meanwhile. Their breakpoints count afterwards."""
    debugged = Debugged("def work():\n    begun.append(1)\n    while not over:\n        a = 1\ndef stop():\n    b = 1\n")
    tracer, traced, stopped, begun, over = debugged.tracer, [], [], [], []

    def compare(first, second):             # C code calls it two or three times
        if traced:
            names["work"]()
        else:
            sys.settrace(tracer.bootstrap_new_thread)
            until(lambda: traced.append(1) or stopped)
        return 0

    def note(frame):
        if frame.f_code.co_name == "stop":
            stopped.append(1)
            assert until(lambda: begun)
        else:
            over.append(1)
    debugged.then, compare_in_c = note, ctypes.CFUNCTYPE(ctypes.c_int, ctypes.c_void_p, ctypes.c_void_p)(compare)
    for idle in 0, 1:
        traced[:], stopped[:], begun[:], over[:] = [], [], [], []
        tracer.set_idle_period(0)           # when an idle call is due, a line is looked at all the same
        tracer.set_use_idle_thread(idle)
        tracer.set_debug_all_threads(0)
        tracer.start_trace()
        names = debugged.load(begun=begun, over=over)
        for line in 4, 6:
            debugged.server.set_break(debugged.path, line)
        start_new_thread(ctypes.CDLL(None).qsort, ((ctypes.c_int * 3)(), 3, 4, compare_in_c))
        assert until(lambda: traced)
        names["stop"]()
        assert until(lambda: over), "no stop with%s idle thread" % ("" if idle else "out")
        tracer.reset()


@case
def functions_of_threads_that_are_not_debugged():
    """What they begin beside another thread's stop is let go when it ends."""
    class Work(object): pass
    stopped, over, checked, works, main = [], [], [], [], get_ident()

    def compare(first, second):             # C code calls it three times or more
        work = Work()
        works.append(weakref.ref(work))
        assert until(lambda: [stopped, over, checked][min(len(works), 3) - 1])
        return 0
    debugged = Debugged("a = 1\n", 1, then=lambda frame: stopped.append(1) or until(lambda: len(works) == 2) and None)
    debugged.tracer.set_debug_all_threads(0)
    debugged.tracer.set_debug_thread_cb(lambda thread: get_ident() == main)
    compare_in_c = ctypes.CFUNCTYPE(ctypes.c_int, ctypes.c_void_p, ctypes.c_void_p)(compare)
    start_new_thread(ctypes.CDLL(None).qsort, ((ctypes.c_int * 4)(), 4, 4, compare_in_c))
    assert until(lambda: works)
    debugged.run()
    over.append(1)
    assert until(lambda: len(works) == 3)
    same(works[1](), None)
    checked.append(1)


@case
def threads_that_begin_at_a_stop():
    """They have the addresses of others that were stepped to their end. What dies with the last frames of those is no
    reason to wait."""
    debugged = Debugged("class Late:\n    def __del__(self):\n        pass\n"
                        "def work():\n    late = Late()\n    done.append(1)\ndef stop():\n    a = 1\n", 6, 8)

    def call(frame):
        if frame.f_code.co_name == "work":
            return OVER
        thread = threading.Thread(target=time.sleep, args=(0,))
        thread.start()
        thread.join()
    debugged.then = call
    debugged.tracer.start_trace()
    names, done = debugged.load(), []
    names["done"] = done
    for i in range(1, 10):
        start_new_thread(names["work"], ())
        assert until(lambda: len(done) == i)
        time.sleep(0.005)
        names["stop"]()
    debugged.tracer.stop_trace()


@case
def threads_that_end_at_a_stop_without_a_word():
    """The user's call may wait for their end, while others wait to stop, and also where the server has put a function of its
    own around all that a thread does."""
    import debugserver
    debugserver.with_farewell = debugserver.bootstrap_inner
    outermost = "_bootstrap" if VERSION[0] > 2 else "_Thread__bootstrap"
    names = {"bootstrap": getattr(threading.Thread, outermost)}
    exec(compile("def around(thread): bootstrap(thread)", debugserver.__file__.replace(".pyc", ".py"), "exec"), names)
    debugged = Debugged("def work():\n    a = 1\n", 2)

    def wait_for_another(frame):
        thread = threading.Thread(target=int)
        thread.start()
        thread.join()
    debugged.then = wait_for_another
    debugged.tracer.start_trace()
    work = debugged.load()["work"]
    for function in names["bootstrap"], names["around"]:
        setattr(threading.Thread, outermost, function)
        threads = [threading.Thread(target=work) for i in range(3)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
    debugged.tracer.stop_trace()
    same(debugged.seen, ["line work:2"] * 6)


@case
def threads_in_the_place_of_others():
    """One with the address of another that ended has neither its steps nor the server's answer for it. Greenlets, which
    are loaded here, do go on with the steps of their thread."""
    debugged = Debugged("def work(kind):\n    begin()\n    run(kind)\n    end()\n    done.append(1)\n"
                        "def run(kind):\n    a = 1\n")
    tracer, kinds, stops, done = debugged.tracer, ["stepped"], [], []
    sys.modules["greenlet"] = types.ModuleType("greenlet")
    sys.modules["greenlet"].greenlet = type("greenlet", (object,), {})
    debugged.server.set_break(debugged.path, 7, "kind != 'free'")
    debugged.then = lambda frame: stops.append(frame.f_locals["kind"]) or "step_into"
    tracer.set_debug_thread_cb(lambda thread: kinds[-1] != "ignored")
    tracer.start_trace()
    work = debugged.load(begin=functools.partial(sys.settrace, tracer.bootstrap_new_thread),
                         end=functools.partial(sys.settrace, None), done=done)["work"]
    for kind in ["stepped", "free", "ignored"] * 4:
        kinds.append(kind)
        start_new_thread(work, (kind,))
        assert until(lambda: len(done) == len(kinds) - 1)
        time.sleep(0.005)
    tracer.stop_trace()
    same(set(stops), {"stepped"})


@case
def threads_in_the_place_of_others_before_tracing():
    """Nor has it them when the tracing ended meanwhile and begins anew while it runs."""
    if VERSION < (3, 10):                   # where a thread that runs isn't traced
        return
    debugged, ids, go = Debugged("def work():\n    a = 1\n", 2, then="step_into"), [], []
    tracer, work = debugged.tracer, debugged.load()["work"]

    def stepped():
        work()
        ids.append(0)

    def free():
        ids.append(1)
        while not go:
            time.sleep(0.001)
        ids.append(2)
    for i in range(20):
        ids[:], go[:] = [], []
        tracer.start_trace()
        start_new_thread(stepped, ())
        assert until(lambda: ids)
        time.sleep(0.005)
        tracer.stop_trace()
        start_new_thread(free, ())
        assert until(lambda: len(ids) == 2)
        del debugged.seen[:]
        tracer.start_trace()
        go.append(1)
        assert until(lambda: len(ids) == 3)
        tracer.stop_trace()
        same(debugged.seen, [])


@case
def calls_while_another_thread_forks():
    """The interpreter has the log's lock taken before a fork, and released after it."""
    debugged, over = Debugged("a = 1\n", 1), []

    def call(frame):
        time.sleep(0.005)
        logging.getLogger("at a stop")
    debugged.then = call

    def fork():
        while not over:
            child = os.fork()
            if not child:
                os._exit(0)
            os.waitpid(child, 0)
    debugged.tracer.start_trace()
    thread = threading.Thread(target=fork)
    thread.start()
    for i in range(40):
        debugged.load()
    over.append(1)
    thread.join()
    debugged.tracer.stop_trace()


@case
def files_met_during_a_stop():
    """The server can't be asked for one that another thread runs in the standard library. It is when the code runs again."""
    path = os.path.join(os.path.dirname(textwrap.__file__), "colorsys.py")
    with open(path) as stream:
        line = stream.read().split("def rgb_to_yiq")[0].count("\n") + 2
    debugged = Debugged("import sys\na = 1\nsys.modules['colorsys'].rgb_to_yiq(1, 1, 1)\n", 2)
    debugged.server.set_break(path, line)

    def use_it(frame):
        thread = threading.Thread(target=timeit.timeit,
                                  args=("colorsys.rgb_to_yiq(1, 1, 1)", "import colorsys", time.time, 1))
        thread.start()
        thread.join()
    debugged.steps = [use_it]
    same(debugged.run(), ["line <module>:2", "line rgb_to_yiq:%d" % line])


@case
def threads_that_end_while_the_server_is_asked():
    """As it is with a new breakpoint, for a file that they met in the standard library during the stop."""
    import debugserver
    setup = "import sched, time\nlater = sched.scheduler(time.time, time.sleep)\nlater.enter(0.3, 1, int, ())"
    thread = threading.Thread(target=timeit.timeit, args=("later.run()", setup, time.time, 1))
    checksum = debugserver.checksum
    debugserver.checksum = lambda path: (path.endswith("sched.py") and thread.join(), checksum(path))[1]
    debugged = Debugged("a = 1\n", 1)

    def set_another(frame):
        thread.start()
        time.sleep(0.1)
        debugged.server.set_break("/elsewhere.py", 1)
    debugged.steps = [set_another]
    debugged.run()


@case
def threads_that_end_as_the_tracing_begins_anew():
    """What dies with a function of theirs lets them go on."""
    class Late(object):
        def __del__(self):
            gate.release()
            time.sleep(0.1)

    def compare(first, second):             # C code calls it two or three times
        calls.append(1)
        late = Late() if len(calls) == 1 else None  # noqa: F841
        if len(calls) < 3:
            gate.acquire()
        return 0
    gate, calls, tracer = threading.Lock(), [], Debugged().tracer
    gate.acquire()
    compare_in_c = ctypes.CFUNCTYPE(ctypes.c_int, ctypes.c_void_p, ctypes.c_void_p)(compare)
    start_new_thread(ctypes.CDLL(None).qsort, ((ctypes.c_int * 3)(), 3, 4, compare_in_c))
    assert until(lambda: calls)
    tracer.start_trace()
    tracer.stop_trace()
    gate.release()
    assert until(lambda: len(calls) > 1)
    tracer.start_trace()
    tracer.stop_trace()


@case
def frames_of_running_threads():
    """3.11 makes their objects when they are asked for. Were garbage collected then, its code would let the threads go on."""
    if VERSION != (3, 11):
        return
    tracer, collected = Debugged().tracer, []
    tracer.set_debug_thread_cb(lambda thread: False)
    tracer.start_trace()
    deep, over = threading.Event(), threading.Event()

    def recurse(n):
        return recurse(n - 1) if n else (deep.set(), over.wait())
    threading.Thread(target=recurse, args=(200,)).start()
    deep.wait()
    gc.callbacks.append(lambda *told: collected.append(told))
    gc.set_threshold(1)
    tracer.clear_all_breaks()               # looks at the frames of all threads
    gc.set_threshold(700)
    over.set()
    tracer.stop_trace()
    assert len(collected) < 50, len(collected)


@case
def threads_of_c_code():
    """They make their states while others hold the interpreter's lock. 3.11 puts these in its list unfinished, and
    writes to all in it when the recursion limit changes."""
    limits = []
    debugged = Debugged("a = 1\n", 1, then=lambda frame: limits.append(sys.getrecursionlimit()))
    tracer, over = debugged.tracer, []
    debugged.run()
    if VERSION == (3, 11):
        same(limits, [sys.getrecursionlimit()])
    process = ctypes.CDLL(None)
    entry = ctypes.CFUNCTYPE(ctypes.c_void_p, ctypes.c_void_p)(lambda argument: None)

    def start_many():
        thread = ctypes.c_size_t()
        while not over:
            if process.pthread_create(ctypes.byref(thread), None, entry, None) == 0:
                process.pthread_join(thread, None)
    # At the ninth thread free-threaded 3.13 has all others wait for a moment, and can crash where it sets their tracer.
    starters = [threading.Thread(target=start_many) for i in range(3 if "t" in getattr(sys, "abiflags", "") else 4)]
    for starter in starters:
        starter.start()
    tracer.start_trace()
    end = time.time() + 1
    while time.time() < end:
        tracer.clear_all_breaks()           # looks at the frames of all threads
        time.sleep(0)
    over.append(1)
    for starter in starters:
        starter.join()
    tracer.stop_trace()


@case
def conditions_in_two_threads():
    """Both are evaluated at once. The thread that stops later heeds what the user has changed at the first one's stop."""
    debugged = Debugged("def work():\n    a = 1\n")
    tracer, path, met = debugged.tracer, debugged.path, []
    tracer.start_trace()
    names = debugged.load()
    names["meet"] = lambda: met.append(1) or until(lambda: len(met) > 1)
    for change, stops in [(lambda frame: None, 2), (lambda frame: tracer.clear_breaks(path, 2), 1),
                          (lambda frame: tracer.enable_breaks(path, 2, 0), 1),
                          (lambda frame: tracer.set_breaks_cond(path, 2, "a"), 2),      # fails: there is no a yet
                          (lambda frame: tracer.set_breaks_cond(path, 2, "0"), 1),
                          (lambda frame: (tracer.ignore_breaks(path, 2, 1), tracer.get_changed_bps_lists()), 1)]:
        tracer.clear_all_breaks()
        debugged.server.set_break(path, 2, "meet()")
        debugged.seen[:], met[:], debugged.steps = [], [], [lambda frame: change(frame) and None]
        threads = [threading.Thread(target=names["work"]) for i in range(2)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
        same(len(debugged.seen), stops)
    same([ignored for path, line, id, enabled, temporary, condition, ignored, hits in tracer.get_changed_bps_lists()[1]], [0])
    tracer.stop_trace()


class Greenlet(object):
    """Stands in for the real one, which no interpreter comes with."""
    running = None

    def __init__(self, parent=None, gr_frame=None, alive=True):
        self.parent, self.gr_frame, self.alive = parent, gr_frame, alive

    def __bool__(self): return self.alive
    __nonzero__ = __bool__


def load_greenlets():
    module = sys.modules["greenlet"] = types.ModuleType("greenlet")
    module.greenlet, module.getcurrent = Greenlet, lambda: Greenlet.running


@case
def greenlets():
    """They share a thread's record, but not its stack. A generator stands in for one that waits; the rest of this runs like
    another one, in which the tracing begins, and which takes itself for a thread."""
    debugged = Debugged("def work():\n    yield\n    a = 1\n    b = 2\n    yield\n"
                        "def run(meanwhile):\n    meanwhile()\n    c = 3\n")
    tracer = debugged.tracer
    load_greenlets()
    waiting, ended = Greenlet(), Greenlet()
    Greenlet.running = Greenlet(waiting)
    tracer.start_trace()
    generator = debugged.load()["work"]()
    next(generator)
    frame = waiting.gr_frame = generator.gi_frame
    debugged.load()["run"](lambda: debugged.server.set_break(debugged.path, 8))
    same(debugged.seen, ["line run:8"])

    tracer.acquire_dbgserver_mutex()        # as at a stop
    debugged.server.set_break(debugged.path, 4)
    tracer.step_out_to_frame(frame)
    tracer.release_dbgserver_mutex()
    sys.settrace(tracer.bootstrap_new_thread)
    threading.current_thread()
    tracer.thread_exiting()
    assert frame.f_trace, "it would miss the breakpoint"
    next(generator)
    tracer.stop_trace()
    same(debugged.seen[1:], ["line work:3", "line work:4"])


@case
def where_the_tracing_begins_in_a_greenlet():
    """What waits in others is out of the interpreter's sight, which from 3.12 on prepares code for tracing."""
    debugged = Debugged("def work():\n    yield\n    a = 1\ndef call(work):\n    yield\n    work()\n"
                        "def gr_frame(greenlet):\n    return None\n", 3, 8)
    load_greenlets()
    for again in range(2):
        names = debugged.load()
        own = type("Own", (Greenlet,), {"gr_frame": property(names["gr_frame"])})
        work, call = names["work"](), names["call"](None)
        next(work), next(call)
        waiting = [Greenlet(gr_frame=generator.gi_frame) for generator in (work, call)] + [own.__new__(own)]
        Greenlet.running = Greenlet(waiting[0])
        debugged.tracer.start_trace()
        assert work.gi_frame.f_trace, again
        same(debugged.seen, [])     # though the tracer asked each for its frame
        for tells in True, False:
            if VERSION >= (3, 12):
                opcodes = [instruction.opname for instruction in dis.get_instructions(call.gi_code, adaptive=True)]
                same("INSTRUMENTED_LINE" in opcodes, tells)
            debugged.tracer.stop_trace()
    sys.modules["greenlet"] = None      # forbids its import
    debugged.tracer.start_trace()
    debugged.tracer.stop_trace()


@case
def exceptions_that_leave_a_greenlet():
    """Who waits for it may catch them. A hub, which has a parent itself, prints them, and so does C code."""
    import runwatch as tracer
    sys.stderr = open(os.devnull, "w")      # the outermost function of a thread stands in for that of a greenlet
    init, begun, ends = tracer.init, [], []
    tracer.init = lambda *given: init(*given[:8] + (lambda: ends.append(1),) + given[9:])      # in place of quit_cb
    debugged = Debugged("def work(parent):\n    begin()\n    switch(parent)\n    {}[1]\n")
    load_greenlets()
    names = debugged.load(begin=lambda: (sys.settrace(tracer.bootstrap_new_thread), begun.append(1)),
                          switch=lambda parent: setattr(Greenlet, "running", Greenlet(parent)))
    frame, first = sys._getframe(), Greenlet(gr_frame=sys._getframe())
    for parent, stops in [(None, 1), (first, 0), (Greenlet(first, alive=False), 0), (Greenlet(first, frame), 1), (Greenlet(), 1)]:
        debugged.seen[:], begun[:], ends[:], Greenlet.running = [], [], [], None
        tracer.start_trace()
        start_new_thread(names["work"], (parent,))
        assert until(lambda: begun) and until(lambda: not count_threads())
        tracer.stop_trace()
        same(debugged.seen, ["exception KeyError work:4"] * stops, parent and vars(parent))
        same(bool(ends), parent is None, "the thread goes on, and the server with it")


@case
def where_a_greenlet_has_ended():
    """The tracing began in it. In the one that goes on not each function is the outermost."""
    debugged = Debugged("def fail(): {}[1]\n")
    tracer, fail, outermost = debugged.tracer, debugged.load()["fail"], sys._getframe()
    while outermost.f_back:
        outermost = outermost.f_back
    tracer.start_trace()
    tracer.trace_dispatch(outermost, "return", None)
    try:
        fail()
    except KeyError:
        pass
    assert tracer.is_botframe(outermost)
    tracer.stop_trace()
    same(debugged.seen, [])

    load_greenlets()
    waiting = (x for x in [1])              # its frame stands in for one that ends without an event
    Greenlet.running = Greenlet(Greenlet(gr_frame=waiting.gi_frame))
    tracer.start_trace()
    assert tracer.is_botframe(waiting.gi_frame)
    Greenlet.running = None
    tracer.trace_dispatch(outermost, "call", None)
    assert tracer.is_botframe(outermost)
    tracer.stop_trace()


CALLED_BY_C = """class Late(object):
    def __del__(self):
        a = 1
        ended.append(a)
def late():
    try: yield
    finally: ended.append(1)
def wait():
    waiting = late()
    next(waiting)
    return waiting
def work(make):
    begin()
    nothing()
    a = 1
    return make()
"""


@case
def functions_that_c_code_calls():
    """A thread calls its function, and at the end drops what that returns."""
    debugged, ended = Debugged(CALLED_BY_C, 15), []
    tracer = debugged.tracer
    names = debugged.load(begin=lambda: sys.settrace(tracer.bootstrap_new_thread), ended=ended, nothing=lambda: None)
    for make, steps, stops in [
        ("Late", [OUT], ["line work:15", "return work:16"]),
        ("Late", [OUT] * 3, ["line work:15", "return work:16", "line __del__:3", "return __del__:4"]),
        ("wait", [], ["line work:15"]),     # a GeneratorExit closes it
    ]:
        debugged.seen[:], debugged.steps, ended[:] = [], steps, []
        tracer.start_trace()
        start_new_thread(names["work"], (names[make],))
        assert until(lambda: ended) and until(lambda: not count_threads())
        tracer.stop_trace()
        same(debugged.seen, stops)


@case
def another_class_of_threads():
    """gevent puts one in the place of the library's, before there is a server."""
    classes = [threading.Thread, type("Thread", (threading.Thread,), {})]
    threading.Thread = classes[1]
    debugged = Debugged("def work():\n    a = 1\n", 2)
    tracer, work = debugged.tracer, debugged.load()["work"]
    tracer.start_trace()
    for cls in classes:
        thread = cls(target=work)
        thread.start()
        thread.join()
    same(debugged.seen, ["line work:2"] * 2)
    assert until(lambda: len(tracer.get_threads()) == 1)  # Python 2 lets others go on before a thread says farewell
    tracer.stop_trace()


@case
def workers_of_uwsgi():
    """It forks in C and then calls a hook, which a module of its own replaces when that is imported."""
    uwsgi = sys.modules["uwsgi"] = types.ModuleType("uwsgi")
    write("import uwsgi\nuwsgi.post_fork_hook = {}.popitem\n", "uwsgidecorators.py")
    debugged = Debugged("def work():\n    a = 1\n", 2)
    work = debugged.load()["work"]
    debugged.tracer.start_trace()
    for module in "os", "uwsgidecorators":
        __import__(module)
        child = ctypes.PyDLL(None).fork()
        if not child:
            try:
                uwsgi.post_fork_hook()
            except KeyError:                # uWSGI says so and goes on
                pass
            work()
            os._exit(len(debugged.seen))
        same(os.waitpid(child, 0)[1] >> 8, 1, module)
    debugged.tracer.stop_trace()


HAS_INTERPRETERS = VERSION >= (3, 9) and "t" not in sys.abiflags  # a free-threaded one loads the tracer in the first alone


def new_interpreter():
    interpreters = __import__("_interpreters" if VERSION > (3, 12) else "_xxsubinterpreters")
    return interpreters, interpreters.create("legacy") if VERSION > (3, 12) else interpreters.create(isolated=False)


@case
def interpreters_one_after_the_other():
    """The next one must not delete what one that has ended left in the tracer: 3.12.1 crashes then."""
    for i in range(2 * HAS_INTERPRETERS):
        interpreters, other = new_interpreter()
        interpreters.run_string(other, textwrap.dedent("""\
            import functools, sys, types
            sys.path[:0] = %r
            import debugserver
            def held():                     # much: what crashes is the last in the garbage collector's list
                nested = functools.reduce(lambda inner, i: [inner], range(99), [])
                return lambda *arguments: nested and None
            tracer = debugserver.runwatch
            tracer.set_dprintf_file(types.SimpleNamespace(write=held(), flush=held()), -1, 0)
            debugserver.DebugServer(held(), idle=held())
            tracer.set_debug_thread_cb(held())
            tracer.set_exc_catch_info_list([types.SimpleNamespace(co_name="f", held=held())])
            tracer.start_trace()""") % sys.path)
        interpreters.destroy(other)


@case
def two_interpreters():
    """The last one to attach has the stops. When it has ended, the other one's threads must not be told of to its server."""
    if not HAS_INTERPRETERS:
        return
    interpreters, second = new_interpreter()
    debugged, log = Debugged("def f():\n    a = 1\n"), []
    debugged.tracer.start_trace()
    import program
    program.f()                             # its code has an entry now
    interpreters.run_string(second, textwrap.dedent("""\
        import sys
        sys.path[:0] = %r
        import debugserver, program
        def stopped(kind, frame, value):
            with open("stops", "a") as stops:
                stops.write(kind)
        debugserver.DebugServer(stopped).set_break(program.__file__, 2)
        debugserver.runwatch.start_trace()
        for i in range(20):                 # what runs often keeps hold of what it meets
            program.f()""") % sys.path)
    child = ctypes.PyDLL(None).fork()
    if not child:
        debugged.tracer.fork_ok()
        interpreters.run_string(second, "program.f()")
        os._exit(0)
    os.waitpid(child, 0)
    interpreters.destroy(second)
    debugged.tracer.set_dprintf_file(types.SimpleNamespace(write=log.append, flush=int), -1, 0)
    thread = threading.Thread(target=program.f)
    thread.start()
    thread.join()
    program.f()
    in_child = VERSION < (3, 13)            # later ones run each string in a new thread, as it were
    with open("stops") as stops:
        same((stops.read(), log), ("line" * (20 + in_child), []))


@case
def names_of_threads():
    """On 32 bits the state of a thread's thread lies above 2 GB, where a signed number is negative."""
    debugged = Debugged("class Job(object):\n    def work(self):\n        a = 1\ndef helper():\n    b = 2\n", 3, 5)
    tracer, seen = debugged.tracer, []

    def note(frame):
        me = tracer.get_current_tstate_id()
        signed = struct.unpack("l", struct.pack("L", me))[0]  # an id may come so, too; a text is none
        seen.append([tracer.get_thread_name(given) for given in (me, signed, str(me))] +
                    [tracer.get_curr_frame(me) is frame, tracer.get_thread_ident_for_tstate_id(me) == get_ident()])

    def run(target):
        thread = threading.Thread(target=target)
        thread.start()
        thread.join()
    debugged.then = note
    tracer.start_trace()
    names = debugged.load()
    run(names["Job"]().work)
    run(lambda: run(names["helper"]))
    tracer.stop_trace()
    same(seen, [["Job.work", "Job.work", None, True, True], ["helper", "helper", None, True, True]])


@case
def fork_during_a_stop():
    """The child doesn't inherit the lock of a thread that it doesn't have."""
    debugged = Debugged("def work(n):\n    a = n\n    return a\n", 2)
    tracer, stopped, go_on = debugged.tracer, threading.Event(), threading.Event()
    debugged.steps = [lambda frame: (stopped.set(), go_on.wait(LIMIT), None)[2]]
    tracer.start_trace()
    work = debugged.load()["work"]
    thread = threading.Thread(target=work, args=(1,))
    tracer.add_to_tstate_tracing(1)         # this thread would wait for the stopped one
    thread.start()
    stopped.wait(LIMIT)
    child = os.fork()
    if child == 0:
        tracer.add_to_tstate_tracing(-1)
        tracer.fork_ok()
        debugged.seen[:], debugged.steps[:] = [], []
        work(2)
        if not EMULATED:                    # which can't start a thread in a forked child
            other = threading.Thread(target=work, args=(3,))
            other.start()
            other.join()
        os._exit(len(debugged.seen))
    status = os.waitpid(child, 0)[1]
    go_on.set()
    tracer.add_to_tstate_tracing(-1)
    thread.join()
    tracer.stop_trace()
    same((os.WEXITSTATUS(status), debugged.seen), (1 if EMULATED else 2, ["line work:2"]))


@case
def the_end_of_a_thread_loads_no_library():
    """A child that is forked meanwhile would have a broken loader, and die at its next import."""
    import runwatch  # noqa: F401

    def libraries():
        with open("/proc/self/maps") as maps:
            return set(line.split()[-1] for line in maps if ".so" in line)
    before = libraries()
    start_new_thread(len, ("",))
    time.sleep(0.2)
    same(libraries() - before, set())


TRACED_FROM_THE_START = """import sys
sys.path.insert(0, %r)
import debugserver
server = debugserver.DebugServer(lambda kind, frame, value: print(kind, value[0].__name__))
debugserver.runwatch.start_trace()
"""


@case
def traced_from_the_start():
    """What the interpreter tries and fails to do before it runs a program is no exception of the program."""
    write("from __future__ import print_function\n" + TRACED_FROM_THE_START % sys.path[1], "sitecustomize.py")
    process = subprocess.Popen([EMULATED or sys.executable, write("{}[1]\n")], stdout=subprocess.PIPE, stderr=subprocess.PIPE,
                               env=dict(os.environ, PYTHONPATH=os.getcwd() + os.pathsep + os.environ["PYTHONPATH"]))
    same(process.communicate()[0].split(), [b"exception", b"KeyError"])


EXITS = """import signal, sys, threading, time
signal.alarm(100)
sys.path.insert(0, sys.argv[1])
import debugserver, endless
server = debugserver.DebugServer(lambda kind, frame, value: None)
server.set_break("endless.py", 4)
debugserver.runwatch.start_trace()
for i in range(6):
    thread = threading.Thread(target=endless.work)
    thread.daemon = True
    thread.start()
time.sleep(0.05)
"""


@case
def exit_while_threads_run_into_breakpoints():
    write("def work():\n    while 1:\n        a = 1\n        b = 2\n", "endless.py")
    same(subprocess.call([EMULATED or sys.executable, write(EXITS), sys.path[1]]), 0)


@case
def idle_calls():
    """They come while the program runs, and while it blocks; one may end the tracing. What traces memory needs the
    interpreter lock for whatever a thread allocates as it begins."""
    times = []

    def idle():
        times.append(time.time())
        if len(times) == 3:
            debugged.tracer.stop_trace()
    debugged = Debugged("", idle=idle)
    if VERSION >= (3, 7):
        __import__("tracemalloc").start()
        debugged.tracer.set_use_idle_thread(1)
    same(debugged.tracer.get_use_idle_thread(), int(VERSION >= (3, 7)))
    debugged.tracer.start_trace()
    end = time.time() + 5
    while time.time() < end and len(times) < 3:
        len("")
    same(len(times), 3)


@case
def idle_calls_once_the_clock_was_set_back():
    """The tracer calls clock() in place of time() from then on. That counts microseconds since the start."""
    calls, process = [], ctypes.CDLL(None)
    tracer = Debugged("", idle=lambda: calls.append(1)).tracer

    def wait_for_call():
        del calls[:]
        end = time.time() + 5
        while time.time() < end and not calls:
            len("")
        return calls
    tracer.start_trace()
    assert wait_for_call()
    known, other = [ctypes.cast(function, ctypes.c_void_p).value for function in (process.time, process.clock)]
    with open("/proc/self/maps") as maps:
        writable = [line.split()[0].split("-") for line in maps if "/runwatch.so" in line and " rw" in line]
    for start, end in writable:
        for address in range(int(start, 16), int(end, 16), ctypes.sizeof(ctypes.c_void_p)):
            slot = ctypes.c_void_p.from_address(address)
            if slot.value == known:
                slot.value = other
    assert wait_for_call()
    tracer.stop_trace()


@case
def two_threads_attach_and_detach():
    """Each may end the idle thread that the other is just starting."""
    tracer, end = Debugged().tracer, time.time() + 1
    tracer.set_use_idle_thread(1)

    def attach_and_detach():
        while time.time() < end:
            tracer.start_trace()
            tracer.stop_trace()
    threads = [threading.Thread(target=attach_and_detach) for _ in range(2)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()


@case
def forks_beside_the_idle_thread():
    """Up to 3.11 a child hangs that is forked while a thread makes its state, so this one makes none as it runs."""
    if not (3, 9) <= VERSION <= (3, 11):
        return
    api, pointer = ctypes.pythonapi, ctypes.c_void_p
    api.PyInterpreterState_Get.restype = api.PyThreadState_New.restype = pointer

    def count_states():
        state = pointer(api.PyThreadState_New(pointer(api.PyInterpreterState_Get())))
        number = api.PyThreadState_GetID(state)
        api.PyThreadState_Clear(state)
        api.PyThreadState_Delete(state)
        return number
    tracer = Debugged().tracer
    tracer.set_use_idle_thread(1)
    tracer.start_trace()
    before, end = count_states(), time.time() + 1
    while time.time() < end:
        len("")
    same(count_states(), before + 1)
    tracer.stop_trace()


@case
def an_interrupt_during_an_idle_call():
    """It reaches a loop without calls, which has no events when there is an idle thread."""
    if VERSION < (3, 7) or EMULATED:        # where threads and signals don't go together
        return
    signal.signal(signal.SIGINT, signal.default_int_handler)
    wanted = []

    def wait():                             # apart: Python 3.13 has a loop's jump back outside of a try block
        wanted.append(signal.SIGINT)
        while time.time() < end:
            pass
        del wanted[:]                       # it would cut short what is said of the failure

    debugged = Debugged("", idle=lambda: wanted and os.kill(os.getpid(), wanted.pop()))
    debugged.tracer.set_use_idle_thread(1)
    debugged.tracer.start_trace()
    end = time.time() + LIMIT / 2           # on a busy machine the start takes its time
    try:
        wait()
    except KeyboardInterrupt:
        assert time.time() < end, "it came only when the loop had ended"
        return
    raise AssertionError("it is lost")


# --- sub-languages

TEMPLATE = """def node(line):
    return helper(line)
def helper(line):
    return line * 2
def render(last):
    for line in range(1, last + 1):
        node(line)
"""


@case
def sub_language():
    """Breakpoints and steps go by the template's lines; the code that implements it is hidden.

    Equal hooks may come twice.
    """
    debugged = Debugged(TEMPLATE)
    tracer, names, stops = debugged.tracer, {}, []

    class Hook(object):
        def _GetMarkerFrames(self): return [names["render"].__code__] if names else []
        def _GetModulePaths(self): return [(debugged.path, 1)]
        def _GetSubLanguageFrames(self): return [names["node"].__code__]
        def _StopHere(self, frame, event, kind): return event == 0 and kind in (0, 1)
        def _TranslateFrame(self, frame, mode): return "/page.tmpl", frame.f_locals["line"]
        def _GetStepOutFrame(self, frame): return frame.f_back
        def _Eval(self, text, frame): return eval(text, {}, frame.f_locals)
        def __eq__(self, other): return isinstance(other, Hook)
        def __hash__(self): return 1

    def note(frame):
        me = tracer.get_current_tstate_id()
        categories = [tracer.sub_language_get_frame_category(me, f) for f in (frame, frame.f_back)]
        stops.append([frame.f_locals["line"]] + categories)
        # The last two go on beyond their frame's end, each as the kind that it was. The hook stops for one of them.
        return {1: "step_into", 2: ("step_out_to_frame", frame), 4: OVER}.get(len(stops), "continue_run")
    debugged.then = note
    tracer.register_sub_language_hook(Hook())
    tracer.register_sub_language_hook(Hook())
    tracer.set_break("/page.tmpl", "", 2, 1, 0, None, 0)
    tracer.set_break("/page.tmpl", "", 5, 1, 0, "line == 5", 0)
    tracer.set_break("/page.tmpl", "", 6, 1, 0, "line == 5", 0)
    tracer.start_trace()
    names.update(debugged.load())
    names["render"](7)
    tracer.stop_trace()
    same(stops, [[2, 1, 0], [3, 1, 0], [4, 1, 0], [5, 1, 0]])


# --- each in its own process, many at once: they mostly wait

AT_ONCE = 16                                    # all would take gigabytes under the sanitizers


def start(function):
    sys.stdout.flush()
    child = os.fork()
    if child:
        return child
    signal.alarm(LIMIT)
    folder = os.path.realpath(tempfile.mkdtemp())
    failed = 1
    try:
        os.chdir(folder)
        sys.path.insert(0, folder)
        sys.dont_write_bytecode = True
        function()
        failed = 0
    except BaseException:
        os.write(1, ("%s:\n%s" % (function.__name__, traceback.format_exc())).encode("utf-8"))
    finally:
        shutil.rmtree(folder)
        os._exit(failed)


def main(wanted):
    waiting, running, failed = [case for case in cases if not wanted or case.__name__ in wanted], {}, []
    while waiting or running:
        if waiting and len(running) < AT_ONCE:
            function = waiting.pop(0)
            running[start(function)] = function.__name__
            continue
        child, status = os.wait()
        name = running.pop(child)
        if status:
            failed.append(name + (" (signal %d)" % os.WTERMSIG(status) if os.WIFSIGNALED(status) else ""))
    print("all held" if not failed else "failed: " + ", ".join(failed))


if __name__ == "__main__":
    main(sys.argv[1:])
