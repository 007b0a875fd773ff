// One slice of one scan, for each of the four kinds of scanner, and the work that follows from a finished scan.
#include <absl/cleanup/cleanup.h>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

using namespace sweep;

ScanState CSweepPlanner::RunScanner(const AnyScanner& scanner, double end_time) {
  running_scanners_.push_back(scanner);
  absl::Cleanup returned = [&] { running_scanners_.pop_back(); };
  return Ask<"Scan", ScanState>(scanner, end_time);
}

// ---- primary scans

bool CSweepPlanner::IsUnfinished(const ScanState& state, const AnyScanner& scanner, const ScanItem& item) {
  if (state == kWaitingForData) _WaitForScannerToBeReady(scanner, item);
  return !HasEnded(state);
}

bool CSweepPlanner::DoPrimaryWholeFileScan(const ScanItem& item, double end_time) {
  Location loc = item.loc();
  AnyScanner scanner = primary_file_scanners_.Get(loc);
  if (!scanner) {
    scanner = AnyScanner(AskWith<"CWholeFilePrimaryScanner">(
        Global<"blockreader">(), {{"incomplete_scope_set", IncompleteScopesOf(loc)}, {"log", fLog}}, loc,
        item.scan_name()));
    primary_file_scanners_.Set(loc, scanner);
    Log("Starting primary whole file scan: %r", loc);
  }
  ScanState state = RunScanner(scanner, end_time);
  if (IsUnfinished(state, scanner, item)) return true;

  Log("Finished primary whole file scan: %r", loc);
  primary_file_scanners_.Erase(loc);
  ReleaseScannerWaiters(scanner);
  scanner.destroy();
  if (state == kScanAbandoned) return false;
  if (_fIncompleteScansByLoc.Get(loc).empty()) _fIncompleteScansByLoc.Erase(loc);
  QueueAfterFileScan(item);
  return false;
}

void CSweepPlanner::QueueAfterFileScan(const ScanItem& item) {
  Location loc = item.loc();
  std::vector<InfoBytes> imports;
  for (const auto& [file, records] : ImportsOf({loc})) imports.push_back(records);
  AddImportEquivsToQueue(imports, Ask<"GetParentDir", Location>(loc), item.priority());

  auto secondaries = Ask<"GetSecondaryLocations", std::optional<LocationList>>(AnalysisFactory(), loc);
  if (secondaries && !secondaries->empty())
    AddScopesToPrimaryQueue(WholeFileScopes(*secondaries), true, item.priority());
  CountQueued("after-file-primary", {}, 1, AddScopesToSecondaryQueue({item.scope()}, true, item.priority()));
}

AnyScanner CSweepPlanner::NewSingleScopePrimaryScanner(const py::Ref<CScope>& scope) {
  return AnyScanner(AskWith<"CSingleScopePrimaryScanner">(
      Global<"blockreader">(), {{"incomplete_scope_set", IncompleteScopesOf(LocOf(scope))}, {"log", fLog}}, scope));
}

bool CSweepPlanner::DoPrimarySingleScopeScan(const ScanItem& item, double end_time) {
  py::Ref<CScope> scope = item.scope();
  if (scope.For("name").IsInstance()) {  // it has no text of its own
    BuildInstanceScopeNoScanning(scope, end_time);
    return false;
  }
  AnyScanner scanner = primary_scope_scanners_.Get(scope);
  if (!scanner) {
    if (py::Object ana = GetAnalysis(scope->loc, false); !ana.IsNone()) Ask<"UpdateFromCache">(ana);
    scanner = NewSingleScopePrimaryScanner(scope);
    primary_scope_scanners_.Set(scope, scanner);
    Log("starting primary scope scan: scope=%r, file=%r", scope->name, scope->loc);
  }
  if (IsUnfinished(RunScanner(scanner, end_time), scanner, item)) return true;

  primary_scope_scanners_.Erase(scope);
  ReleaseScannerWaiters(scanner);
  int saved = Ask<"SaveToInfoCache", int>(scanner, false);
  Log("finished primary scope scan: scope=%r, file=%r, saved=%s", scope->name, scope->loc, saved);
  if (saved != kAddDiscarded) {
    QueueAfterScopeScan(scanner, scope, item.priority());
    // Nothing else tells an instance that its class or a method has changed.
    if (py::Ref<CScope> instance = _InstanceScopeForScanner(scanner, scope)) AddScopesToPrimaryQueue({instance});
    DropInstanceOfFormerClass(Attr<"fInfo", Facts>(scanner));
  }
  scanner.destroy();
  return false;
}

static std::vector<InfoBytes> ImportRecordsOf(const Facts& facts) {
  std::vector<InfoBytes> imports;
  if (!facts) return imports;
  for (auto [name, records] : facts->type_equivs)
    for (std::string_view record : NonNestedSplit(records, ';'))
      if (KindOf(record) == kImportKind || KindOf(record) == kFromImportKind) imports.emplace_back(record);
  return imports;
}

