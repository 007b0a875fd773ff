import contextlib
import functools
import io
import types

import names_by_ast
import pytest
from pysource import stmtspan, syntaxlens, textkit
from references import keeps_no_references

PY2, PY3 = (2, 7, 18), (3, 14, 0)


@functools.cache
def tools(version):
    grammar = [syntaxlens.kPy2DefaultGrammar, None, False] if version == PY2 else []
    return syntaxlens.CPGenAnalyzerImpl(version, *grammar), syntaxlens.CNodeWalker(version)


def line_of(text):
    line, = stmtspan.LogicalsForText(text)
    return line


def parse(text, version=PY3):
    return tools(version)[0].ParseToNode(line_of(text), False)


def walk(text, version=PY3):
    line = line_of(text)
    analyzer, walker = tools(version)
    tree = analyzer.ParseToNode(line, False)
    try:
        walker.Walk(tree, line)
    finally:
        syntaxlens.FinishedWithNode(tree)
    return line


def shown(pairs):
    return " | ".join(f"{name.decode()} {info.decode()}" for name, info in pairs or ())


@pytest.mark.parametrize("text, records", [
    # names and imports
    ("a.b.c(x)[i].d", "a :C.b.c(x) | a :g | a.b :g | a.b.c :g | x :g | i :g | a.b.c(x)[i].d :g"),
    ("a.b.c.d = a.b", "a.b.c.d :n | a :N.b.c.d a.b | a.b.c.d a.b | a :g | a.b :g | a.b.c :g"),
    ("import a.b.c, d.e as f", "a :n | a :pa | f :n | f :pd.e | f :Af"),
    ("from ..a.b import c, d as e", "c :n | c :f..a.b c | e :n | e :f..a.b d | e :Ae"),
    ("from . import *", "* :f. *"),
    ("import os; os.x", "os :n | os :pos | os :g | os.x :g"),
    ("global a, b", "a :G | b :G"),
    ("nonlocal a", "a :o"),
    # definitions
    ("class C(B, metaclass=m.M): x = 1", "C :n | B :g | m :g | m.M :g"),
    ("@a.b(1, c)", "a :C.b(1,c) | a :g | a.b :g | c :g"),
    ("@a.b()", "a :g | a.b :g"),
    ("@(a or b)", "a :g | b :g"),
    ("@a(b).c[d]", "a :C(b) | a :g | b :g | d :g"),
    ("f = lambda a, *b, c=d: a + e", "f :n | a :h3 | b :h6 | c :h8 | d :g | a :g | e :g"),
    ("except (E, m.F, f()) as e:", "e :n | e E: | e m.F: | E :g | m :g | m.F :g | f :g"),
    ("except f() as e:", "e :n | f :g"),
    ("except:", ""),
    # assignments
    ("a = b = c.d", "a :n | a c.d | b :n | b c.d | c :g | c.d :g"),
    ("a, (b, *c), d = 1, x", "a :n | a :tint|0|: 1 | b :n | b x[0] | c :n | c :tlist|0|: | d :n | x :g"),
    ("(a, b), c = f()", "a :n | a f()[0][0] | b :n | b f()[0][1] | c :n | c f()[1] | f :g"),
    ("a, b = x + y", "a :n | a :O(x+y)[0] | b :n | b :O(x+y)[1] | x :g | y :g"),
    ("a[i], b.c[j] = x", "a :N[i] x[0] | a[i] x[0] | b :N.c[j] x[1] | b.c[j] x[1] | a :g | i :g | b :g | b.c :g | j :g | x :g"),
    ("a: list[b] = []", "a :n | a :tlist|0|: [] | list :g | b :g"),
    ("a.b **= c", "a.b :W** c | a :g | a.b :g | c :g"),
    ("for a, b in c: d = a", "a :n | a c[][0] | b :n | b c[][1] | d :n | d a | c :g | a :g"),
    ("with a() as (b, c), d: pass", "b :n | b a().__enter__()[0] | c :n | c a().__enter__()[1] | a :g | d :g"),
    ("for a, b in [(c, 1)], d: pass",
     "a :n | b :n | a :n | a c | b :n | b :tint|0|: 1 | a :n | a d[0] | b :n | b d[1] | c :g | d :g"),
    ("for a in [(b, c)]: pass", "a :n | a :n | a :ttuple|0|: (b,c) | b :g | c :g"),
    ("for a in b, 1: pass", "a :n | b :g"),
    ("for a in {b}: pass", "a :n | a :n | a b | b :g"),
    ("for a in [b for b in c]: pass", "b :h6 | a :n | b :g | c :g"),
    ("for a in 'b': pass", "a :n | a :n | a :tstr|0|: 'b'"),
    ("for a in Rb'c': pass", "a :n"),
    ("for a in t'c': pass", "a :n"),
    ("a = b if c else (a or d and e)", "a :n | a :n | a b | a :n | a e | b :g | c :g | a :g | d :g | e :g"),
    ("a.b = a.b or c", "a.b :n | a :N.b a.b or c | a.b :Oa.b or c | a.b :n | a :N.b c | a.b c | a :g | a.b :g | c :g"),
    ("async for a in b: pass", "a :n | a b.__aiter__().__anext__() | b :g"),
    ("async with (a as b, c() as d): pass", "b :n | b a.__aenter__() | d :n | d c().__aenter__() | a :g | c :g"),
    ("x = [a for a, b.c in y if (z := a)]",
     "x :n | x :tlist|0|: [a for a,b.c in y if(z:= a)] | a :h5 | b.c :h9 | z :n | z a | a :g | b :g | y :g"),
    # calls and what leaves a function
    ("a.b(c(1), d)", "c :C(1) | a :C.b(c(1),d) | a :Xa.b(c(1),d) | a :g | a.b :g | c :g | d :g"),
    ("a(b, c=d, *e)", "a :Xa(b,c=d,*e) | a :g | b :g | d :g | e :g"),
    ("a(x for x in y)", "x :h4 | a :C(x for x in y) | a :Xa(x for x in y) | a :g | x :g | y :g"),
    ("a(b := x for x in y)", "b :n | b x | x :h6 | a :C(b:= x for x in y) | a :Xa(b:= x for x in y) | a :g | x :g | y :g"),
    ("y = a(1)(2)", "y :n | y a(1)(2) | a :C(1) | a :g"),
    ("if isinstance(a.b, (C, d.E, f())):", "a.b C: | a.b d.E: | isinstance :C(a.b,(C,d.E,f())) | "
                                           "isinstance :g | a :g | a.b :g | C :g | d :g | d.E :g | f :g"),
    ("return a, b", "return :ttuple|0|: (a,b) | a :g | b :g"),
    ("return a if b else c", "return a | return c | a :g | b :g | c :g"),
    ("x = yield from a.b", "x :n | yield from a.b | a :g | a.b :g"),
    ("yield lambda: 0", "yield "),
    # match statements, type aliases
    ("case C(a, k=[b, _, *c]) | {'x': d, **e} if f: g = a",
     "a :n | b :n | c :n | d :n | e :n | g :n | g a | C :g | f :g | a :g"),
    ("case a if b:", "b :g"),
    ("case 1 if (lambda q: q)(x):", "q :h5 | q :g | x :g"),
    ("type A[T: b, **P] = c[T]", "T :h3 | P :h8 | A :n | A :EA[T: b,**P]=c[T] | c :g | T :g"),
])
def test_records(text, records):
    assert shown(walk(text).fTypeEquivs) == records


