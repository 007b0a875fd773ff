// One accessor for every fact that the debugger reads from frames, thread states, code objects, tracebacks and
// generators, whatever the interpreter's version. Names that begin with borrow_ give borrowed references, those that
// begin with get_ new ones. A frame may be an object that only looks like one where a comment says "any object".
#pragma once

#include "dprintf.h"
#include "xpy_c_api.h"

// Type tests, subclasses included. A type that the running version lacks (null) matches nothing.
inline bool IsInstance(PyObject* o, PyTypeObject* type) {
  if (!o || !type) return false;
  auto* actual = FieldAt<PyTypeObject*>(o, py.pyobject_offsets.type);
  return actual == type || py.PyType_IsSubtype(actual, type);
}
inline bool is_frame(PyObject* o) { return IsInstance(o, py.PyFrame_Type_ptr); }
inline bool is_traceback(PyObject* o) { return IsInstance(o, py.PyTraceBack_Type_ptr); }
inline bool is_text(PyObject* o) {
  return IsInstance(o, py.PyUnicode_Type_ptr) || IsInstance(o, py.PyString_Type_ptr);  // the latter on Python 2 only
}

extern "C" {

// Frames.
PyFrameObject* get_frame_back(PyFrameObject* frame);  // any object
int is_outermost_frame(PyFrameObject* frame);         // any object
int get_frame_lineno(PyFrameObject* frame);
int get_frame_iblock(PyFrameObject* frame);  // -1 where the version has no block stack (3.11 and later)
PyCodeObject* get_frame_code(PyFrameObject* frame);
PyObject* get_frame_generator(PyFrameObject* frame);  // null before 3.11
PyObject* get_frame_globals(PyFrameObject* frame);    // any object
PyObject* get_frame_locals(PyFrameObject* frame);     // any object
PyObject* get_frame_builtins(PyFrameObject* frame);
PyObject* borrow_frame_trace(PyFrameObject* frame);  // any object; null for None
PyObject* get_frame_filename(PyFrameObject* frame);
PyObject* get_frame_code_name(PyFrameObject* frame);  // None without code
int is_frame_trace_lines_supported();
int set_frame_trace_lines(PyFrameObject* frame, int flag);   // any object
void set_frame_trace(PyFrameObject* frame, PyObject* func);  // null: no trace function
int get_frame_suspended_generator(PyFrameObject* frame);     // any object

// Tracebacks.
PyFrameObject* borrow_traceback_frame(PyObject* traceback);
PyFrameObject* get_traceback_frame(PyObject* traceback);
PyObject* borrow_traceback_next(PyObject* traceback);

// Thread states.
PyFrameObject* get_thread_state_frame(PyThreadState* tstate);
int get_stack_depth(PyThreadState* tstate);  // null: the calling thread's
PyObject* borrow_thread_state_traceobj(PyThreadState* tstate);
PyInterpreterState* borrow_thread_state_interp(PyThreadState* tstate);
unsigned long get_thread_state_thread_id(PyThreadState* tstate);
int get_thread_state_use_tracing(PyThreadState* tstate);
void set_thread_state_use_tracing(PyThreadState* tstate, int value);
int get_thread_state_tracing(PyThreadState* tstate);
void add_to_thread_state_tracing(PyThreadState* tstate, int n);
void increment_thread_state_tracing(PyThreadState* tstate);
void decrement_thread_state_tracing(PyThreadState* tstate);
int get_thread_state_what_event(PyThreadState* tstate);  // -1 before 3.12
// 0 when installed. Another thread's state can be given on 3.10 to 3.12 only.
int set_thread_state_trace_cfunc(PyThreadState* tstate, Py_tracefunc func, PyObject* obj);

}  // extern "C"

// The interpreter delivers no trace or monitoring events of this thread while one of these lives.
class TracingSuspended {
 public:
  explicit TracingSuspended(PyThreadState* tstate) : tstate_(tstate) { increment_thread_state_tracing(tstate_); }
  ~TracingSuspended() { decrement_thread_state_tracing(tstate_); }
  TracingSuspended(const TracingSuspended&) = delete;
  TracingSuspended& operator=(const TracingSuspended&) = delete;

 private:
  PyThreadState* tstate_;
};

extern "C" {

// Code objects and generators.
PyObject* borrow_code_name(PyCodeObject* code);
PyObject* borrow_code_filename(PyCodeObject* code);
PyObject* get_code_filename(PyCodeObject* code);
PyObject* get_code_name(PyCodeObject* code);
Py_ssize_t get_code_firstlineno(PyCodeObject* code);
int get_generator_suspended(PyObject* obj);

// Calls, conversions and look-ups.
void* lookup_python_function(const char* name);
PyObject* do_one_arg_call(PyObject* callable, PyObject* a);
PyObject* do_two_arg_call(PyObject* callable, PyObject* a, PyObject* b);
PyObject* do_three_arg_call(PyObject* callable, PyObject* a, PyObject* b, PyObject* c);
const char* text_of_pystring(PyObject* obj);       // as the next one, without a line in the log
const char* _pystring_to_c_string(PyObject* obj);  // UTF-8, borrowed from the object; null without an error
char* _pystring_to_c_string_copy(PyObject* obj);   // the caller frees it
PyObject* c_string_to_pystring(const char* text);  // the version's own str
int string_objects_equal(PyObject* a, PyObject* b);
int pyobjects_equal(PyObject* a, PyObject* b);
PyObject* get_imported_module(const char* name);

}  // extern "C"
