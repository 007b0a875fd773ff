// The trace function. Most events of a program that runs freely end in it after a few looks at memory; the others go on
// to their handlers in events.cpp.
#include "dispatch.h"

#include <errno.h>

#include "frame_tracing.h"
#include "new_threads.h"
#include "thread_names.h"

// --- idle calls and the thread policy

bool time_for_idle_call(bool count_event) {
  if (!gSelf.tracing || gSelf.idling || gSelf.idle_period_ticks == 0) return false;
  if (count_event && ++gSelf.idle_check_count <= gSelf.idle_check_interval) return false;
  gSelf.idle_check_count = 0;
  return get_ticks() >= gSelf.next_idle_ticks;
}

void call_idle_callback() {
  gSelf.idling = 1;
  DPRINTF(kLogCore, "Calling idle cb\n");
  SavedError saved;
  if (!call_server(gSelf.idle_cb)) drop_error(kLogInternalFailures, "Exception raised by idle callback\n");
  gSelf.idling = 0;
  gSelf.idle_check_count = 0;
  gSelf.next_idle_ticks = get_ticks() + gSelf.idle_period_ticks;
}

int should_debug_thread(tThreadData* thread) {
  if (!thread) return 0;
  if (!gSelf.debug_thread_cb) return 1;
  if (thread->should_debug != -1) return thread->should_debug;
  ThreadInUse in_use(thread);
  SavedError saved;
  int saved_errno = errno;
  Owned id(id_for_tstate_ptr(thread->tstate)), answer;
  {
    TracingSuspended suspended(py.PyThreadState_Get());
    Owned callback = Owned::Share(gSelf.debug_thread_cb);
    if (id) answer = call_server(callback, id);
  }
  thread->should_debug = answer ? int_value(answer) != 0 : 1;
  if (py.PyErr_Occurred()) {
    drop_error(kLogCore, "ignoring failure to call debug_thread_cb");
    thread->should_debug = 1;
  }
  if (gSelf.save_and_restore_errno) errno = saved_errno;
  return thread->should_debug;
}

// --- the mutex

int dispatch_ctx_acquire_mutex(tDispatchCtx* ctx, tWhereToWait where) {
  if (ctx->mutex_acquired) return 1;
  tThreadData* thread = ctx->thread;
  if (!acquire_dbgserver_mutex(thread, where)) {
    if (where == kAnywhere) DPRINTF(kLogCore, "acquire_dbgserver_mutex failed: probable OS mutex error\n");
    return 0;
  }
  // While this thread waited, another may have ended the tracing.
  if (gSelf.tracing && thread->tracing && !thread->removed_from_table && thread->tstate == py.PyThreadState_Get()) {
    ctx->mutex_acquired = true;
    return 1;
  }
  DPRINTF(kLogCore, "Releasing acquired mutex in dispatch_ctx_acquire_mutex because callback should not be made\n");
  DPRINTF(kLogCore, "  ->tracing = %d, ->removed_from_table = %d\n", thread->tracing, thread->removed_from_table);
  ctx->record_dropped = thread->removed_from_table;
  release_dbgserver_mutex(thread);
  return 0;
}

void dispatch_ctx_release_mutex(tDispatchCtx* ctx) {
  if (ctx->mutex_acquired) release_dbgserver_mutex(ctx->thread);
  ctx->mutex_acquired = false;
}

// --- the quiet majority of events

static inline bool nothing_waits() {
  return gSelf.tracing && gSelf.mutex_thread_id == kNobody && gSelf.pending_exception_count == 0 &&
         gSelf.f_trace_update_count == 0 && !in_unconfirmed_fork();
}

// Passes over a call that needs nothing: its code is known and has no breakpoint, and its thread runs freely.
static bool pass_over_quiet_call(tThreadData* thread, PyFrameObject* frame) {
  if (gSelf.pending_sub_language_hooks || thread->bot_frame == py.Py_None) return false;
  Owned code(get_frame_code(frame));
  tCodeObjectEntry* entry = LookupCodeObjectEntry(&gSelf.code_objects, code, false);
  if (!entry || !entry->is_known_function || entry->any_bps != 0 ||
      entry->generation != gSelf.code_objects.generation || entry->marker_of)
    return false;
  if (has_frame_trace(frame) || !has_settled_name(thread, frame)) return false;
  if (gSelf.idle_thread.use_idle_thread) switch_frame_trace_lines(frame, false);
  return true;
}

