#include "pysource/records/syntaxlens/analyzer.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/codelexer/token_ids.hpp"
#include "pysource/text/stmtspan/token_lists.hpp"

void CPGenAnalyzerImpl::Init(PyObject* version_triple, PyObject* grammar_file, PyObject* keyword_seq, bool py3_grammar,
                             PyObject* hint_grammar_file) {
  TreesInUse::RefuseReset(!logical_parser);
  auto parser = py::New<CPGenParserImpl>();
  parser->Init(version_triple, grammar_file, keyword_seq, py3_grammar);
  logical_parser = std::move(parser);
  auto walker = py::New<CNodeWalker>();
  walker->Init(version_triple);
  _fNodeWalker = std::move(walker);
  auto hint_walker = py::New<CTypeHintWalker>();
  hint_walker->Init(version_triple, hint_grammar_file, _fNodeWalker.native());
  _fTypeHintWalker = std::move(hint_walker);
}

// ---- one logical line

static py::Object ContextOf(const py::Error& parse_error) {
  return py::GetAttr(parse_error.raised, py::Name<"context">());
}

static py::Object MakeSyntaxError(const char* message, CStmtSpan* logical, const py::Object& context) {
  return py::Call(ModuleGlobal(py::Name<"CreateSyntaxError">()).get(), message, logical, context);
}

static void ReportCurrentException() {
  py::Object report = py::Attr<"ReportCurrentException">(ModuleGlobal(py::Name<"reflect">()));
  py::Object keywords = py::MakeDict();
  py::SetItem(keywords.get(), py::Name<"suppress_gui">(), Py_True);
  py::Object::Take(PyObject_VectorcallDict(report.get(), nullptr, 0, keywords.get()));
}

// One line in ten is a docstring or the like of these: it has neither records nor errors, and needs no tree.
static bool SaysNothing(const CStmtSpan& logical) {
  if (!logical.fToks || logical.fToks.empty() || logical.fToks.size() > 2 || logical._fEmbeddedExpInfo) return false;
  const std::string_view first = logical.Token(0);
  if (logical.fToks.size() == 2)
    return logical.Token(1) == ":" && (first == "else" || first == "try" || first == "finally");
  return first == "pass" || first == "break" || first == "continue" || TokenIdOf(first) == kTokenId_STRING;
}

LineError CPGenAnalyzerImpl::AnalyzeSingleLogical(CStmtSpan* logical, bool in_async_def, bool first_in_def) {
  if (!logical) py::NoneHasNo("fParsed");
  if (logical->fParsed) return {};
  logical->SetParsed(true);
  try {
    logical->ClearDerivedInfo();
    if (!SaysNothing(*logical)) _InspectSingleLogical(logical, in_async_def, false, first_in_def);
  } catch (const TooLarge& error) {  // a table of thousands of rows still has a name and a type
    return LineError(py::Object::Share(error.raised));
  } catch (const py::Error& error) {
    logical->ClearDerivedInfo();
    if (grammarforge::IsParseError(error))
      return LineError(MakeSyntaxError("invalid syntax", logical, ContextOf(error)));
    if (error.Is(PyExc_SyntaxError)) return LineError(py::Object::Share(error.raised));
    if (error.Is(PyExc_RecursionError)) {
      py::Print("RecursionError raised in AnalyzeSingleLogical()");
    } else {
      py::Handling handling(error);
      ReportCurrentException();
    }
  }
  return {};
}

[[noreturn]] static void RaiseCouldNotAnalyze(const py::Error& error, const CStmtSpan& logical) {
  py::Object tokens = py::Object::Take(PyUnicode_Join(py::Name<" ">(), logical.fToks.OrNone()));
  py::Object text = py::Format("Could not analyze logical -- inner exception is %R\n  logical tokens: %U", error.raised,
                               tokens.get());
  py::Object traceback = py::Object::Adopt(PyException_GetTraceback(error.raised));
  py::Handling handling(error);
  py::Ask<"RaiseWithTraceback">(ModuleGlobal(py::Name<"reflect">()), py::Call(PyExc_ValueError, text), traceback);
  py::Raise(PyExc_AssertionError);
}

