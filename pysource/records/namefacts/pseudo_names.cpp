// Names of scopes that the source gives no name, and the matching of scope names.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
#include "pysource/text/textkit/textkit.hpp"

py::Variable scopenameops;

static constexpr std::string_view kDefLineOpening = "<def-line-", kTypeAliasOpening = "<type-";

// Only the leaf decides, so a name inside a pseudo scope, like "<type-A>|0|.x", is not one itself.
// The plain search comes first to spare most names the splitting.
static bool IsPseudo(std::string_view name, std::string_view opening) {
  if (name.find(opening) == name.npos) return false;
  std::string_view leaf = LeafOfScopeName(name);
  return leaf.starts_with(opening) && FindNonNestedByte(leaf, '>', opening.size()) >= 0;
}

// The part "f|1|[int]" as "<def-line-f>|1|[int]", and back again.
static ScopeName MakePseudoLeaf(std::string_view leaf, std::string_view opening) {
  // Index and subscripts are taken off first, so that the angle brackets go around the name alone.
  ScopeNameSuffixes split = SplitSuffixes(leaf);
  py::Assert(_IsSingleName(split.name.view().data(), 0, split.name.size()));
  return AppendScopeSuffixes(std::string(opening).append(split.name.view()) + ">", split.index, split.subscripts);
}
// Gives an empty name unless the leaf is a pseudo name with this opening.
static ScopeName MakePlainLeaf(std::string_view scope_name, std::string_view opening) {
  if (!IsPseudo(scope_name, opening)) return {};
  ScopeNameSuffixes split = SplitSuffixes(LeafOfScopeName(scope_name));
  // Counts in characters, which suits the opening because it is ASCII. "<type-A>" has 8
  // characters, so 6 up to 7 leaves "A".
  String plain(py::Object::Take(PyUnicode_Substring(
      split.name.get(), opening.size(), std::max<Py_ssize_t>(0, PyUnicode_GET_LENGTH(split.name.get()) - 1))));
  return AppendScopeSuffixes(plain, split.index, split.subscripts);
}

bool _CScopeNameOps::HasIndicies(const ScopeNameArg& scope_name) const {
  return RemoveAllScopeIndicies(scope_name).view() != scope_name.view();
}

// Tests the part that ends at end for the form of a pseudo name, whatever its opening. The range
// has to stop before an index: "<type-A>|0|" ends in a bar and gives false.
bool _CScopeNameOps::IsPseudoName(py::Str maybe_scope, Py_ssize_t start, Py_ssize_t end) const {
  // Comes before the test for None, so None with an empty range gives false and doesn't raise.
  if (end <= start || start < 0) return false;
  if (maybe_scope.IsNone()) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  if (OrdAt(maybe_scope, end - 1) != '>') return false;
  // Without a dot in the range, the part is taken to begin where the text does.
  String range(AsStr(maybe_scope, start, end));
  String part = FindLastScopeNameSep(range) < 0 ? String(AsStr(maybe_scope, 0, end)) : String(LeafOfScopeName(range));
  if (!part.starts_with('<')) return false;
  // Between the angle brackets only hyphens and identifier characters may stand, so "<def-line-f>"
  // passes and "<a b>" doesn't.
  for (Py_ssize_t i = 1; i < PyUnicode_GET_LENGTH(part.get()) - 1; ++i)
    if (Py_UCS4 c = PyUnicode_READ_CHAR(part.get(), i); c != '-' && !IsIdentifierChar(c, false)) return false;
  return true;
}

ScopeName _CScopeNameOps::LeafTypeAliasPseudoName(std::string_view leaf_alias_name) const {
  return MakePseudoLeaf(leaf_alias_name, kTypeAliasOpening);
}
bool _CScopeNameOps::IsTypeAliasPseudoName(std::string_view scope_name) const {
  return IsPseudo(scope_name, kTypeAliasOpening);
}
ScopeName _CScopeNameOps::ExtractLeafTypeAliasName(std::string_view scope_name) const {
  return MakePlainLeaf(scope_name, kTypeAliasOpening);
}

ScopeName _CScopeNameOps::LeafDefLinePseudoName(std::string_view leaf_alias_name) const {
  return MakePseudoLeaf(leaf_alias_name, kDefLineOpening);
}
bool _CScopeNameOps::IsDefLinePseudoName(std::string_view scope_name) const {
  return IsPseudo(scope_name, kDefLineOpening);
}
ScopeName _CScopeNameOps::ExtractLeafDefLineName(std::string_view scope_name) const {
  return MakePlainLeaf(scope_name, kDefLineOpening);
}
// Changes only the leaf: "C|0|.f|1|" becomes "C|0|.<def-line-f>|1|".
ScopeName _CScopeNameOps::DefLineName(std::string_view plain_name) const {
  py::Assert(!plain_name.empty());
  return JoinTwoScopeNames(ParentScopeName(plain_name), LeafDefLinePseudoName(LeafOfScopeName(plain_name)));
}
// The reverse of DefLineName. A name whose leaf has another form gives an empty name, without its
// parent being joined on.
ScopeName _CScopeNameOps::ExtractPlainNameFromDefLineName(std::string_view def_line_name) const {
  ScopeName leaf = ExtractLeafDefLineName(def_line_name);
  return leaf ? JoinTwoScopeNames(ParentScopeName(def_line_name), leaf) : leaf;
}

// ---- matching

// Where the suffix that begins at pos ends, if it is one of those to be ignored; -1 when it isn't closed.
static Py_ssize_t SkipIgnored(std::string_view name, Py_ssize_t pos, char opening, char closing) {
  // With no such suffix at pos, pos comes back unchanged. In "f|1|" position 1 leads to 4.
  if (pos >= Py_ssize_t(name.size()) || name[pos] != opening) return pos;
  Py_ssize_t end = FindNonNested(name, {&closing, 1}, pos + 1);
  return end < 0 ? -1 : end + 1;
}

// Walks both names at once, each with its own position, since ignored suffixes may differ in
// length. With ignore_index "f|0|.g" matches "f|1|.g". A suffix that only one name has is passed
// over just at the end: "f" matches "f|0|", but "f.g" doesn't match "f|0|.g". There the index is
// skipped before the subscripts, the order in which they stand.
bool _CScopeNameOps::NamesMatch(std::string_view name1, std::string_view name2, bool ignore_index,
                                bool ignore_subscripts) const {
  std::string_view names[2] = {name1, name2};
  Py_ssize_t at[2] = {0, 0};
  auto is_left = [&](int i) { return at[i] < Py_ssize_t(names[i].size()); };
  auto skip = [&](int i, char opening, char closing) {
    // A suffix that isn't closed leaves -1 as the position, so the callers must return at once and
    // not read there.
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
