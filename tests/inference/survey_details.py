"""tools/python tests/inference/survey_details.py [--reverse] [--list] [FOLDER [MODULE ...]]

Asks for the details of every class and def: of the standard library's stubs, or of the packages in FOLDER. Prints what
raises, has no details, takes long or has a base that isn't found; for the standard library also where the bases differ
from the running interpreter's. --list prints all bases, to be compared with those of a run in --reverse order.
"""
import ast
import collections
import importlib
import pathlib
import sys
import tempfile
import time
import warnings

from pysource import deducedtraits, namefacts, stubs
from pysource.workspace import CWorkspace

GENERICS = {"Generic", "Protocol"}
NEVER_IMPORTED = ("antigravity", "this", "idlelib", "turtledemo", "__main__")


def definitions(node, rows, prefix=""):
    """The scope names of the classes and defs below a node; a name that comes again has the next index."""
    counts, todo = collections.Counter(), list(ast.iter_child_nodes(node))[::-1]
    while todo:
        child = todo.pop()
        if isinstance(child, ast.ClassDef | ast.FunctionDef | ast.AsyncFunctionDef):
            if not rows[child.lineno - 1].strip():  # of another version or platform
                continue
            name = f"{prefix}{child.name}|{counts[child.name]}|"
            counts[child.name] += 1
            yield name, child
            yield from definitions(child, rows, name + ".")
        elif not isinstance(child, ast.expr):
            todo += list(ast.iter_child_nodes(child))[::-1]


def plain(details):
    return namefacts.RemoveAllScopeIndicies(details.fDefinedScope.UnspecializedName())


def running_class(module, name):
    try:
        found = importlib.import_module(module)
        for part in name.split("."):
            found = getattr(found, part)
    except Exception:
        return None
    return found if isinstance(found, type) else None


def compare_with_interpreter(places, module, details):
    """Stubs add abstract bases and leave private ones out: only the order of the others, and their presence, can be held."""
    def running(record):
        return running_class(places.GetImportNameForLoc(places.GetPrimaryLocation(record.fDefinedScope.loc)), plain(record))

    if module.startswith(NEVER_IMPORTED) or (cls := running_class(module, plain(details))) is None:
        return
    real = [base for base in cls.__mro__[1:] if base.__name__ not in GENERICS and base.__name__[0] != "_"]
    ours = [base for base in dict.fromkeys(map(running, details.fAllBaseDetailsList)) if base in real]
    if ours != real:
        what = "order" if len(ours) == len(real) else "lacks"
        yield what, f"{[base.__name__ for base in real]}, found {list(map(plain, details.fAllBaseDetailsList))}"


def examine(workspace, scope, node, module, is_library):
    engine = workspace.fManager.fDeduceCore._fNativeEngine
    ctx, start = engine.NewContext(time.time() + 20), time.process_time()
    try:
        details = engine._fDetailsStore.GetDetails(scope, ctx)
        if time.process_time() - start > 0.5:
            yield "slow", f"{time.process_time() - start:.1f} s"
        if ctx.fReasonIncomplete:
            yield "incomplete", ctx.fReasonIncomplete
        if details is None:
            yield "none", f"line {node.lineno}"
        elif isinstance(details, deducedtraits.CClassDetails):
            yield from (("unresolved", text) for text, base in details.fImmediateBaseList if base is None)
            if "--list" in sys.argv:
                yield "bases", f"{details.fIsSubscriptable} {[base.fDefinedScope.name for base in details.fAllBaseDetailsList]}"
            details.GetAllMemberNames(ctx)
            if special := details.Specialize("[int,list[str]]", ctx):
                derived = engine._fDetailsStore.GetDetails(special, ctx)
                if {*map(plain, derived.fAllBaseDetailsList)} - GENERICS != {*map(plain, details.fAllBaseDetailsList)} - GENERICS:
                    yield "specialized", str(list(map(plain, derived.fAllBaseDetailsList)))
            if is_library:
                yield from compare_with_interpreter(workspace.fManager.fLocCache, module, details)
        else:
            details.GetSelfTypeVarValue()
            engine.GetBlockFacts(scope.GetDefLineScope(), ctx)
    except Exception as error:
        yield "raises", repr(error)
    finally:
        ctx.Done()


def survey(folder=None, *modules):
    counts = collections.Counter()
    with tempfile.TemporaryDirectory() as empty, CWorkspace(empty, ":memory:", [folder] if folder else []) as workspace:
        workspace.Scan()
        workspace.Settle()
        root = pathlib.Path(folder or workspace.fManager.fPyConfig.fTypeshedDir)
        for path in sorted(root.rglob("*.py" if folder else "*.pyi"), reverse="--reverse" in sys.argv):
            module = ".".join(path.relative_to(root).with_suffix("").parts).removesuffix(".__init__")
            if not path.exists() or (modules and module.partition(".")[0] not in modules):
                continue
            text = path.read_text(errors="replace")
            live = text if folder else stubs.BlankDeadBranches(text, sys.version_info[:3], sys.platform)
            found = list(definitions(ast.parse(text), live.split("\n")))
            for name, node in found[::-1] if "--reverse" in sys.argv else found:
                counts[type(node).__name__] += 1
                scope = namefacts.NormalizedScope(workspace.Location(path), name)
                for what, said in examine(workspace, scope, node, module, not folder):
                    counts[what] += 1
                    print(f"{what}: {module} {name}: {said}", flush=True)
            workspace.Step()
    print(dict(counts))


if __name__ == "__main__":
    warnings.simplefilter("ignore")
    survey(*[word for word in sys.argv[1:] if not word.startswith("--")])
