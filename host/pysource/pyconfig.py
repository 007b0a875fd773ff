"""The Python that is analysed: its version and platform, what is built into it, and where it finds modules."""
import contextlib
import errno
import functools
import os
import shutil
import typing

import config
from pysource import environments, pyprobe
from vexabase import location

kProbeSeconds = 30
kProbeSecondsAtOpening = 5  # for an interpreter that nobody has named


class CImportPath(typing.NamedTuple):
    """What the files of a project import from, or those of a part of it that has an environment of its own: folders, in order.

    The dicts have the topmost names that can be imported from there, or None for all.
    """
    fOwnDirs: list  # the first one is that of the project, or of the part
    fSiteDirs: dict
    fSharedDirs: dict  # what all programs have, perhaps in another version than is written here
    fLastDirs: dict  # for what nothing else has

    def GetDirsFor(self, name):
        """Those that may have a topmost name; the shared and the last ones by themselves."""
        sites, shared, last = [[folder for folder, names in dirs.items() if names is None or name in names]
                               for dirs in (self.fSiteDirs, self.fSharedDirs, self.fLastDirs)]
        return [*self.fOwnDirs, *sites], shared, last


class CPyConfig:
    """All folders are real paths, but for what is found in the project."""

    def __init__(self, project, python_path=(), python=None):
        self.fProjectDir = _ExistingFolder(project)
        self.fPythonPathDirs = [_ExistingFolder(folder) for folder in python_path]
        self.fTypeshedDir = _FindStdlibStubs(config.GetTypeshedDir())

        said = pyprobe.Describe() if python is None else _AskInterpreter(os.fspath(python))
        self.fPlatform = said["platform"]
        self.fLibraryDirs = [os.path.realpath(folder) for folder in said["library"]]
        self.fBuiltinModules = frozenset(said["modules"])
        self.fBuiltinClasses = said["classes"]
        self.builtins_set = frozenset(said["names"])

        self._fInterpreterSiteDirs = environments.WithoutAddedDirs(said["site"])
        self._fUsesEnvironment = python is None
        self._fCheckouts = environments.FindCheckouts(self.fProjectDir)
        self.fPaths = self.python_path_locs = None
        self.FindImportPath()
        found = {environment and environment.GetVersion() or said["version"][:2] for environment in self._fEnvironments}
        # The newest comes first. They stay if environments change later: the database is made for them.
        self.fVersions = [said["version"] if each == said["version"][:2] else (*each, 0) for each in sorted(found, reverse=True)]
        self.version_triple = self.fVersions[0]

    def FindImportPath(self):
        """Also while the project is open, since src/ and the environments may come and go. Gives whether it has changed."""
        before = self.fPaths, self.python_path_locs  # the latter, too, since dicts are equal in any order
        environment, of_parts = environments.FindEnvironments(self.fProjectDir) if self._fUsesEnvironment else (None, {})
        self._fEnvironments = [environment, *of_parts.values()]
        programs_path = environments.FindProgramsPath()
        if environment:
            site_dirs, is_shared = environment.FindSiteDirs(), environment.fIsShared
        else:  # one may lie elsewhere and have what we have, as pytest: so ours count beside those of python3
            of_users = _FindPackagesOf(FindUsersInterpreter()) if self._fUsesEnvironment else []
            site_dirs, is_shared = environments.WithAddedDirs(of_users + self._fInterpreterSiteDirs), self._fUsesEnvironment
        project = self._MakePath(self.fProjectDir, [] if is_shared else site_dirs, programs_path + site_dirs * is_shared)
        parts = [self._MakePath(part, found.FindSiteDirs(), programs_path) for part, found in of_parts.items()]
        for part in parts:
            part.fLastDirs.update(dict.fromkeys(project.fOwnDirs))
            _AddDirs(project.fLastDirs, dict.fromkeys(part.fOwnDirs))
            _AddDirs(project.fLastDirs, part.fSiteDirs)
        self.fPaths = [project, *parts]
        self.fSiteDirs = [folder for folder in project.fSiteDirs | project.fSharedDirs | project.fLastDirs
                          if folder not in project.fOwnDirs]
        self.python_path_locs = list(map(location.CreateFromFilename, [*project.fOwnDirs, *self.fLibraryDirs, *self.fSiteDirs]))
        return before != (self.fPaths, self.python_path_locs)

    def _MakePath(self, project, *site_dirs):
        found = map(environments.WithPackagesInPlace, site_dirs)
        return _JoinPath(project, self.fPythonPathDirs, *(environments.InThisCheckout(dirs, *self._fCheckouts) for dirs in found))

    def MakePathWithin(self, around, repository):
        """That of a repository in a project. A worktree has its own of all folders that the project has on its path."""
        dirs = dict.fromkeys(self.fPythonPathDirs), around.fSiteDirs, around.fSharedDirs
        return _JoinPath(repository, *(environments.InThisCheckout(each, around.fOwnDirs[0], repository) for each in dirs))


