// Calls: which overloads a call can invoke, whether a value fits a hint, what the call binds type variables to, and how
// a def becomes a bound method.
#pragma once

#include "pysource/inference/deduceinvoke/overloads.hpp"

class CDetailsStore;
class CRecencyMap;

enum class MethodDecorator { kNone, kStaticMethod, kClassMethod };

class CCallableSupport : public CDestroyable {
 public:
  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CTypingGenericSupport> _fTypingSupportImpl;
  py::Ref<CDetailsStore> _fDetailsStore;
  py::Ref<CPlaceStash> _fLocCache;
  py::Ref<CContextAwareCache> _fOverloadGroupCache;
  py::Ref<CRecencyMap> _fUnpackedDefInfoCache;

  PY_COLLECTED(CDestroyable, _fEngine, _fTypingSupportImpl, _fDetailsStore, _fLocCache, _fOverloadGroupCache,
               _fUnpackedDefInfoCache)

  void Init(CDeduceCore& engine, CTypingGenericSupport& typing_support, CDetailsStore& details_store);  // after py::New
  void Clear();

  // The classes among the callables, and of their defs the overloads that fit "(a, b=1)", specialized with what the
  // arguments bind. With arg_mismatches_ok all overloads of a def stand in when none fits. The arguments are read in
  // the scope of the context's whole expression.
  Answers FindMatchingCallables(const Answers& callables, std::string_view arg_text, bool arg_mismatches_ok,
                                CInferContext& ctx);
  std::vector<py::Ref<_COverloadGroup>> FindOverloadGroups(const Answers& resolved, CInferContext& ctx);

  // With its parameters parsed, and shared by all who ask. Empty for what is no def.
  py::Ref<CDefInfo> GetUnpackedDefInfo(const Answer& single);

  // The def as an attribute of the instance or class before_scope; the single itself where nothing is bound.
  Answer MakeBoundMethod(const Answer& single, CScope& before_scope, CInferContext& ctx);
  MethodDecorator GetBuiltinMethodDecorator(const Answer& single, CInferContext& ctx);
  // Names the type of an instance or class, seen from def_scope.
  static String _GetTypeHintForScope(CScope& type_as_scope, CScope& def_scope);
  // Puts "[int]" behind the def's name, in place of the subscripts that it has.
  static Answer SpecializeDefSingle(const Answer& single, std::string_view leaf_subscripts);
};
