#include "pysource/inference/deducecore/lookup_statistics.hpp"

#include "pysource/text/statistics.hpp"

py::Variable _gLookupStats;

namespace {

constexpr Py_ssize_t kLongestShortWalk = 8;

Py_ssize_t BucketOf(Py_ssize_t steps) {
  return steps <= kLongestShortWalk ? steps : steps <= 16 ? 16 : steps <= 32 ? 32 : 33;
}

void Count(PyObject* counts, const auto& what, Py_ssize_t more = 1) {
  if (!PyDict_Check(counts)) py::RaiseExpected("dict", counts);
  AddToStatistic(py::Object::Share(counts), what, more);
}

py::Object Table(PyObject* stats, const char* name) {
  return py::CallMethod(stats, py::Name<"setdefault">(), name, py::MakeDict());
}

}  // namespace

void _DbgRecordLookup(py::Dict stats, const String& name, Py_ssize_t steps, bool found, bool is_attrib) {
  Count(stats, "calls");
  Count(stats, "steps", steps);
  if (is_attrib) Count(stats, "attrib_calls");
  Count(Table(stats, found ? "hit_steps" : "miss_steps").get(), BucketOf(steps));
  if (!found) Count(Table(stats, "miss_names").get(), name);
  else if (steps > kLongestShortWalk) Count(Table(stats, "deep_hit_names").get(), name);
}
