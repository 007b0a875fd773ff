"""Derived scans: that they don't depend on time, and that a fact lasts as long as what taught it."""
import math

import pytest

from cache import bufferstore
from pysource import blockreader, deduceframe, namefacts
from pysource.blockreader import kFinishedScanning, kTimedOut, kWaitingForScans

INT, STR = ("instance", "builtins", "int"), ("instance", "builtins", "str")
LIB = "class Shop:\n    def sell(self, item):\n        item\ndef f(x):\n    x\n"
MAIN = "import lib\nshop = lib.Shop()\nshop.owner = 1\nshop.sell('tea')\nlib.f(shop)\nlib.f(1)\nlib.f(1)\n"


def scope(workspace, path, name=""):
    return namefacts.Scope(workspace.Location(path), name)


def learn(workspace, path, end_time=math.inf, name=""):
    """What a scope teaches, by the name of the scope that learns; and the files that its scan waited for."""
    mgr, waited_for = workspace.fManager, set()
    scanner = blockreader.CSingleScopeSecondaryScanner(mgr.fInfoCache.GetBlockFacts(scope(workspace, path, name)), None)
    while (state := scanner.Scan(end_time)) is not kFinishedScanning:
        assert state in (kTimedOut, kWaitingForScans)
        if state is kWaitingForScans:
            waited_for |= scanner.GetNeedsScanLocs()
            mgr.fSweepPlanner.AddScopesToPrimaryQueue([namefacts.WildcardScope(loc) for loc in scanner.GetNeedsScanLocs()])
            workspace.Settle()
    learned = {target.name: {**facts.type_equivs, **(facts.inst_type_equivs or {})}
               for target, facts in scanner.fDerivedInfoDict.items()}
    scanner.destroy()
    return learned, waited_for


def test_a_scan_waits_for_what_it_lacks_and_learns_the_same_without_any_time(open_workspace):
    results = []
    for end_time in (math.inf, 0.0):
        w = open_workspace({"main.py": MAIN, "lib.py": LIB}, scan=False, database=":memory:")
        for path in ("main.py", "lib.py"):  # the top levels alone
            w.fManager.fSweepPlanner.TryToScanNow(scope(w, path), [w.fManager.fPrimaryScanName], math.inf)
        learned, waited_for = learn(w, "main.py", end_time)
        assert w.Location("lib.py") in waited_for
        results.append(learned)
    assert results[0] == results[1]
    assert {name: [*facts] for name, facts in learned.items()} == {
        "Shop|0|:": ["owner"], "Shop|0|.sell|0|": [":a1"], "f|0|": [":a0"]}
    assert learned["f|0|"][":a0"].count(b";") == 1


def test_a_scan_that_waited_in_vain_has_to_run_again(open_workspace):
    w = open_workspace({"main.py": MAIN, "lib.py": LIB}, scan=False, database=":memory:")
    mgr, main = w.fManager, scope(w, "main.py")
    mgr.fSweepPlanner.TryToScanNow(main, [mgr.fPrimaryScanName], math.inf)
    scanner = blockreader.CSingleScopeSecondaryScanner(mgr.fInfoCache.GetBlockFacts(main), None)
    while scanner.Scan(math.inf) is not kFinishedScanning:
        pass
    scanner.destroy()
    mgr.fFactVault.Flush()
    assert (w.Location("lib.py"), main.loc) in mgr.fFactVault.fReadings.GetOwed()


def test_an_answer_that_was_cut_short_for_others_takes_nothing_back(open_workspace):
    w = open_workspace({"main.py": MAIN, "lib.py": LIB})
    main, engine = scope(w, "main.py"), w.fManager.fDeduceCore._fNativeEngine
    worker = deduceframe.CInferContext(end_time=math.inf, logger=engine.fLog, dont_scan=True, whole_expr=main.ExprIn("top")).SubContext()
    worker.UpdateScopesSeen({scope(w, "lib.py", f"f{i}") for i in range(30)})  # such a tangle a scan first takes as it is
    worker.MarkIncompleteForTooManyTerms()
    engine._fResolvedCache.StoreCachedResult(main.ExprIn("shop"), deduceframe.ResolveResult(frozenset(), None), worker)
    assert "Shop|0|:" in learn(w, "main.py")[0]


def test_a_scan_begins_anew_when_a_module_changes_in_which_it_sets_something(open_workspace):
    w = open_workspace({"p/conn.py": "", "patch.py": "from p import conn\nconn.A = 1\n"})
    scanner = blockreader.CSingleScopeSecondaryScanner(w.fManager.fInfoCache.GetBlockFacts(scope(w, "patch.py")), None)
    scanner.Scan(math.inf)
    assert scanner.DependsOnLocs({w.Location("p/conn.py")})
    scanner.destroy()


