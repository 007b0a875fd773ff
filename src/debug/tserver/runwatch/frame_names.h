// The file that a frame's code came from, under the name by which the debug server knows it.
#pragma once

#include "code_entries.h"

const char* tracer_get_full_path(tCOPathnameTable* table, PyFrameObject* frame);  // "<cframe>" for what is no frame
const char* resolve_full_path_for_frame(tCOPathnameTable* table, PyFrameObject* frame, bool register_all);
const char* resolve_module_full_path(tCOPathnameTable* table, PyObject* globals, PyObject* co_filename,
                                     PyCodeObject* code, bool register_all);
const char* tracer_get_relative_path(PyObject* globals, PyObject* co_filename);

// Whether two files have the same name, be it in other folders and for one of them compiled. Code whose file's name
// isn't its module's only runs in the module's names, as a notebook's cells do.
bool may_be_same_source(const char* a, const char* b);
