#include "signals.h"

#include "dbgcommon.h"
#include "owned.h"

static Py_ssize_t as_number(PyObject* o) {
  return py.major_version == 2 ? py.PyInt_AsSsize_t(o) : py.PyLong_AsSsize_t(o);
}

static Py_ssize_t number(PyObject* o, const char* name) {
  Owned value(py.PyObject_GetAttrString(o, name));
  return value ? as_number(value) : 0;
}

// Whether a function was called as a signal's handler is: with its number and the frame that it interrupts, also as
// some of *arguments. Either alone is nothing special.
static bool is_handler(PyFrameObject* function, PyObject* interrupted) {
  constexpr int kVarArgs = 4, kLastSignal = 64;
  py.PyFrame_FastToLocals(function);
  Owned code(get_frame_code(function)), locals(get_frame_locals(function));
  Owned names(code ? py.PyObject_GetAttrString(code, "co_varnames") : nullptr);
  if (!locals || !names) return false;
  Py_ssize_t count = number(code, "co_argcount") + (number(code, "co_flags") & kVarArgs ? 1 : 0);
  if (py.major_version > 2) count += number(code, "co_kwonlyargcount");  // these stand before *arguments
  static auto* int_type =
      static_cast<PyTypeObject*>(lookup_python_function(py.major_version == 2 ? "PyInt_Type" : "PyLong_Type"));
  bool has_number = false;
  auto is_frame_after_number = [&](PyObject* argument) {
    Py_ssize_t n = IsInstance(argument, int_type) ? as_number(argument) : 0;  // others' __int__ is the program's code
    py.PyErr_Clear();  // it is too large, or the function has deleted it
    has_number |= 0 < n && n <= kLastSignal;
    return has_number && argument == interrupted;
  };
  for (Py_ssize_t i = 0; i < count; ++i) {
    Owned argument(py.PyObject_GetItem(locals, py.PyTuple_GetItem(names, i)));
    if (is_frame_after_number(argument)) return true;
    for (Py_ssize_t j = 0; IsInstance(argument, py.PyTuple_Type_ptr) && j < py.PyTuple_Size(argument); ++j) {
      if (is_frame_after_number(py.PyTuple_GetItem(argument, j))) return true;
    }
  }
  return false;
}

// The entry of a signal's handler in a traceback. The first entry interrupts the given frame, if any.
static PyObject* find_handler(PyObject* traceback, PyFrameObject* interrupted) {
  for (; is_traceback(traceback); traceback = borrow_traceback_next(traceback)) {
    PyFrameObject* function = borrow_traceback_frame(traceback);
    if (interrupted && is_handler(function, interrupted)) return traceback;
    interrupted = function;
  }
  return nullptr;
}

bool is_raised_by_signal(PyFrameObject* waiting) {
  PyObject *type, *value, *traceback;
  py.PyErr_Fetch(&type, &value, &traceback);
  Owned handler = Owned::Share(find_handler(traceback, waiting));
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
