// Between str and UTF-8 bytes, and numbers in text.
#include "pysource/text/textkit/textkit.hpp"

// Slices, converts, measures and joins str and bytes objects, and reads and writes integers as
// decimal text. Positions count characters in a str and bytes in a bytes object; Range fits them
// to the length and keeps the end from preceding the start, so a reversed range is empty. AsStr,
// AsUnicode and AsUtf8 share the two slicing helpers, which differ in that one makes an object and
// the other a view. The integer readers for bytes and str both end in IntegerForUtf8Ptr, once
// their positions are byte offsets. _CTextPosInfo::Advance separately moves a row and column
// record over a text.
struct Range {
  Py_ssize_t start, end;
  Range(Py_ssize_t start, Py_ssize_t end, Py_ssize_t length)
      : start(AdjustPosArg(start, length)), end(std::max(this->start, AdjustPosArg(end, length))) {}
  Py_ssize_t length() const { return end - start; }
};

// An end beyond the length also counts as whole, so a caller can pass a very large one and get the
// same object back without a copy.
static bool IsWhole(Py_ssize_t start, Py_ssize_t end, Py_ssize_t length) { return start == 0 && end >= length; }

static py::Object SliceOfStr(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  // The callers test with PyUnicode_Check, which accepts subclasses of str; those are refused
  // here.
  if (!PyUnicode_CheckExact(s)) py::RaiseExpected("str", s);
  Py_ssize_t length = PyUnicode_GET_LENGTH(s);
  if (IsWhole(start, end, length)) return py::Object::Share(s);
  Range range(start, end, length);
  return py::Object::Take(PyUnicode_Substring(s, range.start, range.end));
}

// The view points into s, so it must not outlive that object.
static std::string_view SliceOfBytes(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  if (!PyBytes_CheckExact(s)) py::RaiseExpected("bytes", s);
  Range range(start, end, PyBytes_GET_SIZE(s));
  return py::ViewBytes(s).substr(range.start, range.length());
}

// Null, None and objects of other types give an empty result instead of an error. AsUnicode adds
// the error for other types.
py::Object AsStr(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  if (!s || s == Py_None) return {};
  if (PyUnicode_Check(s)) return SliceOfStr(s, start, end);
  if (PyBytes_Check(s)) return py::MakeStr(SliceOfBytes(s, start, end));
  return {};
}

py::Object AsUnicode(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  if (s && s != Py_None && !PyUnicode_Check(s) && !PyBytes_Check(s))
    py::Raise(PyExc_ValueError, "Not a bytes or unicode instance");
  return AsStr(s, start, end);
}

py::Object AsUtf8(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  if (!s || s == Py_None) return {};
  if (PyBytes_Check(s)) {
    // Sliced even when the whole object is returned, because this call also refuses subclasses of
    // bytes.
    std::string_view slice = SliceOfBytes(s, start, end);
    return IsWhole(start, end, PyBytes_GET_SIZE(s)) ? py::Object::Share(s) : py::MakeBytes(slice);
  }
  if (PyUnicode_Check(s)) return py::Object::Take(PyUnicode_AsUTF8String(SliceOfStr(s, start, end).get()));
  py::Raise(PyExc_ValueError, "Not bytes or unicode: %R", s);
}

// Each comparison adds one byte: 0x41 takes 1, 0xe9 takes 2, 0x20ac takes 3 and 0x1f600 takes 4.
static int Utf8Width(Py_UCS4 c) { return 1 + (c >= 0x80) + (c >= 0x800) + (c >= 0x10000); }

Py_ssize_t Utf8Len(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  if (s && PyBytes_Check(s)) return SliceOfBytes(s, start, end).size();
  if (!s || s == Py_None) py::Length(Py_None);
  if (!PyUnicode_CheckExact(s)) py::RaiseExpected("str", s);
  Py_ssize_t chars = PyUnicode_GET_LENGTH(s), bytes = py::ViewStr(s).size();
  Range range(start, end, chars);
  if (range.length() == chars) return bytes;
  // As many bytes as characters means that the text is ASCII, so the range needs no walk.
  // Otherwise the widths are added up: in "aé€" the range from 1 to 3 gives 2 + 3 = 5.
  if (bytes == chars) return range.length();
  Py_ssize_t length = 0;
  for (Py_ssize_t i = range.start; i < range.end; ++i) length += Utf8Width(PyUnicode_READ_CHAR(s, i));
  return length;
}

py::Object Intern(PyObject* s) {
  if (!s || !PyUnicode_CheckExact(s)) return py::Call(PySys_GetObject("intern"), s);  // which refuses it
  // Interning may swap s for an equal str that exists already and drops the reference it was
  // given, so it gets one of its own, and the result owns what comes back.
  Py_INCREF(s);
  PyUnicode_InternInPlace(&s);
  return py::Object::Take(s);
}

InfoBytes Utf8Concat(std::initializer_list<Utf8Part> parts) {
  size_t size = 0;
  for (const Utf8Part& part : parts) size += part.text.size();
  // The bytes are uninitialized until the loop below has filled them; the size summed above has to
  // match the parts exactly.
  py::Object joined = py::Object::Take(PyBytes_FromStringAndSize(nullptr, size));
  char* to = PyBytes_AS_STRING(joined.get());
  for (const Utf8Part& part : parts) to = std::copy(part.text.begin(), part.text.end(), to);
  return InfoBytes(std::move(joined));
}

