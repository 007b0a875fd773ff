// What eventsentrygen has Python do to the interpreter's thread states. The functions are native ones, so that no event
// comes from them.
#include "xpy_c_api.h"

static PyThreadState* ThreadState(PyObject* o) { return static_cast<PyThreadState*>(py.PyLong_AsVoidPtr(o)); }

static PyMethodDef gMethods[] = {
    {"PyThreadState_Get", [](PyObject*, PyObject*) { return py.PyLong_FromVoidPtr(py.PyThreadState_Get()); },
     METH_NOARGS, "The thread state of the calling thread."},
    {"PyThreadState_EnterTracing",
     [](PyObject*, PyObject* tstate) -> PyObject* {
       PyThreadState* t = ThreadState(tstate);
       if (!t && py.PyErr_Occurred()) return nullptr;
       py.PyThreadState_EnterTracing(t);
       return NewNone();
     },
     METH_O, "No more trace or monitoring events in this thread."},
    {"PyThreadState_LeaveTracing",
     [](PyObject*, PyObject* tstate) -> PyObject* {
       PyThreadState* t = ThreadState(tstate);
       if (!t && py.PyErr_Occurred()) return nullptr;
       py.PyThreadState_LeaveTracing(t);
       return NewNone();
     },
     METH_O, "Takes one PyThreadState_EnterTracing() back."},
    {"PyThreadState_GetDict_as_void_ptr",
     [](PyObject*, PyObject*) { return py.PyLong_FromVoidPtr(py.PyThreadState_GetDict()); }, METH_NOARGS,
     "The address of the calling thread's dict, 0 if it has none."},
    {"VoidPtrAsObject",
     [](PyObject*, PyObject* address) -> PyObject* {
       void* o = address == py.Py_None ? nullptr : py.PyLong_AsVoidPtr(address);
       if (!o) return py.PyErr_Occurred() ? nullptr : NewNone();
       return NewRef(static_cast<PyObject*>(o));
     },
     METH_O, "The object at an address; None for no address."},
    {},
};

extern "C" XPY_EXPORT PyObject* PyInit_hostbridge() {
  static XPyModuleDef def{.m_name = "hostbridge", .m_methods = gMethods, .m_no_gil_support_flag = 1};
  return XPyModuleDef_Init(&def);
}
extern "C" XPY_EXPORT void inithostbridge() { XPy_InitModule("hostbridge", gMethods); }
