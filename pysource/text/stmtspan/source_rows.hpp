// The source text of a logical line by rows and columns.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "pysource/text/stmtspan/token_lists.hpp"

// Its physical lines as they were read, and byte columns in them. That of an expression in a line is a window of the
// line's: what stands before the expression reads as blanks, one for each byte, so that the columns stay.
class SourceRows {
 public:
  SourceRows() = default;
  SourceRows(std::string_view text, const std::vector<Py_ssize_t>& starts)
      : text_(text), starts_(starts.data()), rows_(starts.size()), end_(text.size()) {}

  SourceRows Window(Py_ssize_t first_row, Py_ssize_t begin, Py_ssize_t end) const {
    SourceRows window = *this;
    first_row = std::clamp<Py_ssize_t>(first_row, 0, rows_ - 1);
    window.starts_ += first_row;
    window.rows_ -= first_row;
    window.begin_ = std::max(begin, begin_);
    window.end_ = std::clamp(end, window.begin_, end_);
    window.counted_ = {};
    return window;
  }

  explicit operator bool() const { return starts_; }
  Py_ssize_t size() const { return rows_; }  // each row asked for must be one of these
  Py_ssize_t begin() const { return begin_; }
  Py_ssize_t end() const { return end_; }

  Py_ssize_t OffsetOf(Place place) const {
    if (place.row < 0) return begin_;
    if (place.row >= rows_) return end_;
    const Py_ssize_t start = starts_[place.row];
    return std::clamp(start + std::min(place.col, end_ - start), begin_, end_);
  }
  Place PlaceOf(Py_ssize_t offset) const {
    Py_ssize_t row = std::upper_bound(starts_, starts_ + rows_, offset) - starts_ - 1;
    return {std::max<Py_ssize_t>(row, 0), offset - starts_[std::max<Py_ssize_t>(row, 0)]};
  }
  Place EndPlace() const {  // after a last line break this is the start of a further row
    return LineEnding(rows_ - 1).empty() ? PlaceOf(end_) : Place(rows_, 0);
  }
  std::string_view Text(Py_ssize_t from, Py_ssize_t to) const {
    return to > from ? text_.substr(from, to - from) : std::string_view();
  }
  std::string Row(Py_ssize_t row) const;  // with its line ending
  std::string_view LineEnding(Py_ssize_t row) const;
  Py_ssize_t CharactersBefore(Place place) const;  // in its row

 private:
  void CheckRow(Py_ssize_t row) const {
    if (row < 0 || row >= rows_) RaiseOutOfRange();
  }
  Py_ssize_t RowEnd(Py_ssize_t row) const { return row + 1 < rows_ ? std::min(starts_[row + 1], end_) : end_; }

  std::string_view text_;
  const Py_ssize_t* starts_ = nullptr;
  Py_ssize_t rows_ = 0;
  Py_ssize_t begin_ = 0;
  Py_ssize_t end_ = 0;
  // How many characters of a row have been counted, up to which offset: the next question is mostly about the same row.
  struct Counted {
    Py_ssize_t row = -1, offset = 0, characters = 0;
  };
  mutable Counted counted_;
};

std::vector<Py_ssize_t> FindRowStarts(std::string_view text);  // after "\n", "\r\n" and "\r"
