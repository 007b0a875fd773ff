// The details records as Python sees them.
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducedtraits/faces.hpp"

// ---- what a Python subclass may override

template <class T>
struct _CSingleFileTypeVarInfo::FromPython : py::Instance::FromPython<T> {
  // The parameter types must agree with those of the virtual's declaration. A differing list would
  // name another function instead of overriding that one. Default arguments aren't repeated, as
  // they play no part in the match.
  PY_OVERRIDES(TypeVarSubstitutions, GetTypeVarSubstitionDict, (const String& text, bool leaf), (text, leaf))
  PY_OVERRIDES(TypeVarSubstitutions, _BuildTypeVarSubstitionDict, (const String& text, bool leaf), (text, leaf))
  PY_OVERRIDES(py::ListOf<String>, GetOrderedTypeVars, (), ())
  PY_OVERRIDES(bool, UsesTypeVar, (const String& name, bool leaf), (name, leaf))
  PY_OVERRIDES(FileTypeVars, Specialize, (const String& text), (text))
};

// The layer is a template over the class it wraps, so layers can be stacked. For
// CSpecialFormDetails, its own layer sits on that of CClassDetails, which sits on this one, all
// three with the same T. A virtual listed here thus needs no second entry in the layers of derived
// classes.
template <class T>
struct CDeducedTraits::FromPython : py::Instance::FromPython<T> {
  PY_OVERRIDES(void, _AddSingleFileDetails, (const FileTypeVars& type_vars), (type_vars))
  PY_OVERRIDES(void, _Finalize, (), ())
  PY_OVERRIDES(bool, _NameMatches, (const Location& loc, const ScopeName& name, bool bare), (loc, name, bare))
  PY_OVERRIDES(FileTypeVars, _GetSingleFileDetails, (const Location& loc), (loc))
  PY_OVERRIDES(TypeVarSubstitutions, GetTypeVarSubstitionDict, (const Location& loc, const String& text, bool leaf),
               (loc, text, leaf))
  PY_OVERRIDES(py::ListOf<String>, GetOrderedTypeVars, (const Location& loc), (loc))
  PY_OVERRIDES(bool, UsesTypeVar, (const String& name, const Location& loc, bool leaf), (name, loc, leaf))
  PY_OVERRIDES(Answer, SpecializeSingle, (const Answer& single), (single))
  PY_OVERRIDES_WITH(Answer, Specialize, (const String& text, CInferContext& ctx), (text, ctx), (text, &ctx))
  PY_OVERRIDES(Answer, _SpecializeWithGivenSubscripts, (const Answer& single, const String& text), (single, text))
  PY_OVERRIDES(ScopeName, _SpecializeScopeName,
               (const Location& loc, const ScopeName& name, const String& text, const ScopeName& fallback),
               (loc, name, text, fallback))
  ScopeName SpecializeWithoutBases(const Location& loc, const ScopeName& name, const String& text) override {
    // SpecializeWithoutBases isn't registered for Python, yet a record used as a base is asked
    // through it. A Python override of _SpecializeScopeName must be heard there too, so it is
    // looked up by that name.
    bool is_overridden = bool(py::FindOverride(this->self(), py::Name<"_SpecializeScopeName">(), py::type<T>));
    // The empty fallback makes a name without a match come back empty, which tells the caller to
    // try the next base. Without an override, the call goes straight to the version in T and can't
    // return to this method.
    return is_overridden ? _SpecializeScopeName(loc, name, text, {}) : T::SpecializeWithoutBases(loc, name, text);
  }
};

// Both overloads of FindMatchingClassDetails share one name, so a Python method of that name has
// to cope with two arguments as well as three.
template <class T>
struct CClassDetails::FromPython : CDeducedTraits::FromPython<T> {
  using Class = py::Ref<CClassDetails>;
  PY_OVERRIDES(void, _SetGenericFlags, (bool generic, bool subscriptable), (generic, subscriptable))
  PY_OVERRIDES(void, _SetImmediateBaseClassList, (const py::ListOf<BasePair>& bases), (bases))
  PY_OVERRIDES(void, _SetAllBaseDetailsList, (const py::ListOf<Details>& bases), (bases))
  PY_OVERRIDES(Class, FindMatchingClassDetails, (const py::Ref<CScope>& spec, bool bare), (spec, bare))
  PY_OVERRIDES(Class, FindMatchingClassDetails, (const Scopes& spec, bool bare, bool expand), (spec, bare, expand))
  PY_OVERRIDES_WITH(MemberNames, GetProtocolDeclaredNames, (CInferContext & ctx), (ctx), (&ctx))
  PY_OVERRIDES_WITH(std::optional<bool>, ProvidesMemberNames, (const MemberNames& names, CInferContext& ctx),
                    (names, ctx), (names, &ctx))
  PY_OVERRIDES_WITH(MemberNames, GetAllMemberNames, (CInferContext & ctx), (ctx), (&ctx))
};

