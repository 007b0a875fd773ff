// Where a name is defined: the scopes are searched in Python's order until one has it.
#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecore/lookup_statistics.hpp"
#include "pysource/inference/deducecursors/block_facts_iter.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"

namespace {

InfoBytes NoRecords() { return InfoBytes(""); }

LookupResults NotFound(LookupOptions options = {}) {
  if (options.non_none_only) return {};
  return {{{}, {}, NoRecords()}};
}

LookupResults FoundIn(const py::Ref<CScope>& scope, Term name, InfoBytes records) {
  return {{std::move(name), BlockFactsKey(scope, {}, {}), std::move(records)}};
}

// One search for one name. It can go on behind what it has found.
class ScopeSearch {
 public:
  // From a stub the search goes through the scopes of its module, into which the stub's records are merged.
  ScopeSearch(CDeduceCoreImpl& engine, const Term& term, LookupOptions options, CInferContext& ctx)
      : engine_(engine), ctx_(ctx), name_(term), query_{.pyi_only = options.pyi_file_only} {
    py::Ref<CScope> scope = term->scope;
    if (py::Ref<CScope> primary = options.use_primary_loc ? scope->GetScopeInPrimaryLoc() : nullptr) {
      secondary_file_ = term->loc;
      scope = primary;
    }
    bool has_dot = term->name.starts_with('.');
    if (has_dot) name_ = scope->ExprIn(term->name.view().substr(1));
    else if (secondary_file_) name_ = scope->ExprIn(term->name);
    is_attribute_ = has_dot || scope->IsInstance();
    names_module_ = has_dot && scope->IsTopLevelModule();
  }

  // Its name is empty when no scope defines it, or none of those that are left.
  LookupResult Next() {
    steps_ = 0;
    LookupResult found = Walk();
    if (!found.name) found = std::exchange(in_secondary_, {});
    if (_gLookupStats)
      _DbgRecordLookup(py::As<py::Dict>(_gLookupStats.get()), name_->name, steps_, bool(found.name), is_attribute_);
    found.records = WithRecordsPassed(found);
    return found;
  }

 private:
  LookupResult Walk() {
    const String& text = name_->name;
    bool leaf_only = text == "return" || text == "yield" || IsIndexedArgName(text);
    Isolation star_imports(ctx_, CInferContext::kMissingImportStar);
    if (lacks_star_import_) ctx_.MarkAsIncomplete(CInferContext::kMissingImportStar);
    if (!scopes_)
      scopes_.emplace(*name_->scope, engine_, ctx_,
                      ScopeWalk{.include_builtins = !is_attribute_,
                                .attrib_resolution = is_attribute_,
                                .leaf_only = leaf_only,
                                .skip_import_star = text.starts_with('_'),
                                .fallback_leaf_loc = secondary_file_});
    for (Facts facts : *scopes_) {
      if (!facts) continue;
      query_.include_names = scopes_->fCurrIncludeNames;
      query_.include_type_params = scopes_->fCurrIncludeTypeParams;
      ScopeFinding finding = SearchIn(*facts);

      // The name is there, so it doesn't matter what a star import would have brought.
      if (finding.primary && !finding.records.empty() && ctx_.fReasonIncomplete == CInferContext::kMissingImportStar) {
        ctx_.ClearIncomplete();
        lacks_star_import_ = true;
      }
      if (finding.primary || leaf_only)
        return {finding.primary ? finding.primary : finding.secondary, facts->key, finding.records};
      if (finding.secondary && !in_secondary_.name) in_secondary_ = {finding.secondary, facts->key, finding.records};
      // What a class around a def assigns to the name is another variable, and a submodule isn't what a stub of its
      // package has for itself.
      bool may_say_more = query_.include_names && !(finding.secondary && names_module_);
      if (!finding.records.empty() && may_say_more) passed_.push_back({{}, facts->key, finding.records});
    }
    return {};
  }

