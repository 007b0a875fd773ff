// The tokens of stored records: a fixed set of common ones, and behind them those of one file.
#pragma once

#include <iterator>
#include <span>
#include <vector>

#include "pysource/facts/factspacking/short_text.hpp"
#include "pysource/text/handles.hpp"

// A token's position is its id, and part of the stored format.
inline constexpr std::string_view kStaticTokens[] = {
    "",   " ",  ".",  ")",  "(",  ",",  "[",  "]",  ";",  "|0|", ":C", ":g", ":a", ":i", "0",  "1",  ":l", ":n", ":L",
    ":s", ":m", "2",  "3",  ":",  ":d", ":c", ":f", ":p", ":y",  ":t", ":N", ":O", ":u", ":!", ":H", ":b", ":M", ":Y",
    ":I", ":A", ":@", ":P", ":E", ":D", ":W", ":X", ":o", ":G",  ":h", ":U", ":T", "4",  "5",  "6",  "7",  "8",  "9"};
inline constexpr size_t kStaticTokenCount = std::size(kStaticTokens);
inline constexpr size_t kEmptyTokenId = 0, kFirstIndexTokenId = 9;  // "" and "|0|"

// The table that all records of one file share. It only grows, and an id never changes.
class CPerFileTokens final : public py::Instance {
 public:
  using Ids = py::DictOf<InfoBytes, size_t>;

  // Most tokens are only ever pieces of texts, so their objects are made when they are asked for.
  struct Token {
    ShortText short_text;
    InfoBytes bytes;  // a token that is too long has them from the start
    String name;      // the cursor makes it

    explicit Token(ShortText short_text, InfoBytes bytes = {}) : short_text(short_text), bytes(std::move(bytes)) {}
    std::string_view Text() const { return short_text.IsTooLong() ? bytes.view() : short_text.view(); }
    const InfoBytes& Bytes() { return bytes ? bytes : bytes = InfoBytes(Text()); }
  };

  Py_ssize_t fWrittenCount = 0;  // how many of the file's own tokens the stored table has

  explicit CPerFileTokens(size_t expected_count = 180);
  void Init(Ids tokens);  // keeps that very dictionary; its tokens count as stored

  bool NeedsWrite() const { return OwnCount() && fWrittenCount != OwnCount(); }
  void MarkWritten() { fWrittenCount = OwnCount(); }
  void MarkUnpersisted() { fWrittenCount = 0; }

  // For the serializer, which calls Synchronize before each record: Python may have changed the dictionary.
  void Synchronize();
  size_t IdOfPadded(std::string_view text);  // adds a new token. Not empty, and padded as ShortText::OfPadded asks
  bool AddStored(std::string_view text, bool is_padded);  // false when it has that token of its own already
  std::span<Token> ById() { return by_id_; }
  size_t TextSize() const { return text_size_; }  // of all tokens together

  // What Python sees, made when it asks.
  Ids Dictionary();
  py::ListOf<InfoBytes> TokenList();

 private:
  Py_ssize_t OwnCount() const { return fTokens ? fTokens.size() : by_id_.size() - kStaticTokenCount; }
  uint32_t& SlotOf(ShortText key, auto is_it);  // the one with its id, or the free one where that belongs
  size_t IdOfLong(std::string_view text);
  size_t Add(ShortText key, std::string_view long_text, uint32_t& slot);  // gives its id
  void MakeIndex(size_t expected_count);
  void ForgetOwn();

  std::vector<Token> by_id_;  // the static ones first
  // Each id but 0 lies at the hash of its text, or in the next free slot. A general map would hold every text a second
  // time, and cost a third of the time of encoding.
  std::vector<uint32_t> slots_;
  size_t last_slot_ = 0;
  uint64_t seed_ = absl::HashOf(this);
  size_t text_size_ = 0;
  Ids fTokens;
  py::ListOf<InfoBytes> token_list_;
};

inline uint32_t& CPerFileTokens::SlotOf(ShortText key, auto is_it) {
  for (size_t at = key.Hash(seed_);; ++at) {
    uint32_t& id = slots_[at & last_slot_];
    if (!id || (by_id_[id].short_text == key && is_it(id))) [[likely]]
      return id;
  }
}

[[gnu::always_inline]] inline size_t CPerFileTokens::IdOfPadded(std::string_view text) {
  if (text.size() > ShortText::kLongest) [[unlikely]]
    return IdOfLong(text);
  ShortText key = ShortText::OfPadded(text);
  uint32_t& id = SlotOf(key, [](size_t) { return true; });
  if (id) [[likely]]
    return id;
  return Add(key, {}, id);
}
