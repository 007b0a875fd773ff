#include "pysource/inference/deducecore/term_text.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

using Form = TermCut::Form;

bool IsOperator(int id, std::string_view text) {
  if (id == kTokenId_NAME) return text == "not" || text == "and" || text == "or" || text == "in" || text == "is";
  return (id >= kTokenId_PLUS && id <= kTokenId_GREATER) || (id >= kTokenId_EQEQUAL && id <= kTokenId_DOUBLESTAR) ||
         id == kTokenId_PERCENT || id == kTokenId_DOUBLESLASH || id == kTokenId_AT;
}

bool BeginsTrailer(int id) {
  return id == kTokenId_DOT || id == kTokenId_LPAR || id == kTokenId_LSQB || id == kTokenId_LBRACE;
}

// The name of a scope, whose bars and angle brackets are no operators.
bool NamesScope(std::string_view text) {
  if (!text.starts_with('<')) return IsNameInTerm(text);
  size_t closing = text.find('>');
  if (closing == text.npos) return false;
  std::string_view index = text.substr(closing + 1);
  return index.empty() || (index.starts_with('|') && index.ends_with('|'));
}

bool IsWholeTrailer(std::string_view part) {
  switch (part.front()) {
    case '(':
      return part.ends_with(')');
    case '[':
      return part.ends_with(']');
    case '{':
      return part.ends_with('}');
    default:
      return NamesScope(StripStr(part.substr(1)));
  }
}

}  // namespace

bool IsNameInTerm(std::string_view text) {
  bool is_operator = text.starts_with("not") && (text.size() == 3 || text[3] == '[');
  return !is_operator && IsSingleNameWithSuffixes(text);
}

TermCut CutLastTrailer(std::string_view text) {
  text = StripStr(text);
  // Names, with or without the dot, are most of all terms. One that ends in ":" has its subscripts inside.
  if (!text.ends_with(']') && NamesScope(text.substr(text.starts_with('.')))) return {Form::kOnePart, {}, text};

  size_t start = 0, count = 0;  // of the part that is being read, and of those before it
  bool has_operator = false, begins_as_trailer = false;
  auto end_part = [&](size_t end) {
    std::string_view part = StripStr(text.substr(start, end - start));
    auto is_atom = [&] { return !part.empty() && (!has_operator || NamesScope(part)); };  // "A|0|" has bars
    const bool is_whole = count == 0 && !begins_as_trailer ? is_atom() : IsWholeTrailer(part);
    if (!is_whole) return has_operator ? Form::kOperation : Form::kUnreadable;
    return count == 0 ? Form::kOnePart : Form::kTrailer;
  };
  CStringTokenizer token(text);
  for (; !token.fDone; token.Next()) {
    if (token.fPriorNestingCount != 0) continue;
    if (!BeginsTrailer(token.fTokenID)) {
      has_operator = has_operator || IsOperator(token.fTokenID, token.CurrTok());
    } else if (token.fStartPos == 0) {
      begins_as_trailer = true;
    } else {
      if (Form form = end_part(token.fStartPos); form == Form::kOperation || form == Form::kUnreadable)
        return {form, {}, {}};
      start = token.fStartPos;
      ++count;
    }
  }
  if (token.fPriorNestingCount > 0) return {Form::kUnreadable, {}, {}};  // "x[y[0]" too, which ends like a subscript
  return {end_part(text.size()), StripStr(text.substr(0, start)), text.substr(start), count == 1};
}
