#include "thread_names.h"

#include <string.h>

#include "frame_names.h"

static bool is_named(PyFrameObject* frame, const char* a, const char* b) {
  Owned name(frame && is_frame(frame) ? get_frame_code_name(frame) : nullptr);
  const char* text = name && name != py.Py_None ? _pystring_to_c_string(name) : nullptr;
  return text && (strcmp(text, a) == 0 || strcmp(text, b) == 0);
}

static bool is_in_threading_module(PyFrameObject* frame) {
  constexpr char kModule[] = "threading.py";
  const char* path = tracer_get_full_path(&gSelf.code_objects, frame);
  size_t length = path ? strlen(path) : 0, tail = sizeof(kModule) - 1;
  return length >= tail && strcmp(path + length - tail, kModule) == 0;
}

// The function's name, with its class's when a class of the module defines it.
static Owned get_thread_name(PyFrameObject* frame) {
  Owned code(get_frame_code(frame)), globals(get_frame_globals(frame));
  Owned name(code ? get_code_name(code) : nullptr);
  Owned cls(name && globals ? GetContainingClass(code, globals) : nullptr);
  Owned cls_name(cls ? GetPyClassName(cls) : nullptr);
  Owned qualified;
  if (cls_name && cls_name != py.Py_None) {
    qualified = Owned(py.major_version == 2
                          ? py.PyString_FromFormat("%s.%s", py.PyString_AsString(cls_name), py.PyString_AsString(name))
                          : py.PyUnicode_FromFormat("%S.%S", cls_name.get(), name.get()));
  }
  if (py.PyErr_Occurred()) {
    DPRINTF(kLogInternalFailures, "Failure in __get_thread_name\n");
    DLOGEXCEPTION();
    py.PyErr_Clear();
  }
  return qualified ? Owned(qualified.release()) : Owned(name.release());
}

static Owned find_thread_name(PyFrameObject* frame, PyFrameObject* caller) {
  Owned callers_caller(caller ? get_frame_back(caller) : nullptr);
  if (is_named(caller, "run", "run") && is_named(callers_caller, "_bootstrap_inner", "__bootstrap_inner"))
    return get_thread_name(is_in_threading_module(caller) ? frame : caller);

  // No thread of the threading module. Its outermost function gives the name, once the stack is deep enough to tell
  // that the debugger has not just called something.
  constexpr int kDeepEnough = 5;
  int depth = 1;
  Owned outermost = Owned::Share(frame);
  for (Owned f = Owned::Share(caller); f; f = Owned(get_frame_back(f))) {
    if (!is_frame(f) || is_internal_frame(f)) continue;
    ++depth;
    outermost = Owned::Share(f);
  }
  if (depth < kDeepEnough || is_named(outermost, "_bootstrap", "__bootstrap")) return Owned();
  return Owned(get_frame_code_name(outermost));
}

bool has_settled_name(tThreadData* thread, PyFrameObject* frame) {
  return thread->thread_name || (thread->unnamed_caller && Owned(get_frame_back(frame)) == thread->unnamed_caller);
}

void name_thread_after_call(tThreadData* thread, PyFrameObject* frame) {
  if (has_settled_name(thread, frame) || is_internal_frame(frame)) return;
  Owned caller(get_frame_back(frame));
  Owned name = find_thread_name(frame, caller);
  if (name) {
    DPRINTF(kLogCore, "SET THREAD NAME %s\n", dprint_check_pystr(name));
    ReplaceRef(thread->thread_name, name);
  } else {
    thread->unnamed_caller = caller;
  }
}
