// CInitialCallback: the interpreter calls it for every event, and it decides whether the debug server has to hear of
// it. Most events are answered after a look at the code object's state.
#include <errno.h>

#include "model.h"
#include "signals.h"

namespace {

// Turns a monitoring event into one of four answers: a failure, nothing, the disable marker, or a
// call of the second callback. Callback tries a shortcut on borrowed state and leaves the rest to
// AnswerEvent, which has Decide ask about internal code, a quiet line, the thread, its debug
// policy, a suspension and lastly SkipSecondCallback. Decide gives only a verdict; AnswerEvent
// makes the returned object of it and sends failures through FailedEvent. The int helpers share
// one convention: -1 means a pending exception, so their callers have to test the sign and not
// just the truth.
enum class Answer { kFailed, kNothing, kDisable, kAskServer };

// Each module has its own words for a step, or none. No argument is computed while nobody listens.
#define LOG_EVENT(eventsentry, eventsentrygen, ...)              \
  (!EventsAreLogged(s) || Log(s, kLogInitialMonitoringCallbacks, \
                              Either<const char*>(eventsentry, eventsentrygen) __VA_OPT__(, ) __VA_ARGS__))

// The program's errno survives what the debugger does at an event.
class KeptErrno {
 public:
  ~KeptErrno() {
    if (saved_) errno = saved_;
  }
  void Save() {
    // The first nonzero value wins: with errno 4 at the first call and 11 at the second, 4 is put
    // back.
    if (kErrnoIsKept && !saved_) saved_ = errno;
  }

