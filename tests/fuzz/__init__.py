"""The fuzzers. tools/fuzz runs one until it finds something; the tests run each for a moment.

A fuzzer is a module here with a generator attempts(chance, kept). It draws its input from the random generator chance,
writes it into the folder kept before it tries it, so that even a crash leaves it behind, raises at a finding, and now and
then yields how many inputs it has tried since the last time.
"""
import contextlib
import os
import pathlib
import random
import shutil
import sys
import tempfile
import time
from unittest import mock

from vexabase import sundries


def run(fuzzer, seconds, seed, report=lambda count, kept: None, **options):
    """How many inputs were tried without a finding."""
    kept = pathlib.Path(tempfile.mkdtemp(prefix="fuzzed-"))
    end, count = time.monotonic() + seconds, 0
    report(count, kept)
    try:
        with contextlib.closing(fuzzer.attempts(random.Random(seed), kept, **options)) as attempts:
            while time.monotonic() < end:
                count += next(attempts)
                report(count, kept)
    except Exception as error:
        error.add_note(f"The input is in {kept}")
        raise
    shutil.rmtree(kept)
    return count


def environment(**more):
    """For a process that imports the fuzzers."""
    return {**os.environ, "PYTHONPATH": os.pathsep.join(sys.path), **more}


@contextlib.contextmanager
def nothing_logged():
    """Fails with the first exception that the analysis has only logged."""
    logged = []
    try:
        with mock.patch.object(sundries, "LogException", lambda *ignored: logged.append(sys.exception())):
            yield
    finally:
        if logged:
            raise logged[0]
