#include "idle_thread.h"

#include <stdlib.h>
#include <unistd.h>

#include "dispatch.h"
#include "frame_tracing.h"

struct tIdleThreadSingleData {
  PyThread_type_lock stop_lock;  // released to end the thread
};

// Messages of threads that may be without the interpreter lock.
static void log_without_python(const char* text) { dprint_no_tstate(kLogCore, text); }

static bool is_in_own_process(const tIdleThreadData* data) { return data->pid == py.cached_pid; }

static void lock(tIdleThreadData* data) { py.PyThread_acquire_lock(data->lock, WAIT_LOCK); }
static void unlock(tIdleThreadData* data) { py.PyThread_release_lock(data->lock); }

// --- the idle call

static void check_and_call_dbgserver_idle_callback() {
  DPRINTF(kLogCore, "Entering check_and_call_dbgserver_idle_callback()\n");
  PyThreadState* tstate = py.PyThreadState_Get();
  if (gSelf.mutex_thread_id != kNobody || get_thread_state_tracing(tstate) > 0 || !time_for_idle_call(false)) {
    DPRINTF(kLogCore, "Leaving check_and_call_dbgserver_idle_callback(): gSelf.idling = %d\n", gSelf.idling);
    return;
  }
  SavedError saved;
  tThreadData* thread = get_current_thread_data(&gSelf.threads);
  if (!thread) return;
  ThreadInUse in_use(thread);
  if (!acquire_dbgserver_mutex(thread, kNowhere)) return;
  {
    TracingSuspended suspended(tstate);
    call_idle_callback();
  }
  release_dbgserver_mutex(thread);
}

// Run by the interpreter on its main thread.
static int pending_call_callback(void*) {
  tIdleThreadData* data = &gSelf.idle_thread;
  if (!is_in_own_process(data)) return 0;
  lock(data);
  data->pending_call_scheduled = 0;
  unlock(data);  // the callback may start, stop or use the idle thread
  if (!gSelf.tracing) return 0;
  check_and_call_dbgserver_idle_callback();
  // With an idle thread, a loop without calls has no event that would raise what waits for the program.
  PyThreadState* tstate = py.PyThreadState_Get();
  tThreadData* thread = find_thread_data(&gSelf.threads, tstate);
  bool waits = thread && thread->pending_exception && get_thread_state_tracing(tstate) == 0;
  return waits ? raise_pending_exception(thread) : 0;
}

// --- the thread

// Runs `work` with the interpreter lock, unless the interpreter ends: a thread that waits then never comes back.
template <typename Work>
static void with_gil(tIdleThreadData* data, Work work) {
  py.PyThread_acquire_lock(data->acquiring_gil_lock, WAIT_LOCK);  // an earlier idle thread may be ending
  lock(data);
  bool may_wait = !data->exiting && !py._Py_IsFinalizing();
  unlock(data);
  if (!may_wait) {
    py.PyThread_release_lock(data->acquiring_gil_lock);
    return log_without_python("Failure in acquire_gil_on_idle_thread\n");
  }
  PyGILState_STATE state = py.PyGILState_Ensure();
  py.PyThread_release_lock(data->acquiring_gil_lock);
  work();
  remove_thread_data(&gSelf.threads, py.PyThreadState_Get());  // it is none of the program's threads
  py.PyGILState_Release(state);
}

// One look at whether an idle call is wanted. The main thread is asked first; when it doesn't answer for two periods
// and the program has other threads that may wait for something, the call is made from here.
static void idle_thread_cycle(tIdleThreadData* data) {
  if (!gSelf.tracing || gSelf.idling || gSelf.mutex_thread_id != kNobody || gSelf.idle_period_ticks == 0) return;
  uint64_t now = get_ticks();
  if (data->pending_call_scheduled) {
    if (gSelf.threads.numEntries >= 2 && now > data->pending_call_ticks + 2 * gSelf.idle_period_ticks)
      with_gil(data, check_and_call_dbgserver_idle_callback);
    return;
  }
  lock(data);
  bool scheduled =
      !data->exiting && !data->pending_call_scheduled && py.Py_AddPendingCall(pending_call_callback, nullptr) == 0;
  if (scheduled) {
    data->pending_call_scheduled = 1;
    data->pending_call_ticks = now;
  }
  unlock(data);
  if (!scheduled) return;
  log_without_python("Scheduled pending call\nAcquiring and releasing GIL\n");
  with_gil(data, [] {});  // makes the thread that runs look up
}

constexpr int kNap = 100000;  // microseconds

static long long wake_interval() {  // in microseconds
  constexpr long long kWithoutPeriod = 1000000;
  if (gSelf.idle_period_ticks == 0) return kWithoutPeriod;
  double seconds = double(gSelf.idle_period_ticks) / double(get_ticks_per_second());
  auto interval = (long long)(seconds * 1e6 / 10);
  return interval < kNap ? kNap : interval;
}

// Sleeps until the next look; false when the thread is to end. To wait for the lock would, with many builds of the
// interpreter, go by the wall clock, which somebody may set back.
static bool sleep_until_next_look(tIdleThreadSingleData* single) {
  for (long long left = wake_interval(); left > 0; left -= kNap) {
    usleep(kNap);
    if (py.PyThread_acquire_lock(single->stop_lock, NOWAIT_LOCK)) return false;
  }
  return true;
}

