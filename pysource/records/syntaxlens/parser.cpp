/*
 * Turns the tokens of one logical line into the tree of one statement. ParseToNode borrows the
 * line's tokens as a TokenRun, ParseToksToNode chooses between the hand-made readings and the
 * grammar, and ParseByGrammar runs the parser over what FeedTokens hands it. FeedTokens pads the
 * line to a whole file, and TakeStatement cuts the statement out of the resulting tree and gives
 * the rest back to the node factory. Init has to come before a parse, as it makes the grammar,
 * parser and factory used here. They share one parser, so parsing_ keeps a second parse from
 * starting within the first.
 */
#include "pysource/records/syntaxlens/parser.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/syntaxlens/match_case.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/guards.hpp"
#include "pysource/text/source_pieces.hpp"
#include "pysource/text/textkit/textkit.hpp"

// The base class has no analysis of its own; a Python subclass supplies one through PY_OVERRIDES.
LineError CPGenAnalyzer::AnalyzeSingleLogical(CStmtSpan*, bool, bool) { py::Raise(PyExc_NotImplementedError); }

// ---- tokens

int TokenIdOf(std::string_view text) {
  // The type is judged by how the text begins, so an error marker first comes out as a less-than
  // sign. The length test keeps a real "<" apart from it.
  int id = FirstTokenType(text);
  // Text that the tokenizer could not read is marked by a word in "<>".
  if (id == kTokenId_LESS && text.size() > 2 && text.starts_with(py::ViewStr(kErrorTokenPrefix.get())))
    return kTokenId_ERRORTOKEN;
  return id;
}

// Nothing is copied: the run points into the tuple's own item array, hence the type check before
// the cast. Without positions, toks is simply checked twice.
TokenRun TokenRun::Of(PyObject* toks, PyObject* positions) {
  for (PyObject* tuple : {toks, positions && positions != Py_None ? positions : toks})
    if (!PyTuple_Check(tuple)) py::RaiseType(nullptr, &PyTuple_Type, tuple);
  return {{reinterpret_cast<PyTupleObject*>(toks)->ob_item, size_t(PyTuple_GET_SIZE(toks))}, positions};
}

// An index outside the run reads as empty, just like a hidden token, so callers may look at
// toks[at + 1] or at the result of Next without a bounds check.
std::string_view TokenRun::operator[](Py_ssize_t i) const {
  PyObject* text = i >= begin && i < end() ? texts[i] : nullptr;
  return text && text != Py_None ? py::ViewStr(text) : std::string_view();
}

static bool IsSkipped(std::string_view text) { return text.empty() || text[0] == '#' || text[0] == '\\'; }

// Next(-1) gives the first token that counts, also in a slice, because the start is raised to
// begin.
Py_ssize_t TokenRun::Next(Py_ssize_t i) const {
  for (i = std::max(i + 1, begin); i < end() && IsSkipped((*this)[i]);) ++i;
  return std::min(i, end());
}

// When nothing is found the result lies before begin, where operator[] reads an empty text, so a
// caller may index with it at once.
Py_ssize_t TokenRun::Previous(Py_ssize_t i) const {
  for (i = std::min(i, end()) - 1; i >= begin && IsSkipped((*this)[i]);) --i;
  return std::max(i, Py_ssize_t(-1));
}

// The text is compared before a bracket changes the depth, so a search that starts just behind an
// opening bracket finds its partner. In "( a ( b ) )" a search for ")" from index 1 passes the one
// at 4, which brings the depth back to 0, and returns 5.
Py_ssize_t TokenRun::Find(std::string_view text, Py_ssize_t start, Py_ssize_t stop) const {
  for (int depth = 0; start < std::min(stop, end()); ++start) {
    std::string_view token = (*this)[start];
    if (depth == 0 && token == text) return start;
    if (token == "(" || token == "[" || token == "{") ++depth;
    else if (token == ")" || token == "]" || token == "}") --depth;
  }
  return -1;
}

// Without positions every backslash counts as a continuation, and so does the last token. A
// backslash at row 3 is skipped when the next token is at row 4, but stays among the fed tokens
// when that one is at row 3 too.
bool ShouldSkipSlash(Py_ssize_t tok_i, PyObject* positions) {
  if (!positions || positions == Py_None) return true;
  Py_ssize_t count = PyTuple_GET_SIZE(positions);
  if (tok_i >= count) return false;
  if (tok_i == count - 1) return true;
  auto row = [&](Py_ssize_t i) {
    py::Object position = py::Object::Take(PySequence_GetItem(positions, i));
    return py::Object::Take(PySequence_GetItem(position.get(), 0));
  };
  int later = PyObject_RichCompareBool(row(tok_i + 1).get(), row(tok_i).get(), Py_GT);
  py::Check(later);
  return later;
}

