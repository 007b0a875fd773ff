// The analyzer: takes a logical line from its tokens to its records.
#pragma once

#include "pysource/syntaxlens/parser.hpp"

class CPGenAnalyzerImpl final : public CPGenAnalyzer {
 public:
  py::Ref<CPGenParserImpl> _fLogicalParser;

  PY_COLLECTED(CPGenAnalyzer, _fLogicalParser)

  void Init(PyObject* version_triple, PyObject* grammar_file, PyObject* keyword_seq, bool py3_grammar,
            PyObject* hint_grammar_file);
};
