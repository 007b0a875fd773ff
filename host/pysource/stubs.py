"""Stubs describe every version and platform at once. Here they are cut down to the analysed one."""
import ast
import operator
import os

kComparisons = {ast.Eq: operator.eq, ast.NotEq: operator.ne, ast.Lt: operator.lt, ast.LtE: operator.le,
                ast.Gt: operator.gt, ast.GtE: operator.ge, ast.In: lambda a, b: a in b, ast.NotIn: lambda a, b: a not in b}


def ReadAbsentModules(stubs_dir, version):
    """The modules of typeshed that this version of Python doesn't have."""
    try:
        with open(os.path.join(stubs_dir, "VERSIONS"), encoding="utf-8", errors="replace") as file:
            rows = [row.partition("#")[0].partition(":") for row in file]
    except OSError:
        return frozenset()
    spans = {span: _SpanHolds(span, version[:2]) for span in {span for _, _, span in rows}}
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


def BlankDeadBranches(text, version, platform):
    """Leaves of each `if` about version and platform the branch that holds, under `if 1:`. All rows keep their numbers."""
    if "sys.version_info" not in text and "sys.platform" not in text:
        return text
    try:
        tree = ast.parse(text)
        rows = text.split("\n")
        _BlankIn(tree.body, rows, {"version_info": (*version, "final", 0), "platform": platform})
    except (SyntaxError, ValueError, RecursionError, MemoryError):
        return text
    return "\n".join(rows)


class _CUndecided(Exception):
    pass


def _BlankIn(statements, rows, facts):
    for statement in statements:
        if isinstance(statement, ast.ClassDef):
            _BlankIn(statement.body, rows, facts)
        elif isinstance(statement, ast.If):
            try:
                live = _FindLiveBranch(statement, facts)
            except (_CUndecided, TypeError, LookupError):
                continue
            _BlankAround(statement, live, rows)
            _BlankIn(live, rows, facts)


def _FindLiveBranch(chain, facts):
    """Its statements, none when no branch holds."""
    branches, rest = [], [chain]
    while len(rest) == 1 and isinstance(rest[0], ast.If) and rest[0].col_offset == chain.col_offset:
        branches.append((_Evaluate(rest[0].test, facts), rest[0].body))
        rest = rest[0].orelse
    return next((body for holds, body in branches if holds), rest)


def _BlankAround(chain, live, rows):
    kept = range(0)
    if live:
        first = min(node.lineno for node in [live[0], *getattr(live[0], "decorator_list", ())]) - 1
        if rows[first].encode()[:live[0].col_offset].strip(b" \t@"):  # it stands in the row of its `if` or `else`
            return
        kept = range(first, live[-1].end_lineno)
    indentation = rows[chain.lineno - 1][:chain.col_offset]
    for row in range(chain.lineno - 1, chain.end_lineno):
        if row not in kept:
            rows[row] = ""
    if live:
        rows[chain.lineno - 1] = indentation + "if 1:"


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
