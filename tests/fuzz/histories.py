"""What can happen to a project in an editor: whatever it was, all that is known then must be what a fresh workspace finds.

What scans learn from a call is never handed on to another call here: that may depend on their order. So may what classes
have that inherit each other in a circle, so a Box is only taken over from a module above. And a module never gets a stub
later: what calls had taught without it may stay where only the database knows it. Nor does it import itself: whether it does
can decide who finds it, and counts only once it is saved.
"""
import os
import pathlib
import re
import shutil
import tempfile
import time

from fuzz.questions import expressions
from patience import AMPLE, questions_may_take
from pysource.workspace import CWorkspace

PATHS = "lib/__init__.py", "lib/kit.py", "shop.py", "main.py"
INSTALLED = ".venv/lib/python3/site-packages/"
FOLDERS = "", "backend/", "src/", "scripts/", "scripts/daily/", "lib/", "lib/src/", INSTALLED  # two in a project
VALUES = "1", "'a'", "1.5", "b'a'"
BOX = """\
class Box:
    color = $V
    def __init__(self, size):
        self.size = size
    def open(self, key):
        key
        self.extra
"""
USES = ("import $M as m\nm.take($V)\n", "import $M\n$M.box.open($V)\n", "from $B import *\ntake($V)\n", "from $B import *\n",
        "from $B import take, Box\nBox($V).open($V)\n", "import $M as m\nbox = m.Box($V)\nbox.extra = $V\nbox.extra\n",
        "import $M as m\npot = m.Box($V)\nm.fill(pot)\npot.spare\n", "pot = Box($V)\nfill(pot)\npot.spare\n",
        "import $M as m\ndef use():\n    b = m.Box($V)\n    b.open($V)\n    b.extra\n", "take($V)\n", "")
TEXT = (  # a statement of each row; $M is a module that changes, $B one that also stands above this one in PATHS, $V a value
    ("def take(a):\n    a\n", "def take(a):\n    b = $V\n    b\n    a\n", "def take(b, a=$V):\n    return a\n", ""),
    ("def fill(b):\n    b.spare = $V\n", "def fill(b):\n    b.lid = $V\n    b.spare = $V\n"),
    (BOX, "import $B as m\nclass Box(m.Box):\n    def close(self, key):\n        self.size\n", ""),
    ("box = Box($V)\nfill(box)\nbox.spare\n", "box = Box($V)\n", "# $V\n"), USES, USES,
    ("def count():\n    n = $V\n    def more():\n        nonlocal n\n        n = $V\n    n\n", ""),
    ("def begin():\n    global level\n    level = $V\nlevel\n", ""),
    ("def early():\n    late($V)\n",), ("def late(a):\n    a\n", ""))  # a call, and below it the def, which may be typed later
PASTED = re.compile(r"^(?:from|import|box) .*\n", re.MULTILINE)
STUBS = "def take(a: float): ...\n", "class Box:\n    def open(self, key: bytes): ...\n", "def late(a: int): ...\n"
STEPS = {"edit": 5, "save": 4, "save_all": 3, "close": 4, "write": 3, "stub": 2, "delete": 1, "rename": 2, "package": 1, "raze": 1,
         "restart": 3, "trim": 2, "Refresh": 2}
ON_DISK = "write", "write", "stub", "delete", "rename", "package", "raze"
AHEAD = 0, 0, 0, -1e7, 60, 1e7  # seconds by which the time of a file that others write is ahead of the clock
PAUSES = ([], [], [("Step",)], [("ask",), ("Step",)], *2 * [[("Settle",)]], *2 * [[("wonder",), ("Settle",)]],
          *2 * [[("Settle",), ("ask",), ("trim",)]])


class Desk:
    """An editor on a project. The steps of a history are calls of these methods, and of those of the workspace."""

    def __init__(self, top, library):
        self.folder, self.database, self.unsaved = top / "project", shutil.copy(library, top / "facts.db"), {}
        self.folder.mkdir()
        self.start(self.database)

    def __getattr__(self, operation):
        return getattr(self.workspace, operation)

    def start(self, database):
        self.workspace = CWorkspace(self.folder, database)
        self.workspace.Scan()

    def restart(self, *changes):
        """These are steps that happen while the project is closed."""
        self.workspace.destroy()
        self.unsaved.clear()
        for change, *arguments in changes:
            getattr(self, change)(*arguments)
        self.start(self.database)

    def edit(self, path, text):
        self.workspace.Edit(path, text)
        self.unsaved[path] = text

    def save(self, path, text):
        self.edit(path, text)
        self.workspace.Save(path)
        del self.unsaved[path]

    def save_all(self, *pause):
        """Saves what was edited, one file after the other."""
        for path in list(self.unsaved):
            self.workspace.Save(path)
            del self.unsaved[path]
            for step, *arguments in pause:
                getattr(self, step)(*arguments)

    def close(self, path):
        if self.unsaved.pop(path, None) is not None:
            self.workspace.Close(path)

    def write(self, path, text, ahead=0):
        (self.folder / path).parent.mkdir(parents=True, exist_ok=True)
        if path.startswith(INSTALLED):
            (self.folder / ".venv/pyvenv.cfg").touch()
        (self.folder / path).write_text(text)
        if ahead:
            os.utime(self.folder / path, (time.time() + ahead,) * 2)

    def stub(self, path, text):
        """Changes the module's stub, if it has one, or deletes it."""
        if (self.folder / (path + "i")).exists():
            self.write(path + "i", text) if text else self.delete(path + "i")

    def delete(self, path):
        (self.folder / path).unlink(missing_ok=True)

    def rename(self, path, other):
        if (self.folder / path).exists():
            self.write(other, "")
            (self.folder / path).rename(self.folder / other)

    def package(self, path):
        """The folder that it lies in becomes one, or is one no more."""
        init = os.path.join(os.path.dirname(path), "__init__.py")
        self.delete(init) if (self.folder / init).exists() else self.write(init, "")

    def raze(self, path):
        """Deletes the topmost folder that it lies in, with all that is there."""
        if "/" in path:
            shutil.rmtree(self.folder / path.partition("/")[0], ignore_errors=True)

    def trim(self):
        """The cache forgets what the database has."""
        self.workspace.fManager.fInfoCache._fCrossFileData.Trim(0)
        self.workspace.fManager.fInfoCache._fSerializedStore.Trim(0)
        self.workspace.fManager.fSweepPlanner.ClearAllScanRecency()  # else what is stale now would wait for some seconds

    def texts(self):
        return {str(path.relative_to(self.folder)): path.read_text() for path in self.folder.rglob("*.py")} | self.unsaved

    def questions(self):
        return [(path, *question) for path, text in self.texts().items() for question in expressions(text)]

    def ask(self):
        """Answers are remembered, and may outlast what they rest on."""
        self.workspace.Refresh()
        for question in self.questions():
            self.workspace.Resolve(*question)

    def wonder(self):
        """Asks in the edited files, in the middle of work."""
        for path, text in self.unsaved.items():
            for question in expressions(text):
                self.workspace.Resolve(path, *question)

    def answer(self, questions):
        self.workspace.Refresh()
        for _ in range(2):  # an answer may find a stored fact stale, and have it renewed
            self.workspace.Settle()
            found = [self.workspace.Search(""), *(self.workspace.Resolve(*question) for question in questions)]
        return found

    def paste(self, questions):
        """Takes lines out of every file, and puts them back. Who asks then, does so mostly at other lines and in other files."""
        texts = self.texts()
        for change in lambda text: PASTED.sub("", text), str:
            self.workspace.Settle()
            for path, text in texts.items():
                self.edit(path, change(text))
        return [self.workspace.Resolve(*question) for question in questions]


