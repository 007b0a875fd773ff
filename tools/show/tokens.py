"""FILE: each token: its line and UTF-8 column, its kind and its text"""
from pysource import codelexer, sourcefiles

NAMES = {value: name.removeprefix("kTokenId_") for name, value in vars(codelexer).items() if name.startswith("kTokenId_")}


def main(file):
    source = sourcefiles.ReadSource(file)
    starts, kinds = [], []
    texts = codelexer.Tokenize(source, starts, kinds, True)
    data = source.encode()
    row, line_start = 1, 0
    for text, start, kind in zip(texts, starts, kinds):
        while -1 < (line_break := data.find(b"\n", line_start)) < start:
            row, line_start = row + 1, line_break + 1
        print(f"{row:5}:{start - line_start:<4} {NAMES[kind]:<16} {text!r}")
