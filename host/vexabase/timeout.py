"""The main loop's scheduler: timers and idle callbacks. Each is called again for as long as it returns true."""
import itertools
import time

from vexabase import sundries
from vexabase.destroyable import NoArgCallback, NoObjCallback  # the analysis modules look for them here

PRIORITY_DEFAULT_IDLE = 200  # lower numbers run first
PRIORITY_LOW_IDLE = 300

_gTags = itertools.count(1)
_gIdles = {}  # tag -> _CCallback, as in _gTimers
_gTimers = {}


class _CCallback:
    __slots__ = ("fFunction", "fOwner", "fRank", "fInterval")

    def __init__(self, function, owner, rank, interval=None):
        self.fFunction = function
        self.fOwner = owner  # whose destruction ends it, or None
        self.fRank = rank  # an idle callback's priority, or when a timer is due
        self.fInterval = interval


def _Add(table, callback):
    tag = next(_gTags)
    table[tag] = callback
    return tag


def idle_add(callback, priority=PRIORITY_DEFAULT_IDLE):
    return idle_add_while_alive(callback, None, priority)


def idle_add_while_alive(callback, obj, priority=PRIORITY_DEFAULT_IDLE):
    return _Add(_gIdles, _CCallback(callback, obj, priority))


def idle_remove(tag):
    _gIdles.pop(tag, None)


def timeout_add(interval, callback):
    return timeout_add_while_alive(interval, callback, None)


def timeout_add_while_alive(interval, callback, obj):
    """The interval is in milliseconds."""
    seconds = interval / 1000
    return _Add(_gTimers, _CCallback(callback, obj, time.monotonic() + seconds, seconds))


def timeout_remove(tag):
    _gTimers.pop(tag, None)


def HasIdleCallbacks():
    return bool(_gIdles)


def RunOnce():
    """One pass of the main loop, without waiting: the timers that are due, then each idle callback, by priority."""
    now = time.monotonic()
    for tag, timer in _InOrder(_gTimers):
        if timer.fRank <= now:
            timer.fRank = now + timer.fInterval
            _Run(_gTimers, tag)
    for tag, _ in _InOrder(_gIdles):
        _Run(_gIdles, tag)


def Clear():
    _gIdles.clear()
    _gTimers.clear()


def _InOrder(table):
    return sorted(table.items(), key=lambda item: item[1].fRank)


def _Run(table, tag):
    callback = table.get(tag)
    if callback is None:  # an earlier one of this pass removed it
        return
    again = False
    try:
        again = (callback.fOwner is None or not callback.fOwner.destroyed()) and callback.fFunction()
    except Exception:
        sundries.LogException()
    finally:
        if not again:
            table.pop(tag, None)
