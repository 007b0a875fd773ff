import pickle
import subprocess
import sys
import time

import pytest
from references import keeps_no_references
from pysource import blockfacts
from pysource.blockfacts import CBlockFacts, CBlockFactsKey, kIncompleteChanged, kInfoChanged, kNoChange
from pysource.namefacts import Scope
from vexabase import location

SOURCE = location.CreateFromUrl("file:/p/m.py")
STUB = location.CreateFromUrl("file:/p/m.pyi")


def facts(name="A", names=(), loc=SOURCE, scan=":one", defined_as=b"", incomplete=False, **fields):
    scope = Scope(loc, name)
    info = CBlockFacts(CBlockFactsKey(scope, scan, scope), defined_as, 5.0, incomplete)
    info.type_equivs = dict(names)
    for field, value in fields.items():
        setattr(info, field, value)
    return info


def test_keys_are_values():
    a, b = Scope(SOURCE, "a"), Scope(SOURCE, "b")
    key, same = CBlockFactsKey(a, ":one", b), blockfacts.BlockFactsKey(a, "".join([":", "one"]), b)
    assert key == same and not key != same and hash(key) == hash(same) == hash((a, ":one", b))
    for other in (CBlockFactsKey(b, ":one", b), CBlockFactsKey(a, ":two", b), CBlockFactsKey(a, ":one", None), (a, ":one", b)):
        assert key != other and not key == other
    with pytest.raises(TypeError):
        key < same
    with pytest.raises(AssertionError):
        CBlockFactsKey(a, "one", b)


@pytest.mark.parametrize("name, defined_as, kind", [
    ("", b":cA|0|()", "M"), ("A:", b":cA|0|()", "i"), ("A", b":cA|0|()", "c"), ("A.f", b":Uf|0|()", "U"),
    ("A", b":f. x", "\0"), ("A", b"class", "\0"), ("A", b"", "\0")])
def test_kind_of_scope(name, defined_as, kind):
    assert facts(name, defined_as=defined_as).scope_kind == ord(kind)


def test_names_and_domain_words():
    info = facts(names={"é": b"int"})
    assert info.GetInfoBytes("é") == info.GetInfoBytes("é".encode()) == b"int"
    assert (info.GetInfoBytes("é", inst=True), info.GetInfoBytes("y", b"else"), info.GetDomainSeq("é")) == (None, b"else", ())
    with pytest.raises(TypeError):
        info._SetDomainSeq("x", [b"a"], True)
    info._inst_domains = {}
    info._SetDomainSeq("x", [b"a", b"", b"b"], True)
    assert info.GetInstDomainSeq("x") == ["a", "", "b"]


@pytest.mark.parametrize("source, present, arriving, merged", [
    (dict(scan=":two"), b"a;c", b"b;c", b"a;b;c"),
    (dict(scan=":two"), None, b"z;:n0", b"z;:n0"),  # as the scanner wrote them
    (dict(name="A.m"), b"z;:n0", b"f(';');:sB|0| x;:u/q.py y", b":n0;:sA|0|.m|0| f(';');:sB|0| x;:u/q.py y;z"),
    (dict(loc=STUB), None, b":n0;:sB|0| x;:u/q.py y", b":u/p/m.pyi :sA|0| :n0;:u/p/m.pyi :sA|0| :sB|0| x;:u/q.py y"),
    (dict(loc=STUB, name=""), b":u/p/m.pyi :s x", b"x", b":u/p/m.pyi :s x")])
def test_merged_records_keep_their_meaning(source, present, arriving, merged):
    target = facts(names={"x": present} if present else {})
    target.Merge(facts(names={"x": arriving}, **source), False)
    assert target.type_equivs == {"x": merged}


def test_a_merge_is_incomplete_if_any_part_is_and_exists_if_any_part_does():
    target = facts(does_not_exist=True)
    missing, method = facts(scan=":two", does_not_exist=True), facts("A.m", {"local": b"x"}, incomplete=True)
    assert blockfacts.MergeBlockFactsSeq(target, [], []).merged_keys == frozenset()
    blockfacts.MergeBlockFactsSeq(target, [missing], [])
    assert (target.does_not_exist, target.incomplete) == (True, False)
    blockfacts.MergeBlockFactsSeq(target, [], [None, method])
    assert (target.does_not_exist, target.incomplete, target.type_equivs) == (False, True, {})
    assert target.merged_keys == {target.key, method.key}


def test_none_among_merged_facts_is_refused_or_skipped():
    program = """if 1:
        from pysource.blockfacts import BlockFactsKey, CBlockFacts, MergeBlockFactsSeq
        from pysource.namefacts import Scope
        from vexabase import location
        scope = Scope(location.CreateFromUrl("file:/p/m.py"), "A")
        one, two, three = (CBlockFacts(BlockFactsKey(scope, name, scope), b"", 5.0, False) for name in (":1", ":2", ":3"))
        print(*sorted(key.scan_name for key in MergeBlockFactsSeq(one, [None, two], [None, three]).merged_keys))"""
    refused, skipped = (subprocess.run([sys.executable, *options, "-c", program], capture_output=True, text=True)
                        for options in ((), ("-O",)))
    assert refused.stderr.strip().endswith("AssertionError")
    assert skipped.stdout == ":1 :2 :3\n"


