"""Operations of the native modules, given anything: they may refuse, but never take the process down.

tools/fuzz calls runs this until it finds something, which is then the last call in the file it names; the tests under the
sanitizers run it for a while.
"""
import collections
import contextlib
import gc
import importlib
import logging
import math
import pathlib
import random
import re
import shutil
import sys
import tempfile
import time
import warnings

from every_kind import LIB, MAIN
from pysource import _quickreach, codelexer, compiledkit, namefacts as nf, octetstream, recencymap, stmtspan, textkit
from pysource import blockreader, constantdata, deducecore, placestash, suggestionmaker
from pysource.workspace import CWorkspace
from vexabase import location


class Str(str):
    pass


class Bytes(bytes):
    pass


LOC = location.CreateFromUrl("file:/x/a.py")
SCOPE = nf.Scope(LOC, "C.f")
LINE = stmtspan.SingleLogicalForText("x: 'A' = f'{a:{b}}'  # type: int")
BUILDER = stmtspan._ObtainStmtSpanBuilder()
TEXTS = ["", "a", ":", "|", "|0|", "é.b[c]", "A|0|.B|12|[int, 'x.y']:", "<def-line-f>|0|", "(a, *b, c: int = f(')'))", "[T: int, **P]", "()",
         "'x'", "'\\", "f'{a['b']}", "{a: b}", "a -> b", "\ud800", "a\0b", "().List[int]", "from.os.import.path", "((a)", ") ] }(", "((" * 50,
         ":n12 :L3", ":df|0|(a, b=1)->'T' @c", ":cA|0|([T],B) @d", ":u!x :sA|0| :i", ":I(a b) :tint|0|: 5", ":EP[T]=x", ":P* =a", ":Cf(a)(b)",
         ":N.a b", ":fa b", ":@1 a", ":", "x;y;'z", "List|0| | None"]
VALUES = [None, True, 0, 1, 2, -1, 7, -2**62, 2**62, 2**70, 1.5, (), [], {}, set(), ("a", b":c"), ["(", "a", ")"], [b":c", None], {"a": "b"}, bytearray(b"a(b"),
          Str("a"), Bytes(b":c"), LOC, LINE, SCOPE, SCOPE.ExprIn("a.b"), nf.SingleResolvedInfo(b":i", LOC, "A", None),
          nf.CreateSingleResolvedForClass(LOC, "NamedTuple|0|['P', int]"), nf.CUnpackedDeclTypeParam("T"), nf.CKindFilter(b":c"), str, object(),
          *TEXTS, *(text.encode(errors="surrogatepass") for text in TEXTS), b"\xff\xfe", b"\xc3"]


def operations():
    for owner in (nf, nf.packedops, nf.exprops, nf.scopenameops, SCOPE, SCOPE.ExprIn("a[b]"), nf.SingleResolvedInfo(b":cA|0|[int](B)", LOC, "", b"c"),
                  nf.SingleResolvedInfo(b":yType[A[int]]", LOC, "f", None), compiledkit, textkit, codelexer, codelexer.CCodeLexer(),
                  codelexer.CStringTokenizer(""), _quickreach, _quickreach.CNonNestedSearch(), recencymap.CRecencyMap(5),
                  octetstream.CWritableOctetStream(), octetstream.CEncodedOctetStreamReader(), stmtspan, LINE, LINE._fEmbeddedExpInfo, BUILDER):
        for name in dir(owner):
            operation = getattr(owner, name)
            loops = name.endswith("Performance")  # as often as it is told
            spoils = name == "_ReleaseStmtSpanBuilder"  # hands anything on to who reads lines next
            if callable(operation) and not loops and not spoils and (not name.startswith("__") or name in ("__lt__", "__eq__", "__hash__", "__setstate__")):
                yield operation


def note(log, operation, arguments):
    if log:
        log.seek(0)
        log.write(f"{operation} {arguments}".encode(errors="replace")[:4000].ljust(4000) + b"\n")


def run(seconds, seed, log=None):
    """What needs no workspace."""
    chance = random.Random(seed)
    everything = list(operations())
    end, count = time.monotonic() + seconds, 0
    with warnings.catch_warnings():
        warnings.simplefilter("ignore")
        while time.monotonic() < end:
            operation = chance.choice(everything)
            arguments = chance.choices(VALUES, k=chance.choice((0, 1, 1, 1, 2, 2, 3, 4, 5, 6)))
            note(log, operation, arguments)
            try:
                repr(operation(*arguments))
            except Exception:
                pass
            count += 1
    return count


# ---- the analysis, whose operations want each other's objects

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


def run_analysis(seconds, seed, log=None):
    """For a process of its own: what the modules keep from one workspace to the next may not be fit for use afterwards."""
    count = 0
    logging.disable()
    with tempfile.TemporaryDirectory() as top, contextlib.redirect_stdout(None), contextlib.redirect_stderr(None):
        project, sound = pathlib.Path(top, "project"), pathlib.Path(top, "sound.db")
        project.mkdir()
        (project / "main.py").write_text(LIB + MAIN.removeprefix("from lib import *"))
        with CWorkspace(project, sound) as workspace:
            workspace.Scan()
            workspace.Settle()
        end = time.monotonic() + seconds
        while time.monotonic() < end:
            with tempfile.TemporaryDirectory() as folder:
                workspace = CWorkspace(project, shutil.copy(sound, folder))
                count += abuse(workspace, random.Random(f"{seed} {count}"), log)
                note(log, "the end of the workspace", ())
                with contextlib.suppress(Exception):
                    workspace.fManager.destroy()
                placestash._InvalidateLocCache(workspace.fManager.fLocCache)  # it may have lost its signals
    return count


if __name__ == "__main__":
    seed = int(sys.argv[1]) if len(sys.argv) > 1 else 1
    with tempfile.NamedTemporaryFile(buffering=0, delete=False) as log:
        print(log.name)
        while True:
            print(seed, run(10, seed, log), run_analysis(50, seed, log), flush=True)
            seed += 1