// ---- one logical line

py::Object CPGenParserImpl::convert(PyObject*, int type, PyObject* value, PyObject* context,
                                    std::span<py::Object> children) {
  // The grammar argument is not needed, since the factory was given the grammar in Init.
  return _fNodeFactory->ConvertSingleNode(type, value, context, children);
}

void CPGenParserImpl::DiscardNode(CNode* node) { FinishedWithNode(node); }

py::Ref<CNode> CPGenParserImpl::ParseToNode(CStmtSpan* logical, bool in_async_def) {
  if (!logical) py::NoneHasNo("fToks");
  // These hold references of their own, because the TokenRun merely borrows and Python code that
  // runs during the parse could replace the fields of the span.
  py::Object toks = logical->fToks, positions = logical->fPositions;
  if (toks.IsNone()) py::Raise(PyExc_AssertionError);
  return ParseToksToNode(TokenRun::Of(toks.get(), positions.get()), in_async_def);
}

py::Ref<CNode> CPGenParserImpl::ParseTokenListToNode(PyObject* toks, bool in_async_def) {
  // TokenRun needs a tuple, and this copy lives until the parse is over.
  py::Object tuple = py::Object::Take(PySequence_Tuple(toks));
  return ParseByGrammar(TokenRun::Of(tuple.get(), nullptr), in_async_def);
}

// What the tokens are in the first of two readings that they allow; when they allow none, the first one's error.
static py::Ref<CNode> ReadEither(auto first, auto second) {
  try {
    return first();
  } catch (const py::Error& error) {
    // Just a parse error leads to the second reading; a failure of another kind, such as one
    // raised by Python code, passes through. An empty result of the first reading is returned as
    // it is.
    if (!grammarforge::IsParseError(error)) throw;
    try {
      if (py::Ref<CNode> node = second()) return node;
    } catch (const py::Error& error_of_second) {
      if (!grammarforge::IsParseError(error_of_second)) throw;
    }
    // The inner handler has ended by now, so this rethrows the first error and not the second.
    throw;
  }
}

// An empty result of ParseSpecialCases means that the line is none of its forms, and the grammar
// gets it next. A special form that fails to parse has already been tried by the grammar within
// ReadEither.
py::Ref<CNode> CPGenParserImpl::ParseToksToNode(const TokenRun& toks, bool in_async_def) {
  auto by_grammar = [&] { return ParseByGrammar(toks, in_async_def); };
  // "match", "type" and the like may be names after all.
  if (auto node = ReadEither([&] { return ParseSpecialCases(toks, in_async_def); }, by_grammar)) return node;
  // For "async with" the grammar goes first and hiding the parentheses comes second, the reverse
  // of a plain "with". A line like "async with (a as b):" reaches the second reading when the
  // grammar refuses "as" inside parentheses.
  Py_ssize_t async = toks.Next(-1);
  if (toks[async] != "async" || toks[toks.Next(async)] != "with") return by_grammar();
  return ReadEither(by_grammar,
                    [&] { return ParseSpecialCaseParenthesizedWith(toks, in_async_def, toks.Next(async)); });
}

py::Ref<CNode> CPGenParserImpl::ParseByGrammar(const TokenRun& toks, bool in_async_def) {
  if (!parser_ || !_fNodeFactory) py::Raise(PyExc_AssertionError);
  // This asks for no tokens at all. A line with nothing but a comment is still fed, and
  // TakeStatement then finds no statement in it.
  if (toks.end() == 0) return {};
  // A node class written in Python runs its __init__ within the parse.
  if (std::exchange(parsing_, true)) py::Raise(PyExc_RuntimeError, "The parser is at work on another line");
  // Set up after the check above, so that a refused inner call does not clear the flag of the
  // parse that is still running.
  absl::Cleanup done = [this] { parsing_ = false; };
  parser_->beginparse(file_input_);
  bool is_decorator = FeedTokens(toks, in_async_def || _fAsyncAlwaysKeyword);
  py::Object root = parser_->getresult();
  // A tuple here is a tree that has not become nodes yet, so the factory converts the whole of it.
  if (root && PyTuple_Check(root.get())) root = _fNodeFactory->RecursiveConvert(root.get(), 0);
  return root.IsNone() ? nullptr : TakeStatement(py::Convert<py::Ref<CNode>>::From(root.get(), nullptr), is_decorator);
}

