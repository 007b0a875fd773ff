"""The files whose lines are held in memory, because they are edited, asked about or scanned scope by scope."""
import itertools

from pysource import blockcontentstash, namefacts, spancache, stmtspan, utils
from pysource.blockcontentstash import GetFullNameForScopeDef
from vexabase.destroyable import CDestroyable

kMaxFilesWithoutBuffer = 64


class CPySourceAnalysis(CDestroyable):
    """One file's lines and scopes. Each signal begins with this object.

    "modified": the text changed. "scope-logicals-modified" (names): the lines of these scopes did; "*" is all of them.
    "active-edit-lineno-changed" (row): the row being edited is another; -1: none, or a blank one, which leaves nothing
    unfinished. "etherealized": this object ends.
    """

    def __init__(self, lines):
        super().__init__(("modified", "scope-logicals-modified", "active-edit-lineno-changed", "etherealized"))
        self.fLocation = lines.fLocation
        self.fLogicalCache = lines
        self.fActiveEditLineno = -1
        self.fEthereal = False
        self._fScopes = blockcontentstash.CBlockContentStash(lines._fLogicalList)
        self._fChangeFinder = blockcontentstash.CChangeFinder(lines._fLogicalList)

    def _destroy_impl(self):
        self.fEthereal = True
        for part in (self._fChangeFinder, self._fScopes, self.fLogicalCache):
            part.destroy()

    def Etherealize(self, may_have_changed=True):
        self.fEthereal = True
        if may_have_changed:
            self.emit("scope-logicals-modified", self, {"*"})
        self.emit("etherealized", self)
        self.destroy()

    def IsBeingScanned(self):
        return self.fLogicalCache.num_catchers("modified") > 0

    def UpdateFromCache(self):
        return not self.fEthereal

    def SaveParseErrors(self, pairs):
        """This host has nowhere to show them."""

    # ---- scopes

    def _GetScopeDefForFullName(self, name):
        try:
            return self._fScopes.GetScopeDef(name)
        except KeyError:
            return None

    def GetLineAt(self, row):
        """The logical line that holds a row; None for a blank row between lines."""
        lines, index = self.fLogicalCache._fLogicalList, self.fLogicalCache._IndexForLineno(row)
        return lines[index] if index < len(lines) and lines[index].fFirstLine <= row else None

    def FindScopeContainingLine(self, row, indent=None):
        """A header lies in the scope around it. A blank row goes with the code above, as far as its indentation does."""
        if line := self.GetLineAt(row):
            return line.fScopeName
        above = self._FindCodeBefore(self.fLogicalCache._IndexForLineno(row))
        if above is None:
            return ""
        header = above if stmtspan.IsScopeStartLogical(above) else self._GetScopeDefForFullName(above.fScopeName)
        while header and indent is not None and indent <= header.fIndentLevel:
            header = self._GetScopeDefForFullName(header.fScopeName)
        return GetFullNameForScopeDef(header)

    def _FindCodeBefore(self, index):
        lines = self.fLogicalCache._fLogicalList
        return next((lines[i] for i in reversed(range(index)) if not stmtspan.IsWhitespaceLogical(lines[i])), None)

    # ---- edits

    def SetActiveEditLineno(self, row):
        if row != self.fActiveEditLineno:
            self.fActiveEditLineno = row
            self.emit("active-edit-lineno-changed", self, row)

    def IsBeingEditedAt(self, row):
        return self.fActiveEditLineno >= 0 and self.GetLineAt(row) is self.GetLineAt(self.fActiveEditLineno)

    def FindEditedScopes(self):
        """The name of the one that lacks the line being edited, if there is such a line."""
        return {self.FindScopeContainingLine(self.fActiveEditLineno)} if self.fActiveEditLineno >= 0 else set()

    def Follow(self, buffer):
        """Takes a buffer's text. Gives the names of the scopes that changed, and of the one whose line was edited before."""
        left = self.FindEditedScopes()
        text = buffer.fText if buffer.fText.isascii() else buffer.fText.encode(errors="replace").decode()
        delta = self.fLogicalCache.Replace(text.replace("\0", "\ufffd"))
        if delta is None:
            return set()
        changed = set().union(*self._fChangeFinder.FindChanges(delta.added, delta.removed))
        changed.update(self._FindNeighbours(delta), self._FindCommentOwners(delta))
        self._fScopes.Clear(changed)

        buffer.AnnounceText()
        self.fLogicalCache.emit("modified", self.fLogicalCache, delta)
        self.emit("modified", self)
        self.emit("scope-logicals-modified", self, changed)
        self.SetActiveEditLineno(delta.row if self.GetLineAt(delta.row) else -1)
        return changed | left

    def _FindNeighbours(self, delta):
        """The scopes whose records tell of lines that aren't theirs: of decorators, and of a def's signature comment."""
        lines, touched = self.fLogicalCache._fLogicalList, delta.added + delta.removed
        above = self._FindCodeBefore(delta.index)
        if any(map(_IsDecorator, [*touched, above] if above else touched)):
            behind = itertools.islice(lines, delta.index + len(delta.added), None)
            below = next((line for line in behind if not _IsDecorator(line) and not stmtspan.IsWhitespaceLogical(line)), None)
            if below and stmtspan.IsScopeStartLogical(below):
                yield from (below.fScopeName, GetFullNameForScopeDef(below))
        if above and above.fType == stmtspan.kFunctionDef and any(map(stmtspan.IsWhitespaceLogical, touched)):
            yield from (above.fScopeName, GetFullNameForScopeDef(above))

    def _FindCommentOwners(self, delta):
        """Records count the comments of a body among its lines. Where scopes end, any of them may gain or lose one."""
        if _GetOutline(delta.added) == _GetOutline(delta.removed):
            return
        around = self.fLogicalCache._fLogicalList[max(0, delta.index - 1):delta.index + len(delta.added) + 1]
        if not any(map(stmtspan.IsWhitespaceLogical, around + delta.removed)):
            return
        yield ""
        for line in filter(None, [self._FindCodeBefore(delta.index), *around, *delta.removed]):
            name = GetFullNameForScopeDef(line) if stmtspan.IsScopeStartLogical(line) else line.fScopeName
            while name:
                yield name
                name = namefacts.ParentScopeName(name)


