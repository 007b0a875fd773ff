#include "pysource/facts/blockfacts/per_file_entry.hpp"

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/uncollected.hpp"

void _CPerFileEntry::Init(CInfoCache* info_cache, const Location& file, double mtime) {
  fInfoCache = py::Ref<CInfoCache>(info_cache);
  _fCrossFileData = py::Attr<"_fCrossFileData", py::Ref<_CCrossFileData>>(fInfoCache);
  _fSerializedStore = py::Attr<"_fSerializedStore", py::Ref<_CSerializedRecordStore>>(fInfoCache);
  loc = file;
  disk_mtime = mtime;
  ForgetStoredNames();
  fProjectLocs = py::Own<py::Tuple>(py::MakeTuple());
  clear_db = fDatabaseChanged = false;
  fScansDone = String::Constant<"">();
  fScansDoneNeedsToBeWritten = true;
  fEOLBlindChecksum = {};
}

CInfoCacheImpl& _CPerFileEntry::Cache() const { return py::As<py::Ref<CInfoCacheImpl>>(fInfoCache).For("fScanNames"); }
_CCrossFileData& _CPerFileEntry::Index() const { return _fCrossFileData.For("GetInfoDictForScope"); }
_CSerializedRecordStore& _CPerFileEntry::Store() const { return _fSerializedStore.For("GetRecordsForScope"); }

// ---- what the database has

bool _CPerFileEntry::IsPrimaryScanDone() const {
  if (Cache().fScanNames.empty()) return false;
  String primary_scan = Cache().PrimaryScanName();
  if (!primary_scan || !fScansDone) py::RaiseExpected("str", Py_None);
  return fScansDone.view().find(primary_scan.view()) != std::string_view::npos;
}

void _CPerFileEntry::SetScansDone(const String& scans_done) {
  if (scans_done == fScansDone) return;
  fScansDone = scans_done;
  fScansDoneNeedsToBeWritten = true;
}

void _CPerFileEntry::ForgetStoredNames() { all_db_scope_names = py::SetOf<ScopeName>(py::Object(kEmptyFrozenSet)); }

void _CPerFileEntry::CondemnStoredData() {
  ForgetStoredNames();
  clear_db = true;
  SetScansDone(String::Constant<"">());
}

// ---- storing

FactsChange _CPerFileEntry::StoreBlockFacts(CBlockFacts& info) {
  FactsKey key = info.key;
  bool is_transient = info.IsTransient();
  // Else a mark would go on hiding the fresh facts, or those that trimming has set aside would come back instead.
  bool is_held = Index().GetInfoDictForScope(key.For("for_scope").for_scope) || is_transient ||
                 Index().NeedsScan(key) || Index().LookupExistingSourceInfo(key);
  FactsChange change = is_held ? HoldInMemory(info) : kNoChange;
  if (!is_transient)
    if (FactsChange serialized_change = StoreSerialized(info); !is_held) change = serialized_change;

  if (kDbgCacheStats) {
    const char* changes[] = {"nochange", "changed", "incomplete"};
    CountCacheEvent("store", std::string(Cache()._IsPrimaryKey(key) ? "primary-" : "derived-") + changes[change]);
  }
  return change;
}

FactsChange _CPerFileEntry::HoldInMemory(CBlockFacts& info) {
  FactsKey key = info.key;
  Index().AddInfoKey(key);
  Index().RemoveNeedsScanInfoKey(key);
  Facts before = Index().UpdateExistingSourceInfo(key, Facts(&info));
  if (!before && info.IsTransient())  // a scan that now reads unsaved text may learn what it has learned before
    if (py::Ref<_CSerializedRecord> stored = Store().LookupSerializedRecord(*key, false, true))
      before = CreateInfoFromSerializedRecord(*stored);
  return info.IsEquivalent(before.native());
}

FactsChange _CPerFileEntry::StoreSerialized(CBlockFacts& info) {
  // A scan that ends late may tell of an earlier version of the file. The table of that one counts as written, so the
  // present one would be stored without any. While the file is edited, only the facts know which is stored.
  const double stored_mtime = IsWritable() ? disk_mtime : *info.DiskMtime();
  py::Ref<CPerFileTokens> tokens = Store().PerFileTokensForKey(*FactsKey(info.key), stored_mtime);
  // Bytes that it has kept from an earlier time may be those of another table.
  info._serialized_data = Cache().Serializer().WriteBlockFacts(info, *tokens);
  py::Ref<_CSerializedRecord> record = CBlockFactsSerializer::SerializedRecordForInfo(info, tokens.native());
  record->dep_mtimes = _BuildDepMtimes(info.scopes_seen.Get());
  return Store().StoreSerializedRecord(*record);
}

