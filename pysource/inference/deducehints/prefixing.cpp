// Carrying a hint into another scope. Unless a cheap test shows that the text means the same there, its place is
// written in front of it: "(:u/home/me/shop.py :sShop|0| Item)".
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/records/namefacts/namefacts.hpp"

namespace {

// A hint holds the hints that it was made of, so each `t = pair(t)` doubles it. What passes these lengths becomes Any.
constexpr size_t kMaxHintLength = 100'000;
constexpr size_t kMaxSubscriptsLength = 1'000'000;

bool MeansTheSameEverywhere(std::string_view text) {
  static constexpr std::string_view _kNeverPrefixNames[] = {"", "None", "None|0|", "True", "False", "..."};
  return std::ranges::count(_kNeverPrefixNames, text);
}

bool IsNameInTyping(std::string_view text) {
  return text.starts_with(kTypingModuleSymbolDotStr) &&
         ExprOps().IsDottedName(text.substr(kTypingModuleSymbolDotStr.size()));
}

// Of a text that names its place already, what it must be in to_scope. Empty for other text, as for a union whose
// first and last members each name theirs.
String AdjustPlace(const Term& expr, CScope& to_scope) {
  std::string_view text = expr->name;
  bool is_wrapped = text.starts_with("(:") && size_t(FindNonNestedByte(text, ')', 1)) == text.size() - 1;
  if (!is_wrapped && !text.starts_with(':')) return {};
  auto [loc, scope_name, rest] = FindExplicitLocationAndScope(is_wrapped ? InsideBrackets(text) : text);
  if (!loc && !scope_name) return {};

  if (loc && loc != to_scope.loc) return expr->name;
  if (!scope_name) scope_name = expr->scope_name;
  if (!loc && expr->loc != to_scope.loc) return PrefixExprWithLocationAndScope(rest, expr->loc, scope_name);
  if (scope_name == to_scope.name) return String(rest);
  return loc ? PrefixExprWithLocationAndScope(rest, {}, scope_name) : expr->name;
}

template <class Item>
std::string InBrackets(std::span<const Item> items, auto text_of) {
  std::string joined = "[";
  for (const Item& item : items) {
    if (&item != items.data()) joined += ',';
    if (joined.size() > kMaxSubscriptsLength) joined += kTypingModuleSymbolDotAny;
    else joined += text_of(item);
  }
  return joined += ']';
}

}  // namespace

String CTypingGenericSupport::_PrefixSingleExpr(const Term& scoped_expr, CScope& to_scope, CInferContext& ctx,
                                                bool in_literal) {
  const String& text = scoped_expr->name;
  if (MeansTheSameEverywhere(text)) return text;
  if (text.size() > kMaxHintLength) return String(kTypingModuleSymbolDotAny);
  if (in_literal) return PrefixLiteralMember(scoped_expr, to_scope, ctx);
  if (scoped_expr->scope.native() == &to_scope || IsNameInTyping(text)) return text;
  if (String adjusted = AdjustPlace(scoped_expr, to_scope)) return adjusted;
  if (String builtin = PrefixBuiltin(scoped_expr, to_scope, ctx)) return builtin;
  if (Term generic = WithoutSpecializedScope(scoped_expr, ctx)) return _PrefixSingleExpr(generic, to_scope, ctx);
  // The name of its scope comes in front now, which for the methods of a long tuple has all of its items.
  if (text.size() + scoped_expr->scope_name.size() > kMaxHintLength) return String(kTypingModuleSymbolDotAny);
  const Location& loc = scoped_expr->loc;
  return PrefixExprWithLocationAndScope(text, loc == to_scope.loc ? Location() : loc, scoped_expr->scope_name);
}

// "int" or "list[X]", where the name is the builtin in both scopes; else empty.
String CTypingGenericSupport::PrefixBuiltin(const Term& scoped_expr, CScope& to_scope, CInferContext& ctx) {
  HintNesting nesting;
  if (nesting.IsTooDeep() || !StartsWithName(scoped_expr->name)) return {};
  std::optional<Trailers> parts = SplitTrailers(scoped_expr->name);
  if (!parts || parts->empty() || parts->size() > 2) return {};
  bool has_subscripts = parts->size() == 2;
  if (has_subscripts && !parts->back().starts_with('[')) return {};

  Term base = has_subscripts ? scoped_expr->scope->ExprIn(parts->front()) : scoped_expr;
  if (!Engine().IsNameBuiltin(base, ctx) || !Engine().IsNameBuiltin(to_scope.ExprIn(base->name), ctx)) return {};
  if (!has_subscripts) return base->name;
  std::string subscripts = _PrefixSubscripts(parts->back(), to_scope, ctx, scoped_expr->scope.native());
  return String(StrConcat({base->name.view(), subscripts}));
}

// In a Literal only the members of enums have a place: Color.RED is RED in the class's own scope.
String CTypingGenericSupport::PrefixLiteralMember(const Term& scoped_expr, CScope& to_scope, CInferContext& ctx) {
  if (!ExprOps().IsDottedName(scoped_expr->name)) return scoped_expr->name;
  auto [owner, member] = ParentAndLeafScopeNames(scoped_expr->name);
  py::Ref<CClassDetails> cls;
  if (!owner.empty())
    cls = Engine().Details().GetClassDetails(Engine().Resolve(scoped_expr->scope->ExprIn(owner), ctx), ctx);
  return _PrefixSingleExpr(cls ? cls->fDefinedScope.For("ExprIn").ExprIn(member) : scoped_expr, to_scope, ctx);
}

std::string CTypingGenericSupport::_PrefixSubscripts(std::string_view trailer, CScope& to_scope, CInferContext& ctx,
                                                     CScope* from_scope, bool in_literal) {
  py::Ref<CScope> written_in(from_scope ? from_scope : &ctx.ScopeOfWholeExpr());
  if (written_in.native() == &to_scope) return std::string(trailer);
  return InBrackets<std::string_view>(SplitSubscripts(trailer), [&](std::string_view term) {
    return _PrefixSingleExpr(written_in->ExprIn(term), to_scope, ctx, in_literal);
  });
}

std::string CTypingGenericSupport::_PrefixSubExprList(std::span<const Term> sub_term_list, CScope& to_scope,
                                                      CInferContext& ctx, bool in_literal) {
  return InBrackets(sub_term_list, [&](const Term& term) {
    return term ? _PrefixSingleExpr(term, to_scope, ctx, in_literal) : String();
  });
}

Term CTypingGenericSupport::AppendSubTermsToExpr(const Term& scoped_expr, std::span<const Term> sub_term_list,
                                                 CInferContext& ctx) {
  std::string subscripts = _PrefixSubExprList(sub_term_list, *scoped_expr->scope, ctx);
  return scoped_expr->ReplaceName(subscripts.insert(0, scoped_expr->name));
}
