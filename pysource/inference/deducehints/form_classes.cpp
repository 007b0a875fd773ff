// Special forms as classes of the typing module, and what their subscripts make of them.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

// Writes the subscripts into the class name as text, each rewritten to be read from the module
// that the class is placed in.
Answer CTypingGenericSupport::GetSingleForSpecialFormName(std::string_view name, bool instance, CInferContext& ctx,
                                                          std::span<const Term> pos_sub_list,
                                                          std::span<const std::pair<String, Term>> kw_sub_list) {
  std::string cls_name(LeafScopeNameHasIndex(name) ? name : AppendScopeIndex(name, 0).view());
  Location loc = Places().GetTypingLoc();
  // Turns Tuple|0| into tuple|0| and moves it to the builtins. This needs the typing location too,
  // so without one even Tuple gives nothing.
  if (loc && SpecialFormNamed(cls_name) == SpecialForm::kTuple) {
    loc = Places().GetBuiltinLoc();
    cls_name[0] = 't';
  }
  if (!loc) return {};

  py::Ref<CScope> module = GlobalScope(loc);
  // Opens the list before the first term and is a comma from then on: A, B and k=C give [A,B,k=C].
  // If it is still a bracket at the end there were no terms, and the name stays without
  // subscripts.
  char separator = '[';
  for (const Term& term : pos_sub_list)
    (cls_name += std::exchange(separator, ',')) += _PrefixSingleExpr(term, *module, ctx);
  for (const auto& [keyword, term] : kw_sub_list) {
    String text = _PrefixSingleExpr(term, *module, ctx);
    (((cls_name += std::exchange(separator, ',')) += keyword) += '=') += text ? text.view() : "None";
  }
  if (separator != '[') cls_name += ']';
  ScopeName cls(cls_name);
  return instance ? CreateSingleResolvedForInstance(loc, cls) : CreateSingleResolvedForClass(loc, cls);
}

py::Ref<CScope> CTypingGenericSupport::SpecialFormScope(std::string_view sp_form_name,
                                                        std::span<const Term> subscript_terms, CInferContext& ctx) {
  py::Ref<CScope> typing = GlobalScope(Places().GetTypingLoc());
  std::string name(EnsureScopeNameIndicies(sp_form_name).view());
  // Inside Literal the terms are values rather than types, so the rewriting is told about it.
  if (!subscript_terms.empty()) name += _PrefixSubExprList(subscript_terms, *typing, ctx, sp_form_name == "Literal");
  return typing->ChildScope(name, /*child_normalized=*/true);
}

std::optional<Answers> CTypingGenericSupport::ExpandSpecialForm(const Answer& single, CInferContext& ctx) {
  using enum SpecialForm;
  if (!IsSpecialForm(single)) return {};
  py::Ref<CScope> cls = single->GetClassScope();  // a decorated def has none, and no subscripts either
  if (!cls || cls->LeafSubscripts().IsNone()) return {};
  SpecialForm form = SpecialFormNamed(cls->name);
  // These two keep their single, whereas a form such as Literal[1] goes on to the empty answers
  // below.
  if (form == kTuple || form == kTypeVar) return {};

  Answers members;
  if (form != kOptional && form != kUnion && form != kType) return members;
  // Reads the subscripts in the scope that holds the class, which is why their text is rewritten
  // for that module when such a class is made.
  std::vector<Answers> each = _ResolveEachSubscript(cls->LeafSubscripts(), *cls->Parent(), /*hint=*/false, ctx);
  // Union merges any number of members. Optional and Type count only with exactly one, so
  // Optional[A, B] contributes neither A nor B.
  if (form == kUnion || each.size() == 1)
    for (const Answers& member : each) members.Add(member);
  // fNoneClassSingle is read only after the fetch has succeeded; otherwise the answers go without
  // None.
  if (form == kOptional && Places().FetchSingleResolveds()) members.Add(Places().fNoneClassSingle);
  return members;
}

std::vector<Answers> CTypingGenericSupport::_ResolveEachSubscript(std::string_view subscripts, CScope& scope, bool hint,
                                                                  CInferContext& ctx) {
  // Each piece gets an entry, even one without answers, so positions still match the subscripts
  // and callers can count them.
  std::vector<Answers> each;
  for (std::string_view text : SplitAtCommas(InsideBrackets(subscripts))) {
    Term term = scope.ExprIn(text, hint);
    each.push_back(hint && !text.empty() ? Engine().Resolve(term, ctx) : ResolveAsType(term, ctx));
  }
  return each;
}

Answers CTypingGenericSupport::_ResolveGetItemForSpecialForm(std::string_view special_form_name,
                                                             std::string_view getitem_trailer, CScope& scope,
                                                             CInferContext& ctx) {
  using enum SpecialForm;
  ScopeName name = EnsureScopeNameIndicies(special_form_name);
  // Only index 0 can be the form itself. Union|1| counts as kNone and takes the default branch,
  // which makes an ordinary subscripted class.
  SpecialForm form = name.ends_with("|0|") ? SpecialFormNamed(name) : kNone;
  Answers answers;
  switch (form) {
    case kTypeGuard:
    case kTypeIs:
      // The subscript isn't read, so TypeGuard[X] gives the same for every X.
      return BoolClass();

    case kUnion:
    case kOptional:
    case kFinal:
    case kAnnotated:
    case kRequired:
    case kNotRequired:
    case kReadOnly:
      for (std::string_view member : SplitSubscripts(getitem_trailer)) {
        answers.Add(ResolveAsType(scope.ExprIn(member), ctx));
        // Only Union goes past its first member: Annotated[int, "x"] is just int, and
        // Optional[int] is int with None added below.
        if (form != kUnion) break;
      }
      if (form == kOptional && Places().FetchSingleResolveds()) answers.Add(Places().fNoneClassSingle);
      return answers;

    default:
      Location typing = Places().GetTypingLoc();
      if (!typing) return answers;
      // The new class stands in the typing module, so names that were written in scope must be
      // rewritten to mean the same from there.
      std::string subscripts = _PrefixSubscripts(getitem_trailer, *GlobalScope(typing), ctx, &scope, form == kLiteral);
      return {CreateSingleResolvedForClass(typing, ScopeName(StrConcat({name.view(), subscripts})))};
  }
}

Answers CTypingGenericSupport::BoolClass() {
  // Without a location for the builtins there are no answers, rather than a class without a place.
  Location builtins = Places().GetBuiltinLoc();
  return builtins ? Answers{CreateSingleResolvedForClass(builtins, BuiltinTypeNames().kBoolClass)} : Answers();
}

// Where a type is expected, a string names one, and a def hides the one that is meant: Optional[list] beside def list().
Answers CTypingGenericSupport::ResolveAsType(const Term& term, CInferContext& ctx) {
  Term type = WithoutQuotes(term);
  // An empty subscript, or quotes around nothing, has no answers and never reaches the engine.
  if (type->name.empty()) return {};
  Answers named = Engine().Resolve(type, ctx);
  // One ordinary def among the answers is enough to drop them all and resolve the term again as a
  // hint. A def that is itself a special form doesn't count, since it is what was meant.
  bool is_hidden = std::ranges::any_of(
      named, [&](const Answer& single) { return single->IsDef() && SpecialFormOf(single) == SpecialForm::kNone; });
  // GetTypeOfResolved is applied only on the second way, which yields values of the hinted type
  // instead of the type itself.
  return is_hidden ? GetTypeOfResolved(Engine().ResolveHint(type, ctx), ctx) : named;
}
