// The inference engine, as the other modules see it: what an expression is, and where a name is defined.
//
// Every question runs in a context (deduceframe.hpp), which bounds its time and depth and collects what the answer
// rests on. What can't be found out is no error: there are fewer answers, and the context tells why.
//
// Any call may scan, and so replace facts and drop cached results: own what you are reading.
#pragma once

#include <span>

#include "pysource/inference/deducecore/lookup_results.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CBlockFacts;
class CBlockFactsIter;
class CCallableSupport;
class CContextAwareCache;
class CDeduceCore;
class CInferContext;
class CIsDefinedSupport;
class CLiteralSupport;
class CLogger;
class CPlaceStash;
class CResolveResult;
class CSingleResolvedIter;
class CSpecialCasedTypesSupport;
class CTypingGenericSupport;
class _CDetailsStoreImpl;

bool IsValueKind(char kind);  // of the records that say what a name is, and that the engine resolves

// Decides the conditions under which records were made: tests of sys.version_info, and hasattr(x, "name").
class CSimpleConditionEvaluator : public CDestroyable {
 public:
  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CContextAwareCache> _fEvaluationCache;

  PY_COLLECTED(CDestroyable, _fEngine, _fEvaluationCache)

  void Init(CDeduceCore* engine);
  void _destroy_impl();

  // What it can't decide is false. Only hasattr needs a scope, and only what isn't cached a context.
  bool EvaluateSimpleCondition(CScope* scope, std::string_view condition, CInferContext* ctx);
  bool _EvaluateSimpleConditionImpl(CScope* scope, std::string_view condition, CInferContext* ctx);
  // None for tokens of another form.
  std::optional<bool> _EvalHasattr(std::span<const String> tokens, CScope* scope, CInferContext* ctx);
};

// The interface. CDeduceCoreImpl (engine.hpp) is the engine; here every operation raises NotImplementedError, unless a
// Python subclass has a method of its name.
class CDeduceCore : public CDestroyable {
 public:
  template <class T>
  struct FromPython;  // interface.cpp

  // ---- The support objects, which reach each other through the engine. They are made in this order, the condition
  // evaluator last; before that, and on a bare interface, they are empty. The functions below raise AttributeError
  // then.
  py::Ref<CPlaceStash> _fLocCache;
  py::Ref<CIsDefinedSupport> _fIsDefinedSupport;
  py::Ref<CTypingGenericSupport> _fTypingGenericSupport;  // Python knows it as _fTypingSupportImpl too
  py::Ref<_CDetailsStoreImpl> _fDetailsStore;
  py::Ref<CCallableSupport> _fCallableSupport;
  py::Ref<CLiteralSupport> _fLiteralSupport;
  py::Ref<CSpecialCasedTypesSupport> _fSpecialCasedTypesSupport;
  py::Ref<CSimpleConditionEvaluator> _fSimpleConditionEvaluator;
  py::Ref<CLogger> fLog;

  PY_COLLECTED(CDestroyable, _fLocCache, _fIsDefinedSupport, _fTypingGenericSupport, _fDetailsStore, _fCallableSupport,
               _fLiteralSupport, _fSpecialCasedTypesSupport, _fSimpleConditionEvaluator, fLog)

  CPlaceStash& Places() const { return _fLocCache.For("GetBuiltinLoc"); }
  CIsDefinedSupport& Definedness() const { return _fIsDefinedSupport.For("_IsDefinedInBytes"); }
  CTypingGenericSupport& Typing() const { return _fTypingGenericSupport.For("IsSpecialForm"); }
  _CDetailsStoreImpl& Details() const { return _fDetailsStore.For("GetDetails"); }
  CCallableSupport& Callables() const { return _fCallableSupport.For("FindMatchingCallables"); }
  CLiteralSupport& Literals() const { return _fLiteralSupport.For("_AddResolvedsForLiteral"); }
  CSpecialCasedTypesSupport& SpecialCases() const { return _fSpecialCasedTypesSupport.For("ResolveGetAttr"); }
  CSimpleConditionEvaluator& Conditions() const { return _fSimpleConditionEvaluator.For("EvaluateSimpleCondition"); }

  // ---- Questions.

  // The context of a new question; its owner ends it with Done. A negative end stands for the usual time limit.
  virtual py::Ref<CInferContext> NewContext(double end_time = -1.0, bool dont_scan = false,
                                            const std::vector<Term>& terms_looked_for = {});

