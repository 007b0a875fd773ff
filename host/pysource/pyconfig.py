"""The Python that is analysed: its version and platform, what is built into it, and where it finds modules."""
import errno
import os

import config
from pysource import environments, pyprobe
from vexabase import location

kProbeSeconds = 30


class CPyConfig:
    """All folders are real paths, but for what is found in the project."""

    def __init__(self, project, python_path=(), python=None):
        self.fProjectDir = _ExistingFolder(project)
        self.fPythonPathDirs = [_ExistingFolder(folder) for folder in python_path]
        self.fTypeshedDir = _FindStdlibStubs(config.GetTypeshedDir())

        said = pyprobe.Describe() if python is None else _AskInterpreter(os.fspath(python))
        self.version_triple = said["version"]
        self.fPlatform = said["platform"]
        self.fLibraryDirs = [os.path.realpath(folder) for folder in said["library"]]
        self.fBuiltinModules = frozenset(said["modules"])
        self.fBuiltinClasses = said["classes"]
        self.builtins_set = frozenset(said["names"])

        self._fInterpreterSiteDirs = environments.WithoutAddedDirs(said["site"])
        self._fUsesEnvironment = python is None
        self.fOwnDirs = self.fSiteDirs = self.fPackagesInPlace = None
        self.FindImportPath()
        environment = next(iter(self._fEnvironments), None)
        if environment and environment.GetVersion() not in (None, self.version_triple[:2]):
            self.version_triple = (*environment.GetVersion(), 0)  # also if it changes later: the database is made for it

    def FindImportPath(self):
        """Also while the project is open, since src/ and the environment may come and go. Gives whether it has changed."""
        before = self.fOwnDirs, self.fSiteDirs, self.fPackagesInPlace
        sources = os.path.join(self.fProjectDir, "src")
        has_sources = os.path.isdir(sources) and not os.path.exists(os.path.join(sources, "__init__.py"))
        self.fOwnDirs = list(dict.fromkeys([self.fProjectDir, *self.fPythonPathDirs, *[sources] * has_sources]))
        self._fEnvironments, self.fInstalledForParts = [], False  # whether parts of the project have them, each for itself
        if self._fUsesEnvironment:
            self._fEnvironments, self.fInstalledForParts = environments.FindEnvironments(self.fProjectDir)
        site_dirs = [folder for environment in self._fEnvironments for folder in environment.FindSiteDirs()]
        if not self._fEnvironments:
            site_dirs = environments.WithAddedDirs(self._fInterpreterSiteDirs)
        site_dirs = list(dict.fromkeys(map(os.path.realpath, site_dirs)))
        self.fPackagesInPlace = environments.FindPackagesInPlace(site_dirs)
        self.fSiteDirs = [*site_dirs, *self.fPackagesInPlace]
        path = *self.fOwnDirs, *self.fLibraryDirs, *self.fSiteDirs
        self.python_path_locs = [location.CreateFromFilename(folder) for folder in path]
        return before != (self.fOwnDirs, self.fSiteDirs, self.fPackagesInPlace)


def _ExistingFolder(path):
    if not os.path.isdir(path):
        raise OSError(errno.ENOTDIR if os.path.exists(path) else errno.ENOENT, "No such folder", os.fspath(path))
    return os.path.realpath(path)


def _FindStdlibStubs(typeshed):
    for folder in (os.path.join(typeshed, "stdlib"), typeshed):
        if os.path.isfile(os.path.join(folder, "builtins.pyi")):
            return os.path.realpath(folder)
    raise FileNotFoundError(errno.ENOENT, "No typeshed (VEXA_TYPESHED names another folder)", typeshed)


def _AskInterpreter(python):
    """Without PYTHONPATH and away from the project, so that none of its code runs. What its user has installed (--user) counts."""
    import ast
    import subprocess
    isolation = "-Es" if os.environ.get("PYTHONNOUSERSITE") else "-E"
    command = [os.path.abspath(python) if os.sep in python else python, isolation, pyprobe.__file__]
    try:
        done = subprocess.run(command, cwd=os.sep, stdin=subprocess.DEVNULL, capture_output=True, check=True,
                              timeout=kProbeSeconds)
        said = ast.literal_eval(done.stdout.splitlines()[-1].decode())
        if isinstance(said, dict):
            return said
    except (subprocess.SubprocessError, IndexError, SyntaxError, ValueError):
        pass
    raise ValueError(f"Not an interpreter of Python 3: {python!r}")
