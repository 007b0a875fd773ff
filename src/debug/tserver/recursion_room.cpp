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

RecursionRoom::RecursionRoom(int frames) : frames_(frames) {
  int limit = current_limit();
  if (limit > INT_MAX - frames) frames_ = 0;
  era_ = sEra;
  if (frames_) change_limit(limit, frames_);
}

RecursionRoom::~RecursionRoom() {
  int limit = current_limit();
  if (frames_ && era_ == sEra) change_limit(limit, -frames_);
}
