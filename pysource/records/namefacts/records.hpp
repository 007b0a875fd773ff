// Packed records: what the analysis knows about a name, as short UTF-8 texts.
//
//     :n12                     assigned in logical line 12
//     :df|0|(a, b)->int @c     a function with its signature and decorators
//     os.path :L4              equals this expression; found in logical line 4
//
// A name has a list of them, joined by ";" and sorted. Separators and the marks inside records count only outside
// brackets and string literals. Records are bytes objects where they are kept; they are read in place, as views.
#pragma once

#include "pysource/records/namefacts/record_kinds.hpp"
#include "pysource/text/textkit/textkit.hpp"

// ---- arguments and results that native code and Python share

// A record to be read. Python must give a bytes object.
struct Record : std::string_view {
  Record(std::string_view text) : std::string_view(text) {}
  Record(const char* text) : std::string_view(text) {}
  explicit Record(PyObject* bytes) : std::string_view(py::ViewBytes(bytes)) {}
};
// The same, for operations that begin with the record's length: they say so when they are given None.
struct SizedRecord : Record {
  using Record::Record;
};

// Text to be written: a str or bytes object from Python, any UTF-8 from native code. None is no text, which some
// records tell from an empty one.
struct TextArgument : Utf8Part {
  using Utf8Part::Utf8Part;
  TextArgument() : Utf8Part(std::string_view()) {}
  bool IsNone() const { return !text.data(); }
};

// The same where None makes no sense.
struct RequiredText : TextArgument {
  using TextArgument::TextArgument;
};

// Text for which Python must give a str.
struct StrArgument : std::string_view {
  StrArgument(std::string_view text) : std::string_view(text) {}
  StrArgument(const char* text) : std::string_view(text) {}
};

// A piece of a record: UTF-8 in place, a str for Python. No text is None.
struct TextPiece : std::string_view {
  TextPiece(std::string_view text = {}) : std::string_view(text) {}
  TextPiece(const char* text) : std::string_view(text) {}
  bool IsNone() const { return !data(); }
  py::Object ToStr() const { return IsNone() ? py::Object() : py::MakeStr(*this); }
};
struct TwoPieces {
  TextPiece first, second;
};

// ValueError: what is wrong, and the record.
[[noreturn]] void RefuseRecord(const char* complaint, std::string_view record);

// ---- kinds

inline char KindOf(std::string_view record) {
  return record.size() > 1 && record[0] == ':' && record[1] ? record[1] : kPlainEquivKind;
}
inline std::string_view AfterPrefix(std::string_view record) {
  return record.substr(std::min<size_t>(record.size(), kPrefixLen));
}
inline bool IsDefKind(char kind) { return kind == kFunctionKind || kind == kMethodKind || kind == kUnboundMethodKind; }
inline bool IsDefOrClassKind(char kind) { return IsDefKind(kind) || kind == kClassKind; }

// ---- definitions, read

// One declared type parameter: class C[*Ts: bound = default].
class CUnpackedDeclTypeParam final : public py::Instance {
 public:
  py::Own<py::Str> name;
  py::Own<py::Str> prefix;  // "*" or "**"
  py::Own<py::Str> expr;    // the bound or the constraints
  py::Own<py::Str> default_value;

  CUnpackedDeclTypeParam() = default;
  CUnpackedDeclTypeParam(py::Object name, py::Object prefix, py::Object expr, py::Object default_value)
      : name(std::move(name)),
        prefix(std::move(prefix)),
        expr(std::move(expr)),
        default_value(std::move(default_value)) {}
  void Init(PyObject* name, PyObject* prefix, PyObject* expr, PyObject* default_value);
  py::Object Repr() const;
};

class CDefInfo : public py::Instance {
 public:
  py::Object prefix;
  py::Own<py::Str> scope_name;
  py::Object signature;              // with the type parameters and the return hint
  py::Object decorators;             // list of names; an empty tuple when there are none
  py::Own<py::Tuple> arg_info_list;  // of CArgTextInfo. This and the next two are there when they were asked for
  py::Object return_hint;
  py::Own<py::List> decl_type_params;  // of CUnpackedDeclTypeParam

  PY_COLLECTED(py::Instance, decorators, arg_info_list, decl_type_params)

  void Init(PyObject* prefix, PyObject* scope_name, PyObject* signature, PyObject* decorators, PyObject* arg_info_list,
            PyObject* return_hint, PyObject* decl_type_params);
  bool AreArgsParsed() const { return !arg_info_list.IsNone(); }
  py::Object Repr() const;
};

