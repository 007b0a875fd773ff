// The module's functions of lifecycle, settings, run control, threads and frames.
#include <stdio.h>
#include <unistd.h>

#include "dispatch.h"
#include "import_hook.h"
#include "module.h"
#include "new_threads.h"

// --- lifecycle

static PyObject* init(PyObject*, PyObject* args) {
  DPRINTF(kLogCore, "tracer_init called\n");
  fflush(stdout);
  fflush(stderr);
  tInitArguments a;
  // The targets follow the order of the Python arguments, not that of tInitArguments, where
  // idle_period comes last. The format has to match them one for one: a float, an int, then ten
  // objects. A new argument therefore needs a letter here as well as a field in the struct.
  if (!parse(args, "fiOOOOOOOOOO:tracer_init", &a.idle_period, &a.exception_mode, &a.install_thread_hooks_cb,
             &a.get_checksum_cb, &a.idle_cb, &a.line_cb, &a.return_cb, &a.exception_cb, &a.quit_cb, &a.import_cb,
             &a.default_import, &a.internal_modules_map))
    return nullptr;
  // Each callback is checked before tracer_init sees it, so a wrong argument ends in a TypeError
  // that names it, with the tracer not yet set up. The first bad one in this order is the one
  // reported.
  const struct {
    PyObject* value;
    bool may_be_none;
    const char* complaint;
  } callbacks[] = {
      {a.install_thread_hooks_cb, false, "install_thread_hooks_cb must be callable"},
      {a.get_checksum_cb, false, "get_checksum_cb must be callable"},
      {a.idle_cb, false, "idle_cb must be callable"},
      {a.line_cb, false, "line_cb must be callable"},
      {a.return_cb, false, "return_cb must be callable"},
      {a.exception_cb, false, "exception_cb must be callable"},
      {a.quit_cb, false, "quit_cb must be callable"},
      {a.import_cb, true, "import_cb must be None or callable"},
      {a.default_import, false, "default_import must be callable"},
  };
  for (const auto& callback : callbacks) {
    // None isn't callable, so it passes only where may_be_none allows it: import_cb=None is
    // accepted, while idle_cb=None fails with "idle_cb must be callable".
    if (!py.PyCallable_Check(callback.value) && !(callback.may_be_none && callback.value == py.Py_None))
      return fail(py.PyExc_TypeError, callback.complaint);
  }
  if (!IsInstance(a.internal_modules_map, py.PyDict_Type_ptr))
    return fail(py.PyExc_TypeError, "internal_modules_map must be a dict");
  if (!tracer_init(gModuleSelf, a)) return nullptr;
  DPRINTF(kLogCore, "tracer_init done\n");
  return NewNone();
}

static PyObject* reset(PyObject*, PyObject*) {
  DPRINTF(kLogCore, "RESET REACHED\n");
  tracer_reset();
  return NewNone();
}

static PyObject* destroy(PyObject*, PyObject*) {
  tracer_destroy();
  return NewNone();
}

// To the interpreter a null result means that an exception is set, so a failing
// tracer_start_trace() has to leave one behind.
static PyObject* start_trace(PyObject*, PyObject*) { return tracer_start_trace() ? NewNone() : nullptr; }

static PyObject* stop_trace(PyObject*, PyObject* args) {
  // The totals are logged ahead of the argument check, so they appear in the log even for a call
  // that then fails and stops nothing.
  DPRINTF(kLogCore, "STOP TRACE AFTER %i INSTRUCTIONS\n", int(gSelf.dispatch_count));
  DPRINTF(kLogCore, "%i IMPORT HOOK CALLS WERE MADE\n", int(gSelf.import_hook_calls));
  DPRINTF(kLogCore, "%i UNIQUE IMPORTS WERE MADE\n", int(gSelf.breakpoints.registered_module_count));
  if (!parse(args, ":tracer_stop_trace")) return nullptr;
  tracer_stop_trace();
  return NewNone();
}

// Until this is called in a forked child, in_unconfirmed_fork() holds there, because gSelf.pid is
// still the parent's.
static PyObject* fork_ok(PyObject*, PyObject*) {
  tracer_fork_ok();
  return NewNone();
}

static PyObject* atexit_func(PyObject*, PyObject* args) {
  if (!parse(args, ":atexit_func")) return nullptr;
  tracer_leave_interpreter();
  return NewNone();
}