@pytest.mark.parametrize("how", ["edited", "written", "deleted", "written while closed"])
def test_a_fact_goes_with_the_call_that_taught_it(open_workspace, tmp_path, how):
    w = open_workspace({"main.py": MAIN, "lib.py": LIB})

    def known():
        return w.Resolve("lib.py", 3, "item"), w.Resolve("lib.py", 5, "Shop().owner")

    assert known() == ([STR], [INT])
    if how == "edited":
        w.Edit("main.py", "import lib\n")
    elif how == "deleted":
        (tmp_path / "main.py").unlink()
    else:
        (tmp_path / "main.py").write_text("import lib\n")
    if how == "written while closed":
        w = open_workspace()
    w.Refresh()
    w.Settle()
    known()  # may find a stored fact stale
    w.Settle()
    assert known() == ([], [])


def test_facts_are_kept_for_the_next_run(open_workspace):
    open_workspace({"main.py": MAIN, "lib.py": LIB})
    w = open_workspace(scan=False)
    assert (w.Resolve("lib.py", 3, "item"), w.Resolve("lib.py", 5, "Shop().owner")) == ([STR], [INT])


def test_a_scan_that_came_before_the_primary_one_is_made_up_for(open_workspace):
    w = open_workspace({"main.py": MAIN, "lib.py": LIB}, scan=False)
    w.Scan()
    w.fManager.fSweepPlanner.AddScopesToSecondaryQueue([scope(w, "main.py", "*")])
    w.Settle()
    assert w.Resolve("lib.py", 3, "item") == [STR]


def test_calls_teach_what_a_stub_no_longer_tells(open_workspace):
    stub = "class Shop:\n    def sell(self, item: int): ...\n"
    w = open_workspace({"main.py": MAIN, "lib.py": LIB, "lib.pyi": stub})
    assert w.Resolve("lib.py", 3, "item") == [INT]
    w = open_workspace({"lib.pyi": stub.replace("sell", "buy")})
    assert w.Resolve("lib.py", 3, "item") == [STR]


def test_a_def_that_a_stub_no_longer_hides_is_taught_also_where_its_source_has_it_from_elsewhere(open_workspace, tmp_path):
    w = open_workspace({"lib.py": LIB, "way.py": "from lib import *\n", "way.pyi": "def f(x: str): ...\n",
                        "main.py": "from way import *\nf(1)\n"})
    assert w.Resolve("lib.py", 5, "x") == []
    (tmp_path / "way.pyi").write_text("")
    w.Refresh()
    w.Settle()
    assert w.Resolve("lib.py", 5, "x") == [INT]


def test_a_call_no_longer_teaches_what_a_new_stub_hides_from_it(open_workspace, tmp_path):
    w = open_workspace({"main.py": "from lib import f\nf(1)\n", "lib.py": LIB})
    assert w.Resolve("lib.py", 5, "x") == [INT]
    (tmp_path / "main.pyi").write_text("def f(x: int): ...\n")
    w.Refresh()
    w.Settle()
    assert w.Resolve("lib.py", 5, "x") == []


def test_a_nonlocal_name_keeps_what_its_function_sets_when_the_line_that_owns_it_was_edited(open_workspace):
    text = "def f():\n    x = $\n    def g():\n        nonlocal x\n        x = 1\n    x\n"
    w = open_workspace({"main.py": text.replace("$", "None")})
    for ending in "", "#\n":  # the line being edited defines nothing, so the second edit leaves it
        w.Edit("main.py", text.replace("$", "''") + ending)
        w.Settle()
    assert set(w.Resolve("main.py", 6, "x")) == {INT, STR}


@pytest.mark.parametrize("restored", [False, True])
def test_a_fact_is_back_with_the_module_through_which_it_was_taught(open_workspace, restored):
    w = open_workspace({"lib.py": LIB, "way.py": "from lib import f\n", "main.py": "import way\nway.f(1)\n"})
    if restored:  # an editor that starts has the unsaved text before the cache meets the file
        w = open_workspace(scan=False)
        way, caches = w.Location("way.py"), w.fManager.fCacheMgr
        caches.GetAnalysisForEditing(way)
        caches.fBuffers[way] = bufferstore.CBufferStore(way)
    w.Edit("way.py", "f = 1\n")
    w.Settle()
    assert w.Resolve("lib.py", 5, "x") == []
    w.fManager.fInfoCache._fCrossFileData.Trim(0)
    w.fManager.fInfoCache._fSerializedStore.Trim(0)
    w.Close("way.py")
    w.Settle()
    assert w.Resolve("lib.py", 5, "x") == [INT]


def test_a_fact_goes_with_the_module_through_which_it_was_taught_also_when_the_cache_has_forgotten_that(open_workspace):
    w = open_workspace({"lib.py": LIB, "way.py": "from lib import f\n", "main.py": "import way\nway.f(1)\n"})
    assert w.Resolve("lib.py", 5, "x") == [INT]
    w.fManager.fInfoCache._fCrossFileData.Trim(0)
    w.Edit("way.py", "")
    w.Save("way.py")
    w.Settle()
    assert w.Resolve("lib.py", 5, "x") == []


