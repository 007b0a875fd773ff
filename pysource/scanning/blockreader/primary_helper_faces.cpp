// What Python sees of the stack items, the body finder and stash, the per-file information, and the functions on lines.
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/scanning/blockreader/body_finder.hpp"
#include "pysource/scanning/blockreader/body_stash.hpp"
#include "pysource/scanning/blockreader/class_instances.hpp"
#include "pysource/scanning/blockreader/faces.hpp"
#include "pysource/scanning/blockreader/per_file_info.hpp"
#include "pysource/scanning/blockreader/scope_logicals.hpp"

namespace {

void AddStackItem(py::Module& m) {
  using T = _CScopeStackItem;
  py::Class<T>(m, "_CScopeStackItem").Method<&T::Clear>("Clear").Writable<&T::scope_name>("scope_name").Done();
  m.Function<&_NewStackItem>("_NewStackItem");
  m.Function<&_DelStackItem>("_DelStackItem", {{"item"}});
}

void AddBodyStash(py::Module& m) {
  using T = CScannerBodyStash;
  py::Class<T>(m, "CScannerBodyStash")
      .Extends<CDestroyable>()
      .Open()
      .Init<&T::Init>()
      .Method<&T::_destroy_impl>("_destroy_impl")
      .Method<&T::GetBody>("GetBody", {{"scope"}, {"include_comments", true}, {"create", true}})
      .Method<&T::SetScopeBodyInCache>("SetScopeBodyInCache", {{"scope"}, {"body"}})
      .Method<&T::_FindScope>("_FindScope", {{"scope"}})
      .Method<&T::_StripComments>("_StripComments", {{"logical_list"}})
      .Method<&T::ForgetFile>("ForgetFile", {{"loc"}})
      .Done({{"kCacheSize", py::ToPython(T::kCacheSize)}});
}

void AddPerFileInfo(py::Module& m) {
  using T = _CPerFileInfo;
  py::Class<T>(m, "_CPerFileInfo")
      .Extends<CDestroyable>()
      .Open()
      .Init<[](T& info, Location loc, PyObject* incomplete_scope_set) {
        info.Init(std::move(loc), IncompleteScopeSetOf(incomplete_scope_set));
      }>({{"loc"}, {"incomplete_scope_set", nullptr}})
      .Method<&T::GetAnalysis>("GetAnalysis")
      .Method<&T::GetActiveEditLineno>("GetActiveEditLineno")
      .Method<&T::_CB_ActiveEditLinenoChanged>("_CB_ActiveEditLinenoChanged", {{"ana"}, {"lineno"}})
      .ReadOnly<&T::fIncompleteScopeSet>("fIncompleteScopeSet")
      .ReadOnly<&T::fPyiFile>("fPyiFile")
      .ReadOnly<&T::fPy3Grammar>("fPy3Grammar")
      .Done();
}

void AddBodyFinder(py::Module& m) {
  using T = _CScopeBodyFinder;
  py::Class<T>(m, "_CScopeBodyFinder")
      .Extends<CDestroyable>()
      .Open()
      .Init<&T::Init>({{"logical_list"}, {"scope_def_i"}, {"top_scope_only"}})
      .Method<&T::_destroy_impl>("_destroy_impl")
      .Method<&T::PopCompletedScopeBody>("PopCompletedScopeBody")
      .Method<&T::ProcessNextLogical>("ProcessNextLogical")
      .Method<&T::ProcessUntilEnd>("ProcessUntilEnd")
      .Method<&T::_MaybeEndNestedScope>("_MaybeEndNestedScope", {{"current"}, {"logical"}})
      .Method<&T::_MaybeStartNestedScope>("_MaybeStartNestedScope", {{"current"}, {"logical"}})
      .Method<&T::_DiscardIgnoredComments>("_DiscardIgnoredComments")
      .Method<&T::_FindLastPendingCommentForIndent>("_FindLastPendingCommentForIndent", {{"split_level"}})
      .Method<&T::_CompleteScope>("_CompleteScope")
      .Method<&T::_FindPriorScopeDefIndex>("_FindPriorScopeDefIndex", {{"pos"}})
      .Method<&T::_NewStackItemForScopeDef>("_NewStackItemForScopeDef", {{"parent"}, {"logical"}, {"logical_i"}})
      .Done();
}

// These two take anything that has the attributes of a line.
bool HasType(PyObject* logical, PyObject* type) {
  return py::Equal(py::GetAttr(logical, py::Name<"fType">()).get(), type);
}

bool IsAsyncDefLike(PyObject* scope_def) {
  if (scope_def == Py_None || !HasType(scope_def, kFunctionDef.get())) return false;
  const auto count = py::As<Py_ssize_t>(py::GetAttr(scope_def, py::Name<"fTokenCount">()));
  for (Py_ssize_t i = 0; i < count; ++i) {
    const auto token = py::As<String>(py::CallMethod(scope_def, py::Name<"GetTokenString">(), i));
    if (token == "async" || token == "def") return token == "async";
  }
  return false;
}

void AddFunctions(py::Module& m) {
  m.Function<[](PyObject* logical) {
    return HasType(logical, kClassDef.get()) || HasType(logical, kFunctionDef.get());
  }>("IsScopeDef", {{"logical"}});
  m.Function<&IsAsyncDefLike>("IsAsyncDef", {{"scope_def"}});
  m.Function<[](Py_ssize_t scope_i, Logicals logical_list) {
    if (!logical_list && 0 < scope_i) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
    return FindDecoratorLogicals(scope_i, logical_list);
  }>("FindDecoratorLogicals", {{"scope_i"}, {"logical_list"}});
  m.Function<[](CStmtSpan* logical, Py_ssize_t lineno) {
    return LogicalContainsLineno(Required(logical, "fFirstLine"), lineno);
  }>("LogicalContainsLineno", {{"logical"}, {"lineno"}});
  m.Function<[](CBlockFacts* cls_info, py::ListOf<Facts> method_info_list, String scan_name) {
    return CreateClassInstInfo(Required(cls_info, "key"), std::move(method_info_list), std::move(scan_name));
  }>("CreateClassInstInfo", {{"cls_info"}, {"method_info_list"}, {"scan_name"}});
  m.Function<[](CBlockFacts* method_info) { return _MethodInfoSortKey(Required(method_info, "key")); }>(
      "_MethodInfoSortKey", {{"method_info"}});
}

}  // namespace

py::SetOf<ScopeName> IncompleteScopeSetOf(PyObject* given) {
  return py::SetOf<ScopeName>(py::Object::Share(py::As<py::Set>(given)));
}

void RegisterPrimaryHelpers(py::Module& m) {
  AddStackItem(m);
  AddBodyStash(m);
  AddPerFileInfo(m);
  AddBodyFinder(m);
  AddFunctions(m);
}
