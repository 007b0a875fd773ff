// One trailer applied to what stands before it. Types that mean more than their records say are asked first.
#include "binding/by_name.hpp"
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecore/term_text.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/inference/deducequirks/deducequirks.hpp"
#include "pysource/records/namefacts/expression_text.hpp"

namespace {

// Empty for what has no attributes.
py::Ref<CScope> ScopeOfAttributes(const Answer& owner) {
  switch (owner->kind()) {
    case kTypeHintKind:
    case kInferredTypeHintKind:
      return {};
    case kModuleKind:
      return owner->scope;
    case kClassKind:
    case kFunctionKind:
    case kMethodKind:
    case kUnboundMethodKind:
      return owner->GetDefinedScope();
    case kInstanceKind:
      return owner->GetInstanceScope();
    case kTypedLiteralKind:
      return owner->ClassNameMatches("None") ? nullptr : owner->GetInstanceScope();
    default:
      py::Print(py::Format("_ResolveGetAttr(): why? %S", owner.get()));
      return owner->scope;
  }
}

// Not `super().make()`, which needn't be of the object itself.
bool IsSuper(const Term& term) {
  return term && term->name.starts_with("super(") && CutLastTrailer(term->name).before == "super";
}

// "[i, 1:]" as what __getitem__ is called with: one object, here a tuple with a slice.
std::string AsArguments(std::string_view subscript) {
  auto object = [](std::string_view item) { return FindNonNestedByte(item, ':') >= 0 ? "slice()" : std::string(item); };
  std::string_view inside = subscript.substr(1, subscript.size() - 2);
  if (FindNonNestedByte(inside, ',') < 0) return "(" + object(inside) + ")";
  std::string items;
  for (std::string_view item : SplitSubscripts(subscript)) items += object(item) + ",";
  return "((" + items + "))";
}

// As `class Model(metaclass=ModelBase)` names it, or the nearest base that does. Empty for a mere type.
Term MetaclassOf(CDeduceCoreImpl& engine, const Answer& cls, CInferContext& ctx) {
  constexpr std::string_view kKeyword = "metaclass=";
  auto details = cls->IsClass() ? engine.Details().GetClassDetails(cls, ctx) : nullptr;
  if (!details) return {};
  std::vector<Details> hierarchy{details};
  for (const Details& base : details->fAllBaseDetailsList) hierarchy.push_back(base);
  for (const Details& type : hierarchy) {
    if (!type || !type->PrimarySingle().IsClass()) continue;
    String bases = PackedOps().UnpackClassInfo(type->PrimarySingle().Text())->bases_text;
    for (std::string_view item : SplitArguments(bases))
      if (item.starts_with(kKeyword)) return type->DefinedScope().Parent()->ExprIn(item.substr(kKeyword.size()));
  }
  return {};
}

// A class is an object of its metaclass, and that one's methods are bound to it.
Answers MethodsOfMetaclass(CDeduceCoreImpl& engine, const Answers& values, std::string_view name, CInferContext& ctx) {
  Answers bound;
  for (const Answer& cls : values)
    if (Term metaclass = MetaclassOf(engine, cls, ctx))
      for (const Answer& method : engine.Resolve(metaclass->ReplaceName(StrConcat({metaclass->name, name})), ctx))
        if (method->IsUnboundMethod()) bound.Add(CCallableSupport::BindTo(*cls->GetDefinedScope(), method));
  return bound;
}

// Beside a class, Any and Never tell nothing. Nor does a protocol such as SupportsDunderLT, which stands for a type
// variable that nothing has bound. Beside None alone they stay, since Any | None may be anything.
void RemoveWhatSaysNothing(Answers& given, CDeduceCoreImpl& engine) {
  auto says_nothing = [&](const Answer& value) {
    const SpecialForm form = engine.Typing().SpecialFormOf(value);
    if (form == SpecialForm::kAny || form == SpecialForm::kNever) return true;
    std::string_view name = value->ClassName();
    return name.substr(name.starts_with('_')).starts_with("Supports") && engine.Places().IsStdlibModule(value->loc());
  };
  if (std::ranges::any_of(given, [&](const Answer& value) { return !value->IsNone() && !says_nothing(value); }))
    given.RemoveIf(says_nothing);
}

}  // namespace

