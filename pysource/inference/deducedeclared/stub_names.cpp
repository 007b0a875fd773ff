// What a stub says about the names that it binds: __all__, @type_check_only, ClassVar.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"

// Empty until Start in the module's set-up fills it.
py::Variable _kTypeHintOnly;

py::SetOf<String> CIsDefinedSupport::NamesInAll(const Location& pyi_loc, CBlockFacts& info, CInferContext& ctx) {
  // __all__ speaks only of a module's own names, so inside a class or def the stub isn't asked.
  if (!info.key->for_scope->IsTopLevelModule()) return {};
  if (py::SetOf<String> known = _fAllNamesForTypeshedLoc.Get(pyi_loc)) return known;
  py::SetOf<String> names = Engine()._GetAllValueForLoc(pyi_loc, &info, ctx);
  // Typeshed doesn't change. But no names may only mean that the question was cut short.
  if (names && pyi_loc && Places().IsTypeshedPyi(pyi_loc)) _fAllNamesForTypeshedLoc.Set(pyi_loc, names);
  return names;
}

// Goes from cheap to dear: first whether there is a decorator at all, then its spelling, and only
// for stubs outside typeshed what it resolves to.
bool CIsDefinedSupport::IsTypeCheckOnly(const InfoBytes& compound_ibytes, const Location& pyi_loc, CInferContext& ctx) {
  const _CPackedOps& ops = PackedOps();
  if (!ops.HasDecorator(compound_ibytes)) return false;
  if (!pyi_loc || Places().IsTypeshedPyi(pyi_loc))  // nowhere to resolve it, or known to write it plainly
    return ops.HasDecoratorNamed(compound_ibytes, "type_check_only") ||
           ops.HasDecoratorNamed(compound_ibytes, "typing.type_check_only");

  // Asks for a def of that name in typing itself, so "from typing import type_check_only as tco"
  // is recognized under its new name, and a def of the same name elsewhere isn't.
  auto is_the_decorator = [&](const Answer& single) {
    if (!single->IsDef() || !Places().IsTypingLoc(single->loc())) return false;
    py::Ref<CScope> defined = single->GetDefinedScope();
    return defined && defined->NameMatches("type_check_only", /*ignore_index=*/true);
  };
  // pyi_loc can't be empty here, as the branch above has returned for that. Decorators are
  // resolved in the stub's global scope because the stub is where they are written.
  py::Ref<CScope> stub = GlobalScope(pyi_loc);
  return std::ranges::any_of(ops.DecoratorNames(compound_ibytes), [&](std::string_view decorator) {
    py::Ref<CResolveResult> result = Engine().ResolveToResult(stub->ExprIn(decorator), ctx);
    return std::ranges::any_of(result->resolved, is_the_decorator);
  });
}

// Only a subscripted hint counts: "x: ClassVar[int]" gives true, while a bare "x: ClassVar" is
// turned away by the bracket tests.
bool CIsDefinedSupport::HasClassVarHint(const InfoBytes& compound_ibytes, const py::Ref<CScope>& default_scope,
                                        const tIsDefinedLoopData& seen, CInferContext& ctx) {
  if (!seen.hint_set_seen && !seen.hint_set_seen_in_pyi) return false;
  // Without a bracket anywhere in the records no hint can have one, which spares most names the
  // walk and the resolving.
  if (!InfoContains(compound_ibytes, "[")) return false;
  const CKindFilter* hints_only = py::Native<CKindFilter>(_kTypeHintOnly.get());
  for (const Answer& single :
       CSingleResolvedIter(compound_ibytes, default_scope.For("loc"), Engine(), ctx, hints_only)) {
    TextPiece hint = single->GetTypeHintBytes();
    // Asked again for each hint, since the bracket found above may belong to another record.
    if (!InfoContains(hint, "[")) continue;
    String form = Engine().Typing().GetSpecialFormCanonicalName(single->scope->ExprIn(hint), ctx);
    // The canonical name is compared, so ClassVar imported under another name is found too, and
    // the subscripts are ignored so that they can't spoil the match.
    if (form && ScopeNameOps().NamesMatch(form, "ClassVar", /*ignore_index=*/true, /*ignore_subscripts=*/true))
      return true;
  }
  return false;
}
