// Scanning at once, within the time of a question that misses facts. A scan may ask questions itself, so all of this
// can be entered again while it runs.
#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

// Unlike a guard's destructor, `afterwards` may itself raise.
static auto TryFinally(auto body, auto afterwards) {
  decltype(body()) result;
  try {
    result = body();
  } catch (...) {
    afterwards();
    throw;
  }
  afterwards();
  return result;
}

bool CSweepPlanner::TryToScanDictNow(py::Object, py::Object, const ScanRequests& needed, double end_time) {
  if (needed.empty()) return false;
  String primary = PrimaryScanName();
  ScanRequests wanted;
  for (const ScanRequest& scan : needed) {
    if (_fActiveScanNowPairs.Contains(scan)) continue;
    if (scan.scan_name == primary) wanted.Add(scan);
    else CountQueued("scan-now-deferred", {}, 1, AddScopesToSecondaryQueue({scan.scope}));
  }
  if (wanted.empty()) return false;

  // A scan is done by whichever call reaches it first, but given back only by the call that claimed it.
  ScanRequests claimed, scanned;
  for (const ScanRequest& scan : wanted)
    if (!_fPendingScanNowPairs.Contains(scan)) claimed.Add(scan);
  for (const ScanRequest& scan : claimed) _fPendingScanNowPairs.Add(scan);
  auto queue_the_rest = [&] {
    for (const ScanRequest& scan : claimed) _fPendingScanNowPairs.Discard(scan);
    wanted.RemoveIf([&](const ScanRequest& scan) { return scanned.Contains(scan); });
    if (!wanted.empty()) AddNeedsScanSetToQueues(wanted);
  };
  return TryFinally([&] { return ScanClaimedNow(wanted, scanned, end_time); }, queue_the_rest);
}

// False when the time ran out.
bool CSweepPlanner::ScanClaimedNow(const ScanRequests& wanted, ScanRequests& scanned, double end_time) {
  for (const ScanRequest& scan : wanted) {
    if (!_fPendingScanNowPairs.Contains(scan)) continue;
    _fActiveScanNowPairs.Add(scan);
    TryFinally([&] { return TryToScanNow(scan.scope, std::vector{scan.scan_name}, end_time); },
               [&] { _fActiveScanNowPairs.Discard(scan); });
    if (Call<"time", "time", double>() > end_time) return false;
    _fPendingScanNowPairs.Discard(scan);
    scanned.Add(scan);
  }
  return true;
}

py::Object CSweepPlanner::TryToScanNow(const py::Ref<CScope>& scope,
                                       const std::optional<std::vector<String>>& scan_names, double end_time, bool) {
  if (scope.For("loc").IsInstance()) return _TryToScanInstanceScopeNow(scope, end_time);
  auto is_wanted = [&](const String& scan_name) { return !scan_names || std::ranges::count(*scan_names, scan_name); };
  if (is_wanted(PrimaryScanName())) {
    AnyScanner scanner = NewSingleScopePrimaryScanner(scope);
    py::Object no_text =
        TryFinally([&] { return ScanPrimaryNow(scanner, scope, end_time); }, [&] { scanner.destroy(); });
    if (no_text) return no_text;
  }
  if (is_wanted(DerivedScanName())) DoSecondarySingleScopeScan(scope, end_time);
  return {};
}

// Gives something only when there was no text to scan.
py::Object CSweepPlanner::ScanPrimaryNow(const AnyScanner& scanner, const py::Ref<CScope>& scope, double end_time) {
  auto no_text = [](bool file_exists) { return py::ToPython(std::tuple(file_exists, nullptr, nullptr)); };
  ScanState state = RunScanner(scanner, end_time);
  if (Attr<"fFileDoesntExist", bool>(scanner)) {
    Queue()->RemoveScan(scope, PrimaryScanName());
    return no_text(false);
  }
  if (state != kFinishedScanning && state != kScanAbandoned) AddScopesToPrimaryQueue({scope});
  if (state == kWaitingForData) return no_text(true);
  Ask<"SaveToInfoCache">(scanner);
  if (state != kFinishedScanning) return {};
  TakeOverQueuedScan(scanner, scope);
  if (py::Ref<CScope> instance = _InstanceScopeForScanner(scanner, scope)) RebuildInstance(instance, end_time);
  DropInstanceOfFormerClass(Attr<"fInfo", Facts>(scanner));
  return {};
}

// The queued scan of the scope, if there is one, is needless now. What would have followed it is not.
void CSweepPlanner::TakeOverQueuedScan(const AnyScanner& scanner, const py::Ref<CScope>& scope) {
  MaybePriority priority = Queue()->_FindScanPriority(scope, PrimaryScanName());
  if (!priority || !Queue()->RemoveScan(scope, PrimaryScanName())) return;
  DropUnfinishedScan(primary_scope_scanners_, scope);
  QueueAfterScopeScan(scanner, scope, priority);
}
