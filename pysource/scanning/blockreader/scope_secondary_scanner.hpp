// The secondary scan of one scope. It goes through the scope's primary records, resolves the calls and the targets of
// assignments among them, and stores what they teach in derived records of the scopes that they reach.
#pragma once

#include "pysource/scanning/blockreader/scanner.hpp"

class CBlockFacts;
class _CSharedObjectsForSecondaryScanners;

// What holds locations and answers `in`: a set, or a dict by its keys.
class LocationContainer : public py::Handle {
 public:
  using Handle::Handle;
  bool Contains(const Location& loc) const { return py::Check(PySequence_Contains(OrNone(), loc.OrNone())); }
};

class CSingleScopeSecondaryScanner final : public _CScannerBase {
 public:
  // Without shared objects it takes them from ana_mgr, and without that from the current analysis manager.
  void Init(py::Ref<CBlockFacts> primary_info, py::Ref<CLogger> log,
            py::Ref<_CSharedObjectsForSecondaryScanners> shared_objects = {}, py::Object ana_mgr = {},
            bool scanning_whole_file = false);
  ScanState Scan(double end_time) override;  // saves its records when it finishes

  py::SetOf<Location> GetNeedsScanLocs();  // the files whose primary scans kWaitingForScans asked for
  bool DependsOnLocs(LocationContainer locs, Location skip_loc = {});  // whether what is not yet saved was read there
};
