// How the record store hands one file's changes to the database: deletions, then the clearing, then the records.
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"
#include "pysource/text/uncollected.hpp"

using RecordStore = _CSerializedRecordStore;
using ScopeNames = py::SetOf<ScopeName>;

void RecordStore::WriteOneFileToDatabase(_CPerFileEntry& per_file) {
  SendDeletions(per_file.loc);
  if (per_file.clear_db && !SendClear(per_file)) return;
  if (per_file.IsWritable()) SendRecords(per_file);
}

void RecordStore::SendDeletions(const Location& loc) {
  Keys keys = _fPendingDbDeletesByLoc.Get(loc);
  if (!_fPendingDbDeletesByLoc.Erase(loc)) return;
  std::vector<py::Object> key_tuples;
  for (FactsKey key : keys) key_tuples.push_back(CBlockFactsSerializer::KeyTuple(key.For("for_scope")));
  py::Ask<"DeleteRecords">(Cache().Database(), key_tuples);
}

bool RecordStore::SendClear(_CPerFileEntry& per_file) {
  if (!py::Ask<"ClearInfoForFiles", bool>(Cache().Database(), std::vector{per_file.loc})) return false;
  per_file.clear_db = false;
  per_file.ForgetStoredNames();
  if (!per_file.fScansDone.empty()) per_file.fScansDoneNeedsToBeWritten = true;
  if (py::Ref<CPerFileTokens> tokens = _fPerFileTokensByLoc.Get(per_file.loc)) tokens->MarkUnpersisted();
  return true;
}

std::vector<std::pair<Location, InfoBytes>> RecordStore::_FileTokensToWriteForLoc(const Location& loc) {
  py::Ref<CPerFileTokens> tokens = _fPerFileTokensByLoc.Get(loc);
  if (!tokens || !tokens->NeedsWrite()) return {};
  return {{loc, Cache().Serializer().EncodeTokenTable(*tokens)}};
}

void RecordStore::SendRecords(_CPerFileEntry& per_file) {
  Location loc = per_file.loc;
  Records pending = _fToWriteByLoc.Get(loc);
  if (pending.empty() && !per_file.fScansDoneNeedsToBeWritten) return;
  SerializedRecords records;
  auto rows = py::ListOf<DatabaseTuple>::New();
  for (auto [key, record] : pending) {
    rows.Append(CBlockFactsSerializer::DatabaseTupleForSerializedRecord(record.For("key")));
    records.push_back(std::move(record));
  }

  _DbgCheckAllScopeNames(loc, per_file.disk_mtime, false);
  py::Ref<CPerFileTokens> tokens = _fPerFileTokensByLoc.Get(loc);
  py::Object saved =
      py::AskWith<"SaveDataForFile">(Cache().Database(), {{"eol_checksum", per_file.fEOLBlindChecksum}}, loc, rows,
                                     per_file.fScansDone, per_file.disk_mtime, _FileTokensToWriteForLoc(loc));
  if (!py::As<bool>(saved)) return;

  if (tokens) tokens->MarkWritten();
  if (!per_file.fScansDone.empty() && VerifiesWrites()) CheckModuleScopeWritten(per_file, rows);
  per_file.fScansDoneNeedsToBeWritten = false;
  NoteWritten(per_file, records);
  _DbgCheckAllScopeNames(loc, per_file.disk_mtime);
}

void RecordStore::NoteWritten(_CPerFileEntry& per_file, const SerializedRecords& records) {
  if (records.empty()) return;
  if (per_file.all_db_scope_names.empty()) per_file.all_db_scope_names = LeaveToReferenceCount(ScopeNames::New());
  String primary_scan = Cache().PrimaryScanName();
  for (const py::Ref<_CSerializedRecord>& record : records) {
    CBlockFactsKey& key = *record->key;
    record->to_write = false;
    if (key.scan_name == primary_scan) per_file.all_db_scope_names.Add(key.for_scope->name);
    _DiscardFromToWrite(key);
    if (!AsideToWrite().DiscardValueForKey<_CSerializedRecord>(key)) continue;
    // If its scope has got other records in memory meanwhile, it would never be read back.
    if (InMemory().HasScope(*key.for_scope)) InMemory().SetValue(key, *record);
    else _MaybeDiscardLocInIdle(per_file.loc);
  }
}