// IsLiteral is missing because it isn't virtual: fSpecialFormName alone decides it, whatever a
// Python subclass defines.
template <class T>
struct CSpecialFormDetails::FromPython : CClassDetails::FromPython<T> {
  PY_OVERRIDES(void, _SetConstantDataAndTypes, (const LiteralValues& values, const py::ListOf<Details>& types),
               (values, types))
  PY_OVERRIDES(bool, ContainsLiteralValue, (const py::Object& value), (value))
  PY_OVERRIDES(bool, ContainsLiteralValueFromTypeOfValue, (const Details& type), (type))
  PY_OVERRIDES(LiteralValues, GetAllConstantData, (), ())
};

// _AddSingleFileDetails is overridden by this class in C++, but it is the same virtual as in
// CDeducedTraits, so the entry in that layer covers it.
template <class T>
struct CDetailsWithSelfVar::FromPython : CDeducedTraits::FromPython<T> {
  PY_OVERRIDES(bool, UsesSelfTypeVar, (), ())
  PY_OVERRIDES(Term, GetSelfTypeVarValue, (bool nondefault_only), (nondefault_only))
  PY_OVERRIDES(Term, GetDefaultSelfTypeVarValue, (), ())
  PY_OVERRIDES(void, _SetMethodFlags, (Py_ssize_t flags), (flags))
};

template <class T>
struct CCallableDetails::FromPython : CDetailsWithSelfVar::FromPython<T> {
  PY_OVERRIDES(py::SetOf<Py_ssize_t>, GetHintedArgIndexes, (), ())
  PY_OVERRIDES(void, _ComputeHintedArgIndexes, (const std::vector<Answer>& singles), (singles))
  PY_OVERRIDES(void, _SetHintedArgIndexes, (const py::SetOf<Py_ssize_t>& hinted), (hinted))
};

template <class T>
struct CDefLineDetails::FromPython : CDetailsWithSelfVar::FromPython<T> {
  // The C++ method takes ctx by reference, while the Python side is handed a pointer, hence the
  // two argument lists. The plain form of the macro has just one and would not do here.
  PY_OVERRIDES_WITH(Facts, GetDefLineBlockFacts, (CInferContext & ctx), (ctx), (&ctx))
};

// This builds on the layer of CDeducedTraits directly, as an alias has no Self. BoundDefinition
// isn't virtual and isn't registered below either, so it remains a matter for C++ callers.
template <class T>
struct CTypeAliasDetails::FromPython : CDeducedTraits::FromPython<T> {
  PY_OVERRIDES_WITH(Facts, GetTypeAliasBlockFacts, (CInferContext & ctx), (ctx), (&ctx))
};

