// The hints of a function's parameters and result. A comment with those of all of them, "(int, str) -> bool", is parsed
// as the header of a function that has them as annotations.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"
#include "pysource/records/syntaxlens/hint_walker.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/token_lists.hpp"

static constexpr std::string_view kReturnName = "return";

void CTypeHintWalker::VisitFuncdefStmt(CFuncdefStmt& node) {
  for (const ArgInfo& arg : GetDefiningArgInfoList(node.GetParameters().native())) {
    if (!arg.nested.empty()) continue;
    if (arg.type_expr) _ProcessNameAndHintNodes(arg.name, arg.type_expr, true);
    else _ProcessArgSpecificComment(arg);
  }
  Draft info;
  if (AppendHintRecord(*info, node.GetReturnType().native())) _AddSymInfo(kReturnName, *info, true);
  TypeComment comment = _FindEndingTypeComment(&node);
  if (comment.hint) _ProcessFuncdefComment(*comment.hint, comment.tok_i, logical_.native(), true);
}

// The comment right behind the parameter, or behind the comma that ends it.
void CTypeHintWalker::_ProcessArgSpecificComment(const ArgInfo& arg) {
  if (!arg.name || !comment_hint_count_) return;
  const CStmtSpan& logical = logical_.For("fToks");
  Tokens toks(logical.fToks.OrNone());
  Py_ssize_t tok_i = GetTokenEndIndex(arg.value ? arg.value : arg.type_expr ? arg.type_expr : arg.name);
  if (tok_i < toks.size() && IsText(toks[tok_i], ',')) ++tok_i;
  if (tok_i >= toks.size() || logical.GetTokenType(tok_i) != kTokenId_COMMENT) return;
  auto text = _GetHintFromComment(py::ViewStr(toks[tok_i]));
  if (py::Ref<CNode> hint = text ? _ParseHint(*text, tok_i, true) : nullptr)
    hint_parser_->DiscardAfter(hint, [&](CNode& tree) { _ProcessNameAndHintNodes(arg.name, &tree, true); });
}

void CTypeHintWalker::_ProcessFuncdefComment(std::string_view hint, Py_ssize_t tok_i, CStmtSpan* funcdef_logical,
                                             bool is_arg) {
  py::Ref<CNode> header = _ParseFuncdefCommentHint(hint, tok_i);
  if (!header) return;
  hint_parser_->DiscardAfter(header, [&](CNode& tree) {
    auto* funcdef = As<CFuncdefStmt>(&tree);
    if (!funcdef) return;
    std::vector<std::string> names;
    if (funcdef_logical)
      funcdef_logical->fArgTypeEquivs.ForEach([&](std::string_view name, std::string_view info) {
        if (info == kSetPrefix) names.emplace_back(name);
      });
    auto add = [&](std::string_view name, CNode* type) {
      _fGeneralNodeWalker.For("Walk").Walk(type, logical_.native());
      Draft info;
      if (AppendHintRecord(*info, type)) _AddSymInfo(name, *info, is_arg);
    };
    size_t i = 0;
    for (const ArgInfo& entry : GetDefiningArgInfoList(funcdef->GetParameters().native())) {
      if (!entry.nested.empty()) continue;
      if (entry.type_expr) add(i < names.size() ? names[i] : py::ViewBytes(BuildArgInfo(i, {}).get()), entry.type_expr);
      ++i;
    }
    if (py::Ref<CExpression> type = funcdef->GetReturnType()) add(kReturnName, type.native());
  });
}

py::Ref<CNode> CTypeHintWalker::_ParseFuncdefCommentHint(std::string_view hint, Py_ssize_t tok_i) {
  FuncdefTokens header = _RewriteFuncdefCommentHint(hint);
  try {
    return hint_parser_.For("ParseTokenListToNode").ParseTokenListToNode(header.texts.get(), false);
  } catch (const py::Error& error) {
    if (!grammarforge::IsParseError(error)) throw;
    auto failed = py::Convert<Py_ssize_t>::From(py::GetAttr(error.raised, py::Name<"context">()).get(), nullptr);
    _RaiseHintSyntaxError(tok_i, header.offsets[std::clamp<Py_ssize_t>(failed, 0, header.offsets.size() - 1)]);
  }
}

CTypeHintWalker::FuncdefTokens CTypeHintWalker::_RewriteFuncdefCommentHint(std::string_view hint) {
  constexpr std::string_view start = "def function ";
  const std::string text = std::string(start).append(hint) + ":";
  FuncdefTokens header = {py::MakeList(), {}};
  std::string_view before;
  int parens = 0, count = 0;
  bool after_parameters = false;
  for (CStringTokenizer tokens(text); !tokens.fDone; tokens.Next(), ++count) {
    auto add = [&](const py::Object& token) {
      py::Append(header.texts.get(), token.get());
      header.offsets.push_back(tokens.fStartPos - Py_ssize_t(start.size()));
    };
    std::string_view token = tokens.CurrTok(), previous = std::exchange(before, token);
    if (token == "(") ++parens;
    else if (token == ")") after_parameters |= --parens == 0;
    else if (!after_parameters && parens == 1 && tokens.fPriorNestingCount == 1 &&
             (previous == "(" || previous == ",")) {
      if (token == "..." && count == 3) continue;  // "(...)" says nothing about the parameters
      for (PyObject* inserted : {py::Name<"a">(), py::Name<":">()}) add(py::Object::Share(inserted));
    }
    add(tokens.CurrTokAsStr());
  }
  return header;
}
