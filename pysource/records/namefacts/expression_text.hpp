// Expressions, signatures and type hints as text, taken apart without parsing them.
//
// Non-nested: outside brackets and string literals. Positions in a str count characters, in bytes they count bytes;
// negative ones count from the end.
#pragma once

#include <string_view>

#include "binding/binding.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

class CScope;

// ---- searching and splitting

// Position of the first or the last match, -1 when there is none. A text that is neither a str nor bytes holds none.
Py_ssize_t NonNestedFind(PyObject* text_obj, PyObject* to_find, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX,
                         bool last = false);
Py_ssize_t NonNestedFindBytes(py::Bytes text_bytes, py::Bytes s_bytes, Py_ssize_t start = 0,
                              Py_ssize_t end = PY_SSIZE_T_MAX, bool last = false);
// On text in place; start and end lie in the text.
Py_ssize_t FindNonNestedByte(std::string_view text, char c, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
Py_ssize_t FindLastNonNested(std::string_view text, std::string_view to_find, Py_ssize_t start = 0,
                             Py_ssize_t end = PY_SSIZE_T_MAX);

// A list of the parts between the separators, a single ASCII character. An empty last part is left out.
py::Object NonNestedSplit(PyObject* text, PyObject* sep, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX,
                          bool strip = false);
py::Object NonNestedSplitBytes(py::Bytes text, py::Bytes sep, Py_ssize_t start, Py_ssize_t end, bool strip);
py::Object NonNestedSplitUnicode(py::Str text, py::Str sep, Py_ssize_t start, Py_ssize_t end, bool strip);
py::Object CreateSinglePart(std::string_view part, bool as_str, bool strip);  // strip: without the blanks around it
std::string_view StripStr(std::string_view utf8);                             // as Python strips a str

// The same without making anything: for (std::string_view record : NonNestedParts(ibytes, ';'))
class NonNestedParts {
 public:
  NonNestedParts(std::string_view text, char sep, Py_ssize_t start = 0) : text_(text), sep_(sep), start_(start) {}
  struct End {};
  class Position {
   public:
    explicit Position(const NonNestedParts& parts) : text_(parts.text_), end_(parts.start_ - 1) {
      InitNonNestedStruct(search_, text_, {&parts.sep_, 1}, parts.start_);
      ++*this;
    }
    std::string_view operator*() const { return text_.substr(start_, end_ - start_); }
    Position& operator++() {
      start_ = end_ + 1;
      end_ = FindNextNonNestedStruct(search_);
      if (end_ < 0) end_ = text_.size();
      return *this;
    }
    bool operator!=(End) const { return start_ < Py_ssize_t(text_.size()); }

   private:
    std::string_view text_;
    tNonNestedStruct search_;
    Py_ssize_t start_ = 0, end_;
  };
  Position begin() const { return Position(*this); }
  End end() const { return {}; }

 private:
  std::string_view text_;
  char sep_;
  Py_ssize_t start_;
};

Py_ssize_t FindEndSubscript(py::Str s);  // where the subscript that ends s begins, or -1
// The position behind the byte, the bracketed group or the string literal at pos. -1 at the end.
Py_ssize_t _NonInlineNextNonNestedUtf8PtrIndex(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos);
inline Py_ssize_t NextNonNestedUtf8PtrIndex(const char* utf8_ptr, Py_ssize_t pos, Py_ssize_t end_pos) {
  if (pos >= end_pos) return -1;
  switch (utf8_ptr[pos]) {
    case '[':
    case '{':
    case '(':
    case '"':
    case '\'':
      return _NonInlineNextNonNestedUtf8PtrIndex(utf8_ptr, pos, end_pos);
  }
  return pos + 1;
}

// ---- arguments, subscripts, trailers

py::Object SplitArguments(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX, bool strip = true);
py::Object SplitSubscripts(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX, bool strip = true);
// "a.b(c)[d]" -> ["a", ".b", "(c)", "[d]"]. None for other text.
py::Object SplitTrailers(PyObject* s);
// Appends the piece at that place, if it is one of these.
bool _AppendOneTrailer(PyObject* trailer_list, std::string_view text, Py_ssize_t start_pos, Py_ssize_t end_pos);

// There is one instance, exprops.
class _CExprOps final : public py::Instance {
 public:
  bool IsDottedName(py::Str expr, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;
  bool IsSlotName(py::Str expr, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;  // __x__
  // "[A, B]" as a list of CFullyScopedName.
  py::Object SplitSubscriptsIntoTerms(py::Str s, CScope* scope, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX,
                                      bool strip = true) const;
  // "from.os.path.import.join" -> (location of os.path, "join"), or a pair of None.
  py::Object GetLocAndScopeFromDotImportStr(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX) const;
};
extern py::Variable exprops;
inline const _CExprOps& ExprOps() { return *py::Native<_CExprOps>(exprops.get()); }

// ---- what a text is

bool AllDotsInSlice(PyObject* s, Py_ssize_t start, Py_ssize_t end);
bool IsWrappedInParens(PyObject* s);  // "(a)", no tuple; looks at the first and the last character only
bool IsIndexedArgName(PyObject* s);   // the record of an argument
bool IsTupleLiteral(PyObject* code);
bool IsDictLiteral(py::Str s);
bool IsFloat(PyObject* o);
bool IsAtomExpr(PyObject* s);
bool IsSingleNameToken(PyObject* s);
bool IsAfterNameTok(py::Str s, Py_ssize_t after_pos, Py_ssize_t end_pos);  // a name ends in front of after_pos

// ---- values of literals, as the interpreter's parser reads them. Nothing is run.

py::Object ObjectForStringLiteral(PyObject* s);    // str; None for other literals and other text
py::Object ObjectForConstantLiteral(PyObject* s);  // raises NotAConstant, a SyntaxError
py::Object ConstantValue(PyObject* source);        // empty when the source is an expression, but no constant
extern py::Variable NotAConstant;
py::Object AsInt(PyObject* digits, PyObject* fail_value = Py_None);
py::Object IntIn(std::string_view text);  // empty when Python reads no integer in it

// ---- lists of tokens, as texts or ids

py::Object JoinTokens(PyObject* toks);  // compact source text
Py_ssize_t FindNestingEnd(py::List tok_list, Py_ssize_t pos);
Py_ssize_t FindNonNestedTokenInList(PyObject* tok_list, PyObject* tok, int start);  // the list's length: not found
Py_ssize_t NextMatchingTokTypeIndex(py::List tok_type_list, Py_ssize_t to_find, Py_ssize_t start_i = 0,
                                    Py_ssize_t end_i = PY_SSIZE_T_MAX, bool non_nested = false);

// ---- signatures and type hints

py::Object SplitDefSignature(PyObject* signature);  // ("(a, b)", "-> int"), each None when it isn't there
py::Object SplitUnionTypeHint(py::Str hint);        // at the "|" that aren't part of a scope's index
py::Object SubstituteTypeHints(PyObject* hint, py::Dict mapping);  // whole tokens
py::Object GetFirstArgList(PyObject* ibytes);                      // the arguments of the first call, or None
py::Object _DropParens(py::Str s);                                 // those around the whole that make no tuple
py::Object SplitImportModFromAttrib(py::Str dotted_name);          // ("a.b", ".c")
