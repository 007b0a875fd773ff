// The tokens of stored records: a fixed set of common ones, and behind them those of one file.
#pragma once

#include <absl/container/flat_hash_map.h>

#include <iterator>
#include <memory>
#include <span>
#include <vector>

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
  static constexpr size_t kReadable = 16;  // bytes from the beginning of each text, however short: one move copies it

  // Most tokens are only ever pieces of texts, so their objects are made when they are asked for.
  struct Token {
    std::string_view text;
    InfoBytes bytes;
    String name;

    const InfoBytes& Bytes() { return bytes ? bytes : bytes = InfoBytes(text); }
    const String& Name() { return name ? name : name = String(text); }
  };

  Py_ssize_t fWrittenCount = 0;  // how many of the file's own tokens the stored table has

  explicit CPerFileTokens(size_t expected_count = 200);
  void Init(Ids tokens);  // keeps that very dictionary; its tokens count as stored

  bool NeedsWrite() const { return OwnCount() && fWrittenCount != OwnCount(); }
  void MarkWritten() { fWrittenCount = OwnCount(); }
  void MarkUnpersisted() { fWrittenCount = 0; }

  // For the serializer, which calls Synchronize before each record: Python may have changed the dictionary.
  void Synchronize();
  size_t IdOf(std::string_view text) {  // a token that isn't static; a new one is added
    size_t known = by_id_.size();
    size_t id = ids_.lazy_emplace(text, [&](const auto& make) { make(Append(text), known); })->second;
    if (fTokens && by_id_.size() > known) fTokens.Set(by_id_.back().Bytes(), id);
    return id;
  }
  std::span<Token> ById() { return by_id_; }
  size_t TextSize() const { return text_size_; }  // of all tokens together

  // What Python sees, made when it asks.
  Ids Dictionary();
  py::ListOf<InfoBytes> TokenList();

 private:
  struct TextHash {  // Abseil hashes its own kind of view in line, and the standard one by a slow call
    size_t operator()(std::string_view text) const { return absl::HashOf(absl::string_view(text.data(), text.size())); }
  };

  Py_ssize_t OwnCount() const { return fTokens ? fTokens.size() : by_id_.size() - kStaticTokenCount; }
  std::string_view Append(std::string_view text);  // gives the table's own copy
  void ForgetOwn();

  std::vector<Token> by_id_;  // the static ones first
  absl::flat_hash_map<std::string_view, size_t, TextHash> ids_;
  std::vector<std::unique_ptr<char[]>> text_blocks_;
  std::span<char> room_;  // what is free of the last block
  size_t text_size_ = 0;
  Ids fTokens;
  py::ListOf<InfoBytes> _fTokenList;
};
