"""A program with many threads under a debug server that suspends, resumes and resets: MODULE FOLDER.

It ends while it is being watched, with threads running, and must say nothing."""
import _thread
import importlib
import os
import sys
import threading
import time
import types

MODULE, FOLDER = sys.argv[1:3]
package = sys.modules["tserver"] = types.ModuleType("tserver")
package.__path__ = sys.path
m = importlib.import_module("tserver." + MODULE)
monitoring = sys.monitoring

PROGRAM = """\
import threading, time
turns, running = {}, True

class Late:
    def __del__(self):
        work()

def add(a, b):
    return a + b

def work():
    for i in range(3):
        add(i, i)

def begin(go, ended):
    fresh()
    go.wait()
    fresh()
    ended.release()

def spin(pause=0.001):
    local = threading.local()
    local.late = Late()
    while running:
        work()
        time.sleep(pause)
        turns[threading.get_ident()] = turns.get(threading.get_ident(), 0) + 1
"""


class Server:
    def __init__(self):
        self.callbacks = {event: m.CInitialCallback(event, self.second, True) for event in (
            m.kPyLineEventId, m.kPyStartEventId, m.kPyReturnEventId, m.kPyYieldEventId, m.kPyResumeEventId)}
        self.heard = 0
        self.fresh = set()
        self.start()
        monitoring.use_tool_id(0, "server")
        for event, initial in self.callbacks.items():
            monitoring.register_callback(0, event, initial.Callback)
        monitoring.set_events(0, sum(self.callbacks))

    def start(self):
        m.SetInternalPathnameDict({m.get_canonical_pathname(__file__): 1})
        m.set_checksum_callback(lambda path: time.sleep(0) or "")  # other threads go on while a file is new
        m.CPerCodeObject.SetNewPerCodeObjectCreatedCallback(self.new_code)
        m.CPerThread.SetGetThreadNameCallback(lambda thread: threading.current_thread().name)

    def new_code(self, state):
        state.fEnabledBpLinenos = {9}

    def second(self, code, *rest):
        self.heard += 1
        if code.co_name == "fresh":
            self.fresh.add((threading.get_ident(), rest[-1]))

    def suspend(self, idents):
        threads = [m.CPerThread.GetPerThread(ident) for ident in idents]
        for thread in threads:
            thread.fSuspendLock.acquire()
            thread.fCheckSuspendLock = True
        for initial in self.callbacks.values():
            initial.fAnySuspendThread = True
        return threads

    def resume(self, threads):
        for initial in self.callbacks.values():
            initial.fAnySuspendThread = False
        for thread in threads:
            thread.fCheckSuspendLock = False
            thread.fSuspendLock.release()


def wait(condition):
    end = time.monotonic() + 20
    while not condition():
        assert time.monotonic() < end, "it hangs"
        time.sleep(0.005)


def stands_still():
    before = dict(program.turns)
    time.sleep(0.1)
    return program.turns == before


path = os.path.join(FOLDER, "program.py")
with open(path, "w") as file:
    file.write(PROGRAM)
program = types.ModuleType("program")
exec(compile(PROGRAM, path, "exec"), program.__dict__)
server = Server()


def threads(count, **how):
    made = [threading.Thread(target=program.spin, **how) for _ in range(count)]
    for thread in made:
        thread.start()
    return made


spinning = threads(200)
wait(lambda: len(program.turns) == 200)
for round in range(3):
    suspended = server.suspend([thread.ident for thread in spinning])
    wait(stands_still)
    before = dict(program.turns)
    if round == 1:
        m.reset()
        server.start()
    server.resume(suspended)
    wait(lambda: all(program.turns[ident] > before[ident] for ident in before))
assert server.heard

# An interpreter without a global lock leaves a child the locks of objects that busy threads fight for.
locked = getattr(sys, "_is_gil_enabled", lambda: True)()
suspended = [] if locked else server.suspend([thread.ident for thread in spinning])
wait(lambda: locked or stands_still())
registry = getattr(m.CPerThread, "_fRegistryLock", threading.Lock())
registry.acquire()  # as a thread may have done that the child doesn't have
child = os.fork()
if child == 0:
    heard = server.heard
    program.work()
    assert server.heard == heard, "a child is watched before it agrees"
    m.UpdateThisProcessPid()
    program.running = False
    for thread in threads(5):
        thread.join()
    assert server.heard > heard
    sys.exit()
registry.release()
assert os.waitpid(child, 0)[1] == 0
server.resume(suspended)

program.running = False
for thread in spinning:
    thread.join()
wait(lambda: len(m.CPerThread.GetAllPerThreads()) == 1)

# Threads begin and see new code at once, while the server already steps them: each has its breakpoint and its step.
for round in range(50):
    fresh = compile("\n" * 7 + "def fresh():\n    pass", f"{path}{round}", "exec").co_consts[0]
    program.fresh = types.FunctionType(fresh, {})
    go, ended = threading.Event(), threading.Semaphore(0)
    beginning = []
    for _ in range(6):
        beginning.append(_thread.start_new_thread(program.begin, (go, ended)))
        m.CPerThread.GetPerThread(beginning[-1]).fSteppingEventsNeeded = True
    go.set()
    for _ in beginning:
        ended.acquire()
    line, returned = 9, None
    assert server.fresh >= {(ident, last) for ident in beginning for last in (line, returned)}
    server.fresh.clear()

# A reset in the middle of events: all that goes on is known again.
program.turns.clear()
program.running = True
spinning = threads(8, args=(0,))
wait(lambda: len(program.turns) == 8)
for round in range(10):
    m.reset()
    server.start()
    before = dict(program.turns)
    wait(lambda: all(program.turns[ident] > before[ident] + 1 for ident in before))
    assert program.turns.keys() <= {thread.fThreadId for thread in m.CPerThread.GetAllPerThreads()}
    known = m.CPerFile.GetPerFile(path).fKnownPerCodeObjects
    assert {m.CPerCodeObject.GetPerCodeObject(f.__code__) for f in (program.work, program.add)} <= known
program.running = False
for thread in spinning:
    thread.join()


def start_others():
    while program.running:
        thread = threading.Thread(target=program.work)
        thread.start()
        thread.join()


# It is reset while threads end.
program.running = True
sys.setswitchinterval(1e-6)
starting = [threading.Thread(target=start_others) for _ in range(4)]
for thread in starting:
    thread.start()
for round in range(200):
    m.reset()
    time.sleep(0.002)
program.running = False
for thread in starting:
    thread.join()
sys.setswitchinterval(0.005)

program.running = True
threads(20, daemon=True)
program.late = program.Late()
