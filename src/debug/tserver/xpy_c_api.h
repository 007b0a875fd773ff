// The binding to the interpreter that a debugger module is loaded into. Nothing here is linked: when the module is
// imported, XPy_Initialize() looks up every function and object by name, finds out the interpreter's version and build
// and fills one table. All native debugger code calls the interpreter through that table: py.PyDict_GetItem(d, key).
#pragma once

#include "xpy_types.h"

using XPy_bint_t = int;    // a truth value
using XPy_status_t = int;  // 0 success, -1 failure

// Offsets are -1 where the running interpreter has no such field.
struct XPy_C_API_Data {
  int initialized;
  int failed_to_initialize;  // final: no later attempt can succeed in this process
  int major_version, minor_version, micro_version;
  int api_version;
  int pydebug_build;  // a build that traces references: two list links in front of every object
  int can_update_refcount_directly;
  int refcnt_is_32bit;
  pid_t cached_pid;
  const char* dll_ptr;  // the library that holds the interpreter; null: the running program
  struct {
    Py_ssize_t refcnt, type, mutex, overflow, flags, ref_local, ref_shared;
  } pyobject_offsets;
  struct {
    Py_ssize_t next, interp, status, frame, c_tracefunc, c_traceobj, thread_id, tracing, use_tracing, cframe, what_event,
        dict, recursion_remaining;
  } tstate_offsets;
  struct {
    Py_ssize_t lineno, code, builtins, trace, iblock, locals, globals, back, stacktop, state;
  } frame_offsets;
  struct {
    Py_ssize_t eval_frame;
  } interpreter_state_offsets;
  struct {
    Py_ssize_t current_frame;
  } cframe_offsets;
  struct {
    Py_ssize_t tp_basicsize, tp_vectorcall_offset, tp_flags, tp_base, tp_traverse, tp_clear, tp_init, tp_finalize,
        tp_dict;
  } typeobject_offsets;
  Py_ssize_t max_align;

#define XPY_FUNCTION(result, name, parameters, rule) result(*name) parameters;
#include "xpy_functions.inc"
#undef XPY_FUNCTION

  PyObject *Py_None, *Py_True, *Py_False;
  const char* Py_FileSystemDefaultEncoding;
#define XPY_EXCEPTION(name) PyObject* name;
#define XPY_OPTIONAL_EXCEPTION(name) PyObject* name;
#define XPY_TYPE(name, rule) PyTypeObject* name##_ptr;
#include "xpy_objects.inc"
#undef XPY_EXCEPTION
#undef XPY_OPTIONAL_EXCEPTION
#undef XPY_TYPE
};

extern "C" {

extern XPy_C_API_Data global_XPy_C_API_Data;

// 0 when the table is bound; else -1 with an ImportError. The first thing a module's start-up calls.
XPY_EXPORT XPy_status_t XPy_Initialize();
XPY_EXPORT int XPy_InitializeWithDllPtr(const char* dll_ptr);
XPY_EXPORT void* XPy_LookupPythonFunction(const char* name);
XPY_EXPORT int XPy_GetMajorVersion();
XPY_EXPORT int XPy_GetMinorVersion();
XPY_EXPORT int XPy_DoIncRef(PyObject* o);
XPY_EXPORT void XPy_DoDecRef(PyObject* o);
XPY_EXPORT PyTypeObject* XPy_BorrowType(PyObject* o);
XPY_EXPORT int XPy_PyObjectsEqual(PyObject* o1, PyObject* o2);
XPY_EXPORT int XPy_DbgSetFailOnImport(int flag);
XPY_EXPORT int XPy_SetDPrintfFile(PyObject* file, int fd, void* handle);
XPY_EXPORT int XPy_SetDPrintfNativeFile(int fd, void* handle);
XPY_EXPORT long XPy_SetDPrintfMask(long mask);
XPY_EXPORT void XPy_OnForkInChild();

// A module described once for every interpreter version.
struct XPyModuleDef {
  const char* m_name;
  const char* m_doc;
  Py_ssize_t m_size;  // of the per-module state; -1: none
  PyMethodDef* m_methods;
  PyObject* (*m_create)(PyObject* spec, PyModuleDef* def);
  int (*m_exec)(PyObject* module);
  int m_multiple_interp_flag;  // 3.12 and later
  int m_no_gil_support_flag;   // 3.13 and later; 0: not declared
  traverseproc m_traverse;
  inquiry m_clear;
  freefunc m_free;
};

XPY_EXPORT PyModuleDef* XPy_CreatePy3ModuleDef(XPyModuleDef* def);
XPY_EXPORT PyObject* XPy_InitModule(const char* name, PyMethodDef* methods);
XPY_EXPORT PyObject* XPyModuleDef_Init(XPyModuleDef* def);

// The interpreter's frame-evaluation function has had three signatures: 3.6 to 3.8, 3.9 and 3.10, 3.11. The getters
// answer null and the setters -1 where the running version is not theirs; from 3.12 on that is all of them.
using _PyFrameEvalFunctionNoThreadState = PyObject* (*)(PyFrameObject* frame, int throw_flag);
using _PyFrameEvalFunctionWithThreadState = PyObject* (*)(PyThreadState* tstate, PyFrameObject* frame, int throw_flag);
using _PyFrameEvalFunctionPyInterpreterFrame = PyObject* (*)(PyThreadState* tstate, _PyInterpreterFrame* frame,
                                                             int throw_flag);

XPY_EXPORT _PyFrameEvalFunctionNoThreadState XPy_GetEvalFrameFunctionNoThreadState();
XPY_EXPORT int XPy_SetEvalFrameFunctionNoThreadState(_PyFrameEvalFunctionNoThreadState func);
XPY_EXPORT _PyFrameEvalFunctionWithThreadState XPy_GetEvalFrameFunctionWithThreadState();
XPY_EXPORT int XPy_SetEvalFrameFunctionWithThreadState(_PyFrameEvalFunctionWithThreadState func);
XPY_EXPORT _PyFrameEvalFunctionPyInterpreterFrame XPy_GetEvalFrameFunctionPyInterpreterFrame();
XPY_EXPORT int XPy_SetEvalFrameFunctionPyInterpreterFrame(_PyFrameEvalFunctionPyInterpreterFrame func);

}  // extern "C"

