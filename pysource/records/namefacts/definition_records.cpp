// Records of functions and classes.
//
//     :df|0|([T],a, b=1)->int @one @two
//     :cC|0|([T],Base) @one
//
// Declared type parameters are the first item in the parentheses.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"
#include "pysource/text/octetstream/octetstream.hpp"

namespace {

std::string_view ReadStr(PyObject* o) {
  if (!PyUnicode_CheckExact(o)) py::RaiseType(nullptr, &PyUnicode_Type, o);
  return py::ViewStr(o);
}

bool IsSurrounded(std::string_view text, char opening, char closing) {
  return text.size() > 1 && text.front() == opening && text.back() == closing;
}

void CheckIndices(const char* complaint, PyObject* scope_name) {
  if (py::gAssertions && !py::Equal(scope_name, EnsureScopeNameIndicies(scope_name).get()))
    py::Raise(PyExc_AssertionError, "%s scope name missing indices: %R", complaint, scope_name);
}

void WriteDecorators(CWritableOctetStream& out, PyObject* names) {
  for (const py::Object& name : py::Each(names)) out.Write(" @"), out.Write(ReadStr(name.get()));
}

// The names of "@one @two", a list.
py::Object DecoratorList(std::string_view decorators) {
  py::Object names = py::MakeList();
  while (!decorators.empty()) {
    decorators.remove_prefix(1);
    Py_ssize_t next = FindNonNested(decorators, "@");
    std::string_view name = decorators.substr(0, next < 0 ? decorators.size() : std::max<Py_ssize_t>(next - 1, 0));
    py::Append(names.get(), py::MakeStr(name).get());
    decorators = next < 0 ? "" : decorators.substr(next);
  }
  return names;
}

// Declared type parameters and what follows them, from "([T],rest".
struct Parenthesized {
  std::string_view type_params;  // with their brackets; empty when there are none
  std::string_view rest;         // what follows the "]"
};
Parenthesized SplitTypeParams(std::string_view text) {
  if (text.size() < 2 || text[1] != '[') return {};
  Py_ssize_t end = FindNonNested(text, "]", 2) + 1;
  return end ? Parenthesized{text.substr(1, end - 1), text.substr(end)} : Parenthesized{};
}

py::Object UnpackTypeParams(std::string_view type_params) {
  return PackedOps()._UnpackDeclTypeParams(py::MakeStr(type_params).get());
}

// Without the indices and subscripts that the record's scope name has.
bool IsConstructor(std::string_view scope_name) {
  std::string_view leaf = LeafOfScopeName(scope_name);
  leaf = leaf.substr(0, leaf.find_first_of("|["));
  return leaf == "__init__" || leaf == "__new__";
}

bool IsOnlyStringLiterals(std::string_view text) {
  CStringTokenizer token(text);
  if (token.fDone) return false;
  for (; !token.fDone; token.Next())
    if (token.fTokenID != kTokenId_STRING) return false;
  return true;
}

template <class T>
T Field(PyObject* value) {  // a value for a field of that type
  return py::Convert<T>::From(value, nullptr);
}

}  // namespace

// ---- functions

void CDefInfo::Init(PyObject* prefix, PyObject* scope_name, PyObject* signature, PyObject* decorators,
                    PyObject* arg_info_list, PyObject* return_hint, PyObject* decl_type_params) {
  this->prefix = py::Object::Share(prefix);
  this->scope_name = Field<py::Own<py::Str>>(scope_name);
  this->signature = py::Object::Share(signature);
  this->decorators = py::Object::Share(decorators);
  this->arg_info_list =
      py::Own<py::Tuple>(arg_info_list == Py_None ? nullptr : py::Object::Take(PySequence_Tuple(arg_info_list)));
  this->return_hint = py::Object::Share(return_hint);
  this->decl_type_params = Field<py::Own<py::List>>(decl_type_params);
}

py::Object CDefInfo::Repr() const {
  return py::Object::Take(PyUnicode_FromFormat(
      "CDefInfo(prefix=%R, scope_name=%R, signature=%R, decorators=%R, arg_info_list=%R, return_hint=%R, "
      "decl_type_params=%R)",
      prefix.OrNone(), scope_name.OrNone(), signature.OrNone(), decorators.OrNone(), arg_info_list.OrNone(),
      return_hint.OrNone(), decl_type_params.OrNone()));
}

