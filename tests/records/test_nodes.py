import functools
import gc

import pytest
from pysource import namefacts, stmtspan, syntaxlens

PY2 = (2, 7, 18)


@functools.cache
def analyzer(version):
    if version == PY2:
        return syntaxlens.CPGenAnalyzerImpl(version, syntaxlens.kPy2DefaultGrammar, None, False)
    return syntaxlens.CPGenAnalyzerImpl(version)


def parse(text, version=(3, 14, 0)):
    line, = stmtspan.LogicalsForText(text)
    return analyzer(version).ParseToNode(line, False)


def src(node):
    """A node as the texts of its leaves, an argument as its parts, a list item by item."""
    if isinstance(node, syntaxlens.CArgInfo):
        return (src(node.name), src(node.value), node.prefix, src(node.type_expr))
    if isinstance(node, (list, tuple)):
        return type(node)(src(item) for item in node)
    if not isinstance(node, syntaxlens.CNode):
        return node
    return node.fText or " ".join(src(child) for child in node.fChildren)


def value(node):
    return node.GetPostEqualsTestExpr(0)


def elements(node):
    return [node.GetSubExpr(i) for i in range(node.GetSubExprCount())]


def operators(node):
    return [node.GetOperatorStr(i) for i in range(node.GetTermCount())]


def clause(node):
    clause = node.GetChild(1).GetChild(1)
    return [clause.IsAsync(), clause.GetTargetNode(), clause.GetInNode(), clause.GetCompIterNode()]


def arguments(node):
    return syntaxlens.GetUsedArgInfoList(node.GetTrailers()[0].GetNestedNode())


def parameters(node):
    return syntaxlens.GetDefiningArgInfoList(node.GetParameters())


@pytest.mark.parametrize("text, read, expected", [
    ("a = b = c", lambda n: [n.GetEqualCount(), n.GetInitialTestExpr(), n.GetPostEqualsTestExpr(1), n.GetAugAssignOp()],
     [2, "a", "c", None]),
    ("a >>= b", lambda n: [n.GetEqualCount(), n.GetAugAssignOp(), value(n)], [0, ">>=", "b"]),
    ("a @= b", lambda n: [n.GetAugAssignOp(), value(n)], [None, "b"]),
    ("a: b = c", lambda n: [n.GetAnnotatedAssignNode().GetTypeHintNode(), n.GetAnnotatedAssignNode().GetPostEqualsTestExpr()],
     ["b", "c"]),
    ("return a, b", lambda n: n.GetValue(), "a , b"),
    ("del a, b.c", lambda n: n.GetExpressions(), ["a", "b . c"]),
    ("del (a, b)", lambda n: n.GetExpressions(), ["( a , b )"]),
    ("nonlocal a, b", lambda n: n.GetUtf8NameList(), ["a", "b"]),
    ("for a, b in c: d", lambda n: [n.GetTarget(), n.GetInExpression(), n.GetBody(), n.GetElseBody()], ["a , b", "c", "d", None]),
    ("case a if b: c", lambda n: [n.GetPattern(), n.GetGuard().GetTestExpression(), n.GetBody()], ["a", "b", "c"]),
    ("case a: c", lambda n: [n.GetGuard(), n.GetBody()], [None, "c"]),
    ("def f(a) -> b: c", lambda n: [n.GetReturnType(), n.GetSuite()], ["b", "c"]),
    ("class C(a, b=c): d", lambda n: [n.GetClassName(), n.GetBaseClassList()],
     ["C", [(None, "a", None, None), ("b", "c", None, None)]]),
    ("class C(): d", lambda n: n.GetBaseClassList(), []),
    ("def f[T: a = b, *Ts](): c", lambda n: [[p.GetPrefix(), p.GetName(), p.GetSpecNode(), p.GetDefaultNode()]
                                             for p in n.GetTypeParameters()], [[None, "T", "a", "b"], ["*", "Ts", None, None]]),
    ("type A[T] = b", lambda n: [n.GetAliasName(), n.GetTypeParameters(), n.GetAliasDefinition()], ["A", ["T"], "b"]),
    ("(a, b)", elements, ["a", "b"]),
    ("[a]", elements, ["a"]),
    ("(a)", elements, []),
    ("[[(a, b)]]", elements, ["a", "b"]),  # brackets that hold only brackets count as one
    ("[([])]", elements, ["( [ ] )"]),
    ("[a for a in b]", lambda n: [elements(n), n.IsLiteral()], [[], False]),
    ("{a: b, c: {d}}", lambda n: [n.GetDictLiteralPairList(), n.IsSetLiteral()], [[("a", "b"), ("c", "{ d }")], False]),
    ("{a: b, **c}", lambda n: n.GetDictLiteralPairList(), None),
    ("{a, *b,}", lambda n: n.GetSetLiteralMemberList(), ["a", "* b"]),
    ("a is not b not in c", operators, ["is not", "not in", None]),
    ("not a", lambda n: [n.GetTermCount(), n.GetTerm(0), n.GetOperatorStr(0)], [1, "a", "not"]),
    ("await a.b(c)**d", lambda n: [n.GetAtom(), n.GetTrailers(), n.GetExponentNode()], ["a", [". b", "( c )"], "d"]),
    ("yield from a", lambda n: [n.GetValue(), n.IsYieldFrom()], ["a", True]),
    ("(a async for b in c if d)", clause, [True, "b", "c", "if d"]),
    ("from ...a.b import (c as d, e,)", lambda n: [n.GetFromString(), n.GetImportStar(), len(n.GetAsNameList())],
     ["...a.b", False, 2]),
    ("f(a, *b, c=d, **e)", arguments, [(None, "a", None, None), (None, "* b", "*", None), ("c", "d", None, None),
                                       (None, "** e", "**", None)]),
    ("f(a for a in b)", arguments, [(None, "a for a in b", None, None)]),
    ("def f(a, /, b: c = d, *, e, **f): g", parameters, [("a", None, None, None), ("b", "d", None, "c"), (None, None, "*", None),
                                                         ("e", None, None, None), ("f", None, "**", None)]),
])
def test_parts_of_a_line(text, read, expected):
    assert src(read(parse(text))) == expected


