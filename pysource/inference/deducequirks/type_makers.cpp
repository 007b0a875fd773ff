/*
 * Answers the calls TypeVar(...) and NewType(...) with a special form that keeps their arguments.
 * Both handlers pick out the classes they are meant for, split the trailer and read the arguments
 * in the scope of the whole expression. However many answers match, one result is made.
 */
#include "pysource/inference/deducequirks/type_makers.hpp"

#include "pysource/records/namefacts/expression_text.hpp"

HandlerAnswer _CTypeVarSupport::ResolveCall(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                                            Consumed& consumed) {
  // The list is shared with the caller and may hold entries already, so a match shows in its
  // growth and not in its being non-empty.
  size_t consumed_before = consumed.size();
  for (const Answer& single : left_resolved)
    if (IsTypingClass(single, "TypeVar")) consumed.push_back(single);
  if (consumed.size() == consumed_before) return {};

  TextPieces arguments = SplitArguments(trailer);
  Answer instance = arguments.empty() ? CreateTypeVarSpFormInstance({}, {}, ctx)
                                      : CreateTypeVarSpFormInstance(ctx.ScopeOfWholeExpr().ExprIn(arguments[0]),
                                                                    std::span(arguments).subspan(1), ctx);
  return instance ? HandlerAnswer(Answers{instance}) : std::nullopt;
}

Answer _CTypeVarSupport::CreateTypeVarSpFormInstance(const Term& scoped_name,
                                                     std::span<const std::string_view> sub_str_list,
                                                     CInferContext& ctx) {
  auto term = [&](std::string_view text) { return ctx.ScopeOfWholeExpr().ExprIn(text); };
  // An absent name, as in TypeVar(), is filled in as None, so that the first place always belongs
  // to the name and constraints follow it.
  Terms positional = {scoped_name ? scoped_name : term("None")};
  std::vector<std::pair<String, Term>> by_keyword;
  for (std::string_view text : sub_str_list) {
    // In TypeVar("T", bound=List[int]) the last argument goes under the keyword bound; an equals
    // sign inside brackets doesn't make a keyword.
    Py_ssize_t equals = FindNonNestedByte(text, '=');
    if (equals < 0) positional.push_back(term(text));
    else by_keyword.emplace_back(StripStr(text.substr(0, equals)), term(StripStr(text.substr(equals + 1))));
  }
  return Typing().GetSingleForSpecialFormName("TypeVar", /*instance=*/true, ctx, positional, by_keyword);
}

void _CTypeVarSupport::RemoveTypeVars(Answers& resolved) {
  resolved.RemoveIf([&](const Answer& single) { return Typing().IsTypeVar({single}); });
}

HandlerAnswer _CNewTypeSupport::ResolveCall(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                                            Consumed& consumed) {
  // Matches are kept apart until a type has been made. With fewer than two arguments, or no
  // result, consumed stays as it was, unlike for TypeVar above.
  Consumed classes;
  for (const Answer& single : left_resolved)  // one with subscripts is a type that was made: Id(3)
    if (IsTypingClass(single, "NewType") && !LeafScopeNameHasSubscripts(single->GetDefinedScopeName()))
      classes.push_back(single);
  if (classes.empty()) return {};

  TextPieces arguments = SplitArguments(trailer);
  if (arguments.size() < 2) return {};
  CScope& scope = ctx.ScopeOfWholeExpr();
  const Term name_and_base[] = {scope.ExprIn(arguments[0]), scope.ExprIn(arguments[1])};
  // The result is a class and not an instance, since Id can itself be called and used as a hint.
  // Arguments after the second are ignored.
  Answer made = Typing().GetSingleForSpecialFormName("NewType", /*instance=*/false, ctx, name_and_base);
  if (!made) return {};
  consumed.insert(consumed.end(), classes.begin(), classes.end());
  return Answers{made};
}
