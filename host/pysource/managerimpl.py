"""The analysis factory: answers the analysis's questions about imports and files, in locations."""
import contextlib
import os

from pysource import folders, modulefinder, sourcefiles, stubs
from vexabase import location
from vexabase.destroyable import CDestroyable


class CModFileCache(CDestroyable):
    """Would suspend scanning while remote folders are being listed."""

    def __init__(self):
        super().__init__(("suspend", "unsuspend"))


class CAnalysisFactory(CDestroyable):
    """"import-resolution-changed" (factory): what it has answered so far may no longer hold."""

    fBuiltinModName = "builtins"

    def __init__(self, py_config, savable_mgr):
        super().__init__(("import-resolution-changed",))
        self.fPyConfig = py_config
        self.fSavableMgr = savable_mgr
        self._fModFileCache = CModFileCache()
        self._fDevice = _GetDevice(py_config.fProjectDir)
        self._fListings = folders.CListings()
        self.ForgetAnswers()
        location.SetPresenceTests(self.IsStandIn, self.IsProjectAway)

    def _destroy_impl(self):
        location.SetPresenceTests(None, None)
        self._fModFileCache.destroy()

    def IsProjectAway(self):
        """Whether its file system isn't mounted, or doesn't answer. Then its files aren't gone, and new ones would be hidden."""
        for _ in range(2):  # GNOME's network folders refuse once after they were mounted again
            with contextlib.suppress(OSError):
                return self._IsUnmounted(self.fPyConfig.fProjectDir)
        return True

    def _IsUnmounted(self, folder):
        if _GetDevice(folder) == self._fDevice:
            return False
        is_empty = not os.listdir(folder)  # which may mount it
        device = _GetDevice(folder)
        if is_empty and device == _GetDevice(os.path.dirname(folder)):  # only the folder is left where it was mounted
            return True
        self._fDevice = device
        return False

    def RelistFolders(self, new_file=None):
        """The modules, stubs and packages that came or went."""
        return _Locations(self._fListings.Renew(new_file))

    def ForgetAnswers(self):
        self._fFinders = modulefinder.CModuleFinders(self.fPyConfig, self._fListings)
        self._fModules = {}

    def AnnounceImportResolution(self):
        self.emit("import-resolution-changed", self)

    def GetProjectFiles(self, folder=None):
        return _Locations(self._fListings.FindSources(folder or self.fPyConfig.fProjectDir))

    # ---- imports

    def GetAllLocsForName(self, name, package_loc, force=False, from_stub=False):
        """The files of the module that a name means in a folder: the primary one, then its stubs.

        Typeshed's stubs import private names from each other, which count only where the stub is asked itself. So for
        them it comes first; but not as their own package, whose submodules are reached through its primary file.
        """
        folder = package_loc and package_loc.fFilename
        finder = self._fFinders.GetFor(folder)
        module = finder.Find(name, folder)
        if module is None:
            return []
        if from_stub and folder and name.strip(".") and finder.fOwnership.IsInTypeshed(folder):
            return _Locations([*module.fSecondaries, module.fPrimary])
        return _Locations(module.GetFiles())

    def FindProject(self, folder_loc):
        """The project around a folder: of several those count that are installed in place or are repositories themselves."""
        folder = folder_loc.fFilename
        return location.CreateFromFilename(self._fFinders.GetFor(folder).fOwnership.GetProject(folder))

    def _FindPrimaryLocsForNames(self, names, folder_loc, force=False):
        """In the order of the names' texts, since what is scanned first decides what derived scans learn."""
        finder = self._fFinders.GetFor(folder_loc.fFilename)
        modules = [finder.Find(name, folder_loc.fFilename) for name in sorted(names)]
        return [module and location.CreateFromFilename(module.fPrimary) for module in modules]

    def FindBuiltinsLoc(self):
        return self.GetAllLocsForName(self.fBuiltinModName, None)[0]

    def GetTypingLocations(self):
        """With those of typing_extensions, whose own special forms the stubs of the builtins use."""
        return self.GetAllLocsForName("typing", None) + self.GetAllLocsForName("typing_extensions", None)

    def ListAllModuleNamesInDir(self, folder_loc):
        return self._fFinders.GetFor(folder_loc.fFilename).fModules.ListFolder(folder_loc.fFilename)

    # ---- the files of one module

    def _FinderOf(self, loc):
        return self._fFinders.GetFor(_Folder(loc))

    def _GetModule(self, loc):
        if loc not in self._fModules:
            is_file = isinstance(loc, location.CLocalFileLocation)
            self._fModules[loc] = self._FinderOf(loc).fModules.GetModuleOf(loc.fFilename) if is_file else None
        return self._fModules[loc]

    def GetPrimaryLocation(self, loc):
        module = self._GetModule(loc)
        return location.CreateFromFilename(module.fPrimary) if module else loc

    def GetSecondaryLocations(self, loc):
        module = self._GetModule(loc)
        return _Locations(module.fSecondaries) if module and module.fPrimary == loc.fFilename else []

    def LocationsForSameModule(self, loc1, loc2):
        return self.GetPrimaryLocation(loc1) is self.GetPrimaryLocation(loc2)

    def GetImportNameForLocation(self, loc):
        package, stem = location.Escape(self._FinderOf(loc).fModules.GetPackageName(_Folder(loc))), loc.fName.rpartition(".")[0]
        if stem == "__init__":
            return package or loc.GetParentDir().fName
        return f"{package}.{stem}" if package else stem

    _GetFullModuleName = GetImportNameForLocation

    # ---- what a file is

    def IsTypeshedLoc(self, loc):
        return self._FinderOf(loc).fOwnership.IsInTypeshed(_Folder(loc))

    def IsStdlibModule(self, loc):
        """To the analysis this means that it never changes."""
        return self._FinderOf(loc).fOwnership.IsInLibrary(_Folder(loc))

    def IsSitePackagesModule(self, loc):
        return self._FinderOf(loc).fOwnership.IsInstalled(_Folder(loc))

    def IsOwnFile(self, loc):
        """Whether it is the project's or lies in one of the folders given with it."""
        return self._FinderOf(loc).fOwnership.IsOwn(_Folder(loc))

    def IsKnown(self, loc):
        """Whether it is in a folder that was listed, and was there then."""
        folder, _, name = loc.fFilename.rpartition("/")
        return folder in self._fListings and name in self._fListings[folder].fFiles

    def IsListed(self, loc):
        """False for a file of the user's of which we haven't noticed yet that it has come, so that no import finds it."""
        name = loc.fFilename.rpartition("/")[2]
        return name in self._fListings[_Folder(loc)].fFiles or not self.IsOwnFile(loc) or not os.path.exists(loc.fFilename)

    def UnderInterfaceOrStubsDir(self, loc):
        """No .py is a stub, or the stand-ins in typeshed would be."""
        return False

    def IsStandIn(self, loc):
        module = self._GetModule(loc)
        if module is None or not loc.fFilename.endswith(".py"):
            return False
        if module.fPrimary == loc.fFilename and not module.fIsStandIn:
            return False
        return self._fListings[_Folder(loc)].fExists

    def ReadText(self, loc):
        """What the analysis takes for a file's text. Raises OSError or ValueError when there is none."""
        try:
            text = sourcefiles.ReadSource(loc.fFilename)
        except FileNotFoundError:
            if not self.IsStandIn(loc):
                raise
            in_library = self.IsTypeshedLoc(loc)
            return stubs.GetStandInText(self.GetImportNameForLocation(loc), self.fPyConfig) if in_library else ""
        if loc.fUrl.endswith(".pyi") and (self.IsTypeshedLoc(loc) or self.IsSitePackagesModule(loc)):
            newest, *older = self.fPyConfig.fVersions
            return stubs.BlankDeadBranches(text, newest, self.fPyConfig.fPlatform,
                                           well_formed=self.IsTypeshedLoc(loc), older_versions=older)
        return text


def _Locations(paths):
    return [location.CreateFromFilename(path) for path in paths]


def _Folder(loc):
    return getattr(loc, "fFilename", "").rpartition("/")[0] or "/"


def _GetDevice(folder):
    """Where it lies, or would lie if somebody has deleted it; None for a lost share of GNOME's, whose folder vanishes."""
    try:
        return os.stat(folder).st_dev
    except FileNotFoundError:
        above = os.path.dirname(folder)
        is_share = above.endswith("/gvfs") and os.path.ismount(above)
        return None if is_share else _GetDevice(above)
