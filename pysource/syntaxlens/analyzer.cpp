/*
 * Puts a Python-callable analyzer in front of the pgen2 parser. Init builds the parser and stores
 * it in _fLogicalParser; the three parse methods fetch it through ParserOf, convert their Python
 * argument to the C++ type the parser takes and hand back the parser's result. Init must therefore
 * have succeeded before a parse method is called.
 */
#include "pysource/syntaxlens/analyzer.hpp"

#include "pysource/syntaxlens/syntaxlens.hpp"

void CPGenAnalyzerImpl::Init(PyObject* version_triple, PyObject* grammar_file, PyObject* keyword_seq, bool py3_grammar,
                             PyObject*) {
  // The parser is set up in a local first, so if its Init throws, _fLogicalParser keeps what it
  // held before.
  auto parser = py::New<CPGenParserImpl>();
  parser->Init(version_triple, grammar_file, keyword_seq, py3_grammar);
  _fLogicalParser = std::move(parser);
}

static CPGenParserImpl& ParserOf(CPGenAnalyzerImpl& analyzer) {
  // Without a parser this raises, as Python does for an attribute of None, instead of
  // dereferencing a null reference.
  if (!analyzer._fLogicalParser) py::NoneHasNo("ParseToNode");
  return *analyzer._fLogicalParser;
}

void AddAnalyzer(py::Module& m) {
  py::Object py3_grammar = py::ToPython("Python-Grammar-3.8");
  py::Class<CPGenAnalyzerImpl>(m, "CPGenAnalyzerImpl")
      .Extends<CPGenAnalyzer>()
      .Init<&CPGenAnalyzerImpl::Init>({{"version_triple"},
                                       {"grammar_file", py3_grammar},
                                       {"keyword_seq", nullptr},
                                       {"py3_grammar", true},
                                       {"hint_grammar_file", py3_grammar}})
      // Trees for those who need no more: the caller may give them back with FinishedWithNode.
      .Method<[](CPGenAnalyzerImpl& self, PyObject* logical, bool in_async_def) {
        return ParserOf(self).ParseToNode(py::Convert<CStmtSpan*>::From(logical, nullptr), in_async_def);
      }>("ParseToNode", {{"logical"}, {"in_async_def"}})
      .Method<[](CPGenAnalyzerImpl& self, PyObject* toks, bool in_async_def) {
        return ParserOf(self).ParseTokenListToNode(py::Convert<py::List>::From(toks, nullptr), in_async_def);
      }>("ParseTokenListToNode", {{"logical"}, {"in_async_def"}})
      .Method<[](CPGenAnalyzerImpl& self, PyObject* toks) {
        return ParserOf(self).GetTypeParameterNodes(py::Convert<py::Tuple>::From(toks, nullptr));
      }>("GetTypeParameterNodes", {{"toks"}})
      .Done({{"__doc__", py::ToPython(" Analyzes logical using a parser implemented via the pgen2 package ")}});
}
