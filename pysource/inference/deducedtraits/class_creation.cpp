// The steps by which the details of a class are filled.
#include <absl/cleanup/cleanup.h>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"

py::Ref<CClassDetails> _CDetailsStoreImpl::_CreateClassDetails(const py::Ref<CScope>& scope,
                                                               const Definitions& all_singles, CInferContext& ctx) {
  // A module has no class details, so this is a normal null answer and not an error.
  if (scope->IsTopLevelModule()) return {};
  if (all_singles.empty()) py::Raise(PyExc_IndexError, "list index out of range");
  const Answer& primary = all_singles.front();
  Details parent = _GetDetailsForScope(scope->Parent(), ctx);
  // Generic in the type of details, so that a special form and an ordinary class go through the
  // same Init and come back as the same base type.
  auto make = [&](auto details) -> py::Ref<CClassDetails> {
    details->Init(scope, primary, parent, py::Ref<_CDetailsStoreImpl>(this));
    return details;
  };
  py::Ref<CClassDetails> details =
      Typing().IsSpecialForm(*scope) ? make(py::New<CSpecialFormDetails>()) : make(py::New<CClassDetails>());

  // Listed before it is filled, because working out the bases can lead back to this very class, as
  // in "class Node(Base['Node'])". The cleanup removes it on every way out. Classes begun
  // meanwhile add and remove their own entries above it, so the last entry is this one again.
  unfinished_.push_back({scope, details});
  absl::Cleanup finished = [this] { unfinished_.pop_back(); };
  // What its bases' subscripts and arguments name is read where the class statement stands.
  ctx.fWholeExpr = primary->scope->ExprIn(details->DefinedScope().name);
  _InitializeClassDetails(*details, scope, all_singles, ctx);
  return details;
}

// The order matters, as each step reads what earlier ones left in details: first a placeholder,
// then the type variables, the immediate bases, all bases, and last the flags that depend on the
// bases.
void _CDetailsStoreImpl::_InitializeClassDetails(CClassDetails& details, const py::Ref<CScope>& scope,
                                                 const Definitions& all_singles, CInferContext& ctx) {
  py::Assert(details.PrimarySingle().IsClass());
  // Who meets the class unfinished finds no type variables, but doesn't fail.
  FileTypeVars none_yet = py::New<_CSingleFileTypeVarInfo>();
  // An entry for the defining file with an empty list of type variables, to be seen until
  // InitializeTypeVars has done its work.
  none_yet->Init(details.DefinedScope().loc, {}, false, details.fParentDetails);
  details._fSingleFileDetailsDict = py::DictOf<Location, FileTypeVars>::New();
  details._fSingleFileDetailsDict.Set(none_yet->fLoc, none_yet);

  if (auto* form = py::NativeOrNull<CSpecialFormDetails>(details.self())) _InitializeLiteralDetails(*form, ctx);
  InitializeTypeVars(details, scope, all_singles, ctx);
  details._SetImmediateBaseClassList(py::ListOf<BasePair>::Of(_FindImmediateBaseList(details, all_singles, ctx)));
  // Starts from the immediate bases, so those must have been set by the line above.
  details._SetAllBaseDetailsList(py::ListOf<Details>::Of(_FindAllBasesFromDetails(details, ctx)));
  // Both tests get nothing but the details, so they can only be right once the base lists are in.
  details.derives_from_enum = _IsEnumSubClass(details);
  details.derives_from_named_tuple = IsNamedTupleSubClass(details);
}

// A specialization doesn't read the files again, unless the generic class can't be had, as when time has run out.
void _CDetailsStoreImpl::InitializeTypeVars(CClassDetails& details, const py::Ref<CScope>& scope,
                                            const Definitions& all_singles, CInferContext& ctx) {
  String subscripts = scope->LeafSubscripts().ToStr();
  if (details.DefinedScope().IsSpecialized()) {
    if (py::Ref<CClassDetails> generic = GetClassDetails(scope->Unspecialized(), ctx)) {
      // WithDefaults completes the subscripts first: for "class Box[T, U = str]", Box[int] also
      // needs a value for U.
      SpecializeTypeVars(details, *generic, WithDefaults(*generic, subscripts, ctx));
      // Whether the class can be subscripted is a trait of the generic class, so the flags are
      // copied and the reading below is skipped.
      return details._SetGenericFlags(generic->fIsTypingGenericName, generic->fIsSubscriptable);
    }
  }
  FindTypeVars(details, all_singles, subscripts, ctx);
  bool is_generic_name = Typing().IsTypingGenericName(details.fPrimarySingle), declares = false;
  // A class may have an entry for more than one file, and it is enough that one declares
  // parameters, as "class Box[T]" does. Such a class is subscriptable without being a generic name
  // of typing.
  for (auto [loc, type_vars] : details._fSingleFileDetailsDict) declares |= type_vars->fHasDeclTypeParams;
  details._SetGenericFlags(is_generic_name, is_generic_name || declares);
}
