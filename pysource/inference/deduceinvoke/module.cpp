#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deduceinvoke/faces.hpp"
#include "pysource/inference/group.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/recencymap/recencymap.hpp"

struct CallableSupportFaces {
  using Support = CCallableSupport;
  using Ctx = CInferContext;
  using Call = _CCallableMatchData;
  using Group = py::Ref<_COverloadGroup>;
  using SubTerms = std::optional<std::vector<Term>>;

  // ---- Python reads the fields of a hint without asking, so what it is given is worked out in full.

  static HintInfo Whole(Support& s, HintInfo hint, Ctx& ctx) {
    if (hint) s.TypeVarsOf(*hint, ctx), s.Resolved(*hint, ctx);
    return hint;
  }
  static Overload Whole(Support& s, Overload overload, Ctx& ctx) {
    if (!overload) return overload;
    for (_CHintInfo* hint : overload->ParameterHints()) Whole(s, HintInfo(hint), ctx);
    if (overload->return_hint) s.TypeVarsOf(*overload->return_hint, ctx);
    return overload;
  }
  static Group Whole(Support& s, Group group, Ctx& ctx) {
    if (group)
      for (const Overload& overload : group->overload_list) Whole(s, overload, ctx);
    return group;
  }

  // ---- overloads

  static std::vector<Group> FindOverloadGroups(Support& s, Answers resolved, Ctx& ctx) {
    std::vector<Group> groups = s.FindOverloadGroups(resolved, ctx);
    for (const Group& group : groups) Whole(s, group, ctx);
    return groups;
  }
  static Group GetOverloadGroup(Support& s, std::vector<Answer> singles, Ctx& ctx) {
    for (const Answer& single : singles) Given<const Answer&>::Real(s, single);
    return Whole(s, s._GetOverloadGroup(singles, ctx), ctx);
  }
  static void AddPyiDefinedMethods(Support& s, const Answer& def, py::ListOf<Answer> all_singles, Ctx& ctx) {
    auto singles = py::As<std::vector<Answer>>(all_singles);
    size_t before = singles.size();
    s._AddPyiDefinedMethods(def, singles, ctx);
    for (const Answer& added : std::span(singles).subspan(before)) all_singles.Append(added);
  }
  static Parameter CreateArgData(Support& s, py::Ref<CArgTextInfo> arg_info, CScope& def_line_scope, Ctx& ctx) {
    Parameter parameter = s._CreateSingleOverloadArgData(arg_info, def_line_scope);
    Whole(s, parameter->hint_info, ctx);
    return parameter;
  }
  static HintInfo CreateHintInfo(Support& s, const Term& term, bool allow_type_vars, Ctx& ctx) {
    HintInfo hint = py::New<_CHintInfo>(term);
    return allow_type_vars || s.TypeVarsOf(*hint, ctx).empty() ? Whole(s, hint, ctx) : nullptr;
  }
  static bool AnyBuiltinSlice(Support& s, py::FrozenSet resolved, bool find_class, bool find_instance) {
    return s._AnyBuiltinSliceInResolved(Iterated(resolved), find_class, find_instance);
  }

