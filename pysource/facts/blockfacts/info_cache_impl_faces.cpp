// What Python sees of the info cache besides its interface. The way to the database is in persistence_faces.hpp.
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/info_cache_faces.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/persistence_faces.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

using T = CInfoCacheImpl;
using ScopeList = std::vector<py::Ref<CScope>>;

// ---- lookups

py::DictOf<FactsKey, Facts> GetInfoDictForScope(T& cache, const py::Ref<CScope>& scope, PyObject* needs_scan_set,
                                                PyObject* all_scopes_seen) {
  // The result is thrown away. The call is here for what For does about a missing scope, before
  // the cache is asked.
  scope.For("loc");
  LookupNotes notes;
  py::DictOf<FactsKey, Facts> facts = cache._GetInfoDictForScope(scope, notes);
  // The lookup writes into notes of its own, and the caller's Python sets are filled once it has
  // returned. If it throws, both sets stay as they were.
  AddToSet(needs_scan_set, notes.needs_scan);
  AddToSet(all_scopes_seen, notes.scopes_seen);
  return facts;
}

// Here all_scopes_seen stands before needs_scan_set, the other way round than in
// GetInfoDictForScope. Both have the same type, so the compiler does not notice arguments that are
// swapped.
py::Object GetInfoListToMerge(T& cache, const py::Ref<CScope>& scope, py::Set all_scopes_seen, py::Set needs_scan_set) {
  scope.For("loc");
  LookupNotes notes;
  std::vector<Facts> facts = cache._GetInfoListToMerge(scope, notes);
  AddToSet(needs_scan_set, notes.needs_scan);
  AddToSet(all_scopes_seen, notes.scopes_seen);
  // The list is empty when the scope has no facts, and also when it has some but no primary facts
  // among them. Python then gets py::Object(), not an empty list. What the lookup noted has been
  // handed over by then.
  return facts.empty() ? py::Object() : py::ToPython(facts);
}

// Makes a free function, with the cache as its first parameter, out of a member function that
// wants the entry itself and not a reference to it that may be empty.
template <auto Query>
auto OfFile(T& cache, const T::PerFile& per_file) {
  return (cache.*Query)(per_file.For("loc"));
}

// Does for two Python sets what LookupNotes::AddToNeedsScan does for the notes: a scope with a
// request also counts as seen.
void AddToNeedsScan(PyObject* needs_scan_set, const py::Ref<CScope>& scope, const py::Object& scan_name,
                    PyObject* all_scopes_seen) {
  AddToSet(needs_scan_set, std::array{std::pair(scope, scan_name)});
  AddToSet(all_scopes_seen, std::array{scope});
}

// ---- "scopes-modified"

void EmitScopesModified(T& cache, const ChangedDict& info_changed_dict, const ChangedDict& incomplete_changed_dict) {
  if (!info_changed_dict) py::NoneHasNo("items");
  for (const ChangedDict& changed : {info_changed_dict, incomplete_changed_dict})
    if (py::gAssertions && !_ChangedDictHoldsScopes(changed)) {
      // The dict that failed is itself the value of the exception, so that the error shows what
      // was in it. Without gAssertions neither dict is looked at here.
      PyErr_SetObject(PyExc_AssertionError, changed.get());
      throw py::Error{};
    }
  cache._EmitScopesModified(info_changed_dict, incomplete_changed_dict);
}

// For each location dep_key_dict gives a series of keys, and the item at index 2 of each key goes
// into the set for that location. With keys (a, b, s1) and (c, d, s2) at L, the set for L gains s1
// and s2.
void AddDependentsToChangedDict(T& cache, py::NotNone<py::Dict> changed, py::NotNone<py::Dict> dep_key_dict) {
  auto scopes_by_loc = py::As<py::DictOf<Location, py::Own<py::Set>>>(changed.value.get());
  for (auto [loc, dep_keys] : py::As<py::DictOf<Location, py::Object>>(dep_key_dict.value.get())) {
    py::Own<py::Set> scopes = scopes_by_loc.Get(loc);
    // A location that has no set yet gets one, stored before it is filled, so a location with no
    // keys ends up with an empty set.
    if (!scopes) scopes_by_loc.Set(loc, scopes = py::Own<py::Set>(py::MakeSet()));
    for (const py::Object& dep_key : py::Each(dep_keys.get()))
      AddToSet(scopes.get(), std::array{py::Object::Take(PySequence_GetItem(dep_key.get(), 2))});
  }
  cache._AddPrimaryFileToChangedDict(py::As<ChangedDict>(scopes_by_loc));
}

