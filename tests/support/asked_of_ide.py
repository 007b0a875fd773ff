"""What the compiled core asks of the IDE's objects and modules: whoever writes an IDE offers these names, and is asked
for no others. `host/` has a class for each.

Arguments are passed by position, but by keyword behind a star. `bool` stands for anything that is true or false,
`float` for any number, a time in seconds. What returns nothing here may return anything.

Objects with signals are a CDestroyable or have its connect(), connect_while_alive(), destroy(), and their classes its
class_connect(), class_connect_while_alive(), class_disconnect(). Handlers get the object first.
"""
from collections.abc import Iterable, Mapping, Sequence

from pysource import blockfacts


class CAnalysisMgr:
    """The core's way to everything else. The second group is made by the core's own classes, fLocCache first."""
    fAnalysisFactory: CAnalysisFactory
    fCacheMgr: CSourceCacheMgr | None  # a helper process needs none
    fFactVault: CFactVault
    fLocationDataCache: CLocationDataCache
    fPrefMgr: Mapping[str, bool]
    fPyConfig: CPyConfig
    fSavableMgr: CSavableMgr
    fHelperProcessProxy: CHelperProcess | None
    _fHelperProcessSupport: CHelperProcess | None  # its fHelperCallbackObj is the one that reports
    fPrimaryScanName: str  # Both begin with ":", and neither is part of the other. They are told to
    fDerivedScanName: str  # fInfoCache.SetScanNames() and, as keys, to fSweepPlanner._fScanQueue.SetScansToOrder().
    kEnableEOLBlindChecksums: bool

    fDeduceCore: CEngineFrontEnd
    fInfoCache: CInfoCache
    fLocCache: CPlaceStash
    fLogicalAnalyzer: CPGenAnalyzer
    fPyiLogicalAnalyzer: CPGenAnalyzer
    fScannerBodyStash: CScannerBodyStash | None  # without one, nothing is known of scopes that are edited
    fSweepPlanner: CSweepPlanner


class CEngineFrontEnd:
    fLog: CLogger | None
    _fNativeEngine: CDeduceCoreImpl  # whose names it also has:
    _fTypingGenericSupport: CTypingGenericSupport
    def GetBlockFacts(self, scope, context): ...
    def NewContext(self, end_time=None): ...
    def ResolveToResult(self, term, context): ...


class CInfoCache(blockfacts.CInfoCache):
    """Who writes one in place of CInfoCacheImpl also needs:"""
    fInfoSerializer: CBlockFactsSerializer
    fLocCache: CPlaceStash
    def ChangeScansDone(self, loc, scan_name, done, mtime=None, /): ...
    def GetAllImports(self, locations) -> Iterable[tuple[Location, bytes]]: ...
    def GetScansDoneForMultipleFiles(self, mtimes) -> dict[Location, tuple[str | None, object]]: ...
    def SetEOLBlindChecksum(self, loc, checksum, mtime): ...


class CAnalysisFactory:
    """"import-resolution-changed" (): what it has answered may no longer hold."""
    fBuiltinModName: str
    fPyConfig: CPyConfig
    fSavableMgr: CSavableMgr
    _fModFileCache: CDestroyable  # "suspend" (), "unsuspend" (): in between no scan begins
    def FindBuiltinsLoc(self) -> Location | None: ...
    def GetTypingLocations(self) -> Sequence[Location]: ...  # its source first: only that tells what List is
    def GetAllLocsForName(self, name, folder, force, from_stub=None, /) -> Sequence[Location]: ...  # the best first
    def _FindPrimaryLocsForNames(self, names, folder, force) -> Iterable[Location | None]: ...
    # A stub's primary location is its source. Of one that has none, what it imports is offered, too.
    def GetPrimaryLocation(self, loc) -> Location: ...
    def GetSecondaryLocations(self, loc) -> Iterable[Location] | None: ...
    def LocationsForSameModule(self, loc1, loc2) -> bool: ...
    def ListAllModuleNamesInDir(self, folder) -> tuple[set[str], set[str]]: ...
    def GetImportNameForLocation(self, loc) -> str: ...
    def _GetFullModuleName(self, loc) -> str | None: ...
    def IsTypeshedLoc(self, loc) -> bool: ...
    def IsStdlibModule(self, loc) -> bool: ...
    def IsSitePackagesModule(self, loc) -> bool: ...
    def UnderInterfaceOrStubsDir(self, loc) -> bool: ...


