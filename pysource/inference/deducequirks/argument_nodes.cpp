#include "pysource/inference/deducequirks/argument_nodes.hpp"

#include "pysource/records/analysis_manager.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/syntaxlens/expressions.hpp"
#include "pysource/records/syntaxlens/statements.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

using Tokens = py::ListOf<String>;

// A scope name such as P|0| is four tokens, and one name to the parser.
Tokens JoinIndexSuffixes(const Tokens& tokens) {
  Tokens joined = Tokens::New();
  for (Py_ssize_t i = 0; i < tokens.size(); ++i) {
    bool has_index = i + 3 < tokens.size() && tokens[i + 1] == "|" && tokens[i + 3] == "|" &&
                     GetTokenType(tokens[i].get()) == kTokenId_NAME &&
                     GetTokenType(tokens[i + 2].get()) == kTokenId_NUMBER;
    joined.Append(has_index ? StrConcat({tokens[i], "|", tokens[i + 2], "|"}) : tokens[i]);
    if (has_index) i += 3;
  }
  return joined;
}

py::Ref<CNode> ParseOrComplain(const Tokens& tokens, std::string_view text, bool defining) {
  py::Object manager = AnalysisMgr();
  try {
    py::Object analyzer = py::Attr<"fPyiLogicalAnalyzer">(manager);
    return py::Ask<"ParseTokenListToNode", py::Ref<CNode>>(analyzer, tokens, false);
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_Exception)) throw;
    py::Print(py::Format("Failed to parse arguments: %R", String(text).get()));
    py::Print(py::Format("  exc = %R", error.raised));
    py::Print(py::Format("  defining = %s, token_list = %R", defining ? "True" : "False", tokens.get()));
    return {};
  }
}

std::optional<ArgInfoList> ParametersOf(CFuncdefStmt* def) {
  py::Ref<CParametersNode> parameters = def ? def->GetParameters() : nullptr;
  return parameters ? std::optional(GetDefiningArgInfoList(parameters.native())) : std::nullopt;
}

std::optional<ArgInfoList> ArgumentsOf(CAtomExpr* call) {
  NodeSpan trailers = call ? call->GetTrailers() : NodeSpan();
  CTrailer* trailer = trailers.size() == 1 ? As<CTrailer>(trailers[0]) : nullptr;
  if (!trailer) return {};
  if (TextIs(trailer->GetChildText(0), "(") && TextIs(trailer->GetChildText(1), ")")) return ArgInfoList();
  py::Ref<CNode> nested = trailer->GetNestedNode();
  return nested ? std::optional(GetUsedArgInfoList(nested.native())) : std::nullopt;
}

}  // namespace

std::optional<ArgumentNodes> _ParseArgsToNodes(std::string_view args_text, bool defining) {
  std::string_view text = StripStr(args_text);
  if (text.empty()) return ArgumentNodes();
  String statement = defining ? StrConcat({"def foo(", text, "):"}) : StrConcat({"foo(", text, ")"});
  auto tokens = py::Ask<"Tokenize", Tokens>(py::Loaded<"pysource.codelexer">(), statement);
  if (tokens.empty()) return {};

  py::Ref<CNode> tree = ParseOrComplain(JoinIndexSuffixes(tokens), text, defining);
  std::optional<ArgInfoList> args = defining ? ParametersOf(As<CFuncdefStmt>(tree)) : ArgumentsOf(As<CAtomExpr>(tree));
  if (!args) return {};
  return ArgumentNodes{tree, std::move(*args)};
}
