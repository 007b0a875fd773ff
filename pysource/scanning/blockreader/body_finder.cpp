#include "pysource/scanning/blockreader/body_finder.hpp"

#include "pysource/facts/blockcontentstash/blockcontentstash.hpp"
#include "pysource/scanning/blockreader/scope_logicals.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"

namespace {

py::Variable _gStackItemFreeList;

void EraseFirst(const py::Handle& list, Py_ssize_t count = PY_SSIZE_T_MAX) {
  if (list && PyList_GET_SIZE(list.get())) py::Check(PyList_SetSlice(list.get(), 0, count, nullptr));
}

ScopeStackItem PopLast(const py::ListOf<ScopeStackItem>& items) {
  const Py_ssize_t last = items.size() - 1;
  ScopeStackItem item = items[last];
  py::Check(PyList_SetSlice(items.get(), last, last + 1, nullptr));
  return item;
}

py::ListOf<ScopeStackItem> FreeItems() {
  if (!_gStackItemFreeList) _gStackItemFreeList = py::MakeList();
  return py::ListOf<ScopeStackItem>(_gStackItemFreeList.value);
}

}  // namespace

// ---- stack items

_CScopeStackItem::_CScopeStackItem()
    : scope_name(ModuleScopeName()),
      decorator_logicals(Logicals::New()),
      body(Logicals::New()),
      child_method_list(py::ListOf<Facts>::New()) {}

void _CScopeStackItem::Clear() {
  scope_name = ModuleScopeName();
  scope_def = containing_class_def = {};
  is_async_def = false;
  not_parsed_count = 0;
  scope_index = -1;
  EraseFirst(body);
  EraseFirst(decorator_logicals);
  if (py::Ref<CSingleScopePrimaryScanner> ending = scanner) ending->destroy();
  scanner = {};
  EraseFirst(child_method_list);
}

ScopeStackItem _NewStackItem() {
  py::ListOf<ScopeStackItem> free = FreeItems();
  return free.empty() ? py::New<_CScopeStackItem>() : PopLast(free);
}

void _DelStackItem(ScopeStackItem item) {
  item.For("Clear").Clear();
  FreeItems().Append(std::move(item));
}

// ---- the finder

void _CScopeBodyFinder::Init(Logicals logical_list, int32_t scope_def_i, bool top_scope_only) {
  CDestroyable::Init();
  Logical scope_def;
  if (scope_def_i >= 0 && scope_def_i < py::Length(logical_list.get())) {
    scope_def = logical_list[scope_def_i];
    if (!IsScopeStartLogical(scope_def.For("fType")))
      py::Raise(PyExc_ValueError, "Logical at [%d] does not start scope: %R", scope_def_i, scope_def.get());
  } else {
    scope_def_i = -1;
  }
  _fLogicalList = std::move(logical_list);
  scan_pos_ = scope_def_i + 1;
  scope_stack = py::ListOf<ScopeStackItem>::New();
  fCompletedScopeList = py::ListOf<ScopeStackItem>::New();
  pending_comments_ = Logicals::New();
  ignore_sub_scopes_ = top_scope_only;
  ignored_indent_ = kNoLevel;
  scope_stack.Append(_NewStackItemForScopeDef({}, scope_def, scope_def_i));
}

void _CScopeBodyFinder::_destroy_impl() {
  for (ScopeStackItem item : std::exchange(scope_stack, py::ListOf<ScopeStackItem>::New())) _DelStackItem(item);
}

Logical _CScopeBodyFinder::ProcessNextLogical() {
  if (scan_pos_ >= py::Length(_fLogicalList.get())) {
    _DiscardIgnoredComments();
    while (!scope_stack.empty()) _CompleteScope();
  }
  if (scope_stack.empty()) return {};

  Logical logical = _fLogicalList[scan_pos_++];
  if (IsCommentLogical(&logical.For("fType"))) {
    pending_comments_.Append(logical);
    return logical;
  }
  ScopeStackItem current = _MaybeEndNestedScope(Innermost(), logical);
  if (!current) return {};
  TakeComments(pending_comments_.size(), Skipping() ? nullptr : current.native());
  if (!Skipping()) current->body.Append(logical);
  _MaybeStartNestedScope(std::move(current), logical);
  return logical;
}

