"""Operations of the analysis, given each other's objects at random: they may refuse, but never take the process down.

It needs a process of its own: what the modules keep from one workspace to the next may not be fit for use afterwards.
"""
import collections
import contextlib
import gc
import importlib
import logging
import math
import re
import shutil
import tempfile

from every_kind import LIB, MAIN
from fuzz.calls import VALUES, note, open_log
from pysource import blockreader, constantdata, deducecore, namefacts as nf, placestash, suggestionmaker
from pysource.workspace import CWorkspace

ANALYSIS = [importlib.import_module(f"pysource.{name}") for name in """
    placestash blockfacts factspacking blockcontentstash deduceframe deducecursors deducecore deducedtraits deducehints constantdata
    deduceinvoke deducequirks deducedeclared canonicalize blockreader sweepplanner suggestionmaker namesearch""".split()]
NATIVE = {module.__name__ for module in ANALYSIS}
TERMS = "Box", "Box[int]", "box", "box.both", "Colour", "Colour.red", "Point", "Point()", "Row", "rows", "Rows", "pick", "T", "enum", "1"
SCOPES = "", "*", "Box|0|", "Box|0|:", "Box|0|[int]", "Box|0|.__init__|0|", "Point|0|", "pick|0|", "pick|1|", "<def-line-pick>|0|"
WRONG_TYPE = re.compile(r"[Ee]xpected (?P<wanted>[\w.]+), got (?P<given>[\w.]+)|convert (?P<given2>[\w.]+) to (?P<wanted2>[\w.]+)")
WRONG_COUNT = re.compile(r"takes (?:exactly|at least|at most) (\d+) positional")


def is_native(value):
    return any(cls.__module__ in NATIVE for cls in type(value).__mro__)


def spoils(name):
    """Whether it changes the process for good."""
    return name.startswith(("_Dbg", "SetGcCollect", "SetSpecializeGenerics", "SetLazy"))


