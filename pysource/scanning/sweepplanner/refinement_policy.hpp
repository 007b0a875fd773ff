// Derived scans whose results feed each other could ask for each other for ever. This is the bound: each gets a few
// more turns, and no others until its file changes.
#pragma once

#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/scanning/sweepplanner/scan_item.hpp"

class _CDerivedRefinementPolicy : public CDerivedRefinementPolicy {
 public:
  using Counts = py::DictOf<Location, py::DictOf<ScanRequest, Py_ssize_t>>;
  Counts _fCountsForLoc = Counts::New();            // by the scope that was scanned
  Counts _fArgRefreshCountsForLoc = Counts::New();  // by the scope that the facts are about

  PY_COLLECTED(CDerivedRefinementPolicy, _fCountsForLoc, _fArgRefreshCountsForLoc)

  bool AllowMark(const FactsKey& key) override;
  bool AllowArgRefresh(const FactsKey& key) override;
  void ClearForLoc(const Location& loc);
  void Clear();

  static void Register(py::Module& m);
};