  static void RegisterOverloads(py::Class<Support>& support) {
    support.Method<Lenient<FindOverloadGroups>>("FindOverloadGroups", {{"resolved"}, {"ctx"}})
        .Method<Lenient<GetOverloadGroup>>("_GetOverloadGroup", {{"single_seq"}, {"ctx"}})
        .Method<Lenient<[](Support& s, const Answer& single) { return s._GetIndexFromDefSingle(single); }>>(
            "_GetIndexFromDefSingle", {{"single"}})
        .Method<Lenient<AddPyiDefinedMethods>>("_AddPyiDefinedMethods", {{"def_single"}, {"all_singles"}, {"ctx"}})
        .Method<Lenient<[](Support& s, const Answer& def, Ctx& ctx) {
          Overloads overloads = s.OverloadsOf(def, ctx);
          return overloads.empty() ? nullptr : Whole(s, overloads.front(), ctx);
        }>>("_OverloadForPrimaryDef", {{"def_single"}, {"ctx"}})
        .Method<Lenient<[](Support& s, const Answer& def, Ctx& ctx) {
          return Whole(s, s._OverloadForPerFileDef(def), ctx);
        }>>("_OverloadForPerFileDef", {{"def_single"}, {"ctx"}})
        .Method<Lenient<CreateHintInfo>>("_CreateHintInfo", {{"term"}, {"allow_type_vars"}, {"ctx"}})
        .Method<Lenient<CreateArgData>>("_CreateSingleOverloadArgData", {{"arg_info"}, {"def_line_scope"}, {"ctx"}})
        .Method<AnyBuiltinSlice>("_AnyBuiltinSliceInResolved", {{"resolved"}, {"find_class"}, {"find_instance"}})
        .Method<Lenient<[](Support& s, const Term& hint, Ctx& ctx) { return ListOrNone(s._FindTypeVars(hint, ctx)); }>>(
            "_FindTypeVars", {{"hint_term"}, {"ctx"}})
        .Method<Lenient<&Support::GetUnpackedDefInfo>>("GetUnpackedDefInfo", {{"single"}});
  }

  // ---- bound methods and specialization

  static String GetBuiltinMethodDecorator(Support& s, const Answer& single, Ctx& ctx) {
    MethodDecorator decorator = s.GetBuiltinMethodDecorator(single, ctx);
    if (decorator == MethodDecorator::kNone) return {};
    return String(decorator == MethodDecorator::kStaticMethod ? "staticmethod" : "classmethod");
  }
  static Term FindBinding(Support& s, py::FrozenSet types, CTypeVarInfo& info, TypeVarBindings& bindings, Ctx& ctx) {
    HintInfo type_var = py::New<_CHintInfo>();
    type_var->SetTypeVarInfo(py::Ref<CTypeVarInfo>(&info));
    ValueTypes value{Iterated(types)};
    return s._FindCompatibleTypeVarBinding(value, *type_var, bindings, ctx);
  }

  static void RegisterBinding(py::Class<Support>& support) {
    support.Method<Lenient<&Support::MakeBoundMethod>>("MakeBoundMethod", {{"single"}, {"before_scope"}, {"ctx"}})
        .Method<Lenient<GetBuiltinMethodDecorator>>("GetBuiltinMethodDecorator", {{"single"}, {"ctx"}})
        .Method<[](Support& s, Record unbound, String subscripts) {
          return s._BuildBoundMethodInfoBytes(unbound, subscripts);
        }>("_BuildBoundMethodInfoBytes", {{"unbound_ibytes"}, {"leaf_subscripts"}})
        .Method<Lenient<[](Support& s, CScope& type, CScope& def) { return s._GetTypeHintForScope(type, def); }>>(
            "_GetTypeHintForScope", {{"type_as_scope"}, {"def_scope"}})
        .Method<Lenient<[](Support& s, const Answer& def, Ctx& ctx) {
          return FrozenOrNone(s._ResolveBoundSelfValue(def, ctx));
        }>>("_ResolveBoundSelfValue", {{"def_single"}, {"ctx"}})
        .Method<Lenient<FindBinding>>("_FindCompatibleTypeVarBinding",
                                      {{"types_of_value"}, {"type_var_info"}, {"binding_dict"}, {"ctx"}})
        .Method<Lenient<&Support::_GetBaseTypeVarSubstitutionDict>>("_GetBaseTypeVarSubstitutionDict",
                                                                    {{"overload"}, {"ctx"}})
        .Method<Lenient<[](Support& s, _COverload& overload, TypeVarBindings& bindings, Ctx& ctx) {
          return s.SpecializeOverload(overload, bindings, ctx);
        }>>("SpecializeOverload", {{"overload"}, {"typevar_bindings"}, {"ctx"}})
        .Method<Lenient<[](Support& s, const Answer& single, String subscripts) {
          return subscripts ? s.SpecializeDefSingle(single, subscripts) : single;
        }>>("SpecializeDefSingle", {{"single"}, {"leaf_subscripts"}});
  }

