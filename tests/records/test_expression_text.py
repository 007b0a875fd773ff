"""Expressions, signatures and hints taken apart as text."""
import warnings

import pytest

from pysource import namefacts as nf


@pytest.mark.parametrize("text, sep, expected", [
    ("a, f(b, c)['d, e'], {1, 2}", ",", ["a", " f(b, c)['d, e']", " {1, 2}"]),
    ("'a;b';\"c;\\\"\";'''d';e''';f", ";", ["'a;b'", '"c;\\""', "'''d';e'''", "f"]),
    ("f'{d[';']}';rf'{d[';']}';z", ";", ["f'{d[';']}'", "rf'{d[';']}'", "z"]),
    ("é;(名;ü];ß", ";", ["é", "(名;ü]", "ß"]),  # brackets aren't told apart
    ("a];b;[c;d", ";", ["a];b;[c", "d"]),
    ("(a;b", ";", ["(a;b"]),
    ("'a;b", ";", ["'a;b"]),
    (",,a,", ",", ["", "", "a"]),
    ("", ",", [""]),
])
def test_splitting_outside_brackets_and_strings(text, sep, expected):
    assert nf.NonNestedSplit(text, sep) == expected
    assert nf.NonNestedSplit(text.encode(), sep) == [part.encode() for part in expected]
    assert nf.NonNestedSplit(f"é{sep}{text}", sep, 2, strip=True) == ([part.strip() for part in expected] if text else [])


def test_positions_count_characters_in_a_str():
    assert nf.NonNestedFind("é('é')é", "é", 1) == 6 == nf.NonNestedFind("é('é')é", b"\xc3\xa9", last=True)
    assert nf.NonNestedFind("é('é')é".encode(), "é", 2) == 8
    assert nf.FindEndSubscript("é['['][b[c]]") == 6
    assert nf.NonNestedSplit("f'{d['a,b']}',c", ",", 1) == ["'{d['a,b']}'", "c"]  # the prefix before the start counts


@pytest.mark.parametrize("text, expected", [
    ("a.b(c)[d]", ["a", ".b", "(c)", "[d]"]),
    ("(a).b", ["(a)", ".b"]),
    ("  é . 名 ( c , 'd.)' ) ", ["é", ".名", "(c , 'd.)' )"]),
    ("f'{a.b}'.c", ["f'{a.b}'", ".c"]),
    ("", []),
    ("a..b", None),
    ("a.(b)", None),
    ("a.b c", None),
])
def test_trailers(text, expected):
    assert nf.SplitTrailers(text) == expected


@pytest.mark.parametrize("hint, expected", [
    ("int | None", ["int", " None"]),
    ("List|0|[int] | str", ["List|0|[int]", " str"]),
    ("A|0|.B|12| | None", ["A|0|.B|12|", " None"]),  # an index in every part of the name
    ("Literal['a|b']", ["Literal['a|b']"]),
    ("List|0|", ["List|0|"]),
])
def test_union_hints(hint, expected):
    assert nf.SplitUnionTypeHint(hint) == expected


@pytest.mark.parametrize("function, true, false", [
    (nf.IsTupleLiteral, "()|( )|(1,)|(1, 2)", "(1)|((1, 2))|x, y|("),
    (nf.IsDictLiteral, "{}|{ }|{a: 1}|{**d}", "{a, b}|{x[1:2]}|{'a:b'}|{"),
    (nf.IsFloat, "1.5|-1e3|inf|1_0.0", "12|-12||nan|- 1.5|0x10|abc"),
    (nf.IsAtomExpr, "a.b(c + d)[0]|'x'.y()|-1|{}", "a b|a + b|- 1|-a|(a)b"),
    (nf.IsSingleNameToken, "abc|é1|if", "a.b| a|a |1||'a'"),
    (nf.exprops.IsDottedName, "a.b1.c|é.名", ".a|a..b|1a|a b|"),
    (nf.exprops.IsSlotName, "__init__|_____", "____|__init|init__"),
])
def test_what_a_text_is(function, true, false):
    assert [text for text in true.split("|") if not function(text)] == []
    assert [text for text in false.split("|") if function(text)] == []


def test_values_of_literals():
    with warnings.catch_warnings():
        warnings.simplefilter("error")  # "\d" is the user's affair
        assert [nf.ObjectForStringLiteral(text) for text in (r"'a\d'", "'é'", r"r'\n'", "'a' \"b\"", "b'x'", "f'{x}'", "x", "'a'+b")] == \
               ["a\\d", "é", "\\n", "ab", None, None, None, None]
    assert [nf.ObjectForConstantLiteral(text) for text in ("-1", "+2.5", "b'x'", "None", "...")] == [-1, 2.5, b"x", None, ...]
    for text in ("x", "", "--1", "-'a'", "f'{x}'"):
        with pytest.raises(nf.NotAConstant):
            nf.ObjectForConstantLiteral(text)
    assert [nf.AsInt(text, "no") for text in ("7", " 12 ", "1_0", "x", "1.5", "", "9" * 30)] == [7, 12, 10, "no", "no", "no", int("9" * 30)]


def test_token_lists():
    joined = nf.JoinTokens("def f ( a : int = 1 , #c <errortoken>$ * b ) -> x :".split())
    assert joined == b"def f(a: int=1,*b)->x: "
    tokens = ["f", "(", "a", "[", ":", "]", ")", "->", "x", ":"]
    assert (nf.FindNestingEnd(tokens, 1), nf.FindNestingEnd(tokens, 0)) == (6, 0)
    assert (nf.FindNonNestedTokenInList(tokens, ":", 0), nf.FindNonNestedTokenInList(tokens, "a", 0)) == (9, len(tokens))


def test_matching_records_are_found_lazily():
    found = nf.MatchingInfo(":cA|0|;:dA|0|.f|0|;x:c", ":c", ":d")
    assert next(found) == ":cA|0|"
    assert list(found) == [":dA|0|.f|0|"]
    assert list(nf.MatchingInfo("x;y")) == []
    with pytest.raises(TypeError):
        next(nf.MatchingInfo(b"x", ":c"))
