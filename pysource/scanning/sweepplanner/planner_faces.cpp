// What Python sees of the coordinator.
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

namespace {
using Planner = CSweepPlanner;
using ScopeRef = const py::Ref<CScope>&;
using Item = const ScanItem&;
}  // namespace

// Callbacks are taken from the object by name, and so need no entry here.
template <class T>
struct CSweepPlanner::FromPython : CDestroyable::FromPython<T> {
#define PRIVATE(...) PY_OVERRIDES_PRIVATE(CSweepPlanner, __VA_ARGS__)
  // clang-format off
  PY_OVERRIDES(void, Quitting, (), ())
  PY_OVERRIDES(void, FlushQueue, (), ())
  PY_OVERRIDES(void, AddScopesToPrimaryQueue, (const ScopeList& s, bool first, MaybePriority p), (s, first, p))
  PY_OVERRIDES(Py_ssize_t, AddScopesToSecondaryQueue, (const ScopeList& s, bool first, MaybePriority p), (s, first, p))
  PY_OVERRIDES(void, AddNeedsScanSetToQueues, (const ScanRequests& needed), (needed))
  PY_OVERRIDES(void, RemoveLocationsFromQueue, (const LocationList& locs), (locs))
  PY_OVERRIDES(bool, LocationInPrimaryScanQueue, (const Location& loc), (loc))
  PY_OVERRIDES(bool, LocationInSecondaryScanQueue, (const Location& loc), (loc))
  PY_OVERRIDES(bool, LocationInPrimaryScanQueues, (const Location& loc), (loc))
  PY_OVERRIDES(bool, LocationInScanQueues, (const Location& loc), (loc))
  PY_OVERRIDES(bool, QueuesEmpty, (bool include_waiting), (include_waiting))
  PY_OVERRIDES(void, AddParseablesToQueue, (const LocationList& locs, MaybePriority p), (locs, p))
  PY_OVERRIDES(void, _AddParseablesNow, (const LocationList& locs, MaybePriority p), (locs, p))
  PY_OVERRIDES(void, _QueueBasicModules, (double end), (end))
  PRIVATE(void, AddImportEquivsToQueue, (const std::vector<InfoBytes>& i, const Location& d, MaybePriority p), (i, d, p))
  PY_OVERRIDES(void, _ScheduleIdle, (), ())
  PY_OVERRIDES(void, _CancelIdle, (), ())
  PY_OVERRIDES(void, SuspendIdleScans, (), ())
  PY_OVERRIDES(void, ResumeIdleScans, (), ())
  PY_OVERRIDES(void, _SuppressGc, (), ())
  PY_OVERRIDES(void, _MaybePeriodicGcCollect, (), ())
  PY_OVERRIDES(void, _ResumeGc, (), ())
  PY_OVERRIDES(py::Object, GetStatus, (), ())
  PRIVATE(void, EnsureStatusTimeout, (), ())
  PRIVATE(void, DoScans, (double end), (end))
  PY_OVERRIDES(ScanState, _DoSingleScan, (Item item, double end), (item, end))
  PY_OVERRIDES(bool, _RecordScanFailure, (Item item), (item))
  PRIVATE(bool, CheckWholeFiles, (double end), (end))
  PRIVATE(ModTimes, GetModtimeDict, (const LocationList& locs), (locs))
  PRIVATE(bool, DoPrimaryWholeFileScan, (Item item, double end), (item, end))
  PRIVATE(bool, DoPrimarySingleScopeScan, (Item item, double end), (item, end))
  PRIVATE(ScanState, DoSecondaryWholeFileScan, (Item item, double end), (item, end))
  PRIVATE(ScanState, DoSecondarySingleScopeScan, (ScopeRef scope, double end, Item item), (scope, end, item))
  PY_OVERRIDES(py::Ref<CScope>, _InstanceScopeForScanner, (const AnyScanner& s, ScopeRef scope), (s, scope))
  PY_OVERRIDES(void, _WaitForScannerToBeReady, (const AnyScanner& scanner, Item item), (scanner, item))
  PRIVATE(void, ReleaseScannerWaiters, (const AnyScanner& scanner), (scanner))
  PY_OVERRIDES(bool, _WaitForPrimaryScans, (Item item, const py::SetOf<Location>& locs), (item, locs))
  PY_OVERRIDES(void, _PrimaryScansCompleted, (const LocationCollection& locs), (locs))
  PY_OVERRIDES(void, _EnsureWaitingForPrimaryTimeout, (), ())
  PY_OVERRIDES(void, ClearLastScanInfo, (const LocationList& locs), (locs))
  PY_OVERRIDES(void, ClearAllScanRecency, (), ())
  PY_OVERRIDES(void, _ClearScanFailuresForLoc, (const Location& loc), (loc))
  PY_OVERRIDES(void, AbandonScansDependingOnLocs, (const LocationCollection& locs), (locs))
  PY_OVERRIDES(bool, TryToScanDictNow, (py::Object l, py::Object s, const ScanRequests& n, double end), (l, s, n, end))
  PY_OVERRIDES(py::Object, TryToScanNow,
               (ScopeRef s, const std::optional<std::vector<String>>& n, double end, bool more), (s, n, end, more))
  PY_OVERRIDES(Facts, _TryToScanInstanceScopeNow, (ScopeRef scope, double end), (scope, end))
  PY_OVERRIDES(Facts, BuildInstanceScopeNoScanning, (ScopeRef scope, std::optional<double> end), (scope, end))
  PY_OVERRIDES(bool, _CanSendToHelperProcess, (const Location& loc, const String& name), (loc, name))
  PY_OVERRIDES(void, _QueueHelperPairsForFlush, (const HelperPairs& pairs, bool first), (pairs, first))
  PY_OVERRIDES(py::Object, _CacheBufferFor, (const Location& loc, bool exact), (loc, exact))
  PRIVATE(py::Object, GetAnalysis, (const Location& loc, bool create), (loc, create))
  // clang-format on
#undef PRIVATE
};

