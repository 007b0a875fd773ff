"""What each logical line binds and reads, by CPython's own parser: the names that the line's records must have.

Run as a script, it compares files, or the whole standard library and its tests.
"""
import ast
import contextlib
import pathlib
import sys
import sysconfig
import tokenize
import unicodedata
import warnings

from pysource import grammarforge, stmtspan, syntaxlens

LIBRARY = pathlib.Path(sysconfig.get_path("stdlib"))


def is_dotted_name(text):
    return all(part.isidentifier() for part in text.split("."))


def in_records(line):
    """The (dotted) names that a walked line binds, and those that it reads."""
    names = [(unicodedata.normalize("NFKC", name.decode()), info) for name, info in line.fTypeEquivs or ()]
    return tuple({name for name, info in names if info == kind and is_dotted_name(name)} for kind in (b":n", b":g"))


def dotted(node):
    """The text of a name or a dotted name, else None. Parentheses end it: (a).b is no dotted name."""
    if isinstance(node, ast.Name):
        return node.id
    if isinstance(node, ast.Constant) and isinstance(node.value, bool | None):
        return str(node.value)
    if isinstance(node, ast.Attribute) and (start := dotted(node.value)):
        same_start = (node.lineno, node.col_offset) == (node.value.lineno, node.value.col_offset)
        return f"{start}.{node.attr}" if same_start else None


class NamesByLine(ast.NodeVisitor):
    """The names of a module, by the index of the logical line they stand in.

    What the records leave out by design is left out here: names within f-strings, which are lines of their own; the
    bodies of definitions on one line; a lone capture or value as the pattern of a case clause; and the arguments of
    calls within targets.
    """

    def __init__(self, text, lines):
        self.line_at = {row + 1: i for i, line in enumerate(lines)
                        for row in range(line.fFirstLine, line.fFirstLine + line.fLineCount)}
        self.names = [(set(), set()) for _ in lines]
        self.rows = text.encode().splitlines()
        self.loading = True
        self.visit(ast.parse(text))

    def bind(self, node, name):
        self.names[self.line_at[node.lineno]][0].add(name)

    def read(self, node, name):
        self.names[self.line_at[node.lineno]][1].add(name)

    def visit_all(self, nodes):
        for node in nodes:
            if node is not None:
                self.visit(node)

    def visit_in(self, node, loading):
        before, self.loading = self.loading, loading
        self.visit(node)
        self.loading = before

    # ---- expressions

    def visit_Name(self, node, more_follows=False):
        if (more_follows or self.loading) and dotted(node):
            self.read(node, dotted(node))

    def visit_base(self, node):  # of an attribute, a subscript or a call
        if isinstance(node, ast.Attribute):
            self.visit_Attribute(node, True)
        elif isinstance(node, ast.Name):
            self.visit_Name(node, True)
        else:
            self.visit(node)

    def visit_Attribute(self, node, more_follows=False):
        self.visit_base(node.value)
        self.visit_Name(node, more_follows)

    def visit_Subscript(self, node):
        self.visit_base(node.value)
        self.visit_in(node.slice, True)

    def visit_Call(self, node):
        self.visit_base(node.func)
        self.visit_all(node.args + [keyword.value for keyword in node.keywords])

    def visit_JoinedStr(self, node):
        pass

    visit_TemplateStr = visit_JoinedStr

    def visit_NamedExpr(self, node):
        self.bind_target(node.target)
        self.visit(node.value)

    def visit_comprehension(self, node):
        self.visit_in(node.target, False)
        self.visit_all([node.iter] + node.ifs)

    # ---- targets

    def bind_target(self, node):
        if isinstance(node, (ast.Tuple, ast.List)):
            for item in node.elts:
                self.bind_target(item)
        elif isinstance(node, ast.Starred):
            self.bind_target(node.value)
        elif dotted(node):
            self.bind(node, dotted(node))

    def visit_Assign(self, node):
        for target in node.targets:
            self.bind_target(target)
            self.visit_in(target, False)
        self.visit(node.value)

    def visit_AnnAssign(self, node):
        if node.value:
            self.bind_target(node.target)
        self.visit_in(node.target, False)
        self.visit_all([node.annotation, node.value])

    def visit_For(self, node):
        self.bind_target(node.target)
        self.visit_in(node.target, False)
        self.visit_all([node.iter] + node.body + node.orelse)

    visit_AsyncFor = visit_For

    def visit_withitem(self, node):
        if node.optional_vars:
            self.bind_target(node.optional_vars)
        self.visit(node.context_expr)

    def visit_ExceptHandler(self, node):
        if node.name:
            self.bind(node, node.name)
        self.generic_visit(node)

    # ---- definitions, imports

    def visit_FunctionDef(self, node):
        self.bind(node, node.name)
        parts = [node.args, node.returns] if hasattr(node, "args") else node.bases + node.keywords
        body = [part for part in node.body if self.line_at[part.lineno] != self.line_at[node.lineno]]
        self.visit_all(node.decorator_list + node.type_params + parts + body)

    visit_AsyncFunctionDef = visit_ClassDef = visit_FunctionDef

    def visit_TypeAlias(self, node):
        self.bind(node, node.name.id)
        self.visit(node.value)

    def visit_Import(self, node):
        for alias in node.names:
            self.bind(node, alias.asname or alias.name.split(".")[0])

    def visit_ImportFrom(self, node):
        for alias in node.names:
            if alias.name != "*":
                self.bind(node, alias.asname or alias.name)

    # ---- patterns

    def visit_match_case(self, node):
        pattern = node.pattern
        is_lone = isinstance(pattern, ast.MatchValue) or (isinstance(pattern, ast.MatchAs) and not pattern.pattern)
        if not is_lone or self.rows[pattern.lineno - 1][:pattern.col_offset].rstrip().endswith(b"("):
            self.visit(pattern)
        self.visit_all([node.guard] + node.body)

    def visit_parts(self, node):  # each part of a dotted name is read by itself
        if isinstance(node, ast.Attribute):
            self.visit_parts(node.value)
            self.read(node, node.attr)
        else:
            self.visit(node)

    def visit_MatchValue(self, node):
        self.visit_parts(node.value)

    def visit_MatchClass(self, node):
        self.visit_parts(node.cls)
        self.visit_all(node.patterns + node.kwd_patterns)

    def visit_MatchAs(self, node):
        if node.name:
            self.bind(node, node.name)
        self.generic_visit(node)

    visit_MatchStar = visit_MatchAs

    def visit_MatchMapping(self, node):
        if node.rest:
            self.bind(node, node.rest)
        for key in node.keys:
            self.visit_parts(key)
        self.visit_all(node.patterns)


