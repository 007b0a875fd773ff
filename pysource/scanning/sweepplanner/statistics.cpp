#include "pysource/scanning/sweepplanner/statistics.hpp"

#include <map>

#include "pysource/scanning/sweepplanner/by_name.hpp"
#include "pysource/scanning/sweepplanner/scan_item.hpp"

using namespace sweep;
using CountsBySite = py::DictOf<std::string, std::vector<Py_ssize_t>>;  // [asked for, queued]

void ReadDebugSwitchesFromEnvironment() {
  py::Object environment = Attr<"environ">(py::Loaded<"os">());
  py::Object trace = Ask<"get">(environment, "VEXA_HELPER_MEMTRACE", "");
  _gMemTraceEnabled = std::ranges::any_of(std::array{"1", "true", "True", "yes"},
                                          [&](const char* on) { return PyUnicode_EqualToUTF8(trace.get(), on); });
  _gDbgDerivedStats = Ask<"get", bool>(environment, "VEXA_TEST_DERIVED_SCAN_STATS");
}

void CountQueued(const char* site, const String& scan_name, Py_ssize_t asked, Py_ssize_t added) {
  if (!_gDbgDerivedStats) return;
  auto by_site = py::As<CountsBySite>(Global<"_gDbgQueuedBySite">());
  std::string key = scan_name ? site + (":" + std::string(scan_name.view())) : site;
  std::vector<Py_ssize_t> counts = by_site.Get(key).value_or(std::vector<Py_ssize_t>(2));
  by_site.Set(key, {counts.at(0) + asked, counts.at(1) + added});
}

namespace {
struct RunsOfScanName {
  static constexpr Py_ssize_t kMostTimes = 6;  // stands for any more, too
  Py_ssize_t scans = 0, runs = 0;
  std::map<Py_ssize_t, Py_ssize_t> scans_by_times;

  std::string Histogram() const {
    std::string text;
    for (auto [times, count] : scans_by_times) {
      if (!text.empty()) text += ' ';
      text += std::to_string(times) + (times == kMostTimes ? "+:" : "x:") + std::to_string(count);
    }
    return text;
  }
};
}  // namespace

void _DbgReportDerived(py::Object tag, py::Object coord) {
  if (!_gDbgDerivedStats) return;
  std::map<String, RunsOfScanName> by_scan_name;
  for (auto [key, count] : Attr<"_fScanTripleCompletedCount", CountsBy<std::pair<py::Object, String>>>(coord)) {
    RunsOfScanName& entry = by_scan_name[key.second];
    ++entry.scans;
    entry.runs += count;
    ++entry.scans_by_times[std::min(count, RunsOfScanName::kMostTimes)];
  }
  for (const auto& [scan_name, entry] : by_scan_name)
    Print(py::Format("RUNS[%S] %-8S %6zd scans %6zd runs   %s", tag.OrNone(), scan_name.OrNone(), entry.scans,
                     entry.runs, entry.Histogram().c_str()));

  auto by_site = py::As<CountsBySite>(Global<"_gDbgQueuedBySite">());
  auto sites = ItemsOf(by_site);
  std::ranges::sort(sites);
  for (const auto& [site, counts] : sites)
    Print(py::Format("QUEUED[%S] %-26s %6zd queued of %6zd asked for", tag.OrNone(), site.c_str(), counts.at(1),
                     counts.at(0)));
  by_site.Clear();
}