static void RegisterFields(py::Class<Planner>& planner) {
#define FIELD(name) ReadOnly<&Planner::name>(#name)
  planner.Writable<&Planner::_fAnalyzeFoundImports>("_fAnalyzeFoundImports")
      .FIELD(fAnaMgr)
      .FIELD(fPrefMgr)
      .FIELD(fCacheMgr)
      .FIELD(fSingletons)
      .FIELD(_fInfoCache)
      .FIELD(_fDeduceCore)
      .FIELD(fLog)
      .FIELD(_fScanQueue)
      .FIELD(_fPendingParseables)
      .FIELD(_fAllBasicModuleQueued)
      .FIELD(_fRemoteLocationsReady)
      .FIELD(fActiveScanItem)
      .FIELD(_fScannerWaiters)
      .FIELD(_fActiveScanNowPairs)
      .FIELD(_fPendingScanNowPairs)
      .FIELD(_fIncompleteScansByLoc)
      .FIELD(_fMTimeAtLastWholeFileCheck)
      .FIELD(_fLastScanCompleted)
      .FIELD(_fScanFailureCounts)
      .FIELD(_fCompletedScanCount)
      .FIELD(_fScanTripleCompletedCount)
      .FIELD(_fDerivedRefinementPolicy)
      .FIELD(_fIdleProcId)
      .FIELD(_fPendingParseablesIdle)
      .FIELD(_fHelperFlushIdleTag)
      .FIELD(_fWaitingForPrimaryTimeout)
      .FIELD(fIdlePriority)
      .FIELD(_fIdleScanSuspendCount)
      .FIELD(fWaitingForRemote)
      .FIELD(_fGcSuppressed)
      .FIELD(_fActiveIdleStart)
      .FIELD(_fLastLogQueue)
      .FIELD(_fLastGcCollect)
      .FIELD(_fLocsQueuedInHelper)
      .FIELD(_fPrimaryScansInHelper)
      .FIELD(_fPendingHelperPairsFirst)
      .FIELD(_fPendingHelperPairsLast)
      .FIELD(_fHelperCallbackObjConnected)
      .ReadOnly<&Planner::active_loc_>("_CSweepPlanner__fActiveLoc")
      .ReadOnly<&Planner::primary_file_scanners_>("_CSweepPlanner__fActivePrimaryWholeFileScanners")
      .ReadOnly<&Planner::primary_scope_scanners_>("_CSweepPlanner__fActivePrimarySingleBlockReaders")
      .ReadOnly<&Planner::secondary_file_scanners_>("_CSweepPlanner__fActiveSecondaryWholeFileScanners")
      .ReadOnly<&Planner::secondary_scope_scanners_>("_CSweepPlanner__fActiveSecondarySingleBlockReaders")
      .ReadOnly<&Planner::completed_locs_>("_CSweepPlanner__fCompletedLocs")
      .ReadOnly<&Planner::status_timeout_>("_CSweepPlanner__fStatusTimeout")
      .ReadOnly<&Planner::is_quitting_>("_CSweepPlanner__fQuitting");
#undef FIELD
}

