// The analyzer: takes a logical line from its tokens to its records.
#pragma once

#include "pysource/records/syntaxlens/hint_walker.hpp"

class CPGenAnalyzerImpl final : public CPGenAnalyzer {
 public:
  py::Ref<CPGenParserImpl> logical_parser;
  py::Ref<CNodeWalker> _fNodeWalker;
  py::Ref<CTypeHintWalker> _fTypeHintWalker;

  PY_COLLECTED(CPGenAnalyzer, logical_parser, _fNodeWalker, _fTypeHintWalker)

  void Init(PyObject* version_triple, PyObject* grammar_file, PyObject* keyword_seq, bool py3_grammar,
            PyObject* hint_grammar_file);

  // Does it once for each line: then its fParsed is set. A line that can't be analysed is left without records, but one
  // that is only too large keeps those of what was visited.
  LineError AnalyzeSingleLogical(CStmtSpan* logical, bool in_async_def, bool first_in_def) override;

  // These raise what is wrong with the line.
  void _InspectSingleLogical(CStmtSpan* logical, bool in_async_def, bool in_embedded_expression, bool first_in_def);
  // Those in f-strings and in the strings of type hints. What they say about names is said by the line around them.
  void _InspectEmbeddedExpressions(CStmtSpan* logical, CNode* node, bool in_async_def, bool first_in_def);
};
