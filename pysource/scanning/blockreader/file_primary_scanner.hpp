// The primary scan of a whole file, in one pass over its lines. Each scope is scanned and saved as soon as its body has
// ended, so a class comes after its methods, and its instances are made from their facts. The scan is abandoned when
// the text changes under it.
#pragma once

#include "pysource/scanning/blockreader/per_file_info.hpp"
#include "pysource/scanning/blockreader/scanner.hpp"

class CBlockFacts;
class _CScopeBodyFinder;
class _CScopeStackItem;

class CWholeFilePrimaryScanner : public _CScannerBase {
 public:
  py::SetOf<ScopeName> _fAllScopeNames;  // of the facts saved so far

  PY_COLLECTED(_CScannerBase, _fAllScopeNames, per_file_info_, logical_cache_, analysis_, body_finder_)

  // The file counts as scanned only if no scope is left in the set at the end. Without a set it makes one.
  void Init(Location loc, String scan_name, py::SetOf<ScopeName> incomplete_scope_set, py::Ref<CLogger> log);
  void _destroy_impl();
  ScanState Scan(double end_time) override;

  // ---- the text
  virtual ScanState PrepareLogicalList(double end_time);
  virtual FileLogicalCache GetLogicalCache();
  virtual void _CB_LogicalCacheModified(FileLogicalCache span_cache, PyObject* delta);
  virtual void AbandonScan();
  virtual py::Object GetMatchedDiskMTime();  // empty until there is a text

  // ---- its scopes. What scans answers true when the time ran out first.
  virtual py::Ref<_CScopeStackItem> GetClsItemOfLeafMethod(Logical method_def);
  virtual bool _IsScopeDefForClsName(Logical scope_def, ScopeName maybe_cls_name);
  virtual bool _ScanCompletedScopes(double end_time);
  virtual bool _ScanSingleStackItem(py::Ref<_CScopeStackItem> item, double end_time);

  template <class T>
  struct FromPython : _CScannerBase::FromPython<T> {
    PY_OVERRIDES_PRIVATE(CWholeFilePrimaryScanner, ScanState, PrepareLogicalList, (double end_time), (end_time))
    PY_OVERRIDES_PRIVATE(CWholeFilePrimaryScanner, FileLogicalCache, GetLogicalCache, (), ())
    PY_OVERRIDES(void, _CB_LogicalCacheModified, (FileLogicalCache cache, PyObject* delta), (cache, delta))
    PY_OVERRIDES(void, AbandonScan, (), ())
    PY_OVERRIDES(py::Object, GetMatchedDiskMTime, (), ())
    PY_OVERRIDES_PRIVATE(CWholeFilePrimaryScanner, py::Ref<_CScopeStackItem>, GetClsItemOfLeafMethod,
                         (Logical method_def), (method_def))
    PY_OVERRIDES(bool, _IsScopeDefForClsName, (Logical scope_def, ScopeName name), (scope_def, name))
    PY_OVERRIDES(bool, _ScanCompletedScopes, (double end_time), (end_time))
    PY_OVERRIDES(bool, _ScanSingleStackItem, (py::Ref<_CScopeStackItem> item, double end_time), (item, end_time))
  };

 private:
  py::Ref<_CPerFileInfo> per_file_info_;
  FileLogicalCache logical_cache_;
  FileAnalysis analysis_;  // whose cache that is; without one the scanner has made the cache
  py::Ref<_CScopeBodyFinder> body_finder_;
  bool is_ready_ = false;  // Init has run
  bool is_abandoned_ = false;
  bool owns_logical_cache_ = false;
  bool is_updated_from_cache_ = false;

  _CPerFileInfo& PerFile() const { return per_file_info_.For("fInfoCache"); }
  bool ScanLogicals(double end_time);
  void StartScanner(_CScopeStackItem& item);
  void UseForInstances(_CScopeStackItem& item, const py::Ref<CBlockFacts>& info);
  void FinishFile();
};
