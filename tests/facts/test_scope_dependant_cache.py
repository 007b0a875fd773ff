import gc
import random
import weakref

import pytest
from pysource import blockfacts
from pysource.blockfacts import CScopeDependantCache
from pysource.namefacts import Scope, WildcardScope
from vexabase import location, timeout

LOC, OTHER = (location.CreateFromUrl(f"file:/p/{name}.py") for name in "ab")
A, B = Scope(LOC, "a"), Scope(LOC, "b")


@pytest.fixture
def make_cache():
    made = []

    def make(size=0, watch=False, **options):
        made.append(CScopeDependantCache("test", size, watch, **options))
        return made[-1]

    yield make
    for cache in made:
        cache.destroy()


def keys_of(cache):
    """The one used last comes first."""
    return list(cache._fCache.keys())


@pytest.mark.parametrize("seed", range(3))
def test_against_a_plain_dict(make_cache, seed):
    chance, cache, model = random.Random(seed), make_cache(), {}  # key -> entry, the one used last at the end
    cache._fEnableValidityChecks = True
    scopes = [Scope(loc, name) for loc in (LOC, OTHER) for name in "abcde"] + [WildcardScope(LOC)]
    keys = [-1, -2, None, "k", *range(20), *((n, m) for n in (-1, -2, 3) for m in (-1, -2))]  # -1 and -2 share a hash

    def depending_on(wanted):
        return {key for key, (_, seen) in model.items() if any(map(wanted, seen))}

    for _ in range(30000):  # enough for several compactions
        key, scope, step = chance.choice(keys), chance.choice(scopes), chance.random()
        if step < 0.55:
            model.pop(key, None)
            model[key] = chance.choice([None, 1, 2]), frozenset(chance.sample(scopes, chance.randrange(4)))
            cache.AddToCache(key, model[key][0], list(model[key][1]))
        elif step < 0.8:
            assert cache.LookupInCache(key) == model.get(key, (None, frozenset()))
            if key in model:
                model[key] = model.pop(key)
        elif step < 0.85:
            model.pop(key, None)
            cache.RemoveFromCache(key)
        elif step < 0.9:
            assert cache.GetDependentKeys(scope.loc, {scope}) == depending_on({scope, WildcardScope(scope.loc)}.__contains__)
            assert cache.GetDependentKeys(scope.loc, None) == depending_on(lambda seen: seen.loc is scope.loc)
        elif step < 0.98:
            gone = set()
            cache.InvalidateScopesInChangedDict({scope.loc: {scope}}, gone)
            assert gone == depending_on(lambda seen: seen.loc is scope.loc if scope.name == "*" else seen is scope)
            model = {key: entry for key, entry in model.items() if key not in gone}
        else:
            cache.Trim(12)
            model = dict(list(model.items())[-9:]) if len(model) >= 12 else model
            assert keys_of(cache) == list(reversed(model))


def test_large_sets_go_with_their_scopes_however_long_they_have_stood(make_cache):
    """They are indexed late, which the self-check and every query would bring about at once."""
    chance, cache, model = random.Random(0), make_cache(), {}
    scopes = [Scope(loc, f"f{n}") for loc in (LOC, OTHER) for n in range(1000)]
    for step in range(20000):
        key = chance.randrange(60)
        model[key] = set(chance.sample(scopes, chance.choice([2, 40, 100])))
        cache.AddToCache(key, step, model[key])
        changed = {WildcardScope(LOC)} if step % 997 == 0 else {chance.choice(scopes[:1000])}
        gone, hit = set(), changed if step % 997 else set(scopes[:1000])
        cache.InvalidateScopesInChangedDict({LOC: changed}, gone)
        assert gone == {key for key, seen in model.items() if seen & hit}
        model = {key: seen for key, seen in model.items() if key not in gone}
    cache._fEnableValidityChecks = True
    cache.RemoveFromCache(None)
    assert set(keys_of(cache)) == set(model)


def test_an_unchanged_entry_is_no_change_and_equal_sets_are_one(make_cache):
    cache = make_cache()
    cache.AddToCache("k", [1], {A, B})
    cache.AddToCache("k", [1], [B, A])
    cache.AddToCache("other", 2, frozenset({A, B}))
    assert (cache._fSerialForKey, cache._fSerialListForGid, cache._fLiveEdges) == ({"k": 0, "other": 1}, {0: [0, 1]}, 4)
    assert cache.LookupInCache("k")[1] is cache.LookupInCache("other")[1]
    with pytest.raises(TypeError):
        cache.AddToCache("k", 3, ["a"])
    assert cache.LookupInCache("k")[0] == [1]


