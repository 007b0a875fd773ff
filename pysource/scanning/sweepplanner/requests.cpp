// The doors through which scans enter and leave the queue.
#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

// What a scan in the background finds stays in the background.
ScanPriority CSweepPlanner::PriorityFor(bool first, MaybePriority priority) const {
  if (priority) return *priority;
  if (fActiveScanItem) return fActiveScanItem.priority().value_or(kBackgroundPriority);
  return first ? kInteractivePriority : kBackgroundPriority;
}

void CSweepPlanner::AddScopesToPrimaryQueue(const ScopeList& scopes, bool first, MaybePriority priority) {
  ScopeList local;
  if (HelperProxy().IsNone()) local = scopes;
  else {
    HelperPairs for_helper;
    for (const py::Ref<CScope>& scope : scopes) {
      if (_CanSendToHelperProcess(LocOf(scope), scope.For("name").name))
        for_helper.emplace_back(scope->loc, scope->name);
      else local.push_back(scope);
    }
    if (!for_helper.empty()) _QueueHelperPairsForFlush(for_helper, first);
    if (local.empty()) return;
  }
  Queue()->AddScanScopes(local, PrimaryScanName(), PriorityFor(first, priority), true);
  _ScheduleIdle();
}

Py_ssize_t CSweepPlanner::AddScopesToSecondaryQueue(const ScopeList& scopes, bool first, MaybePriority priority) {
  ScopeList wanted;
  for (const py::Ref<CScope>& scope : scopes)
    if (WantDerivedInfo(LocOf(scope))) wanted.push_back(scope);
  if (wanted.empty()) return 0;
  Py_ssize_t count = Queue()->AddScanScopes(wanted, DerivedScanName(), PriorityFor(first, priority));
  _ScheduleIdle();
  return count;
}

void CSweepPlanner::AddNeedsScanSetToQueues(const ScanRequests& needed) {
  ScopeList primary, secondary;
  for (const auto& [scope, scan_name] : needed) {
    if (scan_name == PrimaryScanName()) {
      // Of a file that is not being edited the rest will be wanted, too.
      bool alone = scope.For("IsInstance").IsInstance() || !_CacheBufferFor(scope->loc).IsNone();
      primary.push_back(alone ? scope : WildcardScope(scope->loc));
    } else if (scan_name == DerivedScanName()) secondary.push_back(scope);
  }
  if (!secondary.empty()) CountQueued("needs-scan", {}, secondary.size(), AddScopesToSecondaryQueue(secondary));
  if (!primary.empty()) AddScopesToPrimaryQueue(primary);
}

// The info cache found that facts rest on others that have changed.
void CSweepPlanner::_CB_NeedsScanAdded(py::Object, ScanRequests needed, MaybePriority priority) {
  if (destroyed()) return;
  String derived = DerivedScanName();
  for (const ScanRequest& scan : needed)  // one that is under way, or was left, has read what is out of date
    if (scan.scan_name == derived) DropUnfinishedScan(secondary_scope_scanners_, {LocOf(scan.scope), scan.scope->name});
  OrderedMap<String, ScopeList> by_scan_name;
  for (const auto& [scope, scan_name] : HandOverToWholeFileScans(std::move(needed)))
    if (scan_name != derived || WantDerivedInfo(LocOf(scope))) by_scan_name[scan_name].push_back(scope);

  for (auto [scan_name, scopes] : by_scan_name) {
    // However recent, the last scan is out of date. So is that of the whole file, which may be queued and stand for it.
    for (const py::Ref<CScope>& scope : scopes)
      for (const ScopeName& name : {scope->name, WildcardScopeName()})
        _fLastScanCompleted.Get(LocOf(scope)).Erase({name, scan_name});
    Py_ssize_t count = Queue()->AddScanScopes(scopes, scan_name, PriorityFor(true, priority));
    CountQueued("needs-scan-added", scan_name, scopes.size(), count);
  }
  _ScheduleIdle();
}

// A derived scan of a whole file that is under way goes back to the scopes that it has passed. Gives what is left to be
// queued.
ScanRequests CSweepPlanner::HandOverToWholeFileScans(ScanRequests needed) {
  if (secondary_file_scanners_.empty()) return needed;
  Location running_in;
  if (ScanItem item = fActiveScanItem; item && IsWholeFile(item.scope()) && item.scan_name() == DerivedScanName())
    if (AnyScanner scanner = secondary_file_scanners_.Get(running_in = item.loc()))
      needed = Ask<"FilterNeedsScan", ScanRequests>(scanner, needed);

  // A paused scan must be told as well: the queue will take these requests for a part of it.
  for (const auto& [loc, paused] : ItemsOf(secondary_file_scanners_)) {
    if (loc == running_in) continue;
    ScanRequests its_own;
    for (const ScanRequest& scan : needed)
      if (LocOf(scan.scope) == loc && !IsWholeFile(scan.scope)) its_own.Add(scan);
    if (!its_own.empty()) Ask<"FilterNeedsScan">(paused, its_own);
  }
  return needed;
}

void CSweepPlanner::RemoveLocationsFromQueue(const LocationList& to_remove) {
  Queue()->RemoveAllForLocations(to_remove);
}

// ---- is anything still to come?

bool CSweepPlanner::LocationInPrimaryScanQueue(const Location& loc) {
  return Queue()->LocationInQueue(loc, PrimaryScanName());
}

bool CSweepPlanner::LocationInSecondaryScanQueue(const Location& loc) {
  return Queue()->LocationInQueue(loc, DerivedScanName());
}

bool CSweepPlanner::LocationInPrimaryScanQueues(const Location& loc) {
  return Queue()->LocationInQueue(loc, PrimaryScanName()) || _fPrimaryScansInHelper.Contains(loc);
}

bool CSweepPlanner::LocationInScanQueues(const Location& loc) {
  return Queue()->LocationInQueue(loc) || _fLocsQueuedInHelper.Contains(loc) ||
         _fPendingHelperPairsFirst.Contains(loc) || _fPendingHelperPairsLast.Contains(loc);
}

bool CSweepPlanner::QueuesEmpty(bool include_waiting) {
  return _fPendingParseables.empty() && Queue()->Empty(include_waiting) && _fLocsQueuedInHelper.empty();
}
