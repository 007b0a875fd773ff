"""The modules import each other in circles, so each must load as the first one of a process."""
import pathlib
import subprocess
import sys

import config
import pytest

# Before each of the editor's own analysis modules runs, this imports and subclasses what the analysis offers.
EAGER = """
import importlib.machinery
class Loader(importlib.machinery.SourceFileLoader):
    def exec_module(self, module, run=importlib.machinery.SourceFileLoader.exec_module):
        if module.__name__.startswith("pysource."):
            from pysource import blockfacts, deducecore, factspacking, namesearch, suggestionmaker
            from pysource.blockreader import CScanner, kTimedOut
            from pysource.namefacts import CFullyScopedName, kModuleScopeName, packedops
            from pysource.sweepplanner import CScanItem, CSweepPlanner
            from pysource.syntaxlens import CNode, kListInstanceName
            type("Cache", (blockfacts.CInfoCache,), {}), type("Engine", (deducecore.CDeduceCore,), {})
        run(self, module)
importlib.machinery.SourceFileLoader.exec_module = Loader.exec_module
"""


@pytest.mark.parametrize("before", ["", EAGER], ids=["", "the editor's modules import the analysis at their top"])
def test_every_module_loads_first(before):
    names = sorted(f"{path.parent.name}.{path.stem}" for path in pathlib.Path(config.kPackagesDir).glob("*/*.so"))
    running = {
        name: subprocess.Popen([sys.executable, "-c", f"{before}import {name}"], stderr=subprocess.PIPE, text=True)
        for name in names}
    errors = {name: process.communicate()[1] for name, process in running.items()}
    assert {name: error for name, error in errors.items() if error} == {}


def test_what_a_failed_import_left_undone_is_made_up_for():
    """The other modules that had begun with it stay loaded."""
    subprocess.run([sys.executable, "-c", """
import sys
sys.modules["vexabase.timeout"] = None
try:
    import pysource.sweepplanner
except ImportError:
    del sys.modules["vexabase.timeout"]
from pysource import blockfacts, sweepplanner
blockfacts.timeout, blockfacts.managerimpl, sweepplanner.timeout
"""], check=True)