// Feeds the tokens as a whole file that holds one statement. True when they are a decorator, which is then followed by
// a definition.
bool CPGenParserImpl::FeedTokens(const TokenRun& toks, bool in_async_def) {
  Py_ssize_t at = toks.begin;
  int last = -1;
  std::string_view first;
  // Added tokens carry the index of the token they are added at, and those added behind the loop
  // carry toks.end(). An error at padding therefore still points to a place in the line.
  auto add = [&](int number, PyObject* text) { parser_->addtoken(number, text, at); };
  auto add_each = [&](std::initializer_list<PyObject*> texts) {
    for (PyObject* text : texts) add(TokenIdOf(py::ViewStr(text)), text);
  };
  PyObject *newline = py::Name<"\n">(), *colon = py::Name<":">(), *pass = py::Name<"pass">();

  for (; at < toks.end(); ++at) {
    std::string_view view = toks[at];
    // Hidden tokens are left out while `at` moves on, which keeps the index of the tokens behind
    // them.
    if (view.empty()) continue;
    PyObject* text = toks.texts[at];
    int number = TokenIdOf(view);
    if (number == kTokenId_NAME) {
      // A clause cannot stand alone in the grammar. "else:" is fed as "if 0: pass", a newline and
      // "else: pass"; the statement that comes out still holds the added part. Bodies on the
      // header's own row need no indent tokens.
      if (first.empty()) {
        if (view == "elif") view = py::ViewStr(text = py::Name<"if">());
        else if (view == "except" || view == "finally") add_each({py::Name<"try">(), colon, pass, newline});
        else if (view == "else") add_each({py::Name<"if">(), py::Name<"0">(), colon, pass, newline});
      }
      // Otherwise "async" stays a name, so "async = 1" parses when it is not a keyword for this
      // line.
      if (view == "async" && (in_async_def || (first.empty() && toks[toks.Next(at)] == "def"))) number = kTokenId_ASYNC;
      else if (view == "await" && in_async_def) number = kTokenId_AWAIT;
    } else if (number == kTokenId_COMMENT || (number == kTokenId_BACKSLASH && ShouldSkipSlash(at, toks.positions)))
      continue;
    // Set after the tests above, which need it empty for the first token. Comments and
    // continuations have been skipped by then and do not count as first.
    if (first.empty()) first = view;
    else if (number == kTokenId_AT && toks[at + 1] == "=") {  // the tokenizer knows no "@="
      // Both tokens go in as one with the index of the "@"; stepping over the "=" keeps it from
      // being fed again.
      add(last = kTokenId_OP, py::Name<"@=">());
      ++at;
      continue;
    }
    if (number == kTokenId_ELLIPSIS && !fPy3) {
      PyObject* dot = py::Name<".">();
      add_each({dot, dot, dot});
      continue;
    }
    // "1.5." has a non-digit at 1, which is before its last position 3, so it is split into "1.5"
    // and ".". In "1." the first non-digit is the last character, and the number stays whole.
    if (number == kTokenId_NUMBER && view.back() == '.' && view.find_first_not_of("0123456789_") < view.size() - 1) {
      // In "1.5.real" the tokenizer takes both dots for the number's.
      add(number, py::MakeStr(view.substr(0, view.size() - 1)).get());
      text = py::Name<".">();
      number = kTokenId_DOT;
    }
    add(number, text);
    last = number;
  }

  bool is_decorator = first == "@";
  // A lone "try:" is fed as "try: pass", a newline and "finally: pass", since a try needs a clause
  // behind it. A body on the same row is kept, as the last token is then no colon.
  if (first == "try") {
    if (last == kTokenId_COLON) add_each({pass});
    add_each({newline, py::Name<"finally">(), colon, pass});
  } else if (is_decorator)
    add_each({newline, py::Name<"def">(), py::Name<"function">(), py::Name<"(">(), py::Name<")">(), colon, pass});
  else if (last == kTokenId_COLON) add_each({pass});
  add_each({newline});
  add(kTokenId_ENDMARKER, Py_None);
  return is_decorator;
}

