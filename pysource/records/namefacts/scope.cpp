/*
 * Finds the relatives of a scope, such as its parent, children, specialized forms or the same name
 * in another location, and pairs expressions with it as terms. Most steps work out a name and ask
 * NormalizedScope for the one object that stands for it. Relatives passed along are used only if
 * that object has to be made.
 */
#include "pysource/records/namefacts/scope.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/textkit/textkit.hpp"

py::Ref<CScope> CScope::Parent() {
  if (!_fParent && !IsTopLevelModule()) _fParent = NormalizedScope(loc, ParentName());
  return _fParent;
}

// A scope without subscripts returns itself but stores nothing: a counted reference to itself
// would keep it alive for good.
py::Ref<CScope> CScope::Unspecialized() {
  if (_fUnspecialized) return _fUnspecialized;
  if (!IsSpecialized()) return py::Ref<CScope>(this);
  // The name given twice marks a new scope as its own unspecialized form.
  return _fUnspecialized = NormalizedScope(loc, UnspecializedName(), UnspecializedName());
}

py::Ref<CScope> CScope::SpecializedScope(std::string_view subscripts) {
  if (py::gAssertions) py::Assert(LeafSubscripts().IsNone());
  // Only the leaf changes, so the parent is shared. If nobody has asked for it yet, null goes in
  // and the new scope finds it later.
  return NormalizedScope(loc, AppendScopeSubscripts(name, subscripts), UnspecializedName(), _fParent.native(),
                         Unspecialized().native());
}

bool CScope::IsLeafSpecialized() { return IsSpecialized() && LeafScopeNameHasSubscripts(name); }

py::Ref<CScope> CScope::ClassForInstance() {
  return NormalizedScope(loc, GetClassForInstanceName(name), {}, _fParent.native());
}
py::Ref<CScope> CScope::InstanceForClass() {
  return NormalizedScope(loc, GetInstanceNameForClass(name), {}, _fParent.native());
}
py::Ref<CScope> CScope::ModuleScope() { return IsTopLevelModule() ? py::Ref<CScope>(this) : GlobalScope(loc); }

py::Ref<CScope> CScope::ChildScope(const ScopeNameArg& child_scope_name, bool child_normalized) {
  ScopeName child = child_normalized ? ScopeName(child_scope_name) : EnsureScopeNameIndicies(child_scope_name);
  // This scope is the parent only of a one-part child. With two parts the parent lies between, so
  // null is passed and Parent derives it from the name.
  bool is_direct = !child.empty() && FindLastScopeNameSep(child) < 0;
  return NormalizedScope(loc, child && IsTopLevelModule() ? child : JoinTwoScopeNames(name, child), {},
                         is_direct ? this : nullptr);
}
py::Ref<CScope> CScope::ChildTypeAliasScope(std::string_view type_alias_name) {
  return ChildScope(ScopeNameOps().LeafTypeAliasPseudoName(type_alias_name));
}
py::Ref<CScope> CScope::ChildDefLineScope(std::string_view def_name) {
  return ChildScope(ScopeNameOps().LeafDefLinePseudoName(def_name));
}
py::Ref<CScope> CScope::GetDefLineScope() {
  return IsTopLevelModule() ? nullptr : Parent()->ChildDefLineScope(LeafOfScopeName(name));
}

Term CScope::ExprIn(const StringArg& expr, bool type_hint) {
  Term term = py::New<CFullyScopedName>();
  term->CFullyScopedName::_Init(this, expr, type_hint);
  return term;
}
Term CScope::AsExpr() { return IsTopLevelModule() ? ExprIn(name) : Parent()->ExprIn(LeafScopeName(name)); }

py::Ref<CScope> CScope::ReplaceLoc(const Location& loc) {
  // The parent and unspecialized scopes belong to the old location and stay behind; the
  // unspecialized name holds in both.
  return loc == this->loc ? py::Ref<CScope>(this) : NormalizedScope(loc, name, _unspecialized_name);
}
py::Ref<CScope> CScope::GetScopeInPrimaryLoc() {
  Location primary = GetLocCache()->GetPrimaryLocation(loc);
  return primary == loc ? nullptr : ReplaceLoc(primary);
}
py::Ref<CScope> CScope::ReplaceName(const ScopeName& scope_name, bool normalized) {
  if (scope_name == name) return py::Ref<CScope>(this);
  return normalized ? NormalizedScope(loc, scope_name) : Scope(loc, scope_name);
}

ScopeName CScope::LeafName(bool include_index, bool include_subscripts) const {
  if (include_index && include_subscripts) return LeafScopeName(name);
  ScopeNameSuffixes split = SplitSuffixes(LeafOfScopeName(name));
  if (include_index) return AppendScopeIndex(split.name, split.index);
  return include_subscripts && split.subscripts ? AppendScopeSubscripts(split.name, split.subscripts) : split.name;
}
Terms CScope::LeafSubTermList() {
  TextPiece subscripts = LeafSubscripts();
  return subscripts.IsNone() ? Terms() : ExprOps().SplitSubscriptsIntoTerms(subscripts, Parent());
}
py::Ref<CScope> CScope::UnspecializedLeaf() {
  if (!IsSpecialized()) return py::Ref<CScope>(this);
  // Only the last part loses its subscripts, so the parent keeps its own and can be shared, unlike
  // in Unspecialized.
  return NormalizedScope(loc, StripSubscriptsFromLeafScopeName(name), {}, _fParent.native());
}

Py_hash_t CScope::Hash() {
  // Has to equal the hash of the cache's (location, name) key, from which a new scope's hash is
  // filled.
  return _cached_hash_value([&] { return py::Hash(py::ToPython(std::pair(loc, name)).get()); });
}

bool SortsBefore(const py::Ref<CScope>& a, const py::Ref<CScope>& b) {
  // An empty scope sorts first; two empty ones give false, as a strict order needs.
  if (!a || !b) return bool(b);
  return a->loc != b->loc ? SortsBefore(a->loc, b->loc) : SortsBefore(a->name, b->name);
}
