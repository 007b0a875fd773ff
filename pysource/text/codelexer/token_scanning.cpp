// Where the next token starts, which one it is, and where it ends.
#include <array>

#include "pysource/text/codelexer/codelexer.hpp"

namespace {

enum : uint8_t {
  kBlank = 1,
  kLetter = 2,
  kDigit = 4,
  kNumberByte = 8,
  kHexDigit = 16,
  kRadixByte = 32,
  kStringStart = 64  // a quote, or the first letter of a string prefix
};

constexpr std::array<uint8_t, 256> kByteClasses = [] {
  std::array<uint8_t, 256> classes{};
  for (unsigned char c : {' ', '\t', '\v', '\f'}) classes[c] = kBlank;
  for (int c = '0'; c <= '9'; ++c) classes[c] = kDigit | kNumberByte | kHexDigit;
  for (int c = 'a'; c <= 'z'; ++c) classes[c] = classes[c - 'a' + 'A'] = kLetter;
  for (unsigned char c : {'a', 'b', 'c', 'd', 'e', 'f'}) {
    classes[c] |= kNumberByte | kHexDigit;
    classes[c - 'a' + 'A'] |= kNumberByte | kHexDigit;
  }
  for (unsigned char c : {'j', 'J', 'l', 'L', 'o', 'O', 'x', 'X', '.'}) classes[c] |= kNumberByte;
  for (unsigned char c : {'o', 'O', 'x', 'X'}) classes[c] |= kRadixByte;
  for (unsigned char c : {'\'', '"', 'r', 'R', 'b', 'B', 'u', 'U', 'f', 'F', 't', 'T'}) classes[c] |= kStringStart;
  return classes;
}();

bool Is(char c, uint8_t classes) { return kByteClasses[static_cast<unsigned char>(c)] & classes; }
bool IsAscii(char c) { return static_cast<signed char>(c) >= 0; }

Py_ssize_t CharLength(char first) {
  auto c = static_cast<unsigned char>(first);
  return c < 0x80 ? 1 : c < 0xe0 ? 2 : c < 0xf0 ? 3 : c < 0xf8 ? 4 : 3;
}

bool ContinuesName(Py_UCS4 c) {
  if (Py_UNICODE_ISALPHA(c) || Py_UNICODE_ISNUMERIC(c)) return true;
  if (!c) return false;
  // combining marks are neither, so the interpreter has to say
  Py_UCS4 name[] = {'a', c};
  py::Object text = py::Object::Take(PyUnicode_FromKindAndData(PyUnicode_4BYTE_KIND, name, 2));
  return PyUnicode_IsIdentifier(text.get()) == 1;
}

Py_ssize_t NameEnd(const char* buf, Py_ssize_t start, Py_ssize_t end) {
  Py_ssize_t pos = start + CharLength(buf[start]);
  while (pos < end) {
    if (Is(buf[pos], kLetter | kDigit) || buf[pos] == '_') ++pos;
    else if (!IsAscii(buf[pos]) && ContinuesName(GetFirstCodeUnitBuf(buf, pos, end))) pos += CharLength(buf[pos]);
    else break;
  }
  return pos;
}

Py_ssize_t NumberEnd(const char* buf, Py_ssize_t start, Py_ssize_t end) {
  bool hexadecimal = buf[start] == '0' && start + 1 < end && (buf[start + 1] | 0x20) == 'x';
  Py_ssize_t pos = start + 1;
  for (; pos < end; ++pos) {
    char c = buf[pos], before = buf[pos - 1];
    if (Is(c, kNumberByte)) continue;
    if ((c == '+' || c == '-') && (before | 0x20) == 'e' && !hexadecimal) continue;
    if (c == '_' && Is(before, kHexDigit | kRadixByte) && pos + 1 < end && Is(buf[pos + 1], kHexDigit)) continue;
    break;
  }
  return pos;
}

Py_ssize_t NewlineEnd(const char* buf, Py_ssize_t pos, Py_ssize_t end) {
  return pos + (buf[pos] == '\r' && pos + 1 < end && buf[pos + 1] == '\n' ? 2 : 1);
}

Py_ssize_t CommentEnd(const char* buf, Py_ssize_t pos, Py_ssize_t end) {
  for (; pos < end; pos += CharLength(buf[pos]))
    if (buf[pos] == '\n' || buf[pos] == '\r') return NewlineEnd(buf, pos, end);
  return end;
}

constexpr int Op(TokenId id, int length) { return id << 2 | length; }

}  // namespace

