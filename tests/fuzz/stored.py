"""Stored bytes, damaged: a record, a token table or dependencies are read or refused, in no time and little memory."""
import contextlib
import time

from pysource import blockfacts, factspacking, namefacts
from vexabase import location

PIECES = [b"\x00", b"\x3f", b"\x40", b"\x7f", b"\x80", b"\x81", b"\xbf", b"\xc0", b"\xff", b"\x7f" * 9 + b"\xff",
          b"\x7f" * 10 + b"\xc7", b"\x7f" * 10 + b"\xcf", b"\x40" * 10 + b"\xc8", b"\x7f" * 30, b"[", b"|", b"\xc3"]
NAMES = ["", "*", "f|0|", "A|0|.é|12|", "A|1|:", "A|0|[int, 'x.y']", "<def-line-f>|0|", "long" * 100 + "|0|"]
RECORDS = [b"", b":n1;:g2", b":cA|0|(B, metaclass=M)", b":df|3|(a, *b)->'T' :L7", b":fos.path join", ":Zé|x:".encode()]

FILES = {number: location.CreateFromUrl(f"file:/x/{number}.py") for number in (1, 2, 200, 5000)}
IDS = {loc: number for number, loc in FILES.items()}
MODULE = namefacts.NormalizedScope(FILES[1], "")
KEY = blockfacts.CBlockFactsKey(MODULE, ":primary", MODULE)
SECTIONS = ("type_equivs", "_domains", "inst_type_equivs", "_inst_domains")
SERIALIZER = factspacking.CBlockFactsSerializer()


def damaged(data, chance):
    for _ in range(chance.choice((0, 1, 1, 2, 3, 10))):
        a = chance.randrange(len(data) + 1)
        b = a + chance.choice((1, 1, 2, 10, 1000))
        data = chance.choice((
            data[:a] + data[b:],
            data[:a] + data[a:b] * chance.choice((2, 3, 300)) + data[b:] if len(data) < 10_000 else data,
            data[:a] + chance.choice(PIECES) + data[a:],
            data[:a] + chance.choice(PIECES) + data[b:],
            data[:a] + chance.randbytes(1) + data[a + 1:]))
    return data


def sound_bytes(chance):
    """A record, its token table, and dependencies."""
    def some(items):
        return chance.sample(items, chance.randrange(len(items)))

    info, tokens = blockfacts.CBlockFacts(KEY, chance.choice(RECORDS), 5.0, False), factspacking.CPerFileTokens()
    for section in SECTIONS:
        setattr(info, section, {name: b";".join(some(RECORDS)) for name in some(NAMES)})
    scopes = {namefacts.NormalizedScope(chance.choice([*IDS]), name) for name in some(NAMES)}
    imports = frozenset((FILES[1], name, chance.choice([None, *IDS])) for name in some(NAMES))
    return (SERIALIZER.WriteBlockFacts(info, tokens), SERIALIZER.EncodeTokenTable(tokens),
            SERIALIZER.SerializeDepends(FILES[1], 1, scopes, dict.fromkeys(IDS, 1.7e9), imports, IDS.get))


def check(record, table, depends):
    with contextlib.suppress(ValueError), contextlib.redirect_stdout(None):  # it says so when a file is unknown
        SERIALIZER.DeserializeDepends(FILES[1], 1, depends, FILES.get)
    try:
        tokens = SERIALIZER.DecodeTokenTable(table)
    except ValueError:
        return
    if info := SERIALIZER.ReadBlockFacts(KEY, 5.0, False, record, tokens):  # whatever it has become is a sound record
        again = SERIALIZER.ReadBlockFacts(KEY, 5.0, False, SERIALIZER.WriteBlockFacts(info, tokens), tokens)
        assert again.IsEquivalent(info) == blockfacts.kNoChange and again.scope_ibytes == info.scope_ibytes


def attempts(chance, kept):
    while True:
        sound = sound_bytes(chance)
        batch = [[damaged(data, chance) for data in sound] for _ in range(20)]
        (kept / "arguments_of_check.txt").write_text("".join(f"{arguments!r}\n" for arguments in batch))
        for row, arguments in enumerate(batch, 1):
            begin = time.process_time()
            try:
                check(*arguments)
                assert time.process_time() - begin < 10, "it takes too long"
            except Exception as error:
                error.add_note(f"The bytes are those of row {row}")
                raise
        yield len(batch)
