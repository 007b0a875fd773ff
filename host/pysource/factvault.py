"""The analysis database: the records of one version of each file, shared by any number of processes.

A file's records are encoded by its table of tokens, and two processes make different tables. So each process has a view
of a file: the state in which it first read it. Only its own writes move the view. When another process has written the
file, saving is declined until the analysis has been told, which ends the view.

No operation raises because of the file. A damaged one is replaced, which costs scanning and nothing else.
"""
import collections
import contextlib
import functools
import json
import os
import sqlite3
import time

from pysource import factfile, namefacts, readings
from pysource.factfile import Checksum, Verified
from vexabase import location
from vexabase.destroyable import CDestroyable

kNoProjectLocation = location.CreateFromUrl("vexa:no-project")
kLastSpecialTime = 1.0
kMaxLosses = 2  # after that the fault isn't the file's
kPauseWhenBusy = 0.1  # seconds in which no further write waits for the lock
kPauseWhenFull = 10.0  # or finds that there still is no room
kCompanyLasts = 30.0  # seconds for which another process that wrote is expected to write again
kNeedLasts = 3600.0  # and for which the next commit might fail as one did that found no room, with all that shares it

# A row of the table `file`. Each write gives it a stamp above all others. Without an id there is no row yet. For a file that
# isn't there, as far as we know, scans_done is None.
CFileRow = collections.namedtuple("CFileRow", "id url mtime stamp scans_done eol tokens since", defaults=(None,))

kFileColumns = "id, url, mtime, stamp, scans_done, eol, tokens, since, crc"
kRecordColumns = "file, scope, scan, scanned_file, scanned_scope, data, depends, classes, imports, crc"
kInView = "file = ? AND stamp <= ? AND data IS NOT NULL"
kByKey = "file = ? AND scope = ? AND scan = ? AND scanned_file = ? AND scanned_scope = ?"
kLose = "UPDATE record SET data = NULL, depends = NULL, classes = NULL, imports = NULL, crc = NULL"
# A row that stays the same keeps its stamp, and with it its place in the views of others.
kSaveRecord = f"""INSERT INTO record({kRecordColumns}, stamp) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET (data, depends, classes, imports, crc, stamp) =
        (excluded.data, excluded.depends, excluded.classes, excluded.imports, excluded.crc, excluded.stamp)
    WHERE data IS NOT excluded.data OR depends IS NOT excluded.depends"""

_gLeftOpen = []  # what a forked child must not close, so it is never let go of


def _DbgGetAllScopeNames(loc, mtime):
    """Would list the scopes by reading the file anew, to compare with what is stored; None skips that check."""
    return None


def _NeverFailing(nothing):
    """A decorator for what uses the database: when that is locked or damaged, the result is nothing()."""
    def Decorate(operation):
        @functools.wraps(operation)
        def Guarded(self, *args, **keywords):
            try:
                return operation(self, *args, **keywords)
            except sqlite3.Error as error:
                self._Recover(error)
                return nothing()
        return Guarded
    return Decorate


