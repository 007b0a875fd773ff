// Which overloads a call invokes. The cheap filters come first, and all overloads that fit equally well are kept.
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"

// ---- one overload

py::Ref<_CPerOverloadMatchData> CCallableSupport::GetMatchForInvocation(const Overload& overload,
                                                                        _CCallableMatchData& call, CInferContext& ctx) {
  py::Ref<_CPerOverloadMatchData> match = call.GetPerOverloadData(overload);
  if (match->match_code != kUnknownIfMatches) return match;
  match->typevar_binding_dict = _GetBaseTypeVarSubstitutionDict(overload.For("def_single"), ctx);
  // A mismatch doesn't end this: when no overload fits, each is used with what it could bind.
  for (ArgPair pair : match->GetArgPairs(call)) _VisitArgDuringMatch(*match, call, pair, ctx);
  match->AddArgMatchCode(kMatches);
  return match;
}

void CCallableSupport::_VisitArgDuringMatch(_CPerOverloadMatchData& match, _CCallableMatchData& call, ArgPair pair,
                                            CInferContext& ctx) {
  auto [parameter, argument] = pair;
  if (!argument) {
    bool is_given = parameter && parameter->arg_info.For("value").value;
    return match.AddArgMatchCode(is_given ? kMatches : call.unpacks ? kCouldMatches : kDoesNotMatch);
  }
  bool is_collected = !parameter, is_unpacked = bool(argument->prefix);
  if (is_collected) {
    const _COverload& overload = match.overload.For("kw_arg");
    parameter = (argument->name || argument->prefix == "**" ? overload.kw_arg : overload.varargs_arg).native();
  }
  if (!parameter) return match.AddArgMatchCode(is_unpacked ? kCouldMatches : kDoesNotMatch);

  MatchCode code = _MatchSingleArg(*argument, *parameter, call, match.typevar_binding_dict, ctx);
  // f(*parts) goes best to *args, and a single value to a parameter of its own.
  if (code != kDoesNotMatch && (is_collected || is_unpacked))
    code = is_collected && is_unpacked ? kMatches : kCouldMatches;
  if (code != kMatches) match.AddArgMatchCode(code);
}

MatchCode CCallableSupport::_MatchSingleArg(CArgTextInfo& invoke_arg, _CSingleOverloadArgData& parameter,
                                            _CCallableMatchData& call, TypeVarBindings& bindings, CInferContext& ctx) {
  HintInfo hint = parameter.hint_info;
  if (invoke_arg.prefix == "**") return kCouldMatches;
  if (!hint || !Resolved(*hint, ctx).resolved) return kCouldMatches;
  if (hint->resolved->empty() && TypeVarsOf(*hint, ctx).empty()) return kCouldMatches;

  _CCallableMatchData::Value& value = call._ResolveInvokeArg(invoke_arg, ctx);
  if (value.resolved.empty() && !value.is_lambda) return hint->is_only_slice ? kDoesNotMatch : kCouldMatches;
  if (!value.types) {
    value.types = TypesOfValue(value.resolved, ctx);
    value.definition_types = TypesOfDefinitions(value.resolved, value.is_lambda, ctx);
  }
  const Answers& types = value.types->types;
  bool is_definition = !value.definition_types.types.empty();
  if (IsTypesOfCompatible(*value.types, *hint, bindings, ctx)) return kMatches;
  if (is_definition)
    if (TypeVarBindings own = bindings; IsTypesOfCompatible(value.definition_types, *hint, own, ctx))
      return own.size() == bindings.size() ? kMatches : kCouldMatches;  // a variable stays unbound

  if (types.empty() && !is_definition) return kCouldMatches;
  DetailsSet wanted = hint->GetDetailsSet(Store(), ctx);
  if (MayBeAwaited(*value.types, wanted, bindings, ctx)) return kCouldMatches;  // binds what it can, also beside Any
  if (HoldsAny(types)) return kCouldMatches;
  if (wanted.empty() && !hint->type_var_info) return kCouldMatches;  // P.args and Unpack[Options] name no type
  for (const Details& type : Store().GetDetailsSet(types, ctx))
    for (const Details& other : wanted)
      if (MayStandFor(*type, *other, ctx)) return kCouldMatches;
  return kDoesNotMatch;
}

// Of a call it is known what comes of awaiting it: asyncio.run(load()) takes that for a Coroutine.
bool CCallableSupport::MayBeAwaited(ValueTypes& value, const DetailsSet& wanted, TypeVarBindings& bindings,
                                    CInferContext& ctx) {
  return std::ranges::any_of(wanted, [&](const Details& hint) {
    Term awaited = Typing().AwaitedOf(hint->DefinedScope());
    return awaited && IsTypesOfCompatible(value, *py::New<_CHintInfo>(awaited), bindings, ctx);
  });
}

// ---- the overloads of one def

py::Ref<_CCallableMatchData> CCallableSupport::ParseCall(std::string_view trailer) {
  auto call = py::New<_CCallableMatchData>(this);
  try {
    call->Parse(String(trailer));
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_Exception)) throw;
  }
  return call;
}

