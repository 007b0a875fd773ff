/*
 * Takes scope names apart and puts them together again as text. A name is a row of parts with dots
 * between them, and a part can carry an index between bars, subscripts in brackets and an instance
 * suffix, in that order, as in "a|0|.f|2|[int]". Dots and bars inside brackets belong to the
 * subscripts, so parts are found with helpers that skip nested text. CutSuffixes takes the
 * suffixes off from the right and serves the functions that split or remove them; those that
 * append an index also give one to the other parts through EnsureScopeNameIndicies.
 */
#include "pysource/records/namefacts/scope_names.hpp"

#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"
#include "pysource/text/textkit/textkit.hpp"

// ---- parts

Py_ssize_t FindLastScopeNameSep(std::string_view scope_name) { return FindLastNonNested(scope_name, kScopeNameSep); }

// A dot inside brackets doesn't split: "a.f[b.c]" has the parts "a" and "f[b.c]".
TextPieces SplitScopeNames(std::string_view scope_name) { return NonNestedSplit(scope_name, '.'); }

// Tells two ends apart: the empty name has no parent and gives an empty handle, while a name of
// one part, such as "f", has the module as parent.
ScopeName ParentScopeName(std::string_view scope_name) {
  if (scope_name.empty()) return {};
  Py_ssize_t sep = FindLastScopeNameSep(scope_name);
  return sep < 0 ? ModuleScopeName() : ScopeName(scope_name.substr(0, sep));
}

// A name without a separator is its own leaf. "a.f[b.c]" gives "f[b.c]", since the dot in the
// brackets isn't a separator.
ScopeName LeafScopeName(const ScopeNameArg& scope_name) {
  Py_ssize_t sep = FindLastScopeNameSep(scope_name);
  return sep < 0 ? ScopeName(scope_name) : ScopeName(scope_name.view().substr(sep + 1));
}

// Searches for the separator once for both results, with the same rules for the parent as
// ParentScopeName: an empty handle for the empty name, the module's name for a single part.
std::pair<ScopeName, ScopeName> ParentAndLeafScopeNames(const ScopeNameArg& scope_name) {
  std::string_view name = scope_name;
  Py_ssize_t sep = FindLastScopeNameSep(name);
  if (sep < 0) return {name.empty() ? ScopeName() : ModuleScopeName(), scope_name};
  return {ScopeName(name.substr(0, sep)), ScopeName(name.substr(sep + 1))};
}

// The dot is written only between two names that aren't empty, so joining to the module's empty
// name adds nothing in front.
ScopeName JoinTwoScopeNames(std::string_view first, std::string_view second) {
  return ScopeName(StrConcat({first, first.empty() || second.empty() ? "" : ".", second}));
}

// ---- normalized names

// An index stands before the subscripts; a "|" inside them is text.
static bool HasIndex(std::string_view part) { return part.substr(0, part.find('[')).find('|') != part.npos; }

// One part without an index is enough to make the name count as not normalized.
static bool IsNormalized(std::string_view name) {
  for (std::string_view part : NonNestedParts(name, '.'))
    if (!HasIndex(part)) return false;
  return true;
}

// Adds the part with the index 0 if it has none: "f" becomes "f|0|" and "C[int]" becomes
// "C|0|[int]". An instance prefix is turned into the instance suffix at the end.
static void AppendWithIndex(std::string& name, std::string_view part) {
  if (HasIndex(part)) {
    name += part;
    return;
  }
  bool is_instance = true;
  if (part.starts_with(kInstancePrefix)) part.remove_prefix(kPrefixLen);
  else if (part.ends_with(kClassInstanceSuffix)) part.remove_suffix(1);
  else is_instance = false;
  // The min turns a missing "[" into the size, which gives an empty text; substr would throw for
  // npos.
  std::string_view subscripts = part.ends_with(']') ? part.substr(std::min(part.find('['), part.size())) : "";
  part.remove_suffix(subscripts.size());
  // A part with nothing before its subscripts gets no index, so an empty part stays empty.
  if (!part.empty()) ((name += part) += "|0|") += subscripts;
  if (is_instance) name += kClassInstanceSuffix;
}

ScopeName EnsureScopeNameIndicies(const ScopeNameArg& scope_name) {
  std::string_view name = scope_name;
  // The common case of a finished name returns the argument and builds no text.
  if (IsNormalized(name)) return scope_name;
  std::string normalized;
  for (std::string_view part : NonNestedParts(name, '.')) {
    // Parts are views into name, so the part that starts where name starts is the first one and
    // gets no separator before it.
    if (part.data() != name.data()) normalized += kScopeNameSep;
    AppendWithIndex(normalized, part);
  }
  return ScopeName(normalized);
}

