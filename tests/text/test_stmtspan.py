"""Logical lines: which physical lines make one, what statement it is, and the expressions embedded in it."""
import copy
import io
import pickle

import pytest
from references import keeps_no_references

from pysource import codelexer, stmtspan


def read(text, *limits):
    """All lines, read as the editor does: nothing that goes wrong is hidden."""
    data = text.encode() if isinstance(text, str) else text
    return stmtspan.CreateStmtSpanParser().GetStmtSpanList(io.BytesIO(data).readline, *limits)


def single(text, *limits):
    line, = read(text, *limits)
    return line


def embedded(text, kind):
    return [" ".join(line.fToks) for line in single(text).GetExpLogicals() if line.fType == kind]


def fields(text):
    return embedded(text, stmtspan.kFstringFieldExp)


def hints(text):
    return embedded(text, stmtspan.kStringifiedTypeHint)


# ---- which physical lines make a logical line

@pytest.mark.parametrize("text, expected", [
    ("", []),
    ("a\n\n  # c\nb", ["a\n", "  # c\n", "b"]),
    ("a = [\n\n# c\n]\nb\n", ["a = [\n\n# c\n]\n", "b\n"]),
    ("a \\\n+ 2\nb \\\n\ny\n", ["a \\\n+ 2\n", "b \\\n\n", "y\n"]),
    ("a = '''\n\n'''\nb = f'''{\nc}\n'''\n", ["a = '''\n\n'''\n", "b = f'''{\nc}\n'''\n"]),
    ("a = 'b\\\nc'\nd = 'e\nf\r\n", ["a = 'b\\\nc'\n", "d = 'e\n", "f\r\n"]),
    # a statement within open brackets
    ("x = (1,\ndef f():\n", ["x = (1,\n", "def f():\n"]),
    ("f(a,\n@d\nclass C: pass\n", ["f(a,\n", "@d\n", "class C: pass\n"]),
    # no statement: the keyword belongs to an expression, the "@" is an operator, the text is that of an f-string
    ("x = [a\nfor a in b\nif a]\ny = (a\nif b\nelse c)\n", ["x = [a\nfor a in b\nif a]\n", "y = (a\nif b\nelse c)\n"]),
    ("x = (a\n  @ b)\n", ["x = (a\n  @ b)\n"]),
    ("x = a \\\n  @b\n", ["x = a \\\n  @b\n"]),
    ("css = f'''\n@media {x}\nimport\n'''\ny = 1\n", ["css = f'''\n@media {x}\nimport\n'''\n", "y = 1\n"]),
    # an f-string being typed: its text and format specs end with the row unless the line break is escaped; its fields are code
    ("f(f'a\nb\n", ["f(f'a\n", "b\n"]),
    ("f'{a:%H:{b:>\r\n(c\n)", ["f'{a:%H:{b:>\r\n", "(c\n)"]),
    ("f'a\\\nb{c:\\\n}'\nd\n", ["f'a\\\nb{c:\\\n}'\n", "d\n"]),
    ("f'''{a:\n}'''\nb\n", ["f'''{a:\n}'''\n", "b\n"]),
    ("f(f'{a.\nb\nreturn c\n", ["f(f'{a.\nb\n", "return c\n"]),
    ("f'''{a.\nb\nif c:\n'''d'''\n", ["f'''{a.\nb\n", "if c:\n", "'''d'''\n"]),
    ("f'''{a.\nb: int = 3\n'''d'''\n", ["f'''{a.\n", "b: int = 3\n", "'''d'''\n"]),
    ("f'''{\na:%H\n%M}'''\nb\n", ["f'''{\na:%H\n%M}'''\n", "b\n"]),
])
def test_logical_lines(text, expected):
    lines = read(text)
    assert [line.fLineText for line in lines] == expected
    assert [line.fLineText for line in stmtspan.LogicalsForText(text)] == expected