// The statement out of the tree of such a file; what else the tree holds is given back.
py::Ref<CNode> CPGenParserImpl::TakeStatement(py::Ref<CNode> root, bool is_decorator) {
  py::Ref<CNode> node;
  // Moving the child out of its parent first keeps it from being given back along with the parent.
  auto take_first = [](CNode& parent) {
    py::Ref<CNode> child = std::move(parent.fChildren.front());
    parent.fChildren.erase(parent.fChildren.begin());
    return child;
  };
  // A file with one statement has two children, the statement and the end marker. A newline in
  // place of the statement means an empty line and gives an empty result.
  if (root->ChildCount() == 2) {
    auto is = [&](int i, int type) {
      const py::Ref<CNodeClassInfo>& info = root->fChildren[i]->fClsInfo;
      return info && info->node_type == type;
    };
    if (is(1, kTokenId_ENDMARKER) && !is(0, kTokenId_NEWLINE)) node = take_first(*root);
  }
  _fNodeFactory->DiscardNodes(root.native());
  if (is_decorator && node && node->ChildCount() == 2) {
    // The decorated definition becomes the new root, without its first child. The decorator stays
    // as the result, and the made-up function is given back with the root.
    root = std::exchange(node, take_first(*node));
    _fNodeFactory->DiscardNodes(root.native());
  }
  return node;
}

// ---- construction

static py::Object MakeTokenNames() {
  py::Object names = py::MakeDict();
#define ADD_NAME(name, id, text) py::SetItem(names.get(), py::ToPython(id).get(), py::Name<#name>());
  TOKEN_IDS(ADD_NAME)
#undef ADD_NAME
  return names;
}

static py::Object MakeOperatorNumbers() {
  py::Object numbers =
      py::Object::Take(PyDict_Copy(py::Attr<"opmap">(py::Loaded<"external.lib2to3.pgen2.grammar">()).get()));
  auto set = [&](PyObject* text, int id) { py::SetItem(numbers.get(), text, py::ToPython(id).get()); };
  set(py::Name<"...">(), kTokenId_ELLIPSIS);
  set(py::Name<"->">(), kTokenId_RARROW);
  set(py::Name<":=">(), kTokenId_COLONEQUAL);
  set(py::Name<"@=">(), kTokenId_OP);  // no id of the tokenizer's: FeedTokens makes it of two tokens
  return numbers;
}

void CPGenParserImpl::Init(PyObject* version_triple, PyObject* grammar_file, PyObject* keyword_seq, bool py3_grammar) {
  // Comes before any change, since a repeated Init replaces the factory and parser.
  TreesInUse::RefuseReset(!_fNodeFactory);
  CPGenAnalyzer::Init(py3_grammar);
  py::Object path = py::Object::Share(grammar_file);
  if (!py::ViewStr(grammar_file).starts_with('/'))
    path = py::Call(py::Attr<"GetVexaFilename">(py::Loaded<"config">()).get(),
                    py::Object::Take(PyUnicode_FromFormat("resources/pgen-grammars/%U", grammar_file)));
  py::Object words = py::Object::Share(keyword_seq);
  if (words.IsNone()) words = py::Attr<"kwlist">(py::Loaded<"keyword">());
  py::Object token_names = MakeTokenNames(), operators = MakeOperatorNumbers();
  grammar_ = grammarforge::MakeGrammar(path.get(), token_names.get(), operators.get());
  _fVersionTriple = py::Convert<py::Own<py::Tuple>>::From(version_triple, nullptr);
  // Compared as Python tuples, so (3, 7, 0) passes and (3, 6, 9) does not.
  int always = PyObject_RichCompareBool(version_triple, py::MakeTuple(py::ToPython(3), py::ToPython(7)).get(), Py_GE);
  py::Check(always);
  _fAsyncAlwaysKeyword = always;
  py::Object keywords = py::MakeDict();
  for (py::Object word : py::Each(words.get())) py::SetItem(keywords.get(), AsStr(word.get()).OrNone(), Py_None);
  parser_ = grammarforge::CreateParser(*grammar_, this, true);
  py::Object file_input = py::Lookup(grammar_->symbol2number.get(), py::Name<"file_input">());
  if (!file_input) py::Raise(PyExc_KeyError, "file_input");
  file_input_ = py::Convert<int>::From(file_input.get(), nullptr);
  _fNodeFactory = py::New<CNodeFactory>();
  // The class list is indexed by grammar number, so grammar_ has to be in place before it is
  // built.
  _fNodeFactory->Init(grammar_->self(), _BuildClsForStateList().get(), keywords.get(), token_names.get(),
                      operators.get());
  _fMatchCaseStatementParser = py::New<CMatchCaseStatementParser>();
  _fMatchCaseStatementParser->Init(this);
}