// Asks about the leaf alone: "a|1|.f" has no index in this sense, and neither has "f[a|b]", where
// the bar is nested.
bool LeafScopeNameHasIndex(std::string_view scope_name) {
  return FindNonNestedByte(LeafOfScopeName(scope_name), '|') >= 0;
}

// ---- suffixes of the last part

static std::string_view TakeInstanceSuffix(std::string_view& name) {
  // ends_with counts as 0 or 1, so the view holds the last byte or nothing; this rests on the
  // suffix being one byte long. The caller's view is shortened too, as name is a reference.
  std::string_view suffix = name.substr(name.size() - name.ends_with(kClassInstanceSuffix));
  name.remove_suffix(suffix.size());
  return suffix;
}

// Works from the right, since each suffix stands at the end only once the one after it is gone.
// "a.f|2|[int]" first loses "[int]"; then the bars at 5 and 3 enclose the index "2", and "a.f" is
// left as plain. The pieces are views into the given name, and one that isn't found stays None.
ScopeNamePieces CutSuffixes(std::string_view name) {
  ScopeNamePieces pieces;
  pieces.instance_suffix = TakeInstanceSuffix(name);
  if (name.ends_with(']')) {
    // The bracket is looked for in the leaf, so that the subscripts of an earlier part, as in
    // "A[x].f[y]", stay with the plain name.
    std::string_view leaf = LeafOfScopeName(name);
    if (size_t start = leaf.find('['); start != leaf.npos) {
      pieces.subscripts = leaf.substr(start);
      name.remove_suffix(leaf.size() - start);
    }
  }
  if (name.ends_with(kScopeIndexSep)) {
    size_t closing = name.size() - 1, opening = name.substr(0, closing).rfind('|');
    // A dot after the opening bar shows that this bar belongs to an earlier part. In "a|1|.f|" the
    // bars at 3 and 6 have the dot at 4 between them, so there is no index.
    if (opening != name.npos && name.find('.', opening) == name.npos) {
      pieces.index = name.substr(opening + 1, closing - opening - 1);
      name = name.substr(0, opening);
    }
  }
  pieces.plain = name;
  return pieces;
}

ScopeNameSuffixes SplitSuffixes(std::string_view scope_name) {
  ScopeNamePieces pieces = CutSuffixes(scope_name);
  // A missing index counts as 0. One that AsInt can't read is reported on stdout and then counts
  // as 0 as well, so the caller gets a result and no exception.
  std::optional<Py_ssize_t> index = pieces.index.IsNone() ? 0 : AsInt(pieces.index);
  if (!index) PySys_FormatStdout("Invalid name passed to SplitScopeNameFromSuffixes: %S\n", String(scope_name).get());
  // The instance suffix goes back onto the name, where AppendScopeSuffixes looks for it when the
  // pieces are joined again.
  return {ScopeName(Intern(StrConcat({pieces.plain, pieces.instance_suffix}).get())), index.value_or(0),
          pieces.subscripts.ToStr()};
}

ScopeName AppendScopeSuffixes(std::string_view scope_name, const ScopeIndex& index, TextPiece subscripts) {
  if (py::gAssertions && LeafScopeNameHasIndex(scope_name))
    py::Raise(PyExc_AssertionError, "%U", String(scope_name).get());
  // The module takes no suffixes: an empty name stays empty whatever index and subscripts are
  // given.
  if (scope_name.empty()) return ModuleScopeName();
  std::string_view instance_suffix = TakeInstanceSuffix(scope_name);
  // Gives the parts before the leaf an index as well: "a.f" with index 2 turns into "a.f|2|" and
  // then "a|0|.f|2|". The instance suffix was taken off before, as it must come last.
  ScopeName base = EnsureScopeNameIndicies(String(StrConcat({scope_name, "|", index.digits, "|"})));
  if (subscripts.IsNone()) return instance_suffix.empty() ? base : ScopeName(StrConcat({base, instance_suffix}));
  return ScopeName(Intern(StrConcat({base, subscripts, instance_suffix}).get()));
}

ScopeName AppendScopeIndex(std::string_view scope_name, const ScopeIndex& index) {
  if (py::gAssertions) py::Assert(!LeafScopeNameHasIndex(scope_name));
  if (scope_name.empty()) return ModuleScopeName();
  std::string_view name = scope_name;
  // Shortens just the local copy. scope_name keeps its instance suffix, which the tail after the
  // new index brings back.
  TakeInstanceSuffix(name);
  // The search starts at the leaf, so brackets of earlier parts don't count. In "a.f[int]" it
  // starts at 2 and finds 3, and with index 1 the result is "a|0|.f|1|[int]".
  Py_ssize_t subscripts = FindNonNestedByte(name, '[', name.size() - LeafOfScopeName(name).size());
  size_t at = subscripts < 0 ? name.size() : subscripts;
  return EnsureScopeNameIndicies(
      String(StrConcat({scope_name.substr(0, at), "|", index.digits, "|", scope_name.substr(at)})));
}

