// What Python sees of the secondary scanners.
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/given.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/scanning/blockreader/faces.hpp"
#include "pysource/scanning/blockreader/file_secondary_scanner.hpp"

namespace {

using Scanner = CSingleScopeSecondaryScanner;

GivenContext ContextOf(CInferContext* given) {
  return {given, [] { return CInferContext::NewTopContext({}); }};
}
GivenContext ContextOf(PyObject* anything) { return ContextOf(py::NativeOrNull<CInferContext>(anything)); }

}  // namespace

template <>
struct py::Convert<Scanner::DerivedEntry> {
  using Triple = std::tuple<Facts, Py_ssize_t, py::Object>;
  static Scanner::DerivedEntry From(PyObject* o, const char*) {
    auto [derived, offset, hinted] = py::As<Triple>(o);
    return {derived, offset,
            hinted.IsNone() ? nullptr : Scanner::ArgIndexes::Frozen(py::As<std::vector<Py_ssize_t>>(hinted))};
  }
  static PyObject* To(const Scanner::DerivedEntry& entry) {
    return Convert<Triple>::To({entry.derived, entry.offset, entry.hinted});
  }
};

namespace {

using DerivedList = std::vector<Scanner::DerivedEntry>;

void ExpandInfoPairList(Scanner&, py::List item_list) {
  auto expanded = py::ListOf<std::pair<py::Object, InfoBytes>>::New();
  for (const py::Object& entry : py::Each(item_list)) {
    const auto [name, records] = py::As<std::pair<py::Object, InfoBytes>>(py::As<py::Tuple>(entry).get());
    if (FindNonNestedByte(records, ';') < 0) py::Append(expanded.get(), entry.get());
    else
      for (std::string_view record : NonNestedParts(records, ';')) expanded.Append({name, InfoBytes(record)});
  }
  py::Check(PyList_SetSlice(item_list, 0, PY_SSIZE_T_MAX, expanded.get()));
}

void AddRecordSteps(py::Class<Scanner>& type) {
  type.Method<&Scanner::_AddDerivedFor>("_AddDerivedFor", {{"loc"}})
      .Method<[](Scanner& s, CFullyScopedName* term, CInferContext* ctx) {
        return s.DerivedInfo(Required(term, "scope").scope.For("ChildScope").ChildScope(term->name), ContextOf(ctx));
      }>("_CSingleScopeSecondaryScanner__DerivedInfo", {{"for_scope_term"}, {"ctx"}})
      .Method<[](Scanner& s, CBlockFacts* derived, bool inst, String name, InfoBytes ibytes) {
        py::Assert(bool(name));
        s._AddDerivedInfoForName(Required(derived, "type_equivs"), inst, name, ibytes);
      }>("_AddDerivedInfoForName", {{"derived"}, {"inst"}, {"name"}, {"ibytes"}})
      .Method<[](Scanner& s, Record ibytes, CBlockFacts* derived) {
        return s._PrefixInfoBytes(ibytes, Required(derived, "key"));
      }>("_PrefixInfoBytes", {{"ibytes"}, {"derived"}})
      .Method<&Scanner::_SaveDerivedInfoDict>("_SaveDerivedInfoDict")
      .Method<[](Scanner& s, py::Set resolved) { return s._GetHintFromResolved(Iterated(resolved.get())); }>(
          "_GetHintFromResolved", {{"resolved"}})
      .Method<[](Scanner& s, PyObject* resolved) {  // _ResolveInThisScope gives a frozenset
        const bool frozen = PyFrozenSet_CheckExact(resolved);
        return s._GetInfoBytesForReducedResolved(
            frozen ? Iterated(resolved) : Iterated(py::Convert<py::Set>::From(resolved, "resolved").get()));
      }>("_GetInfoBytesForReducedResolved", {{"resolved"}});
}

void AddCallSteps(py::Class<Scanner>& type) {
  type.Method<[](Scanner& s, StrArgument name, Record called_ibytes, CInferContext* ctx) {
        return s._ScanCalledName(name, called_ibytes, ContextOf(ctx));
      }>("_ScanCalledName", {{"name"}, {"called_ibytes"}, {"parent_ctx"}})
      .Method<[](Scanner& s, py::FrozenSet resolved, bool specialize_generics, CInferContext* ctx) -> py::Object {
        auto callees = s._ProcessCalledResolved(Iterated(resolved.get()), specialize_generics, ContextOf(ctx));
        if (!callees) return {};
        return py::ToPython(std::tuple(callees->derived_list, callees->typevar_methods, callees->guard_types));
      }>("_ProcessCalledResolved", {{"resolved"}, {"specialize_generics"}, {"ctx"}})
      .Method<[](Scanner& s, py::Ref<CScope> def_scope, py::FrozenSet hinted, bool bound, CInferContext* ctx) {
        return s._DerivedEntryForDef(def_scope, py::As<Scanner::ArgIndexes>(hinted.get()), bound, ContextOf(ctx));
      }>("_DerivedEntryForDef", {{"def_scope"}, {"hinted"}, {"bound"}, {"ctx"}})
      .Method<[](Scanner& s, Record called_ibytes, PyObject* ctx, py::FrozenSet skip_indexes) {
        return s._GetArgInfoBytesList(called_ibytes, ContextOf(ctx), py::As<Scanner::ArgIndexes>(skip_indexes.get()));
      }>("_GetArgInfoBytesList", {{"called_ibytes"}, {"ctx"}, {"skip_indexes", nullptr}})
      .Method<[](Scanner& s, StrArgument arg_text, PyObject* ctx) {
        return s._GetInfoBytesForResolvedArgText(arg_text, ContextOf(ctx));
      }>("_GetInfoBytesForResolvedArgText", {{"arg_text"}, {"ctx"}})
      .Method<[](Scanner& s, DerivedList derived_list, Scanner::ArgRecords arguments, PyObject*) {
        s._AddInfoForUsedArgs(derived_list, arguments);
      }>("_AddInfoForUsedArgs", {{"derived_list"}, {"arg_ibytes_list"}, {"ctx"}});
}

void AddGuardAndAssignmentSteps(py::Class<Scanner>& type) {
  type.Method<[](Scanner& s, py::FrozenSet resolved, CInferContext* ctx) {
        return s._GuardTypesForResolved(Iterated(resolved.get()), ContextOf(ctx));
      }>("_GuardTypesForResolved", {{"resolved"}, {"ctx"}})
      .Method<[](Scanner& s, Record called_ibytes, Record guard_ibytes, CInferContext* ctx) {
        s._AddGuardNarrowing(called_ibytes, guard_ibytes, ContextOf(ctx));
      }>("_AddGuardNarrowing", {{"called_ibytes"}, {"guard_ibytes"}, {"ctx"}})
      .Method<[](Scanner&, StrArgument text) { return Scanner::_IsPlainDottedName(text); }>("_IsPlainDottedName",
                                                                                            {{"text"}})
      .Method<[](Scanner&, py::List parts) {
        const auto texts = py::As<std::vector<String>>(parts.get());
        return Scanner::_IsPlainDottedNameParts(TextPieces(texts.begin(), texts.end()));
      }>("_IsPlainDottedNameParts", {{"parts"}})
      .Method<[](Scanner& s, String name, py::Bytes, CInferContext* ctx) {
        return s._ScanForSetAttr(name, ContextOf(ctx));
      }>("_ScanForSetAttr", {{"name"}, {"set_ibytes"}, {"parent_ctx"}})
      .Method<[](Scanner& s, String name, CInferContext* ctx) { s._AddInfoForGlobal(name, ContextOf(ctx)); }>(
          "_AddInfoForGlobal", {{"name"}, {"ctx"}})
      .Method<[](Scanner& s, String name, CInferContext* ctx) { s._AddInfoForNonlocal(name, ContextOf(ctx)); }>(
          "_AddInfoForNonlocal", {{"name"}, {"ctx"}});
}

void AddGenericSteps(py::Class<Scanner>& type) {
  type.Method<[](Scanner& s, StrArgument name, InfoBytes compound_ibytes, PyObject* ctx) {
        return s._ScanSubscriptTarget(name, compound_ibytes, ContextOf(ctx));
      }>("_ScanSubscriptTarget", {{"name"}, {"compound_ibytes"}, {"parent_ctx"}})
      .Method<[](Scanner& s, StrArgument name, std::vector<Answer> methods, py::List arguments, CInferContext* ctx) {
        const auto records = arguments.IsNone() ? Scanner::ArgRecords() : py::As<Scanner::ArgRecords>(arguments.get());
        return s._AddInfoForSpecializedGenerics(name, methods, records, ContextOf(ctx));
      }>("_AddInfoForSpecializedGenerics", {{"name"}, {"callable_resolved"}, {"arg_ibytes_list"}, {"ctx"}})
      .Method<[](Scanner& s, Answer method, PyObject* ctx) {
        return s._MethodWithTypeVariable(method, ContextOf(ctx));
      }>("_MethodWithTypeVariable", {{"single_method"}, {"ctx"}})
      .Method<[](Scanner& s, py::List resolved, CInferContext* ctx) {
        return s._GetTypevarMethodList(py::As<std::vector<Answer>>(resolved.get()), ContextOf(ctx));
      }>("_GetTypevarMethodList", {{"resolved"}, {"ctx"}})
      .Method<[](Scanner& s, String obj_name, PyObject* details, Answer method, Scanner::ArgRecords arguments,
                 CInferContext* ctx) {
        if (!method.For("IsMethod").IsMethod()) return false;
        const auto cls = py::As<py::Ref<CScope>>(py::GetAttr(details, py::Name<"fDefinedScope">()));
        return s._ProcessSingleCalledTypevarMethod(obj_name, cls.For("name"), method, arguments, ContextOf(ctx));
      }>("_ProcessSingleCalledTypevarMethod",
         {{"obj_name"}, {"obj_cls_details"}, {"single_method"}, {"arg_ibytes_list"}, {"ctx"}})
      .Method<[](Scanner& s, Answer callable, CArgTextInfo* arg_def, py::Set values, CInferContext* ctx) {
        py::Assert(!values.IsNone());
        return s._OneArgMatches(callable, Required(arg_def, "type_hint"), Iterated(values.get()), ContextOf(ctx));
      }>("_OneArgMatches", {{"callable_single"}, {"arg_def"}, {"value_resolved"}, {"ctx"}});
}

// For help().
void DescribeSteps() {
  constexpr std::pair<const char*, const char*> kTexts[] = {
      {"ExpandInfoPairList", "Makes one (name, record) pair of each record in the list, in place."},
      {"_AddDerivedFor", "Whether things defined at a location take derived facts."},
      {"_AddInfoForUsedArgs", "Records the arguments of a call on each of its callees."},
      {"_CSingleScopeSecondaryScanner__DerivedInfo", "The derived record of a scope; None if it takes no more."},
      {"_DerivedEntryForDef", "A callee as (derived record, offset of the arguments, hinted positions), or None."},
      {"_GetArgInfoBytesList", "The record of each argument of a call; None where nothing is known."},
      {"_GetInfoBytesForResolvedArgText", "The record of one argument, or None."},
      {"_GuardTypesForResolved", "The types that the TypeGuard and TypeIs functions among the answers test for."},
      {"_PrefixInfoBytes", "Records of the scanned scope, as the scope of a derived record must hold them."},
      {"_PrimaryScansNeeded", "The primary scans that a context has found missing."},
      {"_ProcessCalledResolved", "(callees, methods with type variables, guarded types) of a call; None: try again."},
      {"_SaveDerivedInfoDict", "Stores what was learned, in place of what the scan before had."},
      {"_ScanCalledName", "Learns from a call. True: try again."},
      {"_ScanForSetAttr", "Learns from an assignment to an attribute. True: try again."},
      {"_ScanSubscriptTarget", "Learns from an assignment to an item. True: try again."}};
  for (const auto& [name, text] : kTexts) {
    const py::Object method =
        py::Object::Take(PyObject_GetAttrString(reinterpret_cast<PyObject*>(py::type<Scanner>), name));
    reinterpret_cast<PyMethodDescrObject*>(method.get())->d_method->ml_doc = text;
  }
}

// Of each entry only the hinted positions are read.
Scanner::ArgIndexes FullyHintedArgIndexes(
    std::vector<std::tuple<py::Object, py::Object, Scanner::ArgIndexes>> entries) {
  DerivedList derived_list;
  for (const auto& [derived, offset, hinted] : entries) derived_list.push_back({{}, 0, hinted});
  return Scanner::_FullyHintedArgIndexes(derived_list);
}

void AddScopeScanner(py::Module& m) {
  py::Class<Scanner> type(m, "CSingleScopeSecondaryScanner");
  type.Extends<_CScannerBase>()
      .Init<&Scanner::Init>({{"primary_info"},
                             {"log"},
                             {"shared_objects", nullptr},
                             {"ana_mgr", nullptr},
                             {"scanning_whole_file", false}})
      .Method<&Scanner::Scan>("Scan", {{"end_time"}})
      .Method<&Scanner::DependsOnLocs>("DependsOnLocs", {{"locs"}, {"skip_loc", nullptr}})
      .Method<&Scanner::GetNeedsScanLocs>("GetNeedsScanLocs")
      .Method<&ExpandInfoPairList>("ExpandInfoPairList", {{"item_list"}})
      .Method<[](Scanner& s, CInferContext* ctx) { return s._PrimaryScansNeeded(Required(ctx, "fNeedsScan")); }>(
          "_PrimaryScansNeeded", {{"ctx"}})
      .Method<[](Scanner& s, StrArgument expr_text, bool reduce_resolved, CInferContext& ctx) {
        const std::optional<Answers> resolved = s._ResolveInThisScope(expr_text, reduce_resolved, ctx);
        return resolved ? py::ToPython(Frozen{*resolved}) : nullptr;
      }>("_ResolveInThisScope", {{"expr_text"}, {"reduce_resolved"}, {"ctx"}})
      .Computed<&Scanner::DerivedInfoDict>("fDerivedInfoDict")
      .ReadOnly<&Scanner::_fSharedObjects>("_fSharedObjects")
      .ReadOnly<&Scanner::_fScanningWholeFile>("_fScanningWholeFile");
  AddRecordSteps(type);
  AddCallSteps(type);
  AddGuardAndAssignmentSteps(type);
  AddGenericSteps(type);
  type.Done();
  DescribeSteps();
  m.Function<&FullyHintedArgIndexes>("_FullyHintedArgIndexes", {{"derived_list"}});
}

void AddSharedObjects(py::Module& m) {
  using T = _CSharedObjectsForSecondaryScanners;
  py::Class<T>(m, "_CSharedObjectsForSecondaryScanners")
      .Init<&T::Init>({{"ana_mgr", nullptr}})
      .ReadOnly<&T::fAnalysisMgr>("fAnalysisMgr")
      .Computed<[](T& shared) -> py::Object { return shared.fTypingSupport; }>("fTypingSupport")
      .Computed<[](T& shared) -> py::Object { return shared.fDetailsStore; }>("fDetailsStore")
      .Computed<[](T& shared) -> py::Object { return shared.fLocCache; }>("fLocCache")
      .ReadOnly<&T::fScanFunctionCalls>("fScanFunctionCalls")
      .ReadOnly<&T::fDerivedScanName>("fDerivedScanName")
      .Done();
}

void AddFileScanner(py::Module& m) {
  using T = CWholeFileSecondaryScanner;
  py::Class<T>(m, "CWholeFileSecondaryScanner")
      .Extends<_CScannerBase>()
      .Open()
      .Init<&T::Init>({{"loc"}, {"scan_name"}, {"log"}})
      .Method<&T::_destroy_impl>("_destroy_impl")
      .Method<&T::Scan>("Scan", {{"end_time"}})
      .Method<&T::DependsOnLocs>("DependsOnLocs", {{"locs"}, {"skip_loc", nullptr}})
      .Method<&T::GetNeedsScanLocs>("GetNeedsScanLocs")
      .Method<&T::ScanOneScope>("_CWholeFileSecondaryScanner__ScanOneScope", {{"scope_name"}, {"end_time"}})
      .Method<[](T& scanner, py::Set needs_scan) {
        if (needs_scan.IsNone()) py::NoneIsNotIterable();
        return scanner.T::FilterNeedsScan(py::As<T::ScanSet>(needs_scan.get()));
      }>("FilterNeedsScan", {{"needs_scan"}})
      .ReadOnly<&T::_fSharedObjects>("_fSharedObjects")
      .Done();
}

}  // namespace

void RegisterSecondaryScanners(py::Module& m) {
  AddSharedObjects(m);
  AddScopeScanner(m);
  AddFileScanner(m);
}