  ScopeFinding SearchIn(CBlockFacts& facts) {
    ++steps_;
    bool is_own_file = facts.key.For("for_scope").for_scope.For("loc").loc == name_->loc;
    ScopeFinding finding = engine_.LookupInSingleScope(name_, facts, is_own_file ? secondary_file_ : Location(),
                                                       name_->scope->IsInstance(), query_, ctx_);
    if (!finding.secondary) return finding;
    // What is private to a stub is known to itself, and to all who name its module: other stubs import it.
    bool counts = is_own_file && (names_module_ || finding.secondary->loc == secondary_file_);
    return counts ? finding : ScopeFinding();
  }

  // A scope that doesn't define the name may still say what it is: with `global h; h = v`. Each of its records is
  // marked as that scope's, or it would be read in the defining one.
  InfoBytes WithRecordsPassed(const LookupResult& found) const {
    if (passed_.empty()) return found.records ? found.records : NoRecords();
    const Location& read_in = found.key ? found.key->for_scope->loc : name_->loc;
    std::string all(found.records.view());
    for (const LookupResult& passed : passed_) {
      if (passed.key == found.key) continue;
      const CScope& scope = *passed.key->for_scope;
      InfoBytes place =
          PrefixWithLocationAndScope(NoRecords(), scope.loc == read_in ? Location() : scope.loc, scope.name);
      for (std::string_view record : NonNestedParts(passed.records, ';'))
        all.append(all.empty() ? "" : ";").append(place.view()).append(record);
    }
    return InfoBytes(all);
  }

  CDeduceCoreImpl& engine_;
  CInferContext& ctx_;
  Term name_;  // without a leading dot
  Location secondary_file_;
  bool is_attribute_, names_module_;
  tIsDefinedFlags query_;

  std::optional<CBlockFactsIter> scopes_;
  bool lacks_star_import_ = false;  // and the name was found nevertheless
  Py_ssize_t steps_;
  LookupResult in_secondary_;  // what is private to a stub counts when nothing else does
  LookupResults passed_;
};

// Empty for what has no attributes to look up.
py::Ref<CScope> ScopeToSearch(const Answer& owner) {
  switch (owner->kind()) {
    case kClassKind:
    case kDefLineScopeKind:
    case kFunctionKind:
    case kMethodKind:
    case kUnboundMethodKind:
      return owner->GetDefinedScope();
    case kInstanceKind:
      return owner->scope_name().empty() ? nullptr : owner->scope->InstanceForClass();
    case kModuleKind:
      return owner->scope->ModuleScope();
    case kTypedLiteralKind: {
      TextPiece instance = PackedOps().UnpackTypedLiteral(owner->Text()).first;
      return instance.empty() ? nullptr : Scope(owner->loc(), ScopeName(instance));
    }
    default:
      return {};
  }
}

}  // namespace

LookupResults CDeduceCoreImpl::LookupName(const Term& term, CInferContext& ctx, LookupOptions options) {
  if (!Places().GetBuiltinLoc()) [[unlikely]] {
    py::Print("LookupName() called when builtins loc is None");
    return NotFound();
  }
  const String& name = term.For("name").name;
  if (!name) [[unlikely]] {
    py::Assert(false);
    py::Print(py::Format("LookupName() called with invalid arg: fully_scoped=%R", term.get()));
    return NotFound();
  }
  Py_ssize_t last_dot =
      name.view().find('.', 1) == std::string_view::npos ? -1 : FindLastNonNested(name, ".", 1 * name.starts_with('.'));
  return last_dot < 0 ? _LookupSinglePartName(term, ctx, options) : _LookupMultiPartName(term, last_dot, ctx, options);
}

