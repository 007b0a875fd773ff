// Names of scopes that the source gives no name, and the matching of scope names.
#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
#include "pysource/text/textkit/textkit.hpp"

py::Variable scopenameops;

static constexpr std::string_view kDefLineOpening = "<def-line-", kTypeAliasOpening = "<type-";

static bool IsPseudo(py::Str scope_name, std::string_view opening) {
  if (scope_name.IsNone()) py::Raise(PyExc_TypeError, "'NoneType' object is not iterable");
  std::string_view name = py::ViewStr(scope_name);
  if (name.find('<') == name.npos) return false;
  std::string_view leaf = LeafOfScopeName(name);
  return leaf.starts_with(opening) && FindNonNestedByte(leaf, '>', opening.size()) >= 0;
}

// The part "f|1|[int]" as "<def-line-f>|1|[int]", and back again.
static py::Object MakePseudoLeaf(PyObject* leaf, std::string_view opening) {
  ScopeNameSuffixes split = SplitSuffixes(leaf);
  py::Assert(PyUnicode_IsIdentifier(split.name.get()));
  return AppendScopeSuffixes(StrConcat({opening, split.name, ">"}).get(), split.index.get(), split.subscripts.OrNone());
}
static py::Object MakePlainLeaf(PyObject* leaf, std::string_view opening) {
  ScopeNameSuffixes split = SplitSuffixes(leaf);
  Py_ssize_t closing = PyUnicode_GET_LENGTH(split.name.get()) - 1;
  py::Object plain = py::Object::Take(PyUnicode_Substring(split.name.get(), opening.size(), closing));
  return AppendScopeSuffixes(plain.get(), split.index.get(), split.subscripts.OrNone());
}

bool _CScopeNameOps::IsTopLevelModule(PyObject* scope_name) const { return py::Length(scope_name) == 0; }

bool _CScopeNameOps::HasIndicies(PyObject* scope_name) const {
  if (py::Length(scope_name) == 0) return false;
  return !py::Equal(RemoveAllScopeIndicies(scope_name).get(), scope_name);
}

Py_ssize_t _CScopeNameOps::_FindLastPartStart(py::Str maybe_scope, Py_ssize_t start, Py_ssize_t end) const {
  return NonNestedFind(maybe_scope, kScopeNameSep.get(), start, end, true) + 1;
}

bool _CScopeNameOps::IsPseudoName(py::Str maybe_scope, Py_ssize_t start, Py_ssize_t end) const {
  if (end <= start || start < 0) return false;
  if (maybe_scope.IsNone()) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  if (OrdAt(maybe_scope, end - 1) != '>') return false;
  Py_ssize_t part = _FindLastPartStart(maybe_scope, start, end);
  if (part >= end || OrdAt(maybe_scope, part) != '<') return false;
  for (Py_ssize_t i = part + 1; i < end - 1; ++i)
    if (Py_UCS4 c = OrdAt(maybe_scope, i); c != '-' && !IsIdentifierChar(c, false)) return false;
  return true;
}

py::Object _CScopeNameOps::LeafTypeAliasPseudoName(PyObject* leaf_alias_name) const {
  return MakePseudoLeaf(leaf_alias_name, kTypeAliasOpening);
}
bool _CScopeNameOps::IsTypeAliasPseudoName(py::Str scope_name) const { return IsPseudo(scope_name, kTypeAliasOpening); }
py::Object _CScopeNameOps::ExtractLeafTypeAliasName(py::Str scope_name) const {
  if (!IsTypeAliasPseudoName(scope_name)) return {};
  return MakePlainLeaf(LeafScopeName(scope_name).get(), kTypeAliasOpening);
}

py::Object _CScopeNameOps::LeafDefLinePseudoName(PyObject* leaf_alias_name) const {
  return MakePseudoLeaf(leaf_alias_name, kDefLineOpening);
}
bool _CScopeNameOps::IsDefLinePseudoName(py::Str scope_name) const { return IsPseudo(scope_name, kDefLineOpening); }
py::Object _CScopeNameOps::ExtractLeafDefLineName(PyObject* scope_name) const {
  py::Object leaf = LeafScopeName(scope_name);
  return IsDefLinePseudoName(leaf.OrNone()) ? MakePlainLeaf(leaf.get(), kDefLineOpening) : py::Object();
}
py::Object _CScopeNameOps::DefLineName(py::Str plain_name) const {
  py::Assert(py::Length(plain_name) != 0);
  return JoinTwoScopeNames(ParentScopeName(plain_name).OrNone(),
                           LeafDefLinePseudoName(LeafScopeName(plain_name).get()).get());
}
py::Object _CScopeNameOps::ExtractPlainNameFromDefLineName(py::Str def_line_name) const {
  py::Object leaf = ExtractLeafDefLineName(def_line_name);
  return leaf ? JoinTwoScopeNames(ParentScopeName(def_line_name).OrNone(), leaf.get()) : leaf;
}

py::Object _CScopeNameOps::RemoveLeafSubscripts(PyObject* scope_name) const {
  return StripSubscriptsFromLeafScopeName(scope_name);
}

// ---- matching

// Where the suffix that begins at pos ends, if it is one of those to be ignored; -1 when it isn't closed.
static Py_ssize_t SkipIgnored(std::string_view name, Py_ssize_t pos, char opening, char closing) {
  if (pos >= Py_ssize_t(name.size()) || name[pos] != opening) return pos;
  Py_ssize_t end = FindNonNested(name, {&closing, 1}, pos + 1);
  return end < 0 ? -1 : end + 1;
}

bool _CScopeNameOps::NamesMatch(PyObject* name1, PyObject* name2, bool ignore_index, bool ignore_subscripts) const {
  py::Length(name1), py::Length(name2);
  std::string_view names[2] = {GetUtf8PtrAndSize(name1), GetUtf8PtrAndSize(name2)};
  Py_ssize_t at[2] = {0, 0};
  auto is_left = [&](int i) { return at[i] < Py_ssize_t(names[i].size()); };
  auto skip = [&](int i, char opening, char closing) {
    return (at[i] = SkipIgnored(names[i], at[i], opening, closing)) >= 0;
  };
  while (is_left(0) && is_left(1)) {
    char c = names[0][at[0]];
    if (c != names[1][at[1]]) return false;
    if (c == '|' && ignore_index) {
      if (!skip(0, '|', '|') || !skip(1, '|', '|')) return false;
    } else if (c == '[' && ignore_subscripts) {
      if (!skip(0, '[', ']') || !skip(1, '[', ']')) return false;
    } else ++at[0], ++at[1];
  }
  // What one name has more at its end counts only when it isn't ignored.
  for (int i : {0, 1})
    if ((ignore_index && !skip(i, '|', '|')) || (ignore_subscripts && !skip(i, '[', ']')) || is_left(i)) return false;
  return true;
}
