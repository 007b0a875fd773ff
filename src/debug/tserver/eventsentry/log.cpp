// The log of the debugger's native modules, which takes descriptors, too, and names the way of every failure.
#include "model.h"

static tSingleDPData* Output(State& s, int64_t domains) {
  tDPData* dp = s._gDPData;
  return dp && valid_dp_py_file(dp) && (dp->mask & domains) ? &dp->shared_single_dp_data : nullptr;
}

bool IsLogged(State& s, int64_t domains) { return Output(s, domains); }

bool Log(State& s, int64_t domains, const char* format, ...) {
  tSingleDPData* output = format ? Output(s, domains) : nullptr;
  if (!output) return true;
  va_list args;
  va_start(args, format);
  do_dp_v(output, format, args);
  va_end(args);
  return true;
}

void LogFailure(State& s, const char* line) {
  tSingleDPData* output = s._gDPData ? s._gDPData->internal_failures : nullptr;
  do_dp(output, line);
  do_dp_logexception(output);
}

bool SetLogFile(State& s, PyObject* file, Value fileno, Value win32_handle) {
  auto* handle = reinterpret_cast<void*>(win32_handle.n);
  set_dprintf_file(file, int(fileno.n), handle);
  set_dp_data_file_obj(s._gDPData, file, int(fileno.n), handle);
  return true;
}

bool SetLogMask(State& s, int64_t mask) {
  set_dp_data_mask(s._gDPData, tDPrintfLogMask(mask));
  return true;
}

int64_t GetLogMask(State& s) { return get_dp_data_mask(s._gDPData); }

// The support library writes to a target of its own.
bool ResetLog(State& s) {
  set_dprintf_file(nullptr, -1, nullptr);
  set_dp_data_file_obj(s._gDPData, nullptr, -1, nullptr);
  set_dp_data_mask(s._gDPData, 0);
  return true;
}

bool AddToThreadStateTracing(State&, PyObject* count) {
  int64_t value = py.PyLong_AsLongLong(count);
  if (value == -1 && py.PyErr_Occurred()) return false;
  add_to_thread_state_tracing(py.PyThreadState_Get(), int32_t(value));
  return true;
}

Owned LogExceptionOfServer(State& s) { return Owned::Share(s._gLogException); }
