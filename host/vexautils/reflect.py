"""Exceptions on their way to whoever should know of them."""
from vexabase import sundries


def ReportCurrentException(suppress_gui=False):
    """Reports the exception being handled. There is no window to show it in, so it is logged either way."""
    sundries.LogException()


def RaiseWithTraceback(exception, traceback):
    raise exception.with_traceback(traceback)
