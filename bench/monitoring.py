"""What monitoring costs in each interpreter that offers it: nanoseconds a line and a call, by callback.

In turn in one process: an empty Python callback, a C function that does nothing (no callback can cost less), and ours for
code without a breakpoint. Then a program whose code has been switched off, beside the same one with nobody watching."""
import pathlib
import sys
import tempfile

sys.path.insert(0, str(pathlib.Path(__file__).parent.parent / "tests" / "support"))

MEASURE = r'''
import importlib, operator, statistics, sys, time, types
package = sys.modules["tserver"] = types.ModuleType("tserver")
package.__path__ = sys.path
m = importlib.import_module("tserver." + sys.argv[1])
monitoring = sys.monitoring
monitoring.use_tool_id(0, "bench")
CODE = """
def lines(n):
    for i in range(n // 4):
        a = i
        b = a
        c = b

def one():
    pass

def calls(n):
    for i in range(n // 4):
        one(); one(); one(); one()
"""


def program(name):
    scope = {}
    exec(compile(CODE, name, "exec"), scope)
    return scope


watched, switched_off = map(program, ("/watched.py", "/debugger/off.py"))
m.SetInternalPathnameDict({"/debugger/off.py": 1})
m.CPerCodeObject.SetNewPerCodeObjectCreatedCallback(lambda state: setattr(state, "fEnabledBpLinenos", set()))


def turns(ways, n, rounds):
    """The median of each way's nanoseconds, with the ways in turn."""
    times = [[] for way in ways]
    for _ in range(rounds):
        for (begin, work), results in zip(ways, times):
            begin()
            work(400)
            start = time.perf_counter()
            work(n)
            results.append((time.perf_counter() - start) / n * 1e9)
    return [statistics.median(results) for results in times]


def listen(event, callback):
    def begin():
        monitoring.register_callback(0, event, callback)
        monitoring.set_events(0, event if callback else 0)
    return begin


for event, name in (monitoring.events.LINE, "lines"), (monitoring.events.PY_START, "calls"):
    ours = m.CInitialCallback(event, print, True).Callback
    callbacks = None, lambda code, where: None, operator.is_, ours
    none, *results = turns([(listen(event, callback), watched[name]) for callback in callbacks], 40000, 31)
    print(*(result - none for result in results))

event, work = monitoring.events.LINE, switched_off["lines"]
print(*turns([(listen(event, m.CInitialCallback(event, print, True).Callback), work), (listen(event, None), work)], 400000, 31))
'''


def main():
    from interpreters import interpreters, run
    with tempfile.TemporaryDirectory() as folder:
        script = pathlib.Path(folder, "measure.py")
        script.write_text(MEASURE)
        print(f"{'ns':>24} {'Python':>7} {'C floor':>7} {'ours':>7}   ours / Python")
        for name in sys.argv[1:] or interpreters():
            if int(name.split(".")[1].rstrip("dt")) < 12:
                continue
            for module in "eventsentry", "eventsentrygen":
                output, code = run(name, script, module)
                if code:
                    print(name, output)
                    continue
                *events, off = [list(map(float, line.split())) for line in output.splitlines()]
                for what, (python, floor, ours) in zip(["line", "call"], events):
                    print(f"{name:>5} {module:>14} {what} {python:6.1f} {floor:7.1f} {ours:7.1f}   {ours / python:.2f}")
                print(f"{name:>5} {module:>14} switched off / unwatched {off[0] / off[1]:.3f}")


if __name__ == "__main__":
    main()
