// Match statements, type parameters and type aliases.
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

void CNodeWalker::_VisitMatchStmt(CMatchStmt& match_stmt) {
  // Only the subject is read here. The case clauses have their own entry in _VisitNode.
  if (py::Ref<CExpression> subject = match_stmt.GetTestExpression()) _VisitNode(subject.native());
}

// A pattern that is a single name is no pattern node: nothing is recorded for it.
void CNodeWalker::_VisitCaseStmt(CCaseStmt& case_stmt) {
  // The pattern goes first, so what it binds is recorded ahead of whatever the guard and the body
  // bind.
  if (auto* pattern = As<CPatternNode>(case_stmt.GetPattern())) _VisitPatternNode(*pattern);
  if (py::Ref<CNode> guard = case_stmt.GetGuard()) _VisitNode(guard.native());
  if (py::Ref<CNode> body = case_stmt.GetBody()) _VisitNode(body.native());
}

void CNodeWalker::_VisitPatternNode(CPatternNode& pattern_node) {
  // Nested patterns call this method directly, so Visiting counts neither their depth nor their
  // number.
  py::Recursion deeper;
  Py_ssize_t i = 0;
  // In "Point(x=0)" child 0 of the class pattern is Point, which is read, not bound. In its
  // argument "x=0" the walk starts at 2, behind the "=", or the attribute x would be recorded as a
  // bound name.
  if (Is<CClassPatternNode>(&pattern_node)) _VisitNode(pattern_node.GetChild(i++).native());
  else if (Is<CClassArgumentPatternNode>(&pattern_node) && TextIs(pattern_node.GetChildText(1), "=")) i = 2;
  for (; i < pattern_node.ChildCount(); ++i) {
    py::Ref<CNode> child = pattern_node.GetChild(i);
    if (child->HasText("_")) continue;
    // A bare name in a pattern captures, so it is tested for before the general expression, which
    // is visited for what it reads. Children of other classes, such as punctuation, are ignored.
    if (Is<CNameLiteral>(child.native())) AddRecord(child->fText, kSetPrefix);
    else if (Is<CExpression>(child.native())) _VisitNode(child.native());
    else if (auto* pattern = As<CPatternNode>(child)) _VisitPatternNode(*pattern);
  }
}

void CNodeWalker::_VisitTypeParameter(CTypeParameter& type_param) {
  py::Own<py::Str> name = type_param.GetName();
  if (!name) return;
  // Visits before it makes the text, so the names in a bound or default count as read even when no
  // record follows. A missing node gives a null object.
  auto read = [&](const py::Ref<CNode>& node) {
    if (node) _VisitNode(node.native());
    return node ? MakeText(node.native()) : nullptr;
  };
  py::Object bound = read(type_param.GetSpecNode()), default_value = read(type_param.GetDefaultNode());
  py::Object stmtspan = ModuleGlobal(py::Name<"stmtspan">());
  // A parameter record belongs to a line that starts a scope; on another line the parameter is
  // left at what was read above.
  if (!py::Ask<"IsScopeStartLogical", bool>(stmtspan, logical_)) return;
  py::Object record = PackedOps().PackTypeParameter(type_param.GetPrefix().get(), bound.get(), default_value.get());
  AddParameterRecord(name, record);
}

void CNodeWalker::_VisitTypeAliasStmt(CTypeAliasStmt& type_alias_stmt) {
  py::Ref<CNode> name = type_alias_stmt.GetAliasName(), definition = type_alias_stmt.GetAliasDefinition();
  if (!Is<CNameLiteral>(name.native()) || !definition) return;
  py::Object definition_text = ToText().TextForHintNode(definition.native());
  if (!definition_text) return;

  // Collects the parameters as one text: "type A[T: int, U] = ..." gives "[T: int,U]". It stays
  // empty for an alias without parameters, which then gets no brackets.
  Draft parameters;
  for (const py::Ref<CNode>& child : type_alias_stmt.GetTypeParameters()) {
    auto& parameter = *Expect<CTypeParameter>(child.native());
    *parameters += parameters->empty() ? '[' : ',';
    py::Ref<CNode> name_node = parameter.GetNameNode();
    py::Assert(name_node && name_node->fText);
    if (!name_node || !name_node->fText) continue;
    auto tok_i = py::Convert<Py_ssize_t>::From(name_node->fContext.OrNone(), nullptr);
    // The parameter belongs to the alias and not to the scope around it, hence a record with its
    // token instead of a set record.
    AddRecord(name_node->fText, PackedOps().PackWithinExpr(tok_i));
    if (py::Own<py::Str> prefix = parameter.GetPrefix()) *parameters += py::ViewStr(prefix.get());
    *parameters += TokenText(*name_node);
    // Written apart from the parameters, so that ": " is added only once the bound is known to
    // have a text.
    Draft bound;
    if (py::Ref<CNode> node = parameter.GetSpecNode(); node && Write(*bound, node.native()))
      (*parameters += ": ") += *bound;
  }
  if (!parameters->empty()) *parameters += ']';
  py::Object record = PackedOps().PackTypeAlias(name->fText.get(), *parameters, py::ViewBytes(definition_text.get()));
  AddRecord(name->fText, kSetPrefix);
  AddRecord(name->fText, record);
  // Visited after the alias's own records; the names that the definition reads are appended at the
  // end of the walk.
  _VisitNode(definition.native());
}
