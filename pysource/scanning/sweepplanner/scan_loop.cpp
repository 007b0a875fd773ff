// One slice of scanning: the next item, whether it may run, who runs it, and what becomes of one that fails.
#include <absl/cleanup/cleanup.h>

#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

constexpr double kMinSecondsBetweenScans = 5.0;
constexpr int kMaxCallersInARow = 20;  // which may call each other in a circle

static auto Described(const ScanItem& item) { return std::tuple(item.loc(), item.scope()->name, item.scan_name()); }

void CSweepPlanner::DoScans(double end_time) {
  if (fWaitingForRemote) return;
  if (!_fAllBasicModuleQueued) _QueueBasicModules(end_time);
  for (double now = GetNowTime(); end_time > now; now = GetNowTime()) {
    if (CheckWholeFiles(end_time)) return Log("Out of time after whole file check");
    ScanItem item = Queue()->First();
    if (!item.scope()) return Log("loc is None in scan_item");
    item = OrItsCaller(item);
    if (RanTooRecently(item, now)) {
      Log("Skipping scan because last scan is too recent: %r", Described(item));
      return Queue()->ScanCompleted(item);
    }
    if (!IsPython(item.loc())) {
      Log("Removing scan because not python: %r", Described(item));
      Queue()->RemoveScan(item.scope(), item.scan_name(), item.priority());
      continue;
    }

    active_loc_ = item.loc();
    ScanState state = _DoSingleScan(item, end_time);
    if (state == kFinishedScanning) BookCompletion(item, now);
    else if (state == kWaitingForScans) active_loc_ = {};
    else return;  // it goes on when the item next comes first
  }
}

// What edits have left to be scanned in visible documents, but no whole files: those would use up a question's time.
// Then the derived scans of the scopes that the question asks for, but for those that wait for a primary scan: run
// again before it, they would end without what it brings. A scan that fails is counted and reported, as in the main
// loop, and the question is answered without it.
void CSweepPlanner::DoUrgentScans(double end_time, const ScopeList& asked_for, bool primary_only) {
  try {
    std::vector<ScanItem> items;  // of one scan name, the primary ones first
    while (!(items = Queue()->GetUrgentScopes()).empty()) {
      if (primary_only && items.front().scan_name() != PrimaryScanName()) return;
      if (!DoInTime(items, end_time)) return;
    }
    for (const py::Ref<CScope>& scope : asked_for)
      if (!Queue()->WaitsForPrimaryScan(scope, DerivedScanName()))
        items.emplace_back(scope, DerivedScanName(), std::nullopt);
    DoInTime(items, end_time);
  } catch (...) {
    py::Error error = CaughtError();
    if (!error.Is(PyExc_Exception)) throw error;
    Report(error);
  }
}

// What a def is passed isn't known while its callers are to be scanned again. Scanned before them, it would forget what
// it sets on its parameters. In the background nobody waits, and another order would change what large packages teach.
ScanItem CSweepPlanner::OrItsCaller(ScanItem item) {
  const String scan_name = item.scan_name();
  if (scan_name != DerivedScanName() || item.priority() > kInteractivePriority) return item;
  for (int i = 0; i < kMaxCallersInARow; ++i) {
    MaybePriority priority;
    const ScopeList callers = InfoCache()->GetAwaitedCallers(item.scope());
    auto caller = std::ranges::find_if(callers, [&](const py::Ref<CScope>& scope) {
      return (priority = Queue()->_FindScanPriority(scope, scan_name)).has_value();
    });
    if (caller == callers.end()) break;
    item = ScanItem(*caller, scan_name, priority);
  }
  return item;
}

// False when there was no time for all.
bool CSweepPlanner::DoInTime(const std::vector<ScanItem>& items, double end_time) {
  for (const ScanItem& wanted : items) {
    ScanItem item;
    do {
      item = OrItsCaller(wanted);
      double now = GetNowTime();
      if (now >= end_time) return false;
      if (RanTooRecently(item, now)) {
        Queue()->ScanCompleted(item);
        continue;
      }
      if (item.scan_name() == PrimaryScanName()) TryToScanNow(item.scope(), std::vector{item.scan_name()}, end_time);
      else if (ScanState state = _DoSingleScan(item, end_time); state == kWaitingForScans) continue;
      else if (state != kFinishedScanning) return false;
      if (OutOfTime(end_time)) return false;
      BookCompletion(item, now);
    } while (item.scope() != wanted.scope());
  }
  return true;
}

