#include "threads.h"

#include <errno.h>
#include <sched.h>
#include <stdlib.h>
#include <string.h>

#include "core.h"

// --- locks

PyThread_type_lock allocate_thread_mutex() { return py.PyThread_allocate_lock(); }

// The interpreter has begun to end: only one thread still runs Python code.
static bool is_finalizing() {
  static auto* thread = static_cast<void**>(lookup_python_function("_Py_Finalizing"));  // how 3.2 to 3.6 tell it
  return py._Py_IsFinalizing() || (thread && *thread);
}

int acquire_thread_mutex(PyThread_type_lock lock, int wait) {
  if (!lock) return 1;
  int saved_errno = errno;
  int acquired = py.PyThread_acquire_lock(lock, NOWAIT_LOCK);
  if (!acquired && wait && !is_finalizing()) {  // else who holds the lock never lets it go
    PyThreadState* tstate = py.PyEval_SaveThread();
    acquired = py.PyThread_acquire_lock(lock, WAIT_LOCK);
    py.PyEval_RestoreThread(tstate);
  }
  errno = saved_errno;
  return acquired;
}

void release_thread_mutex(PyThread_type_lock lock) {
  if (!lock) return;
  int saved_errno = errno;
  py.PyThread_release_lock(lock);
  errno = saved_errno;
}

// --- records

// Most look-ups are for the thread that was looked up last.
static tThreadData* sLastFound;

// Gives every field its first value. What the record held is dropped last: that may run the program's code.
static void reset_thread_data(tThreadData* thread) {
  set_pending_exception(thread, nullptr);
  set_f_trace_update_needed(thread, 0);
  PyObject* held[] = {thread->thread_name, thread->bot_frame,          thread->stop_frame,       thread->return_frame,
                      thread->curr_frame,  thread->sub_language_frame, thread->sub_language_hook};
  thread->tracing = 0;
  thread->should_debug = -1;
  thread->thread_name = thread->stop_frame = thread->sub_language_frame = thread->sub_language_hook = nullptr;
  thread->bot_frame = NewNone();
  thread->return_frame = NewNone();
  thread->curr_frame = NewNone();
  thread->stop_lineno_first = thread->stop_lineno_last = -1;
  thread->stop_if_stop_frame_left = thread->exiting_on_exception = thread->ignoring_exception = 0;
  thread->unnamed_caller = nullptr;
  for (PyObject* o : held) XDecRef(o);
}

// Tells a thread from one that ended: idents, as the addresses of thread states, are used again. Before 3.9, 0 for others
// than the calling thread.
static uint64_t number_of(PyThreadState* tstate) {
  if (PythonAtLeast(3, 9)) return py.PyThreadState_GetID(tstate);
  static uint64_t last;
  [[gnu::tls_model("initial-exec")]] static thread_local uint64_t own;
  if (tstate != py.PyThreadState_Get()) return 0;
  return own ? own : own = ++last;
}

static tThreadData* new_thread_data(PyThreadState* tstate) {
  auto* thread = static_cast<tThreadData*>(calloc(1, sizeof(tThreadData)));
  if (!thread) return nullptr;
  thread->tstate = tstate;
  thread->number = number_of(tstate);
  thread->thread_id = get_thread_state_thread_id(tstate);
  reset_thread_data(thread);
  return thread;
}

void reinit_thread_data_for_tstate(tThreadData* thread, PyThreadState* tstate) {
  ThreadInUse in_use(thread);
  int should_debug = thread->should_debug;
  reset_thread_data(thread);
  thread->thread_id = get_thread_state_thread_id(tstate);
  thread->should_debug = should_debug;
}

static void free_thread_data(tThreadData* thread) {
  reset_thread_data(thread);
  DecRef(thread->bot_frame);
  DecRef(thread->return_frame);
  DecRef(thread->curr_frame);
  free(thread);
}

ThreadInUse::~ThreadInUse() {
  if (--thread_->users == 0 && thread_->removed_from_table) free_thread_data(thread_);
}

