#include "pysource/facts/blockcontentstash/block_content_stash.hpp"
#include "pysource/facts/blockcontentstash/blockcontentstash.hpp"
#include "pysource/facts/blockcontentstash/change_finder.hpp"
#include "pysource/records/namefacts/scope.hpp"
#include "pysource/text/textkit/textkit.hpp"

static ScopeName NameFromText(PyObject* str_or_bytes) {
  ScopeName name(AsStr(str_or_bytes));
  if (!name) py::RaiseExpected("str", str_or_bytes);
  return name;
}

// Python may give anything that has the two names.
static ScopeName FullNameOfAnyLine(PyObject* logical) {
  if (logical == Py_None) return ModuleScopeName();
  if (const auto* line = py::NativeOrNull<CStmtSpan>(logical)) return GetFullNameForScopeDef(line);
  py::Object container = py::GetAttr(logical, py::Name<"fScopeName">());
  py::Object leaf = py::GetAttr(logical, py::Name<"fLocalScopeName">());
  if (py::Object type = py::GetAttrOrEmpty(logical, py::Name<"fType">()))
    py::Assert(py::Equal(type.get(), kClassDef.get()) || py::Equal(type.get(), kFunctionDef.get()));
  py::Assert(!container.IsNone() && !leaf.IsNone());
  if (leaf.IsNone()) return py::As<ScopeName>(container);
  return JoinTwoScopeNames(container.IsNone() ? ScopeName() : NameFromText(container.get()), NameFromText(leaf.get()));
}

static void ProcessAddedLogicals(CChangeFinder& finder, const Lines& added_list, py::List indices) {
  auto to_check = py::As<CChangeFinder::Indices>(indices.get());
  finder._ProcessAddedLogicals(added_list, to_check);
  py::Check(PyList_SetSlice(indices, 0, PY_SSIZE_T_MAX, py::ToPython(to_check).get()));
}

static void AddChangeFinder(py::Module& m) {
  using T = CChangeFinder;
  py::Class<T>(m, "CChangeFinder")
      .Extends<CDestroyable>()
      .Init<&T::Init>({{"logical_list"}})
      .Method<&T::_destroy_impl>("_destroy_impl")
      .Method<&T::_Clear>("_Clear")
      .Method<&T::_PrepareForFind>("_PrepareForFind")
      .Method<&T::FindChanges>("FindChanges", {{"added_list"}, {"removed_list"}})
      .Method<&T::_FindChangesEntireListAdded>("_FindChangesEntireListAdded")
      .Method<[](T& finder, CStmtSpan& line, Py_ssize_t index) { return finder._GetLeafScopeWithIndex(line, index); }>(
          "_GetLeafScopeWithIndex", {{"logical"}, {"scope_index"}})
      .Method<&T::_ProcessRemovedLogicals>("_ProcessRemovedLogicals", {{"removed_list"}})
      .Method<&ProcessAddedLogicals>("_ProcessAddedLogicals", {{"added_list"}, {"indicies_to_check"}})
      .Method<&T::_ProcessNonDedentedComment>("_ProcessNonDedentedComment", {{"logical"}, {"logical_i"}})
      .Method<&T::_ProcessDedentedComments>("_ProcessDedentedComments", {{"first_comment_i"}})
      .Method<&T::_LogicalInScopeChanged>(
          "_LogicalInScopeChanged",
          {{"logical"}, {"scope_name"}, {"old_containing_scope", nullptr}, {"old_leaf_scope", nullptr}})
      .Method<&T::_ScanForwardForChangedScopes>("_ScanForwardForChangedScopes", {{"first_i"}})
      .Method<&T::_SetLogicalScopeNames>("_SetLogicalScopeNames", {{"logical"}, {"i"}, {"scope_name_pair"}})
      .Method<&T::_UpdateLogicalScopeName>("_UpdateLogicalScopeName", {{"logical"}, {"i"}, {"scope_name"}})
      .Method<&T::_UpdateContainingScope>("_UpdateContainingScope", {{"logical"}, {"i"}, {"scope_name"}})
      .Method<&T::_UpdateScopesSeen>("_UpdateScopesSeen", {{"end_i"}})
      .Method<&T::_PropagateScopeIndexChangeForward>("_PropagateScopeIndexChangeForward",
                                                     {{"old_scope_name"}, {"new_scope_name"}, {"start_i"}, {"end_i"}})
      .Method<&T::_FindScopeIndexForLogical>("_FindScopeIndexForLogical", {{"logical"}, {"i"}})
      .Method<&T::_UpdateScopesSeenWithStartScopeLogical>(
          "_UpdateScopesSeenWithStartScopeLogical", {{"logical"}, {"containing_scope"}, {"no_index_in_existing_name"}})
      .Method<&T::_FindScopeNameContainingLogical>("_FindScopeNameContainingLogical", {{"i"}})
      .Method<&T::_DbgAssertScopeNamesCorrect>("_DbgAssertScopeNamesCorrect")
      .ReadOnly<&T::_fLogicalList>("_fLogicalList")
      .ReadOnly<&T::_fCurrentClassChanges>("_fCurrentClassChanges")
      .ReadOnly<&T::_fCurrentFunctionChanges>("_fCurrentFunctionChanges")
      .ReadOnly<&T::_fCurrentContentsChanges>("_fCurrentContentsChanges")
      .ReadOnly<&T::_fScopesSeen>("_fScopesSeen")
      .ReadOnly<&T::_fEndIndexForScopesSeen>("_fEndIndexForScopesSeen")
      .ReadOnly<&T::_fNextChangeIndex>("_fNextChangeIndex")
      .ReadOnly<&T::_fLastProcessedIndex>("_fLastProcessedIndex")
      .ReadOnly<&T::_fLastAddedScopeIndentLevel>("_fLastAddedScopeIndentLevel")
      .Done();
}

