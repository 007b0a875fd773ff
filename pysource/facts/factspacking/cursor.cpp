#include "pysource/facts/factspacking/cursor.hpp"

[[noreturn]] static void Refuse(const char* fault) { py::Raise(PyExc_ValueError, "%s", fault); }

void _CFineCursor::Init(const InfoBytes& data, CPerFileTokens* tokens) {
  if (!data) Refuse("no data");
  if (constexpr size_t kMostScratchKept = 1 << 20; _fScratch.size() > kMostScratchKept) _fScratch = std::vector<char>();
  _fBuf = data;
  next_ = reinterpret_cast<const uint8_t*>(data.view().data());
  end_ = next_ + data.size();
  _fToks = py::Ref<CPerFileTokens>(tokens);
  text_allowed_ = MostTextIn(data.size() + (tokens ? tokens->TextSize() : 0));
}

// Of several bytes, only one from 0xC0 is the last.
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

std::span<CPerFileTokens::Token> _CFineCursor::Tokens() const {
  if (!_fToks) Refuse("cursor has no token list");
  return _fToks->ById();
}

static CPerFileTokens::Token& TokenAt(std::span<CPerFileTokens::Token> tokens, uint64_t reference) {
  if (reference >> 1 >= tokens.size()) Refuse("token reference out of range");
  return tokens[reference >> 1];
}

std::string_view _CFineCursor::Join(uint64_t reference) {
  constexpr size_t kReadable = CPerFileTokens::kReadable;
  std::span<CPerFileTokens::Token> tokens = Tokens();
  std::span<char> scratch = _fScratch;
  size_t size = 0;
  for (const uint8_t* next = next_;; reference = ReadVarintAt(next)) {
    std::string_view text = TokenAt(tokens, reference).text;
    if (size_t needed = size + text.size() + kReadable; needed > scratch.size()) [[unlikely]] {
      if (needed > text_allowed_) Refuse("texts too long");
      _fScratch.resize(needed + needed / 4);
      scratch = _fScratch;
    }
    if (text.size() <= kReadable) [[likely]]
      memcpy(&scratch[size], text.data(), kReadable);
    else memcpy(&scratch[size], text.data(), text.size());
    size += text.size();
    if (reference & 1) {
      next_ = next;
      break;
    }
  }
  if (size > text_allowed_) Refuse("texts too long");
  text_allowed_ -= size;
  return {scratch.data(), size};
}

InfoBytes _CFineCursor::ReadTokenized() {
  uint64_t reference = ReadVarint();
  return reference & 1 ? TokenAt(Tokens(), reference).Bytes() : InfoBytes(Join(reference));
}

String _CFineCursor::ReadTokenizedName() {
  uint64_t reference = ReadVarint();
  return reference & 1 ? TokenAt(Tokens(), reference).Name() : String(Join(reference));
}
