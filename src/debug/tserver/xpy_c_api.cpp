#include "xpy_c_api.h"

#include <pthread.h>
#include <unistd.h>

#include <type_traits>

#include "xpy_binding.h"

XPy_C_API_Data global_XPy_C_API_Data;
tDPData gDP;

namespace {

int gFailOnImport;
bool gForkHandlerRegistered;

// The name of the function that makes modules tells the interpreter's family and whether it traces references.
bool FindInitFunction() {
#if __SIZEOF_POINTER__ == 8
#define PY2_INIT(name) name "_64"
#else
#define PY2_INIT(name) name
#endif
  struct {
    const char* name;
    int major_version;
    int pydebug_build;
  } const candidates[] = {
      {PY2_INIT("Py_InitModule4"), 2, 0},
      {PY2_INIT("Py_InitModule4TraceRefs"), 2, 1},
      {"PyModule_Create2", 3, 0},
      {"PyModule_Create2TraceRefs", 3, 1},
  };
#undef PY2_INIT
  for (const auto& candidate : candidates) {
    void* found = GetPtrNullOk(py.dll_ptr, candidate.name);
    if (!found) continue;
    py.major_version = candidate.major_version;
    py.pydebug_build = candidate.pydebug_build;
    if (py.major_version == 2) {
      py.Py_InitModule = reinterpret_cast<decltype(py.Py_InitModule)>(found);
    } else {
      py.PyModule_Create2 = reinterpret_cast<decltype(py.PyModule_Create2)>(found);
    }
    return true;
  }
  Report("Failed to find module init function\n");
  py.failed_to_initialize = 1;
  return false;
}

bool IsFreeThreadingBuild() {
  if (py.major_version < 3) return false;
  void* c_func_ptr = GetPtrNullOk(py.dll_ptr, "_Py_GetThreadLocal_Addr");
  XPY_LOG("IsFreeThreadingBuild(): c_func_ptr = %p\n", c_func_ptr);
  return c_func_ptr;
}

// The version is read before anything else stands, so the little that is needed for it uses no other helpers.
int AsInt(PyObject* o) { return o ? int(py.PyInt_AsSsize_t ? py.PyInt_AsSsize_t(o) : py.PyLong_AsSsize_t(o)) : -1; }

int GetItemAsInt(PyObject* val, int i) {
  PyObject* index = py.PyLong_FromSsize_t(i);
  PyObject* item = index ? py.PyObject_GetItem(val, index) : nullptr;
  int result = AsInt(item);
  if (index) py.Py_DecRef(index);
  if (item) py.Py_DecRef(item);
  return py.PyErr_Occurred() ? -1 : result;
}

bool ReadVersion() {
  PyObject* version = py.PySys_GetObject("version_info");
  if (!version) return false;
  int* const numbers[] = {&py.major_version, &py.minor_version, &py.micro_version};
  for (int i = 0; i < 3; ++i) {
    *numbers[i] = GetItemAsInt(version, i);
    if (py.PyErr_Occurred()) return false;
  }
  PyObject* api_version = py.PySys_GetObject("api_version");
  if (!api_version) return false;
  py.api_version = AsInt(api_version);
  return !py.PyErr_Occurred();
}

// Binds functions and objects and measures the headers of objects and types.
int XPy_InitializeGlobalData(const char* dll_ptr) {
  py.dll_ptr = dll_ptr;
  if (FindInitFunction()) {
    bool free_threaded = IsFreeThreadingBuild();
    XPY_LOG("FindInitFunction() succeeded major_version = %i, free_t_build = %i, pydebug_build = %i\n",
            py.major_version, free_threaded, py.pydebug_build);
    py.can_update_refcount_directly = 0;
    py.refcnt_is_32bit = 0;
    if (BindEarlyFunctions()) {
      if (!ReadVersion()) {
        Report("Unable to get version numbers\n");
        if (py.PyErr_Print && py.PyErr_Occurred()) py.PyErr_Print();
      }
      FindObjectOffsets(free_threaded);
      FindTypeObjectOffsets();
      if (BindFunctions() && BindObjects()) {
        py.failed_to_initialize = 0;
        XPY_LOG("XPy_InitializeGlobalData() succeeded\n");
        return 0;
      }
    }
  }
  XPY_LOG("XPy_InitializeGlobalData() failed\n");
  return -1;
}

void InitCachedPid() {
  py.cached_pid = getpid();
  if (!gForkHandlerRegistered) gForkHandlerRegistered = pthread_atfork(nullptr, nullptr, XPy_OnForkInChild) == 0;
}

// Works however little of the table stands.
void XPy_TryToRaiseImportError() {
  auto look_up = [](auto& entry, const char* name) {
    if (!entry) entry = reinterpret_cast<std::remove_reference_t<decltype(entry)>>(GetPtrNullOk(py.dll_ptr, name));
  };
  look_up(py.PyErr_Format, "PyErr_Format");
  if (!py.PyExc_ImportError) {
    if (void* variable = GetPtrNullOk(py.dll_ptr, "PyExc_ImportError")) {
      py.PyExc_ImportError = *static_cast<PyObject**>(variable);
    }
  }
  if (!py.PyErr_Format || !py.PyExc_ImportError) return;
  look_up(py.PyErr_Occurred, "PyErr_Occurred");
  if (py.PyErr_Occurred && py.PyErr_Occurred()) return;
  py.PyErr_Format(py.PyExc_ImportError, "Unable to init XPy");
}

// Counts may be changed in memory unless the build keeps them elsewhere, or keeps an account of every change.
bool CanUpdateRefcountDirectly() {
  if (py.pydebug_build || py.pyobject_offsets.refcnt == -1) return false;
  if (GetPtrNullOk(py.dll_ptr, "_Py_NegativeRefcount")) return false;  // sys.gettotalrefcount()
  return sizeof(void*) == 8 || !PythonAtLeast(3, 12) || PythonAtLeast(3, 14);
}

}  // namespace

