/*
 * Takes type hints from annotations and from "# type:" comments and stores them, by name, on the
 * logical line being walked. Walk first counts the comments that may hold a hint, then lets the
 * base walker pass nodes to Dispatch, which sends each kind of statement to the method that finds
 * its targets. ProcessTarget cuts the hint out of the comment on the statement's last row, parses
 * it and pairs the tree with the targets. These steps share logical_ and comment_hint_count_,
 * which hold for one Walk only. Init has to run first, as it makes the parser and the converters.
 */
#include "pysource/records/syntaxlens/hint_walker.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/codelexer/token_ids.hpp"
#include "pysource/text/guards.hpp"
#include "pysource/text/stmtspan/token_lists.hpp"

static constexpr std::string_view kHintMark = "type:";

void CTypeHintWalker::Init(PyObject* version_triple, PyObject* grammar_file, CNodeWalker* general_node_walker) {
  // The argument is true as long as hint_parser_ is empty. That member is set last, once the new
  // parser's own Init has returned, so an Init that throws before then leaves it empty.
  TreesInUse::RefuseReset(!hint_parser_);
  CDispatchWalker::Init(Py_None);
  name_converter_ = py::New<CNodeToTextConverter>(false, false, false);
  hint_converter_ = py::New<CNodeToTextConverter>(true, true, false);
  comment_hint_count_ = 0;
  _fGeneralNodeWalker = py::Ref<CNodeWalker>(general_node_walker);
  auto parser = py::New<CPGenParserImpl>();
  parser->Init(version_triple, grammar_file, Py_None, true);
  hint_parser_ = std::move(parser);
}

void CTypeHintWalker::Walk(CNode* node, CStmtSpan* logical, bool first_in_def) {
  if (!logical) py::NoneHasNo("fTokTypes");
  // Runs on an exception, too, so that a line that fails leaves no count behind for the next one.
  absl::Cleanup end = [this] {
    comment_hint_count_ = 0;
    text_size_ = 0;
  };
  const Py_ssize_t count = Items(logical->fTokTypes.OrNone()).size();
  // Adds one at most per comment, however often the mark occurs. It is a cheap filter: "# see
  // type: x" is counted here, though _GetHintFromComment refuses it later. At zero, the statement
  // visitors need not look for a comment.
  for (Py_ssize_t i = 0; i < count; ++i)
    if (logical->TokenId(i) == kTokenId_COMMENT)
      comment_hint_count_ += py::ViewStr(Tokens(logical->fToks.OrNone())[i]).find(kHintMark) != std::string_view::npos;
  if (node) return CDispatchWalker::Walk(node, logical, first_in_def);
  if (!comment_hint_count_) return;

  absl::Cleanup release = [this] { logical_ = {}; };
  // No tree means no walk by the base class, so the line is set here. _RaiseHintSyntaxError reads
  // it to report a hint that doesn't parse.
  logical_ = py::Ref<CStmtSpan>(logical);
  Py_ssize_t tok_i = FindComment(0, *logical);
  if (tok_i < 0 || !first_in_def) return;
  if (auto hint = _GetHintFromComment(py::ViewStr(logical->TokenText(tok_i))))
    _ProcessFuncdefComment(*hint, tok_i, nullptr, false);
}

// The static_casts rely on kind naming the node's actual class. In each "return visit, false" the
// comma runs the visit first and then yields false.
bool CTypeHintWalker::Dispatch(CNode& node) {
  switch (node.kind) {
    case NodeKind::kFuncdefStmt:
      return VisitFuncdefStmt(static_cast<CFuncdefStmt&>(node)), false;
    case NodeKind::kExprStmt:
      return _VisitExprStmt(static_cast<CExprStmt&>(node)), false;
    case NodeKind::kForStmt:
      return _VisitForStmt(static_cast<CForStmt&>(node)), false;
    case NodeKind::kWithStmt:
      return VisitWithStmt(static_cast<CWithStmt&>(node)), false;
    case NodeKind::kClassdefStmt:  // a body on its line belongs to the class
    case NodeKind::kNameLiteral:
      return false;
    default:
      return true;
  }
}

// ---- statements

void CTypeHintWalker::_VisitExprStmt(CExprStmt& node) {
  // Annotations are recorded whatever the comment count is, since they stand in the tree itself.
  if (py::Ref<CAnnotatedAssignNode> annotation = node.GetAnnotatedAssignNode())
    _ProcessNameAndHintNodes(node.GetInitialTestExpr().native(), annotation->GetTypeHintNode().native(), false);
  // Without an equals sign the statement assigns nothing, and a hint behind it has no target.
  if (comment_hint_count_ && node.GetEqualCount()) ProcessTarget(node, {node.GetInitialTestExpr()});
}

