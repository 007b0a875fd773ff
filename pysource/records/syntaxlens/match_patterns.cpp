// The patterns of case clauses. A pattern's first token, its last ones and the separators outside brackets tell its
// form.
#include "pysource/records/syntaxlens/match_case.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/codelexer/token_ids.hpp"
#include "pysource/text/guards.hpp"

template <class T>
static py::Ref<CNode> Make(NodeList children) {
  py::Ref<T> node = py::New<T>();
  node->fChildren = std::move(children);
  return node;
}

// The order of the tests matters, as each form relies on those above it having been ruled out. An
// empty range, as between the commas of "[x, , y]", makes first the separator itself, which no
// branch accepts, so the error points there.
py::Ref<CNode> CMatchCaseStatementParser::NodeForPattern(Py_ssize_t start_i, Py_ssize_t end_i, bool allow_as) {
  OneDeeper nested(depth_);
  // Turns nesting that is too deep into a syntax error before recursion can exhaust the stack.
  if (depth_ > kMaxNodeDepth) RaiseAt(start_i);
  std::string_view first = toks_[start_i];
  int id = IdAt(start_i);

  // Tested before "|" because in "1 | 2 as n" the name stands for the whole choice. The left side
  // may not have an "as" of its own unless it is in parentheses.
  if (allow_as && start_i + 2 < end_i && toks_[end_i - 2] == "as") {
    py::Ref<CNode> pattern = NodeForPattern(start_i, end_i - 2, false);
    if (IdAt(end_i - 1) != kTokenId_NAME) RaiseAt(end_i - 1);
    return Make<CPatternNode>({std::move(pattern), _TokNode(end_i - 2), _TokNode(end_i - 1)});
  }
  if (Py_ssize_t bar = toks_.Find("|", start_i, end_i); bar >= 0) {
    NodeList children;
    // "1 | 2" in tokens 1 up to 4 has its bar at 2, which gives the ranges 1 up to 2 and 3 up to
    // 4. Then i is 5 and the loop ends.
    for (Py_ssize_t i = start_i; i < end_i; bar = toks_.Find("|", i, end_i)) {
      Py_ssize_t stop = bar < 0 ? end_i : bar;
      children.push_back(NodeForPattern(i, stop, false));
      if (bar >= 0) children.push_back(_TokNode(bar));
      i = stop + 1;
    }
    return Make<CPatternNode>(std::move(children));
  }
  // "()" and "(x,)" are sequences, while "(x)" is a group and goes on to the branch below.
  if (first == "[" || (first == "(" && (start_i + 2 == end_i || toks_.Find(",", start_i + 1, end_i) >= 0)))
    return NodeForSequencePattern(start_i, end_i);
  if (first == "{") return NodeForMappingPattern(start_i, end_i);
  if (first == "(") {
    // Within parentheses "as" is allowed again. The closing one is checked after the content, so
    // an error inside is reported first.
    py::Ref<CNode> pattern = NodeForPattern(start_i + 1, end_i - 1);
    if (toks_[end_i - 1] != ")") RaiseAt(end_i - 1);
    return Make<CPatternNode>({_TokNode(start_i), std::move(pattern), _TokNode(end_i - 1)});
  }
  if (start_i + 1 == end_i) {
    if (id != kTokenId_NAME && id != kTokenId_NUMBER && id != kTokenId_STRING) RaiseAt(start_i);
    return _TokNode(start_i);
  }
  if (first == "+" || first == "-" || id == kTokenId_NUMBER) return _NodeForNumberPattern(start_i, end_i);
  if (id == kTokenId_NAME)
    return toks_.Find("(", start_i + 1, end_i) >= 0 ? _NodeForClassPattern(start_i, end_i)
                                                    : _NodeForDottedNameValue(start_i, end_i);
  if (first == "*" && start_i + 2 == end_i && IdAt(start_i + 1) == kTokenId_NAME)
    return Make<CPatternNode>({_TokNode(start_i), _TokNode(start_i + 1)});
  RaiseAt(start_i);
}

py::Ref<CNode> CMatchCaseStatementParser::NodeForWholePattern(Py_ssize_t start_i, Py_ssize_t end_i) {
  // "case a, b:" is a sequence without brackets, and so is "case a,:" with a single item.
  if (toks_.Find(",", start_i, end_i) < 0) return NodeForPattern(start_i, end_i);
  NodeList children;
  AddSequenceItems(children, start_i, end_i);
  return Make<CSequencePatternNode>(std::move(children));
}

void CMatchCaseStatementParser::AddSequenceItems(NodeList& children, Py_ssize_t start_i, Py_ssize_t end_i) {
  for (Py_ssize_t i = start_i; i < end_i;) {
    Py_ssize_t comma = toks_.Find(",", i, end_i), stop = comma < 0 ? end_i : comma;
    children.push_back(NodeForPattern(i, stop));
    if (comma >= 0) children.push_back(_TokNode(comma));
    // Steps over the comma. After a trailing one i equals end_i, so no empty item is parsed.
    i = stop + 1;
  }
}

