// What a term resolves to, as the engine caches it. Everybody who asks for the term shares it.
#pragma once

#include <optional>

#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/text/uncollected.hpp"

class CResolveResult : public py::Instance {
 public:
  static constexpr int kKept = 200;

  Answers resolved;
  std::optional<Answers> typing_replaced;  // the same with the constructs of typing replaced; set once, when needed
  bool belongs_to_term = false;            // whose entry in the cache must rest on all that is kept here

  PY_COLLECTED(py::Instance, twin_of_, shown_resolved_, shown_typing_replaced_)

  CResolveResult() = default;
  CResolveResult(Answers resolved, std::optional<Answers> typing_replaced)
      : resolved(std::move(resolved)), typing_replaced(std::move(typing_replaced)), has_resolved_(true) {}

  py::Ref<CResolveResult> Twin();  // a new result with the same answers, not yet replaced

  // The two as Python sees them: frozensets, each made once.
  py::Object ResolvedAsFrozenset();
  py::Object TypingReplacedAsFrozenset();

 private:
  friend struct ResolveResultFaces;

  py::Ref<CResolveResult> twin_of_;  // twins show Python one frozenset
  py::Object shown_resolved_, shown_typing_replaced_;
  bool has_resolved_ = false;  // Python can make one with None
};

inline py::Ref<CResolveResult> ResolveResult(Answers resolved, std::optional<Answers> typing_replaced = {}) {
  return LeaveToReferenceCount(py::New<CResolveResult>(std::move(resolved), std::move(typing_replaced)));
}
