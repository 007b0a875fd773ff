// What the three iterators have in common.
#pragma once

#include "binding/binding.hpp"

class CDeduceCore;
class CInferContext;

class Cursor : public py::Instance {
 public:
  // Borrowed. Only an iterator that Python made can lack them.
  CDeduceCore* _fEngine = nullptr;
  CInferContext* _fCtx = nullptr;

  // Of an iterator that Python holds: keeps alive what it borrows.
  py::Object lent;

  Cursor() = default;
  Cursor(const Cursor&) = delete;
  Cursor& operator=(const Cursor&) = delete;

  // For a range-for over Iter, whose GetNext gives something false at the end.
  struct End {};
  template <class Iter>
  struct Position {
    Iter& iter;
    decltype(iter.GetNext()) current = iter.GetNext();
    void operator++() { current = iter.GetNext(); }
    bool operator!=(End) const { return bool(current); }
    const auto& operator*() const {
      if constexpr (std::is_pointer_v<decltype(current)>) return *current;
      else return current;
    }
  };
  End end() const { return {}; }

 protected:
  CDeduceCore& Engine() const {
    if (!_fEngine) [[unlikely]]
      py::NoneHasNo("_fLocCache");
    return *_fEngine;
  }
};
