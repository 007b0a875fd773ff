// What walks over the tree of a logical line. The node walker appends what the line says about names to it, as packed
// records: first what is bound and what it equals, in source order, then each name that is read.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "pysource/records/syntaxlens/node_text.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

// Text that Python gives as a bytes object. None is a view without data.
struct BytesArgument : std::string_view {
  BytesArgument() = default;
  BytesArgument(const std::convertible_to<std::string_view> auto& text) : std::string_view(text) {}
  bool IsNone() const { return !data(); }
};
template <>
struct py::Convert<BytesArgument> {
  static BytesArgument From(PyObject* o, const char* name) {
    return Convert<Bytes>::From(o, name).IsNone() ? BytesArgument() : BytesArgument(ViewBytes(o));
  }
};

// Texts in the order in which they were first added, each once.
class TextSet {
 public:
  void Add(std::string_view text);
  void Clear();
  size_t size() const { return ends_.size(); }
  std::string_view operator[](size_t i) const {
    size_t begin = i ? ends_[i - 1] : 0;
    return std::string_view(all_).substr(begin, ends_[i] - begin);
  }

 private:
  std::string all_;
  std::vector<size_t> ends_;
  std::vector<uint32_t> slots_;  // a hash table: the texts' numbers, counted from 1
  uint32_t* FindSlot(std::string_view text);
};

template <>
struct py::Convert<TextSet> {  // a dictionary of str, each with an empty str
  static TextSet From(PyObject* o, const char* name);
  static PyObject* To(const TextSet& texts);
};

// The SyntaxError in which a walk ends that has left out nodes. The records of the others are whole.
struct TooLarge : py::Error {};

// What walkers have in common: they walk one line at a time, and give up on a tree that is too large or too deep.
class LineWalker : public py::Instance {
 public:
  using DuringCall = TreesInUse;
  py::Ref<CStmtSpan> logical_;  // during a walk
  int visit_count_ = 0, recursion_depth_ = 0;
  int max_visits_ = 10000, max_recursion_depth_ = 40;

  PY_COLLECTED(py::Instance, logical_)

 protected:
  // Runs the function as a walk over the line. A RuntimeError, such as that of a recursion, is printed and ends it.
  void RunWalk(CStmtSpan* logical, const std::function<void()>& visit);

  class Visiting {  // one node, while it lives; false if that must be left out
   public:
    Visiting(LineWalker& walker, const CNode& node) : walker_(walker), depth_(walker.recursion_depth_) {
      if (++walker.visit_count_ > walker.max_visits_) walker.GiveUp("Maximum number of node visits exceeded", node);
      else if (depth_ >= walker.max_recursion_depth_) walker.GiveUp("Maximum recursion depth exceeded", node);
      else walker.recursion_depth_ = depth_ + 1;
    }
    Visiting(const Visiting&) = delete;
    ~Visiting() { walker_.recursion_depth_ = depth_; }
    explicit operator bool() const { return walker_.recursion_depth_ > depth_; }

   private:
    LineWalker& walker_;
    int depth_;
  };

  void AddTo(LineRecords CStmtSpan::*records, std::string_view name, std::string_view info);
  void AddTo(LineRecords CStmtSpan::*records, PyObject* name,
             PyObject* info);  // what Python code gives: str, bytes, None
  void CountText(size_t size);
  void GiveUp(const char* msg, const CNode& node);

  std::optional<TooLarge> too_large_;  // once the walk has given up
  size_t text_size_ = 0;               // of all that was written for records in this walk
  static constexpr size_t kMaxTextSize = 16 << 20, kRecordOverhead = 150;
};

class ChainText;

// An extra trailer is what the value of a target is reached through: b is v[1] in "a, b = v".
class CNodeWalker final : public LineWalker {
 public:
  bool _fIncludeExprText = true;  // that of number and string literals
  bool _fIncludeOperatorExpressions = true;
  bool _fPy3 = true;
  Py_ssize_t _fMaxOperatorExpressionLength = 120;
  py::Ref<CNodeToTextConverter> _fToText;
  bool is_loading_names_ = true;         // else names are being bound
  bool is_storing_in_sub_expr_ = false;  // and belong to an expression, not to the scope
  TextSet loaded_names_;                 // what the line reads

  PY_COLLECTED(LineWalker, _fToText)

  void Init(PyObject* version_triple);

  // Raises SyntaxError for what only the grammar lets pass, and for a tree that is too large or too deep. What was
  // appended before an error stays.
  void Walk(CNode* node, CStmtSpan* logical);
  void _ProcessNamesFound(CNode* node);
  void _VisitChildren(CNode& node);
  void _RaiseIfNotInstance(CNode* node, PyObject* cls);
  void _VisitNode(CNode* node);

  // ---- names, imports, scope statements
  void _VisitLoadContextNode(CNode* node);
  // The name is an atom (trailer_i -1) or that of an attribute, with what stands before it.
  void _VisitNameLiteral(CNameLiteral& node, CNode* atom_node, const NodeSpan& all_trailers, int trailer_i);
  void _VisitDottedName(CDottedName& node);
  void _ProcessLoadName(std::string_view name);
  void _VisitImportNames(CImportNamesStmt& node);
  void _VisitFromImport(CFromImportStmt& node);
  void _VisitGlobalStmt(CGlobalStmt& node);
  void _VisitNonlocalStmt(CNonlocalStmt& node);

  // ---- definitions
  void _VisitFuncdef(CFuncdefStmt& node);
  void _VisitParameters(CParametersNode& node);
  void _ProcessDefiningArgList(const ArgInfoList& arg_list);
  void _VisitLambdaExpr(CLambdaExpr& node);
  void _ProcessLambdaDefiningArgList(const ArgInfoList& arg_list);
  void _VisitClassdef(CClassdefStmt& classdef_node);
  void _VisitSingleDecorator(CSingleDecorator& node);
  void _VisitExceptClause(CExceptClause& exc_clause);

