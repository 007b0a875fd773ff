// Records the type hints of a line, those of annotations and those of comments: "x = []  # type: List[int]".
#pragma once

#include <optional>
#include <string>

#include "pysource/records/syntaxlens/parser.hpp"
#include "pysource/records/syntaxlens/walker.hpp"

class CTypeHintWalker final : public CDispatchWalker {
 public:
  py::Ref<CNodeToTextConverter> name_converter_, hint_converter_;
  int comment_hint_count_ = 0;  // the line's comments that may hold a hint
  py::Ref<CPGenParserImpl> hint_parser_;
  py::Ref<CNodeWalker> _fGeneralNodeWalker;  // records what the hints in comments read

  PY_COLLECTED(CDispatchWalker, name_converter_, hint_converter_, hint_parser_, _fGeneralNodeWalker)

  void Init(PyObject* version_triple, PyObject* grammar_file, CNodeWalker* general_node_walker);

  // A line that is only a comment has no tree. As the first of a function's body it may hold the function's hints.
  void Walk(CNode* node, CStmtSpan* logical, bool first_in_def) override;
  bool Dispatch(CNode& node) override;

  // ---- statements
  void _VisitExprStmt(CExprStmt& node);
  void _VisitForStmt(CForStmt& node);
  void VisitWithStmt(CWithStmt& node);
  void ProcessTarget(CNode& node, const NodeList& targets);  // each has the hint in the comment behind the statement
  void _ProcessNameAndHintNodes(CNode* name_node, CNode* hint_node, bool is_arg);  // element by element
  void _AddSymInfo(const auto& name, const auto& istr, bool is_arg) {
    AddTo(is_arg ? &CStmtSpan::fArgTypeEquivs : &CStmtSpan::fTypeEquivs, name, istr);
  }
  bool AppendHintRecord(std::string& info, CNode* node);  // appends the record, or nothing when there is none

  // ---- definitions
  void VisitFuncdefStmt(CFuncdefStmt& node);
  void _ProcessArgSpecificComment(const ArgInfo& arg);
  // "(int, str) -> bool": the hints of the parameters that funcdef_logical has defined, by their order alone.
  void _ProcessFuncdefComment(std::string_view hint, Py_ssize_t tok_i, CStmtSpan* funcdef_logical, bool is_arg);
  py::Ref<CNode> _ParseFuncdefCommentHint(std::string_view hint, Py_ssize_t tok_i);

  struct FuncdefTokens {
    py::Object texts;                 // a list of str
    std::vector<Py_ssize_t> offsets;  // where each stands in the hint, in UTF-8
  };
  static FuncdefTokens _RewriteFuncdefCommentHint(std::string_view hint);  // into the header of a def

  // ---- comments. The text of a hint has a blank for each character of the comment before it, so that what stands in
  // a column of the hint stands there in the comment, too.
  struct TypeComment {
    std::optional<std::string> hint;
    Py_ssize_t tok_i = -1;  // that of the comment, whether it has a hint or not
  };
  TypeComment _FindEndingTypeComment(CNode* node) const;
  static std::optional<std::string> _GetHintFromComment(std::string_view comment);
  static Py_ssize_t FindComment(Py_ssize_t row, const CStmtSpan& logical);  // its token, or -1
  struct RowRange {
    Py_ssize_t first, end;
  };
  RowRange GetRowRange(const CNode& node) const;

  // The tree belongs to hint_parser_, which should get it back. None when the text is no expression.
  py::Ref<CNode> _ParseHint(std::string_view hint, Py_ssize_t tok_i, bool call_general_node_walker);
  [[noreturn]] void _RaiseHintSyntaxError(Py_ssize_t tok_i, Py_ssize_t utf8_offset_in_hint);
};
