#include "greenlets.h"

#include "frame_tracing.h"

static Owned greenlet_module() {
  SavedError saved;
  return Owned(get_imported_module("greenlet"));
}

bool runs_greenlet(tThreadData* thread) {
  if (!thread->tracing || thread->bot_frame == py.Py_None || !greenlet_module()) return false;
  Owned frame(get_thread_state_frame(py.PyThreadState_Get()));
  while (frame && frame != thread->bot_frame) frame = Owned(get_frame_back(frame));
  return !frame;
}

// Only the garbage collector knows all greenlets. Among five million objects they take 0.3 seconds to find.
void update_f_trace_in_greenlets(tThreadData* thread) {
  Owned module = greenlet_module();
  if (!module) return;
  ThreadInUse in_use(thread);
  SavedError saved;
  RecursionRoom room(kRoomForCalls);
  Owned type(py.PyObject_GetAttrString(module, "greenlet")), gc_name(c_string_to_pystring("gc"));
  Owned gc(do_one_arg_call(gSelf.default_import, gc_name));
  Owned objects(gc ? py.PyObject_CallMethod(gc, "get_objects", nullptr) : nullptr);
  for (Py_ssize_t i = 0, n = objects ? py.PyList_Size(objects) : 0; i < n; ++i) {
    PyObject* o = py.PyList_GetItem(objects, i);
    if (IsInstance(o, reinterpret_cast<PyTypeObject*>(type.get())))
      update_all_f_trace_in_stack(Owned(py.PyObject_GetAttrString(o, "gr_frame")), thread);
  }
}