static PyObject* get_pid(PyObject*, PyObject*) { return int_object(getpid()); }

// --- settings

static PyObject* set_idle_period(PyObject*, PyObject* args) {
  float seconds;
  if (!parse(args, "f:tracer_set_idle_period", &seconds)) return nullptr;
  // Kept in the unit of get_ticks(), so that it can be compared with the clock without converting:
  // where ticks are nanoseconds, as on macOS, 2 seconds become 2,000,000,000. Only the period
  // changes here; next_idle_ticks is left alone.
  gSelf.idle_period_ticks = ticks_for_seconds(seconds);
  return NewNone();
}

static PyObject* set_debug_thread_cb(PyObject*, PyObject* args) {
  PyObject* callback;
  if (!parse(args, "O:set_debug_thread_cb", &callback)) return nullptr;
  ReplaceRef(gSelf.debug_thread_cb, callback);
  // What was decided about a thread under the former callback must not outlive it, so should_debug
  // goes back to -1 in every known thread. The new callback is already in place by then.
  CU_HashSearch search;
  for (auto* e = CU_FirstHashEntry(&gSelf.threads, &search); e; e = CU_NextHashEntry(&search))
    static_cast<tThreadData*>(e->value)->should_debug = -1;
  return NewNone();
}

static PyObject* set_use_eval_frame(PyObject*, PyObject* args) {
  // The number is parsed straight into gSelf. update_eval_frame() takes no argument and so has to
  // come after it; with arguments that don't parse it isn't reached.
  if (!parse(args, "i:set_use_eval_frame", &gSelf.use_eval_frame)) return nullptr;
  update_eval_frame();
  return NewNone();
}

static PyObject* set_use_idle_thread(PyObject*, PyObject* args) {
  int flag;
  if (!parse(args, "i:set_use_idle_thread", &flag)) return nullptr;
  // A failure is not passed on as an exception, and it must be cleared: returning None with an
  // error still set would make the interpreter raise a SystemError. The outcome shows in
  // get_use_idle_thread.
  if (tracer_set_use_idle_thread(flag) != 0) py.PyErr_Clear();  // the server reads the flag back
  return NewNone();
}

static PyObject* set_mask(PyObject*, PyObject* args) {
  int mask;
  if (!parse(args, "i:set_dprintf_mask", &mask)) return nullptr;
  set_dprintf_mask(mask);
  return NewNone();
}

static PyObject* get_mask(PyObject*, PyObject* args) {
  return parse(args, ":get_dprintf_mask") ? int_object(get_dprintf_mask()) : nullptr;
}

static PyObject* set_log_file(PyObject*, PyObject* args) {
  PyObject* file;
  // The format letter n writes a Py_ssize_t, so both variables need that type, even though the
  // descriptor is an int in the end. It is also wide enough for the handle to be turned back into
  // a pointer.
  Py_ssize_t descriptor, handle;
  if (!parse(args, "Onn:set_dprintf_file", &file, &descriptor, &handle)) return nullptr;
  set_dprintf_file(file, int(descriptor), reinterpret_cast<void*>(handle));
  return NewNone();
}

// --- run control: what the calling thread does when its stop callback has returned

static PyObject* step(tThreadData* thread, PyObject* stop_frame, bool stop_if_left, PyObject* return_frame,
                      int first_line = -1, int last_line = -1) {
  // All run-control functions end here and differ in what they pass. As stop_frame, a frame asks
  // for a stop in that frame, None for a stop wherever the thread gets next, and null for no stop
  // by stepping at all. step_out may also pass a code object. Line numbers of -1, the default,
  // mean that no lines are to be passed over.
  if (set_stepping(thread, stop_frame, stop_if_left, return_frame, first_line, last_line) != 0)
    return fail(py.PyExc_RuntimeError, "Failed to set update_all_f_ftrace_in_thread");
  return NewNone();
}

static PyObject* step_into(PyObject*, PyObject* args) {
  if (!parse(args, ":step_into")) return nullptr;
  tThreadData* thread = own_thread();
  return thread ? step(thread, py.Py_None, false, py.Py_None) : nullptr;
}

static PyObject* step_over(PyObject*, PyObject*) {
  tThreadData* thread = own_thread();
  // The current frame is both the place to stop and the frame whose return counts. Functions that
  // it calls run in other frames, so the step does not end in them. With stop_if_left true it
  // isn't lost when the frame ends first.
  return thread ? step(thread, thread->curr_frame, true, thread->curr_frame) : nullptr;
}