@pytest.mark.parametrize("line", [
    'f"""{"""\n',
    'f(f"""{a} {b.\nfrom users {c}\ntotal: 3\n""",\n  d)\n',
    'x = [f"""{a.b(c["\nimport\n""" for a in b]\r\n',
    "t'''{a # it's\n\"\"\" it's } {\n\\''' {c\n\\\\''' \\\n  + d\n",
    "Rf'''{a:{f'{b\nif c\n''' + f'''{d\nreturn\n'''\n",
    # closed, with such quotes in a field
    'f"""{"""a\nimport\n""" + \'"""\'}"""\n',
])
def test_a_triple_quoted_fstring_reaches_to_its_quotes_while_a_field_is_typed(line):
    assert [found.fLineText for found in read(line + "a\n")] == [line, "a\n"]


@pytest.mark.parametrize("below", [
    ['def f():\n', '  """\n  A\n  """\n'], ['import a\n', 'x = rf"""\na\n"""\n'], ['import a\n', 'f("""a\n""")\n'], ['return a\n'],
])
def test_one_without_closing_quotes_ends_before_the_next_statement(below):
    assert [line.fLineText for line in read("".join(['x = f"""{a.\n', *below]))] == ['x = f"""{a.\n', *below]


def test_line_numbers_indentation_and_positions():
    lines = read("if a:\n\t  b = (c,\n é, d)\n", 10)
    assert [(line.fFirstLine, line.fLineCount, line.fIndentLevel) for line in lines] == [(10, 1, 0), (11, 2, 10)]
    assert (lines[1].fTabsInIndent, lines[1].fSpacesInIndent) == (1, 1)
    assert lines[1].fTokens[-4:] == (("é", (1, 1)), (",", (1, 3)), ("d", (1, 5)), (")", (1, 6)))
    assert [line.fFirstLine for line in read("a = (\n1)\nb\nc\n", 5, 3)] == [5, 7]
    with pytest.raises(OverflowError, match="value too large to convert to int32_t"):
        read("a\n", 2**31)


def test_the_input_ends_within_a_line():
    for text, last, kind in (("x = '''ab\ncd", "<errortoken> '''ab\ncd", codelexer.kTokenId_STRING),
                             ("x = (\n", "(", codelexer.kTokenId_LPAR)):
        line = single(text)
        assert (line.fIncomplete, line.fToks[-1], line.fTokTypes[-1]) == (1, last, kind)


def test_what_the_callback_may_give():
    parser = stmtspan.CreateStmtSpanParser()
    for result, error in ((None, "must return a bytes"), ("a", "Expected bytes, got str")):
        with pytest.raises(TypeError, match=error):
            parser.GetStmtSpanList(lambda result=result: result)
    with pytest.raises(ValueError, match="Binary data encountered at lineno 1 "):
        read(b"a\n\0\n")
    assert stmtspan.LogicalsForText("a\n\0\n") == []
    with pytest.raises(UnicodeDecodeError):
        read(b"\xff\n")


# ---- statement types

@pytest.mark.parametrize("kind, texts", [
    (stmtspan.kFunctionDef, ["async def f(x):", "def \\\n f(): pass"]),
    (stmtspan.kClassDef, ["class f[T](B): pass"]),
    (stmtspan.kAssignment, ["a[i] = 2", "x: int = 1", "type = 3", "match = lambda m: m", "print_ = 1"]),
    (stmtspan.kTypeStatement, ["type X[T] = int"]),
    (stmtspan.kMatch, ["match (a, b):"]),
    (stmtspan.kFromImport, ["from a import b", "lazy from a import b"]),
    (stmtspan.kStringExpression, ["'a' rb'b'"]),
    (stmtspan.kComment, ["# def f():"]),
    (stmtspan.kUnknown, ["f(a=1)", "x += 1", "match(x)", "('a')", "def async(x):", "await x"]),
])
def test_statement_types(kind, texts):
    for text in texts:
        line = single(text + "\n")
        assert (line.fType, line.fLocalScopeName) == (kind, "f" if stmtspan.IsScopeStartLogical(line) else None), text


# ---- embedded expressions