def test_a_callee_takes_the_facts_of_twenty_callers(open_workspace):
    callers = "".join(f"class C{i}: pass\ndef g{i}():\n    f(C{i}())\n" for i in range(30))
    w = open_workspace({"main.py": "def f(x):\n    x\n" + callers})
    assert len(w.Resolve("main.py", 2, "x")) == 20


def test_arguments_may_be_resolved_at_once(open_workspace):
    w = open_workspace({"main.py": "import lib\nn = 1\nlib.f(n)\nlib.f(lib.Shop())\nlib.f(len)\nlib.f(unknown)\n", "lib.py": LIB})
    assert blockreader.SetLazyCalledArgEvaluation(False)
    try:
        records = learn(w, "main.py")[0]["f|0|"][":a0"]
    finally:
        blockreader.SetLazyCalledArgEvaluation(True)
    assert b"unknown" not in records
    assert w.Resolve("lib.py", 5, "x") == [("function", "builtins", "len"), INT, ("instance", "lib", "Shop")]


def test_a_called_expression_is_resolved_once_for_its_scope(open_workspace):
    w, stats = open_workspace({"main.py": "import lib\nlib.f(1)\nlib.f(lib)\nlib.f(lib)\nlib.Shop(1 + 2)\n", "lib.py": LIB}), {}
    blockreader._DbgSetScanStats(stats)
    try:
        learn(w, "main.py")
    finally:
        blockreader._DbgSetScanStats(None)
    assert {event: count for (_, event), count in stats.items()} == {
        "called-name": 4, "called-name-dup": 2, "called-name-memo-hit": 2, "called-arg-resolve": 3, "arg-name": 2, "arg-name-dup": 1}


@pytest.mark.parametrize("hinted, common", [
    ([{0, 1}, {1, 2}], {1}), ([{0}, {1}], None), ([{0}, None], None), ([], None)])
def test_only_an_argument_that_every_callee_has_a_hint_for_is_skipped(hinted, common):
    assert blockreader._FullyHintedArgIndexes([(None, 0, each and frozenset(each)) for each in hinted]) == common


GENERIC = """\
from typing import Generic, TypeVar
K, V = TypeVar("K"), TypeVar("V")
class Table(Generic[K, V]):
    def put(self, value: V, label: str): ...
    def __setitem__(self, key: K, value: V): ...
fits, misfits, indexed, sliced = Table(), Table(), Table(), Table()
fits.put(1, "a")
misfits.put(1, 2)
indexed["a"] = 1.5
sliced[1:2] = 1.5
"""


def test_what_is_put_into_a_generic_container_may_specialize_it(open_workspace):
    w = open_workspace({"main.py": GENERIC})
    assert not learn(w, "main.py")[0].get("")
    assert not blockreader.SetSpecializeGenericsFromArgs(True)
    try:
        learned = learn(w, "main.py")[0][""]
    finally:
        blockreader.SetSpecializeGenericsFromArgs(False)
    assert learned == {"fits": b":YTable|0|[().Any,int|0|]", "indexed": b":YTable|0|[str|0|,float|0|]"}


def test_a_whole_file_scan_takes_over_the_requests_for_its_own_scopes(open_workspace):
    w = open_workspace({"main.py": MAIN, "lib.py": LIB})
    derived, primary = w.fManager.fDerivedScanName, w.fManager.fPrimaryScanName
    scanner = blockreader.CWholeFileSecondaryScanner(w.Location("lib.py"), derived, None)
    others = {(scope(w, "main.py"), derived), (scope(w, "lib.py"), primary)}
    assert scanner.FilterNeedsScan(others) is others
    assert scanner.FilterNeedsScan(others | {(scope(w, "lib.py", "f|0|"), derived)}) == others
    assert scanner.Scan(math.inf) is kFinishedScanning
    scanner.destroy()


def test_a_class_has_what_its_own_methods_set_however_many_others_set_more(open_workspace):
    setters = "".join(f"def f{i}():\n    cat = Cat()\n    cat.x{i} = 1\n" for i in range(30))
    cats = "class Cat:\n    def __new__(cls):\n        cat = super().__new__(cls)\n        cat.name = ''\n"
    w = open_workspace({"cats.py": cats, "all.py": f"from cats import Cat\n{setters}", "main.py": "from cats import Cat\n"})
    assert w.Resolve("main.py", 2, "Cat().x0") and w.Resolve("main.py", 2, "Cat().name") == [STR]


def test_each_of_twenty_defs_that_set_attributes_of_a_class_may_be_edited(open_workspace):
    setters = [f"def f{i}(cat: Cat):\n    cat.x{i} = 1\n" for i in range(20)]
    text = "class Cat: pass\n" + "".join(setters)
    w = open_workspace({"main.py": text})
    w.Edit("main.py", text + "    cat.name = ''\n# the line being edited defines nothing")
    w.Settle()
    assert [name for name in ("name", *(f"x{i}" for i in range(20))) if not w.Resolve("main.py", 1, f"Cat().{name}")] == []
