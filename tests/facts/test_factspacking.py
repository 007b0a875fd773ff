"""The bytes of records, token tables and dependencies. They are stored, so they are pinned here."""
import random
import re

import pytest

from pysource import blockfacts, factspacking, namefacts
from references import keeps_no_references
from vexabase import location

A, B, C = (location.CreateFromUrl(f"file:/x/{name}.py") for name in "abc")
IDS = {A: 1, B: 10, C: 9}
FILES = {number: loc for loc, number in IDS.items()}
scope = namefacts.NormalizedScope
KEY = blockfacts.CBlockFactsKey(scope(A, ""), ":primary", scope(A, ""))
NO_SECTIONS = bytes.fromhex("80 80 80 80 80")


@pytest.fixture
def serializer():
    return factspacking.CBlockFactsSerializer()


def facts(own=b"", **sections):
    info = blockfacts.CBlockFacts(KEY, own, 5.0, False)
    for name, section in sections.items():
        setattr(info, name, section)
    return info


def read(serializer, data, tokens):
    return serializer.ReadBlockFacts(KEY, 5.0, False, data, tokens)


def test_texts_are_cut_into_tokens_whose_ids_stay(serializer):
    tokens = factspacking.CPerFileTokens()
    table = [("", "81"), ("|0|", "93"), ("x.y", "F2 84 F5"), ("f(a, b)", "F6 88 F8 8A 82 FA 87"), (":C", "95"),
             (":Z", "FD"), ("a:", "F8 AF"), ("10", "FF"), ("7", "ED"), ("|12|", "41 C2"), ("|x", "42 C2 F3"),
             ("a|1|b", "F8 44 C2 FB"), (":é", "46 C2 49 C2"), ("|10", "42 C2 FF"), ("::", "4B C2")]
    for text, expected in table * 2:
        data = serializer.WriteBlockFacts(facts(text.encode()), tokens)
        assert data == bytes.fromhex(expected) + NO_SECTIONS, text
        assert read(serializer, data, tokens).scope_ibytes == text.encode()


def varint(value):
    if value < 128:
        return bytes([128 + value])
    groups = [value >> shift & 63 for shift in range(0, value.bit_length(), 6)]
    return bytes([64 + group for group in groups[:-1]] + [192 + groups[-1]])


def test_a_text_is_cut_alike_wherever_it_lies_and_whatever_stands_beside_it(serializer):
    """Many texts are cut and joined at once, in blocks: no token may reach into a neighbour, or break at a block's end."""
    token = re.compile(rb"[ (),.;\[\]]|\|[0-9]+\||\||:.?|[^ (),.;\[\]|:]+", re.DOTALL)
    pieces = [*" (),.;[]::::||||001\0é", "|0|", "|12|", ":g", "a" * 7, "b" * 15, "7" * 70]
    chance, ids = random.Random(0), dict(factspacking._ALPHA_ID)

    def some_text(most):
        return "".join(chance.choice([*pieces, f"w{chance.randrange(10**6)}"]) for _ in range(chance.randrange(most)))

    def expected(text):
        references = [2 * ids.setdefault(found, len(ids)) for found in token.findall(text) or [b""]]
        return b"".join(map(varint, [*references[:-1], references[-1] + 1]))

    tokens, stored = factspacking.CPerFileTokens(), []
    for most in [4, 40] * 200 + [3000] * 10:
        names = {some_text(6): some_text(most).encode() for _ in range(8)}
        data = serializer.WriteBlockFacts(facts(type_equivs=names), tokens)
        texts = [text for name in sorted(names) for text in (name.encode(), names[name])]
        assert data == b"\x81" + varint(len(names)) + b"".join(map(expected, texts)) + NO_SECTIONS[1:], names
        stored.append((data, names))
    tokens = serializer.DecodeTokenTable(serializer.EncodeTokenTable(tokens))
    assert tokens.TokenList() == list(ids) and len(ids) > 2048  # so some references have three bytes
    for data, names in stored:
        assert read(serializer, data, tokens).type_equivs == names
        assert read(serializer, data[:chance.randrange(len(data))], tokens) is None


