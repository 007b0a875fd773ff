// When a scan leaves the queue to wait, and when it comes back.
#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

// ---- for the text of its file: until the scanner's state changes

static void TraceWait(const AnyScanner& scanner, const ScanItem& item, Py_ssize_t scanners_waiting) {
  Location loc = item.loc();
  py::Object location = Global<"location">();
  auto is_a = [&](const py::Object& cls) { return py::IsInstance(loc.OrNone(), cls.get()) ? "True" : "False"; };
  Print(
      py::Format("sweepplan: WAIT scanner=%S loc=%S scope=%R scan=%R remote=%s mapped=%s async_inspect=%S ready=%S "
                 "scanners_waiting=%zd",
                 Attr<"__name__">(Attr<"__class__">(scanner)).get(), Attr<"fUrl">(loc).get(),
                 item.scope()->name.OrNone(), item.scan_name().OrNone(), is_a(Attr<"CRemoteFileLocation">(location)),
                 is_a(Attr<"CMappedFileLocation">(location)), Ask<"IsAsyncInspectLocation">(location, loc).get(),
                 Ask<"IsReady">(loc).get(), scanners_waiting));
}

// However often a stuck scanner is tried, it has one connection and one item for each scan.
void CSweepPlanner::_WaitForScannerToBeReady(const AnyScanner& scanner, const ScanItem& item) {
  ScanRequest scan = item.request();
  auto waiters = _fScannerWaiters.Get(scanner);
  if (!waiters) {
    py::Object release = BoundMethod<"_CSweepPlanner__ReleaseScannerWaiters">(this);
    waiters.emplace(ParkedItems::New(), Ask<"connect_while_alive">(scanner, "scan-state-changed", release, this));
    _fScannerWaiters.Set(scanner, *waiters);
    if (_gMemTraceEnabled) TraceWait(scanner, item, _fScannerWaiters.size());
  }
  const ParkedItems& parked = waiters->first;
  if (ScanItem earlier = parked.Get(scan); earlier && earlier.get() != item.get()) Queue()->DropWaitingForData(earlier);
  parked.Set(scan, item);
  Queue()->StartWaitingForData(item);
}

void CSweepPlanner::ReleaseScannerWaiters(const AnyScanner& scanner) {
  auto waiters = _fScannerWaiters.Get(scanner);
  if (!waiters) return;
  _fScannerWaiters.Erase(scanner);
  const auto& [parked, connection] = *waiters;
  for (auto [scan, item] : parked) Queue()->FinishedWaitingForData(item);
  if (!connection.IsNone()) Ask<"disconnect">(scanner, connection);
  _ScheduleIdle();
}

// ---- for the primary scans of other files: until they have run, here or in the helper, or it gives up

bool CSweepPlanner::_WaitForPrimaryScans(const ScanItem& item, const py::SetOf<Location>& needed_locs) {
  auto pending = py::SetOf<Location>::New();
  for (Location loc : needed_locs)
    if (LocationInPrimaryScanQueues(loc)) pending.Add(loc);
  if (pending.empty()) return false;
  Queue()->AddItemWaitingForPrimaryScan(item, pending, GetNowTime() + kMaxWaitForPrimaryScanSeconds);
  _EnsureWaitingForPrimaryTimeout();
  return true;
}

void CSweepPlanner::_PrimaryScansCompleted(const LocationCollection& locs) {
  LocationList list = locs.List();
  if (list.empty()) return;
  if (Queue()->ReleaseItemsWaitingForPrimaryScan(list)) _ScheduleIdle();
  Emit(this, py::Name<"primary-scans-completed">(), this, locs.AsFrozenSet());
}

// One timeout serves all held scans. It fires just after the first of them has given up.
void CSweepPlanner::_EnsureWaitingForPrimaryTimeout() {
  if (!_fWaitingForPrimaryTimeout.IsNone()) return;
  constexpr int kMilliseconds = int(kMaxWaitForPrimaryScanSeconds * 1000) + 1;
  _fWaitingForPrimaryTimeout =
      Call<"timeout", "timeout_add">(kMilliseconds, BoundMethod<"_CB_ReleaseExpiredWaitersForPrimaryScans">(this));
}

bool CSweepPlanner::_CB_ReleaseExpiredWaitersForPrimaryScans() {
  _fWaitingForPrimaryTimeout = {};
  if (Queue()->ReleaseExpiredItemsWaitingForPrimaryScan(GetNowTime())) _ScheduleIdle();
  if (!Queue()->_fItemsWaitingForPrimary.empty()) _EnsureWaitingForPrimaryTimeout();
  return false;
}
