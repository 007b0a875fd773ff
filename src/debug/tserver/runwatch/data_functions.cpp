// The module's functions of breakpoints, exceptions, modules, files, sub-languages and streams.
#include "dispatch.h"
#include "frame_names.h"
#include "frame_tracing.h"
#include "module.h"
#include "signals.h"
#include "streams.h"
#include "sub_language.h"

// --- breakpoints

// Which frames need line events changes with the breakpoints.
static PyObject* after_change(PyObject* result) {
  Owned held(result);
  gSelf.greenlets_outdated = true;
  if (schedule_f_trace_update() != 0) return fail(py.PyExc_RuntimeError, "Failed to schedule_f_trace_update");
  return held.release();
}

static PyObject* set_break(PyObject*, PyObject* args) {
  const char *file, *checksum;
  int line, enabled, temporary, ignore_count;
  PyObject* cond;
  if (!parse(args, "ssiiiOi:tracer_set_break", &file, &checksum, &line, &enabled, &temporary, &cond, &ignore_count))
    return nullptr;
  int id = tracer_set_break(&gSelf.breakpoints, file, checksum, line, enabled, temporary, cond, ignore_count);
  return id == -1 ? fail(py.PyExc_MemoryError, "Out of memory") : after_change(int_object(id));
}

static PyObject* clear_breaks(PyObject*, PyObject* args) {
  const char* file;
  int line;
  if (!parse(args, "si:tracer_clear_breaks", &file, &line)) return nullptr;
  tracer_clear_breaks(&gSelf.breakpoints, file, line);
  return after_change(NewNone());
}

static PyObject* enable_breaks(PyObject*, PyObject* args) {
  const char* file;
  int line, enabled;
  if (!parse(args, "sii:tracer_enable_breaks", &file, &line, &enabled)) return nullptr;
  tracer_enable_breaks(&gSelf.breakpoints, file, line, enabled);
  return after_change(NewNone());
}

static PyObject* ignore_breaks(PyObject*, PyObject* args) {
  const char* file;
  int line, count;
  if (!parse(args, "sii:tracer_ignore_breaks", &file, &line, &count)) return nullptr;
  tracer_ignore_breaks(&gSelf.breakpoints, file, line, count);
  return after_change(NewNone());
}

static PyObject* set_breaks_cond(PyObject*, PyObject* args) {
  const char* file;
  int line;
  PyObject* cond;
  if (!parse(args, "siO:tracer_set_breaks_cond", &file, &line, &cond)) return nullptr;
  tracer_set_breaks_cond(&gSelf.breakpoints, file, line, cond);
  return after_change(NewNone());
}

static PyObject* clear_all_breaks(PyObject*, PyObject*) {
  tracer_clear_all_breaks(&gSelf.breakpoints);
  return after_change(NewNone());
}

static PyObject* get_breaks(PyObject*, PyObject* args) {
  const char* file;
  int line;
  if (!parse(args, "si:tracer_get_breaks", &file, &line)) return nullptr;
  return tracer_get_breaks(&gSelf.breakpoints, file, line);
}

static PyObject* get_file_breaks(PyObject*, PyObject* args) {
  const char* file;
  if (!parse(args, "s:tracer_get_file_breaks", &file)) return nullptr;
  return tracer_get_file_breaks(&gSelf.breakpoints, file);
}

static PyObject* get_changed_bps_lists(PyObject*, PyObject* args) {
  return parse(args, ":get_changed_bps_lists") ? tracer_get_changed_bps_lists(&gSelf.breakpoints) : nullptr;
}

static PyObject* breakpointhook(PyObject*, PyObject* args) {
  if (!parse(args, ":breakpointhook")) return nullptr;
  if (tracer_break_at_current_line(/*take_mutex=*/true) == 0) return NewNone();
  if (is_raised_by_signal()) return nullptr;
  drop_error(kLogInternalFailures, "Exception in breakpointhook\n");
  return NewNone();
}

// --- exceptions

static PyObject* get_exception_mode(PyObject*, PyObject*) { return int_object(gSelf.exception_mode); }

static PyObject* ignore_exception_loc(PyObject*, PyObject* args) {
  const char* file;
  PyObject* line;
  int ignore;
  if (!parse(args, "sOi:tracer_ignore_exception_loc", &file, &line, &ignore)) return nullptr;
  if (!ignore) {
    tracer_del_exc_filter(&gSelf.exception_filters, file, line);
  } else if (!tracer_add_exc_filter(&gSelf.exception_filters, gSelf.file_ops, file, line)) {
    return fail(py.PyExc_MemoryError, "Out of memory");
  }
  return py.PyErr_Occurred() ? nullptr : NewNone();
}

static PyObject* exception_loc_ignored(PyObject*, PyObject* args) {
  const char* file;
  PyObject* line;
  if (!parse(args, "sO:tracer_exception_loc_ignored", &file, &line)) return nullptr;
  bool ignored = tracer_exc_filtered(&gSelf.exception_filters, gSelf.file_ops, file, line);
  return py.PyErr_Occurred() ? nullptr : int_object(ignored);
}

