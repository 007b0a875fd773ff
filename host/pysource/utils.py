"""Helpers of the analysis."""
from pysource import stmtspan


def GetLogicalsFromText(text):
    return stmtspan.LogicalsForText(text)
