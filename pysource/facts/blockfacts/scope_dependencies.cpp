// Which values of a scope-dependant cache depend on which scopes, and dropping them when those change.
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"

// An unlisted group may be searched for one scope per 8 of its own before it is listed: 40 scopes
// allow 5 searches and 800 allow 100.
static constexpr Py_ssize_t kScopesListedPerSearch = 8;  // what costs about the same
static constexpr Py_ssize_t kLargestGroupListedAtOnce = 32;

// What has left the tables. Letting go of it can run any code, so it is held until they agree again.
struct CScopeDependantCache::Dropped {
  std::vector<Entry> entries;
  std::vector<ScopeSet> dep_sets;
  std::vector<py::Object> others;
  decltype(Index::scopes_for_loc)::node_type scopes_of_file;
};

// ---- the index

void CScopeDependantCache::RegisterDependencies(SlotIndex i) {
  const Slot& slot = slots_[i];
  // A value counts as one live edge even without scopes, and a group adds one per scope. Three
  // values, of which two share a set of 2 scopes and the third has none, make 3 + 2 = 5, the sum
  // that AssertValidImpl works out again.
  ++_fLiveEdges;
  if (slot.scopes.empty()) return;
  // Values with equal scope sets share one group, so a set is indexed once however many values
  // have it. AddGroup doesn't touch this map, so the iterator stays valid while it runs.
  auto [known, is_new] = index_.group_for_dep_set.try_emplace(slot.scopes);
  if (is_new) known->second = AddGroup(slot.scopes);
  index_.groups[known->second].members.push_back({slot.serial, i});
}

auto CScopeDependantCache::AddGroup(const ScopeSet& scopes) -> GroupIndex {
  // A free place is reused before the vector grows. By then no scope's list may name it, or those
  // lists would lead to the new group.
  if (index_.free_places.empty()) {
    index_.free_places.push_back(GroupIndex(index_.groups.size()));
    index_.groups.emplace_back();
  }
  const GroupIndex group = index_.free_places.back();
  index_.free_places.pop_back();
  index_.groups[group].gid = _fNextGid++;
  index_.groups[group].scopes = scopes;

  const Py_ssize_t size = scopes.size();
  _fLiveEdges += size;
  if (size <= kLargestGroupListedAtOnce) ListGroup(group);
  else index_.unlisted.push_back({group, size / kScopesListedPerSearch});
  return group;
}

void CScopeDependantCache::ListGroup(GroupIndex group) {
  for (py::Ref<CScope> scope : index_.groups[group].scopes) {
    auto [listed, first_time] = index_.groups_for_scope.try_emplace(scope);
    listed->second.push_back(group);
    // Needed only when the scope's list is new. InvalidateScope takes a list away without removing
    // the scope here, so scopes_for_loc may know more scopes than groups_for_scope does.
    if (first_time) index_.scopes_for_loc[scope->loc].insert(scope);
  }
}

// For callers that find groups through groups_for_scope or scopes_for_loc alone, where an unlisted
// group would be missed.
void CScopeDependantCache::ListAllGroups() {
  for (const UnlistedGroup& unlisted : index_.unlisted) ListGroup(unlisted.group);
  index_.unlisted.clear();
}

// A group whose values were all trimmed or replaced still counts as live edges, so groups are counted too.
void CScopeDependantCache::CompactIfStale() {
  bool many_stale_edges = _fStaleEdges > kMinStaleEdgesToCompact + _fLiveEdges;
  bool many_groups = index_.group_for_dep_set.size() > kMinStaleEdgesToCompact + 2 * size_;
  if (!many_stale_edges && !many_groups) return;
  Dropped dropped;
  // This frees places that scopes' lists still name, so SweepLists must follow before AddGroup can
  // hand one out.
  SweepGroups(dropped);
  SweepLists(dropped);
}

void CScopeDependantCache::SweepGroups(Dropped& dropped) {
  _fLiveEdges = size_, _fStaleEdges = 0;
  index_.free_places.clear();
  for (Group& group : index_.groups) {
    group.members.erase(std::ranges::remove_if(group.members, [&](const Member& m) { return !IsLive(m); }).begin(),
                        group.members.end());
    if (!group.members.empty()) {
      group.gid = _fNextGid++;
      _fLiveEdges += group.scopes.size();
      continue;
    }
    index_.free_places.push_back(GroupIndex(&group - index_.groups.data()));
    if (group.scopes.empty()) continue;
    index_.group_for_dep_set.erase(group.scopes);
    dropped.dep_sets.push_back(std::exchange(group.scopes, {}));
  }
}