static void RegisterRequests(py::Class<Planner>& planner) {
  planner
      .Method<&Planner::AddScopesToPrimaryQueue>("AddScopesToPrimaryQueue",
                                                 {{"scopes"}, {"first", true}, {"priority", nullptr}})
      .Method<&Planner::AddScopesToSecondaryQueue>("AddScopesToSecondaryQueue",
                                                   {{"scopes"}, {"first", true}, {"priority", nullptr}})
      .Method<&Planner::AddNeedsScanSetToQueues>("AddNeedsScanSetToQueues", {{"needs_scan_set"}})
      .Method<&Planner::_CB_NeedsScanAdded>("_CB_NeedsScanAdded", {{"info_cache"}, {"needs_scan_added"}, {"priority"}})
      .Method<&Planner::_CB_QueueLocationsAdded>("_CB_QueueLocationsAdded", {{"queue"}, {"added"}})
      .Method<&Planner::RemoveLocationsFromQueue>("RemoveLocationsFromQueue", {{"to_remove"}})
      .Method<&Planner::LocationInPrimaryScanQueue>("LocationInPrimaryScanQueue", {{"loc"}})
      .Method<&Planner::LocationInSecondaryScanQueue>("LocationInSecondaryScanQueue", {{"loc"}})
      .Method<&Planner::LocationInPrimaryScanQueues>("LocationInPrimaryScanQueues", {{"loc"}})
      .Method<&Planner::LocationInScanQueues>("LocationInScanQueues", {{"loc"}})
      .Method<&Planner::QueuesEmpty>("QueuesEmpty", {{"include_waiting", true}})
      .Method<&Planner::AddParseablesToQueue>("AddParseablesToQueue", {{"loc_seq"}, {"priority", kBackgroundPriority}})
      .Method<&Planner::_AddParseablesNow>("_AddParseablesNow", {{"locs"}, {"priority"}})
      .Method<&Planner::_CB_ResolvePendingParseables>("_CB_ResolvePendingParseables")
      .Method<&Planner::_QueueBasicModules>("_QueueBasicModules", {{"end_time", -1.0}})
      .Method<&Planner::AddImportEquivsToQueue>("_CSweepPlanner__AddImportEquivsToQueue",
                                                {{"imported_equivs"}, {"dirloc"}, {"priority"}})
      .Method<&Planner::TryToScanDictNow>("TryToScanDictNow",
                                          {{"for_loc"}, {"for_scope"}, {"needs_scan_set"}, {"end_time"}})
      .Method<&Planner::TryToScanNow>("TryToScanNow",
                                      {{"scope"}, {"scan_name_list"}, {"end_time"}, {"do_secondary", true}})
      .Method<&Planner::_TryToScanInstanceScopeNow>("_TryToScanInstanceScopeNow", {{"scope"}, {"end_time"}})
      .Method<&Planner::BuildInstanceScopeNoScanning>("BuildInstanceScopeNoScanning", {{"scope"}, {"end_time"}})
      .Method<&Planner::_CanSendToHelperProcess>("_CanSendToHelperProcess", {{"loc"}, {"scope_name"}})
      .Method<&Planner::_QueueHelperPairsForFlush>("_QueueHelperPairsForFlush", {{"for_daemon"}, {"first"}})
      .Method<&Planner::_CB_FlushHelperQueue>("_CB_FlushHelperQueue")
      .Method<&Planner::_UpdateForHelperProcess>("_UpdateForHelperProcess");
}

