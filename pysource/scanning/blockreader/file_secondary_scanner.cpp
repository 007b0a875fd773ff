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
  disk_mtime_ = {};
  incomplete_count_ = 0;
  active_scanner_ = {};
  to_scan_ = {ModuleScopeName()};
  to_scan_set_ = {ModuleScopeName()};
  scan_completed_count_.clear();
  _fSharedObjects = _CSharedObjectsForSecondaryScanners::New();
}

void CWholeFileSecondaryScanner::_destroy_impl() {
  if (const auto active = active_scanner_) active->destroy();
}

// Changes are announced after each scope: the next one must see what this one has taught.
ScanState CWholeFileSecondaryScanner::Scan(double end_time) {
  auto scan = [&](const ScopeName& name) {
    DeferredScopesModified deferred(Cache());
    return ScanOneScope(name, end_time);
  };
  if (active_scanner_)
    if (ScanState state = scan(active_scanner_->fScope->name); !HasEnded(state)) return state;
  while (!to_scan_.empty()) {
    const ScopeName name = std::move(to_scan_.front());
    to_scan_.pop_front();
    to_scan_set_.erase(name);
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
  const bool all = !incomplete_count_ && Cache().SecureResultsOfScan(loc, fScanName);
  _fSharedObjects->ReportWhatWasRead(loc, all);
  if (!incomplete_count_ && disk_mtime_)
    py::CallMethod(Cache().self(), py::Name<"ChangeScansDone">(), loc, fScanName, true, *disk_mtime_);
  Cache().WriteToDatabase(std::vector{loc});
}

ScanState CWholeFileSecondaryScanner::ScanOneScope(ScopeName scope_name, double end_time) {
  if (!active_scanner_ && !StartScanner(scope_name)) return kFinishedScanning;
  const py::Ref<CSingleScopeSecondaryScanner> active = active_scanner_;
  if (ScanState state = active->Scan(end_time); !HasEnded(state)) return state;
  QueueNestedScopes(*active->primary_facts);
  if (++scan_completed_count_[scope_name] == 1 && active->NeedsSecondRound()) Queue(scope_name);  // behind the others
  active->destroy();
  active_scanner_ = {};
  return kFinishedScanning;
}

bool CWholeFileSecondaryScanner::StartScanner(const ScopeName& scope_name) {
  const Facts facts = Cache().GetBlockFacts(ScannedScope().ReplaceName(scope_name));
  if (facts && !disk_mtime_) disk_mtime_ = facts->DiskMtime();
  if (!facts || facts->DiskMtime() != disk_mtime_) ++incomplete_count_;
  if (!facts) return false;
  auto scanner = py::New<CSingleScopeSecondaryScanner>();
  scanner->Init(facts, _fLog, _fSharedObjects, {}, true);
  active_scanner_ = std::move(scanner);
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
  if (to_scan_set_.insert(scope_name).second) to_scan_.push_back(scope_name);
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
    if (to_scan_set_.contains(name)) continue;
    if (scan_completed_count_[name] <= kMaxScansOfScope) {
      Queue(name);
    } else {
      const String url = loc.Url();
      py::Print(StrConcat({"Too many scans in ", url.view().substr(url.view().rfind('/') + 1), ": ", name}));
    }
  }
  return others;
}

bool CWholeFileSecondaryScanner::DependsOnLocs(LocationContainer locs, Location skip_loc) {
  const auto active = active_scanner_;
  return active && active->DependsOnLocs(std::move(locs), std::move(skip_loc));
}

py::SetOf<Location> CWholeFileSecondaryScanner::GetNeedsScanLocs() {
  return active_scanner_ ? active_scanner_->GetNeedsScanLocs() : py::SetOf<Location>::New();
}
