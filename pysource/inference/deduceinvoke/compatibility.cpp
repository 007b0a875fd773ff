// Whether a value fits a hint. False also means that it couldn't be shown.
#include <absl/cleanup/cleanup.h>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/records/syntaxlens/node_text.hpp"
#include "pysource/text/guards.hpp"

namespace {

constexpr size_t kMaxSubscriptDepth = 50;
constexpr int kMaxOpenAliases = 5;

template <class T>
T* As(CDeducedTraits& details) {
  return py::NativeOrNull<T>(details.self());
}

bool IsForm(CDeducedTraits& details, std::string_view name) {
  auto* form = As<CSpecialFormDetails>(details);
  return form && form->fSpecialFormName == name;
}

py::Ref<CScope> GenericScope(const CDeducedTraits& details) {
  return details.fDefinedScope.For("Unspecialized").Unspecialized();
}

bool HoldsOnlyStrings(CDeducedTraits& details) {
  auto* literal = As<CSpecialFormDetails>(details);
  if (!literal || !literal->IsLiteral() || literal->fBoolConstantData || !literal->fNonBoolConstantData) return false;
  for (const py::Object& value : literal->fNonBoolConstantData)
    if (!PyUnicode_Check(value.OrNone())) return false;
  return true;
}

// Records keep only the quotes of a string that isn't plain words: '' may be any of those.
bool HoldsEmptiedStringOf(CSpecialFormDetails& literal, CSpecialFormDetails& other) {
  for (const py::Object& emptied : {py::MakeStr(""), py::MakeBytes("")}) {
    if (!literal.fNonBoolConstantData.Contains(emptied)) continue;
    for (const py::Object& value : other.fNonBoolConstantData)
      if (Py_TYPE(value.get()) == Py_TYPE(emptied.get()) &&
          !IsPlainWords(py::Object::Take(PyObject_Repr(value.get())).get()))
        return true;
  }
  return false;
}

// Of a Callable or a class with a ParamSpec. It is no type, and isn't compared.
bool IsParameterList(std::string_view subscript) { return subscript.starts_with('[') || subscript == "..."; }

// A value has its subscripts from the hint that made it: d.values() is a dict_values[_KT, _VT]. There a type variable,
// Self or an alias stands for what it means in that hint's scope.
Answers TypesOfSubscript(CDeduceCore& engine, const Term& subscript, CInferContext& ctx) {
  CTypingGenericSupport& typing = engine.Typing();
  Answers named = typing.ResolveAsType(subscript, ctx);
  auto stands_for_others = [&](const Answer& single) {
    return typing._IsSingleTypeVar(single) || typing.SpecialFormOf(single) == SpecialForm::kSelf ||
           single->kind() == kGenericTypeAliasKind;
  };
  if (std::ranges::none_of(named, stands_for_others)) {
    auto is_none = [](const Answer& single) { return single->IsLiteral("None"); };
    CPlaceStash& places = engine._fLocCache.For("FetchSingleResolveds");
    if (std::ranges::any_of(named, is_none) && places.FetchSingleResolveds()) {
      named.RemoveIf(is_none);
      named.Add(places.fNoneClassSingle);
    }
    return named;
  }
  Answers values = engine.ResolveHint(subscript, ctx);
  engine._ReplaceTypingConstructs(values, {}, ctx);
  return typing.GetTypeOfResolved(values, ctx);
}

}  // namespace

ValueTypes CCallableSupport::TypesOfValue(Answers value, CInferContext& ctx) {
  Engine().OpenHints(value, ctx);
  return {Typing().GetTypeOfResolved(value, ctx)};
}

