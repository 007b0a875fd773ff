"""What tracing costs: nanoseconds a line, a call, and a frame that an exception passes, in each interpreter of the machine.

Four ways to run the same functions, in turn in one process: without tracing, with an empty Python trace function that
returns itself, with a C trace function that returns 0 at once (no tracer can cost less) and with ours, which has a
breakpoint elsewhere in the program.
"""
import pathlib
import subprocess
import sys
import tempfile

TOP = pathlib.Path(__file__).parent.parent
sys.path.insert(0, str(TOP / "tests" / "support"))
FLOOR = "int floor_trace(void *o, void *f, int e, void *a) { return 0; }"

MEASURE = r'''
import ctypes, sys, threading, time
try:
    import builtins
except ImportError:
    import __builtin__ as builtins
import runwatch
clock = getattr(time, "perf_counter", time.time)

def lines(n):
    total = 0
    for i in range(n // 10):
        total = i
        total = i
        total = i
        total = i
        total = i
        total = i
        total = i
        total = i
        total = i

def one():
    pass

def calls(n):
    for i in range(n // 10):
        one(); one(); one(); one(); one(); one(); one(); one(); one(); one()

def fail(depth):
    if depth:
        fail(depth - 1)
    {}[depth]

def exceptions(n):
    for i in range(n // 10):
        try:
            fail(9)
        except KeyError:
            pass

def elsewhere():
    return 1

nothing = lambda *arguments: None
class PrintsExceptions(object):
    co_name, mod_name, containing_class, prints, parent = "main", "*", "*", True, False

runwatch.init(1.0, 4, nothing, nothing, nothing, nothing, nothing, nothing, nothing, None, builtins.__import__, {})
runwatch.set_break(__file__, "", elsewhere.__code__.co_firstlineno + 1, 1, 0, None, 0)
runwatch.set_exc_catch_info_list([PrintsExceptions()])
floor = ctypes.CDLL(sys.argv[1]).floor_trace
set_trace = ctypes.pythonapi.PyEval_SetTrace
set_trace.argtypes, set_trace.restype = [ctypes.c_void_p, ctypes.py_object], None

def empty(frame, event, arg):
    return empty

ways = [(lambda: None, lambda: None),
        (lambda: sys.settrace(empty), lambda: sys.settrace(None)),
        (lambda: set_trace(floor, None), lambda: sys.settrace(None)),
        (runwatch.start_trace, runwatch.stop_trace)]
n = 20000     # short, so that on a busy machine most rounds run undisturbed
for work in lines, calls, exceptions:
    results = [[] for way in ways]
    for i in range(61):
        for way, (begin, end) in enumerate(ways):
            begin()
            start = clock()
            work(n)
            results[way].append((clock() - start) / n * 1e9)
            end()
    print(*(sorted(times)[30] for times in results))
'''


def main():
    from interpreters import interpreters, run
    with tempfile.TemporaryDirectory() as folder:
        library, script = pathlib.Path(folder, "floor.so"), pathlib.Path(folder, "measure.py")
        subprocess.run(["cc", "-shared", "-fPIC", "-O2", "-x", "c", "-", "-o", library], input=FLOOR, text=True,
                       check=True)
        script.write_text("from __future__ import print_function\n" + MEASURE)
        for name in sys.argv[1:] or interpreters():
            output, status = run(name, script, library)
            if status:
                sys.exit(output)
            for what, line in zip(["line", "call", "frame passed"], output.splitlines()):
                none, python, floor, ours = map(float, line.split())
                peer, against = (floor, "C function") if what == "line" else (python, "Python function")
                others = f"untraced {none:.0f}, Python {python:.0f}, C {floor:.0f} ns"
                print(f"{f'a {what}, CPython {name}; peer: empty {against} ({others})':<98}"
                      f"{ours:9.2f} ns {peer:9.2f} ns {ours / peer:6.2f}", flush=True)


if __name__ == "__main__":
    main()
