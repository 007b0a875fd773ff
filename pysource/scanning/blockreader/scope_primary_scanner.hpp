// The primary scan of one module, class or function: what its own lines define, without the bodies nested in it.
#pragma once

#include <absl/functional/function_ref.h>

#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/scanning/blockreader/name_table.hpp"
#include "pysource/scanning/blockreader/scanner.hpp"
#include "pysource/scanning/blockreader/simple_conditional.hpp"

class _CScopeStackItem;

extern py::Variable _kNoValueLogical;  // stands for a line that has not been looked up yet

class CSingleScopePrimaryScanner final : public _CScannerBase {
 public:
  Logical fScopeDef;            // the def or class line; empty for a module, and when the scope wasn't found
  Logical fContainingClassDef;  // of a method
  bool fFileDoesntExist = false;
  bool _fNotFound = false;
  Facts fInfo;  // the result, once the scan has finished
  SimpleConditional _fInSimpleConditional;

  PY_COLLECTED(_CScannerBase, fScopeDef, fContainingClassDef, fInfo, per_file_info_, analysis_, body_,
               decorator_logicals_)

  // On its own. It keeps the set, if there is one, up to date.
  void Init(py::Ref<CScope> scope, py::SetOf<ScopeName> incomplete_scope_set, py::Ref<CLogger> log);
  // As one of a file's scanners.
  void Init(py::Ref<CScope> scope, py::Ref<_CPerFileInfo> per_file_info, py::Ref<CLogger> log);
  // What it isn't told by these two, it looks up.
  void UseAnalysis(FileAnalysis analysis);
  void UseLogicalsOf(const _CScopeStackItem& item);
  void _destroy_impl();

  ScanState Scan(double end_time) override;
  AddResult SaveToInfoCache(bool can_write = false);  // kAddDiscarded unless the scan has finished

  // The steps of Scan follow. Those that take end_time answer whether it has been reached.

  // ---- finding the scope's lines (scope_lookup.cpp)
  bool GetAnalysis(double end_time);
  bool GetScopeDef(double end_time);
  bool _GetBody(double end_time);
  void _CB_LogicalCacheModified(FileLogicalCache logical_cache, PyObject* delta);
  Logicals _FindDecoratorLogicals();
  Logicals _GetBodyOfNamedScope(py::Ref<CScope> scope);
  Logical _GetFirstLogicalFromBodyOfLogical(CStmtSpan& logical);

  // ---- the def or class line (scope_definition.cpp)
  void ScanDefiningScopeDef();
  InfoBytes _GetScopeDefInfoBytes();
  bool HasReceiver(const CStmtSpan& def);  // the scope's own def, or one in its body, is a method and not static
  struct CommentRecord {
    std::string name, record;
  };
  CommentRecord _RewriteCommentInfo(const CStmtSpan& logical, std::string_view name, std::string_view record);
  static std::string _RewriteCommentInfoForMethod(std::string_view name, std::string_view record);  // the next ":aN"

  // ---- the body (scope_body.cpp)
  bool ScanBodyLogicals(double end_time);
  void _TryAnalyzeSingleLogical(CStmtSpan& logical);
  void _UpdateSimpleConditional(const CStmtSpan& logical);
  InfoBytes _ScanSingleScopeDefInBody(CStmtSpan& logical, Py_ssize_t logical_i);
  void ProcessSingleInfoStr(std::string_view name, std::string_view record, std::string_view logical_index);
  std::optional<std::string_view> _GetInstAttribName(std::string_view name) const;  // "x" of "self.x"
  void _AddStandardModuleNames();
  // Gives `add` the record as it is to be kept, with each name under which it goes.
  void ForEachPerName(std::string_view name, std::string_view record,
                      absl::FunctionRef<void(std::string_view name, std::string_view record)> add) const;

  _CPerFileInfo& PerFile() const { return per_file_info_.For("fInfoCache"); }
  Py_ssize_t LogicalIndex() const { return logical_index_; }

 private:
  py::Ref<_CPerFileInfo> per_file_info_;
  FileAnalysis analysis_;
  Logicals body_, decorator_logicals_;  // empty handles until they are looked up
  bool owns_per_file_info_ = false;
  bool analysis_known_ = false;
  bool logicals_given_ = false;
  bool is_async_def_ = false;

  bool scope_def_scanned_ = false;
  bool body_scanned_ = false;
  bool entire_scope_scanned_ = false;  // at the end: no line was left out for being edited
  Py_ssize_t logical_index_ = 0;       // in body_
  Py_ssize_t not_parsed_count_ = 0;
  std::string self_dot_;  // "self." in a method, "cls." in a class method
  bool self_is_class_ = false;
  NameTable type_equivs_, inst_type_equivs_, domains_;
  absl::flat_hash_map<ScopeName, int> times_seen_;  // for debugging: each nested scope should be met once
  std::string suffixed_;                            // the record being stored; kept for its memory

  CStmtSpan* ScopeDef() const { return fScopeDef.get() == _kNoValueLogical.get() ? nullptr : fScopeDef.native(); }
  bool IsMethod() const { return fContainingClassDef && fContainingClassDef.get() != _kNoValueLogical.get(); }
  Facts BuildFacts();
  void ScanParameters(const CStmtSpan& def);
  void ScanBodyLogical(CStmtSpan& logical);
  void NoteSet(std::string_view name);
  void AddPerName(NameTable& table, std::string_view name, std::string_view record);
  bool IsBeingEdited(const CStmtSpan& logical);
  void Analyze(CStmtSpan& logical, bool first_in_def);
  void AnalyzeSignatureComment(CStmtSpan& body0);
};
