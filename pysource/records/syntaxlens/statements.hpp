// The node classes of statements and of their parts. A line's tree holds the statement's header and what follows on the
// same line; "else" and its like on lines of their own are statements of their own.
#pragma once

#include "pysource/records/syntaxlens/arguments.hpp"
#include "pysource/records/syntaxlens/expressions.hpp"

class CStmt : public NodeClass<CNode, NodeKind::kStmt, NodeKind::kTypeAliasStmt> {};

// ---- simple statements

class CAnnotatedAssignNode : public NodeClass<CNode, NodeKind::kAnnotatedAssignNode> {  // ": int = 3"
 public:
  virtual py::Ref<CNode> GetTypeHintNode();
  virtual py::Ref<CNode> GetPostEqualsTestExpr();

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(py::Ref<CNode>, GetTypeHintNode, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetPostEqualsTestExpr, (), ())
  };
};
class CExprStmt : public NodeClass<CStmt, NodeKind::kExprStmt> {  // an assignment of any kind
 public:
  virtual int GetEqualCount();  // 0 when it is augmented or annotated
  virtual py::Own<py::Str> GetAugAssignOp();
  virtual py::Ref<CAnnotatedAssignNode> GetAnnotatedAssignNode();
  virtual py::Ref<CNode> GetInitialTestExpr();
  virtual py::Ref<CNode> GetPostEqualsTestExpr(Py_ssize_t equal_num);
  py::Object ExprAfterEqual(PyObject* equal_num);  // the same for Python, by whatever number

  template <class T>
  struct FromPython : CStmt::FromPython<T> {
    PY_OVERRIDES(int, GetEqualCount, (), ())
    PY_OVERRIDES(py::Own<py::Str>, GetAugAssignOp, (), ())
    PY_OVERRIDES(py::Ref<CAnnotatedAssignNode>, GetAnnotatedAssignNode, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetInitialTestExpr, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetPostEqualsTestExpr, (Py_ssize_t equal_num), (equal_num))
  };
};
class CPassStmt : public NodeClass<CStmt, NodeKind::kPassStmt> {};
class CReturnStmt : public NodeClass<CStmt, NodeKind::kReturnStmt> {
 public:
  virtual py::Ref<CNode> GetValue();

  template <class T>
  struct FromPython : CStmt::FromPython<T> {
    PY_OVERRIDES(py::Ref<CNode>, GetValue, (), ())
  };
};
class CDelStmt final : public NodeClass<CStmt, NodeKind::kDelStmt> {
 public:
  virtual NodeList GetExpressions();
};
class CGlobalStmt : public NodeClass<CStmt, NodeKind::kGlobalStmt> {
 public:
  virtual py::Own<py::List> GetUtf8NameList();  // of str

  template <class T>
  struct FromPython : CStmt::FromPython<T> {
    PY_OVERRIDES(py::Own<py::List>, GetUtf8NameList, (), ())
  };
};
class CNonlocalStmt : public NodeClass<CStmt, NodeKind::kNonlocalStmt> {
 public:
  virtual py::Own<py::List> GetUtf8NameList();

  template <class T>
  struct FromPython : CStmt::FromPython<T> {
    PY_OVERRIDES(py::Own<py::List>, GetUtf8NameList, (), ())
  };
};

// ---- imports

class CAsName : public py::Instance {
 public:
  py::Own<py::Str> module_name;  // the dotted name as written, or the name imported from a module
  py::Own<py::Str> as_name;
  void Init() {}
};
using AsNameList = std::vector<py::Ref<CAsName>>;
template <>
struct py::Convert<AsNameList> {
  static AsNameList From(PyObject* o, const char* name);
  static PyObject* To(const AsNameList& names);
};

py::Own<py::Str> _TextForImportName(const py::Ref<CNode>* begin, const py::Ref<CNode>* end);  // "..pkg.mod"
int _GetMatchingChildToken(CNode* node, py::Str text);  // the first child with this text, or -1
py::Ref<CAsName> _ProcessSingleModuleNameAs(CNode* node);
AsNameList _ProcessAsNamesList(CNode* node);

class CImportNamesStmt : public NodeClass<CNode, NodeKind::kImportNamesStmt> {
 public:
  virtual AsNameList GetAsNameList();

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(AsNameList, GetAsNameList, (), ())
  };
};
class CFromImportStmt : public NodeClass<CNode, NodeKind::kFromImportStmt> {
 public:
  virtual py::Own<py::Str> GetFromString();  // the module with its leading dots
  virtual bool GetImportStar();
  virtual AsNameList GetAsNameList();
  virtual Py_ssize_t _GetImportIndex();

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(py::Own<py::Str>, GetFromString, (), ())
    PY_OVERRIDES(bool, GetImportStar, (), ())
    PY_OVERRIDES(AsNameList, GetAsNameList, (), ())
    PY_OVERRIDES(Py_ssize_t, _GetImportIndex, (), ())
  };
};

// ---- compound statements

