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
    """Its files and folders are paths. Only a package has folders, in which its submodules are sought."""
    __slots__ = ("fName", "fPrimary", "fIsStandIn", "fSecondaries", "fFolders", "fStubFolders", "fLastFolders", "fInLibrary",
                 "fCountsLast", "fChildren")

    def __init__(self, name, primary, is_stand_in):
        self.fName = name
        self.fPrimary = primary
        self.fIsStandIn = is_stand_in
        self.fSecondaries = []
        self.fFolders = []
        self.fStubFolders = []  # the same package in typeshed or in NAME-stubs
        self.fLastFolders = []  # where others have more of it, which count for what the package hasn't itself
        self.fInLibrary = False
        self.fCountsLast = False  # after all else of its name: no module lies in its folders, or only others import it
        self.fChildren = {}

    def GetFiles(self):
        return [self.fPrimary, *self.fSecondaries]

    def GetFolder(self):
        return os.path.dirname(self.fPrimary)

    def Hides(self, other):
        """Whether it comes before one that is the project's: to the interpreter a folder without __init__ comes last."""
        return other.fIsStandIn and not self.fIsStandIn and self.fName not in kOfEachProject

    def AddStubs(self, stubs_module):
        self.fSecondaries += stubs_module.fSecondaries
        self.fStubFolders += stubs_module.fFolders


