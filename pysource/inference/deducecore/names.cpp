// What a name is: its records, each turned into answers by its kind. A hint that names a type outranks them all.
#include "pysource/inference/constantdata/constantdata.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

// Takes the records of one name. Classes, defs and imports wait until all are known, because those of a stub decide
// which of the others count.
class Definitions {
 public:
  Definitions(CDeduceCoreImpl& engine, const Term& name, CInferContext& ctx)
      : engine_(engine), name_(name->name), scope_(name->scope.For("loc")), ctx_(ctx), as_attrib_(IsAttribute(*name)) {}

  void Take(const Answer& single) {
    ++records_;
    // A hint that gets here has said nothing, as the one in `Rows: TypeAlias = list[tuple[str, T]]`.
    if (single->kind() == kTypeHintKind) declares_alias_ |= AfterPrefix(single->Text()).ends_with("TypeAlias");
    else if (!single->IsLiteral("None")) definitions_.push_back(single);
    switch (single->kind()) {
      case kClassKind:
      case kFunctionKind:
      case kMethodKind:
      case kUnboundMethodKind:
        classes_and_defs_.Add(single);
        break;
      case kImportKind:
      case kFromImportKind:
        imports_.Add(single);
        break;
      case kModuleKind:
      case kTypeParameterKind:
      case kGenericTypeAliasKind:
        found_.Add(single);
        break;
      case kSelfKind:
        return AddSelf(*single);
      case kInstanceKind:
        return AddInstanceOfOwnClass(*single);
      case kBuiltinClassKind:
        found_.Add(SingleResolvedInfo(InfoBytes(Utf8Concat({kTypedLiteralPrefix, AfterPrefix(single->Text())})), {},
                                      ModuleScopeName()));
        break;
      case kTypedLiteralKind:
        return engine_.Literals()._AddResolvedsForLiteralSingle(found_, single, ctx_);
      case kArgKind:
        if (IsKnownReceiver(*single)) break;  // whatever other callers pass
        return found_.Add(engine_.Resolve(single->scope->ExprIn(single->ibytes), ctx_));
      case kPlainEquivKind:
        if (single->scope.native() == &scope_ && name_ == single->Text()) return AddOuterNamesake();
        if (IsClassParameter(*single) && AddReceiver(*single)) return;
        equal_ = engine_._AddResolvedsForPlainEquiv(found_, single, as_attrib_, ctx_, &scope_);
        break;
      case kExpressionEquivKind:
        return engine_._AddResolvedsForExpressionEquiv(found_, single, ctx_);
    }
  }

  Result Finish() {
    if (Answer alias = AsGenericAlias()) {
      classes_and_defs_.Add(alias);  // for type checkers Json = Annotated[T, ...], and else a class
      return ResolveResult(std::move(classes_and_defs_));
    }
    if (equal_ && records_ == 1) return equal_->Twin();
    bool stub_defines = IsAnyInStub(classes_and_defs_);
    bool stub_imports = !stub_defines && IsAnyInStub(imports_);  // or each would rule out the other

    if (classes_and_defs_.size() > 1) engine_.Typing().RemoveRedundantSingles(classes_and_defs_);
    for (const Answer& single : classes_and_defs_) {
      if (stub_imports && !IsInStub(single)) continue;
      if (single->IsClass()) found_.Add(single);
      else engine_._AddResolvedsForDefInfoBytes(found_, single, as_attrib_, &scope_, ctx_);
    }
    if (!stub_defines)
      for (const Answer& import : imports_)
        found_.Add(engine_.ResolveInImportNamespace(import->loc(), import->GetImportName(),
                                                    import->kind() == kFromImportKind, ctx_));
    return ResultUnlessEmpty(std::move(found_));
  }

 private:
  void AddSelf(const CSingleResolvedInfo& parameter) {
    if (FindLastScopeNameSep(parameter.scope_name()) < 0) return;
    ScopeName cls = ParentScopeName(parameter.scope_name());
    py::Assert(!IsInstanceScope(cls));
    if (!AddReceiver(parameter)) found_.Add(CreateSingleResolvedForInstance(parameter.loc(), cls));
  }

  // A method that was reached through a subclass has that as a subscript.
  bool AddReceiver(const CSingleResolvedInfo& parameter) {
    if (!parameter.scope->IsLeafSpecialized()) return false;
    Answers receiver = engine_.ReceiverOf(parameter.scope, ctx_);
    for (const Answer& value : receiver) {
      // Of __new__ the instance is known that it makes; its `cls` is the class all the same.
      const bool is_made = parameter.kind() != kSelfKind && value->IsInstance();
      found_.Add(is_made ? CreateSingleResolvedForClass(value->GetClassScope()) : value);
    }
    return !receiver.empty();
  }