static PyObject* step_over_line(PyObject*, PyObject*) {
  tThreadData* thread = own_thread();
  if (!thread) return nullptr;
  int line = is_frame(thread->curr_frame) ? get_frame_lineno(thread->curr_frame) : -1;
  return step(thread, thread->curr_frame, true, thread->curr_frame, line, line);
}

static PyObject* step_over_line_range(PyObject*, PyObject* args) {
  int first, last;
  tThreadData* thread = parse(args, "ii", &first, &last) ? own_thread() : nullptr;
  return thread ? step(thread, thread->curr_frame, true, thread->curr_frame, first, last) : nullptr;
}

static PyObject* step_out(PyObject*, PyObject*) {
  tThreadData* thread = own_thread();
  if (!thread) return nullptr;
  // A reference of its own keeps the frame alive to the end of the function, since
  // _GetStepOutFrame runs Python code, during which thread->curr_frame may change.
  Owned left = Owned::Share(thread->curr_frame), target;
  if (thread->sub_language_hook) {
    ThreadInUse in_use(thread);
    // The sub-language decides which frame counts as the caller, since the Python frame below may
    // belong to its implementation. Null is an exception raised by the hook and goes to the
    // server; None is a valid answer and means a stop wherever the thread gets next.
    target = Owned(py.PyObject_CallMethod(thread->sub_language_hook, "_GetStepOutFrame", "O", left.get()));
    if (!target) return nullptr;
  } else if (is_frame(left)) {
    target = Owned(get_frame_back(left));
    // With no calling frame to wait for, the code object takes the place of stop_frame, so that
    // another run of the same code can be recognised. The temporary gives up its reference when
    // this statement ends, so set_stepping must take its own if it keeps the object.
    if (!target) return step(thread, Owned(get_frame_code(left)), false, left);  // C code called it
  }
  // If f was called from main, target is main's frame and left is f's: the step ends back in main,
  // and f's return counts too. Target is still null only when curr_frame is neither a
  // sub-language's nor a Python frame; None then stops at the next place reached.
  return step(thread, target ? target.get() : py.Py_None, true, left);
}

static PyObject* step_out_to_frame(PyObject*, PyObject* args) {
  PyObject* frame;
  tThreadData* thread = parse(args, "O:step_out_to_frame", &frame) ? own_thread() : nullptr;
  return thread ? step(thread, frame, true, py.Py_None) : nullptr;
}

static PyObject* continue_run(PyObject*, PyObject*) {
  tThreadData* thread = own_thread();
  // Null, not None: None would stop at the next event, as in step_into.
  return thread ? step(thread, nullptr, false, py.Py_None) : nullptr;
}

static PyObject* stop(PyObject*, PyObject*) {
  tThreadData* thread = own_thread();
  // Differs from step_into in handing back the return_frame that the thread already has, so that
  // asking for a stop doesn't discard it.
  return thread ? step(thread, py.Py_None, false, thread->return_frame) : nullptr;
}

// --- threads and frames

static PyObject* get_threads(PyObject*, PyObject*) {
  Owned list(py.PyList_New(0));
  CU_HashSearch search;
  // When the list could not be made the loop is skipped, and release() returns null with the error
  // of PyList_New still set.
  for (auto* e = list ? CU_FirstHashEntry(&gSelf.threads, &search) : nullptr; e; e = CU_NextHashEntry(&search)) {
    Owned id(id_for_tstate_ptr(static_cast<tThreadData*>(e->value)->tstate));
    // PyList_Append takes a reference of its own, so the one in id is dropped on each round. On
    // failure the list goes with its owner, and no partial result is returned.
    if (!id || py.PyList_Append(list, id) != 0) return fail(py.PyExc_MemoryError, "Out of memory");
  }
  return list.release();
}

static PyObject* get_curr_frame(PyObject*, PyObject* args) {
  tThreadData* thread = thread_with_id(argument(args, 0));
  if (!thread) return fail(py.PyExc_IndexError, "get_curr_frame called for unknown or terminated thread");
  return NewRef(thread->curr_frame);
}