  // What a term is. The result is shared with the cache. Without a context it is a question of its own.
  virtual py::Ref<CResolveResult> ResolveToResult(const Term& term, CInferContext* ctx = nullptr);
  py::Ref<CResolveResult> ResolveToResult(const Term& term, CInferContext& ctx) { return ResolveToResult(term, &ctx); }
  // Its answers alone, as a copy.
  virtual Answers Resolve(const Term& term, CInferContext& ctx);
  // The values that a hint describes: an instance for `str`, the class for `type[str]`.
  virtual Answers ResolveHint(const Term& hint, CInferContext& ctx);
  // The instances, classes and defs that the answers stand for.
  virtual Answers ReduceResolved(const Answers& resolved, bool keep_any, bool keep_hints, CInferContext& ctx);

  // ---- Names.

  // Where a name, or an attribute behind an expression, is defined. ".x" is an attribute of the term's scope itself.
  virtual LookupResults LookupName(const Term& term, CInferContext& ctx, LookupOptions options = {});
  virtual bool IsNameBuiltin(const Term& term, CInferContext& ctx);  // it means the builtin and nothing else
  // Empty when the module isn't found.
  virtual Location GetLocForNameInImportNamespace(const String& mod_name, const Location& from_loc,
                                                  CInferContext* ctx = nullptr);
  // The names in __all__, a shared frozenset; an empty handle without a usable one. `info`: the module's facts.
  virtual py::SetOf<String> _GetAllValueForLoc(const Location& loc, CBlockFacts* info, CInferContext& ctx);

  // ---- Scopes.

  // Empty when the scope has no facts. What is missing is scanned now, or queued when the context must not scan.
  virtual py::Ref<CBlockFacts> GetBlockFacts(CScope& scope, CInferContext& ctx, bool primary_only = false);
  // The facts of an instance scope, then those of its class's bases; an item is empty where a scope has none. The list
  // is shared. The handle is empty while the same list is being built further up.
  virtual py::ListOf<py::Ref<CBlockFacts>> _GetInstanceScopeList(CScope& leaf_scope, const Location& fallback_leaf_loc,
                                                                 CInferContext& ctx);
  virtual bool GetIsDef(CScope& scope, CInferContext& ctx);

  // ---- Records as answers.

  // One record, found in `scope`. Its prefixes (with pop_leading) and its logical line go into the answer.
  virtual Answer _SingleResolvedInfo(const InfoBytes& record, CScope& scope, const InfoBytes& condition = {},
                                     bool pop_leading = true);
  // Pooled iterators (deducecursors.hpp), for their owner to give back.
  virtual py::Ref<CSingleResolvedIter> SingleResolvedIter(const InfoBytes& records, CScope& default_scope,
                                                          CKindFilter* kind_filter, CInferContext& ctx);
  virtual py::Ref<CSingleResolvedIter> SingleIterFromLookupResults(const LookupResults& results,
                                                                   CKindFilter* kind_filter, CInferContext& ctx,
                                                                   bool defined_only = true);
  virtual py::Ref<CBlockFactsIter> BlockFactsIter(CScope& leaf_scope, bool for_attrib, bool leaf_only,
                                                  bool include_builtins, CInferContext& ctx);
  // Whether the answer defines a property; if so, what that reads as is added.
  virtual bool _AddResolvedsForProperty(Answers& resolved, const Answer& single, CInferContext& ctx);
  virtual ScopeName _GetClassNameOfClassOrInstance(const Answer& single);  // empty for anything else

  // ---- Hints.

  // Replaces hints, aliases, type parameters and special forms by what they stand for. Begin with no aliases.
  virtual void _ReplaceTypingConstructs(Answers& resolved, const Scopes& expanding_aliases, CInferContext& ctx);
  // The same of a result, computed once. `term`: what it is cached under, or empty.
  virtual Answers _EnsureTypingReplaced(const Term& term, CResolveResult& result, CInferContext& ctx);
  // Replaces hints and the instances of aliases alone, by the values that they stand for.
  void OpenHints(Answers& values, CInferContext& ctx, const Scopes& expanding_aliases = {});
  // A hint for the types of the answers, to be read in `scope`.
  virtual InfoBytes _TypeHintForResolved(const Answers& resolved, CScope& scope, CInferContext& ctx);
  // A hint record whose text begins with a location or scope, moved there; any other answer as it is.
  virtual Answer _PopPrefixesFromWithinTypeHint(const Answer& single, CInferContext& ctx);
  // What a type variable is bound to where it stands. No answers: it is unbound there. None: it is none of that scope.
  virtual std::optional<Answers> _ResolveKnownTypeVarBinding(const Term& type_var, bool type_hint_context,
                                                             CInferContext& ctx);
  // Without the parentheses around it, and moved to the place that its prefixes name. The very term when it has none.
  virtual Term _UnwrapTermAndPopPrefixes(const Term& term);
};
