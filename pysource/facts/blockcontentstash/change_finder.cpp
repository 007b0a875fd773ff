#include "pysource/facts/blockcontentstash/change_finder.hpp"

#include <absl/cleanup/cleanup.h>

#include "pysource/records/namefacts/scope.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

void CChangeFinder::Init(const Lines& logical_list) {
  CDestroyable::Init();
  _fLogicalList = logical_list;
  _Clear();
}

void CChangeFinder::_destroy_impl() {
  _fLogicalList = {};
  _Clear();
}

void CChangeFinder::_Clear() {
  _fCurrentClassChanges = _fCurrentFunctionChanges = _fCurrentContentsChanges = {};
  _fScopesSeen = {};
  _fEndIndexForScopesSeen = 0;
  _fNextChangeIndex = _fLastProcessedIndex = _fLastAddedScopeIndentLevel = -1;
}

void CChangeFinder::_PrepareForFind() {
  for (Names* changes : {&_fCurrentClassChanges, &_fCurrentFunctionChanges, &_fCurrentContentsChanges})
    *changes = Names::New();
  _fScopesSeen = decltype(_fScopesSeen)::New();
  _fEndIndexForScopesSeen = 0;
  _fNextChangeIndex = _fLastProcessedIndex = -1;
}

auto CChangeFinder::FindChanges(const Lines& added_list, const Lines& removed_list) -> std::tuple<Names, Names, Names> {
  if (_fCurrentContentsChanges) py::Raise(PyExc_ValueError, "FindChanges cannot be called recursively");
  _PrepareForFind();
  absl::Cleanup clear = [this] { _Clear(); };
  if (CountLines(added_list) == CountLines(_fLogicalList)) {
    _ProcessRemovedLogicals(removed_list);
    _FindChangesEntireListAdded();
  } else ProcessEdit(added_list, removed_list);
  return {_fCurrentContentsChanges, _fCurrentClassChanges, _fCurrentFunctionChanges};
}

void CChangeFinder::ProcessEdit(const Lines& added_list, const Lines& removed_list) {
  Indices to_check = _ProcessRemovedLogicals(removed_list);
  _ProcessAddedLogicals(added_list, to_check);
  if (!DefinitionsChanged()) return;
  _fNextChangeIndex = _fLogicalList.size();
  _UpdateScopesSeen(_fLogicalList.size());  // later definitions of the same names have other indices now
}

// ---- recording

static void Note(const CChangeFinder::Names& changes, const ScopeName& name) {
  if (!changes) py::NoneHasNo("add");
  changes.Add(name);
}

void CChangeFinder::NoteContents(const ScopeName& scope_name) { Note(_fCurrentContentsChanges, scope_name); }

void CChangeFinder::NoteDefinition(const CStmtSpan& header, const ScopeName& container, const ScopeName& leaf) {
  Note(header.IsOfType(kClassDef) ? _fCurrentClassChanges : _fCurrentFunctionChanges,
       JoinTwoScopeNames(container, leaf));
}

void CChangeFinder::_LogicalInScopeChanged(CStmtSpan& logical, const ScopeName& scope_name,
                                           const ScopeName& old_containing_scope, const ScopeName& old_leaf_scope) {
  NoteContents(scope_name);
  if (old_containing_scope) NoteContents(old_containing_scope);
  if (!IsScopeStartLogical(logical)) return;
  if (logical.fLocalScopeName) NoteDefinition(logical, scope_name, logical.fLocalScopeName);
  if (old_containing_scope && old_leaf_scope) NoteDefinition(logical, old_containing_scope, old_leaf_scope);
}

// ---- a list of new lines only

void CChangeFinder::_FindChangesEntireListAdded() {
  struct OpenScope {
    ScopeName name;
    int indent;
  };
  std::vector<OpenScope> open = {{ModuleScopeName(), -1}};
  NoteContents(open.back().name);
  for (Py_ssize_t i = 0; i < CountLines(_fLogicalList);) {
    Line line = OwnLineAt(i);
    if (IsCommentLine(*line) && line->fIndentLevel <= open.back().indent) {
      i = _ProcessDedentedComments(i);
      continue;
    }
    while (open.size() > 1 && line->fIndentLevel <= open.back().indent) open.pop_back();
    py::Assert(line->fIndentLevel > open.back().indent);
    ScopeName container = open.back().name, leaf;
    if (IsScopeStartLogical(*line))
      leaf = _GetLeafScopeWithIndex(*line, _UpdateScopesSeenWithStartScopeLogical(*line, container, true));
    _SetLogicalScopeNames(*line, i++, {container, leaf});
    if (!leaf) continue;
    NoteDefinition(*line, container, leaf);
    open.push_back({JoinTwoScopeNames(container, leaf), line->fIndentLevel});
    NoteContents(open.back().name);
  }
}

// ---- an edit

CChangeFinder::Indices CChangeFinder::_ProcessRemovedLogicals(const Lines& removed_list) {
  Indices to_check;
  Py_ssize_t previous = -1;
  for (Py_ssize_t i = 0; i < CountLines(removed_list); ++i) {
    Line removed = LineAt(removed_list, i);
    ScopeName container = removed->fScopeName;
    if (!container) continue;
    _LogicalInScopeChanged(*removed, container);
    Py_ssize_t index = IndexForLineno(_fLogicalList, removed->fFirstLine);
    if (std::exchange(previous, index) != index && index < _fLogicalList.size()) to_check.push_back(index);
  }
  return to_check;
}

