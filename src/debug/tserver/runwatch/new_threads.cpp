#include "new_threads.h"

#include <pthread.h>
#include <unistd.h>

#include "dispatch.h"
#include "frame_tracing.h"
#include "greenlets.h"

static bool is_installed(PyThreadState* tstate) {
  return FieldAt<Py_tracefunc>(tstate, py.tstate_offsets.c_tracefunc) == c_dispatch;
}

static void install_trace_function(PyThreadState* tstate) {
  if (!is_installed(tstate) && set_thread_state_trace_cfunc(tstate, c_dispatch, gSelf.trace_dispatch) != 0)
    DPRINTF(kLogCore, "Unable to set tracer in tstate %p, current tstate is %p\n", tstate, py.PyThreadState_Get());
}

bool trace_untraced_thread(PyThreadState* tstate) {
  SavedError saved;  // the frame about to run may be resumed to raise an exception in it
  tThreadData* thread = get_current_thread_data(&gSelf.threads);
  if (!thread) {
    py.PyErr_Clear();
    return false;
  }
  ThreadInUse in_use(thread);
  forget_ended_thread(thread);
  if (!should_debug_thread(thread)) return false;
  bool may_be_new = !runs_greenlet(thread);  // which may stand in for a thread
  if (may_be_new) {
    // It may hold the last frame of a thread that ended. What dies with that must not stop this one.
    TracingSuspended suspended(tstate);
    reinit_thread_data_for_tstate(thread, tstate);
  }
  install_trace_function(tstate);
  if (may_be_new) install_tracer_into_frames(tstate);
  return true;
}

// --- all threads

static void install_tracer(PyThreadState* tstate) {
  tThreadData* thread = get_other_thread_data(&gSelf.threads, tstate);
  if (!thread) return py.PyErr_Clear();
  ThreadInUse in_use(thread);  // it is dropped last: that may let the thread go on, and end
  if (is_left_by_ended_thread(thread)) remove_thread_data(&gSelf.threads, tstate);
  install_trace_function(tstate);
  if (is_installed(tstate)) install_tracer_into_frames(tstate);  // else nothing would tell of their end
}

static void set_trace_in_all_threads(Py_tracefunc function, PyObject* tracer) {
  // 3.13 visits them without the lock of their list, so what can end without the GIL should be gone. It soon is; what needs the
  // GIL for that may stay.
  for (int i = 0; i < 50 && !PythonAtLeast(3, 14) && !ThreadStates().HasAll(); ++i) usleep(100);
  py.PyEval_SetTraceAllThreads(function, tracer);
}

void install_tracer_in_all_threads() {
  if (PythonAtLeast(3, 12)) set_trace_in_all_threads(c_dispatch, gSelf.trace_dispatch);
  ThreadStates threads;
  while (PyThreadState* tstate = threads.Next()) install_tracer(tstate);
}

static uint64_t newest_thread(PyThreadState* tstate) {
  return py.PyThreadState_GetID(newest_thread_state(borrow_thread_state_interp(tstate)));
}

// Those that began after another one, while the eval-frame hook was away, and that nobody else told of.
static void trace_threads_since(uint64_t last) {
  if (!gSelf.tracing) return;
  SavedError saved;
  ThreadStates threads;
  while (PyThreadState* tstate = threads.Next()) {
    if (py.PyThreadState_GetID(tstate) > last && !borrow_thread_state_traceobj(tstate)) install_tracer(tstate);
  }
}

// A thread whose trace function can't be reached from here takes it out itself at its next event.
void remove_tracer_from_all_threads() {
  bool all_ours = true;  // else the program traces itself somewhere, and goes on with that
  for (ThreadStates threads; PyThreadState* tstate = threads.Next();)
    all_ours &= is_traced_by_us(tstate) || !borrow_thread_state_traceobj(tstate);
  if (PythonAtLeast(3, 12) && all_ours) set_trace_in_all_threads(nullptr, nullptr);
  ThreadStates threads;
  while (PyThreadState* tstate = threads.Next()) {
    if (is_installed(tstate)) set_thread_state_trace_cfunc(tstate, nullptr, nullptr);
    remove_tracer_from_frames(tstate);
  }
}

void remove_tracer_from_thread(PyThreadState* tstate) {
  remove_tracer_from_frames(tstate);
  if (is_installed(tstate)) set_thread_state_trace_cfunc(tstate, nullptr, nullptr);
}

// --- the eval-frame hook

static void before_outermost_frame(PyThreadState* tstate) {
  if (gSelf.tracing && !in_unconfirmed_fork() && !borrow_thread_state_traceobj(tstate) &&
      get_thread_state_tracing(tstate) == 0)
    trace_untraced_thread(tstate);
}

static bool is_outermost(PyFrameObject* frame) { return !FieldAt<PyFrameObject*>(frame, py.frame_offsets.back); }

template <typename Function>
static Function own_function() {  // of the interpreter
  return reinterpret_cast<Function>(py._PyEval_EvalFrameDefault);
}

// A hook forwards to the function it replaced. But other libraries come and go with functions of their own, and put
// back what they found: that may be our hook after we removed it, and one that ours replaced may now be on top and call
// ours.
template <typename Function>
[[gnu::noinline]] static Function next_beside_others(Function& replaced, Function (*top)()) {
  if (!replaced || replaced == top()) replaced = own_function<Function>();
  return replaced;
}

template <typename Function>
static Function next_function(Function& replaced, Function (*top)()) {
  return replaced == own_function<Function>() ? replaced : next_beside_others(replaced, top);
}

