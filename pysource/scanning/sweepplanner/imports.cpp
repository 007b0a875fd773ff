// A file is understood only together with the modules that it imports, and with those that every file needs.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

static void AddNamesOfImport(const py::SetOf<String>& names, std::string_view record) {
  String name = PackedOps().UnpackFullImportName(record);
  if (name.empty()) return;
  if (KindOf(record) == kImportKind) return names.Add(name);
  if (name.ends_with(".*")) {
    if (name.size() > 2) names.Add(String(name.view().substr(0, name.size() - 2)));
    return;
  }
  // What is imported from a package may be a module itself.
  for (; !AllDots(name); name = ParentScopeName(name)) names.Add(name);
}

py::SetOf<String> ImportNamesToQueue(const std::vector<InfoBytes>& imported_equivs) {
  auto names = py::SetOf<String>::New();
  for (const InfoBytes& records : imported_equivs)
    for (std::string_view record : NonNestedSplit(records, ';')) AddNamesOfImport(names, record);
  return names;
}

void CSweepPlanner::AddImportEquivsToQueue(const std::vector<InfoBytes>& imported_equivs, const Location& dirloc,
                                           MaybePriority priority) {
  py::Ref<_CScanQueue> queue = Queue();
  if (py::gAssertions) py::Assert(queue->IsTreeBranchReady(dirloc));
  if (!_fAnalyzeFoundImports) return;
  py::SetOf<String> names = ImportNamesToQueue(imported_equivs);
  if (names.empty()) return;

  auto locs = Ask<"_FindPrimaryLocsForNames", LocationList>(AnalysisFactory(), names, dirloc, false);
  std::erase(locs, Location());
  if (queue->fAnyAsyncInspectLocation)
    std::erase_if(locs, [](const Location& loc) { return !Ask<"IsReady", bool>(loc); });

  // This is what ends a circle of imports.
  ModTimes times = GetModtimeDict(locs);
  std::erase_if(locs, [&](const Location& loc) {
    ModTime time = times.Get(loc);
    return time && time == _fMTimeAtLastWholeFileCheck.Get(loc);
  });
  if (locs.empty()) return;

  String primary = PrimaryScanName();
  ScopeList scopes = WholeFileScopes(locs);
  std::erase_if(scopes, [&](const py::Ref<CScope>& scope) {
    MaybePriority queued_at = queue->_FindScanPriority(scope, primary);
    return queued_at && queued_at <= priority;
  });
  AddScopesToPrimaryQueue(scopes, false, priority);
}

void CSweepPlanner::_QueueBasicModules(double) {
  if (_fAllBasicModuleQueued || Ask<"FindBuiltinsLoc">(AnalysisFactory()).IsNone()) return;
  LocationList locs;
  auto add = [&](const py::Object& found) {
    if (py::IsTrue(found.get())) std::ranges::copy(py::As<LocationList>(found), std::back_inserter(locs));
  };
  add(Ask<"GetAllLocsForName">(AnalysisFactory(), Attr<"fBuiltinModName">(AnalysisFactory()), nullptr, false));
  add(Ask<"GetTypingLocations">(AnalysisFactory()));
  for (const char* name : {"sys", "types", "collections"})
    add(Ask<"GetAllLocsForName">(AnalysisFactory(), name, nullptr, false));
  AddScopesToPrimaryQueue(WholeFileScopes(locs), true, kTypingModulePriority);
  _fAllBasicModuleQueued = true;
}
