/*
 * Takes expression text apart by scanning its characters and tokens, without building a syntax
 * tree. The splitters cut at separators outside brackets and mostly hand back views, so the text
 * given has to outlive the pieces. Arguments and subscripts share one bracket check, while
 * trailers are cut by a token loop that lets Trailers::Add accept or refuse each part. The methods
 * of _CExprOps turn such pieces into terms and locations, and the tests at the end judge a text by
 * its form alone.
 */
#include "pysource/records/namefacts/expression_text.hpp"

#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"

py::Variable exprops;

// ---- arguments, subscripts, trailers

static TextPieces SplitBracketed(std::string_view s, char opening, char closing, bool strip) {
  // The size test turns "()" away too, because NonNestedSplit would make one empty part of its
  // empty inside.
  if (s.size() <= 2 || s.front() != opening || s.back() != closing) return {};
  return NonNestedSplit(s.substr(1, s.size() - 2), ',', strip);
}
TextPieces SplitSubscripts(std::string_view s, bool strip) { return SplitBracketed(s, '[', ']', strip); }

// The commas between a lambda's parameters, and between the targets of a generator, separate no arguments.
TextPieces SplitArguments(std::string_view s, bool strip) {
  const TextPieces items = SplitBracketed(s, '(', ')', strip);
  // The substring search is only a cheap filter. A hit inside a longer word, such as "format",
  // costs the token scan below but changes no result.
  if (items.size() < 2 || (s.find("lambda") == s.npos && s.find("for") == s.npos)) return items;
  TextPieces arguments;
  int open_lambdas = 0;
  bool in_generator = false;
  for (std::string_view item : items) {
    // Both views lie in s, so stretching the last one to the item's end also takes in the comma
    // between them. "(lambda a, b: a, c)" comes as "lambda a", "b: a" and "c". The second is
    // joined to the first, its colon closes the lambda, and "c" starts a new argument.
    if (open_lambdas || in_generator) arguments.back() = {arguments.back().begin(), item.end()};
    else arguments.push_back(item);
    for (CStringTokenizer token(item); !token.fDone; token.Next()) {
      // Nested tokens are passed over, so the colon of a dict or slice in a parameter's default
      // doesn't end the lambda.
      if (token.fPriorNestingCount) continue;
      if (token.CurrTok() == "lambda") ++open_lambdas;
      else if (token.CurrTok() == "for") in_generator = true;
      else if (token.fTokenID == kTokenId_COLON && open_lambdas) --open_lambdas;
    }
  }
  return arguments;
}

bool Trailers::Add(std::string_view part, bool is_first) {
  part = StripStr(part);
  if (part.empty()) return false;
  char closing = part[0] == '(' ? ')' : part[0] == '[' ? ']' : part[0] == '{' ? '}' : '\0';
  if (part[0] == '.' || closing) {
    // The inside keeps its closing bracket: "()" leaves ")" and passes, whereas a lone "." or "("
    // leaves nothing and is refused.
    std::string_view inside = StripStr(part.substr(1));
    if (inside.empty()) return false;
    if (closing ? inside.back() != closing : !_IsSingleName(inside.data(), 0, inside.size())) return false;
    if (inside.size() + 1 < part.size()) part = copies_.emplace_back(Utf8Concat({part.substr(0, 1), inside}));
  } else if (!is_first) return false;  // an initial part, which only the text's beginning can be
  push_back(part);
  return true;
}

std::optional<Trailers> SplitTrailers(std::string_view text) {
  Trailers trailers;
  Py_ssize_t part_start = 0, depth = 0;
  for (CStringTokenizer token(text); !token.fDone; token.Next()) {
    int step = 0;
    switch (token.fTokenID) {
      case kTokenId_LPAR:
      case kTokenId_LSQB:
      case kTokenId_LBRACE:
        step = 1;
        break;
      case kTokenId_RPAR:
      case kTokenId_RSQB:
      case kTokenId_RBRACE:
        step = -1;
        break;
      case kTokenId_DOT:
        break;
      default:
        continue;
    }
    // Cuts fall in front of a dot or an opening bracket at depth 0. In "a.b(c)[d]" they fall at 1,
    // 3 and 6, and the rest from 6 is added after the loop. The position test avoids an empty
    // first part when the text begins with a bracket.
    if (depth == 0 && step >= 0 && token.fStartPos > part_start) {
      if (!trailers.Add(text.substr(part_start, token.fStartPos - part_start), part_start == 0)) return {};
      part_start = token.fStartPos;
    }
    depth += step;
  }
  if (depth > 0) return {};  // also of "x[y[0]"
  if (part_start < Py_ssize_t(text.size()) && !trailers.Add(text.substr(part_start), part_start == 0)) return {};
  return trailers;
}

// ---- exprops

bool _CExprOps::IsDottedName(std::string_view expr) const {
  bool in_name = false;
  for (Py_ssize_t i = 0, end = expr.size(); i < end; i = AdjustUtf8Pos(expr.data(), i, 1, end)) {
    Py_UCS4 c = Ucs4CharAtUtf8Pos(expr.data(), i, PY_SSIZE_T_MAX);
    // A dot needs a name character before it, so ".a" and "a..b" fail. The first character after a
    // dot must be one that can start an identifier.
    if (c == '.' ? !in_name : !IsIdentifierChar(c, !in_name)) return false;
    in_name = c != '.';
  }
  return !expr.empty();
}

