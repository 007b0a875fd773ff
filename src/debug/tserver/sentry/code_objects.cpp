// CPerCodeObject: what is to happen in one code object. The code object itself holds it, in a slot that the interpreter
// gives to debuggers, so that an event finds it with one read.
#include "model.h"

namespace {

bool CheckIsCode(PyObject* o) {
  if (!kCodeIsTestedAtOnce || IsInstance(o, py.PyCode_Type_ptr)) return true;
  return Raise(py.PyExc_TypeError, "code_object must be a PyCodeObject");
}

// Gives what the code's slot holds in the end: of several threads that see new code at once, the first one's object
// stays. Without a lock the interpreter would release what it replaces more than once.
Owned StoreInSlot(State& s, PyObject* code, PyObject* self, bool replace) {
  Owned found;  // released when the lock is
  ObjectLock lock(s.module);
  void* slot = nullptr;
  if (py._PyCode_GetExtra(code, s._gCodeExtraIndex, &slot) == 0) found = Owned::Share(static_cast<PyObject*>(slot));
  // Storing an object anew would have the interpreter release it first.
  if (found == self || (found && !replace)) return found;
  if (py._PyCode_SetExtra(code, s._gCodeExtraIndex, NewRef(self)) != 0) {
    DecRef(self);
    if (py.PyErr_Occurred()) return {};
  }
  py.PyErr_Clear();
  // Without a global lock another thread's event may be reading what is replaced, which the debug server does by hand.
  if (py.pyobject_offsets.mutex >= 0) found.release();
  return Owned::Share(self);
}

// The interpreter takes code objects for equal that differ only in their file. So may have another's state registered
// under a reference to this one; and the registry cannot be relied on to hold every object.
Owned FindInRegistry(State& s, PyObject* code) {
  Owned reference(py.PyWeakref_NewRef(code, nullptr));
  if (!reference) return reference;
  Owned found = CallMethod(ClassAttribute(s, kPerCodeObject, "_fPerCodeObjectDict"), "get", reference);
  if (!found || IsNone(found)) return found;
  if (!IsInstance(found, s.class_types[kPerCodeObject])) return RaiseExpected("CPerCodeObject | None", found);
  Owned owner = CallMethod(found, "fCodeObjectWeakRef");
  if (!owner) return owner;
  return owner == code ? std::move(found) : Owned(NewNone());
}

bool AddToPerFile(State& s, PyObject* self) {
  Operation operation(s, "Exception in CPerCodeObject_AddToPerFile_direct\n");
  Owned pathname = Read(self, Body<CPerCodeObject>(self).fCanonicalPathname);
  if (!pathname) return Missing();
  if (IsNone(pathname)) return true;
  return CallMethod(Get(GetPerFile(s, pathname, py.Py_True), "fKnownPerCodeObjects"), "add", self);
}

// Goes quietly when the module is being taken down.
bool DiscardFromPerFile(State& s, PyObject* self) {
  Operation operation(s, "Exception in CPerCodeObject_RemoveFromPerFile_direct\n");
  Owned pathname = Read(self, Body<CPerCodeObject>(self).fCanonicalPathname);
  if (!pathname) return Missing();
  if (IsNone(pathname)) return true;
  Owned file = GetPerFile(s, pathname, py.Py_False);
  if (!file && (Pending(py.PyExc_AttributeError) || Pending(py.PyExc_TypeError))) {
    py.PyErr_Clear();
    return true;
  }
  return file && (IsNone(file) || CallMethod(Get(file, "fKnownPerCodeObjects"), "discard", self));
}

// Gives the object that is registered then.
Owned Register(State& s, PyObject* code, PyObject* self, PyObject* key, bool replace) {
  Operation operation(s, "Exception in CPerCodeObject_RegisterPerCodeObject_direct()\n");
  Owned stored = s._gCodeExtraIndex == -1 ? Owned::Share(self) : StoreInSlot(s, code, self, replace);
  if (stored != self) return stored && DiscardFromPerFile(s, self) ? std::move(stored) : Owned();
  Write(self, Body<CPerCodeObject>(self).fCodeObjectWeakRef, key);
  Owned registry = ClassAttribute(s, kPerCodeObject, "_fPerCodeObjectDict");
  if (!registry || !key) return Missing();
  // An equal key of another code object would stay, and die with that.
  if (py.PyObject_DelItem(registry, key) != 0) py.PyErr_Clear();
  if (py.PyObject_SetItem(registry, key, self) != 0) return {};
  bool done = CallUnobserved(s, ClassAttribute(s, kPerCodeObject, "_fNewPerCodeObjectCreatedCallback"), self);
  return done ? std::move(stored) : Owned();
}

// Also for an object that reset() has put out of use: the server hears of it as of a new one.
Owned Setup(State& s, PyObject* self, PyObject* code, PyObject* frame, bool replace) {
  auto& o = Body<CPerCodeObject>(self);
  Py_ssize_t resets = s.resets;  // a reset() from here on puts the object out of use again
  Owned to_report = PathnameToUse(s, code, frame, false);
  Owned canonical = to_report ? PathnameToUse(s, code, frame, true) : Owned();
  int internal = canonical ? IsInternalPathname(s, canonical) : -1;
  if (internal < 0) return {};
  Owned callback = Get(self, "_cb_code_object_dealloc");
  // The key's callback holds the object until the code is gone, so only what is registered gets it.
  Owned key(callback ? py.PyWeakref_NewRef(code, callback) : nullptr), reference(py.PyWeakref_NewRef(code, nullptr));
  if (!key || !reference) return {};
  Write(self, o.fCodeObjectWeakRef, reference);
  Write(self, o.fPathnameToReport, to_report);
  Write(self, o.fCanonicalPathname, canonical);
  Write(self, o.fEnabledBpLinenos, py.Py_None);
  o.fSteppingEventsNeededCount = o.fReturnEventsNeededCount = 0;
  o.fUpdatePathnameNeeded = IsNone(frame);
  o.fIsInternalKnown = !IsNone(frame);
  o.fIsInternal = internal;
  o.resets = resets;
  return AddToPerFile(s, self) ? Register(s, code, self, key, replace) : Owned();
}

PyObject* Init(State& s, const Value* a) {
  return CheckIsCode(a[1].o) && Setup(s, a[0].o, a[1].o, a[2].o, true) ? ResultOfInit() : nullptr;
}

bool UpdatePathnameFromFrame(State& s, PyObject* self, PyObject* frame) {
  Operation operation(s, "Exception in CPerCodeObject_UpdatePathnameFromFrame_direct()\n");
  auto& o = Body<CPerCodeObject>(self);
  Owned reference = Read(self, o.fCodeObjectWeakRef);
  if (!reference) return Missing();
  Owned code = IsNone(reference) ? std::move(reference) : Call(reference);
  if (!code) py.PyErr_Clear();
  if (IsInstance(code, py.PyCode_Type_ptr)) {
    Owned to_report = PathnameToUse(s, code, frame, false);
    Owned canonical = to_report ? PathnameToUse(s, code, frame, true) : Owned();
    int same = canonical ? AreEqual(canonical, Read(self, o.fCanonicalPathname)) : -1;
    if (same < 0) return false;
    Write(self, o.fPathnameToReport, to_report);
    if (!same) {
      if (!DiscardFromPerFile(s, self)) return false;
      Write(self, o.fCanonicalPathname, canonical);
      int internal = AddToPerFile(s, self) ? IsInternalPathname(s, canonical) : -1;
      if (internal < 0) return false;
      o.fIsInternal = internal;
      o.fIsInternalKnown = 1;
    }
  }
  o.fUpdatePathnameNeeded = 0;
  return true;
}

PyObject* CodeObjectIsGone(State& s, const Value* a) {
  Operation operation(s, "Exception in CPerCodeObject_cb_code_object_dealloc_direct()\n");
  if (!DiscardFromPerFile(s, a[0].o)) return nullptr;
  Owned registry = ClassAttribute(s, kPerCodeObject, "_fPerCodeObjectDict");
  if (!registry && Pending(py.PyExc_AttributeError)) {
    py.PyErr_Clear();
    return NewNone();
  }
  if (registry && IsNone(registry)) return NewNone();
  Owned key = Read(a[0].o, Body<CPerCodeObject>(a[0].o).fCodeObjectWeakRef);
  return CallMethod(registry, "pop", key, py.Py_None) ? NewNone() : nullptr;
}

constexpr Field kFields[] = {
    {"fCodeObjectWeakRef", kObject, Either(kReadOnly, kWritable), offsetof(CPerCodeObject, fCodeObjectWeakRef)},
    {"fPathnameToReport", kObject, Either(kReadOnly, kWritable), offsetof(CPerCodeObject, fPathnameToReport)},
    {"fCanonicalPathname", kObject, Either(kReadOnly, kWritable), offsetof(CPerCodeObject, fCanonicalPathname)},
    {"fEnabledBpLinenos", kObject, kWritable, offsetof(CPerCodeObject, fEnabledBpLinenos)},
    {"fSteppingEventsNeededCount", kInteger, kWritable, offsetof(CPerCodeObject, fSteppingEventsNeededCount)},
    {"fReturnEventsNeededCount", kInteger, kWritable, offsetof(CPerCodeObject, fReturnEventsNeededCount)},
    {"fIsInternalKnown", kFlag, Either(kHidden, kWritable), offsetof(CPerCodeObject, fIsInternalKnown)},
    {"fIsInternal", kFlag, Either(kReadOnly, kWritable), offsetof(CPerCodeObject, fIsInternal)},
    {"fUpdatePathnameNeeded", kFlag, Either(kHidden, kWritable), offsetof(CPerCodeObject, fUpdatePathnameNeeded)},
};

constexpr Parameter kSelf{"self", kInstanceOf + kPerCodeObject};

constexpr Function kFunctions[] = {
    {"CPerCodeObject_GetPerCodeObject",
     [](State& s, const Value* a) { return GetPerCodeObject(s, a[1].o, a[2].o, a[3].o).release(); },
     kClassMethod,
     {{"cls", kAny}, {"code_object", kAny}, {"create", kAny, kTrue}, {"frame", kAny, kNone}},
     "Exception in CPerCodeObject_GetPerCodeObject()\n",
     kArgumentErrors},
    {"CPerCodeObject_SetNewPerCodeObjectCreatedCallback",
     StoreOnClass<"_fNewPerCodeObjectCreatedCallback">,
     kClassMethod,
     {{"cls", kAny}, {"callback", kAny, Either(kNone, kRequired)}},
     "Exception in CPerCodeObject_SetNewPerCodeObjectCreatedCallback()\n",
     kAllFailures},
    {"CPerCodeObject___init__",
     Init,
     kMethod,
     {kSelf, {"code_object", kAny}, {Either("frame", "frame_for_pathnames"), kAny}},
     "Exception in CPerCodeObject.__init__\n",
     kAllFailures},
    {"CPerCodeObject__cb_code_object_dealloc",
     CodeObjectIsGone,
     kMethod,
     {kSelf, {"code_object", Either(kRest, kAny)}},
     "Exception in CPerCodeObject_cb_code_object_dealloc()\n",
     kAllFailures},
#if EVENTSENTRYGEN
    {"CPerCodeObject__GetExistingPerCodeObject",
     [](State& s, const Value* a) { return FindPerCodeObject(s, a[1].o).release(); },
     kClassMethod,
     {{"cls", kAny}, {"code_object", kAny}}},
    {"CPerCodeObject__GetExistingPerCodeObjectFromWeakref",
     [](State& s, const Value* a) { return FindInRegistry(s, a[1].o).release(); },
     kClassMethod,
     {{"cls", kAny}, {"code_object", kAny}}},
    {"CPerCodeObject__RegisterPerCodeObject",
     [](State& s, const Value* a) {
       Owned key = Read(a[2].o, Body<CPerCodeObject>(a[2].o).fCodeObjectWeakRef);
       return Register(s, a[1].o, a[2].o, key, true) ? NewNone() : nullptr;
     },
     kClassMethod,
     {{"cls", kAny}, {"code_object", kAny}, {"per_code_object", kInstanceOf + kPerCodeObject}}},
    {"CPerCodeObject__GetPathnameToUse",
     [](State& s, const Value* a) { return PathnameToUse(s, a[1].o, a[2].o, a[3].o == py.Py_True).release(); },
     kClassMethod,
     {{"cls", kAny}, {"code_object", kAny}, {"frame", kAny}, {"canonical", kBool}}},
    {"CPerCodeObject__AddToPerFile",
     [](State& s, const Value* a) { return AddToPerFile(s, a[0].o) ? NewNone() : nullptr; },
     kMethod,
     {kSelf}},
    {"CPerCodeObject__DiscardFromPerFile",
     [](State& s, const Value* a) { return DiscardFromPerFile(s, a[0].o) ? NewNone() : nullptr; },
     kMethod,
     {kSelf}},
    {"CPerCodeObject__UpdatePathnameFromFrame",
     [](State& s, const Value* a) { return UpdatePathnameFromFrame(s, a[0].o, a[1].o) ? NewNone() : nullptr; },
     kMethod,
     {kSelf, {"f", kAny}}},
#endif
};

constexpr const char* kRegistries[] = {"_fPerCodeObjectDict"};
constexpr const char* kCallbacks[] = {"_fNewPerCodeObjectCreatedCallback"};
constexpr Class kClass{
    CLASS_NAMES("CPerCodeObject"), sizeof(CPerCodeObject), kFields, kFunctions, kRegistries, kCallbacks};

}  // namespace

