#include "xpy_fallbacks.h"

#include <stdio.h>

#include "dbgcommon.h"
#include "owned.h"

namespace {

void ReportMissing(const char* text) { fputs(text, stderr); }

void RaiseMissing(const char* text) {
  ReportMissing(text);
  py.PyErr_SetString(py.PyExc_RuntimeError, text);
}

// A new reference to the object in a field; null when the field is empty or the version has none.
PyObject* FieldObject(void* base, Py_ssize_t offset) {
  if (offset == -1) return nullptr;
  PyObject* o = FieldAt<PyObject*>(base, offset);
  XIncRef(o);
  return o;
}

PyObject* FieldObjectOrNone(PyFrameObject* frame, Py_ssize_t offset) {
  if (offset == -1) return nullptr;
  PyObject* o = FieldAt<PyObject*>(frame, offset);
  if (!o) o = py.Py_None;
  XIncRef(o);
  return o;
}

// 3.10 keeps a flag beside the counter, which it works out anew when a trace function is set.
void AfterTracingValueChange(PyThreadState* tstate, int old_value, int new_value) {
  if (py.major_version != 3 || py.minor_version != 10 || (old_value != 0 && new_value != 0)) return;
  auto func = FieldAt<Py_tracefunc>(tstate, py.tstate_offsets.c_tracefunc);
  Owned obj(FieldObject(tstate, py.tstate_offsets.c_traceobj));
  py.PyEval_SetTrace(func, obj);
}

void ChangeTracing(PyThreadState* tstate, int by) {
  if (PythonAtLeast(3, 11)) return;
  auto& tracing = FieldAt<int32_t>(tstate, py.tstate_offsets.tracing);
  int old_value = tracing;
  tracing += by;
  AfterTracingValueChange(tstate, old_value, tracing);
}

}  // namespace

