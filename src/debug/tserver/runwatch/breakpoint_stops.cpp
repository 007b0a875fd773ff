// Whether execution stops for a breakpoint, and which code needs line events for one.
#include <string.h>

#include "breakpoints.h"
#include "core.h"
#include "dispatch.h"
#include "frame_names.h"
#include "sub_language.h"

// The loaded file that a frame's code belongs to. The file of any code that runs counts as loaded.
static const char* module_of_frame(tBPOpsData* bp, PyFrameObject* frame) {
  SavedError saved;
  const char* code_file = tracer_get_full_path(bp->co_table, frame);
  DPRINTF(kLogBreakpoints, "CODE FILE %s\n", dprint_check_str(code_file));
  if (!code_file) return nullptr;
  tracer_resolve_bp_filenames(bp, code_file);
  return find_loaded_module(bp, code_file, nullptr);
}

static bool any_bp_on_line(tBPOpsData* bp, int line, const char* module) {
  for (tBreakpoint* b = breaks_on_line(bp, line); b; b = b->next_on_line) {
    if (b->module_filename && b->module_filename == module) return true;
  }
  return false;
}

int tracer_maybe_break_here_without_mutex(tBPOpsData* bp, tThreadData* thread, PyFrameObject* frame) {
  if (thread->sub_language_hook) return 1;
  int line = get_frame_lineno(frame);
  if (!breaks_on_line(bp, line)) return 0;
  DPRINTF(kLogBreakpoints, "breakpoints found for line %d\n", line);
  return any_bp_on_line(bp, line, module_of_frame(bp, frame));
}

// --- the stop decision

namespace {

// Where a frame stands, as the user sees it: a key frame of a sub-language is at a line of that language's file.
struct Location {
  int line = 0;
  const char* module = nullptr;
  Owned translated;  // the sub-language's file name

  bool Matches(tBPOpsData* bp, const tBreakpoint* b) const {
    if (!translated) return b->module_filename && b->module_filename == module;
    const char* file = _pystring_to_c_string(translated);
    return file && (strcmp(b->user_filename, file) == 0 || checksum_matches(bp, file, b->checksum));
  }
};

enum Condition { kFalse, kTrue, kFails };

}  // namespace

// The hook may have the frame hidden: false then.
static bool translate_location(int event, PyObject* hook, PyFrameObject* frame, Location* location) {
  SavedError saved;
  if (!hook_stops_here(hook, frame, event, 1)) return false;
  Owned answer = translate_frame(hook, frame, 0);
  if (!answer) return false;
  location->translated = Owned(py.PySequence_GetItem(answer, 0));
  Owned line(py.PySequence_GetItem(answer, 1));
  if (!location->translated || !line) return false;
  location->line = int(int_value(line));
  return true;
}

static Condition evaluate(const char* text, tDispatchCtx* ctx, PyObject* hook) {
  if (!text) return kTrue;
  PyFrameObject* frame = ctx->frame;
  SavedError saved;
  RecursionRoom room(kRoomForCalls);
  Owned value;
  if (hook) {
    value = Owned(py.PyObject_CallMethod(hook, "_Eval", "sO", text, frame));
  } else {
    dispatch_ctx_release_mutex(ctx);  // the condition may want a lock whose holder waits for it
    py.PyFrame_FastToLocals(frame);
    Owned globals(get_frame_globals(frame)), locals(get_frame_locals(frame));
    if (globals && locals) value = Owned(py.PyRun_String(text, Py_eval_input, globals, locals));
  }
  int truth = value && !py.PyErr_Occurred() ? py.PyObject_IsTrue(value) : -1;
  if (truth >= 0) return truth ? kTrue : kFalse;
  return drop_error(kLogBreakpoints, "Exception in a breakpoint's condition\n") ? kFalse : kFails;
}

int decide_stop_for_breakpoints(tBPOpsData* bp, int event, tDispatchCtx* ctx, bool count_hits) {
  tThreadData* thread = ctx->thread;
  PyFrameObject* frame = ctx->frame;
  if (!is_frame(frame)) return 0;
  Location location;
  Owned hook;
  if (tracer_sub_language_get_frame_category(thread, frame) == kKeyFrame) {
    hook = Owned::Share(thread->sub_language_hook);
    if (!dispatch_ctx_acquire_mutex(ctx) || !translate_location(event, hook, frame, &location)) return 0;
  } else {
    location.line = get_frame_lineno(frame);
  }
  if (!breaks_on_line(bp, location.line)) return 0;
  DPRINTF(kLogBreakpoints, "Found bp table entry for lineno %d\n", location.line);
  if (!hook) location.module = module_of_frame(bp, frame);

  // Every breakpoint of the line is counted, also after one has decided to stop.
  bool stop = false;
  unsigned id = ~0u;
  while (tBreakpoint* b = next_break(bp, location.line, id)) {
    id = b->id;
    bool files_match = location.Matches(bp, b);
    DPRINTF(kLogBreakpoints, "files_match = %d\n", int(files_match));
    b = find_break(bp, location.line, id);
    if (!files_match || !b || !b->enabled) continue;
    Condition condition;
    const char* tested;
    do {  // the user may clear or change it while this thread waits for another one's stop to end
      tested = b->cond;
      condition = evaluate(tested, ctx, hook);
      if (condition != kFalse && !dispatch_ctx_acquire_mutex(ctx)) return 0;
      b = find_break(bp, location.line, id);
    } while (condition != kFalse && b && b->enabled && b->cond != tested);
    if (!b || !b->enabled) continue;
    if (count_hits) {
      ++b->hit_count;
      note_changed(bp, b);
    }
    if (condition == kFalse) continue;
    bool counts = count_hits && condition == kTrue;  // one that fails is seen by the user, and uses nothing up
    if (counts && b->ignore_count > 0) {
      --b->ignore_count;
      continue;
    }
    stop = true;
    if (counts && b->temporary) {
      b->deleted = true;  // stays on the changed list until it is reported
      unlink_from_line(bp, b);
    }
  }
  return stop;
}

