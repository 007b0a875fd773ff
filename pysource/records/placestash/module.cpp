/*
 * Offers the location cache to Python: the class with its questions, its remembered answers as
 * read-only attributes, and the functions that find the process's cache. Start loads the base
 * class's module, registers the class, adds the functions and the marker object, and imports the
 * other modules last. Small lambdas stand where the Python signature differs from the C++ one, to
 * check an argument or convert it. Some names are looked up as strings elsewhere, such as
 * _CB_ImportResolutionChanged in Init and _InvalidateLocCache in FindLocCache, so renaming one
 * here alone compiles but fails when it runs.
 */
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Python's GetImplicitPackageInfo is bound to FetchImplicitPackageInfo, which returns the object
// as it is; the C++ method of that name adds a type check and a typed handle. Reading an attribute
// fetches nothing, so _fPythonVersionTriple, for one, is empty until its getter has run. Clear
// puts new containers in the fields, so an attribute read before a Clear doesn't show what is
// remembered after it.
void CPlaceStash::Register(py::Module& m) {
  using T = CPlaceStash;
  py::Class<T>(m, "CPlaceStash")
      .Extends<CDestroyable>()
      .Init<&T::Init>({{"ana_mgr"}})
      .Method<&T::Clear>("Clear")
      .Method<[](T& cache) { cache.Clear(); }>("_CB_ImportResolutionChanged")
      .Method<&T::_destroy_impl>("_destroy_impl")

      .Method<&T::_FetchBuiltinLocs>("_FetchBuiltinLocs")
      .Method<&T::IsBuiltinLoc>("IsBuiltinLoc", {{"loc"}})
      .Method<&T::GetBuiltinLoc>("GetBuiltinLoc")
      .Method<&T::GetBuiltinScope>("GetBuiltinScope")
      .Method<[](T& cache) { return cache.GetBuiltinLoc(); }>("_NonInlineGetBuiltinLoc")
      .Method<[](T& cache) { return cache.GetBuiltinScope(); }>("_NonInlineGetBuiltinScope")
      .Method<[](T& cache, const py::Ref<CScope>& scope, std::optional<std::string_view> name) {
        // Without a name, the only question is whether the scope lies in the builtins.
        return cache.IsBuiltinScope(scope.For("loc"), name);
      }>("IsBuiltinScope", {{"scope"}, {"name"}})
      .Method<&T::_FetchTypesLocs>("_FetchTypesLocs")
      .Method<&T::IsTypesLoc>("IsTypesLoc", {{"loc"}})
      .Method<&T::GetTypesLoc>("GetTypesLoc")
      .Method<[](T& cache, py::NotNone<py::Str> name, PyObject* ctx) {
        // The context goes on as a bare object, because FindTypesClassScope reaches it only by
        // attribute names. It is used when the class isn't remembered yet; a hit ignores it.
        return cache.FindTypesClassScope(py::As<String>(name.value.get()), ctx);
      }>("GetTypesClassScope", {{"name"}, {"ctx"}})
      .Method<&T::_FetchTypingLocs>("_FetchTypingLocs")
      .Method<&T::IsTypingLoc>("IsTypingLoc", {{"loc"}})
      .Method<&T::IsTypingPyiLoc>("IsTypingPyiLoc", {{"loc"}})
      .Method<&T::GetTypingLoc>("GetTypingLoc")
      .Method<&T::GetTypingPyiLoc>("GetTypingPyiLoc")

      .Method<&T::FetchSingleResolveds>("FetchSingleResolveds")
      .Method<&T::GetKnownPropertyClassScopes>("GetKnownPropertyClassScopes")
      .Method<[](T& cache, PyObject* name) {
        return cache.GetBuiltinTypeInstanceSingleResolved(String(GetUtf8PtrAndSize(name)));
      }>("GetBuiltinTypeInstanceSingleResolved", {{"name"}})

      .Method<&T::IsPyiLocation>("IsPyiLocation", {{"loc"}})
      .Method<&T::IsTypeshedPyi>("IsTypeshedPyi", {{"loc"}})
      .Method<&T::IsStdlibModule>("IsStdlibModule", {{"loc"}})
      .Method<&T::IsSitePackagesModule>("IsSitePackagesModule", {{"loc"}})
      .Method<&T::WantDerivedInfo>("WantDerivedInfo", {{"loc"}})
      .Method<&T::GetPythonMajorVersion>("GetPythonMajorVersion")
      .Method<&T::GetPythonVersionTriple>("GetPythonVersionTriple")
      .Method<&T::GetPrimaryLocation>("GetPrimaryLocation", {{"loc"}})
      .Method<&T::GetSecondaryLocations>("GetSecondaryLocations", {{"primary_loc"}})
      .Method<&T::ArePrimaryLocsEquivalent>("ArePrimaryLocsEquivalent", {{"loc1"}, {"loc2"}})

      .Method<&T::GetImportNameForLoc>("GetImportNameForLoc", {{"loc"}})
      .Method<&T::GetPrimaryLocForImportName>("GetPrimaryLocForImportName", {{"name"}})
      .Method<[](T& cache, const Location& mod_loc, const InfoBytes& ibytes) {
        // Missing bytes are refused here, before the C++ method strips the suffix from them. An
        // empty mod_loc is let through, since an import may be resolved without an importing
        // module.
        if (!ibytes) py::RaiseExpected("bytes", Py_None);
        return cache.ResolveImportInfoBytesToLoc(mod_loc, ibytes);
      }>("ResolveImportInfoBytesToLoc", {{"mod_loc"}, {"ibytes"}})
      .Method<&T::ResolveImportNameToLoc>("ResolveImportNameToLoc", {{"mod_loc"}, {"name_str"}})
      .Method<&T::GetImplicitImportPairs>("GetImplicitImportPairs", {{"mod_loc"}})
      .Method<[](T&, const Location& loc) { return T::IsInitFile(loc); }>("IsInitFile", {{"loc"}})
      .Method<&T::FetchImplicitPackageInfo>("GetImplicitPackageInfo", {{"mod_loc"}})

      .ReadOnly<&T::_fTypesClassScopeCache>("_fTypesClassScopeCache")
      .ReadOnly<&T::_fIsTypeshedPyiCache>("_fIsTypeshedPyiCache")
      .ReadOnly<&T::_fImportNameForLoc>("_fImportNameForLoc")
      .ReadOnly<&T::_fPrimaryLocForImportName>("_fPrimaryLocForImportName")
      .ReadOnly<&T::_fImportNamesInPackageCache>("_fImportNamesInPackageCache")
      .ReadOnly<&T::_fImplicitPackageInfoCache>("_fImplicitPackageInfoCache")
      .ReadOnly<&T::_fResolvedImportInModuleCache>("_fResolvedImportInModuleCache")
      .ReadOnly<&T::_fResolvedImportNameCache>("_fResolvedImportNameCache")
      .ReadOnly<&T::_fPkgLocForModLoc>("_fPkgLocForModLoc")
      .ReadOnly<&T::_fPrimaryPlaceStash>("_fPrimaryPlaceStash")
      .ReadOnly<&T::_fSecondaryLocationsCache>("_fSecondaryLocationsCache")
      .ReadOnly<&T::_fBuiltinTypeInstanceSingleResolvedCache>("_fBuiltinTypeInstanceSingleResolvedCache")
      .ReadOnly<&T::fBytesSingleResolved>("fBytesSingleResolved")
      .ReadOnly<&T::fStrSingleResolved>("fStrSingleResolved")
      .ReadOnly<&T::fUnicodeSingleResolved>("fUnicodeSingleResolved")
      .ReadOnly<&T::fAllStringSingleResolveds>("fAllStringSingleResolveds")
      .ReadOnly<&T::fNoneTypedLiteralSingle>("fNoneTypedLiteralSingle")
      .ReadOnly<&T::fNoneInstanceSingle>("fNoneInstanceSingle")
      .ReadOnly<&T::fNoneClassSingle>("fNoneClassSingle")
      .ReadOnly<&T::_fPythonVersionTriple>("_fPythonVersionTriple")
      .ReadOnly<&T::_fPropertyClassScopes>("_fPropertyClassScopes")
      .Done();
}

