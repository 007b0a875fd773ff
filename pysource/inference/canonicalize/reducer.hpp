// The reducer itself. ReduceAnswers keeps one on the stack; Python can hold one and take its steps singly.
#pragma once

#include <tuple>

#include "pysource/inference/canonicalize/canonicalize.hpp"
#include "pysource/inference/deduceframe/infer_context.hpp"

class CPlaceStash;
class CTypingGenericSupport;

class CResolvedReducer : public py::Instance {
 public:
  virtual Answers ReduceResolved(const Answers& resolved, CInferContext* ctx);  // raises NotImplementedError

  template <class T>
  struct FromPython : py::Instance::FromPython<T> {
    Answers ReduceResolved(const Answers& resolved, CInferContext* ctx) override {
      py::Object method = py::FindOverride(this->self(), py::Name<"ReduceResolved">(), py::type<T>);
      return method ? py::Override<Answers>{method}(Frozen{resolved}, ctx) : T::ReduceResolved(resolved, ctx);
    }
  };
};

class CResolvedReducerImpl final : public CResolvedReducer {
 public:
  using GenericKey = std::tuple<char, Location, ScopeName>;  // class or instance, and the class without subscripts

  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CTypingGenericSupport> _fTypingSupportImpl;
  py::Ref<CPlaceStash> _fLocCache;
  bool _fKeepHints = false;
  bool _fKeepAny = false;
  Answers _fReducedSet;
  OrderedMap<GenericKey, Answers> _fGenericDict;
  Answers _fPrimitivesForAddedHints;  // what the hints that were kept denote
  py::Ref<CResolvedReducerImpl> _fSubscriptReducer;

  PY_COLLECTED(CResolvedReducer, _fEngine, _fTypingSupportImpl, _fLocCache, _fSubscriptReducer)

  void _Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing, py::Ref<CPlaceStash> places,
             ReduceOptions options);
  void Clear();
  // Answers add up over the calls until Clear. Without a context it is a question of its own.
  Answers ReduceResolved(const Answers& resolved, CInferContext* ctx) override;

  // reducer.cpp
  static bool _IsAlwaysCanonicalKind(char kind);
  static bool _IsTypeHintKind(char kind) { return kind == kTypeHintKind || kind == kInferredTypeHintKind; }
  static ScopeName _GetClassNameOfClassOrInstance(const Answer& single);  // empty for anything else
  void _AddToReducedSet(const Answers& resolved, CInferContext& ctx);
  void _AddSingleToReducedSet(Answer single);
  void _ReduceGenerics();

  // hints.cpp
  Answers _ReduceSpecialFormSingle(const Answer& single, CInferContext& ctx, bool ignore_type_var = false);
  Answers _ReduceTypeHintSingleResolved(const Answer& single, CInferContext& ctx);
  // Each subscript as the hint of what it reduces to; empty when none says anything.
  InfoBytes _ReduceGenericSubscripts(TextPiece subscripts_text, bool is_hint, CScope& scope, CInferContext& ctx);
  static Answer _ConvertSingleResolvedFromHint(const Answer& single);  // a class becomes its instance
  Answers _GetUnionChoices(CScope& scope, const String& hint, CInferContext* ctx);

  CDeduceCore& Engine() const { return _fEngine.For("fLog"); }

 private:
  // A name can stand for a union that holds the name again, and cached results never run out of time.
  static constexpr size_t kMaxExpansions = 50;
  absl::InlinedVector<Answer, 4> expanding_;
  Answers expanded_;  // each once, or unions that all hold each other would be walked in every order
  bool has_any_ = false;

  CTypingGenericSupport& Typing() const { return _fTypingSupportImpl.For("IsSpecialForm"); }
  CPlaceStash& Places() const { return _fLocCache.For("IsBuiltinLoc"); }
  void Expand(const Answer& single, bool is_special_form, CInferContext& ctx);
  Answers ReduceAny(const Answer& any);
  bool AddAsString(const Answer& builtin_instance);
  ScopeName WithReducedSubscripts(const ScopeName& cls_name, CScope& scope, CInferContext& ctx);
  Answers ReduceSubscript(const Term& subscript, bool is_hint, CInferContext& ctx);
};
