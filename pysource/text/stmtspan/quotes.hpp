// The parts of a string literal's text.
#pragma once

#include <string_view>

struct StringLiteral {
  std::string_view prefix;  // letters and opening quotes
  std::string_view body;    // all of the text when it is no literal
  std::string_view suffix;  // closing quotes; a literal without them counts when unterminated_ok is set

  StringLiteral(std::string_view text, bool unterminated_ok);
};
