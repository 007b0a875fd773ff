"""Two ways of doing the same work, timed in turn, so that a busy machine slows both."""
import contextlib
import os
import pathlib
import shutil
import statistics
import sysconfig
import time
import tokenize


def library_files():
    """Each module of the standard library: its path in there, and the whole path."""
    root = pathlib.Path(sysconfig.get_path("stdlib"))
    left_out = {root / "test", root / "site-packages", root / "dist-packages"}
    for path in sorted(root.rglob("*.py")):
        if path.is_file() and not left_out & set(path.parents):
            yield path.relative_to(root), path


def library():
    """The source text of each module of the standard library."""
    for _, path in library_files():
        with tokenize.open(path) as file:
            yield file.read()


def copy_samples(folder):
    """Makes a project of six packages of other people."""
    return copy_packages("VEXA_SAMPLES", ("flask", "werkzeug", "jinja2", "click", "requests", "rich"), folder)


def copy_tangled(folder):
    """Makes a project of large packages whose functions call each other in circles."""
    return copy_packages("VEXA_TANGLED", ("sympy", "mpmath"), folder)


def copy_packages(samples, packages, folder):
    for package in packages:
        shutil.copytree(pathlib.Path(os.environ[samples], package), folder / package, ignore=shutil.ignore_patterns("static"))
    return folder


def for_each(function, items, *arguments):
    """Work to compare: the function on each item."""
    def work():
        for item in items:
            function(item, *arguments)
    return work


def compare(title, ours, peer, rounds=7):
    """Prints the medians, and the first as a share of the second."""
    results = [], []
    for _ in range(rounds):
        for work, times in zip((ours, peer), results):
            with contextlib.redirect_stdout(None):  # the analysis prints what it finds odd
                start = time.perf_counter()
                work()
                times.append(time.perf_counter() - start)
    report(title, *map(statistics.median, results))


def report(title, our_time, peer_time):
    print(f"{title:<72} {our_time * 1000:9.2f} ms {peer_time * 1000:9.2f} ms {our_time / peer_time:6.2f}", flush=True)