def differences(steps, library):
    """Between what is known after these steps and what a fresh workspace finds: (question, answer, the right one)."""
    with tempfile.TemporaryDirectory() as top:
        desk = Desk(pathlib.Path(top), library)
        try:
            for step, *arguments in steps:
                getattr(desk, step)(*arguments)
            for path, text in list(desk.unsaved.items()):
                if not (desk.folder / path).exists():  # nobody would import it
                    desk.save(path, text)
            texts, questions = desk.texts(), desk.questions()
            answers = desk.answer(questions)
            behind_paste = desk.paste(questions)
            desk.destroy()
            for path, text in texts.items():
                (desk.folder / path).write_text(text)
            desk.start(shutil.copy(library, top))
            right = desk.answer(questions)
            return [each for each in zip(["symbols", *questions, *questions], answers + behind_paste, right + right[1:])
                    if each[1] != each[2]]
        finally:
            desk.destroy()


def history(chance):
    busy = chance.sample(PATHS, 2)  # what happens, happens to them
    folders = chance.sample(FOLDERS, 2)
    places = {path: chance.choice(folders) + path for path in PATHS}

    def statement(row, path):
        text, above = chance.choice(TEXT[row]), [each for each in busy if PATHS.index(each) < PATHS.index(path)]
        for hole, paths in ("$M", [each for each in busy if each != path]), ("$B", above or ["abc"]):
            text = text.replace(hole, re.sub(r"(/__init__)?\.py$", "", chance.choice(paths)).replace("/", "."))
        return re.sub(r"\$V", lambda _: chance.choice(VALUES), text)

    def happening(step):
        path, row = chance.choice(busy), chance.randrange(len(TEXT))
        place = chance.choice((*3 * [places[path]], chance.choice(folders) + path))
        if step in ("edit", "save", "write"):
            latest = versions[path][-3:]
            versions[path].append([*(text := chance.choice(latest))[:row], statement(row, path), *text[row + 1:]])
            arguments = [place, "".join(chance.choice([[], *versions[path][-3:]]))]
            if step == "write":
                arguments.append(chance.choice(AHEAD))
        elif step == "restart":
            arguments = map(happening, chance.sample(ON_DISK, chance.choice((0, 0, 1, 2))))
        else:
            stub = "".join(chance.sample(STUBS, chance.randrange(3)))
            arguments = {"stub": [place, stub], "rename": [place, chance.choice(folders) + chance.choice((path, *PATHS))],
                         "trim": [], "Refresh": [], "save_all": chance.choice(PAUSES)}.get(step, [place])
        return step, *arguments

    versions = {path: [[statement(row, path) for row in range(len(TEXT))]] for path in PATHS}
    steps = [("write", places[path], "".join(texts[0]), chance.choice(AHEAD)) for path, texts in versions.items()]
    steps += [("write", places[path] + "i", "".join(STUBS)) for path in chance.sample(busy, chance.randrange(2))]
    steps += [("Refresh",), *chance.choice(PAUSES)]
    for step in chance.choices(list(STEPS), STEPS.values(), k=chance.randint(2, 8)):
        steps += [happening(step), *chance.choice(PAUSES)]
    return steps


def attempts(chance, kept):
    library = kept / "library.db"
    with questions_may_take(AMPLE):
        with CWorkspace(kept, library) as workspace:  # scanned once for all
            workspace.Scan()
            workspace.Settle()
        while True:
            steps = history(chance)
            (kept / "steps.txt").write_text(repr(steps))
            if differences(steps, library):
                for i in reversed(range(len(steps))):  # without those that it doesn't take
                    if differences(fewer := steps[:i] + steps[i + 1:], library):
                        steps = fewer
                raise AssertionError("\n".join(map(repr, ["After", *steps, "differ", *differences(steps, library)])))
            yield 1
