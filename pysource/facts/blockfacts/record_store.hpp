// The serialized records in memory, and what each file owes to the database: records to write, rows to delete, tokens.
// The file of a key is always that of its for-scope.
#pragma once

#include "pysource/facts/blockfacts/keyed_usage_dict.hpp"
#include "pysource/facts/blockfacts/serialized_record.hpp"

class CInfoCache;
class CInfoCacheImpl;
class CPerFileTokens;
class _CPerFileEntry;

class _CSerializedRecordStore final : public CDestroyable {
 public:
  using Records = KeyedGroup<_CSerializedRecord>;
  using Keys = py::SetOf<py::Ref<CBlockFactsKey>>;

  Py_ssize_t fMaxRecordCount = 0;      // of for-scopes; reaching it starts a trim
  Py_ssize_t fMaxForAllScopeRead = 0;  // a file with fewer stored scopes is read whole
  py::Ref<CInfoCache> _fInfoCache;
  py::Ref<_CKeyedUsageDictByLocScope> _fRecordsByForScope;
  py::DictOf<Location, Records> _fToWriteByLoc;
  py::DictOf<Location, py::Ref<CPerFileTokens>> _fPerFileTokensByLoc;
  py::Ref<_CKeyedUsageDictByLocScope> _fTrimmedToWriteRecordsForScope;  // what is set aside
  py::Ref<_CKeyedUsageDictByLocScope> _fTrimmedTransientRecordsForScope;
  Py_ssize_t _fToWriteRecordCount = 0;
  py::SetOf<Location> _fMaybeDiscardLocs;
  py::Object _fScheduledIdleToMaybeDiscardLocs;  // the scheduler's tag
  py::DictOf<Location, Keys> _fPendingDbDeletesByLoc;

  PY_COLLECTED(CDestroyable, _fInfoCache, _fRecordsByForScope, _fToWriteByLoc, _fPerFileTokensByLoc,
               _fTrimmedToWriteRecordsForScope, _fTrimmedTransientRecordsForScope, _fMaybeDiscardLocs,
               _fScheduledIdleToMaybeDiscardLocs, _fPendingDbDeletesByLoc, spared_)

  static py::Ref<_CSerializedRecordStore> New(CInfoCache& info_cache, Py_ssize_t record_trim_count,
                                              Py_ssize_t all_scope_read_max);
  void Init(CInfoCache* info_cache, Py_ssize_t record_trim_count, Py_ssize_t all_scope_read_max);
  void Clear();  // the pending deletions stay

  // ---- single records (record_store.cpp)

  FactsChange StoreSerializedRecord(_CSerializedRecord& record);  // how it differs from the one before
  // Whether it was there, and not set aside. A spared row stays in the database all the same.
  bool RemoveRecordForKey(CBlockFactsKey& key, bool remove_from_db = false);
  void RetireRecordDbState(CBlockFactsKey& key);  // cancels its write and queues its row's deletion; the record stays
  void ReviewSpared(bool may_hold_again);         // when an edit has ended, with a save or without
  py::Ref<_CSerializedRecord> LookupSerializedRecord(CBlockFactsKey& key, bool move_to_first = true,
                                                     bool include_trimmed = false);
  Py_ssize_t GetToWriteCount(const Location& loc = {}) const;  // without a file, of all
  void _DiscardFromToWrite(CBlockFactsKey& key);

  // ---- scopes and files. A specialized scope is refused with ValueError.

  SerializedRecords GetRecordsForScope(CScope& scope, bool include_trimmed = true);
  Py_ssize_t GetRecordCountForScope(CScope& scope, bool include_trimmed = true);
  Scopes GetScopesForLoc(const Location& loc, bool include_trimmed = false) const;
  SerializedRecords GetRecordsForLoc(const Location& loc, bool include_trimmed = true);
  void RemoveRecordsForLoc(const Location& loc);  // its deletions and tokens stay
  void Trim(Py_ssize_t count = -1);

  // Has the file written in idle time, and its entry dropped if nothing of it is left then.
  void _MaybeDiscardLocInIdle(const Location& loc);
  void _IdleToMaybeDiscardLocs();

  // ---- reading from the database (database_reading.cpp)

  bool GetDatabaseReadNeeded(CScope& scope);
  void ReadRecordsFromDb(_CPerFileEntry& per_file, std::vector<py::Ref<CScope>> scope_list);
  void ReadScopeIfNeeded(_CPerFileEntry& per_file, CScope& scope);  // the two above, as every lookup and store has them
  void ReadUnreadRecordsFromDb(const Location& loc);
  std::vector<py::Ref<CScope>> GetScopesToReadFromDb(_CPerFileEntry& per_file, CScope& scope) const;
  py::Ref<CPerFileTokens> PerFileTokensForKey(CBlockFactsKey& key, double disk_mtime);
  void InvalidatePerFileTokensForLoc(const Location& loc);  // also whenever the file's entry is dropped

  // ---- writing to it (database_writing.cpp)

  void WriteOneFileToDatabase(_CPerFileEntry& per_file);  // what the database declines stays pending
  std::vector<std::pair<Location, InfoBytes>> _FileTokensToWriteForLoc(const Location& loc);
  std::vector<Location> OtherFilesAwaitingWrite(const Location& scanned_loc, const String& scan_name) const;
  void _DbgCheckAllScopeNames(const Location& loc, double mtime, bool check_file = true);

  CInfoCacheImpl& Cache() const;

 private:
  _CKeyedUsageDictByLocScope& InMemory() const { return _fRecordsByForScope.For("_fRecencyMap"); }
  _CKeyedUsageDictByLocScope& AsideToWrite() const { return _fTrimmedToWriteRecordsForScope.For("_fRecencyMap"); }
  _CKeyedUsageDictByLocScope& AsideTransient() const { return _fTrimmedTransientRecordsForScope.For("_fRecencyMap"); }

  absl::InlinedVector<Records, 3> GroupsOf(CScope& scope, bool include_trimmed);
  bool IsRowOutdated(CBlockFactsKey& key) const;
  void AddToWrite(_CSerializedRecord& record);
  bool RestsOnEditedFile(CBlockFactsKey& key);
  void QueueDeletion(CBlockFactsKey& key);
  void StoreRows(_CPerFileEntry& per_file, const py::ListOf<py::Object>& rows);
  void PutBackSetAside(CScope& scope);
  void StartOverWithoutTokens(const Location& loc);
  void SendDeletions(const Location& loc);
  bool SendClear(_CPerFileEntry& per_file);
  void SendRecords(_CPerFileEntry& per_file);
  void NoteWritten(_CPerFileEntry& per_file, const SerializedRecords& records);
  void CheckModuleScopeWritten(_CPerFileEntry& per_file, const py::ListOf<py::Object>& rows);
  void CheckAllScopeNames(const Location& loc, double mtime, bool check_file);

  Keys spared_;
  Location last_edited_;  // see RestsOnEditedFile
};

inline const Location& FileOf(const CBlockFactsKey& key) { return key.for_scope.For("loc").loc; }
void RequireUnspecialized(CScope& scope);
