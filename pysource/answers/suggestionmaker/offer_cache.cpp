#include "pysource/answers/suggestionmaker/offer_cache.hpp"

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/context_aware_cache.hpp"

namespace {

constexpr int kMaxOffers = 1000;

py::Variable gOffers;
const CDeduceCore* gEngine = nullptr;  // whose they are

void ForgetOffers(PyObject*, PyObject* engine) {
  if (!gOffers || gEngine->self() != engine) return;
  py::Ref<CContextAwareCache>(std::exchange(gOffers.value, {}))->destroy();
  gEngine = nullptr;
}

py::Ref<CContextAwareCache> OffersOf(CDeduceCore& engine) {
  if (gEngine != &engine) {
    if (gEngine) ForgetOffers(nullptr, gEngine->self());
    py::CallMethod(engine.self(), py::Name<"connect">(), "destroy",
                   py::MakeFunction<&ForgetOffers>("_ForgetOffers", {{"engine"}}, nullptr));
    gOffers = CContextAwareCache::New("completions", kMaxOffers);
    gEngine = &engine;
  }
  return py::Ref<CContextAwareCache>(gOffers.value);
}

// An entry is (words, rest, Source).
py::Object Source(const FactsView& view) { return py::MakeTuple(view.Names(), view.facts->import_all_set); }

}  // namespace

py::Object OfferKey(const FactsView& view, std::initializer_list<bool> options) {
  int flags = 0;
  for (bool flag : options) flags = 2 * flags + flag;
  for (bool flag : {view.inst_names, view.include_private, view.imported, view.from_base_cls, view.include_names,
                    view.include_type_params, view.of_instance, view.of_class, view.facts->from_import_star})
    flags = 2 * flags + flag;
  return py::ToPython(std::tuple(view.OwnScope(), view.Names().size(), view.facts->import_all_set.size(), flags));
}

Offer FindOffer(CDeduceCore& engine, const py::Object& key, const FactsView& view, CInferContext& ctx) {
  py::Object found = engine.destroyed() ? nullptr : OffersOf(engine)->FindCachedResult(key, &ctx);
  if (!found || !py::Equal(PyTuple_GET_ITEM(found.get(), 2), Source(view).get())) return {};
  return {py::As<Completions>(PyTuple_GET_ITEM(found.get(), 0)),
          py::As<RecordsByName>(PyTuple_GET_ITEM(found.get(), 1))};
}

void StoreOffer(CDeduceCore& engine, const py::Object& key, const FactsView& view, const Offer& offer,
                CInferContext& sub_ctx) {
  if (engine.destroyed()) return;
  // No name in an offer needs more time, so it is stored from a context that knows nothing of a lack of it.
  SubContext in_time(sub_ctx);
  in_time->AddScopeToScopesSeen(view.OwnScope());
  in_time->UpdateScopesSeen(sub_ctx.ScopesSeen());
  in_time->UpdateResolvedImports(sub_ctx.ResolvedImports());
  if (const Reason& reason = sub_ctx.fReasonIncomplete; reason && reason != CInferContext::kOutOfTime)
    in_time->MarkAsIncomplete(reason);
  py::Object entry = py::MakeTuple(offer.words, offer.rest, Source(view));
  OffersOf(engine)->StoreCachedResult(key, entry, in_time);
}
