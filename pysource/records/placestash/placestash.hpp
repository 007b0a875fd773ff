// What is known of locations: which files make up the builtins, typing and types; what is a stub, what belongs to the
// standard library; where an import leads; what a package's folder offers.
//
// The IDE's analysis factory knows. It is asked once, and its answers are remembered until it says that import
// resolution has changed. Without a factory nothing is known of any location.
#pragma once

#include "pysource/records/namefacts/resolved_info.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CBlockFacts;

// A module that lies in a package's folder: the package's __init__ file, and the module's name.
using ImplicitImport = std::pair<Location, String>;

class CPlaceStash final : public CDestroyable {
 public:
  py::Object _fAnaMgr;
  py::Object fAnalysisFactory;

  // Answers that everybody shares; they stand once FetchSingleResolveds has said so.
  Answer fBytesSingleResolved, fStrSingleResolved, fUnicodeSingleResolved;  // typed literals
  py::SetOf<Answer> fAllStringSingleResolveds;                              // these three
  Answer fNoneTypedLiteralSingle, fNoneInstanceSingle, fNoneClassSingle;

  void Init(const py::Object& ana_mgr);
  void Clear();
  void _destroy_impl();

  // ---- the special modules. Their locations are empty while the factory doesn't know them.
  bool IsBuiltinLoc(const Location& loc);
  Location GetBuiltinLoc() {
    if (!builtin_loc_) _FetchBuiltinLocs();
    return builtin_loc_;
  }
  py::Ref<CScope> GetBuiltinScope() {
    if (!builtin_scope_) _FetchBuiltinLocs();
    return builtin_scope_;
  }
  // Whether it lies in the builtins and has that name; an index or subscripts that the name lacks match any.
  bool IsBuiltinScope(const CScope& scope, std::optional<std::string_view> name = {});

  bool IsTypingLoc(const Location& loc);
  bool IsTypingPyiLoc(const Location& loc);
  Location GetTypingLoc();
  Location GetTypingPyiLoc();  // the first stub

  bool IsTypesLoc(const Location& loc);
  Location GetTypesLoc();
  // A class of the types module, or empty. The engine is asked, in a child of the context (a CInferContext).
  py::Ref<CScope> GetTypesClassScope(const String& name, const py::Instance& ctx) {
    return FindTypesClassScope(name, ctx.self());
  }

  // ---- ready-made answers
  bool FetchSingleResolveds();                                      // whether the fields above are set
  Answer GetBuiltinTypeInstanceSingleResolved(const String& name);  // "int": a typed literal; empty without builtins
  py::SetOf<py::Ref<CScope>> GetKnownPropertyClassScopes();         // property and its likes

  // ---- what a location is
  Location LocationOfUrl(const InfoBytes& encoded_url);  // as it stands in records
  bool AwaitsInspection(const Location& loc);            // nothing of it can be read yet
  bool IsPyiLocation(const Location& loc);
  bool IsTypeshedPyi(const Location& loc);
  bool IsStdlibModule(const Location& loc);
  bool IsSitePackagesModule(const Location& loc);
  bool WantDerivedInfo(const Location& loc);  // the user's own source
  static bool IsInitFile(const Location& loc);

  // Of the files of one module, one is primary (the source) and the others are secondary (its stubs).
  Location GetPrimaryLocation(const Location& loc);
  py::ListOf<Location> GetSecondaryLocations(const Location& primary_loc);  // shared: not to be changed
  bool ArePrimaryLocsEquivalent(const Location& loc1, const Location& loc2);

  // ---- the version of the analysed interpreter
  py::Own<py::Tuple> GetPythonVersionTriple();  // empty when it isn't known
  int GetPythonMajorVersion();                  // 0 then

  // ---- imports. A name that leads nowhere gives an empty location; mod_loc, the importing module, may be empty.
  String GetImportNameForLoc(const Location& loc);
  Location GetPrimaryLocForImportName(const String& name);
  Location ResolveImportNameToLoc(const Location& mod_loc, const String& name_str);
  Location ResolveImportInfoBytesToLoc(const Location& mod_loc, const InfoBytes& ibytes);

