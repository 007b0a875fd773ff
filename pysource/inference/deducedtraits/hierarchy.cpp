// All bases of a class as one list, and what can be read from it.
#include <algorithm>
#include <ranges>

#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

// Merges the base lists of a class's immediate bases into one ordered list, and answers questions
// from such lists: whether a class is an enum or a named tuple, and which base several classes
// share. Lineage reads the finished list of each immediate base, so those must be filled before
// the class that derives from them. The tests for enum and NamedTuple likewise see only what
// fAllBaseDetailsList already holds. Classes are recognised by scope name together with location,
// so a namesake in another module does not count.
constexpr std::string_view kEnumClassNamePrefixes[] = {"Enum|", "IntEnum|", "Flags|", "IntFlags|"};

// A record, and behind it its bases if it is a class.
std::vector<Details> Lineage(const Details& details) {
  // The record itself comes first, so a class can be its own common base.
  std::vector<Details> lineage{details};
  if (auto cls = DetailsAs<CClassDetails>(details))
    for (const Details& base : cls->fAllBaseDetailsList)
      if (base) lineage.push_back(base);
  return lineage;
}

size_t CountSubscripts(std::string_view subscripts) { return SplitSubscripts(subscripts).size(); }

// Looks at the bases only: the class itself is not tested, so Enum is no subclass of itself.
bool HasBase(const CClassDetails& cls, auto wanted) {
  for (const Details& base : cls.fAllBaseDetailsList)
    if (base && wanted(base->DefinedScope())) return true;
  return false;
}

}  // namespace

// The lists of the immediate bases, one after the other. A class that several of them share comes where it stands
// last, behind all that may override it, and with subscripts if any has them. Then one of Generic and its likes, and
// object.
std::vector<Details> _CDetailsStoreImpl::_FindAllBasesFromDetails(CClassDetails& leaf_details, CInferContext& ctx) {
  Details leaf(&leaf_details), object;
  // False for object itself, which would otherwise get object as a base.
  bool ends_with_object = !_IsBuiltinObjectClass(leaf);
  std::vector<Details> met, generics;
  for (const auto& [text, immediate] : leaf_details.fImmediateBaseList) {
    if (!immediate) continue;
    for (Details& base : Lineage(immediate)) {
      auto cls = DetailsAs<CClassDetails>(base);
      // A class can be met again among the bases of its own bases, and must not become its own
      // base.
      if (base == leaf) continue;
      if (cls && cls->fIsTypingGenericName) generics.push_back(std::move(base));
      else if (ends_with_object && _IsBuiltinObjectClass(base)) object = std::move(base);
      else met.push_back(std::move(base));
    }
  }

  // For D(B, C) where B and C both derive from A, met is B, A, C, A. Read from the end, first
  // sightings give A, C, B, and turning that round gives B, C, A. A left to right pass would put A
  // ahead of C, which may override it.
  OrderedMap<py::Ref<CScope>, Details> from_the_end;
  for (Details& base : met | std::views::reverse) {
    // The key has no subscripts, so A and A[int] share one entry. Replacing its record keeps its
    // place: A[int], C, A becomes C, A[int].
    Details& last = from_the_end[base->DefinedScope().Unspecialized()];
    if (!last || (!last->fSubscripts && base->fSubscripts)) last = std::move(base);
  }
  std::vector<Details> bases(from_the_end.values().rbegin(), from_the_end.values().rend());
  if (!generics.empty()) bases.push_back(_FindGenericWithAllSubscripts(generics));
  // No base brought object along, as in a class without bases. If it can't be resolved either, the
  // list ends without it.
  if (ends_with_object && !object) object = ResolveObjectClass(ctx);
  if (object) bases.push_back(std::move(object));
  return bases;
}

// Definitions of one class may differ in their number of subscripts. The largest number counts,
// and it is 0 for an empty list.
size_t _CDetailsStoreImpl::_GetLongestSubscripts(const Definitions& all_singles) {
  size_t longest = 0;
  for (const Answer& single : all_singles)
    longest = std::max(longest, CountSubscripts(CutSuffixes(single->GetDefinedScopeName()).subscripts));
  return longest;
}

Details _CDetailsStoreImpl::_FindGenericWithAllSubscripts(const std::vector<Details>& typing_generic_list) {
  // Of Protocol[T] and Generic[K, V] the second wins with two subscripts against one. On a tie
  // max_element keeps the first.
  auto first_longest = std::ranges::max_element(typing_generic_list, {}, [](const Details& generic) {
    return CountSubscripts(generic.For("fSubscripts").fSubscripts);
  });
  return first_longest == typing_generic_list.end() ? Details() : *first_longest;
}

bool _CDetailsStoreImpl::_IsBuiltinObjectClass(const Details& cls_details) {
  if (!cls_details) return false;
  CScope& scope = cls_details->DefinedScope();
  // The prefix test is a quick way out. The full comparison then rejects longer names that merely
  // begin this way.
  return scope.name.starts_with("object|0|") && scope.UnspecializedName() == "object|0|" &&
         Places().IsBuiltinLoc(scope.loc);
}

py::Ref<CClassDetails> _CDetailsStoreImpl::_GetBuiltinObjectDetails(CInferContext& ctx) {
  Location builtins = Places().GetBuiltinLoc();
  return builtins ? GetClassDetails(NormalizedScope(builtins, ScopeName("object|0|")), ctx) : nullptr;
}

// The most derived class that all of them are, or derive from.
py::Ref<CClassDetails> _CDetailsStoreImpl::_GetCommonBaseDetails(const std::vector<Details>& details_list,
                                                                 CInferContext& ctx) {
  if (details_list.size() == 1) return py::As<py::Ref<CClassDetails>>(details_list.front());
  // Unset means that no class was seen yet. An empty list means that nothing is shared, and must
  // not be refilled from the next lineage.
  std::optional<std::vector<Details>> common;
  for (const Details& details : details_list) {
    if (!DetailsAs<CClassDetails>(details)) continue;
    std::vector<Details> lineage = Lineage(details);
    if (!common) common = lineage;
    // Keeps the order of the first lineage. From D, B, A, object and E, A, object remain A,
    // object, so A is returned. Records that aren't classes were skipped and don't narrow the
    // result.
    std::erase_if(*common, [&](const Details& base) { return std::ranges::count(lineage, base) == 0; });
  }
  // A lineage has every class in front of its bases.
  for (const Details& base : common.value_or(std::vector<Details>()))
    if (auto cls = DetailsAs<CClassDetails>(base)) return cls;
  return _GetBuiltinObjectDetails(ctx);
}

bool _CDetailsStoreImpl::HasEnums() { return Places().GetPythonMajorVersion() >= 3; }

bool _CDetailsStoreImpl::_IsEnumSubClass(const CClassDetails& cls_details) {
  return HasBase(cls_details, [&](const CScope& base) {
    // The bar closes the name, so "Enum|" does not match a class called EnumMeta.
    auto begins_it = [&](std::string_view prefix) { return base.name.starts_with(prefix); };
    return std::ranges::any_of(kEnumClassNamePrefixes, begins_it) && Places().GetImportNameForLoc(base.loc) == "enum";
  });
}

bool _CDetailsStoreImpl::IsNamedTupleSubClass(const CClassDetails& cls_details) {
  return HasBase(cls_details, [&](CScope& base) {
    return base.name.starts_with("NamedTuple|0|") && base.UnspecializedName() == "NamedTuple|0|" &&
           Places().IsTypingLoc(base.loc);
  });
}
