// The facts of a scope, for inference. This is the one place where a question meets the scanners: what is missing is
// scanned at once, or queued if the question must not scan.
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/analysis_manager.hpp"

namespace {

// The scan coordinator, which stands on a later floor and is known here by its Python face.
class Planner {
 public:
  Planner() : planner_(FromAnalysisMgr<"fSweepPlanner">()) {}

  bool TryToScanDictNow(const CScope& scope, const ScanRequests& needed, double end_time) const {
    return py::As<bool>(Call<"TryToScanDictNow">(scope.loc, scope.name, needed, end_time));
  }
  Facts BuildInstanceScopeNoScanning(const py::Ref<CScope>& scope, double end_time) const {
    return py::As<Facts>(Call<"BuildInstanceScopeNoScanning">(scope, end_time));
  }
  void AddNeedsScanSetToQueues(const ScanRequests& needed) const { Call<"AddNeedsScanSetToQueues">(needed); }
  String PrimaryScanName() const {
    py::Object manager = py::Attr<"fAnaMgr">(planner_);
    return py::Attr<"fPrimaryScanName", String>(manager);
  }

 private:
  template <py::Text method>
  py::Object Call(const auto&... args) const {
    return py::CallMethod(planner_.get(), py::Name<method>(), args...);
  }
  py::Object planner_;
};

// One reading of one unspecialized scope.
struct FactsReading {
  CDeduceCoreImpl& engine;
  const py::Ref<CScope>& scope;
  bool primary_only;
  CInferContext& ctx;

  Facts Read() const {
    ScanRequests needed;
    Facts facts = FromCache(needed);
    if (needed.empty()) return facts;
    Planner planner;
    if (!ctx.fDontScan) return ScanNow(planner, needed) ? AfterScans() : facts;
    BuildInstanceScopes(planner, needed, facts);
    if (!needed.empty()) Queue(planner, needed);
    return facts;
  }

 private:
  Facts FromCache(ScanRequests& needed) const {
    CInfoCache& cache = engine._fInfoCache.For("GetBlockFacts");
    const size_t uses_before = cache.database_uses;
    Facts facts = cache.GetBlockFacts(scope, !primary_only, &needed);
    if (cache.database_uses != uses_before) ctx.NoteWaited();
    return facts;
  }
  Facts FromCacheAgain() const {
    ScanRequests still_needed;
    return FromCache(still_needed);
  }

  bool ScanNow(const Planner& planner, const ScanRequests& needed) const {
    bool scanned = planner.TryToScanDictNow(*scope, needed, ctx.end_time);
    ctx.NoteWaited();
    ctx.OutOfTime();  // or a scan that was cut short would pass for "there is no such name"
    return scanned;
  }
  Facts AfterScans() const {
    Facts facts = FromCacheAgain();
    return facts && facts->does_not_exist ? nullptr : facts;
  }

  // The facts of an instance need no scan when those of its class and methods are there.
  void BuildInstanceScopes(const Planner& planner, ScanRequests& needed, Facts& facts) const {
    bool built_another = false;
    needed.RemoveIf([&](const ScanRequest& request) {
      Facts built =
          request.scope->IsInstance() ? planner.BuildInstanceScopeNoScanning(request.scope, ctx.end_time) : nullptr;
      if (built && !built->does_not_exist) {
        if (request.scope == scope) facts = built;
        else built_another = true;
      }
      return bool(built);
    });
    if (built_another) facts = FromCacheAgain();  // a stub's instance is merged into this one
  }

  // What derived scans add can wait: only a missing primary scan leaves the answer incomplete.
  void Queue(const Planner& planner, const ScanRequests& needed) const {
    if (engine._fDbgLogCacheMisses) py::Print(py::ToPython(needed));
    ctx.AddToNeedsScan(needed);
    planner.AddNeedsScanSetToQueues(needed);
    if (!ctx.fIncomplete && std::ranges::count(needed, planner.PrimaryScanName(), &ScanRequest::scan_name))
      ctx.MarkAsIncomplete(CInferContext::kCannotScan);
  }
};

}  // namespace

Facts CDeduceCoreImpl::GetBlockFacts(CScope& asked, CInferContext& ctx, bool primary_only) {
  if (ScopeNameOps().IsTypeAliasPseudoName(asked.name)) return _GetTypeAliasBlockFacts(asked, ctx);
  if (ScopeNameOps().IsDefLinePseudoName(asked.name)) return _GetDefLineBlockFacts(asked, ctx);

  ScopeName specialized_name = asked.IsSpecialized() ? asked.name : ScopeName();
  py::Ref<CScope> scope = asked.Unspecialized();
  ctx.AddScopeToScopesSeen(scope);  // also when it has no facts: it may get some
  if (Places().AwaitsInspection(scope->loc)) return {};

  Facts facts = FactsReading{*this, scope, primary_only, ctx}.Read();
  if (!facts && Typing().IsSpecialFormName(*scope)) facts = Typing().GetSpecialFormInfo(*scope);
  return facts && specialized_name ? facts->SpecializedCopy(specialized_name) : facts;
}

Facts CDeduceCoreImpl::_GetDefLineBlockFacts(CScope& scope, CInferContext& ctx) {
  py::Ref<CDefLineDetails> details = Details().GetDefLineDetails(py::Ref<CScope>(&scope), ctx);
  return details ? details->GetDefLineBlockFacts(ctx) : nullptr;
}

Facts CDeduceCoreImpl::_GetTypeAliasBlockFacts(CScope& scope, CInferContext& ctx) {
  py::Ref<CTypeAliasDetails> details = Details().GetTypeAliasDetails(py::Ref<CScope>(&scope), ctx);
  return details ? details->GetTypeAliasBlockFacts(ctx) : nullptr;
}

bool CDeduceCoreImpl::GetIsDef(CScope& scope, CInferContext& ctx) {
  Facts own = scope.IsTopLevelModule() ? nullptr : GetBlockFacts(scope, ctx, true);
  if (!own) return false;
  if (own->scope_kind) return IsDefKind(own->scope_kind);

  py::Ref<CScope> parent = scope.Parent();
  Facts around = GetBlockFacts(*parent, ctx);
  InfoBytes records =
      around ? around->GetInfoBytes(String(CutSuffixes(LeafOfScopeName(scope.name)).plain)) : InfoBytes();
  if (!records) return false;
  for (const Answer& def : CSingleResolvedIter(records, *parent, *this, ctx, KindsOf(_kDefInfoOnly)))
    if (def->IsDef() && scope.name == SplitDefRecord(def->Text()).scope_name) return true;
  return false;
}
