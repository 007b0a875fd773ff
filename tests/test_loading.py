"""The modules import each other in circles, so each must load as the first one of a process."""
import pathlib
import subprocess
import sys

PACKAGES = pathlib.Path(__file__).parent.parent / "build" / "python"
for folder in sys.path:
    if (pathlib.Path(folder) / "libvexa.so").exists():
        PACKAGES = pathlib.Path(folder)


def test_every_module_loads_first():
    names = sorted(f"{path.parent.name}.{path.stem}" for path in PACKAGES.glob("*/*.so"))
    running = {name: subprocess.Popen([sys.executable, "-c", f"import {name}"], stderr=subprocess.PIPE, text=True)
               for name in names}
    errors = {name: process.communicate()[1] for name, process in running.items()}
    assert {name: error for name, error in errors.items() if error} == {}
