#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/namefacts/scope.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Scopes come from the cache. Without assertions a call of the class still makes one, outside the cache.
static void InitScope(CScope& scope, PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name) {
  py::Assert(false);
  if (scope.weak_references) py::Raise(PyExc_TypeError, "a scope of the cache doesn't change");
  scope._Init(loc, scope_name, unspecialized_name);
}

void RegisterScopes(py::Module& m) {
  const py::Args scope_args = {
      {"loc"}, {"scope_name"}, {"unspecialized_name", nullptr}, {"parent", nullptr}, {"unspecialized", nullptr}};
  py::Class<CScope>(m, "CScope")
      .Init<&InitScope>({{"loc"}, {"scope_name"}, {"unspecialized_name", nullptr}})
      .Method<&CScope::Parent>("Parent")
      .Method<&CScope::Unspecialized>("Unspecialized")
      .Method<&CScope::SpecializedScope>("SpecializedScope", {{"subscripts"}})
      .Method<&CScope::IsInstance>("IsInstance")
      .Method<&CScope::IsSpecialized>("IsSpecialized")
      .Method<&CScope::IsLeafSpecialized>("IsLeafSpecialized")
      .Method<&CScope::ClassForInstance>("ClassForInstance")
      .Method<&CScope::InstanceForClass>("InstanceForClass")
      .Method<&CScope::ModuleScope>("ModuleScope")
      .Method<&CScope::ChildScope>("ChildScope", {{"child_scope_name"}, {"child_normalized", false}})
      .Method<&CScope::ChildTypeAliasScope>("ChildTypeAliasScope", {{"type_alias_name"}})
      .Method<&CScope::ChildDefLineScope>("ChildDefLineScope", {{"def_name"}})
      .Method<&CScope::GetDefLineScope>("GetDefLineScope")
      .Method<&CScope::UnspecializedName>("UnspecializedName")
      .Method<&CScope::ParentName>("ParentName")
      .Method<&CScope::ParentAndLeaf>("ParentAndLeaf")
      .Method<&CScope::IsTopLevelModule>("IsTopLevelModule")
      .Method<&CScope::ExprIn>("ExprIn", {{"expr"}, {"type_hint", false}})
      .Method<&CScope::ReplaceLoc>("ReplaceLoc", {{"loc"}})
      .Method<&CScope::GetScopeInPrimaryLoc>("GetScopeInPrimaryLoc")
      .Method<&CScope::ReplaceName>("ReplaceName", {{"scope_name"}, {"normalized", false}})
      .Method<&CScope::AsExpr>("AsExpr")
      .Method<&CScope::NameMatches>("NameMatches",
                                    {{"to_match"}, {"ignore_index", false}, {"ignore_subscripts", false}})
      .Method<&CScope::LeafName>("LeafName", {{"include_index", false}, {"include_subscripts", false}})
      .Method<&CScope::LeafSubscripts>("LeafSubscripts")
      .Method<&CScope::LeafSubTermList>("LeafSubTermList")
      .Method<&CScope::UnspecializedLeaf>("UnspecializedLeaf")
      .ReadOnly<&CScope::loc>("loc")
      .ReadOnly<&CScope::name>("name")
      .ReadOnly<&CScope::_unspecialized_name>("_unspecialized_name")
      .ReadOnly<&CScope::_fParent>("_fParent")
      .ReadOnly<&CScope::_fUnspecialized>("_fUnspecialized")
      .ReadOnly<&CScope::fStableLoc>("fStableLoc")
      .ReadOnly<&CScope::fPrimaryScanned>("fPrimaryScanned")
      .Repr<&CScope::Repr>()
      .Hash<&CScope::Hash>()
      .Compare<&CScope::Compare>()
      .Method<[](CScope& scope) {  // a copy is the very scope
        py::Object make = py::GetAttr(py::Import("pysource.namefacts").get(), py::Name<"Scope">());
        return py::MakeTuple(make, py::MakeTuple(scope.loc, scope.name));
      }>("__reduce__")
      .WeaklyReferenced(&CScope::weak_references)
      .Done();

  py::Class<_CScopeCache>(m, "_CScopeCache")
      .Init<[](_CScopeCache&) {}>()
      .Method<&_CScopeCache::Get>("Get", scope_args)
      .Method<&_CScopeCache::GetNormalized>("GetNormalized", scope_args)
      .Method<&_CScopeCache::_Remove>("_Remove", {{"ref"}, {"key"}})
      .Method<&_CScopeCache::_CB_RefDealloc>("_CB_RefDealloc", {{"ref"}})
      .Method<&_CScopeCache::ReclassifyStableLocs>("ReclassifyStableLocs")
      .ReadOnly<&_CScopeCache::_fScopeDict>("_fScopeDict")
      .ReadOnly<&_CScopeCache::_fWeakRefDict>("_fWeakRefDict")
      .Method<&ReduceToType>("__reduce__")  // it holds no scope that a copy could have
      .Done();

  m.Function<&Scope>("Scope", scope_args);
  m.Function<&NormalizedScope>("NormalizedScope", scope_args);
  m.Function<&GlobalScope>("GlobalScope", {{"loc"}});
  m.Function<&WildcardScope>("WildcardScope", {{"loc"}});
  m.Function<&MarkPrimaryScanned>("MarkPrimaryScanned", {{"scope"}});
  m.Function<&_ClassifyStableLoc>("_ClassifyStableLoc", {{"loc"}});
  m.Function<&ReclassifyStableLocs>("ReclassifyStableLocs");
}

