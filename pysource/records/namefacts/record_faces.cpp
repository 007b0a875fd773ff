// Packed records as Python sees them.
#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"

namespace {

// ---- functions for Python alone

// A kind as the integer that indexing a bytes object gives.
template <char... kinds>
bool IsKindOf(PyObject* kind) {
  return (py::Equal(kind, py::ToPython(Py_ssize_t(kinds)).get()) || ...);
}

bool InfoContainsEquiv(PyObject* ibytes) {
  for (const SharedText* marker : {&kSetPrefix, &kGetPrefix, &kNonlocalPrefix, &kWithinExprPrefix})
    if (InfoContains(ibytes, marker->get())) return false;
  return true;
}

py::Object GetLogicalIndexFromInfoBytes(py::Bytes ibytes) {
  if (ibytes.IsNone()) py::NoneHasNo("startswith");
  char kind = KindOf(py::ViewBytes(ibytes));
  if (kind != kSetKind && kind != kGetKind && kind != kSetTypeHintKind) return {};
  return IntIn(py::ViewBytes(ibytes).substr(kPrefixLen));
}

py::Object UnpackArgInfo(PyObject* ibytes) {
  py::Object text = AsStr(ibytes);
  py::Assert(IsIndexedArgName(text.OrNone()));
  std::string_view arg = AfterPrefix(py::ViewStr(text.get()));
  size_t blank = arg.find(' ');
  return py::MakeTuple(IntIn(arg.substr(0, blank)),
                       blank == arg.npos ? py::Object() : py::MakeStr(arg.substr(blank + 1)));
}

py::Object BuildTypingExprForInferredTypeHint(Record name) { return Utf8Concat({kTypingModuleSymbolDot, name}); }

py::Object UnpackTypingExprFromInferredTypeHint(Record info) {
  if (!info.starts_with(kTypingModuleSymbolDot)) return {};
  return py::MakeBytes(info.substr(kTypingModuleSymbolDot.size()));
}

// What the answers of the engine say, as a list of records for another place.
py::Object BuildInfoBytesForInfoList(PyObject* info_list, PyObject* default_loc, PyObject* default_scope_name) {
  py::Object parts = py::MakeList();
  for (const py::Object& info : py::Each(info_list)) {
    auto field = [&](PyObject* name) { return py::GetAttr(info.get(), name); };
    auto unless_default = [](const py::Object& value, PyObject* usual) {
      return py::Equal(value.get(), usual) ? py::Object() : value;
    };
    py::Object loc = unless_default(field(py::Name<"loc">()), default_loc);
    py::Object scope_name = unless_default(field(py::Name<"scope_name">()), default_scope_name);
    py::Object condition = field(py::Name<"conditional">()), record = field(py::Name<"ibytes">());
    if (loc || scope_name || !condition.IsNone()) {
      record = PrefixWithLocationAndScope(py::Convert<py::Bytes>::From(record.get(), "ibytes"), loc.OrNone(),
                                          scope_name.OrNone());
      if (!condition.IsNone()) record = BuildConditionalInfo(condition, Record(record.get()));
    }
    py::Append(parts.get(), record.get());
  }
  if (PyList_GET_SIZE(parts.get()) == 1) return py::Object::Share(PyList_GET_ITEM(parts.get(), 0));
  return py::Object::Take(PyBytes_Join(py::MakeBytes(";").get(), parts.get()));
}

// A copy with other values for the fields given. It has no type parameters.
py::Ref<CDefInfo> ReplaceInDefInfo(CDefInfo& info, py::Keywords changes) {
  std::pair<const char*, PyObject*> fields[] = {{"prefix", info.prefix.OrNone()},
                                                {"scope_name", info.scope_name.OrNone()},
                                                {"signature", info.signature.OrNone()},
                                                {"decorators", info.decorators.OrNone()},
                                                {"arg_info_list", info.arg_info_list.OrNone()},
                                                {"return_hint", info.return_hint.OrNone()}};
  PyObject *name, *value;
  for (Py_ssize_t i = 0; changes.get() && PyDict_Next(changes.get(), &i, &name, &value);) {
    auto field = std::ranges::find(fields, py::ViewStr(name), [](auto& f) { return std::string_view(f.first); });
    if (field == std::end(fields))
      py::Raise(PyExc_TypeError, "_replace() got an unexpected keyword argument '%U'", name);
    field->second = value;
  }
  auto changed = py::New<CDefInfo>();
  changed->Init(fields[0].second, fields[1].second, fields[2].second, fields[3].second, fields[4].second,
                fields[5].second, Py_None);
  return changed;
}

void RegisterTypes(py::Module& m) {
  py::Class<CUnpackedClassInfo>(m, "CUnpackedClassInfo")
      .Open()
      .Init<&CUnpackedClassInfo::Init>({{"scope_name"}, {"decl_type_params"}, {"bases_text"}, {"decorators", Py_None}})
      .ReadOnly<&CUnpackedClassInfo::scope_name>("scope_name")
      .ReadOnly<&CUnpackedClassInfo::decl_type_params>("decl_type_params")
      .ReadOnly<&CUnpackedClassInfo::decorators>("decorators")
      .ReadOnly<&CUnpackedClassInfo::bases_text>("bases_text")
      .Pickled<&CUnpackedClassInfo::bases_text, &CUnpackedClassInfo::decl_type_params, &CUnpackedClassInfo::decorators,
               &CUnpackedClassInfo::scope_name>()
      .Compare<[](CUnpackedClassInfo& info, PyObject* other, int operation) -> py::Object {
        if (operation != Py_EQ && operation != Py_NE) return py::Object::Share(Py_NotImplemented);
        auto* other_info = py::NativeOrNull<CUnpackedClassInfo>(other);
        return py::ToPython((other_info && info == *other_info) == (operation == Py_EQ));
      }>()
      .Done();
  py::Class<CDefInfo>(m, "CDefInfo")
      .Open()
      .Init<&CDefInfo::Init>({{"prefix"},
                              {"scope_name"},
                              {"signature"},
                              {"decorators"},
                              {"arg_info_list", Py_None},
                              {"return_hint", Py_None},
                              {"decl_type_params", Py_None}})
      .Method<&CDefInfo::AreArgsParsed>("AreArgsParsed")
      .Method<&ReplaceInDefInfo>("_replace")
      .ReadOnly<&CDefInfo::prefix>("prefix")
      .ReadOnly<&CDefInfo::scope_name>("scope_name")
      .ReadOnly<&CDefInfo::signature>("signature")
      .ReadOnly<&CDefInfo::decorators>("decorators")
      .ReadOnly<&CDefInfo::arg_info_list>("arg_info_list")
      .ReadOnly<&CDefInfo::return_hint>("return_hint")
      .ReadOnly<&CDefInfo::decl_type_params>("decl_type_params")
      .Pickled<&CDefInfo::arg_info_list, &CDefInfo::decl_type_params, &CDefInfo::decorators, &CDefInfo::prefix,
               &CDefInfo::return_hint, &CDefInfo::scope_name, &CDefInfo::signature>()
      .Repr<&CDefInfo::Repr>()
      .Done();
  py::Class<CUnpackedDeclTypeParam>(m, "CUnpackedDeclTypeParam")
      .Init<&CUnpackedDeclTypeParam::Init>({{"name"}, {"prefix", Py_None}, {"expr", Py_None}, {"default", Py_None}})
      .Writable<&CUnpackedDeclTypeParam::name>("name")
      .Writable<&CUnpackedDeclTypeParam::prefix>("prefix")
      .Writable<&CUnpackedDeclTypeParam::expr>("expr")
      .Writable<&CUnpackedDeclTypeParam::default_value>("default")
      .Pickled<&CUnpackedDeclTypeParam::default_value, &CUnpackedDeclTypeParam::expr, &CUnpackedDeclTypeParam::name,
               &CUnpackedDeclTypeParam::prefix>()
      .Repr<&CUnpackedDeclTypeParam::Repr>()
      .Done();
  using Ops = _CPackedOps;
  constexpr Py_ssize_t to_end = PY_SSIZE_T_MAX;
  py::Class<Ops>(m, "_CPackedOps")
      .Method<[](Ops& ops, py::Bytes ibytes, Py_ssize_t start) {
        if (ibytes.IsNone() && start) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
        return ops.Kind(py::Convert<Record>::From(ibytes, "ibytes"), start);
      }>("Kind", {{"ibytes"}, {"start", 0}})
      .Method<&Ops::ImportBindsName>("ImportBindsName", {{"ibytes"}, {"name"}})
      .Method<&Ops::PackClassInfo>("PackClassInfo",
                                   {{"scope_name"}, {"decl_type_params"}, {"base_text"}, {"decorators", Py_None}})
      .Method<[](Ops& ops, py::Bytes ibytes) {
        if (ibytes.IsNone() && py::gAssertions) py::NoneHasNo("startswith");
        return ops.UnpackClassInfo(py::Convert<SizedRecord>::From(ibytes, "ibytes"));
      }>("UnpackClassInfo", {{"ibytes"}})
      .Method<&Ops::HasDecorator>("HasDecorator", {{"ibytes"}})
      .Method<&Ops::HasDecoratorNamed>("HasDecoratorNamed", {{"ibytes"}, {"name"}})
      .Method<&Ops::DecoratorNames>("DecoratorNames", {{"ibytes"}})
      .Method<&Ops::UnpackTypedLiteral>("UnpackTypedLiteral", {{"ibytes"}, {"end", to_end}})
      .Method<&Ops::PackTypeParameter>("PackTypeParameter", {{"prefix"}, {"expr"}, {"default"}})
      .Method<&Ops::UnpackTypeParameter>("UnpackTypeParameter", {{"packed"}})
      .Method<[](Ops& ops, py::Str text) { return ops._UnpackDeclTypeParams(text); }>("_UnpackDeclTypeParams",
                                                                                      {{"param_subscripts"}})
      .Method<[](Ops& ops, py::List params) { return ops._PackDeclTypeParams(params); }>("_PackDeclTypeParams",
                                                                                         {{"param_decl_defn_list"}})
      .Method<&Ops::PackTypeAlias>("PackTypeAlias", {{"name"}, {"param_defn_subscripts"}, {"definition"}})
      .Method<&Ops::UnpackTypeAlias>("UnpackTypeAlias", {{"packed"}, {"start", 0}, {"end", to_end}})
      .Method<&Ops::PackWithinExpr>("PackWithinExpr", {{"tok_i"}})
      .Method<&Ops::UnpackWithinExpr>("UnpackWithinExpr", {{"packed"}})
      .Method<&Ops::PackExpression>("PackExpression", {{"expr"}})
      .Method<&Ops::UnpackExpression>("UnpackExpression", {{"packed"}})
      .Method<&Ops::PackAugAssignment>("PackAugAssignment", {{"op"}, {"rhs"}})
      .Method<&Ops::UnpackAugAssignment>("UnpackAugAssignment", {{"ibytes"}, {"start", 0}, {"end", to_end}})
      .Method<&Ops::PackCalled>("PackCalled", {{"trailer"}, {"args_text"}})
      .Method<&Ops::UnpackCalled>("UnpackCalled", {{"ibytes"}})
      .Method<&Ops::PackDiscardCallResultStatement>("PackDiscardCallResultStatement", {{"stmt_text"}})
      .Method<&Ops::UnpackDiscardCallResultStatement>("UnpackDiscardCallResultStatement", {{"ibytes"}})
      .Method<&Ops::PackPlainEquiv>("PackPlainEquiv", {{"expr_text"}})
      .Method<&Ops::UnpackPlainEquiv>("UnpackPlainEquiv", {{"ibytes"}})
      .Method<&Ops::PackSetTrailers>("PackSetTrailers", {{"trailers_text"}, {"expr_text"}})
      .Method<&Ops::UnpackSetTrailers>("UnpackSetTrailers", {{"ibytes"}})
      .Method<&Ops::PackFromImport>("PackFromImport", {{"from_name"}, {"import_name"}})
      .Method<&Ops::UnpackFromImport>("UnpackFromImport", {{"ibytes"}})
      .Method<&Ops::UnpackFullImportName>("UnpackFullImportName", {{"ibytes"}})
      .Method<&Ops::PackSet>("PackSet", {{"logical_index"}})
      .Method<&Ops::UnpackSet>("UnpackSet", {{"ibytes"}})
      .Method<&Ops::FindNonSuffixEnd>("FindNonSuffixEnd", {{"ibytes"}})
      .Method<&Ops::FindLogicalIndexSuffixStart>("FindLogicalIndexSuffixStart", {{"ibytes"}})
      .Method<&Ops::GetLogicalIndex>("GetLogicalIndex", {{"ibytes"}, {"suffix_start", -2}})
      .Method<&Ops::StripLogicalIndexSuffix>("StripLogicalIndexSuffix", {{"ibytes"}})
      .Method<&Ops::AppendLogicalIndexBytesSuffix>("AppendLogicalIndexBytesSuffix", {{"ibytes"}, {"logical_i_bytes"}})
      .Method<&Ops::PackTypeHint>("PackTypeHint", {{"hint"}})
      .Method<&Ops::UnpackTypeHint>("UnpackTypeHint", {{"ibytes"}})
      .Method<&Ops::PackInferredTypeHint>("PackInferredTypeHint", {{"hint"}})
      .Method<&Ops::UnpackInferredTypeHint>("UnpackInferredTypeHint", {{"ibytes"}})
      .Method<&ReduceToType>("__reduce__")
      .Done();
}

}  // namespace

