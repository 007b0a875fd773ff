// What a call binds the type variables of a def to, and the def specialized with that.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"

static void AddToUnion(std::string& text, std::string_view member) {
  if (!text.empty()) text += '|';
  text += member;
}

// Empty when the value can't bind it. An earlier binding is never widened; of constraints each of the value's types
// takes the first that it fits; under a bound the value's own types are taken.
Term CCallableSupport::_FindCompatibleTypeVarBinding(ValueTypes& value, _CHintInfo& type_var, TypeVarBindings& bindings,
                                                     CInferContext& ctx) {
  HintNesting nesting;
  if (nesting.IsTooDeep()) return {};
  py::Ref<CTypeVarInfo> info = type_var.type_var_info;
  std::vector<HintInfo> limits = type_var.type_var_limits;
  CScope& scope = info->term.For("scope").scope.For("ExprIn");
  auto is_usable = [&](_CHintInfo& limit) { return TypeVarsOf(limit, ctx).empty() && !ctx.OutOfTime(); };
  auto admits = [&](_CHintInfo& limit) { return IsTypesOfCompatible(value, limit, bindings, ctx); };

  if (const Term* known = bindings.Find(info->term->name); known && *known) {
    Term earlier = *known;
    HintInfo limit = py::New<_CHintInfo>(earlier);
    return is_usable(*limit) && admits(*limit) ? earlier : nullptr;
  }
  if (info->constraint_list) {
    std::string text;
    Answers left = value.types;
    for (const HintInfo& constraint : limits) {
      if (left.empty() || !is_usable(*constraint)) break;
      Answers unfit;
      for (const Answer& type : left)
        if (ValueTypes one = {{type}}; !IsTypesOfCompatible(one, *constraint, bindings, ctx)) unfit.Add(type);
      if (unfit.size() < left.size()) AddToUnion(text, Typing()._PrefixSingleExpr(constraint->term, scope, ctx));
      left = std::move(unfit);
    }
    return text.empty() ? nullptr : scope.ExprIn(text);
  }
  if (!limits.empty()) {
    _CHintInfo& bound = *limits[0];
    bool fits = info->upper_bound ? is_usable(bound) && admits(bound) : admits(bound) || !IsRuledOut(value, bound, ctx);
    if (!fits) return {};
  }
  return UnionOfClasses(value.types, scope, ctx);
}

// Other classes may be registered as its subclasses, as int is for numbers.Integral.
static bool IsAbstractBase(CDeducedTraits& type) {
  auto has_metaclass = [](CDeducedTraits& cls) {
    return cls.PrimarySingle().Text().find("ABCMeta") != std::string_view::npos;
  };
  if (auto cls = DetailsAs<CClassDetails>(Details(&type)))
    for (const Details& base : cls->fAllBaseDetailsList)
      if (base && has_metaclass(*base)) return true;
  return has_metaclass(type);
}

// By a bound that it doesn't fit. That counts where both are classes whose bases are known; a TypedDict is a dict
// without having that base.
bool CCallableSupport::IsRuledOut(const ValueTypes& value, _CHintInfo& bound, CInferContext& ctx) {
  auto is_known = [](const Details& type) {
    if (auto form = DetailsAs<CSpecialFormDetails>(type)) return form->IsLiteral();
    auto cls = DetailsAs<CClassDetails>(type);
    return cls && cls->fAllBasesResolved && !cls->fIsProtocol && !cls->fIsTypedDict;
  };
  DetailsSet given = value.details.value_or(DetailsSet()), wanted = bound.GetDetailsSet(Store(), ctx);
  if (given.empty() || wanted.empty() || !std::ranges::all_of(wanted, is_known)) return false;
  if (std::ranges::any_of(wanted, [](const Details& type) { return IsAbstractBase(*type); })) return false;
  return std::ranges::all_of(given, [&](const Details& type) {
    auto may_be = [&](const Details& other) { return MayStandFor(*type, *other, ctx); };
    return is_known(type) && std::ranges::none_of(wanted, may_be);
  });
}

