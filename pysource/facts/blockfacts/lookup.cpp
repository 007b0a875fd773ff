// The facts of a scope: gathered from wherever they lie, and merged.
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"

// A scope that waits for a scan is also one that the result rests on, so it goes into both sets.
void LookupNotes::AddToNeedsScan(const ScanRequest& request) {
  needs_scan.Add(request);
  scopes_seen.Add(request.scope);
}

void LookupNotes::See(const py::Ref<CScope>& scope) {
  // A scope is passed over when both fStableLoc and fPrimaryScanned are set. With just one of the
  // two it is still noted.
  if (scope && !(scope->fStableLoc && scope->fPrimaryScanned)) scopes_seen.Add(scope);
}

// ---- the facts of a scope in its own file

py::DictOf<FactsKey, Facts> CInfoCacheImpl::_GetInfoDictForScope(const py::Ref<CScope>& scope, LookupNotes& notes) {
  Index().TakeBackSetAside(scope);
  // What is in memory is enough when each record of the scope has its facts there too; nothing is
  // then decoded or checked with StillHolds. With records k1 and k2 but facts for k1 alone,
  // DecodeRecords goes through both and the index is asked again.
  if (auto held = Index().GetInfoDictForScope(scope)) {
    auto is_held = [&](const py::Ref<_CSerializedRecord>& record) { return held.Contains(record->key); };
    if (std::ranges::all_of(Store().GetRecordsForScope(*scope), is_held)) return held;
  }
  DecodeRecords(scope, notes);
  return Index().GetInfoDictForScope(scope);
}

// A record that rests on files that have changed, or whose bytes are damaged, is dropped and has its scan asked for.
void CInfoCacheImpl::DecodeRecords(const py::Ref<CScope>& scope, LookupNotes& notes) {
  SerializedRecords records = Store().GetRecordsForScope(*scope);
  PerFile per_file = _GetPerFile(scope->loc, true);
  FactsKeys dropped, damaged;
  for (const py::Ref<_CSerializedRecord>& record : records) {
    FactsKey key = record->key;
    Facts held = Index().GetInfoDictForScope(scope).Get(key);
    if (held && held->IsTransient()) continue;  // a later scan made it, of text that is not saved
    // Primary records are taken to hold without asking; the others have to pass StillHolds.
    bool holds = _IsPrimaryKey(key) || per_file->StillHolds(*record);
    if (!holds && key->scanned_scope && IsGone(key->scanned_scope->loc)) {  // nobody will make it anew
      Store().RemoveRecordForKey(*key, true);
      continue;
    }
    Index().AddInfoKey(key);  // only a registered key can be marked
    if (!holds) {
      CountCacheEvent("needs-scan", "depends-drop");
      if (const py::Ref<CScope>& scanned = key->scanned_scope)
        Log().Log1("_CheckDepends failed for %r: %r", scanned->loc, scanned->name);
      dropped.Add(key);
    } else if (!held) {
      if (Facts info = per_file->CreateInfoFromSerializedRecord(*record)) Index().Hold(info);
      else damaged.Add(key);
    }
  }
  // Damaged keys are treated like stale ones from here on, but also stay in their own set for the
  // signal at the end. With one stale and one damaged record, both are marked and dropped, and the
  // signal is for the damaged one.
  dropped.Add(damaged);
  if (dropped.empty()) return;

  for (const FactsKey& key : Index().AddNeedsScanInfoKeySet(dropped)) notes.AddToNeedsScan(key->Request());
  for (const FactsKey& key : dropped) Store().RemoveRecordForKey(*key);  // only now: it tells what its row rests on
  // Not every caller passes the notes on, and a scope that is left without facts never says again that it needs one.
  _EmitNeedsScanAdded(damaged, {});
}

static bool IsPresent(const _CPerFileEntry& per_file) {
  // Text that was changed in memory counts as present without asking whether the resource exists.
  return per_file.disk_mtime == kFileModifiedInMemoryMtime || py::Ask<"DoesResourceExist", bool>(per_file.loc);
}

// A scope without any facts doesn't exist, if its file's primary scan is done. But every file has a top level.
void CInfoCacheImpl::ReportMissingScope(const py::Ref<CScope>& scope, _CPerFileEntry& per_file, LookupNotes& notes) {
  bool scanned = per_file.IsPrimaryScanDone();
  // Two cases ask for nothing: the primary scan is done and the scope is not the top level, or the
  // file is not there. A top level that is missing after its scan is logged, and its scan is still
  // requested.
  if ((scanned && !scope->IsTopLevelModule()) || !IsPresent(per_file)) return;
  if (scanned) {
    CriticalLog("GetBlockFacts(%r, %r): top level module scope not read when primary scan is done", scope->loc,
                scope->name);
    CriticalLog("  scans_done = %r", per_file.fScansDone);
    CriticalLog("  all_db_scope_names = %r", per_file.all_db_scope_names);
  } else {
    CountCacheEvent("needs-scan", "no-records");
  }
  notes.AddToNeedsScan({scope, PrimaryScanName()});
}

