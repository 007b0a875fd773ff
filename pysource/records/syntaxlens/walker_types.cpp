// The walkers as Python types.
#include "pysource/records/syntaxlens/syntaxlens.hpp"

// A visitor that takes the node itself, as a method that may also be given None: it fails at what it asks the node
// first.
template <auto F, py::Text first = "fChildren">
struct Visitor;
template <class Node, void (CNodeWalker::*F)(Node&), py::Text first>
struct Visitor<F, first> {
  static void Call(CNodeWalker& walker, Node* node) {
    if (!node) py::NoneHasNo(first.characters);
    (walker.*F)(*node);
  }
};

static void VisitNameLiteral(CNodeWalker& walker, CNameLiteral* node, CNode* atom_node, NodeSpan all_trailers,
                             int trailer_i) {
  if (!node) py::NoneHasNo("fText");
  walker._VisitNameLiteral(*node, atom_node, all_trailers, trailer_i);
}

static void VisitCall(CNodeWalker& walker, CExpression* atom, PyObject* prev_trailers, CNode* arglist) {
  bool has_trailers = py::IsTrue(prev_trailers);
  walker._VisitCall(atom, has_trailers ? py::Convert<NodeSpan>::From(prev_trailers, "prev_trailers") : NodeSpan(),
                    arglist);
}

// These two take whatever has the methods.
static py::Ref<CNode> ValueOf(PyObject* statement) {
  return py::Convert<py::Ref<CNode>>::From(py::CallMethod(statement, py::Name<"GetValue">()).get(), nullptr);
}
static void VisitReturn(CNodeWalker& walker, PyObject* return_stmt) { walker._VisitReturn(ValueOf(return_stmt)); }
static void VisitYield(CNodeWalker& walker, PyObject* yield_expr) {
  py::Ref<CNode> value = ValueOf(yield_expr);
  bool is_yield_from = value && py::IsTrue(py::CallMethod(yield_expr, py::Name<"IsYieldFrom">()).get());
  walker._VisitYield(value, is_yield_from);
}

