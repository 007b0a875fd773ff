#include "pysource/records/namefacts/resolved_info.hpp"

#include <bit>

#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/placestash/placestash.hpp"

// ---- making and comparing answers

py::Object CSingleResolvedInfo::Checked(PyObject* ibytes, CScope* scope) {
  py::Assert(PyBytes_CheckExact(ibytes));
  std::string_view record = py::Convert<Record>::From(ibytes, nullptr);
  if (!scope) py::NoneHasNo(py::gAssertions ? "name" : "loc");
  py::Assert(!scope->loc.IsNone());
  py::Assert(PackedOps().FindLogicalIndexSuffixStart(record) < 0);
  return py::Object::Share(ibytes);
}

Answer SingleResolvedInfo(PyObject* ibytes, PyObject* loc, PyObject* scope_name, PyObject* conditional,
                          Py_ssize_t logical_i) {
  return SingleResolvedInfoWithScope(ibytes, Scope(loc, scope_name).native(), conditional, logical_i);
}

Answer CreateSingleResolvedForModule(PyObject* loc) {
  return SingleResolvedInfoWithScope(kModulePrefix.get(), GlobalScope(loc).native());
}

Answer CreateSingleResolvedForClass(PyObject* arg0, PyObject* arg1) {
  CScope* cls = py::NativeOrNull<CScope>(arg0);
  PyObject* name = cls ? cls->name.get() : arg1;
  PyObject* loc = cls ? cls->loc.get() : arg0;
  if (!cls && py::gAssertions && !py::Equal(name, EnsureScopeNameIndicies(name).get()))
    py::Raise(PyExc_AssertionError, "class scope name missing indices: %R", name);
  return SingleResolvedInfo(Utf8Concat({kClassPrefix, name}).get(), loc, ParentScopeName(name).OrNone(), Py_None);
}

Answer CreateSingleResolvedForInstance(PyObject* arg0, PyObject* arg1) {
  auto cls = py::NativeOrNull<CScope>(arg0) ? py::Ref<CScope>(py::Object::Share(arg0)) : Scope(arg0, arg1);
  py::Assert(!cls->IsTopLevelModule() && !cls->IsInstance());
  return SingleResolvedInfoWithScope(kInstancePrefix.get(), cls.native());
}

Answer CSingleResolvedInfo::Replace(py::Bytes ibytes, CScope* scope) const {
  return SingleResolvedInfoWithScope(ibytes.IsNone() ? this->ibytes.get() : ibytes.get(),
                                     scope ? scope : this->scope.native(), conditional.OrNone());
}

Answer CSingleResolvedInfo::ReplaceScope(CScope* scope) {
  if (scope && py::Equal(scope->self(), this->scope.get())) return Answer(this);
  return SingleResolvedInfoWithScope(ibytes.get(), scope, conditional.OrNone());
}

py::Object CSingleResolvedInfo::_AsTuple() const {
  return py::MakeTuple(py::Object(ibytes), py::Object(scope), py::Object(conditional));
}

// The hash of that tuple, without making it: result sets take answers by the million.
Py_hash_t CSingleResolvedInfo::Hash() const {
  if (!ibytes) return py::Hash(_AsTuple().get());
  constexpr uint64_t kPrime1 = 11400714785074694791u, kPrime2 = 14029467366897019727u, kPrime5 = 2870177450012600261u;
  static const Py_hash_t none = py::Hash(Py_None);
  uint64_t hash = kPrime5;
  for (Py_hash_t item : {py::Hash(ibytes.get()), scope->Hash(), conditional ? py::Hash(conditional.get()) : none})
    hash = std::rotl(hash + uint64_t(item) * kPrime2, 31) * kPrime1;
  hash += 3 ^ (kPrime5 ^ 3527539u);
  return hash == uint64_t(-1) ? 1546275796 : hash;
}

bool CSingleResolvedInfo::operator==(const CSingleResolvedInfo& other) const {
  return Text() == other.Text() && py::Equal(scope.get(), other.scope.get()) &&
         py::Equal(conditional.OrNone(), other.conditional.OrNone());
}

bool operator==(const Answer& a, const Answer& b) {
  if (a.get() == b.get()) return true;
  return a && b && a->scope == b->scope && a->Text() == b->Text() &&
         py::Equal(a->conditional.OrNone(), b->conditional.OrNone());
}
size_t HashOf(const Answer& answer) { return answer ? answer->Hash() : 0; }
bool SortsBefore(const Answer& a, const Answer& b) {
  if (a->scope != b->scope) return SortsBefore(a->scope, b->scope);
  if (a->Text() != b->Text()) return a->Text() < b->Text();
  return InfoBytes(a->conditional) < InfoBytes(b->conditional);
}

// ---- what it is

std::string_view CSingleResolvedInfo::Prefix() const {
  std::string_view record = Text();
  if (record.starts_with(':')) return record.substr(0, kPrefixLen);
  return record.empty() && scope->IsTopLevelModule() ? kModulePrefix : kPlainEquivSpec;
}

bool CSingleResolvedInfo::IsModule() const { return Prefix() == kModulePrefix; }

