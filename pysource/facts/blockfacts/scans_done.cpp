// Which scans are done for a version of a file, and its checksum. Both go to the database with the file's next write.
#include <set>

#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"

using ByFile = py::DictOf<Location, py::Object>;

ByFile CInfoCacheImpl::GetScansDoneForMultipleFiles(const ByFile& loc_mtime_dict) {
  ByFile done = ByFile::New(), to_ask = ByFile::New();
  for (auto [loc, mtime] : loc_mtime_dict) {
    PerFile per_file = _fPerFileDict.Get(loc);
    if (per_file && !per_file->fDatabaseChanged && py::Equal(py::ToPython(per_file->disk_mtime).get(), mtime.get()))
      done.Set(loc, py::MakeTuple(per_file->fScansDone, per_file->fEOLBlindChecksum));
    // A file that has come back, or was closed with its edits, needs a scan: only that brings its entry back to it.
    else if (!per_file || per_file->disk_mtime != kFileDoesNotExistMtime) to_ask.Set(loc, mtime);
  }
  if (to_ask.empty()) return done;
  py::Object stored = py::Ask<"GetScansDone">(Database(), to_ask);
  if (!PyDict_Check(stored.get())) py::RaiseExpected("dict", stored.get());
  py::Check(PyDict_Update(done.get(), stored.get()));
  return done;
}

void CInfoCacheImpl::SetEOLBlindChecksum(const Location& loc, const py::Object& checksum, std::optional<double> mtime) {
  if (!py::As<bool>(checksum) || !mtime || !(*mtime > 0)) return;
  PerFile per_file = _GetPerFile(loc, true);
  if (per_file->disk_mtime != *mtime) return;
  per_file->fEOLBlindChecksum = checksum;
  py::Object buffers = py::Attr<"fCacheMgr">(_fAnaMgr);
  if (!buffers.IsNone() && py::Attr<"kEnableEOLBlindChecksums", bool>(_fAnaMgr))
    py::Ask<"_RegisterEOLBlindChecksums">(buffers, std::vector{std::tuple(loc, *mtime, checksum)});
}

bool CInfoCacheImpl::SecureResultsOfScan(const Location& loc, const String& scan_name) {
  for (const Location& other : Store().OtherFilesAwaitingWrite(loc, scan_name))
    if (PerFile per_file = _GetPerFile(other, false)) _WritePerFileToDatabase(*per_file);
  _CCrossFileData::ScanNames scans{scan_name};
  auto is_transient = [&](const FactsKey& key) {
    Facts held = Index().LookupExistingSourceInfo(key);
    return held && held->IsTransient();
  };
  return Store().OtherFilesAwaitingWrite(loc, scan_name).empty() &&
         std::ranges::none_of(Index().GetScannedLocInfoKeys(loc, nullptr, &scans), is_transient);
}

static std::set<std::string> SplitScanNames(std::string_view joined) {
  std::set<std::string> names;
  for (auto name : std::views::split(joined, ',')) names.emplace(name.begin(), name.end());
  return names;
}

static String JoinScanNames(const std::set<std::string>& names) {
  std::string joined;
  for (const std::string& name : names) (joined += name) += ',';
  return String(std::string_view(joined).substr(0, joined.size() - 1));
}

void CInfoCacheImpl::NoteScopesRead(const py::Ref<CScope>& scanned_scope, const String& scan_name,
                                    const ScopeSet& unsaved, const ScopeSet& searched_in_vain) {
  const py::Ref<CScope> whole_file = WildcardScope(scanned_scope.For("loc").loc);
  Index().NoteScanWithoutFacts(BlockFactsKey(whole_file, scan_name, scanned_scope), unsaved);
  Index().NoteSearchedInVain(BlockFactsKey(scanned_scope, scan_name, scanned_scope), searched_in_vain);
}

void CInfoCacheImpl::ChangeScansDone(const Location& loc, const String& scan_name, bool done,
                                     std::optional<double> mtime) {
  PerFile per_file = _GetPerFile(loc, true);
  if (mtime && *mtime != per_file->disk_mtime) return;
  std::set<std::string> names = SplitScanNames(per_file->fScansDone);
  std::string name(py::ViewStr(scan_name.get()));
  bool changes = done ? names.insert(name).second : names.erase(name) > 0;
  if (!changes || (done && per_file->IsWritable() && !SecureResultsOfScan(loc, scan_name))) return;
  per_file->SetScansDone(JoinScanNames(names));
  if (!names.empty() && VerifiesWrites()) WriteToDatabase(std::vector{loc});
}
