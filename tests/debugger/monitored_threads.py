"""A program with many threads under a debug server that suspends, resumes and resets: MODULE FOLDER.

It ends while it is being watched, with threads running, and must say nothing."""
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

def spin():
    local = threading.local()
    local.late = Late()
    while running:
        work()
        time.sleep(0.001)
        turns[threading.get_ident()] = turns.get(threading.get_ident(), 0) + 1
"""


class Server:
    def __init__(self):
        self.callbacks = {event: m.CInitialCallback(event, self.second, True) for event in (
            m.kPyLineEventId, m.kPyStartEventId, m.kPyReturnEventId, m.kPyYieldEventId, m.kPyResumeEventId)}
        self.heard = 0
        self.start()
        monitoring.use_tool_id(0, "server")
        for event, initial in self.callbacks.items():
            monitoring.register_callback(0, event, initial.Callback)
        monitoring.set_events(0, sum(self.callbacks))

    def start(self):
        m.SetInternalPathnameDict({m.get_canonical_pathname(__file__): 1})
        m.CPerCodeObject.SetNewPerCodeObjectCreatedCallback(self.new_code)
        m.CPerThread.SetGetThreadNameCallback(lambda thread: threading.current_thread().name)

    def new_code(self, state):
        state.fEnabledBpLinenos = {9}

    def second(self, code, *rest):
        self.heard += 1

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
assert os.waitpid(child, 0)[1] == 0

program.running = False
for thread in spinning:
    thread.join()
wait(lambda: len(m.CPerThread.GetAllPerThreads()) == 1)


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
