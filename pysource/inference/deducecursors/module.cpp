#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/deducecursors/pools.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/group.hpp"

namespace {

py::Variable _kNotStartedIterValue;

py::Object OrExhausted(py::Object value) { return value ? value : kExhaustedIterValue; }

template <class Iter>
py::Ref<Iter> Itself(Iter& iter) {
  return py::Ref<Iter>(&iter);
}
template <class Iter>
CKindFilter* FilterOf(Iter& iter) {
  return const_cast<CKindFilter*>(iter._fPrefixFilter);
}

// ---- records

py::Object Triple(const InfoEntry* entry) {
  return entry ? py::ToPython(std::tuple(entry->loc, entry->scope_name, InfoBytes(entry->record))) : nullptr;
}

py::Object CurrentTriple(CInfoBytesIter& iter) {
  if (iter.state() == CInfoBytesIter::State::kNotStarted) return _kNotStartedIterValue;
  return OrExhausted(Triple(iter.state() == CInfoBytesIter::State::kAtEntry ? &iter.current() : nullptr));
}

void RegisterInfoBytesIter(py::Module& m) {
  using Iter = CInfoBytesIter;
  py::Class<Iter>(m, "CInfoBytesIter")
      .Open()
      .Init<[](Iter& iter, InfoBytes records, CScope* scope, CDeduceCore* engine, CInferContext* ctx,
               CKindFilter* filter) {
        iter._Init(records, scope, engine, ctx, filter);
        iter.Keep(engine, ctx, filter);
      }>({{"compound_ibytes"}, {"default_scope"}, {"engine"}, {"ctx"}, {"prefix_filter", nullptr}})
      .Iter<Itself<Iter>>()
      .Next<[](Iter& iter) { return Triple(iter.GetNext()); }>()
      .ReadOnly<&Iter::_fCompoundInfoBytes>("_fCompoundInfoBytes")
      .ReadOnly<&Iter::_fDefaultScope>("_fDefaultScope")
      .ReadOnly<&Iter::_fEngine>("_fEngine")
      .ReadOnly<&Iter::_fCtx>("_fCtx")
      .Computed<FilterOf<Iter>>("_fPrefixFilter")
      .ReadOnly<&Iter::_fNextPosition>("_fNextPosition")
      .Computed<CurrentTriple>("_fCurrentTriple")
      .Done();
}

}  // namespace

// ---- answers

template <class T>
struct CSingleResolvedIter::FromPython : T {
  Answer GetNext() override {
    py::Object method = py::FindOverride(this->self(), py::Name<"GetNext">(), py::type<T>);
    if (!method) return T::GetNext();
    py::Object next = py::Call(method.get());
    return next.get() == kExhaustedIterValue.get() ? nullptr : py::As<Answer>(next);
  }
  ResultStart _PopNextLookupResultAndGetNext() override {
    py::Object method = py::FindOverride(this->self(), py::Name<"_PopNextLookupResultAndGetNext">(), py::type<T>);
    if (!method) return T::_PopNextLookupResultAndGetNext();
    py::Object start = py::Call(method.get());
    if (start.get() == kExhaustedIterValue.get()) return {};
    if (py::NativeOrNull<CSingleResolvedInfo>(start.get())) return {.answer = Answer(start)};
    auto [loc, scope_name, record] = py::As<std::tuple<Location, ScopeName, InfoBytes>>(start);
    return {.answer = _GetSingleForInfoBytes(Scope(loc, scope_name), record)};
  }
  PY_OVERRIDES(void, _InitSpecializedClsInfo, (CScope * scope, CDeduceCore* engine, CInferContext* ctx),
               (scope, engine, ctx))
  PY_OVERRIDES(void, _InitClassMismatchTransform, (), ())
  PY_OVERRIDES(Answer, _GetSingleForInfoBytes, (const py::Ref<CScope>& scope, const InfoBytes& ibytes), (scope, ibytes))
  PY_OVERRIDES(Answer, _TransformClassMismatch, (const Answer& single), (single))
};

