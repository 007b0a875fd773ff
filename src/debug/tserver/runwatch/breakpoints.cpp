#include "breakpoints.h"

#include <stdlib.h>
#include <string.h>

#include "core.h"
#include "names.h"

// --- the line table and the changed list

tBreakpoint* breaks_on_line(tBPOpsData* bp, int line) {
  CU_HashEntry* entry = bp->line_table.findProc(&bp->line_table, &line);
  return entry ? static_cast<tBreakpoint*>(entry->value) : nullptr;
}

tBreakpoint* next_break(tBPOpsData* bp, int line, unsigned below) {
  tBreakpoint* b = breaks_on_line(bp, line);
  while (b && b->id >= below) b = b->next_on_line;
  return b;
}

tBreakpoint* find_break(tBPOpsData* bp, int line, unsigned id) {
  tBreakpoint* b = next_break(bp, line, id + 1);
  return b && b->id == id ? b : nullptr;
}

void unlink_from_line(tBPOpsData* bp, tBreakpoint* b) {
  CU_HashEntry* entry = bp->line_table.findProc(&bp->line_table, &b->lineno);
  if (!entry) return;
  auto* head = static_cast<tBreakpoint*>(entry->value);
  if (head == b) {
    entry->value = b->next_on_line;
    if (!entry->value) CU_DeleteHashEntry(entry);
    return;
  }
  for (; head; head = head->next_on_line) {
    if (head->next_on_line != b) continue;
    head->next_on_line = b->next_on_line;
    return;
  }
}

void note_changed(tBPOpsData* bp, tBreakpoint* b) {
  if (b->on_changed_list) return;
  b->on_changed_list = true;
  b->next_changed = bp->changed_head;
  bp->changed_head = b;
}

static void free_break(tBPOpsData* bp, tBreakpoint* b) {
  for (tBreakpoint** link = &bp->changed_head; b->on_changed_list && *link; link = &(*link)->next_changed) {
    if (*link != b) continue;
    *link = b->next_changed;
    break;
  }
  free(b->checksum);
  free(b);
}

void tracer_init_bp_ops_data(tBPOpsData* bp, tCOPathnameTable* co_table, int use_checksums) {
  CU_InitHashTable(&bp->line_table, sizeof(int));
  CU_InitHashTable(&bp->filename_table, 0);
  memset(bp->known_texts, 0, sizeof(bp->known_texts));
  bp->changed_head = nullptr;
  bp->next_id = 1;
  bp->co_table = co_table;
  bp->use_checksums = use_checksums;
}

void tracer_clear_bp_ops_data(tBPOpsData* bp, tCOPathnameTable* co_table) {
  tracer_clear_all_breaks(bp);
  while (tBreakpoint* b = bp->changed_head) free_break(bp, b);  // deleted ones that nobody asked for
  CU_DeleteHashTable(&bp->line_table);
  CU_DeleteHashTable(&bp->filename_table);
  tracer_init_bp_ops_data(bp, co_table, bp->use_checksums);
}

// --- changes by the server

int tracer_set_break(tBPOpsData* bp, const char* file, const char* checksum, int line, int enabled, int temporary,
                     PyObject* cond, int ignore_count) {
  unsigned id = bp->next_id++;
  auto* b = static_cast<tBreakpoint*>(calloc(1, sizeof(tBreakpoint)));
  if (!b) return -1;
  b->id = id;
  b->user_filename = intern_name(file);
  const char* pathname = is_pseudo_name(file) ? nullptr : get_absname(bp->co_table->file_ops, file);
  b->pathname = pathname ? intern_name(pathname) : b->user_filename;
  b->checksum = strdup(checksum);
  b->lineno = line;
  b->enabled = enabled != 0;
  b->temporary = temporary != 0;
  b->cond = cond == py.Py_None ? nullptr : intern_name(_pystring_to_c_string(cond));
  b->ignore_count = ignore_count;
  int is_new;
  CU_HashEntry* entry = nullptr;
  if (b->pathname && b->checksum) entry = bp->line_table.createProc(&bp->line_table, &line, &is_new);
  if (!entry) {
    free_break(bp, b);
    return -1;
  }
  b->next_on_line = static_cast<tBreakpoint*>(entry->value);
  entry->value = b;

  // Finding the module may run the server's code, which may remove the breakpoint again, and other threads meanwhile.
  DPRINTF(kLogBreakpoints, "FINDING BP FILENAME SYNONYMS\n");
  const char* module = find_loaded_module(bp, b->pathname, checksum);
  DPRINTF(kLogBreakpoints, "  modfile = %s\n", dprint_check_str(module));
  b = find_break(bp, line, id);
  if (b && !b->module_filename) b->module_filename = module;
  ClearAnyBpsInAllCodeObjects(bp->co_table);
  if (module) {
    DPRINTF(kLogBreakpoints, "Added bp %s, %i\n", module, line);
  } else {
    DPRINTF(kLogBreakpoints, "No loaded module for the bp... exiting find_bp_filename_synonyms\n");
  }
  return id;
}

