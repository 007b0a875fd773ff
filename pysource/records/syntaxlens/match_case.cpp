/*
 * Parses the headers of match statements and case clauses, whose keywords may also be ordinary
 * names. ParseHeader drops comments and line continuations from the line, keeps a map back to the
 * full line and then runs one of the two Impl methods. Those return nothing when the word is just
 * a name. Otherwise they build patterns from the reduced tokens and give subjects, guards and
 * bodies to the general parser as stretches of the full line. The tokens are members for the
 * length of one parse, so parses on one object can't be nested.
 */
#include "pysource/records/syntaxlens/match_case.hpp"

#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/codelexer/token_ids.hpp"
#include "pysource/text/guards.hpp"

void CMatchCaseStatementParser::Init(CPGenParserImpl* pgen_parser) {
  if (!pgen_parser) py::NoneHasNo("_fNodeFactory");
  _fPGenParser = py::Ref<CPGenParserImpl>(pgen_parser);
  _fNodeFactory = pgen_parser->_fNodeFactory;
  _fToks = {};
  _fPositions = {};
}

// Goes through Python's own indexing, so a bad index or a missing tuple ends in a Python exception
// and not in a read out of bounds.
static py::Object ItemAt(PyObject* tuple, Py_ssize_t i) {
  return py::Object::Take(PyObject_GetItem(tuple ? tuple : Py_None, py::ToPython(i).get()));
}

// ---- what is neither comment nor line continuation

static std::vector<Py_ssize_t> FindKept(const TokenRun& toks) {
  std::vector<Py_ssize_t> kept;
  for (Py_ssize_t i = 0; i < toks.end(); ++i) {
    std::string_view text = toks[i];
    // An empty str raises what text[0] would raise in Python. An entry that is None also reads as
    // empty but is kept.
    if (text.empty() && toks.texts[i] && toks.texts[i] != Py_None)
      py::Raise(PyExc_IndexError, "string index out of range");
    if (!text.starts_with('#') && !(text.starts_with('\\') && ShouldSkipSlash(i, toks.positions))) kept.push_back(i);
  }
  return kept;
}

static py::Own<py::Tuple> Select(PyObject* tuple, const std::vector<Py_ssize_t>& kept) {
  // The kept indexes are distinct, so equal sizes mean that nothing was dropped and the tuple can
  // be shared.
  if (PyTuple_GET_SIZE(tuple) == Py_ssize_t(kept.size())) return py::Own<py::Tuple>(py::Object::Share(tuple));
  py::Object selected = py::Object::Take(PyTuple_New(Py_ssize_t(kept.size())));
  for (size_t i = 0; i < kept.size(); ++i)
    PyTuple_SET_ITEM(selected.get(), Py_ssize_t(i), ItemAt(tuple, kept[i]).release());
  return py::Own<py::Tuple>(std::move(selected));
}

py::Object CMatchCaseStatementParser::_RemoveSkipToks(py::Tuple toks, py::Tuple positions) {
  if (positions.IsNone()) py::RaiseType(nullptr, &PyTuple_Type, positions);
  auto kept = FindKept(TokenRun::Of(toks, positions));
  return py::MakeTuple(py::Object(Select(toks, kept)), py::Object(Select(positions, kept)));
}

// ---- headers

py::Ref<CNode> CMatchCaseStatementParser::ParseMatchStmt(const TokenRun& line) {
  return ParseHeader(line, &CMatchCaseStatementParser::_ParseMatchStmtImpl);
}
py::Ref<CNode> CMatchCaseStatementParser::ParseCaseStmt(const TokenRun& line) {
  return ParseHeader(line, &CMatchCaseStatementParser::_ParseCaseStmtImpl);
}

py::Ref<CNode> CMatchCaseStatementParser::ParseHeader(const TokenRun& line,
                                                      py::Ref<CNode> (CMatchCaseStatementParser::*parse)()) {
  if (line.begin > 0 || !line.positions || line.positions == Py_None) return {};  // a part of a line
  // Comes before the cleanup is set up: a nested call has to fail without clearing the tokens of
  // the parse around it.
  if (_fToks || _fPositions) py::Raise(PyExc_AssertionError);  // by Python code that runs within a parse
  absl::Cleanup reset = [this] {
    _fToks = {};
    _fPositions = {};
    toks_ = line_ = {};
  };
  line_ = line;
  // For "case", "x", a backslash, ":" and a comment this is {0, 1, 3}, which takes an index among
  // the kept tokens to one in the line.
  index_in_line_ = FindKept(line);
  py::Object texts = py::Object::Take(PyTuple_New(line.end()));
  for (Py_ssize_t i = 0; i < line.end(); ++i)
    PyTuple_SET_ITEM(texts.get(), i, Py_NewRef(line.texts[i] ? line.texts[i] : Py_None));
  _fToks = Select(texts.get(), index_in_line_);
  _fPositions = Select(line.positions, index_in_line_);
  toks_ = TokenRun::Of(_fToks.get(), _fPositions.get());
  depth_ = 0;
  return (this->*parse)();
}

py::Ref<CNode> CMatchCaseStatementParser::ParseInLine(Py_ssize_t start_i, Py_ssize_t end_i) {
  // Ends one past the last kept token. index_in_line_[end_i] would take in skipped tokens behind
  // the stretch and doesn't exist at the line's end. With {0, 1, 3}, the tokens 1 up to 3 become 1
  // up to 4 of the line.
  return _fPGenParser->ParseByGrammar(line_.Slice(index_in_line_[start_i], index_in_line_[end_i - 1] + 1), true);
}

