// Cuts Python source into tokens, whatever Python version it is written for: keywords are names, indentation is blanks,
// and what can't be read becomes an error token. An f-string comes out as its start, its literal texts and its end,
// with the ordinary tokens of the replacement fields in between; t-strings use the same ids.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "binding/binding.hpp"
#include "pysource/text/codelexer/token_ids.hpp"

// How many replacement fields may enclose a token.
inline constexpr int kMaxFstringNesting = 150;

inline bool IsFstringToken(int tok_id) { return unsigned(tok_id - kTokenId_FSTRING_START) <= 2; }

// Where the lexer stands in strings and f-string fields, as of right after its current token.
struct NestingState {
  int32_t fBraceNestingCount = 0;  // brackets open in the current field, its own brace included
  int32_t fSqbNestingCount = 0;
  int32_t fParNestingCount = 0;
  unsigned char fQuoteChar = 0;
  bool fIsTriple = false;
  bool fIsFstring = false;         // in the literal text of an f-string
  bool fInConversionSpec = false;  // after the "!" of a field
  bool fInFormatSpec = false;      // after its ":"
  bool is_raw = false;             // the f-string opened last with this state has an r in its prefix
  bool is_field_of_raw = false;    // the same of the f-string around the field, for its format spec

  bool AtFieldTop() const { return fBraceNestingCount == 1 && !fSqbNestingCount && !fParNestingCount; }
};

// A state as Python sees it.
class CNestingState final : public py::Instance, public NestingState {
 public:
  void Reset() { CopyFrom({}); }
  void CopyFrom(const NestingState& other) { static_cast<NestingState&>(*this) = other; }
};

// The tokenizer holds nothing but the current token and the nesting state. Text can be given to it piece by piece:
// after SetSource and SetRegion an open string or f-string goes on. Native code makes one on its stack:
//
//     CCodeLexer lexer(text);
//     for (lexer.Next(); !lexer.fDone; lexer.Next()) ... lexer.fTokenId, lexer.fStartPos, lexer.fEndPos
//
// Positions are UTF-8 bytes, also for a str. fStartPos and fEndPos are on the scale of SetRegion's start_pos, all
// others are offsets in the buffer.
class CCodeLexer final : public py::Instance {
 public:
  py::Object fSource;  // keeps the buffer alive
  py::Object fBytes;   // the buffer as a bytes object, if it is one
  const char* source = "";
  Py_ssize_t source_size = 0;
  Py_ssize_t region_start_ = 0;
  Py_ssize_t region_end_ = 0;
  Py_ssize_t fNext = 0;
  Py_ssize_t pos_offset_ = 0;
  bool fDone = false;
  bool fComplete = false;
  int32_t fTokenId = kTokenId_ENDMARKER;
  Py_ssize_t fStartPos = -1;
  Py_ssize_t fEndPos = -1;
  std::vector<NestingState> nesting_stack;  // the states around the open replacement fields, innermost last

  CCodeLexer() = default;
  explicit CCodeLexer(PyObject* src) { InitWith(src); }
  explicit CCodeLexer(std::string_view text) {
    SetSourceBuf(text.data(), text.size());
    region_end_ = source_size;
  }
  CCodeLexer(const CCodeLexer&) = delete;
  CCodeLexer& operator=(const CCodeLexer&) = delete;
  int VisitReferences(visitproc visit, void* arg) override { return py::VisitEach(visit, arg, fSource); }
  void DropReferences() override { SetSourceBuf("", 0); }

  void InitWith(PyObject* src);   // bytes, str or None
  void SetSource(PyObject* src);  // the same, and the state stays; SetRegion comes next
  void SetSourceBuf(const char* buf, Py_ssize_t buf_len);
  void SetRegion(Py_ssize_t start, Py_ssize_t end, Py_ssize_t start_pos);
  void Next();
  void AdvanceUntilMatchingFstringEnd();

  const NestingState& Nesting() const { return *fNesting; }
  bool InFstring() const { return fNesting->fIsFstring; }
  bool InFstringField() const { return !nesting_stack.empty(); }
  Py_ssize_t NestingDepth() const { return nesting_stack.size(); }

  std::string_view TokText(Py_ssize_t start, Py_ssize_t end) const;  // between two reported positions
  std::string_view CurrTok() const { return TokText(fStartPos, fEndPos); }
  py::Object CurrTokAsBytes() const;  // None when there is no token
  py::Object CurrTokAsStr() const;
  py::Ref<CNestingState> NestingForPython();

