#include "greenlets.h"

#include <initializer_list>

#include "frame_tracing.h"

static Owned greenlet_module() {
  SavedError saved;
  return Owned(get_imported_module("greenlet"));
}

static Owned attribute(PyObject* o, const char* name) {
  Owned value(o ? py.PyObject_GetAttrString(o, name) : nullptr);
  if (!value) py.PyErr_Clear();
  return value == py.Py_None ? Owned() : Owned(value.release());
}

// The one in which a thread began has no parent.
static Owned parent_of(PyObject* greenlet) { return attribute(greenlet, "parent"); }

// Any module may have that name, or stand in for the real one, and run code of its own when it is asked.
template <typename Answer>
static Answer ask_running_greenlet(Answer (*ask)(PyObject* running)) {
  Owned module = greenlet_module();
  if (!module) return Answer();
  SavedError saved;
  TracingSuspended suspended(py.PyThreadState_Get());
  Owned type = attribute(module, "greenlet");
  Owned running(type ? py.PyObject_CallMethod(module, "getcurrent", nullptr) : nullptr);
  return IsInstance(running, reinterpret_cast<PyTypeObject*>(type.get())) ? ask(running) : Answer();
}

bool runs_greenlet(tThreadData* thread) {
  return thread->tracing && ask_running_greenlet<bool>([](PyObject* running) { return bool(parent_of(running)); });
}

bool raises_in_other_greenlet(PyFrameObject* frame) {
  if (!is_outermost_frame(frame)) return false;
  return ask_running_greenlet<bool>([](PyObject* running) {
    Owned next = parent_of(running);
    while (next && py.PyObject_IsTrue(next) == 0) next = parent_of(next);  // it has ended, or never began
    return attribute(next, "gr_frame") && !parent_of(next);
  });
}

Owned frame_of_first_greenlet() {
  return ask_running_greenlet<Owned>([](PyObject* running) {
    Owned first = Owned::Share(running);
    while (Owned parent = parent_of(first)) first = Owned(parent.release());
    return attribute(first, "gr_frame");
  });
}

// Only the garbage collector knows all greenlets. Among five million objects they take 0.3 seconds to find.
static Owned waiting_frames() {
  Owned module = greenlet_module(), frames(py.PyList_New(0));
  if (!module) return frames;
  RecursionRoom room(kRoomForCalls);
  TracingSuspended suspended(py.PyThreadState_Get());
  Owned type = attribute(module, "greenlet"), gc_name(c_string_to_pystring("gc"));
  if (!type) return frames;  // None in place of the module forbids its import
  Owned gc(do_one_arg_call(gSelf.default_import, gc_name));
  Owned objects(gc ? py.PyObject_CallMethod(gc, "get_objects", nullptr) : nullptr);
  for (Py_ssize_t i = 0, n = objects ? py.PyList_Size(objects) : 0; i < n; ++i) {
    PyObject* o = py.PyList_GetItem(objects, i);
    if (!IsInstance(o, reinterpret_cast<PyTypeObject*>(type.get()))) continue;
    for (Owned frame = attribute(o, "gr_frame"); is_frame(frame); frame = Owned(get_frame_back(frame)))
      py.PyList_Append(frames, frame);
  }
  return frames;
}

// From 3.12 on code tells of events once the interpreter has prepared it: as a frame of it starts and, for those on the
// stacks of threads, as the tracing begins or ends. Other code it prepares when events of a further kind come and go.
void prepare_greenlets_for_events() {
  constexpr int kUnassignedTool = 4, kCalls = 1 << 4;
  if (!PythonAtLeast(3, 12)) return;
  SavedError saved;
  // In 3.12 f_trace_opcodes would have all code tell of its opcodes from then on.
  PyObject* monitoring = PythonAtLeast(3, 13) ? nullptr : py.PySys_GetObject("monitoring");
  if (monitoring && !Owned(py.PyObject_CallMethod(monitoring, "use_tool_id", "is", kUnassignedTool, "runwatch")))
    return;
  Owned frames = waiting_frames();
  for (bool on : {true, false}) {  // each changes a function's code but once, however many frames it has
    for (Py_ssize_t i = 0, n = py.PyList_Size(frames); i < n; ++i) {
      PyObject* frame = py.PyList_GetItem(frames, i);
      if (monitoring) {
        Owned code(get_frame_code(frame));
        int events = on ? kCalls : 0;
        Owned(py.PyObject_CallMethod(monitoring, "set_local_events", "iOi", kUnassignedTool, code.get(), events));
      } else {
        switch_frame_trace(frame, on);
        py.PyObject_SetAttrString(frame, "f_trace_opcodes", on ? py.Py_True : py.Py_False);
      }
    }
  }
  if (monitoring) Owned(py.PyObject_CallMethod(monitoring, "free_tool_id", "i", kUnassignedTool));
}

void update_f_trace_in_greenlets(tThreadData* thread) {
  gSelf.greenlets_outdated = false;
  ThreadInUse in_use(thread);
  SavedError saved;
  Owned frames = waiting_frames();
  bool is_ours = is_traced_by_us(thread->tstate);
  for (Py_ssize_t i = 0, n = py.PyList_Size(frames); i < n; ++i)
    update_f_trace(py.PyList_GetItem(frames, i), thread, is_ours);
}
