#include "pysource/text/stmtspan/reader.hpp"

#include <algorithm>
#include <array>

#include "pysource/text/stmtspan/builder.hpp"
#include "pysource/text/textkit/textkit.hpp"

static constexpr std::string_view kStartKeywordTexts[] = {"assert", "break",  "class", "continue", "def",  "del",
                                                          "elif",   "except", "exec",  "finally",  "from", "global",
                                                          "import", "pass",   "raise", "return",   "try",  "while"};

py::Variable kErrorTokenPrefix, kErrorTokenPrefixBytes, kStartKeywords, kTokenBytesById;
static std::array<py::Variable, kTokenTexts.size()> gFixedTexts;  // of the tokens that are written in one way only

static bool IsWrittenInOneWay(size_t id) {
  return id >= kTokenId_LPAR && id != kTokenId_ERRORTOKEN && id != kTokenId_COMMENT;
}

void MakeReaderConstants() {
  kErrorTokenPrefix = py::MakeStr(kErrorTokenPrefixText);
  kErrorTokenPrefixBytes = py::MakeBytes(kErrorTokenPrefixText);
  py::Object keywords = py::MakeList();
  for (std::string_view text : kStartKeywordTexts) py::Append(keywords.get(), py::MakeBytes(text).get());
  kStartKeywords = py::Object::Take(PyFrozenSet_New(keywords.get()));

  py::Object bytes = py::MakeList();
  for (size_t id = 0; id < kTokenTexts.size(); ++id) {
    const char* text = kTokenTexts[id];
    py::Append(bytes.get(), text ? py::MakeBytes(text).get() : Py_None);
    if (text && IsWrittenInOneWay(id)) gFixedTexts[id] = MakeTokenStr(text);
  }
  kTokenBytesById = py::Object::Take(PyList_AsTuple(bytes.get()));
}

// ---- physical lines

std::string_view _CReadState::NextLine() {
  std::string_view line;
  if (!pushed_back_.empty()) {
    pushed_back_line_ = std::move(pushed_back_.back());
    pushed_back_.pop_back();
    line = pushed_back_line_;
  } else if (readline) {
    line_owner_ = py::Call(readline.get());
    if (line_owner_.IsNone()) py::Raise(PyExc_TypeError, "readline must return a bytes instance");
    if (!PyBytes_CheckExact(line_owner_.get())) RaiseExpected("bytes", line_owner_.get());
    line = py::ViewBytes(line_owner_.get());
  } else {
    size_t line_break = source_text.find('\n');
    line = source_text.substr(0, line_break == source_text.npos ? line_break : line_break + 1);
    source_text.remove_prefix(line.size());
  }
  at_eof = line.empty();
  if (line.find('\0') != line.npos)
    py::Raise(PyExc_ValueError, "Binary data encountered at lineno %zd while tokenizing", lineno);
  return line;
}

void _CReadState::PushBackLine(std::string_view line) {
  pushed_back_.emplace_back(line);
  at_eof = false;
  --lineno;
}

// ---- the logical line being read

void _CTokenizeContext::Reset() {
  lexer.InitWith(Py_None);
  source_text.clear();
  row_starts.clear();
  tokens.clear();
  tabs_in_indent = spaces_in_indent = last_is_complete = false;
  open = {};
  last_id = kTokenId_ENDMARKER;
  last_start = -1;
}

int _CTokenizeContext::MeasureIndent(std::string_view line) {
  constexpr int tab_size = 8;
  int width = 0;
  for (char c : line) {
    if (c == ' ') {
      spaces_in_indent = true;
      ++width;
    } else if (c == '\t') {
      tabs_in_indent = true;
      width = (width / tab_size + 1) * tab_size;
    } else if (c != '\v' && c != '\f') {
      return width;
    }
  }
  return -1;
}

void _CTokenizeContext::AppendLine(std::string_view line) {
  row_starts.push_back(source_text.size());
  source_text += line;
}

void _CTokenizeContext::TokenizeUntilEndOfLine(std::string_view line) {
  AppendLine(line);
  Tokenize(row_starts.back());
}

