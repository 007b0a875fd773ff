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
  native_analyzer = py::Ref<CPGenAnalyzer>(py::NativeOrNull<CPGenAnalyzer>(analyzer.get()));
  other_analyzer = native_analyzer ? py::Object() : analyzer;
  fPy3Grammar = fPyiFile || places->GetPythonMajorVersion() == 3;
  fPrimaryScanName = py::As<String>(of_manager(py::Name<"fPrimaryScanName">()));
  fScannerBodyStash = py::As<py::Ref<CScannerBodyStash>>(of_manager(py::Name<"fScannerBodyStash">()));
  first_body_line = decltype(first_body_line)::New();
  fIncompleteScopeSet = std::move(incomplete_scope_set);
}

FileAnalysis _CPerFileInfo::GetAnalysis() {
  if (!looked_for_analysis_) {
    analysis_ = FileAnalysis::Of(fLocation);
    looked_for_analysis_ = true;
  }
  return analysis_;
}

int32_t _CPerFileInfo::GetActiveEditLineno() {
  if (knows_active_edit_lineno_) return active_edit_lineno_;
  FileAnalysis analysis = GetAnalysis();
  if (!analysis) return -1;
  py::Ask<"connect_while_alive">(analysis, py::Name<"active-edit-lineno-changed">(),
                                 py::GetAttr(self(), py::Name<"_CB_ActiveEditLinenoChanged">()), self());
  active_edit_lineno_ = py::Attr<"fActiveEditLineno", int32_t>(analysis);
  knows_active_edit_lineno_ = true;
  return active_edit_lineno_;
}

void _CPerFileInfo::_CB_ActiveEditLinenoChanged(PyObject*, int32_t lineno) { active_edit_lineno_ = lineno; }

void _CPerFileInfo::NoteTextOf(const FileLogicalCache& cache) {
  fMatchedDiskMTime = cache.MatchedDiskMTime();
  fEOLBlindChecksum = cache.EOLBlindChecksum();
}

void _CPerFileInfo::MarkIncomplete(const ScopeName& name) const {
  if (fIncompleteScopeSet) fIncompleteScopeSet.Add(name);
}
