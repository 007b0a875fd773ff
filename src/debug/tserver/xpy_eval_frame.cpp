// Reading and replacing the interpreter's frame-evaluation function, in each of its three forms.
#include "xpy_c_api.h"

namespace {

PyInterpreterState* CurrentInterpreter() {
  PyThreadState* tstate = py.PyThreadState_Get();
  return tstate ? FieldAt<PyInterpreterState*>(tstate, py.tstate_offsets.interp) : nullptr;
}

// 3.6 to 3.8 have no functions for it: the field itself, or null.
_PyFrameEvalFunctionNoThreadState* EvalFrameField() {
  Py_ssize_t offset = py.interpreter_state_offsets.eval_frame;
  if (offset == -1) return nullptr;
  PyInterpreterState* interp = CurrentInterpreter();
  return interp ? &FieldAt<_PyFrameEvalFunctionNoThreadState>(interp, offset) : nullptr;
}

template <typename F>
F Get(bool applies) {
  PyInterpreterState* interp = applies && py._PyInterpreterState_GetEvalFrameFunc ? CurrentInterpreter() : nullptr;
  return interp ? reinterpret_cast<F>(py._PyInterpreterState_GetEvalFrameFunc(interp)) : nullptr;
}

template <typename F>
int Set(bool applies, F func) {
  PyInterpreterState* interp = applies && py._PyInterpreterState_SetEvalFrameFunc ? CurrentInterpreter() : nullptr;
  if (!interp) return -1;
  py._PyInterpreterState_SetEvalFrameFunc(interp, reinterpret_cast<void*>(func));
  return 0;
}

bool WithThreadStateApplies() { return PythonAtLeast(3, 9) && !PythonAtLeast(3, 11); }
bool PyInterpreterFrameApplies() { return PythonAtLeast(3, 11) && !PythonAtLeast(3, 12); }

}  // namespace

extern "C" {

_PyFrameEvalFunctionNoThreadState XPy_GetEvalFrameFunctionNoThreadState() {
  auto* field = EvalFrameField();
  return field ? *field : nullptr;
}

int XPy_SetEvalFrameFunctionNoThreadState(_PyFrameEvalFunctionNoThreadState func) {
  auto* field = EvalFrameField();
  if (!field) return -1;
  *field = func;
  return 0;
}

_PyFrameEvalFunctionWithThreadState XPy_GetEvalFrameFunctionWithThreadState() {
  return Get<_PyFrameEvalFunctionWithThreadState>(WithThreadStateApplies());
}

int XPy_SetEvalFrameFunctionWithThreadState(_PyFrameEvalFunctionWithThreadState func) {
  return Set(WithThreadStateApplies(), func);
}

_PyFrameEvalFunctionPyInterpreterFrame XPy_GetEvalFrameFunctionPyInterpreterFrame() {
  return Get<_PyFrameEvalFunctionPyInterpreterFrame>(PyInterpreterFrameApplies());
}

int XPy_SetEvalFrameFunctionPyInterpreterFrame(_PyFrameEvalFunctionPyInterpreterFrame func) {
  return Set(PyInterpreterFrameApplies(), func);
}

}  // extern "C"