class CUnpackedClassInfo : public py::Instance {
 public:
  py::Own<py::Str> scope_name;
  py::Own<py::List> decl_type_params;  // of CUnpackedDeclTypeParam, or None
  py::Own<py::List> decorators;        // names, or None
  py::Own<py::Str> bases_text;         // "(A, B)"; empty when the record has no parentheses

  PY_COLLECTED(py::Instance, decl_type_params, decorators)

  void Init(PyObject* scope_name, PyObject* decl_type_params, PyObject* bases_text, PyObject* decorators);
  bool operator==(const CUnpackedClassInfo& other) const;
};

// The pieces of a definition record, as the record has them.
struct DefRecord {
  std::string_view scope_name;
  std::string_view signature;   // "()" when the record has none
  std::string_view decorators;  // "@a @b"
};
DefRecord SplitDefRecord(std::string_view record);

py::Ref<CDefInfo> UnpackDefInfoStr(PyObject* info, bool parse_args = false, bool from_typeshed_pyi = false,
                                   bool is_builtins = false);
py::Object BuildDefInfoStr(PyObject* prefix, PyObject* scope_name, PyObject* decl_type_params, PyObject* decl_args,
                           PyObject* return_hint, PyObject* decorator_names);
py::Object _TextArgInfoListForSignature(SizedRecord signature, bool from_pyi_file, bool all_pos_only_args = false);
py::Object _TypeHintStrFromDefBytes(SizedRecord b, Py_ssize_t start_pos, Py_ssize_t end_pos);  // str, or None

// ---- packing and unpacking each kind. There is one instance, packedops.
//
// What packs gives a bytes object. What unpacks leaves out the suffix with the logical line, if the comment doesn't say
// otherwise; given a record of another kind it fails an assertion, or answers nothing when assertions are off.
class _CPackedOps final : public py::Instance {
 public:
  char Kind(Record ibytes, Py_ssize_t start = 0) const;

  bool ImportBindsName(Record ibytes, StrArgument name) const;  // "import name" and "from m import name" do
  py::Object PackClassInfo(PyObject* scope_name, PyObject* decl_type_params, PyObject* base_text,
                           PyObject* decorators = Py_None) const;
  py::Ref<CUnpackedClassInfo> UnpackClassInfo(Record ibytes) const;  // of a record without suffix
  // These read def and class records, single or in a list, by the " @" alone.
  bool HasDecorator(SizedRecord ibytes) const;
  bool HasDecoratorNamed(SizedRecord ibytes, StrArgument name) const;
  py::Object DecoratorNames(SizedRecord ibytes) const;
  Py_ssize_t _DecoratorNameEnd(SizedRecord ibytes, Py_ssize_t start) const;

  // (instance scope name of the type, text of the literal). An end beyond the record stands for the suffix.
  TwoPieces UnpackTypedLiteral(Record ibytes, Py_ssize_t end = PY_SSIZE_T_MAX) const;

