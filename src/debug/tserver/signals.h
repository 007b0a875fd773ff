#pragma once

#include "xpy_types.h"

// Whether the pending exception comes from a signal and not from the code that was called. Python runs the handlers of
// signals wherever its main thread is, also in what the debugger calls; but what they raise is meant for the program,
// as is a Ctrl-C. Its traceback begins with the handler then.
bool is_raised_by_signal();
