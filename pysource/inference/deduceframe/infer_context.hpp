// The context of a question to the engine: its time, the terms it is looking for, why its answer is incomplete, and
// what that rests on. Each part of a question whose answer may be cached gets a context of its own below its asker's.
//
//   SubContext sub(ctx, term);
//   Answers found = Resolve(term, sub);
//   cache.StoreCachedResult(term, result, sub);
#pragma once

#include <absl/container/flat_hash_map.h>
#include <absl/container/inlined_vector.h>

#include <vector>

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deduceframe/resolve_result.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

extern double kMaxInferenceTime;  // of one question, in seconds
inline constexpr Py_ssize_t kMaxTriplesToLookFor = 16;
inline constexpr Py_ssize_t kMaxTriplesWhenAskedAgain = 2 * kMaxTriplesToLookFor;

// Why an answer is incomplete: one of the constants of CInferContext. Empty for a complete answer.
class Reason : public py::Object {
 public:
  Reason() = default;
  explicit Reason(py::Object interned) : Object(std::move(interned)) {}
  friend bool operator==(const Reason& a, const Reason& b) { return a.get() == b.get(); }
};
template <py::Text text>
struct KnownReason {
  operator Reason() const { return Reason(py::Object::Share(py::Name<text>())); }
  friend bool operator==(const Reason& reason, KnownReason) { return reason.get() == py::Name<text>(); }
};
template <>
struct py::Convert<Reason> : py::Convert<py::Object> {
  static Reason From(PyObject* o, const char* name);
};

// The scopes or the imports that a context has gathered.
template <class T>
class Dependencies {
 public:
  DependencySet<T> All();
  void Add(const T& item) { Own().Add(item); }
  void Update(const DependencySet<T>& items);  // a set that others hold too, and that may come again
  void MoveTo(Dependencies& parent);
  GrowingSet<T>& Own();
  void Clear();
  PyObject* get() const { return own_.get(); }  // for the cycle collector

 private:
  friend struct InferContextFaces;
  DependencySet<T> borrowed_;  // as long as one set is all there is
  GrowingSet<T> own_;
  bool frozen_ = false;  // the own set was handed out as it is now
  OrderedSet<DependencySet<T>, 4> merged_;
};

class CInferContext final : public py::Instance {
 public:
  static constexpr KnownReason<"out-of-time"> kOutOfTime{};
  static constexpr KnownReason<"recursive-inference"> kRecursiveInference{};
  static constexpr KnownReason<"cannot-scan"> kCannotScan{};
  static constexpr KnownReason<"too-many-terms"> kTooManyTerms{};
  static constexpr KnownReason<"missing-import-star"> kMissingImportStar{};
  static constexpr KnownReason<"unresolved-base-class"> kUnresolvedBaseClass{};

  py::Ref<CInferContext> fParentCtx;
  Term fWholeExpr;
  double end_time = 0;
  double _fStartTime = 0;
  int fMaxTermsToLookFor = 0;
  bool abandoned = false;  // for lack of time
  bool fIncomplete = false;
  bool fIgnoreCache = false;
  bool fDontScan = false;
  bool is_thorough = false;  // takes no answer that was cut short for others, even in idle time
  bool got_stuck = false;    // of the outermost whole expression: a term had no room and, in the end, little is found
  bool may_keep_answers = false;  // of contexts below: it lasts just as long as its whole expression is looked for
  bool fLoggingEnabled = false;
  Reason fReasonIncomplete;
  py::Ref<CLogger> fLog;

  PY_COLLECTED(py::Instance, fParentCtx, fWholeExpr, fReasonIncomplete, fLog, fLoggingPrefix, fScopeStack, fNeedsScan,
               shown_terms_, scopes_seen_, resolved_imports_)

  // ---- beginning and end. Take the guards below: they call Done() on every way out.
  // A negative end_time: the usual time from now. Without a logger it has the engine's.
  static py::Ref<CInferContext> NewTopContext(py::Ref<CLogger> logger, double end_time = -1.0, bool dont_scan = false);
  py::Ref<CInferContext> SubContext(bool isolated = false);
  void Done();                          // hands what it rests on to its parent, and is kept for the next question
  int Depth() const { return depth_; }  // how many contexts stand above it

