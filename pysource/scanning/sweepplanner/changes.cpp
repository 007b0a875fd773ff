// What the coordinator forgets, drops and asks for again when a text changes.
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

// The file's scans are no longer too recent, nor have they used up their refinements or their failures.
void CSweepPlanner::AllowRescans(const Location& loc) {
  _fLastScanCompleted.Erase(loc);
  _fDerivedRefinementPolicy.For("ClearForLoc").ClearForLoc(loc);
  _ClearScanFailuresForLoc(loc);
}

void CSweepPlanner::ClearLastScanInfo(const LocationList& locs) {
  for (const Location& loc : locs) {
    _fMTimeAtLastWholeFileCheck.Erase(loc);
    AllowRescans(loc);
  }
}

void CSweepPlanner::ClearAllScanRecency() {
  _fLastScanCompleted.Clear();
  _fMTimeAtLastWholeFileCheck.Clear();
  _fDerivedRefinementPolicy.For("Clear").Clear();
  _fScanFailureCounts.Clear();
}

void CSweepPlanner::_ClearScanFailuresForLoc(const Location& loc) {
  if (_fScanFailureCounts.empty()) return;
  for (const ScanRequest& scan : KeysOf(_fScanFailureCounts))
    if (py::Equal(LocOf(scan.scope).OrNone(), loc.OrNone())) _fScanFailureCounts.Erase(scan);
}

// ---- unfinished scans. Their items stay queued, and start afresh.

static const Location& LocOf(const Location& key) { return key; }
static const Location& LocOf(const std::pair<Location, ScopeName>& key) { return key.first; }

// A scanner would go on with the lines that it began with.
void CSweepPlanner::DropUnfinishedScans(const LocationCollection& locs) {
  auto drop_from = [&](const auto& scanners) {
    for (const auto& key : KeysOf(scanners))
      if (!locs || locs.Contains(LocOf(key))) DropUnfinishedScan(scanners, key);
  };
  drop_from(primary_file_scanners_);
  drop_from(primary_scope_scanners_);
  drop_from(secondary_file_scanners_);
  drop_from(secondary_scope_scanners_);
}

// Only these read the lines of a file, and of no other. Without a file all are dropped.
void CSweepPlanner::DropUnfinishedPrimaryScans(const Location& loc) {
  for (const Location& file : KeysOf(primary_file_scanners_))
    if (!loc || file == loc) DropUnfinishedScan(primary_file_scanners_, file);
  for (const py::Ref<CScope>& scope : KeysOf(primary_scope_scanners_))
    if (!loc || LocOf(scope) == loc) DropUnfinishedScan(primary_scope_scanners_, scope);
}

void CSweepPlanner::AbandonScansDependingOnLocs(const LocationCollection& locs) {
  auto abandon_in = [&](const auto& scanners, const char* message) {
    for (const auto& [key, scanner] : ItemsOf(scanners)) {
      if (!Ask<"DependsOnLocs", bool>(scanner, locs, LocOf(key))) continue;
      Log(message, key);
      scanners.Erase(key);
      scanner.destroy();
    }
  };
  abandon_in(secondary_file_scanners_, "Abandoning whole file secondary scan of %r: dep changed");
  abandon_in(secondary_scope_scanners_, "Abandoning secondary scan of %r: dep changed");
}

// ---- the IDE's signals. Those from the savable manager and the factory still arrive after the coordinator's end.

static LocationCollection SetWith(const Location& loc) { return py::As<LocationCollection>(SetOfOne(loc)); }

void CSweepPlanner::OnModified(const py::Object& ana) {
  ModTime matched = Attr<"fMatchedDiskMTime", ModTime>(Attr<"fLogicalCache">(ana));
  Location loc = Attr<"fLocation", Location>(ana);
  if (matched && py::As<double>(matched) > 0 && matched == _fMTimeAtLastWholeFileCheck.Get(loc)) return;
  DropUnfinishedScans(SetWith(loc));
  const bool was_checked = _fMTimeAtLastWholeFileCheck.Contains(loc);
  ClearLastScanInfo({loc});
  // What is typed is scanned scope by scope. The whole file needn't be, also where its own imports lead back to it.
  if (py::Object buffer = _CacheBufferFor(loc); was_checked && !buffer.IsNone() && Ask<"IsModified", bool>(buffer))
    _fMTimeAtLastWholeFileCheck.Set(loc, GetModtimeDict({loc}).Get(loc));
  AbandonScansDependingOnLocs(SetWith(loc));
}

void CSweepPlanner::OnBufferChange(const py::Object& text_cache) {
  Location loc = Attr<"fLocation", Location>(text_cache);
  DropUnfinishedScans(SetWith(loc));
  AllowRescans(loc);
  AbandonScansDependingOnLocs(SetWith(loc));
}

void CSweepPlanner::OnExternalMod(const LocationCollection& changed) {
  if (destroyed()) return;
  LocationList locs = changed.List();
  DropUnfinishedScans(changed);
  for (const Location& loc : locs)
    if (_fLastScanCompleted.Contains(loc)) AllowRescans(loc);
  AbandonScansDependingOnLocs(changed);
}

void CSweepPlanner::OnImportResolutionChanged() {
  if (destroyed()) return;
  if (!HasPythonPath()) {
    if (!_fIdleProcId.IsNone()) _CancelIdle();
  } else if (!Queue()->Empty()) _ScheduleIdle();
}

// The primary scanners skip the line that is being edited. Once the user has left its scope, that can be read whole.
void CSweepPlanner::_CB_ActiveEditLinenoChanged(py::Object ana, Py_ssize_t new_lineno) {
  Location loc = Attr<"fLocation", Location>(ana);
  DropUnfinishedScans(SetWith(loc));  // one may have skipped the line already, and says so only when it ends
  py::SetOf<ScopeName> incomplete = _fIncompleteScansByLoc.Get(loc);
  if (!incomplete) return;
  ScopeName active = new_lineno == -1 ? ScopeName() : Ask<"FindScopeContainingLine", ScopeName>(ana, new_lineno);
  ScopeList scopes;
  for (const ScopeName& name : SortedItemsOf(incomplete))
    if (name != active) scopes.push_back(NormalizedScope(loc, name));
  if (scopes.empty()) return;
  AllowRescans(loc);
  AddScopesToPrimaryQueue(scopes, true, kInteractivePriority);
}