extern "C" {

XPy_status_t XPy_Initialize() {
  if (!gFailOnImport && XPy_InitializeWithDllPtr(nullptr) == 0) return 0;
  XPy_TryToRaiseImportError();
  return -1;
}

int XPy_InitializeWithDllPtr(const char* dll_ptr) {
  if (py.failed_to_initialize) {
    XPy_TryToRaiseImportError();
    return -1;
  }
  if (py.initialized) return 0;
  if (XPy_InitializeGlobalData(dll_ptr) != 0) return -1;
  FindFrameOffsets();
  if (!FindThreadStateOffsets()) {
    Report("Cannot find tstate fields for this python version\n");
    py.failed_to_initialize = 1;
    return -1;
  }
  FindInterpreterStateOffsets();
  InitCachedPid();
  py.refcnt_is_32bit = PythonAtLeast(3, 12);
  py.can_update_refcount_directly = CanUpdateRefcountDirectly();
  py.initialized = 1;
  return 0;
}

void* XPy_LookupPythonFunction(const char* name) { return GetPtrNullOk(py.dll_ptr, name); }

int XPy_GetMajorVersion() { return py.major_version; }
int XPy_GetMinorVersion() { return py.minor_version; }

int XPy_DoIncRef(PyObject* o) {
  IncRef(o);
  return 0;
}
void XPy_DoDecRef(PyObject* o) { DecRef(o); }

PyTypeObject* XPy_BorrowType(PyObject* o) {
  PyTypeObject* type = py.PyObject_Type(o);
  if (type) py.Py_DecRef(type);  // the object keeps it
  return type;
}

int XPy_PyObjectsEqual(PyObject* o1, PyObject* o2) {
  if (py.PyObject_RichCompareBool) return py.PyObject_RichCompareBool(o1, o2, Py_EQ);
  int order = py.PyObject_Compare(o1, o2);
  return order == -1 && py.PyErr_Occurred() ? -1 : order == 0;
}

int XPy_DbgSetFailOnImport(int flag) {
  int old = gFailOnImport;
  gFailOnImport = flag;
  return old;
}

int XPy_SetDPrintfFile(PyObject* file, int fd, void* handle) {
  if (!py.initialized) {
    XPY_LOG("XPy_SetDPrintfFile() called when global_XPy_C_API_Data.initialized is false\n");
    return 0;
  }
  init_dp_data(&gDP, 0);
  set_dp_data_file_obj(&gDP, file, fd, handle);
  return 1;
}

int XPy_SetDPrintfNativeFile(int fd, void* handle) {
  init_dp_data(&gDP, 0);
  set_dp_data_file_obj(&gDP, nullptr, fd, handle);
  return 1;
}

long XPy_SetDPrintfMask(long mask) {
  init_dp_data(&gDP, 0);
  long old = get_dp_data_mask(&gDP);
  set_dp_data_mask(&gDP, mask);
  return old;
}

void XPy_OnForkInChild() { py.cached_pid = getpid(); }

}  // extern "C"
