#include "signals.h"

#include "dbgcommon.h"
#include "owned.h"

static Py_ssize_t number(PyObject* o, const char* name) {
  Owned value(py.PyObject_GetAttrString(o, name));
  if (!value) return 0;
  return py.major_version == 2 ? py.PyInt_AsSsize_t(value) : py.PyLong_AsSsize_t(value);
}

// Whether a function was called with this argument, also as one of *arguments.
static bool has_argument(PyFrameObject* function, PyObject* wanted) {
  constexpr int kVarArgs = 4;
  py.PyFrame_FastToLocals(function);
  Owned code(get_frame_code(function)), locals(get_frame_locals(function));
  Owned names(code ? py.PyObject_GetAttrString(code, "co_varnames") : nullptr);
  if (!locals || !names) return false;
  Py_ssize_t count = number(code, "co_argcount") + (number(code, "co_flags") & kVarArgs ? 1 : 0);
  if (py.major_version > 2) count += number(code, "co_kwonlyargcount");  // these stand before *arguments
  for (Py_ssize_t i = 0; i < count; ++i) {
    Owned argument(py.PyObject_GetItem(locals, py.PyTuple_GetItem(names, i)));
    if (!argument) py.PyErr_Clear();  // the function has deleted it
    if (argument == wanted) return true;
    if (!IsInstance(argument, py.PyTuple_Type_ptr)) continue;
    for (Py_ssize_t j = 0; j < py.PyTuple_Size(argument); ++j) {
      if (py.PyTuple_GetItem(argument, j) == wanted) return true;
    }
  }
  return false;
}

// The entry of a signal's handler in a traceback. It alone is called with the frame that it interrupts.
static PyObject* find_handler(PyObject* traceback) {
  while (is_traceback(traceback)) {
    PyFrameObject* interrupted = borrow_traceback_frame(traceback);
    traceback = borrow_traceback_next(traceback);
    if (traceback && has_argument(borrow_traceback_frame(traceback), interrupted)) return traceback;
  }
  return nullptr;
}

bool is_raised_by_signal() {
  PyObject *type, *value, *traceback;
  py.PyErr_Fetch(&type, &value, &traceback);
  Owned handler = Owned::Share(find_handler(traceback));
  py.PyErr_Clear();
  bool found = handler || (type && py.PyErr_GivenExceptionMatches(type, py.PyExc_KeyboardInterrupt));
  if (found) {
    py.PyErr_NormalizeException(&type, &value, &traceback);
    if (py.major_version > 2) py.PyObject_SetAttrString(value, "__traceback__", handler ? handler.get() : py.Py_None);
    XDecRef(traceback);
    traceback = handler.release();
  }
  py.PyErr_Restore(type, value, traceback);
  return found;
}
