"""The analysis manager, through which the parts of the analysis find each other: fLocCache, the location cache, and
fDeduceCore, the inference engine."""

_gAnalysisMgr = None


def GetAnalysisMgr(check=True):
    """The process's manager, None while there is none; callers that can do without one say check=False."""
    return _gAnalysisMgr


def SetAnalysisMgr(mgr):
    global _gAnalysisMgr
    _gAnalysisMgr = mgr
