/*
 * Reads the parts of statement nodes out of their children. The getters find a part by its
 * position, counted from the front or the back, and check the text or class of a neighbour where a
 * part is optional. They keep no results, so each call looks at the tree as it is at that moment.
 * The import statements share a few free functions that join dotted names and split lists at
 * commas. The order of children that the parser produces is thus a contract: a change there has to
 * be matched here.
 */
#include "pysource/records/syntaxlens/statements.hpp"

// ---- simple statements

py::Ref<CNode> CAnnotatedAssignNode::GetTypeHintNode() { return At(1); }
// With a value the children are ":", the hint, "=" and the value, so it takes more than three.
py::Ref<CNode> CAnnotatedAssignNode::GetPostEqualsTestExpr() { return Length() > 3 ? fChildren[3] : nullptr; }

// Counts direct children, so "a = b = 3" gives 2. The "=" of an annotated assignment lies one
// level deeper and is not counted.
int CExprStmt::GetEqualCount() {
  const NodeList& children = EachChild();
  return int(std::count_if(children.begin(), children.end(), [](auto& child) { return child->HasText("="); }));
}

py::Own<py::Str> CExprStmt::GetAugAssignOp() {
  static constexpr std::string_view kOperators[] = {
      "+=", "-=", "*=", "/=", "%=", "&=", "|=", "^=", "<<=", ">>=", "**=", "//="};
  // The operator is the second child. In a plain "x = 1" that is "=", which is not in the table,
  // so the result is empty.
  py::Own<py::Str> text = GetChildText(1);
  for (std::string_view op : kOperators)
    if (TextIs(text, op)) return text;
  return {};
}

py::Ref<CAnnotatedAssignNode> CExprStmt::GetAnnotatedAssignNode() {
  return py::Ref<CAnnotatedAssignNode>(As<CAnnotatedAssignNode>(At(1)));
}
py::Ref<CNode> CExprStmt::GetInitialTestExpr() { return At(0); }
// Operands and signs alternate, so the operand behind sign n, counted from 0, is at 2n + 2. In "a
// = b = 3" number 0 gives b at index 2, 1 gives the 3 at index 4, and 2 would be index 6 of five
// children and raises.
py::Ref<CNode> CExprStmt::GetPostEqualsTestExpr(Py_ssize_t equal_num) {
  if (equal_num * 2 + 2 >= Length()) py::Raise(PyExc_ValueError, "Not enough ='s");
  return At(equal_num * 2 + 2);
}
// The same sum as above, done on Python numbers, so a large value cannot overflow and a type that
// does not multiply raises Python's own error.
py::Object CExprStmt::ExprAfterEqual(PyObject* equal_num) {
  py::Object two = py::ToPython(2), i = py::Object::Take(PyNumber_Multiply(equal_num, two.get()));
  i = py::Object::Take(PyNumber_Add(i.get(), two.get()));
  int is_past = PyObject_RichCompareBool(i.get(), py::ToPython(Length()).get(), Py_GE);
  py::Check(is_past);
  if (is_past) py::Raise(PyExc_ValueError, "Not enough ='s");
  return py::Object::Take(PyObject_GetItem(py::ToPython(fChildren).get(), i.get()));
}

py::Ref<CNode> CReturnStmt::GetValue() { return Length() >= 2 ? fChildren[1] : nullptr; }

NodeList CDelStmt::GetExpressions() {
  // The two children are the keyword and the targets. A single target is returned as it is; a list
  // is taken apart into its expressions.
  if (Length() != 2) return {};
  auto* list = As<CTestListStarExpr>(fChildren[1]);
  if (!list) return {fChildren[1]};
  NodeList expressions;
  for (Py_ssize_t i = 0, n = list->GetSubExprCount(); i < n; ++i) expressions.emplace_back(list->GetSubExpr(i));
  return expressions;
}