std::vector<Facts> CInfoCacheImpl::_GetInfoListToMerge(const py::Ref<CScope>& scope, LookupNotes& notes) {
  PerFile per_file = _GetPerFile(scope->loc, true);
  if (Store().GetDatabaseReadNeeded(*scope)) Store().ReadRecordsFromDb(*per_file, {scope});
  else if (Store().GetRecordCountForScope(*scope) == 0 && Index().GetInfoCountForScope(scope) == 0)
    ReportMissingScope(scope, *per_file, notes);

  auto held = _GetInfoDictForScope(scope, notes);
  if (!held) return {};
  std::vector<Facts> facts;
  bool has_primary = false;
  for (auto [key, info] : held) {
    if (info.For("does_not_exist").does_not_exist) continue;
    if (Index().IsHidden(key)) {
      notes.AddToNeedsScan(key->Request());
      continue;
    }
    bool is_primary = _IsPrimaryKey(key);
    notes.See(key->scanned_scope);
    notes.scopes_seen.Add(info->scopes_seen.Get());
    // The primary facts go to the front, since a merge starts from the first ones. A, P and B,
    // with P primary, come out as P, A, B.
    facts.insert(is_primary ? facts.begin() : facts.end(), info);
    has_primary |= is_primary;
  }
  Scopes this_one{scope};
  for (const FactsKey& key : Index().GetForLocNeedsScanInfoKeys(scope->loc, &this_one))
    notes.AddToNeedsScan(key->Request());
  notes.See(scope);
  // Without primary facts there is nothing to merge onto, so the others are not given either. The
  // notes still carry the requests.
  if (!has_primary) return {};
  if (facts.front()->scope_kind == kInstanceKind) notes.See(scope->ClassForInstance());
  return facts;
}

// What was merged may have outlasted the facts it is made of, so that nobody has read them again.
Facts CInfoCacheImpl::GetPrimaryBlockFacts(const py::Ref<CScope>& scope) {
  Store().ReadScopeIfNeeded(*_GetPerFile(scope.For("loc").loc, true), *scope);
  LookupNotes unheeded;
  auto held = _GetInfoDictForScope(scope, unheeded);
  return held ? held.Get(BlockFactsKey(scope, PrimaryScanName(), scope)) : Facts();
}

// ---- with the secondary files

py::Own<py::Tuple> CInfoCacheImpl::_GetSecondaryFiles(const Location& primary_loc) {
  if (py::Own<py::Tuple> known = secondary_files_.Get(primary_loc)) return known;
  py::Object answer = py::Ask<"GetSecondaryLocations">(FromManager<"fAnalysisFactory">(), primary_loc);
  py::Own<py::Tuple> files(answer.IsNone() ? py::MakeTuple() : py::Object::Take(PySequence_Tuple(answer.get())));
  secondary_files_.Set(primary_loc, files);
  for (const py::Object& file : py::Each(files.get())) {
    // PyObject_GetItem honours a __missing__ of the mapping, which can make the set for a new
    // file, where a plain dict lookup would not. With b and c secondary to a, a is added under b
    // and under c.
    py::Object primaries = py::Object::Take(PyObject_GetItem(_fReverseSecondaryFiles.OrNone(), file.get()));
    py::As<py::SetOf<Location>>(primaries).Add(primary_loc);
  }
  return files;
}

Facts CInfoCacheImpl::MergeAnew(const py::Ref<CScope>& scope, const py::Own<py::Tuple>& secondary_files,
                                LookupNotes& notes) {
  notes.See(scope);
  std::vector<Facts> facts = _GetInfoListToMerge(scope, notes);
  for (const py::Object& file : py::Each(secondary_files.get()))
    std::ranges::move(_GetInfoListToMerge(scope->ReplaceLoc(Location(file)), notes), back_inserter(facts));
  if (facts.empty()) {
    Log().Log1("GetBlockFacts(%r, %r): info_list is None\n  needs_scan_set = %r", scope->loc, scope->name,
               notes.needs_scan);
    return {};
  }
  // The merge writes into a copy, so that it leaves the facts it starts from alone. With P and A
  // from the scope's own file and Q from a secondary one, A and Q are merged into the copy of P.
  Facts merged = facts.front()->Copy(false, false);
  MergeBlockFactsSeq(*merged, std::span(facts).subspan(1), {});
  return merged;
}

