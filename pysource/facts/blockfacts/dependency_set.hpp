// What a result rests on: the scopes that were read for it, and the imports that were followed.
//
// Such sets are handed from every step of inference to the next and into every cache, and seldom gain anything on the
// way. So a copy shares the items, and only a set that really gains one gets an array of its own.
#pragma once

#include <absl/container/inlined_vector.h>

#include <vector>

#include "pysource/records/namefacts/scope.hpp"

// An import name as it was resolved from a file. There is no target when it led nowhere.
struct ResolvedImport {
  Location from_loc;
  String name;
  Location target_loc;
};

// Objects in the order of their addresses. Equal items are one object: scopes by nature, others by Canonical.
class IdentitySet {
 public:
  IdentitySet() = default;
  IdentitySet(const IdentitySet& other) : body_(other.body_) {
    if (body_) ++body_->users;
  }
  IdentitySet(IdentitySet&& other) noexcept : body_(std::exchange(other.body_, nullptr)) {}
  IdentitySet& operator=(IdentitySet other) noexcept {
    std::swap(body_, other.body_);
    return *this;
  }
  ~IdentitySet() {
    if (body_ && --body_->users == 0) DeleteBody();
  }

  size_t size() const { return body_ ? body_->items.size() : 0; }
  bool empty() const { return !body_; }
  py::Object AsFrozenset() const;  // the same object until the set changes

  friend bool operator==(const IdentitySet& a, const IdentitySet& b) {
    return a.body_ == b.body_ || (a.Hash() == b.Hash() && a.HasSameItems(b));
  }
  template <class State>
  friend State AbslHashValue(State state, const IdentitySet& set) {
    return State::combine(std::move(state), set.Hash());
  }

  static void ForgetCanonicalItems();  // lets go of the locations in them; sets that stand are none the worse

 protected:
  static py::Object Canonical(py::Object item);
  const py::Object* first() const { return body_ ? body_->items.data() : nullptr; }
  bool Holds(PyObject* item) const;
  void Insert(const py::Object& item);
  void Unite(const IdentitySet& other);
  void Read(PyObject* iterable);  // into an empty set. A frozenset is the one that AsFrozenset gives

 private:
  struct Body {
    size_t users = 1;
    size_t hash = 0;  // the sum of its items' parts
    py::Object frozenset;
    absl::InlinedVector<py::Object, 4> items;
  };
  size_t Hash() const { return body_ ? body_->hash : 0; }
  bool HasSameItems(const IdentitySet& other) const;
  Body& BodyToChange(size_t further_items);
  [[gnu::noinline]] void DeleteBody() { delete body_; }  // inlined, GCC takes the last user for any user

  Body* body_ = nullptr;
};

// Python gives anything iterable and gets a frozenset.
template <class T>
class DependencySet : public IdentitySet {
 public:
  DependencySet() = default;
  DependencySet(std::initializer_list<T> items) {
    for (const T& item : items) Add(item);
  }
  static DependencySet FromPython(PyObject* iterable) {
    DependencySet set;
    set.Read(iterable);
    return set;
  }

  bool Contains(const T& item) const { return Holds(ObjectFor(item).get()); }
  void Add(const T& item) { Insert(ObjectFor(item)); }
  void Add(const DependencySet& other) { Unite(other); }

  // The order differs from process to process. Where it could show, sort first.
  struct Position {
    const py::Object* item;
    T operator*() const { return py::As<T>(*item); }
    void operator++() { ++item; }
    bool operator==(const Position&) const = default;
  };
  Position begin() const { return {first()}; }
  Position end() const { return {first() + size()}; }

 private:
  static decltype(auto) ObjectFor(const T& item) {
    if constexpr (std::derived_from<T, py::Object>) return static_cast<const py::Object&>(item);
    else return Canonical(py::ToPython(item));
  }
};
using ScopeSet = DependencySet<py::Ref<CScope>>;
using ImportSet = DependencySet<ResolvedImport>;

// A dependency set in a field that Python knows as a set or None, and may change. Once Python has that set, it counts.
template <class T>
class GrowingSet {
 public:
  explicit operator bool() const { return begun_; }
  const DependencySet<T>& Get() const {
    if (shown_) [[unlikely]] {
      if (auto now = DependencySet<T>::FromPython(shown_.get()); now != items_) items_ = std::move(now);
    }
    return items_;
  }
  bool empty() const { return shown_ ? shown_.empty() : items_.empty(); }

  void Add(const T& item) {
    begun_ = true;
    shown_ ? shown_.Add(item) : items_.Add(item);
  }
  void Add(const DependencySet<T>& items) {
    begun_ = true;
    if (shown_) py::CallMethod(shown_.get(), py::Name<"update">(), items);
    else items_.Add(items);
  }

  py::SetOf<T> Show() {
    if (begun_ && !shown_) shown_ = py::SetOf<T>(py::Object::Take(PySet_New(items_.AsFrozenset().get())));
    return shown_;
  }
  void Assign(py::Set set) {
    *this = {};
    shown_ = py::SetOf<T>(py::Object::Share(set));
    begun_ = bool(shown_);
  }
  PyObject* get() const { return shown_.get(); }  // for the cycle collector

 private:
  mutable DependencySet<T> items_;
  py::SetOf<T> shown_;
  bool begun_ = false;
};

namespace py {
template <>
struct Convert<ResolvedImport> {  // a tuple of the three
  static ResolvedImport From(PyObject* o, const char* name);
  static PyObject* To(const ResolvedImport& import);
};
template <class T>
struct Convert<DependencySet<T>> {
  static DependencySet<T> From(PyObject* o, const char*) { return DependencySet<T>::FromPython(o); }
  static PyObject* To(const DependencySet<T>& set) { return set.AsFrozenset().release(); }
};
}  // namespace py
