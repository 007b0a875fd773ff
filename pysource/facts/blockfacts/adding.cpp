// The way by which the results of scans enter the cache.
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/outside_view.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"

namespace {

// The scopes that have changed, for "scopes-modified".
struct Changes {
  ChangedDict info = ChangedDict::New(), incomplete = ChangedDict::New();

  bool empty() const { return info.empty() && incomplete.empty(); }

  // While a key was hidden, lookups went without its facts: even equal ones are news to those who asked then.
  void Note(const py::Ref<CScope>& scope, FactsChange change, bool was_hidden) {
    if (change == kInfoChanged || was_hidden) _AddToChangedDict(info, scope);
    else if (change == kIncompleteChanged) _AddToChangedDict(incomplete, scope);
  }
};

// What a scan of a scope has left behind. The wildcard stands for all scopes of its file.
class KeysOfScan {
 public:
  KeysOfScan(const py::Ref<CScope>& scope, const String& scan_name) : scopes_{scope}, scan_names_{scan_name} {}
  FactsKeys Registered(const _CCrossFileData& index) const {
    return index.GetScannedLocInfoKeys(scopes_.front()->loc, Filter(), &scan_names_);
  }
  FactsKeys Marked(const _CCrossFileData& index) const {
    return index.GetScannedLocNeedsScanInfoKeys(scopes_.front()->loc, Filter(), &scan_names_);
  }

 private:
  const Scopes* Filter() const {
    return scopes_.front()->name == std::string_view(kWildcardScope) ? nullptr : &scopes_;
  }

  Scopes scopes_;
  _CCrossFileData::ScanNames scan_names_;
};

FactsKeys ScansThatDependOn(const py::Ref<CScope>& scope, const _CCrossFileData& index) {
  Scopes scopes{scope};
  return index.GetDependentScanKeys(scope->loc, &scopes);
}

}  // namespace

// A scan has read another version of the file than the entry knows. Is that the present one?
bool CInfoCacheImpl::CatchUpWithFile(_CPerFileEntry& per_file, double scanned_mtime) {
  if (GetDiskMTime(per_file.loc) != scanned_mtime) return false;
  FactsKeys marked;
  per_file.UpdateDiskMtime(scanned_mtime, marked);
  _EmitNeedsScanAdded(marked, {per_file.loc}, 2);
  return true;
}

AddResult CInfoCacheImpl::AddBlockFacts(const Facts& block_facts, bool allow_write) {
  FactsKey key = block_facts->key;
  py::Ref<CScope> scope = key->for_scope;
  Log().Log1("AddBlockFacts called block_facts.key %r", key);
  PerFile per_file = _GetPerFile(scope->loc, true);
  std::optional<double> mtime = block_facts->DiskMtime();
  if (mtime && *mtime != per_file->disk_mtime && !CatchUpWithFile(*per_file, *mtime)) {
    Log().Log1("  not adding info because disk_mtime differs");
    return kAddDiscarded;
  }

  FactsKeys dep_keys = ScansThatDependOn(scope, Index());
  Store().ReadScopeIfNeeded(*per_file, *scope);  // so that it is compared with what the database has
  bool was_hidden = Index().IsHidden(key);
  const bool is_unsaved_text = mtime == kFileModifiedInMemoryMtime && _IsPrimaryKey(key);
  const Facts before = is_unsaved_text ? Index().LookupExistingSourceInfo(key) : Facts();
  // Who has read a module knows what its stubs say as its own facts.
  if (py::SetOf<Location> primaries = is_unsaved_text ? PrimaryFilesOf(scope->loc) : py::SetOf<Location>())
    for (Location primary : primaries) dep_keys.Add(ScansThatDependOn(scope->ReplaceLoc(primary), Index()));
  auto change = FactsChange(per_file->StoreBlockFacts(*block_facts));
  if (is_unsaved_text && change == kInfoChanged) {
    if (before && SayTheSame(*before, *block_facts)) dep_keys = {};
    else if (before && LookTheSameFromOutside(*before, *block_facts))
      dep_keys.RemoveIf([&](const FactsKey& other) { return other->scanned_scope->loc != scope->loc; });
    else if (before || scope->IsTopLevelModule()) per_file->NoteDifference();
  }
  if (key->scan_name == PrimaryScanName()) MarkPrimaryScanned(scope.native());
  if (block_facts->does_not_exist) {  // nothing scans it any more, and names come and go while they are typed
    for (String other_scan : fScanNames) NoteScopesRead(scope, other_scan, {}, {});
    Index().to_run_again.erase(scope);
    Index().told_anew.erase(scope);
  }
  if (change == kNoChange && !was_hidden) return kAddUnchanged;

  ScanRequests needs_scan;
  if (change == kInfoChanged && !dep_keys.empty()) _MaybeInvalidateDependantScans(*block_facts, dep_keys, needs_scan);
  if (!needs_scan.empty()) Emit(this, py::Name<"needs-scan-added">(), this, needs_scan, nullptr);
  Changes changes;
  changes.Note(scope, change, was_hidden);
  _EmitScopesModified(changes.info, changes.incomplete);
  allow_write ? _DoIdle() : _ScheduleIdle();
  return change == kNoChange ? kAddUnchanged : kAddChanged;
}

