// The list of a file's logical lines, which the IDE owns and may fill with anything.
#pragma once

#include "pysource/text/stmtspan/stmtspan.hpp"

using Line = py::Ref<CStmtSpan>;
using Lines = py::ListOf<Line>;

inline Line LineAt(const Lines& lines, Py_ssize_t i) {
  Line line = lines[i];
  if (!line) py::NoneHasNo("fType");
  return line;
}
inline Py_ssize_t CountLines(const Lines& lines) { return py::Length(lines.get()); }  // no list is an error
inline bool IsCommentLine(const CStmtSpan& line) { return line.IsOfType(kComment); }
