// Makes the nodes of trees, from discarded ones where there are any.
#pragma once

#include <span>

#include "pysource/records/syntaxlens/nodes.hpp"

class CNodeFactory final : public py::Instance {
 public:
  py::Own<py::Dict> _fOperatorStrToNumber;
  Py_ssize_t _fMaxDepth = 0;

  PY_COLLECTED(py::Instance, _fOperatorStrToNumber, keywords_, keyword_info_, infos_)

  void Init(PyObject* gram, PyObject* cls_for_nodetype, PyObject* keywords, PyObject* tok_number2name,
            PyObject* op_text2number);

  // The node of a token, or that of a grammar rule from its children's. A statement and the end of its line are the
  // statement.
  py::Ref<CNode> ConvertSingleNode(int type, PyObject* value, PyObject* context, std::span<py::Object> children);
  py::Ref<CNode> NewNode(CNodeClassInfo& info, PyObject* value, PyObject* context, std::span<py::Object> children = {});
  py::Ref<CNode> NewKeywordNode(PyObject* text, PyObject* context);
  py::Ref<CNode> NewNameNode(PyObject* text, PyObject* context);         // also of a text that is a keyword
  py::Ref<CNode> CreateOperatorNode(PyObject* text, PyObject* context);  // empty when it is no operator's text
  void DiscardNodes(CNode* node) { FinishedWithNode(node); }
  // Of a tree of tuples (type, value, context, list of children or None); empty when it is deeper than _fMaxDepth.
  py::Ref<CNode> RecursiveConvert(PyObject* raw, Py_ssize_t depth);

  bool IsKeyword(PyObject* text) const;

 private:
  CNodeClassInfo& InfoFor(Py_ssize_t number) const;
  py::Object keywords_;  // dict with their texts as keys
  py::Ref<CNodeClassInfo> keyword_info_;
  py::Object infos_;  // tuple of CNodeClassInfo, by grammar number
};
