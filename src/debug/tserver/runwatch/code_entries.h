// What the tracer remembers of each code object: the full pathname of its file, and whether a breakpoint lies in it.
// The entry is kept in the code object itself where that can hold it (3.7 to 3.13), else in a table that finds it by
// the code object's identity: code objects with the same text compare equal, whatever file they come from.
#pragma once

#include "dbgcommon.h"
#include "fileops.h"

struct tCodeObjectEntry {
  const char* pathname;     // registered full pathname
  const char* pseudo_name;  // stands in for it where the code comes from no file
  int8_t resolved;          // the code's own file name was looked at: 1, or 2 with canonical pathnames in use
  int8_t any_bps;           // whether a breakpoint line lies in it; -1: not known
  bool is_known_function;   // a call of it was handled, and it neither loads a module nor sets a frame's f_trace
  bool may_be_left_by;      // an exception that is remembered for a frame of it
  unsigned generation;      // of the breakpoints when any_bps was found
  unsigned undescribed_in;  // the generation of catch infos that was found to have none of its name
  // Sub-languages (their hooks live as long as the process): whose implementation is entered with this code, whose key
  // frame runs it, and whether it lies in the implementation of impl_hook.
  PyObject *marker_of, *key_frame_of, *impl_hook;
  bool in_impl;

  // In the table.
  PyCodeObject* code;
  tCodeObjectEntry* next;
  PyObject* weakref;  // tells of the code object's death
};

constexpr int kCodeChainBits = 14;

struct tCOPathnameTable {
  tFileOpsData* file_ops;
  unsigned generation;  // changes whenever a breakpoint line comes or goes
  tCodeObjectEntry* chains[1 << kCodeChainBits];
};

void InitCOPathnameTable(tCOPathnameTable* table, tFileOpsData* file_ops);
tCodeObjectEntry* LookupCodeObjectEntry(tCOPathnameTable* table, PyCodeObject* code, bool create);
void keep_entries_in_table();  // from now on: each interpreter numbers the slots of its code objects anew

int RegisterCOPathname(tCOPathnameTable* table, PyCodeObject* code, const char* pathname, bool overwrite);
const char* LookupCOPathname(tCOPathnameTable* table, PyCodeObject* code);
int RegisterMatchingCodeValues(tCOPathnameTable* table, const char* pathname, PyObject* globals, bool overwrite);

// Whether a breakpoint line lies in a code object: 1, 0, or -1 when that must be found out (again).
int GetAnyBpsInCodeObject(tCOPathnameTable* table, PyCodeObject* code);
int SetAnyBpsInCodeObject(tCOPathnameTable* table, PyCodeObject* code, int value);
void ClearAnyBpsInAllCodeObjects(tCOPathnameTable* table);

PyObject* GetContainingClass(PyCodeObject* code, PyObject* globals);  // None when no module-level class defines it
PyObject* GetPyClassName(PyObject* o);
