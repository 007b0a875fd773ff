// Texts that the node walker makes on its way to a record.
#pragma once

#include <deque>

#include "pysource/syntaxlens/walker.hpp"

// A string whose memory serves the next draft too.
class Draft {
 public:
  Draft() : text_(Next()) {}
  Draft(const Draft&) = delete;
  ~Draft() {
    text_.clear();
    if (text_.capacity() > kKeptCapacity) text_.shrink_to_fit();
    --gUsed;
  }
  std::string& operator*() const { return text_; }
  std::string* operator->() const { return &text_; }

 private:
  static constexpr size_t kKeptCapacity = 1 << 16;
  static inline std::deque<std::string> gAll;  // its strings stay in place
  static inline size_t gUsed = 0;
  static std::string& Next() {
    if (gUsed == gAll.size()) gAll.emplace_back();
    return gAll[gUsed++];
  }
  std::string& text_;
};

// An atom and its first few trailers as text. Asked for ever more trailers, it only adds the new ones.
class ChainText {
 public:
  ChainText(CNodeWalker& walker, CNode* atom, const NodeSpan& trailers)
      : walker_(walker), atom_(atom), trailers_(trailers) {}
  BytesArgument First(Py_ssize_t count);  // None when there is no such text
  // The trailers alone.
  BytesArgument Trailers(Py_ssize_t count) {
    BytesArgument text = First(count);
    return text.IsNone() ? text : text.substr(atom_size_);
  }

 private:
  CNodeWalker& walker_;
  CNode* atom_;
  const NodeSpan& trailers_;
  Draft text_;
  Py_ssize_t written_ = -1;  // trailers; -1 without the atom
  size_t atom_size_ = 0;
  bool exists_ = true;
};

// A token's text; empty in nodes that have none.
inline std::string_view TokenText(const CNode& node) {
  return node.fText ? py::ViewStr(node.fText.get()) : std::string_view();
}
