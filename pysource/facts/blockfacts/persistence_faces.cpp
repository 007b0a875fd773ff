#include "pysource/facts/blockfacts/persistence_faces.hpp"

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"

namespace {

using KeyedDict = _CKeyedUsageDictByLocScope;
using Record = _CSerializedRecord;
using Store = _CSerializedRecordStore;
using Entry = _CPerFileEntry;
using Cache = CInfoCacheImpl;

py::Object FileSignals() { return py::ToPython(std::vector{"loc-added", "loc-removed"}); }

// ---- the keyed dictionary. A key is anything that has a for_scope.

py::Ref<CScope> ScopeOfKey(PyObject* key) { return py::As<py::Ref<CScope>>(py::GetAttr(key, py::Name<"for_scope">())); }

py::Object SetValue(KeyedDict& dict, PyObject* key, PyObject* value) {
  if (value == Py_None) py::Raise(PyExc_AssertionError);
  return dict.SetAny(ScopeOfKey(key).For("loc"), key, value);
}

py::Object SetInGroups(CRecencyMap& groups, PyObject* key, PyObject* value) {
  py::Object for_scope = py::GetAttr(key, py::Name<"for_scope">());
  return _SetInLocScopeKeyedDict(groups, for_scope.get(), key, value == Py_None ? nullptr : value);
}

void RegisterKeyedDict(py::Module& m) {
  m.Function<&SetInGroups>("_SetInLocScopeKeyedDict", {{"loc_scope_dict"}, {"key"}, {"value"}});
  py::Class<KeyedDict>(m, "_CKeyedUsageDictByLocScope")
      .Extends<CDestroyable>()
      .Init<&KeyedDict::Init>()
      .ReadOnly<&KeyedDict::_fRecencyMap>("_fRecencyMap")
      .ReadOnly<&KeyedDict::_fScopesForLoc>("_fScopesForLoc")
      .Method<&KeyedDict::Clear>("Clear")
      .Method<&SetValue>("SetValue", {{"key"}, {"value"}})
      .Method<[](KeyedDict& dict, PyObject* key) { return dict.DiscardAny(ScopeOfKey(key).For("loc"), key); }>(
          "DiscardValueForKey", {{"key"}})
      .Method<&KeyedDict::GetAny>("GetValueForKey", {{"key"}, {"move_to_first", true}})
      .Method<[](KeyedDict& dict, CScope& scope) { return dict.GroupOf(scope, true); }>("GetValueDictForScope",
                                                                                        {{"scope"}})
      .Method<&KeyedDict::GetValueCount>("GetValueCount", {{"scope"}})
      .Method<&KeyedDict::PopGroup>("PopValueDictForScope", {{"scope"}})
      .Method<[](KeyedDict& dict, Location loc, PyObject*) { return dict.GetScopesForLoc(loc); }>(
          "GetScopesForLoc", {{"loc"}, {"include_trimmed", false}})
      .Method<&KeyedDict::GetScopeDictForLoc>("GetScopeDictForLoc", {{"loc"}})
      .Method<&KeyedDict::RemoveValuesForLoc>("RemoveValuesForLoc", {{"loc"}})
      .Method<&KeyedDict::Length>("Length")
      .Method<&KeyedDict::PopLastGroup>("PopLastItem")
      .Method<&KeyedDict::_IncrementScopeCountInScopesForLoc>("_IncrementScopeCountInScopesForLoc", {{"scope"}})
      .Method<[](KeyedDict& dict, CBlockFactsKey& key) {
        dict._DecrementScopeCountInScopesForLoc(key.for_scope.For("loc"));
      }>("_DecrementScopeCountInScopesForLoc", {{"key"}})
      .Done({{"kSignals", FileSignals()}});
}

// ---- records and their store

void RegisterRecord(py::Module& m) {
  m.Function<&_SerializedRecord>("_SerializedRecord", {{"key"},
                                                       {"serialized_data"},
                                                       {"class_ibytes"},
                                                       {"import_ibytes"},
                                                       {"scopes_seen"},
                                                       {"resolved_imports"},
                                                       {"incomplete"},
                                                       {"modified"},
                                                       {"disk_mtime"},
                                                       {"depends_transient", false},
                                                       {"dep_mtimes", nullptr}});
  py::Class<Record>(m, "_CSerializedRecord")
      .Pickled<&Record::key, &Record::serialized_data, &Record::class_ibytes, &Record::import_ibytes,
               &Record::scopes_seen, &Record::dep_mtimes, &Record::resolved_imports, &Record::depends_transient,
               &Record::incomplete, &Record::to_write, &Record::disk_mtime>()
      .ReadOnly<&Record::key>("key")
      .ReadOnly<&Record::serialized_data>("serialized_data")
      .ReadOnly<&Record::class_ibytes>("class_ibytes")
      .ReadOnly<&Record::import_ibytes>("import_ibytes")
      .ReadOnly<&Record::scopes_seen>("scopes_seen")
      .ReadOnly<&Record::dep_mtimes>("dep_mtimes")
      .ReadOnly<&Record::resolved_imports>("resolved_imports")
      .ReadOnly<&Record::depends_transient>("depends_transient")
      .ReadOnly<&Record::incomplete>("incomplete")
      .ReadOnly<&Record::to_write>("to_write")
      .ReadOnly<&Record::disk_mtime>("disk_mtime")
      .Method<[](Record& record, Record* other) { return record.IsEquivalent(other); }>("IsEquivalent", {{"other"}})
      .Method<&Record::IsTransient>("IsTransient")
      .Method<&Record::DbgValidate>("DbgValidate", {{"print_errors", true}})
      .Done();
}

FactsChange StoreRecord(Store& store, py::Ref<Record> record) {
  py::Assert(bool(record));
  return store.StoreSerializedRecord(record.For("key"));
}

void RegisterStore(py::Module& m) {
  py::Class<Store>(m, "_CSerializedRecordStore")
      .Extends<CDestroyable>()
      .Init<&Store::Init>({{"info_cache"}, {"record_trim_count"}, {"all_scope_read_max"}})
      .ReadOnly<&Store::fMaxRecordCount>("fMaxRecordCount")
      .ReadOnly<&Store::fMaxForAllScopeRead>("fMaxForAllScopeRead")
      .ReadOnly<&Store::_fInfoCache>("_fInfoCache")
      .ReadOnly<&Store::_fRecordsByForScope>("_fRecordsByForScope")
      .ReadOnly<&Store::_fToWriteByLoc>("_fToWriteByLoc")
      .ReadOnly<&Store::_fPerFileTokensByLoc>("_fPerFileTokensByLoc")
      .ReadOnly<&Store::_fTrimmedToWriteRecordsForScope>("_fTrimmedToWriteRecordsForScope")
      .ReadOnly<&Store::_fTrimmedTransientRecordsForScope>("_fTrimmedTransientRecordsForScope")
      .ReadOnly<&Store::_fToWriteRecordCount>("_fToWriteRecordCount")
      .ReadOnly<&Store::_fMaybeDiscardLocs>("_fMaybeDiscardLocs")
      .ReadOnly<&Store::_fScheduledIdleToMaybeDiscardLocs>("_fScheduledIdleToMaybeDiscardLocs")
      .ReadOnly<&Store::_fPendingDbDeletesByLoc>("_fPendingDbDeletesByLoc")
      .Method<[](Store& store) {
        if (store._fRecordsByForScope) store.Clear();
      }>("_destroy_impl")
      .Method<&Store::Clear>("Clear")
      .Method<&Store::PerFileTokensForKey>("PerFileTokensForKey", {{"key"}, {"disk_mtime"}})
      .Method<&Store::_FileTokensToWriteForLoc>("_FileTokensToWriteForLoc", {{"loc"}})
      .Method<&Store::InvalidatePerFileTokensForLoc>("InvalidatePerFileTokensForLoc", {{"loc"}})
      .Method<&StoreRecord>("StoreSerializedRecord", {{"record"}})
      .Method<&Store::RemoveRecordForKey>("RemoveRecordForKey", {{"key"}, {"remove_from_db", false}})
      .Method<&Store::RetireRecordDbState>("RetireRecordDbState", {{"key"}})
      .Method<&Store::LookupSerializedRecord>("LookupSerializedRecord",
                                              {{"key"}, {"move_to_first", true}, {"include_trimmed", false}})
      .Method<&Store::RemoveRecordsForLoc>("RemoveRecordsForLoc", {{"loc"}})
      .Method<&Store::GetRecordsForScope>("GetRecordsForScope", {{"scope"}, {"include_trimmed", true}})
      .Method<&Store::GetRecordCountForScope>("GetRecordCountForScope", {{"scope"}, {"include_trimmed", true}})
      .Method<&Store::GetRecordsForLoc>("GetRecordsForLoc", {{"loc"}, {"include_trimmed", true}})
      .Method<&Store::GetToWriteCount>("GetToWriteCount", {{"loc", nullptr}})
      .Method<&Store::_DiscardFromToWrite>("_DiscardFromToWrite", {{"key"}})
      .Method<&Store::GetScopesForLoc>("GetScopesForLoc", {{"loc"}, {"include_trimmed", false}})
      .Method<&Store::GetDatabaseReadNeeded>("GetDatabaseReadNeeded", {{"scope"}})
      .Method<&Store::Trim>("Trim", {{"count", -1}})
      .Method<&Store::WriteOneFileToDatabase>("WriteOneFileToDatabase", {{"per_file"}})
      .Method<&Store::ReadRecordsFromDb>("ReadRecordsFromDb", {{"per_file"}, {"scope_list"}})
      .Method<&Store::ReadUnreadRecordsFromDb>("ReadUnreadRecordsFromDb", {{"loc"}})
      .Method<[](Store& store, Location loc, bool create) { return store.Cache()._GetPerFile(loc, create); }>(
          "_GetPerFile", {{"loc"}, {"create"}})
      .Method<&Store::GetScopesToReadFromDb>("_CSerializedRecordStore__GetScopesToReadFromDb",
                                             {{"per_file"}, {"scope"}})
      .Method<&Store::_MaybeDiscardLocInIdle>("_MaybeDiscardLocInIdle", {{"loc"}})
      .Method<&Store::_IdleToMaybeDiscardLocs>("_IdleToMaybeDiscardLocs")
      .Method<&Store::_DbgCheckAllScopeNames>("_DbgCheckAllScopeNames", {{"loc"}, {"mtime"}, {"check_file", true}})
      .Done({{"kSignals", FileSignals()}});
}

// ---- per-file entries

bool CheckDepends(Entry& entry, DepMtimes dep_mtimes, py::FrozenSet resolved_imports) {
  return entry._CheckDepends(dep_mtimes, py::SetOf<ResolvedImport>(py::Object::Share(resolved_imports)));
}

py::Object NamesNotInMemory(Entry& entry) {
  return entry.disk_mtime == kFileModifiedInMemoryMtime ? py::MakeTuple()
                                                        : py::ToPython(entry.GetScopeNamesNotInMemory());
}

void RegisterEntry(py::Module& m) {
  py::Class<Entry>(m, "_CPerFileEntry")
      .Init<&Entry::Init>({{"info_cache"}, {"loc"}, {"disk_mtime"}})
      .ReadOnly<&Entry::fInfoCache>("fInfoCache")
      .ReadOnly<&Entry::loc>("loc")
      .ReadOnly<&Entry::disk_mtime>("disk_mtime")
      .ReadOnly<&Entry::same_since>("same_since")
      .ReadOnly<&Entry::all_db_scope_names>("all_db_scope_names")
      .ReadOnly<&Entry::fProjectLocs>("fProjectLocs")
      .Computed<[](Entry&) { return nullptr; }>("serialized_data_dict")
      .ReadOnly<&Entry::clear_db>("clear_db")
      .ReadOnly<&Entry::fDatabaseChanged>("fDatabaseChanged")
      .ReadOnly<&Entry::fScansDone>("fScansDone")
      .ReadOnly<&Entry::fScansDoneNeedsToBeWritten>("fScansDoneNeedsToBeWritten")
      .ReadOnly<&Entry::fEOLBlindChecksum>("fEOLBlindChecksum")
      .ReadOnly<&Entry::_fCrossFileData>("_fCrossFileData")
      .ReadOnly<&Entry::_fSerializedStore>("_fSerializedStore")
      .Method<&Entry::ClearAllInfo>("ClearAllInfo")
      .Method<&Entry::DiscardInfoForScannedScopes>("DiscardInfoForScannedScopes",
                                                   {{"scanned_scopes"}, {"scopes_changed"}})
      .Method<&Entry::StoreBlockFacts>("StoreBlockFacts", {{"info"}})
      .Method<[](Entry& entry, std::optional<ScopeSet> seen) {
        return entry._BuildDepMtimes(seen.value_or(ScopeSet()));
      }>("_BuildDepMtimes", {{"scopes_seen"}})
      .Method<&CheckDepends>("_CheckDepends", {{"dep_mtimes"}, {"resolved_imports"}})
      .Method<[](Entry& entry, py::Ref<Record> record) {
        return entry.CreateInfoFromSerializedRecord(record.For("key"));
      }>("CreateInfoFromSerializedRecord", {{"record"}})
      .Method<&Entry::GetScopesInMemory>("GetScopesInMemory")
      .Method<&NamesNotInMemory>("GetScopeNamesNotInMemory")
      .Method<&Entry::GetScopeCacheStatus>("GetScopeCacheStatus", {{"scope"}})
      .Method<&Entry::GetAllScopeNames>("GetAllScopeNames")
      .Method<&Entry::UpdateDiskMtime>("UpdateDiskMtime", {{"disk_mtime"}, {"changed_key_set"}})
      .Method<&Entry::NoteSame>("NoteSame", {{"since"}, {"until"}})
      .Method<&Entry::NoteDifference>("NoteDifference")
      .Method<&Entry::LooksTheSame>("LooksTheSame")
      .Method<&Entry::IsPrimaryScanDone>("IsPrimaryScanDone")
      .Method<&Entry::SetScansDone>("SetScansDone", {{"scans_done"}})
      .Done();
}

// ---- the cache

void SetScanNames(Cache& cache, PyObject* scan_names, PyObject* whole_file_scan_names) {
  auto listed = [](PyObject* names) { return py::ListOf<String>(py::Object::Take(PySequence_List(names))); };
  cache.SetScanNames(listed(scan_names), whole_file_scan_names == Py_None ? nullptr : listed(whole_file_scan_names));
}

void PrintCacheUse(Cache& cache, py::Object output) {
  if (output.IsNone()) output = py::Attr<"stdout">(py::Import("sys"));
  py::Object merged = py::GetAttr(cache.MergedFacts().self(), py::Name<"_fCache">());
  py::Ask<"write">(output, py::Format(" _fMergedInfoCache size: %zd\n", py::Length(merged.get())));
}

}  // namespace