void CScopeDependantCache::SweepLists(Dropped& dropped) {
  std::vector<char> is_free(index_.groups.size());
  for (GroupIndex place : index_.free_places) is_free[place] = true;
  std::erase_if(index_.unlisted, [&](const UnlistedGroup& unlisted) { return is_free[unlisted.group]; });

  auto drop_if = [&](bool is_unused, const py::Object& key) {
    // Copied before the erase, so that the table doesn't give up the last reference in the middle
    // of its own change.
    if (is_unused) dropped.others.push_back(key);
    return is_unused;
  };
  absl::erase_if(index_.groups_for_scope, [&](auto& item) {
    auto& [scope, groups] = item;
    groups.erase(std::ranges::remove_if(groups, [&](GroupIndex group) { return is_free[group]; }).begin(),
                 groups.end());
    return drop_if(groups.empty(), scope);
  });
  // Comes after groups_for_scope has been thinned out, since a scope stays here only if it still
  // has a list there. A file goes when its last scope does.
  absl::erase_if(index_.scopes_for_loc, [&](auto& item) {
    auto& [loc, scopes] = item;
    absl::erase_if(scopes, [&](const auto& scope) { return drop_if(!index_.groups_for_scope.contains(scope), scope); });
    return drop_if(scopes.empty(), loc);
  });
}

// Without a scope_set the whole file is meant, and a file with no listed scopes gives no keys.
// With one, the file's wildcard scope is looked up as well, so values that depend on the entire
// file are included.
CScopeDependantCache::Keys CScopeDependantCache::GetDependentKeys(const Location& loc, const Scopes* scope_set) {
  ListAllGroups();
  auto of_file = index_.scopes_for_loc.find(loc);
  if (of_file == index_.scopes_for_loc.end() && !scope_set) return {};
  py::Ref<CScope> wildcard = scope_set && of_file != index_.scopes_for_loc.end() ? WildcardScope(loc) : nullptr;

  std::vector<Member> members;
  absl::flat_hash_set<GroupIndex> seen;
  auto collect = [&](const py::Ref<CScope>& scope) {
    auto listed = index_.groups_for_scope.find(scope);
    if (listed == index_.groups_for_scope.end()) return;
    // A group is listed under each of its scopes, so one that depends on A and B would come twice
    // when both are asked for; `seen` admits it once. An invalidated group can still be listed,
    // with its scopes empty, and is passed over.
    for (GroupIndex index : listed->second)
      if (const Group& group = index_.groups[index]; !group.scopes.empty() && seen.insert(index).second)
        std::ranges::copy_if(group.members, back_inserter(members), [&](const Member& m) { return IsLive(m); });
  };
  if (scope_set) std::ranges::for_each(*scope_set, collect);
  else std::ranges::for_each(of_file->second, collect);
  if (wildcard) collect(wildcard);

  // The hash tables give members in no fixed order; sorting by serial makes the order of the keys
  // repeatable.
  std::ranges::sort(members, {}, &Member::serial);
  Keys keys;
  for (const Member& member : members) keys.push_back(slots_[member.slot].key);
  return keys;
}

// ---- invalidation

void CScopeDependantCache::InvalidateGroup(GroupIndex index, Dropped& dropped, bool is_listed) {
  Group& group = index_.groups[index];
  const Py_ssize_t size = group.scopes.size();
  if (size == 0) return;
  index_.group_for_dep_set.erase(group.scopes);
  dropped.dep_sets.push_back(std::exchange(group.scopes, {}));
  for (const Member& member : group.members)
    if (IsLive(member)) dropped.entries.push_back(Vacate(member.slot));

  // Its members' edges are gone with it, and those from its scopes become stale.
  _fLiveEdges -= size;
  // If 10 edges are stale by then, a listed group with 3 scopes and 5 members leaves 10 + 3 - 5 =
  // 8. An unlisted one is in no scope's list, so it adds none. The count is kept from falling
  // below zero, as AssertValidImpl demands.
  _fStaleEdges = std::max<Py_ssize_t>(0, _fStaleEdges + (is_listed ? size : 0) - std::ssize(group.members));
  group.members.clear();
  // The lists of its other scopes still name a listed group's place, so that one has to wait for a
  // compaction. Reused sooner, it would let a change of those scopes invalidate an unrelated
  // group.
  if (!is_listed) index_.free_places.push_back(index);
}

