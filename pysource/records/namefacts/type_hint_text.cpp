// Signatures and type hints as text.
#include <string>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

TwoPieces SplitDefSignature(std::string_view signature) {
  // A missing ")" gives -1, and adding 1 makes it 0, which stands for no signature. In "(a:
  // int)str" the ")" is at 7, so the pieces are "(a: int)" and "str".
  Py_ssize_t end = signature.starts_with('(') ? FindNonNested(signature, ")", 1) + 1 : 0;
  if (!end) return {};
  std::string_view hint = StripStr(signature.substr(end));
  return {signature.substr(0, end), hint.empty() ? TextPiece() : hint};
}

static bool IsDigits(std::string_view utf8) {
  // Steps by whole characters, since a digit of another script takes several bytes.
  for (Py_ssize_t i = 0, end = utf8.size(); i < end; i = AdjustUtf8Pos(utf8.data(), i, 1, end))
    if (!IsDigitAtUtf8Pos(utf8.data(), i, end)) return false;
  return !utf8.empty();
}

TextPieces SplitUnionTypeHint(std::string_view hint) {
  TextPieces parts = NonNestedSplit(hint, '|'), result;
  for (size_t i = 0; i < parts.size(); ++i) {
    std::string_view part = parts[i];
    bool is_last = i + 1 == parts.size();
    // "List|0|[int]" came apart at the bars of its index, and a nested class has several.
    while (i + 1 < parts.size() && !part.empty() && part.back() != ' ' && IsDigits(parts[i + 1])) {
      // "List|0|[int]|None" splits into "List", "0", "[int]" and "None". The digits after "List"
      // join the first three again, and "None" ends the loop. A blank before a bar marks a real
      // union.
      i += 2;
      // The parts are views into hint, so the joined one spans the bars between them. If the
      // digits came last, i is past the end and the part runs to the end of hint.
      part = {part.begin(), i < parts.size() ? parts[i].end() : hint.end()};
    }
    result.push_back(is_last ? part : StripStr(part));
  }
  return result;
}

String SubstituteTypeHints(std::string_view hint, absl::FunctionRef<TextPiece(std::string_view token)> replacement) {
  std::string text;
  Py_ssize_t copied = 0;
  for (CStringTokenizer token(hint); !token.fDone; token.Next()) {
    TextPiece other = replacement(token.CurrTok());
    // An absent replacement keeps the token, an empty one deletes it. Text between tokens is
    // copied unchanged.
    if (other.IsNone()) continue;
    text.append(hint.substr(copied, token.fStartPos - copied)).append(other);
    copied = token.fEndPos;
  }
  return StrConcat({text, hint.substr(copied)});
}

std::optional<TextPieces> GetFirstArgList(std::string_view ibytes) {
  std::optional<Trailers> trailers = FindNonNested(ibytes, "(") < 0 ? std::nullopt : SplitTrailers(ibytes);
  if (!trailers) return {};
  // The parentheses are sought in the text itself, since a trailer may be a copy.
  Py_ssize_t open = FindNonNested(ibytes, "(");
  // A leading parenthesized expression is no argument list, so the search resumes behind it: in
  // "(f)(x, y)" from position 3.
  if (trailers->front().starts_with('('))
    open = FindNonNested(ibytes, "(", NextNonNestedUtf8PtrIndex(ibytes.data(), open, ibytes.size()));
  if (open < 0) return {};
  // Without a ")" the -1 becomes the largest unsigned number, and the list runs to the end of the
  // text.
  Py_ssize_t close = std::min<size_t>(FindNonNested(ibytes, ")", open + 1), ibytes.size());
  std::string_view args = ibytes.substr(open + 1, close - open - 1), stripped = StripStr(args);
  // Empty parentheses give an empty list, unlike the absent result for a text without a call.
  return stripped.empty() ? TextPieces() : NonNestedSplit({stripped.begin(), args.end()}, ',');
}

std::string_view _DropParens(std::string_view s) {
  // The first parenthesis must be closed by the very last character: "((a))" becomes "a", but
  // "(a)(b)" stays, and so does a tuple.
  while (s.starts_with('(') && FindNonNested(s, ")", 1) == Py_ssize_t(s.size()) - 1 && !IsTupleLiteral(s))
    s = StripStr(s.substr(1, s.size() - 2));
  return s;
}

TwoPieces SplitImportModFromAttrib(std::string_view name) {
  size_t dot = name.rfind('.');
  if (dot == name.npos) return {name, {}};
  bool is_relative = name.find_first_not_of('.') >= dot;  // "..mod" is mod in the package ".."
  // The second piece keeps its dot: "pkg.mod" gives "pkg" and ".mod", "..mod" gives ".." and
  // ".mod".
  return {name.substr(0, is_relative ? dot + 1 : dot), name.substr(dot)};
}
