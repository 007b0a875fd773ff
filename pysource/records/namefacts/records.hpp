// Packed records: what the analysis knows about a name, as short UTF-8 texts.
//
//     :n12                     assigned in logical line 12
//     :df|0|(a, b)->int @c     a function with its signature and decorators
//     os.path :L4              equals this expression; found in logical line 4
//
// The lines are those of the scope's own body, from 0: with comments, but without blank lines and the bodies of inner
// scopes. What is set before the body, as parameters are, has -1. CScannerBodyStash::GetBody gives these lines, and
// fFirstLine of one is its row in the file.
//
// A name has a list of them, joined by ";" and sorted. Separators and the marks inside records count only outside
// brackets and string literals. Records are bytes objects where they are kept; they are read in place, as views.
#pragma once

#include <optional>
#include <span>

#include "pysource/records/namefacts/record_kinds.hpp"
#include "pysource/records/namefacts/text_pieces.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"

// ---- arguments and results that native code and Python share

// A record to be read. Python must give a bytes object.
struct Record : std::string_view {
  Record(const std::convertible_to<std::string_view> auto& text) : std::string_view(text) {}
  explicit Record(PyObject* bytes) : std::string_view(py::ViewBytes(bytes)) {}
};
// The same, for operations that begin with the record's length: they say so when they are given None.
struct SizedRecord : Record {
  using Record::Record;
  SizedRecord(Record record) : Record(record) {}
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
  StrArgument(const std::convertible_to<std::string_view> auto& text) : std::string_view(text) {}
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
  String name;
  String prefix;  // "*" or "**"
  String expr;    // the bound or the constraints
  String default_value;

  CUnpackedDeclTypeParam() = default;
  CUnpackedDeclTypeParam(String name, String prefix, String expr, String default_value)
      : name(std::move(name)),
        prefix(std::move(prefix)),
        expr(std::move(expr)),
        default_value(std::move(default_value)) {}
};
using DeclTypeParams = py::ListOf<py::Ref<CUnpackedDeclTypeParam>>;  // an empty handle where none are declared

class CDefInfo : public py::Instance {
 public:
  py::Object prefix;  // see kind()
  ScopeName scope_name;
  Unchecked<String> signature;                       // with the type parameters and the return hint
  py::Object decorators;                             // see Decorators()
  py::TupleOf<py::Ref<CArgTextInfo>> arg_info_list;  // this and the next two are there when they were asked for
  Unchecked<String> return_hint;
  DeclTypeParams decl_type_params;

  PY_COLLECTED(py::Instance, decorators, arg_info_list, decl_type_params)

  char kind() const { return KindOf(py::As<InfoBytes>(prefix)); }
  std::vector<String> Decorators() const { return py::As<std::vector<String>>(decorators); }  // nearest first
  bool AreArgsParsed() const { return bool(arg_info_list); }
};

class CUnpackedClassInfo : public py::Instance {
 public:
  ScopeName scope_name;
  DeclTypeParams decl_type_params;
  py::ListOf<String> decorators;  // an empty handle when there are none
  String bases_text;              // "(A, B)"; "" when the record has no parentheses

  PY_COLLECTED(py::Instance, decl_type_params, decorators)

  bool operator==(const CUnpackedClassInfo& other) const;
};

// The pieces of a definition record, as the record has them.
struct DefRecord {
  std::string_view scope_name;
  std::string_view signature;   // "()" when the record has none
  std::string_view decorators;  // "@a @b"
};
DefRecord SplitDefRecord(std::string_view record);
struct ClassRecord {
  std::string_view scope_name;
  std::string_view bases;       // with parentheses and type parameters; empty when there are no parentheses
  std::string_view decorators;  // "@a @b"
};
ClassRecord SplitClassRecord(std::string_view record);
TextPieces SplitDecorators(std::string_view decorators);  // "a" and "b"

py::Ref<CDefInfo> UnpackDefInfoStr(std::string_view record, bool parse_args = false, bool from_typeshed_pyi = false,
                                   bool is_builtins = false);
InfoBytes BuildDefInfoStr(std::string_view prefix, std::string_view scope_name, TextPiece decl_type_params,
                          std::string_view decl_args, TextPiece return_hint,
                          std::span<const std::string_view> decorator_names = {});
ArgTextInfos _TextArgInfoListForSignature(SizedRecord signature, bool from_pyi_file, bool all_pos_only_args = false);
String _TypeHintStrFromDefBytes(std::string_view text);  // without quotes around the whole; empty when it is no hint

struct UnpackedTypeAlias {
  TextPiece name;
  DeclTypeParams params;
  std::string_view definition;
};

// ---- packing and unpacking each kind. There is one instance, packedops.
//
// What packs gives a bytes object. What unpacks leaves out the suffix with the logical line, if the comment doesn't say
// otherwise; given a record of another kind it fails an assertion, or answers nothing when assertions are off.
class _CPackedOps final : public py::Instance {
 public:
  char Kind(Record ibytes, Py_ssize_t start = 0) const;

  bool ImportBindsName(Record ibytes, StrArgument name) const;  // "import name" and "from m import name" do
  InfoBytes PackClassInfo(std::string_view scope_name, TextPiece decl_type_params, TextPiece base_text,
                          std::span<const std::string_view> decorators = {}) const;
  py::Ref<CUnpackedClassInfo> UnpackClassInfo(Record ibytes) const;  // of a record without suffix
  // These read def and class records, single or in a list, by the " @" alone.
  bool HasDecorator(SizedRecord ibytes) const;
  bool HasDecoratorNamed(SizedRecord ibytes, StrArgument name) const;
  TextPieces DecoratorNames(SizedRecord ibytes) const;
  Py_ssize_t DecoratorNameEnd(SizedRecord ibytes, Py_ssize_t start) const;