@pytest.mark.parametrize("text, expected", [
    ("print(f'a{x!r:>{w}.{p}}{y=}{{z}}')", ["x", "w", "p", "y"]),
    ("print(f'→ {f\"{a}é\"}', f'🎉 {f\"é{n}\"}')", ["f\"{a}é\"", "a", "f\"é{n}\"", "n"]),
    ("print(f'{n?}           é')", ["n <errortoken> ?"]),
    (r"print(f'\N{EM DASH}{x:=10}')", ["x"]),
    ("f'{}'", [""]),
])
def test_fstring_fields(text, expected):
    assert fields(text + "\n") == expected


def test_an_fstring_is_one_token_and_its_fields_stand_where_they_do_in_the_source():
    line = single("x = f'''é{\n  a +\n  b:>3}'''\n", 7)
    assert line.fToks == ("x", "=", "f'''é{\n  a +\n  b:>3}'''")
    field, = line.GetExpLogicals()
    assert (field.fFirstLine, field.fFirstCol, field.fLineCount, field.fPositions, field.fEndPosition, field.fLineText) == (
        7, 11, 3, ((1, 2), (1, 4), (2, 2)), (2, 3), "\n  a +\n  b")
    assert single("x = f'{a\n").fToks[-1] == "<errortoken> f'{a\n"


def test_lines_that_end_in_cr_cr_lf():
    line = single("x = (1,\r\r\n  f'é{b}é', 2)\r\r\n")
    assert line.fToks[5] == "f'é{b}é'"
    assert fields("x = (1,\r\r\n  f'é{b}é', 2)\r\r\n") == ["b"]


@pytest.mark.parametrize("text, expected", [
    ("x: List['A'] | 'B' = 'C'", ["A", "B"]),
    ("def f(a: 'A', b: 'B' = 'd') -> Dict['C', 'D']: return ['x']", ["A", "B", "C", "D"]),
    ("def f(a: int, b=('x y', 'z')): pass", []),
    ("class C[T: ('A', 'B')](Base['x']): pass", ["A", "B"]),
    ("type X[T: list['A']] = 'B'", ["A", "B"]),
    ("x: Literal['a'] | Annotated['A', 'm']", ["A"]),
    ("d = {'a': 'b', **{c: 'd'}}", []),
    ("x: 'List['  # c", ["List ["]),
    ("x: ('List['  # c\n    'int]')", ["List [ int ]"]),
    ("x: 'A' f'{b}'", ["A"]),
    ("x: 'Fo", ["Fo"]),
])
def test_strings_that_are_type_hints(text, expected):
    assert hints(text + "\n" * (text[-1] != "o")) == expected


def test_hints_stand_where_they_do_in_the_source():
    line, = single("x: ('Dict['\n  'é,' '''\n T]''')\n", 3).GetExpLogicals()
    assert (line.fFirstLine, line.fFirstCol, line.fLineText) == (3, 5, "     Dict[\n  é,   \n T]")
    assert dict(line.fTokens) == {"Dict": (0, 5), "[": (0, 9), "é": (1, 2), ",": (1, 4), "T": (2, 1), "]": (2, 2)}
    line, = single("x: '''List[  # c\n int]'''\n").GetExpLogicals()
    assert line.fPositions == ((0, 6), (0, 10), (1, 1), (1, 4))
    text = "a = []  # type: List[int]  # note\n"
    line, = single(text).GetExpLogicals()
    assert (line.fType, line.fToks, line.fPositions[0]) == (stmtspan.kCommentedTypeHint, ("List", "[", "int", "]"), (0, 16))


def test_deeply_nested_fstrings():
    depth = 100  # would never end if each level were reached through all those around it
    line = single("x = (" + "f'{" * depth + "a" + "}'" * depth + ")\n")
    line.SetScopeName("f|0|")
    copied = pickle.loads(pickle.dumps(copy.deepcopy(line)))
    assert {item.fScopeName for item in copied.GetExpLogicals()} == {"f|0|"}
    outer, *inner = copied.GetExpLogicals()
    assert len(inner) == depth - 1 and all(map(lambda a, b: a is b, inner, outer.GetExpLogicals()))