py::Object CPGenParserImpl::_BuildClsForStateList() {
  if (!grammar_) py::NoneHasNo("number2symbol");
  auto* node_class = reinterpret_cast<PyObject*>(py::type<CNode>);
  py::Object classes = py::GetAttr(reinterpret_cast<PyObject*>(py::type<CPGenParserImpl>), py::Name<"kClsForState">());
  // The classes say which rules they stand for.
  py::Object module = py::Import("pysource.syntaxlens");
  for (py::Object value : py::Each(py::Object::Take(PyDict_Values(PyModule_GetDict(module.get()))).get())) {
    if (!PyType_Check(value.get()) || !PyType_IsSubtype(reinterpret_cast<PyTypeObject*>(value.get()), py::type<CNode>))
      continue;
    for (py::Object rule : py::Each(py::Attr<"kSupportedRules">(value).get())) {
      std::string_view text = py::ViewStr(rule.get());
      // What precedes the colon, without spaces around it, is the rule's name: " a_rule : x y"
      // gives "a_rule".
      text = text.substr(0, text.find(':'));
      text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
      py::SetItem(classes.get(), py::MakeStr(text.substr(0, text.find_last_not_of(' ') + 1)).get(), value.get());
    }
  }
  py::Object token_names = MakeTokenNames(), result = py::MakeList();
  int count = grammar_->tables->first_rule() + int(grammar_->tables->rule_names().size());
  // The position in the list is the grammar number, so each number appends one class, even when it
  // has no name.
  for (int number = 0; number < count; ++number) {
    py::Object key = py::ToPython(number), known = py::Lookup(grammar_->number2symbol.get(), key.get());
    if (!known) known = py::Lookup(token_names.get(), key.get());
    py::Object cls = py::Lookup(classes.get(), known.OrNone());
    // A None entry stands for CExpression, while a missing entry falls back to CNode.
    if (cls && cls.IsNone()) cls = py::Object::Share(reinterpret_cast<PyObject*>(py::type<CExpression>));
    py::Append(result.get(), cls ? cls.get() : node_class);
  }
  return result;
}

void AddAnalyzerBase(py::Module& m) {
  // The base class comes from this module, so it is loaded before the type that extends it.
  py::Import("pysource.grammarforge");
  py::Class<CPGenAnalyzer>(m, "CPGenAnalyzer")
      .Extends<grammarforge::NodeConverter>()
      .Open()
      .Init<&CPGenAnalyzer::Init>({{"py3"}})
      .Method<&CPGenAnalyzer::AnalyzeSingleLogical>("AnalyzeSingleLogical",
                                                    {{"logical"}, {"in_async_def"}, {"first_in_def", false}})
      .ReadOnly<&CPGenAnalyzer::fPy3>("fPy3")
      .Done();
}

void AddParser(py::Module& m) {
  AddMatchCaseParser(m);
  py::Class<CPGenParserImpl>(m, "CPGenParserImpl")
      .Extends<CPGenAnalyzer>()
      .Init<&CPGenParserImpl::Init>({{"version_triple"},
                                     {"grammar_file", py::ToPython("Python-Grammar-3.8")},
                                     {"keyword_seq", nullptr},
                                     {"py3_grammar", true}})
      .Method<&CPGenParserImpl::_BuildClsForStateList>("_BuildClsForStateList")
      .Method<[](PyObject*, CNode* node) { GiveBack(node); }>("DiscardNode", {{"node"}})
      .Method<[](CPGenParserImpl&, Py_ssize_t tok_i, py::Tuple positions) {
        return ShouldSkipSlash(tok_i, positions.get());
      }>("_ShouldSkipSlash", {{"tok_i"}, {"positions"}})
      .ReadOnly<&CPGenParserImpl::_fVersionTriple>("_fVersionTriple")
      .ReadOnly<&CPGenParserImpl::_fAsyncAlwaysKeyword>("_fAsyncAlwaysKeyword")
      .ReadOnly<&CPGenParserImpl::_fMatchCaseStatementParser>("_fMatchCaseStatementParser")
      .Done({{"__doc__", py::ToPython(" Analyzes logical using a parser implemented via the pgen2 package ")},
             {"kClsForState", MakeClsForState()}});
}