bool CreatePerCodeObjectClass(State& s) {
  return CreateClass<kPerCodeObject, kClass>(s) &&
         (!kInternalsAreShown || Set(s.class_types[kPerCodeObject], "_fCodeObjectExtraIndex", Int(s._gCodeExtraIndex)));
}

Owned FindPerCodeObject(State& s, PyObject* code) {
  if (s._gCodeExtraIndex != -1) {
    void* slot = nullptr;
    if (py._PyCode_GetExtra(code, s._gCodeExtraIndex, &slot) < 0) {
      if (kFailuresAreLogged) LogFailure(s, "Exception in CPerCodeObject_GetExistingPerCodeObject_direct()\n");
      return {};
    }
    auto* found = static_cast<PyObject*>(slot);
    if (found && (TypeOf(found) == s.class_types[kPerCodeObject] || IsInstance(found, s.class_types[kPerCodeObject])))
        [[likely]]
      return Owned(NewRef(found));
    if (found) return RaiseExpected("CPerCodeObject | None", found);
    if (kEmptySlotMeansUnknown) return Owned(NewNone());
  }
  Operation operation(s, "Exception in CPerCodeObject_GetExistingPerCodeObject_direct()\n");
  return FindInRegistry(s, code);
}

Owned GetPerCodeObject(State& s, PyObject* code, PyObject* create, PyObject* frame) {
  Operation operation(s, "Exception in CPerCodeObject_GetPerCodeObject_direct()\n");
  Owned known = CheckIsCode(code) ? FindPerCodeObject(s, code) : Owned();
  if (!known) return known;
  if (IsNone(known)) {
    int wanted = IsTrue(create);
    if (wanted <= 0) return wanted ? Owned() : std::move(known);
    Operation init(s, "Exception in CPerCodeObject.__init__\n");
    Owned made(py.PyType_GenericAlloc(s.class_types[kPerCodeObject], 0));
    return made ? Setup(s, made, code, frame, false) : std::move(made);
  }
  auto& o = Body<CPerCodeObject>(known);
  if (o.resets != s.resets) return Setup(s, known, code, frame, true);
  bool done = IsNone(frame) || !o.fUpdatePathnameNeeded || UpdatePathnameFromFrame(s, known, frame);
  return done ? std::move(known) : Owned();
}