Overloads CCallableSupport::_FindMatchingTwoPlusOverloads(_COverloadGroup& group, _CCallableMatchData& call,
                                                          bool arg_mismatches_ok, CInferContext& ctx) {
  if (!call.is_parsed) return group.overload_list;
  auto those = [](const Overloads& overloads, auto is_wanted) {
    Overloads kept;
    std::ranges::copy_if(overloads, std::back_inserter(kept), is_wanted);
    return kept;
  };

  Overloads candidates = those(group.overload_list, [&, count = call.ArgumentCount()](const Overload& overload) {
    return (overload->min_arg_count <= count || call.unpacks) && count <= overload->max_arg_count;
  });
  if (arg_mismatches_ok) {
    if (candidates.size() > 1) {
      // Where no hint says `slice` itself, an alias may, or Any: then the match will tell.
      Overloads fitting = those(candidates, [&](const Overload& o) { return call.SliceArgsMatch(o, ctx); });
      if (!fitting.empty()) candidates = std::move(fitting);
    }
    if (candidates.size() == 1) return candidates;
  }

  auto with_code = [&](MatchCode code) {
    return those(candidates,
                 [&](const Overload& o) { return GetMatchForInvocation(o, call, ctx)->match_code == code; });
  };
  Overloads matching = with_code(kMatches);
  if (!matching.empty() || !arg_mismatches_ok) return matching;
  Overloads possible = with_code(kCouldMatches);
  return possible.empty() ? group.overload_list : possible;
}

// Whether it lacks the subscripts that the hint has.
bool CCallableSupport::IsReceiverBare(const Answers& receiver, _CHintInfo& hint, CInferContext& ctx) {
  const DetailsSet types = Store().GetDetailsSet(TypesOfValue(receiver, ctx).types, ctx);
  return std::ranges::any_of(hint.GetDetailsSet(Store(), ctx), [&](const Details& wanted) {
    auto is_bare = [&](const Details& type) {
      auto cls = DetailsAs<CClassDetails>(type);
      auto same = cls ? cls->FindMatchingClassDetails(wanted->DefinedScope().Unspecialized(), true) : nullptr;
      return same && !same->fSubscripts;
    };
    return wanted->fSubscripts && std::ranges::any_of(types, is_bare);
  });
}

Overloads CCallableSupport::_SelectOverloadsBySelfHint(const Overloads& overload_list, CInferContext& ctx,
                                                       bool has_arguments) {
  Overloads matching, without_hint, undecided;
  for (const Overload& overload : overload_list) {
    HintInfo hint = overload->bound_self_arg ? overload->bound_self_arg->hint_info : nullptr;
    bool tells_a_type = hint && Resolved(*hint, ctx).resolved && !hint->resolved->empty();
    if (!tells_a_type || !TypeVarsOf(*hint, ctx).empty()) {
      without_hint.push_back(overload);
      continue;
    }
    std::optional<Answers> receiver = _ResolveBoundSelfValue(overload->def_single, ctx);
    TypeVarBindings unused;
    if (!receiver || receiver->empty()) undecided.push_back(overload);
    else if (IsCompatible(*receiver, *hint, unused, ctx))
      (has_arguments || !IsReceiverBare(*receiver, *hint, ctx) ? matching : undecided).push_back(overload);
  }
  for (const Overloads* best : {&matching, &without_hint, &undecided})
    if (!best->empty()) return *best;
  return overload_list;
}

// Whether the return hint shares a type variable with a parameter's. A hint that doesn't spell it isn't resolved.
bool CCallableSupport::DoArgumentsShapeResult(_COverload& overload, CInferContext& ctx) {
  auto hints = overload.ParameterHints();
  if (!overload.return_hint || hints.empty()) return false;
  for (const String& name : TypeVarsOf(*overload.return_hint, ctx))
    for (_CHintInfo* hint : hints) {
      bool may_use_it = hint->has_typevar_names || InfoContains(hint->term.For("name").name, name);
      if (may_use_it && TypeVarsOf(*hint, ctx).Contains(name)) return true;
    }
  return false;
}

TypeVarNames CCallableSupport::ParameterTypeVars(_COverload& overload, CInferContext& ctx) {
  TypeVarNames names;
  for (_CHintInfo* hint : overload.ParameterHints()) names.Add(TypeVarsOf(*hint, ctx));
  return names;
}

std::vector<Answer> CCallableSupport::_FindMatchingFromOverloadGroup(_COverloadGroup& group, std::string_view trailer,
                                                                     bool arg_mismatches_ok, CInferContext& ctx) {
  py::Ref<_CCallableMatchData> call;  // most calls are of a def without overloads, and need never be parsed
  Overloads candidates = group.overload_list;
  if (candidates.size() > 1 || !arg_mismatches_ok)
    candidates = _FindMatchingTwoPlusOverloads(group, *(call = ParseCall(trailer)), arg_mismatches_ok, ctx);
  if (candidates.size() > 1) candidates = _SelectOverloadsBySelfHint(candidates, ctx, trailer != "()");

  std::vector<Answer> singles;
  for (const Overload& overload : candidates) {
    TypeVarNames must_be_bound = arg_mismatches_ok ? TypeVarNames() : ParameterTypeVars(*overload, ctx);
    bool is_generic = arg_mismatches_ok ? DoArgumentsShapeResult(*overload, ctx) : !must_be_bound.empty();
    if (is_generic && !call) call = ParseCall(trailer);
    if (!is_generic || !call->is_parsed) {
      singles.push_back(overload->def_single);
      continue;
    }
    py::Ref<_CPerOverloadMatchData> match = GetMatchForInvocation(overload, *call, ctx);
    const TypeVarBindings& bindings = match->typevar_binding_dict;
    if (std::ranges::all_of(must_be_bound, [&](const String& name) { return bindings.Contains(name); }))
      singles.push_back(SpecializeOverload(*overload, bindings, ctx));
  }
  return singles;
}

Answers CCallableSupport::FindMatchingCallables(const Answers& callables, std::string_view arg_text,
                                                bool arg_mismatches_ok, CInferContext& ctx) {
  Answers matching;
  for (const Answer& single : callables)
    if (single->IsClass()) matching.Add(single);
  for (const auto& group : FindOverloadGroups(callables, ctx))
    matching.Add(_FindMatchingFromOverloadGroup(*group, arg_text, arg_mismatches_ok, ctx));
  return matching;
}
