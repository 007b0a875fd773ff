// The trace function. Most events end in c_dispatch() after a few looks at memory; nothing of what follows is on the
// path of a program that runs freely.
#include "dispatch.h"

#include <errno.h>

#include "frame_names.h"
#include "frame_tracing.h"
#include "import_hook.h"
#include "new_threads.h"
#include "sub_language.h"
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
  if (!call_server(gSelf.idle_cb)) {
    DPRINTF(kLogInternalFailures, "Exception raised by idle callback\n");
    DLOGEXCEPTION();
  }
  py.PyErr_Clear();
  gSelf.idling = 0;
  gSelf.idle_check_count = 0;
  gSelf.next_idle_ticks = get_ticks() + gSelf.idle_period_ticks;
}

int __should_debug_thread(tThreadData* thread) {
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
    DPRINTF(kLogCore, "ignoring failure to call debug_thread_cb");
    py.PyErr_Clear();
    thread->should_debug = 1;
  }
  if (gSelf.save_and_restore_errno) errno = saved_errno;
  return thread->should_debug;
}

// --- the mutex

int dispatch_ctx_acquire_mutex(tDispatchCtx* ctx) {
  if (ctx->mutex_acquired) return 1;
  tThreadData* thread = ctx->thread;
  if (!acquire_dbgserver_mutex(thread)) {
    DPRINTF(kLogCore, "acquire_dbgserver_mutex failed: probable OS mutex error\n");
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

// Calls the server for a stop. What it raises is logged and ends the tracing of this thread; the program doesn't see
// it.
static bool call_for_stop(tDispatchCtx* ctx, PyObject* callback, PyObject* argument = nullptr) {
  SavedError saved;
  Owned held = Owned::Share(callback);
  if (call_server(held, ctx->frame, argument)) return true;
  DPRINTF(kLogInternalFailures, "Exception in a callback of the debug server\n");
  DLOGEXCEPTION();
  py.PyErr_Clear();
  return false;
}

static void stop_tracing(tDispatchCtx* ctx, const char* why) {
  ctx->stop_tracing = true;
  DPRINTF(kLogCore, why);
}

static void call_quit_callback(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  ReplaceRef(thread->bot_frame, py.Py_None);
  if (gSelf.autoquit && !thread->ignoring_exception && dispatch_ctx_acquire_mutex(ctx)) {
    DPRINTF(kLogCore, "QUIT_CB\n");
    SavedError saved;
    if (!call_server(gSelf.quit_cb)) DLOGEXCEPTION();
    py.PyErr_Clear();
  }
  thread->ignoring_exception = 0;
  thread->should_debug = -1;  // the policy is asked again for the next outermost call
}

// --- calls

// Locals that are the globals. Asking a function's frame for its locals would make (up to 3.12) or change the
// dictionary that the program gets from locals(), so its code is looked at first.
bool is_module_toplevel_frame(PyFrameObject* frame) {
  constexpr Py_ssize_t kOptimized = 1;
  Owned code(get_frame_code(frame));
  Owned flags(code ? py.PyObject_GetAttrString(code, "co_flags") : nullptr);
  if (!flags || int_value(flags) & kOptimized) return false;
  Owned globals(get_frame_globals(frame)), locals(get_frame_locals(frame));
  return globals && globals == locals;
}

enum { kHandled = 0, kFailure = -1, kPropagate = -2 };

static int dispatch_call_without_mutex(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  if (!gSelf.tracing) return kFailure;
  if (!is_frame(frame)) return kHandled;
  Owned code(get_frame_code(frame));
  tCodeObjectEntry* entry = LookupCodeObjectEntry(&gSelf.code_objects, code, true);
  if (!entry) return kFailure;

  name_thread_after_call(thread, frame);
  bool toplevel = !entry->is_known_function && is_module_toplevel_frame(frame);
  DPRINTF(kLogCore, "in call: name = %s, filename = %s, lineno = %zd, is module toplevel = %d, thread = %ld\n",
          dprint_check_pystr(Owned(get_code_name(code))), dprint_check_str(entry->pathname), get_code_firstlineno(code),
          int(toplevel), long(thread->thread_id));
  if (toplevel) {
    if (__tracer_top_level_call(frame) != 0) {
      DPRINTF(kLogCore, "Exiting dispatch_call on error in __tracer_top_level_call\n");
      return kPropagate;
    }
  } else {
    __tracer_get_full_path(&gSelf.code_objects, frame);
    entry->is_known_function = true;
  }
  if (thread->bot_frame == py.Py_None) {
    ReplaceRef(thread->bot_frame, frame);
    DPRINTF(kLogCore, "********************** SET BOT FRAME = %p\n", frame);
  }

  activate_sub_language_hooks(ctx);
  note_sub_language_entered(thread, frame);
  if (thread->sub_language_hook && __tracer_sub_language_stop_here_without_mutex(ctx, kCallEvent)) {
    if (!dispatch_ctx_acquire_mutex(ctx)) return kHandled;
    if (!call_for_stop(ctx, gSelf.line_cb)) return kFailure;
  }
  if (borrow_thread_state_traceobj(py.PyThreadState_Get()) != gSelf.trace_dispatch) return kHandled;
  return update_f_trace(frame, thread);
}

// --- lines

static bool stops_at_line(tDispatchCtx* ctx) {
  if (__tracer_stop_here_without_mutex(ctx, kLineEvent)) return true;
  if (ctx->breakpoints_tested) return false;
  if (tracer_maybe_break_here_without_mutex(&gSelf.breakpoints, ctx->thread, ctx->frame) <= 0) return false;
  if (!dispatch_ctx_acquire_mutex(ctx)) return false;
  if (!__tracer_break_here(&gSelf.breakpoints, kLineEvent, ctx->thread, ctx->frame, /*count_hits=*/true)) return false;
  DPRINTF(kLogCore, "Stopping here for breakpoint\n");
  return true;
}

static void dispatch_line(tDispatchCtx* ctx) {
  DPRINTF(kLogCore, "in dispatch_line: file=%s, lineno=%d\n",
          dprint_check_str(__tracer_get_full_path(&gSelf.code_objects, ctx->frame)), get_frame_lineno(ctx->frame));
  if (!is_frame(ctx->frame) || !stops_at_line(ctx) || !dispatch_ctx_acquire_mutex(ctx)) return;
  if (!call_for_stop(ctx, gSelf.line_cb)) stop_tracing(ctx, "TRACER LINE STOPPED TRACER\n");
}

// --- exceptions

static bool report_exception(tDispatchCtx* ctx, PyObject* info, bool* reported) {
  DPRINTF(kLogCore, "  dispatched=TRUE\n");
  SavedError saved;
  int result = do_exception_callback_if_not_filtered(ctx->thread, ctx->frame, info, reported);
  if (result != 0) {
    DPRINTF(kLogExceptions, "  failure\n");
    DLOGEXCEPTION();
  }
  py.PyErr_Clear();
  return result == 0;
}

static void dispatch_exception(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  DPRINTF(kLogExceptions, "---EXCEPTION---\n");
  if (!is_frame(frame) || !IsInstance(ctx->arg, py.PyTuple_Type_ptr) || py.PyTuple_Size(ctx->arg) < 3) {
    DPRINTF(kLogExceptions, "  exit 0\n");
    return;
  }
  Owned info = Owned::Share(ctx->arg);
  PyObject* type = py.PyTuple_GetItem(info, 0);
  thread->ignoring_exception = ignored_top_level_exception(frame);

  bool report = stop_at_exception_no_filters(thread, frame, type), reported = false;
  if (__tracer_stop_here_without_mutex(ctx, kExceptionEvent)) {
    if (!report && thread->stop_if_stop_frame_left && py.PyErr_GivenExceptionMatches(type, py.PyExc_StopIteration)) {
      DPRINTF(kLogExceptions, "  stepping onto StopIteration; reporting normal stop\n");
      if (dispatch_ctx_acquire_mutex(ctx) && !call_for_stop(ctx, gSelf.line_cb))
        stop_tracing(ctx, "TRACER EXC STOPPED TRACER\n");
    } else {
      report = true;
    }
  }
  if (report && dispatch_ctx_acquire_mutex(ctx) && !report_exception(ctx, info, &reported))
    stop_tracing(ctx, "TRACER EXC STOPPED TRACER\n");

  if (!thread->ignoring_exception && exception_may_leave_unreported(thread, frame, type) &&
      set_frame_exc_info(&gSelf.exceptions, frame, info, reported) != 0)
    DPRINTF(kLogExceptions, "  set_frame_exc_info failed\n");
}

// --- returns

static bool left_by_exception(PyObject* arg) {
  if (!arg) return true;
  // The first releases of 3.12 hand None, but tell that they are unwinding.
  constexpr int kUnwind = 12;
  return py.minor_version == 12 && arg == py.Py_None && get_thread_state_what_event(py.PyThreadState_Get()) == kUnwind;
}

// The exception that leaves a frame, unless it was reported in that frame already.
static Owned unreported_exception(tDispatchCtx* ctx) {
  bool reported = false;
  if (PyObject* info = find_frame_exc_info(&gSelf.exceptions, ctx->frame, &reported))
    return reported ? Owned() : Owned::Share(info);
  // With a block stack (before 3.11) what isn't remembered is not to be reported. Else its event was missed.
  if (get_frame_iblock(ctx->frame) >= 0) return Owned();
  PyObject* parts[3] = {};
  py.PyErr_Fetch(&parts[0], &parts[1], &parts[2]);
  Owned info(py.PyTuple_New(3));
  for (int i = 0; i < 3 && info; ++i) py.PyTuple_SetItem(info, i, NewRef(parts[i] ? parts[i] : py.Py_None));
  py.PyErr_Restore(parts[0], parts[1], parts[2]);
  return info;
}

// A frame that a generator or coroutine left by yielding will go on: that is no return.
static bool is_yield(PyFrameObject* frame) {
  constexpr int kYield = 3;
  int event = get_thread_state_what_event(py.PyThreadState_Get());
  return event >= 0 ? event == kYield : get_frame_suspended_generator(frame);
}

static bool stops_at_return(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  int category = __tracer_sub_language_get_frame_category(thread, ctx->frame);
  if (category != kOrdinaryFrame || ctx->frame != thread->return_frame)
    return __tracer_stop_here_without_mutex(ctx, kReturnEvent);
  if (!thread->stop_frame || gSelf.import_cb_active) return false;
  if (is_yield(ctx->frame)) {
    thread->stop_if_stop_frame_left = 0;
    return false;
  }
  DPRINTF(kLogCore, "Stopping here because frame is return_frame\n");
  return true;
}

static void dispatch_return(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  DPRINTF(kLogCore, "entering dispatch_return; frame = %s\n", get_dprintf_frame_str1(frame));
  bool unwinding = left_by_exception(ctx->arg);
  bool ignored = unwinding && thread->ignoring_exception;
  if (unwinding && !ignored && frame_handles_exception(thread, frame)) {
    if (frame == thread->bot_frame) thread->exiting_on_exception = 1;
    Owned info = unreported_exception(ctx);
    bool reported;
    if (info && dispatch_ctx_acquire_mutex(ctx) && !report_exception(ctx, info, &reported))
      stop_tracing(ctx, "TRACER RETURN STOPPED TRACER\n");
  }
  if (!ignored && !ctx->stop_tracing && gSelf.tracing && stops_at_return(ctx) && dispatch_ctx_acquire_mutex(ctx)) {
    PyObject* value = unwinding ? py.Py_None : ctx->arg;
    if (!call_for_stop(ctx, gSelf.return_cb, value)) stop_tracing(ctx, "TRACER RETURN STOPPED TRACER\n");
    if (frame == thread->bot_frame) ReplaceRef(thread->bot_frame, py.Py_None);
  }
  if (frame == thread->bot_frame) call_quit_callback(ctx);
  forget_frame_exc_info(&gSelf.exceptions, frame);
  note_sub_language_left(thread, frame);
}

// --- the quiet majority of events

static inline bool nothing_waits() {
  return gSelf.tracing && gSelf.mutex_thread_id == kNobody && gSelf.pending_exception_count == 0 &&
         gSelf.f_trace_update_count == 0 && !in_unconfirmed_fork();
}

// Whether a call needs nothing: its code is known and has no breakpoint, and its thread runs freely.
static bool is_quiet_call(tThreadData* thread, PyFrameObject* frame) {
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

// Whether a return needs nothing: nobody waits for it, and no exception is on its way.
static bool is_quiet_return(tThreadData* thread, PyFrameObject* frame, PyObject* arg) {
  return frame != thread->bot_frame && !left_by_exception(arg) &&
         (!gSelf.exceptions.frame_exc_info || !has_frame_exc_info(&gSelf.exceptions, frame)) &&
         (PythonAtLeast(3, 10) || !has_frame_trace(frame));
}

static bool is_quiet(PyFrameObject* frame, int event, PyObject* arg) {
  if (event == PyTrace_LINE) return !has_frame_trace(frame);
  if (event != PyTrace_CALL && event != PyTrace_RETURN) return event > PyTrace_RETURN;
  tThreadData* thread = find_thread_data(&gSelf.threads, py.PyThreadState_Get());
  if (!thread || thread->stop_frame || thread->sub_language_hook) return false;
  if (gSelf.debug_thread_cb && thread->should_debug != 1) return false;
  ++gSelf.dispatch_count;
  return event == PyTrace_CALL ? is_quiet_call(thread, frame) : is_quiet_return(thread, frame, arg);
}

// --- dispatch

static void inner_dispatch(tDispatchCtx* ctx, bool idle_call_due) {
  if (gSelf.tracing && gSelf.mutex_thread_id != kNobody) {  // another thread has stopped: so does this one
    DPRINTF(kLogCore, "Aquiring dbgserver mutex to stop thread %d\n", int(ctx->thread->thread_id));
    if (!dispatch_ctx_acquire_mutex(ctx)) return;
  }
  if (!gSelf.tracing) return stop_tracing(ctx, "IDLE STOPPED TRACER\n");
  if (idle_call_due && time_for_idle_call(false) && dispatch_ctx_acquire_mutex(ctx)) {
    call_idle_callback();
    if (!gSelf.tracing) return stop_tracing(ctx, "IDLE STOPPED TRACER\n");
  }
  switch (ctx->event) {
    case PyTrace_CALL:
      switch (dispatch_call_without_mutex(ctx)) {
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

static int raise_pending_exception(tThreadData* thread) {
  Owned exception = Owned::Share(thread->pending_exception);
  DPRINTF(kLogCore, "Raising pending exception: %p\n", exception.get());
  set_pending_exception(thread, nullptr);
  py.PyErr_SetObject(Owned(py.PyObject_Type(exception)), exception);
  return -1;
}

constexpr int kAgain = 1;

static int dispatch(tThreadData* thread, PyFrameObject* frame, int event, PyObject* arg, bool idle_call_due) {
  if (thread->f_trace_update_needed && update_all_f_trace_in_stack(frame, thread) != 0 && py.PyErr_Occurred())
    return -1;
  if (thread->pending_exception) return raise_pending_exception(thread);
  if (dbgserver_mutex_held(thread)) return 0;  // the server's own code
  if (!gSelf.debug_all_threads && gSelf.mutex_thread_id != kNobody) return 0;
  if (!__should_debug_thread(thread)) return 0;

  tDispatchCtx ctx = {frame, event, arg, thread, false, false, false, false, false};
  tDispatchCtx* outer = thread->dispatch_ctx;
  thread->dispatch_ctx = &ctx;
  Owned outer_frame = Owned::Share(thread->curr_frame);
  ReplaceRef(thread->curr_frame, frame);
  ++gSelf.dispatch_count;
  inner_dispatch(&ctx, idle_call_due);

  PyThreadState* tstate = py.PyThreadState_Get();
  if (ctx.stop_tracing || !gSelf.tracing) {
    SavedError saved;
    remove_tracer_from_thread(tstate);
  } else if (event == PyTrace_RETURN && !PythonAtLeast(3, 10)) {
    // A generator may go on untraced, and its line number would then be that of its last traced line.
    switch_frame_trace(frame, false);
  }
  ReplaceRef(thread->curr_frame, outer_frame);
  if (ctx.mutex_acquired) release_dbgserver_mutex(thread);
  thread->dispatch_ctx = outer;
  if (ctx.propagate_error && py.PyErr_Occurred()) return -1;
  py.PyErr_Clear();
  return ctx.record_dropped && gSelf.tracing ? kAgain : 0;
}

[[gnu::noinline]] static int dispatch_event(PyFrameObject* frame, int event, PyObject* arg) {
  if (in_unconfirmed_fork()) return 0;
  bool idle_call_due = time_for_idle_call(true);
  if (!idle_call_due && nothing_waits() && !gSelf.exceptions.frame_exc_info && is_quiet(frame, event, arg)) return 0;

  int saved_errno = errno;
  if (gSelf.exceptions.frame_exc_info) forget_finished_exceptions(&gSelf.exceptions);
  int result = 0;
  if (idle_call_due || !nothing_waits() || !is_quiet(frame, event, arg)) {
    do {  // a thread that waited while the tracing began anew stops for the new one
      tThreadData* thread = find_current_thread_data(&gSelf.threads);
      if (!thread) {
        result = 0;
        break;
      }
      ThreadInUse in_use(thread);
      result = dispatch(thread, frame, event, arg, idle_call_due);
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
  return dispatch_event(frame, event, arg);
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
    if (borrow_thread_state_traceobj(tstate) == gSelf.trace_dispatch)
      set_thread_state_trace_cfunc(tstate, c_dispatch, gSelf.trace_dispatch);
  }
  return NewRef(gSelf.trace_dispatch);
}

int tracer_break_at_current_line(bool take_mutex) {
  PyThreadState* tstate = py.PyThreadState_Get();
  if (in_unconfirmed_fork()) return 0;
  if (!borrow_thread_state_traceobj(tstate) && gSelf.tracing && get_thread_state_tracing(tstate) == 0)
    trace_untraced_thread(tstate);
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
  }
  if (take_mutex) release_dbgserver_mutex(thread);
  return result;
}
