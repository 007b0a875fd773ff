// Where scopes come from. The cache is made of the interpreter's dictionaries and weak references, which Python may
// look into, so it works on the objects as Python gives them and checks them when a scope is new.
#pragma once

#include "pysource/records/namefacts/scope.hpp"

// Keeps the one object for each location and name, without keeping it alive.
class _CScopeCache final : public py::Instance {
 public:
  py::Object _fScopeDict = py::MakeDict();    // (location, scope name) -> weak reference
  py::Object _fWeakRefDict = py::MakeDict();  // and back

  PY_COLLECTED(py::Instance, _fScopeDict, _fWeakRefDict, ref_callback_)

  // parent and unspecialized are scopes or None.
  py::Ref<CScope> Get(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, PyObject* parent,
                      PyObject* unspecialized);
  py::Ref<CScope> GetNormalized(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, PyObject* parent,
                                PyObject* unspecialized);
  void _Remove(PyObject* ref, PyObject* key);
  void _CB_RefDealloc(PyObject* ref) { _Remove(ref, Py_None); }
  void ReclassifyStableLocs();

 private:
  py::Object ref_callback_;

  py::Ref<CScope> FindLive(PyObject* key);
};

// Of the process's cache: Scope and NormalizedScope.
py::Ref<CScope> CachedScope(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name = Py_None,
                            CScope* parent = nullptr, CScope* unspecialized = nullptr);
py::Ref<CScope> CachedNormalizedScope(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, CScope* parent,
                                      CScope* unspecialized);

void FillScope(CScope& scope, PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name,
               CScope* parent = nullptr, CScope* unspecialized = nullptr);
