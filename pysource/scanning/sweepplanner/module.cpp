#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

static void ImportModules(py::Module& m) {
  m.Import("", {"bisect", "collections", "gc", "itertools", "os", "sys", "time"});
  m.Import("vexabase.", {"timeout"});
  m.Import("pysource.", {"stmtspan"});
  m.Import("vexabase.", {"location", "mime"});
  m.Import("vexautils.", {"fileflagkeeper", "reflect"});
  m.Import("", {"config"});
  m.Last([](py::Module& m) {
    if (Attr<"kDisableGui", bool>(Global<"config">())) m.Add("bufferstore", py::Object::None());
    else m.Add("bufferstore", py::Import("cache.bufferstore"));
  });
  m.Import("pysource.", {"analysis", "deducecore", "manager", "blockreader", "blockfacts", "utils"});
}

static void AddRecordType(py::Module& m, const char* name, const char* fields) {
  m.Add(name, AskWith<"namedtuple">(py::Loaded<"collections">(), {{"module", m.name()}}, name, fields));
}

// Copies: the coordinator doesn't read them.
static void AddConstants(py::Module& m) {
  m.Add("kTypingModulePriority", py::ToPython(kTypingModulePriority));
  m.Add("kInteractivePriority", py::ToPython(kInteractivePriority));
  m.Add("kBackgroundPriority", py::ToPython(kBackgroundPriority));
  m.Add("kMaxWaitForPrimaryScanSeconds", py::ToPython(kMaxWaitForPrimaryScanSeconds));
  m.Add("kMaxScanFailures", py::ToPython(kMaxScanFailures));
  m.Add("kParseableCheckBatch", py::ToPython(kParseableCheckBatch));
  m.Add("kParseableCheckSlice", py::ToPython(kParseableCheckSlice));
  m.Add("kSuppressGcDuringScans", py::ToPython(kSuppressGcDuringScans));
}

static void Start(py::Module& m) {
  gModule = py::Object::Share(m.get());
  for (const char* used : {"vexabase.destroyable", "pysource._quickreach", "pysource.recencymap", "pysource.namefacts",
                           "pysource.blockfacts"})
    py::Import(used);
  RegisterScanQueues(m);
  _CDerivedRefinementPolicy::Register(m);
  CSweepPlanner::Register(m);
  ImportModules(m);

  AddRecordType(m, "CScanItem", "scope scan_name priority");
  AddRecordType(m, "CSingleQueueStatus", "scan_name priority file_count");
  AddRecordType(m, "CScanStatus", "queue_status_list waiting_count");
  AddConstants(m);
  m.Function<[](py::Object scope) { return Attr<"name">(scope); }>("ScopeNameKey", {{"scope"}});
  m.Function<&ImportNamesToQueue>("ImportNamesToQueue", {{"imported_equivs"}});
  m.Function<&SetGcCollectIntervalDuringScans>("SetGcCollectIntervalDuringScans", {{"seconds"}});

  ReadDebugSwitchesFromEnvironment();
  m.Add("_gDbgQueuedBySite", py::MakeDict());
  m.Function<&_DbgReportDerived>("_DbgReportDerived", {{"tag"}, {"coord"}});
  m.Function<[](PyObject* hook) { kDbgScanHook = py::Object::ShareUnlessNone(hook); }>("_DbgSetScanHook", {{"hook"}});
  m.Function<[](PyObject* stats) { kDbgRefineStats = py::Object::ShareUnlessNone(stats); }>("_DbgSetRefineStats",
                                                                                            {{"stats"}});
}

PY_MODULE(pysource, sweepplanner, Start)
