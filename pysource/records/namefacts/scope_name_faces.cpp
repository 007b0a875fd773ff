#include "pysource/records/namefacts/disk_files.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Native callers answer for their positions. Python can't reach outside the text.
static std::string_view Within(py::Buffer text, Py_ssize_t start, Py_ssize_t end) {
  start = AdjustPosArg(start, text.size), end = AdjustPosArg(end, text.size);
  return {text.data + start, size_t(std::max(start, end) - start)};
}

static bool Utf8PartsEqual(PyObject* s1, Py_ssize_t offset1, Py_ssize_t sub_len1, PyObject* s2, Py_ssize_t offset2,
                           Py_ssize_t sub_len2) {
  std::string_view a = GetUtf8PtrAndSize(s1), b = GetUtf8PtrAndSize(s2);
  auto is_inside = [](std::string_view text, Py_ssize_t offset, Py_ssize_t length) {
    return offset >= 0 && length >= 0 && offset <= Py_ssize_t(text.size()) - length;
  };
  return sub_len1 == sub_len2 && is_inside(a, offset1, sub_len1) && is_inside(b, offset2, sub_len2) &&
         a.substr(offset1, sub_len1) == b.substr(offset2, sub_len2);
}

void RegisterScopeNames(py::Module& m) {
  const py::Args scope_name = {{"scope_name"}};
  const py::Args validated = {{"scope_name"}, {"validate", false}};

  m.Function<&SplitScopeNames>("SplitScopeNames", scope_name);
  m.Function<&ParentScopeName>("ParentScopeName", scope_name);
  m.Function<&LeafScopeName>("LeafScopeName", scope_name);
  m.Function<&ParentAndLeafScopeNames>("ParentAndLeafScopeNames", scope_name);
  m.Function<&JoinTwoScopeNames>("JoinTwoScopeNames", {{"first"}, {"second"}});
  m.Function<&JoinScopeNames>("JoinScopeNames");
  m.Function<&EnsureScopeNameIndicies>("EnsureScopeNameIndicies", scope_name);
  m.Function<&LeafScopeNameHasIndex>("LeafScopeNameHasIndex", scope_name);

  m.Function<&SplitScopeNameFromSuffixes>("SplitScopeNameFromSuffixes", scope_name);
  m.Function<&AppendScopeSuffixes>("AppendScopeSuffixes", {{"scope_name"}, {"index"}, {"subscripts"}});
  m.Function<&AppendScopeIndex>("AppendScopeIndex", {{"scope_name"}, {"index"}});
  m.Function<&AppendScopeSubscripts>("AppendScopeSubscripts", {{"scope_name"}, {"subscripts"}});
  m.Function<&LeafScopeNameHasSubscripts>("LeafScopeNameHasSubscripts", scope_name);
  m.Function<[](py::Str scope_name) { return StripSubscriptsFromLeafScopeName(scope_name); }>(
      "StripSubscriptsFromLeafScopeName", scope_name);
  m.Function<&FindEndOfPossibleIndexSuffix>("FindEndOfPossibleIndexSuffix", {{"maybe_scope"}, {"pos"}, {"end_pos"}});
  m.Function<&RemoveAllScopeSuffixes>("RemoveAllScopeSuffixes", validated);
  m.Function<&RemoveAllScopeIndicies>("RemoveAllScopeIndicies", validated);
  m.Function<&RemoveAllScopeNameSubscripts>("RemoveAllScopeNameSubscripts", scope_name);
  m.Function<&IsSpecializedScope>("IsSpecializedScope", scope_name);

  m.Function<&IsInstanceScope>("IsInstanceScope", scope_name);
  m.Function<&GetInstanceNameForClass>("GetInstanceNameForClass", {{"cls_name"}});
  m.Function<&GetClassForInstanceName>("GetClassForInstanceName", {{"inst_name"}});

  m.Function<&SpecializeScopeName>("SpecializeScopeName", {{"scope_name"}, {"specialized_scope"}});
  m.Function<&SpecializeInfoBytes>("SpecializeInfoBytes", {{"ibytes"}, {"specialized_scope"}});
  m.Function<&Utf8PartsEqual>("_Utf8PartsEqual",
                              {{"s1"}, {"offset1"}, {"sub_len1"}, {"s2"}, {"offset2"}, {"sub_len2"}});
  m.Function<[](py::Buffer unspecialized, Py_ssize_t, py::Buffer specialized, Py_ssize_t length) {
    return FindSpecializedLength(Within(unspecialized, 0, PY_SSIZE_T_MAX), Within(specialized, 0, length));
  }>("_GeUtf8SpecializationReplaceLen",
     {{"utf8_unspecialized_ptr"}, {"utf8_unspecialized_len"}, {"utf8_specialized_ptr"}, {"utf8_specialized_len"}});

  m.Function<[](PyObject* scope) { return py::Length(scope) == 0; }>("IsTopLevelModuleScope", {{"scope"}});
  m.Function<[](PyObject* scope) { return py::Length(scope) == 0; }>("_ByteCode_IsTopLevelModuleScope", {{"scope"}});
  m.Function<&IsPrivateName>("IsPrivateName", {{"name"}});
  m.Function<&IsSemiPrivateName>("IsSemiPrivateName", {{"name"}, {"start_pos", 0}});
  m.Function<[](PyObject* s) { return IsSingleScopeName(s); }>("IsSingleScopeName", {{"s"}});
  m.Function<[](PyObject* b, Py_ssize_t start_pos) { return IsSingleNameWithSuffixes(b, start_pos); }>(
      "IsSingleNameWithSuffixes", {{"b"}, {"start_pos"}});
  m.Function<&ScopeNameMatches>("ScopeNameMatches", {{"maybe"}, {"scope_name"}});
  m.Function<[](py::Buffer utf8_ptr, Py_ssize_t start_pos, Py_ssize_t end_pos) {
    return end_pos <= utf8_ptr.size && _IsSingleName(utf8_ptr.data, start_pos, end_pos);
  }>("_IsSingleName", {{"utf8_ptr"}, {"start_pos"}, {"end_pos"}});
  m.Function<[](py::Buffer ptr, Py_ssize_t start_i, Py_ssize_t end_i, bool as_str, bool strip) {
    return CreateSinglePart(Within(ptr, start_i, end_i), as_str, strip);
  }>("_CreateSinglePart", {{"ptr"}, {"start_i"}, {"end_i"}, {"as_str"}, {"strip"}});

  m.Function<&ValidOnDiskMtime>("ValidOnDiskMtime", {{"disk_mtime"}, {"not_exist_ok"}});
  m.Function<[](PyObject* disk_mtime, PyObject* not_exist_ok) {  // compares the very objects
    auto compare = [&](int operation, long number) {
      return py::IsTrue(
          py::Object::Take(PyObject_RichCompare(disk_mtime, py::ToPython(number).get(), operation)).get());
    };
    return compare(Py_GT, 1) || (py::IsTrue(not_exist_ok) && compare(Py_EQ, 0));
  }>("_ByteCode_ValidOnDiskMtime", {{"disk_mtime"}, {"not_exist_ok"}});
  m.Function<[](PyObject* loc) {
    return py::CallMethod(py::GetAttr(loc, py::Name<"fUrl">()).get(), py::Name<"endswith">(), ".pyi");
  }>("IsPyiFileloc", {{"loc"}});

  using Ops = _CScopeNameOps;
  const py::Args names = {{"name1"}, {"name2"}, {"ignore_index", false}, {"ignore_subscripts", false}};
  py::Class<Ops>(m, "_CScopeNameOps")
      .Method<&Ops::IsTopLevelModule>("IsTopLevelModule", scope_name)
      .Method<&Ops::HasIndicies>("HasIndicies", scope_name)
      .Method<&Ops::_FindLastPartStart>("_FindLastPartStart", {{"maybe_scope"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}})
      .Method<&Ops::IsPseudoName>("IsPseudoName", {{"maybe_scope"}, {"start"}, {"end"}})
      .Method<&Ops::LeafTypeAliasPseudoName>("LeafTypeAliasPseudoName", {{"leaf_alias_name"}})
      .Method<&Ops::IsTypeAliasPseudoName>("IsTypeAliasPseudoName", scope_name)
      .Method<&Ops::ExtractLeafTypeAliasName>("ExtractLeafTypeAliasName", scope_name)
      .Method<&Ops::DefLineName>("DefLineName", {{"plain_name"}})
      .Method<&Ops::ExtractPlainNameFromDefLineName>("ExtractPlainNameFromDefLineName", {{"def_line_name"}})
      .Method<&Ops::IsDefLinePseudoName>("IsDefLinePseudoName", scope_name)
      .Method<&Ops::NamesMatch>("NamesMatch", names)
      .Method<&Ops::LeafDefLinePseudoName>("LeafDefLinePseudoName", {{"leaf_alias_name"}})
      .Method<&Ops::ExtractLeafDefLineName>("ExtractLeafDefLineName", scope_name)
      .Method<&Ops::RemoveLeafSubscripts>("RemoveLeafSubscripts", scope_name)
      .Method<&ReduceToType>("__reduce__")
      .Done();
  m.Function<[](PyObject* scope_name) { return ScopeNameOps().DefLineName(scope_name); }>("DefLineScope", scope_name);
}
