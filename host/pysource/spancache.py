"""The logical lines of a file that may be edited: after an edit only the lines that differ are read again."""
import collections
import functools
import itertools
import operator

from pysource import filespancache, stmtspan

kModifiedInMemory = -1.0

# Logical lines. The added ones begin at `index` of the list. `row` is the new row when a single one has taken the place of old
# ones, as it does at each key; else -1.
CDelta = collections.namedtuple("CDelta", "added removed index row")


class CStmtSpanCache(filespancache.CFileStmtSpanCache):
    def __init__(self, cache_mgr, loc, idle_priority=None):
        super().__init__(loc)

    @functools.cached_property
    def fRows(self):
        return self.fText.split("\n")

    @functools.cached_property
    def _fCutLines(self):
        """Those that ended only because of what followed."""
        return [line for line in self._fLogicalList if line.fIncomplete]

    def Replace(self, text):
        """Makes the lines those of a buffer's text, and gives the CDelta. The new lines have no scope names yet."""
        old_text, old_rows = self.fText, self.fRows
        self.fText, self.fReadError, self.fMatchedDiskMTime = text, None, kModifiedInMemory
        if text == old_text:
            return None
        head, changed, tail = _FindChangedRows(old_text, text)
        self.fRows = rows = old_rows[:head] + changed + old_rows[len(old_rows) - tail:]
        end, shift = len(rows) - tail, len(rows) - len(old_rows)

        lines, first = self._fLogicalList, self._IndexForLineno(head)
        if first > 0 and lines[first - 1].fIncomplete:  # it ended only because of what followed
            first -= 1
        first = _IncludeDoubtfulSignature(lines, first)
        start = min(head, lines[first].fFirstLine) if first < len(lines) else head
        for line in self._fCutLines:  # an f-string in which a field is typed reaches to its quotes, however far below
            if line.fFirstLine < start and self._Read(line.fFirstLine, 1)[0].fLineCount != line.fLineCount:
                first, start = self._IndexForLineno(line.fFirstLine), line.fFirstLine
        added, behind, stop = self._Reread(first, start, end, shift)

        removed = lines[first:behind]
        if shift:
            _Shift(lines[behind:], shift)
        for line in removed:  # the change finder looks for what stands in their place now
            line.SetLineRange(stop, line.fLineCount)
        lines[first:behind] = added
        gone = set(removed)
        self._fCutLines = [line for line in self._fCutLines + added if line.fIncomplete and line not in gone]
        return CDelta(added, removed, first, head if end == head + 1 and shift <= 0 else -1)

    def _Reread(self, index, row, end, shift):
        """Reads from a row to the end given, and on until old and new lines have a border in common.

        Gives the new lines, the index of the first old line that stays, and the row where reading stopped.
        """
        lines, added, took_comment = self._fLogicalList, [], False
        while True:
            if row < end:
                added += self._Read(row, end - row)
                row = max(end, _EndOf(added[-1])) if added else end
            while index < len(lines) and lines[index].fFirstLine + shift < row:
                end = _EndOf(lines[index]) + shift
                index += 1
            if end <= row:
                # Whether a comment holds the signature of a def depends on the line before it.
                if took_comment or index == len(lines) or not stmtspan.IsWhitespaceLogical(lines[index]):
                    return added, index, row
                end, took_comment = _EndOf(lines[index]) + shift, True

    def _Read(self, row, count):
        rows = (f"{text}\n".encode() for text in itertools.islice(self.fRows, row, None))
        return stmtspan.CreateStmtSpanParser().GetStmtSpanList(functools.partial(next, rows, b""), row, count)


def _IncludeDoubtfulSignature(lines, index):
    """A comment that stands unindented below a def is its first line, and so its signature, only if a body follows."""
    above = next((i for i in reversed(range(index)) if not stmtspan.IsWhitespaceLogical(lines[i])), index)
    if above + 1 < index and lines[above].fType == stmtspan.kFunctionDef and lines[above + 1].fIndentLevel <= lines[above].fIndentLevel:
        return above + 1
    return index


def _FindChangedRows(old, new):
    """The rows of a new text that differ, between the numbers of those before and behind them that don't.

    At each key a whole file is compared. To split or copy it first takes several times as long.
    """
    most = min(len(old), len(new))
    begin = new.rfind("\n", 0, _CountSame(most, lambda a, b: old.startswith(new[a:b], a))) + 1
    behind = _CountSame(most - begin, lambda a, b: old.endswith(new[len(new) - b:len(new) - a], 0, len(old) - a))
    end = new.find("\n", len(new) - behind)
    head, tail = new.count("\n", 0, begin), new.count("\n", end) if end >= 0 else 0
    end = end if end >= 0 else len(new)

    old_rows, rows = old[begin:end + len(old) - len(new)].split("\n"), new[begin:end].split("\n")
    first = _CountEqual(old_rows, rows)
    last = _CountEqual(old_rows[first:][::-1], rows[first:][::-1])
    return head + first, rows[first:len(rows) - last], tail + last


def _CountEqual(a, b):
    """How many items at their beginning two lists have in common."""
    return next(itertools.compress(itertools.count(), map(operator.ne, a, b)), min(len(a), len(b)))


def _CountSame(most, are_same):
    """How far two texts agree, when are_same(a, b) compares the characters from a to b."""
    same, step = 0, 4096
    while step:
        if same + step <= most and are_same(same, same + step):
            same += step
        else:
            step //= 2
    return same


def _EndOf(line):
    return line.fFirstLine + line.fLineCount


def _Shift(lines, rows):
    for line in lines:
        line.SetLineRange(line.fFirstLine + rows, line.fLineCount)
        if line._fEmbeddedExpInfo is not None:
            for inner in line.GetExpLogicals():
                inner.SetLineRange(inner.fFirstLine + rows, inner.fLineCount)
