// Expressions that have to be parsed. An operator gives what the method of its left operand returns; the right one
// takes no part. Names and trailers in the tree go back to being terms.
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

namespace {

using Slot = std::pair<std::string_view, std::string_view>;  // an operator, and its method as a trailer

constexpr Slot kSlotForBinaryOpStr[] = {
    {"==", ".__eq__"}, {"!=", ".__ne__"},    {"<>", ".__ne__"},     {"<", ".__lt__"},        {"<=", ".__le__"},
    {">", ".__gt__"},  {">=", ".__ge__"},    {"+", ".__add__"},     {"-", ".__sub__"},       {"*", ".__mul__"},
    {"%", ".__mod__"}, {"@", ".__matmul__"}, {"/", ".__truediv__"}, {"//", ".__floordiv__"}, {"**", ".__pow__"},
    {"&", ".__and__"}, {"|", ".__or__"},     {"^", ".__xor__"},     {"<<", ".__lshift__"},   {">>", ".__rshift__"}};
constexpr Slot kSlotForUnaryOpStr[] = {{"-", ".__neg__"}, {"+", ".__pos__"}, {"~", ".__invert__"}};

std::string_view SlotFor(std::string_view op, std::span<const Slot> slots) {  // empty when it has none
  auto found = std::ranges::find(slots, op, &Slot::first);
  return found == slots.end() ? std::string_view() : found->second;
}

bool AlwaysGivesBool(std::string_view op) { return op == "in" || op == "not in" || op == "is" || op == "is not"; }

Result ValueOfClass(CDeduceCoreImpl& engine, std::string_view cls_name, CScope* scope, CInferContext& ctx,
                    Answers found = {}) {
  engine.Literals()._AddResolvedsForLiteral(found, cls_name, "", scope, ctx);
  return ResolveResult(std::move(found));
}

Result SomeBool(CDeduceCoreImpl& engine, CInferContext& ctx) {
  Answer instance = engine.Places().GetBuiltinTypeInstanceSingleResolved(String::Constant<"bool">());
  return ValueOfClass(engine, "bool", instance.For("scope").scope.native(), ctx, {instance});
}

std::string_view ClassOfString(CStringLiteral& literal, int major_version) {
  String prefix(literal.GetNonRawPrefixChar());
  if (major_version == 2) return prefix == "u" ? "unicode" : "str";
  if (prefix == "t") return BuiltinTypeNames().kTemplateClass;
  return prefix == "b" ? "bytes" : "str";
}

// numpy's operators have a dozen overloads, each with subscripts of its own for the array that it gives. In a chain of
// operators these would multiply, so of a class with many only the class itself goes on.
Result WithoutManySubscripts(const Result& operand) {
  constexpr size_t kMaxOfOneClass = 6;
  if (operand->resolved.size() <= kMaxOfOneClass) return operand;
  OrderedMap<py::Ref<CScope>, Answers> by_class;
  for (const Answer& single : operand->resolved)
    if (single->IsInstance(/*include_literals=*/false)) by_class[single->scope->UnspecializedLeaf()].Add(single);
  Answers values = operand->resolved;
  for (const auto& [cls, instances] : by_class) {
    if (instances.size() <= kMaxOfOneClass) continue;
    values.RemoveIf([&](const Answer& single) { return instances.Contains(single); });
    values.Add(CreateSingleResolvedForInstance(cls));
  }
  return ResolveResult(std::move(values));
}

}  // namespace

String FullTextOfNode(CNode* node) {
  std::string text;
  bool has_text = CNodeToTextConverter(true, true, true).WriteNode(text, node, {.discard_simple_parens = false});
  return has_text ? String(text) : String();
}

