"""The syntax tree of each logical line: node classes around their parts, and the tokens as written."""
import signal
import sys
import tokenize

from pysource import grammarforge, stmtspan, syntaxlens

signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # who reads may stop early, as head does


def show(node, indent):
    if node.fChildren is None:
        return node.fText.replace("\n", "\\n")
    parts = [show(child, indent + "    ") for child in node.fChildren]
    name, text = type(node).__name__, " ".join(parts)
    if "\n" not in text and len(indent) + len(name) + len(text) < 110:
        return f"{name}({text})"
    return f"{name}(" + "".join(f"\n{indent}    {part}" for part in parts) + ")"


analyzer = syntaxlens.CPGenAnalyzerImpl(sys.version_info[:3])
with tokenize.open(sys.argv[1]) as file:
    lines = stmtspan.LogicalsForText(file.read(), 1)
for line in lines:
    if line.fType == stmtspan.kComment:
        continue
    try:
        tree = show(analyzer.ParseToNode(line, False), " " * 6)
    except grammarforge.ParseError as error:
        tree = f"cannot be parsed from {error.value!r} on"
    print(f"{line.fFirstLine:5} {tree}")