// What is next must be known before anything lets another thread remove the hook.
static PyObject* vexadb_eval_frame_no_thread_state(PyFrameObject* frame, int throw_flag) {
  auto next = next_function(gSelf.saved_eval_frame_no_tstate, XPy_GetEvalFrameFunctionNoThreadState);
  if (is_outermost(frame)) before_outermost_frame(py.PyThreadState_Get());
  return next(frame, throw_flag);
}

static PyObject* vexadb_eval_frame_with_thread_state(PyThreadState* tstate, PyFrameObject* frame, int throw_flag) {
  auto next = next_function(gSelf.saved_eval_frame_with_tstate, XPy_GetEvalFrameFunctionWithThreadState);
  if (is_outermost(frame)) before_outermost_frame(tstate);
  return next(tstate, frame, throw_flag);
}

// In 3.11 calls take C stack only while there is a hook. So that programs can recurse as far as without us, the hook is
// away while a thread is deep in calls: where its stack has grown below this address.
[[gnu::tls_model("initial-exec")]] static thread_local uintptr_t sDeepEnd = UINTPTR_MAX;  // not known yet

// Where an eighth of the calling thread's stack is used up; 0 when that can't be told.
static uintptr_t find_deep_end() {
  auto* get_attributes =
      reinterpret_cast<int (*)(pthread_t, pthread_attr_t*)>(lookup_python_function("pthread_getattr_np"));
  auto* get_stack = reinterpret_cast<decltype(&pthread_attr_getstack)>(lookup_python_function("pthread_attr_getstack"));
  pthread_attr_t attributes;
  if (!get_attributes || !get_stack || get_attributes(pthread_self(), &attributes) != 0) return 0;
  void* lowest = nullptr;
  size_t size = 0;
  get_stack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  return uintptr_t(lowest) + size / 8 * 7;
}

static PyObject* vexadb_eval_frame_py_interpreter_frame(PyThreadState*, _PyInterpreterFrame*, int);

[[gnu::noinline]] static PyObject* eval_deep_frame(PyThreadState* tstate, _PyInterpreterFrame* frame, int throw_flag,
                                                   _PyFrameEvalFunctionPyInterpreterFrame next) {
  if (sDeepEnd == UINTPTR_MAX) sDeepEnd = find_deep_end();
  bool deep = FieldAt<uintptr_t>(tstate, py.tstate_offsets.cframe) < sDeepEnd;
  if (!deep || XPy_GetEvalFrameFunctionPyInterpreterFrame() != vexadb_eval_frame_py_interpreter_frame)
    return next(tstate, frame, throw_flag);

  uint64_t last = newest_thread(tstate);
  XPy_SetEvalFrameFunctionPyInterpreterFrame(next);
  gSelf.saved_eval_frame_interp_frame = nullptr;
  PyObject* result = next(tstate, frame, throw_flag);
  update_eval_frame();
  if (newest_thread(tstate) > last) trace_threads_since(last);
  return result;
}

static PyObject* vexadb_eval_frame_py_interpreter_frame(PyThreadState* tstate, _PyInterpreterFrame* frame,
                                                        int throw_flag) {
  auto next = next_function(gSelf.saved_eval_frame_interp_frame, XPy_GetEvalFrameFunctionPyInterpreterFrame);
  void* cframe = FieldAt<void*>(tstate, py.tstate_offsets.cframe);
  if (!cframe || !FieldAt<void*>(cframe, py.cframe_offsets.current_frame)) {
    before_outermost_frame(tstate);
  } else if (uintptr_t(cframe) < sDeepEnd) {  // it lies on the stack
    return eval_deep_frame(tstate, frame, throw_flag, next);
  }
  return next(tstate, frame, throw_flag);
}

// Ours goes on top of what is there, and is taken away only from there: another's function above it calls it.
template <typename Function>
static void update_hook(Function hook, Function (*top)(), int (*set)(Function), Function& replaced) {
  Function current = top();
  bool wanted = gSelf.use_eval_frame && gSelf.tracing;
  if (!current || wanted == (current == hook)) return;
  if (!wanted) {
    set(next_function(replaced, top));
    replaced = nullptr;
  } else if (!replaced || current == own_function<Function>()) {  // else it is beneath another's
    replaced = current;  // the hook may run as soon as it is set
    set(hook);
  }
}

void update_eval_frame() {
  // Of the three generations the running interpreter has one at most.
  update_hook(&vexadb_eval_frame_with_thread_state, XPy_GetEvalFrameFunctionWithThreadState,
              XPy_SetEvalFrameFunctionWithThreadState, gSelf.saved_eval_frame_with_tstate);
  update_hook(&vexadb_eval_frame_no_thread_state, XPy_GetEvalFrameFunctionNoThreadState,
              XPy_SetEvalFrameFunctionNoThreadState, gSelf.saved_eval_frame_no_tstate);
  update_hook(&vexadb_eval_frame_py_interpreter_frame, XPy_GetEvalFrameFunctionPyInterpreterFrame,
              XPy_SetEvalFrameFunctionPyInterpreterFrame, gSelf.saved_eval_frame_interp_frame);
}

// --- threads that tell of themselves

PyObject* _tracer_bootstrap_new_thread(PyObject* self, PyObject* args) {
  PyThreadState* tstate = py.PyThreadState_Get();
  if (gSelf.tracing && !in_unconfirmed_fork() && trace_untraced_thread(tstate))
    return _tracer_trace_dispatch(self, args);
  py.PyEval_SetTrace(nullptr, nullptr);
  return NewNone();
}

PyObject* _tracer_thread_exiting(PyObject*, PyObject*) {
  tThreadData* thread = find_current_thread_data(&gSelf.threads);
  if (thread && !runs_greenlet(thread)) remove_thread_data(&gSelf.threads, thread->tstate);
  return NewNone();
}
