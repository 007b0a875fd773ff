"""The SQLite file behind the analysis database: its tables, and how it is opened, shared and begun anew."""
import binascii
import contextlib
import glob
import itertools
import marshal
import os
import sqlite3
import time

import config
from pysource import sourcefiles

kInMemory = ":memory:"
kApplicationId = 0x56455841
kSqliteHeader = b"SQLite format 3\0"
kShortWait = 50  # milliseconds for another process's lock
kLongWait = 2000  # when it is opened: others may be making it, or still be closing it on a slow disk
kPageSize = 16384  # each page that is written costs three system calls

# `file`: a row is never deleted, since other rows name it by its id. Its `stamp` is above all others when it is written.
# To those who read it, it looks as it did at the time `since`. Beside files there are the names of modules that scans looked
# for and the imports that they followed, which `reading` refers to, and the project's folders: their stamp tells other
# processes that modules came or went.
# `record`: what the scan of one scope has stored about another, or about itself. Without data it is lost, and that scan must
# run again to bring it back.
# `reading`: derived scans of `reader` have read `file` when it had this time, whether or not they learned anything. Without a
# time it has changed since, and they must run again. The time of an import stands for the files it led to.
# `symbols`: what the text of a file defined when that was of `mtime` and the row of `file` had `stamp`.
kSchema = (
    "CREATE TABLE file(id INTEGER PRIMARY KEY, url BLOB UNIQUE, mtime, stamp, scans_done, eol, tokens, since, crc)",
    """CREATE TABLE record(file INTEGER, scope TEXT, scan TEXT, scanned_file INTEGER, scanned_scope TEXT, stamp, data,
                           depends, classes, imports, crc, PRIMARY KEY(file, scope, scan, scanned_file, scanned_scope))""",
    "CREATE TABLE reading(file INTEGER, reader INTEGER, time, PRIMARY KEY(file, reader)) WITHOUT ROWID",
    "CREATE TABLE symbols(file INTEGER PRIMARY KEY, mtime, stamp, data, crc)",
    "CREATE INDEX file_by_stamp ON file(stamp)",
    "CREATE INDEX lost ON record(scanned_file) WHERE data IS NULL",
    "CREATE INDEX taught ON record(scanned_file) WHERE scanned_file != file",
    "CREATE INDEX reading_by_reader ON reading(reader)",
    "CREATE INDEX owed ON reading(reader) WHERE time IS NULL",
)

kBusy = sqlite3.SQLITE_BUSY, sqlite3.SQLITE_LOCKED
# Faults that aren't the file's: it can't be written, at least not now. But what can't be read is damaged.
kUnwritable = (sqlite3.SQLITE_FULL, sqlite3.SQLITE_IOERR, sqlite3.SQLITE_READONLY, sqlite3.SQLITE_CANTOPEN, sqlite3.SQLITE_PERM,
               sqlite3.SQLITE_NOMEM)
kMisuse = sqlite3.ProgrammingError, sqlite3.InterfaceError  # a mistake of ours, as to use a connection that is closed
kUnreadable = sqlite3.SQLITE_IOERR_READ, sqlite3.SQLITE_IOERR_SHORT_READ, sqlite3.SQLITE_IOERR_CORRUPTFS


class CDamaged(sqlite3.DatabaseError):
    pass


def Checksum(values):
    return binascii.crc32(marshal.dumps(values, 2))  # later versions write equal values in more than one way


def Verified(row):
    """A row without its last column, which is the checksum of the others."""
    if Checksum(row[:-1]) != row[-1]:
        raise CDamaged("a row doesn't match its checksum")
    return row[:-1]


def IsBusy(error):
    return getattr(error, "sqlite_errorcode", 0) & 0xFF in kBusy


def IsDamage(error):
    code = getattr(error, "sqlite_errorcode", 0)
    return not isinstance(error, kMisuse) and (code in kUnreadable or code & 0xFF not in kBusy + kUnwritable)


def GetDefaultPath(py_config):
    """One for each installation and analysed Python. Without a home there is none."""
    name = Checksum((config.kPackagesDir, *py_config.fVersions, py_config.fPlatform))
    cache = config.GetUserCacheDir()
    return kInMemory if cache.startswith("~") else os.path.join(cache, "analysis", f"{name:08x}.db")


