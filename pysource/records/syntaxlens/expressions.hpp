// The node classes of expressions. Their accessors read the children by position; the parser replaces a rule that
// matched a single child by that child, so an interior node always has its operator, comma or bracket.
#pragma once

#include "pysource/records/syntaxlens/nodes.hpp"

class CExpression : public NodeClass<CNode, NodeKind::kExpression, NodeKind::kNamedExpr> {
 public:
  // The elements of a display or of a list with commas; any other expression has none.
  virtual py::Ref<CExpression> GetSubExpr(Py_ssize_t i);
  virtual Py_ssize_t GetSubExprCount();

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(py::Ref<CExpression>, GetSubExpr, (Py_ssize_t i), (i))
    PY_OVERRIDES(Py_ssize_t, GetSubExprCount, (), ())
  };
};

class CListmakerNode;
using NodePairList = std::vector<std::pair<py::Ref<CNode>, py::Ref<CNode>>>;
template <>
struct py::Convert<std::optional<NodePairList>> {
  static PyObject* To(const std::optional<NodePairList>& pairs);
};

// The elements of a display or list, found once for those who want them all. At most one of the three is set.
struct Elements {
  CExpression* list = nullptr;
  CListmakerNode* listmaker = nullptr;
  CExpression* single = nullptr;  // that of a list without a comma

  static Elements Of(CNode* node);  // none of other expressions
  Py_ssize_t Count() const;
  py::Ref<CExpression> operator[](Py_ssize_t i) const;
};

// What stands alone in brackets. Elements looks through it when it is a display itself.
CNode* LoneExpression(CAtom& atom);
// The elements of a tuple, list or set as they are written, also the lone one of [(a, b)]; none of other nodes.
NodeList ElementsOf(CNode* display);

// Something in brackets, or two and more string literals in a row.
class CAtom final : public NodeClass<CExpression, NodeKind::kAtom> {
 public:
  py::Ref<CExpression> GetSubExpr(Py_ssize_t i) override;
  Py_ssize_t GetSubExprCount() override;  // those of a tuple or list; [(a, b)] has the two of the inner tuple
  virtual py::Own<py::Str> GetInitialBracket();
  virtual bool IsLiteral();  // no comprehension
  virtual bool IsComprehension();
  virtual bool IsTwoPlusStringLiterals();
  virtual bool IsSetLiteral();
  virtual std::optional<NodePairList> GetDictLiteralPairList();  // none when a "**" is among the pairs
  virtual std::optional<NodeList> GetSetLiteralMemberList();
};

// A chain of operators of one precedence, or "not".
class COperatorExpression : public NodeClass<CExpression, NodeKind::kOperatorExpression> {
 public:
  virtual py::Own<py::Str> GetOperatorStr(Py_ssize_t operator_i);  // "not in" and "is not" are one operator
  virtual Py_ssize_t GetTermCount();
  virtual py::Ref<CNode> GetTerm(Py_ssize_t term_index);

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(py::Own<py::Str>, GetOperatorStr, (Py_ssize_t operator_i), (operator_i))
    PY_OVERRIDES(Py_ssize_t, GetTermCount, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetTerm, (Py_ssize_t term_index), (term_index))
  };
};

// An atom with calls, subscripts and attributes behind it, in the shapes of both grammars.
class CAtomWithTrailers : public NodeClass<CExpression, NodeKind::kAtomWithTrailers, NodeKind::kPower> {
 public:
  virtual py::Ref<CNode> GetAtom();
  virtual NodeSpan GetTrailers();
  py::Object Repr() override;

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(py::Ref<CNode>, GetAtom, (), ())
    PY_OVERRIDES(NodeSpan, GetTrailers, (), ())
  };
};
class CAtomExpr : public NodeClass<CAtomWithTrailers, NodeKind::kAtomExpr> {
 public:
  py::Ref<CNode> GetAtom() override;
  NodeSpan GetTrailers() override;
  virtual py::Ref<CNode> GetPrefix();  // "await"

  template <class T>
  struct FromPython : CAtomWithTrailers::FromPython<T> {
    PY_OVERRIDES(py::Ref<CNode>, GetPrefix, (), ())
  };
};
class CPower final : public NodeClass<CAtomWithTrailers, NodeKind::kPower> {
 public:
  py::Ref<CNode> GetAtom() override;
  NodeSpan GetTrailers() override;
  virtual py::Ref<CNode> GetExponentNode();
};

class CTrailer final : public NodeClass<CNode, NodeKind::kTrailer> {
 public:
  virtual py::Own<py::Str> GetDotName();
  virtual py::Ref<CNode> GetNestedNode();  // arguments or subscripts, none when the brackets are empty
  virtual py::Own<py::Str> GetInitialToken();
  py::Object Repr() override;
};

class CIfElseExpression : public NodeClass<CExpression, NodeKind::kIfElseExpression> {};
// What can come of `a if c else b`, `a or b` and `a and b`; none of other expressions.
NodeList ChoicesOf(CNode* value);

