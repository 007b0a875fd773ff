// The native thread that has the server's idle callback made while the program blocks and produces no events.
#pragma once

#include "xpy_c_api.h"

struct tIdleThreadSingleData;

struct tIdleThreadData {
  int16_t use_idle_thread;
  int16_t unavailable;  // no lock or no exit handler: never started
  int16_t exiting;      // the interpreter has begun to end
  int16_t pending_call_scheduled;
  uint64_t pending_call_ticks;
  pid_t pid;                              // the process whose threads may touch the locks
  tIdleThreadSingleData* single;          // of the running thread, which frees it
  PyThread_type_lock lock;                // for this record. Who holds it never waits for the interpreter lock
  PyThread_type_lock acquiring_gil_lock;  // held by the idle thread while it does
};

void init_idle_thread_data(tIdleThreadData* data);
int start_idle_thread(tIdleThreadData* data);  // 0, or -1
int stop_idle_thread(tIdleThreadData* data);
int tracer_set_use_idle_thread(int flag);
void idle_thread_atexit_func();
int update_idle_thread_maybe_after_fork(tIdleThreadData* data);
