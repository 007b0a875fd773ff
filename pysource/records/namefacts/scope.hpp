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
bool SortsBefore(const Term& a, const Term& b);

class CScope final : public py::Instance {
 public:
  static constexpr int kKept = 200;

  PyObject* weak_references = nullptr;
  py::Object loc;
  py::Object name = py::Object::Share(kModuleScopeName.get());  // a normalized scope name
  py::Object _unspecialized_name;  // these three are filled when first asked for. The very name when it has no
  py::Ref<CScope> _fParent;        // subscripts: IsSpecialized compares the objects
  py::Ref<CScope> _fUnspecialized;
  py::CachedHash _cached_hash_value;
  bool fStableLoc = false;       // the location can't change while the IDE runs
  bool fPrimaryScanned = false;  // the scope's own scan has stored its records

  ~CScope() override;
  void _Init(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name = Py_None, CScope* parent = nullptr,
             CScope* unspecialized = nullptr);

  // Empty where there is none: the module's top level has no parent.
  py::Ref<CScope> Parent();
  py::Ref<CScope> Unspecialized();
  py::Ref<CScope> SpecializedScope(py::Str subscripts);
  bool IsInstance() const;
  bool IsSpecialized() { return UnspecializedName() != name.get(); }
  bool IsLeafSpecialized();
  py::Ref<CScope> ClassForInstance();
  py::Ref<CScope> InstanceForClass();
  py::Ref<CScope> ModuleScope();
  py::Ref<CScope> ChildScope(py::Str child_scope_name, bool child_normalized = false);
  py::Ref<CScope> ChildTypeAliasScope(py::Str type_alias_name);
  py::Ref<CScope> ChildDefLineScope(py::Str def_name);
  py::Ref<CScope> GetDefLineScope();
  PyObject* UnspecializedName() {
    if (!_unspecialized_name) _unspecialized_name = RemoveAllScopeNameSubscripts(name.get());
    return _unspecialized_name.get();
  }
  py::Object ParentName() const { return ParentScopeName(name.get()); }
  py::Object ParentAndLeaf() const { return ParentAndLeafScopeNames(name.get()); }
  bool IsTopLevelModule() const { return PyUnicode_GET_LENGTH(name.get()) == 0; }
  Term ExprIn(PyObject* expr, bool type_hint = false);
  py::Ref<CScope> ReplaceLoc(PyObject* loc);
  py::Ref<CScope> GetScopeInPrimaryLoc();  // empty when this is it
  py::Ref<CScope> ReplaceName(py::Str scope_name, bool normalized = false);
  Term AsExpr();
  bool NameMatches(PyObject* to_match, bool ignore_index = false, bool ignore_subscripts = false) const;
  py::Object LeafName(bool include_index = false, bool include_subscripts = false) const;
  py::Object LeafSubscripts() const;
  py::Object LeafSubTermList();  // list of CFullyScopedName, or None
  py::Ref<CScope> UnspecializedLeaf();

  Py_hash_t Hash();
  py::Object Compare(PyObject* other, int operation);
  py::Object Repr() const;
};

using Scopes = OrderedSet<py::Ref<CScope>, 4>;
bool SortsBefore(const py::Ref<CScope>& a, const py::Ref<CScope>& b);  // by URL and name

// Keeps the one object for each location and name, without keeping it alive.
class _CScopeCache final : public py::Instance {
 public:
  py::Object _fScopeDict = py::MakeDict();    // (location, scope name) -> weak reference
  py::Object _fWeakRefDict = py::MakeDict();  // and back

  PY_COLLECTED(py::Instance, _fScopeDict, _fWeakRefDict, _fRefCallback)

  // parent and unspecialized are scopes or None.
  py::Ref<CScope> Get(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name = Py_None,
                      PyObject* parent = Py_None, PyObject* unspecialized = Py_None);
  py::Ref<CScope> GetNormalized(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name = Py_None,
                                PyObject* parent = Py_None, PyObject* unspecialized = Py_None);
  void _Remove(PyObject* ref, PyObject* key);
  void _CB_RefDealloc(PyObject* ref) { _Remove(ref, Py_None); }
  void ReclassifyStableLocs();

 private:
  py::Object _fRefCallback;

  py::Ref<CScope> FindLive(PyObject* key);
};

// The scope of a name; Scope normalizes it first. What the caller knows of the scope already is used when it is new.
py::Ref<CScope> Scope(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name = Py_None,
                      CScope* parent = nullptr, CScope* unspecialized = nullptr);
py::Ref<CScope> NormalizedScope(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name = Py_None,
                                CScope* parent = nullptr, CScope* unspecialized = nullptr);
py::Ref<CScope> GlobalScope(PyObject* loc);    // the module's top level
py::Ref<CScope> WildcardScope(PyObject* loc);  // stands for every scope of the file

// Whether a location lies in the builtins, the standard library or typeshed. Scopes remember the answer until they are
// classified anew.
bool _ClassifyStableLoc(PyObject* loc);
void ReclassifyStableLocs();
inline void MarkPrimaryScanned(CScope* scope) {
  if (scope) scope->fPrimaryScanned = true;
}
