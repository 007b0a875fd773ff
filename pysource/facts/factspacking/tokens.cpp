/*
 * Gives tokens their ids and keeps three views of one table in step: the vector by position, the
 * hash index over it and, once it was given or asked for, a Python dictionary. Lookups go through
 * SlotOf, and a text it doesn't find ends in Add. Init takes a dictionary without reading it;
 * Synchronize later rebuilds vector and index from it, so it has to run before ids are looked up.
 */
#include "pysource/facts/factspacking/tokens.hpp"

constexpr size_t kLeastSlotsPerToken = 4;

CPerFileTokens::CPerFileTokens(size_t expected_count) {
  static const auto kStatic = [] {
    std::vector<ShortText> texts;
    for (std::string_view text : kStaticTokens) texts.push_back(ShortText::Of(text));
    return texts;
  }();
  by_id_.reserve(kStaticTokenCount + expected_count);
  for (ShortText text : kStatic) by_id_.emplace_back(text);
  MakeIndex(kStaticTokenCount + expected_count);
}

void CPerFileTokens::Init(Ids tokens) {
  if (by_id_.size() > kStaticTokenCount) ForgetOwn();
  fTokens = std::move(tokens);
  MarkWritten();
}

void CPerFileTokens::ForgetOwn() {
  by_id_.erase(by_id_.begin() + kStaticTokenCount, by_id_.end());
  MakeIndex(by_id_.size());
  text_size_ = 0;
  token_list_ = {};
}

void CPerFileTokens::MakeIndex(size_t expected_count) {
  // A power of two, so that last_slot_ can serve as a mask: by default 57 + 180 tokens want 948
  // slots and get 1024.
  slots_ = std::vector<uint32_t>(std::bit_ceil(kLeastSlotsPerToken * expected_count));
  last_slot_ = slots_.size() - 1;
  // Id 0 marks a free slot, so the empty token isn't indexed.
  for (size_t id = 1; id < by_id_.size(); ++id) SlotOf(by_id_[id].short_text, [](size_t) { return false; }) = id;
}

size_t CPerFileTokens::Add(ShortText key, std::string_view long_text, uint32_t& slot) {
  size_t id = by_id_.size();
  by_id_.emplace_back(key, key.IsTooLong() ? InfoBytes(long_text) : InfoBytes());
  // Has to come before MakeIndex, which replaces the slots this reference points into.
  slot = id;
  text_size_ += key.IsTooLong() ? long_text.size() : key.size();
  // With 1024 slots, id 256 is the first to get here, and 2048 slots follow.
  if (kLeastSlotsPerToken * id > last_slot_) MakeIndex(2 * id);
  if (fTokens) fTokens.Set(by_id_.back().Bytes(), id);
  return id;
}

size_t CPerFileTokens::IdOfLong(std::string_view text) {
  ShortText key = ShortText::Of(text);
  uint32_t& id = SlotOf(key, [&](size_t known) { return by_id_[known].Text() == text; });
  return id ? id : Add(key, text, id);
}

[[gnu::flatten]] bool CPerFileTokens::AddStored(std::string_view text, bool is_padded) {
  ShortText key = is_padded && text.size() <= ShortText::kLongest ? ShortText::OfPadded(text) : ShortText::Of(text);
  // A static token with the same text doesn't count: were its id reused, the stored tokens behind
  // this one would move down by one.
  uint32_t& id = SlotOf(key, [&](size_t known) { return known >= kStaticTokenCount && by_id_[known].Text() == text; });
  return !id && Add(key, text, id);
}

void CPerFileTokens::Synchronize() {
  if (!fTokens || kStaticTokenCount + fTokens.size() == by_id_.size()) return;
  ForgetOwn();
  // Ids follow the dictionary's order; its values aren't read.
  for (auto [token, id] : fTokens) {
    if (!token) py::RaiseExpected("bytes", Py_None);
    by_id_.emplace_back(ShortText::Of(token), token);
    text_size_ += token.size();
  }
  MakeIndex(by_id_.size());
}

CPerFileTokens::Ids CPerFileTokens::Dictionary() {
  if (fTokens) return fTokens;
  Ids ids = Ids::New();
  for (size_t id = kStaticTokenCount; id < by_id_.size(); ++id) ids.Set(by_id_[id].Bytes(), id);
  return fTokens = ids;
}

py::ListOf<InfoBytes> CPerFileTokens::TokenList() {
  Synchronize();
  if (size_t(token_list_.size()) != by_id_.size()) {
    token_list_ = py::ListOf<InfoBytes>::New();
    for (Token& token : by_id_) token_list_.Append(token.Bytes());
  }
  return token_list_;
}
