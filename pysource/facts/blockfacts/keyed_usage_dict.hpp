// One value for each key of facts, grouped by the key's for-scope. The groups stand in the order of their use, so that
// an owner drops whole scopes, and are indexed by file.
//
// Emits "loc-added" and "loc-removed" (this, location) when a file gets its first value and loses its last.
#pragma once

#include <vector>

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/text/recencymap/recencymap.hpp"
#include "vexabase/destroyable/destroyable.hpp"

// The values of one for-scope.
template <class Value>
using KeyedGroup = py::DictOf<py::Ref<CBlockFactsKey>, py::Ref<Value>>;

class _CKeyedUsageDictByLocScope final : public CDestroyable {
 public:
  using Group = py::DictOf<py::Object, py::Object>;
  using ScopeCounts = py::DictOf<py::Ref<CScope>, Py_ssize_t>;

  py::Ref<CRecencyMap> _fRecencyMap = py::New<CRecencyMap>();  // for-scope -> group, which is never empty
  py::DictOf<Location, ScopeCounts> _fScopesForLoc = py::DictOf<Location, ScopeCounts>::New();  // the groups' sizes

  PY_COLLECTED(CDestroyable, _fRecencyMap, _fScopesForLoc)

  static py::Ref<_CKeyedUsageDictByLocScope> New();
  void Init();
  void Clear();  // emits nothing

  // The values are anything to the container; their owner names their class: GetValueForKey<CBlockFacts>(key).
  // These two give the value that the key had. They leave the order alone, and a new group counts as least used.
  template <class Value>
  py::Ref<Value> SetValue(CBlockFactsKey& key, Value& value) {
    return py::As<py::Ref<Value>>(SetAny(key, value));
  }
  template <class Value>
  py::Ref<Value> DiscardValueForKey(CBlockFactsKey& key) {
    return py::As<py::Ref<Value>>(DiscardAny(key));
  }
  template <class Value>
  py::Ref<Value> GetValueForKey(CBlockFactsKey& key, bool move_to_first = true) {
    return py::As<py::Ref<Value>>(GetAny(key, move_to_first));
  }
  template <class Value>
  KeyedGroup<Value> GetValueDictForScope(CScope& scope) {  // the live group, or empty; a use
    return py::As<KeyedGroup<Value>>(GroupOf(scope, true));
  }
  template <class Value>
  KeyedGroup<Value> PopValueDictForScope(CScope& scope) {
    return py::As<KeyedGroup<Value>>(PopGroup(scope));
  }
  template <class Value>
  std::pair<py::Ref<CScope>, KeyedGroup<Value>> PopLastItem() {  // the least used; there must be one
    auto [scope, group] = PopLastGroup();
    return {std::move(scope), py::As<KeyedGroup<Value>>(group)};
  }

  Py_ssize_t GetValueCount(CScope& scope);  // of a wildcard scope: all of its file
  Py_ssize_t Length() const;                // the number of groups
  bool HasScope(CScope& scope) const;       // no use
  Scopes GetScopesForLoc(const Location& loc) const;
  ScopeCounts GetScopeDictForLoc(const Location& loc) const { return _fScopesForLoc.Get(loc); }  // live, or empty
  void RemoveValuesForLoc(const Location& loc);

  // The same without types, as Python has it. There a key is anything that has a for_scope.
  py::Object SetAny(CScope& for_scope, PyObject* key, PyObject* value);
  py::Object DiscardAny(CScope& for_scope, PyObject* key);
  py::Object GetAny(CBlockFactsKey& key, bool move_to_first);
  Group GroupOf(CScope& scope, bool move_to_first);
  Group PopGroup(CScope& scope);
  std::pair<py::Ref<CScope>, Group> PopLastGroup();
  void _IncrementScopeCountInScopesForLoc(CScope& scope);
  void _DecrementScopeCountInScopesForLoc(CScope& scope);

 private:
  py::Object SetAny(CBlockFactsKey& key, py::Instance& value);
  py::Object DiscardAny(CBlockFactsKey& key);
  CRecencyMap& Groups() const { return _fRecencyMap.For("get"); }
  void Uncount(CScope& scope);
};

// Stores a value in a bare map of groups, or without a value removes the key. Gives the value that the key had.
py::Object _SetInLocScopeKeyedDict(CRecencyMap& groups, PyObject* for_scope, PyObject* key, PyObject* value);
