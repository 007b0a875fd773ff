// Nodes as normalized expression text, in UTF-8.
#pragma once

#include <string>

#include "pysource/records/syntaxlens/statements.hpp"

struct TextOptions {
  bool dotted_name_only = false;
  bool discard_simple_parens = true;
  bool literal_only = false;            // for trailers: no attributes
  bool add_parens_if_operator = false;  // around a text of several parts
  bool hint_unstringify = false;        // strings are types written ahead of their definition: without their quotes
};

// Nodes that have no text of the kind asked for give None, and so does everything around them.
class CNodeToTextConverter final : public py::Instance {
 public:
  using DuringCall = TreesInUse;
  bool _fIncludeBracketText = false;     // the insides of displays and subscripts, and operators; else "[]"
  bool _fIncludeStringContents = false;  // those of plain words; else ''
  bool _fIncludeArgText = false;         // of calls; else "()"
  Py_ssize_t _fRecursionDepth = 0;
  Py_ssize_t _fMaxDepth = 0;

  CNodeToTextConverter() = default;
  CNodeToTextConverter(bool include_bracket_text, bool include_string_contents, bool include_arg_text) {
    Init(include_bracket_text, include_string_contents, include_arg_text);
  }
  void Init(bool include_bracket_text, bool include_string_contents, bool include_arg_text);

  // For callers that build a longer text: these append, and when they answer false they have appended nothing.
  bool WriteNode(std::string& out, CNode* node, TextOptions options = {});
  bool WriteAtomPlusTrailers(std::string& out, CNode* atom, const NodeSpan& trailers, TextOptions options = {});
  // Behind the text that `out` holds from `subject` on, which the trailers belong to.
  bool WriteTrailers(std::string& out, const NodeSpan& trailers, TextOptions options = {},
                     size_t subject = std::string::npos);

  virtual py::Object TextForHintNode(CNode* node);
  virtual py::Object TextForNode(CNode* node, bool dotted_name_only = false, bool discard_simple_parens = true,
                                 bool literal_only = false, bool add_parens_if_operator = false,
                                 bool hint_unstringify = false);
  virtual py::Object BytesForAtomPlusTrailers(CNode* atom, NodeSpan trailers, bool dotted_name_only = false,
                                              bool discard_simple_parens = true, bool literal_only = false,
                                              bool hint_unstringify = false);
  virtual py::Object BytesForTrailerList(NodeSpan trailer_list, bool dotted_name_only = false,
                                         bool literal_only = false, py::Bytes prepend = {Py_None},
                                         bool hint_unstringify = false);
  virtual py::Object _BytesForStringLiteral(CNode* node);
  virtual py::Object _SpecialCaseUnstringifySubscripts(py::Bytes before_lsqb, CTrailer* trailer, bool literal_only);

 private:
  bool WriteNodeWithin(std::string& out, CNode* node, TextOptions options);
  void WriteStringLiteral(std::string& out, CStringLiteral& literal) const;
  bool WriteSpecialSubscript(std::string& out, std::string_view subject, CTrailer& trailer, bool literal_only);
  py::Object MakeText(auto write);

  std::string scratch_;
};

// Whether a string literal, with its quotes, is plain words: only then do records have its contents.
bool IsPlainWords(PyObject* literal);

void FindJoinTokens();  // once, when the module starts