  // ---- compatibility

  static DetailsSet Wanted(Support& s, _CHintInfo& hint, Ctx& ctx) {
    return s.Resolved(hint, ctx).GetDetailsSet(s.Store(), ctx);
  }
  static bool IsTypesOfCompatible(Support& s, py::FrozenSet types, _CHintInfo& hint, TypeVarBindings& bindings,
                                  Ctx& ctx) {
    ValueTypes value{Iterated(types)};
    return s.IsTypesOfCompatible(value, hint, bindings, ctx);
  }
  template <auto test>
  static bool Fits(Support& s, CDeducedTraits& value, _CHintInfo& hint, TypeVarBindings& bindings, Ctx& ctx) {
    return (s.*test)(value, Wanted(s, hint, ctx), bindings, ctx);
  }
  static bool HasMembersOf(Support& s, CClassDetails& value, _CHintInfo& hint, Ctx& ctx) {
    return s._IsStructurallyCompatible(value, Wanted(s, hint, ctx), ctx);
  }
  static std::optional<bool> FitsForm(Support& s, CDeducedTraits& value, CSpecialFormDetails& form, _CHintInfo*,
                                      py::Dict, PyObject*) {
    return s._IsLeafDetailsCompatibleWithSpecialForm(value, form);
  }

  static std::vector<Term> TermsOf(Support& s, CDeducedTraits* details, const SubTerms& given) {
    if (given) return Given<std::span<const Term>>::Real(s, *given), *given;
    CScope& scope = Details(details).For("fDefinedScope").fDefinedScope.For("LeafSubTermList");
    if (scope.LeafSubscripts().IsNone()) py::Length(Py_None);
    Terms terms = scope.LeafSubTermList();
    return {terms.begin(), terms.end()};
  }
  template <bool value_must_repeat, bool hint_must_repeat>
  static bool TupleFits(Support& s, CDeducedTraits* value, CDeducedTraits* hint, TypeVarBindings& bindings, Ctx& ctx,
                        SubTerms value_list, SubTerms hint_list) {
    std::vector<Term> value_terms = TermsOf(s, value, value_list), hint_terms = TermsOf(s, hint, hint_list);
    bool has_the_form = (!value_must_repeat || s._IsArbitraryLengthTupleSubTermList(value_terms)) &&
                        (!hint_must_repeat || s._IsArbitraryLengthTupleSubTermList(hint_terms));
    py::Assert(has_the_form);
    return has_the_form && s.AreTermsCompatible(value_terms, hint_terms, /*of_tuples=*/true, bindings, ctx);
  }

