// The walk that Python can take and override step by step. With time enough it offers what the usual one does.
#include "binding/by_name.hpp"
#include "pysource/answers/suggestionmaker/suggestionmaker.hpp"
#include "pysource/inference/deducecursors/block_facts_iter.hpp"

void CSuggestionMaker::AddNamesByName(const Answer& single, CInferContext& ctx) {
  py::Object builder = py::Object::Share(self());
  if (py::Object scopes = py::Ask<"_GetScopeIter">(builder, single, &ctx); !scopes.IsNone())
    py::Ask<"_AddToCompletionNames">(builder, scopes, &ctx);
}

void CSuggestionMaker::_AddToCompletionNames(CBlockFactsIter& scopes, CInferContext& ctx) {
  ForEachView(scopes, ctx, [&](const FactsView& view) {
    FactsContext sub(view, ctx);
    py::Ask<"_AddNamesFromInfoBytesDict">(py::Object::Share(self()), &scopes, view.facts, view.inst_names,
                                          view.include_private, view.imported, &*sub);
  });
}

void CSuggestionMaker::_AddNamesFromInfoBytesDict(CBlockFactsIter& scopes, const FactsView& view, CInferContext& ctx) {
  for (RecordsByName names = view.Names(); auto [name, records] : names)
    if (records && !Dict().Contains(name) && MayOffer(view, name))
      py::Ask<"_MaybeAddSingleName">(py::Object::Share(self()), &scopes, view.facts, name, records, view.inst_names,
                                     view.scope, view.imported, view.from_base_cls, &ctx);
}

bool CSuggestionMaker::_MaybeAddSingleName(const FactsView& view, const String& name, const InfoBytes& records,
                                           CInferContext& ctx) {
  std::optional<OfferedName> offered = Examine(view, name, records, ctx);
  if (offered) Enter(view, *offered, MeaningOf(view, *offered, ctx));
  return offered.has_value();
}
