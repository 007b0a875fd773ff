// Every scan that is still to be done: those that can run, in the order in which they will, and those that wait.
#pragma once

#include "pysource/scanning/sweepplanner/scan_item.hpp"
#include "pysource/text/recencymap/recencymap.hpp"
#include "vexabase/destroyable/destroyable.hpp"

inline constexpr Py_ssize_t kDefaultWholeFilesToCheckCount = 25;

// The scopes of one file in one single queue, sorted by name: a class, its methods, then its instances. The whole file
// stands alone.
class QueuedScopes : public py::ListOf<py::Ref<CScope>> {
 public:
  using ListOf::ListOf;
  static QueuedScopes Only(const py::Ref<CScope>& scope);
  bool HoldsWholeFile() const { return !empty() && IsWholeFile((*this)[0]); }
  bool Insert(const py::Ref<CScope>& scope) const;  // false when one of that name is there
  py::Ref<CScope> Take(const String& name) const;   // empty when there is none

 private:
  Py_ssize_t PlaceOf(const String& name) const;
};

// The scans of one priority and one scan order.
class _CSingleScanQueue : public CDestroyable {
 public:
  String fScanName;  // of the request that made it; scan names of equal order share it
  ScanPriority fPriority = 0;
  Py_ssize_t fOrder = 0;
  py::Ref<CRecencyMap> fOrderedDict = py::New<CRecencyMap>();  // location -> QueuedScopes; the first is scanned next

  PY_COLLECTED(CDestroyable, fOrderedDict)

  void Init(String scan_name, ScanPriority priority, Py_ssize_t order);

  Py_ssize_t FileCount() const { return Files().length(); }
  Location Front() const;  // empty when nothing is queued
  std::vector<std::pair<Location, QueuedScopes>> Entries() const;
  QueuedScopes ScopesOf(const Location& loc, bool move_to_front) const;  // empty handle when the file isn't here
  void Put(const Location& loc, const QueuedScopes& scopes, bool at_front);
  QueuedScopes Take(const Location& loc);

 private:
  CRecencyMap& Files() const { return fOrderedDict.For("get"); }
};

class _CScanQueue : public CDestroyable {
 public:
  using PendingScans = py::DictOf<ScanRequest, ScanPriority>;
  using LocationInfo = std::pair<CountsBy<String>, PendingScans>;  // how many scans of each name, and which
  using Totals = std::pair<Py_ssize_t, Py_ssize_t>;                // scans, and the locations that they are in
  using InspectionWait = std::pair<py::SetOf<ScanItem>, std::optional<ScanPriority>>;  // and a whole-file check
  using WaitingKey = std::tuple<Location, ScopeName, String>;                          // the last is the scan name
  using HeldScan = std::tuple<ScanItem, py::SetOf<Location>, double>;  // what it needs, and when it gives up
  using FilesToCheck = std::vector<std::pair<Location, ScanPriority>>;

  bool fAnyAsyncInspectLocation = false;  // until one is queued nobody is asked whether a location is ready
  py::DictOf<String, Py_ssize_t> _fScansToOrder;
  py::ListOf<py::Ref<_CSingleScanQueue>> _fOrderedQueues;  // by priority, then order
  py::DictOf<Location, LocationInfo> _fPerLocationInfo;    // exactly the locations with queued scans
  py::DictOf<String, Totals> _fPerScanNameCounts;
  CountsBy<ScanItem> _fCompletedCount;  // the items have no priority
  py::SetOf<Location> _fPendingLocationsAdded, _fPendingLocationsRemoved;
  py::Object _fSignalEmitIdle;
  py::Object _fLocationDataCache;
  py::DictOf<Location, InspectionWait> _fWaitingForInspectByLoc;
  py::DictOf<WaitingKey, HeldScan> _fItemsWaitingForPrimary;
  py::DictOf<Location, py::SetOf<WaitingKey>> _fWaitingKeysByNeededLoc;  // may hold keys that wait no longer
  py::SetOf<ScanItem> _fScanItemsWaitingForData;
  Location _fActiveDocLoc;
  py::SetOf<Location> _fVisibleDocLocs;
  py::DictOf<Location, ScanPriority> _fWholeFilesToCheck;

  PY_COLLECTED(CDestroyable, _fScansToOrder, _fOrderedQueues, _fPerLocationInfo, _fPerScanNameCounts, _fCompletedCount,
               _fPendingLocationsAdded, _fPendingLocationsRemoved, _fSignalEmitIdle, _fLocationDataCache,
               _fWaitingForInspectByLoc, _fItemsWaitingForPrimary, _fWaitingKeysByNeededLoc, _fScanItemsWaitingForData,
               _fActiveDocLoc, _fVisibleDocLocs, _fWholeFilesToCheck)
  template <class T>
  struct FromPython;

  // ---- scan_queue.cpp: scans come and go
  void Init(py::Object location_data_cache);
  virtual void SetScansToOrder(py::Object scans_to_order);  // the dict itself is kept
  virtual void Clear();
  void _destroy_impl();

