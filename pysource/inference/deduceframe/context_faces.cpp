// What Python sees of a context. It may read and set every field, so those that are native inside are made for it.
#include "pysource/inference/deduceframe/infer_context.hpp"
#include "pysource/inference/deduceframe/module_state.hpp"

struct InferContextFaces {
  using Ctx = CInferContext;

  static void Init(Ctx& ctx, double end_time, PyObject* terms, py::Ref<Ctx> parent, py::Ref<CLogger> logger,
                   bool ignore_cache, bool dont_scan, int max_terms, bool isolated, const Term& whole_expr) {
    py::Object given_terms = py::Object::Take(PySequence_Tuple(terms));
    RefuseCircle(ctx, parent);
    ctx.Reset();
    ctx.Begin(parent.native(), std::move(logger), end_time, isolated);
    ctx.fIgnoreCache = ignore_cache;
    ctx.fDontScan = dont_scan;
    ctx.fMaxTermsToLookFor = max_terms;
    for (const py::Object& term : py::Each(given_terms.get())) {
      if (py::NativeOrNull<CFullyScopedName>(term.get())) ctx.LookFor(Term(term));
      else py::Check(PySet_Add(ShownTerms(ctx).OrNone(), term.get()));
    }
    if (whole_expr) ctx.SetWholeExpr(whole_expr, true);
  }

  static void RefuseCircle(Ctx& ctx, const py::Ref<Ctx>& parent) {
    if (parent && parent->StandsBelow(ctx)) py::Raise(PyExc_ValueError, "a context cannot stand below itself");
  }
  static void SetParent(Ctx& ctx, py::Ref<Ctx> parent) {
    RefuseCircle(ctx, parent);
    ctx.depth_ = parent ? parent->depth_ + 1 : 0;
    ctx.fParentCtx = std::move(parent);
  }

  // ---- terms, reasons, and the list that is Python's alone

  static py::Object ShownTerms(Ctx& ctx) {
    if (!ctx.shown_terms_ && ctx.active_) {
      ctx.shown_terms_ = py::MakeSet();
      for (const Ctx::SoughtTerm& sought : std::exchange(ctx.terms_, {})) ctx.LookFor(sought.term);
    }
    return ctx.shown_terms_;
  }
  static void SetTerms(Ctx& ctx, py::Set terms) {
    std::exchange(ctx.terms_, {});
    ctx.shown_terms_ = py::Object::Share(terms);
  }
  static bool IsLookedForAnywhere(Ctx& start, PyObject* term) {
    for (py::Ref<Ctx> ctx(&start); ctx; ctx = ctx->fParentCtx)
      if (py::Check(PySequence_Contains(ShownTerms(*ctx).OrNone(), term))) return true;
    return false;
  }

  static py::DictOf<Reason, Py_ssize_t> IsolatedFrom(Ctx& ctx) {
    if (ctx.isolated_from_.empty()) return {};
    auto counts = py::DictOf<Reason, Py_ssize_t>::New();
    for (const auto& [reason, count] : decltype(ctx.isolated_from_)(ctx.isolated_from_)) counts.Set(reason, count);
    return counts;
  }
  static void SetIsolatedFrom(Ctx& ctx, const py::DictOf<Reason, Py_ssize_t>& counts) {
    decltype(ctx.isolated_from_) given;
    for (auto counted : counts) given.push_back(std::move(counted));
    ctx.isolated_from_.swap(given);
  }

  static py::Object ScopeStack(Ctx& ctx) {
    if (!ctx.fScopeStack && ctx.active_) ctx.fScopeStack = py::MakeList();
    return ctx.fScopeStack;
  }

  // ---- the scopes seen and the resolved imports, each in the same way

  template <class T, Dependencies<T> Ctx::*kind>
  struct Gathered {
    static py::SetOf<T> MakeOwn(Ctx& ctx) { return ((ctx.*kind).own_ ? (ctx.*kind).own_ : (ctx.*kind).Own()).Show(); }
    static void Update(Ctx& ctx, PyObject* items) {
      if (py::Length(items) == 0) return;
      if (PyFrozenSet_CheckExact(items)) (ctx.*kind).Update(py::As<DependencySet<T>>(items));
      else (ctx.*kind).Own().Add(py::As<DependencySet<T>>(items));
    }

    static py::SetOf<T> Own(Ctx& ctx) { return (ctx.*kind).own_.Show(); }
    static void SetOwn(Ctx& ctx, py::Set items) { (ctx.*kind).own_.Assign(items); }

    static py::Object Borrowed(Ctx& ctx) {
      return (ctx.*kind).borrowed_.empty() ? py::Object() : (ctx.*kind).borrowed_.AsFrozenset();
    }
    static void SetBorrowed(Ctx& ctx, py::FrozenSet items) {
      (ctx.*kind).borrowed_ = py::As<std::optional<DependencySet<T>>>(items.get()).value_or(DependencySet<T>());
    }

