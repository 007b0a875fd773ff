"""What native classes and functions have in common, tried on those of the primitives."""
import ctypes
import gc
import importlib
import sys
import weakref

import pytest
from pysource import _quickreach, blockreader, codelexer, compiledkit, namefacts, octetstream, recencymap, textkit
from references import keeps_no_references
from vexabase.destroyable import CDestroyable


@pytest.mark.parametrize("call, text", [
    (lambda: textkit.AsStr(), "AsStr() takes at least 1 positional argument (0 given)"),
    (lambda: textkit.AsStr(1, 2, 3, 4), "AsStr() takes at most 3 positional arguments (4 given)"),
    (lambda: textkit.OrdAt("a"), "OrdAt() takes exactly 2 positional arguments (1 given)"),
    (lambda: textkit.AdjustPosArg(pos=1), "AdjustPosArg() takes exactly 2 positional arguments (1 given)"),
    (lambda: textkit.OrdAt("a", i=0, j=1), "OrdAt() got an unexpected keyword argument 'j'"),
    (lambda: textkit.OrdAt("a", 0, s="b"), "OrdAt() got multiple values for keyword argument 's'"),
    (lambda: CDestroyable(**{5: 1}), "__init__() keywords must be strings"),
    (lambda: textkit.OrdAt("a", "b"), "'str' object cannot be interpreted as an integer"),
    (lambda: textkit.BytesFindByte("a", 0), "Argument 'b' has incorrect type (expected bytes, got str)"),
    (lambda: octetstream.ReleaseWritableOctetStream(5),
     "Argument 'buffer' has incorrect type (expected pysource.octetstream.CWritableOctetStream, got int)"),
    (lambda: octetstream.CWritableOctetStream(1), "CWritableOctetStream() takes no arguments"),
    (lambda: octetstream.CWritableOctetStream.Reset(5), "CWritableOctetStream"),
    (lambda: type("Sub", (recencymap.CRecencyMap,), {}), "is not an acceptable base type"),
    (lambda: type("Sub", (CDestroyable, namefacts.CDefInfo), {}), "lay-out conflict"),
    (lambda: setattr(CDestroyable, "x", 1), "immutable type"),
])
def test_wrong_use_is_a_type_error(call, text):
    with pytest.raises(TypeError) as raised:
        call()
    assert text in str(raised.value)


def test_defaults_and_keywords():
    assert textkit.AsStr("abcd", end=3) == textkit.AsStr(s="abcd", start=0, end=3) == textkit.AsStr("abcd", 0, 3) == "abc"
    assert not octetstream.CWritableOctetStream(*[], **{}).ToBytes()  # what hands on all that it gets may hand on nothing


class Overriding(CDestroyable):
    """Native callers find what Python overrides, on the class and on the instance itself."""
    ended = ()

    def _get_impl_list(self):
        return [lambda o: calls.append("own list"), *super()._get_impl_list()]

    def _destroy_impl(self):
        calls.append(self.name)


calls = []


def test_overrides_reach_native_callers():
    calls.clear()
    thing = Overriding()
    thing.name = "n"
    thing.destroy()
    assert calls == ["own list", "n"]
    kept, thing = [], Overriding()
    thing.destroyed = lambda: kept.append(thing) or True
    thing.destroy()
    assert kept == [thing] and CDestroyable.destroyed(thing) is False
    del thing.destroyed
    kept.clear(), thing.destroy()


def test_a_mix_in_may_stand_before_the_class_that_it_is_mixed_into():
    class Mine(Overriding, blockreader.CScanner):  # no members beyond those of the class that both have
        def __init__(self):
            super().__init__(["done"])
            self.name = "mine"

    calls.clear()
    thing = Mine()
    with pytest.raises(NotImplementedError):
        thing.Scan(0)
    thing.destroy()
    assert calls == ["own list", "mine"]
    with pytest.raises(NotImplementedError):
        CDestroyable.__new__(Mine).Scan(0)


def test_finalizer_can_revive_its_object():
    saved = []

    class Revived(CDestroyable):
        def destroy(self):
            saved.append(self)

    thing = Revived()
    thing.me, seen = thing, weakref.ref(thing)
    del thing
    gc.collect()
    assert saved[0].me is saved[0]
    CDestroyable.destroy(saved[0])
    saved.clear()
    gc.collect()
    assert seen() is None and saved == []  # finalizers run once


def test_an_override_that_fails():
    class Failing(CDestroyable):
        def destroyed(self):
            raise OSError("no answer")

    thing = Failing()
    with pytest.raises(OSError, match="no answer"):
        thing.destroy()
    Failing.destroyed = lambda self: "yes"  # any true value
    assert thing.destroy() is None


def test_instances_without_a_constructor_call():
    thing = CDestroyable.__new__(Overriding)
    assert (thing.emit("x"), thing.destroyed(), thing.num_catchers("x")) == (None, False, 0)
    assert recencymap.CRecencyMap.__new__(recencymap.CRecencyMap).keys() == []


def test_a_module_starts_once(monkeypatch):
    monkeypatch.delitem(sys.modules, "pysource.compiledkit")
    with pytest.raises(RuntimeError, match="Module 'compiledkit' has already been imported. Re-initialisation is not supported."):
        importlib.import_module("pysource.compiledkit")
    assert compiledkit.CArgTextInfo("a")._replace(pos_index=1) == compiledkit.CArgTextInfo("a", 1)


def test_exported_functions_for_compiled_code():
    get = ctypes.pythonapi.PyCapsule_GetPointer
    get.restype, get.argtypes = ctypes.c_void_p, [ctypes.py_object, ctypes.c_char_p]

    def function(module, name, result, *args):
        capsule = module.__exports__[name]
        signature = repr(capsule).split('"')[1].encode()
        return ctypes.PYFUNCTYPE(result, *args)(get(capsule, signature))

    assert list(textkit.__exports__)[:3] == ["Utf8Concat5", "Intern", "AsStr"]
    assert '"int (unsigned char const *, Py_ssize_t, Py_ssize_t)"' in repr(codelexer.__exports__["MatchOp"])
    length = function(textkit, "Utf8Len", ctypes.c_ssize_t, ctypes.py_object, ctypes.c_ssize_t, ctypes.c_ssize_t)
    assert length("aé", 0, 9) == 3
    with pytest.raises(TypeError):  # the error value with the exception set
        length(None, 0, 9)
    clock = get(_quickreach.__exports__["__TimeFunc"], b"PyObject *")
    assert callable(ctypes.cast(clock, ctypes.POINTER(ctypes.py_object))[0])


def test_no_reference_is_kept():
    def work():
        thing = Overriding()
        thing.me, thing.name = thing, "n"
        thing.destroy(), calls.clear()
        for wrong in (lambda: textkit.OrdAt("a", i=0, j=1), lambda: textkit.AsStr(), lambda: CDestroyable(1, 2)):
            with pytest.raises(TypeError):
                wrong()
    keeps_no_references(work)
