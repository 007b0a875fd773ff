// What happens at each call, line, exception and return of a traced thread that isn't passed over.
#include <limits.h>
#include <string.h>

#include "dispatch.h"
#include "frame_names.h"
#include "frame_tracing.h"
#include "greenlets.h"
#include "import_hook.h"
#include "sub_language.h"
#include "thread_names.h"

// Calls the server for a stop. What it raises is logged and ends the tracing of this thread; the program doesn't see
// it.
bool call_for_stop(tDispatchCtx* ctx, PyObject* callback, PyObject* argument) {
  SavedError saved;
  Owned held = Owned::Share(callback);
  if (call_server(held, ctx->frame, argument)) return true;
  bool interrupted = drop_error(kLogInternalFailures, "Exception in a callback of the debug server\n");
  set_stepping(ctx->thread, nullptr, false, py.Py_None, -1, -1);  // the program runs on, and gets the interrupt
  return interrupted;
}

void stop_tracing(tDispatchCtx* ctx, const char* why) {
  ctx->stop_tracing = true;
  DPRINTF(kLogCore, why);
}

// What the user calls at another thread's stop may wait for this one to end.
static bool acquire_mutex_to_quit(tDispatchCtx* ctx) {
  return dispatch_ctx_acquire_mutex(ctx, kNowhere) ||
         (!is_library_frame(ctx->frame) && dispatch_ctx_acquire_mutex(ctx));
}

static void call_quit_callback(tDispatchCtx* ctx, bool unwinding) {
  tThreadData* thread = ctx->thread;
  ReplaceRef(thread->bot_frame, py.Py_None);
  if (gSelf.autoquit && !thread->ignoring_exception && !runs_greenlet(thread) && acquire_mutex_to_quit(ctx)) {
    DPRINTF(kLogCore, unwinding ? "QUIT_CB 1\n" : "QUIT_CB 2\n");
    SavedError saved;
    if (!call_server(gSelf.quit_cb)) drop_error(kLogInternalFailures, "Exception raised by quit callback\n");
  }
  thread->ignoring_exception = 0;
  thread->should_debug = -1;  // the policy is asked again for the next outermost call
}

// --- calls

Py_ssize_t code_flags(PyFrameObject* frame) {
  Owned code(get_frame_code(frame));
  Owned flags(code ? py.PyObject_GetAttrString(code, "co_flags") : nullptr);
  return flags ? int_value(flags) : 0;
}

// Locals that are the globals. Asking a function's frame for its locals would make (up to 3.12) or change the
// dictionary that the program gets from locals(), so its code is looked at first.
bool is_module_toplevel_frame(PyFrameObject* frame) {
  if (code_flags(frame) & kOptimized) return false;
  Owned globals(get_frame_globals(frame)), locals(get_frame_locals(frame));
  return globals && globals == locals;
}

// Whether the program may begin here to trace itself in frames that run, as bdb does.
static bool names_f_trace(PyCodeObject* code) {
  Owned names(py.PyObject_GetAttrString(code, "co_names")), f_trace(c_string_to_pystring("f_trace"));
  return names && f_trace && py.PySequence_Contains(names, f_trace) > 0;
}

int dispatch_call(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  if (!gSelf.tracing) return kFailure;
  if (!is_frame(frame)) return kHandled;
  Owned code(get_frame_code(frame));
  tCodeObjectEntry* entry = LookupCodeObjectEntry(&gSelf.code_objects, code, true);
  if (!entry) return kFailure;

  name_thread_after_call(thread, frame);
  bool toplevel = !entry->is_known_function && is_module_toplevel_frame(frame);
  bool sets_f_trace = !entry->is_known_function && names_f_trace(code);
  DPRINTF(kLogCore, "in call: name = %s, filename = %s, lineno = %zd, is module toplevel = %d, thread = %ld\n",
          dprint_check_pystr(Owned(get_code_name(code))), dprint_check_str(entry->pathname), get_code_firstlineno(code),
          int(toplevel), long(thread->thread_id));
  if (toplevel) {
    if (tracer_top_level_call(frame) != 0) {
      DPRINTF(kLogCore, "Exiting dispatch_call on error in __tracer_top_level_call\n");
      return kPropagate;
    }
  } else {
    tracer_get_full_path(&gSelf.code_objects, frame);
    entry->is_known_function = !sets_f_trace;
  }
  // One that waited in another greenlet may have ended without an event, where its code wasn't prepared for them.
  if (thread->bot_frame == py.Py_None || is_outermost_frame(frame)) {
    ReplaceRef(thread->bot_frame, find_outermost_frame(thread->tstate, frame));
    DPRINTF(kLogCore, "********************** SET BOT FRAME = %p\n", thread->bot_frame);
  }

  activate_sub_language_hooks(ctx);
  note_sub_language_entered(thread, frame);
  if (thread->sub_language_hook && decide_stop_for_sub_language(ctx, kCallEvent)) {
    if (!dispatch_ctx_acquire_mutex(ctx)) return kHandled;
    if (!call_for_stop(ctx, gSelf.line_cb)) return kFailure;
  }
  if (!is_traced_by_us(py.PyThreadState_Get())) return kHandled;
  int result = update_f_trace(frame, thread, /*is_ours=*/true);
  if (sets_f_trace) switch_on_all_lines(frame);
  return result;
}

