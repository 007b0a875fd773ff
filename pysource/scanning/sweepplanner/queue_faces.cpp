// What Python sees of the scan queues.
#include "pysource/scanning/sweepplanner/scan_queue.hpp"

namespace {
using Queue = _CScanQueue;
using ScopeRef = const py::Ref<CScope>&;
using SingleQueue = py::Ref<_CSingleScanQueue>;
using MaybePriority = std::optional<ScanPriority>;
using LocationSet = py::SetOf<Location>;
}  // namespace

template <class T>
struct _CScanQueue::FromPython : CDestroyable::FromPython<T> {
  // clang-format off
  PY_OVERRIDES(void, SetScansToOrder, (py::Object order), (order))
  PY_OVERRIDES(void, Clear, (), ())
  PY_OVERRIDES(Py_ssize_t, AddScanScopes, (const ScopeList& s, const String& n, MaybePriority p, bool c), (s, n, p, c))
  PY_OVERRIDES(Py_ssize_t, _AddReadyScanScopes, (const ScopeList& s, const String& n, ScanPriority p, bool c),
               (s, n, p, c))
  PY_OVERRIDES(ScanItem, First, (), ())
  PY_OVERRIDES(ScanItem, _FirstOrNone, (), ())
  PY_OVERRIDES(void, ScanCompleted, (const ScanItem& item), (item))
  PY_OVERRIDES(Py_ssize_t, GetScanCount, (const ScanItem& item), (item))
  PY_OVERRIDES(bool, RemoveScan, (ScopeRef s, const String& n, MaybePriority p, bool w), (s, n, p, w))
  PY_OVERRIDES(void, RemoveAllForLocations, (const LocationList& l, const py::SetOf<String>& n, bool w), (l, n, w))
  PY_OVERRIDES(std::optional<FilesToCheck>, PopWholeFilesToCheck, (Py_ssize_t most), (most))
  PY_OVERRIDES(SingleQueue, _GetSingleQueue, (const String& n, ScanPriority p), (n, p))
  PY_OVERRIDES(MaybePriority, _FindScanPriority, (ScopeRef s, const String& n), (s, n))
  PY_OVERRIDES(void, _AddScanToPerLocationMap, (ScopeRef s, const String& n, ScanPriority p), (s, n, p))
  PY_OVERRIDES(bool, _RemoveScanFromPerLocationMap, (ScopeRef s, const String& n, ScanPriority p), (s, n, p))
  PY_OVERRIDES(bool, Empty, (bool include_waiting), (include_waiting))
  PY_OVERRIDES(bool, LocationInQueue, (const Location& loc, const String& n), (loc, n))
  PY_OVERRIDES(PendingScans, GetPendingDictForLoc, (const Location& loc), (loc))
  PY_OVERRIDES(Py_ssize_t, GetFileCount, (const String& n, MaybePriority p), (n, p))
  PY_OVERRIDES(Py_ssize_t, GetWaitingCount, (), ())
  PY_OVERRIDES(LocationSet, GetAllLocations, (), ())
  PY_OVERRIDES(void, _UpdatePendingSets, (const LocationSet& added, const LocationSet& removed), (added, removed))
  PY_OVERRIDES(bool, IsTreeBranchReady, (const Location& loc), (loc))
  PY_OVERRIDES(void, _AddItemsWaitingForInspect, (const Location& loc, const std::vector<ScanItem>& i), (loc, i))
  PY_OVERRIDES(void, _SetWholeFileCheckWaitingForInspect, (const Location& loc, MaybePriority p), (loc, p))
  PY_OVERRIDES(void, _MoveScansForLocToWaitingForInspect, (const Location& loc, MaybePriority p), (loc, p))
  PY_OVERRIDES(void, StartWaitingForData, (const ScanItem& item), (item))
  PY_OVERRIDES(void, FinishedWaitingForData, (const ScanItem& item), (item))
  PY_OVERRIDES(void, DropWaitingForData, (const ScanItem& item), (item))
  PY_OVERRIDES(void, AddItemWaitingForPrimaryScan, (const ScanItem& i, const LocationSet& l, double t), (i, l, t))
  PY_OVERRIDES(bool, ReleaseItemsWaitingForPrimaryScan, (const LocationList& locs), (locs))
  PY_OVERRIDES(bool, ReleaseExpiredItemsWaitingForPrimaryScan, (double now), (now))
  PY_OVERRIDES(void, DiscardItemsWaitingForPrimaryScan, (const LocationList& locs), (locs))
  PY_OVERRIDES(void, UpdateForVisibleDocuments, (const Location& active, const LocationList& l), (active, l))
  PY_OVERRIDES(void, _MoveScansBetweenQueues, (const Location& loc, const std::optional<std::vector<String>>& names,
               const SingleQueue& from, const SingleQueue& to), (loc, names, from, to))
  // clang-format on
};

