// The loop over a scope's records.
//
// An item that isn't finished in time is tried again in the slices that follow, until it has had the time of a
// question: each try finds more of the answers that it needs in the engine's caches. One that gets an incomplete answer
// has one more try, in which that has to do. One that needs primary scans waits for them first, and that doesn't count
// as a try.
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"

#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/scanning/blockreader/settings.hpp"

namespace {

constexpr int kMaxTries = 12;  // each then fits in a slice

bool IsSubscriptTarget(std::string_view name) { return name.ends_with(']') && !name.ends_with("[]"); }

bool IsAttributeAssignment(std::string_view name, std::string_view record) {
  return KindOf(record) == kSetKind && FindNonNestedByte(name, '.') >= 0;
}

bool IsWork(std::string_view name, std::string_view record) {
  const char kind = KindOf(record);
  return kind == kCalledKind || kind == kGlobalKind || kind == kNonlocalKind || IsAttributeAssignment(name, record) ||
         IsSubscriptTarget(name);
}

}  // namespace

void CSingleScopeSecondaryScanner::Init(Facts primary_info, py::Ref<CLogger> log,
                                        py::Ref<_CSharedObjectsForSecondaryScanners> shared_objects, py::Object ana_mgr,
                                        bool scanning_whole_file) {
  if (primary_facts) py::Raise(PyExc_RuntimeError, "a scanner is initialised only once");
  if (!shared_objects) shared_objects = _CSharedObjectsForSecondaryScanners::New(std::move(ana_mgr));
  _CScannerBase::Init(primary_info.For("key").key.For("for_scope").for_scope, shared_objects->fDerivedScanName,
                      std::move(log));
  if (kVerboseLogging) py::Print(StrConcat({"Start secondary scan of ", fScope->name}));
  primary_facts = std::move(primary_info);
  _fSharedObjects = std::move(shared_objects);
  _fScanningWholeFile = scanning_whole_file;
  needs_scan_locs_ = py::SetOf<Location>::New();
  ListItems();
}

void CSingleScopeSecondaryScanner::ListItems() {
  fDerivedInfoDict = decltype(fDerivedInfoDict)::New();
  called_memo_.clear();
  slice_ = {};
  searched_in_vain_ = {};
  for (auto [name, records] : primary_facts->type_equivs)
    for (std::string_view record : NonNestedParts(records, ';'))
      if (IsWork(name, record)) items_to_scan_.push_back({name, record, records});
}

ScanState CSingleScopeSecondaryScanner::Scan(double end_time) {
  if (_fScanCalled) {
    Log().Log1("CSingleScopeSecondaryScanner Scan called recursively");
    return kTimedOut;
  }
  for (const py::Variable* seen : {&_gDbgSeenArgs, &_gDbgSeenCalled})
    if (*seen) py::Check(PySet_Clear(seen->get()));
  Log().Log3("Entering CSingleScopeSecondaryScanner.Scan call");
  auto leave = [&] {
    _fScanCalled = false;
    slice_ = {};
    Log().Log3("Leaving CSingleScopeSecondaryScanner.Scan call");
  };
  _fScanCalled = true;
  ScanState state;
  try {
    state = ScanRound(end_time);
    // In the scan of a whole file the other scopes come first.
    if (state == kFinishedScanning && needs_second_round_ && !_fScanningWholeFile && !is_second_round_) {
      is_second_round_ = true;
      ListItems();
      state = ScanRound(end_time);
    }
    if (state == kFinishedScanning) _SetScanState(state);
  } catch (...) {
    leave();
    throw;
  }
  leave();
  return state;
}

ScanState CSingleScopeSecondaryScanner::ScanRound(double end_time) {
  const OwnedContext slice_ctx(Engine().NewContext(end_time, true));
  const ScanState state = ScanItems(end_time, slice_ctx);
  NoteWhatWasRead(slice_ctx);
  if (state == kFinishedScanning) _SaveDerivedInfoDict();
  return state;
}

ScanState CSingleScopeSecondaryScanner::ScanItems(double end_time, CInferContext& slice_ctx) {
  // What goes on from an earlier slice has its time, so that what is learned doesn't depend on how busy the machine is.
  const double share = interrupted_item_ ? kMaxInferenceTime / kMaxTries : 0;
  const double end_time_of_retries = std::max(end_time, GetNowTime() + share);
  while (interrupted_item_ || !items_to_scan_.empty()) {
    WorkItem item = TakeItem();
    std::optional<OwnedContext> own_ctx;
    if (item.tries) own_ctx.emplace(Engine().NewContext(end_time_of_retries, true));
    CInferContext& ctx = own_ctx ? **own_ctx : slice_ctx;
    ctx.is_thorough = item.takes_incomplete && IsAttributeAssignment(item.name, item.record);

    const bool again = ScanItem(item, ctx);
    if (own_ctx) NoteWhatWasRead(ctx);
    const bool out_of_time = slice_ctx.abandoned || OutOfTime(end_time);
    interrupted_needs_scan_ = BeginWaitingForScans(ctx);
    item.takes_incomplete = !interrupted_needs_scan_ && (is_final_try_ || !ctx.abandoned);
    if (interrupted_needs_scan_ || (ctx.abandoned ? has_more_time_ : again && !is_final_try_))
      interrupted_item_ = std::move(item);
    if (interrupted_needs_scan_) return kWaitingForScans;
    if (out_of_time) return kTimedOut;
  }
  return kFinishedScanning;
}

