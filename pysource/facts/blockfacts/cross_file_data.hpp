// The keys of the facts that are in use, across all files: which there are, which of them are marked, the facts that
// are held for them, and which scans depend on which scopes.
//
// Emits "needs-scan-keys-updated" (this, the keys newly marked or None, the keys no longer marked or None).
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/facts/blockfacts/keyed_usage_dict.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"

class CInfoCacheImpl;

inline Location LocationOf(const py::Ref<CScope>& scope) { return scope ? scope->loc : Location(); }

// A set of keys, each also filed under its for-scope and under its scanned scope. No inner container is ever empty.
struct KeyIndex {
  using KeySet = py::SetOf<FactsKey>;
  using ByScope = py::DictOf<py::Ref<CScope>, KeySet>;
  using ByLoc = py::DictOf<Location, ByScope>;

  KeySet all = KeySet::New();
  ByLoc by_scanned_loc = ByLoc::New();
  ByLoc by_for_loc = ByLoc::New();

  bool Add(const FactsKey& key);  // whether that changed anything
  bool Discard(const FactsKey& key);
  void Clear();
};

class _CCrossFileData final : public CDestroyable {
 public:
  using HeldFacts = KeyedGroup<CBlockFacts>;
  using ScanNames = OrderedSet<String>;

  py::Ref<CInfoCacheImpl> _fInfoCache;
  Py_ssize_t _fActiveScopeTrimCount = 0;
  KeyIndex registered;
  KeyIndex marked;                          // always registered too
  absl::flat_hash_set<FactsKey> to_refine;  // always marked too
  // Scopes. blockfacts.hpp tells what these states are.
  absl::flat_hash_set<py::Ref<CScope>> to_run_again, told_anew;
  absl::flat_hash_set<Location> changed_files;  // also if they are as before by now
  py::Ref<_CKeyedUsageDictByLocScope> _fInfoDictByScope;
  py::Ref<CScopeDependantCache> _fDependentScans;
  py::Ref<_CKeyedUsageDictByLocScope> _fTrimmedTransientInfoDict;  // what is set aside

  PY_COLLECTED(CDestroyable, _fInfoCache, registered.by_scanned_loc, registered.by_for_loc, marked.by_scanned_loc,
               marked.by_for_loc, _fInfoDictByScope, _fDependentScans, _fTrimmedTransientInfoDict, unwatched_, seekers_)

  void Init(py::Ref<CInfoCacheImpl> info_cache, Py_ssize_t active_scope_trim_count);
  void Clear();  // emits nothing

  // ---- keys. Queries give them sorted; a null filter lets everything through, as does the scan name "*".
  bool IsRegistered(const FactsKey& key) const { return registered.all.Contains(key); }
  void AddInfoKey(const FactsKey& key) { registered.Add(key); }
  void RemoveInfoKey(const FactsKey& key);  // with its facts and its mark
  void RemoveInfoKeySet(const FactsKeys& key_set);
  FactsKeys GetInfoKeysByForLoc(const Location& loc, const Scopes* scope_set = nullptr,
                                const ScanNames* scan_name_set = nullptr) const;
  FactsKeys GetScannedLocInfoKeys(const Location& loc, const Scopes* scope_set = nullptr,
                                  const ScanNames* scan_name_set = nullptr) const;
  KeyIndex::ByScope GetForLocDict(const Location& for_loc) const { return registered.by_for_loc.Get(for_loc); }

  // ---- marks. One hides the key's facts, unless they are only to be refined, cancels their write and has their row
  // deleted; they stay for comparison.
  bool NeedsScan(const FactsKey& key) const { return !marked.all.empty() && marked.all.Contains(key); }
  bool IsHidden(const FactsKey& key) const { return NeedsScan(key) && !to_refine.contains(key); }
  bool AddNeedsScanInfoKey(const FactsKey& key, bool emit = false);  // whether it is newly hidden
  FactsKeys AddNeedsScanInfoKeySet(const FactsKeys& key_set);        // those newly marked, and all of the primary scan
  void MarkToRefine(const FactsKeys& key_set);                       // those that are hidden stay so
  void RemoveNeedsScanInfoKey(const FactsKey& key);
  void RemoveNeedsScanInfoKeySet(const FactsKeys& key_set);
  void InvalidateForScannedLoc(const Location& loc, const Scopes* scope_set = nullptr);  // emits nothing
  FactsKeys GetScannedLocNeedsScanInfoKeys(const Location& loc, const Scopes* scope_set = nullptr,
                                           const ScanNames* scan_name_set = nullptr) const;
  FactsKeys GetForLocNeedsScanInfoKeys(const Location& loc, const Scopes* scope_set = nullptr,
                                       const ScanNames* scan_name_set = nullptr) const;

  // ---- held facts
  Facts UpdateExistingSourceInfo(const FactsKey& key, const Facts& info);  // gives the one before; none drops it
  void Hold(const Facts& info);                                            // registers its key first
  Facts LookupExistingSourceInfo(const FactsKey& key);
  HeldFacts GetInfoDictForScope(const py::Ref<CScope>& scope);  // live, or empty; without those set aside
  Py_ssize_t GetInfoCountForScope(const py::Ref<CScope>& scope, bool include_trimmed = true);
  Scopes GetScopesWithExistingInfo(const Location& loc, bool include_trimmed = true) const;
  HeldFacts PopTrimmedTransientInfoDictForScope(const py::Ref<CScope>& scope);
  void TakeBackSetAside(const py::Ref<CScope>& scope);
  FactsKeys GetDependentScanKeys(const Location& loc, const Scopes* scope_set) const;
  void NoteScanWithoutFacts(const FactsKey& key, const ScopeSet& scopes_seen);  // its key stays unregistered
  void NoteSearchedInVain(const FactsKey& key, const ScopeSet& scopes);
  FactsKeys GetSeekers(const py::Ref<CScope>& scope) const;  // who has searched it in vain
  void Trim(Py_ssize_t count = -1);
  // When a file has come to look different, or isn't watched any more: answers must go that rest on what it had taught.
  void AnnounceUnwatched(const Location& loc);

 private:
  CInfoCacheImpl& Cache() const;
  _CKeyedUsageDictByLocScope& Held() const { return _fInfoDictByScope.For("_fRecencyMap"); }
  _CKeyedUsageDictByLocScope& SetAside() const { return _fTrimmedTransientInfoDict.For("_fRecencyMap"); }
  CScopeDependantCache& DependentScans() const { return _fDependentScans.For("_fCache"); }
  CScopeDependantCache& Unwatched() const { return unwatched_.For("_fCache"); }
  CScopeDependantCache& Seekers() const { return seekers_.For("_fCache"); }
  void AnnounceMarks(const FactsKeys* added_set, const FactsKeys* removed_set);

  py::Ref<CScopeDependantCache> unwatched_;  // by the files that they rested on
  py::Ref<CScopeDependantCache> seekers_;    // by the scopes that they have searched
};