static void Start(py::Module& m) {
  // This has to come before Register, whose Extends needs the base type to exist.
  m.Add("destroyable", py::Import("vexabase.destroyable"));  // has the base class
  CPlaceStash::Register(m);
  // The entry is the C++ function, whose callers share one dummy while there is no manager. The
  // Python function of the same name below differs in just that.
  m.Entry<&GetLocCache>("GetLocCache");
  // When a manager has a cache, this returns that same cache. Otherwise each call makes a new
  // dummy, so nothing remembered in one is seen by the next caller.
  m.Function<[] {  // Python may destroy what it gets, so each caller has a dummy of its own
    py::Ref<CPlaceStash> cache = FindLocCache();
    return cache ? cache : MakeDummyLocCache();
  }>("GetLocCache");
  // FindLocCache fetches this function from the module by name and connects it to the cache's
  // "destroy" signal, so it must stay visible to Python.
  m.Function<&_InvalidateLocCache>("_InvalidateLocCache", {{"obj"}});
  // A bare object() made once at import. It equals only itself, so it can't be mistaken for None
  // or another value.
  m.Add("kNoEntry", py::Call(reinterpret_cast<PyObject*>(&PyBaseObject_Type)));

  m.Import("pysource.", {"_quickreach", "octetstream", "manager", "textkit", "namefacts"});
  m.Import("vexabase.", {"timeout", "location", "langaids"});
  m.Import("", {"sys", "typing", "weakref", "ast", "pysource", "vexabase"});
}

// Start is the module's initializer; FindLocCache imports the result as pysource.placestash.
PY_MODULE(pysource, placestash, Start)
