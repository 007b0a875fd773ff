// The details of type aliases. Each name that leads to one, with each list of subscripts, has a pseudo scope of its
// own.
#include <algorithm>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"

namespace {

bool IsAssignment(const Answer& single) {
  return single->kind() == kExpressionEquivKind || single->kind() == kPlainEquivKind;
}

}  // namespace

// Answers null for a name that leads to no alias, and stores that as None so that the next call
// needn't search again.
py::Ref<CTypeAliasDetails> _CDetailsStoreImpl::GetTypeAliasDetailsForName(const Term& scoped_name, CInferContext& ctx) {
  py::Assert(!scoped_name->name.empty());
  py::Ref<CContextAwareCache> cache(&_fTypeAliasDetailsCache.For("FindCachedResult"));
  // fIgnoreCache skips only the lookup. What is then found is still stored below.
  if (!ctx.fIgnoreCache)
    if (py::Object cached = cache->FindCachedResult(scoped_name, &ctx))  // None too: most names are no aliases
      return py::As<py::Ref<CTypeAliasDetails>>(cached);

  // The search gets a context of its own, with this name as the whole expression. The same context
  // goes to StoreCachedResult, as it is the one that knows whether this search was incomplete.
  SubContext sub(ctx);
  sub->SetWholeExpr(scoped_name, false);
  py::Ref<CTypeAliasDetails> details = _FindTypeAliasDetails(scoped_name, sub);
  if (sub->fIncomplete) sub->Log("Incomplete in GetTypeAliasDetailsForName: %r", scoped_name);
  cache->StoreCachedResult(scoped_name, py::Object::Share(details.OrNone()), sub);
  return details;
}

py::Ref<CTypeAliasDetails> _CDetailsStoreImpl::_FindTypeAliasDetails(const Term& scoped_name, CInferContext& ctx) {
  const py::Ref<CScope>& scope = scoped_name->scope;
  // Suffixes are cut off before resolving: for Pair[int] it is Pair that is looked up. The full
  // name comes back in the pseudo scope below.
  Answers resolved = Engine().Resolve(scope->ExprIn(SplitSuffixes(scoped_name->name).name), ctx);
  // The first answer of this kind is taken. A name that resolves only to plain assignments gets no
  // details here.
  const Answer* alias = std::ranges::find(resolved, kGenericTypeAliasKind, &CSingleResolvedInfo::kind);
  if (alias == resolved.end()) return {};

  // Made from the name with its subscripts, so Pair[int] and Pair[str] don't share a scope or its
  // type variables.
  py::Ref<CScope> pseudo_scope = scope->ChildTypeAliasScope(scoped_name->name);
  // The parent is that of the scope where the name is used, which needn't be where the alias is
  // defined.
  Details parent = GetDetails(scope, ctx);
  auto type_vars = py::New<_CSingleFileTypeVarInfo>();
  type_vars->Init(pseudo_scope->loc, _GetTypeAliasOrderedTypeVars(*alias, parent, ctx), false, parent,
                  pseudo_scope->LeafSubscripts().ToStr());
  auto details = py::New<CTypeAliasDetails>();
  details->Init(scoped_name, pseudo_scope, *alias, parent, _GetTypeAliasDefinition(*alias),
                py::Ref<_CDetailsStoreImpl>(this));
  // The type variables must be in place before _Finalize, which closes the filling of the details.
  details->_AddSingleFileDetails(type_vars);
  details->_Finalize();
  return details;
}

// Each kind packs its text differently and needs its own unpacker. Any other kind is a mistake of
// the caller and meets the assertion.
String _CDetailsStoreImpl::_GetTypeAliasDefinition(const Answer& single) {
  switch (single->kind()) {
    case kGenericTypeAliasKind:
      return String(PackedOps().UnpackTypeAlias(single->Text()).definition);
    case kExpressionEquivKind:
      return PackedOps().UnpackExpression(single->Text()).ToStr();
    case kPlainEquivKind:
      return PackedOps().UnpackPlainEquiv(single->Text()).ToStr();
  }
  py::Assert(false);
  return String("");
}

// "type Pair[T] = tuple[T, T]" declares its variables, so they are read off the statement and
// parent_details isn't looked at. An assignment declares none, so its definition is searched for
// them.
std::vector<String> _CDetailsStoreImpl::_GetTypeAliasOrderedTypeVars(const Answer& single,
                                                                     const Details& parent_details,
                                                                     CInferContext& ctx) {
  if (single->kind() == kGenericTypeAliasKind)
    return _FindTypeParamsNames(PackedOps().UnpackTypeAlias(single->Text()).params);
  py::Assert(IsAssignment(single));
  if (!IsAssignment(single)) return {};

  // Pair = tuple[T, T] has the variables that it uses, unless a class or def around it binds them.
  py::Ref<CScope> scope = parent_details ? parent_details->fDefinedScope : single->scope->ModuleScope();
  // Only seen gets the initial value and ordered starts empty. Names already bound outside thus
  // count as met: inside a class generic in T, "Pair = dict[T, U]" yields just U.
  TypeVarNames ordered, seen = TypeVarsBoundBy(parent_details, single->loc());
  Typing()._AddTypeVarNamesFromTypeExpr(_GetTypeAliasDefinition(single), scope.For("ExprIn"), ordered, seen, ctx);
  return {ordered.begin(), ordered.end()};
}