DepMtimes _CPerFileEntry::_BuildDepMtimes(const ScopeSet& scopes_seen) const {
  Locations files;
  for (py::Ref<CScope> scope : scopes_seen)
    if (scope.For("loc").loc != loc) files.Add(scope->loc);
  files.Sort();
  DepMtimes mtimes = LeaveToReferenceCount(DepMtimes::New());
  for (const Location& file : files) mtimes.Set(file, *Cache().GetDiskModTimeUsed(file));
  return mtimes;
}

// ---- reading back

bool _CPerFileEntry::_CheckDepends(const DepMtimes& dep_mtimes, const py::SetOf<ResolvedImport>& resolved_imports,
                                   const Location& scanned_loc) const {
  for (auto [file, mtime] : dep_mtimes) {
    if (file == loc) continue;
    py::Ref<_CPerFileEntry> other = Cache()._fPerFileDict.Get(file);
    if (!other) other = Cache()._GetPerFile(file, true);
    if (mtime == other->disk_mtime) continue;
    if (scanned_loc && file != scanned_loc && other->same_since <= mtime && mtime <= other->same_until) continue;
    Cache().Log().Log1("mtimes mismatch for %r: %r != %r", file, mtime, other->disk_mtime);
    return false;
  }
  if (resolved_imports.empty()) return true;
  py::Ref<CPlaceStash> places = GetLocCache();
  for (ResolvedImport import : resolved_imports) {
    Location now = places.For("ResolveImportNameToLoc").ResolveImportNameToLoc(import.from_loc, import.name);
    if (now == import.target_loc) continue;
    Cache().Log().Log1("resolved-import mismatch for %r %r: %r != %r", import.from_loc, import.name, now,
                       import.target_loc);
    return false;
  }
  return true;
}

bool _CPerFileEntry::StillHolds(_CSerializedRecord& record) const {
  const py::Ref<CScope>& scanned = record.key.For("scanned_scope").scanned_scope;
  return _CheckDepends(record.dep_mtimes, record.resolved_imports, scanned ? scanned->loc : Location());
}

Facts _CPerFileEntry::CreateInfoFromSerializedRecord(_CSerializedRecord& record) const {
  CBlockFactsKey& key = record.key.For("for_scope");
  py::Ref<CPerFileTokens> tokens = Store().PerFileTokensForKey(key, disk_mtime);
  Facts info = Cache().Serializer().ReadBlockFacts(key, disk_mtime, record.incomplete, record.serialized_data, *tokens);
  if (!info) return info;
  if (!record.scopes_seen.empty()) info->MergeScopesSeen(py::As<ScopeSet>(record.scopes_seen));
  if (!record.resolved_imports.empty()) info->MergeResolvedImports(py::As<ImportSet>(record.resolved_imports));
  return info;
}

// ---- scopes

Scopes _CPerFileEntry::GetScopesInMemory() const {
  Scopes scopes = Store().GetScopesForLoc(loc, true);
  KeyIndex::ByScope registered = Index().GetForLocDict(loc);
  for (auto [scope, keys] : registered) scopes.Add(scope);
  return scopes;
}

static OrderedSet<ScopeName> NamesOf(const Scopes& scopes) {
  OrderedSet<ScopeName> names;
  for (const py::Ref<CScope>& scope : scopes) names.Add(scope.For("name").name);
  return names;
}

OrderedSet<ScopeName> _CPerFileEntry::GetScopeNamesNotInMemory() const {
  if (disk_mtime == kFileModifiedInMemoryMtime) return {};
  OrderedSet<ScopeName> in_memory = NamesOf(GetScopesInMemory());
  auto names = py::As<OrderedSet<ScopeName>>(all_db_scope_names);
  names.RemoveIf([&](const ScopeName& name) { return in_memory.Contains(name); });
  return names;
}

OrderedSet<ScopeName> _CPerFileEntry::GetAllScopeNames() const {
  OrderedSet<ScopeName> names = NamesOf(GetScopesInMemory());
  if (disk_mtime != kFileModifiedInMemoryMtime)
    for (ScopeName name : all_db_scope_names) names.Add(std::move(name));
  names.Sort();
  return names;
}

int _CPerFileEntry::GetScopeCacheStatus(CScope& scope) const {
  if (Index().GetForLocDict(loc).Contains(py::Ref<CScope>(&scope))) return 2;
  if (Store().GetRecordCountForScope(scope, false) > 0) return 1;
  return all_db_scope_names.Contains(scope.name) ? 0 : -1;
}
