// What an import names: a module, or something in it. And the names that a module lists in __all__.
#include "binding/by_name.hpp"
#include "pysource/inference/constantdata/constantdata.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/records/namefacts/expression_text.hpp"

namespace {

struct ImportedName {
  String module;
  String attribute;  // with its dot; empty when the module itself is meant
};

// "a.b.c" is ".c" of "a.b", and "..x" is ".x" of "..".
ImportedName SplitOffAttribute(const String& dotted_name) {
  std::string_view text = dotted_name;
  size_t dot = text.rfind('.');
  if (dot == text.npos) return {dotted_name, {}};
  return {String(text.substr(0, AllDots(text.substr(0, dot)) ? dot + 1 : dot)), String(text.substr(dot))};
}

Answer FindSubmodule(CDeduceCoreImpl& engine, const Location& package, const String& attribute, CInferContext& ctx) {
  if (engine.Places().GetImplicitImportPairs(package).empty()) return {};
  ctx.Log("Using get loc on attrib_name in __init__ when recursing");
  Location submodule = engine.GetLocForNameInImportNamespace(attribute, package, &ctx);
  return submodule ? CreateSingleResolvedForModule(submodule) : Answer();
}

Answers ResolveImport(CDeduceCoreImpl& engine, const Location& from_loc, const ImportedName& name, Location module,
                      CInferContext& ctx) {
  CPlaceStash& places = engine.Places();
  if (name.module == "." && module != from_loc && places.IsInitFile(from_loc) && !places.IsInitFile(module))
    module = from_loc;
  py::Ref<CScope> scope = GlobalScope(module);
  ctx.AddScopeToScopesSeen(scope);
  if (!name.attribute) return {CreateSingleResolvedForModule(module)};

  // `from . import sub` in a package's own file leads back to the name that it binds: then the submodule is meant.
  Term term = scope->ExprIn(name.attribute);
  if (ctx.LooksFor(term))
    if (Answer submodule = FindSubmodule(engine, module, name.attribute, ctx)) return {submodule};
  Answers found = engine.Resolve(term, ctx);
  // After `from . import sub as alias` and `sub = alias`, a question about the alias meets the circle only now.
  if (found.empty() && places.GetPrimaryLocation(from_loc) == places.GetPrimaryLocation(module))
    if (Answer submodule = FindSubmodule(engine, module, name.attribute, ctx)) return {submodule};
  return found;
}

py::SetOf<String> EvaluateAll(CDeduceCoreImpl& engine, const Term& all, CInferContext& ctx) {
  Values values = ValueFinder(engine)->FindValues(all, ctx);
  if (values.empty() || !Py_TYPE(values.front())->tp_iter || !IsSequenceOfStrings(values.front())) return {};
  return py::SetOf<String>(py::Object::Take(PyFrozenSet_New(values.front())));
}

}  // namespace

Location CDeduceCoreImpl::GetLocForNameInImportNamespace(const String& mod_name, const Location& from_loc,
                                                         CInferContext* ctx) {
  if (!_fPrimaryLocForImportName) py::NoneHasNo("get");
  if (ctx) ctx->Log("Getting loc for mod name: %s from_loc=%r", mod_name, from_loc);
  py::Object key = py::ToPython(std::pair(mod_name, from_loc));
  py::Object known = py::Lookup(_fPrimaryLocForImportName.get(), key.get());
  Location loc = known ? Location(known) : Places().ResolveImportNameToLoc(from_loc, mod_name);
  if (!known) py::SetItem(_fPrimaryLocForImportName.get(), key.get(), loc.OrNone());

  if (ctx) ctx->Log(known ? "Returning cached loc: %r" : "Returning loc: %r", loc);
  if (ctx && from_loc) ctx->AddResolvedImport(from_loc, mod_name, loc);
  return loc;
}

Answers CDeduceCoreImpl::ResolveInImportNamespace(const Location& loc, const String& dotted_name, bool last_is_attrib,
                                                  CInferContext& ctx) {
  ctx.Log("Resolving import name: %s in %r", dotted_name, loc);
  ImportedName name = last_is_attrib ? SplitOffAttribute(dotted_name) : ImportedName{dotted_name, {}};
  Location module = GetLocForNameInImportNamespace(name.module, loc, &ctx);
  if (!module) {
    ctx.Log("No primary loc for: %s", name.module);
    ctx.Log("Returning import resolved: set()");
    return {};
  }
  Answers found = ResolveImport(*this, loc, name, module, ctx);
  if (ctx.fLoggingEnabled) ctx.Log("Returning import resolved: %s", Frozen{found});
  return found;
}

py::SetOf<String> CDeduceCoreImpl::_GetAllValueForLoc(const Location& loc, CBlockFacts* info, CInferContext& ctx) {
  if (!loc || !info || !info->GetInfoBytes(String::Constant<"__all__">())) return {};
  using Stored = std::tuple<py::SetOf<String>>;  // wrapped, since the cache can't tell a None from a miss
  CContextAwareCache& cache = _fAllValueCache.For("FindCachedResult");
  Term key = GlobalScope(loc)->ExprIn(String::Constant<".__all__">());
  if (py::Object stored = cache.FindCachedResult(key, &ctx)) return std::get<0>(py::As<Stored>(stored));
  if (ctx.IsolatedIgnoringTermLookedFor(key)) {  // modules that star-import each other
    ctx.MarkIncompleteForRecursiveInference(key);
    return {};
  }

  SubContext sub(ctx, key);
  py::SetOf<String> names = EvaluateAll(*this, key, sub);
  cache.StoreCachedResult(key, py::ToPython(Stored(names)), sub);
  return names;
}

py::Object CDeduceCoreImpl::FullModuleName(const Location& loc) {
  return py::Ask<"_GetFullModuleName">(_fAnalysisFactory, loc);
}
