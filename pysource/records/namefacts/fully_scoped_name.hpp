// An expression together with the scope in which it is evaluated.
#pragma once

#include "pysource/records/namefacts/scope.hpp"

class CFullyScopedName : public py::Instance {
 public:
  py::Object loc;  // of the scope, like scope_name: so that hash and comparison needn't reach into it
  py::Object scope_name;
  py::Object name;  // the expression
  py::Ref<CScope> scope;
  bool type_hint = false;  // to be read as a type hint

  virtual void _Init(CScope* scope, py::Str name, bool type_hint);
  virtual Term ReplaceTypeHint(bool type_hint);
  virtual Term ReplaceName(py::Str name);
  // Takes off parentheses around the whole and the prefix records in front of a packed record, which name the location
  // and scope it is meant in.
  virtual Term UnwrapAndPopPrefixes();
  virtual py::Own<py::List> GetOneTermParts();  // the leading atom and its trailers, or None
  virtual bool IsOneTerm();
  virtual py::Ref<CScope> GetAsScope();                             // that the expression names as a child, or empty
  virtual bool IsSubscriptedName(bool require_subscripts = false);  // x or x[int]
  virtual bool IsSubscriptedDottedName(bool require_subscripts = false, bool require_attr = false);  // x.y[0].z

  Py_hash_t Hash();
  py::Object Compare(PyObject* other, int operation) const;
  py::Object Repr() const;

  template <class T>
  struct FromPython : py::Instance::FromPython<T> {
    PY_OVERRIDES(void, _Init, (CScope * scope, py::Str name, bool type_hint), (scope, name, type_hint))
    PY_OVERRIDES(Term, ReplaceTypeHint, (bool type_hint), (type_hint))
    PY_OVERRIDES(Term, ReplaceName, (py::Str name), (name))
    PY_OVERRIDES(Term, UnwrapAndPopPrefixes, (), ())
    PY_OVERRIDES(py::Own<py::List>, GetOneTermParts, (), ())
    PY_OVERRIDES(bool, IsOneTerm, (), ())
    PY_OVERRIDES(py::Ref<CScope>, GetAsScope, (), ())
    PY_OVERRIDES(bool, IsSubscriptedName, (bool require_subscripts), (require_subscripts))
    PY_OVERRIDES(bool, IsSubscriptedDottedName, (bool require_subscripts, bool require_attr),
                 (require_subscripts, require_attr))
  };

  py::CachedHash _cached_hash_value;
};

// Texts are str or UTF-8 bytes.
Term FullyScopedNameWithScope(CScope* scope, PyObject* name, bool type_hint = false);
Term FullyScopedName(PyObject* loc, PyObject* scope_name, PyObject* name, bool type_hint = false);
Term FullyScopedForScopeName(PyObject* loc,
                             PyObject* scope_name);  // names it, seen from its parent
