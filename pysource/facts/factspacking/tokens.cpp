#include "pysource/facts/factspacking/tokens.hpp"

py::TupleOf<InfoBytes> StaticTokens() {
  static py::Variable tokens;
  if (!tokens) {
    std::vector<InfoBytes> all(std::begin(kStaticTokens), std::end(kStaticTokens));
    tokens = py::TupleOf<InfoBytes>::Of(all);
  }
  return py::TupleOf<InfoBytes>(py::Object(tokens));
}

CPerFileTokens::CPerFileTokens() {
  by_id_.reserve(2 * kStaticTokenCount);
  for (InfoBytes token : StaticTokens()) by_id_.push_back({token.view(), token, {}});
}

void CPerFileTokens::Init(Ids tokens) {
  ForgetOwn();
  fTokens = std::move(tokens);
  MarkWritten();
}

void CPerFileTokens::ForgetOwn() {
  ids_.clear();
  by_id_.resize(kStaticTokenCount);
  text_size_ = 0;
  _fTokenList = {};
}

void CPerFileTokens::Append(InfoBytes token, size_t id) {
  std::string_view text = token;
  by_id_.push_back({text, std::move(token), {}});
  ids_.emplace(text, id);
  text_size_ += text.size();
}

void CPerFileTokens::Synchronize() {
  if (!fTokens || kStaticTokenCount + fTokens.size() == by_id_.size()) return;
  ForgetOwn();
  for (auto [token, id] : fTokens) {
    if (!token) py::RaiseExpected("bytes", Py_None);
    Append(std::move(token), id);
  }
}

size_t CPerFileTokens::Add(std::string_view text) {
  size_t id = by_id_.size();
  InfoBytes token(text);
  if (fTokens) fTokens.Set(token, id);
  Append(std::move(token), id);
  return id;
}

CPerFileTokens::Ids CPerFileTokens::Dictionary() {
  if (fTokens) return fTokens;
  Ids ids = Ids::New();
  for (size_t id = kStaticTokenCount; id < by_id_.size(); ++id) ids.Set(by_id_[id].bytes, id);
  return fTokens = ids;
}

py::ListOf<InfoBytes> CPerFileTokens::TokenList() {
  Synchronize();
  if (size_t(_fTokenList.size()) != by_id_.size()) {
    _fTokenList = py::ListOf<InfoBytes>::New();
    for (const Token& token : by_id_) _fTokenList.Append(token.bytes);
  }
  return _fTokenList;
}