class CPyConfig:
    version_triple: tuple[int, int, int] | None
    builtins_set: frozenset[str] | None
    python_path_locs: Sequence[Location]


class CFactVault:
    """The database. "external-db-contents-changed" (locations): another process has written them.

    What calls teach about a def is a record of two files, and the second has the calls. The core repeats their derived
    scan when the first changes, if it has read the record. The IDE has to queue it if not, when a def comes that was
    called before, and after a restart if it was still queued: ChangeScansDone() says so in time.

    Whose calls these are is told to the one function that blockreader.SetReadingsListener() is given. After derived scans
    it is called with their file, a dict from the files that they have read to the times that these had, the set of the
    names that they have followed through imports, and whether they were those of the whole file.
    """
    fProjectLoc: Location | None
    def ReadScopeNames(self, loc, scan_name, mtime) -> tuple[Iterable[str], tuple[Location, ...] | None]: ...
    def ReadScopeDataRecords(self, loc, scan_names, scope_names, mtime) -> list[tuple]: ...  # as saved; "*": all scopes
    def ReadFileTokenData(self, loc, mtime) -> bytes | None: ...  # or anything empty
    def GetScansDone(self, mtimes) -> dict[Location, tuple[str | None, object]]: ...  # of the files that it knows
    def SaveDataForFile(self, loc, records, scans_done, mtime, token_parts, *, eol_checksum) -> bool: ...
    # `token_parts` is empty, or has a pair whose second item takes the place of the file's token data.
    def ClearInfoForFiles(self, locations) -> bool: ...  # both are tried again later when they return false
    def DeleteRecords(self, keys): ...
    def DeleteProjectDataForFiles(self, locations, projects): ...
    def GetAllImports(self, locations, scan_name) -> Iterable[tuple[Location, bytes]]: ...
    def GetAllClasses(self, locations, scan_name) -> list[tuple[Location, bytes]]: ...


class CSavableMgr:
    """"external-files-changed" (a dict from locations to tuples whose second item is the new time)."""
    def GetLastModTimes(self, locations, wait) -> Sequence[float]: ...  # 0 without a file
    def AddFileLocToWatch(self, loc): ...
    def RemoveLocToWatch(self, loc): ...
    def RemoveFileLocsToWatch(self, locations): ...


class CSavable:
    """A document or buffer. "save-point" (whether it now equals its file)."""
    fLocation: Location
    def IsModified(self) -> bool: ...
    def _GetInitialReadCompleted(self) -> bool: ...
    def _GetLastKnownModTime(self) -> float: ...


class CSourceCacheMgr:
    def DoesCacheBufferExist(self, loc, exact_loc) -> CSavable | None: ...
    def GetAnalysis(self, loc, create) -> CPySourceAnalysis | None: ...  # by position or by keyword
    def _RegisterEOLBlindChecksums(self, triples): ...
    def _ClearEOLBlindCacheAndScans(self): ...


class CPySourceAnalysis:
    """"modified" (), "scope-logicals-modified" (names of scopes; "*": all), "active-edit-lineno-changed" (row),
    "etherealized" ()."""
    fLocation: Location
    fLogicalCache: CFileStmtSpanCache
    fActiveEditLineno: int
    fEthereal: bool
    def UpdateFromCache(self) -> bool: ...  # false while the text isn't there yet
    def _GetScopeDefForFullName(self, name) -> CStmtSpan | None: ...
    def FindScopeContainingLine(self, row) -> str: ...
    def SaveParseErrors(self, pairs): ...


