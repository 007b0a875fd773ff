// The details of a class: what it inherits, which names it has, and the values of a Literal.
#include <algorithm>

#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/placestash/placestash.hpp"

// ---- bases

void CClassDetails::Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
                         py::Ref<_CDetailsStoreImpl> details_store) {
  CDeducedTraits::Init(std::move(defined_scope), std::move(primary_single), std::move(parent_details),
                       std::move(details_store));
  fIsTypingGenericName = fIsSubscriptable = fIsProtocol = fIsTypedDict = false;
  derives_from_enum = derives_from_named_tuple = false;
  // This starts true because _SetImmediateBaseClassList can only clear it. A class without bases
  // therefore counts as fully resolved.
  fAllBasesResolved = true;
  fImmediateBaseList = py::ListOf<BasePair>::New();
  fAllBaseDetailsList = py::ListOf<Details>::New();
}

// This assigns fIsSubscriptable, while _SetImmediateBaseClassList only adds to it. A call made
// after that one would wipe out what the bases contributed.
void CClassDetails::_SetGenericFlags(bool is_typing_generic_name, bool is_subscriptable) {
  fIsTypingGenericName = is_typing_generic_name;
  fIsSubscriptable = is_subscriptable;
}

void CClassDetails::_SetImmediateBaseClassList(const py::ListOf<BasePair>& immediate_base_list) {
  if (!immediate_base_list) py::NoneIsNotIterable();
  // The pairs are read as plain objects here, so that a base of any type reaches the test. None, a
  // class and a def pass.
  if (py::gAssertions)
    for (const auto& [text, base] : py::As<py::ListOf<std::pair<py::Object, py::Object>>>(immediate_base_list))
      if (!base.IsNone() && !DetailsAs<CClassDetails>(base) && !DetailsAs<CCallableDetails>(base))
        py::Raise(PyExc_AssertionError, "self=%R immediate_base_list=%R", self(), immediate_base_list.get());

  fImmediateBaseList = immediate_base_list;
  for (const auto& [text, base] : immediate_base_list) {
    // An unresolved base clears the flag, and the cast below then skips it. A def as a base is
    // skipped too, but leaves the flag alone.
    if (!base) fAllBasesResolved = false;
    auto cls = DetailsAs<CClassDetails>(base);
    if (!cls) continue;
    // The bases must have had their own lists set before this runs, since only their totals are
    // read. If C derives from B, and B from a name that didn't resolve, the false in B reaches C
    // through this line.
    fAllBasesResolved &= cls->fAllBasesResolved;
    fIsSubscriptable |= cls->fIsSubscriptable;
    fIsTypedDict |= cls->fIsTypedDict;
    auto form = DetailsAs<CSpecialFormDetails>(base);
    // Only the special form itself counts, not a class that is a protocol. With class P(Protocol)
    // and class Q(P), P gets the flag and Q doesn't.
    fIsProtocol |= form && form->fSpecialFormName == "Protocol";
  }
}

// The order of this list decides results: FindInHierarchy and _SpecializeScopeName both stop at
// the first base that answers.
void CClassDetails::_SetAllBaseDetailsList(const py::ListOf<Details>& all_base_details_list) {
  fAllBaseDetailsList = all_base_details_list;
}

py::Ref<CClassDetails> CClassDetails::FindInHierarchy(const Scopes& wanted, bool no_subscript_match) {
  auto matches = [&](const CClassDetails& cls) {
    // Only the candidate loses its subscripts, so with no_subscript_match the wanted scopes must
    // come without any: Box|0| finds the record of Box|0|[int], but Box|0|[int] would not.
    return wanted.Contains(no_subscript_match ? cls.DefinedScope().Unspecialized() : cls.fDefinedScope);
  };
  if (matches(*this)) return py::Ref<CClassDetails>(this);
  for (const Details& base : fAllBaseDetailsList)
    if (auto cls = DetailsAs<CClassDetails>(base); cls && matches(*cls)) return cls;
  return {};
}

py::Ref<CClassDetails> CClassDetails::FindMatchingClassDetails(const py::Ref<CScope>& spec, bool no_subscript_match) {
  // The class name in front turns off virtual dispatch, so an override of the other overload isn't
  // entered from here.
  return CClassDetails::FindMatchingClassDetails(Scopes{spec}, no_subscript_match, true);
}

