/*
 * Drives the walk over the tree of one logical line and holds the helpers that the visiting
 * methods share. Walk resets the context flags and _VisitNode picks a method by the node's kind.
 * Bindings are appended to the line as they are met, while names that are read gather in
 * loaded_names_ and follow at the end. Whether a name is read or bound depends on two flags, which
 * VisitInContext changes for one subtree and then puts back. Init must come before a walk that
 * needs texts, since it creates the converter.
 */
#include "pysource/records/syntaxlens/walker.hpp"

#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"
#include "pysource/text/guards.hpp"

// ---- a walk

void CNodeWalker::Init(PyObject* version_triple) {
  TreesInUse::RefuseReset(!_fToText);
  py::Object python3 = py::MakeTuple(py::ToPython(3), py::ToPython(0));
  // Tuples compare item by item, so (3, 8) passes and (2, 7) does not.
  _fPy3 = py::IsTrue(py::Object::Take(PyObject_RichCompare(version_triple, python3.get(), Py_GE)).get());
  _fToText = py::New<CNodeToTextConverter>(_fIncludeExprText, _fIncludeExprText, _fIncludeExprText);
}

void CNodeWalker::Walk(CNode* node, CStmtSpan* logical) {
  if (!node && !logical_) return;
  RunWalk(logical, [this, node] {
    // Runs on an exception as well, so that names read by a line that failed do not turn up among
    // those of the next.
    absl::Cleanup end = [this] { loaded_names_.Clear(); };
    is_loading_names_ = true;
    is_storing_in_sub_expr_ = false;
    is_async_ = node && TextIs(node->ChildText(0), "async");
    _VisitNode(node);
    // Once the walk has given up, the set of names read may be incomplete, so none of it is
    // appended.
    if (!too_large_) _ProcessNamesFound(node);
  });
}

void CNodeWalker::_VisitNode(CNode* visited) {
  if (!visited) py::NoneHasNo("fChildren");
  CNode& node = *visited;
  // Has to be a named local that outlives the switch: its destructor puts the depth back, and each
  // case returns only after its whole subtree has been visited.
  Visiting visiting(*this, node);
  if (!visiting) return;
  switch (node.kind) {
    case NodeKind::kNameLiteral:
      return VisitName(node, TokenText(node), false);
    case NodeKind::kAtomExpr:
      return _VisitAtomExpr(static_cast<CAtomExpr&>(node));
    case NodeKind::kPower:
      return _VisitPower(static_cast<CPower&>(node));
    case NodeKind::kExprStmt:
      return _VisitExprStmt(static_cast<CExprStmt&>(node));
    case NodeKind::kFuncdefStmt:
      return _VisitFuncdef(static_cast<CFuncdefStmt&>(node));
    case NodeKind::kReturnStmt:
      return _VisitReturn(static_cast<CReturnStmt&>(node).GetValue());
    case NodeKind::kImportNamesStmt:
      return _VisitImportNames(static_cast<CImportNamesStmt&>(node));
    case NodeKind::kFromImportStmt:
      return _VisitFromImport(static_cast<CFromImportStmt&>(node));
    case NodeKind::kForStmt:
      return _VisitForStmt(static_cast<CForStmt&>(node));
    case NodeKind::kWithItem:
      return _VisitWithItem(static_cast<CWithItem&>(node));
    case NodeKind::kClassdefStmt:
      return _VisitClassdef(static_cast<CClassdefStmt&>(node));
    case NodeKind::kLambdaExpr:
      return _VisitLambdaExpr(static_cast<CLambdaExpr&>(node));
    case NodeKind::kGlobalStmt:
      return _VisitGlobalStmt(static_cast<CGlobalStmt&>(node));
    case NodeKind::kNonlocalStmt:
      return _VisitNonlocalStmt(static_cast<CNonlocalStmt&>(node));
    case NodeKind::kCompForNode:
      return _VisitCompForNode(static_cast<CCompForNode&>(node));
    case NodeKind::kSingleDecorator:
      return _VisitSingleDecorator(static_cast<CSingleDecorator&>(node));
    case NodeKind::kDottedName:
      return _VisitDottedName(static_cast<CDottedName&>(node));
    case NodeKind::kExceptClause:
      return _VisitExceptClause(static_cast<CExceptClause&>(node));
    case NodeKind::kYieldExpr: {
      auto& yield = static_cast<CYieldExpr&>(node);
      return _VisitYield(yield.GetValue(), yield.IsYieldFrom());
    }
    case NodeKind::kSingleUsedArgumentNode:
      // A plain argument is just its children. One that assigns a name, as in f(n := 1), falls
      // through and is bound like a named expression.
      if (!static_cast<CSingleUsedArgumentNode&>(node).GetNameAssigned()) return _VisitChildren(node);
      [[fallthrough]];
    case NodeKind::kNamedExpr:
      return _VisitNamedExpr(&node);
    case NodeKind::kMatchStmt:
      return _VisitMatchStmt(static_cast<CMatchStmt&>(node));
    case NodeKind::kCaseStmt:
      return _VisitCaseStmt(static_cast<CCaseStmt&>(node));
    case NodeKind::kTypeParameter:
      return _VisitTypeParameter(static_cast<CTypeParameter&>(node));
    case NodeKind::kTypeAliasStmt:
      return _VisitTypeAliasStmt(static_cast<CTypeAliasStmt&>(node));
    // Kinds without a rule of their own are passed through, so that names deeper down are still
    // reached.
    default:
      return _VisitChildren(node);
  }
}

