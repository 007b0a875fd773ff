// The store of details as Python sees it: the interface, and every step of the implementation.
#include "pysource/inference/deducedtraits/faces.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"

template <class T>
struct CDetailsStore::FromPython : CDestroyable::FromPython<T> {
#define OVERRIDES(Result, name, Argument) \
  PY_OVERRIDES_WITH(Result, name, (const Argument& arg, CInferContext& ctx), (arg, ctx), (arg, &ctx))
  OVERRIDES(Details, GetDetails, py::Ref<CScope>)
  OVERRIDES(Details, GetDetails, Answer)
  OVERRIDES(Details, GetDetails, Answers)
  OVERRIDES(DetailsSet, GetDetailsSet, Answers)
  OVERRIDES(DetailsSet, GetHintDetailsSet, Answers)
  OVERRIDES(Details, GetDetailsForInstance, py::Ref<CScope>)
  OVERRIDES(Details, GetDetailsForInstance, Answer)
  OVERRIDES(Details, GetDetailsForInstance, Answers)
  OVERRIDES(DetailsSet, GetDetailsSetForInstances, Answers)
#undef OVERRIDES
};

// Records have no order of their own, and one that comes from Python in a set gets that of its scope.
static bool SortsBefore(const Details& a, const Details& b) { return SortsBefore(a->fDefinedScope, b->fDefinedScope); }

namespace {

using Store = _CDetailsStoreImpl;
using Ctx = CInferContext;

// ---- the interface

void Abstract(CDetailsStore&, PyObject*, PyObject*) { py::Raise(PyExc_NotImplementedError); }

template <class Kind>
py::Ref<Kind> DetailsOfKind(PyObject* store, PyObject* arg, PyObject* ctx) {
  return DetailsAs<Kind>(py::CallMethod(store, py::Name<"GetDetails">(), arg, ctx));
}

void RegisterInterface(py::Module& m) {
  const py::Args arg_in_ctx = {{"arg"}, {"ctx"}}, resolved_in_ctx = {{"resolved"}, {"ctx"}};
  // A face knows the name under which it was registered, so each needs a function of its own.
#define ABSTRACT(name, args) \
  Method<[](CDetailsStore& store, PyObject* a, PyObject* b) { Abstract(store, a, b); }>(name, args)
  py::Class<CDetailsStore>(m, "CDetailsStore")
      .Extends<CDestroyable>()
      .Open()
      .ABSTRACT("GetDetails", arg_in_ctx)
      .Method<&DetailsOfKind<CClassDetails>>("GetClassDetails", arg_in_ctx)
      .Method<&DetailsOfKind<CCallableDetails>>("GetCallableDetails", arg_in_ctx)
      .Method<&DetailsOfKind<CTypeAliasDetails>>("GetTypeAliasDetails", arg_in_ctx)
      .Method<&DetailsOfKind<CDefLineDetails>>("GetDefLineDetails", arg_in_ctx)
      .ABSTRACT("GetDetailsSet", resolved_in_ctx)
      .ABSTRACT("GetHintDetailsSet", resolved_in_ctx)
      .ABSTRACT("GetDetailsForInstance", arg_in_ctx)
      .ABSTRACT("GetDetailsSetForInstances", resolved_in_ctx)
      .Pickled<DESTROYABLE_STATE>()
      .Done();
#undef ABSTRACT
}

// ---- what Python may pass

// The answers of anything iterable, without None; those of a set are sorted.
Answers SinglesIn(PyObject* iterable, bool* had_none = nullptr) {
  Answers singles;
  for (const py::Object& item : py::Each(iterable)) {
    if (!item.IsNone()) singles.Add(py::As<Answer>(item));
    else if (had_none) *had_none = true;
  }
  if (PyAnySet_Check(iterable)) singles.Sort();
  return singles;
}

[[noreturn]] void HasNoDetails(PyObject* arg) { py::Raise(PyExc_TypeError, "GetDetails() arg cannot be %R", arg); }

// Hands a scope, an answer or a set of answers to `use`; any other object to `otherwise`.
Details ByTypeOf(PyObject* arg, auto use, auto otherwise) {
  if (auto* scope = py::NativeOrNull<CScope>(arg)) return use(py::Ref<CScope>(scope));
  if (auto* single = py::NativeOrNull<CSingleResolvedInfo>(arg)) return use(Answer(single));
  if (!PyAnySet_Check(arg)) return otherwise(arg), Details();
  bool had_none = false;
  Answers singles = SinglesIn(arg, &had_none);
  py::Assert(!had_none);
  return use(singles);
}

Answers ResolvedIn(PyObject* resolved) {
  if (auto* result = py::NativeOrNull<CResolveResult>(resolved)) return result->resolved;
  bool had_none = false;
  Answers singles = SinglesIn(resolved, &had_none);
  if (had_none) HasNoDetails(Py_None);
  return singles;
}

Details GetDetails(Store& store, PyObject* arg, Ctx& ctx) {
  return ByTypeOf(
      arg, [&](const auto& what) { return store.Store::GetDetails(what, ctx); }, HasNoDetails);
}

Details GetDetailsForInstance(Store& store, PyObject* arg, Ctx& ctx) {
  return ByTypeOf(
      arg, [&](const auto& what) { return store.Store::GetDetailsForInstance(what, ctx); }, [](PyObject*) {});
}

Details GetEnumDetails(Store& store, PyObject* arg, Ctx& ctx) {
  if (!store.HasEnums()) return {};
  auto cls = DetailsOfKind<CClassDetails>(store.self(), arg, ctx.self());
  return cls && store._IsEnumSubClass(*cls) ? cls : nullptr;
}

DetailsSet GetDetailsSet(Store& store, PyObject* resolved, Ctx& ctx) {
  return store.Store::GetDetailsSet(ResolvedIn(resolved), ctx);
}
DetailsSet GetHintDetailsSet(Store& store, PyObject* resolved, Ctx& ctx) {
  return store.Store::GetHintDetailsSet(ResolvedIn(resolved), ctx);
}
DetailsSet GetDetailsSetForInstances(Store& store, PyObject* resolved, Ctx& ctx) {
  return store.Store::GetDetailsSetForInstances(SinglesIn(resolved), ctx);
}

void InitStore(Store& store, PyObject* engine, PyObject* typing_support) {
  auto core = py::As<py::Ref<CDeduceCore>>(engine);
  store.Init(core, py::As<py::Ref<CTypingGenericSupport>>(typing_support));
}

}  // namespace

