"""The tokenizer: which tokens a text has, also when it is given piece by piece, torn or nonsense."""
import gc
import io
import pathlib
import sysconfig
import token
import tokenize
import weakref

import pytest

from pysource import codelexer
from pysource.codelexer import CCodeLexer, CStringTokenizer

NAMES = {value: name[len("kTokenId_"):] for name, value in vars(codelexer).items() if name.startswith("kTokenId_")}


def scan(source):
    """Each token as "ID text"."""
    kinds = []
    texts = codelexer.Tokenize(source, None, kinds, True)
    return [f"{NAMES[kind]} {text}" for kind, text in zip(kinds, texts, strict=True)]


def feed(lexer, line, offset):
    lexer.SetSource(line)
    lexer.SetRegion(0, len(line), offset)
    found = []
    lexer.Next()
    while not lexer.fDone:
        found.append((NAMES[lexer.fTokenId], lexer.fStartPos, lexer.fEndPos, lexer.fComplete))
        lexer.Next()
    return found


@pytest.mark.parametrize("source, expected", [
    ("x=0x1F+1.5e-3j #c\n", "NAME x|EQUAL =|NUMBER 0x1F|PLUS +|NUMBER 1.5e-3j|COMMENT #c\n"),
    ("0xFE-1__0", "NUMBER 0xFE|MINUS -|NUMBER 1|NAME __0"),
    ("a<>b**=c->...", "NAME a|NOTEQUAL <>|NAME b|DOUBLESTAREQUAL **=|NAME c|RARROW ->|ELLIPSIS ..."),
    ("a@=b$\r\n", "NAME a|AT @|EQUAL =|NAME b|ERRORTOKEN $|NEWLINE \r\n"),
    ("नाम e\u0301 ٣", "NAME नाम|NAME e\u0301|ERRORTOKEN ٣"),  # marks continue a name, digits don't begin one
    ("Rb'x'+bu'''y'''", "STRING Rb'x'|PLUS +|NAME bu|STRING '''y'''"),
    ("'a\\'' '''b\\'''' ''''", "STRING 'a\\''|STRING '''b\\''''|STRING ''''"),
    ("'abc\n", "ERRORTOKEN 'abc|NEWLINE \n"),
])
def test_tokens(source, expected):
    assert scan(source) == expected.split("|")


@pytest.mark.parametrize("source, expected", [
    ("f'a{x!r:>{w}}b'", "f'|a|{|x|!|r|:|>|{|w|}|}|b|'"),
    ("f'{{{x}}}'", "f'|{{|{|x|}|}}|'"),
    ("f'{x[1:2]}{ {1: 2} }'", "f'|{|x|[|1|:|2|]|}|{|{|1|:|2|}|}|'"),
    ("f'{x:=10}{(x:=1)}{x!=y}'", "f'|{|x|:|=10|}|{|(|x|:=|1|)|}|{|x|!=|y|}|'"),
    ("f'{f'{x}'}'", "f'|{|f'|{|x|}|'|}|'"),
    ("f'''a'b''{x}'''", "f'''|a'b''|{|x|}|'''"),
    (r"f'\N{DASH}{x:\N{DOT}^3}'", r"f'|\N{DASH}|{|x|:|\N{DOT}^3|}|'"),
    (r"rf'\N{x}\'{y}'", r"rf'|\N|{|x|}|\'|{|y|}|'"),
])
def test_fstrings_are_split(source, expected):
    assert codelexer.Tokenize(source, None, None, True) == expected.split("|")
    assert codelexer.Tokenize(source) == [source]


def test_strings_go_on_in_the_next_piece_of_text():
    lexer = CCodeLexer()
    assert feed(lexer, b"s = '''ab\n", 0)[-1] == ("STRING", 4, 10, False)
    assert feed(lexer, b"c''' + 'x\\\n", 10) == [("STRING", 4, 14, True), ("PLUS", 15, 16, True), ("STRING", 17, 21, False)]
    assert feed(lexer, b"' + f'{a[\n", 21)[:2] == [("STRING", 17, 22, True), ("PLUS", 23, 24, True)]
    assert (lexer.NestingDepth(), lexer.InFstringField(), lexer.fNesting.fSqbNestingCount) == (1, True, 1)
    assert [kind for kind, *_ in feed(lexer, b"0]} b\n", 31)] == ["NUMBER", "RSQB", "RBRACE", "FSTRING_MIDDLE"]
    assert lexer.InFstring()


