#include "pysource/facts/factspacking/tokens.hpp"

CPerFileTokens::CPerFileTokens(size_t expected_count) {
  by_id_.reserve(kStaticTokenCount + expected_count);
  ids_.reserve(expected_count);
  ForgetOwn();
}

void CPerFileTokens::Init(Ids tokens) {
  if (by_id_.size() > kStaticTokenCount) ForgetOwn();
  fTokens = std::move(tokens);
  MarkWritten();
}

void CPerFileTokens::ForgetOwn() {
  if (!ids_.empty()) ids_.clear();
  by_id_.clear();
  text_blocks_.clear();
  room_ = {};
  text_size_ = 0;
  _fTokenList = {};
  for (std::string_view text : kStaticTokens) Append(text);
}

std::string_view CPerFileTokens::Append(std::string_view text) {
  constexpr size_t kBlockSize = 2048;
  if (room_.size() < text.size() + kReadable) {
    size_t size = std::max(kBlockSize, text.size() + kReadable);
    room_ = {text_blocks_.emplace_back(std::make_unique<char[]>(size)).get(), size};
  }
  std::string_view kept(room_.data(), text.size());
  std::ranges::copy(text, room_.begin());
  room_ = room_.subspan(text.size());
  text_size_ += text.size();
  by_id_.push_back({kept, {}, {}});
  return kept;
}

void CPerFileTokens::Synchronize() {
  if (!fTokens || kStaticTokenCount + fTokens.size() == by_id_.size()) return;
  ForgetOwn();
  for (auto [token, id] : fTokens) {
    if (!token) py::RaiseExpected("bytes", Py_None);
    ids_.emplace(Append(token), id);
  }
}

CPerFileTokens::Ids CPerFileTokens::Dictionary() {
  if (fTokens) return fTokens;
  Ids ids = Ids::New();
  for (size_t id = kStaticTokenCount; id < by_id_.size(); ++id) ids.Set(by_id_[id].Bytes(), id);
  return fTokens = ids;
}

py::ListOf<InfoBytes> CPerFileTokens::TokenList() {
  Synchronize();
  if (size_t(_fTokenList.size()) != by_id_.size()) {
    _fTokenList = py::ListOf<InfoBytes>::New();
    for (Token& token : by_id_) _fTokenList.Append(token.Bytes());
  }
  return _fTokenList;
}
