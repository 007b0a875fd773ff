// Cuts a range of a str into its comma-separated items, and an item at the separators inside it.
#pragma once

#include <vector>

#include "pysource/text/compiledkit/scanner.hpp"

class CCommaSeperatedItemsScanner final : public py::Instance {
 public:
  py::Object fToScan;
  Py_ssize_t fItemStart = -1;  // -1 without a current item
  Py_ssize_t fItemEnd = -1;

  void InitWith(py::Str s, Py_ssize_t start_i, Py_ssize_t end_i);
  void Clear();
  bool Next();  // to the next item
  bool Done() const { return scan_.Done(); }
  void Release();  // back to the pool

  py::Object GetSlice(Py_ssize_t start_i, Py_ssize_t end_i, bool strip) const;
  // The current item: a str, or the list of its parts with the separators between them.
  py::Object GetItemAsStrOrList(bool strip) const;

  // The separators of the current item: ":", ":=", "=", "*" and "**".
  struct Separator {
    Py_ssize_t pos;
    const char* text;
  };
  Py_ssize_t GetInternalSepCount() const { return separators_.size(); }
  void _ResetInternalSepAttribs() { separators_.clear(); }
  py::Object SeparatorList() const;  // of tuples (text, position), or None

 private:
  tNonNestedScan scan_;
  std::vector<Separator> separators_;
};
py::Ref<CCommaSeperatedItemsScanner> AcquireCommaSeperatedItemsScanner(PyObject* s, Py_ssize_t start_i,
                                                                       Py_ssize_t end_i);