ScopeName AppendScopeSubscripts(std::string_view scope_name, std::string_view subscripts) {
  py::Assert(!LeafScopeNameHasSubscripts(scope_name));
  std::string_view instance_suffix = TakeInstanceSuffix(scope_name);
  // Subscripts go before the instance suffix. Indices aren't added here, unlike in the two
  // functions above.
  return ScopeName(StrConcat({scope_name, subscripts, instance_suffix}));
}

bool LeafScopeNameHasSubscripts(std::string_view scope_name) {
  // The view was passed by value, so the caller's name keeps its suffix.
  TakeInstanceSuffix(scope_name);
  return scope_name.ends_with(']');
}

// Splitting and joining also normalizes: "a.f[int]" gives "a|0|.f|0|", with an index that wasn't
// there before.
ScopeName StripSubscriptsFromLeafScopeName(std::string_view scope_name) {
  ScopeNameSuffixes split = SplitSuffixes(scope_name);
  return AppendScopeSuffixes(split.name, split.index);
}

// Returns the position after an index suffix that starts at pos, or -1 if there is none. For
// "f|12|" with pos 1 the digits end at 4, the closing bar stands there, and the result is 5.
Py_ssize_t FindEndOfPossibleIndexSuffix(py::Str maybe_scope, Py_ssize_t pos, Py_ssize_t end_pos) {
  if (pos >= end_pos || pos < 0) return -1;
  auto char_at = [&](Py_ssize_t i) { return OrdAt(maybe_scope, i); };
  if (char_at(pos) != '|') return -1;
  // A bar opens an index only after a name or a pseudo name.
  if (!IsAfterNameTok(maybe_scope, pos, end_pos) && !ScopeNameOps().IsPseudoName(maybe_scope, 0, pos)) return -1;
  Py_ssize_t end = pos + 1;
  while (end < end_pos && Py_UNICODE_ISDIGIT(char_at(end))) ++end;
  // At least one digit and a closing bar before end_pos are needed, so "f||" and "f|12" give -1.
  return end > pos + 1 && end < end_pos && char_at(end) == '|' ? end + 1 : -1;
}

// ---- suffixes of all parts

static bool IsScopeName(std::string_view name) {
  for (std::string_view part : NonNestedParts(name, '.'))
    if (!IsSingleScopeName(part)) return false;
  return true;
}

// Joins what write_part(text, part) appends to a text for each part.
static ScopeName MapParts(std::string_view name, auto write_part) {
  std::string text;
  for (std::string_view part : NonNestedParts(name, '.')) {
    if (part.data() != name.data()) text += kScopeNameSep;
    write_part(text, part);
  }
  return ScopeName(text);
}

ScopeName RemoveAllScopeSuffixes(const ScopeNameArg& scope_name, bool validate) {
  // With validate, a text that isn't a scope name is returned untouched instead of being cut in
  // odd places.
  if (scope_name.empty() || (validate && !IsScopeName(scope_name))) return scope_name;
  // The instance suffix is kept, since it tells an instance from its class: "a|0|.f|2|[int]"
  // becomes "a.f".
  return MapParts(scope_name, [](std::string& text, std::string_view part) {
    ScopeNamePieces pieces = CutSuffixes(part);
    text.append(pieces.plain).append(pieces.instance_suffix);
  });
}

ScopeName RemoveAllScopeIndicies(const ScopeNameArg& scope_name, bool validate) {
  // Without a bar there is no index to remove. A bar inside subscripts passes this test but stays
  // in place, because CutSuffixes keeps "[a|b]" as one piece.
  if (scope_name.view().find('|') == std::string_view::npos || (validate && !IsScopeName(scope_name)))
    return scope_name;
  return MapParts(scope_name, [](std::string& text, std::string_view part) {
    ScopeNamePieces pieces = CutSuffixes(part);
    text.append(pieces.plain).append(pieces.subscripts).append(pieces.instance_suffix);
  });
}

ScopeName RemoveAllScopeNameSubscripts(const ScopeNameArg& scope_name) {
  if (!IsSpecializedScope(scope_name)) return scope_name;
  return MapParts(scope_name, [](std::string& text, std::string_view part) {
    // Takes the first "[" and the last "]" of the part, so nested brackets go with the outer pair
    // and what follows them, such as an instance suffix, is kept.
    size_t start = part.find('['), end = part.rfind(']');
    text += part.substr(0, start);
    if (start == part.npos) return;
    bool is_closed = end != part.npos && end > start;
    // With assertions off, a part whose bracket isn't closed loses everything from the bracket on.
    py::Assert(is_closed);
    if (is_closed) text += part.substr(end + 1);
  });
}

