// What the primary scans of one file share, so that it is looked up once.
#pragma once

#include <absl/container/flat_hash_map.h>

#include "pysource/scanning/blockreader/file_analysis.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CInfoCache;
class CPGenAnalyzer;
class CScannerBodyStash;

class _CPerFileInfo : public CDestroyable {
 public:
  Location fLocation;
  py::Ref<CInfoCache> fInfoCache;
  py::Ref<CPGenAnalyzer> native_analyzer;  // the manager's analyzer for this kind of file
  py::Object other_analyzer;               // or that, when it is of another class; the scanners can't work with it
  String fPrimaryScanName;
  py::Ref<CScannerBodyStash> fScannerBodyStash;
  py::DictOf<Logical, Logical> first_body_line;  // a def or class line -> the first line of its body, or None
  py::Object fMatchedDiskMTime;                  // these two tell which text is scanned; empty until there is one
  py::Object fEOLBlindChecksum;
  py::SetOf<ScopeName> fIncompleteScopeSet;  // the owner's set, kept up to date; or none
  bool fPyiFile = false;
  bool fPy3Grammar = false;
  absl::flat_hash_map<std::string, bool> condition_parses;  // a stub repeats the same few conditions

  PY_COLLECTED(CDestroyable, fLocation, fInfoCache, native_analyzer, other_analyzer, fScannerBodyStash, first_body_line,
               fMatchedDiskMTime, fEOLBlindChecksum, fIncompleteScopeSet, analysis_)

  void Init(Location loc, py::SetOf<ScopeName> incomplete_scope_set);
  virtual FileAnalysis GetAnalysis();
  virtual int32_t GetActiveEditLineno();  // -1: none
  virtual void _CB_ActiveEditLinenoChanged(PyObject* ana, int32_t lineno);

  void NoteTextOf(const FileLogicalCache& cache);
  void MarkIncomplete(const ScopeName& name) const;

  template <class T>
  struct FromPython : CDestroyable::FromPython<T> {
    PY_OVERRIDES(FileAnalysis, GetAnalysis, (), ())
    PY_OVERRIDES(int32_t, GetActiveEditLineno, (), ())
    PY_OVERRIDES(void, _CB_ActiveEditLinenoChanged, (PyObject * ana, int32_t lineno), (ana, lineno))
  };

 private:
  FileAnalysis analysis_;
  bool looked_for_analysis_ = false;
  bool knows_active_edit_lineno_ = false;
  int32_t active_edit_lineno_ = -1;
};
