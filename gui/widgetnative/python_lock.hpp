// Qt calls this module from its event loop, which runs with the interpreter's lock released.
#pragma once
#include "binding/call.hpp"

class PythonLock {
 public:
  PythonLock() : state_(PyGILState_Ensure()) {}
  PythonLock(const PythonLock&) = delete;
  PythonLock& operator=(const PythonLock&) = delete;
  ~PythonLock() { PyGILState_Release(state_); }

 private:
  PyGILState_STATE state_;
};

// Qt objects can outlive the interpreter. What they hold of it is then gone already and must not be touched.
inline void Release(py::Object& held) {
  if (!Py_IsInitialized()) {
    held.release();
    return;
  }
  PythonLock lock;
  held = {};
}

// Exceptions never go into Qt.
inline void PrintError() {
  if (PyErr_Occurred()) PyErr_Print();
}
