// The debugger's model of a program that the interpreter itself watches. There is one state object for each code
// object, file and thread of the program. The debug server sets their fields; each event is decided by reading them.
//
// Unless a comment says otherwise, null means that an exception is pending, and None that there is nothing.
#pragma once

#include "classes.h"
#include "dbgcommon.h"
#include "fileops.h"

// What the module knows. Attributes of the module and fields here have the same names.
struct State {
  PyObject *kSysMonitoringDisable, *_gThreadingModule, *_gThreadStateDictKey;
  PyObject* _gInternalPathnameDict;  // its keys are the canonical pathnames of the debugger's own files
  PyObject* function_type;
  PyObject* name_callback_name;  // of the class attribute that is asked at the events of threads without a name
  PyObject* class_types[kClassCount];
#if EVENTSENTRYGEN
#define ATTRIBUTE(name) PyObject* name;
#include "eventsentrygen/attributes.inc"
#undef ATTRIBUTE
#else
  PyObject *_gLog, *_gLogException;
#endif
  PyObject* module;  // borrowed; the end of what the state holds references to
  const Class* classes[kClassCount];
  Py_ssize_t kPyLineEventId, kPyStartEventId, kPyReturnEventId, kPyYieldEventId, kPyResumeEventId;
  Py_ssize_t _gCodeExtraIndex;  // of the slot in which a code object holds its state; -1: none
  Py_ssize_t _gThisProcessPid;  // 0 once the module has been cleared
  Py_ssize_t resets;            // state objects of an earlier count are out of use
  Py_tss_t* _gPerThreadTssKey;
#if EVENTSENTRYGEN
  Py_ssize_t _gDPrintfMask;
#else
  tDPData* _gDPData;
  tFileOpsData* _gCanonicalPathnameData;
#endif
};

struct CInitialCallback {
  PyObject *_mod, *_fSecondCallback;
  Py_ssize_t _fEventId, _fCanReturnDisable;
  Py_ssize_t fAnySuspendThread, fSteppingEventsNeededEveryThread;
  Py_ssize_t dropped;  // by the server, though an event may still use it
};

struct CPerCodeObject {
  PyObject *fCodeObjectWeakRef, *fPathnameToReport, *fCanonicalPathname;
  PyObject* fEnabledBpLinenos;  // None or a set
  Py_ssize_t fSteppingEventsNeededCount, fReturnEventsNeededCount;
  Py_ssize_t fIsInternalKnown, fIsInternal;
  Py_ssize_t fUpdatePathnameNeeded;  // made without a frame, which may know a better name
  Py_ssize_t resets;
};

struct CPerFile {
  PyObject *fCanonicalPathname, *fBpSetByLineno, *fKnownPerCodeObjects, *fChecksum;
};

struct ThreadRecord;

struct CPerThread {
  PyObject *mod, *fThreadId;
  PyObject *fOuterMostFrame, *fStopFrame, *fDontStopLinenoRange, *fReturnFrame;
  PyObject *fSteppingEventsNeeded, *fStopAtNextLine, *fCheckSuspendLock, *fExitingWithException;  // flags
  PyObject *fSuspendLock, *fThreadName, *fSteppingCodeObjects;
  Py_ssize_t fDebugPolicy;       // -1: not known
  ThreadRecord* _fPyTssDataPtr;  // in its thread's slot
  void* thread_dict;             // the thread-state dict that tells of the thread's end
  Py_ssize_t resets;
};

// --- initial_callback.cpp, code_objects.cpp, files.cpp, threads.cpp: the classes
bool CreateInitialCallbackClass(State& s);
bool CreatePerCodeObjectClass(State& s);
bool CreatePerFileClass(State& s);
bool CreatePerThreadClass(State& s);

// --- code_objects.cpp
Owned FindPerCodeObject(State& s, PyObject* code);  // or None
Owned GetPerCodeObject(State& s, PyObject* code, PyObject* create, PyObject* frame);

// --- files.cpp
Owned GetPerFile(State& s, PyObject* pathname, PyObject* create);

// --- threads.cpp
Owned GetPerThread(State& s, PyObject* thread_id, PyObject* create);
bool FindThreadName(State& s, PyObject* per_thread);
bool GetDebugPolicy(State& s, PyObject* per_thread);  // into the field
Owned CurrentIdent();
void SetThreadDefaults(PyObject* per_thread);
// To be called when the thread state lets go of what tells of its end.
void NoteEndOfThreadState(State& s, PyObject* per_thread);

