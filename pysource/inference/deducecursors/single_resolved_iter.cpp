#include "pysource/inference/deducecursors/single_resolved_iter.hpp"

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/deducecursors/pools.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"

// ---- beginning and ending

void CSingleResolvedIter::Begin(CDeduceCore* engine, CInferContext* ctx, const CKindFilter* prefix_filter,
                                bool transform_singles) {
  Borrow(engine, ctx);
  _fPrefixFilter = prefix_filter;
  _fTransformSingles = transform_singles;
  _fPyiClassForMismatchTransform = {};
  _fRemainingLookupResults.clear();
}

void CSingleResolvedIter::_Init(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine,
                                CInferContext* ctx, const CKindFilter* prefix_filter, bool transform_singles) {
  Begin(engine, ctx, prefix_filter, transform_singles);
  DropReader();
  if (compound_ibytes) {
    OpenReader(std::move(compound_ibytes), default_scope);
    _InitSpecializedClsInfo(default_scope, engine, ctx);
  }
  _InitClassMismatchTransform();
}

void CSingleResolvedIter::_InitWithNameLookupResults(const LookupResults& lookup_results, CDeduceCore* engine,
                                                     CInferContext* ctx, const CKindFilter* prefix_filter,
                                                     bool transform_singles) {
  Begin(engine, ctx, prefix_filter, transform_singles);
  for (const LookupResult& result : lookup_results | std::views::reverse)
    if (result.name) _fRemainingLookupResults.push_back(result);
  _InitClassMismatchTransform();
}

void CSingleResolvedIter::_Clear() {
  DropReader();
  _fSpecializedClsDetails = {};
  Begin(nullptr, nullptr, nullptr, true);
}

void CSingleResolvedIter::OpenReader(InfoBytes compound_ibytes, CScope* default_scope) {
  if (IsHeldByPython()) {
    pooled_reader_ = InfoBytesIter(std::move(compound_ibytes), default_scope, _fEngine, _fCtx,
                                   const_cast<CKindFilter*>(_fPrefixFilter));
    _fInfoBytesIter = pooled_reader_.native();
  } else {
    own_reader_._Init(std::move(compound_ibytes), default_scope, _fEngine, _fCtx, _fPrefixFilter);
    _fInfoBytesIter = &own_reader_;
  }
}

void CSingleResolvedIter::DropReader() {
  _fInfoBytesIter = nullptr;
  pooled_reader_ = {};
}

void CSingleResolvedIter::EndReader() {
  _fInfoBytesIter = nullptr;
  if (py::Ref<CInfoBytesIter> reader = std::move(pooled_reader_)) GiveBack(*reader);
}

int CSingleResolvedIter::VisitReferences(visitproc visit, void* arg) {
  if (int stop = py::VisitEach(visit, arg, pooled_reader_, _fSpecializedClsDetails)) return stop;
  return Cursor::VisitReferences(visit, arg);
}

void CSingleResolvedIter::DropReferences() {
  _Clear();
  Cursor::DropReferences();
}

// ---- answers

Answer CSingleResolvedIter::GetNext() {
  const InfoEntry* entry = NextEntry();
  while (!entry && !_fRemainingLookupResults.empty()) {
    ResultStart start = _PopNextLookupResultAndGetNext();
    if (start.answer) return start.answer;
    entry = start.first_entry;
  }
  return entry ? _GetSingleForInfoBytes(entry->Scope(), InfoBytes(entry->record)) : nullptr;
}

const InfoEntry* CSingleResolvedIter::NextEntry() {
  const InfoEntry* entry = _fInfoBytesIter ? _fInfoBytesIter->GetNext() : nullptr;
  if (!entry) EndReader();
  return entry;
}