static void RegisterScanning(py::Class<Planner>& planner) {
  planner.Method<&Planner::_ScheduleIdle>("_ScheduleIdle")
      .Method<&Planner::_CancelIdle>("_CancelIdle")
      .Method<&Planner::SuspendIdleScans>("SuspendIdleScans")
      .Method<&Planner::ResumeIdleScans>("ResumeIdleScans")
      .Method<&Planner::_CB_DoIdleAnalysis>("_CB_DoIdleAnalysis")
      .Method<&Planner::_SuppressGc>("_SuppressGc")
      .Method<&Planner::_MaybePeriodicGcCollect>("_MaybePeriodicGcCollect")
      .Method<&Planner::_ResumeGc>("_ResumeGc")
      .Method<&Planner::GetStatus>("GetStatus")
      .Method<&Planner::_CB_UpdateStatus>("_CB_UpdateStatus")
      .Method<&Planner::EnsureStatusTimeout>("_CSweepPlanner__EnsureStatusTimeout")
      .Method<&Planner::DoScans>("_CSweepPlanner__DoScans", {{"end_time"}})
      .Method<&Planner::DoUrgentScans>("DoUrgentScans", {{"end_time"}, {"asked_for"}, {"primary_only", false}})
      .Method<&Planner::_DoSingleScan>("_DoSingleScan", {{"scan_item"}, {"end_time"}})
      .Method<&Planner::_RecordScanFailure>("_RecordScanFailure", {{"scan_item"}})
      .Method<&Planner::CheckWholeFiles>("_CSweepPlanner__CheckWholeFiles", {{"end_time"}})
      .Method<&Planner::GetModtimeDict>("_CSweepPlanner__GetModtimeDict", {{"loc_seq"}})
      .Method<&Planner::GetModtimes>("_CSweepPlanner__GetModtimes", {{"loc_seq"}, {"completion_cb"}, {"force", false}})
      .Method<&Planner::DoPrimaryWholeFileScan>("_CSweepPlanner__DoPrimaryWholeFileScan", {{"scan_item"}, {"end_time"}})
      .Method<&Planner::DoPrimarySingleScopeScan>("_CSweepPlanner__DoPrimarySingleScopeScan",
                                                  {{"scan_item"}, {"end_time"}})
      .Method<&Planner::DoSecondaryWholeFileScan>("_CSweepPlanner__DoSecondaryWholeFileScan",
                                                  {{"scan_item"}, {"end_time"}})
      .Method<&Planner::DoSecondarySingleScopeScan>("_CSweepPlanner__DoSecondarySingleScopeScan",
                                                    {{"scope"}, {"end_time"}, {"scan_item", nullptr}})
      .Method<&Planner::_InstanceScopeForScanner>("_InstanceScopeForScanner", {{"scanner"}, {"scope"}})
      .Method<&Planner::_WaitForScannerToBeReady>("_WaitForScannerToBeReady", {{"scanner"}, {"scan_item"}})
      .Method<&Planner::ReleaseScannerWaiters>("_CSweepPlanner__ReleaseScannerWaiters", {{"scanner"}})
      .Method<&Planner::_WaitForPrimaryScans>("_WaitForPrimaryScans", {{"scan_item"}, {"needed_locs"}})
      .Method<&Planner::_PrimaryScansCompleted>("_PrimaryScansCompleted", {{"loc_seq"}})
      .Method<&Planner::_EnsureWaitingForPrimaryTimeout>("_EnsureWaitingForPrimaryTimeout")
      .Method<&Planner::_CB_ReleaseExpiredWaitersForPrimaryScans>("_CB_ReleaseExpiredWaitersForPrimaryScans");
}

static void RegisterChanges(py::Class<Planner>& planner) {
  planner.Method<&Planner::ClearLastScanInfo>("ClearLastScanInfo", {{"loc_iterable"}})
      .Method<&Planner::ClearAllScanRecency>("ClearAllScanRecency")
      .Method<&Planner::_ClearScanFailuresForLoc>("_ClearScanFailuresForLoc", {{"loc"}})
      .Method<&Planner::DropUnfinishedScans>("DropUnfinishedScans", {{"locs"}})
      .Method<&Planner::AbandonScansDependingOnLocs>("AbandonScansDependingOnLocs", {{"locs"}})
      .Method<&Planner::_CB_ActiveEditLinenoChanged>("_CB_ActiveEditLinenoChanged", {{"ana"}, {"new_lineno"}})
      .Method<&Planner::_CacheBufferFor>("_CacheBufferFor", {{"loc"}, {"exact_loc", true}})
      .Method<&Planner::GetAnalysis>("_CSweepPlanner__GetAnalysis", {{"loc"}, {"create"}});
}

void CSweepPlanner::Register(py::Module& m) {
  py::Class<Planner> planner(m, "CSweepPlanner");
  RegisterFields(planner);
  RegisterRequests(planner);
  RegisterScanning(planner);
  RegisterChanges(planner);
  planner.Extends<CDestroyable>()
      .Open()
      .Init<&Planner::Init>({{"idle_priority"}, {"ana_mgr"}})
      .Method<&Planner::Quitting>("Quitting")
      .Method<&Planner::FlushQueue>("FlushQueue")
      .Method<&Planner::_destroy_impl>("_destroy_impl")
      .Done();
}
