"""Whose a folder is: the project's, that of an installed package, or the library's."""
import os

from pysource import folders

kOwn, kInstalled, kLibrary = "own", "installed", "library"


class CNearest(dict):
    """What is known of some folders, and holds for all that lies in them. Elsewhere it is None."""

    def __missing__(self, folder):
        around = folder
        while around not in self and around != os.path.dirname(around):
            around = os.path.dirname(around)
        self[folder] = self.get(around)
        return self[folder]


class COwnership:
    """As the files see it that import from this path."""

    def __init__(self, py_config, import_path, listings):
        self._fListings = listings
        self._fTypeshedDir = py_config.fTypeshedDir
        self._fLibraryDirs = [py_config.fTypeshedDir, *py_config.fLibraryDirs]
        self._fProjectDir = import_path.fOwnDirs[0]
        self._fSharedDirs = import_path.fSharedDirs
        other_dirs = import_path.fSiteDirs | import_path.fSharedDirs | import_path.fLastDirs
        in_place = set(filter(self._IsInPlace, other_dirs)).difference(import_path.fOwnDirs)
        self.fRoots = {  # what is on the import path
            **dict.fromkeys(self._fLibraryDirs, kLibrary),
            **dict.fromkeys(other_dirs, kInstalled),
            **dict.fromkeys([*import_path.fOwnDirs, *in_place], kOwn),
        }
        # The projects of the repository that are installed in place. Their tests lie beside src/.
        self.fMembers = in_place | {os.path.dirname(folder) for folder in in_place if os.path.basename(folder) == "src"}
        self._fRootAround = CNearest({root: root for root in self.fRoots})
        self._fMemberAround = CNearest({member: member for member in self.fMembers})

    def _IsInPlace(self, folder):
        """Whether it is installed because the project is, in place. What lies in an environment there is others'."""
        project = self._fProjectDir
        while folder != project and folders.IsWithin(folder, project) and not self._fListings[folder].fIsEnvironment:
            folder = os.path.dirname(folder)
        return folder == project

    def GetRoot(self, folder):
        """The nearest folder of the import path around it, or None."""
        return self._fRootAround[folder]

    def _GetOwner(self, folder):
        root = self.GetRoot(folder)
        # The project itself may lie among installed packages, and the library in an environment.
        below = folder[len(root):] if root == self._fProjectDir or root in self._fLibraryDirs else folder
        return self.fRoots.get(root) if folders.kSiteFolderNames.isdisjoint(below.split(os.sep)) else kInstalled

    def IsOwn(self, folder):
        return self._GetOwner(folder) == kOwn

    def IsInstalled(self, folder):
        return self._GetOwner(folder) == kInstalled

    def IsInLibrary(self, folder):
        return self._GetOwner(folder) == kLibrary

    def IsInTypeshed(self, folder):
        return self.GetRoot(folder) == self._fTypeshedDir

    def IsShared(self, folder):
        """Whether its modules are those that all programs have."""
        return self.GetRoot(folder) in self._fSharedDirs

    def GetMember(self, folder):
        """The project that has it, of those in the repository that are installed in place; or None."""
        return self._fMemberAround[folder] if self.IsOwn(folder) else None

    def HoldsRepository(self, folder):
        """Whether a folder of the project is a repository by itself, and not a package of this one, as some plugins are."""
        is_below = folder != self._fProjectDir and folders.IsWithin(folder, self._fProjectDir) and self.IsOwn(folder)
        return is_below and self._fListings[folder].fIsRepository and not self._fListings.IsPackage(folder)

    def GetProject(self, folder):
        return self.GetMember(folder) or self._fProjectDir