@pytest.mark.parametrize("text, read, expected", [
    ("[a, b]", elements, ["a", "b"]),
    ("[a for a in b]", lambda n: [elements(n), clause(n)], [[], [False, "a", "b", None]]),
    ("a.b(c)**d", lambda n: [n.GetAtom(), n.GetTrailers(), n.GetExponentNode()], ["a", [". b", "( c )"], "d"]),
    ("f(a, *b)", arguments, [(None, "a", None, None), (None, "b", "*", None)]),
    ("class C(a, b): c", lambda n: n.GetBaseClassList(), [(None, "a", None, None), (None, "b", None, None)]),
    ("def f(a, (b, (c, d)), e=1): g", parameters, [("a", None, None, None), [("b", None, None, None), [("c", None, None, None), ("d", None, None, None)]],
                                                   ("e", "1", None, None)]),
    ("def f((a, b)=(1, 2), c): d", parameters, [[("a", None, None, None), ("b", None, None, None)], ("c", None, None, None)]),
])
def test_parts_of_a_line_of_python_2(text, read, expected):
    assert src(read(parse(text, PY2))) == expected


@pytest.mark.parametrize("text, prefix, contents, value", [
    ("Rb'a'", "Rb", "a", None), ("'''a'b'''", "", "a'b", "a'b"), ('""', "", "", ""), (r"'\x41'", "", r"\x41", "A"), ("f'a'", "f", "a", None),
    ("'é'", "", "é", "é"),
])
def test_string_literals(text, prefix, contents, value):
    node = parse(text)
    assert (node.GetStringPrefix(), node.GetStringContents(), node.GetStringValue()) == (prefix, contents, value)


@pytest.mark.parametrize("text, value", [("1_000", 1000), ("1.5e3", 1500.0), ("0x1F", None), ("0xE", None), ("1j", None)])
def test_number_literals(text, value):
    assert parse(text).GetNumericValue() == value


def test_a_discarded_tree_serves_the_next_line():
    first = parse("a = b")
    syntaxlens.FinishedWithNode(first)
    syntaxlens.FinishedWithNode(first)
    assert (first.fChildren, first.fText, first.fContext) == (None, None, None)
    second, third = parse("c = d"), parse("e = f")
    assert second is first and third is not first
    assert src([second, third]) == ["c = d", "e = f"]


def test_deep_and_long_trees_are_released_without_recursion(capsys):
    depth = 30000
    deep = ["("] * depth + ["a"] + [")"] * depth
    for give_back in (syntaxlens.FinishedWithNode, lambda node: None):
        tree = analyzer((3, 14, 0)).ParseTokenListToNode(deep, False)
        assert syntaxlens.DropSimpleParens(tree).fText == "a"
        assert syntaxlens.GetTokenEndIndex(tree) == len(deep)
        give_back(tree)
        del tree
    assert set(capsys.readouterr().out.splitlines()) == {"depth too great"}
    own = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))
    syntaxlens.FinishedWithNode(own.ParseTokenListToNode(["["] + ["a", ","] * depth + ["]"], False))
    del own  # and with it a long list of free nodes
    gc.collect()


