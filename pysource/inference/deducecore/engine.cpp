// The engine's life, and the entry of every question: the cache, and the limits within which an answer is sought.
#include "pysource/inference/deducecore/engine.hpp"

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/inference/canonicalize/canonicalize.hpp"
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/inference/deducequirks/deducequirks.hpp"

namespace {

template <class T>
py::Ref<T> Make(auto&&... args) {
  py::Ref<T> made = py::New<T>();
  made->Init(std::forward<decltype(args)>(args)...);
  return made;
}

// The limit on terms doesn't bound a question's depth: prefixes aren't counted, and an isolated context counts anew.
constexpr int kMaxContextDepth = 500;

// Nor does that bound the stack, of which each context can take much for the syntax tree that it walks.
class StackInUse {
 public:
  StackInUse() {
    if (users_++ == 0) top_ = Here();
  }
  StackInUse(const StackInUse&) = delete;
  ~StackInUse() { --users_; }
  static bool IsTooMuch() { return users_ > 0 && top_ - Here() > kMaxBytes; }

 private:
  static constexpr intptr_t kMaxBytes = 3 << 20;
  static intptr_t Here() { return reinterpret_cast<intptr_t>(__builtin_frame_address(0)); }
  static inline int users_ = 0;
  static inline intptr_t top_ = 0;
};

// Whether the question may look for one more term. If not, its contexts are marked with the reason.
bool MayGoDeeper(CInferContext& ctx) {
  if (ctx.Depth() + 1 >= kMaxContextDepth || StackInUse::IsTooMuch()) ctx._Abandon();
  if (ctx.OutOfTime()) return false;
  if (ctx.RoomForTerms() > 0) return true;
  ctx.MarkIncompleteForTooManyTerms();
  return false;
}

}  // namespace

void CDeduceCoreImpl::Init(const py::Object& py_engine, const py::Object& ana_mgr) {
  CDestroyable::Init();
  _fAnalysisFactory = py::Attr<"fAnalysisFactory">(ana_mgr);
  _fInfoCache = py::Attr<"fInfoCache", py::Ref<CInfoCache>>(ana_mgr);
  _fLocCache = py::Attr<"fLocCache", py::Ref<CPlaceStash>>(ana_mgr);
  _fPyEngine = py_engine;

  py::Ref<CDeduceCore> engine(this);
  _fIsDefinedSupport = Make<CIsDefinedSupport>(engine, _fLocCache);
  _fTypingGenericSupport = Make<CTypingGenericSupport>(*this, ana_mgr.get());
  _fDetailsStore = Make<_CDetailsStoreImpl>(engine, _fTypingGenericSupport);
  _fCallableSupport = Make<CCallableSupport>(*this, Typing(), Details());
  _fLiteralSupport = Make<CLiteralSupport>(*this);
  _fSpecialCasedTypesSupport = Make<CSpecialCasedTypesSupport>(engine, _fTypingGenericSupport);

  _fResolvedCache = CContextAwareCache::New("_fResolvedCache", 40000);
  _fInstanceScopeListCache = CContextAwareCache::New("_fInstanceScopeListCache", 40000);
  _fAllValueCache = CContextAwareCache::New("_fAllValueCache", 2000);
  _fPrimaryLocForImportName = _fPrimaryLocForImportName.New();

  _fDbgLogCacheMisses = _fDbgSaveAllTermsResolved = false;
  _fDbgTermsResolved = py::SetOf<Term>::New();
  _fResolveCount = _fIncompleteResolveCount = _fResolveImplCount = 0;

  _fSimpleConditionEvaluator = Make<CSimpleConditionEvaluator>(this);
  fLog = py::Attr<"fLog", py::Ref<CLogger>>(py_engine);
}

void CDeduceCoreImpl::ClearAllCaches() {
  for (const auto& cache : {_fResolvedCache, _fInstanceScopeListCache, _fAllValueCache}) cache.For("Clear").Clear();
  _fPrimaryLocForImportName.Clear();
  std::exchange(ran_out_of_time_, {});
  _fCallableSupport.For("Clear").Clear();
}

void CDeduceCoreImpl::_destroy_impl() {
  const py::Ref<CDestroyable> owned[] = {_fResolvedCache,  _fInstanceScopeListCache,  _fAllValueCache,
                                         _fDetailsStore,   _fTypingGenericSupport,    _fCallableSupport,
                                         _fLiteralSupport, _fSpecialCasedTypesSupport};
  for (const auto& part : owned)
    if (part) part->destroy();  // a constructor that failed leaves some out
}

py::Ref<CInferContext> CDeduceCoreImpl::NewContext(double end_time, bool dont_scan,
                                                   const std::vector<Term>& terms_looked_for) {
  py::Ref<CInferContext> ctx = CInferContext::NewTopContext(fLog, end_time, dont_scan);
  for (const Term& term : terms_looked_for)
    if (term) ctx->LookFor(term);
  return ctx;
}