// For a hint such as T | None: the variable stands for those types of the value that fit no other member.
bool CCallableSupport::BindMemberOfUnion(const ValueTypes& value, _CHintInfo& hint, TypeVarBindings& bindings,
                                         CInferContext& ctx) {
  std::vector<HintInfo> members = hint.union_members;
  HintNesting nesting;
  if (members.empty() || value.types.empty() || nesting.IsTooDeep()) return false;
  DetailsSet other_members = hint.GetDetailsSet(Store(), ctx);  // variables have no details
  ValueTypes rest;
  std::vector<TypeVarBindings> by_type;
  for (const Answer& type : value.types) {
    if (ctx.OutOfTime()) return false;
    Details details = Store().GetDetails(type, ctx);
    TypeVarBindings own = bindings;
    if (!details || !_IsDetailsCompatible(*details, other_members, own, ctx)) rest.types.Add(type);
    else by_type.push_back(std::move(own));
  }
  if (!rest.types.empty()) {
    TypeVarBindings own = bindings;
    auto takes_rest = [&](const HintInfo& member) {
      bool holds_variable = Resolved(*member, ctx).type_var_info || member->opened;
      return holds_variable && IsTypesOfCompatible(rest, *member, own, ctx);
    };
    if (std::ranges::none_of(members, takes_rest)) return false;
    by_type.push_back(std::move(own));
  }
  JoinBindings(by_type, bindings, ctx);
  return true;
}

Term CCallableSupport::UnionOfClasses(const Answers& types, CScope& scope, CInferContext& ctx) {
  std::string text;
  for (const Answer& type : types) {
    if (!type->IsClass()) continue;
    Term cls = type->GetClassAsScopedExpr();
    AddToUnion(text, Typing()._PrefixSingleExpr(cls->ReplaceName(RemoveAllScopeIndicies(cls->name)), scope, ctx));
  }
  return text.empty() ? nullptr : scope.ExprIn(text);
}

// What is bound before any argument: by the subscripts of the def and its class, and by the receiver through the hint
// of self.
TypeVarBindings CCallableSupport::_GetBaseTypeVarSubstitutionDict(_COverload& overload, CInferContext& ctx) {
  TypeVarBindings bindings;
  Location loc = overload.def_single.For("loc").loc();
  auto def = DetailsAs<CDetailsWithSelfVar>(Store().GetDetails(overload.def_single, ctx));
  if (!def) return bindings;
  for (auto [name, term] : def->GetTypeVarSubstitionDict(loc)) bindings[name] = term;

  HintInfo self_hint = overload.bound_self_arg ? overload.bound_self_arg->hint_info : nullptr;
  TypeVarNames names = self_hint ? TypeVarsOf(*self_hint, ctx) : TypeVarNames();
  Term receiver = names.empty() ? nullptr : def->GetSelfTypeVarValue();
  if (!receiver) return bindings;
  if (names.size() == 1 && names[0] == self_hint->term.For("name").name) bindings[names[0]] = receiver;
  else IsCompatible(Engine().Resolve(receiver->ReplaceTypeHint(true), ctx), *self_hint, bindings, ctx);
  return bindings;
}

// An unbound variable in between leaves its place empty: "[,int]".
Answer CCallableSupport::SpecializeOverload(_COverload& overload, const TypeVarBindings& typevar_bindings,
                                            CInferContext& ctx) {
  Answer single(&overload.def_single.For("loc"));
  py::Ref<CCallableDetails> def = Store().GetCallableDetails(single, ctx);
  if (!def) return single;

  Terms subscripts;
  for (const String& name : def->GetOrderedTypeVars(single->loc())) {
    const Term* bound = typevar_bindings.Find(name);
    if (bound && *bound) subscripts.push_back(*bound);
    else subscripts.push_back(name == kSelfTypeVarName ? def->GetSelfTypeVarValue(/*nondefault_only=*/true) : nullptr);
  }
  while (!subscripts.empty() && !subscripts.back()) subscripts.pop_back();
  if (subscripts.empty()) return single;
  py::Ref<CScope> around = single->GetDefinedScope().For("Parent").Parent();
  return SpecializeDefSingle(single, Typing()._PrefixSubExprList(subscripts, around.For("loc"), ctx));
}