  // ---- time
  bool OutOfTime();  // abandons the whole question when it is
  void _Abandon();
  // The question spent time on scans or the database: what it leaves unfinished may well be finished next time.
  void NoteWaited();
  bool QuestionHasWaited() const;
  bool HasWaited() const { return waited_; }  // itself, or a context below it

  // ---- terms that are being looked for here and above, up to an isolated context
  void SetWholeExpr(const Term& whole_expr, bool add_to_terms_looked_for);
  void LookFor(const Term& term);
  bool LooksFor(const Term& term) const;
  bool IsolatedIgnoringTermLookedFor(const Term& term) const;  // anywhere in the chain
  int RoomForTerms() const;                                    // how many more may be looked for: too many at 0 or less
  // Whether a term that is sought here, or without a context, is a question of its own, and no part of a list or scan.
  static bool IsQuestionOfItsOwn(const CInferContext* asker) {
    return !asker || (!asker->fParentCtx && !asker->fDontScan && asker->RoomForTerms() == kMaxTriplesToLookFor);
  }
  Term _FindTopExpr(bool isolated_only) const;
  // Where the text that is being resolved stands: its initial part, the arguments and subscripts behind it.
  CScope& ScopeOfWholeExpr() const { return fWholeExpr.For("scope").scope.For("ExprIn"); }

  // ---- incompleteness. It travels up the chain until a context is isolated from its reason
  void MarkAsIncomplete(const Reason& reason, bool stop_at_isolated = true);
  void MarkIncompleteForRecursiveInference(const Term& term);  // up to the context that owns the term, which isn't
  void MarkIncompleteForTooManyTerms();
  void MarkIncompleteForUnresolvedBaseClass() { MarkAsIncomplete(kUnresolvedBaseClass); }
  void ClearIncomplete();
  void StartIsolating(const Reason& reason);
  void EndIsolating(const Reason& reason, bool propagate_incomplete_up = true);

  // ---- answers that no cache may have. Within a circle, as of `a = b` and `b = a`, they lack what is still being
  // looked for above. Until that is found they hold: else a circle of many names would be followed anew along each way
  // through it. What was cut short holds for all who have no more room.
  py::Ref<CResolveResult> FindKept(const Term& term);     // empty when there is none, or the asker may get further
  void KeepWhileAwaited(py::Ref<CResolveResult> result);  // what was found for its own whole expression, if it is such

  // ---- what the answer rests on
  ScopeSet ScopesSeen() { return scopes_seen_.All(); }
  ImportSet ResolvedImports() { return resolved_imports_.All(); }
  void AddScopeToScopesSeen(const py::Ref<CScope>& scope) {
    if (!scope->fStableLoc || !scope->fPrimaryScanned) scopes_seen_.Add(scope->Unspecialized());
  }
  void AddResolvedImport(const Location& from_loc, const String& name, const Location& target_loc);
  void UpdateScopesSeen(const ScopeSet& scopes_seen) { scopes_seen_.Update(scopes_seen); }
  void UpdateResolvedImports(const ImportSet& resolved_imports) { resolved_imports_.Update(resolved_imports); }
  void AddToNeedsScan(const ScanRequests& to_add_set);
  bool NeedsScans() const { return !fNeedsScan.empty(); }
  ScanRequests NeededScans() const;  // sorted

  // ---- the log. ctx.Log("Resolving: %r", term): nothing is converted or formatted while it is off
  void Log(std::string_view text, const auto&... args) {
    if (fLoggingEnabled) [[unlikely]]
      WriteToLog(py::MakeStr(text), py::MakeTuple(py::ToPython(args)...));
  }
  void IncreaseLogIndent();
  void DecreaseLogIndent();
  void BeginSubStep(const auto& fully_scoped_part) {
    Log("Begin sub step: %r", fully_scoped_part);
    IncreaseLogIndent();
  }
  void EndSubStep(const auto& resolved) {
    DecreaseLogIndent();
    Log("End sub step: %r", resolved);
  }
  int _PrintCtxStack() const;
  void _DbgDisableTimeChecks();

