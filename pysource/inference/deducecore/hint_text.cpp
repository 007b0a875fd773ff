// The way back from answers to a hint, for types that no source states: the items of a generator, or of a display.
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"

namespace {

// The name of the instance's class, with its place in front wherever the name alone would mean something else.
String NameOfClass(CDeduceCoreImpl& engine, const Answer& instance, CScope& read_in, CInferContext& ctx) {
  py::Ref<CScope> cls = instance->GetClassScope();
  auto [parent, leaf] = cls->ParentAndLeaf();
  const Location& loc = cls->loc;
  if (loc == read_in.loc) return parent == read_in.name ? leaf : PrefixExprWithLocationAndScope(leaf, {}, parent);
  if (ScopeNameMatches(leaf, "None")) return leaf;
  if (parent == "" && engine.Places().IsBuiltinLoc(loc) && engine.IsNameBuiltin(read_in.ExprIn(leaf), ctx)) return leaf;
  return PrefixExprWithLocationAndScope(leaf, loc, parent);
}

}  // namespace

InfoBytes CDeduceCoreImpl::_TypeHintForResolved(const Answers& resolved, CScope& scope, CInferContext& ctx) {
  Answers values = resolved;
  OpenHints(values, ctx);
  OrderedSet<InfoBytes> hints;
  for (const Answer& single : values) {
    if (String literal = Typing()._GetLiteralHintForSingle(single))
      hints.Add(BuildTypingExprForInferredTypeHint(literal));
    else if (single->IsInstance()) hints.Add(InfoBytes(NameOfClass(*this, single, scope, ctx).view()));
  }
  if (hints.empty()) return BuildTypingExprForInferredTypeHint("Any");
  if (hints.size() == 1) return hints.front();

  hints.Sort();
  std::string members;
  for (const InfoBytes& hint : hints) members.append(members.empty() ? "" : ", ").append(hint.view());
  return BuildTypingExprForInferredTypeHint("Union[" + members + "]");
}