void RegisterFullyScopedNames(py::Module& m) {
  using Name = CFullyScopedName;
  py::Class<Name>(m, "CFullyScopedName")
      .Open()
      .Init<[](Name& made, PyObject* loc, PyObject* scope_name, PyObject* name) {
        made._Init(Scope(loc, scope_name).native(), AsStr(name).OrNone(), false);
      }>({{"loc"}, {"scope_name"}, {"name"}})
      .Method<&Name::_Init>("_Init", {{"scope"}, {"name"}, {"type_hint"}})
      .Method<&Name::ReplaceTypeHint>("ReplaceTypeHint", {{"type_hint"}})
      .Method<&Name::ReplaceName>("ReplaceName", {{"name"}})
      .Method<&Name::UnwrapAndPopPrefixes>("UnwrapAndPopPrefixes")
      .Method<&Name::GetOneTermParts>("GetOneTermParts")
      .Method<&Name::IsOneTerm>("IsOneTerm")
      .Method<&Name::GetAsScope>("GetAsScope")
      .Method<&Name::IsSubscriptedName>("IsSubscriptedName", {{"require_subscripts", false}})
      .Method<&Name::IsSubscriptedDottedName>("IsSubscriptedDottedName",
                                              {{"require_subscripts", false}, {"require_attr", false}})
      .ReadOnly<&Name::loc>("loc")
      .ReadOnly<&Name::scope_name>("scope_name")
      .ReadOnly<&Name::name>("name")
      .ReadOnly<&Name::scope>("scope")
      .ReadOnly<&Name::type_hint>("type_hint")
      .Repr<&Name::Repr>()
      .Hash<&Name::Hash>()
      .Compare<&Name::Compare>()
      .Pickled<&Name::_cached_hash_value, &Name::loc, &Name::name, &Name::scope, &Name::scope_name, &Name::type_hint>()
      .Done();

  m.Function<[](CScope* scope, py::Str name, bool type_hint) {
    return FullyScopedNameWithScope(scope, name, type_hint);
  }>("FullyScopedNameWithScope", {{"scope"}, {"name"}, {"type_hint", false}});
  m.Function<&FullyScopedName>("FullyScopedName", {{"loc"}, {"scope_name"}, {"name"}, {"type_hint", false}});
  m.Function<&FullyScopedForScopeName>("FullyScopedForScopeName", {{"loc"}, {"scope_name"}});
}

static Py_ssize_t CountPriorSlashes(py::Str text, Py_ssize_t i) {
  if (text.IsNone()) py::Raise(PyExc_ValueError, "text cannot be None");
  Py_ssize_t count = 0;
  while (i > count && OrdAt(text, i - count - 1) == '\\') ++count;
  return count;
}

void RegisterLocationPrefixes(py::Module& m) {
  const py::Args prefixed = {{"info_bytes"}, {"loc"}, {"scope_name"}};
  m.Function<&EncodeUrl>("EncodeUrl", {{"u"}});
  m.Function<&DecodeUrl>("DecodeUrl", {{"encoded"}});
  m.Function<&PrefixWithLocationAndScope>("PrefixWithLocationAndScope", prefixed);
  m.Function<&PrefixExprWithLocationAndScope>("PrefixExprWithLocationAndScope",
                                              {{"expr"}, {"loc"}, {"scope_name"}, {"wrap_in_parens", true}});
  m.Function<&PopLeadingPrefixes>("PopLeadingPrefixes", {{"ibytes"}});
  m.Function<[](PyObject* expr, Py_ssize_t start, Py_ssize_t end, CPlaceStash*) {
    return FindExplicitLocationAndScope(expr, start, end);
  }>("FindExplicitLocationAndScope", {{"expr"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"loc_cache", nullptr}});
  m.Function<&CountPriorSlashes>("_CountPriorSlashesUnicode", {{"text"}, {"i"}});
}
