"""What an IDE may ask of the scan coordinator, in any order, between passes of the main loop or while its scans are
suspended: once every file was asked for, all must be known that a quiet start finds."""
import math
import shutil

from fuzz.questions import expressions
from patience import AMPLE, questions_may_take
from pysource import namefacts as nf
from pysource.workspace import CWorkspace

TEXTS = {
    "lib.py": "class Box:\n    def __init__(self, what):\n        self.what = what\n    def put(self, other):\n"
              "        self.other = other\ndef f(x):\n    x\n    return Box(x)\n",
    "main.py": "import lib\nfrom lib import Box\nb = lib.f('s')\nb.put(1.5)\nb.extra = b\nb.extra\nclass Sub(Box):\n"
               "    def more(self, y):\n        self.y = y\n",
    "shop.py": "from main import Sub, b\ns = Sub(2)\ns.more([1])\ns.y\ns.what\nb.other\n"}
SCOPES = "*", "*", "*", "", "Box|0|", "Box|0|:", "Box|0|.put|0|", "Sub|0|:", "f|0|", "gone|0|"


def requests(workspace, chance):
    """By name, functions that each ask for something."""
    manager, planner = workspace.fManager, workspace.fManager.fSweepPlanner
    locs = [workspace.Location(path) for path in TEXTS]

    def scopes():
        return [nf.Scope(chance.choice(locs), chance.choice(SCOPES)) for _ in range(chance.randrange(5))]

    def scans():
        return {(scope, chance.choice((manager.fPrimaryScanName, manager.fDerivedScanName))) for scope in scopes()}

    def queued():
        return scopes(), chance.random() < 0.5, chance.choice((None, None, 0, 1, 2, 5))

    def some():
        return chance.sample(locs, 2)

    return {
        "primary": lambda: planner.AddScopesToPrimaryQueue(*queued()),
        "derived": lambda: planner.AddScopesToSecondaryQueue(*queued()),
        "needed": lambda: planner.AddNeedsScanSetToQueues(scans()),
        "stale": lambda: planner._CB_NeedsScanAdded(manager.fInfoCache, scans(), None),
        "files": lambda: planner.AddParseablesToQueue(some()),
        "now": lambda: planner.TryToScanDictNow(None, None, scans(), chance.choice((0, math.inf))),
        "visible": lambda: planner._fScanQueue.UpdateForVisibleDocuments(chance.choice((None, *locs)), some()),
        "remove": lambda: planner.RemoveLocationsFromQueue(some()),
        "forget": lambda: planner.ClearLastScanInfo(some()),
        "flush": planner.FlushQueue,
        "suspend": planner.SuspendIdleScans,
        "resume": lambda: planner._fIdleScanSuspendCount and planner.ResumeIdleScans(),
        "step": workspace.Step, "another step": workspace.Step, "one more": workspace.Step,
        "clear": manager.fDeduceCore.ClearAllCaches}


def known(folder, library, ask):
    """The answers in a new workspace, after ask(workspace) and a scan of everything."""
    with CWorkspace(folder, shutil.copy(library, folder / "facts.db")) as workspace:
        ask(workspace)
        while workspace.fManager.fSweepPlanner._fIdleScanSuspendCount:
            workspace.fManager.fSweepPlanner.ResumeIdleScans()
        workspace.Scan()
        workspace.Settle()
        questions = [(path, *question) for path, text in TEXTS.items() for question in expressions(text)]
        return {question: workspace.Resolve(*question) for question in questions}


def attempts(chance, kept):
    library, asked = kept / "library.db", []
    with questions_may_take(AMPLE):
        with CWorkspace(kept, library) as workspace:  # scanned once for all
            workspace.Scan()
            workspace.Settle()
        for path, text in TEXTS.items():
            (kept / path).write_text(text)
        expected = known(kept, library, lambda workspace: None)

        def ask(workspace):
            possible = requests(workspace, chance)
            asked[:] = chance.choices(list(possible), k=chance.randint(1, 20))
            for name in asked:
                possible[name]()

        while True:
            found = known(kept, library, ask)
            wrong = [(each, found[each], right) for each, right in expected.items() if found[each] != right]
            assert not wrong, f"After {asked}: {wrong}"
            yield 1
