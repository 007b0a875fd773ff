// What a value is, as far as its expression tells.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"

// Counted in bytes and without the record's prefix or a trailer: an operation of 120 bytes still
// gets a record, one of 121 gets none.
static constexpr size_t kMaxOperatorText = 120;

// The record of a literal of each type, up to where its text begins.
struct LiteralTypes {
#define TYPE(field, module, name) \
  const std::string_view k##field = Keep(BuildLiteralInfo(BuiltinTypeNames().k##field##Instance, {}));
  // Each field is a view into a bytes object whose reference Keep gives up, so the object is never
  // freed and the view stays valid as long as the process runs.
  BUILTIN_TYPES(TYPE)
#undef TYPE
  static std::string_view Keep(py::Object record) { return py::ViewBytes(record.release()); }
};

// Built at the first call and not at load time, because making the records needs a running
// interpreter.
static const LiteralTypes& Types() {
  static const LiteralTypes types;
  return types;
}

// Without a text the type stands alone, with no space behind it. _TypeEquivForOperatorExpression
// relies on a text to follow when it cuts the type off.
static void AppendLiteral(std::string& out, std::string_view type, std::string_view text) {
  out += type;
  if (!text.empty()) (out += ' ') += text;
}

// When WriteInfo gives up, the result is an empty object, and whatever reached the draft is
// dropped with it.
py::Object CNodeWalker::_TypeEquivForNode(CNode* node, BytesArgument extra_trailer) {
  Draft info;
  return WriteInfo(*info, node, extra_trailer) ? py::MakeBytes(*info) : py::Object();
}

// Takes parentheses off first, then chooses by the kind of what is left. False means that there is
// nothing to say about the node.
bool CNodeWalker::WriteInfo(std::string& out, CNode* node, BytesArgument extra_trailer) {
  const LiteralTypes& types = Types();
  bool is_whole = extra_trailer.empty();  // of a literal or display, nothing is said about parts
  auto literal = [&](std::string_view type, std::string_view text) {
    if (is_whole) AppendLiteral(out, type, text);
    return is_whole;
  };
  auto string = [&](CNode* leaf) {
    auto* string_literal = is_whole ? As<CStringLiteral>(leaf) : nullptr;
    if (string_literal) WriteStringInfo(out, *string_literal);
    return bool(string_literal);
  };
  // Sees node as the loop below has left it, so parentheses around a list are not in its text. The
  // result of Write is not looked at: the type is recorded in either case.
  auto display = [&](std::string_view type, TextOptions options) {
    if (!is_whole) return false;
    Draft text;
    Write(*text, node, options);
    AppendLiteral(out, type, *text);
    return true;
  };
  auto text = [&](TextOptions options = {}) {  // a name, or a chain of calls, attributes and subscripts, as it is
    bool written = Write(out, node, options);
    if (written) out += extra_trailer;
    return written;
  };

  // Asked of the node as given. A pass of the loop that goes on to an inner node needs this to be
  // false, so if it is true after the loop, the tuple had no parentheses.
  bool is_tuple = IsTupleLiteralNode(node);
  while (auto* atom = As<CAtom>(node)) {
    py::Own<py::Str> bracket = atom->GetInitialBracket();
    if (TextIs(bracket, "[")) return display(types.kList, {.literal_only = true});
    if (TextIs(bracket, "{")) return display(IsSetLiteral(atom) ? types.kSet : types.kDict, {.literal_only = true});
    // An atom without a bracket is a row of string literals or is written as a chain. The first
    // literal speaks for the whole row.
    if (!TextIs(bracket, "(")) return atom->IsTwoPlusStringLiterals() ? string(atom->At(0).native()) : text();
    if (is_tuple) return display(types.kTuple, {});
    // Nothing stands between the parentheses, so there is no inner node to go on with.
    if (atom->ChildCount() != 3) return false;
    node = atom->fChildren[1].native();
  }
  // Reached with a null argument or a null child between parentheses. The call must not return, as
  // node is dereferenced from here on.
  if (!node) py::NoneHasNo("fText");
  if (is_tuple) {  // without parentheses
    if (!is_whole) return false;
    Draft text;
    *text += '(';
    bool written = Write(*text, node);
    *text += ')';
    // The text gets the parentheses that the source lacks. If Write fails, the half-made text is
    // dropped and the type is recorded alone.
    AppendLiteral(out, types.kTuple, written ? std::string_view(*text) : "");
    return true;
  }

  std::string_view token = TokenText(*node);
  // The class comes from the leaf without its sign, the text from value: for -1.5 these are 1.5
  // and -1.5.
  auto number = [&](CNumberLiteral& leaf, std::string_view value) {
    return literal(BuildLiteralInfo(ClassOfNumber(TokenText(leaf)), {}), _fIncludeExprText ? value : "");
  };
  switch (node->kind) {
    case NodeKind::kFactorExpr:
      if (auto* operand = As<CNumberLiteral>(node->At(1))) {
        py::Own<py::Str> op = static_cast<CFactorExpr*>(node)->GetUnaryOperator();
        Draft value;
        // With "~", or an operand that is no number, control falls through and the node is written
        // as an operation.
        if (TextIs(op, "+") || TextIs(op, "-"))
          return number(*operand, (*value += py::ViewStr(op.get())) += TokenText(*operand));
      }
      [[fallthrough]];
    case NodeKind::kOperatorExpression: {
      Draft operation;
      // A trailer binds tighter than an operator, so a + b with the trailer .c has to become (a +
      // b).c.
      if (!Write(*operation, node, {.add_parens_if_operator = !is_whole})) return false;
      if (operation->size() > kMaxOperatorText) return false;
      ((out += kExpressionEquivPrefix) += *operation) += extra_trailer;
      return true;
    }
    case NodeKind::kNumberLiteral:
      return number(*static_cast<CNumberLiteral*>(node), token);
    case NodeKind::kStringLiteral:
      return string(node);
    case NodeKind::kPower:
      // This kind also covers a plain chain such as a.b(c), which is written as it is. With an
      // exponent there is no record.
      return !static_cast<CPower*>(node)->GetExponentNode() && text();
    case NodeKind::kAtomExpr:
      return text();
    default:
      // Compared by token and not by kind, whichever leaf class the grammar gives these words.
      // Unlike numbers, they keep their text when _fIncludeExprText is off.
      if (token == "None") return literal(types.kNone, token);
      if (token == "True" || token == "False") return literal(types.kBool, token);
      return text({.dotted_name_only = true});
  }
}