// ---- "needs-scan-added". Python may give anything as the priority.

const CBlockFacts& Stored(const Facts& info) {
  // Goes along info, key and for_scope link by link before the typed methods get a plain
  // reference, which cannot say that something is missing.
  info.For("key").key.For("for_scope").for_scope.For("name");
  return *info;
}

void MaybeInvalidateDependantScans(T& cache, const Facts& added_info, FactsKeys& dep_keys, ScanRequests& needs_scan) {
  cache._MaybeInvalidateDependantScans(Stored(added_info), dep_keys, needs_scan);
}

void AddDepKeysToNeedsScan(T& cache, PyObject* dep_keys, py::Set needs_scan, PyObject* priority, bool emit) {
  ScanRequests requests;
  cache._AddDepKeysToNeedsScan(KeysIn(dep_keys), requests);
  // Without a set from the caller a new one is made. Otherwise the new requests join what the set
  // holds, and the signal carries both: a set of 2 that gains 3 others is emitted as 5. Unlike
  // EmitNeedsScanAdded, this function emits even when the set is empty.
  py::Object all = needs_scan.IsNone() ? py::MakeSet() : py::Object::Share(needs_scan);
  AddToSet(all.get(), requests);
  if (emit) Emit(&cache, py::Name<"needs-scan-added">(), &cache, all, priority);
}

void EmitNeedsScanAdded(T& cache, const FactsKeys& scan_key_set, const Locations& whole_files_set, PyObject* priority) {
  ScanRequests requests = cache.RequestsFor(scan_key_set, whole_files_set);
  if (!requests.empty()) Emit(&cache, py::Name<"needs-scan-added">(), &cache, requests, priority);
}

// ---- discarding

void DiscardBlockFacts(T& cache, const T::PerFile& per_file, const ScopeList& scope_seq, bool scopes_changed,
                       bool remove_if_empty) {
  cache.DiscardBlockFacts(per_file.For("clear_db"), scope_seq, scopes_changed, remove_if_empty);
}

// The cache goes unnamed because InstanceScopesToDiscard is static. The parameter is there so that
// the function can be registered as a method.
void AddInstanceScopesToDiscard(T&, py::List scope_list) {
  // The list is copied into a vector before the first append, so the loop does not run over its
  // own additions.
  for (const py::Ref<CScope>& scope : T::InstanceScopesToDiscard(py::As<ScopeList>(scope_list.get())))
    py::Append(scope_list, scope.OrNone());
}

void AddLookups(py::Class<T>& cls) {
  // The braces hold the keyword names for Python and, where there is a second item, the default. A
  // name with _CInfoCacheImpl__ in front is what Python makes of self.__Name inside a class
  // CInfoCacheImpl, so the prefix has to stay as it is for such calls to find the method.
  cls.Method<&GetInfoListToMerge>("_GetInfoListToMerge", {{"scope"}, {"all_scopes_seen"}, {"needs_scan_set"}})
      .Method<&GetInfoDictForScope>("_GetInfoDictForScope", {{"scope"}, {"needs_scan_set"}, {"all_scopes_seen"}})
      .Method<&T::_IsPrimaryKey>("_IsPrimaryKey", {{"key"}})
      .Method<&T::GetMultipleBlockFacts>("GetMultipleBlockFacts", {{"loc"}, {"scope_seq"}, {"merge_secondary", true}})
      .Method<&T::GetAllScopeNames>("GetAllScopeNames",
                                    {{"loc"}, {"include_inst_scopes", false}, {"include_secondary_files", false}})
      .Method<&T::_GetSecondaryFiles>("_GetSecondaryFiles", {{"primary_loc"}})
      .Method<&T::GetAllImports>("GetAllImports", {{"loc_seq"}})
      .Method<&T::GetAllClasses>("GetAllClasses", {{"loc_seq"}})
      .Method<&OfFile<&T::GetAllInMemoryImports>>("_CInfoCacheImpl__GetAllInMemoryImports", {{"per_file"}})
      .Method<&OfFile<&T::GetAllInMemoryClasses>>("_CInfoCacheImpl__GetAllInMemoryClasses", {{"per_file"}});
}