static PyObject* get_thread_name(PyObject*, PyObject* args) {
  PyObject* id;
  if (!parse(args, "O:get_thread_name", &id)) return nullptr;
  tThreadData* thread = thread_with_id(id);
  // An unknown thread and one without a recorded name both give None, whereas get_curr_frame
  // raises an IndexError for an unknown thread.
  return object_or_none(thread ? thread->thread_name : nullptr);
}

static PyObject* is_botframe(PyObject*, PyObject* args) {
  PyObject* frame = argument(args, 0);
  if (!frame) return nullptr;
  tThreadData* thread = find_current_thread_data(&gSelf.threads);
  // Frames are compared by identity. A calling thread that isn't in the table gets 0 and no error.
  return int_object(thread && thread->bot_frame == frame);
}

static PyObject* get_tracing(PyObject*, PyObject* args) {
  // Goes by the thread table and not by gSelf.tracing: 1 as soon as one thread is known.
  return parse(args, ":get_tracing") ? int_object(gSelf.threads.numEntries > 0) : nullptr;
}

static PyObject* get_current_tstate_id(PyObject*, PyObject* args) {
  // Made in the same way as the ids in get_threads, so the two can be compared. The thread need
  // not be in the table.
  return parse(args, ":get_current_tstate_id") ? id_for_tstate_ptr(py.PyThreadState_Get()) : nullptr;
}

static PyObject* get_thread_ident_for_tstate_id(PyObject*, PyObject* args) {
  PyObject* id;
  if (!parse(args, "O:get_thread_ident_for_tstate_id", &id)) return nullptr;
  tThreadData* thread = thread_with_id(id);
  if (!thread) return NewNone();
  // With 64-bit longs, an ident of 0xFFFFFFFFFFFFF000 is -4096 before 3.7 and 18446744073709547520
  // from then on. The number has to equal what the program itself gets from get_ident.
  if (!PythonAtLeast(3, 7)) return int_object(long(thread->thread_id));  // get_ident's numbers were signed then
  return py.PyLong_FromVoidPtr(reinterpret_cast<void*>(thread->thread_id));
}

static PyObject* is_internal(PyObject*, PyObject* args) {
  PyObject* frame;
  // The O! format rejects anything but a frame with a TypeError, which is_internal_frame needs, as
  // it reads its argument as one.
  if (!parse(args, "O!:is_internal_frame", py.PyFrame_Type_ptr, &frame)) return nullptr;
  return int_object(is_internal_frame(frame));
}

static PyObject* raise_exception(PyObject*, PyObject* args) {
  PyObject *ignored, *exception;
  // The first argument must be given but has no effect: the exception is always meant for the
  // calling thread.
  tThreadData* thread = parse(args, "OO:raise_exception", &ignored, &exception) ? own_thread() : nullptr;
  if (!thread) return nullptr;
  if (exception == py.Py_None) {
    DPRINTF(kLogCore, "Clearing pending exception\n");
    exception = nullptr;
  } else {
    DPRINTF(kLogCore, "Setting pending exception to %p\n", exception);
  }
  // Goes through the setter so that gSelf.pending_exception_count stays in step with the field;
  // the trace function relies on that count to see whether any exception is pending. Null takes a
  // pending one back.
  set_pending_exception(thread, exception);
  return NewNone();
}

// For the functions on the debug-server mutex.
static tThreadData* own_thread_or_fail() {
  tThreadData* thread = own_thread();
  if (!thread) fail(py.PyExc_RuntimeError, "Unable to get debugger per-thread data");
  return thread;
}

static PyObject* acquire_mutex(PyObject*, PyObject* args) {
  tThreadData* thread = parse(args, ":acquire_dbgserver_mutex") ? own_thread_or_fail() : nullptr;
  if (!thread) return nullptr;
  // Waiting for the mutex releases the interpreter lock, so other threads can run before this
  // returns; the thread's record is marked as in use for that time. A result of 0 means that the
  // mutex was not obtained. It is no exception, so the caller has to look at it before it talks to
  // the server or releases anything.
  ThreadInUse in_use(thread);
  return int_object(acquire_dbgserver_mutex(thread));
}

static PyObject* release_mutex(PyObject*, PyObject* args) {
  tThreadData* thread = parse(args, ":release_dbgserver_mutex") ? own_thread_or_fail() : nullptr;
  if (!thread) return nullptr;
  // The mutex is recursive: a thread that has acquired it twice must release it twice before
  // another can have it.
  release_dbgserver_mutex(thread);
  return NewNone();
}