bool CSingleResolvedInfo::IsPlainEquiv() const {
  return Text().starts_with(kPlainEquivSpec) || !Text().starts_with(':');
}

bool CSingleResolvedInfo::IsClass(PyObject* cls_name, bool need_exact_subscripts) const {
  return kind() == kClassKind && (cls_name == Py_None || ClassNameMatches(cls_name, need_exact_subscripts));
}

bool CSingleResolvedInfo::IsInstance(bool include_literals, PyObject* cls_name) const {
  return (kind() == kInstanceKind || (include_literals && kind() == kTypedLiteralKind)) &&
         (cls_name == Py_None || ClassNameMatches(cls_name));
}

bool CSingleResolvedInfo::IsLiteral(PyObject* cls_name) const {
  return kind() == kTypedLiteralKind && (cls_name == Py_None || ClassNameMatches(cls_name));
}

bool CSingleResolvedInfo::IsInstanceEquiv() const {
  return kind() == kPlainEquivKind && Text().substr(0, PackedOps().FindNonSuffixEnd(Text())).ends_with(':');
}

bool CSingleResolvedInfo::HasDecorator(PyObject* decorator_name) const {
  if (!IsDef()) return false;
  py::Object name = AsUtf8(decorator_name);
  if (name.IsNone()) py::Raise(PyExc_TypeError, "expected bytes, NoneType found");
  Py_ssize_t pos = FindNonNested(Text(), py::ViewBytes(name.get()));
  return pos > 1 && Text()[pos - 1] == kDecoratorKind;
}

// ---- names

// The full name of the scope that a def, class or def line defines.
TextPiece CSingleResolvedInfo::DefinedName() const {
  std::string_view text = AfterPrefix(Text());
  return text.substr(0, FindNonNested(text, "(", text.starts_with("()") ? 2 : 0));
}

// The class that it is, or is an instance of.
TextPiece CSingleResolvedInfo::ClassName() const {
  switch (kind()) {
    case kClassKind:
      return DefinedName();
    case kInstanceKind:
      return py::ViewStr(scope->name.get());
    case kTypedLiteralKind: {
      std::string_view instance = PackedOps().UnpackTypedLiteral(Text()).first;
      return instance.substr(0, instance.size() - instance.ends_with(':'));
    }
  }
  return {};
}

py::Object CSingleResolvedInfo::GetClassNameOfInstance() const {
  if (kind() == kInstanceKind) return scope->name;
  return kind() == kTypedLiteralKind ? ClassName().ToStr() : py::Object();
}

bool CSingleResolvedInfo::_SingleClassNameMatches(py::Str cls_name, bool need_exact_subscripts) const {
  TextPiece own = ClassName();
  if (own.IsNone()) return false;
  if (cls_name.IsNone()) py::Raise(PyExc_TypeError, "expected str, NoneType found");
  std::string_view wanted = py::ViewStr(cls_name);
  if (own == wanted) return true;
  if (!own.starts_with(wanted) || (own[wanted.size()] != '[' && own[wanted.size()] != '|')) return false;
  if (!need_exact_subscripts) return true;
  py::Object subscripts = SplitSuffixes(cls_name).subscripts;
  return subscripts.IsNone() ? !own.ends_with(']') : own.ends_with(py::ViewStr(subscripts.get()));
}

bool CSingleResolvedInfo::ClassNameMatches(PyObject* cls_name, bool need_exact_subscripts) const {
  auto matches = [&](PyObject* name) {
    if (!PyUnicode_Check(name))
      py::Raise(PyExc_TypeError, "The cls_name arg must be a str or tuple[str]: cls_name=%R", cls_name);
    return _SingleClassNameMatches({name}, need_exact_subscripts);
  };
  if (!PyTuple_Check(cls_name)) return matches(cls_name);
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(cls_name); ++i)
    if (matches(PyTuple_GET_ITEM(cls_name, i))) return true;
  return false;
}

bool CSingleResolvedInfo::DefinedNameMatches(PyObject* name, bool ignore_subscripts, bool ignore_indicies) {
  if (PyTuple_Check(name)) {
    py::Recursion deeper;
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(name); ++i)
      if (DefinedNameMatches(PyTuple_GET_ITEM(name, i), ignore_subscripts, ignore_indicies)) return true;
    return false;
  }
  py::Object own = GetDefinedScopeName(), wanted = py::Object::Share(name);
  if (own.IsNone() && (ignore_subscripts || ignore_indicies)) return false;
  if (ignore_subscripts)
    own = RemoveAllScopeNameSubscripts(own.get()), wanted = RemoveAllScopeNameSubscripts(wanted.get());
  if (ignore_indicies) own = RemoveAllScopeIndicies(own.get()), wanted = RemoveAllScopeIndicies(wanted.get());
  return py::Equal(own.OrNone(), wanted.OrNone());
}

py::Object CSingleResolvedInfo::GetDefinedScopeName() {
  if (kind() == kModuleKind) return py::MakeStr("");
  py::Ref<CScope> defined = GetDefinedScope();
  return defined ? defined->name : py::Object();
}

// ---- scopes

