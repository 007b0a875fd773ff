// The values that a hint describes. Its text is first resolved as an expression, to what it names; then a class stands
// for its instances, a type variable for what it is bound to, and a special form for what it means.
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecore/term_text.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

Answer InstanceOf(const Answer& cls) { return CreateSingleResolvedForInstance(cls->loc(), cls->GetDefinedScopeName()); }

// Adds the values of what a hint names.
class HintReading {
 public:
  HintReading(CDeduceCoreImpl& engine, Answers& values, CInferContext& ctx)
      : engine_(engine), typing_(engine.Typing()), values_(values), ctx_(ctx) {}

  void Add(const Answers& named, const Term& hint) {
    for (const Answer& single : named)
      if (!AddSpecialForm(single, hint)) AddOrdinary(single, hint);
  }

  void AddTypeVar(const Answer& type_var, const Term& hint) {
    std::optional<Answers> bound = hint ? engine_._ResolveKnownTypeVarBinding(hint, true, ctx_) : std::nullopt;
    if (bound && !bound->empty()) {
      bound->Remove(type_var);
      return values_.Add(*bound);
    }
    if (!expanded_.Add(type_var)) return;
    if (Answers limits = typing_.ResolveUnboundTypeVar(hint, type_var, ctx_); !limits.empty())
      return AddExpansion(limits);
    if (Location typing = engine_.Places().GetTypingLoc())
      values_.Add(CreateSingleResolvedForInstance(typing, ScopeName("Any|0|")));
  }

 private:
  static constexpr int kMaxDepth = 100;

  void AddOrdinary(const Answer& single, const Term& hint) {
    if (single->IsClass()) {
      values_.Add(InstanceOf(single));
    } else if (single->IsLiteral("None")) {
      values_.Add(single);
    } else if (typing_._IsSingleTypeVar(single)) {
      AddTypeVar(single, hint);
    } else if (single->kind() == kGenericTypeAliasKind) {  // opened when something steps through it
      TextPiece name = PackedOps().UnpackTypeAlias(single->Text()).name;
      values_.Add(CreateSingleResolvedForInstance(single->scope.For("ChildTypeAliasScope").ChildTypeAliasScope(name)));
    }
  }

  bool AddSpecialForm(const Answer& single, const Term& hint) {  // whether it means something of its own
    switch (typing_.SpecialFormOf(single)) {
      case SpecialForm::kType:
        values_.Add(typing_.ExpandSpecialForm(single, ctx_).value_or(Answers()));
        return true;
      case SpecialForm::kUnion:
      case SpecialForm::kOptional:
        if (expanded_.Add(single)) AddExpansion(typing_.ExpandSpecialForm(single, ctx_).value_or(Answers()));
        return true;
      case SpecialForm::kSelf:
        if (hint) AddSelf(hint->scope);
        return true;
      case SpecialForm::kClassVar:
      case SpecialForm::kFinal:
        AddSubscript(single);
        return true;
      case SpecialForm::kLiteralString:
        AddInstanceOfForm("LiteralString");
        return true;
      case SpecialForm::kNever:
      case SpecialForm::kNoReturn:
        AddInstanceOfForm("Never");
        return true;
      default:
        return false;
    }
  }

  void AddSelf(const py::Ref<CScope>& scope) {
    // Of an attribute's hint WithSelfBound leaves only a Self of another name: then it is the class that declares it.
    if (DetailsAs<CClassDetails>(engine_.Details().GetDetails(scope, ctx_)))
      return void(values_.Add(CreateSingleResolvedForInstance(scope)));
    // A class method receives the class, but its Self is an instance all the same.
    for (const Answer& value : engine_.ReceiverOf(scope, ctx_))
      values_.Add(value->IsClass() ? InstanceOf(value) : value);
  }

  void AddSubscript(const Answer& form) {  // of an alias, as Shared = ClassVar[int]
    ScopeName name = typing_.IsSpecialFormReturnsName(form);
    TextPiece subscripts = CutSuffixes(name).subscripts;
    if (subscripts.IsNone()) return;
    std::vector<Answers> items = typing_._ResolveEachSubscript(subscripts, *form->scope, true, ctx_);
    if (items.size() == 1) values_.Add(items.front());
  }

