// What the module's functions are written with. They are listed for Python in two tables, beside their code.
#pragma once

#include "core.h"

extern PyMethodDef kControlFunctions[];  // lifecycle, settings, run control, threads and frames
extern PyMethodDef kDataFunctions[];     // breakpoints, exceptions, modules, files, sub-languages and streams

extern PyObject* gModuleSelf;

template <typename... Out>
inline bool parse(PyObject* args, const char* format, Out... out) {
  return py.PyArg_ParseTuple(args, format, out...);
}

// The arguments that the server promises to give, by position.
inline PyObject* argument(PyObject* args, Py_ssize_t i) { return py.PyTuple_GetItem(args, i); }

inline PyObject* fail(PyObject* type, const char* message) {
  if (!py.PyErr_Occurred()) py.PyErr_SetString(type, message);
  return nullptr;
}

inline PyObject* text_or_none(const char* text) { return text ? c_string_to_pystring(text) : NewNone(); }
inline PyObject* object_or_none(PyObject* o) { return NewRef(o ? o : py.Py_None); }

inline tThreadData* own_thread() { return get_current_thread_data(&gSelf.threads); }

inline tThreadData* thread_with_id(PyObject* id) {
  return id ? find_thread_data(&gSelf.threads, tstate_ptr_for_id(id)) : nullptr;
}

template <size_t kSize>
struct Format {
  char text[kSize];
  constexpr Format(const char (&format)[kSize]) {
    for (size_t i = 0; i < kSize; ++i) text[i] = format[i];
  }
};

// The functions that only read or write one number.
template <Format kFormat, auto* kNumber>
PyObject* get_number(PyObject*, PyObject* args) {
  return parse(args, kFormat.text) ? int_object(*kNumber) : nullptr;
}

template <Format kFormat, auto* kNumber>
PyObject* set_number(PyObject*, PyObject* args) {
  int value;
  if (!parse(args, kFormat.text, &value)) return nullptr;
  *kNumber = value;
  return NewNone();
}

// Until init() has run there are no tables to work on.
template <PyCFunction kFunction>
PyObject* after_init(PyObject* self, PyObject* args) {
  return gSelf.initialized ? kFunction(self, args) : fail(py.PyExc_RuntimeError, "runwatch.init() has not been called");
}

template <PyCFunction kFunction>
constexpr PyMethodDef Function(const char* name, const char* doc) {
  return {name, after_init<kFunction>, METH_VARARGS, doc};
}
template <PyCFunction kFunction>
constexpr PyMethodDef AtAnyTime(const char* name, const char* doc) {
  return {name, kFunction, METH_VARARGS, doc};
}
