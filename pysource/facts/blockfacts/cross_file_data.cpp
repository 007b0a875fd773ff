#include "pysource/facts/blockfacts/cross_file_data.hpp"

#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/text/uncollected.hpp"

// ---- an index of keys

namespace {

void AddToIndex(const KeyIndex::ByLoc& by_dict, const py::Ref<CScope>& scope, const FactsKey& key) {
  KeyIndex::ByScope by_scope = by_dict.Get(LocationOf(scope));
  if (!by_scope) by_dict.Set(LocationOf(scope), by_scope = LeaveToReferenceCount(KeyIndex::ByScope::New()));
  KeyIndex::KeySet keys = by_scope.Get(scope);
  if (!keys) by_scope.Set(scope, keys = LeaveToReferenceCount(KeyIndex::KeySet::New()));
  keys.Add(key);
}

void DiscardFromIndex(const KeyIndex::ByLoc& by_dict, const py::Ref<CScope>& scope, const FactsKey& key) {
  KeyIndex::ByScope by_scope = by_dict.Get(LocationOf(scope));
  KeyIndex::KeySet keys = by_scope.Get(scope);
  keys.Discard(key);
  if (keys.empty()) by_scope.Erase(scope);
  if (by_scope.empty()) by_dict.Erase(LocationOf(scope));
}

FactsKeys FindInIndex(const KeyIndex::ByLoc& by_dict, const Location& loc, const Scopes* scope_set,
                      const _CCrossFileData::ScanNames* scan_name_set) {
  FactsKeys found;
  KeyIndex::ByScope by_scope = by_dict.Get(loc);
  if (!by_scope) return found;
  if (scan_name_set && scan_name_set->Contains(String::Constant<"*">())) scan_name_set = nullptr;
  auto collect = [&](const KeyIndex::KeySet& keys) {
    if (keys.empty()) return;
    for (FactsKey key : keys)
      if (key && (!scan_name_set || scan_name_set->Contains(key->scan_name))) found.Add(std::move(key));
  };
  if (scope_set)
    for (const py::Ref<CScope>& scope : *scope_set) collect(by_scope.Get(scope));
  else
    for (auto [scope, keys] : by_scope) collect(keys);
  found.Sort();
  return found;
}

}  // namespace

bool KeyIndex::Add(const FactsKey& key) {
  key.For("for_scope").for_scope.For("loc");
  if (all.Contains(key)) return false;
  all.Add(key);
  AddToIndex(by_for_loc, key->for_scope, key);
  AddToIndex(by_scanned_loc, key->scanned_scope, key);
  return true;
}

bool KeyIndex::Discard(const FactsKey& key) {
  if (!key || !all.Discard(key)) return false;
  DiscardFromIndex(by_for_loc, key->for_scope, key);
  DiscardFromIndex(by_scanned_loc, key->scanned_scope, key);
  return true;
}

void KeyIndex::Clear() {
  py::Check(PySet_Clear(all.get()));
  by_scanned_loc.Clear();
  by_for_loc.Clear();
}

// ---- beginning and clearing

// Facts that move between the two stores are in neither for a moment, so whether anything of their file is left can't
// be told now.
static void OnLocRemoved(PyObject* index, PyObject*, const Location& loc) {
  py::Native<_CCrossFileData>(index)->_fInfoCache.For("_fSerializedStore").Store()._MaybeDiscardLocInIdle(loc);
}

void _CCrossFileData::Init(py::Ref<CInfoCacheImpl> info_cache, Py_ssize_t active_scope_trim_count) {
  CDestroyable::Init({"needs-scan-keys-updated"});
  _fInfoCache = std::move(info_cache);
  _fActiveScopeTrimCount = active_scope_trim_count;
  registered.Clear();
  marked.Clear();
  py::Object cb_loc_removed = py::MakeFunction<&OnLocRemoved>("cb_loc_removed", {{"o"}, {"loc"}}, self());
  for (auto* store : {&_fInfoDictByScope, &_fTrimmedTransientInfoDict}) {
    *store = _CKeyedUsageDictByLocScope::New();
    py::CallMethod(store->get(), py::Name<"connect">(), py::Name<"loc-removed">(), cb_loc_removed);
  }
  auto make_cache = [](const char* name) {
    auto cache = py::New<CScopeDependantCache>();
    cache->Init(String(name), -1, false);
    return cache;
  };
  _fDependentScans = make_cache("_CCrossFileData._fDependentScans");
  unwatched_ = make_cache("_CCrossFileData.unwatched_");
  seekers_ = make_cache("_CCrossFileData.seekers_");
}

void _CCrossFileData::Clear() {
  registered.Clear();
  marked.Clear();
  to_refine.clear();
  Held().Clear();
  SetAside().Clear();
  Unwatched().Clear();
  DependentScans().Clear();
  Seekers().Clear();
  to_run_again.clear();
  told_anew.clear();
  changed_files.clear();
}

CInfoCacheImpl& _CCrossFileData::Cache() const { return _fInfoCache.For("_fSerializedStore"); }

// ---- keys

