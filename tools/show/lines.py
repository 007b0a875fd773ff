"""Each logical line: its first line and how many it has, the statement and its tokens; embedded expressions below."""
import signal
import sys
import tokenize

from pysource import stmtspan

signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # who reads may stop early, as head does


def show(line, indent=""):
    extent = f"{line.fFirstLine:5}" + (f"+{line.fLineCount - 1}" if line.fLineCount > 1 else "")
    mark = " (incomplete)" if line.fIncomplete else ""
    print(f"{extent:<10} {indent}{line.fType + mark:<24} {' '.join(map(on_one_line, line.fToks))}")
    inner = {id(item) for item in line.GetExpLogicals() for item in item.GetExpLogicals()}
    for item in line.GetExpLogicals():
        if id(item) not in inner:
            show(item, indent + "    ")


def on_one_line(token):
    token = token.rstrip("\r\n")
    return repr(token)[1:-1] if "\n" in token else token


with tokenize.open(sys.argv[1]) as file:
    for line in stmtspan.LogicalsForText(file.read(), 1):
        show(line)