void CTypeHintWalker::_VisitForStmt(CForStmt& node) {
  if (comment_hint_count_) ProcessTarget(node, {node.GetTarget()});
}

void CTypeHintWalker::VisitWithStmt(CWithStmt& node) {
  if (!comment_hint_count_) return;
  NodeList targets;
  // All targets go to ProcessTarget in one call, so the comment is looked up and parsed once for
  // the whole statement. A null target gets no record, as _ProcessNameAndHintNodes returns on it.
  for (const py::Ref<CNode>& item : node.GetWithItems())
    targets.push_back(Expect<CWithItem>(item.native())->GetTarget());
  if (!targets.empty()) ProcessTarget(node, targets);
}

void CTypeHintWalker::ProcessTarget(CNode& node, const NodeList& targets) {
  TypeComment comment = _FindEndingTypeComment(&node);
  if (!comment.hint) return;
  // Passes false because the general walker is run below, once for each target. What the hint
  // reads is thus recorded as often as the hint is applied.
  py::Ref<CNode> hint = _ParseHint(*comment.hint, comment.tok_i, false);
  if (!hint) return;
  // The targets belong to the line's own tree; just the hint's tree goes back to hint_parser_, and
  // it must not be used after this call.
  hint_parser_->DiscardAfter(hint, [&](CNode& tree) {
    for (const py::Ref<CNode>& target : targets) {
      _fGeneralNodeWalker.For("Walk").Walk(&tree, logical_.native());
      _ProcessNameAndHintNodes(target.native(), &tree, false);
    }
  });
}

void CTypeHintWalker::_ProcessNameAndHintNodes(CNode* name_node, CNode* hint_node, bool is_arg) {
  if (!name_node || !hint_node) return;
  Elements names = Elements::Of(name_node);
  if (Py_ssize_t count = names.Count()) {
    py::Recursion deeper;
    Elements hints = Elements::Of(hint_node);
    // Pairs by position and drops what has no partner: three names against two hints give two
    // records. Nested targets are paired the same way, one level per call.
    count = std::min(count, hints.Count());
    for (Py_ssize_t i = 0; i < count; ++i) _ProcessNameAndHintNodes(names[i].native(), hints[i].native(), is_arg);
    return;
  }
  Draft name, info;
  // A target that is no plain or dotted name, such as x[0], gets no record. The name is tested
  // first, so no hint text is made for it.
  if (name_converter_.For("TextForNode").WriteNode(*name, name_node, {.dotted_name_only = true}) &&
      AppendHintRecord(*info, hint_node))
    _AddSymInfo(*name, *info, is_arg);
}

bool CTypeHintWalker::AppendHintRecord(std::string& info, CNode* node) {
  size_t begin = info.size();
  info += kTypeHintPrefix;
  if (node && hint_converter_.For("TextForHintNode").WriteNode(info, node, {.hint_unstringify = true})) {
    // Without the quotes around it, the text of a string may hold a quote or a bracket that never closes. In a list of
    // records it would swallow those behind it.
    info += ';';
    // The first semicolon outside brackets and quotes has to be the one just added. A semicolon of
    // the text's own gives a smaller index and an unclosed bracket gives none, and either one
    // rejects the hint.
    bool ends_its_record = FindNonNested(info, ";", begin) == Py_ssize_t(info.size()) - 1;
    info.pop_back();
    if (ends_its_record) return true;
  }
  // Cuts back to the old length, so records already in info stay as they were.
  info.resize(begin);
  return false;
}

// ---- comments

CTypeHintWalker::TypeComment CTypeHintWalker::_FindEndingTypeComment(CNode* node) const {
  if (!comment_hint_count_) return {};
  if (!node) py::NoneHasNo("fText");
  const CStmtSpan& logical = logical_.For("fTokenCount");
  // Only the row on which the node ends counts: behind an assignment spread over rows 0 to 2, a
  // comment is looked for in row 2.
  Py_ssize_t tok_i = FindComment(GetRowRange(*node).end - 1, logical);
  if (tok_i < 0) return {};
  return {_GetHintFromComment(py::ViewStr(Tokens(logical.fToks.get())[tok_i])), tok_i};
}

Py_ssize_t CTypeHintWalker::FindComment(Py_ssize_t row, const CStmtSpan& logical) {
  Tokens toks(logical.fToks.OrNone());
  Items positions(logical.fPositions.OrNone());
  for (Py_ssize_t i = 0; i < logical.fTokenCount; ++i) {
    Py_ssize_t token_row = Place(positions[i]).row;
    // Tokens stand in row order, so none behind this one can be in the wanted row.
    if (token_row > row) break;
    if (token_row == row && StartsWith(toks[i], '#')) return i;
  }
  return -1;
}

