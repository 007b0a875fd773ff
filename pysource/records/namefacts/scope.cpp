#include "pysource/records/namefacts/scope.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/textkit/textkit.hpp"

static void CheckScopeName(PyObject* name, PyObject* unspecialized_name) {
  if (!PyUnicode_Check(name)) py::Raise(PyExc_AssertionError, "Not a str: %R", name);
  std::string_view text = py::ViewStr(name);
  if (!text.empty() && text != kWildcardScope && text[0] != '<' &&
      !IsIdentifierCharAtUtf8Pos(text.data(), 0, PY_SSIZE_T_MAX, true))
    py::Raise(PyExc_AssertionError, "Invalid scope name: %R", name);
  py::Assert(unspecialized_name == name || unspecialized_name == Py_None || !py::Equal(unspecialized_name, name));
}

static py::Object RequireStr(PyObject* o) {
  if (!PyUnicode_CheckExact(o)) py::RaiseExpected("str", o);
  return py::Object::Share(o);
}

void CScope::_Init(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, CScope* parent,
                   CScope* unspecialized) {
  if (py::gAssertions) CheckScopeName(scope_name, unspecialized_name);
  this->loc = py::Object::ShareUnlessNone(loc);
  name = RequireStr(scope_name);
  _unspecialized_name = unspecialized_name == Py_None ? nullptr : RequireStr(unspecialized_name);
  _cached_hash_value = {};
  _fParent = py::Ref<CScope>(parent);
  _fUnspecialized = py::Ref<CScope>(unspecialized);
  fStableLoc = _ClassifyStableLoc(loc);
  fPrimaryScanned = false;
}

py::Ref<CScope> CScope::Parent() {
  if (!_fParent && !IsTopLevelModule()) _fParent = NormalizedScope(loc.OrNone(), ParentName().get());
  return _fParent;
}

py::Ref<CScope> CScope::Unspecialized() {
  if (_fUnspecialized) return _fUnspecialized;
  PyObject* unspecialized_name = UnspecializedName();
  if (unspecialized_name == name.get()) return py::Ref<CScope>(this);
  return _fUnspecialized = NormalizedScope(loc.OrNone(), unspecialized_name, unspecialized_name);
}

py::Ref<CScope> CScope::SpecializedScope(py::Str subscripts) {
  if (py::gAssertions) py::Assert(LeafSubscripts().IsNone());
  py::Object specialized = AppendScopeSubscripts(name.get(), subscripts);
  return NormalizedScope(loc.OrNone(), specialized.get(), UnspecializedName(), _fParent.native(),
                         Unspecialized().native());
}

bool CScope::IsInstance() const { return IsInstanceScope(name.get()); }
bool CScope::IsLeafSpecialized() { return IsSpecialized() && LeafScopeNameHasSubscripts(name.get()); }

py::Ref<CScope> CScope::ClassForInstance() {
  return NormalizedScope(loc.OrNone(), GetClassForInstanceName(name.get()).get(), Py_None, _fParent.native());
}
py::Ref<CScope> CScope::InstanceForClass() {
  return NormalizedScope(loc.OrNone(), GetInstanceNameForClass(name.get()).get(), Py_None, _fParent.native());
}
py::Ref<CScope> CScope::ModuleScope() { return IsTopLevelModule() ? py::Ref<CScope>(this) : GlobalScope(loc.OrNone()); }

py::Ref<CScope> CScope::ChildScope(py::Str child_scope_name, bool child_normalized) {
  py::Object child = child_normalized ? py::Object::Share(child_scope_name) : EnsureScopeNameIndicies(child_scope_name);
  std::string_view child_name = GetUtf8PtrAndSize(child.get());
  bool is_direct = !child_name.empty() && FindLastScopeNameSep(child_name) < 0;
  return NormalizedScope(loc.OrNone(), JoinTwoScopeNames(name.get(), child.get()).get(), Py_None,
                         is_direct ? this : nullptr);
}
py::Ref<CScope> CScope::ChildTypeAliasScope(py::Str type_alias_name) {
  return ChildScope(ScopeNameOps().LeafTypeAliasPseudoName(type_alias_name).get());
}
py::Ref<CScope> CScope::ChildDefLineScope(py::Str def_name) {
  return ChildScope(ScopeNameOps().LeafDefLinePseudoName(def_name).get());
}
py::Ref<CScope> CScope::GetDefLineScope() {
  if (IsTopLevelModule()) return {};
  return Parent()->ChildDefLineScope(LeafName(true, true).get());
}

