// References that count for themselves, and a pending exception that survives what happens in between.
#pragma once

#include "xpy_c_api.h"

// A reference that is dropped at the end of its scope. Made from a new reference; Owned::Share(o) takes one more of an
// object that someone else holds. Null is nothing.
class Owned {
 public:
  Owned() = default;
  explicit Owned(PyObject* owned) : o_(owned) {}
  static Owned Share(PyObject* borrowed) {
    XIncRef(borrowed);
    return Owned(borrowed);
  }
  Owned(Owned&& other) : o_(other.release()) {}
  Owned& operator=(Owned&& other) {
    PyObject* old = o_;
    o_ = other.release();
    XDecRef(old);
    return *this;
  }
  ~Owned() { XDecRef(o_); }

  operator PyObject*() const { return o_; }
  PyObject* get() const { return o_; }
  PyObject* release() {
    PyObject* o = o_;
    o_ = nullptr;
    return o;
  }
  PyObject** out() {  // for functions that store a new reference
    ClearRef(o_);
    return &o_;
  }

 private:
  PyObject* o_ = nullptr;
};

// Puts the exception that is pending now back at the end of the scope, whatever happened in between.
class SavedError {
 public:
  SavedError() { py.PyErr_Fetch(&type_, &value_, &traceback_); }
  ~SavedError() { py.PyErr_Restore(type_, value_, traceback_); }
  SavedError(const SavedError&) = delete;
  SavedError& operator=(const SavedError&) = delete;

 private:
  PyObject *type_ = nullptr, *value_ = nullptr, *traceback_ = nullptr;
};