void CPGenAnalyzerImpl::_InspectSingleLogical(CStmtSpan* logical, bool in_async_def, bool in_embedded_expression,
                                              bool first_in_def) {
  if (!logical) py::NoneHasNo("fType");
  auto inspect = [&](CNode* node) {
    std::optional<TooLarge> too_large;
    auto walk = [&](auto& walker, auto... more) {
      try {
        walker.For("Walk").Walk(node, logical, more...);
      } catch (const TooLarge& error) {
        if (!too_large) too_large.emplace(error);
      }
    };
    try {
      walk(_fNodeWalker);
      walk(_fTypeHintWalker, first_in_def);
      if (too_large) throw *too_large;
      if (!in_embedded_expression) _InspectEmbeddedExpressions(logical, node, in_async_def, first_in_def);
    } catch (const py::Error& error) {
      if (error.Is(PyExc_SyntaxError) || !error.Is(PyExc_Exception)) throw;
      RaiseCouldNotAnalyze(error, *logical);
    }
  };
  if (logical->IsOfType(kComment)) return inspect(nullptr);
  CPGenParserImpl& parser = logical_parser.For("ParseToNode");
  py::Ref<CNode> tree = parser.ParseToNode(logical, in_async_def);
  if (!tree) return;
  parser.DiscardAfter(tree, [&](CNode& node) {
    // A string that holds a statement is no hint, and must not bind names where it stands.
    if (Is<CExpression>(&node) || !logical->IsOfType(kStringifiedTypeHint)) inspect(&node);
  });
}

// ---- the expressions embedded in it

// What the language takes for a type there, as far as a tree has such a part.
static py::Ref<CNode> TypeIn(CNode* node) {
  if (auto* assign = As<CAnnotatedAssignNode>(node)) return assign->GetTypeHintNode();
  if (auto* parameter = As<CFunctionParameterDef>(node)) return parameter->GetTypeExpr();
  if (auto* funcdef = As<CFuncdefStmt>(node)) return funcdef->GetReturnType();
  if (auto* type_parameter = As<CTypeParameter>(node)) return type_parameter->GetSpecNode();
  if (auto* alias = As<CTypeAliasStmt>(node)) return alias->GetAliasDefinition();
  return {};
}

// Whether the string token must be a type. In a subscript it may be a value, as in Literal["<="] under another name.
static bool MustBeType(CNode* tree, Py_ssize_t tok_i) {
  struct Part {
    CNode* node;
    bool is_type;
  };
  std::vector<Part> parts = {{tree, false}};
  while (!parts.empty()) {
    auto [node, is_type] = parts.back();
    parts.pop_back();
    PyObject* context = node->fContext.OrNone();
    if (node->fText && PyLong_Check(context) && py::Convert<Py_ssize_t>::From(context, nullptr) == tok_i)
      return is_type;
    if (Is<CTrailer>(node) && node->ChildCount() && node->fChildren[0]->HasText("[")) is_type = false;
    py::Ref<CNode> type = TypeIn(node);
    for (const py::Ref<CNode>& child : node->fChildren)
      parts.push_back({child.native(), is_type || child.get() == type.get()});
  }
  return false;
}

// The token in which an embedded expression begins.
static Py_ssize_t TokenAround(const CStmtSpan& expression, const CStmtSpan& logical) {
  Items positions(logical.fPositions.get());
  Py_ssize_t tok_i = 0, row = expression.fFirstLine - logical.fFirstLine;
  while (tok_i + 1 < positions.size()) {
    Place next(positions[tok_i + 1]);
    if (next.row > row || (next.row == row && next.col > expression.fFirstCol)) break;
    ++tok_i;
  }
  return tok_i;
}

