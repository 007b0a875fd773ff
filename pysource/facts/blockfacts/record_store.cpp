#include "pysource/facts/blockfacts/record_store.hpp"

#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"

using RecordStore = _CSerializedRecordStore;
using Record = _CSerializedRecord;

// ---- beginning and clearing

static void OnLocRemoved(PyObject* store, PyObject*, const Location& loc) {
  py::Native<RecordStore>(store)->_MaybeDiscardLocInIdle(loc);
}

py::Ref<RecordStore> RecordStore::New(CInfoCache& info_cache, Py_ssize_t record_trim_count,
                                      Py_ssize_t all_scope_read_max) {
  auto store = py::New<RecordStore>();
  store->Init(&info_cache, record_trim_count, all_scope_read_max);
  return store;
}

void RecordStore::Init(CInfoCache* info_cache, Py_ssize_t record_trim_count, Py_ssize_t all_scope_read_max) {
  // Operations that are under way rely on the parts to stay.
  if (_fRecordsByForScope) py::Raise(PyExc_RuntimeError, "the record store is initialised already");
  CDestroyable::Init({"loc-added", "loc-removed"});
  fMaxRecordCount = record_trim_count;
  fMaxForAllScopeRead = all_scope_read_max;
  _fInfoCache = py::Ref<CInfoCache>(info_cache);
  for (auto* records : {&_fRecordsByForScope, &_fTrimmedToWriteRecordsForScope, &_fTrimmedTransientRecordsForScope})
    *records = _CKeyedUsageDictByLocScope::New();
  py::Ask<"connect">(_fRecordsByForScope, py::Name<"loc-removed">(),
                     py::MakeFunction<&OnLocRemoved>("cb_loc_removed", {{"o"}, {"loc"}}, self()));
  _fToWriteByLoc = decltype(_fToWriteByLoc)::New();
  _fPerFileTokensByLoc = decltype(_fPerFileTokensByLoc)::New();
  _fPendingDbDeletesByLoc = decltype(_fPendingDbDeletesByLoc)::New();
  _fMaybeDiscardLocs = py::SetOf<Location>::New();
  spared_ = Keys::New();
}

void RecordStore::Clear() {
  InMemory().Clear();
  AsideToWrite().Clear();
  AsideTransient().Clear();
  _fToWriteByLoc.Clear();
  _fPerFileTokensByLoc.Clear();
  _fToWriteRecordCount = 0;
  spared_ = Keys::New();
  py::Check(PySet_Clear(_fMaybeDiscardLocs.OrNone()));
  if (!_fScheduledIdleToMaybeDiscardLocs) return;
  py::Ask<"idle_remove">(Scheduler(), _fScheduledIdleToMaybeDiscardLocs);
  _fScheduledIdleToMaybeDiscardLocs = {};
}

CInfoCacheImpl& RecordStore::Cache() const { return py::As<py::Ref<CInfoCacheImpl>>(_fInfoCache).For("_fAnaMgr"); }

// ---- single records

FactsChange RecordStore::StoreSerializedRecord(Record& record) {
  CBlockFactsKey& key = record.key.For("for_scope");
  FactsChange change = record.IsEquivalent(InMemory().SetValue(key, record).native());
  if (record.to_write) AddToWrite(record);
  else _DiscardFromToWrite(key);
  return change;
}

void RecordStore::AddToWrite(Record& record) {
  CBlockFactsKey& key = *record.key;
  AsideToWrite().DiscardValueForKey<Record>(key);  // an older one would be listed behind it, and win
  AsideTransient().DiscardValueForKey<Record>(key);
  Records pending = _fToWriteByLoc.Get(FileOf(key));
  if (!pending) _fToWriteByLoc.Set(FileOf(key), pending = Records::New());
  Py_ssize_t before = pending.size();
  pending.Set(record.key, py::Ref<Record>(&record));
  _fToWriteRecordCount += pending.size() - before;
}

void RecordStore::_DiscardFromToWrite(CBlockFactsKey& key) {
  FactsKey kept(&key);
  Records pending = _fToWriteByLoc.Get(FileOf(key));
  if (!pending) return;
  if (pending.Erase(kept)) --_fToWriteRecordCount;
  if (pending.empty()) _fToWriteByLoc.Erase(FileOf(key));
}

