// What is put into a generic container tells what it holds: after items.append(1) or table["a"] = 1 the name gets the
// hint list[int] or dict[str,int]. All this is off unless kSpecializeGenericsFromArgs is set.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"
#include "pysource/scanning/blockreader/settings.hpp"

namespace {

using Parameters = std::vector<py::Ref<CArgTextInfo>>;

// Those behind self. The marker "/" is none.
Parameters ParametersOfCall(const Answer& method) {
  const TextPiece text = SplitDefSignature(SplitDefRecord(method->Text()).signature).first;
  if (text.IsNone()) return {};
  auto parameters = py::As<Parameters>(ParseDefArgs(text.ToStr()));
  std::erase_if(parameters, [](const auto& parameter) { return parameter->prefix == "/"; });
  if (!parameters.empty()) parameters.erase(parameters.begin());
  return parameters;
}

std::vector<String> TypeVariablesOf(const Details& cls, const Answer& method) {
  const py::ListOf<String> names = cls ? cls->GetOrderedTypeVars(method->loc()) : py::ListOf<String>();
  return names ? py::As<std::vector<String>>(names) : std::vector<String>();
}

Answers AnswersInRecords(const InfoBytes& records, CScope& scope, CDeduceCore& engine) {
  const OwnedContext ctx(engine.NewContext());
  Answers answers;
  for (const Answer& single : CSingleResolvedIter(records, scope, engine, ctx)) answers.Add(single);
  return answers;
}

// ":Ydict|0|[str|0|,().Any]". Empty when no type variable is bound to more than Any.
InfoBytes SpecializedHint(const CScope& cls, const std::vector<String>& type_variables,
                          const OrderedMap<String, InfoBytes>& bindings, CPlaceStash& places) {
  std::string hint(kInferredTypeHintPrefix);
  if (places.IsTypingLoc(cls.loc)) hint += kTypingModuleSymbolDot;
  hint.append(cls.name.view()) += '[';
  bool says_something = false;
  for (const String& name : type_variables) {
    const InfoBytes* bound = bindings.Find(name);
    const std::string_view type = bound ? bound->view() : kTypingModuleSymbolDotAny;
    says_something |= type != kTypingModuleSymbolDotAny;
    hint.append(type) += ',';
  }
  hint.back() = ']';
  return says_something ? InfoBytes(hint) : InfoBytes();
}

}  // namespace

// ---- the two ways in

bool CSingleScopeSecondaryScanner::_AddInfoForSpecializedGenerics(std::string_view name,
                                                                  std::span<const Answer> methods,
                                                                  const ArgRecords& arguments, CInferContext& ctx) {
  const std::optional<Trailers> parts = SplitTrailers(name);
  if (!parts || parts->size() < 2 || !parts->back().starts_with('.')) return false;
  if (!_AddDerivedFor(ScannedScope().loc) || methods.empty()) return false;
  if (ctx.OutOfTime()) return true;
  const String object(WithoutLastTrailer(*parts));
  const std::optional<Answers> resolved = _ResolveInThisScope(object, true, ctx);
  if (!resolved) return true;
  const Details cls = DetailsStore().GetDetailsForInstance(*resolved, ctx);
  if (!cls) return ctx.OutOfTime();
  return std::ranges::any_of(methods, [&](const Answer& method) {
    return _ProcessSingleCalledTypevarMethod(object, cls->fDefinedScope.For("name"), method, arguments, ctx);
  });
}

// name[key] = value is a call of __setitem__.
bool CSingleScopeSecondaryScanner::_ScanSubscriptTarget(std::string_view name, std::string_view record,
                                                        CInferContext& parent_ctx) {
  py::Assert(name.ends_with(']'));
  if (!kSpecializeGenericsFromArgs) return false;
  const std::optional<Trailers> parts = SplitTrailers(name);
  if (!parts || parts->size() != 2 || !parts->back().starts_with('[') || parts->back().size() < 3) return false;
  const std::string_view key = StripStr(parts->back().substr(1, parts->back().size() - 2));
  if (!_AddDerivedFor(ScannedScope().loc) || FindNonNestedByte(key, ':') >= 0) return false;

  SubContext ctx(parent_ctx);
  const String object(parts->front());
  const std::optional<Answers> resolved = _ResolveInThisScope(object, true, ctx);
  if (!resolved) return true;
  const Details cls = DetailsStore().GetDetailsForInstance(*resolved, ctx);
  if (!cls) return ctx->OutOfTime();
  const std::optional<Answers> setters = _ResolveInThisScope(std::string(object.view()) + ".__setitem__", false, ctx);
  if (!setters) return true;
  const std::vector<Answer> methods = _GetTypevarMethodList({setters->begin(), setters->end()}, ctx);
  if (methods.empty()) return false;
  const InfoBytes key_record = _GetInfoBytesForResolvedArgText(key, ctx);
  if (!key_record) return ctx->fIncomplete;  // else it is one that can't be described
  for (const Answer& method : methods)
    _ProcessSingleCalledTypevarMethod(object, cls->fDefinedScope.For("name"), method, {key_record, InfoBytes(record)},
                                      ctx);
  return false;
}

