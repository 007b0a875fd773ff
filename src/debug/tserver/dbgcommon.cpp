/*
 * Gives a debugger one C interface to frames, tracebacks, thread states, code objects and
 * generators across Python versions. Calls go through the function table py; where a version has
 * no suitable function, fields are read at offsets kept in py, with -1 for a field that the
 * version lacks, or attributes are looked up by name. Objects from the borrow_ functions stay the
 * property of their holder, while those from the get_ functions are new references that the caller
 * must release. Failed borrowing by attribute is logged and cleared, whereas many get_ functions
 * leave the Python exception set.
 */
#include "dbgcommon.h"

#include <string.h>

#include "owned.h"

namespace {

// The name of an attribute, whose object is made at its first use and kept.
class Name {
 public:
  constexpr explicit Name(const char* text) : text_(text) {}

  // Gives a borrowed reference. If making the object fails, the result is null and the next use
  // tries again.
  PyObject* object() {
    if (!object_) object_ = c_string_to_pystring(text_);
    return object_;
  }

 private:
  const char* text_;
  PyObject* object_ = nullptr;
};

// constinit has these built at compile time, so no Python function is called before the table py
// is filled.
constinit Name f_back("f_back"), f_globals("f_globals"), f_locals("f_locals"), f_trace("f_trace"),
    f_trace_lines("f_trace_lines"), co_filename("co_filename"), co_name("co_name"), co_firstlineno("co_firstlineno"),
    co_code("co_code"), f_lasti("f_lasti"), tb_frame("tb_frame"), tb_next("tb_next"), gi_suspended("gi_suspended"),
    cr_suspended("cr_suspended");

// A new reference, or null with Python's exception still set; callers decide whether to clear it.
PyObject* GetAttrib(PyObject* o, Name& name) {
  PyObject* name_object = name.object();
  return name_object ? py.PyObject_GetAttr(o, name_object) : nullptr;
}

void LogAndClear(const char* message) {
  DPRINTF(kLogInternalFailures, message);
  DLOGEXCEPTION();
  py.PyErr_Clear();
}

// An attribute that its owner holds, without a reference of our own. A value that the look-up made would be gone.
PyObject* borrow_attrib(PyObject* o, Name& name) {
  Owned value(GetAttrib(o, name));
  // A count of 1 means that ours is the last reference, so the value would die when Owned goes out
  // of scope. Otherwise the pointer stays good as long as the owner keeps the attribute.
  if (value && RefCount(value) != 1) return value;
  LogAndClear("borrow_attrib failed\n");
  return nullptr;
}

PyObject* NullForNone(PyObject* borrowed) { return borrowed == py.Py_None ? nullptr : borrowed; }

PyObject* Call(PyObject* callable, PyObject* const* arguments, int count) {
  Owned args(py.PyTuple_New(count));
  if (!args) return nullptr;
  // PyTuple_SetItem takes over a reference, so each argument gets an extra one and the caller
  // keeps its own.
  for (int i = 0; i < count; ++i) py.PyTuple_SetItem(args, i, NewRef(arguments[i]));
  return py.PyObject_CallObject(callable, args);
}

// 3.11 tells it of generators and coroutines only, and not of asynchronous generators.
bool StandsAtYield(PyFrameObject* frame) {
  constexpr int kYieldValue = 86;
  // Each step passes null on to the next after a failure, and the exception stays set for
  // get_frame_suspended_generator to clear.
  Owned code(get_frame_code(frame)), instructions(code ? GetAttrib(code, co_code) : nullptr);
  Owned index(instructions ? GetAttrib(frame, f_lasti) : nullptr);
  // f_lasti is the byte offset of the last instruction run, so this item of co_code is its opcode.
  Owned instruction(index ? py.PyObject_GetItem(instructions, index) : nullptr);
  return instruction && py.PyLong_AsSsize_t(instruction) == kYieldValue;
}

// Up to 3.9 a frame's line number is kept up to date only while it has a trace function.
void BringLineNumberUpToDate(PyFrameObject* frame) {
  if (!PythonAtLeast(3, 10)) FieldAt<int>(frame, py.frame_offsets.lineno) = get_frame_lineno(frame);
}

}  // namespace

