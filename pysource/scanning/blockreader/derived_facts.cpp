// The derived facts of a scan: those of each scope that learns something, all saved at the end.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"
#include "pysource/scanning/blockreader/settings.hpp"

py::DictOf<py::Ref<CScope>, Facts> CSingleScopeSecondaryScanner::DerivedInfoDict() {
  collector_.Flush();
  return fDerivedInfoDict;
}

bool CSingleScopeSecondaryScanner::_AddDerivedFor(const Location& loc) {
  return Remembered(slice_.wants_derived, loc, [&] { return Places().WantDerivedInfo(loc); });
}

Facts CSingleScopeSecondaryScanner::DerivedInfo(const py::Ref<CScope>& scope, CInferContext& ctx,
                                                const String& attribute) {
  const py::Ref<CScope> target = scope.For("Unspecialized").Unspecialized();
  const bool in_own_file = target->loc == ScannedScope().loc;
  py::Assert(in_own_file || _AddDerivedFor(target->loc));
  const FactsKey key = BlockFactsKey(target, Shared().fDerivedScanName, fScope);
  const Py_ssize_t count = CountFacts(target, ctx);
  // What a class's own methods set, such as __new__, counts whatever others have set before.
  const py::Ref<CScope> cls = ScannedScope().Parent();
  const bool is_of_own_class = cls && !cls->IsTopLevelModule() && target == cls->InstanceForClass();
  if (count < 0 || (count > kMaxDerivedMergedKeys && !is_of_own_class && !HasRoomFor(key, attribute))) {
    Log().Log1("Not adding more derived info for %r", scope);
    if (count < 0) Log().Log1("  no existing info");
    return {};
  }

  Facts derived = fDerivedInfoDict.Get(target);
  if (!derived) {
    derived = py::New<CBlockFacts>(key, InfoBytes(""),
                                   in_own_file ? Primary().DiskMtime() : Cache().GetDiskModTimeUsed(target->loc),
                                   Primary().incomplete);
    fDerivedInfoDict.Set(target, derived);
  }
  ctx.AddScopeToScopesSeen(fScope);  // so the facts of a call go when the call goes
  const ScopeSet scopes_seen = ctx.ScopesSeen();
  derived->MergeScopesSeen(scopes_seen, RestsOnTransient(scopes_seen, ctx));
  derived->MergeResolvedImports(ctx.ResolvedImports());
  return derived;
}

// Hundreds of defs may set the name of an object. Another attribute, that few of them set, is to be known all the same.
bool CSingleScopeSecondaryScanner::HasRoomFor(const FactsKey& key, const String& attribute) {
  const Facts merged = Cache().GetBlockFacts(key->for_scope);
  if (!merged) return false;
  if (merged->merged_keys.Contains(key)) return true;  // the scan's former facts make room for these
  if (!attribute) return false;
  Py_ssize_t count = 0;  // of the assignments that are known already
  for (bool inst : {false, true})
    for (std::string_view record : NonNestedParts(merged->GetInfoBytes(attribute, inst), ';'))
      count += KindOf(PopLeadingPrefixes(record).rest) == kSetKind;
  return count <= kMaxDerivedMergedKeys;
}

// Resolving a def or an instance doesn't need that scope's own facts, so there may be none yet. The engine builds them,
// or tells the context which scan is missing.
Py_ssize_t CSingleScopeSecondaryScanner::CountFacts(const py::Ref<CScope>& target, CInferContext& ctx) {
  auto count = [&] {
    return Remembered(slice_.facts_counts, target, [&] { return Cache().CountBlockFactsRecords(target); });
  };
  if (const Py_ssize_t known = count(); known >= 0) return known;
  Engine().GetBlockFacts(*target, ctx);
  slice_.facts_counts.erase(target);
  return count();
}

// On a scan that was waited for in vain, or on text that no file holds.
bool CSingleScopeSecondaryScanner::RestsOnTransient(const ScopeSet& scopes_seen, CInferContext& ctx) {
  if (ctx.NeedsScans() && !completed_needs_scan_.empty())
    for (const ScanRequest& request : ctx.NeededScans())
      if (completed_needs_scan_.Contains(request)) return true;
  for (const py::Ref<CScope>& scope : scopes_seen)
    if (!IsOnDisk(scope->loc)) return true;
  return false;
}

bool CSingleScopeSecondaryScanner::IsOnDisk(const Location& loc) {
  auto is_saved = [&](const Location& file) { return Cache().GetDiskModTimeUsed(file) > kFileWaitingForInspectMtime; };
  return Remembered(slice_.is_on_disk, loc, [&] {
    return is_saved(loc) &&
           std::ranges::all_of(py::As<std::vector<Location>>(Places().GetSecondaryLocations(loc)), is_saved);
  });
}

void CSingleScopeSecondaryScanner::_AddDerivedInfoForName(CBlockFacts& derived, bool inst, const String& name,
                                                          std::string_view ibytes) {
  if (inst && !derived.inst_type_equivs) derived.inst_type_equivs = RecordsByName::New();
  InfoBytes prefixed = _PrefixInfoBytes(ibytes, derived);
  collector_.Add(inst ? derived.inst_type_equivs : derived.type_equivs, name, std::move(prefixed));
  if (!_fScanCalled) collector_.Flush();
}

InfoBytes CSingleScopeSecondaryScanner::_PrefixInfoBytes(std::string_view ibytes, const CBlockFacts& derived) {
  const CScope &target = derived.key.For("for_scope").for_scope.For("loc"), &scanned = ScannedScope();
  const Location loc = target.loc == scanned.loc ? Location() : scanned.loc;
  const TextPiece scope_name = &target == &scanned ? TextPiece() : TextPiece(scanned.name);
  if (ibytes.find(';') == ibytes.npos) return PrefixWithLocationAndScope(ibytes, loc, scope_name);
  std::vector<InfoBytes> records;
  for (std::string_view record : NonNestedParts(ibytes, ';'))
    records.push_back(PrefixWithLocationAndScope(record, loc, scope_name));
  return JoinRecordList(TextPieces(records.begin(), records.end()));
}

void CSingleScopeSecondaryScanner::_SaveDerivedInfoDict() {
  std::vector<Facts> learned;
  for (auto [target, derived] : DerivedInfoDict()) {
    if (derived.For("type_equivs").type_equivs.empty() && derived->inst_type_equivs.empty()) continue;
    derived->FinishedBuilding();
    learned.push_back(derived);
    NoteFileRead(target->loc);  // a module that is only given an attribute isn't read for it
  }
  // Also without any: that is what drops the facts of the scan before.
  Cache().AddBlockFactsListForSingleScan(fScope, fScanName, learned, !learned.empty());
  Cache().FinishedWithScans(fScope, fScanName);
  Cache().Trim();
  Cache().NoteScopesRead(fScope, fScanName, unsaved_scopes_read_, searched_in_vain_);
  needs_second_round_ = std::ranges::any_of(
      learned, [&](const Facts& facts) { return searched_in_vain_.Contains(facts->key->for_scope); });
  if (!_fScanningWholeFile) Shared().ReportWhatWasRead(ScannedScope().loc, false);
}
