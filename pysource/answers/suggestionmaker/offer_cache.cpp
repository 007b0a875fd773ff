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

size_t AddressOf(const py::Object& o) { return reinterpret_cast<size_t>(o.get()); }

}  // namespace

py::Object OfferKey(const RecordView& view, int options) {
  for (bool flag : {view.inst_names, view.include_private, view.imported, view.from_base_cls, view.include_names,
                    view.include_type_params, view.of_instance, view.of_class, view.facts->from_import_star})
    options = 2 * options + flag;
  return py::ToPython(
      std::tuple(view.OwnScope(), AddressOf(view.Names()), AddressOf(view.facts->import_all_set), options));
}

Completions FindOffer(CDeduceCore& engine, const py::Object& key, CInferContext& ctx) {
  py::Object found = engine.destroyed() ? nullptr : OffersOf(engine)->FindCachedResult(key, &ctx);
  return found ? py::As<Completions>(PyTuple_GET_ITEM(found.get(), 0)) : Completions();
}

void StoreOffer(CDeduceCore& engine, const py::Object& key, const RecordView& view, const Completions& offer,
                CInferContext& sub_ctx) {
  if (engine.destroyed()) return;
  // What the key names by its address lives as long as the entry.
  py::Object entry = py::MakeTuple(offer, view.Names(), view.facts->import_all_set);
  sub_ctx.AddScopeToScopesSeen(view.OwnScope());
  OffersOf(engine)->StoreCachedResult(key, entry, sub_ctx);
}
