// Logical lines: one statement of Python source, with those that follow it behind ";", or one line that holds only a
// comment; with its tokens, what kind of statement it is, and the expressions embedded in it.
#pragma once

#include <cstdint>
#include <string_view>

#include "pysource/text/stmtspan/line_records.hpp"

// The statement types, each a str. Texts given by Python code may be equal to them without being the same objects.
#define STATEMENT_TYPES(X)                         \
  X(kUnknown, "unknown")                           \
  X(kClassDef, "class definition")                 \
  X(kFunctionDef, "function definition")           \
  X(kStringExpression, "string expression")        \
  X(kAssignment, "assignment")                     \
  X(kIfBeginning, "if statement start")            \
  X(kElseBeginning, "else statement start")        \
  X(kWhileBeginning, "while statement start")      \
  X(kForBeginning, "for statement start")          \
  X(kPass, "pass")                                 \
  X(kRaise, "raise")                               \
  X(kTry, "try block start")                       \
  X(kExcept, "except block start")                 \
  X(kFinally, "finally block start")               \
  X(kAssert, "assert")                             \
  X(kReturn, "return")                             \
  X(kImport, "import")                             \
  X(kFromImport, "from import")                    \
  X(kPrint, "print")                               \
  X(kDelete, "delete")                             \
  X(kElifBeginning, "elif block start")            \
  X(kComment, "comment")                           \
  X(kBreak, "break")                               \
  X(kContinue, "continue")                         \
  X(kWith, "with block start")                     \
  X(kMatch, "match")                               \
  X(kCase, "case")                                 \
  X(kFstringFieldExp, "f-string field")            \
  X(kCommentedTypeHint, "commented type hint")     \
  X(kStringifiedTypeHint, "stringified type hint") \
  X(kTypeStatement, "type")
#define DECLARE(name, text) extern py::Variable name;
STATEMENT_TYPES(DECLARE)
#undef DECLARE

// Begins the text of a token that the tokenizer could not read: "<errortoken> ".
extern py::Variable kErrorTokenPrefix;
inline constexpr std::string_view kErrorTokenPrefixText = "<errortoken> ";

class CStmtSpan;
using StmtSpans = py::ListOf<py::Ref<CStmtSpan>>;

// The expressions in a logical line (f-string fields, type hints in comments and strings), and all the line's tokens:
// the line itself has each f-string as one token.
class _CEmbeddedExpInfo final : public py::Instance {
 public:
  py::Object fAllToks;
  py::Object fAllTokTypes;
  py::Object fAllPositions;
  py::TupleOf<py::Ref<CStmtSpan>> fExpLogicals;  // each expression is followed by those embedded in it

  PY_COLLECTED(py::Instance, fAllToks, fAllTokTypes, fAllPositions, fExpLogicals)

  void Init(PyObject* exp_logicals, PyObject* toks, PyObject* tok_types, PyObject* positions);
  py::Ref<_CEmbeddedExpInfo> Copy() const;
};

// Source text, and where it begins: that of an embedded expression is given out below as many line breaks and behind as
// many blanks as lead to it. Held as text, the blanks of a row with many expressions would grow with its square.
struct SourceText {
  py::Object text;
  Py_ssize_t rows_before = 0;
  Py_ssize_t blanks_before = 0;
};
template <>
struct py::Convert<SourceText> {
  static SourceText From(PyObject* o, const char*) { return {Object::ShareUnlessNone(o)}; }
  static PyObject* To(const SourceText& value);
};

class CStmtSpan final : public py::Instance {
 public:
  Unchecked<String> fType;  // one of the statement types
  py::TupleOf<String> fToks;
  py::TupleOf<int> fTokTypes;                   // token ids
  py::TupleOf<std::pair<int, int>> fPositions;  // (row from the line's first, column in UTF-8 bytes)
  int8_t fParsed = 0;
  int8_t fTabsInIndent = 0;
  int8_t fSpacesInIndent = 0;
  int8_t fIncomplete = 0;    // the input ended, or the next statement began, within the line
  int32_t fIndentLevel = 0;  // in columns, a tab goes to the next multiple of 8
  int32_t fFirstLine = 0;
  int32_t fFirstCol = 0;  // UTF-8 column where an embedded expression begins
  int32_t fLineCount = 0;
  int32_t fTokenCount = 0;
  LineRecords fTypeEquivs;
  LineRecords fArgTypeEquivs;  // those of parameters
  ScopeName fLocalScopeName;   // what a class or def line defines
  SourceText fLineText;
  ScopeName fScopeName;  // where the line lies
  py::Object fEndPosition;
  py::Object _fEmbeddedExpInfo;  // a _CEmbeddedExpInfo, if there are any

  PY_COLLECTED(py::Instance, fToks, fTokTypes, fPositions, fTypeEquivs, fArgTypeEquivs, fEndPosition, _fEmbeddedExpInfo)