def test_the_same_bytes_mean_another_text_with_another_table(serializer):
    for word in (b"x", b"y", b".", b""):  # even one that has a static id as well
        tokens = serializer.DecodeTokenTable(b"\x81" + varint(len(word)) + word)
        assert read(serializer, b"\x96\xf3" + NO_SECTIONS, tokens).scope_ibytes == b":g" + word
        assert serializer.WriteBlockFacts(facts(b"."), tokens) == b"\x85" + NO_SECTIONS


def test_the_order_of_names_leaves_no_trace(serializer):
    names = {"é": b":n1", "b": b"x", "B": b"", "a.b": b"y;z"}
    written = []
    for section in (names, dict(reversed(names.items()))):
        tokens = factspacking.CPerFileTokens()
        data = serializer.WriteBlockFacts(facts(type_equivs=section, _domains={}, _inst_domains=section), tokens)
        written.append((data, serializer.EncodeTokenTable(tokens)))
    assert written[0] == written[1]
    back = read(serializer, data + b"ignored", serializer.DecodeTokenTable(written[0][1]))
    assert (back.type_equivs, back._domains, back.inst_type_equivs, back._inst_domains) == (names, None, None, names)


def test_a_table_keeps_the_dictionary_that_it_is_given(serializer):
    given = {b"x": 57}
    tokens = factspacking.CPerFileTokens(given)
    assert (tokens.fTokens is given, tokens.NeedsWrite(), tokens.TokenList()[57:]) == (True, False, [b"x"])
    serializer.WriteBlockFacts(facts(b"x.y"), tokens)
    assert (given, tokens.NeedsWrite(), tokens.TokenList()[57:]) == ({b"x": 57, b"y": 58}, True, [b"x", b"y"])
    assert serializer.EncodeTokenTable(tokens) == b"\x82\x81x\x81y"
    with pytest.raises(TypeError):
        serializer.EncodeTokenTable(factspacking.CPerFileTokens({"x": 57}))


@pytest.mark.parametrize("data, complaint", [
    (b"\x82\x81x", "varint past end of data"),
    (b"\x40\x80", "varint past end of data"),  # only a byte from 0xC0 ends a long one
    (b"\x10", "invalid varint byte"),
    (b"\x81\x82x", "token text past end of data"),
    (b"\x81" + b"\x7f" * 10 + b"\xc7x", "token text past end of data"),
    (b"\x40" * 11 + b"\xc0", "too long"),
    (b"\x82\x81x\x81x", "twice"),
    (b"\x82" + (b"\x94" + b"x" * 20) * 2, "twice"),
])
def test_a_damaged_table_is_refused(serializer, data, complaint):
    with pytest.raises(ValueError, match=complaint):
        serializer.DecodeTokenTable(data)


def test_few_bytes_cannot_ask_for_much_memory(serializer):
    long_token = b"\x40\x40\x40\xc4" + b"x" * (2**20 - 3) + b"|0|"
    tokens = serializer.DecodeTokenTable(b"\x81" + long_token)
    assert read(serializer, b"\xf2" * 100_000 + b"\xf3" + NO_SECTIONS, tokens) is None
    one_file, many = b"\x81" + long_token + b"\x81\x81\x80", b"\x40\x40\xd0"
    for names in (b"\x81" + b"\x80" * 100_000 + b"\x81", many + b"\x81" * 2**16):
        with pytest.raises(ValueError, match="too long"):
            serializer.DeserializeDepends(A, 1, one_file + names + b"\x80", FILES.get)


def test_a_failed_write_leaves_nothing_for_the_next(serializer):
    with pytest.raises(TypeError):
        serializer.WriteBlockFacts(facts(b"x", type_equivs={"a": 5}), factspacking.CPerFileTokens())
    with pytest.raises(KeyError):
        serializer.SerializeDepends(A, 1, {scope(A, "f|0|")}, None, frozenset({(A, "b", B)}), {}.__getitem__)
    assert serializer.SerializeDepends(A, 1, set(), None, None, None) == b"\x80\x80\x80"


