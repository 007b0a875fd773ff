"""The CPython interpreters of this machine, which the debugger's modules must all work in.

tools/build-debugger-arch names others, of another architecture, and the modules that were built for them."""
import functools
import os
import pathlib
import re
import shutil
import signal
import subprocess
import sys

BUILD = next((pathlib.Path(folder).parent for folder in sys.path if pathlib.Path(folder, "libvexa.so").exists()),
             pathlib.Path(__file__).parents[2] / "build")
DEBUGGER = pathlib.Path(os.environ.get("DEBUGGER_MODULES", BUILD / "debugger"))
NEWEST = 3, 15  # the debugger refuses later ones


def _candidates():
    if folder := os.environ.get("DEBUGGED_INTERPRETERS"):
        yield from pathlib.Path(folder).iterdir()
        return
    pyenv = pathlib.Path(os.environ.get("PYENV_ROOT", pathlib.Path.home() / ".pyenv"))
    yield from sorted(pyenv.glob("versions/*/bin/python"))
    folders = [pathlib.Path(sys.executable).parent, *map(pathlib.Path, os.get_exec_path())]
    for folder in dict.fromkeys(folder.resolve() for folder in folders):
        for path in sorted(folder.glob("python?.*")):
            if re.fullmatch(r"python\d\.\d+[dt]*", path.name) and shutil.which(path):
                yield path


def version(name):
    return tuple(int(part.rstrip("dt")) for part in name.split("."))


@functools.cache
def interpreters():
    """Name to path, one of each version and build: {"2.7": ..., "3.14": ..., "3.14d": ...}."""
    ask = ("import sys, platform; print('%d.%d' % sys.version_info[:2] + getattr(sys, 'abiflags', '').replace('m', '')"
           " if platform.python_implementation() == 'CPython' else '')")
    found, plain = {}, environment(LD_PRELOAD="")  # some are shell scripts, which take seconds under the sanitizers
    for path in _candidates():
        if path.exists():
            name = subprocess.run([path, "-c", ask], cwd=os.sep, capture_output=True, text=True, env=plain).stdout.strip()
            if name and version(name) <= NEWEST:
                found.setdefault(name, str(path))
    return dict(sorted(found.items(), key=lambda item: version(item[0])))


def environment(**more):
    """For processes in which the debugger's modules are to be imported."""
    return {**os.environ, "PYTHONPATH": str(DEBUGGER), "PYTHONIOENCODING": "utf-8", **more}


def run(interpreter, *arguments, timeout=300, **more):
    """What a process of that interpreter writes to both streams, and how it ends. One that hangs takes its children along."""
    if "t" in interpreter:                  # which tells of each module that turns its lock on
        more = {"PYTHONWARNINGS": "ignore:The global interpreter lock:RuntimeWarning", **more}
    with subprocess.Popen([interpreters()[interpreter], *map(str, arguments)], stdout=subprocess.PIPE, stderr=subprocess.STDOUT,
                          text=True, env=environment(**more), start_new_session=True) as process:
        try:
            return process.communicate(timeout=timeout)[0], process.returncode
        except subprocess.TimeoutExpired:
            os.killpg(process.pid, signal.SIGKILL)
            raise
