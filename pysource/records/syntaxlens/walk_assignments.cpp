// What is bound to a value: targets of assignments, loops, with statements and ":=".
#include <charconv>

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

// ---- statements

void CNodeWalker::_VisitExprStmt(CExprStmt& node) {
  if (node.GetAnnotatedAssignNode()) return _VisitAnnotatedAssign(node);
  if (node.GetEqualCount()) return _VisitAssignment(node);
  if (node.GetAugAssignOp()) return _VisitAugAssign(node);
  _VisitChildren(node);
}

void CNodeWalker::_VisitAssignment(CExprStmt& node) {
  int count = node.GetEqualCount();
  if (!count) return _VisitChildren(node);
  py::Ref<CNode> value = node.GetPostEqualsTestExpr(count - 1);
  for (int i = 0; i < count; ++i) {
    py::Ref<CNode> target = i ? node.GetPostEqualsTestExpr(i - 1) : node.GetInitialTestExpr();
    _ProcessTargets(target.native(), value.native());
    _VisitStoreContextNode(target.native());
  }
  _VisitNode(value.native());
}

void CNodeWalker::_VisitAnnotatedAssign(CExprStmt& node) {
  _VisitStoreContextNode(node.GetInitialTestExpr().native());
  py::Ref<CAnnotatedAssignNode> annotated = node.GetAnnotatedAssignNode();
  if (!annotated) return;
  _VisitNode(annotated.native());
  if (py::Ref<CNode> value = annotated->GetPostEqualsTestExpr())
    _ProcessTargets(node.GetInitialTestExpr().native(), value.native());
}

void CNodeWalker::_VisitAugAssign(CExprStmt& node) {
  py::Own<py::Str> op = node.GetAugAssignOp();
  py::Ref<CNode> target = node.GetInitialTestExpr(), value = node.GetPostEqualsTestExpr(0);
  Draft text;
  if (op && target && value && Write(*text, value.native())) {
    std::string_view op_text = py::ViewStr(op.get());
    op_text.remove_suffix(1);
    _AddNodeInfoStr(target.native(), PackedOps().PackAugAssignment(op_text, *text).get());
  }
  _VisitChildren(node);
}

// What a loop sets its target to, one after the other, where its head has it written out; nothing if a number or a
// starred item is among it.
static NodeList ItemsInHead(CNode* iterable) {
  constexpr size_t kMaxItems = 8;  // of a long table the first rows tell enough
  iterable = DropSimpleParens(iterable);
  auto* text = As<CStringLiteral>(iterable);
  if (text && py::ViewStr(text->GetStringPrefix().get()).find_first_of("bBtT") == std::string_view::npos)
    return {py::Ref<CNode>(text)};  // it consists of texts, unlike bytes and templates
  NodeList items = ElementsOf(iterable);
  auto says_little = [](auto& item) { return Is<CStarExpression>(item.native()) || Is<CNumberLiteral>(item.native()); };
  if (std::ranges::any_of(items, says_little)) return {};
  items.resize(std::min(items.size(), kMaxItems));
  return items;
}

void CNodeWalker::_VisitForStmt(CForStmt& node) {
  py::Ref<CNode> target = node.GetTarget(), iterable = node.GetInExpression();
  _VisitStoreContextNode(target.native());
  _VisitNode(iterable.native());
  _ProcessTargets(target.native(), iterable.native(),
                  is_async_ ? ".__aiter__().__anext__()" : BytesArgument(kIterationSubscript));
  for (const py::Ref<CNode>& item : ItemsInHead(iterable.native())) _ProcessTargets(target.native(), item.native());
  _VisitNode(node.GetBody().native());
  if (py::Ref<CNode> else_body = node.GetElseBody()) _VisitNode(else_body.native());
}

void CNodeWalker::_VisitCompForNode(CCompForNode& node) {
  _VisitStoreContextNode(node.GetTargetNode().native(), true);
  _VisitNode(node.GetInNode().native());
  if (py::Ref<CNode> next = node.GetCompIterNode()) _VisitNode(next.native());
}

void CNodeWalker::_VisitWithItem(CWithItem& node) {
  py::Ref<CNode> expression = node.GetExpression();
  _ProcessTargets(node.GetTarget().native(), expression.native(), is_async_ ? ".__aenter__()" : ".__enter__()");
  _VisitNode(expression.native());
}

void CNodeWalker::_VisitNamedExpr(CNode* node) {
  py::Ref<CNode> name, value;
  if (auto* named = As<CNamedExpr>(node)) {
    name = named->GetAssignedName();
    value = named->GetRightHandExpression();
  } else {
    auto* argument = As<CSingleUsedArgumentNode>(node);
    py::Assert(argument);
    if (!argument) return;
    name = argument->GetNameAssigned();
    value = argument->GetNamedRightHandExpression();
  }
  _ProcessTargets(name.native(), value.native());
  _VisitNode(value.native());
  if (py::Ref<CNode> clause = node->GetChild(3)) _VisitNode(clause.native());  // f(n := x for x in y)
}

