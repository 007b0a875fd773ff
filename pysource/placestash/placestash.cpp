/*
 * Answers questions about locations with a fixed no or None, except that GetPrimaryLocation gives
 * back the location it got. GetLocCache asks the analysis manager for its stash and makes a fresh
 * one when there is no manager.
 */
#include "pysource/placestash/placestash.hpp"

void CPlaceStash::Init(PyObject*) {}

bool CPlaceStash::IsBuiltinLoc(PyObject*) { return false; }
bool CPlaceStash::IsTypingLoc(PyObject*) { return false; }
py::Object CPlaceStash::GetBuiltinLoc() { return {}; }
py::Object CPlaceStash::GetTypingLoc() { return {}; }
bool CPlaceStash::IsTypeshedPyi(PyObject*) { return false; }
bool CPlaceStash::IsStdlibModule(PyObject*) { return false; }
py::Object CPlaceStash::GetPrimaryLocation(PyObject* loc) { return py::Object::Share(loc); }
py::Object CPlaceStash::GetPrimaryLocForImportName(PyObject*) { return {}; }

py::Ref<CPlaceStash> GetLocCache() {
  static py::Variable manager;
  if (!manager) manager = py::Import("pysource.manager");
  // Names the keyword for the call below, which passes no positional arguments: Python sees
  // check=False.
  static PyObject* const names = py::MakeTuple(py::ToPython("check")).release();
  py::Object get = py::GetAttr(manager.get(), py::Name<"GetAnalysisMgr">());
  PyObject* check = Py_False;
  py::Object found = py::Object::Take(PyObject_Vectorcall(get.get(), &check, 0, names));
  // Without a manager each call makes another object.
  if (found.IsNone()) return py::New<CPlaceStash>();
  return py::Ref<CPlaceStash>(
      py::Convert<CPlaceStash*>::From(py::GetAttr(found.get(), py::Name<"fLocCache">()).get(), nullptr));
}