// What functions and modules are: it tells which hints they can't fit, but no variable is bound to it. Either may be
// called, since a package's name can mean a function in place of the module that is named like it.
ValueTypes CCallableSupport::TypesOfDefinitions(const Answers& resolved, bool is_lambda, CInferContext& ctx) {
  Answers types;
  auto add_class = [&](const String& name) {
    if (py::Ref<CScope> cls = Places().GetTypesClassScope(name, ctx)) types.Add(CreateSingleResolvedForClass(cls));
  };
  if (is_lambda || std::ranges::any_of(resolved, &CSingleResolvedInfo::IsDef))
    add_class(String::Constant<"FunctionType">());
  if (std::ranges::any_of(resolved, &CSingleResolvedInfo::IsModule)) add_class(String::Constant<"ModuleType">());
  if (!types.empty()) types.Add(Typing().GetSingleForSpecialFormName("Callable", /*instance=*/false, ctx));
  return {std::move(types)};
}

bool CCallableSupport::IsCompatible(const Answers& val_resolved, _CHintInfo& hint_info, TypeVarBindings& bindings,
                                    CInferContext& ctx) {
  ValueTypes value = TypesOfValue(val_resolved, ctx);
  return IsTypesOfCompatible(value, hint_info, bindings, ctx);
}

// It is enough that one of the value's types fits. Where variables are to be bound, each has its say.
bool CCallableSupport::IsTypesOfCompatible(ValueTypes& value, _CHintInfo& hint_info, TypeVarBindings& bindings,
                                           CInferContext& ctx) {
  if (HintInfo opened = Resolved(hint_info, ctx).opened) {
    // An alias may hold itself, and so may the value. Nothing has spoken against what lies deeper.
    OneDeeper nested(open_aliases_);
    return open_aliases_ > kMaxOpenAliases || IsTypesOfCompatible(value, *opened, bindings, ctx);
  }
  if (BindMemberOfUnion(value, hint_info, bindings, ctx)) return true;
  if (hint_info.type_var_info) {
    Term binding = _FindCompatibleTypeVarBinding(value, hint_info, bindings, ctx);
    if (binding) bindings[hint_info.term.For("name").name] = binding;
    return bool(binding);
  }
  if (!value.details) value.details = Store().GetDetailsSet(value.types, ctx);
  if (ctx.OutOfTime() || value.details->empty()) return false;
  DetailsSet wanted = hint_info.GetDetailsSet(Store(), ctx);
  if (value.details->size() == 1 || TypeVarsOf(hint_info, ctx).empty())
    return std::ranges::any_of(*value.details,
                               [&](const Details& type) { return _IsDetailsCompatible(*type, wanted, bindings, ctx); });

  std::vector<TypeVarBindings> by_type;
  for (const Details& type : *value.details) {
    TypeVarBindings own = bindings;
    if (_IsDetailsCompatible(*type, wanted, own, ctx)) by_type.push_back(std::move(own));
  }
  JoinBindings(by_type, bindings, ctx);
  return !by_type.empty();
}

// A variable stands for all that the types of a value have bound it to, each beside what earlier arguments did.
void CCallableSupport::JoinBindings(std::span<const TypeVarBindings> by_type, TypeVarBindings& bindings,
                                    CInferContext& ctx) {
  OrderedMap<String, OrderedSet<Term>> all;
  for (const TypeVarBindings& own : by_type)
    for (auto [name, term] : own)
      if (term) all[name].Add(term);
  for (auto [name, terms] : all) {
    Answers types;
    if (terms.size() > 1)
      for (const Term& term : terms) types.Add(TypesOfSubscript(Engine(), term, ctx));
    bindings[name] = types.empty() ? terms.front() : UnionOfClasses(types, *terms.front()->scope, ctx);
  }
}