// Whether the key's row is about a saved text while that is being edited.
bool RecordStore::RestsOnEditedFile(CBlockFactsKey& key) {
  auto* cache = py::NativeOrNull<CInfoCacheImpl>(_fInfoCache.OrNone());
  if (!cache) return false;
  auto is_edited = [&](const Location& loc) { return cache->IsEdited(loc); };
  if (key.scanned_scope && is_edited(key.scanned_scope->loc)) return true;
  Facts held = cache->Index().LookupExistingSourceInfo(FactsKey(&key));
  if (!held) {  // the row was first read during the edit
    if (py::Ref<Record> record = LookupSerializedRecord(key, false))
      for (auto [loc, mtime] : record->dep_mtimes)
        if (is_edited(loc)) return true;
    return false;
  }
  // A key in a file may concern thousands of records, so the file that the last one rested on is tried first.
  if (last_edited_ && is_edited(last_edited_))
    for (const py::Ref<CScope>& scope : held->scopes_seen.Get())
      if (scope->loc == last_edited_) return true;
  for (const py::Ref<CScope>& scope : held->scopes_seen.Get())
    if (is_edited(scope->loc)) {
      last_edited_ = scope->loc;
      return true;
    }
  return false;
}

// What an edit has marked holds again if it is never saved. Should it be, the row's times tell that it is outdated.
void RecordStore::QueueDeletion(CBlockFactsKey& key) {
  if (RestsOnEditedFile(key)) {
    // What an edited file tells of itself is announced with it, and would be kept for every name ever typed.
    bool is_of_own_file = key.scanned_scope && key.scanned_scope->loc == FileOf(key) && Cache().IsEdited(FileOf(key));
    if (!is_of_own_file) spared_.Add(FactsKey(&key));
    return;
  }
  Keys keys = _fPendingDbDeletesByLoc.Get(FileOf(key));
  if (!keys) _fPendingDbDeletesByLoc.Set(FileOf(key), keys = Keys::New());
  keys.Add(FactsKey(&key));
}

void RecordStore::ReviewSpared(bool may_hold_again) {
  if (spared_.empty()) return;
  const FactsKeys keys = may_hold_again ? py::As<FactsKeys>(spared_) : FactsKeys();
  bool any_edited = false;
  for (auto [loc, per_file] : Cache()._fPerFileDict) any_edited |= per_file->IsEdited();
  if (!any_edited) spared_ = Keys::New();
  Cache().AnnounceForScopesOf(keys);  // answers were given without them
}

bool RecordStore::RemoveRecordForKey(CBlockFactsKey& key, bool remove_from_db) {
  py::Ref<Record> removed = InMemory().DiscardValueForKey<Record>(key);
  AsideToWrite().DiscardValueForKey<Record>(key);
  AsideTransient().DiscardValueForKey<Record>(key);
  _DiscardFromToWrite(key);
  if (remove_from_db && !spared_.Contains(FactsKey(&key))) QueueDeletion(key);
  return bool(removed);
}

void RecordStore::RetireRecordDbState(CBlockFactsKey& key) {
  AsideToWrite().DiscardValueForKey<Record>(key);
  _DiscardFromToWrite(key);
  if (py::Ref<Record> record = LookupSerializedRecord(key, false)) record->to_write = false;
  QueueDeletion(key);
}

py::Ref<Record> RecordStore::LookupSerializedRecord(CBlockFactsKey& key, bool move_to_first, bool include_trimmed) {
  py::Ref<Record> record = InMemory().GetValueForKey<Record>(key, move_to_first);
  if (!record && include_trimmed) record = AsideToWrite().GetValueForKey<Record>(key, move_to_first);
  if (!record && include_trimmed) record = AsideTransient().GetValueForKey<Record>(key, move_to_first);
  return record;
}

Py_ssize_t RecordStore::GetToWriteCount(const Location& loc) const {
  return loc ? _fToWriteByLoc.Get(loc).size() : _fToWriteRecordCount;
}

// ---- scopes and files

