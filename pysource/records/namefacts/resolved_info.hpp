// Answers of the inference engine: one thing that a name or an expression stands for.
#pragma once

#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/scope.hpp"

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
  py::Own<py::Bytes> ibytes;  // one record, without the suffix of the logical line
  py::Ref<CScope> scope;
  py::Own<py::Bytes> conditional;  // None when it holds without a condition
  Py_ssize_t logical_i = kUnknownLogicalIndex;

  CSingleResolvedInfo() = default;
  CSingleResolvedInfo(PyObject* ibytes, CScope* scope, PyObject* conditional,
                      Py_ssize_t logical_i = kUnknownLogicalIndex)
      : ibytes(Checked(ibytes, scope)),
        scope(scope),
        conditional(py::Convert<py::Own<py::Bytes>>::From(conditional, nullptr)),
        logical_i(logical_i) {}
  std::string_view Text() const {
    if (!ibytes) [[unlikely]]  // an instance that Python made by __new__ alone
      py::NoneHasNo("startswith");
    return py::ViewBytes(ibytes.get());
  }
  char kind() const { return KindOf(Text()); }
  py::Object loc() const { return scope ? scope->loc : py::Object(); }
  py::Object scope_name() const { return scope ? scope->name : py::Object(); }

  // Copies. They forget the logical line.
  Answer Replace(py::Bytes ibytes, CScope* scope = nullptr) const;  // None: the present one
  Answer ReplaceInfoBytes(py::Bytes ibytes) const { return Replace(ibytes); }
  Answer ReplaceScope(CScope* scope);
  py::Object _AsTuple() const;  // what makes it equal to another

  // What it is.
  std::string_view Prefix() const;
  bool IsDef() const { return IsDefKind(kind()); }
  bool IsClass(PyObject* cls_name = Py_None, bool need_exact_subscripts = false) const;
  bool IsMethod() const { return kind() == kMethodKind || kind() == kUnboundMethodKind; }
  bool IsBoundMethod() const { return kind() == kMethodKind; }
  bool IsUnboundMethod() const { return kind() == kUnboundMethodKind; }
  bool IsFunction() const { return kind() == kFunctionKind; }
  bool IsDefLineScope() const { return kind() == kDefLineScopeKind; }
  bool IsInstance(bool include_literals = true, PyObject* cls_name = Py_None) const;
  bool IsInstanceEquiv() const;  // equals an expression that names the instances of a class
  bool IsInstanceWithName(PyObject* cls_name) const { return IsInstance(true, cls_name); }
  bool IsModule() const;
  bool IsLiteral(PyObject* cls_name = Py_None) const;
  bool IsTypeHint() const { return kind() == kTypeHintKind || kind() == kInferredTypeHintKind; }
  bool IsPlainEquiv() const;
  bool IsDecorator() const { return kind() == kDecoratorKind; }
  bool IsImportInfo() const { return kind() == kImportKind || kind() == kFromImportKind; }
  bool HasDecorator(PyObject* decorator_name) const;

  // Names; a class name is a str or a tuple of them. An index or subscripts that it lacks match any.
  bool ClassNameMatches(PyObject* cls_name, bool need_exact_subscripts = false) const;
  bool _SingleClassNameMatches(py::Str cls_name, bool need_exact_subscripts = false) const;
  bool DefinedNameMatches(PyObject* name, bool ignore_subscripts = false, bool ignore_indicies = false);
  py::Object GetImportName() const;
  py::Object GetClassNameOfInstance() const;
  py::Object GetDefinedScopeName();

  // Scopes. Empty where there is none.
  py::Ref<CScope> GetDefinedScope();  // of a class, def, def line or module
  py::Ref<CScope> GetClassScope();    // of a class, its instances and literals
  py::Ref<CScope> GetInstanceScope();
  Term GetClassAsScopedExpr();

  // Pieces of the record; None when it is of another kind.
  py::Object GetTypeHintBytes() const;
  bool IsClassHint() const { return !InstanceHint().IsNone(); }
  py::Object GetInstanceHintFromClassHint() const;  // A of Type[A]
  py::Object GetPlainEquivBytes() const;
  py::Object UnpackSetInfo() const;
  py::Object UnpackDecoratorInfo() const;  // (index, code), with None for what isn't there
  bool HasSubscripts() const { return !GetFullyScopedSubscripts().IsNone(); }
  py::Object GetFullyScopedSubscripts() const;  // list of CFullyScopedName

  // Where it is defined. Without a location cache the analysis manager's is used.
  Term GetNamedTupleName(CPlaceStash* loc_cache = nullptr) const;
  Term GetDefinitionFullyScoped(CPlaceStash* loc_cache = nullptr) const;
  Term NamedTupleName() const;                                      // given that it is of the typing module
  py::Object GetDisplayName(bool include_subscripts = true) const;  // (CFullyScopedName whose name is shown, kind)

  Py_hash_t Hash() const;
  bool operator==(const CSingleResolvedInfo& other) const;

 private:
  py::Ref<CScope> _cached_named_scope;  // the scope it defines, or the class scope of an instance

  static py::Object Checked(PyObject* ibytes, CScope* scope);
  TextPiece DefinedName() const;
  TextPiece ClassName() const;
  TextPiece InstanceHint() const;
  py::Object Subscripts() const;
  py::Ref<CScope> ScopeOfLiteral() const;
};

Answer SingleResolvedInfo(PyObject* ibytes, PyObject* loc, PyObject* scope_name, PyObject* conditional,
                          Py_ssize_t logical_i = kUnknownLogicalIndex);
inline Answer SingleResolvedInfoWithScope(PyObject* ibytes, CScope* scope, PyObject* conditional = Py_None,
                                          Py_ssize_t logical_i = kUnknownLogicalIndex) {
  return py::New<CSingleResolvedInfo>(ibytes, scope, conditional, logical_i);
}
Answer CreateSingleResolvedForModule(PyObject* loc);
// arg0 is the class's scope, or its location and arg1 its scope name.
Answer CreateSingleResolvedForClass(PyObject* arg0, PyObject* arg1 = Py_None);
Answer CreateSingleResolvedForInstance(PyObject* arg0, PyObject* arg1 = Py_None);

// The names of subscripts as they are shown, by asking the engine: "[int, Any]".
py::Object _GetDisplaySubscripts(py::Str subscripts, PyObject* loc, PyObject* scope);
py::Object _GetNamedTupleDisplayName(CSingleResolvedInfo& single, PyObject* loc_cache);  // (name, kind)

// A choice of record kinds.
class CKindFilter final : public py::Instance {
 public:
  py::Object fValidKinds;  // tuple of prefixes
  bool fIncludesPlainEquiv = false;

  CKindFilter() = default;
  explicit CKindFilter(std::initializer_list<std::string_view> prefixes);
  void Init(py::Rest kinds);  // prefixes, or characters of kinds as integers
  bool KindMatches(char kind) const { return _fValidSecondCharArray[static_cast<unsigned char>(kind)]; }

 private:
  bool _fValidSecondCharArray[256] = {};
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
#define TYPE(field, module, name) py::Object k##field##Class, k##field##Instance;
  BUILTIN_TYPES(TYPE)
#undef TYPE
  void Init();
};
extern py::Variable builtintypenames;
inline const _CBuiltinTypeNames& BuiltinTypeNames() { return *py::Native<_CBuiltinTypeNames>(builtintypenames.get()); }
