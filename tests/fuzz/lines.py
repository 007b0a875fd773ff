"""Real source, torn and stitched: whatever it is, it must become lines that account for all of it, and each line records
or a syntax error, in no time."""
import contextlib
import io
import pathlib
import sysconfig
import time

from fuzz import nothing_logged
from pysource import codelexer, namefacts, stmtspan, syntaxlens

PIECES = ["'", '"', "'''", '"""', "f'", "f'{", "rf'''", 't"', '{', '}', '{{', '(', ')', '[', ']', ':', ':=', '!', '=',
          ',', '@', '\\', '\\\n', '\n', '\r', '\r\n', '\r\r\n', '\t', '\x0c', '#', '# type: ', "-> '", '\\N{', 'é',
          '🎉', 'é', '\u2028', '$', 'def ', 'class ', 'if ', 'else ', 'for ', 'import ', 'match ', "type X[T: '",
          "x: 'A' 'B", 'Literal[', 'Annotated[', "lambda x: '"]

ANALYZER = syntaxlens.CPGenAnalyzerImpl((3, 14, 0))


def torn(text, chance):
    """Cuts, doubles, swaps and replaces parts of a text."""
    for _ in range(chance.choice((1, 1, 2, 3, 5, 20))):
        a, b, c = sorted(chance.randrange(len(text) + 1) for _ in range(3))
        if chance.random() < 0.7:
            b = min(b, a + chance.randrange(1, 12))
        part = text[a:b]
        text = chance.choice((
            text[:a] + text[b:],
            text[:a] + part * chance.choice((2, 3, 40)) + text[b:] if len(part) < 200 else text,
            text[:a] + text[b:c] + part + text[c:],
            text[:a] + chance.choice(PIECES) + text[a:],
            text[:a] + chance.choice(PIECES) * chance.choice((2, 3, 200)) + text[a:],
            text[:a] + chance.choice(PIECES) + text[b:]))
    return text


def check(text):
    data = text.encode()
    physical = list(io.BytesIO(data))
    lines = stmtspan.CreateStmtSpanParser().GetStmtSpanList(io.BytesIO(data).readline)
    row = 0
    for line in lines:
        assert not b"".join(physical[row:line.fFirstLine]).strip(b" \t\v\f\r\n"), f"line {row} is lost"
        row = line.fFirstLine + line.fLineCount
        assert line.fLineText.encode() == b"".join(physical[line.fFirstLine:row]), f"line {line.fFirstLine} has another text"
        check_line(line, physical)
    assert not b"".join(physical[row:]).strip(b" \t\v\f\r\n"), f"line {row} is lost"

    starts = []
    end = 0
    for token, start in zip(codelexer.Tokenize(text, starts, None, True), starts):
        assert not data[end:start].strip(b" \t\v\f"), f"byte {end} is lost"
        end = start + len(token.encode())


def check_line(line, physical):
    for token, (row, col) in line.fTokens:
        if token.isidentifier():
            assert physical[line.fFirstLine + row][col:].startswith(token.encode()), f"{token} isn't at {row}, {col}"
    copied = line.Copy()
    assert copied._GetWords(True) == line._GetWords(True)
    assert len(copied.GetExpLogicals()) == len(line.GetExpLogicals())
    for inner in line.GetExpLogicals():
        assert inner.fFirstLine >= line.fFirstLine and len(inner.fToks) == len(inner.fPositions) == inner.fTokenCount
        inner._GetEndPosition()
    check_records(line)


def check_records(line):
    with contextlib.redirect_stdout(None):  # it says so when it gives up on deep expressions
        error = ANALYZER.AnalyzeSingleLogical(line, False, True)
    records = [*(line.fTypeEquivs or ()), *(line.fArgTypeEquivs or ())]
    assert error is None or isinstance(error, SyntaxError)
    assert not error or not records or error.msg.startswith("Maximum")  # a line too large keeps what was found
    for name, info in records:
        name.decode()
        info.decode()
        assert namefacts.NonNestedSplit(info, b";") == [info], f"{info} doesn't stay whole in a list of records"


def attempts(chance, kept, longest=1e-4):
    """longest is the time that a character may take."""
    files = [path for path in sorted(pathlib.Path(sysconfig.get_path("stdlib")).rglob("*.py")) if path.is_file()]
    while True:
        source = chance.choice(files).read_text("utf-8", "replace").replace("\0", "")
        start = chance.randrange(len(source) + 1)
        text = torn(source[start:start + chance.choice((200, 2000, 20000))], chance)
        (kept / "torn.py").write_text(text, "utf-8", newline="")
        begin = time.process_time()
        with nothing_logged():
            check(text)
        spent = time.process_time() - begin
        assert spent < 1 + len(text) * longest, f"{spent:.1f} s for {len(text)} characters"
        yield 1
