// What Python sees of blockfacts, registered file by file. The module's start calls these.
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"

void RegisterDiagnostics(py::Module& m);
void RegisterBlockFacts(py::Module& m);  // with its key, and the two exported functions
void RegisterScopeDependantCache(py::Module& m);
void RegisterInfoCacheInterface(py::Module& m);
void RegisterCrossFileData(py::Module& m);
void RegisterInfoCacheImpl(py::Module& m);

// ---- sets that Python gives

std::optional<Scopes> ScopesOrAll(py::Set scope_set);  // None is no filter

template <class Filter>
const Filter* OrNull(const std::optional<Filter>& filter) {
  return filter ? &*filter : nullptr;
}

inline FactsKeys KeysIn(PyObject* key_set) {
  if (!PySet_CheckExact(key_set)) py::RaiseExpected("set", key_set);
  FactsKeys keys;
  keys.Add(py::As<std::vector<FactsKey>>(key_set));  // None is a key that was never registered
  keys.Sort();
  return keys;
}

// Hands on what an operation has collected. The set is looked at only when there is something to add.
template <class Items>
void AddToSet(PyObject* set, const Items& items) {
  if (items.empty()) return;
  if (py::As<py::Set>(set).IsNone()) py::NoneHasNo("add");
  for (const auto& item : items) py::Check(PySet_Add(set, py::ToPython(item).get()));
}