class CStarExpression : public NodeClass<CExpression, NodeKind::kStarExpression> {
 public:
  virtual py::Ref<CExpression> GetStarredExpression();

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(py::Ref<CExpression>, GetStarredExpression, (), ())
  };
};
class CDottedName : public NodeClass<CExpression, NodeKind::kDottedName> {};
class CLambdaExpr : public NodeClass<CExpression, NodeKind::kLambdaExpr> {
 public:
  virtual py::Ref<CNode> GetArgumentsNode();
  virtual py::Ref<CNode> GetBodyExpr();
};
class CTestExpr : public NodeClass<CExpression, NodeKind::kTestExpr> {};

class CYieldExpr : public NodeClass<CExpression, NodeKind::kYieldExpr> {
 public:
  virtual py::Ref<CNode> GetValue();  // none for a bare yield
  virtual bool IsYieldFrom();

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(py::Ref<CNode>, GetValue, (), ())
    PY_OVERRIDES(bool, IsYieldFrom, (), ())
  };
};
class CYieldArg : public NodeClass<CNode, NodeKind::kYieldArg> {  // "from" and its expression
 public:
  virtual py::Ref<CNode> GetValue();
  virtual bool IsYieldFrom();

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(py::Ref<CNode>, GetValue, (), ())
    PY_OVERRIDES(bool, IsYieldFrom, (), ())
  };
};

// Expressions with commas between, or the inside of a comprehension: an element and its for-clause.
class CTestListStarExpr : public NodeClass<CExpression, NodeKind::kTestListStarExpr> {
 public:
  py::Ref<CExpression> GetSubExpr(Py_ssize_t i) override;  // past the end a ValueError
  Py_ssize_t GetSubExprCount() override;
  virtual bool IsTuple();
  virtual bool IsGenExpr();

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(bool, IsTuple, (), ())
    PY_OVERRIDES(bool, IsGenExpr, (), ())
  };
};
class CListmakerNode : public NodeClass<CNode, NodeKind::kListmakerNode> {  // the inside of a list in Python 2
 public:
  virtual Py_ssize_t GetSubExprCount();
  virtual py::Ref<CExpression> GetSubExpr(Py_ssize_t i);

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(Py_ssize_t, GetSubExprCount, (), ())
    PY_OVERRIDES(py::Ref<CExpression>, GetSubExpr, (Py_ssize_t i), (i))
  };
};
class CCompForNode : public NodeClass<CNode, NodeKind::kCompForNode> {
 public:
  virtual bool IsAsync();
  virtual py::Ref<CNode> GetTargetNode();
  virtual py::Ref<CNode> GetInNode();
  virtual py::Ref<CNode> GetCompIterNode();  // the next "for" or "if" clause

  template <class T>
  struct FromPython : CNode::FromPython<T> {
    PY_OVERRIDES(bool, IsAsync, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetTargetNode, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetInNode, (), ())
    PY_OVERRIDES(py::Ref<CNode>, GetCompIterNode, (), ())
  };

 private:
  py::Ref<CNode> Part(Py_ssize_t i, py::Ref<CNode> (CCompForNode::*of_inner)());
};

class CNameLiteral : public NodeClass<CExpression, NodeKind::kNameLiteral> {};
class CKeywordLiteral : public NodeClass<CExpression, NodeKind::kKeywordLiteral> {};
class CNumberLiteral : public NodeClass<CExpression, NodeKind::kNumberLiteral> {
 public:
  virtual bool IsFloat();  // has an "e" or a dot, be it 0xE1
  virtual py::Object GetNumericValue();

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(bool, IsFloat, (), ())
    PY_OVERRIDES(py::Object, GetNumericValue, (), ())
  };
};
class CStringLiteral : public NodeClass<CExpression, NodeKind::kStringLiteral> {
 public:
  virtual py::Own<py::Str> GetNonRawPrefixChar();  // the character U+0000 for none
  virtual py::Own<py::Str> GetStringPrefix();
  virtual py::Own<py::Str> GetStringContents();  // between the quotes, as written
  virtual py::Object GetStringValue();           // none for bytes and f-strings

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(py::Own<py::Str>, GetNonRawPrefixChar, (), ())
    PY_OVERRIDES(py::Own<py::Str>, GetStringPrefix, (), ())
    PY_OVERRIDES(py::Own<py::Str>, GetStringContents, (), ())
    PY_OVERRIDES(py::Object, GetStringValue, (), ())
  };
};

class CFactorExpr : public NodeClass<CExpression, NodeKind::kFactorExpr> {
 public:
  virtual py::Own<py::Str> GetUnaryOperator();

  template <class T>
  struct FromPython : CExpression::FromPython<T> {
    PY_OVERRIDES(py::Own<py::Str>, GetUnaryOperator, (), ())
  };
};
class CNamedExpr final : public NodeClass<CExpression, NodeKind::kNamedExpr> {
 public:
  virtual py::Ref<CNode> GetAssignedName();
  virtual py::Ref<CNode> GetRightHandExpression();
};
class CBinaryOp : public NodeClass<CNode, NodeKind::kBinaryOp> {};
