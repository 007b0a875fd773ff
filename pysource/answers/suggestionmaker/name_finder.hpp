// Finds the names of one scope in its facts: which it defines, which it reads, and which have records of each kind.
// Nothing is resolved.
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/deducehints/lenient.hpp"
#include "vexabase/destroyable/destroyable.hpp"

// What several calls of Find discover adds up.
class CSingleScopeNameFinder : public CDestroyable {
 public:
  using Names = py::SetOf<String>;

  py::Ref<CDeduceCore> _fEngine;
  Names fNamesUsed;  // with those from __future__, which nobody reads
  Names fDefinedNames;
  Names fFromFutureNames;
  py::ListOf<Names> _fNamesForKind;  // by the kind's code; assignments, annotations and uses aren't listed
  bool _fIncludeDotted = true;
  bool _fIncludeSubscripted = true;
  bool _fIncludePrivate = true;
  Names _fNamesToSkip;
  py::Ref<CIsDefinedSupport> _fIsDefinedSupport;

  PY_COLLECTED(CDestroyable, _fEngine, fNamesUsed, fDefinedNames, fFromFutureNames, _fNamesForKind, _fNamesToSkip,
               _fIsDefinedSupport)

  void Init(py::Ref<CDeduceCore> engine);
  void Find(CBlockFacts& info, bool inst_names, CInferContext& ctx);
  virtual void _MaybeAddSingleName(CBlockFacts& info, const String& name, const InfoBytes& records, CScope& scope,
                                   CInferContext& ctx);
  virtual bool _IsFromFutureImportName(std::string_view record) { return record.starts_with(":f__future__ "); }

  // Absent when there are none. It may be the finder's own set: don't change it.
  Names GetNamesForKind(Py_ssize_t kind) const;
  Names GetNamesForKinds(std::span<const Py_ssize_t> kinds) const;

  template <class T>
  struct FromPython : CDestroyable::FromPython<T> {
    PY_OVERRIDES_WITH(void, _MaybeAddSingleName,
                      (CBlockFacts & info, const String& name, const InfoBytes& records, CScope& scope,
                       CInferContext& ctx),
                      (info, name, records, scope, ctx), (&info, name, records, &scope, &ctx))
    PY_OVERRIDES_WITH(bool, _IsFromFutureImportName, (std::string_view record), (record), (InfoBytes(record)))
  };

 private:
  bool Skips(const CBlockFacts& info, const String& name) const;
  void AddUnderKind(unsigned char kind, const String& name);
};
