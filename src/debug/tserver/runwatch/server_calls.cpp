// Talking to the debug server: one thread at a time, with room on the stack.
#include <limits.h>

#include "core.h"
#include "dispatch.h"
#include "frame_names.h"
#include "frame_tracing.h"

// --- the mutex

int acquire_dbgserver_mutex(tThreadData* thread) {
  if (dbgserver_mutex_held(thread)) {
    ++gSelf.mutex_depth;
    return 1;
  }
  // A forked child has the lock as it was, held perhaps by a thread that it doesn't have.
  if (in_unconfirmed_fork() || !acquire_thread_mutex(gSelf.dbgserver_mutex, 1)) return 0;
  gSelf.mutex_thread_id = thread->thread_id;
  gSelf.mutex_depth = 1;
  if (gSelf.idle_thread.use_idle_thread) update_trace_lines_in_other_leaf_frames();
  return 1;
}

void release_dbgserver_mutex(tThreadData* thread) {
  if (!dbgserver_mutex_held(thread) || --gSelf.mutex_depth > 0) return;
  gSelf.mutex_thread_id = kNobody;
  release_thread_mutex(gSelf.dbgserver_mutex);
  if (gSelf.idle_thread.use_idle_thread) update_trace_lines_in_other_leaf_frames();
}

void reset_dbgserver_mutex() {
  gSelf.dbgserver_mutex = allocate_thread_mutex();
  gSelf.mutex_thread_id = kNobody;
  gSelf.mutex_depth = 0;
}

// --- room on the stack

static int sTaken;     // by all threads
static int sLimit;     // as we set it last
static unsigned sEra;  // ends when the program sets a limit of its own: nothing of ours is in that

static int current_limit() {
  int limit = py.Py_GetRecursionLimit();
  if (sTaken && limit != sLimit) {
    sTaken = 0;
    ++sEra;
  }
  return limit;
}

static void change_limit(int limit, int by) {
  sTaken += by;
  sLimit = limit + by;
  py.Py_SetRecursionLimit(sLimit);
}

RecursionRoom::RecursionRoom(int frames) : frames_(frames) {
  int limit = current_limit();
  if (limit > INT_MAX - frames) frames_ = 0;
  era_ = sEra;
  if (frames_) change_limit(limit, frames_);
}

RecursionRoom::~RecursionRoom() {
  int limit = current_limit();
  if (frames_ && era_ == sEra) change_limit(limit, -frames_);
}

// --- calls

Owned call_server(PyObject* callable, PyObject* a, PyObject* b) {
  RecursionRoom room(kRoomForCalls);
  if (b) return Owned(do_two_arg_call(callable, a, b));
  return Owned(a ? do_one_arg_call(callable, a) : py.PyObject_CallObject(callable, nullptr));
}

// --- signals

// Whether a function was called with this argument, also as one of *arguments.
static bool has_argument(PyFrameObject* function, PyObject* wanted) {
  py.PyFrame_FastToLocals(function);
  Owned code(get_frame_code(function)), locals(get_frame_locals(function));
  Owned names(code ? py.PyObject_GetAttrString(code, "co_varnames") : nullptr);
  Owned count(code ? py.PyObject_GetAttrString(code, "co_argcount") : nullptr);
  if (!locals || !names || !count) return false;
  Py_ssize_t end = int_value(count) + (code_flags(function) & kVarArgs ? 1 : 0);
  for (Py_ssize_t i = 0; i < end; ++i) {
    Owned argument(py.PyObject_GetItem(locals, py.PyTuple_GetItem(names, i)));
    if (!argument) py.PyErr_Clear();
    if (argument == wanted) return true;
    if (!IsInstance(argument, py.PyTuple_Type_ptr)) continue;
    for (Py_ssize_t j = 0; j < py.PyTuple_Size(argument); ++j) {
      if (py.PyTuple_GetItem(argument, j) == wanted) return true;
    }
  }
  return false;
}

// The entry of a signal's handler in a traceback. It alone is called with the frame that it interrupts.
static PyObject* find_handler(PyObject* traceback) {
  while (is_traceback(traceback)) {
    PyFrameObject* interrupted = borrow_traceback_frame(traceback);
    traceback = borrow_traceback_next(traceback);
    if (traceback && has_argument(borrow_traceback_frame(traceback), interrupted)) return traceback;
  }
  return nullptr;
}

bool is_raised_by_signal() {
  PyObject *type, *value, *traceback;
  py.PyErr_Fetch(&type, &value, &traceback);
  Owned handler = Owned::Share(find_handler(traceback));
  py.PyErr_Clear();
  bool found = handler || (type && py.PyErr_GivenExceptionMatches(type, py.PyExc_KeyboardInterrupt));
  if (found) {  // the program mustn't see what the handler interrupted
    py.PyErr_NormalizeException(&type, &value, &traceback);
    if (py.major_version > 2) py.PyObject_SetAttrString(value, "__traceback__", handler ? handler.get() : py.Py_None);
    XDecRef(traceback);
    traceback = handler.release();
  }
  py.PyErr_Restore(type, value, traceback);
  return found;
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
  if (thread->dispatch_ctx) thread->dispatch_ctx->interrupted = true;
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
  bool in_dispatch = thread->dispatch_ctx != nullptr;
  if (!(in_dispatch ? dispatch_ctx_acquire_mutex(thread->dispatch_ctx) : acquire_dbgserver_mutex(thread)))
    return NewNone();
  Owned name(c_string_to_pystring(pathname));
  Owned checksum;
  if (name) {
    TracingSuspended suspended(py.PyThreadState_Get());
    checksum = call_server(gSelf.get_checksum_cb, name);
  }
  if (!checksum) drop_error(kLogInternalFailures, "Failure: get_file_checksum()\n");
  if (!in_dispatch) release_dbgserver_mutex(thread);
  return checksum ? checksum.release() : NewNone();
}

int is_internal_frame(PyFrameObject* frame) {
  if (py.PyDict_Size(gSelf.internal_modules_map) <= 0) return 0;
  const char* path = __tracer_get_full_path(&gSelf.code_objects, frame);
  Owned name(path && *path ? c_string_to_pystring(path) : nullptr);
  int internal = name ? py.PyDict_Contains(gSelf.internal_modules_map, name) : 0;
  if (py.PyErr_Occurred()) py.PyErr_Clear();
  return internal > 0;
}
