// The trace function: what happens at each call, line, return and exception of a traced thread.
#pragma once

#include "core.h"

// Event codes of the stop decision, which hooks see too.
enum { kCallEvent = 0, kLineEvent = 1, kReturnEvent = 2, kExceptionEvent = -1 };

struct tDispatchCtx {  // one running trace call
  PyFrameObject* frame;
  int event;
  PyObject* arg;
  tThreadData* thread;
  bool mutex_acquired;
  bool breakpoints_tested;  // by the sub-language's stop test
  bool stop_tracing;        // of this thread, after the event
  bool propagate_error;     // let the pending exception reach the program
  bool record_dropped;      // the tracing was reset while this call waited
};

int c_dispatch(PyObject* obj, PyFrameObject* frame, int event, PyObject* arg);
PyObject* _tracer_trace_dispatch(PyObject* self, PyObject* args);  // the same as Python code sees it

// 1 when the running trace call holds the debug-server mutex and may call the server.
int dispatch_ctx_acquire_mutex(tDispatchCtx* ctx, tWhereToWait where = kAnywhere);
void dispatch_ctx_release_mutex(tDispatchCtx* ctx);
// Whether a thread goes on there while another one is stopped. The debugger's own frames are where threads begin and end,
// while others may wait for that.
bool is_library_frame(PyFrameObject* frame);

int raise_pending_exception(tThreadData* thread);  // -1

bool time_for_idle_call(bool count_event);
void call_idle_callback();
int should_debug_thread(tThreadData* thread);
// The handlers (events.cpp). They, and all that decides about a stop, may return with the mutex held.
enum { kHandled = 0, kFailure = -1, kPropagate = -2 };
int dispatch_call(tDispatchCtx* ctx);
void dispatch_line(tDispatchCtx* ctx);
void dispatch_exception(tDispatchCtx* ctx);
void dispatch_return(tDispatchCtx* ctx);
// At the end of each return event. Held on, a frame's variables would end only during the next stop, where their
// destructors can't wait for other threads.
void let_go_of_left_frame(tThreadData* thread, PyFrameObject* frame, PyObject* arg);
bool call_for_stop(tDispatchCtx* ctx, PyObject* callback, PyObject* argument = nullptr);  // false: the server failed
void stop_tracing(tDispatchCtx* ctx, const char* why);  // of the calling thread, after the event
bool left_by_exception(PyObject* arg);                  // tells of a return event
bool is_module_toplevel_frame(PyFrameObject* frame);
enum { kOptimized = 1, kCoroutine = 0x80, kIterableCoroutine = 0x100, kAsyncGenerator = 0x200 };
Py_ssize_t code_flags(PyFrameObject* frame);
int tracer_break_at_current_line(bool take_mutex);

// Stepping (stepping.cpp).
int decide_stop_for_step(tDispatchCtx* ctx, int event);
int set_stepping(tThreadData* thread, PyObject* stop_frame, bool stop_if_left, PyObject* return_frame, int first_line,
                 int last_line);