static void AddNodeWalker(py::Module& m) {
  using T = CNodeWalker;
  py::Class<T>(m, "CNodeWalker")
      .Init<&T::Init>({{"version_triple"}})
      .ReadOnly<&T::_fToText>("_fToText")
      .Writable<&T::_fIncludeExprText>("_fIncludeExprText")
      .Writable<&T::_fIncludeOperatorExpressions>("_fIncludeOperatorExpressions")
      .Writable<&T::_fMaxOperatorExpressionLength>("_fMaxOperatorExpressionLength")
      .Writable<&T::_fPy3>("_fPy3")
      .Pickled<&T::_fIncludeExprText, &T::_fIncludeOperatorExpressions, &T::is_loading_names_, &T::loaded_names_,
               &T::logical_, &T::_fMaxOperatorExpressionLength, &T::max_recursion_depth_, &T::max_visits_, &T::_fPy3,
               &T::recursion_depth_, &T::is_storing_in_sub_expr_, &T::_fToText, &T::visit_count_>()
      .Method<&T::Walk>("Walk", {{"node"}, {"logical"}})
      .Method<&T::_ProcessNamesFound>("_ProcessNamesFound", {{"node"}})
      .Method<&Visitor<&T::_VisitChildren>::Call>("_VisitChildren", {{"node"}})
      .Method<&T::_RaiseIfNotInstance>("_RaiseIfNotInstance", {{"node"}, {"cls"}})
      .Method<&T::_VisitNode>("_VisitNode", {{"node"}})
      .Method<&T::_VisitStoreContextNode>("_VisitStoreContextNode", {{"node"}, {"within_sub_expr", false}})
      .Method<&T::_VisitLoadContextNode>("_VisitLoadContextNode", {{"node"}})
      .Method<&Visitor<&T::_VisitCompForNode, "GetTargetNode">::Call>("_VisitCompForNode", {{"node"}})
      .Method<&VisitNameLiteral>("_VisitNameLiteral", {{"node"}, {"atom_node"}, {"all_trailers"}, {"trailer_i"}})
      .Method<&Visitor<&T::_VisitDottedName>::Call>("_VisitDottedName", {{"node"}})
      .Method<[](T& walker, py::NotNone<py::Str> name) { walker._ProcessLoadName(py::ViewStr(name.value)); }>(
          "_ProcessLoadName", {{"name"}})
      .Method<&Visitor<&T::_VisitImportNames, "GetAsNameList">::Call>("_VisitImportNames", {{"node"}})
      .Method<&Visitor<&T::_VisitFromImport, "GetFromString">::Call>("_VisitFromImport", {{"node"}})
      .Method<&Visitor<&T::_VisitExprStmt, "GetAnnotatedAssignNode">::Call>("_VisitExprStmt", {{"node"}})
      .Method<&Visitor<&T::_VisitWithItem, "GetExpression">::Call>("_VisitWithItem", {{"node"}})
      .Method<&Visitor<&T::_VisitFuncdef, "GetFunctionName">::Call>("_VisitFuncdef", {{"node"}})
      .Method<&Visitor<&T::_VisitLambdaExpr, "GetArgumentsNode">::Call>("_VisitLambdaExpr", {{"node"}})
      .Method<&T::_ProcessLambdaDefiningArgList>("_ProcessLambdaDefiningArgList", {{"arg_list"}})
      .Method<&Visitor<&T::_VisitGlobalStmt, "GetUtf8NameList">::Call>("_VisitGlobalStmt", {{"node"}})
      .Method<&Visitor<&T::_VisitNonlocalStmt, "GetUtf8NameList">::Call>("_VisitNonlocalStmt", {{"node"}})
      .Method<&Visitor<&T::_VisitParameters>::Call>("_VisitParameters", {{"node"}})
      .Method<&T::_ProcessDefiningArgList>("_ProcessDefiningArgList", {{"arg_list"}})
      .Method<&Visitor<&T::_VisitAssignment, "GetEqualCount">::Call>("_VisitAssignment", {{"node"}})
      .Method<&Visitor<&T::_VisitForStmt, "GetTarget">::Call>("_VisitForStmt", {{"node"}})
      .Method<&T::_ProcessTargets>("_ProcessTargets", {{"lhs"}, {"rhs"}, {"extra_trailer", nullptr}})
      .Method<&Visitor<&T::_VisitAugAssign, "GetAugAssignOp">::Call>("_VisitAugAssign", {{"node"}})
      .Method<&Visitor<&T::_VisitAnnotatedAssign, "GetInitialTestExpr">::Call>("_VisitAnnotatedAssign", {{"node"}})
      .Method<&VisitReturn>("_VisitReturn", {{"return_stmt"}})
      .Method<&VisitYield>("_VisitYield", {{"yield_expr"}})
      .Method<&T::_VisitPossibleDiscardCallResultStatement>("_VisitPossibleDiscardCallResultStatement",
                                                            {{"atom"}, {"all_trailers"}})
      .Method<&Visitor<&T::_VisitPower, "GetAtom">::Call>("_VisitPower", {{"node"}})
      .Method<&Visitor<&T::_VisitAtomExpr, "GetAtom">::Call>("_VisitAtomExpr", {{"node"}})
      .Method<&T::_VisitAtomPlusTrailers>("_VisitAtomPlusTrailers", {{"atom_node"}, {"all_trailers"}})
      .Method<&VisitCall>("_VisitCall", {{"atom"}, {"prev_trailers"}, {"arglist"}})
      .Method<&T::_ProcessFunctionCall>("_ProcessFunctionCall", {{"initial_expr"}, {"trailer_bytes"}, {"arg_list"}})
      .Method<&Visitor<&T::_VisitSingleDecorator, "GetDottedName">::Call>("_VisitSingleDecorator", {{"node"}})
      .Method<&T::_ProcessIsInstanceCall>("_ProcessIsInstanceCall", {{"arg_list"}})
      .Method<&Visitor<&T::_VisitClassdef, "GetClassName">::Call>("_VisitClassdef", {{"classdef_node"}})
      .Method<&Visitor<&T::_VisitExceptClause, "GetTarget">::Call>("_VisitExceptClause", {{"exc_clause"}})
      .Method<&T::_AppendEquivNode>("_AppendEquivNode", {{"name_node"}, {"equiv_node"}, {"extra_trailer", nullptr}})
      .Method<&T::_AppendSubscriptedEquivNode>("_AppendSubscriptedEquivNode",
                                               {{"name_node"}, {"equiv_node"}, {"subscript"}})
      .Method<&T::_AddNodeInfoStr>("_AddNodeInfoStr", {{"name_node"}, {"istr"}})
      .Method<&T::_TypeEquivForNode>("_TypeEquivForNode", {{"node"}, {"extra_trailer", nullptr}})
      .Method<&T::_InfoBytesForStringLiteral>("_InfoBytesForStringLiteral", {{"string_literal"}})
      .Method<&T::_TypeEquivForOperatorExpression>("_TypeEquivForOperatorExpression", {{"op_expr"}})
      .Method<&T::_VisitNamedExpr>("_VisitNamedExpr", {{"node"}})
      .Method<&Visitor<&T::_VisitCaseStmt, "GetPattern">::Call>("_VisitCaseStmt", {{"case_stmt"}})
      .Method<&Visitor<&T::_VisitMatchStmt, "GetTestExpression">::Call>("_VisitMatchStmt", {{"match_stmt"}})
      .Method<&Visitor<&T::_VisitPatternNode>::Call>("_VisitPatternNode", {{"pattern_node"}})
      .Method<&Visitor<&T::_VisitTypeParameter, "GetName">::Call>("_VisitTypeParameter", {{"type_param"}})
      .Method<&Visitor<&T::_VisitTypeAliasStmt, "GetAliasName">::Call>("_VisitTypeAliasStmt", {{"type_alias_stmt"}})
      .Method<&T::_AddNameDefined>("_AddNameDefined", {{"name"}})
      .Method<&T::_AddArgNameDefined>("_AddArgNameDefined", {{"name"}})
      .Method<&T::_AddTypeEquiv>("_AddTypeEquiv", {{"name"}, {"equiv"}})
      .Method<&T::_AddArgInfoBytes>("_AddArgInfoBytes", {{"name"}, {"ibytes"}})
      .Done();
}

void AddWalkers(py::Module& m) {
  AddNodeWalker(m);
  py::Class<CDispatchWalker>(m, "CDispatchWalker")
      .Open()
      .Init<&CDispatchWalker::Init>({{"dispatch_dict"}})
      .Method<&CDispatchWalker::Walk>("Walk", {{"node"}, {"logical"}, {"first_in_def"}})
      .Done();
}
