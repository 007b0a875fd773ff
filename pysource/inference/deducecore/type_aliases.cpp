// Answers that only stand for others: aliases, hints, type parameters and special forms. They are kept as they are
// until something steps through them, and are then replaced.
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"

namespace {

constexpr size_t kMaxAliasDepth = 100;

enum class Construct { kNone, kHint, kAlias, kInstanceOfAlias, kTypeParameter, kSpecialForm };

bool StandsForItself(SpecialForm form, const Answer& single) {
  using enum SpecialForm;
  if (form == kTypeVar) return !single->HasSubscripts();
  return form == kNone || form == kAny || form == kLiteral || form == kNewType || form == kGeneric || form == kProtocol;
}

bool IsInstanceOfAlias(const Answer& single) {
  return single->IsInstance(/*include_literals=*/false) && ScopeNameOps().IsTypeAliasPseudoName(single->scope_name());
}

Construct ConstructOf(CDeduceCoreImpl& engine, const Answer& single) {
  if (single->IsTypeHint()) return Construct::kHint;
  if (single->kind() == kGenericTypeAliasKind) return Construct::kAlias;
  if (single->kind() == kTypeParameterKind) return Construct::kTypeParameter;
  if (IsInstanceOfAlias(single)) return Construct::kInstanceOfAlias;
  return StandsForItself(engine.Typing().SpecialFormOf(single), single) ? Construct::kNone : Construct::kSpecialForm;
}

// False where the alias leads back to itself.
bool MayEnter(CScope& alias, Scopes& expanding, CInferContext& ctx) {
  // Aliases that branch into each other take their time out of the cache, which doesn't look at the clock.
  return expanding.Add(alias.Unspecialized()) && expanding.size() <= kMaxAliasDepth && !ctx.OutOfTime();
}

Answers ExpandAlias(CDeduceCoreImpl& engine, CScope& alias, const Term& definition, Scopes expanding,
                    CInferContext& ctx) {
  if (!MayEnter(alias, expanding, ctx)) return {};
  Answers members = engine.Resolve(definition, ctx);
  engine._ReplaceTypingConstructs(members, expanding, ctx);
  return members;
}

Answers ValuesOfTypeParameter(CDeduceCoreImpl& engine, const Answer& parameter, CInferContext& ctx) {
  Answers values;
  if (PackedOps().UnpackTypeParameter(parameter->Text())->expr) {
    Term term = FullyScopedNameWithScope(parameter->scope, parameter->scope.For("LeafName").LeafName());
    engine._AddResolvedsForNonHintAsHint(values, engine.Typing().ResolveUnboundTypeVar(term, parameter, ctx), {}, ctx);
  }
  if (values.empty()) values.Add(CreateSingleResolvedForClass(engine.Places().GetTypingLoc(), ScopeName("Any|0|")));
  return values;
}

Term DefinitionAsHint(const CTypeAliasDetails& alias) {
  return FullyScopedNameWithScope(alias.fDefinedScope, alias.fDefinition, true);
}

// None when the answer stays.
std::optional<Answers> Replacement(CDeduceCoreImpl& engine, const Answer& single, const Scopes& expanding,
                                   CInferContext& ctx) {
  switch (ConstructOf(engine, single)) {
    case Construct::kHint: {
      Answers values = engine.Resolve(engine.HintOf(single), ctx);
      engine.OpenHints(values, ctx, expanding);
      return values;
    }
    case Construct::kAlias: {
      UnpackedTypeAlias alias = PackedOps().UnpackTypeAlias(single->Text());
      py::Ref<CScope> scope = single->scope.For("ChildTypeAliasScope").ChildTypeAliasScope(alias.name);
      return ExpandAlias(engine, *scope, scope->ExprIn(alias.definition), expanding, ctx);
    }
    case Construct::kInstanceOfAlias: {
      py::Ref<CTypeAliasDetails> alias = engine.Details().GetTypeAliasDetails(single->scope, ctx);
      if (!alias) return {};
      return ExpandAlias(engine, *single->scope, DefinitionAsHint(*alias), expanding, ctx);
    }
    case Construct::kTypeParameter:
      return ValuesOfTypeParameter(engine, single, ctx);
    case Construct::kSpecialForm:
      return engine.Typing().ExpandSpecialForm(single, ctx);
    default:
      return {};
  }
}

// A name, with attributes and subscripts but without calls and slices.
bool HasFormOfType(std::string_view expr) {
  std::optional<Trailers> parts = SplitTrailers(expr);
  if (!parts || parts->empty() || !IsSingleNameToken(parts->front())) return false;
  return std::ranges::none_of(*parts, [](std::string_view part) {
    return part.starts_with('(') || (part.starts_with('[') && FindNonNested(part, ":", 1, part.size() - 1) >= 0);
  });
}

}  // namespace

void CDeduceCoreImpl::_ReplaceTypingConstructs(Answers& resolved, const Scopes& expanding_aliases, CInferContext& ctx) {
  Answers replaced, replacements;
  for (const Answer& single : resolved) {
    if (std::optional<Answers> replacement = Replacement(*this, single, expanding_aliases, ctx)) {
      replaced.Add(single);
      replacements.Add(*replacement);
    }
  }
  if (replaced.empty()) return;
  resolved.RemoveIf([&](const Answer& single) { return replaced.Contains(single); });
  resolved.Add(replacements);
}

