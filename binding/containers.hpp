// Containers at the border: typed views of the lists, sets and dicts that Python shares with us, and how native texts,
// vectors and tuples cross a face.
#pragma once
#include <absl/container/inlined_vector.h>

#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "binding/call.hpp"

namespace py {

template <class T>
T As(PyObject* o) {  // checks the type, as a face does
  return Convert<T>::From(o ? o : Py_None, nullptr);
}
template <class T>
T As(const Object& o) {
  return As<T>(o.get());
}

// An owned reference to one kind of thing, or empty; None becomes empty. A class derived from it converts at a face by
// itself: only an object of exactly kType is let in (anything, when that is null).
class Handle : public Object {
 public:
  static constexpr PyTypeObject* kType = nullptr;
  Handle() = default;
  Handle(std::nullptr_t) {}
  template <std::derived_from<Object> Trusted>  // but a handle of one kind never passes for one of another
  requires(!std::derived_from<Trusted, Handle>) explicit Handle(Trusted o)
      : Object(o.IsNone() ? Object() : Object(std::move(o))) {}
};
template <std::derived_from<Handle> T>
struct Convert<T> {
  static T From(PyObject* o, const char* name) {
    if (PyTypeObject* wanted = T::kType; wanted && !Py_IS_TYPE(o, wanted) && o != Py_None) [[unlikely]]
      RaiseType(name, wanted, o);
    return T(Object::Share(o));
  }
  static PyObject* To(T value) { return value ? value.release() : Py_None; }
};

// ---- shared containers. Copying one copies the reference, and an empty handle reads as an empty container. Items are
// checked as they are read, since Python may have put anything in, and are handed out owned.

template <class T, PyTypeObject* Type = &PyList_Type>
class ListOf : public Handle {
 public:
  static constexpr PyTypeObject* kType = Type;
  using Handle::Handle;
  static ListOf New() { return Of(std::initializer_list<T>()); }
  static ListOf Of(const auto& items) {
    Object list = MakeList();
    for (const auto& item : items) py::Append(list.get(), ToPython<T>(item).get());
    return ListOf(Type == &PyList_Type ? std::move(list) : Object::Take(PyList_AsTuple(list.get())));
  }

  Py_ssize_t size() const { return get() ? PySequence_Fast_GET_SIZE(get()) : 0; }
  bool empty() const { return size() == 0; }
  T operator[](Py_ssize_t i) const {
    if (i < 0 || i >= size()) Raise(PyExc_IndexError, "list index out of range");
    return As<T>(PySequence_Fast_GET_ITEM(get(), i));
  }
  void Append(T item) const { py::Append(OrNone(), ToPython(std::move(item)).get()); }

  struct End {};
  struct Position {  // the list may change on the way
    const ListOf& list;
    Py_ssize_t i = 0;
    T operator*() const { return list[i]; }
    void operator++() { ++i; }
    bool operator!=(End) const { return i < list.size(); }
  };
  Position begin() const { return {*this}; }
  End end() const { return {}; }
};

template <class T>
using TupleOf = ListOf<T, &PyTuple_Type>;

// A set or a frozenset. Its order comes from hashes and differs between processes.
template <class T>
class SetOf : public Handle {
 public:
  using Handle::Handle;
  static SetOf New() { return SetOf(MakeSet()); }
  static SetOf Of(const auto& items) { return Fill(New(), items); }
  static SetOf Frozen(const auto& items) { return Fill(SetOf(Object::Take(PyFrozenSet_New(nullptr))), items); }

  Py_ssize_t size() const { return get() ? PySet_GET_SIZE(get()) : 0; }
  bool empty() const { return size() == 0; }
  bool Contains(const T& item) const { return get() && Check(PySet_Contains(get(), ToPython(item).get())); }
  void Add(const T& item) const { Check(PySet_Add(OrNone(), ToPython(item).get())); }
  bool Discard(const T& item) const { return get() && Check(PySet_Discard(get(), ToPython(item).get())); }

  struct Position {
    Object iterator;
    Each::Position at{iterator.get()};
    T operator*() const { return As<T>(*at); }
    void operator++() { ++at; }
    bool operator!=(Each::End end) const { return at != end; }
  };
  Position begin() const { return {Object::Take(PyObject_GetIter(get() ? get() : MakeTuple().get()))}; }
  Each::End end() const { return {}; }

