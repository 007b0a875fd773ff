// The scan coordinator: it decides what is scanned when. Requests go into a queue (scan_queue.hpp), which an idle
// callback of the IDE's main loop works off in short slices; what a question needs at once is scanned on demand.
//
// The IDE and the inference engine call it from Python. Whatever it calls may emit signals whose handlers change the
// queue and the tables here, so nothing holds a place in one of them across a call.
#pragma once

#include "pysource/scanning/blockreader/scanner.hpp"
#include "pysource/scanning/sweepplanner/by_name.hpp"
#include "pysource/scanning/sweepplanner/refinement_policy.hpp"
#include "pysource/scanning/sweepplanner/scan_queue.hpp"

inline constexpr double kMaxWaitForPrimaryScanSeconds = 60.0;
inline constexpr Py_ssize_t kMaxScanFailures = 3;
inline constexpr Py_ssize_t kParseableCheckBatch = 1000;
inline constexpr double kParseableCheckSlice = 0.03;  // seconds
inline constexpr bool kSuppressGcDuringScans = true;

// A scanner of any of the four kinds. Their classes are taken from `blockreader` by name, and may have been replaced.
class AnyScanner : public py::Handle {
 public:
  using Handle::Handle;
  void destroy() const { sweep::Ask<"destroy">(*this); }
};

// When a file last changed, as the IDE tells it. Times are only ever compared for equality.
class ModTime : public py::Handle {
 public:
  using Handle::Handle;
  friend bool operator==(const ModTime& a, const ModTime& b) { return py::Equal(a.OrNone(), b.OrNone()); }
};
using ModTimes = py::DictOf<Location, ModTime>;

// Any collection of locations, handed on as it came.
class LocationCollection : public py::Handle {
 public:
  using Handle::Handle;
  static LocationCollection Only(const Location& loc) { return LocationCollection(py::ToPython(LocationList{loc})); }
  bool Contains(const Location& loc) const { return py::Check(PySequence_Contains(OrNone(), loc.OrNone())); }
  LocationList List() const { return py::As<LocationList>(*this); }
  py::Object AsFrozenSet() const { return py::Call(reinterpret_cast<PyObject*>(&PyFrozenSet_Type), *this); }
};

class CSweepPlanner : public CDestroyable {
 public:
  using MaybePriority = std::optional<ScanPriority>;
  using ScanTimes = py::DictOf<std::pair<ScopeName, String>, double>;  // by scope name and scan name
  using ParkedItems = py::DictOf<ScanRequest, ScanItem>;
  using HelperPairs = std::vector<std::pair<Location, String>>;  // scopes as another process can take them

  // ---- the IDE
  py::Object fAnaMgr, fPrefMgr;
  py::Object fCacheMgr;  // the helper process has none
  py::Object fSingletons;
  py::Ref<CInfoCache> _fInfoCache;
  py::Object _fDeduceCore;
  py::Ref<CLogger> fLog;

  // ---- what is to be done
  py::Ref<_CScanQueue> _fScanQueue;
  py::ListOf<std::pair<py::ListOf<Location>, MaybePriority>> _fPendingParseables;  // files that may be Python source
  bool _fAllBasicModuleQueued = false;
  bool _fAnalyzeFoundImports = false;
  py::SetOf<Location> _fRemoteLocationsReady;

  // ---- what is being done. A scanner lives from the first slice of its scan to the last.
  ScanItem fActiveScanItem;  // only while its scan runs
  Location active_loc_;      // also between the slices of a scan
  py::DictOf<Location, AnyScanner> primary_file_scanners_, secondary_file_scanners_;
  py::DictOf<py::Ref<CScope>, AnyScanner> primary_scope_scanners_;
  py::DictOf<std::pair<Location, ScopeName>, AnyScanner> secondary_scope_scanners_;
  py::DictOf<AnyScanner, std::pair<ParkedItems, py::Object>> _fScannerWaiters;  // with the connection that frees them
  py::SetOf<ScanRequest> _fActiveScanNowPairs;                                  // being scanned on demand
  py::SetOf<ScanRequest> _fPendingScanNowPairs;                                 // about to be

  // ---- what was done
  DefaultDictOf<Location, py::SetOf<ScopeName>> _fIncompleteScansByLoc;  // the primary scanners keep these sets
  ModTimes _fMTimeAtLastWholeFileCheck;
  py::DictOf<Location, ScanTimes> _fLastScanCompleted;
  py::SetOf<Location> completed_locs_;  // whose derived scan has finished
  py::DictOf<ScanRequest, Py_ssize_t> _fScanFailureCounts, _fCompletedScanCount;
  CountsBy<ScanRequest> _fScanTripleCompletedCount;
  py::Ref<_CDerivedRefinementPolicy> _fDerivedRefinementPolicy;

