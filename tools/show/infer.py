"""FILE LINE EXPR [--why]: what the expression is in that line; --why shows the engine's steps"""
import io

from show import common


def main(file, line, expression, *, why=False):
    line, steps = common.line_number(line, file), io.StringIO()
    with common.open_project_of(file) as (workspace, path):
        if why:
            workspace.fManager.fDeduceCore.ClearAllCaches()  # or the steps that the scans took would be missing
            workspace.fManager.fDeduceCore.fLog.SetOutputFile(steps)
        answers = workspace.Resolve(path, line, expression)
    print(steps.getvalue(), end="")
    for kind, module, name in answers:
        print(f"{kind:<9} {name:<30} in {module}" if name else f"{kind:<9} {module}")
    if not answers:
        print("nothing is known of it")
    common.tell_if_incomplete(workspace.fIncomplete)
