"""Wrappers of functions."""
from vexabase import sundries


def log_exceptions(result_on_exception):
    """A decorator: the function logs what it would raise, and returns this instead."""
    def Decorate(function):
        def Logging(*args, **keywords):
            try:
                return function(*args, **keywords)
            except Exception:
                sundries.LogException()
                return result_on_exception
        return Logging
    return Decorate
