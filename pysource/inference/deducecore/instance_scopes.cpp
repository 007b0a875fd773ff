// Where the attributes of an instance are: the facts of the instance scope of its class, and of each base.
#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"

namespace {

py::Ref<CClassDetails> FindClass(CDeduceCoreImpl& engine, const py::Ref<CScope>& cls, const Location& fallback_loc,
                                 CInferContext& ctx) {
  _CDetailsStoreImpl& store = engine.Details();
  if (auto details = store.GetClassDetails(cls, ctx)) return details;
  if (fallback_loc)
    if (auto details = store.GetClassDetails(cls->ReplaceLoc(fallback_loc), ctx)) return details;

  // The name may be bound to a class that is defined elsewhere.
  for (const Answer& single : engine.Resolve(FullyScopedForScopeName(cls->loc, RemoveAllScopeIndicies(cls->name)), ctx))
    if (single->IsClass())
      if (auto details = store.GetClassDetails(single->GetDefinedScope(), ctx)) return details;
  return {};
}

// Facts that were merged into the list's come from scopes that nobody asked for by name.
void DependOnMergedScopes(const py::ListOf<Facts>& list, CInferContext& ctx) {
  for (Facts facts : list)
    if (facts && !facts->merged_keys.empty())
      for (FactsKey key : facts->merged_keys) ctx.AddScopeToScopesSeen(key->for_scope);
}

void ReportCutShort(const CScope& instance, const CInferContext& ctx, const py::Ref<CLogger>& log) {
  std::string text = "  info_list for " + std::string(instance.name.view());
  if (ctx.fReasonIncomplete == CInferContext::kCannotScan) {
    text += " is incomplete cannot scan and the following need to be scanned";
    for (const ScanRequest& request : ctx.NeededScans())
      text += String(py::Format("\n    %R", py::ToPython(request).get())).view();
  } else {
    text += " is incomplete because time ran out";
  }
  if (log) py::Call(log.get(), text);
  if (py::gAssertions) py::Print(String(text));
}

void ReportIfOdd(const CScope& instance, const py::ListOf<Facts>& list, const CInferContext& ctx) {
  if (ctx.fIncomplete && ctx.fReasonIncomplete != CInferContext::kMissingImportStar) {
    py::Object needed = ctx.NeedsScans() ? py::ToPython(ctx.NeededScans()) : py::Object::None();
    py::Print(py::Format("  Returned info_list for %U is incomplete %S", instance.name.get(),
                         ctx.fReasonIncomplete.OrNone()));
    py::Print(py::Format("    needs_scan_dict: %R", needed.get()));
  } else if (list.empty()) {
    py::Print(py::Format("  Empty info list for %U", instance.name.get()));
  }
}

// An isolated context keeps its reason to itself. The asker gets it as it would from the cache.
void PassReasonOn(const CInferContext& isolated, CInferContext& asker) {
  if (!isolated.fIncomplete) return;
  asker.MarkAsIncomplete(isolated.fReasonIncomplete);
  if (isolated.fReasonIncomplete == CInferContext::kTooManyTerms) asker.MarkIncompleteForTooManyTerms();
}

}  // namespace

py::ListOf<Facts> CDeduceCoreImpl::_GetInstanceScopeList(CScope& leaf_scope, const Location& fallback_leaf_loc,
                                                         CInferContext& ctx) {
  CContextAwareCache& cache = _fInstanceScopeListCache.For("FindCachedResult");
  Term key = leaf_scope.AsExpr();
  if (!ctx.fIgnoreCache)
    if (auto cached = cache.FindCachedResult<py::ListOf<Facts>>(key, &ctx)) return cached;
  if (ctx.IsolatedIgnoringTermLookedFor(key)) {
    ctx.MarkIncompleteForRecursiveInference(key);
    return {};
  }

  SubContext sub(ctx, SubContext::kIsolated);
  sub->SetWholeExpr(key, true);
  py::ListOf<Facts> list = _BuildInstanceScopeList(leaf_scope, fallback_leaf_loc, sub);
  const Reason& reason = sub->fReasonIncomplete;
  if (sub->abandoned || reason == CInferContext::kOutOfTime || reason == CInferContext::kCannotScan) {
    ReportCutShort(leaf_scope, sub, fLog);
  } else {
    DependOnMergedScopes(list, sub);
    // While the bases are still sought, what is missing may be theirs.
    const bool lacks_bases = bool(Details().FindUnfinished(leaf_scope.ClassForInstance()));
    if (lacks_bases) ctx.MarkAsIncomplete(CInferContext::kRecursiveInference);
    else cache.StoreCachedResult(key, list, sub);
    if (py::gAssertions) ReportIfOdd(leaf_scope, list, sub);
  }
  PassReasonOn(sub, ctx);
  return list;
}

py::ListOf<Facts> CDeduceCoreImpl::_BuildInstanceScopeList(CScope& leaf_scope, const Location& fallback_leaf_loc,
                                                           CInferContext& ctx) {
  py::Assert(leaf_scope.IsInstance() && leaf_scope.name != kClassInstanceSuffixAsStr);
  auto list = py::ListOf<Facts>::New();
  py::Ref<CClassDetails> cls = FindClass(*this, leaf_scope.ClassForInstance(), fallback_leaf_loc, ctx);
  if (!cls) return list;

  auto add = [&](const CDeducedTraits& details) {
    list.Append(GetBlockFacts(*details.DefinedScope().InstanceForClass(), ctx));
  };
  add(*cls);
  for (auto base : cls->fAllBaseDetailsList) add(base.For("fDefinedScope"));
  return list;
}