py::Object CNodeWalker::_InfoBytesForStringLiteral(CStringLiteral* string_literal) {
  if (!string_literal) py::NoneHasNo("GetNonRawPrefixChar");
  Draft info;
  WriteStringInfo(*info, *string_literal);
  return py::MakeBytes(*info);
}

void CNodeWalker::WriteStringInfo(std::string& out, CStringLiteral& literal) {
  const LiteralTypes& types = Types();
  std::string_view type = types.kStr;
  py::Own<py::Str> prefix = literal.GetStringPrefix();
  bool has_fields = false;
  // An "r" changes nothing and an "f" leaves the type at str, so rb"x" is bytes and rf"x" is str.
  for (char letter : py::ViewStr(prefix.get())) {
    letter |= 0x20;  // in lower case
    if (letter == 'b') type = types.kBytes;
    if (letter == 'u' && !_fPy3) type = types.kUnicode;
    if (letter == 't') type = types.kTemplate;
    has_fields |= letter == 'f' || letter == 't';
  }
  std::string_view text = _fIncludeExprText && literal.fText ? GetUtf8PtrAndSize(literal.fText.get()) : "";
  if (has_fields && text.find(':') != text.npos) text = {};  // with the ":" escaped, a format spec would read as code
  AppendLiteral(out, type, EncodeStringLiteral(text).view());
}

// Its terms' infos with the operators between them. Literals stand as their source text.
py::Object CNodeWalker::_TypeEquivForOperatorExpression(COperatorExpression* op_expr) {
  // All or nothing: one missing operator or one term without info, and the whole expression has
  // none.
  if (!_fIncludeOperatorExpressions) return {};
  if (!op_expr) py::NoneHasNo("GetTermCount");
  Py_ssize_t count = op_expr->GetTermCount();
  if (!count) return {};
  Draft text;
  auto add = [&](std::string_view part) {
    if (!text->empty()) *text += ' ';
    *text += part;
  };
  // operator_i runs one behind i, and -1 means no operator in front. For a + b the steps are a,
  // then operator 0 and b. A prefix form has one term and starts at operator 0, so "not x" gives
  // "not" and then x.
  for (Py_ssize_t i = 0, operator_i = count == 1 ? 0 : -1; i < count; ++i, ++operator_i) {
    if (operator_i != -1) {
      py::Own<py::Str> op = op_expr->GetOperatorStr(operator_i);
      if (!op) return {};
      add(py::ViewStr(op.get()));
    }
    py::Object term = _TypeEquivForNode(op_expr->GetTerm(i).native());
    if (!term) return {};
    std::string_view info = py::ViewBytes(term.get());
    if (info.starts_with(kTypedLiteralPrefix)) {
      size_t type_end = info.find(": ", kPrefixLen);
      // A literal recorded without its text has nothing to stand for it here, so the expression
      // gets no info.
      if (type_end == info.npos || type_end + 2 >= info.size()) return {};
      info.remove_prefix(type_end + 2);
    }
    add(info);
  }
  return py::MakeBytes(*text);
}
