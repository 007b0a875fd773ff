// Derived scans whose results feed each other could ask for each other for ever. This is the bound: each gets a few
// more turns, and no others until its file changes. But what callers have told a def that had no turn left isn't
// lost: it is scanned once more when all else is done.
#pragma once

#include <absl/container/flat_hash_set.h>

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
  Scopes TakeDenied();  // those that had no turn left, each once until any file may be scanned anew
  void ClearForLoc(const Location& loc);
  void Clear();

  static void Register(py::Module& m);

 private:
  Scopes denied_;
  absl::flat_hash_set<py::Ref<CScope>> had_last_turn_;
};
