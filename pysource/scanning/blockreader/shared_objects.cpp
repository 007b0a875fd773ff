/*
 * Collects objects and settings by attribute lookup on the analysis manager, so that scanners can
 * then read plain fields. New creates and fills the object in one step. The two containers of
 * readings begin empty, and ReportWhatWasRead passes them on to the listener, if there is one.
 */
#include "pysource/scanning/blockreader/shared_objects.hpp"

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/records/analysis_manager.hpp"
#include "pysource/scanning/blockreader/settings.hpp"

py::Ref<_CSharedObjectsForSecondaryScanners> _CSharedObjectsForSecondaryScanners::New(py::Object ana_mgr) {
  auto shared = py::New<_CSharedObjectsForSecondaryScanners>();
  shared->Init(std::move(ana_mgr));
  return shared;
}

void _CSharedObjectsForSecondaryScanners::Init(py::Object ana_mgr) {
  const py::Object manager = fAnalysisMgr = ana_mgr.IsNone() ? AnalysisMgr() : std::move(ana_mgr);
  auto of_manager = [&](PyObject* name) { return py::GetAttr(manager.get(), name); };
  fInfoCache = py::As<py::Ref<CInfoCache>>(of_manager(py::Name<"fInfoCache">()));
  // This has to come before the next three lines, which take their objects from the engine.
  fDeduceCore = py::Attr<"_fNativeEngine", py::Ref<CDeduceCore>>(of_manager(py::Name<"fDeduceCore">()));
  fTypingSupport = fDeduceCore.For("_fTypingGenericSupport")._fTypingGenericSupport;
  fDetailsStore = fDeduceCore->_fDetailsStore;
  fLocCache = fDeduceCore->_fLocCache;
  const py::Object preference = py::Attr<"kAnalyzeFunctionCalls">(py::Loaded<"pysource.prefs">());
  // Read once here, so a preference changed later has no effect on this object until Init runs
  // again.
  fScanFunctionCalls =
      py::As<bool>(py::Object::Take(PyObject_GetItem(of_manager(py::Name<"fPrefMgr">()).get(), preference.get())));
  fDerivedScanName = py::As<String>(of_manager(py::Name<"fDerivedScanName">()));
  files_read = decltype(files_read)::New();
  imports_followed = py::SetOf<String>::New();
}

void _CSharedObjectsForSecondaryScanners::ReportWhatWasRead(const Location& scanned_loc, bool whole_file) const {
  if (gReadingsListener) py::Call(gReadingsListener.get(), scanned_loc, files_read, imports_followed, whole_file);
}
