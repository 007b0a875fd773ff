// The one implementation of the info cache.
//
// Facts lie in up to three places: decoded in the cross-file index, while their scope is in use or when they exist
// nowhere else; serialized in the record store; and in the database. A lookup brings those of a scope into the first,
// and keeps what it merges of them until a scope that went into that changes.
#pragma once

#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

class CBlockFactsSerializer;
class CPlaceStash;
class _CCrossFileData;
class _CPerFileEntry;
class _CSerializedRecordStore;

using Locations = OrderedSet<Location>;

// What a lookup finds out besides the facts.
struct LookupNotes {
  ScanRequests needs_scan;
  ScopeSet scopes_seen;

  void AddToNeedsScan(const ScanRequest& request);  // its scope is seen: what was made without it goes when it comes
  void See(const py::Ref<CScope>& scope);           // unless that can never change
};

void _AddToChangedDict(const ChangedDict& changed_dict, const py::Ref<CScope>& scope);
void _MergeChangedDict(const ChangedDict& dest, const ChangedDict& src);
bool _ChangedDictHoldsScopes(py::Dict changed_dict);

class CInfoCacheImpl final : public CInfoCache {
 public:
  static constexpr int kMergedInfoTrimCount = 2000;
  static constexpr int kSerializeRecordScopeTrimCount = 20000;
  static constexpr int kCrossDataScopeTrimCount = 2000;
  static constexpr int kMaxForAllScopeRead = 50;

  using PerFile = py::Ref<_CPerFileEntry>;
  using RecordsOfFiles = py::ListOf<std::pair<Location, InfoBytes>>;

  py::ListOf<String> fScanNames;  // the first is the primary scan
  py::ListOf<String> fWholeFileScanNames;
  py::Ref<CPlaceStash> fLocCache;
  Py_ssize_t _fMaxForAllScopeRead = 0;
  py::Object _fAnaMgr, fSavableMgr, fCacheMgr;  // of the IDE; there may be no cache manager
  py::DictOf<Location, PerFile> _fPerFileDict;
  py::Ref<_CCrossFileData> _fCrossFileData;
  py::Ref<_CSerializedRecordStore> _fSerializedStore;
  py::SetOf<Location> live_project_locs_, dead_project_locs_, locs_with_dead_project_data_;
  py::Ref<CScopeDependantCache> _fMergedInfoCache;  // (scope, secondary files) -> (facts, missing primary scans)
  py::DictOf<Location, py::Own<py::Tuple>> secondary_files_;
  py::Object _fReverseSecondaryFiles;  // a defaultdict: secondary file -> set of the files that have it
  py::Object idle_callback_tag_, _fTimeoutForWriteToDatabase, _fWriteToDatabaseIdleTag;  // the scheduler's, if pending
  int _fWriteToDatabaseIdlePriority = 0;
  py::Ref<CBlockFactsSerializer> fInfoSerializer;
  py::Ref<CLogger> fLog;
  py::Ref<CDerivedRefinementPolicy> _fDerivedRefinementMarkPolicy;
  int _fDeferScopesModifiedDepth = 0;
  ChangedDict _fPendingInfoChanged, _fPendingIncompleteChanged;  // while "scopes-modified" is deferred

  PY_COLLECTED(CInfoCache, fScanNames, fWholeFileScanNames, fLocCache, _fAnaMgr, fSavableMgr, fCacheMgr, _fPerFileDict,
               _fCrossFileData, _fSerializedStore, live_project_locs_, dead_project_locs_, locs_with_dead_project_data_,
               _fMergedInfoCache, secondary_files_, _fReverseSecondaryFiles, idle_callback_tag_,
               _fTimeoutForWriteToDatabase, _fWriteToDatabaseIdleTag, fInfoSerializer, fLog,
               _fDerivedRefinementMarkPolicy, _fPendingInfoChanged, _fPendingIncompleteChanged)

  // ---- beginning, end and parts (info_cache_impl.cpp). The parts raise where Python never initialised the cache.
  void Init(py::Object ana_mgr, py::Ref<CPlaceStash> loc_cache, int write_idle_priority);
  void _destroy_impl();
  _CCrossFileData& Index() const;
  _CSerializedRecordStore& Store() const;
  CBlockFactsSerializer& Serializer() const;
  CScopeDependantCache& MergedFacts() const { return _fMergedInfoCache.For("LookupInCache"); }
  CLogger& Log() const { return fLog.For("fOutputFile"); }
  py::Object Database();
  String PrimaryScanName() const { return fScanNames[0]; }
  bool _IsPrimaryKey(const FactsKey& key) const;

