// Scanning in the idle time of the main loop. A burst is a run of slices up to the one that leaves nothing queued.
#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

constexpr double kSliceSeconds = 0.05, kUncompiledSliceSeconds = 0.1;
constexpr double kSecondsBetweenQueueLogs = 2.0;
constexpr Py_ssize_t kQueueLogLines = 10;
constexpr int kStatusMilliseconds = 1000;

void CSweepPlanner::_ScheduleIdle() {
  if (_fIdleScanSuspendCount != 0 || !_fIdleProcId.IsNone() || !HasPythonPath()) return;
  _fIdleProcId =
      AskWith<"idle_add">(Global<"timeout">(), {{"priority", fIdlePriority}}, BoundMethod<"_CB_DoIdleAnalysis">(this));
  Emit(this, py::Name<"scheduled">());
}

void CSweepPlanner::_CancelIdle() {
  _ResumeGc();
  if (_fIdleProcId.IsNone()) return;
  RemoveIdle(_fIdleProcId);
  Emit(this, py::Name<"end">());
}

void CSweepPlanner::SuspendIdleScans() {
  ++_fIdleScanSuspendCount;
  _CancelIdle();
}

void CSweepPlanner::ResumeIdleScans() {
  if (--_fIdleScanSuspendCount == 0 && !QueuesEmpty(false)) _ScheduleIdle();
}

static double SliceSeconds() {
  if (!py::gAssertions) return kSliceSeconds;
  bool compiled = Ask<"endswith", bool>(Attr<"__file__">(Global<"deducecore">()), std::pair(".so", ".pyd"));
  return compiled ? kSliceSeconds : kUncompiledSliceSeconds;
}

std::optional<bool> CSweepPlanner::_CB_DoIdleAnalysis() {
  double length = SliceSeconds();
  Log("Entering _CB_DoIdleAnalysis()");
  if (is_quitting_) {
    _ResumeGc();
    Log("Returning False from _CB_DoIdleAnalysis because Vexa in quitting");
    return false;
  }
  scan_failure_counted_ = false;
  try {
    return RunSlice(length);
  } catch (...) {
    py::Error error = CaughtError();
    _fIdleProcId = {};
    _ResumeGc();
    Log("Exception raised in _CB_DoIdleAnalysis(); implicitly returning None");
    Report(error);
    // A scan that keeps failing is given up, so the others can go on. Any other failure might come back for ever.
    if (scan_failure_counted_ && !destroyed()) _ScheduleIdle();
    if (py::gAssertions) throw error;
    return {};
  }
}

bool CSweepPlanner::RunSlice(double length) {
  if (status_timeout_.IsNone()) EnsureStatusTimeout();
  double now = GetNowTime();
  if (_fActiveIdleStart < 0) _fActiveIdleStart = _fLastLogQueue = now;
  else if (_fLastLogQueue >= 0 && now > _fLastLogQueue + kSecondsBetweenQueueLogs) {
    LogQueue();
    _fLastLogQueue = now;
  }

  _SuppressGc();
  _MaybePeriodicGcCollect();  // within the slice, which it may use up
  DoScans(now + length);
  if (QueuesEmpty(true)) {  // nobody is left who would tell them more
    ScanRequests denied;
    for (const py::Ref<CScope>& scope : _fDerivedRefinementPolicy.For("TakeDenied").TakeDenied())
      denied.Add({scope, DerivedScanName()});
    if (!denied.empty()) _CB_NeedsScanAdded(_fInfoCache, std::move(denied), kBackgroundPriority);
  }
  if (!Queue()->Empty(false)) {
    Log("Returning True from _CB_DoIdleAnalysis() because scan queue is not empty");
    return true;
  }

  _fIdleProcId = {};
  _ResumeGc();
  if (QueuesEmpty(true)) {
    Emit(this, py::Name<"end">());
    _fActiveIdleStart = -1.0;
  }
  InfoCache()->ScheduleWriteToDatabase();
  Log("Returning False from _CB_DoIdleAnalysis() because scan queue is empty (not including waiting)");
  LogQueue();
  return false;
}

void CSweepPlanner::LogQueue() {
  if (fLog.For("fOutputFile").fOutputFile) Queue()->PrintScanQueues(fLog, kQueueLogLines);
}

// ---- the collector. It would run in the middle of scans, so during a burst it runs only between slices.

static double kGcCollectIntervalDuringScans = 10.0;  // 0 or less: never

double SetGcCollectIntervalDuringScans(double seconds) { return std::exchange(kGcCollectIntervalDuringScans, seconds); }

void CSweepPlanner::_SuppressGc() {
  if (!kSuppressGcDuringScans || _fGcSuppressed || !Call<"gc", "isenabled", bool>()) return;
  Call<"gc", "disable">();
  _fGcSuppressed = true;
  _fLastGcCollect = GetNowTime();
}

void CSweepPlanner::_MaybePeriodicGcCollect() {
  if (!_fGcSuppressed || kGcCollectIntervalDuringScans <= 0) return;
  double start = GetNowTime();
  if (start - _fLastGcCollect < kGcCollectIntervalDuringScans) return;
  Call<"gc", "collect">(1);  // not the large old generation
  _fLastGcCollect = GetNowTime();
  double seconds = _fLastGcCollect - start;
  Log("Periodic in-burst gc.collect(1) took %.3fs", seconds);
  if (!kDbgRefineStats) return;
  AddToStatistic(kDbgRefineStats, "gc-collects", 1);
  AddToStatistic(kDbgRefineStats, "gc-collect-secs", seconds);
}

void CSweepPlanner::_ResumeGc() {
  if (!std::exchange(_fGcSuppressed, false)) return;
  Call<"gc", "collect">(0);  // now, and not at the first allocation of whatever the user does next
  Call<"gc", "enable">();
}

// ---- how much is left

py::Object CSweepPlanner::GetStatus() {
  py::Ref<_CScanQueue> queue = Queue();
  std::vector<py::Object> busy;
  for (py::Ref<_CSingleScanQueue> single : queue->_fOrderedQueues)
    if (Py_ssize_t files = single.For("fOrderedDict").FileCount())
      busy.push_back(Ask<"CSingleQueueStatus">(gModule, single->fScanName, single->fPriority, files));
  return Ask<"CScanStatus">(gModule, busy, queue->GetWaitingCount());
}

bool CSweepPlanner::_CB_UpdateStatus() {
  Emit(this, py::Name<"scan-status-update">(), this, GetStatus());
  if (!QueuesEmpty(false)) return true;
  status_timeout_ = {};
  return false;
}

void CSweepPlanner::EnsureStatusTimeout() {
  if (QueuesEmpty(false) || !status_timeout_.IsNone()) return;
  status_timeout_ =
      Call<"timeout", "timeout_add_while_alive">(kStatusMilliseconds, BoundMethod<"_CB_UpdateStatus">(this), this);
}