static PyObject* is_mutex_held(PyObject*, PyObject* args) {
  tThreadData* thread = parse(args, ":is_dbgserver_mutex_held") ? own_thread_or_fail() : nullptr;
  return thread ? int_object(dbgserver_mutex_held(thread)) : nullptr;
}

static PyObject* add_to_tstate_tracing(PyObject*, PyObject* args) {
  int value;
  if (!parse(args, "i:add_to_tstate_tracing", &value)) return nullptr;
  // The interpreter calls no trace function while this counter isn't 0. The value is added, not
  // stored, so callers can nest: whoever adds 1 must later add -1 in the same thread.
  add_to_thread_state_tracing(py.PyThreadState_Get(), value);
  return NewNone();
}

static PyObject* get_tstate_tracing(PyObject*, PyObject* args) {
  if (!parse(args, ":get_tstate_tracing")) return nullptr;
  return int_object(get_thread_state_tracing(py.PyThreadState_Get()));
}

static PyObject* set_tstate_use_tracing(PyObject*, PyObject* args) {
  int value;
  if (!parse(args, "i:set_tstate_use_tracing", &value)) return nullptr;
  set_thread_state_use_tracing(py.PyThreadState_Get(), value);
  return NewNone();
}

static PyObject* get_tstate_use_tracing(PyObject*, PyObject* args) {
  if (!parse(args, ":get_tstate_use_tracing")) return nullptr;
  return int_object(get_thread_state_use_tracing(py.PyThreadState_Get()));
}

static PyObject* locals_to_fast(PyObject*, PyObject* args) {
  PyObject* frame;
  int clear;
  if (!parse(args, "O!i:PyFrame_LocalsToFast", py.PyFrame_Type_ptr, &frame, &clear)) return nullptr;
  // With clear not 0, variables that are missing from the locals dictionary are unbound in the
  // frame; with 0 they keep their values. So after x was deleted from the dictionary, only a call
  // with 1 removes x from the running function.
  py.PyFrame_LocalsToFast(frame, clear);
  return NewNone();
}

static PyObject* import_hook(PyObject* self, PyObject* args, PyObject* kwargs) {
  // This function stands in the table without the Function<> wrapper, because it takes keyword
  // arguments, so it has to check for itself that init() has run.
  if (!gSelf.initialized) return fail(py.PyExc_RuntimeError, "runwatch.init() has not been called");
  return _tracer_import_hook(self, args, kwargs);
}

