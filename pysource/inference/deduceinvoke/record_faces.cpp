// Overloads, hints and match data as Python sees them.
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceinvoke/faces.hpp"

template <>
struct py::Convert<MatchCode> : py::Convert<Py_ssize_t> {};

namespace {

py::Object SetOrNone(const TypeVarNames& names) { return names.empty() ? nullptr : py::ToPython(names); }

// What Python gave or got for that field before if it equals `now`, else `now`.
py::Object Show(CallRecord& record, auto field, const auto& now) {
  if (!record.shown) record.shown = decltype(record.shown)::New();
  py::Object key = py::ToPython(field), value = py::ToPython(now), before = record.shown.Get(key);
  if (before && py::Equal(before.get(), value.get())) return before;
  record.shown.Set(key, value);
  return value;
}

template <class Record, py::Text name, auto Read>
py::Object Shown(Record& record) {
  return Show(record, py::Name<name>(), std::invoke(Read, record));
}
#define CONTAINER(Record, name, ...) Computed<Shown<Record, #name, __VA_ARGS__>>(#name)

// Others read a record while they work, so it is never made anew.
void InitOnlyOnce(bool is_made) {
  if (is_made) py::Raise(PyExc_TypeError, "a record can be initialized only once");
}

// ---- hints and parameters

void InitHint(_CHintInfo& hint, Term term, py::FrozenSet resolved, bool is_slice, py::ListOf<String> typevar_names) {
  InitOnlyOnce(hint.is_resolved || hint.term);
  if (term) term->scope.For("loc");
  hint.term = term;
  hint.resolved = py::As<std::optional<Answers>>(resolved.get());
  hint.is_slice = is_slice;
  hint.typevar_names = py::As<TypeVarNames>(typevar_names);
  hint.is_resolved = hint.has_typevar_names = hint.is_from_python = true;
  Show(hint, "resolved", resolved);
  Show(hint, "typevar_names", typevar_names);
}

py::Object Resolved(_CHintInfo& hint) { return FrozenOrNone(hint.resolved); }
py::Object TypeVarList(_CHintInfo& hint) { return py::ToPython(ListOrNone(hint.typevar_names)); }

py::Object HintRepr(_CHintInfo& hint) {
  return py::Format("_CHintInfo(%R, resolved=%R, is_slice=%s, typevar_names=%R, details_set=%R)", hint.term.OrNone(),
                    Resolved(hint).OrNone(), hint.is_slice ? "True" : "False", TypeVarList(hint).get(),
                    py::ToPython(hint.details_set).get());
}

py::Object GetDetailsSet(_CHintInfo& hint, py::Ref<CDetailsStore> store, CInferContext& ctx) {
  DetailsSet details = hint.details_set ? *hint.details_set : hint.GetDetailsSet(store.For("GetHintDetailsSet"), ctx);
  return Show(hint, "details_set", details);
}

void RegisterHints(py::Module& m) {
  py::Class<_CHintInfo>(m, "_CHintInfo")
      .Init<InitHint>({{"term"}, {"resolved"}, {"is_slice"}, {"typevar_names"}})
      .Repr<HintRepr>()
      .Method<Lenient<GetDetailsSet>>("GetDetailsSet", {{"details_store"}, {"ctx"}})
      .ReadOnly<&_CHintInfo::term>("term")
      .CONTAINER(_CHintInfo, resolved, Resolved)
      .ReadOnly<&_CHintInfo::is_slice>("is_slice")
      .CONTAINER(_CHintInfo, typevar_names, TypeVarList)
      .CONTAINER(_CHintInfo, details_set, &_CHintInfo::details_set)
      .Done();

  using Data = _CSingleOverloadArgData;
  py::Class<Data>(m, "_CSingleOverloadArgData")
      .Init<[](Data& parameter, py::Ref<CArgTextInfo> arg_info, HintInfo hint_info) {
        InitOnlyOnce(parameter.arg_info || parameter.hint_info);
        if (py::gAssertions) py::Assert(hint_info || arg_info.For("type_hint").type_hint.empty());
        parameter.arg_info = arg_info;
        parameter.hint_info = hint_info;
      }>({{"arg_info"}, {"hint_info"}})
      .Repr<[](Data& parameter) {
        return py::Format("_CSingleOverloadArgData(%R, hint_info=%R)", parameter.arg_info.OrNone(),
                          parameter.hint_info.OrNone());
      }>()
      .ReadOnly<&Data::arg_info>("arg_info")
      .ReadOnly<&Data::hint_info>("hint_info")
      .Done();
}

// ---- overloads

void InitOverload(_COverload& overload, Answer def_single, py::Ref<CDefInfo> def_unpacked,
                  py::ListOf<Parameter> pos_arg_list, py::DictOf<String, Parameter> kw_arg_dict, bool has_varargs_arg,
                  bool has_kw_arg, Parameter bound_self_arg, py::Set typevar_names_in_return_hint) {
  InitOnlyOnce(bool(overload.def_unpacked));
  overload.pos_arg_list = py::As<std::vector<Parameter>>(pos_arg_list);
  if (!kw_arg_dict) py::NoneHasNo("values");
  overload.kw_arg_dict = py::As<OrderedMap<String, Parameter>>(kw_arg_dict);
  if (py::gAssertions && std::ranges::count(overload.pos_arg_list, Parameter()))
    py::Raise(PyExc_AssertionError, "def_single=%R pos_arg_list=%R", def_single.OrNone(), pos_arg_list.get());
  if (py::gAssertions && std::ranges::count(overload.kw_arg_dict.values(), Parameter()))
    py::Raise(PyExc_AssertionError, "def_single=%R kw_arg_dict=%R", def_single.OrNone(), kw_arg_dict.get());

  if (def_single) def_single->Text();
  overload.def_single = def_single;
  overload.def_unpacked = def_unpacked;
  if (has_varargs_arg) overload.varargs_arg = py::New<_CSingleOverloadArgData>();
  if (has_kw_arg) overload.kw_arg = py::New<_CSingleOverloadArgData>();
  overload.bound_self_arg = bound_self_arg;
  overload.return_hint = py::New<_CHintInfo>();
  overload.return_hint->typevar_names = py::As<TypeVarNames>(typevar_names_in_return_hint.get());
  overload.return_hint->has_typevar_names = true;
  overload.CountParameters();
  Show(overload, "pos_arg_list", pos_arg_list);
  Show(overload, "kw_arg_dict", kw_arg_dict);
  Show(overload, "typevar_names_in_return_hint", typevar_names_in_return_hint);
}

py::Object ReturnTypeVarNames(_COverload& overload) {
  return overload.return_hint ? SetOrNone(overload.return_hint->typevar_names) : nullptr;
}

py::Object AllArgTypeVarNames(_COverload& overload) {
  TypeVarNames names;
  for (_CHintInfo* hint : overload.ParameterHints()) names.Add(hint->typevar_names);
  return SetOrNone(names);
}

bool AnySliceHint(_COverload& overload) {
  return std::ranges::any_of(overload.all_arg_list, [](const Parameter& parameter) {
    return parameter->hint_info && parameter->hint_info->is_slice;
  });
}

py::Object OverloadList(_COverloadGroup& group) { return group.has_list ? py::ToPython(group.overload_list) : nullptr; }

void RegisterOverloads(py::Module& m) {
  py::Class<_COverload>(m, "_COverload")
      .Init<InitOverload>({{"def_single"},
                           {"def_unpacked"},
                           {"pos_arg_list"},
                           {"kw_arg_dict"},
                           {"has_varargs_arg"},
                           {"has_kw_arg"},
                           {"bound_self_arg"},
                           {"typevar_names_in_return_hint"}})
      .Repr<[](_COverload& overload) { return py::Format("_COverload(%R)", overload.def_single.OrNone()); }>()
      .ReadOnly<&_COverload::def_single>("def_single")
      .ReadOnly<&_COverload::def_unpacked>("def_unpacked")
      .CONTAINER(_COverload, pos_arg_list, &_COverload::pos_arg_list)
      .CONTAINER(_COverload, kw_arg_dict, &_COverload::kw_arg_dict)
      .Computed<[](_COverload& overload) { return bool(overload.kw_arg); }>("has_kw_arg")
      .Computed<[](_COverload& overload) { return bool(overload.varargs_arg); }>("has_varargs_arg")
      .ReadOnly<&_COverload::bound_self_arg>("bound_self_arg")
      .CONTAINER(_COverload, typevar_names_in_return_hint, ReturnTypeVarNames)
      .ReadOnly<&_COverload::type_hint_count>("type_hint_count")
      .CONTAINER(_COverload, all_arg_typevar_names, AllArgTypeVarNames)
      .Computed<AnySliceHint>("any_slice_hint")
      .ReadOnly<&_COverload::min_arg_count>("min_arg_count")
      .ReadOnly<&_COverload::max_arg_count>("max_arg_count")
      .CONTAINER(_COverload, all_arg_list, &_COverload::all_arg_list)
      .Done();

  py::Class<_COverloadGroup>(m, "_COverloadGroup")
      .Slot(Py_tp_doc, const_cast<char*>(" A group / list of callables with the same indexless scope name. "))
      .Init<[](_COverloadGroup& group, py::ListOf<Overload> overload_list) {
        InitOnlyOnce(!group.overload_list.empty());
        group.overload_list = WithoutNone(overload_list);
        group.has_list = bool(overload_list);
        Show(group, "overload_list", overload_list);
      }>({{"overload_list"}})
      .Repr<[](_COverloadGroup& group) { return py::Format("_COverloadGroup(%R)", OverloadList(group).OrNone()); }>()
      .CONTAINER(_COverloadGroup, overload_list, OverloadList)
      .Done();
}

// ---- match data

using Match = _CPerOverloadMatchData;
using Call = _CCallableMatchData;

std::vector<std::pair<Parameter, Argument>> GetArgPairs(Match& match, py::Ref<Call> call) {
  std::vector<std::pair<Parameter, Argument>> pairs;
  for (auto [parameter, argument] : match.GetArgPairs(Parsed(call.For("invoke_arg_list"))))
    pairs.emplace_back(parameter, argument);
  return pairs;
}

void AddArgMatchCode(Match& match, Py_ssize_t code, _CSingleOverloadArgData*, CArgTextInfo*) {
  if (code < kUnknownIfMatches || code > kDoesNotMatch)
    py::Raise(PyExc_ValueError, "Unknown match code value: match_code=%zd", code);
  match.AddArgMatchCode(MatchCode(code));
}

py::Object PositionalArguments(Call& call) { return call.is_parsed ? py::ToPython(call.invoke_arg_list) : nullptr; }
py::Object KeywordArguments(Call& call) { return call.is_parsed ? py::ToPython(call.invoke_kw_dict) : nullptr; }
py::Object NothingFillsIt(Call&) { return py::MakeDict(); }

py::Object ResolveArgument(Call& call, CArgTextInfo& argument, CInferContext& ctx) {
  return Show(call, &argument, Frozen{call._ResolveInvokeArg(argument, ctx).resolved});
}

py::Object ResolvedForInvokeArg(Call& call) {
  auto values = py::DictOf<Argument, py::Object>::New();
  for (const Call::Value& value : call.resolved_for_invoke_arg)
    values.Set(value.argument, Show(call, value.argument, Frozen{value.resolved}));
  return values;
}

void RegisterMatchData(py::Module& m) {
  py::Class<Match>(m, "_CPerOverloadMatchData")
      .Init<[](Match& match, Overload overload) {
        InitOnlyOnce(bool(match.overload));
        match.overload = overload;
      }>({{"overload"}})
      .Method<GetArgPairs>("GetArgPairs", {{"match_data"}})
      .Method<AddArgMatchCode>("AddArgMatchCode", {{"match_code"}, {"overload_arg"}, {"invoke_arg"}})
      .ReadOnly<&Match::overload>("overload")
      .ReadOnly<&Match::match_code>("match_code")
      .CONTAINER(Match, typevar_binding_dict, &Match::typevar_binding_dict)
      .Done();

  py::Class<Call>(m, "_CCallableMatchData")
      .Init<[](Call& call, py::Ref<CCallableSupport> support) {
        InitOnlyOnce(bool(call._fCallableSupport));
        call._fCallableSupport = support;
      }>({{"callable_support"}})
      .Method<&Call::GetPerOverloadData>("GetPerOverloadData", {{"overload"}, {"create", true}})
      .Method<Lenient<[](Call& call, Overload overload, CInferContext& ctx) {
        return Parsed(call).SliceArgsMatch(overload, ctx);
      }>>("SliceArgsMatch", {{"overload"}, {"ctx"}})
      .Method<Lenient<ResolveArgument>>("_ResolveInvokeArg", {{"invoke_arg"}, {"ctx"}})
      .Method<Lenient<&Call::_IsInvokeArgSlice>>("_IsInvokeArgSlice", {{"invoke_arg"}, {"ctx"}})
      .ReadOnly<&Call::_fCallableSupport>("_fCallableSupport")
      .CONTAINER(Call, invoke_arg_list, PositionalArguments)
      .CONTAINER(Call, invoke_kw_dict, KeywordArguments)
      .ReadOnly<&Call::invoke_args_unparsable>("invoke_args_unparsable")
      .CONTAINER(Call, value_list_for_invoke_arg, NothingFillsIt)
      .CONTAINER(Call, resolved_for_invoke_arg, ResolvedForInvokeArg)
      .CONTAINER(Call, per_overload_dict, &Call::per_overload_dict)
      .Done();
}

}  // namespace

void RegisterCallRecords(py::Module& m) {
  RegisterHints(m);
  RegisterOverloads(m);
  RegisterMatchData(m);
}