Py_UCS4 GetFirstCodeUnitBuf(const char* buf, Py_ssize_t pos, Py_ssize_t end) {
  if (pos < 0 || pos >= end) return 0;
  auto byte = [&](Py_ssize_t i) { return static_cast<unsigned char>(buf[pos + i]); };
  auto follows = [&](Py_ssize_t i) { return (byte(i) & 0xc0) == 0x80; };
  unsigned char c = byte(0);
  Py_ssize_t left = end - pos;
  if (c < 0x80) return c;
  if (c < 0xc0) return 0;
  if (c < 0xe0) return left >= 2 && follows(1) ? (c & 0x1f) << 6 | (byte(1) & 0x3f) : 0;
  if (c < 0xf0)
    return left >= 3 && follows(1) && follows(2) ? (c & 0x0f) << 12 | (byte(1) & 0x3f) << 6 | (byte(2) & 0x3f) : 0;
  if (c >= 0xf8 || left < 4 || !follows(1) || !follows(2) || !follows(3)) return 0;
  Py_UCS4 wide = (c & 0x07) << 18 | (byte(1) & 0x3f) << 12 | (byte(2) & 0x3f) << 6 | (byte(3) & 0x3f);
  return wide < 0x110000 ? wide : 0;
}

int MatchOp(const char* buf, Py_ssize_t start, Py_ssize_t end) {
  if (start < 0 || start >= end) return -1;
  char second = start + 1 < end ? buf[start + 1] : 0, third = start + 2 < end ? buf[start + 2] : 0;
  auto with_equal = [&](TokenId alone, TokenId equal) { return second == '=' ? Op(equal, 2) : Op(alone, 1); };
  auto doubled = [&](TokenId twice, TokenId twice_equal) { return third == '=' ? Op(twice_equal, 3) : Op(twice, 2); };
  switch (buf[start]) {
    case '(':
      return Op(kTokenId_LPAR, 1);
    case ')':
      return Op(kTokenId_RPAR, 1);
    case '[':
      return Op(kTokenId_LSQB, 1);
    case ']':
      return Op(kTokenId_RSQB, 1);
    case '{':
      return Op(kTokenId_LBRACE, 1);
    case '}':
      return Op(kTokenId_RBRACE, 1);
    case ',':
      return Op(kTokenId_COMMA, 1);
    case ';':
      return Op(kTokenId_SEMI, 1);
    case '~':
      return Op(kTokenId_TILDE, 1);
    case '`':
      return Op(kTokenId_BACKQUOTE, 1);
    case '@':
      return Op(kTokenId_AT, 1);
    case '\\':
      return Op(kTokenId_BACKSLASH, 1);
    case '.':
      return second == '.' && third == '.' ? Op(kTokenId_ELLIPSIS, 3) : Op(kTokenId_DOT, 1);
    case ':':
      return with_equal(kTokenId_COLON, kTokenId_COLONEQUAL);
    case '=':
      return with_equal(kTokenId_EQUAL, kTokenId_EQEQUAL);
    case '!':
      return with_equal(kTokenId_EXCLAMATION, kTokenId_NOTEQUAL);
    case '+':
      return with_equal(kTokenId_PLUS, kTokenId_PLUSEQUAL);
    case '%':
      return with_equal(kTokenId_PERCENT, kTokenId_PERCENTEQUAL);
    case '&':
      return with_equal(kTokenId_AMPER, kTokenId_AMPEREQUAL);
    case '^':
      return with_equal(kTokenId_CIRCUMFLEX, kTokenId_CIRCUMFLEXEQUAL);
    case '|':
      return with_equal(kTokenId_VBAR, kTokenId_VBAREQUAL);
    case '-':
      return second == '>' ? Op(kTokenId_RARROW, 2) : with_equal(kTokenId_MINUS, kTokenId_MINEQUAL);
    case '*':
      return second == '*' ? doubled(kTokenId_DOUBLESTAR, kTokenId_DOUBLESTAREQUAL)
                           : with_equal(kTokenId_STAR, kTokenId_STAREQUAL);
    case '/':
      return second == '/' ? doubled(kTokenId_DOUBLESLASH, kTokenId_DOUBLESLASHEQUAL)
                           : with_equal(kTokenId_SLASH, kTokenId_SLASHEQUAL);
    case '<':
      return second == '<'   ? doubled(kTokenId_LEFTSHIFT, kTokenId_LEFTSHIFTEQUAL)
             : second == '>' ? Op(kTokenId_NOTEQUAL, 2)
                             : with_equal(kTokenId_LESS, kTokenId_LESSEQUAL);
    case '>':
      return second == '>' ? doubled(kTokenId_RIGHTSHIFT, kTokenId_RIGHTSHIFTEQUAL)
                           : with_equal(kTokenId_GREATER, kTokenId_GREATEREQUAL);
  }
  return -1;
}

