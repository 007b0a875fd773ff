"""FILE LINE TEXT: what is offered when TEXT is typed in a new line below LINE, indented like it"""
import re

from pysource import sourcefiles
from show import common


def main(file, line, text):
    line = common.line_number(line, file)
    rows = sourcefiles.ReadSource(file).split("\n")
    indented_like = next((row for row in reversed(rows[:line]) if row.strip()), "")
    typed = sourcefiles.NormalizeLineEnds(re.match(r"[ \t]*", indented_like)[0] + text).split("\n")
    with common.open_project_of(file) as (workspace, path):
        workspace.Edit(path, "\n".join([*rows[:line], *typed, *rows[line:]]))
        workspace.Settle()
        offered = workspace.Complete(path, line + len(typed), len(typed[-1]))
    begun = re.search(r"\w*\Z", text)[0]
    for name in sorted(offered, key=lambda name: (name.startswith("_"), name.startswith("__"), name.casefold(), name)):
        if name.startswith(begun):
            print(f"{name:<24} {', '.join(sorted(offered[name]))}".rstrip())
    common.tell_if_incomplete(workspace.fIncomplete)