Result CDeduceCoreImpl::WithFewVariants(const Result& values, size_t objects) {
  constexpr size_t kFew = 6, kFewOfStdlib = 20;
  if (values->resolved.size() <= kFew) return values;
  OrderedMap<py::Ref<CScope>, Answers> by_class;
  for (const Answer& value : values->resolved)
    if (value->IsInstance(/*include_literals=*/false)) by_class[value->scope->UnspecializedLeaf()].Add(value);
  Answers few = values->resolved;
  for (const auto& [cls, variants] : by_class) {
    const bool is_of_stdlib = Places().IsStdlibModule(cls->loc);
    const size_t most = std::max(objects, is_of_stdlib ? kFewOfStdlib : kFew);
    if (variants.size() <= most) continue;
    few.RemoveIf([&](const Answer& value) { return variants.Contains(value); });
    if (is_of_stdlib) few.Add(variants | std::views::take(most));
    else few.Add(CreateSingleResolvedForInstance(cls));
  }
  return few.size() < values->resolved.size() ? ResolveResult(std::move(few)) : values;
}

Result CDeduceCoreImpl::_ResolveGetAttr(const TrailerBase& base, std::string_view part, CInferContext& ctx) {
  if (part.size() < 2 || part.front() != '.') return NoAnswers();
  Answers owners = TypingReplaced(base, ctx);
  if (ctx.fLoggingEnabled) ctx.Log("ResolveGetAttr %r of %r", part, Frozen{owners});

  SpecialCased special = SpecialCases().ResolveGetAttr(owners, part, ctx);
  Answers found = std::move(special.answer).value_or(Answers());
  String attribute(part);
  for (const Answer& owner : special.remaining) {
    py::Ref<CScope> scope = ScopeOfAttributes(owner);
    if (!scope || !scope->loc) continue;
    Term term = scope->ExprIn(attribute);
    Answers values = Resolve(term, ctx);
    found.Add(values.empty() ? GivenByGetattr(owner, term, ctx) : values);
  }
  if (IsSuper(base.term)) found = BoundToReceiver(found, base.term->scope, ctx);
  // Where a subclass has `_shop = None`, an inherited method still knows what it sets there itself.
  if (base.term && base.term->scope->IsLeafSpecialized() && !found.empty() &&
      std::ranges::all_of(found, &CSingleResolvedInfo::IsNone))
    found.Add(Resolve(base.term->scope->UnspecializedLeaf()->ExprIn(StrConcat({base.term->name, part})), ctx));
  // A def that yields is known as an Iterator, async or not.
  if (found.empty() && part == ".__aiter__") return _ResolveGetAttr(base, ".__iter__", ctx);
  if (found.empty() && part == ".__anext__") return _ResolveGetAttr(base, ".__next__", ctx);
  return ResolveResult(std::move(found));
}

Answers CDeduceCoreImpl::GivenByGetattr(const Answer& owner, const Term& attribute, CInferContext& ctx) {
  constexpr std::string_view kGetter = ".__getattr__";
  if (attribute->name.starts_with(".__")) return {};
  Answers getters = owner->IsInstance(/*include_literals=*/false)
                        ? Resolve(attribute->ReplaceName(String(kGetter)), ctx)
                        : MethodsOfMetaclass(*this, {owner}, kGetter, ctx);
  bool takes_few_names = false;  // as with `name: Literal["objects"]`
  getters.RemoveIf([&](const Answer& def) {
    py::Ref<CDefInfo> info = Callables().GetUnpackedDefInfo(def);
    if (!info || !info->return_hint) return true;
    for (const auto& parameter : info->arg_info_list) takes_few_names |= InfoContains(parameter->type_hint, "Literal[");
    return false;
  });
  if (getters.empty() || !LookupName(attribute, ctx, {.non_none_only = true}).empty()) return {};

  SubContext call(ctx);
  call->SetWholeExpr(attribute, false);
  String arguments = StrConcat({"(\"", attribute->name.view().substr(1), "\")"});
  Answers given;
  for (const Answer& def : Callables().FindMatchingCallables(getters, arguments, !takes_few_names, call))
    _AddResolvedsForSingleCallable(given, def, arguments, call);
  return given;
}

Answers CDeduceCoreImpl::BoundToReceiver(const Answers& methods, const py::Ref<CScope>& scope, CInferContext& ctx) {
  Answers bound;
  for (const Answer& receiver : ReceiverOf(scope, ctx))
    if (py::Ref<CScope> object = ScopeOfAttributes(receiver))
      for (const Answer& method : methods)
        bound.Add(method->IsBoundMethod() ? Callables().MakeBoundMethod(method, *object, ctx) : method);
  return bound.empty() ? methods : bound;
}

