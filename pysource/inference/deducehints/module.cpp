/*
 * Gives Python the class of the typing support and the record of a type variable, by binding
 * native methods under Python names. Many bindings go through Lenient, which turns pointers and
 * None into the references that the native methods take. The free functions deal with what that
 * can't: arguments whose kind varies, sets and lists, and positions in characters. Where they call
 * with Support:: in front, the native body runs even if a Python subclass overrides the method;
 * without that, an override that calls its base would come back to itself. Start imports the
 * module of the base class before it registers anything.
 */
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/lenient.hpp"
#include "pysource/inference/deducehints/overrides.hpp"
#include "pysource/inference/group.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"

using Support = CTypingGenericSupport;

namespace {

// ---- special forms

String IsSpecialFormReturnsName(Support& support, PyObject* arg0, PyObject* arg1) {
  // None in second place marks the call with one argument. Terms, scopes, singles and sets stand
  // alone; only a location takes a name beside it.
  bool is_alone = arg1 == Py_None;
  // String() reaches Python as None, which is what IsSpecialForm below tests for, so a name that
  // is no special form must not come back as text.
  auto if_special = [&](const Location& loc, const String& name) {
    return support.NamesSpecialForm(loc, name) ? name : String();
  };
  // A term counts only if its scope name is empty: a name inside a class or function gets None,
  // even if its location and name alone would match.
  if (auto* term = py::NativeOrNull<CFullyScopedName>(arg0))
    return is_alone && term->scope_name.empty() ? if_special(term->loc, term->name) : String();
  if (auto* scope = py::NativeOrNull<CScope>(arg0)) return is_alone ? if_special(scope->loc, scope->name) : String();
  // The second argument is tested again behind the assertion, so a call that gets past it with two
  // arguments yields None and not the answer for the single.
  if (auto* single = py::NativeOrNull<CSingleResolvedInfo>(arg0)) {
    py::Assert(is_alone);
    return is_alone ? support.Support::IsSpecialFormReturnsName(Answer(single)) : String();
  }
  // Sets and frozensets both come here. A second argument has no effect on them.
  if (PyAnySet_Check(arg0)) {
    Answers singles;
    // None among the members is skipped, since an Answer that holds nothing has no record to ask.
    for (const py::Object& item : py::Each(arg0))
      if (!item.IsNone()) singles.Add(py::As<Answer>(item));
    // A Python set has no dependable order, so the singles are sorted before they are asked;
    // otherwise the result could differ from run to run.
    singles.Sort();
    return support.IsSpecialFormReturnsName(singles);
  }
  // What is left is a location with a name, or one argument of no known kind. The latter gives
  // None without any conversion, so it doesn't raise.
  return is_alone ? String() : if_special(py::As<Location>(arg0), py::As<String>(arg1));
}

// Takes the object itself, not Support&, and calls by Python name, so that a subclass's
// IsSpecialFormReturnsName decides. The test is for None and not for truth: an empty string from
// an override counts as a special form.
bool IsSpecialForm(PyObject* support, PyObject* arg0, PyObject* arg1) {
  return !py::CallMethod(support, py::Name<"IsSpecialFormReturnsName">(), arg0, arg1).IsNone();
}

// The context arrives as a plain object and is converted here. Lenient then checks the term and
// makes a new context if there is none.
String GetSpecialFormCanonicalName(Support& support, Term term, PyObject* ctx) {
  return Lenient<&Support::GetSpecialFormCanonicalName>(support, term, py::As<CInferContext*>(ctx));
}

// Lenient doesn't look into these two lists, so each term is checked here with Given. The native
// method reads the terms through spans, which own nothing: both vectors must live until it
// returns.
Answer GetSingleForSpecialFormName(Support& support, std::string_view name, bool instance, CInferContext& ctx,
                                   py::ListOf<Term> pos_sub_list, py::ListOf<std::pair<String, Term>> kw_sub_list) {
  std::vector<Term> positional;
  std::vector<std::pair<String, Term>> keywords;
  for (const Term& term : pos_sub_list) positional.push_back(Given<const Term&>::Real(support, term));
  for (auto [keyword, term] : kw_sub_list) keywords.emplace_back(keyword, Given<const Term&>::Real(support, term));
  return support.Support::GetSingleForSpecialFormName(name, instance, ctx, positional, keywords);
}

// The last parameter is max_count to Python. It has no name because it isn't read: the subscripts
// are resolved whatever its value. Each element of the list becomes a frozenset.
std::vector<Frozen<Answers>> ResolveEachSubscript(Support& support, String subscripts, CScope& scope, bool hint,
                                                  CInferContext& ctx, Py_ssize_t) {
  py::Assert(bool(subscripts));
  std::vector<Frozen<Answers>> each;
  // With no subscripts, a call that gets past the assertion returns an empty list.
  if (subscripts)
    for (Answers& answers : support.Support::_ResolveEachSubscript(subscripts, scope, hint, ctx))
      each.push_back({answers});
  return each;
}

// The base is either a whole resolve result, whose resolved singles are taken, or something to
// iterate that holds the singles themselves.
std::optional<Answers> ResolveTypingGetItem(Support& support, PyObject* base, std::string_view part, CScope* scope,
                                            CInferContext& ctx) {
  auto* result = py::NativeOrNull<CResolveResult>(base);
  return support.Support::ResolveTypingGetItem(result ? result->resolved : Iterated(base), part, scope, ctx);
}

Answers ResolveGetItemForSpecialForm(Support& support, std::string_view name, String trailer, CScope* scope,
                                     CInferContext& ctx) {
  ScopeName form = EnsureScopeNameIndicies(name);
  // This has to stay ahead of the checks below: for these two forms a trailer or scope of None is
  // accepted, because neither is looked at.
  if (form == "TypeGuard|0|" || form == "TypeIs|0|") return support.BoolClass();  // needs no subscripts
  // The length is asked only for the failure of a trailer that has none; the number is dropped.
  // The same is done with other texts below.
  py::Length(trailer.get());
  return support.Support::_ResolveGetItemForSpecialForm(name, trailer, py::Ref<CScope>(scope).For("ExprIn"), ctx);
}

// The native method takes the two sets by pointer, and native callers may pass null for them. From
// Python they are always there, as copies that last for the call.
bool AreAllSubscriptsUnboundTypeVars(Support& support, std::string_view trailer, TypeVarNames non_typevars,
                                     TypeVarNames bound_typevars, CInferContext& ctx, CScope* scope) {
  return support.Support::_AreAllSubscriptsUnboundTypeVars(trailer, &non_typevars, &bound_typevars, ctx, scope);
}

// ---- type variables

bool IsTypeVar(Support& support, PyObject* arg, CInferContext* ctx, PyObject* resolved) {
  // Three forms share this name: one single, a collection of singles, or a term with a context.
  // Only the last has to resolve anything.
  if (auto* single = py::NativeOrNull<CSingleResolvedInfo>(arg)) return support._IsSingleTypeVar(Answer(single));
  // A set in first place is itself the collection, and replaces whatever was passed as resolved.
  if (PyAnySet_Check(arg)) resolved = arg;
  // Given singles are preferred to the term, which is then not looked at, and neither is the
  // context.
  if (resolved != Py_None || !py::NativeOrNull<CFullyScopedName>(arg))
    return support.Support::IsTypeVar(Iterated(resolved));
  // Unlike under Lenient, None for the context is an error here and no new one is made. The check
  // comes last, so the other two forms work without a context.
  if (!ctx) py::NoneHasNo("SubContext");
  return support.Support::IsTypeVar(Given<const Term&>::Real(support, py::As<Term>(arg)), *ctx);
}

// The names are gathered in a set of their own and then appended to Python's list in the order
// found. The list itself is not searched, so only seen_names can hold back a name that it already
// has.
void AddTypeVarNames(Support& support, String hint, CScope& scope, py::ListOf<String> ordered_names,
                     TypeVarNames& seen_names, CInferContext& ctx) {
  py::Length(hint.get());
  TypeVarNames found;
  support.Support::_AddTypeVarNamesFromTypeExpr(hint, scope, found, seen_names, ctx);
  // None for the list fails only when there is a name to append, just as calling append on None
  // would.
  if (!found.empty() && !ordered_names) py::NoneHasNo("append");
  for (const String& name : found) ordered_names.Append(name);
}

// With nothing bound the hint comes back before Lenient checks it and before the context is
// converted, so neither needs to be valid then. That is why ctx is a plain object here.
Term SubstituteBoundTypeVars(Support& support, Term hint, py::DictOf<String, Term> bindings, PyObject* ctx) {
  if (py::Length(bindings.OrNone()) == 0) return hint;
  return Lenient<&Support::SubstituteBoundTypeVars>(support, hint, bindings, py::As<CInferContext*>(ctx));
}

// Python sets the fields once, through the constructor, and can only read them afterwards. The
// field default_value is called default in Python, a word that C++ reserves.
void RegisterTypeVarInfo(py::Module& m) {
  using Info = CTypeVarInfo;
  py::Class<Info>(m, "CTypeVarInfo")
      .Open()
      .Init<[](Info& info, Term term, Answer single, String upper_bound, py::ListOf<String> constraints,
               String variance, String default_value) {
        info.term = term;
        info.single = single;
        info.upper_bound = upper_bound;
        // The optional keeps None, for no constraints given, apart from an empty list.
        info.constraint_list = py::As<std::optional<std::vector<String>>>(constraints);
        info.variance = variance;
        info.default_value = default_value;
      }>({{"term"}, {"single"}, {"upper_bound"}, {"constraint_list"}, {"variance"}, {"default"}})
      .Repr<&Info::Repr>()
      .ReadOnly<&Info::term>("term")
      .ReadOnly<&Info::single>("single")
      .ReadOnly<&Info::upper_bound>("upper_bound")
      .ReadOnly<&Info::constraint_list>("constraint_list")
      .ReadOnly<&Info::variance>("variance")
      .ReadOnly<&Info::default_value>("default")
      .Done();
}

// ---- values

Frozen<Answers> GetTypeOfResolved(Support& support, PyObject* values, CInferContext& ctx, bool typing_type_semantics) {
  // The values may be any collection of singles. A None among them fails in Given before anything
  // is resolved.
  Answers singles;
  for (const Answer& single : py::As<std::vector<Answer>>(values))
    singles.Add(Given<const Answer&>::Real(support, single));
  // Only a set is sorted, because it has no order of its own; the order of a list is the caller's
  // and is kept.
  if (PyAnySet_Check(values)) singles.Sort();
  return {support.Support::GetTypeOfResolved(singles, ctx, typing_type_semantics)};
}

// ---- the text of hints. Python's positions count characters.

std::optional<TextPieces> Members(const TextPieces& members) {
  // No pieces means that the text is no union, which Python expects as None: "int | str" gives
  // ["int", "str"], but "int" gives None, and so does a lone "|".
  return members.empty() ? std::nullopt : std::optional(members);
}

py::Object SplitPossibleVbarUnion(Support& support, py::Str text, Py_ssize_t start, Py_ssize_t end, bool strip) {
  py::Length(text);
  // The pieces are views into the temporary String that holds the slice. It lives to the end of
  // this statement, so they must be turned into Python strings within it; returning the pieces
  // themselves would leave them dangling.
  return py::ToPython(Members(support.Support::SplitPossibleVbarUnion(String(AsStr(text, start, end)), strip)));
}

// The search works on bytes, so start is converted on the way in and the bar on the way out. In "é
// | x" the bar is at byte 3, since é takes two, and Python gets 2. An empty range gives -1 before
// the text is looked at.
Py_ssize_t FindNextUnionVbar(Support& support, py::Str text, Py_ssize_t start, Py_ssize_t end) {
  if (start >= end) return -1;
  py::Length(text);
  // Cut at end, so that no bar behind it can be found. The start is not cut off, as the bar's
  // position counts from the beginning of the text.
  String up_to_end(AsStr(text, 0, end));
  size_t bar = support.Support::_FindNextUnionVbar(up_to_end, Utf8Len(up_to_end.get(), 0, start));
  return bar == std::string_view::npos ? -1 : CharOffsetForUtf8Offset(up_to_end.get(), bar);
}

std::pair<std::string_view, std::optional<TextPieces>> SplitHintName(Support& support, std::string_view hint) {
  // The guard saves the split itself, not just the check, when assertions are off. A union must be
  // split first: in "list[int] | None" the part behind the bracket would be lost.
  if (py::gAssertions) py::Assert(support.SplitPossibleVbarUnion(hint).empty());
  // "dict[str, int]" gives "dict" with two terms and "int" gives None for the terms, while
  // "tuple[]" gives an empty list. Callers can thus tell empty brackets from none.
  auto [name, terms] = support.Support::SplitHintNameFromPossibleSubscripts(hint);
  return {name, terms};
}

Term AppendSubTerms(Support& support, Term expr, std::vector<Term> terms, PyObject* ctx) {
  return Lenient<&Support::AppendSubTermsToExpr>(support, expr, terms, py::As<CInferContext*>(ctx));
}

void Init(Support& support, py::Object engine, PyObject* ana_mgr) {
  py::Attr<"_fLocCache">(engine);  // what has none is no engine, None included
  support.Init(py::As<CDeduceCore&>(engine), ana_mgr);
}

// The names in braces are Python's parameters, in the order of the C++ ones behind the support
// object, so a change of one order needs the same change in the other.
void RegisterSupport(py::Module& m) {
  using Text = std::string_view;
  py::Class<Support>(m, "CTypingGenericSupport")
      .Extends<CDestroyable>()
      .Open()
      .Init<Init>({{"engine"}, {"ana_mgr"}})
      .Method<&Support::_destroy_impl>("_destroy_impl")
      .ReadOnly<&Support::_fLocCache>("_fLocCache")
      .ReadOnly<&Support::_fEngine>("_fEngine")
      .ReadOnly<&Support::_fAnalysisFactory>("_fAnalysisFactory")
      .ReadOnly<&Support::_fInfoCache>("_fInfoCache")
      .ReadOnly<&Support::_fBuiltinNames>("_fBuiltinNames")
      .ReadOnly<&Support::_fSpecialFormNames>("_fSpecialFormNames")
      .ReadOnly<&Support::_fClassDetailsCache>("_fClassDetailsCache")

      .Method<IsSpecialFormReturnsName>("IsSpecialFormReturnsName", {{"arg0"}, {"arg1", nullptr}})
      .Method<IsSpecialForm>("IsSpecialForm", {{"arg0"}, {"arg1", nullptr}})
      .Method<Lenient<[](Support& s, const Answer& single, bool, PyObject*) {
        // Python's form has two more parameters than the native method. They are accepted and
        // dropped here, and the native side passes false and None for them when it calls an
        // override.
        return s.Support::GetSpecialFormName(single);
      }>>("GetSpecialFormName", {{"single_r"}, {"can_resolve"}, {"ctx"}})
      .Method<GetSpecialFormCanonicalName>("GetSpecialFormCanonicalName", {{"term"}, {"ctx"}})
      .Method<Lenient<&Support::IsSpecialFormHintSingle>>("IsSpecialFormHintSingle", {{"single"}})
      .Method<Lenient<&Support::IsTypingGenericName>>("IsTypingGenericName", {{"cls_single"}})
      .Method<Lenient<&Support::IsTypingPyiDummyVariable>>("IsTypingPyiDummyVariable",
                                                           {{"resolved_name"}, {"compound_ibytes"}, {"ctx"}})
      .Method<Lenient<GetSingleForSpecialFormName>>(
          "GetSingleForSpecialFormName",
          {{"name"}, {"instance"}, {"ctx"}, {"pos_sub_list", nullptr}, {"kw_sub_list", nullptr}})
      .Method<Lenient<&Support::SpecialFormScope>>("SpecialFormScope", {{"sp_form_name"}, {"subscript_terms"}, {"ctx"}})
      .Method<Lenient<&Support::ExpandSpecialForm>>("ExpandSpecialForm", {{"single"}, {"ctx"}})
      .Method<Lenient<ResolveEachSubscript>>(
          "_ResolveEachSubscript", {{"subscripts"}, {"scope"}, {"hint"}, {"ctx"}, {"max_count", PY_SSIZE_T_MAX}})

      .Method<Lenient<ResolveTypingGetItem>>("ResolveTypingGetItem",
                                             {{"base_resolved"}, {"part"}, {"subscript_scope"}, {"ctx"}})
      .Method<Lenient<ResolveGetItemForSpecialForm>>("_ResolveGetItemForSpecialForm",
                                                     {{"special_form_name"}, {"getitem_trailer"}, {"scope"}, {"ctx"}})
      .Method<Lenient<AreAllSubscriptsUnboundTypeVars>>(
          "_AreAllSubscriptsUnboundTypeVars",
          {{"get_item_trailer"}, {"non_typevars"}, {"bound_typevars"}, {"ctx"}, {"scope", nullptr}})
      .Method<Lenient<&Support::IsSpecializedTupleInstanceSingle>>("IsSpecializedTupleInstanceSingle", {{"single"}})
      .Method<Lenient<[](Support& s, const Answer& callee, Text trailer, CScope& scope, CInferContext& ctx) {
        // No value becomes None and an empty answer an empty frozenset, so the two stay distinct.
        return FrozenOrNone(s.Support::GetResolvedForTypingPrimitiveCall(callee, trailer, scope, ctx));
      }>>("GetResolvedForTypingPrimitiveCall", {{"call_info"}, {"trailer"}, {"scope"}, {"ctx"}})
      .Method<Lenient<[](Support& s, Text target, CInferContext& ctx) {
        return FrozenOrNone(s.Support::_TypedAliasClassFromPyi(target, ctx));
      }>>("_TypedAliasClassFromPyi", {{"target_expr"}, {"ctx"}})

      .Method<Lenient<&Support::_IsSingleTypeVar>>("_IsSingleTypeVar", {{"single"}})
      .Method<IsTypeVar>("IsTypeVar", {{"arg"}, {"ctx"}, {"resolved", nullptr}})
      .Method<[](Support& s, Term term, py::FrozenSet resolved, CInferContext*) {
        return s.Support::GetTypeVarInfo(term, Iterated(resolved));
      }>("GetTypeVarInfo", {{"type_var_term"}, {"resolved"}, {"ctx"}})
      .Method<Lenient<[](Support& s, Term term, const Answer& single, CInferContext& ctx) {
        return s.Support::ResolveUnboundTypeVar(term, single, ctx);
      }>>("ResolveUnboundTypeVar", {{"type_var_term"}, {"single"}, {"ctx"}})
      .Method<Lenient<&Support::_GetTypeVarCanstructorGeneratedHintArgs>>("_GetTypeVarCanstructorGeneratedHintArgs",
                                                                          {{"single_r"}})
      .Method<Lenient<&Support::_GetNameFromTypeVarConstructorHint>>("_GetNameFromTypeVarConstructorHint",
                                                                     {{"single_r"}})
      .Method<Lenient<AddTypeVarNames>>("_AddTypeVarNamesFromTypeExpr",
                                        {{"hint"}, {"parent_scope"}, {"ordered_names"}, {"seen_names"}, {"ctx"}})
      .Method<SubstituteBoundTypeVars>("SubstituteBoundTypeVars",
                                       {{"scoped_hint_expr"}, {"typevar_binding_dict"}, {"ctx"}})

      .Method<SplitPossibleVbarUnion>("SplitPossibleVbarUnion",
                                      {{"text"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"strip", true}})
      .Method<FindNextUnionVbar>("_FindNextUnionVbar", {{"text"}, {"start"}, {"end"}})
      .Method<SplitHintName>("SplitHintNameFromPossibleSubscripts", {{"hint"}})
      .Method<Lenient<&Support::_PrefixSingleExpr>>("_PrefixSingleExpr",
                                                    {{"scoped_expr"}, {"to_scope"}, {"ctx"}, {"in_literal", false}})
      .Method<Lenient<&Support::_PrefixSubscripts>>(
          "_PrefixSubscripts", {{"trailer"}, {"to_scope"}, {"ctx"}, {"from_scope", nullptr}, {"in_literal", false}})
      .Method<Lenient<&Support::_PrefixSubExprList>>("_PrefixSubExprList",
                                                     {{"sub_term_list"}, {"to_scope"}, {"ctx"}, {"in_literal", false}})
      .Method<AppendSubTerms>("AppendSubTermsToExpr", {{"scoped_expr"}, {"sub_term_list"}, {"ctx"}})

      .Method<Lenient<&Support::_FindAllClsOrDefSingles>>("_FindAllClsOrDefSingles",
                                                          {{"scope"}, {"kind"}, {"ctx"}, {"abort_on_class", false}})
      .Method<&Support::RemoveRedundantSingles>("RemoveRedundantSingles", {{"resolved"}})

      .Method<Lenient<GetTypeOfResolved>>("GetTypeOfResolved",
                                          {{"val_resolved"}, {"ctx"}, {"typing_type_semantics", true}})
      .Method<Lenient<[](Support& s, const Answer& single, PyObject*) {
        return s.Support::_GetLiteralHintForSingle(single);
      }>>("_GetLiteralHintForSingle", {{"single"}, {"ctx"}})
      .Method<Lenient<&Support::GetMatchingLiterals>>("GetMatchingLiterals", {{"hint_term"}, {"ctx"}})
      .Method<Lenient<&Support::IsSingleResolvedAny>>("IsSingleResolvedAny", {{"single_r"}, {"can_resolve"}, {"ctx"}})
      .Method<Lenient<&Support::IsAny>>("IsAny", {{"term"}, {"ctx"}})
      .Method<Lenient<&Support::IsAnything>>("IsAnything", {{"term"}, {"ctx"}})
      .Method<Lenient<&Support::DoesSingleAllowAnything>>("DoesSingleAllowAnything", {{"single"}})
      .Done();
}

}  // namespace

static void Start(py::Module& m) {
  py::Import("vexabase.destroyable");  // has the base class
  RegisterTypeVarInfo(m);
  RegisterSupport(m);
  ImportInferenceGroup(m);
  m.Import("", {"collections", "sys", "typing"});
  m.Import("pysource.", {"manager"});
  m.Import("vexabase.", {"location", "langaids"});
  m.Last([](py::Module& m) { m.Add("scopenameops", scopenameops); });
}

PY_MODULE(pysource, deducehints, Start)
