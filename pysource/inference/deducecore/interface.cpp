// The engine's interface by itself: it knows nothing, and a Python subclass supplies what it likes.
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"

namespace {

using Context = CInferContext;
using FactsList = py::ListOf<Facts>;

[[noreturn]] void NotImplemented() { py::Raise(PyExc_NotImplementedError); }

}  // namespace

// clang-format off
py::Ref<Context> CDeduceCore::NewContext(double, bool, const std::vector<Term>&) { NotImplemented(); }
Result CDeduceCore::ResolveToResult(const Term&, Context*) { NotImplemented(); }
Answers CDeduceCore::Resolve(const Term&, Context&) { NotImplemented(); }
Answers CDeduceCore::ResolveHint(const Term&, Context&) { NotImplemented(); }
Answers CDeduceCore::ReduceResolved(const Answers&, bool, bool, Context&) { NotImplemented(); }
LookupResults CDeduceCore::LookupName(const Term&, Context&, LookupOptions) { NotImplemented(); }
bool CDeduceCore::IsNameBuiltin(const Term&, Context&) { NotImplemented(); }
Location CDeduceCore::GetLocForNameInImportNamespace(const String&, const Location&, Context*) { NotImplemented(); }
py::SetOf<String> CDeduceCore::_GetAllValueForLoc(const Location&, CBlockFacts*, Context&) { NotImplemented(); }
Facts CDeduceCore::GetBlockFacts(CScope&, Context&, bool) { NotImplemented(); }
FactsList CDeduceCore::_GetInstanceScopeList(CScope&, const Location&, Context&) { NotImplemented(); }
bool CDeduceCore::GetIsDef(CScope&, Context&) { NotImplemented(); }
Answer CDeduceCore::_SingleResolvedInfo(const InfoBytes&, CScope&, const InfoBytes&, bool) { NotImplemented(); }
py::Ref<CSingleResolvedIter> CDeduceCore::SingleResolvedIter(const InfoBytes&, CScope&, CKindFilter*, Context&) { NotImplemented(); }
py::Ref<CSingleResolvedIter> CDeduceCore::SingleIterFromLookupResults(const LookupResults&, CKindFilter*, Context&, bool) { NotImplemented(); }
py::Ref<CBlockFactsIter> CDeduceCore::BlockFactsIter(CScope&, bool, bool, bool, Context&) { NotImplemented(); }
bool CDeduceCore::_AddResolvedsForProperty(Answers&, const Answer&, Context&) { NotImplemented(); }
ScopeName CDeduceCore::_GetClassNameOfClassOrInstance(const Answer&) { NotImplemented(); }
void CDeduceCore::_ReplaceTypingConstructs(Answers&, const Scopes&, Context&) { NotImplemented(); }
Answers CDeduceCore::_EnsureTypingReplaced(const Term&, CResolveResult&, Context&) { NotImplemented(); }
InfoBytes CDeduceCore::_TypeHintForResolved(const Answers&, CScope&, Context&) { NotImplemented(); }
Answer CDeduceCore::_PopPrefixesFromWithinTypeHint(const Answer&, Context&) { NotImplemented(); }
std::optional<Answers> CDeduceCore::_ResolveKnownTypeVarBinding(const Term&, bool, Context&) { NotImplemented(); }
Term CDeduceCore::_UnwrapTermAndPopPrefixes(const Term&) { NotImplemented(); }
// clang-format on

// A Python method gets all its arguments by position, and what it returns is checked.
template <class T>
struct CDeduceCore::FromPython : CDestroyable::FromPython<T> {
  template <py::Text name, class Returned, class Checked = PyObject*>
  Returned Ask(auto... args) {
    py::Object method = py::FindOverride(this->self(), py::Name<name>(), py::type<T>);
    if (!method) NotImplemented();
    py::Object returned = py::Call(method.get(), std::move(args)...);
    py::As<Checked>(returned);
    return py::As<Returned>(returned);
  }

