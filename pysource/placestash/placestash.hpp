// What is known of locations: which belong to the builtins, to typing, to the standard library; their primary ones.
#pragma once

#include "binding/binding.hpp"

class CPlaceStash final : public py::Instance {
 public:
  void Init(PyObject* ana_mgr);  // None: a stash that knows nothing

  bool IsBuiltinLoc(PyObject* loc);
  bool IsTypingLoc(PyObject* loc);
  py::Object GetBuiltinLoc();  // None while it isn't known
  py::Object GetTypingLoc();
  bool IsTypeshedPyi(PyObject* loc);
  bool IsStdlibModule(PyObject* loc);
  py::Object GetPrimaryLocation(PyObject* loc);
  py::Object GetPrimaryLocForImportName(PyObject* name);  // None when there is none
};

// The analysis manager's; a new one that knows nothing while there is no manager.
py::Ref<CPlaceStash> GetLocCache();
