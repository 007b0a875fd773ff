// Properties, which as attributes read as what their getter returns: a def under property or a class that acts like
// it, and x = property(get_x).
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"

namespace {

constexpr std::string_view kProperty = "property";

bool IsPropertyClass(CDeduceCoreImpl& engine, const Answers& decorator, CInferContext& ctx) {
  if (std::ranges::none_of(decorator, [](const Answer& single) { return single->IsClass(); })) return false;
  py::Ref<CClassDetails> cls = engine.Details().GetClassDetails(decorator, ctx);
  if (!cls) return false;
  Scopes known;
  for (py::Ref<CScope> scope : engine.Places().GetKnownPropertyClassScopes()) known.Add(scope);
  return bool(cls->FindMatchingClassDetails(known, false));
}

bool CallsProperty(CDeduceCoreImpl& engine, const Answer& single, CInferContext& ctx) {
  return single->IsPlainEquiv() && single->Text().starts_with("property(") &&
         engine.IsNameBuiltin(FullyScopedNameWithScope(single->scope, kProperty), ctx);
}

void AddReturnsOfFirstArgument(CDeduceCoreImpl& engine, Answers& resolved, const Answer& call, CInferContext& ctx) {
  String arguments(call->Text().substr(kProperty.size()));
  py::Ref<CArgTextInfo> getter = ParseSingleInvokeArg(arguments, 0);
  if (!getter || !getter->value) return;
  for (const Answer& def : engine.Resolve(call->scope->ExprIn(getter->value), ctx))
    if (def->IsDef()) resolved.Add(engine.Resolve(def->GetDefinedScope()->ExprIn(String::Constant<"return">()), ctx));
}

}  // namespace

CDeduceCoreImpl::PropertyPart CDeduceCoreImpl::PropertyPartOf(const Answer& def, CInferContext& ctx) {
  if (!def->IsDef()) return PropertyPart::kNone;
  for (std::string_view decorator : SplitDecorators(SplitDefRecord(def->Text()).decorators)) {
    if (decorator.ends_with(".getter")) return PropertyPart::kGetter;
    if (decorator.ends_with(".setter") || decorator.ends_with(".deleter")) return PropertyPart::kSetterOrDeleter;
    // Unspecialized, so that list[int] and list[str] share the answer.
    Term term = FullyScopedNameWithScope(def->GetDefinedScope().For("Parent").Unspecialized()->Parent(), decorator);
    if (IsPropertyClass(*this, ResolveToResult(term, ctx)->resolved, ctx)) return PropertyPart::kGetter;
  }
  return PropertyPart::kNone;
}

// @Base.size.setter in a subclass adds to the property there.
Answers CDeduceCoreImpl::_ResolvePropertyOfBase(const Answer& setter_or_deleter, CInferContext& ctx) {
  Answers values;
  for (std::string_view decorator : SplitDecorators(SplitDefRecord(setter_or_deleter->Text()).decorators)) {
    std::string_view property = decorator.substr(0, decorator.rfind('.'));
    if (property.find('.') != property.npos)
      values.Add(Resolve(setter_or_deleter->GetDefinedScope().For("Parent").Parent()->ExprIn(property), ctx));
  }
  return values;
}

bool CDeduceCoreImpl::IsSingleResolvedProperty(const Answer& single, CInferContext& ctx) {
  return PropertyPartOf(single, ctx) != PropertyPart::kNone || CallsProperty(*this, single, ctx);
}

bool CDeduceCoreImpl::_AddResolvedsForProperty(Answers& resolved, const Answer& single, CInferContext& ctx) {
  if (CallsProperty(*this, single, ctx)) {
    AddReturnsOfFirstArgument(*this, resolved, single, ctx);
    return true;
  }
  PropertyPart part = PropertyPartOf(single, ctx);
  if (part == PropertyPart::kGetter) resolved.Add(_ResolveCall({ResolveResult({single})}, "()", ctx)->resolved);
  return part != PropertyPart::kNone;
}