CSingleResolvedIter::ResultStart CSingleResolvedIter::_PopNextLookupResultAndGetNext() {
  if (_fRemainingLookupResults.empty()) return {};
  LookupResult result = std::move(_fRemainingLookupResults.back());
  _fRemainingLookupResults.pop_back();

  CScope& own_scope = result.name->scope.For("ReplaceLoc");
  std::string_view name = result.name->name;
  name.remove_prefix(name.starts_with('.'));
  if (own_scope.IsTopLevelModule() && Engine().Typing().IsSpecialForm(own_scope.loc, name)) {
    Answer form = Engine().Typing().GetSingleForSpecialFormName(name, /*instance=*/false, Context());
    if (form && _fPrefixFilter && !_fPrefixFilter->KindMatches(form->kind())) return {};
    return {.answer = form};
  }

  // The records are meant in the file whose facts hold them, but are specialized as the name's own scope is.
  const Location& holder = result.key.For("for_scope").for_scope.For("loc").loc;
  OpenReader(std::move(result.records), own_scope.ReplaceLoc(holder).native());
  if (!NextEntry()) return {};
  _InitSpecializedClsInfo(&own_scope, _fEngine, _fCtx);
  return {.answer = {}, .first_entry = _fInfoBytesIter ? &_fInfoBytesIter->current() : nullptr};
}

Answer CSingleResolvedIter::_GetSingleForInfoBytes(const py::Ref<CScope>& scope, const InfoBytes& ibytes) {
  if (!_fInfoBytesIter) py::NoneHasNo("_fEngine");
  Answer single = Engine()._SingleResolvedInfo(ibytes, scope.For("loc"), {}, /*pop_leading=*/false);
  if (!_fTransformSingles) return single;
  if (_fPyiClassForMismatchTransform) single = _TransformClassMismatch(single);
  if (Details specialized = _fSpecializedClsDetails) {
    single = specialized->SpecializeSingle(single);
    if (single.For("kind").kind() == kTypeHintKind) single = Engine()._PopPrefixesFromWithinTypeHint(single, Context());
  }
  return single;
}

// ---- specialization

void CSingleResolvedIter::_InitSpecializedClsInfo(CScope* default_scope, CDeduceCore* engine, CInferContext* ctx) {
  _fSpecializedClsDetails = {};
  if (!default_scope || !engine || !ctx || !default_scope->IsSpecialized()) return;
  py::Ref<CScope> outermost;
  for (py::Ref<CScope> scope(default_scope); scope && !scope->IsTopLevelModule(); scope = scope->Parent())
    if (scope->IsLeafSpecialized()) outermost = scope;
  if (!outermost) return;
  _fSpecializedClsDetails =
      engine->Details().GetDetails(outermost->IsInstance() ? outermost->ClassForInstance() : outermost, *ctx);
}

// ---- a function in the source that is a class in the stub

void CSingleResolvedIter::_InitClassMismatchTransform() {
  if (!_fTransformSingles) return;
  if (_fPrefixFilter && !_fPrefixFilter->KindMatches(kFunctionKind) && !_fPrefixFilter->KindMatches(kClassKind)) return;
  if (_fInfoBytesIter) FindClassMismatch(_fInfoBytesIter->_fCompoundInfoBytes, _fInfoBytesIter->_fDefaultScope);
  else if (!_fRemainingLookupResults.empty())
    FindClassMismatch(_fRemainingLookupResults.back().records, _fRemainingLookupResults.back().name->scope);
}

void CSingleResolvedIter::FindClassMismatch(InfoBytes records, py::Ref<CScope> default_scope) {
  // Few names have both kinds of record, and that shows without reading them.
  if (!InfoContains(records, ".pyi") || !InfoContains(records, kClassPrefix) || !InfoContains(records, kFunctionPrefix))
    return;
  static const CKindFilter& kClassAndFunction = *new CKindFilter{kClassPrefix, kFunctionPrefix};
  CInfoBytesIter reader;
  reader._Init(records, default_scope.native(), _fEngine, _fCtx, &kClassAndFunction);
  TextPiece stub_class;
  bool has_function_in_source = false;
  for (const InfoEntry& entry : reader) {
    bool in_stub = Engine().Places().IsPyiLocation(entry.loc);
    if (entry.kind() == kFunctionKind) has_function_in_source |= !in_stub;
    else if (in_stub) stub_class = entry.record;
  }
  if (!stub_class.IsNone() && has_function_in_source)
    _fPyiClassForMismatchTransform = InfoBytes(stub_class.substr(0, stub_class.find('(')));
}

Answer CSingleResolvedIter::_TransformClassMismatch(const Answer& single) {
  if (!_fPyiClassForMismatchTransform || !single.For("kind").IsFunction()) return single;
  return single->ReplaceInfoBytes(_fPyiClassForMismatchTransform);
}
