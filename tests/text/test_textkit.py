import pickle

import pytest
from pysource import textkit
from references import keeps_no_references

TEXT = "aé€🎉b"
UTF8 = TEXT.encode()


class Str(str):
    pass


@pytest.mark.parametrize("start, end", [(0, 99), (1, 3), (-2, 99), (-99, 2), (3, 1), (2, -1), (-2**63, 2**63 - 1)])
def test_ranges_are_slices(start, end):
    for text in (TEXT, "ascii", ""):
        data = text.encode()
        assert textkit.AsStr(text, start, end) == textkit.AsUnicode(text, start, end) == text[start:end]
        assert textkit.AsStr(data, start, end) == data[start:end].decode(errors="replace")
        assert textkit.AsUtf8(text, start, end) == text[start:end].encode()
        assert textkit.AsUtf8(data, start, end) == data[start:end]
        assert textkit.Utf8Len(text, start, end) == len(text[start:end].encode())
        assert textkit.CharLen(text, start, end) == len(text[start:end])


def test_a_whole_text_is_the_same_object():
    text, data = "".join(TEXT), bytes(bytearray(UTF8))
    assert textkit.AsStr(text) is text and textkit.AsUtf8(data) is data
    assert textkit.AsStr(None) is textkit.AsStr(5) is None
    assert textkit.Intern("".join(["in", "tern"])) is textkit.Intern("".join(["inte", "rn"]))


def test_joining():
    assert textkit.Utf8Concat5("é", None, b"\0\xff", "", "x" * 200) == b"\xc3\xa9\0\xff" + b"x" * 200
    assert textkit.Utf8Concat2(None, None) == b""
    assert textkit.GetUtf8Ptr("é\0b") == b"\xc3\xa9"  # a C string


@pytest.mark.parametrize("call, error, text", [
    (lambda: textkit.AsStr(Str("a")), TypeError, "Expected str, got Str"),
    (lambda: textkit.AsUnicode(5), ValueError, "Not a bytes or unicode instance"),
    (lambda: textkit.AsUtf8(5), ValueError, "Not bytes or unicode: 5"),
    (lambda: textkit.AsUtf8("\ud800"), UnicodeEncodeError, "surrogates"),
    (lambda: textkit.Utf8Len("a\ud800", 0, 1), UnicodeEncodeError, "surrogates"),
    (lambda: textkit.Utf8Len(None), TypeError, "object of type 'NoneType' has no len()"),
    (lambda: textkit.Utf8Concat2("a", bytearray(b"b")), TypeError, "bad argument type for built-in operation"),
    (lambda: textkit.IsIdentifierChar(2**70, False), OverflowError, "value too large to convert to Py_UCS4"),
    (lambda: textkit.IntegerForStr("1 "), ValueError, "Invalid integer"),
    (lambda: textkit.IntegerForBytes("1"), TypeError, "Argument 'b' has incorrect type (expected bytes, got str)"),
    (lambda: textkit.OrdAt("a", 1), IndexError, "string index out of range"),
    (lambda: textkit.BytesFindByte(b"", 0), ValueError, "Invalid start"),
])
def test_refusals(call, error, text):
    with pytest.raises(error) as raised:
        call()
    assert text in str(raised.value)


@pytest.mark.parametrize("call, args", [
    ("AsStrFromPtr", (0, 4)), ("AsUtf8FromPtr", (-1, 2)), ("IntegerForUtf8Ptr", (0, 4)), ("PtrFindByte", (4, 0, 0)),
    ("AdjustUtf8Pos", (0, 1, 4)), ("AdjustUtf8Pos", (-2, 1, 3)), ("AdjustUtf8Pos", (4, -1, 3)),
    ("Ucs4CharAtUtf8Pos", (0, 4)), ("Ucs4CharAtUtf8Pos", (-1, 3)), ("IsSpaceAtUtf8Pos", (-1, 3)),
    ("IsIdentifierCharAtUtf8Pos", (3, 9, True)),
])
def test_python_can_not_reach_beyond_a_buffer(call, args):
    with pytest.raises(ValueError):
        getattr(textkit, call)(b"123", *args)


def test_integers():
    for value in (0, -1, 42, 2**63 - 1, -2**63):
        assert textkit.BytesForInteger(value) == str(value).encode()
        assert textkit.IntegerForBytes(textkit.BytesForInteger(value)) == value
    assert textkit.IntegerForStr("é=-42;", 2, -1) == -42
    assert textkit.IntegerForBytes(b"+") == textkit.IntegerForBytes(b"12", 2) == 0
    assert textkit.IntegerForBytes(str(2**64 + 5).encode()) == 5  # wraps


def test_positions_in_utf8():
    starts = [i for i, byte in enumerate(UTF8) if textkit.IsUtf8LeadByte(byte)]
    size = len(UTF8)
    assert starts == [0, 1, 3, 6, 10]
    for pos in range(size):
        char = sum(start <= pos for start in starts) - 1
        for diff in range(-6, 7):
            expected = -1 if char + diff < 0 else [*starts, *[size] * 9][char + diff]
            assert textkit.AdjustUtf8Pos(UTF8, pos, diff, size) == expected
        assert textkit.CharOffsetForUtf8Offset(TEXT, pos) == textkit.CharLen(UTF8, 0, pos) == sum(s < pos for s in starts)
        assert textkit.Ucs4CharAtUtf8Pos(UTF8, pos, size) == (TEXT[char] if pos in starts else "\ufffd")
    assert [textkit.AdjustUtf8Pos(UTF8, *at, size) for at in ((size, 1), (-1, -1), (-1, 1))] == [size + 1, -2, 0]
    assert (textkit.CharLen(UTF8 * 1000), textkit.CharLen(b"\x80" * 1000)) == (5000, 0)


def test_characters():
    for char, first, later in (("_", 1, 1), ("1", 0, 1), ("é", 1, 1), ("\u0301", 0, 0), ("²", 0, 1), ("-", 0, 0)):
        assert (textkit.IsIdentifierChar(char, True), textkit.IsIdentifierChar(ord(char), False)) == (first, later)
    for text, tests in (("7.", (1, 1, 0)), ("é.", (1, 0, 0)), ("\xa0.", (0, 0, 1)), ("\x1c.", (0, 0, 0)), ("é", (0, 0, 0))):
        data = text.encode()
        assert tuple(test(data, 0, len(data)) for test in
                     (textkit.IsAlnumAtUtf8Pos, textkit.IsDigitAtUtf8Pos, textkit.IsSpaceAtUtf8Pos)) == tests


def test_text_positions():
    record = textkit.TextPosInfo(2, 5, 7)
    copy = pickle.loads(pickle.dumps(record))
    assert copy.Advance("a\r\n\r\n\v€🎉") == 8
    assert repr(copy) == "TextPosInfo(lineno=4, char_col=3, utf8_col=8)"
    assert copy.Advance("\r") + copy.Advance("\n") == 2 and copy.lineno == 6
    assert repr(record) == "TextPosInfo(lineno=2, char_col=5, utf8_col=7)"


def test_no_reference_is_kept():
    def work():
        textkit.AsStr(b"ab", 1), textkit.AsUtf8(TEXT, 1), textkit.Utf8Concat3("a", b"b", None), textkit.Intern("a" * 9)
        textkit.TextPosInfo().Copy().Advance("a"), textkit.AsStr(s="a", end=0)
        for bad in (5, "\ud800", Str("a")):
            with pytest.raises((TypeError, ValueError)):
                textkit.AsUtf8(bad)
    keeps_no_references(work)