class CFileStmtSpanCache:
    """And CStmtSpanCache. "modified" (what has the lists `added` and `removed`)."""
    _fLogicalList: list[CStmtSpan]  # their scopes named by a blockcontentstash.CChangeFinder
    fMatchedDiskMTime: float  # 0 without a file, -1 while the text isn't saved
    def Update(self) -> bool: ...
    def _IndexForLineno(self, row) -> int: ...
    def GetEOLBlindChecksum(self) -> object: ...
    def SaveWordsToDb(self): ...


class CLocationDataCache:
    """"now-tree-branch-ready" (locations), "inspect-failed" (locations), "cleared" ()."""
    def TreeBranchReady(self, loc, inspect) -> bool: ...


class CHelperProcess:
    """"scan-queue-locs-added", "scan-queue-locs-removed", "primary-scans-completed" (locations).
    When it comes or goes, the IDE calls fSweepPlanner._UpdateForHelperProcess()."""
    fHelperCallbackObj: CHelperProcess
    def AddPairsToPrimaryQueue(self, pairs, first, *, callback): ...
    def FlushQueue(self, *, callback): ...


class CFileFlagKeeper:
    def GetMultipleProbableMimeTypes(self, types): ...  # sets the value of each location


class CResourceLocation:
    """Of files and everything else. For each URL there is one object, which no test can see."""
    fUrl: str
    fFilename: str  # or fName
    fInspectTime: float  # where IsAsyncInspectLocation(); 0 until then
    def GetParentDir(self, resolve=True, /) -> Location | None: ...
    def DoesResourceExist(self) -> bool: ...
    def IsReady(self) -> bool: ...
    def GetLastModificationTime(self) -> float: ...


# With kAvailRemoteSupport also vexabase.containers, for its CContainerInspectorManager.
MODULES = {
    "cache.bufferstore": "CBufferStore",
    "config": "GetVexaFilename(path) kAvailRemoteSupport kDisableGui",
    "external.lib2to3.pgen2.grammar": "opmap",
    "external.lib2to3.pgen2.pgen": "",  # it only has to be there
    "pysource.analysis": "CPySourceAnalysis",
    "pysource.factvault": "kNoProjectLocation _DbgGetAllScopeNames(loc,mtime)",
    "pysource.filespancache": "CFileStmtSpanCache(loc)",
    "pysource.manager": "GetAnalysisMgr(*,check=True)",
    "pysource.managerimpl": "CAnalysisFactory",
    "pysource.prefs": "kAnalyzeFunctionCalls",
    "pysource.spancache": "CStmtSpanCache(cache_mgr,loc,idle_priority)",
    "pysource.stmtprobe": "TextFromTokens(line)",
    "pysource.utils": "GetAnalysisForLoc(loc) GetLogicalsFromText(text) IsPythonSource(loc)",
    "screenaids.qtpump": "OnMainThread() RunLaterOnMainThread(function)",
    "screenaids.qtroots": "QObject",
    "vexabase.farlink": "CRemoteServerManager",
    "vexabase.langaids": "isbasestring(value) long",
    "vexabase.location": "CLocalFileLocation CMappedFileLocation CRemoteFileLocation CResourceLocation"
                         " CreateFromUrl(url) GetLocalName(loc) IsAsyncInspectLocation(loc)"
                         " _WaitForInspectMultiple(locations,callback,force)",
    "vexabase.mime": "kAnalyzableMimeTypes",
    "vexabase.sundries": "LogException()",
    # A tag may be removed when its callback has ended.
    "vexabase.timeout": "NoArgCallback(function) NoObjCallback(function) PRIORITY_LOW_IDLE"
                        " idle_add(callback,*,priority=0) idle_add_while_alive(callback,owner,*,priority=0)"
                        " idle_remove(tag) timeout_add(ms,callback) timeout_add_while_alive(ms,callback,owner)"
                        " timeout_remove(tag)",
    "vexautils.callutils": "log_exceptions(show)",  # gives a decorator
    "vexautils.fileflagkeeper": "GetFileFlagKeeper()",
    "vexautils.reflect": "RaiseWithTraceback(exception,traceback) ReportCurrentException(*,suppress_gui=False)",
    "vexautils.savable": "CSavable",
}
