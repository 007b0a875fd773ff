// The statement parser: the tokens of a logical line become the tree of one statement. A header without its body, a
// clause such as "else:" and a lone decorator are completed to a statement first; what the grammars do not describe is
// taken apart by hand.
#pragma once

#include <span>
#include <string_view>

#include "host/pysource/grammarforge/grammarforge.hpp"
#include "pysource/records/syntaxlens/node_factory.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

// What kept a line from being analysed, as an exception that is not raised; empty when nothing did.
class LineError : public py::Handle {
 public:
  using Handle::Handle;
};

// What other modules hold to have lines analysed.
class CPGenAnalyzer : public grammarforge::NodeConverter {
 public:
  using DuringCall = TreesInUse;
  bool fPy3 = false;

  void Init(bool py3) { fPy3 = py3; }
  virtual LineError AnalyzeSingleLogical(CStmtSpan* logical, bool in_async_def, bool first_in_def);

  template <class T>
  struct FromPython : grammarforge::NodeConverter::FromPython<T> {
    PY_OVERRIDES(LineError, AnalyzeSingleLogical, (CStmtSpan * logical, bool in_async_def, bool first_in_def),
                 (logical, in_async_def, first_in_def))
  };
};

// The tokens to parse. One that is hidden from the grammar is null, and what lies before `begin` is not looked at: so
// every token keeps its index in the line, which leaves and errors carry.
struct TokenRun {
  std::span<PyObject* const> texts;  // each a str, None or null
  PyObject* positions = nullptr;     // tuple of (row, column), null or None when they are not known
  Py_ssize_t begin = 0;

  static TokenRun Of(PyObject* toks, PyObject* positions);  // a tuple that outlives it
  Py_ssize_t end() const { return Py_ssize_t(texts.size()); }
  std::string_view operator[](Py_ssize_t i) const;  // empty when the token is hidden
  Py_ssize_t Next(Py_ssize_t i) const;              // the next token that is no comment or line continuation, or end()
  Py_ssize_t Previous(Py_ssize_t i) const;          // the last such before i, or -1
  // The first token of this text in [start, stop) that is outside brackets, or -1.
  Py_ssize_t Find(std::string_view text, Py_ssize_t start, Py_ssize_t stop) const;
  TokenRun Slice(Py_ssize_t start, Py_ssize_t stop) const { return {texts.first(stop), positions, start}; }
};
// The kind of token that a text is, as the tokenizer numbers them: keywords are names, parts of f-strings strings.
int TokenIdOf(std::string_view text);
// Whether a backslash continues the line, as one that ends its row does.
bool ShouldSkipSlash(Py_ssize_t tok_i, PyObject* positions);

class CMatchCaseStatementParser;

class CPGenParserImpl final : public CPGenAnalyzer {
 public:
  py::Own<py::Tuple> _fVersionTriple;  // of the Python whose code is parsed
  bool _fAsyncAlwaysKeyword = false;
  py::Ref<CMatchCaseStatementParser> _fMatchCaseStatementParser;
  py::Ref<CNodeFactory> _fNodeFactory;

  PY_COLLECTED(CPGenAnalyzer, _fVersionTriple, _fMatchCaseStatementParser, _fNodeFactory, grammar_, parser_)

  void Init(PyObject* version_triple, PyObject* grammar_file, PyObject* keyword_seq, bool py3_grammar);
  py::Object _BuildClsForStateList();  // list of the node classes by grammar number
  py::Object convert(PyObject* grammar, int type, PyObject* value, PyObject* context,
                     std::span<py::Object> children) override;

  // All raise ParseError, whose context is the index of the token that cannot stand where it does. The tree is the
  // caller's, who gives it back with DiscardNode or FinishedWithNode; it is empty when there is nothing to parse.
  py::Ref<CNode> ParseToNode(CStmtSpan* logical, bool in_async_def);
  py::Ref<CNode> ParseTokenListToNode(PyObject* toks, bool in_async_def);  // a list of str, by the grammar alone
  py::Ref<CNode> ParseToksToNode(const TokenRun& toks, bool in_async_def);
  py::Ref<CNode> ParseByGrammar(const TokenRun& toks, bool in_async_def);  // by the grammar alone
  void DiscardNode(CNode* node);
  void DiscardAfter(const py::Ref<CNode>& node, auto use) {  // the use may fail
    try {
      TreesInUse in_use;
      use(*node);
    } catch (...) {
      DiscardNode(node.native());
      throw;
    }
    DiscardNode(node.native());
  }

  // The type parameters of a class, def or type statement, as many as can be read.
  NodeList GetTypeParameterNodes(PyObject* toks);

 private:
  bool FeedTokens(const TokenRun& toks, bool in_async_def);
  py::Ref<CNode> TakeStatement(py::Ref<CNode> root, bool is_decorator);

  // Statements that the grammars do not describe: empty when the line is none of them.
  py::Ref<CNode> ParseSpecialCases(const TokenRun& toks, bool in_async_def);
  py::Ref<CNode> ParseSpecialCaseLazyImport(const TokenRun& toks, bool in_async_def, Py_ssize_t lazy);
  py::Ref<CNode> ParseSpecialCaseParenthesizedWith(const TokenRun& toks, bool in_async_def, Py_ssize_t with);
  py::Ref<CNode> ParseSpecialCaseExceptStar(const TokenRun& toks, bool in_async_def, Py_ssize_t except);
  py::Ref<CNode> ParseSpecialCaseWithTypeParameter(const TokenRun& toks, bool in_async_def, Py_ssize_t keyword);
  // With `raise`, what is malformed raises ParseError; else it is left out.
  NodeList NodesForTypeParameters(const TokenRun& toks, bool in_async_def, Py_ssize_t open, Py_ssize_t close,
                                  bool raise);
  py::Ref<CNode> CreateSingleTypeParameterNode(const TokenRun& toks, bool in_async_def, Py_ssize_t start,
                                               Py_ssize_t stop, bool raise);
  py::Ref<CNode> ParseSliceOfToksToNode(const TokenRun& toks, bool in_async_def, Py_ssize_t start, Py_ssize_t stop,
                                        bool raise);

  py::Ref<grammarforge::Grammar> grammar_;
  py::Ref<grammarforge::Parser> parser_;
  int file_input_ = 0;
  bool parsing_ = false;
  int slice_depth_ = 0;
};
