// The store itself, and how answers lead to the scopes whose details describe them.
#include "pysource/inference/deducedtraits/details_store.hpp"

#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

// Turns a scope or resolved answers into details records. The base class raises
// NotImplementedError from each lookup, and _CDetailsStoreImpl overrides them. Its lookups on a
// scope or a single answer end in _GetDetailsForScope, and those on several answers build on the
// lookup for one. One family of methods describes what an answer defines, the other the type of a
// value. An answer without details gives an empty handle, which the set-building methods drop.
constexpr int kMaxOpenedAliases = 100;  // one inside the other

[[noreturn]] void Abstract() { py::Raise(PyExc_NotImplementedError); }

}  // namespace

Details CDetailsStore::GetDetails(const py::Ref<CScope>&, CInferContext&) { Abstract(); }
Details CDetailsStore::GetDetails(const Answer&, CInferContext&) { Abstract(); }
Details CDetailsStore::GetDetails(const Answers&, CInferContext&) { Abstract(); }
DetailsSet CDetailsStore::GetDetailsSet(const Answers&, CInferContext&) { Abstract(); }
DetailsSet CDetailsStore::GetHintDetailsSet(const Answers&, CInferContext&) { Abstract(); }
Details CDetailsStore::GetDetailsForInstance(const py::Ref<CScope>&, CInferContext&) { Abstract(); }
Details CDetailsStore::GetDetailsForInstance(const Answer&, CInferContext&) { Abstract(); }
Details CDetailsStore::GetDetailsForInstance(const Answers&, CInferContext&) { Abstract(); }
DetailsSet CDetailsStore::GetDetailsSetForInstances(const Answers&, CInferContext&) { Abstract(); }

void _CDetailsStoreImpl::Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing_support) {
  CDestroyable::Init();
  _fEngine = std::move(engine);
  _fTypingSupportImpl = std::move(typing_support);
  // Read through the field, because the engine parameter has been moved from by now.
  _fLocCache = py::Attr<"_fLocCache", py::Ref<CPlaceStash>>(_fEngine);
  _fClassDetailsCache = CContextAwareCache::New("ClassDetailsCache", 20000);
  _fTypeAliasDetailsCache = CContextAwareCache::New("TypeAliasDetailsCache", 2000);
  _fMemberNamesCache = CContextAwareCache::New("MemberNamesCache", 20000);
}

// Only the three caches made in Init are destroyed. The engine, the typing support and the place
// stash came from outside and are left alone.
void _CDetailsStoreImpl::_destroy_impl() {
  _fClassDetailsCache.For("destroy").destroy();
  _fTypeAliasDetailsCache.For("destroy").destroy();
  _fMemberNamesCache.For("destroy").destroy();
}

// ---- of what is defined

Details _CDetailsStoreImpl::GetDetails(const py::Ref<CScope>& scope, CInferContext& ctx) {
  return _GetDetailsForScope(scope, ctx);
}

Details _CDetailsStoreImpl::GetDetails(const Answer& single, CInferContext& ctx) {
  char kind = single->kind();
  if (IsDefOrClassKind(kind)) return _GetDetailsForScope(single->GetDefinedScope(), ctx, kind);
  // None is the one instance that stands for its own class here, so it must be caught before the
  // kind test below turns it away.
  if (single->IsInstanceWithName("None")) return _GetDetailsForScope(single->GetClassScope(), ctx);
  if (kind != kGenericTypeAliasKind) return {};
  TextPiece name = PackedOps().UnpackTypeAlias(single->Text()).name;
  return name.empty() ? Details() : _GetDetailsForScope(single->scope->ChildTypeAliasScope(name), ctx);
}

Details _CDetailsStoreImpl::GetDetails(const Answers& resolved, CInferContext& ctx) {
  if (resolved.size() == 1) return GetDetails(Answer(resolved.front()), ctx);
  // Copied because the clean-up and the sort work in place, and the caller's answers must stay as
  // they are.
  Answers singles = resolved;
  Typing().RemoveRedundantSingles(singles);
  singles.Sort();
  Answer none;  // in Optional[A] it is A that matters
  // Two passes over the sorted singles: stubs, then the rest. With None, A from a source file and
  // B from a stub, B is tried first, then A, and None only if neither has details.
  for (bool of_stub : {true, false}) {
    for (const Answer& single : singles) {
      if (Places().IsPyiLocation(single->loc()) != of_stub) continue;
      if (single->ClassNameMatches("None")) none = single;
      else if (Details details = GetDetails(single, ctx)) return details;
    }
  }
  return none ? GetDetails(none, ctx) : Details();
}