  double GetDiskMTime(const Location& loc) override;
  std::optional<double> GetDiskModTimeUsed(const Location& loc, bool read_if_needed = true) override;
  py::Object BufferOf(const Location& loc) const;  // the editor's, or empty

  // ---- the facts of a scope (lookup.cpp)
  Facts GetBlockFacts(const py::Ref<CScope>& scope, bool merge_secondary = true,
                      ScanRequests* needs_scan_set = nullptr) override;
  Facts GetPrimaryBlockFacts(const py::Ref<CScope>& scope) override;
  Py_ssize_t CountBlockFactsRecords(const py::Ref<CScope>& scope, bool merge_secondary = true) override;
  py::Own<py::Tuple> _GetSecondaryFiles(const Location& primary_loc);
  std::vector<Facts> _GetInfoListToMerge(const py::Ref<CScope>& scope, LookupNotes& notes);  // the primary one first
  py::DictOf<FactsKey, Facts> _GetInfoDictForScope(const py::Ref<CScope>& scope, LookupNotes& notes);

  // ---- whole files (file_queries.cpp)
  std::vector<Facts> GetMultipleBlockFacts(const Location& loc, const std::vector<py::Ref<CScope>>& scope_seq,
                                           bool merge_secondary = true);
  OrderedSet<ScopeName> GetAllScopeNames(const Location& loc, bool include_inst_scopes = false,
                                         bool include_secondary_files = false) override;
  void ReadUnreadRecords(const Location& loc) override;
  RecordsOfFiles GetAllImports(const std::vector<Location>& loc_seq);  // joined by ";"
  RecordsOfFiles GetAllClasses(const std::vector<Location>& loc_seq);  // one by one
  InfoBytes GetAllInMemoryImports(_CPerFileEntry& per_file);
  RecordsOfFiles GetAllInMemoryClasses(_CPerFileEntry& per_file);

  // ---- results of scans (adding.cpp)
  AddResult AddBlockFacts(const Facts& block_facts, bool allow_write = false) override;
  void AddBlockFactsListForSingleScan(const py::Ref<CScope>& scanned_scope, const String& scan_name,
                                      const std::vector<Facts>& block_facts_list, bool allow_write = false) override;
  void FinishedWithScans(const py::Ref<CScope>& scope, const String& scan_name) override;

  // ---- "scopes-modified" (announcing.cpp). The dicts are handed over.
  void _EmitScopesModified(ChangedDict info_changed_dict, ChangedDict incomplete_changed_dict = {});
  void AnnounceForScopesOf(const FactsKeys& keys);  // none: emits nothing
  void _AddPrimaryFileToChangedDict(const ChangedDict& changed) const;
  py::SetOf<Location> PrimaryFilesOf(const Location& secondary) const;  // empty: nobody has asked for any
  void BeginDeferScopesModified() override;
  void FlushScopesModified() override;

  // ---- scans that must run again, and "needs-scan-added" (dependent_scans.cpp)
  void SetDerivedRefinementMarkPolicy(const py::Ref<CDerivedRefinementPolicy>& policy) override;
  void _MaybeInvalidateDependantScans(const CBlockFacts& added_info, FactsKeys& dep_keys, ScanRequests& needs_scan);
  bool _MethodStoreSkipsInstanceDeps(const CBlockFacts& added_info);
  void _ScheduleArgRefreshScan(const CBlockFacts& added_info, ScanRequests& needs_scan);
  using Allowance = bool (CDerivedRefinementPolicy::*)(const FactsKey&);
  void ScanAgain(const FactsKey& refresh_key, const CBlockFactsKey& news, Allowance allow, ScanRequests& needs_scan);
  void TellSeekers(const CBlockFacts& info, ScanRequests& needs_scan);
  std::vector<py::Ref<CScope>> GetAwaitedCallers(const py::Ref<CScope>& def) override;
  void NoteAwaitedCallers(const py::Ref<CScope>& def);
  bool SetsAttributesOfArguments(const py::Ref<CScope>& def);
  enum Retold { kNobody, kThoseWhoSetAttributes, kEverybody };
  Retold WhomToTellAnew(const py::Ref<CScope>& caller);
  void TellAnew(const CBlockFacts& call, FactsChange change, bool was_hidden, Retold retold, ScanRequests& needs_scan);
  // Marks them; doesn't announce.
  void _AddDepKeysToNeedsScan(const FactsKeys& dep_keys, ScanRequests& needs_scan, bool to_refine = false);
  void _EmitNeedsScanAdded(const FactsKeys& scan_key_set, const Locations& whole_files_set,
                           std::optional<int> priority = {});
  ScanRequests RequestsFor(const FactsKeys& scan_key_set, const Locations& whole_files_set) const;

