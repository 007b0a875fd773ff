// Searching outside brackets and string literals, joining sorted lists of records, the logger and the time budget of
// the analysis, and a few small helpers. (The Python module is pysource._quickreach.)
#pragma once

#include <bit>
#include <cstdint>
#include <string_view>

#include "binding/binding.hpp"

// ---- search outside brackets and string literals
//
//     tNonNestedStruct search;
//     InitNonNestedStruct(search, text, ";");
//     while ((pos = FindNextNonNestedStruct(search)) >= 0) ...
//
// The three kinds of bracket aren't told apart. Positions are bytes from the beginning of the text. The text to find
// may itself begin with a quote or a bracket.

struct tNonNestedStruct {
  const char* text = nullptr;
  const char* to_find = nullptr;
  Py_ssize_t to_find_size = 0;
  char first_byte = 0;
  Py_ssize_t pos = 0;
  Py_ssize_t end = 0;
  int32_t depth = 0;
};

inline void InitNonNestedStruct(tNonNestedStruct& search, std::string_view text, std::string_view to_find,
                                Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) {
  end = to_find.empty() ? 0 : std::min(end, Py_ssize_t(text.size()));  // nothing to find is never found
  search = {
      text.data(), to_find.data(), Py_ssize_t(to_find.size()), to_find.empty() ? '\0' : to_find[0], start, end, 0};
}

Py_ssize_t FindNextNonNestedStruct(tNonNestedStruct& search);                        // -1: no more
Py_ssize_t _FindStringEndNonNested(const tNonNestedStruct& search, Py_ssize_t pos);  // of the literal quoted at pos

inline Py_ssize_t FindNonNested(std::string_view text, std::string_view to_find, Py_ssize_t start = 0,
                                Py_ssize_t end = PY_SSIZE_T_MAX) {
  tNonNestedStruct search;
  InitNonNestedStruct(search, text, to_find, start, end);
  return FindNextNonNestedStruct(search);
}

// The same for Python, which keeps the searched text alive.
class CNonNestedSearch final : public py::Instance {
 public:
  static constexpr int kKept = 10;
  tNonNestedStruct search_;
  py::Object fText;  // the str or bytes object being searched, else empty
  py::Object to_find_;

  // A text that is neither a str nor bytes holds no match. start and end are bytes, also in a str.
  void InitWith(PyObject* to_search, py::Bytes to_find_bytes, Py_ssize_t start, Py_ssize_t end);
  Py_ssize_t FindNext();  // -1 when there is no more; the text is let go then
  void Clear();
};

// ---- lists of records

// Merges two sorted lists of records, which ";" separates outside brackets and string literals. A record found in both
// is kept once. An empty list gives the other one itself.
py::Object JoinSortedInfoBytes(PyObject* a, PyObject* b);

// ---- logger: silent until it has an output, and cheap while it is

class CLogger final : public py::Instance {
 public:
  py::Object fOutputFile;   // anything with a write method that takes a str
  py::Own<py::Str> fName;   // begins every line
  bool fUseFormat = false;  // texts are for str.format, not for %
  Py_ssize_t fMaxLevel = 1;

  PY_COLLECTED(py::Instance, fOutputFile)

  CLogger() = default;
  explicit CLogger(const char* name, bool use_format = false, Py_ssize_t max_level = 1) {
    Init(py::ToPython(name).get(), use_format, max_level);
  }
  void Init(PyObject* name, bool use_format, Py_ssize_t max_level);
  void SetOutputFile(PyObject* output_file) { fOutputFile = py::Object::ShareUnlessNone(output_file); }
  void SetMaxLevel(Py_ssize_t max_level) { fMaxLevel = max_level; }

  bool Logs(Py_ssize_t level) const { return fOutputFile && level <= fMaxLevel; }
  void Write(PyObject* text, PyObject* args);  // one line, of whatever level; args is a tuple

  // logger.Log1("%s has %d lines", name, count): the text is made only when it is written.
  void Log1(const char* text, const auto&... args) { Log(1, text, args...); }
  void Log2(const char* text, const auto&... args) { Log(2, text, args...); }
  void Log3(const char* text, const auto&... args) { Log(3, text, args...); }
  void Log(Py_ssize_t level, const char* text, const auto&... args) {
    if (Logs(level)) [[unlikely]]
      Write(py::ToPython(text).get(), py::MakeTuple(py::ToPython(args)...).get());
  }
};

// ---- time budget, in seconds of the wall clock

double GetNowTime();
inline bool OutOfTime(double end_time) { return GetNowTime() >= end_time; }

// ---- logical lines in a list sorted by fFirstLine

// The line that covers lineno, the first of those that begin there; between lines the next one.
Py_ssize_t IndexForLineno(py::List logical_list, Py_ssize_t lineno);
Py_ssize_t FindIndexOfLogical(py::List logical_list, PyObject* logical);  // -1 when it isn't there

// ---- small helpers

inline bool LocationsEqual(PyObject* loc1, PyObject* loc2) { return loc1 == loc2; }  // there is one object a location
void SetUpdate(py::NotNone<py::Set> target, PyObject* other);
inline uint64_t ULongLongValueForDoubleBits(double f) { return std::bit_cast<uint64_t>(f); }
inline double DoubleValueForULongLongBits(unsigned long long l) { return std::bit_cast<double>(l); }
