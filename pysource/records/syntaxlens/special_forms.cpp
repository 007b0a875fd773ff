// Statements that the grammars do not describe. What the grammar cannot take is hidden from it, and what it makes of
// the rest is the statement, or a part of one.
#include "pysource/records/syntaxlens/match_case.hpp"
#include "pysource/records/syntaxlens/parser.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/codelexer/token_ids.hpp"
#include "pysource/text/guards.hpp"

namespace {

// Copies the pointers and not the line, so the caller's tokens stay as they are. The run it
// converts to refers to texts_ and must not outlive this object.
class Rewritten {  // tokens with more of them hidden
 public:
  explicit Rewritten(const TokenRun& toks) : toks_(toks), texts_(toks.texts.begin(), toks.texts.end()) {}
  // Both ends are included. Hiding rather than erasing keeps the index of the tokens behind.
  void Hide(Py_ssize_t first, Py_ssize_t last) {
    std::fill(texts_.begin() + first, texts_.begin() + last + 1, nullptr);
  }
  void Hide(Py_ssize_t i) { Hide(i, i); }
  operator TokenRun() const { return {texts_, toks_.positions, toks_.begin}; }

 private:
  const TokenRun& toks_;
  std::vector<PyObject*> texts_;
};

py::Object Context(Py_ssize_t i) { return py::ToPython(i); }

// The empty test covers hidden tokens and indexes past the end. Keywords pass as names too, since
// the tokenizer numbers them alike.
bool IsName(std::string_view text) { return !text.empty() && TokenIdOf(text) == kTokenId_NAME; }

[[noreturn]] void RaiseSyntaxErrorAt(Py_ssize_t i) {
  grammarforge::RaiseParseError("syntax error", {}, {}, Context(i));
}

}  // namespace

// Looks at the first token that counts and picks the reading for it. The words for match, case,
// type and lazy may be plain names, so each reading checks what follows and returns empty if it
// does not fit.
py::Ref<CNode> CPGenParserImpl::ParseSpecialCases(const TokenRun& toks, bool in_async_def) {
  Py_ssize_t i = toks.Next(-1);
  std::string_view first = toks[i];
  if (first == "with") return ParseSpecialCaseParenthesizedWith(toks, in_async_def, i);
  if (first == "match") return _fMatchCaseStatementParser->ParseMatchStmt(toks);
  if (first == "case") return _fMatchCaseStatementParser->ParseCaseStmt(toks);
  if (first == "except") return ParseSpecialCaseExceptStar(toks, in_async_def, i);
  if (first == "lazy") return ParseSpecialCaseLazyImport(toks, in_async_def, i);
  if (first == "type" || first == "def" || first == "class")
    return ParseSpecialCaseWithTypeParameter(toks, in_async_def, i);
  if (first == "async") {
    // "async with" is not taken here, because ParseToksToNode lets the grammar try it first.
    Py_ssize_t next = toks.Next(i);
    if (toks[next] == "def") return ParseSpecialCaseWithTypeParameter(toks, in_async_def, next);
  }
  return {};
}

py::Ref<CNode> CPGenParserImpl::ParseSpecialCaseParenthesizedWith(const TokenRun& toks, bool in_async_def,
                                                                  Py_ssize_t with) {
  // "with (a as b, c):" is fed to the grammar as "with a as b, c:".
  Py_ssize_t open = toks.Next(with);
  if (toks[open] != "(") return {};
  Py_ssize_t close = toks.Find(")", open + 1, toks.end());
  if (close < 0) return {};
  std::string_view behind = toks[toks.Next(close)];
  if (behind != ":" && behind != "," && behind != "as") return {};  // an expression that begins with a parenthesis
  Rewritten items(toks);
  items.Hide(open);
  items.Hide(close);
  Py_ssize_t last = toks.Previous(close);
  // A trailing comma is fine inside the parentheses but not directly before the colon, so it has
  // to go with them.
  if (toks[last] == ",") items.Hide(last);
  // A parse error here is not final: for "with ():" the grammar sees "with :" and fails, and
  // ReadEither then tries the untouched line.
  return ParseByGrammar(items, in_async_def);
}

