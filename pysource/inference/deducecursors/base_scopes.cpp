// Where attributes come from besides the object itself: the bases of a class, and the type of a module, def or class.
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/block_facts_iter.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/placestash/placestash.hpp"

void CBlockFactsIter::_AddInstanceScopesToExtraList(CScope& leaf_scope, const Location& fallback_leaf_loc) {
  auto class_and_bases = Engine()._GetInstanceScopeList(leaf_scope, fallback_leaf_loc, Context());
  // Marks the queue as begun even if the list turns out to hold nothing, and keeps an earlier
  // mark.
  _fPendingNextInfoList.begun |= bool(class_and_bases);
  for (Facts facts : class_and_bases) {
    _fPendingNextInfoList.Push(std::move(facts));
    if (_fLeafOnly) break;
  }
}

void CBlockFactsIter::_AddNonInstanceScopeBasesToExtraList(bool is_def) {
  if (_fLeafOnly) return;
  // A module, def or class is itself an instance of some type, so its further attributes are those
  // of an instance of that type. A type that isn't found adds nothing.
  auto add_instance_of = [&](const String& name_in_types) {
    if (py::Ref<CScope> cls = Engine().Places().GetTypesClassScope(name_in_types, Context()))
      _AddInstanceScopesToExtraList(*cls->InstanceForClass(), {});
  };
  if (Leaf().IsTopLevelModule()) return add_instance_of(String::Constant<"ModuleType">());
  if (is_def) return add_instance_of(String::Constant<"FunctionType">());

  // What its class methods set on a class stands in the facts of its instances. Python is shown the language's scopes.
  if (!IsHeldByPython()) _AddInstanceScopesToExtraList(*Leaf().InstanceForClass(), {});
  // Old-style classes of Python 2 are instances of ClassType. The attributes of type come after
  // them.
  if (Engine().Places().GetPythonMajorVersion() < 3) add_instance_of(String::Constant<"ClassType">());
  if (Location builtins = Engine().Places().GetBuiltinLoc())
    _AddInstanceScopesToExtraList(*NormalizedScope(builtins, ScopeName(String::Constant<"type|0|:">())), {});
}

void CBlockFactsIter::_InitForClassAttribResolution(const Facts& maybe_leaf_info) {
  _fRemainingClassScopeList.Clear();
  // Set by hand, because the list can stay empty below, when there are no details.
  _fRemainingClassScopeList.begun = true;
  py::Ref<CScope> for_scope(&ScopeOf(maybe_leaf_info.For("key")));
  const ScopeName& specialized = maybe_leaf_info->specialized_scope_name;
  Details details =
      Engine().Details().GetDetails(specialized ? NormalizedScope(for_scope->loc, specialized) : for_scope, Context());
  if (!details) return;

  // Facts at hand are used if the class is defined in this very scope; otherwise GetNext fetches
  // its scope from the queue. Either way the class comes before its bases, which are queued behind
  // it in the order of fAllBaseDetailsList.
  if (details->fDefinedScope == for_scope) _AddToPendingList(maybe_leaf_info, /*add_extra=*/true);
  else _fRemainingClassScopeList.Push(details->fDefinedScope);

  auto cls = DetailsAs<CClassDetails>(details);
  if (_fLeafOnly || !cls) return;
  for (const Details& base : cls->fAllBaseDetailsList)
    _fRemainingClassScopeList.Push(base.For("fDefinedScope").fDefinedScope);
}