void AddChangePropagation(py::Class<T>& cls) {
  cls.Method<&T::_AddPrimaryFileToChangedDict>("_AddPrimaryFileToChangedDict", {{"changed"}})
      .Method<&EmitScopesModified>("_EmitScopesModified", {{"info_changed_dict"}, {"incomplete_changed_dict", nullptr}})
      .Method<&AddDependentsToChangedDict>("disable_AddDependentsToChangedDict", {{"changed"}, {"dep_key_dict"}})
      .Method<&AddDepKeysToNeedsScan>(
          "_AddDepKeysToNeedsScan",
          {{"dep_keys"}, {"needs_scan", nullptr}, {"priority", nullptr}, {"emit_needs_scan_added", true}})
      .Method<&EmitNeedsScanAdded>("_EmitNeedsScanAdded",
                                   {{"scan_key_set"}, {"whole_files_set"}, {"priority", nullptr}})
      .Method<&MaybeInvalidateDependantScans>("_MaybeInvalidateDependantScans",
                                              {{"added_info"}, {"dep_keys"}, {"needs_scan"}})
      .Method<[](T& cache, const Facts& info) { return cache._MethodStoreSkipsInstanceDeps(Stored(info)); }>(
          "_MethodStoreSkipsInstanceDeps", {{"added_info"}})
      .Method<[](T& cache, const Facts& info, ScanRequests& needs_scan) {
        cache._ScheduleArgRefreshScan(Stored(info), needs_scan);
      }>("_ScheduleArgRefreshScan", {{"added_info"}, {"needs_scan"}})
      .Method<&DiscardBlockFacts>("_CInfoCacheImpl__DiscardBlockFacts",
                                  {{"per_file"}, {"scope_seq"}, {"scopes_changed"}, {"remove_if_empty"}})
      .Method<&AddInstanceScopesToDiscard>("_AddInstanceScopesToDiscard", {{"scope_list"}});
}

void AddHandlers(py::Class<T>& cls) {
  using KeySet = py::SetOf<FactsKey>;
  cls.Method<&T::OnImportResolutionChanged>("_CInfoCacheImpl__CB_ImportResolutionChanged")
      .Method<&T::OnScopesChanged>("_CInfoCacheImpl__CB_ScopesChanged", {{"ana"}, {"scopes"}})
      .Method<[](T& cache, PyObject*, const py::Object& locs_changed) { cache.OnExternalChanges(locs_changed); }>(
          "_CInfoCacheImpl__CB_ExternalChanges", {{"s_mgr"}, {"locs_changed"}})
      .Method<[](T& cache, PyObject*, const KeySet& added, const KeySet& removed) {
        // Python passes cross_data as well, but the cache needs just the two sets. The handler for
        // external changes drops s_mgr in the same way.
        cache.OnNeedsScanKeysUpdated(added, removed);
      }>("_CInfoCacheImpl__CB_NeedsScanKeysUpdated", {{"cross_data"}, {"added_set"}, {"removed_set"}});
}

