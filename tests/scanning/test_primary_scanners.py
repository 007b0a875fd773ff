"""The records that a scope's own text gives, whichever way it is scanned."""
import math
import pathlib
import sysconfig
import textwrap

import pytest

import fuzz
from fuzz import edits
from fuzz.edits import content, primary_records, scan_whole
from pysource import analysis, blockcontentstash, blockreader, namefacts, spancache, stmtspan
from pysource.blockreader import kFinishedScanning, kReadyToScan, kScanAbandoned, kTimedOut, kWaitingForData
from vexabase import location


def finish(scanner, end_time=math.inf):
    for _ in range(100_000):
        if (state := scanner.Scan(end_time)) is not kTimedOut:
            return state
        assert scanner.fScanState is kReadyToScan


def scan_alone(loc, name, end_time=math.inf):
    scanner = blockreader.CSingleScopePrimaryScanner(namefacts.Scope(loc, name))
    assert finish(scanner, end_time) is kFinishedScanning
    facts = scanner.fInfo
    scanner.destroy()
    return facts


def check_whole_against_single(workspace, loc):
    """Inner scopes come first in a whole file. Here they come last, so that nothing has analysed their lines yet."""
    scan_whole(workspace, loc)
    records = primary_records(workspace, loc)
    for name in sorted(records):
        if not namefacts.IsInstanceScope(name):
            assert content(scan_alone(loc, name)) == records[name], (loc, name)
    return len(records)


@pytest.fixture
def scanned(open_workspace):
    """scanned(text): the primary records of a file by scope name, found to be the same both ways."""
    def scan(text, name="main.py"):
        workspace = open_workspace({name: textwrap.dedent(text)}, scan=False, database=":memory:")
        loc = workspace.Location(name)
        check_whole_against_single(workspace, loc)
        return {name: workspace.fManager.fInfoCache.GetPrimaryBlockFacts(namefacts.Scope(loc, name))
                for name in primary_records(workspace, loc)}
    return scan


def hints(facts):
    """The hint of each name that has one."""
    found = {}
    for name, records in facts.type_equivs.items():
        for record in records.decode().split(";"):
            if ":y" in record:
                found[name] = record.partition(":y")[2].partition(" :")[0]
    return found


# ---- bodies

NESTED = """\
class A:
    def f(self):
        x = 1
        # of f
# at the margin, and still of f
        # of f again
    # of A
# of the module
y = 2
"""


@pytest.mark.parametrize("scope_def_i, top_scope_only, bodies", [
    (-1, False, [[0, 7, 8], [1, 6], [2, 3, 4, 5]]),
    (9, True, [[0, 7, 8]]),
    (0, True, [[1, 6]]),
    (1, False, [[2, 3, 4, 5]])])
def test_comments_go_to_the_scope_that_they_are_indented_in(scope_def_i, top_scope_only, bodies):
    lines = list(stmtspan.LogicalsForText(NESTED))
    changes = blockcontentstash.CChangeFinder(lines)
    changes.FindChanges(list(lines), [])
    changes.destroy()
    finder = blockreader._CScopeBodyFinder(lines, scope_def_i, top_scope_only)
    finder.ProcessUntilEnd()
    assert [[line.fFirstLine for line in body] for body in iter(finder.PopCompletedScopeBody, None)] == bodies
    finder.destroy()


# ---- records

def test_a_name_has_its_values_sorted_and_then_its_first_uses(scanned):
    records = scanned("""\
        import os
        class A:
            def f(self):
                print(v)
                v: int = b
                v = a
                self.x = self.y.z = d[0] = d[0][1] = a
        """)
    method, instance = records["A|0|.f|0|"], records["A|0|:"]
    assert method.type_equivs["v"] == b":yint :L1;a :L2;b :L1;:n1;:g0;:H1"
    assert {name for name, found in method.type_equivs.items() if name.startswith("d[") and b"a :L3" in found} == {"d[]", "d[0]"}
    assert method.inst_type_equivs == {"x": b":sA|0|.f|0| a :L3;:n3"}
    assert {*instance.inst_type_equivs} == {"x", "__class__"}
    assert (records[""]._domains, method._domains) == ({"os": b"imported"}, {"self": b"argument"})


@pytest.mark.parametrize("header, signature", [
    ("async def f(a, b=1) -> int:", "(a,b=1)->int"),
    ("def f[T: (int, str)](a: T) -> list[T]:", "([T: (int,str)],a: T)->list[T]"),
    ("def f(a,  # the first\n      b) \\\n        -> int:", "(a,b)->int"),
    ("def f(a, b=g(b), *c):  # type: (int, str, *bytes) -> bool", "(a: int,b: str=g(b),*c)->bool"),
    ("def f(a) -> int:\n    # type: (str) -> bytes", "(a: str)->int"),
    ("def f(a) -> list[int:", "(a)"),
    ("def f(a,", "()")])
