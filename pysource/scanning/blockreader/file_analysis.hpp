// The IDE's objects through which the scanners read a file.
#pragma once

#include "pysource/text/handles.hpp"

class CStmtSpan;
using Logical = py::Ref<CStmtSpan>;
using Logicals = py::ListOf<Logical>;

// The logical lines of a file or an editor buffer. It emits "modified" when they arrive or change.
class FileLogicalCache : public py::Handle {
 public:
  using Handle::Handle;
  bool Update() const;  // false while the text can't be had
  Logicals List() const;
  Py_ssize_t IndexForLineno(Py_ssize_t lineno) const;
  py::Object MatchedDiskMTime() const;
  py::Object EOLBlindChecksum() const;
  void ConnectModified(PyObject* scanner) const;  // to its _CB_LogicalCacheModified, while it lives
};

// A file that the IDE holds in memory.
class FileAnalysis : public py::Handle {
 public:
  using Handle::Handle;
  static FileAnalysis Of(const Location& loc);  // empty when the file can't be had
  bool UpdateFromCache() const;                 // false while the text can't be had
  FileLogicalCache LogicalCache() const;
  Logical ScopeDefFor(const ScopeName& full_name) const;
  void SaveParseError(CStmtSpan& logical, py::Object error) const;
};
