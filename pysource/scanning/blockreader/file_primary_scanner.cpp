#include "pysource/scanning/blockreader/file_primary_scanner.hpp"

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/records/analysis_manager.hpp"
#include "pysource/scanning/blockreader/body_finder.hpp"
#include "pysource/scanning/blockreader/class_instances.hpp"
#include "pysource/scanning/blockreader/scope_logicals.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"

namespace {

bool IsLocalFile(const Location& loc) {
  return py::IsInstance(loc.OrNone(), py::Attr<"CLocalFileLocation">(py::Loaded<"vexabase.location">()).get());
}

FileAnalysis ExistingAnalysis(const py::Object& cache_mgr, const Location& loc) {
  py::Object found = py::Ask<"GetAnalysis">(cache_mgr, loc, false);
  py::Object wanted = py::Attr<"CPySourceAnalysis">(py::Loaded<"pysource.analysis">());
  if (!py::IsInstance(found.get(), wanted.get()) || py::Attr<"fEthereal", bool>(found)) return {};
  return FileAnalysis(found);
}

bool ChangesLines(PyObject* delta) {
  return py::Length(py::GetAttr(delta, py::Name<"added">()).get()) ||
         py::Length(py::GetAttr(delta, py::Name<"removed">()).get());
}

// An edit hides the facts of a class that it takes away, but not those of its instances, which have no lines. This scan
// stands in for the one of the class, which would have come back to them.
void DropInstancesOfFormerClasses(const _CPerFileInfo& file, const Location& loc, const py::SetOf<ScopeName>& present) {
  if (py::As<std::optional<double>>(file.fMatchedDiskMTime) != kFileModifiedInMemoryMtime) return;
  const py::Ref<CInfoCache> cache = file.fInfoCache;
  for (const ScopeName& name : cache->GetAllScopeNames(loc, true)) {
    if (!IsInstanceScope(name) || present.Contains(name)) continue;
    const py::Ref<CScope> scope = NormalizedScope(loc, name);
    const FactsKey key = BlockFactsKey(scope, file.fPrimaryScanName, scope);
    cache->AddBlockFacts(py::New<CBlockFacts>(key, InfoBytes(""), kFileModifiedInMemoryMtime, false, true), true);
  }
}

}  // namespace

void CWholeFilePrimaryScanner::Init(Location loc, String scan_name, py::SetOf<ScopeName> incomplete_scope_set,
                                    py::Ref<CLogger> log) {
  _CScannerBase::Init(WildcardScope(loc), std::move(scan_name), std::move(log));
  auto file = py::New<_CPerFileInfo>();
  file->Init(std::move(loc), incomplete_scope_set ? std::move(incomplete_scope_set) : py::SetOf<ScopeName>::New());
  per_file_info_ = std::move(file);
  body_finder_ = {};
  logical_cache_ = {};
  analysis_ = {};
  is_abandoned_ = owns_logical_cache_ = is_updated_from_cache_ = false;
  _fAllScopeNames = py::SetOf<ScopeName>::New();
  is_ready_ = true;
}

void CWholeFilePrimaryScanner::_destroy_impl() {
  if (py::Ref<_CPerFileInfo> file = per_file_info_) file->destroy();
}

ScanState CWholeFilePrimaryScanner::Scan(double end_time) {
  if (!is_ready_ || fScanState != kReadyToScan) return fScanState;
  DeferredScopesModified deferred(PerFile().fInfoCache.For("BeginDeferScopesModified"));
  if (ScanState state = PrepareLogicalList(end_time); state != kReadyToScan) return state;
  if (ScanLogicals(end_time)) return kTimedOut;
  if (is_abandoned_) return kScanAbandoned;  // by a handler that the saving ran
  _SetScanState(kFinishedScanning);
  FinishFile();
  return fScanState;
}

