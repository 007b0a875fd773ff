// The scope-dependant cache as Python sees it. Its tables are native: Python gets a picture of each when it asks.
#include "pysource/facts/blockfacts/faces.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"
#include "pysource/text/recencymap/recencymap.hpp"

std::optional<Scopes> ScopesOrAll(py::Set scope_set) {
  if (scope_set.IsNone()) return {};
  Scopes scopes;
  for (py::Ref<CScope> scope : py::As<py::SetOf<py::Ref<CScope>>>(scope_set.get()))
    if (scope) scopes.Add(std::move(scope));
  scopes.Sort();
  return scopes;
}

struct ScopeDependantCacheFaces {
  using T = CScopeDependantCache;
  using KeySet = py::SetOf<py::Object>;

  // ---- operations

  static void Init(T& cache, PyObject* name, int cache_size, bool watch_for_changes, bool track_incomplete_changes) {
    cache.Init(py::As<String>(name), cache_size, watch_for_changes, track_incomplete_changes);
  }

  static py::Object Shown(T::Entry entry) {
    py::Object value = entry.value;
    if (const auto& its = entry.circumstances) value = py::MakeTuple(value, its->reason, py::ToPython(its->imports));
    return py::MakeTuple(value, entry.scopes.AsFrozenset());
  }
  static py::Object LookupInCache(T& cache, const py::Object& key) {
    const T::Entry* entry = cache.LookupInCache(key);
    return Shown(entry ? *entry : T::Entry());
  }
  static void AddToCache(T& cache, const py::Object& key, py::Object value, ScopeSet scopes_seen) {
    cache.AddToCache(key, std::move(value), std::move(scopes_seen));
  }

  static KeySet GetDependentKeys(T& cache, const Location& loc, py::Set scope_set) {
    return KeySet::Of(cache.GetDependentKeys(loc, OrNull(ScopesOrAll(scope_set))));
  }
  static void Report(const T::Keys& keys, py::Set invalidated_keys) {
    if (invalidated_keys.IsNone()) return;
    for (const py::Object& key : keys) py::Check(PySet_Add(invalidated_keys, key.OrNone()));
  }
  static void InvalidateScopes(T& cache, const Location& loc, py::Set scopes, py::Set invalidated_keys) {
    T::Keys keys;
    cache.InvalidateScopes(loc, py::As<std::vector<py::Ref<CScope>>>(scopes.get()), &keys);
    Report(keys, invalidated_keys);
  }
  static void InvalidateScopesInChangedDict(T& cache, const ChangedDict& changed_dict, py::Set invalidated_keys) {
    T::Keys keys;
    cache.InvalidateScopesInChangedDict(changed_dict, &keys);
    Report(keys, invalidated_keys);
  }

  // ---- pictures of the tables

  static py::Ref<CRecencyMap> Store(T& cache) {
    auto store = py::New<CRecencyMap>();
    std::vector<T::Slot> entries = cache.Entries();
    for (const T::Slot& slot : entries | std::views::reverse) store->Set(slot.key.get(), Shown(slot).get());
    return store;
  }

  // A dict of the pairs that `show` makes of a table's items. The table is a copy, since hashing can run any code.
  static py::Object Picture(auto table, auto show) {
    py::Object picture = py::MakeDict();
    for (const auto& item : table) {
      auto [key, value] = show(item);
      py::SetItem(picture.get(), py::ToPython(key).get(), py::ToPython(value).get());
    }
    return picture;
  }
  static py::Object GidListForScope(T& cache) {
    cache.ListAllGroups();
    return Picture(cache.index_.groups_for_scope, [groups = cache.index_.groups](const auto& item) {
      std::vector<Py_ssize_t> gids;
      for (T::GroupIndex index : item.second) gids.push_back(groups[index].gid);
      std::ranges::sort(gids);
      return std::pair(item.first, gids);
    });
  }
  static std::vector<T::Group> Groups(T& cache) {
    std::vector<T::Group> groups = cache.index_.groups;
    std::erase_if(groups, [](const T::Group& group) { return group.scopes.empty(); });
    return groups;
  }
  static py::Object GidForDepSet(T& cache) {
    return Picture(Groups(cache), [](const T::Group& group) { return std::pair(group.scopes, group.gid); });
  }
  static py::Object SerialListForGid(T& cache) {
    return Picture(Groups(cache), [](const T::Group& group) {
      std::vector<Py_ssize_t> serials;
      for (const T::Member& member : group.members) serials.push_back(member.serial);
      return std::pair(group.gid, serials);
    });
  }
  static py::Object DepSetForGid(T& cache) {
    return Picture(Groups(cache), [](const T::Group& group) { return std::pair(group.gid, group.scopes); });
  }
  static py::Object ScopesForLoc(T& cache) {
    cache.ListAllGroups();
    return Picture(cache.index_.scopes_for_loc,
                   [](const auto& item) { return std::pair(item.first, KeySet::Of(item.second)); });
  }
  static py::Object KeyForSerial(T& cache) {
    return Picture(cache.Entries(), [](const T::Slot& slot) { return std::pair(slot.serial, slot.key); });
  }
  static py::Object SerialForKey(T& cache) {
    return Picture(cache.Entries(), [](const T::Slot& slot) { return std::pair(slot.key, slot.serial); });
  }
  static py::Object InternedScopesSeen(T& cache) {
    return Picture(cache._fInternedScopesSeen, [](const ScopeSet& scopes) { return std::pair(scopes, scopes); });
  }