def _JoinPath(project, given_dirs, site_dirs, shared_dirs):
    sources = os.path.join(project, "src")
    has_sources = os.path.isdir(sources) and not os.path.exists(os.path.join(sources, "__init__.py"))
    own_dirs = dict.fromkeys([project, *given_dirs, *[sources] * has_sources])
    shared_dirs = {folder: names for folder, names in shared_dirs.items() if folder not in own_dirs | site_dirs}
    return CImportPath(list(own_dirs), site_dirs, shared_dirs, {})


def _AddDirs(dirs, others):
    """From a folder that is in both all that either has can be imported."""
    for folder, names in others.items():
        known = dirs.get(folder, names)
        dirs[folder] = None if known is None or names is None else known | names  # None: all


def _ExistingFolder(path):
    if not os.path.isdir(path):
        raise OSError(errno.ENOTDIR if os.path.exists(path) else errno.ENOENT, "No such folder", os.fspath(path))
    return os.path.realpath(path)


def _FindStdlibStubs(typeshed):
    for folder in (os.path.join(typeshed, "stdlib"), typeshed):
        if os.path.isfile(os.path.join(folder, "builtins.pyi")):
            return os.path.realpath(folder)
    raise FileNotFoundError(errno.ENOENT, "No typeshed (VEXA_TYPESHED names another folder)", typeshed)


def FindUsersInterpreter():
    """The one that runs a program where there is no environment. An element of PATH that isn't absolute may lie in a project."""
    return shutil.which("python3", path=os.pathsep.join(filter(os.path.isabs, os.get_exec_path())))


@functools.cache
def _FindPackagesOf(python):
    """Where it has them. Nowhere if there is none, or if it doesn't answer soon."""
    with contextlib.suppress(OSError, ValueError):
        return environments.WithoutAddedDirs(_AskInterpreter(python, kProbeSecondsAtOpening)["site"]) if python else []
    return []


def _AskInterpreter(python, seconds=kProbeSeconds):
    """Without PYTHONPATH and away from the project, so that none of its code runs. What its user has installed (--user) counts."""
    import ast
    import subprocess
    isolation = "-Es" if os.environ.get("PYTHONNOUSERSITE") else "-E"
    command = [os.path.abspath(python) if os.sep in python else python, isolation, pyprobe.__file__]
    try:
        done = subprocess.run(command, cwd=os.sep, stdin=subprocess.DEVNULL, capture_output=True, check=True,
                              timeout=seconds)
        answers = [line for line in done.stdout.splitlines() if line.startswith(b"{")]  # what it starts with may print, too
        said = ast.literal_eval(answers[-1].decode())
        if isinstance(said, dict):
            return said
    except (subprocess.SubprocessError, IndexError, SyntaxError, ValueError):
        pass
    raise ValueError(f"Not an interpreter of Python 3: {python!r}")
