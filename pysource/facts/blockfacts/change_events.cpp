// Keeping in step with the editor and the disk, and throwing away the facts of a file.
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"

namespace {

constexpr int kPriorityOfEdits = 1, kPriorityOfChangesOnDisk = 2;

bool IsWildcard(const ScopeName& name) { return name == std::string_view(kWildcardScope); }

// Whether nothing of the file is worth keeping once these scopes are gone.
bool LeavesNothing(const _CPerFileEntry& per_file, const std::vector<py::Ref<CScope>>& discarded, bool whole) {
  if (per_file.clear_db) return false;
  if (per_file.disk_mtime == kFileDoesNotExistMtime) return true;
  if (per_file.fScansDoneNeedsToBeWritten) return false;
  if (whole) return true;
  Scopes in_memory = per_file.GetScopesInMemory();
  return discarded.size() >= in_memory.size() &&
         std::ranges::all_of(discarded, [&](const py::Ref<CScope>& scope) { return in_memory.Contains(scope); }) &&
         per_file.Cache().Store().GetToWriteCount(per_file.loc) == 0;
}

}  // namespace

// A mark may hide facts, so what was merged with them, or without them, no longer holds.
void CInfoCacheImpl::OnNeedsScanKeysUpdated(const py::SetOf<FactsKey>& added_set,
                                            const py::SetOf<FactsKey>& removed_set) {
  auto invalidate = [&](const py::SetOf<FactsKey>& keys, const char* event) {
    if (keys.empty()) return;
    ChangedDict changed = ChangedDict::New();
    for (FactsKey key : keys) _AddToChangedDict(changed, key.For("for_scope").for_scope);
    MergedFacts().InvalidateAndCount(changed, event);
  };
  invalidate(added_set, "inval-needs-scan-add");
  invalidate(removed_set, "inval-needs-scan-remove");
}

void CInfoCacheImpl::OnImportResolutionChanged() {
  secondary_files_.Clear();
  py::Ask<"clear">(_fReverseSecondaryFiles);
}

void CInfoCacheImpl::OnScopesChanged(const py::Object& ana, const std::vector<ScopeName>& scopes) {
  Location loc(py::Attr<"fLocation">(ana));
  PerFile per_file = _fPerFileDict.Get(loc);
  if (!per_file) return;
  py::Object lines = py::Attr<"fLogicalCache">(ana);
  py::Object lines_mtime = py::Attr<"fMatchedDiskMTime">(lines);
  bool lines_of_the_disk = per_file->disk_mtime != kFileModifiedInMemoryMtime &&
                           py::Equal(lines_mtime.get(), py::ToPython(per_file->disk_mtime).get());
  if (lines_of_the_disk) return;

  per_file->SetScansDone(String::Constant<"">());
  bool whole_file = std::ranges::any_of(scopes, IsWildcard);
  Scopes edited;
  for (const ScopeName& name : scopes) edited.Add(NormalizedScope(loc, name));
  FactsKeys keys = Index().GetScannedLocInfoKeys(loc, whole_file ? nullptr : &edited);
  Index().AddNeedsScanInfoKeySet(keys);
  _EmitNeedsScanAdded(keys, whole_file ? Locations{loc} : Locations(), kPriorityOfEdits);
}

void CInfoCacheImpl::OnExternalChanges(const py::Object& locs_changed) {
  Locations known;
  for (const Location& loc : py::As<std::vector<Location>>(locs_changed))
    if (_fPerFileDict.Contains(loc)) known.Add(loc);
  FactsKeys marked;
  for (const Location& loc : known) {
    PerFile per_file = _fPerFileDict.Get(loc);
    if (!per_file || per_file->disk_mtime == kFileModifiedInMemoryMtime) continue;  // the editor's text counts
    py::Object change = py::Object::Take(PyObject_GetItem(locs_changed.get(), loc.OrNone()));
    double mtime = py::As<double>(py::Object::Take(PySequence_GetItem(change.get(), 1)));
    per_file->UpdateDiskMtime(std::max(mtime, kFileDoesNotExistMtime), marked);
  }
  _EmitNeedsScanAdded(marked, known, kPriorityOfChangesOnDisk);
}

// ---- discarding

// What a class and its methods set on instances lies in the instance scope.
Scopes CInfoCacheImpl::InstanceScopesToDiscard(const std::vector<py::Ref<CScope>>& scope_list) {
  Scopes instances;
  for (const py::Ref<CScope>& scope : scope_list) {
    if (scope.For("IsTopLevelModule").IsTopLevelModule()) continue;
    instances.Add(scope->InstanceForClass());
    if (py::Ref<CScope> parent = scope->Parent(); parent && !parent->IsTopLevelModule())
      instances.Add(parent->InstanceForClass());
  }
  return instances;
}

void CInfoCacheImpl::DiscardBlockFacts(_CPerFileEntry& per_file, const std::vector<py::Ref<CScope>>& scope_seq,
                                       bool scopes_changed, bool remove_if_empty) {
  bool whole = scope_seq.size() == 1 && IsWildcard(scope_seq.front().For("name").name);
  bool remove = remove_if_empty && LeavesNothing(per_file, scope_seq, whole);
  if (!whole && !remove) {
    Scopes instances = InstanceScopesToDiscard(scope_seq), scopes;
    scopes.Add(scope_seq);
    scopes.Add(instances);
    return per_file.DiscardInfoForScannedScopes(scopes, scopes_changed);
  }

  PerFile kept(&per_file);
  if (remove) per_file.fScansDoneNeedsToBeWritten = false;
  per_file.ClearAllInfo();
  if (!remove || !_fPerFileDict.Erase(per_file.loc)) return;
  Store().InvalidatePerFileTokensForLoc(per_file.loc);
  py::Ask<"RemoveLocToWatch">(fSavableMgr, per_file.loc);
}
