// Type hints that a parser sees only as strings and comments, as lines of their own.
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/builder.hpp"
#include "pysource/text/stmtspan/quotes.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Decides whether a string stands where a type hint belongs, and turns such strings and type
// comments into logical lines. _InTypeHint chooses the rules by the kind of statement, and
// _ScanBackForHintPrefixToken applies them by walking back over the tokens. The two methods that
// create a line from a token work out the hint's text and where it starts, then hand both to
// _CreateExpLogicalFromText, which tokenizes the text and builds the line. Places are relative to
// the statement's first row, so fFirstLine is added to get a line number.
constexpr Py_ssize_t kMaxHintScanBackTokens = 500;

// ---- which strings are hints

// Walks back from a string to the ":" after a name, or the "->", that its hint follows. With a colon level of 1 the
// hint is that of a parameter: a "," or "=" in between belongs to another parameter or to a default value.
Py_ssize_t _CStmtSpanBuilder::_ScanBackForHintPrefixToken(Py_ssize_t token_i, Py_ssize_t nesting_count,
                                                          Py_ssize_t hint_colon_level, bool include_arrow) const {
  Tokens toks(fToks);
  Py_ssize_t before_i = PrevNonIgnoredIndex(fToks.OrNone(), token_i);
  if (before_i == -1) return -1;
  PyObject* before = toks[before_i];
  // Cheap rejection before the walk: in x = "a" the token before the string is "=", so the answer
  // is -1. SingleChar gives 0 for longer tokens, which the searched characters don't include.
  if (!IsText(before, "->") && std::string_view(":,[({|").find(SingleChar(before)) == std::string_view::npos) return -1;

  const bool of_parameter = hint_colon_level == 1;
  bool colon_counts = !of_parameter || nesting_count >= 1;
  // The walk covers at most 500 tokens and stops at index 1, because the token before a colon is
  // read as toks[i - 1].
  const Py_ssize_t lowest = std::max<Py_ssize_t>(token_i - kMaxHintScanBackTokens, 1);
  for (Py_ssize_t i = token_i - 1; i >= lowest && i + 1 < toks.size(); --i) {
    PyObject* tok = toks[i];
    const char c = SingleChar(tok);
    nesting_count = UpdateNestingLevel(nesting_count, tok, false);
    // For def f(a: "X") the string is token 5 at level 1; the colon at 4 is on that level and
    // follows the name a, so 4 is returned. A colon on the right level after something else, such
    // as the "]" in x[0]: "A", ends the search with -1.
    if (c == ':' && nesting_count == hint_colon_level && colon_counts)
      return ::GetTokenType(toks[i - 1]) == kTokenId_NAME ? i : -1;
    // Outside all brackets an "=" or ":" ends the search, since what precedes it can't introduce
    // this string. The arrow is tested at this level too, so -> List["X"] is found once the walk
    // has left the bracket.
    if (nesting_count == 0) {
      if (include_arrow && IsText(tok, "->")) return i;
      if (c == '=' || c == ':') return -1;
    }
    // Once false this stays false. In def f(a: int = ["X"]) the "=" at level 1 is met before the
    // colon, so the colon of a is passed over and the default value is not taken for a hint.
    if (of_parameter && (nesting_count < 1 || (nesting_count == 1 && (c == ',' || c == '=')))) colon_counts = false;
  }
  return -1;
}

// Looks for a bound as in class A[T: "Base"], whose colon is one bracket deep, hence the level of
// 1.
bool _CStmtSpanBuilder::_IsTypeParamDeclHint(Py_ssize_t token_i, Py_ssize_t nesting_count) const {
  return (IsType(kClassDef) || IsType(kFunctionDef) || IsType(kTypeStatement)) &&
         _ScanBackForHintPrefixToken(token_i, nesting_count, 1, false) != -1;
}

bool _CStmtSpanBuilder::_InTypeHint(Py_ssize_t token_i, Py_ssize_t sqb_count, Py_ssize_t curly_count,
                                    Py_ssize_t paren_count) const {
  const Py_ssize_t nesting_count = sqb_count + curly_count + paren_count;
  // A first token has nothing before it that could introduce a hint.
  if (token_i == 0) return false;
  if (IsType(kUnknown) || IsType(kAssignment))
    return _ScanBackForHintPrefixToken(token_i, nesting_count, 0, false) != -1;
  // A function has hints in its type parameters, after the colons of its parameters and after the
  // arrow, so this is the one kind that passes true for include_arrow.
  if (IsType(kFunctionDef))
    return (sqb_count > 0 && _IsTypeParamDeclHint(token_i, nesting_count)) ||
           _ScanBackForHintPrefixToken(token_i, nesting_count, 1, true) != -1;
  if (IsType(kClassDef)) return sqb_count > 0 && _IsTypeParamDeclHint(token_i, nesting_count);
  if (IsType(kTypeStatement))
    return value_index_ < token_i || (sqb_count > 1 && _IsTypeParamDeclHint(token_i, nesting_count));
  return false;
}

Py_ssize_t _FindCommentedTypeHintOffset(std::string_view comment) {
  constexpr std::string_view mark = "type:";
  // The result is a byte offset just past the mark: 7 for "# type: int", which leaves " int" as
  // the hint. Anything but white space between "#" and the mark gives -1, as in "# my type: int".
  if (!comment.starts_with('#')) return -1;
  size_t found = comment.find(mark, 1);
  if (found == std::string_view::npos) return -1;
  for (size_t i = 1; i < found; ++i)
    if (IsUtf8LeadByte(comment[i]) && !Py_UNICODE_ISSPACE(GetFirstCodeUnitBuf(comment.data(), i, found))) return -1;
  return found + mark.size();
}