  // What a package offers without an import: as a list (shared: not to be changed), and as a record, empty for nothing.
  py::ListOf<ImplicitImport> GetImplicitImportPairs(const Location& mod_loc);
  py::Ref<CBlockFacts> GetImplicitPackageInfo(const Location& mod_loc);

  static void Register(py::Module& m);

 private:
  template <class Key>
  using ImportTargets = py::DictOf<std::pair<Location, Key>, Location>;  // by importing module; None: leads nowhere

  template <py::Text question>
  py::Object Ask(const auto&... about) const {
    py::Object factory = fAnalysisFactory;  // it may destroy this object
    return py::CallMethod(factory.OrNone(), py::Name<question>(), about...);
  }
  void _FetchBuiltinLocs();
  void _FetchTypingLocs();
  void _FetchTypesLocs();
  py::Ref<CScope> FindTypesClassScope(const String& name, PyObject* ctx);
  py::Object FetchImplicitPackageInfo(const Location& mod_loc);
  void AddModulesOfFolder(const Location& init_loc, const py::ListOf<ImplicitImport>& pairs);
  Location GetPackageLoc(const Location& mod_loc);
  bool CanResolve(const char* operation) const;

  Location builtin_loc_, typing_loc_, typing_pyi_loc_, types_loc_;
  py::Ref<CScope> builtin_scope_;
  py::SetOf<Location> all_builtin_locs_, all_typing_locs_, pyi_typing_locs_, all_types_locs_;  // no set until fetched
  py::DictOf<String, py::Ref<CScope>> _fTypesClassScopeCache;

  py::DictOf<String, Answer> _fBuiltinTypeInstanceSingleResolvedCache;
  py::SetOf<py::Ref<CScope>> _fPropertyClassScopes;

  py::DictOf<InfoBytes, Location> location_of_url_;
  py::DictOf<Location, bool> needs_inspection_, is_pyi_, _fIsTypeshedPyiCache, is_stdlib_module_,
      is_site_packages_module_;
  py::DictOf<Location, Location> _fPrimaryPlaceStash;
  py::DictOf<Location, py::ListOf<Location>> _fSecondaryLocationsCache;
  py::Own<py::Tuple> _fPythonVersionTriple;

  py::DictOf<Location, String> _fImportNameForLoc;
  py::DictOf<String, Location> _fPrimaryLocForImportName;
  ImportTargets<InfoBytes> _fResolvedImportInModuleCache;
  ImportTargets<String> _fResolvedImportNameCache;
  py::DictOf<Location, Location> _fPkgLocForModLoc;

  py::DictOf<Location, py::ListOf<ImplicitImport>> _fImportNamesInPackageCache;
  py::DictOf<Location, py::Object> _fImplicitPackageInfoCache;

 public:
  PY_COLLECTED(CDestroyable, _fAnaMgr, fAnalysisFactory, fBytesSingleResolved, fStrSingleResolved,
               fUnicodeSingleResolved, fAllStringSingleResolveds, fNoneTypedLiteralSingle, fNoneInstanceSingle,
               fNoneClassSingle, builtin_loc_, typing_loc_, typing_pyi_loc_, types_loc_, builtin_scope_,
               all_builtin_locs_, all_typing_locs_, pyi_typing_locs_, all_types_locs_, _fTypesClassScopeCache,
               _fBuiltinTypeInstanceSingleResolvedCache, _fPropertyClassScopes, location_of_url_, needs_inspection_,
               is_pyi_, _fIsTypeshedPyiCache, is_stdlib_module_, is_site_packages_module_, _fPrimaryPlaceStash,
               _fSecondaryLocationsCache, _fPythonVersionTriple, _fImportNameForLoc, _fPrimaryLocForImportName,
               _fResolvedImportInModuleCache, _fResolvedImportNameCache, _fPkgLocForModLoc, _fImportNamesInPackageCache,
               _fImplicitPackageInfoCache)
};

// The analysis manager's. While there is none, one that knows nothing and is nobody's to destroy.
py::Ref<CPlaceStash> GetLocCache();
py::Ref<CPlaceStash> FindLocCache();  // empty while there is none
py::Ref<CPlaceStash> MakeDummyLocCache();
void _InvalidateLocCache(PyObject* obj);
