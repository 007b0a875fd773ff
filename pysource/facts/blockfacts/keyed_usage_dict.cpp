/*
 * Holds values in groups by scope in a recency map, and beside them an index that counts each
 * scope's values under its file. A set or discard runs through _SetInLocScopeKeyedDict, and the
 * value it gives back decides whether the count moves. The map and the index must change together:
 * whatever takes a group out of the map also has to take its scope out of the index.
 */
#include "pysource/facts/blockfacts/keyed_usage_dict.hpp"

#include "pysource/text/uncollected.hpp"

using KeyedDict = _CKeyedUsageDictByLocScope;

py::Object _SetInLocScopeKeyedDict(CRecencyMap& groups, PyObject* for_scope, PyObject* key, PyObject* value) {
  auto group = py::As<KeyedDict::Group>(groups.get(for_scope, nullptr, false));
  if (!group && !value) return {};
  if (!group) {
    py::Hash(key);                                           // a key that is refused leaves no empty group
    group = LeaveToReferenceCount(KeyedDict::Group::New());  // the map hides it from the collector anyway
    groups.Set(for_scope, group.get(), false);
  }
  py::Object before = py::Lookup(group.get(), key);
  if (value) py::SetItem(group.get(), key, value);
  else if (before) py::Check(PyDict_DelItem(group.get(), key));
  // Removing the last key takes the group out of the map as well. If a group holds k alone,
  // discarding k gives its value and drops the group.
  if (group.empty()) groups.pop(for_scope);
  return before;
}

py::Ref<KeyedDict> KeyedDict::New() {
  auto dict = py::New<KeyedDict>();
  dict->Init();
  return dict;
}

void KeyedDict::Init() {
  CDestroyable::Init({"loc-added", "loc-removed"});
  Clear();
}

void KeyedDict::Clear() {
  Groups().Clear();
  _fScopesForLoc.Clear();
}

// ---- single values

py::Object KeyedDict::SetAny(CScope& for_scope, PyObject* key, PyObject* value) {
  py::Object before = _SetInLocScopeKeyedDict(Groups(), for_scope.self(), key, value);
  // Only a new key counts. Setting k to 1 and then to 2 gives nothing and then 1, and the count
  // stays at 1.
  if (!before) _IncrementScopeCountInScopesForLoc(for_scope);
  return before;
}

py::Object KeyedDict::DiscardAny(CScope& for_scope, PyObject* key) {
  if (Length() == 0) return {};
  py::Object before = _SetInLocScopeKeyedDict(Groups(), for_scope.self(), key, nullptr);
  if (before) _DecrementScopeCountInScopesForLoc(for_scope);
  return before;
}

py::Object KeyedDict::SetAny(CBlockFactsKey& key, py::Instance& value) {
  return SetAny(key.for_scope.For("loc"), key.self(), value.self());
}

py::Object KeyedDict::DiscardAny(CBlockFactsKey& key) { return DiscardAny(key.for_scope.For("loc"), key.self()); }

py::Object KeyedDict::GetAny(CBlockFactsKey& key, bool move_to_first) {
  Group group = GroupOf(key.for_scope.For("loc"), move_to_first);
  return group ? py::Lookup(group.get(), key.self()) : py::Object();
}

// ---- groups

Py_ssize_t KeyedDict::Length() const { return Groups().length(); }

bool KeyedDict::HasScope(CScope& scope) const {
  return Length() > 0 && GetScopeDictForLoc(scope.loc).Contains(py::Ref<CScope>(&scope));
}

KeyedDict::Group KeyedDict::GroupOf(CScope& scope, bool move_to_first) {
  return Length() > 0 ? py::As<Group>(Groups().get(scope.self(), nullptr, move_to_first)) : Group();
}

KeyedDict::Group KeyedDict::PopGroup(CScope& scope) {
  // The scope is uncounted in one go, whatever its count was, and "loc-removed" can go out while
  // the group is still in the map.
  Uncount(scope);
  return py::As<Group>(Groups().pop(scope.self()));
}

std::pair<py::Ref<CScope>, KeyedDict::Group> KeyedDict::PopLastGroup() {
  auto last = py::As<std::pair<py::Ref<CScope>, Group>>(Groups().PopLastItem());
  Uncount(last.first.For("loc"));
  return last;
}

static bool IsWildcard(const CScope& scope) { return scope.name == std::string_view(kWildcardScope); }

Py_ssize_t KeyedDict::GetValueCount(CScope& scope) {
  if (!IsWildcard(scope)) return GroupOf(scope, false).size();
  Py_ssize_t count = 0;
  // Wildcard scopes are left out, or the call would come back to itself without end. Groups of 2
  // and 3 values make 5.
  for (const py::Ref<CScope>& each : GetScopesForLoc(scope.loc))
    if (each.For("name").name && !IsWildcard(*each)) count += GetValueCount(*each);
  return count;
}

// ---- the index of files

Scopes KeyedDict::GetScopesForLoc(const Location& loc) const {
  Scopes scopes;
  ScopeCounts counts = GetScopeDictForLoc(loc);
  for (auto [scope, count] : counts) scopes.Add(scope);
  return scopes;
}

void KeyedDict::RemoveValuesForLoc(const Location& loc) {
  // The groups go one by one and the file's index entry then goes as a whole, so no scope is
  // counted down and the signal comes after the last group is gone.
  for (const py::Ref<CScope>& scope : GetScopesForLoc(loc)) Groups().pop(scope.OrNone());
  if (_fScopesForLoc.Erase(loc)) Emit(this, py::Name<"loc-removed">(), this, loc);
}

void KeyedDict::_IncrementScopeCountInScopesForLoc(CScope& scope) {
  py::Ref<CScope> counted(&scope);
  ScopeCounts counts = GetScopeDictForLoc(scope.loc);
  bool is_new = !counts;
  if (is_new) _fScopesForLoc.Set(scope.loc, counts = LeaveToReferenceCount(ScopeCounts::New()));
  counts.Set(counted, counts.Get(counted).value_or(0) + 1);
  if (is_new) Emit(this, py::Name<"loc-added">(), this, scope.loc);
}

void KeyedDict::_DecrementScopeCountInScopesForLoc(CScope& scope) {
  py::Ref<CScope> counted(&scope);
  ScopeCounts counts = GetScopeDictForLoc(scope.loc);
  Py_ssize_t count = counts.Get(counted).value_or(0);
  // From 2 the count goes to 1; from 1 the scope leaves the index.
  if (count > 1) counts.Set(counted, count - 1);
  else Uncount(scope);
}

void KeyedDict::Uncount(CScope& scope) {
  // Copied first, as erasing may let go of the scope and the signal still needs its location.
  Location loc = scope.loc;
  ScopeCounts counts = GetScopeDictForLoc(loc);
  counts.Erase(py::Ref<CScope>(&scope));
  if (counts.empty() && _fScopesForLoc.Erase(loc)) Emit(this, py::Name<"loc-removed">(), this, loc);
}