@pytest.mark.parametrize("text, records", [
    ("def f(self, a=1, /, *b, c: T = d, **e): pass",
     "self :n | a :n | a :tint|0|: 1 | b :n | b :ttuple|0|: | c :n | c d | e :n | e :tdict|0|:"),
    ("def f[T: (int, str) = int, *U](a): pass", "T :P(int,str)=int | U :P* | a :n"),
    ("x = lambda a: a", ""),
])
def test_records_of_parameters(text, records):
    assert shown(walk(text).fArgTypeEquivs) == records


def test_python2():
    assert shown(walk("def f(a, (b, (c, d))): pass", PY2).fArgTypeEquivs) == "a :n | b :n | c :n | d :n"
    assert shown(walk("except E, e:", PY2).fTypeEquivs) == "e :n | e E: | E :g"
    assert shown(walk("x = u'a'", PY2).fTypeEquivs) == "x :n | x :tunicode|0|: u'a'"


@pytest.mark.parametrize("text, whole, part", [
    ("0xE1", b":tint|0|: 0xE1", None),
    ("-1.5", b":tfloat|0|: -1.5", None),
    ("BR'a:b' 'c'", b":tbytes|0|: BR'a\\x3ab'", None),
    ("{**a}", b":tdict|0|: {**a}", None),
    ("((a, b))", b":ttuple|0|: (a,b)", None),
    ("((a.b))", b"a.b", b"a.b[0]"),
    ("await a(b)", b"a(b)", b"a(b)[0]"),
    ("~a", b":O~a", b":O(~a)[0]"),
    ("a" * 59 + "+" + "b" * 60, b":O" + b"a" * 59 + b"+" + b"b" * 60, None),
    ("a" * 60 + "+" + "b" * 60, None, None),
    ("a ** b", None, None),
    ("a if b else c", None, None),
])
def test_info_of_a_value(text, whole, part):
    info = tools(PY3)[1]._TypeEquivForNode
    assert (info(parse(text)), info(parse(text), b"[0]")) == (whole, part)


