#include "frame_tracing.h"

#include <string.h>

#include "greenlets.h"
#include "sub_language.h"

constinit tFrameFields gFrameFields = {-1, -1};

// --- the fields of a frame

// The interpreter tells the place of f_trace up to 3.10 only; later ones are searched for a mark set by name.
static Py_ssize_t find_trace_field(PyFrameObject* frame) {
  if (py.frame_offsets.trace >= 0) return py.frame_offsets.trace;
  Owned before = Owned::Share(borrow_frame_trace(frame));
  set_frame_trace(frame, gSelf.trace_dispatch);
  Py_ssize_t found = -1;
  for (Py_ssize_t i = 1; i <= 5 && found < 0; ++i) {
    Py_ssize_t offset = py.pyobject_offsets.type + i * Py_ssize_t(sizeof(void*));
    if (FieldAt<PyObject*>(frame, offset) == gSelf.trace_dispatch) found = offset;
  }
  set_frame_trace(frame, before);
  return found >= 0 && FieldAt<PyObject*>(frame, found) == before ? found : -1;
}

// The one byte behind f_trace that changes with f_trace_lines.
static Py_ssize_t find_trace_lines_field(PyFrameObject* frame, Py_ssize_t trace) {
  constexpr Py_ssize_t kSearched = 8;
  if (trace < 0 || !is_frame_trace_lines_supported()) return -1;
  char off[kSearched], on[kSearched];
  Py_ssize_t start = trace + sizeof(void*), found = -1;
  set_frame_trace_lines(frame, 0);
  memcpy(off, &FieldAt<char>(frame, start), kSearched);
  set_frame_trace_lines(frame, 1);
  memcpy(on, &FieldAt<char>(frame, start), kSearched);
  for (Py_ssize_t i = 0; i < kSearched; ++i) {
    if (off[i] == on[i]) continue;
    if (found >= 0 || off[i] != 0 || on[i] != 1) return -1;
    found = start + i;
  }
  return found;
}

void find_frame_fields() {
  Owned frame(get_thread_state_frame(py.PyThreadState_Get()));
  if (!frame) return;
  gFrameFields.trace = find_trace_field(frame);
  gFrameFields.trace_lines = find_trace_lines_field(frame, gFrameFields.trace);
}

void switch_frame_trace(PyFrameObject* frame, bool on) {
  PyObject* present = frame_trace(frame);
  if (on ? present != nullptr : present != gSelf.trace_dispatch) return;
  DPRINTF(kLogCore, "Setting f_trace in frame %p to %p -- %s\n", frame, on ? gSelf.trace_dispatch : nullptr,
          get_dprintf_frame_str1(frame));
  set_frame_trace(frame, on ? gSelf.trace_dispatch : nullptr);
}

void switch_frame_trace_lines(PyFrameObject* frame, bool on) {
  if (gFrameFields.trace_lines >= 0 && is_frame(frame)) {
    FieldAt<char>(frame, gFrameFields.trace_lines) = on;
  } else if (set_frame_trace_lines(frame, on) != 0) {
    py.PyErr_Clear();
  }
}

void switch_on_all_lines(PyFrameObject* innermost) {
  for (Owned frame = Owned::Share(innermost); frame; frame = Owned(get_frame_back(frame)))
    switch_frame_trace_lines(frame, true);
}

// --- the rule

static bool in_sub_language(tThreadData* thread, PyFrameObject* frame) {
  return thread->sub_language_hook && tracer_sub_language_get_frame_category(thread, frame) != kOrdinaryFrame;
}

int update_f_trace(PyFrameObject* frame, tThreadData* thread, bool is_ours) {
  bool wanted = thread->stop_frame && (thread->stop_frame == frame || thread->stop_frame == py.Py_None);
  if (!wanted) {
    int any_bps = tracer_any_bps(&gSelf.breakpoints, frame);
    if (any_bps < 0) return -1;
    wanted = any_bps || in_sub_language(thread, frame);
  }
  switch_frame_trace(frame, wanted);
  if (!is_ours) return 0;
  bool must_wait = gSelf.mutex_thread_id != kNobody && !dbgserver_mutex_held(thread);
  switch_frame_trace_lines(frame, wanted || must_wait || !gSelf.idle_thread.use_idle_thread);
  return 0;
}

