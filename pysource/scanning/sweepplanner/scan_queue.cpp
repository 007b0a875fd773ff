// The life of the scan queue, and how scans enter and leave it.
#include "pysource/scanning/sweepplanner/scan_queue.hpp"

#include "pysource/scanning/sweepplanner/by_name.hpp"

using namespace sweep;

void _CScanQueue::Init(py::Object location_data_cache) {
  CDestroyable::Init({"locations-added", "locations-removed"});
  Renew(_fScansToOrder, _fOrderedQueues, _fPerLocationInfo, _fPerScanNameCounts, _fPendingLocationsAdded,
        _fPendingLocationsRemoved, _fVisibleDocLocs, _fWaitingForInspectByLoc, _fItemsWaitingForPrimary,
        _fWaitingKeysByNeededLoc, _fScanItemsWaitingForData, _fWholeFilesToCheck);
  _fCompletedCount = CountsBy<ScanItem>::New(PyLong_Type);
  fAnyAsyncInspectLocation = false;
  _fSignalEmitIdle = {};
  _fActiveDocLoc = {};
  _fLocationDataCache = location_data_cache;

  auto listen = [&](const char* signal, const py::Object& handler) {
    Ask<"connect_while_alive">(location_data_cache, signal, handler, this);
  };
  listen("now-tree-branch-ready", BoundMethod<"_CB_TreeBranchesNowReady">(this));
  listen("inspect-failed", BoundMethod<"_CB_InspectFailed">(this));
  listen("cleared", BoundMethod<"_CB_LocReadyCleared">(this));
}

void _CScanQueue::SetScansToOrder(py::Object scans_to_order) {
  _fScansToOrder = py::As<decltype(_fScansToOrder)>(scans_to_order);
}

// Items that wait for data stay: their scanners still release them.
void _CScanQueue::Clear() {
  _fItemsWaitingForPrimary.Clear();
  _fWaitingKeysByNeededLoc.Clear();
  auto removed = py::SetOf<Location>::Of(KeysOf(_fPerLocationInfo));
  for (py::Ref<_CSingleScanQueue> queue : _fOrderedQueues) queue.For("destroy").destroy();
  Renew(_fOrderedQueues);
  _fPerLocationInfo.Clear();
  _fPerScanNameCounts.Clear();
  _fWaitingForInspectByLoc.Clear();
  _fCompletedCount.Clear();
  _fWholeFilesToCheck.Clear();
  _UpdatePendingSets({}, removed);
  fAnyAsyncInspectLocation = false;
}

void _CScanQueue::_destroy_impl() {
  Clear();
  if (!_fSignalEmitIdle.IsNone()) Call<"timeout", "idle_remove">(_fSignalEmitIdle);
}

// ---- adding

Py_ssize_t _CScanQueue::AddScanScopes(const ScopeList& scopes, const String& scan_name,
                                      std::optional<ScanPriority> wanted_priority, bool add_to_check) {
  ScanPriority priority = wanted_priority.value_or(kBackgroundPriority);
  ScopeList ready;
  for (const py::Ref<CScope>& scope : scopes) {
    const Location& loc = LocOf(scope);
    if (!fAnyAsyncInspectLocation) fAnyAsyncInspectLocation = Call<"location", "IsAsyncInspectLocation", bool>(loc);
    if (IsTreeBranchReady(loc)) {
      ready.push_back(scope);
      continue;
    }
    _AddItemsWaitingForInspect(loc, {ScanItem(scope, scan_name, priority)});
    if (add_to_check) _SetWholeFileCheckWaitingForInspect(loc, priority);
  }
  return ready.empty() ? 0 : _AddReadyScanScopes(ready, scan_name, priority, add_to_check);
}

Py_ssize_t _CScanQueue::_AddReadyScanScopes(const ScopeList& scopes, const String& scan_name, ScanPriority priority,
                                            bool add_to_check) {
  py::Ref<_CSingleScanQueue> queue = _GetSingleQueue(scan_name, priority);
  Py_ssize_t count = 0;
  for (const py::Ref<CScope>& scope : scopes) {
    std::optional<ScanPriority> existing = _FindScanPriority(scope, scan_name);
    if (existing && *existing <= priority) continue;
    const bool is_placed =
        !IsCoveredByWholeFile(scope, scan_name, priority) && Place(scope, scan_name, queue.For("fOrderedDict"));
    if (existing) RemoveScan(scope, scan_name, existing);
    if (!is_placed) continue;
    ++count;
    _AddScanToPerLocationMap(scope, scan_name, priority);
    if (add_to_check) _fWholeFilesToCheck.Set(LocOf(scope), priority);
  }
  return count;
}

bool _CScanQueue::IsCoveredByWholeFile(const py::Ref<CScope>& scope, const String& scan_name, ScanPriority priority) {
  if (IsWholeFile(scope)) return false;
  std::optional<ScanPriority> whole = _FindScanPriority(WildcardScope(LocOf(scope)), scan_name);
  return whole && *whole <= priority;
}

// False when the single queue has no need of the scope.
bool _CScanQueue::Place(const py::Ref<CScope>& scope, const String& scan_name, _CSingleScanQueue& queue) {
  const Location& loc = LocOf(scope);
  bool visible = _fVisibleDocLocs.Contains(loc);
  QueuedScopes queued = queue.ScopesOf(loc, visible);
  if (!queued) queue.Put(loc, QueuedScopes::Only(scope), visible);
  else if (queued.HoldsWholeFile()) return false;
  else if (IsWholeFile(scope)) ReplaceByWholeFile(queued, scope, scan_name, queue.fPriority);
  else return queued.Insert(scope);
  return true;
}

