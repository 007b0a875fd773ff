// A scope: the handle for one scope name in one location. While anybody holds it there is one object for the pair, so
// scopes are compared by identity; nothing else keeps them.
#pragma once

#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
#include "pysource/text/ordered.hpp"

class CFullyScopedName;

// An expression with the scope in which it is read (fully_scoped_name.hpp). Terms compare and hash by value.
using Term = py::Ref<CFullyScopedName>;
bool operator==(const Term& a, const Term& b);
size_t HashOf(const Term& term);
template <class State>
State AbslHashValue(State state, const Term& term) {
  return State::combine(std::move(state), HashOf(term));
}

using Terms = absl::InlinedVector<Term, 2>;

inline ScopeName ModuleScopeName() { return ScopeName(py::Object::Share(kModuleScopeName.get())); }
inline ScopeName WildcardScopeName() { return ScopeName(py::Object::Share(kWildcardScope.get())); }

class CScope final : public py::Instance {
 public:
  static constexpr int kKept = 200;

  PyObject* weak_references = nullptr;
  Location loc;
  ScopeName name = ModuleScopeName();  // normalized
  ScopeName _unspecialized_name;       // these three are filled when first asked for. The very name when it has no
  py::Ref<CScope> _fParent;            // subscripts: IsSpecialized compares the objects
  py::Ref<CScope> _fUnspecialized;
  py::CachedHash _cached_hash_value;
  bool fStableLoc = false;       // the location can't change while the IDE runs
  bool fPrimaryScanned = false;  // the scope's own scan has stored its records

  ~CScope() override;

  // Empty where there is none: the module's top level has no parent.
  py::Ref<CScope> Parent();
  py::Ref<CScope> Unspecialized();
  py::Ref<CScope> SpecializedScope(std::string_view subscripts);
  bool IsInstance() const { return IsInstanceScope(name); }
  bool IsSpecialized() { return UnspecializedName().get() != name.get(); }
  bool IsLeafSpecialized();
  py::Ref<CScope> ClassForInstance();
  py::Ref<CScope> InstanceForClass();
  py::Ref<CScope> ModuleScope();
  py::Ref<CScope> ChildScope(const ScopeNameArg& child_scope_name, bool child_normalized = false);
  py::Ref<CScope> ChildTypeAliasScope(std::string_view type_alias_name);
  py::Ref<CScope> ChildDefLineScope(std::string_view def_name);
  py::Ref<CScope> GetDefLineScope();
  const ScopeName& UnspecializedName() {
    if (!_unspecialized_name) _unspecialized_name = RemoveAllScopeNameSubscripts(name);
    return _unspecialized_name;
  }
  ScopeName ParentName() const { return ParentScopeName(name); }
  std::pair<ScopeName, ScopeName> ParentAndLeaf() const { return ParentAndLeafScopeNames(name); }
  bool IsTopLevelModule() const { return PyUnicode_GET_LENGTH(name.get()) == 0; }
  Term ExprIn(const StringArg& expr, bool type_hint = false);
  py::Ref<CScope> ReplaceLoc(const Location& loc);
  py::Ref<CScope> GetScopeInPrimaryLoc();  // empty when this is it
  py::Ref<CScope> ReplaceName(const ScopeName& scope_name, bool normalized = false);
  Term AsExpr();
  bool NameMatches(std::string_view to_match, bool ignore_index = false, bool ignore_subscripts = false) const {
    return ScopeNameOps().NamesMatch(name, to_match, ignore_index, ignore_subscripts);
  }
  ScopeName LeafName(bool include_index = false, bool include_subscripts = false) const;
  TextPiece LeafSubscripts() const { return CutSuffixes(name).subscripts; }  // with their brackets
  Terms LeafSubTermList();                                                   // the same as terms of the parent scope
  py::Ref<CScope> UnspecializedLeaf();

  Py_hash_t Hash();
};

using Scopes = OrderedSet<py::Ref<CScope>, 4>;
bool SortsBefore(const py::Ref<CScope>& a, const py::Ref<CScope>& b);  // by URL and name

// The scope of a name; Scope normalizes it first. What the caller knows of the scope already is used when it is new.
py::Ref<CScope> Scope(const Location& loc, const ScopeName& scope_name, const ScopeName& unspecialized_name = {},
                      CScope* parent = nullptr, CScope* unspecialized = nullptr);
py::Ref<CScope> NormalizedScope(const Location& loc, const ScopeName& scope_name,
                                const ScopeName& unspecialized_name = {}, CScope* parent = nullptr,
                                CScope* unspecialized = nullptr);
py::Ref<CScope> GlobalScope(const Location& loc);    // the module's top level
py::Ref<CScope> WildcardScope(const Location& loc);  // stands for every scope of the file

// Whether a location lies in the builtins, the standard library or typeshed. Scopes remember the answer until they are
// classified anew.
bool _ClassifyStableLoc(const Location& loc);
void ReclassifyStableLocs();
inline void MarkPrimaryScanned(CScope* scope) {
  if (scope) scope->fPrimaryScanned = true;
}