def test_a_def_record_is_read_from_whatever_header_there_is(scanned, header, signature):
    records = scanned(f"{header}\n    pass\ndef g(): pass\n")
    own = records["f|0|"].scope_ibytes
    assert own.decode() == ":df|0|" + signature
    assert own in records[""].type_equivs["f"].split(b";")


@pytest.mark.parametrize("gap", ["  ", "\n        "], ids=["behind the def", "first in the body"])
@pytest.mark.parametrize("decorator, types, expected", [
    ("@other", "int, str", {1: "int", 2: "str"}),
    ("@classmethod", "int, str", {1: "int", 2: "str"}),
    ("@other", "A, int, str", {0: "A", 1: "int", 2: "str"}),
    ("@staticmethod  # why not", "int, str", {0: "int", 1: "str"})])
def test_a_signature_comment_may_leave_out_the_instance(scanned, gap, decorator, types, expected):
    facts = scanned(f"class A:\n    {decorator}\n    def m(p0, p1, p2):{gap}# type: ({types}) -> None\n        pass\n")["A|0|.m|0|"]
    assert {int(name[-1]): hint for name, hint in hints(facts).items() if name != "return"} == expected
    written = ",".join(f"p{i}: {expected[i]}" if i in expected else f"p{i}" for i in range(3))
    assert f"({written})".encode() in facts.scope_ibytes


def test_the_hint_of_a_star_parameter_is_that_of_its_items(scanned):
    records = scanned("def f(*a: int, **k: str): pass\ndef g(*a: *Ts): pass\n")
    assert hints(records["f|0|"]) == {"a": "tuple[int,...]", "k": "dict[str,str]"}
    assert hints(records["g|0|"]) == {"a": "tuple[*Ts]"}
    assert b"(*a: int,**k: str)" in records["f|0|"].scope_ibytes


CONDITIONS = """\
if sys.version_info >= (3, 8) and sys.version_info < (3, 10):  # both
    a: int
# no end of the block
    if hasattr(os, "nested"):
        b: int
else: c: int
if hasattr(os, "fork"):
    def d(): ...
else:  # old
    class e: ...
if sys.version_info[:2] == (3, 9):
    f: int
elif other: g: int
else:
    h: int
if sys.version_info[0] > 2:
    i: int
if sys.version_info < (3, 0):
    j: int
"""


def test_only_stubs_mark_their_records_with_simple_conditions(scanned):
    def conditions(name):
        return {name: records[3:].partition(b") :")[0].decode()
                for name, records in scanned(CONDITIONS, name)[""].type_equivs.items()
                if records.startswith(b":I") and (len(name) == 1 or name.startswith("__"))}

    both = "sys.version_info>=(3,8)and sys.version_info<(3,10)"
    assert conditions("main.pyi") == {
        "a": both, "b": both, "c": f"not ({both})", "d": 'hasattr(os,"fork")', "e": 'not hasattr(os,"fork")',
        "f": "sys.version_info[: 2]==(3,9)", "j": "sys.version_info<(3,0)"}
    assert conditions("other.py") == {}


def test_the_standard_library_gives_the_same_records_whole_and_scope_by_scope(open_workspace):
    workspace = open_workspace(scan=False, database=":memory:")
    library = pathlib.Path(sysconfig.get_path("stdlib"))
    files = [path for path in sorted(library.rglob("*.py"))
             if path.is_file() and not {"test", "site-packages", "dist-packages"} & {*path.parts}]
    count = 0
    for path in files:
        count += check_whole_against_single(workspace, workspace.Location(path))
        workspace.fManager.fCacheMgr.Trim(workspace.fManager.fScannerBodyStash)
    assert count > 10_000


# ---- time, and text that changes

def test_slices_without_any_time_give_the_same_records(open_workspace):
    workspace = open_workspace({"a.py": NESTED, "b.py": NESTED}, scan=False, database=":memory:")
    a, b = workspace.Location("a.py"), workspace.Location("b.py")
    scan_whole(workspace, a)
    scanner = blockreader.CWholeFilePrimaryScanner(b, workspace.fManager.fPrimaryScanName)
    assert finish(scanner, 0.0) is kFinishedScanning
    assert scanner._fAllScopeNames == {"", "A|0|", "A|0|.f|0|", "A|0|:"}
    scanner.destroy()
    assert primary_records(workspace, b) == primary_records(workspace, a)
    assert content(scan_alone(b, "A|0|", 0.0)) == primary_records(workspace, a)["A|0|"]
    assert scan_alone(b, "B|0|", 0.0).does_not_exist and scan_alone(workspace.Location("gone.py"), "", 0.0).does_not_exist


