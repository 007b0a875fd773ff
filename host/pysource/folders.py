"""What folders hold. Modules are sought thousands of times, so each folder is listed once and no name is tried."""
import itertools
import os
import pathlib
import re
import time

from fsquery import fsquery
from pysource import sourcefiles
from vexabase import location, mime

kSiteFolderNames = frozenset({"site-packages", "dist-packages"})
kOthersFolderNames = kSiteFolderNames | {"node_modules", "buck-out", "cdk.out"}  # npm's scripts in Python, and builds' copies
kBazelLink = "bazel-"  # so begin its links to what it has built, with a copy of the sources for each program
kStubsSuffix = "-stubs"
kBuilt = "lib.", "scripts-3.", "bdist.", "__editable__."  # so begins what setuptools makes in build/, beside a plain lib
kCondaRecords = "conda-meta"  # a folder, of what conda has installed in the one around it
kState = (1, 2, 8, 9)  # to fsquery: the inode, its device, and when the names and the folder itself last changed
kFineTick = 0.1  # seconds, more than between two times that a file system can tell apart
kCoarseTick = 60.0  # where it has whole seconds, perhaps by another machine's clock
kNone = frozenset()  # for most folders: there may be hundreds of thousands
kListedAnyway = 500  # folders at a time, in turn: not every file system keeps their times


class CListing:
    """A folder that can't be read is empty. Pipes, devices and links that lead nowhere aren't there."""
    __slots__ = ("fFiles", "fFolders", "fLinks", "fExtensions", "fIsEnvironment", "fIsRepository", "fExists", "fHangsOnOthers")

    def __init__(self, folder):
        self.fFiles = set()  # Python's sources and stubs
        self.fFolders = set()
        self.fLinks = {}  # those of the folders that are links: where they lead
        self.fExtensions = set()  # the module names of compiled files
        self.fIsEnvironment = False
        self.fIsRepository = False  # or a worktree, or a submodule
        self.fExists = True
        self.fHangsOnOthers = False  # its own time doesn't tell of every change
        try:
            with os.scandir(folder) as entries:
                for entry in entries:
                    self._Add(entry)
        except OSError as error:
            self.fExists = None if location.IsOutOfReach(error) else os.path.isdir(folder)  # None: nobody knows now
            self.fHangsOnOthers = True
        self.fIsEnvironment |= kCondaRecords in self.fFolders
        self.fFiles, self.fFolders, self.fExtensions = self.fFiles or kNone, self.fFolders or kNone, self.fExtensions or kNone

    def _Add(self, entry):
        name, is_link = entry.name, entry.is_symlink()
        self.fHangsOnOthers |= is_link
        self.fIsRepository |= name == ".git"
        try:
            if entry.is_dir():
                if name != "__pycache__" and not name.startswith("."):
                    self.fFolders.add(name)
                    if is_link:
                        self.fLinks[name] = os.path.realpath(entry.path)
            elif name.endswith(mime.kPythonSuffixes) and entry.is_file():
                self.fFiles.add(name)
            elif name.endswith(".so"):
                self.fExtensions.add(name.partition(".")[0])
            elif name == "pyvenv.cfg":
                self.fIsEnvironment = True
        except OSError:  # a circle of links, or an entry of no known kind
            self.fHangsOnOthers = True

    def GetContents(self):
        return self.fFiles, self.fFolders, self.fLinks, self.fExtensions, self.fIsEnvironment, self.fIsRepository, self.fExists

    def HasModule(self, name):
        return self.HasSource(name) or name + ".pyi" in self.fFiles

    def HasSource(self, name):
        """Whether the interpreter would find it."""
        return name + ".py" in self.fFiles or name in self.fExtensions

    def Has(self, name):
        return name in self.fFolders or self.HasModule(name)

    def HasModules(self):
        return bool(self.fFiles or self.fExtensions)

    def GetModuleNames(self):
        stems = {name.rpartition(".")[0] for name in self.fFiles if name.endswith((".py", ".pyi"))}
        return {name for name in stems | self.fExtensions if name.isidentifier()}

    def GetPackageNames(self):
        return {name for name in self.fFolders if name.isidentifier()}

    def GetImportables(self):
        """All that can make an import lead elsewhere. Each as its name, and the source file that stands for it.

        The folder itself is among them once it has a module: as long as it holds only data, its name may mean another.
        """
        return {*[("", "__init__.py")] * self.HasModules(),
                *[(".git", "__init__.py")] * self.fIsRepository,
                *((name, name) for name in self.fFiles if name.rpartition(".")[0].isidentifier()),
                *((name + ".so", name + ".py") for name in self.fExtensions),
                *((name, name + "/__init__.py") for name in self.fFolders if name.removesuffix(kStubsSuffix).isidentifier())}


