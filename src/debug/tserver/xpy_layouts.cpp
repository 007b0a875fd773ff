// Finds where the running interpreter keeps the fields that it has no functions for.
#include <string.h>

#include <initializer_list>

#include "xpy_binding.h"

namespace {

constexpr Py_ssize_t P = sizeof(void*);
constexpr char kObjectHead[] = "<PyObject_HEAD>";
constexpr char kVarObjectHead[] = "<PyObject_VAR_HEAD>";

#include "xpy_layouts.inc"

// The size of the object header is measured, so layouts that begin with it fit every build. Below 1: not known.
Py_ssize_t SizeOf(const XPy_FieldWithSize& field) {
  bool head = !strcmp(field.name, kObjectHead), var_head = !strcmp(field.name, kVarObjectHead);
  if (!head && !var_head) return field.size;
  if (py.pyobject_offsets.type < 1) return -1;
  return py.pyobject_offsets.type + (head ? P : 2 * P);
}

Py_ssize_t FindSizeOfAllFields(const XPy_FieldWithSize* layout) {
  Py_ssize_t size = FindFieldOffsetMissingOk(nullptr, layout);
  if (size == -1) Report("Unable to find size of all fields\n");
  return size;
}

// Some sizes depend on other layouts.
void SetSize(XPy_FieldWithSize* layout, const char* name, const XPy_FieldWithSize* contents) {
  while (layout->name && strcmp(layout->name, name)) ++layout;
  if (layout->name) layout->size = FindSizeOfAllFields(contents);
}

template <typename Record>
void AllMissing(Record& offsets) {
  memset(&offsets, 0xff, sizeof offsets);
}

const XPy_FieldWithSize* FrameLayout() {
  if (PythonAtLeast(3, 11)) return nullptr;
  if (PythonAtLeast(3, 10)) return frame_fields_py3d10;
  if (PythonAtLeast(3, 7)) return frame_fields_py3d7;
  if (PythonAtLeast(3, 4)) return frame_fields_py3d4;
  return frame_fields_pre_py3d4;
}

const XPy_FieldWithSize* ThreadStateLayout() {
  static const XPy_FieldWithSize* const from_3_10[] = {py3d10_tstate_fields, py3d11_tstate_fields,
                                                       py3d12_tstate_fields, py3d13_tstate_fields,
                                                       py3d14_tstate_fields, py3d15_tstate_fields};
  if (PythonAtLeast(3, 16)) return nullptr;
  if (PythonAtLeast(3, 10)) return from_3_10[py.minor_version - 10];
  if (PythonAtLeast(3, 7)) return py3d7_tstate_fields;
  if (PythonAtLeast(3, 4)) return py3d4_tstate_fields;
  return PythonAtLeast(3, 0) ? py3d0_tstate_fields : py2_tstate_fields;
}

}  // namespace

const XPy_FieldWithSize* const py3_module_def_layout = py3_mod_def_fields;

// With a null name: the size of all fields together.
Py_ssize_t FindFieldOffsetMissingOk(const char* name, const XPy_FieldWithSize* layout) {
  Py_ssize_t offset = 0;
  for (const XPy_FieldWithSize* field = layout; field->name; ++field) {
    Py_ssize_t size = SizeOf(*field);
    if (size < 1) return -1;
    Py_ssize_t alignment = size < P ? size : P;
    if (field != layout) offset = (offset + alignment - 1) / alignment * alignment;
    if (name && !strcmp(field->name, name)) return offset;
    offset += size;
  }
  return name ? -1 : offset;
}

Py_ssize_t FindFieldOffset(const char* name, const XPy_FieldWithSize* layout) {
  Py_ssize_t offset = FindFieldOffsetMissingOk(name, layout);
  if (offset == -1) Report("Unable to find field offset for: %s\n", name);
  return offset;
}

void FindObjectOffsets(bool free_threaded) {
  auto& offsets = py.pyobject_offsets;
  AllMissing(offsets);
  if (free_threaded) {
    offsets.type = FindFieldOffset("ob_type", free_t_pyobject_fields);
    offsets.mutex = FindFieldOffset("ob_mutex", free_t_pyobject_fields);
    offsets.flags = FindFieldOffset("ob_flags", free_t_pyobject_fields);
    offsets.ref_local = FindFieldOffset("ob_ref_local", free_t_pyobject_fields);
    offsets.ref_shared = FindFieldOffset("ob_ref_shared", free_t_pyobject_fields);
  } else {
    const XPy_FieldWithSize* layout = PythonAtLeast(3, 14)   ? py314_pyobject_fields
                                      : PythonAtLeast(3, 12) ? py312_13_pyobject_fields
                                                             : pre312_pyobject_fields;
    offsets.refcnt = FindFieldOffset("ob_refcnt", layout);
    offsets.type = FindFieldOffset("ob_type", layout);
    if (PythonAtLeast(3, 14) && P == 8) {
      offsets.overflow = FindFieldOffset("ob_overflow", layout);
      offsets.flags = FindFieldOffset("ob_flags", layout);
    }
  }
  if (py.pydebug_build) {
    for (auto* offset : {&offsets.refcnt, &offsets.type, &offsets.mutex, &offsets.overflow, &offsets.flags,
                         &offsets.ref_local, &offsets.ref_shared}) {
      if (*offset != -1) *offset += 2 * P;
    }
  }
  XPY_LOG("pyobject_offsets: refcnt=%i type=%i mutex=%i overflow=%i flags=%i\n", int(offsets.refcnt), int(offsets.type),
          int(offsets.mutex), int(offsets.overflow), int(offsets.flags));
}