static py::Object RequestsOfScan(const ScanRequests& requests, const String& scan_name) {
  ScanRequests chosen;
  for (const ScanRequest& request : requests)
    if (request.scan_name == scan_name) chosen.Add(request);
  // The shared empty set lets FromMergedEntry see by identity that there is nothing to add.
  return chosen.empty() ? py::Object(kEmptyFrozenSet) : py::ToPython(Frozen{chosen});
}

static Facts FromMergedEntry(const py::Object& value, double disk_mtime, ScanRequests* needs_scan_set) {
  if (!PyTuple_CheckExact(value.OrNone()) || PyTuple_GET_SIZE(value.get()) != 2)
    py::RaiseExpected("pair", value.OrNone());
  Facts merged = py::As<Facts>(PyTuple_GET_ITEM(value.get(), 0));
  PyObject* missing_scans = PyTuple_GET_ITEM(value.get(), 1);
  if (needs_scan_set && missing_scans != kEmptyFrozenSet.get())
    needs_scan_set->Add(py::As<ScanRequests>(py::Object::Share(missing_scans)));
  // An entry can be older than the file's present disk_mtime, so the time is set anew at each hit
  // that has facts.
  if (merged) merged->SetDiskMtime(disk_mtime);
  return merged;
}

Facts CInfoCacheImpl::GetBlockFacts(const py::Ref<CScope>& scope, bool merge_secondary, ScanRequests* needs_scan_set) {
  py::Assert(scope->loc && (!needs_scan_set || needs_scan_set->empty()));
  if (!scope->loc) {
    Log().Log1("None loc passed to GetBlockFacts()");
    return {};
  }
  PerFile per_file = _GetPerFile(scope->loc, true);
  // Without secondary files to merge the tuple is empty, as it is for a file that has none, so
  // both cases share one cache entry.
  auto secondary_files = merge_secondary ? _GetSecondaryFiles(scope->loc) : py::Own<py::Tuple>(py::MakeTuple());
  if (const CScopeDependantCache::Entry* known = MergedFacts().LookupInCache(scope, secondary_files)) [[likely]]
    return FromMergedEntry(known->value, per_file->disk_mtime, needs_scan_set);

  Log().Log1("GetBlockFacts(%r, %r): not in _fMergedInfoCache", scope->loc, scope->name);
  LookupNotes notes;
  Facts merged = MergeAnew(scope, secondary_files, notes);
  // The entry is stored even when merged is empty, so a scope without facts can be a hit too. It
  // keeps the primary scan's requests alone: a miss with one primary and one other request gives
  // the caller both, and a later hit on the entry gives the primary one.
  MergedFacts().AddToCache(py::ToPython(std::pair(scope, secondary_files)),
                           py::ToPython(std::pair(merged, RequestsOfScan(notes.needs_scan, PrimaryScanName()))),
                           std::move(notes.scopes_seen));
  Log().Log1("GetBlockFacts(%r, %r): returning merged_info\n  needs_scan_set = %r", scope->loc, scope->name,
             notes.needs_scan);
  if (needs_scan_set) needs_scan_set->Add(notes.needs_scan);
  return merged;
}

// ---- counting what would be merged

Py_ssize_t CInfoCacheImpl::CountFactsInOwnFile(const py::Ref<CScope>& scope) {
  Store().ReadScopeIfNeeded(*_GetPerFile(scope->loc, true), *scope);
  LookupNotes unheeded;
  Py_ssize_t count = 0;
  bool has_primary = false;
  for (auto [key, info] : _GetInfoDictForScope(scope, unheeded)) {
    // The same choice as in _GetInfoListToMerge, with the same demand for primary facts below. The
    // two must stay in step, or the count differs from what is merged.
    if (info.For("does_not_exist").does_not_exist || Index().IsHidden(key)) continue;
    ++count;
    has_primary |= _IsPrimaryKey(key);
  }
  return has_primary ? count : 0;
}

Py_ssize_t CInfoCacheImpl::CountBlockFactsRecords(const py::Ref<CScope>& scope, bool merge_secondary) {
  Py_ssize_t count = CountFactsInOwnFile(scope);
  if (merge_secondary)
    for (const Location& file : py::As<std::vector<Location>>(_GetSecondaryFiles(scope->loc)))
      count += CountFactsInOwnFile(scope->ReplaceLoc(file));
  // No facts are told as -1 and not as 0. An own file with 3 facts, one of them primary, and a
  // secondary file with 2 but no primary give 3.
  return count > 0 ? count : -1;
}