namespace {

void InitWithRecords(CSingleResolvedIter& iter, InfoBytes records, CScope* scope, CDeduceCore* engine,
                     CInferContext* ctx, CKindFilter* filter, bool transform_singles) {
  iter.Keep(engine, ctx, filter);
  iter._Init(records, scope, engine, ctx, filter, transform_singles);
}

void InitWithResults(CSingleResolvedIter& iter, LookupResults results, CDeduceCore* engine, CInferContext* ctx,
                     CKindFilter* filter, bool transform_singles) {
  iter.Keep(engine, ctx, filter);
  iter._InitWithNameLookupResults(results, engine, ctx, filter, transform_singles);
}

// The constructor and Done, which a subclass reaches through its own _Init and _Clear.
void Construct(CSingleResolvedIter& iter, InfoBytes records, CScope* scope, CDeduceCore* engine, CInferContext* ctx,
               CKindFilter* filter) {
  py::CallMethod(iter.self(), py::Name<"_Init">(), records, scope, engine, ctx, filter, true);
}

void Finish(CSingleResolvedIter& iter) {
  iter.EndReader();
  py::CallMethod(iter.self(), py::Name<"_Clear">());
  GiveBack(iter);
}

py::Object PopNextLookupResult(CSingleResolvedIter& iter) {
  auto start = iter.CSingleResolvedIter::_PopNextLookupResultAndGetNext();
  return start.answer ? start.answer : OrExhausted(Triple(start.first_entry));
}

std::optional<LookupResults> RemainingResults(CSingleResolvedIter& iter) {
  if (iter._fRemainingLookupResults.empty()) return {};
  return LookupResults(iter._fRemainingLookupResults.rbegin(), iter._fRemainingLookupResults.rend());
}

void RegisterSingleResolvedIter(py::Module& m) {
  using Iter = CSingleResolvedIter;
  py::Class<Iter>(m, "CSingleResolvedIter")
      .Open()
      .Init<Construct>({{"compound_ibytes"}, {"default_scope"}, {"engine"}, {"ctx"}, {"prefix_filter", nullptr}})
      .Iter<Itself<Iter>>()
      .Next<[](Iter& iter) { return iter.GetNext(); }>()
      .Method<[](Iter& iter) { return OrExhausted(iter.Iter::GetNext()); }>("GetNext")
      .Method<Finish>("Done")
      .Method<[](Iter& iter) { iter.DropReferences(); }>("_Clear")
      .Method<InitWithRecords>(
          "_Init",
          {{"compound_ibytes"}, {"default_scope"}, {"engine"}, {"ctx"}, {"prefix_filter"}, {"transform_singles", true}})
      .Method<InitWithResults>(
          "_InitWithNameLookupResults",
          {{"lookup_results"}, {"engine"}, {"ctx"}, {"prefix_filter"}, {"transform_singles", true}})
      .Method<&Iter::_InitSpecializedClsInfo>("_InitSpecializedClsInfo", {{"default_scope"}, {"engine"}, {"ctx"}})
      .Method<&Iter::_InitClassMismatchTransform>("_InitClassMismatchTransform")
      .Method<PopNextLookupResult>("_PopNextLookupResultAndGetNext")
      .Method<&Iter::_GetSingleForInfoBytes>("_GetSingleForInfoBytes", {{"scope"}, {"ibytes"}})
      .Method<&Iter::_TransformClassMismatch>("_TransformClassMismatch", {{"single"}})
      .ReadOnly<&Iter::_fInfoBytesIter>("_fInfoBytesIter")
      .ReadOnly<&Iter::_fSpecializedClsDetails>("_fSpecializedClsDetails")
      .Computed<[](Iter&) { return nullptr; }>("_fPendingSingleList")  // no answer is made ahead of its turn
      .Computed<RemainingResults>("_fRemainingLookupResults")
      .ReadOnly<&Iter::_fEngine>("_fEngine")
      .ReadOnly<&Iter::_fCtx>("_fCtx")
      .Computed<FilterOf<Iter>>("_fPrefixFilter")
      .ReadOnly<&Iter::_fTransformSingles>("_fTransformSingles")
      .ReadOnly<&Iter::_fPyiClassForMismatchTransform>("_fPyiClassForMismatchTransform")
      .Done();
}

// ---- scopes

py::Object NextFacts(CBlockFactsIter& iter) {
  const py::Ref<CBlockFacts>* facts = iter.GetNext();
  return facts ? py::Object::Share(facts->OrNone()) : nullptr;
}

py::Object Waiting(const auto& queue) {
  return queue.begun ? py::ToPython(std::vector(queue.items.begin() + queue.taken, queue.items.end())) : nullptr;
}

py::Ref<CBlockFactsIter> BlockFactsIterWithFlags(CScope* scope, CDeduceCore* engine, CInferContext* ctx,
                                                 bool include_builtins, bool attrib_resolution, bool leaf_only,
                                                 bool skip_import_star, Location fallback_leaf_loc) {
  return BlockFactsIter(scope, engine, ctx,
                        {include_builtins, attrib_resolution, leaf_only, skip_import_star, fallback_leaf_loc});
}

}  // namespace