bool _CExprOps::IsSlotName(std::string_view expr) const {
  // Five characters are the least, so that "____" with nothing in between is no slot name.
  return expr.size() >= 5 && expr.starts_with("__") && expr.ends_with("__");
}

Terms _CExprOps::SplitSubscriptsIntoTerms(std::string_view s, const py::Ref<CScope>& scope, bool strip) const {
  Terms terms;
  for (std::string_view item : SplitSubscripts(s, strip))
    terms.push_back(scope.For("ExprIn").ExprIn(item)->UnwrapAndPopPrefixes());
  return terms;
}

std::pair<Location, ScopeName> _CExprOps::GetLocAndScopeFromDotImportStr(std::string_view text) const {
  // Each successful skip shortens text. "from|0|.os.path.import|0|.join" becomes
  // "os.path.import|0|.join", gives the module "os.path", and ends as "join".
  auto skip = [&](std::string_view prefix) {
    bool found = text.starts_with(prefix);
    if (found) text.remove_prefix(prefix.size());
    return found;
  };
  if (!skip("from.") && !skip("from|0|.")) return {};
  size_t import = text.find(".import");
  if (import == text.npos) return {};
  std::string_view module = text.substr(0, import);
  text.remove_prefix(import + strlen(".import"));
  skip("|0|");
  // Refuses a module whose name merely begins with "import", as in "from.a.importlib", where "lib"
  // would be left over.
  if (!skip(".") && !text.empty() && !IsSpaceAtUtf8Pos(text.data(), 0, text.size())) return {};
  return {GetLocCache()->GetPrimaryLocForImportName(RemoveAllScopeIndicies(module)), ScopeName(text)};
}

// ---- what a text is

bool IsTupleLiteral(std::string_view text) {
  if (text.size() < 2 || text.front() != '(' || text.back() != ')') return false;
  // Blank parentheses are the empty tuple; otherwise a comma at the top level decides. The search
  // starts at 1, behind the opening parenthesis, so "(a,)" is a tuple and "(f(a, b))" is not.
  return text.find_first_not_of(" \t", 1) == text.size() - 1 || FindNonNested(text, ",", 1) >= 0;
}

bool IsWrappedInParens(std::string_view s) {
  return s.size() >= 2 && s.front() == '(' && s.back() == ')' && !IsTupleLiteral(s);
}

bool IsDictLiteral(std::string_view text) {
  if (!text.starts_with('{') || !text.ends_with('}')) return false;
  std::string_view inside = text.substr(1, text.size() - 2);
  // Empty braces are a dict, as in Python, and "{a, b}" is none for want of a colon or "**".
  return StripStr(inside).empty() || FindNonNested(inside, ":") >= 0 || FindNonNested(inside, "**") >= 0;
}

bool IsAtomExpr(std::string_view s) {
  int previous = -1;
  for (CStringTokenizer token(s); !token.fDone; token.Next()) {
    if (token.fPriorNestingCount == 0) switch (token.fTokenID) {
        case kTokenId_PLUS:
        case kTokenId_MINUS: {
          Py_ssize_t sign_end = token.fEndPos;
          // A sign may only open the text and must touch its number: "-1" passes, "- 1" and "a-1"
          // don't.
          if (previous != -1) return false;
          token.Next();
          if (token.fDone || token.fTokenID != kTokenId_NUMBER || token.fStartPos != sign_end) return false;
          break;
        }
        case kTokenId_NAME:
          if (previous != -1 && previous != kTokenId_DOT) return false;
          break;
        case kTokenId_NUMBER:
        case kTokenId_STRING:
        case kTokenId_LPAR:
        case kTokenId_LSQB:
        case kTokenId_DOT:
        case kTokenId_LBRACE:
          break;
        default:
          return false;
      }
    // Kept up for nested tokens too, so that a name behind a closing bracket, as in "(a) b", is
    // refused.
    previous = token.fTokenID;
  }
  return true;
}

bool IsSingleNameToken(std::string_view text) {
  Py_ssize_t size = text.size();
  return StartsWithName(text) && GetTokenEndBuf(text.data(), size, 0, false) == size;
}

bool IsAfterNameTok(py::Str s, Py_ssize_t after_pos, Py_ssize_t end_pos) {
  // Tested before None is, so None with a position out of range gives false and no error.
  if (after_pos < 0 || after_pos >= end_pos) return false;
  if (s.IsNone()) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  Py_UCS4 after = OrdAt(s, after_pos);
  // Behind after_pos the name must really end. A quote there would make the letters a string's
  // prefix, as in r"x".
  if (after == '"' || after == '\'' || IsIdentifierChar(after, false)) return false;
  Py_ssize_t start = after_pos;
  while (start > 0 && IsIdentifierChar(PyUnicode_READ_CHAR(s.get(), start - 1), false)) --start;
  // The run must begin like an identifier, so the digits of "12(" are no name.
  return start < after_pos && IsIdentifierChar(PyUnicode_READ_CHAR(s.get(), start), true);
}