py::Object BuildDefInfoStr(PyObject* prefix, PyObject* scope_name, PyObject* decl_type_params, PyObject* decl_args,
                           PyObject* return_hint, PyObject* decorator_names) {
  if (!PyBytes_CheckExact(prefix)) py::RaiseType(nullptr, &PyBytes_Type, prefix);
  std::string_view name = ReadStr(scope_name), args = ReadStr(decl_args);
  if (py::gAssertions) {
    std::string_view p = py::ViewBytes(prefix);
    py::Assert(p == kMethodPrefix || p == kUnboundMethodPrefix || p == kFunctionPrefix);
    py::Assert(decl_type_params == Py_None || IsSurrounded(ReadStr(decl_type_params), '[', ']'));
    py::Assert(IsSurrounded(args, '(', ')'));
    CheckIndices("def", scope_name);
  }
  CWritableOctetStream out;
  out.WriteBytes(prefix);
  out.Write(name);
  if (decl_type_params != Py_None) {
    out.Write("("), out.Write(ReadStr(decl_type_params)), out.Write(",");
    args.remove_prefix(std::min<size_t>(args.size(), 1));
  }
  out.Write(args);
  if (return_hint != Py_None) out.Write("->"), out.Write(ReadStr(return_hint));
  Py_ssize_t decorators = PyObject_Size(decorator_names);
  py::Check(decorators);
  if (decorators) WriteDecorators(out, decorator_names);
  return out.ToBytes();
}

DefRecord SplitDefRecord(std::string_view record) {
  std::string_view text = AfterPrefix(record);
  // The scope name may begin with the symbol of the typing module, which looks like a signature.
  Py_ssize_t open = FindNonNested(text, "(", text.starts_with("()") ? 2 : 0);
  Py_ssize_t close = open < 0 ? -1 : FindNonNested(text, ")", open + 1);
  if (py::gAssertions && (open <= 0 || close < 0))
    py::Raise(PyExc_AssertionError, "No signature in: %R", py::MakeBytes(record).get());
  if (open <= 0) return {text, "()", ""};
  if (close < 0) return {text.substr(0, open), "()", ""};
  Py_ssize_t at = FindNonNested(text, "@", close + 1);
  if (at < 0) return {text.substr(0, open), text.substr(open), ""};
  return {text.substr(0, open), text.substr(open, at - 1 - open), text.substr(at)};
}

py::Ref<CDefInfo> UnpackDefInfoStr(PyObject* info, bool parse_args, bool from_typeshed_pyi, bool is_builtins) {
  py::Object utf8 = AsUtf8(info);
  if (utf8.IsNone()) py::NoneHasNo("startswith");
  std::string_view record = py::ViewBytes(utf8.get());
  py::Assert(IsDefKind(KindOf(record)));
  auto [scope_name, signature, decorators] = SplitDefRecord(record);

  auto def = py::New<CDefInfo>();
  def->prefix = py::MakeBytes(record.substr(0, kPrefixLen));
  def->scope_name = py::Own<py::Str>(py::MakeStr(scope_name));
  def->signature = py::MakeStr(signature);
  def->decorators = decorators.empty() ? py::MakeTuple() : DecoratorList(decorators);
  if (!parse_args || signature.size() < 2) return def;

  bool all_pos_only = is_builtins && IsConstructor(scope_name);
  py::Object args;
  if (auto [type_params, rest] = SplitTypeParams(signature); rest.starts_with(',')) {
    def->decl_type_params = py::Own<py::List>(UnpackTypeParams(type_params));
    py::Object without_them = Utf8Concat({"(", rest.substr(1)});
    args = _TextArgInfoListForSignature(SizedRecord(without_them.get()), from_typeshed_pyi, all_pos_only);
  } else args = _TextArgInfoListForSignature(signature, from_typeshed_pyi, all_pos_only);
  if (!args.IsNone()) def->arg_info_list = py::Own<py::Tuple>(py::Object::Take(PySequence_Tuple(args.get())));
  Py_ssize_t arrow = FindNonNested(signature, "->");
  if (arrow >= 0) def->return_hint = _TypeHintStrFromDefBytes(signature, arrow + 2, signature.size());
  return def;
}

py::Object _TextArgInfoListForSignature(SizedRecord signature, bool from_pyi_file, bool all_pos_only_args) {
  Py_ssize_t close = FindNonNested(signature, ")", std::min<Py_ssize_t>(signature.size(), 1));
  if (close <= 1) return py::MakeList();
  py::Object args = py::MakeStr(signature.substr(0, close + 1));
  return ParseDefArgs(args.get(), 0, PyUnicode_GET_LENGTH(args.get()), from_pyi_file, all_pos_only_args);
}

py::Object _TypeHintStrFromDefBytes(SizedRecord b, Py_ssize_t start_pos, Py_ssize_t end_pos) {
  size_t start = AdjustPosArg(start_pos, b.size()), end = AdjustPosArg(end_pos, b.size());
  std::string_view text = b.substr(start, std::max(start, end) - start);
  py::Object hint = CreateSinglePart(text, true, true);
  if (IsOnlyStringLiterals(text)) {
    try {
      py::Object value = ConstantValue(hint.get());
      if (!value || !PyUnicode_Check(value.get())) return {};
      hint = CreateSinglePart(py::ViewStr(value.get()), true, true);
    } catch (const py::Error& error) {  // a literal that Python refuses stays as it is written
      if (!error.Is(PyExc_Exception)) throw;
    }
  }
  return PyUnicode_GET_LENGTH(hint.get()) ? hint : py::Object();
}

// ---- classes

