// Canonical pathnames by a manager that is an object of Python: the first name under which a file was registered stands
// for all others that its number on the disk, where their links lead or its checksum tells to be the same.
#include <stdlib.h>

#include <string_view>

#include "model.h"

struct CCanonicalPathnameMgr {
  PyObject *fByName, *fByUniqueFileno, *fByChecksum, *fNotFoundCache, *fChecksumCallback;
};

namespace {

constexpr int kNotFoundTtlSeconds = 3;

bool OnWindows(State& s) { return AreEqual(Get(s.sys, "platform"), Text("win32")) == 1; }

// The result, or the substitute where a call failed with that exception.
Owned Instead(PyObject* exception_type, Owned result, PyObject* substitute) {
  if (result || !Pending(exception_type)) return result;
  py.PyErr_Clear();
  return Owned(NewRef(substitute));
}

// A relative name stays one when the working directory is gone.
Owned AbsPath(State& s, PyObject* pathname) {
  return Instead(py.PyExc_OSError, CallMethod(Get(s.os, "path"), "abspath", pathname), pathname);
}

Owned Stat(State& s, PyObject* pathname) {
  return Instead(py.PyExc_OSError, CallMethod(s.os, "stat", pathname), py.Py_None);
}

Owned WindowsLongPathName(State& s, PyObject* pathname) {
  if (!OnWindows(s) || IsNone(s.win32)) return Owned(NewRef(pathname));
  return Instead(py.PyExc_Exception, CallMethod(s.win32, "GetLongPathName", pathname), pathname);
}

bool IsObviousAbsPathname(State& s, PyObject* pathname) {
  Utf8 utf8(pathname);
  std::string_view name(utf8.text(), size_t(utf8.size()));
  if (name.empty() || !OnWindows(s)) return name.starts_with('/');
  auto separator = [&](size_t i) { return name.size() > i && (name[i] == '\\' || name[i] == '/'); };
  if (separator(0) && separator(1)) {
    if (name.size() > 2 && name[2] == '?' && separator(3)) return true;
    size_t after_server = name.find_first_of("\\/", 2);
    if (after_server != name.npos && name.find_first_of("\\/", after_server + 1) != name.npos) return true;
  }
  return name.size() > 1 && name[1] == ':' && separator(2);
}

Owned AbsnameForCanonical(State& s, PyObject* pathname) {
  Owned name = PruneCompiledName(pathname);
  if (!name) return name;
  if (IsObviousAbsPathname(s, name))
    return OnWindows(s) ? CallMethod(CallMethod(name, "replace", Text("/"), Text("\\")), "lower") : std::move(name);
  name = AbsPath(s, name);
  if (!name || !OnWindows(s)) return name;
  return CallMethod(WindowsLongPathName(s, CallMethod(name, "lower")), "lower");
}

// Device and inode of what Stat() gave.
Owned FilenoOf(Owned stat) {
  if (!stat || IsNone(stat)) return stat;
  Owned device = Get(stat, "st_dev"), inode = Get(stat, "st_ino");
  return Owned(device && inode ? py.Py_BuildValue("(OO)", device.get(), inode.get()) : nullptr);
}

// A file that wasn't there is not looked for again at once.
Owned UniqueFileno(State& s, PyObject* self, PyObject* absname) {
  Owned missing = Read(self, Body<CCanonicalPathnameMgr>(self).fNotFoundCache), now = CallMethod(s.time, "monotonic");
  Owned since = CallMethod(missing, "get", absname);
  if (!since || !now) return Missing();
  if (!IsNone(since)) {
    Owned age(py.PyNumber_Subtract(now, since));
    int trusted = age ? py.PyObject_RichCompareBool(age, Int(kNotFoundTtlSeconds), Py_LT) : -1;
    if (trusted) return trusted > 0 ? Owned(NewNone()) : Owned();
    if (!CallMethod(missing, "pop", absname, py.Py_None)) return {};
  }
  Owned number = FilenoOf(Stat(s, absname));
  if (number && IsNone(number) && py.PyObject_SetItem(missing, absname, now) != 0) return {};
  return number;
}

// None for a key that is None or empty, or not in the table.
Owned LookUp(PyObject* table, PyObject* key) {
  int given = IsTrue(key);
  if (given <= 0) return given ? Owned() : Owned(NewNone());
  return CallMethod(table, "get", key);
}

// File systems give the number of a file that is gone to the next new one. So the name that was registered with a
// number is believed only while it still has that number.
Owned LookUpFileno(State& s, PyObject* self, PyObject* number) {
  auto& o = Body<CCanonicalPathnameMgr>(self);
  Owned by_number = Read(self, o.fByUniqueFileno), name = LookUp(by_number, number);
  if (!name || IsNone(name)) return name;
  int current = AreEqual(FilenoOf(Stat(s, name)), number);
  if (current > 0) return CallMethod(Read(self, o.fByName), "get", name);
  return current == 0 && CallMethod(by_number, "pop", number, py.Py_None) ? Owned(NewNone()) : Owned();
}

// Where the symbolic links in a name lead; None for one that had no number: there is no such file. It tells a file also
// when it was saved, for which many editors put another one in its place.
Owned RealName(PyObject* number, PyObject* absname) {
  if (!number || IsNone(number)) return Owned::Share(number);
  Utf8 utf8(absname);
  char* real = utf8 ? realpath(utf8.text(), nullptr) : nullptr;
  Owned name = real ? Instead(py.PyExc_Exception, Text(real), absname) : Owned::Share(absname);
  free(real);
  return name;
}

Owned Lookup(State& s, PyObject* self, PyObject* pathname, PyObject* checksum) {
  auto& o = Body<CCanonicalPathnameMgr>(self);
  PathnameKind kind = GetPathnameKind(s, pathname);
  if (kind != kRegularPathname) return Owned(NewRef(kind == kPseudoPathname ? py.Py_None : pathname));
  Owned absname = AbsnameForCanonical(s, pathname);
  Owned known = CallMethod(Read(self, o.fByName), "get", absname);
  if (known && IsNone(known)) {
    Owned number = UniqueFileno(s, self, absname);
    known = LookUpFileno(s, self, number);
    if (known && IsNone(known)) known = LookUp(Read(self, o.fByName), RealName(number, absname));
  }
  if (known && IsNone(known)) known = LookUp(Read(self, o.fByChecksum), checksum);
  return known;
}

Owned Register(State& s, PyObject* self, PyObject* pathname, PyObject* checksum, int64_t kind) {
  auto& o = Body<CCanonicalPathnameMgr>(self);
  if (kind != kRegularPathname) return Owned(NewRef(kind == kPseudoPathname ? py.Py_None : pathname));
  Owned absname = AbsnameForCanonical(s, pathname), by_name = Read(self, o.fByName);
  Owned canonical = CallMethod(by_name, "get", absname);
  if (!canonical || !IsNone(canonical)) return canonical;

  Owned number = UniqueFileno(s, self, absname), by_number = Read(self, o.fByUniqueFileno);
  Owned by_checksum = Read(self, o.fByChecksum);
  Owned real_name = RealName(number, absname);
  canonical = LookUpFileno(s, self, number);
  if (canonical && IsNone(canonical)) canonical = LookUp(by_name, real_name);
  if (canonical && IsNone(canonical)) canonical = LookUp(by_checksum, checksum);
  if (canonical && IsNone(canonical)) canonical = Owned::Share(absname);
  if (!canonical || py.PyObject_SetItem(by_name, absname, canonical) != 0) return {};
  const struct {
    PyObject *table, *key, *name;
  } others[] = {{by_name, real_name, canonical}, {by_number, number, absname}, {by_checksum, checksum, canonical}};
  for (const auto& other : others) {
    int given = IsTrue(other.key);
    if (given < 0 || (given && !CallMethod(other.table, "setdefault", other.key, other.name))) return {};
  }
  return canonical;
}

Owned GetOrRegister(State& s, PyObject* self, PyObject* pathname, PyObject* checksum) {
  Owned known = Lookup(s, self, pathname, checksum);
  if (!known || !IsNone(known)) return known;
  return Register(s, self, pathname, checksum, GetPathnameKind(s, pathname));
}

// Left out or None, the kind is that of the name.
Owned RegisterOfKind(State& s, PyObject* self, PyObject* pathname, PyObject* checksum, PyObject* kind) {
  int64_t value = IsNone(kind) ? int64_t(GetPathnameKind(s, pathname)) : py.PyLong_AsLongLong(kind);
  return value == -1 && py.PyErr_Occurred() ? Owned() : Register(s, self, pathname, checksum, value);
}

Owned ChecksumForPathname(PyObject* self, PyObject* pathname) {
  Owned callback = Read(self, Body<CCanonicalPathnameMgr>(self).fChecksumCallback);
  return callback && IsNone(callback) ? std::move(callback) : Call(callback, pathname);
}

PyObject* Reset(State&, const Value* a) {
  auto& o = Body<CCanonicalPathnameMgr>(a[0].o);
  for (PyObject** table : {&o.fByName, &o.fByUniqueFileno, &o.fByChecksum, &o.fNotFoundCache}) {
    if (!CallMethod(Read(a[0].o, *table), "clear")) return nullptr;
  }
  Write(a[0].o, o.fChecksumCallback, py.Py_None);
  return NewNone();
}

PyObject* Init(State&, const Value* a) {
  auto& o = Body<CCanonicalPathnameMgr>(a[0].o);
  for (PyObject** table : {&o.fByName, &o.fByUniqueFileno, &o.fByChecksum, &o.fNotFoundCache}) {
    Owned empty(py.PyDict_New());
    if (!empty) return nullptr;
    Write(a[0].o, *table, empty);
  }
  Write(a[0].o, o.fChecksumCallback, py.Py_None);
  return ResultOfInit();
}

#define FIELD(name) \
  { #name, kObject, kWritable, offsetof(CCanonicalPathnameMgr, name) }
constexpr Field kFields[] = {FIELD(fByName), FIELD(fByUniqueFileno), FIELD(fByChecksum), FIELD(fNotFoundCache),
                             FIELD(fChecksumCallback)};
#undef FIELD

constexpr Parameter kSelf{"self", kInstanceOf + kCanonicalPathnameMgr}, kPathname{"pathname", kStr},
    kAbsPathname{"abs_pathname", kStr}, kChecksum{"checksum", kStrOrNone, kNone};

#define FUNCTION(name) "_CCanonicalPathnameMgr_" #name
constexpr Function kFunctions[] = {
    {FUNCTION(__init__), Init, kMethod, {kSelf}},
    {FUNCTION(Reset), Reset, kMethod, {kSelf}},
    {FUNCTION(_AbsPath),
     [](State& s, const Value* a) { return AbsPath(s, a[1].o).release(); },
     kMethod,
     {kSelf, kPathname}},
    {FUNCTION(_Stat),
     [](State& s, const Value* a) { return Stat(s, a[1].o).release(); },
     kMethod,
     {kSelf, kAbsPathname}},
    {FUNCTION(_PrunePycPyo),
     [](State&, const Value* a) { return PruneCompiledName(a[1].o).release(); },
     kMethod,
     {kSelf, kPathname}},
    {FUNCTION(_GetWindowsLongPathName),
     [](State& s, const Value* a) { return WindowsLongPathName(s, a[1].o).release(); },
     kMethod,
     {kSelf, kPathname}},
    {FUNCTION(_IsObviousAbsPathname),
     [](State& s, const Value* a) { return py.PyBool_FromLong(IsObviousAbsPathname(s, a[1].o)); },
     kMethod,
     {kSelf, kPathname}},
    {FUNCTION(_GetAbsnameForCanonical),
     [](State& s, const Value* a) { return AbsnameForCanonical(s, a[1].o).release(); },
     kMethod,
     {kSelf, kPathname}},
    {FUNCTION(_GetUniqueFileno),
     [](State& s, const Value* a) { return UniqueFileno(s, a[0].o, a[1].o).release(); },
     kMethod,
     {kSelf, kAbsPathname}},
    {FUNCTION(Lookup),
     [](State& s, const Value* a) { return Lookup(s, a[0].o, a[1].o, a[2].o).release(); },
     kMethod,
     {kSelf, kPathname, kChecksum}},
    {FUNCTION(Register),
     [](State& s, const Value* a) { return RegisterOfKind(s, a[0].o, a[1].o, a[2].o, a[3].o).release(); },
     kMethod,
     {kSelf, kPathname, kChecksum, {"kind", kIntOrNone, kNone}}},
    {FUNCTION(Get),
     [](State& s, const Value* a) { return GetOrRegister(s, a[0].o, a[1].o, a[2].o).release(); },
     kMethod,
     {kSelf, kPathname, kChecksum}},
    {FUNCTION(SetChecksumCallback),
     [](State&, const Value* a) {
       Write(a[0].o, Body<CCanonicalPathnameMgr>(a[0].o).fChecksumCallback, a[1].o);
       return NewNone();
     },
     kMethod,
     {kSelf, {"callback", kAny}}},
    {FUNCTION(GetChecksumCallback),
     [](State&, const Value* a) {
       Owned callback = Read(a[0].o, Body<CCanonicalPathnameMgr>(a[0].o).fChecksumCallback);
       return callback ? callback.release() : Missing();
     },
     kMethod,
     {kSelf}},
    {FUNCTION(GetChecksumForPathname),
     [](State&, const Value* a) { return ChecksumForPathname(a[0].o, a[1].o).release(); },
     kMethod,
     {kSelf, kPathname}},
};
#undef FUNCTION

constexpr Class kClass{CLASS_NAMES("_CCanonicalPathnameMgr"), sizeof(CCanonicalPathnameMgr), kFields, kFunctions};

}  // namespace

bool CreatePathnameTables(State& s) {
  if (!CreateClass<kCanonicalPathnameMgr, kClass>(s)) return false;
  PyObject* type = s.class_types[kCanonicalPathnameMgr];
  s._gCanonicalPathnameMgr = Call(type).release();
  return s._gCanonicalPathnameMgr && Set(type, "kNotFoundTtlSeconds", Int(kNotFoundTtlSeconds)) &&
         AddToModule(s, "_CCanonicalPathnameMgr", type);
}

bool ResetPathnames(State& s) {
  Write(s.module, s._gInternalPathnameDict, Owned(py.PyDict_New()));
  return CallMethod(s._gCanonicalPathnameMgr, "Reset");
}

Owned LookupCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum) {
  return Lookup(s, s._gCanonicalPathnameMgr, pathname, checksum);
}
Owned RegisterCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum, PyObject* kind) {
  return RegisterOfKind(s, s._gCanonicalPathnameMgr, pathname, checksum, kind);
}
Owned GetCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum) {
  return GetOrRegister(s, s._gCanonicalPathnameMgr, pathname, checksum);
}
Owned CanonicalPathnameOfCode(State& s, PyObject* pathname, PathnameKind) {
  return GetCanonicalPathname(s, pathname, py.Py_None);
}

Owned PathnameToReport(State& s, PyObject* pathname, PathnameKind kind) {
  return InSystemCase(s, kind == kRegularPathname ? AbsPath(s, pathname) : Owned(NewRef(pathname)));
}

Owned InSystemCase(State& s, PyObject* pathname) {
  if (!pathname) return Missing();
  return OnWindows(s) ? CallMethod(pathname, "lower") : Owned(NewRef(pathname));
}

Owned GetChecksum(State& s, PyObject* pathname) {
  return pathname ? ChecksumForPathname(s._gCanonicalPathnameMgr, pathname) : Missing();
}
Owned GetChecksumCallback(State& s) { return CallMethod(s._gCanonicalPathnameMgr, "GetChecksumCallback"); }
bool SetChecksumCallback(State& s, PyObject* callback) {
  return CallMethod(s._gCanonicalPathnameMgr, "SetChecksumCallback", callback);
}
