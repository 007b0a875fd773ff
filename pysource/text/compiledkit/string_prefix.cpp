#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"
#include "pysource/text/textkit/textkit.hpp"

// A string literal at the beginning of a range. Three characters tell it: its prefix has two letters at most.
struct StringStart {
  PyObject* text;
  Py_ssize_t start, end;
  bool is_string;

  StringStart(py::Str s, Py_ssize_t start_arg, Py_ssize_t end_arg) : text(s) {
    Py_ssize_t length = py::Length(s);
    start = AdjustPosArg(start_arg, length), end = AdjustPosArg(end_arg, length);
    end = std::min(end, start + 3);
    is_string = GetTokenType(py::Object::Take(PyUnicode_Substring(s, start, end)).get()) == kTokenId_STRING;
  }
  Py_ssize_t PrefixLength() const {
    if (is_string)
      for (Py_ssize_t i = start; i < end; ++i)
        if (Py_UCS4 c = PyUnicode_READ_CHAR(text, i); c == '"' || c == '\'') return i - start;
    return 0;
  }
};

bool IsStringStart(py::Str s, Py_ssize_t start, Py_ssize_t end) { return StringStart(s, start, end).is_string; }

py::Object GetStringPrefix(py::Str s, Py_ssize_t start, Py_ssize_t end) {
  StringStart string(s, start, end);
  return py::Object::Take(PyUnicode_Substring(s, string.start, string.start + string.PrefixLength()));
}

// Not a letter: the one-character text U+0000, so that callers can always make a character of it.
py::Object GetStringNonRawPrefixChar(py::Str s, Py_ssize_t start, Py_ssize_t end) {
  StringStart string(s, start, end);
  Py_UCS4 found = 0;
  for (Py_ssize_t i = string.PrefixLength(); i-- > 0;)
    if (Py_UCS4 c = PyUnicode_READ_CHAR(s, string.start + i); c != 'r') found = c;
  return py::Object::Take(PyUnicode_FromOrdinal(found));
}
