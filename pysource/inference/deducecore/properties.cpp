// Properties and other descriptors, which an instance reads as what their getter returns: a def under property or a
// class that acts like it, x = property(get_x), and any value that has a __get__.
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"

namespace {

constexpr std::string_view kProperty = "property";

// What the getter of a descriptor does with the function that its object holds. To call it, as `self.function(owner)`
// does, makes a value; to bind it, or to wrap it in a lambda or a partial, makes a method.
class GetterBody {
 public:
  GetterBody(CDeduceCoreImpl& engine, const CClassDetails& descriptor, CInferContext& ctx)
      : engine_(engine), object_(descriptor.fDefinedScope->InstanceForClass()), ctx_(ctx) {}

  bool GivesValue(const Answer& getter) {
    py::Ref<CScope> body = getter->GetDefinedScope();
    Read(*body);
    return calls_bound_ || (!binds_ && (calls_ || IsHintedByVariable(*body)));
  }

 private:
  void Read(CScope& body) {
    if (seen_.size() == kMaxBodies || !seen_.Add(py::Ref<CScope>(&body))) return;
    Facts facts = engine_.GetBlockFacts(body, ctx_);
    if (!facts) return;
    for (auto [name, records] : facts->type_equivs) {
      if (name == "super().__get__") {
        for (const Answer& getter : engine_.Resolve(body.ExprIn(name), ctx_))
          if (getter->IsDef()) Read(*getter->GetDefinedScope());
      } else {
        binds_ |= name.view().ends_with(".__get__");
      }
      for (std::string_view record : NonNestedParts(records, ';')) {
        if (KindOf(record) == kCalledKind) ReadCall(PackedOps().UnpackCalled(record).first, records);
        if (KindOf(record) != kPlainEquivKind) continue;
        std::string_view value = PackedOps().UnpackPlainEquiv(record);
        calls_bound_ |= value.ends_with(")()") && value.find(".__get__(") != value.npos;
      }
    }
  }

  // self.function may have a local name. A method of the descriptor's own may call it in turn.
  void ReadCall(std::string_view trailer, std::string_view records) {
    if (trailer.empty()) {
      for (std::string_view record : NonNestedParts(records, ';'))
        if (record.starts_with("self.")) trailer = PackedOps().UnpackPlainEquiv(record).substr(4);
    } else if (!InfoContains(records, kSelfPrefix)) {
      return;
    }
    if (!trailer.starts_with('.')) return;
    String attribute(trailer.substr(1));
    if (!PyUnicode_IsIdentifier(attribute.get())) return;
    LookupResults found = engine_.LookupName(object_->ExprIn(attribute), ctx_, {.non_none_only = true});
    calls_ |= found.empty();  // functools.update_wrapper sets self.__wrapped__
    for (const Answer& single : CSingleResolvedIter(found, engine_, ctx_, KindsOf(_kFilterForResolveInfoBytes))) {
      if (single->IsDef()) Read(*single->GetDefinedScope());
      else calls_ |= !single->IsClass();
    }
  }

  bool IsHintedByVariable(CScope& body) {
    LookupResults found = engine_.LookupName(body.ExprIn("return"), ctx_);
    TypeVarNames names, seen;
    for (const Answer& hint : CSingleResolvedIter(found, engine_, ctx_, KindsOf(kTypeHintKindFilter))) {
      Term term = hint->scope->ExprIn(hint->GetTypeHintBytes())->UnwrapAndPopPrefixes();
      engine_.Typing()._AddTypeVarNamesFromTypeExpr(term->name, *term->scope, names, seen, ctx_);
    }
    return !names.empty();
  }