bool CCallableSupport::_IsDetailsCompatible(CDeducedTraits& value, const DetailsSet& wanted, TypeVarBindings& bindings,
                                            CInferContext& ctx) {
  if (_IsLeafDetailsCompatible(value, wanted, bindings, ctx)) return true;
  if (auto* form = As<CSpecialFormDetails>(value)) {
    if (form->fSpecialFormName == "Never") return true;
    if (form->IsLiteral())
      for (const Details& cls : form->fTypeOfDetailsList)
        if (cls && cls.native() != form && _IsDetailsCompatible(*cls, wanted, bindings, ctx)) return true;
  }
  auto* cls = As<CClassDetails>(value);
  if (!cls) return false;
  for (const Details& base : cls->fAllBaseDetailsList)
    if (base && _IsLeafDetailsCompatible(*base, wanted, bindings, ctx)) return true;
  return !ctx.OutOfTime() && _IsStructurallyCompatible(*cls, wanted, ctx);
}

// A side without subscripts fits any.
bool CCallableSupport::_IsLeafDetailsCompatible(CDeducedTraits& value, const DetailsSet& wanted,
                                                TypeVarBindings& bindings, CInferContext& ctx) {
  py::Ref<CScope> generic = GenericScope(value);
  for (const Details& hint : wanted) {
    auto* form = As<CSpecialFormDetails>(*hint);
    if (form && _IsLeafDetailsCompatibleWithSpecialForm(value, *form) == true) return true;
    if (GenericScope(*hint) != generic) continue;
    if (!hint->fSubscripts || !value.fSubscripts || _AreNonNoneSubscriptsCompatible(value, *hint, bindings, ctx))
      return true;
  }
  return false;
}

std::optional<bool> CCallableSupport::_IsLeafDetailsCompatibleWithSpecialForm(CDeducedTraits& value,
                                                                              CSpecialFormDetails& form) {
  if (form.fSpecialFormName == "Any") return true;
  if (form.IsLiteral()) {
    if (form.ContainsLiteralValueFromTypeOfValue(Details(&value))) return true;
    auto* literal = As<CSpecialFormDetails>(value);
    return literal && (HoldsEmptiedStringOf(*literal, form) || HoldsEmptiedStringOf(form, *literal));
  }
  if (form.fSpecialFormName == "LiteralString" && HoldsOnlyStrings(value)) return true;
  return std::nullopt;
}

// A class that names the protocol among its bases was judged by them.
bool CCallableSupport::_IsStructurallyCompatible(CClassDetails& value, const DetailsSet& wanted, CInferContext& ctx) {
  if (As<CSpecialFormDetails>(value)) return false;
  for (const Details& hint : wanted) {
    auto* protocol = As<CClassDetails>(*hint);
    if (!protocol || !protocol->fIsProtocol || As<CSpecialFormDetails>(*hint)) continue;
    if (value.FindMatchingClassDetails(GenericScope(*hint), /*no_subscript_match=*/true)) continue;
    MemberNames names = protocol->GetProtocolDeclaredNames(ctx);
    if (!names.empty() && value.ProvidesMemberNames(names, ctx) == true) return true;
  }
  return false;
}

// What Python takes for a hint that names another class: a class for `type`, whatever can be called for Callable (what
// it takes and gives isn't compared), an int for a float.
bool CCallableSupport::MayStandFor(CDeducedTraits& value, CDeducedTraits& hint, CInferContext& ctx) {
  auto is_builtin = [&](CDeducedTraits& details, std::string_view name) {
    return Places().IsBuiltinScope(details.fDefinedScope.For("loc"), name);
  };
  if (IsForm(hint, "Callable")) {
    if (IsForm(value, "Type") || IsForm(value, "Callable")) return true;
    auto* cls = As<CClassDetails>(value);
    return cls && cls->GetAllMemberNames(ctx).Contains(String::Constant<"__call__">());
  }
  if (is_builtin(hint, "type")) return IsForm(value, "Type");
  if (!is_builtin(hint, "float") && !is_builtin(hint, "complex")) return false;
  DetailsSet numbers;
  for (std::string_view name : {"int|0|", "float|0|"})
    if (Details cls = Store().GetDetails(Places().GetBuiltinScope()->ChildScope(name), ctx)) numbers.Add(cls);
  TypeVarBindings unused;
  return _IsDetailsCompatible(value, numbers, unused, ctx);
}

