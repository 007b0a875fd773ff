"""Completions in other people's code beside Jedi's: how often they hold the name that the author wrote, and how soon."""
import ast
import itertools
import os
import pathlib
import random
import statistics
import subprocess
import sys
import tempfile
import time

from against import compare, copy_samples, report
from pysource.workspace import CWorkspace

SAMPLES = os.environ["VEXA_SAMPLES"]


def attributes_read(project):
    """(path, line, column behind the dot, name) of each `something.name`."""
    for path in sorted(project.rglob("*.py")):
        rows = path.read_text().split("\n")
        for node in ast.walk(ast.parse(path.read_bytes())):
            if isinstance(node, ast.Attribute) and isinstance(node.ctx, ast.Load) and not node.attr.startswith("__"):
                before = rows[node.end_lineno - 1].encode()[:node.end_col_offset].decode()
                if before.isascii() and before.endswith("." + node.attr):
                    yield path, node.end_lineno, len(before) - len(node.attr), node.attr


def ask_everywhere(who, complete, places):
    """The median time, and the time within which 95 of 100 questions are answered."""
    times, lengths, found = [], [], 0
    for path, line, column, name in places:
        start = time.perf_counter()
        offered = complete(path, line, column)
        times.append(time.perf_counter() - start)
        found += name in offered
        lengths += [len(offered)] if offered else []
    print(f"{who}: {found / len(places):.1%} of {len(places)} names are offered, in lists of"
          f" {statistics.median(lengths):.0f}; the slowest question takes {max(times) * 1000:.0f} ms", flush=True)
    return statistics.median(times), statistics.quantiles(times, n=20)[-1]


def in_a_settled_project(top):
    project = copy_samples(top / "project")
    places = sorted(random.Random(1).sample(list(attributes_read(project)), 500))
    with CWorkspace(project, top / "project.db", python_path=[SAMPLES]) as w:
        w.Scan()
        w.Settle()
        ours = ask_everywhere("ours", w.Complete, places)

    sys.path.append(SAMPLES)
    import jedi
    jedi.settings.cache_directory = top / "jedi"
    peers_project = jedi.Project(project, added_sys_path=[SAMPLES])

    def by_jedi(path, line, column):
        return {offer.name for offer in jedi.Script(path=path, project=peers_project).complete(line, column)}

    peers = ask_everywhere("Jedi", by_jedi, places)
    report("a completion in a settled project, the median / Jedi", ours[0], peers[0])
    report("a completion in a settled project, 95 in 100 / Jedi", ours[1], peers[1])


OUR_START = """
from pysource.workspace import CWorkspace
with CWorkspace(project, cache + "/analysis.db") as w:
    assert "read_text" in w.Complete("main.py", 2, 15) and not w.fIncomplete
    print(flush=True)
    w.Settle()
"""
PEERS_START = """
sys.path.append(os.environ["VEXA_SAMPLES"])
import jedi
jedi.settings.cache_directory = cache
script = jedi.Script(path=project + "/main.py", project=jedi.Project(project))
assert "read_text" in [offer.name for offer in script.complete(2, 15)]
print(flush=True)
"""


def from_the_start(top):
    project = top / "small"
    project.mkdir()
    (project / "main.py").write_text("import pathlib\npathlib.Path().\n")
    with_bytecode = os.environ | {"PYTHONDONTWRITEBYTECODE": "", "PYTHONPYCACHEPREFIX": str(top / "bytecode")}

    def until_the_answer(program, cache):
        cache.mkdir(exist_ok=True)
        command = [sys.executable, "-P", "-c", "import os, sys; project, cache = sys.argv[1:]" + program, project, cache]
        start = time.perf_counter()
        with subprocess.Popen(command, stdout=subprocess.PIPE, env=with_bytecode) as process:
            process.stdout.readline()
            taken = time.perf_counter() - start
        assert process.returncode == 0
        return taken

    for title in "empty", "filled":  # the second round finds what the first has left
        rounds = [[until_the_answer(program, top / f"cache{i}-{who}") for who, program in enumerate((OUR_START, PEERS_START))]
                  for i in range(7)]
        report(f"from the start of a process to its first completion, {title} caches / Jedi", *map(statistics.median, zip(*rounds)))


def long_file():
    classes = [f"class Part{i}:\n    def __init__(self, name: str):\n        self.name = name\n        self.items = []\n"
               + "".join(f"    def step{j}(self, count):\n        total = count + len(self.items)\n"
                         f"        self.items.append(total)\n        return self.name * total\n" for j in range(24))
               for i in range(50)]
    return "".join(classes).splitlines(keepends=True)


def while_typing(top):
    project, rows = top / "typing", long_file()
    project.mkdir()
    (project / "long.py").write_text(text := "".join(rows))
    line = len(rows) // 2 + 7
    head, tail = "".join(rows[:line - 1]), "".join(rows[line - 1:])
    wanted = "        self.name.upper().split()[0].strip"
    typed = itertools.cycle([f"{head}{wanted[:end]}\n{tail}", end] for end in range(9, len(wanted) + 1))
    with CWorkspace(project, top / "typing.db") as w:
        w.Scan()
        w.Settle()

        def keystroke():
            edited, column = next(typed)
            w.Edit("long.py", edited)
            w.Complete("long.py", line, column)

        compare(f"a keystroke and its completion in a file of {len(rows)} lines / ast.parse", keystroke, lambda: ast.parse(text), 99)
        for count in 1000, 9000:
            for _ in range(count):
                keystroke()
                w.Step()
            pages = int(pathlib.Path("/proc/self/statm").read_text().split()[1])
            print(f"after {count} more keystrokes the process holds {pages * os.sysconf('SC_PAGE_SIZE') / 2**20:.1f} MB")


with tempfile.TemporaryDirectory() as folder:
    for measure in while_typing, from_the_start, in_a_settled_project:
        measure(pathlib.Path(folder))