static py::Own<py::List> DeclaredNames(const CNode& node) {
  // Starts behind the keyword, and the commas drop out because they are not name literals: "global
  // a, b" gives a and b.
  py::Object names = py::MakeList();
  for (Py_ssize_t i = 1, n = node.Length(); i < n; ++i)
    if (const py::Ref<CNode>& child = node.fChildren[i]; Is<CNameLiteral>(child.native()))
      py::Append(names.get(), child->fText.OrNone());
  return py::Own<py::List>(std::move(names));
}
py::Own<py::List> CGlobalStmt::GetUtf8NameList() { return DeclaredNames(*this); }
py::Own<py::List> CNonlocalStmt::GetUtf8NameList() { return DeclaredNames(*this); }

// ---- imports

py::Own<py::Str> _TextForImportName(const py::Ref<CNode>* begin, const py::Ref<CNode>* end) {
  // A single leaf gives its own string. Otherwise the leaves are joined in order without spaces,
  // so a, "." and b become "a.b".
  if (end - begin == 1 && (*begin)->fText) return (*begin)->fText;
  std::string text;
  auto add = [&](auto& add, const py::Ref<CNode>* begin, const py::Ref<CNode>* end) -> void {
    // Guards against running out of stack on a deep tree.
    py::Recursion deeper;
    for (auto* node = begin; node != end; ++node) {
      const CNode& n = **node;
      if (n.fText) text += py::ViewStr(n.fText.get());
      else add(add, n.fChildren.data(), n.fChildren.data() + n.fChildren.size());
    }
  };
  add(add, begin, end);
  return py::Own<py::Str>(py::MakeStr(text));
}

int _GetMatchingChildToken(CNode* node, py::Str text) {
  if (!node) py::NoneHasNo("fChildren");
  // Looks at direct children alone and returns the first match, so a text nested deeper is not
  // found.
  for (size_t i = 0; i < node->fChildren.size(); ++i)
    if (py::Equal(node->fChildren[i]->fText.OrNone(), text)) return int(i);
  return -1;
}

py::Ref<CAsName> _ProcessSingleModuleNameAs(CNode* node) {
  if (!node) py::NoneHasNo("GetChildCount");
  py::Ref<CAsName> name = py::New<CAsName>();
  py::Ref<CNode> module(node);
  // "a.b as c" has three children with "as" in the middle. The dotted name "a.b" may have three as
  // well, which is why the text is tested and not just the count.
  if (node->GetChildCount() == 3 && TextIs(node->GetChildText(1), "as")) {
    module = node->GetChild(0);
    name->as_name = node->GetChildText(2);
  }
  // A range of one node: the name before "as", or the whole node when there is no "as".
  name->module_name = _TextForImportName(&module, &module + 1);
  return name;
}

AsNameList _ProcessAsNamesList(CNode* node) {
  if (!node) py::NoneHasNo("GetChildCount");
  // One name without a comma behind it is not a list. "a as b" has "as" as its second child and so
  // is taken as a single entry.
  if (node->GetChildCount() <= 1 || !TextIs(node->GetChildText(1), ",")) return {_ProcessSingleModuleNameAs(node)};
  AsNameList names;
  for (size_t i = 0; i < node->fChildren.size(); ++i)  // not by iterators: a Python override may give back the tree
    if (py::Ref<CNode> child = node->fChildren[i]; !child->HasText(","))
      names.push_back(_ProcessSingleModuleNameAs(child.native()));
  return names;
}

PyObject* py::Convert<AsNameList>::To(const AsNameList& names) {
  py::Object list = py::MakeList();
  for (const py::Ref<CAsName>& name : names) py::Append(list.get(), name.get());
  return list.release();
}

AsNameList py::Convert<AsNameList>::From(PyObject* o, const char* name) {
  py::Convert<py::List>::From(o, name);
  AsNameList names;
  for (py::Object item : py::Each(o)) {
    names.push_back(py::Convert<py::Ref<CAsName>>::From(item.get(), nullptr));
    names.back().For("as_name");
  }
  return names;
}