  // These give the number of scopes that were queued. With add_to_check the file of each is checked first: maybe it is
  // known already.
  virtual Py_ssize_t AddScanScopes(const ScopeList& scopes, const String& scan_name,
                                   std::optional<ScanPriority> priority = {}, bool add_to_check = false);
  virtual Py_ssize_t _AddReadyScanScopes(const ScopeList& scopes, const String& scan_name, ScanPriority priority,
                                         bool add_to_check);
  virtual ScanItem First();                       // it stays queued while it runs; without a scope when nothing can run
  virtual ScanItem _FirstOrNone();                // empty when the front location had to go back to waiting
  std::vector<ScanItem> GetUrgentScopes() const;  // in visible documents; of the first queue that has any
  virtual void ScanCompleted(const ScanItem& item);
  virtual Py_ssize_t GetScanCount(const ScanItem& item);  // scans of the whole file count for each scope
  virtual bool RemoveScan(const py::Ref<CScope>& scope, const String& scan_name,
                          std::optional<ScanPriority> priority = {}, bool remove_waiting = true);
  virtual void RemoveAllForLocations(const LocationList& locs, const py::SetOf<String>& scan_name_set = {},
                                     bool remove_waiting = true);
  // Newest first, and one more than max_files.
  virtual std::optional<FilesToCheck> PopWholeFilesToCheck(Py_ssize_t max_files = kDefaultWholeFilesToCheckCount);

  // ---- queue_bookkeeping.cpp: where a scan is, how many there are, and who is told
  virtual py::Ref<_CSingleScanQueue> _GetSingleQueue(const String& scan_name, ScanPriority priority);
  virtual std::optional<ScanPriority> _FindScanPriority(const py::Ref<CScope>& scope, const String& scan_name);
  virtual void _AddScanToPerLocationMap(const py::Ref<CScope>& scope, const String& scan_name, ScanPriority priority);
  virtual bool _RemoveScanFromPerLocationMap(const py::Ref<CScope>& scope, const String& scan_name,
                                             ScanPriority priority);
  virtual bool Empty(bool include_waiting = true);
  virtual bool LocationInQueue(const Location& loc, const String& scan_name = {});
  virtual PendingScans GetPendingDictForLoc(const Location& loc);  // the live one
  virtual Py_ssize_t GetFileCount(const String& scan_name, std::optional<ScanPriority> priority);
  virtual Py_ssize_t GetWaitingCount();
  virtual py::SetOf<Location> GetAllLocations();
  virtual void _UpdatePendingSets(const py::SetOf<Location>& added, const py::SetOf<Location>& removed);
  void _SignalEmitIdle();

  // ---- queue_waiting.cpp: for the inspection of a remote location
  virtual bool IsTreeBranchReady(const Location& leaf_loc);
  virtual void _AddItemsWaitingForInspect(const Location& loc, const std::vector<ScanItem>& items);
  virtual void _SetWholeFileCheckWaitingForInspect(const Location& loc, std::optional<ScanPriority> check_priority);
  virtual void _MoveScansForLocToWaitingForInspect(const Location& loc,
                                                   std::optional<ScanPriority> check_priority = {});
  void _CB_TreeBranchesNowReady(py::Object data, const py::SetOf<Location>& ready_set);
  void _CB_InspectFailed(py::Object, py::Object) {}
  void _CB_LocReadyCleared(py::Object) {}
  // for the text of a file
  virtual void StartWaitingForData(const ScanItem& item);
  virtual void FinishedWaitingForData(const ScanItem& item);
  virtual void DropWaitingForData(const ScanItem& item);
  // for the primary scans of other files. Releasing tells whether any item went back.
  virtual void AddItemWaitingForPrimaryScan(const ScanItem& item, const py::SetOf<Location>& needed_locs,
                                            double give_up_time);
  bool WaitsForPrimaryScan(const py::Ref<CScope>& scope, const String& scan_name) const;
  virtual bool ReleaseItemsWaitingForPrimaryScan(const LocationList& scanned_locs);
  virtual bool ReleaseExpiredItemsWaitingForPrimaryScan(double now);
  virtual void DiscardItemsWaitingForPrimaryScan(const LocationList& own_locs);
  void DiscardWaitingKey(const WaitingKey& key, const py::SetOf<Location>& needed_locs);
  bool RequeueWaitingItems(const std::vector<ScanItem>& released);

  // ---- queue_documents.cpp: what the user is looking at goes first
  virtual void UpdateForVisibleDocuments(const Location& active_loc, const LocationList& visible_locs);
  virtual void _MoveScansBetweenQueues(const Location& loc, const std::optional<std::vector<String>>& names_to_move,
                                       const py::Ref<_CSingleScanQueue>& from, const py::Ref<_CSingleScanQueue>& to);

  // ---- queue_report.cpp
  void PrintScanQueues(py::Object write, Py_ssize_t limit);

 private:
  bool IsCoveredByWholeFile(const py::Ref<CScope>& scope, const String& scan_name, ScanPriority priority);
  bool Place(const py::Ref<CScope>& scope, const String& scan_name, _CSingleScanQueue& queue);
  void ReplaceByWholeFile(const QueuedScopes& scopes, const py::Ref<CScope>& whole_file, const String& scan_name,
                          ScanPriority priority);
  bool RemoveWaitingForInspect(const py::SetOf<ScanItem>& waiting, const py::Ref<CScope>& scope,
                               const String& scan_name, std::optional<ScanPriority> priority);
  void Requeue(const ScanItem& item, const char* site);
  void BringForward(const Location& loc);
};

void RegisterScanQueues(py::Module& m);
