"""Which files make up the module of a name, and which module a file belongs to.

A source is a module's primary file and its stubs are secondary. A module without source gets a stand-in as its primary:
the .py that isn't there. So does a module of the standard library that has a stub, whose source would add little but time.
"""
import os

from pysource import folders, stubs

kLibrarySourcesRead = frozenset({"typing"})  # List, Dict and their likes get their classes from its source
kOfEachProject = frozenset({"tests", "test", "conftest"})  # some packages install theirs by mistake
kAlwaysFromLibrary = frozenset({"typing_extensions"})  # its special forms count only as typeshed declares them


class CModule:
    """Paths, all of them. A package has folders, in which its submodules are sought."""
    __slots__ = ("fName", "fPrimary", "fIsStandIn", "fSecondaries", "fFolders", "fStubFolders", "fInLibrary", "fChildren",
                 "fCountsLast")

    def __init__(self, name, primary, is_stand_in):
        self.fName = name
        self.fPrimary = primary
        self.fIsStandIn = is_stand_in
        self.fSecondaries = []
        self.fFolders = []
        self.fStubFolders = []  # the same package in typeshed or in NAME-stubs
        self.fInLibrary = False
        self.fCountsLast = False  # where nothing else has its name: no module lies in its folders, or only others import it
        self.fChildren = {}

    def GetFiles(self):
        return [self.fPrimary, *self.fSecondaries]

    def AddFolders(self, others):
        """What others import by the same name, for a package without __init__."""
        others = [folder for folder in others if self.fFolders and folder not in self.fFolders]
        self.fFolders += others
        self.fSecondaries += [os.path.join(folder, "__init__.py") for folder in others]

    def AddStubs(self, stubs_module):
        self.fSecondaries += stubs_module.fSecondaries
        self.fStubFolders += stubs_module.fFolders


class CModuleFinders:
    """The project's, and those of its parts that have environments of their own. They hold for as long as the listings do.

    Such a part imports as if it were opened alone, and then what the project has. All other files find last what only parts have.
    """

    def __init__(self, py_config, listings):
        project, *parts = py_config.fPaths
        self._fProject = CModuleFinder(py_config, project, listings)
        self._fParts = {}  # by their folders, and those of their installed packages, which lie elsewhere behind a link
        for part in parts:
            installed = [folder for folder in part.fSiteDirs
                         if os.path.basename(folder) in folders.kSiteFolderNames and folder not in project.fSiteDirs]
            finder = CModuleFinder(py_config, part, listings, self._fProject)
            for folder in part.fOwnDirs[0], *installed:
                self._fParts.setdefault(folder, finder)
        self._fPartOf = {}

    def GetFor(self, folder):
        """The one for the files there: what they import, and to which modules they belong."""
        part = folder and self._fParts and _FindAround(folder, self._fParts, self._fPartOf)
        return self._fParts[part] if part else self._fProject


