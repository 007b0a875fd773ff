#include "import_hook.h"

#include <errno.h>
#include <string.h>

#include "frame_names.h"
#include "names.h"
#include "new_threads.h"
#include "sub_language.h"

int install_import_hook(PyObject* module, PyObject* default_import) {
  DPRINTF(kLogCore, "********************* INSTALLING TRACE HOOK ***********************\n");
  Owned hook(py.PyObject_GetAttrString(module, "__import__"));
  Owned builtins_name(c_string_to_pystring(py.major_version == 2 ? "__builtin__" : "builtins"));
  if (!hook || !builtins_name) {
    py.PyErr_Clear();
    return 0;
  }
  if (py.PyObject_SetAttrString(hook, "__module__", builtins_name) != 0) py.PyErr_Clear();
  if (pyobjects_equal(hook, default_import) == 1) {
    py.PyErr_SetString(py.PyExc_AssertionError, "The default import hook cannot be equal to our import hook");
    return -1;
  }
  ReplaceRef(gSelf.import_hook, hook);
  Owned frame(get_thread_state_frame(py.PyThreadState_Get()));
  while (frame && !is_frame(frame)) frame = Owned(get_frame_back(frame));
  if (!frame) {
    DPRINTF(kLogCore, "Did not install __import__ hook: no PyFrame found\n");
  } else {
    Owned builtins(get_frame_builtins(frame));
    if (IsInstance(builtins, py.PyDict_Type_ptr) && py.PyDict_SetItemString(builtins, "__import__", hook) != 0)
      py.PyErr_Clear();
  }
  DPRINTF(kLogCore, "********************* DONE INSTALLING TRACE HOOK ***********************\n");
  return 0;
}

void call_import_cb(PyObject* module) {
  if (gSelf.import_cb_active || !gSelf.import_cb || gSelf.import_cb == py.Py_None) return;
  gSelf.import_cb_active = 1;
  Owned callback = Owned::Share(gSelf.import_cb);
  if (!call_server(callback, module)) drop_error(kLogInternalFailures, "Exception in the import callback\n");
  // Key frames of the sub-language may have come with the module.
  tThreadData* thread = find_current_thread_data(&gSelf.threads);
  Owned hook = Owned::Share(thread ? thread->sub_language_hook : nullptr);
  if (hook) tracer_load_sub_language_frames(hook);
  gSelf.import_cb_active = 0;
}

static void process_imported_module(PyObject* module) {
  PyThreadState* tstate = py.PyThreadState_Get();
  if (gSelf.import_cb == py.Py_None && gSelf.mutex_thread_id == kNobody)
    return tracer_xfer_module_bps(&gSelf.breakpoints, module);  // most imports find a module that is known
  tThreadData* thread = find_current_thread_data(&gSelf.threads);
  if (!thread) return;
  ThreadInUse in_use(thread);
  // Imports of the server itself come from the thread that has the mutex. Other code that isn't traced, such as that of
  // a log, must not wait for a thread that the user has stopped.
  bool held = dbgserver_mutex_held(thread);
  if (!held && gSelf.mutex_thread_id != kNobody && get_thread_state_tracing(tstate) > 0) return;
  if (!held && !acquire_dbgserver_mutex(thread, kOutsideLibrary)) {
    DPRINTF(kLogCore, "Failed to acquire mutex in process_imported_module!");
    return;
  }
  {
    TracingSuspended suspended(tstate);
    tracer_xfer_module_bps(&gSelf.breakpoints, module);
    call_import_cb(module);
  }
  if (!held) release_dbgserver_mutex(thread);
}

PyObject* _tracer_import_hook(PyObject*, PyObject* args, PyObject* kwargs) {
  int saved_errno = errno;
  PyThreadState* tstate = py.PyThreadState_Get();
  bool traced = false;
  if (gSelf.tracing && !in_unconfirmed_fork()) {
    traced = borrow_thread_state_traceobj(tstate) ||
             (get_thread_state_tracing(tstate) == 0 && trace_untraced_thread(tstate));
  }
  ++gSelf.import_hook_calls;
  Owned import = Owned::Share(gSelf.default_import);
  errno = saved_errno;
  Owned module(py.PyObject_Call(import, args, kwargs));
  saved_errno = errno;
  if (!module) {
    if (traced) {
      DPRINTF(kLogInternalFailures, "IMPORT HOOK returning NULL\n");
      DLOGEXCEPTION();
    }
  } else if (traced && gSelf.tracing && !in_unconfirmed_fork()) {
    process_imported_module(module);
  }
  errno = saved_errno;
  return module.release();
}

int tracer_top_level_call(PyFrameObject* frame) {
  if (!is_frame(frame)) return 0;
  Owned code(get_frame_code(frame));
  Owned name(code ? get_code_name(code) : nullptr);
  if (!name) return -1;
  tracer_get_full_path(&gSelf.code_objects, frame);
  const char* pathname = LookupCOPathname(&gSelf.code_objects, code);
  DPRINTF(kLogFilenames, "MODULE RELOAD DETECTION: %s\n", dprint_check_str(pathname));
  const char* text = _pystring_to_c_string(name);
  if (!text || (strcmp(text, "<module>") != 0 && strcmp(text, "?") != 0)) {
    DPRINTF(kLogFilenames, "NON-BLANK/UNKNOWN CODE NAME: %s\n", dprint_check_str(text));
    return 0;
  }
  if (!pathname) {
    DPRINTF(kLogFilenames, "NULL FILE NAME\n");
    return 0;
  }
  if (!*pathname || is_bracketed_name(pathname) || is_shell_filename(pathname)) {
    DPRINTF(kLogFilenames, "PSEUDO FILE NAME\n");
    return 0;
  }
  Owned file(c_string_to_pystring(pathname));
  if (!file || py.PyList_Append(gSelf.new_imports, file) != 0) return -1;
  DPRINTF(kLogFilenames, "ADDED TO MODULE LIST\n");
  return 0;
}
