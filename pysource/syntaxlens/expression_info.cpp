// What a value is, as far as its expression tells.
#include "pysource/namefacts/namefacts.hpp"
#include "pysource/syntaxlens/drafts.hpp"

// Limit in bytes for the text of an operator expression: 120 bytes still give an info, 121 give
// none. The prefix and the extra trailer are not counted.
static constexpr size_t kMaxOperatorText = 120;

// A chain of calls, attributes and subscripts, or a name, equals its own text.
static py::Object PlainEquiv(std::string& text, bool written, BytesArgument extra_trailer) {
  // When written is false the text is not usable and the result is empty. Otherwise the trailer is
  // glued on: "a.b" with "()" gives "a.b()". The caller's text is changed on the way.
  return written ? py::MakeBytes(text += extra_trailer) : py::Object();
}

// Peels off parentheses, then picks the info by the kind of node that is left: a literal info for
// displays, numbers, strings and constants, an expression info for operators, the plain text for
// names and chains. An empty result means that nothing can be said about the value.
py::Object CNodeWalker::_TypeEquivForNode(CNode* node, BytesArgument extra_trailer) {
  const _CBuiltinTypeNames& types = BuiltinTypeNames();
  bool is_whole = extra_trailer.empty();  // of a display or literal, only the whole has an info
  Draft text;
  auto literal = [&](const py::Object& type, std::string_view value) {
    return is_whole ? BuildLiteralInfo(type.get(), value) : py::Object();
  };
  auto display = [&](const py::Object& type, bool literal_only) {
    if (!is_whole) return py::Object();
    // The result of Write is not checked, so the type is recorded with whatever text it left
    // behind.
    Write(*text, node, {.literal_only = literal_only});
    return BuildLiteralInfo(type.get(), *text);
  };

  // Asked of the node as given, before the loop strips anything. A parenthesized tuple returns
  // inside the loop, so if this is still true after the loop, the tuple was written without
  // parentheses.
  bool is_tuple = IsTupleLiteralNode(node);
  while (auto* atom = As<CAtom>(node)) {
    py::Own<py::Str> bracket = atom->GetInitialBracket();
    if (TextIs(bracket, "[")) return display(types.kListInstance, true);
    if (TextIs(bracket, "{")) return display(IsSetLiteral(atom) ? types.kSetInstance : types.kDictInstance, true);
    if (TextIs(bracket, "(")) {
      if (is_tuple) return display(types.kTupleInstance, false);
      // Only bracket, content and bracket make a plain grouping. The loop then looks at the
      // content, so "((x))" is judged as x.
      if (atom->_GetChildCount() != 3) return {};
      node = atom->fChildren[1].native();
    } else if (atom->IsTwoPlusStringLiterals()) {
      // Adjacent literals are judged by the first one, which supplies both the prefix and the
      // text.
      return is_whole ? _InfoBytesForStringLiteral(As<CStringLiteral>(atom->fChildren[0])) : nullptr;
    } else return PlainEquiv(*text, Write(*text, node), extra_trailer);
  }
  // Reached with null when the node given, or the content of a pair of parentheses, is missing.
  if (!node) py::NoneHasNo("fText");
  if (is_tuple) {
    if (!is_whole) return {};
    *text += '(';
    // The "(" is already in text. If Write fails, only the type is recorded. If it adds nothing,
    // the size is still 1 and the result is "( )"; a body of "1, 2" becomes "(1, 2)".
    if (!Write(*text, node)) return BuildLiteralInfo(types.kTupleInstance.get(), "");
    *text += text->size() == 1 ? " )" : ")";
    return BuildLiteralInfo(types.kTupleInstance.get(), *text);
  }

  std::string_view token = TokenText(*node);
  // The digits come from the literal's own token and not from value, which may carry a sign: for
  // "-0x1e" value is "-0x1e" but digits is "0x1e", so the test for hexadecimal still works.
  auto number = [&](CNumberLiteral& number, std::string_view value) {
    std::string_view digits = TokenText(number);
    bool is_hexadecimal = digits.starts_with("0x") || digits.starts_with("0X");  // an "e" is a digit there
    return literal(number.IsFloat() && !is_hexadecimal ? types.kFloatInstance : types.kIntInstance,
                   _fIncludeExprText ? value : "");
  };
  switch (node->fKind) {
    case NodeKind::kFactorExpr:
      // A signed number counts as a literal, so "-5" has the type of 5 and the text "-5". "~5" and
      // "-x" go on as operator expressions.
      if (auto* operand = As<CNumberLiteral>(node->At(1))) {
        py::Own<py::Str> op = static_cast<CFactorExpr*>(node)->GetUnaryOperator();
        if (TextIs(op, "+") || TextIs(op, "-")) {
          (*text += py::ViewStr(op.get())) += TokenText(*operand);
          return number(*operand, *text);
        }
      }
      [[fallthrough]];
    case NodeKind::kOperatorExpression: {
      // With a trailer to come, an operator expression needs parentheses or the trailer would bind
      // to its last operand: "a + b" and ".c" must give "(a + b).c". The length is measured with
      // the parentheses included.
      if (!Write(*text, node, {.add_parens_if_operator = !is_whole}) || text->size() > kMaxOperatorText) return {};
      return Utf8Concat({kExpressionEquivPrefix, *text, extra_trailer});
    }
    case NodeKind::kNumberLiteral:
      return number(*static_cast<CNumberLiteral*>(node), token);
    case NodeKind::kStringLiteral:
      return is_whole ? _InfoBytesForStringLiteral(static_cast<CStringLiteral*>(node)) : nullptr;
    case NodeKind::kPower:
      // A real power such as "a ** b" gets no info; without an exponent the node is just a chain.
      if (static_cast<CPower*>(node)->GetExponentNode()) return {};
      [[fallthrough]];
    case NodeKind::kAtomExpr:
      return PlainEquiv(*text, Write(*text, node), extra_trailer);
    default:
      // The constants are told by their token text. Anything else here must be a dotted name to
      // get an info.
      if (token == "None") return literal(types.kNoneInstance, token);
      if (token == "True" || token == "False") return literal(types.kBoolInstance, token);
      return PlainEquiv(*text, Write(*text, node, {.dotted_name_only = true}), extra_trailer);
  }
}

