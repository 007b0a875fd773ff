// Which of the scans that have read a scope must run again now that its facts have changed.
#include <string>

#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/records/namefacts/namefacts.hpp"

static void CountMark(std::string_view event) { CountCacheEvent("dep-marks", event); }

using Policy = CDerivedRefinementPolicy;

static bool SkipsAsInstance(const FactsKey& key) {
  if (!key->for_scope.For("name").IsInstance()) return false;
  CountMark("inst-skip-method");
  return true;
}

void CInfoCacheImpl::SetDerivedRefinementMarkPolicy(const py::Ref<CDerivedRefinementPolicy>& policy) {
  _fDerivedRefinementMarkPolicy = policy;
}

// A method that sets nothing on its instance has no part in the instance's facts.
bool CInfoCacheImpl::_MethodStoreSkipsInstanceDeps(const CBlockFacts& added_info) {
  if (!added_info.inst_type_equivs.empty() || !added_info._inst_domains.empty()) return false;
  py::Ref<CScope> scope = added_info.key->for_scope;
  if (FindNonNestedByte(scope->name, '.') < 0 || scope->IsInstance()) return false;
  if (_IsPrimaryKey(added_info.key)) return IsDefKind(added_info.scope_kind);
  Facts primary = GetPrimaryBlockFacts(scope);
  return primary && IsDefKind(primary->scope_kind);
}

// Derived scans feed each other, so one is marked because of another only as often as the policy allows. That counts
// what it is asked.
void CInfoCacheImpl::KeepWhatMayBeMarked(FactsKeys& dep_keys, bool skip_instances) {
  py::Ref<CDerivedRefinementPolicy> policy = _fDerivedRefinementMarkPolicy;
  dep_keys.RemoveIf([&](const FactsKey& key) {
    if (_IsPrimaryKey(key)) return false;
    if (skip_instances && SkipsAsInstance(key)) return true;
    return !Index().NeedsScan(key) && !(policy && policy->AllowMark(key));
  });
}

void CInfoCacheImpl::_MaybeInvalidateDependantScans(const CBlockFacts& added_info, FactsKeys& dep_keys,
                                                    ScanRequests& needs_scan) {
  FactsKey key = added_info.key;
  py::Assert(key->scan_name && !needs_scan.Contains(key->Request()));
  bool skip_instances = !dep_keys.empty() && _MethodStoreSkipsInstanceDeps(added_info);
  if (_IsPrimaryKey(key)) {
    if (skip_instances) dep_keys.RemoveIf(SkipsAsInstance);
  } else {
    if (key->for_scope->IsInstance()) return;
    if (added_info.IsArgOnlyRecord()) return _ScheduleArgRefreshScan(added_info, needs_scan);
    KeepWhatMayBeMarked(dep_keys, skip_instances);
  }

  // The scan that is running makes its own facts anew; and what it has read must not chase it in a circle.
  ScopeSet sources = added_info.scopes_seen.Get();
  dep_keys.RemoveIf([&](const FactsKey& other) {
    if (other->scan_name != key->scan_name) return false;
    return other->scanned_scope == key->scanned_scope ||
           (other->for_scope == key->for_scope && sources.Contains(other->scanned_scope));
  });
  if (dep_keys.empty()) return;

  if (kDbgCacheStats) {
    auto kind = [&](const FactsKey& of) { return std::string(_IsPrimaryKey(of) ? "primary" : "derived"); };
    for (const FactsKey& other : dep_keys) CountMark("from-" + kind(key) + "-to-" + kind(other));
  }
  _AddDepKeysToNeedsScan(dep_keys, needs_scan, !_IsPrimaryKey(key));
}

// A caller has told what it passes: the function's own scan may learn more now.
void CInfoCacheImpl::_ScheduleArgRefreshScan(const CBlockFacts& added_info, ScanRequests& needs_scan) {
  FactsKey key = added_info.key;
  if (key->for_scope == key->scanned_scope) return CountMark("arg-refresh-self");
  ScanAgain(BlockFactsKey(key->for_scope, key->scan_name, key->for_scope), *key, &Policy::AllowArgRefresh, needs_scan);
}

// Asks for a scan because of news from another. That takes one of the few turns that the policy gives, but only the
// first time until the scan has run. Once a def awaits no more callers, it has a free one: only changed texts make it
// await any, so scans that ask for each other in a circle come to an end.
void CInfoCacheImpl::ScanAgain(const FactsKey& refresh_key, const CBlockFactsKey& news, Allowance allow,
                               ScanRequests& needs_scan) {
  if (Index().NeedsScan(refresh_key)) return CountMark("arg-refresh-pending");
  const py::Ref<CScope> scope = refresh_key->scanned_scope;
  const py::Ref<Policy> policy = _fDerivedRefinementMarkPolicy;
  // The policy counts until the scope's own file changes. But each edit of another may tell it something new.
  const bool is_edited_elsewhere = IsEdited(LocationOf(news.scanned_scope)) && !IsEdited(LocationOf(scope));
  const bool has_free_turn = Index().to_run_again.contains(scope) && GetAwaitedCallers(scope).empty();
  if (!policy || !(is_edited_elsewhere || has_free_turn || (policy.native()->*allow)(refresh_key)))
    return CountMark("arg-refresh-denied");
  CountMark("arg-refresh-scheduled");
  Index().to_run_again.insert(scope);
  _AddDepKeysToNeedsScan({refresh_key}, needs_scan, true);
}