void _CTokenizeContext::Tokenize(size_t start) {
  constexpr int most_left = 20;  // f-strings in a row, the rest of which is read again behind each
  for (int left = 0;; ++left) {
    lexer.SetSourceBuf(source_text.data(), source_text.size());
    lexer.SetRegion(start, source_text.size(), start);
    for (lexer.Next(); !lexer.fDone; lexer.Next()) {
      last_is_complete = lexer.fComplete;
      last_id = lexer.fTokenId;
      last_start = lexer.fStartPos;
      if (last_is_complete && last_id != kTokenId_NEWLINE)
        AppendToken({last_start, lexer.fEndPos, last_id, last_id == kTokenId_ERRORTOKEN});
    }
    if (!lexer.InFstringField() || !open.triple_quote || left == most_left) return;
    const size_t quotes = FindClosingQuotes(std::max(start, open.field_start));
    if (quotes == source_text.npos || BeginsString(quotes)) return;
    start = LeaveFstring(quotes);
  }
}

void _CTokenizeContext::AppendToken(Token token) {
  tokens.push_back(token);
  switch (token.id) {
    case kTokenId_LBRACE:
      if (lexer.NestingDepth() == 1 && lexer.Nesting().AtFieldTop()) {
        const NestingState& fstring = lexer.nesting_stack[0];
        open.triple_quote = fstring.fIsTriple ? fstring.fQuoteChar : 0;
        open.field_start = token.start;
        open.brackets_around = open.brackets;
      }
      [[fallthrough]];
    case kTokenId_LPAR:
    case kTokenId_LSQB:
      ++open.brackets;
      break;
    case kTokenId_RPAR:
    case kTokenId_RSQB:
    case kTokenId_RBRACE:
      --open.brackets;
      break;
    case kTokenId_FSTRING_START:
      ++open.fstrings;
      break;
    case kTokenId_FSTRING_END:
      if (--open.fstrings == 0) open.triple_quote = 0;
      break;
  }
}

void _CTokenizeContext::PushBackLastLine(_CReadState& read_state) {
  read_state.PushBackLine(std::string_view(source_text).substr(row_starts.back()));
  source_text.resize(row_starts.back());
  row_starts.pop_back();
}

bool _CTokenizeContext::IsTokenListComplete() const {
  if (tokens.empty()) return true;
  if (tokens.back().id == kTokenId_BACKSLASH && tokens.back().start >= row_starts.back()) return false;
  return open.brackets <= 0 && open.fstrings <= 0;
}

// Whether the text or a format spec of a single-quoted f-string is open behind a line break, which it can't hold: the
// rest is yet to be typed, and the next physical line isn't part of it.
bool _CTokenizeContext::IsFstringBroken() const {
  const NestingState* fstring = &lexer.Nesting();
  if (!fstring->fIsFstring && !fstring->fInFormatSpec) return false;
  for (size_t i = lexer.nesting_stack.size(); !fstring->fIsFstring && i > 0;) fstring = &lexer.nesting_stack[--i];
  return !fstring->fIsTriple && !IsEscapedAt(source_text.data(), 0, source_text.find_last_not_of("\r\n") + 1);
}

// ---- while a field of a triple-quoted f-string is typed
//
// What follows the open field seems to be code, and the closing quotes those of a string in it. So they are sought in
// the text, whatever tokens it gives, and the line goes on behind them.

size_t _CTokenizeContext::FindClosingQuotes(size_t start) const {
  const std::string quotes(3, open.triple_quote);
  size_t found = source_text.find(quotes, start);
  while (found != source_text.npos && IsEscapedAt(source_text.data(), start, found))
    found = source_text.find(quotes, found + 1);
  return found;
}

// Whether the quotes rather begin a string: the next one of the file, when the f-string has no closing quotes yet, or
// one in the field. Either mistake takes code for text and text for code down to the file's end. What stands on both
// sides tells nearly all strings' beginnings from their ends. In doubt it is the f-string's end: fields are typed into
// templates that exist, and editors add closing quotes.
bool _CTokenizeContext::BeginsString(size_t quotes) const {
  const std::string_view text = source_text;
  const size_t next = std::min(text.find_first_not_of(" \t\v\f", quotes + 3), text.size());
  const std::string_view behind = text.substr(next);
  if (!behind.empty() && !IsAsciiSpace(behind[0])) {
    if (std::string_view(")]},.%+#").find(behind[0]) != behind.npos) return false;
    const bool goes_on = behind.starts_with("for ") || behind.starts_with("if ") || behind.starts_with('\\');
    return !goes_on || next == quotes + 3;
  }
  const size_t before = text.find_last_not_of(" \t\v\f\r\n", quotes - 1);
  if (before < text.find('\n', open.field_start)) return false;  // it is being typed and tells nothing
  if (std::string_view(":=(").find(text[before]) != text.npos) return true;
  size_t prefix = quotes;
  while (Py_ISALNUM(text[prefix - 1])) --prefix;
  return prefix < quotes && _ScanStringPrefix(text.data(), prefix, text.size()) != -1;
}

