/*
 * Finds bytes that stand outside brackets and strings, and splits text and finds subscripts by
 * them. Positions are byte offsets into UTF-8, and the searches for given text return -1 when it
 * isn't there.
 */
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/textkit/textkit.hpp"

Py_ssize_t FindNonNestedByte(std::string_view text, char c, Py_ssize_t start, Py_ssize_t end) {
  return FindNonNested(text, {&c, 1}, start, end);
}

// Searches forward through all matches, as nesting is only known from the left.
Py_ssize_t FindLastNonNested(std::string_view text, std::string_view to_find, Py_ssize_t start, Py_ssize_t end) {
  tNonNestedStruct search;
  InitNonNestedStruct(search, text, to_find, start, end);
  Py_ssize_t last = -1;
  for (Py_ssize_t found; (found = FindNextNonNestedStruct(search)) >= 0;) last = found;
  return last;
}

std::string_view StripStr(std::string_view utf8) {
  auto is_space = [&](Py_ssize_t i) {
    // A byte with the high bit set belongs to a longer character, which is decoded whole before
    // the test.
    return Py_UNICODE_ISSPACE(utf8[i] & 0x80 ? _NonInlineUcs4CharAtUtf8Pos(utf8.data(), i, PY_SSIZE_T_MAX) : utf8[i]);
  };
  size_t start = 0, end = utf8.size();
  while (start < end && is_space(start)) start = AdjustUtf8Pos(utf8.data(), start, 1, end);
  while (start < end) {
    // The last byte may lie inside a character, so this goes back to where that begins.
    Py_ssize_t last = AdjustUtf8Pos(utf8.data(), end - 1, 0, end);
    if (last < Py_ssize_t(start) || !is_space(last)) break;
    end = last;
  }
  return utf8.substr(start, end - start);
}

TextPieces NonNestedSplit(std::string_view text, char sep, bool strip) {
  // Empty text has one empty part, not none.
  if (text.empty()) return {""};
  TextPieces parts;
  for (std::string_view part : NonNestedParts(text, sep)) parts.push_back(strip ? StripStr(part) : part);
  return parts;
}

// For "x[0][1]" this is 4, where the last subscript opens.
Py_ssize_t FindEndSubscript(std::string_view s) { return s.ends_with(']') ? FindLastNonNested(s, "[") : -1; }

// Steps over one unit: a byte, a string or a whole bracket group. In "f(a, b).c" position 1 leads
// to 7, just behind the parenthesis. A string or bracket that isn't closed leads to end_pos.
Py_ssize_t _NonInlineNextNonNestedUtf8PtrIndex(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  tNonNestedStruct search;
  search.text = utf8_ptr, search.end = end_pos;
  for (Py_ssize_t depth = 0; pos < end_pos;) {
    switch (utf8_ptr[pos]) {
      case '"':
      case '\'': {
        Py_ssize_t string_end = _FindStringEndNonNested(search, pos);
        if (string_end <= pos) return end_pos;
        pos = string_end;
        break;
      }
      case '(':
      case '[':
      case '{':
        ++depth, ++pos;
        break;
      case ')':
      case ']':
      case '}':
        --depth, ++pos;
        break;
      default:
        ++pos;
    }
    if (depth == 0) return pos;
  }
  return end_pos;
}