extern "C" {

// Those that do the job another way.

Py_ssize_t Backup_PyLong_AsSsize_t(PyObject* o) { return py.PyLong_AsLongLong(o); }

PyObject* Backup_PyLong_FromSsize_t(Py_ssize_t value) { return py.PyInt_FromLong(value); }

PyObject* Backup_PyFrame_GetGenerator(PyFrameObject*) { return nullptr; }

int Backup__Py_IsFinalizing() { return 0; }

void Backup_PyThreadState_SetCurrent(PyThreadState* tstate) {
  if (!PythonAtLeast(3, 11) && py._PyThreadState_Init) py._PyThreadState_Init(tstate);
}

const char* Backup_PyUnicode_AsString(PyObject* text) {
  if (!IsInstance(text, py.PyUnicode_Type_ptr)) {
    py._PyErr_BadInternalCall("xpy_c_api", 1942);
    return nullptr;
  }
  Owned args(py.PyTuple_New(1));
  if (!args) return nullptr;
  py.PyTuple_SetItem(args, 0, NewRef(text));
  const char* result;
  return py.PyArg_ParseTuple(args, "s", &result) ? result : nullptr;
}

void* Backup_PyObject_GetTypeData(PyObject* o, PyTypeObject* cls) {
  auto* base = FieldAt<PyTypeObject*>(cls, py.typeobject_offsets.tp_base);
  Py_ssize_t size = FieldAt<Py_ssize_t>(base, py.typeobject_offsets.tp_basicsize);
  Py_ssize_t rounded = (size + py.max_align - 1) / py.max_align * py.max_align;
  return reinterpret_cast<char*>(o) + rounded;
}

PyObject* Backup_PyObject_CallNoArgs(PyObject* callable) { return py.PyObject_CallObject(callable, nullptr); }

PyObject* Backup_PyObject_CallOneArg(PyObject* callable, PyObject* arg) {
  Owned args(py.PyTuple_New(1));
  if (!args) return nullptr;
  XIncRef(arg);
  py.PyTuple_SetItem(args, 0, arg);
  return py.PyObject_CallObject(callable, args);
}

int Backup_PyFrame_GetLineNumber(PyFrameObject* frame) {
  Owned lineno(py.PyObject_GetAttrString(frame, "f_lineno"));
  if (!lineno) {
    py.PyErr_Clear();
    return -1;
  }
  return py.PyInt_AsSsize_t ? py.PyInt_AsSsize_t(lineno) : py.PyLong_AsSsize_t(lineno);
}

int Backup_PyIter_NextItem(PyObject* iter, PyObject** item) {
  *item = py.PyIter_Next(iter);
  if (*item) return 1;
  return py.PyErr_Occurred() ? -1 : 0;
}

PyObject* Backup_PyDict_GetItemWithError(PyObject* dict, PyObject* key) { return py.PyDict_GetItem(dict, key); }

int Backup_PyDict_GetItemRef(PyObject* dict, PyObject* key, PyObject** result) {
  *result = py.PyDict_GetItemWithError(dict, key);
  if (!*result) return py.PyErr_Occurred() ? -1 : 0;
  IncRef(*result);
  return 1;
}

int Backup_PyDict_Pop(PyObject* dict, PyObject* key, PyObject** result) {
  int found = Backup_PyDict_GetItemRef(dict, key, result);
  if (found != 1 || py.PyDict_DelItem(dict, key) == 0) return found;
  ClearRef(*result);
  return -1;
}

void Backup_PyErr_FormatUnraisable(const char* format, ...) {
  Owned message;
  if (py.PyUnicode_FromFormatV) {
    va_list args;
    va_start(args, format);
    message = Owned(py.PyUnicode_FromFormatV(format, args));
    va_end(args);
  }
  py.PyErr_WriteUnraisable(message);
}

PyCodeObject* Backup_PyFrame_GetCode(PyFrameObject* frame) { return FieldObject(frame, py.frame_offsets.code); }

PyFrameObject* Backup_PyThreadState_GetFrame(PyThreadState* tstate) {
  return FieldObject(tstate, py.tstate_offsets.frame);
}

PyFrameObject* Backup_PyFrame_GetBack(PyFrameObject* frame) {
  if (py.frame_offsets.back == -1) {
    py.PyErr_SetString(py.PyExc_RuntimeError, "PyFrame_GetBack not available and frame_offsets.back not set");
    return nullptr;
  }
  return FieldObject(frame, py.frame_offsets.back);
}

PyObject* Backup_PyFrame_GetBuiltins(PyFrameObject* frame) {
  return FieldObjectOrNone(frame, py.frame_offsets.builtins);
}
PyObject* Backup_PyFrame_GetGlobals(PyFrameObject* frame) { return FieldObjectOrNone(frame, py.frame_offsets.globals); }
PyObject* Backup_PyFrame_GetLocals(PyFrameObject* frame) { return FieldObjectOrNone(frame, py.frame_offsets.locals); }

PyInterpreterState* Backup_PyThreadState_GetInterpreter(PyThreadState* tstate) {
  if (py.tstate_offsets.interp != -1) return FieldAt<PyInterpreterState*>(tstate, py.tstate_offsets.interp);
  ReportMissing("Backup_PyThreadState_GetInterpreter called\n");
  return nullptr;
}

void Backup_PyThreadState_EnterTracing(PyThreadState* tstate) { ChangeTracing(tstate, 1); }
void Backup_PyThreadState_LeaveTracing(PyThreadState* tstate) { ChangeTracing(tstate, -1); }

// Those that can only say that the interpreter is too old.

const char* Backup_PyUnicode_AsUTF8AndSize(PyObject*, Py_ssize_t*) {
  RaiseMissing("PyUnicode_AsUTF8AndSize not available");
  return nullptr;
}
void* Backup_PyType_GetSlot(PyTypeObject*, int) {
  RaiseMissing("PyType_GetSlot not available");
  return nullptr;
}
void* Backup_PyType_GetModuleState(PyTypeObject*) {
  ReportMissing("PyType_GetModuleState() not available before 3.9");
  return nullptr;
}
PyObject* Backup_PyType_GetModule(PyTypeObject*) {
  ReportMissing("PyType_GetModule() not available before 3.9");
  return nullptr;
}
PyObject* Backup_PyType_GetModuleByType(PyTypeObject*, PyModuleDef*) {
  ReportMissing("PyType_GetModule() not available before 3.9");
  return nullptr;
}
PyObject* Backup_PyType_FromModuleAndSpec(PyObject*, PyType_Spec*, PyObject*) {
  ReportMissing("PyType_FromModuleAndSpec() not available before 3.9");
  return nullptr;
}
PyObject* Backup_PyType_FromMetaclass(PyTypeObject*, PyObject*, PyType_Spec*, PyObject*) {
  ReportMissing("PyType_FromMetaclass() not available before 3.12");
  return nullptr;
}
void* Backup_PyModule_GetState(PyObject*) {
  ReportMissing("PyModule_GetState() not available before 3.9");
  return nullptr;
}
int Backup_PyThread_acquire_lock_timed(PyThread_type_lock, long long, int) {
  ReportMissing("Backup_PyThread_acquire_lock_timed() called\n");
  return 0;
}
Py_tss_t* Backup_PyThread_tss_alloc() {
  RaiseMissing("PyThread_tss_alloc not available");
  return nullptr;
}
void Backup_PyThread_tss_free(Py_tss_t*) { ReportMissing("PyThread_tss_free not available"); }
int Backup_PyThread_tss_create(Py_tss_t*) {
  RaiseMissing("PyThread_tss_create not available");
  return -1;
}
void Backup_PyThread_tss_delete(Py_tss_t*) { ReportMissing("PyThread_tss_delete not available"); }
int Backup_PyThread_tss_set(Py_tss_t*, void*) {
  RaiseMissing("PyThread_tss_set not available");
  return -1;
}
void* Backup_PyThread_tss_get(Py_tss_t*) {
  RaiseMissing("PyThread_tss_get not available");
  return nullptr;
}
PyObject* Backup_PyThreadState_GetDict() {
  ReportMissing("Backup_PyThreadState_GetDict called\n");
  return nullptr;
}
PyObject* Backup_PyObject_VectorcallDict(PyObject*, PyObject* const*, size_t, PyObject*) {
  ReportMissing("Backup_PyObject_VectorcallDict called\n");
  return nullptr;
}
PyObject* Backup_PyObject_CallFunctionObjArgs(PyObject*, ...) {
  RaiseMissing("PyObject_CallFunctionObjArgs not available");
  return nullptr;
}
int Backup__PyEval_SetTrace(PyThreadState*, Py_tracefunc, PyObject*) {
  ReportMissing("Backup__PyEval_SetTrace() called\n");
  return -1;
}
void Backup_PyEval_SetTraceAllThreads(Py_tracefunc, PyObject*) {
  ReportMissing("Backup_PyEval_SetTraceAllThreads called\n");
}
Py_ssize_t Backup_PyUnstable_Eval_RequestCodeExtraIndex(freefunc) {
  RaiseMissing("_PyEval_RequestCodeExtraIndex not available");
  return -1;
}
int Backup_PyUnstable_Code_GetExtra(PyObject*, Py_ssize_t, void**) {
  RaiseMissing("_PyCode_GetExtra not available");
  return -1;
}
int Backup_PyUnstable_Code_SetExtra(PyObject*, Py_ssize_t, void*) {
  RaiseMissing("_PyCode_SetExtra not available");
  return -1;
}
PyObject* Backup_PyErr_GetRaisedException() {
  ReportMissing("PyErr_GetRaisedException not available");
  return nullptr;
}
void Backup_PyErr_SetRaisedException(PyObject*) { ReportMissing("PyErr_SetRaisedException not available"); }
PyObject* Backup_PyErr_GetHandledException() {
  ReportMissing("PyErr_GetHandledException not available");
  return nullptr;
}
void Backup_PyErr_SetHandledException(PyObject*) { ReportMissing("PyErr_SetHandledException not available"); }
PyObject* Backup_PyCapsule_New(void*, const char*, PyCapsule_Destructor) {
  RaiseMissing("PyCapsule not available");
  return nullptr;
}
void* Backup_PyCapsule_GetPointer(PyObject*, const char*) {
  RaiseMissing("PyCapsule not available");
  return nullptr;
}
int Backup_PyCapsule_SetDestructor(PyObject*, PyCapsule_Destructor) {
  RaiseMissing("PyCapsule not available");
  return -1;
}
PyObject* Backup_PyCMethod_New(PyMethodDef*, PyObject*, PyObject*, PyTypeObject*) {
  RaiseMissing("PyCMethod_New not available");
  return nullptr;
}

}  // extern "C"