def test_embedded_expressions_by_place():
    line = single("f(f'{a}',\n  f'{b + 1}')\n", 10)
    assert [item.fToks for item in line.GetExpLogicals(11)] == [("b", "+", "1")]
    assert [len(line.GetExpLogicals(11, col)) for col in (4, 5, 10, 11)] == [0, 1, 1, 0]
    with pytest.raises(ValueError):
        line.GetExpLogicals(col=3)


# ---- lines made by hand

def test_copies_share_what_cannot_change():
    line = single("def f(a): return g(f'{b}')\n")
    line.AppendTypeEquiv("x", b":c")
    line.SetParsed(True)
    other = line.Copy()
    other.AppendTypeEquiv("y", b":c")
    assert (line.fTypeEquivs, len(other.fTypeEquivs), other.fParsed) == ([("x", b":c")], 2, 1)
    assert other.fToks is line.fToks and other.GetExpLogicals()[0] is not line.GetExpLogicals()[0]


def test_lines_of_given_tokens():
    toks = [b"def", b"f", b"(", b")", b":"]
    data = (0, 3, 1, toks, [1, 1, 7, 8, 11], [(0, 0), (0, 4), (0, 5), (0, 6), (0, 7)], False, False, False, "def f():\n")
    line = stmtspan.CreateLogical(*data)
    assert (line.fType, line.fLocalScopeName, line.fToks) == ("function definition", "f", ("def", "f", "(", ")", ":"))
    assert toks[0] == b"def"
    assert stmtspan.CreateLogical(*data, local_scope=None).fLocalScopeName is None
    builder = stmtspan._ObtainStmtSpanBuilder()
    for wrong in ([1], [None]):
        with pytest.raises(TypeError):
            stmtspan.CreateLogical(*data[:3], wrong, *data[4:])
    stmtspan._ReleaseStmtSpanBuilder(builder)
    assert stmtspan._ObtainStmtSpanBuilder() is builder


def test_a_builder_released_twice_makes_one_line_at_a_time():
    builder, text = stmtspan._CStmtSpanBuilder(), "x = f'{a:{b}}'\n"
    for _ in range(3):
        stmtspan._ReleaseStmtSpanBuilder(builder)
    assert fields(text) == ["a", "b"]
    for seen in (builder, pickle.loads(pickle.dumps(builder))):
        assert (seen.fToks, seen.fOrigToks[2:4]) == (["x", "=", "f'{a:{b}}'"], ["f'", "{"])
        assert (seen.fListOfBytesForLineText, len(seen._fExpLogicals)) == ([text.encode()], 2)


def test_a_record_of_expressions_that_was_never_filled():
    record = stmtspan._CEmbeddedExpInfo.__new__(stmtspan._CEmbeddedExpInfo)
    line = stmtspan.CStmtSpan(0, 0, 1, ["a"], [1], [(0, 0)], False, False, False, "a", embedded_exp_info=record)
    line.SetScopeName("f")
    assert (line.GetExpLogicals(), line.GetExpLogicals(0, 0)) == ((), ())


def test_words_are_counted():
    line, counts = single("x: 'A' = s.up(f'hi {x}')  # see\n"), ({}, {}, {})
    line.UpdateWordDicts(2, *counts)
    assert counts == ({"x": 4, "A": 2, "s": 2, "up": 2}, {"A": 2, "hi": 2}, {"see": 2})
    line.UpdateWordDicts(-2, *counts)
    assert counts == ({}, {}, {})
    assert single("x = '''ab é_1")._GetWords(True) == (["x"], ["ab", "é_1"], [])


def test_no_references_stay_behind():
    text = "def f(a: 'List[' 'A]') -> 'B': return f'{a!r:>{b + f\"{c}\"}}'  # type: ignore\nx = (1,\nclass C: pass\ny = f'{z"

    def work():
        for line in read(text):
            line.AppendTypeEquiv("x", b":c")
            line.SetScopeName("f")
            line.Copy().UpdateWordDicts(1, {}, {}, {})
            line.GetExpLogicals(0, 3)
        for wrong in (b"a\n\0", b"\xff"):
            with pytest.raises(ValueError):
                read(wrong)
    keeps_no_references(work)
