"""The modules import each other in circles, so each must load as the first one of a process."""
import pathlib
import subprocess
import sys

import config


def test_every_module_loads_first():
    names = sorted(f"{path.parent.name}.{path.stem}" for path in pathlib.Path(config.kPackagesDir).glob("*/*.so"))
    running = {name: subprocess.Popen([sys.executable, "-c", f"import {name}"], stderr=subprocess.PIPE, text=True)
               for name in names}
    errors = {name: process.communicate()[1] for name, process in running.items()}
    assert {name: error for name, error in errors.items() if error} == {}
