// Groups the logical lines of a file into the bodies of its scopes, by indentation alone.
//
// A def or class line and its decorators belong to the body around them. Comments neither open nor close a scope: they
// wait for the next statement, and a scope that it ends takes them up to the last one that is indented within it.
#pragma once

#include "pysource/scanning/blockreader/file_analysis.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CBlockFacts;
class CSingleScopePrimaryScanner;

// A scope while its body is being collected, and until it is scanned.
class _CScopeStackItem final : public py::Instance {
 public:
  ScopeName scope_name;
  Logical scope_def;  // empty for the module
  Logicals decorator_logicals;
  Logicals body;
  bool is_async_def = false;

  // The whole-file scanner's.
  py::Ref<CSingleScopePrimaryScanner> scanner;
  py::ListOf<py::Ref<CBlockFacts>> child_method_list;
  Logical containing_class_def;

  // For whoever else walks scopes: the scanners only reset them.
  Py_ssize_t not_parsed_count = 0;
  Py_ssize_t scope_index = -1;

  PY_COLLECTED(py::Instance, scope_def, decorator_logicals, body, scanner, child_method_list, containing_class_def)

  _CScopeStackItem();
  void Clear();  // empties the lists in place, and destroys the scanner
};
using ScopeStackItem = py::Ref<_CScopeStackItem>;

// Items are used again, so nobody may keep one, or its body, that has been given back.
ScopeStackItem _NewStackItem();
void _DelStackItem(ScopeStackItem item);

class _CScopeBodyFinder : public CDestroyable {
 public:
  py::ListOf<ScopeStackItem> fCompletedScopeList;  // inner scopes before outer ones; the user takes them out
  py::ListOf<ScopeStackItem> scope_stack;          // the open scopes, outermost first

  PY_COLLECTED(CDestroyable, fCompletedScopeList, scope_stack, _fLogicalList, pending_comments_)

  // Begins with the scope that the line at scope_def_i defines, or with the module when there is no such line. With
  // top_scope_only the bodies nested in that one are skipped.
  void Init(Logicals logical_list, int32_t scope_def_i, bool top_scope_only);
  void _destroy_impl();

  virtual Logical ProcessNextLogical();  // the line that it took; empty once every scope is completed
  virtual void ProcessUntilEnd();
  virtual Logicals PopCompletedScopeBody();  // a copy of the last one's

  // These two answer the scope that is the innermost afterwards, if any.
  virtual ScopeStackItem _MaybeEndNestedScope(ScopeStackItem current, Logical logical);
  virtual ScopeStackItem _CompleteScope();
  virtual void _MaybeStartNestedScope(ScopeStackItem current, Logical logical);
  virtual ScopeStackItem _NewStackItemForScopeDef(ScopeStackItem parent, Logical logical, Py_ssize_t logical_i);
  virtual void _DiscardIgnoredComments();
  virtual Py_ssize_t _FindLastPendingCommentForIndent(Py_ssize_t split_level);  // that is deeper, or -1
  virtual Py_ssize_t _FindPriorScopeDefIndex(Py_ssize_t pos);

  template <class T>
  struct FromPython : CDestroyable::FromPython<T> {
    PY_OVERRIDES(Logical, ProcessNextLogical, (), ())
    PY_OVERRIDES(void, ProcessUntilEnd, (), ())
    PY_OVERRIDES(Logicals, PopCompletedScopeBody, (), ())
    PY_OVERRIDES(ScopeStackItem, _MaybeEndNestedScope, (ScopeStackItem current, Logical line), (current, line))
    PY_OVERRIDES(ScopeStackItem, _CompleteScope, (), ())
    PY_OVERRIDES(void, _MaybeStartNestedScope, (ScopeStackItem current, Logical line), (current, line))
    PY_OVERRIDES(ScopeStackItem, _NewStackItemForScopeDef, (ScopeStackItem parent, Logical line, Py_ssize_t i),
                 (parent, line, i))
    PY_OVERRIDES(void, _DiscardIgnoredComments, (), ())
    PY_OVERRIDES(Py_ssize_t, _FindLastPendingCommentForIndent, (Py_ssize_t split_level), (split_level))
    PY_OVERRIDES(Py_ssize_t, _FindPriorScopeDefIndex, (Py_ssize_t pos), (pos))
  };

 private:
  static constexpr int32_t kNoLevel = -1;

  Logicals _fLogicalList;
  Logicals pending_comments_;
  Py_ssize_t scan_pos_ = 0;
  bool ignore_sub_scopes_ = false;
  int32_t ignored_indent_ = kNoLevel;  // of the def or class whose body is being skipped

  bool Skipping() const { return ignored_indent_ != kNoLevel; }
  ScopeStackItem Innermost() const;
  void TakeComments(Py_ssize_t count, _CScopeStackItem* taker);  // without one they are dropped
};
