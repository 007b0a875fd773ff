// Answers of the inference engine: one thing that a name or an expression stands for.
#pragma once

#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/records.hpp"

class CPlaceStash;
class CSingleResolvedInfo;

// Answers compare and hash by value. Every step of inference makes a set of them, in the order in which it found them.
using Answer = py::Ref<CSingleResolvedInfo>;
using Answers = OrderedSet<Answer>;
bool operator==(const Answer& a, const Answer& b);
size_t HashOf(const Answer& answer);
template <class State>
State AbslHashValue(State state, const Answer& answer) {
  return State::combine(std::move(state), HashOf(answer));
}
bool SortsBefore(const Answer& a, const Answer& b);  // by URL, scope name and record

// A value: equal when record, scope and condition are equal. It doesn't change once it is made.
class CSingleResolvedInfo final : public py::Instance {
 public:
  InfoBytes ibytes;  // one record, without the suffix of the logical line
  py::Ref<CScope> scope;
  InfoBytes conditional;  // empty when it holds without a condition
  Py_ssize_t logical_i = kUnknownLogicalIndex;

  CSingleResolvedInfo() = default;
  CSingleResolvedInfo(InfoBytes ibytes, py::Ref<CScope> scope, InfoBytes conditional,
                      Py_ssize_t logical_i = kUnknownLogicalIndex);
  std::string_view Text() const {
    if (!ibytes) [[unlikely]]  // an instance that Python made by __new__ alone
      py::NoneHasNo("startswith");
    return py::ViewBytes(ibytes.get());
  }
  char kind() const { return KindOf(Text()); }
  const Location& loc() const { return scope.For("loc").loc; }
  const ScopeName& scope_name() const { return scope.For("name").name; }

  // Copies. They forget the logical line.
  Answer Replace(const InfoBytesArg& ibytes, const py::Ref<CScope>& scope = {}) const;  // empty: the present one
  Answer ReplaceInfoBytes(const InfoBytesArg& ibytes) const { return Replace(ibytes); }
  Answer ReplaceScope(const py::Ref<CScope>& scope);

  // What it is. With a class name: only if ClassNameMatches.
  std::string_view Prefix() const;
  bool IsDef() const { return IsDefKind(kind()); }
  bool IsClass(TextPiece cls_name = {}, bool need_exact_subscripts = false) const;
  bool IsMethod() const { return kind() == kMethodKind || kind() == kUnboundMethodKind; }
  bool IsBoundMethod() const { return kind() == kMethodKind; }
  bool IsUnboundMethod() const { return kind() == kUnboundMethodKind; }
  bool IsFunction() const { return kind() == kFunctionKind; }
  bool IsDefLineScope() const { return kind() == kDefLineScopeKind; }
  bool IsInstance(bool include_literals = true, TextPiece cls_name = {}) const;
  bool IsInstanceEquiv() const;  // equals an expression that names the instances of a class
  bool IsInstanceWithName(std::string_view cls_name) const { return IsInstance(true, cls_name); }
  bool IsModule() const;
  bool IsLiteral(TextPiece cls_name = {}) const;
  bool IsNone() const { return ClassNameMatches("None") || ClassNameMatches("Literal|0|[None]"); }
  bool IsTypeHint() const { return kind() == kTypeHintKind || kind() == kInferredTypeHintKind; }
  bool IsPlainEquiv() const;
  bool IsDecorator() const { return kind() == kDecoratorKind; }
  bool IsImportInfo() const { return kind() == kImportKind || kind() == kFromImportKind; }
  bool HasDecorator(std::string_view decorator_name) const;

  // Names. An index or subscripts that a class name lacks match any.
  bool ClassNameMatches(std::string_view cls_name, bool need_exact_subscripts = false) const;
  bool DefinedNameMatches(const ScopeNameArg& name, bool ignore_subscripts = false, bool ignore_indicies = false);
  TextPiece ClassName() const;  // the class that it is, or is an instance of
  String GetImportName() const;
  ScopeName GetClassNameOfInstance() const;
  ScopeName GetDefinedScopeName();

  // Scopes. Empty where there is none.
  py::Ref<CScope> GetDefinedScope();  // of a class, def, def line or module
  py::Ref<CScope> GetClassScope();    // of a class, its instances and literals
  py::Ref<CScope> GetInstanceScope();
  Term GetClassAsScopedExpr();

