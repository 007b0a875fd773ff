#include <stdlib.h>
#include <string.h>

#include "dispatch.h"
#include "frame_names.h"
#include "greenlets.h"
#include "names.h"
#include "sub_language.h"

// --- ignored locations

struct tExcFilter {
  const char* filename;
  tExcFilter* next;
};

// The key of a location: its line, or the sum of a pair of lines.
static int line_key(PyObject* line) {
  if (!IsInstance(line, py.PyTuple_Type_ptr)) return int(int_value(line));
  int key = 0;
  for (int i = 0; i < 2; ++i) {
    PyObject* part = py.PyTuple_GetItem(line, i);
    if (part) key += int(int_value(part));
  }
  return key;
}

void tracer_init_exception_filters(tExcFilters* filters) { CU_InitHashTable(filters, sizeof(int)); }

void tracer_clear_exception_filters(tExcFilters* filters) {
  CU_HashSearch search;
  for (auto* e = CU_FirstHashEntry(filters, &search); e; e = CU_NextHashEntry(&search)) {
    for (auto* filter = static_cast<tExcFilter*>(e->value); filter;) {
      tExcFilter* next = filter->next;
      free(filter);
      filter = next;
    }
  }
  CU_DeleteHashTable(filters);
  tracer_init_exception_filters(filters);
}

static bool is_filtered(tExcFilters* filters, tFileOpsData* file_ops, const char* file, int key) {
  CU_HashEntry* entry = filters->findProc(filters, &key);
  for (auto* f = entry ? static_cast<tExcFilter*>(entry->value) : nullptr; f; f = f->next) {
    if (samefile(file_ops, f->filename, file)) return true;
  }
  return false;
}

bool tracer_exc_filtered(tExcFilters* filters, tFileOpsData* file_ops, const char* file, PyObject* line) {
  return is_filtered(filters, file_ops, file, line_key(line));
}

bool tracer_add_exc_filter(tExcFilters* filters, tFileOpsData* file_ops, const char* file, PyObject* line) {
  int key = line_key(line);
  if (is_filtered(filters, file_ops, file, key)) return true;
  auto* filter = static_cast<tExcFilter*>(malloc(sizeof(tExcFilter)));
  int is_new;
  CU_HashEntry* entry = filter ? filters->createProc(filters, &key, &is_new) : nullptr;
  if (!entry) {
    free(filter);
    return false;
  }
  *filter = {intern_name(file), static_cast<tExcFilter*>(entry->value)};
  entry->value = filter;
  return true;
}

void tracer_del_exc_filter(tExcFilters* filters, const char* file, PyObject* line) {
  int key = line_key(line);
  CU_HashEntry* entry = filters->findProc(filters, &key);
  if (!entry) return;
  auto* head = static_cast<tExcFilter*>(entry->value);
  for (tExcFilter** link = &head; *link; link = &(*link)->next) {
    if (strcmp((*link)->filename, file) != 0) continue;
    tExcFilter* removed = *link;
    *link = removed->next;
    free(removed);
    break;
  }
  entry->value = head;
  if (!head) CU_DeleteHashEntry(entry);
}

// Whether the nearest frame with a real file stands at an ignored location.
static bool is_filtered_by_nearest_file(PyFrameObject* innermost) {
  if (gSelf.exception_filters.numEntries == 0) return false;
  for (Owned frame = Owned::Share(innermost); is_frame(frame); frame = Owned(get_frame_back(frame))) {
    const char* file = tracer_get_full_path(&gSelf.code_objects, frame);
    if (!file || !*file || is_bracketed_name(file)) continue;
    return is_filtered(&gSelf.exception_filters, gSelf.file_ops, file, get_frame_lineno(frame));
  }
  return false;
}

// The regular-expression parser of old standard libraries raises and catches exceptions at this line.
static bool is_line_of_regex_parser(const char* file, int line) {
  constexpr char kParser[] = "sre_parse.py";
  size_t length = file ? strlen(file) : 0, tail = sizeof(kParser) - 1;
  if (length < tail || strcmp(file + length - tail, kParser) != 0) return false;
  if (py.major_version == 2) return line == 139;
  return !PythonAtLeast(3, 2) && line == 134;
}

// --- rules

static bool matches(PyObject* type, PyObject* types) { return types && py.PyErr_GivenExceptionMatches(type, types); }

bool stops_when_printed() {
  return gSelf.exception_mode == kStopWhenPrinted || gSelf.exception_mode == kStopWhenPrinted2;
}

bool stop_at_exception_no_filters(tThreadData* thread, PyFrameObject* frame, PyObject* type) {
  DPRINTF(kLogExceptions, "entering stop_at_exception_no_filters()\n");
  if (thread->ignoring_exception) return false;
  if (gSelf.exception_mode == kStopAlways) return true;
  if (matches(type, gSelf.never_stop_excepts)) {
    DPRINTF(kLogExceptions, "  never stop\n");
    return false;
  }
  bool leaves = frame == thread->bot_frame && get_frame_iblock(frame) == 0;  // no try block can catch it any more
  if (leaves && !raises_in_other_greenlet(frame)) {
    DPRINTF(kLogExceptions, "  leaving bottom frame\n");
    thread->exiting_on_exception = 1;
    return true;
  }
  if (matches(type, gSelf.always_stop_excepts)) {
    DPRINTF(kLogExceptions, "  always stop\n");
    return true;
  }
  if (stops_when_printed() && frame_prints_exc(&gSelf.exceptions, frame)) {
    DPRINTF(kLogExceptions, "  frame prints\n");
    return true;
  }
  return false;
}

