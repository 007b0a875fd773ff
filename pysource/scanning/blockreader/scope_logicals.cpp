#include "pysource/scanning/blockreader/scope_logicals.hpp"

#include "pysource/text/stmtspan/token_lists.hpp"

namespace {

std::string_view FirstCodeToken(const CStmtSpan& line) {
  Tokens tokens(line.fToks);
  for (Py_ssize_t i = 0; i < tokens.size(); ++i)
    if (std::string_view token = py::ViewStr(tokens[i]); IsCodeToken(token)) return token;
  return {};
}

bool BeginsLikeName(std::string_view token) {
  Py_UCS4 first = Ucs4CharAtUtf8Pos(token.data(), 0, token.size() + 1);  // a str's text is followed by a zero
  return first == '_' || Py_UNICODE_ISALPHA(first);
}

}  // namespace

bool IsAsyncDef(const CStmtSpan* scope_def) { return IsDefLogical(scope_def) && FirstCodeToken(*scope_def) == "async"; }

CodeTokens CodeTokensOf(const CStmtSpan& line) {
  Tokens tokens(line.fToks);
  CodeTokens code;
  for (Py_ssize_t i = 0; i < tokens.size(); ++i)
    if (std::string_view token = py::ViewStr(tokens[i]); IsCodeToken(token)) code.push_back(token);
  return code;
}

int BracketStep(std::string_view token) {
  if (token.size() != 1) return 0;
  const char c = token[0];
  return (c == '(' || c == '[' || c == '{') - (c == ')' || c == ']' || c == '}');
}

Logicals FindDecoratorLogicals(Py_ssize_t scope_i, const Logicals& logical_list) {
  auto decorators = Logicals::New();
  for (Py_ssize_t i = scope_i; i > 0;) {
    Logical line = logical_list[--i];
    std::string_view first = FirstCodeToken(line.For("fToks"));
    if (first == "@") decorators.Append(line);
    else if (!first.empty()) break;
  }
  py::Check(PyList_Reverse(decorators.get()));
  return decorators;
}

std::string FindDecoratorDottedName(const CStmtSpan& decorator) {
  std::string name;
  for (std::string_view token : CodeTokensOf(decorator)) {
    if (token == "." || BeginsLikeName(token)) name += token;
    else if (token != "@") return {};
  }
  return name;
}

bool HasDecoratorLogical(const Logicals& decorators, std::string_view dotted_name) {
  for (const Logical& decorator : decorators)
    if (FindDecoratorDottedName(decorator.For("fToks")) == dotted_name) return true;
  return false;
}

// Comments at the margin belong to the body when something indented follows them.
Logical FirstLogicalOfBody(Py_ssize_t scope_i, const Logicals& file_lines) {
  const int32_t level = file_lines[scope_i].For("fIndentLevel").fIndentLevel;
  for (Py_ssize_t i = scope_i + 1; i < file_lines.size(); ++i) {
    Logical line = file_lines[i];
    if (line.For("fIndentLevel").fIndentLevel > level) return file_lines[scope_i + 1];
    if (!IsCommentLogical(line.native())) break;
  }
  return {};
}
