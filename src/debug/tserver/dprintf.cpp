#include "dprintf.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <initializer_list>

#include "dbgcommon.h"
#include "owned.h"
#include "recursion_room.h"

extern "C" {
PyObject* gDPrintfFile;
int gDPrintfNativeFileno = -1;
tDPrintfLogMask gDPrintfMask = kDefaultLogMask;
tDPData gUnsafeGlobalDPData = {.mask = kDefaultLogMask};
void (*gDropLogError)() = [] { py.PyErr_Clear(); };
int gRoomForLog;
}

namespace {

bool IsObject(PyObject* o) { return o && o != py.Py_None; }

tDPData* GlobalData() {
  init_dp_data(&gUnsafeGlobalDPData, 0);
  return &gUnsafeGlobalDPData;
}

// Keeps an output from being entered a second time, by the file's own code or by another thread.
class Entered {
 public:
  explicit Entered(tSingleDPData* s) : s_(s) { s_->in_dprint_count = 1; }
  ~Entered() { s_->in_dprint_count = 0; }

 private:
  tSingleDPData* s_;
  RecursionRoom room_{gRoomForLog};
};

PyObject* Format(const char* format, va_list args) {
  if (py.major_version == 2) return py.PyString_FromFormatV(format, args);
  if (py.PyUnicode_FromFormatV) return py.PyUnicode_FromFormatV(format, args);
  return c_string_to_pystring("DPRINTF error: PyUnicode_FromFormatV is NULL\n");
}

void WriteToFile(PyObject* text) {
  if (!gDPrintfFile) return;
  Owned file(NewRef(gDPrintfFile));  // its own code may replace it
  if (py.PyFile_WriteObject(text, file, Py_PRINT_RAW) != 0) gDropLogError();
  Owned result(py.PyObject_CallMethod(file, "flush", nullptr));
  if (!result) gDropLogError();
}

void WriteLine(tSingleDPData* s, const char* format, va_list args) {
  PyThreadState* tstate = py.PyThreadState_Get();
  if (!tstate || s->in_dprint_count) return;
  Entered entered(s);
  TracingSuspended tracing(tstate);
  SavedError error;
  Owned line(Format(format, args));
  for (const char* instead :
       {"DPRINTF error: exception while formatting string\n", "DPRINTF error: unable to create output string\n"}) {
    if (line) break;
    do_dlogexception();
    py.PyErr_Clear();
    line = Owned(c_string_to_pystring(instead));
  }
  if (line) {
    WriteToFile(line);
  } else {
    py.PyErr_Clear();
  }
}

// The interpreter displays exceptions on sys.stderr only.
void DisplayException(PyObject* type, PyObject* value, PyObject* traceback, PyObject* file) {
  PyObject* now = py.PySys_GetObject("stderr");
  if (!IsObject(now)) return;
  Owned stderr_object(NewRef(now));
  py.PySys_SetObject("stderr", file);
  py.PyErr_Display(type, value, traceback);
  py.PySys_SetObject("stderr", stderr_object);
}

void LogException(tSingleDPData* s, PyObject* file) {
  PyThreadState* tstate = py.PyThreadState_Get();
  if (!py.PyErr_Occurred() || !tstate || get_thread_state_tracing(tstate) >= 2 || s->in_dprint_count) return;
  Entered entered(s);
  TracingSuspended tracing(tstate);
  Owned held = Owned::Share(file);  // its own code may replace it
  PyObject *type, *value, *traceback;
  py.PyErr_Fetch(&type, &value, &traceback);
  if (gDPrintfMask & kLogCore) {
    Owned header(c_string_to_pystring("EXCEPTION IN DEBUG TRACER:\n"));
    if (header) WriteToFile(header);
    py.PyErr_Clear();
  }
  py.PyErr_NormalizeException(&type, &value, &traceback);
  if (IsObject(file)) DisplayException(type, value, traceback, file);
  py.PyErr_Restore(type, value, traceback);
}

void RecomputeDomains(tDPData* dp) {
  bool usable = valid_dp_py_file(dp) || valid_dp_native_file(dp);
  auto output = [&](tDPrintfLogMask domain) {
    return usable && (dp->mask & domain) ? &dp->shared_single_dp_data : nullptr;
  };
  dp->core = output(kLogCore);
  dp->filenames = output(kLogFilenames);
  dp->internal_failures = output(kLogInternalFailures);
  dp->threading = output(kLogThreading);
  dp->initial_monitoring_callbacks = output(kLogInitialMonitoringCallbacks);
  dp->second_monitoring_callbacks = output(kLogSecondMonitoringCallbacks);
}

void WriteToDescriptor(int fd, const char* text) {
  if (write(fd, text, strlen(text)) == -1) return;  // there is nowhere to report it
}

// Text is collected in one static buffer.
class FrameDescription {
 public:
  void Append(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    va_list args;
    va_start(args, format);
    int size = vsnprintf(text_ + used_, sizeof text_ - used_, format, args);
    va_end(args);
    if (size > 0) used_ += size_t(size) < sizeof text_ - used_ ? size : sizeof text_ - used_ - 1;
  }

