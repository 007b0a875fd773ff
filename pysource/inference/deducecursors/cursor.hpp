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

  Cursor() = default;
  Cursor(const Cursor&) = delete;
  Cursor& operator=(const Cursor&) = delete;

  // Makes it one that Python holds: from now on it keeps alive what it borrows.
  void Keep(CDeduceCore* engine, CInferContext* ctx, const py::Instance* prefix_filter = nullptr);
  bool IsHeldByPython() const { return bool(kept_); }

  PY_COLLECTED(py::Instance, kept_, own_ctx_)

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
  CInferContext& Context() { return _fCtx ? *_fCtx : OwnContext(); }
  void Borrow(CDeduceCore* engine, CInferContext* ctx) { _fEngine = engine, _fCtx = ctx, own_ctx_ = {}; }

 private:
  CInferContext& OwnContext();

  py::Object kept_;
  py::Ref<CInferContext> own_ctx_;  // in place of the one that Python didn't give
};
