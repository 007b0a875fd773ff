#include "binding/by_name.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deducecore/faces.hpp"
#include "pysource/inference/deducecore/lookup_statistics.hpp"
#include "pysource/inference/group.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

py::Variable _gEmptyResolveResult;
py::Variable _kDefInfoOnly, _kClassOrDefInfoOnly, _kFilterForResolveInfoBytes, kTypeHintKindFilter;

bool IsValueKind(char kind) { return KindsOf(_kFilterForResolveInfoBytes)->KindMatches(kind); }

namespace {

template <auto field>
py::Object Field(Engine& engine) {  // whose class needn't be known here
  return engine.*field;
}
py::Object AlwaysNone(Engine&) { return {}; }

void RegisterEngine(py::Module& m) {
  EngineType type(m, "CDeduceCoreImpl");
  type.Extends<CDeduceCore>()
      .Init<&Engine::Init>({{"py_engine"}, {"ana_mgr"}})
      .Method<&Engine::ClearAllCaches>("ClearAllCaches")
      .Method<&Engine::_destroy_impl>("_destroy_impl");
  AddTermSteps(type);
  AddLookupSteps(type);
  AddHintSteps(type);
  type.ReadOnly<&Engine::_fAnalysisFactory>("_fAnalysisFactory")
      .Computed<&Field<&Engine::_fInfoCache>>("_fInfoCache")
      .ReadOnly<&Engine::_fPyEngine>("_fPyEngine")
      .Computed<&Field<&Engine::_fTypingGenericSupport>>("_fTypingSupportImpl")
      .Computed<&Field<&Engine::_fLiteralSupport>>("_fLiteralSupport")
      .Computed<&Field<&Engine::_fSpecialCasedTypesSupport>>("_fSpecialCasedTypesSupport")
      .ReadOnly<&Engine::_fResolvedCache>("_fResolvedCache")
      .ReadOnly<&Engine::_fInstanceScopeListCache>("_fInstanceScopeListCache")
      .ReadOnly<&Engine::_fAllValueCache>("_fAllValueCache")
      .Computed<&AlwaysNone>("_fBuiltinLocs")
      .Computed<&AlwaysNone>("_fPrimaryBuiltinLoc")
      .ReadOnly<&Engine::_fPrimaryLocForImportName>("_fPrimaryLocForImportName")
      .Writable<&Engine::_fDbgLogCacheMisses>("_fDbgLogCacheMisses")
      .Writable<&Engine::_fDbgSaveAllTermsResolved>("_fDbgSaveAllTermsResolved")
      .ReadOnly<&Engine::_fDbgTermsResolved>("_fDbgTermsResolved")
      .ReadOnly<&Engine::_fResolveCount>("_fResolveCount")
      .ReadOnly<&Engine::_fIncompleteResolveCount>("_fIncompleteResolveCount")
      .ReadOnly<&Engine::_fResolveImplCount>("_fResolveImplCount")
      .Done();
}

void AddFunctions(py::Module& m) {
  m.Function<[](PyObject* stats) { _gLookupStats = py::Object::ShareUnlessNone(stats); }>("_DbgSetLookupStats",
                                                                                          {{"stats"}});
  m.Exported<&_DbgRecordLookup>("_DbgRecordLookup", {{"stats"}, {"name"}, {"steps"}, {"found"}, {"is_attrib"}});
  m.Add("_DbgDisableTimeChecks", py::MakeFunction<[](PyObject* module) {
          py::Ask<"_DbgDisableTimeChecks">(py::GetAttr(module, py::Name<"deduceframe">()));
        }>("_DbgDisableTimeChecks", {}, m.get()));
  m.Exported<[](PyObject* text) { return ParsedText(Utf8Part(text).text).Release(); }>("ParseTextToNode", {{"text"}});
}

// For the IDE: the engine doesn't read them.
void AddTypeNames(py::Module& m) {
  m.Add("kBasicTypeNames", py::SetOf<std::string_view>::Of(std::initializer_list<std::string_view>{
                               "dict", "list", "tuple", "int", "float", "bool", "frame", "exception"}));
  using Names = py::DictOf<std::string_view, std::string_view>;
  Names to_typing = Names::New(), to_builtin = Names::New();
  for (auto [builtin, typing] : {std::pair("dict", "Dict"), {"list", "List"}, {"tuple", "Tuple"}, {"set", "Set"}}) {
    to_typing.Set(builtin, typing);
    to_builtin.Set(typing, builtin);
  }
  m.Add("kBuiltinToTypingDict", to_typing);
  m.Add("kTypingToBuiltinDict", to_builtin);
}

void MakeKindFilters(py::Module& m) {
  auto filter = [](std::initializer_list<std::string_view> prefixes) { return py::New<CKindFilter>(prefixes); };
  _kDefInfoOnly = filter({kFunctionPrefix, kMethodPrefix, kUnboundMethodPrefix});
  _kClassOrDefInfoOnly = filter({kClassPrefix, kFunctionPrefix, kMethodPrefix, kUnboundMethodPrefix});
  _kFilterForResolveInfoBytes =
      filter({kClassPrefix, kFunctionPrefix, kMethodPrefix, kUnboundMethodPrefix, kImportPrefix, kFromImportPrefix,
              kSelfPrefix, kModulePrefix, kTypedLiteralPrefix, kTypeHintPrefix, kInferredTypeHintPrefix,
              kInstancePrefix, kBuiltinClassPrefix, kArgPrefix, kPlainEquivSpec, kExpressionEquivPrefix,
              kTypeParameterPrefix, kGenericTypeAliasPrefix});
  kTypeHintKindFilter = filter({kTypeHintPrefix});
  m.Add("_kDefInfoOnly", _kDefInfoOnly);
}

void Start(py::Module& m) {
  py::Import("vexabase.destroyable");  // has the base class
  py::Import("pysource.namefacts");
  RegisterConditionEvaluator(m);
  RegisterEngineInterface(m);
  RegisterEngine(m);
  AddFunctions(m);
  AddTypeNames(m);
  MakeKindFilters(m);

  ImportInferenceGroup(m);
  m.Import("", {"typing", "operator", "sys"});
  m.Import("pysource.", {"manager"});
  m.Import("vexabase.", {"location", "farlink", "langaids"});
  m.Last([](py::Module&) { _gEmptyResolveResult = ResolveResult({}, Answers()); });
}

}  // namespace

PY_MODULE(pysource, deducecore, Start)