  static constexpr size_t kMaxBodies = 20;
  CDeduceCoreImpl& engine_;
  py::Ref<CScope> object_;
  CInferContext& ctx_;
  Scopes seen_;
  bool calls_ = false, binds_ = false, calls_bound_ = false;  // the last: self.function.__get__(owner)()
};

// Another descriptor, such as django's cached_property, unless what it makes of the def is a method again. Those of the
// standard library are known, and a getter takes nothing but its object.
bool GivesValue(CDeduceCoreImpl& engine, const Answer& def, const Term& decorator, CClassDetails& cls,
                CInferContext& ctx) {
  if (cls.DefinedScope().fStableLoc || engine.Callables().GetUnpackedDefInfo(def)->arg_info_list.size() > 1)
    return false;
  MemberNames names = cls.GetAllMemberNames(ctx);
  if (!names.Contains(String::Constant<"__get__">()) || names.Contains(String::Constant<"__call__">()) ||
      names.Contains(String::Constant<"__func__">()))  // a classmethod
    return false;
  Term getter = decorator->ReplaceName(StrConcat({decorator->name, "().__get__"}));
  Term given = getter->ReplaceName(StrConcat({getter->name, "(None, None)"}));
  Answers getters = engine.Resolve(getter, ctx);
  GetterBody body(engine, cls, ctx);
  if (std::ranges::none_of(getters, [&](const Answer& def) { return def->IsDef() && body.GivesValue(def); }))
    return false;
  return std::ranges::none_of(engine.Resolve(given, ctx),
                              [&](const Answer& value) { return engine.CanBeCalled(value, ctx); });
}

bool ActsAsProperty(CDeduceCoreImpl& engine, const Answer& def, const Term& decorator, CInferContext& ctx) {
  Answers named = engine.Resolve(decorator, ctx);
  if (std::ranges::none_of(named, [](const Answer& single) { return single->IsClass(); })) return false;
  py::Ref<CClassDetails> cls = engine.Details().GetClassDetails(named, ctx);
  if (!cls) return false;
  Scopes known;
  for (py::Ref<CScope> scope : engine.Places().GetKnownPropertyClassScopes()) known.Add(scope);
  return cls->FindMatchingClassDetails(known, false) || GivesValue(engine, def, decorator, *cls, ctx);
}

// `@size.expression` over another def size: what a property's own attributes take isn't what is read.
bool AddsToNamesake(CDeduceCoreImpl& engine, std::string_view decorator, const Answer& def, CInferContext& ctx) {
  constexpr std::string_view kFirst = "|0|";
  py::Ref<CScope> scope = def->GetDefinedScope();
  size_t dot = decorator.rfind('.');
  if (dot == decorator.npos || decorator.ends_with(')') || decorator.substr(0, dot) != scope->LeafName() ||
      scope->name.view().ends_with(kFirst))
    return false;
  Term first = scope->Parent()->ExprIn(StrConcat({decorator.substr(0, dot), kFirst}));
  return std::ranges::any_of(engine.Resolve(first, ctx),
                             [&](const Answer& other) { return engine.IsSingleResolvedProperty(other, ctx); });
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

// Whether a value is an object that has this method of descriptors. Those of the standard library don't count: they hold
// functions, and `callback: FunctionType` says what an instance keeps.
bool IsDescriptor(CDeduceCoreImpl& engine, const Answer& value, CInferContext& ctx,
                  const String& method = String::Constant<".__get__">()) {
  py::Ref<CScope> instance = value->kind() == kInstanceKind ? value->GetInstanceScope() : nullptr;
  if (!instance || !instance->loc || instance->fStableLoc) return false;
  return !engine.Resolve(instance->Unspecialized()->ExprIn(method), ctx).empty();
}

// What an instance reads where its class has a descriptor.
class DescriptorReading {
 public:
  DescriptorReading(CDeduceCoreImpl& engine, const Term& attribute, CInferContext& ctx)
      : engine_(engine),
        attribute_(attribute),
        cls_(attribute->scope->ClassForInstance()),
        definitions_(engine.LookupName(attribute, ctx, {.non_none_only = true})),
        ctx_(ctx) {}

  // `self.name = ...` hides what stands in the class, unless that has a __set__ too. What a property gives is read as
  // it is. But a def that takes the class, as under SQLAlchemy's declared_attr, makes what will stand there.
  bool IsOfClass() const {
    if (definitions_.empty()) return false;
    const LookupResult& found = definitions_[0];
    Facts facts = engine_.GetBlockFacts(*found.key->for_scope, ctx_);
    if (facts && facts->GetInfoBytes(found.name->name, /*inst=*/true))
      return std::ranges::any_of(engine_.Resolve(cls_->ExprIn(attribute_->name), ctx_), [&](const Answer& value) {
        return IsDescriptor(engine_, value, ctx_, String::Constant<".__set__">());
      });
    for (const Answer& def : CSingleResolvedIter(definitions_, engine_, ctx_, KindsOf(_kDefInfoOnly))) {
      const auto& parameters = engine_.Callables().GetUnpackedDefInfo(def)->arg_info_list;
      if (parameters.empty() || parameters[0]->name != "cls") return false;
    }
    return true;
  }

  Answers Read(const Answer& descriptor) const {
    Result getters = engine_._ResolveGetAttr({ResolveResult({descriptor})}, ".__get__", ctx_);
    Answers given = CallForOwner(getters);
    for (const auto& group : engine_.Callables().FindOverloadGroups(getters->resolved, ctx_))
      for (const Overload& getter : group->overload_list) {  // as the stub declares it, if there is one
        if (getter->def_unpacked->return_hint) continue;
        if (Answers made = MadeByArgument(descriptor, getter->def_single); !made.empty()) return made;
        given.Add(TakenFromOwner(*getter));
      }
    // `if owner is None: return self` is for the class. But a getter may give nothing else.
    Answers values = given;
    values.RemoveIf([&](const Answer& value) { return IsDescriptor(engine_, value, ctx_); });
    return std::ranges::all_of(values, &CSingleResolvedInfo::IsNone) ? given : values;
  }

 private:
  // __get__(Owner(), Owner), since overloads tell by it whether the class or an instance asks.
  Answers CallForOwner(const Result& getters) const {
    Term owner = cls_->AsExpr();
    String name = RemoveAllScopeIndicies(owner->name);
    SubContext call(ctx_);
    call->SetWholeExpr(owner, false);
    return engine_._ResolveCall({getters}, StrConcat({"(", name, "(), ", name, ")"}), call)->resolved;
  }

  // `str = CachedAccessor("str", StringMethods)`, when the getter calls what its object was made with.
  Answers MadeByArgument(const Answer& descriptor, const Answer& getter) const {
    auto cls = DetailsAs<CClassDetails>(engine_.Details().GetDetailsForInstance(descriptor, ctx_));
    if (!cls || !GetterBody(engine_, *cls, ctx_).GivesValue(getter)) return {};
    for (const Answer& call : CSingleResolvedIter(definitions_, engine_, ctx_, KindsOf(_kFilterForResolveInfoBytes))) {
      std::string_view text = call->IsPlainEquiv() ? call->Text() : "";
      for (std::string_view argument : SplitArguments(text.substr(std::min(text.find('('), text.size())))) {
        std::string_view without_keyword = argument.substr(argument.find('=') + 1);
        Answers callees = engine_.Resolve(call->scope->ExprIn(without_keyword), ctx_);
        callees.RemoveIf([](const Answer& value) { return !value->IsClass() && !value->IsDef(); });
        if (!callees.empty()) return engine_._ResolveCall({ResolveResult(callees)}, "()", ctx_)->resolved;
      }
    }
    return {};
  }

  // `return owner._name`, or `value = owner._name` and then `return value`: nobody calls a __get__ by its name, so
  // nothing else tells what its owner is.
  Answers TakenFromOwner(const _COverload& getter) const {
    Answers values;
    if (getter.all_arg_list.empty()) return values;
    std::string owner(StrConcat({getter.all_arg_list[0]->arg_info->name, "."}));
    OrderedSet<String> names{String::Constant<"return">()};
    for (size_t i = 0; i < names.size(); ++i) {
      LookupResults found = engine_.LookupName(getter.def_single->GetDefinedScope()->ExprIn(names[i]), ctx_);
      for (const Answer& single : CSingleResolvedIter(found, engine_, ctx_, KindsOf(_kFilterForResolveInfoBytes))) {
        TextPiece text = single->GetPlainEquivBytes();
        if (text.starts_with(owner))
          values.Add(engine_.Resolve(attribute_->scope->ExprIn(text.substr(owner.size() - 1)), ctx_));
        else if (IsSingleNameToken(text)) names.Add(String(text));
      }
    }
    return values;
  }

  CDeduceCoreImpl& engine_;
  const Term& attribute_;
  py::Ref<CScope> cls_;
  LookupResults definitions_;
  CInferContext& ctx_;
};

}  // namespace

Result CDeduceCoreImpl::ReadDescriptors(const Term& attribute, const Result& values, CInferContext& ctx) {
  Answers stored = values->resolved, read;
  OpenHints(stored, ctx);
  auto is_descriptor = [&](const Answer& value) { return IsDescriptor(*this, value, ctx); };
  if (std::ranges::none_of(stored, is_descriptor)) return values;
  DescriptorReading reading(*this, attribute, ctx);
  if (!reading.IsOfClass()) return values;
  for (const Answer& value : stored)
    if (is_descriptor(value)) read.Add(reading.Read(value));
    else read.Add(value);
  return ResolveResult(std::move(read));
}

CDeduceCoreImpl::PropertyPart CDeduceCoreImpl::PropertyPartOf(const Answer& def, CInferContext& ctx) {
  if (!def->IsDef() || def->scope->IsTopLevelModule()) return PropertyPart::kNone;
  for (std::string_view decorator : SplitDecorators(SplitDefRecord(def->Text()).decorators)) {
    if (decorator.ends_with(".getter")) return PropertyPart::kGetter;
    if (decorator.ends_with(".setter") || decorator.ends_with(".deleter") || AddsToNamesake(*this, decorator, def, ctx))
      return PropertyPart::kSetterOrDeleter;
    // Unspecialized, so that list[int] and list[str] share the answer.
    Term term = FullyScopedNameWithScope(def->GetDefinedScope().For("Parent").Unspecialized()->Parent(), decorator);
    if (ActsAsProperty(*this, def, term, ctx)) return PropertyPart::kGetter;
  }
  return PropertyPart::kNone;
}

// @Base.size.setter in a subclass adds to the property there.
Answers CDeduceCoreImpl::ResolvePropertyOfBase(const Answer& setter_or_deleter, CInferContext& ctx) {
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
