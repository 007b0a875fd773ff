// One scan that is to be done, and the tables in which scans are counted.
#pragma once

#include <optional>
#include <vector>

#include "pysource/records/namefacts/scope.hpp"

// The lower value runs first. Any integer will do; these three are in use.
using ScanPriority = Py_ssize_t;
inline constexpr ScanPriority kTypingModulePriority = 0;  // the modules that every file needs
inline constexpr ScanPriority kInteractivePriority = 1;
inline constexpr ScanPriority kBackgroundPriority = 2;

using ScopeList = std::vector<py::Ref<CScope>>;
using LocationList = std::vector<Location>;
using ScanPair = std::pair<py::Ref<CScope>, String>;  // a scope and a scan name

inline bool IsWholeFile(const py::Ref<CScope>& scope) { return scope.For("name").name == kWildcardScope; }
inline const Location& LocOf(const py::Ref<CScope>& scope) { return scope.For("loc").loc; }
ScopeList WholeFileScopes(const LocationList& locs);

// A CScanItem: the named tuple (scope, scan_name, priority). Items compare and hash by value.
class ScanItem : public py::Handle {
 public:
  using Handle::Handle;
  ScanItem(const py::Ref<CScope>& scope, const String& scan_name, std::optional<ScanPriority> priority);
  static ScanItem Nothing() { return ScanItem({}, {}, {}); }  // what an empty queue hands out

  py::Ref<CScope> scope() const { return Field<py::Ref<CScope>, "scope">(); }
  String scan_name() const { return Field<String, "scan_name">(); }
  std::optional<ScanPriority> priority() const { return Field<std::optional<ScanPriority>, "priority">(); }
  Location loc() const { return LocOf(scope()); }
  ScanPair pair() const { return {scope(), scan_name()}; }

 private:
  template <class T, py::Text name>
  T Field() const {
    return py::As<T>(py::GetAttr(OrNone(), py::Name<name>()));
  }
};

// A collections.defaultdict: Python reads a missing key as an empty value. Get() finds nothing there, as in any dict.
template <class K, class V>
class DefaultDictOf : public py::DictOf<K, V> {
 public:
  using py::DictOf<K, V>::DictOf;
  static DefaultDictOf New(PyTypeObject& value_type) {
    py::Object collections = py::Import("collections");
    auto* factory = reinterpret_cast<PyObject*>(&value_type);
    return DefaultDictOf(py::CallMethod(collections.get(), py::Name<"defaultdict">(), factory));
  }
};
template <class K, class V>
struct py::Convert<DefaultDictOf<K, V>> {
  static DefaultDictOf<K, V> From(PyObject* o, const char* name) {
    if (!PyDict_Check(o)) RaiseType(name, &PyDict_Type, o);
    return DefaultDictOf<K, V>(Object::Share(o));
  }
  static PyObject* To(DefaultDictOf<K, V> dict) { return dict ? dict.release() : Py_None; }
};

template <class K>
using CountsBy = DefaultDictOf<K, Py_ssize_t>;

// Gives the new count.
template <class K>
Py_ssize_t AddToCount(const py::DictOf<K, Py_ssize_t>& counts, const std::type_identity_t<K>& key, Py_ssize_t more) {
  Py_ssize_t count = counts.Get(key).value_or(0) + more;
  counts.Set(key, count);
  return count;
}

// The container under a key, which is made when there is none.
template <class K, class Container>
Container EntryFor(const py::DictOf<K, Container>& dict, const std::type_identity_t<K>& key) {
  Container entry = dict.Get(key);
  if (!entry) dict.Set(key, entry = Container::New());
  return entry;
}

// Copies, for a walk during which the container changes.
template <class K, class V>
std::vector<std::pair<K, V>> ItemsOf(const py::DictOf<K, V>& dict) {
  std::vector<std::pair<K, V>> items;
  for (auto item : dict) items.push_back(std::move(item));
  return items;
}
template <class K, class V>
std::vector<K> KeysOf(const py::DictOf<K, V>& dict) {
  return dict ? py::As<std::vector<K>>(dict) : std::vector<K>();
}
template <class T>
std::vector<T> SortedItemsOf(const py::SetOf<T>& set) {
  std::vector<T> items;
  for (T item : set) items.push_back(std::move(item));
  std::ranges::sort(items, [](const T& a, const T& b) { return SortsBefore(a, b); });
  return items;
}

template <class T>
void ClearSet(const py::SetOf<T>& set) {
  if (set) py::Check(PySet_Clear(set.get()));
}
// Puts `items` in the place of list[begin:end].
template <class T>
void ReplaceSlice(const py::ListOf<T>& list, Py_ssize_t begin, Py_ssize_t end, std::initializer_list<T> items = {}) {
  py::Check(PyList_SetSlice(list.OrNone(), begin, end, py::ListOf<T>::Of(items).get()));
}
