// Talking to the debug server: one thread at a time, with room on the stack.
#include <string.h>

#include "core.h"
#include "dispatch.h"
#include "frame_names.h"
#include "frame_tracing.h"
#include "greenlets.h"
#include "names.h"
#include "signals.h"

// --- the mutex

static bool may_wait(tWhereToWait where) {
  if (where != kOutsideLibrary) return where == kAnywhere;
  return !runs_library(Owned(get_thread_state_frame(py.PyThreadState_Get())));
}

int acquire_dbgserver_mutex(tThreadData* thread, tWhereToWait where) {
  if (dbgserver_mutex_held(thread)) {
    ++gSelf.mutex_depth;
    return 1;
  }
  // A forked child has the lock as it was, held perhaps by a thread that it doesn't have.
  if (in_unconfirmed_fork()) return 0;
  if (!acquire_thread_mutex(gSelf.dbgserver_mutex, NOWAIT_LOCK) &&
      !(may_wait(where) && acquire_thread_mutex(gSelf.dbgserver_mutex, WAIT_LOCK)))
    return 0;
  gSelf.mutex_thread_id = thread->thread_id;
  gSelf.mutex_depth = 1;
  if (gSelf.idle_thread.use_idle_thread) update_trace_lines_in_other_leaf_frames();
  return 1;
}

void release_dbgserver_mutex(tThreadData* thread) {
  if (!dbgserver_mutex_held(thread)) return;
  if (gSelf.greenlets_outdated && gSelf.mutex_depth == 1) update_f_trace_in_greenlets(thread);
  if (--gSelf.mutex_depth > 0) return;
  gSelf.mutex_thread_id = kNobody;
  release_thread_mutex(gSelf.dbgserver_mutex);
  if (gSelf.calls_missed) {
    gSelf.calls_missed = false;
    SavedError saved;
    schedule_f_trace_update();
  }
  if (gSelf.idle_thread.use_idle_thread) update_trace_lines_in_other_leaf_frames();
}

void reset_dbgserver_mutex() {
  gSelf.dbgserver_mutex = allocate_thread_mutex();
  gSelf.mutex_thread_id = kNobody;
  gSelf.mutex_depth = 0;
}

// --- calls

Owned call_server(PyObject* callable, PyObject* a, PyObject* b) {
  RecursionRoom room(kRoomForCalls);
  if (b) return Owned(do_two_arg_call(callable, a, b));
  return Owned(a ? do_one_arg_call(callable, a) : py.PyObject_CallObject(callable, nullptr));
}

bool drop_error(tDPrintfLogMask domain, const char* what) {
  tThreadData* thread = is_raised_by_signal() ? find_current_thread_data(&gSelf.threads) : nullptr;
  if (!thread) {
    DPRINTF(domain, what);
    DLOGEXCEPTION();
    py.PyErr_Clear();
    return false;
  }
  Owned type, value, traceback;
  py.PyErr_Fetch(type.out(), value.out(), traceback.out());
  set_pending_exception(thread, value);
  thread->interrupted = 1;
  return true;
}

// --- integers

PyObject* int_object(long value) {
  return py.major_version == 2 ? py.PyInt_FromLong(value) : py.PyLong_FromSsize_t(value);
}

Py_ssize_t int_value(PyObject* o) { return py.major_version == 2 ? py.PyInt_AsSsize_t(o) : py.PyLong_AsSsize_t(o); }

PyObject* call_get_checksum_cb(const char* pathname) {
  if (!gSelf.breakpoints.use_checksums || !gSelf.get_checksum_cb) return NewNone();
  DPRINTF(kLogBreakpoints, "Getting checksum for %s\n", dprint_check_str(pathname));
  SavedError saved;
  tThreadData* thread = get_current_thread_data(&gSelf.threads);
  if (!thread) return NewNone();
  ThreadInUse in_use(thread);
  if (!acquire_dbgserver_mutex(thread, kOutsideLibrary)) return nullptr;
  Owned name(c_string_to_pystring(pathname));
  Owned checksum;
  if (name) {
    TracingSuspended suspended(py.PyThreadState_Get());
    checksum = call_server(gSelf.get_checksum_cb, name);
  }
  if (!checksum) drop_error(kLogInternalFailures, "Failure: get_file_checksum()\n");
  release_dbgserver_mutex(thread);
  return checksum ? checksum.release() : NewNone();
}

// Files are told by the code's own name for them, since the full one may have to be asked of the server.
static bool is_library_file(const char* name) {
  if (strncmp(name, "<frozen ", 8) == 0) return true;
  Owned threading(get_imported_module("threading"));
  Owned file(threading ? py.PyObject_GetAttrString(threading, "__file__") : nullptr);
  const char* module = file ? _pystring_to_c_string(file) : nullptr;
  const char* end_of_folder = module ? strrchr(module, '/') : nullptr;
  size_t length = end_of_folder ? end_of_folder + 1 - module : 0;
  return length && strncmp(name, module, length) == 0 && !strstr(name + length, "-packages/");
}

bool runs_library(PyFrameObject* innermost) {
  SavedError saved;
  bool has_file = false;  // what exec() runs counts as its caller's
  for (Owned frame = Owned::Share(innermost); is_frame(frame); frame = Owned(get_frame_back(frame))) {
    Owned file(get_frame_filename(frame)), code_name(get_frame_code_name(frame));
    const char *name = _pystring_to_c_string(file), *function = _pystring_to_c_string(code_name);
    if (!name || !function) return false;
    if ((!has_file && is_library_file(name)) || strncmp(name, "<frozen importlib.", 18) == 0) return true;
    has_file |= !is_bracketed_name(name);
    if (has_file && strcmp(function, "<module>") == 0) return false;
  }
  return false;
}

int is_internal_frame(PyFrameObject* frame) {
  if (py.PyDict_Size(gSelf.internal_modules_map) <= 0) return 0;
  const char* path = tracer_get_full_path(&gSelf.code_objects, frame);
  Owned name(path && *path ? c_string_to_pystring(path) : nullptr);
  int internal = name ? py.PyDict_Contains(gSelf.internal_modules_map, name) : 0;
  if (py.PyErr_Occurred()) py.PyErr_Clear();
  return internal > 0;
}
