// Taking the text of a hint apart, and putting bound type variables into it.
#include "pysource/inference/deducehints/hint_text.hpp"

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/token_joiner.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

// ---- unions and subscripts

// Behind "|0|" when the bar begins that; else the bar's own position. Only a name or a pseudo name has an index.
static size_t SkipIndexSuffix(std::string_view text, size_t bar) {
  size_t end = std::min(text.find_first_not_of("0123456789", bar + 1), text.size());
  if (bar == 0 || end == bar + 1 || !text.substr(end).starts_with('|')) return bar;
  size_t word = bar;
  while (word > 0 && (text[word - 1] & 0x80 || IsIdentifierChar(text[word - 1], /*initial=*/false))) --word;
  bool follows_name =
      word < bar ? !IsAsciiDigit(text[word]) : text[bar - 1] == '>' && text.rfind('<', bar) != text.npos;
  return follows_name ? end + 1 : bar;
}

size_t CTypingGenericSupport::_FindNextUnionVbar(std::string_view text, size_t start) {
  while (text.find('|', start) != text.npos) {
    Py_ssize_t bar = FindNonNestedByte(text, '|', start);
    if (bar < 0) break;
    start = SkipIndexSuffix(text, bar);
    if (start == size_t(bar)) return bar;
  }
  return text.npos;
}

TextPieces CTypingGenericSupport::SplitPossibleVbarUnion(std::string_view text, bool strip) {
  TextPieces members;
  for (size_t start = 0; start < text.size();) {
    size_t bar = _FindNextUnionVbar(text, start);
    if (bar == text.npos && members.empty()) break;
    size_t end = std::min(bar, text.size());
    std::string_view member = text.substr(start, end - start);
    if (strip) member = StripStr(member);
    if (!member.empty()) members.push_back(member);
    start = end + 1;
  }
  return members;
}

CTypingGenericSupport::SplitHint CTypingGenericSupport::SplitHintNameFromPossibleSubscripts(std::string_view hint) {
  Py_ssize_t opening = FindNonNestedByte(hint, '[');
  if (opening < 0) return {hint, std::nullopt};
  std::string_view rest = hint.substr(opening + 1);
  return {hint.substr(0, opening), SplitAtCommas(rest.substr(0, FindNonNestedByte(rest, ']')))};
}

std::string_view HintWithoutQuotes(std::string_view hint) {
  bool has_triple_quotes = hint.size() >= 6 && (hint.starts_with("'''") || hint.starts_with("\"\"\""));
  std::string_view quoted = has_triple_quotes ? hint.substr(2, hint.size() - 4) : hint;
  if (!IsPlainlyQuoted(quoted)) return hint;
  // What looks like the engine's own notation is just a string.
  std::string_view named = StripStr(InsideBrackets(quoted));
  return !named.empty() && (named[0] & 0x80 || IsIdentifierChar(named[0], /*initial=*/true)) ? named : hint;
}

Term CTypingGenericSupport::WithoutQuotes(const Term& hint) {
  Term inner = hint->name.starts_with("(:") ? hint->UnwrapAndPopPrefixes() : hint;
  std::string_view named = HintWithoutQuotes(inner->name);
  return named.size() < inner->name.size() ? inner->scope->ExprIn(named, hint->type_hint) : hint;
}

// ---- substitution

namespace {

struct HintToken {
  std::string_view text;
  bool is_name;
};

// An expression with its own place in front, "(:sf|0| T)", is one token: its names are not those of the hint.
std::vector<HintToken> TokensOf(std::string_view hint) {
  std::vector<HintToken> tokens;
  size_t taken = 0;
  for (CStringTokenizer lexer(hint); !lexer.fDone; lexer.Next()) {
    size_t start = lexer.fStartPos;
    if (start < taken) continue;
    taken = lexer.fEndPos;
    if (hint.substr(start).starts_with("(:"))
      taken = std::min<size_t>(FindNonNestedByte(hint, ')', start + 1), hint.size() - 1) + 1;
    tokens.push_back({hint.substr(start, taken - start), lexer.fTokenID == kTokenId_NAME});
  }
  return tokens;
}

size_t CountTokensSpelling(std::string_view name, std::span<const HintToken> tokens) {  // 0 when they don't
  size_t count = 0;
  for (; !name.empty(); name.remove_prefix(tokens[count++].text.size()))
    if (count == tokens.size() || !name.starts_with(tokens[count].text)) return 0;
  return count;
}

// The binding of the variable that the tokens begin with, and how many of them name it.
std::pair<Term, size_t> FindBinding(std::span<const HintToken> tokens, const py::DictOf<String, Term>& bindings) {
  if (Term bound = bindings.Get(String(tokens[0].text))) return {bound, 1};
  if (tokens.size() > 1 && tokens[1].text == ".")
    for (auto [name, bound] : bindings)
      if (size_t count = CountTokensSpelling(name, tokens); count > 1) return {bound, count};
  return {};
}

}  // namespace

Term CTypingGenericSupport::SubstituteBoundTypeVars(const Term& scoped_hint_expr,
                                                    const py::DictOf<String, Term>& typevar_binding_dict,
                                                    CInferContext& ctx) {
  if (typevar_binding_dict.empty()) return scoped_hint_expr;
  std::vector<HintToken> tokens = TokensOf(scoped_hint_expr->name);
  std::string text;
  TokenJoiner joined(text);
  bool any_replaced = false;
  for (size_t i = 0; i < tokens.size();) {
    bool may_be_variable = tokens[i].is_name && (i == 0 || tokens[i - 1].text != ".");
    auto [bound, count] =
        may_be_variable ? FindBinding(std::span(tokens).subspan(i), typevar_binding_dict) : std::pair<Term, size_t>();
    if (String replacement = bound ? _PrefixSingleExpr(bound, *scoped_hint_expr->scope, ctx) : String()) {
      joined.Add(replacement);
      any_replaced = true;
      i += count;
    } else joined.Add(tokens[i++].text);
  }
  return any_replaced ? scoped_hint_expr->ReplaceName(text) : scoped_hint_expr;
}

// A hint that is carried elsewhere has the name of its scope in front, and the subscripts of that hold the hints before
// it: after a few operators of numpy these are thousands of characters. So what the scope binds is put into the hint,
// unless that names something of the scope itself, which may use the variables too.
Term CTypingGenericSupport::WithoutSpecializedScope(const Term& hint, CInferContext& ctx) {
  Details scope = hint->scope->IsSpecialized() ? Engine().Details().GetDetails(hint->scope, ctx) : nullptr;
  if (!scope) return {};
  TypeVarSubstitutions bindings = scope->GetTypeVarSubstitionDict(hint->loc);
  if (Term bound = bindings.Get(hint->name)) return bound == hint ? nullptr : bound;

  py::Ref<CScope> generic = hint->scope->Unspecialized();
  for (const HintToken& token : TokensOf(hint->name)) {
    bool is_quoted = token.text.starts_with('"') || token.text.starts_with('\'');  // and may be a variable
    if (is_quoted || token.text == "Self") return {};
    if (!token.is_name || bindings.Contains(String(token.text))) continue;
    LookupResults found = Engine().LookupName(generic->ExprIn(token.text), ctx, {.non_none_only = true});
    bool is_outside = found.empty() || !found[0].name || found[0].name->scope->IsTopLevelModule();
    // No hint means a method: where a class has a property dtype, `dtype[T]` is of the type outside.
    if (!is_outside && !InfoContains(found[0].records, kUnboundMethodPrefix)) return {};
  }
  return generic->ExprIn(SubstituteBoundTypeVars(hint, bindings, ctx)->name);
}