void FindTypeObjectOffsets() {
  if (!PythonAtLeast(3, 8)) return;
  auto& offsets = py.typeobject_offsets;
#define FIND(field) offsets.field = FindFieldOffset(#field, typeobject_fields)
  FIND(tp_basicsize);
  FIND(tp_vectorcall_offset);
  FIND(tp_flags);
  FIND(tp_base);
  FIND(tp_traverse);
  FIND(tp_clear);
  FIND(tp_init);
  FIND(tp_finalize);
  FIND(tp_dict);
#undef FIND
#if defined(__x86_64__) && defined(__linux__)
  py.max_align = 32;
#elif defined(__i386__)
  py.max_align = 12;
#else
  py.max_align = 16;
#endif
  XPY_LOG("typeobject: tp_basicsize offset = %i, tp_vectorcall_offset offset = %i, max_align = %i\n",
          int(offsets.tp_basicsize), int(offsets.tp_vectorcall_offset), int(py.max_align));
}

void FindFrameOffsets() {
  auto& offsets = py.frame_offsets;
  AllMissing(offsets);
  if (const XPy_FieldWithSize* layout = FrameLayout()) {
    offsets.lineno = FindFieldOffset("f_lineno", layout);
    offsets.code = FindFieldOffset("f_code", layout);
    offsets.builtins = FindFieldOffset("f_builtins", layout);
    offsets.trace = FindFieldOffset("f_trace", layout);
    offsets.iblock = FindFieldOffset("f_iblock", layout);
    offsets.locals = FindFieldOffset("f_locals", layout);
    offsets.globals = FindFieldOffset("f_globals", layout);
    offsets.back = FindFieldOffset("f_back", layout);
    if (PythonAtLeast(3, 10)) {
      offsets.state = FindFieldOffset("f_state", layout);
    } else {
      offsets.stacktop = FindFieldOffset("f_stacktop", layout);
    }
  }

  auto& current_frame = py.cframe_offsets.current_frame;
  current_frame = -1;
  if (py.major_version != 3) return;
  if (py.minor_version == 10 || py.minor_version == 11) {
    current_frame = FindFieldOffset("current_frame", py3d10_cframe_fields);
  } else if (py.minor_version == 12) {
    current_frame = FindFieldOffset("current_frame", py3d12_cframe_fields);
  }
}

bool FindThreadStateOffsets() {
  const XPy_FieldWithSize* layout = ThreadStateLayout();
  if (!layout) return false;
  auto& offsets = py.tstate_offsets;
  AllMissing(offsets);
  offsets.next = FindFieldOffset("next", layout);
  offsets.interp = FindFieldOffset("interp", layout);
  offsets.status = FindFieldOffsetMissingOk("_status", layout);
  offsets.c_tracefunc = FindFieldOffset("c_tracefunc", layout);
  offsets.c_traceobj = FindFieldOffset("c_traceobj", layout);
  offsets.tracing = FindFieldOffset("tracing", layout);
  offsets.use_tracing = FindFieldOffsetMissingOk("use_tracing", layout);
  offsets.thread_id = FindFieldOffset("thread_id", layout);
  offsets.dict = FindFieldOffset("dict", layout);
  offsets.what_event = FindFieldOffsetMissingOk("what_event", layout);
  const char* remaining = PythonAtLeast(3, 12) ? "py_recursion_remaining" : "recursion_remaining";
  offsets.recursion_remaining = FindFieldOffsetMissingOk(remaining, layout);
  // From 3.13 on the thread state points at the current frame itself.
  if (PythonAtLeast(3, 13)) {
    offsets.cframe = FindFieldOffset("current_frame", layout);
  } else if (PythonAtLeast(3, 11)) {
    offsets.cframe = FindFieldOffset("cframe", layout);
  } else {
    offsets.frame = FindFieldOffset("frame", layout);
  }
  return true;
}

void FindInterpreterStateOffsets() {
  auto& eval_frame = py.interpreter_state_offsets.eval_frame;
  eval_frame = -1;
  if (py.major_version != 3) return;
  switch (py.minor_version) {
    case 6:
      eval_frame = FindFieldOffset("eval_frame", py3d6_interpreter_state_fields);
      break;
    case 7:
      SetSize(py3d7_interpreter_state_fields, "core_config", py3d7_core_config_fields);
      SetSize(py3d7_interpreter_state_fields, "config", py3d7_main_interpreter_config_fields);
      eval_frame = FindFieldOffset("eval_frame", py3d7_interpreter_state_fields);
      break;
    case 8:
      SetSize(py3d8_interpreter_state_fields, "config", py3d8_pyconfig_fields);
      eval_frame = FindFieldOffset("eval_frame", py3d8_interpreter_state_fields);
      break;
  }
}
