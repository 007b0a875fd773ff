"""Which module a file means by a name that it imports: the order in which places count."""
import os

from pysource import folders, modules, ownership


class CModuleFinders:
    """The project's, and those of its parts that have environments of their own. They hold for as long as the listings do.

    Such a part imports as if it were opened alone, and then what the project has. All other files find last what only parts have.
    Each repository within these has its own, too.
    """

    def __init__(self, py_config, listings):
        self._fConfig, self._fListings = py_config, listings
        project, *parts = py_config.fPaths
        of_project = CModuleFinder(py_config, project, listings)
        self._fFinders = {os.sep: of_project}
        for part in parts:
            of_part = CModuleFinder(py_config, part, listings, of_project.fModules)
            installed = [folder for folder in part.fSiteDirs  # perhaps elsewhere, behind a link
                         if os.path.basename(folder) in folders.kSiteFolderNames and folder not in project.fSiteDirs]
            for folder in part.fOwnDirs[0], *installed:
                self._fFinders.setdefault(folder, of_part)

    def GetFor(self, folder):
        """The one for the files there: what they import, and to which modules they belong."""
        above, below = folder or os.sep, []
        while above not in self._fFinders and above != os.path.dirname(above):  # as it is for "//", too
            below.append(above)
            above = os.path.dirname(above)
        finder = self._fFinders.get(above) or self._fFinders[os.sep]
        for each in reversed(below):
            if finder.fOwnership.HoldsRepository(each):
                finder = CRepositoryFinder(self._fConfig, each, self._fListings, finder)
            self._fFinders[each] = finder
        return finder


class CModuleFinder:
    """For the files of the project, or of such a part."""

    def __init__(self, py_config, import_path, listings, modules_around=None):
        self._fListings = listings
        self.fPath = import_path
        self.fOwnership = ownership.COwnership(py_config, import_path, listings)
        self.fModules = modules.CModules(py_config, import_path, listings, self.fOwnership, modules_around)
        self._fFound = {}
        self._fStarts = {}

    def Find(self, name, folder):
        """The module that a file in that folder (or None) imports by a name, which may be relative; or None."""
        if (name, folder) not in self._fFound:
            self._fFound[name, folder] = self._Find(name, folder) if name else None
        return self._fFound[name, folder]

    def _Find(self, name, folder):
        meanings = self._FindRelative(name, folder) if name.startswith(".") else self._FindInTurn(name, folder)
        return next(filter(None, meanings), None)

    def _FindRelative(self, name, folder):
        if folder:
            below = name.lstrip(".")
            for _ in range(len(name) - len(below) - 1):
                folder = os.path.dirname(folder)
            yield self._FindFirstIn(folder, below)

    def _FindInTurn(self, name, folder):
        """What the import path has comes first, then what lies around the file, from there upwards, and then what counts last. Of
        the path, what all programs share comes after what is written here.

        Some programs are started within a package all the same: a dotted name is sought there, too, as it must be there whole.
        """
        top, _, below = name.partition(".")
        package = self.fModules.GetTopModule(top, library_first=folder is None or self.fOwnership.IsInLibrary(folder))
        module = self.fModules.FindBelow(package, below)
        starts, within_packages = self._GetStarts(folder)
        if module and self.fOwnership.IsShared(module.GetFolder()):
            yield from (self.fModules.FindBelow(each, below) for each in self._FindWrittenHere(starts, package))
        if module and folder:
            yield self._FindInItsProject(name, folder, module)
        if module and not package.fCountsLast:
            yield module

        packages = filter(None, [package, *self._FindFrom(starts, top)])
        for each in sorted(packages, key=lambda package: package.fCountsLast):
            yield self.fModules.FindBelow(each, below)
        if below:
            yield from self._FindFrom(within_packages, name)

    def _FindInItsProject(self, name, folder, found):
        """Where a repository has several projects, each means its own modules and not those that another one has by that name,
        and its own tests also where others are installed.
        """
        project = self.fOwnership.GetMember(folder)
        if project and not found.fInLibrary:
            is_installed = not found.fIsStandIn and not self.fOwnership.IsOwn(found.GetFolder())
            if not is_installed or name.partition(".")[0] in modules.kOfEachProject:
                return self._FindIn(project, name)
        return None

    def _FindWrittenHere(self, starts, shared):
        """What comes before a module that all programs share, which may be an older version of it.

        Few programs are started in a package, and none in one within another. And to the interpreter a folder without __init__
        comes last of all.
        """
        starts = [start for start in starts if not self._IsWithinPackage(start)]
        found = self._FindFrom(sorted(starts, key=self._fListings.IsPackage), shared.fName)
        return [module for module in found if not shared.Hides(module)]

    def _GetStarts(self, folder):
        """The folders, from this one upwards, where a program may have been started that imports its files.

        Those within a package are a second list: what one calls like an installed module that is missing would be taken for that
        by all that lies below.
        """
        if folder not in self._fStarts:
            starts, within_packages = self._fStarts[folder] = [], []
            start = folder
            while start and start not in self.fPath.fOwnDirs and self.fOwnership.IsOwn(start):
                sources = os.path.join(start, "src")  # of a project that isn't installed: its tests import it
                has_sources = "src" in self._fListings[start].fFolders and not self._fListings.IsPackage(sources)
                is_within = start != folder and self._IsWithinPackage(start)
                (within_packages if is_within else starts).extend([start, *[sources] * has_sources])
                start = os.path.dirname(start)
        return self._fStarts[folder]

    def _IsWithinPackage(self, package):
        above = os.path.dirname(package)
        return above not in self.fOwnership.fRoots and self._fListings.IsPackage(package) and self._fListings.IsPackage(above)

    def _FindFrom(self, starts, name):
        """What a program finds that was started in one of these folders.

        But what is called like an installed module because it adapts that for its package, and so imports it, isn't meant.
        """
        top = name.partition(".")[0]
        for start in starts:
            if self._fListings[start].Has(top) and (module := self._FindFirstIn(start, name)):
                if not (self._fListings.IsPackage(start) and self._fListings.ImportsItself(module.fPrimary, name)):
                    yield module

    def _FindFirstIn(self, folder, name):
        """The module of this name below a folder. What lies there itself comes before what its package has elsewhere."""
        package = self.fModules.GetPackageAt(folder)
        own = name and len(package.fFolders) > 1 and self._FindIn(folder, name)
        return own or self.fModules.FindBelow(package, name)

    def _FindIn(self, folder, name):
        """The module that lies below a folder by this name, though imports may find another one first; or None."""
        *packages, leaf = name.split(".")
        for package in packages:
            if package not in self._fListings[folder].fFolders:
                return None
            folder = os.path.join(folder, package)
        listing, path = self._fListings[folder], os.path.join(folder, leaf)
        if leaf in listing.fFolders and self._fListings.IsPackage(path):
            return self.fModules.GetPackageAt(path)
        return self.fModules.GetModuleOf(path + ".py") if listing.HasModule(leaf) else None


class CRepositoryFinder(CModuleFinder):
    """For those of a worktree, a submodule or a clone within the project.

    They find its own modules first, as if it were opened alone, and then what the project's files find.
    """

    def __init__(self, py_config, top, listings, around):
        super().__init__(py_config, py_config.MakePathWithin(around.fPath, top), listings)
        self._fAround = around

    def _Find(self, name, folder):
        found = super()._Find(name, folder)
        if name.startswith(".") or found and not found.fCountsLast and self.fOwnership.IsOwn(found.GetFolder()):
            return found
        other = self._fAround.Find(name, folder)
        return other if other and not (found and other.fCountsLast) else found