// Whether this frame or its caller may print an exception.
static bool may_be_printed(PyFrameObject* frame) {
  return may_have_catch_info(&gSelf.exceptions, frame) || is_outermost_frame(frame);
}

// Whether a return needs nothing: nobody waits for it, and no exception leaves with it that would be reported.
static bool is_quiet_return(tThreadData* thread, PyFrameObject* frame, PyObject* arg) {
  return frame != thread->bot_frame && !(stops_when_printed() && left_by_exception(arg) && may_be_printed(frame)) &&
         (!gSelf.exceptions.frame_exc_info || !has_frame_exc_info(&gSelf.exceptions, frame)) &&
         (PythonAtLeast(3, 10) || !has_frame_trace(frame));
}

// Passes over an exception that can't stop in this frame, because only those that leave the outermost one do.
static bool pass_over_quiet_exception(tThreadData* thread, PyFrameObject* frame) {
  if (gSelf.exception_mode == kStopAlways || gSelf.always_stop_excepts) return false;
  if (frame == thread->bot_frame || (stops_when_printed() && may_be_printed(frame))) return false;
  thread->ignoring_exception = 0;
  return true;
}

static bool pass_over_if_quiet(PyFrameObject* frame, int event, PyObject* arg) {
  if (event == PyTrace_LINE && !has_frame_trace(frame)) return true;
  if (event > PyTrace_RETURN) return true;
  tThreadData* thread = find_thread_data(&gSelf.threads, py.PyThreadState_Get());
  if (!thread || gDPrintfFile) return false;
  if (thread->stop_frame || thread->sub_language_hook) return false;  // also when it is ignored: they hold frames
  if (gSelf.debug_thread_cb && thread->should_debug != 1)  // -1: not asked yet
    return thread->should_debug == 0 && !(event == PyTrace_RETURN && frame == thread->bot_frame);
  ++gSelf.dispatch_count;
  switch (event) {
    case PyTrace_CALL:
      return pass_over_quiet_call(thread, frame);
    case PyTrace_LINE:
      return !breaks_on_line(&gSelf.breakpoints, get_frame_lineno(frame));
    case PyTrace_RETURN:
      return is_quiet_return(thread, frame, arg);
    default:
      return pass_over_quiet_exception(thread, frame);
  }
}

// --- threads that wait for another one's stop to end

bool is_library_frame(PyFrameObject* frame) { return runs_library(frame) || is_internal_frame(frame); }

// Within the library they go on, and who leaves it waits at the next line. Not before: where the interpreter calls the
// library for a fork, one call takes a lock that another one releases.
static bool goes_on_in_library(tDispatchCtx* ctx) {
  if (!is_library_frame(ctx->frame)) return false;
  if (gSelf.idle_thread.use_idle_thread && ctx->event == PyTrace_RETURN) {
    Owned caller(get_frame_back(ctx->frame));
    if (caller && !is_library_frame(caller)) switch_frame_trace_lines(caller, true);
  }
  return true;
}

// Where one thread is debugged at a time, the others run untraced beside its stop. What begins then may go on when the
// stop has ended, and its breakpoints count from there.
static void note_untraced_call(tThreadData* thread, PyFrameObject* frame) {
  gSelf.calls_missed = true;
  if (thread->bot_frame == py.Py_None && should_debug_thread(thread))
    ReplaceRef(thread->bot_frame, find_outermost_frame(thread->tstate, frame));
}

// --- dispatch

static void wait_and_dispatch(tDispatchCtx* ctx, bool idle_call_due) {
  // Another thread has stopped: so does this one.
  if (gSelf.tracing && gSelf.mutex_thread_id != kNobody && !goes_on_in_library(ctx)) {
    DPRINTF(kLogCore, "Aquiring dbgserver mutex to stop thread %d\n", int(ctx->thread->thread_id));
    if (!dispatch_ctx_acquire_mutex(ctx)) return;
  }
  if (!gSelf.tracing) return stop_tracing(ctx, "IDLE STOPPED TRACER\n");
  if (idle_call_due && time_for_idle_call(false) && dispatch_ctx_acquire_mutex(ctx, kNowhere)) {
    call_idle_callback();
    if (!gSelf.tracing) return stop_tracing(ctx, "IDLE STOPPED TRACER\n");
  }
  switch (ctx->event) {
    case PyTrace_CALL:
      switch (dispatch_call(ctx)) {
        case kHandled:
          break;
        case kPropagate:
          ctx->propagate_error = true;
          DPRINTF(kLogCore, "PROPAGATING EXCEPTION INTO USER CODE\n");
          break;
        default:
          stop_tracing(ctx, "TRACER CALL STOPPED TRACER\n");
      }
      break;
    case PyTrace_EXCEPTION:
      dispatch_exception(ctx);
      break;
    case PyTrace_LINE:
      dispatch_line(ctx);
      break;
    case PyTrace_RETURN:
      dispatch_return(ctx);
      break;
  }
}

