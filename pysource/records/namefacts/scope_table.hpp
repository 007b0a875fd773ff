// The live scopes by location object and name: found without making a key for the cache's dict.
#pragma once

#include <bit>
#include <vector>

#include "pysource/records/namefacts/scope.hpp"

class ScopeTable {
 public:
  CScope* Find(PyObject* loc, PyObject* scope_name) const {
    const size_t hash = Hash(loc, scope_name);
    for (size_t i = hash; CScope* scope = At(i).Scope(); ++i)
      // Whoever asks may be told just now that the scope goes.
      if (At(i).MayBe(hash) && scope->loc.OrNone() == loc &&
          (scope->name.get() == scope_name || PyUnicode_Equal(scope->name.get(), scope_name)) &&
          Py_REFCNT(scope->self()))
        return scope;
    return nullptr;
  }

  void Add(CScope* scope) {
    size_t fitting = std::max(kSmallest, std::bit_ceil(++count_ * 2));
    if (count_ * 2 > slots_.size() || fitting * 8 <= slots_.size()) {
      std::vector<Slot> before(fitting);
      before.swap(slots_);
      for (const Slot& slot : before)
        if (CScope* moving = slot.Scope()) Put(moving);
    }
    Put(scope);
  }

  void Remove(CScope* scope) {  // if it is there
    size_t gap = Hash(scope);
    while (At(gap).Scope() != scope)
      if (!At(gap++).Scope()) return;
    --count_;
    // What stands behind it moves up, unless it is in its place already.
    for (size_t i = gap + 1; CScope* next = At(i).Scope(); ++i)
      if (((i - Hash(next)) & Mask()) >= ((i - gap) & Mask())) At(gap) = At(i), gap = i;
    At(gap) = {};
  }

 private:
  static constexpr size_t kSmallest = 1024;
  // A scope's address, and above its 48 bits some of the hash: lookups are bound by the memory that they touch.
  class Slot {
   public:
    Slot() = default;
    Slot(size_t hash, CScope* scope) : bits_((hash & kHash) | reinterpret_cast<size_t>(scope)) {}
    CScope* Scope() const { return reinterpret_cast<CScope*>(bits_ & ~kHash); }
    bool MayBe(size_t hash) const { return ((bits_ ^ hash) & kHash) == 0; }

   private:
    static constexpr size_t kHash = ~size_t(0) << 48;
    size_t bits_ = 0;
  };

  static size_t Hash(PyObject* loc, PyObject* scope_name) {
    Py_hash_t kept = reinterpret_cast<PyASCIIObject*>(scope_name)->hash;
    return size_t(kept != -1 ? kept : py::Hash(scope_name)) ^ (reinterpret_cast<size_t>(loc) >> 4);
  }
  static size_t Hash(CScope* scope) { return Hash(scope->loc.OrNone(), scope->name.get()); }
  size_t Mask() const { return slots_.size() - 1; }
  Slot& At(size_t i) { return slots_[i & Mask()]; }
  const Slot& At(size_t i) const { return slots_[i & Mask()]; }
  void Put(CScope* scope) {
    const size_t hash = Hash(scope);
    size_t i = hash;
    while (At(i).Scope()) ++i;
    At(i) = Slot(hash, scope);
  }

  std::vector<Slot> slots_ = std::vector<Slot>(kSmallest);
  size_t count_ = 0;
};
