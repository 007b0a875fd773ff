// Which loaded file a breakpoint belongs to. Breakpoints and modules come in any order and under any of a file's names.
#include <stdlib.h>
#include <string.h>

#include "breakpoints.h"
#include "core.h"
#include "names.h"

constexpr size_t kMaxNameLength = 32000;

static Owned checksum_of(tBPOpsData* bp, const char* pathname) {
  return bp->use_checksums ? Owned(call_get_checksum_cb(pathname)) : Owned();
}

static bool is_checksum(PyObject* answer, const char* checksum) {
  const char* text = answer && answer != py.Py_None ? _pystring_to_c_string(answer) : nullptr;
  return text && strcmp(text, checksum) == 0;
}

bool checksum_matches(tBPOpsData* bp, const char* pathname, const char* checksum) {
  return checksum && *checksum && is_checksum(checksum_of(bp, pathname), checksum);
}

// Remembers what a name stands for; false when it was known.
static bool add_name(tBPOpsData* bp, const char* name, const char* module) {
  int is_new = 0;
  CU_HashEntry* entry = bp->filename_table.createProc(&bp->filename_table, name, &is_new);
  if (entry && is_new) entry->value = const_cast<char*>(module);
  return entry && is_new;
}

// A loaded module's file that is this one under another name.
static const char* find_synonym(tBPOpsData* bp, const char* name, const char* checksum) {
  const char** modules = static_cast<const char**>(malloc(sizeof(char*) * (bp->filename_table.numEntries + 1)));
  if (!modules) return nullptr;
  int count = 0;
  const char* found = nullptr;
  CU_HashSearch search;
  for (auto* e = CU_FirstHashEntry(&bp->filename_table, &search); e && !found; e = CU_NextHashEntry(&search)) {
    auto* module = static_cast<const char*>(e->value);
    if (samefile(bp->co_table->file_ops, name, module)) found = module;
    if (strcmp(e->key(), module) == 0) modules[count++] = module;
  }
  if (found) add_name(bp, name, found);
  // The checksum callback is the server's code: the table may change while it runs. What it finds isn't remembered, for
  // the file of this name may yet be loaded.
  for (int i = 0; i < count && !found; ++i) {
    if (checksum_matches(bp, modules[i], checksum)) found = modules[i];
  }
  free(modules);
  return found;
}

const char* find_loaded_module(tBPOpsData* bp, const char* name, const char* checksum) {
  if (gUseCanonicalPathnames) {
    name = lookup_canonical_pathname(bp->co_table->file_ops, name, bp->use_checksums ? checksum : nullptr);
    if (!name) return nullptr;
  }
  CU_HashEntry* entry = bp->filename_table.findProc(&bp->filename_table, name);
  if (entry) return static_cast<const char*>(entry->value);
  if (gUseCanonicalPathnames) return nullptr;
  DPRINTF(kLogBreakpoints, "Finding module for %s\n", dprint_check_str(name));
  DPRINTF(kLogBreakpoints, "Nothing found... searching for synonyms\n");
  const char* module = find_synonym(bp, name, checksum);
  if (module) {
    DPRINTF(kLogBreakpoints, "Found synonym %s\n", dprint_check_str(module));
  } else {
    DPRINTF(kLogBreakpoints, "No synonyms found\n");
  }
  return module;
}

// Whether a loaded file has this name, and not just the same contents as the file that has.
static bool is_name_of(tBPOpsData* bp, const char* name, const char* module) {
  tFileOpsData* file_ops = bp->co_table->file_ops;
  if (!gUseCanonicalPathnames) return samefile(file_ops, name, module);
  const char* canonical = lookup_canonical_pathname(file_ops, name, nullptr);
  return canonical && strcmp(canonical, module) == 0;
}