  py::Object PackTypeParameter(TextArgument prefix, TextArgument expr, TextArgument default_value) const;
  py::Ref<CUnpackedDeclTypeParam> UnpackTypeParameter(Record packed) const;
  py::Object _UnpackDeclTypeParams(PyObject* param_subscripts) const;  // "[T: int, *Ts]"
  py::Object _PackDeclTypeParams(PyObject* param_decl_defn_list) const;
  py::Object PackTypeAlias(TextArgument name, PyObject* param_defn_subscripts, TextArgument definition) const;
  // (name, list of type parameters or None, definition)
  py::Object UnpackTypeAlias(Record packed, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;

  py::Object PackWithinExpr(Py_ssize_t tok_i) const;
  Py_ssize_t UnpackWithinExpr(Record packed) const;
  py::Object PackExpression(StrArgument expr) const;
  TextPiece UnpackExpression(SizedRecord packed) const;                   // suffix included
  py::Object PackAugAssignment(TextArgument op, TextArgument rhs) const;  // op without its "="
  TwoPieces UnpackAugAssignment(Record ibytes, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;
  py::Object PackCalled(TextArgument trailer, TextArgument args_text) const;  // args_text with its parentheses
  TwoPieces UnpackCalled(Record ibytes) const;
  py::Object PackDiscardCallResultStatement(TextArgument stmt_text) const;
  TextPiece UnpackDiscardCallResultStatement(Record ibytes) const;
  py::Object PackPlainEquiv(PyObject* expr_text) const;
  TextPiece UnpackPlainEquiv(Record ibytes) const;
  py::Object PackSetTrailers(TextArgument trailers_text, TextArgument expr_text) const;
  TwoPieces UnpackSetTrailers(Record ibytes) const;

  py::Object PackFromImport(RequiredText from_name, RequiredText import_name) const;
  TwoPieces UnpackFromImport(Record ibytes) const;
  py::Object UnpackFullImportName(Record ibytes) const;  // "a.b" for "from a import b"; None for other records

  py::Object PackSet(Py_ssize_t logical_index) const;
  Py_ssize_t UnpackSet(Record ibytes) const;

  // The suffix with the logical line: " :L12".
  Py_ssize_t FindNonSuffixEnd(SizedRecord ibytes) const;             // the record's length when it has none
  Py_ssize_t FindLogicalIndexSuffixStart(SizedRecord ibytes) const;  // -1 when it has none
  Py_ssize_t GetLogicalIndex(SizedRecord ibytes, Py_ssize_t suffix_start = -2) const;
  py::Object StripLogicalIndexSuffix(PyObject* ibytes) const;
  py::Object AppendLogicalIndexBytesSuffix(Record ibytes, Record logical_i_bytes) const;

  py::Object PackTypeHint(TextArgument hint) const;
  TextPiece UnpackTypeHint(Record ibytes) const;
  py::Object PackInferredTypeHint(TextArgument hint) const;
  TextPiece UnpackInferredTypeHint(Record ibytes) const;
};
extern py::Variable packedops;
inline const _CPackedOps& PackedOps() { return *py::Native<_CPackedOps>(packedops.get()); }

py::Object BuildLiteralInfo(PyObject* type_name, TextArgument literal);  // type_name: the class or its instances
py::Object BuildArgInfo(Py_ssize_t arg_i, TextArgument callable_name);
py::Object BuildDecoratorInfo(Py_ssize_t index, RequiredText code);
py::Object BuildConditionalInfo(RequiredText cond, Record info);

// ":" and ";" of a string literal as escapes, so that it can stand in a record.
py::Object EncodeStringLiteral(PyObject* s);
py::Object DecodeStringLiteral(PyObject* s);  // bytes for bytes, str for str

// ---- lists of records

// Merges sorted lists. When one is empty the other comes back itself.
py::Object JoinInfoBytes(PyObject* ibytes1, PyObject* ibytes2);
bool InfoContains(PyObject* ibytes, PyObject* kinds);  // a prefix, or any of several
bool InfoDefinesScope(PyObject* ibytes);
py::Object ScopeNameDefinedByInfo(Record ibytes);  // of a single def or class record; None for others

namespace py {
template <std::derived_from<Record> T>
struct Convert<T> {
  static T From(PyObject* o, const char* name) {
    if (PyBytes_CheckExact(o)) [[likely]]
      return T(o);
    if (o != Py_None) RaiseType(name, &PyBytes_Type, o);
    Raise(PyExc_TypeError,
          std::is_same_v<T, SizedRecord> ? "object of type 'NoneType' has no len()" : "expected bytes, NoneType found");
  }
};
template <>
struct Convert<TextArgument> {
  static TextArgument From(PyObject* o, const char*) { return TextArgument(o); }
};
template <>
struct Convert<RequiredText> {
  static RequiredText From(PyObject* o, const char*) {
    if (o == Py_None) Raise(PyExc_TypeError, "expected bytes, NoneType found");
    if (!PyUnicode_Check(o) && !PyBytes_Check(o)) AsUtf8(o);  // which says so
    return RequiredText(o);
  }
};
template <>
struct Convert<StrArgument> {
  static StrArgument From(PyObject* o, const char* name) {
    if (!PyUnicode_CheckExact(o)) RaiseType(name, &PyUnicode_Type, o);
    return ViewStr(o);
  }
};
template <>
struct Convert<TextPiece> {
  static PyObject* To(TextPiece piece) { return Convert<Object>::To(piece.ToStr()); }
};
template <>
struct Convert<TwoPieces> {
  static PyObject* To(TwoPieces pieces) { return MakeTuple(pieces.first.ToStr(), pieces.second.ToStr()).release(); }
};
}  // namespace py
