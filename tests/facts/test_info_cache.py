"""The info cache, fed with facts made by hand. The main loop never runs, so no scanner interferes."""
import os

import pytest
from pysource import blockfacts
from pysource.blockfacts import CBlockFacts, CBlockFactsKey, kAddChanged, kAddDiscarded, kAddUnchanged
from pysource.namefacts import Scope, WildcardScope

PRIMARY, DERIVED = ":primary", ":derived"


class Rig:
    def __init__(self, workspace):
        self.workspace, self.cache = workspace, workspace.fManager.fInfoCache
        self.index = self.cache._fCrossFileData
        self.modified, self.requested = [], []
        self.cache.connect("scopes-modified", lambda _, *dicts: self.modified.append(
            tuple(set().union(*changed.values()) for changed in dicts)))
        self.cache.connect("needs-scan-added", lambda _, requests, priority: self.requested.append((set(requests), priority)))

    def scope(self, text):
        """"lib.py/A.f" """
        path, _, name = text.partition("/")
        loc = self.workspace.Location(path)
        return WildcardScope(loc) if name == "*" else Scope(loc, name)

    def facts(self, about, names=(), by=None, seen=None, defined_as=b"", mtime=None, incomplete=False):
        """Primary facts, or derived ones when `by` names the scanned scope."""
        key = CBlockFactsKey(about, DERIVED if by else PRIMARY, by or about)
        info = CBlockFacts(key, defined_as, mtime or self.cache.GetDiskMTime(about.loc), incomplete)
        info.type_equivs = dict(names)
        if seen is not None:
            info.MergeScopesSeen(seen)
        return info

    def add(self, about, *args, **options):
        """Stores facts and looks their scope up, so that they are held."""
        info = self.facts(about, *args, **options)
        result = self.cache.AddBlockFacts(info)
        self.cache.GetBlockFacts(about)
        return result

    def scanned(self, scope, *facts):
        self.cache.AddBlockFactsListForSingleScan(scope, DERIVED, list(facts))

    def names(self, scope):
        info = self.cache.GetBlockFacts(scope)
        return info and info.type_equivs

    def heard(self):
        """What the two signals have said since the last time."""
        news = self.modified[:], self.requested[:]
        self.modified.clear()
        self.requested.clear()
        return news


@pytest.fixture
def rig(open_workspace):
    files = dict.fromkeys(["main.py", "lib.py", "typed.py", "typed.pyi"], "pass\n")
    return Rig(open_workspace(files, scan=False, database=":memory:"))


class Policy(blockfacts.CDerivedRefinementPolicy):
    def __init__(self, answer):
        self.answer, self.asked = answer, []

    def AllowMark(self, key):
        self.asked.append(key)
        return self.answer

    AllowArgRefresh = AllowMark


# ---- lookup

def test_a_missing_scope_asks_for_its_scan_until_that_arrives(rig):
    f, gone = rig.scope("lib.py/f"), rig.scope("gone.py/f")
    for scope, expected in [(f, {(f, PRIMARY)}), (f, {(f, PRIMARY)}), (gone, set())]:
        requests = set()
        assert (rig.cache.GetBlockFacts(scope, True, requests), requests) == (None, expected)
    rig.add(f, {"a": b"int"}, by=rig.scope("main.py"))
    assert (rig.names(f), rig.cache.CountBlockFactsRecords(f)) == (None, -1)
    rig.add(f, {"x": b"str"})
    assert (rig.names(f), rig.cache.CountBlockFactsRecords(f)) == ({"a": b"int", "x": b"str"}, 2)
    assert rig.cache.GetPrimaryBlockFacts(f).type_equivs == {"x": b"str"}


def test_merged_facts_are_kept_until_a_part_changes_in_either_file(rig):
    source, stub = rig.scope("typed.py/f"), rig.scope("typed.pyi/f")
    rig.add(stub, {"b": b"x"})
    assert rig.cache.GetBlockFacts(source).key.for_scope is stub and rig.cache.GetBlockFacts(source, False) is None
    rig.add(source, {"a": b"x"})
    merged = rig.cache.GetBlockFacts(source)
    assert set(merged.type_equivs) == {"a", "b"} and rig.cache.GetBlockFacts(source) is merged
    rig.heard()
    rig.add(stub, {"c": b"x"})
    assert set(rig.names(source)) == {"a", "c"} and rig.heard()[0] == [({source, stub}, set())]