void CNodeWalker::_VisitChildren(CNode& node) {
  // The size is read anew at each step, and no iterator is held while a visit may run Python code.
  for (size_t i = 0; i < node.fChildren.size(); ++i) {
    py::Ref<CNode> child = node.fChildren[i];  // Python code that overrides its methods may give the tree back
    _VisitNode(child.native());
  }
}

void CNodeWalker::_RaiseIfNotInstance(CNode* node, PyObject* cls) {
  PyObject* object = node ? node->self() : Py_None;
  if (!py::IsInstance(object, cls)) py::Raise(PyExc_ValueError, "Node is not a %R: %R", cls, object);
}

void CNodeWalker::VisitInContext(CNode* node, bool load, bool within_sub_expr) {
  // The captures take the old values of the flags, under the same names as the parameters that
  // hold the new ones. As a cleanup this also runs on an exception, so an error below cannot leave
  // the wrong context behind.
  absl::Cleanup restore = [this, load = is_loading_names_, within_sub_expr = is_storing_in_sub_expr_] {
    is_loading_names_ = load;
    is_storing_in_sub_expr_ = within_sub_expr;
  };
  is_loading_names_ = load;
  is_storing_in_sub_expr_ = within_sub_expr;
  _VisitNode(node);
}

// Leaves the sub-expression flag as it is, because VisitName does not look at it while loading.
void CNodeWalker::_VisitLoadContextNode(CNode* node) { VisitInContext(node, true, is_storing_in_sub_expr_); }

void CNodeWalker::_VisitStoreContextNode(CNode* node, bool within_sub_expr) {
  VisitInContext(node, false, within_sub_expr);
}

// ---- records

void CNodeWalker::_AddTypeEquiv(PyObject* name, PyObject* equiv) { AddTo(&CStmtSpan::fTypeEquivs, name, equiv); }
void CNodeWalker::_AddArgInfoBytes(PyObject* name, PyObject* ibytes) {
  AddTo(&CStmtSpan::fArgTypeEquivs, name, ibytes);
}
void CNodeWalker::_AddNameDefined(PyObject* name) { _AddTypeEquiv(name, kSetPrefix.get()); }
void CNodeWalker::_AddArgNameDefined(PyObject* name) { _AddArgInfoBytes(name, kSetPrefix.get()); }

void CNodeWalker::_AddNodeInfoStr(CNode* name_node, PyObject* istr) {
  py::Object info = AsUtf8(istr);
  Draft name;
  // Info that is None or empty adds nothing, nor does a name node that has no text.
  if (!info.IsNone() && py::Length(info.get()) && Write(*name, name_node)) AddRecord(*name, info);
}

// In a group, ValueError is recorded as an instance of "ExceptionGroup[ValueError]".
void CNodeWalker::AddInstanceRecords(Utf8Part name, CNode* type, bool in_group) {
  auto add = [&](CNode* cls) {
    Draft cls_name;
    const bool has_name = Write(*cls_name, cls, {.dotted_name_only = true});
    if (has_name) AddRecord(name, GetInstanceNameForClass(in_group ? "ExceptionGroup[" + *cls_name + "]" : *cls_name));
    return has_name;
  };
  // A type with a dotted name of its own is done. Otherwise "(A, B)" is expanded and the name gets
  // one record for A and one for B; members without such a name are skipped.
  if (add(type)) return;
  if (std::optional<NodeList> classes = ExpandSeqLiteral(type))
    for (const py::Ref<CNode>& cls : *classes) add(cls.native());
}