void CSweepPlanner::QueueAfterScopeScan(const AnyScanner& scanner, const py::Ref<CScope>& scope,
                                        MaybePriority priority) {
  // A question scans what it needs of other files itself. Were they as urgent as its own scans, and one of them edited,
  // the scan of that whole file would take the place of those that its edits have queued.
  MaybePriority for_imports = fActiveScanItem ? priority : kBackgroundPriority;
  std::vector<InfoBytes> imports = ImportRecordsOf(Attr<"fInfo", Facts>(scanner));
  if (!imports.empty()) AddImportEquivsToQueue(imports, Ask<"GetParentDir", Location>(scope->loc), for_imports);
  CountQueued("after-scope-primary", {}, 1, AddScopesToSecondaryQueue({scope}, false, priority));
}

static void FailAssertion(const auto& facts_of_the_case) {
  if (!py::gAssertions) return;
  PyErr_SetObject(PyExc_AssertionError, py::MakeTuple(py::ToPython(facts_of_the_case)).get());
  throw py::Error{};
}

// The instances of a class, or of the class that a method belongs to.
py::Ref<CScope> CSweepPlanner::_InstanceScopeForScanner(const AnyScanner& scanner, const py::Ref<CScope>& scope) {
  if (auto state = Attr<"fScanState", ScanState>(scanner); state != kFinishedScanning) {
    FailAssertion(std::tuple(scope.For("name").name, LocOf(scope).Url(), state));
    return {};
  }
  py::Object scope_def = Attr<"fScopeDef">(scanner);
  if (scope_def.IsNone()) return {};
  if (py::Equal(Attr<"fType">(scope_def).get(), kClassDef.get()))
    return scope.For("InstanceForClass").InstanceForClass();
  if (Attr<"fContainingClassDef">(scanner).IsNone()) return {};
  py::Ref<CScope> cls = scope.For("Parent").Parent();
  if (!cls) FailAssertion(std::pair(scope->name, scope->loc.Url()));
  return cls.For("InstanceForClass").InstanceForClass();
}

// ---- secondary scans. The scanners save their facts themselves.

// Only a scan that comes from the queue has an item that can be held.
ScanState CSweepPlanner::HoldIfWaiting(const ScanState& state, const AnyScanner& scanner, const ScanItem& item) {
  if (state != kWaitingForScans) return state;
  bool held = item && _WaitForPrimaryScans(item, Ask<"GetNeedsScanLocs", py::SetOf<Location>>(scanner));
  return held ? kWaitingForScans : kTimedOut;
}

ScanState CSweepPlanner::DoSecondaryWholeFileScan(const ScanItem& item, double end_time) {
  Location loc = item.loc();
  if (!WantDerivedInfo(loc)) return kFinishedScanning;
  AnyScanner scanner = secondary_file_scanners_.Get(loc);
  if (!scanner) {
    InfoCache()->ReadUnreadRecords(loc);  // at once: it needs them all
    scanner = Call<"blockreader", "CWholeFileSecondaryScanner", AnyScanner>(loc, item.scan_name(), fLog);
    secondary_file_scanners_.Set(loc, scanner);
    Log("Starting secondary whole file scan: %r", loc);
  }
  ScanState state = RunScanner(scanner, end_time);
  if (!HasEnded(state)) return HoldIfWaiting(state, scanner, item);

  Log("Finished secondary whole file scan: %r", loc);
  secondary_file_scanners_.Erase(loc);
  scanner.destroy();
  return kFinishedScanning;
}

ScanState CSweepPlanner::DoSecondarySingleScopeScan(const py::Ref<CScope>& scope, double end_time,
                                                    const ScanItem& item) {
  if (!WantDerivedInfo(LocOf(scope))) return kFinishedScanning;
  Facts facts = InfoCache()->GetBlockFacts(scope);
  if (!facts) {  // it is gone: what others learn is no news to it
    InfoCache()->NoteScopesRead(scope, DerivedScanName(), {}, {});
    return kFinishedScanning;
  }
  std::pair key(scope->loc, scope->name);
  AnyScanner scanner = secondary_scope_scanners_.Get(key);
  if (!scanner) {
    scanner = Call<"blockreader", "CSingleScopeSecondaryScanner", AnyScanner>(facts, fLog, nullptr, fAnaMgr);
    secondary_scope_scanners_.Set(key, scanner);
  }
  ScanState state = RunScanner(scanner, end_time);
  if (!HasEnded(state)) return HoldIfWaiting(state, scanner, item);

  scanner.destroy();
  secondary_scope_scanners_.Erase(key);
  return kFinishedScanning;
}
