// An expression together with the scope in which it is evaluated.
#pragma once

#include "pysource/records/namefacts/scope.hpp"

class CFullyScopedName : public py::Instance {
 public:
  Location loc;  // of the scope, like scope_name: so that hash and comparison needn't reach into it
  ScopeName scope_name;
  String name;  // the expression
  py::Ref<CScope> scope;
  bool type_hint = false;  // to be read as a type hint

  virtual void _Init(CScope* scope, const String& name, bool type_hint);
  virtual Term ReplaceTypeHint(bool type_hint);
  virtual Term ReplaceName(const StringArg& name);
  // Takes off parentheses around the whole and the prefix records in front of a packed record, which name the location
  // and scope it is meant in.
  virtual Term UnwrapAndPopPrefixes();
  virtual py::ListOf<String> GetOneTermParts();  // the leading atom and its trailers, as SplitTrailers finds them
  virtual bool IsOneTerm();
  virtual py::Ref<CScope> GetAsScope();                             // that the expression names as a child, or empty
  virtual bool IsSubscriptedName(bool require_subscripts = false);  // x or x[int]
  virtual bool IsSubscriptedDottedName(bool require_subscripts = false, bool require_attr = false);  // x.y[0].z

  Py_hash_t Hash();

  template <class T>
  struct FromPython : py::Instance::FromPython<T> {
    PY_OVERRIDES(void, _Init, (CScope * scope, const String& name, bool type_hint), (scope, name, type_hint))
    PY_OVERRIDES(Term, ReplaceTypeHint, (bool type_hint), (type_hint))
    PY_OVERRIDES(Term, ReplaceName, (const StringArg& name), (name))
    PY_OVERRIDES(Term, UnwrapAndPopPrefixes, (), ())
    PY_OVERRIDES(py::ListOf<String>, GetOneTermParts, (), ())
    PY_OVERRIDES(bool, IsOneTerm, (), ())
    PY_OVERRIDES(py::Ref<CScope>, GetAsScope, (), ())
    PY_OVERRIDES(bool, IsSubscriptedName, (bool require_subscripts), (require_subscripts))
    PY_OVERRIDES(bool, IsSubscriptedDottedName, (bool require_subscripts, bool require_attr),
                 (require_subscripts, require_attr))
  };

  py::CachedHash _cached_hash_value;
};

inline Term FullyScopedNameWithScope(const py::Ref<CScope>& scope, const StringArg& name, bool type_hint = false) {
  return scope.For("loc").ExprIn(name, type_hint);
}
Term FullyScopedName(const Location& loc, const ScopeName& scope_name, const StringArg& name, bool type_hint = false);
Term FullyScopedForScopeName(const Location& loc, const ScopeName& scope_name);  // names it, seen from its parent