// --- lines

static bool decide_stop_at_line(tDispatchCtx* ctx) {
  if (decide_stop_for_step(ctx, kLineEvent)) return true;
  if (ctx->breakpoints_tested) return false;
  if (tracer_maybe_break_here_without_mutex(&gSelf.breakpoints, ctx->thread, ctx->frame) <= 0) return false;
  if (!decide_stop_for_breakpoints(&gSelf.breakpoints, kLineEvent, ctx, /*count_hits=*/true)) return false;
  DPRINTF(kLogCore, "Stopping here for breakpoint\n");
  return true;
}

void dispatch_line(tDispatchCtx* ctx) {
  DPRINTF(kLogCore, "in dispatch_line: file=%s, lineno=%d\n",
          dprint_check_str(tracer_get_full_path(&gSelf.code_objects, ctx->frame)), get_frame_lineno(ctx->frame));
  if (!is_frame(ctx->frame) || !decide_stop_at_line(ctx) || !dispatch_ctx_acquire_mutex(ctx)) return;
  if (!call_for_stop(ctx, gSelf.line_cb)) stop_tracing(ctx, "TRACER LINE STOPPED TRACER\n");
}

// --- exceptions

static bool report_exception(tDispatchCtx* ctx, PyObject* info, bool* reported) {
  DPRINTF(kLogCore, "  dispatched=TRUE\n");
  SavedError saved;
  int result = do_exception_callback_if_not_filtered(ctx, info, reported);
  if (result != 0) DPRINTF(kLogExceptions, "  failure\n");
  py.PyErr_Clear();
  return result == 0;
}

// What an `await` or `yield from` waits for ends by a StopIteration, as a loop does, but its line goes on.
static bool is_waiting(PyFrameObject* frame) {
  if (py.major_version < 3) return false;
  SavedError saved;
  RecursionRoom room(kRoomForCalls);
  Owned names(py.Py_BuildValue("{sOsO}", "load", gSelf.default_import, "frame", frame));
  const char* text = "load('opcode').opname[frame.f_code.co_code[frame.f_lasti]] in ('YIELD_FROM', 'SEND', 'END_SEND')";
  Owned answer(names ? py.PyRun_String(text, Py_eval_input, names, names) : nullptr);
  if (!answer) drop_error(kLogInternalFailures, "Exception in is_waiting\n");
  return answer == py.Py_True;
}

