import gc
import logging
import subprocess
import sys

import pytest
from references import keeps_no_references
from vexabase import destroyable
from vexabase.destroyable import CDestroyable


def new_class(*signals, base=CDestroyable):
    """A class of its own: signals are registered for a class once."""
    class Thing(base):
        def __init__(self):
            CDestroyable.__init__(self, signals)
    return Thing


def test_destroy_runs_the_hook_of_each_class_once():
    events = []

    class Base(CDestroyable):
        def _destroy_impl(self):
            events.append(("base", self.name, self.destroy()))

    class Between(Base):
        pass

    class Top(Between):
        def _destroy_impl(self):
            events.append(("top", self.name, self.destroyed()))
            raise KeyboardInterrupt

    thing = Top()
    thing.name = "n"
    thing.connect("destroy", lambda o, extra: events.append((o is thing, extra, o.destroyed())), 5)
    thing.destroy(), thing.destroy()
    assert events == [(True, 5, True), ("top", "n", True), ("base", "n", None)]
    assert (thing.destroyed(), vars(thing), thing.emit("destroy"), thing.num_catchers("destroy")) == (True, {}, None, 0)


def test_failures_are_logged_and_stop_nothing(caplog):
    class Thing(CDestroyable):
        def _destroy_impl(self):
            raise ValueError("hook")

    def handler(*args):
        raise SystemExit("handler")

    thing = Thing()
    thing.connect("destroy", handler)
    thing.destroy()
    assert [(r.levelno, r.getMessage(), str(r.exc_info[1])) for r in caplog.records] == [
        (logging.ERROR, f"Error during emit(): {repr(handler)!r}", "handler"),
        (logging.ERROR, f"Exception raised while calling: {vars(Thing)['_destroy_impl']!r}", "hook")]


def test_finalizer_ends_what_nobody_ended():
    ended = []

    class Thing(CDestroyable):
        def destroy(self):  # native callers find it
            ended.append("destroy")
            super().destroy()

        def _destroy_impl(self):
            ended.append(self.kept)

    thing = Thing()
    thing.me, thing.kept = thing, 1
    del thing
    gc.collect()
    assert ended == ["destroy", 1]


def test_finalizer_hands_objects_to_the_main_thread():
    pytest.importorskip("PyQt6.QtCore")
    program = """
import threading
from PyQt6 import QtCore, sip
from vexabase.destroyable import CDestroyable

class Thing(CDestroyable):
    def _destroy_impl(self):
        print(threading.current_thread() is threading.main_thread())

def drop_elsewhere(things):
    thread = threading.Thread(target=things.clear)
    thread.start(), thread.join()

drop_elsewhere([Thing()])  # no application, no main loop
app = QtCore.QCoreApplication([])
drop_elsewhere([Thing()])
print("later")
QtCore.QTimer.singleShot(0, app.quit)
app.exec()

thing, watched = Thing(), QtCore.QObject()
thing.disconnect(thing.connect_while_alive("destroy", print, watched))
thing.connect_while_alive("destroy", print, watched)
sip.delete(watched)
print(thing.num_catchers("destroy"))
"""
    done = subprocess.run([sys.executable, "-c", program], capture_output=True, text=True, timeout=60)
    assert (done.stdout.split(), done.stderr) == (["False", "later", "True", "0"], "")


def test_connections():
    thing, calls = new_class("a", "b")(), []
    record = thing.connect("a", calls.append)
    thing.connect("a", lambda *args: calls.append(args), "x", 2)
    thing.connect("b", calls.append)
    assert thing.emit("a", 1) is False and calls == [1, (1, "x", 2)]
    with pytest.raises(TypeError, match="Bad signal zz passed to connect"):
        thing.connect("zz", print)
    thing.disconnect(record), thing.disconnect(record)
    assert (record.signal_name, record.proc, record.extra, thing.num_catchers("a")) == ("a", None, (), 1)
    thing.disconnect_by_func(calls.append)
    assert thing.num_catchers("b") == 0
    thing.add_signal("later")
    assert {"a", "b", "destroy", "later"} == thing.signals() and type(thing)().connect("later", print)
    with pytest.raises(AttributeError):
        thing.destroy() or thing.connect("a", print)


