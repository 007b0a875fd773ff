// A marker in the thread-state dict dies with the thread, and a finalizer of Python's `weakref` tells of that. Beside
// it, the slot that remembers a thread's state object, as Python sees it.
#include "model.h"

struct CCleanupSupport {
  PyObject *fPerThread, *_fFinalizer;
};
struct NoFields {};

namespace {

Owned Table(State& s, const char* name) { return ClassAttribute(s, kPerThread, name); }

// Held while several tables change together.
class RegistryLock {
 public:
  explicit RegistryLock(State& s) {
    // A thread that a forked child doesn't have may have held it.
    if (py.cached_pid != s._gThisProcessPid) return;
    lock_ = Table(s, "_fRegistryLock");
    failed_ = !CallMethod(lock_, "acquire");
  }
  ~RegistryLock() {
    if (!lock_ || failed_) return;
    Owned error(py.PyErr_GetRaisedException());
    if (CallMethod(lock_, "release") || error) py.PyErr_SetRaisedException(error.release());
  }
  operator bool() const { return !failed_; }

 private:
  Owned lock_;
  bool failed_ = false;
};

bool IsDestructorActive(State& s) { return Contains(Table(s, "_fDestructorActiveThreadIds"), CurrentIdent()) == 1; }

bool SetCapsuleInThreadStateDict(State& s, PyObject* self) {
  auto& o = Body<CCleanupSupport>(self);
  Owned dict = GetThreadStateDict(s);
  if (!dict || IsNone(dict)) return dict;
  Owned before = CallMethod(dict, "get", s._gThreadStateDictKey), finalizer = Read(self, o._fFinalizer);
  if (!before || !finalizer) return Missing();
  if (IsInstance(before, s.class_types[kCapsule]) && !IsNone(finalizer) && !CallMethod(finalizer, "detach"))
    return false;
  Owned marker = Call(s.class_types[kCapsule]);
  finalizer = CallMethod(s.weakref, "finalize", marker, Get(self, "__CapsuleDestructor"));
  // At exit they would all be run, and with each of their events a thread would get a new one.
  if (!Set(finalizer, "atexit", py.Py_False)) return false;
  Write(self, o._fFinalizer, finalizer);
  Owned per_thread = Read(self, o.fPerThread);
  if (IsInstance(per_thread, s.class_types[kPerThread])) Body<CPerThread>(per_thread).thread_dict = dict;
  return py.PyObject_SetItem(dict, s._gThreadStateDictKey, marker) == 0;
}

// `weakref` is Python code. If its events were reported, their callback would ask for this thread and mark it as well;
// and the end of the marker that is replaced would count as the thread's.
bool MarkThread(PyObject* support) {
  add_to_thread_state_tracing(py.PyThreadState_Get(), 1);
  Owned marked = CallMethod(support, "SetCapsuleInThreadStateDict");
  add_to_thread_state_tracing(py.PyThreadState_Get(), -1);
  return marked;
}

bool InvalidateCapsule(PyObject* self) {
  auto& o = Body<CCleanupSupport>(self);
  Owned finalizer = Read(self, o._fFinalizer);
  if (!finalizer || IsNone(finalizer)) return finalizer || Missing();
  if (!CallMethod(finalizer, "detach")) return false;
  Write(self, o._fFinalizer, py.Py_None);
  return true;
}

PyObject* Clear(State&, const Value* a) {
  auto& o = Body<CCleanupSupport>(a[0].o);
  if (!a[1].n || CallMethod(a[0].o, "_InvalidateCapsule")) {
    Write(a[0].o, o.fPerThread, py.Py_None);
    Write(a[0].o, o._fFinalizer, py.Py_None);
  }
  py.PyErr_Clear();
  return NewNone();
}

// Takes an entry out if it is still this object's: a newer thread may have the same id.
bool RemoveOwn(PyObject* table, PyObject* id, PyObject* o) {
  Owned entry = CallMethod(table, "get", id);
  return entry && (entry != o || CallMethod(table, "pop", id, py.Py_None));
}

bool Discard(State& s, PyObject* self) {
  Owned per_thread = Read(self, Body<CCleanupSupport>(self).fPerThread);
  if (per_thread && IsNone(per_thread)) return true;  // reset() was faster
  Owned id = Get(per_thread, "fThreadId");
  if (!id || !CallMethod(Table(s, "_fCleanedUpThreadIds"), "add", id)) return false;
  if (IsInstance(per_thread, s.class_types[kPerThread])) NoteEndOfThreadState(s, per_thread);
  {
    RegistryLock lock(s);
    if (!lock || !RemoveOwn(Table(s, "_fPerThreadDict"), id, per_thread)) return false;
    Write(self, Body<CCleanupSupport>(self)._fFinalizer, py.Py_None);
    if (!RemoveOwn(Table(s, "_fCleanupSupportByThreadId"), id, self)) return false;
  }
  return CallMethod(per_thread, "_Clear");
}

PyObject* CapsuleDestructor(State& s, const Value* a) {
  Owned active = Table(s, "_fDestructorActiveThreadIds"), ident = CurrentIdent();
  if (!CallMethod(active, "add", ident)) return nullptr;
  bool done = AddToThreadStateTracing(s, 1);
  if (done) {
    if (!Discard(s, a[0].o)) {
      Owned error(py.PyErr_GetRaisedException());
      Handling handling(error);
      done = CallMethod(s.traceback, "print_exc");
    }
    Owned error(py.PyErr_GetRaisedException());
    done = AddToThreadStateTracing(s, -1) && done;
    if (error) py.PyErr_SetRaisedException(error.release());
  }
  Owned error(py.PyErr_GetRaisedException());
  done = CallMethod(active, "discard", ident) && done;
  if (error) py.PyErr_SetRaisedException(error.release());
  return done ? NewNone() : nullptr;
}

PyObject* InitSupport(State&, const Value* a) {
  Write(a[0].o, Body<CCleanupSupport>(a[0].o).fPerThread, a[1].o);
  Write(a[0].o, Body<CCleanupSupport>(a[0].o)._fFinalizer, py.Py_None);
  return NewNone();
}

constexpr Parameter kSelf{"self", kInstanceOf + kCleanupSupport},
    kPerThreadParameter{"per_thread", kInstanceOf + kPerThread};

constexpr Field kSupportFields[] = {
    {"fPerThread", kObject, kWritable, offsetof(CCleanupSupport, fPerThread)},
    {"_fFinalizer", kObject, kWritable, offsetof(CCleanupSupport, _fFinalizer)},
};

constexpr Function kSupportFunctions[] = {
    {"CPerThread__CCleanupSupport___init__", InitSupport, kMethod, {kSelf, kPerThreadParameter}},
    {"CPerThread__CCleanupSupport_Clear", Clear, kMethod, {kSelf, {"invalidate_capsule", kTruth, kTrue, true}}},
    {"CPerThread__CCleanupSupport_SetCapsuleInThreadStateDict",
     [](State& s, const Value* a) { return SetCapsuleInThreadStateDict(s, a[0].o) ? NewNone() : nullptr; },
     kMethod,
     {kSelf}},
    {"CPerThread__CCleanupSupport__InvalidateCapsule",
     [](State&, const Value* a) { return InvalidateCapsule(a[0].o) ? NewNone() : nullptr; },
     kMethod,
     {kSelf}},
    {"CPerThread__CCleanupSupport__IsCapsuleDestructorBeingInvoked",
     [](State& s, const Value*) { return py.PyBool_FromLong(IsDestructorActive(s)); },
     kClassMethod,
     {{"cls", kAny}}},
    {"CPerThread__CCleanupSupport___CapsuleDestructor", CapsuleDestructor, kMethod, {kSelf}},
};

constexpr Function kCacheFunctions[] = {
    {"_CPerThreadTssCache_Get",
     [](State& s, const Value*) {
       Owned known = SlotGet(s);
       return known ? known.release() : NewNone();
     },
     kClassMethod,
     {{"cls", kAny}}},
    {"_CPerThreadTssCache_Store",
     [](State& s, const Value* a) { return SlotStore(s, a[1].o), NewNone(); },
     kClassMethod,
     {{"cls", kAny}, kPerThreadParameter}},
    {"_CPerThreadTssCache__DropCurrentSlot",
     [](State& s, const Value*) { return SlotClear(s), NewNone(); },
     kClassMethod,
     {{"cls", kAny}}},
    {"_CPerThreadTssCache_Clear",
     [](State& s, const Value*) { return SlotClear(s), NewNone(); },
     kClassMethod,
     {{"cls", kAny}}},
    {"_CPerThreadTssCache_Detach",
     [](State& s, const Value* a) { return SlotDetach(s, Body<CPerThread>(a[1].o)), NewNone(); },
     kClassMethod,
     {{"cls", kAny}, kPerThreadParameter}},
};

constexpr Class kSupport{.type_name = MODULE_NAME ".CPerThread__CCleanupSupport",
                         .metaclass_name = MODULE_NAME ".CPerThread__CCleanupSupport_class",
                         .name = "CPerThread__CCleanupSupport",
                         .failure_of_setup = nullptr,
                         .size = sizeof(CCleanupSupport),
                         .fields = kSupportFields,
                         .functions = kSupportFunctions,
                         .subclassable = true};
constexpr Class kMarker{.type_name = MODULE_NAME ".CPerThread__CCapsule",
                        .metaclass_name = MODULE_NAME ".CPerThread__CCapsule_class",
                        .name = "CPerThread__CCapsule",
                        .failure_of_setup = nullptr,
                        .size = 0,
                        .subclassable = true};
constexpr Class kCache{CLASS_NAMES("_CPerThreadTssCache"), 0, {}, kCacheFunctions};

bool AddTables(State& s) {
  return Set(s.class_types[kPerThread], "_fCleanupSupportByThreadId", Owned(py.PyDict_New())) &&
         Set(s.class_types[kPerThread], "_fCleanedUpThreadIds", Owned(py.PySet_New(nullptr)));
}

}  // namespace

