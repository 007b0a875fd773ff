"""Torn source, damaged bytes and senseless calls under the sanitizers, for as long as a test run can bear."""
import os
import subprocess
import sys

import pytest

import fuzz
from fuzz import calls, edits, lines, questions, stored
from patience import in_a_hurry

pytestmark = pytest.mark.skipif(os.environ.get("MODE") != "sanitize", reason="finds little without the sanitizers")


def test_calls_with_any_arguments_are_survived():
    assert fuzz.run(calls, 10, seed=1) > 1000


def test_calls_of_the_analysis_with_any_arguments_are_survived():
    subprocess.run([sys.executable, "-m", "fuzz", "analysis_calls", "1", "20"], env=fuzz.environment(), check=True)


def test_torn_source_becomes_lines():
    assert fuzz.run(lines, 20, seed=1, longest=1e9) > 100


def test_questions_in_torn_files_are_answered():
    with in_a_hurry():
        assert fuzz.run(questions, 20, seed=1)


def test_edited_files_have_the_records_of_a_fresh_reading():
    assert fuzz.run(edits, 15, seed=2)


def test_damaged_stored_bytes_are_read_or_refused():
    assert fuzz.run(stored, 10, seed=1) > 100