py::Ref<CClassDetails> CClassDetails::FindMatchingClassDetails(const Scopes& spec, bool no_subscript_match,
                                                               bool primary_expand_spec) {
  if (!primary_expand_spec) return FindInHierarchy(spec, no_subscript_match);
  // The loop below walks spec and adds to this copy, which leaves the caller's set unchanged and
  // never grows the set being walked.
  Scopes wanted = spec;
  for (const py::Ref<CScope>& scope : spec)
    if (Location primary = Store().Places().GetPrimaryLocation(scope.For("loc").loc); primary != scope->loc)
      wanted.Add(scope->ReplaceLoc(primary));
  return FindInHierarchy(wanted, no_subscript_match);
}

// ---- member names. All specializations of a class share them.

namespace {

// Every class has these, so a protocol that defines one doesn't ask for anything.
constexpr std::string_view kNonStructuralMemberNames[] = {"__slots__", "__init__", "__new__", "__doc__", "__module__"};

}  // namespace

// The key joins the tag with the scope without subscripts, so Box[int] and Box[str] share one
// entry, while the tag keeps the two kinds of names apart.
MemberNames CClassDetails::CachedNames(const String& which, MemberNames (CClassDetails::*compute)(CInferContext&),
                                       CInferContext& ctx) {
  py::Ref<CContextAwareCache> cache(&Store()._fMemberNamesCache.For("FindCachedResult"));
  py::Object key = py::ToPython(std::pair(which, DefinedScope().Unspecialized()));
  // fIgnoreCache skips only the lookup. The fresh result is still stored below.
  if (!ctx.fIgnoreCache)
    if (auto names = cache->FindCachedResult<MemberNames>(key, &ctx)) return names;
  SubContext sub(ctx);
  MemberNames names = (this->*compute)(sub);
  // An empty handle means that the names aren't known, perhaps because time ran out. It isn't
  // stored, so the next call tries again.
  if (names) cache->StoreCachedResult(key, names, sub);
  return names;
}

MemberNames CClassDetails::GetAllMemberNames(CInferContext& ctx) {
  return CachedNames(String::Constant<"all-members">(), &CClassDetails::ComputeAllMemberNames, ctx);
}

MemberNames CClassDetails::GetProtocolDeclaredNames(CInferContext& ctx) {
  return CachedNames(String::Constant<"proto-names">(), &CClassDetails::ComputeProtocolDeclaredNames, ctx);
}

// There are three answers: no value when the names of this class aren't known, false at the first
// one missing, else true. An empty set of names gives true once the class's own are known.
std::optional<bool> CClassDetails::ProvidesMemberNames(const MemberNames& names, CInferContext& ctx) {
  MemberNames provided = GetAllMemberNames(ctx);
  if (!provided) return {};
  for (const String& name : names)
    if (!provided.Contains(name)) return false;
  return true;
}

MemberNames CClassDetails::ComputeAllMemberNames(CInferContext& ctx) {
  py::Ref<CScope> cls = DefinedScope().Unspecialized();
  Answer instance = Store().Engine()._SingleResolvedInfo(Utf8Concat({kInstancePrefix, cls->name.view()}), *cls);
  return GetMemberNamesFromCompletions(instance, false, ctx);
}

MemberNames CClassDetails::ComputeProtocolDeclaredNames(CInferContext& ctx) {
  // No value means that no body could be read, which differs from a protocol that asks for
  // nothing. One that defines just __init__ ends with an empty list here, and so with an empty
  // frozenset.
  std::optional<std::vector<String>> required;
  auto add_body_of = [&](const CClassDetails& protocol) {
    MemberNames names = GetMemberNamesFromCompletions(Answer(&protocol.PrimarySingle()), true, ctx);
    if (names && !required) required.emplace();
    for (const String& name : names)
      if (std::ranges::count(kNonStructuralMemberNames, name.view()) == 0) required->push_back(name);
  };
  add_body_of(*this);
  // The list of bases is already flat, so each body is asked for its own names only. Protocol
  // itself carries fIsProtocol as well and has to be kept out by its type.
  for (const Details& base : fAllBaseDetailsList)
    if (auto cls = DetailsAs<CClassDetails>(base); cls && cls->fIsProtocol && !DetailsAs<CSpecialFormDetails>(base))
      add_body_of(*cls);
  return required ? MemberNames::Frozen(*required) : MemberNames();
}

