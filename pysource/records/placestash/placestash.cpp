// The location cache as an object: its beginning and end, and how the process finds it.
#include "pysource/records/placestash/placestash.hpp"

#include "binding/by_name.hpp"

void CPlaceStash::Init(const py::Object& ana_mgr) {
  CDestroyable::Init();
  // Null and None both leave the manager empty, which is how a dummy skips the connection below.
  _fAnaMgr = py::Object::ShareUnlessNone(ana_mgr.OrNone());
  fAnalysisFactory = {};
  if (_fAnaMgr) {
    fAnalysisFactory = py::Object::ShareUnlessNone(py::Attr<"fAnalysisFactory">(ana_mgr).get());
    py::Object clear =
        py::Ask<"NoArgCallback">(py::Import("vexabase.timeout"), py::BoundMethod<"_CB_ImportResolutionChanged">(this));
    // From here on the factory's signal leads to Clear. Without it, old answers would outlive a
    // change in how imports resolve.
    Ask<"connect_while_alive">("import-resolution-changed", clear, self());
  }
  // Clear also makes the dictionaries in the first place, so a dummy needs it as much as a
  // connected cache does.
  Clear();
}

// Containers are replaced, not emptied: who holds one may be in the middle of reading it.
void CPlaceStash::Clear() {
  // An emptied field means "not fetched yet" to the getters, which test it and ask again.
  // Containers that are written to without such a test need a new, empty one instead, so a new
  // field must go into the list that fits its use.
  auto forget = [](auto&... fields) { ((fields = {}), ...); };
  auto renew = []<class... T>(T&... containers) { ((containers = T::New()), ...); };
  forget(builtin_loc_, builtin_scope_, all_builtin_locs_, typing_loc_, typing_pyi_loc_, all_typing_locs_,
         pyi_typing_locs_, types_loc_, all_types_locs_);
  renew(_fTypesClassScopeCache, location_of_url_, needs_inspection_, is_pyi_, _fIsTypeshedPyiCache, _fImportNameForLoc,
        _fPrimaryLocForImportName, _fImportNamesInPackageCache, _fImplicitPackageInfoCache,
        _fResolvedImportInModuleCache, _fResolvedImportNameCache, _fPkgLocForModLoc, _fPrimaryPlaceStash,
        _fSecondaryLocationsCache, is_stdlib_module_, is_site_packages_module_,
        _fBuiltinTypeInstanceSingleResolvedCache, fAllStringSingleResolveds);
  forget(fBytesSingleResolved, fStrSingleResolved, fUnicodeSingleResolved, fNoneTypedLiteralSingle, fNoneInstanceSingle,
         fNoneClassSingle, _fPythonVersionTriple, _fPropertyClassScopes);
}

void CPlaceStash::_destroy_impl() {
  // With the factory gone, later questions get the answers of a cache that knows nothing.
  _fAnaMgr = fAnalysisFactory = {};
  Clear();
}

// ---- the process's cache

static py::Variable _gLocCache;  // the manager's, from when it is first found until it is destroyed

void _InvalidateLocCache(PyObject* obj) {
  // Compared by identity, so the end of some other cache leaves the remembered one alone.
  if (obj == _gLocCache.get()) _gLocCache = py::Object();
}

static py::Object GetAnalysisMgrIfAny() {
  static py::Variable manager, keywords;
  // The manager module is stored last, since it marks both variables as ready.
  if (!manager) {
    keywords = py::MakeTuple(py::ToPython("check"));
    manager = py::Import("pysource.manager");
  }
  PyObject* check = Py_False;
  py::Object get = py::Attr<"GetAnalysisMgr">(manager);
  // No positional arguments and one keyword name make this the call GetAnalysisMgr(check=False).
  return py::Object::Take(PyObject_Vectorcall(get.get(), &check, 0, keywords.get()));
}

py::Ref<CPlaceStash> FindLocCache() {
  if (_gLocCache) return py::Ref<CPlaceStash>(_gLocCache.value);
  py::Object mgr = GetAnalysisMgrIfAny();
  if (mgr.IsNone()) return {};
  auto cache = py::Attr<"fLocCache", py::Ref<CPlaceStash>>(mgr);
  if (!cache || cache->destroyed()) return cache;  // nothing would tell when to forget it
  _gLocCache = cache;
  py::Object invalidate = py::Attr<"_InvalidateLocCache">(py::Import("pysource.placestash"));
  py::Ask<"connect">(cache, "destroy", invalidate);
  return cache;
}

py::Ref<CPlaceStash> MakeDummyLocCache() {
  auto cache = py::New<CPlaceStash>();
  cache->Init(nullptr);
  return cache;
}

py::Ref<CPlaceStash> GetLocCache() {
  if (py::Ref<CPlaceStash> cache = FindLocCache()) [[likely]]
    return cache;
  // The dummy is kept apart from _gLocCache, so each call still looks for the manager's cache
  // first and moves to it once there is one.
  static py::Variable dummy;
  if (!dummy) dummy = MakeDummyLocCache();
  return py::Ref<CPlaceStash>(dummy.value);
}
