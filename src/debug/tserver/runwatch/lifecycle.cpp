#include <dlfcn.h>
#include <errno.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#include <initializer_list>

#include "core.h"
#include "dispatch.h"
#include "frame_names.h"
#include "frame_tracing.h"
#include "greenlets.h"
#include "import_hook.h"
#include "new_threads.h"

constinit tTracerCore gSelf = {};

// --- ticks

#if defined(__APPLE__)
uint64_t get_ticks() { return clock_gettime_nsec_np(CLOCK_UPTIME_RAW); }
uint64_t get_ticks_per_second() { return 1000000000; }
#else
// Somebody may set the clock back. Old C libraries have no other one.
uint64_t get_ticks() {
  static time_t last, set_back;
  time_t now = time(nullptr);
  if (now < last) set_back += last - now;
  last = now;
  return uint64_t(now + set_back);
}
uint64_t get_ticks_per_second() { return 1; }
#endif

uint64_t ticks_for_seconds(float seconds) {
  float ticks = seconds * float(get_ticks_per_second());
  return ticks > 0 && ticks < 9e18f ? uint64_t(ticks) : 0;
}

// --- counted fields of thread records

void set_pending_exception(tThreadData* thread, PyObject* exception) {
  gSelf.pending_exception_count += (exception != nullptr) - (thread->pending_exception != nullptr);
  thread->interrupted = 0;
  ReplaceRef(thread->pending_exception, exception);
}

void set_f_trace_update_needed(tThreadData* thread, int needed) {
  gSelf.f_trace_update_count += needed - thread->f_trace_update_needed;
  thread->f_trace_update_needed = needed;
}

// --- init

int init_tracercore() {
  DPRINTF(kLogCore, "In init_tracercore()\n");
  if (gSelf.file_ops) return 0;  // the module was taken out of sys.modules and imported again
  gSelf.file_ops = create_file_ops_data(&gUnsafeGlobalDPData);
  if (!gSelf.file_ops) return -1;
  InitCOPathnameTable(&gSelf.code_objects, gSelf.file_ops);
  reset_dbgserver_mutex();
  // Up to 3.8 the first thread that ends makes the C library load this. A child that is forked meanwhile dies at its next
  // import, which traced programs are prone to.
  dlopen("libgcc_s.so.1", RTLD_LAZY);
  return 0;
}

static bool is_in_own_interpreter() { return gSelf.sys_modules == py.PySys_GetObject("modules"); }

int tracer_init(PyObject* module, const tInitArguments& arguments) {
  DPRINTF(kLogCore, "INIT CORE\n");
  if (!py.PySys_GetObject("settrace")) {
    py.PyErr_SetString(py.PyExc_RuntimeError, "Missing sys attribute: settrace");
    return 0;
  }
  Owned trace_dispatch(py.PyObject_GetAttrString(module, "trace_dispatch")), new_imports(py.PyList_New(0));
  if (!trace_dispatch || !new_imports) return 0;
  // What limits a test's time looks whose function traces, and waits for a user who is known to debug.
  if (py.PyObject_SetAttrString(trace_dispatch, "__module__", Owned(c_string_to_pystring("bdb"))) != 0)
    py.PyErr_Clear();
  if (gSelf.initialized) {
    if (!is_in_own_interpreter()) {
      keep_entries_in_table();
      gSelf.idle_thread.exiting = 0;
    }
    tracer_reset();
  }

  gSelf.tracing = gSelf.idling = 0;
  gSelf.idle_period_ticks = ticks_for_seconds(arguments.idle_period);
  gSelf.exception_mode = arguments.exception_mode;
  ReplaceRef(gSelf.install_thread_hooks_cb, arguments.install_thread_hooks_cb);
  ReplaceRef(gSelf.get_checksum_cb, arguments.get_checksum_cb);
  ReplaceRef(gSelf.idle_cb, arguments.idle_cb);
  ReplaceRef(gSelf.line_cb, arguments.line_cb);
  ReplaceRef(gSelf.return_cb, arguments.return_cb);
  ReplaceRef(gSelf.exception_cb, arguments.exception_cb);
  ReplaceRef(gSelf.quit_cb, arguments.quit_cb);
  ReplaceRef(gSelf.import_cb, arguments.import_cb);
  ReplaceRef(gSelf.default_import, arguments.default_import);
  ReplaceRef(gSelf.internal_modules_map, arguments.internal_modules_map);
  ReplaceRef(gSelf.module, module);
  ReplaceRef(gSelf.sys_modules, py.PySys_GetObject("modules"));
  ReplaceRef(gSelf.trace_dispatch, trace_dispatch);
  ReplaceRef(gSelf.new_imports, new_imports);

  if (!gSelf.initialized) {
    init_thread_table(&gSelf.threads);
    tracer_init_bp_ops_data(&gSelf.breakpoints, &gSelf.code_objects, /*use_checksums=*/1);
    tracer_init_exception_filters(&gSelf.exception_filters);
    init_exc_data(&gSelf.exceptions);
    init_idle_thread_data(&gSelf.idle_thread);
    gDropLogError = [] { drop_error(kLogInternalFailures, "Exception in the log's file\n"); };
    gRoomForLog = kRoomForCalls;  // without it, Python 3.6 to 3.8 abort a program that has reached its limit
    gSelf.initialized = 1;
  }
  gSelf.autoquit = gSelf.debug_all_threads = gSelf.use_eval_frame = gSelf.save_and_restore_errno = 1;
  gSelf.idle_check_count = 0;
  gSelf.idle_check_interval = 10;
  gSelf.next_idle_ticks = 0;
  gSelf.import_cb_active = 0;
  gSelf.dispatch_count = gSelf.import_hook_calls = 0;
  gSelf.pid = py.cached_pid;
  find_frame_fields();
  return install_import_hook(module, arguments.default_import) == 0;
}