// ---- their lines

py::Ref<CStmtSpan> _CStmtSpanBuilder::_CreateCommentedTypeExpLogical(Py_ssize_t tok_i) {
  const Place place(Items(fPositions)[tok_i]);
  std::string_view comment = py::ViewStr(Tokens(fToks)[tok_i]);
  // A comment without the mark gives -1, which becomes 0, so the whole comment is used. Otherwise
  // the column moves with the cut: a comment at column 10 with offset 7 yields a hint at 17.
  Py_ssize_t offset = std::max<Py_ssize_t>(_FindCommentedTypeHintOffset(comment), 0);
  return _CreateExpLogicalFromText(comment.substr(offset), kCommentedTypeHint, fFirstLine + place.row,
                                   place.col + offset);
}

// Strings that follow the hint directly are part of it. Blanks and line endings between them keep the rows, and put
// each further text where its literal starts.
py::Ref<CStmtSpan> _CStmtSpanBuilder::_CreateStringifiedTypeHintExpLogical(Py_ssize_t tok_i) {
  Tokens toks(fToks);
  Items ttypes(fTokTypes), positions(fPositions);
  const SourceRows& rows = Rows();

  const Place place(positions[tok_i]);
  StringLiteral literal(WithoutErrorPrefix(py::ViewStr(toks[tok_i])), true);
  const Place start(place.row, place.col + literal.prefix.size());
  std::string text(literal.body);
  // This is the place right after the body, so the closing quote still counts towards the gap
  // before the next literal.
  Place end = rows.PlaceOf(rows.OffsetOf(start) + literal.body.size());
  for (Py_ssize_t i = tok_i;;) {
    i = NextNonIgnoredIndex(fToks.OrNone(), i + 1, toks.size(), Py_None, true);
    if (i >= toks.size() || AsInt(ttypes[i]) != kTokenId_STRING) break;
    // An f-string ends the hint, although its token can have the STRING id here.
    if (::GetTokenType(toks[i], 0, true) == kTokenId_FSTRING_START) break;
    const Place next = rows.PlaceOf(rows.OffsetOf(Place(positions[i])));
    py::Assert(end.row <= next.row);
    if (end.row == next.row) {
      py::Assert(next.col > end.col);
      // For x: "A" "B" the first body ends at column 5 and the next literal starts at 7, so two
      // blanks put B at column 7. At least one blank is added to keep two texts from merging into
      // one word.
      text.append(std::max<Py_ssize_t>(next.col - end.col, 1), ' ');
    } else if (end.row < next.row) {
      // Copying the line endings of the rows passed keeps the row numbers of the built text equal
      // to those of the source.
      for (Py_ssize_t row = end.row; row < next.row; ++row) {
        std::string_view ending = rows.LineEnding(row);
        py::Assert(!ending.empty());
        text += ending.empty() ? " " : ending;
      }
      text.append(rows.CharactersBefore(next), ' ');
    } else {
      text += ' ';
    }
    literal = StringLiteral(WithoutErrorPrefix(py::ViewStr(toks[i])), true);
    text += literal.body;
    end = rows.PlaceOf(rows.OffsetOf(next) + literal.prefix.size() + literal.body.size());
    // The text was placed at the literal's start and not after its prefix, so end is moved back to
    // match the built text. In the example above it becomes 8, and a third literal at 11 then gets
    // three blanks. After a body that spans rows, the columns already agree.
    if (end.row == next.row) end.col -= literal.prefix.size();
  }
  return _CreateExpLogicalFromText(text, kStringifiedTypeHint, fFirstLine + start.row, start.col);
}

// The hint's rows and columns are those of its own text, which begins with a blank for each character before it.
py::Ref<CStmtSpan> _CStmtSpanBuilder::_CreateExpLogicalFromText(std::string_view text, const py::Object& ltype,
                                                                Py_ssize_t first_lineno, Py_ssize_t first_col) {
  const Py_ssize_t blanks = Rows().CharactersBefore({first_lineno - fFirstLine, first_col});
  LineData data;
  data.ltype = ltype;
  data.start_line = first_lineno;
  data.first_col = first_col;
  data.line_text = {py::MakeStr(text), 0, blanks};
  // Counting starts at the blanks, so a one-row text "A" after 4 blanks ends at column 5. A line
  // ending in the text resets the column to 0.
  _CTextPosInfo end(0, -1, blanks);
  end.Advance(data.line_text.text.get());
  data.end_position = MakePlace(end.lineno, end.utf8_col);

  std::vector<TokenEntry> entries;
  // The first row starts before the text: with 4 blanks it is at -4, and a token at offset 0 gets
  // column 0 - -4 = 4. Later rows start at their real offset.
  std::vector<Py_ssize_t> row_starts = {-blanks};
  for (CStringTokenizer tokens(text, true); !tokens.fDone; tokens.Next()) {
    // Line endings and comments get no entry, but they still have to open a new row, or the tokens
    // after them would get wrong places.
    if (tokens.fTokenID == kTokenId_NEWLINE || tokens.fTokenID == kTokenId_COMMENT) {
      if (tokens.CurrTok().ends_with('\n') || tokens.CurrTok().ends_with('\r')) row_starts.push_back(tokens.fEndPos);
      continue;
    }
    py::Object place = MakePlace(row_starts.size() - 1, tokens.fStartPos - row_starts.back());
    entries.push_back({MakeTokenStr(tokens.CurrTok()), py::ToPython(tokens.fTokenID), place});
  }
  return BuildLogical(data, MakeTokenLists(std::move(entries)), SourceRows(text, row_starts));
}
