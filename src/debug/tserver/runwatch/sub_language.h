// Languages whose implementation runs as Python code: the debugger stops in their key frames and hides the others. The
// server gives a hook object for each.
#pragma once

#include "owned.h"
#include "threads.h"

enum { kOrdinaryFrame = -1, kHiddenFrame = 0, kKeyFrame = 1 };

struct tDispatchCtx;

int register_sub_language_hook(PyObject* hook);       // 0, or -1 with an error
void activate_sub_language_hooks(tDispatchCtx* ctx);  // those whose frames are known by now
void note_sub_language_entered(tThreadData* thread, PyFrameObject* frame);
void note_sub_language_left(tThreadData* thread, PyFrameObject* frame);
int tracer_load_sub_language_frames(PyObject* hook);

int decide_stop_for_sub_language(tDispatchCtx* ctx, int event);
int tracer_sub_language_get_frame_category(tThreadData* thread, PyFrameObject* frame);
int tracer_sub_language_in_impl(tThreadData* thread, PyFrameObject* frame);

// The hook's answers; a failure is logged, cleared and means no.
bool hook_stops_here(PyObject* hook, PyFrameObject* frame, int event, int step_kind);
Owned translate_frame(PyObject* hook, PyFrameObject* frame, int for_exception);  // (file name, line)
