// The facts of def lines and type aliases: scopes whose only names are their declared type parameters.
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/analysis_manager.hpp"

namespace {

DeclTypeParams DeclaredTypeParams(const CDeducedTraits& details) {
  const CSingleResolvedInfo& single = details.PrimarySingle();
  if (single.kind() == kGenericTypeAliasKind) return PackedOps().UnpackTypeAlias(single.Text()).params;
  if (single.IsClass()) return PackedOps().UnpackClassInfo(single.Text())->decl_type_params;
  if (single.IsDef())
    return details.Store().Engine().Callables().GetUnpackedDefInfo(details.fPrimarySingle)->decl_type_params;
  return {};
}

// Empty while the enclosing scope has no facts.
Facts BuildPseudoScopeFacts(const CDeducedTraits& details, CInferContext& ctx) {
  py::Ref<CScope> scope(&details.DefinedScope()), parent = scope->Parent();
  Facts enclosing = parent ? details.Store().Engine().GetBlockFacts(*parent, ctx) : nullptr;
  if (!enclosing) return {};

  FactsKey key =
      BlockFactsKey(scope->Unspecialized(), FromAnalysisMgr<"fPrimaryScanName", String>(), scope->Unspecialized());
  Facts facts =
      py::New<CBlockFacts>(key, details.PrimarySingle().ibytes, enclosing->DiskMtime(), enclosing->incomplete);
  for (const py::Ref<CUnpackedDeclTypeParam>& parameter : DeclaredTypeParams(details))
    facts->_SetInfoBytes(parameter->name,
                         PackedOps().PackTypeParameter(parameter->prefix.view(), parameter->expr.view(),
                                                       parameter->default_value.view()));
  if (scope->IsSpecialized()) facts->specialized_scope_name = scope->name;
  facts->FinishedBuilding();
  return facts;
}

}  // namespace

void CDefLineDetails::Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
                           py::Ref<_CDetailsStoreImpl> details_store) {
  CDetailsWithSelfVar::Init(std::move(defined_scope), std::move(primary_single), std::move(parent_details),
                            std::move(details_store));
  _fDefLineBlockFacts = {};
}

Facts CDefLineDetails::GetDefLineBlockFacts(CInferContext& ctx) {
  if (!_fDefLineBlockFacts) _fDefLineBlockFacts = BuildPseudoScopeFacts(*this, ctx);
  return _fDefLineBlockFacts;
}

void CTypeAliasDetails::Init(Term scoped_name_defined, py::Ref<CScope> defined_scope, Answer single,
                             Details parent_details, String definition, py::Ref<_CDetailsStoreImpl> details_store) {
  CDeducedTraits::Init(std::move(defined_scope), std::move(single), std::move(parent_details),
                       std::move(details_store));
  fScopedNameDefined = std::move(scoped_name_defined);
  fDefinition = std::move(definition);
  _fTypeAliasBlockFacts = {};
}

Term CTypeAliasDetails::BoundDefinition(CInferContext& ctx) {
  Term definition = DefinedScope().ExprIn(fDefinition);
  TypeVarSubstitutions bindings = GetTypeVarSubstitionDict(definition->loc);
  if (!fSubscripts) {  // it takes anything, whatever its variables are called
    bindings = TypeVarSubstitutions::New();
    for (const String& name : GetOrderedTypeVars(definition->loc))
      bindings.Set(name, definition->ReplaceName(kTypingModuleSymbolDotAny));
  }
  return Store().Typing().SubstituteBoundTypeVars(definition, bindings, ctx);
}

Facts CTypeAliasDetails::GetTypeAliasBlockFacts(CInferContext& ctx) {
  if (!_fTypeAliasBlockFacts) _fTypeAliasBlockFacts = BuildPseudoScopeFacts(*this, ctx);
  return _fTypeAliasBlockFacts;
}