Term CScope::ExprIn(PyObject* expr, bool type_hint) { return FullyScopedNameWithScope(this, expr, type_hint); }
Term CScope::AsExpr() {
  if (IsTopLevelModule()) return ExprIn(kModuleScopeName.get());
  return Parent()->ExprIn(LeafName(true, true).get());
}

py::Ref<CScope> CScope::ReplaceLoc(PyObject* loc) {
  if (loc == this->loc.OrNone()) return py::Ref<CScope>(this);
  return NormalizedScope(loc, name.get(), _unspecialized_name.OrNone());
}
py::Ref<CScope> CScope::GetScopeInPrimaryLoc() {
  auto stash = GetLocCache();
  if (stash.IsNone()) return {};
  py::Object primary = stash->GetPrimaryLocation(loc.OrNone());
  return primary.OrNone() == loc.OrNone() ? nullptr : ReplaceLoc(primary.OrNone());
}
py::Ref<CScope> CScope::ReplaceName(py::Str scope_name, bool normalized) {
  if (py::Equal(scope_name, name.get())) return py::Ref<CScope>(this);
  return normalized ? NormalizedScope(loc.OrNone(), scope_name) : Scope(loc.OrNone(), scope_name);
}

bool CScope::NameMatches(PyObject* to_match, bool ignore_index, bool ignore_subscripts) const {
  auto matches = [&](PyObject* other) {
    return ScopeNameOps().NamesMatch(name.get(), other, ignore_index, ignore_subscripts);
  };
  if (!PyTuple_Check(to_match)) return matches(to_match);
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(to_match); ++i)
    if (matches(PyTuple_GET_ITEM(to_match, i))) return true;
  return false;
}

py::Object CScope::LeafName(bool include_index, bool include_subscripts) const {
  py::Object leaf = LeafScopeName(name.get());
  if (include_index && include_subscripts) return leaf;
  ScopeNameSuffixes split = SplitSuffixes(leaf.get());
  if (include_index) return AppendScopeIndex(split.name.get(), split.index.get());
  if (include_subscripts && split.subscripts) return AppendScopeSubscripts(split.name.get(), split.subscripts.get());
  return split.name;
}
py::Object CScope::LeafSubscripts() const { return SplitSuffixes(name.get()).subscripts; }
py::Object CScope::LeafSubTermList() {
  py::Object subscripts = LeafSubscripts();
  return subscripts ? ExprOps().SplitSubscriptsIntoTerms(subscripts.get(), Parent().native()) : subscripts;
}
py::Ref<CScope> CScope::UnspecializedLeaf() {
  if (!IsSpecialized()) return py::Ref<CScope>(this);
  return NormalizedScope(loc.OrNone(), ScopeNameOps().RemoveLeafSubscripts(name.get()).get(), Py_None,
                         _fParent.native());
}

Py_hash_t CScope::Hash() {
  return _cached_hash_value([&] { return py::Hash(py::MakeTuple(loc, name).get()); });
}

py::Object CScope::Compare(PyObject* other, int operation) {
  if (operation != Py_EQ && operation != Py_NE && operation != Py_LT) return py::Object::Share(Py_NotImplemented);
  auto* scope = py::NativeOrNull<CScope>(other);
  if (operation == Py_LT) {  // holds only when both are less: no order to sort by
    if (!scope || scope == this) return py::ToPython(false);
    py::Object less = py::Object::Take(PyObject_RichCompare(loc.OrNone(), scope->loc.OrNone(), Py_LT));
    return py::IsTrue(less.get()) ? py::Object::Take(PyObject_RichCompare(name.get(), scope->name.get(), Py_LT)) : less;
  }
  bool equal =
      scope == this || (scope && loc.get() == scope->loc.get() && PyUnicode_Equal(name.get(), scope->name.get()));
  return py::ToPython(equal == (operation == Py_EQ));
}

bool SortsBefore(const py::Ref<CScope>& a, const py::Ref<CScope>& b) {
  if (!a || !b) return bool(b);
  return Location(a->loc) != Location(b->loc) ? SortsBefore(Location(a->loc), Location(b->loc))
                                              : SortsBefore(String(a->name), String(b->name));
}

py::Object CScope::Repr() const {
  return py::Format("CScope(%U, %R)", py::Object::Take(PyObject_Format(loc.OrNone(), nullptr)).get(), name.get());
}