inline constexpr XPy_C_API_Data& py = global_XPy_C_API_Data;

template <typename T>
inline T& FieldAt(void* base, Py_ssize_t offset) {
  return *reinterpret_cast<T*>(static_cast<char*>(base) + offset);
}

inline bool PythonAtLeast(int major, int minor) {
  return py.major_version > major || (py.major_version == major && py.minor_version >= minor);
}

// References are counted in memory where the running build allows it, so that an event costs no call for them. From
// 3.12 on the count has 32 bits, and a very high one marks an object that is never freed.
constexpr uint32_t kImmortal = sizeof(void*) == 8 ? 1u << 31 : 5u << 28;

// Free-threaded builds count the references of the thread that made the object apart from those of all others.
inline Py_ssize_t RefCount(PyObject* o) {
  const auto& offsets = py.pyobject_offsets;
  constexpr int kSharedShift = 2;  // above two bits that tell of the object's state
  if (offsets.refcnt == -1)
    return FieldAt<uint32_t>(o, offsets.ref_local) + (FieldAt<Py_ssize_t>(o, offsets.ref_shared) >> kSharedShift);
  return py.refcnt_is_32bit ? FieldAt<uint32_t>(o, offsets.refcnt) : FieldAt<Py_ssize_t>(o, offsets.refcnt);
}

// How far the end of a thread state has come. Before 3.13 it doesn't tell.
enum ThreadStateFlag : uint32_t { kFinalizing = 1 << 5, kCleared = 1 << 6 };
inline bool HasFlag(PyThreadState* tstate, ThreadStateFlag flag) {
  Py_ssize_t offset = py.tstate_offsets.status;
  return offset >= 0 && FieldAt<uint32_t>(tstate, offset) & (PythonAtLeast(3, 14) ? flag : flag << 1);
}

inline void IncRef(PyObject* o) {
  if (!py.can_update_refcount_directly) {
    py.Py_IncRef(o);
  } else if (py.refcnt_is_32bit) {
    auto& count = FieldAt<uint32_t>(o, py.pyobject_offsets.refcnt);
    if (count < kImmortal) ++count;
  } else {
    ++FieldAt<Py_ssize_t>(o, py.pyobject_offsets.refcnt);
  }
}

inline void DecRef(PyObject* o) {
  if (py.can_update_refcount_directly) {
    if (py.refcnt_is_32bit) {
      auto& count = FieldAt<uint32_t>(o, py.pyobject_offsets.refcnt);
      if (count >= kImmortal) return;
      if (count > 1) {
        --count;
        return;
      }
    } else {
      auto& count = FieldAt<Py_ssize_t>(o, py.pyobject_offsets.refcnt);
      if (count > 1) {
        --count;
        return;
      }
    }
  }
  py.Py_DecRef(o);
}

inline void XIncRef(PyObject* o) {
  if (o) IncRef(o);
}
inline void XDecRef(PyObject* o) {
  if (o) DecRef(o);
}
inline PyObject* NewRef(PyObject* o) {
  IncRef(o);
  return o;
}
inline PyObject* NewNone() { return NewRef(py.Py_None); }

// Drops the reference held in a variable; the variable is null before the object's destructor can run.
inline void ClearRef(PyObject*& o) {
  PyObject* old = o;
  o = nullptr;
  XDecRef(old);
}
inline void ReplaceRef(PyObject*& o, PyObject* with) {
  XIncRef(with);
  PyObject* old = o;
  o = with;
  XDecRef(old);
}