void CWholeFilePrimaryScanner::FinishFile() {
  if (owns_logical_cache_ && logical_cache_) {
    const FileLogicalCache cache = std::exchange(logical_cache_, {});
    py::Ask<"SaveWordsToDb">(cache);
    py::Ask<"destroy">(cache);
  }
  const py::Ref<_CPerFileInfo> file = per_file_info_;
  const Location loc = ScannedScope().loc;
  py::Ask<"SetEOLBlindChecksum">(file->fInfoCache, loc, file->fEOLBlindChecksum, file->fMatchedDiskMTime);
  DropInstancesOfFormerClasses(*file, loc, _fAllScopeNames);

  // The set outlives scans: it may name scopes that are gone, or "*" for a scan that was abandoned.
  for (const ScopeName& name : py::As<std::vector<ScopeName>>(file->fIncompleteScopeSet))
    if (!_fAllScopeNames.Contains(name)) file->fIncompleteScopeSet.Discard(name);
  if (file->fIncompleteScopeSet.empty())
    py::Ask<"ChangeScansDone">(file->fInfoCache, loc, fScanName, true, file->fMatchedDiskMTime);
  file->fInfoCache->WriteToDatabase(std::vector{loc});
}

// ---- the text

ScanState CWholeFilePrimaryScanner::PrepareLogicalList(double end_time) {
  if (!logical_cache_) {
    logical_cache_ = GetLogicalCache();
    FileLogicalCache(logical_cache_).ConnectModified(self());
    if (OutOfTime(end_time)) return kTimedOut;
  }
  if (!is_updated_from_cache_) {
    const FileLogicalCache cache = logical_cache_;
    const bool available = analysis_ ? FileAnalysis(analysis_).UpdateFromCache() : cache.Update();
    is_updated_from_cache_ = true;
    if (!available && IsLocalFile(ScannedScope().loc)) {
      AbandonScan();
      return kScanAbandoned;
    }
    if (!available) {
      _SetScanState(kWaitingForData);
      return kWaitingForData;
    }
    PerFile().NoteTextOf(cache);
    if (OutOfTime(end_time)) return kTimedOut;
  }
  return fScanState;
}

FileLogicalCache CWholeFilePrimaryScanner::GetLogicalCache() {
  const Location loc = ScannedScope().loc;
  const py::Object manager = AnalysisMgr(), cache_mgr = py::Attr<"fCacheMgr">(manager);
  if (!cache_mgr.IsNone()) analysis_ = ExistingAnalysis(cache_mgr, loc);
  if (const FileAnalysis analysis = analysis_) {
    py::Object abandon = py::Call(py::Attr<"NoArgCallback">(py::Loaded<"vexabase.timeout">()).get(),
                                  py::BoundMethod<"AbandonScan">(this));
    py::Ask<"connect_while_alive">(analysis, py::Name<"etherealized">(), abandon, self());
    return analysis.LogicalCache();
  }
  owns_logical_cache_ = true;
  if (cache_mgr.IsNone() || IsLocalFile(loc)) {
    py::Object reading = py::Attr<"CFileStmtSpanCache">(py::Loaded<"pysource.filespancache">());
    return FileLogicalCache(py::Call(reading.get(), loc));
  }
  py::Object waiting = py::Attr<"CStmtSpanCache">(py::Loaded<"pysource.spancache">());
  py::Object planner = py::Attr<"fSweepPlanner">(manager);
  return FileLogicalCache(py::Call(waiting.get(), cache_mgr, loc, py::Attr<"fIdlePriority">(planner)));
}

void CWholeFilePrimaryScanner::_CB_LogicalCacheModified(FileLogicalCache span_cache, PyObject* delta) {
  const py::Object matched = PerFile().fMatchedDiskMTime;
  if (matched.IsNone()) PerFile().NoteTextOf(span_cache);
  else if (!py::Equal(span_cache.MatchedDiskMTime().get(), matched.get()) || ChangesLines(delta)) return AbandonScan();
  if (fScanState == kWaitingForData) {
    PerFile().NoteTextOf(FileLogicalCache(logical_cache_));
    _SetScanState(kReadyToScan);
  }
}

void CWholeFilePrimaryScanner::AbandonScan() {
  is_abandoned_ = true;
  _SetScanState(kScanAbandoned);
  PerFile().MarkIncomplete(ScannedScope().name);
}

py::Object CWholeFilePrimaryScanner::GetMatchedDiskMTime() { return PerFile().fMatchedDiskMTime; }

// ---- its scopes