// Each is searched for the scopes. One that has used up its searches is listed instead, where InvalidateScope finds it,
// or simply goes if its values have all left.
void CScopeDependantCache::InvalidateUnlisted(std::span<const py::Ref<CScope>> scopes, Dropped& dropped) {
  std::erase_if(index_.unlisted, [&](UnlistedGroup& unlisted) {
    const Group& group = index_.groups[unlisted.group];
    // A group with 5 searches left that is asked about 2 scopes each time is searched twice, going
    // to 3 and then 1; the third time it reaches -1 and is listed if it has live values. Zero
    // still allows the search.
    unlisted.searches_left -= std::ssize(scopes);
    if (unlisted.searches_left >= 0) {
      if (std::ranges::none_of(scopes, [&](const auto& scope) { return group.scopes.Contains(scope); })) return false;
    } else if (std::ranges::any_of(group.members, [&](const Member& m) { return IsLive(m); })) {
      ListGroup(unlisted.group);
      return true;
    }
    InvalidateGroup(unlisted.group, dropped, /*is_listed=*/false);
    return true;
  });
}

void CScopeDependantCache::InvalidateScope(const py::Ref<CScope>& scope, Dropped& dropped) {
  if (auto taken = index_.groups_for_scope.extract(scope))
    for (GroupIndex group : taken.mapped()) InvalidateGroup(group, dropped);
}

void CScopeDependantCache::InvalidateScopes(const Location& loc, std::span<const py::Ref<CScope>> scopes,
                                            Keys* invalidated_keys) {
  auto is_whole_file = [&](const py::Ref<CScope>& scope) {
    return scope && scope->loc == loc && scope->name == std::string_view(kWildcardScope);
  };
  Dropped dropped;
  if (std::ranges::any_of(scopes, is_whole_file)) {
    // Only listed groups can be found by file. A file that none of them names leaves nothing to
    // do.
    ListAllGroups();
    dropped.scopes_of_file = index_.scopes_for_loc.extract(loc);
    if (!dropped.scopes_of_file) return;
    for (const py::Ref<CScope>& scope : dropped.scopes_of_file.mapped()) InvalidateScope(scope, dropped);
  } else {
    // Comes first because it may move a group into the lists, where the next loop must find it. In
    // the other order, a value that depends on a changed scope would survive.
    InvalidateUnlisted(scopes, dropped);
    for (const py::Ref<CScope>& scope : scopes) InvalidateScope(scope, dropped);
  }

  for (const Entry& entry : dropped.entries) {
    if (fLogIfInKeyRepr) ReportKey("Deleting key from %S cache: %U", entry.key);
    if (invalidated_keys) invalidated_keys->push_back(entry.key);
  }
  // A large number of entries goes to outdated_ and idle work is scheduled, instead of the
  // destructor of `dropped` releasing them all before this returns.
  if (std::ssize(dropped.entries) > kMostLetGoAtOnce) {  // a key would wait for it
    std::ranges::move(std::exchange(dropped.entries, {}), back_inserter(outdated_));
    ScheduleIdle();
  }
  AssertValid();
}

void CScopeDependantCache::InvalidateScopesInChangedDict(const ChangedDict& changed_dict, Keys* invalidated_keys) {
  if (!changed_dict) py::NoneHasNo("items");
  const Py_ssize_t files = changed_dict.size();
  for (auto [loc, scopes] : py::DictOf<Location, py::Own<py::Set>>(py::Object(changed_dict))) {
    // Every cache hears of every change, and most know nothing of the file.
    if (scopes && !MayDependOn(loc)) continue;
    InvalidateScopes(loc, py::As<absl::InlinedVector<py::Ref<CScope>, 8>>(scopes), invalidated_keys);
    // Invalidation can run code that adds to or removes from the dict being walked.
    if (changed_dict.size() != files) py::Raise(PyExc_RuntimeError, "dictionary changed size during iteration");
  }
}

void CScopeDependantCache::InvalidateAndCount(const ChangedDict& changed_dict, const char* event) {
  if (!kDbgCacheStats) return InvalidateScopesInChangedDict(changed_dict);
  Keys dropped;
  InvalidateScopesInChangedDict(changed_dict, &dropped);
  Count(event, std::ssize(dropped));
}

// ---- signals

