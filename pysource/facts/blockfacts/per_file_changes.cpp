// What becomes of a file's facts when it is edited, changes on disk, or is written by another process.
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"

// ---- another version of the file

void _CPerFileEntry::UpdateDiskMtime(double new_mtime, FactsKeys& changed_key_set) {
  if (new_mtime == disk_mtime) {
    if (new_mtime == kFileDoesNotExistMtime) mtime_before_edits = 0;  // closed with its edits, it is really gone
    return;
  }
  py::Ref<_CPerFileEntry> kept(this);
  if (disk_mtime != kFileWaitingForInspectMtime) Index().changed_files.insert(loc);
  const bool was_edited = IsEdited();
  bool is_first_edit = new_mtime == kFileModifiedInMemoryMtime && IsRealOrMissing();
  double old_mtime = std::exchange(disk_mtime, new_mtime);
  // One that was closed with its edits may be edited again before anything has read its saved text.
  const double mtime_before =
      std::exchange(mtime_before_edits, is_first_edit ? std::max(old_mtime, mtime_before_edits) : 0);
  if (is_first_edit) return MoveFactsIntoMemory(old_mtime);
  bool is_latest = new_mtime >= same_since;  // unless the file's time was ahead of the clock
  if (old_mtime == kFileModifiedInMemoryMtime && IsWritable() && LooksTheSame() && is_latest) {
    same_until = std::max(same_until, new_mtime);
    MoveFactsOutOfMemory();
  } else {
    // A file that was closed with its edits has only seemed to be missing, and the database has this version of it.
    const bool may_be_stored = old_mtime == kFileDoesNotExistMtime && !clear_db;
    NoteDifference();
    InvalidateAll(changed_key_set);
    if (may_be_stored) {
      fDatabaseChanged = true;
      Cache()._GetPerFile(loc, false);       // before a write clears what is stored
      SetScansDone(String::Constant<"">());  // they have to teach again what the edits had taken back
    }
  }
  const bool may_hold_again = mtime_before == 0 || new_mtime == mtime_before;  // 0: new, or edited when first met
  if (was_edited) Store().ReviewSpared(may_hold_again);
}

void _CPerFileEntry::NoteDifference() {
  same_since = 1, same_until = 0;
  Index().AnnounceUnwatched(loc);
}

// An edit leaves most facts as they are. They become transient; the database keeps those of the text on disk.
void _CPerFileEntry::MoveFactsIntoMemory(double old_mtime) {
  SerializedRecords records = Store().GetRecordsForLoc(loc);
  if (!records.empty())  // the database has the table under the old time only
    Store().PerFileTokensForKey(records.front()->key.For("for_scope"), old_mtime);
  FactsKeys damaged;
  for (const py::Ref<_CSerializedRecord>& record : records) {
    const FactsKey& key = record->key;
    if (record->disk_mtime != old_mtime) continue;
    record->disk_mtime = kFileModifiedInMemoryMtime;
    bool holds = StillHolds(*record);
    if (Index().IsRegistered(key)) {
      if (Facts held = Index().LookupExistingSourceInfo(key)) held->SetDiskMtime(kFileModifiedInMemoryMtime);
    } else if (Facts info = holds ? CreateInfoFromSerializedRecord(*record) : Facts()) {
      Index().Hold(info);
    } else {
      Index().AddInfoKey(key);
      Index().AddNeedsScanInfoKey(key);
      if (holds) damaged.Add(key);
    }
  }
  for (const py::Ref<_CSerializedRecord>& record : records) Store().RemoveRecordForKey(record->key.For("for_scope"));
  ForgetStoredNames();
  Cache()._EmitNeedsScanAdded(damaged, {});
}

