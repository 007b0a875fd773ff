// What Python sees of the resolution of a term: its parts, its syntax tree, the records of its names.
#include "pysource/inference/deducecore/faces.hpp"
#include "pysource/inference/deducecore/term_text.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

namespace {

using Ctx = CInferContext;
using Text = std::string_view;

Result ResolveToResult(Engine& engine, const Term& term, PyObject* ctx) {
  auto* given = py::NativeOrNull<Ctx>(ctx);
  if (!given && ctx != Py_None) RefuseAsContext(ctx);
  return engine.ResolveToResult(term, given);
}

Result ResolveInitialPart(Engine& engine, Text part, Ctx& ctx) {
  if (part == ":") py::Raise(PyExc_IndexError, "string index out of range");
  return engine._ResolveInitialPart(part, ctx);
}

Result ResolveGetItem(Engine& engine, Result base, Term term, String part, CScope* scope, Ctx& ctx) {
  bool is_one_subscript = part.starts_with('[') && CutLastTrailer(part).form == TermCut::Form::kOnePart;
  if (py::gAssertions && !is_one_subscript)
    py::Raise(PyExc_AssertionError, "Part is not a single trailer: %R; whole expr: %R", part.OrNone(),
              ctx.fWholeExpr.OrNone());
  return part.size() < 2 ? NoAnswers() : engine._ResolveGetItem({base, term}, part, scope, ctx);
}

void AddEntries(EngineType& type) {
  type.Method<&Engine::NewContext>("NewContext",
                                   {{"end_time", -1.0}, {"dont_scan", false}, {"terms_looked_for", py::MakeTuple()}})
      .Method<&ResolveToResult>("ResolveToResult", {{"fully_scoped"}, OptionalContext()})
      .Method<[](Engine& engine, const Term& term, Ctx* ctx) { return engine.ResolveToResult(term, ctx)->resolved; }>(
          "Resolve", {{"fully_scoped"}, OptionalContext()});
  AddStep<[](Engine& engine, py::FrozenSet resolved, bool keep_any, bool keep_hints, Ctx& ctx) {
    return engine.ReduceResolved(Iterated(resolved), keep_any, keep_hints, ctx);
  }>(type, "ReduceResolved", {{"resolved"}, {"keep_any", false}, {"keep_hints", false}, OptionalContext()});
}

void AddParts(EngineType& type) {
  AddStep<&Engine::_UnwrapTermAndPopPrefixes>(type, "_UnwrapTermAndPopPrefixes", {{"term"}});
  AddStep<&Engine::_ResolveImpl>(type, "_ResolveImpl", {{"fully_scoped"}, {"ctx"}});
  AddStep<&ResolveInitialPart>(type, "_ResolveInitialPart", {{"part"}, {"ctx"}});
  AddStep<[](Engine& engine, Result base, Term term, Text part, Ctx& ctx) {
    return engine._ResolveGetAttr({base, term}, part, ctx);
  }>(type, "_ResolveGetAttr", {{"base_result"}, {"base_term"}, {"part"}, {"ctx"}});
  AddStep<&ResolveGetItem>(type, "_ResolveGetItem",
                           {{"base_result"}, {"base_term"}, {"part"}, {"subscript_scope"}, {"ctx"}});
  AddStep<[](Engine& engine, Result base, Term term, Text trailer, Ctx& ctx) {
    return engine._ResolveCall({base, term}, trailer, ctx);
  }>(type, "_ResolveCall", {{"base_result"}, {"base_term"}, {"trailer"}, {"ctx"}});
  AddStep<[](Engine& engine, Result base, Term term, PyObject* given) {
    return InAnyContext(engine, given, [&](Ctx& ctx) { return engine._ResolveIterItem({base, term}, ctx); });
  }>(type, "_ResolveIterItem", {{"base_result"}, {"base_term"}, {"ctx"}});
}

void AddOperators(EngineType& type) {
  AddStep<[](Engine& engine, CNode* node, CScope& scope, PyObject* given) {
    return InAnyContext(engine, given, [&](Ctx& ctx) { return engine._ResolveNode(node, scope, ctx); });
  }>(type, "_ResolveNode", {{"node"}, {"scope"}, {"ctx"}});
  AddStep<[](Engine& engine, Answers& resolved, COperatorExpression& node, CScope& scope, PyObject* given) {
    TreesInUse walking;
    return InAnyContext(engine, given,
                        [&](Ctx& ctx) { engine._AddResolvedsForOperatorExpressionNode(resolved, node, scope, ctx); });
  }>(type, "_AddResolvedsForOperatorExpressionNode", {{"resolved"}, {"op_node"}, {"scope"}, {"ctx"}});
  AddStep<[](Engine& engine, COperatorExpression& node, CScope& scope, Ctx& ctx) {
    TreesInUse walking;
    return engine._FindResolvedForOrTypingUnionExpr(node, scope, ctx);
  }>(type, "_FindResolvedForOrTypingUnionExpr", {{"op_node"}, {"scope"}, {"ctx"}});
  AddStep<[](Engine& engine, Text op, PyObject* operand, py::Ref<CScope> scope, Ctx& ctx) {
    CScope& read_in = op == "not" && !scope ? engine.Places().GetBuiltinScope().For("scope") : scope.For("ExprIn");
    return engine._FindResolvedForUnaryOperator(op, py::NativeOrNull<CNode>(operand), read_in, ctx);
  }>(type, "_FindResolvedForUnaryOperator", {{"op_str"}, {"term_node"}, {"scope"}, {"ctx"}});
  AddStep<[](Engine& engine, Result operand, Text slot, PyObject*, Ctx& ctx) {
    return engine._FindResolvedsForSlotResult(operand, slot, ctx);
  }>(type, "_FindResolvedsForSlotResult", {{"exp_result"}, {"slot_str"}, {"arg_value_node"}, {"ctx"}});
}

void AddRecords(EngineType& type) {
  const py::Args of_single = {{"resolved"}, {"single"}, {"ctx"}};
  AddStep<&Engine::_ResolveUsingLookupName>(type, "_ResolveUsingLookupName", {{"term"}, {"ctx"}});
  AddStep<[](Engine&, py::Set resolved, Answer single, Ctx*) { py::CallMethod(resolved, py::Name<"add">(), single); }>(
      type, "_AddResolvedsForClassInfoBytes", of_single);
  AddStep<&Engine::_AddResolvedsForDefInfoBytes>(type, "_AddResolvedsForDefInfoBytes",
                                                 {{"resolved"}, {"single"}, {"as_attrib"}, {"before_scope"}, {"ctx"}});
  AddStep<[](Engine& engine, Answers& resolved, const Answer& single, bool as_attrib, Ctx& ctx) {
    return engine._AddResolvedsForPlainEquiv(resolved, single, as_attrib, ctx);
  }>(type, "_AddResolvedsForPlainEquiv", {{"resolved"}, {"single"}, {"as_attrib"}, {"ctx"}});
  AddStep<&Engine::_AddResolvedsForExpressionEquiv>(type, "_AddResolvedsForExpressionEquiv", of_single);
  AddStep<&Engine::_AddResolvedsForInstanceName>(type, "_AddResolvedsForInstanceName",
                                                 {{"resolved"}, {"fully_scoped"}, {"ctx"}});
  AddStep<&Engine::_AddResolvedsForProperty>(type, "_AddResolvedsForProperty", of_single);
  AddStep<[](Engine& engine, const Answer& single, PyObject* given) {
    return InAnyContext(engine, given, [&](Ctx& ctx) { return engine.IsSingleResolvedProperty(single, ctx); });
  }>(type, "IsSingleResolvedProperty", {{"single"}, {"ctx"}});
}

}  // namespace

void AddTermSteps(EngineType& type) {
  AddEntries(type);
  AddParts(type);
  AddOperators(type);
  AddRecords(type);
}
