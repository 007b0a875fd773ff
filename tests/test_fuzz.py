"""Torn source, damaged bytes and senseless calls under the sanitizers, for as long as a test run can bear."""
import os

import fuzz_calls
import fuzz_lines
import fuzz_stored
import pytest

pytestmark = pytest.mark.skipif(os.environ.get("MODE") != "sanitize", reason="finds little without the sanitizers")


def test_calls_with_any_arguments_are_survived():
    assert fuzz_calls.run(10, seed=1) > 1000


def test_torn_source_becomes_lines():
    assert fuzz_lines.run(20, seed=1) > 100


def test_damaged_stored_bytes_are_read_or_refused():
    assert fuzz_stored.run(10, seed=1) > 100
