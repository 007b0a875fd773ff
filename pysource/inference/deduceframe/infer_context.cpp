// A context's beginning and end, its time, and the terms that it is looking for.
#include "pysource/inference/deduceframe/infer_context.hpp"

#include "binding/by_name.hpp"
#include "pysource/inference/deduceframe/module_state.hpp"
#include "pysource/records/analysis_manager.hpp"

// ---- beginning and end

static py::Ref<CLogger> EnginesLogger() { return py::Attr<"fLog", py::Ref<CLogger>>(FromAnalysisMgr<"fDeduceCore">()); }

static double TimeOfAQuestion(bool logging) {
  if (!logging) return kMaxInferenceTime;
  return std::max(kMaxInferenceTime, py::As<double>(DeduceFrameGlobal(py::Name<"kLoggingInferenceTime">())));
}

py::Ref<CInferContext> CInferContext::TakeUnused(const CInferContext* parent) {
  PyObject* unused = _gUnusedInferContextImpl.get();
  while (unused && PyList_GET_SIZE(unused) > 0) {
    Py_ssize_t last = PyList_GET_SIZE(unused) - 1;
    py::Object taken = py::Object::Adopt(PyList_GET_ITEM(unused, last));
    Py_SET_SIZE(unused, last);  // keeps the list's room, which the next Done() needs again
    auto ctx = py::As<py::Ref<CInferContext>>(taken);
    // Python may have gone on with a context after its end.
    bool held_elsewhere = Py_REFCNT(taken.get()) > 2;
    if (!ctx || ctx->active_ || (held_elsewhere && parent && parent->StandsBelow(*ctx))) continue;
    if (held_elsewhere) ctx->Reset();
    return ctx;
  }
  return py::New<CInferContext>();
}

py::Ref<CInferContext> CInferContext::NewTopContext(py::Ref<CLogger> logger, double end_time, bool dont_scan) {
  py::Ref<CInferContext> top = TakeUnused(nullptr);
  top->Begin(nullptr, std::move(logger), end_time, false);
  top->fDontScan = dont_scan;
  return top;
}

py::Ref<CInferContext> CInferContext::SubContext(bool isolated) {
  py::Ref<CInferContext> child = TakeUnused(this);
  child->Begin(this, fLog, end_time, isolated);
  child->fIgnoreCache = fIgnoreCache;
  child->fDontScan = fDontScan;
  child->is_thorough = is_thorough;
  child->fMaxTermsToLookFor = fMaxTermsToLookFor;
  if (!isolated) {
    child->terms_ = terms_;
    if (shown_terms_) child->shown_terms_ = py::Object::Take(PySet_New(shown_terms_.get()));
  }
  if (fLoggingEnabled) {
    child->fLoggingPrefix = fLoggingPrefix;
    child->IncreaseLogIndent();
  }
  return child;
}

void CInferContext::Begin(CInferContext* parent, py::Ref<CLogger> logger, double deadline, bool isolated) {
  _fStartTime = GetNowTime();
  fLog = logger ? std::move(logger) : EnginesLogger();
  fLoggingEnabled = fLog && fLog->fOutputFile;
  fLoggingPrefix = String::Constant<"">();
  end_time = deadline < 0 ? _fStartTime + TimeOfAQuestion(fLoggingEnabled) : deadline;
  fParentCtx = py::Ref<CInferContext>(parent);
  depth_ = parent ? parent->depth_ + 1 : 0;
  fMaxTermsToLookFor = kMaxTriplesToLookFor;
  _fIsolatedCount = isolated;
  fIncomplete = abandoned = fIgnoreCache = fDontScan = is_thorough = got_stuck = may_keep_answers = waited_ = false;
  fReasonIncomplete = {};
  active_ = true;
}

void CInferContext::Done() {
  if (!active_) return;  // twice among the unused ones, it would serve two questions at once
  if (py::Ref<CInferContext> parent = fParentCtx) {
    _MoveDepsToParent(*parent);
    if (fNeedsScan) {
      if (!parent->fNeedsScan) parent->fNeedsScan = py::SetOf<ScanRequest>::New();
      SetUpdate(parent->fNeedsScan.get(), fNeedsScan.get());
    }
  }
  Reset();
  py::Append(_gUnusedInferContextImpl.get(), self());
}

