#include "pysource/scanning/blockreader/settings.hpp"

#include "binding/by_name.hpp"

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
  py::Object stats = _gDbgScanStats, key = py::MakeTuple(py::ToPython("scan-dup"), py::Object::Share(event));
  py::Object before = py::CallMethod(stats.OrNone(), py::Name<"get">(), key, 0);
  py::Object count = py::Object::Take(PyNumber_Add(before.get(), py::ToPython(1).get()));
  py::Check(PyObject_SetItem(stats.get(), key.get(), count.get()));
}

void _DbgCountScanEvent(PyObject* event, PyObject* seen, PyObject* key) {
  py::Object keys = py::Object::Share(seen);
  _DbgCountScanHit(event);
  if (py::Check(PySequence_Contains(keys.OrNone(), key)))
    _DbgCountScanHit(py::Object::Take(PyNumber_Add(event, py::Name<"-dup">())).get());
  else py::CallMethod(keys.get(), py::Name<"add">(), key);
}
