#include "pysource/scanning/sweepplanner/scan_item.hpp"

#include "pysource/scanning/sweepplanner/by_name.hpp"

ScanItem::ScanItem(const py::Ref<CScope>& scope, const String& scan_name, std::optional<ScanPriority> priority)
    : Handle(py::Call(sweep::Global<"CScanItem">().get(), scope, scan_name, priority)) {}

ScopeList WholeFileScopes(const LocationList& locs) {
  ScopeList scopes;
  for (const Location& loc : locs) scopes.push_back(WildcardScope(loc));
  return scopes;
}
