// Types that mean more than their records say: enums, named tuples, tuples with a hint for each item, typed
// dictionaries, and what calls of TypeVar and NewType make. The engine offers them every trailer before it takes the
// ordinary way, and the completions builder every set of answers.
#pragma once

#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CDeduceCore;
class CInferContext;
class CTypingGenericSupport;
class _CSingleSpecialCasedSupport;

// What the special cases need of the completions builder, which derives from this. It has no Python type.
class CompletionsTarget : public CDestroyable {
 public:
  virtual bool IsForAttribute() = 0;
  virtual std::vector<String> NamesSoFar() = 0;

  // The names behind a dot: of the scopes of a class alone, and all of any answer, special cases included.
  virtual void AddNamesOfScopes(const Answer& cls, CInferContext& ctx) = 0;
  virtual void AddAllNamesOf(const Answer& single, CInferContext& ctx) = 0;

  virtual void AddField(const Term& field) = 0;  // without domain words; merged with what the name has already
  virtual void AddKey(const String& key) = 0;    // without domain words, unless it is there already
  virtual void SetAsInstance(const String& name, const Answer& instance) = 0;  // in place of its words and answers
};

struct SpecialCased {
  std::optional<Answers> answer;  // absent when no special case has anything to say; an empty set is an answer
  Answers remaining;              // those on the left that none of them has dealt with
};

class CSpecialCasedTypesSupport : public CDestroyable {
 public:
  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CTypingGenericSupport> _fTypingSupport;
  py::ListOf<py::Ref<_CSingleSpecialCasedSupport>> _fSingleSpecialCasedList;  // in the order in which they are asked

  PY_COLLECTED(CDestroyable, _fEngine, _fTypingSupport, _fSingleSpecialCasedList)

  void Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing_support);  // reads engine._fLocCache
  void _destroy_impl();

  // A trailer comes with its delimiters: "[0]", ".name", "(a, b)". It is read in the scope of ctx's whole expression.
  SpecialCased ResolveGetItem(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx);
  SpecialCased ResolveGetAttr(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx);
  SpecialCased ResolveCall(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx);

  // Takes the answers out of resolved whose ordinary names must not be added.
  void AddCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx);
  void AddSubscriptCompletions(const Answers& resolved, CompletionsTarget& builder, CInferContext& ctx);
};