static PyObject* clear_exception_ignores(PyObject*, PyObject*) {
  tracer_clear_exception_filters(&gSelf.exception_filters);
  return NewNone();
}

static PyObject* exiting_on_exception(PyObject*, PyObject* args) {
  if (!parse(args, ":exiting_on_exception")) return nullptr;
  tThreadData* thread = find_current_thread_data(&gSelf.threads);
  return int_object(gSelf.autoquit && thread && thread->exiting_on_exception);
}

// The tuples of exception types that always or never stop. An empty one is as none.
template <Format kFormat, PyObject** kTuple>
static PyObject* set_types(PyObject*, PyObject* args) {
  PyObject* types;
  if (!parse(args, kFormat.text, py.PyTuple_Type_ptr, &types)) return nullptr;
  ReplaceRef(*kTuple, py.PyTuple_Size(types) > 0 ? types : nullptr);
  return NewNone();
}

template <Format kFormat, PyObject** kTuple>
static PyObject* get_types(PyObject*, PyObject* args) {
  if (!parse(args, kFormat.text)) return nullptr;
  return *kTuple ? NewRef(*kTuple) : py.PyTuple_New(0);
}

static PyObject* set_exc_catch_info_list(PyObject*, PyObject* args) {
  PyObject* list;
  if (!parse(args, "O!:set_exc_catch_info_list", py.PyList_Type_ptr, &list)) return nullptr;
  return set_catch_info_list(&gSelf.exceptions, list) == 0 ? NewNone() : nullptr;
}

// --- modules, files and sub-languages

static PyObject* get_new_imports(PyObject*, PyObject*) {
  PyObject* fresh = py.PyList_New(0);
  if (!fresh) return nullptr;
  PyObject* imports = gSelf.new_imports;
  gSelf.new_imports = fresh;
  return imports;
}

static PyObject* register_module(PyObject*, PyObject* args) {
  PyObject* module;
  if (!parse(args, "O:register_module", &module)) return nullptr;
  if (!IsInstance(module, py.PyModule_Type_ptr)) return fail(py.PyExc_TypeError, "object is not a module instance");
  const char* pathname = register_module_direct(module);
  py.PyErr_Clear();
  return text_or_none(pathname);
}

static PyObject* get_frame_file(PyObject*, PyObject* args) {
  PyObject* frame;
  if (!parse(args, "O!:get_frame_file", py.PyFrame_Type_ptr, &frame)) return nullptr;
  const char* file = tracer_get_full_path(&gSelf.code_objects, frame);
  return file ? c_string_to_pystring(file) : fail(py.PyExc_RuntimeError, "The frame's file is not known");
}

static PyObject* register_hook(PyObject*, PyObject* args) {
  PyObject* hook;
  if (!parse(args, "O:register_sub_language_hook", &hook)) return nullptr;
  return register_sub_language_hook(hook) == 0 ? NewNone() : nullptr;
}

static PyObject* sub_language_get_active_hook(PyObject*, PyObject* args) {
  PyObject* id = argument(args, 0);
  if (!id) return nullptr;
  tThreadData* thread = thread_with_id(id);
  return object_or_none(gSelf.sub_language_enabled && thread ? thread->sub_language_hook : nullptr);
}

static PyObject* sub_language_get_frame_category(PyObject*, PyObject* args) {
  PyObject *id = argument(args, 0), *frame = id ? argument(args, 1) : nullptr;
  if (!frame) return nullptr;
  return int_object(tracer_sub_language_get_frame_category(thread_with_id(id), frame));
}

static PyObject* lookup_canonical(PyObject*, PyObject* args) {
  const char *pathname, *checksum = nullptr;
  if (!parse(args, "s|z:lookup_canonical_pathname", &pathname, &checksum)) return nullptr;
  return text_or_none(lookup_canonical_pathname(gSelf.file_ops, pathname, checksum));
}

static PyObject* register_canonical(PyObject*, PyObject* args) {
  const char *pathname, *checksum = nullptr;
  if (!parse(args, "s|z:register_canonical_pathname", &pathname, &checksum)) return nullptr;
  int is_new = 0;
  const char* canonical = register_canonical_pathname(gSelf.file_ops, pathname, checksum, &is_new);
  return py.Py_BuildValue("(zi)", canonical, canonical ? is_new : 0);
}

// --- streams and buffers

static PyObject* file_set_encoding(PyObject*, PyObject* args) {
  PyObject* file;
  const char* encoding;
  if (!parse(args, "Os", &file, &encoding)) return nullptr;
  if (!py.PyFile_SetEncoding) return fail(py.PyExc_RuntimeError, "This interpreter has no PyFile_SetEncoding");
  // The program may have put something else in the place of its streams, which the interpreter would take for a file.
  static auto* file_type = static_cast<PyTypeObject*>(lookup_python_function("PyFile_Type"));
  if (!IsInstance(file, file_type)) return fail(py.PyExc_TypeError, "object is not a file");
  return py.PyFile_SetEncoding(file, encoding) ? NewNone() : fail(py.PyExc_RuntimeError, "PyFile_SetEncoding failed");
}