class Things:
    """The objects of a workspace and whatever the calls have returned, by the names of their classes."""

    def __init__(self, workspace, chance):
        self.chance, self.by_class, self.owners = chance, collections.defaultdict(list), collections.defaultdict(list)
        mgr, loc = workspace.fManager, workspace.Location("main.py")
        engine, scopes = mgr.fDeduceCore._fNativeEngine, [nf.Scope(loc, name) for name in SCOPES]
        terms = [scopes[0].ExprIn(text) for text in TERMS]
        answers = [engine.Resolve(term) for term in terms]
        analysis = mgr.fCacheMgr.GetAnalysis(loc, True)
        self.basics = [*copy_of(VALUES), *SCOPES, *TERMS, ":primary", ":derived", math.inf, loc, mgr, mgr.fDeduceCore, mgr.fDeduceCore.fLog,
                       analysis, *scopes, *terms, *answers, *map(frozenset, answers), *map(list, answers), {loc}, {loc: set(scopes)},
                       set(scopes), terms[:], {(scopes[0], ":primary")}, *analysis.fLogicalCache._fLogicalList[::3],
                       analysis.fLogicalCache._fLogicalList[:], *map(deducecore.ParseTextToNode, ("a | b", "f(1, b=2)", "['a']"))]
        made = [engine.NewContext(0), engine.NewContext(math.inf), engine.NewContext(math.inf).SubContext(), suggestionmaker.CSuggestionMaker(engine),
                constantdata.CreateValueFinder(engine), blockreader.CWholeFilePrimaryScanner(loc, ":primary"),
                *(mgr.fInfoCache.GetBlockFacts(scope) for scope in scopes if "[" not in scope.name), *set().union(*answers)]
        waiting, seen = [*self.basics, *made, *vars(mgr).values(), engine], set()
        for value in waiting:  # it grows
            if id(value) not in seen:
                seen.add(id(value))
                if self.add(value) and (is_native(value) or isinstance(value, (dict, list, tuple))):
                    waiting += [part for part in gc.get_referents(value) if is_native(part) or isinstance(part, (dict, list))][:60]
        for value in made:
            self.add(value, always=True)
        for module in ANALYSIS:
            self.owners[module.__name__] = [module]

    def add(self, value, always=False):
        name = type(value).__name__
        if isinstance(value, dict) and value not in ({}, {"a": "b"}) and not any(value is basic for basic in self.basics):
            return len(value) < 5000 and "__name__" not in value  # looked through; but what is the analysis' own isn't handed out
        if not always and len(self.by_class[name]) > 40:
            return False
        for cls in type(value).__mro__:
            self.by_class[cls.__name__].append(value)
        if is_native(value):
            self.owners[name].append(value)
        return True

    def any(self, class_name=None):
        kind = self.by_class.get(class_name) or self.chance.choice((self.basics, self.basics, [None], self.owner_kind()))
        return self.chance.choice(kind)

    def owner_kind(self):
        return self.chance.choice(list(self.owners.values()))

    def operation(self):
        """Its description, and what to call: a function, a class, a method, or the getting or setting of a field."""
        owner = self.chance.choice(self.owner_kind())
        if owner in ANALYSIS:
            name = self.chance.choice([name for name, value in vars(owner).items()
                                       if callable(value) and not spoils(name) and getattr(value, "__module__", None) in NATIVE])
            value = getattr(owner, name)
            if isinstance(value, type) and self.chance.random() < 0.2:
                return f"{name}.__new__", lambda *ignored: value.__new__(value)
            return name, value
        cls = type(owner)
        name = self.chance.choice([name for name in dir(cls) if not spoils(name) and name not in NOT_OURS])
        said = f"{cls.__name__}.{name}"
        if name in ("destroy", "_destroy_impl", "__init__", "Done") and self.chance.random() < 0.9:
            return said, lambda *ignored: None  # else most of the time is spent on the dead
        if callable(getattr(cls, name)):
            return said, getattr(owner, name)
        if self.chance.random() < 0.1:
            return f"{said} =", lambda value=None, *ignored: setattr(owner, name, value)
        return said, lambda *ignored: getattr(owner, name)

    def mend(self, arguments, complaint):
        """Arguments that are more to the operation's liking; None if it didn't say how."""
        if found := WRONG_COUNT.search(complaint):
            return [self.any() for _ in range(int(found[1]))]
        if found := WRONG_TYPE.search(complaint):
            wanted, given = ((found[word] or found[word + "2"]).rpartition(".")[2] for word in ("wanted", "given"))
            if suspects := [i for i, value in enumerate(arguments) if type(value).__name__ == given]:
                at = self.chance.choice(suspects)
                return [*arguments[:at], self.any(wanted), *arguments[at + 1:]]
        return None


NOT_OURS = set(dir(object)) - {"__init__", "__eq__", "__lt__", "__hash__", "__repr__", "__reduce__"} | {"__dict__", "__module__"}


def copy_of(values):
    return [value.copy() if isinstance(value, (list, dict, set)) else value for value in values]


def abuse(workspace, chance, log):
    """Some hundred calls, by the end of which little is left of the workspace. Returns how many."""
    things, count = Things(workspace, chance), 0
    for _ in range(600):
        said, operation = things.operation()
        arguments = [things.any() for _ in range(chance.randrange(8))]
        for _ in range(20):
            note(log, said, [ascii(value) if type(value) in (str, bytes, int) else type(value).__name__ for value in arguments])
            count += 1
            try:
                result = operation(*arguments)
                if not isinstance(result, (list, dict, set)):  # may be the analysis' own
                    things.add(result)
                break
            except Exception as error:
                if not isinstance(error, TypeError) or (arguments := things.mend(arguments, str(error))) is None:
                    break
    return count


def attempts(chance, kept):
    logging.disable()
    with open_log(kept) as log, contextlib.redirect_stdout(None), contextlib.redirect_stderr(None):
        project, sound = kept / "project", kept / "sound.db"
        project.mkdir()
        (project / "main.py").write_text(LIB + MAIN.removeprefix("from lib import *"))
        with CWorkspace(project, sound) as workspace:
            workspace.Scan()
            workspace.Settle()
        while True:
            with tempfile.TemporaryDirectory() as folder:
                workspace = CWorkspace(project, shutil.copy(sound, folder))
                count = abuse(workspace, chance, log)
                note(log, "the end of the workspace", ())
                with contextlib.suppress(Exception):
                    workspace.fManager.destroy()
                placestash._InvalidateLocCache(workspace.fManager.fLocCache)  # it may have lost its signals
            yield count