void RegisterPersistence(py::Module& m) {
  RegisterKeyedDict(m);
  RegisterRecord(m);
  RegisterStore(m);
  RegisterEntry(m);
}

void AddPersistenceMethods(py::Class<Cache>& cache) {
  cache.Method<&Cache::_GetPerFile>("_GetPerFile", {{"loc"}, {"create"}})
      .Method<&Cache::MaybeDiscardPerFile>("MaybeDiscardPerFile", {{"loc"}})
      .Method<&Cache::Clear>("Clear")
      .Method<&SetScanNames>("SetScanNames", {{"scan_names"}, {"whole_file_scan_names", nullptr}})
      .Method<&Cache::ClearFiles>("ClearFiles", {{"loc_seq"}, {"clear_db"}})
      .Method<[](Cache& cache, PyObject*, const Locations& locs) { cache._CB_ExternalDatabaseChanged(locs); }>(
          "_CB_ExternalDatabaseChanged", {{"db"}, {"changed_loc_set"}})
      .Method<&Cache::OnSavePoint>("_CInfoCacheImpl__CB_SavableSavePoint", {{"savable"}, {"not_modified"}})
      .Method<&Cache::GetScansDoneForMultipleFiles>("GetScansDoneForMultipleFiles", {{"loc_mtime_dict"}})
      .Method<&Cache::SetEOLBlindChecksum>("SetEOLBlindChecksum", {{"loc"}, {"checksum"}, {"mtime"}})
      .Method<&Cache::ChangeScansDone>("ChangeScansDone", {{"loc"}, {"scan_name"}, {"done"}, {"mtime", nullptr}})
      .Method<&Cache::_WritePerFileToDatabase>("_WritePerFileToDatabase", {{"per_file"}})
      .Method<&Cache::_CB_WriteToDatabaseSlice>("_CB_WriteToDatabaseSlice")
      .Method<&Cache::_ScheduleWriteToDatabaseTimeout>("_ScheduleWriteToDatabaseTimeout")
      .Method<&Cache::_CancelWriteToDatabaseTimeout>("_CancelWriteToDatabaseTimeout")
      .Method<&Cache::_CB_WriteToDatabaseTimeout>("_CB_WriteToDatabaseTimeout")
      .Method<&Cache::_ScheduleIdle>("_ScheduleIdle")
      .Method<&Cache::_CB_OnIdle>("_CB_OnIdle")
      .Method<&Cache::_DoIdle>("_DoIdle")
      .Method<&PrintCacheUse>("_PrintCacheUse", {{"output", nullptr}});
}