def test_the_line_being_edited_defines_only_a_def_and_leaves_its_scope_incomplete(open_workspace):
    workspace = open_workspace({"main.py": "\ny = 1\n"}, scan=False, database=":memory:")
    for text, names in (("x = 1\ny = 1\n", {"y"}), ("def x(a): pass\ny = 1\n", {"x", "y"})):
        workspace.Edit("main.py", text)
        facts = scan_alone(workspace.Location("main.py"), "")
        assert (facts.incomplete, {"x", "y"} & {*facts.type_equivs}) == (True, names)


@pytest.mark.parametrize("change", [lambda w: w.Edit("main.py", NESTED + "z = 3\n"), lambda w: w.Close("main.py")])
def test_a_whole_file_scan_is_abandoned_with_its_text_and_the_next_makes_up_for_it(open_workspace, change):
    workspace = open_workspace({"main.py": NESTED}, scan=False, database=":memory:")
    workspace.Edit("main.py", NESTED)
    loc, incomplete, others = workspace.Location("main.py"), set(), set()
    ended, running = (blockreader.CWholeFilePrimaryScanner(loc, workspace.fManager.fPrimaryScanName, names)
                      for names in (others, incomplete))
    for scanner in (ended, running) * 3:
        assert scanner.Scan(0.0) is kTimedOut
    ended.destroy()
    change(workspace)
    assert (running.Scan(math.inf), incomplete, others) == (kScanAbandoned, {"*"}, set())
    running.destroy()

    workspace.Close("main.py")
    again = blockreader.CWholeFilePrimaryScanner(loc, workspace.fManager.fPrimaryScanName, incomplete)
    assert (again.Scan(math.inf), incomplete) == (kFinishedScanning, set())
    again.destroy()


@pytest.mark.parametrize("whole", [True, False])
def test_a_scan_waits_for_a_text_that_comes_from_afar(open_workspace, monkeypatch, whole):
    workspace = open_workspace({"main.py": NESTED}, scan=False, database=":memory:")
    loc, caches, states = workspace.Location("main.py"), [], []
    if whole:
        scanner = blockreader.CWholeFilePrimaryScanner(loc, workspace.fManager.fPrimaryScanName)
    else:
        scanner = blockreader.CSingleScopePrimaryScanner(namefacts.Scope(loc, "A|0|"))
    scanner.connect("scan-state-changed", lambda changed: states.append(changed.fScanState))
    with monkeypatch.context() as remote:
        remote.setattr(location, "CLocalFileLocation", type("Other", (), {}))
        if whole:
            remote.setattr(spancache.CStmtSpanCache, "Update", lambda cache: caches.append(cache))
        else:
            remote.setattr(analysis.CPySourceAnalysis, "UpdateFromCache", lambda file: caches.append(file.fLogicalCache))
        assert scanner.Scan(math.inf) is scanner.Scan(math.inf) is kWaitingForData

    [cache] = caches
    cache.Update()
    mtime = cache.fMatchedDiskMTime
    cache.emit("modified", cache, spancache.CDelta(cache._fLogicalList, [], 0, 0))  # its arrival is no edit
    assert finish(scanner) is kFinishedScanning and states == [kWaitingForData, kReadyToScan, kFinishedScanning]
    assert (scanner.GetMatchedDiskMTime() if whole else scanner.fInfo.disk_mtime) == mtime
    scanner.destroy()


@pytest.mark.parametrize("before, after", [
    ("class A:\n    x = 1\n", "y = 1\n"),
    ("class A:\n    x = 1\n", "def A():\n    x = 1\n"),
    ("def f():\n    pass\n# one\nx = 1\n", "def f():\n    pass\n# one\n# two\nx = 1\n"),
    ("def f(a):\n# type: (int) -> str\n", "def f(a):\n# type: (int) -> str\n    pass\n")])
def test_an_edit_reaches_the_records_that_it_touches_from_afar(database, before, after):
    edits.check([before, after], [0], database)


def test_a_class_edited_away_leaves_no_instances_when_the_whole_file_is_scanned(database):
    with_class = "class A:\n    x = 1\n"
    edits.check(["y = 1\n", with_class, with_class, "y = 1\n"], ["save", "ask", 50], database)


def test_edited_files_end_with_the_records_of_a_fresh_reading():
    assert fuzz.run(edits, 5, seed=1) > 0