bool frame_handles_exception(tThreadData* thread, PyFrameObject* frame) {
  return frame == thread->bot_frame || (stops_when_printed() && parent_frame_prints_exc(&gSelf.exceptions, frame));
}

bool exception_may_leave_unreported(tThreadData* thread, PyFrameObject* frame, PyObject* type) {
  if (!frame_handles_exception(thread, frame)) return false;
  // With a block stack (before 3.11) the exception types that never stop are told apart at the event. Later versions
  // report them when the outermost frame is left.
  return stops_when_printed() || get_frame_iblock(frame) < 0 || !matches(type, gSelf.never_stop_excepts);
}

// Interpreter start-up raises and catches exceptions in frames of its own, known by the name of their function or file.
bool ignored_top_level_exception(PyFrameObject* frame) {
  DPRINTF(kLogExceptions, "entering ignored_top_level_exception()\n");
  Owned code(get_frame_code(frame));
  if (!code) return false;
  PyObject* texts[] = {borrow_code_name(code), borrow_code_filename(code)};
  for (PyObject* text : texts) {
    const char* name = text ? _pystring_to_c_string(text) : nullptr;
    if (!name) continue;
    if (strcmp(name, "execusercustomize") == 0 ||
        ((strcmp(name, "<frozen zipimport>") == 0 || strcmp(name, "path_hook_for_FileFinder") == 0) &&
         is_outermost_frame(frame))) {
      DPRINTF(kLogExceptions, "  NOT STOPPING - single frame with %s\n", name);
      return true;
    }
  }
  return false;
}

// --- reporting

static Owned innermost_frame(PyObject* traceback) {
  Owned last = Owned::Share(traceback);
  while (PyObject* next = borrow_traceback_next(last)) last = Owned::Share(next);
  return Owned(get_traceback_frame(last));
}

bool ends_iteration(PyObject* type) {
  return matches(type, py.PyExc_StopIteration) || matches(type, py.PyExc_StopAsyncIteration);
}

// Whether an exception event tells no more than that a loop ends. The same exception is one like any other when it
// leaves a frame, and in a frame that will print it. There a loop is told by the traceback, which has no entry of the
// loop's own frame; that of an `async for` can't be told.
static bool ends_loop(tDispatchCtx* ctx, PyObject* type, PyObject* traceback) {
  if (ctx->event == PyTrace_RETURN || ctx->thread->stop_if_stop_frame_left || !ends_iteration(type)) return false;
  if (!stops_when_printed() || !frame_prints_exc(&gSelf.exceptions, ctx->frame)) return true;
  if (!is_traceback(traceback) || borrow_traceback_frame(traceback) != ctx->frame) return true;
  return matches(type, py.PyExc_StopAsyncIteration) && code_flags(ctx->frame) & (kCoroutine | kAsyncGenerator);
}

int do_exception_callback_if_not_filtered(tDispatchCtx* ctx, PyObject* info, bool* reported) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  PyObject* traceback = py.PyTuple_GetItem(info, 2);
  if (!traceback) {
    py.PyErr_Clear();
    return 0;
  }
  Owned origin = is_traceback(traceback) ? innermost_frame(traceback) : Owned::Share(frame);
  if (!origin) return 0;

  const char* file;
  int category = tracer_sub_language_get_frame_category(thread, origin);
  if (category == kHiddenFrame) return 0;
  Owned translated;
  if (category == kKeyFrame) {
    SavedError saved;
    Owned hook = Owned::Share(thread->sub_language_hook);
    if (!hook_stops_here(hook, origin, -1, -1)) return 0;
    Owned location = translate_frame(hook, origin, 1);
    translated = Owned(location ? py.PySequence_GetItem(location, 0) : nullptr);
    Owned line(location ? py.PySequence_GetItem(location, 1) : nullptr);
    file = translated ? _pystring_to_c_string(translated) : nullptr;
    if (!file || !line) return 0;
    if (tracer_exc_filtered(&gSelf.exception_filters, gSelf.file_ops, file, line)) return 0;
  } else {
    if (ends_loop(ctx, py.PyTuple_GetItem(info, 0), traceback)) return 0;
    file = tracer_get_full_path(&gSelf.code_objects, origin);
  }
  if (is_filtered_by_nearest_file(frame) || is_line_of_regex_parser(file, get_frame_lineno(origin))) return 0;

  *reported = true;
  RecursionRoom room(kRoomForCalls);  // beside that of every call
  return call_for_stop(ctx, gSelf.exception_cb, info) ? 0 : -1;
}
