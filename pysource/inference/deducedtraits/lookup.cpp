// One record for each scope: found in the cache, or made as the kind of the scope demands.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/statistics.hpp"

py::Variable _gDbgDetailsStats;

namespace {

constexpr int kMaxContextDepth = 500;  // a record needs that of the scope around it, and scopes nest without end

void CountCreation(const char* how) { AddToStatistic(_gDbgDetailsStats, std::pair("details-create", how)); }

}  // namespace

Details _CDetailsStoreImpl::FindUnfinished(const py::Ref<CScope>& scope) const {
  for (const UnfinishedClass& unfinished : unfinished_)
    if (unfinished.asked_for == scope || unfinished.details->fDefinedScope == scope) return unfinished.details;
  return {};
}

Details _CDetailsStoreImpl::FindKnown(const py::Ref<CScope>& scope, CInferContext& ctx, bool* known_to_have_none) {
  if (Details unfinished = FindUnfinished(scope)) {
    ctx.AddScopeToScopesSeen(scope);
    return unfinished;
  }
  if (ctx.fIgnoreCache) return {};
  py::Object cached = _fClassDetailsCache.For("FindCachedResult").FindCachedResult(scope, &ctx);
  if (known_to_have_none) *known_to_have_none = cached && cached.IsNone();
  return py::As<Details>(cached);
}

Details _CDetailsStoreImpl::_GetDetailsForScope(const py::Ref<CScope>& scope, CInferContext& ctx, char kind_hint) {
  if (!scope || scope->IsTopLevelModule() || scope->IsInstance()) return {};
  bool known_to_have_none = false;
  if (Details known = FindKnown(scope, ctx, &known_to_have_none)) return known;
  if (py::Ref<CScope> in_primary = scope->GetScopeInPrimaryLoc())
    if (Details known = FindKnown(in_primary, ctx)) return known;
  if (known_to_have_none && !IsDefKind(kind_hint)) return {};  // with the hint a def is found without its own facts
  if (ctx.Depth() > kMaxContextDepth) {
    ctx._Abandon();
    return {};
  }

  SubContext sub(ctx);
  sub->AddScopeToScopesSeen(scope);
  Details details = _CreateDetailsForScope(scope, sub, kind_hint);
  if (sub->fIncomplete) sub->Log("Incomplete in _GetDetailsForScope: %r", scope);

  auto is_this = [&](const UnfinishedClass& unfinished) { return unfinished.details.get() == details.get(); };
  if (std::ranges::any_of(unfinished_, is_this)) return details;  // who is making it will store it
  CContextAwareCache& cache = _fClassDetailsCache.For("StoreCachedResult");
  if (details) cache.StoreCachedResult(details->fDefinedScope, details, sub);
  if (!details || details->fDefinedScope != scope)
    cache.StoreCachedResult(scope, py::Object::Share(details.OrNone()), sub);
  return details;
}

Details _CDetailsStoreImpl::_CreateDetailsForScope(const py::Ref<CScope>& scope, CInferContext& ctx, char kind_hint) {
  if (ScopeNameOps().IsTypeAliasPseudoName(scope->name)) {
    ScopeName alias = ScopeNameOps().ExtractLeafTypeAliasName(scope->LeafName(true, true));
    return alias.empty() ? nullptr : GetTypeAliasDetailsForName(scope->Parent()->ExprIn(alias), ctx);
  }
  if (ScopeNameOps().IsDefLinePseudoName(scope->name)) return _CreateDefLineDetails(scope, ctx);
  if (scope->NameMatches("None", true, false)) {  // no file defines that class
    Location builtins = Places().GetBuiltinLoc();
    return builtins ? CreateUnlessKnown(scope, {CreateSingleResolvedForClass(builtins, scope->name)}, ctx) : Details();
  }
  if (IsDefKind(kind_hint)) {
    Definitions defs = Typing()._FindAllClsOrDefSingles(*scope, kind_hint, ctx, true);
    if (_gDbgDetailsStats) CountCreation(defs.empty() ? "hint-fallback" : "hint-fast");
    if (!defs.empty()) return CreateUnlessKnown(scope, defs, ctx);
  }
  Definitions classes = Typing()._FindAllClsOrDefSingles(*scope, kClassKind, ctx);
  return classes.empty() ? CreateByFacts(scope, ctx) : CreateUnlessKnown(scope, classes, ctx);
}

// The scope's facts tell its kind, and the file in which it really stands.
Details _CDetailsStoreImpl::CreateByFacts(const py::Ref<CScope>& scope, CInferContext& ctx) {
  Facts facts = Engine().GetBlockFacts(*scope, ctx);
  if (!facts) return {};
  py::Ref<CScope> target = facts->key->for_scope;
  if (facts->specialized_scope_name && !target->IsSpecialized())
    target = target->ReplaceName(SpecializeScopeName(target->name, facts->specialized_scope_name));
  Definitions singles = Typing()._FindAllClsOrDefSingles(*target, facts->scope_kind, ctx);
  if (!singles.empty()) return CreateUnlessKnown(scope, singles, ctx);
  ctx.OutOfTime();  // if that is the reason, the context must say so; else it stands under a false condition
  return {};
}

// A definition may lie elsewhere than where it was asked for: only in the stub, or in the builtins for typing's Tuple.
// It has one record by whichever way it is reached.
Details _CDetailsStoreImpl::CreateUnlessKnown(const py::Ref<CScope>& scope, const Definitions& all_singles,
                                              CInferContext& ctx) {
  const Answer& primary = all_singles.front();
  py::Ref<CScope> defined = primary ? primary->GetDefinedScope() : nullptr;
  if (!defined) return {};
  if (defined != scope) {
    if (Details known = FindKnown(defined, ctx)) return known;
    if (Typing().IsSpecialForm(*scope) && !Typing().IsSpecialForm(*defined)) return _GetDetailsForScope(defined, ctx);
  }
  if (primary->IsClass()) return _CreateClassDetails(scope, all_singles, ctx);
  return _CreateCallableDetails(scope, all_singles, ctx);
}
