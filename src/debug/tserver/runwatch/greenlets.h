// Greenlets: stacks that take turns on a thread and share its record.
#pragma once

#include "core.h"

bool runs_greenlet(tThreadData* thread);  // the calling one

// One that waits is on no thread's stack, and goes on without a call event. So its frames must be told of breakpoints.
void update_f_trace_in_greenlets(tThreadData* thread);