  static void RegisterCompatibility(py::Class<Support>& support) {
    py::Args of_tuples = {{"val_details"}, {"to_match_with"},         {"binding_dict"},
                          {"ctx"},         {"val_sub_list", nullptr}, {"to_match_sub_list", nullptr}};
    support
        .Method<Lenient<&Support::IsCompatible>>("IsCompatible",
                                                 {{"val_resolved"}, {"hint_info"}, {"binding_dict"}, {"ctx"}})
        .Method<Lenient<IsTypesOfCompatible>>("IsTypesOfCompatible",
                                              {{"types_of_value"}, {"hint_info"}, {"binding_dict"}, {"ctx"}})
        .Method<Lenient<Fits<&Support::_IsDetailsCompatible>>>(
            "_IsDetailsCompatible", {{"value_details"}, {"hint_info"}, {"binding_dict"}, {"ctx"}})
        .Method<Lenient<Fits<&Support::_IsLeafDetailsCompatible>>>(
            "_IsLeafDetailsCompatible", {{"val_details"}, {"hint_info"}, {"typevar_binding_dict"}, {"ctx"}})
        .Method<Lenient<HasMembersOf>>("_IsStructurallyCompatible", {{"value_details"}, {"hint_info"}, {"ctx"}})
        .Method<Lenient<FitsForm>>(
            "_IsLeafDetailsCompatibleWithSpecialForm",
            {{"val_details"}, {"sp_form_details"}, {"hint_info"}, {"typevar_binding_dict"}, {"ctx"}})
        .Method<Lenient<&Support::_AreNonNoneSubscriptsCompatible>>(
            "_AreNonNoneSubscriptsCompatible", {{"val_details"}, {"to_match_with"}, {"binding_dict"}, {"ctx"}})
        .Method<Lenient<&Support::_IsArbitraryLengthTuple>>("_IsArbitraryLengthTuple", {{"details"}})
        .Method<Lenient<[](Support& s, std::span<const Term> terms) {
          return s._IsArbitraryLengthTupleSubTermList(terms);
        }>>("_IsArbitraryLengthTupleSubTermList", {{"sub_term_list"}})
        .Method<Lenient<TupleFits<true, false>>>("_IsArbitraryLengthTupleValueCompatible", of_tuples)
        .Method<Lenient<TupleFits<true, true>>>("_IsArbitraryLengthTupleValueCompatibleWithArbitraryLengthTuple",
                                                of_tuples)
        .Method<Lenient<TupleFits<false, true>>>("_IsCompatibleWithArbitraryLengthTuple", of_tuples);
  }

  // ---- selection

  static int Verdict(MatchCode code) { return code == kMatches ? 1 : code == kCouldMatches ? 0 : -1; }

  static _COverloadGroup& WithList(_COverloadGroup& group) {
    if (!group.has_list) py::Length(Py_None);
    return group;
  }
  static py::Ref<Call> ParseInvokeArgs(Support& s, String invoke_args, py::Ref<Call> call, PyObject*) {
    if (!call) call = py::New<Call>(&s);
    try {
      call->Parse(invoke_args);
    } catch (const py::Error& error) {
      if (py::gAssertions || !error.Is(PyExc_Exception)) throw;
    }
    return call;
  }
  static auto GetMatch(Support& s, Overload overload, Call& call, Ctx& ctx, bool) {
    return s.GetMatchForInvocation(overload, Parsed(call), ctx);
  }
  static int MatchOverload(Support& s, Overload overload, Call& call, bool, Ctx& ctx) {
    return Verdict(s.GetMatchForInvocation(overload, Parsed(call), ctx)->match_code);
  }
  static void VisitArg(Support& s, _CPerOverloadMatchData& match, py::Ref<Call> call,
                       _CSingleOverloadArgData* parameter, CArgTextInfo* argument, Ctx& ctx) {
    s._VisitArgDuringMatch(match, *(call ? call : py::New<Call>(&s)), {parameter, argument}, ctx);
  }
  static int MatchArg(Support& s, Argument argument, _COverload*, _CSingleOverloadArgData& parameter,
                      py::Ref<Call> call, TypeVarBindings& bindings, Ctx& ctx) {
    if (!parameter.hint_info) return Verdict(kCouldMatches);
    return Verdict(s._MatchSingleArg(argument.For("value"), parameter, call.For("_ResolveInvokeArg"), bindings, ctx));
  }
  static std::vector<Answer> FindInGroup(Support& s, _COverloadGroup& group, String trailer, bool loose, Ctx& ctx) {
    return s._FindMatchingFromOverloadGroup(WithList(group), trailer, loose, ctx);
  }
  static std::pair<Overloads, py::Ref<Call>> FindAmongSeveral(Support& s, _COverloadGroup& group, String trailer,
                                                              bool loose, Ctx& ctx) {
    py::Ref<Call> call = s.ParseCall(trailer);
    return {s._FindMatchingTwoPlusOverloads(WithList(group), *call, loose, ctx), call};
  }