def test_trimming_in_idle_time(make_cache, monkeypatch):
    reports = []
    monkeypatch.setattr(blockfacts, "CriticalLog", reports.append)
    cache = make_cache(8)
    for count, left in ((8, 8), (9, 6), (17, 6)):
        cache.Clear()
        for n in range(count):
            cache.AddToCache(n, n, [A])
        timeout.RunOnce()
        assert keys_of(cache) == list(reversed(range(count)))[:left]
    assert reports == ["CScopeDependantCache(test has > 2 * trim count items"] * 2


def test_thousands_of_outdated_values_are_let_go_over_several_idle_moments(make_cache):
    cache, alive = make_cache(), weakref.WeakSet()
    for n in range(2500):
        alive.add(value := type("Value", (), {})())
        cache.AddToCache(n, value, [A])
    del value
    cache.AddToCache("still valid", 0, [B])
    cache.InvalidateScopes(LOC, {A}, None)
    assert [(timeout.RunOnce(), len(alive))[1] for _ in range(4)] == [1500, 500, 0, 0]
    assert keys_of(cache) == ["still valid"]


@pytest.mark.parametrize("leave", ["trimmed", "replaced", "removed", "invalidated"])
def test_nothing_grows_without_end(make_cache, leave):
    cache, scopes = make_cache(), weakref.WeakSet()
    for n in range(30000):
        scope = Scope(LOC, f"f{n}")
        scopes.add(scope)
        cache.AddToCache(0 if leave == "replaced" else n, n, [scope, A])
        if leave == "trimmed":
            cache.Trim(100)
        elif leave == "removed":
            cache.RemoveFromCache(n)
        elif leave == "invalidated":
            cache.InvalidateScopes(LOC, {scope}, None)
    assert len(scopes) < blockfacts.kMinStaleEdgesToCompact + blockfacts.kMaxInternedScopesSeen + 300


@pytest.mark.parametrize("drop", [
    lambda cache: cache.InvalidateScopes(LOC, {A}, None), lambda cache: cache.InvalidateScopes(LOC, {WildcardScope(LOC)}, None),
    lambda cache: cache.Trim(1), lambda cache: cache.Clear(), lambda cache: cache.RemoveFromCache(0),
    lambda cache: cache.AddToCache(0, None, [B])])
def test_the_end_of_a_value_may_come_back_into_the_cache(make_cache, drop):
    cache, ended = make_cache(), []
    cache._fEnableValidityChecks = True

    class Value:
        def __del__(self):
            cache.InvalidateScopes(LOC, {B}, None)
            for n in range(50):  # moves the tables
                cache.AddToCache((len(ended), n), n, [Scope(LOC, f"f{n}")])
            ended.append(True)

    for n in range(3):
        cache.AddToCache(n, Value(), [A, B])
    drop(cache)
    cache.AddToCache("after", 1, [A])
    assert len(ended) == 3 and cache.GetDependentKeys(LOC, None) == set(keys_of(cache))


def test_a_value_that_holds_its_cache_is_collected():
    class Value:
        pass
    value = Value()
    value.cache = CScopeDependantCache("test", 0, False)
    value.cache.AddToCache("k", value, [A])
    value = weakref.ref(value)
    gc.collect()
    assert value() is None


def test_watching_caches_follow_the_signals_until_their_end(open_workspace, make_cache):
    w = open_workspace({"m.py": "def a():\n    pass\ndef b():\n    pass\n"}, scan=False)
    loc = w.Location("m.py")
    a, b = Scope(loc, "a"), Scope(loc, "b")
    caches = make_cache(), make_cache(watch=True), make_cache(watch=True, track_incomplete_changes=True)

    def left_after(event):
        for cache in caches:
            for scope in (a, b):
                cache.AddToCache(scope.name[0], 1, [scope])
        event()
        return ["".join(sorted(keys_of(cache))) for cache in caches]

    stats = {}
    blockfacts._DbgSetCacheStats(stats)
    try:
        assert left_after(lambda: w.fManager.fInfoCache._EmitScopesModified({loc: {a}}, {loc: {b}})) == ["ab", "b", ""]
    finally:
        blockfacts._DbgSetCacheStats(None)
    assert (stats["test", "inval-content"], stats["test", "inval-incomplete"]) == (2, 1)
    lines = w.fManager.fCacheMgr.GetAnalysis(loc, True)
    assert left_after(lambda: lines.emit("scope-logicals-modified", lines, ["b|0|"])) == ["ab", "a", "a"]
    caches[2].destroy()
    assert left_after(w.fManager.fAnalysisFactory.AnnounceImportResolution) == ["ab", "", "ab"]
