// What the handlers of the special cases have in common. Each looks at every answer on the left of a trailer, and notes
// those that it has dealt with, even where it found nothing: the engine leaves them alone.
#pragma once

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/infer_context.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducequirks/deducequirks.hpp"
#include "pysource/records/placestash/placestash.hpp"

using Consumed = absl::InlinedVector<Answer, 2>;
using HandlerAnswer = std::optional<Answers>;  // absent when it has nothing to say

inline void AddTo(HandlerAnswer& answer, const Answers& more) { (answer ? *answer : answer.emplace()).Add(more); }

// Filters of kinds: the two records of an annotation, and what a def, class or import statement binds.
extern py::Variable _kTypeHintKindFilter, _kDefClassImportKindFilter;

class _CSingleSpecialCasedSupport : public CDestroyable {
 public:
  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CTypingGenericSupport> _fTypingSupport;
  py::Ref<CPlaceStash> _fLocCache;

  PY_COLLECTED(CDestroyable, _fEngine, _fTypingSupport, _fLocCache)

  void Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing_support);

  virtual HandlerAnswer ResolveGetAttr(const Answers&, std::string_view, CInferContext&, Consumed&) { return {}; }
  virtual HandlerAnswer ResolveGetItem(const Answers&, std::string_view, CInferContext&, Consumed&) { return {}; }
  virtual HandlerAnswer ResolveCall(const Answers&, std::string_view, CInferContext&, Consumed&) { return {}; }
  virtual void AddCompletions(Answers&, CompletionsTarget&, CInferContext&) {}
  virtual void AddSubscriptCompletions(Answers&, CompletionsTarget&, CInferContext&) {}

  template <class T>
  struct FromPython;  // faces.hpp

  CDeduceCore& Engine() const { return _fEngine.For("_fDetailsStore"); }

 protected:
  CTypingGenericSupport& Typing() const { return _fTypingSupport.For("_PrefixSingleExpr"); }
  CPlaceStash& Places() const { return _fLocCache.For("IsTypingLoc"); }
  bool IsTypingClass(const Answer& single, std::string_view name) const;

  // What a class body says of a name: its last annotation, and the logical line of that.
  struct Annotation {
    InfoBytes hint;
    std::optional<Py_ssize_t> logical_index;
  };
  Annotation FindAnnotation(const CBlockFacts& body, const InfoBytes& records, CInferContext& ctx) const;
};
