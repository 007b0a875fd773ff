#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/textkit/textkit.hpp"

Py_ssize_t FindNonNestedByte(std::string_view text, char c, Py_ssize_t start, Py_ssize_t end) {
  return FindNonNested(text, {&c, 1}, start, end);
}

Py_ssize_t FindLastNonNested(std::string_view text, std::string_view to_find, Py_ssize_t start, Py_ssize_t end) {
  tNonNestedStruct search;
  InitNonNestedStruct(search, text, to_find, start, end);
  Py_ssize_t last = -1;
  for (Py_ssize_t found; (found = FindNextNonNestedStruct(search)) >= 0;) last = found;
  return last;
}

static Py_ssize_t Find(std::string_view text, std::string_view to_find, Py_ssize_t start, Py_ssize_t end, bool last) {
  return last ? FindLastNonNested(text, to_find, start, end) : FindNonNested(text, to_find, start, end);
}

// ---- objects

// A range of a str in UTF-8.
struct Utf8Range {
  std::string_view utf8;
  Py_ssize_t start, end;
  bool ascii;

  Utf8Range(PyObject* str, Py_ssize_t start_char, Py_ssize_t end_char)
      : utf8(py::ViewStr(str)), ascii(PyUnicode_IS_ASCII(str)) {
    Py_ssize_t length = PyUnicode_GET_LENGTH(str);
    auto byte = [&](Py_ssize_t character) -> Py_ssize_t {
      Py_ssize_t pos = AdjustPosArg(character, length);
      return ascii || pos == 0 ? pos : pos == length ? utf8.size() : Utf8Len(str, 0, pos);
    };
    start = byte(start_char), end = byte(end_char);
  }
};

Py_ssize_t NonNestedFind(PyObject* text_obj, PyObject* to_find, Py_ssize_t start, Py_ssize_t end, bool last) {
  if (PyBytes_Check(to_find) && !PyBytes_CheckExact(to_find)) py::RaiseExpected("bytes", to_find);
  std::string_view found = GetUtf8PtrAndSize(to_find);
  if (PyBytes_Check(text_obj)) {
    std::string_view text = py::ViewBytes(text_obj);
    return Find(text, found, AdjustPosArg(start, text.size()), end < 0 ? PY_SSIZE_T_MAX : end, last);
  }
  if (!PyUnicode_Check(text_obj)) return -1;
  if (!PyUnicode_CheckExact(text_obj)) py::RaiseExpected("str", text_obj);
  Utf8Range range(text_obj, start, end);
  Py_ssize_t pos = Find(range.utf8, found, range.start, range.end, last);
  return pos <= 0 || range.ascii ? pos : CharOffsetForUtf8Offset(text_obj, pos);
}

Py_ssize_t NonNestedFindBytes(py::Bytes text_bytes, py::Bytes s_bytes, Py_ssize_t start, Py_ssize_t end, bool last) {
  Py_ssize_t length = py::Length(text_bytes);
  if (s_bytes.IsNone()) py::Raise(PyExc_TypeError, "expected bytes, NoneType found");
  return Find(py::ViewBytes(text_bytes), py::ViewBytes(s_bytes), AdjustPosArg(start, length), AdjustPosArg(end, length),
              last);
}

std::string_view StripStr(std::string_view utf8) {
  auto is_space = [&](Py_ssize_t i) {
    return Py_UNICODE_ISSPACE(utf8[i] & 0x80 ? _NonInlineUcs4CharAtUtf8Pos(utf8.data(), i, PY_SSIZE_T_MAX) : utf8[i]);
  };
  size_t start = 0, end = utf8.size();
  while (start < end && is_space(start)) start = AdjustUtf8Pos(utf8.data(), start, 1, end);
  while (start < end) {
    Py_ssize_t last = AdjustUtf8Pos(utf8.data(), end - 1, 0, end);
    if (!is_space(last)) break;
    end = last;
  }
  return utf8.substr(start, end - start);
}
static std::string_view StripBytes(std::string_view bytes) {
  while (!bytes.empty() && IsAsciiSpace(bytes.front())) bytes.remove_prefix(1);
  while (!bytes.empty() && IsAsciiSpace(bytes.back())) bytes.remove_suffix(1);
  return bytes;
}

py::Object CreateSinglePart(std::string_view part, bool as_str, bool strip) {
  return as_str ? py::MakeStr(strip ? StripStr(part) : part) : py::MakeBytes(strip ? StripBytes(part) : part);
}

py::Object NonNestedSplit(PyObject* text, PyObject* sep, Py_ssize_t start, Py_ssize_t end, bool strip) {
  py::Object sep_bytes = AsUtf8(sep);
  if (py::Length(sep_bytes.OrNone()) != 1)
    py::Raise(PyExc_ValueError, "sep must be a single ascii char with ord() < 128");
  char separator = py::ViewBytes(sep_bytes.get())[0];

  bool as_str = PyUnicode_Check(text);
  py::Object parts = py::MakeList();
  if (py::Length(text) == 0) {
    py::Append(parts.get(), CreateSinglePart({}, as_str, false).get());
    return parts;
  }
  std::string_view utf8;
  if (as_str) {
    if (!PyUnicode_CheckExact(text)) py::RaiseExpected("str", text);
    Utf8Range range(text, start, end);
    utf8 = range.utf8, start = range.start, end = range.end;
  } else {
    if (!PyBytes_CheckExact(text)) py::RaiseExpected("bytes", text);
    utf8 = py::ViewBytes(text);
    start = AdjustPosArg(start, utf8.size()), end = AdjustPosArg(end, utf8.size());
  }
  for (std::string_view part : NonNestedParts(utf8.substr(0, end), separator, start))
    py::Append(parts.get(), CreateSinglePart(part, as_str, strip).get());
  return parts;
}
py::Object NonNestedSplitBytes(py::Bytes text, py::Bytes sep, Py_ssize_t start, Py_ssize_t end, bool strip) {
  return NonNestedSplit(text, sep, start, end, strip);
}
py::Object NonNestedSplitUnicode(py::Str text, py::Str sep, Py_ssize_t start, Py_ssize_t end, bool strip) {
  return NonNestedSplit(text, sep, start, end, strip);
}

Py_ssize_t FindEndSubscript(py::Str s) {
  if (s.IsNone()) py::Raise(PyExc_AttributeError, "'NoneType' object has no attribute 'endswith'");
  std::string_view text = py::ViewStr(s);
  return text.ends_with(']') ? NonNestedFind(s, py::Name<"[">(), 0, PY_SSIZE_T_MAX, true) : -1;
}

Py_ssize_t _NonInlineNextNonNestedUtf8PtrIndex(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  tNonNestedStruct search;
  search.fBuf = utf8_ptr, search.fEnd = end_pos;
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