// ---- subscripts

bool CCallableSupport::_AreNonNoneSubscriptsCompatible(CDeducedTraits& value, CDeducedTraits& to_match_with,
                                                       TypeVarBindings& bindings, CInferContext& ctx) {
  if (!value.fSubscripts || !to_match_with.fSubscripts)
    py::Raise(PyExc_ValueError,
              "Both subcripts must be non-None: val_details.fSubscripts=%R, to_match_with.fSubscripts=%R",
              value.fSubscripts.OrNone(), to_match_with.fSubscripts.OrNone());
  if (value.fSubscripts == to_match_with.fSubscripts) return true;

  // A str is a Sequence[str], so with a recursive alias the same question comes up again. Nothing has spoken against
  // it.
  py::Ref<CScope> given(&value.fDefinedScope.For("LeafSubTermList"));
  py::Ref<CScope> wanted(&to_match_with.fDefinedScope.For("LeafSubTermList"));
  std::pair question(given.native(), wanted.native());
  if (std::ranges::count(being_compared_, question)) return true;
  if (being_compared_.size() == kMaxSubscriptDepth) return false;
  being_compared_.push_back(question);
  absl::Cleanup answered = [&] { being_compared_.pop_back(); };

  bool of_tuples = Places().IsBuiltinScope(*wanted, "tuple");
  return AreTermsCompatible(given->LeafSubTermList(), wanted->LeafSubTermList(), of_tuples, bindings, ctx);
}

bool CCallableSupport::HoldsAny(const Answers& types) {
  return std::ranges::any_of(types, [&](const Answer& t) { return Typing().SpecialFormOf(t) == SpecialForm::kAny; });
}

// Position by position, without regard to variance, and as far as both go: what has a default may be left out. The X of
// tuple[X, ...] stands at every position of the other side. What is bound on the way counts only when all fit.
bool CCallableSupport::AreTermsCompatible(std::span<const Term> value_terms, std::span<const Term> hint_terms,
                                          bool of_tuples, TypeVarBindings& bindings, CInferContext& ctx) {
  bool value_repeats = of_tuples && _IsArbitraryLengthTupleSubTermList(value_terms);
  bool hint_repeats = of_tuples && _IsArbitraryLengthTupleSubTermList(hint_terms);
  if (of_tuples && !value_repeats && !hint_repeats && value_terms.size() != hint_terms.size()) return false;
  size_t count = std::min(value_repeats ? hint_terms.size() : value_terms.size(),
                          hint_repeats ? value_terms.size() : hint_terms.size());
  if (value_repeats && hint_repeats) count = 1;

  TypeVarBindings working = bindings;
  std::optional<ValueTypes> types;
  HintInfo hint;
  for (size_t i = 0; i < count; ++i) {
    const Term& value_term = value_terms[value_repeats ? 0 : i];
    const Term& hint_term = hint_terms[hint_repeats ? 0 : i];
    if (value_term == hint_term || IsParameterList(value_term->name) || IsParameterList(hint_term->name)) continue;
    if (!hint || !hint_repeats) hint = py::New<_CHintInfo>(hint_term);
    if (!types || !value_repeats) types = ValueTypes{TypesOfSubscript(Engine(), value_term, ctx)};
    if (!IsTypesOfCompatible(*types, *hint, working, ctx) && !HoldsAny(types->types)) return false;
  }
  bindings = std::move(working);
  return true;
}

bool CCallableSupport::_IsArbitraryLengthTuple(CDeducedTraits& details) {
  return Places().IsBuiltinScope(details.fDefinedScope.For("loc"), "tuple") && details.fSubscripts.ends_with("...]");
}

bool CCallableSupport::_IsArbitraryLengthTupleSubTermList(std::span<const Term> sub_term_list) {
  return sub_term_list.size() == 2 && sub_term_list[1]->name == "...";
}