// --- the table

void init_thread_table(tThreadTable* table) {
  sLastFound = nullptr;
  CU_InitHashTable(table, sizeof(PyThreadState*));
}

static void remove(CU_HashEntry* entry) {
  auto* thread = static_cast<tThreadData*>(entry->value);
  CU_DeleteHashEntry(entry);
  if (sLastFound == thread) sLastFound = nullptr;
  ++thread->users;
  thread->removed_from_table = 1;
  if (--thread->users == 0) free_thread_data(thread);  // else by its last user
}

void clear_thread_table(tThreadTable* table) {
  CU_HashSearch search;
  while (CU_HashEntry* entry = CU_FirstHashEntry(table, &search)) remove(entry);
  CU_DeleteHashTable(table);
  init_thread_table(table);
}

tThreadData* find_thread_data(tThreadTable* table, PyThreadState* tstate) {
  if (sLastFound && sLastFound->tstate == tstate) return sLastFound;
  CU_HashEntry* entry = table->findProc(table, &tstate);
  return entry ? sLastFound = static_cast<tThreadData*>(entry->value) : nullptr;
}

// Who holds the debug-server mutex is told by the thread's ident, and that must be this thread's: a record may be left
// from a thread that ended, or be made before its thread ran.
static tThreadData* with_own_ident(tThreadData* thread, PyThreadState* tstate) {
  if (!thread) return nullptr;
  thread->thread_id = get_thread_state_thread_id(tstate);
  if (!thread->number) thread->number = number_of(tstate);
  return thread;
}

bool is_left_by_ended_thread(const tThreadData* thread) {
  uint64_t number = number_of(thread->tstate);
  return number && thread->number && thread->number != number;
}

void forget_ended_thread(tThreadData* thread) {
  if (!is_left_by_ended_thread(thread)) return;
  thread->number = number_of(thread->tstate);
  thread->tracing = 0;
  thread->should_debug = -1;
}

tThreadData* find_current_thread_data(tThreadTable* table) {
  PyThreadState* tstate = py.PyThreadState_Get();
  return with_own_ident(find_thread_data(table, tstate), tstate);
}

void remove_thread_data(tThreadTable* table, PyThreadState* tstate) {
  if (CU_HashEntry* entry = table->findProc(table, &tstate)) remove(entry);
}

void forget_threads_lost_in_fork(tThreadTable* table, PyThreadState* survivor) {
  sLastFound = nullptr;
  CU_HashSearch search;
  for (auto* entry = CU_FirstHashEntry(table, &search); entry; entry = CU_NextHashEntry(&search)) {
    auto* thread = static_cast<tThreadData*>(entry->value);
    // Between calls of a program that embeds several interpreters, its thread has a state in each.
    bool is_own = thread->thread_id == get_thread_state_thread_id(survivor) && thread->bot_frame == py.Py_None;
    if (thread->tstate == survivor || is_own) continue;
    set_pending_exception(thread, nullptr);
    set_f_trace_update_needed(thread, 0);
    CU_DeleteHashEntry(entry);
  }
}

tThreadData* get_other_thread_data(tThreadTable* table, PyThreadState* tstate) {
  if (tThreadData* thread = find_thread_data(table, tstate)) return thread;
  tThreadData* thread = new_thread_data(tstate);
  int is_new;
  CU_HashEntry* entry = thread ? table->createProc(table, &tstate, &is_new) : nullptr;
  if (!entry) {
    if (thread) free_thread_data(thread);
    py.PyErr_SetString(py.PyExc_MemoryError, "Out of memory");
    return nullptr;
  }
  entry->value = thread;
  return thread;
}

tThreadData* get_current_thread_data(tThreadTable* table) {
  PyThreadState* tstate = py.PyThreadState_Get();
  return with_own_ident(get_other_thread_data(table, tstate), tstate);
}