void CBlockFactsIter::Register(py::Module& m) {
  using Iter = CBlockFactsIter;
  py::Class<Iter>(m, "CBlockFactsIter")
      .Init<[](Iter&, py::Rest) { py::Raise(PyExc_NotImplementedError, "Use _BlockFactsIter() function"); }>()
      .Iter<Itself<Iter>>()
      .Next<NextFacts>()
      .Method<[](Iter& iter) { return OrExhausted(NextFacts(iter)); }>("GetNext")
      .Method<GiveBack<Iter>>("Done")
      .Method<[](Iter& iter, CScope* scope, CDeduceCore* engine, CInferContext* ctx, bool builtins, bool attrib,
                 bool leaf_only, bool skip_star, Location fallback) {
        iter.Keep(engine, ctx);
        iter._Init(scope, engine, ctx, {builtins, attrib, leaf_only, skip_star, fallback});
      }>("_Init", {{"scope"},
                   {"engine"},
                   {"ctx"},
                   {"include_builtins"},
                   {"attrib_resolution"},
                   {"leaf_only"},
                   {"skip_import_star"},
                   {"fallback_leaf_loc"}})
      .Method<&Iter::_InitNonBlank>("_InitNonBlank")
      .Method<&Iter::_AddInstanceScopesToExtraList>("_AddInstanceScopesToExtraList",
                                                    {{"leaf_scope"}, {"fallback_leaf_loc"}})
      .Method<&Iter::_InitForClassAttribResolution>("_InitForClassAttribResolution", {{"maybe_leaf_info"}})
      .Method<&Iter::_IsDefScope>("_IsDefScope", {{"block_facts"}})
      .Method<[](Iter& iter, CScope& scope, PyObject*) { return iter._GetNextScope(scope); }>(
          "_GetNextScope", {{"scope"}, {"block_facts"}})
      .Method<&Iter::_AddNonInstanceScopeBasesToExtraList>("_AddNonInstanceScopeBasesToExtraList", {{"is_def"}})
      .Method<&Iter::_FetchScope>("_FetchScope", {{"scope"}, {"add_extra"}})
      .Method<&Iter::_AddToPendingList>("_AddToPendingList", {{"info"}, {"add_extra"}})
      .Method<&Iter::_AddExtraToPendingList>("_AddExtraToPendingList", {{"info"}})
      .Method<[](Iter& iter, CBlockFacts& info) { iter._AddImportStarInfoToExtraList(info); }>(
          "_AddImportStarInfoToExtraList", {{"info"}})
      .Method<&Iter::_GetBlockFactsForImportStar>("_GetBlockFactsForImportStar", {{"imp_loc"}, {"info"}})
      .Method<[](Iter& iter, Location init_loc, CBlockFacts*) { iter._AddImplicitPackageInfoToExtraList(init_loc); }>(
          "_AddImplicitPackageInfoToExtraList", {{"init_loc"}, {"init_info"}})
      .ReadOnly<&Iter::_fEngine>("_fEngine")
      .ReadOnly<&Iter::_fCtx>("_fCtx")
      .ReadOnly<&Iter::fLeafScope>("fLeafScope")
      .ReadOnly<&Iter::fLeafIsInstance>("fLeafIsInstance")
      .ReadOnly<&Iter::fLeafIsClass>("fLeafIsClass")
      .ReadOnly<&Iter::fLeafIsDefLine>("fLeafIsDefLine")
      .ReadOnly<&Iter::fFallbackLeafLoc>("fFallbackLeafLoc")
      .ReadOnly<&Iter::_fIncludeBuiltins>("_fIncludeBuiltins")
      .ReadOnly<&Iter::_fNextScope>("_fNextScope")
      .ReadOnly<&Iter::_fInfoForNextScope>("_fInfoForNextScope")
      .Computed<[](Iter& iter) { return Waiting(iter._fPendingNextInfoList); }>("_fPendingNextInfoList")
      .ReadOnly<&Iter::_fAttribResolution>("_fAttribResolution")
      .Computed<[](Iter& iter) { return Waiting(iter._fRemainingClassScopeList); }>("_fRemainingClassScopeList")
      .ReadOnly<&Iter::_fLeafOnly>("_fLeafOnly")
      .ReadOnly<&Iter::_fSkipImportStar>("_fSkipImportStar")
      .ReadOnly<&Iter::_fLexicalDefSeen>("_fLexicalDefSeen")
      .Computed<[](Iter& iter) {
        Scopes scopes;
        for (const Seen& seen : iter._fPairsSeen)
          scopes.Add(seen.is_package_dir ? NormalizedScope(seen.loc, ScopeName(kPackageDirScope))
                                         : WildcardScope(seen.loc));
        return scopes.empty() ? nullptr : py::ToPython(scopes);
      }>("_fPairsSeen")
      .ReadOnly<&Iter::fCurrBlockFacts>("fCurrBlockFacts")
      .ReadOnly<&Iter::fCurrIncludeNames>("fCurrIncludeNames")
      .ReadOnly<&Iter::fCurrIncludeTypeParams>("fCurrIncludeTypeParams")
      .Done();
}