// The id of the token at start, shifted left by two as MatchOp gives it, with its length when that is known already.
static inline int MatchTokenStart(const char* buf, Py_ssize_t start, Py_ssize_t end) {
  char c = buf[start];
  if (Is(c, kStringStart)) {
    Py_ssize_t string = _ScanStringPrefix(buf, start, end);
    if (string >= 0) return Op(string & 1 ? kTokenId_FSTRING_START : kTokenId_STRING, 0);
  }
  if (Is(c, kLetter) || c == '_') return Op(kTokenId_NAME, 0);
  if (c == '\n' || c == '\r') return Op(kTokenId_NEWLINE, 0);
  if (Is(c, kDigit) || (c == '.' && start + 1 < end && Is(buf[start + 1], kDigit))) return Op(kTokenId_NUMBER, 0);
  if (c == '#') return Op(kTokenId_COMMENT, 0);
  if (!IsAscii(c) && Py_UNICODE_ISALPHA(GetFirstCodeUnitBuf(buf, start, end))) return Op(kTokenId_NAME, 0);
  int op = MatchOp(buf, start, end);
  return op < 0 ? Op(kTokenId_ERRORTOKEN, 0) : op;
}

int GetIdForTokenStartBuf(const char* buf, Py_ssize_t start, Py_ssize_t end) {
  return start < 0 || start >= end ? kTokenId_ERRORTOKEN : MatchTokenStart(buf, start, end) >> 2;
}

void CCodeLexer::Next() {
  if (fNext >= region_end_) {
    fDone = true;
    fEndPos = fNext + pos_offset_;
    return;
  }
  Py_ssize_t end;
  if (!fComplete && fTokenId == kTokenId_STRING) {
    end = ScanToStringEnd(fNext);
  } else {
    Py_ssize_t start = fNext;
    int token;
    if (fNesting->fIsFstring || fNesting->fInFormatSpec) {
      token = MatchFstringPart();
      if (token < 0) return;
    } else {
      while (start < region_end_ && Is(source[start], kBlank)) ++start;
      if (start == region_end_) {
        fDone = true;
        fNext = region_end_;
        return;
      }
      token = MatchTokenStart(source, start, region_end_);
    }
    fComplete = true;
    fStartPos = start + pos_offset_;
    if (!nesting_stack.empty()) {
      // f'{x:=10}' is x in the format "=10"
      if (token == Op(kTokenId_COLONEQUAL, 2) && fNesting->AtFieldTop()) token = Op(kTokenId_COLON, 1);
      UpdateNesting(token >> 2);
    }
    fTokenId = token >> 2;
    end = token & 3 ? start + (token & 3) : ConsumeToken(start);
  }
  fNext = end < region_end_ ? end : region_end_;
  fEndPos = fNext + pos_offset_;
}

// Gives the end of the current token, which has no fixed length.
Py_ssize_t CCodeLexer::ConsumeToken(Py_ssize_t start) {
  switch (fTokenId) {
    case kTokenId_NAME:
      return NameEnd(source, start, region_end_);
    case kTokenId_NUMBER:
      return NumberEnd(source, start, region_end_);
    case kTokenId_NEWLINE:
      return NewlineEnd(source, start, region_end_);
    case kTokenId_COMMENT:
      return CommentEnd(source, start, region_end_);
    case kTokenId_STRING:
      return ScanToStringEnd(FindStringState(source, start, region_end_, *fNesting));
    case kTokenId_FSTRING_START:
      return FindStringState(source, start, region_end_, *fNesting);
    case kTokenId_FSTRING_MIDDLE:
      return ScanToFstringMiddleEnd(start);
    case kTokenId_FSTRING_END:
      fNesting->fIsFstring = false;
      return start + (fNesting->fIsTriple ? 3 : 1);
  }
  return start + CharLength(source[start]);
}
