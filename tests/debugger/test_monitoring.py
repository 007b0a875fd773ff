"""Execution monitoring in every interpreter of this machine that offers it."""
import pathlib
import shutil

import pytest

from interpreters import DEBUGGER, interpreters, run, version

NEW_ENOUGH = [name for name in interpreters() if version(name) >= (3, 12)]
TESTS = pathlib.Path(__file__).parent


@pytest.mark.parametrize("module", ["eventsentry", "eventsentrygen"])
@pytest.mark.parametrize("interpreter", NEW_ENOUGH)
class TestMonitoring:
    def test_model(self, interpreter, module, tmp_path):
        assert run(interpreter, TESTS / "monitored.py", module, tmp_path) == ("all held\n", 0)

    @pytest.mark.slow
    def test_threads_fork_and_end(self, interpreter, module, tmp_path):
        assert run(interpreter, "-W", "ignore", TESTS / "monitored_threads.py", module, tmp_path) == ("", 0)


def test_the_modules_may_be_copied_to_where_the_program_runs(tmp_path):
    shutil.copytree(DEBUGGER, tmp_path / "copy", symlinks=True)
    for name in NEW_ENOUGH[-1:]:
        assert run(name, "-W", "ignore", "-c", "import eventsentry", PYTHONPATH=tmp_path / "copy") == ("", 0)


@pytest.mark.parametrize("module", ["eventsentry", "eventsentrygen"])
def test_older_interpreters_say_that_they_cannot(module):
    for name in interpreters().keys() - set(NEW_ENOUGH):
        output, status = run(name, "-c", f"import {module}")
        assert status == 1 and "Error: " in output.splitlines()[-1], (name, output)


def test_only_what_needs_the_interpreter_lock_turns_it_on():
    """The user of a free-threaded interpreter may keep it off."""
    for name in [name for name in interpreters() if "t" in name]:
        for module, needed in ("runwatch", True), ("eventsentry", True), ("hostbridge", False):
            assert run(name, "-c", f"import sys, {module}; print(sys._is_gil_enabled())") == (f"{needed}\n", 0)
            said, status = run(name, "-c", f"import {module}", PYTHON_GIL="0")
            assert ("needs the interpreter lock" in said, status) == (needed, needed), said