  // ---- the main loop. The scheduler's tags are empty while no callback is installed.
  py::Object _fIdleProcId, _fPendingParseablesIdle, _fHelperFlushIdleTag, status_timeout_, _fWaitingForPrimaryTimeout;
  int32_t fIdlePriority = 0;
  Py_ssize_t _fIdleScanSuspendCount = 0;
  bool is_quitting_ = false;
  bool fWaitingForRemote = false;
  bool _fGcSuppressed = false;  // by this coordinator, which therefore switches collection on again
  double _fActiveIdleStart = 0, _fLastLogQueue = 0, _fLastGcCollect = 0;

  // ---- the helper process
  py::SetOf<Location> _fLocsQueuedInHelper, _fPrimaryScansInHelper;
  py::DictOf<Location, String> _fPendingHelperPairsFirst, _fPendingHelperPairsLast;  // not yet sent
  py::Object _fHelperCallbackObjConnected;

  PY_COLLECTED(CDestroyable, fAnaMgr, fPrefMgr, fCacheMgr, _fInfoCache, _fDeduceCore, fLog, _fScanQueue,
               _fPendingParseables, _fRemoteLocationsReady, fActiveScanItem, active_loc_, primary_file_scanners_,
               secondary_file_scanners_, primary_scope_scanners_, secondary_scope_scanners_, _fScannerWaiters,
               _fActiveScanNowPairs, _fPendingScanNowPairs, _fIncompleteScansByLoc, _fMTimeAtLastWholeFileCheck,
               _fLastScanCompleted, completed_locs_, _fScanFailureCounts, _fCompletedScanCount,
               _fScanTripleCompletedCount, _fDerivedRefinementPolicy, _fIdleProcId, _fPendingParseablesIdle,
               _fHelperFlushIdleTag, status_timeout_, _fWaitingForPrimaryTimeout, _fLocsQueuedInHelper,
               _fPrimaryScansInHelper, _fPendingHelperPairsFirst, _fPendingHelperPairsLast,
               _fHelperCallbackObjConnected)
  template <class T>
  struct FromPython;
  static void Register(py::Module& m);

  // ---- lifecycle.cpp
  void Init(int32_t idle_priority, py::Object ana_mgr);
  virtual void Quitting() { is_quitting_ = true; }
  virtual void FlushQueue();  // drops all work
  void _destroy_impl();

  // ---- requests.cpp. Without a priority a request has that of the scan that makes it, else `first` chooses.
  virtual void AddScopesToPrimaryQueue(const ScopeList& scopes, bool first = true, MaybePriority priority = {});
  virtual Py_ssize_t AddScopesToSecondaryQueue(const ScopeList& scopes, bool first = true, MaybePriority priority = {});
  virtual void AddNeedsScanSetToQueues(const ScanRequests& needed);  // what a question found missing
  void _CB_NeedsScanAdded(py::Object info_cache, ScanRequests needed, MaybePriority priority);
  void _CB_QueueLocationsAdded(py::Object, py::Object) { _ScheduleIdle(); }
  virtual void RemoveLocationsFromQueue(const LocationList& to_remove);
  virtual bool LocationInPrimaryScanQueue(const Location& loc);
  virtual bool LocationInSecondaryScanQueue(const Location& loc);
  virtual bool LocationInPrimaryScanQueues(const Location& loc);  // these two count the helper's queue, too
  virtual bool LocationInScanQueues(const Location& loc);
  virtual bool QueuesEmpty(bool include_waiting = true);

  // ---- parseables.cpp, imports.cpp: whole files
  virtual void AddParseablesToQueue(const LocationList& locs, MaybePriority priority);
  virtual void _AddParseablesNow(const LocationList& locs, MaybePriority priority);
  bool _CB_ResolvePendingParseables();
  virtual void _QueueBasicModules(double end_time);
  virtual void AddImportEquivsToQueue(const std::vector<InfoBytes>& imported_equivs, const Location& dirloc,
                                      MaybePriority priority);

  // ---- idle.cpp: the callbacks of the main loop
  virtual void _ScheduleIdle();
  virtual void _CancelIdle();
  virtual void SuspendIdleScans();
  virtual void ResumeIdleScans();
  std::optional<bool> _CB_DoIdleAnalysis();  // whether to be called again
  virtual void _SuppressGc();
  virtual void _MaybePeriodicGcCollect();
  virtual void _ResumeGc();
  virtual py::Object GetStatus();  // a CScanStatus
  bool _CB_UpdateStatus();
  virtual void EnsureStatusTimeout();