// Gives the position behind the quotes, where code goes on.
size_t _CTokenizeContext::LeaveFstring(size_t quotes) {
  while (size_t(tokens.back().end) > quotes) tokens.pop_back();
  const Py_ssize_t start = quotes, end = start + 3;
  tokens.push_back({start, end, kTokenId_ERRORTOKEN, true});
  last_is_complete = true;
  open = {.brackets = open.brackets_around};
  lexer.InitWith(Py_None);
  return end;
}

// Takes the physical lines up to the closing quotes; none when these don't stand further down.
bool _CTokenizeContext::ReadToClosingQuotes(_CReadState& read_state) {
  if (!open.triple_quote) return false;
  const size_t first_row = row_starts.size();
  size_t quotes;
  do {
    AppendLine(read_state.NextLine());
    ++read_state.lineno;
    quotes = FindClosingQuotes(row_starts.back());
  } while (quotes == source_text.npos && !read_state.at_eof);
  if (quotes != source_text.npos && !BeginsString(quotes)) {
    Tokenize(LeaveFstring(quotes));
    return true;
  }
  while (row_starts.size() > first_row) PushBackLastLine(read_state);
  return false;
}

py::Object _CTokenizeContext::TokenStr(const Token& token) const {
  if (token.is_error) return MakeTokenStr(std::string(kErrorTokenPrefixText).append(Text(token)));
  const py::Variable& fixed = gFixedTexts[token.id];
  return fixed ? fixed.value : MakeTokenStr(Text(token));
}

bool _CTokenizeContext::TokenInRange(std::string_view text, size_t first, size_t end) const {
  for (size_t i = first; i < std::min(end, tokens.size()); ++i)
    if (Text(tokens[i]) == text) return true;
  return false;
}

// In a field of an f-string, the colon of "if x:" or "x: int" seems to begin a format spec, which then stays open.
bool _CTokenizeContext::HasBlankBehindColon(size_t i) const {
  while (++i < tokens.size())
    if (tokens[i].id == kTokenId_FSTRING_MIDDLE && tokens[i - 1].id == kTokenId_COLON)
      return IsAsciiSpace(source_text[tokens[i].start]);
  return false;
}

// Inside open brackets most keywords can only mean that a closing bracket is missing, as while it is being typed. "if",
// "else" and "for" occur in expressions as well; what tells them apart is sought in a few tokens only.
bool _CTokenizeContext::IsStartKeyword(size_t i, Py_ssize_t nesting_before) const {
  constexpr size_t most_tokens = 50;
  const Token& token = tokens[i];
  if (nesting_before <= 0 && i > 0 && tokens[i - 1].id == kTokenId_BACKSLASH) return false;
  if (token.id == kTokenId_AT)  // a decorator; "@ b" goes on with a matrix product
    return i + 1 < tokens.size() && tokens[i + 1].start == token.end;
  if (token.id != kTokenId_NAME) return false;
  const std::string_view text = Text(token);
  if (lexer.Nesting().fInFormatSpec && HasBlankBehindColon(i)) return true;
  if (text == "for") return nesting_before <= 0;
  if (text == "if")
    return tokens.size() < most_tokens && IsTokenListComplete() && !TokenInRange("else", i + 1, tokens.size()) &&
           !TokenInRange("for", 0, i);
  if (text == "else") return i < most_tokens && !TokenInRange("if", 0, i);
  return std::ranges::find(kStartKeywordTexts, text) != std::end(kStartKeywordTexts);
}

// False when another statement begins there.
bool _CTokenizeContext::ReadNextLine(_CReadState& read_state) {
  const std::string_view line = read_state.NextLine();
  if (read_state.at_eof) return true;
  const size_t first_tok = tokens.size();
  const Open open_before = open;
  TokenizeUntilEndOfLine(line);
  ++read_state.lineno;
  if (tokens.size() == first_tok || !IsStartKeyword(first_tok, open_before.brackets)) return true;
  tokens.resize(first_tok);
  open = open_before;
  PushBackLastLine(read_state);
  return false;
}

// ---- logical lines