void CChangeFinder::_ProcessAddedLogicals(const Lines& added_list, Indices& to_check) {
  _fLastProcessedIndex = -1;
  for (Py_ssize_t i = 0; i < CountLines(added_list); ++i) {
    to_check.push_back(FindIndexOfLogical(_fLogicalList, LineAt(added_list, i).get()));
    py::Assert(to_check.back() >= 0);
  }
  std::ranges::sort(to_check);

  Py_ssize_t settled_before = 0, run_start = 0;
  for (size_t j = 0; j < to_check.size(); ++j) {
    const Py_ssize_t i = to_check[j];
    Line line = OwnLineAt(i);
    if (i < settled_before) continue;
    _fNextChangeIndex = j + 1 < to_check.size() ? to_check[j + 1] : _fLogicalList.size();
    if (i == _fNextChangeIndex) continue;
    if (i != _fLastProcessedIndex + 1) run_start = i;
    if (i > 0 && IsCommentLine(*line) && line->fIndentLevel < OwnLineAt(i - 1)->fIndentLevel) {
      settled_before = _ProcessDedentedComments(i);
      _fLastProcessedIndex = settled_before - 1;
      auto next = std::lower_bound(to_check.begin() + j + 1, to_check.end(), settled_before);
      if (settled_before < _fLogicalList.size() && (next == to_check.end() || *next != settled_before))
        to_check.insert(next, settled_before);  // the line behind the comments
    } else {
      SettleLine(*line, i, run_start);
      _fLastProcessedIndex = i;
    }
  }
}

void CChangeFinder::_ProcessNonDedentedComment(CStmtSpan& logical, Py_ssize_t i) { SettleLine(logical, i, i); }

void CChangeFinder::SettleLine(CStmtSpan& logical, Py_ssize_t i, Py_ssize_t named_from) {
  RenumberAboveHeader(logical, i);
  ScopeName container = FindContainer(i, named_from), old_container = logical.fScopeName, old_leaf;
  py::Assert(bool(container));
  bool changed = !old_container || old_container != container;
  if (changed) logical.SetScopeName(container);
  if (IsScopeStartLogical(logical)) {
    ScopeName leaf = _GetLeafScopeWithIndex(logical, _FindScopeIndexForLogical(logical, i));
    old_leaf = logical.fLocalScopeName;
    py::Assert(bool(old_leaf));
    if (!leaf || leaf != old_leaf) {
      logical.SetLocalScopeName(leaf);
      changed = true;
    }
    if (_fLastAddedScopeIndentLevel == -1 || _fLastAddedScopeIndentLevel > logical.fIndentLevel)
      _fLastAddedScopeIndentLevel = logical.fIndentLevel;
    if (!LeafScopeNameHasIndex(old_leaf)) old_leaf = {};  // a new line, which has defined nothing yet
  }
  if (changed) _LogicalInScopeChanged(logical, container, old_container, old_leaf);
  // That a comment's name stays says nothing of the code behind it.
  if (changed || _fLastAddedScopeIndentLevel != -1 || IsCommentLine(logical)) _ScanForwardForChangedScopes(i + 1);
}

// Comments belong to the code that follows them, unless they are indented deeper than that.
Py_ssize_t CChangeFinder::_ProcessDedentedComments(Py_ssize_t first_comment_i) {
  py::Assert(IsCommentLine(*OwnLineAt(first_comment_i)));
  const Py_ssize_t count = _fLogicalList.size();
  Py_ssize_t anchor = first_comment_i + 1;
  while (anchor + 1 < count && IsCommentLine(*OwnLineAt(anchor))) ++anchor;

  absl::Cleanup restore = [this, before = std::exchange(_fNextChangeIndex, anchor + 1)] { _fNextChangeIndex = before; };
  const int anchor_indent = anchor < count ? OwnLineAt(anchor)->fIndentLevel : 0;
  const ScopeName anchor_scope = anchor < count ? _FindScopeNameContainingLogical(anchor) : ModuleScopeName();
  for (Py_ssize_t i = first_comment_i; i < anchor; ++i) {
    Line comment = OwnLineAt(i);
    _UpdateContainingScope(*comment, i,
                           comment->fIndentLevel > anchor_indent ? _FindScopeNameContainingLogical(i) : anchor_scope);
  }
  return anchor;
}

// The body of a renumbered definition is passed in the same loop, so that a thousand of them in a row nest nothing.
void CChangeFinder::_ScanForwardForChangedScopes(Py_ssize_t first_i) {
  py::Assert(_fNextChangeIndex != -1);
  for (Py_ssize_t i = first_i; i < _fNextChangeIndex; ++i) {
    Line line = OwnLineAt(i);
    const ScopeName old_container = line->fScopeName, old_leaf = line->fLocalScopeName;
    if (!old_container) return;
    RenumberAboveHeader(*line, i);
    const ScopeName container = FindContainer(i, first_i);
    py::Assert(bool(container));
    if (!container) return;
    if (container != old_container) {
      Rename(*line, i, container);
      _LogicalInScopeChanged(*line, old_container);
      _LogicalInScopeChanged(*line, container, old_container, old_leaf);
    } else if (!IsCommentLine(*line)) {
      if (_fLastAddedScopeIndentLevel == -1) return;
      if (line->fIndentLevel <= _fLastAddedScopeIndentLevel) {
        _fLastAddedScopeIndentLevel = -1;
        return;
      }
    }
  }
}
