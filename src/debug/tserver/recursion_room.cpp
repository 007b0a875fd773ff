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

// From 3.11 on each thread counts for itself, and the interpreter's function for the limit writes to the states of all, also
// to one that is just being made, or deleted. Null in earlier versions.
static int* left_in_thread() {
  Py_ssize_t offset = py.tstate_offsets.recursion_remaining;
  return offset < 0 ? nullptr : &FieldAt<int>(py.PyThreadState_Get(), offset);
}

RecursionRoom::RecursionRoom(int frames) : frames_(frames) {
  int* left = left_in_thread();
  int limit = left ? *left : current_limit();
  if (limit > INT_MAX - frames) frames_ = 0;
  if (left) {
    *left += frames_;
    return;
  }
  era_ = sEra;
  if (frames_) change_limit(limit, frames_);
}

RecursionRoom::~RecursionRoom() {
  if (int* left = left_in_thread()) {
    *left -= frames_;
    return;
  }
  int limit = current_limit();
  if (frames_ && era_ == sEra) change_limit(limit, -frames_);
}