template <class T>
static py::SetOf<T> Typed(py::Set set) {  // of an argument that must be exactly a set
  return py::As<py::SetOf<T>>(set.get());
}

static void RegisterFields(py::Class<Queue>& queue) {
  queue.ReadOnly<&Queue::fAnyAsyncInspectLocation>("fAnyAsyncInspectLocation")
      .ReadOnly<&Queue::_fScansToOrder>("_fScansToOrder")
      .ReadOnly<&Queue::_fOrderedQueues>("_fOrderedQueues")
      .ReadOnly<&Queue::_fPerLocationInfo>("_fPerLocationInfo")
      .ReadOnly<&Queue::_fPerScanNameCounts>("_fPerScanNameCounts")
      .ReadOnly<&Queue::_fCompletedCount>("_fCompletedCount")
      .ReadOnly<&Queue::_fPendingLocationsAdded>("_fPendingLocationsAdded")
      .ReadOnly<&Queue::_fPendingLocationsRemoved>("_fPendingLocationsRemoved")
      .ReadOnly<&Queue::_fSignalEmitIdle>("_fSignalEmitIdle")
      .ReadOnly<&Queue::_fLocationDataCache>("_fLocationDataCache")
      .ReadOnly<&Queue::_fWaitingForInspectByLoc>("_fWaitingForInspectByLoc")
      .ReadOnly<&Queue::_fItemsWaitingForPrimary>("_fItemsWaitingForPrimary")
      .ReadOnly<&Queue::_fWaitingKeysByNeededLoc>("_fWaitingKeysByNeededLoc")
      .ReadOnly<&Queue::_fScanItemsWaitingForData>("_fScanItemsWaitingForData")
      .ReadOnly<&Queue::_fActiveDocLoc>("_fActiveDocLoc")
      .ReadOnly<&Queue::_fVisibleDocLocs>("_fVisibleDocLocs")
      .ReadOnly<&Queue::_fWholeFilesToCheck>("_fWholeFilesToCheck");
}

static void RegisterQueueing(py::Class<Queue>& queue) {
  const py::Args scan = {{"scope"}, {"scan_name"}, {"priority"}};
  queue.Init<&Queue::Init>({{"location_data_cache"}})
      .Method<&Queue::_destroy_impl>("_destroy_impl")
      .Method<&Queue::SetScansToOrder>("SetScansToOrder", {{"scans_to_order"}})
      .Method<&Queue::Clear>("Clear")
      .Method<&Queue::AddScanScopes>("AddScanScopes",
                                     {{"scope_seq"}, {"scan_name"}, {"priority", nullptr}, {"add_to_check", false}})
      .Method<&Queue::_AddReadyScanScopes>("_AddReadyScanScopes",
                                           {{"ready_scope_list"}, {"scan_name"}, {"priority"}, {"add_to_check"}})
      .Method<&Queue::First>("First")
      .Method<&Queue::_FirstOrNone>("_FirstOrNone")
      .Method<&Queue::ScanCompleted>("ScanCompleted", {{"scan_item"}})
      .Method<&Queue::GetScanCount>("GetScanCount", {{"scan_item"}})
      .Method<&Queue::RemoveScan>("RemoveScan",
                                  {{"scope"}, {"scan_name"}, {"priority", nullptr}, {"remove_waiting", true}})
      .Method<[](Queue& q, const LocationList& locs, py::Set scan_names, bool remove_waiting) {
        q.Queue::RemoveAllForLocations(locs, Typed<String>(scan_names), remove_waiting);
      }>("RemoveAllForLocations", {{"loc_seq"}, {"scan_name_set", nullptr}, {"remove_waiting", true}})
      .Method<&Queue::PopWholeFilesToCheck>("PopWholeFilesToCheck", {{"max_files", kDefaultWholeFilesToCheckCount}})
      .Method<&Queue::_GetSingleQueue>("_GetSingleQueue", {{"scan_name"}, {"priority"}})
      .Method<&Queue::_FindScanPriority>("_FindScanPriority", {{"scope"}, {"scan_name"}})
      .Method<&Queue::_AddScanToPerLocationMap>("_AddScanToPerLocationMap", scan)
      .Method<&Queue::_RemoveScanFromPerLocationMap>("_RemoveScanFromPerLocationMap", scan)
      .Method<&Queue::Empty>("Empty", {{"include_waiting", true}})
      .Method<&Queue::LocationInQueue>("LocationInQueue", {{"loc"}, {"scan_name", nullptr}})
      .Method<&Queue::GetPendingDictForLoc>("GetPendingDictForLoc", {{"loc"}})
      .Method<&Queue::GetFileCount>("GetFileCount", {{"scan_name"}, {"priority"}})
      .Method<&Queue::GetWaitingCount>("GetWaitingCount")
      .Method<&Queue::GetAllLocations>("GetAllLocations")
      .Method<[](Queue& q, const LocationSet& added, const std::optional<LocationList>& removed) {
        q.Queue::_UpdatePendingSets(added, removed ? LocationSet::Of(*removed) : LocationSet());
      }>("_UpdatePendingSets", {{"added_set"}, {"removed_set"}})
      .Method<&Queue::_SignalEmitIdle>("_SignalEmitIdle")
      .Method<&Queue::UpdateForVisibleDocuments>("UpdateForVisibleDocuments", {{"active_loc"}, {"visible_locs"}})
      .Method<&Queue::_MoveScansBetweenQueues>("_MoveScansBetweenQueues",
                                               {{"loc"}, {"names_to_move"}, {"from_queue"}, {"to_queue"}})
      .Method<&Queue::PrintScanQueues>("PrintScanQueues", {{"write", nullptr}, {"limit", 100}});
}