Result CDeduceCoreImpl::_ResolveNode(CNode* node, CScope& scope, CInferContext& ctx, int depth) {
  if (!node || depth > kMaxNodeDepth) return NoAnswers();
  TreesInUse walking;
  if (auto* chain = As<COperatorExpression>(node)) {
    Answers found;
    _AddResolvedsForOperatorExpressionNode(found, *chain, scope, ctx, depth);
    return ResultUnlessEmpty(std::move(found));
  }
  if (Is<CFactorExpr>(node)) {
    String op(node->GetChildText(0));
    py::Ref<CNode> operand = node->GetChild(1);
    return op && operand ? _FindResolvedForUnaryOperator(op, operand.native(), scope, ctx, depth) : NoAnswers();
  }
  if (Is<CPower>(node) && node->GetChildCount() == 3 && String(node->GetChildText(1)) == "**") {
    Result base = _ResolveNode(node->GetChild(0).native(), scope, ctx, depth + 1);
    return _FindResolvedsForSlotResult(WithoutManySubscripts(base), SlotFor("**", kSlotForBinaryOpStr), ctx);
  }
  auto* atom = As<CAtom>(node);
  if (atom && String(atom->GetInitialBracket()) == "(" && atom->GetChildCount() == 3 && !IsTupleLiteralNode(atom))
    return _ResolveNode(atom->GetChild(1).native(), scope, ctx, depth + 1);
  if (auto* number = As<CNumberLiteral>(node))
    return ValueOfClass(*this, IsFloatNumber(py::ViewStr(number->fText.get())) ? "float" : "int", &scope, ctx);
  if (auto* string = As<CStringLiteral>(node))
    return ValueOfClass(*this, ClassOfString(*string, Places().GetPythonMajorVersion()), &scope, ctx);

  String text = atom || Is<CAtomExpr>(node) ? FullTextOfNode(node) : Literals().TextForNodeWithoutNested(*node, true);
  return text ? ResolveToResult(scope.ExprIn(text), ctx) : NoAnswers();
}

void CDeduceCoreImpl::_AddResolvedsForOperatorExpressionNode(Answers& resolved, COperatorExpression& op_node,
                                                             CScope& scope, CInferContext& ctx, int depth) {
  Py_ssize_t count = op_node.GetTermCount();
  if (count == 0) return;
  String first_op(op_node.GetOperatorStr(0));
  py::Ref<CNode> first = op_node.GetTerm(0);
  if (count == 1) {
    if (first) resolved.Add(_FindResolvedForUnaryOperator(first_op, first.native(), scope, ctx, depth)->resolved);
    return;
  }
  if (first_op == "|")
    if (Result classes = _FindResolvedForOrTypingUnionExpr(op_node, scope, ctx)) return resolved.Add(classes->resolved);

  Result so_far = AlwaysGivesBool(first_op) ? NoAnswers() : _ResolveNode(first.native(), scope, ctx, depth + 1);
  for (Py_ssize_t i = 1; i < count; ++i) {
    String op(op_node.GetOperatorStr(i - 1));
    std::string_view slot = SlotFor(op, kSlotForBinaryOpStr);
    if (AlwaysGivesBool(op)) so_far = SomeBool(*this, ctx);
    else if (!slot.empty()) so_far = _FindResolvedsForSlotResult(WithoutManySubscripts(so_far), slot, ctx);
    else return;
    // Every step of a long chain may come from the cache, which doesn't look at the clock.
    if (so_far->resolved.empty() || ctx.OutOfTime()) return;
  }
  resolved.Add(so_far->resolved);
}

Result CDeduceCoreImpl::_FindResolvedForUnaryOperator(std::string_view op, CNode* operand, CScope& scope,
                                                      CInferContext& ctx, int depth) {
  if (std::string_view slot = SlotFor(op, kSlotForUnaryOpStr); !slot.empty())
    return _FindResolvedsForSlotResult(_ResolveNode(operand, scope, ctx, depth + 1), slot, ctx);
  py::Assert(op == "not");
  return op == "not" ? SomeBool(*this, ctx) : NoAnswers();
}

Result CDeduceCoreImpl::_FindResolvedsForSlotResult(const Result& operand, std::string_view slot, CInferContext& ctx) {
  Result returned = _ResolveCall({_ResolveGetAttr({operand}, slot, ctx)}, "()", ctx);
  // With NotImplemented a method declines its right operand: no operator gives that. Its class has two names in stubs,
  // and a program may have one of its own that is called so.
  auto may_decline = [](const Answer& value) { return InfoContains(value->ClassName(), "NotImplementedType"); };
  py::Ref<CScope> builtins = Places().GetBuiltinScope();
  if (!builtins || std::ranges::none_of(returned->resolved, may_decline)) return returned;
  Answers declined = Resolve(builtins->ExprIn(String::Constant<"NotImplemented">()), ctx), values = returned->resolved;
  values.RemoveIf([&](const Answer& value) { return declined.Contains(value); });
  return ResultUnlessEmpty(std::move(values));
}
