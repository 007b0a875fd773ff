// The cache's entries of files: how they come, follow the editor and the database, and go.
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"

static ChangedDict WholeFiles(const Locations& locs) {
  ChangedDict changed = ChangedDict::New();
  for (const Location& loc : locs) _AddToChangedDict(changed, WildcardScope(loc));
  return changed;
}

// ---- coming

CInfoCacheImpl::PerFile CInfoCacheImpl::_GetPerFile(const Location& loc, bool create) {
  PerFile per_file = _fPerFileDict.Get(loc);
  if (per_file ? !per_file->fDatabaseChanged : !create) [[likely]]
    return per_file;
  if (!per_file) {
    double mtime = GetDiskMTime(loc);
    per_file = py::New<_CPerFileEntry>();
    per_file->Init(this, loc, mtime);
    _fPerFileDict.Set(loc, per_file);
    py::Ask<"AddFileLocToWatch">(fSavableMgr, loc);
  }
  if (per_file->IsRealOrMissing()) ReadStoredState(*per_file);
  return per_file;
}

static void ReadScansDone(_CPerFileEntry& per_file, const py::Object& database) {
  DepMtimes question = DepMtimes::New();
  question.Set(per_file.loc, per_file.disk_mtime);
  py::Object answer = py::Ask<"GetScansDone">(database, question);
  auto [scans_done, checksum] =
      py::Ask<"get", std::pair<String, py::Object>>(answer, per_file.loc, std::pair(String(), py::Object()));
  per_file.SetScansDone(scans_done ? scans_done : String::Constant<"">());
  if (per_file.fEOLBlindChecksum.IsNone()) per_file.fEOLBlindChecksum = checksum;
}

void CInfoCacheImpl::ReadStoredState(_CPerFileEntry& per_file) {
  per_file.fDatabaseChanged = false;
  auto [names, projects] = py::Ask<"ReadScopeNames", std::pair<py::Object, py::Object>>(
      Database(), per_file.loc, PrimaryScanName(), per_file.disk_mtime);
  per_file.all_db_scope_names = py::SetOf<ScopeName>(py::Object::Take(PySet_New(names.get())));
  per_file.fProjectLocs = py::As<py::Own<py::Tuple>>(projects);
  if (per_file.all_db_scope_names.empty()) {
    per_file.SetScansDone(String::Constant<"">());
  } else {
    per_file.clear_db = false;  // another process has stored the present version since the old one was condemned
    ReadScansDone(per_file, Database());
  }

  if (per_file.IsPrimaryScanDone()) {
    Store()._DbgCheckAllScopeNames(per_file.loc, per_file.disk_mtime);
    if (!per_file.all_db_scope_names.Contains(ModuleScopeName())) {
      CriticalLog("_GetPerFile(%r): no top level module scope in all_db_scope_names", per_file.loc);
      CriticalLog("  all_db_scope_names = %r", per_file.all_db_scope_names);
      CriticalLog("  fScansDone = %r", per_file.fScansDone);
      per_file.SetScansDone(String::Constant<"">());
    }
  }
  per_file.fScansDoneNeedsToBeWritten = false;
}

// ---- following

bool CInfoCacheImpl::IsEdited(const Location& loc) const {
  PerFile per_file = _fPerFileDict.Get(loc);
  return per_file && per_file->IsEdited();
}

bool CInfoCacheImpl::IsGone(const Location& loc) const {
  PerFile per_file = _fPerFileDict.Get(loc);
  return per_file && per_file->disk_mtime == kFileDoesNotExistMtime && !per_file->IsEdited();
}

bool CInfoCacheImpl::HasNewText(const Location& loc) const {
  return IsEdited(loc) || Index().changed_files.contains(loc);
}

void CInfoCacheImpl::OnSavePoint(const py::Object& savable, bool not_modified) {
  PerFile per_file = _GetPerFile(Location(py::Attr<"fLocation">(savable)), false);
  if (!per_file || !py::Ask<"_GetInitialReadCompleted", bool>(savable)) return;
  double mtime = not_modified ? py::Ask<"_GetLastKnownModTime", double>(savable) : kFileModifiedInMemoryMtime;
  if (mtime == per_file->disk_mtime) return;
  if (mtime == kFileModifiedInMemoryMtime) Store().ReadUnreadRecordsFromDb(per_file->loc);
  FactsKeys marked;
  per_file->UpdateDiskMtime(mtime, marked);
  _EmitNeedsScanAdded(marked, {});
}

