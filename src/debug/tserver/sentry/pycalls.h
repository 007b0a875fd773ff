// Python's own operations for code that runs rarely. Each takes null for a step that failed and gives null again, with
// the exception pending, so that a chain of them needs one test, at its end.
#pragma once

#include "owned.h"

// The answer of a function that failed, whatever it answers with.
struct Failure {
  operator bool() const { return false; }
  operator int() const { return -1; }
  operator PyObject*() const { return nullptr; }
  operator Owned() const { return {}; }
};
Failure Raise(PyObject* type, const char* message);
// Nothing where an object should be. It comes from a step that failed before, or from a field that is empty.
Failure Missing();

Owned Get(PyObject* o, const char* name);
bool Set(PyObject* o, const char* name, PyObject* value);
inline Owned Int(int64_t value) { return Owned(py.PyLong_FromLongLong(value)); }
inline Owned Text(const char* text) { return Owned(py.PyUnicode_FromString(text)); }

template <typename... Arguments>
Owned Call(PyObject* callable, const Arguments&... arguments) {
  PyObject* const all[] = {callable, static_cast<PyObject*>(arguments)...};
  for (PyObject* o : all) {
    if (!o) return Missing();
  }
  return Owned(py.PyObject_Vectorcall(callable, all + 1, sizeof...(arguments), nullptr));
}

template <typename... Arguments>
Owned CallMethod(PyObject* o, const char* name, const Arguments&... arguments) {
  if (!(static_cast<PyObject*>(arguments) && ...)) return Missing();
  return Call(Get(o, name), arguments...);
}

Owned Values(PyObject* dict);  // a new list

// 1, 0, or -1 with an exception.
int IsTrue(PyObject* o);
int AreEqual(PyObject* a, PyObject* b);
int Contains(PyObject* container, PyObject* o);

inline bool IsNone(PyObject* o) { return o == py.Py_None; }
inline bool Pending(PyObject* exception_type) {
  PyObject* error = py.PyErr_Occurred();
  return error && py.PyErr_GivenExceptionMatches(error, exception_type);
}
inline PyTypeObject* TypeOf(PyObject* o) { return FieldAt<PyTypeObject*>(o, py.pyobject_offsets.type); }

// The text of a str, also of one that isn't valid Unicode, as names of files may be. Null for anything else, without an
// exception.
class Utf8 {
 public:
  explicit Utf8(PyObject* str);

  explicit operator bool() const { return text_; }
  const char* text() const { return text_; }
  Py_ssize_t size() const { return size_; }

 private:
  Owned encoded_;
  const char* text_ = nullptr;
  Py_ssize_t size_ = 0;
};

// The exception that is pending at the beginning counts as the one being handled until the end; then the program's own
// is back in its place.
class Handling {
 public:
  explicit Handling(PyObject* error) : before_(py.PyErr_GetHandledException()) { py.PyErr_SetHandledException(error); }
  ~Handling() { py.PyErr_SetHandledException(before_); }
  Handling(const Handling&) = delete;
  Handling& operator=(const Handling&) = delete;

 private:
  Owned before_;
};
