// The module `eventsentrygen`: the model with everything in Python's sight. Its attributes can be read and not
// replaced, so the module object is of a type of its own.
#include <string.h>

#include "model.h"

Owned GetThreadStateDict(State& s) {
  return CallMethod(s.hostbridge, "VoidPtrAsObject", CallMethod(s.hostbridge, "PyThreadState_GetDict_as_void_ptr"));
}

namespace {

#define ATTRIBUTE(name) {#name, kObject, kReadOnly, offsetof(State, name)},
#define NUMBER(name) {#name, kInteger, kReadOnly, offsetof(State, name)},
constexpr Field kAttributes[] = {
#include "attributes.inc"
    ATTRIBUTE(kSysMonitoringDisable) ATTRIBUTE(_gThreadStateDictKey) ATTRIBUTE(_gInternalPathnameDict)
        NUMBER(kPyStartEventId) NUMBER(kPyReturnEventId) NUMBER(kPyResumeEventId) NUMBER(kPyYieldEventId)
            NUMBER(kPyLineEventId) NUMBER(_gDPrintfMask)
                NUMBER(_gThisProcessPid){"threading", kObject, kReadOnly, offsetof(State, _gThreadingModule)},
};
#undef ATTRIBUTE
#undef NUMBER

PyObject* ReadAttribute(PyObject* module, void* field) {
  State* s = StateOf(module);  // Python can make more objects of the module's type, which have none
  return s ? ReadField(module, s, *static_cast<const Field*>(field)) : RaiseExpected("_Zolt_Module instance", module);
}

PyObject* CreateModule(PyObject*, PyModuleDef*) {
  static PyGetSetDef getset[std::size(kAttributes) + 1];
  PyGetSetDef* next = getset;
  for (const Field& field : kAttributes)
    *next++ = {field.name, ReadAttribute, nullptr, nullptr, const_cast<Field*>(&field)};
  PyType_Slot slots[] = {{Py_tp_getset, getset}, {}};
  PyType_Spec spec{.name = MODULE_NAME "._ModuleSubclass_" MODULE_NAME,
                   .basicsize = 0,
                   .itemsize = 0,
                   .flags = Py_TPFLAGS_BASETYPE,
                   .slots = slots};
  return Call(Owned(py.PyType_FromMetaclass(nullptr, nullptr, &spec, py.PyModule_Type_ptr)), Text(MODULE_NAME))
      .release();
}

// --- functions for the debug server and for trying the model out

PyObject* GetPythonFrame(State&, const Value*) {
  PyFrameObject* frame = py.PyThreadState_GetFrame(py.PyThreadState_Get());
  return frame ? frame : NewNone();
}

PyObject* RequestExtraIndex(State&, const Value*) {
  Py_ssize_t index = py._PyEval_RequestCodeExtraIndex(reinterpret_cast<freefunc>(py.Py_DecRef));
  return index == -1 && py.PyErr_Occurred() ? nullptr : Int(index).release();
}

PyObject* GetExtra(State&, const Value* a) {
  void* extra = nullptr;
  if (py._PyCode_GetExtra(a[0].o, a[1].n, &extra) < 0) return nullptr;
  return NewRef(extra ? static_cast<PyObject*>(extra) : py.Py_None);
}

PyObject* SetExtra(State&, const Value* a) {
  if (py._PyCode_SetExtra(a[0].o, a[1].n, NewRef(a[2].o)) != 0) {
    DecRef(a[2].o);
    if (py.PyErr_Occurred()) return nullptr;
  }
  return NewNone();
}

PyObject* FrameCodeMatches(State&, const Value* a) {
  if (IsNone(a[0].o)) return NewRef(py.Py_False);
  Owned code = Get(a[0].o, "f_code");
  return code ? py.PyObject_RichCompare(code, a[1].o, Py_EQ) : nullptr;
}

PyObject* BenchCallback(State&, const Value* a) {
  int64_t calls = 0;
  for (; calls < a[2].n; ++calls) {
    if (!Call(a[0].o, a[1].o)) return nullptr;
  }
  return Int(calls).release();
}

constexpr Function kFunctions[] = {
    {"_GetPid", [](State&, const Value*) { return Int(py.cached_pid).release(); }, kPlain, {}},
    {"_GetThreadIdent", [](State&, const Value*) { return CurrentIdent().release(); }, kPlain, {}},
    {"_GetPythonFrame", GetPythonFrame, kPlain, {{"this_module_depth", kWord}}},
    {"_Code_RequestExtraIndexForOwnedRef", RequestExtraIndex, kPlain, {}},
    {"_Code_GetExtra", GetExtra, kPlain, {{"code_object", kAny}, {"index", kWord}}},
    {"_Code_SetExtra", SetExtra, kPlain, {{"code_object", kAny}, {"index", kWord}, {"value", kAny}}},
    {"_FrameCodeMatches", FrameCodeMatches, kPlain, {{"frame", kAny}, {"code_object", kAny}}},
    {"_GetThreadStateDict", [](State& s, const Value*) { return GetThreadStateDict(s).release(); }, kPlain, {}},
    {"_CallNewObjectCallback",
     [](State& s, const Value* a) { return CallUnobserved(s, a[0].o, a[1].o) ? NewNone() : nullptr; },
     kPlain,
     {{"callback", kAny}, {"obj", kAny}}},
    {"_bench_callback", BenchCallback, kPlain, {{"callback", kAny}, {"code_object", kAny}, {"n", kWord}}},
    {"_get_checksum_for_pathname",
     [](State& s, const Value* a) { return GetChecksum(s, a[0].o).release(); },
     kPlain,
     {{"pathname", kStr}}},
    {"IsInternalPathname",
     [](State& s, const Value* a) {
       int internal = IsInternalPathname(s, a[0].o);
       return internal < 0 ? nullptr : py.PyBool_FromLong(internal);
     },
     kPlain,
     {{"pathname", kAny}}},
};

// --- start

Owned ImportByName(const char* name) {
  Owned import = Get(Owned(py.PyImport_ImportModule("builtins")), "__import__");
  return Call(import, Text(name));
}

// A module of a package, as a line `from package import name` in this module would find it.
Owned ImportFrom(State& s, const char* package, const char* name, int level) {
  Owned globals(py.PyDict_New()), import = Get(Owned(py.PyImport_ImportModule("builtins")), "__import__");
  PyObject* own = py.PyModule_GetDict(s.module);
  for (const char* key : {"__name__", "__package__", "__spec__"}) {
    PyObject* value = py.PyDict_GetItemString(own, key);
    if (value && py.PyDict_SetItemString(globals, key, value) != 0) return {};
  }
  Owned names(py.Py_BuildValue("(s)", name));
  return Get(Call(import, Text(package), globals, py.Py_None, names, Int(level)), name);
}

bool ImportModules(State& s) {
  for (const char* name : {"ctypes", "os", "sys", "threading", "time", "traceback", "types", "weakref", "typing"}) {
    if (!AddToModule(s, name, ImportByName(name))) return false;
  }
  return AddToModule(s, "hostbridge", ImportFrom(s, "", "hostbridge", 1)) &&
         AddToModule(s, "dlog", ImportFrom(s, "vexabase", "dlog", 0)) &&
         AddToModule(s, "win32",
                     AreEqual(Get(s.sys, "platform"), Text("win32")) == 1 ? ImportFrom(s, "vexabase", "win32", 0)
                                                                          : Owned(NewNone()));
}

int eventsentrygen_exec(PyObject* module) {
  State& s = *StateOf(module);
  s = {};
  s.module = module;
  s._gDPrintfFile = NewNone();
  return ImportModules(s) && AddToModule(s, "tCanonicalPathname", py.PyUnicode_Type_ptr) &&
                 StartModel(s, Get(s.sys, "monitoring")) && CreatePathnameTables(s) && AddFunctions(s, kFunctions)
             ? 0
             : -1;
}

}  // namespace

bool AddToModule(State& s, const char* name, PyObject* value) {
  if (!value) return Missing();
  for (const Field& field : kAttributes) {
    if (strcmp(field.name, name) || field.kind != kObject) continue;
    Write(s.module, FieldAt<PyObject*>(&s, field.offset), value);
  }
  return true;
}

extern "C" XPY_EXPORT PyObject* PyInit_eventsentrygen() {
  static XPyModuleDef def{.m_name = MODULE_NAME,
                          .m_size = sizeof(State),
                          .m_create = CreateModule,
                          .m_exec = eventsentrygen_exec,
                          .m_no_gil_support_flag = 1,
                          .m_traverse = VisitModel,
                          .m_clear = ClearModel};
  return InitModule(def);
}

extern "C" XPY_EXPORT PyObject* initeventsentrygen() { return PyInit_eventsentrygen(); }
