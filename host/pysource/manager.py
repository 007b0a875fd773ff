"""The analysis manager, through which the parts of the analysis find each other.

The analysis modules import this one as they load, so it imports them only when a manager is made.
"""
import contextlib
import logging
import time

from vexabase.destroyable import CDestroyable

kScanPriority = 200  # of the idle callbacks
kWritePriority = 250
kPatience = 5.0  # seconds for which a database that declines is tried again

_gAnalysisMgr = None


def GetAnalysisMgr(check=True):
    """The process's manager, None while there is none; callers that can do without one say check=False."""
    return _gAnalysisMgr


def SetAnalysisMgr(mgr):
    global _gAnalysisMgr
    _gAnalysisMgr = mgr


class CLocationDataCache(CDestroyable):
    """Would tell when remote locations are ready; local ones always are."""

    def __init__(self):
        super().__init__(("now-tree-branch-ready", "inspect-failed", "cleared"))

    def TreeBranchReady(self, loc, inspect):
        return True


class CEngineFrontEnd:
    """Owns the inference engine and its log, and answers to all of the engine's names."""

    def __init__(self, mgr):
        from pysource import _quickreach, deducecore
        self.fLog = _quickreach.CLogger("Inference")
        self._fNativeEngine = None
        self._fNativeEngine = deducecore.CDeduceCoreImpl(self, mgr)

    def __getattr__(self, name):
        return getattr(self._fNativeEngine, name)

    def destroy(self):
        self._fNativeEngine._fSimpleConditionEvaluator.destroy()
        self._fNativeEngine.destroy()


class CQuietReports:
    """While it lives, what the caches would print is logged instead: they also report when one is merely full."""

    def __init__(self, blockfacts):
        self._fModule, self._fPrinting = blockfacts, blockfacts.CriticalLog
        blockfacts.CriticalLog = logging.getLogger("pysource").info

    def destroy(self):
        self._fModule.CriticalLog = self._fPrinting


class CAnalysisMgr:
    """Makes the parts of the analysis in the order in which they need each other, and ends them in reverse."""

    fPrimaryScanName = ":primary"  # neither name may lie inside the other
    fDerivedScanName = ":derived"
    kEnableEOLBlindChecksums = False

    fLocCache = fInfoCache = fDeduceCore = fSweepPlanner = None  # until they are made
    fHelperProcessProxy = _fHelperProcessSupport = None

    def __init__(self, py_config, database):
        from pysource import prefs
        self.fPyConfig = py_config
        self.fPrefMgr = dict(prefs.kDefaults)
        self._fOwned = []
        try:
            self._MakeServices(database)
            self._MakeAnalysis()
        except BaseException:
            self.destroy()
            raise

    def destroy(self):
        from vexabase import timeout
        with contextlib.ExitStack() as ending:  # also after one that fails: the next manager must meet none of these
            ending.callback(SetAnalysisMgr, None)
            ending.callback(timeout.Clear)
            for part in self._fOwned:
                ending.callback(part.destroy)
            self._fOwned.clear()

    def WriteEverything(self, patience=kPatience):
        """True when the database has taken all. What it hasn't stays in memory, for the next time."""
        vault, give_up = self.fFactVault, time.monotonic() + patience
        if patience:
            vault.fNextTry = 0.0
        while vault.fNextTry <= give_up:
            vault.NoticeOthers()
            vault.fDeclined = False
            with vault.CommittingTogether():
                self.fInfoCache.WriteToDatabase()
                vault.Flush()
            if not vault.fDeclined or time.monotonic() >= give_up:
                return not vault.fDeclined
            time.sleep(0.002)
        return False

    def IsPrimaryScanDone(self, loc):
        done = self.fInfoCache.GetScansDoneForMultipleFiles({loc: self.fInfoCache.GetDiskMTime(loc)})
        return loc in done and self.fPrimaryScanName in done[loc][0]

    def _Own(self, part):
        self._fOwned.append(part)
        return part

    def _MakeServices(self, database):
        from pysource import analysis, factvault, managerimpl
        from vexautils import savable
        self.fSavableMgr = self._Own(savable.CSavableMgr())
        self.fAnalysisFactory = self._Own(managerimpl.CAnalysisFactory(self.fPyConfig, self.fSavableMgr))
        self.fCacheMgr = self._Own(analysis.CSourceCacheMgr())
        self.fLocationDataCache = self._Own(CLocationDataCache())
        self.fFactVault = self._Own(factvault.CFactVault(database, self))

    def _MakeAnalysis(self):
        from pysource import blockfacts, blockreader, namefacts, placestash, sweepplanner, syntaxlens
        self.fLocCache = self._Own(placestash.CPlaceStash(self))
        SetAnalysisMgr(self)
        namefacts.ReclassifyStableLocs()  # scopes that are still alive know an earlier manager's locations

        self._Own(CQuietReports(blockfacts))
        self.fInfoCache = self._Own(blockfacts.CInfoCacheImpl(self, self.fLocCache, kWritePriority))
        self.fInfoCache.SetScanNames([self.fPrimaryScanName, self.fDerivedScanName])
        version = self.fPyConfig.version_triple
        self.fLogicalAnalyzer = syntaxlens.CPGenAnalyzerImpl(version)
        self.fPyiLogicalAnalyzer = syntaxlens.CPGenAnalyzerImpl(version)
        self.fScannerBodyStash = self._Own(blockreader.CScannerBodyStash())
        self.fDeduceCore = self._Own(CEngineFrontEnd(self))

        self.fSweepPlanner = self._Own(sweepplanner.CSweepPlanner(kScanPriority, self))
        self.fSweepPlanner._fScanQueue.SetScansToOrder({self.fPrimaryScanName: 0, self.fDerivedScanName: 1})
        self.fAnalysisFactory.AnnounceImportResolution()  # the engine learns the builtin names by it
