"""How long a question may take, and the scans that it or a save waits for. Their times are on the wall clock, which a test
can't rely on: the machine may be busy, and the sanitizers and the interpreter that counts references are many times slower."""
import contextlib
import ctypes
import os

from pysource import deduceframe, workspace

SLOWNESS = 1 if os.environ.get("MODE", "release") == "release" else 10
AMPLE = 600.0

_pointer_in = ctypes.PYFUNCTYPE(ctypes.c_void_p, ctypes.py_object, ctypes.c_char_p)(("PyCapsule_GetPointer", ctypes.pythonapi))
_limit = ctypes.c_double.from_address(_pointer_in(deduceframe.__exports__["kMaxInferenceTime"], b"double"))


@contextlib.contextmanager
def questions_may_take(seconds):
    before = _limit.value, workspace.kSecondsForScans, workspace.kSecondsForSave
    _set_times(seconds, seconds / 10, seconds / 2)
    try:
        yield
    finally:
        _set_times(*before)


def _set_times(for_question, for_scans, for_save):
    _limit.value = deduceframe.kMaxInferenceTime = for_question
    workspace.kSecondsForScans, workspace.kSecondsForSave = for_scans, for_save


def in_a_hurry():
    """For source on which only the clock ends a question. A slower build gets as far, and so as deep into the stack."""
    return questions_may_take(0.5 * SLOWNESS)
