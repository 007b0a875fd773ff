/*
 * Makes, compares and reads answers, each of which joins a record, the scope that it is read in
 * and an optional condition. The factories build the record, pick the scope and end in the
 * constructor, which checks both. Questions about kind look at the record's first characters;
 * names are cut from the record or taken from the scope, and further scopes are looked up from
 * those names. One slot, _cached_named_scope, keeps the scope found, and the kind decides what it
 * means, so a record must not change under it.
 */
#include "pysource/records/namefacts/resolved_info.hpp"

#include <bit>

#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/placestash/placestash.hpp"

// ---- making and comparing answers

CSingleResolvedInfo::CSingleResolvedInfo(InfoBytes ibytes, py::Ref<CScope> scope, InfoBytes conditional,
                                         Py_ssize_t logical_i)
    : ibytes(std::move(ibytes)), scope(std::move(scope)), conditional(std::move(conditional)), logical_i(logical_i) {
  // An absent record is refused, but one of no characters passes: Prefix gives it a meaning.
  py::Assert(bool(this->ibytes));
  std::string_view record = py::As<Record>(this->ibytes);
  if (!this->scope) py::NoneHasNo(py::gAssertions ? "name" : "loc");
  // The logical line belongs in logical_i. Left in the record as a suffix, it would make answers
  // from different lines unequal.
  if (py::gAssertions) py::Assert(this->scope->loc && PackedOps().FindLogicalIndexSuffixStart(record) < 0);
}

Answer SingleResolvedInfo(const InfoBytesArg& ibytes, const Location& loc, const ScopeName& scope_name,
                          const InfoBytes& conditional, Py_ssize_t logical_i) {
  return SingleResolvedInfoWithScope(ibytes, Scope(loc, scope_name), conditional, logical_i);
}

static InfoBytes Bare(const SharedText& prefix) { return InfoBytes(py::Object::Share(prefix.get())); }

Answer CreateSingleResolvedForModule(const Location& loc) {
  return SingleResolvedInfoWithScope(Bare(kModulePrefix), GlobalScope(loc));
}

Answer CreateSingleResolvedForClass(const Location& loc, const ScopeName& cls_name) {
  if (py::gAssertions && EnsureScopeNameIndicies(cls_name) != cls_name)
    py::Raise(PyExc_AssertionError, "class scope name missing indices: %R", cls_name.get());
  // A class answer has the class name in its record and the parent as its scope. An instance
  // answer has a bare prefix as its record and the class itself as its scope.
  return SingleResolvedInfo(Utf8Concat({kClassPrefix, cls_name}), loc, ParentScopeName(cls_name));
}
Answer CreateSingleResolvedForClass(const py::Ref<CScope>& cls) {
  py::Assert(!cls->IsTopLevelModule());
  return SingleResolvedInfoWithScope(Utf8Concat({kClassPrefix, cls->name}), cls->Parent());
}

Answer CreateSingleResolvedForInstance(const Location& loc, const ScopeName& cls_name) {
  return CreateSingleResolvedForInstance(Scope(loc, cls_name));
}
Answer CreateSingleResolvedForInstance(const py::Ref<CScope>& cls) {
  py::Assert(!cls->IsTopLevelModule() && !cls->IsInstance());
  return SingleResolvedInfoWithScope(Bare(kInstancePrefix), cls);
}

Answer CSingleResolvedInfo::Replace(const InfoBytesArg& ibytes, const py::Ref<CScope>& scope) const {
  return py::New<CSingleResolvedInfo>(ibytes ? InfoBytes(ibytes) : this->ibytes, scope ? scope : this->scope,
                                      conditional);
}

// An equal scope gives back this very object, which keeps its logical line and cached scope. An
// empty scope goes on to the constructor, which raises.
Answer CSingleResolvedInfo::ReplaceScope(const py::Ref<CScope>& scope) {
  return scope && scope == this->scope ? Answer(this) : py::New<CSingleResolvedInfo>(ibytes, scope, conditional);
}