// The text that they tell of has been saved. What rests on other unsaved texts stays transient.
void _CPerFileEntry::MoveFactsOutOfMemory() {
  for (const FactsKey& key : Index().GetInfoKeysByForLoc(loc)) {
    Facts info = Index().LookupExistingSourceInfo(key);
    if (!info || Index().NeedsScan(key)) continue;
    if (info->does_not_exist) Index().RemoveInfoKey(key);
    else info->SetDiskMtime(disk_mtime);
    if (!info->IsTransient()) StoreSerialized(*info);
  }
  if (py::Ref<CPerFileTokens> tokens = Store()._fPerFileTokensByLoc.Get(loc)) tokens->MarkUnpersisted();
}

void _CPerFileEntry::InvalidateAll(FactsKeys& changed_key_set) {
  FactsKeys marked = Index().GetScannedLocInfoKeys(loc);
  marked.Add(Index().GetDependentScanKeys(loc, nullptr));
  marked.RemoveIf([&](const FactsKey& key) {
    if (Index().IsRegistered(key)) return false;
    Index().NoteScanWithoutFacts(key, {});  // the text that it read is no longer an unsaved one
    return true;
  });
  CountCacheEvent("needs-scan", "mtime-change", marked.size());
  Index().AddNeedsScanInfoKeySet(marked);
  changed_key_set.Add(marked);
  CondemnStoredData();
  ClearAllInfo();
  Store().InvalidatePerFileTokensForLoc(loc);  // else it would gather the words of every version that was ever saved
  ChangedDict changed = ChangedDict::New();
  _AddToChangedDict(changed, WildcardScope(loc));
  Cache()._EmitScopesModified(changed);
  // From a file that is gone nothing is awaited any more: else whatever is learned meanwhile would rest on it.
  if (disk_mtime == kFileDoesNotExistMtime) Cache().FinishedWithScans(WildcardScope(loc), String::Constant<"*">());
}

// ---- discarding

void _CPerFileEntry::DiscardInfoForScannedScopes(const Scopes& scanned_scopes, bool scopes_changed) {
  const Scopes* scope_set = scanned_scopes.Contains(WildcardScope(loc)) ? nullptr : &scanned_scopes;
  if (scopes_changed) Index().AddNeedsScanInfoKeySet(Index().GetDependentScanKeys(loc, scope_set));
  Index().RemoveInfoKeySet(Index().GetScannedLocInfoKeys(loc, scope_set));
}

void _CPerFileEntry::ClearAllInfo() {
  Store().RemoveRecordsForLoc(loc);
  Index().RemoveInfoKeySet(Index().GetInfoKeysByForLoc(loc));
}

// ---- another process has written the file

// Those that await their write and the transient ones. Their scans count as done, so nothing would make them again.
std::vector<Facts> _CPerFileEntry::FactsOnlyHere(FactsKeys& lost) {
  OrderedMap<FactsKey, Facts> found;
  auto pending = Store()._fToWriteByLoc.Get(loc).Copy();
  for (auto [key, record] : pending) {
    bool holds = StillHolds(record.For("dep_mtimes"));
    if (Facts info = holds ? CreateInfoFromSerializedRecord(*record) : Facts()) found[key] = info;
    else lost.Add(key);
  }
  for (const FactsKey& key : Index().GetInfoKeysByForLoc(loc)) {
    Facts info = Index().LookupExistingSourceInfo(key);
    if (!info || !info->IsTransient() || Index().NeedsScan(key)) continue;
    if (_CheckDepends({}, py::SetOf<ResolvedImport>(py::ToPython(info->resolved_imports)))) found[key] = info;
    else lost.Add(key);
  }
  return {found.values().begin(), found.values().end()};
}

void _CPerFileEntry::NoteDatabaseChanged() {
  FactsKeys lost;
  std::vector<Facts> only_here = FactsOnlyHere(lost);  // while the table that they were written with is there
  Store().InvalidatePerFileTokensForLoc(loc);
  fDatabaseChanged = true;
  ClearAllInfo();
  for (const Facts& info : only_here) {
    Store().ReadScopeIfNeeded(*this, *info->key->for_scope);
    StoreBlockFacts(*info);
  }
  if (Store().GetToWriteCount(loc) > 0) Cache().ScheduleWriteToDatabase();
  Cache()._EmitNeedsScanAdded(lost, {});
}
