#include "pysource/records/syntaxlens/nodes.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/syntaxlens/expressions.hpp"

// ---- class information and free lists

void CNodeClassInfo::Init(PyObject* cls, int nodetype, PyObject* name) {
  node_class = py::Object::Share(cls);
  node_type = nodetype;
  fName = py::Convert<py::Own<py::Str>>::From(name, nullptr);
  fFirstFree = {};
  free_count = 0;
}

py::Ref<CNode> CNodeClassInfo::TakeNode() {
  if (fFirstFree) {
    py::Ref<CNode> node = std::move(fFirstFree);
    fFirstFree = std::move(node->fNextFree);
    --free_count;
    node->is_free = false;
    return node;
  }
  py::Object made = py::Call(node_class.OrNone(), this);
  if (!py::NativeOrNull<CNode>(made.get())) py::RaiseType(nullptr, py::type<CNode>, made.get());
  return py::Ref<CNode>(std::move(made));
}

// More than any line needs that can be analysed. Those of a line of megabytes would burden every run of the collector.
static constexpr int kMaxFree = 50'000;

// Counts the nodes that lay too deep.
static int Release(py::Ref<CNode> reference, Py_ssize_t depth) {
  if (!reference) return 0;  // a node class written in Python can make a node its own child
  if (depth > 100) return 1;
  CNode& node = *reference;
  if (node.is_free) return 0;
  node.fText = {};
  node.fContext = {};
  if (CNodeClassInfo* info = node.fClsInfo.native(); info && info->free_count < kMaxFree) {
    ++info->free_count;
    node.is_free = true;
    node.fNextFree = std::exchange(info->fFirstFree, std::move(reference));
  }
  int too_deep = 0;
  for (size_t i = 0; i < node.fChildren.size(); ++i) too_deep += Release(std::move(node.fChildren[i]), depth + 1);
  node.fChildren.clear();  // its memory waits with the node
  return too_deep;
}

void FinishedWithNode(CNode* node, Py_ssize_t depth) {
  if (!node) py::NoneHasNo("fClsInfo");
  for (int too_deep = Release(py::Ref<CNode>(node), depth); too_deep > 0; --too_deep) py::Print("depth too great");
}

void GiveBack(CNode* node, Py_ssize_t depth) {
  if (!node || !TreesInUse::count) FinishedWithNode(node, depth);
}

// What dying nodes let go. The outermost one releases it all: a tree is as deep as its source wants and a free list
// long, the stack is neither.
static std::vector<py::Ref<CNode>> gOrphans;

CNode::~CNode() {
  static bool releasing = false;
  if (fChildren.empty() && !fNextFree) return;
  std::move(fChildren.begin(), fChildren.end(), std::back_inserter(gOrphans));
  if (fNextFree) gOrphans.push_back(std::move(fNextFree));
  if (std::exchange(releasing, true)) return;
  while (!gOrphans.empty()) {
    py::Ref<CNode> orphan = std::move(gOrphans.back());
    gOrphans.pop_back();
  }
  releasing = false;
}

int CNode::VisitReferences(visitproc visit, void* arg) {
  for (const py::Ref<CNode>& child : fChildren)
    if (int stop = py::VisitEach(visit, arg, child)) return stop;
  return py::VisitEach(visit, arg, fContext, fClsInfo, fNextFree);
}

void CNode::DropReferences() {
  NodeList children = std::move(fChildren);
  fContext = {};
  fClsInfo = {};
  fNextFree = {};
}

// ---- what every node answers

void CNode::Init(PyObject* cls_info) {
  TreesInUse::RefuseReset(!fText && fChildren.empty());
  fText = {};
  fChildren.clear();
  fContext = {};
  fClsInfo = py::Convert<py::Ref<CNodeClassInfo>>::From(cls_info, nullptr);
  fNextFree = {};
}

const py::Ref<CNode>& CNode::At(Py_ssize_t i) const {
  if (fChildren.empty()) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  if (i < 0) i += ChildCount();
  if (i < 0 || i >= ChildCount()) py::Raise(PyExc_IndexError, "list index out of range");
  return fChildren[i];
}

Py_ssize_t CNode::Length() const {
  if (fChildren.empty()) py::Raise(PyExc_TypeError, "object of type 'NoneType' has no len()");
  return ChildCount();
}

const NodeList& CNode::EachChild() const {
  if (fChildren.empty()) py::NoneIsNotIterable();
  return fChildren;
}

Py_ssize_t CNode::GetChildCount() { return ChildCount(); }

py::Own<py::Str> CNode::GetChildText(Py_ssize_t child_i) { return ChildText(child_i); }

py::Own<py::Str> CNode::ChildText(Py_ssize_t child_i) const {
  return fChildren.empty() || child_i >= ChildCount() ? py::Own<py::Str>() : At(child_i)->fText;
}

py::Ref<CNode> CNode::GetChild(Py_ssize_t child_i) {
  return fChildren.empty() || child_i >= ChildCount() ? nullptr : At(child_i);
}

static py::Object ClassName(const CNode& node) {
  return py::Attr<"__name__">(py::GetAttr(node.self(), py::Name<"__class__">()));
}