bool CSweepPlanner::RanTooRecently(const ScanItem& item, double now) const {
  auto [scope, scan_name] = item.request();
  if (scope->IsInstance()) return false;  // it is built again whenever one more of its methods is known
  ScanTimes times = _fLastScanCompleted.Get(scope->loc);
  std::optional<double> last = times.Get({scope->name, scan_name});
  if (!last || *last <= now - kMinSecondsBetweenScans) return false;
  if (scan_name == PrimaryScanName()) return true;
  // A derived scan that came before the primary one has found no facts, or not all.
  return std::ranges::none_of(std::array{scope->name, WildcardScopeName()}, [&](const ScopeName& name) {
    return times.Get({name, PrimaryScanName()}) >= last;
  });
}

bool CSweepPlanner::IsPython(const Location& loc) {
  if (loc == active_loc_) return true;
  if (Ask<"endswith", bool>(loc.Url(), std::tuple(".py", ".pi", ".pyi"))) return true;
  return Call<"utils", "IsPythonSource", bool>(loc) || !GetAnalysis(loc, true).IsNone();
}

void CSweepPlanner::BookCompletion(const ScanItem& item, double started) {
  auto [scope, scan_name] = item.request();
  Queue()->ScanCompleted(item);
  InfoCache()->Trim();
  EntryFor(_fLastScanCompleted, scope->loc).Set({scope->name, scan_name}, started);
  active_loc_ = {};
  if (scan_name == PrimaryScanName()) _PrimaryScansCompleted(LocationCollection::Only(scope->loc));
  if (scan_name == DerivedScanName()) completed_locs_.Add(scope->loc);
}

ScanState CSweepPlanner::_DoSingleScan(const ScanItem& item, double end_time) {
  std::optional<ScanState> state;
  {
    fActiveScanItem = item;
    absl::Cleanup deactivate = [&] { fActiveScanItem = {}; };
    try {
      if (py::Object hook = kDbgScanHook) py::Call(hook.get(), item);
      state = DispatchScan(item, end_time);
    } catch (...) {
      py::Error error = CaughtError();
      if (!error.Is(PyExc_Exception)) throw error;
      bool give_up = _RecordScanFailure(item);
      scan_failure_counted_ = !give_up;
      if (!give_up) throw error;
      state = kFinishedScanning;
    }
  }
  if (!state) return kFinishedScanning;
  if (*state == kFinishedScanning) {
    InfoCache()->FinishedWithScans(item.scope(), item.scan_name());
    AddToCount(_fScanTripleCompletedCount, item.request(), 1);
  }
  return *state;
}

// Nothing, when nothing can be derived because the builtins are not to be found.
std::optional<ScanState> CSweepPlanner::DispatchScan(const ScanItem& item, double end_time) {
  bool whole_file = IsWholeFile(item.scope());
  if (item.scan_name() == PrimaryScanName()) {
    bool unfinished = whole_file ? DoPrimaryWholeFileScan(item, end_time) : DoPrimarySingleScopeScan(item, end_time);
    return unfinished ? kTimedOut : kFinishedScanning;
  }
  if (Ask<"GetBuiltinLoc">(Attr<"fLocCache">(_fInfoCache)).IsNone()) return {};
  return whole_file ? DoSecondaryWholeFileScan(item, end_time)
                    : DoSecondarySingleScopeScan(item.scope(), end_time, item);
}

bool CSweepPlanner::_RecordScanFailure(const ScanItem& item) {
  Py_ssize_t failures = AddToCount(_fScanFailureCounts, item.request(), 1);
  if (failures < kMaxScanFailures) return false;
  Print(py::Format("Abandoning scan of %R (%S) after %zd failures", item.scope().OrNone(), item.scan_name().OrNone(),
                   failures));
  Ask<"ChangeScansDone">(_fInfoCache, item.loc(), item.scan_name(), true);  // not to be queued until the file changes
  return true;
}