py::Ref<CNode> CMatchCaseStatementParser::_ParseMatchStmtImpl() {
  Py_ssize_t count = toks_.end(), colon = toks_.Find(":", 1, count);
  if (!py::Equal(FindMatchOrCaseType(_fToks.OrNone(), 0, count).OrNone(), kMatch.get()) || colon < 0) return {};
  // The subject is parsed as one expression in parentheses, which stand in place of the keyword and the colon.
  std::vector<PyObject*> texts(line_.texts.begin(), line_.texts.end());
  // "match a, b:" is parsed as "(a, b)". Each token is replaced in place, so the others keep their
  // indexes in the line.
  texts[index_in_line_.front()] = py::Name<"(">();
  texts[index_in_line_.back()] = py::Name<")">();
  py::Ref<CNode> subject = _fPGenParser->ParseByGrammar({texts, line_.positions}, true);
  if (!subject) return {};
  // Takes the added parentheses off again when they enclose a single node.
  if (subject->ChildCount() == 3 && subject->fChildren[0]->HasText("(") && subject->fChildren[2]->HasText(")")) {
    py::Ref<CNode> in_parentheses = std::exchange(subject, subject->fChildren[1]);
    // The subject has to leave its old parent before that is given up, or it would still be
    // reachable from a node that is finished with.
    in_parentheses->fChildren.erase(in_parentheses->fChildren.begin() + 1);
    FinishedWithNode(in_parentheses.native());
  }
  auto node = py::New<CMatchStmt>();
  node->fChildren = {_TokNode(0), std::move(subject), _TokNode(colon)};
  return node;
}

py::Ref<CNode> CMatchCaseStatementParser::_ParseCaseStmtImpl() {
  Py_ssize_t count = toks_.end(), colon = toks_.Find(":", 1, count);
  if (!py::Equal(FindMatchOrCaseType(_fToks.OrNone(), 0, count).OrNone(), kCase.get()) || colon < 0) return {};
  // In "case [x] if x: pass" the guard is token 4 and the colon token 6. The pattern takes tokens
  // 1 up to 4, the guard 4 up to 7 with its colon, as an if statement needs one, and the body the
  // rest.
  Py_ssize_t guard = toks_.Find("if", 1, colon);
  NodeList children = {_TokNode(0), NodeForWholePattern(1, guard < 0 ? colon : guard)};
  // A guard or body that yields no node is left out, so the number of children varies.
  if (guard >= 0)
    if (auto statement = ParseInLine(guard, colon + 1)) children.push_back(std::move(statement));
  children.push_back(_TokNode(colon));
  if (colon + 1 < count)
    if (auto body = ParseInLine(colon + 1, count)) children.push_back(std::move(body));
  auto node = py::New<CCaseStmt>();
  node->fChildren = std::move(children);
  return node;
}

// ---- tokens

py::Ref<CNode> CMatchCaseStatementParser::_TokNode(Py_ssize_t tok_i) {
  // Gives the leaf its position where leaves from ParseInLine carry an index into the line.
  py::Object text = ItemAt(_fToks.get(), tok_i), position = ItemAt(_fPositions.get(), tok_i);
  int id = text.IsNone() ? -1 : TokenIdOf(py::ViewStr(text.get()));
  return _fNodeFactory->ConvertSingleNode(id, text.get(), position.get(), {});
}

// Only builds the exception, while RaiseAt also raises it. The index counts kept tokens, and the
// error carries that token's text and position.
py::Object CMatchCaseStatementParser::_ParseExceptionAt(Py_ssize_t error_i) {
  return grammarforge::MakeParseError("Invalid syntax", py::ToPython(0), ItemAt(_fToks.get(), error_i),
                                      ItemAt(_fPositions.get(), error_i));
}

void CMatchCaseStatementParser::RaiseAt(Py_ssize_t error_i) {
  PyErr_SetRaisedException(_ParseExceptionAt(error_i).release());
  throw py::Error{};
}

void AddMatchCaseParser(py::Module& m) {
  using Parser = CMatchCaseStatementParser;
  // The methods bound here work on the tokens of a parse in progress; outside one, _fToks and
  // _fPositions are empty.
  py::Class<Parser>(m, "CMatchCaseStatementParser")
      .Init<&Parser::Init>({{"pgen_parser"}})
      .Method<&Parser::_RemoveSkipToks>("_RemoveSkipToks", {{"toks"}, {"positions"}})
      .Method<&Parser::_ParseMatchStmtImpl>("_ParseMatchStmtImpl")
      .Method<&Parser::_ParseCaseStmtImpl>("_ParseCaseStmtImpl")
      .Method<&Parser::_NodeForClassPattern>("_NodeForClassPattern", {{"start_i"}, {"end_i"}})
      .Method<&Parser::_NodeForDottedNameValue>("_NodeForDottedNameValue", {{"start_i"}, {"end_i"}})
      .Method<&Parser::_NodeForNumberPattern>("_NodeForNumberPattern", {{"start_i"}, {"end_i"}})
      .Method<&Parser::_TokNode>("_TokNode", {{"tok_i"}})
      .Method<&Parser::_ParseExceptionAt>("_ParseExceptionAt", {{"error_i"}})
      .ReadOnly<&Parser::_fPGenParser>("_fPGenParser")
      .ReadOnly<&Parser::_fNodeFactory>("_fNodeFactory")
      .ReadOnly<&Parser::_fToks>("_fToks")
      .ReadOnly<&Parser::_fPositions>("_fPositions")
      .Done();
}
