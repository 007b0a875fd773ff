/*
 * Reduces answers in two passes over shared sets. The first sorts them by kind: plain ones are
 * added directly, literals as instances, and special forms and hints go through Expand, which
 * feeds what they stand for back into the same pass. The second removes generic classes without
 * subscripts, and so needs the complete set. ReduceAnswers uses a new reducer for one call;
 * whoever keeps a reducer has to call Clear between reductions, as ReduceResolved doesn't.
 */
#include "pysource/inference/canonicalize/reducer.hpp"

#include <absl/cleanup/cleanup.h>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"

Answers ReduceAnswers(CDeduceCore& engine, const Answers& resolved, ReduceOptions options, CInferContext& ctx) {
  CResolvedReducerImpl reducer;
  reducer._Init(py::Ref<CDeduceCore>(&engine), engine._fTypingGenericSupport, engine._fLocCache, options);
  return reducer.ReduceResolved(resolved, &ctx);
}

Answers CResolvedReducer::ReduceResolved(const Answers&, CInferContext*) { py::Raise(PyExc_NotImplementedError); }

void CResolvedReducerImpl::_Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing,
                                 py::Ref<CPlaceStash> places, ReduceOptions options) {
  _fEngine = std::move(engine);
  _fTypingSupportImpl = std::move(typing);
  _fLocCache = std::move(places);
  _fKeepHints = options.keep_hints;
  _fKeepAny = options.keep_any;
  // It was bound to the previous engine, and is made anew when a subscript needs it.
  _fSubscriptReducer = {};
  Clear();
}

// Leaves expanding_ alone: Expand takes its own entries off again, and ReduceSubscript sets it
// from outside.
void CResolvedReducerImpl::Clear() {
  _fReducedSet.Clear();
  _fGenericDict.Clear();
  _fPrimitivesForAddedHints.Clear();
  expanded_.Clear();
  has_any_ = false;
}

Answers CResolvedReducerImpl::ReduceResolved(const Answers& resolved, CInferContext* ctx) {
  std::optional<OwnedContext> own;
  // The optional lives until the function returns, and ctx points into it.
  if (!ctx) ctx = &*own.emplace(Engine().NewContext());
  _AddToReducedSet(resolved, *ctx);
  _ReduceGenerics();
  // A copy, so the removals below don't show in _fReducedSet. If a kept hint denotes an instance
  // of int and that instance was also added by itself, only the hint is left.
  Answers reduced = _fReducedSet;
  if (!_fPrimitivesForAddedHints.empty())
    reduced.RemoveIf([&](const Answer& single) { return _fPrimitivesForAddedHints.Contains(single); });
  // Of what getattr(x, "n", None) gives nothing is known. That it can be None helps nobody.
  if (has_any_ && std::ranges::all_of(reduced, [](const Answer& single) { return single->IsNone(); })) return {};
  return reduced;
}

// ---- adding

bool CResolvedReducerImpl::_IsAlwaysCanonicalKind(char kind) {
  return IsDefOrClassKind(kind) || kind == kInstanceKind || kind == kModuleKind || kind == kDefLineScopeKind;
}

ScopeName CResolvedReducerImpl::_GetClassNameOfClassOrInstance(const Answer& single) {
  return single.For("IsClass").IsClass() ? single->GetDefinedScopeName() : single->GetClassNameOfInstance();
}

void CResolvedReducerImpl::_AddToReducedSet(const Answers& resolved, CInferContext& ctx) {
  for (const Answer& single : resolved) {
    // Asked before the kinds, because a form that is a class would otherwise be added unexpanded.
    bool is_special_form = Typing().IsSpecialForm(single);
    if (is_special_form || _IsTypeHintKind(single->kind())) Expand(single, is_special_form, ctx);
    else if (_IsAlwaysCanonicalKind(single->kind())) _AddSingleToReducedSet(single);
    else if (single->IsLiteral()) {
      py::Ref<CScope> cls = single->GetClassScope();
      _AddSingleToReducedSet(cls ? CreateSingleResolvedForInstance(cls) : single);
    } else if (const py::Ref<CLogger>& log = Engine().fLog; log && log->Logs(1))
      log->Write(py::Format("Unexpected single in ReduceResolved(): %R", single.get()).get(), py::MakeTuple().get());
  }
}

