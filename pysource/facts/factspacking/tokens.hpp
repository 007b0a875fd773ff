// The tokens of stored records: a fixed set of common ones, and behind them those of one file.
#pragma once

#include <absl/container/flat_hash_map.h>

#include <iterator>
#include <vector>

#include "pysource/text/handles.hpp"

// A token's position is its id, and part of the stored format.
inline constexpr std::string_view kStaticTokens[] = {
    "",   " ",  ".",  ")",  "(",  ",",  "[",  "]",  ";",  "|0|", ":C", ":g", ":a", ":i", "0",  "1",  ":l", ":n", ":L",
    ":s", ":m", "2",  "3",  ":",  ":d", ":c", ":f", ":p", ":y",  ":t", ":N", ":O", ":u", ":!", ":H", ":b", ":M", ":Y",
    ":I", ":A", ":@", ":P", ":E", ":D", ":W", ":X", ":o", ":G",  ":h", ":U", ":T", "4",  "5",  "6",  "7",  "8",  "9"};
inline constexpr size_t kStaticTokenCount = std::size(kStaticTokens);
inline constexpr size_t kEmptyTokenId = 0, kFirstIndexTokenId = 9;  // "" and "|0|"
py::TupleOf<InfoBytes> StaticTokens();

// The table that all records of one file share. It only grows, and an id never changes.
class CPerFileTokens final : public py::Instance {
 public:
  using Ids = py::DictOf<InfoBytes, size_t>;

  struct Token {
    std::string_view text;  // of bytes
    InfoBytes bytes;
    String name;  // the same as a str, once it was read as a key
  };

  Py_ssize_t fWrittenCount = 0;  // how many of the file's own tokens the stored table has

  CPerFileTokens();
  void Init(Ids tokens);  // keeps that very dictionary; its tokens count as stored

  bool NeedsWrite() const { return OwnCount() && fWrittenCount != OwnCount(); }
  void MarkWritten() { fWrittenCount = OwnCount(); }
  void MarkUnpersisted() { fWrittenCount = 0; }

  // For the serializer, which calls Synchronize before each record: Python may have changed the dictionary.
  void Synchronize();
  size_t IdOf(std::string_view text) {  // a token that isn't static; a new one is added
    auto known = ids_.find(text);
    return known != ids_.end() ? known->second : Add(text);
  }
  std::vector<Token>& ById() { return by_id_; }
  size_t TextSize() const { return text_size_; }  // of all tokens together

  // What Python sees, made when it asks.
  Ids Dictionary();
  py::ListOf<InfoBytes> TokenList();

 private:
  Py_ssize_t OwnCount() const { return fTokens ? fTokens.size() : by_id_.size() - kStaticTokenCount; }
  size_t Add(std::string_view text);
  void Append(InfoBytes token, size_t id);
  void ForgetOwn();

  std::vector<Token> by_id_;  // the static ones first
  absl::flat_hash_map<std::string_view, size_t> ids_;
  size_t text_size_ = 0;
  Ids fTokens;
  py::ListOf<InfoBytes> _fTokenList;
};
