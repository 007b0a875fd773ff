/*
 * Gives the names assigned in an enum class body the type of the enum itself, both for attribute
 * access and for completions. Both operations filter their answers through the same test for enum
 * classes, then ask one lookup whether a name is a member. Answers that turn out to be theirs are
 * noted or removed, and the rest stay for the engine. Under Python 2 nothing here finds a member.
 */
#include "pysource/inference/deducequirks/enums.hpp"

#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deduceframe/resolve_result.hpp"

Details _CEnumSupport::DetailsIfEnum(const Answer& single, CInferContext& ctx) const {
  if (single->kind() != kClassKind || !HasEnums() || Places().IsBuiltinLoc(single->loc())) return {};
  return Engine().Details().GetClassDetailsIfEnumSubClass(single, ctx);
}

Term _CEnumSupport::_GetFullyScopedForEnumValue(CDeducedTraits& cls_details, std::string_view name,
                                                CInferContext& ctx) {
  if (!HasEnums()) return {};
  py::Ref<CScope> cls = cls_details.fDefinedScope;
  // A dot is added only when absent, so "RED" and ".RED" both look up ".RED" in the class.
  Term attribute = cls.For("ExprIn").ExprIn(StrConcat({name.starts_with('.') ? "" : ".", name}));
  LookupResults places = Engine().LookupName(attribute, ctx, {.non_none_only = true});

  const CKindFilter* statements = py::Native<CKindFilter>(_kDefClassImportKindFilter.get());
  // A name that resolves to a def, a class or an import is a method or nested definition of the
  // enum, not a member.
  if (CSingleResolvedIter(places, Engine(), ctx, statements).GetNext()) return {};

  for (const LookupResult& place : places) {
    if (place.name->scope == cls) return place.name;
    // The name was found in another scope, so it counts only if that scope is itself an enum
    // class.
    py::Ref<CResolveResult> owner = Engine().ResolveToResult(place.name->scope->AsExpr(), ctx);
    if (Engine().Details().GetClassDetailsIfEnumSubClass(owner->resolved, ctx)) return place.name;  // not a mixin's
  }
  return {};
}

HandlerAnswer _CEnumSupport::ResolveGetAttr(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                                            Consumed& consumed) {
  HandlerAnswer answer;
  for (const Answer& single : left_resolved) {
    Details details = DetailsIfEnum(single, ctx);
    Term member = details ? _GetFullyScopedForEnumValue(*details, trailer, ctx) : nullptr;
    Location typing = member ? Places().GetTypingLoc() : nullptr;
    // Without a member the answer is not consumed, so ordinary attribute lookup still gets its
    // turn.
    if (!typing) continue;
    consumed.push_back(single);
    String hint = Typing()._PrefixSingleExpr(member, *GlobalScope(typing), ctx, /*in_literal=*/true);
    ScopeName literal(StrConcat({"Literal[", hint ? hint.view() : "None", "]"}));
    AddTo(answer, {CreateSingleResolvedForInstance(typing, literal)});
  }
  return answer;
}

void _CEnumSupport::AddCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) {
  Consumed handled;
  for (const Answer& single : resolved)
    if (Details details = DetailsIfEnum(single, ctx)) {
      handled.push_back(single);
      builder.AddNamesOfScopes(single, ctx);
      MarkMembers(*details, builder, ctx);
    }
  // Removal waits for the end of the loop above, which walks the same set.
  for (const Answer& single : handled) resolved.Remove(single);
}

void _CEnumSupport::MarkMembers(CDeducedTraits& cls_details, CompletionsTarget& builder, CInferContext& ctx) {
  for (const String& name : builder.NamesSoFar()) {
    if (name.starts_with("__")) continue;
    if (Term member = _GetFullyScopedForEnumValue(cls_details, name, ctx))
      builder.SetAsInstance(name, CreateSingleResolvedForInstance(member->loc, member->scope_name));
  }
}