class CModuleFinder:
    """What one import path leads to."""

    def __init__(self, py_config, import_path, listings, around=None):
        self._fConfig = py_config
        self._fPath = import_path
        self._fListings = listings
        self._fAround = around  # that of the project which has this part
        self._fOwnDirs = import_path.fOwnDirs
        self._fOtherDirs = import_path.fSiteDirs | import_path.fLastDirs
        in_place = set(filter(self._IsInPlace, self._fOtherDirs)).difference(self._fOwnDirs)
        self._fOwnRoots = {*self._fOwnDirs, *in_place}
        self._fLibraryDirs = [py_config.fTypeshedDir, *py_config.fLibraryDirs]
        self._fRoots = {*self._fOwnDirs, *self._fLibraryDirs, *self._fOtherDirs}
        # The projects of the repository that are installed in place. Their tests lie beside src/.
        self.fMembers = in_place | {os.path.dirname(folder) for folder in in_place if os.path.basename(folder) == "src"}
        self._fAbsent = stubs.ReadAbsentModules(py_config.fTypeshedDir, *py_config.fVersions)
        self._fTopModules = {}
        self._fStartsWith = {}
        self._fStarts = {}
        self._fPackages = {}
        self._fRootOf = {}
        self._fMemberOf = {}
        self._fInLibrary = {}

    # ---- where a folder lies

    def _IsInPlace(self, folder):
        """Whether it is installed because the project is, in place. What lies in an environment there is others'."""
        project = self._fOwnDirs[0]
        while folder != project and folders.IsWithin(folder, project) and not self._fListings[folder].fIsEnvironment:
            folder = os.path.dirname(folder)
        return folder == project

    def GetRoot(self, folder):
        """The nearest folder of the import path around it, or None."""
        return _FindAround(folder, self._fRoots, self._fRootOf)

    def GetMember(self, folder):
        """The project that has it, of those in the repository that are installed in place; or None."""
        return _FindAround(folder, self.fMembers, self._fMemberOf) if self.fMembers and self.IsOwn(folder) else None

    def GetProject(self, folder):
        return self.GetMember(folder) or self._fOwnDirs[0]

    def IsInTypeshed(self, folder):
        return self.GetRoot(folder) == self._fConfig.fTypeshedDir

    def IsInLibrary(self, folder):
        if folder not in self._fInLibrary:
            root = self.GetRoot(folder)
            self._fInLibrary[folder] = root in self._fLibraryDirs and root not in self._fOwnDirs and not self.IsInstalled(folder)
        return self._fInLibrary[folder]

    def IsInstalled(self, folder):
        root = self.GetRoot(folder)
        if root in self._fOtherDirs and root not in self._fOwnRoots:
            return True
        below = folder[len(root):] if root == self._fOwnDirs[0] or root in self._fLibraryDirs else folder
        return not folders.kSiteFolderNames.isdisjoint(below.split(os.sep))

    def IsOwn(self, folder):
        return self.GetRoot(folder) in self._fOwnRoots and not self.IsInstalled(folder)

    def GetPackageName(self, folder):
        """The import name of a folder; "" for one of the import path, and for one that is no package and on no path."""
        root = self.GetRoot(folder)
        if root is None:
            root = folder
            while self._IsPackage(root) and root != os.path.dirname(root):
                root = os.path.dirname(root)
        top, *more = folder[len(root):].strip(os.sep).split(os.sep)
        return ".".join([top.removesuffix(folders.kStubsSuffix), *more])

    # ---- from a name to its module

    def Find(self, name, folder):
        """The module that a file in that folder (or None) imports by a name, which may be relative; or None.

        What the import path has comes first, then what lies around the file, from there upwards, and then what counts last.
        But where a repository has several projects, each means its own modules and not those that another one has by that name,
        and its own tests also where others are installed.
        Some programs are started within a package all the same: a dotted name is sought there, too, as it must be there whole.
        """
        if not name:
            return None
        if name.startswith("."):
            return folder and self._FindRelative(name, folder)
        top, _, below = name.partition(".")
        package = self._GetTopModule(top, folder is None or self.IsInLibrary(folder))
        module = self._FindBelow(package, below)
        member = folder and module and not module.fInLibrary and self.GetMember(folder)
        if member and (top in kOfEachProject or module.fIsStandIn or self.IsOwn(os.path.dirname(module.fPrimary))):
            if own := self._FindIn(member, name):
                return own
        if module and not package.fCountsLast or not folder:
            return module
        starts, within_packages = self._GetStartsWith(top, folder)
        if starts:
            packages = sorted(filter(None, [package, *self._FindFrom(starts, top)]), key=lambda package: package.fCountsLast)
            module = next(filter(None, (self._FindBelow(package, below) for package in packages)), None)
        if below and not module:
            module = next(self._FindFrom(within_packages, name), None)
        return module

    def _FindRelative(self, name, folder):
        below = name.lstrip(".")
        for _ in range(len(name) - len(below) - 1):
            folder = os.path.dirname(folder)
        return self._FindFirstIn(folder, below)

    def _FindFirstIn(self, folder, name):
        """The module of this name below a folder. What lies there itself comes before what its package has elsewhere."""
        package = self.GetPackageAt(folder)
        own = name and len(package.fFolders) > 1 and self._FindIn(folder, name)
        return own or self._FindBelow(package, name)

    def _FindIn(self, start, name):
        """The module that has this name from here and lies here, too, though others may come before it; or None."""
        *packages, leaf = name.split(".")
        for package in packages:
            if package not in self._fListings[start].fFolders:
                return None
            start = os.path.join(start, package)
        listing, path = self._fListings[start], os.path.join(start, leaf)
        if leaf in listing.fFolders and self._IsPackage(path):
            return self.GetPackageAt(path)
        return self.GetModuleOf(path + ".py") if listing.HasModule(leaf) else None

    def _FindFrom(self, starts, name):
        """What a program finds that was started in one of these folders.

        But what is called like an installed module because it adapts that for its package, and so imports it, isn't meant.
        """
        for start in starts:
            if module := self._FindFirstIn(start, name):
                if not (self._IsPackage(start) and self._fListings.ImportsItself(module.fPrimary, name)):
                    yield module

    def _GetStarts(self, folder):
        """The folders, from this one upwards, where a program may have been started that imports its files.

        Those within a package are a second list: what one calls like an installed module would be found from all that lies below.
        """
        if folder not in self._fStarts:
            starts = self._fStarts[folder] = [], []
            start = folder
            while start not in self._fOwnDirs and self.IsOwn(start):
                above = os.path.dirname(start)
                is_within = start != folder and above not in self._fRoots and self._IsPackage(start) and self._IsPackage(above)
                starts[is_within].append(start)
                if "src" in self._fListings[start].fFolders and not self._IsPackage(sources := os.path.join(start, "src")):
                    starts[is_within].append(sources)  # of a project that isn't installed: its tests import it
                start = above
        return self._fStarts[folder]

    def _GetStartsWith(self, name, folder):
        """Those of them that have a module or package of this name: mostly none, and each import that leads nowhere asks."""
        if (name, folder) not in self._fStartsWith:
            self._fStartsWith[name, folder] = [[start for start in starts if self._fListings[start].Has(name)]
                                               for starts in self._GetStarts(folder)]
        return self._fStartsWith[name, folder]

    def _IsPackage(self, folder):
        return self._fListings[folder].HasModule("__init__")

    def _HasCode(self, module):
        """Whether modules lie in it, or at least packages."""
        return not module.fCountsLast or any(self._IsPackage(os.path.join(folder, name)) for folder in module.fFolders
                                             for name in self._fListings[folder].fFolders)

    def _FindBelow(self, module, name):
        for part in name.split(".") if name else ():
            module = module and self._GetChild(module, part)
        return module

    def _GetTopModule(self, name, library_first):
        key = (name, library_first)
        if key not in self._fTopModules:
            self._fTopModules[key] = self._SearchTopModule(name, library_first)
        return self._fTopModules[key]

    def _SearchTopModule(self, name, library_first):
        config = self._fConfig
        library = self._SearchLibrary(name, config.fLibraryDirs, [config.fTypeshedDir])
        if not library and name in config.fBuiltinModules:
            library = CModule(name, os.path.join(config.fTypeshedDir, name + ".py"), True)
        if library and (library_first or name in config.fBuiltinModules or name in kAlwaysFromLibrary):
            return library
        if library:
            return self._Search(name, self._fOwnDirs, namespaces=False) or library
        module = self._SearchOutside(name)
        # The project may know more folders of it.
        known = module and self._fAround and self._fAround._GetTopModule(name, library_first)
        is_same = known and known.fPrimary == module.fPrimary and known.fCountsLast == module.fCountsLast
        return known if is_same and set(module.GetFiles()).issubset(known.GetFiles()) else module

    def _SearchOutside(self, name):
        """Without the library. Who has only folders or stubs of this name may find the rest with others."""
        sites, last = [[folder for folder, names in dirs.items() if names is None or name in names]
                       for dirs in (self._fPath.fSiteDirs, self._fPath.fLastDirs)]
        dirs = [*self._fOwnDirs, *sites]
        module = self._Search(name, dirs)
        if last and (module is None or module.fIsStandIn):
            dirs += last
            if module and self._HasCode(module):
                module.AddFolders(os.path.join(folder, name) for folder in last if name in self._fListings[folder].fFolders)
            elif module := self._Search(name, dirs):
                module.fCountsLast = True
        return self._Join(module, self._Search(name, dirs, leaf=name + folders.kStubsSuffix))

    def _GetChild(self, package, leaf):
        if leaf not in package.fChildren:
            name = f"{package.fName}.{leaf}".lstrip(".")
            if package.fInLibrary:
                child = self._SearchLibrary(name, package.fFolders, package.fStubFolders)
            else:
                child = self._Join(self._Search(name, package.fFolders), self._Search(name, package.fStubFolders))
            package.fChildren[leaf] = child
        return package.fChildren[leaf]

    def _SearchLibrary(self, name, source_dirs, stub_dirs):
        source = self._Search(name, source_dirs, namespaces="." in name)
        stub = None if name in self._fAbsent else self._Search(name, stub_dirs, namespaces=False)
        if stub and name not in kLibrarySourcesRead:
            module = CModule(name, stub.fPrimary, True)
            module.fFolders = source.fFolders if source else []
            module.AddStubs(stub)
        else:
            module = self._Join(source, stub)
        if module:
            module.fInLibrary = True
        return module

    @staticmethod
    def _Join(module, stubs_module):
        if module and stubs_module:
            module.AddStubs(stubs_module)
        return module or stubs_module

    def _Search(self, name, dirs, leaf=None, namespaces=True):
        """As the interpreter does: a package beats a module, and both beat the folders without __init__."""
        leaf = leaf or name.rpartition(".")[2]
        portions = []
        for folder in dirs:
            listing = self._fListings[folder]
            below = leaf in listing.fFolders and os.path.join(folder, leaf)
            if below and self._IsPackage(below):
                return self._MakePackage(name, [below, *self._FindOtherFolders(below, dirs)])
            if listing.HasModule(leaf):
                return self._MakeModule(name, folder, leaf)
            if below and below not in portions:
                portions.append(below)
        return self._MakePackageOfFolders(name, leaf, portions) if portions and namespaces else None

    def _FindOtherFolders(self, package, dirs):
        """Those that belong to a package with an __init__. To the interpreter one that has only a stub there has none."""
        leaf = os.path.basename(package)
        others = {os.path.join(folder, leaf): None for folder in dirs if leaf in self._fListings[folder].fFolders}
        del others[package]
        is_source = self._fListings[package].HasSource("__init__") or leaf.endswith(folders.kStubsSuffix)
        return others if others and (not is_source or self._fListings.ExtendsItself(package)) else ()

    def _MakePackageOfFolders(self, name, leaf, portions):
        """In a repository such a folder is often that of a project, and holds the package that has its name.

        That package is then known by both ways to it: GetPackageAt comes by here before it looks deeper.
        """
        above = portions + [os.path.join(folder, "src") for folder in portions if "src" in self._fListings[folder].fFolders]
        namesakes = [os.path.join(folder, leaf) for folder in above if leaf in self._fListings[folder].fFolders]
        namesakes = list(filter(self._IsPackage, namesakes))
        package = self._MakePackage(name, namesakes + portions)
        self._fPackages.update(dict.fromkeys(namesakes, package))
        return package

    def _MakeModule(self, name, folder, stem):
        files, path = self._fListings[folder].fFiles, os.path.join(folder, stem)
        module = CModule(name, path + ".py", stem + ".py" not in files)
        if stem + ".pyi" in files:
            module.fSecondaries.append(path + ".pyi")
        return module

    def _MakePackage(self, name, portions):
        package = self._MakeModule(name, portions[0], "__init__")
        package.fSecondaries += [os.path.join(folder, "__init__.py") for folder in portions[1:]]
        package.fFolders = portions
        package.fCountsLast = not any(self._fListings[folder].HasModules() for folder in portions)
        return package

    # ---- from a file to its module

    def GetPackageAt(self, folder):
        """The package that a folder belongs to, with its other folders; where no import leads there, the folder alone."""
        if folder not in self._fPackages:
            above, leaf = os.path.split(folder)
            is_on_path = folder not in self._fRoots and self.GetRoot(folder)
            package = is_on_path and self._GetModuleIn(above, leaf.removesuffix(folders.kStubsSuffix))
            if not package or folder not in package.fFolders + package.fStubFolders:
                package = self._MakePackage(self.GetPackageName(folder), [folder])
            self._fPackages.setdefault(folder, package)  # the one above may be known to stand for this one
        return self._fPackages[folder]

    def _GetModuleIn(self, folder, leaf):
        """What imports lead to by the name that it has there: perhaps another one, which hides it."""
        if folder in self._fRoots:
            return self._GetTopModule(leaf, self.IsInLibrary(folder))
        return self._GetChild(self.GetPackageAt(folder), leaf)

    def GetModuleOf(self, path):
        """None for a file that no listing has and that stands in for nothing."""
        folder, file = os.path.split(path)
        stem = file.rpartition(".")[0]
        module = self.GetPackageAt(folder) if stem == "__init__" else self._GetModuleIn(folder, stem)
        if not (module and path in module.GetFiles()) and self._fListings[folder].HasModule(stem):
            module = self._MakeModule(stem, folder, stem)  # another one hides it from imports
        return module if module and path in module.GetFiles() else None

    def ListFolder(self, folder):
        """The names of the modules and of the packages in it; for a package of the library, in both of its trees."""
        package = self.GetPackageAt(folder)
        dirs = package.fFolders + package.fStubFolders if package.fInLibrary else [folder]
        modules = set().union(*(self._fListings[folder].GetModuleNames() for folder in dirs))
        packages = set().union(*(self._fListings[folder].GetPackageNames() for folder in dirs))
        if package.fInLibrary:
            absent = {leaf for leaf in modules | packages
                      if f"{package.fName}.{leaf}" in self._fAbsent and not self._GetChild(package, leaf)}
            return modules - absent, packages - absent
        return modules, packages


def _FindAround(folder, places, known):
    """The nearest of these places around a folder, or None."""
    if folder not in known:
        around = folder
        while around not in places and around != os.path.dirname(around):
            around = os.path.dirname(around)
        known[folder] = around if around in places else None
    return known[folder]