int update_all_f_trace_in_stack(PyFrameObject* innermost, tThreadData* thread) {
  ThreadInUse in_use(thread);
  bool is_ours = is_traced_by_us(thread->tstate);  // while the server is asked for a file the thread may go on, and end
  int failed = 0;
  for (Owned frame = Owned::Share(innermost); frame; frame = Owned(get_frame_back(frame))) {
    if (is_frame(frame) && update_f_trace(frame, thread, is_ours) != 0) failed = 1;
  }
  set_f_trace_update_needed(thread, 0);
  return failed;
}

int update_all_f_trace_in_thread(PyThreadState* tstate, tThreadData* thread) {
  return update_all_f_trace_in_stack(Owned(get_thread_state_frame(tstate)), thread);
}

// --- all threads

int schedule_f_trace_update() {
  if (!gSelf.tracing) return 0;
  RecursionRoom room(kRoomForCalls);
  PyThreadState* current = py.PyThreadState_Get();
  bool failed = false;
  ThreadStates threads;  // of this interpreter: frames of others, which may run meanwhile, must not be touched
  while (PyThreadState* tstate = threads.Next()) {
    tThreadData* thread = find_thread_data(&gSelf.threads, tstate);
    if (thread && thread->tracing && update_all_f_trace_in_thread(tstate, thread) != 0) failed = true;
  }
  if (!failed) return 0;

  // Each of the others brings its frames up to date at its next event.
  tThreadData* own = find_thread_data(&gSelf.threads, current);
  int result = own && update_all_f_trace_in_thread(current, own) != 0 ? -1 : 0;
  CU_HashSearch search;
  for (auto* entry = CU_FirstHashEntry(&gSelf.threads, &search); entry; entry = CU_NextHashEntry(&search)) {
    auto* thread = static_cast<tThreadData*>(entry->value);
    if (thread->tstate != current) set_f_trace_update_needed(thread, 1);
  }
  return result;
}

void update_trace_lines_in_other_leaf_frames() {
  if (!is_frame_trace_lines_supported()) return;
  SavedError saved;
  bool must_wait = gSelf.mutex_thread_id != kNobody;
  PyThreadState* own = py.PyThreadState_Get();
  for (PyThreadState* tstate : ThreadStates()) {
    Owned frame(tstate == own || !is_traced_by_us(tstate) ? nullptr : get_thread_state_frame(tstate));
    if (is_frame(frame)) switch_frame_trace_lines(frame, must_wait || has_frame_trace(frame));
  }
}

Owned find_outermost_frame(PyThreadState* tstate, PyFrameObject* innermost) {
  Owned outermost = Owned::Share(py.Py_None);
  Owned frame = tstate == py.PyThreadState_Get() ? frame_of_first_greenlet() : Owned();
  if (!frame) frame = Owned::Share(innermost);
  for (; frame; frame = Owned(get_frame_back(frame))) {
    if (is_frame(frame)) outermost = Owned::Share(frame);
  }
  return outermost;
}

void install_tracer_into_frames(PyThreadState* tstate) {
  tThreadData* thread = get_other_thread_data(&gSelf.threads, tstate);
  if (!thread) {
    py.PyErr_Clear();
    return;
  }
  ThreadInUse in_use(thread);
  // Dropped last: that may let the thread go on, and end.
  Owned former[] = {Owned::Share(thread->curr_frame), Owned::Share(thread->bot_frame)};
  Owned innermost(get_thread_state_frame(tstate));
  ReplaceRef(thread->curr_frame, py.Py_None);
  ReplaceRef(thread->bot_frame, find_outermost_frame(tstate, innermost));
  DPRINTF(kLogCore, "install_tracer_into_frames(): thread_data->bot_frame = %p (Py_None is %p)\n", thread->bot_frame,
          py.Py_None);
  if (update_all_f_trace_in_stack(innermost, thread) != 0) py.PyErr_Clear();
  thread->tracing = 1;
}

void remove_tracer_from_frames(PyThreadState* tstate) {
  Owned outermost;  // nobody will tell of its end. Dropped last: that may let the thread go on, and end
  if (tThreadData* thread = find_thread_data(&gSelf.threads, tstate)) {
    DPRINTF(kLogCore, "Setting thread_data->tracing to FALSE\n");
    thread->tracing = 0;
    outermost = Owned::Share(thread->bot_frame);
    ReplaceRef(thread->bot_frame, py.Py_None);
  }
  for (Owned frame(get_thread_state_frame(tstate)); frame; frame = Owned(get_frame_back(frame))) {
    if (!is_frame(frame)) continue;
    switch_frame_trace(frame, false);
    if (is_frame_trace_lines_supported()) switch_frame_trace_lines(frame, true);
  }
}