  // ---- assignments and other targets
  void _VisitStoreContextNode(CNode* node, bool within_sub_expr = false);
  void _VisitExprStmt(CExprStmt& node);
  void _VisitAssignment(CExprStmt& node);
  void _VisitAugAssign(CExprStmt& node);
  void _VisitAnnotatedAssign(CExprStmt& node);
  void _VisitForStmt(CForStmt& node);
  void _VisitCompForNode(CCompForNode& node);
  void _VisitWithItem(CWithItem& node);
  void _VisitNamedExpr(CNode* node);  // a CNamedExpr or the argument n := 1 of a call
  void _ProcessTargets(CNode* lhs, CNode* rhs, BytesArgument extra_trailer = {});
  void _AppendEquivNode(CNode* name_node, CNode* equiv_node, BytesArgument extra_trailer = {});
  void _AppendSubscriptedEquivNode(CNode* name_node, CNode* equiv_node, int subscript);

  // ---- calls, returns, yields
  void _VisitPower(CPower& node);
  void _VisitAtomExpr(CAtomExpr& node);
  void _VisitAtomPlusTrailers(CNode* atom_node, const NodeSpan& all_trailers);
  void _VisitCall(CExpression* atom, const NodeSpan& prev_trailers, CNode* arglist);
  void _ProcessFunctionCall(BytesArgument initial_expr, BytesArgument trailer_bytes, const ArgInfoList& arg_list);
  void _ProcessIsInstanceCall(const ArgInfoList& arg_list);
  void _VisitPossibleDiscardCallResultStatement(CNode* atom, const NodeSpan& all_trailers);
  void _VisitReturn(const py::Ref<CNode>& value);
  void _VisitYield(const py::Ref<CNode>& value, bool is_yield_from);

  // ---- match, type parameters, type aliases
  void _VisitMatchStmt(CMatchStmt& match_stmt);
  void _VisitCaseStmt(CCaseStmt& case_stmt);
  void _VisitPatternNode(CPatternNode& pattern_node);
  void _VisitTypeParameter(CTypeParameter& type_param);
  void _VisitTypeAliasStmt(CTypeAliasStmt& type_alias_stmt);

  // ---- what a value is: a typed literal, an operator expression, or the text of what it equals; None for others
  py::Object _TypeEquivForNode(CNode* node, BytesArgument extra_trailer = {});
  py::Object _InfoBytesForStringLiteral(CStringLiteral* string_literal);
  py::Object _TypeEquivForOperatorExpression(COperatorExpression* op_expr);

  // ---- appending records. Texts are str or bytes objects.
  void _AddNodeInfoStr(CNode* name_node, PyObject* istr);
  void _AddNameDefined(PyObject* name);
  void _AddArgNameDefined(PyObject* name);
  void _AddTypeEquiv(PyObject* name, PyObject* equiv);
  void _AddArgInfoBytes(PyObject* name, PyObject* ibytes);

 private:
  friend class ChainText;

  void VisitInContext(CNode* node, bool load, bool within_sub_expr);
  void VisitName(CNode& leaf, BytesArgument name, bool more_follows);
  void VisitCall(CExpression* atom, BytesArgument trailers, bool has_trailers, CNode* arglist);
  void AppendDiscardedCall(CNode* atom, const NodeSpan& trailers, ChainText& text);
  void ProcessTargets(CNode* lhs, CNode* rhs, std::string& extra_trailer);
  bool HaveSameText(CNode* target, CNode* value);
  void AddValue(std::string_view name, CNode* value);
  void AddRecord(Utf8Part name, Utf8Part info) { AddTo(&CStmtSpan::fTypeEquivs, name.text, info.text); }
  // Of one class, or of each in parentheses; or of exception groups that hold these.
  void AddInstanceRecords(Utf8Part name, CNode* type, bool in_group = false);
  void AddParameterRecord(Utf8Part name, Utf8Part info) { AddTo(&CStmtSpan::fArgTypeEquivs, name.text, info.text); }

  // These append nothing and answer false, or give None, when there is no such text.
  CNodeToTextConverter& ToText() const;
  bool Write(std::string& out, CNode* node, TextOptions options = {});
  bool WriteTrailers(std::string& out, const NodeSpan& trailers, TextOptions options = {});
  py::Object MakeText(CNode* node, TextOptions options = {});
  bool WriteInfo(std::string& out, CNode* node, BytesArgument extra_trailer = {});
  void WriteStringInfo(std::string& out, CStringLiteral& literal);

  bool is_async_ = false;  // the statement: its `with` asks __aenter__
};

// Visits each node and lets a table, by the node's exact class, decide about its children. The base of walkers that
// look for a few classes only.
class CDispatchWalker : public LineWalker {
 public:
  py::Own<py::Dict> dispatch_dict_;  // class: False to skip the node, or a function of (walker, node)

  PY_COLLECTED(LineWalker, dispatch_dict_)

  void Init(py::Dict dispatch_dict);
  virtual void Walk(CNode* node, CStmtSpan* logical, bool first_in_def);
  virtual void _VisitNode(CNode* node);
  virtual bool Dispatch(CNode& node);  // whether to visit the children; native walkers override it and need no table

  template <class T>
  struct FromPython : py::Instance::FromPython<T> {
    PY_OVERRIDES(void, Walk, (CNode * node, CStmtSpan* logical, bool first_in_def), (node, logical, first_in_def))
  };
};