// Finds the breakpoints of a line that are in a module's file, which was loaded now. Answers whether there are any.
static bool resolve_line(tBPOpsData* bp, int line, const char* module, PyObject* module_checksum) {
  tFileOpsData* file_ops = bp->co_table->file_ops;
  bool found_any = false;
  unsigned id = ~0u;
  while (tBreakpoint* b = next_break(bp, line, id)) {
    id = b->id;
    DPRINTF(kLogBreakpoints, "lineno = %d, user_filename = %s, module_filename = %s\n", line,
            dprint_check_str(b->user_filename), dprint_check_str(b->module_filename));
    b = find_break(bp, line, id);
    if (!b) continue;
    // One that another file got for its contents goes over to its own.
    const char* found = b->module_filename;
    if (found && (is_name_of(bp, b->pathname, found) || !is_name_of(bp, b->pathname, module))) continue;
    if (gUseCanonicalPathnames) {
      const char* checksum = bp->use_checksums ? b->checksum : nullptr;
      b->module_filename = intern_name(lookup_canonical_pathname(file_ops, b->pathname, checksum));
      DPRINTF(kLogBreakpoints, "  found = %s\n", dprint_check_str(b->module_filename));
    } else if (samefile(file_ops, b->pathname, module) || (*b->checksum && is_checksum(module_checksum, b->checksum))) {
      b->module_filename = module;
      DPRINTF(kLogBreakpoints, "Found synonym %s\n", dprint_check_str(module));
    }
    found_any |= b->module_filename != found;
  }
  return found_any;
}

void tracer_resolve_bp_filenames(tBPOpsData* bp, const char* module_filename) {
  DPRINTF(kLogBreakpoints, "__tracer_resolve_bp_filenames(module_filename = %s)\n", dprint_check_str(module_filename));
  if (!module_filename || strlen(module_filename) > kMaxNameLength) {
    DPRINTF(kLogBreakpoints, "  returning because module_filename is NULL\n");
    return;
  }
  static char pruned[kMaxNameLength + 1];
  strcpy(pruned, module_filename);
  prune_py_c_or_o(pruned);
  const char* name = intern_name(pruned);
  if (!name || find_loaded_module(bp, name, nullptr)) return;

  Owned answer = checksum_of(bp, name);
  if (!answer && bp->use_checksums) return;  // the server can't be asked now: it will be when the code runs again
  if (gUseCanonicalPathnames) {
    const char* checksum = answer && answer != py.Py_None ? _pystring_to_c_string(answer) : nullptr;
    name = intern_name(register_canonical_pathname(bp->co_table->file_ops, name, checksum, nullptr));
    if (!name) {
      DPRINTF(kLogInternalFailures, "register_canonical_pathname() failed\n");
      return;
    }
  }
  if (!add_name(bp, name, name)) return;
  ++bp->registered_module_count;

  int count = 0;
  int* lines = static_cast<int*>(malloc(sizeof(int) * (bp->line_table.numEntries + 1)));
  CU_HashSearch search;
  for (auto* e = CU_FirstHashEntry(&bp->line_table, &search); e && lines; e = CU_NextHashEntry(&search))
    lines[count++] = *reinterpret_cast<int*>(e->key());
  bool found_any = false;
  for (int i = 0; i < count; ++i) found_any |= resolve_line(bp, lines[i], name, answer);
  free(lines);
  if (found_any) ClearAnyBpsInAllCodeObjects(bp->co_table);  // one without any changes nothing for other code
  DPRINTF(kLogBreakpoints, "Done resolving\n");
}

void tracer_xfer_module_bps(tBPOpsData* bp, PyObject* module) {
  if (!IsInstance(module, py.PyModule_Type_ptr)) return;
  static PyObject* file_key = c_string_to_pystring("__file__");
  PyObject* dict = py.PyModule_GetDict(module);
  DPRINTF_REPR(kLogBreakpoints, "MODNAME ", module, "\n");
  PyObject* file = dict && file_key ? py.PyDict_GetItem(dict, file_key) : nullptr;
  if (!is_text(file)) {
    DPRINTF(kLogBreakpoints, "********** NO FILE NAME ****************\n");
    return;
  }
  Owned held = Owned::Share(file);
  DPRINTF(kLogBreakpoints, "XFER %s\n", dprint_check_pystr(file));
  const char* text = _pystring_to_c_string(file);
  constexpr size_t kTexts = sizeof(bp->known_texts) / sizeof(*bp->known_texts);
  const char*& known = bp->known_texts[uintptr_t(text) / 16 % kTexts];
  if (text == known) return;
  tracer_resolve_bp_filenames(bp, text);
  known = text;
}
