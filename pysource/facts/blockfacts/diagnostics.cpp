#include "pysource/facts/blockfacts/diagnostics.hpp"

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/faces.hpp"
#include "pysource/text/statistics.hpp"
#include "pysource/text/textkit/textkit.hpp"

static py::Variable gModule;
py::Variable kDbgCacheStats, kDbgDbScopesRead;

py::Object BlockFactsGlobal(PyObject* name) { return py::GetAttr(gModule.get(), name); }

void _DbgRecordCacheEvent(py::Dict stats, const String& name, const String& event, Py_ssize_t count) {
  AddToStatistic(py::Object::Share(stats), std::pair(name, event), count);
}

static void _DbgSetCacheStats(PyObject* stats) {
  kDbgCacheStats = py::Object::ShareUnlessNone(stats);
  kDbgDbScopesRead = kDbgCacheStats ? py::MakeSet() : nullptr;
}

void ShowInlineHelpers(py::Module& m) {
  auto show = [&](const char* module_name, std::initializer_list<const char*> names) {
    py::Object module = py::Import(module_name);
    for (const char* name : names) m.Add(name, py::GetAttr(module.get(), py::ToPython(name).get()));
  };
  ShowInlineTextFunctions(m);
  show("pysource._quickreach",
       {"StrInStr", "IsAlnum", "IsDigit", "ULongLongValueForDoubleBits", "DoubleValueForULongLongBits",
        "DoubleValueForPyIntBits", "GetNowTime", "OutOfTime", "SetUpdate", "LocationsEqual"});
  show("pysource.namefacts", {"IsDefKind", "IsDefOrClassKind", "GetInfoBytesKind", "IsTopLevelModuleScope",
                              "ValidOnDiskMtime", "NextNonNestedUtf8PtrIndex"});
}

void RegisterDiagnostics(py::Module& m) {
  gModule = py::Object::Share(m.get());
  m.Add("kPrintLargeMerges", py::ToPython(false));
  m.Add("kVerifyScopesWritten", py::ToPython(false));
  m.Function<&_DbgSetCacheStats>("_DbgSetCacheStats", {{"stats"}});
  m.Function<&_DbgRecordCacheEvent>("_DbgRecordCacheEvent", {{"stats"}, {"name"}, {"event"}, {"count"}});
  m.Function<[](PyObject* msg, py::Rest args) { py::Print(py::Object::Take(PyNumber_Remainder(msg, args.get()))); }>(
      "CriticalLog", {{"msg"}});
}
