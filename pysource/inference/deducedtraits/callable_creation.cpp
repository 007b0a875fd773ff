// How the details of defs and def lines are made.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"

// The first definition is the primary one, but type variables, hints and decorators are gathered
// from all of them. fUsesSelfTypeVar is cleared only at the end, because adding type variables can
// turn it on.
py::Ref<CCallableDetails> _CDetailsStoreImpl::_CreateCallableDetails(const py::Ref<CScope>& scope,
                                                                     const Definitions& all_singles,
                                                                     CInferContext& ctx) {
  if (all_singles.empty()) py::Raise(PyExc_IndexError, "list index out of range");
  const Answer& primary = all_singles.front();
  auto details = py::New<CCallableDetails>();
  details->Init(scope, primary, _GetDetailsForScope(scope->Parent(), ctx), py::Ref<_CDetailsStoreImpl>(this));

  // A specialization doesn't read the files again, unless the generic def can't be had, as when time has run out.
  String subscripts = scope->LeafSubscripts().ToStr();
  // Without subscripts this stays null, and the def is read from its definitions. For f[int] the
  // details of f are used instead.
  Details unspecialized = subscripts ? _GetDetailsForScope(scope->UnspecializedLeaf(), ctx, primary->kind()) : nullptr;
  if (auto generic = DetailsAs<CCallableDetails>(unspecialized)) {
    SpecializeTypeVars(*details, *generic, subscripts);
    // Subscripts change neither which parameters have hints nor how the def is decorated, so both
    // are taken over as they are.
    details->_SetHintedArgIndexes(generic->fHintedArgIndexes);
    details->_SetMethodFlags(generic->fMethodFlags);
  } else {
    FindTypeVars(*details, all_singles, subscripts, ctx);
    details->_ComputeHintedArgIndexes(all_singles);
    // Only a def directly in a class is a method. For others the flags stay 0, as Init left them.
    if (DetailsAs<CClassDetails>(details->fParentDetails)) details->_SetMethodFlags(_FindMethodFlags(all_singles, ctx));
  }
  // Without a class, as under a false condition, there is nothing for Self to be.
  if (!details->fParentDetails) details->fUsesSelfTypeVar = false;
  return details;
}

// The flags are joined over all definitions, so one overload with @classmethod is enough to mark
// the whole def. The caller has already checked that the parent is a class.
Py_ssize_t _CDetailsStoreImpl::_FindMethodFlags(const Definitions& all_singles, CInferContext& ctx) {
  Py_ssize_t flags = kIsMethodFlag;
  for (const Answer& single : all_singles) {
    MethodDecorator decorator = Engine().Callables().GetBuiltinMethodDecorator(single, ctx);
    if (decorator == MethodDecorator::kClassMethod) flags |= kIsClassMethodFlag;
    if (decorator == MethodDecorator::kStaticMethod) flags |= kIsStaticMethodFlag;
  }
  return flags;
}

// Builds on the details of the def or class that the line belongs to, and gives null when the name
// isn't that of a def line or its owner is neither.
py::Ref<CDefLineDetails> _CDetailsStoreImpl::_CreateDefLineDetails(const py::Ref<CScope>& scope, CInferContext& ctx) {
  ScopeName owner_name = ScopeNameOps().ExtractPlainNameFromDefLineName(scope->name);
  if (!owner_name) return {};
  Details owner = GetDetails(NormalizedScope(scope->loc, owner_name), ctx);
  auto def = DetailsAs<CCallableDetails>(owner);
  if (!def && !DetailsAs<CClassDetails>(owner)) return {};

  // The owner's own def line scope is preferred. The scope passed in serves only when the owner
  // has none.
  py::Ref<CScope> def_line = owner->DefinedScope().GetDefLineScope();
  auto details = py::New<CDefLineDetails>();
  details->Init(def_line ? def_line : scope, owner->fPrimarySingle, owner->fParentDetails,
                py::Ref<_CDetailsStoreImpl>(this));
  // The owner's entries for each file are added as they are, so the line has the same type
  // variables and nothing is read again.
  for (auto [loc, type_vars] : owner->_fSingleFileDetailsDict) details->_AddSingleFileDetails(type_vars);
  if (def) {
    details->_SetMethodFlags(def->fMethodFlags);
    // Set after the loop above, so that the def's answer stands: it may have been cleared for lack
    // of a class although Self is among the type variables.
    details->fUsesSelfTypeVar = def->fUsesSelfTypeVar;
  }
  details->_Finalize();
  return details;
}
