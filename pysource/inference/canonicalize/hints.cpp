// What the reducer puts in the place of special forms and type hints.
#include "pysource/inference/canonicalize/reducer.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

// Gives what the form stands for or, where it stays as it is, the form itself, which Expand
// recognizes by comparing. Nothing comes back for a form without a class scope, nor for Any unless
// it is kept.
Answers CResolvedReducerImpl::_ReduceSpecialFormSingle(const Answer& single, CInferContext& ctx, bool ignore_type_var) {
  if (Typing().IsSingleResolvedAny(single, false, ctx)) return ReduceAny(single);
  py::Ref<CScope> form = single->GetClassScope();
  if (!form) return {};
  ScopeNamePieces name = CutSuffixes(form->name);
  if (name.subscripts.IsNone() || name.plain == "Tuple" || name.plain == "Literal" || name.plain == "NewType")
    return {single};
  if (name.plain == "Type") return Typing().ExpandSpecialForm(single, ctx).value_or(Answers{});
  if (name.plain == "TypeVar") {
    Answers constraints;
    // Expand passes true, so a variable met there adds nothing. Otherwise one made with "T", int
    // and str gives what int and str resolve to, and one made with "T" alone gives nothing.
    Terms arguments = ignore_type_var ? Terms() : single->GetFullyScopedSubscripts();
    for (size_t i = 1; i < arguments.size(); ++i)  // the first is the variable's name
      constraints.Add(Engine().ResolveToResult(arguments[i], ctx)->resolved);
    return constraints;
  }
  py::Ref<CScope> parent = form->Parent();
  if (!parent) return {};
  return Typing()._ResolveGetItemForSpecialForm(StripSubscriptsFromLeafScopeName(form->name), name.subscripts, *parent,
                                                ctx);
}

Answers CResolvedReducerImpl::_ReduceTypeHintSingleResolved(const Answer& single, CInferContext& ctx) {
  Answers denoted;
  if (!single->IsTypeHint()) {
    // Whoever calls this has to check for a hint first: anything else raises while assertions are
    // on, and denotes nothing otherwise.
    if (py::gAssertions) py::Raise(PyExc_AssertionError, "Invalid single resolved: %R", single.get());
    return denoted;
  }
  py::Ref<CResolveResult> hint = Engine().ResolveToResult(single->scope->ExprIn(single->GetTypeHintBytes()), ctx);
  for (const Answer& found : hint->resolved) {
    if (Typing().IsSingleResolvedAny(found, false, ctx)) {
      denoted.Add(ReduceAny(found));
    } else if (Typing().IsSpecialForm(found) && !found->ClassNameMatches("Tuple")) {
      // Type[int] denotes the class int itself, while the classes that another form expands to
      // stand for their instances. Tuple is kept out of this branch, since it would only reduce to
      // itself; as a class it gets its subscripts reduced below.
      bool denotes_classes = found->ClassNameMatches("Type");
      for (const Answer& cls : _ReduceSpecialFormSingle(found, ctx)) {
        if (!cls->IsClass()) continue;
        ScopeName name = WithReducedSubscripts(cls->GetDefinedScopeName(), *found->scope, ctx);
        denoted.Add(denotes_classes ? CreateSingleResolvedForClass(cls->loc(), name)
                                    : CreateSingleResolvedForInstance(cls->loc(), name));
      }
    } else if (found->IsClass()) {
      ScopeName name = found->GetDefinedScopeName();
      // The subscripts of a named tuple are the arguments of the call that made it.
      bool is_named_tuple = CutSuffixes(name).plain == "NamedTuple" && Places().IsTypingLoc(found->loc());
      denoted.Add(CreateSingleResolvedForInstance(
          found->loc(), is_named_tuple ? name : WithReducedSubscripts(name, *found->scope, ctx)));
    }
  }
  return denoted;
}

// If nothing is left of the subscripts, the name comes back without brackets, so that Foo[x]
// becomes Foo.
ScopeName CResolvedReducerImpl::WithReducedSubscripts(const ScopeName& cls_name, CScope& scope, CInferContext& ctx) {
  if (!LeafScopeNameHasSubscripts(cls_name)) return cls_name;
  auto [name, index, subscripts] = SplitSuffixes(cls_name);
  return AppendScopeSuffixes(name, index, _ReduceGenericSubscripts(subscripts, true, scope, ctx));
}

InfoBytes CResolvedReducerImpl::_ReduceGenericSubscripts(TextPiece subscripts_text, bool is_hint, CScope& scope,
                                                         CInferContext& ctx) {
  TextPieces subscripts = SplitSubscripts(subscripts_text);
  if (subscripts.empty()) return subscripts_text.ToBytes();
  absl::InlinedVector<Answers, 2> reduced;
  for (std::string_view subscript : subscripts)
    reduced.push_back(ReduceSubscript(scope.ExprIn(subscript), is_hint, ctx));
  // The brackets go only if every position is empty. Otherwise an empty one is written too, so the
  // number of subscripts stays. With int and str the text grows from "[int" to "[int,str" and then
  // gets its "]".
  if (std::ranges::all_of(reduced, &Answers::empty)) return {};
  std::string text;
  for (const Answers& choices : reduced)
    text.append(text.empty() ? "[" : ",").append(Engine()._TypeHintForResolved(choices, scope, ctx).view());
  return InfoBytes(text + "]");
}

Answers CResolvedReducerImpl::ReduceSubscript(const Term& subscript, bool is_hint, CInferContext& ctx) {
  Answers kept;
  for (const Answer& single : is_hint ? Engine().ResolveHint(subscript, ctx) : Engine().Resolve(subscript, ctx))
    if (!Typing().DoesSingleAllowAnything(single)) kept.Add(_ConvertSingleResolvedFromHint(single));
  if (kept.empty()) return kept;
  // This reducer may be in the midst of filling its own sets, so subscripts need another. It is
  // made once and used again until _Init drops it; subscripts within subscripts go to that
  // reducer's own one in turn.
  if (!_fSubscriptReducer) {
    _fSubscriptReducer = py::New<CResolvedReducerImpl>();
    _fSubscriptReducer->_Init(_fEngine, _fTypingSupportImpl, _fLocCache, {.keep_hints = false, .keep_any = false});
  }
  py::Ref<CResolvedReducerImpl> reducer = _fSubscriptReducer;
  // Clear removes what the previous subscript left. The copy of expanding_ lets a hint that comes
  // up again inside its own subscripts be recognized, and makes the depth limit count across
  // reducers.
  reducer->Clear();
  reducer->expanding_ = expanding_;
  return reducer->ReduceResolved(kept, &ctx);
}

Answer CResolvedReducerImpl::_ConvertSingleResolvedFromHint(const Answer& single) {
  return single.For("IsClass").IsClass() ? CreateSingleResolvedForInstance(single->GetDefinedScope()) : single;
}

Answers CResolvedReducerImpl::_GetUnionChoices(CScope& scope, const String& hint, CInferContext* ctx) {
  if (!hint) py::NoneHasNo("startswith");
  // None is answered from the stash, with no choices if that can't be filled. Other text is
  // resolved in the scope's parent, not in the scope itself.
  if (!ScopeNameMatches(hint, "None"))
    return _fEngine.For("ResolveToResult").ResolveToResult(scope.Parent().For("ExprIn").ExprIn(hint), ctx)->resolved;
  CPlaceStash& places = _fLocCache.For("fNoneClassSingle");
  return places.FetchSingleResolveds() ? Answers{places.fNoneClassSingle} : Answers{};
}
