"""What the analysis modules ask of the editor about texts and files."""
from pysource import manager, stmtspan
from vexabase import mime


def GetLogicalsFromText(text):
    return stmtspan.LogicalsForText(text)


def IsPythonSource(loc):
    return mime.GetMimeType(loc.fUrl) in mime.kAnalyzableMimeTypes


def GetAnalysisForLoc(loc):
    """The file's analysis object, made if need be; None for what is missing or no source."""
    return manager.GetAnalysisMgr().fCacheMgr.GetAnalysis(loc, True)
