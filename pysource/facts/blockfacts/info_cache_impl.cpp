// The info cache's beginning and end, and the times of files.
#include "pysource/facts/blockfacts/info_cache_impl.hpp"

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
  py::CallMethod(_fCrossFileData.get(), py::Name<"connect">(), "needs-scan-keys-updated",
                 py::GetAttr(self(), py::Name<"_CInfoCacheImpl__CB_NeedsScanKeysUpdated">()));
  _fSerializedStore = _CSerializedRecordStore::New(*this, kSerializeRecordScopeTrimCount, kMaxForAllScopeRead);

  _fAnaMgr = std::move(ana_mgr);
  py::Object factory = py::GetAttr(_fAnaMgr.OrNone(), py::Name<"fAnalysisFactory">());
  fSavableMgr = py::GetAttr(factory.get(), py::Name<"fSavableMgr">());
  fCacheMgr = py::GetAttr(_fAnaMgr.OrNone(), py::Name<"fCacheMgr">());

  for (py::ListOf<String>* names : {&fScanNames, &fWholeFileScanNames}) {
    *names = py::ListOf<String>::New();
    names->Append(String(":unset"));
  }
  _fPerFileDict = decltype(_fPerFileDict)::New();
  for (auto* locs : {&fLiveProjectLocs, &fDeadProjectLocs, &fLocsWithDeadProjectData})
    *locs = py::SetOf<Location>::New();
  fSecondaryFiles = decltype(fSecondaryFiles)::New();
  _fReverseSecondaryFiles = py::CallMethod(py::Import("collections").get(), py::Name<"defaultdict">(),
                                           reinterpret_cast<PyObject*>(&PySet_Type));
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
    py::CallMethod(attribute(py::Import(module), cls).get(), py::Name<"class_connect_while_alive">(), signal_name,
                   callback, self());
  };
  auto to_object = [&](const py::Object& emitter, const char* signal_name, const py::Object& callback) {
    py::CallMethod(emitter.OrNone(), py::Name<"connect_while_alive">(), signal_name, callback, self());
  };
  to_class("pysource.analysis", "CPySourceAnalysis", "scope-logicals-modified",
           handler("_CInfoCacheImpl__CB_ScopesChanged"));
  to_class("pysource.managerimpl", "CAnalysisFactory", "import-resolution-changed",
           py::CallMethod(BlockFactsGlobal(py::Name<"timeout">()).get(), py::Name<"NoArgCallback">(),
                          handler("_CInfoCacheImpl__CB_ImportResolutionChanged")));
  to_class("vexautils.savable", "CSavable", "save-point", handler("_CInfoCacheImpl__CB_SavableSavePoint"));
  to_object(fSavableMgr, "external-files-changed", handler("_CInfoCacheImpl__CB_ExternalChanges"));
  to_object(Database(), "external-db-contents-changed", handler("_CB_ExternalDatabaseChanged"));
}

void CInfoCacheImpl::_destroy_impl() {
  WriteToDatabase();
  for (py::Object* pending : {&fIdleCallbackTag, &_fWriteToDatabaseIdleTag})
    if (py::Object tag = std::exchange(*pending, {}))
      py::CallMethod(BlockFactsGlobal(py::Name<"timeout">()).get(), py::Name<"idle_remove">(), tag);
  _CancelWriteToDatabaseTimeout();
  Index().destroy();
  Store().destroy();
  MergedFacts().destroy();  // else it would go on hearing the signals of the next cache
  IdentitySet::ForgetCanonicalItems();
}

_CCrossFileData& CInfoCacheImpl::Index() const { return _fCrossFileData.For("GetInfoDictForScope"); }
_CSerializedRecordStore& CInfoCacheImpl::Store() const { return _fSerializedStore.For("GetRecordsForScope"); }
CBlockFactsSerializer& CInfoCacheImpl::Serializer() const { return fInfoSerializer.For("WriteBlockFacts"); }
py::Object CInfoCacheImpl::Database() const { return py::GetAttr(_fAnaMgr.OrNone(), py::Name<"fFactVault">()); }

bool CInfoCacheImpl::_IsPrimaryKey(const FactsKey& key) const {
  return key.For("scanned_scope").scanned_scope == key->for_scope && key->scan_name == PrimaryScanName();
}

// ---- times of files

py::Object CInfoCacheImpl::BufferOf(const Location& loc) const {
  if (fCacheMgr.IsNone()) return {};
  py::Object buffer = py::CallMethod(fCacheMgr.get(), py::Name<"DoesCacheBufferExist">(), loc, true);
  return buffer.IsNone() ? py::Object() : buffer;
}

static bool AwaitsInspection(const Location& loc) {
  py::Object locations = BlockFactsGlobal(py::Name<"location">());
  return py::As<bool>(py::CallMethod(locations.get(), py::Name<"IsAsyncInspectLocation">(), loc)) &&
         py::Equal(py::GetAttr(loc.OrNone(), py::Name<"fInspectTime">()).get(), py::ToPython(0).get());
}

double CInfoCacheImpl::GetDiskMTime(const Location& loc) {
  if (py::Object buffer = BufferOf(loc)) {
    if (py::As<bool>(py::CallMethod(buffer.get(), py::Name<"IsModified">()))) return kFileModifiedInMemoryMtime;
    return py::As<double>(py::CallMethod(buffer.get(), py::Name<"_GetLastKnownModTime">()));
  }
  if (AwaitsInspection(loc)) return kFileWaitingForInspectMtime;
  py::Object times = py::CallMethod(fSavableMgr.OrNone(), py::Name<"GetLastModTimes">(), std::vector{loc}, true);
  return py::As<double>(py::Object::Take(PySequence_GetItem(times.get(), 0)));
}

std::optional<double> CInfoCacheImpl::GetDiskModTimeUsed(const Location& loc, bool read_if_needed) {
  if (PerFile per_file = _GetPerFile(loc, false)) return per_file->disk_mtime;
  return read_if_needed ? std::optional(GetDiskMTime(loc)) : std::nullopt;
}
