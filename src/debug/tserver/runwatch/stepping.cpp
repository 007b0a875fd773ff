// Where a thread stops while it is being stepped.
#include "dispatch.h"
#include "frame_tracing.h"
#include "sub_language.h"

int set_stepping(tThreadData* thread, PyObject* stop_frame, bool stop_if_left, PyObject* return_frame, int first_line,
                 int last_line) {
  ThreadInUse in_use(thread);
  ReplaceRef(thread->stop_frame, stop_frame);
  ReplaceRef(thread->return_frame, return_frame);
  thread->stop_if_stop_frame_left = stop_if_left;
  thread->stop_lineno_first = first_line;
  thread->stop_lineno_last = last_line;
  return update_all_f_trace_in_thread(py.PyThreadState_Get(), thread);
}

// A stop at a breakpoint's line for another reason is a hit all the same.
static int stop(tDispatchCtx* ctx, int event, const char* reason) {
  if (event == kLineEvent && !ctx->breakpoints_tested)
    decide_stop_for_breakpoints(&gSelf.breakpoints, event, ctx, /*count_hits=*/true);
  DPRINTF(kLogCore, reason);
  return 1;
}

int decide_stop_for_step(tDispatchCtx* ctx, int event) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  if (gSelf.import_cb_active) {
    DPRINTF(kLogCore, "Not stopping here because import callback is active\n");
    return 0;
  }
  if (!gSelf.tracing) {
    DPRINTF(kLogCore, "Not stopping here because no longer tracing\n");
    return 0;
  }
  if (thread->sub_language_hook) {
    if (decide_stop_for_sub_language(ctx, event)) {
      DPRINTF(kLogCore, "Stopping here for sub-language\n");
      return 1;
    }
    if (tracer_sub_language_in_impl(thread, frame)) return 0;
  }
  if (!thread->stop_frame) {
    DPRINTF(kLogCore, "Not stopping here because stop_frame == NULL\n");
    return 0;
  }
  if (thread->stop_frame == py.Py_None) return stop(ctx, event, "Stopping here because stop_frame == None\n");
  if (thread->stop_frame == frame) {
    int line = thread->stop_lineno_first == -1 ? 0 : get_frame_lineno(frame);
    bool skipped =
        thread->stop_lineno_first != -1 && thread->stop_lineno_first <= line && line <= thread->stop_lineno_last;
    return skipped ? 0 : stop(ctx, event, "Stopping here because stop_frame == current frame\n");
  }
  if (!thread->stop_if_stop_frame_left) return 0;
  if (!PythonAtLeast(3, 11) && get_frame_suspended_generator(frame)) {
    thread->stop_if_stop_frame_left = 0;
    return 0;
  }
  if (frame == thread->bot_frame)
    return stop(ctx, event, "Stopping because bot_frame is found before the stop frame\n");
  return 0;
}
