// Questions about the token at one place of a text, for callers without a lexer of their own.
#include <algorithm>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

namespace {

// The UTF-8 form of a text, kept alive: str, bytes, or what an object's encode method gives.
struct Utf8 {
  py::Object owner;
  std::string_view text;

  explicit Utf8(PyObject* src) {
    if (PyUnicode_Check(src)) {
      text = PyUnicode_IS_ASCII(src)
                 ? std::string_view(static_cast<char*>(PyUnicode_DATA(src)), PyUnicode_GET_LENGTH(src))
                 : py::ViewStr(src);
      return;
    }
    if (!PyBytes_Check(src)) {
      owner = py::CallMethod(src, py::Name<"encode">(), "utf-8", "surrogateescape");
      src = owner.get();
    }
    if (!PyBytes_CheckExact(src)) py::Raise(PyExc_TypeError, "Expected %s, got %.200s", "bytes", Py_TYPE(src)->tp_name);
    text = py::ViewBytes(src);
  }
};

int FoldFstringPart(int id, bool fstring_types_ok) {
  return IsFstringToken(id) && !fstring_types_ok ? kTokenId_STRING : id;
}

// Reads the token that the lexer stands before, the whole of an f-string unless it is to be split.
Py_ssize_t ReadTokenEnd(CCodeLexer& lexer, bool split_fstrings) {
  lexer.Next();
  if (!split_fstrings) lexer.AdvanceUntilMatchingFstringEnd();
  return lexer.fEndPos == -1 ? lexer.source_size : lexer.fEndPos;
}

// Callers step through long texts from literal to literal: only what the token needs is encoded, not the whole text.
Py_ssize_t GetTokenEndOfWideStr(PyObject* s, Py_ssize_t start, bool split_fstrings) {
  if (!PyUnicode_CheckExact(s)) py::RaiseExpected("str", s);
  const Py_ssize_t length = PyUnicode_GET_LENGTH(s), longest_look_ahead = 3;
  start = std::clamp<Py_ssize_t>(start, 0, length);
  for (Py_ssize_t size = 256;; size *= 4) {
    Py_ssize_t end = std::min(length, start + size);
    py::Object part = py::Object::Take(PyUnicode_Substring(s, start, end));
    CCodeLexer lexer(py::ViewStr(part.get()));
    Py_ssize_t token_end = ReadTokenEnd(lexer, split_fstrings);
    if (end == length || (!lexer.fDone && token_end + longest_look_ahead < lexer.source_size))
      return start + _CountCharsInUtf8Ptr(reinterpret_cast<const unsigned char*>(lexer.source), token_end);
  }
}

}  // namespace

int GetTokenTypeBuf(const char* buf, Py_ssize_t start, Py_ssize_t end, bool fstring_types_ok) {
  return FoldFstringPart(GetIdForTokenStartBuf(buf, std::max<Py_ssize_t>(start, 0), end), fstring_types_ok);
}

int GetIdForTokenStart(PyObject* src, Py_ssize_t start, Py_ssize_t end) {
  Utf8 utf8(src);
  const Py_ssize_t length = utf8.text.size();
  if (end < 0 || end > length) end = length;
  return GetIdForTokenStartBuf(utf8.text.data(), std::max<Py_ssize_t>(start, 0), end);
}

int GetTokenType(PyObject* s, Py_ssize_t start, bool fstring_types_ok) {
  return s == Py_None ? -1 : FoldFstringPart(GetIdForTokenStart(s, start), fstring_types_ok);
}

Py_ssize_t GetTokenEnd(PyObject* s, Py_ssize_t start, bool split_fstrings) {
  CCodeLexer lexer(s);
  if (lexer.fSource && PyUnicode_Check(s) && !PyUnicode_IS_ASCII(s))
    return GetTokenEndOfWideStr(s, start, split_fstrings);
  return GetTokenEndBuf(lexer.source, lexer.source_size, start, split_fstrings);
}

Py_ssize_t GetTokenEndBuf(const char* buf, Py_ssize_t buf_len, Py_ssize_t start, bool split_fstrings) {
  if (start > buf_len) return buf_len;
  CCodeLexer lexer(std::string_view(buf, buf_len));
  start = std::max<Py_ssize_t>(start, 0);
  lexer.SetRegion(start, buf_len, start);
  return ReadTokenEnd(lexer, split_fstrings);
}

Py_ssize_t UpdateNestingLevel(Py_ssize_t level, PyObject* t, bool forward) {
  if (t == Py_None) py::Raise(PyExc_TypeError, "object of type 'NoneType' has no len()");
  if (PyUnicode_GET_LENGTH(t) != 1) return level;
  switch (PyUnicode_READ_CHAR(t, 0)) {
    case '(':
    case '[':
    case '{':
      return forward ? level + 1 : level - 1;
    case ')':
    case ']':
    case '}':
      return forward ? level - 1 : level + 1;
  }
  return level;
}

Py_UCS4 GetFirstCodeUnit(PyObject* src, Py_ssize_t start, Py_ssize_t end) {
  if (src == Py_None) py::Raise(PyExc_TypeError, "object of type 'NoneType' has no len()");
  Utf8 utf8(src);
  const Py_ssize_t length = utf8.text.size();
  return GetFirstCodeUnitBuf(utf8.text.data(), start, end < 0 ? length : std::min(end, length));
}
