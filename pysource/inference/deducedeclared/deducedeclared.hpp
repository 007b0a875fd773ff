// Whether a name is defined in a scope, judged by its records. Those of a stub are merged in, but not all that a stub
// binds exists at run time: its imports, its private type variables, classes that are only for the type checker.
#pragma once

#include <array>

#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"

class CBlockFacts;
class CDeduceCore;
class CInferContext;
class CInfoBytesIter;
class CPlaceStash;

// What is asked.
struct tIsDefinedFlags {
  bool include_used = false;         // a use of the name counts
  bool local_only = false;           // a global or nonlocal declaration makes it undefined here
  bool pyi_only = false;             // only the records of stubs count
  bool include_names = false;        // assignments, annotations, imports and arguments count
  bool include_type_params = false;  // type parameters count
};

// What one walk over a name's records has met. "In pyi" is in a stub other than the scope's own file.
struct tIsDefinedLoopData {
  bool set_seen = false;
  bool set_seen_in_pyi = false;
  bool hint_set_seen = false;
  bool hint_set_seen_in_pyi = false;
  bool nonlocal_seen = false;
  bool import_seen = false;
  bool import_as_seen = false;
  bool import_name_matches = false;
  bool last_was_set_in_pyi = false;  // of the latest record
  bool pyi_file_only = false;        // given by the caller: bindings outside stubs are passed over
  bool arg_seen = false;
};

// The records that tell a completion what a name is, beside those that bind it.
inline constexpr std::array<const SharedText*, 7> kCompletionPrefixes = {
    &kFunctionPrefix,     &kUnboundMethodPrefix, &kMethodPrefix,  &kClassPrefix,
    &kTypedLiteralPrefix, &kPlainEquivSpec,      &kTypeHintPrefix};

extern py::Variable _kTypeHintOnly;  // a CKindFilter

class CIsDefinedSupport : public py::Instance {
 public:
  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CPlaceStash> _fLocCache;
  std::array<py::Ref<CKindFilter>, 32> _fInfoFilterList;  // one for each combination of flags
  py::DictOf<Location, py::SetOf<String>> _fAllNamesForTypeshedLoc;

  PY_COLLECTED(py::Instance, _fEngine, _fLocCache, _fAllNamesForTypeshedLoc)

  void Init(py::Ref<CDeduceCore> engine, py::Ref<CPlaceStash> loc_cache);

  // The location of info's scope when the name is a member of it, that of a stub when only the stub itself may use the
  // name, empty when the records don't define it.
  Location _IsDefinedInBytes(const Term& fully_scoped, const InfoBytes& compound_ibytes, CBlockFacts& info,
                             const tIsDefinedFlags& flags, CInferContext& ctx);

  // The same in steps, for those who walk the records themselves. Completion kinds are defs, classes, values and hints.
  const py::Ref<CKindFilter>& _GetInfoFilter(const tIsDefinedFlags& flags, bool include_completion_kinds) const;
  Location ProcessCurrentMatch(CInfoBytesIter& matching_iter, const String& name, const Location& primary_loc,
                               tIsDefinedLoopData& seen);  // where the record binds the name, if it does
  Location WhereDefined(const String& name, const InfoBytes& compound_ibytes, CBlockFacts& info,
                        const Location& pyi_loc, const tIsDefinedLoopData& seen, CInferContext& ctx);

  // Whether the name is annotated ClassVar[...].
  bool HasClassVarHint(const InfoBytes& compound_ibytes, const py::Ref<CScope>& default_scope,
                       const tIsDefinedLoopData& seen, CInferContext& ctx);

 private:
  CDeduceCore& Engine() const { return _fEngine.For("ResolveToResult"); }
  CPlaceStash& Places() const { return _fLocCache.For("IsPyiLocation"); }
  static size_t InfoFilterIndex(const tIsDefinedFlags& flags, bool include_completion_kinds);
  static py::Ref<CKindFilter> BuildInfoFilter(const tIsDefinedFlags& flags, bool include_completion_kinds);
  Location ProcessBinding(const Location& loc, bool is_hint, const Location& primary_loc, tIsDefinedLoopData& seen);
  bool ExistsAtRunTime(const String& name, const InfoBytes& compound_ibytes, CBlockFacts& info, const Location& pyi_loc,
                       const tIsDefinedLoopData& seen, CInferContext& ctx);
  bool IsTypeCheckOnly(const InfoBytes& compound_ibytes, const Location& pyi_loc, CInferContext& ctx);
  py::SetOf<String> NamesInAll(const Location& pyi_loc, CBlockFacts& info, CInferContext& ctx);
};
