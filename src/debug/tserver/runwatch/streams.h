// Small services around the debugged program's streams and buffers.
#pragma once

#include <stdio.h>

#include "xpy_c_api.h"

extern "C" {
XPY_EXPORT int GetFileBufferCount(FILE* stream);     // bytes read from the file and not handed out yet
XPY_EXPORT int* CreateFDArray(PyObject* file_list);  // the caller frees it; null with an error
}

int buffer_count_of_file_object(PyObject* file);  // -1 when it can't be told
PyObject* copy_into_buffer(PyObject* args);
