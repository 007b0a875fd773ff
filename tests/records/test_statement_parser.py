import pytest
from references import keeps_no_references

from pysource import grammarforge, stmtspan, syntaxlens

WORDS_OF_PYTHON_2 = """and as assert break class continue def del elif else except exec finally for from global if
    import in is lambda not or pass print raise return try while with yield""".split()


@pytest.fixture(scope="module")
def python3():
    return syntaxlens.CPGenAnalyzerImpl((3, 14, 0))


@pytest.fixture(scope="module")
def python36():
    words = [word for word in syntaxlens.keyword.kwlist if word not in ("async", "await")]
    return syntaxlens.CPGenAnalyzerImpl((3, 6, 0), keyword_seq=words)


@pytest.fixture(scope="module")
def python2():
    return syntaxlens.CPGenAnalyzerImpl((2, 7, 18), "Python-Grammar-2.7", WORDS_OF_PYTHON_2, False)


def parse(analyzer, text, in_async_def=False):
    (line,) = stmtspan.LogicalsForText(text)
    return analyzer.ParseToNode(line, in_async_def)


def show(node):
    """Leaves as written, the end of a line as "$", other nodes as their class around their children."""
    if node.fChildren is None:
        return node.fText.replace("\n", "$")
    return f"{type(node).__name__[1:]}({' '.join(map(show, node.fChildren))})"


def leaves(node):
    return [node] if node.fChildren is None else [leaf for child in node.fChildren for leaf in leaves(child)]


def check(analyzer, table):
    assert {text: show(parse(analyzer, text)) for text in table} == table


def test_a_line_is_completed_to_a_statement(python3):
    check(python3, {
        "x": "x",
        "if x:  # why": "IfStmt(if x : pass)",
        "elif x: y": "IfStmt(if x : y)",
        "else:": "IfStmt(if 0 : pass else : pass)",
        "try:": "Node(try : pass finally : pass)",
        "try: x": "Node(try : x finally : pass)",
        "except A as e:": "Node(try : pass ExceptClause(except A as e) : pass)",
        "except A, B:": "Node(try : pass ExceptClause(except TestListStarExpr(A , B)) : pass)",
        "finally: x": "Node(try : pass finally : x)",
        "@a.b(c)": "SingleDecorator(@ DottedName(a . b) ( c ) $)",
        "@a(b).c[d]": "SingleDecorator(@ a ( b ) Trailer(. c) Trailer([ d ]) $)",
        "a; b": "Node(a ; b $)",
        "async def f(): pass": "Node(async FuncdefStmt(def f ParametersNode(( )) : pass))",
    })


def test_parts_stand_where_their_readers_look(python3):
    check(python3, {
        "a = b = yield": "ExprStmt(a = b = yield)",
        "a: b = c": "ExprStmt(a AnnotatedAssignNode(: b = c))",
        "a @= b": "ExprStmt(a @= b)",
        "1.5.real": "AtomExpr(1.5 Trailer(. real))",
        "a @ -b ** c": "OperatorExpression(a @ FactorExpr(- Power(b ** c)))",
        "a is not b": "OperatorExpression(a Node(is not) b)",
        "await a.b(c)[d]": "AtomExpr(await a Trailer(. b) Trailer(( c )) Trailer([ d ]))",
        "a[b:c, ::d, *e]": "AtomExpr(a Trailer([ Node(Node(b : c) , Node(: Node(: d)) , StarExpression(* e)) ]))",
        "f(a, b=c, *d, **e, g := h)": "AtomExpr(f Trailer(( UsedArglistNode(a , SingleUsedArgumentNode(b = c) ,"
                                      " SingleUsedArgumentNode(* d) , SingleUsedArgumentNode(** e) ,"
                                      " SingleUsedArgumentNode(g := h)) )))",
        "f(*a for a in b)": "AtomExpr(f Trailer(( SingleUsedArgumentNode(* a CompForNode(for a in b)) )))",
        "[a async for b in c if d]": "Atom([ TestListStarExpr(a CompForNode(async CompForNode(for b in c"
                                     " Node(if d)))) ])",
        "{a: b, **c}": "Atom({ Node(a : b , ** c) })",
        "lambda a, *, b=c: d": "LambdaExpr(lambda DefiningArglistNode(a , * , b = c) : d)",
        "def f(a: b = c, /, *d: *e) -> g: pass":
            "FuncdefStmt(def f ParametersNode(( DefiningArglistNode(FunctionParameterDef(a : b) = c , / , *"
            " FunctionParameterDef(d : StarExpression(* e))) )) -> g : pass)",
        "from ..a import (b as c, d,)": "FromImportStmt(from . . a import ( Node(Node(b as c) , d ,) ))",
        "yield from a": "YieldExpr(yield YieldArg(from a))",
    })


