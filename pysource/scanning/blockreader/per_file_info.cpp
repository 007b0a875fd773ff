#include "pysource/scanning/blockreader/per_file_info.hpp"

#include "pysource/facts/blockfacts/blockfacts.hpp"
#include "pysource/records/analysis_manager.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/records/syntaxlens/parser.hpp"
#include "pysource/scanning/blockreader/body_stash.hpp"

void _CPerFileInfo::Init(Location loc, py::SetOf<ScopeName> incomplete_scope_set) {
  CDestroyable::Init();
  py::Object manager = AnalysisMgr();
  auto of_manager = [&](PyObject* name) { return py::GetAttr(manager.get(), name); };
  fLocation = std::move(loc);
  fInfoCache = py::As<py::Ref<CInfoCache>>(of_manager(py::Name<"fInfoCache">()));
  auto places = py::Attr<"fLocCache", py::Ref<CPlaceStash>>(fInfoCache);
  fPyiFile = places.For("IsPyiLocation").IsPyiLocation(fLocation);
  py::Object analyzer = of_manager(fPyiFile ? py::Name<"fPyiLogicalAnalyzer">() : py::Name<"fLogicalAnalyzer">());
  fPGenAnalyzer = py::Ref<CPGenAnalyzer>(py::NativeOrNull<CPGenAnalyzer>(analyzer.get()));
  fAstAnalyzer = fPGenAnalyzer ? py::Object() : analyzer;
  fPy3Grammar = fPyiFile || places->GetPythonMajorVersion() == 3;
  fPrimaryScanName = py::As<String>(of_manager(py::Name<"fPrimaryScanName">()));
  fScannerBodyStash = py::As<py::Ref<CScannerBodyStash>>(of_manager(py::Name<"fScannerBodyStash">()));
  fSubScopeBody0 = decltype(fSubScopeBody0)::New();
  fIncompleteScopeSet = std::move(incomplete_scope_set);
}

FileAnalysis _CPerFileInfo::GetAnalysis() {
  if (!_fAttemptedToGetAnalysis) {
    _fAnalysis = FileAnalysis::Of(fLocation);
    _fAttemptedToGetAnalysis = true;
  }
  return _fAnalysis;
}

int32_t _CPerFileInfo::GetActiveEditLineno() {
  if (_fConnectedToActiveLinenoSignal) return _fActiveEditLineno;
  FileAnalysis analysis = GetAnalysis();
  if (!analysis) return -1;
  py::Ask<"connect_while_alive">(analysis, py::Name<"active-edit-lineno-changed">(),
                                 py::GetAttr(self(), py::Name<"_CB_ActiveEditLinenoChanged">()), self());
  _fActiveEditLineno = py::Attr<"fActiveEditLineno", int32_t>(analysis);
  _fConnectedToActiveLinenoSignal = true;
  return _fActiveEditLineno;
}

void _CPerFileInfo::_CB_ActiveEditLinenoChanged(PyObject*, int32_t lineno) { _fActiveEditLineno = lineno; }

void _CPerFileInfo::NoteTextOf(const FileLogicalCache& cache) {
  fMatchedDiskMTime = cache.MatchedDiskMTime();
  fEOLBlindChecksum = cache.EOLBlindChecksum();
}

void _CPerFileInfo::MarkIncomplete(const ScopeName& name) const {
  if (fIncompleteScopeSet) fIncompleteScopeSet.Add(name);
}