// ---- methods with a parameter whose whole hint is a type variable of their class

std::vector<Answer> CSingleScopeSecondaryScanner::_GetTypevarMethodList(std::span<const Answer> resolved,
                                                                        CInferContext& ctx) {
  std::vector<Answer> methods;
  for (const Answer& single : resolved)
    if (_MethodWithTypeVariable(single, ctx)) methods.push_back(single);
  return methods;
}

bool CSingleScopeSecondaryScanner::_MethodWithTypeVariable(const Answer& method, CInferContext& ctx) {
  if (!method.For("IsMethod").IsMethod()) return false;
  OrderedSet<String> hints;
  for (const py::Ref<CArgTextInfo>& parameter : ParametersOfCall(method))
    if (parameter->type_hint) hints.Add(parameter->type_hint);
  if (hints.empty()) return false;
  const Term class_name = method->GetDefinedScope().For("Parent").Parent().For("AsExpr").AsExpr();
  const py::Ref<CResolveResult> cls = Engine().ResolveToResult(class_name, ctx);
  if (cls->resolved.empty()) return false;
  return std::ranges::any_of(TypeVariablesOf(DetailsStore().GetDetails(cls->resolved, ctx), method),
                             [&](const String& name) { return hints.Contains(name); });
}

// True when the time ran out first.
bool CSingleScopeSecondaryScanner::_ProcessSingleCalledTypevarMethod(const String& obj_name, const CScope& obj_class,
                                                                     const Answer& method, const ArgRecords& arguments,
                                                                     CInferContext& ctx) {
  if (!method.For("IsMethod").IsMethod()) return false;
  const ScopeName class_name = ParentScopeName(SplitDefRecord(method->Text()).scope_name);
  const Answers cls = {CreateSingleResolvedForClass(method->loc(), class_name)};
  const std::vector<String> type_variables = TypeVariablesOf(DetailsStore().GetDetails(cls, ctx), method);
  if (type_variables.empty()) return false;
  if (ctx.OutOfTime()) return true;
  const Parameters parameters = ParametersOfCall(method);
  if (parameters.size() != arguments.size()) return false;

  OrderedMap<String, InfoBytes> bindings;
  for (size_t i = 0; i < parameters.size(); ++i) {
    const String& hint = parameters[i]->type_hint;
    if (!hint || !arguments[i]) continue;
    const Answers values = AnswersInRecords(arguments[i], ScannedScope(), Engine());
    if (std::ranges::find(type_variables, hint) != type_variables.end()) bindings[hint] = _GetHintFromResolved(values);
    else if (!_OneArgMatches(method, *parameters[i], values, ctx)) return false;
  }
  if (const InfoBytes hint = SpecializedHint(obj_class, type_variables, bindings, Places()))
    if (const Facts derived = DerivedInfo(fScope, ctx)) collector_.Replace(derived->type_equivs, obj_name, hint);
  return false;
}

// Where it can't tell, it accepts: it refuses only instances none of which is of a class that the hint names.
bool CSingleScopeSecondaryScanner::_OneArgMatches(const Answer& callable, const CArgTextInfo& arg_def,
                                                  const Answers& values, CInferContext& ctx) {
  const Term hint = callable.For("scope").scope.For("Parent").Parent().For("ExprIn").ExprIn(arg_def.type_hint);
  const py::Ref<CResolveResult> hinted = Engine().ResolveToResult(hint, ctx);
  if (hinted->resolved.empty()) return true;
  OrderedSet<std::pair<Location, String>> accepted;
  for (const Answer& type : hinted->resolved) {
    if (!type->IsTypeHint() && !type->IsClass()) continue;
    const String name = type->IsClass() ? type->GetDefinedScopeName() : type->GetTypeHintBytes().ToStr();
    accepted.Add({Places().GetPrimaryLocation(type->loc()), name});
  }
  bool saw_instance = false;
  for (const Answer& value : values) {
    if (!value->IsInstance()) continue;
    const Location loc = value->IsLiteral() ? Places().GetBuiltinLoc() : Places().GetPrimaryLocation(value->loc());
    if (accepted.Contains({loc, value->GetClassNameOfInstance()})) return true;
    saw_instance = true;
  }
  return !saw_instance;
}
