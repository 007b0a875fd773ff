// The parameters of a def or lambda, and the arguments of a call.
#pragma once

#include "pysource/records/syntaxlens/nodes.hpp"

// One of them, as parts of its tree: valid as long as the tree.
struct ArgInfo {
  CNode* name = nullptr;       // the name leaf of a parameter or of a keyword argument
  CNode* value = nullptr;      // default or argument; an argument of another form than name=value is whole
  PyObject* prefix = nullptr;  // "*" or "**"
  CNode* type_expr = nullptr;
  std::vector<ArgInfo> nested;  // those of a parameter in parentheses (Python 2), which has nothing else
};
using ArgInfoList = std::vector<ArgInfo>;

// What Python code gets for one.
class CArgInfo : public py::Instance {
 public:
  py::Ref<CNode> name, value;
  py::Own<py::Str> prefix;
  py::Ref<CNode> type_expr;

  PY_COLLECTED(py::Instance, name, value, type_expr)
  void Init() {}
};
template <>
struct py::Convert<ArgInfoList> {
  static ArgInfoList From(PyObject* o, const char* name);  // of a list that outlives the result
  static PyObject* To(const ArgInfoList& args);
};

ArgInfoList GetDefiningArgInfoList(CNode* node);  // of a CParametersNode or the part behind "lambda"
ArgInfoList GetUsedArgInfoList(CNode* node);      // of what stands between the parentheses of a call

class CFunctionParameterDef final : public NodeClass<CNode, NodeKind::kFunctionParameterDef> {
 public:
  virtual py::Ref<CNode> GetNestedListNode();
  virtual py::Ref<CNode> GetName();
  virtual py::Ref<CNode> GetTypeExpr();
};
class CDefiningArglistNode : public NodeClass<CNode, NodeKind::kDefiningArglistNode> {};
class CParametersNode : public NodeClass<CNode, NodeKind::kParametersNode> {};  // with the parentheses

// An argument that is more than an expression: k=1, *a, n := 1, x for x in y.
class CSingleUsedArgumentNode final : public NodeClass<CNode, NodeKind::kSingleUsedArgumentNode> {
 public:
  virtual py::Own<py::Str> GetPrefix();
  virtual py::Ref<CNode> GetName();
  virtual py::Ref<CNode> GetValue();
  virtual bool IsUnparenthesizedGenExpr();
  virtual py::Ref<CNode> GetNameAssigned();  // by ":="
  virtual py::Ref<CNode> GetNamedRightHandExpression();
};
class CUsedArglistNode : public NodeClass<CNode, NodeKind::kUsedArglistNode> {};
