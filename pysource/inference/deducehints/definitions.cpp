// One class or def that a source file and its stubs each define.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

const CKindFilter& ClassOrDefInfoOnly() {
  // Allocated once and never deleted, so no destructor runs for it at exit.
  static const CKindFilter& filter =
      *new CKindFilter{kClassPrefix, kFunctionPrefix, kMethodPrefix, kUnboundMethodPrefix};
  return filter;
}

Answer AsBoundMethod(const Answer& unbound) {
  return unbound->ReplaceInfoBytes(InfoBytes(Utf8Concat({kMethodPrefix, AfterPrefix(unbound->Text())})));
}

namespace {

// Gives a single that was found by its plain name the subscripts of the scope that was asked for.
// The parent's go into the scope it was found in, the leaf's into its info bytes.
Answer SpecializedAs(CScope& scope, const Answer& single) {
  py::Ref<CScope> found_in = single->scope;
  if (ScopeName parent = scope.ParentName(); IsSpecializedScope(parent))
    found_in = found_in->ReplaceName(SpecializeScopeName(found_in->name, parent));
  return single->Replace(SpecializeInfoBytes(single->ibytes, scope.name), found_in);
}

// Moves the first definition in that file to the front of the range, and gives the rest.
std::span<Answer> PutFirst(std::span<Answer> singles, const Location& loc) {
  // The rotation keeps the order of those it passes: with c found, [a, b, c] becomes [c, a, b] and
  // [a, b] is returned. If nothing is found the whole range comes back, so its size tells the
  // caller whether anything moved.
  auto found = std::ranges::find(singles, loc, [](const Answer& single) { return single->loc(); });
  if (found == singles.end()) return singles;
  std::rotate(singles.begin(), found, found + 1);
  return singles.subspan(1);
}

// Compares kind, name and index, but neither the location nor the other suffixes; the caller
// checks the location.
bool DefineTheSame(const Answer& a, const Answer& b) {
  if (a->kind() != b->kind()) return false;
  ScopeNameSuffixes of_a = SplitSuffixes(a->GetDefinedScope()->name), of_b = SplitSuffixes(b->GetDefinedScope()->name);
  return of_a.name == of_b.name && of_a.index == of_b.index;
}

}  // namespace

std::vector<Answer> CTypingGenericSupport::_FindAllClsOrDefSingles(CScope& scope, char kind, CInferContext& ctx,
                                                                   bool abort_on_class) {
  if (IsSpecialFormName(scope)) {
    // A form would be answered as a class, so abort_on_class leaves nothing to give.
    Answer form = abort_on_class ? nullptr : GetSingleForSpecialFormName(scope.name, /*instance=*/false, ctx);
    return form ? std::vector{form} : std::vector<Answer>();
  }

  // The lookup goes by the name without subscripts; SpecializedAs puts them back on each match.
  py::Ref<CScope> plain = scope.Unspecialized();
  Term name = plain->IsTopLevelModule() ? plain->AsExpr() : plain->Parent()->ExprIn(plain->LeafName());
  std::vector<Answer> singles;
  for (Answer single : CSingleResolvedIter(Engine().LookupName(name, ctx), Engine(), ctx, &ClassOrDefInfoOnly())) {
    // A name can also lead to something that is defined under a different one, as an alias does;
    // that is no definition of this scope.
    if (!single->DefinedNameMatches(plain->name)) continue;
    // One class discards even the singles gathered so far.
    if (abort_on_class && single->IsClass()) return {};
    // Must precede the comparison of kinds, which an unbound method would fail when methods are
    // asked for.
    if (kind == kMethodKind && single->IsUnboundMethod()) single = AsBoundMethod(single);
    if (single->kind() == kind) singles.push_back(scope.IsSpecialized() ? SpecializedAs(scope, single) : single);
  }

  Location primary = Places().GetPrimaryLocation(scope.loc);
  // The outer call sees only what the inner one left, so the scope's own file can't displace the
  // primary: [own, x, primary] becomes [primary, own, x]. An unchanged size means that neither
  // file has a definition. Those from elsewhere then count only if the scope is itself in the
  // primary location.
  bool are_all_elsewhere = PutFirst(PutFirst(singles, primary), scope.loc).size() == singles.size();
  if (are_all_elsewhere && scope.loc != primary) singles.clear();
  return singles;
}

void CTypingGenericSupport::RemoveRedundantSingles(Answers& resolved) {
  if (resolved.size() < 2) return;
  Answers redundant;
  for (const Answer& single : resolved) {
    if (!IsDefOrClassKind(single->kind())) continue;
    Location primary = Places().GetPrimaryLocation(single->loc());
    auto is_its_twin = [&](const Answer& other) { return other->loc() == primary && DefineTheSame(single, other); };
    // A single in its own primary location always stays. Removal waits until after the loop,
    // because each step searches all of resolved.
    if (primary != single->loc() && std::ranges::any_of(resolved, is_its_twin)) redundant.Add(single);
  }
  if (!redundant.empty()) resolved.RemoveIf([&](const Answer& single) { return redundant.Contains(single); });
}
