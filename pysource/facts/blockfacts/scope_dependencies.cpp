// Which values of a scope-dependant cache depend on which scopes, and dropping them when those change.
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"

static constexpr Py_ssize_t kScopesListedPerSearch = 8;  // what costs about the same
static constexpr Py_ssize_t kLargestGroupListedAtOnce = 32;

// ---- the index

void CScopeDependantCache::_RegisterSerialForDepSet(SlotIndex i) {
  Slot& slot = slots_[i];
  ++_fLiveEdges;
  if (slot.scopes.empty()) return;
  auto [known, is_new] = index_.gid_for_dep_set.try_emplace(slot.scopes, _fNextGid);
  const Py_ssize_t gid = known->second;
  Group& group = index_.group_for_gid[gid];
  group.members.push_back({slot.serial, i});
  if (!is_new) return;

  ++_fNextGid;
  group.scopes = slot.scopes;
  const Py_ssize_t size = slot.scopes.size();
  _fLiveEdges += size;
  if (size <= kLargestGroupListedAtOnce) ListGroup(gid, slot.scopes);
  else index_.unlisted.push_back({gid, slot.scopes, size / kScopesListedPerSearch});
}

void CScopeDependantCache::ListGroup(Py_ssize_t gid, const ScopeSet& scopes) {
  for (py::Ref<CScope> scope : scopes) {
    auto [listed, first_time] = index_.gid_list_for_scope.try_emplace(scope);
    listed->second.push_back(gid);
    if (first_time) index_.scopes_for_loc[scope->loc].insert(scope);
  }
}

void CScopeDependantCache::ListAllGroups() {
  for (const UnlistedGroup& group : index_.unlisted) ListGroup(group.gid, group.scopes);
  index_.unlisted.clear();
}

// A group whose values were all trimmed or replaced still counts as live edges, so groups are counted too.
void CScopeDependantCache::_CompactKeysForLocIfStale() {
  bool many_stale_edges = _fStaleEdges > kMinStaleEdgesToCompact + _fLiveEdges;
  bool many_groups = index_.group_for_gid.size() > kMinStaleEdgesToCompact + 2 * size_;
  if (!many_stale_edges && !many_groups) return;
  Index before = std::exchange(index_, {});
  index_.group_for_gid.reserve(std::min(size_, before.group_for_gid.size()));
  index_.gid_for_dep_set.reserve(std::min(size_, before.gid_for_dep_set.size()));
  index_.gid_list_for_scope.reserve(before.gid_list_for_scope.size());
  _fLiveEdges = _fStaleEdges = 0;
  for (SlotIndex i = newest_; i != kNoSlot; i = slots_[i].older) _RegisterSerialForDepSet(i);
}

CScopeDependantCache::Keys CScopeDependantCache::GetDependentKeys(const Location& loc, const Scopes* scope_set) {
  ListAllGroups();
  auto of_file = index_.scopes_for_loc.find(loc);
  if (of_file == index_.scopes_for_loc.end() && !scope_set) return {};
  py::Ref<CScope> wildcard = scope_set && of_file != index_.scopes_for_loc.end() ? WildcardScope(loc) : nullptr;

  std::vector<Member> members;
  absl::flat_hash_set<Py_ssize_t> seen_gids;
  auto collect = [&](const py::Ref<CScope>& scope) {
    auto listed = index_.gid_list_for_scope.find(scope);
    if (listed == index_.gid_list_for_scope.end()) return;
    for (Py_ssize_t gid : listed->second) {
      auto group = index_.group_for_gid.find(gid);
      if (group == index_.group_for_gid.end() || !seen_gids.insert(gid).second) continue;
      std::ranges::copy_if(group->second.members, back_inserter(members), [&](const Member& m) { return IsLive(m); });
    }
  };
  if (scope_set) std::ranges::for_each(*scope_set, collect);
  else std::ranges::for_each(of_file->second, collect);
  if (wildcard) collect(wildcard);

  std::ranges::sort(members, {}, &Member::serial);
  Keys keys;
  for (const Member& member : members) keys.push_back(slots_[member.slot].key);
  return keys;
}

// ---- invalidation

// What has left the tables. Letting go of it can run any code, so it is held until they agree again.
struct CScopeDependantCache::Dropped {
  std::vector<Entry> entries;
  std::vector<ScopeSet> dep_sets;
  decltype(Index::scopes_for_loc)::node_type scopes_of_file;
};

void CScopeDependantCache::_InvalidateGid(Py_ssize_t gid, Dropped& dropped, bool is_listed) {
  auto taken = index_.group_for_gid.extract(gid);
  if (!taken) return;
  const Group& group = taken.mapped();
  dropped.dep_sets.push_back(group.scopes);
  index_.gid_for_dep_set.erase(group.scopes);
  for (const Member& member : group.members)
    if (IsLive(member)) dropped.entries.push_back(Vacate(member.slot));

  // Its members' edges are gone with it, and those from its scopes become stale.
  _fLiveEdges -= group.scopes.size();
  const Py_ssize_t left_behind = is_listed ? group.scopes.size() : 0;
  _fStaleEdges = std::max<Py_ssize_t>(0, _fStaleEdges + left_behind - std::ssize(group.members));
}

