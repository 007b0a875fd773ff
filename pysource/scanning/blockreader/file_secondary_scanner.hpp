// The secondary scan of every scope of a file, outer ones first.
#pragma once

#include <absl/container/flat_hash_set.h>

#include <deque>

#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"

class CWholeFileSecondaryScanner : public _CScannerBase {
 public:
  using ScanSet = py::SetOf<std::pair<py::Ref<CScope>, String>>;  // (scope, scan name)

  py::Ref<_CSharedObjectsForSecondaryScanners> _fSharedObjects;

  PY_COLLECTED(_CScannerBase, _fSharedObjects, active_scanner_)

  void Init(Location loc, String scan_name, py::Ref<CLogger> log);
  void _destroy_impl();
  ScanState Scan(double end_time) override;

  // These two speak for the scope in progress: the finished ones have saved their facts.
  virtual bool DependsOnLocs(LocationContainer locs, Location skip_loc = {});
  virtual py::SetOf<Location> GetNeedsScanLocs();
  virtual ScanState ScanOneScope(ScopeName scope_name, double end_time);
  // Takes over the derived scans of its own file, and gives back the others: the very set when it took none.
  virtual ScanSet FilterNeedsScan(ScanSet needs_scan);

  template <class T>
  struct FromPython : _CScannerBase::FromPython<T> {
    PY_OVERRIDES(bool, DependsOnLocs, (LocationContainer locs, Location skip_loc), (locs, skip_loc))
    PY_OVERRIDES(py::SetOf<Location>, GetNeedsScanLocs, (), ())
    PY_OVERRIDES_PRIVATE(CWholeFileSecondaryScanner, ScanState, ScanOneScope, (ScopeName name, double end_time),
                         (name, end_time))
    PY_OVERRIDES(ScanSet, FilterNeedsScan, (ScanSet needs_scan), (needs_scan))
  };

 private:
  py::Ref<CSingleScopeSecondaryScanner> active_scanner_;
  std::deque<ScopeName> to_scan_;  // storing a scope's facts may add to it, through FilterNeedsScan
  absl::flat_hash_set<ScopeName> to_scan_set_;
  absl::flat_hash_map<ScopeName, int> scan_completed_count_;
  std::optional<double> disk_mtime_;  // of the first facts
  Py_ssize_t incomplete_count_ = 0;   // scopes without facts, or with those of another time

  CInfoCache& Cache() const { return _fSharedObjects.For("fInfoCache").fInfoCache.For("BeginDeferScopesModified"); }
  bool StartScanner(const ScopeName& scope_name);
  void QueueNestedScopes(const CBlockFacts& facts);
  void Queue(const ScopeName& scope_name);
  void FinishFile();
};
