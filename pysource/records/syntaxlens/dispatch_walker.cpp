#include "binding/by_name.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/records/syntaxlens/walker.hpp"
#include "pysource/text/guards.hpp"

// ---- what all walkers have in common

void LineWalker::RunWalk(CStmtSpan* logical, const std::function<void()>& visit) {
  if (_fLogical) py::Raise(PyExc_ValueError, "Only one logical may be walked at a time");
  absl::Cleanup end = [this] {
    _fLogical = {};
    _fVisitCount = _fRecurseCount = 0;
    text_size_ = 0;
  };
  _fLogical = py::Ref<CStmtSpan>(logical);
  try {
    visit();
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_RuntimeError)) throw;
    py::Print(py::Format("RuntimeError raised in CNodeWalker.Walk: %R", error.raised));
  }
}

void LineWalker::Visiting::Refuse(const char* msg, const CNode& node) const {
  RaiseSyntaxError(msg, walker_._fLogical.native(), node.fContext);
}

static const char* AppenderOf(LineRecords CStmtSpan::*records) {
  return records == &CStmtSpan::fTypeEquivs ? "AppendTypeEquiv" : "AppendArgTypeEquiv";
}

void LineWalker::AddTo(LineRecords CStmtSpan::*records, PyObject* name, PyObject* info) {
  py::Object name_bytes = AsUtf8(name), info_bytes = AsUtf8(info);
  (_fLogical.For(AppenderOf(records)).*records).Append(std::move(name_bytes), std::move(info_bytes));
}

void LineWalker::AddTo(LineRecords CStmtSpan::*records, std::string_view name, std::string_view info) {
  if (!_fLogical) py::NoneHasNo(AppenderOf(records));
  CountText(kRecordOverhead + name.size() + info.size());
  ((*_fLogical).*records).Append(name, info);
}

// A line of many targets and one long value repeats that value in each record: what is written must be bounded, as
// the visits are.
void LineWalker::CountText(size_t size) {
  text_size_ += size;
  if (text_size_ > kMaxTextSize) RaiseSyntaxError("Maximum number of node visits exceeded", _fLogical.native(), {});
}

// ---- by a table

void CDispatchWalker::Init(py::Dict dispatch_dict) {
  TreesInUse::RefuseReset(!_fLogical);
  _fLogical = {};
  _fVisitCount = _fRecurseCount = 0;
  _fDispatchDict = py::Own<py::Dict>(py::Object::ShareUnlessNone(dispatch_dict));
}

void CDispatchWalker::Walk(CNode* node, CStmtSpan* logical, bool) {
  RunWalk(logical, [&] { _VisitNode(node); });
}

void CDispatchWalker::_VisitNode(CNode* node) {
  if (!node) py::NoneHasNo("fChildren");
  Visiting visiting(*this, *node);
  if (!Dispatch(*node)) return;
  for (size_t i = 0; i < node->fChildren.size(); ++i) {  // Python code may give the tree back meanwhile
    py::Ref<CNode> child = node->fChildren[i];
    _VisitNode(child.native());
  }
}

bool CDispatchWalker::Dispatch(CNode& node) {
  if (!_fDispatchDict) py::NoneHasNo("get");
  py::Object entry = py::Lookup(_fDispatchDict.get(), reinterpret_cast<PyObject*>(Py_TYPE(node.self())));
  if (entry.get() == Py_False) return false;
  return entry.IsNone() || py::IsTrue(py::Call(entry.get(), this, &node).get());
}
