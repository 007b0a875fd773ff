// A call in the scanned scope: which defs it reaches. Each called expression is resolved once for the scope.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"
#include "pysource/scanning/blockreader/settings.hpp"

bool CSingleScopeSecondaryScanner::_ScanCalledName(std::string_view name, std::string_view called_ibytes,
                                                   CInferContext& parent_ctx) {
  py::Assert(KindOf(called_ibytes) == kCalledKind);
  const Term called = ScannedScope().ExprIn(std::string(name).append(PackedOps().UnpackCalled(called_ibytes).first));
  SubContext ctx(parent_ctx);
  ctx->SetWholeExpr(called, false);  // not as looked for: the engine would take resolving it for a circle
  const std::shared_ptr<const CalledMemo> memo = FindCallees(called, ctx);
  if (!memo) return true;
  if (memo->guard_ibytes) _AddGuardNarrowing(called_ibytes, memo->guard_ibytes, ctx);

  const auto& [derived_list, typevar_methods, guard_types] = memo->callees;
  if (derived_list.empty() && typevar_methods.empty()) {
    if (!SplitArguments(PackedOps().UnpackCalled(called_ibytes).second).empty())
      NoteSearchedInVain(memo->searched_in_vain);
    return false;
  }
  const ArgIndexes skip = typevar_methods.empty() ? _FullyHintedArgIndexes(derived_list) : ArgIndexes();
  const ArgRecords arguments = _GetArgInfoBytesList(called_ibytes, ctx, skip);
  _AddInfoForUsedArgs(derived_list, arguments);
  if (!typevar_methods.empty() && !arguments.empty())
    _AddInfoForSpecializedGenerics(called->name, typevar_methods, arguments, ctx);
  return parent_ctx.OutOfTime();
}

auto CSingleScopeSecondaryScanner::FindCallees(const Term& called, CInferContext& ctx)
    -> std::shared_ptr<const CalledMemo> {
  const std::string_view text = called->name;
  CountScanEvent("called-name", _gDbgSeenCalled, text);
  if (auto known = called_memo_.find(absl::string_view(text.data(), text.size())); known != called_memo_.end()) {
    const std::shared_ptr<const CalledMemo> memo = known->second;
    CountScanHit("called-name-memo-hit");
    ctx.UpdateScopesSeen(memo->scopes_seen);
    ctx.UpdateResolvedImports(memo->resolved_imports);
    return memo;
  }

  const py::Ref<CResolveResult> result = Engine().ResolveToResult(called, ctx);
  if (ctx.fIncomplete) {
    if (ctx.fReasonIncomplete != CInferContext::kCannotScan && ctx.fReasonIncomplete != CInferContext::kOutOfTime)
      ctx.ClearIncomplete();
    else if (!is_final_try_) return {};
  }
  const bool specialize_generics = kSpecializeGenericsFromArgs && FindNonNestedByte(text, '.') >= 0;
  std::optional<Callees> callees = _ProcessCalledResolved(result->resolved, specialize_generics, ctx);
  if (!callees || IsUnfinished(ctx)) return {};

  auto memo = std::make_shared<CalledMemo>();
  if (std::ranges::all_of(result->resolved, &CSingleResolvedInfo::IsNone)) memo->searched_in_vain = ctx.ScopesSeen();
  memo->guard_ibytes = _GetInfoBytesForReducedResolved(callees->guard_types);
  // Guards and bindings get derived facts only as each call is recorded.
  if (memo->guard_ibytes || !callees->typevar_methods.empty()) {
    memo->scopes_seen = ctx.ScopesSeen();
    memo->resolved_imports = ctx.ResolvedImports();
  }
  memo->callees = std::move(*callees);
  return called_memo_[std::string(text)] = std::move(memo);
}