def test_dependencies_name_files_by_their_ids(serializer):
    scopes = {scope(B, "b|0|.c|0|"), scope(B, ""), scope(C, "c|0|")}
    imports = frozenset({(A, "c|0|.", None)})
    data = serializer.SerializeDepends(A, 1, scopes, {B: 5e-324}, imports, IDS.get)
    assert data == (b"\x84\x84c|0|\x80\x84b|0|\x81."  # tokens
                    b"\x82" b"\x89\x80\x81\x81" b"\x8a\x81\x82\x83\x84\x86\x81"  # files
                    b"\x81" b"\x81\x80\x87\x80")  # imports
    for form in (list, tuple, iter):
        assert serializer.SerializeDepends(A, 1, form(scopes), {B: 5e-324}, imports, IDS.get) == data
    assert serializer.DeserializeDepends(A, 1, data, FILES.get) == (scopes, {B: 5e-324, C: 0.0}, imports)
    assert serializer.SerializeDepends(A, 1, None, {B: 5.0}, frozenset(), None) == b""
    assert serializer.DeserializeDepends(A, 1, b"", None) == (None, None, None)
    for damaged in (data[:-1], data.replace(b"c|0|", b"?   ")):
        with pytest.raises(ValueError):
            serializer.DeserializeDepends(A, 1, damaged, FILES.get)


def test_too_many_scopes_become_their_files(serializer):
    def stored(scopes):
        data = serializer.SerializeDepends(A, 1, scopes, {A: 2.0, B: 3.0}, None, IDS.get)
        return serializer.DeserializeDepends(A, 1, data, None, FILES)[:2]

    scopes = {scope(loc, f"f{i}|0|") for loc in (A, B) for i in range(32)}
    assert stored(scopes | {scope(location.CreateFromUrl("vexa:other"), "")}) == (scopes, {B: 3.0})
    assert stored(scopes | {scope(B, "")}) == ({scope(A, "*"), scope(B, "*")}, {B: 3.0})


def test_a_file_that_is_unknown_costs_only_its_own_entries(serializer, capsys):
    scopes, imports = {scope(B, "f|0|"), scope(C, "g|0|")}, frozenset({(C, "b", B), (A, "c", C)})
    data = serializer.SerializeDepends(A, 1, scopes, {B: 3.0}, imports, IDS.get)
    assert serializer.DeserializeDepends(A, 1, data, {10: B}.get) == ({scope(B, "f|0|")}, {B: 3.0}, {(A, "c", None)})
    assert capsys.readouterr().out.splitlines() == ["The loc is None when Deserializing seen scopes: 9",
                                                    "The loc is None when Deserializing resolved imports: 9"]


def test_encoded_dependencies_are_remembered_within_bounds(serializer):
    def encoded(mtime, ids=IDS):
        return serializer.SerializeDepends(A, 1, {scope(B, "")}, {B: mtime}, None, ids.get)

    first = encoded(2.0)
    assert encoded(2.0, {B: 77}) is first
    serializer.ClearDependsCache()
    assert encoded(2.0, {B: 77}) != first
    for mtime in range(10_000):
        encoded(float(mtime))
    assert len(serializer._fDependsCache) < 5000


def test_no_references_are_kept(serializer):
    def both_ways():
        tokens = factspacking.CPerFileTokens()
        data = serializer.WriteBlockFacts(facts(b"x.y", type_equivs={"a": b"b", "c.d": b":n1"}), tokens)
        tokens = serializer.DecodeTokenTable(serializer.EncodeTokenTable(tokens))
        read(serializer, data, tokens), read(serializer, data[:-2], tokens), tokens.fTokens, tokens.TokenList()
        data = serializer.SerializeDepends(A, 1, {scope(B, "f|0|")}, {B: 3.0}, frozenset({(A, "b", B)}), IDS.get)
        serializer.DeserializeDepends(A, 1, data, FILES.get)
        serializer.ClearDependsCache()

    keeps_no_references(both_ways)
