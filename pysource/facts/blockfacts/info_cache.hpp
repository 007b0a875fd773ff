// The cache of all facts, as scanners, the scan coordinator and the engine know it. Its implementation is
// CInfoCacheImpl (info_cache_impl.hpp).
//
// Signals, each with the cache as its first argument:
//   "scopes-modified"   a ChangedDict of the scopes whose facts changed, and one of those whose completeness did
//   "needs-scan-added"  a set of (scope, scan name), and the priority or None
#pragma once

#include <optional>
#include <vector>

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "vexabase/destroyable/destroyable.hpp"

enum AddResult {
  kAddDiscarded,  // the file has changed since the scan: the scope is not saved
  kAddUnchanged,
  kAddChanged,
};
template <>
struct py::Convert<AddResult> : py::Convert<int> {};

// Bounds how often derived scans are run again because of each other's results. This one allows nothing.
class CDerivedRefinementPolicy : public py::Instance {
 public:
  virtual bool AllowMark(const FactsKey&) { return false; }
  virtual bool AllowArgRefresh(const FactsKey&) { return false; }

  template <class T>
  struct FromPython : py::Instance::FromPython<T> {
    PY_OVERRIDES(bool, AllowMark, (const FactsKey& key), (key))
    PY_OVERRIDES(bool, AllowArgRefresh, (const FactsKey& key), (key))
  };
};

// Here every operation raises NotImplementedError. Scopes are unspecialized ones.
class CInfoCache : public CDestroyable {
 public:
  size_t database_uses = 0;  // so far: whoever finds that it has grown has waited for the disk

  void Init();

  virtual double GetDiskMTime(const Location& loc);  // as it is now, or one of the three that are none
  // allow_write: the caller runs in idle time, so the cache may do its own idle work at once.
  virtual AddResult AddBlockFacts(const Facts& block_facts, bool allow_write = false);
  // All that one scan of one scope has produced: what it produced before and no longer does is dropped.
  virtual void AddBlockFactsListForSingleScan(const py::Ref<CScope>& scanned_scope, const String& scan_name,
                                              const std::vector<Facts>& block_facts_list, bool allow_write = false);
  virtual std::optional<double> GetDiskModTimeUsed(const Location& loc, bool read_if_needed = true);  // by its facts

  // The primary facts merged with the derived ones, and with those of the secondary files; empty without primary ones.
  // Scans that are missing, or have to run again, go into needs_scan_set, which is empty before.
  virtual Facts GetBlockFacts(const py::Ref<CScope>& scope, bool merge_secondary = true,
                              ScanRequests* needs_scan_set = nullptr);
  virtual Facts GetPrimaryBlockFacts(const py::Ref<CScope>& scope);                                      // unmerged
  virtual Py_ssize_t CountBlockFactsRecords(const py::Ref<CScope>& scope, bool merge_secondary = true);  // or -1

  virtual void SetDerivedRefinementMarkPolicy(const py::Ref<CDerivedRefinementPolicy>& policy);
  // Of all files, when none are named. True when the time ran out.
  virtual bool WriteToDatabase(const std::optional<std::vector<Location>>& loc_seq = {},
                               std::optional<double> max_time = {});
  virtual void ScheduleWriteToDatabase();
  virtual void FinishedWithScans(const py::Ref<CScope>& scope, const String& scan_name);  // drops what stayed marked
  virtual void Trim();
  virtual void BeginDeferScopesModified();  // see DeferredScopesModified
  virtual void FlushScopesModified();

  // What CInfoCacheImpl can do beyond that. The IDE may have written a cache that can't, and scans do without.
  virtual void ReadUnreadRecords(const Location&) {}  // of a file, at once
  virtual OrderedSet<ScopeName> GetAllScopeNames(const Location&, bool /*include_inst_scopes*/ = false,
                                                 bool /*include_secondary_files*/ = false) {
    return {};
  }
  // Those whose scans will tell anew what they pass to this def: until then that isn't known.
  virtual std::vector<py::Ref<CScope>> GetAwaitedCallers(const py::Ref<CScope>& /*def*/) { return {}; }
  // Also a scan that has learned nothing runs again when unsaved scopes change that it has read (of saved ones the
  // database knows who read them), and when other scans learn something of those that it has searched in vain.
  virtual void NoteScopesRead(const py::Ref<CScope>& /*scanned_scope*/, const String& /*scan_name*/,
                              const ScopeSet& /*unsaved*/, const ScopeSet& /*searched_in_vain*/) {}
  // A scan that is stored as done never runs again, so all that it taught must be in the database first. Is it now?
  virtual bool SecureResultsOfScan(const Location&, const String& /*scan_name*/) { return true; }

  template <class T>
  struct FromPython;
};

// While one lives, changes are gathered; they go out as one "scopes-modified" when the outermost ends.
class DeferredScopesModified {
 public:
  explicit DeferredScopesModified(CInfoCache& cache) : cache_(&cache) { cache.BeginDeferScopesModified(); }
  DeferredScopesModified(const DeferredScopesModified&) = delete;
  ~DeferredScopesModified();

 private:
  py::Ref<CInfoCache> cache_;
};
