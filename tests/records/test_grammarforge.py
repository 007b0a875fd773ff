import pytest

from pysource import grammarforge

NAME, NUMBER, NEWLINE, AWAIT = 1, 2, 4, 55
TOKENS = {0: "ENDMARKER", NAME: "NAME", NUMBER: "NUMBER", NEWLINE: "NEWLINE", AWAIT: "AWAIT"}
OPERATORS = {"(": 7, ")": 8, ",": 12, "+": 14, "*": 16, "=": 22}

CALCULATOR = """
# Rules go on in indented lines.
start: stmt ENDMARKER
stmt: sum ['=' sum] | 'let' NAME '='
    sum  # not the end yet
sum: product ('+' product)*
product: atom ('*' atom)*
atom: '(' [sum (',' sum)*] ')' | [AWAIT] NAME+ | NUMBER
"""


@pytest.fixture
def make_grammar(tmp_path):
    def make(text):
        path = tmp_path / "grammar"
        path.write_text(text)
        return grammarforge.ParserGenerator(str(path), tok_number2name=TOKENS, op_text2number=OPERATORS).make_grammar()

    return make


def feed(parser, start, text):
    parser.beginparse(start)
    for i, token in enumerate(text.split()):
        number = OPERATORS.get(token, NUMBER if token.isdigit() else AWAIT if token == "await" else NAME)
        parser.addtoken(number, token, i)
    parser.addtoken(0, None, -1)
    return parser.getresult()


def test_tree_of_tuples(make_grammar):
    grammar = make_grammar(CALCULATOR)
    parser = grammarforge.CreateParser(grammar, None, promotesinglechild=True)

    def show(node):
        number, text, context, children = node
        if children is None:
            return f"{text}@{context}"
        assert text is None and context == children[0][2]
        return f"{grammar.number2symbol[number]}({' '.join(map(show, children))})"

    for text, tree in [
        ("a", "a@0"),
        ("a + 2 * b", "sum(a@0 +@1 product(2@2 *@3 b@4))"),
        ("( ) = ( a , b )", "stmt(atom((@0 )@1) =@2 atom((@3 a@4 ,@5 b@6 )@7))"),
        ("let x = a", "stmt(let@0 x@1 =@2 a@3)"),  # a keyword is no name
        ("letter", "letter@0"),
        ("await é è", "atom(await@0 é@1 è@2)"),
    ]:
        root = feed(parser, grammar.symbol2number["start"], text)
        assert show(root) == f"start({tree} None@-1)", text
    assert grammar.number2symbol[grammar.symbol2number["atom"]] == "atom"
    assert min(grammar.number2symbol) > max(TOKENS)

    every_rule = grammarforge.CreateParser(grammar, None, promotesinglechild=False)
    assert show(feed(every_rule, grammar.symbol2number["start"], "a")) == "start(stmt(sum(product(atom(a@0)))) None@-1)"


def test_a_token_out_of_place(make_grammar):
    grammar = make_grammar(CALCULATOR)
    parser = grammarforge.CreateParser(grammar, None, promotesinglechild=True)
    start = grammar.symbol2number["start"]
    for text, token, context in [("a + + b", "+", 2), ("let let = 1", "let", 1), ("( a", None, -1), ("a )", ")", 1)]:
        with pytest.raises(grammarforge.ParseError) as error:
            feed(parser, start, text)
        assert (error.value.value, error.value.context) == (token, context)
    assert feed(parser, start, "a + b"), "an error spoils no later parse"

    parser.beginparse(start)
    parser.addtoken(NAME, "a", 0)
    assert parser.getresult() is None, "unfinished"
    with pytest.raises(ValueError):
        parser.addtoken(NAME, "a", 0)
    with pytest.raises(ValueError):
        parser.beginparse(NAME)


def test_depth_has_a_limit_but_no_recursion(make_grammar):
    grammar = make_grammar(CALCULATOR)
    parser = grammarforge.CreateParser(grammar, None, promotesinglechild=True)
    start = grammar.symbol2number["start"]
    node = feed(parser, start, "( " * 10_000 + ") " * 10_000)[3][0]
    del node
    with pytest.raises(grammarforge.ParseError):
        feed(parser, start, "( " * 1_000_000)


@pytest.mark.parametrize(
    "text, complaint",
    [
        ("a: b", "the rule b is used but not defined"),
        ("a: NAME\na: NUMBER", "line 2: the rule a is defined twice"),
        ("a: a NAME", "the rule a begins with itself"),
        ("a: NAME | b\nb: NAME NUMBER", "in the rule a two alternatives begin with NAME"),
        ("a: b | c\nb: 'if'\nc: 'if' NUMBER", "in the rule a two alternatives begin with 'if'"),
        ("a: [NAME]", "line 1: the rule a can match nothing"),
        ("a: INDENT", "no token is named INDENT"),
        ("a: '$'", "no token is named $"),
        ("a: (NAME", "line 1: expected )"),
        ("a: NAME\nb NAME", "line 2: expected :"),
        ("a: 'if", "line 1: a quote is not closed"),
        ("a:\nb: NAME", "the rule breaks off"),
    ],
)
def test_a_faulty_grammar_says_what_is_wrong(make_grammar, text, complaint):
    with pytest.raises(ValueError) as error:
        make_grammar(text)
    assert complaint in str(error.value)


def test_a_missing_grammar_file():
    with pytest.raises(FileNotFoundError):
        grammarforge.ParserGenerator("/nowhere/grammar", TOKENS, OPERATORS).make_grammar()
