// What calling one class or def gives, once the call has been matched to it.
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"

namespace {

// A hint for typing's `generic` of `item`, which is read in the def's own scope.
Answer InferredHint(const Answer& def, std::string_view generic, std::string_view item) {
  InfoBytes record(Utf8Concat({kInferredTypeHintPrefix, kTypingModuleSymbolDot, generic, "[", item, "]"}));
  return SingleResolvedInfo(record, def->loc(), def->GetDefinedScopeName());
}

// Calling Type[X] gives an X.
void AddInstanceHint(Answers& resolved, const Answer& hint) {
  std::optional<Trailers> parts = SplitTrailers(AfterPrefix(hint->Text()));
  for (size_t i = parts ? parts->size() : 0; i-- > 1;) {
    std::string_view before = (*parts)[i - 1], part = (*parts)[i];
    if ((before != "Type" && before != ".Type") || !part.starts_with('[')) continue;
    resolved.Add(hint->ReplaceInfoBytes(InfoBytes(Utf8Concat({hint->Prefix(), part.substr(1, part.size() - 2)}))));
    return;
  }
}

bool IsNew(const CScope& def) { return LeafOfScopeName(def.name).starts_with("__new__|"); }

// Results that depend on the arguments of a call in a way that no hint says.
struct CallByArguments {
  CDeduceCoreImpl& engine;
  Answers& resolved;
  std::string_view trailer;
  CInferContext& ctx;

  bool AddResultsOfBuiltin(const Answer& callee) const {  // whether it is such a builtin
    if (!engine.Places().IsBuiltinLoc(callee->loc())) return false;
    if (callee->DefinedNameMatches(String::Constant<"object.__new__">(), true, true)) AddNew();
    else if (callee->DefinedNameMatches(String::Constant<"super">(), true, true)) AddSuper();
    else if (callee->DefinedNameMatches(String::Constant<"type">(), false, true)) AddType();
    else return false;
    return true;
  }

  // Base.fit(self) calls the method of that object, and __new__(cls) makes one, whatever it was taken from.
  Answers BoundToFirstArgument(const Answer& callee) const {
    const bool is_new = callee->IsDef() && IsNew(*callee->GetDefinedScope());
    Answers bound;
    if (is_new || callee->IsUnboundMethod())
      for (const Answer& value : ValuesOf(ParseSingleInvokeArg(String(trailer), 0))) {
        py::Ref<CScope> object = value->IsInstance()          ? value->GetInstanceScope()
                                 : is_new && value->IsClass() ? value->GetDefinedScope()->InstanceForClass()
                                                              : nullptr;
        if (object) bound.Add(engine.Callables().MakeBoundMethod(callee, *object, ctx));
      }
    return bound.empty() ? Answers{callee} : bound;
  }

  // The hint of __new__ mostly tells the class that it stands in, or Any. What is made is of the class that was given,
  // if that derives from the one told: a Money by int.__new__(Money, 3).
  Answers OfGivenClass(const CScope& def, Answers described) const {
    Answers classes = IsNew(def) ? GivenClasses() : Answers();
    if (classes.empty()) return described;
    const size_t count = described.size();
    described.RemoveIf([&](const Answer& value) {
      auto told = DetailsAs<CClassDetails>(engine.Details().GetDetailsForInstance(value, ctx));
      auto derives = [&](const Answer& cls) {
        auto given = engine.Details().GetClassDetails(cls, ctx);
        return given && told && given->FindMatchingClassDetails(told->DefinedScope().Unspecialized(), true);
      };
      return std::ranges::any_of(classes, derives) || engine.Typing().IsSingleResolvedAny(value, false, ctx);
    });
    if (described.size() < count)
      for (const Answer& cls : classes) described.Add(InstanceOf(cls));
    return described;
  }

 private:
  ArgTextInfos Arguments() const {
    try {
      return ParseInvokeArgs(String(trailer));
    } catch (const py::Error& error) {
      if (!error.Is(PyExc_AssertionError)) throw;
      return ArgTextInfos::New();  // of "(a=*b)"
    }
  }

  Answers GivenClasses() const {
    Answers classes = ValuesOf(ParseSingleInvokeArg(String(trailer), 0));
    classes.RemoveIf([](const Answer& value) { return !value->IsClass(); });
    return classes;
  }

  static Answer InstanceOf(const Answer& cls) {
    return CreateSingleResolvedForInstance(cls->loc(),
                                           StripSubscriptsFromLeafScopeName(SplitClassRecord(cls->Text()).scope_name));
  }