py::Object CNodeWalker::_InfoBytesForStringLiteral(CStringLiteral* string_literal) {
  if (!string_literal) py::NoneHasNo("GetNonRawPrefixChar");
  const _CBuiltinTypeNames& types = BuiltinTypeNames();
  // str is the answer unless a prefix letter overrides it. Letters such as r change nothing, so
  // "rb" gives bytes; u matters only when _fPy3 is off.
  const py::Object* type = &types.kStrInstance;
  py::Own<py::Str> prefix = string_literal->GetStringPrefix();
  for (char letter : py::ViewStr(prefix.get())) {
    letter |= 0x20;  // in lower case
    if (letter == 'b') type = &types.kBytesInstance;
    if (letter == 'u' && !_fPy3) type = &types.kUnicodeInstance;
    if (letter == 't') type = &types.kTemplateInstance;
  }
  bool has_text = _fIncludeExprText && string_literal->fText;
  // Without the text the info still tells the type.
  return BuildLiteralInfo(type->get(), has_text ? EncodeStringLiteral(string_literal->fText.get()) : nullptr);
}

// Its terms' infos with the operators between them. Literals stand as their source text.
py::Object CNodeWalker::_TypeEquivForOperatorExpression(COperatorExpression* op_expr) {
  // All or nothing: one missing operator or one term without an info makes the whole result empty,
  // so no partial expression gets out.
  if (!_fIncludeOperatorExpressions) return {};
  if (!op_expr) py::NoneHasNo("GetTermCount");
  Py_ssize_t count = op_expr->GetTermCount();
  if (!count) return {};
  Draft text;
  auto add = [&](std::string_view part) { (text->empty() ? * text : * text += ' ') += part; };
  // operator_i is the operator in front of term i. A single term has a unary operator, so "not x"
  // starts at 0 and writes "not" first. In "a + b" the first term has -1, meaning none, and the
  // second has operator 0.
  for (Py_ssize_t i = 0, operator_i = count == 1 ? 0 : -1; i < count; ++i, ++operator_i) {
    if (operator_i != -1) {
      py::Own<py::Str> op = op_expr->GetOperatorStr(operator_i);
      if (!op) return {};
      add(py::ViewStr(op.get()));
    }
    py::Object term = _TypeEquivForNode(op_expr->GetTerm(i).native());
    if (!term) return {};
    std::string_view info = py::ViewBytes(term.get());
    // A literal's info holds its type, ": " and its value; only the value belongs in the
    // expression, so "type: 5" after the prefix is cut to "5". The search starts behind the
    // prefix. A literal recorded without a value can't be shown and ends the attempt.
    if (info.starts_with(kTypedLiteralPrefix)) {
      size_t type_end = info.find(": ", kPrefixLen);
      if (type_end == info.npos || type_end + 2 >= info.size()) return {};
      info.remove_prefix(type_end + 2);
    }
    add(info);
  }
  return py::MakeBytes(*text);
}