extern "C" {

// Frames.

// 3.11 may collect garbage when it makes the object of a frame. The code that this runs lets other threads go on, and
// the frame may be one of theirs.
struct CollectingSuspended {
  // PyGC_Disable tells whether the collector was on, so one that the program had turned off stays
  // off afterwards. The version tests come first, so other versions don't reach the call.
  bool collects = py.major_version == 3 && py.minor_version == 11 && py.PyGC_Disable();
  ~CollectingSuspended() {
    if (collects) py.PyGC_Enable();
  }
};

PyFrameObject* get_frame_back(PyFrameObject* frame) {
  // Has to be a named local: it lasts until the result has been computed, and then turns
  // collecting on again.
  CollectingSuspended suspended;
  if (is_frame(frame)) return py.PyFrame_GetBack(frame);
  // An object that stands in for a frame without being one is asked through its attributes, here
  // and in the functions below.
  Owned back(GetAttrib(frame, f_back));
  // None marks the outermost frame and becomes null. release hands our reference to the caller;
  // after a failed look-up it hands over null, with the exception set.
  return back == py.Py_None ? nullptr : back.release();
}

// The temporary Owned drops the reference at once. A failed look-up also counts as outermost.
int is_outermost_frame(PyFrameObject* frame) { return !Owned(get_frame_back(frame)); }

int get_frame_lineno(PyFrameObject* frame) { return py.PyFrame_GetLineNumber(frame); }

int get_frame_iblock(PyFrameObject* frame) {
  Py_ssize_t offset = py.frame_offsets.iblock;
  // -1 tells the caller that this version keeps no such field.
  return offset == -1 ? -1 : FieldAt<int>(frame, offset);
}

PyCodeObject* get_frame_code(PyFrameObject* frame) { return py.PyFrame_GetCode(frame); }
PyObject* get_frame_generator(PyFrameObject* frame) { return py.PyFrame_GetGenerator(frame); }
PyObject* get_frame_builtins(PyFrameObject* frame) { return py.PyFrame_GetBuiltins(frame); }

PyObject* get_frame_globals(PyFrameObject* frame) {
  return is_frame(frame) ? py.PyFrame_GetGlobals(frame) : GetAttrib(frame, f_globals);
}

PyObject* get_frame_locals(PyFrameObject* frame) {
  return is_frame(frame) ? py.PyFrame_GetLocals(frame) : GetAttrib(frame, f_locals);
}

PyObject* borrow_frame_trace(PyFrameObject* frame) {
  Py_ssize_t offset = py.frame_offsets.trace;
  // The raw field is null when no trace function is set; the attribute gives None for that, hence
  // NullForNone on the other path.
  if (offset != -1 && is_frame(frame)) return FieldAt<PyObject*>(frame, offset);
  return NullForNone(borrow_attrib(frame, f_trace));
}

PyObject* get_frame_filename(PyFrameObject* frame) {
  Owned code(get_frame_code(frame));
  return code ? GetAttrib(code, co_filename) : nullptr;
}

PyObject* get_frame_code_name(PyFrameObject* frame) {
  Owned code(get_frame_code(frame));
  return code ? GetAttrib(code, co_name) : NewNone();
}

int is_frame_trace_lines_supported() { return py.major_version == 3 && py.minor_version > 6; }

int set_frame_trace_lines(PyFrameObject* frame, int flag) {
  // Versions without the attribute report 0, like success; -1 means that setting it failed, with
  // the exception left set.
  if (!is_frame_trace_lines_supported()) return 0;
  PyObject* name = f_trace_lines.object();
  return name ? py.PyObject_SetAttr(frame, name, flag ? py.Py_True : py.Py_False) : -1;
}

void set_frame_trace(PyFrameObject* frame, PyObject* func) {
  Py_ssize_t offset = py.frame_offsets.trace;
  if (offset != -1) {
    auto& trace = FieldAt<PyObject*>(frame, offset);
    // Must come before the store: up to 3.9, PyFrame_GetLineNumber returns the stored number
    // itself once a trace function is present, and that number may be stale.
    if (!trace) BringLineNumberUpToDate(frame);
    ReplaceRef(trace, func);
    return;
  }
  PyObject* name = f_trace.object();
  // Without a known offset the attribute does the work, and None stands for no function. Nothing
  // is returned, so a failure is logged and cleared here.
  if (!name || py.PyObject_SetAttr(frame, name, func ? func : py.Py_None) != 0) {
    LogAndClear("Exception raised when setting f_trace on frame");
  }
}

// Three ways by version: the saved stack top up to 3.9, the state field in 3.10, and the frame's
// generator from 3.11 on. A missing offset gives 0.
int get_frame_suspended_generator(PyFrameObject* frame) {
  if (!is_frame(frame)) return 0;
  if (!PythonAtLeast(3, 10)) {
    Py_ssize_t offset = py.frame_offsets.stacktop;
    if (offset == -1) return 0;
    void* stacktop = FieldAt<void*>(frame, offset);
    DPRINTF(kLogCore, "STACKTOP OF FRAME: %x\n", unsigned(uintptr_t(stacktop)));
    return stacktop != nullptr;
  }
  if (!PythonAtLeast(3, 11)) {
    Py_ssize_t offset = py.frame_offsets.state;
    if (offset == -1) return 0;
    int state = FieldAt<signed char>(frame, offset);
    DPRINTF(kLogCore, "STATE OF FRAME: %i\n", state);
    return state == -1 || state == 0;  // suspended or executing
  }
  Owned generator(get_frame_generator(frame));
  // 3.12 and later ask the generator itself, while 3.11 looks at the instruction where the frame
  // stands. A frame without a generator gives 0.
  int suspended = !generator ? 0 : PythonAtLeast(3, 12) ? get_generator_suspended(generator) : StandsAtYield(frame);
  // Covers each step since the generator was fetched, so the -1 of get_generator_suspended doesn't
  // get out as a true value.
  if (py.PyErr_Occurred()) {
    LogAndClear("Failure in get_frame_suspended_generator()\n");
    return 0;
  }
  return suspended;
}

// Tracebacks.

PyFrameObject* borrow_traceback_frame(PyObject* traceback) {
  // The traceback holds its frame, so the pointer is good while the traceback lives and keeps it.
  PyObject* frame = borrow_attrib(traceback, tb_frame);
  return is_frame(frame) ? frame : nullptr;
}

PyFrameObject* get_traceback_frame(PyObject* traceback) {
  Owned frame(GetAttrib(traceback, tb_frame));
  // Released to the caller if it is a real frame; otherwise Owned drops the reference.
  return is_frame(frame) ? frame.release() : nullptr;
}

PyObject* borrow_traceback_next(PyObject* traceback) {
  PyObject* next = borrow_attrib(traceback, tb_next);
  // The last traceback has None as its next, which fails this test and ends the walk with null.
  return is_traceback(next) ? next : nullptr;
}

// Thread states.

PyFrameObject* get_thread_state_frame(PyThreadState* tstate) {
  CollectingSuspended suspended;
  return py.PyThreadState_GetFrame(tstate);
}

int get_stack_depth(PyThreadState* tstate) {
  int depth = 0;
  // A null tstate means the calling thread. The next frame is fetched while the current one is
  // still held, and just then is the old reference given up. A thread with no frame has depth 0.
  for (Owned frame(get_thread_state_frame(tstate ? tstate : py.PyThreadState_Get())); frame;
       frame = Owned(get_frame_back(frame))) {
    ++depth;
  }
  return depth;
}

PyObject* borrow_thread_state_traceobj(PyThreadState* tstate) {
  return FieldAt<PyObject*>(tstate, py.tstate_offsets.c_traceobj);
}

PyInterpreterState* borrow_thread_state_interp(PyThreadState* tstate) {
  return py.PyThreadState_GetInterpreter(tstate);
}

unsigned long get_thread_state_thread_id(PyThreadState* tstate) {
  return FieldAt<unsigned long>(tstate, py.tstate_offsets.thread_id);
}

int get_thread_state_use_tracing(PyThreadState* tstate) {
  Py_ssize_t offset = py.tstate_offsets.use_tracing;
  // Without the field the answer is 1, so a caller that tests it goes on as if tracing were in
  // use.
  return offset == -1 ? 1 : FieldAt<int>(tstate, offset);
}

void set_thread_state_use_tracing(PyThreadState* tstate, int value) {
  Py_ssize_t offset = py.tstate_offsets.use_tracing;
  if (offset != -1) FieldAt<int>(tstate, offset) = value;
}

int get_thread_state_tracing(PyThreadState* tstate) { return FieldAt<int>(tstate, py.tstate_offsets.tracing); }

void add_to_thread_state_tracing(PyThreadState* tstate, int n) {
  // One of the two loops runs at most: 2 enters twice, -2 leaves twice, 0 does nothing. Changes
  // must balance, or the thread stays marked as tracing.
  for (; n > 0; --n) increment_thread_state_tracing(tstate);
  for (; n < 0; ++n) decrement_thread_state_tracing(tstate);
}

void increment_thread_state_tracing(PyThreadState* tstate) { py.PyThreadState_EnterTracing(tstate); }
void decrement_thread_state_tracing(PyThreadState* tstate) { py.PyThreadState_LeaveTracing(tstate); }

int get_thread_state_what_event(PyThreadState* tstate) {
  Py_ssize_t offset = py.tstate_offsets.what_event;
  return offset == -1 ? -1 : FieldAt<int>(tstate, offset);
}

int set_thread_state_trace_cfunc(PyThreadState* tstate, Py_tracefunc func, PyObject* obj) {
  // PyEval_SetTrace acts on the calling thread, so it can serve no other thread state.
  if (tstate == py.PyThreadState_Get()) {
    py.PyEval_SetTrace(func, obj);
    return 0;
  }
  // Another thread's function can be set from 3.10 to 3.12; elsewhere -1 tells the caller that
  // nothing was changed.
  if (!PythonAtLeast(3, 10) || PythonAtLeast(3, 13)) return -1;
  int result = py._PyEval_SetTrace(tstate, func, obj);
  // The caller learns of the failure from the result, so the exception must not stay pending.
  if (result != 0 && py.PyErr_Occurred()) LogAndClear("_PyEval_SetTrace raised exception\n");
  return result;
}

// Code objects and generators.

PyObject* borrow_code_name(PyCodeObject* code) { return borrow_attrib(code, co_name); }
PyObject* borrow_code_filename(PyCodeObject* code) { return borrow_attrib(code, co_filename); }
PyObject* get_code_filename(PyCodeObject* code) { return GetAttrib(code, co_filename); }

PyObject* get_code_name(PyCodeObject* code) {
  // Going through the borrowed form means that a failure is logged and cleared, unlike in
  // get_code_filename, which leaves the exception set. XIncRef is used because name may be null.
  PyObject* name = borrow_code_name(code);
  XIncRef(name);
  return name;
}

Py_ssize_t get_code_firstlineno(PyCodeObject* code) {
  Owned lineno(GetAttrib(code, co_firstlineno));
  Py_ssize_t result = -1;
  if (lineno) result = py.PyInt_AsSsize_t ? py.PyInt_AsSsize_t(lineno) : py.PyLong_AsSsize_t(lineno);
  // -1 may be a number or a failure, and the pending exception tells which. It is logged but stays
  // set for the caller.
  if (result == -1 && py.PyErr_Occurred()) {
    DPRINTF(kLogInternalFailures, "get_code_firstlineno");
    DLOGEXCEPTION();
  }
  return result;
}

// 1 or 0 for generators and coroutines, 0 for other objects, and -1 with an exception set if the
// look-up fails. The two attributes exist from 3.11 on.
int get_generator_suspended(PyObject* obj) {
  bool generator = IsInstance(obj, py.PyGen_Type_ptr);
  if (!generator && !IsInstance(obj, py.PyCoro_Type_ptr)) return 0;
  Owned suspended(GetAttrib(obj, generator ? gi_suspended : cr_suspended));
  return suspended ? py.PyObject_IsTrue(suspended) : -1;
}

// Calls, conversions and look-ups.

void* lookup_python_function(const char* name) { return XPy_LookupPythonFunction(name); }

PyObject* do_one_arg_call(PyObject* callable, PyObject* a) { return Call(callable, &a, 1); }

PyObject* do_two_arg_call(PyObject* callable, PyObject* a, PyObject* b) {
  PyObject* const arguments[] = {a, b};
  return Call(callable, arguments, 2);
}

PyObject* do_three_arg_call(PyObject* callable, PyObject* a, PyObject* b, PyObject* c) {
  PyObject* const arguments[] = {a, b, c};
  return Call(callable, arguments, 3);
}

const char* text_of_pystring(PyObject* obj) {
  // The text belongs to the object and must not be freed or used after it is gone. Failure gives
  // null with the exception cleared.
  const char* text = py.major_version == 2 ? py.PyString_AsString(obj) : py._PyUnicode_AsString(obj);
  if (!text) py.PyErr_Clear();
  return text;
}

const char* _pystring_to_c_string(PyObject* obj) {
  const char* text = text_of_pystring(obj);
  if (!text) DPRINTF(kLogFilenames, "FAILURE: Could not convert unicode to UTF-8: %s", dprint_check_pystr(obj));
  return text;
}

char* _pystring_to_c_string_copy(PyObject* obj) {
  const char* text = _pystring_to_c_string(obj);
  if (!text) return nullptr;
  // The copy outlives the object; the caller must release it with free.
  char* copy = strdup(text);
  if (!copy) {
    DPRINTF(kLogFilenames, "FAILURE: Out of memory copying string: %s", dprint_check_pystr(obj));
    py.PyErr_Clear();
  }
  return copy;
}

PyObject* c_string_to_pystring(const char* text) {
  return py.major_version == 2 ? py.PyString_FromString(text) : py.PyUnicode_FromString(text);
}

int string_objects_equal(PyObject* a, PyObject* b) {
  if (!is_text(a) || !is_text(b)) return 0;
  const char* a_text = _pystring_to_c_string(a);
  const char* b_text = _pystring_to_c_string(b);
  // Text that can't be converted equals nothing, not even itself.
  return a_text && b_text && !strcmp(a_text, b_text);
}

int pyobjects_equal(PyObject* a, PyObject* b) { return XPy_PyObjectsEqual(a, b); }

PyObject* get_imported_module(const char* name) {
  PyObject* modules = py.PySys_GetObject("modules");
  if (!modules) return nullptr;
  // PySys_GetObject lends its result, so a reference is held while the key is made and looked up,
  // which may run other code.
  Owned held(NewRef(modules));
  Owned key(c_string_to_pystring(name));
  // Looks in sys.modules without importing. A missing module gives null with KeyError set.
  return key ? py.PyObject_GetItem(held, key) : nullptr;
}

}  // extern "C"
