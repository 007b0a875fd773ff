"""Real files as a project, asked what each of their expressions is: no question may raise or outlast its time.

tools/fuzz questions runs this until it finds something; the tests ask about two files.
"""
import ast
import math
import pathlib
import random
import shutil
import sys
import sysconfig
import tempfile
import time

from pysource.workspace import CWorkspace

ASKED = (ast.Name, ast.Attribute, ast.Call, ast.Subscript, ast.BinOp, ast.UnaryOp, ast.Compare, ast.Await)
PATIENCE = 5  # seconds of the processor for one question: ten times its limit


def expressions(path):
    """The line and the text of each."""
    nodes = ast.walk(ast.parse(path.read_bytes()))
    return sorted({(node.lineno, ast.unparse(node)) for node in nodes if isinstance(node, ASKED)})


def ask(workspace, path, line, expression):
    start = time.process_time()
    try:
        answers = workspace.Resolve(path, line, expression)
        assert time.process_time() - start < PATIENCE, "the question outlasted its time"
    except Exception as error:
        error.add_note(f"Asked for {expression[:200]} in line {line} of {path}")
        raise
    return answers


def ask_all(files, database=":memory:"):
    """Copies the files into a project. Yields (file, line, expression, answers, why they are incomplete)."""
    with tempfile.TemporaryDirectory() as folder:
        copies = [pathlib.Path(shutil.copy(file, f"{folder}/copy{i}_{file.name}")) for i, file in enumerate(files)]
        with CWorkspace(folder, database=database) as workspace:
            workspace.Scan()
            workspace.Settle()
            for copy in copies:
                for line, expression in expressions(copy):
                    yield copy.name, line, expression, ask(workspace, copy, line, expression), workspace.fIncomplete


def run(seconds, seed, report=lambda count: None):
    chance = random.Random(seed)
    files = sorted(pathlib.Path(sysconfig.get_path("stdlib")).glob("*.py"))
    end, count = time.monotonic() + seconds, 0
    with tempfile.TemporaryDirectory() as folder:
        while time.monotonic() < end:
            count += sum(1 for _ in ask_all([chance.choice(files)], f"{folder}/analysis.db"))
            report(count)
    return count


if __name__ == "__main__":
    first = int(sys.argv[1]) if sys.argv[1:] else random.randrange(10**9)
    print("seed", first)
    run(math.inf, first, lambda count: print(count, "questions", flush=True))
