"""Torn source, damaged bytes and senseless calls under the sanitizers, for as long as a test run can bear."""
import os
import pathlib
import subprocess
import sys

import fuzz_calls
import fuzz_edits
import fuzz_lines
import fuzz_questions
import fuzz_stored
import pytest
from patience import in_a_hurry

pytestmark = pytest.mark.skipif(os.environ.get("MODE") != "sanitize", reason="finds little without the sanitizers")


def test_calls_with_any_arguments_are_survived():
    assert fuzz_calls.run(10, seed=1) > 1000


def test_calls_of_the_analysis_with_any_arguments_are_survived():
    program = "import fuzz_calls; assert fuzz_calls.run_analysis(20, seed=1)"
    subprocess.run([sys.executable, "-c", program], cwd=pathlib.Path(__file__).parent, check=True)


def test_torn_source_becomes_lines():
    assert fuzz_lines.run(20, seed=1) > 100


def test_questions_in_torn_files_are_answered():
    with in_a_hurry():
        assert fuzz_questions.run(20, seed=1)


def test_edited_files_have_the_records_of_a_fresh_reading():
    assert fuzz_edits.run(15, seed=2)


def test_damaged_stored_bytes_are_read_or_refused():
    assert fuzz_stored.run(10, seed=1) > 100