# ---- comparing

analyzer = syntaxlens.CPGenAnalyzerImpl(sys.version_info[:3])
walker = syntaxlens.CNodeWalker(sys.version_info[:3])


def differences(path):
    """Row, source text and what is wrong with it, for each logical line of a file that CPython accepts."""
    with tokenize.open(path) as file:
        text = file.read()
    lines = stmtspan.LogicalsForText(text)
    with warnings.catch_warnings(action="ignore"):
        expected = NamesByLine(text, lines).names
    for line, (binds, reads) in zip(lines, expected):
        if line.fType == stmtspan.kComment:
            continue
        try:
            tree = analyzer.ParseToNode(line, False)
            walker.Walk(tree, line)
            syntaxlens.FinishedWithNode(tree)
        except (grammarforge.ParseError, SyntaxError) as error:
            yield line.fFirstLine + 1, line.fLineText, f"refused: {error}"
            continue
        bound, read = in_records(line)
        if (bound, read) != (binds, reads):
            yield line.fFirstLine + 1, line.fLineText, f"binds {bound}, not {binds}; reads {read}, not {reads}"


if __name__ == "__main__":
    for path in map(pathlib.Path, sys.argv[1:] or sorted(LIBRARY.rglob("*.py"))):
        with contextlib.suppress(SyntaxError, UnicodeError, FileNotFoundError):  # broken on purpose, or a dead link
            for row, text, problem in differences(path):
                print(f"{path}:{row}: {problem}\n    {text.strip()[:200]}")
