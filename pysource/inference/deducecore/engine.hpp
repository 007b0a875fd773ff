// The engine and its steps. Only this module includes it: the others ask through deducecore.hpp.
//
// A term is resolved from the right. What stands before its last trailer is a term of its own, and so is an attribute
// in the scope of its owner (".name"); each goes through ResolveToResult, and so has its own entry in the cache.
//
//   engine.cpp             the cache and the limits of a question
//   terms.cpp              a term's text: its initial part, or its last trailer
//   trailers.cpp             .name  [...]  (...)  and iteration
//   operators.cpp            what has to be parsed
//   names.cpp                what the records of a name stand for; properties.cpp
//   lookup.cpp             where a name is defined: scope by scope; lookup_in_scope.cpp: in one of them
//   scope_facts.cpp        the facts of scopes, scanned on demand
//   imports.cpp            modules, and their __all__
//   calls.cpp              what one callable gives
//   hints.cpp              the values that a hint describes; unions.cpp, type_aliases.cpp, hint_text.cpp
//
// Python calls every step by its name: faces.hpp.
#pragma once

#include <absl/container/flat_hash_set.h>
#include <absl/functional/function_ref.h>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/placestash/placestash.hpp"

class CDeducedTraits;
class CInfoCache;
class CNode;
class COperatorExpression;
struct tIsDefinedFlags;

using Result = py::Ref<CResolveResult>;

// What a trailer is applied to.
struct TrailerBase {
  Result result;
  Term term = {};  // under which the result is cached; empty for that of a step in between
};

// What the facts of one scope say about a name. At most one of the first two is set.
struct ScopeFinding {
  Term primary;       // the name, when it is defined in the facts' own file
  Term secondary;     // or only in a stub, where it is private
  InfoBytes records;  // also when they don't define it
};

class CDeduceCoreImpl final : public CDeduceCore {
 public:
  py::Object _fAnalysisFactory;
  py::Ref<CInfoCache> _fInfoCache;
  py::Object _fPyEngine;
  py::Ref<CContextAwareCache> _fResolvedCache;           // term -> result
  py::Ref<CContextAwareCache> _fInstanceScopeListCache;  // instance scope, as a term -> list of facts
  py::Ref<CContextAwareCache> _fAllValueCache;           // ".__all__" in a module -> (names or None,)
  py::DictOf<std::pair<String, Location>, Location> _fPrimaryLocForImportName;  // misses too

  bool _fDbgLogCacheMisses = false;
  bool _fDbgSaveAllTermsResolved = false;
  py::SetOf<Term> _fDbgTermsResolved;
  Py_ssize_t _fResolveCount = 0, _fIncompleteResolveCount = 0, _fResolveImplCount = 0;

  PY_COLLECTED(CDeduceCore, _fAnalysisFactory, _fInfoCache, _fPyEngine, _fResolvedCache, _fInstanceScopeListCache,
               _fAllValueCache, _fPrimaryLocForImportName, _fDbgTermsResolved)

  // ---- engine.cpp
  void Init(const py::Object& py_engine, const py::Object& ana_mgr);
  void ClearAllCaches();
  void _destroy_impl();

  py::Ref<CInferContext> NewContext(double end_time = -1.0, bool dont_scan = false,
                                    const std::vector<Term>& terms_looked_for = {}) override;
  using CDeduceCore::ResolveToResult;
  Result ResolveToResult(const Term& term, CInferContext* ctx = nullptr) override;
  Answers Resolve(const Term& term, CInferContext& ctx) override { return ResolveToResult(term, &ctx)->resolved; }
  Answers ReduceResolved(const Answers& resolved, bool keep_any, bool keep_hints, CInferContext& ctx) override;

  // ---- terms.cpp. A part is read in the scope of the context's whole expression.
  Term _UnwrapTermAndPopPrefixes(const Term& term) override;
  Result _ResolveImpl(const Term& term, CInferContext& ctx);
  Result _ResolveInitialPart(std::string_view part, CInferContext& ctx);

