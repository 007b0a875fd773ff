#include "pysource/facts/factspacking/cursor.hpp"

[[noreturn]] static void Refuse(const char* fault) { py::Raise(PyExc_ValueError, "%s", fault); }

void _CFineCursor::Init(const InfoBytes& data, CPerFileTokens* tokens) {
  if (!data) Refuse("no data");
  _fBuf = data;
  next_ = reinterpret_cast<const uint8_t*>(data.view().data());
  end_ = next_ + data.size();
  _fToks = py::Ref<CPerFileTokens>(tokens);
  text_allowed_ = MostTextIn(data.size() + (tokens ? tokens->TextSize() : 0));
}

// Only a byte from 0xC0 ends it.
uint64_t _CFineCursor::ReadLongVarint() {
  uint64_t value = 0;
  for (int shift = 0; shift < 64; shift += 6) {
    if (next_ == end_) Refuse("varint past end of data");
    uint8_t byte = *next_++;
    if (byte < 0x40) Refuse("invalid varint byte");
    value |= uint64_t(byte & 0x3F) << shift;
    if (byte >= 0xC0) return value;
  }
  Refuse("varint too long");
}

std::string_view _CFineCursor::ReadTokenBytes() {
  uint64_t length = ReadVarint();
  if (length > uint64_t(end_ - next_)) Refuse("token text past end of data");
  return {reinterpret_cast<const char*>(std::exchange(next_, next_ + length)), length};
}

CPerFileTokens::Token& _CFineCursor::TokenAt(uint64_t reference) {
  if (!_fToks) Refuse("cursor has no token list");
  std::vector<CPerFileTokens::Token>& tokens = _fToks->ById();
  if (reference >> 1 >= tokens.size()) Refuse("token reference out of range");
  return tokens[reference >> 1];
}

std::string_view _CFineCursor::Join(uint64_t reference) {
  _fScratch.Reset();
  for (;; reference = ReadVarint()) {
    std::string_view text = TokenAt(reference).text;
    if (text.size() > text_allowed_) Refuse("texts too long");
    text_allowed_ -= text.size();
    _fScratch.Write(text);
    if (reference & 1) return _fScratch.View();
  }
}

InfoBytes _CFineCursor::ReadTokenized() {
  uint64_t reference = ReadVarint();
  return reference & 1 ? TokenAt(reference).bytes : InfoBytes(Join(reference));
}

String _CFineCursor::ReadTokenizedName() {
  uint64_t reference = ReadVarint();
  if (!(reference & 1)) return String(Join(reference));
  CPerFileTokens::Token& token = TokenAt(reference);
  if (!token.name) token.name = String(token.text);
  return token.name;
}
