// The subscripts of a specialized class carried over to the names of its members: List|0|.pop|0| with List|0|[int] is
// List|0|[int].pop|0|.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/scope_names.hpp"

// Walks through specialized, passes over each bracketed group outside other brackets, and compares
// the text between the groups with unspecialized. "List|0|.pop|0|" against "List|0|[int]" gives 7:
// "List|0|" fits, "[int]" is skipped and nothing is left. Unspecialized may go on after the match.
Py_ssize_t FindSpecializedLength(std::string_view unspecialized, std::string_view specialized) {
  Py_ssize_t length = 0;
  auto matches = [&](std::string_view piece) {
    // length can't pass the end of unspecialized here, because the first piece that doesn't fit
    // ends the search.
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

ScopeName SpecializeScopeName(const ScopeNameArg& scope_name, std::string_view specialized_scope) {
  if (py::gAssertions) {
    py::Assert(IsSpecializedScope(specialized_scope) && CutSuffixes(scope_name).subscripts.IsNone());
    py::Assert(IsInstanceScope(scope_name) == IsInstanceScope(specialized_scope));
  }
  if (scope_name.empty()) return scope_name;
  // cls must stay alive to the end of the function, since specialized may be a view into it. The
  // ":" of an instance comes back with the rest of scope_name.
  ScopeName cls = IsInstanceScope(specialized_scope) ? GetClassForInstanceName(specialized_scope) : nullptr;
  std::string_view specialized = cls ? cls.view() : specialized_scope;
  Py_ssize_t length = FindSpecializedLength(scope_name, specialized);
  return length < 0 ? ScopeName(scope_name) : ScopeName(StrConcat({specialized, scope_name.view().substr(length)}));
}

InfoBytes SpecializeInfoBytes(const InfoBytesArg& ibytes, std::string_view specialized_scope) {
  py::Assert(IsSpecializedScope(specialized_scope));
  std::string_view record = ibytes;
  if (!IsDefOrClassKind(KindOf(record))) return ibytes;
  Py_ssize_t end = FindNonNested(record, "(", kPrefixLen);
  // The name ends at the parameter list, so a match can't run into the signature. A record without
  // one is taken to its end.
  std::string_view name = record.substr(kPrefixLen, end < 0 ? record.npos : end - kPrefixLen);
  Py_ssize_t length = FindSpecializedLength(name, specialized_scope);
  if (length < 0) return ibytes;
  return Utf8Concat({record.substr(0, kPrefixLen), specialized_scope, record.substr(kPrefixLen + length)});
}
