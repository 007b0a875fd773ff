// One scan that is to be done.
#pragma once

#include <optional>
#include <vector>

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/scanning/sweepplanner/tables.hpp"

// The lower value runs first. Any integer will do; these three are in use.
using ScanPriority = Py_ssize_t;
inline constexpr ScanPriority kTypingModulePriority = 0;  // the modules that every file needs
inline constexpr ScanPriority kInteractivePriority = 1;
inline constexpr ScanPriority kBackgroundPriority = 2;

using ScopeList = std::vector<py::Ref<CScope>>;
using LocationList = std::vector<Location>;

inline bool IsWholeFile(const py::Ref<CScope>& scope) { return scope.For("name").name == kWildcardScope; }
inline const Location& LocOf(const py::Ref<CScope>& scope) { return scope.For("loc").loc; }
ScopeList WholeFileScopes(const LocationList& locs);

// A CScanItem: the named tuple (scope, scan_name, priority). Items compare and hash by value.
class ScanItem : public py::Handle {
 public:
  using Handle::Handle;
  ScanItem(const py::Ref<CScope>& scope, const String& scan_name, std::optional<ScanPriority> priority);
  static ScanItem Nothing() { return ScanItem({}, {}, {}); }  // what an empty queue hands out

  py::Ref<CScope> scope() const { return Field<py::Ref<CScope>, "scope">(); }
  String scan_name() const { return Field<String, "scan_name">(); }
  std::optional<ScanPriority> priority() const { return Field<std::optional<ScanPriority>, "priority">(); }
  Location loc() const { return LocOf(scope()); }
  ScanRequest request() const { return {scope(), scan_name()}; }

 private:
  template <class T, py::Text name>
  T Field() const {
    return py::As<T>(py::GetAttr(OrNone(), py::Name<name>()));
  }
};