  void AddNew() const {
    for (const Answer& cls : GivenClasses()) resolved.Add(InstanceOf(cls));
  }

  void AddType() const {
    if (Arguments().size() != 1) return;  // with three it makes a class
    for (const Answer& value : ValuesOf(ParseSingleInvokeArg(String(trailer), 0)))
      if (value->IsInstance()) resolved.Add(CreateSingleResolvedForClass(value->GetClassScope()));
  }

  void AddSuper() const {
    ArgTextInfos arguments = Arguments();
    if (arguments.size() > 2) return;
    auto cls = engine.Details().GetClassDetails(arguments.empty() ? ClassAroundCall() : ValuesOf(arguments[0]), ctx);
    if (!cls) return;
    for (auto [text, base] : cls->fImmediateBaseList) {
      if (!base) ctx.MarkIncompleteForUnresolvedBaseClass();
      else if (arguments.size() != 1) resolved.Add(CreateSingleResolvedForInstance(base->fDefinedScope));
      else if (base->fPrimarySingle) resolved.Add(base->fPrimarySingle);
    }
  }

  Answers ClassAroundCall() const {
    CScope& scope = ctx.ScopeOfWholeExpr();
    Answers classes;
    if (engine.Places().GetPythonMajorVersion() < 3 || FindLastScopeNameSep(scope.name) < 0) return classes;
    // A method that is reached through a subclass has that as a subscript.
    for (const Answer& method : engine.Resolve(scope.UnspecializedLeaf()->AsExpr(), ctx))
      if (method->IsMethod()) classes.Add(engine.Resolve(method->scope->AsExpr(), ctx));
    return classes;
  }

  Answers ValuesOf(const py::Ref<CArgTextInfo>& argument) const {
    if (!argument || !argument->value) return {};
    return engine.Resolve(ctx.ScopeOfWholeExpr().ExprIn(argument->value), ctx);
  }
};

// The X of "Iterator[X]", "Generator|0|[X, Y, Z]" and their async kin.
TextPiece YieldTypeIn(std::string_view cls_name) {
  if (cls_name.starts_with("Async")) cls_name.remove_prefix(5);
  if (!cls_name.starts_with("Iterator") && !cls_name.starts_with("Generator")) return {};  // spares long names a search
  ScopeNamePieces pieces = CutSuffixes(cls_name);
  if (pieces.plain != "Iterator" && pieces.plain != "Generator") return {};
  TextPieces items = SplitSubscripts(pieces.subscripts);
  return items.empty() ? TextPiece() : items.front();
}

}  // namespace

bool CDeduceCoreImpl::CanBeCalled(const Answer& value, CInferContext& ctx) {
  if (value->IsDef() || value->IsInstanceWithName("Callable")) return true;
  auto cls = DetailsAs<CClassDetails>(value->IsInstance() ? Details().GetDetailsForInstance(value, ctx) : nullptr);
  return cls && cls->GetAllMemberNames(ctx).Contains(String::Constant<"__call__">());
}

void CDeduceCoreImpl::_AddResolvedsForSingleCallable(Answers& resolved, const Answer& callee, std::string_view trailer,
                                                     CInferContext& ctx) {
  if (callee->IsTypeHint()) return AddInstanceHint(resolved, callee);
  if (!callee->IsClass() && !callee->IsDef()) return;
  CallByArguments call{*this, resolved, trailer, ctx};
  if (call.AddResultsOfBuiltin(callee)) return;
  for (const Answer& bound : call.BoundToFirstArgument(callee)) AddResultsOfBody(resolved, bound, trailer, ctx);
}

void CDeduceCoreImpl::AddResultsOfBody(Answers& resolved, const Answer& callee, std::string_view trailer,
                                       CInferContext& ctx) {
  py::Ref<CScope> body = callee->GetDefinedScope();
  if (py::Ref<CDefInfo> def = Callables().GetUnpackedDefInfo(callee)) {
    auto add_unless_wrapped = [&](const Answers& returned) {
      if (Answer manager = _TransformContextManagerReturn(returned, &*def, callee, ctx)) resolved.Add(manager);
      else resolved.Add(returned);
    };
    // The def line keeps the def's subscripts: only so do Self and what the call has bound reach the hint.
    if (def->return_hint) {
      const Term hint = FullyScopedNameWithScope(body->GetDefLineScope(), def->return_hint, true);
      const CallByArguments call{*this, resolved, trailer, ctx};
      return add_unless_wrapped(call.OfGivenClass(*body, ResolveReturnHint(hint, ctx)));
    }
    if (Answers yielded = Resolve(body->ExprIn(String::Constant<"yield">()), ctx); !yielded.empty())
      return add_unless_wrapped({InferredHint(callee, "Iterator", _TypeHintForResolved(yielded, *body, ctx))});
  }

  if (auto made = Typing().GetResolvedForTypingPrimitiveCall(callee, trailer, ctx.ScopeOfWholeExpr(), ctx))
    return resolved.Add(*made);
  resolved.Add(Resolve(body->ExprIn(String::Constant<"return">()), ctx));  // a class has its instance there
}