class CListings(dict):
    """folder -> CListing, made when it is first asked for."""

    def __init__(self):
        super().__init__()
        self._fStates = {}  # those of the folders that hold the same names for as long as their state is the same
        self._fSources = {}  # the folders that were searched -> the paths of their sources
        self._fSaid = {}  # (a file's path, what it may say) -> the file's state, and whether it does

    def __missing__(self, folder):
        state = _GetState(folder)  # before it is read: what changes meanwhile shows the next time
        listing = self[folder] = CListing(folder)
        if state and not listing.fHangsOnOthers:
            self._fStates[folder] = state
        return listing

    def Renew(self, new_file=None):
        """Lists the folders again that may have changed, or at least those around a new file.

        Gives the source paths of the modules, stubs and packages that came or went.
        """
        states = looked_at = self._fStates
        if new_file:  # links may lead to the same folders
            around = filter(os.path.exists, pathlib.Path(new_file).resolve().parents)
            around = {(status.st_ino, status.st_dev) for status in map(os.stat, around)}
            looked_at = {folder: state for folder, state in states.items() if state[:2] in around}
        changed = fsquery.StatAndCompareFileSeq(list(looked_at), kState, None, list(looked_at.values()))
        for folder in [*itertools.islice(states, kListedAnyway), *(folder for folder, _, _ in changed)]:
            states.pop(folder, None)
        came_or_went = []
        for folder in [folder for folder in self if folder not in states]:
            before, listing = self.pop(folder), self[folder]
            if listing.fExists is None:
                self[folder] = before
            elif listing.GetContents() != before.GetContents():
                self._fSources.clear()
                came_or_went += [os.path.join(folder, source) for _, source in listing.GetImportables() ^ before.GetImportables()]
        for key, (state, before) in list(self._fSaid.items()):
            if state is None or _GetState(key[0]) != state:
                del self._fSaid[key]
                if self._Says(*key) != before:
                    came_or_went.append(key[0])
        return sorted(came_or_went)

    def IsPackage(self, folder):
        return self[folder].HasModule("__init__")

    def ImportsItself(self, path, name):
        """Whether a module of this name imports it."""
        return self._Says(path, rf"^[ \t]*(?:import|from)[ \t]+{re.escape(name)}(?![\w.])")

    def ExtendsItself(self, package):
        """Whether other folders of its name belong to it, as was said before there were packages without __init__."""
        return self._Says(os.path.join(package, "__init__.py"), r"\b(?:extend_path|declare_namespace)\b")

    def _Says(self, path, pattern):
        """What a file's text tells. The answer is renewed with the listings."""
        if (path, pattern) not in self._fSaid:
            state = _GetState(path)
            self._fSaid[path, pattern] = state, bool(re.search(pattern, sourcefiles.ReadIfThere(path), re.M))
        return self._fSaid[path, pattern][1]

    def FindSources(self, top):
        """The paths of the Python files below a folder, sorted; without those of installed packages, and without copies."""
        if top not in self._fSources:
            self._fSources[top] = self._SearchSources(top)
        return self._fSources[top]

    def _SearchSources(self, top):
        found, pending, linked = [], [top], [top]
        while pending:
            folder = pending.pop()
            listing = self[folder]
            if listing.fIsEnvironment and folder != top:
                continue
            found += [os.path.join(folder, name) for name in listing.fFiles]
            for name in sorted(listing.fFolders - kOthersFolderNames):
                if folder != top and folder.endswith("/build") and self._IsCopy(folder, name):
                    continue
                if name not in listing.fLinks or not name.startswith(kBazelLink) and _IsNewTarget(listing.fLinks[name], linked):
                    pending.append(os.path.join(folder, name))
        return sorted(found)

    def _IsCopy(self, folder, name):
        """Whether setuptools has copied the project's files there. A plain lib may also be the project's own."""
        if name != "lib" or self[folder].HasModule("__init__"):
            return name.startswith(kBuilt)
        above = os.path.dirname(folder)
        originals = self._ListModules(above) | self._ListModules(os.path.join(above, "src"))
        return (any(other.startswith("bdist.") for other in self[folder].fFolders)
                or not originals.isdisjoint(self._ListModules(os.path.join(folder, name))))

    def _ListModules(self, folder):
        listing = self[folder]
        return {*listing.fFiles, *(name for name in listing.fFolders if self[os.path.join(folder, name)].HasModule("__init__"))}


def _GetState(folder):
    """None when a later change might not show in it."""
    try:
        state, = fsquery.StatFileSeq([folder], kState, None)
    except UnicodeError:  # a name that fsquery doesn't take
        return None
    return state if state and state[2] < time.time() - (kFineTick if state[2] % 1 else kCoarseTick) else None


def IsWithin(path, folder):
    return path == folder or path.startswith(os.path.join(folder, ""))


def _IsNewTarget(target, trees):
    """Whether no other way reaches its files. If so, it joins the trees."""
    if any(IsWithin(target, tree) or IsWithin(tree, target) for tree in trees):
        return False
    trees.append(target)
    return True
