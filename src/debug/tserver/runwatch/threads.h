// What the tracer knows of each Python thread it has seen, found by the interpreter's thread state.
#pragma once

#include "dbgcommon.h"
#include "watchcorehash.h"

struct tThreadData {
  int tracing;  // the tracer is installed in the thread's frames
  PyThreadState* tstate;
  unsigned long thread_id;  // the interpreter's ident of the thread
  uint64_t number;          // tells it from others that had the same thread state and ident; 0: not known yet
  int should_debug;         // cached answer of the server's thread policy; -1: not asked yet

  PyObject* thread_name;         // of its main function; null until it is known
  PyObject* bot_frame;           // outermost traced frame, or None
  // In place of a frame that has ended, these two hold its code: the step goes on, and hooks are told of what kind it is.
  // A step out of a frame that C code called has no frame to stop in. So stop_frame is its code until it ends, and then
  // None: Python may go on anywhere.
  PyObject* stop_frame;          // null: not stepping; None: stop at the next event; a frame: stop in it
  PyObject* return_frame;        // stop when this frame returns
  PyObject* curr_frame;          // where the thread stands while it talks to the server
  PyObject* sub_language_frame;  // in which the thread entered the active sub-language's implementation
  PyObject* sub_language_hook;
  PyObject* pending_exception;  // raised at the thread's next event

  int stop_lineno_first, stop_lineno_last;  // lines not to stop at while stepping in stop_frame; -1: none
  int stop_if_stop_frame_left;
  int exiting_on_exception;
  int ignoring_exception;  // the exception on its way is one that start-up machinery catches
  int f_trace_update_needed;
  int interrupted;  // a signal raised the pending_exception: it comes at the end of the event that runs

  // A caller whose callees lie too near the stack's end to name the thread. Only its address is used.
  const void* unnamed_caller;

  int users;  // running calls that hold this record
  int removed_from_table;
};

using tThreadTable = CU_HashTable;

// Interpreter thread locks. Waiting releases the interpreter lock; `errno` is as before.
PyThread_type_lock allocate_thread_mutex();
int acquire_thread_mutex(PyThread_type_lock lock, int wait);
void release_thread_mutex(PyThread_type_lock lock);

void init_thread_table(tThreadTable* table);
void clear_thread_table(tThreadTable* table);
tThreadData* find_thread_data(tThreadTable* table, PyThreadState* tstate);
tThreadData* find_current_thread_data(tThreadTable* table);  // of the calling thread
void remove_thread_data(tThreadTable* table, PyThreadState* tstate);

// The records of threads that a forked child doesn't have. They are left to leak: their frames may lie in memory that
// went with the threads.
void forget_threads_lost_in_fork(tThreadTable* table, PyThreadState* survivor);

// The record is made when missing; null with an error when that fails.
tThreadData* get_current_thread_data(tThreadTable* table);
tThreadData* get_other_thread_data(tThreadTable* table, PyThreadState* tstate);
bool is_left_by_ended_thread(const tThreadData* thread);  // whose address another one has now
void forget_ended_thread(tThreadData* thread);            // when that is the calling one
void reinit_thread_data_for_tstate(tThreadData* thread, PyThreadState* tstate);

// Thread states are named to Python by their address.
PyObject* id_for_tstate_ptr(PyThreadState* tstate);
PyThreadState* tstate_ptr_for_id(PyObject* id);  // null without an error for anything that is no id

// Keeps a record while code runs that may let other threads run: each of them may drop all records.
class ThreadInUse {
 public:
  explicit ThreadInUse(tThreadData* thread) : thread_(thread) { ++thread_->users; }
  ~ThreadInUse();
  ThreadInUse(const ThreadInUse&) = delete;
  ThreadInUse& operator=(const ThreadInUse&) = delete;

 private:
  tThreadData* thread_;
};

// The head of an interpreter's list of thread states, all of which can be read. From 3.13 on that takes the list's lock, so
// ThreadStates alone does.
PyThreadState* newest_thread_state(PyInterpreterState* interp);

// All thread states of the interpreter, as they were when this was made, but for those that may end at any moment.
class ThreadStates {
 public:
  ThreadStates();
  ~ThreadStates();
  ThreadStates(const ThreadStates&) = delete;
  ThreadStates& operator=(const ThreadStates&) = delete;

  // The next one that is still alive, null at the end: code may run while they are being visited, and threads end.
  PyThreadState* Next();

  // All of them, for who lets no code run meanwhile.
  PyThreadState** begin() const { return states_; }
  PyThreadState** end() const { return states_ + count_; }

  bool HasAll() const { return has_all_; }  // none was about to end

 private:
  bool IsAlive(PyThreadState* tstate) const;

  PyInterpreterState* interp_;
  PyThreadState** states_ = nullptr;
  int count_ = 0, next_ = 0;
  bool has_all_ = true;
};
