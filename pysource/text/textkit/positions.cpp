// Positions and characters in UTF-8.
#include "pysource/text/lanes.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Counts continuation bytes and takes them from the length, since each character has one byte that
// isn't one. Blocks of sixteen go first, then eight, then single bytes. A negative length runs no
// loop and gives 0.
Py_ssize_t _CountCharsInUtf8Ptr(const unsigned char* ptr, Py_ssize_t length) {
  constexpr uint64_t kOnes = 0x0101010101010101;  // times this, a number has the sum of its bytes in the last one
  Py_ssize_t continuations = 0, i = 0;
  while (i + 16 <= length) {
    using SignedBytes = int8_t __attribute__((vector_size(16)));
    SignedBytes counts = {};  // sixteen of up to 15, which add up to a byte
    // A true comparison is -1 in its lane, so subtracting adds 1. Fifteen rounds is the limit: a
    // sixteenth could bring the total to 256, which doesn't fit the byte read below.
    for (Py_ssize_t end = std::min(length - 15, i + 15 * 16); i < end; i += 16)
      counts -= NumberAt<SignedBytes>(ptr + i) < -64;  // continuation bytes are -128 to -65
    continuations += (Halves(counts)[0] + Halves(counts)[1]) * kOnes >> 56;
  }
  for (; i + 8 <= length; i += 8) {
    uint64_t bytes = NumberAt<uint64_t>(ptr + i);
    // Leaves a 1 in each byte whose top bits are 10: 0xA9 gives 1, 0xC3 gives 0. The mask drops
    // bits shifted in from neighbours.
    continuations += (bytes >> 7 & ~bytes >> 6 & kOnes) * kOnes >> 56;
  }
  for (; i < length; ++i) continuations += !IsUtf8LeadByte(ptr[i]);
  return std::max<Py_ssize_t>(length, 0) - continuations;
}

static Py_ssize_t CountChars(std::string_view utf8) {
  return _CountCharsInUtf8Ptr(reinterpret_cast<const unsigned char*>(utf8.data()), utf8.size());
}

Py_ssize_t CharOffsetForUtf8Offset(PyObject* s, Py_ssize_t offset) {
  if (!s || (!PyBytes_Check(s) && !PyUnicode_Check(s)))
    py::Raise(PyExc_ValueError, "s must be a bytes or unicode instance");
  if (PyBytes_Check(s) && !PyBytes_CheckExact(s)) py::RaiseExpected("bytes", s);
  if (PyUnicode_Check(s) && !PyUnicode_CheckExact(s)) py::RaiseExpected("str", s);
  std::string_view utf8 = GetUtf8PtrAndSize(s);
  offset = AdjustPosArg(offset, utf8.size());
  // As many characters as bytes means all ASCII, where both offsets agree.
  if (PyUnicode_Check(s) && PyUnicode_GET_LENGTH(s) == Py_ssize_t(utf8.size())) return offset;
  // A character cut by the offset counts, as its lead byte is inside: in "aéb" offsets 2 and 3
  // both give 2.
  return CountChars(utf8.substr(0, offset));
}

Py_ssize_t CharLen(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  if (!s || s == Py_None) py::Length(Py_None);
  bool is_bytes = PyBytes_Check(s);
  if (is_bytes ? !PyBytes_CheckExact(s) : !PyUnicode_CheckExact(s)) py::RaiseExpected(is_bytes ? "bytes" : "str", s);
  Py_ssize_t length = is_bytes ? PyBytes_GET_SIZE(s) : PyUnicode_GET_LENGTH(s);
  // start must be settled first. Without the max, start 4 and end 2 would make a count of -2,
  // which substr takes as a huge one.
  start = AdjustPosArg(start, length), end = std::max(start, AdjustPosArg(end, length));
  return is_bytes ? CountChars(py::ViewBytes(s).substr(start, end - start)) : end - start;
}

Py_UCS4 _NonInlineUcs4CharAtUtf8Pos(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  // The next lead byte marks where this character ends, so just its bytes are decoded.
  Py_ssize_t next = AdjustUtf8Pos(utf8_ptr, pos, 1, end_pos);
  return next >= end_pos ? 0 : PyUnicode_READ_CHAR(AsStrFromPtr(utf8_ptr, pos, next).get(), 0);
}

Py_UCS4 OrdAt(PyObject* s, Py_ssize_t i) {
  bool is_bytes = s && PyBytes_Check(s);
  if (is_bytes ? !PyBytes_CheckExact(s) : !s || !PyUnicode_CheckExact(s))
    py::RaiseExpected(is_bytes ? "bytes" : "str", s ? s : Py_None);
  Py_ssize_t length = is_bytes ? PyBytes_GET_SIZE(s) : PyUnicode_GET_LENGTH(s);
  // For length 3, -1 becomes 2, while -4 becomes -1 and raises.
  if (i < 0) i += length;
  if (i < 0 || i >= length) py::Raise(PyExc_IndexError, "string index out of range");
  return is_bytes ? static_cast<unsigned char>(PyBytes_AS_STRING(s)[i]) : PyUnicode_READ_CHAR(s, i);
}

bool IsNonAsciiIdentifierChar(Py_UCS4 u, bool initial) {
  py::Object text = py::Object::Take(PyUnicode_FromOrdinal(u));
  // A one-character str is an identifier just when the character may start one, so digits need
  // their own test.
  return PyUnicode_IsIdentifier(text.get()) || (!initial && Py_UNICODE_ISDIGIT(u));
}
bool IsNonAsciiAlnum(Py_UCS4 u) { return Py_UNICODE_ISALNUM(u); }

Py_ssize_t PtrFindByte(const char* ptr, Py_ssize_t length, char c, Py_ssize_t start) {
  // Also keeps length - start positive for memchr, which takes it unsigned. Empty text has no
  // valid start, not even 0.
  if (start < 0 || start >= length) py::Raise(PyExc_ValueError, "Invalid start");
  const void* found = memchr(ptr + start, c, length - start);
  return found ? static_cast<const char*>(found) - ptr : -1;
}

Py_ssize_t BytesFindByte(py::Bytes b, char c, Py_ssize_t start) {
  if (b.IsNone()) py::Raise(PyExc_TypeError, "expected bytes, NoneType found");
  return PtrFindByte(PyBytes_AS_STRING(b.get()), PyBytes_GET_SIZE(b.get()), c, start);
}

bool BytesSliceEqualsStr(py::Bytes b, Py_ssize_t start, Py_ssize_t end, py::Str s) {
  Py_ssize_t length = py::Length(b);
  // A reversed range becomes empty and so equals just the empty str.
  start = AdjustPosArg(start, length), end = std::max(start, AdjustPosArg(end, length));
  return py::ViewBytes(b).substr(start, end - start) == py::ViewStr(s);
}

bool IsSequenceOfStrings(PyObject* o) {
  // Nothing to go through gives true. Unlike the functions above, this accepts subclasses of str
  // and bytes.
  for (const py::Object& item : py::Each(o))
    if (!PyUnicode_Check(item.get()) && !PyBytes_Check(item.get())) return false;
  return true;
}