void _CCrossFileData::RemoveInfoKey(const FactsKey& key) {
  UpdateExistingSourceInfo(key, {});
  RemoveNeedsScanInfoKey(key);
  registered.Discard(key);
}

void _CCrossFileData::RemoveInfoKeySet(const FactsKeys& key_set) {
  RemoveNeedsScanInfoKeySet(key_set);
  for (const FactsKey& key : key_set) RemoveInfoKey(key);
}

FactsKeys _CCrossFileData::GetInfoKeysByForLoc(const Location& loc, const Scopes* scope_set,
                                               const ScanNames* scan_name_set) const {
  return FindInIndex(registered.by_for_loc, loc, scope_set, scan_name_set);
}

FactsKeys _CCrossFileData::GetScannedLocInfoKeys(const Location& loc, const Scopes* scope_set,
                                                 const ScanNames* scan_name_set) const {
  return FindInIndex(registered.by_scanned_loc, loc, scope_set, scan_name_set);
}

// ---- marks

void _CCrossFileData::AnnounceMarks(const FactsKeys* added_set, const FactsKeys* removed_set) {
  auto shown = [](const FactsKeys* keys) { return keys ? py::ToPython(*keys) : py::Object(); };
  Emit(this, py::Name<"needs-scan-keys-updated">(), this, shown(added_set), shown(removed_set));
}

bool _CCrossFileData::AddNeedsScanInfoKey(const FactsKey& key, bool emit) {
  if (!IsRegistered(key) || IsHidden(key)) return false;
  marked.Add(key);
  to_refine.erase(key);
  Cache().Store().RetireRecordDbState(*key);
  if (FactsKeys added{key}; emit) AnnounceMarks(&added, nullptr);
  return true;
}

FactsKeys _CCrossFileData::AddNeedsScanInfoKeySet(const FactsKeys& key_set) {
  String primary_scan = Cache().PrimaryScanName();
  FactsKeys added, to_report;
  for (const FactsKey& key : key_set) {
    bool is_new = AddNeedsScanInfoKey(key);
    if (is_new) added.Add(key);
    if (is_new || key.For("scan_name").scan_name == primary_scan) to_report.Add(key);
  }
  AnnounceMarks(&added, nullptr);
  return to_report;
}

void _CCrossFileData::MarkToRefine(const FactsKeys& key_set) {
  FactsKeys added;
  for (const FactsKey& key : key_set) {
    if (!IsRegistered(key) || !marked.Add(key)) continue;
    to_refine.insert(key);
    Cache().Store().RetireRecordDbState(*key);
    added.Add(key);
  }
  if (!added.empty()) AnnounceMarks(&added, nullptr);
}

void _CCrossFileData::RemoveNeedsScanInfoKey(const FactsKey& key) {
  if (NeedsScan(key)) RemoveNeedsScanInfoKeySet({key});
}

void _CCrossFileData::RemoveNeedsScanInfoKeySet(const FactsKeys& key_set) {
  FactsKeys removed;
  for (const FactsKey& key : key_set) {
    to_refine.erase(key);
    if (marked.Discard(key)) removed.Add(key);
  }
  if (!removed.empty()) AnnounceMarks(nullptr, &removed);
}

void _CCrossFileData::InvalidateForScannedLoc(const Location& loc, const Scopes* scope_set) {
  for (const FactsKey& key : GetScannedLocInfoKeys(loc, scope_set)) AddNeedsScanInfoKey(key);
}

FactsKeys _CCrossFileData::GetScannedLocNeedsScanInfoKeys(const Location& loc, const Scopes* scope_set,
                                                          const ScanNames* scan_name_set) const {
  return FindInIndex(marked.by_scanned_loc, loc, scope_set, scan_name_set);
}

FactsKeys _CCrossFileData::GetForLocNeedsScanInfoKeys(const Location& loc, const Scopes* scope_set,
                                                      const ScanNames* scan_name_set) const {
  return FindInIndex(marked.by_for_loc, loc, scope_set, scan_name_set);
}

// ---- held facts

Facts _CCrossFileData::UpdateExistingSourceInfo(const FactsKey& key, const Facts& info) {
  if (py::gAssertions) py::Assert(IsRegistered(key));
  CBlockFactsKey& its = key.For("for_scope");
  Facts before = info ? Held().SetValue(its, *info) : Held().DiscardValueForKey<CBlockFacts>(its);
  if (!before && SetAside().Length() > 0) before = SetAside().DiscardValueForKey<CBlockFacts>(its);
  if (info) Unwatched().RemoveFromCache(key);
  if (info && info->scopes_seen) DependentScans().AddToCache(key, py::ToPython(true), info->scopes_seen.Get());
  else DependentScans().RemoveFromCache(key);
  return before;
}

void _CCrossFileData::Hold(const Facts& info) {
  AddInfoKey(info->key);
  UpdateExistingSourceInfo(info->key, info);
}

Facts _CCrossFileData::LookupExistingSourceInfo(const FactsKey& key) {
  Facts held = Held().GetValueForKey<CBlockFacts>(key.For("for_scope"));
  return held ? held : SetAside().GetValueForKey<CBlockFacts>(*key);
}