// The hash of the tuple (ibytes, scope, conditional), without making it: result sets take answers by the million.
Py_hash_t CSingleResolvedInfo::Hash() const {
  if (!ibytes) return py::Hash(py::ToPython(std::tuple(ibytes, scope, conditional)).get());
  constexpr uint64_t kPrime1 = 11400714785074694791u, kPrime2 = 14029467366897019727u, kPrime5 = 2870177450012600261u;
  static const Py_hash_t none = py::Hash(Py_None);
  uint64_t hash = kPrime5;
  // Follows CPython's tuple hash, so the order of the items counts and an absent condition hashes
  // as None. logical_i stays out, as in operator==; otherwise equal answers could hash apart.
  for (Py_hash_t item : {py::Hash(ibytes.get()), scope->Hash(), conditional ? py::Hash(conditional.get()) : none})
    hash = std::rotl(hash + uint64_t(item) * kPrime2, 31) * kPrime1;
  hash += 3 ^ (kPrime5 ^ 3527539u);
  // CPython reserves -1 to signal an error, and its tuple hash puts this same number in its place.
  return hash == uint64_t(-1) ? 1546275796 : hash;
}

bool CSingleResolvedInfo::operator==(const CSingleResolvedInfo& other) const {
  return Text() == other.Text() && py::Equal(scope.get(), other.scope.get()) &&
         py::Equal(conditional.OrNone(), other.conditional.OrNone());
}

bool operator==(const Answer& a, const Answer& b) {
  return a.get() == b.get() ||
         (a && b && a->scope == b->scope && a->ibytes == b->ibytes && a->conditional == b->conditional);
}
size_t HashOf(const Answer& answer) { return answer ? answer->Hash() : 0; }
bool SortsBefore(const Answer& a, const Answer& b) {
  // Both answers must be present. The condition breaks ties, so answers that differ only in it
  // still have a fixed order.
  if (a->scope != b->scope) return SortsBefore(a->scope, b->scope);
  if (a->Text() != b->Text()) return a->Text() < b->Text();
  return a->conditional < b->conditional;
}

// ---- what it is

std::string_view CSingleResolvedInfo::Prefix() const {
  std::string_view record = Text();
  if (record.starts_with(':')) return record.substr(0, kPrefixLen);
  // A record without a colon is the text of an expression. An empty one in a top-level module
  // stands for the module, so both IsModule and IsPlainEquiv hold for it.
  return record.empty() && scope->IsTopLevelModule() ? kModulePrefix : kPlainEquivSpec;
}

bool CSingleResolvedInfo::IsModule() const { return Prefix() == kModulePrefix; }

bool CSingleResolvedInfo::IsPlainEquiv() const {
  return Text().starts_with(kPlainEquivSpec) || !Text().starts_with(':');
}

bool CSingleResolvedInfo::IsClass(TextPiece cls_name, bool need_exact_subscripts) const {
  return kind() == kClassKind && (cls_name.IsNone() || ClassNameMatches(cls_name, need_exact_subscripts));
}

bool CSingleResolvedInfo::IsInstance(bool include_literals, TextPiece cls_name) const {
  return (kind() == kInstanceKind || (include_literals && kind() == kTypedLiteralKind)) &&
         (cls_name.IsNone() || ClassNameMatches(cls_name));
}

bool CSingleResolvedInfo::IsLiteral(TextPiece cls_name) const {
  return kind() == kTypedLiteralKind && (cls_name.IsNone() || ClassNameMatches(cls_name));
}

bool CSingleResolvedInfo::IsInstanceEquiv() const {
  return kind() == kPlainEquivKind && Text().substr(0, PackedOps().FindNonSuffixEnd(Text())).ends_with(':');
}

bool CSingleResolvedInfo::HasDecorator(std::string_view decorator_name) const {
  Py_ssize_t pos = IsDef() ? FindNonNested(Text(), decorator_name) : -1;
  // The name may also occur elsewhere in the def's record, so a hit counts only right after the
  // decorator mark.
  return pos > 1 && Text()[pos - 1] == kDecoratorKind;
}

// ---- names

