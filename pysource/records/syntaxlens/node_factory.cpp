/*
 * Turns raw parser output into CNode trees. Init prepares one CNodeClassInfo per grammar number,
 * and the creating methods pick an info, take a node from it and fill in text, context and
 * children. RecursiveConvert works from the leaves up and hands each finished set of children to
 * ConvertSingleNode, which chooses between a keyword node, an ordinary node and the bare statement
 * in front of a line end.
 */
#include "pysource/records/syntaxlens/node_factory.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/codelexer/token_ids.hpp"

void CNodeFactory::Init(PyObject* gram, PyObject* cls_for_nodetype, PyObject* keywords, PyObject* tok_number2name,
                        PyObject* op_text2number) {
  // Calling dict makes a copy, so later changes to the caller's mapping do not reach this factory.
  _fOperatorStrToNumber = py::Own<py::Dict>(py::Call(reinterpret_cast<PyObject*>(&PyDict_Type), op_text2number));
  _fMaxDepth = kMaxNodeDepth;
  py::Object rule_names = py::GetAttr(gram, py::Name<"number2symbol">()), infos = py::MakeList();
  int number = 0;
  // The position in cls_for_nodetype is the grammar number, and the infos are stored in that order
  // for InfoFor to index.
  for (py::Object cls : py::Each(cls_for_nodetype)) {
    py::Object name = py::Ask<"get">(rule_names, number);
    // Numbers that are no rule of the grammar are tokens and get their name from the other table.
    if (name.IsNone()) name = py::CallMethod(tok_number2name, py::Name<"get">(), number);
    py::Append(infos.get(), py::New<CNodeClassInfo>(cls, number++, py::Own<py::Str>(name)).get());
  }
  infos_ = py::Object::Take(PyList_AsTuple(infos.get()));
  keyword_info_ = {};
  keywords_ = py::MakeDict();
  // Without keywords there is no keyword info: IsKeyword then finds nothing, and NewKeywordNode
  // raises.
  if (!py::IsTrue(keywords)) return;
  keywords_ = py::Convert<py::Own<py::Dict>>::From(keywords, nullptr);
  // Keyword nodes keep the token number of NAME; their class is what sets them apart.
  keyword_info_ = py::New<CNodeClassInfo>(py::Object::Share(reinterpret_cast<PyObject*>(py::type<CKeywordLiteral>)),
                                          int(kTokenId_NAME), py::Own<py::Str>(py::MakeStr("KEYWORD")));
}

bool CNodeFactory::IsKeyword(PyObject* text) const {
  int found = PyDict_Contains(keywords_.get(), text);
  // A failed lookup gives -1, which would otherwise turn into true below.
  py::Check(found);
  return found;
}

CNodeClassInfo& CNodeFactory::InfoFor(Py_ssize_t number) const {
  // The cast makes a negative number huge, so one comparison refuses both -1 and a number past the
  // end.
  if (size_t(number) >= size_t(PyTuple_GET_SIZE(infos_.get()))) py::Raise(PyExc_IndexError, "list index out of range");
  return *py::Native<CNodeClassInfo>(PyTuple_GET_ITEM(infos_.get(), number));
}

py::Ref<CNode> CNodeFactory::ConvertSingleNode(int type, PyObject* value, PyObject* context,
                                               std::span<py::Object> children) {
  // A rule with a single child has to be collapsed into that child before it gets here.
  py::Assert(children.size() != 1);
  // These two tokens become keyword nodes even when the keywords dict lacks them.
  if (type == kTokenId_AWAIT || type == kTokenId_ASYNC || (type == kTokenId_NAME && IsKeyword(value)))
    return NewKeywordNode(value, context);
  if (value == Py_None && children.size() == 2) {
    CNode* second = py::Native<CNode>(children[1].get());
    if (second->fClsInfo && second->fClsInfo->node_type == kTokenId_NEWLINE) {
      DiscardNodes(second);
      // The statement is moved out of the caller's span, which leaves that slot empty.
      return py::Ref<CNode>(std::move(children[0]));
    }
  }
  return NewNode(InfoFor(type), value, context, children);
}

py::Ref<CNode> CNodeFactory::NewNode(CNodeClassInfo& info, PyObject* value, PyObject* context,
                                     std::span<py::Object> children) {
  // Converted before a node is taken, so a value that is not text raises while no node is in hand.
  py::Own<py::Str> text = py::Convert<py::Own<py::Str>>::From(value, nullptr);
  py::Ref<CNode> node = info.TakeNode();
  node->fText = std::move(text);
  node->fContext = py::Object::Share(context);
  node->fChildren.reserve(children.size());
  for (py::Object& child : children) node->fChildren.emplace_back(std::move(child));
  return node;
}

py::Ref<CNode> CNodeFactory::NewKeywordNode(PyObject* text, PyObject* context) {
  if (!keyword_info_) py::NoneHasNo("fFirstFree");
  return NewNode(*keyword_info_, text, context);
}

py::Ref<CNode> CNodeFactory::NewNameNode(PyObject* text, PyObject* context) {
  return NewNode(InfoFor(kTokenId_NAME), text, context);
}

py::Ref<CNode> CNodeFactory::CreateOperatorNode(PyObject* text, PyObject* context) {
  py::Object number = py::Lookup(_fOperatorStrToNumber.get(), text);
  if (!number || !PyLong_Check(number.get())) return {};
  return NewNode(InfoFor(py::Convert<Py_ssize_t>::From(number.get(), nullptr)), text, context);
}

py::Ref<CNode> CNodeFactory::RecursiveConvert(PyObject* raw, Py_ssize_t depth) {
  // A depth equal to the limit is still converted. With a start at 0 and a limit of 2, three
  // levels pass and the fourth gives up.
  if (depth > _fMaxDepth) {
    py::Print("Exceeded max depth in RecursiveConvert()");
    return {};
  }
  if (!PyTuple_CheckExact(raw)) py::RaiseType(nullptr, &PyTuple_Type, raw);
  if (PyTuple_GET_SIZE(raw) != 4) py::Raise(PyExc_ValueError, "A raw node has 4 items");
  auto item = [&](int i) { return PyTuple_GET_ITEM(raw, i); };
  std::vector<py::Object> children;
  if (item(3) != Py_None)
    for (py::Object child : py::Each(py::Convert<py::List>::From(item(3), nullptr))) {
      children.push_back(RecursiveConvert(child.get(), depth + 1));
      // One child that is too deep empties its parent too, and so on up to the root.
      if (!children.back()) return {};
    }
  return ConvertSingleNode(py::Convert<int>::From(item(0), nullptr), item(1), item(2), children);
}

void AddNodeFactory(py::Module& m) {
  py::Class<CNodeFactory>(m, "CNodeFactory")
      .Init<&CNodeFactory::Init>(
          {{"gram"}, {"cls_for_nodetype"}, {"keywords"}, {"tok_number2name"}, {"op_text2number"}})
      .ReadOnly<&CNodeFactory::_fOperatorStrToNumber>("_fOperatorStrToNumber")
      .ReadOnly<&CNodeFactory::_fMaxDepth>("_fMaxDepth")
      .Done();
}