def test_an_attribute_that_many_methods_set_is_sorted_once():
    def seconds(count):
        methods = [facts(f"A.m{i}", inst_type_equivs={"x": f"{i};:n0".encode(), f"own{i}": b"a"}) for i in range(count)]
        times = []
        for _ in range(3):
            target, begun = facts("A:", inst_type_equivs={"x": b"z"}), time.process_time()
            blockfacts.MergeBlockFactsSeq(target, [], methods)
            times.append(time.process_time() - begun)
        records = target.inst_type_equivs["x"].split(b";")
        assert records == sorted(set(records)) and len(records) == 2 * count + 1 and b":sA|0|.m7|0| 7" in records
        return min(times)
    assert seconds(4000) < 32 * seconds(500)  # the square of the time would be 64


def test_a_copy_has_the_facts_but_not_what_they_rest_on():
    info = facts(names={"x": b"a"}, inst_type_equivs={"i": b"b"}, _domains={"x": b"w"}, specialized_scope_name="A|0|[int]")
    info.MergeScopesSeen([Scope(STUB, "B")], True)
    for imports in ({(SOURCE, "os", None)}, None, [(SOURCE, "m", STUB)]):
        info.MergeResolvedImports(imports)
    assert info.resolved_imports == frozenset({(SOURCE, "os", None), (SOURCE, "m", STUB)})

    copy, of_instance = info.Copy(), info.Copy(True, False, specialized_scope_name=None)
    assert (copy.scopes_seen, copy.resolved_imports, copy.IsTransient(), info.IsTransient()) == (None, None, False, True)
    assert (copy.key, copy.specialized_scope_name) == (info.key, "A|0|[int]")
    assert (of_instance.type_equivs, of_instance._domains, of_instance.inst_type_equivs) == ({}, None, {"i": b"b"})
    assert (of_instance.key.scan_name, of_instance.specialized_scope_name) == (None, None)

    info.type_equivs["later"] = b"c"
    copy.inst_type_equivs.clear()
    assert (copy.type_equivs, info.inst_type_equivs) == ({"x": b"a"}, {"i": b"b"})


def test_pickled_facts_are_the_same_to_the_cache():
    info = facts(names={"x": b"a"}, defined_as=b":cA|0|()", incomplete=True, scopes_seen={Scope(STUB, "B")},
                 resolved_imports=frozenset({(SOURCE, "os", None)}))
    back = pickle.loads(pickle.dumps(info))
    assert back.IsEquivalent(info) == kNoChange and back.key in {info.key}
    for field in ("scope_kind", "scope_ibytes", "disk_mtime", "scopes_seen", "resolved_imports"):
        assert getattr(back, field) == getattr(info, field), field


def test_the_set_of_scopes_that_python_has_stays_that_of_the_facts():
    info, a, b = facts(), Scope(SOURCE, "a"), Scope(SOURCE, "b")
    info.scopes_seen = given = {a}
    info.MergeScopesSeen([b])
    assert info.scopes_seen is given and given == {a, b}


@pytest.mark.parametrize("other, change", [
    (dict(does_not_exist=True, scopes_seen=set(), defined_as=b":cA|0|()"), kNoChange), (dict(inst_type_equivs={}), kNoChange),
    (dict(incomplete=True), kIncompleteChanged), (dict(incomplete=True, names={"x": b"a"}), kInfoChanged),
    (dict(scan=":two"), kInfoChanged), (dict(_domains={}), kInfoChanged), (dict(inst_type_equivs={"i": b"a"}), kInfoChanged),
    (None, kInfoChanged)])
def test_comparison(other, change):
    assert facts().IsEquivalent(other and facts(**other)) == change


@pytest.mark.parametrize("names, more, expected", [
    ([":a0", ":a1"], {}, True), ([], {}, False), ([":a0", "x"], {}, False), ([":a0", ""], {}, False),
    ([":a0"], dict(_domains={"x": b"w"}), False), ([":a0"], dict(inst_type_equivs={"i": b"a"}), False)])
def test_facts_of_arguments_only(names, more, expected):
    assert facts(names=dict.fromkeys(names, b"int"), **more).IsArgOnlyRecord() is expected


@pytest.mark.parametrize("star, listed, shown", [
    (False, set(), ["a", "b", "_c"]), (True, None, ["a", "b"]), (True, {"b", "_c"}, ["b", "_c"]), (True, set(), [])])
def test_names_that_a_star_import_brings(star, listed, shown):
    view = facts().Copy(from_import_star=star, import_all_set=listed)
    assert [name for name in ("a", "b", "_c") if not view._IsNameFilteredOut(name)] == shown


def test_modules_of_a_package():
    info = blockfacts.CreateImplicitImportsInfo(SOURCE, [(SOURCE, "a"), (SOURCE, "b"), [STUB, "b"]])
    assert info.type_equivs == {"a": b":n-1;:f. a", "b": b":n-1;:u/p/m.pyi :s :f. b"}


def test_no_references_are_kept():
    def merge():
        merged = blockfacts.MergeBlockFactsSeq(facts(names={"x": b"a"}).Copy(), [facts(names={"x": b"b"}, loc=STUB)], [])
        merged.MergeScopesSeen([Scope(STUB, "B")])
        merged.MergeResolvedImports([(SOURCE, "m", STUB)])
        return merged.scopes_seen, merged.resolved_imports, repr(merged)
    keeps_no_references(merge)