  bool IsKnownReceiver(const CSingleResolvedInfo& argument) const {
    return argument.Text() == ":a0" && argument.scope->IsLeafSpecialized() &&
           !engine_.ReceiverOf(argument.scope, ctx_).empty();
  }

  // `cls`, which equals "Base|0|": only the scanner writes that.
  static bool IsClassParameter(const CSingleResolvedInfo& single) {
    return single.Text().ends_with('|') && single.scope->IsLeafSpecialized() &&
           single.Text() == ParentScopeName(single.scope->Unspecialized()->name);
  }

  // `str = str` in a module, `form = form` in a class, `len=len` as a default: the name isn't bound here yet.
  void AddOuterNamesake() {
    if (py::Ref<CScope> around = engine_.ScopeAround(scope_)) found_.Add(engine_.Resolve(around->ExprIn(name_), ctx_));
  }

  // What a class has as its "return".
  void AddInstanceOfOwnClass(const CSingleResolvedInfo& single) {
    if (!AfterPrefix(single.Text()).empty()) py::Raise(PyExc_NotImplementedError);
    ScopeName instance = GetInstanceNameForClass(single.scope->LeafName(true, true));
    ExtraTerm not_counted(ctx_);  // finding the class leads no deeper
    engine_._AddResolvedsForInstanceName(found_, single.scope->Parent().For("ExprIn").ExprIn(instance), ctx_);
  }

  Answer AsGenericAlias() {
    bool is_only = definitions_.size() == 1;
    if (!is_only && !MayBeAliasOfModule()) return {};
    for (const Answer& definition : definitions_) {
      if (declares_alias_ && definition->IsLiteral("str")) return QuotedAlias(*definition);
      // A mere name has just been resolved. In a circle nothing is cached, and a second time would double every level.
      bool is_mere_name = definition->Text().find_first_of("[|") == std::string_view::npos;
      if (is_mere_name && !(is_only && engine_.Typing().IsTypeVar(found_))) continue;
      if (Answer alias = engine_._ResolveImplicitTypeAlias(definition, ctx_)) return alias;
    }
    return {};
  }

  // Cats: TypeAlias = "list[Cat]"
  Answer QuotedAlias(const CSingleResolvedInfo& literal) const {
    std::string_view name = name_, text = PackedOps().UnpackTypedLiteral(literal.Text()).second;
    InfoBytes record = PackedOps().PackTypeAlias(name.substr(name.starts_with('.')), "", HintWithoutQuotes(text));
    return SingleResolvedInfoWithScope(record, literal.scope);
  }

  // Modules define aliases once for type checkers and once otherwise, or for each version of Python.
  bool MayBeAliasOfModule() const {
    auto is_class = [](const Answer& single) { return single->IsClass(); };
    return !definitions_.empty() && definitions_[0]->scope->IsTopLevelModule() &&
           (std::ranges::any_of(found_, is_class) || engine_.Typing().IsTypeVar(found_));
  }

  bool IsInStub(const Answer& single) const { return engine_.Places().IsPyiLocation(single->loc()); }
  bool IsAnyInStub(const Answers& singles) const {
    return std::ranges::any_of(singles, [&](const Answer& single) { return IsInStub(single); });
  }

  CDeduceCoreImpl& engine_;
  const String name_;
  CScope& scope_;
  CInferContext& ctx_;
  const bool as_attrib_;  // only then are methods bound and properties read

  Answers found_, classes_and_defs_, imports_;
  int records_ = 0;
  bool declares_alias_ = false;
  absl::InlinedVector<Answer, 1> definitions_;  // the records but for hints and those that say None
  Result equal_;                                // of `name = other`
};

bool IsNone(const Answer& value) { return value->IsNone(); }

// Any and Any | None leave open what the value is. Type[Any] is a class after all.
bool SaysNothing(const Answers& answers, CDeduceCoreImpl& engine, CInferContext& ctx) {
  bool is_only_none = !answers.empty();
  for (const Answer& value : answers) {
    if (IsNone(value)) continue;
    if (!value->IsInstance() || !engine.Typing().IsSingleResolvedAny(value, /*can_resolve=*/false, ctx)) return false;
    is_only_none = false;
  }
  return !is_only_none;
}

