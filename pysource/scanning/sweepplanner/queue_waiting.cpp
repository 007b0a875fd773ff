// Scans that can't make progress wait outside the single queues, so that no idle time is spent on them.
#include "pysource/scanning/sweepplanner/by_name.hpp"
#include "pysource/scanning/sweepplanner/scan_queue.hpp"
#include "pysource/scanning/sweepplanner/statistics.hpp"

using namespace sweep;

void _CScanQueue::Requeue(const ScanItem& item, const char* site) {
  CountQueued(site, item.scan_name(), 1, AddScanScopes({item.scope()}, item.scan_name(), item.priority()));
}

// ---- for the inspection of a remote location

bool _CScanQueue::IsTreeBranchReady(const Location& leaf_loc) {
  return !fAnyAsyncInspectLocation || !Call<"location", "IsAsyncInspectLocation", bool>(leaf_loc) ||
         Ask<"TreeBranchReady", bool>(_fLocationDataCache, leaf_loc, true);
}

void _CScanQueue::_AddItemsWaitingForInspect(const Location& loc, const std::vector<ScanItem>& items) {
  std::optional<InspectionWait> wait = _fWaitingForInspectByLoc.Get(loc);
  if (!wait) _fWaitingForInspectByLoc.Set(loc, wait.emplace(py::SetOf<ScanItem>::New(), std::nullopt));
  for (const ScanItem& item : items) wait->first.Add(item);
}

void _CScanQueue::_SetWholeFileCheckWaitingForInspect(const Location& loc, std::optional<ScanPriority> check_priority) {
  std::optional<InspectionWait> wait = _fWaitingForInspectByLoc.Get(loc);
  _fWaitingForInspectByLoc.Set(loc, {wait ? wait->first : py::SetOf<ScanItem>::New(), check_priority});
}

void _CScanQueue::_MoveScansForLocToWaitingForInspect(const Location& loc, std::optional<ScanPriority> check_priority) {
  PendingScans pending = GetPendingDictForLoc(loc);
  if (!pending) return;
  std::vector<ScanItem> items;
  for (const auto& [scan, priority] : ItemsOf(pending)) items.emplace_back(scan.scope, scan.scan_name, priority);
  if (!check_priority) check_priority = _fWholeFilesToCheck.Get(loc);
  RemoveAllForLocations({loc}, {}, false);
  _AddItemsWaitingForInspect(loc, items);
  _SetWholeFileCheckWaitingForInspect(loc, check_priority);
}

bool _CScanQueue::RemoveWaitingForInspect(const py::SetOf<ScanItem>& waiting, const py::Ref<CScope>& scope,
                                          const String& scan_name, std::optional<ScanPriority> priority) {
  std::vector<ScanItem> unwanted;
  if (priority) unwanted.emplace_back(scope, scan_name, priority);
  else
    for (ScanItem item : waiting)
      if (item.scope().For("name").name == scope->name && item.scan_name() == scan_name) unwanted.push_back(item);
  for (const ScanItem& item : unwanted) waiting.Discard(item);
  if (waiting.empty()) _fWaitingForInspectByLoc.Erase(scope->loc);
  return !unwanted.empty();
}

void _CScanQueue::_CB_TreeBranchesNowReady(py::Object, const py::SetOf<Location>& ready_set) {
  using Group = std::tuple<String, ScanPriority, bool>;  // scan name, priority, and whether the files are checked
  OrderedMap<Group, ScopeList> groups;
  for (const auto& [loc, wait] : ItemsOf(_fWaitingForInspectByLoc)) {
    if (!ready_set.Contains(loc)) continue;
    _fWaitingForInspectByLoc.Erase(loc);
    // Only "locations-added" starts scanning again, so this return must not cancel out with a leaving not yet
    // announced.
    if (!wait.first.empty()) _fPendingLocationsRemoved.Discard(loc);
    for (ScanItem item : wait.first) {
      Group group(item.scan_name(), item.priority().value_or(kBackgroundPriority), wait.second.has_value());
      groups[group].push_back(item.scope());
    }
  }
  for (auto [group, scopes] : groups) {
    const auto& [scan_name, priority, with_check] = group;
    _AddReadyScanScopes(scopes, scan_name, priority, with_check);
  }
}

// ---- for the text of a file

