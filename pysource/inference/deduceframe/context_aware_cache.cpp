#include "pysource/inference/deduceframe/context_aware_cache.hpp"

#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"
#include "pysource/inference/deduceframe/module_state.hpp"

namespace {

using Circumstances = CScopeDependantCache::Circumstances;

// Being abandoned counts for more than what the context was marked with before, or has been cleared of since.
Reason ReasonOf(const CInferContext& ctx) { return ctx.abandoned ? CInferContext::kOutOfTime : ctx.fReasonIncomplete; }

// How many terms the asker may look for. A question of its own that gets stuck is asked again with more.
int RoomOf(const CInferContext* asker) {
  return CInferContext::IsQuestionOfItsOwn(asker) ? int(kMaxTriplesWhenAskedAgain) : asker->RoomForTerms();
}

// The same for who may take an answer that was cut short. One that was found inside a question may also lack what that
// was looking for: capped below the full room, it serves neither a question nor a name in a list.
int RoomToStore(const CInferContext* asker) {
  const int room = RoomOf(asker);
  return asker && room < asker->fMaxTermsToLookFor ? std::min(room, int(kMaxTriplesToLookFor) - 1) : room;
}

// Where functions call in circles nearly all is cut short somewhere, and rests on many scopes. One who asks in idle
// time takes such an answer as it is, since all others would follow it again, too. A mere chain of calls rests on few.
bool TakesStumps(const CInferContext* ctx, const ScopeSet& scopes) {
  return ctx && ctx->fDontScan && !ctx->is_thorough && scopes.size() > 24;
}

}  // namespace

py::Ref<CContextAwareCache> CContextAwareCache::New(const char* name, int cache_size) {
  auto cache = py::New<CContextAwareCache>();
  cache->Init(String(name), cache_size);
  return cache;
}

void CContextAwareCache::Init(String name, int cache_size) {
  CDestroyable::Init();
  _destroy_impl();
  _fScopeDependentCache = py::New<CScopeDependantCache>();
  _fScopeDependentCache->Init(std::move(name), cache_size);
}

void CContextAwareCache::_destroy_impl() {
  if (py::Ref<CScopeDependantCache> entries = _fScopeDependentCache) entries->destroy();
  std::exchange(_fInternedImports, {});
}

void CContextAwareCache::Clear() {
  Entries().Clear();
  std::exchange(_fInternedImports, {});
}

CScopeDependantCache& CContextAwareCache::Entries() const { return _fScopeDependentCache.For("LookupInCache"); }

py::Object CContextAwareCache::FindCachedResult(const py::Object& key, CInferContext* parent_ctx) {
  const CScopeDependantCache::Entry* entry = Entries().LookupInCache(key);
  if (!entry || !entry->circumstances) return {};
  py::Object result = entry->value;
  Reason reason(entry->circumstances->reason);

  ScopeSet scopes = entry->scopes;
  ImportSet imports = entry->circumstances->imports;
  const int room = entry->circumstances->room;
  if (RoomOf(parent_ctx) > room && !TakesStumps(parent_ctx, scopes)) return {};  // gets further
  if (!parent_ctx) return result;

  parent_ctx->UpdateScopesSeen(scopes);
  parent_ctx->UpdateResolvedImports(imports);
  if (reason && !parent_ctx->fReasonIncomplete) parent_ctx->MarkAsIncomplete(reason);
  if (room != Circumstances::kEnoughRoom)
    parent_ctx->MarkIncompleteForTooManyTerms();  // whatever its reason was, its answer depends on its room
  return result;
}

// What is left unfinished for lack of time is kept only if it had a good share of the time to itself: then the next
// asker would get no further.
bool CContextAwareCache::IsTooIncompleteToStore(const CInferContext& ctx) {
  if (!ctx.fIncomplete && !ctx.abandoned) return false;
  if (ctx.abandoned && ctx.QuestionHasWaited()) return true;
  Reason reason = ReasonOf(ctx);
  if (reason == CInferContext::kOutOfTime) return GetNowTime() - ctx._fStartTime < 0.5 * kMaxInferenceTime;
  return reason == CInferContext::kRecursiveInference || reason == CInferContext::kCannotScan;
}

void CContextAwareCache::StoreCachedResult(const py::Object& key, const py::Object& result, CInferContext& sub_ctx,
                                           bool ignore_scopes_seen) {
  if (IsTooIncompleteToStore(sub_ctx)) return Entries().RemoveFromCache(key);
  Circumstances circumstances;
  const Reason reason = ReasonOf(sub_ctx);
  circumstances.reason = reason;
  const bool is_cut_short = reason == CInferContext::kTooManyTerms;
  if (is_cut_short || sub_ctx.got_stuck) circumstances.room = RoomToStore(sub_ctx.fParentCtx.native());
  if (is_cut_short && TakesStumps(&sub_ctx, sub_ctx.ScopesSeen())) circumstances.room = 0;
  ScopeSet scopes;
  if (!ignore_scopes_seen) {
    circumstances.imports = InternImports(sub_ctx.ResolvedImports());
    scopes = sub_ctx.ScopesSeen();
  }
  Entries().AddToCache(key, result, std::move(scopes), std::move(circumstances));
}

bool CContextAwareCache::UpdateCachedResult(const py::Object& key, const py::Object& result, CInferContext& sub_ctx) {
  if (IsTooIncompleteToStore(sub_ctx) || ReasonOf(sub_ctx) == CInferContext::kTooManyTerms) return false;
  const CScopeDependantCache::Entry* entry = Entries().LookupInCache(key);
  if (!entry || !entry->circumstances || entry->value.get() != result.get()) return false;

  ScopeSet scopes = entry->scopes;
  Circumstances circumstances = *entry->circumstances;
  if (!circumstances.reason) circumstances.reason = ReasonOf(sub_ctx);
  scopes.Add(sub_ctx.ScopesSeen());
  circumstances.imports.Add(sub_ctx.ResolvedImports());
  circumstances.imports = InternImports(circumstances.imports);
  Entries().AddToCache(key, result, std::move(scopes), std::move(circumstances));
  return true;
}

ImportSet CContextAwareCache::InternImports(const ImportSet& imports) {
  if (imports.empty()) return {};
  if (std::ssize(_fInternedImports) > py::As<Py_ssize_t>(DeduceFrameGlobal(py::Name<"kMaxInternedImports">())))
    std::exchange(_fInternedImports, {});
  return *_fInternedImports.insert(imports).first;
}
