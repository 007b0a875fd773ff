// What Python sees of calls, hints and aliases.
#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/faces.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"

namespace {

using Ctx = CInferContext;

// ---- calls

// In a tree of steps (term, answers, steps below) that the caller has recorded: the term above the one where the class
// gave its instance.
py::Object FindConstructorOfInstance(Engine& engine, Answer instance, PyObject* steps, py::Object parent_term) {
  py::Recursion level;
  auto is_return_of_class = [&](const CFullyScopedName& term) {
    if (term.name != "return" || term.scope_name != instance.For("loc").GetClassNameOfInstance()) return false;
    return term.loc == instance->loc() ||
           py::Ask<"LocationsForSameModule", bool>(engine._fAnalysisFactory, term.loc, instance->loc());
  };
  for (const py::Object& step : py::Each(steps)) {
    auto [term, answers, below] = py::As<std::tuple<py::Object, py::Object, py::Object>>(step);
    if (!py::Check(PySequence_Contains(answers.get(), instance.OrNone()))) continue;
    if (is_return_of_class(py::As<Term>(term).For("name"))) return parent_term;
    if (py::Object found = FindConstructorOfInstance(engine, instance, below.get(), term); !found.IsNone())
      return found;
  }
  return {};
}

std::optional<Answers> TransformReturn(Engine& engine, PyObject* returned, CDefInfo* unpacked, Answer def, Ctx& ctx) {
  Answer manager = engine._TransformContextManagerReturn(Iterated(returned), unpacked, def, ctx);
  return manager ? std::optional(Answers{manager}) : std::nullopt;
}

String ExtractYieldType(Engine&, PyObject* resolved) {
  auto singles = py::As<std::vector<Answer>>(resolved);
  for (const Answer& single : singles) single.For("GetClassScope");
  if (PyAnySet_Check(resolved)) std::ranges::sort(singles, [](auto& a, auto& b) { return SortsBefore(a, b); });
  Answers answers;
  answers.Add(singles);
  return Engine::_ExtractYieldTypeFromIteratorOrGenerator(answers).ToStr();
}

void AddCalls(EngineType& type) {
  AddStep<&Engine::_AddResolvedsForSingleCallable>(type, "_AddResolvedsForSingleCallable",
                                                   {{"resolved"}, {"call_info"}, {"trailer"}, {"ctx"}});
  AddStep<&TransformReturn>(type, "_TransformContextManagerReturn",
                            {{"ret_set"}, {"unpacked"}, {"call_info"}, {"ctx"}});
  AddStep<[](Engine& engine, CDefInfo* unpacked, Answer def, Ctx& ctx) {
    return engine._IsDecoratedWithContextManager(unpacked, def, ctx);
  }>(type, "_IsDecoratedWithContextManager", {{"unpacked"}, {"call_info"}, {"ctx"}});
  AddStep<&ExtractYieldType>(type, "_ExtractYieldTypeFromIteratorOrGenerator", {{"resolved_set"}});
  AddStep<[](Engine& engine, PyObject* callees, bool include_base_object, Ctx& ctx) {
    return engine.GetDefsInvokedWhenCalled(Iterated(callees), include_base_object, ctx);
  }>(type, "GetDefsInvokedWhenCalled", {{"obj_resolved"}, {"include_base_object", false}, OptionalContext()});
  AddStep<&FindConstructorOfInstance>(type, "_FindConstructorOfInstance", {{"inst_r"}, {"step_seq"}, {"parent_term"}});
}

// ---- hints

py::Object ResolveKnownTypeVarBinding(Engine& engine, const Term& type_var, bool as_hint, Ctx& ctx) {
  std::optional<Answers> bound = engine._ResolveKnownTypeVarBinding(type_var, as_hint, ctx);
  return bound ? AsFrozenset(*bound) : py::Object();
}

InfoBytes TypeHintForResolved(Engine& engine, py::FrozenSet given, py::Ref<CScope> scope, Ctx& ctx) {
  Answers resolved = Iterated(given);
  auto needs_scope = [](const Answer& single) { return single->IsInstance(/*include_literals=*/false); };
  if (!scope && std::ranges::none_of(resolved, needs_scope)) scope = GlobalScope(engine.Places().GetBuiltinLoc());
  return engine._TypeHintForResolved(resolved, scope.For("loc"), ctx);
}

void AddHints(EngineType& type) {
  AddStep<[](Engine& engine, const Term& hint, Ctx& ctx) {
    return engine.ResolveAsHint(hint, ctx)->ResolvedAsFrozenset();
  }>(type, "ResolveHint", {{"hint_term"}, {"ctx"}});
  AddStep<&Engine::_ResolveHintImpl>(type, "_ResolveHintImpl", {{"hint_term"}, {"ctx"}});
  AddStep<&Engine::_AddResolvedsForTypeHint>(type, "_AddResolvedsForTypeHint", {{"resolved"}, {"single"}, {"ctx"}});
  AddStep<[](Engine& engine, Answers& values, PyObject* named, Term hint, Ctx& ctx) {
    engine._AddResolvedsForNonHintAsHint(values, Iterated(named), hint, ctx);
  }>(type, "_AddResolvedsForNonHintAsHint", {{"result"}, {"non_hint_resolved"}, {"hint_term"}, {"ctx"}});
  AddStep<[](Engine& engine, Answers& values, const Answer& type_var, Term hint, Ctx& ctx) {
    engine._AddResolvedsForHintTypeVar(values, type_var, hint, ctx);
  }>(type, "_AddResolvedsForHintTypeVar", {{"result"}, {"single"}, {"term"}, {"ctx"}});
  AddStep<&ResolveKnownTypeVarBinding>(type, "_ResolveKnownTypeVarBinding",
                                       {{"type_var_term"}, {"type_hint_context"}, {"ctx"}});
  AddStep<&Engine::_ResolvePossibleUnionTypeHint>(
      type, "_ResolvePossibleUnionTypeHint",
      {{"fully_scoped"}, {"as_type_hint"}, {"ctx"}, {"resolve_optional", false}});
  AddStep<&Engine::_PopPrefixesFromWithinTypeHint>(type, "_PopPrefixesFromWithinTypeHint", {{"single"}, {"ctx"}});
  AddStep<&TypeHintForResolved>(type, "_TypeHintForResolved", {{"resolved"}, {"scope"}, {"ctx"}});
}

// ---- aliases

// Python gets the frozensets that the result has, where it has one with these answers.
py::Object EnsureTypingReplaced(Engine& engine, Term term, Result given, py::Ref<Ctx> ctx) {
  CResolveResult& result = given.For("typing_replaced");
  if (result.typing_replaced) return result.TypingReplacedAsFrozenset();
  if (!ctx && !term) ctx = engine.NewContext();
  Answers replaced = engine._EnsureTypingReplaced(term, result, ctx.For("SubContext"));
  if (result.typing_replaced) return result.TypingReplacedAsFrozenset();
  return replaced == result.resolved ? result.ResolvedAsFrozenset() : AsFrozenset(replaced);
}

void AddAliases(EngineType& type) {
  AddStep<[](Engine& engine, Answers& resolved, py::FrozenSet expanding, Ctx& ctx) {
    engine._ReplaceTypingConstructs(resolved, py::As<Scopes>(expanding.get()), ctx);
  }>(type, "_ReplaceTypingConstructs", {{"resolved"}, {"expanding_aliases"}, {"ctx"}});
  AddStep<&EnsureTypingReplaced>(type, "_EnsureTypingReplaced", {{"term"}, {"result"}, {"ctx"}});
  AddStep<&Engine::_ResolveImplicitTypeAlias>(type, "_ResolveImplicitTypeAlias", {{"single"}, {"ctx"}});
  AddStep<&Engine::_GetDetailsForSubscriptableHintTerm>(type, "_GetDetailsForSubscriptableHintTerm",
                                                        {{"term"}, {"ctx"}});
}

}  // namespace

void AddHintSteps(EngineType& type) {
  AddCalls(type);
  AddHints(type);
  AddAliases(type);
}