def test_changing_merged_facts_does_not_reach_the_stored_ones(rig):
    f = rig.scope("lib.py/f")
    rig.add(f, {"a": b"x"})
    rig.names(f).clear()
    assert rig.cache.GetPrimaryBlockFacts(f).type_equivs == {"a": b"x"}


def test_trimming_loses_no_facts(rig):
    stored, transient = rig.scope("lib.py/f"), rig.scope("main.py/f")
    rig.workspace.Edit("main.py", "pass\npass\n")
    for scope in (stored, transient):
        rig.add(scope, {"a": b"x"})
    rig.index.Trim(0)
    rig.cache._fMergedInfoCache.Clear()
    assert [key.for_scope for key in rig.index._DbgAllInfoKeys()] == [transient]
    assert (rig.index.GetInfoCountForScope(transient), rig.index.GetInfoCountForScope(transient, False)) == (1, 0)
    assert rig.cache.GetPrimaryBlockFacts(transient) and rig.names(stored) == rig.names(transient) == {"a": b"x"}


@pytest.mark.parametrize("is_made_again", [True, False])
def test_marked_facts_stay_hidden_through_a_trim_and_their_fate_is_announced(rig, is_made_again):
    f, caller = rig.scope("lib.py/f"), rig.scope("main.py")
    rig.add(f)
    rig.add(f, {"b": b"x"}, by=caller)
    rig.index.InvalidateForScannedLoc(caller.loc, None)
    rig.index.Trim(0)
    rig.cache._fMergedInfoCache.Clear()
    assert rig.names(f) == {}
    rig.heard()
    rig.scanned(caller, *[rig.facts(f, {"b": b"x"}, by=caller)] * is_made_again)
    assert rig.heard()[0] == [({f}, set())] and ("b" in rig.names(f)) == is_made_again


def test_stored_facts_go_when_what_they_rest_on_has_changed_meanwhile(rig):
    f, caller = rig.scope("lib.py/f"), rig.scope("main.py")
    rig.add(f, {"a": b"x"})
    rig.add(f, {"b": b"x"}, by=caller, seen=[caller])
    rig.index.Trim(0)
    rig.workspace.Edit("main.py", "x = 1\npass\n")
    requests = set()
    assert (rig.cache.GetBlockFacts(f, True, requests).type_equivs, requests) == ({"a": b"x"}, {(caller, DERIVED)})


def test_outdated_stored_facts_do_not_hide_their_successors_from_unsaved_text(rig):
    f, caller = rig.scope("lib.py/f"), rig.scope("main.py")
    rig.add(f)
    rig.add(f, {"old": b"x"}, by=caller, seen=[caller])
    rig.index.Trim(0)
    rig.workspace.Edit("main.py", "x = 1\npass\n")
    successor = rig.facts(f, {"new": b"x"}, by=caller)
    successor.MergeScopesSeen([caller], True)
    rig.scanned(caller, successor)
    assert rig.names(f) == {"new": b"x"}


def test_questions_about_whole_files(rig):
    top, cls, instance, method = map(rig.scope, ["lib.py", "lib.py/A", "lib.py/A:", "lib.py/A.f"])
    rig.add(top, {"os": b":f. os", "A": b":cA|0|()"})
    rig.add(cls, defined_as=b":cA|0|()")
    rig.add(instance, defined_as=b":cA|0|()")
    rig.add(method, {"y": b":f. y"}, defined_as=b":Uf|0|(self)")
    assert rig.cache.GetAllClasses([top.loc]) == [(top.loc, b":cA|0|()")]
    [(loc, imports)] = rig.cache.GetAllImports([top.loc, rig.scope("main.py").loc])
    assert (loc, set(imports.split(b";"))) == (top.loc, {b":f. os", b":f. y"})
    assert rig.cache.GetAllScopeNames(top.loc) == {"", "A|0|", "A|0|.f|0|"}
    assert rig.cache.GetAllScopeNames(top.loc, True) == {"", "A|0|", "A|0|:", "A|0|.f|0|"}


# ---- adding

def test_what_a_store_announces(rig):
    f = rig.scope("lib.py/f")
    for options, result, announced in [
            ({}, kAddChanged, [({f}, set())]), ({}, kAddUnchanged, []), (dict(incomplete=True), kAddChanged, [(set(), {f})]),
            (dict(names={"a": b"x"}, mtime=7.0), kAddDiscarded, [])]:
        assert (rig.add(f, **options), rig.heard()) == (result, (announced, []))
    assert rig.cache.GetBlockFacts(f).incomplete


