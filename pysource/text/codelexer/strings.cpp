// Strings, and f-strings with their replacement fields: the only tokens that depend on what stands before them.
#include <cstring>

#include "pysource/text/codelexer/codelexer.hpp"

Py_ssize_t _ScanStringPrefix(const char* buf, Py_ssize_t pos, Py_ssize_t end) {
  if (pos < 0 || pos >= end) return -1;
  auto is_quote = [&](Py_ssize_t i) { return i < end && (buf[i] == '\'' || buf[i] == '"'); };
  bool is_fstring = false;
  Py_ssize_t quote = pos;
  if (!is_quote(pos)) {
    // any of r, b, u, f and t, or r with one of the others, before or after it
    char first = buf[pos] | 0x20, second = pos + 1 < end ? buf[pos + 1] | 0x20 : 0;
    auto is_kind = [](char c) { return c == 'b' || c == 'u' || c == 'f' || c == 't'; };
    if (first != 'r' && !is_kind(first)) return -1;
    if (is_quote(pos + 1)) quote = pos + 1;
    else if (is_quote(pos + 2) && (first == 'r' ? is_kind(second) : second == 'r')) quote = pos + 2;
    else return -1;
    for (Py_ssize_t i = pos; i < quote; ++i) is_fstring |= (buf[i] | 0x20) == 'f' || (buf[i] | 0x20) == 't';
  }
  bool is_triple = quote + 2 < end && buf[quote + 1] == buf[quote] && buf[quote + 2] == buf[quote];
  return (quote + (is_triple ? 3 : 1)) << 3 | (buf[quote] == '"') << 2 | is_triple << 1 | is_fstring;
}

Py_ssize_t FindStringState(const char* buf, Py_ssize_t pos, Py_ssize_t end, NestingState& state) {
  Py_ssize_t found = _ScanStringPrefix(buf, pos, end);
  if (found < 0) return -1;
  state.fQuoteChar = found & 4 ? '"' : '\'';
  state.fIsTriple = found & 2;
  state.fIsFstring = found & 1;
  state.is_raw = false;
  for (; buf[pos] != char(state.fQuoteChar); ++pos) state.is_raw |= (buf[pos] | 0x20) == 'r';
  return found >> 3;
}

bool IsEscapedAt(const char* buf, Py_ssize_t start, Py_ssize_t pos) {
  Py_ssize_t first = pos;
  while (first > start && buf[first - 1] == '\\') --first;
  return (pos - first) & 1;
}

// The body goes on to the closing quotes, over line breaks too. Without them the string stays open for the next region,
// except a single-quoted one whose region ends in a line break: that is an error token up to the break.
Py_ssize_t CCodeLexer::ScanToStringEnd(Py_ssize_t pos) {
  const char quote = fNesting->fQuoteChar;
  fComplete = true;
  if (fNesting->fIsTriple) {
    for (Py_ssize_t i = pos; i + 2 < region_end_; ++i) {
      auto* found = static_cast<const char*>(std::memchr(source + i, quote, region_end_ - 2 - i));
      if (!found) break;
      i = found - source;
      if (found[1] == quote && found[2] == quote && !IsEscapedAt(source, pos, i)) return i + 3;
    }
  } else {
    for (Py_ssize_t i = pos; i < region_end_; ++i) {
      if (source[i] == quote) return i + 1;
      if (source[i] == '\\') ++i;
    }
    Py_ssize_t line_break = region_end_;
    if (line_break > pos && source[line_break - 1] == '\n') --line_break;
    if (line_break > pos && source[line_break - 1] == '\r') --line_break;
    if (line_break < region_end_ && !IsEscapedAt(source, pos, line_break)) {
      fTokenId = kTokenId_ERRORTOKEN;
      return line_break;
    }
  }
  fComplete = false;
  return pos < region_end_ ? region_end_ : pos;
}

static Py_ssize_t EndOfBraceRun(const char* buf, Py_ssize_t pos, Py_ssize_t end) {
  while (pos < end && buf[pos] == '{') ++pos;
  return pos;
}

