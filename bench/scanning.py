"""From files to a committed database: the standard library, copied as a project, beside ast.parse of the same files."""
import ast
import contextlib
import itertools
import pathlib
import subprocess
import sys
import tempfile
import time
import warnings

from against import compare, library, library_files
from pysource import sweepplanner
from pysource.workspace import CWorkspace
from vexabase import timeout


def copy_library(folder):
    for name, path in library_files():
        (folder / name).parent.mkdir(parents=True, exist_ok=True)
        (folder / name).write_bytes(path.read_bytes())
    return folder


def scan_primary(project, database):
    """Derived scans come last in the queue: the slice that ends the primary ones may begin a few."""
    with CWorkspace(project, database) as w:
        queue = w.fManager.fSweepPlanner._fScanQueue
        w.Scan()
        while w.Step() and queue.GetFileCount(w.fManager.fPrimaryScanName, None):
            pass


def settle(project, database):
    with CWorkspace(project, database) as w:
        w.Scan()
        w.Settle()


@contextlib.contextmanager
def scans_noted():
    scans = []
    sweepplanner._DbgSetScanHook(scans.append)
    yield scans
    sweepplanner._DbgSetScanHook(None)


@contextlib.contextmanager
def callbacks_timed():
    times, run = [], timeout._Run

    def timed(*callback):
        start = time.perf_counter()
        run(*callback)
        times.append(time.perf_counter() - start)

    timeout._Run = timed
    yield times
    timeout._Run = run


def settle_apart(project, database):
    """The seconds and the megabytes that it takes a process of its own."""
    said = subprocess.run([sys.executable, __file__, project, database], check=True, stdout=subprocess.PIPE, text=True)
    return map(float, said.stdout.split()[-2:])


def main(top):
    warnings.simplefilter("ignore")
    texts = list(library())
    project = copy_library(top / "library")
    empty = (top / f"{i}.db" for i in itertools.count())

    def parse():
        for text in texts:
            ast.parse(text)

    compare("primary scans of the standard library / ast.parse", lambda: scan_primary(project, next(empty)), parse, 5)
    compare("primary and derived scans / ast.parse", lambda: settle(project, next(empty)), parse, 3)

    filled = next(empty)
    with callbacks_timed() as times:
        settle(project, filled)
    times.sort()
    print(f"of {len(times)} callbacks of the main loop, 99 in 100 take at most {times[len(times) * 99 // 100]:.3f} s,"
          f" the slowest {times[-1]:.3f} s")

    with scans_noted() as scans:
        compare("opening it again until all is settled / ast.parse", lambda: settle(project, filled), parse)
    print(f"scans that ran when it was opened again: {len(scans)}")

    lines = sum(text.count("\n") for text in texts)
    for copies in (1, -(-1_000_000 // lines)):
        for i in range(copies):
            copy_library(top / "large" / f"copy{i}")
        seconds, megabytes = settle_apart(top / "large", next(empty))
        print(f"a project of {copies * lines} lines: {seconds:.1f} s, {megabytes:.0f} MB", flush=True)


if __name__ == "__main__":
    if sys.argv[1:]:
        start = time.perf_counter()
        settle(*sys.argv[1:])
        status = pathlib.Path("/proc/self/status").read_text()  # getrusage would count the process that started this one
        print(time.perf_counter() - start, int(status.split("VmHWM:")[1].split()[0]) / 1024)
    else:
        with tempfile.TemporaryDirectory() as folder:
            main(pathlib.Path(folder))