def test_facts_of_a_newer_file_bring_the_cache_up_to_date(rig, tmp_path):
    f, g = rig.scope("lib.py/f"), rig.scope("lib.py/g")
    rig.add(f)
    later = rig.cache.GetDiskMTime(f.loc) + 100
    os.utime(tmp_path / "lib.py", (later, later))
    assert rig.add(g) == kAddChanged and rig.names(f) is None
    assert ({(WildcardScope(f.loc), name) for name in rig.cache.fWholeFileScanNames}, 2) in rig.heard()[1]


def test_a_scan_that_read_an_earlier_version_of_a_file_leaves_the_present_one_readable(rig):
    f, caller = rig.scope("lib.py/f"), rig.scope("main.py")

    def let_go():
        rig.cache.WriteToDatabase()
        rig.index.Trim(0)
        rig.cache._fSerializedStore.Trim(0)
        rig.cache.MaybeDiscardPerFile(f.loc)

    rig.add(f, {"a": b"x"})
    late = rig.facts(f, {"a": b"x"}, by=caller)
    let_go()
    later = rig.cache.GetDiskMTime(f.loc) + 100
    os.utime(f.loc.fFilename, (later, later))
    rig.scanned(caller, late)
    rig.add(f, {"a": b"x"})
    let_go()
    assert rig.names(f) == {"a": b"x"}


def test_marked_facts_are_hidden_and_even_an_equal_rescan_is_news(rig):
    f, caller = rig.scope("lib.py/f"), rig.scope("main.py")
    rig.add(f)
    taught = rig.facts(f, {"a": b"x"}, by=caller)
    for store in (rig.cache.AddBlockFacts, lambda info: rig.scanned(caller, info)):
        store(taught)
        rig.index.AddNeedsScanInfoKeySet({taught.key})
        assert rig.names(f) == {}
        rig.heard()
        store(rig.facts(f, {"a": b"x"}, by=caller))
        assert rig.names(f) == {"a": b"x"} and rig.heard() == ([({f}, set())], [])


@pytest.mark.parametrize("transient", [False, True])
def test_what_a_scan_no_longer_finds_goes(rig, transient):
    f, g, h, caller = map(rig.scope, ["lib.py/f", "lib.py/g", "lib.py/h", "main.py"])

    def taught(*scopes):
        facts = [rig.facts(scope, {"a": b"x"}, by=caller) for scope in scopes]
        for info in facts:
            info.depends_transient = transient
        return facts

    for scope in (f, g, h):
        rig.add(scope)
    rig.scanned(caller, *taught(f, g, h))
    assert all(map(rig.names, (f, g, h)))
    rig.heard()
    rig.scanned(caller, *taught(f, g))
    assert (rig.names(h), rig.heard()[0]) == ({}, [({h}, set())])

    rig.index.InvalidateForScannedLoc(caller.loc)
    rig.cache.AddBlockFacts(*taught(f))
    rig.cache.FinishedWithScans(rig.scope("main.py/*"), DERIVED)
    assert (rig.names(f), rig.names(g), rig.index._DbgAllNeedsScanInfoKeys()) == ({"a": b"x"}, {}, set())


def test_deferred_changes_go_out_as_one(rig):
    f, g = rig.scope("lib.py/f"), rig.scope("main.py/g")
    rig.cache.FlushScopesModified()
    for scope in (f, g):
        rig.cache.BeginDeferScopesModified()
        rig.add(scope)
    for expected in ([], [({f, g}, set())], []):
        rig.cache.FlushScopesModified()
        assert rig.heard()[0] == expected


# ---- scans that must run again

@pytest.mark.parametrize("changed_by, policy, asked, rescanned", [
    (None, None, 0, True), (None, False, 0, True),
    ("main.py/other", None, 0, False), ("main.py/other", False, 1, False), ("main.py/other", True, 1, True),
    ("main.py/reader", True, 1, False)])  # by the very scan that has read it
def test_readers_of_a_changed_scope(rig, changed_by, policy, asked, rescanned):
    f, g, reader = map(rig.scope, ["lib.py/f", "lib.py/g", "main.py/reader"])
    rig.add(f)
    rig.add(g)
    rig.add(g, {"a": b"x"}, by=reader, seen=[f])
    policy = None if policy is None else Policy(policy)
    rig.cache.SetDerivedRefinementMarkPolicy(policy)
    rig.heard()
    rig.add(f, {"b": b"x"}, by=changed_by and rig.scope(changed_by))
    assert rig.heard()[1] == ([({(reader, DERIVED)}, None)] if rescanned else [])
    marked = {(key.for_scope, key.scanned_scope) for key in rig.index._DbgAllNeedsScanInfoKeys()}
    assert ((g, reader) in marked, len(policy.asked) if policy else 0) == (rescanned, asked)
    assert (rig.names(g) == {}) == (rescanned and not changed_by)  # what another scan has learned makes nothing wrong


