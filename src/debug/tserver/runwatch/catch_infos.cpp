// Catch infos describe functions that catch exceptions and print them, which the user sees as unhandled ones.
#include "core.h"

// The value of an attribute, null with the error cleared when it's missing.
static Owned attribute(PyObject* o, const char* name) {
  Owned value(py.PyObject_GetAttrString(o, name));
  if (!value) py.PyErr_Clear();
  return value;
}

int set_catch_info_list(tExcData* data, PyObject* list) {
  ClearRef(data->catch_infos);
  if (!IsInstance(list, py.PyList_Type_ptr) || py.PyList_Size(list) == 0) return 0;
  Owned by_name(py.PyDict_New());
  if (!by_name) return -1;
  for (Py_ssize_t i = 0; i < py.PyList_Size(list); ++i) {
    Owned info = Owned::Share(py.PyList_GetItem(list, i));
    Owned name(py.PyObject_GetAttrString(info, "co_name"));
    if (!name) return -1;
    PyObject* infos = py.PyDict_GetItemWithError(by_name, name);
    if (!infos) {
      if (py.PyErr_Occurred()) return -1;
      Owned created(py.PyList_New(0));
      if (!created || py.PyDict_SetItem(by_name, name, created) != 0) return -1;
      infos = created;  // the dictionary holds it
    }
    if (py.PyList_Append(infos, info) != 0) return -1;
  }
  data->catch_infos = by_name.release();
  ++data->generation;
  return 0;
}

bool may_have_catch_info(tExcData* data, PyFrameObject* frame) {
  if (!data->catch_infos) return false;
  Owned code(get_frame_code(frame));
  tCodeObjectEntry* entry = LookupCodeObjectEntry(&gSelf.code_objects, code, false);
  if (entry && entry->undescribed_in == data->generation) return false;
  if (!entry || py.PyDict_Contains(data->catch_infos, borrow_code_name(code)) != 0) return true;
  entry->undescribed_in = data->generation;
  return false;
}

static bool is_star(PyObject* text) {
  const char* c = _pystring_to_c_string(text);
  return c && c[0] == '*' && !c[1];
}

enum Match { kNoMatch, kMatch, kFailure };

static Match match(PyObject* info, PyCodeObject* code, PyObject* globals) {
  Owned module = attribute(info, "mod_name"), cls = attribute(info, "containing_class");
  if (!module || !cls) return kFailure;
  if (!is_text(module)) return kNoMatch;
  if (!is_star(module)) {
    PyObject* name = IsInstance(globals, py.PyDict_Type_ptr) ? py.PyDict_GetItemString(globals, "__name__") : nullptr;
    if (!name) return kFailure;
    if (!string_objects_equal(name, module)) return kNoMatch;
  }
  DPRINTF(kLogExceptions, "  match1\n");
  if (!is_text(cls)) return kNoMatch;
  if (!is_star(cls)) {
    Owned defining(GetContainingClass(code, globals));
    Owned name(defining ? GetPyClassName(defining) : nullptr);
    if (!name || !string_objects_equal(name, cls)) return kNoMatch;
  }
  DPRINTF(kLogExceptions, "  match2\n");
  return kMatch;
}

static Owned find_catch_info(tExcData* data, PyFrameObject* frame) {
  DPRINTF(kLogExceptions, "entering find_catch_info\n");
  if (!data->catch_infos || !is_frame(frame)) {
    DPRINTF(kLogExceptions, "  null dict or not frame\n");
    return Owned();
  }
  Owned code(get_frame_code(frame)), globals(get_frame_globals(frame));
  Owned name(code ? get_code_name(code) : nullptr);
  Owned infos = Owned::Share(name ? py.PyDict_GetItem(data->catch_infos, name) : nullptr);
  if (!infos) {
    DPRINTF(kLogExceptions, "  null info_list; looking for %s\n", dprint_check_pystr(name));
    return Owned();
  }
  for (Py_ssize_t i = 0; i < py.PyList_Size(infos); ++i) {
    Owned info = Owned::Share(py.PyList_GetItem(infos, i));
    Match answer = match(info, code, globals);
    if (answer == kMatch) return info;
    if (answer == kFailure) break;
  }
  DPRINTF(kLogExceptions, "  failure\n");
  return Owned();
}

// Whether the described code prints exceptions itself, or its caller does.
enum Printer { kNobodyPrints, kFramePrints, kParentPrints };

static Printer who_prints(tExcData* data, PyFrameObject* frame) {
  SavedError saved;
  Owned info = find_catch_info(data, frame);
  if (!info) return kNobodyPrints;
  Owned prints = attribute(info, "prints"), parent = attribute(info, "parent");
  if (!prints || !parent) {
    DPRINTF(kLogExceptions, "get_prints_and_parent failed\n");
    return kNobodyPrints;
  }
  if (py.PyObject_IsTrue(prints) != 1) return kNobodyPrints;
  return py.PyObject_IsTrue(parent) == 1 ? kParentPrints : kFramePrints;
}

int frame_prints_exc(tExcData* data, PyFrameObject* frame) { return who_prints(data, frame) == kFramePrints; }

int parent_frame_prints_exc(tExcData* data, PyFrameObject* frame) {
  return is_outermost_frame(frame) || who_prints(data, frame) == kParentPrints;
}
