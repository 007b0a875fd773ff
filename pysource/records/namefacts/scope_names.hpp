// Scope names: the text that names one scope of a file.
//
//     Outer|0|.Box|0|[int]:
//
// Parts are joined by dots that stand outside brackets and string literals. A part is a name, then optionally an index
// ("|0|", tells apart scopes of one name in one parent), subscripts (of a specialized generic) and ":" (the instances
// of a class). In a normalized name every part has its index. The empty name is a module's top level, "*" stands for
// every scope of a file, "<dir>" for a package directory. Pseudo names such as <def-line-f> name scopes that the source
// gives no name.
#pragma once

#include <string_view>

#include "pysource/records/namefacts/text_pieces.hpp"

// ---- parts
TextPieces SplitScopeNames(std::string_view scope_name);
ScopeName ParentScopeName(std::string_view scope_name);   // empty for the module's top level
ScopeName LeafScopeName(const ScopeNameArg& scope_name);  // the last part
std::pair<ScopeName, ScopeName> ParentAndLeafScopeNames(const ScopeNameArg& scope_name);
ScopeName JoinTwoScopeNames(std::string_view first, std::string_view second);
ScopeName EnsureScopeNameIndicies(const ScopeNameArg& scope_name);  // normalized; the very argument when it was
bool LeafScopeNameHasIndex(std::string_view scope_name);

Py_ssize_t FindLastScopeNameSep(std::string_view scope_name);  // -1 in a name of one part
inline std::string_view LeafOfScopeName(std::string_view scope_name) {
  return scope_name.substr(FindLastScopeNameSep(scope_name) + 1);
}

// ---- suffixes of the last part
struct ScopeNamePieces {             // of "A|0|.B|1|[int]:"
  std::string_view plain;            // "A|0|.B"
  TextPiece index;                   // "1"
  TextPiece subscripts;              // "[int]"
  std::string_view instance_suffix;  // ":" or ""
};
ScopeNamePieces CutSuffixes(std::string_view scope_name);  // makes nothing

struct ScopeNameSuffixes {
  ScopeName name;  // the whole name without them; a final ":" stays
  Py_ssize_t index = 0;
  String subscripts;  // with brackets; empty when there are none
};
ScopeNameSuffixes SplitSuffixes(std::string_view scope_name);  // SplitScopeNameFromSuffixes, to Python

struct ScopeIndex {  // a number, or its digits
  std::string digits;
  ScopeIndex(Py_ssize_t index) : digits(std::to_string(index)) {}
  explicit ScopeIndex(std::string_view digits) : digits(digits) {}
};
ScopeName AppendScopeSuffixes(std::string_view scope_name, const ScopeIndex& index, TextPiece subscripts = {});
ScopeName AppendScopeIndex(std::string_view scope_name, const ScopeIndex& index);
ScopeName AppendScopeSubscripts(std::string_view scope_name, std::string_view subscripts);
bool LeafScopeNameHasSubscripts(std::string_view scope_name);
ScopeName StripSubscriptsFromLeafScopeName(std::string_view scope_name);
// Positions count characters. -1: there is none at pos.
Py_ssize_t FindEndOfPossibleIndexSuffix(py::Str maybe_scope, Py_ssize_t pos, Py_ssize_t end_pos);

// ---- suffixes of all parts. With validate, text that isn't a scope name comes back as it is.
ScopeName RemoveAllScopeSuffixes(const ScopeNameArg& scope_name, bool validate = false);
ScopeName RemoveAllScopeIndicies(const ScopeNameArg& scope_name, bool validate = false);
ScopeName RemoveAllScopeNameSubscripts(const ScopeNameArg& scope_name);  // the very argument when it has none
inline bool IsSpecializedScope(std::string_view scope_name) { return scope_name.find('[') != scope_name.npos; }

// ---- classes and their instances
inline bool IsInstanceScope(std::string_view scope_name) {
  return scope_name.ends_with(':') || scope_name.starts_with(":i");
}
ScopeName GetInstanceNameForClass(std::string_view cls_name);
ScopeName GetClassForInstanceName(std::string_view inst_name);

// ---- specialization: the subscripts of a class carried over to a member. The very argument when the names don't fit.
ScopeName SpecializeScopeName(const ScopeNameArg& scope_name, std::string_view specialized_scope);
InfoBytes SpecializeInfoBytes(const InfoBytesArg& ibytes, std::string_view specialized_scope);
// How many bytes of a name the specialized one stands for, whose subscripts it lacks; -1 when they don't fit.
Py_ssize_t FindSpecializedLength(std::string_view unspecialized, std::string_view specialized);

// ---- tests of names
inline bool IsTopLevelModuleScope(std::string_view scope_name) { return scope_name.empty(); }
bool IsPrivateName(std::string_view name);  // __x, but not __x__
inline bool IsSemiPrivateName(std::string_view name) { return name.size() >= 2 && name[0] == '_' && name[1] != '_'; }
bool IsSingleScopeName(std::string_view text);         // one part with index and subscripts, no ":"
bool IsSingleNameWithSuffixes(std::string_view text);  // the same with ":"
bool ScopeNameMatches(std::string_view maybe, std::string_view scope_name);  // maybe may have one more index at its end
bool _IsSingleName(const char* utf8_ptr, Py_ssize_t start_pos, Py_ssize_t end_pos);  // the bytes are exactly one name

// ---- pseudo names, and matching. There is one instance, scopenameops. What extracts gives nothing for other names.
class _CScopeNameOps final : public py::Instance {
 public:
  bool HasIndicies(const ScopeNameArg& scope_name) const;
  bool IsPseudoName(py::Str maybe_scope, Py_ssize_t start, Py_ssize_t end) const;  // positions count characters
  ScopeName LeafTypeAliasPseudoName(std::string_view leaf_alias_name) const;       // "Alias" -> "<type-Alias>|0|"
  bool IsTypeAliasPseudoName(std::string_view scope_name) const;
  ScopeName ExtractLeafTypeAliasName(std::string_view scope_name) const;
  ScopeName DefLineName(std::string_view plain_name) const;  // "C|0|.f|1|" -> "C|0|.<def-line-f>|1|"
  ScopeName ExtractPlainNameFromDefLineName(std::string_view def_line_name) const;  // back again
  bool IsDefLinePseudoName(std::string_view scope_name) const;
  bool NamesMatch(std::string_view name1, std::string_view name2, bool ignore_index = false,
                  bool ignore_subscripts = false) const;
  ScopeName LeafDefLinePseudoName(std::string_view leaf_alias_name) const;
  ScopeName ExtractLeafDefLineName(std::string_view scope_name) const;
  ScopeName RemoveLeafSubscripts(std::string_view scope_name) const {
    return StripSubscriptsFromLeafScopeName(scope_name);
  }
};
extern py::Variable scopenameops;
inline const _CScopeNameOps& ScopeNameOps() { return *py::Native<_CScopeNameOps>(scopenameops.get()); }
