// Reading lists of token texts, and the Python objects that tokens are made of.
#pragma once

#include <string_view>
#include <vector>

#include "pysource/text/stmtspan/stmtspan.hpp"
#include "pysource/text/uncollected.hpp"

[[noreturn]] inline void RaiseExpected(const char* expected, PyObject* got) {
  py::Raise(PyExc_TypeError, "Expected %s, got %.200s", expected, Py_TYPE(got)->tp_name);
}

[[noreturn]] void RaiseOutOfRange();

// A list or tuple, read in place. The indices count from the end when negative.
class Items {
 public:
  explicit Items(PyObject* sequence)
      : owner_(PyTuple_CheckExact(sequence) || PyList_CheckExact(sequence) ? py::Object::Share(sequence)
                                                                           : AsList(sequence)) {}
  explicit Items(const py::Object& sequence) : Items(sequence.OrNone()) {}
  Py_ssize_t size() const { return PySequence_Fast_GET_SIZE(owner_.get()); }
  PyObject* operator[](Py_ssize_t i) const {
    if (i < 0) i += size();
    if (i < 0 || i >= size()) [[unlikely]]
      RaiseOutOfRange();
    return PySequence_Fast_GET_ITEM(owner_.get(), i);
  }

 private:
  static py::Object AsList(PyObject* sequence);

  py::Object owner_;
};

class Tokens : public Items {  // of str; None stands for a token that was removed
 public:
  using Items::Items;
  PyObject* operator[](Py_ssize_t i) const {
    PyObject* tok = Items::operator[](i);
    if (!PyUnicode_CheckExact(tok) && tok != Py_None) [[unlikely]]
      RaiseExpected("str", tok);
    return tok;
  }
};

inline void NeedLength(PyObject* toks) {  // which None doesn't have; elsewhere it fails as it is subscripted
  if (toks == Py_None) [[unlikely]]
    py::Length(toks);
}

inline char SingleChar(PyObject* tok) {  // 0 unless the token is one ASCII character
  if (tok == Py_None || PyUnicode_GET_LENGTH(tok) != 1 || !PyUnicode_IS_ASCII(tok)) return 0;
  return PyUnicode_READ_CHAR(tok, 0);
}
inline bool IsText(PyObject* tok, char c) { return SingleChar(tok) == c; }
inline bool IsText(PyObject* tok, std::string_view ascii) {
  return tok != Py_None && PyUnicode_IS_ASCII(tok) && size_t(PyUnicode_GET_LENGTH(tok)) == ascii.size() &&
         !memcmp(PyUnicode_DATA(tok), ascii.data(), ascii.size());
}
inline bool StartsWith(PyObject* tok, char c) {
  return tok != Py_None && PyUnicode_GET_LENGTH(tok) > 0 && PyUnicode_READ_CHAR(tok, 0) == Py_UCS4(c);
}
[[gnu::always_inline]] inline int AsInt(PyObject* o) {
  auto* number = reinterpret_cast<PyLongObject*>(o);
  if (PyLong_CheckExact(o) && PyUnstable_Long_IsCompact(number)) [[likely]]
    return PyUnstable_Long_CompactValue(number);
  return py::Convert<int>::From(o, "");
}

inline int32_t ToInt32(Py_ssize_t value) {
  if (value != int32_t(value)) [[unlikely]]
    py::Raise(PyExc_OverflowError, "value too large to convert to int32_t");
  return int32_t(value);
}

// The source text of an error token.
inline std::string_view WithoutErrorPrefix(std::string_view text) {
  return text.starts_with(kErrorTokenPrefixText) ? text.substr(kErrorTokenPrefixText.size()) : text;
}

// Where a token stands: the row counts from the first of its line, the column in UTF-8 bytes.
struct Place {
  Py_ssize_t row = 0;
  Py_ssize_t col = 0;

  Place(Py_ssize_t row, Py_ssize_t col) : row(row), col(col) {}
  explicit Place(PyObject* pair);
};

// What Python code has put in the module in place of its FindTokenEndPosition, or empty.
py::Object ReplacementOfFindTokenEndPosition();

// The Python objects of tokens. Most of them exist already: a file's tokens repeat, and so do their places.
inline constexpr Py_ssize_t kLongestInternedToken = 39;
py::Object MakeTokenStr(std::string_view text);
py::Object MakePlace(Py_ssize_t row, Py_ssize_t col);

// The texts, ids and places of a line's tokens: three tuples of one length, or lists that Python code gave.
struct TokenLists {
  py::Object toks;
  py::Object ttypes;
  py::Object positions;
};
struct TokenEntry {
  py::Object tok;
  py::Object ttype;
  py::Object position;
};
TokenLists MakeTokenLists(std::vector<TokenEntry> entries);
