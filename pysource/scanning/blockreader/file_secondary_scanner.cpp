#include "pysource/scanning/blockreader/file_secondary_scanner.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/analysis_manager.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/scanning/blockreader/settings.hpp"

namespace {

constexpr int kMaxScansOfScope = 20;  // a backstop: the planner's policy allows far fewer

}  // namespace

void CWholeFileSecondaryScanner::Init(Location loc, String scan_name, py::Ref<CLogger> log) {
  _CScannerBase::Init(WildcardScope(loc), std::move(scan_name), std::move(log));
  fDiskMTime = {};
  fIncompleteCount = 0;
  _fActiveBlockReader = {};
  fToScan = {ModuleScopeName()};
  fToScanSet = {ModuleScopeName()};
  fScanCompletedCount.clear();
  _fSharedObjects = _CSharedObjectsForSecondaryScanners::New();
}

void CWholeFileSecondaryScanner::_destroy_impl() {
  if (const auto active = _fActiveBlockReader) active->destroy();
}

// Changes are announced after each scope: the next one must see what this one has taught.
ScanState CWholeFileSecondaryScanner::Scan(double end_time) {
  auto scan = [&](const ScopeName& name) {
    DeferredScopesModified deferred(Cache());
    return ScanOneScope(name, end_time);
  };
  if (_fActiveBlockReader)
    if (ScanState state = scan(_fActiveBlockReader->fScope->name); !HasEnded(state)) return state;
  while (!fToScan.empty()) {
    const ScopeName name = std::move(fToScan.front());
    fToScan.pop_front();
    fToScanSet.erase(name);
    if (ScanState state = scan(name); !HasEnded(state)) return state;
    if (OutOfTime(end_time)) return kTimedOut;
  }
  FinishFile();
  return kFinishedScanning;
}

void CWholeFileSecondaryScanner::FinishFile() {
  DeferredScopesModified deferred(Cache());
  _SetScanState(kFinishedScanning);
  const Location loc = ScannedScope().loc;
  const bool all = !fIncompleteCount && Cache().SecureResultsOfScan(loc, fScanName);
  _fSharedObjects->ReportWhatWasRead(loc, all);
  if (!fIncompleteCount && fDiskMTime)
    py::CallMethod(Cache().self(), py::Name<"ChangeScansDone">(), loc, fScanName, true, *fDiskMTime);
  Cache().WriteToDatabase(std::vector{loc});
}

ScanState CWholeFileSecondaryScanner::ScanOneScope(ScopeName scope_name, double end_time) {
  if (!_fActiveBlockReader && !StartScanner(scope_name)) return kFinishedScanning;
  const py::Ref<CSingleScopeSecondaryScanner> active = _fActiveBlockReader;
  if (ScanState state = active->Scan(end_time); !HasEnded(state)) return state;
  QueueNestedScopes(*active->fPrimaryInfo);
  ++fScanCompletedCount[scope_name];
  active->destroy();
  _fActiveBlockReader = {};
  return kFinishedScanning;
}

bool CWholeFileSecondaryScanner::StartScanner(const ScopeName& scope_name) {
  const Facts facts = Cache().GetBlockFacts(ScannedScope().ReplaceName(scope_name));
  if (facts && !fDiskMTime) fDiskMTime = facts->DiskMtime();
  if (!facts || facts->DiskMtime() != fDiskMTime) ++fIncompleteCount;
  if (!facts) return false;
  auto scanner = py::New<CSingleScopeSecondaryScanner>();
  scanner->Init(facts, _fLog, _fSharedObjects, {}, true);
  _fActiveBlockReader = std::move(scanner);
  return true;
}

// Also after a scope is scanned again: nothing else brings back a nested one that had learned nothing. The definitions
// of a stub stand behind a prefix, and so are not taken.
void CWholeFileSecondaryScanner::QueueNestedScopes(const CBlockFacts& facts) {
  for (auto [name, records] : facts.type_equivs) {
    if (!InfoDefinesScope(records)) continue;
    for (std::string_view record : NonNestedParts(records, ';'))
      if (const TextPiece nested = ScopeNameDefinedByInfo(record); !nested.IsNone()) Queue(ScopeName(nested));
  }
}

void CWholeFileSecondaryScanner::Queue(const ScopeName& scope_name) {
  if (fToScanSet.insert(scope_name).second) fToScan.push_back(scope_name);
}

auto CWholeFileSecondaryScanner::FilterNeedsScan(ScanSet needs_scan) -> ScanSet {
  const auto derived = FromAnalysisMgr<"fDerivedScanName", String>();
  const Location loc = ScannedScope().loc;
  std::vector<ScopeName> taken;
  auto others = ScanSet::New();
  for (const auto& [scope, scan_name] : needs_scan) {
    if (scope.For("loc").loc == loc && scan_name == derived) taken.push_back(scope->name);
    else others.Add({scope, scan_name});
  }
  if (taken.empty()) return needs_scan;

  std::ranges::sort(taken, {}, &ScopeName::view);  // what is learned depends on the order
  for (const ScopeName& name : taken) {
    if (fToScanSet.contains(name)) continue;
    if (fScanCompletedCount[name] <= kMaxScansOfScope) {
      Queue(name);
    } else {
      const String url = loc.Url();
      py::Print(StrConcat({"Too many scans in ", url.view().substr(url.view().rfind('/') + 1), ": ", name}));
    }
  }
  return others;
}

bool CWholeFileSecondaryScanner::DependsOnLocs(LocationContainer locs, Location skip_loc) {
  const auto active = _fActiveBlockReader;
  return active && active->DependsOnLocs(std::move(locs), std::move(skip_loc));
}

py::SetOf<Location> CWholeFileSecondaryScanner::GetNeedsScanLocs() {
  return _fActiveBlockReader ? _fActiveBlockReader->GetNeedsScanLocs() : py::SetOf<Location>::New();
}
