// Expressions that have to be parsed. An operator gives what the method of its left operand returns; the right one
// takes no part, unless the left one is a mere number. Names and trailers in the tree go back to being terms.
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

namespace {

struct Operator {
  std::string_view text;
  std::string_view method;          // as a trailer
  std::string_view reflected = {};  // that of the right operand, which the left one may leave it to
};

constexpr Operator kBinaryOperators[] = {
    {"==", ".__eq__", ".__eq__"},           {"!=", ".__ne__", ".__ne__"},
    {"<>", ".__ne__", ".__ne__"},           {"<", ".__lt__", ".__gt__"},
    {"<=", ".__le__", ".__ge__"},           {">", ".__gt__", ".__lt__"},
    {">=", ".__ge__", ".__le__"},           {"+", ".__add__", ".__radd__"},
    {"-", ".__sub__", ".__rsub__"},         {"*", ".__mul__", ".__rmul__"},
    {"%", ".__mod__", ".__rmod__"},         {"@", ".__matmul__", ".__rmatmul__"},
    {"/", ".__truediv__", ".__rtruediv__"}, {"//", ".__floordiv__", ".__rfloordiv__"},
    {"**", ".__pow__", ".__rpow__"},        {"&", ".__and__", ".__rand__"},
    {"|", ".__or__", ".__ror__"},           {"^", ".__xor__", ".__rxor__"},
    {"<<", ".__lshift__", ".__rlshift__"},  {">>", ".__rshift__", ".__rrshift__"}};
constexpr Operator kUnaryOperators[] = {{"-", ".__neg__"}, {"+", ".__pos__"}, {"~", ".__invert__"}};

const Operator* FindOperator(std::string_view text, std::span<const Operator> operators) {  // null: it has no method
  auto found = std::ranges::find(operators, text, &Operator::text);
  return found == operators.end() ? nullptr : &*found;
}

// The builtin numbers. Each leaves an operation to those behind it, and to whatever has a method of its own for it.
constexpr std::string_view kNumbers[] = {"bool", "int", "float", "complex"};

// Of the class that has the methods: a member of an IntEnum counts as an int. Of several whichever stands last. What
// isn't known is no number.
size_t PlaceAmongNumbers(const Answers& methods, CPlaceStash& places) {
  size_t last = methods.empty() ? std::size(kNumbers) : 0;
  for (const Answer& method : methods) {
    auto has_it = [&](std::string_view cls) { return places.IsBuiltinScope(method->scope.For("loc"), cls); };
    last = std::max<size_t>(last, std::ranges::find_if(kNumbers, has_it) - kNumbers);
  }
  return last;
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
    return ResultOfOperator(base, "**", node->GetChild(2).native(), scope, ctx, depth);
  }
  auto* atom = As<CAtom>(node);
  if (atom && String(atom->GetInitialBracket()) == "(" && atom->GetChildCount() == 3 && !IsTupleLiteralNode(atom))
    return _ResolveNode(atom->GetChild(1).native(), scope, ctx, depth + 1);
  if (auto* number = As<CNumberLiteral>(node))
    return ValueOfClass(*this, ClassOfNumber(py::ViewStr(number->fText.get())), &scope, ctx);
  if (auto* string = As<CStringLiteral>(node))
    return ValueOfClass(*this, ClassOfString(*string, Places().GetPythonMajorVersion()), &scope, ctx);

  const bool has_value = atom || Is<CAtomExpr>(node) || Is<CKeywordLiteral>(node);
  String text = has_value ? FullTextOfNode(node) : Literals().TextForNodeWithoutNested(*node, true);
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
  if (first_op == "or" || first_op == "and") return;  // what they choose from has records of its own

