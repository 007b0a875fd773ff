// Reads the integers and texts of a stored record or token table. Whatever is wrong with the bytes is a ValueError.
#pragma once

#include "pysource/facts/factspacking/tokens.hpp"

// A few damaged bytes can name a long token very often. No sound encoding of that size holds more text than this.
inline size_t MostTextIn(size_t encoded_size) { return (size_t(64) << 20) + 16 * encoded_size; }

class _CFineCursor final : public py::Instance {
 public:
  InfoBytes _fBuf;

  void Init(const InfoBytes& data, CPerFileTokens* tokens);  // without tokens, no text can be read

  uint64_t ReadVarint() { return ReadVarintAt(next_); }
  std::string_view ReadTokenBytes();  // a length and as many bytes

  // A text of one token is that token's own object.
  InfoBytes ReadTokenized();
  String ReadTokenizedName();

 private:
  uint64_t ReadVarintAt(const uint8_t*& next);
  uint64_t ReadLongVarint();
  std::span<CPerFileTokens::Token> Tokens() const;
  std::string_view Join(uint64_t first_reference);

  const uint8_t *next_ = nullptr, *end_ = nullptr;
  py::Ref<CPerFileTokens> _fToks;
  size_t text_allowed_ = 0;
  std::vector<char> _fScratch;
};

// Nearly all have one byte or two, in an order that nobody could foresee: so those are told apart without a branch.
// Behind the last byte of a bytes object lies a zero.
inline uint64_t _CFineCursor::ReadVarintAt(const uint8_t*& next) {
  if (next != end_) [[likely]] {
    unsigned first = next[0], second = next[1], is_single = first >> 7;
    if (is_single | ((first >= 0x40) & (second >= 0xC0))) [[likely]] {
      next += 2 - is_single;
      return (first & (0x3F | is_single << 6)) | ((second & 0x3F) << 6 & (is_single - 1));
    }
  }
  next_ = next;
  uint64_t value = ReadLongVarint();
  next = next_;
  return value;
}
