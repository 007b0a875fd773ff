"""The library under the debugger's modules, in every interpreter of this machine."""
import pathlib
import subprocess

import pytest

from interpreters import DEBUGGER, interpreters, run


@pytest.mark.parametrize("interpreter", interpreters())
def test_support_library(interpreter):
    script = pathlib.Path(__file__).with_name("debugger_support.py")
    assert run(interpreter, script, DEBUGGER / "support_in_sight.so") == ("all held\n", 0)


def test_modules_load_on_old_systems():
    """No library but the C library, and nothing in it that is younger than 2006."""
    for module in DEBUGGER.glob("*.so"):
        headers = subprocess.check_output(["readelf", "-d", "--version-info", module], text=True)
        needed = {line.split("[")[1].rstrip("]") for line in headers.splitlines() if "(NEEDED)" in line}
        versions = {tuple(map(int, word[6:].split("."))) for word in headers.split() if word.startswith("GLIBC_2")}
        if any("san.so" in library for library in needed):
            pytest.skip("built with sanitizers")
        assert needed == {"libc.so.6"}, module
        assert max(versions) <= (2, 4) or versions == {(2, 17)}, module  # with which the C library came to arm64


def test_modules_show_only_their_entry_points():
    """Whatever else they showed could be taken for the program's own functions, or the other way round."""
    entry_points = ("PyInit_", "init", "XPy", "FindFieldOffsetMissingOk", "CreateFDArray", "GetFileBufferCount")
    for module in set(DEBUGGER.glob("*.so")) - {DEBUGGER / "support_in_sight.so"}:
        shown = subprocess.check_output(["nm", "-D", "--defined-only", "--format=just-symbols", module], text=True)
        assert [name for name in shown.split() if not name.startswith(entry_points)] == [], module
