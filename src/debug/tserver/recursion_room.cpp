#include "recursion_room.h"

#include <limits.h>

#include "xpy_c_api.h"

static int sTaken;     // by all threads
static int sLimit;     // as we set it last
static unsigned sEra;  // ends when the program sets a limit of its own: nothing of ours is in that

static int current_limit() {
  int limit = py.Py_GetRecursionLimit();
  if (sTaken && limit != sLimit) {
    sTaken = 0;
    ++sEra;
  }
  return limit;
}

static void change_limit(int limit, int by) {
  sTaken += by;
  sLimit = limit + by;
  py.Py_SetRecursionLimit(sLimit);
}

// 3.11 counts by thread, and its own function for the limit writes to the states of all, also to one that a thread of C
// code is just making. False in other versions.
static bool change_in_thread(int by) {
  if (py.tstate_offsets.recursion_remaining < 0) return false;
  FieldAt<int>(py.PyThreadState_Get(), py.tstate_offsets.recursion_remaining) += by;
  return true;
}

RecursionRoom::RecursionRoom(int frames) : frames_(frames) {
  if (change_in_thread(frames)) return;
  int limit = current_limit();
  if (limit > INT_MAX - frames) frames_ = 0;
  era_ = sEra;
  if (frames_) change_limit(limit, frames_);
}

RecursionRoom::~RecursionRoom() {
  if (change_in_thread(-frames_)) return;
  int limit = current_limit();
  if (frames_ && era_ == sEra) change_limit(limit, -frames_);
}