namespace {

// All records but that of an alias are made of the same four.
template <class T>
py::Class<T>& WithInit(py::Class<T>&& type) {
  // T::Init names the Init of the class being registered, so a derived record also sets up its own
  // fields. The names must stand in the order of its parameters. The reference returned is to the
  // caller's temporary, which lives until the end of the full expression: the chain has to run
  // through to Done in that one statement, and keeping the reference for later would leave it
  // dangling.
  return type.Open().template Init<&T::Init>(
      {{"defined_scope"}, {"primary_single"}, {"parent_details"}, {"details_store"}});
}

void RegisterTypeVars(py::Module& m) {
  using Info = _CSingleFileTypeVarInfo;
  // A pointer to a method carries no default arguments, so the defaults are written out again here
  // and have to be kept in step with the declarations by hand. The subscripts of the constructor
  // may be left out, as in C++, but those of GetTypeVarSubstitionDict must be passed.
  py::Class<Info>(m, "_CSingleFileTypeVarInfo")
      .Open()
      .Init<&Info::Init>(
          {{"loc"}, {"ordered_type_vars"}, {"has_decl_type_params"}, {"parent_details"}, {"subscripts", nullptr}})
      .Method<&Info::GetTypeVarSubstitionDict>("GetTypeVarSubstitionDict", {{"subscripts"}, {"leaf_only", false}})
      .Method<&Info::_BuildTypeVarSubstitionDict>("_BuildTypeVarSubstitionDict", {{"subscripts"}, {"leaf_only"}})
      .Method<&Info::GetOrderedTypeVars>("GetOrderedTypeVars")
      .Method<&Info::UsesTypeVar>("UsesTypeVar", {{"name"}, {"leaf_only", false}})
      .Method<&Info::Specialize>("Specialize", {{"subscripts"}})
      .ReadOnly<&Info::fLoc>("fLoc")
      .ReadOnly<&Info::fSubscripts>("fSubscripts")
      .ReadOnly<&Info::fOrderedTypeVars>("fOrderedTypeVars")
      .ReadOnly<&Info::fHasDeclTypeParams>("fHasDeclTypeParams")
      .ReadOnly<&Info::fParentDetails>("fParentDetails")
      .ReadOnly<&Info::fCachedTypeVarSubstitutionDict>("fCachedTypeVarSubstitutionDict")
      .Done();
}

py::Object Describe(CDeducedTraits& details) {
  // The type is that of the object itself, so a Python subclass shows its own name. PyType_GetName
  // returns a new reference, which Take makes this handle own.
  py::Object type_name = py::Object::Take(PyType_GetName(Py_TYPE(details.self())));
  // The fields are read directly, as DefinedScope() would raise for a record that was never given
  // a scope, and printing one should still work. %R and %S need a real object, so absent fields
  // are shown as None. The record of a generic Box ends in subscripts=None, that of Box[int] in
  // subscripts=[int].
  return py::Format("%U(%R, subscripts=%S)", type_name.get(), details.fDefinedScope.OrNone(),
                    details.fSubscripts.OrNone());
}

void RegisterBase(py::Module& m) {
  using Base = CDeducedTraits;
  // The fields are read-only, so Python changes a record through its methods. Two things differ
  // from the C++ declarations: GetTypeVarSubstitionDict has no default for the subscripts, and the
  // last argument of _SpecializeScopeName goes by the keyword default where C++ says fallback.
  WithInit(py::Class<Base>(m, "CDeducedTraits"))
      .Repr<&Describe>()
      .Method<&Base::_AddSingleFileDetails>("_AddSingleFileDetails", {{"single_file_details"}})
      .Method<&Base::_Finalize>("_Finalize")
      .Method<&Base::_NameMatches>("_NameMatches", {{"loc"}, {"cls_name"}, {"no_subscript_match"}})
      .Method<&Base::_GetSingleFileDetails>("_GetSingleFileDetails", {{"loc"}})
      .Method<&Base::GetTypeVarSubstitionDict>("GetTypeVarSubstitionDict",
                                               {{"loc"}, {"subscripts"}, {"leaf_only", false}})
      .Method<&Base::GetOrderedTypeVars>("GetOrderedTypeVars", {{"loc"}})
      .Method<&Base::UsesTypeVar>("UsesTypeVar", {{"name"}, {"loc"}, {"leaf_only", false}})
      .Method<Lenient<&Base::SpecializeSingle>>("SpecializeSingle", {{"single"}})
      .Method<Lenient<&Base::Specialize>>("Specialize", {{"subscripts"}, {"ctx"}})
      .Method<Lenient<&Base::_SpecializeWithGivenSubscripts>>("_SpecializeWithGivenSubscripts",
                                                              {{"single"}, {"subscripts"}})
      .Method<&Base::_SpecializeScopeName>("_SpecializeScopeName",
                                           {{"loc"}, {"scope_name"}, {"subscripts", nullptr}, {"default", nullptr}})
      .ReadOnly<&Base::fDefinedScope>("fDefinedScope")
      .ReadOnly<&Base::fSubscripts>("fSubscripts")
      .ReadOnly<&Base::fPrimarySingle>("fPrimarySingle")
      .ReadOnly<&Base::fParentDetails>("fParentDetails")
      .ReadOnly<&Base::fFinalized>("fFinalized")
      .ReadOnly<&Base::_fSingleFileDetailsDict>("_fSingleFileDetailsDict")
      .ReadOnly<&Base::_fDetailsStore>("_fDetailsStore")
      .Done();
}

// ---- classes

py::Ref<CClassDetails> FindMatching(CClassDetails& cls, PyObject* spec, bool no_subscript_match, bool expand) {
  // Python has one method for the two C++ overloads, and the type of spec picks between them. Only
  // a plain set is taken as several scopes; anything else is converted as a single one. The flag
  // expand plays no part for a single scope, since that overload always adds the primary location.
  if (!PySet_CheckExact(spec))
    return cls.CClassDetails::FindMatchingClassDetails(py::As<py::Ref<CScope>>(spec), no_subscript_match);
  Scopes scopes;
  // Without expand, items that aren't scopes are passed over, as they could match nothing: a set
  // of one scope and None leaves one scope. With expand each item is converted, because the search
  // needs its location.
  for (const py::Object& item : py::Each(spec))
    if (expand || py::NativeOrNull<CScope>(item.get())) scopes.Add(py::As<py::Ref<CScope>>(item));
  // The class name in front is essential. The object may belong to a Python subclass whose
  // override has just called the inherited method, and a virtual call would enter that override
  // again, without end. The other small functions for these registrations name the class for the
  // same reason.
  return cls.CClassDetails::FindMatchingClassDetails(scopes, no_subscript_match, expand);
}

std::optional<bool> Provides(CClassDetails& cls, py::FrozenSet names, CInferContext& ctx) {
  return cls.CClassDetails::ProvidesMemberNames(py::As<MemberNames>(names.get()), ctx);
}

void SetValues(CSpecialFormDetails& form, py::List values, py::ListOf<Details> types) {
  // The method wants a vector, so the items are gathered from the Python list first. The types
  // stay a Python list, since the record keeps them in that form.
  form.CSpecialFormDetails::_SetConstantDataAndTypes(ItemsOf<py::Object>(values), types);
}

void RegisterClasses(py::Module& m) {
  using Class = CClassDetails;
  // The flags have no setters of their own: they change through _SetGenericFlags and
  // _SetImmediateBaseClassList. The fields derives_from_enum and derives_from_named_tuple aren't
  // registered, so Python code can't read them from here. The default of primary_expand_spec
  // repeats the one in C++.
  WithInit(py::Class<Class>(m, "CClassDetails"))
      .Extends<CDeducedTraits>()
      .Method<&Class::_SetGenericFlags>("_SetGenericFlags", {{"is_typing_generic_name"}, {"is_subscriptable"}})
      .Method<&Class::_SetImmediateBaseClassList>("_SetImmediateBaseClassList", {{"immediate_base_list"}})
      .Method<&Class::_SetAllBaseDetailsList>("_SetAllBaseDetailsList", {{"all_base_details_list"}})
      .Method<&FindMatching>("FindMatchingClassDetails",
                             {{"spec"}, {"no_subscript_match"}, {"primary_expand_spec", true}})
      .Method<Lenient<&Class::GetProtocolDeclaredNames>>("GetProtocolDeclaredNames", {{"ctx"}})
      .Method<Lenient<&Provides>>("ProvidesMemberNames", {{"names"}, {"ctx"}})
      .Method<Lenient<&Class::GetAllMemberNames>>("GetAllMemberNames", {{"ctx"}})
      .ReadOnly<&Class::fIsTypingGenericName>("fIsTypingGenericName")
      .ReadOnly<&Class::fIsSubscriptable>("fIsSubscriptable")
      .ReadOnly<&Class::fIsProtocol>("fIsProtocol")
      .ReadOnly<&Class::fIsTypedDict>("fIsTypedDict")
      .ReadOnly<&Class::fImmediateBaseList>("fImmediateBaseList")
      .ReadOnly<&Class::fAllBaseDetailsList>("fAllBaseDetailsList")
      .ReadOnly<&Class::fAllBasesResolved>("fAllBasesResolved")
      .Done();

  using Form = CSpecialFormDetails;
  // The field fSubscriptDetailList has nothing behind it in the record and reads as null for each
  // form. The ordered values are private and reach Python through GetAllConstantData, which builds
  // a new result per call.
  WithInit(py::Class<Form>(m, "CSpecialFormDetails"))
      .Extends<CClassDetails>()
      .Method<&SetValues>("_SetConstantDataAndTypes", {{"value_list"}, {"typeof_details_list"}})
      .Method<&Form::ContainsLiteralValue>("ContainsLiteralValue", {{"value"}})
      .Method<&Form::ContainsLiteralValueFromTypeOfValue>("ContainsLiteralValueFromTypeOfValue", {{"typeof_value"}})
      .Method<&Form::GetAllConstantData>("GetAllConstantData")
      .ReadOnly<&Form::fSpecialFormName>("fSpecialFormName")
      .ReadOnly<&Form::fBoolConstantData>("fBoolConstantData")
      .ReadOnly<&Form::fNonBoolConstantData>("fNonBoolConstantData")
      .ReadOnly<&Form::fTypeOfDetailsList>("fTypeOfDetailsList")
      .Computed<[](Form&) { return nullptr; }>("fSubscriptDetailList")
      .Done({{"__doc__", String(" Details for typing special form classes ")}});
}

// ---- defs and the pseudo scopes

void ComputeHinted(CCallableDetails& def, py::List all_singles) {
  def.CCallableDetails::_ComputeHintedArgIndexes(ItemsOf<Answer>(all_singles));
}

void SetHinted(CCallableDetails& def, py::FrozenSet hinted) {
  // The given set replaces the one in the record as a whole; nothing is merged with indexes that
  // were there before.
  def.CCallableDetails::_SetHintedArgIndexes(py::As<py::SetOf<Py_ssize_t>>(hinted.get()));
}

void RegisterDefs(py::Module& m) {
  using WithSelf = CDetailsWithSelfVar;
  // _AddSingleFileDetails is registered again because this class has its own version, while the
  // entry on CDeducedTraits names that of the base. UsesSelfTypeVar and fUsesSelfTypeVar are both
  // offered, but just the method can be overridden by a Python subclass.
  WithInit(py::Class<WithSelf>(m, "CDetailsWithSelfVar"))
      .Extends<CDeducedTraits>()
      .Method<&WithSelf::_AddSingleFileDetails>("_AddSingleFileDetails", {{"single_file_details"}})
      .Method<&WithSelf::UsesSelfTypeVar>("UsesSelfTypeVar")
      .Method<&WithSelf::GetSelfTypeVarValue>("GetSelfTypeVarValue", {{"nondefault_only", false}})
      .Method<&WithSelf::GetDefaultSelfTypeVarValue>("GetDefaultSelfTypeVarValue")
      .Method<&WithSelf::_SetMethodFlags>("_SetMethodFlags", {{"flags"}})
      .ReadOnly<&WithSelf::fUsesSelfTypeVar>("fUsesSelfTypeVar")
      .ReadOnly<&WithSelf::fMethodFlags>("fMethodFlags")
      .Done({{"__doc__", String(" Base class for handling self type var related functionality ")}});

  WithInit(py::Class<CCallableDetails>(m, "CCallableDetails"))
      .Extends<CDetailsWithSelfVar>()
      .Method<&CCallableDetails::GetHintedArgIndexes>("GetHintedArgIndexes")
      .Method<&ComputeHinted>("_ComputeHintedArgIndexes", {{"all_singles"}})
      .Method<&SetHinted>("_SetHintedArgIndexes", {{"hinted"}})
      .ReadOnly<&CCallableDetails::fHintedArgIndexes>("fHintedArgIndexes")
      .Done();
}

void RegisterPseudoScopes(py::Module& m) {
  using Alias = CTypeAliasDetails;
  // An alias is made from six arguments, so WithInit doesn't fit. Note that the third is called
  // single here, not primary_single, which matters to callers that pass it by keyword.
  py::Class<Alias>(m, "CTypeAliasDetails")
      .Extends<CDeducedTraits>()
      .Open()
      .Init<&Alias::Init>({{"scoped_name_defined"},
                           {"defined_scope"},
                           {"single"},
                           {"parent_details"},
                           {"definition"},
                           {"details_store"}})
      .Method<[](Alias& alias, PyObject* ctx) {
        return Lenient<&Alias::GetTypeAliasBlockFacts>(alias, py::As<CInferContext*>(ctx));
      }>("GetTypeAliasBlockFacts", {{"ctx"}})
      .ReadOnly<&Alias::fScopedNameDefined>("fScopedNameDefined")
      .ReadOnly<&Alias::fDefinition>("fDefinition")
      .ReadOnly<&Alias::_fTypeAliasBlockFacts>("_fTypeAliasBlockFacts")
      .Done();

  // Reading _fDefLineBlockFacts gives the field as it stands, which may be absent. Code that needs
  // the facts has to call GetDefLineBlockFacts with a context.
  WithInit(py::Class<CDefLineDetails>(m, "CDefLineDetails"))
      .Extends<CDetailsWithSelfVar>()
      .Method<Lenient<&CDefLineDetails::GetDefLineBlockFacts>>("GetDefLineBlockFacts", {{"ctx"}})
      .ReadOnly<&CDefLineDetails::_fDefLineBlockFacts>("_fDefLineBlockFacts")
      .Done();
}

}  // namespace

void RegisterDetails(py::Module& m) {
  RegisterTypeVars(m);
  // A Python type can't be made before its base, so CDeducedTraits precedes everything that
  // extends it. For the same reason RegisterDefs, which makes CDetailsWithSelfVar, must come
  // before RegisterPseudoScopes, where CDefLineDetails builds on it.
  RegisterBase(m);
  RegisterClasses(m);
  RegisterDefs(m);
  RegisterPseudoScopes(m);
}
