// The details of a def: what Self is in it, and which of its parameters have hints.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/text/uncollected.hpp"

// The flags are reset before any file's type variables are added, since _AddSingleFileDetails only
// ever turns fUsesSelfTypeVar on.
void CDetailsWithSelfVar::Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
                               py::Ref<_CDetailsStoreImpl> details_store) {
  CDeducedTraits::Init(std::move(defined_scope), std::move(primary_single), std::move(parent_details),
                       std::move(details_store));
  fUsesSelfTypeVar = false;
  fMethodFlags = 0;
}

void CDetailsWithSelfVar::_AddSingleFileDetails(const FileTypeVars& single_file_details) {
  if (!fUsesSelfTypeVar) {
    const py::ListOf<String>& type_vars = single_file_details.For("fOrderedTypeVars").fOrderedTypeVars;
    // Self counts only in first place: [Self, T] sets the flag, while [T] and an empty list leave
    // it. The length is asked first because an empty list has no item 0.
    fUsesSelfTypeVar = py::Length(type_vars.get()) > 0 && type_vars[0].view() == kSelfTypeVarName;
  }
  CDeducedTraits::_AddSingleFileDetails(single_file_details);
}

// A value bound to Self in this def's own substitutions comes first. With nondefault_only an empty
// result means that there is none, or that Self isn't used.
Term CDetailsWithSelfVar::GetSelfTypeVarValue(bool nondefault_only) {
  if (!fUsesSelfTypeVar) return {};
  String self_name(py::Object::Share(kSelfTypeVarName.get()));
  if (Term bound = GetTypeVarSubstitionDict(DefinedScope().loc).Get(self_name)) return bound;
  return nondefault_only ? Term() : GetDefaultSelfTypeVarValue();
}

Term CDetailsWithSelfVar::GetDefaultSelfTypeVarValue() {
  // This test also guards the next line: _CreateCallableDetails clears the flag when there is no
  // parent, so here a class can be expected.
  if (!UsesSelfTypeVar()) return {};
  py::Ref<CScope> cls(&fParentDetails.For("fDefinedScope").DefinedScope());
  // In a class method of A, Self stands for the class A, and otherwise for an instance of A. A
  // static method is treated like a plain one.
  py::Ref<CScope> type = fMethodFlags & kIsClassMethodFlag ? cls : cls->InstanceForClass();
  return cls->ExprIn(CCallableSupport::_GetTypeHintForScope(type.For("name"), *cls));
}

void CCallableDetails::Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
                            py::Ref<_CDetailsStoreImpl> details_store) {
  CDetailsWithSelfVar::Init(std::move(defined_scope), std::move(primary_single), std::move(parent_details),
                            std::move(details_store));
  fHintedArgIndexes = {};
}

// Collects positions over all overloads, and the set merges those that repeat. When no parameter
// qualifies, the field keeps the null from Init.
void CCallableDetails::_ComputeHintedArgIndexes(const std::vector<Answer>& all_singles) {
  absl::InlinedVector<Py_ssize_t, 8> hinted;
  for (const Answer& single : all_singles) {
    py::Ref<CDefInfo> def = Store().Engine().Callables().GetUnpackedDefInfo(single);
    // A definition that can't be unpacked adds nothing, and the others still count.
    if (!def) continue;
    // In "def f(a, b: int, *args: str)" only b qualifies: a has no hint, and args has a prefix.
    // Parameters with a negative pos_index have no position to record.
    for (const py::Ref<CArgTextInfo>& parameter : def->arg_info_list)
      if (parameter->type_hint && !parameter->prefix && parameter->pos_index >= 0)
        hinted.push_back(parameter->pos_index);
  }
  if (!hinted.empty()) fHintedArgIndexes = LeaveToReferenceCount(py::SetOf<Py_ssize_t>::Frozen(hinted));
}