  // ---- trailers.cpp
  Result _ResolveGetAttr(const TrailerBase& base, std::string_view part, CInferContext& ctx);
  // What `def __getattr__(self, name: str) -> Tag` says of a name that is nowhere else. That of a metaclass serves its
  // classes.
  Answers GivenByGetattr(const Answer& owner, const Term& attribute, CInferContext& ctx);
  // Of super(): its methods are those of a base, but their object is still the one in whose method it stands.
  Answers BoundToReceiver(const Answers& methods, const py::Ref<CScope>& scope, CInferContext& ctx);
  Result _ResolveGetItem(const TrailerBase& base, std::string_view part, CScope* subscript_scope, CInferContext& ctx);
  Result _ResolveCall(const TrailerBase& base, std::string_view trailer, CInferContext& ctx);
  Result _ResolveIterItem(const TrailerBase& base, CInferContext& ctx);
  // Where a class comes with too many different subscripts, only the class itself is kept. Each operator of numpy's
  // arrays has a dozen overloads, which give arrays with subscripts of their own, and in a chain of operators these
  // would multiply. `objects` is how many were called: each may give a variant of its own, so as many may stay. Of a
  // class of the standard library the first few stay, since a mere list says nothing of what it holds.
  Result WithFewVariants(const Result& values, size_t objects = 1);

  // ---- operators.cpp. The depth is that of the node in its tree.
  Result _ResolveNode(CNode* node, CScope& scope, CInferContext& ctx, int depth = 0);
  void _AddResolvedsForOperatorExpressionNode(Answers& resolved, COperatorExpression& op_node, CScope& scope,
                                              CInferContext& ctx, int depth = 0);
  Result _FindResolvedForUnaryOperator(std::string_view op, CNode* operand, CScope& scope, CInferContext& ctx,
                                       int depth = 0);
  // 2 * 0.5 is a float, and 2 * array an array: a number leaves it to what can hold more.
  Result ResultOfOperator(const Result& left, std::string_view op, CNode* right, CScope& scope, CInferContext& ctx,
                          int depth);
  Result _FindResolvedsForSlotResult(const Result& operand, std::string_view slot, CInferContext& ctx);
  Result ResultOfMethods(const Result& methods, CInferContext& ctx);  // but for those that decline

  // ---- names.cpp
  Result _ResolveUsingLookupName(const Term& term, CInferContext& ctx);
  // The answer given or, where that says nothing, what the next star import or the next class or instance has.
  Result ResolveNextStarImport(Result answer, const LookupResults& found, const Term& term, CInferContext& ctx);
  Result ResolveNextHolder(const Result& first, const LookupResults& found, const Term& term, CInferContext& ctx);
  Result ResolveVisible(const LookupResults& found, const Term& term, CInferContext& ctx);
  bool IsMereValue(const Answer& single);      // an instance or a def, which no hint names; no type variable
  py::Ref<CScope> ScopeAround(CScope& scope);  // that of the builtins around a module, and nothing around these
  // What the next scope around has under a name that is no mere value there.
  Answers TypesOutside(CScope& scope, const Term& term, CInferContext& ctx);
  Result ResolveFound(const LookupResults& found, const Term& term, CInferContext& ctx);
  void _AddResolvedsForDefInfoBytes(Answers& resolved, const Answer& def, bool as_attrib, CScope* before_scope,
                                    CInferContext& ctx);
  // Gives the result that it added, when that is all there is to it.
  Result _AddResolvedsForPlainEquiv(Answers& resolved, const Answer& single, bool as_attrib, CInferContext& ctx,
                                    CScope* before_scope = nullptr);
  void _AddResolvedsForExpressionEquiv(Answers& resolved, const Answer& single, CInferContext& ctx);
  void _AddResolvedsForInstanceName(Answers& resolved, const Term& instance_name, CInferContext& ctx);
  // What a method was taken from: an instance or, for a class method, a class.
  Answers ReceiverOf(const py::Ref<CScope>& method, CInferContext& ctx);
  bool IsNameBuiltin(const Term& term, CInferContext& ctx) override;

  // ---- properties.cpp
  bool IsSingleResolvedProperty(const Answer& single, CInferContext& ctx);
  bool _AddResolvedsForProperty(Answers& resolved, const Answer& single, CInferContext& ctx) override;
  Answers ResolvePropertyOfBase(const Answer& setter_or_deleter, CInferContext& ctx);
  // The values of an instance's attribute, with what the __get__ of each gives in its place.
  Result ReadDescriptors(const Term& attribute, const Result& values, CInferContext& ctx);

