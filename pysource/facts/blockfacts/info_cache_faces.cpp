// The two interfaces that Python may implement: the info cache and the refinement policy.
#include "pysource/facts/blockfacts/info_cache_faces.hpp"

template <class T>
struct CInfoCache::FromPython : CDestroyable::FromPython<T> {
  using ScopeRef = const py::Ref<CScope>&;

  PY_OVERRIDES(double, GetDiskMTime, (const Location& loc), (loc))
  PY_OVERRIDES(void, AddBlockFactsListForSingleScan,
               (ScopeRef scope, const String& scan_name, const std::vector<Facts>& facts, bool allow_write),
               (scope, scan_name, facts, allow_write))
  PY_OVERRIDES(std::optional<double>, GetDiskModTimeUsed, (const Location& loc, bool read), (loc, read))
  PY_OVERRIDES(Facts, GetPrimaryBlockFacts, (ScopeRef scope), (scope))
  PY_OVERRIDES(Py_ssize_t, CountBlockFactsRecords, (ScopeRef scope, bool merge_secondary), (scope, merge_secondary))
  PY_OVERRIDES(void, SetDerivedRefinementMarkPolicy, (const py::Ref<CDerivedRefinementPolicy>& policy), (policy))
  PY_OVERRIDES(bool, WriteToDatabase,
               (const std::optional<std::vector<Location>>& loc_seq, std::optional<double> max_time),
               (loc_seq, max_time))
  PY_OVERRIDES(void, ScheduleWriteToDatabase, (), ())
  PY_OVERRIDES(void, FinishedWithScans, (ScopeRef scope, const String& scan_name), (scope, scan_name))
  PY_OVERRIDES(void, Trim, (), ())
  PY_OVERRIDES(void, BeginDeferScopesModified, (), ())
  PY_OVERRIDES(void, FlushScopesModified, (), ())

  // An override may answer anything: callers only compare it with the constants.
  AddResult AddBlockFacts(const Facts& block_facts, bool allow_write) override {
    py::Object method = py::FindOverride(this->self(), py::Name<"AddBlockFacts">(), py::type<T>);
    if (!method) return T::AddBlockFacts(block_facts, allow_write);
    py::Object answer = py::Call(method.get(), block_facts, allow_write);
    for (AddResult result : {kAddDiscarded, kAddUnchanged})
      if (py::Equal(answer.get(), py::ToPython(result).get())) return result;
    return kAddChanged;
  }

  Facts GetBlockFacts(ScopeRef scope, bool merge_secondary, ScanRequests* needs_scan_set) override {
    py::Object method = py::FindOverride(this->self(), py::Name<"GetBlockFacts">(), py::type<T>);
    if (!method) return T::GetBlockFacts(scope, merge_secondary, needs_scan_set);
    py::Object requests = needs_scan_set ? py::MakeSet() : nullptr;
    Facts facts = py::As<Facts>(py::Call(method.get(), scope, merge_secondary, requests));
    if (needs_scan_set) needs_scan_set->Add(py::As<ScanRequests>(requests));
    return facts;
  }
};

void RegisterInfoCacheInterface(py::Module& m) {
  py::Class<CDerivedRefinementPolicy>(m, "CDerivedRefinementPolicy")
      .Open()
      .Method<[](CDerivedRefinementPolicy&, PyObject*) { return false; }>("AllowMark", {{"key"}})
      .Method<[](CDerivedRefinementPolicy&, PyObject*) { return false; }>("AllowArgRefresh", {{"key"}})
      .Pickled<>()
      .Done();

  py::Class<CInfoCache> cache(m, "CInfoCache");
  InfoCacheFaces<CInfoCache>::Finish(
      cache.Extends<CDestroyable>().Open().Init<&CInfoCache::Init>().Pickled<DESTROYABLE_STATE>());
}
