// The value of a syntax node. Every element and operand must have exactly one, so no alternatives multiply.
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/syntaxlens/expressions.hpp"
#include "pysource/records/syntaxlens/node_text.hpp"
#include "pysource/text/guards.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

// Set at the end of Start in module.cpp. It lets integers that are no Python int pass as integers
// too.
py::Variable _kLongType;

namespace {

// Bounds the recursion of _FromNode, which comes back to itself for elements, operands and the
// names they use. At the limit a node has no value, and the native stack is spared.
constexpr int kMaxNodesInProgress = 400;  // through all terms in progress

// The view is into the token's own string, so it must not outlive the token. A null token reads as
// "".
std::string_view TextOf(const py::Object& token) { return token ? py::ViewStr(token.get()) : std::string_view(); }

// bool is a subclass of int and passes as well, so "-" applied to True gives -1.
bool IsInteger(PyObject* value) { return PyLong_Check(value) || py::IsInstance(value, _kLongType.get()); }
// The types that "+" can join. Sets and dicts are not among them.
bool IsSequence(PyObject* value) {
  return PyList_Check(value) || PyTuple_Check(value) || PyBytes_Check(value) || PyUnicode_Check(value);
}

// None from GetNumericValue means there is no number; it becomes null so that it isn't taken for
// the value None.
py::Object ValueOfNumber(CNode* node) {
  py::Object value = Is<CNumberLiteral>(node) ? As<CNumberLiteral>(node)->GetNumericValue() : nullptr;
  return value.IsNone() ? nullptr : value;
}

// Handles a sign directly before a number, so -x and --5 get no value here. "+" returns the number
// as it is.
py::Object ValueOfFactor(CFactorExpr& factor) {
  py::Object op = factor.GetUnaryOperator();
  py::Object number = op && factor.GetChildCount() == 2 ? ValueOfNumber(factor.GetChild(1).native()) : nullptr;
  if (!number || TextIs(op, "+")) return number;
  // What is neither "+" nor "-" is taken as "~", so ~5 gives -6.
  return UnlessItFailed(TextIs(op, "-") ? PyNumber_Negative(number.get()) : PyNumber_Invert(number.get()));
}

// Expects an even count, as in [1, 'a', 2, 'b'] for {1: 'a', 2: 'b'}. A repeated key keeps its
// last value, as in Python, and an unhashable key leaves no dict at all.
py::Object DictOfKeysAndValues(PyObject* alternating) {
  py::Object dict = py::MakeDict();
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(alternating); i += 2)
    if (PyDict_SetItem(dict.get(), PyList_GET_ITEM(alternating, i), PyList_GET_ITEM(alternating, i + 1)) < 0)
      return UnlessItFailed(nullptr);
  return dict;
}

}  // namespace

// Chooses by the type of the node. Literals are read on the spot, displays and operators come back
// here for their parts, and whatever is left, such as a plain name, is looked up as a dotted name.
Values CValueFinderImpl::_FromNode(CNode& node, CScope* scope, CInferContext& ctx) {
  if (ctx.OutOfTime() || nodes_in_progress_ >= kMaxNodesInProgress) return {};
  OneDeeper in_progress(nodes_in_progress_);
  TreesInUse in_use;
  if (Is<CStringLiteral>(&node)) return Values::Of(ValueOfStringLiteral(TextOf(node.fText)));
  if (Is<CNumberLiteral>(&node)) return Values::Of(ValueOfNumber(&node));
  if (Is<CKeywordLiteral>(&node)) return Values::Of(ValueOfKeyword(TextOf(node.fText)));
  if (auto* factor = As<CFactorExpr>(&node)) return Values::Of(ValueOfFactor(*factor));
  if (auto* atom = As<CAtom>(&node)) return _FromAtomNode(*atom, scope, ctx);
  if (auto* operation = As<COperatorExpression>(&node)) return _FromOperatorExpressionNode(*operation, scope, ctx);
  // An empty result isn't final here: a.b may have no value as a trailer on a, yet be known as a
  // name of its own.
  if (auto* with_trailers = As<CAtomExpr>(&node))
    if (Values values = _FromAtomExprNode(*with_trailers, scope, ctx); !values.empty()) return values;
  return FromDottedName(node, scope, ctx);
}

Values CValueFinderImpl::FromDottedName(CNode& node, CScope* scope, CInferContext& ctx) {
  CNodeToTextConverter& to_text = _fToText.For("TextForNode");
  py::Object name = to_text.TextForNode(&node, true);
  Log().Log1("_FromNode(): node = {0!r} dotted_name={1!r}", &node, name);
  if (!name.IsNone()) return _FromTerm(TermIn(scope, py::ViewBytes(name.get())), ctx);
  // Only a message, and only with assertions on. The result is empty either way.
  if (py::gAssertions && !Is<CAtomWithTrailers>(&node))
    PySys_FormatStdout("Unexpected node: %R; text = %R\n", node.self(), to_text.TextForNode(&node).OrNone());
  Log().Log1("_FromNode() returning (): node = {0!r}", &node);
  return {};
}

// ---- displays