int raise_pending_exception(tThreadData* thread) {
  Owned exception = Owned::Share(thread->pending_exception);
  DPRINTF(kLogCore, "Raising pending exception: %p\n", exception.get());
  set_pending_exception(thread, nullptr);
  py.PyErr_SetObject(Owned(py.PyObject_Type(exception)), exception);
  return -1;
}

// The interpreter forgets what is raised at the end of a loop. What is meant for the program waits for the next event.
static bool is_end_of_loop(int event, PyObject* arg) {
  return event == PyTrace_EXCEPTION && IsInstance(arg, py.PyTuple_Type_ptr) &&
         ends_iteration(py.PyTuple_GetItem(arg, 0));
}

static int pass_over(const char* why) {
  DPRINTF(kLogCore, why);
  return 0;
}

static int ignore_event(tThreadData* thread, PyFrameObject* frame, int event, PyObject* arg, const char* why) {
  if (event == PyTrace_RETURN) let_go_of_left_frame(thread, frame, arg);
  return pass_over(why);
}

constexpr int kAgain = 1;

static int run_trace_call(tThreadData* thread, PyFrameObject* frame, int event, PyObject* arg, bool idle_call_due) {
  if (thread->f_trace_update_needed && update_all_f_trace_in_stack(frame, thread) != 0 && py.PyErr_Occurred())
    return -1;
  if (thread->pending_exception && !is_end_of_loop(event, arg)) return raise_pending_exception(thread);
  if (dbgserver_mutex_held(thread)) return pass_over("recursive c_dispatch\n");  // the server's own code
  if (!gSelf.debug_all_threads && gSelf.mutex_thread_id != kNobody) {
    if (event == PyTrace_CALL) note_untraced_call(thread, frame);
    return ignore_event(thread, frame, event, arg, "ignoring thread in c_dispatch\n");
  }
  if (!should_debug_thread(thread)) return ignore_event(thread, frame, event, arg, "ignore thread by policy\n");

  tDispatchCtx ctx = {frame, event, arg, thread};
  Owned outer_frame = Owned::Share(thread->curr_frame);
  ReplaceRef(thread->curr_frame, frame);
  ++gSelf.dispatch_count;
  wait_and_dispatch(&ctx, idle_call_due);

  PyThreadState* tstate = py.PyThreadState_Get();
  if (ctx.stop_tracing || !gSelf.tracing) {
    SavedError saved;
    remove_tracer_from_thread(tstate);
  } else if (event == PyTrace_RETURN && !PythonAtLeast(3, 10)) {
    // A generator may go on untraced, and its line number would then be that of its last traced line.
    switch_frame_trace(frame, false);
  }
  ReplaceRef(thread->curr_frame, outer_frame);
  dispatch_ctx_release_mutex(&ctx);
  if (thread->interrupted && thread->pending_exception && !is_end_of_loop(event, arg))
    return raise_pending_exception(thread);
  if (ctx.propagate_error && py.PyErr_Occurred()) return -1;
  py.PyErr_Clear();
  return ctx.record_dropped && gSelf.tracing ? kAgain : 0;
}

