// The subscripts of a specialized class carried over to the names of its members: List|0|.pop|0| with List|0|[int] is
// List|0|[int].pop|0|.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/scope_names.hpp"

Py_ssize_t FindSpecializedLength(std::string_view unspecialized, std::string_view specialized) {
  Py_ssize_t length = 0;
  auto matches = [&](std::string_view piece) {
    bool same = unspecialized.substr(length).starts_with(piece);
    length += piece.size();
    return same;
  };
  for (Py_ssize_t opening; (opening = FindNonNested(specialized, "[")) >= 0;) {
    if (!matches(specialized.substr(0, opening))) return -1;
    Py_ssize_t closing = FindNonNested(specialized, "]", opening + 1);
    if (closing < 0) return -1;
    specialized.remove_prefix(closing + 1);
  }
  return matches(specialized) ? length : -1;
}

static void RequireSubscripts(PyObject* specialized_scope) {
  if (py::gAssertions) py::Assert(specialized_scope != Py_None && IsSpecializedScope(specialized_scope));
}

py::Object SpecializeScopeName(PyObject* scope_name, PyObject* specialized_scope) {
  RequireSubscripts(specialized_scope);
  if (py::gAssertions) {
    py::Assert(SplitSuffixes(scope_name).subscripts.IsNone());
    py::Assert(IsInstanceScope(scope_name) == IsInstanceScope(specialized_scope));
  }
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  if (name.empty()) return py::Object::Share(scope_name);
  py::Object specialized = IsInstanceScope(specialized_scope) ? GetClassForInstanceName(specialized_scope)
                                                              : py::Object::Share(specialized_scope);
  Py_ssize_t length = FindSpecializedLength(name, GetUtf8PtrAndSize(specialized.get()));
  return length < 0 ? py::Object::Share(scope_name) : StrConcat({specialized, name.substr(length)});
}

py::Object SpecializeInfoBytes(PyObject* ibytes, PyObject* specialized_scope) {
  RequireSubscripts(specialized_scope);
  py::Buffer given = py::Convert<py::Buffer>::From(ibytes, "ibytes");
  std::string_view record(given.data, given.size);
  if (!IsDefOrClassKind(KindOf(record))) return py::Object::Share(ibytes);
  if (!PyBytes_CheckExact(ibytes)) py::RaiseExpected("bytes", ibytes);
  Py_ssize_t end = FindNonNested(record, "(", kPrefixLen);
  std::string_view name = record.substr(kPrefixLen, end < 0 ? record.npos : end - kPrefixLen);
  Py_ssize_t length = FindSpecializedLength(name, GetUtf8PtrAndSize(specialized_scope));
  if (length < 0) return py::Object::Share(ibytes);
  return Utf8Concat({record.substr(0, kPrefixLen), specialized_scope, record.substr(kPrefixLen + length)});
}
