/*
 * Cuts rows, line endings and character counts out of a text by the offsets where its rows start.
 * Text and offsets are only pointed to, so both must outlive the object. What lies before begin_
 * in a row reads as blanks.
 */
#include "pysource/text/stmtspan/source_rows.hpp"

#include "pysource/text/textkit/textkit.hpp"

std::string SourceRows::Row(Py_ssize_t row) const {
  CheckRow(row);
  // The window may end before this row starts; the row is then empty, and the clamp below keeps a
  // valid upper bound.
  Py_ssize_t start = starts_[row], end = std::max(start, RowEnd(row));
  // With a row start of 10 and begin_ at 14, four blanks stand for bytes 10 to 13.
  Py_ssize_t blanks = std::clamp<Py_ssize_t>(begin_ - start, 0, end - start);
  return std::string(blanks, ' ').append(Text(start + blanks, end));
}

std::string_view SourceRows::LineEnding(Py_ssize_t row) const {
  CheckRow(row);
  std::string_view text = Text(std::max(starts_[row], begin_), RowEnd(row));
  size_t length = text.ends_with("\r\n") ? 2 : text.ends_with('\n') || text.ends_with('\r') ? 1 : 0;
  return text.substr(text.size() - length);
}

Py_ssize_t SourceRows::CharactersBefore(Place place) const {
  CheckRow(place.row);
  const Py_ssize_t start = starts_[place.row];
  const Py_ssize_t offset = start + std::clamp<Py_ssize_t>(place.col, 0, std::max<Py_ssize_t>(end_ - start, 0));
  if (offset <= begin_) return offset - start;
  // Counting goes on from the last offset, but starts anew for another row or a place further
  // left.
  if (counted_.row != place.row || counted_.offset > offset) {
    const Py_ssize_t first = std::max(start, begin_);
    // Bytes hidden before the window count as one character each, like the blanks in Row.
    counted_ = {place.row, first, first - start};
  }
  std::string_view text = Text(counted_.offset, offset);
  counted_.characters += _CountCharsInUtf8Ptr(reinterpret_cast<const unsigned char*>(text.data()), text.size());
  counted_.offset = offset;
  return counted_.characters;
}

std::vector<Py_ssize_t> FindRowStarts(std::string_view text) {
  std::vector<Py_ssize_t> starts = {0};
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n') ++i;
    else if (text[i] != '\r' && text[i] != '\n') continue;
    // A break at the very end opens no row: "a\r\nb\n" gives 0 and 3, and an empty text just 0.
    if (i + 1 < text.size()) starts.push_back(i + 1);
  }
  return starts;
}