  Result so_far = AlwaysGivesBool(first_op) ? NoAnswers() : _ResolveNode(first.native(), scope, ctx, depth + 1);
  for (Py_ssize_t i = 1; i < count; ++i) {
    String op(op_node.GetOperatorStr(i - 1));
    if (AlwaysGivesBool(op)) so_far = SomeBool(*this, ctx);
    else so_far = ResultOfOperator(so_far, op, op_node.GetTerm(i).native(), scope, ctx, depth);
    // Every step of a long chain may come from the cache, which doesn't look at the clock.
    if (so_far->resolved.empty() || ctx.OutOfTime()) return;
  }
  resolved.Add(so_far->resolved);
}

Result CDeduceCoreImpl::ResultOfOperator(const Result& left, std::string_view text, CNode* right, CScope& scope,
                                         CInferContext& ctx, int depth) {
  const Operator* op = FindOperator(text, kBinaryOperators);
  if (!op) return NoAnswers();
  auto methods_of = [&](const Result& operand, std::string_view name) {
    return _ResolveGetAttr({WithFewVariants(operand)}, name, ctx);
  };
  // numpy hints == and != as Any, though they give what < does: an array.
  auto is_hinted_any = [&](const Answer& method) {
    py::Ref<CDefInfo> def = Callables().GetUnpackedDefInfo(method);
    return def && (def->return_hint == "Any" || def->return_hint.ends_with(".Any"));
  };
  auto given_by = [&](const Result& operand, const Result& methods) {
    const bool is_equality = text == "==" || text == "!=";
    if (!is_equality || std::ranges::none_of(methods->resolved, is_hinted_any)) return ResultOfMethods(methods, ctx);
    Result ordered = ResultOfMethods(methods_of(operand, ".__lt__"), ctx);
    return ordered->resolved.empty() ? SomeBool(*this, ctx) : ordered;
  };
  const Result methods = methods_of(left, op->method);
  const size_t place = PlaceAmongNumbers(methods->resolved, Places());
  if (place == std::size(kNumbers)) return given_by(left, methods);
  // Where numbers are set from each other, each leads to all others: `a = 1 + b + c`, `b = 1 + a + c`.
  if (ctx.RoomForTerms() <= kMaxTriplesToLookFor / 2) {
    ctx.MarkIncompleteForTooManyTerms();
    return ResultOfMethods(methods, ctx);
  }
  const Result other = _ResolveNode(right, scope, ctx, depth + 1), reflected = methods_of(other, op->reflected);
  Result given = PlaceAmongNumbers(reflected->resolved, Places()) > place ? given_by(other, reflected) : NoAnswers();
  return given->resolved.empty() ? ResultOfMethods(methods, ctx) : given;
}

Result CDeduceCoreImpl::_FindResolvedForUnaryOperator(std::string_view op, CNode* operand, CScope& scope,
                                                      CInferContext& ctx, int depth) {
  if (const Operator* known = FindOperator(op, kUnaryOperators))
    return _FindResolvedsForSlotResult(_ResolveNode(operand, scope, ctx, depth + 1), known->method, ctx);
  py::Assert(op == "not");
  return op == "not" ? SomeBool(*this, ctx) : NoAnswers();
}

Result CDeduceCoreImpl::_FindResolvedsForSlotResult(const Result& operand, std::string_view slot, CInferContext& ctx) {
  return ResultOfMethods(_ResolveGetAttr({operand}, slot, ctx), ctx);
}

Result CDeduceCoreImpl::ResultOfMethods(const Result& methods, CInferContext& ctx) {
  Result returned = _ResolveCall({methods}, "()", ctx);
  // With NotImplemented a method declines its right operand: no operator gives that. Its class has two names in stubs,
  // and a program may have one of its own that is called so.
  auto may_decline = [](const Answer& value) { return InfoContains(value->ClassName(), "NotImplementedType"); };
  py::Ref<CScope> builtins = Places().GetBuiltinScope();
  if (!builtins || std::ranges::none_of(returned->resolved, may_decline)) return returned;
  Answers declined = Resolve(builtins->ExprIn(String::Constant<"NotImplemented">()), ctx), values = returned->resolved;
  values.RemoveIf([&](const Answer& value) { return declined.Contains(value); });
  return ResultUnlessEmpty(std::move(values));
}
