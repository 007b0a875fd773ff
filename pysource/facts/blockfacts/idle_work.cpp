// What the cache leaves for idle time: writing, file by file in short slices, and trimming.
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"

// A few records wait a while for others to join them.
static constexpr Py_ssize_t kMostRecordsThatWait = 50;
static constexpr int kWriteDelayMilliseconds = 500;

// ---- writing

bool CInfoCacheImpl::WriteToDatabase(const std::optional<std::vector<Location>>& loc_seq,
                                     std::optional<double> max_time) {
  _CancelWriteToDatabaseTimeout();
  std::vector<PerFile> entries;
  if (loc_seq)
    for (const Location& loc : *loc_seq) entries.push_back(_fPerFileDict.Get(loc));
  else
    for (auto [loc, per_file] : _fPerFileDict) entries.push_back(per_file);

  double end_time = max_time ? GetNowTime() + *max_time : 0;
  for (const PerFile& per_file : entries) {
    if (!per_file) continue;
    _WritePerFileToDatabase(*per_file);
    if (max_time && OutOfTime(end_time)) return true;
  }
  PurgeDeadProjectData();
  return false;
}

void CInfoCacheImpl::_WritePerFileToDatabase(_CPerFileEntry& per_file) {
  if (!per_file.IsWritable()) return;
  NoteDeadProjectData(per_file);
  Store().WriteOneFileToDatabase(per_file);
}

void CInfoCacheImpl::ScheduleWriteToDatabase() {
  if (_fWriteToDatabaseIdleTag) return;
  _fWriteToDatabaseIdleTag = py::AskWith<"idle_add">(Scheduler(), {{"priority", _fWriteToDatabaseIdlePriority}},
                                                     py::BoundMethod<"_CB_WriteToDatabaseSlice">(this));
}

bool CInfoCacheImpl::_CB_WriteToDatabaseSlice() {
  if (destroyed()) return false;
  try {
    if (WriteToDatabase({}, py::As<double>(BlockFactsGlobal(py::Name<"kWriteToDatabaseTimeSlice">())))) return true;
  } catch (...) {
    _fWriteToDatabaseIdleTag = {};  // else no slice would ever be installed again
    throw;
  }
  _fWriteToDatabaseIdleTag = {};
  return false;
}

void CInfoCacheImpl::_ScheduleWriteToDatabaseTimeout() {
  if (_fTimeoutForWriteToDatabase) return;
  _fTimeoutForWriteToDatabase =
      py::Ask<"timeout_add">(Scheduler(), kWriteDelayMilliseconds, py::BoundMethod<"_CB_WriteToDatabaseTimeout">(this));
}

void CInfoCacheImpl::_CancelWriteToDatabaseTimeout() {
  if (!_fTimeoutForWriteToDatabase) return;
  py::Ask<"timeout_remove">(Scheduler(), _fTimeoutForWriteToDatabase);
  _fTimeoutForWriteToDatabase = {};
}

void CInfoCacheImpl::_CB_WriteToDatabaseTimeout() {
  _fTimeoutForWriteToDatabase = {};
  if (Store().GetToWriteCount() > 0) ScheduleWriteToDatabase();
}

// ---- what is stored for projects that are gone

static bool IsProjectGone(const py::Object& database, const Location& project) {
  Location open(py::Attr<"fProjectLoc">(database));
  auto of_module = [](PyObject* module, PyObject* name) { return py::GetAttr(BlockFactsGlobal(module).get(), name); };
  if (project.get() == of_module(py::Name<"factvault">(), py::Name<"kNoProjectLocation">()).get()) return bool(open);
  return py::IsInstance(project.OrNone(), of_module(py::Name<"location">(), py::Name<"CLocalFileLocation">()).get()) &&
         project != open && !py::Ask<"DoesResourceExist", bool>(project);
}

void CInfoCacheImpl::NoteDeadProjectData(const _CPerFileEntry& per_file) {
  for (Location project : py::TupleOf<Location>(per_file.fProjectLocs)) {
    if (live_project_locs_.Contains(project)) continue;
    if (IsProjectGone(Database(), project)) {
      dead_project_locs_.Add(project);
      locs_with_dead_project_data_.Add(per_file.loc);
    } else {
      live_project_locs_.Add(project);
    }
  }
}

void CInfoCacheImpl::PurgeDeadProjectData() {
  if (dead_project_locs_.empty()) return;
  py::Ask<"DeleteProjectDataForFiles">(Database(), py::ListOf<Location>::Of(locs_with_dead_project_data_),
                                       py::ListOf<Location>::Of(dead_project_locs_));
  for (const auto* locs : {&dead_project_locs_, &locs_with_dead_project_data_}) py::Check(PySet_Clear(locs->OrNone()));
}

// ---- after facts were added

void CInfoCacheImpl::_ScheduleIdle() {
  if (idle_callback_tag_) return;
  py::Object scheduler = Scheduler();
  idle_callback_tag_ = py::AskWith<"idle_add">(scheduler, {{"priority", py::Attr<"PRIORITY_LOW_IDLE">(scheduler)}},
                                               py::BoundMethod<"_CB_OnIdle">(this));
}

void CInfoCacheImpl::_CB_OnIdle() {
  if (destroyed()) return;
  idle_callback_tag_ = {};
  _DoIdle();
}

void CInfoCacheImpl::_DoIdle() {
  Py_ssize_t pending = Store().GetToWriteCount();
  if (pending > kMostRecordsThatWait) ScheduleWriteToDatabase();
  else if (pending > 0) _ScheduleWriteToDatabaseTimeout();
  Trim();
}

void CInfoCacheImpl::Trim() {
  MergedFacts().Trim();
  Store().Trim();
  Index().Trim();
}
