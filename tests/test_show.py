"""./vexa STAGE FILE works for every stage."""
import pathlib
import subprocess
import sys

import pytest

STAGES = sorted(pathlib.Path(__file__).parent.parent.glob("tools/show/*.py"))


@pytest.mark.parametrize("stage", STAGES, ids=[stage.stem for stage in STAGES])
def test_stage_shows_a_file(stage, tmp_path):
    source = tmp_path / "source.py"
    source.write_text("import os\n\n\nclass C:\n    def f(self, a: 'int') -> str:\n        return f'{a}é'\n", "utf-8")
    done = subprocess.run([sys.executable, "-P", stage, source], capture_output=True, encoding="utf-8", timeout=60)
    assert (done.returncode, done.stderr) == (0, "") and done.stdout