AsNameList CImportNamesStmt::GetAsNameList() { return _ProcessAsNamesList(At(1).native()); }

Py_ssize_t CFromImportStmt::_GetImportIndex() { return _GetMatchingChildToken(this, {py::Name<"import">()}); }

py::Own<py::Str> CFromImportStmt::GetFromString() {
  Py_ssize_t import_i = _GetImportIndex();
  // The module needs a place between "from" and "import", so "import" cannot be before index 2. In
  // "from . import x" it is at 2 and the text is ".". The end is clamped to stay within the
  // children.
  if (import_i < 2 || fChildren.empty()) return {};
  return _TextForImportName(&fChildren[0] + 1, &fChildren[0] + std::min(import_i, ChildCount()));
}

bool CFromImportStmt::GetImportStar() { return GetChildCount() >= 3 && At(-1)->HasText("*"); }

AsNameList CFromImportStmt::GetAsNameList() {
  Py_ssize_t import_i = _GetImportIndex();
  // With parentheses the names begin one child later: in "from a import (b, c)" the "import" is at
  // 2, "(" at 3 and the list at 4.
  return _ProcessAsNamesList(At(import_i + (At(import_i + 1)->HasText("(") ? 2 : 1)).native());
}

// ---- compound statements

static py::Ref<CExpression> Condition(const CNode& statement) {
  // Without assertions a test of another class gives an empty result instead of an error.
  const py::Ref<CNode>& test = statement.At(1);
  if (py::gAssertions && !Is<CExpression>(test.native()))
    py::Raise(PyExc_AssertionError, "Not a CExpression: self.fChildren[1]=%R", test.get());
  return py::Ref<CExpression>(As<CExpression>(test));
}
py::Ref<CExpression> CIfStmt::GetTestExpression() { return Condition(*this); }
py::Ref<CExpression> CMatchStmt::GetTestExpression() { return Condition(*this); }

py::Ref<CNode> CForStmt::GetTarget() { return At(1); }
py::Ref<CNode> CForStmt::GetInExpression() { return At(3); }
py::Ref<CNode> CForStmt::GetBody() { return At(5); }
// The loop alone has six children; "else", its colon and its body make nine.
py::Ref<CNode> CForStmt::GetElseBody() { return Length() == 9 ? fChildren.back() : nullptr; }

py::Ref<CNode> CWithItem::GetExpression() { return At(0); }
py::Ref<CNode> CWithItem::GetTarget() { return At(2); }

NodeList CWithStmt::GetWithItems() {
  NodeList items;
  for (const py::Ref<CNode>& child : EachChild())
    if (Is<CWithItem>(child.native())) items.push_back(child);
  return items;
}

py::Ref<CNode> CExceptClause::GetExceptionType() { return GetChild(1); }
py::Ref<CNode> CExceptClause::GetTarget() {
  Py_ssize_t n = ChildCount();
  // A target needs at least four children, as in "except E as e"; the word before the last child
  // decides whether that child is a target. The older "except E, e" is read the same way.
  if (n <= 2) return {};
  py::Own<py::Str> before = GetChildText(n - 2);
  return TextIs(before, ",") || TextIs(before, "as") ? GetChild(n - 1) : nullptr;
}

py::Ref<CNode> CCaseStmt::GetPattern() { return At(1); }
// The guard stands between the pattern and the colon, so a colon at index 2 means that there is
// none.
py::Ref<CNode> CCaseStmt::GetGuard() { return Length() > 3 && !fChildren[2]->HasText(":") ? fChildren[2] : nullptr; }
// A header without its body ends with the colon.
py::Ref<CNode> CCaseStmt::GetBody() { return TextIs(GetChildText(-1), ":") ? nullptr : At(-1); }

// ---- definitions