  static void RegisterSelection(py::Class<Support>& support) {
    py::Args of_group = {{"overload_group"}, {"trailer"}, {"arg_mismatches_ok"}, {"ctx"}};
    support
        .Method<Lenient<&Support::FindMatchingCallables>>("FindMatchingCallables",
                                                          {{"callables"}, {"arg_text"}, {"arg_mismatches_ok"}, {"ctx"}})
        .Method<ParseInvokeArgs>("_ParseInvokeArgs", {{"invoke_args"}, {"match_data"}, {"ctx"}})
        .Method<Lenient<GetMatch>>("GetMatchForInvocation",
                                   {{"overload"}, {"all_overload_data"}, {"ctx"}, {"arg_mismatches_ok", true}})
        .Method<Lenient<MatchOverload>>("_ArgListMatchOverload",
                                        {{"overload"}, {"match_data"}, {"mismatch_type_ok"}, {"ctx"}})
        .Method<Lenient<VisitArg>>("_VisitArgDuringMatch",
                                   {{"per_overload_data"}, {"match_data"}, {"overload_arg"}, {"invoke_arg"}, {"ctx"}})
        .Method<Lenient<MatchArg>>(
            "_MatchSingleArg",
            {{"invoke_arg"}, {"overload"}, {"overload_arg"}, {"match_data"}, {"new_typevar_bindings"}, {"ctx"}})
        .Method<Lenient<FindInGroup>>("_FindMatchingFromOverloadGroup", of_group)
        .Method<Lenient<FindAmongSeveral>>("_FindMatchingTwoPlusOverloads", of_group)
        .Method<Lenient<[](Support& s, py::ListOf<Overload> overloads, Ctx& ctx) {
          return s._SelectOverloadsBySelfHint(WithoutNone(overloads), ctx);
        }>>("_SelectOverloadsBySelfHint", {{"overload_list"}, {"ctx"}});
  }

  static void Register(py::Module& m) {
    py::Class<Support> support(m, "CCallableSupport");
    support.Extends<CDestroyable>()
        .Open()
        .Slot(Py_tp_doc, const_cast<char*>(" Support for specializing and calling callables (functions, methods,\n"
                                           "  classes (w/ __new__ / __init__), eventually / maybe lambdas, instances\n"
                                           "  w/ __call__ slots "))
        .Init<&Support::InitWith>({{"engine"}, {"typing_support"}, {"details_store"}})
        .Method<&Support::_destroy_impl>("_destroy_impl")
        .Method<&Support::Clear>("Clear")
        .ReadOnly<&Support::_fEngine>("_fEngine")
        .ReadOnly<&Support::_fTypingSupportImpl>("_fTypingSupportImpl")
        .ReadOnly<&Support::_fDetailsStore>("_fDetailsStore")
        .ReadOnly<&Support::_fLocCache>("_fLocCache")
        .ReadOnly<&Support::_fOverloadGroupCache>("_fOverloadGroupCache")
        .ReadOnly<&Support::_fUnpackedDefInfoCache>("_fUnpackedDefInfoCache");
    RegisterOverloads(support);
    RegisterBinding(support);
    RegisterCompatibility(support);
    RegisterSelection(support);
    support.Done();
  }
};

static void Start(py::Module& m) {
  py::Import("vexabase.destroyable");  // has the base class
  RegisterCallRecords(m);
  CallableSupportFaces::Register(m);
  m.Add("kUnknownIfMatches", py::ToPython<Py_ssize_t>(kUnknownIfMatches));
  m.Add("kMatches", py::ToPython<Py_ssize_t>(kMatches));
  m.Add("kCouldMatches", py::ToPython<Py_ssize_t>(kCouldMatches));
  m.Add("kDoesNotMatch", py::ToPython<Py_ssize_t>(kDoesNotMatch));
  ImportInferenceGroup(m);
  m.Import("", {"typing", "sys"});
}

PY_MODULE(pysource, deduceinvoke, Start)