PyObject* id_for_tstate_ptr(PyThreadState* tstate) { return py.PyLong_FromVoidPtr(tstate); }

PyThreadState* tstate_ptr_for_id(PyObject* id) {
  auto* tstate = static_cast<PyThreadState*>(py.PyLong_AsVoidPtr(id));
  if (!py.PyErr_Occurred()) return tstate;
  py.PyErr_Clear();
  return nullptr;
}

// --- thread states

PyThreadState* newest_thread_state(PyInterpreterState* interp) {
  PyThreadState* newest = py.PyInterpreterState_ThreadHead(interp);
  // A thread of C code makes its state before it has the GIL, and 2.7 and 3.11 fill it in only once it is in the list.
  // Meanwhile it holds the lock that this call waits for, and which finds no such thread.
  if (py.major_version == 2 || py.minor_version == 11) py.PyThreadState_SetAsyncExc(~0ul, nullptr);
  return newest;
}

// The lock of the lists of thread states, from 3.13 on. Who has the GIL can mostly do without it, since threads end with that.
// But a subinterpreter that imports an extension module borrows a thread state of the main interpreter, and deletes it when it
// has already given that one's GIL back.
class ThreadListLock {
 public:
  ThreadListLock() : mutex_(Find()) {
    constexpr uint8_t kLocked = 1;  // the other bit says that somebody waits
    // Who holds it waits for nobody. PyMutex_Lock would give the GIL away, and wait for that with the lock in hand.
    while (mutex_ && __atomic_fetch_or(mutex_, kLocked, __ATOMIC_ACQUIRE) & kLocked) sched_yield();
  }
  ~ThreadListLock() {
    if (mutex_) py.PyMutex_Unlock(reinterpret_cast<PyMutex*>(mutex_));
  }
  ThreadListLock(const ThreadListLock&) = delete;
  ThreadListLock& operator=(const ThreadListLock&) = delete;

 private:
  // The runtime begins with a table for debuggers, which tells where the list of interpreters is. The lock is before it.
  static uint8_t* Find() {
    struct Table {
      char cookie[8];
      uint64_t version, free_threaded, size, finalizing, interpreters_head;
    };
    static auto* table = PythonAtLeast(3, 13) ? static_cast<Table*>(lookup_python_function("_PyRuntime")) : nullptr;
    if (!table || memcmp(table->cookie, "xdebugpy", sizeof table->cookie) != 0) return nullptr;
    return reinterpret_cast<uint8_t*>(table) + table->interpreters_head - sizeof(void*);
  }

  uint8_t* mutex_;
};

// Whether all that it held is dropped. That took the interpreter's GIL, but to be deleted it may need only another one's.
static bool may_end_at_any_moment(PyThreadState* tstate) { return HasFlag(tstate, kCleared); }

ThreadStates::ThreadStates() : interp_(borrow_thread_state_interp(py.PyThreadState_Get())) {
  int capacity = 0;
  ThreadListLock lock;
  PyThreadState* newest = newest_thread_state(interp_);
  for (auto* t = newest; t; t = py.PyThreadState_Next(t)) ++capacity;
  states_ = static_cast<PyThreadState**>(malloc(sizeof(PyThreadState*) * capacity));
  if (!states_) return;
  for (auto* t = newest; t; t = py.PyThreadState_Next(t)) {
    if (!may_end_at_any_moment(t)) states_[count_++] = t;
  }
  has_all_ = count_ == capacity;
}

ThreadStates::~ThreadStates() { free(states_); }

bool ThreadStates::IsAlive(PyThreadState* tstate) const {
  ThreadListLock lock;
  for (auto* t = newest_thread_state(interp_); t; t = py.PyThreadState_Next(t)) {
    if (t == tstate) return !may_end_at_any_moment(t);
  }
  return false;
}

PyThreadState* ThreadStates::Next() {
  while (next_ < count_) {
    PyThreadState* tstate = states_[next_++];
    if (IsAlive(tstate)) return tstate;
  }
  return nullptr;
}