  py::Ref<Context> NewContext(double end_time, bool dont_scan, const std::vector<Term>& terms) override {
    return Ask<"NewContext", py::Ref<Context>>(end_time, dont_scan, py::TupleOf<Term>::Of(terms));
  }
  Result ResolveToResult(const Term& term, Context* ctx) override {
    Result result = Ask<"ResolveToResult", Result>(term, ctx);
    result.For("resolved");
    return result;
  }
  Answers Resolve(const Term& term, Context& ctx) override { return Ask<"Resolve", Answers>(term, &ctx); }
  Answers ResolveHint(const Term& hint, Context& ctx) override { return Ask<"ResolveHint", Answers>(hint, &ctx); }
  Answers ReduceResolved(const Answers& resolved, bool keep_any, bool keep_hints, Context& ctx) override {
    return Ask<"ReduceResolved", Answers, py::Set>(Frozen{resolved}, keep_any, keep_hints, &ctx);
  }

  LookupResults LookupName(const Term& term, Context& ctx, LookupOptions options) override {
    return Ask<"LookupName", std::optional<LookupResults>, py::List>(term, &ctx, options.non_none_only,
                                                                     options.check_for_dummy_variable,
                                                                     options.pyi_file_only, options.use_primary_loc)
        .value_or(LookupResults());
  }
  bool IsNameBuiltin(const Term& term, Context& ctx) override { return Ask<"IsNameBuiltin", bool>(term, &ctx); }
  Location GetLocForNameInImportNamespace(const String& name, const Location& from_loc, Context* ctx) override {
    return Ask<"GetLocForNameInImportNamespace", Location>(name, from_loc, ctx);
  }
  py::SetOf<String> _GetAllValueForLoc(const Location& loc, CBlockFacts* info, Context& ctx) override {
    return Ask<"_GetAllValueForLoc", py::SetOf<String>, py::FrozenSet>(loc, info, &ctx);
  }

  Facts GetBlockFacts(CScope& scope, Context& ctx, bool primary_only) override {
    return Ask<"GetBlockFacts", Facts>(&scope, &ctx, primary_only);
  }
  FactsList _GetInstanceScopeList(CScope& leaf_scope, const Location& fallback_loc, Context& ctx) override {
    return Ask<"_GetInstanceScopeList", FactsList>(&leaf_scope, fallback_loc, &ctx);
  }
  bool GetIsDef(CScope& scope, Context& ctx) override { return Ask<"GetIsDef", bool>(&scope, &ctx); }

  Answer _SingleResolvedInfo(const InfoBytes& record, CScope& scope, const InfoBytes& condition, bool pop) override {
    return Ask<"_SingleResolvedInfo", Answer>(record, &scope, condition, pop);
  }
  py::Ref<CSingleResolvedIter> SingleResolvedIter(const InfoBytes& records, CScope& scope, CKindFilter* filter,
                                                  Context& ctx) override {
    return Ask<"SingleResolvedIter", py::Ref<CSingleResolvedIter>>(records, &scope, filter, &ctx);
  }
  py::Ref<CSingleResolvedIter> SingleIterFromLookupResults(const LookupResults& results, CKindFilter* filter,
                                                           Context& ctx, bool defined_only) override {
    return Ask<"SingleIterFromLookupResults", py::Ref<CSingleResolvedIter>>(results, filter, &ctx, defined_only);
  }

  void _ReplaceTypingConstructs(Answers& resolved, const Scopes& expanding, Context& ctx) override {
    py::Object changed = py::ToPython(resolved);
    Ask<"_ReplaceTypingConstructs", py::Object>(changed, Frozen{expanding}, &ctx);
    resolved = py::As<Answers>(changed);
  }
  Answers _EnsureTypingReplaced(const Term& term, CResolveResult& result, Context& ctx) override {
    return Ask<"_EnsureTypingReplaced", Answers, py::FrozenSet>(term, &result, &ctx);
  }
  InfoBytes _TypeHintForResolved(const Answers& resolved, CScope& scope, Context& ctx) override {
    return Ask<"_TypeHintForResolved", InfoBytes>(Frozen{resolved}, &scope, &ctx);
  }
  Answer _PopPrefixesFromWithinTypeHint(const Answer& single, Context& ctx) override {
    return Ask<"_PopPrefixesFromWithinTypeHint", Answer>(single, &ctx);
  }
};

// The face of an operation checks the types of its arguments, and that is all that it can do.
template <py::Text name, class... Checked>
static void AddOperation(py::Class<CDeduceCore>& type, py::Args args) {
  type.Method<[](CDeduceCore&, Checked...) { NotImplemented(); }>(name.characters, args);
}

