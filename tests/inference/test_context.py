import io
import math
import time

import pytest
from references import keeps_no_references
from pysource import deduceframe
from pysource._quickreach import CLogger
from pysource.deduceframe import CContextAwareCache, CInferContext
from pysource.namefacts import Scope
from vexabase import location

LOC = location.CreateFromUrl("file:/p/a.py")
A, B, C = (Scope(LOC, name) for name in "abc")
IMPORT, OTHER_IMPORT = (LOC, "os", None), (LOC, "a", LOC)


def top(**options):
    return CInferContext(**{"end_time": math.inf, "logger": CLogger("test"), **options})


def chain(names):
    """A context for each letter, which is its whole expression. A capital one is isolated."""
    contexts = [top(whole_expr=A.ExprIn(names[0]))]
    for name in names[1:]:
        contexts.append(contexts[-1].SubContext(name.isupper()))
        contexts[-1].SetWholeExpr(A.ExprIn(name.lower()), True)
    return contexts


def reasons(contexts):
    """The first letter of each one's reason."""
    assert all(ctx.fIncomplete == bool(ctx.fReasonIncomplete) for ctx in contexts)
    return "".join((ctx.fReasonIncomplete or ".")[0] for ctx in contexts)


@pytest.fixture
def cache():
    made = CContextAwareCache("test", 0)
    yield made
    made.destroy()


# ---- contexts

def test_a_child_inherits_and_a_used_context_remembers_nothing():
    parent = top(dont_scan=True, ignore_cache=True, max_terms_to_look_for=5, whole_expr=A.ExprIn("x"))
    child = parent.SubContext()
    child.SetWholeExpr(A.ExprIn("y"), True)
    assert (child.end_time, child.fDontScan, child.fIgnoreCache, child.fMaxTermsToLookFor) == (math.inf, True, True, 5)
    assert (len(child.fTermsLookedFor), len(parent.fTermsLookedFor)) == (2, 1)
    child.AddToNeedsScan({(B, ":scan")})
    child.StartIsolating("cannot-scan")
    child._Abandon()
    child.Done()
    child.Done()

    other = top()
    again, second = other.SubContext(), other.SubContext()
    assert again is child and second is not child
    assert not any([again.abandoned, again.fIncomplete, again.fDontScan, again.fTermsLookedFor, again.fWholeExpr,
                    again.fNeedsScan, again.ScopesSeen(), again._fIsolatedCount, again._fIsolatedFromReasons])


def test_an_isolated_child_knows_no_terms_from_above():
    *_, last = chain("abC")
    assert last.fTermsLookedFor == {A.ExprIn("c")} and last.IsolatedIgnoringTermLookedFor(A.ExprIn("a"))
    assert (last._FindTopExpr(True), last._FindTopExpr(False)) == (A.ExprIn("c"), A.ExprIn("a"))


@pytest.mark.parametrize("names, mark, expected", [
    ("abcd", lambda ctx: ctx.MarkAsIncomplete("cannot-scan"), "cccc"),
    ("abCd", lambda ctx: ctx.MarkIncompleteForUnresolvedBaseClass(), "..uu"),
    ("abCd", lambda ctx: ctx.MarkAsIncomplete("cannot-scan", False), "cccc"),
    ("abcd", lambda ctx: ctx.MarkIncompleteForRecursiveInference(A.ExprIn("b")), "..rr"),
    ("abcd", lambda ctx: ctx.MarkIncompleteForTooManyTerms(), ".ttt"),
    ("aBcd", lambda ctx: ctx.MarkIncompleteForTooManyTerms(), "..tt"),
    ("abCd", lambda ctx: (ctx.MarkAsIncomplete("cannot-scan"), ctx._Abandon()), "oocc"),
    ("abcd", lambda ctx: (ctx.MarkAsIncomplete("cannot-scan"), ctx.MarkIncompleteForTooManyTerms()), "cttt"),
    ("abCd", lambda ctx: (ctx.MarkAsIncomplete("cannot-scan", False), ctx.ClearIncomplete()), "cc..")])
def test_how_far_a_reason_travels(names, mark, expected):
    contexts = chain(names)
    mark(contexts[-1])
    assert reasons(contexts) == expected


def test_isolation_from_one_reason_holds_it_back_until_its_end():
    contexts = _, middle, last = chain("abc")
    for _ in range(2):
        middle.StartIsolating("missing-import-star")
    last.MarkAsIncomplete("missing-import-star")
    for expected in (".mm", "mmm"):
        middle.EndIsolating("missing-import-star")
        assert reasons(contexts) == expected
    contexts = _, middle, last = chain("aBc")
    middle.StartIsolating("missing-import-star")
    last.MarkAsIncomplete("cannot-scan")
    assert reasons(contexts) == "ccc"


def test_time():
    ctx = top(end_time=-1)
    assert ctx.end_time == ctx._fStartTime + deduceframe.kMaxInferenceTime
    late = top(end_time=0)
    child = late.SubContext(True)
    assert not top().OutOfTime() and child.OutOfTime() and late.abandoned and reasons([late, child]) == "oo"


def test_what_children_rest_on_reaches_the_parent_and_no_shared_set_changes():
    parent, shared = top(), frozenset({A})
    first = parent.SubContext()
    first.UpdateScopesSeen(shared)
    first.Done()
    assert parent.ScopesSeen() is shared

    second = parent.SubContext(True)
    second.AddScopeToScopesSeen(Scope(LOC, "b[int]"))
    second.AddResolvedImport(*IMPORT)
    second.AddToNeedsScan({(C, ":scan")})
    before = second.ScopesSeen()
    second.Done()
    assert (parent.ScopesSeen(), parent.ResolvedImports(), parent.fNeedsScan) == ({A, B, C}, {IMPORT}, {(C, ":scan")})
    assert parent.ScopesSeen() is parent.ScopesSeen() and (shared, before) == ({A}, {B, C})


