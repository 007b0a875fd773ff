#include "sub_language.h"

#include <string.h>

#include "dispatch.h"
#include "frame_names.h"

// A non-empty list from one of the hook's methods, else null.
static Owned list_from_hook(PyObject* hook, const char* method) {
  RecursionRoom room(kRoomForCalls);
  Owned list(py.PyObject_CallMethod(hook, method, nullptr));
  if (!list) drop_error(kLogInternalFailures, "Failure in sub-language hook\n");
  return IsInstance(list, py.PyList_Type_ptr) && py.PyList_Size(list) > 0 ? Owned(list.release()) : Owned();
}

static tCodeObjectEntry* entry_of(PyCodeObject* code) { return LookupCodeObjectEntry(&gSelf.code_objects, code, true); }

// Notes in each listed code object whose it is.
static bool mark_all(PyObject* codes, PyObject* tCodeObjectEntry::*mark, PyObject* hook) {
  for (Py_ssize_t i = 0; i < py.PyList_Size(codes); ++i) {
    PyObject* code = py.PyList_GetItem(codes, i);
    tCodeObjectEntry* entry = IsInstance(code, py.PyCode_Type_ptr) ? entry_of(code) : nullptr;
    if (!entry) return false;
    entry->*mark = hook;
  }
  return true;
}

int register_sub_language_hook(PyObject* hook) {
  if (!gSelf.pending_sub_language_hooks) gSelf.pending_sub_language_hooks = py.PyList_New(0);
  if (!gSelf.sub_language_module_paths) gSelf.sub_language_module_paths = py.PyDict_New();
  if (!gSelf.pending_sub_language_hooks || !gSelf.sub_language_module_paths) return -1;
  if (py.PyList_Append(gSelf.pending_sub_language_hooks, hook) != 0) return -1;
  gSelf.sub_language_enabled = 1;
  return 0;
}

static bool activate(PyObject* hook) {
  Owned markers = list_from_hook(hook, "_GetMarkerFrames");
  Owned paths = markers ? list_from_hook(hook, "_GetModulePaths") : Owned();
  if (!paths) return false;
  if (py.PyDict_SetItem(gSelf.sub_language_module_paths, hook, paths) != 0) {
    drop_error(kLogInternalFailures, "Failure in sub-language hook\n");
    return false;
  }
  if (!mark_all(markers, &tCodeObjectEntry::marker_of, hook) || !tracer_load_sub_language_frames(hook)) return false;
  IncRef(hook);  // the code objects refer to it for good, also when an equal one is the key of the dictionary
  return true;
}

void activate_sub_language_hooks(tDispatchCtx* ctx) {
  if (!gSelf.pending_sub_language_hooks || !dispatch_ctx_acquire_mutex(ctx, kNowhere)) return;
  Owned pending(gSelf.pending_sub_language_hooks);  // those that must wait go on a new list
  gSelf.pending_sub_language_hooks = nullptr;
  for (Py_ssize_t i = 0; i < py.PyList_Size(pending); ++i) {
    PyObject* hook = py.PyList_GetItem(pending, i);
    if (!activate(hook) && register_sub_language_hook(hook) != 0) py.PyErr_Clear();
  }
}

void note_sub_language_entered(tThreadData* thread, PyFrameObject* frame) {
  if (!gSelf.sub_language_enabled || thread->sub_language_frame) return;
  Owned code(get_frame_code(frame));
  tCodeObjectEntry* entry = entry_of(code);
  if (!entry || !entry->marker_of) return;
  ReplaceRef(thread->sub_language_frame, frame);
  ReplaceRef(thread->sub_language_hook, entry->marker_of);
}

void note_sub_language_left(tThreadData* thread, PyFrameObject* frame) {
  if (thread->sub_language_frame != frame) return;
  ClearRef(thread->sub_language_frame);
  ClearRef(thread->sub_language_hook);
}

int tracer_load_sub_language_frames(PyObject* hook) {
  SavedError saved;
  Owned frames = list_from_hook(hook, "_GetSubLanguageFrames");
  return frames && mark_all(frames, &tCodeObjectEntry::key_frame_of, hook);
}

