"""A program does the same under the debug server as alone, and stops where it should."""
import pathlib

import pytest

from interpreters import interpreters, run

SERVER = pathlib.Path(__file__).parents[2] / "host" / "debug"
CHOSEN = [name for name in interpreters() if name in ("2.7", "3.6", "3.11", "3.14")]

# It stops at lines marked "# stop" and "# stop if CONDITION", says "@" and why, and goes on as the program's meanwhile()
# answers, if it has one.
SERVE = """from __future__ import print_function
import sys
sys.path.insert(1, sys.argv[1])
import debugserver

def stopped(kind, frame, value):
    print("@" + (value[0].__name__ if kind == "exception" else kind))
    return frame.f_globals.get("meanwhile", int)()

server, path = debugserver.DebugServer(stopped), sys.argv[2]
with open(path) as stream:
    for number, line in enumerate(stream, 1):
        if "# stop" in line:
            server.set_break(path, number, line.partition("# stop if ")[2].strip() or None)
sys.exit(server.run(path))
"""

SIGNALS = """import os, signal, sys, threading, time
class Late(Exception): pass
class Watch(object):
    def late(self, number, frame):
        signal.signal(number, signal.SIG_DFL)
        raise Late
def put_away(number, frame):
    del number, frame
    raise Late
def interrupt():
    while "n" not in globals():             # within Thread.start() a Ctrl-C leaves a lock behind
        time.sleep(0.05)
    os.kill(os.getpid(), signal.SIGINT)
signal.signal(signal.SIGINT, signal.default_int_handler)
try:
    %s
    print("nothing came")
except (KeyboardInterrupt, Late, KeyError) as error:
    print(type(error))
"""
LOOP = SIGNALS % """%s
    n, end = 0, time.time() + 2
    while time.time() < end:
        n = 1  # stop if len(str(n)) > 1"""
ALARM = "signal.signal(signal.SIGALRM, %s); signal.setitimer(signal.ITIMER_REAL, 0.1)"
STOP = SIGNALS % """signal.signal(signal.SIGALRM, Watch().late)
    meanwhile = lambda: (os.kill(os.getpid(), signal.%s), time.sleep(0.1))
    n = 1  # stop
    "debugserver" in sys.modules or meanwhile()"""
END_OF_LOOP = SIGNALS % """class Rows(object):
        left = 1
        def __iter__(self): return self
        def __next__(self):
            self.left -= 1
            if self.left < 0: raise StopIteration
        next = __next__
    rows = Rows()
    def meanwhile():
        if rows.left < 0:
            os.kill(os.getpid(), signal.SIGINT)
            time.sleep(0.1)
        return "step_over"
    for row in rows:  # stop
        pass
    "debugserver" in sys.modules or meanwhile()"""

# The thread that asks comes to its line during the stop, and holds the server's mutex when it goes on.
LOCKED = """import signal, sys, threading, time
signal.alarm(30)
lock, stopped, asked = [threading.Lock() for i in range(3)]
stopped.acquire()
asked.acquire()
def hold():
    with lock:
        asked.acquire()
        n = 1
def is_free():
    asked.release()
    with lock: return False
def ask():
    stopped.acquire()
    n = 1  # stop if is_free()
def meanwhile():
    stopped.release()
    time.sleep(0.2)
for work in hold, ask:
    threading.Thread(target=work).start()
time.sleep(0.2)
n = 1  # stop
"debugserver" in sys.modules or (meanwhile(), is_free())
"""
THREAD_AT_STOP = """import signal, sys, threading, time
signal.alarm(30)
def meanwhile():
    time.sleep(1)                           # an idle call is due then, and asked for at some events
    for i in range(30):
        thread = threading.Thread(target=__import__, args=("wave",))
        thread.start()
        thread.join()
n = 1  # stop
"debugserver" in sys.modules or meanwhile()
"""