_CCrossFileData::HeldFacts _CCrossFileData::GetInfoDictForScope(const py::Ref<CScope>& scope) {
  return scope ? Held().GetValueDictForScope<CBlockFacts>(*scope) : HeldFacts();
}

Py_ssize_t _CCrossFileData::GetInfoCountForScope(const py::Ref<CScope>& scope, bool include_trimmed) {
  return Held().GetValueCount(scope.For("name")) + (include_trimmed ? SetAside().GetValueCount(*scope) : 0);
}

Scopes _CCrossFileData::GetScopesWithExistingInfo(const Location& loc, bool include_trimmed) const {
  Scopes scopes = Held().GetScopesForLoc(loc);
  if (include_trimmed) scopes.Add(SetAside().GetScopesForLoc(loc));
  return scopes;
}

_CCrossFileData::HeldFacts _CCrossFileData::PopTrimmedTransientInfoDictForScope(const py::Ref<CScope>& scope) {
  return SetAside().PopValueDictForScope<CBlockFacts>(scope.For("loc"));
}

void _CCrossFileData::TakeBackSetAside(const py::Ref<CScope>& scope) {
  if (SetAside().Length() == 0) return;
  for (auto [key, info] : PopTrimmedTransientInfoDictForScope(scope))
    if (info) Hold(info);
}

static FactsKeys WithoutNone(const CScopeDependantCache::Keys& keys) {
  FactsKeys found;
  for (const py::Object& key : keys)
    if (!key.IsNone()) found.Add(py::As<FactsKey>(key));
  return found;
}

FactsKeys _CCrossFileData::GetDependentScanKeys(const Location& loc, const Scopes* scope_set) const {
  return WithoutNone(DependentScans().GetDependentKeys(loc, scope_set));
}

static void SetScopesRead(CScopeDependantCache& cache, const FactsKey& key, const ScopeSet& scopes) {
  if (scopes.empty()) cache.RemoveFromCache(key);
  else cache.AddToCache(key, py::ToPython(true), scopes);
}

void _CCrossFileData::NoteScanWithoutFacts(const FactsKey& key, const ScopeSet& scopes_seen) {
  SetScopesRead(DependentScans(), key, scopes_seen);
}

void _CCrossFileData::NoteSearchedInVain(const FactsKey& key, const ScopeSet& scopes) {
  SetScopesRead(Seekers(), key, scopes);
}

FactsKeys _CCrossFileData::GetSeekers(const py::Ref<CScope>& scope) const {
  Scopes scopes{scope};
  return WithoutNone(Seekers().GetDependentKeys(scope->loc, &scopes));
}

// That a scope is missing from unsaved text is soon found out again, and would else be kept for every name ever typed.
// What was learned by imports that lead elsewhere now wouldn't be read back; its scan is to find it and take it back.
static bool IsIrreplaceable(const CBlockFacts& info, CInfoCacheImpl& cache) {
  if (info.IsTransient()) return !(info.does_not_exist && info.DiskMtime() == kFileModifiedInMemoryMtime);
  return info.resolved_imports &&
         !cache._GetPerFile(info.key.For("for_scope").for_scope.For("loc").loc, true)
              ->_CheckDepends({}, py::SetOf<ResolvedImport>(py::ToPython(info.resolved_imports)));
}

// What a forgotten key rests on is only looked up by file, and its scopes would take far more room.
static ScopeSet FilesOf(const ScopeSet& scopes) {
  ScopeSet files;
  for (const py::Ref<CScope>& scope : scopes) files.Add(WildcardScope(scope->loc));
  return files;
}

// Facts that the store or the database can give again are forgotten with their key. Transient ones are set aside.
// A marked key stays: else its facts would come back unannounced, and its scan find nothing to tell or remove.
void _CCrossFileData::Trim(Py_ssize_t count) {
  if (count < 0) count = std::max<Py_ssize_t>(_fActiveScopeTrimCount, 0);
  if (Held().Length() < count) return;
  while (Held().Length() > count * 3 / 4) {
    auto [scope, facts] = Held().PopLastItem<CBlockFacts>();
    FactsKeys forgotten;
    for (auto [key, info] : facts) {
      if (IsIrreplaceable(info.For("IsTransient"), Cache())) SetAside().SetValue(key.For("for_scope"), *info);
      else if (!NeedsScan(key)) forgotten.Add(key);
    }
    RemoveInfoKeySet(forgotten);
    for (const FactsKey& key : forgotten)
      if (!Cache()._IsPrimaryKey(key))
        Unwatched().AddToCache(key, py::ToPython(true), FilesOf(facts.Get(key)->scopes_seen.Get()));
  }
}

void _CCrossFileData::AnnounceUnwatched(const Location& loc) {
  CScopeDependantCache::Keys keys;
  Unwatched().InvalidateScopes(loc, std::array{WildcardScope(loc)}, &keys);
  Cache().AnnounceForScopesOf(WithoutNone(keys));
}
