// Making a module in any interpreter version from one description.
#include <stdlib.h>

#include "owned.h"
#include "xpy_binding.h"

namespace {

// A module definition grows from version to version; this is room for all of them.
constexpr size_t kModuleDefSize = 2048;
constexpr uint16_t kStaticallyAllocated = 4;

struct Slot {
  int number;
  void* value;
};
enum { kCreateSlot = 1, kExecSlot = 2, kMultipleInterpretersSlot = 3, kGilSlot = 4 };

template <typename T>
bool SetField(void* block, const char* name, T value) {
  Py_ssize_t offset = FindFieldOffset(name, py3_module_def_layout);
  if (offset != -1) FieldAt<T>(block, offset) = value;
  return offset != -1;
}

// False when nothing needs slots: the definition is then one for single-phase initialisation.
bool FillSlots(const XPyModuleDef& def, Slot* slots) {
  Slot* next = slots;
  if (def.m_create) *next++ = {kCreateSlot, reinterpret_cast<void*>(def.m_create)};
  if (def.m_exec) *next++ = {kExecSlot, reinterpret_cast<void*>(def.m_exec)};
  if (def.m_no_gil_support_flag && PythonAtLeast(3, 13)) {
    *next++ = {kGilSlot, reinterpret_cast<void*>(intptr_t(def.m_no_gil_support_flag))};
  }
  if (next == slots) return false;
  if (PythonAtLeast(3, 12)) {
    *next++ = {kMultipleInterpretersSlot, reinterpret_cast<void*>(intptr_t(def.m_multiple_interp_flag))};
  }
  *next = {};
  return true;
}

// The import of a module that needs the interpreter's lock turns that on, unless PYTHON_GIL=0 keeps it off.
bool LacksLock(const XPyModuleDef& def) {
  PyObject* is_enabled = def.m_no_gil_support_flag ? nullptr : py.PySys_GetObject("_is_gil_enabled");
  return is_enabled && Owned(py.PyObject_CallObject(is_enabled, nullptr)) == py.Py_False;
}

}  // namespace

extern "C" {

// The interpreter uses a definition for the life of the process, so nothing here is ever freed.
PyModuleDef* XPy_CreatePy3ModuleDef(XPyModuleDef* def) {
  if (LacksLock(*def)) {
    py.PyErr_Format(py.PyExc_ImportError, "%s needs the interpreter lock, which PYTHON_GIL=0 keeps off", def->m_name);
    return nullptr;
  }
  void* block = calloc(1, kModuleDefSize);
  auto* slots = static_cast<Slot*>(calloc(5, sizeof(Slot)));
  if (!block || !slots) return nullptr;

  if (py.pyobject_offsets.flags != -1) FieldAt<uint16_t>(block, py.pyobject_offsets.flags) = kStaticallyAllocated;
  if (!SetField(block, "m_name", def->m_name) || !SetField(block, "m_doc", def->m_doc) ||
      !SetField(block, "m_size", def->m_size) || !SetField(block, "m_methods", def->m_methods)) {
    return nullptr;
  }
  auto* result = static_cast<PyModuleDef*>(block);
  if (!PythonAtLeast(3, 5)) {
    if (def->m_create) Report("Setting multi-phase module loading functions not supported before 3.5");
    return result;
  }
  if (!SetField(block, "m_traverse", def->m_traverse) || !SetField(block, "m_clear", def->m_clear) ||
      !SetField(block, "m_free", def->m_free)) {
    return nullptr;
  }
  if (FillSlots(*def, slots) && !SetField(block, "m_slots", slots)) return nullptr;
  return result;
}

PyObject* XPy_InitModule(const char* name, PyMethodDef* methods) {
  if (!py.initialized && XPy_Initialize() != 0) return nullptr;
  if (py.major_version == 2) return py.Py_InitModule(name, methods, nullptr, nullptr, py.api_version);
  XPyModuleDef def{.m_name = name, .m_size = -1, .m_methods = methods};
  PyModuleDef* py3_def = XPy_CreatePy3ModuleDef(&def);
  return py3_def ? py.PyModule_Create2(py3_def, py.api_version) : nullptr;
}

PyObject* XPyModuleDef_Init(XPyModuleDef* def) {
  if (!py.initialized && XPy_Initialize() != 0) return nullptr;
  if (!py.PyModuleDef_Init) return nullptr;
  PyModuleDef* py3_def = XPy_CreatePy3ModuleDef(def);
  return py3_def ? py.PyModuleDef_Init(py3_def) : nullptr;
}

}  // extern "C"
