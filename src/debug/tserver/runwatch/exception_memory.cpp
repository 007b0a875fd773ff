// Exceptions seen in a frame that they may yet leave: when the frame is left the interpreter no longer tells which one
// it was. An exception that the program has finished with is let go at the next event, so that its objects live no
// longer than they would untraced.
#include <stdlib.h>

#include "core.h"

struct tFrameException {
  tFrameException* next;
  PyObject* frame;
  PyObject* info;        // (type, value, traceback)
  PyObject* kept_alive;  // by the exception's being raised or handled; borrowed from info
  bool reported;
};

static void drop(tFrameException** link) {
  tFrameException* e = *link;
  *link = e->next;
  DecRef(e->info);
  DecRef(e->frame);
  free(e);
}

// Drops what `unwanted` says. Dropping runs code that may change the list, so the search starts anew after each.
template <typename Unwanted>
static void drop_all(tExcData* data, Unwanted unwanted) {
  for (tFrameException** link = &data->frame_exc_info; *link;) {
    if (unwanted(*link)) {
      drop(link);
      link = &data->frame_exc_info;
    } else {
      link = &(*link)->next;
    }
  }
}

int set_frame_exc_info(tExcData* data, PyFrameObject* frame, PyObject* info, bool reported) {
  DPRINTF(kLogExceptions, "entering set_frame_exc_info for frame %s\n", get_dprintf_frame_str1(frame));
  bool can_tell_finished = py.pyobject_offsets.refcnt >= 0;
  // Python 2 may not have made an exception object yet, but its traceback exists.
  PyObject* kept_alive = py.PyTuple_GetItem(info, py.major_version > 2 ? 1 : 2);
  drop_all(data, [&](tFrameException* e) {
    return e->frame == frame && (!can_tell_finished || e->kept_alive == kept_alive);
  });
  auto* e = static_cast<tFrameException*>(malloc(sizeof(tFrameException)));
  if (!e) return -1;
  *e = {data->frame_exc_info, NewRef(frame), NewRef(info), kept_alive, reported};
  data->frame_exc_info = e;
  return 0;
}

// Python 2 keeps the exception that was handled last until the function ends.
static bool was_handled(const tFrameException* e) {
  if (py.major_version > 2) return false;
  PyObject* function = py.PySys_GetObject("exc_info");
  Owned handled(function ? py.PyObject_CallObject(function, nullptr) : nullptr);
  return handled && py.PyTuple_GetItem(handled, 2) == e->kept_alive;
}

PyObject* find_frame_exc_info(tExcData* data, PyFrameObject* frame, bool* reported) {
  forget_finished_exceptions(data);
  tFrameException* found = nullptr;
  for (tFrameException* e = data->frame_exc_info; e; e = e->next) {
    if (e->frame == frame && (!found || was_handled(found))) found = e;
  }
  if (!found) return nullptr;
  *reported = found->reported;
  return found->info;
}

bool has_frame_exc_info(const tExcData* data, PyFrameObject* frame) {
  const tFrameException* e = data->frame_exc_info;
  while (e && e->frame != frame) e = e->next;
  return e != nullptr;
}

void forget_frame_exc_info(tExcData* data, PyFrameObject* frame) {
  if (!data->frame_exc_info) return;
  DPRINTF(kLogExceptions, "entering forget_frame_exc_info for frame %s\n", get_dprintf_frame_str1(frame));
  SavedError saved;
  drop_all(data, [&](tFrameException* e) { return e->frame == frame; });
}

void forget_finished_exceptions(tExcData* data) {
  drop_all(data, [](tFrameException* e) { return PyRefCount(e->kept_alive) == 1; });
}

void init_exc_data(tExcData* data) { *data = {}; }

void reset_exc_data(tExcData* data) {
  drop_all(data, [](tFrameException*) { return true; });
}
