// Compact source text from the texts of tokens: the blanks that matter and no others.
#pragma once

#include <string>
#include <string_view>

class TokenJoiner {
 public:
  // Names in other scripts are words, too; but not to callers who rely on texts joined by ASCII alone.
  explicit TokenJoiner(std::string& out, bool ascii_words_only = false)
      : out_(out), begin_(out.size()), word_bits_(ascii_words_only ? 0 : 0x80) {}

  void Add(std::string_view token) {
    size_t start = out_.size();
    out_ += token;
    Appended(start);
  }

  // For a token, or a text that counts as one, that the caller has written itself from `start` on.
  void Appended(size_t start) {
    std::string_view token = std::string_view(out_).substr(start);
    if (token.empty()) return;
    bool blank_before = after_word_ && start != begin_ && IsWordByte(token.front());
    bool blank_behind = start != begin_ && token.front() == ':';
    after_word_ = IsWordByte(token.back());
    if (token.front() == '#' || token.starts_with("<errortoken>")) {
      out_.resize(start);
      return;
    }
    if (blank_before) out_.insert(start, 1, ' ');
    if (blank_behind) out_ += ' ';
  }

 private:
  bool IsWordByte(char c) const {  // other scripts are written in bytes from 0x80 on
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c & word_bits_;
  }

  std::string& out_;
  size_t begin_;
  int word_bits_;
  bool after_word_ = false;
};