bool CreateThreadEndClasses(State& s) {
  PyObject* per_thread = s.class_types[kPerThread];
  return CreateClass<kPerThreadTssCache, kCache>(s) && CreateClass<kCleanupSupport, kSupport>(s) &&
         CreateClass<kCapsule, kMarker>(s) &&
         AddToModule(s, "_CPerThreadTssCache", s.class_types[kPerThreadTssCache]) &&
         Set(per_thread, "_CCapsule", s.class_types[kCapsule]) &&
         Set(per_thread, "_CCleanupSupport", s.class_types[kCleanupSupport]) && AddTables(s) && ForgetBusyThreads(s) &&
         Set(s.class_types[kCapsule], "__slots__", Owned(py.Py_BuildValue("(s)", "__weakref__")));
}

bool WatchThreadEnd(State& s, PyObject* self) {
  Owned support =
      CallMethod(Table(s, "_fCleanupSupportByThreadId"), "get", Read(self, Body<CPerThread>(self).fThreadId));
  if (!support || IsNone(support)) return support;
  Owned finalizer = Get(support, "_fFinalizer");
  return finalizer && (!IsNone(finalizer) || MarkThread(support));
}

Owned RegisterThread(State& s, PyObject* self, bool replace) {
  Owned support = Call(s.class_types[kCleanupSupport], self), id = Read(self, Body<CPerThread>(self).fThreadId);
  if (!support || !id) return Missing();
  {
    RegistryLock lock(s);
    Owned supports = Table(s, "_fCleanupSupportByThreadId"), threads = Table(s, "_fPerThreadDict");
    if (!lock || !supports || !threads) return {};
    Owned known = replace ? Owned(NewNone()) : CallMethod(threads, "get", id);
    if (!known || !IsNone(known)) return known;
    if (py.PyObject_SetItem(supports, id, support) != 0 || py.PyObject_SetItem(threads, id, self) != 0) return {};
  }
  int own = AreEqual(id, CurrentIdent());
  bool done = own == 0 || (own > 0 && MarkThread(support));
  return Owned::Share(done ? self : nullptr);
}

