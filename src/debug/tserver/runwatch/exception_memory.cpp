// Exceptions seen in a frame that they may yet leave: when the frame is left the interpreter no longer tells which one
// it was. An exception that the program has finished with is let go at the next event, so that its objects live no
// longer than they would untraced. One that the program keeps is let go when the frame has caught it and meets another:
// in a cycle it could never be collected.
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

static tCodeObjectEntry* entry_of(PyFrameObject* frame) {
  return LookupCodeObjectEntry(&gSelf.code_objects, Owned(get_frame_code(frame)), true);
}

// Python 2 may not have made an exception object yet, but its traceback exists.
static PyObject* kept_alive_in(PyObject* info) { return py.PyTuple_GetItem(info, py.major_version > 2 ? 1 : 2); }

static Owned handled_exception() {  // None for none, null when that can't be told
  PyObject* function = py.PySys_GetObject("exc_info");
  Owned info(function ? py.PyObject_CallObject(function, nullptr) : nullptr);
  return info ? Owned::Share(kept_alive_in(info)) : Owned();
}

// Whatever came after the exception that the frame handles now. What came before it was being handled then, and may yet
// leave the frame, without an event. Python 2 doesn't tell what a `finally` handles.
static void forget_caught_exceptions(tExcData* data, PyFrameObject* frame) {
  if (py.major_version == 2 || !has_frame_exc_info(data, frame)) return;
  SavedError saved;
  Owned handled = handled_exception();
  auto is_handled = [&](tFrameException* e) { return e->frame == frame && e->kept_alive == handled; };
  tFrameException* found = data->frame_exc_info;
  while (found && !is_handled(found)) found = found->next;
  if (!found && handled != py.Py_None) return;  // a caller's, or what `except*` took out of a group
  bool reached = false;
  drop_all(data, [&](tFrameException* e) {
    reached |= is_handled(e);
    return !reached && e->frame == frame;
  });
}

int set_frame_exc_info(tExcData* data, PyFrameObject* frame, PyObject* info, bool reported) {
  DPRINTF(kLogExceptions, "entering set_frame_exc_info for frame %s\n", get_dprintf_frame_str1(frame));
  PyObject* kept_alive = kept_alive_in(info);
  forget_caught_exceptions(data, frame);
  drop_all(data, [&](tFrameException* e) { return e->frame == frame && e->kept_alive == kept_alive; });
  auto* e = static_cast<tFrameException*>(malloc(sizeof(tFrameException)));
  if (!e) return -1;
  if (tCodeObjectEntry* entry = entry_of(frame)) entry->may_be_left_by = true;
  *e = {data->frame_exc_info, NewRef(frame), NewRef(info), kept_alive, reported};
  data->frame_exc_info = e;
  return 0;
}

// Python 2 keeps the exception that was handled last until the function ends.
static bool was_handled(const tFrameException* e) {
  return py.major_version == 2 && handled_exception() == e->kept_alive;
}

// A thousand greenlets may each keep one: the more there are, the less often they are looked through.
static void drop_finished(tExcData* data) {
  unsigned seen = 0;
  drop_all(data, [&](tFrameException* e) {
    ++seen;
    return RefCount(e->kept_alive) == 1;
  });
  data->events_to_pass = seen / 8;
}

PyObject* find_frame_exc_info(tExcData* data, PyFrameObject* frame, bool* reported) {
  drop_finished(data);
  tFrameException* found = nullptr;
  for (tFrameException* e = data->frame_exc_info; e; e = e->next) {
    if (e->frame == frame && (!found || was_handled(found))) found = e;
  }
  if (!found) return nullptr;
  *reported = found->reported;
  return found->info;
}

bool has_frame_exc_info(const tExcData* data, PyFrameObject* frame) {
  const tCodeObjectEntry* entry = entry_of(frame);
  if (!entry || !entry->may_be_left_by) return false;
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
  if (data->events_to_pass == 0) return drop_finished(data);
  --data->events_to_pass;
}

void init_exc_data(tExcData* data) { *data = {}; }

void reset_exc_data(tExcData* data) {
  drop_all(data, [](tFrameException*) { return true; });
}