void RegisterRecords(py::Module& m) {
  RegisterTypes(m);

  m.Function<[](py::Buffer ibytes) {
    return KindOf({ibytes.data, size_t(ibytes.size)});
  }>("GetInfoBytesKind", {{"ibytes_ptr"}});
  m.Function<&IsKindOf<kFunctionKind, kMethodKind, kUnboundMethodKind>>("_ByteCodeIsDefKind", {{"kind"}});
  m.Function<&IsKindOf<kFunctionKind, kMethodKind, kUnboundMethodKind, kClassKind>>("_ByteCodeIsDefOrClassKind",
                                                                                    {{"kind"}});
  m.Add("IsDefKind", py::GetAttr(m.get(), py::Name<"_ByteCodeIsDefKind">()));
  m.Add("IsDefOrClassKind", py::GetAttr(m.get(), py::Name<"_ByteCodeIsDefOrClassKind">()));

  m.Function<[](py::Bytes a, py::Bytes b) { return JoinInfoBytes(a, b); }>("JoinInfoBytes", {{"ibytes1"}, {"ibytes2"}});
  m.Function<&InfoContains>("InfoContains", {{"ibytes"}, {"kinds"}});
  m.Function<&InfoContainsEquiv>("InfoContainsEquiv", {{"ibytes"}});
  m.Function<&InfoDefinesScope>("InfoDefinesScope", {{"ibytes"}});
  m.Function<&ScopeNameDefinedByInfo>("ScopeNameDefinedByInfo", {{"ibytes"}});
  m.Function<&GetLogicalIndexFromInfoBytes>("GetLogicalIndexFromInfoBytes", {{"ibytes"}});
  m.Function<&BuildInfoBytesForInfoList>("BuildInfoBytesForInfoList",
                                         {{"info_list"}, {"default_loc"}, {"default_scope_name"}});

  m.Function<&EncodeStringLiteral>("EncodeStringLiteral", {{"s"}});
  m.Function<&DecodeStringLiteral>("DecodeStringLiteral", {{"s"}});
  m.Function<&BuildLiteralInfo>("BuildLiteralInfo", {{"type_name"}, {"literal"}});
  m.Function<[](Py_ssize_t arg_i, PyObject* callable_name) { return BuildArgInfo(arg_i, AsUtf8(callable_name)); }>(
      "BuildArgInfo", {{"arg_i"}, {"callable_name"}});
  m.Function<&UnpackArgInfo>("UnpackArgInfo", {{"ibytes"}});
  m.Function<&BuildDecoratorInfo>("BuildDecoratorInfo", {{"index"}, {"code"}});
  m.Function<&BuildConditionalInfo>("BuildConditionalInfo", {{"cond"}, {"info"}});
  m.Function<&BuildTypingExprForInferredTypeHint>("BuildTypingExprForInferredTypeHint", {{"name"}});
  m.Function<&UnpackTypingExprFromInferredTypeHint>("UnpackTypingExprFromInferredTypeHint", {{"info"}});

  m.Function<&BuildDefInfoStr>(
      "BuildDefInfoStr",
      {{"prefix"}, {"scope_name"}, {"decl_type_params"}, {"decl_args"}, {"return_hint"}, {"decorator_names"}});
  m.Function<[](py::Bytes info, bool parse_args, bool from_typeshed_pyi, bool is_builtins) {
    return UnpackDefInfoStr(info, parse_args, from_typeshed_pyi, is_builtins);
  }>("UnpackDefInfoStr", {{"info"}, {"parse_args", false}, {"from_typeshed_pyi", false}, {"is_builtins", false}});
  m.Function<&_TextArgInfoListForSignature>("_TextArgInfoListForSignature",
                                            {{"signature"}, {"from_pyi_file"}, {"all_pos_only_args", false}});
  m.Function<&_TypeHintStrFromDefBytes>("_TypeHintStrFromDefBytes", {{"b"}, {"start_pos"}, {"end_pos"}});
}
