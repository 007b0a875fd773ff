// Small things that typing support and call matching share.
#pragma once

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/text/source_pieces.hpp"

class CInferContext;

inline TextPieces SplitAtCommas(std::string_view text, bool strip = true) {  // no piece at all of no text
  return text.empty() ? TextPieces() : NonNestedSplit(text, ',', strip);
}

inline bool IsPlainlyQuoted(std::string_view text) {  // 'a', but not 'a' 'b' or '''a'''
  return text.size() >= 2 && (text[0] == '\'' || text[0] == '"') && text.find(text[0], 1) == text.size() - 1;
}

// Node of "Node"; the text itself when it is not one string literal that begins with a name.
std::string_view HintWithoutQuotes(std::string_view hint);

// One level of a walk into the subscripts of a hint, which a file can nest as deep as it likes.
class HintNesting {
 public:
  HintNesting() { ++depth_; }
  HintNesting(const HintNesting&) = delete;
  ~HintNesting() { --depth_; }
  bool IsTooDeep() const { return depth_ > kMaxDepth; }

 private:
  static constexpr int kMaxDepth = 200;
  static inline int depth_ = 0;
};

const CKindFilter& ClassOrDefInfoOnly();
Answer AsBoundMethod(const Answer& unbound);  // the same record, of the other kind