// A special form or a hint: what it stands for is added in its place.
void CResolvedReducerImpl::Expand(const Answer& single, bool is_special_form, CInferContext& ctx) {
  // Stops a hint that leads back to itself. expanding_ may also hold what outer reducers are
  // expanding, whereas expanded_ knows this reducer's own and keeps it from expanding the same
  // answer twice.
  if (expanding_.size() >= kMaxExpansions || std::ranges::count(expanding_, single)) return;
  if (!expanded_.Add(single)) return;
  expanding_.push_back(single);
  // Runs on an exception too, so the entry can't stay behind and block later expansions.
  absl::Cleanup expanded = [&] { expanding_.pop_back(); };

  Answers reduction =
      is_special_form ? _ReduceSpecialFormSingle(single, ctx, true) : _ReduceTypeHintSingleResolved(single, ctx);
  // Sent through _AddToReducedSet, a form that stands for itself would come back here, be found in
  // expanding_ and get lost.
  if (is_special_form && reduction.size() == 1 && reduction.front() == single) _AddSingleToReducedSet(single);
  else if (!is_special_form && _fKeepHints) {
    _AddSingleToReducedSet(single);
    _fPrimitivesForAddedHints.Add(reduction);
  } else _AddToReducedSet(reduction, ctx);
}

void CResolvedReducerImpl::_AddSingleToReducedSet(Answer single) {
  char kind = single.For("kind").kind();
  bool has_class = kind == kClassKind || kind == kInstanceKind;
  bool is_builtin = (has_class || kind == kModuleKind) && Places().IsBuiltinLoc(single->loc());
  // Builtins found at different locations are moved to one, so that equal classes compare equal
  // and share a key below.
  if (is_builtin)
    if (Location builtins = Places().GetBuiltinLoc(); single->loc() != builtins)
      single = single->ReplaceScope(single->scope->ReplaceLoc(builtins));
  // The fetch comes first because AddAsString hands out the stash's ready answers. The class str
  // isn't an instance and stays a class.
  if (Places().FetchSingleResolveds() && is_builtin && kind == kInstanceKind && AddAsString(single)) return;
  if (has_class) {
    ScopeName cls = _GetClassNameOfClassOrInstance(single);
    if (LeafScopeNameHasSubscripts(cls)) cls = StripSubscriptsFromLeafScopeName(cls);
    // The instances list and list[int] share a key. The class list has another, as its kind
    // differs.
    _fGenericDict[{kind, single->loc(), cls}].Add(single);
  }
  _fReducedSet.Add(std::move(single));
}

// Strings are shown in one way, whether a literal, a call or a hint made them.
bool CResolvedReducerImpl::AddAsString(const Answer& builtin_instance) {
  CPlaceStash& places = Places();
  std::string_view name = CutSuffixes(builtin_instance->ClassName()).plain;
  auto is_python2 = [&] { return places.GetPythonMajorVersion() == 2; };
  if (name == "str") _fReducedSet.Add(places.fStrSingleResolved);
  else if (name == "bytes") _fReducedSet.Add(is_python2() ? places.fStrSingleResolved : places.fBytesSingleResolved);
  else if (name == "unicode") _fReducedSet.Add(places.fUnicodeSingleResolved);
  else if (name == "basestring") {
    // The one name that adds two answers: str and unicode for Python 2, str and bytes otherwise.
    _fReducedSet.Add(places.fStrSingleResolved);
    _fReducedSet.Add(is_python2() ? places.fUnicodeSingleResolved : places.fBytesSingleResolved);
  } else return false;
  return true;
}

Answers CResolvedReducerImpl::ReduceAny(const Answer& any) {
  if (_fKeepAny) return {any};
  // Lets ReduceResolved tell a lone None that came with Any from one that came by itself.
  has_any_ = true;
  return {};
}

// ---- generics

void CResolvedReducerImpl::_ReduceGenerics() {
  auto is_specialized = [](const Answer& single) { return LeafScopeNameHasSubscripts(single->ClassName()); };
  Answers plain;
  for (const Answers& of_one_class : _fGenericDict.values()) {
    // Of list, list[int] and list[str] only list goes. Where no form has subscripts there is
    // nothing better to show, so list stays.
    if (of_one_class.size() < 2 || std::ranges::none_of(of_one_class, is_specialized)) continue;
    for (const Answer& single : of_one_class)
      if (!is_specialized(single)) plain.Add(single);
  }
  if (!plain.empty()) _fReducedSet.RemoveIf([&](const Answer& single) { return plain.Contains(single); });
}