 private:
  NestingState own_nesting_;
  NestingState* fNesting = &own_nesting_;  // lives in shared_nesting_ once Python has asked for it
  py::Ref<CNestingState> shared_nesting_;

  bool PushNesting();
  void PopNesting();
  void UpdateNesting(int tok_id);
  int MatchFstringPart();
  Py_ssize_t ConsumeToken(Py_ssize_t start);
  Py_ssize_t ScanToStringEnd(Py_ssize_t pos);
  Py_ssize_t ScanToFstringMiddleEnd(Py_ssize_t pos);
};

// Walks over the tokens of a whole text; the first one is current at once. F-strings are single tokens unless split.
class CStringTokenizer final : public py::Instance {
 public:
  CCodeLexer lexer_;
  bool split_fstrings_ = false;
  bool fDone = true;
  int32_t fTokenID = -1;
  Py_ssize_t fStartPos = -1;
  Py_ssize_t fEndPos = -1;
  Py_ssize_t fPriorNestingCount = 0;  // brackets open before the current token

  int VisitReferences(visitproc visit, void* arg) override { return lexer_.VisitReferences(visit, arg); }
  void DropReferences() override { lexer_.DropReferences(); }

  CStringTokenizer() = default;
  explicit CStringTokenizer(PyObject* s, bool split_fstrings = false) { InitWith(s, split_fstrings); }
  explicit CStringTokenizer(std::string_view text, bool split_fstrings = false)
      : lexer_(text), split_fstrings_(split_fstrings), fDone(false) {
    Next();
  }

  void InitWith(PyObject* s, bool split_fstrings = false);
  void Next();
  std::string_view CurrTok() const { return lexer_.TokText(fStartPos, fEndPos); }
  py::Object CurrTokAsStr() const;  // None when there is no token
  Py_ssize_t CurrStartPos() const;  // in characters for a str
};

// The id of the token that a text begins with at a position, judged by its first characters. No blanks are skipped.
// Outside the text it is ERRORTOKEN. The parts of f-strings count as STRING unless asked for.
int GetIdForTokenStartBuf(const char* buf, Py_ssize_t start, Py_ssize_t end);
int GetTokenTypeBuf(const char* buf, Py_ssize_t start, Py_ssize_t end, bool fstring_types_ok = false);
int GetIdForTokenStart(PyObject* src, Py_ssize_t start = 0, Py_ssize_t end = -1);
int GetTokenType(PyObject* s, Py_ssize_t start = 0, bool fstring_types_ok = false);  // -1 for None

// (token id << 2) | length of the operator at start, -1 when there is none.
int MatchOp(const char* buf, Py_ssize_t start, Py_ssize_t end);

// A string that starts at pos: (position of its body << 3) | 4 for a double quote | 2 for triple quotes | 1 for an f-
// or t-string. -1 when none starts there.
Py_ssize_t _ScanStringPrefix(const char* buf, Py_ssize_t pos, Py_ssize_t end);

// The same, noted in a nesting state: gives the position of the string's body, or -1 and leaves the state alone.
Py_ssize_t FindStringState(const char* buf, Py_ssize_t pos, Py_ssize_t end, NestingState& state);

// An odd number of backslashes right before pos takes away its meaning.
bool IsEscapedAt(const char* buf, Py_ssize_t start, Py_ssize_t pos);

// Where the token at start ends, blanks before it skipped; for an f-string the end of the whole, unless split. In the
// units of s: characters of a str, bytes of a bytes object.
Py_ssize_t GetTokenEnd(PyObject* s, Py_ssize_t start, bool split_fstrings);
Py_ssize_t GetTokenEndBuf(const char* buf, Py_ssize_t buf_len, Py_ssize_t start, bool split_fstrings);

// The bracket level after a token, or before it when walking backwards.
Py_ssize_t UpdateNestingLevel(Py_ssize_t level, PyObject* t, bool forward = true);

// The code point at a byte position; 0 outside the text, where it isn't UTF-8 and where the character reaches past end.
Py_UCS4 GetFirstCodeUnit(PyObject* src, Py_ssize_t start = 0, Py_ssize_t end = -1);
Py_UCS4 GetFirstCodeUnitBuf(const char* buf, Py_ssize_t start, Py_ssize_t end);

// The texts of all tokens; their byte offsets and ids are appended to the two lists unless they are None.
py::Object Tokenize(PyObject* src, PyObject* start_list = Py_None, PyObject* tok_type_list = Py_None,
                    bool split_fstrings = false);
Py_ssize_t CountTokens(PyObject* src);