[[gnu::noinline]] static int consider_event(PyFrameObject* frame, int event, PyObject* arg) {
  if (in_unconfirmed_fork()) {  // perhaps from within a step, whose frames end here, too
    tThreadData* thread = event == PyTrace_RETURN ? find_thread_data(&gSelf.threads, py.PyThreadState_Get()) : nullptr;
    if (thread) let_go_of_left_frame(thread, frame, arg);
    return 0;
  }
  // A generator may go on while the program traces itself, and all its lines are wanted then.
  if (event == PyTrace_RETURN && gSelf.idle_thread.use_idle_thread) switch_frame_trace_lines(frame, true);
  bool idle_call_due = time_for_idle_call(true);
  if (!idle_call_due && nothing_waits() && !gSelf.exceptions.frame_exc_info && pass_over_if_quiet(frame, event, arg))
    return 0;

  int saved_errno = errno;
  if (gSelf.exceptions.frame_exc_info) forget_finished_exceptions(&gSelf.exceptions);
  int result = 0;
  if (idle_call_due || !nothing_waits() || !pass_over_if_quiet(frame, event, arg)) {
    do {  // a thread that waited while the tracing began anew stops for the new one
      tThreadData* thread = find_current_thread_data(&gSelf.threads);
      if (!thread) {  // as after a reset, which can't take the tracer out of other threads in each version
        SavedError saved;
        if (!gSelf.tracing) remove_tracer_from_thread(py.PyThreadState_Get());
        result = 0;
        break;
      }
      ThreadInUse in_use(thread);
      result = run_trace_call(thread, frame, event, arg, idle_call_due);
    } while (result == kAgain);
  }
  if (gSelf.save_and_restore_errno) errno = saved_errno;
  return result;
}

int c_dispatch(PyObject*, PyFrameObject* frame, int event, PyObject* arg) {
  // Nearly all events of a program are lines of functions without a breakpoint.
  if (event == PyTrace_LINE && nothing_waits() && !gSelf.exceptions.frame_exc_info && gFrameFields.trace >= 0 &&
      !FieldAt<PyObject*>(frame, gFrameFields.trace) &&
      (gSelf.idle_period_ticks == 0 || ++gSelf.idle_check_count <= gSelf.idle_check_interval))
    return 0;
  return consider_event(frame, event, arg);
}

// --- the trace function as Python sees it

constexpr int kNotDispatched = 1;

static int dispatch_python_event(PyFrameObject* frame, PyObject* event, PyObject* arg) {
  const char* name = _pystring_to_c_string(event);
  switch (name ? *name : 0) {
    case 'c':
      return c_dispatch(nullptr, frame, PyTrace_CALL, arg);
    case 'e':
      return c_dispatch(nullptr, frame, PyTrace_EXCEPTION, arg);
    case 'l':
      return c_dispatch(nullptr, frame, PyTrace_LINE, arg);
    case 'r':
      return c_dispatch(nullptr, frame, PyTrace_RETURN, arg);
  }
  return kNotDispatched;
}

PyObject* _tracer_trace_dispatch(PyObject*, PyObject* args) {
  PyObject *frame, *event, *arg;
  if (!py.PyArg_ParseTuple(args, "OOO", &frame, &event, &arg)) return nullptr;
  int result = dispatch_python_event(frame, event, arg);
  if (result != kNotDispatched) {
    if (result != 0) return py.PyErr_Occurred() ? nullptr : NewNone();
    // The interpreter called this through its own trace function for Python ones. From now on it calls ours directly.
    PyThreadState* tstate = py.PyThreadState_Get();
    if (is_traced_by_us(tstate)) set_thread_state_trace_cfunc(tstate, c_dispatch, gSelf.trace_dispatch);
  }
  return NewRef(gSelf.trace_dispatch);
}

int tracer_break_at_current_line(bool take_mutex) {
  PyThreadState* tstate = py.PyThreadState_Get();
  if (in_unconfirmed_fork()) return 0;
  auto own_function = FieldAt<Py_tracefunc>(tstate, py.tstate_offsets.c_tracefunc);
  Owned own_tracer = Owned::Share(borrow_thread_state_traceobj(tstate));
  bool replaced = !is_traced_by_us(tstate) && gSelf.tracing && get_thread_state_tracing(tstate) == 0 &&
                  trace_untraced_thread(tstate) && own_tracer;
  tThreadData* thread = get_current_thread_data(&gSelf.threads);
  if (!thread) return -1;
  ThreadInUse in_use(thread);
  if (take_mutex && !acquire_dbgserver_mutex(thread)) return 0;
  int result;
  {
    TracingSuspended suspended(tstate);
    Owned outer_frame = Owned::Share(thread->curr_frame), frame(get_thread_state_frame(tstate));
    ReplaceRef(thread->curr_frame, frame);
    result = call_server(gSelf.line_cb, frame) ? 0 : -1;
    ReplaceRef(thread->curr_frame, outer_frame);
    // A program that traces itself goes on with that, unless its user wants to step, or to have something raised.
    if (replaced && !thread->stop_frame && !thread->pending_exception) {
      switch_on_all_lines(frame);
      set_thread_state_trace_cfunc(tstate, own_function, own_tracer);
    }
  }
  if (take_mutex) release_dbgserver_mutex(thread);
  return result;
}