static void Start(py::Module& m) {
  auto* plain = reinterpret_cast<PyObject*>(&PyBaseObject_Type);
  kExhaustedIterValue = py::Call(plain);
  _kNotStartedIterValue = py::Call(plain);
  gUnusedIters<CInfoBytesIter> = py::MakeList();
  gUnusedIters<CSingleResolvedIter> = py::MakeList();
  gUnusedIters<CBlockFactsIter> = py::MakeList();

  RegisterInfoBytesIter(m);
  RegisterSingleResolvedIter(m);
  CBlockFactsIter::Register(m);

  m.Entry("kExhaustedIterValue", kExhaustedIterValue);
  m.Exported<SingleResolvedIterForLookupResults>("SingleResolvedIterForLookupResults",
                                                 {{"lookup_results"}, {"engine"}, {"ctx"}, {"prefix_filter", nullptr}});
  m.Exported<[](InfoBytes records, CScope* scope, CDeduceCore* engine, CInferContext* ctx, CKindFilter* filter) {
    py::Assert(bool(records));
    return InfoBytesIter(records, scope, engine, ctx, filter);
  }>("InfoBytesIter", {{"compound_ibytes"}, {"default_scope"}, {"engine"}, {"ctx"}, {"prefix_filter", nullptr}});
  m.Exported<SingleResolvedIter>(
      "SingleResolvedIter", {{"compound_ibytes"}, {"default_scope"}, {"engine"}, {"ctx"}, {"prefix_filter", nullptr}});
  m.Exported<ClearedSingleResolvedIter>("ClearedSingleResolvedIter");
  m.Exported<BlockFactsIterWithFlags>("BlockFactsIter", {{"scope"},
                                                         {"engine"},
                                                         {"ctx"},
                                                         {"include_builtins"},
                                                         {"attrib_resolution"},
                                                         {"leaf_only", false},
                                                         {"skip_import_star", false},
                                                         {"fallback_leaf_loc", nullptr}});
  m.Add("kExhaustedIterValue", kExhaustedIterValue);  // for those who call GetNext

  ImportInferenceGroup(m);
  m.Import("", {"typing"});
  m.Import("vexabase.", {"location"});
}

PY_MODULE(pysource, deducecursors, Start)
