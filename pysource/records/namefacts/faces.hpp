// What Python sees of namefacts, registered file by file. The module's start calls these.
#pragma once

#include "pysource/records/namefacts/text_pieces.hpp"

void RegisterConstants(py::Module& m);
void RegisterScopeNames(py::Module& m);
void RegisterScopes(py::Module& m);
void RegisterFullyScopedNames(py::Module& m);
void RegisterLocationPrefixes(py::Module& m);
void RegisterRecords(py::Module& m);
void RegisterResolvedInfos(py::Module& m);
void RegisterSearch(py::Module& m);
void RegisterExpressionText(py::Module& m);

// __reduce__ of an object that its type says all about.
py::Object ReduceToType(PyObject* self);

// Adds the variables to the table for compiled code outside the library, and gives it its fixed order.
void RegisterExports(py::Module& m);

// The single instances, made when all constants stand.
void MakeScopeSingletons(py::Module& m);
void MakeRecordSingletons(py::Module& m);

// ---- what Python may give where the functions take a text

enum class Takes { kStrOrBytes, kStr };

// `none` says what None does: "" passes as no text, "len" and "?" are TypeErrors, anything else is the attribute that
// it lacks.
template <py::Text none, Takes takes = Takes::kStrOrBytes>
struct Given : ScopeName {
  PyObject* object;  // as it was given
};
using AnyText = Given<"?">;
using SizedText = Given<"len">;
using OptionalText = Given<"">;
template <py::Text none = "?">
using StrOnly = Given<none, Takes::kStr>;

void RefuseNone(std::string_view how);
template <py::Text none, Takes takes>
struct py::Convert<Given<none, takes>> {
  static Given<none, takes> From(PyObject* o, const char* name) {
    if (PyUnicode_CheckExact(o)) [[likely]]
      return {ScopeName(Object::Share(o)), o};
    if (o == Py_None) return RefuseNone(none.characters), Given<none, takes>{{}, o};
    if (takes == Takes::kStr) RaiseType(name, &PyUnicode_Type, o);
    return {ScopeName(GetUtf8PtrAndSize(o)), o};
  }
};

// The face of F that reads its arguments as these types; for a method the first is the instance.
template <auto F, class... Read>
auto Reading(Read... args) {
  return std::invoke(F, args...);
}

// The same, for a function that gives its first argument back when there is nothing to change, be that bytes.
template <auto F, class Text, class... Read>
py::Object VeryArgument(Text text, Read... args) {
  ScopeName result = F(text, args...);
  return result.get() == text.get() ? py::Object::Share(text.object) : result;
}

// A range of a str as for a slice, in characters.
std::string_view Slice(py::Str s, Py_ssize_t start, Py_ssize_t end);
// Of bytes. Native callers answer for their positions; Python can't reach outside the text.
std::string_view Within(py::Buffer text, Py_ssize_t start, Py_ssize_t end);

// Whether a test holds for a name, or for one in a tuple of them.
bool AnyName(PyObject* names, auto holds) {
  if (!PyTuple_Check(names)) return holds(names);
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(names); ++i)
    if (holds(PyTuple_GET_ITEM(names, i))) return true;
  return false;
}

Py_ssize_t NonNestedFind(PyObject* text_obj, PyObject* to_find, Py_ssize_t start, Py_ssize_t end, bool last);
