// Which frames take line events. A frame's f_trace is the tracer's mark for that: the trace function passes over the
// lines of frames without it. It is set where a stop can happen, and kept right when that changes, in all threads.
#pragma once

#include "core.h"

// Where a frame has its f_trace and f_trace_lines; -1: not known, so the slower attributes are used.
struct tFrameFields {
  Py_ssize_t trace, trace_lines;
};
extern tFrameFields gFrameFields;
void find_frame_fields();  // from a running function

inline PyObject* frame_trace(PyFrameObject* frame) {
  return gFrameFields.trace >= 0 ? FieldAt<PyObject*>(frame, gFrameFields.trace) : borrow_frame_trace(frame);
}
inline bool has_frame_trace(PyFrameObject* frame) { return frame_trace(frame) != nullptr; }
void switch_frame_trace(PyFrameObject* frame, bool on);  // leaves one that the program has set
void switch_frame_trace_lines(PyFrameObject* frame, bool on);
void switch_on_all_lines(PyFrameObject* innermost);  // of its callers, too

// Else the program may trace itself there, as what measures coverage does, and needs the lines of its frames.
inline bool is_traced_by_us(PyThreadState* tstate) {
  return borrow_thread_state_traceobj(tstate) == gSelf.trace_dispatch;
}

int update_f_trace(PyFrameObject* frame, tThreadData* thread, bool is_ours);  // 0, or -1
int update_all_f_trace_in_stack(PyFrameObject* frame, tThreadData* thread);   // 0, or 1 when a frame failed
int update_all_f_trace_in_thread(PyThreadState* tstate, tThreadData* thread);
int schedule_f_trace_update();  // in all threads; 0, or -1 when the calling one failed

// With the idle thread in use, frames without f_trace take no line events at all, but for the threads that must wait
// while another one talks to the server.
void update_trace_lines_in_other_leaf_frames();

// Of the stack that ends in this frame. In the calling thread, though, of the greenlet in which it began, which outlives the
// others. None when there is no frame.
Owned find_outermost_frame(PyThreadState* tstate, PyFrameObject* innermost);

void install_tracer_into_frames(PyThreadState* tstate);
void remove_tracer_from_frames(PyThreadState* tstate);
