// Keeps the scope names of a file's logical lines right across edits, and tells which scopes an edit touched.
//
// Each line carries the name of the scope that holds it; a class or def line also that of the scope it defines, with an
// index that counts the definitions of that name in that scope. Both follow from the lines above. The finder looks at
// the lines of the edit, and below each for as long as names keep changing.
#pragma once

#include "pysource/facts/blockcontentstash/lines.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CChangeFinder final : public CDestroyable {
 public:
  using Names = py::SetOf<ScopeName>;
  using Indices = std::vector<Py_ssize_t>;

  Lines _fLogicalList;  // the owner's, who changes it before each find

  // These exist during a find only.
  Names _fCurrentClassChanges, _fCurrentFunctionChanges;  // whose definitions changed
  Names _fCurrentContentsChanges;
  py::DictOf<ScopeName, Py_ssize_t> _fScopesSeen;  // "A|0|.f" -> the index last given to such a scope
  Py_ssize_t _fEndIndexForScopesSeen = 0;          // the lines before it are in that table
  Py_ssize_t _fNextChangeIndex = 0;                // the next line of the edit, before which forward scans stop
  Py_ssize_t _fLastProcessedIndex = 0;
  Py_ssize_t _fLastAddedScopeIndentLevel = 0;  // lines deeper than this may lie in a new class or def; -1: none

  PY_COLLECTED(CDestroyable, _fLogicalList, _fCurrentClassChanges, _fCurrentFunctionChanges, _fCurrentContentsChanges,
               _fScopesSeen)

  void Init(const Lines& logical_list);
  void _destroy_impl();

  // The changes of contents, of classes and of functions. A removed line still has its names, and as its first line
  // that of what stands in its place now.
  std::tuple<Names, Names, Names> FindChanges(const Lines& added_list, const Lines& removed_list);

  // ---- the passes over an edit (change_finder.cpp)
  void _Clear();
  void _PrepareForFind();
  bool _DbgAssertScopeNamesCorrect() const { return true; }
  void _FindChangesEntireListAdded();
  Indices _ProcessRemovedLogicals(const Lines& removed_list);  // the lines to check
  void _ProcessAddedLogicals(const Lines& added_list, Indices& to_check);
  void _ProcessNonDedentedComment(CStmtSpan& logical, Py_ssize_t i);  // or any other line
  Py_ssize_t _ProcessDedentedComments(Py_ssize_t first_comment_i);    // the line at which to go on
  void _ScanForwardForChangedScopes(Py_ssize_t first_i);
  void _LogicalInScopeChanged(CStmtSpan& logical, const ScopeName& scope_name,
                              const ScopeName& old_containing_scope = {}, const ScopeName& old_leaf_scope = {});

  // ---- the names of single lines (line_names.cpp); `i` is the index of `logical`
  ScopeName _FindScopeNameContainingLogical(Py_ssize_t i);  // empty when a line above has no name yet
  bool _SetLogicalScopeNames(CStmtSpan& logical, Py_ssize_t i, const std::pair<ScopeName, ScopeName>& names);
  ScopeName _UpdateLogicalScopeName(CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name);
  void _UpdateContainingScope(CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name);
  Py_ssize_t _FindScopeIndexForLogical(CStmtSpan& logical, Py_ssize_t i);
  ScopeName _GetLeafScopeWithIndex(CStmtSpan& logical, Py_ssize_t scope_index) const;
  Py_ssize_t _UpdateScopesSeenWithStartScopeLogical(CStmtSpan& logical, const ScopeName& containing_scope,
                                                    bool no_index_in_existing_name);
  void _UpdateScopesSeen(Py_ssize_t end_i);
  void _PropagateScopeIndexChangeForward(const ScopeName& old_scope_name, const ScopeName& new_scope_name,
                                         Py_ssize_t start_i, Py_ssize_t end_i);

 private:
  Line OwnLineAt(Py_ssize_t i) const { return LineAt(_fLogicalList, i); }
  void AssertNaming(const CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name) const;
  void ProcessEdit(const Lines& added_list, const Lines& removed_list);
  void SettleLine(CStmtSpan& logical, Py_ssize_t i, Py_ssize_t named_from);
  bool DefinitionsChanged() const { return !_fCurrentClassChanges.empty() || !_fCurrentFunctionChanges.empty(); }
  void NoteContents(const ScopeName& scope_name);
  void NoteDefinition(const CStmtSpan& header, const ScopeName& container, const ScopeName& leaf);
  bool Rename(CStmtSpan& logical, Py_ssize_t i, const ScopeName& scope_name);
  void Renumber(CStmtSpan& header, Py_ssize_t i, Py_ssize_t end_i);
  void RenumberAboveHeader(const CStmtSpan& logical, Py_ssize_t i);
  ScopeName FindContainer(Py_ssize_t i, Py_ssize_t named_from);
};
