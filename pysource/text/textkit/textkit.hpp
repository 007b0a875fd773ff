// Text as str or UTF-8 bytes: conversions, joining, integers in text, positions and characters in UTF-8.
//
// A text value is a str or a bytes object that holds UTF-8; None (or a null pointer) stands for no text. Subclasses of
// the two are refused. Ranges follow Python's slices and count characters in a str, bytes in a bytes object.
#pragma once

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <string>
#include <string_view>

#include "pysource/text/handles.hpp"

// ---- conversions. The whole of a text that has the wanted form already is the very same object.

py::Object AsStr(PyObject* s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);      // another type: None
py::Object AsUnicode(PyObject* s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);  // another type: ValueError
py::Object AsUtf8(PyObject* s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
Py_ssize_t Utf8Len(PyObject* s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);

// What isn't UTF-8 becomes U+FFFD. The offsets are trusted.
inline py::Object AsStrFromPtr(const char* c_ptr, Py_ssize_t start, Py_ssize_t end) {
  return py::MakeStr({c_ptr + start, size_t(std::max(start, end) - start)});
}
inline py::Object AsUtf8FromPtr(const char* c_ptr, Py_ssize_t start, Py_ssize_t end) {
  return py::MakeBytes({c_ptr + start, size_t(std::max(start, end) - start)});
}

py::Object Intern(PyObject* s);

// The UTF-8 of a str or bytes object, read in place; it lives as long as the object.
inline std::string_view GetUtf8PtrAndSize(PyObject* s) {
  if (s && PyBytes_Check(s)) return py::ViewBytes(s);
  if (!s || !PyUnicode_Check(s)) [[unlikely]] {
    PyErr_BadArgument();
    throw py::Error{};
  }
  return py::ViewStr(s);
}
inline const char* GetUtf8Ptr(PyObject* u) { return GetUtf8PtrAndSize(u).data(); }

// ---- joining into bytes: Utf8Concat({name, ".", attribute}). The parts are text values or UTF-8 in memory.

struct Utf8Part {
  std::string_view text;
  Utf8Part(std::string_view text) : text(text) {}
  Utf8Part(const char* text) : text(text) {}
  Utf8Part(const std::string& text) : text(text) {}
  Utf8Part(PyObject* s) : text(s && s != Py_None ? GetUtf8PtrAndSize(s) : std::string_view()) {}
  Utf8Part(const py::Object& s) : Utf8Part(s.get()) {}
};
InfoBytes Utf8Concat(std::initializer_list<Utf8Part> parts);
String StrConcat(std::initializer_list<Utf8Part> parts);  // the same as a str

inline py::Object Utf8Concat5(PyObject* s0, PyObject* s1, PyObject* s2, PyObject* s3, PyObject* s4) {
  return Utf8Concat({s0, s1, s2, s3, s4});
}
inline py::Object Utf8Concat4(PyObject* s0, PyObject* s1, PyObject* s2, PyObject* s3) {
  return Utf8Concat({s0, s1, s2, s3});
}
inline py::Object Utf8Concat3(PyObject* s0, PyObject* s1, PyObject* s2) { return Utf8Concat({s0, s1, s2}); }
inline py::Object Utf8Concat2(PyObject* s0, PyObject* s1) { return Utf8Concat({s0, s1}); }

// ---- integers in text: an optional sign and digits; no text is 0. Beyond 64 bits they wrap.

Py_ssize_t IntegerForUtf8Ptr(const char* ptr, Py_ssize_t start, Py_ssize_t end);
Py_ssize_t IntegerForBytes(py::Bytes b, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
Py_ssize_t IntegerForStr(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
py::Object BytesForInteger(Py_ssize_t i);

// ---- positions in UTF-8: byte offsets; -1 is the place before the first character, end_pos the one after the last.
// The positions given are trusted.

inline bool IsUtf8LeadByte(unsigned char b) { return (b & 0xC0) != 0x80; }

inline Py_ssize_t AdjustPosArg(Py_ssize_t pos, Py_ssize_t length) {  // a position as in a slice: 0..length
  return pos < 0 ? std::max<Py_ssize_t>(0, pos + length) : std::min(pos, length);
}

// Goes back to the start of the character at pos, then on by diff characters.
inline Py_ssize_t AdjustUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t diff, Py_ssize_t end_pos) {
  auto is_lead = [&](Py_ssize_t i) { return IsUtf8LeadByte(utf8_ptr[i]); };
  while (pos >= 0 && pos < end_pos && !is_lead(pos)) --pos;
  if (diff > 0) {
    while (++pos < end_pos)
      if (is_lead(pos) && --diff == 0) break;
  } else {
    for (; diff < 0; ++diff) {
      if (--pos < 0) break;
      while (!is_lead(pos))
        if (--pos < 0) return pos;
    }
  }
  return pos;
}

Py_ssize_t _CountCharsInUtf8Ptr(const unsigned char* ptr, Py_ssize_t length);
Py_ssize_t CharOffsetForUtf8Offset(PyObject* s, Py_ssize_t offset);  // how many characters start before the offset
Py_ssize_t CharLen(PyObject* s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);

// ---- characters

// The character at pos, 0 at the end. A non-ASCII character that ends the buffer reads as 0 too; what isn't UTF-8 as
// U+FFFD.
Py_UCS4 _NonInlineUcs4CharAtUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos);
inline Py_UCS4 Ucs4CharAtUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  if (pos >= end_pos) return 0;
  auto byte = static_cast<unsigned char>(utf8_ptr[pos]);
  return byte < 0x80 ? byte : _NonInlineUcs4CharAtUtf8Pos(utf8_ptr, pos, end_pos);
}