void CScopeDependantCache::InvalidateUnlisted(std::span<const py::Ref<CScope>> scopes, Dropped& dropped) {
  auto has_values = [&](Py_ssize_t gid) {
    return std::ranges::any_of(index_.group_for_gid.at(gid).members, [&](const Member& m) { return IsLive(m); });
  };
  std::erase_if(index_.unlisted, [&](UnlistedGroup& group) {
    auto is_in_group = [&](const py::Ref<CScope>& scope) { return group.scopes.Contains(scope); };
    group.searches_left -= std::ssize(scopes);
    const bool search = group.searches_left >= 0;
    if (search && std::ranges::none_of(scopes, is_in_group)) return false;
    if (!search && has_values(group.gid)) ListGroup(group.gid, group.scopes);
    else _InvalidateGid(group.gid, dropped, false);
    return true;
  });
}

void CScopeDependantCache::InvalidateScope(const py::Ref<CScope>& scope, Dropped& dropped) {
  if (auto taken = index_.gid_list_for_scope.extract(scope))
    for (Py_ssize_t gid : taken.mapped()) _InvalidateGid(gid, dropped);
}

void CScopeDependantCache::InvalidateScopes(const Location& loc, std::span<const py::Ref<CScope>> scopes,
                                            Keys* invalidated_keys) {
  auto is_whole_file = [&](const py::Ref<CScope>& scope) {
    return scope && scope->loc == loc && scope->name == std::string_view(kWildcardScope);
  };
  Dropped dropped;
  if (std::ranges::any_of(scopes, is_whole_file)) {
    ListAllGroups();
    dropped.scopes_of_file = index_.scopes_for_loc.extract(loc);
    if (!dropped.scopes_of_file) return;
    for (const py::Ref<CScope>& scope : dropped.scopes_of_file.mapped()) InvalidateScope(scope, dropped);
  } else {
    InvalidateUnlisted(scopes, dropped);
    for (const py::Ref<CScope>& scope : scopes) InvalidateScope(scope, dropped);
  }

  for (const Entry& entry : dropped.entries) {
    if (fLogIfInKeyRepr) ReportKey("Deleting key from %S cache: %U", entry.key);
    if (invalidated_keys) invalidated_keys->push_back(entry.key);
  }
  _AssertValid();
}

void CScopeDependantCache::InvalidateScopesInChangedDict(const ChangedDict& changed_dict, Keys* invalidated_keys) {
  if (!changed_dict) py::NoneHasNo("items");
  const Py_ssize_t files = changed_dict.size();
  for (auto [loc, scopes] : py::DictOf<Location, py::Own<py::Set>>(py::Object(changed_dict))) {
    // Every cache hears of every change, and most know nothing of the file.
    if (scopes && !MayDependOn(loc)) continue;
    InvalidateScopes(loc, py::As<absl::InlinedVector<py::Ref<CScope>, 8>>(scopes), invalidated_keys);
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

void CScopeDependantCache::_AssertValidImpl() {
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
    auto gid = index_.gid_for_dep_set.find(slot.scopes);
    require(gid != index_.gid_for_dep_set.end(), "no group", slot.key);
    auto group = index_.group_for_gid.find(gid->second);
    py::Assert(group != index_.group_for_gid.end() && group->second.scopes == slot.scopes);
    py::Assert(std::ranges::count(group->second.members, slot.serial, &Member::serial) == 1);
    for (py::Ref<CScope> scope : slot.scopes) {
      auto listed = index_.gid_list_for_scope.find(scope);
      require(listed != index_.gid_list_for_scope.end(), "no gid list", scope);
      py::Assert(std::ranges::count(listed->second, gid->second) == 1);
      auto of_file = index_.scopes_for_loc.find(scope->loc);
      py::Assert(of_file != index_.scopes_for_loc.end() && of_file->second.contains(scope));
    }
  }
  py::Assert(entries == size_ && index_.gid_for_dep_set.size() == index_.group_for_gid.size());

  for (const auto& [scope, gids] : index_.gid_list_for_scope)
    for (Py_ssize_t gid : gids)
      if (auto group = index_.group_for_gid.find(gid); group != index_.group_for_gid.end())
        py::Assert(group->second.scopes.Contains(scope));
  size_t live_edges = size_;
  for (const auto& [gid, group] : index_.group_for_gid) live_edges += group.scopes.size();
  py::Assert(_fLiveEdges == Py_ssize_t(live_edges) && _fStaleEdges >= 0);
}
