// Reads source one physical line at a time and joins them into logical lines.
#pragma once

#include <string>
#include <vector>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

// Where the physical lines come from: a callback, or a text in memory.
class _CReadState final : public py::Instance {
 public:
  py::Object readline;           // gives one line as bytes at each call, an empty one at the end
  std::string_view source_text;  // what is left of the text, without a callback
  Py_ssize_t lineno = 0;         // of the next line
  bool at_eof = false;

  _CReadState() = default;
  _CReadState(PyObject* readline, Py_ssize_t lineno) : readline(py::Object::Share(readline)), lineno(lineno) {}
  _CReadState(std::string_view text, Py_ssize_t lineno) : source_text(text), lineno(lineno) {}

  PY_COLLECTED(py::Instance, readline)

  std::string_view NextLine();  // valid until the next call; empty at the end
  void PushBackLine(std::string_view line);

 private:
  py::Object line_owner_;
  std::vector<std::string> pushed_back_;  // the next one last
  std::string pushed_back_line_;          // the one that was given again
};

// The logical line being read: its text so far, its tokens, and what is open in it.
class _CTokenizeContext final : public py::Instance {
 public:
  struct Token {
    Py_ssize_t start, end;  // in source_text
    int id;
    bool is_error;
  };

  // What is open behind the last token.
  struct Open {
    Py_ssize_t brackets = 0;
    Py_ssize_t fstrings = 0;
    char triple_quote = 0;  // of the outermost f-string, when it has such quotes and a field; else 0
    // Of its last field:
    size_t field_start = 0;  // in source_text
    Py_ssize_t brackets_around = 0;
  };

  CCodeLexer lexer;
  std::string source_text;
  std::vector<Py_ssize_t> row_starts;  // where its physical lines begin
  std::vector<Token> tokens;
  bool tabs_in_indent = false;
  bool spaces_in_indent = false;
  Open open;
  bool last_is_complete = false;  // of the token that the lexer reported last
  int last_id = kTokenId_ENDMARKER;
  Py_ssize_t last_start = -1;

  void Reset();
  int MeasureIndent(std::string_view line);  // -1 for a blank one
  void TokenizeUntilEndOfLine(std::string_view line);
  void AppendToken(Token token);
  bool IsComplete() const { return last_is_complete && IsTokenListComplete(); }
  bool IsFstringBroken() const;
  // These take more physical lines, if they belong to it.
  bool ReadNextLine(_CReadState& read_state);
  bool ReadToClosingQuotes(_CReadState& read_state);
  py::Object TokenStr(const Token& token) const;

 private:
  std::string_view Text(const Token& token) const {
    return {source_text.data() + token.start, size_t(token.end - token.start)};
  }
  bool TokenInRange(std::string_view text, size_t first, size_t end) const;
  bool HasBlankBehindColon(size_t i) const;
  bool IsStartKeyword(size_t i, Py_ssize_t nesting_before) const;  // of a physical line's first token
  bool IsTokenListComplete() const;
  void AppendLine(std::string_view line);
  void PushBackLastLine(_CReadState& read_state);
  void Tokenize(size_t start);
  size_t FindClosingQuotes(size_t start) const;
  bool BeginsString(size_t quotes) const;
  size_t LeaveFstring(size_t quotes);
};

class CStmtSpanParser final : public py::Instance {
 public:
  // A line count of -1 reads to the end; otherwise no logical line begins after so many physical ones.
  static py::Object GetStmtSpanList(PyObject* readline, Py_ssize_t lineno = 0, Py_ssize_t line_count = -1);
  static py::Object Read(_CReadState& read_state, Py_ssize_t line_count = -1);  // list of CStmtSpan

 private:
  static py::Ref<CStmtSpan> ReadStmtSpan(_CReadState& read_state, _CTokenizeContext& tok_ctx);
};

extern py::Variable kErrorTokenPrefixBytes;
extern py::Variable kTokenBytesById;  // tuple of bytes, None for tokens without a text of their own
extern py::Variable kStartKeywords;   // frozenset of bytes: in open brackets too, these begin a statement

void MakeReaderConstants();  // once, when the module starts