std::vector<Location> RecordStore::OtherFilesAwaitingWrite(const Location& scanned_loc, const String& scan_name) const {
  std::vector<Location> files;
  for (auto [loc, pending] : _fToWriteByLoc) {
    if (loc == scanned_loc) continue;
    for (auto [key, record] : pending) {
      const py::Ref<CScope>& scanned = key.For("scanned_scope").scanned_scope;
      if (!scanned || scanned->loc != scanned_loc || key->scan_name != scan_name) continue;
      files.push_back(loc);
      break;
    }
  }
  return files;
}

// ---- comparing what we believe with what is stored, for those who set kVerifyScopesWritten

static py::Object StoredNames(const py::Object& database, const Location& loc, const py::Object& scan, double mtime) {
  py::Object answer = py::Ask<"ReadScopeNames">(database, loc, scan, mtime);
  return py::As<std::pair<py::Object, py::Object>>(answer).first;
}

static ScopeNames Without(const py::Object& names, const py::Object& others) {
  py::Object all = py::Object::Take(PySet_New(names.OrNone()));
  return ScopeNames(py::Ask<"difference">(all, others));
}

void RecordStore::CheckModuleScopeWritten(_CPerFileEntry& per_file, const py::ListOf<py::Object>& rows) {
  py::Object names = StoredNames(Cache().Database(), per_file.loc, Cache().PrimaryScanName(), per_file.disk_mtime);
  if (py::Check(PySequence_Contains(names.get(), kModuleScopeName.get()))) return;
  py::Print("__WriteOneFileToDatabase error: global scope not in db when scans_done != ''");
  py::Print(py::Format("loc = %R", per_file.loc.OrNone()));
  py::Print(py::Format("scans done = %R", per_file.fScansDone.OrNone()));
  py::Print(py::Format("names_in_db = %R", names.get()));
  py::Print(py::Format("to_write_list = %R", rows.get()));
}

void RecordStore::CheckAllScopeNames(const Location& loc, double mtime, bool check_file) {
  if (!VerifiesWrites() || !(mtime > kFileWaitingForInspectMtime)) return;
  py::Object database = Cache().Database(), scan = py::Attr<"fPrimaryScanName">(Cache()._fAnaMgr);
  py::Ref<_CPerFileEntry> per_file = Cache()._GetPerFile(loc, false);
  py::Assert(bool(per_file));
  if (per_file.For("clear_db").clear_db) return;

  py::Object stored = StoredNames(database, loc, scan, mtime);
  ScopeNames unstored = Without(per_file->all_db_scope_names, stored);
  ScopeNames unknown = Without(stored, per_file->all_db_scope_names);
  if (py::gAssertions && !(unstored.empty() && unknown.empty()))
    py::Raise(PyExc_AssertionError, "Scope name mismatch for %S\n Not in db: %R\nNot in memory: %S", loc.OrNone(),
              unstored.get(), unknown.get());
  if (!check_file || !per_file->IsPrimaryScanDone()) return;

  py::Object listed = py::Ask<"_DbgGetAllScopeNames">(BlockFactsGlobal(py::Name<"factvault">()), loc, mtime);
  if (listed.IsNone()) return;
  py::Assert(Without(listed, stored).empty());
  auto extra = py::As<std::vector<ScopeName>>(Without(stored, listed));
  if (extra.empty()) return;
  py::Object rows = py::Ask<"ReadScopeDataRecords">(database, loc, std::vector{scan}, extra, mtime);
  for (const py::Object& row : py::Each(rows.get())) {
    auto record = CBlockFactsSerializer::SerializedRecordForDatabaseTuple(row, mtime);
    Facts info = Cache().Serializer().ReadBlockFacts(*record->key, mtime, record->incomplete, record->serialized_data,
                                                     *PerFileTokensForKey(*record->key, mtime));
    py::Assert(info.For("does_not_exist").does_not_exist);
  }
}

void RecordStore::_DbgCheckAllScopeNames(const Location& loc, double mtime, bool check_file) try {
  CheckAllScopeNames(loc, mtime, check_file);
} catch (const py::Error& error) {
  py::Handling handling(error);
  py::AskWith<"ReportCurrentException">(BlockFactsGlobal(py::Name<"reflect">()), {{"suppress_gui", true}});
}
