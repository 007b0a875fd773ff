"""FILE: the syntax tree of each logical line: node classes around their parts"""
import sys

from pysource import grammarforge, stmtspan, syntaxlens
from show import common


def show(node, indent):
    if node.fChildren is None:
        return node.fText.replace("\n", "\\n")
    parts = [show(child, indent + "    ") for child in node.fChildren]
    name, text = type(node).__name__, " ".join(parts)
    if "\n" not in text and len(indent) + len(name) + len(text) < 110:
        return f"{name}({text})"
    return f"{name}(" + "".join(f"\n{indent}    {part}" for part in parts) + ")"


def main(file):
    analyzer = syntaxlens.CPGenAnalyzerImpl(sys.version_info[:3])
    for line in common.read_lines(file):
        if line.fType == stmtspan.kComment:
            continue
        try:
            tree = show(analyzer.ParseToNode(line, False), " " * 6)
        except grammarforge.ParseError as error:
            tree = f"cannot be parsed from {error.value!r} on"
        print(f"{line.fFirstLine:5} {tree}")
