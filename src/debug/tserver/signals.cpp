#include "signals.h"

#include <signal.h>

#include "dbgcommon.h"
#include "owned.h"

static Py_ssize_t as_number(PyObject* o) {
  return py.major_version == 2 ? py.PyInt_AsSsize_t(o) : py.PyLong_AsSsize_t(o);
}

static Py_ssize_t number(PyObject* o, const char* name) {
  Owned value(py.PyObject_GetAttrString(o, name));
  return value ? as_number(value) : 0;
}

// The code of the functions and methods that the program has registered for signals. Other objects aren't asked what
// they call: that could run the program's code.
class RegisteredHandlers {
 public:
  RegisteredHandlers() {
    Owned module(get_imported_module(PythonAtLeast(3, 5) ? "_signal" : "signal"));
    for (int i = 1; module && i < NSIG; ++i) {
      Owned handler(py.PyObject_CallMethod(module, "getsignal", "i", i));
      if (IsInstance(handler, py.PyMethod_Type_ptr)) handler = Owned(py.PyObject_GetAttrString(handler, "__func__"));
      if (IsInstance(handler, py.PyFunction_Type_ptr))
        codes_[i] = Owned(py.PyObject_GetAttrString(handler, "__code__"));
    }
  }
  bool Have(PyObject* code) const {
    for (const Owned& each : codes_)
      if (each.get() == code) return true;
    return false;
  }

 private:
  Owned codes_[NSIG];
};

// Whether a function was called as a signal's handler is: with its number and the frame that it interrupts, also as
// some of *arguments. Either alone is nothing special. One that is registered may have put them away.
static bool is_handler(PyFrameObject* function, PyObject* interrupted, const RegisteredHandlers& registered) {
  constexpr int kVarArgs = 4;
  py.PyFrame_FastToLocals(function);
  Owned code(get_frame_code(function)), locals(get_frame_locals(function));
  Owned names(code ? py.PyObject_GetAttrString(code, "co_varnames") : nullptr);
  if (!locals || !names) return false;
  bool has_varargs = number(code, "co_flags") & kVarArgs;
  Py_ssize_t count = number(code, "co_argcount") + has_varargs;
  if (py.major_version > 2) count += number(code, "co_kwonlyargcount");  // these stand before *arguments
  static auto* int_type =
      static_cast<PyTypeObject*>(lookup_python_function(py.major_version == 2 ? "PyInt_Type" : "PyLong_Type"));
  bool has_number = false;
  auto is_frame_after_number = [&](PyObject* argument) {
    Py_ssize_t n = IsInstance(argument, int_type) ? as_number(argument) : 0;  // others' __int__ is the program's code
    py.PyErr_Clear();  // it is too large, or the function has deleted it
    has_number |= 0 < n && n < NSIG;
    return has_number && argument == interrupted;
  };
  for (Py_ssize_t i = 0; i < count; ++i) {
    Owned argument(py.PyObject_GetItem(locals, py.PyTuple_GetItem(names, i)));
    if (is_frame_after_number(argument)) return true;
    for (Py_ssize_t j = 0; IsInstance(argument, py.PyTuple_Type_ptr) && j < py.PyTuple_Size(argument); ++j) {
      if (is_frame_after_number(py.PyTuple_GetItem(argument, j))) return true;
    }
  }
  return !has_varargs && registered.Have(code);  // a decorator's wrapper(*args) shares its code with others
}

// The entry of a signal's handler in a traceback. The first entry may have interrupted the running frame.
static PyObject* find_handler(PyObject* traceback) {
  if (!is_traceback(traceback)) return nullptr;
  const RegisteredHandlers registered;
  Owned running(get_thread_state_frame(py.PyThreadState_Get()));
  for (PyFrameObject* interrupted = running; is_traceback(traceback); traceback = borrow_traceback_next(traceback)) {
    PyFrameObject* function = borrow_traceback_frame(traceback);
    if (interrupted && function && is_handler(function, interrupted, registered)) return traceback;
    interrupted = function;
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
