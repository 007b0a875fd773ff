// Where imports lead, and the modules that a package offers without one.
#include "binding/by_name.hpp"
#include "pysource/records/placestash/answers.hpp"
#include "pysource/records/placestash/placestash.hpp"

String CPlaceStash::GetImportNameForLoc(const Location& loc) {
  if (!fAnalysisFactory) return String::Constant<"">();
  return Remembered(_fImportNameForLoc, loc, [&] { return py::As<String>(Ask<"GetImportNameForLocation">(loc)); });
}

Location CPlaceStash::GetPrimaryLocForImportName(const String& name) {
  // Only names that were found are stored, so a name that leads nowhere is asked again each time.
  // This differs from the Resolve methods below, which remember None as well.
  if (Location known = _fPrimaryLocForImportName.Get(name); known || !fAnalysisFactory) return known;
  Location loc = FirstLocation(Ask<"GetAllLocsForName">(name, nullptr, false));
  if (loc) _fPrimaryLocForImportName.Set(name, loc);
  return loc;
}

bool CPlaceStash::CanResolve(const char* operation) const {
  // With assertions on, a missing factory raises an error that names the operation. With them off
  // the caller gets false and returns an empty location.
  if (!fAnalysisFactory && py::gAssertions)
    py::Raise(PyExc_AssertionError, "%s called before fAnalysisFactory was set", operation);
  return bool(fAnalysisFactory);
}

static Location ParentDir(const Location& loc) { return Location(py::Ask<"GetParentDir">(loc, true)); }

Location CPlaceStash::GetPackageLoc(const Location& mod_loc) {
  // An empty mod_loc has no package and never becomes a key. A module whose parent comes back
  // empty is remembered as such.
  return mod_loc ? RememberedEvenIfNone(_fPkgLocForModLoc, mod_loc, [&] { return ParentDir(mod_loc); }) : Location();
}

Location CPlaceStash::ResolveImportNameToLoc(const Location& mod_loc, const String& name_str) {
  if (!name_str || !CanResolve("ResolveImportNameToLoc")) return {};
  // The importing module is part of the key because one name can lead to different files: "utils"
  // asked from a/x.py and from b/y.py are two entries. Whether the importer is a stub needs no
  // place in the key, as it follows from mod_loc.
  return RememberedEvenIfNone(_fResolvedImportNameCache, std::pair(mod_loc, name_str), [&] {
    Location package = GetPackageLoc(mod_loc);
    // An empty mod_loc is kept away from IsPyiLocation, which needs a URL.
    return FirstLocation(Ask<"GetAllLocsForName">(name_str, package, false, mod_loc && IsPyiLocation(mod_loc)));
  });
}

Location CPlaceStash::ResolveImportInfoBytesToLoc(const Location& mod_loc, const InfoBytes& ibytes) {
  // The suffix goes before the key is made, so records that differ only in it share one entry.
  InfoBytes record = PackedOps().StripLogicalIndexSuffix(ibytes);
  if (!CanResolve("ResolveImportInfoBytesToLoc")) return {};
  // This cache is keyed by the packed record, so a hit saves unpacking the name. A miss goes on to
  // the cache by name, where the same import may already be known.
  return RememberedEvenIfNone(_fResolvedImportInModuleCache, std::pair(mod_loc, record), [&] {
    return ResolveImportNameToLoc(mod_loc, PackedOps().UnpackFullImportName(record));
  });
}

// ---- implicit imports

bool CPlaceStash::IsInitFile(const Location& loc) {
  String url = RequiredUrl(loc);
  size_t slash = url.view().rfind('/'), dot = url.view().rfind('.');
  return slash < dot && dot != std::string_view::npos && url.view().substr(slash + 1, dot - slash - 1) == "__init__";
}

void CPlaceStash::AddModulesOfFolder(const Location& init_loc, const py::ListOf<ImplicitImport>& pairs) {
  Location folder = ParentDir(init_loc);
  if (!folder) return;
  auto [modules, packages] = py::As<std::pair<py::Object, py::Object>>(Ask<"ListAllModuleNamesInDir">(folder));
  // The union lists a name once even if the folder has both a module and a package so called. The
  // pairs go into the caller's list.
  for (const String& name : py::Ask<"union", OrderedSet<String>>(modules, packages))
    if (name != "__init__") pairs.Append({init_loc, name});
}

py::ListOf<ImplicitImport> CPlaceStash::GetImplicitImportPairs(const Location& mod_loc) {
  if (!fAnalysisFactory) return py::ListOf<ImplicitImport>::New();
  return Remembered(_fImportNamesInPackageCache, mod_loc, [&] {
    auto pairs = py::ListOf<ImplicitImport>::New();
    // Stubs may lie in another folder, so the folder of each secondary __init__ file is listed
    // too. A name found through two of them appears twice, each time with its own __init__
    // location.
    py::ListOf<Location> secondaries = GetSecondaryLocations(mod_loc);
    if (IsInitFile(mod_loc)) AddModulesOfFolder(mod_loc, pairs);
    for (const Location& secondary : secondaries)
      if (IsInitFile(secondary)) AddModulesOfFolder(secondary, pairs);
    return pairs;
  });
}

// Facts lie on a later floor, so they are made by name.
py::Object CPlaceStash::FetchImplicitPackageInfo(const Location& mod_loc) {
  py::ListOf<ImplicitImport> pairs = GetImplicitImportPairs(mod_loc);
  // A module that offers nothing gets no record and no entry in the record cache; the empty list
  // of pairs is already remembered.
  if (pairs.empty()) return {};
  if (py::Object known = _fImplicitPackageInfoCache.Get(mod_loc); !known.IsNone()) return known;
  py::Object blockfacts = py::Attr<"blockfacts">(py::Import("pysource"));
  py::Object facts = py::Ask<"CreateImplicitImportsInfo">(blockfacts, mod_loc, pairs);
  _fImplicitPackageInfoCache.Set(mod_loc, facts);
  return facts;
}

py::Ref<CBlockFacts> CPlaceStash::GetImplicitPackageInfo(const Location& mod_loc) {
  py::Object facts = FetchImplicitPackageInfo(mod_loc);
  if (facts.IsNone()) return {};
  // The record was made through Python by name, so its type is checked before it is held as a
  // CBlockFacts. The type pointer is tested first, since PyObject_TypeCheck can't work with a null
  // one.
  if (!py::type<CBlockFacts> || !PyObject_TypeCheck(facts.get(), py::type<CBlockFacts>))
    py::RaiseExpected("CBlockFacts", facts.get());
  return py::Ref<CBlockFacts>(std::move(facts));
}
