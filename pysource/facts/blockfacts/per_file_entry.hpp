// What the cache knows of one file: which version of it the facts describe, and what the database has of it. All fresh
// facts about the file enter here, and all stored ones come back through here.
#pragma once

#include "pysource/facts/blockfacts/serialized_record.hpp"

class CBlockFacts;
class CInfoCache;
class CInfoCacheImpl;
class _CCrossFileData;
class _CSerializedRecordStore;

class _CPerFileEntry final : public py::Instance {
 public:
  py::Ref<CInfoCache> fInfoCache;
  Location loc;
  double disk_mtime = 0;
  double mtime_before_edits = 0;            // of the saved text that edits hide; 0: none
  double same_since = 1, same_until = 0;    // to other files the text looks as it did between these times, if any
  py::SetOf<ScopeName> all_db_scope_names;  // that have primary facts in the database; frozen while there are none
  py::Own<py::Tuple> fProjectLocs;          // whose data in the database covers the file
  bool clear_db = false;                    // the next write first deletes all that is stored
  bool fDatabaseChanged = false;            // by another process, since the names were read
  String fScansDone;                        // their names, joined by ","
  bool fScansDoneNeedsToBeWritten = false;
  py::Object fEOLBlindChecksum;
  py::Ref<_CCrossFileData> _fCrossFileData;
  py::Ref<_CSerializedRecordStore> _fSerializedStore;

  PY_COLLECTED(py::Instance, fInfoCache, loc, fProjectLocs, fEOLBlindChecksum, _fCrossFileData, _fSerializedStore)

  void Init(CInfoCache* info_cache, const Location& loc, double disk_mtime);

  bool IsWritable() const { return disk_mtime > 1; }                        // the time is a real one
  bool IsRealOrMissing() const { return IsWritable() || disk_mtime == 0; }  // only then the database counts
  // Also once it is closed with its edits, and seems to be missing until it is scanned again.
  bool IsEdited() const { return disk_mtime == -1 || (disk_mtime == 0 && mtime_before_edits != 0); }
  bool IsPrimaryScanDone() const;
  void SetScansDone(const String& scans_done);
  void ForgetStoredNames();
  bool LooksTheSame() const { return same_since <= same_until; }
  void NoteDifference();  // that others can see
  void NoteSame(double since, double until) { same_since = since, same_until = until; }
  void CondemnStoredData();  // nothing that the database has counts any more, and the next write deletes it

  // ---- facts. Storing tells what has changed, and clears the key's needs-scan mark.

  FactsChange StoreBlockFacts(CBlockFacts& info);
  DepMtimes _BuildDepMtimes(const ScopeSet& scopes_seen) const;
  // Whether facts still hold that rest on these. Of the file whose scan made them any change counts, of the others what
  // they show; without a scanned_loc any change of any file.
  bool _CheckDepends(const DepMtimes& dep_mtimes, const py::SetOf<ResolvedImport>& resolved_imports,
                     const Location& scanned_loc = {}) const;
  bool StillHolds(_CSerializedRecord& record) const;
  py::Ref<CBlockFacts> CreateInfoFromSerializedRecord(_CSerializedRecord& record) const;  // empty: damaged bytes

  // ---- scopes

  Scopes GetScopesInMemory() const;
  OrderedSet<ScopeName> GetScopeNamesNotInMemory() const;  // sorted
  OrderedSet<ScopeName> GetAllScopeNames() const;          // sorted
  int GetScopeCacheStatus(CScope& scope) const;            // 2 held, 1 serialized, 0 in the database, -1 unknown

  // ---- forgetting (per_file_changes.cpp)

  // The file has another version. Adds the keys whose scans must be requested again.
  void UpdateDiskMtime(double disk_mtime, OrderedSet<py::Ref<CBlockFactsKey>>& changed_key_set);
  void DiscardInfoForScannedScopes(const Scopes& scanned_scopes, bool scopes_changed);
  void ClearAllInfo();
  void NoteDatabaseChanged();  // forgets what the database has too, and keeps what exists only here

  CInfoCacheImpl& Cache() const;

 private:
  _CCrossFileData& Index() const;
  _CSerializedRecordStore& Store() const;
  FactsChange HoldInMemory(CBlockFacts& info);
  FactsChange StoreSerialized(CBlockFacts& info);
  void MoveFactsIntoMemory(double old_mtime);
  void MoveFactsOutOfMemory();
  void InvalidateAll(OrderedSet<py::Ref<CBlockFactsKey>>& changed_key_set);
  std::vector<py::Ref<CBlockFacts>> FactsOnlyHere(OrderedSet<py::Ref<CBlockFactsKey>>& lost);
};
