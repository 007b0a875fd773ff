// From records to answers: one by one, or by the iterators that Python gets.
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"

namespace {

// Where a record is meant, and when it holds.
struct Place {
  Location loc;
  ScopeName scope_name;
  InfoBytes condition;

  void MoveToModule(Location module) {
    loc = std::move(module);
    scope_name = ModuleScopeName();
  }

  void TakePrefixes(std::string_view& record, CPlaceStash& places) {
    for (std::string_view prefix; !(prefix = TakePrefixRecord(record)).empty();) {
      switch (KindOf(prefix)) {
        case kSpecificUrlKind:
          loc = CreateFromUrl(AfterPrefix(prefix));
          break;
        case kSpecificScopeKind:
          scope_name = ScopeName(AfterPrefix(prefix));
          break;
        case kConditionalKind:
          condition = InfoBytes(AfterPrefix(prefix));
          break;
        case kBuiltinModuleKind:
          MoveToModule(places.GetBuiltinLoc());
          break;
        case kTypingModuleKind:
          MoveToModule(places.GetTypingLoc());
          break;
      }
    }
  }

  // Without a location a literal is one of the builtins, and the hint "().X" is the X of typing.
  void FindHome(InfoBytes& record, CPlaceStash& places) {
    char kind = KindOf(record);
    std::string_view payload = AfterPrefix(record);
    if (kind == kTypedLiteralKind) {
      MoveToModule(places.GetBuiltinLoc());
    } else if ((kind == kTypeHintKind || kind == kInferredTypeHintKind) &&
               payload.starts_with(kTypingModuleSymbolDot)) {
      MoveToModule(places.GetTypingLoc());
      record =
          InfoBytes(Utf8Concat({record.view().substr(0, kPrefixLen), payload.substr(kTypingModuleSymbolDot.size())}));
    }
  }
};

}  // namespace

Answer CDeduceCoreImpl::_SingleResolvedInfo(const InfoBytes& packed, CScope& scope, const InfoBytes& condition,
                                            bool pop_leading) {
  Place place{scope.loc, scope.name, condition};
  std::string_view text = packed;
  if (pop_leading) place.TakePrefixes(text, Places());

  Py_ssize_t logical_i = kUnknownLogicalIndex;
  if (Py_ssize_t suffix = PackedOps().FindLogicalIndexSuffixStart(text); suffix >= 0) {
    logical_i = PackedOps().GetLogicalIndex(text, suffix);
    text = text.substr(0, suffix);
  }
  InfoBytes record = text.size() == packed.size() ? packed : InfoBytes(text);
  if (!place.loc) place.FindHome(record, Places());

  bool stays = place.loc == scope.loc && place.scope_name == scope.name;
  return SingleResolvedInfoWithScope(record, stays ? py::Ref<CScope>(&scope) : Scope(place.loc, place.scope_name),
                                     place.condition, logical_i);
}

Answer CDeduceCoreImpl::_PopPrefixesFromWithinTypeHint(const Answer& single, CInferContext&) {
  if (!single->IsTypeHint()) return single;
  std::string_view hint = AfterPrefix(single->Text());
  while (hint.starts_with('(')) {
    if (FindNonNested(hint, ")", 1) != std::ssize(hint) - 1) return single;
    hint = hint.substr(1, hint.size() - 2);
  }
  if (!hint.starts_with(':')) return single;
  Answer placed = _SingleResolvedInfo(InfoBytes(hint), single->scope.For("loc"), single->conditional);
  return _SingleResolvedInfo(PackedOps().PackTypeHint(placed->ibytes), *placed->scope, placed->conditional, false);
}

ScopeName CDeduceCoreImpl::_GetClassNameOfClassOrInstance(const Answer& single) {
  if (single->IsClass()) return JoinTwoScopeNames(single->scope_name(), single->GetDefinedScopeName());
  return single->IsInstance() ? single->GetClassNameOfInstance() : ScopeName();
}

py::Ref<CSingleResolvedIter> CDeduceCoreImpl::SingleResolvedIter(const InfoBytes& records, CScope& default_scope,
                                                                 CKindFilter* kind_filter, CInferContext& ctx) {
  return ::SingleResolvedIter(records, &default_scope, this, &ctx, kind_filter);
}

py::Ref<CSingleResolvedIter> CDeduceCoreImpl::SingleIterFromLookupResults(const LookupResults& results,
                                                                          CKindFilter* kind_filter, CInferContext& ctx,
                                                                          bool defined_only) {
  if (defined_only && std::ranges::none_of(results, [](const LookupResult& result) { return bool(result.name); }))
    return ClearedSingleResolvedIter();
  return SingleResolvedIterForLookupResults(results, this, &ctx, kind_filter);
}

py::Ref<CBlockFactsIter> CDeduceCoreImpl::BlockFactsIter(CScope& leaf_scope, bool for_attrib, bool leaf_only,
                                                         bool include_builtins, CInferContext& ctx) {
  ScopeWalk walk;
  walk.include_builtins = include_builtins;
  walk.attrib_resolution = for_attrib;
  walk.leaf_only = leaf_only;
  return ::BlockFactsIter(&leaf_scope, this, &ctx, walk);
}
