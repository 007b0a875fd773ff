// The beginning and the end of a module object.
#include "model.h"

namespace {

// Fills the State of a module object and empties it again. InitModule gives the interpreter the
// definition; StartModel then takes what it needs from the interpreter, reads the event ids,
// requests the slots and creates the classes, stopping at the first failure. VisitModel and
// ClearModel serve the garbage collector and both walk the references through Objects, so they
// agree on what the state owns.
bool ReadEventIds(State& s, PyObject* monitoring) {
  const struct {
    const char *name, *attribute;
    Py_ssize_t* id;
  } events[] = {{"LINE", "kPyLineEventId", &s.kPyLineEventId},
                {"PY_START", "kPyStartEventId", &s.kPyStartEventId},
                {"PY_RETURN", "kPyReturnEventId", &s.kPyReturnEventId},
                {"PY_YIELD", "kPyYieldEventId", &s.kPyYieldEventId},
                {"PY_RESUME", "kPyResumeEventId", &s.kPyResumeEventId}};
  s.kSysMonitoringDisable = Get(monitoring, "DISABLE").release();
  Owned ids = s.kSysMonitoringDisable ? Get(monitoring, "events") : Owned();
  for (const auto& event : events) {
    Owned id = Get(ids, event.name);
    if (!id) return false;
    *event.id = py.PyLong_AsSsize_t(id);
    if ((*event.id == -1 && py.PyErr_Occurred()) || !AddToModule(s, event.attribute, id)) return false;
  }
  return true;
}

bool CreateSlots(State& s) {
  // A code object drops what is in its slot as it goes; the rest is done by the weak reference of its state object.
  s._gCodeExtraIndex = py._PyEval_RequestCodeExtraIndex(reinterpret_cast<freefunc>(py.Py_DecRef));
  // -1 without an exception is accepted: events then find no state by PeekPerCodeObject and take
  // the longer way.
  if (s._gCodeExtraIndex == -1 && py.PyErr_Occurred()) return false;
  s._gPerThreadTssKey = py.PyThread_tss_alloc();
  if (!s._gPerThreadTssKey || py.PyThread_tss_create(s._gPerThreadTssKey) != 0) {
    // PyThread_tss_create reports failure without setting an exception, but false has to come with
    // one.
    if (!py.PyErr_Occurred()) py.PyErr_NoMemory();
    return false;
  }
  return true;
}

// The state begins with its objects.
std::span<PyObject*> Objects(State& s) {
  // Ends just before `module`, which is borrowed. Any member placed ahead of it must be an object
  // reference, or it would be visited and released as one.
  return {&s.kSysMonitoringDisable, offsetof(State, module) / sizeof(PyObject*)};
}

}  // namespace

State* StateOf(PyObject* module) { return static_cast<State*>(py.PyModule_GetState(module)); }

PyObject* InitModule(XPyModuleDef& def) {
  static PyModuleDef* known;
  if (XPy_Initialize() != 0) return nullptr;
  // Made once and kept for the process, however often the module is initialized.
  if (!known) known = XPy_CreatePy3ModuleDef(&def);
  return known && py.PyModuleDef_Init ? py.PyModuleDef_Init(known) : nullptr;
}

bool StartModel(State& s, PyObject* monitoring) {
  if (!monitoring) return false;
  Owned object = Get(Owned(py.PyImport_ImportModule("builtins")), "object");
  s._gThreadingModule = py.PyImport_ImportModule("threading");
  // A plain object equals only itself, so no other key can be mistaken for it.
  s._gThreadStateDictKey = Call(object).release();
  s._gInternalPathnameDict = py.PyDict_New();
  s._gThisProcessPid = py.cached_pid;
  if (!s._gThreadingModule || !s._gThreadStateDictKey || !s._gInternalPathnameDict) return Missing();
  if (!ReadEventIds(s, monitoring) || !CreateSlots(s) || !CreateFunctionType(s) || !AddSharedFunctions(s)) return false;
  if (!CreateInitialCallbackClass(s) || !CreatePerCodeObjectClass(s) || !CreatePerFileClass(s) ||
      !CreatePerThreadClass(s) || !CreateThreadEndClasses(s))
    return false;
  for (ClassId id : {kInitialCallback, kPerCodeObject, kPerFile, kPerThread}) {
    if (!AddToModule(s, s.classes[id]->name, s.class_types[id])) return false;
  }
  return true;
}

int VisitModel(PyObject* module, visitproc visit, void* arg) {
  for (PyObject* o : Objects(*StateOf(module))) {
    if (int stop = o ? visit(o, arg) : 0) return stop;
  }
  return visit(TypeOf(module), arg);
}

int ClearModel(PyObject* module) {
  State& s = *StateOf(module);
  // Goes first, because releasing the objects below can run Python code that comes back into this
  // module.
  s._gThisProcessPid = 0;  // no event and no function gets any further
  if (s._gPerThreadTssKey) py.PyThread_tss_free(s._gPerThreadTssKey);
  s._gPerThreadTssKey = nullptr;
  for (PyObject*& o : Objects(s)) ClearRef(o);
  return 0;
}