py::Ref<CNode> CPGenParserImpl::ParseSpecialCaseLazyImport(const TokenRun& toks, bool in_async_def, Py_ssize_t lazy) {
  // "lazy = 1" is left to the grammar. A lazy import gives the same kind of tree as a plain one,
  // without a trace of the hidden word.
  std::string_view next = toks[toks.Next(lazy)];
  if (next != "import" && next != "from") return {};
  Rewritten import(toks);
  import.Hide(lazy);
  return ParseByGrammar(import, in_async_def);
}

py::Ref<CNode> CPGenParserImpl::ParseSpecialCaseExceptStar(const TokenRun& toks, bool in_async_def, Py_ssize_t except) {
  Py_ssize_t star = toks.Next(except), type = toks.Next(star);
  // "except* E:" is read as "except E:". Without a type behind the star the line is left to the
  // grammar.
  if (toks[star] != "*" || type >= toks.end() || toks[type] == ":") return {};
  Rewritten clause(toks);
  clause.Hide(star);
  return ParseByGrammar(clause, in_async_def);
}

// ---- type parameters and type aliases

py::Ref<CNode> CPGenParserImpl::ParseSpecialCaseWithTypeParameter(const TokenRun& toks, bool in_async_def,
                                                                  Py_ssize_t keyword) {
  // The part in brackets is read by hand and the rest by the grammar: for "def f[T: int](x):" the
  // grammar sees "def f(x):".
  Py_ssize_t name = toks.Next(keyword), open = toks.Next(name);
  // Calls and assignments such as "type(x)" and "type = 3" stop here, as no name follows the
  // keyword.
  if (!IsName(toks[name]) || open >= toks.end()) return {};
  bool has_parameters = toks[open] == "[", is_alias = toks[keyword] == "type";
  if (!has_parameters && !is_alias) return {};
  Rewritten statement(toks);
  NodeList parameters;
  if (has_parameters) {
    Py_ssize_t close = toks.Find("]", open + 1, toks.end());
    if (close < 0) RaiseSyntaxErrorAt(open);
    // The parameters are read before the statement and not during it, since the parser refuses a
    // parse within a parse.
    parameters = NodesForTypeParameters(toks, in_async_def, open, close, true);
    statement.Hide(open, close);
  }
  // What is left of "type X = int" is the assignment "X = int", whose parts are taken over below.
  if (is_alias) statement.Hide(keyword);
  py::Ref<CNode> node = ParseByGrammar(statement, in_async_def);
  if (!node) return {};
  if (!is_alias) {
    auto with_parameters = py::New<CWithTypeParameters>();
    with_parameters->fChildren = std::move(parameters);
    // The statement goes last, where GetTypeParameterScopedStatement looks for it.
    with_parameters->fChildren.push_back(std::move(node));
    return with_parameters;
  }
  // An alias is exactly a name, "=" and one value. "type X = a = b" leaves five children and is
  // turned down.
  if (!Is<CExprStmt>(node.native()) || node->ChildCount() != 3 || !Is<CNameLiteral>(node->fChildren[0].native()) ||
      !node->fChildren[1]->HasText("="))
    return {};
  auto alias = py::New<CTypeAliasStmt>();
  std::swap(alias->fChildren, node->fChildren);
  // Parameters go between the name and the "=": "type X[T] = int" ends up as X, T, "=", int, the
  // order that CTypeAliasStmt reads.
  alias->fChildren.insert(alias->fChildren.begin() + 1, parameters.begin(), parameters.end());
  FinishedWithNode(node.native());
  return alias;
}

NodeList CPGenParserImpl::NodesForTypeParameters(const TokenRun& toks, bool in_async_def, Py_ssize_t open,
                                                 Py_ssize_t close, bool raise) {
  NodeList parameters;
  // Commas inside nested brackets do not split, so "[T: (int, str), U]" gives two parameters.
  // After a trailing comma start equals close and the loop ends.
  for (Py_ssize_t start = open + 1; start < close;) {
    Py_ssize_t comma = toks.Find(",", start, close);
    if (comma < 0) comma = close;
    if (auto parameter = CreateSingleTypeParameterNode(toks, in_async_def, start, comma, raise))
      parameters.push_back(std::move(parameter));
    start = comma + 1;
  }
  return parameters;
}