py::Object CNode::GetStateName() { return fClsInfo ? fClsInfo->fName : ClassName(*this); }

bool CNode::_DoesChildTextMatch(PyObject* text) {
  for (size_t i = 0; i < fChildren.size(); ++i) {
    py::Object child_text = fChildren[i]->fText;  // the comparison may run Python code, which may give back the tree
    if (py::Equal(child_text.OrNone(), text)) return true;
  }
  return false;
}

py::Object CNode::Repr() {
  return py::Object::Take(PyUnicode_FromFormat("<%S at %p: state=%S, text=%R>", ClassName(*this).get(), self(),
                                               GetStateName().OrNone(), fText.OrNone()));
}

// ---- lists of nodes

template <class Nodes>
static PyObject* MakeListOf(const Nodes& nodes) {
  py::Object list = py::Object::Take(PyList_New(nodes.end() - nodes.begin()));
  Py_ssize_t i = 0;
  for (const py::Ref<CNode>& node : nodes) PyList_SET_ITEM(list.get(), i++, Py_NewRef(node.OrNone()));
  return list.release();
}

PyObject* py::Convert<NodeList>::To(const NodeList& nodes) { return MakeListOf(nodes); }

PyObject* py::Convert<NodeSpan>::To(const NodeSpan& nodes) { return nodes ? MakeListOf(nodes) : Py_None; }

NodeSpan py::Convert<NodeSpan>::From(PyObject* o, const char* name) {
  py::List list = py::Convert<py::List>::From(o, name);
  if (list.IsNone()) return {};
  py::Ref<CNode> holder = py::New<CNode>();
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(o); ++i) {
    CNode* node = py::Convert<CNode*>::From(PyList_GET_ITEM(o, i), nullptr);
    if (!node) py::NoneHasNo("fText");
    holder->fChildren.emplace_back(node);
  }
  return {&*holder, 0, PyList_GET_SIZE(o)};
}

// ---- predicates

bool IsTupleLiteralNode(CNode* node) {
  while (CAtom* atom = As<CAtom>(node)) {
    if (!TextIs(atom->GetInitialBracket(), "(")) return false;
    if (atom->ChildCount() != 3) {
      py::Assert(atom->ChildCount() == 2);
      return true;
    }
    node = atom->fChildren[1].native();
  }
  if (!Is<CTestListStarExpr>(node)) return false;
  return std::any_of(node->fChildren.begin(), node->fChildren.end(), [](auto& child) { return child->HasText(","); });
}

bool IsSetLiteral(CAtom* atom_node) {
  if (!atom_node) py::NoneHasNo("GetInitialBracket");
  if (!TextIs(atom_node->GetInitialBracket(), "{") || atom_node->ChildCount() != 3) return false;
  const NodeList& parts = atom_node->fChildren[1]->fChildren;
  return std::none_of(parts.begin(), parts.end(), [](auto& part) { return part->HasText(":") || part->HasText("**"); });
}

bool IsGenExpression(CAtom* atom_node) {
  if (!atom_node) py::NoneHasNo("fChildren");
  if (atom_node->Length() != 3 || !TextIs(atom_node->GetInitialBracket(), "(")) return false;
  const NodeList& parts = atom_node->fChildren[1]->fChildren;
  return std::any_of(parts.begin(), parts.end(),
                     [](auto& part) { return part->HasText("for") || Is<CCompForNode>(part.native()); });
}

CNode* DropSimpleParens(CNode* node) {
  while (CAtom* atom = As<CAtom>(node)) {
    if (atom->ChildCount() != 3 || !atom->fChildren[0]->HasText("(")) break;
    CNode* inner = atom->fChildren[1].native();
    if (Is<CTestListStarExpr>(inner) || Is<CCompForNode>(inner) || Is<CYieldExpr>(inner)) break;
    node = inner;
  }
  return node;
}

std::optional<NodeList> ExpandSeqLiteral(CNode* node) {
  CAtom* atom = As<CAtom>(DropSimpleParens(node));
  if (!atom || !TextIs(atom->ChildText(0), "(")) return {};
  if (atom->ChildCount() == 2) return NodeList();
  const py::Ref<CNode>& inner = atom->At(1);
  auto* list = As<CTestListStarExpr>(inner);
  if (!list) return NodeList{inner};
  NodeList elements;
  for (Py_ssize_t i = 0, n = list->GetSubExprCount(); i < n; ++i) elements.emplace_back(list->GetSubExpr(i));
  return elements;
}

py::Ref<CNode> _FindLastNode(CNode* node) {
  py::Ref<CNode> last(node);
  while (last) {
    Py_ssize_t count = last->GetChildCount();
    py::Ref<CNode> child = count ? last->GetChild(count - 1) : nullptr;
    if (!child) break;
    last = std::move(child);
  }
  return last;
}

Py_ssize_t GetTokenEndIndex(CNode* node) {
  py::Ref<CNode> last(node);
  for (;;) {
    if (!last) py::NoneHasNo("GetChildCount");
    Py_ssize_t count = last->GetChildCount();
    if (!count) return py::Convert<Py_ssize_t>::From(last->fContext.OrNone(), nullptr) + 1;
    last = last->GetChild(count - 1);
  }
}
