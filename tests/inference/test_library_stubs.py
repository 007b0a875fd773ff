"""Asks for every def and annotated name in the stubs of the standard library, and calls every def."""
import ast
import pathlib
import sys

import pytest

from pysource import stubs


def expressions(statements, owners=("",)):
    """What can be asked about these statements, behind each owner: a module, a class or its instance."""
    for statement in statements:
        match statement:
            case ast.FunctionDef(name) | ast.AsyncFunctionDef(name):
                yield from (owner + name + call for owner in owners for call in ("", "()"))
            case ast.AnnAssign(ast.Name(name)):
                yield from (owner + name for owner in owners)
            case ast.ClassDef(name):
                yield from expressions(statement.body, [owners[0] + name + way for way in (".", "().")])
            case ast.If():
                yield from expressions(statement.body + statement.orelse, owners)


def library_stubs(folder):
    absent = stubs.ReadAbsentModules(folder, sys.version_info)
    for path in sorted(pathlib.Path(folder).rglob("*.pyi")):
        parts = [part for part in path.relative_to(folder).with_suffix("").parts if part != "__init__"]
        if not any(".".join(parts[:end + 1]) in absent for end in range(len(parts))):
            yield ".".join(parts), path


def questions(module, path):
    """From outside; what the stub keeps to itself, from inside."""
    for expression in dict.fromkeys(expressions(ast.parse(path.read_bytes()).body)):
        yield (path, expression) if expression.startswith("_") else ("main.py", f"{module}.{expression}")


@pytest.mark.slow
def test_nothing_in_the_library_raises_or_complains(open_workspace, capfd):
    modules = dict(library_stubs(open_workspace(scan=False).fManager.fPyConfig.fTypeshedDir))
    workspace = open_workspace({"main.py": "".join(f"import {module}\n" for module in modules)})
    asked = answered = 0
    for module, stub in modules.items():
        for path, expression in questions(module, stub):
            try:
                answered += bool(workspace.Resolve(path, 1, expression))
            except Exception as error:
                error.add_note(f"asked: {expression} in {path}")
                raise
            asked += 1
    assert capfd.readouterr() == ("", "")
    assert answered > asked / 2 > 10_000  # the rest is for other platforms and versions, or has no hint
