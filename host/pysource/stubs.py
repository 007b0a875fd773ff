"""Stubs describe every version and platform at once. Here they are cut down to the analysed one."""
import ast
import collections
import functools
import operator
import os

from pysource import stmtspan

kComparisons = {ast.Eq: operator.eq, ast.NotEq: operator.ne, ast.Lt: operator.lt, ast.LtE: operator.le,
                ast.Gt: operator.gt, ast.GtE: operator.ge, ast.In: lambda a, b: a in b, ast.NotIn: lambda a, b: a not in b}

# A logical line, and those that are indented below it.
CClause = collections.namedtuple("CClause", "head body")


def ReadAbsentModules(stubs_dir, *versions):
    """The modules of typeshed that none of these versions of Python has."""
    try:
        with open(os.path.join(stubs_dir, "VERSIONS"), encoding="utf-8", errors="replace") as file:
            rows = [row.partition("#")[0].partition(":") for row in file]
    except OSError:
        return frozenset()
    spans = {span: any(_SpanHolds(span, version[:2]) for version in versions) for span in {span for _, _, span in rows}}
    return frozenset(name for name, _, span in rows if not spans[span])


def _SpanHolds(span, version):
    """"3.0-3.11", or "3.9-" without an end."""
    first, _, last = span.strip().partition("-")
    try:
        return _Version(first) <= version and (not last or version <= _Version(last))
    except ValueError:
        return True


def _Version(text):
    return tuple(map(int, text.split(".")))


def GetStandInText(module_name, py_config):
    """Stand-ins are empty, but for the classes that the analysis itself names by a module's primary file."""
    classes = {"builtins": py_config.fBuiltinClasses, "functools": ["cached_property"], "types": ["DynamicClassAttribute"]}
    return "".join(f"class {name}: pass\n" for name in classes.get(module_name, ()))


def BlankDeadBranches(text, version, platform, well_formed=False, older_versions=()):
    """Leaves of each `if` about version and platform the branch that holds, under `if 1:`. All rows keep their numbers.

    What only an older version has stays where that counts, too, unless a newer one has something in its place.
    A text with a syntax error stays as it is. Looking for one costs ten times the rest: `well_formed` says there is none.
    """
    if "sys.version_info" not in text and "sys.platform" not in text:
        return text
    try:
        if not well_formed:
            ast.parse(text)
        lines = [line for line in stmtspan.LogicalsForText(text + "\n") if not stmtspan.IsWhitespaceLogical(line)]
        rows = text.split("\n")
        pythons = [{"version_info": (*each, "final", 0), "platform": platform} for each in (version, *older_versions)]
        _BlankIn(lines, rows, pythons)
    except (SyntaxError, ValueError, RecursionError, MemoryError):
        return text
    return "\n".join(rows)


class _CUndecided(Exception):
    pass


def _BlankIn(lines, rows, pythons):
    for clauses in _SplitIntoStatements(lines):
        head, body = clauses[0]
        if head.fType == stmtspan.kClassDef:
            _BlankIn(body, rows, pythons)
        elif head.fType == stmtspan.kIfBeginning:
            try:
                live = [clause.body for facts in pythons for clause in clauses if _Holds(clause, rows, facts)]
            except (_CUndecided, TypeError, LookupError):
                continue
            if not live:
                _Blank(rows, head.fFirstLine, _EndOf(clauses[-1]))
            elif live[0]:  # unless it stands in the row of its `if` or `else`
                _BlankAround(clauses, live[0], rows)
                _BlankIn(live[0], rows, pythons)


def _SplitIntoStatements(lines):
    """Each is a list of clauses: its first, and the `elif` and `else` that follow."""
    statements = []
    for line in lines:
        if statements and line.fIndentLevel > lines[0].fIndentLevel:
            statements[-1][-1].body.append(line)
        elif statements and line.fType in (stmtspan.kElifBeginning, stmtspan.kElseBeginning):
            statements[-1].append(CClause(line, []))
        else:
            statements.append([CClause(line, [])])
    return statements


def _Holds(clause, rows, facts):
    if clause.head.fType == stmtspan.kElseBeginning:
        return True
    text = "\n".join(rows[clause.head.fFirstLine:_RowBehind(clause.head)]).lstrip().removeprefix("el")
    return _Evaluate(_ParseTest(text + "\n pass" if clause.body else text), facts)


@functools.lru_cache(256)
def _ParseTest(if_statement):
    return ast.parse(if_statement).body[0].test


def _BlankAround(clauses, live, rows):
    first = clauses[0].head.fFirstLine
    indentation = rows[first].partition("if")[0]
    _Blank(rows, first, live[0].fFirstLine)
    _Blank(rows, _RowBehind(live[-1]), _EndOf(clauses[-1]))
    rows[first] = indentation + "if 1:"


def _Blank(rows, start, stop):
    rows[start:stop] = [""] * (stop - start)


def _EndOf(clause):
    return _RowBehind(clause.body[-1] if clause.body else clause.head)


def _RowBehind(line):
    return line.fFirstLine + line.fLineCount


def _Evaluate(node, facts):
    def Value(part):
        return part and _Evaluate(part, facts)

    match node:
        case ast.Constant(value):
            return value
        case ast.Tuple(items):
            return tuple(map(Value, items))
        case ast.Attribute(ast.Name("sys"), name):
            return facts[name]
        case ast.Subscript(whole, index):
            return Value(whole)[Value(index)]
        case ast.Slice(lower, upper, step):
            return slice(Value(lower), Value(upper), Value(step))
        case ast.Call(ast.Attribute(text, "startswith"), [prefix], []):
            return str.startswith(Value(text), Value(prefix))
        case ast.Compare(left, [comparison], [right]):
            return kComparisons[type(comparison)](Value(left), Value(right))
        case ast.UnaryOp(ast.Not(), operand):
            return not Value(operand)
        case ast.BoolOp(joint, operands):
            return (all if isinstance(joint, ast.And) else any)([Value(operand) for operand in operands])
    raise _CUndecided
