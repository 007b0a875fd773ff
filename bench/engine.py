"""The inference engine: an answer from its cache, and what every expression of some real files is."""
import ast
import pathlib
import shutil
import tempfile

from against import compare, library_files
from pysource import namefacts
from pysource.workspace import CWorkspace

FILES = "argparse.py", "configparser.py", "tarfile.py"


def cached_answers(workspace, engine):
    scope = namefacts.GlobalScope(workspace.Location(FILES[0]))
    terms = [scope.ExprIn(name) for name in engine.GetBlockFacts(scope).type_equivs]
    for term in terms:
        engine.ResolveToResult(term)
    keys = [(term.loc, term.name) for term in terms] * 1000
    table, ctx = dict.fromkeys(keys), engine.NewContext(float("inf"))
    terms *= 1000

    def ours():
        for term in terms:
            engine.ResolveToResult(term, ctx)

    def peer():
        for loc, name in keys:
            table[loc, name]

    compare("ResolveToResult from the cache / dict lookup by (location, name)", ours, peer)


def fresh_answers(workspace, engine, folder):
    texts = {name: (folder / name).read_text() for name in FILES}
    asked = [(name, node.lineno, ast.unparse(node)) for name, text in texts.items()
             for node in ast.walk(ast.parse(text)) if isinstance(node, (ast.Name, ast.Attribute))]

    def ours():
        engine.ClearAllCaches()
        for question in asked:
            workspace.Resolve(*question)

    compare(f"{len(asked)} names and attributes, from an empty cache / ast.parse", ours,
            lambda: [ast.parse(text) for text in texts.values()])


with tempfile.TemporaryDirectory() as folder:
    for name, path in library_files():
        if str(name) in FILES:
            shutil.copy(path, folder)
    with CWorkspace(folder, ":memory:") as workspace:
        workspace.Scan()
        workspace.Settle()
        engine = workspace.fManager.fDeduceCore._fNativeEngine
        cached_answers(workspace, engine)
        fresh_answers(workspace, engine, pathlib.Path(folder))
