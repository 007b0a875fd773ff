"""From files to a committed database: the standard library, copied as a project, and real packages, beside ast.parse."""
import ast
import contextlib
import itertools
import pathlib
import subprocess
import sys
import tempfile
import time
import warnings

from against import compare, copy_samples, copy_tangled, library, library_files
from pysource import sweepplanner
from pysource.workspace import CWorkspace
from vexabase import timeout


def copy_library(folder):
    for name, path in library_files():
        (folder / name).parent.mkdir(parents=True, exist_ok=True)
        (folder / name).write_bytes(path.read_bytes())
    return folder


def scan_primary(project, database, with_imports=True):
    """Derived scans come last in the queue: the slice that ends the primary ones may begin a few."""
    with CWorkspace(project, database) as w:
        w.fManager.fSweepPlanner._fAnalyzeFoundImports = with_imports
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


def report_apart(title, project, database):
    """The seconds and the megabytes that it takes a process of its own."""
    said = subprocess.run([sys.executable, __file__, project, database], check=True, stdout=subprocess.PIPE, text=True)
    seconds, megabytes = map(float, said.stdout.split()[-2:])
    print(f"{title}: {seconds:.1f} s, {megabytes:.0f} MB", flush=True)


def parser_of_all_scanned(project, database, scan=settle):
    """Also the stubs and packages that the project imports are scanned."""
    with scans_noted() as scans:
        scan(project, database)
    paths = {pathlib.Path(scan.scope.loc.fFilename) for scan in scans}
    return parser_of([path.read_bytes() for path in paths if path.exists()])


def parser_of(texts):
    def parse():
        for text in texts:
            ast.parse(text)
    return parse


def real_project(title, folder, empty, rounds):
    parse = parser_of_all_scanned(folder, next(empty))
    compare(f"all scans of {title} / ast.parse of the files scanned", lambda: settle(folder, next(empty)), parse, rounds)
    report_callbacks(folder, next(empty))


def report_callbacks(project, database):
    with callbacks_timed() as times:
        settle(project, database)
    times.sort()
    print(f"of {len(times)} callbacks of the main loop, 99 in 100 take at most {times[len(times) * 99 // 100]:.3f} s,"
          f" the slowest {times[-1]:.3f} s", flush=True)


def main(top):
    warnings.simplefilter("ignore")
    texts = list(library())
    project = copy_library(top / "library")
    empty = (top / f"{i}.db" for i in itertools.count())
    real_project("six real packages", copy_samples(top / "real"), empty, 3)
    tangled = copy_tangled(top / "tangled")
    real_project("sympy and mpmath", tangled, empty, 1)
    report_apart("sympy and mpmath in a process of their own", tangled, next(empty))

    parse, filled = parser_of(texts), next(empty)
    parse_scanned = parser_of_all_scanned(project, next(empty), scan_primary)
    compare("primary scans of the standard library alone / ast.parse", lambda: scan_primary(project, next(empty), False), parse, 5)
    for files, peer in (("the files scanned", parse_scanned), ("the library alone", parse)):
        compare(f"also of what it imports / ast.parse of {files}", lambda: scan_primary(project, next(empty)), peer, 5)
    compare("primary and derived scans / ast.parse of the files scanned", lambda: settle(project, next(empty)), parse_scanned, 1)
    report_callbacks(project, filled)

    with scans_noted() as scans:
        compare("opening it again until all is settled / ast.parse", lambda: settle(project, filled), parse)
    print(f"scans that ran when it was opened again: {len(scans)}")

    lines = sum(text.count("\n") for text in texts)
    for copies in (1, -(-1_000_000 // lines)):
        for i in range(copies):
            copy_library(top / "large" / f"copy{i}")
        report_apart(f"a project of {copies * lines} lines", top / "large", next(empty))


if __name__ == "__main__":
    if sys.argv[1:]:
        start = time.perf_counter()
        settle(*sys.argv[1:])
        status = pathlib.Path("/proc/self/status").read_text()  # getrusage would count the process that started this one
        print(time.perf_counter() - start, int(status.split("VmHWM:")[1].split()[0]) / 1024)
    else:
        with tempfile.TemporaryDirectory() as folder:
            main(pathlib.Path(folder))