 private:
  friend struct InferContextFaces;

  struct SoughtTerm {
    size_t hash;
    Term term;
  };
  struct KeptAnswer {
    py::Ref<CResolveResult> result;
    std::vector<Term> awaited;
    bool is_cut_short;
    int room;
    ScopeSet scopes;
    ImportSet imports;
  };
  std::vector<SoughtTerm> terms_;
  std::vector<Term> awaited_;  // what contexts above are still looking for, and this one's answer lacks
  absl::flat_hash_map<Term, KeptAnswer> kept_answers_;
  py::Object shown_terms_;  // once Python has asked for them as a set, that counts

  Py_ssize_t _fIsolatedCount = 0;
  absl::InlinedVector<std::pair<Reason, Py_ssize_t>, 1> isolated_from_;  // with counts; none: from all reasons

  Dependencies<py::Ref<CScope>> scopes_seen_;
  Dependencies<ResolvedImport> resolved_imports_;
  py::SetOf<ScanRequest> fNeedsScan;

  py::Object fLoggingPrefix;
  py::Object fScopeStack;  // a list for Python's use, made when it asks
  int depth_ = 0;
  bool active_ = false;
  bool waited_ = false;

  static py::Ref<CInferContext> TakeUnused(const CInferContext* parent);
  void Begin(CInferContext* parent, py::Ref<CLogger> logger, double end_time, bool isolated);
  void Reset();
  bool StandsBelow(const CInferContext& other) const;  // or is it
  bool Isolated(const Reason& reason) const;
  void _MoveDepsToParent(CInferContext& parent);
  void WriteToLog(const py::Object& text, const py::Object& args);
};

// ---- guards

// A context that is Done() on every way out. It is passed on as the CInferContext& that it stands for.
class OwnedContext {
 public:
  explicit OwnedContext(py::Ref<CInferContext> ctx) : ctx_(std::move(ctx)) {}  // as from the engine's NewContext
  OwnedContext(const OwnedContext&) = delete;
  ~OwnedContext();

  operator CInferContext&() const { return *ctx_; }
  CInferContext& operator*() const { return *ctx_; }
  CInferContext* operator->() const { return &*ctx_; }

 private:
  py::Ref<CInferContext> ctx_;
};

class SubContext : public OwnedContext {
 public:
  enum Isolated { kIsolated };  // knows of no term looked for above it, and keeps its incompleteness to itself

  explicit SubContext(CInferContext& parent) : OwnedContext(parent.SubContext()) {}
  explicit SubContext(const SubContext& parent) : SubContext(*parent) {}
  SubContext(CInferContext& parent, Isolated) : OwnedContext(parent.SubContext(true)) {}
  SubContext(CInferContext& parent, const Term& looked_for) : SubContext(parent) {  // as its whole expression
    (*this)->SetWholeExpr(looked_for, true);
  }
};

// While it lives, an incompleteness for this reason stays in the context; at its end one that is left travels on.
class Isolation {
 public:
  Isolation(CInferContext& ctx, Reason reason) : ctx_(ctx), reason_(std::move(reason)) { ctx.StartIsolating(reason_); }
  Isolation(const Isolation&) = delete;
  ~Isolation() { ctx_.EndIsolating(reason_); }

 private:
  CInferContext& ctx_;
  Reason reason_;
};

// While it lives one more term may be looked for: for a term that is no step deeper, such as the prefix of another.
class ExtraTerm {
 public:
  explicit ExtraTerm(CInferContext& ctx) : ctx_(ctx) { ++ctx.fMaxTermsToLookFor; }
  ExtraTerm(const ExtraTerm&) = delete;
  ~ExtraTerm() { --ctx_.fMaxTermsToLookFor; }

 private:
  CInferContext& ctx_;
};

// While it lives the context's log is indented by a further step.
class LogIndent {
 public:
  explicit LogIndent(CInferContext& ctx) : ctx_(ctx) { ctx.IncreaseLogIndent(); }
  LogIndent(const LogIndent&) = delete;
  ~LogIndent();

 private:
  CInferContext& ctx_;
};
