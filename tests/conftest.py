"""What all tests get: .cases files as tests, time enough for every question, and workspaces."""
import contextlib
import importlib.util
import os
import sys

import pytest

from casefiles import CaseFile
from interpreters import interpreters

os.environ.pop("VIRTUAL_ENV", None)  # its packages would be known
os.environ.pop("CONDA_PREFIX", None)
os.environ["PROGRAMS_PATH"] = ""  # what PYTHONPATH has here is pytest's
os.environ["PYTHONNOUSERSITE"] = "1"


def pytest_collect_file(parent, file_path):
    if file_path.suffix == ".cases":
        return CaseFile.from_parent(parent, path=file_path)


def pytest_sessionfinish(session, exitstatus):
    """The processes that run the tests for this one don't tell what they couldn't find: it looks for itself."""
    if exitstatus == pytest.ExitCode.NO_TESTS_COLLECTED and session.config.pluginmanager.hasplugin("dsession"):
        session.perform_collect()


@pytest.fixture(scope="session", autouse=True)
def ample_time():
    """No answer depends on how busy the machine is."""
    if importlib.util.find_spec("pysource") is None:  # the debugger's modules are also tried on their own
        yield
        return
    import patience
    with patience.questions_may_take(patience.AMPLE):
        yield


@pytest.fixture(scope="session", autouse=True)
def users_interpreter(tmp_path_factory):
    """Whatever python3 is on this machine, here it is the one that runs the tests."""
    path = tmp_path_factory.mktemp("bin") / "python3"
    path.write_text(f"#!/bin/sh\nexec '{sys.executable}' \"$@\"\n")
    path.chmod(0o755)
    os.environ["PATH"] = f"{path.parent}{os.pathsep}{os.environ['PATH']}"


@pytest.fixture(scope="session")
def database(tmp_path_factory):
    """One for all tests of a process, so that the library's stubs are scanned once."""
    return tmp_path_factory.mktemp("database") / "analysis.db"


@pytest.fixture
def open_workspace(tmp_path, database):
    """open_workspace({"main.py": text, ...}, scan=True, **options of CWorkspace): a settled workspace on tmp_path.

    It is closed at the end of the test, or by the next call, which thus is a restart.
    """
    from pysource.workspace import CWorkspace

    def open_one(files=(), scan=True, **options):
        closing.close()
        for name, text in dict(files).items():
            (tmp_path / name).parent.mkdir(parents=True, exist_ok=True)
            (tmp_path / name).write_bytes(text.encode() if isinstance(text, str) else text)
        workspace = closing.enter_context(CWorkspace(tmp_path, **{"database": database, **options}))
        if scan:
            workspace.Scan()
            workspace.Settle()
        return workspace

    with contextlib.ExitStack() as closing:
        yield open_one


@pytest.fixture
def install_at(monkeypatch, tmp_path_factory):
    """install_at(folder, ...): the environment that is active finds its packages there."""
    def install(*folders):
        environment = tmp_path_factory.mktemp("environment")
        site = environment / "lib/python3/site-packages"
        site.mkdir(parents=True)
        (environment / "pyvenv.cfg").touch()
        (site / "folders.pth").write_text("\n".join(map(str, folders)))
        monkeypatch.setenv("VIRTUAL_ENV", str(environment))
    return install


def pytest_terminal_summary(terminalreporter):
    """The debugger's modules are tried in every interpreter that the machine has: says which those were."""
    if any("test_tracer" in report.nodeid for report in terminalreporter.stats.get("passed", [])):
        terminalreporter.write_line("debugger tried in CPython " + ", ".join(interpreters()))
