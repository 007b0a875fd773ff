"""Which files the derived scans of others have read: those run again when one of them changes.

The cache knows what its facts rest on. But a scan may have learned nothing, or the cache may have forgotten what. And who
has looked for a module in vain is to learn when it comes: a name stands for all modules of that name.
"""
import binascii
import collections

from vexabase import location

kForgive = "UPDATE reading SET owed = FALSE WHERE file = ? AND reader = ?"

COwed = collections.namedtuple("COwed", "loc scanned_loc scanned_scope forgiving key")


class CReadings:
    """The database's table `reading`. What is noted waits for its next write."""

    def __init__(self, vault, mgr):
        self._fVault, self._fMgr = vault, mgr
        self._fRead = {}  # (reader, whether all of it was scanned) -> {location: whether it is still as it was read}
        self._fChanged = []  # the URLs of what readers will find changed
        self._fScannedHere = set()  # readers
        project = binascii.crc32(mgr.fPyConfig.fProjectDir.encode(errors="surrogatepass"))
        self._fModuleUrl = f"vexa:module/{project:08x}/"  # others in the same database have modules of these names too

    def NoteRead(self, reader, times, imports, whole_file):
        """Derived scans of this file have read others, when they were of these times, and followed imports of these names."""
        buffers, cache = self._fMgr.fCacheMgr.fBuffers, self._fMgr.fInfoCache
        read = {loc: loc is reader or (time >= 0 and time == cache.GetDiskModTimeUsed(loc) and reader not in buffers)
                for loc, time in times.items()}
        for name in filter(None, {part for import_name in imports for part in import_name.split(".")}):
            read[location.CreateFromUrl(self._fModuleUrl + location.Escape(name))] = True
        self._fRead[reader, whole_file] = read | self._fRead.get((reader, whole_file), {})

    def NoteChanged(self, loc):
        self._fChanged.append(loc.fUrl)

    def NoteModule(self, loc):
        """One that came or went."""
        self._fChanged += self._GetTraces(loc)

    def _GetTraces(self, loc):
        """What a scan has read that looked for this module, whether it was there or not: itself, its package, and its name."""
        folder, _, name = loc.fUrl.removesuffix("/__init__.py").rpartition("/")
        return [loc.fUrl, folder + "/__init__.py", self._fModuleUrl + name.partition(".")[0]]

    def IsWaiting(self):
        return bool(self._fRead or self._fChanged)

    def ForgetWhatWaits(self):
        self._fRead.clear()
        self._fChanged.clear()

    # ---- within a transaction

    def WriteWhatWaits(self):
        for (reader, whole_file), read in self._fRead.items():
            owed = {self._fVault.GetId(loc): not holds for loc, holds in read.items()}
            self._WriteRead(self._fVault.GetId(reader), owed, whole_file)
            if whole_file:
                self._fScannedHere.add(reader)
        for url in self._fChanged:
            self._OweReaders(url)

    def _WriteRead(self, reader, owed, whole_file):
        before = dict(self._fVault.Execute("SELECT file, owed FROM reading WHERE reader = ?", reader))
        if whole_file:  # what was owed is done, and what isn't read any more needn't be known
            self._fVault.ExecuteMany("DELETE FROM reading WHERE file = ? AND reader = ?",
                                     [(file, reader) for file in before.keys() - owed.keys()])
        else:
            owed = {file: now or before.get(file, False) for file, now in owed.items()}
        self._fVault.ExecuteMany("REPLACE INTO reading(file, reader, owed) VALUES (?, ?, ?)",
                                 [(file, reader, now) for file, now in owed.items() if now != before.get(file)])

    def OweScansThatRead(self, loc, is_new):
        """A new module they have looked for. If it comes while we run that is announced, so our own scans know of it."""
        self._OweReaders(loc.fUrl)
        for url in self._GetTraces(loc) if is_new else ():
            self._OweReaders(url, self._fScannedHere)

    def _OweReaders(self, url, but=frozenset()):
        rows = self._fVault.Execute("SELECT file, reader FROM reading WHERE file = (SELECT id FROM file WHERE url = ?) AND NOT owed",
                                    url.encode(errors="surrogatepass")).fetchall()
        self._fVault.ExecuteMany("UPDATE reading SET owed = TRUE WHERE file = ? AND reader = ?",
                                 [row for row in rows if self._fVault.GetLoc(row[1]) not in but])

    def ForgetReader(self, file_id):
        self._fVault.Execute("DELETE FROM reading WHERE reader = ?", file_id)

    def GetOwed(self):
        rows = self._fVault.Execute("SELECT file, reader FROM reading WHERE owed").fetchall()
        return [COwed(self._fVault.GetLoc(file), self._fVault.GetLoc(reader), "*", kForgive, (file, reader)) for file, reader in rows]