void CInfoCacheImpl::_CB_ExternalDatabaseChanged(const Locations& changed_locs) {
  for (const Location& loc : changed_locs) {
    PerFile per_file = _fPerFileDict.Get(loc);
    Store()._fPendingDbDeletesByLoc.Erase(loc);  // these two would hit the other's new rows
    if (per_file) per_file->clear_db = false;
    if (per_file && per_file->IsRealOrMissing()) per_file->NoteDatabaseChanged();
    else Store().InvalidatePerFileTokensForLoc(loc);
  }
  if (!changed_locs.empty()) _EmitScopesModified(WholeFiles(changed_locs));
}

// ---- going

// The entry is also the watch on the file, which the facts that were scanned in it or rest on it need.
void CInfoCacheImpl::MaybeDiscardPerFile(const Location& loc) {
  PerFile per_file = _GetPerFile(loc, false);
  if (!per_file || per_file->clear_db || Store()._fPendingDbDeletesByLoc.Contains(loc) ||
      !Store().GetScopesForLoc(loc, true).empty() || Index().GetInfoCountForScope(WildcardScope(loc)) > 0 ||
      Index().registered.by_scanned_loc.Contains(loc) || !Index().GetDependentScanKeys(loc, nullptr).empty())
    return;
  _fPerFileDict.Erase(loc);
  // The next entry begins with the time that the file has then, and wouldn't notice that these are of another version.
  MergedFacts().InvalidateScopes(loc, std::array{WildcardScope(loc)});
  Store().InvalidatePerFileTokensForLoc(loc);  // it counts as written: the next version would be saved without one
  py::Ask<"RemoveFileLocsToWatch">(fSavableMgr, std::vector{loc});
  Index().AnnounceUnwatched(loc);
}

void CInfoCacheImpl::ClearFiles(const Locations& locs, bool clear_db) {
  Log().Log1("CInfoCache.ClearFiles called (clear_db=%r): %r", clear_db, locs);
  Locations known = locs;
  known.RemoveIf([&](const Location& loc) { return !_GetPerFile(loc, false); });
  _EmitScopesModified(WholeFiles(known));

  std::vector<PerFile> entries;
  for (const Location& loc : locs)
    if (PerFile per_file = _GetPerFile(loc, clear_db)) entries.push_back(per_file);
  for (const PerFile& per_file : entries) {
    DiscardBlockFacts(*per_file, {WildcardScope(per_file->loc)}, clear_db, true);
    if (!clear_db) continue;
    per_file->CondemnStoredData();
    _WritePerFileToDatabase(*per_file);
  }
  for (const PerFile& per_file : entries)
    if (per_file->disk_mtime == kFileModifiedInMemoryMtime && !BufferOf(per_file->loc))
      per_file->disk_mtime = kFileDoesNotExistMtime;
  for (const PerFile& per_file : entries) Index().AnnounceUnwatched(per_file->loc);
  Store().ReviewSpared(true);  // this is how an editor drops the edits of a file
}

void CInfoCacheImpl::Clear() {
  Log().Log1("CInfoCache.Clear() called");
  _EmitScopesModified(WholeFiles(py::As<Locations>(_fPerFileDict)));
  _fPerFileDict = decltype(_fPerFileDict)::New();
  for (const auto* locs : {&live_project_locs_, &dead_project_locs_, &locs_with_dead_project_data_})
    py::Check(PySet_Clear(locs->OrNone()));
  MergedFacts().Clear();
  Index().Clear();
  Store().Clear();
}

void CInfoCacheImpl::SetScanNames(py::ListOf<String> scan_names, py::ListOf<String> whole_file_scan_names) {
  if (scan_names.size() < 2) py::Raise(PyExc_ValueError, "scan names sequence must have 2+ item");
  if (!whole_file_scan_names) whole_file_scan_names = scan_names;
  for (String name : whole_file_scan_names)
    if (!py::Check(PySequence_Contains(scan_names.get(), name.OrNone())))
      py::Raise(PyExc_ValueError, "whole_file_scan_names must be a subset of scan_names");
  if (py::Equal(scan_names.get(), fScanNames.OrNone()) &&
      py::Equal(whole_file_scan_names.get(), fWholeFileScanNames.OrNone()))
    return;
  fScanNames = scan_names;
  fWholeFileScanNames = whole_file_scan_names;
  Clear();
}