def test_fields_nested_too_deep_give_no_tokens():
    deepest = codelexer.kMaxFstringNesting
    lexer = CCodeLexer("f'{" * deepest + "a")
    for _ in range(2 * deepest + 1):
        lexer.Next()
    assert (lexer.NestingDepth(), lexer.CurrTokAsStr()) == (deepest, "a")
    assert len(scan("f'{" * (deepest + 1) + "a")) == 2 * deepest + 1


def test_a_failed_source_leaves_nothing_to_read():
    lexer = CCodeLexer("abc" * 100)
    with pytest.raises(TypeError):
        lexer.SetSource(3)
    with pytest.raises(ValueError, match="end is outside the buffer: 1"):
        lexer.SetRegion(0, 1, 0)
    assert lexer.CurrTokAsStr() is None


def test_the_region_ends_with_a_shorter_source():
    lexer = CCodeLexer(b"abc " * 1000)
    lexer.SetSource(b"x ")  # and no SetRegion
    lexer.Next()
    assert lexer.CurrTokAsStr() == "x"
    lexer.Next()
    assert lexer.fDone


@pytest.mark.parametrize("kind", [CCodeLexer, CStringTokenizer])
def test_a_source_that_refers_to_its_lexer_is_collected(kind):
    class Source(str):
        pass

    source = Source("a")
    source.lexer, seen = kind(source), weakref.ref(source)
    del source
    gc.collect()
    assert seen() is None


@pytest.mark.parametrize("text, start, split, end", [
    ("é = 'éé' + 1", 4, False, 8), ("f'a{b}c' + 1", 0, False, 8), ("f'a{b}c' + 1", 0, True, 2), ("f'a{b ", 0, False, 5),
    ("é'" + "x" * 5000 + "' ", 1, False, 5003),  # longer than what is looked at first
    ("é'" + "x" * 5000, 1, False, 5002), ("é" + " " * 5000 + "x ", 1, False, 5002), ("'abc\n", 0, False, 4),
    ("a  ", 1, False, 3), ("x", 9, False, 1),
])
def test_token_end(text, start, split, end):
    assert codelexer.GetTokenEnd(text, start, split) == end


def test_string_tokenizer_counts_brackets_before_the_token():
    tokens, found = CStringTokenizer("é(f'{(a}'[b])"), []
    while not tokens.fDone:
        found.append((tokens.CurrTokAsStr(), tokens.fPriorNestingCount, tokens.CurrStartPos()))
        tokens.Next()
    assert found == [("é", 0, 0), ("(", 0, 1), ("f'{(a}'", 1, 2), ("[", 1, 9), ("b", 2, 10), ("]", 2, 11), (")", 1, 12)]


def test_the_standard_library_has_the_tokens_that_python_sees():
    by_type = {number: getattr(codelexer, "kTokenId_" + name, None) for number, name in token.tok_name.items()}
    by_type[tokenize.COMMENT] = codelexer.kTokenId_COMMENT
    no_tokens = {token.NEWLINE, tokenize.NL, token.INDENT, token.DEDENT, token.ENDMARKER}
    fstring_parts = {number for number, name in token.tok_name.items() if name.startswith(("FSTRING", "TSTRING"))}
    root = pathlib.Path(sysconfig.get_path("stdlib"))
    for path in [*sorted(root.glob("*.py"))[:60], *sorted(root.glob("asyncio/*.py"))]:
        text = path.read_text("utf-8")
        expected = []
        for item in tokenize.generate_tokens(io.StringIO(text).readline):
            kind = token.EXACT_TOKEN_TYPES[item.string] if item.type == token.OP else item.type
            if item.string == "@=":
                expected += [(codelexer.kTokenId_AT, "@"), (codelexer.kTokenId_EQUAL, "=")]
            elif kind not in no_tokens and kind not in fstring_parts:
                expected.append((by_type[kind], item.string))
        kinds = []
        found = [(kind, text.rstrip("\n") if kind == codelexer.kTokenId_COMMENT else text)
                 for text, kind in zip(codelexer.Tokenize(text, None, kinds, True), kinds)
                 if kind not in (codelexer.kTokenId_NEWLINE, codelexer.kTokenId_BACKSLASH)
                 and not codelexer.IsFstringToken(kind)]
        assert found == expected, path