def test_emission_walks_a_snapshot_and_can_be_stopped():
    thing, calls = new_class("a")(), []

    def first(depth):
        thing.disconnect(second)
        if depth == 0:
            thing.connect("a", lambda depth: calls.append("new"))
            assert thing.emit("a", 1) is True
        else:
            thing.emit_stop_by_name("a")
        calls.append(depth)

    thing.connect("a", first)
    second = thing.connect("a", lambda depth: calls.append("disconnected"))
    thing.connect("a", lambda depth: calls.append(("third", depth)))
    assert thing.emit("a", 0) is False
    assert calls == [1, 0, ("third", 0)]


def test_connections_end_with_either_object():
    Thing = new_class("a")
    for end in ("watched", "source", "connection"):
        source, watched = Thing(), Thing()
        record = source.connect_while_alive("a", print, watched)
        assert (source.num_catchers("a"), watched.num_catchers("destroy")) == (1, 1)
        {"watched": watched.destroy, "source": source.destroy, "connection": lambda: source.disconnect(record)}[end]()
        assert (source.num_catchers("a"), watched.num_catchers("destroy"), record.while_alive) == (0, 0, None)
    one, other = Thing(), Thing()
    one.connect_while_alive("destroy", print, one), one.connect_while_alive("destroy", lambda o: None, other)
    other.connect_while_alive("destroy", lambda o: None, one)
    one.disconnect_by_func(print), one.destroy()
    assert other.num_catchers("destroy") == 0


def test_class_wide_handlers():
    Base, calls = new_class("a"), []
    Derived = new_class("a", base=Base)
    thing, watched = Derived(), Base()
    thing.connect("a", calls.append, "own")
    record = Base.class_connect("a", calls.append, "all")
    Derived.class_connect_while_alive("a", calls.append, watched, "some")
    thing.emit("a"), watched.emit("a")
    assert calls == ["own", "all", "some", "all"]
    watched.destroy()
    dead = Base()
    dead.destroy()
    dead.disconnect(record)  # takes it out of the table: else every later emission of the signal would fail
    thing.emit("a"), new_class("a")().emit("a")
    assert calls[4:] == ["own"]


def test_callback_adapters():
    assert destroyable.NoArgCallback(lambda *args: args)(1, 2) == ()
    assert destroyable.NoObjCallback(lambda *args: args)("obj", 1) == (1,)
    for adapt in (destroyable.NoArgCallback, destroyable.NoObjCallback):  # two of one function are two
        thing, first, second = new_class("a", "b")(), adapt(print), adapt(print)
        thing.connect("a", first), thing.connect("b", second)
        thing.disconnect_by_func(second)
        assert (thing.num_catchers("a"), thing.num_catchers("b")) == (1, 0)


def test_tracing(capsys):
    thing = new_class("a")()
    thing.connect("a", len)
    destroyable.SetLogAllEmissions(2)
    try:
        thing.emit("a", "x")
    finally:
        destroyable.SetLogAllEmissions(False)
    assert capsys.readouterr().out == f"Calling handler for signal a: {len!r}\nHandler finished: {len!r}\n"


def test_no_reference_is_kept():
    Thing = new_class("a")
    logging.disable()

    def work():
        source, watched = Thing(), Thing()
        source.connect_while_alive("a", source.destroyed, watched, 1), source.connect("a", int, "x")
        source.me = source
        source.emit("a"), watched.destroy()
        Thing.class_disconnect(Thing.class_connect("a", print))
        destroyable.NoObjCallback(len)(None, "a")
    try:
        keeps_no_references(work)
    finally:
        logging.disable(logging.NOTSET)