Values CValueFinderImpl::_FromAtomNode(CAtom& node, CScope* scope, CInferContext& ctx) {
  py::Object bracket = node.IsLiteral() ? node.GetInitialBracket() : nullptr;
  if (!bracket) return {};
  if (TextIs(bracket, "{")) return Values::Of(FromBraces(node, scope, ctx));
  bool is_list = TextIs(bracket, "[");
  // Parentheses around a lone expression merely group it: (1) is 1, whereas [1] is a list with one
  // element.
  if (CNode* grouped = LoneExpression(node); grouped && !is_list) return _FromNode(*grouped, scope, ctx);
  py::Object list = ListOfElements(ElementsOf(&node), scope, ctx);
  // A failed list is passed on before the conversion, which must not be given null.
  return Values::Of(!list || is_list ? list : py::Object::Take(PyList_AsTuple(list.get())));
}

// Both kinds go through a list first, so that the elements are measured before a set or dict
// hashes them.
py::Object CValueFinderImpl::FromBraces(CAtom& node, CScope* scope, CInferContext& ctx) {
  if (node.IsSetLiteral()) {
    py::Object list = ListOfElements(ElementsOf(&node), scope, ctx);
    return list ? UnlessItFailed(PySet_New(list.get())) : nullptr;
  }
  std::optional<NodePairList> pairs = node.GetDictLiteralPairList();
  if (!pairs) return {};
  NodeList alternating;
  // Flattens the pairs, {1: 'a', 2: 'b'} into 1, 'a', 2, 'b'. This relies on ListOfElements giving
  // all elements or nothing: a skipped one would shift keys into the places of values.
  for (const auto& [key, value] : *pairs) alternating.insert(alternating.end(), {key, value});
  py::Object list = ListOfElements(alternating, scope, ctx);
  return list ? DictOfKeysAndValues(list.get()) : nullptr;
}

// They are measured as they come, before anything hashes them.
py::Object CValueFinderImpl::ListOfElements(const NodeList& elements, CScope* scope, CInferContext& ctx) {
  py::Object list = py::MakeList();
  ValueSize size;
  for (const py::Ref<CNode>& element : elements) {
    py::Object value = element ? _FromNode(*element, scope, ctx).Only() : nullptr;
    if (!value || !size.AddElement(value.get())) return {};
    py::Append(list.get(), value.get());
  }
  return list;
}

// ---- operators

Values CValueFinderImpl::_FromOperatorExpressionNode(COperatorExpression& node, CScope* scope, CInferContext& ctx) {
  // Works from left to right: for 1 + 2 + 4 the result is 1, then 3, then 7, and operator i - 1
  // stands before term i. A lone term means that the operator is unary. The first step without a
  // value ends it.
  py::Object result;
  for (Py_ssize_t i = 0, count = node.GetTermCount(); i < count; ++i) {
    py::Ref<CNode> term = node.GetTerm(i);
    py::Object value = term ? _FromNode(*term, scope, ctx).Only() : nullptr;
    if (!value) return {};
    if (count == 1) result = _ApplyUnaryOperator(TextOf(node.GetOperatorStr(0)), value.get());
    else if (i == 0) result = value;
    else result = _ApplyBinaryOperator(result.get(), TextOf(node.GetOperatorStr(i - 1)), value.get());
    if (!result) return {};
  }
  return Values::Of(result);
}

// "not" is answered for integers, sequences and sets, so not [] is True, while a dict or a float
// gets no value.
py::Object CValueFinderImpl::_ApplyUnaryOperator(std::string_view op, PyObject* value) {
  if (op == "not" && (IsInteger(value) || IsSequence(value) || PySet_Check(value)))
    return py::ToPython(!py::IsTrue(value));
  return op == "-" && IsInteger(value) ? py::Object::Take(PyNumber_Negative(value)) : nullptr;
}

// Only those whose result is at most as great as both operands together: never "*", "<<", "%" or "**".
py::Object CValueFinderImpl::_ApplyBinaryOperator(PyObject* first_value, std::string_view op, PyObject* second_value) {
  // The types must be the very same. 1 + True is refused although Python gives 2, and so is a list
  // plus a tuple.
  if (Py_TYPE(first_value) != Py_TYPE(second_value))
    return RefuseOperator("Could not apply {0!r} because types do not match", first_value, op, second_value);
  if (op == "+") {
    if (IsInteger(first_value) || IsSequence(first_value))
      return IfSmallEnough(py::Object::Take(PyNumber_Add(first_value, second_value)));
    Log().Log1("Cannot apply + to first_value = {0!r} and second_value = {1!r}", first_value, second_value);
    return {};
  }
  if (op == "|") {
    if (!IsInteger(first_value) && !PySet_Check(first_value)) return {};
    return IfSmallEnough(UnlessItFailed(PyNumber_Or(first_value, second_value)));
  }
  return RefuseOperator("Could not apply {0!r} because no clause executed", first_value, op, second_value);
}

// Logs the reason with both operands and returns null, so a refusal is an ordinary missing value
// and no Python error.
py::Object CValueFinderImpl::RefuseOperator(const char* why, PyObject* first_value, std::string_view op,
                                            PyObject* second_value) const {
  Log().Log1(why, op);
  Log().Log1("  first_value: {0!r}", first_value);
  Log().Log1("  second_value: {0!r}", second_value);
  return {};
}