  // ---- scan_loop.cpp
  virtual void DoScans(double end_time);
  void DoUrgentScans(double end_time, const ScopeList& asked_for, bool primary_only);  // for a question
  virtual ScanState _DoSingleScan(const ScanItem& item, double end_time);
  virtual bool _RecordScanFailure(const ScanItem& item);  // true: the scan is given up

  // ---- whole_file_check.cpp: files that are known already are not scanned again
  virtual bool CheckWholeFiles(double end_time);  // true when the time ran out
  virtual ModTimes GetModtimeDict(const LocationList& locs);
  void GetModtimes(const LocationCollection& locs, py::Object completion_cb, py::Object force);

  // ---- scan_steps.cpp: one slice of one scan. The primary ones tell whether work is left.
  virtual bool DoPrimaryWholeFileScan(const ScanItem& item, double end_time);
  virtual bool DoPrimarySingleScopeScan(const ScanItem& item, double end_time);
  virtual ScanState DoSecondaryWholeFileScan(const ScanItem& item, double end_time);
  virtual ScanState DoSecondarySingleScopeScan(const py::Ref<CScope>& scope, double end_time,
                                               const ScanItem& item = {});
  virtual py::Ref<CScope> _InstanceScopeForScanner(const AnyScanner& scanner, const py::Ref<CScope>& scope);

  // ---- waiters.cpp: scans that wait for their file's text, or for the primary scans of other files
  virtual void _WaitForScannerToBeReady(const AnyScanner& scanner, const ScanItem& item);
  virtual void ReleaseScannerWaiters(const AnyScanner& scanner);
  virtual bool _WaitForPrimaryScans(const ScanItem& item, const py::SetOf<Location>& needed_locs);  // whether it does
  virtual void _PrimaryScansCompleted(const LocationCollection& locs);
  virtual void _EnsureWaitingForPrimaryTimeout();
  bool _CB_ReleaseExpiredWaitersForPrimaryScans();

  // ---- changes.cpp: what is forgotten when a text changes
  virtual void ClearLastScanInfo(const LocationList& locs);
  virtual void ClearAllScanRecency();  // for whoever clears the caches or the database
  virtual void _ClearScanFailuresForLoc(const Location& loc);
  virtual void AbandonScansDependingOnLocs(const LocationCollection& locs);
  void DropUnfinishedScans(const LocationCollection& locs);  // of all files, when there is no collection
  void _CB_ActiveEditLinenoChanged(py::Object ana, Py_ssize_t new_lineno);

  // ---- on_demand.cpp, instance_scopes.cpp
  // Whether the facts are worth looking up again.
  virtual bool TryToScanDictNow(py::Object for_loc, py::Object for_scope, const ScanRequests& needed, double end_time);
  // Gives an instance's facts; (False, None, None) for a file that doesn't exist, (True, None, None) for one whose
  // text hasn't come; else nothing.
  virtual py::Object TryToScanNow(const py::Ref<CScope>& scope, const std::optional<std::vector<String>>& scan_names,
                                  double end_time, bool do_secondary = true);
  virtual Facts _TryToScanInstanceScopeNow(const py::Ref<CScope>& scope, double end_time);
  // Empty when facts are missing; their scans are queued then.
  virtual Facts BuildInstanceScopeNoScanning(const py::Ref<CScope>& scope, std::optional<double> end_time);

  // ---- helper_process.cpp
  virtual bool _CanSendToHelperProcess(const Location& loc, const String& scope_name);
  virtual void _QueueHelperPairsForFlush(const HelperPairs& pairs, bool first);
  bool _CB_FlushHelperQueue();
  void _UpdateForHelperProcess();

  // ---- the editor's files (lifecycle.cpp). Empty where it has none.
  virtual py::Object _CacheBufferFor(const Location& loc, bool exact_loc = true);
  virtual py::Object GetAnalysis(const Location& loc, bool create);

 private:
  // An instance whose class and methods are being scanned on demand, to be built when they all are.
  struct InstanceInTheMaking {
    py::Ref<CScope> scope;
    bool rebuild_put_off = false;
  };