static PyObject* file_write_object(PyObject*, PyObject* args) {
  PyObject *o, *file;
  int flags;
  if (!parse(args, "OOi", &o, &file, &flags)) return nullptr;
  return py.PyFile_WriteObject(o, file, flags) == 0 ? NewNone() : nullptr;
}

static PyObject* get_file_buffer_count(PyObject*, PyObject* args) {
  PyObject* file;
  return parse(args, "O", &file) ? int_object(buffer_count_of_file_object(file)) : nullptr;
}

static PyObject* copy_into(PyObject*, PyObject* args) { return copy_into_buffer(args); }

PyMethodDef kDataFunctions[] = {
    Function<set_break>("set_break", "Create a breakpoint and return its id."),
    Function<clear_breaks>("clear_breaks", "Remove the breakpoints at a line."),
    Function<enable_breaks>("enable_breaks", "Enable or disable the breakpoints at a line."),
    Function<ignore_breaks>("ignore_breaks", "Set how many hits of the breakpoints at a line are ignored."),
    Function<set_breaks_cond>("set_breaks_cond", "Set the condition of the breakpoints at a line."),
    Function<clear_all_breaks>("clear_all_breaks", "Remove all breakpoints."),
    Function<set_number<"i:enable_checksums", &gSelf.breakpoints.use_checksums>>(
        "enable_checksums", "Whether checksums identify the files of breakpoints."),
    Function<get_breaks>("get_breaks",
                         "List the breakpoints at a line: (id, enabled, temporary, cond, ignore_count, hit_count)."),
    Function<get_file_breaks>(
        "get_file_breaks",
        "List the breakpoints of a file: (lineno, id, enabled, temporary, cond, ignore_count, hit_count)."),
    Function<get_changed_bps_lists>("get_changed_bps_lists",
                                    "The ids of deleted breakpoints, and the changed ones, since the last call."),
    Function<breakpointhook>("breakpointhook", "breakpointhook($module, /)\n--\n\nStop at the calling line."),

    Function<set_number<"i:tracer_set_exception_mode", &gSelf.exception_mode>>(
        "set_exception_mode", "1: stop at every exception; 2: at unhandled ones; 4, 5: and at those that get printed."),
    Function<get_exception_mode>("get_exception_mode", "The value that set_exception_mode set."),
    Function<ignore_exception_loc>("ignore_exception_loc", "Ignore exceptions at a location, or no longer."),
    Function<exception_loc_ignored>("exception_loc_ignored", "Whether exceptions at a location are ignored."),
    Function<clear_exception_ignores>("clear_exception_ignores", "Ignore exceptions nowhere."),
    Function<exiting_on_exception>("exiting_on_exception", "Whether the calling thread ends by an exception."),
    Function<set_types<"O!:set_always_stop_excepts", &gSelf.always_stop_excepts>>(
        "set_always_stop_excepts", "Set the exception types that always stop."),
    Function<get_types<":get_always_stop_excepts", &gSelf.always_stop_excepts>>(
        "get_always_stop_excepts", "The exception types that always stop."),
    Function<set_types<"O!:set_never_stop_excepts", &gSelf.never_stop_excepts>>(
        "set_never_stop_excepts", "Set the exception types that never stop."),
    Function<get_types<":get_never_stop_excepts", &gSelf.never_stop_excepts>>("get_never_stop_excepts",
                                                                              "The exception types that never stop."),
    Function<set_exc_catch_info_list>("set_exc_catch_info_list",
                                      "Describe the functions that catch and print exceptions."),

    Function<get_new_imports>("get_new_imports", "The files of modules loaded since the last call."),
    Function<register_module>("register_module", "Tell the debugger of a module; returns its full pathname."),
    Function<get_frame_file>("get_frame_file", "The full pathname of a frame's file."),
    Function<get_number<":get_registered_module_count", &gSelf.breakpoints.registered_module_count>>(
        "get_registered_module_count", "How many module files are known."),
    Function<register_hook>("register_sub_language_hook", "Register the hook object of a sub-language."),
    Function<sub_language_get_active_hook>("sub_language_get_active_hook",
                                           "The sub-language hook of a thread, or None."),
    Function<sub_language_get_frame_category>("sub_language_get_frame_category",
                                              "1: a key frame of the sub-language; 0: a frame to hide; -1: any other."),
    AtAnyTime<lookup_canonical>("lookup_canonical_pathname", "The first name that was met for the same file, or None."),
    AtAnyTime<register_canonical>("register_canonical_pathname",
                                  "Register a name; returns the file's first name and whether this one was new."),

    AtAnyTime<file_set_encoding>("PyFile_SetEncoding", "Set the encoding of a Python 2 file."),
    AtAnyTime<file_write_object>("PyFile_WriteObject", "Write an object to a file: flags 0: its repr, 1: its str."),
    AtAnyTime<get_file_buffer_count>("GetFileBufferCount", "Bytes still buffered for reading in a file, or -1."),
    AtAnyTime<copy_into>("CopyIntoBuffer", "Copy bytes into a buffer at an offset; returns how many fitted."),
    {},
};