void CScopeDependantCache::WatchForChanges() {
  auto connect = [&](const py::Object& cls, PyObject* signal_name, const py::Object& handler) {
    class_connections_.Append({cls, py::CallMethod(cls.get(), py::Name<"class_connect">(), signal_name, handler)});
  };
  // Python renames double-underscore methods when it compiles a class body, and GetAttr doesn't,
  // so the handlers are named here in the form they have afterwards.
  py::Object on_imports = py::GetAttr(self(), py::Name<"_CScopeDependantCache__CB_ImportResolutionChanged">());
  connect(py::GetAttr(BlockFactsGlobal(py::Name<"managerimpl">()).get(), py::Name<"CAnalysisFactory">()),
          py::Name<"import-resolution-changed">(),
          py::CallMethod(BlockFactsGlobal(py::Name<"timeout">()).get(), py::Name<"NoArgCallback">(), on_imports));
  connect(py::GetAttr(py::Import("pysource.analysis").get(), py::Name<"CPySourceAnalysis">()),
          py::Name<"scope-logicals-modified">(),
          py::GetAttr(self(), py::Name<"_CScopeDependantCache__CB_ScopeLogicalsModified">()));
  connect(py::Object::Share(reinterpret_cast<PyObject*>(py::type<CInfoCache>)), py::Name<"scopes-modified">(),
          py::GetAttr(self(), py::Name<"_CScopeDependantCache__CB_BlockFactsModified">()));
}

void CScopeDependantCache::OnImportResolutionChanged() {
  if (kDbgCacheStats) Count("inval-import-clear", size_);
  Clear();
}

void CScopeDependantCache::OnScopeLogicalsModified(PyObject* ana, PyObject* scope_names) {
  Location loc(py::GetAttr(ana, py::Name<"fLocation">()));
  auto scopes = py::SetOf<py::Ref<CScope>>::New();
  // If nothing can depend on the file, the names aren't converted and the set stays empty. The
  // event is still counted, with 0, when statistics are on.
  if (MayDependOn(loc))
    for (const ScopeName& name : py::As<std::vector<ScopeName>>(scope_names)) scopes.Add(NormalizedScope(loc, name));
  ChangedDict changed = ChangedDict::New();
  changed.Set(loc, scopes);
  InvalidateAndCount(changed, "inval-logicals");
}

void CScopeDependantCache::OnBlockFactsModified(PyObject*, PyObject* changed, PyObject* incomplete_changed) {
  InvalidateAndCount(py::As<ChangedDict>(changed), "inval-content");
  if (_fTrackIncompleteChanges) InvalidateAndCount(py::As<ChangedDict>(incomplete_changed), "inval-incomplete");
}

// ---- the self-check

void CScopeDependantCache::AssertValidImpl() {
  // Large groups must be listed first, or their scopes would fail the checks below. A self-check
  // therefore changes the index: it ends the searching of those groups.
  ListAllGroups();
  auto require = [&](bool holds, const char* complaint, const py::Object& about) {
    if (!holds)
      py::Raise(PyExc_AssertionError, "%S cache -- %s: %S", fName.OrNone(), complaint, py::Object(about).OrNone());
  };
  size_t entries = 0;
  for (SlotIndex i = newest_; i != kNoSlot; i = slots_[i].older, ++entries) {
    const Slot& slot = slots_[i];
    require(slot.serial >= 0, "no serial", slot.key);
    if (slot.scopes.empty()) continue;
    auto known = index_.group_for_dep_set.find(slot.scopes);
    require(known != index_.group_for_dep_set.end(), "no group", slot.key);
    const Group& group = index_.groups[known->second];
    py::Assert(group.scopes == slot.scopes && std::ranges::count(group.members, slot.serial, &Member::serial) == 1);
    for (py::Ref<CScope> scope : slot.scopes) {
      auto listed = index_.groups_for_scope.find(scope);
      require(listed != index_.groups_for_scope.end(), "no gid list", scope);
      py::Assert(std::ranges::count(listed->second, known->second) == 1);
      auto of_file = index_.scopes_for_loc.find(scope->loc);
      py::Assert(of_file != index_.scopes_for_loc.end() && of_file->second.contains(scope));
    }
  }
  size_t live_edges = size_, groups = 0;
  for (const Group& group : index_.groups) live_edges += group.scopes.size(), groups += !group.scopes.empty();
  py::Assert(entries == size_ && groups == index_.group_for_dep_set.size());

  // The reverse direction: a listed place is either emptied or belongs to a group that has the
  // scope. This would fail if a place were reused while an old list still named it.
  for (const auto& [scope, listed] : index_.groups_for_scope)
    for (GroupIndex index : listed)
      py::Assert(index_.groups[index].scopes.empty() || index_.groups[index].scopes.Contains(scope));
  py::Assert(_fLiveEdges == Py_ssize_t(live_edges) && _fStaleEdges >= 0);
}
