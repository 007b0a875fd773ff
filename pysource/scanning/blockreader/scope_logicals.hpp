// The logical lines that define scopes, and the decorators above them.
#pragma once

#include <string>

#include "pysource/scanning/blockreader/file_analysis.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

inline bool IsDefLogical(const CStmtSpan* line) { return line && line->IsOfType(kFunctionDef); }
inline bool IsClassLogical(const CStmtSpan* line) { return line && line->IsOfType(kClassDef); }
inline bool IsCommentLogical(const CStmtSpan* line) { return line && line->IsOfType(kComment); }
inline bool LogicalContainsLineno(const CStmtSpan& line, Py_ssize_t lineno) {
  return line.fFirstLine <= lineno && lineno < Py_ssize_t(line.fFirstLine) + line.fLineCount;
}
bool IsAsyncDef(const CStmtSpan* scope_def);

// The texts of a line's tokens without comments and backslashes, which may stand between any two.
inline bool IsCodeToken(std::string_view token) { return !token.empty() && token[0] != '#' && token[0] != '\\'; }
using CodeTokens = absl::InlinedVector<std::string_view, 32>;
CodeTokens CodeTokensOf(const CStmtSpan& line);
int BracketStep(std::string_view token);  // 1 for an opening bracket, -1 for a closing one

Logicals FindDecoratorLogicals(Py_ssize_t scope_i, const Logicals& logical_list);  // the top one first
std::string FindDecoratorDottedName(const CStmtSpan& decorator);                   // "" for a call or the like
bool HasDecoratorLogical(const Logicals& decorators, std::string_view dotted_name);

// What the body finder would put first in the body of the scope that a file's line defines; empty for an empty body.
Logical FirstLogicalOfBody(Py_ssize_t scope_i, const Logicals& file_lines);
