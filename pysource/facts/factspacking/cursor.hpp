// Reads the integers and texts of a stored record or token table. Whatever is wrong with the bytes is a ValueError.
#pragma once

#include "pysource/facts/factspacking/tokens.hpp"
#include "pysource/text/octetstream/octetstream.hpp"

// A few damaged bytes can name a long token very often. No sound encoding of that size holds more text than this.
inline size_t MostTextIn(size_t encoded_size) { return (size_t(64) << 20) + 16 * encoded_size; }

class _CFineCursor final : public py::Instance {
 public:
  InfoBytes _fBuf;

  void Init(const InfoBytes& data, CPerFileTokens* tokens);  // without tokens, no text can be read

  uint64_t ReadVarint() { return next_ != end_ && *next_ >= 0x80 ? *next_++ - 0x80 : ReadLongVarint(); }
  std::string_view ReadTokenBytes();  // a length and as many bytes

  // A text of one token is that token's own object.
  InfoBytes ReadTokenized();
  String ReadTokenizedName();

 private:
  uint64_t ReadLongVarint();
  CPerFileTokens::Token& TokenAt(uint64_t reference);
  std::string_view Join(uint64_t first_reference);

  const uint8_t *next_ = nullptr, *end_ = nullptr;
  py::Ref<CPerFileTokens> _fToks;
  size_t text_allowed_ = 0;
  CWritableOctetStream _fScratch;
};