auto CSingleScopeSecondaryScanner::TakeItem() -> WorkItem {
  WorkItem item;
  if (interrupted_item_) {
    item = *std::exchange(interrupted_item_, std::nullopt);
    item.tries += !interrupted_needs_scan_;
  } else {
    item = std::move(items_to_scan_.back());
    items_to_scan_.pop_back();
  }
  interrupted_needs_scan_ = false;
  has_more_time_ = item.tries < kMaxTries;
  is_final_try_ = item.takes_incomplete || !has_more_time_;
  return item;
}

bool CSingleScopeSecondaryScanner::ScanItem(const WorkItem& item, CInferContext& ctx) {
  const String& name = item.name;
  const std::string_view record = item.record;
  const char kind = KindOf(record);
  if (kind == kGlobalKind || kind == kNonlocalKind) {
    SubContext own(ctx);  // knows nothing of what the items before have read
    kind == kGlobalKind ? _AddInfoForGlobal(name, own) : _AddInfoForNonlocal(name, own);
  }
  const bool scan_calls = Shared().fScanFunctionCalls;
  return (scan_calls && kind == kCalledKind && _ScanCalledName(name, record, ctx)) ||
         (IsAttributeAssignment(name, record) && _ScanForSetAttr(name, ctx)) ||
         (scan_calls && IsSubscriptTarget(name) && _ScanSubscriptTarget(name, record, ctx));
}

// With its stubs: the facts of a source's scope have theirs merged in. The standard library never changes.
void CSingleScopeSecondaryScanner::NoteFileRead(const Location& loc) {
  const auto& files = Shared().files_read;
  if (files.Contains(loc) || Places().IsStdlibModule(loc)) return;
  files.Set(loc, Cache().GetDiskModTimeUsed(loc).value());
  for (const Location& stub : Places().GetSecondaryLocations(loc)) NoteFileRead(stub);
}

void CSingleScopeSecondaryScanner::NoteWhatWasRead(CInferContext& ctx) {
  Location loc;  // that of the scope before, which often lies in the same file
  bool is_on_disk = true;
  for (const py::Ref<CScope>& scope : ctx.ScopesSeen()) {
    if (scope->loc != loc) {
      loc = scope->loc;
      is_on_disk = IsOnDisk(loc);
      NoteFileRead(loc);
    }
    if (!is_on_disk) unsaved_scopes_read_.Add(scope);
  }
  for (const ResolvedImport& import : ctx.ResolvedImports())
    if (!Places().IsStdlibModule(import.from_loc)) Shared().imports_followed.Add(import.name);
}

void CSingleScopeSecondaryScanner::NoteSearchedInVain(const ScopeSet& scopes) {
  for (const py::Ref<CScope>& scope : scopes)
    if (_AddDerivedFor(scope->loc)) searched_in_vain_.Add(scope);
}

// ---- missing scans

ScanRequests CSingleScopeSecondaryScanner::_PrimaryScansNeeded(CInferContext& ctx) {
  if (!ctx.NeedsScans()) return {};
  const auto primary = py::Attr<"fPrimaryScanName", String>(Shared().fAnalysisMgr);
  ScanRequests needed = ctx.NeededScans();
  needed.RemoveIf([&](const ScanRequest& request) { return request.scan_name != primary; });
  return needed;
}

bool CSingleScopeSecondaryScanner::BeginWaitingForScans(CInferContext& ctx) {
  const ScanRequests needed = _PrimaryScansNeeded(ctx);
  const size_t waited_for = completed_needs_scan_.size();
  completed_needs_scan_.Add(needed);
  if (completed_needs_scan_.size() == waited_for) {
    for (const ScanRequest& request : needed)  // they have brought nothing, so what is learned without them isn't all
      if (_AddDerivedFor(request.scope->loc)) Shared().files_read.Set(request.scope->loc, kFileModifiedInMemoryMtime);
    return false;
  }
  needs_scan_locs_ = py::SetOf<Location>::New();
  for (const ScanRequest& request : needed) needs_scan_locs_.Add(request.scope.For("loc").loc);
  return true;
}

// The context's reason doesn't tell: only the first is kept.
bool CSingleScopeSecondaryScanner::IsUnfinished(CInferContext& ctx) {
  if (ctx.abandoned && has_more_time_) return true;
  return std::ranges::any_of(_PrimaryScansNeeded(ctx),
                             [&](const ScanRequest& request) { return !completed_needs_scan_.Contains(request); });
}

std::optional<Answers> CSingleScopeSecondaryScanner::_ResolveInThisScope(std::string_view expr_text,
                                                                         bool reduce_resolved, CInferContext& ctx) {
  Answers resolved = Engine().ResolveToResult(ScannedScope().ExprIn(expr_text), ctx)->resolved;
  if (reduce_resolved) resolved = Engine().ReduceResolved(resolved, false, false, ctx);
  if (ctx.fIncomplete && !is_final_try_) return {};
  return resolved;
}

bool CSingleScopeSecondaryScanner::DependsOnLocs(LocationContainer locs, Location skip_loc) {
  std::vector<ScopeSet> read;
  for (auto [target, derived] : fDerivedInfoDict) {
    read.push_back(derived.For("scopes_seen").scopes_seen.Get());
    read.back().Add(target);  // its facts are of one version of its file
  }
  for (const auto& [called, memo] : called_memo_) read.push_back(memo->scopes_seen);
  for (const ScopeSet& scopes : read)
    for (const py::Ref<CScope>& scope : scopes)
      if (locs.Contains(scope->loc) && scope->loc != skip_loc) return true;
  return false;
}