Result CDeduceCoreImpl::ResolveToResult(const Term& term, CInferContext* ctx) {
  ++_fResolveCount;
  if (!Places().GetBuiltinLoc()) [[unlikely]] {
    py::Print("Resolve() called when builtins loc is None");
    return NoAnswers();
  }
  if (!term) [[unlikely]]
    py::NoneHasNo("type_hint");
  if (ctx && ctx->abandoned) return NoAnswers();
  if (ctx && ctx->LooksFor(term)) {  // before the cache: what is stored must not depend on what happened to be there
    ctx->MarkIncompleteForRecursiveInference(term);
    return NoAnswers();
  }

  if (!ctx || !ctx->fIgnoreCache) {
    if (Result cached = ResolvedCache().FindCachedResult<Result>(term, ctx)) {
      if (ctx && ctx->fLoggingEnabled) [[unlikely]] {
        ctx->Log("  Resolving: %r", term);
        ctx->Log("  Returning cached resolved: %r", cached);
      }
      return cached;
    }
    if (Result found = ctx ? ctx->FindKept(term) : nullptr) return found;
    if (_fDbgLogCacheMisses && _fDbgTermsResolved.Contains(term)) py::Print(py::Format("Cache miss: %R", term.get()));
  }

  if (ctx && !MayGoDeeper(*ctx)) return NoAnswers();
  OwnedContext own_ctx(ctx ? ctx->SubContext() : NewContext());
  Result result = ComputeAndStore(term, own_ctx);
  own_ctx->KeepWhileAwaited(result);
  const bool is_stuck = own_ctx->got_stuck && !own_ctx->abandoned;
  return is_stuck && CInferContext::IsQuestionOfItsOwn(ctx) ? ResolveWithMoreRoom(term, result, own_ctx) : result;
}

// How far a question gets with its room for terms depends on what is in the cache, and after a restart that is nothing.
// So one that got stuck before it found anything is asked again.
Result CDeduceCoreImpl::ResolveWithMoreRoom(const Term& term, const Result& known, CInferContext& stuck) {
  constexpr double kSeconds = 0.1;
  OwnedContext ctx(NewContext(std::min(stuck.end_time, GetNowTime() + kSeconds)));
  ctx->fMaxTermsToLookFor = kMaxTriplesWhenAskedAgain;
  ctx->fIgnoreCache = stuck.fIgnoreCache;
  OwnedContext own_ctx(ctx->SubContext());
  Result result = ComputeAndStore(term, own_ctx);
  // The time may have gone to a pause of the whole process, so a term is given up only when it runs out of it twice.
  if (own_ctx->abandoned && ran_out_of_time_.insert(term).second) return known;
  if (own_ctx->abandoned || result->resolved.size() < known->resolved.size()) {
    ResolvedCache().StoreCachedResult(term, known, stuck);  // the second attempt has taken its place
    return known;
  }
  if (own_ctx->fIncomplete) stuck.MarkAsIncomplete(own_ctx->fReasonIncomplete);
  stuck.UpdateScopesSeen(own_ctx->ScopesSeen());
  stuck.UpdateResolvedImports(own_ctx->ResolvedImports());
  stuck.AddToNeedsScan(own_ctx->NeededScans());
  return result;
}

Result CDeduceCoreImpl::ComputeAndStore(const Term& term, CInferContext& own_ctx) {
  StackInUse stack;
  own_ctx.SetWholeExpr(term, true);
  own_ctx.may_keep_answers = true;
  own_ctx.Log("Resolving: %r", term);
  Result result = [&] {
    LogIndent indent(own_ctx);
    return term->type_hint ? _ResolveHintImpl(term, own_ctx) : _ResolveImpl(term, own_ctx);
  }();
  auto says_little = [](const Answer& single) { return single->IsNone() || single->ClassNameMatches("Any"); };
  own_ctx.got_stuck &= std::ranges::all_of(result->resolved, says_little);
  if (!result->resolved.empty()) {
    if (result->belongs_to_term) result = result->Twin();  // "(x)" got that of "x"
    result->belongs_to_term = true;
  }

  if (own_ctx.fIncomplete) {
    ++_fIncompleteResolveCount;
    own_ctx.Log("Resolve incomplete: %r: %r", own_ctx.fReasonIncomplete, term);
    if (_fDbgLogCacheMisses)
      py::Print(py::Format("Resolve incomplete: %R: %R", own_ctx.fReasonIncomplete.OrNone(), term.get()));
  }
  ResolvedCache().StoreCachedResult(term, result, own_ctx);
  if (_fDbgSaveAllTermsResolved || _fDbgLogCacheMisses) _fDbgTermsResolved.Add(term);
  if (own_ctx.fLoggingEnabled) own_ctx.Log("Returning resolved: %r for %r", result->ResolvedAsFrozenset(), term);
  return result;
}

Answers CDeduceCoreImpl::ReduceResolved(const Answers& resolved, bool keep_any, bool keep_hints, CInferContext& ctx) {
  return ReduceAnswers(*this, resolved, {.keep_hints = keep_hints, .keep_any = keep_any}, ctx);
}