py::Ref<CNode> CPGenParserImpl::CreateSingleTypeParameterNode(const TokenRun& toks, bool in_async_def, Py_ssize_t start,
                                                              Py_ssize_t stop, bool raise) {
  auto fail = [&](Py_ssize_t i) -> py::Ref<CNode> {
    if (raise) RaiseSyntaxErrorAt(i);
    return {};
  };
  auto operator_at = [&](Py_ssize_t i) { return _fNodeFactory->CreateOperatorNode(toks.texts[i], Context(i).get()); };
  start = toks.Next(start - 1);
  // A blank piece gives an empty result without an error, whatever `raise` says.
  if (start >= stop) return {};
  bool has_prefix = toks[start] == "*" || toks[start] == "**";
  Py_ssize_t name = has_prefix ? toks.Next(start) : start;
  if (name >= stop || !IsName(toks[name])) return fail(start);

  NodeList children;
  if (has_prefix) children.push_back(operator_at(start));
  children.push_back(_fNodeFactory->NewNameNode(toks.texts[name], Context(name).get()));
  Py_ssize_t next = toks.Next(name);
  auto add_part = [&](Py_ssize_t sign, Py_ssize_t end) {  // the sign and the expression behind it
    // The sign and value are added together or not at all, so a value that cannot be read does not
    // leave a lone ":" or "=" for the accessors to trip over.
    py::Ref<CNode> leaf = operator_at(sign), value = ParseSliceOfToksToNode(toks, in_async_def, sign + 1, end, raise);
    if (!value) return;
    children.push_back(std::move(leaf));
    children.push_back(std::move(value));
  };
  if (next < stop && toks[next] == ":") {
    // In "T: int = str" the colon is at 1 and the "=" at 3, so the bound is token 2 and the
    // default starts at 4. An "=" inside brackets belongs to the bound.
    Py_ssize_t equals = toks.Find("=", next, stop);
    if (equals < 0) equals = stop;
    add_part(next, equals);
    next = equals;
  }
  if (next < stop) {
    if (toks[next] != "=") return fail(next);
    add_part(next, stop);
  }
  auto parameter = py::New<CTypeParameter>();
  parameter->fChildren = std::move(children);
  return parameter;
}

py::Ref<CNode> CPGenParserImpl::ParseSliceOfToksToNode(const TokenRun& toks, bool in_async_def, Py_ssize_t start,
                                                       Py_ssize_t stop, bool raise) {
  OneDeeper nested(slice_depth_);
  // A slice goes through ParseToksToNode and may hold type parameters again, so the depth is
  // limited. The other test catches a sign with nothing behind it, as in "T:".
  if (toks.Next(start - 1) >= stop || slice_depth_ > kMaxNodeDepth) {
    if (raise) RaiseSyntaxErrorAt(start);
    return {};
  }
  try {
    // The slice keeps the indexes of the whole line, so leaves and errors need no shifting.
    return ParseToksToNode(toks.Slice(start, stop), in_async_def);
  } catch (const py::Error& error) {
    // Failures other than parse errors are passed on even when malformed input is to be left out.
    if (raise || !grammarforge::IsParseError(error)) throw;
    return {};
  }
}

NodeList CPGenParserImpl::GetTypeParameterNodes(PyObject* toks) {
  TokenRun line = TokenRun::Of(toks, nullptr);
  Py_ssize_t i = line.Next(-1);
  if (line[i] == "async") i = line.Next(i);
  if (line[i] != "type" && line[i] != "class" && line[i] != "def") return {};
  Py_ssize_t name = line.Next(i), open = line.Next(name);
  if (!IsName(line[name]) || line[open] != "[") return {};
  Py_ssize_t close = line.Find("]", open + 1, line.end());
  // A missing "]" is no error here: the rest of the line is read as parameters, and what cannot be
  // read is dropped.
  return NodesForTypeParameters(line, false, open, close < 0 ? line.end() : close, false);
}
