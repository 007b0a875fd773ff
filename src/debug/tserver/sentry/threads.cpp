// CPerThread: how the debug server steps, stops and suspends one thread.
#include "model.h"

namespace {

Owned Registry(State& s) { return ClassAttribute(s, kPerThread, "_fPerThreadDict"); }

Owned CreateThreadingLock(State& s) {
  Operation operation(s, "Exception in CreateThreadingLock()\n");
  return CallMethod(Read(s.module, s._gThreadingModule), "Lock");
}

Owned RegisterNewPerThread(State& s, PyObject* self, bool replace) {
  Operation operation(s, "Exception in CPerThread_RegisterPerThread_direct()\n");
  Owned registered = RegisterThread(s, self, replace);
  bool done = registered && (registered != self ||
                             CallUnobserved(s, ClassAttribute(s, kPerThread, "_fNewPerThreadCreatedCallback"), self));
  return done ? std::move(registered) : Owned();
}

// Gives the object that is registered then.
Owned Setup(State& s, PyObject* self, int64_t thread_id, bool replace) {
  auto& o = Body<CPerThread>(self);
  Owned id = Int(thread_id), lock = CreateThreadingLock(s), code_objects(py.PySet_New(nullptr));
  if (!id || !lock || !code_objects) return {};
  if (kModuleIsShown) Write(self, o.mod, s.module);
  SetThreadDefaults(self);
  Write(self, o.fThreadId, id);
  Write(self, o.fSuspendLock, lock);
  Write(self, o.fSteppingCodeObjects, code_objects);
  o.resets = s.resets;
  return RegisterNewPerThread(s, self, replace);
}

PyObject* Init(State& s, const Value* a) { return Setup(s, a[0].o, a[1].n, true) ? ResultOfInit() : nullptr; }

Owned Make(State& s, PyObject* thread_id) {
  Operation operation(s, "Exception in CPerThread.__init__\n");
  int64_t id = py.PyLong_AsLongLong(thread_id);
  if (id == -1 && py.PyErr_Occurred()) return {};
  Owned made(py.PyType_GenericAlloc(s.class_types[kPerThread], 0));
  return made ? Setup(s, made, id, false) : std::move(made);
}

// The last one may be for a thread whose object the server has made, and which hasn't used it yet.
Owned FindOrMake(State& s, PyObject* thread_id, PyObject* create) {
  Operation operation(s, "Exception in CPerThread_SlowGetPerThread_direct ()\n");
  Owned known = CallMethod(Registry(s), "get", thread_id);
  if (!known || !IsNone(known)) return known;
  int wanted = IsTrue(create);
  if (wanted > 0 && MayCreateThread(s, thread_id)) return Make(s, thread_id);
  return py.PyErr_Occurred() ? Owned() : std::move(known);
}

PyObject* GetAllPerThreads(State& s, const Value*) {
  Operation operation(s, "Exception in CPerThread_GetAllPerThreads_direct()\n");
  return Values(Registry(s)).release();
}

PyObject* SetDebugPolicyCallback(State& s, const Value* a) {
  Operation operation(s, "Exception in CPerThread_SetDebugPolicyCallback_direct()\n");
  Owned threads(Set(s.class_types[kPerThread], "_fDebugPolicyCallback", a[1].o) ? GetAllPerThreads(s, a) : nullptr);
  if (!threads) return nullptr;
  for (Py_ssize_t i = 0; i < py.PyList_Size(threads); ++i) {
    PyObject* thread = py.PyList_GetItem(threads, i);
    if (IsInstance(thread, s.class_types[kPerThread])) Body<CPerThread>(thread).fDebugPolicy = -1;
    else if (kInternalsAreShown && !Set(thread, "fDebugPolicy", Int(-1))) return nullptr;
  }
  return NewNone();
}

// The address in there belongs to the thread's slot; Python may only take it away.
int WriteRecordAddress(PyObject* self, PyObject* value, void*) {
  auto& o = Body<CPerThread>(self);
  void* address = value ? py.PyLong_AsVoidPtr(value) : nullptr;
  if (!value || (!address && py.PyErr_Occurred())) return Missing();
  if (address == o._fPyTssDataPtr) return 0;
  if (address) return Raise(py.PyExc_ValueError, "not the address of this thread's record");
  SlotForget(o);
  return 0;
}

#define FIELD(name, kind, ...) \
  { #name, kind, __VA_ARGS__, offsetof(CPerThread, name) }
constexpr Field kFields[] = {
    FIELD(mod, kObject, Either(kReadOnly, kHidden)),
    FIELD(fThreadId, kObject, Either(kReadOnly, kWritable)),
    FIELD(fOuterMostFrame, kObject, kWritable),
    FIELD(fStopFrame, kObject, kWritable),
    FIELD(fDontStopLinenoRange, kObject, kWritable),
    FIELD(fReturnFrame, kObject, kWritable),
    FIELD(fStopAtNextLine, kObject, kWritable),
    FIELD(fSteppingEventsNeeded, kBoolObject, kWritable),
    FIELD(fCheckSuspendLock, kIntegerObject, kWritable),
    FIELD(fExitingWithException, kIntegerObject, kWritable),
    FIELD(fSuspendLock, kObject, kWritable),
    FIELD(fThreadName, kObject, Either(kReadOnly, kWritable)),
    FIELD(fSteppingCodeObjects, kObject, kWritable),
    FIELD(fDebugPolicy, kInteger, kWritable),
    {"_fPyTssDataPtr", kInteger, Either(kHidden, kWritable), offsetof(CPerThread, _fPyTssDataPtr), WriteRecordAddress},
};
#undef FIELD

constexpr Parameter kSelf{"self", kInstanceOf + kPerThread};
constexpr Default kCallbackDefault = Either(kNone, kRequired);

constexpr Function kFunctions[] = {
    {"CPerThread_GetPerThread",
     [](State& s, const Value* a) { return GetPerThread(s, a[1].o, a[2].o).release(); },
     kClassMethod,
     {{"cls", kAny}, {"thread_id", kIntOrNone, kNone}, {"create", kBool, kTrue}},
     "Exception in CPerThread_GetPerThread()\n",
     kArgumentErrors},
    {"CPerThread_GetAllPerThreads",
     GetAllPerThreads,
     kClassMethod,
     {{"cls", kAny}},
     "Exception in CPerThread_GetAllPerThreads()\n",
     kArgumentErrors},
    {"CPerThread_SetDebugPolicyCallback",
     SetDebugPolicyCallback,
     kClassMethod,
     {{"cls", kAny}, {Either("callback", "thread_policy_callback"), kAny, kCallbackDefault}},
     "Exception in CPerThread_SetDebugPolicyCallback()\n",
     kArgumentErrors},
    {"CPerThread_SetNewPerThreadCreatedCallback",
     StoreOnModuleClass<kPerThread, "_fNewPerThreadCreatedCallback">,
     kClassMethod,
     {{"cls", kAny}, {"callback", kAny, kCallbackDefault}},
     "Exception in CPerThread_SetNewPerThreadCreatedCallback()\n",
     kArgumentErrors},
    {"CPerThread_SetGetThreadNameCallback",
     StoreOnModuleClass<kPerThread, "_fGetThreadNameCallback">,
     kClassMethod,
     {{"cls", kAny}, {Either("callback", "get_thread_name_callback"), kAny, kCallbackDefault}},
     "Exception in CPerThread_SetGetThreadNameCallback()\n",
     kArgumentErrors},
    {"CPerThread___init__",
     Init,
     kMethod,
     {kSelf, {"thread_id", kWord}},
     "Exception in CPerThread.__init__\n",
     kAllFailures},
    {"CPerThread_GetDebugPolicy",
     [](State& s, const Value* a) {
       return GetDebugPolicy(s, a[0].o) ? Int(Body<CPerThread>(a[0].o).fDebugPolicy).release() : nullptr;
     },
     kMethod,
     {kSelf},
     "Exception in CPerThread_GetDebugPolicy()\n",
     kAllFailures},
    {"CPerThread_FindThreadName",
     [](State& s, const Value* a) {
       if (!FindThreadName(s, a[0].o)) return static_cast<PyObject*>(nullptr);
       return kFindThreadNameGivesZero ? Int(0).release() : NewNone();
     },
     kMethod,
     {kSelf},
     "Exception in CPerThread_FindThreadName()\n",
     kAllFailures},
#if EVENTSENTRYGEN
    {"CPerThread__RegisterNewPerThread",
     [](State& s, const Value* a) { return RegisterNewPerThread(s, a[1].o, true) ? NewNone() : nullptr; },
     kClassMethod,
     {{"cls", kAny}, {"per_thread", kInstanceOf + kPerThread}}},
    {"CPerThread__DiscardPerThread", DiscardPerThread, kClassMethod, {{"cls", kAny}, {"thread_id", kWord}}},
    {"CPerThread__Clear",
     [](State& s, const Value* a) { return FinishThread(s, a[0].o), NewNone(); },
     kMethod,
     {kSelf}},
#endif
};

constexpr const char* kRegistries[] = {"_fPerThreadDict"};
constexpr const char* kCallbacks[] = {"_fDebugPolicyCallback", "_fNewPerThreadCreatedCallback",
                                      "_fGetThreadNameCallback"};
constexpr Class kClass{CLASS_NAMES("CPerThread"), sizeof(CPerThread), kFields, kFunctions, kRegistries, kCallbacks};

// The thread's slot must not give out an object that is gone.
void Release(PyObject* self) { SlotForget(Body<CPerThread>(self)); }

}  // namespace

bool CreatePerThreadClass(State& s) {
  s.name_callback_name = Text("_fGetThreadNameCallback").release();
  return s.name_callback_name && CreateClass<kPerThread, kClass, Release>(s);
}

Owned CurrentIdent() { return Int(int64_t(py.PyThread_get_thread_ident())); }

void SetThreadDefaults(PyObject* self) {
  auto& o = Body<CPerThread>(self);
  for (PyObject** field : {&o.fOuterMostFrame, &o.fStopFrame, &o.fDontStopLinenoRange, &o.fReturnFrame, &o.fThreadName})
    Write(self, *field, py.Py_None);
  for (PyObject** field : {&o.fSteppingEventsNeeded, &o.fStopAtNextLine}) Write(self, *field, py.Py_False);
  Owned no = kThreadFlagsAreNumbers ? Int(0) : Owned(NewRef(py.Py_False));
  for (PyObject** field : {&o.fCheckSuspendLock, &o.fExitingWithException}) Write(self, *field, no);
  o.fDebugPolicy = -1;
}

Owned GetPerThread(State& s, PyObject* thread_id, PyObject* create) {
  Operation operation(s, "Exception in CPerThread_GetPerThread_direct()\n");
  bool unnamed = IsNone(thread_id);
  if (!unnamed && !kArgumentTypesAreTested && py.PyLong_AsLongLong(thread_id) == -1 && py.PyErr_Occurred()) return {};
  Owned ident = CurrentIdent();
  int own = unnamed ? 1 : AreEqual(thread_id, ident);
  if (own < 0) return {};
  if (own && (unnamed || kOwnIdIsLookedUpInSlot)) {
    if (Owned known = SlotGet(s)) return known;
  }
  if (own && IsEnding(s)) return Owned(NewNone());
  Py_ssize_t resets = s.resets;
  Owned found = own ? PerThreadOfThreadStateDict(s) : Owned();
  if (!found && !py.PyErr_Occurred()) found = FindOrMake(s, unnamed ? ident : thread_id, create);
  if (!found || IsNone(found) || !own) return found;
  if (!IsInstance(found, s.class_types[kPerThread])) return RaiseExpected("CPerThread", found);
  if (!WatchThreadEnd(s, found)) return {};
  Body<CPerThread>(found).resets = resets;  // it may have been made before a reset() was over
  SlotStore(s, found);
  return found;
}

bool GetDebugPolicy(State& s, PyObject* self) {
  auto& o = Body<CPerThread>(self);
  if (o.fDebugPolicy != -1) return true;
  Operation operation(s, "Exception in CPerThread_GetDebugPolicy_direct()\n");
  Owned callback = ClassAttribute(s, kPerThread, "_fDebugPolicyCallback");
  if (!callback) return false;
  if (IsNone(callback)) {
    o.fDebugPolicy = 1;
    return true;
  }
  constexpr const char* kNoLine = nullptr;
  Owned id = Read(self, o.fThreadId);
  Log(s, kLogInitialMonitoringCallbacks,
      Either("CPerThread_GetDebugPolicy_direct(): calling %R (per_thread.fThreadId=%R)\n", kNoLine), callback.get(),
      id.get());
  Owned policy = Call(callback, id);
  Py_ssize_t value = policy ? py.PyLong_AsSsize_t(policy) : -1;
  if (value == -1 && py.PyErr_Occurred()) return false;
  o.fDebugPolicy = value;
  Log(s, kLogInitialMonitoringCallbacks,
      Either("CPerThread_GetDebugPolicy_direct(): policy returned is %zd (per_thread.fThreadId=%R)\n", kNoLine), value,
      id.get());
  return true;
}

bool FindThreadName(State& s, PyObject* self) {
  auto& o = Body<CPerThread>(self);
  PyObject* attributes = FieldAt<PyObject*>(s.class_types[kPerThread], py.typeobject_offsets.tp_dict);
  if (o.fThreadName != py.Py_None || py.PyDict_GetItem(attributes, s.name_callback_name) == py.Py_None) return true;
  Operation operation(s, "Exception in CPerThread_FindThreadName_direct()\n");
  Owned callback = ClassAttribute(s, kPerThread, "_fGetThreadNameCallback");
  if (!callback || IsNone(callback)) return callback;
  Owned name = Call(callback, self);
  if (name) Write(self, o.fThreadName, name);
  return name;
}

void NoteEndOfThreadState(State& s, PyObject* self) {
  auto& o = Body<CPerThread>(self);
  bool own = AreEqual(CurrentIdent(), Read(self, o.fThreadId)) == 1;
  PyThreadState* tstate = py.PyThreadState_Get();
  if (own && FieldAt<void*>(tstate, py.tstate_offsets.dict) != o.thread_dict) SlotMarkEnding(s);
}
