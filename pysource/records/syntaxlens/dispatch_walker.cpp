#include "binding/by_name.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/records/syntaxlens/walker.hpp"
#include "pysource/text/guards.hpp"

// ---- what all walkers have in common

void LineWalker::RunWalk(CStmtSpan* logical, const std::function<void()>& visit) {
  if (logical_) py::Raise(PyExc_ValueError, "Only one logical may be walked at a time");
  absl::Cleanup end = [this] {
    logical_ = {};
    visit_count_ = recursion_depth_ = 0;
    text_size_ = 0;
    too_large_.reset();
  };
  logical_ = py::Ref<CStmtSpan>(logical);
  try {
    visit();
    if (too_large_) throw *too_large_;
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_RuntimeError)) throw;
    py::Print(py::Format("RuntimeError raised in CNodeWalker.Walk: %R", error.raised));
  }
}

// No more nodes are visited, but the visits under way still write their records.
void LineWalker::GiveUp(const char* msg, const CNode& node) {
  if (too_large_) return;
  try {
    RaiseSyntaxError(msg, logical_.native(), node.fContext);
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_SyntaxError)) throw;
    too_large_.emplace(error);
  }
  visit_count_ = max_visits_;
}

static const char* AppenderOf(LineRecords CStmtSpan::*records) {
  return records == &CStmtSpan::fTypeEquivs ? "AppendTypeEquiv" : "AppendArgTypeEquiv";
}

void LineWalker::AddTo(LineRecords CStmtSpan::*records, PyObject* name, PyObject* info) {
  py::Object name_bytes = AsUtf8(name), info_bytes = AsUtf8(info);
  (logical_.For(AppenderOf(records)).*records).Append(std::move(name_bytes), std::move(info_bytes));
}

void LineWalker::AddTo(LineRecords CStmtSpan::*records, std::string_view name, std::string_view info) {
  if (!logical_) py::NoneHasNo(AppenderOf(records));
  CountText(kRecordOverhead + name.size() + info.size());
  ((*logical_).*records).Append(name, info);
}

// A line of many targets and one long value repeats that value in each record: what is written must be bounded, as
// the visits are.
void LineWalker::CountText(size_t size) {
  text_size_ += size;
  if (text_size_ > kMaxTextSize) RaiseSyntaxError("Maximum number of node visits exceeded", logical_.native(), {});
}

// ---- by a table

void CDispatchWalker::Init(py::Dict dispatch_dict) {
  TreesInUse::RefuseReset(!logical_);
  logical_ = {};
  visit_count_ = recursion_depth_ = 0;
  dispatch_dict_ = py::Own<py::Dict>(py::Object::ShareUnlessNone(dispatch_dict));
}

void CDispatchWalker::Walk(CNode* node, CStmtSpan* logical, bool) {
  RunWalk(logical, [&] { _VisitNode(node); });
}

void CDispatchWalker::_VisitNode(CNode* node) {
  if (!node) py::NoneHasNo("fChildren");
  Visiting visiting(*this, *node);
  if (!visiting || !Dispatch(*node)) return;
  for (size_t i = 0; i < node->fChildren.size(); ++i) {  // Python code may give the tree back meanwhile
    py::Ref<CNode> child = node->fChildren[i];
    _VisitNode(child.native());
  }
}

bool CDispatchWalker::Dispatch(CNode& node) {
  if (!dispatch_dict_) py::NoneHasNo("get");
  py::Object entry = py::Lookup(dispatch_dict_.get(), reinterpret_cast<PyObject*>(Py_TYPE(node.self())));
  if (entry.get() == Py_False) return false;
  return entry.IsNone() || py::IsTrue(py::Call(entry.get(), this, &node).get());
}
