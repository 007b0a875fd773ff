// A first look at a piece of source text, such as an expression out of a record.
#pragma once

#include <string_view>

#include "pysource/text/codelexer/codelexer.hpp"

inline int FirstTokenType(std::string_view text, bool fstring_types_ok = false) {
  return GetTokenTypeBuf(text.data(), 0, Py_ssize_t(text.size()), fstring_types_ok);
}
inline bool StartsWithName(std::string_view text) { return FirstTokenType(text) == kTokenId_NAME; }

inline std::string_view InsideBrackets(std::string_view text) {  // or quotes
  return text.size() < 2 ? text.substr(0, 0) : text.substr(1, text.size() - 2);
}