// "# type: int  # note" gives "int" behind eight blanks: seven for "# type:" and the one that
// follows it. An empty hint comes back as an empty string, which differs from no hint at all.
std::optional<std::string> CTypeHintWalker::_GetHintFromComment(std::string_view comment) {
  size_t mark = comment.find(kHintMark);
  // Nothing but blanks may stand between the mark and the "#" before it.
  if (mark == comment.npos || !StripStr(comment.substr(0, mark)).ends_with('#')) return {};
  std::string_view before = comment.substr(0, mark + kHintMark.size()), rest = comment.substr(before.size());
  rest = rest.substr(0, rest.find('#'));
  std::string_view hint = StripStr(rest);
  if (hint.starts_with("ignore")) return {};
  if (hint.empty()) return "";
  // Counts characters and not bytes, as UTF-8 continuation bytes have no column of their own.
  size_t blanks = std::count_if(before.begin(), before.end(), IsUtf8LeadByte);
  return std::string(blanks, ' ').append(rest.data(), hint.end());
}

CTypeHintWalker::RowRange CTypeHintWalker::GetRowRange(const CNode& node) const {
  const CStmtSpan& logical = logical_.For("fTokenCount");
  auto row_of = [&](const CNode& leaf) {
    // A leaf carries either a position or the index of its token, and both have to be understood
    // here.
    if (leaf.fContext && PyTuple_Check(leaf.fContext.get())) return Place(leaf.fContext.get()).row;
    // What the parser has added lies behind the last token.
    auto tok_i = py::Convert<Py_ssize_t>::From(leaf.fContext.OrNone(), nullptr);
    return Place(Items(logical.fPositions.get())[std::min<Py_ssize_t>(tok_i, logical.fTokenCount - 1)]).row;
  };
  const CNode *first = &node, *last = &node;
  while (!first->fText) first = first->At(0).native();
  while (!last->fText) last = last->At(-1).native();
  const Py_ssize_t last_row = row_of(*last);
  _CTextPosInfo end(last_row, -1, 0);
  end.Advance(last->fText.get());
  // The end is exclusive. A last token "x" in row 2 gives 3, and a string from row 2 that closes
  // in row 4 gives 5. A token that ends in a line break has already moved on to column 0 of the
  // next row, which is then the end itself.
  bool ends_row = end.lineno > last_row && !end.utf8_col;
  return {row_of(*first), ends_row ? end.lineno : end.lineno + 1};
}

// ---- hints in comments

static Py_ssize_t ColumnOf(PyObject* context, const CStmtSpan& line) {
  if (PyTuple_Check(context)) return Place(context).col;
  auto tok_i = py::Convert<Py_ssize_t>::From(context, nullptr);
  Items positions(line.fPositions.get());
  if (tok_i < positions.size()) return Place(positions[tok_i]).col;
  // An index behind the last token means the text ended too early, so the column is the one after
  // that token: a last "[" in column 12 gives 13.
  return Place(positions[-1]).col + Utf8Len(Tokens(line.fToks.get())[-1]);
}

py::Ref<CNode> CTypeHintWalker::_ParseHint(std::string_view hint, Py_ssize_t tok_i, bool call_general_node_walker) {
  py::Object lines = py::Ask<"GetLogicalsFromText">(ModuleGlobal(py::Name<"utils">()), py::MakeStr(hint));
  // A hint has to be exactly one logical line; text that splits into none or several is dropped
  // without an error.
  if (py::Length(lines.get()) != 1) return {};
  py::Object line = py::Object::Take(PySequence_GetItem(lines.get(), 0));
  auto* logical = py::Convert<CStmtSpan*>::From(line.get(), nullptr);
  CPGenParserImpl& parser = hint_parser_.For("ParseToNode");
  py::Ref<CNode> tree;
  try {
    tree = parser.ParseToNode(logical, false);
  } catch (const py::Error& error) {
    if (!grammarforge::IsParseError(error)) throw;
    // The blanks put before the hint make its columns those of the comment, so the column can be
    // passed on unchanged. Errors other than parse errors are rethrown as they are.
    _RaiseHintSyntaxError(tok_i, ColumnOf(py::GetAttr(error.raised, py::Name<"context">()).get(), *logical));
  }
  if (!tree) return {};
  if (!Is<CExpression>(tree.native())) {  // a statement, which must not be taken for one of the line
    parser.DiscardNode(tree.native());
    return {};
  }
  if (call_general_node_walker) _fGeneralNodeWalker.For("Walk").Walk(tree.native(), logical_.native());
  return tree;
}

