// The live scopes by location object and name: found without making a key for the cache's dict.
#pragma once

#include <bit>
#include <vector>

#include "pysource/namefacts/scope.hpp"

class ScopeTable {
 public:
  CScope* Find(PyObject* loc, PyObject* scope_name) const {
    size_t hash = Hash(loc, scope_name);
    for (size_t i = hash; Entry(i).scope; ++i) {
      CScope* scope = Entry(i).scope;
      // Whoever asks may be told just now that the scope goes.
      if (Entry(i).hash == hash && scope->loc.OrNone() == loc && PyUnicode_Equal(scope->name.get(), scope_name) &&
          Py_REFCNT(scope->self()))
        return scope;
    }
    return nullptr;
  }

  void Add(CScope* scope) {
    size_t fitting = std::max(kSmallest, std::bit_ceil(++count_ * 3));
    if (count_ * 2 > slots_.size() || fitting * 8 <= slots_.size()) {
      std::vector<Slot> before(fitting);
      before.swap(slots_);
      for (const Slot& slot : before)
        if (slot.scope) Put(slot);
    }
    Put({Hash(scope->loc.OrNone(), scope->name.get()), scope});
  }

  void Remove(CScope* scope) {  // if it is there
    size_t gap = Hash(scope->loc.OrNone(), scope->name.get());
    while (Entry(gap).scope != scope)
      if (!Entry(gap++).scope) return;
    --count_;
    // What stands behind it moves up, unless it is in its place already.
    for (size_t i = gap + 1; Entry(i).scope; ++i)
      if (((i - Entry(i).hash) & Mask()) >= ((i - gap) & Mask())) Entry(gap) = Entry(i), gap = i;
    Entry(gap) = {};
  }

 private:
  static constexpr size_t kSmallest = 1024;
  struct Slot {
    size_t hash = 0;
    CScope* scope = nullptr;
  };

  static size_t Hash(PyObject* loc, PyObject* scope_name) {
    return size_t(py::Hash(scope_name)) ^ (reinterpret_cast<size_t>(loc) >> 4);
  }
  size_t Mask() const { return slots_.size() - 1; }
  Slot& Entry(size_t i) { return slots_[i & Mask()]; }
  const Slot& Entry(size_t i) const { return slots_[i & Mask()]; }
  void Put(const Slot& slot) {
    size_t i = slot.hash;
    while (Entry(i).scope) ++i;
    Entry(i) = slot;
  }

  std::vector<Slot> slots_ = std::vector<Slot>(kSmallest);
  size_t count_ = 0;
};
