// Assignments whose name belongs to another scope: to an attribute of an object, and to a global or nonlocal name. The
// other scope gets copies of the values' records, which are still read where they were written.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"

namespace {

bool HasRecordOfKind(const InfoBytes& records, char kind) {
  for (std::string_view record : NonNestedParts(records, ';'))
    if (KindOf(record) == kind) return true;
  return false;
}

bool HasDefRecord(const InfoBytes& records) {
  for (std::string_view record : NonNestedParts(records, ';'))
    if (IsDefKind(KindOf(PopLeadingPrefixes(record).rest))) return true;
  return false;
}

}  // namespace

bool CSingleScopeSecondaryScanner::_ScanForSetAttr(const String& name, CInferContext& parent_ctx) {
  py::Assert(!IsIndexedArgName(name) && InfoContains(name, "."));
  const Py_ssize_t dot = FindLastNonNested(name, ".");
  if (dot < 0 || !IsSingleNameToken(name.view().substr(dot + 1))) return false;
  const String attribute(name.view().substr(dot + 1));
  SubContext ctx(parent_ctx);
  std::optional<Answers> objects = _ResolveInThisScope(name.view().substr(0, dot), true, ctx);
  if (!objects) return true;
  Engine().OpenHints(*objects, ctx);

  std::vector<std::pair<py::Ref<CScope>, bool>> targets;  // and whether the name is one of the scope's instance names
  for (const Answer& object : *objects) {
    if (!_AddDerivedFor(object->loc())) continue;
    if (object->IsInstance(false)) {
      const py::Ref<CScope> scope = object->GetInstanceScope();
      if (scope && !HasMethodNamed(*scope, attribute, ctx)) targets.emplace_back(scope, true);
    } else if (object->IsClass()) {
      const py::Ref<CScope> scope = object->GetDefinedScope();
      targets.emplace_back(scope, false);
      targets.emplace_back(scope.For("InstanceForClass").InstanceForClass(), false);
    } else if (object->IsModule()) {
      targets.emplace_back(object->scope->ModuleScope(), false);
    }
  }
  if (IsUnfinished(ctx)) return true;
  if (targets.empty()) NoteSearchedInVain(ctx->ScopesSeen());  // also where it is known as an int: it may become more

  const InfoBytes values = Primary().GetInfoBytes(name);
  if (!values) return false;
  for (const auto& [scope, inst] : targets)
    if (const Facts derived = DerivedInfo(scope, ctx, attribute))
      _AddDerivedInfoForName(*derived, inst, attribute, values);
  return false;
}

// An instance's names win over its class's. A test that patches a method must not hide it from the whole project, nor
// an assignment to a property its declared type.
bool CSingleScopeSecondaryScanner::HasMethodNamed(CScope& instance_scope, const String& name, CInferContext& ctx) {
  for (const Facts& facts : Engine()._GetInstanceScopeList(instance_scope, {}, ctx))
    if (facts && (HasDefRecord(facts->GetInfoBytes(name)) || HasDefRecord(facts->GetInfoBytes(name, true))))
      return true;
  return false;
}

void CSingleScopeSecondaryScanner::_AddInfoForGlobal(const String& name, CInferContext& ctx) {
  if (!ScannedScope().IsTopLevelModule()) CopyValues(name, ScannedScope().ModuleScope(), true, ctx);
}

void CSingleScopeSecondaryScanner::_AddInfoForNonlocal(const String& name, CInferContext& ctx) {
  for (py::Ref<CScope> scope = ScannedScope().Parent(); scope && !scope->IsTopLevelModule(); scope = scope->Parent()) {
    ctx.AddScopeToScopesSeen(scope);  // also one that doesn't own the name: an edit may change that
    const Facts facts = Cache().GetBlockFacts(scope);
    if (!facts || !IsDefKind(facts->scope_kind)) continue;
    const InfoBytes records = facts->GetInfoBytes(name);
    if (HasRecordOfKind(records, kSetKind) && !HasRecordOfKind(records, kNonlocalKind))
      return CopyValues(name, scope, false, ctx);
  }
}

// The values, and not a reference to the name: that would lead back to the owner, and from there to every other
// function that sets it. With `defines` the owner need not bind the name itself.
void CSingleScopeSecondaryScanner::CopyValues(const String& name, const py::Ref<CScope>& owner, bool defines,
                                              CInferContext& ctx) {
  const Facts derived = DerivedInfo(owner, ctx, name);
  if (!derived) return;
  const InfoBytes records = Primary().GetInfoBytes(name);
  for (std::string_view record : NonNestedParts(records, ';')) {
    const char kind = KindOf(record);
    if (IsValueKind(kind) || (defines && (kind == kSetKind || kind == kSetTypeHintKind)))
      _AddDerivedInfoForName(*derived, false, name, record);
  }
}
