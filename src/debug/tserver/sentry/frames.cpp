// Which names are files, and which frames are the program's own.
#include <strings.h>

#include <string_view>

#include "model.h"

PathnameKind GetPathnameKind(State& s, PyObject* pathname) {
  Operation operation(s, "Exception in GetPathnameKind_direct\n");
  Utf8 name(pathname);
  if (!name) {
    if (pathname) Raise(py.PyExc_TypeError, "pathname must be text");
    return kNoText;
  }
  std::string_view text(name.text(), size_t(name.size()));
  if (text.empty()) return kPseudoPathname;
  if (text.front() == '<' && text.back() == '>')
    return text.starts_with(kFrozenPrefix) ? kFrozenImportLibPathname : kPseudoPathname;
  return text.starts_with("x-vexaide-python-shell://") ? kVexaShellPathname : kRegularPathname;
}

int IsInternalPathname(State& s, PyObject* pathname) {
  if (!pathname) return Missing();
  if (IsNone(pathname)) return 0;
  if (!IsInstance(pathname, py.PyUnicode_Type_ptr)) {
    Log(s, kLogInternalFailures,
        Either("IsInternalPathname() called with non-str instance: %R\n", (const char*)nullptr), pathname);
    return 0;
  }
  Owned internal = Read(s.module, s._gInternalPathnameDict);
  if (!internal) return Missing();
  Owned key = InSystemCase(s, pathname);
  return key ? py.PyDict_GetItem(internal, key) != nullptr : -1;
}

// The frame that runs the code, or None. eventsentry trusts its caller to give that one.
static Owned FindFrameOfCode(PyObject* code, PyObject* frame) {
  if (!kCodeOfFrameIsSearched) return Owned(NewRef(is_frame(frame) ? frame : py.Py_None));
  Owned f(NewRef(frame));
  for (int steps_left = 100; f && !IsNone(f); --steps_left) {
    Owned running = Get(f, "f_code");
    if (!running || running == code) return running ? std::move(f) : Owned();
    if (steps_left == 0) return Owned(NewNone());
    f = Get(f, "f_back");
  }
  return f;
}

// What the import system knows about frozen code whose source is there after all.
static Owned FileOfFrozenCode(PyObject* code, PyObject* frame) {
  Owned f = FindFrameOfCode(code, frame);
  if (!f || IsNone(f)) return f;
  return CallMethod(Get(f, "f_globals"), "get", Text("__file__"));
}

Owned PruneCompiledName(PyObject* pathname) {
  Utf8 name(pathname);
  if (!name) return Raise(py.PyExc_TypeError, "pathname must be text");
  const char* ending = name.text() + name.size() - 4;
  bool compiled = name.size() >= 4 && name.size() > kLongestNameNotPruned &&
                  (!strcasecmp(ending, ".pyc") || (kOptimizedNamesArePruned && !strcasecmp(ending, ".pyo")));
  if (!compiled) return Owned(NewRef(pathname));
  Owned all_but_one(py.PySlice_New(nullptr, Int(-1), nullptr));
  return Owned(all_but_one ? py.PyObject_GetItem(pathname, all_but_one) : nullptr);
}

Owned PathnameToUse(State& s, PyObject* code, PyObject* frame, bool canonical) {
  Operation operation(s, "Exception in CPerCodeObject_GetPathnameToUse_direct()\n");
  Owned pathname = Get(code, "co_filename");
  PathnameKind kind = GetPathnameKind(s, pathname);
  if (kind == kNoText) return {};
  if (kind == kFrozenImportLibPathname) {
    Owned file = FileOfFrozenCode(code, frame);
    if (!file) return {};
    if (!IsNone(file)) pathname = std::move(file);
  }
  pathname = PruneCompiledName(pathname);
  if (!pathname) return {};
  return canonical ? CanonicalPathnameOfCode(s, pathname, kind) : PathnameToReport(s, pathname, kind);
}

int IsInternalFrame(State& s, PyObject* frame) {
  Operation operation(s, "Exception in IsInternalFrame_direct\n");
  if (kIsInternalFrameMakesState && !is_frame(frame)) return 0;
  Owned code = Get(frame, "f_code");
  if (!code) return -1;
  Owned known = GetPerCodeObject(s, code, kIsInternalFrameMakesState ? py.Py_True : py.Py_False, frame);
  if (!known) return -1;
  if (!IsNone(known)) return Body<CPerCodeObject>(known).fIsInternal != 0;
  return IsInternalPathname(s, PathnameToUse(s, code, frame, true));
}

static Owned SkipInternalFrames(State& s, Owned frame) {  // null with an exception, or at the end of the stack
  Operation operation(s, "Exception in GetNonInternalFrame_direct\n");
  while (frame) {
    int internal = IsInternalFrame(s, frame);
    if (internal < 0) return {};
    if (!internal) break;
    frame = Owned(get_frame_back(frame));
  }
  return frame;
}

Owned GetNonInternalFrame(State& s, int64_t back_count) {
  // Native functions have no frame: the current one is that of the Python code that asks.
  Owned frame = SkipInternalFrames(s, Owned(py.PyThreadState_GetFrame(py.PyThreadState_Get())));
  for (; frame && back_count > 0; --back_count) frame = SkipInternalFrames(s, Owned(get_frame_back(frame)));
  if (!frame && !py.PyErr_Occurred()) return Owned(NewNone());
  return frame;
}