class CFactVault(CDestroyable):
    """"external-db-contents-changed" (database, locations): what was read of these files no longer holds."""

    fProjectLoc = None

    def __init__(self, path, mgr):
        from pysource import blockreader  # it imports this module in turn
        super().__init__(("external-db-contents-changed",))
        if path is None:
            path = factfile.GetDefaultPath(mgr.fPyConfig)
        self.fPath = path if path == factfile.kInMemory else os.path.abspath(path)
        self.fDeclined = False  # a write was; whoever repeats it resets this
        self.fLosses = 0  # of all that was stored, or of the writes that shared a commit
        self.fMissesModules = False  # others have noticed that some came or went, and we have yet to look
        self._fMgr = mgr
        self._fFile = None
        self._fViews = {}  # location -> CFileRow
        self._fOutdated = set()  # the locations whose views another has left behind
        self._fDeletions = []  # keys; they wait for the lock
        self.fReadings = readings.CReadings(self, mgr)
        blockreader.SetReadingsListener(self.fReadings.NoteRead)
        self._fIds, self._fLocs = {}, {}
        self._fDataVersion = self._fLastStamp = None  # when we last looked for others' writes
        self.fNextTry = self._fSharingFrom = 0.0
        self._fCommitWaits = self._fUncommitted = False

    def _destroy_impl(self):
        from pysource import blockreader
        blockreader.SetReadingsListener(None)
        if self._fFile:
            with contextlib.suppress(sqlite3.Error):
                self._fFile.fConnection.commit()  # the end may come within CommittingTogether
            self._fFile.Close()
        self._fMgr = self._fViews = self._fIds = self._fLocs = None

    def LeaveUnfinished(self):
        """In a forked child: a write that was under way is its parent's to end. Otherwise the connection is to be closed, as
        SQLite would count its locks, which the parent alone has, for the next one to this file."""
        if self._fFile and self._fFile.fConnection.in_transaction:
            _gLeftOpen.append(self._fFile)
            self._fFile = None

    def Execute(self, statement, *values):
        if self._fFile is None:
            self._fFile = factfile.CFactFile(self.fPath, factfile.GetFormat(self._fMgr.fPyConfig))
            self._fLastStamp = self._GetLastStamp()
        return self._fFile.fConnection.execute(statement, values)

    def ExecuteMany(self, statement, rows):
        """Within a transaction."""
        self._fFile.fConnection.executemany(statement, rows)

    def _GetLastStamp(self):
        stamp = self.Execute("SELECT max(stamp) FROM file").fetchone()[0] or 0
        if not isinstance(stamp, int):
            raise factfile.CDamaged("a stamp is no number")
        return stamp

    def _Recover(self, error):
        self.fDeclined = True
        if isinstance(error, _CStillBusy):
            return
        if factfile.IsBusy(error):
            self.fNextTry = time.monotonic() + kPauseWhenBusy
            return
        if factfile.IsDamage(error):  # rows can vanish without any error, so the first sign condemns all of it
            self._fFile.Replace(in_memory=self.fLosses >= kMaxLosses)
        elif isinstance(error, factfile.kMisuse):  # the file is opened again, as it is
            self._fFile.Close()
            self._fFile = None
        else:
            self.fNextTry = time.monotonic() + kPauseWhenFull
            self._fSharingFrom = time.monotonic() + kNeedLasts
            if not self._fUncommitted or self._fFile.fConnection.in_transaction:
                return
        self.fLosses += 1
        self._fUncommitted = False  # from here on it is as after a kill: what is stored counts, and the rest is scanned
        self._ForgetIds()
        self._ForgetWhatWaits()
        self._fDataVersion, self._fLastStamp = None, 0
        self._fOutdated.update(self._fViews)
        self._fViews = {loc: view._replace(id=None, stamp=-1) for loc, view in self._fViews.items()}

    # ---- files and their ids

    def _ReadFileRow(self, loc):
        url = _UrlOf(loc)
        row = self.Execute(f"SELECT {kFileColumns} FROM file WHERE url = ?", url).fetchone()
        return CFileRow(*Verified(row)) if row else CFileRow(None, url, None, 0, None, None, None)

    def _WriteFileRow(self, row):
        if row.id is None:
            row = row._replace(id=self.Execute("INSERT INTO file(url) VALUES (?)", row.url).lastrowid)
        self.Execute("UPDATE file SET (mtime, stamp, scans_done, eol, tokens, since, crc) = (?, ?, ?, ?, ?, ?, ?) WHERE id = ?",
                     *row[2:], Checksum(tuple(row)), row.id)
        return row

    def _GetView(self, loc):
        view = self._fViews.get(loc)
        if view is None:
            self._fViews[loc] = CFileRow(None, None, None, -1, "", None, None)  # stays if reading fails: to be announced
            self._fOutdated.add(loc)
            view = self._fViews[loc] = self._ReadFileRow(loc)
            self._fOutdated.discard(loc)
        return view

    def _GetViewAt(self, loc, mtime):
        """None unless records are stored for that time."""
        view = self._GetView(loc)
        return view if view.id is not None and view.mtime == mtime else None

    def GetId(self, loc):
        """Within a transaction."""
        if loc not in self._fIds:
            row = self._ReadFileRow(loc)
            self._fIds[loc] = row.id or self._WriteFileRow(row).id
        return self._fIds[loc]

    def Stamp(self, loc, stamp):
        """Within a transaction."""
        self._WriteFileRow(self._ReadFileRow(loc)._replace(stamp=stamp))

    def GetLoc(self, file_id):
        if file_id not in self._fLocs:
            row = self.Execute(f"SELECT {kFileColumns} FROM file WHERE id = ?", file_id).fetchone()
            if row is None:
                raise factfile.CDamaged("a record names a file that isn't there")
            self._fLocs[file_id] = _LocationOf(Verified(row)[1])
        return self._fLocs[file_id]

    def _ForgetIds(self):
        self._fIds.clear()
        self._fLocs.clear()
        if self._fMgr.fInfoCache:
            self._fMgr.fInfoCache.fInfoSerializer.ClearDependsCache()

    # ---- reading

    @_NeverFailing(lambda: ((), ()))
    def ReadScopeNames(self, loc, scan_name, mtime):
        view = self._GetViewAt(loc, mtime)
        if view is None:
            return (), ()
        if view.since and view.since < mtime and (per_file := self._fMgr.fInfoCache._GetPerFile(loc, False)):
            per_file.NoteSame(view.since, mtime)
        rows = self.Execute(f"SELECT scope FROM record WHERE {kInView} AND scan = ?", view.id, view.stamp, scan_name)
        return [name for name, in rows], ()

    @_NeverFailing(dict)
    def GetScansDone(self, mtimes):
        primary, done = self._fMgr.fPrimaryScanName, {}
        for loc, mtime in mtimes.items():
            view = self._GetViewAt(loc, mtime) if mtime > kLastSpecialTime else None
            if view and (primary not in view.scans_done or self.Execute(
                    f"SELECT 1 FROM record WHERE {kInView} AND scope = '' AND scan = ?", view.id, view.stamp, primary).fetchone()):
                done[loc] = (view.scans_done, view.eol)
        return done

    @_NeverFailing(lambda: None)
    def ReadFileTokenData(self, loc, mtime):
        view = self._GetView(loc)
        return view.tokens if view.mtime == mtime else None

    @_NeverFailing(list)
    def ReadScopeDataRecords(self, loc, scan_names, scope_names, mtime):
        view = self._GetViewAt(loc, mtime)
        if view is None:
            return []
        wanted = set(scope_names)
        if "*" in wanted or len(wanted) > 10:  # one statement in place of many
            rows = [row for row in self._ReadRecords(view) if "*" in wanted or row[1] in wanted]
        else:
            rows = [row for name in scope_names for row in self._ReadRecords(view, "AND scope = ?", name)]
        depends_read = {}  # what their bytes say: many records of a file rest on the same hundreds of files
        return [self._MakeRecordTuple(loc, row, depends_read) for row in rows if row[2] in scan_names]

    def _ReadRecords(self, view, condition="", *values):
        return [Verified(row) for row in self.Execute(
            f"SELECT {kRecordColumns} FROM record WHERE {kInView} {condition} ORDER BY scope, scan, rowid",
            view.id, view.stamp, *values)]

    def _MakeRecordTuple(self, loc, row, depends_read):
        file_id, scope, scan, scanned_id, scanned_scope, data, depends, classes, imports = row
        if depends not in depends_read:
            depends_read[depends] = self._fMgr.fInfoCache.fInfoSerializer.DeserializeDepends(
                loc, file_id, depends, self.GetLoc, self._fLocs)
        scopes_seen, dep_mtimes, resolved_imports = depends_read[depends]
        scanned_loc = loc if scanned_id == file_id else self.GetLoc(scanned_id)
        return (loc, scope, scan, scanned_loc, scanned_scope, (scopes_seen, dep_mtimes), classes, imports, data, -1,
                resolved_imports)

    @_NeverFailing(list)
    def GetAllImports(self, locations, scan_name):
        found = [(loc, self._ReadColumn(loc, scan_name, "imports")) for loc in locations]
        return [(loc, b";".join(parts)) for loc, parts in found if parts]

    @_NeverFailing(list)
    def GetAllClasses(self, locations, scan_name):
        return [(loc, record) for loc in locations for records in self._ReadColumn(loc, scan_name, "classes")
                for record in namefacts.NonNestedSplit(records, b";")]

    def _ReadColumn(self, loc, scan_name, column):
        """Its values that aren't empty, if they are those of the file as it is now."""
        view = self._GetViewAt(loc, self._fMgr.fSavableMgr.GetLastModTime(loc))
        rows = self._ReadRecords(view, f"AND scan = ? AND length({column}) > 0", scan_name) if view else ()
        place = kRecordColumns.split(", ").index(column)
        return [row[place] for row in rows]

    @_NeverFailing(dict)
    def ReadSymbols(self, locations):
        """For files that are as they were: what SaveSymbols was given; and the scopes about which there are newer records, or
        None if nothing was written since."""
        found, views = {}, {}
        for loc in locations:
            if view := self._GetViewAt(loc, self._fMgr.fSavableMgr.GetLastModTime(loc)):
                views[view.id] = loc, view
        rows = self.Execute("SELECT * FROM symbols WHERE file IN (SELECT value FROM json_each(?))", json.dumps(list(views)))
        for file_id, mtime, stamp, text in map(Verified, rows.fetchall()):
            loc, view = views[file_id]
            if mtime == view.mtime:
                newer = None if stamp == view.stamp else [scope for scope, in self.Execute(
                    "SELECT DISTINCT scope FROM record WHERE file = ? AND stamp > ? AND data IS NOT NULL", file_id, stamp)]
                found[loc] = text, newer
        return found

    @_NeverFailing(list)
    def FindTaught(self, loc):
        """The scopes of other files about which scans of this one have stored something."""
        rows = self.Execute(
            "SELECT DISTINCT file, scope FROM record INDEXED BY taught WHERE scanned_file != file"
            " AND scanned_file = (SELECT id FROM file WHERE url = ?)", _UrlOf(loc))
        return [namefacts.NormalizedScope(self.GetLoc(file_id), scope) for file_id, scope in rows.fetchall()]

    @_NeverFailing(list)
    def FindGone(self):
        """The own files that were scanned and are no longer there."""
        urls = [url for folder in self.fReadings.fOwnFolders for url, in self.Execute(
            "SELECT url FROM file WHERE url BETWEEN ? AND ? AND scans_done IS NOT NULL", *readings.GetRangeBelow(folder.fUrl))]
        return [loc for loc in map(_LocationOf, urls) if not loc.DoesResourceExist()]

    @_NeverFailing(list)
    def FindMisled(self):
        return self.fReadings.FindMisled()

    @_NeverFailing(lambda: ({}, []))
    def GetOwed(self):
        """Why derived scans must run again: the lost records, with the scopes to be scanned; and what fReadings owes.

        The key of a lost record ends with its stamp: one that is stored and lost once more is owed anew.
        """
        lost = self.Execute(
            "SELECT file, scope, scan, scanned_file, scanned_scope, stamp FROM record INDEXED BY lost WHERE data IS NULL")
        return {key: namefacts.NormalizedScope(self.GetLoc(key[3]), key[4]) for key in lost.fetchall()}, self.fReadings.GetOwed()

    def IsShared(self):
        """Whether what we write still reaches those who opened the same file, if only once a lock is free."""
        can_write = self.fNextTry <= time.monotonic() + kPauseWhenBusy
        return can_write and not self.fLosses and self._fFile.fPath != factfile.kInMemory

    def GetVersion(self):
        """Another value behind each write, ours or another's."""
        return self._fDataVersion, self._fFile and self._fFile.fConnection.total_changes

    # ---- writing

    @contextlib.contextmanager
    def CommittingTogether(self):
        """A commit costs as much as a small file's scan. But the lock is held till then, so not in company."""
        self._fCommitWaits = time.monotonic() >= self._fSharingFrom
        try:
            yield
        finally:
            if not self.destroyed():
                self._fCommitWaits = False
                self._CommitWhatWaits()

    @_NeverFailing(lambda: None)
    def _CommitWhatWaits(self):
        if self._fFile:
            self._fFile.fConnection.commit()
            self._fUncommitted = False

    @contextlib.contextmanager
    def _Transaction(self):
        """All of a write or nothing. Gives its stamp, and a dict for the views as they will be after it."""
        if time.monotonic() < self.fNextTry:
            raise _CStillBusy
        if not (self._fFile and self._fFile.fConnection.in_transaction):
            self.Execute("BEGIN IMMEDIATE")
        connection = self._fFile.fConnection
        try:
            connection.execute("SAVEPOINT write")
            stamp, views = self._GetLastStamp() + 1, {}
            self._CarryOutDeletions(stamp, views)
            self.fReadings.WriteWhatWaits(stamp)
            yield stamp, views
            connection.execute("RELEASE write")
        except BaseException:
            self._ForgetIds()
            if connection.in_transaction:  # some errors end it
                connection.execute("ROLLBACK TO write")
            raise
        finally:
            if not self._fCommitWaits:
                connection.commit()
        self._fUncommitted = self._fCommitWaits
        self._ForgetWhatWaits(stamp)
        self._fViews.update(views)

    def _ForgetWhatWaits(self, stamp=None):
        self._fDeletions.clear()
        self.fReadings.ForgetWhatWaits(stamp)

    @_NeverFailing(lambda: None)
    def Flush(self):
        """Writes what waits."""
        if self._fDeletions or self.fReadings.IsWaiting():
            with self._Transaction():
                pass

    def _ReadRowInView(self, loc, views):
        """The file's row; None when another process has written it since our view."""
        view, row = views.get(loc) or self._GetView(loc), self._ReadFileRow(loc)
        if row.stamp == view.stamp:
            return row
        self._fOutdated.add(loc)
        self.fDeclined = True
        return None

    @_NeverFailing(bool)
    def SaveDataForFile(self, loc, records, scans_done, mtime, token_parts, eol_checksum=None):
        if mtime <= kLastSpecialTime or mtime != loc.GetLastModificationTime() or not self._fMgr.fAnalysisFactory.IsListed(loc):
            return False  # until we have noticed that it has changed or come
        tokens = token_parts[0][1] if token_parts else None
        with self._Transaction() as (stamp, views):
            row = self._ReadRowInView(loc, views)
            if row is None:
                return False
            per_file = self._fMgr.fInfoCache._GetPerFile(loc, False)
            since = per_file.same_since if per_file and per_file.LooksTheSame() else mtime
            if not since <= (row.mtime or 0) <= mtime or (tokens and not _ListedTokens(tokens).startswith(_ListedTokens(row.tokens))):
                row, since = self._DropVersion(loc, row, mtime), mtime
            row = views[loc] = self._WriteFileRow(row._replace(
                mtime=mtime, stamp=stamp, scans_done=scans_done or "", eol=eol_checksum, tokens=tokens or row.tokens, since=since))
            self._fIds[loc] = row.id
            self.ExecuteMany(kSaveRecord, [self._MakeRecordRow(row.id, stamp, *record) for record in records])
        return True

    def _MakeRecordRow(self, file_id, stamp, loc, scope, scan, scanned_loc, scanned_scope, seen, classes, imports, data, _,
                       resolved_imports):
        depends = b""
        if seen[0] is not None or resolved_imports:
            depends = self._fMgr.fInfoCache.fInfoSerializer.SerializeDepends(
                loc, file_id, *seen, resolved_imports, self.GetId, self._fIds)
        scanned_id = file_id if scanned_loc is loc else self.GetId(scanned_loc)
        values = (file_id, scope, scan, scanned_id, scanned_scope, data, depends, classes, imports)
        return (*values, Checksum(values), stamp)

    @_NeverFailing(lambda: None)
    def SaveSymbols(self, found):
        """A dict from locations to texts, made of the records as they are in our view."""
        rows = [(view.id, view.mtime, view.stamp, data) for loc, data in found.items() if (view := self._GetView(loc)).id]
        with self._Transaction():
            self.ExecuteMany("REPLACE INTO symbols VALUES (?, ?, ?, ?, ?)", [(*row, Checksum(row)) for row in rows])

    @_NeverFailing(bool)
    def ClearInfoForFiles(self, locations):
        with self._Transaction() as (stamp, views):
            rows = {loc: self._ReadRowInView(loc, views) for loc in locations}
            if None in rows.values():
                return False
            for loc, row in rows.items():
                row = self._DropVersion(loc, row, loc.GetLastModificationTime())
                if not loc.DoesResourceExist():
                    self.Execute("DELETE FROM record WHERE file = ?", row.id)
                    # What it had taught and is lost, no scan will bring back.
                    self.Execute("DELETE FROM record WHERE scanned_file = ? AND data IS NULL", row.id)
                    self.fReadings.ForgetReader(row.id)
                    row = row._replace(scans_done=None)
                views[loc] = self._WriteFileRow(row._replace(stamp=stamp))
        return True

    def _DropVersion(self, loc, row, present):
        """What other files taught it is lost: they count as scanned, and some of them know it only from still others.

        And who has read another version than the present one has to read that.
        """
        self.Execute("DELETE FROM record WHERE file = ? AND scanned_file = file AND data IS NOT NULL", row.id)
        self.Execute(f"{kLose} WHERE file = ? AND data IS NOT NULL", row.id)
        self.fReadings.NoteNewVersion(loc, None if row.mtime == present else present, is_new=row.scans_done is None)
        return row._replace(mtime=None, scans_done=row.scans_done and "", eol=None, tokens=None)

    def DeleteRecords(self, keys):
        self._fDeletions += keys
        self.Flush()

    def _CarryOutDeletions(self, stamp, views):
        by_file = collections.defaultdict(list)
        for loc, *key in self._fDeletions:
            by_file[loc].append(key)
        for loc, keys in by_file.items():
            view, row = self._GetView(loc), self._ReadFileRow(loc)
            deleted = [scan for scope, scan, scanned_loc, scanned_scope in keys if row.id and self._DeleteRecord(
                (row.id, scope, scan, self.GetId(scanned_loc), scanned_scope), view.stamp)]
            if deleted:
                # Without one of its primary records the file isn't scanned.
                scans_done = "" if self._fMgr.fPrimaryScanName in deleted else row.scans_done
                written = self._WriteFileRow(row._replace(stamp=stamp, scans_done=scans_done))
                if row.stamp == view.stamp:
                    views[loc] = written
                else:
                    self._fOutdated.add(loc)

    def _DeleteRecord(self, key, last_stamp):
        change = "DELETE FROM record" if key[2] == self._fMgr.fPrimaryScanName else kLose
        return self.Execute(f"{change} WHERE {kByKey} AND stamp <= ? AND data IS NOT NULL", *key, last_stamp).rowcount

    @_NeverFailing(lambda: None)
    def ForgetLostRecords(self, keys):
        """Their scans have run again, and no longer learn that."""
        with self._Transaction():
            self.ExecuteMany(f"DELETE FROM record WHERE {kByKey} AND stamp = ? AND data IS NULL", keys)

    def NoteEdited(self, loc):
        self.fReadings.NoteChanged(loc, is_new=self._IsNew(loc))
        self.Flush()

    @_NeverFailing(bool)
    def _IsNew(self, loc):
        return self._GetView(loc).scans_done is None

    def NoteModules(self, locations):
        """Modules that came or went."""
        self.fReadings.NoteModules(locations)
        self.ClearInfoForFiles([loc for loc in locations if not loc.DoesResourceExist()])

    def DeleteProjectDataForFiles(self, locations, project_locs):
        """No record belongs to a project."""

    # ---- other processes

    def NoticeOthers(self):
        """Announces the files that others have written; true if there were any. Not to be called from the analysis."""
        self._FindOutdatedViews()
        outdated, self._fOutdated = self._fOutdated, set()
        for loc in outdated:
            self._fViews.pop(loc, None)
        if outdated:
            self._fDeletions = [key for key in self._fDeletions if key[0] not in outdated]
            self.emit("external-db-contents-changed", self, outdated)
        return bool(outdated)

    @_NeverFailing(lambda: None)
    def _FindOutdatedViews(self):
        version = self.Execute("PRAGMA data_version").fetchone()[0]
        if version == self._fDataVersion or self._fFile.fPath == factfile.kInMemory:
            return
        if self._fDataVersion is not None:
            self._fSharingFrom = max(self._fSharingFrom, time.monotonic() + kCompanyLasts)
        for row in self.Execute(f"SELECT {kFileColumns} FROM file WHERE stamp > ?", self._fLastStamp or 0).fetchall():
            row = CFileRow(*Verified(row))
            loc = _LocationOf(row.url)
            if loc in self._fViews and self._fViews[loc].stamp != row.stamp:
                self._fOutdated.add(loc)
            self.fMissesModules |= self.fReadings.TellsOfModules(loc, row)
            self._fLastStamp = max(self._fLastStamp or 0, row.stamp)
        self._fDataVersion = version


class _CStillBusy(sqlite3.OperationalError):
    """The lock was taken a moment ago, so it isn't waited for again."""


def _UrlOf(loc):
    return loc.fUrl.encode(errors="surrogatepass")


def _LocationOf(url):
    try:
        return location.CreateFromUrl(url.decode(errors="surrogatepass"))
    except UnicodeDecodeError as error:
        raise factfile.CDamaged("a URL can't be read") from error


def _ListedTokens(table):
    """A table of tokens without their number, which ends at its first byte of 0x80 or more."""
    return table[next(i for i, byte in enumerate(table) if byte >= 0x80) + 1:] if table else b""