Result CDeduceCoreImpl::_ResolveGetItem(const TrailerBase& base, std::string_view part, CScope* subscript_scope,
                                        CInferContext& ctx) {
  if (part == kIterationSubscriptStr) return _ResolveIterItem(base, ctx);
  const Answers& subscripted = base.result.For("resolved").resolved;
  std::optional<Answers> specialized = Typing().ResolveTypingGetItem(subscripted, part, subscript_scope, ctx);
  // Nothing subscripts a def: above `def list()`, `Cats = list[Cat]` is of the type outside.
  if (specialized && specialized->empty() && base.term && std::ranges::any_of(subscripted, &CSingleResolvedInfo::IsDef))
    if (Answers types = TypesOutside(*base.term->scope, base.term, ctx); !types.empty())
      return _ResolveGetItem({ResolveResult(std::move(types))}, part, subscript_scope, ctx);
  if (specialized && specialized->empty())
    if (Answers methods = MethodsOfMetaclass(*this, subscripted, ".__getitem__", ctx); !methods.empty())
      return _ResolveCall({ResolveResult(std::move(methods))}, AsArguments(part), ctx);
  if (specialized) return ResolveResult(std::move(*specialized));

  SpecialCased special = SpecialCases().ResolveGetItem(TypingReplaced(base, ctx), part, ctx);
  Answers found = std::move(special.answer).value_or(Answers());
  Result getitem = _ResolveGetAttr({ResolveResult(special.remaining, special.remaining)}, ".__getitem__", ctx);
  if (!getitem->resolved.empty()) found.Add(_ResolveCall({getitem}, AsArguments(part), ctx)->resolved);
  return ResolveResult(std::move(found));
}

Result CDeduceCoreImpl::_ResolveCall(const TrailerBase& base, std::string_view trailer, CInferContext& ctx) {
  if (trailer.size() < 2 || trailer.front() != '(' || trailer.back() != ')') return NoAnswers();
  Answers callees = TypingReplaced(base, ctx), found = ResultsOfCallables(base.result->resolved, ctx);
  if (callees.empty()) return ResultUnlessEmpty(std::move(found));

  SpecialCased special = SpecialCases().ResolveCall(callees, trailer, ctx);
  if (special.answer) return ResolveResult(std::move(*special.answer));

  Answers called;  // an object is called as its __call__, which may be declared as a Callable
  for (const Answer& callee : special.remaining) {
    if (!callee->IsInstance()) called.Add(Callables().WithoutIdleReceiver(callee));
    else called.Add(_ResolveGetAttr({ResolveResult({callee})}, ".__call__", ctx)->resolved);
  }
  found.Add(ResultsOfCallables(called, ctx));
  Scopes objects;
  for (const Answer& callee : Callables().FindMatchingCallables(called, trailer, true, ctx)) {
    objects.Add(callee->scope);
    _AddResolvedsForSingleCallable(found, callee, trailer, ctx);
  }
  Literals()._ReplaceTypedLiteralSingles(found, ctx);
  RemoveWhatSaysNothing(found, *this);
  return WithFewVariants(ResolveResult(std::move(found)), objects.size());
}

Result CDeduceCoreImpl::_ResolveIterItem(const TrailerBase& base, CInferContext& ctx) {
  Answers iterators = _ResolveGetAttr(base, ".__iter__", ctx)->resolved;
  Answers of_metaclass = MethodsOfMetaclass(*this, TypingReplaced(base, ctx), ".__iter__", ctx);
  // What a class has unbound is for its objects, not for itself.
  if (!of_metaclass.empty()) iterators.RemoveIf([](const Answer& method) { return method->IsUnboundMethod(); });
  iterators.Add(of_metaclass);
  if (!iterators.empty()) {
    std::string_view next = Places().GetPythonMajorVersion() == 2 ? ".next" : ".__next__";
    Result item = _FindResolvedsForSlotResult(_ResolveCall({ResolveResult(iterators)}, "()", ctx), next, ctx);
    // Where that tells nothing, a sequence has the same items by their index. What has keys gives other things by them.
    if (!item->resolved.empty() || !_ResolveGetAttr(base, ".keys", ctx)->resolved.empty()) return item;
  }
  return _ResolveCall({_ResolveGetAttr(base, ".__getitem__", ctx)}, "(-1)", ctx);
}
