"""The debug tracer, in every interpreter of this machine."""
import pathlib

import pytest

from interpreters import interpreters, run

HERE = pathlib.Path(__file__).parent


# For every small step the oldest and the newest will do, and 3.11, which runs frames like no other.
QUICK = {list(interpreters())[0], list(interpreters())[-1], "3.11"}


@pytest.mark.parametrize("interpreter", [name if name in QUICK else pytest.param(name, marks=pytest.mark.slow)
                                         for name in interpreters()])
def test_tracer(interpreter):
    output, status = run(interpreter, "-W", "ignore", HERE / "tracer_cases.py")
    assert (output.splitlines()[-1:], status) == (["all held"], 0), output


# Pure Python libraries with many small calls, generators, exceptions and imports within functions.
SUITES = "test_textwrap test_difflib test_heapq test_generators test_contextlib test_copy test_pprint".split()
RUN_SUITES = """
import os, unittest
for name in %r:
    try:
        suite = unittest.defaultTestLoader.loadTestsFromName("test." + name)
    except AttributeError:
        continue                            # not with this interpreter
    result = unittest.TextTestRunner(stream=open(os.devnull, "w")).run(suite)
    print("%%s %%d %%s" %% (name, result.testsRun, sorted(test.id() for test, text in result.failures + result.errors)))
"""
TRACED = """
import sys
sys.path.insert(0, sys.argv[1])
import debugserver
server = debugserver.DebugServer(lambda kind, frame, value: None, exceptions=debugserver.ALWAYS)
server.set_break("/elsewhere.py", 3)
sys.exit(server.run(sys.argv[2]))
"""


@pytest.mark.slow
@pytest.mark.parametrize("interpreter", interpreters())
def test_test_suites_give_the_same_results(interpreter, tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    suites, traced = tmp_path / "suites.py", tmp_path / "traced.py"
    suites.write_text(RUN_SUITES % SUITES)
    traced.write_text(TRACED)
    plain, status = run(interpreter, "-W", "ignore", suites, timeout=300)
    if "No module named" in plain or "_FailedTest" in plain:
        pytest.skip("the interpreter comes without its tests")
    assert status == 0 and plain.count("\n") >= 5, plain
    assert run(interpreter, "-W", "ignore", traced, HERE.parents[1] / "host" / "debug", suites, timeout=300) == (plain, 0)
