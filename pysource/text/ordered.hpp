// Sets and maps in the order of insertion, so that nothing that comes of them depends on a hash or an address. Most
// hold one or two items, which lie inline and are searched one by one; a long one has an index.
#pragma once

#include <absl/container/flat_hash_map.h>
#include <absl/container/inlined_vector.h>

#include <algorithm>
#include <exception>
#include <memory>
#include <ranges>

#include "pysource/text/handles.hpp"

template <class T, size_t kInline = 2>
class OrderedSet {
 public:
  using value_type = T;

  OrderedSet() = default;
  OrderedSet(std::initializer_list<T> items) { Add(items); }
  OrderedSet(const OrderedSet& other) : items_(other.items_) {}
  OrderedSet(OrderedSet&& other) noexcept : items_(std::move(other.items_)), index_(std::move(other.index_)) {
    other.items_.clear();
  }
  OrderedSet& operator=(OrderedSet other) noexcept {
    items_.swap(other.items_);
    index_.swap(other.index_);
    return *this;
  }

  size_t size() const { return items_.size(); }
  bool empty() const { return items_.empty(); }
  const T* begin() const { return items_.data(); }  // adding ends the life of these
  const T* end() const { return items_.data() + items_.size(); }
  const T& front() const { return items_.front(); }
  const T& back() const { return items_.back(); }
  const T& operator[](size_t i) const { return items_[i]; }

  size_t IndexOf(const T& item) const {  // size() when it isn't there
    if (size() <= kLongestWithoutIndex) return std::find(begin(), end(), item) - begin();
    if (!index_) {
      auto index = std::make_unique<Index>(2 * size());
      for (size_t i = 0; i < size(); ++i) index->emplace(items_[i], i);
      index_ = std::move(index);
    }
    auto found = index_->find(item);
    return found == index_->end() ? size() : found->second;
  }
  bool Contains(const T& item) const { return IndexOf(item) < size(); }

  bool Add(T item) {  // whether it is new
    if (Contains(item)) return false;
    if (index_) index_->emplace(item, size());
    items_.push_back(std::move(item));
    return true;
  }
  template <std::ranges::range Items>
  requires std::convertible_to<std::ranges::range_value_t<Items>, T>
  void Add(const Items& items) {
    for (const auto& item : items) Add(T(item));
  }

  // These take time in proportion to the size: remove many at once.
  bool Remove(const T& item) {
    size_t i = IndexOf(item);
    if (i == size()) return false;
    index_.reset();
    items_.erase(items_.begin() + i);
    return true;
  }
  void RemoveIf(auto unwanted) {
    OrderedSet kept;
    for (const T& item : items_)
      if (!unwanted(item)) kept.items_.push_back(item);
    *this = std::move(kept);
  }
  void Clear() { *this = {}; }
  void Sort() {
    index_.reset();
    std::stable_sort(items_.begin(), items_.end(), [](const T& a, const T& b) { return SortsBefore(a, b); });
  }

  friend bool operator==(const OrderedSet& a, const OrderedSet& b) {  // in whatever order
    return a.size() == b.size() && std::all_of(a.begin(), a.end(), [&](const T& item) { return b.Contains(item); });
  }

 private:
  using Index = absl::flat_hash_map<T, size_t>;
  static constexpr size_t kLongestWithoutIndex = 12;
  absl::InlinedVector<T, kInline> items_;
  mutable std::unique_ptr<Index> index_;  // made by the first search that needs it
};

template <class K, class V, size_t kInline = 2>
class OrderedMap {
 public:
  size_t size() const { return keys_.size(); }
  bool empty() const { return keys_.empty(); }
  const OrderedSet<K, kInline>& keys() const { return keys_; }
  const absl::InlinedVector<V, kInline>& values() const { return values_; }
  bool Contains(const K& key) const { return keys_.Contains(key); }

  // Adding a key ends the life of what these gave.
  V* Find(const K& key) {
    size_t i = keys_.IndexOf(key);
    return i < size() ? &values_[i] : nullptr;
  }
  const V* Find(const K& key) const { return const_cast<OrderedMap*>(this)->Find(key); }
  V& operator[](const K& key) {
    if (V* value = Find(key)) return *value;
    keys_.Add(key);
    return values_.emplace_back();
  }
  bool Remove(const K& key) {  // takes time in proportion to the size
    size_t i = keys_.IndexOf(key);
    if (i == size()) return false;
    keys_.Remove(key);
    values_.erase(values_.begin() + i);
    return true;
  }
  void Clear() { *this = {}; }

  template <class Map>
  struct Position {  // for (auto [key, value] : map): references
    Map* map;
    size_t i;
    auto operator*() const { return std::pair<const K&, decltype(map->values_[i])>(map->keys_[i], map->values_[i]); }
    void operator++() { ++i; }
    bool operator!=(const Position& other) const { return i != other.i; }
  };
  Position<OrderedMap> begin() { return {this, 0}; }
  Position<OrderedMap> end() { return {this, size()}; }
  Position<const OrderedMap> begin() const { return {this, 0}; }
  Position<const OrderedMap> end() const { return {this, size()}; }

 private:
  OrderedSet<K, kInline> keys_;
  absl::InlinedVector<V, kInline> values_;
};

// A result that Python gets as a frozenset: return Frozen{answers};
template <class Set>
struct Frozen {
  Set items;
};
template <class Set>
Frozen(Set) -> Frozen<Set>;

namespace py {

// Python gets a set. It gives anything iterable, or None for nothing; the items of a set are sorted.
template <class T, size_t N>
struct Convert<OrderedSet<T, N>> {
  static OrderedSet<T, N> From(PyObject* o, const char*) {
    OrderedSet<T, N> items;
    if (o == Py_None) return items;
    for (const Object& item : Each(o)) {
      if (item.IsNone()) Raise(PyExc_TypeError, "None is not allowed as an item");
      items.Add(As<T>(item));
    }
    if (PyAnySet_Check(o)) items.Sort();
    return items;
  }
  static PyObject* To(const OrderedSet<T, N>& items) { return SetOf<T>::Of(items).release(); }
};
template <class Set>
struct Convert<Frozen<Set>> {
  static PyObject* To(const Frozen<Set>& set) { return SetOf<typename Set::value_type>::Frozen(set.items).release(); }
};

// A parameter that is changed in place: Python gives a set, and finds the changes in it after the call.
template <class T, size_t N>
struct Convert<OrderedSet<T, N>&> {
  struct Lent {
    PyObject* set;
    OrderedSet<T, N> items;
    int errors_before = std::uncaught_exceptions();
    operator OrderedSet<T, N>&() { return items; }
    ~Lent() noexcept(false) {
      if (std::uncaught_exceptions() > errors_before) return;
      Check(PySet_Clear(set));
      for (const T& item : items) Check(PySet_Add(set, ToPython(item).get()));
    }
  };
  static Lent From(PyObject* o, const char* name) {
    if (!PySet_Check(o)) RaiseType(name, &PySet_Type, o);
    return {o, Convert<OrderedSet<T, N>>::From(o, name)};
  }
};

template <class K, class V, size_t N>
struct Convert<OrderedMap<K, V, N>> {  // a dict
  static OrderedMap<K, V, N> From(PyObject* o, const char* name) {
    OrderedMap<K, V, N> map;
    for (auto [key, value] : Convert<DictOf<K, V>>::From(o, name)) map[key] = std::move(value);
    return map;
  }
  static PyObject* To(const OrderedMap<K, V, N>& map) {
    auto dict = DictOf<K, V>::New();
    for (auto [key, value] : map) dict.Set(key, value);
    return dict.release();
  }
};

}  // namespace py