  // Each fails as None does while the coordinator is not initialised.
  py::Ref<_CScanQueue> Queue() const { return py::Ref(&_fScanQueue.For("_fOrderedQueues")); }
  py::Ref<CInfoCache> InfoCache() const { return py::Ref(&_fInfoCache.For("fLocCache")); }
  String PrimaryScanName() const { return sweep::Attr<"fPrimaryScanName", String>(fAnaMgr); }
  String DerivedScanName() const { return sweep::Attr<"fDerivedScanName", String>(fAnaMgr); }
  py::Object AnalysisFactory() const { return sweep::Attr<"fAnalysisFactory">(fAnaMgr); }
  py::Object HelperProxy() const { return sweep::Attr<"fHelperProcessProxy">(fAnaMgr); }
  bool HasPythonPath() const;
  bool WantDerivedInfo(const Location& loc) const;
  void Log(const char* text, const auto&... args) const { fLog.For("Log1").Log(PY_SSIZE_T_MIN, text, args...); }

  void InitTables();
  void ConnectToIde();
  void DropUnfinishedPrimaryScans(const Location& loc);
  void OnModified(const py::Object& ana);
  void OnBufferChange(const py::Object& text_cache);
  void OnExternalMod(const LocationCollection& changed);
  void OnImportResolutionChanged();
  void AllowRescans(const Location& loc);
  template <class Key>
  void DropUnfinishedScan(const py::DictOf<Key, AnyScanner>& scanners, const Key& key) {
    AnyScanner scanner = scanners.Get(key);
    if (!scanner || std::ranges::count(running_scanners_, scanner.get(), &AnyScanner::get)) return;
    scanners.Erase(key);
    ReleaseScannerWaiters(scanner);
    scanner.destroy();
  }

  ScanPriority PriorityFor(bool first, MaybePriority priority) const;
  ScanRequests HandOverToWholeFileScans(ScanRequests needed);
  void ResolveParseablesUntil(double end_time);
  bool RunSlice(double length);
  void LogQueue();

  bool RanTooRecently(const ScanItem& item, double now) const;
  bool IsPython(const Location& loc);
  void BookCompletion(const ScanItem& item, double started);
  ScanItem OrItsCaller(ScanItem item);
  bool DoInTime(const std::vector<ScanItem>& items, double end_time);
  std::optional<ScanState> DispatchScan(const ScanItem& item, double end_time);

  void CheckBatch(const _CScanQueue::FilesToCheck& batch);
  void SkipPrimaryScan(const Location& loc, double now);
  void QueueImportsOfUnchanged(const LocationList& unchanged, const py::DictOf<Location, ScanPriority>& priorities);
  std::vector<std::pair<Location, InfoBytes>> ImportsOf(const LocationList& locs) const;

  ScanState RunScanner(const AnyScanner& scanner, double end_time);
  AnyScanner NewSingleScopePrimaryScanner(const py::Ref<CScope>& scope);
  py::SetOf<ScopeName> IncompleteScopesOf(const Location& loc) const { return EntryFor(_fIncompleteScansByLoc, loc); }
  bool IsUnfinished(const ScanState& state, const AnyScanner& scanner, const ScanItem& item);
  ScanState HoldIfWaiting(const ScanState& state, const AnyScanner& scanner, const ScanItem& item);
  void QueueAfterFileScan(const ScanItem& item);
  void QueueAfterScopeScan(const AnyScanner& scanner, const py::Ref<CScope>& scope, MaybePriority priority);

  py::Object ScanPrimaryNow(const AnyScanner& scanner, const py::Ref<CScope>& scope, double end_time);
  void TakeOverQueuedScan(const AnyScanner& scanner, const py::Ref<CScope>& scope);
  bool ScanClaimedNow(const ScanRequests& wanted, ScanRequests& scanned, double end_time);
  void DropInstanceOfFormerClass(const Facts& scanned);
  void RebuildInstance(const py::Ref<CScope>& instance, double end_time);
  Facts ScanMembersAndBuild(const py::Ref<CScope>& scope, double end_time, bool& stored);
  Facts InstanceOfUnknownClass(const py::Ref<CScope>& scope);

  void TakeBackFromHelper();
  void MoveQueuedFilesToHelper();
  void OnHelperRemoved(const LocationCollection& locs);
  void OnHelperCompleted(const LocationList& locs);

  std::vector<AnyScanner> running_scanners_;  // those whose Scan is on the call stack
  std::vector<InstanceInTheMaking> instances_in_the_making_;
  bool scan_failure_counted_ = false;  // in this slice
};

// The modules worth scanning for a file with these import records.
py::SetOf<String> ImportNamesToQueue(const std::vector<InfoBytes>& imported_equivs);
double SetGcCollectIntervalDuringScans(double seconds);  // gives the interval as it was
