// The start of the module `runwatch`.
#include "module.h"

#include <initializer_list>

PyObject* gModuleSelf;

static PyObject* start_module() {
  static PyMethodDef functions[100];
  int count = 0;
  for (PyMethodDef* table : {kControlFunctions, kDataFunctions}) {
    for (; table->ml_name; ++table) functions[count++] = *table;
  }
  PyObject* module = XPy_InitModule("runwatch", functions);
  if (!module) return nullptr;
  DPRINTF(kLogCore, "Initialising runwatch\n");
  if (!PythonAtLeast(2, 6)) return fail(py.PyExc_RuntimeError, "Python 2.5 and before are not supported");
  gModuleSelf = NewRef(module);
  // This tracer works through trace functions, not through the interpreter's event monitoring.
  if (py.PyObject_SetAttrString(module, "kUsesSysMonitoring", py.Py_False) != 0 || init_tracercore() != 0)
    return fail(py.PyExc_MemoryError, "Out of memory");
  DPRINTF(kLogCore, "Initialised runwatch\n");
  return module;
}

extern "C" {
XPY_EXPORT PyObject* PyInit_runwatch() { return start_module(); }
XPY_EXPORT void initrunwatch() { start_module(); }
}
