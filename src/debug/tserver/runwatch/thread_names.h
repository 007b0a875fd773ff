// A thread is shown under the name of its main function, which is found out at one of its first calls.
#pragma once

#include "core.h"

void name_thread_after_call(tThreadData* thread, PyFrameObject* frame);
bool has_settled_name(tThreadData* thread, PyFrameObject* frame);  // a call of this frame can't name the thread
