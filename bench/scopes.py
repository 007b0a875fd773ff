"""Scopes looked up beside a plain dict with the same keys, and the parameters of every function beside Python's parser."""
import ast
import warnings

from against import compare, for_each, library
from pysource.compiledkit import ParseDefArgs
from pysource.namefacts import NormalizedScope, Scope
from vexabase import location

warnings.simplefilter("ignore")


def definitions(node, prefix=""):
    """(scope name, node) of every class and function."""
    for child in ast.iter_child_nodes(node):
        if isinstance(child, (ast.FunctionDef, ast.AsyncFunctionDef, ast.ClassDef)):
            yield f"{prefix}{child.name}|0|", child
            yield from definitions(child, f"{prefix}{child.name}|0|.")
        else:
            yield from definitions(child, prefix)


found = [each for text in library() for each in definitions(ast.parse(text))]
LOC = location.CreateFromUrl("file:/a.py")
names = list(dict.fromkeys(name for name, _ in found))
scopes = [Scope(LOC, name) for name in names]
keys = [(LOC, name) for name in names]
table = dict.fromkeys(keys)


def dict_lookup():
    for key in keys:
        table[key]


def scope_lookup(function):
    def run():
        for name in names:
            function(LOC, name)
    return run


for function in (NormalizedScope, Scope):
    compare(f"{function.__name__} of {len(names)} live scopes / dict[location, name]", scope_lookup(function), dict_lookup, 21)

parameters = [f"({ast.unparse(node.args)})" for _, node in found if not isinstance(node, ast.ClassDef)]
headers = [f"def f{text}: pass" for text in parameters]
compare("ParseDefArgs of every function / ast.parse of its header",
        for_each(ParseDefArgs, parameters), for_each(ast.parse, headers))