// --- code with breakpoints

// Calls test(line) for the lines of a code object until it answers true. Returns 1 or 0, -1 with an error.
template <typename Test>
static int any_line_from_co_lines(PyCodeObject* code, Test test) {
  Owned lines(py.PyObject_CallMethod(code, "co_lines", nullptr));
  Owned iterator(lines ? py.PyObject_GetIter(lines) : nullptr);
  if (!iterator) return -1;
  while (Owned entry{py.PyIter_Next(iterator)}) {
    PyObject* line = py.PyTuple_GetItem(entry, 2);
    if (!line) return -1;
    if (line != py.Py_None && test(int(int_value(line)))) return 1;
  }
  return py.PyErr_Occurred() ? -1 : 0;
}

template <typename Test>
static int any_line_from_co_lnotab(PyCodeObject* code, Test test) {
  Owned table(py.PyObject_GetAttrString(code, "co_lnotab"));
  int line = int(get_code_firstlineno(code));
  if (!table || line < 0) return -1;
  if (test(line)) return 1;
  const char* increments = py.PyBytes_AsString(table);
  const bool with_sign = PythonAtLeast(3, 6);  // an expression's parts may lie before its own line
  for (Py_ssize_t i = 1, n = py.PyBytes_Size(table); i < n; i += 2) {
    line += with_sign ? int(int8_t(increments[i])) : int(uint8_t(increments[i]));
    if (test(line)) return 1;
  }
  return 0;
}

constexpr int kFileNotKnown = 2;  // the server can't be asked for it now

static int calculate_any_bps(tBPOpsData* bp, PyFrameObject* frame, PyCodeObject* code) {
  DPRINTF_REPR(kLogBreakpoints, "calculate_any_bps: co = ", code, "\n");
  if (bp->line_table.numEntries == 0) return 0;
  const char* module = module_of_frame(bp, frame);
  if (!module) return kFileNotKnown;
  bool file_has_breakpoints = false;
  CU_HashSearch search;
  for (auto* e = CU_FirstHashEntry(&bp->line_table, &search); e && !file_has_breakpoints; e = CU_NextHashEntry(&search))
    file_has_breakpoints = any_bp_on_line(bp, *reinterpret_cast<int*>(e->key()), module);
  if (!file_has_breakpoints) return 0;
  DPRINTF(kLogBreakpoints, "  filename match\n");

  auto test = [&](int line) {
    bool found = any_bp_on_line(bp, line, module);
    if (found) DPRINTF(kLogBreakpoints, "  bp found on line %d\n", line);
    return found;
  };
  SavedError saved;
  RecursionRoom room(kRoomForCalls);
  int any = PythonAtLeast(3, 11) ? any_line_from_co_lines(code, test) : any_line_from_co_lnotab(code, test);
  if (any < 0) {
    DPRINTF(kLogInternalFailures, "calculate_any_bps failed\n");
    DLOGEXCEPTION();
  }
  return any;
}

int tracer_any_bps(tBPOpsData* bp, PyFrameObject* frame) {
  Owned code(get_frame_code(frame));
  if (!code) return -1;
  int any = GetAnyBpsInCodeObject(bp->co_table, code);
  if (any >= 0) return any;
  DPRINTF(kLogBreakpoints, "tracer_any_bps() called for name = %s, lineno = %zd\n",
          dprint_check_pystr(Owned(get_code_name(code))), get_code_firstlineno(code));
  any = calculate_any_bps(bp, frame, code);
  if (any == kFileNotKnown) return 0;
  if (any < 0 || SetAnyBpsInCodeObject(bp->co_table, code, any) != 0) {
    DPRINTF(kLogInternalFailures, "tracer_any_bps failed\n");
    return -1;
  }
  DPRINTF(kLogBreakpoints, "  tracer_any_bps() returning %s\n", any ? "True" : "False");
  return any;
}
