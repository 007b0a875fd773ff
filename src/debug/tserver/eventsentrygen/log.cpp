// The log is a Python file object, and failures go to the caller.
#include "model.h"

bool IsLogged(State& s, int64_t domains) {
  Owned file = Read(s.module, s._gDPrintfFile);
  return file && !IsNone(file) && (s._gDPrintfMask & domains);
}

bool Log(State& s, int64_t domains, const char* format, ...) {
  if (!format || !IsLogged(s, domains)) return true;
  va_list args;
  va_start(args, format);
  Owned text(py.PyUnicode_FromFormatV(format, args));
  va_end(args);
  return text && CallMethod(Read(s.module, s._gDPrintfFile), "write", text);
}

void LogFailure(State&, const char*) {}

bool SetLogFile(State& s, PyObject* file, Value, Value) {
  Write(s.module, s._gDPrintfFile, file);
  return true;
}

bool SetLogMask(State& s, int64_t mask) {
  s._gDPrintfMask = mask;
  return true;
}

int64_t GetLogMask(State& s) { return s._gDPrintfMask; }

bool ResetLog(State& s) { return SetLogFile(s, py.Py_None, {}, {}) && SetLogMask(s, 0); }

// The server's own functions for this are Python's to replace.
bool AddToThreadStateTracing(State& s, PyObject* count) {
  if (!Log(s, kLogOther, "AddToThreadStateTracing() count=%R\n", count)) return false;
  int64_t value = py.PyLong_AsLongLong(count);
  if (value == -1 && py.PyErr_Occurred()) return false;
  Owned thread = CallMethod(s.hostbridge, "PyThreadState_Get");
  if (!thread) return false;
  const char* change = value > 0 ? "PyThreadState_EnterTracing" : "PyThreadState_LeaveTracing";
  for (int64_t i = 0; i != value; i += value > 0 ? 1 : -1) {
    if (!CallMethod(s.hostbridge, change, thread)) return false;
  }
  return true;
}

Owned LogExceptionOfServer(State&) { return {}; }