struct DetailsStoreFaces {
  using Names = std::pair<std::vector<String>, std::vector<String>>;
  using Scope = py::Ref<CScope>;

  // ---- finding and making records

  static Details ForSingle(Store& store, const Answer& single, Ctx& ctx) {
    return store.Store::GetDetails(single, ctx);
  }
  static Details ForScope(Store& store, CScope& scope, Ctx& ctx, char kind_hint) {
    return store._GetDetailsForScope(Scope(&scope), ctx, kind_hint);
  }
  static Details CreateForScope(Store& store, CScope& scope, Ctx& ctx, char kind_hint) {
    return store._CreateDetailsForScope(Scope(&scope), ctx, kind_hint);
  }
  template <auto Create>
  static Details CreateFrom(Store& store, CScope& scope, py::List all_singles, Ctx& ctx) {
    return (store.*Create)(Scope(&scope), ItemsOf<Answer>(all_singles), ctx);
  }
  template <auto Step>
  static auto OfScope(Store& store, CScope& scope, Ctx& ctx) {
    return (store.*Step)(Scope(&scope), ctx);
  }
  static std::pair<int, Answer> PreferPyi(Store& store, const Answer& single) {
    return {!store.Places().IsPyiLocation(single->loc()), single};
  }
  static void InitializeClass(Store& store, CClassDetails& details, CScope& scope, py::List all_singles, Ctx& ctx) {
    store._InitializeClassDetails(details, Scope(&scope), ItemsOf<Answer>(all_singles), ctx);
  }
  static void InitializeForm(Store& store, CSpecialFormDetails& details, Ctx& ctx) {
    store._InitializeLiteralDetails(details, ctx);  // no other form needs anything before its bases
  }
  static Py_ssize_t MethodFlags(Store& store, py::List all_singles, Ctx& ctx) {
    return store._FindMethodFlags(ItemsOf<Answer>(all_singles), ctx);
  }

  // ---- type variables

  static Names ClassTypeVars(Store& store, const Answer& single, Ctx& ctx) {
    auto found = store._FindClassOrderedTypeVars(single, ctx);
    return {found.all, found.declared};
  }
  static Names DefTypeVars(Store& store, const Answer& single, Details parent_details, Ctx& ctx) {
    auto found = store._FindDefOrderedTypeVars(single, parent_details, ctx);
    return {found.all, found.declared};
  }
  static std::vector<String> ParamNames(Store&, DeclTypeParams unpacked) {
    return Store::_FindTypeParamsNames(unpacked);
  }