 private:
  static SetOf Fill(SetOf set, const auto& items) {
    for (const auto& item : items) set.Add(item);
    return set;
  }
};
template <class T>
struct Convert<SetOf<T>> {
  static SetOf<T> From(PyObject* o, const char* name) {
    if (!PyAnySet_Check(o) && o != Py_None) RaiseType(name, &PySet_Type, o);
    return SetOf<T>(Object::Share(o));
  }
  static PyObject* To(SetOf<T> set) { return set ? set.release() : Py_None; }
};

template <class K, class V>
class DictOf : public Handle {
 public:
  static constexpr PyTypeObject* kType = &PyDict_Type;
  using Handle::Handle;
  using Found = std::conditional_t<std::derived_from<V, Object>, V, std::optional<V>>;  // empty without the key
  static DictOf New() { return DictOf(MakeDict()); }
  DictOf Copy() const { return get() ? DictOf(Object::Take(PyDict_Copy(get()))) : New(); }

  Py_ssize_t size() const { return get() ? PyDict_GET_SIZE(get()) : 0; }
  bool empty() const { return size() == 0; }
  bool Contains(const K& key) const { return get() && Check(PyDict_Contains(get(), ToPython(key).get())); }
  Found Get(const K& key) const {
    Object value = get() ? Lookup(get(), ToPython(key).get()) : nullptr;
    return value ? Found(As<V>(value)) : Found();
  }
  void Set(const K& key, const V& value) const { SetItem(OrNone(), ToPython(key).get(), ToPython(value).get()); }
  bool Erase(const K& key) const { return get() && Check(PyDict_Pop(get(), ToPython(key).get(), nullptr)); }
  void Clear() const {
    if (get()) PyDict_Clear(get());
  }

  struct End {};
  struct Position {  // for (auto [key, value] : dict); values may change on the way, keys should not
    PyObject* dict;
    Py_ssize_t next = 0;
    PyObject *key = nullptr, *value = nullptr;
    std::pair<K, V> operator*() const { return {As<K>(key), As<V>(value)}; }
    void operator++() {
      if (!dict || !PyDict_Next(dict, &next, &key, &value)) key = nullptr;
    }
    bool operator!=(End) const { return key; }
  };
  Position begin() const {
    Position first{get()};
    ++first;
    return first;
  }
  End end() const { return {}; }
};

// ---- native values: Python gives and gets copies.

template <>
struct Convert<std::string_view> {  // a str, read in place
  static std::string_view From(PyObject* o, const char* name) {
    if (!PyUnicode_Check(o)) RaiseType(name, &PyUnicode_Type, o);
    return ViewStr(o);
  }
  static PyObject* To(std::string_view text) { return MakeStr(text).release(); }
};
template <>
struct Convert<std::string> : Convert<std::string_view> {
  static std::string From(PyObject* o, const char* name) {
    return std::string(Convert<std::string_view>::From(o, name));
  }
};

template <class T>
struct Convert<std::optional<T>> {
  static std::optional<T> From(PyObject* o, const char* name) {
    return o == Py_None ? std::optional<T>() : std::optional<T>(Convert<T>::From(o, name));
  }
  static PyObject* To(std::optional<T> value) { return value ? Convert<T>::To(std::move(*value)) : Py_None; }
};

template <class Vector>
struct ConvertVector {  // from anything iterable, to a list
  using Item = typename Vector::value_type;
  static Vector From(PyObject* o, const char*) {
    Vector items;
    for (const Object& item : Each(o)) items.push_back(As<Item>(item));
    return items;
  }
  static PyObject* To(const Vector& items) { return ListOf<Item>::Of(items).release(); }
};
template <class T>
struct Convert<std::vector<T>> : ConvertVector<std::vector<T>> {};
template <class T, size_t N>
struct Convert<absl::InlinedVector<T, N>> : ConvertVector<absl::InlinedVector<T, N>> {};

template <class Tuple, class... T>
struct ConvertTuple {  // from any sequence of that length, to a tuple
  static Tuple From(PyObject* o, const char*) {
    Object items = Object::Take(PySequence_Tuple(o));
    CheckUnpacking(PyTuple_GET_SIZE(items.get()), sizeof...(T));
    return [&]<size_t... I>(std::index_sequence<I...>) { return Tuple{As<T>(PyTuple_GET_ITEM(items.get(), I))...}; }
    (std::index_sequence_for<T...>());
  }
  static PyObject* To(Tuple values) {
    return std::apply([](T&... value) { return MakeTuple(ToPython(std::move(value))...).release(); }, values);
  }
};
template <class A, class B>
struct Convert<std::pair<A, B>> : ConvertTuple<std::pair<A, B>, A, B> {};
template <class... T>
struct Convert<std::tuple<T...>> : ConvertTuple<std::tuple<T...>, T...> {};

}  // namespace py
