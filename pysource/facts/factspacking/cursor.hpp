// Reads the integers and texts of a stored record or token table. Whatever is wrong with the bytes is a ValueError.
#pragma once

#include "pysource/facts/factspacking/tokens.hpp"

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
  py::DictOf<String, InfoBytes> ReadTokenizedPairs(uint64_t count);

 private:
  using Token = CPerFileTokens::Token;
  struct TextEnd {
    Token* last_token;
    size_t position;  // in joined_text_
  };

  uint64_t ReadLongVarint();
  void FindReferences();
  TextEnd* JoinUsualTokens(TextEnd* text, TextEnd* behind, size_t& size);
  TextEnd* JoinAnyToken(TextEnd* text, size_t& size);
  void JoinTexts(uint64_t count);
  InfoBytes BytesAt(size_t number);  // of those joined
  String NameAt(size_t number) const;
  std::string_view TextAt(size_t number) const {
    return {joined_text_.data() + ends_[number].position, joined_text_.data() + ends_[number + 1].position};
  }

  const uint8_t *begin_ = nullptr, *next_ = nullptr, *end_ = nullptr;
  py::Ref<CPerFileTokens> _fToks;
  size_t text_allowed_ = 0;
  std::vector<uint16_t> references_;  // see FindReferences
  std::vector<char> joined_text_;     // the texts last read, end to end
  std::vector<TextEnd> ends_;         // the first is where they begin
  // Such as ":g7", by hash: a third of all values, and few.
  std::array<std::pair<uint64_t, InfoBytes>, 512> tiny_texts_;
};
