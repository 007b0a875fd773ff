// The info cache's beginning and end, and the times of files.
#include "pysource/facts/blockfacts/info_cache_impl.hpp"

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"

void CInfoCacheImpl::Init(py::Object ana_mgr, py::Ref<CPlaceStash> loc_cache, int write_idle_priority) {
  // Operations that are under way rely on the parts to stay.
  if (_fCrossFileData) py::Raise(PyExc_RuntimeError, "the info cache is initialised already");
  CInfoCache::Init();
  _fWriteToDatabaseIdlePriority = write_idle_priority;
  fLocCache = std::move(loc_cache);
  _fMaxForAllScopeRead = kMaxForAllScopeRead;

  _fCrossFileData = py::New<_CCrossFileData>();
  _fCrossFileData->Init(py::Ref<CInfoCacheImpl>(this), kCrossDataScopeTrimCount);
  py::Ask<"connect">(_fCrossFileData, "needs-scan-keys-updated",
                     py::BoundMethod<"_CInfoCacheImpl__CB_NeedsScanKeysUpdated">(this));
  _fSerializedStore = _CSerializedRecordStore::New(*this, kSerializeRecordScopeTrimCount, kMaxForAllScopeRead);

  _fAnaMgr = std::move(ana_mgr);
  py::Object factory = py::Attr<"fAnalysisFactory">(_fAnaMgr);
  fSavableMgr = py::Attr<"fSavableMgr">(factory);
  fCacheMgr = py::Attr<"fCacheMgr">(_fAnaMgr);

  for (py::ListOf<String>* names : {&fScanNames, &fWholeFileScanNames}) {
    *names = py::ListOf<String>::New();
    names->Append(String(":unset"));
  }
  _fPerFileDict = decltype(_fPerFileDict)::New();
  for (auto* locs : {&live_project_locs_, &dead_project_locs_, &locs_with_dead_project_data_})
    *locs = py::SetOf<Location>::New();
  secondary_files_ = decltype(secondary_files_)::New();
  _fReverseSecondaryFiles = py::Ask<"defaultdict">(py::Import("collections"), reinterpret_cast<PyObject*>(&PySet_Type));
  _fMergedInfoCache = py::New<CScopeDependantCache>();
  _fMergedInfoCache->Init(String("_fMergedInfoCache"), kMergedInfoTrimCount, true, true);
  fInfoSerializer = py::New<CBlockFactsSerializer>();
  fLog = py::New<CLogger>("InfoCache");
  ConnectToIde();
}

void CInfoCacheImpl::ConnectToIde() {
  auto attribute = [](const py::Object& of, const char* name) { return py::GetAttr(of.OrNone(), String(name).get()); };
  auto handler = [&](const char* name) { return attribute(py::Object::Share(self()), name); };
  auto to_class = [&](const char* module, const char* cls, const char* signal_name, const py::Object& callback) {
    py::Ask<"class_connect_while_alive">(attribute(py::Import(module), cls), signal_name, callback, self());
  };
  auto to_object = [&](const py::Object& emitter, const char* signal_name, const py::Object& callback) {
    py::Ask<"connect_while_alive">(emitter, signal_name, callback, self());
  };
  to_class("pysource.analysis", "CPySourceAnalysis", "scope-logicals-modified",
           handler("_CInfoCacheImpl__CB_ScopesChanged"));
  to_class("pysource.managerimpl", "CAnalysisFactory", "import-resolution-changed",
           py::Ask<"NoArgCallback">(BlockFactsGlobal(py::Name<"timeout">()),
                                    handler("_CInfoCacheImpl__CB_ImportResolutionChanged")));
  to_class("vexautils.savable", "CSavable", "save-point", handler("_CInfoCacheImpl__CB_SavableSavePoint"));
  to_object(fSavableMgr, "external-files-changed", handler("_CInfoCacheImpl__CB_ExternalChanges"));
  to_object(Database(), "external-db-contents-changed", handler("_CB_ExternalDatabaseChanged"));
}

void CInfoCacheImpl::_destroy_impl() {
  WriteToDatabase();
  for (py::Object* pending : {&idle_callback_tag_, &_fWriteToDatabaseIdleTag})
    if (py::Object tag = std::exchange(*pending, {}))
      py::Ask<"idle_remove">(BlockFactsGlobal(py::Name<"timeout">()), tag);
  _CancelWriteToDatabaseTimeout();
  Index().destroy();
  Store().destroy();
  MergedFacts().destroy();  // else it would go on hearing the signals of the next cache
  IdentitySet::ForgetCanonicalItems();
}

_CCrossFileData& CInfoCacheImpl::Index() const { return _fCrossFileData.For("GetInfoDictForScope"); }
_CSerializedRecordStore& CInfoCacheImpl::Store() const { return _fSerializedStore.For("GetRecordsForScope"); }
CBlockFactsSerializer& CInfoCacheImpl::Serializer() const { return fInfoSerializer.For("WriteBlockFacts"); }
py::Object CInfoCacheImpl::Database() {
  ++database_uses;
  return py::Attr<"fFactVault">(_fAnaMgr);
}

bool CInfoCacheImpl::_IsPrimaryKey(const FactsKey& key) const {
  return key.For("scanned_scope").scanned_scope == key->for_scope && key->scan_name == PrimaryScanName();
}

// ---- times of files

py::Object CInfoCacheImpl::BufferOf(const Location& loc) const {
  if (fCacheMgr.IsNone()) return {};
  py::Object buffer = py::Ask<"DoesCacheBufferExist">(fCacheMgr, loc, true);
  return buffer.IsNone() ? py::Object() : buffer;
}

static bool AwaitsInspection(const Location& loc) {
  py::Object locations = BlockFactsGlobal(py::Name<"location">());
  return py::Ask<"IsAsyncInspectLocation", bool>(locations, loc) &&
         py::Equal(py::Attr<"fInspectTime">(loc).get(), py::ToPython(0).get());
}

double CInfoCacheImpl::GetDiskMTime(const Location& loc) {
  if (py::Object buffer = BufferOf(loc)) {
    if (py::Ask<"IsModified", bool>(buffer)) return kFileModifiedInMemoryMtime;
    return py::Ask<"_GetLastKnownModTime", double>(buffer);
  }
  if (AwaitsInspection(loc)) return kFileWaitingForInspectMtime;
  py::Object times = py::Ask<"GetLastModTimes">(fSavableMgr, std::vector{loc}, true);
  return py::As<double>(py::Object::Take(PySequence_GetItem(times.get(), 0)));
}

std::optional<double> CInfoCacheImpl::GetDiskModTimeUsed(const Location& loc, bool read_if_needed) {
  if (PerFile per_file = _GetPerFile(loc, false)) return per_file->disk_mtime;
  return read_if_needed ? std::optional(GetDiskMTime(loc)) : std::nullopt;
}
