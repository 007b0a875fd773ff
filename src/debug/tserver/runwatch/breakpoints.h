// Breakpoints, and the answer whether execution must stop at a line. The server names a breakpoint's file as the IDE
// does; it becomes effective once a loaded module turned out to be that file.
#pragma once

#include "code_entries.h"
#include "threads.h"

struct tDispatchCtx;

struct tBreakpoint {
  unsigned id;
  const char* user_filename;    // as the server gave it
  const char* pathname;         // the same, absolute: the program may go to another folder
  char* checksum;               // of the file's contents, may be empty
  const char* module_filename;  // the loaded file that it names; null until there is one
  int lineno;
  int16_t enabled;
  int16_t temporary;  // deleted after its first stop
  const char* cond;   // null: none; kept as names are, so that it may be changed while a thread evaluates it
  int ignore_count;
  unsigned hit_count;
  bool deleted;  // waits on the changed list to be reported
  bool on_changed_list;
  tBreakpoint* next_on_line;
  tBreakpoint* next_changed;
};

struct tBPOpsData {
  CU_HashTable line_table;  // line -> its breakpoints in all files, newest first
  tBreakpoint* changed_head;
  unsigned next_id;
  // Texts of module file names that were resolved lately, by address. Should another name have come to lie there, its
  // breakpoints are resolved when its code runs.
  const char* known_texts[64];
  CU_HashTable filename_table;  // every name met -> the name of the loaded module file that it stands for
  tCOPathnameTable* co_table;
  unsigned registered_module_count;
  int use_checksums;
};

void tracer_init_bp_ops_data(tBPOpsData* bp, tCOPathnameTable* co_table, int use_checksums);
void tracer_clear_bp_ops_data(tBPOpsData* bp, tCOPathnameTable* co_table);

int tracer_set_break(tBPOpsData* bp, const char* file, const char* checksum, int line, int enabled, int temporary,
                     PyObject* cond, int ignore_count);  // the id, -1 when out of memory
void tracer_clear_breaks(tBPOpsData* bp, const char* file, int line);
int tracer_enable_breaks(tBPOpsData* bp, const char* file, int line, int enabled);
int tracer_ignore_breaks(tBPOpsData* bp, const char* file, int line, int count);
int tracer_set_breaks_cond(tBPOpsData* bp, const char* file, int line, PyObject* cond);
void tracer_clear_all_breaks(tBPOpsData* bp);
PyObject* tracer_get_breaks(tBPOpsData* bp, const char* file, int line);
PyObject* tracer_get_file_breaks(tBPOpsData* bp, const char* file);
PyObject* tracer_get_changed_bps_lists(tBPOpsData* bp);

// Files (breakpoint_files.cpp).
void tracer_resolve_bp_filenames(tBPOpsData* bp, const char* module_filename);
void tracer_xfer_module_bps(tBPOpsData* bp, PyObject* module);
const char* find_loaded_module(tBPOpsData* bp, const char* name, const char* checksum);
bool checksum_matches(tBPOpsData* bp, const char* pathname, const char* checksum);

// Stops (breakpoint_stops.cpp). The first two may be asked without the debug-server mutex. The third evaluates
// conditions, counts hits and deletes what was temporary.
int tracer_maybe_break_here_without_mutex(tBPOpsData* bp, tThreadData* thread, PyFrameObject* frame);
int tracer_any_bps(tBPOpsData* bp, PyFrameObject* frame);
int decide_stop_for_breakpoints(tBPOpsData* bp, int event, tDispatchCtx* ctx, bool count_hits);

// For those that walk the line table. Ids fall along a line's chain, so the walk can go on after code ran that changed
// the chain, as that of the log's file may; a breakpoint must be found again then.
tBreakpoint* breaks_on_line(tBPOpsData* bp, int line);
tBreakpoint* next_break(tBPOpsData* bp, int line, unsigned below);
tBreakpoint* find_break(tBPOpsData* bp, int line, unsigned id);  // null: it was cleared
void unlink_from_line(tBPOpsData* bp, tBreakpoint* b);
void note_changed(tBPOpsData* bp, tBreakpoint* b);
