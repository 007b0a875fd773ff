import pytest
from pysource import octetstream
from references import keeps_no_references


def encoded(value):
    stream = octetstream.CWritableOctetStream()
    stream.WriteEncodedInt(value)
    return stream.ToBytes()


def reader(text):
    made = octetstream.CEncodedOctetStreamReader()
    made.InitWithBytes(text)
    return made


def test_writing_beyond_the_storage_in_the_object():
    stream, expected = octetstream.CWritableOctetStream(), b""
    for piece in ("é" * 2047, 0xE9, b"\0" * 5000, None, 12, "", b"x" * 4096):
        if isinstance(piece, int) and piece > 12:
            stream.WriteSingleByte(piece)
            expected += bytes([piece])
        else:
            stream.WriteObject(piece)
            expected += piece if isinstance(piece, bytes) else str(piece).encode()
        assert stream.ToBytes() == expected
    assert stream.ToBytesWithTail(stream) == expected * 2
    stream.Reset()
    assert stream.ToBytes() == b""


def test_the_pool_gives_the_last_one_back():
    first, second = octetstream.ObtainWritableOctetStream(), octetstream.ObtainWritableOctetStream()
    first.WriteStr("a")
    octetstream.ReleaseWritableOctetStream(second)
    octetstream.ReleaseWritableOctetStream(first)
    again = octetstream.ObtainWritableOctetStream()
    assert again is first and again.ToBytes() == b""


def test_integers():
    for value, code in {0: "80", 64: "c0", 127: "ff", 128: "40c2", 300: "6cc4", 4095: "7fff", 4096: "4040c1",
                        2**64 - 2: "7e" + "7f" * 9 + "cf"}.items():
        assert encoded(value).hex() == code
        assert reader(b"\x80" + encoded(value)).ReadInt() == value


def test_tokens_and_dictionaries():
    one = reader(b"\x82\x82ab\x80" + b"\x81" b"\x80\x81" b"\x83" b"\x82" b"\x80\x81\x83" b"\x83\x81" b"raw")
    single = one.ReadTokenizedBytes()
    assert [single, one.ReadTokenizedBytes(), one.ReadTokenizedBytes()] == [b"ab", b"abab", b""]
    into = {"x": 1}
    assert one.ReadStrDictInto(into, str_keys=True) is into == {"x": 1, "abab": b"", "": b"ab"}
    assert into[""] is single  # the table's own object
    assert one.ReadBytes(3) == b"raw"


@pytest.mark.parametrize("text, read, message", [
    (b"\x80", "ReadInt", "buffer too short in ReadInt"),
    (b"\x80\x40", "ReadInt", "buffer too short in ReadInt"),
    (b"\x80" + b"\x40" * 11 + b"\xc1", "ReadInt", "integer too large in ReadInt"),
    (b"\x80" + encoded(2**64 - 1), "ReadInt", "integer too large in ReadInt"),
    (b"\x81\x81a" + encoded(2**63), "ReadTokenizedBytes", f"Bad token reference: = {2**62}, token list len = 1"),
    (b"\x81\x81a\x80" + encoded(4), "ReadTokenizedBytes", "Bad token reference: = 2, token list len = 1"),
])
def test_damaged_data(text, read, message):
    with pytest.raises(ValueError, match=message):
        getattr(reader(text), read)()


def test_lengths_beyond_the_data():
    one = reader(b"\x80abc")
    for length in (4, 2**63, 2**64 - 1):
        with pytest.raises(ValueError, match="buffer too short in ReadBytes"):
            one.ReadBytes(length)
    assert one.ReadBytes(3) == b"abc" and one.ReadBytes(0) == b""
    with pytest.raises(ValueError):
        reader(encoded(2**60) + b"\x80")
    with pytest.raises(ValueError):
        octetstream.CWritableOctetStream().WriteCharPtrAndLen(b"abc", 4)


def test_no_reference_is_kept():
    one = octetstream.CEncodedOctetStreamReader()

    def work():
        one.InitWithBytes(b"\x81\x82ab\x81\x80\x81\x81\x80")
        assert one.ReadStrDictInto({}, True) == {"abab": b"ab"}
        with pytest.raises(ValueError):
            one.ReadTokenizedBytes()
        stream = octetstream.ObtainWritableOctetStream()
        stream.WriteObject([1])
        octetstream.ReleaseWritableOctetStream(stream)
    keeps_no_references(work)
