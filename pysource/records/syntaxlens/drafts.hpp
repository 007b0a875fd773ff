// Texts that the node walker makes on its way to a record.
#pragma once

#include "pysource/records/syntaxlens/walker.hpp"

// A string that has its memory from an earlier draft.
class Draft {
 public:
  Draft() {
    if (gSpare.empty()) return;
    text_.swap(gSpare.back());
    gSpare.pop_back();
  }
  Draft(const Draft&) = delete;
  ~Draft() {
    if (text_.capacity() > kMaxKept || gSpare.size() == gSpare.capacity()) return;
    text_.clear();
    gSpare.push_back(std::move(text_));
  }
  std::string& operator*() { return text_; }
  std::string* operator->() { return &text_; }

 private:
  static constexpr size_t kMaxKept = 1 << 16;
  static inline std::vector<std::string> gSpare = [] {
    std::vector<std::string> spare;
    spare.reserve(100);
    return spare;
  }();
  std::string text_;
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