// ---- texts

CNodeToTextConverter& CNodeWalker::ToText() const {
  if (!_fToText) py::NoneHasNo("TextForNode");
  return *_fToText;
}

bool CNodeWalker::Write(std::string& out, CNode* node, TextOptions options) {
  size_t begin = out.size();
  bool written = ToText().WriteNode(out, node, options);
  // The text may have been started by an earlier call, so only what was added here is counted,
  // whether or not the node could be written.
  CountText(out.size() - begin);
  return written;
}

bool CNodeWalker::WriteTrailers(std::string& out, const NodeSpan& trailers, TextOptions options) {
  size_t begin = out.size();
  bool written = ToText().WriteTrailers(out, trailers, options);
  CountText(out.size() - begin);
  return written;
}

py::Object CNodeWalker::MakeText(CNode* node, TextOptions options) {
  Draft text;
  // A null object means that there is no text, which is not the same as a text that is empty.
  return Write(*text, node, options) ? py::MakeBytes(*text) : py::Object();
}

BytesArgument ChainText::First(Py_ssize_t count) {
  // written_ is the number of trailers already in the text, negative before the atom is there.
  // After First(1), First(3) adds only trailers 1 and 2.
  if (written_ < 0) {
    exists_ = walker_.Write(*text_, atom_, {.discard_simple_parens = !trailers_.size()});
    atom_size_ = text_->size();
    written_ = 0;
  }
  if (exists_ && count > written_)
    exists_ = walker_.WriteTrailers(*text_, trailers_.From(written_).First(count - written_));
  // A count below an earlier one gets the longer text that is already there, so callers must ask
  // in growing order. The result is a view of that text: use it before the next call adds to it.
  written_ = std::max(written_, count);
  return exists_ ? BytesArgument(*text_) : BytesArgument();
}

// ---- names that are read

void TextSet::Add(std::string_view text) {
  // Keeps at least half of the slots free. With 32 slots the 17th text needs 34, so the table
  // doubles to 64 and the texts are entered again, by number.
  if (2 * (ends_.size() + 1) > slots_.size()) {
    slots_.assign(std::max<size_t>(32, 2 * slots_.size()), 0);
    for (size_t i = 0; i < ends_.size(); ++i) *FindSlot((*this)[i]) = uint32_t(i + 1);
  }
  uint32_t* slot = FindSlot(text);
  if (*slot) return;
  // Texts lie end to end: "a" and "b.c" make "ab.c" with ends 1 and 4. The slot gets the new
  // count, because numbers start at 1 and 0 marks a free slot.
  all_ += text;
  ends_.push_back(all_.size());
  *slot = uint32_t(ends_.size());
}

uint32_t* TextSet::FindSlot(std::string_view text) {
  // The mask works only because the table's size is a power of two, 32 doubled. The probe that
  // follows ends at the text or at a free slot, and Add sees to it that there is one.
  size_t mask = slots_.size() - 1, i = std::hash<std::string_view>()(text) & mask;
  while (slots_[i] && (*this)[slots_[i] - 1] != text) i = (i + 1) & mask;
  return &slots_[i];
}

void TextSet::Clear() {
  if (ends_.empty()) return;
  // After an unusually large line the buffers are given up; otherwise they are kept for the next
  // line.
  if (ends_.size() > 1000) *this = {};
  all_.clear();
  ends_.clear();
  std::fill(slots_.begin(), slots_.end(), 0);
}

TextSet py::Convert<TextSet>::From(PyObject* o, const char* name) {
  TextSet texts;
  // Iterating over a dict gives its keys in insertion order, which becomes the order of the set.
  // The values are ignored.
  for (const py::Object& text : py::Each(py::Convert<py::Dict>::From(o, name))) texts.Add(py::ViewStr(text.get()));
  return texts;
}

PyObject* py::Convert<TextSet>::To(const TextSet& texts) {
  py::Object dict = py::MakeDict();
  for (size_t i = 0; i < texts.size(); ++i) py::SetItem(dict.get(), py::MakeStr(texts[i]).get(), py::Name<"">());
  return dict.release();
}