// Entries made with AtAnyTime are those that can be used before init(), such as init itself and
// the log settings. Plain numbers need no function of their own: set_number and get_number are
// given the format and the variable's address as template arguments. A setting that needs more
// done when it changes, such as set_use_eval_frame, has its own function. The flags of __import__
// must stay in line with its three parameters, and the empty entry at the end is what tells the
// interpreter where the table stops.
PyMethodDef kControlFunctions[] = {
    AtAnyTime<init>("init", "Initialise the tracer with the server's callbacks."),
    Function<reset>("reset", "Set the tracer back to its blank initial state."),
    Function<destroy>("destroy", "Clear all state of the tracer."),
    Function<start_trace>("start_trace", "Start tracing in all threads."),
    Function<stop_trace>("stop_trace", "Stop tracing."),
    Function<fork_ok>("fork_ok", "Confirm that this forked child is to be traced."),
    Function<atexit_func>("atexit_func", "End the idle thread; to be registered with atexit."),
    AtAnyTime<get_pid>("getpid", "The process id as the C library tells it."),

    Function<set_number<"i:set_autoquit", &gSelf.autoquit>>(
        "set_autoquit", "Whether quit_cb is called when a thread's bottom frame is left."),
    Function<set_idle_period>("set_idle_period", "Seconds between calls of idle_cb; 0: none."),
    Function<set_number<"i:set_debug_all_threads", &gSelf.debug_all_threads>>(
        "set_debug_all_threads", "1: debug every thread; 0: ignore the others while one is stopped."),
    Function<set_debug_thread_cb>("set_debug_thread_cb",
                                  "Set the policy: callback(thread id) -> 0: ignore the thread."),
    Function<set_use_eval_frame>("set_use_eval_frame", "Whether new threads are caught at their first frame."),
    Function<get_number<":get_use_eval_frame", &gSelf.use_eval_frame>>("get_use_eval_frame",
                                                                       "The value that set_use_eval_frame set."),
    Function<set_use_idle_thread>("set_use_idle_thread", "Whether a thread of its own makes overdue idle calls."),
    Function<get_number<":get_use_idle_thread", &gSelf.idle_thread.use_idle_thread>>(
        "get_use_idle_thread", "1 when the idle thread is in use."),
    Function<set_number<"i:set_save_and_restore_errno", &gSelf.save_and_restore_errno>>(
        "set_save_and_restore_errno", "Whether trace events preserve the C errno."),
    Function<get_number<":get_save_and_restore_errno", &gSelf.save_and_restore_errno>>(
        "get_save_and_restore_errno", "Whether trace events preserve the C errno."),
    AtAnyTime<set_number<"i:set_use_canonical_pathnames", &gUseCanonicalPathnames>>(
        "set_use_canonical_pathnames", "Whether all names of a file are mapped to the first one met."),
    AtAnyTime<get_number<":get_use_canonical_pathnames", &gUseCanonicalPathnames>>(
        "get_use_canonical_pathnames", "Whether all names of a file are mapped to the first one met."),
    AtAnyTime<set_mask>("set_dprintf_mask", "Select the domains of the debug log."),
    AtAnyTime<get_mask>("get_dprintf_mask", "The selected domains of the debug log."),
    AtAnyTime<set_log_file>("set_dprintf_file", "Set the debug log's file object, file descriptor and handle."),

    Function<step_into>("step_into", "Stop at the next line or call."),
    Function<step_over>("step_over", "Stop at the next event of the current frame."),
    Function<step_over_line>("step_over_line", "Stop at the next other line of the current frame."),
    Function<step_over_line_range>("step_over_line_range", "Stop at the next line of the current frame outside these."),
    Function<step_out>("step_out", "Stop when the current frame is left."),
    Function<step_out_to_frame>("step_out_to_frame", "Run until the given frame is reached."),
    Function<continue_run>("continue_run", "Run until the next breakpoint or exception."),
    Function<stop>("stop", "Stop at the next location reached."),

    Function<get_threads>("get_threads", "The ids of all known threads."),
    Function<get_curr_frame>("get_curr_frame", "The frame where a thread stands."),
    Function<get_thread_name>("get_thread_name", "The name of a thread's main function, or None."),
    Function<is_botframe>("is_botframe", "Whether a frame is the calling thread's outermost traced one."),
    Function<get_tracing>("get_tracing", "Whether any thread is known."),
    Function<get_current_tstate_id>("get_current_tstate_id", "The id of the calling thread."),
    Function<get_thread_ident_for_tstate_id>("get_thread_ident_for_tstate_id",
                                             "The interpreter's ident of a thread, or None."),
    Function<is_internal>("is_internal_frame", "Whether a frame belongs to the debugger."),
    Function<raise_exception>("raise_exception", "Raise an exception at the calling thread's next event; None: don't."),
    Function<acquire_mutex>("acquire_dbgserver_mutex", "Take the right to talk to the debug server."),
    Function<release_mutex>("release_dbgserver_mutex", "Give it back."),
    Function<is_mutex_held>("is_dbgserver_mutex_held", "Whether the calling thread has it."),
    Function<add_to_tstate_tracing>("add_to_tstate_tracing", "Add to the calling thread's tracing counter."),
    Function<get_tstate_tracing>("get_tstate_tracing", "The calling thread's tracing counter: 0 while it is traced."),
    Function<set_tstate_use_tracing>("set_tstate_use_tracing", "Set the calling thread's use_tracing field."),
    Function<get_tstate_use_tracing>("get_tstate_use_tracing", "The calling thread's use_tracing field."),
    AtAnyTime<locals_to_fast>("PyFrame_LocalsToFast", "Write a frame's locals dictionary back to its variables."),

    Function<_tracer_trace_dispatch>("trace_dispatch", "The trace function of traced frames."),
    Function<_tracer_bootstrap_new_thread>("bootstrap_new_thread", "The first trace function of a new thread."),
    Function<_tracer_thread_exiting>("thread_exiting", "Forget the calling thread, which is about to end."),
    {"__import__", reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(import_hook)),
     METH_VARARGS | METH_KEYWORDS,
     "__import__($module, /, name, globals=None, locals=None, fromlist=(), level=0)\n--\n\n"
     "Import a module and tell the debugger of it."},
    {},
};
