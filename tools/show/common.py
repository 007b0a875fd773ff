"""What the commands share. Bad input raises OSError or ValueError, which the user sees as one line."""
import contextlib
import io
import os
import pathlib
import sys

from pysource import sourcefiles, stmtspan


def read_lines(file):
    """The file's logical lines, numbered from 1."""
    return stmtspan.LogicalsForText(sourcefiles.ReadSource(file), 1)


def line_number(word, file):
    text = sourcefiles.ReadSource(file)
    count = text.removesuffix("\n").count("\n") + 1
    if not word.isdecimal() or not 1 <= int(word) <= count:
        raise ValueError(f"No line {word} in {file!r}, which has {count}")
    return int(word)


@contextlib.contextmanager
def open_folder(folder):
    """A workspace. What the analysis prints meanwhile is for its developers, and not shown."""
    from pysource.workspace import CWorkspace
    with contextlib.redirect_stdout(io.StringIO()), CWorkspace(folder) as workspace:
        yield workspace


@contextlib.contextmanager
def open_project_of(file):
    """The settled workspace of the repository that the file lies in, and the file's path.

    Only the folder above the file's outermost package is scanned, for calls to it: the rest may be large. A package may be a
    repository itself, as plugins are: its neighbours are others'.
    """
    from pysource import utils
    sourcefiles.ReadSource(file)  # says what is wrong with it before anything is scanned
    path, top, repository = find_project_of(file)
    own = next(folder for folder in path.parents if folder == top or has_any(folder, ".git"))
    with open_folder(repository) as workspace:
        if not utils.IsPythonSource(workspace.Location(path)):
            raise ValueError(f"Not a Python file: {file!r}")
        scan(workspace, own)
        yield workspace, path


def find_project_of(file):
    """The file's path, the folder above its outermost package, and the repository, which is that folder where there is none."""
    path = pathlib.Path(os.path.abspath(file))
    top = next((folder for folder in path.parents if not has_any(folder, "__init__.py", "__init__.pyi")), path.parent)
    repositories = (folder for folder in (top, *top.parents) if has_any(folder, ".git", "pyproject.toml", "setup.py"))
    return path, top, next(repositories, top)


def has_any(folder, *names):
    return any((folder / name).exists() for name in names)


def scan(workspace, folder=""):
    """Scans and settles, with a line of progress on a terminal. Gives the number of files looked at."""
    queue, seen = workspace.fManager.fSweepPlanner._fScanQueue, set()

    def note_queued(sender, locations):
        seen.update(locations)

    queue.connect("locations-added", note_queued)
    workspace.Scan(folder)
    if sys.stderr.isatty():
        while workspace.Step():
            queued = set(queue.GetAllLocations())
            print(f"\rscanning: {len(seen - queued)} files done, {len(queued)} queued\033[K", end="", file=sys.stderr, flush=True)
        print("\r\033[K", end="", file=sys.stderr, flush=True)
    workspace.Settle()
    return len(seen)


def tell_if_incomplete(reason):
    if reason:
        print(f"(incomplete: {reason})")