py::Ref<CNode> CMatchCaseStatementParser::NodeForSequencePattern(Py_ssize_t start_i, Py_ssize_t end_i) {
  Py_ssize_t close = end_i - 1;
  // A lone bracket would otherwise be taken for its own closing one.
  if (start_i >= close) RaiseAt(start_i);
  NodeList children = {_TokNode(start_i)};
  AddSequenceItems(children, start_i + 1, close);
  if (toks_[close] != (toks_[start_i] == "[" ? "]" : ")")) RaiseAt(close);
  children.push_back(_TokNode(close));
  return Make<CSequencePatternNode>(std::move(children));
}

py::Ref<CNode> CMatchCaseStatementParser::NodeForMappingPattern(Py_ssize_t start_i, Py_ssize_t end_i) {
  Py_ssize_t close = end_i - 1;
  if (start_i >= close) RaiseAt(start_i);
  NodeList children = {_TokNode(start_i)};
  bool colons_left = true;
  for (Py_ssize_t i = start_i + 1; i < close;) {
    Py_ssize_t comma = toks_.Find(",", i, close), stop = comma < 0 ? close : comma;
    // The colon of a later entry ends the key of one that has none, which is an error then.
    Py_ssize_t colon = colons_left ? toks_.Find(":", i, close) : -1;
    colons_left = colon >= 0;
    if (colon >= 0) {
      children.push_back(NodeForPattern(i, colon));
      children.push_back(_TokNode(colon));
      children.push_back(NodeForPattern(colon + 1, stop));
    } else {
      // An entry without a colon can only be "**rest".
      if (toks_[i] != "**") RaiseAt(i);
      children.push_back(_TokNode(i));
      children.push_back(NodeForPattern(i + 1, stop));
    }
    i = stop + 1;
  }
  if (toks_[close] != "}") RaiseAt(close);
  children.push_back(_TokNode(close));
  // Mappings share the node type of sequences, and the bracket in the first child tells them
  // apart. Commas get no child here, unlike in sequence and class patterns.
  return Make<CSequencePatternNode>(std::move(children));
}

py::Ref<CNode> CMatchCaseStatementParser::_NodeForClassPattern(Py_ssize_t start_i, Py_ssize_t end_i) {
  Py_ssize_t close = end_i - 1, paren = toks_.Find("(", start_i, end_i);
  // NodeForPattern calls this only when there is a parenthesis, but Python code can call it with
  // any range.
  if (paren < 0) RaiseAt(start_i);
  NodeList children = {_NodeForDottedNameValue(start_i, paren), _TokNode(paren)};
  for (Py_ssize_t i = paren + 1; i < close;) {
    Py_ssize_t comma = toks_.Find(",", i, end_i), stop = comma < 0 ? close : comma;
    // A keyword is one token, so its "=" has to be the second one of the argument: "x=1" passes,
    // "a.b=1" fails at the "=".
    Py_ssize_t equals = toks_.Find("=", i, stop);
    if (equals < 0) children.push_back(NodeForPattern(i, stop));
    else if (equals != i + 1) RaiseAt(equals);
    else
      children.push_back(
          Make<CClassArgumentPatternNode>({_TokNode(i), _TokNode(equals), NodeForPattern(equals + 1, stop)}));
    if (comma >= 0) children.push_back(_TokNode(comma));
    i = stop + 1;
  }
  if (toks_[close] != ")") RaiseAt(close);
  return Make<CClassPatternNode>(std::move(children));
}

py::Ref<CNode> CMatchCaseStatementParser::_NodeForDottedNameValue(Py_ssize_t start_i, Py_ssize_t end_i) {
  NodeList children;
  // Starting as if after a dot makes a name the only valid first token. From there names and dots
  // alternate, and an empty range fails at the end.
  int last = kTokenId_DOT;
  for (Py_ssize_t i = start_i; i < end_i; ++i) {
    int id = IdAt(i);
    if (id != (last == kTokenId_NAME ? kTokenId_DOT : kTokenId_NAME)) RaiseAt(i);
    children.push_back(_TokNode(i));
    last = id;
  }
  if (last != kTokenId_NAME) RaiseAt(end_i - 1);
  return Make<CExpression>(std::move(children));
}

py::Ref<CNode> CMatchCaseStatementParser::_NodeForNumberPattern(Py_ssize_t start_i, Py_ssize_t end_i) {
  NodeList children;
  Py_ssize_t i = start_i;
  auto is_sign = [&] { return toks_[i] == "+" || toks_[i] == "-"; };
  auto add_number = [&] {
    if (IdAt(i) != kTokenId_NUMBER) RaiseAt(i);
    children.push_back(_TokNode(i++));
  };
  // Accepts an optional sign and a number, then optionally a sign and a second number: "-1+2j"
  // gives four children.
  if (is_sign()) children.push_back(_TokNode(i++));
  add_number();
  if (is_sign()) {
    children.push_back(_TokNode(i++));
    add_number();
  }
  // Catches tokens left over as well as a second number that led beyond the range.
  if (i != end_i) RaiseAt(i);
  return Make<CPatternNode>(std::move(children));
}