static void idle_thread_func(void* argument) {
  auto* single = static_cast<tIdleThreadSingleData*>(argument);
  tIdleThreadData* data = &gSelf.idle_thread;
  // Up to 3.11 a child that is forked while a thread state is made hangs. So the thread keeps one.
  bool keeps_state = !PythonAtLeast(3, 12);
  if (keeps_state) py.PyThreadState_New(py.PyInterpreterState_Main());
  py.PyThread_release_lock(data->acquiring_gil_lock);
  log_without_python("entering idle_thread_func())\n");
  while (sleep_until_next_look(single)) idle_thread_cycle(data);
  if (keeps_state) with_gil(data, [] { py.PyGILState_Release(PyGILState_LOCKED); });  // the next release deletes it
  py.PyThread_release_lock(single->stop_lock);
  py.PyThread_free_lock(single->stop_lock);
  free(single);
  log_without_python("leaving idle_thread_func())\n");
}

// Starts the thread and waits until it has its state. Meanwhile others may run, and stop it or start the next.
static bool start_thread(tIdleThreadData* data, tIdleThreadSingleData* single) {
  constexpr long long kPatience = 20000;
  PyThread_type_lock lock = data->acquiring_gil_lock;
  acquire_thread_mutex(lock, WAIT_LOCK);
  bool started = py.PyThread_start_new_thread(idle_thread_func, single) != ~0ul;
  // Nobody can fork meanwhile, but where tracemalloc traces what is allocated, that needs the interpreter lock.
  if (started && py.PyThread_acquire_lock_timed(lock, kPatience, 0) != 1) acquire_thread_mutex(lock, WAIT_LOCK);
  py.PyThread_release_lock(lock);
  return started;
}

int start_idle_thread(tIdleThreadData* data) {
  if (!data->use_idle_thread || data->single) return 0;
  if (data->unavailable || !is_in_own_process(data)) return -1;
  auto* single = static_cast<tIdleThreadSingleData*>(malloc(sizeof(tIdleThreadSingleData)));
  if (!single) return -1;
  single->stop_lock = allocate_thread_mutex();
  if (single->stop_lock) {
    py.PyThread_acquire_lock(single->stop_lock, WAIT_LOCK);
    data->single = single;
    if (start_thread(data, single)) return 0;
    if (data->single == single) data->single = nullptr;
    py.PyThread_release_lock(single->stop_lock);
    py.PyThread_free_lock(single->stop_lock);
  }
  free(single);
  return -1;
}

// The thread ends after its nap, or when it has finished what it is doing.
static void tell_thread_to_stop(tIdleThreadData* data) {
  if (!data->single) return;
  PyThread_type_lock stop_lock = data->single->stop_lock;
  data->single = nullptr;
  py.PyThread_release_lock(stop_lock);
}

int stop_idle_thread(tIdleThreadData* data) {
  if (!data->use_idle_thread) return 0;
  if (!is_in_own_process(data)) return -1;
  tell_thread_to_stop(data);
  return 0;
}

int tracer_set_use_idle_thread(int flag) {
  tIdleThreadData* data = &gSelf.idle_thread;
  int16_t wanted = flag != 0 && PythonAtLeast(3, 7) && !data->unavailable;
  if (data->use_idle_thread == wanted || (flag && !wanted)) return 0;
  int result = 0;
  if (wanted) {
    data->use_idle_thread = 1;
    if (gSelf.tracing) result = start_idle_thread(data);
  } else {
    result = stop_idle_thread(data);
    data->use_idle_thread = 0;
  }
  if (result != 0) {
    DPRINTF(kLogCore, "tracer_set_use_idle_thread() failed\n");
  } else if (gSelf.tracing) {
    schedule_f_trace_update();  // frames without f_trace take line events only when there is no idle thread
  }
  return result;
}

// --- the end of the interpreter

static void begin_exit(tIdleThreadData* data) {
  lock(data);
  data->exiting = 1;
  unlock(data);
  tell_thread_to_stop(data);
}

void idle_thread_atexit_func() {
  tIdleThreadData* data = &gSelf.idle_thread;
  if (!data->lock || !is_in_own_process(data)) return;
  begin_exit(data);
  if (!data->use_idle_thread) return;
  // A thread that waits for the interpreter lock would be caught in the dying interpreter: it may have it once more.
  constexpr long long kPatience = 100000;
  PyThreadState* tstate = py.PyEval_SaveThread();
  bool done = py.PyThread_acquire_lock_timed(data->acquiring_gil_lock, kPatience, 0) == 1;
  py.PyEval_RestoreThread(tstate);
  if (done) py.PyThread_release_lock(data->acquiring_gil_lock);
}

static void low_level_py_at_exit_func() {
  tIdleThreadData* data = &gSelf.idle_thread;
  if (is_in_own_process(data)) begin_exit(data);
}

static bool make_locks(tIdleThreadData* data) {
  data->lock = allocate_thread_mutex();
  data->acquiring_gil_lock = allocate_thread_mutex();
  return data->lock && data->acquiring_gil_lock;
}

void init_idle_thread_data(tIdleThreadData* data) {
  *data = {};
  data->pid = py.cached_pid;
  if (make_locks(data) && py.Py_AtExit(low_level_py_at_exit_func) == 0) return;
  DPRINTF(kLogCore, "Unable to set PyAtExit function\n");
  data->unavailable = 1;
}

int update_idle_thread_maybe_after_fork(tIdleThreadData* data) {
  if (is_in_own_process(data)) return 0;
  data->pid = py.cached_pid;
  data->single = nullptr;  // the parent's thread doesn't exist here, and may have held the locks
  data->pending_call_scheduled = 0;
  if (data->unavailable) return 0;
  if (!make_locks(data)) {
    data->unavailable = 1;
    return 0;
  }
  return gSelf.tracing ? start_idle_thread(data) : 0;
}