// Calls action(b) for the breakpoints at a line whose file has exactly this name; answers whether there was one.
template <typename Action>
static int for_breaks(tBPOpsData* bp, const char* file, int line, Action action) {
  int found = 0;
  tBreakpoint* next;
  for (tBreakpoint* b = breaks_on_line(bp, line); b; b = next) {
    next = b->next_on_line;
    if (strcmp(b->user_filename, file) != 0) continue;
    found = 1;
    action(b);
  }
  return found;
}

void tracer_clear_breaks(tBPOpsData* bp, const char* file, int line) {
  for_breaks(bp, file, line, [&](tBreakpoint* b) {
    unlink_from_line(bp, b);
    free_break(bp, b);
  });
  ClearAnyBpsInAllCodeObjects(bp->co_table);
}

int tracer_enable_breaks(tBPOpsData* bp, const char* file, int line, int enabled) {
  return for_breaks(bp, file, line, [&](tBreakpoint* b) { b->enabled = enabled != 0; }) && enabled;
}

int tracer_ignore_breaks(tBPOpsData* bp, const char* file, int line, int count) {
  return for_breaks(bp, file, line, [&](tBreakpoint* b) { b->ignore_count = count; });
}

int tracer_set_breaks_cond(tBPOpsData* bp, const char* file, int line, PyObject* cond) {
  return for_breaks(bp, file, line, [&](tBreakpoint* b) {
    b->cond = cond == py.Py_None ? nullptr : intern_name(_pystring_to_c_string(cond));
  });
}

void tracer_clear_all_breaks(tBPOpsData* bp) {
  CU_HashSearch search;
  for (auto* e = CU_FirstHashEntry(&bp->line_table, &search); e; e = CU_NextHashEntry(&search)) {
    for (auto* b = static_cast<tBreakpoint*>(e->value); b;) {
      tBreakpoint* next = b->next_on_line;
      free_break(bp, b);
      b = next;
    }
  }
  CU_DeleteHashTable(&bp->line_table);
  CU_InitHashTable(&bp->line_table, sizeof(int));
  ClearAnyBpsInAllCodeObjects(bp->co_table);
}

// --- listings

static PyObject* out_of_memory() {
  py.PyErr_Clear();
  py.PyErr_SetString(py.PyExc_MemoryError, "Out of memory");
  return nullptr;
}

static bool append(PyObject* list, PyObject* item) {
  Owned held(item);
  return held && py.PyList_Append(list, held) == 0;
}

PyObject* tracer_get_breaks(tBPOpsData* bp, const char* file, int line) {
  Owned list(py.PyList_New(0));
  bool ok = list;
  for_breaks(bp, file, line, [&](tBreakpoint* b) {
    ok = ok && append(list, py.Py_BuildValue("(iiizii)", int(b->id), int(b->enabled), int(b->temporary), b->cond,
                                             b->ignore_count, int(b->hit_count)));
  });
  return ok ? list.release() : out_of_memory();
}

PyObject* tracer_get_file_breaks(tBPOpsData* bp, const char* file) {
  Owned list(py.PyList_New(0));
  if (!list) return out_of_memory();
  CU_HashSearch search;
  for (auto* e = CU_FirstHashEntry(&bp->line_table, &search); e; e = CU_NextHashEntry(&search)) {
    for (auto* b = static_cast<tBreakpoint*>(e->value); b; b = b->next_on_line) {
      if (strcmp(b->user_filename, file) != 0) continue;
      if (!append(list, py.Py_BuildValue("(iiiizii)", b->lineno, int(b->id), int(b->enabled), int(b->temporary),
                                         b->cond, b->ignore_count, int(b->hit_count))))
        return out_of_memory();
    }
  }
  return list.release();
}

PyObject* tracer_get_changed_bps_lists(tBPOpsData* bp) {
  Owned deleted(py.PyList_New(0)), changed(py.PyList_New(0));
  if (!deleted || !changed) return out_of_memory();
  for (tBreakpoint* b = bp->changed_head; b; b = b->next_changed) {
    bool ok =
        b->deleted
            ? append(deleted, py.Py_BuildValue("i", int(b->id)))
            : append(changed, py.Py_BuildValue("(siiiizii)", b->user_filename, b->lineno, int(b->id), int(b->enabled),
                                               int(b->temporary), b->cond, b->ignore_count, int(b->hit_count)));
    if (!ok) return out_of_memory();
  }
  PyObject* pair = py.Py_BuildValue("(OO)", deleted.get(), changed.get());
  if (!pair) return out_of_memory();
  while (tBreakpoint* b = bp->changed_head) {
    bp->changed_head = b->next_changed;
    b->on_changed_list = false;
    if (b->deleted) free_break(bp, b);
  }
  return pair;
}
