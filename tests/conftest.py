"""What all tests get: .cases files as tests, time enough for every question, and workspaces."""
import contextlib
import importlib.util
import os

import pytest

from casefiles import CaseFile
from interpreters import interpreters

os.environ.pop("VIRTUAL_ENV", None)  # its packages would be known
os.environ.pop("CONDA_PREFIX", None)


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
def install_at(monkeypatch):
    """install_at(folder, ...): the interpreter finds installed packages there, and nowhere else."""
    from pysource import pyprobe
    said = pyprobe.Describe()
    return lambda *folders: monkeypatch.setattr(pyprobe, "Describe", lambda: said | {"site": list(map(str, folders))})


def pytest_terminal_summary(terminalreporter):
    """The debugger's modules are tried in every interpreter that the machine has: says which those were."""
    if any("test_tracer" in report.nodeid for report in terminalreporter.stats.get("passed", [])):
        terminalreporter.write_line("debugger tried in CPython " + ", ".join(interpreters()))