def test_statements_beyond_the_grammar(python3):
    check(python3, {
        "type X[T: int = str, *Ts] = T": "TypeAliasStmt(X TypeParameter(T : int = str) TypeParameter(* Ts) = T)",
        "class C[T,](B): pass": "WithTypeParameters(TypeParameter(T) ClassdefStmt(class C ( B ) : pass))",
        "with (a as b, c,):": "WithStmt(with WithItem(a as b) , c : pass)",
        "async with (a as b, c):": "Node(async WithStmt(with WithItem(a as b) , c : pass))",
        "except* A as e:": "Node(try : pass ExceptClause(except A as e) : pass)",
        "lazy from a import b": "FromImportStmt(from a import b)",
        "match a, b:": "MatchStmt(match TestListStarExpr(a , b) :)",
        "case C(a, b=-1) if c: return d":
            "CaseStmt(case ClassPatternNode(Expression(C) ( a , ClassArgumentPatternNode(b = PatternNode(- 1)))"
            " IfStmt(if c : pass) : ReturnStmt(return d))",
        "case [a.b, *c] | {'d': (e), **f} as g:":
            "CaseStmt(case PatternNode(PatternNode(SequencePatternNode([ Expression(a . b) , PatternNode(* c) ]) |"
            " SequencePatternNode({ 'd' : PatternNode(( e )) ** f })) as g) :)",
    })


def test_their_words_are_names_elsewhere(python3):
    check(python3, {
        "type or x": "OperatorExpression(type or x)",
        "type = 5": "ExprStmt(type = 5)",
        "match = lambda m: m": "ExprStmt(match = LambdaExpr(lambda m : m))",
        "match.a: b = 1": "ExprStmt(AtomExpr(match Trailer(. a)) AnnotatedAssignNode(: b = 1))",
        "case(x)": "AtomExpr(case Trailer(( x )))",
        "lazy = 1": "ExprStmt(lazy = 1)",
        "with (yield x):": "WithStmt(with Atom(( YieldExpr(yield x) )) : pass)",
        "with (a or b)(c) as d:": "WithStmt(with WithItem(AtomExpr(Atom(( OperatorExpression(a or b) ))"
                                  " Trailer(( c ))) as d) : pass)",
    })


def test_leaves_know_their_token(python3):
    for text, indexes in {
        "a = \\\n b": [0, 1, 3],
        "with (a as b, c,):": [0, 2, 3, 4, 5, 6, 9, 10],
        "def f[T](): pass": [3, 0, 1, 5, 6, 7, 8],
        "match \\\n a:": [(0, 0), 2, (1, 2)],
        "case 1 if a: b": [(0, 0), (0, 5), 2, 3, 4, 5, (0, 11), 5],
    }.items():
        assert [leaf.fContext for leaf in leaves(parse(python3, text))] == indexes, text


def test_errors_name_the_token(python3):
    for text, context in {
        "x = = y": 2,
        "x = (1,": 5,
        "x $ y": 1,
        "x = 1 \\ 2": 3,
        "def f(*): pass": 4,
        "def f[T(): pass": 2,
        "def f[T U](): pass": 4,
        "class C[T: ]: pass": 5,
        "type X = 1 +": 5,
        "with (a b):": 3,
        "case a b:": (0, 7),
        "case [a): b": (0, 7),
        "case C(a.): b": (0, 8),
    }.items():
        with pytest.raises(grammarforge.ParseError) as error:
            print(text, show(parse(python3, text)))
        assert error.value.context == context, text


