"""What folders hold. Modules are sought thousands of times, so each folder is listed once and no name is tried."""
import os

from vexabase import mime

kSiteFolderNames = frozenset({"site-packages", "dist-packages"})
kStubsSuffix = "-stubs"


class CListing:
    """A folder that can't be read is empty. Pipes, devices and links that lead nowhere aren't there."""

    def __init__(self, folder):
        self.fFiles = set()  # Python's sources and stubs
        self.fFolders = set()
        self.fExtensions = set()  # the module names of compiled files
        self.fIsEnvironment = False
        self.fExists = True
        try:
            with os.scandir(folder) as entries:
                for entry in entries:
                    self._Add(entry)
        except OSError:
            self.fExists = os.path.isdir(folder)

    def _Add(self, entry):
        name = entry.name
        try:
            if entry.is_dir():
                if name != "__pycache__" and not name.startswith("."):
                    self.fFolders.add(name)
            elif name.endswith(mime.kPythonSuffixes) and entry.is_file():
                self.fFiles.add(name)
            elif name.endswith(".so"):
                self.fExtensions.add(name.partition(".")[0])
            elif name == "pyvenv.cfg":
                self.fIsEnvironment = True
        except OSError:  # a circle of links
            pass

    def HasModule(self, name):
        return name + ".py" in self.fFiles or name + ".pyi" in self.fFiles or name in self.fExtensions

    def GetModuleNames(self):
        stems = {name.rpartition(".")[0] for name in self.fFiles if name.endswith((".py", ".pyi"))}
        return {name for name in stems | self.fExtensions if name.isidentifier()}

    def GetPackageNames(self):
        return {name for name in self.fFolders if name.isidentifier()}

    def GetImportables(self):
        """All that can make an import lead elsewhere. Each as its name, and the source file that stands for it."""
        return {*((name, name) for name in self.fFiles if name.rpartition(".")[0].isidentifier()),
                *((name + ".so", name + ".py") for name in self.fExtensions),
                *((name, name + "/__init__.py") for name in self.fFolders if name.removesuffix(kStubsSuffix).isidentifier())}


class CListings(dict):
    """folder -> CListing, made when it is first asked for."""

    def __missing__(self, folder):
        listing = self[folder] = CListing(folder)
        return listing

    def Renew(self):
        """Lists the known folders again; gives the source paths of the modules, stubs and packages that came or went."""
        before = dict(self)
        self.clear()
        return sorted(os.path.join(folder, source) for folder, listing in before.items()
                      for _, source in self[folder].GetImportables() ^ listing.GetImportables())

    def FindSources(self, top):
        """The paths of the Python files below a folder, sorted; without those of installed packages."""
        found, pending, linked = [], [top], [top]
        while pending:
            folder = pending.pop()
            listing = self[folder]
            if listing.fIsEnvironment and folder != top:
                continue
            found += [os.path.join(folder, name) for name in listing.fFiles]
            below = [os.path.join(folder, name) for name in sorted(listing.fFolders - kSiteFolderNames)]
            pending += [path for path in below if not os.path.islink(path) or _IsNewTarget(path, linked)]
        return sorted(found)


def IsWithin(path, folder):
    return path == folder or path.startswith(os.path.join(folder, ""))


def _IsNewTarget(link, trees):
    """Whether a link leads to files that no other way reaches. If so, its target joins the trees."""
    target = os.path.realpath(link)
    if any(IsWithin(target, tree) or IsWithin(tree, target) for tree in trees):
        return False
    trees.append(target)
    return True
