// Greenlets: stacks that take turns on a thread and share its record.
#pragma once

#include "core.h"

bool runs_greenlet(tThreadData* thread);  // the calling one

// Whether an exception that leaves this frame goes on in another greenlet, where Python code waits that may catch it. A
// greenlet that has a parent itself is taken for a hub, as gevent and eventlet have: it prints what it catches.
bool raises_in_other_greenlet(PyFrameObject* frame);

// Where the greenlet waits that the calling thread began in; null when that one runs.
Owned frame_of_first_greenlet();

// One that waits is on no thread's stack, and goes on without a call event. So its frames must be told of breakpoints.
void prepare_greenlets_for_events();  // as the tracing begins or ends
void update_f_trace_in_greenlets(tThreadData* thread);