  // ---- events (change_events.cpp)
  void OnNeedsScanKeysUpdated(const py::SetOf<FactsKey>& added_set, const py::SetOf<FactsKey>& removed_set);
  void OnImportResolutionChanged();
  void OnScopesChanged(const py::Object& ana, const std::vector<ScopeName>& scopes);
  void OnExternalChanges(const py::Object& locs_changed);
  void DiscardBlockFacts(_CPerFileEntry& per_file, const std::vector<py::Ref<CScope>>& scope_seq, bool scopes_changed,
                         bool remove_if_empty);
  static Scopes InstanceScopesToDiscard(const std::vector<py::Ref<CScope>>& scope_list);

  // ---- per-file entries (file_entries.cpp)
  PerFile _GetPerFile(const Location& loc, bool create);
  bool IsEdited(const Location& loc) const;
  bool IsGone(const Location& loc) const;
  bool HasNewText(const Location& loc) const;  // since it was first met
  void MaybeDiscardPerFile(const Location& loc);
  void Clear();  // the database stays as it is
  void SetScanNames(py::ListOf<String> scan_names, py::ListOf<String> whole_file_scan_names);
  void ClearFiles(const Locations& locs, bool clear_db);
  void _CB_ExternalDatabaseChanged(const Locations& changed_locs);
  void OnSavePoint(const py::Object& savable, bool not_modified);

  // ---- which scans are done (scans_done.cpp)
  py::DictOf<Location, py::Object> GetScansDoneForMultipleFiles(const py::DictOf<Location, py::Object>& loc_mtime_dict);
  void SetEOLBlindChecksum(const Location& loc, const py::Object& checksum, std::optional<double> mtime);
  void NoteScopesRead(const py::Ref<CScope>& scanned_scope, const String& scan_name, const ScopeSet& unsaved,
                      const ScopeSet& searched_in_vain) override;
  void ChangeScansDone(const Location& loc, const String& scan_name, bool done, std::optional<double> mtime = {});
  bool SecureResultsOfScan(const Location& loc, const String& scan_name) override;

  // ---- writing and trimming in idle time (idle_work.cpp)
  bool WriteToDatabase(const std::optional<std::vector<Location>>& loc_seq = {},
                       std::optional<double> max_time = {}) override;
  void ScheduleWriteToDatabase() override;
  void Trim() override;
  void _ScheduleIdle();
  void _DoIdle();
  void _CB_OnIdle();
  void _WritePerFileToDatabase(_CPerFileEntry& per_file);
  bool _CB_WriteToDatabaseSlice();
  void _ScheduleWriteToDatabaseTimeout();
  void _CancelWriteToDatabaseTimeout();
  void _CB_WriteToDatabaseTimeout();

 private:
  void ConnectToIde();
  void ReadStoredState(_CPerFileEntry& per_file);
  void NoteDeadProjectData(const _CPerFileEntry& per_file);
  void PurgeDeadProjectData();
  Facts MergeAnew(const py::Ref<CScope>& scope, const py::Own<py::Tuple>& secondary_files, LookupNotes& notes);
  void ReportMissingScope(const py::Ref<CScope>& scope, _CPerFileEntry& per_file, LookupNotes& notes);
  void DecodeRecords(const py::Ref<CScope>& scope, LookupNotes& notes);
  void AddClassesFromParent(const py::Ref<CScope>& scope, const RecordsOfFiles& classes);
  Py_ssize_t CountFactsInOwnFile(const py::Ref<CScope>& scope);
  bool CatchUpWithFile(_CPerFileEntry& per_file, double scanned_mtime);
  void KeepWhatMayBeMarked(FactsKeys& dep_keys, bool skip_instances);
};