// Of `self.shop = shop or None` it may be that only the None is known.
bool SetsOnlyNone(const LookupResults& found, CDeduceCoreImpl& engine, CInferContext& ctx) {
  for (const Answer& single : CSingleResolvedIter(found, engine, ctx, KindsOf(_kFilterForResolveInfoBytes)))
    if (single->kind() != kTypeHintKind && !single->IsLiteral("None")) return false;
  return true;
}

bool MayHoldHint(const LookupResult& result) { return InfoContains(result.records, kTypeHintPrefix); }

bool MayHoldDef(const LookupResult& result) { return InfoDefinesScope(result.records); }

// `date: date` binds nothing in its class, and the hint of `date: date | None = None` can't mean what it describes.
bool OnlyDescribesAttribute(const LookupResult& found) {
  if (!MayHoldHint(found)) return false;
  if (!InfoContains(found.records, kSetPrefix)) return true;
  for (std::string_view record : NonNestedParts(found.records, ';'))
    if (record.starts_with(kTypeHintPrefix))
      for (CStringTokenizer token(AfterPrefix(record)); !token.fDone; token.Next())
        if (token.CurrTok() == found.name->name) return true;
  return false;
}

// What tuple lacks, tuple[int, str] lacks too. That is told without specializing all its bases, as it would take for
// each of the hundreds of tuples that a much used parameter can be.
bool GenericBuiltinLacks(CDeduceCoreImpl& engine, const Term& attribute, CInferContext& ctx) {
  CScope& owner = attribute->scope.For("loc");
  if (!attribute->name.starts_with('.') || !owner.IsSpecialized() || !engine.Places().IsBuiltinLoc(owner.loc))
    return false;
  return engine.LookupName(owner.Unspecialized()->ExprIn(attribute->name), ctx, {.non_none_only = true}).empty();
}

bool IsStarImported(const LookupResults& found, const CFullyScopedName& name, CPlaceStash& places) {
  if (found.empty()) return false;
  const Location& loc = found[0].key->for_scope->loc;
  return !places.IsBuiltinLoc(loc) && !places.ArePrimaryLocsEquivalent(loc, name.loc);
}

}  // namespace

Result CDeduceCoreImpl::_ResolveUsingLookupName(const Term& term, CInferContext& ctx) {
  if (GenericBuiltinLacks(*this, term, ctx)) return NoAnswers();
  LookupResults found = LookupName(term, ctx, {.non_none_only = true});
  if (found.empty() || !found[0].name) return NoAnswers();  // the latter while there are no builtins
  const bool is_attribute = IsAttribute(*term);
  Result answer = is_attribute ? ResolveFound(found, term, ctx) : ResolveVisible(found, term, ctx);
  bool is_of_class = is_attribute && !term->scope->IsTopLevelModule();
  return is_of_class ? ResolveNextHolder(answer, found, term, ctx) : ResolveNextStarImport(answer, found, term, ctx);
}

// Models that know each other import one another back from the package that has them all by star imports. That leads in
// a circle, but a later star import has the name.
Result CDeduceCoreImpl::ResolveNextStarImport(Result answer, const LookupResults& found, const Term& term,
                                              CInferContext& ctx) {
  if (!answer->resolved.empty() || !IsStarImported(found, *term, Places())) return answer;
  // A search tells all who ask why its context is incomplete. In ctx that could be a circle which an answer has met,
  // and nothing above would be cached.
  SubContext search(ctx);
  LookupFurther(term, search, [&](const LookupResults& next) {
    if (!IsStarImported(next, *term, Places())) return true;  // a builtin
    answer = ResolveFound(next, term, ctx);
    return !answer->resolved.empty();
  });
  return answer;
}

// Where a class doesn't say what its attribute is, as in `self.name = self.name.strip()`, the next that has it may.
// None hides what that one binds, but neither its annotation nor what the class's own class methods set.
Result CDeduceCoreImpl::ResolveNextHolder(const Result& first, const LookupResults& found, const Term& term,
                                          CInferContext& ctx) {
  const bool is_known = !SaysNothing(first->resolved, *this, ctx) &&
                        (!std::ranges::all_of(first->resolved, IsNone) || SetsOnlyNone(found, *this, ctx));
  const py::Ref<CScope> holder = found[0].key->for_scope;
  auto counts = [&](const LookupResult& next) {
    CScope& scope = *next.key->for_scope;
    return !is_known || MayHoldHint(next) || (scope.IsInstance() && scope.ClassForInstance() == holder);
  };
  Result answer = first;
  auto suffices = [&] {
    return !std::ranges::all_of(answer->resolved, IsNone) && (is_known || !SaysNothing(answer->resolved, *this, ctx));
  };
  auto try_next = [&](const LookupResults& next) {
    if (std::ranges::any_of(next, counts)) answer = ResolveFound(next, term, ctx);
    return suffices();
  };
  if (!suffices() && !LookupFurther(term, ctx, try_next)) return first;
  // What replaces a method, as `self.items = items` in a subclass of dict, needn't be one.
  return std::ranges::any_of(answer->resolved, &CSingleResolvedInfo::IsDef) ? first : answer;
}

