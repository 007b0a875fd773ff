// The scopes of a file, as its logical lines show them: the scope name of every line, kept right across edits
// (change_finder.hpp), and the lines that define and make up a scope (block_content_stash.hpp). The IDE owns both
// objects; the analysis only reads the names that they leave on the lines.
#pragma once

#include "pysource/text/handles.hpp"

class CStmtSpan;

// The scope that a class or def line defines: "A|0|.f|1|". No line stands for the module.
ScopeName GetFullNameForScopeDef(const CStmtSpan* logical);
inline ScopeName GetFullNameForScopeDef(const CStmtSpan& logical) { return GetFullNameForScopeDef(&logical); }
