/*
 * Walks a str to chosen characters outside brackets and literals, and cuts out the pieces between.
 * tNonNestedScan::Next() repeats single steps until one lands on a stop character at depth zero,
 * or at the end. CNonNestedScanner wraps that for Python objects: it owns the text and the stops
 * that the scan merely points to, and copies the position out after each Next(). One idle scanner
 * is kept for reuse between Release and the next AcquireNonNestedScanner.
 */
#include "pysource/text/compiledkit/scanner.hpp"

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

// ---- the scan

template <class Char>
static Py_ssize_t FindInteresting(const Char* text, const ScanStops& stops, Py_ssize_t pos, Py_ssize_t end) {
  while (pos < end && stops.Class(text[pos]) == ScanClass::kNone) ++pos;
  return pos;
}

// A bracket changes the depth when the scan leaves it, not when it arrives, so a bracket can
// itself be a stop: with ')' as the stop, "(a))" passes index 2 at depth 1 and stops at index 3 at
// depth 0. Before the first step pos is start - 1 and current is 0, so the search begins at start.
tNonNestedScan::Step tNonNestedScan::Advance() {
  switch (current) {
    case '"':
    case '\'':
      return AdvanceBeyondString();
    case '(':
    case '[':
    case '{':
      ++depth;
      break;
    case ')':
    case ']':
    case '}':
      --depth;
      break;
  }
  switch (PyUnicode_KIND(text)) {
    case PyUnicode_1BYTE_KIND:
      pos = FindInteresting(PyUnicode_1BYTE_DATA(text), *stops, pos + 1, end);
      break;
    case PyUnicode_2BYTE_KIND:
      pos = FindInteresting(PyUnicode_2BYTE_DATA(text), *stops, pos + 1, end);
      break;
    default:
      pos = FindInteresting(PyUnicode_4BYTE_DATA(text), *stops, pos + 1, end);
  }
  if (pos >= end) return current = 0, kAtEnd;
  current = PyUnicode_READ_CHAR(text, pos);
  return stops->Class(current) == ScanClass::kStop ? kAtStop : kElsewhere;
}

// The character right behind the literal is judged here, because a search from pos + 1 would skip
// it: in 'a','b' that is the comma at index 3.
tNonNestedScan::Step tNonNestedScan::AdvanceBeyondString() {
  pos = GetTokenEnd(text, pos, false);
  if (pos >= end) return current = 0, kAtEnd;
  current = PyUnicode_READ_CHAR(text, pos);
  return stops->Class(current) == ScanClass::kStop ? kAtStop : kElsewhere;
}

// The end is reported once like a stop, so that a caller gets the last piece too: "a,b" with ','
// gives the positions 1 and 3, then false.
bool tNonNestedScan::Next() {
  if (Done()) return false;
  for (;;) {
    Step step = Advance();
    if (step == kAtEnd || (step == kAtStop && depth == 0)) return true;
  }
}

// ---- the scanner for Python

static void AddStop(ScanStops& stops, int i, PyObject* stop, PyObject* text) {
  if (stop != Py_None && !PyUnicode_CheckExact(stop)) py::RaiseExpected("str", stop);
  if (i > 7) py::Raise(PyExc_ValueError, "There can only be 8 stop chars: i=%d", i);
  if (py::Length(stop) != 1) py::Raise(PyExc_ValueError, "Length of stop char str instance is not 1: s=%R", stop);
  Py_UCS4 c = PyUnicode_READ_CHAR(stop, 0);
  // What doesn't fit the text's storage, and the last character that does, leaves its slot empty.
  int kind = PyUnicode_KIND(text);
  if (kind == PyUnicode_4BYTE_KIND || c < (1u << (8 * kind)) - 1) stops.Add(c);
}

void CNonNestedScanner::InitWith(py::Str to_scan, PyObject* to_find, Py_ssize_t to_scan_start_i,
                                 Py_ssize_t to_scan_end_i) {
  Py_ssize_t length = py::Length(to_scan);
  fToScan = py::Object::Share(to_scan);
  fCurrChar = 0;
  fCurrIndex = -1;
  stops_ = {};
  // The scan keeps a pointer to stops_, so the characters added below still reach it.
  scan_ = {to_scan, stops_, AdjustPosArg(to_scan_start_i, length), AdjustPosArg(to_scan_end_i, length)};
  if (PyUnicode_Check(to_find)) AddStop(stops_, 0, to_find, to_scan);
  else if (PyTuple_Check(to_find))
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(to_find); ++i)
      AddStop(stops_, i, PyTuple_GET_ITEM(to_find, i), to_scan);
}

void CNonNestedScanner::Clear() {
  scan_ = {};
  fToScan = nullptr;
  fCurrChar = 0;
  fCurrIndex = -1;
}

bool CNonNestedScanner::Next() {
  if (!scan_.Next()) return false;
  fCurrIndex = scan_.pos;
  fCurrChar = scan_.current;
  return true;
}

static py::Variable gIdleScanner;

void CNonNestedScanner::Release() {
  Clear();
  if (!gIdleScanner) gIdleScanner = py::Object::Share(self());
}

py::Ref<CNonNestedScanner> AcquireNonNestedScanner(py::Str to_scan, PyObject* to_find, Py_ssize_t to_scan_start_i,
                                                   Py_ssize_t to_scan_end_i) {
  // Moved out of the slot, so that a second caller can't get the same scanner while this one is in
  // use.
  auto scanner =
      gIdleScanner ? py::Ref<CNonNestedScanner>(std::move(gIdleScanner.value)) : py::New<CNonNestedScanner>();
  scanner->InitWith(to_scan, to_find, to_scan_start_i, to_scan_end_i);
  return scanner;
}

// ---- slices

static Py_UCS4 CharAt(PyObject* s, Py_ssize_t i) {
  if (s == Py_None) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  Py_ssize_t length = PyUnicode_GET_LENGTH(s);
  if (i < 0) i += length;
  if (i < 0 || i >= length) py::Raise(PyExc_IndexError, "string index out of range");
  return PyUnicode_READ_CHAR(s, i);
}

py::Object GetSlice(py::Str orig, Py_ssize_t start_i, Py_ssize_t end_i) {
  if (start_i == end_i) return py::Object::Take(PyUnicode_New(0, 0));
  // Called for its TypeError alone. An empty range has already returned "", even for None.
  if (orig == Py_None) CharAt(orig, start_i);
  Py_ssize_t length = PyUnicode_GET_LENGTH(orig);
  return py::Object::Take(PyUnicode_Substring(orig, AdjustPosArg(start_i, length), AdjustPosArg(end_i, length)));
}

// For "a, b ,c" from 2 to 5 the ends move to 3 and 4, which gives "b". A range of nothing but
// blanks shrinks until both ends meet, and gives "".
py::Object GetStrippedSlice(py::Str orig, Py_ssize_t start_i, Py_ssize_t end_i) {
  while (start_i < end_i && Py_UNICODE_ISSPACE(CharAt(orig, start_i))) ++start_i;
  while (end_i > start_i && Py_UNICODE_ISSPACE(CharAt(orig, end_i - 1))) --end_i;
  return GetSlice(orig, start_i, end_i);
}
