// Walks a range of a str and stops at chosen characters, where they stand outside brackets and string literals.
#pragma once

#include <cstdint>
#include <string_view>

#include "binding/binding.hpp"

enum class ScanClass : uint8_t { kNone, kStop, kQuote, kBracket };

// The characters that a scan stops at, up to eight. There are always eight slots, and an empty one holds U+0000: that
// is a stop character whenever a slot is free.
struct ScanStops {
  ScanClass classes[128] = {};  // of the ASCII characters
  Py_UCS4 further[8] = {};      // those beyond ASCII
  int count = 0;
  bool has_nul = false;

  constexpr ScanStops(std::string_view stops = {}) {
    for (char c : {'(', ')', '[', ']', '{', '}'}) classes[int(c)] = ScanClass::kBracket;
    classes[int('"')] = classes[int('\'')] = ScanClass::kQuote;
    classes[0] = ScanClass::kStop;
    for (char c : stops) Add(c);
  }
  constexpr void Add(Py_UCS4 c) {
    if (c < 128) classes[c] = ScanClass::kStop;
    else further[count] = c;
    has_nul |= c == 0;
    if (++count == 8 && !has_nul) classes[0] = ScanClass::kNone;
  }
  ScanClass Class(Py_UCS4 c) const {
    if (c < 128) [[likely]]
      return classes[c];
    return std::find(further, std::end(further), c) == std::end(further) ? ScanClass::kNone : ScanClass::kStop;
  }
};

// The scan holds neither the text nor the stop characters.
struct tNonNestedScan {
  PyObject* text = nullptr;  // a str
  const ScanStops* stops = nullptr;
  Py_ssize_t start = 0;
  Py_ssize_t end = 0;
  Py_ssize_t pos = 0;   // where it stands; before the first step in front of the range
  Py_UCS4 current = 0;  // the character there; U+0000 at the end
  Py_ssize_t depth = 0;

  tNonNestedScan() = default;
  tNonNestedScan(PyObject* text, const ScanStops& stops, Py_ssize_t start, Py_ssize_t end)
      : text(text), stops(&stops), start(start), end(end), pos(start - 1) {}

  bool Done() const { return pos >= end; }
  // Goes to the next stop character, or to the end whatever the depth is there. A string literal that runs beyond the
  // end takes the scan along. False when it stood at the end.
  bool Next();

 private:
  enum Step { kAtEnd, kAtStop, kElsewhere };
  Step Advance();
  Step AdvanceBeyondString();
};

class CNonNestedScanner final : public py::Instance {
 public:
  static constexpr int kKept = 10;

  py::Object fToScan;
  Py_ssize_t fCurrIndex = 0;
  Py_UCS4 fCurrChar = 0;

  // to_find is a one-character str or a tuple of up to eight.
  void InitWith(py::Str to_scan, PyObject* to_find, Py_ssize_t to_scan_start_i = 0,
                Py_ssize_t to_scan_end_i = PY_SSIZE_T_MAX);
  void Clear();
  bool Next();
  bool Done() const { return scan_.Done(); }
  void Release();  // back to the pool; the scanner isn't the caller's any more

 private:
  tNonNestedScan scan_;
  ScanStops stops_;
};
py::Ref<CNonNestedScanner> AcquireNonNestedScanner(py::Str to_scan, PyObject* to_find, Py_ssize_t to_scan_start_i = 0,
                                                   Py_ssize_t to_scan_end_i = PY_SSIZE_T_MAX);

// The str between two positions without the blanks around it.
py::Object GetStrippedSlice(py::Str orig, Py_ssize_t start_i, Py_ssize_t end_i);
py::Object GetSlice(py::Str orig, Py_ssize_t start_i, Py_ssize_t end_i);  // as orig[start_i:end_i]
