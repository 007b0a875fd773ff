"""The compiled core asks the IDE for nothing that isn't in the table of asked_of_ide.py."""
import annotationlib
import collections
import dis
import functools
import importlib.util
import inspect
import logging
import sys
import types

import pytest

import asked_of_ide
from pysource import _quickreach, analysis, blockfacts, factvault, filespancache, helper, manager, managerimpl, pyconfig
from vexabase import location
from vexabase.destroyable import CDestroyable
from vexautils import fileflagkeeper, savable

STRING = annotationlib.Format.STRING
HOST = (analysis, factvault, fileflagkeeper, filespancache, helper, location, manager, managerimpl, pyconfig, savable,
        sys.modules[__name__])

LIB = "class Box:\n    def put(self, what):\n        self.what = what\n        what\ndef f(a):\n    a\n"
MAIN = "import lib, pkg\nlib.f(1)\nbox = lib.Box()\nbox.put('s')\nbox.\n"


class CInfoCache(blockfacts.CInfoCache):
    """One that the IDE has written. It hands everything on to the core's own."""
    kReal = blockfacts.CInfoCacheImpl

    def __init__(self, *args):
        super().__init__()
        self.fReal = self.kReal(*args)
        for signal in self.kSignals:
            self.fReal.connect(signal, lambda _, *args, signal=signal: self.emit(signal, self, *args))

    def _destroy_impl(self):
        self.fReal.destroy()

    def __getattr__(self, name):
        return getattr(self.fReal, name)


for operation in filter(str.isalpha, vars(blockfacts.CInfoCache).keys() - {"kSignals"}):
    setattr(CInfoCache, operation, lambda self, *args, name=operation: getattr(self.fReal, name)(*args))


# ---- who asks

@functools.cache
def operands(code):
    return {instruction.offset: instruction.argval for instruction in dis.get_instructions(code)}


def functions(listed):
    """By name, those of "Ask(what,*,how) kValue". The others are listed, too."""
    parts = (entry.partition("(") for entry in listed.split())
    return {name: eval(f"lambda self, {rest[:-1]}: None") if bracket else None for name, bracket, rest in parts}


@pytest.fixture
def unlisted(monkeypatch):
    """By class or module, what compiled code asks otherwise than the table says."""
    found = collections.defaultdict(set)

    def watch(owner, read, listed, operations):
        def get(self, name):
            # Where Python code reads an attribute, the instruction at which it stands names it.
            caller = sys._getframe(1)
            if name.startswith("__") or operands(caller.f_code).get(caller.f_lasti) == name:
                return read(self, name)
            if name not in listed:
                found[owner].add(name)
            value, operation = read(self, name), operations.get(name)
            return functools.partial(call, owner, name, operation, value) if inspect.isfunction(operation) else value
        return get

    def call(owner, name, operation, function, *args, **keywords):
        try:
            inspect.signature(operation, annotation_format=STRING).bind(None, *args, **keywords)
        except TypeError as error:
            found[owner].add(f"{name}: {error}")
        return function(*args, **keywords)

    for name, table in vars(asked_of_ide).items():
        if inspect.isclass(table) and table.__module__ == asked_of_ide.__name__:
            cls = next(vars(module)[name] for module in HOST if name in vars(module))
            listed = {*dir(table), *annotationlib.get_annotations(table, format=STRING), *dir(CDestroyable)}
            monkeypatch.setattr(cls, "__getattribute__", watch(name, cls.__getattribute__, listed, vars(table)))
    for name, listed in asked_of_ide.MODULES.items():
        if name.startswith("screenaids.") and importlib.util.find_spec("PyQt6") is None:
            continue
        operations = functions(listed)
        get = watch(name, types.ModuleType.__getattribute__, operations, operations)
        watched = type(name, (types.ModuleType,), {"__getattribute__": get})
        monkeypatch.setattr(importlib.import_module(name), "__class__", watched)
    return found


@pytest.fixture
def reported(caplog):
    return lambda: [record for record in caplog.records if record.levelno >= logging.ERROR]


@pytest.mark.parametrize("cache", [blockfacts.CInfoCacheImpl, CInfoCache])
def test_a_session_asks_for_what_is_listed(open_workspace, unlisted, reported, tmp_path, monkeypatch, cache):
    monkeypatch.setattr(blockfacts, "CInfoCacheImpl", cache)
    files = {"lib.py": LIB, "main.py": MAIN, "pkg/__init__.py": "", "pkg/part.pyi": "x: int"}
    for start in range(2):
        w = open_workspace(files, helper=bool(start))
        assert [name for _, _, name in w.Resolve("lib.py", 6, "a")] == ["int"]
        assert {"put", "what"} <= w.Complete("main.py", 5, 4).keys() and w.Search("put")
        w.Edit("lib.py", LIB.replace("        what", "        what.real"))
        w.Settle()
        w.Scan()
        w.Settle()
        w.Save("lib.py")
        w.Edit("main.py", "unsaved")
        w.Close("main.py")
        (tmp_path / "lib.py").unlink()
        w.Refresh()
        w.Settle()
    assert (dict(unlisted), reported()) == ({}, [])


def test_that_there_is_nothing_may_be_said_in_any_way(open_workspace, reported, monkeypatch):
    def change(cls, name, say):
        real = getattr(cls, name)
        monkeypatch.setattr(cls, name, lambda self, *args: say(real(self, *args), *args))

    change(factvault.CFactVault, "ReadFileTokenData", lambda data, *_: data or "")
    change(factvault.CFactVault, "GetScansDone", lambda found, mtimes: dict.fromkeys(mtimes, (None, None)) | found)
    change(managerimpl.CAnalysisFactory, "GetSecondaryLocations", lambda stubs, _: stubs or None)
    monkeypatch.setattr(_quickreach, "CLogger", lambda _: None)  # the engine's front end keeps no log
    for _ in range(2):
        w = open_workspace({"lib.py": LIB, "main.py": MAIN})
        assert [name for _, _, name in w.Resolve("lib.py", 6, "a")] == ["int"]
    assert reported() == []
