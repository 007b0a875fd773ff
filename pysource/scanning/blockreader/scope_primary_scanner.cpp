#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"

#include "binding/by_name.hpp"
#include "pysource/scanning/blockreader/body_finder.hpp"
#include "pysource/scanning/blockreader/settings.hpp"

py::Variable _kNoValueLogical;

void CSingleScopePrimaryScanner::Init(py::Ref<CScope> scope, py::SetOf<ScopeName> incomplete_scope_set,
                                      py::Ref<CLogger> log) {
  auto file = py::New<_CPerFileInfo>();
  file->Init(scope.For("loc").loc, std::move(incomplete_scope_set));
  Init(std::move(scope), std::move(file), std::move(log));
  owns_per_file_info_ = true;
}

void CSingleScopePrimaryScanner::Init(py::Ref<CScope> scope, py::Ref<_CPerFileInfo> per_file_info,
                                      py::Ref<CLogger> log) {
  if (per_file_info_) py::Raise(PyExc_RuntimeError, "a scanner is initialised only once");
  _CScannerBase::Init(std::move(scope), per_file_info->fPrimaryScanName, std::move(log));
  if (kVerboseLogging) py::Print(StrConcat({"Start primary scan of ", fScope->name}));
  per_file_info_ = std::move(per_file_info);
  fScopeDef = fContainingClassDef = Logical(_kNoValueLogical.value);
}

void CSingleScopePrimaryScanner::UseAnalysis(FileAnalysis analysis) {
  analysis_ = std::move(analysis);
  analysis_known_ = true;
}

void CSingleScopePrimaryScanner::UseLogicalsOf(const _CScopeStackItem& item) {
  fScopeDef = item.scope_def;
  fContainingClassDef = item.containing_class_def;
  decorator_logicals_ = item.decorator_logicals;
  body_ = item.body;
  is_async_def_ = item.is_async_def;
  logicals_given_ = true;
}

void CSingleScopePrimaryScanner::_destroy_impl() {
  if (owns_per_file_info_ && per_file_info_) per_file_info_->destroy();
}

ScanState CSingleScopePrimaryScanner::Scan(double end_time) {
  if (fScanState != kReadyToScan) return fScanState;
  if (GetAnalysis(end_time)) return kTimedOut;
  if (fScanState != kReadyToScan) return fScanState;
  if (!decorator_logicals_ && GetScopeDef(end_time)) return kTimedOut;
  ScanDefiningScopeDef();
  if (_GetBody(end_time) && body_) return kTimedOut;  // a body that wasn't found would be sought in every slice
  if (!body_scanned_ && !_fNotFound && ScanBodyLogicals(end_time)) return kTimedOut;
  if (ScannedScope().IsTopLevelModule()) _AddStandardModuleNames();
  fInfo = BuildFacts();
  _SetScanState(kFinishedScanning);
  return fScanState;
}

Facts CSingleScopePrimaryScanner::BuildFacts() {
  const FactsKey key = BlockFactsKey(fScope, PerFile().fPrimaryScanName, fScope);
  const auto disk_mtime = py::As<std::optional<double>>(PerFile().fMatchedDiskMTime);
  entire_scope_scanned_ = _fNotFound || not_parsed_count_ == 0;
  if (_fNotFound) return py::New<CBlockFacts>(key, InfoBytes(""), disk_mtime, false, true);
  auto facts = py::New<CBlockFacts>(key, _GetScopeDefInfoBytes(), disk_mtime, !entire_scope_scanned_);
  facts->type_equivs = type_equivs_.Finalize();
  facts->inst_type_equivs = inst_type_equivs_.Finalize();
  if (RecordsByName domains = domains_.Finalize(); !domains.empty()) facts->_domains = std::move(domains);
  facts->FinishedBuilding();
  return facts;
}

AddResult CSingleScopePrimaryScanner::SaveToInfoCache(bool can_write) {
  if (fScanState != kFinishedScanning) return kAddDiscarded;
  const Facts info = fInfo;
  if (info.For("incomplete").incomplete) PerFile().MarkIncomplete(ScannedScope().name);
  else PerFile().fIncompleteScopeSet.Discard(ScannedScope().name);
  return PerFile().fInfoCache.For("AddBlockFacts").AddBlockFacts(info, can_write);
}