void _CScopeBodyFinder::ProcessUntilEnd() {
  while (ProcessNextLogical()) continue;
}

Logicals _CScopeBodyFinder::PopCompletedScopeBody() {
  if (fCompletedScopeList.empty()) return {};
  ScopeStackItem item = PopLast(fCompletedScopeList);
  Logicals body = Logicals::Of(item.For("body").body);
  _DelStackItem(std::move(item));
  return body;
}

ScopeStackItem _CScopeBodyFinder::_MaybeEndNestedScope(ScopeStackItem current, Logical logical) {
  const int32_t level = logical.For("fIndentLevel").fIndentLevel;
  if (Skipping()) {
    if (level > ignored_indent_) return current;
    _DiscardIgnoredComments();
    ignored_indent_ = kNoLevel;
  }
  while (current.For("scope_def").scope_def && level <= current->scope_def->fIndentLevel)
    if (!(current = _CompleteScope())) break;
  return current;
}

ScopeStackItem _CScopeBodyFinder::_CompleteScope() {
  ScopeStackItem item = PopLast(scope_stack);
  const Logical scope_def = item.For("scope_def").scope_def;
  if (Py_ssize_t pending = pending_comments_.size())
    TakeComments(scope_def ? _FindLastPendingCommentForIndent(scope_def->fIndentLevel) + 1 : pending, item.native());
  fCompletedScopeList.Append(std::move(item));
  return Innermost();
}

void _CScopeBodyFinder::_MaybeStartNestedScope(ScopeStackItem current, Logical logical) {
  if (!IsScopeStartLogical(logical.For("fType"))) return;
  if (!ignore_sub_scopes_) scope_stack.Append(_NewStackItemForScopeDef(std::move(current), logical, scan_pos_ - 1));
  else if (!Skipping()) ignored_indent_ = logical->fIndentLevel;
}

ScopeStackItem _CScopeBodyFinder::_NewStackItemForScopeDef(ScopeStackItem, Logical logical, Py_ssize_t logical_i) {
  ScopeStackItem item = _NewStackItem();
  if (!logical) return item;
  item->scope_name = GetFullNameForScopeDef(*logical);
  item->is_async_def = IsAsyncDef(logical.native());
  item->decorator_logicals = FindDecoratorLogicals(logical_i, _fLogicalList);
  item->scope_def = std::move(logical);
  return item;
}

void _CScopeBodyFinder::_DiscardIgnoredComments() {
  if (Skipping() && !pending_comments_.empty())
    TakeComments(_FindLastPendingCommentForIndent(ignored_indent_) + 1, nullptr);
}

Py_ssize_t _CScopeBodyFinder::_FindLastPendingCommentForIndent(Py_ssize_t split_level) {
  Py_ssize_t i = pending_comments_.size() - 1;
  while (i >= 0 && pending_comments_[i]->fIndentLevel <= split_level) --i;
  return i;
}

Py_ssize_t _CScopeBodyFinder::_FindPriorScopeDefIndex(Py_ssize_t pos) {
  if (pos <= 0 || pos >= _fLogicalList.size() || !_fLogicalList[pos].For("fIndentLevel").fIndentLevel) return -1;
  do --pos;
  while (pos >= 0 && !IsScopeStartLogical(_fLogicalList[pos].For("fType")));
  return pos;
}

ScopeStackItem _CScopeBodyFinder::Innermost() const {
  return scope_stack.empty() ? ScopeStackItem() : scope_stack[scope_stack.size() - 1];
}

void _CScopeBodyFinder::TakeComments(Py_ssize_t count, _CScopeStackItem* taker) {
  for (Py_ssize_t i = 0; taker && i < count; ++i) taker->body.Append(pending_comments_[i]);
  EraseFirst(pending_comments_, count);
}