static void AddContentStash(py::Module& m) {
  using T = CBlockContentStash;
  py::Class<T>(m, "CBlockContentStash")
      .Extends<CDestroyable>()
      .Init<&T::Init>({{"logical_list"}})
      .Method<&T::_destroy_impl>("_destroy_impl")
      .Method<[](T& stash, PyObject* name, bool include_comments) {
        return stash.GetBodyOfScope(NameFromText(name), include_comments);
      }>("GetBodyOfScope", {{"scope_name"}, {"include_comments", false}})
      .Method<[](T& stash, PyObject* scope_names) {
        std::vector<ScopeName> names;
        for (const py::Object& name : py::Each(scope_names))
          if (names.emplace_back(NameFromText(name.get())) == WildcardScopeName()) break;
        stash.Clear(names);
      }>("Clear", {{"scope_names", py::MakeTuple(py::MakeStr("*"))}})
      .Method<[](T& stash, PyObject* name) { return stash.GetScopeDef(NameFromText(name)); }>("GetScopeDef",
                                                                                              {{"scope_name"}})
      .Method<[](T& stash, PyObject* name) { return stash._FindScopeDef(NameFromText(name)); }>("_FindScopeDef",
                                                                                                {{"scope_name"}})
      .Method<&T::_FindBodyOfScopeDef>("_FindBodyOfScopeDef", {{"scope_def"}, {"include_comments"}})
      .ReadOnly<&T::_fLogicalList>("_fLogicalList")
      .ReadOnly<&T::_fBlockContentStash>("_fBlockContentStash")
      .ReadOnly<&T::_fScopeBodyWithCommentsCache>("_fScopeBodyWithCommentsCache")
      .ReadOnly<&T::_fScopeDefCache>("_fScopeDefCache")
      .Done();
}

static void Start(py::Module& m) {
  m.Add("destroyable", py::Import("vexabase.destroyable"));  // has the base class
  m.Import("pysource.", {"_quickreach", "stmtspan", "namefacts", "textkit"});
  AddChangeFinder(m);
  AddContentStash(m);
  m.Function<&FullNameOfAnyLine>("GetFullNameForScopeDef", {{"logical"}});
}

PY_MODULE(pysource, blockcontentstash, Start)
