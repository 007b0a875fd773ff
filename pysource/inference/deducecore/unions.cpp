// Unions of types: as text, where each member is resolved, and as the value of `A | B`, which is Union[A, B].
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

namespace {

// None for what is no union.
TextPieces MembersOf(CDeduceCoreImpl& engine, const Term& term, bool with_optional, CInferContext& ctx) {
  // A union written with bars is split first; only when that gives no members is the text read as
  // a name with subscripts.
  std::string_view text = term->name;
  if (TextPieces members = engine.Typing().SplitPossibleVbarUnion(text); !members.empty()) return members;
  Py_ssize_t bracket = FindEndSubscript(text);
  if (bracket <= 0) return {};

  ExtraTerm prefix_is_not_counted(ctx);
  // The form is told by what the name in front of the bracket resolves to, not by its spelling, so
  // an imported alias of Union or Optional can be found too.
  Result base = engine.ResolveToResult(FullyScopedNameWithScope(term->scope, text.substr(0, bracket)), ctx);
  ScopeName form = engine.Typing().IsSpecialFormReturnsName(base->resolved);
  if (form == "Union|0|") return SplitSubscripts(text.substr(bracket));
  if (form != "Optional|0|" || !with_optional) return {};
  TextPieces members = SplitSubscripts(text.substr(bracket));
  // Optional stands for one type and None, so extra arguments are dropped before None is added:
  // "Optional[int, str]" gives int and None.
  members.resize(std::min<size_t>(members.size(), 1));
  members.push_back("None");
  return members;
}

// Of a dotted name, with or without subscripts, and of None; empty for what can't be a type.
String TextOfOperand(CDeduceCoreImpl& engine, CNode* node) {
  if (!node) return {};
  if (node->HasText("None")) return String::Constant<"None">();
  if (String name = engine.Literals().TextForNodeWithoutNested(*node, true)) return name;
  auto* subscripted = As<CAtomWithTrailers>(node);
  if (!subscripted || !Is<CNameLiteral>(subscripted->GetAtom().native())) return {};
  String text = FullTextOfNode(node);
  // The text has to end with subscripts and have no call outside of brackets: "a.b[int]" passes,
  // while "f(x)[0]" gives nothing because of its parenthesis.
  return text.ends_with(']') && FindNonNestedByte(text, '(') < 0 ? text : String();
}

}  // namespace

// Resolves each member in the scope of the term and adds up the answers. The result is empty at
// once for text that is no union, and for Optional when resolve_optional is false.
Result CDeduceCoreImpl::_ResolvePossibleUnionTypeHint(const Term& term, bool as_type_hint, CInferContext& ctx,
                                                      bool resolve_optional) {
  TextPieces members = MembersOf(*this, term, resolve_optional, ctx);
  if (members.empty()) return {};
  Answers found;
  for (std::string_view member : members)
    found.Add(ResolveToResult(FullyScopedNameWithScope(term->scope, member, as_type_hint), ctx)->resolved);
  return ResolveResult(std::move(found));
}

Result CDeduceCoreImpl::_FindResolvedForOrTypingUnionExpr(COperatorExpression& op_node, CScope& scope,
                                                          CInferContext& ctx) {
  Py_ssize_t count = op_node.GetTermCount();
  if (count < 2) return {};
  std::string operands;
  bool has_class = false;
  for (Py_ssize_t i = 0; i < count; ++i) {
    if (String op(op_node.GetOperatorStr(i)); op && op != "|") return {};
    String text = TextOfOperand(*this, op_node.GetTerm(i).native());
    if (!text) continue;
    // One operand that is a class tells a union from an "or" of numbers or sets. Once it is found,
    // the operands after it are added as text without being resolved.
    has_class = has_class || std::ranges::any_of(ResolveToResult(scope.ExprIn(text), ctx)->resolved,
                                                 [](const Answer& single) { return single->IsClass(); });
    // For `int | None` this grows from "[int" to "[int,None"; the closing bracket is added below.
    operands.append(operands.empty() ? "[" : ",").append(text.view());
  }
  if (!has_class) return {};

  Location typing = Places().GetTypingLoc();
  // The operands are spelled as scope sees them, but the name is to stand in typing, so both
  // scopes are passed along for the subscripts.
  std::string subscripts = Typing()._PrefixSubscripts(operands + "]", *GlobalScope(typing), ctx, &scope);
  return ResolveResult({CreateSingleResolvedForClass(typing, ScopeName("Union|0|" + subscripts))});
}
