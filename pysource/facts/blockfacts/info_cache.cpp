// The interface implements nothing.
#include "pysource/facts/blockfacts/info_cache.hpp"

[[noreturn]] static void NotImplemented() { py::Raise(PyExc_NotImplementedError); }

void CInfoCache::Init() { CDestroyable::Init(py::GetAttr(self(), py::Name<"kSignals">()).get()); }

double CInfoCache::GetDiskMTime(const Location&) { NotImplemented(); }
AddResult CInfoCache::AddBlockFacts(const Facts&, bool) { NotImplemented(); }
void CInfoCache::AddBlockFactsListForSingleScan(const py::Ref<CScope>&, const String&, const std::vector<Facts>&,
                                                bool) {
  NotImplemented();
}
std::optional<double> CInfoCache::GetDiskModTimeUsed(const Location&, bool) { NotImplemented(); }
Facts CInfoCache::GetBlockFacts(const py::Ref<CScope>&, bool, ScanRequests*) { NotImplemented(); }
Facts CInfoCache::GetPrimaryBlockFacts(const py::Ref<CScope>&) { NotImplemented(); }
Py_ssize_t CInfoCache::CountBlockFactsRecords(const py::Ref<CScope>&, bool) { NotImplemented(); }
void CInfoCache::SetDerivedRefinementMarkPolicy(const py::Ref<CDerivedRefinementPolicy>&) { NotImplemented(); }
bool CInfoCache::WriteToDatabase(const std::optional<std::vector<Location>>&, std::optional<double>) {
  NotImplemented();
}
void CInfoCache::ScheduleWriteToDatabase() { NotImplemented(); }
void CInfoCache::FinishedWithScans(const py::Ref<CScope>&, const String&) { NotImplemented(); }
void CInfoCache::Trim() { NotImplemented(); }
void CInfoCache::BeginDeferScopesModified() { NotImplemented(); }
void CInfoCache::FlushScopesModified() { NotImplemented(); }

DeferredScopesModified::~DeferredScopesModified() {
  if (py::Guard(-1, [&] { return cache_->FlushScopesModified(), 0; }) < 0) PyErr_WriteUnraisable(cache_.get());
}