bool CWholeFilePrimaryScanner::ScanLogicals(double end_time) {
  if (!body_finder_) {
    auto finder = py::New<_CScopeBodyFinder>();
    finder->Init(FileLogicalCache(logical_cache_).List(), -1, false);
    body_finder_ = std::move(finder);
  }
  const py::Ref<_CScopeBodyFinder> finder = body_finder_;
  if (_ScanCompletedScopes(end_time)) return true;
  // A call that finds nothing left to do must finish, however late it is.
  for (bool done = finder->scope_stack.empty(); !done;) {
    done = !finder->ProcessNextLogical();
    if (OutOfTime(end_time) || _ScanCompletedScopes(end_time)) return true;
  }
  return false;
}

bool CWholeFilePrimaryScanner::_ScanCompletedScopes(double end_time) {
  const py::ListOf<ScopeStackItem> completed = body_finder_.For("fCompletedScopeList").fCompletedScopeList;
  while (!completed.empty()) {
    ScopeStackItem item = completed[0];
    if (_ScanSingleStackItem(item, end_time)) return true;
    py::Check(PyList_SetSlice(completed.get(), 0, 1, nullptr));
    _DelStackItem(std::move(item));
  }
  return false;
}

bool CWholeFilePrimaryScanner::_ScanSingleStackItem(ScopeStackItem item, double end_time) {
  const ScopeName name = item.For("scope_name").scope_name;
  py::Assert(name && !IsInstanceScope(name));
  if (!item->scanner) StartScanner(*item);
  const py::Ref<CSingleScopePrimaryScanner> scanner = item->scanner;
  const ScanState state = scanner->Scan(end_time);
  if (state != kFinishedScanning && state != kScanAbandoned) {
    py::Assert(state != kWaitingForData);
    return true;
  }
  if (scanner->SaveToInfoCache(true) == kAddDiscarded) PerFile().MarkIncomplete(name);
  _fAllScopeNames.Add(name);
  if (state == kFinishedScanning) UseForInstances(*item, scanner->fInfo);
  return false;
}

void CWholeFilePrimaryScanner::StartScanner(_CScopeStackItem& item) {
  if (item.scope_def) PerFile().first_body_line.Set(item.scope_def, item.body.empty() ? Logical() : item.body[0]);
  const ScopeStackItem class_item = GetClsItemOfLeafMethod(item.scope_def);
  item.containing_class_def = class_item ? class_item->scope_def : Logical();
  auto scanner = py::New<CSingleScopePrimaryScanner>();
  scanner->Init(NormalizedScope(ScannedScope().loc, item.scope_name), py::Ref(&PerFile()), _fLog);
  scanner->UseAnalysis(analysis_);
  scanner->UseLogicalsOf(item);
  item.scanner = std::move(scanner);
}

void CWholeFilePrimaryScanner::UseForInstances(_CScopeStackItem& item, const Facts& info) {
  if (const ScopeStackItem class_item = GetClsItemOfLeafMethod(item.scope_def)) {
    class_item->child_method_list.Append(info);
  } else if (IsClassLogical(item.scope_def.native())) {
    const Facts instance = CreateClassInstInfo(info.For("key"), item.child_method_list, PerFile().fPrimaryScanName);
    PerFile().fInfoCache.For("AddBlockFacts").AddBlockFacts(instance, true);
    _fAllScopeNames.Add(instance->key->for_scope->name);
  }
}

ScopeStackItem CWholeFilePrimaryScanner::GetClsItemOfLeafMethod(Logical method_def) {
  if (!IsDefLogical(method_def.native())) return {};
  const ScopeName container = method_def->fScopeName;
  if (container.empty()) return {};
  const _CScopeBodyFinder& finder = body_finder_.For("fCompletedScopeList");
  for (const py::ListOf<ScopeStackItem>& items : {finder.fCompletedScopeList, finder.scope_stack})
    for (ScopeStackItem item : items)
      if (_IsScopeDefForClsName(item->scope_def, container)) return item;
  return {};
}

bool CWholeFilePrimaryScanner::_IsScopeDefForClsName(Logical scope_def, ScopeName maybe_cls_name) {
  if (!IsClassLogical(scope_def.native())) return false;
  const ScopeName container = scope_def->fScopeName, local = scope_def->fLocalScopeName;
  if (local.empty() || !maybe_cls_name.ends_with(local.view())) return false;
  const std::string_view before = maybe_cls_name.view().substr(0, maybe_cls_name.size() - local.size());
  if (container.empty()) return before.empty();
  return before.ends_with('.') && before.substr(0, before.size() - 1) == container.view();
}
