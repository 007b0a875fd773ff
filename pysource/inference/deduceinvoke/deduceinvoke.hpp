// Calls: which overloads a call can invoke, whether a value fits a hint, what the call binds type variables to, and how
// a def becomes a bound method.
#pragma once

#include "pysource/inference/deduceinvoke/match_data.hpp"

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
  void _destroy_impl();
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
  static Answer BindTo(CScope& receiver, const Answer& method);  // whatever kind of method it is
  // The method as it is for all receivers, if its hints tell what it gives and nothing of them.
  Answer WithoutIdleReceiver(const Answer& method);
  MethodDecorator GetBuiltinMethodDecorator(const Answer& single, CInferContext& ctx);
  // Names the type of an instance or class, seen from def_scope.
  static String _GetTypeHintForScope(CScope& type_as_scope, CScope& def_scope);
  // Puts "[int]" behind the def's name, in place of the subscripts that it has.
  static Answer SpecializeDefSingle(const Answer& single, std::string_view leaf_subscripts);

  CDeduceCore& Engine() const { return _fEngine.For("ResolveToResult"); }

 private:
  friend class _CCallableMatchData;
  friend struct CallableSupportFaces;

  CTypingGenericSupport& Typing() const { return _fTypingSupportImpl.For("IsTypeVar"); }
  CDetailsStore& Store() const { return _fDetailsStore.For("GetDetails"); }
  CPlaceStash& Places() const { return _fLocCache.For("IsBuiltinLoc"); }

  void InitWith(CDeduceCore* engine, CTypingGenericSupport* typing_support, CDetailsStore* details_store);

  // ---- overloads.cpp
  py::Ref<_COverloadGroup> _GetOverloadGroup(std::span<const Answer> single_seq, CInferContext& ctx);
  static Py_ssize_t _GetIndexFromDefSingle(const Answer& single);
  bool IsVariant(const Answer& def, CInferContext& ctx);
  Overloads OverloadsOf(const Answer& def_single, CInferContext& ctx);
  py::Ref<CScope> ReceiverOf(const Answer& method, CInferContext& ctx);
  void _AddPyiDefinedMethods(const Answer& def_single, std::vector<Answer>& all_singles, CInferContext& ctx);
  Overload _OverloadForPerFileDef(const Answer& def_single);
  static Parameter _CreateSingleOverloadArgData(py::Ref<CArgTextInfo> arg_info, CScope& def_line_scope);

  // ---- hints.cpp
  _CHintInfo& Resolved(_CHintInfo& hint, CInferContext& ctx);
  HintInfo OpenAlias(const _CHintInfo& hint, CInferContext& ctx);
  void Interpret(_CHintInfo& hint);
  TypeVarNames TypeVarsOf(_CHintInfo& hint, CInferContext& ctx);
  TypeVarNames _FindTypeVars(const Term& hint_term, CInferContext& ctx);
  bool IsBuiltinSlice(const Answer& single, bool find_class, bool find_instance);
  bool _AnyBuiltinSliceInResolved(const Answers& resolved, bool find_class, bool find_instance);

  // ---- bound_methods.cpp
  static InfoBytes _BuildBoundMethodInfoBytes(std::string_view unbound_ibytes, TextPiece leaf_subscripts);
  std::optional<Answers> _ResolveBoundSelfValue(const Answer& def_single, CInferContext& ctx);

  // ---- compatibility.cpp. `wanted` are the details of a hint.
  ValueTypes TypesOfValue(Answers value, CInferContext& ctx);
  ValueTypes TypesOfDefinitions(const Answers& resolved, bool is_lambda, CInferContext& ctx);
  bool IsCompatible(const Answers& val_resolved, _CHintInfo& hint_info, TypeVarBindings& bindings, CInferContext& ctx);
  bool IsTypesOfCompatible(ValueTypes& value, _CHintInfo& hint_info, TypeVarBindings& bindings, CInferContext& ctx);
  bool _IsDetailsCompatible(CDeducedTraits& value, const DetailsSet& wanted, TypeVarBindings& bindings,
                            CInferContext& ctx);
  bool _IsLeafDetailsCompatible(CDeducedTraits& value, const DetailsSet& wanted, TypeVarBindings& bindings,
                                CInferContext& ctx);
  static bool _IsStructurallyCompatible(CClassDetails& value, const DetailsSet& wanted, CInferContext& ctx);
  static std::optional<bool> _IsLeafDetailsCompatibleWithSpecialForm(CDeducedTraits& value, CSpecialFormDetails& form);
  bool _AreNonNoneSubscriptsCompatible(CDeducedTraits& value, CDeducedTraits& to_match_with, TypeVarBindings& bindings,
                                       CInferContext& ctx);
  bool HoldsAny(const Answers& types);
  bool MayStandFor(CDeducedTraits& value, CDeducedTraits& hint, CInferContext& ctx);
  bool AreTermsCompatible(std::span<const Term> value_terms, std::span<const Term> hint_terms, bool of_tuples,
                          TypeVarBindings& bindings, CInferContext& ctx);
  bool _IsArbitraryLengthTuple(CDeducedTraits& details);
  static bool _IsArbitraryLengthTupleSubTermList(std::span<const Term> sub_term_list);

  // ---- binding.cpp
  Term _FindCompatibleTypeVarBinding(ValueTypes& value, _CHintInfo& type_var, TypeVarBindings& bindings,
                                     CInferContext& ctx);
  bool IsRuledOut(const ValueTypes& value, _CHintInfo& bound, CInferContext& ctx);
  bool BindMemberOfUnion(const ValueTypes& value, _CHintInfo& hint, TypeVarBindings& bindings, CInferContext& ctx);
  void JoinBindings(std::span<const TypeVarBindings> by_type, TypeVarBindings& bindings, CInferContext& ctx);
  Term UnionOfClasses(const Answers& types, CScope& scope, CInferContext& ctx);
  TypeVarBindings _GetBaseTypeVarSubstitutionDict(_COverload& overload, CInferContext& ctx);
  Answer SpecializeOverload(_COverload& overload, const TypeVarBindings& typevar_bindings, CInferContext& ctx);

  // ---- selection.cpp
  py::Ref<_CPerOverloadMatchData> GetMatchForInvocation(const Overload& overload, _CCallableMatchData& call,
                                                        CInferContext& ctx);
  void _VisitArgDuringMatch(_CPerOverloadMatchData& match, _CCallableMatchData& call, ArgPair pair, CInferContext& ctx);
  MatchCode _MatchSingleArg(CArgTextInfo& invoke_arg, _CSingleOverloadArgData& parameter, _CCallableMatchData& call,
                            TypeVarBindings& bindings, CInferContext& ctx);
  bool MayBeAwaited(ValueTypes& value, const DetailsSet& wanted, TypeVarBindings& bindings, CInferContext& ctx);
  std::vector<Answer> _FindMatchingFromOverloadGroup(_COverloadGroup& group, std::string_view trailer,
                                                     bool arg_mismatches_ok, CInferContext& ctx);
  Overloads _FindMatchingTwoPlusOverloads(_COverloadGroup& group, _CCallableMatchData& call, bool arg_mismatches_ok,
                                          CInferContext& ctx);
  bool IsReceiverBare(const Answers& receiver, _CHintInfo& hint, CInferContext& ctx);
  // `Grid` without subscripts fits Grid[str] and Grid[int] alike. So without arguments an overload for one of them
  // isn't preferred.
  Overloads _SelectOverloadsBySelfHint(const Overloads& overload_list, CInferContext& ctx, bool has_arguments = true);
  py::Ref<_CCallableMatchData> ParseCall(std::string_view trailer);
  bool DoArgumentsShapeResult(_COverload& overload, CInferContext& ctx);
  TypeVarNames ParameterTypeVars(_COverload& overload, CInferContext& ctx);

  // The pairs of specialized classes whose subscripts are being compared, the value's first.
  std::vector<std::pair<CScope*, CScope*>> being_compared_;
  int open_aliases_ = 0;  // of the hint that a value is compared with
};