Owned PerThreadOfThreadStateDict(State&) { return {}; }

bool MayCreateThread(State& s, PyObject* thread_id) {
  Owned cleaned_up = Table(s, "_fCleanedUpThreadIds");
  int known = Contains(cleaned_up, thread_id);
  if (known <= 0) return known == 0;
  return !IsDestructorActive(s) && CallMethod(cleaned_up, "discard", thread_id);
}

void FinishThread(State& s, PyObject* self) {
  auto& o = Body<CPerThread>(self);
  SlotDetach(s, o);
  SetThreadDefaults(self);
  Write(self, o.fSuspendLock, py.Py_None);
  Write(self, o.fSteppingCodeObjects, py.Py_None);
}

PyObject* DiscardPerThread(State& s, const Value* a) {
  Owned id = Int(a[1].n), per_thread, support;
  {
    RegistryLock lock(s);
    per_thread = lock ? CallMethod(Table(s, "_fPerThreadDict"), "pop", id, py.Py_None) : Owned();
    if (!per_thread || !CallMethod(Table(s, "_fCleanedUpThreadIds"), "discard", id)) return nullptr;
    support = CallMethod(Table(s, "_fCleanupSupportByThreadId"), "pop", id, py.Py_None);
    if (!support) return nullptr;
  }
  if (IsInstance(per_thread, s.class_types[kPerThread])) SlotDetach(s, Body<CPerThread>(per_thread));
  return IsNone(support) || CallMethod(support, "Clear") ? NewNone() : nullptr;
}

bool ForgetThreads(State& s) {
  Owned dict = GetThreadStateDict(s);
  if (!dict || (!IsNone(dict) && !CallMethod(dict, "pop", s._gThreadStateDictKey, py.Py_None))) return false;
  Owned threads = Values(Table(s, "_fPerThreadDict")), supports = Values(Table(s, "_fCleanupSupportByThreadId"));
  if (!threads || !supports) return false;
  for (Py_ssize_t i = 0; i < py.PyList_Size(threads); ++i) {
    PyObject* thread = py.PyList_GetItem(threads, i);
    if (IsInstance(thread, s.class_types[kPerThread])) SlotDetach(s, Body<CPerThread>(thread));
  }
  SlotClear(s);
  for (Py_ssize_t i = 0; i < py.PyList_Size(supports); ++i) {
    if (!CallMethod(py.PyList_GetItem(supports, i), "Clear")) return false;
  }
  for (const char* name : {"_fCleanupSupportByThreadId", "_fCleanedUpThreadIds", "_fDestructorActiveThreadIds"}) {
    if (!CallMethod(Table(s, name), "clear")) return false;
  }
  return true;
}

// The lock may be held by a thread that is gone, and a new thread may get the id of one that was ending.
bool ForgetBusyThreads(State& s) {
  return Set(s.class_types[kPerThread], "_fRegistryLock", CallMethod(s._gThreadingModule, "Lock")) &&
         Set(s.class_types[kPerThread], "_fDestructorActiveThreadIds", Owned(py.PySet_New(nullptr)));
}