def test_info_of_an_operator_expression():
    walker = syntaxlens.CNodeWalker(PY3)
    info = walker._TypeEquivForOperatorExpression
    texts = ["1 < a.b not in 'x'", "not None", "[a] + (b or c)", "a + (b ** c)"]
    assert [info(parse(text)) for text in texts] == [b"1 < a.b not in 'x'", b"not None", b"[a] + :Ob or c", None]
    walker._fIncludeExprText = False
    assert info(parse("1 + a")) is None
    walker._fIncludeOperatorExpressions = False
    assert info(None) is None


@pytest.mark.parametrize("message, offset, records, text", [
    ("Generator expression must be parenthesized if not sole argument", 11, "a :C.b(1)", "f(a.b(1), x for x in y)"),
    ("Maximum number of node visits exceeded", 10001, "x :n | x :tint|0|: 1", "x = 1; [" + "1," * 4996 + "a]"),
    ("Maximum recursion depth exceeded", 43, "x :n | x a", "x = " + "(" * 39 + "a" + ")" * 39),
], ids=["generator", "visits", "depth"])
def test_refused_lines_keep_earlier_records_and_no_uses(message, offset, records, text):
    line = line_of(text)
    analyzer, walker = tools(PY3)
    with pytest.raises(SyntaxError, match=message) as error:
        walker.Walk(analyzer.ParseToNode(line, False), line)
    assert error.value.offset == offset
    assert shown(line.fTypeEquivs) == records
    assert shown(walk("b").fTypeEquivs) == "b :g"


@pytest.mark.parametrize("text", [
    "a = " * 9000 + "b" * 100_000,  # each target repeats the value
    "a, " * 100_000 + "= " + "b" * 100_000,
    "a, " * 10_000 + "= " + "b + " * 10_000 + "b",
    "a, " * 10_000 + "= " + "b or " * 10_000 + "b",
    "a" + "." + ".".join(["b" * 100] * 20_000),  # each attribute repeats those before it
    "a" + ".b" * 50_000 + "(x)" * 50_000,
    "(" * 50_000 + "a" + ",)" * 50_000 + " = x",
    "case " + "[" * 90 + "a" + "]" * 90 + ":",
], ids=str.__len__)
def test_hostile_lines_end(text):
    with contextlib.suppress(SyntaxError), contextlib.redirect_stdout(io.StringIO()):
        walk(text)


def test_errors_within_a_walk():
    class Acting(syntaxlens.CReturnStmt):
        def GetValue(self):
            action()

    def fail():
        raise failure

    walker, line = syntaxlens.CNodeWalker(PY3), line_of("return")
    action, failure = fail, RecursionError("too deep")
    with contextlib.redirect_stdout(io.StringIO()) as printed:
        walker.Walk(Acting(), line)
    assert printed.getvalue() == "RuntimeError raised in CNodeWalker.Walk: RecursionError('too deep')\n"
    failure = KeyError("k")
    with pytest.raises(KeyError):
        walker.Walk(Acting(), line)
    action = functools.partial(walker.Walk, parse("a"), line)
    with pytest.raises(ValueError, match="Only one logical may be walked at a time"):
        walker.Walk(Acting(), line)
    walker.Walk(parse("a"), line)
    assert line.fTypeEquivs == [(b"a", b":g")]


