// Why an answer is incomplete, and how far up the chain of contexts that travels.
#include "binding/by_name.hpp"
#include "pysource/inference/deduceframe/infer_context.hpp"
#include "pysource/text/textkit/textkit.hpp"

Reason py::Convert<Reason>::From(PyObject* o, const char*) {
  return Reason(PyUnicode_CheckExact(o) ? ::Intern(o) : Object::ShareUnlessNone(o));
}

bool CInferContext::Isolated(const Reason& reason) const {
  if (_fIsolatedCount == 0) return false;
  if (isolated_from_.empty() || !reason) return true;
  return std::ranges::any_of(isolated_from_, [&](const auto& counted) { return counted.first == reason; });
}

void CInferContext::MarkAsIncomplete(const Reason& reason, bool stop_at_isolated) {
  if (fIncomplete && stop_at_isolated) return;
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) {
    if (!ctx->fIncomplete) {
      ctx->fIncomplete = true;
      ctx->fReasonIncomplete = reason;
    }
    if (stop_at_isolated && ctx->Isolated(reason)) return;
  }
}

void CInferContext::MarkIncompleteForRecursiveInference(const Term& term) {
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) {
    if (ctx->fWholeExpr == term) return;
    ctx->fIncomplete = true;
    ctx->fReasonIncomplete = kRecursiveInference;
    if (!std::ranges::count(ctx->awaited_, term)) ctx->awaited_.push_back(term);
    if (ctx->Isolated(kRecursiveInference)) break;
  }
  py::Print("Unable to find whole expression");
  _PrintCtxStack();
}

void CInferContext::MarkIncompleteForTooManyTerms() {
  Term top = _FindTopExpr(true);
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) {
    if (ctx->fWholeExpr == top) return void(ctx->got_stuck = true);
    ctx->fIncomplete = true;
    ctx->fReasonIncomplete = kTooManyTerms;
  }
  if (!py::gAssertions) return;
  py::Print("Unable to find top of ctx stack");
  _PrintCtxStack();
}

void CInferContext::ClearIncomplete() {
  py::Assert(fReasonIncomplete != kOutOfTime);
  Reason reason = fReasonIncomplete;
  if (!reason) return;
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) {
    ctx->fIncomplete = false;
    ctx->fReasonIncomplete = {};
    if (ctx->Isolated(reason)) return;
  }
}

void CInferContext::StartIsolating(const Reason& reason) {
  ++_fIsolatedCount;
  for (auto& [isolated_from, count] : isolated_from_)
    if (isolated_from == reason) return void(++count);
  isolated_from_.emplace_back(reason, 1);
}

void CInferContext::EndIsolating(const Reason& reason, bool propagate_incomplete_up) {
  --_fIsolatedCount;
  auto counted = std::ranges::find_if(isolated_from_, [&](const auto& pair) { return pair.first == reason; });
  if (counted != isolated_from_.end() && --counted->second <= 0) isolated_from_.erase(counted);
  if (_fIsolatedCount == 0 && propagate_incomplete_up && fIncomplete && fParentCtx)
    fParentCtx->MarkAsIncomplete(fReasonIncomplete);
}

// By the nearest context whose own term was asked for again, or else by the outermost.
void CInferContext::KeepWhileAwaited(py::Ref<CResolveResult> result) {
  const bool is_cut_short = fReasonIncomplete == kTooManyTerms;
  const bool is_of_circle = fReasonIncomplete == kRecursiveInference && !awaited_.empty();
  if (abandoned || (!is_cut_short && !is_of_circle)) return;
  CInferContext* keeper = nullptr;
  for (CInferContext* ctx = fParentCtx.native(); ctx; ctx = ctx->fParentCtx.native()) {
    if (ctx->may_keep_answers) keeper = ctx;
    if (std::ranges::count(awaited_, ctx->fWholeExpr)) break;
  }
  if (!keeper) return;
  KeptAnswer answer{std::move(result),          awaited_,     is_cut_short,
                    fParentCtx->RoomForTerms(), ScopesSeen(), ResolvedImports()};
  std::swap(keeper->kept_answers_[fWholeExpr], answer);  // the end of an earlier one can run code
}

py::Ref<CResolveResult> CInferContext::FindKept(const Term& term) {
  auto looks_for = [&](const Term& awaited) { return LooksFor(awaited); };
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) {
    auto found = ctx->kept_answers_.find(term);
    if (found == ctx->kept_answers_.end()) continue;
    const KeptAnswer answer = found->second;
    if (RoomForTerms() > answer.room || !std::ranges::all_of(answer.awaited, looks_for)) return {};
    UpdateScopesSeen(answer.scopes);
    UpdateResolvedImports(answer.imports);
    for (const Term& awaited : answer.awaited) MarkIncompleteForRecursiveInference(awaited);
    if (answer.is_cut_short) MarkIncompleteForTooManyTerms();
    return answer.result;
  }
  return {};
}