// --- what a hook says of a frame

bool hook_stops_here(PyObject* hook, PyFrameObject* frame, int event, int step_kind) {
  RecursionRoom room(kRoomForCalls);
  Owned answer(py.PyObject_CallMethod(hook, "_StopHere", "Oii", frame, event, step_kind));
  int truth = answer ? py.PyObject_IsTrue(answer) : -1;
  if (truth >= 0) return truth;
  drop_error(kLogCore, "Exception from _StopHere in __tracer_sub_language_get_frame_category\n");
  return false;
}

Owned translate_frame(PyObject* hook, PyFrameObject* frame, int for_exception) {
  RecursionRoom room(kRoomForCalls);
  Owned answer(py.PyObject_CallMethod(hook, "_TranslateFrame", "Oi", frame, for_exception));
  if (answer) return answer;
  drop_error(kLogCore, "Exception from _TranslateFrame in __tracer_sub_language_get_frame_category\n");
  return answer;
}

// Of a frame, or of the code of one that has ended.
static PyObject* key_frame_hook(PyObject* o) {
  Owned code = is_frame(o) ? Owned(get_frame_code(o)) : Owned::Share(o);
  tCodeObjectEntry* entry = IsInstance(code, py.PyCode_Type_ptr) ? entry_of(code) : nullptr;
  return entry ? entry->key_frame_of : nullptr;
}

static int step_kind(tThreadData* thread) {
  if (!thread->stop_frame) return -1;
  if (thread->return_frame != py.Py_None) return 2;
  if (thread->stop_frame == py.Py_None) return 0;
  return key_frame_hook(thread->stop_frame) ? 1 : -1;
}

int decide_stop_for_sub_language(tDispatchCtx* ctx, int event) {
  tThreadData* thread = ctx->thread;
  if (!gSelf.tracing || !thread->sub_language_hook) return 0;
  PyObject* hook = key_frame_hook(ctx->frame);
  if (!hook || !dispatch_ctx_acquire_mutex(ctx)) return 0;
  if (hook_stops_here(hook, ctx->frame, event, step_kind(thread))) return 1;
  ctx->breakpoints_tested = true;
  return decide_stop_for_breakpoints(&gSelf.breakpoints, event, ctx, true);
}

int tracer_sub_language_get_frame_category(tThreadData* thread, PyFrameObject* frame) {
  if (!thread || !thread->sub_language_hook) return kOrdinaryFrame;
  if (key_frame_hook(frame)) return kKeyFrame;
  return tracer_sub_language_in_impl(thread, frame) ? kHiddenFrame : kOrdinaryFrame;
}

int tracer_sub_language_in_impl(tThreadData* thread, PyFrameObject* frame) {
  PyObject* hook = thread->sub_language_hook;
  if (!hook || !is_frame(frame)) return 0;
  Owned code(get_frame_code(frame));
  tCodeObjectEntry* entry = entry_of(code);
  if (!entry || !entry->pathname) return 0;
  if (entry->impl_hook == hook) return entry->in_impl;

  // The first prefix that fits decides.
  PyObject* paths = py.PyDict_GetItem(gSelf.sub_language_module_paths, hook);
  bool inside = false;
  for (Py_ssize_t i = 0; paths && i < py.PyList_Size(paths); ++i) {
    PyObject* pair = py.PyList_GetItem(paths, i);
    Owned prefix(py.PySequence_GetItem(pair, 0)), flag(py.PySequence_GetItem(pair, 1));
    const char* text = prefix ? _pystring_to_c_string(prefix) : nullptr;
    if (text && strncmp(entry->pathname, text, strlen(text)) != 0) continue;
    inside = text && flag && int_value(flag) != 0;
    break;
  }
  if (py.PyErr_Occurred()) {
    drop_error(kLogInternalFailures, "__tracer_sub_language_get_frame_category failed\n");
    return 0;
  }
  entry->impl_hook = hook;
  entry->in_impl = inside;
  return inside;
}