// What completion offers behind the single and a dot. The builder lies on a later floor.
MemberNames CClassDetails::GetMemberNamesFromCompletions(const Answer& single, bool leaf_only, CInferContext& ctx) {
  py::Object names =
      py::Ask<"_MemberNames">(py::Import("pysource.suggestionmaker"), &Store().Engine(), single, leaf_only, &ctx);
  // A list cut short by the clock would look complete to CachedNames and be kept, so it is
  // dropped.
  if (ctx.OutOfTime()) return {};
  MemberNames frozen(py::Object::Take(PyFrozenSet_New(names.get())));
  return frozen.empty() ? MemberNames() : frozen;
}

// ---- special forms

namespace {

bool IsBool(const py::Object& value) { return PyBool_Check(value.OrNone()); }

bool Overlap(const py::SetOf<py::Object>& a, const py::SetOf<py::Object>& b) {
  // The loop should run over the smaller set. Sizes 5 and 2 are swapped once, and the second call,
  // with 2 and 5, goes on.
  if (a.size() > b.size()) return Overlap(b, a);
  if (a.empty()) return false;
  for (const py::Object& value : a)
    if (b.Contains(value)) return true;
  return false;
}

}  // namespace

void CSpecialFormDetails::Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
                               py::Ref<_CDetailsStoreImpl> details_store) {
  // The scope is copied, not moved, because the next line still reads its name.
  CClassDetails::Init(defined_scope, std::move(primary_single), std::move(parent_details), std::move(details_store));
  fSpecialFormName = defined_scope.For("LeafName").LeafName();
  // These two must follow the Init of the base class, which sets both flags to false.
  fIsProtocol = fSpecialFormName == "Protocol";
  fIsTypedDict = fSpecialFormName == "TypedDict";
  fBoolConstantData = fNonBoolConstantData = {};
  fTypeOfDetailsList = {};
  values_in_order_ = {};
}

void CSpecialFormDetails::_SetConstantDataAndTypes(const LiteralValues& value_list,
                                                   const py::ListOf<Details>& typeof_details_list) {
  py::Assert(!fFinalized && IsLiteral());
  auto in_order = py::ListOf<py::Object>::New();
  // Each pass takes one kind of value and drops repeats. The values 1, True, 1, "a" give the bools
  // {True}, the others {1, "a"} and the order True, 1, "a".
  auto gather = [&](bool bools) {
    auto values = py::SetOf<py::Object>::Frozen(LiteralValues());
    for (const py::Object& value : value_list) {
      if (IsBool(value) != bools || values.Contains(value)) continue;
      values.Add(value);  // allowed as long as nobody else holds the frozenset
      in_order.Append(value);
    }
    return values.empty() ? py::SetOf<py::Object>() : values;
  };
  // The two calls run from left to right, which is what puts the bools first in in_order.
  py::SetOf<py::Object> bools = gather(true), others = gather(false);
  fBoolConstantData = std::move(bools);
  fNonBoolConstantData = std::move(others);
  values_in_order_ = std::move(in_order);
  fTypeOfDetailsList = typeof_details_list;
}

// The type of the value picks the set, so Literal[1] doesn't contain True, although the two are
// equal and hash alike.
bool CSpecialFormDetails::ContainsLiteralValue(const py::Object& value) {
  return (IsBool(value) ? fBoolConstantData : fNonBoolConstantData).Contains(value);
}

bool CSpecialFormDetails::ContainsLiteralValueFromTypeOfValue(const Details& typeof_value) {
  auto other = DetailsAs<CSpecialFormDetails>(typeof_value);
  if (!other || !other->IsLiteral()) return false;
  // One shared value is enough: Literal[1, "a"] and Literal["a", "b"] overlap, while Literal[1]
  // and Literal[True] don't.
  return Overlap(fBoolConstantData, other->fBoolConstantData) ||
         Overlap(fNonBoolConstantData, other->fNonBoolConstantData);
}

LiteralValues CSpecialFormDetails::GetAllConstantData() {
  LiteralValues values;
  for (const py::Object& value : values_in_order_) values.push_back(value);
  return values;
}