auto CSingleScopeSecondaryScanner::_ProcessCalledResolved(const Answers& resolved, bool specialize_generics,
                                                          CInferContext& ctx) -> std::optional<Callees> {
  Callees callees;
  std::vector<Answer> defs;
  Answers to_look_up;
  Scopes bound_scopes;
  for (const Answer& single : resolved) {
    if (single->IsDef() && (specialize_generics || _AddDerivedFor(single->loc()))) {
      defs.push_back(single);
      to_look_up.Add(single);
      if (single->IsBoundMethod()) bound_scopes.Add(single->GetDefinedScope());
    } else if (single->IsClass() && _AddDerivedFor(single->loc())) {
      to_look_up.Add(single);
    }
  }

  for (const Details& details : to_look_up.empty() ? DetailsSet() : DetailsStore().GetDetailsSet(to_look_up, ctx)) {
    const py::Ref<CScope> scope = details->fPrimarySingle.For("GetDefinedScope").GetDefinedScope();
    if (const auto def = DetailsAs<CCallableDetails>(details)) {
      if (!_AddDerivedFor(def->fDefinedScope.For("loc").loc) || !_AddDerivedFor(scope.For("loc").loc)) continue;
      if (auto entry =
              _DerivedEntryForDef(scope, def->GetHintedArgIndexes(), bound_scopes.Contains(def->fDefinedScope), ctx))
        callees.derived_list.push_back(std::move(*entry));
    } else if (DetailsAs<CClassDetails>(details)) {
      if (!AddConstructors(scope.For("InstanceForClass"), callees, defs, ctx)) return {};
    }
  }
  if (specialize_generics) callees.typevar_methods = _GetTypevarMethodList(defs, ctx);
  callees.guard_types = _GuardTypesForResolved(resolved, ctx);
  return callees;
}

bool CSingleScopeSecondaryScanner::AddConstructors(CScope& cls, Callees& callees, std::vector<Answer>& defs,
                                                   CInferContext& ctx) {
  const py::Ref<CScope> instance = cls.InstanceForClass();
  for (const String& method : {String::Constant<".__init__">(), String::Constant<".__new__">()}) {
    const py::Ref<CResolveResult> result = Engine().ResolveToResult(instance.For("ExprIn").ExprIn(method), ctx);
    if (ctx.fIncomplete && !is_final_try_) return false;
    for (const Answer& single : result->resolved) {
      if (!single->IsDef() || !_AddDerivedFor(single->loc())) continue;
      defs.push_back(single);
      const py::Ref<CCallableDetails> details = DetailsStore().GetCallableDetails(single, ctx);
      const ArgIndexes hinted = details ? details->GetHintedArgIndexes() : ArgIndexes();
      if (auto entry = _DerivedEntryForDef(single->GetDefinedScope(), hinted, single->IsBoundMethod(), ctx))
        callees.derived_list.push_back(std::move(*entry));
    }
  }
  return true;
}

auto CSingleScopeSecondaryScanner::_DerivedEntryForDef(const py::Ref<CScope>& def_scope, ArgIndexes hinted, bool bound,
                                                       CInferContext& ctx) -> std::optional<DerivedEntry> {
  Facts derived = DerivedInfo(def_scope, ctx);
  if (!derived) return {};
  if (!bound) return DerivedEntry{std::move(derived), 0, std::move(hinted)};
  std::vector<Py_ssize_t> in_call;
  for (Py_ssize_t index : hinted)
    if (index > 0) in_call.push_back(index - 1);
  return DerivedEntry{std::move(derived), 1, in_call.empty() ? ArgIndexes() : ArgIndexes::Frozen(in_call)};
}

auto CSingleScopeSecondaryScanner::_FullyHintedArgIndexes(std::span<const DerivedEntry> derived_list) -> ArgIndexes {
  ArgIndexes common;
  for (const DerivedEntry& entry : derived_list) {
    if (entry.hinted.empty()) return {};
    common =
        common ? py::As<ArgIndexes>(py::Object::Take(PyNumber_And(common.get(), entry.hinted.get()))) : entry.hinted;
    if (common.empty()) return {};
  }
  return common;
}
