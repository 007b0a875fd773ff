// What Python sees of the lookup of names: scopes and their facts, imports, and the iterators over records.
#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/faces.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"

namespace {

using Ctx = CInferContext;

// ---- names

LookupResults LookUp(Engine& engine, Term term, Ctx& ctx, bool non_none_only, bool check_dummy, bool pyi_only,
                     bool use_primary) {
  return engine.LookupName(term, ctx, {non_none_only, check_dummy, pyi_only, use_primary});
}

LookupResults LookUpSinglePart(Engine& engine, const Term& term, Ctx* ctx, bool non_none_only, bool check_dummy,
                               bool pyi_only, bool use_primary) {
  LookupOptions options{non_none_only, check_dummy, pyi_only, use_primary};
  if (ctx) return engine._LookupSinglePartName(term, *ctx, options);
  if (std::optional<LookupResults> known = engine.LookUpWithoutScopes(term, options)) return *known;
  py::NoneHasNo("StartIsolating");
}

LookupResults LookUpMultiPart(Engine& engine, const Term& term, Py_ssize_t last_dot_pos, Ctx& ctx, bool non_none_only,
                              bool check_dummy, bool pyi_only, bool use_primary) {
  py::Assert(last_dot_pos > 0);
  String owner(
      py::Object::Take(PySequence_GetSlice(term->name.OrNone(), 0, last_dot_pos)));  // Python counts characters
  return engine._LookupMultiPartName(term, owner.size(), ctx, {non_none_only, check_dummy, pyi_only, use_primary});
}

std::tuple<Term, Term, InfoBytes> FindInInstanceRecords(Engine& engine, CBlockFacts& info, const String& name,
                                                        const InfoBytes& records, const Location& match_loc,
                                                        const Location& secondary_file, Ctx& ctx) {
  ScopeFinding found = engine.LookupResultsFromInstInfoBytes(info, name, records, match_loc, secondary_file, ctx);
  return {found.primary, found.secondary, found.records};
}

Location IsDefinedInBytes(Engine& engine, const Term& term, const InfoBytes& records, CBlockFacts& info,
                          bool include_used, bool local_only, bool include_names, bool include_type_params, Ctx& ctx,
                          bool pyi_only) {
  tIsDefinedFlags query{include_used, local_only, pyi_only, include_names, include_type_params};
  return engine.Definedness()._IsDefinedInBytes(term, records, info, query, ctx);
}

void AddNames(EngineType& type) {
  const py::Arg non_none("non_none_only", false), dummy("check_for_dummy_variable", true), pyi("pyi_file_only", false),
      primary("use_primary_loc", true);
  AddStep<&LookUp>(type, "LookupName", {{"fully_scoped"}, OptionalContext(), non_none, dummy, pyi, primary});
  AddStep<&LookUpSinglePart>(type, "_LookupSinglePartName",
                             {{"fully_scoped"}, OptionalContext(), non_none, dummy, pyi, primary});
  AddStep<&LookUpMultiPart>(type, "_LookupMultiPartName",
                            {{"term"}, {"last_dot_pos"}, OptionalContext(), non_none, dummy, pyi, primary});
  AddStep<[](Engine&, py::NotNone<String> name) { return Engine::_IsSingleNameToLookup(name.value); }>(
      type, "_IsSingleNameToLookup", {{"name"}});
  AddStep<&FindInInstanceRecords>(
      type, "_CDeduceCoreImpl__LookupResultsFromInstInfoBytes",
      {{"info"}, {"name"}, {"inst_equivs"}, {"match_loc"}, {"secondary_file_loc"}, {"ctx"}});
  AddStep<&IsDefinedInBytes>(type, "_IsDefinedInBytes",
                             {{"fully_scoped"},
                              {"compound_ibytes"},
                              {"info"},
                              {"include_used"},
                              {"local_only"},
                              {"include_names"},
                              {"include_type_params"},
                              {"ctx"},
                              {"pyi_only", false}});
  AddStep<[](Engine& engine, const Term& term, PyObject* given) {
    return InAnyContext(engine, given, [&](Ctx& ctx) { return engine.IsNameBuiltin(term, ctx); });
  }>(type, "IsNameBuiltin", {{"term"}, {"ctx"}});
}

// ---- scopes

bool AllBasesResolved(Engine& engine, const py::Object& cls, Ctx& ctx) {
  py::Object details = py::Ask<"GetClassDetails">(engine._fDetailsStore, cls, &ctx);
  return !details.IsNone() && py::As<CClassDetails&>(details).fAllBasesResolved;
}

void AddScopes(EngineType& type) {
  const py::Args of_instance = {{"leaf_scope"}, {"fallback_leaf_loc"}, {"ctx"}};
  AddStep<&Engine::GetBlockFacts>(type, "GetBlockFacts", {{"scope"}, OptionalContext(), {"primary_only", false}});
  AddStep<[](Engine& engine, CScope& scope, Ctx& ctx, bool) { return engine._GetDefLineBlockFacts(scope, ctx); }>(
      type, "_GetDefLineBlockFacts", {{"scope"}, {"ctx"}, {"primary_only"}});
  AddStep<&Engine::_GetTypeAliasBlockFacts>(type, "_GetTypeAliasBlockFacts", {{"scope"}, {"ctx"}});
  AddStep<&Engine::GetIsDef>(type, "GetIsDef", {{"scope"}, {"ctx"}});
  AddStep<[](Engine& engine, CScope& leaf, const Location& fallback_loc, py::Ref<Ctx> ctx) {
    return engine._GetInstanceScopeList(leaf, fallback_loc, ctx.For("fIgnoreCache"));
  }>(type, "_GetInstanceScopeList", of_instance);
  AddStep<&Engine::_BuildInstanceScopeList>(type, "_BuildInstanceScopeList", of_instance);
  AddStep<&AllBasesResolved>(type, "AllBasesResolved", {{"leaf_cls_resolved"}, OptionalContext()});
}

// ---- imports

bool IsStdlibModule(Engine& engine, const Location& loc, PyObject* names) {
  py::Object name = engine.FullModuleName(loc);
  bool is_one = PyUnicode_Check(names) || PyBytes_Check(names);
  return is_one ? py::Equal(name.get(), names) : py::Check(PySequence_Contains(names, name.get()));
}

void AddImports(EngineType& type) {
  AddStep<&Engine::GetLocForNameInImportNamespace>(type, "GetLocForNameInImportNamespace",
                                                   {{"mod_name"}, {"from_loc"}, OptionalContext()});
  AddStep<[](Engine& engine, const Location& loc, PyObject* name, bool last_is_attrib, Ctx& ctx) {
    return AsFrozenset(engine.ResolveInImportNamespace(loc, String(GetUtf8PtrAndSize(name)), last_is_attrib, ctx));
  }>(type, "ResolveInImportNamespace", {{"loc"}, {"dotted_name"}, {"last_is_attrib"}, OptionalContext()});
  AddStep<&Engine::_GetAllValueForLoc>(type, "_GetAllValueForLoc", {{"loc"}, {"info"}, {"ctx"}});
  AddStep<&IsStdlibModule>(type, "IsStdlibModule", {{"loc"}, {"name"}});
}

// ---- records as answers

Answer AnswerForRecord(Engine& engine, const InfoBytes& record, CScope& scope, const InfoBytes& condition,
                       bool pop_leading, bool keep_logical_index) {
  py::Assert(bool(record));
  if (!record) py::RaiseExpected("bytes", Py_None);
  Answer answer = engine._SingleResolvedInfo(record, scope, condition, pop_leading);
  return keep_logical_index ? answer : SingleResolvedInfoWithScope(answer->ibytes, answer->scope, answer->conditional);
}

py::Ref<CKindFilter> AsKindFilter(PyObject* filter_or_prefixes) {
  if (filter_or_prefixes == Py_None) return {};
  if (auto* filter = py::NativeOrNull<CKindFilter>(filter_or_prefixes)) return py::Ref<CKindFilter>(filter);
  py::Ref<CKindFilter> filter = py::New<CKindFilter>();
  filter->Init({py::Object::Take(PySequence_Tuple(filter_or_prefixes))});
  return filter;
}

py::Ref<CSingleResolvedIter> IterOverResults(Engine& engine, py::List results, PyObject* kinds, Ctx& ctx,
                                             bool defined_only) {
  return engine.SingleIterFromLookupResults(py::As<LookupResults>(results.get()), AsKindFilter(kinds).native(), ctx,
                                            defined_only);
}

void AddAnswers(EngineType& type) {
  AddStep<&AnswerForRecord>(
      type, "_SingleResolvedInfo",
      {{"ibytes"}, {"scope"}, {"condition", nullptr}, {"pop_leading", true}, {"keep_logical_index", true}});
  AddStep<&Engine::_GetClassNameOfClassOrInstance>(type, "_GetClassNameOfClassOrInstance", {{"single"}});
  AddStep<[](Engine& engine, const InfoBytes& records, CScope* default_scope, CKindFilter* kinds, Ctx& ctx) {
    return SingleResolvedIter(records, default_scope, &engine, &ctx, kinds);
  }>(type, "SingleResolvedIter", {{"compound_ibytes"}, {"default_scope"}, {"kind_filter", nullptr}, OptionalContext()});
  AddStep<&IterOverResults>(type, "SingleIterFromLookupResults",
                            {{"lookup_results"}, {"kind_filter", nullptr}, OptionalContext(), {"defined_only", true}});
  AddStep<[](Engine& engine, CScope* leaf, bool for_attrib, bool leaf_only, bool include_builtins, Ctx& ctx) {
    return leaf ? engine.BlockFactsIter(*leaf, for_attrib, leaf_only, include_builtins, ctx)
                : BlockFactsIter(nullptr, &engine, &ctx, {});
  }>(type, "BlockFactsIter",
     {{"leaf_scope"}, {"for_attrib"}, {"leaf_only", false}, {"include_builtins", true}, OptionalContext()});
}

}  // namespace

void AddLookupSteps(EngineType& type) {
  AddNames(type);
  AddScopes(type);
  AddImports(type);
  AddAnswers(type);
}
