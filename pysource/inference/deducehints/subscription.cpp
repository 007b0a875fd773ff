// X[...] where X is something that subscripts specialize, and the calls by which typing makes its aliases.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

std::optional<Answers> CTypingGenericSupport::ResolveTypingGetItem(const Answers& base_resolved, std::string_view part,
                                                                   CScope* subscript_scope, CInferContext& ctx) {
  py::Assert(part.size() > 2 && part.front() == '[' && part.back() == ']');
  py::Ref<CScope> scope(subscript_scope ? subscript_scope : &ctx.ScopeOfWholeExpr());
  if (FindNonNestedByte(InsideBrackets(part), ':') >= 0) return {};  // a slice

  // None has the details of its class, and would make a list that may be None a class that takes no subscripts.
  Answers base = base_resolved;
  base.RemoveIf([](const Answer& single) { return single->IsInstanceWithName("None"); });
  DetailsSet all_details = Engine().Details().GetDetailsSet(base, ctx);
  if (all_details.empty()) return SubscriptDecoratedDefs(base, part, *scope, ctx);

  Answers answers;
  for (const Details& details : all_details) answers.Add(SubscriptDetails(*details, part, *scope, ctx));
  return answers;
}

Answers CTypingGenericSupport::SubscriptDetails(CDeducedTraits& details, std::string_view part, CScope& scope,
                                                CInferContext& ctx) {
  auto* cls = py::NativeOrNull<CClassDetails>(details.self());
  if (!cls && !py::NativeOrNull<CTypeAliasDetails>(details.self())) return {};
  CScope& defined = details.fDefinedScope.For("loc");

  if (SpecialForm form = SpecialFormOf(defined.loc, defined.name);
      form != SpecialForm::kNone && form != SpecialForm::kTuple)
    return _ResolveGetItemForSpecialForm(defined.name, part, scope, ctx);
  if (Places().IsBuiltinLoc(defined.loc) && defined.NameMatches("type", /*ignore_index=*/true))
    return _ResolveGetItemForSpecialForm("Type", part, scope, ctx);
  if (defined.UnspecializedName() == "NamedTuple|0|" && Places().IsTypingLoc(defined.loc)) {
    Location stub = Places().GetTypingPyiLoc();
    return {CreateSingleResolvedForClass(stub ? stub : defined.loc, ScopeName(StrConcat({"NamedTuple|0|", part})))};
  }
  if (cls && !cls->fIsSubscriptable) return {};
  Answer specialized = SpecializeGeneric(details, part, scope, ctx);
  return specialized ? Answers{specialized} : Answers();
}

// What has its types already takes no others; list[T] does.
Answer CTypingGenericSupport::SpecializeGeneric(CDeducedTraits& generic, std::string_view part, CScope& scope,
                                                CInferContext& ctx) {
  if (String given = generic.fSubscripts)
    if (!_AreAllSubscriptsUnboundTypeVars(given, nullptr, nullptr, ctx, ctx.fWholeExpr ? nullptr : &scope)) return {};
  py::Ref<CScope> around = generic.fDefinedScope->Parent();
  return generic.Specialize(String(_PrefixSubscripts(part, around.For("loc"), ctx, &scope)), ctx);
}

// The source of typing defines most special forms as decorated functions.
std::optional<Answers> CTypingGenericSupport::SubscriptDecoratedDefs(const Answers& defs, std::string_view part,
                                                                     CScope& scope, CInferContext& ctx) {
  OrderedSet<std::string_view> names;
  for (const Answer& single : defs) {
    if (!single->IsDef() || !Places().IsTypingLoc(single->loc())) continue;
    DefRecord def = SplitDefRecord(single->Text());
    if (InfoContains(def.decorators, "_SpecialForm")) names.Add(def.scope_name);
  }
  if (names.empty()) return {};
  py::Ref<CScope> written_in(ctx.fWholeExpr ? &ctx.ScopeOfWholeExpr() : &scope);
  Answers answers;
  for (std::string_view name : names) answers.Add(_ResolveGetItemForSpecialForm(name, part, *written_in, ctx));
  return answers;
}

bool CTypingGenericSupport::_AreAllSubscriptsUnboundTypeVars(std::string_view get_item_trailer,
                                                             const TypeVarNames* non_typevars,
                                                             const TypeVarNames* bound_typevars, CInferContext& ctx,
                                                             CScope* scope) {
  py::Ref<CScope> written_in(scope ? scope : &ctx.ScopeOfWholeExpr());
  for (std::string_view piece : SplitAtCommas(InsideBrackets(get_item_trailer))) {
    String text(piece);
    if ((non_typevars && non_typevars->Contains(text)) || (bound_typevars && bound_typevars->Contains(text)))
      return false;
    Term term = Engine()._UnwrapTermAndPopPrefixes(written_in->ExprIn(text));
    if (!IsTypeVar(term, ctx)) return false;
    std::optional<Answers> binding = Engine()._ResolveKnownTypeVarBinding(term, /*type_hint_context=*/false, ctx);
    if (binding && !binding->empty()) return false;
  }
  return true;
}

bool CTypingGenericSupport::IsSpecializedTupleInstanceSingle(const Answer& single) {
  if (!single->IsInstanceWithName("tuple") && !single->IsInstanceWithName("Tuple")) return false;
  py::Ref<CScope> cls = single->GetClassScope();
  if (!cls || !cls->IsSpecialized()) return false;
  std::string_view name = CutSuffixes(cls->name).plain;
  return Places().IsBuiltinLoc(cls->loc) ? name == "tuple" : name == "Tuple" && Places().IsTypingLoc(single->loc());
}

// ---- List = _alias(list, 1)

std::optional<Answers> CTypingGenericSupport::GetResolvedForTypingPrimitiveCall(const Answer& call_info,
                                                                                std::string_view trailer, CScope& scope,
                                                                                CInferContext& ctx) {
  if (!Places().IsTypingLoc(call_info->loc())) return {};
  ScopeName callee = call_info->GetDefinedScopeName();
  if (!callee) py::NoneHasNo("endswith");
  if (callee.ends_with(".__init__|0|") || callee.ends_with(".__new__|0|")) callee = ParentScopeName(callee);
  if (callee != "_SpecialGenericAlias|0|" && callee != "_alias|0|") return {};  // the latter is a def before 3.9

  TextPieces arguments = SplitAtCommas(InsideBrackets(trailer));
  if (arguments.empty() || arguments[0].empty()) return {};
  if (std::optional<Answers> from_stub = _TypedAliasClassFromPyi(arguments[0], ctx)) return from_stub;
  return Engine().Resolve(scope.ExprIn(arguments[0]), ctx);
}

// collections.abc.Mapping has its type variables only in the stub of typing.
std::optional<Answers> CTypingGenericSupport::_TypedAliasClassFromPyi(std::string_view target_expr,
                                                                      CInferContext& ctx) {
  String name(StripStr(target_expr.substr(target_expr.rfind('.') + 1)));
  Location typing = Places().GetTypingLoc();
  if (!typing || !PyUnicode_IsIdentifier(name.get())) return {};
  LookupResults found =
      Engine().LookupName(GlobalScope(typing)->ExprIn(name), ctx, {.pyi_file_only = true, .use_primary_loc = false});
  for (const Answer& single : CSingleResolvedIter(found, Engine(), ctx, &ClassOrDefInfoOnly()))
    if (single->IsClass()) return Answers{single};
  return {};
}