  static void Register(py::Module& m) {
    py::Class<T>(m, "CScopeDependantCache")
        .Init<&Init>({{"name"}, {"cache_size"}, {"watch_for_changes", true}, {"track_incomplete_changes", false}})
        .Method<&T::destroy>("destroy")
        .Method<&T::Clear>("Clear")
        .Method<&T::Trim>("Trim", {{"count", -1}})
        .Method<&LookupInCache>("LookupInCache", {{"key"}})
        .Method<&AddToCache>("AddToCache", {{"key"}, {"value"}, {"scopes_seen"}})
        .Method<&T::RemoveFromCache>("RemoveFromCache", {{"key"}})
        .Method<&GetDependentKeys>("GetDependentKeys", {{"loc"}, {"scope_set"}})
        .Method<&InvalidateScopes>("InvalidateScopes", {{"loc"}, {"scopes"}, {"invalidated_keys"}})
        .Method<&InvalidateScopesInChangedDict>("InvalidateScopesInChangedDict",
                                                {{"changed_dict"}, {"invalidated_keys"}})
        .Method<&T::OnImportResolutionChanged>("_CScopeDependantCache__CB_ImportResolutionChanged")
        .Method<&T::OnScopeLogicalsModified>("_CScopeDependantCache__CB_ScopeLogicalsModified",
                                             {{"ana"}, {"scope_names"}})
        .Method<&T::OnBlockFactsModified>("_CScopeDependantCache__CB_BlockFactsModified",
                                          {{"info_cache"}, {"changed"}, {"incomplete_changed"}})
        .Method<&T::OnIdleTrim>("_CScopeDependantCache__CB_IdleTrim")

        .ReadOnly<&T::fName>("fName")
        .Computed<&Store>("_fCache")
        .ReadOnly<&T::fModified>("fModified")
        .ReadOnly<&T::_fTrackIncompleteChanges>("_fTrackIncompleteChanges")
        .ReadOnly<&T::idle_trim_tag_>("_CScopeDependantCache__fIdleTrimTag")
        .ReadOnly<&T::_fTrimCount>("_fTrimCount")
        .Computed<&GidListForScope>("_fGidListForScope")
        .Computed<&SerialListForGid>("_fSerialListForGid")
        .Computed<&DepSetForGid>("_fDepSetForGid")
        .Computed<&GidForDepSet>("_fGidForDepSet")
        .Computed<&ScopesForLoc>("_fScopesForLoc")
        .Computed<&KeyForSerial>("_fKeyForSerial")
        .Computed<&SerialForKey>("_fSerialForKey")
        .ReadOnly<&T::_fNextSerial>("_fNextSerial")
        .ReadOnly<&T::_fNextGid>("_fNextGid")
        .ReadOnly<&T::_fLiveEdges>("_fLiveEdges")
        .ReadOnly<&T::_fStaleEdges>("_fStaleEdges")
        .Computed<&InternedScopesSeen>("_fInternedScopesSeen")
        .ReadOnly<&T::class_connections_>("_CScopeDependantCache__fClassConnList")
        .Writable<&T::fLogIfInKeyRepr>("fLogIfInKeyRepr")
        .Writable<&T::_fEnableValidityChecks>("_fEnableValidityChecks")
        .Done();
  }
};

void RegisterScopeDependantCache(py::Module& m) { ScopeDependantCacheFaces::Register(m); }