// --- thread_slot.cpp: each thread's slot remembers its state object, so that an event finds it at once
struct ThreadRecord {
  PyObject* per_thread;   // null: out of use
  PyThreadState* tstate;  // one system thread may have several, one after the other
};
Owned SlotGet(State& s);  // null, without an exception, when there is none
void SlotStore(State& s, PyObject* per_thread);
void SlotClear(State& s);
void SlotForget(CPerThread& thread);            // what is in a slot is out of use; also from another thread
void SlotDetach(State& s, CPerThread& thread);  // the same, and frees the slot's record if nobody else will
// Python code may still run in a thread whose thread state is being torn down, and must not give it a new state object.
void SlotMarkEnding(State& s);
bool IsEnding(State& s);

// --- thread_end.cpp, of each module
bool CreateThreadEndClasses(State& s);
// In the registry, and for its end if it is the calling thread's. Gives the object that is registered then, which may
// be one that another thread has been faster with, unless that is to be replaced.
Owned RegisterThread(State& s, PyObject* per_thread, bool replace);
bool WatchThreadEnd(State& s, PyObject* per_thread);  // of the calling thread's object, unless that is done
#if EVENTSENTRYGEN
PyObject* DiscardPerThread(State& s, const Value* arguments);
Owned GetThreadStateDict(State& s);  // or None
#endif
Owned PerThreadOfThreadStateDict(State& s);           // null, without an exception, when there is none
bool MayCreateThread(State& s, PyObject* thread_id);  // false also with an exception
void FinishThread(State& s, PyObject* per_thread);    // its state object is of no more use
bool ForgetThreads(State& s);                         // for reset()
bool ForgetBusyThreads(State& s);                     // in a forked child, which doesn't have them

// --- pathnames.cpp, of each module
enum PathnameKind {
  kNoText = -1,
  kRegularPathname = 0,
  kFrozenImportLibPathname = 3,
  kPseudoPathname = 4,
  kVexaShellPathname = 5
};
bool CreatePathnameTables(State& s);
bool ResetPathnames(State& s);
Owned LookupCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum);
Owned RegisterCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum, PyObject* kind);
Owned GetCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum);
Owned CanonicalPathnameOfCode(State& s, PyObject* pathname, PathnameKind kind);
Owned PathnameToReport(State& s, PyObject* pathname, PathnameKind kind);
Owned InSystemCase(State& s, PyObject* pathname);
Owned GetChecksum(State& s, PyObject* pathname);
Owned GetChecksumCallback(State& s);
bool SetChecksumCallback(State& s, PyObject* callback);

// --- frames.cpp
PathnameKind GetPathnameKind(State& s, PyObject* pathname);
int IsInternalPathname(State& s, PyObject* pathname);
Owned PathnameToUse(State& s, PyObject* code, PyObject* frame, bool canonical);
Owned PruneCompiledName(PyObject* pathname);  // without the last letter of ".pyc"
int IsInternalFrame(State& s, PyObject* frame);
Owned GetNonInternalFrame(State& s, int64_t back_count);

// --- log.cpp, of each module
inline bool EventsAreLogged(State& s) {
#if EVENTSENTRYGEN
  return s._gDPrintfFile != py.Py_None;
#else
  return s._gDPData->initial_monitoring_callbacks;
#endif
}
bool IsLogged(State& s, int64_t domains);
// By the interpreter's formats. Null: this module has no line there.
bool Log(State& s, int64_t domains, const char* format, ...);
void LogFailure(State& s, const char* line);  // with the pending exception, which stays pending
bool AddToThreadStateTracing(State& s, PyObject* count);
inline bool AddToThreadStateTracing(State& s, int count) { return AddToThreadStateTracing(s, Int(count)); }
bool SetLogFile(State& s, PyObject* file, Value fileno, Value win32_handle);
bool SetLogMask(State& s, int64_t mask);
int64_t GetLogMask(State& s);
bool ResetLog(State& s);
Owned LogExceptionOfServer(State& s);

// Names an operation in the log if it fails.
class Operation {
 public:
  Operation(State& s, const char* failure) : s_(s), failure_(failure) {}
  ~Operation() {
    if (kFailuresAreLogged && py.PyErr_Occurred()) LogFailure(s_, failure_);
  }
  Operation(const Operation&) = delete;
  Operation& operator=(const Operation&) = delete;

 private:
  State& s_;
  const char* failure_;
};

// --- functions.cpp
// Calls the server's callback with an object. The interpreter reports no events of it.
bool CallUnobserved(State& s, PyObject* callback, PyObject* o);
bool AddFunctions(State& s, std::span<const Function> functions);
bool AddSharedFunctions(State& s);  // and constants

// --- lifecycle.cpp
PyObject* InitModule(XPyModuleDef& def);
bool StartModel(State& s, PyObject* sys_monitoring);  // everything that both modules have
int VisitModel(PyObject* module, visitproc visit, void* arg);
int ClearModel(PyObject* module);

// --- module.cpp, of each module
bool AddToModule(State& s, const char* name, PyObject* value);