def test_python_overrides_are_used_and_checked():
    class Parameter(syntaxlens.CTypeParameter):
        texts = "*", "Ts", "=", "int"

        def GetChildCount(self):
            return len(self.texts)

        def GetChildText(self, child_i):
            return self.texts[child_i]

        def GetChild(self, child_i):
            return "no node"

    parameter = Parameter()
    assert (parameter.GetPrefix(), parameter.GetName()) == ("*", "Ts")
    with pytest.raises(TypeError, match="Cannot convert str to pysource.syntaxlens.CNode"):
        parameter.GetDefaultNode()
    parameter.texts = 1, 2
    with pytest.raises(TypeError, match="Expected str, got int"):
        parameter.GetName()


def test_python_code_within_an_operation_does_no_harm():
    class Text:
        def __eq__(self, other):
            syntaxlens.FinishedWithNode(tree)
            return False

    class List(syntaxlens.CTestListStarExpr):
        def __init__(self, cls_info):
            super().__init__(cls_info)
            with pytest.raises(RuntimeError):
                own.ParseTokenListToNode(["c"], False)

    tree = parse("a = b = c")
    assert not tree._DoesChildTextMatch(Text())
    syntaxlens.List = List  # the parser looks for node classes in the module
    try:
        own = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))
        assert src(own.ParseTokenListToNode(["a", ",", "b"], False)) == "a , b"
    finally:
        del syntaxlens.List
        syntaxlens.CPGenAnalyzerImpl((3, 14, 0))  # enters the native classes again


@pytest.mark.parametrize("index, term, element, after_equal", [
    (2 ** 62, None, ValueError, ValueError),
    (-2 ** 62, IndexError, IndexError, IndexError),
])
def test_indexes_too_large_to_double(index, term, element, after_equal):
    def outcome(call):
        try:
            return call(index)
        except Exception as error:
            return type(error)

    assert outcome(parse("a + b").GetTerm) == term
    assert outcome(parse("a, b").GetSubExpr) == element
    assert outcome(parse("a = b").GetPostEqualsTestExpr) == after_equal


def text_of(text, include="bsa", **options):
    converter = syntaxlens.CNodeToTextConverter("b" in include, "s" in include, "a" in include)
    made = converter.TextForNode(parse(text), **options)
    assert converter._fRecursionDepth == 0
    return made and made.decode()


@pytest.mark.parametrize("include, options, rows", [
    ("bsa", {}, [("( a )", "a"), ("a + b * c", "a+b*c"), ("x if not a else y", "x if not a else y"), ("{a: b}", "{a: b}"),
                 ("(a, b)", "(a,b)"), ("()", "( )"), ("await f(x)", "f(x)"), ("a[1:2].b", "a[1: 2].b"), ("(a + b).c", "(a+b).c"),
                 ("'it, is.'", "'it, is.'"), ("b'a:b'", "b''"), ("'a' 'b'", "'a'"), ("'é'", "'é'"),
                 ("[" * 100 + "a" + "]" * 100, "[" * 100 + "a" + "]" * 100), ("[" * 101 + "a" + "]" * 101, None)]),
    ("", {}, [("[a]", "[]"), ("{a}", "{}"), ("(a, b)", None), ("a + b", None), ("f(a)[b].c", "f()[].c"), ("u'a'", "u''")]),
    ("bsa", {"dotted_name_only": True}, [("a.b", "a.b"), ("a.b()", None), ("a[0].b", None), ("1", None), ("(a).b", None)]),
    ("bsa", {"add_parens_if_operator": True}, [("a + b", "(a+b)"), ("a.b", "a.b")]),
    ("bs", {"hint_unstringify": True}, [("A['B', 'C']", "A[B,C]"), ("t.Literal['B']", "t.Literal['B']"), ("'A' 'B'", "AB"),
                                        ("Annotated['B', 'C']", "Annotated[B,'C']"), ("Annotated['B', 'C', 'D']", "Annotated[B,C,D]"),
                                        ("A[Literal['B']]['C']", "A[Literal['B']][C]")]),
])
def test_text_of_nodes(include, options, rows):
    assert [text_of(text, include, **options) for text, _ in rows] == [expected for _, expected in rows]


def test_a_text_is_joined_by_what_stands_in_namefacts(monkeypatch):
    monkeypatch.setattr(namefacts, "JoinTokens", b"|".join)
    assert text_of("a + (b, c.d)") == "a|+|(|b|,|c.d|)"