py::Object _CPackedOps::PackClassInfo(PyObject* scope_name, PyObject* decl_type_params, PyObject* base_text,
                                      PyObject* decorators) const {
  std::string_view type_params = decl_type_params == Py_None ? "" : ReadStr(decl_type_params);
  std::string_view bases = base_text == Py_None ? "" : GetUtf8PtrAndSize(base_text);
  py::Assert(base_text == Py_None || IsSurrounded(bases, '(', ')'));
  py::Assert(type_params.empty() || IsSurrounded(type_params, '[', ']'));
  std::string_view name = ReadStr(scope_name);
  CheckIndices("class", scope_name);

  CWritableOctetStream out;
  out.Write(kClassPrefix);
  out.Write(name);
  if (type_params.empty()) out.Write(bases);
  else {
    out.Write("("), out.Write(type_params);
    if (bases.size() > 2) out.Write(","), out.Write(bases.substr(1, bases.size() - 2));
    out.Write(")");
  }
  if (decorators != Py_None) WriteDecorators(out, decorators);
  return out.ToBytes();
}

namespace {

struct ClassRecord {
  std::string_view scope_name;
  std::string_view bases;       // with parentheses and type parameters; empty when there are no parentheses
  std::string_view decorators;  // "@a @b"
};
ClassRecord SplitClassRecord(std::string_view record) {
  std::string_view text = AfterPrefix(record), decorators;
  if (Py_ssize_t at = FindNonNested(text, "@"); at >= 0) {
    decorators = text.substr(at);
    text = text.substr(0, std::max<Py_ssize_t>(at - 1, 0));
  }
  Py_ssize_t open = text.ends_with(')') ? FindNonNested(text, "(") : -1;
  if (open < 0) return {text, "", decorators};
  return {text.substr(0, open), text.substr(open), decorators};
}

}  // namespace

py::Ref<CUnpackedClassInfo> _CPackedOps::UnpackClassInfo(Record ibytes) const {
  py::Assert(ibytes.starts_with(kClassPrefix));
  auto [scope_name, bases, decorators] = SplitClassRecord(ibytes);
  auto info = py::New<CUnpackedClassInfo>();
  info->scope_name = py::Own<py::Str>(py::MakeStr(scope_name));
  if (!decorators.empty()) info->decorators = py::Own<py::List>(DecoratorList(decorators));
  if (auto [type_params, rest] = SplitTypeParams(bases); !rest.empty()) {
    info->decl_type_params = py::Own<py::List>(UnpackTypeParams(type_params));
    info->bases_text = py::Own<py::Str>(
        rest[0] == ')' ? py::MakeStr("()") : AsStr(Utf8Concat({"(", rest.substr(1)}).get()));  // behind the comma
  } else info->bases_text = py::Own<py::Str>(py::MakeStr(bases));
  return info;
}

void CUnpackedClassInfo::Init(PyObject* scope_name, PyObject* decl_type_params, PyObject* bases_text,
                              PyObject* decorators) {
  this->scope_name = Field<py::Own<py::Str>>(scope_name);
  this->decl_type_params = Field<py::Own<py::List>>(decl_type_params);
  this->bases_text = Field<py::Own<py::Str>>(bases_text);
  this->decorators = Field<py::Own<py::List>>(decorators);
}

bool CUnpackedClassInfo::operator==(const CUnpackedClassInfo& other) const {
  auto equal = [](const py::Object& a, const py::Object& b) { return py::Equal(a.OrNone(), b.OrNone()); };
  return equal(scope_name, other.scope_name) && equal(decl_type_params, other.decl_type_params) &&
         equal(bases_text, other.bases_text) && equal(decorators, other.decorators);
}

py::Object ScopeNameDefinedByInfo(Record ibytes) {
  char kind = KindOf(ibytes);
  if (kind == kClassKind) return py::MakeStr(SplitClassRecord(ibytes).scope_name);
  if (IsDefKind(kind)) return py::MakeStr(SplitDefRecord(ibytes).scope_name);
  return {};
}

// ---- decorators of both

bool _CPackedOps::HasDecorator(SizedRecord ibytes) const { return ibytes.find(" @") != ibytes.npos; }

Py_ssize_t _CPackedOps::_DecoratorNameEnd(SizedRecord ibytes, Py_ssize_t start) const {
  return std::min(ibytes.find_first_of(" ;", start), ibytes.size());
}

namespace {
// Calls found(name) for each decorator until it answers true.
bool FindDecorator(std::string_view record, auto found) {
  for (size_t at = 0; (at = record.find(" @", at)) != record.npos;) {
    size_t start = at + 2;
    at = PackedOps()._DecoratorNameEnd(record, start);
    if (found(record.substr(start, at - start))) return true;
  }
  return false;
}
}  // namespace

bool _CPackedOps::HasDecoratorNamed(SizedRecord ibytes, StrArgument name) const {
  return FindDecorator(ibytes, [&](std::string_view decorator) { return decorator == name; });
}

py::Object _CPackedOps::DecoratorNames(SizedRecord ibytes) const {
  py::Object names = py::MakeList();
  FindDecorator(ibytes, [&](std::string_view decorator) {
    py::Append(names.get(), py::MakeStr(decorator).get());
    return false;
  });
  return names;
}
