// Whether the debugger stops at an exception, and what it remembers of one on its way up the stack.
#pragma once

#include "code_entries.h"
#include "threads.h"

enum {  // exception_mode; 0 is handled as kStopWhenUnhandled
  kStopAlways = 1,
  kStopWhenUnhandled = 2,
  kStopWhenPrinted = 4,
  kStopWhenPrinted2 = 5,
};

// Locations whose exceptions are not reported, by line.
using tExcFilters = CU_HashTable;

struct tFrameException;

struct tExcData {
  tFrameException* frame_exc_info;  // exceptions that may yet leave the frame they were seen in
  unsigned events_to_pass;          // before the next look for those that the program has finished with
  PyObject* catch_infos;            // code name -> list of catch infos
  unsigned generation;              // of the catch infos
};

void init_exc_data(tExcData* data);
void reset_exc_data(tExcData* data);

// Catch infos: the server's description of code that catches exceptions and prints them.
int set_catch_info_list(tExcData* data, PyObject* list);
bool may_have_catch_info(tExcData* data, PyFrameObject* frame);  // soon told of nearly all frames
int frame_prints_exc(tExcData* data, PyFrameObject* frame);
int parent_frame_prints_exc(tExcData* data, PyFrameObject* frame);

// Exceptions remembered for the frame they were seen in.
int set_frame_exc_info(tExcData* data, PyFrameObject* frame, PyObject* info, bool reported);
PyObject* find_frame_exc_info(tExcData* data, PyFrameObject* frame, bool* reported);  // borrowed
bool has_frame_exc_info(const tExcData* data, PyFrameObject* frame);
void forget_frame_exc_info(tExcData* data, PyFrameObject* frame);
void forget_finished_exceptions(tExcData* data);

void tracer_init_exception_filters(tExcFilters* filters);
void tracer_clear_exception_filters(tExcFilters* filters);
bool tracer_add_exc_filter(tExcFilters* filters, tFileOpsData* file_ops, const char* file, PyObject* line);
void tracer_del_exc_filter(tExcFilters* filters, const char* file, PyObject* line);
bool tracer_exc_filtered(tExcFilters* filters, tFileOpsData* file_ops, const char* file, PyObject* line);

bool stops_when_printed();  // by exception_mode
bool stop_at_exception_no_filters(tThreadData* thread, PyFrameObject* frame, PyObject* type);
bool frame_handles_exception(tThreadData* thread, PyFrameObject* frame);
bool exception_may_leave_unreported(tThreadData* thread, PyFrameObject* frame, PyObject* type);
bool ignored_top_level_exception(PyFrameObject* frame);
bool ends_iteration(PyObject* type);
int do_exception_callback_if_not_filtered(tDispatchCtx* ctx, PyObject* info, bool* reported);