// Nobody knows of a call whether it is awaited, and an async def gives what it returns. So does what is declared to
// give an Awaitable[X] or a Coroutine[Any, Any, X].
Answers CDeduceCoreImpl::ResolveReturnHint(const Term& hint, CInferContext& ctx) {
  Answers given;
  for (const Answer& value : ResolveHint(hint, ctx)) {
    if (Term awaited = value->IsInstance() ? Typing().AwaitedOf(*value->scope) : nullptr)
      given.Add(ResolveHint(awaited, ctx));
    else given.Add(value);
  }
  return given;
}

// ---- @contextmanager and @asynccontextmanager

Answer CDeduceCoreImpl::_TransformContextManagerReturn(const Answers& returned, CDefInfo* unpacked, const Answer& def,
                                                       CInferContext& ctx) {
  TextPiece yielded = _ExtractYieldTypeFromIteratorOrGenerator(returned);
  if (yielded.IsNone()) return {};
  if (_IsDecoratedWithContextManager(unpacked, def, ctx)) return InferredHint(def, "ContextManager", yielded);
  if (_IsDecoratedWithContextManager(unpacked, def, ctx, "asynccontextmanager"))
    return InferredHint(def, "AsyncContextManager", yielded);
  return {};
}

TextPiece CDeduceCoreImpl::_ExtractYieldTypeFromIteratorOrGenerator(const Answers& resolved) {
  for (const Answer& single : resolved)
    if (TextPiece item = YieldTypeIn(single->ClassName()); !item.IsNone()) return item;
  for (const Answer& single : resolved) {
    std::string_view hint = AfterPrefix(single->Text());
    if (single->kind() != kInferredTypeHintKind || !hint.starts_with(kTypingModuleSymbolDot)) continue;
    if (TextPiece item = YieldTypeIn(hint.substr(kTypingModuleSymbolDot.size())); !item.IsNone()) return item;
  }
  return {};
}

bool CDeduceCoreImpl::_IsDecoratedWithContextManager(CDefInfo* unpacked, const Answer& def, CInferContext& ctx,
                                                     std::string_view kind) {
  if (!unpacked || unpacked->decorators.IsNone()) return false;
  auto is_contextmanager = [&](const Answer& single) {
    return single->IsDef() && single->GetDefinedScope()->NameMatches(kind, true) &&
           py::Equal(FullModuleName(single->loc()).get(), py::Name<"contextlib">());
  };
  return std::ranges::any_of(unpacked->Decorators(), [&](const String& decorator) {
    py::Ref<CScope> body = def.For("GetDefinedScope").GetDefinedScope();
    return body &&
           std::ranges::any_of(Resolve(FullyScopedNameWithScope(body->Parent(), decorator), ctx), is_contextmanager);
  });
}

// ---- from a call to the code that it runs

OrderedMap<Answer, Answer> CDeduceCoreImpl::GetDefsInvokedWhenCalled(const Answers& callees, bool include_base_object,
                                                                     CInferContext& ctx) {
  OrderedMap<Answer, Answer> invoked;
  auto add_overloads = [&](const Answer& def, const Answer& callee) {
    for (const auto& group : Callables().FindOverloadGroups({def}, ctx))
      for (const auto& overload : group->overload_list) invoked[overload->def_single] = callee;
  };
  auto is_of_object = [&](const Answer& def) {
    return def->scope_name().starts_with("object|") && Places().IsBuiltinLoc(def->loc());
  };
  for (const Answer& callee : callees) {
    if (callee->IsDef()) add_overloads(callee, callee);
    if (!callee->IsClass()) continue;
    py::Ref<CScope> instance = callee->GetDefinedScope()->InstanceForClass();
    for (const String& method : {String::Constant<".__init__">(), String::Constant<".__new__">()})
      for (const Answer& def : Resolve(instance->ExprIn(method), ctx))
        if (def->IsDef() && (include_base_object || !is_of_object(def))) add_overloads(def, callee);
  }
  return invoked;
}