// --- start

const char* register_module_direct(PyObject* module) {
  DPRINTF(kLogCore, "Entering register_module_direct()\n");
  DPRINTF_REPR(kLogCore, "mod = ", module, "\n");
  call_import_cb(module);
  PyObject* globals = py.PyModule_GetDict(module);
  const char* pathname = nullptr;
  if (globals && py.PyDict_GetItemString(globals, "__file__"))
    pathname = resolve_module_full_path(&gSelf.code_objects, globals, nullptr, nullptr, /*register_all=*/true);
  tracer_xfer_module_bps(&gSelf.breakpoints, module);
  DPRINTF(kLogCore, "Leaving register_module_direct()\n");
  return pathname;
}

static void log_and_clear(const char* message) {
  if (!py.PyErr_Occurred()) return;
  DPRINTF(kLogInternalFailures, message);
  DLOGEXCEPTION();
  py.PyErr_Clear();
}

static void initial_module_scan() {
  PyObject* modules = py.PySys_GetObject("modules");
  Owned values(modules ? py.PyObject_CallMethod(modules, "values", nullptr) : nullptr);
  Owned list(values ? py.PySequence_List(values) : nullptr);  // an import callback may import
  DPRINTF(kLogCore, "INITIAL MODULE SCAN: %i PREVIOUSLY LOADED MODULES\n", list ? int(py.PyList_Size(list)) : -1);
  for (Py_ssize_t i = 0; list && i < py.PyList_Size(list); ++i) {
    PyObject* module = py.PyList_GetItem(list, i);
    if (IsInstance(module, py.PyModule_Type_ptr)) register_module_direct(module);
  }
  log_and_clear("Failure in initial_module_scan\n");
}

static void resolve_main_script() {
  PyObject* argv = py.PySys_GetObject("argv");
  Owned script(argv && py.PySequence_Length(argv) > 0 ? py.PySequence_GetItem(argv, 0) : nullptr);
  const char* name = is_text(script) ? _pystring_to_c_string(script) : nullptr;
  if (name && *name) {
    const char* path = resolve_module_full_path(&gSelf.code_objects, nullptr, script, nullptr, false);
    tracer_resolve_bp_filenames(&gSelf.breakpoints, path);
  }
  py.PyErr_Clear();
}

static void initial_frame_scan() {
  ThreadStates threads;
  while (PyThreadState* tstate = threads.Next()) {
    for (Owned frame(get_thread_state_frame(tstate)); frame; frame = Owned(get_frame_back(frame))) {
      if (is_frame(frame) && !is_internal_frame(frame) && is_module_toplevel_frame(frame)) tracer_top_level_call(frame);
      log_and_clear("Failure in initial_frame_scan\n");
    }
  }
}

