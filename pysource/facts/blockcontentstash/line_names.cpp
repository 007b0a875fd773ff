// The scope names of single lines: which scope holds a line, and which index a definition has.
#include "pysource/facts/blockcontentstash/blockcontentstash.hpp"
#include "pysource/facts/blockcontentstash/change_finder.hpp"
#include "pysource/records/namefacts/scope.hpp"

ScopeName GetFullNameForScopeDef(const CStmtSpan* logical) {
  if (!logical) return ModuleScopeName();
  py::Assert(IsScopeStartLogical(*logical) && logical->fScopeName && logical->fLocalScopeName);
  if (!logical->fLocalScopeName) return logical->fScopeName;
  return JoinTwoScopeNames(logical->fScopeName, logical->fLocalScopeName);
}

// ---- the scope that holds a line

ScopeName CChangeFinder::_FindScopeNameContainingLogical(Py_ssize_t i) { return FindContainer(i, i); }

// The lines from named_from on are known to have their right names: one at the same indentation has the answer.
ScopeName CChangeFinder::FindContainer(Py_ssize_t i, Py_ssize_t named_from) {
  py::Assert(i < _fNextChangeIndex);
  if (i == 0) return ModuleScopeName();
  const Line line = OwnLineAt(i);
  const bool is_comment = IsCommentLine(*line);
  if (line->fIndentLevel == 0 && !is_comment) return ModuleScopeName();
  while (--i >= 0) {
    const Line above = OwnLineAt(i);
    if (IsCommentLine(*above)) continue;
    if (!above->fScopeName) return {};
    if (above->fIndentLevel < line->fIndentLevel)
      return IsScopeStartLogical(*above) ? GetFullNameForScopeDef(*above) : above->fScopeName;
    if (is_comment || (above->fIndentLevel == line->fIndentLevel && i >= named_from)) return above->fScopeName;
  }
  return ModuleScopeName();
}

// ---- setting names

void CChangeFinder::AssertNaming(const CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name) const {
  if (py::gAssertions) py::Assert(scope_name && OwnLineAt(i).native() == &logical);
}

bool CChangeFinder::_SetLogicalScopeNames(CStmtSpan& logical, Py_ssize_t i,
                                          const std::pair<ScopeName, ScopeName>& names) {
  const auto& [container, leaf] = names;
  AssertNaming(logical, i, container);
  const bool moved = !logical.fScopeName || logical.fScopeName != container;
  if (moved) logical.SetScopeName(container);
  if (!IsScopeStartLogical(logical) || (logical.fLocalScopeName && logical.fLocalScopeName == leaf)) return moved;
  logical.SetLocalScopeName(leaf);
  _LogicalInScopeChanged(logical, container);
  return true;
}

// Whether the line defines a scope, and that has got another index.
bool CChangeFinder::Rename(CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name) {
  AssertNaming(logical, i, scope_name);
  logical.SetScopeName(scope_name);
  if (!IsScopeStartLogical(logical)) return false;
  ScopeName leaf = _GetLeafScopeWithIndex(logical, _FindScopeIndexForLogical(logical, i));
  if (leaf == logical.fLocalScopeName) return false;
  logical.SetLocalScopeName(leaf);
  return true;
}

ScopeName CChangeFinder::_UpdateLogicalScopeName(CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name) {
  if (Rename(logical, i, scope_name)) _ScanForwardForChangedScopes(i + 1);
  return scope_name;
}

void CChangeFinder::_UpdateContainingScope(CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name) {
  AssertNaming(logical, i, scope_name);
  py::Assert(_fLastProcessedIndex < i);
  const ScopeName old = logical.fScopeName;
  if (old && old == scope_name) return;
  logical.SetScopeName(scope_name);
  _LogicalInScopeChanged(logical, scope_name, old);
}

// ---- indices

static const ScopeName& LocalName(const CStmtSpan& header) {
  if (!header.fLocalScopeName) py::RaiseExpected("str", Py_None);
  return header.fLocalScopeName;
}

static std::string_view PlainName(const CStmtSpan& header) { return CutSuffixes(LocalName(header)).plain; }

static Py_ssize_t IndexOfDefinition(const CStmtSpan& header) {  // -1 while it has none
  return LeafScopeNameHasIndex(LocalName(header)) ? SplitSuffixes(header.fLocalScopeName).index : -1;
}

