/*
 * Passes the scanners' hits and events by name to the loaded Python module while _DbgSetScanStats
 * has put a dict in place, where they end up as counts; without a dict each call is one test and
 * nothing more.
 */
#include "pysource/scanning/blockreader/settings.hpp"

#include "binding/by_name.hpp"
#include "pysource/text/statistics.hpp"

py::Variable _gDbgScanStats, _gDbgSeenCalled, _gDbgSeenArgs;

void CountScanHit(std::string_view event) {
  if (_gDbgScanStats) py::Ask<"_DbgCountScanHit">(py::Loaded<"pysource.blockreader">(), String(event));
}

void CountScanEvent(std::string_view event, const py::Variable& seen, std::string_view key) {
  if (_gDbgScanStats)
    py::Ask<"_DbgCountScanEvent">(py::Loaded<"pysource.blockreader">(), String(event), py::Object(seen), String(key));
}

void _DbgSetScanStats(PyObject* stats) {
  _gDbgScanStats = py::Object::ShareUnlessNone(stats);
  _gDbgSeenCalled = _gDbgScanStats ? py::MakeSet() : nullptr;
  _gDbgSeenArgs = _gDbgScanStats ? py::MakeSet() : nullptr;
}

void _DbgCountScanHit(PyObject* event) {
  AddToStatistic(_gDbgScanStats, std::pair("scan-dup", py::Object::Share(event)));
}

void _DbgCountScanEvent(PyObject* event, PyObject* seen, PyObject* key) {
  py::Object keys = py::Object::Share(seen);
  _DbgCountScanHit(event);
  // With key "a" sent twice for one set, event "x" is counted twice and "x-dup" once; the key
  // joins the set only the first time.
  if (py::Check(PySequence_Contains(keys.OrNone(), key)))
    _DbgCountScanHit(py::Object::Take(PyNumber_Add(event, py::Name<"-dup">())).get());
  else py::Ask<"add">(keys, key);
}
