// The coordinator's beginning and end, and its ties to the IDE.
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

void CSweepPlanner::Init(int32_t idle_priority, py::Object ana_mgr) {
  CDestroyable::Init({"scheduled", "end", "scan-status-update", "modtimes-updated", "primary-scans-completed"});
  fAnaMgr = ana_mgr;
  _fInfoCache = Attr<"fInfoCache", py::Ref<CInfoCache>>(ana_mgr);
  _fDeduceCore = Attr<"fDeduceCore">(ana_mgr);
  fPrefMgr = Attr<"fPrefMgr">(ana_mgr);
  fCacheMgr = Attr<"fCacheMgr">(ana_mgr);
  fIdlePriority = idle_priority;

  auto queue = py::New<_CScanQueue>();
  queue->Init(Attr<"fLocationDataCache">(ana_mgr));
  _fScanQueue = queue;
  Ask<"connect_while_alive">(queue, "locations-added", BoundMethod<"_CB_QueueLocationsAdded">(this), this);

  InitTables();
  ConnectToIde();
}

void CSweepPlanner::InitTables() {
  Renew(_fPendingParseables, _fRemoteLocationsReady, primary_file_scanners_, secondary_file_scanners_,
        primary_scope_scanners_, secondary_scope_scanners_, _fScannerWaiters, _fActiveScanNowPairs,
        _fPendingScanNowPairs, _fMTimeAtLastWholeFileCheck, _fLastScanCompleted, completed_locs_, _fScanFailureCounts,
        _fCompletedScanCount, _fLocsQueuedInHelper, _fPrimaryScansInHelper, _fPendingHelperPairsFirst,
        _fPendingHelperPairsLast);
  _fIncompleteScansByLoc = decltype(_fIncompleteScansByLoc)::New(PySet_Type);
  _fScanTripleCompletedCount = CountsBy<ScanRequest>::New(PyLong_Type);
  _fDerivedRefinementPolicy = py::New<_CDerivedRefinementPolicy>();
  fLog = py::New<CLogger>("IdleAnalysis");
  _fAnalyzeFoundImports = true;
  _fActiveIdleStart = _fLastLogQueue = _fLastGcCollect = -1.0;
}

void CSweepPlanner::ConnectToIde() {
  using Self = CSweepPlanner&;
  auto without_arguments = [](const py::Object& handler) { return Call<"timeout", "NoArgCallback">(handler); };
  auto listen_to_class = [&](const py::Object& cls, const char* signal, const py::Object& handler) {
    Ask<"class_connect_while_alive">(cls, signal, handler, this);
  };

  py::Object mod_file_cache = Attr<"_fModFileCache">(AnalysisFactory());
  py::Object on_suspend =
      py::MakeFunction<[](Self p) { p.fWaitingForRemote = true; }>("on_mod_cache_suspend", {}, self());
  py::Object on_unsuspend =
      py::MakeFunction<[](Self p) { p.fWaitingForRemote = false; }>("on_mod_cache_unsuspend", {}, self());
  Ask<"connect_while_alive">(mod_file_cache, "suspend", without_arguments(on_suspend), this);
  Ask<"connect_while_alive">(mod_file_cache, "unsuspend", without_arguments(on_unsuspend), this);

  py::Object analysis_class = Attr<"CPySourceAnalysis">(Global<"analysis">());
  listen_to_class(
      analysis_class, "modified",
      py::MakeFunction<[](Self p, py::Object ana) { p.OnModified(ana); }>("on_modified", {{"ana"}}, self()));
  if (py::Object savable_mgr = Attr<"fSavableMgr">(fAnaMgr); !savable_mgr.IsNone()) {
    constexpr auto handler = [](Self p, py::Object, LocationCollection changed) { p.OnExternalMod(changed); };
    Ask<"connect">(savable_mgr, "external-files-changed",
                   py::MakeFunction<handler>("on_external_mod", {{"savable_mgr"}, {"mod_dict"}}, self()));
  }
  if (!fCacheMgr.IsNone()) {
    constexpr auto handler = [](Self p, py::Object text_cache, py::Rest) { p.OnBufferChange(text_cache); };
    listen_to_class(Attr<"CBufferStore">(Global<"bufferstore">()), "text-modified",
                    py::MakeFunction<handler>("on_buffer_change", {{"text_cache"}}, self()));
  }
  listen_to_class(analysis_class, "active-edit-lineno-changed", BoundMethod<"_CB_ActiveEditLinenoChanged">(this));
  constexpr auto on_etherealized = [](Self p, py::Object ana, py::Rest) {  // not everybody says whose it was
    p.DropUnfinishedPrimaryScans(ana.IsNone() ? Location() : Attr<"fLocation", Location>(ana));
  };
  listen_to_class(analysis_class, "etherealized",
                  py::MakeFunction<on_etherealized>("on_etherealized", {{"ana", nullptr}}, self()));

  if (Attr<"kAvailRemoteSupport", bool>(Global<"config">())) {
    py::Object farlink = py::Import("vexabase.farlink"), containers = py::Import("vexabase.containers");
    py::Object handler =
        py::MakeFunction<[](Self p) { ClearSet(p._fRemoteLocationsReady); }>("on_server_changed", {}, self());
    listen_to_class(Attr<"CRemoteServerManager">(farlink), "server-stopped", without_arguments(handler));
    listen_to_class(Attr<"CContainerInspectorManager">(containers), "server-stopped", without_arguments(handler));
  }

  Ask<"connect">(_fInfoCache, "needs-scan-added", BoundMethod<"_CB_NeedsScanAdded">(this));
  InfoCache()->SetDerivedRefinementMarkPolicy(_fDerivedRefinementPolicy);
  py::Object on_imports_changed =
      py::MakeFunction<[](Self p) { p.OnImportResolutionChanged(); }>("on_import_resolution_changed", {}, self());
  Ask<"connect">(AnalysisFactory(), "import-resolution-changed", without_arguments(on_imports_changed));
}