static void AddOperations(py::Class<CDeduceCore>& type) {
  using Any = PyObject*;
  using Ctx = Context*;
  const py::Arg optional_ctx("ctx", nullptr);
  AddOperation<"NewContext", double, bool, Any>(
      type, {{"end_time", -1.0}, {"dont_scan", false}, {"terms_looked_for", py::MakeTuple()}});
  AddOperation<"ResolveToResult", Term, Ctx>(type, {{"fully_scoped"}, optional_ctx});
  AddOperation<"Resolve", Term, Ctx>(type, {{"fully_scoped"}, optional_ctx});
  AddOperation<"GetBlockFacts", CScope*, Ctx, bool>(type, {{"scope"}, optional_ctx, {"primary_only", false}});
  AddOperation<"_GetAllValueForLoc", Any, Facts, Ctx>(type, {{"loc"}, {"info"}, {"ctx"}});
  AddOperation<"GetLocForNameInImportNamespace", String, Any, Ctx>(type, {{"mod_name"}, {"from_loc"}, optional_ctx});
  AddOperation<"_GetInstanceScopeList", Any, Any, Ctx>(type, {{"leaf_scope"}, {"fallback_leaf_loc"}, {"ctx"}});
  AddOperation<"_SingleResolvedInfo", InfoBytes, CScope*, Any, bool>(
      type, {{"ibytes"}, {"scope"}, {"condition", nullptr}, {"pop_leading", true}});
  AddOperation<"_PopPrefixesFromWithinTypeHint", Answer, Any>(type, {{"single"}, {"ctx"}});
  AddOperation<"ReduceResolved", py::FrozenSet, bool, bool, Ctx>(
      type, {{"resolved"}, {"keep_any", false}, {"keep_hints", false}, optional_ctx});
  AddOperation<"_TypeHintForResolved", py::FrozenSet, CScope*, Ctx>(type, {{"resolved"}, {"scope"}, {"ctx"}});
  AddOperation<"_ReplaceTypingConstructs", py::Set, py::FrozenSet, Ctx>(type,
                                                                        {{"resolved"}, {"expanding_aliases"}, {"ctx"}});
  AddOperation<"_EnsureTypingReplaced", Term, Result, Ctx>(type, {{"term"}, {"result"}, {"ctx"}});
  AddOperation<"LookupName", Term, Ctx, bool, bool, bool, bool>(type, {{"fully_scoped"},
                                                                       optional_ctx,
                                                                       {"non_none_only", false},
                                                                       {"check_for_dummy_variable", true},
                                                                       {"pyi_file_only", false},
                                                                       {"use_primary_loc", true}});
  AddOperation<"SingleResolvedIter", InfoBytes, CScope*, CKindFilter*, Ctx>(
      type, {{"compound_ibytes"}, {"default_scope"}, {"kind_filter", nullptr}, optional_ctx});
  AddOperation<"SingleIterFromLookupResults", py::List, Any, Ctx, bool>(
      type, {{"lookup_results"}, {"kind_filter", nullptr}, optional_ctx, {"defined_only", true}});
  AddOperation<"IsNameBuiltin", Term, Any>(type, {{"term"}, {"ctx"}});
}

template <auto field>
static py::Object Field(CDeduceCore& engine) {  // whose class needn't be known here
  return engine.*field;
}

void RegisterEngineInterface(py::Module& m) {
  using T = CDeduceCore;
  py::Class<T> type(m, "CDeduceCore");
  type.Extends<CDestroyable>().Open();
  AddOperations(type);
  type.Computed<&Field<&T::_fLocCache>>("_fLocCache")
      .Computed<&Field<&T::_fIsDefinedSupport>>("_fIsDefinedSupport")
      .Computed<&Field<&T::_fSimpleConditionEvaluator>>("_fSimpleConditionEvaluator")
      .Computed<&Field<&T::_fTypingGenericSupport>>("_fTypingGenericSupport")
      .Computed<&Field<&T::_fCallableSupport>>("_fCallableSupport")
      .Computed<&Field<&T::_fDetailsStore>>("_fDetailsStore")
      .Computed<&Field<&T::fLog>>("fLog")
      .Done({{"__doc__", py::ToPython(" Exposed class with efficient inferface for other modules ")}});

  py::Object method = py::GetAttr(reinterpret_cast<PyObject*>(py::type<T>), py::Name<"IsNameBuiltin">());
  reinterpret_cast<PyMethodDescrObject*>(method.get())->d_method->ml_doc =
      " Returns whether term resolves only to a builtin ";
}
