// A queued file whose primary scan is on record for its present time is not scanned. What follows such a scan is done
// from the facts instead.
#include "pysource/scanning/sweepplanner/statistics.hpp"
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

constexpr int kUnsavedChangesMtime = -2;

bool CSweepPlanner::CheckWholeFiles(double end_time) {
  while (std::optional<_CScanQueue::FilesToCheck> batch = Queue()->PopWholeFilesToCheck()) {
    Log("Checking whole files: %r", *batch);
    CheckBatch(*batch);
    if (OutOfTime(end_time)) return true;
  }
  return false;
}

static bool Mentions(const String& scans_done, const String& scan_name) {
  return scans_done && py::Check(PySequence_Contains(scans_done.get(), scan_name.OrNone()));
}

void CSweepPlanner::CheckBatch(const _CScanQueue::FilesToCheck& batch) {
  auto priorities = py::DictOf<Location, ScanPriority>::New();
  for (const auto& [loc, priority] : batch) priorities.Set(loc, priority);

  LocationList missing, unchanged;
  ModTimes existing = ModTimes::New(), times = GetModtimeDict(KeysOf(priorities));
  for (auto [loc, time] : times) {
    _fMTimeAtLastWholeFileCheck.Set(loc, time);
    if (time == ModTime(py::ToPython(kFileDoesNotExistMtime))) missing.push_back(loc);
    else existing.Set(loc, time);
  }

  using ScansDone = py::DictOf<Location, std::pair<String, py::Object>>;  // with a checksum that is blind to line ends
  auto done = Ask<"GetScansDoneForMultipleFiles", ScansDone>(_fInfoCache, existing);
  Log("__CheckWholeFiles scans_done_dict: %r", done);
  double now = GetNowTime();
  for (const auto& [loc, on_record] : ItemsOf(done)) {
    const auto& [scans_done, checksum] = on_record;
    if (!Mentions(scans_done, PrimaryScanName())) continue;
    unchanged.push_back(loc);
    if (py::IsTrue(checksum.get()) && !fCacheMgr.IsNone() && Attr<"kEnableEOLBlindChecksums", bool>(fAnaMgr))
      Ask<"_RegisterEOLBlindChecksums">(fCacheMgr, std::vector{std::tuple(loc, existing.Get(loc), checksum)});
    SkipPrimaryScan(loc, now);
    if (Mentions(scans_done, DerivedScanName()) || !WantDerivedInfo(loc)) continue;
    ScanPriority priority = priorities.Get(loc).value_or(kBackgroundPriority);
    CountQueued("whole-file-check", {}, 1, AddScopesToSecondaryQueue({WildcardScope(loc)}, false, priority));
  }
  Queue()->RemoveAllForLocations(missing);
  QueueImportsOfUnchanged(unchanged, priorities);
}

// Derived scans of the file stay: they were asked for because other files changed.
void CSweepPlanner::SkipPrimaryScan(const Location& loc, double now) {
  Queue()->RemoveAllForLocations({loc}, SetOfOne(PrimaryScanName()), false);
  _PrimaryScansCompleted(LocationCollection::Only(loc));
  EntryFor(_fLastScanCompleted, loc).Set({WildcardScopeName(), PrimaryScanName()}, now);
}

std::vector<std::pair<Location, InfoBytes>> CSweepPlanner::ImportsOf(const LocationList& locs) const {
  return Ask<"GetAllImports", std::vector<std::pair<Location, InfoBytes>>>(_fInfoCache, locs);
}

// The files of one folder resolve names alike, so their imports are looked up together.
void CSweepPlanner::QueueImportsOfUnchanged(const LocationList& unchanged,
                                            const py::DictOf<Location, ScanPriority>& priorities) {
  OrderedMap<std::pair<Location, ScanPriority>, OrderedSet<InfoBytes>> groups;
  for (const auto& [loc, imports] : ImportsOf(unchanged))
    groups[{Ask<"GetParentDir", Location>(loc), priorities.Get(loc).value_or(kBackgroundPriority)}].Add(imports);
  for (auto [group, imports] : groups)
    AddImportEquivsToQueue({imports.begin(), imports.end()}, group.first, group.second);
}

// ---- modification times. For a file that is open in the editor its buffer counts.

ModTimes CSweepPlanner::GetModtimeDict(const LocationList& locs) {
  ModTimes times = ModTimes::New();
  LocationList on_disk;
  for (const Location& loc : locs) {
    py::Object buffer = _CacheBufferFor(loc);
    if (buffer.IsNone()) on_disk.push_back(loc);
    else if (Ask<"IsModified", bool>(buffer)) times.Set(loc, ModTime(py::ToPython(kUnsavedChangesMtime)));
    else times.Set(loc, Ask<"_GetLastKnownModTime", ModTime>(buffer));
  }
  for (const Location& loc : on_disk) times.Set(loc, ModTime(py::ToPython(InfoCache()->GetDiskMTime(loc))));
  Emit(this, py::Name<"modtimes-updated">(), times);
  return times;
}

static void ProcessModtimes(PyObject* kept, bool abort) {
  auto [planner, locs, completion_cb] =
      py::As<std::tuple<py::Ref<CSweepPlanner>, LocationCollection, py::Object>>(kept);
  if (abort) Print("Skipping modtime processing due to remote agent abort:", locs);
  else py::Call(completion_cb.get(), planner->GetModtimeDict(locs.List()));
}

// The same once the locations are ready to be asked, which remote ones are only after their inspection.
void CSweepPlanner::GetModtimes(const LocationCollection& locs, py::Object completion_cb, py::Object force) {
  py::Object kept = py::ToPython(std::tuple(py::Ref(this), locs, completion_cb));
  py::Object when_ready = py::MakeFunction<&ProcessModtimes>("process_modtimes", {{"abort"}}, kept.get());
  Call<"location", "_WaitForInspectMultiple">(locs, when_ready, force);
}
