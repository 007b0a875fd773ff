"""Virtual and conda environments, whose packages a project imports. Their files are read, and nothing in them is run."""
import collections
import contextlib
import glob
import itertools
import os
import pathlib
import re

import config
from pysource import folders, sourcefiles

kPathOfPackage = re.compile(r"""(["'])([\w.]+)\1: (["'])(.+?)\3""")
kMaxPlaces = 1000  # that files name, which may have come with a repository: each is looked up whenever the import path is
kNames = ".venv", "venv", "env", ".conda", ".pixi/envs/default"
kMaxParts = 100  # a folder that holds more is no repository, and to look into each would take time


def FindEnvironments(project):
    """The one that counts for a project: the active one, its own, or that of the repository around it; or None.

    Without one, its parts may have theirs: a dict from their folders, one folder down. Conda's base is active in every shell, so
    it counts for a project that has no other, and keeps nobody from looking for those of the parts.
    """
    conda, is_base = os.environ.get("CONDA_PREFIX"), os.environ.get("CONDA_DEFAULT_ENV") == "base"
    active = os.environ.get("VIRTUAL_ENV"), None if is_base else conda
    for folder in [*active, *map(FindEnvironmentIn, _FindSharingFolders(project))]:
        if folder and _IsEnvironment(folder):
            return CEnvironment(folder), {}
    base = CEnvironment(conda, is_shared=True) if conda and _IsEnvironment(conda) else None
    return base, {part: CEnvironment(found) for part in _ListParts(project) if (found := FindEnvironmentIn(part))}


def FindEnvironmentIn(folder):
    return next(filter(_IsEnvironment, (os.path.join(folder, name) for name in kNames)), None)


def _IsEnvironment(folder):
    return os.path.isfile(os.path.join(folder, "pyvenv.cfg")) or bool(_FindCondaVersion(folder))


def _FindSharingFolders(project):
    """The project, and what it lies in up to the top of its repository, or of one around that; a home folder is none of these."""
    home = os.path.realpath(os.path.expanduser("~"))
    found = [project, *itertools.takewhile(lambda above: above != home, map(str, pathlib.Path(project).parents))]
    while len(found) > 1 and not os.path.exists(os.path.join(found[-1], ".git")):
        found.pop()
    return found


def _ListParts(project):
    with contextlib.suppress(OSError), os.scandir(project) as entries:
        names = [entry.name for entry in itertools.islice(entries, kMaxParts + 1)]
        if len(names) <= kMaxParts:
            return [os.path.join(project, name) for name in sorted(names) if not name.startswith(".")]
    return []


def _FindCondaVersion(folder):
    """That of the Python which conda has installed there: some of its environments have only other programs."""
    records = glob.glob("python-3.*.json", root_dir=os.path.join(folder, folders.kCondaRecords))
    return records[0].removeprefix("python-") if records else None


class CEnvironment:
    def __init__(self, folder, is_shared=False):
        settings = [line.partition("=") for line in sourcefiles.ReadIfThere(os.path.join(folder, "pyvenv.cfg")).split("\n")]
        self._fSettings = {name.strip().lower(): value.strip() for name, _, value in settings}
        if version := _FindCondaVersion(folder):
            self._fSettings["version"] = version
        self._fFolder = folder
        self.fIsShared = is_shared  # by all programs that have no other

    def GetPython(self):
        """Its interpreter, mostly a link: only by this name does it know its packages."""
        return os.path.join(self._fFolder, "bin", "python")

    def GetVersion(self):
        """(3, 12) for a Python 3.12.1, whose release changes below an environment; None where it isn't told."""
        found = re.match(r"3\.(\d\d?)", self._fSettings.get("version") or self._fSettings.get("version_info", ""))
        return found and (3, int(found[1]))

    def FindSiteDirs(self):
        """Where its packages are, in the order of the interpreter's path."""
        prefixes = [self._fFolder]
        if self._fSettings.get("include-system-site-packages", "").lower() == "true" and (home := self._fSettings.get("home")):
            system = os.path.dirname(home)
            prefixes += os.path.expanduser("~/.local"), os.path.join(system, "local"), system
        _, minor = self.GetVersion() or (3, "")
        places = [os.path.join(glob.escape(prefix), "lib*", name, "*-packages")
                  for prefix in prefixes for name in (f"py*3.{minor}*", "python3")]
        return WithAddedDirs(site for place in places for site in sorted(glob.glob(place)))