DetailsSet _CDetailsStoreImpl::GetDetailsSet(const Answers& resolved, CInferContext& ctx) {
  Answers singles = resolved;
  Typing().RemoveRedundantSingles(singles);
  DetailsSet found;
  for (const Answer& single : singles) {
    // The first single is looked up even when time has run out. After that the set may be cut
    // short, so a caller can't take it as complete.
    if (&single != &singles.front() && ctx.OutOfTime()) break;  // each of many defs of one name reads the records of all
    if (Details details = GetDetails(single, ctx)) found.Add(std::move(details));
  }
  return found;
}

DetailsSet _CDetailsStoreImpl::GetHintDetailsSet(const Answers& resolved, CInferContext& ctx) {
  // This set lasts for the whole walk, so the same scope is opened once. The empty set passed as
  // around holds only the aliases on the current path.
  Scopes opened;
  DetailsSet flat;
  FlattenUnionDetails(GetDetailsSet(resolved, ctx), ctx, opened, {}, flat);
  return flat;
}

// A union or alias that has no members, or was opened before, stands for itself.
void _CDetailsStoreImpl::FlattenUnionDetails(const DetailsSet& members, CInferContext& ctx, Scopes& opened,
                                             const Scopes& around, DetailsSet& flat) {
  for (const Details& details : members) {
    auto form = DetailsAs<CSpecialFormDetails>(details);
    auto alias = DetailsAs<CTypeAliasDetails>(details);
    bool is_union = form && (form->fSpecialFormName == "Union" || form->fSpecialFormName == "Optional");
    // An alias can grow with every use of itself: inside its own definition it stays closed, whatever its subscripts.
    Scopes within = around;
    // With X[T] = Union[T, X[List[T]]], X[int] opens to int and X[List[int]]. The latter stays
    // closed, since both are X without subscripts. The size is tested before adding, so 100 nested
    // aliases open and the next one does not.
    bool may_open = alias ? within.size() < kMaxOpenedAliases && within.Add(details->fDefinedScope->Unspecialized())
                          : is_union;
    Answers inner;
    // may_open is tested first, so an alias kept closed on this path is not marked as opened and
    // can still be opened on another.
    if (may_open && opened.Add(details->fDefinedScope)) {
      // Read as a hint the definition would give instances, which have no details.
      inner = alias ? Engine().Resolve(alias->BoundDefinition(ctx), ctx)
                    : Typing().ExpandSpecialForm(form->fPrimarySingle, ctx).value_or(Answers());
    }
    // Also the way out for plain classes and defs, which never had anything to open.
    if (inner.empty()) {
      flat.Add(details);
      continue;
    }
    Engine().OpenHints(inner, ctx);
    // Each member gets its own copy of within, so siblings don't block each other. Inner answers
    // without details vanish here, and the union or alias does not take their place.
    FlattenUnionDetails(GetDetailsSet(inner, ctx), ctx, opened, within, flat);
  }
}

// ---- of the type of a value

Details _CDetailsStoreImpl::GetDetailsForInstance(const py::Ref<CScope>& scope, CInferContext& ctx) {
  // A class scope gives nothing here, whereas the overload for a single answer turns a class into
  // Type[C].
  return scope->IsInstance() ? _GetDetailsForScope(scope->ClassForInstance(), ctx) : Details();
}

Details _CDetailsStoreImpl::GetDetailsForInstance(const Answer& single, CInferContext& ctx) {
  if (single->IsInstance()) return _GetDetailsForScope(single->GetClassScope(), ctx);
  if (!single->IsClass()) return {};
  Term cls = single->GetDefinedScope()->AsExpr();
  // The argument is a view of the local cls, which must therefore outlive the call.
  return _GetDetailsForScope(Typing().SpecialFormScope("Type", {&cls, 1}, ctx), ctx);
}

Details _CDetailsStoreImpl::GetDetailsForInstance(const Answers& resolved, CInferContext& ctx) {
  Answers singles = resolved;
  Typing().RemoveRedundantSingles(singles);
  // Goes by the order given: no preference for stubs, and None is not put last.
  for (const Answer& single : singles)
    if (Details details = GetDetailsForInstance(single, ctx)) return details;
  return {};
}

DetailsSet _CDetailsStoreImpl::GetDetailsSetForInstances(const Answers& resolved, CInferContext& ctx) {
  DetailsSet found;
  // Takes the answers as they come, without removing redundant ones or watching the time.
  for (const Answer& single : resolved)
    if (Details details = GetDetailsForInstance(single, ctx)) found.Add(std::move(details));
  return found;
}
