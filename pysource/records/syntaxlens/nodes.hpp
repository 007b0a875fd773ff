// The syntax tree of a logical line: the node that every node class derives from, class tests, and what can be asked of
// any node. The classes are in expressions.hpp and statements.hpp.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "binding/binding.hpp"

// The node classes, each followed by those derived from it, so that a class and its subclasses are a range.
enum class NodeKind : uint8_t {
  kNode,
  kExpression,
  kAtom,
  kOperatorExpression,
  kAtomWithTrailers,
  kAtomExpr,
  kPower,
  kIfElseExpression,
  kStarExpression,
  kDottedName,
  kLambdaExpr,
  kTestExpr,
  kYieldExpr,
  kTestListStarExpr,
  kNameLiteral,
  kKeywordLiteral,
  kNumberLiteral,
  kStringLiteral,
  kFactorExpr,
  kNamedExpr,
  kStmt,
  kClassdefStmt,
  kFuncdefStmt,
  kIfStmt,
  kMatchStmt,
  kCaseStmt,
  kDelStmt,
  kGlobalStmt,
  kNonlocalStmt,
  kForStmt,
  kWithStmt,
  kPassStmt,
  kExprStmt,
  kReturnStmt,
  kWithTypeParameters,
  kTypeAliasStmt,
  kPatternNode,
  kSequencePatternNode,
  kMappingPatternNode,
  kClassArgumentPatternNode,
  kClassPatternNode,
  kTrailer,
  kImportNamesStmt,
  kFromImportStmt,
  kSingleUsedArgumentNode,
  kFunctionParameterDef,
  kDefiningArglistNode,
  kUsedArglistNode,
  kParametersNode,
  kSingleDecorator,
  kMultipleDecorators,
  kWithItem,
  kExceptClause,
  kAnnotatedAssignNode,
  kBinaryOp,
  kYieldArg,
  kCompForNode,
  kListmakerNode,
  kTypeParameter,
};

// Lives while native code goes through trees. Python code may run in between, in overrides and callbacks.
class TreesInUse {
 public:
  TreesInUse() { ++count; }
  ~TreesInUse() { --count; }
  static inline int count = 0;
  // For __init__, which Python code may call again at any time.
  static void RefuseReset(bool is_new) {
    if (!is_new && count > 1) py::Raise(PyExc_RuntimeError, "The object is in use");  // by others than this call
  }
};

class CNode;
using NodeList = std::vector<py::Ref<CNode>>;

// What the nodes of one grammar symbol or token have in common. It keeps their discarded nodes for reuse.
class CNodeClassInfo : public py::Instance {
 public:
  py::Object node_class;  // called with this object to make a node
  int node_type = 0;
  py::Own<py::Str> fName;
  py::Ref<CNode> fFirstFree;
  int free_count = 0;

  PY_COLLECTED(py::Instance, node_class, fFirstFree)

  CNodeClassInfo() = default;
  CNodeClassInfo(py::Object cls, int nodetype, py::Own<py::Str> name)
      : node_class(cls), node_type(nodetype), fName(name) {}
  void Init(PyObject* cls, int nodetype, PyObject* name);

  py::Ref<CNode> TakeNode();  // one without text, context and children
};

// Whether a token has this text, which must be ASCII.
inline bool TextIs(const py::Object& token, std::string_view text) {
  PyObject* t = token.get();
  return t && size_t(PyUnicode_GET_LENGTH(t)) == text.size() && PyUnicode_KIND(t) == PyUnicode_1BYTE_KIND &&
         !memcmp(PyUnicode_1BYTE_DATA(t), text.data(), text.size());
}

// A node stays valid until its tree is given back with FinishedWithNode; then it will serve another line.
class CNode : public py::Instance {
 public:
  using DuringCall = TreesInUse;
  static constexpr NodeKind kFirst = NodeKind::kNode, kLast = NodeKind::kTypeParameter;

  NodeList fChildren;      // in source order, none in a leaf; Python gets a list of them, or None
  py::Own<py::Str> fText;  // a leaf's token, exactly as written
  py::Object fContext;     // the parser's: of a leaf the index of its token, or its (row, column)
  py::Ref<CNodeClassInfo> fClsInfo;
  py::Ref<CNode> fNextFree;
  NodeKind kind = NodeKind::kNode;  // the native class; nodes of Python subclasses have that of their base
  bool is_free = false;             // waits in fClsInfo for reuse

  ~CNode() override;
  int VisitReferences(visitproc visit, void* arg) override;
  void DropReferences() override;
  void Init(PyObject* cls_info);

  virtual Py_ssize_t GetChildCount();
  Py_ssize_t ChildCount() const { return Py_ssize_t(fChildren.size()); }  // never overridden, like the next
  virtual py::Own<py::Str> GetChildText(Py_ssize_t child_i);              // empty past the end
  py::Own<py::Str> ChildText(Py_ssize_t child_i) const;
  virtual py::Ref<CNode> GetChild(Py_ssize_t child_i);  // empty past the end; a negative index counts from the end
  virtual py::Object GetStateName();                    // of the grammar symbol or token
  virtual bool _DoesChildTextMatch(PyObject* text);