// Those who have searched the scope in vain may find there now what they call, or set an attribute on.
void CInfoCacheImpl::TellSeekers(const CBlockFacts& info, ScanRequests& needs_scan) {
  const CBlockFactsKey& key = *info.key;
  const bool is_frequent = key.for_scope->IsInstance() || info.IsArgOnlyRecord();  // such news gets fewer turns
  for (const FactsKey& seeker : Index().GetSeekers(key.for_scope))
    if (seeker->scanned_scope != key.scanned_scope)
      ScanAgain(seeker, key, is_frequent ? &Policy::AllowMark : &Policy::AllowArgRefresh, needs_scan);
}

std::vector<py::Ref<CScope>> CInfoCacheImpl::GetAwaitedCallers(const py::Ref<CScope>& def) {
  std::vector<py::Ref<CScope>> callers;
  Scopes only{def};
  for (const FactsKey& key : Index().GetForLocNeedsScanInfoKeys(def->loc, &only))
    if (!_IsPrimaryKey(key) && Index().IsHidden(key) && key->scanned_scope && key->scanned_scope != def)
      callers.push_back(key->scanned_scope);
  return callers;
}

// The def is being scanned without what its awaited callers pass it, and will be told. What it passes on itself then
// counts as news, too, but only where their text has changed, also if it is saved by now: in a first scan it would cost
// more than it teaches.
void CInfoCacheImpl::NoteAwaitedCallers(const py::Ref<CScope>& def) {
  auto has_new_text = [&](const py::Ref<CScope>& caller) { return HasNewText(caller->loc); };
  const std::vector<py::Ref<CScope>> callers = GetAwaitedCallers(def);
  if (callers.empty()) Index().to_run_again.erase(def);
  else Index().to_run_again.insert(def);
  if (std::ranges::any_of(callers, has_new_text)) Index().told_anew.insert(def);
}

// `def add(self, part): part.owner = self`
bool CInfoCacheImpl::SetsAttributesOfArguments(const py::Ref<CScope>& def) {
  const Facts facts = GetPrimaryBlockFacts(def);
  if (!facts) return false;
  for (auto [name, records] : facts->type_equivs) {
    std::string kinds;
    for (std::string_view record : NonNestedParts(records, ';')) kinds += KindOf(record);
    auto has = [&](char kind) { return kinds.find(kind) != kinds.npos; };
    if (has(kArgKind) && has(kSetTrailersKind) && !has(kSelfKind)) return true;
  }
  return false;
}

// A def that was scanned again for news may pass on something else, though its calls read as before. Behind an edit all
// whom it calls are told. In a first scan that would cost more than it teaches, but for those who set attributes on it.
CInfoCacheImpl::Retold CInfoCacheImpl::WhomToTellAnew(const py::Ref<CScope>& caller) {
  if (Index().told_anew.erase(caller)) return kEverybody;
  return Index().to_run_again.contains(caller) ? kThoseWhoSetAttributes : kNobody;
}

// The same call is news, too, where the def was scanned while its facts were hidden.
void CInfoCacheImpl::TellAnew(const CBlockFacts& call, FactsChange change, bool was_hidden, Retold retold,
                              ScanRequests& needs_scan) {
  const CBlockFactsKey& key = *call.key;
  const bool has_changed = change == kInfoChanged;
  const bool is_new_text = HasNewText(LocationOf(key.scanned_scope)) || HasNewText(LocationOf(key.for_scope));
  const bool was_missed = was_hidden && Index().to_run_again.contains(key.for_scope);
  if (!has_changed && (was_missed || retold == kEverybody ||
                       (retold == kThoseWhoSetAttributes && SetsAttributesOfArguments(key.for_scope))))
    _ScheduleArgRefreshScan(call, needs_scan);
  if (retold == kEverybody || (has_changed && is_new_text)) Index().told_anew.insert(key.for_scope);
}

void CInfoCacheImpl::_AddDepKeysToNeedsScan(const FactsKeys& dep_keys, ScanRequests& needs_scan, bool to_refine) {
  if (to_refine) Index().MarkToRefine(dep_keys);
  else Index().AddNeedsScanInfoKeySet(dep_keys);
  for (const FactsKey& key : dep_keys) needs_scan.Add(key->Request());
}

ScanRequests CInfoCacheImpl::RequestsFor(const FactsKeys& scan_key_set, const Locations& whole_files_set) const {
  ScanRequests requests;
  for (const Location& loc : whole_files_set)
    for (String scan_name : py::ListOf<String>(fWholeFileScanNames)) requests.Add({WildcardScope(loc), scan_name});
  for (const FactsKey& key : scan_key_set)
    if (!whole_files_set.Contains(key->scanned_scope.For("loc").loc)) requests.Add(key->Request());
  return requests;
}

void CInfoCacheImpl::_EmitNeedsScanAdded(const FactsKeys& scan_key_set, const Locations& whole_files_set,
                                         std::optional<int> priority) {
  ScanRequests requests = RequestsFor(scan_key_set, whole_files_set);
  if (!requests.empty()) Emit(this, py::Name<"needs-scan-added">(), this, requests, priority);
}