    // A snapshot is never anything but the own set as it is.
    static py::Object Snapshot(Ctx& ctx) {
      return (ctx.*kind).frozen_ && (ctx.*kind).own_ ? (ctx.*kind).All().AsFrozenset() : py::Object();
    }
    static void SetSnapshot(Ctx& ctx, py::FrozenSet items) { (ctx.*kind).frozen_ = !items.IsNone(); }

    static py::SetOf<DependencySet<T>> Merged(Ctx& ctx) {
      auto merged = (ctx.*kind).merged_;
      return merged.empty() ? nullptr : py::SetOf<DependencySet<T>>::Of(merged);
    }
    static void SetMerged(Ctx& ctx, py::Set sets) {
      decltype(Dependencies<T>::merged_) merged;
      for (const auto& set : py::As<py::SetOf<DependencySet<T>>>(sets.get())) merged.Add(set);
      (ctx.*kind).merged_ = std::move(merged);
    }
  };
  using SeenScopes = Gathered<py::Ref<CScope>, &Ctx::scopes_seen_>;
  using Imports = Gathered<ResolvedImport, &Ctx::resolved_imports_>;

  static void AddScope(Ctx& ctx, const py::Ref<CScope>& scope) {
    scope.For("fStableLoc");
    ctx.AddScopeToScopesSeen(scope);
  }

  static void Log(Ctx& ctx, py::Object text, PyObject* args) {
    if (ctx.fLoggingEnabled) ctx.WriteToLog(text, py::Object::Take(PySequence_Tuple(args)));
  }

  static void AddMethods(py::Class<Ctx>& type) {
    const py::Args init = {{"end_time", -1.0},
                           {"fTermsLookedFor", py::MakeTuple()},
                           {"parent_ctx", nullptr},
                           {"logger", nullptr},
                           {"ignore_cache", false},
                           {"dont_scan", false},
                           {"max_terms_to_look_for", kMaxTriplesToLookFor},
                           {"isolated", false},
                           {"whole_expr", nullptr}};
    type.Init<&Init>(init)
        .Method<[](Ctx& ctx, double end_time, PyObject* terms, py::Ref<Ctx> parent, py::Ref<CLogger> logger,
                   bool ignore_cache, bool dont_scan, int max_terms, bool isolated, const Term& whole_expr) {
          Init(ctx, end_time, terms, parent, logger, ignore_cache, dont_scan, max_terms, isolated, whole_expr);
        }>("_Init", init)
        .Method<&Ctx::Done>("Done")
        .Method<&Ctx::SubContext>("SubContext", {{"isolated", false}})
        .Method<[](Ctx& ctx, PyObject* whole_expr, bool add) { ctx.SetWholeExpr(py::As<Term>(whole_expr), add); }>(
            "SetWholeExpr", {{"whole_expr"}, {"add_to_terms_looked_for"}})
        .Method<&IsLookedForAnywhere>("IsolatedIgnoringTermLookedFor", {{"term"}})
        .Method<&Ctx::Isolated>("_CInferContext__Isolated", {{"reason"}})
        .Method<&Ctx::MarkIncompleteForRecursiveInference>("MarkIncompleteForRecursiveInference", {{"term"}})
        .Method<&Ctx::MarkIncompleteForTooManyTerms>("MarkIncompleteForTooManyTerms")
        .Method<&Ctx::MarkIncompleteForUnresolvedBaseClass>("MarkIncompleteForUnresolvedBaseClass")
        .Method<&Ctx::ClearIncomplete>("ClearIncomplete")
        .Method<&Ctx::StartIsolating>("StartIsolating", {{"reason"}})
        .Method<&Ctx::EndIsolating>("EndIsolating", {{"reason"}, {"propagate_incomplete_up", true}})
        .Method<&Ctx::_FindTopExpr>("_FindTopExpr", {{"isolated_only"}})
        .Method<&Ctx::OutOfTime>("OutOfTime")
        .Method<&Ctx::_PrintCtxStack>("_PrintCtxStack")
        .Method<&Ctx::_Abandon>("_Abandon")
        .Method<&Ctx::MarkAsIncomplete>("MarkAsIncomplete", {{"reason"}, {"stop_at_isolated", true}})
        .Method<&Ctx::ScopesSeen>("ScopesSeen")
        .Method<&Ctx::ResolvedImports>("ResolvedImports")
        .Method<&SeenScopes::MakeOwn>("_OwnScopesSeen")
        .Method<&Imports::MakeOwn>("_OwnResolvedImports")
        .Method<&Ctx::_MoveDepsToParent>("_MoveDepsToParent", {{"parent"}})
        .Method<&AddScope>("AddScopeToScopesSeen", {{"scope"}})
        .Method<&SeenScopes::Update>("UpdateScopesSeen", {{"scopes_seen"}})
        .Method<&Ctx::AddResolvedImport>("AddResolvedImport", {{"from_loc"}, {"name"}, {"target_loc"}})
        .Method<&Imports::Update>("UpdateResolvedImports", {{"resolved_imports"}})
        .Method<[](Ctx& ctx, py::NotNone<py::Set> pairs) {
          ctx.AddToNeedsScan(py::As<ScanRequests>(pairs.value.get()));
        }>("AddToNeedsScan", {{"to_add_set"}})
        .Method<&Ctx::IncreaseLogIndent>("IncreaseLogIndent")
        .Method<&Ctx::DecreaseLogIndent>("DecreaseLogIndent")
        .Method<[](Ctx& ctx, py::Object part) { ctx.BeginSubStep(part); }>("BeginSubStep", {{"fully_scoped_part"}})
        .Method<[](Ctx& ctx, py::Object resolved) { ctx.EndSubStep(resolved); }>("EndSubStep", {{"resolved"}})
        .Method<&Log>("Log", {{"text"}, {"args", py::MakeTuple()}})
        .Method<&Ctx::_DbgDisableTimeChecks>("_DbgDisableTimeChecks");
  }

