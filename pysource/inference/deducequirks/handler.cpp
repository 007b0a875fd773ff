/*
 * Sets up the state that the special-case handlers share and gives them two common tests: whether
 * an answer is a given class of typing, and how a class body annotates a name. Init must run
 * before either, since both work through the engine or its place cache.
 */
#include "pysource/inference/deducequirks/handler.hpp"

#include "binding/by_name.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"

// Filled when the module starts; the lookups that filter by kind read them afterwards.
py::Variable _kTypeHintKindFilter, _kDefClassImportKindFilter;

void _CSingleSpecialCasedSupport::Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing_support) {
  CDestroyable::Init();
  _fEngine = std::move(engine);
  _fTypingSupport = std::move(typing_support);
  _fLocCache = py::Attr<"_fLocCache", py::Ref<CPlaceStash>>(_fEngine);
}

bool _CSingleSpecialCasedSupport::IsTypingClass(const Answer& single, std::string_view name) const {
  return single->IsClass() && Places().IsTypingLoc(single->loc()) && single->ClassNameMatches(name);
}

auto _CSingleSpecialCasedSupport::FindAnnotation(const CBlockFacts& body, const InfoBytes& records,
                                                 CInferContext& ctx) const -> Annotation {
  Annotation found;
  if (records.empty()) return found;
  CScope& scope = body.key.For("for_scope").for_scope.For("loc");
  const CKindFilter* annotations = py::Native<CKindFilter>(_kTypeHintKindFilter.get());
  // Later records overwrite earlier ones, so the last of each kind wins. The two parts are set
  // separately, and one may be absent.
  for (const Answer& single : CSingleResolvedIter(records, scope, Engine(), ctx, annotations)) {
    if (single->kind() == kTypeHintKind) found.hint = single->GetTypeHintBytes().ToBytes();
    if (single->kind() == kSetTypeHintKind) found.logical_index = GetLogicalIndexFromInfoBytes(single->ibytes);
  }
  return found;
}
