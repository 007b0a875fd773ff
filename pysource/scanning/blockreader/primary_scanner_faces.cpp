// What Python sees of the two primary scanners.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/scanning/blockreader/body_finder.hpp"
#include "pysource/scanning/blockreader/definition_record.hpp"
#include "pysource/scanning/blockreader/faces.hpp"
#include "pysource/scanning/blockreader/file_primary_scanner.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"

namespace {

using Scanner = CSingleScopePrimaryScanner;

py::Variable _kNoValue;  // the analysis was not given; None says that the file has none

void InitScanner(Scanner& scanner, py::Ref<CScope> scope, PyObject* ana, py::Ref<_CPerFileInfo> per_file_info,
                 _CScopeStackItem* stack_item, py::Keywords keywords) {
  py::Object incomplete_scope_set, log;
  for (auto [keyword, value] : py::DictOf<String, py::Object>(keywords.dict)) {
    if (keyword == "incomplete_scope_set") incomplete_scope_set = value;
    else if (keyword == "log") log = value;
    else py::Raise(PyExc_TypeError, "__init__() got an unexpected keyword argument '%U'", keyword.get());
  }
  auto logger = py::As<py::Ref<CLogger>>(log);
  if (per_file_info) scanner.Init(std::move(scope), std::move(per_file_info), logger);
  else scanner.Init(std::move(scope), IncompleteScopeSetOf(incomplete_scope_set.OrNone()), logger);
  if (ana != _kNoValue.get()) scanner.UseAnalysis(py::As<FileAnalysis>(ana));
  if (stack_item) scanner.UseLogicalsOf(*stack_item);
}

// ---- The scanner keeps its names in tables. Python gives dicts: name -> one record or a set of them, and
// name -> the digits of the logical line in which it is first used.

using AnyByName = py::DictOf<String, py::Object>;

void AddPerName(Scanner& scanner, py::NotNone<py::Dict> by_name_dict, String name, Record single_equiv) {
  if (!name && py::gAssertions) {
    const CScope& scope = scanner.fScope.For("loc");
    py::Raise(PyExc_AssertionError, "name is None for %R in %R: %S", InfoBytes(single_equiv).get(), scope.loc.OrNone(),
              scope.name.OrNone());
  }
  if (!name) py::NoneHasNo("find");
  const AnyByName names(py::Object::Share(by_name_dict.value));
  scanner.ForEachPerName(name, single_equiv, [&](std::string_view text, std::string_view record) {
    const String key(text);
    py::Object known = names.Get(key);
    if (known.IsNone()) return names.Set(key, InfoBytes(record));
    if (PyBytes_CheckExact(known.get())) names.Set(key, known = py::SetOf<py::Object>::Of(std::array{known}));
    py::Check(PySet_Add(py::As<py::Set>(known), InfoBytes(record).get()));
  });
}

void AddToFirstDict(Scanner& scanner, PyObject* name, py::NotNone<py::Dict> first_dict) {
  const py::Object key = AsStr(name);
  if (!py::Check(PyDict_Contains(first_dict.value, key.OrNone())))
    py::SetItem(first_dict.value, key.OrNone(), BytesForInteger(scanner.LogicalIndex()).get());
}

void FinalizeNameDict(Scanner&, AnyByName by_name, AnyByName defined, AnyByName used, AnyByName hinted) {
  if (!by_name) py::NoneHasNo("items");
  NameTable table;
  for (auto [name, value] : by_name.Copy())
    for (const InfoBytes& record :
         py::As<std::vector<InfoBytes>>(PyBytes_Check(value.get()) ? py::MakeTuple(value) : value))
      table.AddRecord(name, record);
  for (const auto& [use, first] :
       {std::pair{NameTable::kSet, defined}, {NameTable::kGet, used}, {NameTable::kTypeHint, hinted}})
    for (auto [name, digits] : first.Copy()) {
      const bool has_records = by_name.Contains(name);
      py::Assert(use != NameTable::kTypeHint || has_records || !(defined.Contains(name) || used.Contains(name)));
      table.NoteUse(name, use, py::As<Py_ssize_t>(py::Object::Take(PyNumber_Long(digits.get()))));
      if (has_records) first.Erase(name);
    }
  for (auto [name, records] : table.Finalize()) {
    const py::Object before = by_name.Get(name);
    if (!before || !py::Equal(before.get(), records.get())) by_name.Set(name, records);
  }
}

// ---- tokens and hints

std::vector<std::string_view> ViewsOf(const std::vector<String>& tokens) { return {tokens.begin(), tokens.end()}; }

template <auto Test>
bool TestCondition(Scanner& scanner, py::List tok_list) {
  py::Length(tok_list);
  return Test(ViewsOf(py::As<std::vector<String>>(tok_list.get())), scanner.PerFile());
}

py::Object ConditionalState(Scanner& scanner) {
  const SimpleConditional& state = scanner._fInSimpleConditional;
  if (!state.Inside()) return {};
  return py::MakeTuple(py::MakeBytes(state.Condition()), py::ToPython(state.Level()), py::MakeTuple());
}

py::Object GetHints(Scanner& scanner, CStmtSpan* logical, CStmtSpan* body0) {
  auto hints = py::DictOf<std::string_view, std::string_view>::New();
  if (IsDefLogical(&Required(logical, "fType")))
    for (const auto& [name, hint] : DefParameters(*logical, scanner.HasReceiver(*logical)).Hints(body0))
      hints.Set(name, hint);
  return hints;
}

std::string GetArgsDecl(Scanner&, py::ListOf<String> tok_seq, Py_ssize_t lpar_i, Py_ssize_t rpar_i,
                        py::DictOf<String, String> hint_dict) {
  std::vector<String> tokens;
  for (Py_ssize_t i = lpar_i + 1; i < rpar_i; ++i)
    if (String token = tok_seq[i]; IsCodeToken(token)) tokens.push_back(token);
  if (!hint_dict && !tokens.empty()) py::NoneHasNo("get");
  DefHints hints;
  for (auto [name, hint] : hint_dict)
    if (hint) hints.Set(name, hint);
  return GetFunctionDefArgsDeclWithHints(ViewsOf(tokens), hints);
}

InfoBytes GetInfoBytes(Scanner&, CStmtSpan* logical, StrArgument full_name, bool in_cls, PyObject* decorator_logicals,
                       CStmtSpan* body0) {
  const CStmtSpan& line = Required(logical, "fToks");
  const auto decorators = Logicals::Of(py::As<std::vector<Logical>>(decorator_logicals));
  return GetInfoBytesForScopeDef(line, full_name, in_cls, decorators, body0);
}

void AddLookups(py::Class<Scanner>& type) {
  type.Method<&Scanner::GetAnalysis>("_CSingleScopePrimaryScanner__GetAnalysis", {{"end_time"}})
      .Method<&Scanner::_CB_LogicalCacheModified>("_CB_LogicalCacheModified", {{"logical_cache"}, {"delta"}})
      .Method<&Scanner::GetScopeDef>("_CSingleScopePrimaryScanner__GetScopeDef", {{"end_time"}})
      .Method<&Scanner::_FindDecoratorLogicals>("_FindDecoratorLogicals")
      .Method<&Scanner::_GetBody>("_GetBody", {{"end_time"}})
      .Method<&Scanner::_GetBodyOfNamedScope>("_GetBodyOfNamedScope", {{"scope"}})
      .Method<[](Scanner& s, CStmtSpan* logical) {
        return s._GetFirstLogicalFromBodyOfLogical(Required(logical, "fType"));
      }>("_GetFirstLogicalFromBodyOfLogical", {{"logical"}});
}

void AddDefinitionSteps(py::Class<Scanner>& type) {
  type.Method<[](Scanner& s, double) { return s.ScanDefiningScopeDef(), false; }>(
          "_CSingleScopePrimaryScanner__ScanDefiningScopeDef", {{"end_time"}})
      .Method<&GetInfoBytes>("_GetInfoBytesForScopeDef",
                             {{"logical"}, {"full_name"}, {"in_cls"}, {"decorator_logicals"}, {"body0"}})
      .Method<&GetArgsDecl>("_GetFunctionDefArgsDeclWithHints", {{"tok_seq"}, {"lpar_i"}, {"rpar_i"}, {"hint_dict"}})
      .Method<&GetHints>("_GetHintsFromFunctionDef", {{"logical"}, {"body0"}})
      .Method<&Scanner::_GetScopeDefInfoBytes>("_GetScopeDefInfoBytes")
      .Method<[](Scanner& s, CStmtSpan* logical, StrArgument name, Record istr) {
        Scanner::CommentRecord rewritten = s._RewriteCommentInfo(Required(logical, "fType"), name, istr);
        return std::pair(rewritten.name, InfoBytes(rewritten.record));
      }>("_RewriteCommentInfo", {{"logical"}, {"name"}, {"istr"}})
      .Method<[](Scanner&, PyObject*, StrArgument name, Record istr) {
        return std::pair(Scanner::_RewriteCommentInfoForMethod(name, istr), InfoBytes(istr));
      }>("_RewriteCommentInfoForMethod", {{"logical"}, {"name"}, {"istr"}})
      .Method<[](Scanner&, CStmtSpan* logical) {
        const std::string name = FindDecoratorDottedName(Required(logical, "fToks"));
        return name.empty() ? String() : String(name);
      }>("_FindDecoratorDottedName", {{"logical"}});
}

void AddBodySteps(py::Class<Scanner>& type) {
  type.Method<[](Scanner& s, StrArgument name, Record ibytes, Record logical_i_bytes) {
        s.ProcessSingleInfoStr(name, ibytes, logical_i_bytes);
      }>("_CSingleScopePrimaryScanner__ProcessSingleInfoStr",
         {{"name"}, {"ibytes"}, {"logical_i_bytes", InfoBytes("")}})
      .Method<&Scanner::_GetInstAttribName>("_GetInstAttribName", {{"name"}})
      .Method<&AddPerName>("_CSingleScopePrimaryScanner__AddPerName", {{"by_name_dict"}, {"name"}, {"single_equiv"}})
      .Method<&FinalizeNameDict>("_CSingleScopePrimaryScanner__FinalizeNameDict",
                                 {{"by_name_dict"}, {"defined_by_name"}, {"used_by_name"}, {"type_hint_set_dict"}})
      .Method<[](Scanner& s, CStmtSpan* logical) { s._TryAnalyzeSingleLogical(Required(logical, "fParsed")); }>(
          "_TryAnalyzeSingleLogical", {{"logical"}})
      .Method<&Scanner::ScanBodyLogicals>("_CSingleScopePrimaryScanner__ScanBodyLogicals", {{"end_time"}})
      .Method<[](Scanner& s, CStmtSpan* logical) {
        if (logical || s.PerFile().fPyiFile) s._UpdateSimpleConditional(Required(logical, "fType"));
      }>("_UpdateSimpleConditional", {{"logical"}})
      .Method<&TestCondition<IsSimpleConditionParsable>>("_IsSimpleConditionParsable", {{"tok_list"}})
      .Method<&TestCondition<IsSimpleCondition>>("_IsSimpleCondition", {{"tok_list"}})
      .Method<[](Scanner& s, CStmtSpan* logical, Py_ssize_t logical_i) {
        return s._ScanSingleScopeDefInBody(Required(logical, "fLocalScopeName"), logical_i);
      }>("_ScanSingleScopeDefInBody", {{"logical"}, {"logical_i"}})
      .Method<&Scanner::_AddStandardModuleNames>("_AddStandardModuleNames")
      .Method<&AddToFirstDict>("_AddToFirstDict", {{"name"}, {"first_dict"}});
}

void AddScopeScanner(py::Module& m) {
  _kNoValue = py::Call(reinterpret_cast<PyObject*>(&PyBaseObject_Type));
  py::Class<Scanner> type(m, "CSingleScopePrimaryScanner");
  type.Extends<_CScannerBase>()
      .Init<&InitScanner>({{"scope"}, {"ana", _kNoValue.get()}, {"per_file_info", nullptr}, {"stack_item", nullptr}})
      .Method<&Scanner::_destroy_impl>("_destroy_impl")
      .Method<&Scanner::Scan>("Scan", {{"end_time"}})
      .Method<&Scanner::SaveToInfoCache>("SaveToInfoCache", {{"can_write", false}})
      .ReadOnly<&Scanner::fScopeDef>("fScopeDef")
      .ReadOnly<&Scanner::fContainingClassDef>("fContainingClassDef")
      .ReadOnly<&Scanner::fFileDoesntExist>("fFileDoesntExist")
      .ReadOnly<&Scanner::fInfo>("fInfo")
      .Computed<&ConditionalState>("_fInSimpleConditional")
      .ReadOnly<&Scanner::_fNotFound>("_fNotFound");
  AddLookups(type);
  AddDefinitionSteps(type);
  AddBodySteps(type);
  type.Done();
}

void AddFileScanner(py::Module& m) {
  using T = CWholeFilePrimaryScanner;
  py::Class<T>(m, "CWholeFilePrimaryScanner")
      .Extends<_CScannerBase>()
      .Open()
      .Init<[](T& scanner, Location loc, String scan_name, PyObject* incomplete_scope_set, py::Ref<CLogger> log) {
        scanner.Init(std::move(loc), std::move(scan_name), IncompleteScopeSetOf(incomplete_scope_set), std::move(log));
      }>({{"loc"}, {"scan_name"}, {"incomplete_scope_set", nullptr}, {"log", nullptr}})
      .Method<&T::_destroy_impl>("_destroy_impl")
      .Method<&T::Scan>("Scan", {{"end_time"}})
      .Method<&T::PrepareLogicalList>("_CWholeFilePrimaryScanner__PrepareLogicalList", {{"end_time"}})
      .Method<&T::GetLogicalCache>("_CWholeFilePrimaryScanner__GetLogicalCache")
      .Method<&T::_CB_LogicalCacheModified>("_CB_LogicalCacheModified", {{"span_cache"}, {"delta"}})
      .Method<&T::AbandonScan>("AbandonScan")
      .Method<&T::GetMatchedDiskMTime>("GetMatchedDiskMTime")
      .Method<&T::GetClsItemOfLeafMethod>("_CWholeFilePrimaryScanner__GetClsItemOfLeafMethod", {{"method_def"}})
      .Method<&T::_IsScopeDefForClsName>("_IsScopeDefForClsName", {{"scope_def"}, {"maybe_cls_name"}})
      .Method<&T::_ScanCompletedScopes>("_ScanCompletedScopes", {{"end_time"}})
      .Method<&T::_ScanSingleStackItem>("_ScanSingleStackItem", {{"item"}, {"end_time"}})
      .ReadOnly<&T::_fAllScopeNames>("_fAllScopeNames")
      .Done();
}

}  // namespace

void RegisterPrimaryScanners(py::Module& m) {
  AddScopeScanner(m);
  AddFileScanner(m);
}