 private:
  // Zero means that nothing has been saved.
  int saved_ = 0;
};

// Borrowed, as the code holds it for as long as the event lasts. Null, without an exception, if there is none yet, or
// one about which something is to be done first.
[[gnu::always_inline]] inline PyObject* PeekPerCodeObject(State& s, PyObject* code) {
  void* slot = nullptr;
  // The type is tested first because _PyCode_GetExtra sets an exception for anything but a code
  // object, and a peek must leave none.
  if (TypeOf(code) != py.PyCode_Type_ptr || s._gCodeExtraIndex == -1) return nullptr;
  if (py._PyCode_GetExtra(code, s._gCodeExtraIndex, &slot) != 0 || !slot) return nullptr;
  auto* found = static_cast<PyObject*>(slot);
  if (TypeOf(found) != s.class_types[kPerCodeObject]) return nullptr;
  auto& o = Body<CPerCodeObject>(found);
  // A state object made at count 2 is passed over once the state's count is 3; GetPerCodeObject
  // then has to supply the one to use.
  return o.fUpdatePathnameNeeded || o.resets != s.resets ? nullptr : found;
}

// Gives a reference of its own on both ways, so that the result outlasts a wait, unlike the
// borrowed one of the peek.
Owned PerCodeObjectOfEvent(State& s, PyObject* code) {
  if (PyObject* known = PeekPerCodeObject(s, code)) return Owned(NewRef(known));
  Operation operation(s, "CInitialCallback_GetPerCodeObjectCalledFromCallback() failed\n");
  Owned frame(py.PyThreadState_GetFrame(py.PyThreadState_Get()));
  // There may be no Python frame at all; None says so without being taken for an error.
  return GetPerCodeObject(s, code, py.Py_True, frame ? frame.get() : py.Py_None);
}

Owned PerThreadOfEvent(State& s) {  // None for a thread whose state is being torn down
  Owned thread = SlotGet(s);
  // A thread found without a name is asked for it again at each event until it has one. If that
  // fails, the object is still set here, which is how the lines below tell a failure from an empty
  // slot.
  if (thread && (Body<CPerThread>(thread).fThreadName != py.Py_None || FindThreadName(s, thread))) [[likely]]
    return thread;
  // Made only now, as its destructor reports whatever exception is pending, including one that
  // FindThreadName has just left.
  Operation operation(s, "CInitialCallback_GetPerThreadCalledFromCallback() failed\n");
  if (thread) return {};
  thread = GetPerThread(s, py.Py_None, py.Py_True);
  // None is handed on before a name is looked for, as there is no state object to put one into.
  return thread && (IsNone(thread) || FindThreadName(s, thread)) ? std::move(thread) : Owned();
}

// Parks the thread for as long as the debug server holds its lock.
bool SuspendIfNeeded(State& s, PyObject* per_thread) {
  Operation operation(s, "CInitialCallback_SuspendIfNeeded_direct() failed\n");
  auto& o = Body<CPerThread>(per_thread);
  int suspend = IsTrue(Read(per_thread, o.fCheckSuspendLock));
  // -1 is a failure and gives false; 0 means no suspension and gives true.
  if (suspend <= 0) return suspend == 0;
  // References of its own, since other threads run during the wait below and may change the
  // fields.
  Owned lock = Read(per_thread, o.fSuspendLock), id = Read(per_thread, o.fThreadId);
  if (!lock || !id) return Missing();
  auto log = [&](const char* line) { return Log(s, kLogThreading, line, id.get()); };
  if (!log(Either("fCheckSuspendLock is true; acquiring fSuspendLock: thread_id=%S\n",
                  "fCheckSuspendLock is true; acquiring fSuspendLock: thread_id=%S)\n")) ||
      !CallMethod(lock, "acquire"))
    return false;
  bool logged = log(Either("acquired fSuspendLock: thread_id=%S\n", "fSuspendLock acquired: thread_id=%S)\n"));
  // From here on the lock is held, so a failed log line must not end the function before the
  // release. Its exception is set aside, as no call should begin with one pending.
  Owned error(logged ? nullptr : py.PyErr_GetRaisedException());
  bool released = CallMethod(lock, "release");
  // Put back last, it takes the place of one that the release may have raised: the first failure
  // is the one reported.
  if (error) py.PyErr_SetRaisedException(error.release());
  return logged && released &&
         log(Either("released fSuspendLock: thread_id=%S\n", "fSuspendLock released: thread_id=%S)\n"));
}

// Whether a breakpoint is at the line, once breakpoints are known to be kept for the code. -1 with an exception.
[[gnu::always_inline]] inline int HasBreakpoint(PyObject* per_code, PyObject* line) {
  auto& code = Body<CPerCodeObject>(per_code);
  // Under a global lock nobody can take the set away while its size is read.
  if (py.pyobject_offsets.mutex < 0 && code.fEnabledBpLinenos && py.PySet_Size(code.fEnabledBpLinenos) == 0) return 0;
  // Read gives a reference, which keeps the set alive during the lookup even if the field is
  // changed meanwhile.
  Owned lines = Read(per_code, code.fEnabledBpLinenos);
  if (IsNone(lines)) return 1;  // another thread has just taken the set away: every line counts
  return lines ? py.PySet_Contains(lines, line) : Missing();
}

// 1: the server need not hear of the event; 0: it does.
int SkipSecondCallback(State& s, const CInitialCallback& self, PyObject* per_code, PyObject* per_thread,
                       PyObject* line) {
  auto& code = Body<CPerCodeObject>(per_code);
  auto& thread = Body<CPerThread>(per_thread);
  Py_ssize_t event = self._fEventId;
  LOG_EVENT("  CInitialCallback.SkipSecondCallback(): event id %zi; ", nullptr, event);

  // Both ways out of a frame are treated alike; a yield counts as a return for
  // fReturnEventsNeededCount.
  bool leaves = event == s.kPyReturnEventId || event == s.kPyYieldEventId;
  // For an event of another kind the fields below tell nothing, so the server is asked.
  if (!leaves && event != s.kPyStartEventId && event != s.kPyResumeEventId && event != s.kPyLineEventId) {
    LOG_EVENT("early return of False\n", nullptr);
    return 0;
  }
  // Comparing with the False object spares nearly all events the read and the truth test.
  if (thread.fSteppingEventsNeeded != py.Py_False) {
    int stepping = IsTrue(Read(per_thread, thread.fSteppingEventsNeeded));
    if (stepping > 0) LOG_EVENT("per_thread_body->fSteppingEventsNeeded is True, returning False\n", nullptr);
    // 1 becomes 0, the server is needed, and -1 stays -1. Only a false flag goes on to the next
    // question.
    if (stepping) return stepping > 0 ? 0 : -1;
  }
  if (code.fSteppingEventsNeededCount) {
    LOG_EVENT("per_code_object.fSteppingEventsNeededCount != 0, returning False\n", nullptr);
    return 0;
  }
  if (!code.fEnabledBpLinenos) return Missing();
  // None is not an empty set: it says that no line numbers are kept here, so no event of this code
  // may be skipped on their account.
  if (IsNone(code.fEnabledBpLinenos)) {
    LOG_EVENT("per_code_object.fEnabledBpLinenos is None, returning False\n", nullptr);
    return 0;
  }
  // A line event without a number cannot match a breakpoint. It passes this test and, not being a
  // return or yield, ends as skipped.
  if (event == s.kPyLineEventId && !IsNone(line)) {
    int member = HasBreakpoint(per_code, line);
    if (member > 0) return 0;
    if (member < 0) {
      if (kFailuresAreLogged) LogFailure(s, "Exception in CInitialCallback.SkipSecondCallback():\n");
      LOG_EVENT("returning -1 due to failure\n", nullptr);
      return -1;
    }
  }
  // Only events that leave the frame ask for this count: at 2, a return is reported while a start
  // of the same code is still skipped.
  if (leaves && code.fReturnEventsNeededCount) {
    LOG_EVENT("per_code_object.fReturnEventsNeededCount != 0, returning False\n", nullptr);
    return 0;
  }
  LOG_EVENT("returning True\n", nullptr);
  return 1;
}

// 1: a line at which nothing is to be stopped, whatever its thread does; 0: not so simple.
[[gnu::always_inline]] inline int IsQuietLine(State& s, const CInitialCallback& self, PyObject* per_code,
                                              PyObject* line) {
  auto& code = Body<CPerCodeObject>(per_code);
  // The thread is not looked up yet, so its own fSteppingEventsNeeded goes unread here. A line
  // gets as far as that flag only if one of these conditions holds, so whoever sets it for a
  // thread must also set fSteppingEventsNeededEveryThread or the code's count.
  if (self._fEventId != s.kPyLineEventId || self.fAnySuspendThread || self.fSteppingEventsNeededEveryThread ||
      code.fSteppingEventsNeededCount || (!kLineWithoutNumberIsQuiet && IsNone(line)) ||
      code.fEnabledBpLinenos == py.Py_None)
    return 0;
  int member = HasBreakpoint(per_code, line);
  // No breakpoint, 0, becomes 1 for quiet; a breakpoint, 1, becomes 0; -1 is kept apart, as
  // negating it would give 0.
  return member < 0 ? -1 : !member;
}

// `known` is the code object's state if it has been looked at already.
Answer Decide(State& s, PyObject* callback, PyObject* code_object, PyObject* known, PyObject* line,
              KeptErrno& kept_errno) {
  auto& self = Body<CInitialCallback>(callback);
  // Owned even if the caller knows it already, because the thread may be parked below while others
  // replace the code's state.
  Owned per_code = known ? Owned(NewRef(known)) : PerCodeObjectOfEvent(s, code_object);
  if (!per_code) return Answer::kFailed;
  // Asked before anything about the thread, so that the debugger's own code is neither parked nor
  // reported.
  if (Body<CPerCodeObject>(per_code).fIsInternal) {
    bool disable = self._fCanReturnDisable;
    bool logged = disable ? LOG_EVENT("Disabling monitoring callbacks for %R\n", "  internal code returning DISABLE\n",
                                      per_code.get())
                          : LOG_EVENT("Ignoring callback for %R\n", "  internal code returning None\n", per_code.get());
    LOG_EVENT("Initial callback -- return after check internal: %R\n", nullptr,
              disable ? s.kSysMonitoringDisable : py.Py_None);
    // A log line that could not be written leaves an exception, which must not be returned along
    // with a result.
    return !logged ? Answer::kFailed : disable ? Answer::kDisable : Answer::kNothing;
  }
  // -1 is true as well, hence the second look at the sign.
  if (int quiet = IsQuietLine(s, self, per_code, line)) return quiet > 0 ? Answer::kNothing : Answer::kFailed;

  Owned per_thread = PerThreadOfEvent(s);
  if (!per_thread) return Answer::kFailed;
  if (IsNone(per_thread)) {
    LOG_EVENT("CInitialCallback_Callback_CheckDebugPolicy(): per_thread is None\n", nullptr);
    return Answer::kNothing;
  }
  auto& thread = Body<CPerThread>(per_thread);
  // -1 is settled once and kept in the field. Where events don't ask, -1 passes the test for 0
  // below and the event goes on.
  if (kEventsAskForPolicy && thread.fDebugPolicy == -1 && !GetDebugPolicy(s, per_thread)) {
    LogFailure(s, "CInitialCallback_Callback_CheckDebugPolicy() failed\n");
    return Answer::kFailed;
  }
  if (thread.fDebugPolicy == 0) {
    bool logged = LOG_EVENT("CInitialCallback_Callback_CheckDebugPolicy(): debug_policy is 0\n",
                            "  debug policy 0 returning None\n");
    LOG_EVENT("Initial callback -- return after debug policy check: %R\n", nullptr, py.Py_None);
    return logged ? Answer::kNothing : Answer::kFailed;
  }
  // Comes after the policy, so a thread with policy 0 is never parked. errno is saved first, as
  // the wait may change it.
  if (self.fAnySuspendThread) {
    kept_errno.Save();
    if (!SuspendIfNeeded(s, per_thread)) return Answer::kFailed;
  }
  // Must follow the wait: the server may have set stepping or breakpoints while the thread was
  // parked, and these are read here afresh.
  int skip = SkipSecondCallback(s, self, per_code, per_thread, line);
  if (skip < 0) return Answer::kFailed;
  if (skip) LOG_EVENT("Initial callback -- skipping second callback\n", nullptr);
  return skip ? Answer::kNothing : Answer::kAskServer;
}

// The debug server is told, the program hears nothing.
void ReportFailureOfEvent(State& s) {
  LogFailure(s, "CInitialCallback_Callback() failed and exception suppressed\n");
  // Taken out of the thread state so that the server's function can be called without an exception
  // pending.
  Owned error(py.PyErr_GetRaisedException());
  Owned log_exception = LogExceptionOfServer(s);
  if (!log_exception) return;
  if (!error) {
    Log(s, kLogInternalFailures,
        "CallLogExceptionWithCurrentRaisedException(): PyErr_GetRaisedException() returned NULL\n");
    return;
  }
  Handling handling(error);
  if (Call(log_exception, py.Py_None, py.Py_True)) return;
  LogFailure(s, "LogException() failed and exception suppressed\n");
  // The caller returns None after this, and the interpreter does not accept a result with an
  // exception still set.
  py.PyErr_Clear();
}

// To be called with the exception pending. Null passes it on to the program; None means it has
// been dealt with here.
PyObject* FailedEvent(State& s) {
  if (py._Py_IsFinalizing()) {  // much is gone by then, and nobody left to whom it matters
    py.PyErr_Clear();
  } else if (is_raised_by_signal() || !kCallbackNeverRaises) {
    return nullptr;
  } else {
    ReportFailureOfEvent(s);
  }
  return NewNone();
}

[[gnu::noinline]] PyObject* AnswerEvent(State& s, PyObject* callback, PyObject* known, PyObject* const* args,
                                        size_t count, PyObject* names) {
  if (!IsInstance(callback, s.class_types[kInitialCallback])) return RaiseExpected("CInitialCallback", callback);
  auto& self = Body<CInitialCallback>(callback);
  if (!count) {
    py._PyErr_BadInternalCall("initial_callback.cpp", __LINE__);
    return FailedEvent(s);
  }
  if (kOtherThanCodeIsDisabled && !IsInstance(args[0], py.PyCode_Type_ptr)) {
    LOG_EVENT("Initial callback -- first arg %R is not a PyCodeObject; returning DISABLE\n", nullptr, args[0]);
    return NewRef(s.kSysMonitoringDisable);
  }
  LOG_EVENT("Initial callback called for %R\n second callback is %R\n", nullptr, args[0], self._fSecondCallback);

  // Declared ahead of the verdict so that its destructor runs after the second callback and after
  // a failure has been reported.
  KeptErrno kept_errno;
  // Only a line event has a line number as its second argument. For a start event it is an
  // instruction offset, which must not be looked up among breakpoints.
  PyObject* line = self._fEventId == s.kPyLineEventId && count > 1 ? args[1] : py.Py_None;
  switch (Decide(s, callback, args[0], known, line, kept_errno)) {
    case Answer::kFailed:
      return FailedEvent(s);
    case Answer::kNothing:
      return NewNone();
    case Answer::kDisable:
      return NewRef(s.kSysMonitoringDisable);
    case Answer::kAskServer:
      break;
  }
  LOG_EVENT("Initial callback -- invoking second callback\n", nullptr);
  // Does nothing if Decide has saved a value before parking the thread; that earlier one is the
  // program's.
  kept_errno.Save();
  Owned second = Read(callback, self._fSecondCallback);
  // The field may have been emptied by Drop during the event. That is an ordinary end and gives
  // None; otherwise an empty field is a failure.
  if (!second) return self.dropped ? NewNone() : (Missing(), FailedEvent(s));
  // The result goes back unchanged, so the server can answer with the disable marker itself.
  PyObject* result = py.PyObject_Vectorcall(second, args, count, kKeywordsArePassedOn ? names : nullptr);
  return result ? result : FailedEvent(s);
}

// The arguments are those of the event: the code object and, for a line, its number.
PyObject* Callback(PyObject* function, PyObject* const* args, size_t nargsf, PyObject* names) {
  State& s = *Body<FunctionObject>(function).state;
  PyObject* callback = Body<FunctionObject>(function).self;  // the function itself may be gone after any wait
  // A vectorcall caller may set a flag bit in the count; it has to go before the count is used.
  size_t count = nargsf & ~kArgumentsOffset;
  if (py.cached_pid != s._gThisProcessPid) return NewNone();  // a forked child, or the module is gone
  if (!callback) {                                            // called as a function of the class
    if (!count) return AnswerEvent(s, nullptr, nullptr, args, 0, names);
    // The instance comes first in such a call: of (callback, code, 12), the event's arguments are
    // the last two and the count falls from 3 to 2.
    return AnswerEvent(s, args[0], nullptr, args + 1, count - 1, names);
  }
  PyObject* per_code = nullptr;
  // The shortcut writes no log lines, so it is closed while events are logged. It reads args[1],
  // hence a count above 1, and takes only the exact class, leaving subclasses and wrong objects to
  // the check in AnswerEvent.
  if (count > 1 && !EventsAreLogged(s) && TypeOf(callback) == s.class_types[kInitialCallback]) {
    per_code = PeekPerCodeObject(s, args[0]);
    // Internal code is left to Decide, which may have to answer with the disable marker.
    if (per_code && !Body<CPerCodeObject>(per_code).fIsInternal) {
      // Nearly every event ends here: a line of known code, and no breakpoint.
      if (int quiet = IsQuietLine(s, Body<CInitialCallback>(callback), per_code, args[1]))
        return quiet > 0 ? NewNone() : FailedEvent(s);
    }
  }
  // What was found is passed along to save a second lookup; null makes Decide look for itself.
  return AnswerEvent(s, callback, per_code, args, count, names);
}

PyObject* Init(State& s, const Value* a) {
  auto& self = Body<CInitialCallback>(a[0].o);
  auto event_id = Py_ssize_t(py.PyLong_AsLongLong(a[1].o));
  bool failed = event_id == -1 && py.PyErr_Occurred();
  // -1 is also a valid integer, so only a pending exception tells a failure. After a failed event
  // id the second conversion is left out and -1 put in its place, which lets the next line catch
  // both cases.
  auto can_return_disable = failed ? -1 : Py_ssize_t(py.PyLong_AsLongLong(a[3].o));
  if (can_return_disable == -1 && py.PyErr_Occurred()) return nullptr;
  self._fEventId = event_id;
  if (kClassesHaveFinalAttributes && self._fSecondCallback) return RefuseFinal("_fSecondCallback", a[0].o);
  if (kModuleIsShown) Write(a[0].o, self._mod, s.module);
  Write(a[0].o, self._fSecondCallback, a[2].o);
  self._fCanReturnDisable = can_return_disable;
  self.fAnySuspendThread = self.fSteppingEventsNeededEveryThread = 0;
  return ResultOfInit();
}

constexpr FieldKind kSetting = Either(kInteger, kFlag);
constexpr Field kFields[] = {
    {"_mod", kObject, Either(kReadOnly, kHidden), offsetof(CInitialCallback, _mod)},
    {"_fEventId", kInteger, Either(kHidden, kWritable), offsetof(CInitialCallback, _fEventId)},
    {"_fSecondCallback", kObject, Either(kReadOnly, kFinal), offsetof(CInitialCallback, _fSecondCallback)},
    {"_fCanReturnDisable", kSetting, Either(kReadOnly, kWritable), offsetof(CInitialCallback, _fCanReturnDisable)},
    {"fAnySuspendThread", kSetting, kWritable, offsetof(CInitialCallback, fAnySuspendThread)},
    {"fSteppingEventsNeededEveryThread", kSetting, kWritable,
     offsetof(CInitialCallback, fSteppingEventsNeededEveryThread)},
};

constexpr Parameter kSelf{"self", kInstanceOf + kInitialCallback};

// Callback takes the raw vectorcall arguments through its own entry, so its parameter list is
// empty; the others get converted values.
constexpr Function kFunctions[] = {
    {"CInitialCallback___init__",
     Init,
     kMethod,
     {kSelf, {"event_id", kIntObject}, {"second_callback", kAny}, {"can_return_disable", kBool}}},
    {.name = "CInitialCallback_Callback", .call = nullptr, .kind = kMethod, .parameters = {}, .entry = Callback},
#if EVENTSENTRYGEN
    {"CInitialCallback__IsInitialCallbackLogging",
     [](State& s, const Value*) { return py.PyBool_FromLong(EventsAreLogged(s)); },
     kMethod,
     {kSelf}},
    {"CInitialCallback__SkipDetermination",
     [](State& s, const Value* a) {
       KeptErrno kept_errno;
       if (py.cached_pid != s._gThisProcessPid) return NewNone();
       // The same decision as for an event, but with no state known beforehand, and a failure
       // raises instead of going through FailedEvent.
       switch (Decide(s, a[0].o, a[1].o, nullptr, a[2].o, kept_errno)) {
         case Answer::kFailed:
           return static_cast<PyObject*>(nullptr);
         case Answer::kNothing:
           return NewNone();
         case Answer::kDisable:
           return NewRef(s.kSysMonitoringDisable);
         case Answer::kAskServer:
           break;
       }
       // False asks for the second callback, while None means that nothing is to be done.
       return NewRef(py.Py_False);
     },
     kMethod,
     {kSelf, {"code_object", kAny}, {"lineno_obj", kIntOrNone}}},
    {"CInitialCallback__SkipSecondCallback",
     [](State& s, const Value* a) {
       int skip = SkipSecondCallback(s, Body<CInitialCallback>(a[0].o), a[2].o, a[3].o, a[4].o);
       return skip < 0 ? nullptr : py.PyBool_FromLong(skip);
     },
     kMethod,
     {kSelf,
      {"code_object", kAny},
      {"per_code_object", kInstanceOf + kPerCodeObject},
      {"per_thread", kInstanceOf + kPerThread},
      {"lineno_obj", kIntOrNone}}},
    {"CInitialCallback___GetPerCodeObjectCalledFromCallback",
     [](State& s, const Value* a) { return PerCodeObjectOfEvent(s, a[1].o).release(); },
     kMethod,
     {kSelf, {"code_object", kAny}}},
    {"CInitialCallback___GetPerThreadCalledFromCallback",
     [](State& s, const Value*) { return PerThreadOfEvent(s).release(); },
     kMethod,
     {kSelf}},
    {"CInitialCallback__SuspendIfNeeded",
     [](State& s, const Value* a) { return SuspendIfNeeded(s, a[1].o) ? NewNone() : nullptr; },
     kMethod,
     {kSelf, {"per_thread", kInstanceOf + kPerThread}}},
#endif
};

constexpr Class kClass{CLASS_NAMES("CInitialCallback"), sizeof(CInitialCallback), kFields, kFunctions};

// Only leaves a mark: an event already under way may still hold the object, and AnswerEvent reads
// the mark when it finds no second callback.
void Drop(PyObject* self) { Body<CInitialCallback>(self).dropped = 1; }

}  // namespace

bool CreateInitialCallbackClass(State& s) {
  return CreateClass<kInitialCallback, kClass, Drop>(s) &&
         (!kInternalsAreShown || Set(s.class_types[kInitialCallback], "_kOffsetForGetFrameInGetPerCodeObject", Int(0)));
}
