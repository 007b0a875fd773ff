"""Real files, edited at random: after any series of edits the lines, their scope names and the records of all scopes
must be those of a fresh reading of the same text."""
import math
import pathlib
import sysconfig
import tempfile

from fuzz.habits import inhabited
from pysource import blockreader, namefacts
from pysource.workspace import CWorkspace

ROWS = ["def f(self, a):", "async def f(a, *b):  # type: (int, *str) -> int", "class A:", "class A(B):  # why", "@property",
        "@staticmethod", "@classmethod", "# a comment", "# type: (int) -> str", "", "self.x = 1", "x = 'a'", "global x",
        "if x:", "else:", "return x", '"""', "x = [", "]", "y = x + \\", "def broken(a,", "import os", 'x = f"""{self.']
PAUSES = [0, 0, 1, 1, 50, 50, 50, "ask", "ask", "save"]


def edited(rows, chance):
    """Inserts, deletes, replaces, copies or indents a few rows."""
    at = chance.randrange(len(rows) + 1)
    end = at + chance.choice((1, 1, 1, 2, 5))
    near = rows[min(at, len(rows) - 1)] if rows else ""
    indent = " " * max(0, len(near) - len(near.lstrip()) + chance.choice((0, 0, 0, 4, -4, -80)))
    new = [indent + chance.choice(ROWS) for _ in range(chance.choice((1, 1, 2, 3)))]
    other = chance.randrange(len(rows) + 1)
    middle = chance.choice((
        new + rows[at:end],
        new + rows[at:end],
        new,
        [],
        rows[other:other + chance.randrange(1, 12)] + rows[at:end],
        ["    " + row for row in rows[at:end]],
        [row.removeprefix("    ") for row in rows[at:end]],
        [row[:chance.randrange(len(row) + 1)] for row in rows[at:end]]))
    return rows[:at] + middle + rows[end:]


def content(facts):
    return facts.scope_ibytes, facts.incomplete, facts.type_equivs, facts.inst_type_equivs or {}, facts._domains or {}


def primary_records(workspace, loc):
    """What the cache has of the file's own text, by scope name."""
    cache, records = workspace.fManager.fInfoCache, {}
    for name in cache.GetAllScopeNames(loc, True):
        scope = namefacts.Scope(loc, name)
        cache.GetBlockFacts(scope)  # brings them into memory
        if (facts := cache.GetPrimaryBlockFacts(scope)) and not facts.does_not_exist:
            records[name] = content(facts)
    return records


def lines(workspace, loc):
    analysis = workspace.fManager.fCacheMgr.GetAnalysis(loc, True)
    return [(line.fFirstLine, line.fLineCount, line.fToks, line.fLocalScopeName, line.fType == "comment" or line.fScopeName)
            for line in analysis.fLogicalCache._fLogicalList]


def scan_whole(workspace, loc):
    scanner = blockreader.CWholeFilePrimaryScanner(loc, workspace.fManager.fPrimaryScanName)
    assert scanner.Scan(math.inf) is blockreader.kFinishedScanning
    scanner.destroy()


def check(texts, pauses, database=":memory:"):
    """The first text is the file's, the others are typed. After each comes a pause: so many passes of the main loop,
    a question, which scans on demand, or saving."""
    with tempfile.TemporaryDirectory() as folder:
        for name, text in (("edited.py", texts[0]), ("fresh.py", texts[-1]), ("elsewhere.py", "")):
            pathlib.Path(folder, name).write_text(text, "utf-8")
        with CWorkspace(folder, database) as workspace:
            workspace.fManager.fSweepPlanner._fAnalyzeFoundImports = False
            here, fresh = workspace.Location("edited.py"), workspace.Location("fresh.py")
            scan_whole(workspace, here)
            for text, pause in zip(texts[1:], pauses):
                workspace.Edit("edited.py", text)
                if pause == "ask":
                    workspace.Resolve("edited.py", text.count("\n") // 2 + 1, "(x or A()).f().x")
                elif pause == "save":
                    workspace.Save("edited.py")
                else:
                    for _ in range(pause):
                        workspace.Step()
            workspace.Edit("elsewhere.py", "x = 1\n")  # the line that was being edited counts again
            workspace.Settle()

            scan_whole(workspace, fresh)
            assert lines(workspace, here) == lines(workspace, fresh), "the lines differ"
            found, expected = primary_records(workspace, here), primary_records(workspace, fresh)
            for name in sorted({*found, *expected}):
                assert found.get(name) == expected.get(name), f"{name!r} has\n{found.get(name)}\nfor\n{expected.get(name)}"


def series(chance, files):
    """The texts and pauses of one check."""
    rows = chance.choice(files).read_text("utf-8", "replace").split("\n")
    start = chance.choice([0] + [i for i, row in enumerate(rows) if row.startswith(("class ", "def "))])
    versions = [rows[start:start + chance.choice((3, 10, 30, 100, 400))]]
    if chance.random() < 0.3:  # real code has few comments where scopes end, and few names that are defined twice
        versions = [["    " * chance.randrange(3) + chance.choice(ROWS[:11]) for _ in range(12)]]
    for _ in range(chance.choice((1, 3, 10, 30))):
        rows = edited(versions[-1], chance)
        versions.append(inhabited("\n".join(rows), chance).split("\n") if chance.random() < 0.3 else rows)
    return ["".join(row + "\n" for row in rows) for rows in versions], [chance.choice(PAUSES) for _ in versions]


def attempts(chance, kept):
    files = sorted(path for path in pathlib.Path(sysconfig.get_path("stdlib")).glob("*.py") if path.is_file())
    while True:
        case = series(chance, files)
        (kept / "arguments_of_check.txt").write_text(ascii(case))
        check(*case, kept / "analysis.db")  # one for all, so that the stubs are scanned once
        yield 1