void _CScanQueue::ReplaceByWholeFile(const QueuedScopes& scopes, const py::Ref<CScope>& whole_file,
                                     const String& scan_name, ScanPriority priority) {
  for (py::Ref<CScope> scope : scopes) _RemoveScanFromPerLocationMap(scope, scan_name, priority);
  ReplaceSlice(scopes, 0, scopes.size(), {whole_file});
}

// ---- taking

ScanItem _CScanQueue::First() {
  for (;;)
    if (ScanItem item = _FirstOrNone()) return item;
}

ScanItem _CScanQueue::_FirstOrNone() {
  for (py::Ref<_CSingleScanQueue> queue : _fOrderedQueues) {
    if (queue.For("fOrderedDict").FileCount() == 0) continue;
    Location loc = queue->Front();
    if (IsTreeBranchReady(loc)) return ScanItem(queue->ScopesOf(loc, false)[0], queue->fScanName, queue->fPriority);
    _MoveScansForLocToWaitingForInspect(loc);
    py::Assert(queue->Front() != loc);
    return {};
  }
  return ScanItem::Nothing();
}

std::vector<ScanItem> _CScanQueue::GetUrgentScopes() const {
  std::vector<ScanItem> items;
  for (py::Ref<_CSingleScanQueue> queue : _fOrderedQueues) {
    if (queue.For("fPriority").fPriority > kInteractivePriority || !items.empty()) break;
    for (const Location& loc : SortedItemsOf(_fVisibleDocLocs))
      if (QueuedScopes scopes = queue->ScopesOf(loc, false); scopes && !scopes.HoldsWholeFile())
        for (py::Ref<CScope> scope : scopes) items.emplace_back(scope, queue->fScanName, queue->fPriority);
  }
  return items;
}

std::optional<_CScanQueue::FilesToCheck> _CScanQueue::PopWholeFilesToCheck(Py_ssize_t max_files) {
  if (_fWholeFilesToCheck.empty()) return {};
  FilesToCheck batch;
  while (std::ssize(batch) <= max_files && !_fWholeFilesToCheck.empty())
    batch.push_back(Ask<"popitem", FilesToCheck::value_type>(_fWholeFilesToCheck));
  if (!fAnyAsyncInspectLocation) return batch;

  FilesToCheck ready;
  for (const auto& [loc, priority] : batch) {
    if (IsTreeBranchReady(loc)) ready.emplace_back(loc, priority);
    else _MoveScansForLocToWaitingForInspect(loc, priority);
  }
  return ready;
}

// ---- completing and removing

void _CScanQueue::ScanCompleted(const ScanItem& item) {
  auto [scope, scan_name] = item.request();
  AddToCount(_fCompletedCount, ScanItem(scope, scan_name, {}), 1);
  RemoveScan(scope, scan_name, item.priority());
}

Py_ssize_t _CScanQueue::GetScanCount(const ScanItem& item) {
  auto count_of = [&](const py::Ref<CScope>& scope) {
    return _fCompletedCount.Get(ScanItem(scope, item.scan_name(), {})).value_or(0);
  };
  return count_of(item.scope()) + (IsWholeFile(item.scope()) ? 0 : count_of(WildcardScope(item.loc())));
}

bool _CScanQueue::RemoveScan(const py::Ref<CScope>& scope, const String& scan_name,
                             std::optional<ScanPriority> priority, bool remove_waiting) {
  const Location& loc = LocOf(scope);
  if (std::optional<InspectionWait> wait = _fWaitingForInspectByLoc.Get(loc); wait && remove_waiting)
    return RemoveWaitingForInspect(wait->first, scope, scan_name, priority);

  if (!priority) priority = _FindScanPriority(scope, scan_name);
  if (!priority) return false;
  const bool was_listed = _RemoveScanFromPerLocationMap(scope, scan_name, *priority);
  py::Ref<_CSingleScanQueue> queue = _GetSingleQueue(scan_name, *priority);
  // Scanning goes on with the same file. Unlisted is what was queued, or left, when memory ran out.
  QueuedScopes queued = queue.For("fOrderedDict").ScopesOf(loc, was_listed);
  if (!queued || !queued.Take(scope->name)) return false;
  if (queued.empty()) queue->Take(loc);
  return true;
}

void _CScanQueue::RemoveAllForLocations(const LocationList& locs, const py::SetOf<String>& scan_name_set,
                                        bool remove_waiting) {
  for (const Location& loc : locs) {
    bool any_stays = false;
    if (std::optional<LocationInfo> info = _fPerLocationInfo.Get(loc))
      for (const auto& [scan, priority] : ItemsOf(info->second)) {
        if (scan_name_set && !scan_name_set.Contains(scan.scan_name)) any_stays = true;
        else RemoveScan(scan.scope, scan.scan_name, priority, remove_waiting);
      }
    if (remove_waiting && !any_stays) _fWaitingForInspectByLoc.Erase(loc);
  }
  if (remove_waiting) DiscardItemsWaitingForPrimaryScan(locs);
}
