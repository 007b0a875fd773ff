// The coordinator's tables are the interpreter's own containers, since Python reads them. What they lack is here.
#pragma once

#include <algorithm>
#include <vector>

#include "pysource/text/handles.hpp"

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
py::SetOf<T> SetOfOne(const T& item) {
  return py::SetOf<T>::Of(std::initializer_list<T>{item});
}
template <class... Containers>
void Renew(Containers&... containers) {
  ((containers = Containers::New()), ...);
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
template <class T>
void ClearList(const py::ListOf<T>& list) {
  if (list) ReplaceSlice(list, 0, list.size());
}