// The full name of the scope that a def, class or def line defines.
TextPiece CSingleResolvedInfo::DefinedName() const {
  std::string_view text = AfterPrefix(Text());
  // "f(a)" gives "f". With a leading "()" the search starts at 2, so "()f(a)" gives "()f" and not
  // an empty name. Without a parenthesis the -1 turns into npos, and the whole text is the name.
  return text.substr(0, FindNonNested(text, "(", text.starts_with("()") ? 2 : 0));
}

TextPiece CSingleResolvedInfo::ClassName() const {
  switch (kind()) {
    case kClassKind:
      return DefinedName();
    case kInstanceKind:
      return py::ViewStr(scope->name.get());
    case kTypedLiteralKind: {
      std::string_view instance = PackedOps().UnpackTypedLiteral(Text()).first;
      // ends_with counts as 0 or 1, so "str:" becomes "str" and a name without the colon stays
      // whole.
      return instance.substr(0, instance.size() - instance.ends_with(':'));
    }
  }
  return {};
}

ScopeName CSingleResolvedInfo::GetClassNameOfInstance() const {
  if (kind() == kInstanceKind) return scope->name;
  return kind() == kTypedLiteralKind ? ScopeName(ClassName()) : ScopeName();
}

bool CSingleResolvedInfo::ClassNameMatches(std::string_view wanted, bool need_exact_subscripts) const {
  TextPiece own = ClassName();
  if (own.IsNone()) return false;
  if (own == wanted) return true;
  // The longer name must go on with subscripts or an index: "Foo" matches "Foo|0|" but not
  // "Foobar". The read at wanted.size() is in range, since own starts with wanted and isn't equal
  // to it.
  if (!own.starts_with(wanted) || (own[wanted.size()] != '[' && own[wanted.size()] != '|')) return false;
  if (!need_exact_subscripts) return true;
  TextPiece subscripts = CutSuffixes(wanted).subscripts;
  // With exact subscripts, "Literal" no longer matches "Literal|0|[None]", because own ends in a
  // bracket that wanted lacks.
  return subscripts.IsNone() ? !own.ends_with(']') : own.ends_with(subscripts);
}

bool CSingleResolvedInfo::DefinedNameMatches(const ScopeNameArg& name, bool ignore_subscripts, bool ignore_indicies) {
  ScopeName own = GetDefinedScopeName(), wanted = name;
  if (!own && (ignore_subscripts || ignore_indicies)) return false;
  auto head = [](std::string_view text) { return text.substr(0, text.find_first_of("|[")); };
  // Heads end at the first index or subscript, so one may be shorter: "A|0|.f" has the head "A"
  // and "A.f" has "A.f". Testing for a prefix, not for equality, lets such a pair reach the full
  // comparison.
  if (!head(own).starts_with(head(wanted)) && !head(wanted).starts_with(head(own))) return false;  // as most are told
  if (ignore_subscripts) own = RemoveAllScopeNameSubscripts(own), wanted = RemoveAllScopeNameSubscripts(wanted);
  if (ignore_indicies) own = RemoveAllScopeIndicies(own), wanted = RemoveAllScopeIndicies(wanted);
  return own == wanted;
}

ScopeName CSingleResolvedInfo::GetDefinedScopeName() {
  if (kind() == kModuleKind) return ModuleScopeName();
  py::Ref<CScope> defined = GetDefinedScope();
  return defined ? defined->name : ScopeName();
}

// ---- scopes

py::Ref<CScope> CSingleResolvedInfo::GetDefinedScope() {
  if (!IsDefOrClassKind(kind()) && kind() != kDefLineScopeKind && kind() != kModuleKind) return {};
  // GetClassScope fills the same slot for literals and GetInstanceScope for instances. A new use
  // of the slot must keep to a kind that none of them fills it for.
  if (!_cached_named_scope) _cached_named_scope = NormalizedScope(loc(), ScopeName(DefinedName()));
  return _cached_named_scope;
}

py::Ref<CScope> CSingleResolvedInfo::GetClassScope() {
  if (kind() == kClassKind) return GetDefinedScope();
  if (kind() == kInstanceKind) return scope;
  if (kind() == kTypedLiteralKind && !_cached_named_scope) _cached_named_scope = ScopeOfLiteral();
  return kind() == kTypedLiteralKind ? _cached_named_scope : nullptr;
}

