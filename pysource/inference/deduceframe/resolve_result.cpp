/*
 * Makes the frozensets that Python sees of a result's answers on first request and keeps them, so
 * that later requests give the same object.
 */
#include "pysource/inference/deduceframe/resolve_result.hpp"

#include "pysource/records/namefacts/constants.hpp"

static py::Object FrozensetOf(const Answers& answers) {
  return answers.empty() ? py::Object(kEmptyFrozenSet) : py::SetOf<Answer>::Frozen(answers);
}

py::Ref<CResolveResult> CResolveResult::Twin() {
  py::Ref<CResolveResult> twin = ResolveResult(resolved);
  // Points at the first result even when this is a twin itself, so the chain never grows beyond
  // one link.
  twin->twin_of_ = twin_of_ ? twin_of_ : py::Ref<CResolveResult>(this);
  return twin;
}

py::Object CResolveResult::ResolvedAsFrozenset() {
  if (twin_of_) return twin_of_->ResolvedAsFrozenset();
  if (has_resolved_ && !shown_resolved_) shown_resolved_ = FrozensetOf(resolved);
  return shown_resolved_;
}

py::Object CResolveResult::TypingReplacedAsFrozenset() {
  if (!typing_replaced) return {};
  // If replacing changed nothing, both properties share one frozenset.
  if (!shown_typing_replaced_)
    shown_typing_replaced_ = *typing_replaced == resolved ? ResolvedAsFrozenset() : FrozensetOf(*typing_replaced);
  return shown_typing_replaced_;
}