  // ---- lookup.cpp
  LookupResults LookupName(const Term& term, CInferContext& ctx, LookupOptions options = {}) override;
  LookupResults _LookupMultiPartName(const Term& term, size_t last_dot, CInferContext& ctx, LookupOptions options);
  LookupResults _LookupSinglePartName(const Term& term, CInferContext& ctx, LookupOptions options);
  LookupResults InTypingIfDummy(LookupResult found, const Term& term, CInferContext& ctx, LookupOptions options);
  // What else has a name that LookupName has found, one scope after the other until one suffices, and whether one did.
  bool LookupFurther(const Term& term, CInferContext& ctx, absl::FunctionRef<bool(const LookupResults&)> suffices,
                     LookupOptions options = {});
  std::optional<LookupResults> LookUpWithoutScopes(const Term& term, LookupOptions options);  // None, "a b" and such

  // ---- lookup_in_scope.cpp
  static bool _IsSingleNameToLookup(std::string_view name);
  ScopeFinding LookupInSingleScope(const Term& term, CBlockFacts& info, const Location& secondary_file,
                                   bool in_instance, tIsDefinedFlags& query, CInferContext& ctx);
  ScopeFinding LookupResultsFromInstInfoBytes(CBlockFacts& info, const String& name, const InfoBytes& inst_records,
                                              const Location& match_loc, const Location& secondary_file,
                                              CInferContext& ctx);

  // ---- scope_facts.cpp
  Facts GetBlockFacts(CScope& scope, CInferContext& ctx, bool primary_only = false) override;
  Facts _GetDefLineBlockFacts(CScope& scope, CInferContext& ctx);
  Facts _GetTypeAliasBlockFacts(CScope& scope, CInferContext& ctx);
  bool GetIsDef(CScope& scope, CInferContext& ctx) override;

  // ---- instance_scopes.cpp
  py::ListOf<Facts> _GetInstanceScopeList(CScope& leaf_scope, const Location& fallback_leaf_loc,
                                          CInferContext& ctx) override;
  py::ListOf<Facts> _BuildInstanceScopeList(CScope& leaf_scope, const Location& fallback_leaf_loc, CInferContext& ctx);

  // ---- answers.cpp
  Answer _SingleResolvedInfo(const InfoBytes& record, CScope& scope, const InfoBytes& condition = {},
                             bool pop_leading = true) override;
  Answer _PopPrefixesFromWithinTypeHint(const Answer& single, CInferContext& ctx) override;
  ScopeName _GetClassNameOfClassOrInstance(const Answer& single) override;
  py::Ref<CSingleResolvedIter> SingleResolvedIter(const InfoBytes& records, CScope& default_scope,
                                                  CKindFilter* kind_filter, CInferContext& ctx) override;
  py::Ref<CSingleResolvedIter> SingleIterFromLookupResults(const LookupResults& results, CKindFilter* kind_filter,
                                                           CInferContext& ctx, bool defined_only = true) override;
  py::Ref<CBlockFactsIter> BlockFactsIter(CScope& leaf_scope, bool for_attrib, bool leaf_only, bool include_builtins,
                                          CInferContext& ctx) override;

  // ---- imports.cpp
  Location GetLocForNameInImportNamespace(const String& mod_name, const Location& from_loc,
                                          CInferContext* ctx = nullptr) override;
  Answers ResolveInImportNamespace(const Location& loc, const String& dotted_name, bool last_is_attrib,
                                   CInferContext& ctx);
  py::SetOf<String> _GetAllValueForLoc(const Location& loc, CBlockFacts* info, CInferContext& ctx) override;
  py::Object FullModuleName(const Location& loc);  // a str, if the file is a module

  // ---- calls.cpp
  bool CanBeCalled(const Answer& value, CInferContext& ctx);  // a def, a Callable, or an object with __call__
  void _AddResolvedsForSingleCallable(Answers& resolved, const Answer& callee, std::string_view trailer,
                                      CInferContext& ctx);
  void AddResultsOfBody(Answers& resolved, const Answer& callee, std::string_view trailer, CInferContext& ctx);
  Answers ResolveReturnHint(const Term& hint, CInferContext& ctx);
  // What a generator def gives when it is decorated as a context manager; empty for any other def.
  Answer _TransformContextManagerReturn(const Answers& returned, CDefInfo* unpacked, const Answer& def,
                                        CInferContext& ctx);
  bool _IsDecoratedWithContextManager(CDefInfo* unpacked, const Answer& def, CInferContext& ctx,
                                      std::string_view kind = "contextmanager");
  static TextPiece _ExtractYieldTypeFromIteratorOrGenerator(const Answers& resolved);
  // Each def that runs, with the one of the answers that it runs for.
  OrderedMap<Answer, Answer> GetDefsInvokedWhenCalled(const Answers& callees, bool include_base_object,
                                                      CInferContext& ctx);

