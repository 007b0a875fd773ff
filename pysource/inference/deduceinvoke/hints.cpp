// What the hint of a parameter means, worked out when it is needed.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/placestash/placestash.hpp"

// It is read as an expression, so that it gives classes and not their instances.
_CHintInfo::_CHintInfo(const Term& hint, GroupLink group)
    : term(CTypingGenericSupport::WithoutQuotes(hint->type_hint ? hint->ReplaceTypeHint(false) : hint)),
      group(std::move(group)) {}

bool _CHintInfo::MayKeep(CInferContext& sub_ctx) {
  if (sub_ctx.fIncomplete || sub_ctx.abandoned) return false;
  return !group || !*group || (*group)->AddDependencies(sub_ctx);
}

DetailsSet _CHintInfo::GetDetailsSet(CDetailsStore& details_store, CInferContext& ctx) {
  if (details_set) return *details_set;
  SubContext sub(ctx);
  bool rests_on_all = is_resolved;
  DetailsSet details = details_store.GetHintDetailsSet(resolved.value_or(Answers()), sub);
  if (rests_on_all && MayKeep(sub)) details_set = details;
  return details;
}

_CHintInfo& CCallableSupport::Resolved(_CHintInfo& hint, CInferContext& ctx) {
  if (std::exchange(hint.is_from_python, false)) Interpret(hint);
  if (hint.is_resolved) return hint;
  SubContext sub(ctx);
  Answers resolved = hint.term.For("name").name.empty() ? Answers() : Typing().ResolveAsType(hint.term, sub);
  if (hint.is_resolved) return hint;  // by a call that the hint itself holds
  hint.resolved = std::move(resolved);
  hint.is_slice = _AnyBuiltinSliceInResolved(*hint.resolved, /*find_class=*/true, /*find_instance=*/false);
  Interpret(hint);
  hint.opened = OpenAlias(hint, sub);
  hint.is_resolved = hint.MayKeep(sub);
  return hint;
}

static bool HoldsAlias(const Answers& resolved) {
  return std::ranges::count(resolved, kGenericTypeAliasKind, &CSingleResolvedInfo::kind) > 0;
}

// Only where a variable may be a member itself, as in T | list[T]: other aliases are compared by the classes in them.
HintInfo CCallableSupport::OpenAlias(const _CHintInfo& hint, CInferContext& ctx) {
  if (hint.resolved->size() != 1 || !HoldsAlias(*hint.resolved)) return {};
  auto alias = DetailsAs<CTypeAliasDetails>(Store().GetDetails(hint.resolved->front(), ctx));
  if (!alias) return {};
  Term definition = alias->BoundDefinition(ctx)->UnwrapAndPopPrefixes();
  Answers members = Engine().Resolve(definition, ctx);
  return Typing().IsTypeVar(members) || HoldsAlias(members) ? py::New<_CHintInfo>(definition, hint.group) : nullptr;
}

void CCallableSupport::Interpret(_CHintInfo& hint) {
  Answers resolved = hint.resolved.value_or(Answers());
  auto is_slice = [&](const Answer& single) { return IsBuiltinSlice(single, true, true); };
  hint.is_only_slice = hint.is_slice && std::ranges::all_of(resolved, is_slice);
  hint.SetTypeVarInfo(Typing().GetTypeVarInfo(hint.term, resolved));

  hint.union_members.clear();
  bool is_union_with_alias = resolved.size() > 1 && HoldsAlias(resolved);
  if (!(hint.type_var_info || is_union_with_alias) || !hint.term) return;
  // Subscripted and yet a variable is only Optional[T], Union[T, int] or their like.
  TextPieces members = Typing().SplitPossibleVbarUnion(hint.term->name);
  if (members.empty()) members = Typing().SplitHintNameFromPossibleSubscripts(hint.term->name).terms.value_or(members);
  for (std::string_view member : members)
    hint.union_members.push_back(
        py::New<_CHintInfo>(hint.term->scope->ExprIn(member)->UnwrapAndPopPrefixes(), hint.group));
}

void _CHintInfo::SetTypeVarInfo(py::Ref<CTypeVarInfo> info) {
  type_var_info = std::move(info);
  type_var_limits.clear();
  if (!type_var_info) return;
  auto add_limit = [&](const String& text) {
    CScope& declared_in = type_var_info->single.For("scope").scope.For("ExprIn");
    type_var_limits.push_back(py::New<_CHintInfo>(declared_in.ExprIn(text), group));
  };
  if (type_var_info->constraint_list) std::ranges::for_each(*type_var_info->constraint_list, add_limit);
  else if (type_var_info->upper_bound) add_limit(type_var_info->upper_bound);
  else if (type_var_info->loose_bound) add_limit(type_var_info->loose_bound);
}

TypeVarNames CCallableSupport::TypeVarsOf(_CHintInfo& hint, CInferContext& ctx) {
  if (hint.has_typevar_names) return hint.typevar_names;
  SubContext sub(ctx);
  hint.typevar_names = _FindTypeVars(hint.term, sub);
  hint.has_typevar_names = hint.MayKeep(sub);
  return hint.typevar_names;
}

TypeVarNames CCallableSupport::_FindTypeVars(const Term& hint_term, CInferContext& ctx) {
  TypeVarNames names, seen;
  Typing()._AddTypeVarNamesFromTypeExpr(hint_term.For("name").name, *hint_term->scope, names, seen, ctx);
  return names;
}

bool CCallableSupport::IsBuiltinSlice(const Answer& single, bool find_class, bool find_instance) {
  return ((find_class && single->IsClass("slice")) || (find_instance && single->IsInstanceWithName("slice"))) &&
         Places().IsBuiltinLoc(single->loc());
}

bool CCallableSupport::_AnyBuiltinSliceInResolved(const Answers& resolved, bool find_class, bool find_instance) {
  return std::ranges::any_of(resolved,
                             [&](const Answer& single) { return IsBuiltinSlice(single, find_class, find_instance); });
}