PROGRAMS = {
    "Ctrl-C in a condition": (LOOP % "threading.Thread(target=interrupt).start()", []),
    "a handler that raises in a condition": (LOOP % ALARM % "Watch().late", []),
    "another handler that raises there": (LOOP % ALARM % "lambda *_: {}[1]", []),
    "a condition that fails": ("import sys\ndef f(*_): {}[1]\na = 1  # stop if f(sys)\n", ["line"]),
    "a condition that fails in a function with its caller's frame": ("""import sys
def f(name, frame=None):
    frame = frame or sys._getframe(1)
    return frame.f_locals[name]
a = 1  # stop if f("b")
""", ["line"]),
    "a condition that fails in a function with the same decorator as a handler": ("""import signal
def logged(function):
    return lambda *arguments: function(*arguments)
signal.signal(signal.SIGALRM, logged(int))
f = logged({}.pop)
a = 1  # stop if f("b")
""", ["line"]),
    "a program that lets nobody look at its frames": ("""import sys
def guard(event, arguments):
    if event == "object.__getattr__": raise PermissionError
hasattr(sys, "addaudithook") and sys.addaudithook(guard)
a = 1  # stop if not sys._getframe().f_code
""", []),
    "a condition that wants a lock": (LOCKED, ["line"]),
    "a call at a stop that waits for threads": (THREAD_AT_STOP, ["line"]),
    "Ctrl-C during a stop": (STOP % "SIGINT", ["line"]),
    "a handler that raises during a stop": (STOP % "SIGALRM", ["line"]),
    "one that has put its arguments away": (STOP.replace("Watch().late", "put_away") % "SIGALRM", ["line"]),
    "Ctrl-C during the stop at the end of a loop": (END_OF_LOOP, ["line"] * 4),
    "a thread that fails": ("import threading\nthreading.Thread(target=lambda: {}[1]).start()\n", ["KeyError"]),
    "a thread that exits": ("import sys, threading\nthreading.Thread(target=sys.exit, args=(3,)).start()\n", []),
    "a greenlet that is killed": ("""import sys, threading, types
class GreenletExit(BaseException): pass
def work(): raise GreenletExit
sys.modules["greenlet"] = types.ModuleType("greenlet")
sys.modules["greenlet"].GreenletExit = GreenletExit
threading.Thread(target=work).start()
""", []),
    "a thread that outlives the main program": ("""import threading, time
def work():
    time.sleep(0.2)
    a = 1  # stop
threading.Thread(target=work).start()
""", ["line"]),
    "a thread that is on its last lines when Python 2 clears all modules": ("""import sys, threading, time
get_ident = getattr(threading, "get_ident", None) or threading._get_ident
class Last(object):
    def __del__(self, sleep=time.sleep): sleep(0.4)
class Lock(object):
    lock, main = threading.Lock(), get_ident()
    def __enter__(self): self.lock.acquire()
    def __exit__(self, *_):
        late, sleep = get_ident() != self.main, time.sleep
        self.lock.release()
        late and sleep(0.2)
threading._active_limbo_lock = Lock()
threading.Thread(target=int).start()
sys.modules["last"] = Last()
""", []),
    "Ctrl-C that nobody catches": ("""import os, signal
signal.signal(signal.SIGINT, signal.default_int_handler)
os.kill(os.getpid(), signal.SIGINT)
n = 1
""", ["KeyboardInterrupt"]),
    "Ctrl-C that ends only the main thread": ("""import os, signal, threading, time
signal.signal(signal.SIGINT, signal.default_int_handler)
threading.Thread(target=time.sleep, args=(0.3,)).start()
os.kill(os.getpid(), signal.SIGINT)
time.sleep(1)
""", ["KeyboardInterrupt"]),
    "sys.exit with a text that has nowhere to go": ("import sys\nsys.stderr.close()\nsys.exit('no such file')\n", []),
    "a program that fails": ("def f(): {}[1]\nf()\n", ["KeyError"]),
    **{f"sys.exit({status})": (f"import sys\nsys.exit({status})\n", []) for status in ["", "3", "'no such file'", "(1, 2)"]},
}


@pytest.mark.parametrize("interpreter", CHOSEN)
@pytest.mark.parametrize("program, stops", PROGRAMS.values(), ids=PROGRAMS)
def test_program(interpreter, program, stops, tmp_path):
    path, serve = tmp_path / "program.py", tmp_path / "serve.py"
    path.write_text(program)
    serve.write_text(SERVE)
    said, status = run(interpreter, serve, SERVER, path)
    rows = said.splitlines()
    assert [row[1:] for row in rows if row.startswith("@")] == stops
    alone, wanted = run(interpreter, path)
    assert ([row for row in rows if not row.startswith("@")], status) == (alone.splitlines(), wanted)


@pytest.mark.parametrize("safe_path", ["", "1"])
@pytest.mark.parametrize("interpreter", CHOSEN)
def test_a_program_imports_what_lies_beside_it_and_not_beside_a_link_to_it(interpreter, safe_path, tmp_path):
    (tmp_path / "programs").mkdir()
    (tmp_path / "programs/program.py").write_text("""import sys
sys.dont_write_bytecode = True              # or 2.7 names another file the next time
try:
    import program
except ImportError:
    print("not found")
print(sys.argv, __file__)
""")
    link, serve = tmp_path / "link.py", tmp_path / "serve.py"
    link.symlink_to("programs/program.py")
    serve.write_text(SERVE)
    said = run(interpreter, serve, SERVER, link, PYTHONSAFEPATH=safe_path)
    assert said == run(interpreter, link, PYTHONSAFEPATH=safe_path)
