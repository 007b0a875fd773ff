// An answer's record means something only where it was found. These make texts of answers that can be stored elsewhere.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"

InfoBytes CSingleScopeSecondaryScanner::_GetHintFromResolved(const Answers& resolved) {
  OrderedSet<InfoBytes> hints;
  for (const Answer& single : resolved) {
    if (single->IsLiteral()) {
      hints.Add(InfoBytes(single->GetClassNameOfInstance().view()));
    } else if (single->IsInstance(false)) {
      hints.Add(InfoBytes(Utf8Concat({"(", PrefixedClassName(single, ""), ")"})));
    } else if (single->IsPlainEquiv()) {
      const InfoBytes expr =
          PrefixWithLocationAndScope(single->GetPlainEquivBytes(), ScannedScope().loc, ScannedScope().name);
      hints.Add(InfoBytes(Utf8Concat({"type(", expr, ")"})));
    }
  }
  return hints.size() == 1 ? hints.front() : InfoBytes(kTypingModuleSymbolDotAny);
}

InfoBytes CSingleScopeSecondaryScanner::_GetInfoBytesForReducedResolved(const Answers& resolved) {
  std::vector<InfoBytes> records;
  for (const Answer& single : resolved)
    if (InfoBytes record = PortableRecord(single)) records.push_back(std::move(record));
  if (records.empty()) return {};
  TextPieces sorted(records.begin(), records.end());
  std::ranges::sort(sorted);
  return JoinRecordList(sorted);
}

InfoBytes CSingleScopeSecondaryScanner::PortableRecord(const Answer& single) {
  if (single->IsLiteral()) return single->ibytes;
  if (single->IsInstance()) return PrefixedClassName(single, kClassInstanceSuffix);
  py::Assert(!single->IsPlainEquiv());
  if (single->IsPlainEquiv()) return {};
  const CScope& scope = single->scope.For("loc");
  if (scope.IsTopLevelModule() && scope.loc == Places().GetBuiltinLoc())
    return InfoBytes(Utf8Concat({kBuiltinModulePrefix, single->ibytes}));
  if (scope.IsTopLevelModule() && scope.loc == Places().GetTypingLoc())
    return InfoBytes(Utf8Concat({kTypingModulePrefix, single->ibytes}));
  if (&scope == &ScannedScope()) return single->ibytes;
  return PrefixWithLocationAndScope(single->ibytes, scope.loc == ScannedScope().loc ? Location() : scope.loc,
                                    scope.name);
}

// The class of an instance, as the scope around the class names it.
InfoBytes CSingleScopeSecondaryScanner::PrefixedClassName(const Answer& instance, std::string_view suffix) {
  const auto [parent, leaf] = ParentAndLeafScopeNames(instance->GetClassNameOfInstance());
  return PrefixWithLocationAndScope(InfoBytes(Utf8Concat({leaf, suffix})), Places().GetPrimaryLocation(instance->loc()),
                                    parent.view());
}
