// Packed records as Python sees them.
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"

namespace {

// ---- functions for Python alone

// A kind as the integer that indexing a bytes object gives.
template <char... kinds>
bool IsKindOf(PyObject* kind) {
  // Compares by Python equality, so the bytes object b"f" is simply unequal to the integer 102 and
  // gives false without an error.
  return (py::Equal(kind, py::ToPython(Py_ssize_t(kinds)).get()) || ...);
}

// Of a prefix or any of several, in whatever Python can search.
bool Contains(PyObject* ibytes, PyObject* kinds) {
  // Two bytes objects are searched natively. Other containers, and other kinds of item, go through
  // Python's "in", whose -1 for an exception has to be checked before the result is read as a
  // truth value.
  auto contains = [&](PyObject* kind) {
    if (PyBytes_CheckExact(ibytes) && PyBytes_Check(kind)) [[likely]]
      return InfoContains(py::ViewBytes(ibytes), py::ViewBytes(kind));
    return py::Check(PySequence_Contains(ibytes, kind)) > 0;
  };
  // Bytes are one prefix and must not be iterated, which would give integers. An empty collection
  // of kinds gives false.
  if (PyBytes_Check(kinds)) return contains(kinds);
  for (const py::Object& kind : py::Each(kinds))
    if (contains(kind.get())) return true;
  return false;
}

// One of the four markers anywhere in the text is enough to make this false, even if other records
// stand beside it.
bool InfoContainsEquiv(PyObject* ibytes) {
  for (const SharedText* marker : {&kSetPrefix, &kGetPrefix, &kNonlocalPrefix, &kWithinExprPrefix})
    if (Contains(ibytes, marker->get())) return false;
  return true;
}

// What answers say, as a list of records for another place. Anything with these attributes is an answer.
InfoBytes BuildInfoBytesForInfoList(std::vector<py::Object> info_list, Location default_loc,
                                    Unchecked<ScopeName> default_scope_name) {
  // Collects the records with ";" between them, so two answers give "R;S" and an empty list gives
  // empty text.
  std::string list;
  for (const py::Object& info : info_list) {
    auto loc = py::Attr<"loc", Location>(info);
    auto scope_name = py::Attr<"scope_name", ScopeName>(info);
    // The place is written only where it differs from the default, since the reader assumes the
    // default when none is given.
    InfoBytes record =
        PrefixWithLocationAndScope(py::Attr<"ibytes", InfoBytes>(info), loc == default_loc ? nullptr : loc,
                                   scope_name == default_scope_name ? nullptr : scope_name);
    // The condition is added after the place, so it wraps the record together with its location
    // and scope.
    py::Object conditional = py::Attr<"conditional">(info);
    if (!conditional.IsNone()) record = BuildConditionalInfo(py::As<RequiredText>(conditional), record);
    // A single record is returned as it is, without the detour through the list.
    if (info_list.size() == 1) return record;
    // The address tells whether this is the first item, which gets no separator.
    list.append(&info == info_list.data() ? "" : ";").append(record.view());
  }
  return InfoBytes(list);
}

// ---- texts as Python gives them

InfoBytes Utf8Of(PyObject* text, const char* attribute) {
  // None has no text and ends in the error for a missing attribute. The caller names the
  // attribute, so that the message fits the function that was called.
  InfoBytes utf8(AsUtf8(text));
  if (!utf8) py::NoneHasNo(attribute);
  return utf8;
}

// Holds the strings together with views of them. The views point into kept, so they may be used
// only as long as the Names object lives. The member order matters too: kept is filled before the
// constructor body takes the views.
struct Names {
  std::vector<String> kept;
  TextPieces views;
  explicit Names(PyObject* names) : kept(py::As<std::vector<String>>(names)) {
    for (const String& name : kept) views.push_back(py::As<StrArgument>(name));
  }
};

// ---- unpacked definitions

void InitDefInfo(CDefInfo& info, PyObject* prefix, PyObject* scope_name, PyObject* signature, PyObject* decorators,
                 PyObject* arg_info_list, PyObject* return_hint, PyObject* decl_type_params) {
  // Fills a definition from Python values, both for the constructor and for _replace. Prefix and
  // decorators are stored as the very objects given, without a conversion, while the other fields
  // are converted here.
  info.prefix = py::Object::Share(prefix);
  info.scope_name = py::As<ScopeName>(scope_name);
  info.signature = py::As<Unchecked<String>>(signature);
  info.decorators = py::Object::Share(decorators);
  // None stays distinct from an empty tuple: it leaves the field null. Any other iterable is
  // turned into a tuple, so later changes to a list that was passed in don't reach the definition.
  info.arg_info_list = decltype(info.arg_info_list)(
      arg_info_list == Py_None ? nullptr : py::Object::Take(PySequence_Tuple(arg_info_list)));
  info.return_hint = py::As<Unchecked<String>>(return_hint);
  info.decl_type_params = py::As<DeclTypeParams>(decl_type_params);
}

// Fields that are null are shown as None, because %R needs an object.
py::Object DefInfoRepr(CDefInfo& info) {
  return py::Format(
      "CDefInfo(prefix=%R, scope_name=%R, signature=%R, decorators=%R, arg_info_list=%R, return_hint=%R, "
      "decl_type_params=%R)",
      info.prefix.OrNone(), info.scope_name.OrNone(), info.signature.OrNone(), info.decorators.OrNone(),
      info.arg_info_list.OrNone(), info.return_hint.OrNone(), info.decl_type_params.OrNone());
}

// The parameters stand in the order of the Init list in RegisterTypes, where only decorators may
// be left out.
void InitClassInfo(CUnpackedClassInfo& info, PyObject* scope_name, PyObject* decl_type_params, PyObject* bases_text,
                   PyObject* decorators) {
  info.scope_name = py::As<ScopeName>(scope_name);
  info.decl_type_params = py::As<DeclTypeParams>(decl_type_params);
  info.bases_text = py::As<String>(bases_text);
  info.decorators = py::As<py::ListOf<String>>(decorators);
}

void InitTypeParam(CUnpackedDeclTypeParam& param, PyObject* name, PyObject* prefix, PyObject* expr,
                   PyObject* default_value) {
  // All four values are converted before any is assigned, so a failing conversion leaves param as
  // it was. The order in the braces has to be that of the members.
  param = {py::As<String>(name), py::As<String>(prefix), py::As<String>(expr), py::As<String>(default_value)};
}

// Shows the name by position and the others by keyword, but only those that are set, as in
// CUnpackedDeclTypeParam('T', expr='int').
py::Object TypeParamRepr(CUnpackedDeclTypeParam& param) {
  py::Object text = py::Format("CUnpackedDeclTypeParam(%R", param.name.OrNone());
  auto add = [&](const char* field, const String& value) {
    // Each step formats the text so far into a new, longer one, so the order of the calls below is
    // the order of the output.
    if (value) text = py::Format("%U, %s=%R", text.get(), field, value.get());
  };
  add("prefix", param.prefix), add("expr", param.expr), add("default", param.default_value);
  return py::Format("%U)", text.get());
}

// A copy with other values for the fields given. It has no type parameters.
py::Ref<CDefInfo> ReplaceInDefInfo(CDefInfo& info, py::Keywords changes) {
  // Starts from the present values and overwrites those that are given. The pointers are borrowed
  // from info and from changes, which both outlive the call of InitDefInfo. The order has to be
  // that of InitDefInfo's parameters, because the values are passed on by index.
  std::pair<const char*, PyObject*> fields[] = {{"prefix", info.prefix.OrNone()},
                                                {"scope_name", info.scope_name.OrNone()},
                                                {"signature", info.signature.OrNone()},
                                                {"decorators", info.decorators.OrNone()},
                                                {"arg_info_list", info.arg_info_list.OrNone()},
                                                {"return_hint", info.return_hint.OrNone()}};
  PyObject *name, *value;
  // The dictionary may be null when no keywords were given. PyDict_Next also lends its references,
  // and nothing in the loop changes the dictionary.
  for (Py_ssize_t i = 0; changes.get() && PyDict_Next(changes.get(), &i, &name, &value);) {
    auto field = std::ranges::find(fields, py::ViewStr(name), [](auto& f) { return std::string_view(f.first); });
    // Since decl_type_params is not among the fields, passing it ends here as well.
    if (field == std::end(fields))
      py::Raise(PyExc_TypeError, "_replace() got an unexpected keyword argument '%U'", name);
    field->second = value;
  }
  auto changed = py::New<CDefInfo>();
  // Going through InitDefInfo gives new values the same conversions as in the constructor; a list
  // for arg_info_list becomes a tuple here too.
  InitDefInfo(*changed, fields[0].second, fields[1].second, fields[2].second, fields[3].second, fields[4].second,
              fields[5].second, Py_None);
  return changed;
}

// Stands between Python and _PackDeclTypeParams to turn missing parameters into the error for
// iterating None.
InfoBytes PackTypeParams(_CPackedOps& ops, DeclTypeParams params) {
  if (!params) py::NoneIsNotIterable();
  return ops._PackDeclTypeParams(params);
}

// Declares the record classes and the packing operations to Python. The names in braces are the
// argument names Python callers may use, in the order of the C++ parameters, and a second value
// there is the default. Renaming one breaks callers that pass it by keyword.
void RegisterTypes(py::Module& m) {
  // The fields are read-only from Python, so a value that has been compared doesn't change through
  // assignment afterwards.
  py::Class<CUnpackedClassInfo>(m, "CUnpackedClassInfo")
      .Open()
      .Init<&InitClassInfo>({{"scope_name"}, {"decl_type_params"}, {"bases_text"}, {"decorators", Py_None}})
      .ReadOnly<&CUnpackedClassInfo::scope_name>("scope_name")
      .ReadOnly<&CUnpackedClassInfo::decl_type_params>("decl_type_params")
      .ReadOnly<&CUnpackedClassInfo::decorators>("decorators")
      .ReadOnly<&CUnpackedClassInfo::bases_text>("bases_text")
      .Pickled<&CUnpackedClassInfo::bases_text, &CUnpackedClassInfo::decl_type_params, &CUnpackedClassInfo::decorators,
               &CUnpackedClassInfo::scope_name>()
      .Compare<[](CUnpackedClassInfo& info, PyObject* other, int operation) -> py::Object {
        // For an ordering such as < this lets Python try the other operand and then raise its
        // TypeError.
        if (operation != Py_EQ && operation != Py_NE) return py::Object::Share(Py_NotImplemented);
        auto* other_info = py::NativeOrNull<CUnpackedClassInfo>(other);
        // An object of another class counts as unequal. For != with such an object both sides are
        // false, so the comparison of the two gives true.
        return py::ToPython((other_info && info == *other_info) == (operation == Py_EQ));
      }>()
      .Done();
  // Only the first four values are required. The last three default to None, so a definition can
  // be made before its arguments are parsed.
  py::Class<CDefInfo>(m, "CDefInfo")
      .Open()
      .Init<&InitDefInfo>({{"prefix"},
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
      .Repr<&DefInfoRepr>()
      .Done();
  // Unlike the two classes above, its fields can be assigned from Python.
  py::Class<CUnpackedDeclTypeParam>(m, "CUnpackedDeclTypeParam")
      .Init<&InitTypeParam>({{"name"}, {"prefix", Py_None}, {"expr", Py_None}, {"default", Py_None}})
      .Writable<&CUnpackedDeclTypeParam::name>("name")
      .Writable<&CUnpackedDeclTypeParam::prefix>("prefix")
      .Writable<&CUnpackedDeclTypeParam::expr>("expr")
      .Writable<&CUnpackedDeclTypeParam::default_value>("default")
      .Pickled<&CUnpackedDeclTypeParam::default_value, &CUnpackedDeclTypeParam::expr, &CUnpackedDeclTypeParam::name,
               &CUnpackedDeclTypeParam::prefix>()
      .Repr<&TypeParamRepr>()
      .Done();
  using Ops = _CPackedOps;
  // The default for an end position that isn't given: larger than any text, it stands for the
  // text's own end.
  constexpr Py_ssize_t to_end = PY_SSIZE_T_MAX;
  py::Class<Ops>(m, "_CPackedOps")
      .Method<[](Ops& ops, py::Bytes ibytes, Py_ssize_t start) {
        // Only a start other than 0 is refused here, with the message Python has for subscripting
        // None. None with start 0 goes on to the conversion.
        if (ibytes.IsNone() && start) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
        return ops.Kind(py::Convert<Record>::From(ibytes, "ibytes"), start);
      }>("Kind", {{"ibytes"}, {"start", 0}})
      .Method<&Ops::ImportBindsName>("ImportBindsName", {{"ibytes"}, {"name"}})
      .Method<[](Ops& ops, PyObject* scope_name, PyObject* type_params, TextArgument bases, PyObject* decorators) {
        // No decorators may be given as None, which becomes an empty tuple. The temporary Names
        // lives until PackClassInfo has returned, and so do the views passed to it.
        return ops.PackClassInfo(py::As<StrArgument>(scope_name), py::As<String>(type_params), bases.text,
                                 Names(decorators == Py_None ? py::MakeTuple().get() : decorators).views);
      }>("PackClassInfo", {{"scope_name"}, {"decl_type_params"}, {"base_text"}, {"decorators", Py_None}})
      .Method<[](Ops& ops, py::Bytes ibytes) {
        // None is refused at this point only when assertions are on; otherwise the conversion in
        // the next step has to deal with it.
        if (ibytes.IsNone() && py::gAssertions) py::NoneHasNo("startswith");
        return ops.UnpackClassInfo(py::Convert<SizedRecord>::From(ibytes, "ibytes"));
      }>("UnpackClassInfo", {{"ibytes"}})
      .Method<&Ops::HasDecorator>("HasDecorator", {{"ibytes"}})
      .Method<&Ops::HasDecoratorNamed>("HasDecoratorNamed", {{"ibytes"}, {"name"}})
      .Method<&Ops::DecoratorNames>("DecoratorNames", {{"ibytes"}})
      .Method<&Ops::UnpackTypedLiteral>("UnpackTypedLiteral", {{"ibytes"}, {"end", to_end}})
      .Method<&Ops::PackTypeParameter>("PackTypeParameter", {{"prefix"}, {"expr"}, {"default"}})
      .Method<&Ops::UnpackTypeParameter>("UnpackTypeParameter", {{"packed"}})
      .Method<&Ops::_UnpackDeclTypeParams>("_UnpackDeclTypeParams", {{"param_subscripts"}})
      .Method<&PackTypeParams>("_PackDeclTypeParams", {{"param_decl_defn_list"}})
      .Method<[](Ops& ops, TextArgument name, PyObject* params, TextArgument definition) {
        // A str is taken as subscripts that are packed already and goes in unchanged. Anything
        // else is read as a list of parameters and packed first.
        return ops.PackTypeAlias(name,
                                 PyUnicode_Check(params) ? InfoBytes(py::ViewStr(params))
                                                         : PackTypeParams(ops, py::As<DeclTypeParams>(params)),
                                 definition);
      }>("PackTypeAlias", {{"name"}, {"param_defn_subscripts"}, {"definition"}})
      .Method<[](Ops& ops, Record packed, Py_ssize_t start, Py_ssize_t end) {
        // Python gets the three parts as a plain tuple, in the order name, parameters, definition.
        auto [name, params, definition] = ops.UnpackTypeAlias(packed, start, end);
        return std::tuple(name, params, definition);
      }>("UnpackTypeAlias", {{"packed"}, {"start", 0}, {"end", to_end}})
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
      .Method<[](Ops& ops, PyObject* text) { return ops.PackPlainEquiv(InfoBytes(AsUtf8(text))); }>("PackPlainEquiv",
                                                                                                    {{"expr_text"}})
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
      .Method<[](Ops& ops, InfoBytes ibytes) { return py::Length(ibytes.get()), ops.StripLogicalIndexSuffix(ibytes); }>(
          "StripLogicalIndexSuffix", {{"ibytes"}})
      .Method<&Ops::AppendLogicalIndexBytesSuffix>("AppendLogicalIndexBytesSuffix", {{"ibytes"}, {"logical_i_bytes"}})
      .Method<&Ops::PackTypeHint>("PackTypeHint", {{"hint"}})
      .Method<&Ops::UnpackTypeHint>("UnpackTypeHint", {{"ibytes"}})
      .Method<&Ops::PackInferredTypeHint>("PackInferredTypeHint", {{"hint"}})
      .Method<&Ops::UnpackInferredTypeHint>("UnpackInferredTypeHint", {{"ibytes"}})
      .Method<&ReduceToType>("__reduce__")
      .Done();
}

}  // namespace

// Registers the types first and then the free functions. Most lambdas here only adapt arguments:
// they turn Python objects into the texts the C++ functions take, and raise for None the error
// that Python code would have met. The functions behind them don't have to know about Python's
// None.
void RegisterRecords(py::Module& m) {
  RegisterTypes(m);

  // Takes anything with the buffer protocol, and reads the kind in place without copying the
  // bytes.
  m.Function<[](py::Buffer ibytes) {
    return KindOf({ibytes.data, size_t(ibytes.size)});
  }>("GetInfoBytesKind", {{"ibytes_ptr"}});
  m.Function<&IsKindOf<kFunctionKind, kMethodKind, kUnboundMethodKind>>("_ByteCodeIsDefKind", {{"kind"}});
  m.Function<&IsKindOf<kFunctionKind, kMethodKind, kUnboundMethodKind, kClassKind>>("_ByteCodeIsDefOrClassKind",
                                                                                    {{"kind"}});
  // Both names stand for the same function object, so there is only one implementation to keep
  // right. The same goes for the next line.
  m.Add("IsDefKind", py::GetAttr(m.get(), py::Name<"_ByteCodeIsDefKind">()));
  m.Add("IsDefOrClassKind", py::GetAttr(m.get(), py::Name<"_ByteCodeIsDefOrClassKind">()));

  m.Exported<[](InfoBytes a, InfoBytes b) {
    // With nothing in front, b is returned as the same object.
    if (py::Length(a.get()) == 0) return b;
    // The length is thrown away. It is asked for only because an object without one, such as None,
    // raises here and doesn't reach JoinInfoBytes.
    return py::Length(b.get()), JoinInfoBytes(a, b);
  }>("JoinInfoBytes", {{"ibytes1"}, {"ibytes2"}});
  m.Exported<&Contains, -2>("InfoContains", {{"ibytes"}, {"kinds"}});
  m.Function<&InfoContainsEquiv>("InfoContainsEquiv", {{"ibytes"}});
  // Accepts any buffer and passes its whole range.
  m.Exported<[](PyObject* ibytes) { return InfoDefinesScope(Within(py::As<py::Buffer>(ibytes), 0, PY_SSIZE_T_MAX)); },
             -2>("InfoDefinesScope", {{"ibytes"}});
  m.Exported<&ScopeNameDefinedByInfo>("ScopeNameDefinedByInfo", {{"ibytes"}});
  // The index is looked for in UTF-8 text, and None ends in the error for a missing startswith.
  m.Function<[](py::Bytes ibytes) { return GetLogicalIndexFromInfoBytes(Utf8Of(ibytes, "startswith")); }>(
      "GetLogicalIndexFromInfoBytes", {{"ibytes"}});
  m.Function<&BuildInfoBytesForInfoList>("BuildInfoBytesForInfoList",
                                         {{"info_list"}, {"default_loc"}, {"default_scope_name"}});

  // Here the attribute is replace, so None fails under that name in both directions of the
  // encoding.
  m.Exported<[](PyObject* s) { return EncodeStringLiteral(Utf8Of(s, "replace")); }>("EncodeStringLiteral", {{"s"}});
  m.Exported<[](PyObject* s) {
    InfoBytes encoded = Utf8Of(s, "replace");
    std::string text = DecodeStringLiteral(encoded);
    // If decoding changed nothing, the caller gets its own object back and no new one is made.
    // Otherwise the result has the type of the argument: bytes for bytes, and str for str.
    return encoded == text ? py::Object::Share(s) : PyBytes_Check(s) ? py::MakeBytes(text) : py::MakeStr(text);
  }>("DecodeStringLiteral", {{"s"}});
  m.Exported<&Reading<&BuildLiteralInfo, Given<"endswith">, TextArgument>>("BuildLiteralInfo",
                                                                           {{"type_name"}, {"literal"}});
  // Uses AsUtf8 directly and not Utf8Of, so a callable name of None is not refused at this point.
  m.Exported<[](Py_ssize_t arg_i, PyObject* callable_name) { return BuildArgInfo(arg_i, AsUtf8(callable_name)); }>(
      "BuildArgInfo", {{"arg_i"}, {"callable_name"}});
  m.Function<[](AnyText ibytes) {
    auto [index, callable_name] = UnpackArgInfo(ibytes);
    // The name is handed out as a str, whatever type of text ibytes was.
    return std::pair(index, callable_name.ToStr());
  }>("UnpackArgInfo", {{"ibytes"}});
  m.Exported<&BuildDecoratorInfo>("BuildDecoratorInfo", {{"index"}, {"code"}});
  m.Function<&BuildConditionalInfo>("BuildConditionalInfo", {{"cond"}, {"info"}});
  m.Function<&BuildTypingExprForInferredTypeHint>("BuildTypingExprForInferredTypeHint", {{"name"}});
  // In contrast to UnpackArgInfo, the expression comes back as bytes.
  m.Function<[](Record info) { return UnpackTypingExprFromInferredTypeHint(info).ToBytes(); }>(
      "UnpackTypingExprFromInferredTypeHint", {{"info"}});

  m.Function<[](Record prefix, StrArgument scope_name, String type_params, StrArgument args, String return_hint,
                PyObject* decorators) {
    // The length is asked for first, and the comma fixes that order: None raises here, whereas
    // PackClassInfo reads None as no decorators. The temporary Names keeps the views valid until
    // BuildDefInfoStr has returned.
    return py::Length(decorators),
           BuildDefInfoStr(prefix, scope_name, type_params, args, return_hint, Names(decorators).views);
  }>("BuildDefInfoStr",
     {{"prefix"}, {"scope_name"}, {"decl_type_params"}, {"decl_args"}, {"return_hint"}, {"decorator_names"}});
  m.Exported<[](py::Bytes info, bool parse_args, bool from_typeshed_pyi, bool is_builtins) {
    // None is refused before any unpacking starts. The three flags are passed on as they are, and
    // all are off unless the caller sets them.
    return UnpackDefInfoStr(Utf8Of(info, "startswith"), parse_args, from_typeshed_pyi, is_builtins);
  }>("UnpackDefInfoStr", {{"info"}, {"parse_args", false}, {"from_typeshed_pyi", false}, {"is_builtins", false}});
  m.Function<&_TextArgInfoListForSignature>("_TextArgInfoListForSignature",
                                            {{"signature"}, {"from_pyi_file"}, {"all_pos_only_args", false}});
  m.Function<[](SizedRecord b, Py_ssize_t start, Py_ssize_t end) {
    // The size is cast because positions are signed. Start and end count bytes of b, not
    // characters, so positions taken from a decoded str fit only as long as the text in front is
    // ASCII.
    return _TypeHintStrFromDefBytes(Within({b.data(), Py_ssize_t(b.size())}, start, end));
  }>("_TypeHintStrFromDefBytes", {{"b"}, {"start_pos"}, {"end_pos"}});
}
