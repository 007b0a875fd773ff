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
  py::Ref<CPGenAnalyzer> fPGenAnalyzer;  // the manager's analyzer for this kind of file
  py::Object fAstAnalyzer;               // or that, when it is of another class; the scanners can't work with it
  String fPrimaryScanName;
  py::Ref<CScannerBodyStash> fScannerBodyStash;
  py::DictOf<Logical, Logical> fSubScopeBody0;  // a def or class line -> the first line of its body, or None
  py::Object fMatchedDiskMTime;                 // these two tell which text is scanned; empty until there is one
  py::Object fEOLBlindChecksum;
  py::SetOf<ScopeName> fIncompleteScopeSet;  // the owner's set, kept up to date; or none
  bool fPyiFile = false;
  bool fPy3Grammar = false;
  absl::flat_hash_map<std::string, bool> fConditionParses;  // a stub repeats the same few conditions

  PY_COLLECTED(CDestroyable, fLocation, fInfoCache, fPGenAnalyzer, fAstAnalyzer, fScannerBodyStash, fSubScopeBody0,
               fMatchedDiskMTime, fEOLBlindChecksum, fIncompleteScopeSet, _fAnalysis)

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
  FileAnalysis _fAnalysis;
  bool _fAttemptedToGetAnalysis = false;
  bool _fConnectedToActiveLinenoSignal = false;
  int32_t _fActiveEditLineno = -1;
};