  // ---- bases

  static Store::BaseList ImmediateBases(Store& store, CClassDetails& details, py::List all_singles, Ctx* ctx) {
    if (!ctx) py::NoneHasNo("SubContext");
    return store._FindImmediateBaseList(details, ItemsOf<Answer>(all_singles), *ctx);
  }
  static std::vector<Details> AllBases(Store& store, CClassDetails& details, PyObject*, Ctx& ctx) {
    return store._FindAllBasesFromDetails(details, ctx);
  }
  static size_t LongestSubscripts(Store&, py::List all_singles) {
    return Store::_GetLongestSubscripts(ItemsOf<Answer>(all_singles));
  }
  static py::Object FullestGeneric(Store&, py::List generics, py::List) {
    auto given = ItemsOf<py::Object>(generics);
    return given.size() == 1 ? given.front() : Store::_FindGenericWithAllSubscripts(ItemsOf<Details>(generics));
  }
  static Details CommonBase(Store& store, py::List details_list, Ctx& ctx) {
    return store._GetCommonBaseDetails(ItemsOf<Details>(details_list), ctx);
  }
  static bool IsEnum(Store& store, CClassDetails& details) { return store._IsEnumSubClass(details); }

  static void AddLookup(py::Class<Store>& type) {
    const py::Args arg_in_ctx = {{"arg"}, {"ctx"}}, resolved_in_ctx = {{"resolved"}, {"ctx"}};
    const py::Args hinted_scope = {{"scope"}, {"ctx"}, {"kind_hint", 0}};
    type.Method<Lenient<&GetDetails>>("GetDetails", arg_in_ctx)
        .Method<Lenient<&GetDetailsSet>>("GetDetailsSet", resolved_in_ctx)
        .Method<Lenient<&GetHintDetailsSet>>("GetHintDetailsSet", resolved_in_ctx)
        .Method<Lenient<&GetDetailsForInstance>>("GetDetailsForInstance", arg_in_ctx)
        .Method<Lenient<&GetDetailsSetForInstances>>("GetDetailsSetForInstances", resolved_in_ctx)
        .Method<Lenient<&GetEnumDetails>>("GetClassDetailsIfEnumSubClass", arg_in_ctx)
        .Method<Lenient<&ForSingle>>("_GetDetailsForSingle", {{"single"}, {"ctx"}})
        .Method<Lenient<&ForScope>>("_GetDetailsForScope", hinted_scope)
        .Method<Lenient<&CreateForScope>>("_CreateDetailsForScope", hinted_scope)
        .Method<Lenient<&PreferPyi>>("_PreferPyiKeyFunc", {{"single"}});
  }

  static void AddCreation(py::Class<Store>& type) {
    const py::Args definitions = {{"scope"}, {"all_singles"}, {"ctx"}}, name_in_ctx = {{"scoped_name"}, {"ctx"}};
    const py::Args single_in_parent = {{"single"}, {"parent_details"}, {"ctx"}};
    type.Method<Lenient<&CreateFrom<&Store::_CreateClassDetails>>>("_CreateClassDetails", definitions)
        .Method<Lenient<&CreateFrom<&Store::_CreateCallableDetails>>>("_CreateCallableDetails", definitions)
        .Method<Lenient<&OfScope<&Store::_CreateDefLineDetails>>>("_CreateDefLineDetails", {{"scope"}, {"ctx"}})
        .Method<Lenient<&InitializeClass>>("_InitializeClassDetails",
                                           {{"details"}, {"scope"}, {"all_singles"}, {"ctx"}})
        .Method<Lenient<&MethodFlags>>("_FindMethodFlags", {{"all_singles"}, {"ctx"}})
        .Method<Lenient<&Store::_FindSingleFileTypeVarInfo>>("_FindSingleFileTypeVarInfo", single_in_parent)
        .Method<Lenient<&ClassTypeVars>>("_FindClassOrderedTypeVars", {{"single"}, {"ctx"}})
        .Method<Lenient<&DefTypeVars>>("_FindDefOrderedTypeVars", single_in_parent)
        .Method<&ParamNames>("_FindTypeParamsNames", {{"unpacked_list"}})
        .Method<Lenient<&Store::GetTypeAliasDetailsForName>>("GetTypeAliasDetailsForName", name_in_ctx)
        .Method<Lenient<&Store::_FindTypeAliasDetails>>("_FindTypeAliasDetails", name_in_ctx)
        .Method<Lenient<&Store::_GetTypeAliasDefinition>>("_GetTypeAliasDefinition", {{"single"}})
        .Method<Lenient<&Store::_GetTypeAliasOrderedTypeVars>>("_GetTypeAliasOrderedTypeVars", single_in_parent);
  }