// The place is given relative to token tok_i of the current line, in its first row, since a
// comment never spans rows.
void CTypeHintWalker::_RaiseHintSyntaxError(Py_ssize_t tok_i, Py_ssize_t utf8_offset_in_hint) {
  RaiseSyntaxError("invalid syntax", logical_.native(), py::ToPython(tok_i),
                   TextPosInfo(0, -1, utf8_offset_in_hint).get());
}

// ---- as a Python type

static py::Object ToStr(const std::optional<std::string>& text) { return text ? py::MakeStr(*text) : py::Object(); }

static py::Object FindEndingTypeComment(CTypeHintWalker& walker, CNode* node) {
  CTypeHintWalker::TypeComment comment = walker._FindEndingTypeComment(node);
  return py::MakeTuple(ToStr(comment.hint), py::ToPython(comment.tok_i));
}

static void ProcessArgSpecificComment(CTypeHintWalker& walker, PyObject* arg) {  // anything with these attributes
  auto part = [&](PyObject* name) { return py::Convert<py::Ref<CNode>>::From(py::GetAttr(arg, name).get(), nullptr); };
  // These references keep the nodes alive during the call, as the argument built from them holds
  // bare pointers.
  py::Ref<CNode> name = part(py::Name<"name">()), value = part(py::Name<"value">()),
                 type_expr = part(py::Name<"type_expr">());
  walker._ProcessArgSpecificComment({name.native(), value.native(), nullptr, type_expr.native(), {}});
}

static py::Object RewriteFuncdefCommentHint(CTypeHintWalker&, StrArgument hint) {
  CTypeHintWalker::FuncdefTokens header = CTypeHintWalker::_RewriteFuncdefCommentHint(hint);
  py::Object offsets = py::MakeList();
  for (Py_ssize_t offset : header.offsets) py::Append(offsets.get(), py::ToPython(offset).get());
  return py::MakeTuple(header.texts, offsets);
}

void AddTypeHintWalker(py::Module& m) {
  using T = CTypeHintWalker;
  // The lambdas give Python fixed argument types where the C++ method is a template, takes views
  // or accepts more: names and hints have to be expressions here, while the C++ method takes any
  // node.
  py::Class<T>(m, "CTypeHintWalker")
      .Extends<CDispatchWalker>()
      .Init<&T::Init>({{"version_triple"}, {"grammar_file"}, {"general_node_walker"}})
      .Method<&T::Walk>("Walk", {{"node"}, {"logical"}, {"first_in_def"}})
      .Method<[](T& walker, CExpression* name_node, CExpression* hint_node, bool is_arg) {
        walker._ProcessNameAndHintNodes(name_node, hint_node, is_arg);
      }>("_ProcessNameAndHintNodes", {{"name_node"}, {"hint_node"}, {"is_arg"}})
      .Method<[](T& walker, PyObject* name, PyObject* istr, bool is_arg) { walker._AddSymInfo(name, istr, is_arg); }>(
          "_AddSymInfo", {{"name"}, {"istr"}, {"is_arg"}})
      .Method<&ProcessArgSpecificComment>("_ProcessArgSpecificComment", {{"arg"}})
      .Method<[](T& walker, StrArgument hint, Py_ssize_t tok_i, CStmtSpan* funcdef_logical, bool is_arg) {
        walker._ProcessFuncdefComment(hint, tok_i, funcdef_logical, is_arg);
      }>("_ProcessFuncdefComment", {{"hint"}, {"tok_i"}, {"funcdef_logical"}, {"is_arg"}})
      .Method<[](T& walker, StrArgument hint, Py_ssize_t tok_i) {
        return walker._ParseFuncdefCommentHint(hint, tok_i);
      }>("_ParseFuncdefCommentHint", {{"hint"}, {"tok_i"}})
      .Method<&RewriteFuncdefCommentHint>("_RewriteFuncdefCommentHint", {{"hint"}})
      .Method<&FindEndingTypeComment>("_FindEndingTypeComment", {{"node"}})
      .Method<[](T&, StrArgument comment) { return ToStr(T::_GetHintFromComment(comment)); }>("_GetHintFromComment",
                                                                                              {{"comment"}})
      .Method<[](T& walker, StrArgument hint, Py_ssize_t tok_i, bool call_general_node_walker) {
        return walker._ParseHint(hint, tok_i, call_general_node_walker);
      }>("_ParseHint", {{"hint"}, {"tok_i"}, {"call_general_node_walker"}})
      .Method<[](T& walker, Py_ssize_t tok_i, Py_ssize_t utf8_offset_in_hint) {
        walker._RaiseHintSyntaxError(tok_i, utf8_offset_in_hint);
      }>("_RaiseHintSyntaxError", {{"tok_i"}, {"utf8_offset_in_hint"}})
      .ReadOnly<&T::_fGeneralNodeWalker>("_fGeneralNodeWalker")
      .Done();
}
