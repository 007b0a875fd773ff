// Declared type parameters and type aliases.
//
//     :Pint=str                 the parameter of class C[T: int = str], stored under T
//     [T: int=str,*Ts]          the list that the records of classes, functions and aliases hold
//     :EPair[T]=tuple[T, T]     type Pair[T] = tuple[T, T]
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"
#include "pysource/text/octetstream/octetstream.hpp"

void CUnpackedDeclTypeParam::Init(PyObject* name, PyObject* prefix, PyObject* expr, PyObject* default_value) {
  auto str = [](PyObject* o) { return py::Convert<py::Own<py::Str>>::From(o, nullptr); };
  this->name = str(name), this->prefix = str(prefix), this->expr = str(expr), this->default_value = str(default_value);
}

py::Object CUnpackedDeclTypeParam::Repr() const {
  py::Object text = py::Object::Take(PyUnicode_FromFormat("CUnpackedDeclTypeParam(%R", name.OrNone()));
  auto add = [&](const char* field, const py::Object& value) {
    if (value) text = py::Object::Take(PyUnicode_FromFormat("%U, %s=%R", text.get(), field, value.get()));
  };
  add("prefix", prefix), add("expr", expr), add("default", default_value);
  return py::Object::Take(PyUnicode_FromFormat("%U)", text.get()));
}

py::Object _CPackedOps::PackTypeParameter(TextArgument prefix, TextArgument expr, TextArgument default_value) const {
  py::Assert(prefix.IsNone() || prefix.text == "*" || prefix.text == "**");
  if (prefix.IsNone() && expr.IsNone() && default_value.IsNone()) return py::Object::Share(kTypeParameterPrefix.get());
  bool more = !expr.IsNone() || !default_value.IsNone();
  return Utf8Concat({kTypeParameterPrefix, prefix, !prefix.IsNone() && more ? " " : "", expr,
                     default_value.IsNone() ? "" : "=", default_value});
}

static py::Object StrOrNone(std::string_view text) { return text.empty() ? py::Object() : py::MakeStr(text); }

py::Ref<CUnpackedDeclTypeParam> _CPackedOps::UnpackTypeParameter(Record packed) const {
  if (KindOf(packed) != kTypeParameterKind) RefuseRecord("Not a type parameter: packed=", packed);
  std::string_view text = packed.substr(kPrefixLen);
  if (text.empty()) return py::New<CUnpackedDeclTypeParam>();
  // What follows the name's "*" is set off by a blank; a bound can hold blanks of its own.
  std::string_view prefix = text.substr(0, text.find(' '));
  if (prefix == "*" || prefix == "**") {
    if (prefix == text) return py::New<CUnpackedDeclTypeParam>(nullptr, py::MakeStr(prefix), nullptr, nullptr);
    text.remove_prefix(prefix.size() + 1);
  } else prefix = "";
  Py_ssize_t equals = FindNonNested(text, "=");
  if (equals < 0) return py::New<CUnpackedDeclTypeParam>(nullptr, StrOrNone(prefix), py::MakeStr(text), nullptr);
  return py::New<CUnpackedDeclTypeParam>(nullptr, StrOrNone(prefix), StrOrNone(text.substr(0, equals)),
                                         StrOrNone(text.substr(equals + 1)));
}

py::Object _CPackedOps::_UnpackDeclTypeParams(PyObject* param_subscripts) const {
  py::Object params = py::MakeList();
  for (const py::Object& item : py::Each(ParseDefSubscripts(param_subscripts).OrNone())) {
    const CArgTextInfo& arg = *py::Native<CArgTextInfo>(item.get());
    py::Append(params.get(), py::New<CUnpackedDeclTypeParam>(arg.name, arg.prefix, arg.type_hint, arg.value).get());
  }
  return params;
}

py::Object _CPackedOps::_PackDeclTypeParams(PyObject* param_decl_defn_list) const {
  CWritableOctetStream out;
  const char* between = "[";
  for (const py::Object& item : py::Each(param_decl_defn_list)) {
    if (item.IsNone()) py::NoneHasNo("prefix");
    const auto& param = *py::Convert<CUnpackedDeclTypeParam*>::From(item.get(), nullptr);
    if (!param.name) py::Raise(PyExc_TypeError, "a declared type parameter has a name");
    out.Write(between);
    if (param.prefix) out.WriteStr(param.prefix.get());
    out.WriteStr(param.name.get());
    if (param.expr) out.Write(": "), out.WriteStr(param.expr.get());
    if (param.default_value) out.Write("="), out.WriteStr(param.default_value.get());
    between = ",";
  }
  if (*between == '[') out.Write("[");
  out.Write("]");
  return out.ToBytes();
}

py::Object _CPackedOps::PackTypeAlias(TextArgument name, PyObject* param_defn_subscripts,
                                      TextArgument definition) const {
  py::Object params = PyUnicode_Check(param_defn_subscripts)
                          ? py::Object::Share(param_defn_subscripts)
                          : _PackDeclTypeParams(py::Convert<py::List>::From(param_defn_subscripts, nullptr));
  return Utf8Concat({kGenericTypeAliasPrefix, name, params, "=", definition});
}

py::Object _CPackedOps::UnpackTypeAlias(Record packed, Py_ssize_t start, Py_ssize_t end) const {
  if (KindOf(packed) != kGenericTypeAliasKind) RefuseRecord("Not a type alias: packed=", packed);
  Py_ssize_t size = packed.size();
  start = AdjustPosArg(start, size);
  if (end > size) end = FindNonSuffixEnd(packed);
  std::string_view record = packed.substr(start, std::max<Py_ssize_t>(end - start, 0));
  Py_ssize_t equals = KindOf(record) == kGenericTypeAliasKind ? FindNonNested(record, "=", kPrefixLen) : -1;
  if (equals < 0) return py::MakeTuple(py::Object(), py::Object(), py::MakeStr(""));
  std::string_view name = record.substr(kPrefixLen, equals - kPrefixLen);
  py::Object params;
  if (Py_ssize_t bracket = FindLastNonNested(name, "["); bracket >= 0) {
    params = _UnpackDeclTypeParams(py::MakeStr(name.substr(bracket)).get());
    name = name.substr(0, bracket);
  }
  return py::MakeTuple(py::MakeStr(name), std::move(params), py::MakeStr(record.substr(equals + 1)));
}
