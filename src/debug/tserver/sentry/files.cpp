// CPerFile: the breakpoints of a file and the code that comes from it. Files with the same checksum are kept together,
// for servers that know a program's files under other names.
#include "model.h"

namespace {

Owned Registry(State& s, const char* name) { return ClassAttribute(s, kPerFile, name); }

// Enters the object in the set of its checksum or takes it out. A set that is left empty goes, too.
bool UpdateByChecksum(State& s, PyObject* self, PyObject* checksum, bool remove) {
  Owned key = IsNone(checksum) ? Read(self, Body<CPerFile>(self).fChecksum) : Owned(NewRef(checksum));
  if (!key) return Missing();
  if (IsNone(key)) return true;
  Owned by_checksum = Registry(s, "_fByChecksum");
  if (!remove) {
    Owned files = CallMethod(by_checksum, "setdefault", key, Owned(py.PySet_New(nullptr)));
    return CallMethod(files, "add", self);
  }
  Owned files = CallMethod(by_checksum, "get", key);
  if (!files && Pending(py.PyExc_TypeError)) {  // what cannot be a key was never entered
    py.PyErr_Clear();
    return true;
  }
  if (!files || IsNone(files)) return files;
  if (!CallMethod(files, "discard", self)) return false;
  return py.PySet_Size(files) != 0 || CallMethod(by_checksum, "pop", key, py.Py_None);
}

PyObject* Init(State& s, const Value* a) {
  auto& self = Body<CPerFile>(a[0].o);
  Owned breakpoints(py.PyDict_New()), code(py.PySet_New(nullptr));
  if (!breakpoints || !code) return nullptr;
  Write(a[0].o, self.fCanonicalPathname, a[1].o);
  Write(a[0].o, self.fBpSetByLineno, breakpoints);
  Write(a[0].o, self.fKnownPerCodeObjects, code);
  Owned checksum = GetChecksum(s, a[1].o);
  if (!checksum) return nullptr;
  Write(a[0].o, self.fChecksum, checksum);
  const char* line = Either((const char*)nullptr, "Creating CPerFile for %S; checksum = %R\n");
  bool done = Log(s, kLogCore, line, a[1].o, checksum.get()) && UpdateByChecksum(s, a[0].o, py.Py_None, false);
  return done ? ResultOfInit() : nullptr;
}

PyObject* UpdateChecksum(State& s, const Value* a) {
  auto& self = Body<CPerFile>(a[0].o);
  Owned before = Read(a[0].o, self.fChecksum);
  Owned now = GetChecksum(s, Read(a[0].o, self.fCanonicalPathname));
  int same = AreEqual(now, before);
  if (same) return same > 0 ? NewNone() : nullptr;
  if (!UpdateByChecksum(s, a[0].o, before, true)) return nullptr;
  Write(a[0].o, self.fChecksum, now);
  return UpdateByChecksum(s, a[0].o, now, false) ? NewNone() : nullptr;
}

PyObject* GetPerFileSetForChecksum(State&, const Value* a) {
  Owned files = CallMethod(Get(a[0].o, "_fByChecksum"), "get", a[1].o);
  return files && IsNone(files) ? py.PySet_New(nullptr) : files.release();
}

PyObject* GetAllPerFiles(State& s, const Value*) { return Values(Registry(s, kPerFileDict)).release(); }

constexpr Field kFields[] = {
    {"fCanonicalPathname", kObject, Either(kReadOnly, kWritable), offsetof(CPerFile, fCanonicalPathname)},
    {"fBpSetByLineno", kObject, Either(kReadOnly, kWritable), offsetof(CPerFile, fBpSetByLineno)},
    {"fKnownPerCodeObjects", kObject, Either(kReadOnly, kWritable), offsetof(CPerFile, fKnownPerCodeObjects)},
    {"fChecksum", kObject, Either(kReadOnly, kWritable), offsetof(CPerFile, fChecksum)},
};

constexpr Parameter kSelf{"self", kInstanceOf + kPerFile};

constexpr Function kFunctions[] = {
    {"CPerFile_GetPerFile",
     [](State& s, const Value* a) { return GetPerFile(s, a[1].o, a[2].o).release(); },
     kClassMethod,
     {{"cls", kAny}, {"pathname", kAny}, {"create", kBool, kTrue}},
     "Exception in CPerFile_GetPerFile()\n",
     kArgumentErrors},
    {"CPerFile_GetPerFileSetForChecksum",
     GetPerFileSetForChecksum,
     kClassMethod,
     {{"cls", kAny}, {"checksum", kStr}},
     "Exception in CPerFile_GetPerFileForChecksum()\n",
     kAllFailures},
    {"CPerFile_GetAllPerFiles",
     GetAllPerFiles,
     kClassMethod,
     {{"cls", kAny}},
     "Exception in CPerFile_GetAllPerFiles()\n",
     kAllFailures},
    {"CPerFile_SetNewPerFileCreatedCallback",
     StoreOnClass<"_fNewPerFileCreatedCallback">,
     kClassMethod,
     {{"cls", kAny}, {"callback", kAny}},
     "Exception in CPerFile_SetNewPerFileCreatedCallback()\n",
     kAllFailures},
    {"CPerFile___init__", Init, kMethod, {kSelf, {"pathname", kAny}}, "Exception in CPerFile.__init__\n", kAllFailures},
    {"CPerFile_UpdateChecksum",
     UpdateChecksum,
     kMethod,
     {kSelf},
     "Exception in CPerFile.UpdateChecksum\n",
     kAllFailures},
#if EVENTSENTRYGEN
    {"CPerFile__UpdateByChecksum",
     [](State& s, const Value* a) { return UpdateByChecksum(s, a[0].o, a[1].o, a[2].n) ? NewNone() : nullptr; },
     kMethod,
     {kSelf, {"checksum", kStrOrNone, kNone}, {"remove", kTruth, kFalse}}},
#endif
};

constexpr const char* kRegistries[] = {kPerFileDict, "_fByChecksum"};
constexpr const char* kCallbacks[] = {"_fNewPerFileCreatedCallback"};
constexpr Class kClass{CLASS_NAMES("CPerFile"), sizeof(CPerFile), kFields, kFunctions, kRegistries, kCallbacks};

}  // namespace

bool CreatePerFileClass(State& s) { return CreateClass<kPerFile, kClass>(s); }

Owned GetPerFile(State& s, PyObject* pathname, PyObject* create) {
  Operation operation(s, "Exception in CPerFile_GetPerFile_direct()\n");
  Owned files = Registry(s, kPerFileDict);
  Owned known = CallMethod(files, "get", pathname);
  if (kArgumentTypesAreTested && known && !IsNone(known) && !IsInstance(known, s.class_types[kPerFile]))
    return RaiseExpected("CPerFile | None", known);
  if (!known || !IsNone(known)) return known;
  int wanted = IsTrue(create);
  if (wanted <= 0) return wanted ? Owned() : std::move(known);
  Owned made = Call(s.class_types[kPerFile], pathname);
  if (!made) return made;
  known = CallMethod(files, "setdefault", pathname, made);
  if (known != made)  // another thread was faster
    return known && UpdateByChecksum(s, made, py.Py_None, true) ? std::move(known) : Owned();
  Owned callback = Registry(s, "_fNewPerFileCreatedCallback");
  if (!callback || (!IsNone(callback) && !Call(callback, made))) return {};
  return made;
}