def FindProgramsPath():
    """What PYTHONPATH names for all programs, as clusters, ROS and Nix hand their packages over; without our own modules."""
    given = os.environ.get("PROGRAMS_PATH", os.environ.get("PYTHONPATH", ""))  # the former where the latter had to change for us
    return [folder for folder in given.split(os.pathsep)
            if os.path.isabs(folder) and os.path.isdir(folder) and not os.path.samefile(folder, config.kPackagesDir)]


def WithAddedDirs(site_dirs):
    return [path for site in site_dirs for path in (site, *_FindAddedDirs(site))]


def WithoutAddedDirs(path):
    """Of an interpreter's path the folders that it didn't get from .pth files of earlier ones."""
    own, added = [], set()
    for folder in map(os.path.realpath, path):
        if folder not in added:
            own.append(folder)
            added.update(map(os.path.realpath, _FindAddedDirs(folder)))
    return own


def _FindAddedDirs(site):
    """Those that lines of its .pth files name, such as a project's that is installed in place. Other lines are code."""
    lines = (line for line in _ReadLines(site, "*.pth") if line and not line.startswith(("#", "import ", "import\t")))
    return filter(os.path.isdir, [os.path.join(site, line) for line in itertools.islice(lines, kMaxPlaces)])


def WithPackagesInPlace(site_dirs):
    """A dict from these folders, and from those that hold packages which setuptools has installed in place, each by itself.

    Of these only the topmost names of their packages can be imported, which the dict has for them; and None for the others.
    One line of a module among the installed ones has the paths of such packages.
    """
    found = dict.fromkeys(map(os.path.realpath, site_dirs))
    names_in = collections.defaultdict(set)
    lines = (line for site in found for line in _ReadLines(site, "__editable___*_finder.py") if line.startswith("MAPPING"))
    packages = (package for line in lines for package in kPathOfPackage.findall(line))
    for _, name, _, path in itertools.islice(packages, kMaxPlaces):
        folder = path.removesuffix("/" + name.replace(".", "/"))
        if folder != path and os.path.isdir(folder):
            names_in[os.path.realpath(folder)].add(name.partition(".")[0])
    return found | {folder: names for folder, names in names_in.items() if folder not in found}


def FindCheckouts(project):
    """The main checkout, if it lies in a worktree of that, and its own."""
    around = [project, *map(str, pathlib.Path(project).parents)]
    own = next((folder for folder in around if os.path.exists(os.path.join(folder, ".git"))), project)
    link = sourcefiles.ReadIfThere(os.path.join(own, ".git"))  # elsewhere that is a folder
    main, is_worktree, _ = link.removeprefix("gitdir: ").partition("/.git/worktrees/")
    return main if is_worktree else None, own


def InThisCheckout(dirs, main, worktree):
    """The dict with a worktree's own folders in place of those that are installed in place from the main checkout."""
    own = {folder: worktree + folder[len(main):] for folder in dirs
           if main and folders.IsWithin(folder, main) and folders.kSiteFolderNames.isdisjoint(folder.split(os.sep))}
    return {own[folder] if os.path.isdir(own.get(folder, "")) else folder: names for folder, names in dirs.items()}


def _ReadLines(site, files):
    texts = map(sourcefiles.ReadIfThere, sorted(glob.glob(os.path.join(glob.escape(site), files))))
    return (line.rstrip() for text in texts for line in text.split("\n"))
