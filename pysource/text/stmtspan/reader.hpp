// Reads source one physical line at a time and joins them into logical lines.
#pragma once

#include <string>
#include <vector>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

// Where the physical lines come from: a callback, or a text in memory.
class _CReadState final : public py::Instance {
 public:
  py::Object fReadline;    // gives one line as bytes at each call, an empty one at the end
  std::string_view fText;  // what is left of the text, without a callback
  Py_ssize_t fLineno = 0;  // of the next line
  bool fAtEof = false;

  _CReadState() = default;
  _CReadState(PyObject* readline, Py_ssize_t lineno) : fReadline(py::Object::Share(readline)), fLineno(lineno) {}
  _CReadState(std::string_view text, Py_ssize_t lineno) : fText(text), fLineno(lineno) {}

  PY_COLLECTED(py::Instance, fReadline)

  std::string_view NextLine();  // valid until the next call; empty at the end
  void PushBackLine() { fIsPushedBack = true; }

 private:
  std::string_view fLine;
  py::Object fLineOwner;
  bool fIsPushedBack = false;
};

// The logical line being read: its text so far, its tokens, and what is open in it.
class _CTokenizeContext final : public py::Instance {
 public:
  struct Token {
    Py_ssize_t start, end;  // in fText
    int id;
    bool is_error;
  };

  CCodeLexer fTokenizer;
  std::string fText;
  std::vector<Py_ssize_t> fRowStarts;  // where its physical lines begin
  std::vector<Token> fToks;
  bool fTabsInIndent = false;
  bool fSpacesInIndent = false;
  Py_ssize_t fNestingCount = 0;
  Py_ssize_t fFstringNestingCount = 0;
  bool fTokComplete = false;  // of the token that the lexer reported last
  int fTokId = kTokenId_ENDMARKER;
  Py_ssize_t fTokStartPos = -1;

  void Reset();
  int TokenizeUntilEndOfLine(std::string_view line, bool first_line);  // the indentation, -1 without a token
  void AppendToken(Token token);
  bool IsTokenListComplete() const;
  bool IsFstringBroken() const;
  bool IsStartKeyword(size_t i, Py_ssize_t nesting_before) const;  // of a physical line's first token
  bool HasBlankBehindColon(size_t i) const;
  void RemoveLastLine(size_t first_tok);
  py::Object TokenStr(const Token& token) const;

 private:
  std::string_view Text(const Token& token) const {
    return {fText.data() + token.start, size_t(token.end - token.start)};
  }
  bool TokenInRange(std::string_view text, size_t first, size_t end) const;
  int MeasureIndent(std::string_view blanks);
  void UpdateNestingCounts(const Token& token, int step);
};

class CStmtSpanParser final : public py::Instance {
 public:
  // A line count of -1 reads to the end; otherwise no logical line begins after so many physical ones.
  static py::Object GetStmtSpanList(PyObject* readline, Py_ssize_t lineno = 0, Py_ssize_t line_count = -1);
  static py::Object Read(_CReadState& read_state, Py_ssize_t line_count = -1);  // list of CStmtSpan

 private:
  static py::Ref<CStmtSpan> _ReadStmtSpan(_CReadState& read_state, _CTokenizeContext& tok_ctx);
};

extern py::Variable kErrorTokenPrefixBytes;
extern py::Variable kTokenBytesById;  // tuple of bytes, None for tokens without a text of their own
extern py::Variable kStartKeywords;   // frozenset of bytes: in open brackets too, these begin a statement

void MakeReaderConstants();  // once, when the module starts
