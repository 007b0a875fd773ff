"""Torn source under the sanitizers, for as long as a test run can bear."""
import os

import fuzz_lines
import pytest


@pytest.mark.skipif(os.environ.get("MODE") != "sanitize", reason="finds little without the sanitizers")
def test_torn_source_becomes_lines():
    assert fuzz_lines.run(20, seed=1) > 100
