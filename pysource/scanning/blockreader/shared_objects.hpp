// The long-lived objects that secondary scanners need for every call they look at, fetched once for a file.
#pragma once

#include "pysource/text/handles.hpp"

class CDeduceCore;
class CInfoCache;
class CPlaceStash;
class CTypingGenericSupport;
class _CDetailsStoreImpl;

class _CSharedObjectsForSecondaryScanners final : public py::Instance {
 public:
  py::Object fAnalysisMgr;
  py::Ref<CInfoCache> fInfoCache;
  py::Ref<CDeduceCore> fDeduceCore;
  py::Ref<CTypingGenericSupport> fTypingSupport;
  py::Ref<_CDetailsStoreImpl> fDetailsStore;
  py::Ref<CPlaceStash> fLocCache;
  bool fScanFunctionCalls = false;  // the user's preference
  String fDerivedScanName;

  // With the time that each had when first read; -1 for unsaved text, and where a scan that was waited for brought nothing.
  py::DictOf<Location, double> files_read;
  py::SetOf<String> imports_followed;

  PY_COLLECTED(py::Instance, fAnalysisMgr, fInfoCache, fDeduceCore, fTypingSupport, fDetailsStore, fLocCache,
               files_read)

  static py::Ref<_CSharedObjectsForSecondaryScanners> New(py::Object ana_mgr = {});
  void Init(py::Object ana_mgr);  // without one, from the current analysis manager
  void ReportWhatWasRead(const Location& scanned_loc, bool whole_file) const;
};