py::Own<py::Str> CFuncdefStmt::GetFunctionName() { return ChildText(1); }
py::Ref<CParametersNode> CFuncdefStmt::GetParameters() {
  return py::Ref<CParametersNode>(Expect<CParametersNode>(At(2).native()));
}
py::Ref<CExpression> CFuncdefStmt::GetReturnType() {
  // The arrow directly follows the parameters, and the type follows the arrow.
  if (ChildCount() < 5 || !fChildren[3]->HasText("->")) return {};
  return py::Ref<CExpression>(Expect<CExpression>(fChildren[4].native()));
}
py::Ref<CNode> CFuncdefStmt::GetSuite() { return fChildren.empty() ? nullptr : fChildren.back(); }

py::Own<py::Str> CClassdefStmt::GetClassName() { return GetChildText(1); }
ArgInfoList CClassdefStmt::GetBaseClassList() {
  // "class A:" has no "(" at index 2, and "class A():" has ")" where the arguments would be; both
  // give an empty list.
  if (Length() < 4 || !fChildren[2]->HasText("(") || fChildren[3]->HasText(")")) return {};
  return GetUsedArgInfoList(fChildren[3].native());
}

py::Ref<CNode> CSingleDecorator::GetDottedName() { return At(1); }
std::optional<ArgInfoList> CSingleDecorator::GetUsedArgList() {
  // The ")" must be at index 4, behind one node of arguments. Both "@a" and "@a()" therefore give
  // no value rather than an empty list.
  if (GetChildCount() <= 4 || !TextIs(GetChildText(2), "(") || !TextIs(GetChildText(4), ")")) return {};
  return GetUsedArgInfoList(At(3).native());
}

py::Own<py::Str> CTypeParameter::GetPrefix() {
  py::Own<py::Str> text = GetChildText(0);
  return TextIs(text, "*") || TextIs(text, "**") ? text : nullptr;
}
Py_ssize_t CTypeParameter::_GetNameIndex() {
  // The name is at 0 in "T" and at 1 in "*Ts". The result is -1 when no child is there, which the
  // getters below test first.
  Py_ssize_t i = GetPrefix() ? 1 : 0;
  return GetChildCount() > i ? i : -1;
}
py::Own<py::Str> CTypeParameter::GetName() {
  Py_ssize_t i = _GetNameIndex();
  return i == -1 ? nullptr : GetChildText(i);
}
py::Ref<CNode> CTypeParameter::GetNameNode() {
  Py_ssize_t i = _GetNameIndex();
  return i == -1 ? nullptr : GetChild(i);
}
py::Ref<CNode> CTypeParameter::GetSpecNode() {
  Py_ssize_t i = _GetNameIndex();
  return i != -1 && TextIs(GetChildText(i + 1), ":") ? GetChild(i + 2) : nullptr;
}
py::Ref<CNode> CTypeParameter::GetDefaultNode() {
  Py_ssize_t i = _GetNameIndex();
  if (i == -1) return {};
  // The default follows the name directly in "T = int", and comes two children later in "T: int =
  // str", behind the colon and the bound.
  if (TextIs(GetChildText(i + 1), "=")) return GetChild(i + 2);
  return TextIs(GetChildText(i + 3), "=") ? GetChild(i + 4) : nullptr;
}

NodeSpan CWithTypeParameters::GetTypeParameters() {
  At(-1);
  // The span ends before the last child, which is the statement: T, U and a def give the children
  // 0 and 1.
  return {this, 0, ChildCount() - 1};
}
py::Ref<CNode> CWithTypeParameters::GetTypeParameterScopedStatement() { return At(-1); }

NodeSpan CTypeAliasStmt::GetTypeParameters() {
  At(0);
  // The last two children are "=" and the definition. X, T, "=", int gives the span from 1 to 2,
  // and without parameters it runs from 1 to 1 and is empty.
  return {this, 1, ChildCount() - 2};
}
py::Ref<CNode> CTypeAliasStmt::GetAliasName() { return At(0); }
py::Ref<CNode> CTypeAliasStmt::GetAliasDefinition() { return At(-1); }