// What the next token is in the literal text of an f-string, or in the format spec of a field. The result is like that
// of MatchOp, or -1 when fields are nested too deep: then the rest of the region gives no tokens.
int CCodeLexer::MatchFstringPart() {
  Py_ssize_t pos = fNext;
  if (fNesting->fIsFstring) {
    bool closes = source[pos] == fNesting->fQuoteChar;
    if (closes && fNesting->fIsTriple)
      closes = pos + 2 < region_end_ && source[pos + 1] == source[pos] && source[pos + 2] == source[pos];
    if (closes) return kTokenId_FSTRING_END << 2;
  }
  // a doubled brace is text; of three the last one opens a field
  bool opens = source[pos] == '{' && (pos + 1 == region_end_ || source[pos + 1] != '{');
  if (opens) {
    if (PushNesting()) return kTokenId_LBRACE << 2 | 1;
    fTokenId = kTokenId_ERRORTOKEN;
    fComplete = fDone = true;
    fStartPos = pos + pos_offset_;
    fEndPos = region_end_ + pos_offset_;
    fNext = region_end_;
    return -1;
  }
  if (fNesting->fInFormatSpec && source[pos] == '}') return kTokenId_RBRACE << 2 | 1;
  return kTokenId_FSTRING_MIDDLE << 2;
}

// Text goes on to the closing quotes or to the brace that opens a field; that of a format spec to the brace that closes
// its field, and quotes mean nothing there.
Py_ssize_t CCodeLexer::ScanToFstringMiddleEnd(Py_ssize_t pos) {
  const bool in_spec = fNesting->fInFormatSpec, is_raw = in_spec ? fNesting->is_field_of_raw : fNesting->is_raw;
  const char quote = fNesting->fQuoteChar;
  Py_ssize_t depth = 0;
  for (Py_ssize_t i = pos; i < region_end_; ++i) {
    char c = source[i];
    if (c == '{') {
      Py_ssize_t run_end = EndOfBraceRun(source, i, region_end_);
      if ((run_end - i) & 1) return run_end - 1;
      depth += run_end - i;
      i = run_end - 1;
    } else if (c == '\\') {
      if (i + 1 < region_end_ && (source[i + 1] == '\\' || (source[i + 1] == quote && !in_spec))) {
        ++i;
      } else if (!is_raw && i + 2 < region_end_ && source[i + 1] == 'N' &&
                 source[i + 2] == '{') {  // a character's name
        ++depth;
        i += 2;
      }
    } else if (in_spec) {
      if (c == '}' && depth-- == 0) return i;
    } else if (c == quote) {
      if (!fNesting->fIsTriple || (i + 2 < region_end_ && source[i + 1] == quote && source[i + 2] == quote)) return i;
    }
  }
  return region_end_;
}

bool CCodeLexer::PushNesting() {
  if (nesting_stack.size() >= size_t(kMaxFstringNesting)) return false;
  nesting_stack.push_back(*fNesting);
  bool is_raw = fNesting->fIsFstring ? fNesting->is_raw : fNesting->is_field_of_raw;
  *fNesting = {};
  fNesting->is_field_of_raw = is_raw;
  return true;
}

void CCodeLexer::PopNesting() {
  *fNesting = nesting_stack.back();
  nesting_stack.pop_back();
}

// A token inside a field changes the state when it starts: the brace that opens the field is inside it already, the one
// that closes it no longer.
void CCodeLexer::UpdateNesting(int tok_id) {
  switch (tok_id) {
    case kTokenId_LPAR:
      ++fNesting->fParNestingCount;
      break;
    case kTokenId_RPAR:
      --fNesting->fParNestingCount;
      break;
    case kTokenId_LSQB:
      ++fNesting->fSqbNestingCount;
      break;
    case kTokenId_RSQB:
      --fNesting->fSqbNestingCount;
      break;
    case kTokenId_LBRACE:
      ++fNesting->fBraceNestingCount;
      break;
    case kTokenId_RBRACE:
      if (--fNesting->fBraceNestingCount == 0) PopNesting();
      break;
    case kTokenId_COLON:
    case kTokenId_EXCLAMATION:
      if (fNesting->AtFieldTop()) {
        fNesting->fInFormatSpec = tok_id == kTokenId_COLON;
        fNesting->fInConversionSpec = !fNesting->fInFormatSpec;
      }
      break;
  }
}

void CCodeLexer::AdvanceUntilMatchingFstringEnd() {
  if (fTokenId != kTokenId_FSTRING_START) return;
  for (int depth = 1; depth > 0;) {
    Next();
    if (fDone) return;
    if (fTokenId == kTokenId_FSTRING_START) ++depth;
    if (fTokenId == kTokenId_FSTRING_END) --depth;
  }
}
