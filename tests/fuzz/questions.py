"""Real files as a project, whole or torn, and questions anywhere in them: no question may raise or outlast its time."""
import ast
import contextlib
import itertools
import pathlib
import re
import shutil
import sysconfig
import tempfile
import time

from fuzz import nothing_logged
from fuzz.habits import inhabited
from fuzz.lines import torn
from patience import SLOWNESS
from pysource import sourcefiles
from pysource.workspace import CWorkspace

ASKED = (ast.Name, ast.Attribute, ast.Call, ast.Subscript, ast.BinOp, ast.UnaryOp, ast.Compare, ast.Await)
PATIENCE = 5 * SLOWNESS  # seconds of the processor for one question: ten times its limit


def expressions(source):
    """The line and the text of each."""
    nodes = ast.walk(ast.parse(source))
    return sorted({(node.lineno, ast.unparse(node)) for node in nodes if isinstance(node, ASKED)})


@contextlib.contextmanager
def in_time(question):
    start = time.process_time()
    try:
        yield
        assert time.process_time() - start < PATIENCE, "the question outlasted its time"
    except Exception as error:
        error.add_note(question)
        raise


def ask(workspace, path, line, expression):
    with in_time(f"Asked for {expression[:200]!r} in line {line} of {path}"):
        return workspace.Resolve(path, line, expression)


def ask_all(files, database=":memory:"):
    """Copies the files into a project. Yields (file, line, expression, answers, why they are incomplete)."""
    with tempfile.TemporaryDirectory() as folder:
        copies = [pathlib.Path(shutil.copy(file, f"{folder}/copy{i}_{file.name}")) for i, file in enumerate(files)]
        with CWorkspace(folder, database=database) as workspace:
            workspace.Scan()
            workspace.Settle()
            for copy in copies:
                for line, expression in expressions(copy.read_bytes()):
                    yield copy.name, line, expression, ask(workspace, copy, line, expression), workspace.fIncomplete


def ask_anywhere(workspace, path, text, chance):
    """Mostly behind a dot or a bracket, where the engine has work."""
    rows = sourcefiles.NormalizeLineEnds(text).removesuffix("\n").split("\n")
    line = chance.randrange(len(rows))
    row = rows[line]
    column = chance.choice([found.end() for found in re.finditer(r"[.(\[,]", row)] + [chance.randrange(len(row) + 1)])
    with in_time(f"Asked at column {column} of line {line + 1} of {path}"):
        workspace.Complete(path, line + 1, column)
    ask(workspace, path, line + 1, chance.choice(re.findall(r"[\w.]+(?:[(\[].*?[)\]][\w.]*)*", row) + [row[column:], row[:column]]))


def changed(text, chance):
    return chance.choice((torn, inhabited, inhabited))(text, chance)


def attempts(chance, kept):
    """Changes neighbouring files of a package, on the disk and in the editor. It counts the places where it asks."""
    library = pathlib.Path(sysconfig.get_path("stdlib"))
    files = sorted(path for pattern in ("*.py", "*/*.py") for path in library.glob(pattern)
                   if path.is_file() and path.parent.name not in ("test", "encodings") and 1000 < path.stat().st_size < 60_000)
    project = kept / "project"
    for number in itertools.count():
        at = chance.randrange(len(files))
        package = project / f"package{number}"
        package.mkdir(parents=True)
        texts = {package / file.name: changed(file.read_text("utf-8", "replace"), chance) for file in files[at:at + 3]}
        for path, text in texts.items():
            path.write_text(text, "utf-8", newline="")
        with nothing_logged(), CWorkspace(project, kept / "analysis.db") as workspace:  # the stubs are scanned once
            if chance.random() < 0.5:
                workspace.Scan()
            for _ in range(10):
                path = chance.choice(list(texts))
                texts[path] = changed(texts[path], chance) + "\n"
                (kept / "typed.txt").write_text(texts[path], "utf-8", newline="")
                workspace.Edit(path, texts[path])
                chance.choice((workspace.Settle, workspace.Step, workspace.Step, lambda: workspace.Search("e")))()
                for _ in range(30):
                    ask_anywhere(workspace, path, texts[path], chance)
                chance.choice((workspace.Save, workspace.Close, workspace.Location))(path)
                yield 30
        shutil.rmtree(project)