// ---- classes and their instances

ScopeName GetInstanceNameForClass(std::string_view cls_name) {
  return ScopeName(StrConcat({cls_name, kClassInstanceSuffix}));
}

ScopeName GetClassForInstanceName(std::string_view inst_name) {
  if (inst_name.starts_with(kInstancePrefix)) return ScopeName(inst_name.substr(kPrefixLen));
  Py_ssize_t size = inst_name.size();
  // Drops the last character without looking at what it is; AdjustUtf8Pos is given the range so
  // that the cut falls between characters. The max keeps the length of an empty name from going
  // below 0.
  return ScopeName(inst_name.substr(0, std::max<Py_ssize_t>(0, AdjustUtf8Pos(inst_name.data(), size - 1, 0, size))));
}

// ---- tests of names

bool IsPrivateName(std::string_view name) {
  // Names such as "__init__" are not private. The size of 5 is the shortest with something between
  // the underscores, so "__a__" isn't private but "____" is.
  return name.starts_with("__") && (!name.ends_with("__") || name.size() < 5);
}

// Accepts a name, then an optional index, then optional subscripts, with nothing after them. An
// empty text passes as well.
bool IsSingleScopeName(std::string_view text) {
  CStringTokenizer tokens(text);
  if (tokens.fDone) return true;
  Py_ssize_t end = tokens.fStartPos;
  auto take = [&](int id) {  // the next token, which must follow without a blank
    // Each token must start where the last one ended, so "f |0|" is refused for its blank.
    if (tokens.fDone || tokens.fTokenID != id || tokens.fStartPos != end) return false;
    end = tokens.fEndPos;
    tokens.Next();
    return true;
  };
  if (!take(kTokenId_NAME)) return false;
  if (take(kTokenId_VBAR)) {
    std::string_view index = tokens.fDone ? "" : tokens.CurrTok();
    // The tokenizer's numbers can hold more than digits, such as "1.5", so the text is checked
    // before the token is taken.
    if (!std::all_of(index.begin(), index.end(), IsAsciiDigit)) return false;
    if (!take(kTokenId_NUMBER) || !take(kTokenId_VBAR)) return false;
  }
  if (tokens.fDone) return true;
  if (!take(kTokenId_LSQB)) return false;
  bool is_closed = false;
  for (; !tokens.fDone && tokens.fPriorNestingCount != 0; tokens.Next())
    is_closed = tokens.fTokenID == kTokenId_RSQB && tokens.fPriorNestingCount == 1;
  // The last token must have been the bracket that closes the first one, with no token after it:
  // both "f[a" and "f[a]b" fail.
  return is_closed && tokens.fDone;
}

// The end of "|", digits and "|" at pos; pos itself when something else stands there.
static size_t SkipIndex(std::string_view text, size_t pos) {
  if (pos >= text.size() || text[pos] != '|') return pos;
  size_t end = pos + 1;
  while (end < text.size() && IsAsciiDigit(text[end])) ++end;
  return end > pos + 1 && end < text.size() && text[end] == '|' ? end + 1 : pos;
}

bool IsSingleNameWithSuffixes(std::string_view text) {
  if (!StartsWithName(text)) return false;
  size_t pos = SkipIndex(text, GetTokenEndBuf(text.data(), text.size(), 0, false));
  if (pos < text.size() && text[pos] == '[') {
    // Starting behind the opening bracket makes the first "]" that isn't nested the matching one,
    // so "f[a[b]]" is passed as a whole.
    Py_ssize_t closing = FindNonNested(text, "]", pos + 1);
    if (closing < 0) return false;
    pos = closing + 1;
  }
  if (pos < text.size() && text[pos] == ':') ++pos;
  return pos == text.size();
}

bool ScopeNameMatches(std::string_view maybe, std::string_view scope_name) {
  py::Assert(scope_name.find('|') == scope_name.npos);
  // After scope_name there may be nothing or one index: "a.f" matches "a.f" and "a.f|3|". For
  // "a.fg" SkipIndex stays at 3, short of the size 4, so it doesn't match.
  return maybe.starts_with(scope_name) && SkipIndex(maybe, scope_name.size()) == maybe.size();
}

bool _IsSingleName(const char* utf8_ptr, Py_ssize_t start_pos, Py_ssize_t end_pos) {
  // The range is tested before the pointer is read. The token that begins at start_pos must end
  // exactly at end_pos, so "a.b" as a whole fails. The caller has to make sure that end_pos lies
  // within the buffer.
  return start_pos >= 0 && start_pos < end_pos &&
         IsIdentifierCharAtUtf8Pos(utf8_ptr, start_pos, PY_SSIZE_T_MAX, true) &&
         GetTokenEndBuf(utf8_ptr, end_pos, start_pos, false) == end_pos;
}