// ---- targets and their values

static void AppendIndex(std::string& trailer, Py_ssize_t i) {
  char digits[24];
  trailer += '[';
  trailer.append(digits, std::to_chars(digits, digits + sizeof digits, i).ptr);
  trailer += ']';
}

void CNodeWalker::_ProcessTargets(CNode* lhs, CNode* rhs, BytesArgument extra_trailer) {
  std::string trailer(extra_trailer);
  ProcessTargets(lhs, rhs, trailer);
  for (const py::Ref<CNode>& choice : ChoicesOf(rhs))
    if (!HaveSameText(lhs, choice.native())) ProcessTargets(lhs, choice.native(), trailer);
}

// `name = name or "x"` doesn't say that name is itself.
bool CNodeWalker::HaveSameText(CNode* target, CNode* value) {
  Draft left, right;
  return Write(*left, target) && Write(*right, value) && *left == *right;
}

// Targets are paired with the elements of a tuple or list where it is written out, else with an index into the value.
void CNodeWalker::ProcessTargets(CNode* lhs, CNode* rhs, std::string& extra_trailer) {
  lhs = DropSimpleParens(lhs);
  if (!Is<CTestListStarExpr>(lhs) && !Is<CAtom>(lhs)) return _AppendEquivNode(lhs, rhs, extra_trailer);
  py::Recursion deeper;
  Elements targets = Elements::Of(lhs), values = extra_trailer.empty() ? Elements::Of(rhs) : Elements();
  Py_ssize_t value_count = values.Count();
  for (Py_ssize_t i = 0, count = targets.Count(); i < count; ++i) {
    py::Ref<CExpression> target = targets[i], value = i < value_count ? values[i] : nullptr;
    if (auto* starred = As<CStarExpression>(target)) {
      Draft name;
      if (!Write(*name, starred->GetStarredExpression().native())) continue;
      AddRecord(*name, kSetPrefix);
      AddRecord(*name, kListInstanceName.get());
    } else if (value) _ProcessTargets(target.native(), value.native());
    else {
      size_t size = extra_trailer.size();
      AppendIndex(extra_trailer, i);
      ProcessTargets(target.native(), rhs, extra_trailer);
      extra_trailer.resize(size);
    }
  }
}

// "a.b = v" says three things: a.b is bound, a has its .b set to v, and a.b equals v. "a[i] = v" binds no name.
void CNodeWalker::_AppendEquivNode(CNode* name_node, CNode* equiv_node, BytesArgument extra_trailer) {
  Draft target;  // the name, then the trailers
  size_t name_size;
  bool has_trailers = false;
  if (auto* chain = As<CAtomWithTrailers>(name_node)) {
    if (!Write(*target, chain->GetAtom().native())) return;
    name_size = target->size();
    has_trailers = true;
    if (!WriteTrailers(*target, chain->GetTrailers())) return;
  } else if (Is<CNameLiteral>(name_node) || Is<CKeywordLiteral>(name_node) || Is<CNumberLiteral>(name_node) ||
             Is<CStringLiteral>(name_node)) {
    Write(*target, name_node);
    name_size = target->size();
  } else {
    if (py::gAssertions) py::Print(py::Format("Slow path: %R", py::ToPython(name_node).get()));
    if (!Write(*target, name_node, {.dotted_name_only = true})) return;
    std::optional<Trailers> parts = SplitTrailers(*target);
    if (!parts || parts->empty()) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
    name_size = parts->front().size();
    has_trailers = name_size < target->size();
  }
  std::string_view whole = *target, name = whole.substr(0, name_size), trailers = whole.substr(name_size);
  Draft info;
  bool has_info = equiv_node && WriteInfo(*info, equiv_node, extra_trailer);
  if (trailers.find('[') == trailers.npos) AddRecord(whole, kSetPrefix);
  if (has_trailers && equiv_node) {
    Draft value;
    if (Write(*value, equiv_node)) {
      *value += extra_trailer;
      AddRecord(name, PackedOps().PackSetTrailers(trailers, *value));
    }
  }
  if (has_info) AddRecord(whole, *info);
}

void CNodeWalker::_AppendSubscriptedEquivNode(CNode* name_node, CNode* equiv_node, int subscript) {
  Draft name, info;
  if (!Write(*name, name_node)) return;
  AddRecord(*name, kSetPrefix);
  if (!equiv_node || !WriteInfo(*info, equiv_node) || info->starts_with(kTypedLiteralPrefix)) return;
  if (info->starts_with(kExpressionEquivPrefix)) (info->insert(kPrefixLen, "(")) += ')';
  if (subscript == -1) *info += kIterationSubscript;
  else AppendIndex(*info, subscript);
  AddRecord(*name, *info);
}