LookupResults CDeduceCoreImpl::_LookupMultiPartName(const Term& term, size_t last_dot, CInferContext& ctx,
                                                    LookupOptions options) {
  std::string_view text = term->name;
  Result owners = ResolveToResult(FullyScopedNameWithScope(term->scope, text.substr(0, last_dot)), ctx);
  if (owners->resolved.empty()) return NotFound(options);

  String attribute(text.substr(last_dot));
  LookupResults results;
  for (const Answer& owner : ReduceResolved(owners->resolved, false, false, ctx))
    if (py::Ref<CScope> scope = ScopeToSearch(owner))
      for (LookupResult& result : _LookupSinglePartName(scope->ExprIn(attribute), ctx, options))
        results.push_back(std::move(result));
  return results;
}

std::optional<LookupResults> CDeduceCoreImpl::LookUpWithoutScopes(const Term& term, LookupOptions options) {
  std::string_view name = term->name;
  CScope& scope = term->scope.For("IsTopLevelModule");
  if (name == "print" && Places().GetPythonMajorVersion() < 3) return NotFound(options);  // a statement
  if (name == "None") {
    py::Ref<CScope> builtins = GlobalScope(Places().GetBuiltinLoc());
    InfoBytes literal = BuildLiteralInfo(BuiltinTypeNames().kNoneInstance, "None");
    return FoundIn(builtins, builtins->ExprIn(term->name), InfoBytes(Utf8Concat({kSetPrefix, "0;", literal})));
  }
  if (name.empty() && scope.IsTopLevelModule()) return FoundIn(term->scope, term, InfoBytes(kModulePrefix));
  if (name.empty() || !_IsSingleNameToLookup(name)) return NotFound(options);
  return {};
}

LookupResults CDeduceCoreImpl::_LookupSinglePartName(const Term& term, CInferContext& ctx, LookupOptions options) {
  if (std::optional<LookupResults> known = LookUpWithoutScopes(term, options)) return std::move(*known);
  LookupResult found = ScopeSearch(*this, term, options, ctx).Next();
  // The source may have a def where the stub has a class, as for typing.NamedTuple.
  if (!found.name && options.use_primary_loc && term->name.starts_with('.') && term->scope->GetScopeInPrimaryLoc()) {
    options.use_primary_loc = false;
    return _LookupSinglePartName(term, ctx, options);
  }
  if (!found.name && options.non_none_only) return {};
  return InTypingIfDummy(std::move(found), term, ctx, options);
}

LookupResults CDeduceCoreImpl::InTypingIfDummy(LookupResult found, const Term& term, CInferContext& ctx,
                                               LookupOptions options) {
  if (found.name && options.check_for_dummy_variable &&
      Typing().IsTypingPyiDummyVariable(found.name, found.records, ctx))
    return LookupName(GlobalScope(Places().GetTypingLoc())->ExprIn(term->name), ctx,
                      {.non_none_only = options.non_none_only, .check_for_dummy_variable = false});
  return {std::move(found)};
}

bool CDeduceCoreImpl::LookupFurther(const Term& term, CInferContext& ctx,
                                    absl::FunctionRef<bool(const LookupResults&)> suffices, LookupOptions options) {
  ScopeSearch search(*this, term, options, ctx);
  if (!search.Next().name)  // then it was the stub that had it
    return options.use_primary_loc && LookupFurther(term, ctx, suffices, {.use_primary_loc = false});
  while (!ctx.OutOfTime()) {
    LookupResult found = search.Next();
    if (!found.name) return false;
    if (suffices(InTypingIfDummy(std::move(found), term, ctx, {.non_none_only = true}))) return true;
  }
  return false;
}

LookupResult py::Convert<LookupResult>::From(PyObject* o, const char*) {
  if (!PyTuple_Check(o)) RaiseExpected("tuple", o);
  auto [name, key, records] = As<std::tuple<Term, FactsKey, InfoBytes>>(o);
  return {name, key, records};
}

PyObject* py::Convert<LookupResult>::To(const LookupResult& result) {
  return ToPython(std::tuple(result.name, result.key, result.records)).release();
}