def test_sets_of_scopes_unite_in_every_way_they_can_overlap():
    scopes = [Scope(LOC, f"f{n}") for n in range(6)]
    subsets = [frozenset(scope for i, scope in enumerate(scopes) if bits >> i & 1) for bits in range(64)]
    for first in subsets:
        for second in subsets:
            ctx = top()
            ctx.UpdateScopesSeen(first)
            ctx.UpdateScopesSeen(second)
            assert ctx.ScopesSeen() == first | second


def test_the_log_is_indented_by_steps_and_children():
    logger, out = CLogger("log"), io.StringIO()
    logger.SetOutputFile(out)
    ctx = top(logger=logger, end_time=-1)
    assert ctx.end_time == ctx._fStartTime + max(deduceframe.kLoggingInferenceTime, deduceframe.kMaxInferenceTime)
    ctx.BeginSubStep("x")
    ctx.SubContext().Log("%d inside", [1])
    ctx.EndSubStep(None)
    assert out.getvalue().splitlines() == ["log: Begin sub step: 'x'", "log:     1 inside", "log: End sub step: None"]


# ---- the cache

def test_a_hit_leaves_the_asker_as_if_it_had_done_the_work(cache):
    worker, asker = top(), top()
    worker.AddScopeToScopesSeen(A)
    worker.AddResolvedImport(*IMPORT)
    worker.MarkAsIncomplete("missing-import-star")
    cache.StoreCachedResult("k", "result", worker)
    cache.StoreCachedResult("loose", "result", worker, True)
    assert (cache.FindCachedResult("other", asker, 5), cache.FindCachedResult("k", asker)) == (5, "result")
    assert (asker.ScopesSeen(), asker.ResolvedImports(), reasons([asker])) == ({A}, {IMPORT}, "m")
    cache._fScopeDependentCache.InvalidateScopes(LOC, {A}, None)
    assert (cache.FindCachedResult("k", None), cache.FindCachedResult("loose", None)) == (None, "result")


@pytest.mark.parametrize("reason, abandoned, had_its_time, kept_as", [
    ("unresolved-base-class", False, False, "u"), ("recursive-inference", False, True, None), ("cannot-scan", False, True, None),
    (None, True, False, None), (None, True, True, "o"),
    ("missing-import-star", True, False, None), ("missing-import-star", True, True, "o")])
def test_which_incomplete_results_are_kept(cache, reason, abandoned, had_its_time, kept_as):
    cache.StoreCachedResult("k", "earlier", top())
    worker, asker = top(), top()
    worker._fStartTime = time.time() + (-1e6 if had_its_time else 1e6)
    if reason:
        worker.MarkAsIncomplete(reason)
    if abandoned:
        worker._Abandon()
    cache.StoreCachedResult("k", "result", worker)
    assert (cache.FindCachedResult("k", asker), reasons([asker])) == (("result", kept_as) if kept_as else (None, "."))


def test_a_result_cut_short_serves_only_askers_without_more_room(cache):
    worker = chain("abcd")[-1]
    worker.MarkIncompleteForTooManyTerms()
    cache.StoreCachedResult("k", "short", worker)
    assert cache.FindCachedResult("k", None) is cache.FindCachedResult("k", chain("xy")[-1]) is None
    askers = chain("xyz")
    askers[-1].MarkAsIncomplete("missing-import-star")
    assert (cache.FindCachedResult("k", askers[-1]), reasons(askers)) == ("short", "mtt")


def test_a_scan_follows_a_chain_of_calls_again_and_takes_a_tangle_as_it_is(cache):
    for scopes, taken in ((5, None), (500, "short")):
        worker, scan = chain("abcd")[-1], top(dont_scan=True)
        worker.UpdateScopesSeen({Scope(LOC, f"f{i}") for i in range(scopes)})
        worker.MarkIncompleteForTooManyTerms()
        cache.StoreCachedResult("k", "short", worker)
        assert (cache.FindCachedResult("k", scan), cache.FindCachedResult("k", top())) == (taken, None)
    cache.StoreCachedResult("scan", "short", scan)  # what it makes of that serves no question
    assert (cache.FindCachedResult("scan", top(dont_scan=True)), cache.FindCachedResult("scan", top())) == ("short", None)


def test_a_result_that_is_extended_rests_on_both_contexts(cache):
    result, worker, later, asker = [], top(), top(), top()
    for ctx, scope, resolved in ((worker, A, IMPORT), (later, B, OTHER_IMPORT)):
        ctx.AddScopeToScopesSeen(scope)
        ctx.AddResolvedImport(*resolved)
    cache.StoreCachedResult("k", result, worker)
    cut_short = chain("ab")[-1]
    cut_short.MarkIncompleteForTooManyTerms()
    attempts = ("other", result, later), ("k", [], later), ("k", result, cut_short), ("k", result, later)
    assert [cache.UpdateCachedResult(*attempt) for attempt in attempts] == [False, False, False, True]
    assert cache.FindCachedResult("k", asker) is result
    assert (asker.ScopesSeen(), asker.ResolvedImports(), asker.fIncomplete) == ({A, B}, {IMPORT, OTHER_IMPORT}, False)


def test_no_references_are_kept(cache):
    parent = top()

    def ask():
        ctx = parent.SubContext()
        ctx.SetWholeExpr(A.ExprIn("x"), True)
        ctx.AddScopeToScopesSeen(B)
        ctx.AddResolvedImport(*IMPORT)
        cache.StoreCachedResult("k", deduceframe.ResolveResult(frozenset(), None), ctx)
        cache.FindCachedResult("k", ctx)
        ctx.Done()
    keeps_no_references(ask)