void CInfoCacheImpl::AddBlockFactsListForSingleScan(const py::Ref<CScope>& scanned_scope, const String& scan_name,
                                                    const std::vector<Facts>& block_facts_list, bool allow_write) {
  Log().Log1("AddBlockFactsListForSingleScan called scan_name = %r, block_facts_list = %r", scan_name,
             block_facts_list);
  Changes changes;
  ScanRequests needs_scan;
  _GetPerFile(scanned_scope->loc, true);
  FactsKeys old_keys = KeysOfScan(scanned_scope, scan_name).Registered(Index());

  const bool is_derived = scan_name != PrimaryScanName();
  const Retold retold = is_derived ? WhomToTellAnew(scanned_scope) : kNobody;
  if (is_derived) NoteAwaitedCallers(scanned_scope);
  Scopes described;
  for (const Facts& info : block_facts_list) {
    py::Assert(info->key->scanned_scope == scanned_scope);
    py::Ref<CScope> scope = info->key->for_scope;
    described.Add(scope);
    PerFile per_file = _GetPerFile(scope->loc, true);
    Store().ReadScopeIfNeeded(*per_file, *scope);
    FactsKeys dep_keys = ScansThatDependOn(scope, Index());
    bool was_hidden = Index().IsHidden(info->key);
    auto change = FactsChange(per_file->StoreBlockFacts(*info));
    if (scan_name == PrimaryScanName()) MarkPrimaryScanned(scope.native());
    // A function whose own scan has learned nothing so far has no dependants, yet its first arguments are news to it.
    if (change == kInfoChanged && (!dep_keys.empty() || !_IsPrimaryKey(info->key)))
      _MaybeInvalidateDependantScans(*info, dep_keys, needs_scan);
    if (is_derived && (change == kInfoChanged || was_hidden)) TellSeekers(*info, needs_scan);
    if (is_derived && info->IsArgOnlyRecord()) TellAnew(*info, change, was_hidden, retold, needs_scan);
    changes.Note(scope, change, was_hidden);
  }

  for (const FactsKey& key : old_keys) {
    if (key->scanned_scope == scanned_scope && key->scan_name == scan_name && described.Contains(key->for_scope))
      continue;
    const Facts lost = Index().LookupExistingSourceInfo(key);
    if (Index().IsRegistered(key)) Index().RemoveInfoKey(key);  // before the def is told: its caller is awaited no more
    if (is_derived && lost && lost->IsArgOnlyRecord())
      _ScheduleArgRefreshScan(*lost, needs_scan);  // what the def learned from this call goes, too
    Store().RemoveRecordForKey(*key);
    _AddToChangedDict(changes.info, key->for_scope);
  }

  if (!needs_scan.empty()) {
    needs_scan.Remove({scanned_scope, scan_name});
    Emit(this, py::Name<"needs-scan-added">(), this, needs_scan, nullptr);
  }
  if (!changes.empty()) _EmitScopesModified(changes.info, changes.incomplete);
  allow_write ? _DoIdle() : _ScheduleIdle();
}

// Storing facts clears their key's mark, so a key that still has one was not produced again.
void CInfoCacheImpl::FinishedWithScans(const py::Ref<CScope>& scope, const String& scan_name) {
  Log().Log1("FinishedWithScans called scan_name = %r, scope = %r", scan_name, scope);
  if (!_GetPerFile(scope->loc, false)) return;
  FactsKeys leftover = KeysOfScan(scope, scan_name).Marked(Index());
  for (const FactsKey& key : leftover)
    Store().RemoveRecordForKey(*key, true);  // while the index tells what they rest on
  Index().RemoveInfoKeySet(leftover);
  AnnounceForScopesOf(leftover);
}
