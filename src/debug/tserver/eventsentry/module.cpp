// The module `eventsentry`: the model with the debug log and the pathnames of the other native modules.
#include "model.h"

bool AddToModule(State& s, const char* name, PyObject* value) { return Set(s.module, name, value); }

static int eventsentry_exec(PyObject* module) {
  State& s = *StateOf(module);
  s = {};
  s.module = module;
  Owned monitoring = Get(Owned(py.PyImport_ImportModule("sys")), "monitoring");
  if (!monitoring) return Raise(py.PyExc_AttributeError, "No sys.monitoring attribute");
  s._gDPData = create_dp_data();
  if (!s._gDPData || !CreatePathnameTables(s)) return py.PyErr_NoMemory(), -1;
  Owned dlog(py.PyImport_ImportModule("vexabase.dlog"));
  s._gLog = Get(dlog, "Log").release();
  s._gLogException = s._gLog ? Get(dlog, "LogException").release() : nullptr;
  return s._gLogException && StartModel(s, monitoring) ? 0 : -1;
}

static int eventsentry_mod_clear(PyObject* module) {
  State& s = *StateOf(module);
  Log(s, kLogCore, "In eventsentry_mod_clear\n");
  ClearModel(module);
  if (s._gCanonicalPathnameData) destroy_file_ops_data(s._gCanonicalPathnameData);
  free_dp_data(s._gDPData);
  s._gCanonicalPathnameData = nullptr;
  s._gDPData = nullptr;
  return 0;
}

extern "C" XPY_EXPORT PyObject* PyInit_eventsentry() {
  static XPyModuleDef def{
      .m_name = MODULE_NAME, .m_size = sizeof(State), .m_exec = eventsentry_exec, .m_clear = eventsentry_mod_clear};
  return InitModule(def);
}

extern "C" XPY_EXPORT PyObject* initeventsentry() { return PyInit_eventsentry(); }