def test_the_first_arguments_of_a_function_bring_its_own_scan_back(rig):
    f, caller = rig.scope("lib.py/f"), rig.scope("main.py")
    rig.cache.SetDerivedRefinementMarkPolicy(policy := Policy(True))
    for scanned, expected in [(caller, [({(f, DERIVED)}, None)]), (caller, []), (f, [])]:
        rig.scanned(scanned, rig.facts(f, {":a0": b"int"}, by=scanned))
        assert rig.heard()[1] == expected
    assert policy.asked == [CBlockFactsKey(f, DERIVED, f)]


@pytest.mark.parametrize("sets_attributes", [False, True])
def test_an_instance_follows_only_methods_that_set_attributes(rig, sets_attributes):
    instance, method = rig.scope("lib.py/A:"), rig.scope("lib.py/A.f")
    rig.add(instance, seen=[method])
    info = rig.facts(method, defined_as=b":Uf|0|(self)")
    info.inst_type_equivs = {"x": b"int"} if sets_attributes else {}
    rig.cache.AddBlockFacts(info)
    assert rig.heard()[1] == ([({(instance, PRIMARY)}, None)] if sets_attributes else [])


def test_an_edit_asks_for_the_scans_of_its_scope_alone(open_workspace):
    text = "def f():\n    a = 1\n    pass\ndef g():\n    b = 1\n"
    rig = Rig(open_workspace({"m.py": text}))
    f, g = rig.scope("m.py/f"), rig.scope("m.py/g")
    assert rig.names(f) and rig.names(g)
    rig.workspace.Edit("m.py", text.replace("a = 1", "c = 1"))
    assert {request for requests, _ in rig.heard()[1] for request in requests if request[1] == PRIMARY} == {(f, PRIMARY)}
    assert rig.names(f) is None and "b" in rig.names(g)


@pytest.mark.parametrize("discarded, entry_stays", [(["f"], True), (["f", "g"], False), (["*"], False)])
def test_a_file_is_forgotten_with_the_last_of_its_scopes(rig, discarded, entry_stays):
    f, g = rig.scope("lib.py/f"), rig.scope("lib.py/g")
    for scope in (f, g):
        rig.add(scope)
    rig.cache.WriteToDatabase()
    scopes = [rig.scope("lib.py/" + name) for name in discarded]
    rig.cache._CInfoCacheImpl__DiscardBlockFacts(rig.cache._GetPerFile(f.loc, False), scopes, True, True)
    assert (f.loc in rig.cache._fPerFileDict) == entry_stays
    assert {key.for_scope for key in rig.index.GetInfoKeysByForLoc(f.loc)} == ({g} if entry_stays else set())


# ---- the index

def test_marks_and_what_is_said_of_them(rig):
    f, g, caller = map(rig.scope, ["lib.py/f", "lib.py/g", "main.py"])
    own, taught, unknown = (rig.facts(*args, by=by).key for *args, by in [(f, None), (f, caller), (g, caller)])
    index, said = rig.index, []
    index.connect("needs-scan-keys-updated", lambda _, added, removed: said.append((added, removed)))
    for key in (own, taught, own):
        index.AddInfoKey(key)
    assert index.GetInfoKeysByForLoc(f.loc, {f, g}, {"*"}) == {own, taught}
    assert index.GetInfoKeysByForLoc(f.loc, None, {DERIVED}) == index.GetScannedLocInfoKeys(caller.loc) == {taught}

    assert [index.AddNeedsScanInfoKeySet({own, taught, unknown}) for _ in range(2)] == [{own, taught}, {own}]
    index.RemoveNeedsScanInfoKeySet({unknown})
    index.RemoveInfoKeySet({own, taught})
    assert said == [({own, taught}, None), (set(), None), (None, {own, taught})]
    assert index._fInfoKeysByForLoc == index._fInfoKeysByScannedLoc == index._fNeedsScanInfoKeyByForLoc == {}


def test_the_interface_implements_nothing():
    cache = blockfacts.CInfoCache()
    with pytest.raises(NotImplementedError):
        cache.GetBlockFacts(None)
    with pytest.raises(TypeError):
        cache.GetBlockFacts(None, True, frozenset())
    cache.destroy()
