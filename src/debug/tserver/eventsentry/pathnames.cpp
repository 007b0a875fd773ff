// Canonical pathnames by the library that the tracer uses, too.
#include <string.h>

#include "model.h"

bool CreatePathnameTables(State& s) {
  s._gCanonicalPathnameData = create_file_ops_data(s._gDPData);
  return s._gCanonicalPathnameData || (py.PyErr_NoMemory(), false);
}

bool ResetPathnames(State& s) {
  destroy_file_ops_data(s._gCanonicalPathnameData);
  return CreatePathnameTables(s) && CallMethod(Read(s.module, s._gInternalPathnameDict), "clear");
}

Owned LookupCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum) {
  return Owned(lookup_canonical_pathname_pystr(s._gCanonicalPathnameData, pathname, checksum));
}

Owned RegisterCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum, PyObject*) {
  return Owned(register_canonical_pathname_pystr(s._gCanonicalPathnameData, pathname, checksum));
}

Owned GetCanonicalPathname(State& s, PyObject* pathname, PyObject* checksum) {
  PathnameKind kind = GetPathnameKind(s, pathname);
  if (kind == kNoText) return {};
  if (kind != kRegularPathname) return Owned(NewRef(kind == kPseudoPathname ? py.Py_None : pathname));
  Owned known = LookupCanonicalPathname(s, pathname, checksum);
  return !known || !IsNone(known) ? std::move(known) : RegisterCanonicalPathname(s, pathname, checksum, nullptr);
}

// A name that isn't valid Unicode cannot be looked up; like "<string>" it stands for no file.
Owned CanonicalPathnameOfCode(State& s, PyObject* pathname, PathnameKind kind) {
  if (kind != kRegularPathname && kind != kPseudoPathname) return Owned(NewRef(pathname));
  if (kind == kPseudoPathname || !text_of_pystring(pathname)) return Owned(NewNone());
  Operation operation(s, "Failure in find_canonical_pathname()\n");
  Owned known = LookupCanonicalPathname(s, pathname, py.Py_None);
  if (!known || !IsNone(known)) return known;
  return RegisterCanonicalPathname(s, pathname, GetChecksum(s, pathname), nullptr);
}

Owned PathnameToReport(State& s, PyObject* pathname, PathnameKind kind) {
  const char* name = kind == kRegularPathname ? text_of_pystring(pathname) : nullptr;
  if (!name) return Owned(NewRef(pathname));
  if (!*name) return Raise(py.PyExc_ValueError, "pathname cannot be empty");
  const char* absname = get_absname(s._gCanonicalPathnameData, name);
  if (!absname) {
    if (py.PyErr_Occurred()) return {};
    return Raise(py.PyExc_RuntimeError, "get_absname() returned NULL without setting the exception");
  }
  return strcmp(absname, name) ? Text(absname) : Owned(NewRef(pathname));
}

Owned InSystemCase(State&, PyObject* pathname) { return Owned(NewRef(pathname)); }

Owned GetChecksum(State& s, PyObject* pathname) {
  return pathname ? Owned(get_checksum_for_pathname(s._gCanonicalPathnameData, pathname)) : Missing();
}

Owned GetChecksumCallback(State& s) { return Owned::Share(s._gCanonicalPathnameData->checksum_cb); }

bool SetChecksumCallback(State& s, PyObject* callback) {
  return set_checksum_callback(s._gCanonicalPathnameData, callback) == 0;
}