Py_UCS4 OrdAt(PyObject* s, Py_ssize_t i);  // a byte of bytes, a character of a str; i may count from the end

// A code point: Python gives a str of one character or a number, and gets a str.
struct Character {
  Py_UCS4 code;
};
template <>
struct py::Convert<Character> {
  static Character From(PyObject* o, const char* name) {
    if (PyUnicode_Check(o)) {
      if (PyUnicode_GET_LENGTH(o) != 1)
        Raise(PyExc_ValueError, "only single character unicode strings can be converted to Py_UCS4, got length %zd",
              PyUnicode_GET_LENGTH(o));
      return {PyUnicode_READ_CHAR(o, 0)};
    }
    int overflow = 0;
    Py_ssize_t code = PyLong_Check(o) ? PyLong_AsLongAndOverflow(o, &overflow) : Convert<int>::From(o, name);
    if (overflow < 0 || (code < 0 && !overflow)) Raise(PyExc_OverflowError, "cannot convert negative value to Py_UCS4");
    if (overflow || code > 0x10FFFF) Raise(PyExc_OverflowError, "value too large to convert to Py_UCS4");
    return {Py_UCS4(code)};
  }
  static PyObject* To(Character c) { return PyUnicode_FromOrdinal(c.code); }
};

// Tests of one code point; those of ASCII characters are cheap.
inline bool IsAsciiAlpha(Py_UCS4 u) { return (u | 0x20) - 'a' < 26; }
inline bool IsAsciiDigit(Py_UCS4 u) { return u - '0' < 10; }
inline bool IsAsciiSpace(Py_UCS4 u) { return u == ' ' || u - '\t' < 5; }
bool IsNonAsciiIdentifierChar(Py_UCS4 u, bool initial);
bool IsNonAsciiAlnum(Py_UCS4 u);

// Whether the character may stand in a name, as its first one or after it.
inline bool IsIdentifierChar(Py_UCS4 u, bool initial) {
  if (u > 127) [[unlikely]]
    return IsNonAsciiIdentifierChar(u, initial);
  return IsAsciiAlpha(u) || u == '_' || (!initial && IsAsciiDigit(u));
}
inline bool IsIdentifierCharAtUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos, bool initial) {
  return pos < end_pos && IsIdentifierChar(Ucs4CharAtUtf8Pos(utf8_ptr, pos, end_pos), initial);
}
inline bool IsAlnumAtUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  Py_UCS4 u = Ucs4CharAtUtf8Pos(utf8_ptr, pos, end_pos);
  return u < 128 ? IsAsciiAlpha(u) || IsAsciiDigit(u) : IsNonAsciiAlnum(u);
}
inline bool IsDigitAtUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  Py_UCS4 u = Ucs4CharAtUtf8Pos(utf8_ptr, pos, end_pos);
  return u < 128 ? IsAsciiDigit(u) : Py_UNICODE_ISDIGIT(u);
}
inline bool IsSpaceAtUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  Py_UCS4 u = Ucs4CharAtUtf8Pos(utf8_ptr, pos, end_pos);
  return u < 128 ? IsAsciiSpace(u) : Py_UNICODE_ISSPACE(u);
}

// ---- searching and comparing

// Position of the first byte c at or after start, or -1. start must lie within the text.
Py_ssize_t PtrFindByte(const char* ptr, Py_ssize_t length, char c, Py_ssize_t start);
Py_ssize_t BytesFindByte(py::Bytes b, char c, Py_ssize_t start = 0);

bool BytesSliceEqualsStr(py::Bytes b, Py_ssize_t start, Py_ssize_t end, py::Str s);
bool IsSequenceOfStrings(PyObject* o);  // each item a str or bytes object

// ---- a place in source text: line, and column both in characters and in UTF-8 bytes

class _CTextPosInfo final : public py::Instance {
 public:
  Py_ssize_t lineno = 0;
  Py_ssize_t char_col = 0;
  Py_ssize_t utf8_col = 0;

  _CTextPosInfo() = default;
  _CTextPosInfo(Py_ssize_t lineno, Py_ssize_t char_col, Py_ssize_t utf8_col)
      : lineno(lineno), char_col(char_col), utf8_col(utf8_col) {}

  Py_ssize_t Advance(py::Str text);  // moves over a str; its length in characters
  py::Ref<_CTextPosInfo> Copy() const { return py::New<_CTextPosInfo>(lineno, char_col, utf8_col); }
  py::Object Repr() const;
};
inline py::Ref<_CTextPosInfo> TextPosInfo(Py_ssize_t lineno = 0, Py_ssize_t char_col = 0, Py_ssize_t utf8_col = 0) {
  return py::New<_CTextPosInfo>(lineno, char_col, utf8_col);
}

// Modules that use these functions inline also show them to Python, under their own names.
void ShowInlineTextFunctions(py::Module& module);
