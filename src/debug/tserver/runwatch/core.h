// The tracer's one state record, its life from init to destroy, and the mutex that lets one thread at a time talk to
// the debug server. All of it is used with the interpreter lock held.
#pragma once

#include "breakpoints.h"
#include "code_entries.h"
#include "exceptions.h"
#include "fileops.h"
#include "idle_thread.h"
#include "owned.h"
#include "recursion_room.h"
#include "threads.h"

constexpr unsigned long kNobody = ~0ul;  // mutex_thread_id while the mutex is free

struct tTracerCore {
  int initialized;  // init() has run
  int tracing;
  uint64_t idle_period_ticks;  // 0: no idle calls
  int idling;                  // the idle callback runs
  int exception_mode;
  int autoquit;           // tell the server when a thread's outermost frame is left
  int debug_all_threads;  // 0: the others run untraced while one is stopped
  PyObject* debug_thread_cb;
  tThreadTable threads;

  PyThread_type_lock dbgserver_mutex;
  unsigned long mutex_thread_id;
  int mutex_depth;

  PyObject *install_thread_hooks_cb, *get_checksum_cb, *idle_cb, *line_cb, *return_cb, *exception_cb, *quit_cb;
  PyObject* internal_modules_map;
  PyObject* module;
  PyObject* sys_modules;     // tells the interpreter of the server from others that the process has, or had
  PyObject* trace_dispatch;  // the module's function of that name; also marks our trace function in a thread state

  int idle_check_count;
  int idle_check_interval;
  uint64_t next_idle_ticks;

  tExcFilters exception_filters;
  tFileOpsData* file_ops;
  tBPOpsData breakpoints;
  PyObject* new_imports;
  PyObject* import_hook;
  PyObject* default_import;
  PyObject* import_cb;
  int import_cb_active;
  tCOPathnameTable code_objects;
  PyObject *always_stop_excepts, *never_stop_excepts;

  int sub_language_enabled;
  PyObject* pending_sub_language_hooks;  // list of those whose frames are not known yet, or null
  PyObject* sub_language_module_paths;   // hook -> list of (pathname prefix, whether it is the implementation's)

  unsigned dispatch_count;
  unsigned import_hook_calls;
  pid_t pid;  // a forked child has another one until it confirms with fork_ok()
  tExcData exceptions;
  int pending_exception_count;  // threads with a pending_exception
  int f_trace_update_count;     // threads with f_trace_update_needed

  int use_eval_frame;
  _PyFrameEvalFunctionNoThreadState saved_eval_frame_no_tstate;
  _PyFrameEvalFunctionWithThreadState saved_eval_frame_with_tstate;
  _PyFrameEvalFunctionPyInterpreterFrame saved_eval_frame_interp_frame;
  tIdleThreadData idle_thread;
  int16_t save_and_restore_errno;
  bool greenlets_outdated;  // breakpoints have changed: to be told when the server is done with its changes
  bool calls_missed;        // functions began in threads that ran untraced beside a stop
};

extern tTracerCore gSelf;

// A child that was forked from the traced process and hasn't confirmed that it wants to be traced. Its locks may be
// held by threads that it doesn't have.
inline bool in_unconfirmed_fork() { return py.cached_pid != gSelf.pid; }

// Lifecycle.
int init_tracercore();
struct tInitArguments {
  int exception_mode;
  PyObject *install_thread_hooks_cb, *get_checksum_cb, *idle_cb, *line_cb, *return_cb, *exception_cb, *quit_cb;
  PyObject *import_cb, *default_import, *internal_modules_map;
  float idle_period;
};
int tracer_init(PyObject* module, const tInitArguments& arguments);  // 1, or 0 with an error
void tracer_reset();
void tracer_destroy();
int tracer_start_trace();
void tracer_stop_trace();
void tracer_leave_interpreter();  // when it ends; others may go on, or begin
void tracer_fork_ok();
const char* register_module_direct(PyObject* module);  // the module's full pathname

// Time in ticks, which never goes back: whole seconds here, nanoseconds on macOS.
uint64_t get_ticks();
uint64_t get_ticks_per_second();
uint64_t ticks_for_seconds(float seconds);

// The debug-server mutex, recursive for its thread. Waiting for it releases the interpreter lock. In the standard
// library a thread may hold a lock, such as that of a queue, a log or an import, which a call that the user makes at
// another thread's stop wants. So it waits there only to stop itself, and not for that stop to end.
enum tWhereToWait { kAnywhere, kOutsideLibrary, kNowhere };
int acquire_dbgserver_mutex(tThreadData* thread, tWhereToWait where = kAnywhere);  // 0: not to be had
void release_dbgserver_mutex(tThreadData* thread);
inline bool dbgserver_mutex_held(const tThreadData* thread) { return gSelf.mutex_thread_id == thread->thread_id; }
void reset_dbgserver_mutex();  // a new, free one, after a fork

int is_internal_frame(PyFrameObject* frame);
// Whether it is code of the standard library, without the packages that are installed in its folder, or code that an
// import has called to find or load a module.
bool runs_library(PyFrameObject* frame);
// A new reference, None when there is no checksum, null when the server can't be asked now.
PyObject* call_get_checksum_cb(const char* pathname);

// Counted, so that the trace function can pass over both with one look.
void set_pending_exception(tThreadData* thread, PyObject* exception);
void set_f_trace_update_needed(tThreadData* thread, int needed);

// Calls the server with room on the stack. An exception is the caller's to drop: it must not surface in the program.
Owned call_server(PyObject* callable, PyObject* a = nullptr, PyObject* b = nullptr);

// Ends a call that failed: the exception is logged and forgotten. One that a signal raised is kept for the program,
// which gets it when the event ends; true then.
bool drop_error(tDPrintfLogMask domain, const char* what);

// Small integers, which Python 2 has a type of its own for. -1 with an error for what is none.
PyObject* int_object(long value);
Py_ssize_t int_value(PyObject* o);