def _GetOutline(lines):
    return [(line.fIndentLevel, stmtspan.IsWhitespaceLogical(line), stmtspan.IsScopeStartLogical(line)) for line in lines]


def _IsDecorator(line):
    return line.fToks[0] == "@"


class CSourceCacheMgr(CDestroyable):
    """Holds the buffers, and one analysis object for each file in memory."""

    def __init__(self):
        super().__init__()
        self.fBuffers = {}  # by location
        self._fAnalyses = {}  # by location, the one used last at the end

    def _destroy_impl(self):
        for table in (self.fBuffers, self._fAnalyses):
            while table:
                table.popitem()[1].destroy()

    def DoesCacheBufferExist(self, loc, exact_loc=True):
        return self.fBuffers.get(loc)

    def GetAnalysis(self, loc, create):
        """None for what is missing or no source."""
        analysis = self._fAnalyses.pop(loc, None)
        if analysis is None:
            return self._Read(loc) if create and utils.IsPythonSource(loc) else None
        self._fAnalyses[loc] = analysis
        return analysis

    def GetAnalysisForEditing(self, loc):
        """Also of a file that doesn't exist yet."""
        return self.GetAnalysis(loc, False) or self._Read(loc, missing_ok=True)

    def _Read(self, loc, missing_ok=False):
        lines = spancache.CStmtSpanCache(self, loc)
        if not lines.Update():
            if not missing_ok:
                lines.destroy()
                return None
            lines.SetText("")
        analysis = self._fAnalyses[loc] = CPySourceAnalysis(lines)
        return analysis

    def DropAnalysis(self, loc, may_have_changed=True):
        if analysis := self._fAnalyses.pop(loc, None):
            analysis.Etherealize(may_have_changed)

    def Trim(self, body_stash):
        """Not to be called from within the analysis, which may be at work on any of them."""
        surplus = len(self._fAnalyses) - len(self.fBuffers) - kMaxFilesWithoutBuffer
        if surplus > 0:
            idle = [loc for loc, analysis in self._fAnalyses.items() if loc not in self.fBuffers and not analysis.IsBeingScanned()]
            for loc in idle[:surplus]:
                # Only the scanners' bodies are made of these lines. All that was inferred from the file still holds.
                body_stash.ForgetFile(loc)
                self._fAnalyses.pop(loc).Etherealize(may_have_changed=False)

    def _ClearEOLBlindCacheAndScans(self):
        """No checksums were kept."""