void CPGenAnalyzerImpl::_InspectEmbeddedExpressions(CStmtSpan* logical, CNode* node, bool in_async_def,
                                                    bool first_in_def) {
  if (!logical) py::NoneHasNo("GetExpLogicals");
  if (!logical->EmbeddedExpInfo()) return;
  Items expressions(logical->GetExpLogicals().get());
  for (Py_ssize_t i = 0; i < expressions.size(); ++i) {
    auto& expression = py::Convert<CStmtSpan&>::From(expressions[i], "exp_logicals");
    if (expression.IsOfType(kCommentedTypeHint)) continue;  // the hint walker has read them
    bool is_hint = expression.IsOfType(kStringifiedTypeHint);
    try {
      _InspectSingleLogical(&expression, in_async_def, true, first_in_def);
    } catch (const py::Error& error) {
      bool is_parse_error = grammarforge::IsParseError(error);
      // Strings are taken for hints by the tokens before them; the tree knows better.
      if (is_hint && (is_parse_error || error.Is(PyExc_SyntaxError)) && node &&
          !MustBeType(node, TokenAround(expression, *logical)))
        continue;
      if (!is_parse_error) throw;
      logical->ClearDerivedInfo();
      const char* message = is_hint ? "invalid syntax in stringified type hint" : "invalid syntax";
      py::Object inner = MakeSyntaxError(message, &expression, ContextOf(error));
      auto row = py::Attr<"lineno", Py_ssize_t>(inner);
      py::Object details =
          py::MakeTuple(py::ToPython(message), py::ToPython(expression.fFirstLine - logical->fFirstLine + row),
                        py::Attr<"offset">(inner), py::Attr<"text">(inner));
      PyErr_SetObject(PyExc_SyntaxError, py::Call(PyExc_SyntaxError, message, details).get());
      throw py::Error{};
    }
    expression.fTypeEquivs.ForEach(
        [&](std::string_view name, std::string_view info) { logical->fTypeEquivs.Append(name, info); });
  }
}

// ---- as a Python type

void AddAnalyzer(py::Module& m) {
  using T = CPGenAnalyzerImpl;
  py::Object py3_grammar = py::ToPython("Python-Grammar-3.8");
  py::Class<T>(m, "CPGenAnalyzerImpl")
      .Extends<CPGenAnalyzer>()
      .Init<&T::Init>({{"version_triple"},
                       {"grammar_file", py3_grammar},
                       {"keyword_seq", nullptr},
                       {"py3_grammar", true},
                       {"hint_grammar_file", py3_grammar}})
      .Method<&T::AnalyzeSingleLogical>("AnalyzeSingleLogical",
                                        {{"logical"}, {"in_async_def"}, {"first_in_def", false}})
      .Method<[](T& self, CStmtSpan* logical, bool in_async_def, bool in_embedded_expression, bool first_in_def) {
        self._InspectSingleLogical(logical, in_async_def, in_embedded_expression, first_in_def);
        return true;
      }>("_InspectSingleLogical",
         {{"logical"}, {"in_async_def"}, {"in_embedded_expression", false}, {"first_in_def", false}})
      .Method<&T::_InspectEmbeddedExpressions>("_InspectEmbeddedExpressions",
                                               {{"logical"}, {"node"}, {"in_async_def"}, {"first_in_def"}})
      // Trees for those who need no more: the caller may give them back with FinishedWithNode.
      .Method<[](T& self, PyObject* logical, bool in_async_def) {
        return self.logical_parser.For("ParseToNode")
            .ParseToNode(py::Convert<CStmtSpan*>::From(logical, nullptr), in_async_def);
      }>("ParseToNode", {{"logical"}, {"in_async_def"}})
      .Method<[](T& self, PyObject* toks, bool in_async_def) {
        return self.logical_parser.For("ParseTokenListToNode")
            .ParseTokenListToNode(py::Convert<py::List>::From(toks, nullptr), in_async_def);
      }>("ParseTokenListToNode", {{"logical"}, {"in_async_def"}})
      .Method<[](T& self, PyObject* toks) {
        return self.logical_parser.For("GetTypeParameterNodes")
            .GetTypeParameterNodes(py::Convert<py::Tuple>::From(toks, nullptr));
      }>("GetTypeParameterNodes", {{"toks"}})
      .ReadOnly<&T::_fNodeWalker>("_fNodeWalker")
      .ReadOnly<&T::_fTypeHintWalker>("_fTypeHintWalker")
      .Done({{"__doc__", py::ToPython(" Analyzes logical using a parser implemented via the pgen2 package ")}});
}
