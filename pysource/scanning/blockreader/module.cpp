#include "binding/by_name.hpp"
#include "pysource/inference/group.hpp"
#include "pysource/scanning/blockreader/faces.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"
#include "pysource/scanning/blockreader/settings.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

namespace {

constexpr const char* kNamedConstantSource = R"(
class CNamedConstant:
    """A simple class for an object used as a singleton, with a __repr__() that returns a name."""

    def __init__(self, name):
        self._fName = name

    def __repr__(self):
        return self._fName
)";

void AddScanStates(py::Module& m) {
  struct State {
    const char *name, *text;
    NamedScanState* state;
  };
  State states[] = {{"kReadyToScan", "ready-to-scan", &kReadyToScan},
                    {"kWaitingForData", "waiting-for-data", &kWaitingForData},
                    {"kFinishedScanning", "finished", &kFinishedScanning},
                    {"kTimedOut", "timed-out", &kTimedOut},
                    {"kScanAbandoned", "scan-abandoned", &kScanAbandoned},
                    {"kWaitingForScans", "waiting-for-scans", &kWaitingForScans}};
  PyObject* globals = PyModule_GetDict(m.get());
  py::Object::Take(PyRun_String(kNamedConstantSource, Py_file_input, globals, globals));
  for (const auto& [name, text, state] : states) {
    state->object = py::CallMethod(m.get(), py::Name<"CNamedConstant">(), text);
    m.Add(name, state->object);
  }
  std::ranges::sort(states, {}, [](const State& each) { return std::string_view(each.name); });
  for (const State& each : states) m.Entry(each.name, each.state->object);
}

void AddScannerBases(py::Module& m) {
  py::Class<CScanner>(m, "CScanner")
      .Extends<CDestroyable>()
      .Open()
      .Method<&CScanner::Scan>("Scan", {{"end_time"}})
      .Done();

  using T = _CScannerBase;
  py::Class<T>(m, "_CScannerBase")
      .Extends<CScanner>()
      .Open()
      .Init<&T::Init>({{"scope"}, {"scan_name"}, {"log"}})
      .Method<&T::_SetScanState>("_SetScanState", {{"state"}})
      .ReadOnly<&T::fScanState>("fScanState")
      .ReadOnly<&T::_fScanCalled>("_fScanCalled")
      .ReadOnly<&T::_fLog>("_fLog")
      .ReadOnly<&T::fScope>("fScope")
      .ReadOnly<&T::fScanName>("fScanName")
      .Done();
}

py::Object ParentScope(PyObject* name) {
  if (py::Equal(name, py::Name<"">())) return {};
  py::Object parts = py::CallMethod(name, py::Name<"split">(), ".");
  return py::CallMethod(py::Name<".">(), py::Name<"join">(), py::Object::Take(PySequence_GetSlice(parts.get(), 0, -1)));
}

void AddFunctions(py::Module& m) {
  m.Function<[](bool enable) { return std::exchange(kSpecializeGenericsFromArgs, enable); }>(
      "SetSpecializeGenericsFromArgs", {{"enable"}});
  m.Function<[](bool enable) { return std::exchange(kLazyCalledArgEvaluation, enable); }>("SetLazyCalledArgEvaluation",
                                                                                          {{"enable"}});
  m.Function<[](PyObject* listener) { gReadingsListener = py::Object::ShareUnlessNone(listener); }>(
      "SetReadingsListener", {{"listener"}});
  m.Function<&_DbgSetScanStats>("_DbgSetScanStats", {{"stats"}});
  m.Function<&_DbgCountScanEvent>("_DbgCountScanEvent", {{"event"}, {"seen"}, {"key"}});
  m.Function<&_DbgCountScanHit>("_DbgCountScanHit", {{"event"}});
  m.Function<&ParentScope>("ParentScope", {{"name"}});
}

py::Object EmptyLogical() {
  return py::Ask<"CreateLogical">(py::Import("pysource.stmtspan"), 0, 0, 1, py::MakeList(), py::MakeList(),
                                  py::MakeList(), false, false, false, "");
}

void Start(py::Module& m) {
  py::Import("vexabase.destroyable");
  AddScanStates(m);
  AddScannerBases(m);
  RegisterPrimaryHelpers(m);
  RegisterPrimaryScanners(m);
  RegisterSecondaryScanners(m);
  AddFunctions(m);
  _kNoValueLogical = py::As<Logical>(EmptyLogical());

  ImportInferenceGroup(m);
  m.Import("vexabase.", {"timeout", "location"});
  m.Import("pysource.", {"blockcontentstash", "manager", "utils"});
  m.Last([](py::Module&) { py::Import("pysource.prefs"); });
  m.Import("", {"pysource"});
}

}  // namespace

PY_MODULE(pysource, blockreader, Start)
