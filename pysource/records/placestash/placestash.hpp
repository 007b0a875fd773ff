// What is known of locations: which belong to the builtins, to typing, to the standard library; their primary ones.
//
// The IDE's analysis factory knows; its answers are remembered until it says that import resolution has changed.
// Without a factory nothing is known of any location.
#pragma once

#include "pysource/text/handles.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CPlaceStash final : public CDestroyable {
 public:
  py::Object fAnalysisFactory;

  PY_COLLECTED(CDestroyable, fAnalysisFactory, _fBuiltins, _fTyping, _fIsTypeshedPyi, _fIsStdlibModule,
               _fPrimaryLocation, _fPrimaryLocForImportName)

  void Init(PyObject* ana_mgr);
  void Clear();
  void _destroy_impl();

  bool IsBuiltinLoc(const Location& loc);
  bool IsTypingLoc(const Location& loc);
  Location GetBuiltinLoc();  // None while it isn't known
  Location GetTypingLoc();
  bool IsTypeshedPyi(const Location& loc);
  bool IsStdlibModule(const Location& loc);
  Location GetPrimaryLocation(const Location& loc);
  Location GetPrimaryLocForImportName(const String& name);  // None when there is none

 private:
  // Lists of a module's locations, the one that is used first; empty while they aren't known.
  py::Object _fBuiltins, _fTyping;
  py::Object _fIsTypeshedPyi, _fIsStdlibModule, _fPrimaryLocation, _fPrimaryLocForImportName;  // dicts of answers

  const py::Object& _Builtins();
  const py::Object& _Typing();
};

// The analysis manager's. While there is none, one that knows nothing and is nobody's to destroy.
py::Ref<CPlaceStash> GetLocCache();
py::Ref<CPlaceStash> MakeUnattachedStash();
void _InvalidateLocCache(PyObject* obj);