void CSweepPlanner::FlushQueue() {
  DropUnfinishedScans({});  // first: what was parked on them goes back into the queue
  _CancelIdle();
  RemoveIdle(_fPendingParseablesIdle);
  ClearList(_fPendingParseables);
  Queue()->Clear();
  ClearAllScanRecency();
  _fAllBasicModuleQueued = fWaitingForRemote = false;
  if (!fCacheMgr.IsNone()) Ask<"_ClearEOLBlindCacheAndScans">(fCacheMgr);

  ClearSet(_fLocsQueuedInHelper);
  ClearSet(_fPrimaryScansInHelper);
  _fPendingHelperPairsFirst.Clear();
  _fPendingHelperPairsLast.Clear();
  RemoveIdle(_fHelperFlushIdleTag);
  if (py::Object proxy = HelperProxy(); !proxy.IsNone()) AskWith<"FlushQueue">(proxy, {{"callback", nullptr}});
}

void CSweepPlanner::_destroy_impl() {
  _CancelIdle();
  if (!status_timeout_.IsNone()) Call<"timeout", "timeout_remove">(status_timeout_);
  RemoveIdle(_fHelperFlushIdleTag);
  RemoveIdle(_fPendingParseablesIdle);
  ClearList(_fPendingParseables);
  if (_fScanQueue) Queue()->destroy();
}

// ---- what the IDE knows

bool CSweepPlanner::HasPythonPath() const {
  return py::Length(Attr<"python_path_locs">(Attr<"fPyConfig">(fAnaMgr)).get()) > 0;
}

bool CSweepPlanner::WantDerivedInfo(const Location& loc) const {
  return Ask<"WantDerivedInfo", bool>(Attr<"fLocCache">(_fInfoCache), loc);
}

py::Object CSweepPlanner::_CacheBufferFor(const Location& loc, bool exact_loc) {
  return fCacheMgr.IsNone() ? py::Object() : Ask<"DoesCacheBufferExist">(fCacheMgr, loc, exact_loc);
}

py::Object CSweepPlanner::GetAnalysis(const Location& loc, bool create) {
  if (fCacheMgr.IsNone()) return {};
  py::Object ana = Ask<"GetAnalysis">(fCacheMgr, loc, create);
  return py::IsInstance(ana.get(), Attr<"CPySourceAnalysis">(Global<"analysis">()).get()) ? ana : py::Object();
}