void CInferContext::Reset() {
  active_ = waited_ = abandoned = fIncomplete = fIgnoreCache = fDontScan = is_thorough = fLoggingEnabled = false;
  end_time = _fStartTime = 0;
  depth_ = fMaxTermsToLookFor = 0;
  _fIsolatedCount = 0;
  isolated_from_.clear();
  scopes_seen_.Clear();
  resolved_imports_.Clear();
  fNeedsScan = {};
  fReasonIncomplete = {};
  fLog = {};
  fLoggingPrefix = {};
  fScopeStack = {};
  fWholeExpr = {};
  shown_terms_ = {};
  std::exchange(awaited_, {});
  std::exchange(kept_answers_, {});
  while (!terms_.empty()) {  // the end of a term can run code
    Term last = std::move(terms_.back().term);
    terms_.pop_back();
  }
  fParentCtx = {};
}

bool CInferContext::StandsBelow(const CInferContext& other) const {
  for (const CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native())
    if (ctx == &other) return true;
  return false;
}

OwnedContext::~OwnedContext() {
  if (ctx_ && py::Guard(-1, [&] { return ctx_->Done(), 0; }) < 0) PyErr_WriteUnraisable(ctx_.get());
}

// ---- time

bool CInferContext::OutOfTime() {
  if (abandoned) return true;
  double now = GetNowTime();
  if (now <= end_time) return false;
  if (fLoggingEnabled) {
    String text("Abandoning inference, out of time: end time = {:0.3f}; now = {:0.3f}");
    py::Call(fLog.OrNone(), py::Ask<"format">(text, end_time, now));
    py::Print("  stack is:");
    py::Ask<"print_stack">(py::Import("traceback"));
  }
  _Abandon();
  return true;
}

void CInferContext::_Abandon() {
  MarkAsIncomplete(kOutOfTime, false);
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) ctx->abandoned = true;
}

void CInferContext::NoteWaited() {
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) ctx->waited_ = true;
}

bool CInferContext::QuestionHasWaited() const {
  for (const CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native())
    if (ctx->waited_) return true;
  return false;
}

// ---- terms

void CInferContext::SetWholeExpr(const Term& whole_expr, bool add_to_terms_looked_for) {
  py::Assert(whole_expr && !fWholeExpr);
  fWholeExpr = whole_expr;
  if (add_to_terms_looked_for && whole_expr) LookFor(whole_expr);
}

void CInferContext::LookFor(const Term& term) {
  if (shown_terms_) py::Ask<"add">(shown_terms_, term);
  else if (!LooksFor(term)) terms_.push_back({HashOf(term), term});
}

bool CInferContext::LooksFor(const Term& term) const {
  if (shown_terms_) return py::Check(PySequence_Contains(shown_terms_.get(), term.OrNone()));
  if (terms_.empty()) return false;
  size_t hash = HashOf(term);
  return std::ranges::any_of(terms_,
                             [&](const SoughtTerm& sought) { return sought.hash == hash && sought.term == term; });
}

bool CInferContext::IsolatedIgnoringTermLookedFor(const Term& term) const {
  for (py::Ref<CInferContext> ctx(py::Object::Share(self())); ctx; ctx = ctx->fParentCtx)
    if (ctx->LooksFor(term)) return true;
  return false;
}

int CInferContext::RoomForTerms() const {
  return int(Py_ssize_t(fMaxTermsToLookFor) - (shown_terms_ ? py::Length(shown_terms_.get()) : std::ssize(terms_)));
}

Term CInferContext::_FindTopExpr(bool isolated_only) const {
  Term top;
  for (const CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) {
    if (ctx->fWholeExpr) top = ctx->fWholeExpr;
    if (isolated_only && ctx->_fIsolatedCount != 0) break;
  }
  return top;
}
