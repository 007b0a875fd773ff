/*
 * Fills, rewrites and compares terms, each a name or record with the scope it is read in and a
 * mark for type hints. New terms are asked of a scope, which passes the name on to ExprIn.
 * Unwrapping moves leading prefix records out of the name and into the location and scope. The
 * tests of form all start from the split into trailers, and equality and hashing read the scope,
 * the name and the mark.
 */
#include "pysource/records/namefacts/fully_scoped_name.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

void CFullyScopedName::_Init(CScope* scope, const String& name, bool type_hint) {
  if (!scope) py::NoneHasNo("loc");
  this->scope = py::Ref<CScope>(scope);
  // The scope's location and name are held here as well, and Hash reads these copies, so they must
  // agree with scope.
  loc = scope->loc;
  scope_name = scope->name;
  this->name = name;
  this->type_hint = type_hint;
  // Everything the hash is made of has just been replaced, so a cached one would be stale.
  _cached_hash_value = {};
}

Term CFullyScopedName::ReplaceTypeHint(bool type_hint) { return FullyScopedNameWithScope(scope, name, type_hint); }
Term CFullyScopedName::ReplaceName(const StringArg& name) { return FullyScopedNameWithScope(scope, name, type_hint); }

// The subscripts of x[:s+1] and x[:INDEX] begin like prefix records, but name no scope and no condition.
static bool IsSlice(std::string_view text) {
  // TakePrefixRecord moves text behind the record it takes. Since text is passed by value here,
  // the caller's own view stays where it was.
  std::string_view prefix = TakePrefixRecord(text), payload = AfterPrefix(prefix);
  // A real condition is parenthesised and has something behind it; otherwise the record is read as
  // a slice.
  if (KindOf(prefix) == kConditionalKind) return text.empty() || !payload.starts_with('(') || !payload.ends_with(')');
  // A scope's payload may be empty, open with '<' or start an identifier. Anything else makes it a
  // slice.
  return KindOf(prefix) == kSpecificScopeKind && !payload.empty() && !payload.starts_with('<') &&
         !IsIdentifierCharAtUtf8Pos(payload.data(), 0, payload.size(), true);
}

Term CFullyScopedName::UnwrapAndPopPrefixes() {
  if (!name) py::NoneHasNo("startswith");
  String whole = name;  // kept alive, whatever the location cache does meanwhile
  std::string_view record = _DropParens(whole);
  // Nothing to pop: too short, no record, or the record of an argument. The term itself is
  // returned unless parentheses were dropped, in which case the inner text is read in the same
  // scope.
  if (record.size() < 3 || record[0] != ':' || record[1] == kArgKind)
    return record.size() == whole.size() ? Term(this) : scope.For("ExprIn").ExprIn(record);
  auto stash = GetLocCache();
  Location loc = this->loc;
  ScopeName scope_name = this->scope_name;
  bool is_conditional = false;
  // The slice test comes first in each round, because taking a prefix already shortens record.
  // With several prefixes of one kind the last one wins.
  for (std::string_view prefix; !IsSlice(record) && !(prefix = TakePrefixRecord(record)).empty();) {
    switch (KindOf(prefix)) {
      case kSpecificUrlKind:
        loc = CreateFromUrl(prefix.substr(kPrefixLen));
        break;
      case kSpecificScopeKind:
        scope_name = ScopeName(prefix.substr(kPrefixLen));
        break;
      case kConditionalKind:
        is_conditional = true;
        break;
      case kBuiltinModuleKind:
        loc = stash->GetBuiltinLoc();
        scope_name = ModuleScopeName();
        break;
      case kTypingModuleKind:
        loc = stash->GetTypingLoc();
        scope_name = ModuleScopeName();
        break;
    }
  }
  // The term built below has no place for a condition, so a text with a conditional prefix must
  // not reach this point.
  py::Assert(!is_conditional);

  String text(record);
  // Only without a location is one derived from the record itself. For a hint naming the typing
  // module, the hint's prefix stays and the module's symbol is cut out, as the location now says
  // it.
  if (!loc) {
    bool is_hint = record.starts_with(kTypeHintPrefix) || record.starts_with(kInferredTypeHintPrefix);
    if (is_hint && record.substr(kPrefixLen).starts_with(kTypingModuleSymbolDot)) {
      loc = stash->GetTypingLoc();
      text = StrConcat({record.substr(0, kPrefixLen), record.substr(kPrefixLen + kTypingModuleSymbolDot.size())});
      scope_name = ModuleScopeName();
    } else if (record.starts_with(kTypedLiteralPrefix)) {
      loc = stash->GetBuiltinLoc();
      scope_name = ModuleScopeName();
    }
  }
  return FullyScopedName(loc, scope_name, text);
}

// ---- the form of the expression

py::ListOf<String> CFullyScopedName::GetOneTermParts() {
  // Called for its error, so that a missing name raises instead of being split.
  py::Length(name.get());
  return py::ListOf<String>(py::ToPython(SplitTrailers(name)));
}
bool CFullyScopedName::IsOneTerm() { return bool(GetOneTermParts()); }

py::Ref<CScope> CFullyScopedName::GetAsScope() {
  return IsSubscriptedName() ? scope.For("ChildScope").ChildScope(name) : nullptr;
}

// Whether the parts are a name and trailers that begin with one of these characters.
static bool IsNameWithTrailers(const py::ListOf<String>& parts, std::string_view allowed) {
  // Covers texts that don't split as well, since they leave no parts.
  if (parts.empty() || GetTokenType(parts[0].OrNone()) != kTokenId_NAME) return false;
  for (Py_ssize_t i = 1; i < parts.size(); ++i)
    if (String trailer = parts[i]; trailer.empty() || allowed.find(trailer.view()[0]) == allowed.npos) return false;
  return true;
}
bool CFullyScopedName::IsSubscriptedName(bool) {
  py::ListOf<String> parts = GetOneTermParts();
  // At most one subscript: "a" and "a[b]" pass, "a[b][c]" doesn't.
  return IsNameWithTrailers(parts, "[") && parts.size() <= 2;
}
bool CFullyScopedName::IsSubscriptedDottedName(bool, bool) { return IsNameWithTrailers(GetOneTermParts(), ".["); }

// ---- values

Py_hash_t CFullyScopedName::Hash() {
  return _cached_hash_value([&] { return py::Hash(py::ToPython(std::tuple(loc, scope_name, name, type_hint)).get()); });
}

bool operator==(const Term& a, const Term& b) {
  // Also makes two null terms equal; a single null one fails the test below.
  if (a.get() == b.get()) return true;
  return a && b && a->scope == b->scope && a->type_hint == b->type_hint && a->name == b->name;
}
// Reads the same three fields as operator==, so equal terms hash alike. A field added to one has
// to be added to the other.
size_t HashOf(const Term& term) { return term ? absl::HashOf(term->scope, term->name, term->type_hint) : 0; }

Term FullyScopedName(const Location& loc, const ScopeName& scope_name, const StringArg& name, bool type_hint) {
  return Scope(loc, scope_name)->ExprIn(name, type_hint);
}
Term FullyScopedForScopeName(const Location& loc, const ScopeName& scope_name) {
  // The global scope has no parent to be a leaf of, so it is turned into a term directly.
  if (scope_name.empty()) return GlobalScope(loc)->AsExpr();
  return FullyScopedName(loc, ParentScopeName(scope_name), LeafScopeName(scope_name));
}
