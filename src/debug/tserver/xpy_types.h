// The interpreter's C types as far as the debugger modules name them. None of its own headers is included: their
// structures and macros differ from version to version, while one build of these modules serves all of them. What is
// declared here has had the same layout since Python 2.6; every other structure is opaque and its fields are reached at
// offsets that are found when a module is imported.
#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

#define XPY_EXPORT __attribute__((visibility("default")))

using Py_ssize_t = ssize_t;

struct PyObject;
// Frames, code objects and types are told apart by tests, not by C types.
using PyFrameObject = PyObject;
using PyCodeObject = PyObject;
using PyTypeObject = PyObject;

struct PyThreadState;
struct PyInterpreterState;
struct PyModuleDef;
struct PyMutex;
struct Py_tss_t;
struct PyCompilerFlags;
struct _PyInterpreterFrame;

using PyThread_type_lock = void*;
using PyGILState_STATE = int;

using PyCFunction = PyObject* (*)(PyObject* self, PyObject* args);
using PyCFunctionWithKeywords = PyObject* (*)(PyObject* self, PyObject* args, PyObject* kwargs);
using PyCFunctionFast = PyObject* (*)(PyObject* self, PyObject* const* args, Py_ssize_t nargs);
using PyCFunctionFastWithKeywords = PyObject* (*)(PyObject* self, PyObject* const* args, Py_ssize_t nargs,
                                                  PyObject* kwnames);
using PyCMethod = PyObject* (*)(PyObject* self, PyTypeObject* cls, PyObject* const* args, size_t nargs,
                                PyObject* kwnames);
using Py_tracefunc = int (*)(PyObject* obj, PyFrameObject* frame, int what, PyObject* arg);
using visitproc = int (*)(PyObject* obj, void* arg);
using traverseproc = int (*)(PyObject* self, visitproc visit, void* arg);
using inquiry = int (*)(PyObject* self);
using freefunc = void (*)(void* self);
using destructor = void (*)(PyObject* self);
using getter = PyObject* (*)(PyObject* self, void* closure);
using setter = int (*)(PyObject* self, PyObject* value, void* closure);
using vectorcallfunc = PyObject* (*)(PyObject* callable, PyObject* const* args, size_t nargsf, PyObject* kwnames);
using PyCapsule_Destructor = void (*)(PyObject* capsule);

struct PyMethodDef {
  const char* ml_name;
  PyCFunction ml_meth;
  int ml_flags;
  const char* ml_doc;
};

struct PyGetSetDef {
  const char* name;
  getter get;
  setter set;
  const char* doc;
  void* closure;
};

struct PyMemberDef {
  const char* name;
  int type;
  Py_ssize_t offset;
  int flags;
  const char* doc;
};

struct PyType_Slot {
  int slot;
  void* pfunc;
};

struct PyType_Spec {
  const char* name;
  int basicsize;
  int itemsize;
  unsigned int flags;
  PyType_Slot* slots;
};

enum {
  METH_VARARGS = 0x0001,
  METH_KEYWORDS = 0x0002,
  METH_NOARGS = 0x0004,
  METH_O = 0x0008,
  METH_CLASS = 0x0010,
  METH_STATIC = 0x0020,
  METH_FASTCALL = 0x0080,  // 3.7 and later
  METH_METHOD = 0x0200,    // 3.9 and later
};

enum {  // PyType_Slot::slot
  Py_tp_call = 50,
  Py_tp_clear = 51,
  Py_tp_dealloc = 52,
  Py_tp_descr_get = 54,
  Py_tp_getattro = 58,
  Py_tp_init = 60,
  Py_tp_setattro = 69,
  Py_tp_traverse = 71,
  Py_tp_members = 72,
  Py_tp_getset = 73,
  Py_tp_free = 74,
  Py_tp_finalize = 80,  // 3.5 and later
};

enum {  // PyType_Spec::flags
  Py_TPFLAGS_MANAGED_WEAKREF = 1 << 3,  // 3.12 and later
  Py_TPFLAGS_BASETYPE = 1 << 10,
  Py_TPFLAGS_HAVE_VECTORCALL = 1 << 11,
  Py_TPFLAGS_HAVE_GC = 1 << 14,
  Py_TPFLAGS_METHOD_DESCRIPTOR = 1 << 17,
};

enum { T_PYSSIZET = 19, READONLY = 1 };  // PyMemberDef::type, flags

// The events of a trace function.
enum {
  PyTrace_CALL = 0,
  PyTrace_EXCEPTION = 1,
  PyTrace_LINE = 2,
  PyTrace_RETURN = 3,
  PyTrace_C_CALL = 4,
  PyTrace_C_EXCEPTION = 5,
  PyTrace_C_RETURN = 6,
  PyTrace_OPCODE = 7,
};

enum { Py_LT = 0, Py_LE = 1, Py_EQ = 2, Py_NE = 3, Py_GT = 4, Py_GE = 5 };
enum { Py_single_input = 256, Py_file_input = 257, Py_eval_input = 258 };
enum { Py_PRINT_RAW = 1 };
enum { NOWAIT_LOCK = 0, WAIT_LOCK = 1 };
enum { PyGILState_LOCKED = 0 };