py::Ref<CScope> CSingleResolvedInfo::GetDefinedScope() {
  if (!IsDefOrClassKind(kind()) && kind() != kDefLineScopeKind && kind() != kModuleKind) return {};
  if (!_cached_named_scope) _cached_named_scope = NormalizedScope(loc().get(), DefinedName().ToStr().get());
  return _cached_named_scope;
}

py::Ref<CScope> CSingleResolvedInfo::GetClassScope() {
  if (kind() == kClassKind) return GetDefinedScope();
  if (kind() == kInstanceKind) return scope;
  if (kind() == kTypedLiteralKind && !_cached_named_scope) _cached_named_scope = ScopeOfLiteral();
  return kind() == kTypedLiteralKind ? _cached_named_scope : nullptr;
}

// The class of a literal is a builtin one, unless its name says from which module it is imported.
py::Ref<CScope> CSingleResolvedInfo::ScopeOfLiteral() const {
  py::Object name = GetClassNameOfInstance(), cls_loc;
  if (py::Ref<CPlaceStash> locations = GetLocCache()) {
    py::Object found = ExprOps().GetLocAndScopeFromDotImportStr({name.get()});
    PyObject *import_loc = PyTuple_GET_ITEM(found.get(), 0), *import_name = PyTuple_GET_ITEM(found.get(), 1);
    if (import_loc != Py_None && import_name != Py_None)
      cls_loc = py::Object::Share(import_loc), name = py::Object::Share(import_name);
    else cls_loc = locations->GetBuiltinLoc();
  }
  return NormalizedScope(cls_loc.IsNone() ? loc().get() : cls_loc.get(), name.get());
}

py::Ref<CScope> CSingleResolvedInfo::GetInstanceScope() {
  return IsInstance() ? GetClassScope()->InstanceForClass() : nullptr;
}

Term CSingleResolvedInfo::GetClassAsScopedExpr() {
  py::Ref<CScope> cls = GetClassScope();
  return cls ? cls->AsExpr() : nullptr;
}

// ---- pieces of the record

py::Object CSingleResolvedInfo::GetTypeHintBytes() const {
  return IsTypeHint() ? py::MakeBytes(Text().substr(kPrefixLen)) : py::Object();
}

TextPiece CSingleResolvedInfo::InstanceHint() const {
  if (!IsTypeHint()) return {};
  std::string_view hint = Text().substr(kPrefixLen);
  if (hint.starts_with(kTypingModuleSymbolDot)) hint.remove_prefix(kTypingModuleSymbolDot.size());
  if (!hint.starts_with("Type[")) return {};
  hint.remove_prefix(strlen("Type["));
  Py_ssize_t end = FindNonNested(hint, "]");
  return end < 0 ? TextPiece() : hint.substr(0, end);
}

py::Object CSingleResolvedInfo::GetInstanceHintFromClassHint() const {
  TextPiece hint = InstanceHint();
  return hint.IsNone() ? py::Object() : py::MakeBytes(hint);
}

py::Object CSingleResolvedInfo::GetPlainEquivBytes() const {
  if (Text().starts_with(kPlainEquivSpec)) return py::MakeBytes(Text().substr(kPrefixLen));
  return Text().starts_with(':') ? py::Object() : py::Object(ibytes);
}

py::Object CSingleResolvedInfo::GetImportName() const { return PackedOps().UnpackFullImportName(Text()); }

py::Object CSingleResolvedInfo::UnpackSetInfo() const {
  return kind() == kSetKind ? IntIn(Text().substr(kPrefixLen)) : py::Object();
}

py::Object CSingleResolvedInfo::UnpackDecoratorInfo() const {
  py::Object nothing = py::MakeTuple(py::Object(), py::Object());
  if (!IsDecorator()) return nothing;
  std::string_view parts[2];
  int count = 0;
  for (std::string_view part : NonNestedParts(Text().substr(kPrefixLen), ' ')) {
    if (count == 2) return nothing;
    parts[count++] = part;
  }
  return count == 2 ? py::MakeTuple(IntIn(parts[0]), py::MakeBytes(parts[1])) : nothing;
}

// With their brackets; None when it has none.
py::Object CSingleResolvedInfo::Subscripts() const {
  TextPiece name;
  if (IsTypeHint()) name = IsClassHint() ? InstanceHint() : TextPiece(Text().substr(kPrefixLen));
  else if (IsDef()) name = LeafOfScopeName(DefinedName());
  else if (name = ClassName(); !name.IsNone()) name = LeafOfScopeName(name);
  return name.IsNone() ? py::Object() : SplitSuffixes(name.ToStr().get()).subscripts;
}

py::Object CSingleResolvedInfo::GetFullyScopedSubscripts() const {
  py::Object subscripts = Subscripts();
  if (subscripts.IsNone()) return {};
  py::Object terms = SplitSubscripts({subscripts.get()});
  Py_ssize_t count = PyList_GET_SIZE(terms.get());
  for (Py_ssize_t i = 0; i < count; ++i)
    py::Check(PyList_SetItem(terms.get(), i, scope->ExprIn(PyList_GET_ITEM(terms.get(), i)).release()));
  return count ? terms : py::Object();
}