void AddFields(py::Class<T>& cls) {
  // Members whose C++ names end in an underscore go out under mangled names, as live_project_locs_
  // does under _CInfoCacheImpl__fLiveProjectLocs. Renaming one in C++ must leave its string alone.
  cls.ReadOnly<&T::fScanNames>("fScanNames")
      .ReadOnly<&T::fWholeFileScanNames>("fWholeFileScanNames")
      .ReadOnly<&T::fLocCache>("fLocCache")
      .ReadOnly<&T::_fMaxForAllScopeRead>("_fMaxForAllScopeRead")
      .ReadOnly<&T::_fAnaMgr>("_fAnaMgr")
      .ReadOnly<&T::fSavableMgr>("fSavableMgr")
      .ReadOnly<&T::fCacheMgr>("fCacheMgr")
      .ReadOnly<&T::_fPerFileDict>("_fPerFileDict")
      .ReadOnly<&T::_fCrossFileData>("_fCrossFileData")
      .ReadOnly<&T::_fSerializedStore>("_fSerializedStore")
      .ReadOnly<&T::live_project_locs_>("_CInfoCacheImpl__fLiveProjectLocs")
      .ReadOnly<&T::dead_project_locs_>("_CInfoCacheImpl__fDeadProjectLocs")
      .ReadOnly<&T::locs_with_dead_project_data_>("_CInfoCacheImpl__fLocsWithDeadProjectData")
      .ReadOnly<&T::_fMergedInfoCache>("_fMergedInfoCache")
      .ReadOnly<&T::secondary_files_>("_CInfoCacheImpl__fSecondaryFiles")
      .ReadOnly<&T::_fReverseSecondaryFiles>("_fReverseSecondaryFiles")
      .ReadOnly<&T::idle_callback_tag_>("_CInfoCacheImpl__fIdleCallbackTag")
      .ReadOnly<&T::_fTimeoutForWriteToDatabase>("_fTimeoutForWriteToDatabase")
      .ReadOnly<&T::_fWriteToDatabaseIdleTag>("_fWriteToDatabaseIdleTag")
      .ReadOnly<&T::_fWriteToDatabaseIdlePriority>("_fWriteToDatabaseIdlePriority")
      .ReadOnly<&T::fInfoSerializer>("fInfoSerializer")
      .ReadOnly<&T::fLog>("fLog")
      .ReadOnly<&T::_fDerivedRefinementMarkPolicy>("_fDerivedRefinementMarkPolicy")
      .ReadOnly<&T::_fDeferScopesModifiedDepth>("_fDeferScopesModifiedDepth")
      .ReadOnly<&T::_fPendingInfoChanged>("_fPendingInfoChanged")
      .ReadOnly<&T::_fPendingIncompleteChanged>("_fPendingIncompleteChanged")
      .Method<[](T& cache) { return cache._fPerFileDict; }>("_DbgGetPerFileDict")
      .Method<[](T& cache) { return cache._fCrossFileData; }>("_DbgGetCrossFileData");
}

}  // namespace

void RegisterInfoCacheImpl(py::Module& m) {
  py::Class<T> cls(m, "CInfoCacheImpl");
  cls.Extends<CInfoCache>()
      .Init<&T::Init>({{"ana_mgr"}, {"loc_cache"}, {"write_idle_priority"}})
      .Method<&T::_destroy_impl>("_destroy_impl")
      // The end of a copy would be the end of the stores that it shares.
      .Method<[](T&) { py::Raise(PyExc_TypeError, "cannot pickle an info cache that has stores"); }>("__reduce__");
  AddLookups(cls);
  AddChangePropagation(cls);
  AddHandlers(cls);
  AddFields(cls);
  AddPersistenceMethods(cls);
  // Finish takes the class description and gives the type, so methods and fields are added before
  // it, and the limits, which are set on the type itself, after it.
  PyTypeObject* type = InfoCacheFaces<T>::Finish(cls);
  for (auto [name, limit] : {std::pair{"kMergedInfoTrimCount", T::kMergedInfoTrimCount},
                             {"kSerializeRecordScopeTrimCount", T::kSerializeRecordScopeTrimCount},
                             {"kCrossDataScopeTrimCount", T::kCrossDataScopeTrimCount},
                             {"kMaxForAllScopeRead", T::kMaxForAllScopeRead}})
    py::SetClassAttribute(type, name, py::ToPython(limit).get());

  // These take no cache, so they become functions of the module instead of methods.
  m.Function<&_AddToChangedDict>("_AddToChangedDict", {{"changed_dict"}, {"scope"}});
  m.Function<&_ChangedDictHoldsScopes>("_ChangedDictHoldsScopes", {{"changed_dict"}});
  m.Function<&_MergeChangedDict>("_MergeChangedDict", {{"dest"}, {"src"}});
  m.Function<&AddToNeedsScan>("_AddToNeedsScan", {{"needs_scan_set"}, {"scope"}, {"scan_name"}, {"all_scopes_seen"}});
}
