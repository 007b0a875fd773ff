// Cuts the texts of facts into tokens, and writes the references to them. A token is
//   - one of the separators " (),.;[]",
//   - a colon with the byte behind it, whatever that is,
//   - an index such as "|12|", or a bar that begins none,
//   - or a word: all up to the next separator, colon or bar.
//
// Tokens have three bytes on average, and a loop that took them one by one would spend its time guessing wrong what
// comes next. So the texts are laid end to end, and where their tokens begin is found for 64 bytes at once.
#pragma once

#include "pysource/facts/factspacking/tokens.hpp"
#include "pysource/text/octetstream/octetstream.hpp"

// What CWritableOctetStream::WriteEncodedInt writes, where there is room for certain. Gives its end.
inline constexpr size_t kLongestVarint = 11;
constexpr char* PutVarint(char* out, uint64_t value) {
  if (value < 0x80) return *out = char(0x80 | value), out + 1;
  for (; value >= 0x40; value >>= 6) *out++ = char(0x40 | (value & 0x3F));
  return *out = char(0xC0 | value), out + 1;
}

class TextCutter {
 public:
  void Add(std::string_view text) {  // not an empty one
    texts_.Write(text);
    text_ends_.push_back(texts_.Length());
  }
  void WriteTo(CWritableOctetStream& out, CPerFileTokens& tokens);  // all that was added, which it then forgets
  void Reset();

 private:
  struct Block {      // a bit for each of 64 bytes
    uint64_t texts;   // a text has ended before this byte
    uint64_t tokens;  // a token has
    uint64_t bars;
  };

  void MarkTexts();
  void MarkTokens();
  void JoinIndexes();
  char* PutReferences(char* out, CPerFileTokens& tokens) const;

  CWritableOctetStream texts_;
  std::vector<size_t> text_ends_;
  std::vector<Block> blocks_;
  std::vector<char> references_;
};