def test_async_was_a_name(python36):
    check(python36, {
        "async = await": "ExprStmt(async = await)",
        "async def f(): pass": "Node(async FuncdefStmt(def f ParametersNode(( )) : pass))",
    })
    with pytest.raises(grammarforge.ParseError):
        parse(python36, "await x")
    assert show(parse(python36, "await x", in_async_def=True)) == "AtomExpr(await x)"


def test_python_2(python2):
    check(python2, {
        "print >>a, b,": "Node(print >> a , b ,)",
        "exec a in b": "Node(exec a in b)",
        "raise A, b": "Node(raise A , b)",
        "except A, b:": "Node(try : pass ExceptClause(except A , b) : pass)",
        "a + `b`": "OperatorExpression(a + Atom(` b `))",
        "a[...]": "Power(a Trailer([ Node(. . .) ]))",
        "[a for b in c, d]": "Atom([ ListmakerNode(a CompForNode(for b in Node(c , d))) ])",
        "def f(a, (b, c)=d, *e): pass": "FuncdefStmt(def f ParametersNode(( DefiningArglistNode(a ,"
                                        " FunctionParameterDef(( DefiningArglistNode(b , c) )) = d , * e) )) : pass)",
        "a.b(*c) ** d": "Power(a Trailer(. b) Trailer(( UsedArglistNode(* c) )) ** d)",
    })


def test_two_statements_leave_no_empty_place_in_a_tree(python3):
    def parse_tokens(text):
        toks = text.split(" ")
        line = stmtspan.CreateLogical(0, 1, 1, toks, [1] * len(toks), [(0, i) for i in range(len(toks))], False, False, False, text)
        return python3.ParseToNode(line, False)

    assert show(parse_tokens("case a : b \n c")) == "CaseStmt(case a :)"
    with pytest.raises(grammarforge.ParseError):
        parse_tokens("def f [ T ] ( ) : pass \n a")


def test_type_parameters_of_unfinished_lines(python3):
    for text, parameters in {
        "class C[T: int, U = str]:": ["T : int", "U = str"],
        "async def f[T: 1 +, *, U]():": ["T", "U"],
        "def f[T, U": ["T", "U"],
        "def f(x):": [],
        "x = 1": [],
    }.items():
        toks = stmtspan.LogicalsForText(text)[0].fToks
        found = [" ".join(leaf.fText for leaf in leaves(node)) for node in python3.GetTypeParameterNodes(toks)]
        assert found == parameters, text


def test_no_reference_is_forgotten(python3):
    lines = stmtspan.LogicalsForText("""a.b = [c, (d, 'e')]
else:
@a.b(c)
type X[T: int, *Ts] = 1
type X[T U] = 1
with (a as b, c,):
async with (a as b):
match a, b:
case {'a': [b.c, *d], **e} if f: g
case [a b]:
x = (1,
""")

    def parse_all():
        for line in lines:
            try:
                syntaxlens.FinishedWithNode(python3.ParseToNode(line, False))
            except grammarforge.ParseError:
                pass
            for parameter in python3.GetTypeParameterNodes(line.fToks):
                syntaxlens.FinishedWithNode(parameter)

    keeps_no_references(parse_all)


@pytest.mark.parametrize("text", [
    "(" * 100_000,
    "(" * 20_000 + ")" * 20_000,
    "case " + "[" * 50_000 + "]" * 50_000 + ":",
    "case {" + "**a, " * 50_000 + "}:",
    "match " + "-" * 100_000 + "1:",
    "type X[T: " * 20_000 + "]" * 20_000 + " = 1",
    "x = [" + "a, " * 300_000 + "]",
], ids=lambda text: text[:12])
def test_hostile_lines_end(python3, text):
    try:
        syntaxlens.FinishedWithNode(parse(python3, text))
    except (grammarforge.ParseError, RecursionError):
        pass