void RequireUnspecialized(CScope& scope) {
  if (scope.IsSpecialized())
    py::Raise(PyExc_ValueError, "serialized store requires an unspecialized scope: %R (unspecialized %R)", scope.self(),
              scope.UnspecializedName().OrNone());
}

absl::InlinedVector<RecordStore::Records, 3> RecordStore::GroupsOf(CScope& scope, bool include_trimmed) {
  RequireUnspecialized(scope);
  if (!include_trimmed) return {InMemory().GetValueDictForScope<Record>(scope)};
  return {InMemory().GetValueDictForScope<Record>(scope), AsideToWrite().GetValueDictForScope<Record>(scope),
          AsideTransient().GetValueDictForScope<Record>(scope)};
}

SerializedRecords RecordStore::GetRecordsForScope(CScope& scope, bool include_trimmed) {
  SerializedRecords records;
  for (const Records& group : GroupsOf(scope, include_trimmed))
    for (auto [key, record] : group)
      if (record) records.push_back(std::move(record));
  return records;
}

Py_ssize_t RecordStore::GetRecordCountForScope(CScope& scope, bool include_trimmed) {
  Py_ssize_t count = 0;
  for (const Records& group : GroupsOf(scope, include_trimmed)) count += group.size();
  return count;
}

Scopes RecordStore::GetScopesForLoc(const Location& loc, bool include_trimmed) const {
  Scopes scopes = InMemory().GetScopesForLoc(loc);
  if (include_trimmed) {
    scopes.Add(AsideToWrite().GetScopesForLoc(loc));
    scopes.Add(AsideTransient().GetScopesForLoc(loc));
  }
  return scopes;
}

SerializedRecords RecordStore::GetRecordsForLoc(const Location& loc, bool include_trimmed) {
  SerializedRecords records;
  for (const py::Ref<CScope>& scope : GetScopesForLoc(loc, include_trimmed))
    std::ranges::move(GetRecordsForScope(scope.For("IsSpecialized"), include_trimmed), std::back_inserter(records));
  return records;
}

void RecordStore::RemoveRecordsForLoc(const Location& loc) {
  InMemory().RemoveValuesForLoc(loc);
  AsideToWrite().RemoveValuesForLoc(loc);
  AsideTransient().RemoveValuesForLoc(loc);
  _fToWriteRecordCount -= _fToWriteByLoc.Get(loc).size();
  _fToWriteByLoc.Erase(loc);
}

// ---- letting go

void RecordStore::Trim(Py_ssize_t count) {
  if (count < 0) count = std::max<Py_ssize_t>(fMaxRecordCount, 0);
  if (InMemory().Length() < count) return;
  while (InMemory().Length() > count * 3 / 4) {
    auto [scope, records] = InMemory().PopLastItem<Record>();
    CountCacheEvent("_fSerializedStore", "trim-scope");
    for (auto [key, record] : records) {
      if (record.For("IsTransient").IsTransient()) AsideTransient().SetValue(key.For("for_scope"), *record);
      else if (record->to_write) AsideToWrite().SetValue(key.For("for_scope"), *record);
    }
  }
  if (!VerifiesWrites()) return;
  auto entries = Cache()._fPerFileDict.Copy();
  for (auto [loc, per_file] : entries) _DbgCheckAllScopeNames(loc, per_file.For("disk_mtime").disk_mtime);
}

void RecordStore::_MaybeDiscardLocInIdle(const Location& loc) {
  _fMaybeDiscardLocs.Add(loc);
  if (_fScheduledIdleToMaybeDiscardLocs) return;
  _fScheduledIdleToMaybeDiscardLocs =
      py::Ask<"idle_add">(Scheduler(), py::BoundMethod<"_IdleToMaybeDiscardLocs">(this));
}

void RecordStore::_IdleToMaybeDiscardLocs() {
  _fScheduledIdleToMaybeDiscardLocs = {};
  auto queued = py::As<Locations>(std::exchange(_fMaybeDiscardLocs, py::SetOf<Location>::New()));
  for (const Location& loc : queued) {
    py::Ref<_CPerFileEntry> per_file = Cache()._GetPerFile(loc, false);
    if (!per_file) continue;
    WriteOneFileToDatabase(*per_file);
    Cache().MaybeDiscardPerFile(loc);
  }
}