  virtual py::Object Repr();

  template <class T>
  struct FromPython : py::Instance::FromPython<T> {
    PY_OVERRIDES(Py_ssize_t, GetChildCount, (), ())
    PY_OVERRIDES(py::Own<py::Str>, GetChildText, (Py_ssize_t child_i), (child_i))
    PY_OVERRIDES(py::Ref<CNode>, GetChild, (Py_ssize_t child_i), (child_i))
    PY_OVERRIDES(py::Object, GetStateName, (), ())
    PY_OVERRIDES(bool, _DoesChildTextMatch, (PyObject * text), (text))
  };

  // For the accessors, which rely on the layout of their grammar rule. A node that has none fails as Python's None
  // would.
  const py::Ref<CNode>& At(Py_ssize_t i) const;  // fChildren[i]
  Py_ssize_t Length() const;                     // len(fChildren)
  const NodeList& EachChild() const;             // iter(fChildren)
  bool HasText(std::string_view text) const { return TextIs(fText, text); }
};

// Class tests: As<CAtom>(node) is the node as a CAtom, or null when it is null or of another class.
template <class T>
bool Is(const CNode* node) {
  return node && node->kind >= T::kFirst && node->kind <= T::kLast;
}
template <class T>
T* As(CNode* node) {
  return Is<T>(node) ? static_cast<T*>(node) : nullptr;
}
template <class T, class N>
T* As(const py::Ref<N>& node) {
  return As<T>(node.native());
}
template <class T>
T* Expect(CNode* node) {  // null stays null, a node of another class is a TypeError
  if (node && !Is<T>(node)) py::RaiseType(nullptr, py::type<T>, node->self());
  return static_cast<T*>(node);
}

// The base of a node class: class CAtom final : public NodeClass<CExpression, NodeKind::kAtom>. A class that others
// derive from names the last of them too.
template <class Base, NodeKind first, NodeKind last = first>
class NodeClass : public Base {
 public:
  static constexpr NodeKind kFirst = first, kLast = last;
  NodeClass() { this->kind = first; }
};

// A run of a node's children, such as its trailers, or the nodes of a Python list.
class NodeSpan {
 public:
  NodeSpan() = default;  // none at all, which Python sees as None
  NodeSpan(CNode* parent, Py_ssize_t begin, Py_ssize_t end)
      : parent_(parent), begin_(begin), end_(std::max(begin, end)) {}
  explicit operator bool() const { return bool(parent_); }
  Py_ssize_t size() const { return end_ - begin_; }
  CNode* operator[](Py_ssize_t i) const { return parent_->fChildren[begin_ + i].native(); }
  NodeSpan First(Py_ssize_t count) const { return {parent_.native(), begin_, std::min(begin_ + count, end_)}; }
  NodeSpan From(Py_ssize_t i) const { return {parent_.native(), std::min(begin_ + i, end_), end_}; }
  const py::Ref<CNode>* begin() const { return parent_ ? parent_->fChildren.data() + begin_ : nullptr; }
  const py::Ref<CNode>* end() const { return parent_ ? parent_->fChildren.data() + end_ : nullptr; }

 private:
  py::Ref<CNode> parent_;
  Py_ssize_t begin_ = 0, end_ = 0;
};
template <>
struct py::Convert<NodeSpan> {
  static NodeSpan From(PyObject* o, const char* name);
  static PyObject* To(const NodeSpan& nodes);
};
template <>
struct py::Convert<NodeList> {
  static PyObject* To(const NodeList& nodes);
};
template <>
struct py::Convert<std::optional<NodeList>> {
  static PyObject* To(const std::optional<NodeList>& nodes) { return nodes ? Convert<NodeList>::To(*nodes) : Py_None; }
};

// Gives a tree back to the free lists; it must not be used afterwards. Nodes below depth 100 are simply released.
void FinishedWithNode(CNode* node, Py_ssize_t depth = 0);
// The same for others than the native code that uses the tree: while there is such code, no node is taken from under
// it.
void GiveBack(CNode* node, Py_ssize_t depth = 0);

bool IsTupleLiteralNode(CNode* node);  // with or without parentheses
class CAtom;
bool IsSetLiteral(CAtom* atom_node);  // judged by its direct parts only
bool IsGenExpression(CAtom* atom_node);
CNode* DropSimpleParens(CNode* node);                   // without the parentheses that only group
std::optional<NodeList> ExpandSeqLiteral(CNode* node);  // the elements of a tuple in parentheses; none of other nodes
py::Ref<CNode> _FindLastNode(CNode* node);              // the last leaf
Py_ssize_t GetTokenEndIndex(CNode* node);               // one past the last token