  void AddInstanceOfForm(std::string_view name) {
    if (Answer instance = typing_.GetSingleForSpecialFormName(name, true, ctx_)) values_.Add(instance);
  }

  // The members of a union and the limits of a variable don't stand where the hint does.
  void AddExpansion(const Answers& named) {
    if (depth_ == kMaxDepth) return;
    ++depth_;
    Add(named, {});
    --depth_;
  }

  CDeduceCoreImpl& engine_;
  CTypingGenericSupport& typing_;
  Answers& values_;
  CInferContext& ctx_;
  Answers expanded_;  // N = N | complex and def f[T: T] lead back to themselves without any term being looked for
  int depth_ = 0;
};

// Of a text that is one string literal. Escapes stay as they are: what they stand for needn't even be UTF-8.
TextPiece BetweenQuotes(std::string_view text) {
  for (std::string_view quotes : {R"(""")", "'''", R"(")", "'"}) {
    size_t n = quotes.size();
    if (text.size() >= 2 * n && text.starts_with(quotes) && text.find(quotes, n) == text.size() - n)
      return text.substr(n, text.size() - 2 * n);
  }
  return {};
}

// Without parentheses, prefixes and the quotes of a forward reference.
Term Bare(CDeduceCoreImpl& engine, Term hint) {
  while (true) {
    Term inner = engine._UnwrapTermAndPopPrefixes(hint);
    if (TextPiece quoted = BetweenQuotes(inner->name); !quoted.IsNone()) inner = inner->scope->ExprIn(StripStr(quoted));
    if (inner.get() == hint.get()) return hint->type_hint ? hint : hint->ReplaceTypeHint(true);
    hint = inner;
  }
}

// Whether what stands first in its brackets is a hint, and all that counts: Annotated[int, "metres"].
bool BeginsWithHint(SpecialForm form) {
  using enum SpecialForm;
  return form == kType || form == kAnnotated || form == kClassVar || form == kFinal || form == kRequired ||
         form == kNotRequired || form == kReadOnly;
}

// The special form that is subscripted. The builtin `type` is typing's Type, and Type[X] takes no more subscripts.
SpecialForm FormOf(CDeduceCoreImpl& engine, const Answers& types) {
  for (const Answer& single : types) {
    bool is_type = single->IsClass("type") && engine.Places().IsBuiltinLoc(single->loc());
    SpecialForm form = is_type ? SpecialForm::kType : engine.Typing().SpecialFormOf(single);
    if (form != SpecialForm::kNone && !single->HasSubscripts()) return form;
  }
  return SpecialForm::kNone;
}

// Of Type[X], where these are the values that X describes.
Result ClassesOf(CDeduceCoreImpl& engine, Answers values, CInferContext& ctx) {
  engine.OpenHints(values, ctx);
  Answers classes;
  for (const Answer& value : values) {
    if (value->IsLiteral("None")) classes.Add(value);
    else if (value->IsInstance()) classes.Add(CreateSingleResolvedForClass(value->GetClassScope()));
  }
  return ResolveResult(std::move(classes));
}

}  // namespace

Result CDeduceCoreImpl::ResolveAsHint(const Term& hint, CInferContext& ctx) {
  return ResolveToResult(hint.For("type_hint").type_hint ? hint : hint->ReplaceTypeHint(true), ctx);
}

Result CDeduceCoreImpl::_ResolveHintImpl(const Term& written, CInferContext& ctx) {
  Term hint = Bare(*this, written);
  std::string_view text = hint->name;
  if (text == "None")
    return Places().FetchSingleResolveds() ? ResolveResult({Places().fNoneInstanceSingle}) : NoAnswers();
  if (Result members = _ResolvePossibleUnionTypeHint(hint, true, ctx, true)) return members;

  CScope& scope = hint->scope.For("ExprIn");
  TermCut cut = CutLastTrailer(text);
  bool has_subscripts = cut.form == TermCut::Form::kTrailer && cut.last.starts_with('[');
  Term name = scope.ExprIn(has_subscripts ? cut.before : text);
  Result named = ResolveToResult(name, ctx);
  // No hint means a method or another value: beside `def dict(self)`, `ages: dict[str, int]` is of the type outside.
  if (std::ranges::all_of(named->resolved, [&](const Answer& single) { return IsMereValue(single); }))
    if (Answers types = TypesOutside(scope, name, ctx); !types.empty()) named = ResolveResult(std::move(types));

  if (has_subscripts && !named->resolved.empty()) {
    SpecialForm form = FormOf(*this, named->resolved);
    if (BeginsWithHint(form)) {
      TextPieces subscripts = SplitSubscripts(cut.last);
      if (subscripts.empty()) return NoAnswers();
      Result values = ResolveAsHint(scope.ExprIn(subscripts[0]), ctx);
      return form == SpecialForm::kType ? ClassesOf(*this, values->resolved, ctx) : values;
    }
    named = _ResolveGetItem({named, name}, cut.last, &scope, ctx);
  }
  Answers values;
  _AddResolvedsForNonHintAsHint(values, named->resolved, hint, ctx);
  return ResolveResult(std::move(values));
}

void CDeduceCoreImpl::_AddResolvedsForTypeHint(Answers& resolved, const Answer& single, CInferContext& ctx) {
  py::Assert(single->IsTypeHint());
  resolved.Add(ResolveHint(HintOf(single), ctx));
}

Term CDeduceCoreImpl::HintOf(const Answer& record) {
  return FullyScopedNameWithScope(record->scope, record->GetTypeHintBytes(), true);
}

Term CDeduceCoreImpl::WithSelfBound(const Term& hint, const CFullyScopedName& name, CInferContext& ctx) {
  std::string_view text = hint->name;
  size_t end = text.rfind("Self");
  if (end == text.npos || !IsAttribute(name) || name.scope->IsTopLevelModule()) return hint;
  size_t start = end;
  while (start > 0 && (text[start - 1] == '.' || IsIdentifierChar(text[start - 1], /*initial=*/false))) --start;
  String self(text.substr(start, end + 4 - start));  // or typing.Self
  if (Typing().GetSpecialFormCanonicalName(hint->scope->ExprIn(self), ctx) != "Self") return hint;

  py::Ref<CScope> receiver = name.scope->IsInstance() ? name.scope : name.scope->InstanceForClass();
  auto bindings = py::DictOf<String, Term>::New();
  bindings.Set(self, hint->scope->ExprIn(CCallableSupport::_GetTypeHintForScope(*receiver, *hint->scope)));
  return Typing().SubstituteBoundTypeVars(hint, bindings, ctx);
}

void CDeduceCoreImpl::_AddResolvedsForNonHintAsHint(Answers& values, const Answers& named, const Term& hint,
                                                    CInferContext& ctx) {
  HintReading(*this, values, ctx).Add(named, hint);
}

void CDeduceCoreImpl::_AddResolvedsForHintTypeVar(Answers& values, const Answer& type_var, const Term& hint,
                                                  CInferContext& ctx) {
  HintReading(*this, values, ctx).AddTypeVar(type_var, hint);
}

std::optional<Answers> CDeduceCoreImpl::_ResolveKnownTypeVarBinding(const Term& type_var, bool type_hint_context,
                                                                    CInferContext& ctx) {
  Term term = _UnwrapTermAndPopPrefixes(type_var);
  if (term->scope.For("IsTopLevelModule").IsTopLevelModule()) return {};
  if (term->scope->IsInstance()) term = term->scope->ClassForInstance()->ExprIn(term->name);

  py::Ref<CDeducedTraits> generic = Details().GetDetails(term->scope, ctx);
  if (!generic || !generic->UsesTypeVar(term->name, term->loc)) return {};
  Term binding = generic->GetTypeVarSubstitionDict(term->loc).Get(term->name);
  if (!binding || binding == term) return Answers();
  return type_hint_context ? ResolveHint(binding, ctx) : Resolve(binding, ctx);
}
