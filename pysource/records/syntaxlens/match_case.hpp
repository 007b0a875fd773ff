// Headers of match statements and case clauses, with their patterns.
#pragma once

#include "pysource/records/syntaxlens/parser.hpp"

class CMatchCaseStatementParser final : public py::Instance {
 public:
  py::Ref<CPGenParserImpl> _fPGenParser;  // parses subjects, guards and bodies
  py::Ref<CNodeFactory> _fNodeFactory;
  py::Own<py::Tuple> _fToks, _fPositions;  // while a line is parsed, without its comments and line continuations

  PY_COLLECTED(py::Instance, _fPGenParser, _fNodeFactory, _fToks, _fPositions)

  void Init(CPGenParserImpl* pgen_parser);

  // Empty when the word is a name in this line. A pattern that is none raises ParseError with the token's position.
  py::Ref<CNode> ParseMatchStmt(const TokenRun& line);
  py::Ref<CNode> ParseCaseStmt(const TokenRun& line);

  py::Object _RemoveSkipToks(py::Tuple toks, py::Tuple positions);
  py::Ref<CNode> _ParseMatchStmtImpl();
  py::Ref<CNode> _ParseCaseStmtImpl();
  py::Ref<CNode> _TokNode(Py_ssize_t tok_i);
  py::Object _ParseExceptionAt(Py_ssize_t error_i);

  // Patterns, in match_patterns.cpp. Each takes the tokens from start_i up to end_i.
  py::Ref<CNode> NodeForPattern(Py_ssize_t start_i, Py_ssize_t end_i, bool allow_as = true);
  py::Ref<CNode> _NodeForClassPattern(Py_ssize_t start_i, Py_ssize_t end_i);
  py::Ref<CNode> _NodeForDottedNameValue(Py_ssize_t start_i, Py_ssize_t end_i);
  py::Ref<CNode> _NodeForNumberPattern(Py_ssize_t start_i, Py_ssize_t end_i);
  py::Ref<CNode> NodeForWholePattern(Py_ssize_t start_i, Py_ssize_t end_i);  // may be a sequence without brackets
  void AddSequenceItems(NodeList& children, Py_ssize_t start_i, Py_ssize_t end_i);
  py::Ref<CNode> NodeForSequencePattern(Py_ssize_t start_i, Py_ssize_t end_i);
  py::Ref<CNode> NodeForMappingPattern(Py_ssize_t start_i, Py_ssize_t end_i);

 private:
  py::Ref<CNode> ParseHeader(const TokenRun& line, py::Ref<CNode> (CMatchCaseStatementParser::*parse)());
  py::Ref<CNode> ParseInLine(Py_ssize_t start_i, Py_ssize_t end_i);  // the tokens from start_i up to end_i
  [[noreturn]] void RaiseAt(Py_ssize_t error_i);
  int IdAt(Py_ssize_t i) const { return toks_[i].empty() ? -1 : TokenIdOf(toks_[i]); }

  TokenRun toks_;  // over _fToks
  TokenRun line_;  // the whole line, whose indexes the leaves of subjects, guards and bodies carry
  std::vector<Py_ssize_t> index_in_line_;
  int depth_ = 0;  // of nested patterns
};

void AddMatchCaseParser(py::Module& m);
