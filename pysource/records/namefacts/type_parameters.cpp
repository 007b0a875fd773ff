// Declared type parameters and type aliases.
//
//     :Pint=str                 the parameter of class C[T: int = str], stored under T
//     [T: int=str,*Ts]          the list that the records of classes, functions and aliases hold
//     :EPair[T]=tuple[T, T]     type Pair[T] = tuple[T, T]
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"
#include "pysource/text/octetstream/octetstream.hpp"

// An absent default leaves out the "=", but an empty one still writes it. The blank after the
// stars is written only when something follows, and UnpackTypeParameter relies on it to tell the
// prefix from the expression.
InfoBytes _CPackedOps::PackTypeParameter(TextArgument prefix, TextArgument expr, TextArgument default_value) const {
  py::Assert(prefix.IsNone() || prefix.text == "*" || prefix.text == "**");
  if (prefix.IsNone() && expr.IsNone() && default_value.IsNone())
    return InfoBytes(py::Object::Share(kTypeParameterPrefix.get()));
  bool more = !expr.IsNone() || !default_value.IsNone();
  return Utf8Concat({kTypeParameterPrefix, prefix, !prefix.IsNone() && more ? " " : "", expr,
                     default_value.IsNone() ? "" : "=", default_value});
}

static String StrOrNone(std::string_view text) { return text.empty() ? String() : String(text); }

// Takes apart what PackTypeParameter wrote. The record doesn't hold the parameter's name, so the
// name is null in every result.
py::Ref<CUnpackedDeclTypeParam> _CPackedOps::UnpackTypeParameter(Record packed) const {
  if (KindOf(packed) != kTypeParameterKind) RefuseRecord("Not a type parameter: packed=", packed);
  std::string_view text = packed.substr(kPrefixLen);
  if (text.empty()) return py::New<CUnpackedDeclTypeParam>();
  // What follows the name's "*" is set off by a blank; a bound can hold blanks of its own.
  std::string_view prefix = text.substr(0, text.find(' '));
  if (prefix == "*" || prefix == "**") {
    // Stars with nothing behind them: there is neither an expression nor a default.
    if (prefix == text) return py::New<CUnpackedDeclTypeParam>(nullptr, String(prefix), nullptr, nullptr);
    text.remove_prefix(prefix.size() + 1);
  } else prefix = "";
  // Only an "=" outside brackets sets off the default. "int=str" gives "int" and "str", while
  // "=str" has no expression.
  Py_ssize_t equals = FindNonNested(text, "=");
  if (equals < 0) return py::New<CUnpackedDeclTypeParam>(nullptr, StrOrNone(prefix), String(text), nullptr);
  return py::New<CUnpackedDeclTypeParam>(nullptr, StrOrNone(prefix), StrOrNone(text.substr(0, equals)),
                                         StrOrNone(text.substr(equals + 1)));
}

// Reads the list as if it were parameters of a function: the type hint is the bound and the value
// is the default. _PackDeclTypeParams writes the same form.
DeclTypeParams _CPackedOps::_UnpackDeclTypeParams(const StringArg& param_subscripts) const {
  auto params = DeclTypeParams::New();
  for (py::Ref<CArgTextInfo> item : ParseDefSubscripts(param_subscripts)) {
    const CArgTextInfo& arg = item.For("name");
    params.Append(py::New<CUnpackedDeclTypeParam>(arg.name, arg.prefix, arg.type_hint, arg.value));
  }
  return params;
}

InfoBytes _CPackedOps::_PackDeclTypeParams(const DeclTypeParams& param_decl_defn_list) const {
  CWritableOctetStream out;
  // Serves as separator and as a sign of whether anything was written: it is "[" until the first
  // parameter is out, then ",". T with int and str, then *Ts, comes out as "[T: int=str,*Ts]".
  const char* between = "[";
  for (py::Ref<CUnpackedDeclTypeParam> item : param_decl_defn_list) {
    const CUnpackedDeclTypeParam& param = item.For("prefix");
    if (!param.name) py::Raise(PyExc_TypeError, "a declared type parameter has a name");
    out.Write(between);
    if (param.prefix) out.WriteStr(param.prefix.get());
    out.WriteStr(param.name.get());
    if (param.expr) out.Write(": "), out.WriteStr(param.expr.get());
    if (param.default_value) out.Write("="), out.WriteStr(param.default_value.get());
    between = ",";
  }
  // No parameter has written the opening bracket, so an empty list becomes "[]".
  if (*between == '[') out.Write("[");
  out.Write("]");
  return InfoBytes(out.View());
}

// The subscripts bring their own brackets and follow the name directly. Empty ones leave just the
// name before the "=".
InfoBytes _CPackedOps::PackTypeAlias(TextArgument name, std::string_view param_defn_subscripts,
                                     TextArgument definition) const {
  return Utf8Concat({kGenericTypeAliasPrefix, name, param_defn_subscripts, "=", definition});
}

UnpackedTypeAlias _CPackedOps::UnpackTypeAlias(Record packed, Py_ssize_t start, Py_ssize_t end) const {
  // The kind is checked on the whole record, before start and end narrow it.
  if (KindOf(packed) != kGenericTypeAliasKind) RefuseRecord("Not a type alias: packed=", packed);
  Py_ssize_t size = packed.size();
  start = AdjustPosArg(start, size);
  // An end beyond the record, such as a very large default, stops where the record's suffixes
  // begin. An end within it is taken as given.
  if (end > size) end = FindNonSuffixEnd(packed);
  std::string_view record = packed.substr(start, std::max<Py_ssize_t>(end - start, 0));
  // A range that doesn't begin at the alias's own prefix, or has no "=" outside brackets, gives
  // empty results and no error. The "=" of a default in "[T=int]" is nested and doesn't count.
  Py_ssize_t equals = KindOf(record) == kGenericTypeAliasKind ? FindNonNested(record, "=", kPrefixLen) : -1;
  if (equals < 0) return {{}, {}, ""};
  std::string_view name = record.substr(kPrefixLen, equals - kPrefixLen);
  DeclTypeParams params;
  // "Pair[T]" is cut at 4 into "Pair" and "[T]". The parameters have to be read before name is
  // shortened, since they are taken from it. Without a bracket params stays as it was made.
  if (Py_ssize_t bracket = FindLastNonNested(name, "["); bracket >= 0) {
    params = _UnpackDeclTypeParams(name.substr(bracket));
    name = name.substr(0, bracket);
  }
  return {name, std::move(params), record.substr(equals + 1)};
}
