// What the files of the interpreter binding share among themselves.
#pragma once

#include "dprintf.h"
#include "xpy_c_api.h"

extern tDPData gDP;  // the binding's own log target

// The binding's log lines may be written while nothing of the interpreter can be called yet.
#define XPY_LOG(...)                                                                           \
  do {                                                                                         \
    if (gDP.core && valid_single_dp_native_file(gDP.core)) do_dp_no_py(gDP.core, __VA_ARGS__); \
  } while (0)

void Report(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard error

// Looking symbols up: GetPtr() reports a missing one, GetPtrNullOk() doesn't.
void* GetPtr(const char* dll_ptr, const char* name);
void* GetPtrNullOk(const char* dll_ptr, const char* name);
bool GetPtrVariableValue(const char* dll_ptr, const char* name, void** value);
void* GetUnicodeFunction(const char* dll_ptr, const char* name, const char* prefix, bool null_ok);

// The functions and objects, in the order in which they are needed. The early functions read the version, on which
// the rules of the others depend.
bool BindEarlyFunctions();
bool BindFunctions();
bool BindObjects();

// The leading fields of an interpreter structure, as the headers of a version declare them.
struct XPy_FieldWithSize {
  const char* name;
  Py_ssize_t size;
};

extern "C" XPY_EXPORT Py_ssize_t FindFieldOffsetMissingOk(const char* name, const XPy_FieldWithSize* layout);
Py_ssize_t FindFieldOffset(const char* name, const XPy_FieldWithSize* layout);

extern const XPy_FieldWithSize* const py3_module_def_layout;

void FindObjectOffsets(bool free_threaded);
void FindTypeObjectOffsets();
void FindFrameOffsets();
bool FindThreadStateOffsets();  // false: no layout for this version
void FindInterpreterStateOffsets();