// The class of a literal is a builtin one, unless its name says from which module it is imported.
py::Ref<CScope> CSingleResolvedInfo::ScopeOfLiteral() const {
  ScopeName name = GetClassNameOfInstance();
  auto [import_loc, import_name] = ExprOps().GetLocAndScopeFromDotImportStr(name);
  if (import_loc) return NormalizedScope(import_loc, import_name);
  Location builtins = GetLocCache()->GetBuiltinLoc();
  // Without a known location for the builtins, the class is looked up where the answer itself is.
  return NormalizedScope(builtins ? builtins : loc(), name);
}

py::Ref<CScope> CSingleResolvedInfo::GetInstanceScope() {
  // For a literal the slot already holds the class, so its instance scope is derived anew on each
  // call and not stored.
  if (kind() != kInstanceKind) return IsInstance() ? GetClassScope()->InstanceForClass() : nullptr;
  if (!_cached_named_scope) _cached_named_scope = scope->InstanceForClass();
  return _cached_named_scope;
}

Term CSingleResolvedInfo::GetClassAsScopedExpr() {
  py::Ref<CScope> cls = GetClassScope();
  return cls ? cls->AsExpr() : nullptr;
}

// ---- pieces of the record

TextPiece CSingleResolvedInfo::GetTypeHintBytes() const {
  return IsTypeHint() ? Text().substr(kPrefixLen) : TextPiece();
}

TextPiece CSingleResolvedInfo::GetInstanceHintFromClassHint() const {
  if (!IsTypeHint()) return {};
  std::string_view hint = Text().substr(kPrefixLen);
  if (hint.starts_with(kTypingModuleSymbolDot)) hint.remove_prefix(kTypingModuleSymbolDot.size());
  if (!hint.starts_with("Type[")) return {};
  hint.remove_prefix(strlen("Type["));
  // Brackets inside the argument are skipped: "List[int]]" ends at 9, which gives "List[int]". A
  // hint that isn't closed gives none.
  Py_ssize_t end = FindNonNested(hint, "]");
  return end < 0 ? TextPiece() : hint.substr(0, end);
}

TextPiece CSingleResolvedInfo::GetPlainEquivBytes() const {
  if (Text().starts_with(kPlainEquivSpec)) return Text().substr(kPrefixLen);
  return Text().starts_with(':') ? TextPiece() : Text();
}

String CSingleResolvedInfo::GetImportName() const { return PackedOps().UnpackFullImportName(Text()); }

std::optional<Py_ssize_t> CSingleResolvedInfo::UnpackSetInfo() const {
  return kind() == kSetKind ? AsInt(Text().substr(kPrefixLen)) : std::nullopt;
}

CSingleResolvedInfo::Decorator CSingleResolvedInfo::UnpackDecoratorInfo() const {
  // Spaces inside brackets don't split, so "3 f(a, b)" gives index 3 and code "f(a, b)". Any other
  // number of parts gives an empty result.
  TextPieces parts = IsDecorator() ? NonNestedSplit(Text().substr(kPrefixLen), ' ') : TextPieces();
  return parts.size() == 2 ? Decorator{AsInt(parts[0]), parts[1]} : Decorator{};
}

TextPiece CSingleResolvedInfo::Subscripts() const {
  TextPiece name;
  // Type[A] is asked for the subscripts of A, not for its own. Defs and classes are cut to the
  // leaf of their name, so those of an enclosing class don't count.
  if (IsTypeHint()) name = IsClassHint() ? GetInstanceHintFromClassHint() : GetTypeHintBytes();
  else if (IsDef()) name = LeafOfScopeName(DefinedName());
  else if (name = ClassName(); !name.IsNone()) name = LeafOfScopeName(name);
  return CutSuffixes(name).subscripts;
}

Terms CSingleResolvedInfo::GetFullyScopedSubscripts() const {
  Terms terms;
  // Subscripts are names as written in the record or scope name; each is turned into a term by the
  // answer's own scope.
  for (std::string_view subscript : SplitSubscripts(Subscripts())) terms.push_back(scope->ExprIn(subscript));
  return terms;
}