// In the hints of a class a name means the type outside, also where the class has a field of that name.
Result CDeduceCoreImpl::ResolveVisible(const LookupResults& found, const Term& term, CInferContext& ctx) {
  if (found.empty() || !OnlyDescribesAttribute(found[0])) return ResolveFound(found, term, ctx);
  CScope& scope = *found[0].key->for_scope;
  bool is_class = !scope.IsTopLevelModule() && !GetIsDef(scope, ctx);
  Answers types = is_class ? TypesOutside(scope, term, ctx) : Answers();
  return types.empty() ? ResolveFound(found, term, ctx) : ResolveResult(std::move(types));
}

bool CDeduceCoreImpl::IsMereValue(const Answer& single) {
  return (single->IsInstance() || single->IsDef()) && !Typing()._IsSingleTypeVar(single);
}

py::Ref<CScope> CDeduceCoreImpl::ScopeAround(CScope& scope) {
  if (!scope.IsTopLevelModule()) return scope.Parent();
  return Places().IsBuiltinLoc(scope.loc) ? nullptr : Places().GetBuiltinScope();
}

Answers CDeduceCoreImpl::TypesOutside(CScope& scope, const Term& term, CInferContext& ctx) {
  Answers types;
  py::Ref<CScope> around = scope.ReplaceLoc(term->loc);
  while (types.empty() && (around = ScopeAround(*around))) {
    types = Resolve(around->ExprIn(term->name), ctx);
    types.RemoveIf([&](const Answer& single) { return IsMereValue(single); });
  }
  return types;
}

Result CDeduceCoreImpl::ResolveFound(const LookupResults& results, const Term& term, CInferContext& ctx) {
  if (results.empty()) return NoAnswers();
  Answers declared;
  if (std::ranges::any_of(results, MayHoldHint)) {
    for (const Answer& hint : CSingleResolvedIter(results, *this, ctx, KindsOf(kTypeHintKindFilter)))
      declared.Add(ResolveHint(WithSelfBound(HintOf(hint), *term, ctx), ctx));
    if (!SaysNothing(declared, *this, ctx)) {
      // Where the source has a def, its stub may declare an object that can be called. Only the def tells the result.
      auto can_be_called = [&](const Answer& value) { return CanBeCalled(value, ctx); };
      if (std::ranges::any_of(results, MayHoldDef) && std::ranges::any_of(declared, can_be_called))
        for (const Answer& def : CSingleResolvedIter(results, *this, ctx, KindsOf(_kDefInfoOnly)))
          _AddResolvedsForDefInfoBytes(declared, def, IsAttribute(*term), &term->scope.For("loc"), ctx);
      return ResolveResult(std::move(declared));
    }
  }

  Definitions definitions(*this, term, ctx);
  for (const Answer& single : CSingleResolvedIter(results, *this, ctx, KindsOf(_kFilterForResolveInfoBytes)))
    definitions.Take(single);
  Result defined = definitions.Finish();
  bool is_unknown = !declared.empty() && std::ranges::all_of(defined->resolved, IsNone);
  return is_unknown ? ResolveResult(std::move(declared)) : defined;
}

void CDeduceCoreImpl::_AddResolvedsForDefInfoBytes(Answers& resolved, const Answer& def, bool as_attrib,
                                                   CScope* before_scope, CInferContext& ctx) {
  if (!as_attrib) return void(resolved.Add(def));
  PropertyPart part = PropertyPartOf(def, ctx);
  if (part == PropertyPart::kSetterOrDeleter) return void(resolved.Add(ResolvePropertyOfBase(def, ctx)));
  // A getter is bound too: its hint may say Self.
  Answer bound = def->IsUnboundMethod() && before_scope ? Callables().MakeBoundMethod(def, *before_scope, ctx) : def;
  if (part == PropertyPart::kGetter) resolved.Add(_ResolveCall({ResolveResult({bound})}, "()", ctx)->resolved);
  else resolved.Add(bound);
}