void dispatch_exception(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  DPRINTF(kLogExceptions, "---EXCEPTION---\n");
  if (!is_frame(frame) || !IsInstance(ctx->arg, py.PyTuple_Type_ptr) || py.PyTuple_Size(ctx->arg) < 3) {
    DPRINTF(kLogExceptions, "  exit 0\n");
    return;
  }
  Owned info = Owned::Share(ctx->arg);
  PyObject* type = py.PyTuple_GetItem(info, 0);
  DPRINTF_REPR(kLogExceptions, "exc_type: ", type, "\n");
  thread->ignoring_exception = ignored_top_level_exception(frame);
  if (frame == thread->stop_frame && thread->stop_if_stop_frame_left &&
      py.PyErr_GivenExceptionMatches(type, py.PyExc_StopIteration) && is_waiting(frame))
    return;

  bool report = stop_at_exception_no_filters(thread, frame, type), reported = false;
  if (decide_stop_for_step(ctx, kExceptionEvent)) {
    if (!report && thread->stop_if_stop_frame_left && ends_iteration(type)) {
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

bool left_by_exception(PyObject* arg) {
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
  // Code that Cython compiled with line tracing tells that it ends, but not by what.
  if (get_frame_iblock(ctx->frame) >= 0 || !py.PyErr_Occurred()) return Owned();
  PyObject* parts[3] = {};
  py.PyErr_Fetch(&parts[0], &parts[1], &parts[2]);
  Owned info(py.PyTuple_New(3));
  for (int i = 0; i < 3 && info; ++i) py.PyTuple_SetItem(info, i, NewRef(parts[i] ? parts[i] : py.Py_None));
  py.PyErr_Restore(parts[0], parts[1], parts[2]);
  return info;
}

// A frame that a generator or coroutine left by yielding will go on: that is no return.
static bool is_yield(PyFrameObject* frame, PyObject* arg) {
  constexpr int kYield = 3;
  int event = get_thread_state_what_event(py.PyThreadState_Get());
  return event >= 0 ? event == kYield : !left_by_exception(arg) && get_frame_suspended_generator(frame);
}

static bool is_wrapped_value(PyObject* o) {
  Owned type(py.PyObject_Type(o)), name(py.PyObject_GetAttrString(type, "__name__"));
  const char* text = name ? _pystring_to_c_string(name) : nullptr;
  return text && strcmp(text, "async_generator_wrapped_value") == 0;
}

static bool decide_stop_at_return(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  bool is_return_frame = frame == thread->return_frame, is_stop_frame = frame == thread->stop_frame;
  if (tracer_sub_language_get_frame_category(thread, frame) != kOrdinaryFrame || !(is_return_frame || is_stop_frame))
    return decide_stop_for_step(ctx, kReturnEvent);
  if (!thread->stop_frame || gSelf.import_cb_active) return false;
  if (is_yield(frame, ctx->arg)) {
    // What a coroutine yields is for the event loop, and not for the one who awaits it. So is what an asynchronous
    // generator yields beside its values.
    Py_ssize_t flags = code_flags(frame);
    bool is_coroutine = flags & (kCoroutine | kIterableCoroutine);
    bool waits = is_coroutine || (flags & kAsyncGenerator && !is_wrapped_value(ctx->arg));
    if (is_return_frame || waits) {
      thread->stop_if_stop_frame_left = 0;
      // The frame that is stepped out to may be the event loop's, which goes on now: wait for the real return.
      if (is_coroutine && !is_stop_frame && thread->stop_frame != py.Py_None)
        set_stepping(thread, frame, false, frame, INT_MIN, INT_MAX);
      return false;
    }
  }
  if (!is_return_frame) return decide_stop_for_step(ctx, kReturnEvent);
  DPRINTF(kLogCore, "Stopping here because frame is return_frame\n");
  return true;
}

void let_go_of_left_frame(tThreadData* thread, PyFrameObject* frame, PyObject* arg) {
  if (frame == thread->bot_frame) ReplaceRef(thread->bot_frame, py.Py_None);
  note_sub_language_left(thread, frame);
  bool is_stop_frame = frame == thread->stop_frame, is_return_frame = frame == thread->return_frame;
  if (!is_stop_frame && !is_return_frame) return;
  Owned code(get_frame_code(frame));
  if (is_return_frame && thread->stop_frame == code) ReplaceRef(thread->stop_frame, py.Py_None);
  if (is_yield(frame, arg)) return;
  if (is_stop_frame) ReplaceRef(thread->stop_frame, code);
  if (is_return_frame) ReplaceRef(thread->return_frame, code);
}

void dispatch_return(tDispatchCtx* ctx) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  DPRINTF(kLogCore, "entering dispatch_return; frame = %s\n", get_dprintf_frame_str1(frame));
  bool is_outermost = frame == thread->bot_frame;  // also when the server ends the tracing meanwhile
  bool unwinding = left_by_exception(ctx->arg);
  bool ignored = unwinding && thread->ignoring_exception;
  if (unwinding && !ignored && frame_handles_exception(thread, frame) && !raises_in_other_greenlet(frame)) {
    if (is_outermost) thread->exiting_on_exception = 1;
    Owned info = unreported_exception(ctx);
    bool reported;
    if (info && dispatch_ctx_acquire_mutex(ctx) && !report_exception(ctx, info, &reported))
      stop_tracing(ctx, "TRACER RETURN STOPPED TRACER\n");
  }
  if (!ignored && !ctx->stop_tracing && gSelf.tracing && decide_stop_at_return(ctx) &&
      dispatch_ctx_acquire_mutex(ctx)) {
    PyObject* value = unwinding ? py.Py_None : ctx->arg;
    if (!call_for_stop(ctx, gSelf.return_cb, value)) stop_tracing(ctx, "TRACER RETURN STOPPED TRACER\n");
    is_outermost = false;
  }
  if (is_outermost) call_quit_callback(ctx, unwinding);
  forget_frame_exc_info(&gSelf.exceptions, frame);
  let_go_of_left_frame(thread, frame, ctx->arg);
  // The step may go on in a greenlet that waits.
  if (thread->stop_frame == py.Py_None && is_outermost_frame(frame)) gSelf.greenlets_outdated = true;
}
