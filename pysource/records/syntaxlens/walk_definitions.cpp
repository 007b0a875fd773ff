// Functions, classes, their decorators, lambdas, and the names of exceptions.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

// The name is recorded first, then the parameters go to their own list of records. Names in the
// return annotation are only read; the function's body is not visited here.
void CNodeWalker::_VisitFuncdef(CFuncdefStmt& node) {
  if (py::Own<py::Str> name = node.GetFunctionName()) AddRecord(name, kSetPrefix);
  if (py::Ref<CParametersNode> parameters = node.GetParameters()) _VisitParameters(*parameters);
  if (py::Ref<CExpression> returns = node.GetReturnType()) _VisitNode(returns.native());
}

void CNodeWalker::_VisitParameters(CParametersNode& node) { _ProcessDefiningArgList(GetDefiningArgInfoList(&node)); }

// For "def f(a, b=1, *c)" each name gets a set record among the parameter records; b also gets
// what 1 amounts to, if that can be written, and c the tuple instance name.
void CNodeWalker::_ProcessDefiningArgList(const ArgInfoList& arg_list) {
  for (const ArgInfo& arg : arg_list) {
    // A nested entry stands only for the names inside it. This recursion does not pass through
    // _VisitNode, whose depth limit therefore does not count it.
    if (!arg.nested.empty()) {
      py::Recursion deeper;
      _ProcessDefiningArgList(arg.nested);
      continue;
    }
    // An entry without a name binds nothing, and its value and annotation are passed over too.
    if (!arg.name) continue;
    py::Assert(bool(arg.name->fText));
    const py::Object& name = arg.name->fText;
    AddParameterRecord(name, kSetPrefix);
    std::string_view prefix = Utf8Part(arg.prefix).text;
    Draft info;
    // A default value takes precedence: the prefix is looked at only without one. There "*" means
    // a tuple, and a different prefix that is not empty means a dict.
    if (arg.value) {
      if (WriteInfo(*info, arg.value)) AddParameterRecord(name, *info);
    } else if (!prefix.empty())
      AddParameterRecord(name, (prefix == "*" ? kTupleInstanceName : kDictInstanceName).get());

    if (arg.value) _VisitNode(arg.value);
    if (arg.type_expr) _VisitNode(arg.type_expr);
  }
}

void CNodeWalker::_VisitLambdaExpr(CLambdaExpr& node) {
  if (py::Ref<CNode> arguments = node.GetArgumentsNode())
    _ProcessLambdaDefiningArgList(GetDefiningArgInfoList(arguments.native()));
  _VisitNode(node.GetBodyExpr().native());
}

void CNodeWalker::_ProcessLambdaDefiningArgList(const ArgInfoList& arg_list) {
  for (const ArgInfo& arg : arg_list) {
    if (!arg.nested.empty()) {
      py::Recursion deeper;
      _ProcessLambdaDefiningArgList(arg.nested);
      continue;
    }
    // Stored as part of an expression, so VisitName gives the name a record with its token instead
    // of a parameter record, and it does not count as a name of the enclosing scope. Prefixes and
    // annotations play no part here.
    if (arg.name) _VisitStoreContextNode(arg.name, true);
    if (arg.value) _VisitNode(arg.value);
  }
}

void CNodeWalker::_VisitClassdef(CClassdefStmt& node) {
  if (py::Own<py::Str> name = node.GetClassName()) AddRecord(name, kSetPrefix);
  for (const ArgInfo& base : node.GetBaseClassList()) _VisitNode(base.value);
}

// "@a.b(c)" is recorded as a call. What else an expression may have behind or around that is only read.
void CNodeWalker::_VisitSingleDecorator(CSingleDecorator& node) {
  py::Ref<CNode> dotted = node.GetDottedName();
  _VisitNode(dotted.native());
  if (std::optional<ArgInfoList> args = node.GetUsedArgList()) {
    Draft text;
    bool has_text = Write(*text, dotted.native());
    std::string_view callee = *text;
    // Splits "a.b.c" into "a" and ".b.c". Without a dot find gives npos, which is cut to the size:
    // "a" then yields "a" and an empty rest, where substr(npos) would throw.
    size_t dot = std::min(callee.find('.'), callee.size());
    _ProcessFunctionCall(has_text ? BytesArgument(callee.substr(0, dot)) : BytesArgument(), callee.substr(dot), *args);
  }
  // When the dotted part is the token "(" itself, the decorator's expression is child 2, after "@"
  // and the parenthesis.
  if (dotted->HasText("(")) _VisitNode(node.GetChild(2).native());
  for (const py::Ref<CNode>& child : node.fChildren)
    if (auto* trailer = As<CTrailer>(child))
      if (py::Ref<CNode> inside = trailer->GetNestedNode()) _VisitNode(inside.native());
}

void CNodeWalker::_VisitExceptClause(CExceptClause& node) {
  py::Ref<CNode> target = node.GetTarget(), exception = node.GetExceptionType();
  if (!exception) return;
  // The type is visited before the target is looked at, so the names it reads are collected even
  // if the clause binds nothing.
  _VisitNode(exception.native());
  if (!target) return;
  if (!Is<CNameLiteral>(target.native()))
    RaiseSyntaxError("Name in except clause must be a simple name", logical_.native(), target->fContext);
  // Without a right side the target is bound but equated with nothing; what it is an instance of
  // follows below.
  _ProcessTargets(target.native(), nullptr);
  const bool in_group = logical_ && logical_->fTokenCount > 1 && logical_->Token(1) == "*";  // except*
  AddInstanceRecords(target->fText, exception.native(), in_group);
}