static TokenLists MakeLists(const _CTokenizeContext& ctx) {
  const size_t count = ctx.tokens.size();
  TokenLists lists{py::Object::Take(PyTuple_New(count)), py::Object::Take(PyTuple_New(count)),
                   py::Object::Take(PyTuple_New(count))};
  size_t row = 0;
  for (size_t i = 0; i < count; ++i) {
    const _CTokenizeContext::Token& token = ctx.tokens[i];
    while (row + 1 < ctx.row_starts.size() && ctx.row_starts[row + 1] <= token.start) ++row;
    PyTuple_SET_ITEM(lists.toks.get(), i, ctx.TokenStr(token).release());
    PyTuple_SET_ITEM(lists.ttypes.get(), i, py::ToPython(token.id).release());
    PyTuple_SET_ITEM(lists.positions.get(), i, MakePlace(row, token.start - ctx.row_starts[row]).release());
  }
  for (const py::Object& list : {lists.toks, lists.ttypes, lists.positions}) LeaveToReferenceCount(list);
  return lists;
}

py::Ref<CStmtSpan> CStmtSpanParser::ReadStmtSpan(_CReadState& read_state, _CTokenizeContext& ctx) {
  LineData data;
  data.start_line = read_state.lineno;
  ctx.Reset();
  std::string_view line = read_state.NextLine();
  data.indent = ctx.MeasureIndent(line);
  ctx.TokenizeUntilEndOfLine(line);
  ++read_state.lineno;
  bool is_cut = false;
  while (!is_cut && !ctx.IsComplete() && !read_state.at_eof)
    is_cut = (ctx.IsFstringBroken() || !ctx.ReadNextLine(read_state)) && !ctx.ReadToClosingQuotes(read_state);
  if (!is_cut && !ctx.last_is_complete && ctx.last_start != -1)  // the input ended within a string
    ctx.AppendToken({ctx.last_start, Py_ssize_t(ctx.source_text.size()), ctx.last_id, true});
  if (ctx.tokens.empty()) return {};

  data.line_count = read_state.lineno - data.start_line;
  data.spaces_in_indent = ctx.spaces_in_indent;
  data.tabs_in_indent = ctx.tabs_in_indent;
  data.incomplete = is_cut || !ctx.IsComplete();
  data.may_embed = std::ranges::any_of(ctx.tokens, [](const _CTokenizeContext::Token& token) {
    return token.id == kTokenId_STRING || token.id == kTokenId_COMMENT || token.id == kTokenId_FSTRING_START;
  });
  data.line_text = {py::Object::Take(PyUnicode_DecodeUTF8(ctx.source_text.data(), ctx.source_text.size(), nullptr))};
  return BuildLogical(data, MakeLists(ctx), SourceRows(ctx.source_text, ctx.row_starts));
}

py::Object CStmtSpanParser::Read(_CReadState& read_state, Py_ssize_t line_count) {
  constexpr Py_ssize_t most = PY_SSIZE_T_MAX / 4;  // no line has such a number, and counting on from it can't overflow
  read_state.lineno = std::clamp(read_state.lineno, -most, most);
  const Py_ssize_t end_line = read_state.lineno + std::clamp(line_count, -most, most);
  _CTokenizeContext ctx;
  py::Object lines = py::MakeList();
  while (!read_state.at_eof && (line_count == -1 || read_state.lineno < end_line))
    if (py::Ref<CStmtSpan> line = ReadStmtSpan(read_state, ctx)) py::Append(lines.get(), line.get());
  return lines;
}

py::Object CStmtSpanParser::GetStmtSpanList(PyObject* readline, Py_ssize_t lineno, Py_ssize_t line_count) {
  if (!PyCallable_Check(readline)) py::Raise(PyExc_TypeError, "readline arg must be a callable");
  _CReadState read_state(readline, lineno);
  return Read(read_state, line_count);
}

StmtSpans LogicalsForText(const StringArg& text, Py_ssize_t first_lineno) {
  _CReadState read_state(text.view(), first_lineno);
  try {
    return StmtSpans(CStmtSpanParser::Read(read_state));
  } catch (const py::Error& error) {  // binary data
    if (!error.Is(PyExc_ValueError)) throw;
    return StmtSpans::New();
  }
}

py::Ref<CStmtSpan> SingleLogicalForText(const StringArg& text, Py_ssize_t first_lineno) {
  StmtSpans lines = LogicalsForText(text, first_lineno);
  return lines.size() == 1 ? lines[0] : nullptr;
}
