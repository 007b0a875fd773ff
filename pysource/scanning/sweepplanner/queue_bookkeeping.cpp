// Where a scan is queued, how many there are, and the announcement of locations that came and went.
#include "pysource/scanning/sweepplanner/by_name.hpp"
#include "pysource/scanning/sweepplanner/scan_queue.hpp"

using namespace sweep;

py::Ref<_CSingleScanQueue> _CScanQueue::_GetSingleQueue(const String& scan_name, ScanPriority priority) {
  if (!_fScansToOrder) py::NoneIsNotIterable();
  std::optional<Py_ssize_t> order = _fScansToOrder.Get(scan_name);
  if (!order && py::gAssertions) Print(py::Format("Scan without order: %S", scan_name.OrNone()));

  std::pair wanted(priority, order.value_or(0));
  Py_ssize_t place = 0;
  for (py::Ref<_CSingleScanQueue> queue : _fOrderedQueues) {
    std::pair rank(queue.For("fPriority").fPriority, queue->fOrder);
    if (rank == wanted) return queue;
    if (rank > wanted) break;
    ++place;
  }
  auto queue = py::New<_CSingleScanQueue>();
  queue->Init(scan_name, wanted.first, wanted.second);
  ReplaceSlice(_fOrderedQueues, place, place, {queue});
  return queue;
}

// While a location waits for its inspection, every scan of it counts as held.
std::optional<ScanPriority> _CScanQueue::_FindScanPriority(const py::Ref<CScope>& scope, const String& scan_name) {
  if (std::optional<LocationInfo> info = _fPerLocationInfo.Get(LocOf(scope)))
    return info->second.Get({scope, scan_name});
  std::optional<InspectionWait> wait = _fWaitingForInspectByLoc.Get(LocOf(scope));
  if (!wait) return {};
  if (wait->second) return wait->second;
  if (!wait->first.empty()) return (*wait->first.begin()).priority();
  if (py::gAssertions) py::Raise(PyExc_AssertionError, "should not be reached");
  return {};
}

// The scan is listed last, and stands in its single queue by then. So if memory runs out at any step, it still runs and
// leaves, and only the totals are too high.
void _CScanQueue::_AddScanToPerLocationMap(const py::Ref<CScope>& scope, const String& scan_name,
                                           ScanPriority priority) {
  const Location& loc = LocOf(scope);
  std::optional<LocationInfo> info = _fPerLocationInfo.Get(loc);
  const bool is_first = !info;
  if (is_first) {
    info.emplace(CountsBy<String>::New(PyLong_Type), PendingScans::New());
    _UpdatePendingSets(SetOfOne(loc), py::SetOf<Location>::New());
  }
  auto& [counts, pending] = *info;
  if (py::gAssertions) py::Assert(!pending.Contains({scope, scan_name}));

  auto [scans, locations] = _fPerScanNameCounts.Get(scan_name).value_or(Totals());
  ++scans;
  if (!counts.Contains(scan_name)) ++locations;
  py::Assert(scans >= locations);
  _fPerScanNameCounts.Set(scan_name, {scans, locations});
  AddToCount(counts, scan_name, 1);
  pending.Set({scope, scan_name}, priority);
  if (is_first) _fPerLocationInfo.Set(loc, *info);
}

bool _CScanQueue::_RemoveScanFromPerLocationMap(const py::Ref<CScope>& scope, const String& scan_name,
                                                ScanPriority priority) {
  const Location& loc = LocOf(scope);
  std::optional<LocationInfo> info = _fPerLocationInfo.Get(loc);
  if (!info || info->second.Get({scope, scan_name}) != priority) return false;
  auto& [counts, pending] = *info;
  pending.Erase({scope, scan_name});
  if (pending.empty()) {
    _fPerLocationInfo.Erase(loc);
    _UpdatePendingSets({}, SetOfOne(loc));
  }
  bool was_last_of_name = AddToCount(counts, scan_name, -1) == 0;
  if (was_last_of_name) counts.Erase(scan_name);

  std::optional<Totals> totals = _fPerScanNameCounts.Get(scan_name);
  py::Assert(totals.has_value());
  if (!totals) return true;
  Py_ssize_t scans = totals->first - 1, locations = totals->second - was_last_of_name;
  py::Assert(scans == 0 ? locations == 0 : scans >= locations);
  if (scans == 0) _fPerScanNameCounts.Erase(scan_name);
  else _fPerScanNameCounts.Set(scan_name, {scans, locations});
  return true;
}

// ---- questions

bool _CScanQueue::Empty(bool include_waiting) {
  if (!_fPerLocationInfo.empty()) return false;
  return !include_waiting ||
         (_fWaitingForInspectByLoc.empty() && _fScanItemsWaitingForData.empty() && _fItemsWaitingForPrimary.empty());
}

bool _CScanQueue::LocationInQueue(const Location& loc, const String& scan_name) {
  std::optional<LocationInfo> info = _fPerLocationInfo.Get(loc);
  return info && (!scan_name || info->first.Contains(scan_name));
}

_CScanQueue::PendingScans _CScanQueue::GetPendingDictForLoc(const Location& loc) {
  std::optional<LocationInfo> info = _fPerLocationInfo.Get(loc);
  return info ? info->second : PendingScans();
}

Py_ssize_t _CScanQueue::GetFileCount(const String& scan_name, std::optional<ScanPriority> priority) {
  Py_ssize_t count = 0;
  for (py::Ref<_CSingleScanQueue> listed : _fOrderedQueues) {
    const _CSingleScanQueue& queue = listed.For("fPriority");
    if ((!priority || queue.fPriority == priority) && (!scan_name || queue.fScanName == scan_name))
      count += queue.FileCount();
  }
  return count;
}

Py_ssize_t _CScanQueue::GetWaitingCount() {
  return _fWaitingForInspectByLoc.size() + _fScanItemsWaitingForData.size() + _fItemsWaitingForPrimary.size();
}

py::SetOf<Location> _CScanQueue::GetAllLocations() {
  auto locs = py::SetOf<Location>::Of(KeysOf(_fPerLocationInfo));
  for (const Location& loc : KeysOf(_fWaitingForInspectByLoc)) locs.Add(loc);
  return locs;
}

// ---- announcements. They are gathered, so that a burst of changes is one emission of each signal.

void _CScanQueue::_UpdatePendingSets(const py::SetOf<Location>& added, const py::SetOf<Location>& removed) {
  for (Location loc : added)
    if (!_fPendingLocationsRemoved.Discard(loc)) _fPendingLocationsAdded.Add(loc);  // one that is back was never gone
  for (Location loc : removed) _fPendingLocationsRemoved.Add(loc);
  if (_fSignalEmitIdle.IsNone()) _fSignalEmitIdle = Call<"timeout", "idle_add">(BoundMethod<"_SignalEmitIdle">(this));
}

void _CScanQueue::_SignalEmitIdle() {
  auto added = std::exchange(_fPendingLocationsAdded, py::SetOf<Location>::New());
  auto removed = std::exchange(_fPendingLocationsRemoved, py::SetOf<Location>::New());
  _fSignalEmitIdle = {};
  if (!added.empty()) Emit(this, py::Name<"locations-added">(), this, added);
  if (!removed.empty()) Emit(this, py::Name<"locations-removed">(), this, removed);
}