  // Quick access for native code; the index must be within the line's tokens.
  PyObject* TokenText(Py_ssize_t i) const { return PyTuple_GET_ITEM(fToks.get(), i); }
  std::string_view Token(Py_ssize_t i) const { return py::ViewStr(TokenText(i)); }
  int TokenId(Py_ssize_t i) const { return IntAt(fTokTypes.get(), i); }
  bool IsOfType(const py::Variable& type) const {
    if (fType.get() == type.get()) return true;
    // All types are interned, but for that of a line from a pickle.
    const bool differs = fType && PyUnicode_CheckExact(fType.get()) && PyUnicode_CHECK_INTERNED(fType.get());
    return !differs && py::Equal(fType.OrNone(), type.get());
  }

  void _Init(int32_t indent, int32_t start_line, int32_t line_count, const py::Object& toks, const py::Object& ttypes,
             const py::Object& positions, bool spaces_in_indent, bool tabs_in_indent, bool incomplete,
             const SourceText& line_text, const py::Object& ltype, const py::Object& embedded_exp_info,
             const py::Object& end_position, int32_t first_col, const py::Object& local_scope);
  py::Ref<CStmtSpan> Copy() const;

  String GetTokenString(Py_ssize_t i, bool skip_error_prefix = false) const;
  int GetTokenType(Py_ssize_t i, bool skip_error_prefix = false) const;  // judged by the token's text
  py::Object _GetEndPosition(Py_ssize_t token_i = -1) const;

  // Native code appends texts to the records themselves.
  void AppendTypeEquiv(PyObject* name, PyObject* ibytes) { AppendPair(fTypeEquivs, name, ibytes); }
  void AppendArgTypeEquiv(PyObject* name, PyObject* ibytes) { AppendPair(fArgTypeEquivs, name, ibytes); }
  py::Object ListOf(LineRecords& records);  // as Python sees them: None when there are none
  void ClearDerivedInfo() { fTypeEquivs = fArgTypeEquivs = {}; }
  void SetParsed(int8_t parsed) { fParsed = parsed; }
  void SetScopeName(const ScopeName& scope_name);  // also that of the embedded expressions
  void SetLocalScopeName(const ScopeName& scope_name);

  py::TupleOf<py::Ref<CStmtSpan>> GetExpLogicals() const;
  const _CEmbeddedExpInfo* EmbeddedExpInfo() const;
  py::Object ExpLogicalsAt(PyObject* lineno, PyObject* col) const;

  py::Object _GetWords(bool include_exp_logicals) const;  // (code words, string words, comment words)
  static void _UpdateSingleWordDict(Py_ssize_t diff, PyObject* word_list, PyObject* word_dict);
  void UpdateWordDicts(Py_ssize_t diff, PyObject* code_word_dict, PyObject* str_word_dict,
                       PyObject* comment_word_dict) const;

 private:
  void AppendPair(LineRecords& records, PyObject* name, PyObject* ibytes);
  static int IntAt(PyObject* tuple, Py_ssize_t i) {
    if (!tuple || !PyTuple_Check(tuple) || i >= PyTuple_GET_SIZE(tuple)) [[unlikely]]
      py::Raise(PyExc_IndexError, "tuple index out of range");
    return py::Convert<int>::From(PyTuple_GET_ITEM(tuple, i), "");
  }
};

inline bool IsScopeStartLogical(const CStmtSpan& line) {
  return line.IsOfType(kClassDef) || line.IsOfType(kFunctionDef);
}

// ---- making lines. CStmtSpanParser reads them from a callback.

StmtSpans LogicalsForText(const StringArg& text, Py_ssize_t first_lineno = 0);
py::Ref<CStmtSpan> SingleLogicalForText(const StringArg& text,
                                        Py_ssize_t first_lineno = 0);  // empty unless the text is one line

// ---- token lists: lists or tuples of str

// The first token equal to search_tok outside brackets, or -1.
Py_ssize_t NonNestedFindTokenIndex(PyObject* search_tok, PyObject* toks, Py_ssize_t start_i = 0,
                                   Py_ssize_t end_i = PY_SSIZE_T_MAX);

// The next or previous token that is no line continuation (nor one of the others to be ignored): end_i, cut to the
// length, or no_prev_i when there is none.
Py_ssize_t NextNonIgnoredIndex(PyObject* toks, Py_ssize_t start_i, Py_ssize_t end_i, PyObject* extra_ignored = Py_None,
                               bool ignore_comments = false);
Py_ssize_t PrevNonIgnoredIndex(PyObject* toks, Py_ssize_t tok_i, Py_ssize_t stop_before_i = -1,
                               Py_ssize_t no_prev_i = -1, bool ignore_comments = true,
                               PyObject* extra_ignored = Py_None);

// (row, column) after a token that starts at such a place, or at (0, 0).
py::Object FindTokenEndPosition(PyObject* tok, PyObject* start_pair = Py_None);

// kMatch or kCase when the tokens begin such a statement, None when "match" or "case" is a name there.
py::Object FindMatchOrCaseType(PyObject* toks, Py_ssize_t start_i, Py_ssize_t end_i);

// (body, prefix and opening quotes, closing quotes) of a string literal's text; (txt, "", "") when it is none.
py::Object StripPyQuotes(PyObject* txt, bool unterminated_ok);