def GetFormat(py_config):
    """Records mean the same only to the build that made them, and for the same Python.

    It is known by its contents: machines that share a home have installed it at different times.
    """
    with open(os.path.join(config.kPackagesDir, "libvexa.so"), "rb") as library:
        build = [library.read(4096)]  # the linker's build ID is in there
    build += map(sourcefiles.ReadIfThere, sorted(glob.glob(os.path.join(glob.escape(config.kPackagesDir), "pysource/*.py"))))
    return Checksum((kSchema, build, *py_config.fVersions, py_config.fPlatform)) >> 1 or 1


class CFactFile:
    """Whatever is wrong with the file, there is a connection: in the end, to a database in memory."""

    def __init__(self, path, format_number):
        self.fPath = path
        self._fFormat = format_number
        self._fIdentity = None
        self.fConnection = self._TryToOpen() or self._BeginAnew()

    def Close(self):
        with contextlib.suppress(sqlite3.Error):
            self.fConnection.close()

    def Replace(self, in_memory):
        """Gives up all that is stored."""
        self.Close()
        self.fConnection = self._BeginAnew(in_memory)

    def _BeginAnew(self, in_memory=False):
        if self._fIdentity:
            with contextlib.suppress(OSError):
                if os.path.samestat(os.stat(self.fPath), self._fIdentity):  # or another was first
                    _KeepUnlessDatabase(self.fPath)
                    for suffix in ("-wal", "-shm", ""):
                        with contextlib.suppress(FileNotFoundError):
                            os.unlink(self.fPath + suffix)
            if not in_memory and (connection := self._TryToOpen()):
                return connection
        self.fPath = kInMemory
        return self._TryToOpen()

    def _TryToOpen(self):
        """None when that fails. If the file is to be deleted then, _fIdentity tells it from a newer one."""
        self._fIdentity = connection = None
        try:
            identity = None if self.fPath == kInMemory else _Touch(self.fPath)
            connection = sqlite3.connect(
                self.fPath, timeout=kLongWait / 1000, isolation_level=None, check_same_thread=False)  # the workspace has a lock
            self._fIdentity = identity
            if self._Prepare(connection):
                return connection
        except (OSError, ValueError, sqlite3.Error) as error:
            if not IsDamage(error):
                self._fIdentity = None
        if connection:
            connection.close()
        return None

    def _Prepare(self, connection):
        """Whether it is our database, in this format. An empty one is made so."""
        def Read(pragma):
            return connection.execute(f"PRAGMA {pragma}").fetchone()[0]

        if Read("schema_version") == 0:
            connection.execute(f"PRAGMA page_size = {kPageSize}")
            _EnterWalMode(connection)
            connection.execute("BEGIN IMMEDIATE")
            if Read("schema_version") == 0:
                for statement in (*kSchema, f"PRAGMA application_id = {kApplicationId}", f"PRAGMA user_version = {self._fFormat}"):
                    connection.execute(statement)
            connection.execute("COMMIT")
        connection.execute("PRAGMA synchronous = NORMAL")
        connection.execute("PRAGMA temp_store = MEMORY")
        connection.execute(f"PRAGMA busy_timeout = {kShortWait}")
        if Read("application_id") != kApplicationId:  # somebody else's data
            self._fIdentity = None
            return False
        return Read("user_version") == self._fFormat


def _KeepUnlessDatabase(path):
    """What doesn't even begin as a database may be another file that was named by mistake: it gets a second name."""
    with open(path, "rb") as file:
        if file.read(len(kSqliteHeader)) == kSqliteHeader:
            return
    for number in itertools.count(1):
        with contextlib.suppress(FileExistsError):
            return os.link(path, f"{path}.replaced{number}")


def _Touch(path):
    """Makes the file, for its owner alone, unless it is there; gives its status. Only root takes another user's."""
    os.makedirs(os.path.dirname(path), 0o700, exist_ok=True)
    with contextlib.suppress(FileExistsError):  # closing a file that SQLite has open would release its locks
        os.close(os.open(path, os.O_CREAT | os.O_EXCL | os.O_WRONLY, 0o600))
    status = os.stat(path)
    if not os.path.isfile(path) or os.geteuid() not in (0, status.st_uid):
        raise OSError(f"Not a file of this user's: {path!r}")
    return status


def _EnterWalMode(connection):
    """SQLite doesn't wait for this lock by itself."""
    give_up = time.monotonic() + kLongWait / 1000
    while True:
        try:
            return connection.execute("PRAGMA journal_mode = WAL").fetchone()
        except sqlite3.OperationalError as error:
            if not IsBusy(error) or time.monotonic() > give_up:
                raise
            time.sleep(0.005)
