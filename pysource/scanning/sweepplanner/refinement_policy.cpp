#include "pysource/scanning/sweepplanner/refinement_policy.hpp"

#include "pysource/scanning/sweepplanner/by_name.hpp"
#include "pysource/scanning/sweepplanner/statistics.hpp"

using namespace sweep;
using Policy = _CDerivedRefinementPolicy;

constexpr Py_ssize_t kMaxDerivedRefinementRescans = 1;
constexpr Py_ssize_t kMaxInstanceDerivedRefinementRescans = 2;
constexpr Py_ssize_t kMaxArgRefreshRescans = 4;

static bool TakeTurn(const Policy::Counts& counts_for_loc, const ScanRequest& scan, Py_ssize_t limit) {
  auto counts = EntryFor(counts_for_loc, LocOf(scan.scope));
  if (counts.Get(scan).value_or(0) >= limit) return false;
  AddToCount(counts, scan, 1);
  return true;
}

static void CountAnswer(bool allowed, const std::string& kind, const std::string& denied_key, const ScanRequest& scan) {
  AddToStatistic(kDbgRefineStats, (allowed ? "allow-" : "deny-") + kind, 1);
  if (!allowed) Ask<"add">(Ask<"setdefault">(kDbgRefineStats, denied_key, py::MakeSet()), scan);
}

bool Policy::AllowMark(const FactsKey& key) {
  ScanRequest scan = key.For("scanned_scope").Request();
  bool is_instance = key->for_scope.For("name").IsInstance();
  bool allowed =
      TakeTurn(_fCountsForLoc, scan, is_instance ? kMaxInstanceDerivedRefinementRescans : kMaxDerivedRefinementRescans);
  if (kDbgRefineStats) {
    std::string kind = is_instance ? "instance" : "other";
    CountAnswer(allowed, kind, "deny-pairs-" + kind, scan);
    if (!allowed && is_instance)
      AddToStatistic(Ask<"setdefault">(kDbgRefineStats, "deny-inst-scopes", py::MakeDict()), key->for_scope->name, 1);
  }
  return allowed;
}

bool Policy::AllowArgRefresh(const FactsKey& key) {
  ScanRequest scan{key.For("for_scope").for_scope, key->scan_name};
  bool allowed = TakeTurn(_fArgRefreshCountsForLoc, scan, kMaxArgRefreshRescans);
  if (!allowed && !had_last_turn_.contains(scan.scope)) denied_.Add(scan.scope);
  if (kDbgRefineStats) CountAnswer(allowed, "argrefresh", "deny-argrefresh-pairs", scan);
  return allowed;
}

Scopes Policy::TakeDenied() {
  had_last_turn_.insert(denied_.begin(), denied_.end());
  return std::exchange(denied_, {});
}

void Policy::ClearForLoc(const Location& loc) {
  had_last_turn_.clear();
  _fCountsForLoc.Erase(loc);
  _fArgRefreshCountsForLoc.Erase(loc);
}

void Policy::Clear() {
  denied_ = {};
  had_last_turn_.clear();
  _fCountsForLoc.Clear();
  _fArgRefreshCountsForLoc.Clear();
}

// From Python, anything with the fields of a key will do. They are only counted by, so they aren't checked.
static FactsKey KeyLike(const py::Object& key) {
  FactsKey fields = py::New<CBlockFactsKey>();
  fields->for_scope = Attr<"for_scope", py::Ref<CScope>>(key);
  fields->scan_name = Attr<"scan_name", String>(key);
  fields->scanned_scope = Attr<"scanned_scope", py::Ref<CScope>>(key);
  return fields;
}

void Policy::Register(py::Module& m) {
  py::Class<Policy>(m, "_CDerivedRefinementPolicy")
      .Extends<CDerivedRefinementPolicy>()
      .Open()
      .Init<[](Policy& policy) { policy.Clear(); }>()
      .Method<[](Policy& policy, py::Object key) { return policy.Policy::AllowMark(KeyLike(key)); }>("AllowMark",
                                                                                                     {{"key"}})
      .Method<[](Policy& policy, py::Object key) { return policy.Policy::AllowArgRefresh(KeyLike(key)); }>(
          "AllowArgRefresh", {{"key"}})
      .Method<&Policy::ClearForLoc>("ClearForLoc", {{"loc"}})
      .Method<&Policy::Clear>("Clear")
      .ReadOnly<&Policy::_fCountsForLoc>("_fCountsForLoc")
      .ReadOnly<&Policy::_fArgRefreshCountsForLoc>("_fArgRefreshCountsForLoc")
      .Done();
}