static Py_ssize_t NextIndex(const py::DictOf<ScopeName, Py_ssize_t>& seen, const ScopeName& key) {
  if (!seen) py::NoneHasNo("get");
  return Py_ssize_t(size_t(seen.Get(key).value_or(-1)) + 1);
}

ScopeName CChangeFinder::_GetLeafScopeWithIndex(CStmtSpan& logical, Py_ssize_t scope_index) const {
  if (scope_index < 0 || !logical.fLocalScopeName) return {};
  if (IndexOfDefinition(logical) == scope_index) return logical.fLocalScopeName;
  return AppendScopeSuffixes(PlainName(logical), scope_index);
}

Py_ssize_t CChangeFinder::_UpdateScopesSeenWithStartScopeLogical(CStmtSpan& logical, const ScopeName& containing_scope,
                                                                 bool no_index_in_existing_name) {
  ScopeName key =
      JoinTwoScopeNames(containing_scope, no_index_in_existing_name ? LocalName(logical).view() : PlainName(logical));
  Py_ssize_t index = NextIndex(_fScopesSeen, key);
  _fScopesSeen.Set(key, index);
  return index;
}

Py_ssize_t CChangeFinder::_FindScopeIndexForLogical(CStmtSpan& logical, Py_ssize_t i) {
  py::Assert(_fEndIndexForScopesSeen <= i);
  if (_fEndIndexForScopesSeen < i) _UpdateScopesSeen(i);
  py::Assert(_fEndIndexForScopesSeen == i);
  return NextIndex(_fScopesSeen, JoinTwoScopeNames(logical.fScopeName, PlainName(logical)));
}

// Another part of the edit may have changed the index of the scope around a header. That must be known before the
// header is placed: counting up to it renames only the lines above.
void CChangeFinder::RenumberAboveHeader(const CStmtSpan& logical, Py_ssize_t i) {
  if (IsScopeStartLogical(logical) && DefinitionsChanged() && _fEndIndexForScopesSeen < i) _UpdateScopesSeen(i);
}

void CChangeFinder::_UpdateScopesSeen(Py_ssize_t end_i) {
  if (end_i == 0) return;
  end_i = std::min(end_i, CountLines(_fLogicalList));
  py::Assert(_fEndIndexForScopesSeen < end_i);
  if (_fEndIndexForScopesSeen >= end_i) return;
  for (Py_ssize_t i = _fEndIndexForScopesSeen; i < end_i; ++i)
    if (Line line = OwnLineAt(i); IsScopeStartLogical(*line)) Renumber(*line, i, end_i);
  _fEndIndexForScopesSeen = end_i;
}

// Enters a definition into the table. If that gives it another index, its body follows, up to end_i.
void CChangeFinder::Renumber(CStmtSpan& header, Py_ssize_t i, Py_ssize_t end_i) {
  const ScopeName container = header.fScopeName, old_leaf = LocalName(header);
  const Py_ssize_t old_index = IndexOfDefinition(header);
  const Py_ssize_t index = _UpdateScopesSeenWithStartScopeLogical(header, container, false);
  if (index == old_index) return;
  const ScopeName leaf = AppendScopeSuffixes(PlainName(header), index);
  _SetLogicalScopeNames(header, i, {container, leaf});
  py::Assert(old_index != -1);
  if (old_index == -1) return;
  NoteDefinition(header, container, old_leaf);
  _PropagateScopeIndexChangeForward(JoinTwoScopeNames(container, old_leaf), JoinTwoScopeNames(container, leaf), i + 1,
                                    end_i);
}

void CChangeFinder::_PropagateScopeIndexChangeForward(const ScopeName& old_scope_name, const ScopeName& new_scope_name,
                                                      Py_ssize_t start_i, Py_ssize_t end_i) {
  ScopeName last_old = old_scope_name, last_new = new_scope_name;  // the lines of a scope share one str
  for (Py_ssize_t i = start_i; i < end_i; ++i) {
    const Line line = OwnLineAt(i);
    const ScopeName old = line->fScopeName;
    py::Assert(bool(old));
    if (!old) py::NoneHasNo("startswith");
    if (!old.starts_with(old_scope_name.view())) {
      if (IsCommentLine(*line)) continue;  // one at the margin may stand in the middle of a body
      return;
    }
    if (old != last_old) {
      last_new = ScopeName(std::string(new_scope_name.view()).append(old.view().substr(old_scope_name.size())));
      last_old = old;
    }
    line->SetScopeName(last_new);
    _LogicalInScopeChanged(*line, last_new, old, line->fLocalScopeName);
  }
}
