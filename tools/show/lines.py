"""FILE: each logical line: its extent, its kind of statement, its tokens; embedded expressions below"""
from show import common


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


def main(file):
    for line in common.read_lines(file):
        show(line)
