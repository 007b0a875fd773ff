// The text of a term, as the engine walks it: an initial part, and the trailers ".name", "(...)" and "[...]".
//
// Unlike source, it may name scopes: "A|0|.B|1|" is the second B in A, and "<def-line-f>|0|" is a name.
#pragma once

#include <string_view>

struct TermCut {
  enum class Form {
    kUnreadable,
    kOnePart,
    kTrailer,    // `last` is applied to `before`
    kOperation,  // has an operator outside brackets, so what looks like its trailers belongs to an operand
  };
  Form form;
  std::string_view before, last;  // of one part, `last` is that
  bool before_is_one_part = false;
};

bool IsNameInTerm(std::string_view text);  // with or without suffixes; "not[x]" is none

TermCut CutLastTrailer(std::string_view text);