void CDeduceCore::OpenHints(Answers& values, CInferContext& ctx, const Scopes& expanding_aliases) {
  Answers opened;
  values.RemoveIf([&](const Answer& value) {
    bool is_closed = value->IsTypeHint() || IsInstanceOfAlias(value);
    if (is_closed) opened.Add(value);
    return is_closed;
  });
  if (opened.empty()) return;
  _ReplaceTypingConstructs(opened, expanding_aliases, ctx);
  values.Add(opened);
}

Answers CDeduceCoreImpl::_EnsureTypingReplaced(const Term& term, CResolveResult& result, CInferContext& ctx) {
  if (result.typing_replaced) return *result.typing_replaced;
  Answers replaced = result.resolved;
  if (!term) {
    _ReplaceTypingConstructs(replaced, {}, ctx);
    return *(result.typing_replaced = replaced);
  }
  SubContext sub(ctx);
  sub->SetWholeExpr(term, false);
  _ReplaceTypingConstructs(replaced, {}, sub);
  // Kept only if the cache's entry now rests on what was read here too. Else it would outlive an edit of an alias.
  if (ResolvedCache().UpdateCachedResult(term, Result(&result), sub)) result.typing_replaced = replaced;
  return replaced;
}

// Mostly there is nothing to replace, and then nothing is read that the cache would have to know of.
Answers CDeduceCoreImpl::TypingReplaced(const TrailerBase& base, CInferContext& ctx) {
  CResolveResult& result = base.result.For("typing_replaced");
  auto stays = [&](const Answer& single) { return ConstructOf(*this, single) == Construct::kNone; };
  if (!result.typing_replaced && std::ranges::all_of(result.resolved, stays)) result.typing_replaced = result.resolved;
  // An operand's result comes without the term under which it is cached, so nothing that was read can be kept with it.
  if (!result.typing_replaced && !base.term && result.belongs_to_term)
    return _EnsureTypingReplaced({}, *result.Twin(), ctx);
  return _EnsureTypingReplaced(base.term, result, ctx);
}

Answers CDeduceCoreImpl::ResultsOfCallables(const Answers& values, CInferContext& ctx,
                                            const Scopes& expanding_aliases) {
  Answers results;
  for (const Answer& value : values) {
    if (value->IsTypeHint()) {
      results.Add(ResultsOfCallables(Resolve(HintOf(value), ctx), ctx, expanding_aliases));
    } else if (IsInstanceOfAlias(value)) {
      py::Ref<CTypeAliasDetails> alias = Details().GetTypeAliasDetails(value->scope, ctx);
      Scopes expanding = expanding_aliases;
      if (alias && MayEnter(*value->scope, expanding, ctx))
        results.Add(ResultsOfCallables(Resolve(DefinitionAsHint(*alias), ctx), ctx, expanding));
    } else if (value->IsInstance() && Typing().SpecialFormOf(value) == SpecialForm::kCallable) {
      if (Terms takes_and_gives = value->scope->LeafSubTermList(); !takes_and_gives.empty())
        results.Add(ResolveReturnHint(takes_and_gives.back(), ctx));
    }
  }
  return results;
}

Answer CDeduceCoreImpl::_ResolveImplicitTypeAlias(const Answer& assigned, CInferContext& ctx) {
  std::string_view expr = assigned->Text();
  if (assigned->kind() == kExpressionEquivKind) expr = PackedOps().UnpackExpression(expr);
  else if (assigned->kind() == kPlainEquivKind) expr = PackedOps().UnpackPlainEquiv(expr);
  else return {};
  String name = ctx.fWholeExpr.For("name").name;
  // A module that imports the alias asks for it as an attribute, and so does `Shop.Kind`. `S = T` stays a type
  // variable.
  if (name.starts_with('.') && !ctx.ScopeOfWholeExpr().IsInstance() && expr.find_first_of("[|") != expr.npos)
    name = String(name.view().substr(1));
  if (expr.empty() || !name || !PyUnicode_IsIdentifier(name.get())) return {};
  if (FindNonNestedByte(expr, '(') >= 0) return {};  // calls, the usual case, need no splitting

  TextPieces members = NonNestedSplit(expr, '|', true);
  if (!std::ranges::all_of(members, HasFormOfType)) return {};
  TypeVarNames type_vars, seen;
  for (std::string_view member : members)
    Typing()._AddTypeVarNamesFromTypeExpr(member, assigned->scope.For("loc"), type_vars, seen, ctx);
  if (type_vars.empty()) return {};

  std::string parameters;
  for (const String& type_var : type_vars) parameters.append(parameters.empty() ? "[" : ",").append(type_var.view());
  return SingleResolvedInfoWithScope(PackedOps().PackTypeAlias(name, parameters + "]", expr), assigned->scope);
}

Details CDeduceCoreImpl::_GetDetailsForSubscriptableHintTerm(const Term& term, CInferContext& ctx) {
  py::Assert(!term->name.empty());
  Answers named = Resolve(term, ctx);
  if (named.size() == 1 && named.front()->IsClass() && !Typing().IsSpecialForm(named.front()))
    return Details().GetDetails(named.front(), ctx);
  return Details().GetTypeAliasDetailsForName(term, ctx);
}
