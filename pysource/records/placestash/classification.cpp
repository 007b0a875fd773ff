// What a single location is, and which others make up a module with it.
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/placestash/answers.hpp"
#include "pysource/records/placestash/placestash.hpp"

Location CPlaceStash::LocationOfUrl(const InfoBytes& encoded_url) {
  return Remembered(location_of_url_, encoded_url, [&] { return CreateFromUrl(encoded_url); });
}

// Only the kind of location is remembered. The inspection time is read afresh on each call, so
// once it rises above 0 the answer turns to false without a Clear.
bool CPlaceStash::AwaitsInspection(const Location& loc) {
  const bool needs_inspection = Remembered(needs_inspection_, loc, [&] {
    return py::Ask<"IsAsyncInspectLocation", bool>(py::Loaded<"vexabase.location">(), loc);
  });
  return needs_inspection && py::Attr<"fInspectTime", double>(loc) <= 0;
}

bool CPlaceStash::IsPyiLocation(const Location& loc) {
  return Remembered(is_pyi_, loc, [&] {
    // A URL ending in ".pyi" settles it without the factory. One ending in ".py" counts only if
    // the factory places it among interfaces or stubs, and without a factory that comes out false.
    String url = RequiredUrl(loc);
    return url.ends_with(".pyi") ||
           (url.ends_with(".py") && fAnalysisFactory && py::As<bool>(Ask<"UnderInterfaceOrStubsDir">(loc)));
  });
}

bool CPlaceStash::IsTypeshedPyi(const Location& loc) {
  // The factory is tested before the cache, so the false given while there is none isn't
  // remembered.
  return fAnalysisFactory && Remembered(_fIsTypeshedPyiCache, loc, [&] {
           return RequiredUrl(loc).ends_with(".pyi") && CanTell<"IsTypeshedLoc">(fAnalysisFactory) &&
                  py::As<bool>(Ask<"IsTypeshedLoc">(loc));
         });
}

bool CPlaceStash::IsStdlibModule(const Location& loc) {
  if (!fAnalysisFactory) return false;
  return Remembered(is_stdlib_module_, loc, [&] {
    // A factory that lacks the method gives a plain false, which is remembered like any other
    // answer.
    return CanTell<"IsStdlibModule">(fAnalysisFactory) && py::As<bool>(Ask<"IsStdlibModule">(loc));
  });
}

bool CPlaceStash::IsSitePackagesModule(const Location& loc) {
  if (!fAnalysisFactory) return false;
  return Remembered(is_site_packages_module_, loc, [&] { return py::As<bool>(Ask<"IsSitePackagesModule">(loc)); });
}

bool CPlaceStash::WantDerivedInfo(const Location& loc) {
  // The stub test comes first because it can answer without a factory. The remaining questions are
  // put only when there is one.
  return !IsPyiLocation(loc) && fAnalysisFactory && !IsBuiltinLoc(loc) && !IsStdlibModule(loc) &&
         !IsSitePackagesModule(loc);
}

// ---- the files of one module

Location CPlaceStash::GetPrimaryLocation(const Location& loc) {
  // Each location is then its own primary, so ArePrimaryLocsEquivalent comes down to comparing the
  // two locations themselves.
  if (!fAnalysisFactory) return loc;
  return Remembered(_fPrimaryPlaceStash, loc, [&] { return Location(Ask<"GetPrimaryLocation">(loc)); });
}

py::ListOf<Location> CPlaceStash::GetSecondaryLocations(const Location& primary_loc) {
  if (!fAnalysisFactory) return py::ListOf<Location>::New();
  return Remembered(_fSecondaryLocationsCache, primary_loc, [&] {
    py::Object told = Ask<"GetSecondaryLocations">(primary_loc);
    // None becomes an empty list, which counts as an answer, so the factory isn't asked again for
    // a module with no other files.
    if (told.IsNone()) return py::ListOf<Location>::New();
    // An exact list is kept as it is; another sequence, even a subclass of list, is copied into a
    // new one.
    return py::ListOf<Location>(PyList_CheckExact(told.get()) ? told : py::Object::Take(PySequence_List(told.get())));
  });
}

bool CPlaceStash::ArePrimaryLocsEquivalent(const Location& loc1, const Location& loc2) {
  Location first = GetPrimaryLocation(loc1);
  return first == GetPrimaryLocation(loc2);
}

// ---- the analysed interpreter

py::Own<py::Tuple> CPlaceStash::GetPythonVersionTriple() {
  // While there is no factory the field stays empty and is tried again at the next call; once
  // read, the triple stays until Clear.
  if (!_fPythonVersionTriple && fAnalysisFactory) {
    py::Object config = py::Attr<"fPyConfig">(fAnalysisFactory);
    _fPythonVersionTriple = py::Attr<"version_triple", py::Own<py::Tuple>>(config);
  }
  return _fPythonVersionTriple;
}

int CPlaceStash::GetPythonMajorVersion() {
  py::Own<py::Tuple> version = GetPythonVersionTriple();
  // PySequence_GetItem returns a new reference, which Take owns. A triple of (3, 8, 0) gives 3.
  return version ? py::As<int>(py::Object::Take(PySequence_GetItem(version.get(), 0))) : 0;
}