static void install_start_thread_hooks(int flag) {
  SavedError saved;
  Owned argument(int_object(flag));
  if (argument && gSelf.install_thread_hooks_cb) call_server(gSelf.install_thread_hooks_cb, argument);
  log_and_clear("Failure in install_start_thread_hooks\n");
}

int tracer_start_trace() {
  DPRINTF(kLogCore, "START TRACING\n");
  if (gSelf.tracing) return 1;
  gSelf.tracing = 1;
  gSelf.dispatch_count = 0;
  initial_module_scan();
  resolve_main_script();
  initial_frame_scan();
  install_tracer_in_all_threads();
  prepare_greenlets_for_events();
  if (tThreadData* thread = find_current_thread_data(&gSelf.threads)) update_f_trace_in_greenlets(thread);
  install_start_thread_hooks(1);
  update_eval_frame();
  start_idle_thread(&gSelf.idle_thread);
  return 1;
}

// --- end

void tracer_stop_trace() {
  DPRINTF(kLogCore, "in __tracer_stop_trace()\n");
  bool traced = gSelf.tracing;
  gSelf.tracing = 0;
  remove_tracer_from_all_threads();
  if (traced) prepare_greenlets_for_events();
  install_start_thread_hooks(0);
  stop_idle_thread(&gSelf.idle_thread);
}

void tracer_leave_interpreter() {
  PyInterpreterState* own = borrow_thread_state_interp(py.PyThreadState_Get());
  bool is_main = !py.PyInterpreterState_Main || own == py.PyInterpreterState_Main();
  if (is_main) idle_thread_atexit_func();
  if (!is_in_own_interpreter()) return;
  if (!is_main) {
    tracer_reset();  // threads of others may be traced, too
    for (PyObject** o :
         {&gSelf.get_checksum_cb, &gSelf.import_cb, &gSelf.exceptions.catch_infos, &gSelf.pending_sub_language_hooks})
      ClearRef(*o);
    // The rest may still be called, and then stays for good: in some versions, such as 3.12.1, an interpreter takes
    // along the lists of its garbage collector, and deleting what is in them crashes.
    for (PyObject* o : {gSelf.idle_cb, gSelf.line_cb, gSelf.return_cb, gSelf.exception_cb, gSelf.quit_cb,
                        gSelf.default_import, gSelf.import_hook, gSelf.internal_modules_map, gSelf.module,
                        gSelf.sys_modules, gSelf.trace_dispatch, gSelf.new_imports, gDPrintfFile})
      XIncRef(o);
  }
  ClearRef(gSelf.install_thread_hooks_cb);  // the next interpreter's init() would call it
}

void tracer_reset() {
  tracer_stop_trace();
  DPRINTF(kLogCore, "RESET THREAD TABLE\n");
  clear_thread_table(&gSelf.threads);
  tracer_clear_exception_filters(&gSelf.exception_filters);
  tracer_clear_bp_ops_data(&gSelf.breakpoints, &gSelf.code_objects);
  ReplaceRef(gSelf.new_imports, Owned(py.PyList_New(0)));
  gSelf.autoquit = gSelf.debug_all_threads = 1;
  ClearRef(gSelf.debug_thread_cb);
  ClearRef(gSelf.always_stop_excepts);
  ClearRef(gSelf.never_stop_excepts);
  reset_exc_data(&gSelf.exceptions);
  update_eval_frame();
}

void tracer_destroy() {
  DPRINTF(kLogCore, "DESTROY REACHED\n");
  tracer_reset();
}

void tracer_fork_ok() {
  if (!in_unconfirmed_fork()) return;
  gSelf.pid = py.cached_pid;
  gSelf.next_idle_ticks = 0;
  gSelf.idling = gSelf.import_cb_active = 0;  // in whatever thread they were
  reset_dbgserver_mutex();
  forget_threads_lost_in_fork(&gSelf.threads, py.PyThreadState_Get());
  update_eval_frame();  // one of them may have put the hook away while it was deep in calls
  update_idle_thread_maybe_after_fork(&gSelf.idle_thread);
}