Result CDeduceCoreImpl::_AddResolvedsForPlainEquiv(Answers& resolved, const Answer& single, bool as_attrib,
                                                   CInferContext& ctx, CScope* before_scope) {
  if (as_attrib && _AddResolvedsForProperty(resolved, single, ctx)) return {};
  std::string_view expr = single->GetPlainEquivBytes();
  if (expr.empty()) return {};
  Term term = FullyScopedNameWithScope(single->scope, expr);
  if (single->IsInstanceEquiv()) {
    _AddResolvedsForInstanceName(resolved, term, ctx);
    return {};
  }
  Result equal = ResolveToResult(term, ctx);
  // `__radd__ = __add__` in the body of a class, but not `self.run = Job.run`, which nothing binds.
  auto is_unbound = [](const Answer& value) { return value->IsUnboundMethod(); };
  if (as_attrib && before_scope && std::ranges::any_of(equal->resolved, is_unbound) && !GetIsDef(*single->scope, ctx)) {
    for (const Answer& value : equal->resolved) _AddResolvedsForDefInfoBytes(resolved, value, true, before_scope, ctx);
    return {};
  }
  resolved.Add(equal->resolved);
  return equal;
}

void CDeduceCoreImpl::_AddResolvedsForExpressionEquiv(Answers& resolved, const Answer& single, CInferContext& ctx) {
  std::string_view expr = AfterPrefix(single->Text());
  bool is_item = expr.starts_with('(') && expr.ends_with(")[]") && expr != "()[]";  // for x in a + b
  if (is_item) expr.remove_suffix(kIterationSubscript.size());
  ParsedText tree(expr);
  if (!tree) return;
  Result value = _ResolveNode(&*tree, single->scope.For("ExprIn"), ctx);
  resolved.Add((is_item ? _ResolveIterItem({value}, ctx) : value)->resolved);
}

void CDeduceCoreImpl::_AddResolvedsForInstanceName(Answers& resolved, const Term& instance_name, CInferContext& ctx) {
  if (!IsInstanceScope(instance_name->name)) return;
  ScopeName cls_name = GetClassForInstanceName(instance_name->name);
  if (cls_name == "None") return;
  for (const Answer& cls : Resolve(FullyScopedNameWithScope(instance_name->scope, cls_name), ctx)) {
    if (Typing().SpecialFormOf(cls) == SpecialForm::kUnion && cls->HasSubscripts()) {  // Pet = Cat | Dog
      _AddResolvedsForNonHintAsHint(resolved, {cls}, {}, ctx);
    } else if (cls->IsClass()) {
      resolved.Add(CreateSingleResolvedForInstance(cls->loc(), cls->GetDefinedScopeName()));
    } else if (TextPiece hint = cls->GetInstanceHintFromClassHint(); !hint.IsNone()) {  // the A of Type[A]
      Answer placed = _SingleResolvedInfo(hint.ToBytes(), *cls->scope, cls->conditional);
      resolved.Add(placed->ReplaceInfoBytes(InfoBytes(Utf8Concat({cls->Prefix(), placed->ibytes}))));
    }
  }
}

Answers CDeduceCoreImpl::ReceiverOf(const py::Ref<CScope>& method, CInferContext& ctx) {
  auto details = DetailsAs<CDetailsWithSelfVar>(Details().GetDetails(method, ctx));
  Term receiver = details ? details->GetSelfTypeVarValue() : nullptr;
  Answers receivers = receiver ? ResolveHint(receiver, ctx) : Answers();
  receivers.RemoveIf(IsNone);  // where the class can't be imported, `Shop = None` may stand for it
  return receivers;
}

bool CDeduceCoreImpl::IsNameBuiltin(const Term& term, CInferContext& ctx) {
  const String& name = term->name;
  if (name == "None" || name == "True" || name == "False" || name == "None|0|") return true;
  if (name.ends_with(']') || !Typing()._fBuiltinNames.Contains(RemoveAllScopeIndicies(name))) return false;
  if (Places().IsBuiltinLoc(term->loc) || Places().IsTypingLoc(term->loc)) return true;

  Result result = ResolveToResult(term->type_hint ? term->ReplaceTypeHint(false) : term, ctx);
  return !result->resolved.empty() && std::ranges::all_of(result->resolved, [&](const Answer& single) {
    return single->IsClass(name, true) && Places().IsBuiltinLoc(single->loc());
  });
}
