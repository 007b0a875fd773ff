// The replacement of the builtin __import__, through which breakpoints reach modules as they are loaded, and the record
// of what was loaded.
#pragma once

#include "core.h"

int install_import_hook(PyObject* module, PyObject* default_import);  // 0, or -1 with an error
PyObject* _tracer_import_hook(PyObject* self, PyObject* args, PyObject* kwargs);
void call_import_cb(PyObject* module);

int tracer_top_level_call(PyFrameObject* frame);  // a module's code begins to run; 0, or -1 with an error
