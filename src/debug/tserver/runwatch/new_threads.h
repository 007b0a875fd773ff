// How the tracer gets into threads and out of them again.
#pragma once

#include "core.h"

// Sets a thread up that runs without the tracer; false when the server's policy is to leave it alone.
bool trace_untraced_thread(PyThreadState* tstate);

void install_tracer_in_all_threads();
void remove_tracer_from_all_threads();
void remove_tracer_from_thread(PyThreadState* tstate);  // the calling one

// Up to 3.11 a hook in the interpreter's frame evaluation catches the first frame of threads that started meanwhile.
void update_eval_frame();

// Put around new threads by the server.
PyObject* _tracer_bootstrap_new_thread(PyObject* self, PyObject* args);
PyObject* _tracer_thread_exiting(PyObject* self, PyObject* args);