  // (instance scope name of the type, text of the literal). An end beyond the record stands for the suffix.
  TwoPieces UnpackTypedLiteral(Record ibytes, Py_ssize_t end = PY_SSIZE_T_MAX) const;

  InfoBytes PackTypeParameter(TextArgument prefix, TextArgument expr, TextArgument default_value) const;
  py::Ref<CUnpackedDeclTypeParam> UnpackTypeParameter(Record packed) const;
  DeclTypeParams _UnpackDeclTypeParams(const StringArg& param_subscripts) const;  // "[T: int, *Ts]"
  InfoBytes _PackDeclTypeParams(const DeclTypeParams& param_decl_defn_list) const;
  InfoBytes PackTypeAlias(TextArgument name, std::string_view param_defn_subscripts, TextArgument definition) const;
  UnpackedTypeAlias UnpackTypeAlias(Record packed, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;

  InfoBytes PackWithinExpr(Py_ssize_t tok_i) const;
  Py_ssize_t UnpackWithinExpr(Record packed) const;
  InfoBytes PackExpression(StrArgument expr) const;
  TextPiece UnpackExpression(SizedRecord packed) const;                  // suffix included
  InfoBytes PackAugAssignment(TextArgument op, TextArgument rhs) const;  // op without its "="
  TwoPieces UnpackAugAssignment(Record ibytes, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;
  InfoBytes PackCalled(TextArgument trailer, TextArgument args_text) const;  // args_text with its parentheses
  TwoPieces UnpackCalled(Record ibytes) const;
  InfoBytes PackDiscardCallResultStatement(TextArgument stmt_text) const;
  TextPiece UnpackDiscardCallResultStatement(Record ibytes) const;
  InfoBytes PackPlainEquiv(const InfoBytesArg& expr_text) const { return expr_text; }
  TextPiece UnpackPlainEquiv(Record ibytes) const;
  InfoBytes PackSetTrailers(TextArgument trailers_text, TextArgument expr_text) const;
  TwoPieces UnpackSetTrailers(Record ibytes) const;

  InfoBytes PackFromImport(RequiredText from_name, RequiredText import_name) const;
  TwoPieces UnpackFromImport(Record ibytes) const;
  String UnpackFullImportName(Record ibytes) const;  // "a.b" for "from a import b"; None for other records

  InfoBytes PackSet(Py_ssize_t logical_index) const;
  Py_ssize_t UnpackSet(Record ibytes) const;

  // The suffix with the logical line: " :L12".
  Py_ssize_t FindNonSuffixEnd(SizedRecord ibytes) const;             // the record's length when it has none
  Py_ssize_t FindLogicalIndexSuffixStart(SizedRecord ibytes) const;  // -1 when it has none
  Py_ssize_t GetLogicalIndex(SizedRecord ibytes, Py_ssize_t suffix_start = -2) const;
  InfoBytes StripLogicalIndexSuffix(const InfoBytesArg& ibytes) const;
  InfoBytes AppendLogicalIndexBytesSuffix(Record ibytes, Record logical_i_bytes) const;

  InfoBytes PackTypeHint(TextArgument hint) const;
  TextPiece UnpackTypeHint(Record ibytes) const;
  InfoBytes PackInferredTypeHint(TextArgument hint) const;
  TextPiece UnpackInferredTypeHint(Record ibytes) const;
};
extern py::Variable packedops;
inline const _CPackedOps& PackedOps() { return *py::Native<_CPackedOps>(packedops.get()); }

InfoBytes BuildLiteralInfo(std::string_view type_name, TextArgument literal);  // type_name: the class or its instances
InfoBytes BuildArgInfo(Py_ssize_t arg_i, TextArgument callable_name);
InfoBytes BuildDecoratorInfo(Py_ssize_t index, RequiredText code);
InfoBytes BuildConditionalInfo(RequiredText cond, Record info);

// ":" and ";" of a string literal as escapes, so that it can stand in a record.
InfoBytes EncodeStringLiteral(const InfoBytesArg& s);
std::string DecodeStringLiteral(std::string_view s);

// ---- lists of records

// Merges sorted lists. When one is empty the other comes back itself.
InfoBytes JoinInfoBytes(const InfoBytes& ibytes1, const InfoBytes& ibytes2);
// Whether the prefix stands anywhere in the text: a quick test that may be true for a text in a record.
inline bool InfoContains(std::string_view ibytes, std::string_view prefix) {
  return ibytes.find(prefix) != ibytes.npos;
}
bool InfoDefinesScope(std::string_view ibytes);
TextPiece ScopeNameDefinedByInfo(Record ibytes);  // of a single def or class record

// ---- small records

std::optional<Py_ssize_t> GetLogicalIndexFromInfoBytes(
    std::string_view ibytes);  // of one that assigns, reads or annotates
struct UnpackedArg {
  std::optional<Py_ssize_t> index;
  TextPiece callable_name;
};
UnpackedArg UnpackArgInfo(std::string_view ibytes);
InfoBytes BuildTypingExprForInferredTypeHint(Record name);  // "().name"
TextPiece UnpackTypingExprFromInferredTypeHint(Record info);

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
}  // namespace py