  // ---- hints.cpp. Where the hint's term is empty, no type variable is bound and there is no Self.
  Answers ResolveHint(const Term& hint, CInferContext& ctx) override { return ResolveAsHint(hint, ctx)->resolved; }
  Result ResolveAsHint(const Term& hint, CInferContext& ctx);
  Result _ResolveHintImpl(const Term& hint, CInferContext& ctx);
  void _AddResolvedsForTypeHint(Answers& resolved, const Answer& single, CInferContext& ctx);
  static Term HintOf(const Answer& record);
  // Self in the hint of an attribute is whoever has it: `objects: Manager[Self]`.
  Term WithSelfBound(const Term& hint, const CFullyScopedName& name, CInferContext& ctx);
  void _AddResolvedsForNonHintAsHint(Answers& values, const Answers& named, const Term& hint, CInferContext& ctx);
  void _AddResolvedsForHintTypeVar(Answers& values, const Answer& type_var, const Term& hint, CInferContext& ctx);
  std::optional<Answers> _ResolveKnownTypeVarBinding(const Term& type_var, bool type_hint_context,
                                                     CInferContext& ctx) override;

  // ---- unions.cpp. The result is empty for what is no union.
  Result _ResolvePossibleUnionTypeHint(const Term& term, bool as_type_hint, CInferContext& ctx,
                                       bool resolve_optional = false);
  Result _FindResolvedForOrTypingUnionExpr(COperatorExpression& op_node, CScope& scope, CInferContext& ctx);

  // ---- type_aliases.cpp
  void _ReplaceTypingConstructs(Answers& resolved, const Scopes& expanding_aliases, CInferContext& ctx) override;
  Answers _EnsureTypingReplaced(const Term& term, CResolveResult& result, CInferContext& ctx) override;
  // The X of each Callable[..., X]. Of these nothing is left once the constructs are replaced: they have no attributes.
  Answers ResultsOfCallables(const Answers& values, CInferContext& ctx, const Scopes& expanding_aliases = {});
  Answer _ResolveImplicitTypeAlias(const Answer& assigned, CInferContext& ctx);  // Pair = tuple[T, T]; else empty
  py::Ref<CDeducedTraits> _GetDetailsForSubscriptableHintTerm(const Term& term, CInferContext& ctx);

  // ---- hint_text.cpp
  InfoBytes _TypeHintForResolved(const Answers& resolved, CScope& scope, CInferContext& ctx) override;

  CContextAwareCache& ResolvedCache() const { return _fResolvedCache.For("FindCachedResult"); }

 private:
  Result ComputeAndStore(const Term& term, CInferContext& own_ctx);
  Result ResolveWithMoreRoom(const Term& term, const Result& known, CInferContext& stuck);
  Answers TypingReplaced(const TrailerBase& base, CInferContext& ctx);

  enum class PropertyPart { kNone, kGetter, kSetterOrDeleter };
  PropertyPart PropertyPartOf(const Answer& def, CInferContext& ctx);

  absl::flat_hash_set<Term> ran_out_of_time_;  // when they were asked again with more room
};

// ---- what the steps share

// The module makes these when it starts.
extern py::Variable _gEmptyResolveResult;
extern py::Variable _kDefInfoOnly, _kClassOrDefInfoOnly, _kFilterForResolveInfoBytes, kTypeHintKindFilter;

inline Result NoAnswers() { return Result(_gEmptyResolveResult.value); }
inline Result ResultUnlessEmpty(Answers answers) {
  return answers.empty() ? NoAnswers() : ResolveResult(std::move(answers));
}
inline const CKindFilter* KindsOf(const py::Variable& filter) { return py::Native<CKindFilter>(filter.get()); }

inline bool IsAttribute(const CFullyScopedName& name) { return name.name.starts_with('.') || name.scope->IsInstance(); }

// With arguments, subscripts and operators; empty when the node has no such text.
String FullTextOfNode(CNode* node);

void RegisterEngineInterface(py::Module& m);
void RegisterConditionEvaluator(py::Module& m);