class CModules:
    """Those that an import path leads to."""

    def __init__(self, py_config, import_path, listings, ownership, modules_around=None):
        self._fConfig = py_config
        self._fPath = import_path
        self._fListings = listings
        self._fOwnership = ownership
        self._fAround = modules_around  # those of the project, for a part of it
        self._fAbsent = stubs.ReadAbsentModules(py_config.fTypeshedDir, *py_config.fVersions)
        self._fTopModules = {}
        self._fPackages = {}

    # ---- from a name to its module

    def GetTopModule(self, name, library_first):
        key = (name, library_first)
        if key not in self._fTopModules:
            self._fTopModules[key] = self._SearchTopModule(name, library_first)
        return self._fTopModules[key]

    def FindBelow(self, module, name):
        """Its submodule of that name, which may be dotted; itself for none."""
        for part in name.split(".") if name else ():
            module = module and self._GetChild(module, part)
        return module

    def _SearchTopModule(self, name, library_first):
        """In turn: what is built in, the project's own, the library's, what is installed. The library's files find its own first."""
        config = self._fConfig
        library = self._SearchLibrary(name, config.fLibraryDirs, [config.fTypeshedDir])
        if not library and name in config.fBuiltinModules:
            library = CModule(name, os.path.join(config.fTypeshedDir, name + ".py"), True)
        if not library:
            return self._SearchOutside(name)
        if library_first or name in config.fBuiltinModules or name in kAlwaysFromLibrary:
            return library
        return self._Search(name, self._fPath.fOwnDirs, namespaces=False) or library

    def _SearchOutside(self, name):
        """Without the library. Who has only folders or stubs of this name may find the rest with others."""
        own_dirs, shared_dirs, last_dirs = self._fPath.GetDirsFor(name)
        dirs, hidden = own_dirs + shared_dirs, []
        module = self._Search(name, dirs)
        if module and self._fOwnership.IsShared(module.GetFolder()) and (own := self._Search(name, own_dirs)):
            if module.Hides(own):
                hidden = own.fFolders  # the program may run where nothing hides them
            else:
                module = own
        if module is None or module.fIsStandIn:
            dirs += last_dirs
            if not (module and self._HasCode(module)) and (module := self._Search(name, dirs)):
                module.fCountsLast = True
        elif not self._fOwnership.IsShared(module.GetFolder()):
            dirs = own_dirs  # the stubs that all programs share are those of an installed version
        if module:
            module.fLastFolders = hidden + self._FindLastFolders(module, last_dirs)
        return self._Join(module, self._Search(name, dirs, leaf=name + folders.kStubsSuffix))

    def _FindLastFolders(self, package, last_dirs):
        """Where others have more of a package that has no __init__.

        A file means the same to all who import it. So where a part's package is that of the project's other files, too, it has all
        that they find in it.
        """
        known = self._fAround and self._fAround.GetTopModule(package.fName, library_first=False)
        if known and known.fPrimary == package.fPrimary:
            others = known.fFolders + known.fLastFolders
        else:
            others = self._FindFolders(package.fName, last_dirs) if package.fIsStandIn else []
        return [folder for folder in others if folder not in package.fFolders]

    def _FindFolders(self, leaf, dirs):
        return [os.path.join(folder, leaf) for folder in dirs if leaf in self._fListings[folder].fFolders]

    def _HasCode(self, module):
        """Whether modules lie in it, or at least packages."""
        return not module.fCountsLast or any(self._fListings.IsPackage(os.path.join(folder, name)) for folder in module.fFolders
                                             for name in self._fListings[folder].fFolders)

    def _GetChild(self, package, leaf):
        if leaf not in package.fChildren:
            name = f"{package.fName}.{leaf}".lstrip(".")
            if package.fInLibrary:
                child = self._SearchLibrary(name, package.fFolders, package.fStubFolders)
            else:
                child = self._Search(name, package.fFolders) or self._Search(name, package.fLastFolders)
                if child and child.fIsStandIn:
                    child.fLastFolders = self._FindFolders(leaf, package.fLastFolders) or self._FindInstalled(package, leaf)
                child = self._Join(child, self._Search(name, package.fStubFolders))
            package.fChildren[leaf] = child
        return package.fChildren[leaf]

    def _FindInstalled(self, around, leaf):
        """The rest of a package without __init__ of which a folder of the project's has a part that isn't on the import path."""
        may_be_part = around.fIsStandIn and self._fOwnership.IsOwn(around.GetFolder())
        package = self.GetTopModule(leaf, library_first=False) if may_be_part else None
        return list(filter(self._fOwnership.IsInstalled, package.fFolders)) if package and package.fIsStandIn else []

    def _SearchLibrary(self, name, source_dirs, stub_dirs):
        source = self._Search(name, source_dirs, namespaces="." in name)  # beside its packages other folders may lie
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
            if below and self._fListings.IsPackage(below):
                return self._MakePackage(name, [below, *self._FindOtherFolders(below, dirs)])
            if listing.HasModule(leaf):
                return self._MakeModule(name, folder, leaf)
            if below and below not in portions:
                portions.append(below)
        return self._MakePackageOfFolders(name, leaf, portions) if portions and namespaces else None

    def _FindOtherFolders(self, package, dirs):
        """Those that belong to a package with an __init__. To the interpreter one that has only a stub there has none."""
        leaf = os.path.basename(package)
        others = dict.fromkeys(self._FindFolders(leaf, dirs))
        del others[package]
        is_source = self._fListings[package].HasSource("__init__") or leaf.endswith(folders.kStubsSuffix)
        return others if others and (not is_source or self._fListings.ExtendsItself(package)) else ()

    def _MakePackageOfFolders(self, name, leaf, portions):
        """In a repository such a folder is often that of a project, and stands for the package of its name that it holds."""
        namesakes = self._FindFolders(leaf, portions + self._FindFolders("src", portions))
        return self._MakePackage(name, [*filter(self._fListings.IsPackage, namesakes), *portions])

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

    def GetPackageName(self, folder):
        """The import name of a folder; "" for one of the import path, and for one that is no package and on no path."""
        root = self._fOwnership.GetRoot(folder)
        if root is None:
            root = folder
            while self._fListings.IsPackage(root) and root != os.path.dirname(root):
                root = os.path.dirname(root)
        top, *more = folder[len(root):].strip(os.sep).split(os.sep)
        return ".".join([top.removesuffix(folders.kStubsSuffix), *more])

    def GetPackageAt(self, folder):
        """The package that a folder belongs to, with its other folders; where no import leads there, the folder alone."""
        if folder not in self._fPackages:
            self._fPackages[folder] = self._SearchPackageAt(folder)
        return self._fPackages[folder]

    def _SearchPackageAt(self, folder):
        above, leaf = os.path.split(folder)
        if folder not in self._fOwnership.fRoots and self._fOwnership.GetRoot(folder):
            for namesake in above, os.path.dirname(above):
                if os.path.basename(namesake) == leaf and folder in self.GetPackageAt(namesake).fFolders:
                    return self.GetPackageAt(namesake)  # which stands for it
            package = self._GetModuleIn(above, leaf.removesuffix(folders.kStubsSuffix))
            if package and folder in package.fFolders + package.fStubFolders:
                return package
        return self._MakePackage(self.GetPackageName(folder), [folder])

    def _GetModuleIn(self, folder, leaf):
        """What imports lead to by the name that it has there: perhaps another one, which hides it."""
        if folder in self._fOwnership.fRoots:
            return self.GetTopModule(leaf, self._fOwnership.IsInLibrary(folder))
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
        dirs = package.fFolders + package.fStubFolders if package.fInLibrary else [folder, *package.fLastFolders]
        modules = set().union(*(self._fListings[folder].GetModuleNames() for folder in dirs))
        packages = set().union(*(self._fListings[folder].GetPackageNames() for folder in dirs))
        if package.fInLibrary:
            absent = {leaf for leaf in modules | packages
                      if f"{package.fName}.{leaf}" in self._fAbsent and not self._GetChild(package, leaf)}
            return modules - absent, packages - absent
        return modules, packages
