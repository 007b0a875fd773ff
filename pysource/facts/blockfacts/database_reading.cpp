// How the record store gets records and token tables from the database.
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"

using RecordStore = _CSerializedRecordStore;
using ScopeList = std::vector<py::Ref<CScope>>;

// ---- what to read

bool RecordStore::GetDatabaseReadNeeded(CScope& scope) {
  RequireUnspecialized(scope);
  if (AsideToWrite().HasScope(scope)) return true;
  return Cache()._GetPerFile(scope.loc, true)->all_db_scope_names.Contains(scope.name) && !InMemory().HasScope(scope);
}

// A small file is read whole. Of a great one, whoever wants a scope will soon want the module's names.
ScopeList RecordStore::GetScopesToReadFromDb(_CPerFileEntry& per_file, CScope& scope) const {
  if (!per_file.all_db_scope_names.Contains(scope.name)) return {};
  Py_ssize_t stored = per_file.all_db_scope_names.size(), room = fMaxRecordCount - InMemory().Length();
  if (stored < fMaxForAllScopeRead && stored <= room && !InMemory().GetScopeDictForLoc(per_file.loc))
    return {WildcardScope(per_file.loc)};
  ScopeList scopes{py::Ref<CScope>(&scope)};
  if (scope.IsTopLevelModule()) return scopes;
  if (py::Ref<CScope> module = GlobalScope(per_file.loc); !InMemory().HasScope(*module)) scopes.push_back(module);
  return scopes;
}

void RecordStore::ReadScopeIfNeeded(_CPerFileEntry& per_file, CScope& scope) {
  if (GetDatabaseReadNeeded(scope)) ReadRecordsFromDb(per_file, {py::Ref<CScope>(&scope)});
}

void RecordStore::ReadUnreadRecordsFromDb(const Location& loc) {
  py::Ref<_CPerFileEntry> per_file = Cache()._GetPerFile(loc, true);
  ScopeList unread;
  for (const ScopeName& name : py::As<OrderedSet<ScopeName>>(per_file->all_db_scope_names))
    if (py::Ref<CScope> scope = NormalizedScope(loc, name); !InMemory().HasScope(*scope)) unread.push_back(scope);
  if (!unread.empty()) ReadRecordsFromDb(*per_file, std::move(unread));
}

// ---- reading records

static void CountRead(const ScopeList& scopes) {
  if (!kDbgCacheStats) return;
  CountCacheEvent("_fSerializedStore", "db-read-calls");
  auto read_before = py::As<py::SetOf<py::Ref<CScope>>>(kDbgDbScopesRead.get());
  for (const py::Ref<CScope>& scope : scopes) {
    CountCacheEvent("_fSerializedStore", read_before.Contains(scope) ? "db-read-scope-again" : "db-read-scope-first");
    read_before.Add(scope);
  }
}

void RecordStore::ReadRecordsFromDb(_CPerFileEntry& per_file, ScopeList scope_list) {
  Trim();
  if (scope_list.size() == 1) {
    CScope& scope = scope_list.front().For("IsSpecialized");
    scope_list = GetDatabaseReadNeeded(scope) ? GetScopesToReadFromDb(per_file, scope) : ScopeList();
  }
  if (scope_list.empty()) return;
  CountRead(scope_list);

  std::vector<ScopeName> names;
  for (const py::Ref<CScope>& scope : scope_list) names.push_back(scope.For("name").name);
  py::Object rows = py::Ask<"ReadScopeDataRecords">(Cache().Database(), per_file.loc, Cache().fScanNames, names,
                                                    per_file.disk_mtime);
  if (!PyList_CheckExact(rows.get())) py::RaiseExpected("list", rows.get());
  StoreRows(per_file, py::ListOf<py::Object>(rows));

  for (const py::Ref<CScope>& scope : scope_list) {
    if (scope->name != std::string_view(kWildcardScope)) PutBackSetAside(*scope);
    else
      for (const py::Ref<CScope>& each : AsideToWrite().GetScopesForLoc(per_file.loc)) PutBackSetAside(each.For("loc"));
  }
}

bool RecordStore::IsRowOutdated(CBlockFactsKey& key) const {
  FactsKey wanted(&key);
  return _fToWriteByLoc.Get(FileOf(key)).Contains(wanted) || _fPendingDbDeletesByLoc.Get(FileOf(key)).Contains(wanted);
}

// A scope that is in memory is there with all its records, and they may be newer.
void RecordStore::StoreRows(_CPerFileEntry& per_file, const py::ListOf<py::Object>& rows) {
  Scopes begun;
  for (py::Object row : rows) {
    auto record = CBlockFactsSerializer::SerializedRecordForDatabaseTuple(row, per_file.disk_mtime);
    const py::Ref<CScope>& scope = record->key->for_scope;
    py::Assert(scope->loc == per_file.loc);
    if ((InMemory().HasScope(*scope) && !begun.Contains(scope)) || IsRowOutdated(*record->key)) continue;
    StoreSerializedRecord(*record);
    begun.Add(scope);
  }
}

void RecordStore::PutBackSetAside(CScope& scope) {
  Records records = AsideToWrite().PopValueDictForScope<_CSerializedRecord>(scope);
  for (auto [key, record] : records) InMemory().SetValue(key.For("for_scope"), record.For("key"));
}

// ---- token tables

py::Ref<CPerFileTokens> RecordStore::PerFileTokensForKey(CBlockFactsKey& key, double disk_mtime) {
  Location loc = FileOf(key);
  py::Ref<CPerFileTokens> tokens = _fPerFileTokensByLoc.Get(loc);
  if (tokens) return tokens;
  py::Object database = Cache().Database();
  try {
    py::Object data = py::Ask<"ReadFileTokenData">(database, loc, disk_mtime);
    tokens = Cache().Serializer().DecodeTokenTable(StoredBytes(data.get()));
    _fPerFileTokensByLoc.Set(loc, tokens);
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_ValueError)) throw;
    py::Print(py::Format("Corrupt token table for %R; will rescan", loc.OrNone()));
    _fPerFileTokensByLoc.Set(loc, tokens = py::New<CPerFileTokens>());
    StartOverWithoutTokens(loc);
  }
  return tokens;
}

// The new table fills with other tokens, by which the stored records would read as other names.
void RecordStore::StartOverWithoutTokens(const Location& loc) {
  RemoveRecordsForLoc(loc);
  Cache()._GetPerFile(loc, true)->CondemnStoredData();
  Cache()._EmitNeedsScanAdded({}, {loc});
}

void RecordStore::InvalidatePerFileTokensForLoc(const Location& loc) { _fPerFileTokensByLoc.Erase(loc); }
