// Scope names: the text that names one scope of a file.
//
//     Outer|0|.Box|0|[int]:
//
// Parts are joined by dots that stand outside brackets and string literals. A part is a name, then optionally an index
// ("|0|", tells apart scopes of one name in one parent), subscripts (of a specialized generic) and ":" (the instances
// of a class). In a normalized name every part has its index. The empty name is a module's top level, "*" stands for
// every scope of a file, "<dir>" for a package directory. Pseudo names such as <def-line-f> name scopes that the source
// gives no name.
//
// Names are str; what takes one accepts UTF-8 bytes too, unless its face says str.
#pragma once

#include <string_view>

#include "binding/binding.hpp"

// ---- parts
py::Object SplitScopeNames(PyObject* scope_name);          // list of parts
py::Object ParentScopeName(PyObject* scope_name);          // None for the module's top level
py::Object LeafScopeName(PyObject* scope_name);            // the last part
py::Object ParentAndLeafScopeNames(PyObject* scope_name);  // tuple of the two
py::Object JoinTwoScopeNames(PyObject* first, PyObject* second);
py::Object JoinScopeNames(py::Rest names);
py::Object EnsureScopeNameIndicies(PyObject* scope_name);  // normalized; the very argument when it was
bool LeafScopeNameHasIndex(PyObject* scope_name);

// The same on UTF-8, without making anything.
Py_ssize_t FindLastScopeNameSep(std::string_view scope_name);  // -1 in a name of one part
inline std::string_view LeafOfScopeName(std::string_view scope_name) {
  return scope_name.substr(FindLastScopeNameSep(scope_name) + 1);
}

// ---- suffixes of the last part
struct ScopeNameSuffixes {
  py::Object name;        // the whole name without them; a final ":" stays
  py::Object index;       // an int
  py::Object subscripts;  // with brackets; empty when there are none
};
ScopeNameSuffixes SplitSuffixes(PyObject* scope_name);
py::Object SplitScopeNameFromSuffixes(PyObject* scope_name);                                  // the same as a tuple
py::Object AppendScopeSuffixes(PyObject* scope_name, PyObject* index, PyObject* subscripts);  // its inverse
py::Object AppendScopeIndex(PyObject* scope_name, PyObject* index);
py::Object AppendScopeSubscripts(PyObject* scope_name, PyObject* subscripts);
bool LeafScopeNameHasSubscripts(PyObject* scope_name);
py::Object StripSubscriptsFromLeafScopeName(PyObject* scope_name);
Py_ssize_t FindEndOfPossibleIndexSuffix(py::Str maybe_scope, Py_ssize_t pos, Py_ssize_t end_pos);  // -1: none there

// ---- suffixes of all parts. With validate, text that isn't a scope name comes back as it is.
py::Object RemoveAllScopeSuffixes(PyObject* scope_name, bool validate = false);
py::Object RemoveAllScopeIndicies(PyObject* scope_name, bool validate = false);
py::Object RemoveAllScopeNameSubscripts(PyObject* scope_name);  // the very argument when it has none
bool IsSpecializedScope(PyObject* scope_name);                  // any part has subscripts

// ---- classes and their instances
bool IsInstanceScope(PyObject* scope_name);
py::Object GetInstanceNameForClass(PyObject* cls_name);
py::Object GetClassForInstanceName(PyObject* inst_name);

// ---- specialization: the subscripts of a class carried over to a member. The very argument when the names don't fit.
py::Object SpecializeScopeName(PyObject* scope_name, PyObject* specialized_scope);
py::Object SpecializeInfoBytes(PyObject* ibytes, PyObject* specialized_scope);
// How many bytes of a name the specialized one stands for, whose subscripts it lacks; -1 when they don't fit.
Py_ssize_t FindSpecializedLength(std::string_view unspecialized, std::string_view specialized);

// ---- tests of names
inline bool IsTopLevelModuleScope(std::string_view scope_name) { return scope_name.empty(); }
bool IsPrivateName(PyObject* name);                                // __x, but not __x__
bool IsSemiPrivateName(PyObject* name, Py_ssize_t start_pos = 0);  // _x
bool IsSingleScopeName(std::string_view text);
bool IsSingleScopeName(PyObject* s);                               // one part with index and subscripts, no ":"
bool IsSingleNameWithSuffixes(PyObject* b, Py_ssize_t start_pos);  // the same with ":", from a byte position on
bool IsSingleNameWithSuffixes(std::string_view text);
bool ScopeNameMatches(py::Str maybe, py::Str scope_name);  // maybe may have one more index at its end
bool _IsSingleName(const char* utf8_ptr, Py_ssize_t start_pos, Py_ssize_t end_pos);  // the bytes are exactly one name

// ---- pseudo names, and matching. There is one instance, scopenameops.
class _CScopeNameOps final : public py::Instance {
 public:
  bool IsTopLevelModule(PyObject* scope_name) const;
  bool HasIndicies(PyObject* scope_name) const;
  Py_ssize_t _FindLastPartStart(py::Str maybe_scope, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;
  bool IsPseudoName(py::Str maybe_scope, Py_ssize_t start, Py_ssize_t end) const;
  py::Object LeafTypeAliasPseudoName(PyObject* leaf_alias_name) const;  // "Alias" -> "<type-Alias>|0|"
  bool IsTypeAliasPseudoName(py::Str scope_name) const;
  py::Object ExtractLeafTypeAliasName(py::Str scope_name) const;            // None when it is none
  py::Object DefLineName(py::Str plain_name) const;                         // "C|0|.f|1|" -> "C|0|.<def-line-f>|1|"
  py::Object ExtractPlainNameFromDefLineName(py::Str def_line_name) const;  // back again, or None
  bool IsDefLinePseudoName(py::Str scope_name) const;
  bool NamesMatch(PyObject* name1, PyObject* name2, bool ignore_index = false, bool ignore_subscripts = false) const;
  py::Object LeafDefLinePseudoName(PyObject* leaf_alias_name) const;
  py::Object ExtractLeafDefLineName(PyObject* scope_name) const;
  py::Object RemoveLeafSubscripts(PyObject* scope_name) const;
};
extern py::Variable scopenameops;
inline const _CScopeNameOps& ScopeNameOps() { return *py::Native<_CScopeNameOps>(scopenameops.get()); }
