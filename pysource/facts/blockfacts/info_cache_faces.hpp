// The methods of the info cache's interface, which its implementation has as well. Each runs the body of the class that
// it was found in.
#pragma once

#include "pysource/facts/blockfacts/faces.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"

template <class Cache>
struct InfoCacheFaces {
  static PyTypeObject* Finish(py::Class<Cache>& cls) {
    return cls.template Method<&Cache::GetDiskMTime>("GetDiskMTime", {{"loc"}})
        .template Method<&AddBlockFacts>("AddBlockFacts", {{"block_facts"}, {"allow_write", false}})
        .template Method<&AddList>("AddBlockFactsListForSingleScan",
                                   {{"scanned_scope"}, {"scan_name"}, {"block_facts_list"}, {"allow_write", false}})
        .template Method<&Cache::GetDiskModTimeUsed>("GetDiskModTimeUsed", {{"loc"}, {"read_if_needed", true}})
        .template Method<&GetBlockFacts>("GetBlockFacts",
                                         {{"scope"}, {"merge_secondary", true}, {"needs_scan_set", nullptr}})
        .template Method<&GetPrimaryBlockFacts>("GetPrimaryBlockFacts", {{"scope"}})
        .template Method<&CountBlockFactsRecords>("CountBlockFactsRecords", {{"scope"}, {"merge_secondary", true}})
        .template Method<&Cache::SetDerivedRefinementMarkPolicy>("SetDerivedRefinementMarkPolicy", {{"policy"}})
        .template Method<&WriteToDatabase>("WriteToDatabase", {{"loc_seq", nullptr}, {"max_time", nullptr}})
        .template Method<&Cache::ScheduleWriteToDatabase>("ScheduleWriteToDatabase")
        .template Method<&FinishedWithScans>("FinishedWithScans", {{"scope"}, {"scan_name"}})
        .template Method<&Cache::Trim>("Trim")
        .template Method<&Cache::BeginDeferScopesModified>("BeginDeferScopesModified")
        .template Method<&Cache::FlushScopesModified>("FlushScopesModified")
        .Done({{"kSignals", py::ToPython(std::vector{"scopes-modified", "needs-scan-added"})}});
  }

  // The interface looks at no argument: it says that it is not implemented, also when given None.
  static constexpr bool kImplements = !std::same_as<Cache, CInfoCache>;

  static const py::Ref<CScope>& Given(const py::Ref<CScope>& scope) {
    if (kImplements) scope.For("loc");
    return scope;
  }
  static const Facts& Given(const Facts& info) {
    if (kImplements) Given(info.For("key").key.For("for_scope").for_scope);
    return info;
  }

  static AddResult AddBlockFacts(Cache& cache, const Facts& block_facts, bool allow_write) {
    return cache.Cache::AddBlockFacts(Given(block_facts), allow_write);
  }
  static bool AddList(Cache& cache, const py::Ref<CScope>& scanned_scope, PyObject* scan_name, py::List list,
                      bool allow_write) {
    std::vector<Facts> facts = kImplements ? py::As<std::vector<Facts>>(list.get()) : std::vector<Facts>();
    for (const Facts& info : facts) Given(info);
    String name = kImplements ? py::As<String>(scan_name) : String();
    cache.Cache::AddBlockFactsListForSingleScan(Given(scanned_scope), name, facts, allow_write);
    return true;
  }
  static Facts GetBlockFacts(Cache& cache, const py::Ref<CScope>& scope, bool merge_secondary, py::Set needs_scan_set) {
    if (needs_scan_set.IsNone()) return cache.Cache::GetBlockFacts(Given(scope), merge_secondary);
    py::Assert(!kImplements || py::Length(needs_scan_set) == 0);
    ScanRequests requests;
    Facts facts = cache.Cache::GetBlockFacts(Given(scope), merge_secondary, &requests);
    AddToSet(needs_scan_set, requests);
    return facts;
  }
  static Facts GetPrimaryBlockFacts(Cache& cache, const py::Ref<CScope>& scope) {
    return cache.Cache::GetPrimaryBlockFacts(Given(scope));
  }
  static Py_ssize_t CountBlockFactsRecords(Cache& cache, const py::Ref<CScope>& scope, bool merge_secondary) {
    return cache.Cache::CountBlockFactsRecords(Given(scope), merge_secondary);
  }
  static bool WriteToDatabase(Cache& cache, PyObject* loc_seq, PyObject* max_time) {
    if (!kImplements) return cache.Cache::WriteToDatabase();
    return cache.Cache::WriteToDatabase(py::As<std::optional<std::vector<Location>>>(loc_seq),
                                        py::As<std::optional<double>>(max_time));
  }
  static void FinishedWithScans(Cache& cache, const py::Ref<CScope>& scope, const String& scan_name) {
    cache.Cache::FinishedWithScans(Given(scope), scan_name);
  }
};