def test_a_tree_given_back_during_its_walk_stays_whole():
    tree, seen = parse("f(a, b)"), []

    def visit(walker, node):
        seen.append(node.fText)
        syntaxlens.FinishedWithNode(tree)
        parse("x = y")  # takes nodes that are free
        for used in (walker, tree):
            with pytest.raises(RuntimeError, match="in use"):
                used.__init__(None)

    syntaxlens.CDispatchWalker({syntaxlens.CNameLiteral: visit}).Walk(tree, line_of("x"), False)
    assert seen == ["f", "a", "b"]


def test_an_override_that_gives_what_is_no_name():
    class Import(syntaxlens.CImportNamesStmt):
        def GetAsNameList(self):
            return [None]

    with pytest.raises(AttributeError, match="as_name"):
        syntaxlens.CNodeWalker(PY3).Walk(Import(), line_of("x"))


def test_records_and_the_list_that_python_took():
    line = line_of("a")
    walker = tools(PY3)[1]
    walker.Walk(parse("a"), line)
    pairs = line.fTypeEquivs
    line.AppendTypeEquiv("x", None)
    walker.Walk(parse("b"), line)
    assert pairs is line.fTypeEquivs
    assert pairs == [(b"a", b":g"), ("x", None), (b"b", b":g")]
    copy = line.Copy()
    line.ClearDerivedInfo()
    assert (line.fTypeEquivs, copy.fTypeEquivs) == (None, pairs)


def test_dispatch_walker():
    seen = []

    def visit(result):
        return lambda walker, node: seen.append(type(node).__name__) or result

    def walked(**table):
        seen.clear()
        walker = syntaxlens.CDispatchWalker({getattr(syntaxlens, name): entry for name, entry in table.items()})
        walker.Walk(parse("f(a + 1)"), line_of("x"), False)
        return seen[:]

    name = visit(None)
    assert walked(CNameLiteral=name) == ["CNameLiteral"] * 2
    assert walked(CNameLiteral=name, COperatorExpression=visit(1)) == ["CNameLiteral", "COperatorExpression", "CNameLiteral"]
    assert walked(CNameLiteral=name, COperatorExpression=visit(None)) == ["CNameLiteral", "COperatorExpression"]
    assert walked(CNameLiteral=name, COperatorExpression=False) == ["CNameLiteral"]
    assert walked(CNameLiteral=None, CExpression=name) == []  # a base class stands for none of its subclasses


@pytest.mark.parametrize("context, within, place", [
    (0, None, (1, 1)), (3, None, (2, 3)), (3, (0, 4), (2, 7)), (3, (1, 4), (3, 5)),
    (4, None, (2, 7)), (9, (1, 4), (2, 7)),  # behind the last token, which takes four bytes
    ((4, 7), (1, 4), (5, 8)),
])
def test_place_of_a_syntax_error(context, within, place):
    within = within and textkit.TextPosInfo(within[0], -1, within[1])
    line = line_of("(a,\n  éé")
    error = syntaxlens.CreateSyntaxError("bad", line, context, pos_info_in_tok=within)
    assert (error.msg, error.filename, error.lineno, error.offset) == ("bad", "<string>", *place)


def test_a_syntax_error_needs_only_tokens_and_their_places():
    line = types.SimpleNamespace(fTokenCount=2, fToks=("é", "="), fPositions=((0, 0), (0, 3)))
    error = syntaxlens.CreateSyntaxError("bad", line, 1)
    assert (error.offset, error.text) == (4, "é =")


def test_names_agree_with_ast():
    files = sorted(names_by_ast.LIBRARY.glob("*.py"))[::15]
    assert [problem for path in files for problem in names_by_ast.differences(path)] == []


@pytest.mark.slow
def test_names_of_the_whole_library_agree_with_ast():
    files = [path for path in names_by_ast.LIBRARY.rglob("*.py")
             if path.is_file() and names_by_ast.LIBRARY / "test" not in path.parents]
    assert [problem for path in files for problem in names_by_ast.differences(path)] == []


def test_references():
    texts = ["a.b, c = f(x, y=1) + 'a'", "def f(a=1, *b: c): pass", "import a.b as c", "match x[1]:",
             "f(a, x for x in y)", "with a as (b, c): b.c += [d for d in e]"]

    def walk_all():
        for text in texts:
            with contextlib.suppress(SyntaxError):
                shown(walk(text).fTypeEquivs)

    keeps_no_references(walk_all)