static void RegisterWaiting(py::Class<Queue>& queue) {
  queue.Method<&Queue::IsTreeBranchReady>("IsTreeBranchReady", {{"leaf_loc"}})
      .Method<&Queue::_AddItemsWaitingForInspect>("_AddItemsWaitingForInspect", {{"loc"}, {"item_seq"}})
      .Method<&Queue::_SetWholeFileCheckWaitingForInspect>("_SetWholeFileCheckWaitingForInspect",
                                                           {{"loc"}, {"check_whole_file_priority"}})
      .Method<&Queue::_MoveScansForLocToWaitingForInspect>("_MoveScansForLocToWaitingForInspect",
                                                           {{"loc"}, {"check_whole_file_priority", nullptr}})
      .Method<&Queue::_CB_TreeBranchesNowReady>("_CB_TreeBranchesNowReady", {{"data"}, {"ready_set"}})
      .Method<&Queue::_CB_InspectFailed>("_CB_InspectFailed", {{"loc_data_cache"}, {"loc_set"}})
      .Method<&Queue::_CB_LocReadyCleared>("_CB_LocReadyCleared", {{"loc_data_cache"}})
      .Method<&Queue::StartWaitingForData>("StartWaitingForData", {{"scan_item"}})
      .Method<&Queue::FinishedWaitingForData>("FinishedWaitingForData", {{"scan_item"}})
      .Method<&Queue::DropWaitingForData>("DropWaitingForData", {{"scan_item"}})
      .Method<[](Queue& q, const ScanItem& item, py::Set needed_locs, double give_up_time) {
        q.Queue::AddItemWaitingForPrimaryScan(item, Typed<Location>(needed_locs), give_up_time);
      }>("AddItemWaitingForPrimaryScan", {{"scan_item"}, {"needed_locs"}, {"give_up_time"}})
      .Method<&Queue::ReleaseItemsWaitingForPrimaryScan>("ReleaseItemsWaitingForPrimaryScan", {{"loc_seq"}})
      .Method<&Queue::ReleaseExpiredItemsWaitingForPrimaryScan>("ReleaseExpiredItemsWaitingForPrimaryScan", {{"now"}})
      .Method<&Queue::DiscardItemsWaitingForPrimaryScan>("DiscardItemsWaitingForPrimaryScan", {{"loc_seq"}})
      .Method<[](Queue& q, py::Tuple key, py::Set needed_locs) {
        q.DiscardWaitingKey(py::As<Queue::WaitingKey>(key.get()), Typed<Location>(needed_locs));
      }>("_CScanQueue__DiscardWaitingKey", {{"key"}, {"needed_locs"}})
      .Method<[](Queue& q, py::List released) {
        return q.RequeueWaitingItems(py::As<std::vector<ScanItem>>(released.get()));
      }>("_CScanQueue__RequeueWaitingItems", {{"released"}});
}

void RegisterScanQueues(py::Module& m) {
  py::Class<_CSingleScanQueue>(m, "_CSingleScanQueue")
      .Extends<CDestroyable>()
      .Open()
      .Init<&_CSingleScanQueue::Init>({{"scan_name"}, {"priority"}, {"order"}})
      .ReadOnly<&_CSingleScanQueue::fScanName>("fScanName")
      .ReadOnly<&_CSingleScanQueue::fPriority>("fPriority")
      .ReadOnly<&_CSingleScanQueue::fOrder>("fOrder")
      .ReadOnly<&_CSingleScanQueue::fOrderedDict>("fOrderedDict")
      .Done();

  py::Class<Queue> queue(m, "_CScanQueue");
  RegisterFields(queue);
  RegisterQueueing(queue);
  RegisterWaiting(queue);
  queue.Extends<CDestroyable>().Open().Done();
}
