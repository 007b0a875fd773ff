// The record of a def or class line: its name, signature and decorators. It is made from the tokens, so a header that
// doesn't parse, or is being typed, still defines its name.
#pragma once

#include <span>

#include "pysource/scanning/blockreader/def_parameters.hpp"

// body0, the first line of a def's body, may be its signature comment.
InfoBytes GetInfoBytesForScopeDef(const CStmtSpan& logical, std::string_view full_name, bool in_cls,
                                  const Logicals& decorator_logicals, const CStmtSpan* body0);

// The tokens between a def's parentheses as "(a: int,b=1)", with the hints of the parameters that have no annotation.
std::string GetFunctionDefArgsDeclWithHints(std::span<const std::string_view> parameters, const DefHints& hints);