  static void AddFields(py::Class<Ctx>& type) {
    type.Writable<&Ctx::fIncomplete>("fIncomplete")
        .Writable<&Ctx::end_time>("end_time")
        .Computed<&SeenScopes::Own, &SeenScopes::SetOwn>("_fOwnScopesSeen")
        .Computed<&SeenScopes::Borrowed, &SeenScopes::SetBorrowed>("_fBorrowedScopesSeen")
        .Computed<&SeenScopes::Snapshot, &SeenScopes::SetSnapshot>("_fFrozenScopesSeen")
        .Computed<&SeenScopes::Merged, &SeenScopes::SetMerged>("_fMergedScopesSeen")
        .Computed<&Imports::Own, &Imports::SetOwn>("_fOwnResolvedImports")
        .Computed<&Imports::Borrowed, &Imports::SetBorrowed>("_fBorrowedResolvedImports")
        .Computed<&Imports::Snapshot, &Imports::SetSnapshot>("_fFrozenResolvedImports")
        .Computed<&Imports::Merged, &Imports::SetMerged>("_fMergedResolvedImports")
        .Computed<&ShownTerms, &SetTerms>("fTermsLookedFor")
        .Writable<&Ctx::fMaxTermsToLookFor>("fMaxTermsToLookFor")
        .Writable<&Ctx::abandoned>("abandoned")
        .Computed<[](Ctx& ctx) { return ctx.fParentCtx; }, &SetParent>("fParentCtx")
        .Computed<&ScopeStack, [](Ctx& ctx, py::List list) { ctx.fScopeStack = py::Object::Share(list); }>(
            "fScopeStack")
        .Writable<&Ctx::fWholeExpr>("fWholeExpr")
        .Writable<&Ctx::fReasonIncomplete>("fReasonIncomplete")
        .Writable<&Ctx::fIgnoreCache>("fIgnoreCache")
        .Writable<&Ctx::fDontScan>("fDontScan")
        .Computed<[](Ctx& ctx) { return ctx.fNeedsScan; },
                  [](Ctx& ctx, py::Set pairs) { ctx.fNeedsScan = py::As<py::SetOf<ScanRequest>>(pairs.get()); }>(
            "fNeedsScan")
        .Writable<&Ctx::fLog>("fLog")
        .Writable<&Ctx::fLoggingEnabled>("fLoggingEnabled")
        .Writable<&Ctx::fLoggingPrefix>("fLoggingPrefix")
        .Writable<&Ctx::_fStartTime>("_fStartTime")
        .Writable<&Ctx::_fIsolatedCount>("_fIsolatedCount")
        .Computed<&IsolatedFrom, &SetIsolatedFrom>("_fIsolatedFromReasons");
  }
};

void RegisterInferContext(py::Module& m) {
  using Ctx = CInferContext;
  py::Class<Ctx> type(m, "CInferContext");
  InferContextFaces::AddMethods(type);
  InferContextFaces::AddFields(type);
  type.Done({{"kOutOfTime", Reason(Ctx::kOutOfTime)},
             {"kRecursiveInference", Reason(Ctx::kRecursiveInference)},
             {"kCannotScan", Reason(Ctx::kCannotScan)},
             {"kTooManyTerms", Reason(Ctx::kTooManyTerms)},
             {"kMissingImportStar", Reason(Ctx::kMissingImportStar)},
             {"kUnresolvedBaseClass", Reason(Ctx::kUnresolvedBaseClass)}});
}
