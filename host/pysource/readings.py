"""Which files the derived scans of others have read: those run again when one of them changes.

The cache knows what its facts rest on. But a scan may have learned nothing, or the cache may have forgotten what. And who
has looked for a module in vain is to learn when it comes: a name stands for all modules of that name below one folder.
With another import path, or once a package is installed, an import can lead elsewhere: what it led to is its version.
"""
import functools
import itertools

from pysource.factfile import Checksum
from vexabase import location

kImports = "vexa:import"  # below it they lie as if they were files
kProject = ""  # among the names of imports: the project around the file
kNowhere = Checksum([])  # the version of an import that leads to none


class CReadings:
    """The database's table `reading`. What is noted waits for its next write."""

    def __init__(self, vault, mgr):
        self._fVault, self._fMgr = vault, mgr
        self._fRead = {}  # (reader, whether all of it was scanned) -> {location: the time that it had}
        self._fChanged = []  # the URLs of what readers will find changed
        self._fMustTell = False  # other processes of modules that came or went, by the rows of the own folders
        self._fTold = None  # the stamp that these rows were last given
        own_folders = mgr.fPyConfig.fProjectDir, *mgr.fPyConfig.fPythonPathDirs
        self.fOwnFolders = [location.CreateFromFilename(path) for path in own_folders]

    def NoteRead(self, reader, times, imports, whole_file):
        """Derived scans of this file have read others, when they were of these times, and followed imports of these names.

        After a whole one, with all that it has taught stored, the file owes no more. An unsaved one will when it is saved.
        """
        names = {part for import_name in imports for part in import_name.split(".")} - {""}
        modules = {location.CreateFromUrl(_GetModuleUrl(folder.fUrl, location.Escape(name))): 0.0
                   for folder in self.fOwnFolders for name in names}
        folder = reader.GetParentDir()
        versions = {loc: self._GetVersion(loc, folder) for loc in [reader, *self._SelectMovable(imports, reader, folder)]}
        self._fRead[reader, whole_file] = self._fRead.get((reader, whole_file), {}) | times | modules | versions

    def _SelectMovable(self, imports, reader, folder):
        """Those that can lead elsewhere by themselves. The project's own, which are many, do so with their topmost package, or
        with the project around the reader."""
        around, _, _ = self._fMgr.fAnalysisFactory.GetImportNameForLocation(reader).partition(".")
        tops = {name.partition(".")[0] or around for name in imports}
        own = {top for top in tops if (found := self._Find(top, folder)) and all(map(self._IsOwn, found))}
        names = {*tops, *[kProject] * bool(own), *(name for name in imports if name.partition(".")[0] in tops - own)}
        return [location.CreateFromUrl(f"{kImports}/{location.Escape(name)}") for name in names]

    def _IsOwn(self, loc):
        return self._fMgr.fAnalysisFactory.IsOwnFile(loc)

    def _Find(self, import_name, folder):
        return self._fMgr.fAnalysisFactory.GetAllLocsForName(import_name, folder)

    def _GetVersion(self, loc, folder):
        """The time of a file; for an import a number that stands for the files it leads to from that folder, and for what is
        installed below."""
        if not loc.fUrl.startswith(kImports):
            return self._fMgr.fInfoCache.GetDiskModTimeUsed(loc)
        found = [self._fMgr.fAnalysisFactory.FindProject(folder)] if loc.fName == kProject else self._Find(loc.fName, folder)
        submodules = {name for each in found if self._fMgr.fAnalysisFactory.IsSitePackagesModule(each)
                      for _, name in self._fMgr.fLocCache.GetImplicitImportPairs(each)}
        return Checksum([each.fUrl for each in found] + sorted(submodules))

    def NoteChanged(self, loc, is_new):
        self._fChanged += self._GetWhatWasRead(loc, is_new)

    def NoteModules(self, locations):
        """Those that came or went."""
        for loc in locations:
            self._fChanged += GetTraces(loc)
        self._fMustTell = True

    def TellsOfModules(self, loc, row):
        """Whether another process that has written this row knows of one that came or went, and we don't."""
        factory = self._fMgr.fAnalysisFactory
        if loc in self.fOwnFolders:
            return row.stamp != self._fTold
        return row.scans_done is not None and factory.IsOwnFile(loc) and not factory.IsKnown(loc)

    def IsWaiting(self):
        return bool(self._fRead or self._fChanged or self._fMustTell)

    def ForgetWhatWaits(self, stamp):
        """It is written, with this stamp, or lost."""
        self._fRead.clear()
        self._fChanged.clear()
        if stamp and self._fMustTell:
            self._fMustTell, self._fTold = False, stamp

    # ---- within a transaction

    def WriteWhatWaits(self, stamp):
        for (reader, whole_file), times in self._fRead.items():
            self._WriteRead(reader, times, whole_file)
        for url in self._fChanged:
            self._OweReaders([url])
        if self._fMustTell:
            for folder in self.fOwnFolders:
                self._fVault.Stamp(folder, stamp)

    def _WriteRead(self, reader, times, whole_file):
        reader_id = self._fVault.GetId(reader)
        before = dict(self._fVault.Execute("SELECT file, time FROM reading WHERE reader = ?", reader_id))
        now = {self._fVault.GetId(loc): time if _IsName(loc) or self._fMgr.fSavableMgr.IsNoticed(loc, time) else None
               for loc, time in times.items()}
        if self._fVault.fMissesModules:  # one that it was looking for may be there
            now[reader_id] = None
        if whole_file and now[reader_id] is not None:
            self._fVault.ExecuteMany("DELETE FROM reading WHERE file = ? AND reader = ?",
                                     [(file, reader_id) for file in before.keys() - now.keys()])
        else:  # other scopes, or its present text, may have read an older version
            now = {file: None if time is None else before.get(file, time) for file, time in now.items()}
        self._fVault.ExecuteMany("REPLACE INTO reading(file, reader, time) VALUES (?, ?, ?)",
                                 [(file, reader_id, time) for file, time in now.items() if before.get(file, -1) != time])

    def NoteNewVersion(self, loc, time, is_new):
        self._OweReaders(self._GetWhatWasRead(loc, is_new), time)

    def _GetWhatWasRead(self, loc, is_new):
        """By those who must read this file now. An installed one isn't new when it is first scanned."""
        return GetTraces(loc) if is_new and not self._fMgr.fAnalysisFactory.IsSitePackagesModule(loc) else [loc.fUrl]

    def _OweReaders(self, urls, time=None):
        """Those that have read another version than that of this time."""
        self._fVault.Execute(
            f"UPDATE reading SET time = NULL WHERE file IN (SELECT id FROM file WHERE url IN ({', '.join('?' * len(urls))}))"
            " AND time IS NOT NULL AND time IS NOT ?", *(url.encode(errors="surrogatepass") for url in urls), time)

    def FindMisled(self):
        """The own files whose scans followed imports that lead elsewhere now, or read other versions of installed files."""
        @functools.cache
        def Holds(file, time, folder):  # own files may lie there, too, and owe their readers by themselves
            return self._IsOwn(loc := self._fVault.GetLoc(file)) or time == self._GetVersion(loc, folder)

        @functools.cache
        def FindProject(reader):
            return self._fMgr.fAnalysisFactory.FindProject(self._fVault.GetLoc(reader).GetParentDir())

        site_urls = [location.CreateFromFilename(path).fUrl for path in self._fMgr.fPyConfig.fSiteDirs]
        installed = [url for url in site_urls if not self._IsOwn(location.CreateFromUrl(url + "/"))]
        misled = set()
        for own, read in itertools.product(self.fOwnFolders, [kImports, *installed]):
            rows = self._fVault.Execute(  # without the plus each own file would be looked up for each that was read
                """SELECT file, reader, time FROM file CROSS JOIN reading ON file = id WHERE url BETWEEN ? AND ?
                   AND time IS NOT NULL AND +reader IN (SELECT id FROM file WHERE url BETWEEN ? AND ?)""",
                *GetRangeBelow(read), *GetRangeBelow(own.fUrl))
            # What the import path leads to, it does from every folder of a project, so most need one look for all their readers.
            misled.update(reader for file, reader, time in rows.fetchall()
                          if not (time != kNowhere and Holds(file, time, FindProject(reader))
                                  or Holds(file, time, self._fVault.GetLoc(reader).GetParentDir())))
        return [self._fVault.GetLoc(reader) for reader in misled]

    def ForgetReader(self, file_id):
        self._fVault.Execute("DELETE FROM reading WHERE reader = ?", file_id)

    def GetOwed(self):
        """Pairs of a file and a reader that has to read it again."""
        rows = self._fVault.Execute("SELECT file, reader FROM reading WHERE time IS NULL").fetchall()
        return [(self._fVault.GetLoc(file), self._fVault.GetLoc(reader)) for file, reader in rows]


def GetTraces(loc):
    """What a scan has read that looked for this module, whether it was there or not: itself, its package, and its name.

    Who has read a source has looked for its stub.
    """
    folder, _, name = loc.fUrl.removesuffix("/__init__.py").rpartition("/")
    above = itertools.accumulate(folder.split("/"), "{}/{}".format)
    files = [loc.fUrl, loc.fUrl.removesuffix("i"), folder + "/__init__.py"]
    return files + [_GetModuleUrl(each, name.partition(".")[0]) for each in above]


def GetRangeBelow(folder_url):
    """What the URLs of all that lies in a folder are between."""
    url = folder_url.encode(errors="surrogatepass")
    return url + b"/", url + b"0"  # which comes behind "/"


def _IsName(loc):
    return not loc.fUrl.startswith(location.kFileScheme)


def _GetModuleUrl(folder_url, name):
    return f"vexa:module/{folder_url}/{name}"
