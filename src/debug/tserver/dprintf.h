// The debug log: lines of text in ten domains, written to a Python file object of the debug server. Writing hides
// itself from the tracer, keeps the program's pending exception and never fails.
#pragma once

#include "xpy_c_api.h"

using tDPrintfLogMask = int32_t;

enum : tDPrintfLogMask {
  kLogOther = 1,
  kLogFilenames = 2,
  kLogCore = 4,
  kLogBreakpoints = 8,
  kLogExceptions = 16,
  kLogIO = 32,
  kLogInternalFailures = 64,
  kLogThreading = 128,
  kLogInitialMonitoringCallbacks = 256,
  kLogSecondMonitoringCallbacks = 512,

  kDefaultLogMask = kLogCore | kLogExceptions | kLogInternalFailures,
};

struct tSingleDPData {  // one output
  int initialized;
  PyObject* file_obj;
  int fileno;          // -1: none
  void* win32_handle;  // kept for the debug server; nothing writes to it here
  int in_dprint_count;
};

constexpr int kReprSize = 4000;

struct tDPData {  // one log target
  int initialized;
  tDPrintfLogMask mask;
  tSingleDPData shared_single_dp_data;
  // One for each domain: the output while the domain is switched on, else null. do_dp() ignores a null output.
  tSingleDPData *core, *filenames, *internal_failures, *threading, *initial_monitoring_callbacks,
      *second_monitoring_callbacks;
  char *_repr_str1, *_repr_str2;
};

extern "C" {

extern PyObject* gDPrintfFile;  // null: logging is off
extern int gDPrintfNativeFileno;
extern tDPrintfLogMask gDPrintfMask;
extern tDPData gUnsafeGlobalDPData;  // has no lock but the interpreter's
extern void (*gDropLogError)();      // what becomes of an exception from the file's own code
extern int gRoomForLog;              // frames for that code where the program has none left: see RecursionRoom

// The process-wide log. The macros compute no argument while logging is off.
#define DPRINTF(domain, ...)                             \
  do {                                                   \
    if (gDPrintfFile) do_dprintf((domain), __VA_ARGS__); \
  } while (0)
#define DPRINTF_REPR(domain, prefix, obj, suffix)                           \
  do {                                                                      \
    if (gDPrintfFile) do_dprintf_repr((domain), (prefix), (obj), (suffix)); \
  } while (0)
#define DLOGEXCEPTION()                   \
  do {                                    \
    if (gDPrintfFile) do_dlogexception(); \
  } while (0)

void set_dprintf_file(PyObject* file_obj, int fileno, void* win32_handle);
void set_dprintf_mask(tDPrintfLogMask mask);
tDPrintfLogMask get_dprintf_mask();
void do_dprintf(tDPrintfLogMask domain, const char* format, ...);  // the interpreter's format language
void do_dprintf_repr(tDPrintfLogMask domain, const char* prefix, PyObject* obj, const char* suffix);
void do_dlogexception();  // the pending exception, which stays pending
void dprint_no_tstate(tDPrintfLogMask domain, const char* text);
const char* dprint_check_str(const char* text);
const char* dprint_check_pystr(PyObject* obj);
const char* get_dprintf_frame_str1(PyFrameObject* frame);  // valid until the next call

// Targets.
tDPData* create_dp_data();
void init_dp_data(tDPData* dp, int force);
void clear_dp_data(tDPData* dp);
void free_dp_data(tDPData* dp);
void set_dp_data_mask(tDPData* dp, tDPrintfLogMask mask);
tDPrintfLogMask get_dp_data_mask(tDPData* dp);
void set_dp_data_file_obj(tDPData* dp, PyObject* file_obj, int fileno, void* win32_handle);
bool valid_single_dp_py_file(const tSingleDPData* s);
bool valid_single_dp_native_file(const tSingleDPData* s);
bool valid_dp_py_file(const tDPData* dp);
bool valid_dp_native_file(const tDPData* dp);

void do_dp(tSingleDPData* s, const char* format, ...);
void do_dp_v(tSingleDPData* s, const char* format, va_list args);
void do_dp_logexception(tSingleDPData* s);

// To the native descriptor, without the interpreter; the C library's format language.
void do_dp_no_py(tSingleDPData* s, const char* format, ...) __attribute__((format(printf, 2, 3)));
void do_dp_no_py_v(tSingleDPData* s, const char* format, va_list args);
void write_str_to_native_file(const tSingleDPData* s, const char* text);

// Reprs in a target's buffers, each valid until its next use. A null target is the process-wide one.
const char* get_dprintf_repr_str1(tDPData* dp, PyObject* obj);
const char* get_dprintf_repr_str2(tDPData* dp, PyObject* obj);
void fill_str_with_repr(tSingleDPData* s, char* dst, PyObject* obj);

}  // extern "C"