void _CScanQueue::StartWaitingForData(const ScanItem& item) {
  if (_fScanItemsWaitingForData.Contains(item)) return;
  RemoveScan(item.scope(), item.scan_name(), item.priority());
  _fScanItemsWaitingForData.Add(item);
}

void _CScanQueue::FinishedWaitingForData(const ScanItem& item) {
  if (_fScanItemsWaitingForData.Discard(item)) Requeue(item, "requeue-after-data");
}

void _CScanQueue::DropWaitingForData(const ScanItem& item) { _fScanItemsWaitingForData.Discard(item); }

// ---- for the primary scans of other files

void _CScanQueue::AddItemWaitingForPrimaryScan(const ScanItem& item, const py::SetOf<Location>& needed_locs,
                                               double give_up_time) {
  auto [scope, scan_name] = item.request();
  RemoveScan(scope, scan_name, item.priority(), false);
  WaitingKey key(LocOf(scope), scope->name, scan_name);
  _fItemsWaitingForPrimary.Set(key, {item, py::SetOf<Location>::Of(needed_locs), give_up_time});
  for (Location loc : needed_locs) EntryFor(_fWaitingKeysByNeededLoc, loc).Add(key);
}

bool _CScanQueue::WaitsForPrimaryScan(const py::Ref<CScope>& scope, const String& scan_name) const {
  return _fItemsWaitingForPrimary.Contains(WaitingKey(LocOf(scope), scope->name, scan_name));
}

bool _CScanQueue::ReleaseItemsWaitingForPrimaryScan(const LocationList& scanned_locs) {
  if (_fItemsWaitingForPrimary.empty()) return false;
  std::vector<ScanItem> released;
  for (const Location& loc : scanned_locs) {
    py::SetOf<WaitingKey> keys = _fWaitingKeysByNeededLoc.Get(loc);
    _fWaitingKeysByNeededLoc.Erase(loc);
    size_t released_before = released.size();
    for (WaitingKey key : keys) {
      std::optional<HeldScan> held = _fItemsWaitingForPrimary.Get(key);
      if (!held) continue;
      const auto& [item, needed_locs, give_up_time] = *held;
      needed_locs.Discard(loc);
      if (!needed_locs.empty()) continue;
      released.push_back(item);
      _fItemsWaitingForPrimary.Erase(key);
    }
    // Derived facts depend on the order of scanning, which therefore must not come from hashes.
    std::stable_sort(released.begin() + released_before, released.end(),
                     [](const ScanItem& a, const ScanItem& b) { return SortsBefore(a.scope(), b.scope()); });
  }
  return RequeueWaitingItems(released);
}

bool _CScanQueue::ReleaseExpiredItemsWaitingForPrimaryScan(double now) {
  if (_fItemsWaitingForPrimary.empty()) return false;
  std::vector<ScanItem> released;
  for (const auto& [key, held] : ItemsOf(_fItemsWaitingForPrimary)) {
    const auto& [item, needed_locs, give_up_time] = held;
    if (now < give_up_time) continue;
    released.push_back(item);
    DiscardWaitingKey(key, needed_locs);
  }
  return RequeueWaitingItems(released);
}

void _CScanQueue::DiscardItemsWaitingForPrimaryScan(const LocationList& own_locs) {
  if (_fItemsWaitingForPrimary.empty() || own_locs.empty()) return;
  auto unwanted = py::SetOf<Location>::Of(own_locs);
  for (const auto& [key, held] : ItemsOf(_fItemsWaitingForPrimary))
    if (unwanted.Contains(std::get<Location>(key))) DiscardWaitingKey(key, std::get<py::SetOf<Location>>(held));
}

void _CScanQueue::DiscardWaitingKey(const WaitingKey& key, const py::SetOf<Location>& needed_locs) {
  py::Check(PyObject_DelItem(_fItemsWaitingForPrimary.OrNone(), py::ToPython(key).get()));
  for (Location loc : needed_locs) {
    py::SetOf<WaitingKey> keys = _fWaitingKeysByNeededLoc.Get(loc);
    keys.Discard(key);
    if (keys.empty()) _fWaitingKeysByNeededLoc.Erase(loc);
  }
}

bool _CScanQueue::RequeueWaitingItems(const std::vector<ScanItem>& released) {
  for (const ScanItem& item : released) Requeue(item, "requeue-after-primary");
  return !released.empty();
}