  void AppendCode(PyCodeObject* code) {
    Owned name(get_code_name(code));
    Owned filename(name ? get_code_filename(code) : nullptr);
    if (filename) {
      Append("%s (%s: %zd)", dprint_check_pystr(name), dprint_check_pystr(filename), get_code_firstlineno(code));
    } else {
      DPRINTF(kLogInternalFailures, "Failure in append_code_static_str()\n");
      DLOGEXCEPTION();
    }
    py.PyErr_Clear();
  }

  const char* text() const { return text_; }

 private:
  char text_[4000] = "";
  size_t used_ = 0;
};

}  // namespace

extern "C" {

// The process-wide log.

void set_dprintf_file(PyObject* file_obj, int fileno, void* win32_handle) {
  gDPrintfNativeFileno = IsObject(file_obj) ? fileno : -1;
  ReplaceRef(gDPrintfFile, IsObject(file_obj) ? file_obj : nullptr);
  set_dp_data_file_obj(GlobalData(), file_obj, fileno, win32_handle);
}

void set_dprintf_mask(tDPrintfLogMask mask) {
  gDPrintfMask = mask;
  set_dp_data_mask(GlobalData(), mask);
}

tDPrintfLogMask get_dprintf_mask() { return gDPrintfMask; }

void do_dprintf(tDPrintfLogMask domain, const char* format, ...) {
  if (!gDPrintfFile || !(gDPrintfMask & domain)) return;
  va_list args;
  va_start(args, format);
  WriteLine(&GlobalData()->shared_single_dp_data, format, args);
  va_end(args);
}

void do_dprintf_repr(tDPrintfLogMask domain, const char* prefix, PyObject* obj, const char* suffix) {
  if (!gDPrintfFile || !(gDPrintfMask & domain)) return;
  tSingleDPData* s = &GlobalData()->shared_single_dp_data;
  if (!py.PyThreadState_Get() || s->in_dprint_count) return;
  SavedError error;
  Owned repr;
  {
    Entered entered(s);  // lines that the object's own repr asks for are dropped
    repr = Owned(py.PyObject_Repr(obj));
  }
  if (repr) {
    do_dprintf(domain, "%s%s%s", prefix, dprint_check_pystr(repr), suffix);
  } else {
    do_dprintf(domain, "%s", "exception getting repr in DPRINTF_REPR\n");
    do_dlogexception();
    py.PyErr_Clear();
  }
}

void do_dlogexception() {
  if (gDPrintfFile) LogException(&GlobalData()->shared_single_dp_data, gDPrintfFile);
}

void dprint_no_tstate(tDPrintfLogMask domain, const char* text) {
  if ((gDPrintfMask & domain) && gDPrintfNativeFileno != -1) WriteToDescriptor(gDPrintfNativeFileno, text);
}

const char* dprint_check_str(const char* text) {
  if (!text) return "(NULL)";
  if (gDPrintfFile) {
    for (const char* c = text; *c; ++c) {
      if (*c & 0x80) return "(non-ascii string)";
    }
  }
  return text;
}

const char* dprint_check_pystr(PyObject* obj) {
  if (!obj) return "(NULL PyObject*)";
  if (!is_text(obj)) return "(non-PyString PyObject*)";
  return dprint_check_str(text_of_pystring(obj));
}

const char* get_dprintf_frame_str1(PyFrameObject* frame) {
  static FrameDescription description;
  description = {};
  if (!frame) {
    description.Append("<NULL>");
    return description.text();
  }
  description.Append("line %d of ", get_frame_lineno(frame));
  if (Owned code{get_frame_code(frame)}) {
    description.AppendCode(code);
  } else {
    description.Append("<NULL>");
  }
  return description.text();
}

// Targets.

tDPData* create_dp_data() {
  auto* dp = static_cast<tDPData*>(calloc(1, sizeof(tDPData)));
  if (dp) init_dp_data(dp, 1);
  return dp;
}

void init_dp_data(tDPData* dp, int force) {
  if (dp->initialized && !force) return;
  *dp = {};
  dp->mask = kDefaultLogMask;
  dp->shared_single_dp_data.fileno = -1;
  dp->_repr_str1 = static_cast<char*>(calloc(1, kReprSize + 1));
  dp->_repr_str2 = static_cast<char*>(calloc(1, kReprSize + 1));
  dp->shared_single_dp_data.initialized = 1;
  dp->initialized = 1;
}

void clear_dp_data(tDPData* dp) {
  set_dp_data_file_obj(dp, nullptr, -1, nullptr);
  for (char** buffer : {&dp->_repr_str1, &dp->_repr_str2}) {
    free(*buffer);
    *buffer = nullptr;
  }
}

void free_dp_data(tDPData* dp) {
  if (!dp) return;
  clear_dp_data(dp);
  free(dp);
}

void set_dp_data_mask(tDPData* dp, tDPrintfLogMask mask) {
  dp->mask = mask;
  RecomputeDomains(dp);
}

tDPrintfLogMask get_dp_data_mask(tDPData* dp) { return dp->mask; }

void set_dp_data_file_obj(tDPData* dp, PyObject* file_obj, int fileno, void* win32_handle) {
  tSingleDPData& s = dp->shared_single_dp_data;
  s.fileno = fileno;
  s.win32_handle = win32_handle;
  PyObject* old = s.file_obj;
  XIncRef(file_obj);
  s.file_obj = file_obj;
  RecomputeDomains(dp);
  XDecRef(old);
}

bool valid_single_dp_py_file(const tSingleDPData* s) { return s && s->initialized && IsObject(s->file_obj); }
bool valid_single_dp_native_file(const tSingleDPData* s) { return s && s->initialized && s->fileno != -1; }
bool valid_dp_py_file(const tDPData* dp) {
  return dp->initialized && valid_single_dp_py_file(&dp->shared_single_dp_data);
}
bool valid_dp_native_file(const tDPData* dp) {
  return dp->initialized && valid_single_dp_native_file(&dp->shared_single_dp_data);
}

void do_dp_v(tSingleDPData* s, const char* format, va_list args) {
  if (s) WriteLine(s, format, args);
}

void do_dp(tSingleDPData* s, const char* format, ...) {
  va_list args;
  va_start(args, format);
  do_dp_v(s, format, args);
  va_end(args);
}

void do_dp_logexception(tSingleDPData* s) {
  if (s) LogException(s, s->file_obj);
}

void write_str_to_native_file(const tSingleDPData* s, const char* text) {
  if (valid_single_dp_native_file(s)) WriteToDescriptor(s->fileno, text);
}

void do_dp_no_py_v(tSingleDPData* s, const char* format, va_list args) {
  if (!valid_single_dp_native_file(s)) return;
  char* text;
  if (vasprintf(&text, format, args) == -1) {
    write_str_to_native_file(s, "sprintf_to_malloced_str() failed\n");
    return;
  }
  write_str_to_native_file(s, text);
  free(text);
}

void do_dp_no_py(tSingleDPData* s, const char* format, ...) {
  va_list args;
  va_start(args, format);
  do_dp_no_py_v(s, format, args);
  va_end(args);
}

// Reprs.

void fill_str_with_repr(tSingleDPData* s, char* dst, PyObject* obj) {
  auto fill = [dst](const char* text) {
    strncpy(dst, text, kReprSize);
    dst[kReprSize] = 0;
  };
  PyThreadState* tstate = py.PyThreadState_Get();
  if (!tstate) return fill("fill_str_with_repr() failed: tstate is NULL");
  if (s->in_dprint_count) return fill("fill_str_with_repr() failed: in_dprint_count is not 0");
  TracingSuspended tracing(tstate);
  SavedError error;
  Owned repr(py.PyObject_Repr(obj));
  fill(repr ? dprint_check_pystr(repr) : "exception getting repr in fill_str_with_repr()");
  py.PyErr_Clear();
}

const char* get_dprintf_repr_str1(tDPData* dp, PyObject* obj) {
  if (!dp) dp = GlobalData();
  if (!dp->_repr_str1) return "get_dprintf_repr_str1() failure: _repr_str1 is NULL";
  fill_str_with_repr(&dp->shared_single_dp_data, dp->_repr_str1, obj);
  return dp->_repr_str1;
}

const char* get_dprintf_repr_str2(tDPData* dp, PyObject* obj) {
  if (!dp) dp = GlobalData();
  if (!dp->_repr_str2) return "<error generating repr: no buffer available>";
  fill_str_with_repr(&dp->shared_single_dp_data, dp->_repr_str2, obj);
  return dp->_repr_str2;
}

}  // extern "C"
