// The IDE may run a second process that takes primary scans of whole files. Their facts arrive through the database;
// here is only what it has been asked for, and what it says of its progress.
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

// The helper reads files, and can't see what the editor hasn't saved.
bool CSweepPlanner::_CanSendToHelperProcess(const Location& loc, const String& scope_name) {
  if (scope_name != kWildcardScope) return false;
  if (!py::IsInstance(loc.OrNone(), Attr<"CLocalFileLocation">(Global<"location">()).get())) return false;
  py::Object buffer = _CacheBufferFor(loc);
  return buffer.IsNone() || !Ask<"IsModified", bool>(buffer);
}

// The requests of one turn of the main loop go out together.
void CSweepPlanner::_QueueHelperPairsForFlush(const HelperPairs& pairs, bool first) {
  for (const auto& [loc, scope_name] : pairs) {
    _fLocsQueuedInHelper.Add(loc);
    _fPrimaryScansInHelper.Add(loc);
  }
  for (const auto& [loc, scope_name] : pairs) {
    if (py::gAssertions && scope_name != kWildcardScope)
      py::Raise(PyExc_AssertionError, "helper-bound scan pairs are expected to be whole-file (*)");
    if (!first && _fPendingHelperPairsFirst.Contains(loc)) continue;
    _fPendingHelperPairsFirst.Erase(loc);
    _fPendingHelperPairsLast.Erase(loc);
    (first ? _fPendingHelperPairsFirst : _fPendingHelperPairsLast).Set(loc, scope_name);
  }
  if (_fHelperFlushIdleTag.IsNone())
    _fHelperFlushIdleTag = Call<"timeout", "idle_add_while_alive">(BoundMethod<"_CB_FlushHelperQueue">(this), this);
}

bool CSweepPlanner::_CB_FlushHelperQueue() {
  _fHelperFlushIdleTag = {};
  bool has_helper = !HelperProxy().IsNone();
  for (bool first : {true, false}) {
    const auto& pending = first ? _fPendingHelperPairsFirst : _fPendingHelperPairsLast;
    HelperPairs pairs = ItemsOf(pending);
    pending.Clear();
    if (has_helper && !pairs.empty())
      AskWith<"AddPairsToPrimaryQueue">(HelperProxy(), {{"callback", nullptr}}, pairs, first);
  }
  return false;
}

// ---- the helper comes and goes

void CSweepPlanner::_UpdateForHelperProcess() {
  if (HelperProxy().IsNone()) TakeBackFromHelper();
  py::Object support = Attr<"_fHelperProcessSupport">(fAnaMgr);
  py::Object reporter = support.IsNone() ? support : Attr<"fHelperCallbackObj">(support);
  if (reporter.IsNone() || py::Equal(reporter.get(), _fHelperCallbackObjConnected.OrNone())) return;
  MoveQueuedFilesToHelper();

  using Self = CSweepPlanner&;
  constexpr auto locs_removed = [](Self p, LocationCollection locs) { p.OnHelperRemoved(locs); };
  constexpr auto completed = [](Self p, LocationList locs) { p.OnHelperCompleted(locs); };
  constexpr auto locs_added = [](Self p, LocationList locs) {
    for (const Location& loc : locs) p._fLocsQueuedInHelper.Add(loc);
  };
  auto listen = [&](const char* signal, const py::Object& handler) {
    Ask<"class_connect_while_alive">(reporter, signal, Call<"timeout", "NoObjCallback">(handler), this);
  };
  listen("scan-queue-locs-removed", py::MakeFunction<locs_removed>("locs_removed", {{"loc_seq"}}, self()));
  listen("scan-queue-locs-added", py::MakeFunction<locs_added>("locs_added", {{"loc_seq"}}, self()));
  listen("primary-scans-completed", py::MakeFunction<completed>("primary_scans_completed", {{"loc_seq"}}, self()));
  _fHelperCallbackObjConnected = reporter;
}

void CSweepPlanner::TakeBackFromHelper() {
  _fPendingHelperPairsFirst.Clear();
  _fPendingHelperPairsLast.Clear();
  RemoveIdle(_fHelperFlushIdleTag);
  if (!_fLocsQueuedInHelper.empty())
    AddScopesToPrimaryQueue(WholeFileScopes(SortedItemsOf(_fLocsQueuedInHelper)), false);
  ClearSet(_fLocsQueuedInHelper);
  ClearSet(_fPrimaryScansInHelper);
}

void CSweepPlanner::MoveQueuedFilesToHelper() {
  py::Ref<_CScanQueue> queue = Queue();
  for (py::Ref<_CSingleScanQueue> single : queue->_fOrderedQueues) {
    if (single.For("fScanName").fScanName != PrimaryScanName()) continue;
    ScopeList files;
    for (const auto& [loc, scopes] : single->Entries())
      if (scopes.HoldsWholeFile() && _CanSendToHelperProcess(loc, WildcardScopeName())) files.push_back(scopes[0]);
    for (const py::Ref<CScope>& file : files) queue->RemoveScan(file, single->fScanName, single->fPriority);
    if (!files.empty()) AddScopesToPrimaryQueue(files, true, single->fPriority);
  }
}

// ---- its reports

void CSweepPlanner::OnHelperRemoved(const LocationCollection& locs) {
  LocationList list = locs.List();
  for (const Location& loc : list) {
    _fLocsQueuedInHelper.Discard(loc);
    _fPrimaryScansInHelper.Discard(loc);
  }
  py::Ref<_CScanQueue> queue = Queue();
  queue->ReleaseItemsWaitingForPrimaryScan(list);
  Emit(queue.native(), py::Name<"locations-removed">(), queue, locs.AsFrozenSet());
}

void CSweepPlanner::OnHelperCompleted(const LocationList& locs) {
  for (const Location& loc : locs) _fPrimaryScansInHelper.Discard(loc);
  if (Queue()->ReleaseItemsWaitingForPrimaryScan(locs)) _ScheduleIdle();
}