class CIfStmt final : public NodeClass<CStmt, NodeKind::kIfStmt> {
 public:
  virtual py::Ref<CExpression> GetTestExpression();
};
class CForStmt : public NodeClass<CStmt, NodeKind::kForStmt> {
 public:
  virtual py::Ref<CNode> GetTarget();
  virtual py::Ref<CNode> GetInExpression();
  virtual py::Ref<CNode> GetBody();
  virtual py::Ref<CNode> GetElseBody();

  template <class T>
  struct FromPython : CStmt::FromPython<T> {
    PY_OVERRIDES(py::Ref<CNode>, GetTarget, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetInExpression, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetBody, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetElseBody, (), ())
  };
};
class CWithItem : public NodeClass<CNode, NodeKind::kWithItem> {  // one with a target
 public:
  virtual py::Ref<CNode> GetExpression();
  virtual py::Ref<CNode> GetTarget();
};
class CWithStmt : public NodeClass<CStmt, NodeKind::kWithStmt> {
 public:
  virtual NodeList GetWithItems();  // each a CWithItem; items without a target are left out
};
class CExceptClause : public NodeClass<CNode, NodeKind::kExceptClause> {
 public:
  virtual py::Ref<CNode> GetExceptionType();
  virtual py::Ref<CNode> GetTarget();
};
class CMatchStmt final : public NodeClass<CStmt, NodeKind::kMatchStmt> {
 public:
  virtual py::Ref<CExpression> GetTestExpression();
};
class CCaseStmt final : public NodeClass<CStmt, NodeKind::kCaseStmt> {  // case, pattern, guard?, ":", body?
 public:
  virtual py::Ref<CNode> GetPattern();
  virtual py::Ref<CNode> GetGuard();  // an "if" statement with the guard as its condition
  virtual py::Ref<CNode> GetBody();
};

class CPatternNode : public NodeClass<CNode, NodeKind::kPatternNode, NodeKind::kClassPatternNode> {};
class CSequencePatternNode : public NodeClass<CPatternNode, NodeKind::kSequencePatternNode> {};
class CMappingPatternNode : public NodeClass<CPatternNode, NodeKind::kMappingPatternNode> {};
class CClassArgumentPatternNode final : public NodeClass<CPatternNode, NodeKind::kClassArgumentPatternNode> {};
class CClassPatternNode final : public NodeClass<CPatternNode, NodeKind::kClassPatternNode> {};

// ---- definitions

class CFuncdefStmt final : public NodeClass<CStmt, NodeKind::kFuncdefStmt> {
 public:
  virtual py::Own<py::Str> GetFunctionName();
  virtual py::Ref<CParametersNode> GetParameters();
  virtual py::Ref<CExpression> GetReturnType();
  virtual py::Ref<CNode> GetSuite();
};
class CClassdefStmt final : public NodeClass<CStmt, NodeKind::kClassdefStmt> {
 public:
  virtual py::Own<py::Str> GetClassName();
  virtual ArgInfoList GetBaseClassList();
};
class CSingleDecorator : public NodeClass<CNode, NodeKind::kSingleDecorator> {
 public:
  virtual py::Ref<CNode> GetDottedName();
  virtual std::optional<ArgInfoList> GetUsedArgList();  // none also for empty parentheses
};
class CMultipleDecorators : public NodeClass<CNode, NodeKind::kMultipleDecorators> {};

class CTypeParameter : public NodeClass<CNode, NodeKind::kTypeParameter> {  // prefix? name (":" bound)? ("=" default)?
 public:
  virtual py::Own<py::Str> GetName();
  virtual py::Ref<CNode> GetNameNode();
  virtual py::Own<py::Str> GetPrefix();
  virtual Py_ssize_t _GetNameIndex();
  virtual py::Ref<CNode> GetSpecNode();  // the bound or the constraints
  virtual py::Ref<CNode> GetDefaultNode();

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(py::Own<py::Str>, GetName, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetNameNode, (), ())
    PY_OVERRIDES(py::Own<py::Str>, GetPrefix, (), ())
    PY_OVERRIDES(Py_ssize_t, _GetNameIndex, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetSpecNode, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetDefaultNode, (), ())
  };
};
class CWithTypeParameters : public NodeClass<CStmt, NodeKind::kWithTypeParameters> {  // CTypeParameter*, def or class
 public:
  NodeSpan GetTypeParameters();
  py::Ref<CNode> GetTypeParameterScopedStatement();
};
class CTypeAliasStmt : public NodeClass<CStmt, NodeKind::kTypeAliasStmt> {  // name, CTypeParameter*, "=", expression
 public:
  virtual NodeSpan GetTypeParameters();
  virtual py::Ref<CNode> GetAliasName();
  virtual py::Ref<CNode> GetAliasDefinition();

  template <class T>
  struct FromPython : CStmt::FromPython<T> {
    PY_OVERRIDES(NodeSpan, GetTypeParameters, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetAliasName, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetAliasDefinition, (), ())
  };
};
