// Expressions, signatures and type hints as text, taken apart without parsing them.
//
// Non-nested: outside brackets and string literals. Texts are UTF-8 in place, and positions count bytes.
#pragma once

#include <absl/functional/function_ref.h>

#include <optional>
#include <string_view>

#include "pysource/records/namefacts/scope.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

// ---- searching and splitting. Beside quickreach's FindNonNested; -1 when there is no match.

Py_ssize_t FindNonNestedByte(std::string_view text, char c, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
Py_ssize_t FindLastNonNested(std::string_view text, std::string_view to_find, Py_ssize_t start = 0,
                             Py_ssize_t end = PY_SSIZE_T_MAX);

std::string_view StripStr(std::string_view utf8);  // as Python strips a str

// The parts between the separators. An empty last part is left out, but an empty text is one part.
TextPieces NonNestedSplit(std::string_view text, char sep, bool strip = false);
// The same one by one, and none of an empty text: for (std::string_view record : NonNestedParts(ibytes, ';'))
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

Py_ssize_t FindEndSubscript(std::string_view s);  // where the subscript that ends s begins, or -1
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

TextPieces SplitArguments(std::string_view s, bool strip = true);   // of "(a, b)"; none of other text
TextPieces SplitSubscripts(std::string_view s, bool strip = true);  // of "[a, b]"

// "a.b(c)[d]" is "a", ".b", "(c)" and "[d]". They are views into the text, but for one with blanks behind its first
// character, of which this keeps a copy without them.
class Trailers : public TextPieces {
 public:
  bool Add(std::string_view part, bool is_first);  // if it is one of these

 private:
  absl::InlinedVector<InfoBytes, 1> copies_;
};
std::optional<Trailers> SplitTrailers(std::string_view s);  // none for other text
template <>
struct py::Convert<Trailers> : py::Convert<TextPieces> {};

// There is one instance, exprops.
class _CExprOps final : public py::Instance {
 public:
  bool IsDottedName(std::string_view expr) const;
  bool IsSlotName(std::string_view expr) const;  // __x__
  // The items of "[A, B]", each unwrapped.
  Terms SplitSubscriptsIntoTerms(std::string_view s, const py::Ref<CScope>& scope, bool strip = true) const;
  // "from.os.path.import.join" -> the location of os.path and "join"; both are empty for other text.
  std::pair<Location, ScopeName> GetLocAndScopeFromDotImportStr(std::string_view s) const;
};
extern py::Variable exprops;
inline const _CExprOps& ExprOps() { return *py::Native<_CExprOps>(exprops.get()); }

// ---- what a text is

inline bool AllDots(std::string_view s) { return s.find_first_not_of('.') == s.npos; }
bool IsWrappedInParens(std::string_view s);  // "(a)", no tuple; looks at the first and the last character only
inline bool IsIndexedArgName(std::string_view s) { return s.starts_with(kArgPrefix); }  // the record of an argument
bool IsTupleLiteral(std::string_view code);
bool IsDictLiteral(std::string_view s);
bool IsFloat(std::string_view s);  // to Python's float(), which also takes 1_000 and inf
// Of a number in source, with or without a sign. The "e" of 0x1e is a digit.
inline std::string_view ClassOfNumber(std::string_view number) {
  if (number.ends_with('j') || number.ends_with('J')) return "complex|0|";
  bool is_float = number.find_first_of(".eE") != number.npos && number.find_first_of("xX") == number.npos;
  return is_float ? "float|0|" : "int|0|";
}
bool IsAtomExpr(std::string_view s);
bool IsSingleNameToken(std::string_view s);
// A name ends in front of after_pos, which counts characters.
bool IsAfterNameTok(py::Str s, Py_ssize_t after_pos, Py_ssize_t end_pos);

// ---- values of literals, as the interpreter's parser reads them. Nothing is run.

String ObjectForStringLiteral(std::string_view s);        // empty for other literals and other text
py::Object ObjectForConstantLiteral(std::string_view s);  // raises NotAConstant, a SyntaxError
py::Object ConstantValue(std::string_view source);        // empty when the source is an expression, but no constant
extern py::Variable NotAConstant;
py::Object IntIn(std::string_view text);                 // an int of any size; empty when Python reads none in the text
std::optional<Py_ssize_t> AsInt(std::string_view text);  // the same, cut to what a Py_ssize_t holds

// ---- signatures and type hints

TwoPieces SplitDefSignature(std::string_view signature);  // "(a, b)" and "-> int", each if it is there
TextPieces SplitUnionTypeHint(std::string_view hint);     // at the "|" that aren't part of a scope's index
// Replaces whole tokens by what `replacement` gives for them, if anything.
String SubstituteTypeHints(std::string_view hint, absl::FunctionRef<TextPiece(std::string_view token)> replacement);
std::optional<TextPieces> GetFirstArgList(std::string_view ibytes);  // the arguments of the first call
std::string_view _DropParens(std::string_view s);                    // those around the whole that make no tuple
TwoPieces SplitImportModFromAttrib(std::string_view dotted_name);    // "a.b" and ".c"