static bool IsAllAscii(std::string_view text) {
  // Every byte is merged into bits and tested once at the end: a non-ASCII byte has its high bit
  // set. The remaining bytes go into the lowest byte of bits, which the mask covers too.
  uint64_t bits = 0, word;
  for (; text.size() >= sizeof word; text.remove_prefix(sizeof word)) {
    memcpy(&word, text.data(), sizeof word);
    bits |= word;
  }
  for (unsigned char c : text) bits |= c;
  return (bits & 0x8080808080808080) == 0;
}

String StrConcat(std::initializer_list<Utf8Part> parts) {
  size_t size = 0;
  bool is_ascii = true;
  for (const Utf8Part& part : parts) {
    size += part.text.size();
    is_ascii = is_ascii && IsAllAscii(part.text);
  }
  if (!is_ascii) return String(Utf8Concat(parts).view());
  // A str made for a maximum of 127 stores one byte per character, so the parts can be copied in
  // directly. This holds for ASCII alone, hence the detour through UTF-8 above.
  String joined(py::Object::Take(PyUnicode_New(size, 127)));
  if (size == 0) return joined;  // the one empty str
  auto* to = PyUnicode_1BYTE_DATA(joined.get());
  for (const Utf8Part& part : parts) to = std::copy(part.text.begin(), part.text.end(), to);
  return joined;
}

Py_ssize_t IntegerForUtf8Ptr(const char* ptr, Py_ssize_t start, Py_ssize_t end) {
  // An empty range reads as 0, and so does a sign without digits, since the loop then has nothing
  // to check.
  if (start >= end) return 0;
  bool negative = ptr[start] == '-';
  if (negative || ptr[start] == '+') ++start;
  // Unsigned, so that it can hold the magnitude of the smallest Py_ssize_t, which is one more than
  // the largest positive value.
  size_t value = 0;
  for (; start < end; ++start) {
    if (!IsAsciiDigit(static_cast<unsigned char>(ptr[start]))) py::Raise(PyExc_ValueError, "Invalid integer");
    value = value * 10 + (ptr[start] - '0');
  }
  return negative ? -value : value;
}

Py_ssize_t IntegerForBytes(py::Bytes b, Py_ssize_t start, Py_ssize_t end) {
  Range range(start, end, py::Length(b));
  return IntegerForUtf8Ptr(PyBytes_AS_STRING(b.get()), range.start, range.end);
}

Py_ssize_t IntegerForStr(py::Str s, Py_ssize_t start, Py_ssize_t end) {
  Range range(start, end, py::Length(s));
  std::string_view utf8 = py::ViewStr(s);
  // Differing sizes mean non-ASCII text, where character positions are not byte offsets: in "é12"
  // the characters 1 to 3 are the bytes 2 to 4.
  if (Py_ssize_t(utf8.size()) != PyUnicode_GET_LENGTH(s.get())) {
    range.start = Utf8Len(s, 0, range.start);
    range.end = Utf8Len(s, 0, range.end);
  }
  return IntegerForUtf8Ptr(utf8.data(), range.start, range.end);
}

py::Object BytesForInteger(Py_ssize_t i) {
  char text[24];
  return py::MakeBytes({text, size_t(snprintf(text, sizeof(text), "%zd", i))});
}

// ---- text position records

Py_ssize_t _CTextPosInfo::Advance(py::Str text) {
  if (text.IsNone()) py::Raise(PyExc_ValueError);
  auto advance = [&](const auto* chars, Py_ssize_t length) {
    for (Py_ssize_t i = 0; i < length; ++i) {
      Py_UCS4 c = chars[i];
      // In "\r\n" the "\r" counts as an ordinary character and the "\n" then ends the line, so the
      // pair adds one row. A "\r" at the end of the text ends a line at once, so a pair split over
      // two calls would add two.
      bool ends_line = c == '\n' || (c == '\r' && (i + 1 == length || chars[i + 1] != '\n'));
      if (ends_line) [[unlikely]] {
        ++lineno;
        char_col = utf8_col = 0;
      } else {
        ++char_col;
        utf8_col += Utf8Width(c);
      }
    }
    return length;
  };
  Py_ssize_t length = PyUnicode_GET_LENGTH(text.get());
  const void* data = PyUnicode_DATA(text.get());
  // The loop is compiled once for each character width, which spares it a check of the width at
  // every character.
  switch (PyUnicode_KIND(text.get())) {
    case PyUnicode_1BYTE_KIND:
      return advance(static_cast<const Py_UCS1*>(data), length);
    case PyUnicode_2BYTE_KIND:
      return advance(static_cast<const Py_UCS2*>(data), length);
    default:
      return advance(static_cast<const Py_UCS4*>(data), length);
  }
}

py::Object _CTextPosInfo::Repr() const {
  return py::Format("TextPosInfo(lineno=%zd, char_col=%zd, utf8_col=%zd)", lineno, char_col, utf8_col);
}
