/*
 * Cuts a run of collected texts into tokens and writes each token as a reference to its id in a
 * token table. WriteTo runs the steps in a fixed order: MarkTexts and MarkTokens set marks,
 * JoinIndexes takes some away, and PutReferences turns the rest into varints. They share blocks_,
 * with one bit per byte of text, where a mark for a text or token means that it ends just before
 * that byte.
 */
#include "pysource/facts/factspacking/cutter.hpp"

namespace {

constexpr size_t kBlockSize = 64;

uint64_t BitOf(size_t position) { return uint64_t(1) << position % kBlockSize; }
uint64_t NextTo(uint64_t bits, uint64_t of_block_before) { return bits << 1 | of_block_before >> 63; }

uint64_t BytesWhere(const char* block, auto test) {
  uint64_t bits = 0;
#pragma GCC unroll 4
  for (size_t i = 0; i < kBlockSize; i += sizeof(Bytes))
    bits |= uint64_t(HighBitsOf(Bytes(test(NumberAt<Bytes>(block + i))))) << i;
  return bits;
}

constexpr auto kIsColon = [](Bytes b) { return b == ':'; };
constexpr auto kIsBar = [](Bytes b) { return b == '|'; };
constexpr auto kIsSeparatorOrColon = [](Bytes b) {  // "()", ",." and ":;" differ in one bit
  return (b == ' ') | ((b | 1) == ')') | ((b | 2) == '.') | ((b | 1) == ';') | (b == '[') | (b == ']');
};

constexpr auto kShortVarints = [] {  // all that have one byte or two
  std::array<std::array<char, 2>, 0x1000> varints = {};
  for (size_t value = 0; value < varints.size(); ++value) PutVarint(varints[value].data(), value);
  return varints;
}();

char* PutReference(char* out, size_t reference) {
  if (reference >= kShortVarints.size()) [[unlikely]]
    return PutVarint(out, reference);
  // Two bytes are copied even for a reference of one, and the next reference overwrites the
  // surplus.
  memcpy(out, &kShortVarints[reference], 2);
  return out + 1 + (reference >= 0x80);
}

}  // namespace

void TextCutter::Reset() {
  texts_.Reset();
  text_ends_.clear();
}

void TextCutter::MarkTexts() {
  // One block more than the full ones, so that an end at 128 has bit 0 of the third block.
  blocks_.assign(texts_.Length() / kBlockSize + 1, {});
  for (size_t end : text_ends_) blocks_[end / kBlockSize].texts |= BitOf(end);
}

// As if every bar were a token by itself.
void TextCutter::MarkTokens() {
  const char* bytes = texts_.View().data();
  uint64_t breaks_before = 0, colons_before = 0, seconds_before = 0;
  for (Block& block : blocks_) {
    uint64_t bars = BytesWhere(bytes, kIsBar), colons = BytesWhere(bytes, kIsColon);
    uint64_t breaks = BytesWhere(bytes, kIsSeparatorOrColon) | bars;
    auto second_bytes = [&] { return NextTo(colons, colons_before) & ~block.texts; };
    while (uint64_t taken = colons & second_bytes()) colons ^= taken & -taken;  // ":::x" is "::" and ":x"
    uint64_t seconds = second_bytes();
    block.bars = bars & ~seconds;
    // In "f:gx" the colon at 1 claims the byte at 2, so there is no break between them but one
    // behind, at 3. With the text's end at 4, the tokens are "f", ":g" and "x".
    block.tokens =
        ((breaks | NextTo(breaks, breaks_before)) & ~seconds) | NextTo(seconds, seconds_before) | block.texts;
    breaks_before = breaks, colons_before = colons, seconds_before = seconds;
    bytes += kBlockSize;
  }
  // A mark at 0 would end an empty token before the first byte.
  blocks_.front().tokens &= ~BitOf(0);
}

// Of "|", "12" and "|" in a row, makes one token.
void TextCutter::JoinIndexes() {
  const char* bytes = texts_.View().data();
  auto block_of = [&](size_t position) -> Block& { return blocks_[position / kBlockSize]; };
  auto text_goes_on = [&](size_t position) { return !(block_of(position).texts & BitOf(position)); };
  for (size_t first = 0; first < blocks_.size() * kBlockSize; first += kBlockSize)
    for (uint64_t& bars = block_of(first).bars; bars; bars &= bars - 1) {
      size_t digits = first + std::countr_zero(bars) + 1, closing = digits;
      while (text_goes_on(closing) && bytes[closing] >= '0' && bytes[closing] <= '9') ++closing;
      if (closing == digits || !text_goes_on(closing) || bytes[closing] != '|') continue;
      block_of(digits).tokens &= ~BitOf(digits);
      block_of(closing).tokens &= ~BitOf(closing);
      // It can't open another index then: "|1|2|" becomes "|1|", "2" and "|".
      block_of(closing).bars &= ~BitOf(closing);
    }
}

[[gnu::noinline]] char* TextCutter::PutReferences(char* out, CPerFileTokens& tokens) const {
  const char *bytes = texts_.View().data(), *token = bytes;
  for (const Block& block : blocks_) {
    for (uint64_t ends = block.tokens, last_ones = block.texts; ends; ends &= ends - 1) {
      unsigned at = std::countr_zero(ends);
      // The token with id 7 gives 14, or 15 where it ends a text.
      out = PutReference(out, 2 * tokens.IdOfPadded({token, bytes + at}) + (last_ones >> at & 1));
      token = bytes + at;
    }
    bytes += kBlockSize;
  }
  return out;
}

[[gnu::flatten]] void TextCutter::WriteTo(CWritableOctetStream& out, CPerFileTokens& tokens) {
  constexpr size_t kLongestReference = 6;  // ids have 32 bits
  static constexpr char kPadding[kBlockSize + ShortText::kRoom] = {};
  if (text_ends_.empty()) return;
  // A reference has at most 33 bits, at 6 per byte, and each token covers at least one byte of
  // text, so this is room enough.
  if (size_t most = kLongestReference * texts_.Length(); references_.size() < most) references_.resize(most);
  MarkTexts();
  // Must follow MarkTexts, which needs the length of the texts alone. MarkTokens reads the last
  // block in full, past their end.
  texts_.Write({kPadding, sizeof(kPadding)});
  MarkTokens();
  JoinIndexes();
  out.Write({references_.data(), PutReferences(references_.data(), tokens)});
  Reset();
}