  static void AddBases(py::Class<Store>& type) {
    type.Method<Lenient<&Store::_GetBaseNameList>>("_GetBaseNameList", {{"leaf_cls"}, {"ctx"}, {"unpacked", nullptr}})
        .Method<Lenient<&ImmediateBases>>("_FindImmediateBaseList", {{"partial_details"}, {"all_singles"}, {"ctx"}})
        .Method<Lenient<&AllBases>>("_FindAllBasesFromDetails", {{"leaf_details"}, {"all_singles"}, {"ctx"}})
        .Method<&LongestSubscripts>("_GetLongestSubscripts", {{"all_singles"}})
        .Method<&FullestGeneric>("_FindGenericWithAllSubscripts", {{"typing_generic_list"}, {"all_singles"}})
        .Method<Lenient<&CommonBase>>("_GetCommonBaseDetails", {{"details_list"}, {"ctx"}})
        .Method<Lenient<&Store::_GetBuiltinObjectDetails>>("_GetBuiltinObjectDetails", {{"ctx"}})
        .Method<&Store::_IsBuiltinObjectClass>("_IsBuiltinObjectClass", {{"cls_details"}})
        .Method<Lenient<&IsEnum>>("_IsEnumSubClass", {{"cls_details"}});
  }

  static void AddSpecialForms(py::Class<Store>& type) {
    const py::Args form = {{"details"}, {"ctx"}};
    type.Method<Lenient<&InitializeForm>>("_InitializeSpecialFormDetails", form)
        .Method<Lenient<&Store::_InitializeLiteralDetails>>("_InitializeLiteralDetails", form)
        .Method<Lenient<&OfScope<&Store::_GetLiteralValueListFromSpecialForm>>>("_GetLiteralValueListFromSpecialForm",
                                                                                {{"scope"}, {"ctx"}})
        .Method<Lenient<&Store::_FindEffectiveLiteralBaseList>>("_FindEffectiveLiteralBaseList", form)
        .Method<Lenient<&Store::_FindEffectiveLiteralStringBaseList>>("_FindEffectiveLiteralStringBaseList", form)
        .Method<Lenient<&Store::_FindEffectiveNewTypeBaseList>>("_FindEffectiveNewTypeBaseList", form)
        .Method<Lenient<&Store::_FindEffectiveTypedDictBaseList>>("_FindEffectiveTypedDictBaseList", form);
  }
};

void RegisterDetailsStore(py::Module& m) {
  RegisterInterface(m);
  py::Class<Store> type(m, "_CDetailsStoreImpl");
  DetailsStoreFaces::AddLookup(type);
  DetailsStoreFaces::AddCreation(type);
  DetailsStoreFaces::AddBases(type);
  DetailsStoreFaces::AddSpecialForms(type);
  type.Extends<CDetailsStore>()
      .Open()
      .Init<&InitStore>({{"engine"}, {"typing_support"}})
      .Method<&Store::_destroy_impl>("_destroy_impl")
      .ReadOnly<&Store::_fEngine>("_fEngine")
      .ReadOnly<&Store::_fTypingSupportImpl>("_fTypingSupportImpl")
      .ReadOnly<&Store::_fLocCache>("_fLocCache")
      .ReadOnly<&Store::_fClassDetailsCache>("_fClassDetailsCache")
      .ReadOnly<&Store::_fTypeAliasDetailsCache>("_fTypeAliasDetailsCache")
      .ReadOnly<&Store::_fMemberNamesCache>("_fMemberNamesCache")
      .Pickled<DESTROYABLE_STATE, &Store::_fEngine, &Store::_fTypingSupportImpl, &Store::_fLocCache,
               &Store::_fClassDetailsCache, &Store::_fTypeAliasDetailsCache, &Store::_fMemberNamesCache>()
      .Done();
}
