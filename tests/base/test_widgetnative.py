"""The Qt helper in real applications, each in a process of its own, without a screen."""
import os
import subprocess
import sys
import sysconfig

import pytest

pytest.importorskip("gui.widgetnative", reason="Qt 6 and PyQt6 are not installed", exc_type=ImportError)

BEGIN = """
import gc
from PyQt6 import QtCore, QtWidgets, sip
from PyQt6.QtCore import QEvent, QObject, QTimer
from gui import widgetnative
app = widgetnative.VexaGuiApplication.CreateInstance(["program"])
def turn(times=20):
    for _ in range(times):
        app.processEvents()
"""


def run(program):
    plugins = os.path.join(sys.prefix, "lib", sysconfig.get_config_var("MULTIARCH") or "", "qt6/plugins")
    surroundings = os.environ | {"QT_QPA_PLATFORM": "offscreen"}
    if os.path.isdir(plugins):
        surroundings["QT_PLUGIN_PATH"] = plugins
    done = subprocess.run([sys.executable, "-c", BEGIN + program], capture_output=True, text=True, timeout=60, env=surroundings)
    assert (done.returncode, done.stderr) == (0, "")
    return done.stdout.splitlines()


def test_one_application_with_one_owner():
    assert run("""
import ctypes
print(app is widgetnative.VexaGuiApplication.CreateInstance(5))
text = "é.py".encode("utf-16-le") + bytes(2)          # Python cannot make this event itself
string = (ctypes.c_void_p * 3)(0, ctypes.addressof(letters := ctypes.create_string_buffer(text)), 4)
room = ctypes.create_string_buffer(256)
ctypes.CDLL("libQt6Gui.so.6")["_ZN14QFileOpenEventC1ERK7QString"](room, string)
event = sip.wrapinstance(ctypes.addressof(room), QEvent)
app.SetFileOpenCallback(print), app.sendEvent(app, event)
app.SetFileOpenCallback(None), app.sendEvent(app, event)
""") == ["True", "é.py"]


def test_filters_survive_what_they_refer_to():
    assert run("""
class Up(QObject):
    def eventFilter(self, watched, e):
        print("seen", e.type().value)
        return True
watched, up, parent = QObject(), Up(), QObject()
f = widgetnative.VexaGuiByTypeEventFilter.CreateInstance(up, parent)
f.SetValidEventTypes([900])
watched.installEventFilter(f)
send = lambda kind: print(app.sendEvent(watched, QEvent(QEvent.Type(kind))))
send(900), send(901)
del up; gc.collect()      # the upstream goes first
send(900)
sip.delete(parent)        # then the filter, with its parent
send(900)
try:
    f.SetValidEventTypes([])
except RuntimeError:
    print("the wrapper knows")
""") == ["seen 900", "True", "False", "False", "False", "the wrapper knows"]


def test_subclasses_hand_on_their_arguments():
    assert run("""
def subclass(base):
    class Own(base):
        def __init__(self, *args, **kwargs):
            super().__init__(*args, **kwargs)
    return Own
f = subclass(widgetnative.VexaGuiByTypeEventFilter)(QObject())
print(f.parent(), subclass(widgetnative.VexaGuiIdleCallbackSupport)(print).GetBlocked())
""") == ["None False"]


def test_idle_callables_by_priority_and_in_nested_loops():
    assert run("""
ended = []
idle = widgetnative.VexaGuiIdleCallbackSupport(ended.append)
left = [3]
def urgent():
    left[0] -= 1
    print("urgent")
    return left[0] > 0
def opens_a_loop():
    print("in")
    loop = QtCore.QEventLoop()
    QTimer.singleShot(100, loop.quit)
    loop.exec()
    print("out")
def inside():
    print("inside")
idle.AddCallback(opens_a_loop, 10), idle.AddCallback(inside, 20), idle.AddCallback(urgent, 0)
turn()
QtCore.QThread.msleep(60); turn()
print(ended, idle.RemoveCallback(1))
""") == ["urgent"] * 3 + ["in", "inside", "out", "[3, 2, 1] False"]


def test_idle_callables_that_drop_everything():
    assert run("""
idle = widgetnative.VexaGuiIdleCallbackSupport(lambda number: print("ended", number))
def last_reference():
    global idle
    idle = None
    gc.collect()
    return True
idle.AddCallback(last_reference, 0), idle.AddCallback(print, 0)
turn()
ids = []
def remove_all(number):          # runs while the group that it empties is still in use
    for other in ids:
        if other != number:
            idle.RemoveCallback(other)
idle = widgetnative.VexaGuiIdleCallbackSupport(remove_all)
ids += [idle.AddCallback(lambda: False, 0) for _ in range(5)]
turn()
print("alive", idle.AddCallback(print, 1))
""") == ["alive 6"]


def test_wrappers_learn_that_qt_deleted_their_object():
    assert run("""
top = QtWidgets.QWidget()
a = QtWidgets.QWidget(top); a1 = QObject(a); b = QObject(top)
print(widgetnative.GetWrappedDescendents(top) == [a, a1, b])
widgetnative.EnsureInvalidateOnDelete(top, True)
a1.setProperty("VEXA_ENSURE_WRAPPER_INVALIDATION", None)   # the holder ends before its object
print(sip.isdeleted(a1))
sip.delete(top)
print(all(map(sip.isdeleted, (a, b))))
""") == ["True", "Calling InvalidatSipWrapper on QObject", "True", "True"]