  // Pieces of the record; none when it is of another kind.
  TextPiece GetTypeHintBytes() const;
  bool IsClassHint() const { return !GetInstanceHintFromClassHint().IsNone(); }
  TextPiece GetInstanceHintFromClassHint() const;  // A of Type[A]
  TextPiece GetPlainEquivBytes() const;
  std::optional<Py_ssize_t> UnpackSetInfo() const;
  struct Decorator {
    std::optional<Py_ssize_t> index;
    TextPiece code;
  };
  Decorator UnpackDecoratorInfo() const;
  TextPiece Subscripts() const;  // with their brackets
  bool HasSubscripts() const { return !GetFullyScopedSubscripts().empty(); }
  Terms GetFullyScopedSubscripts() const;

  // Where it is defined. Without a location cache the analysis manager's is used.
  Term GetNamedTupleName(CPlaceStash* loc_cache = nullptr) const;
  Term GetDefinitionFullyScoped(CPlaceStash* loc_cache = nullptr) const;
  Term NamedTupleName() const;                                                 // given that it is of the typing module
  std::pair<Term, char> GetDisplayName(bool include_subscripts = true) const;  // the term whose name is shown, the kind

  Py_hash_t Hash() const;
  bool operator==(const CSingleResolvedInfo& other) const;

 private:
  py::Ref<CScope> _cached_named_scope;  // the scope it defines, the class of a literal, or the scope of an instance

  TextPiece DefinedName() const;
  py::Ref<CScope> ScopeOfLiteral() const;
};

inline Answer SingleResolvedInfoWithScope(const InfoBytesArg& ibytes, const py::Ref<CScope>& scope,
                                          const InfoBytes& conditional = {},
                                          Py_ssize_t logical_i = kUnknownLogicalIndex) {
  return py::New<CSingleResolvedInfo>(ibytes, scope, conditional, logical_i);
}
Answer SingleResolvedInfo(const InfoBytesArg& ibytes, const Location& loc, const ScopeName& scope_name,
                          const InfoBytes& conditional = {}, Py_ssize_t logical_i = kUnknownLogicalIndex);
Answer CreateSingleResolvedForModule(const Location& loc);
Answer CreateSingleResolvedForClass(const Location& loc, const ScopeName& cls_name);
Answer CreateSingleResolvedForClass(const py::Ref<CScope>& cls);
Answer CreateSingleResolvedForInstance(const Location& loc, const ScopeName& cls_name);
Answer CreateSingleResolvedForInstance(const py::Ref<CScope>& cls);

// The names of subscripts as they are shown, by asking the engine: "[int, Any]".
String _GetDisplaySubscripts(std::string_view subscripts, const Location& loc, const ScopeName& scope_name);

// A choice of record kinds.
class CKindFilter final : public py::Instance {
 public:
  py::TupleOf<InfoBytes> fValidKinds;  // prefixes
  bool fIncludesPlainEquiv = false;

  CKindFilter() = default;
  explicit CKindFilter(std::initializer_list<std::string_view> prefixes);
  void Init(py::Rest kinds);  // prefixes, or characters of kinds as integers
  bool KindMatches(char kind) const { return matches_kind_[static_cast<unsigned char>(kind)]; }

 private:
  bool matches_kind_[256] = {};
};

// Scope names of the builtin classes that the analysis knows by name, and of their instances. There is one instance,
// builtintypenames.
#define BUILTIN_TYPES(TYPE)    \
  TYPE(None, "", "None")       \
  TYPE(Str, "", "str")         \
  TYPE(Bytes, "", "bytes")     \
  TYPE(Unicode, "", "unicode") \
  TYPE(Tuple, "", "tuple")     \
  TYPE(List, "", "list")       \
  TYPE(Dict, "", "dict")       \
  TYPE(Set, "", "set")         \
  TYPE(Int, "", "int")         \
  TYPE(Float, "", "float")     \
  TYPE(Bool, "", "bool")       \
  TYPE(Template, "from.string.templatelib.import.", "Template")
class _CBuiltinTypeNames final : public py::Instance {
 public:
#define TYPE(field, module, name) ScopeName k##field##Class, k##field##Instance;
  BUILTIN_TYPES(TYPE)
#undef TYPE
  void Init();
};
extern py::Variable builtintypenames;
inline const _CBuiltinTypeNames& BuiltinTypeNames() { return *py::Native<_CBuiltinTypeNames>(builtintypenames.get()); }
