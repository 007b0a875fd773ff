#include "pysource/records/syntaxlens/arguments.hpp"

#include "pysource/records/syntaxlens/expressions.hpp"

// ---- lists of arguments in Python

PyObject* py::Convert<ArgInfoList>::To(const ArgInfoList& args) {
  py::Object list = py::Object::Take(PyList_New(Py_ssize_t(args.size())));
  Py_ssize_t i = 0;
  for (const ArgInfo& arg : args) {
    py::Object item;
    if (!arg.nested.empty()) item = py::Object::Take(To(arg.nested));
    else {
      py::Ref<CArgInfo> info = py::New<CArgInfo>();
      info->name = py::Ref<CNode>(arg.name);
      info->value = py::Ref<CNode>(arg.value);
      info->prefix = py::Own<py::Str>(py::Object::Share(arg.prefix));
      info->type_expr = py::Ref<CNode>(arg.type_expr);
      item = std::move(info);
    }
    PyList_SET_ITEM(list.get(), i++, item.release());
  }
  return list.release();
}

ArgInfoList py::Convert<ArgInfoList>::From(PyObject* o, const char* name) {
  py::List list = py::Convert<py::List>::From(o, name);
  if (list.IsNone()) py::NoneIsNotIterable();
  ArgInfoList args;
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(o); ++i) {
    PyObject* item = PyList_GET_ITEM(o, i);
    ArgInfo& arg = args.emplace_back();
    if (PyList_CheckExact(item)) arg.nested = From(item, nullptr);
    else if (CArgInfo* info = py::Convert<CArgInfo*>::From(item, nullptr))
      arg = {info->name.native(), info->value.native(), info->prefix.get(), info->type_expr.native(), {}};
    else py::NoneHasNo("name");
  }
  return args;
}

// ---- parameters

py::Ref<CNode> CFunctionParameterDef::GetNestedListNode() {
  return ChildCount() == 3 && fChildren[0]->HasText("(") ? fChildren[1] : nullptr;
}
py::Ref<CNode> CFunctionParameterDef::GetName() { return GetNestedListNode() ? nullptr : GetChild(0); }
py::Ref<CNode> CFunctionParameterDef::GetTypeExpr() {
  // A signature comment has **int there.
  return ChildCount() >= 3 && fChildren[1]->HasText(":") ? fChildren.back() : nullptr;
}

static ArgInfo Nested(CNode* list_node) {
  py::Recursion deeper;
  ArgInfo arg;
  arg.nested = GetDefiningArgInfoList(list_node);
  return arg;
}

ArgInfoList GetDefiningArgInfoList(CNode* node) {
  if (Is<CParametersNode>(node)) {
    if (node->Length() == 2) return {};
    node = node->At(1).native();
  }
  if (auto* parameter = As<CFunctionParameterDef>(node)) {
    if (py::Ref<CNode> nested = parameter->GetNestedListNode()) return {Nested(nested.native())};
    return {{parameter->GetName().native(), nullptr, nullptr, parameter->GetTypeExpr().native(), {}}};
  }
  if (!Is<CDefiningArglistNode>(node)) {
    if (!node && py::gAssertions) py::NoneHasNo("fText");
    if (!Is<CNameLiteral>(node) && py::gAssertions) {
      py::Object about = py::MakeTuple(py::ToPython(node), py::Object(node->fText));
      PyErr_SetObject(PyExc_AssertionError, py::Call(PyExc_AssertionError, about).get());
      throw py::Error{};
    }
    return {{node, nullptr, nullptr, nullptr, {}}};
  }

  ArgInfoList args;
  ArgInfo current;
  bool default_follows = false, annotation_follows = false;
  auto finish = [&] {
    if (current.name || current.prefix) args.push_back(std::move(current));
    current = {};  // also the default of a parameter in parentheses
  };
  for (const py::Ref<CNode>& child : node->fChildren) {
    const py::Own<py::Str>& text = child->fText;
    if (auto* parameter = As<CFunctionParameterDef>(child)) {
      if (py::Ref<CNode> nested = parameter->GetNestedListNode()) args.push_back(Nested(nested.native()));
      else {
        current.name = parameter->GetName().native();
        current.type_expr = parameter->GetTypeExpr().native();
      }
    } else if (TextIs(text, ",")) {
      finish();
      default_follows = annotation_follows = false;
    } else if (TextIs(text, "*") || TextIs(text, "**")) current.prefix = text.get();
    else if (TextIs(text, "=")) default_follows = true;
    else if (TextIs(text, ":")) annotation_follows = true;
    else if (TextIs(text, "/")) continue;
    else if (default_follows) current.value = child.native();
    else if (annotation_follows) current.type_expr = child.native();
    else if (Is<CNameLiteral>(child.native())) current.name = child.native();
    else if (py::gAssertions && !TextIs(text, "(") && !TextIs(text, ")"))
      py::Raise(PyExc_AssertionError, "Text is not ( or ): text = %R, type(child) = %R", text.OrNone(),
                Py_TYPE(child.get()));
  }
  finish();
  return args;
}

// ---- arguments of a call

py::Own<py::Str> CSingleUsedArgumentNode::GetPrefix() {
  py::Own<py::Str> text = GetChildText(0);
  return TextIs(text, "*") || TextIs(text, "**") ? text : nullptr;
}
py::Ref<CNode> CSingleUsedArgumentNode::GetName() { return TextIs(GetChildText(1), "=") ? At(0) : nullptr; }
py::Ref<CNode> CSingleUsedArgumentNode::GetValue() {
  return TextIs(GetChildText(1), "=") ? At(2) : py::Ref<CNode>(this);
}
bool CSingleUsedArgumentNode::IsUnparenthesizedGenExpr() {
  return ChildCount() == 2 && Is<CCompForNode>(fChildren[1].native());
}
py::Ref<CNode> CSingleUsedArgumentNode::GetNameAssigned() {
  return TextIs(GetChildText(1), ":=") ? GetChild(0) : nullptr;
}
py::Ref<CNode> CSingleUsedArgumentNode::GetNamedRightHandExpression() {
  return TextIs(GetChildText(1), ":=") ? GetChild(2) : nullptr;
}

static ArgInfo Read(CSingleUsedArgumentNode& argument) {
  return {argument.GetName().native(), argument.GetValue().native(), argument.GetPrefix().get(), nullptr, {}};
}

ArgInfoList GetUsedArgInfoList(CNode* node) {
  if (!Is<CUsedArglistNode>(node) && !Is<CTestListStarExpr>(node)) {
    if (auto* argument = As<CSingleUsedArgumentNode>(node)) return {Read(*argument)};
    return {{nullptr, node, nullptr, nullptr, {}}};
  }
  ArgInfoList args;
  ArgInfo current;
  for (const py::Ref<CNode>& child : node->EachChild()) {
    if (child->HasText(",")) args.push_back(std::exchange(current, {}));
    else if (child->HasText("*") || child->HasText("**")) current.prefix = child->fText.get();
    else if (auto* argument = As<CSingleUsedArgumentNode>(child)) current = Read(*argument);
    else current.value = child.native();
  }
  if (current.value) args.push_back(std::move(current));
  return args;
}
