#include "frame_names.h"

#include <string.h>
#include <strings.h>
#include <unistd.h>

#include "core.h"
#include "names.h"

constexpr size_t kMaxNameLength = 32000;

static bool is_exact_text(PyObject* o) {
  if (!o) return false;
  auto* type = FieldAt<PyTypeObject*>(o, py.pyobject_offsets.type);
  return type == (py.major_version > 2 ? py.PyUnicode_Type_ptr : py.PyString_Type_ptr);
}

static bool is_compiled_suffix(char c) { return c == 'c' || c == 'C' || c == 'o' || c == 'O'; }

static const char* last_component(const char* path) {
  const char* last = path;
  for (; *path; ++path) {
    if (*path == '/' || *path == '\\') last = path + 1;
  }
  return last;
}

bool may_be_same_source(const char* a, const char* b) {
  a = last_component(a);
  b = last_component(b);
  size_t a_length = strlen(a), b_length = strlen(b);
  const char* longer = a_length > b_length ? a : b;
  size_t shorter = a_length > b_length ? b_length : a_length;
  return shorter >= 3 && strncmp(a, b, shorter) == 0 && (!longer[shorter] || is_compiled_suffix(longer[shorter]));
}

// A compiled file that was moved away from where it was built, together with its source.
static bool is_relocated(const char* co_filename, const char* module_file) {
  size_t length = strlen(module_file);
  if (length == 0 || length >= kMaxNameLength || !is_compiled_suffix(module_file[length - 1])) return false;
  static char source[kMaxNameLength];  // a thread's stack may be small
  memcpy(source, module_file, length + 1);
  prune_py_c_or_o(source);
  struct stat a, b;
  return stat_file(source, &a) == 0 && stat_file(co_filename, &b) == 0 && a.st_size == b.st_size &&
         a.st_mtime == b.st_mtime;
}

// Whether a module's own file tells better than its code's file name where the source is.
static bool module_file_is_better(const char* co_filename, const char* module_file) {
  if (strncmp(co_filename, "<frozen ", 8) == 0) return true;
  return !is_pseudo_name(co_filename) && may_be_same_source(co_filename, module_file) &&
         (access(co_filename, R_OK) != 0 || is_relocated(co_filename, module_file));
}

const char* tracer_get_relative_path(PyObject* globals, PyObject* co_filename) {
  DPRINTF(kLogFilenames, "get_relative_path(globals = %p, co_filename = %s)\n", globals,
          dprint_check_pystr(co_filename));
  Owned file;
  if (IsInstance(globals, py.PyDict_Type_ptr)) file = Owned::Share(py.PyDict_GetItemString(globals, "__file__"));
  const char* module_file = is_exact_text(file) ? _pystring_to_c_string(file) : nullptr;
  const char* name = is_exact_text(co_filename) ? _pystring_to_c_string(co_filename) : nullptr;
  if (!name) {
    name = module_file ? module_file : "<string>";
  } else if (module_file && strcmp(name, "<string>") != 0 && module_file_is_better(name, module_file)) {
    name = module_file;
  }
  if (strlen(name) > kMaxNameLength) {
    DPRINTF(kLogFilenames, "FAILURE: File name too long: %s\n", name);
    return "<filename too long>";
  }
  static char pruned[kMaxNameLength + 1];
  strcpy(pruned, name);
  prune_py_c_or_o(pruned);
  return intern_name(pruned);
}

// The name under which the same file was first met; the file is registered when it is new.
static const char* get_full_path_using_canonical_pathnames(tCOPathnameTable* table, const char* relative) {
  if (const char* known = lookup_canonical_pathname(table->file_ops, relative, nullptr)) return intern_name(known);
  Owned checksum(call_get_checksum_cb(relative));
  if (!checksum) return relative;
  const char* text = checksum != py.Py_None ? _pystring_to_c_string(checksum) : nullptr;
  const char* registered = register_canonical_pathname(table->file_ops, relative, text, nullptr);
  return registered ? intern_name(registered) : relative;
}

const char* resolve_module_full_path(tCOPathnameTable* table, PyObject* globals, PyObject* co_filename,
                                     PyCodeObject* code, bool register_all) {
  const char* relative = tracer_get_relative_path(globals, co_filename);
  DPRINTF(kLogFilenames, "resolving '%s'\n", dprint_check_str(relative));
  if (!relative || !*relative || is_bracketed_name(relative)) return nullptr;
  if (is_shell_filename(relative)) return relative;
  const char* full = gUseCanonicalPathnames ? get_full_path_using_canonical_pathnames(table, relative)
                                            : intern_name(get_absname(table->file_ops, relative));
  DPRINTF(kLogFilenames, "fullname = %s\n", dprint_check_str(full));
  if (!full) return nullptr;
  if (code) RegisterCOPathname(table, code, full, true);
  if (register_all) RegisterMatchingCodeValues(table, full, globals, false);
  return full;
}

const char* resolve_full_path_for_frame(tCOPathnameTable* table, PyFrameObject* frame, bool register_all) {
  DPRINTF(kLogFilenames, "Entering __resolve_full_path_for_frame()\n");
  Owned globals(get_frame_globals(frame)), code(get_frame_code(frame));
  Owned co_filename(code ? get_code_filename(code) : nullptr);
  if (!globals || !co_filename) {
    DPRINTF(kLogInternalFailures, "Failure in __resolve_full_path_for_frame()\n");
    DLOGEXCEPTION();
    return nullptr;
  }
  return resolve_module_full_path(table, globals, co_filename, code, register_all);
}

// The file name of code that comes from no file.
static const char* name_without_file(tCOPathnameTable* table, PyFrameObject* frame, PyCodeObject* code) {
  Owned co_filename(get_code_filename(code)), globals(get_frame_globals(frame));
  const char* name = co_filename ? _pystring_to_c_string(co_filename) : nullptr;
  if (name && is_pseudo_name(name)) return intern_name(name);
  const char* relative = tracer_get_relative_path(globals, co_filename);
  if (!relative || is_bracketed_name(relative)) return relative;
  if (const char* absolute = get_absname(table->file_ops, relative)) return intern_name(absolute);
  DPRINTF(kLogFilenames, "No full name found for relative name %s\n", dprint_check_str(relative));
  return relative;
}

const char* tracer_get_full_path(tCOPathnameTable* table, PyFrameObject* frame) {
  if (!is_frame(frame)) return "<cframe>";
  Owned code(get_frame_code(frame));
  tCodeObjectEntry* entry = LookupCodeObjectEntry(table, code, true);
  if (!entry) return nullptr;

  // A name that the code got with all others of its module is only good until its own file name was looked at.
  int8_t resolved = gUseCanonicalPathnames ? 2 : 1;
  if (entry->resolved != resolved && (gUseCanonicalPathnames || !entry->pathname)) {
    SavedError saved;
    resolve_full_path_for_frame(table, frame, false);
    py.PyErr_Clear();
    entry->resolved = resolved;
    if (!entry->pathname) entry->pseudo_name = name_without_file(table, frame, code);
    py.PyErr_Clear();
  }
  const char* full = entry->pathname ? entry->pathname : entry->pseudo_name;
  DPRINTF(kLogFilenames, "LookupCOPathname(%s) => %s\n", dprint_check_pystr(Owned(get_code_name(code))),
          dprint_check_str(full));
  return full;
}
